/*
 * Writes a small sound disc once, then lets each fuzz input damage it, opens the result and lists
 * its files. Errors from the reader are accepted, but a listed path that leads outside /out
 * aborts.
 */
#include "damaged_file.h"
#include "error.h"
#include "mkdisc/disc_writer.h"
#include "xdvdfs.h"

namespace {

using namespace qel::mkdisc;
using namespace qel::test;

void WriteSoundDisc(const std::filesystem::path& path) {
  WriteDisc(path, LayDisc({{"a", "12345"},
                           DiscFolder("d.", {{"b", "6"}, DiscFolder("e", {{".c\\", "7"}})}),
                           {"default.xex", ""}}));
}

void CheckDestination(const std::string& disc_path) {
  const std::filesystem::path path = orrun::safe_disc_path("/out", disc_path);
  // As the system reads it: up to the first zero byte.
  const std::string seen = std::filesystem::path(path.c_str()).lexically_normal();
  // The path must equal its own normal form: /out/a/../b fails although it stays below /out, and
  // so does a path with a zero byte.
  if (!seen.starts_with("/out/") || seen != path.native()) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  static DamagedFile disc(WriteSoundDisc);
  try {
    orrun::File image = orrun::File::open(disc.Damage({data, size}));
    for (const auto& entry : orrun::list_disc_files(image, orrun::find_xdvdfs_volume(image))) {
      CheckDestination(entry.path);
    }
  } catch (const orrun::Error&) {
  }
  return 0;
}
