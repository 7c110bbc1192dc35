#include <qel/filesystem/devices/content_package_device.h>

#include "damaged_file.h"
#include "filesystem/device_reader.h"
#include "filesystem/package_fixture.h"

namespace {

using namespace qel::test;

// The upper hash tables exist as soon as a block needs them, so one far block brings them all in.
std::string SoundPackage() {
  TempDir dir;
  const std::string data = Pattern(0x2010);
  WriteStfs(dir.path() / "package",
            {{{"a", data, false, 0xFFFF, {1, 169, 170}}, {"d", "", true}, {"b", data, false, 1}}});
  return ReadAll(dir.path() / "package");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  static DamagedFile package(SoundPackage());
  qel::filesystem::StfsContainerDevice device("", package.Damage({data, size}));
  if (device.Initialize()) ReadAllFiles(device);
  return 0;
}
