#include <qel/filesystem/devices/content_package_device.h>

#include "damaged_file.h"
#include "filesystem/device_reader.h"
#include "filesystem/package_fixture.h"

namespace {

using namespace qel::test;

// The upper hash tables exist as soon as a block needs them, so one far block brings them all in.
void WriteSoundPackage(const std::filesystem::path& path) {
  const std::string data = Pattern(0x2010);
  WriteStfs(path,
            {{{"a", data, false, 0xFFFF, {1, 169, 170}}, {"d", "", true}, {"b", data, false, 1}}});
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  static DamagedFile package(WriteSoundPackage);
  qel::filesystem::StfsContainerDevice device("", package.Damage({data, size}));
  if (device.Initialize()) ReadAllFiles(device);
  return 0;
}
