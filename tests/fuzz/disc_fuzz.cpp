/*
 * Mounts a small disc image that the input has damaged and, if the device accepts it, reads its
 * files. The sound image is written once.
 */
#include <qel/filesystem/devices/disc_image_device.h>

#include "damaged_file.h"
#include "filesystem/device_reader.h"
#include "mkdisc/disc_writer.h"

namespace {

using namespace qel::mkdisc;
using namespace qel::test;

// Nested folders and an empty file give the damage different kinds of entry to hit.
void WriteSoundDisc(const std::filesystem::path& path) {
  WriteDisc(path, LayDisc({{"a", "12345"},
                           DiscFolder("d", {{"b", "6"}, DiscFolder("e", {{"c", "7"}})}),
                           {"f", ""}}));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  static DamagedFile disc(WriteSoundDisc);
  qel::filesystem::DiscImageDevice device("", disc.Damage({data, size}));
  if (device.Initialize()) ReadAllFiles(device);
  return 0;
}
