/*
 * Wraps a small disc in a single-file SVOD package, lets the input damage it and, if the device
 * accepts the result, reads its files. The package is written once, and Damage undoes the previous
 * input's changes first.
 */
#include <qel/filesystem/devices/content_package_device.h>

#include "damaged_file.h"
#include "filesystem/device_reader.h"
#include "filesystem/package_fixture.h"

namespace {

using namespace qel::test;

void WriteSoundPackage(const std::filesystem::path& path) {
  WriteSvod(path,
            LayDisc({{"a", "12345"},
                     DiscFolder("d", {{"b", "6"}, DiscFolder("e", {{"c", "7"}})}),
                     {"f", ""}}),
            SvodForm::kSingleFile);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  static DamagedFile package(WriteSoundPackage);
  qel::filesystem::StfsContainerDevice device("", package.Damage({data, size}));
  if (device.Initialize()) ReadAllFiles(device);
  return 0;
}
