/*
 * Finds a build pack by testing candidate folders in a fixed order for the compiler, CMake, the
 * SDK and the recompiler.
 */
#include "build_pack.h"

#include "file.h"

namespace orrun {

bool is_build_pack(const fs::path& folder) {
  return is_file(folder / kPackCompiler) && is_file(folder / kPackCMake) &&
         is_folder(folder / kPackSdk) && is_file(folder / kPackRecompiler);
}

std::optional<fs::path> find_release_pack() {
  const auto named = path_from_environment("ORRUN_BUILD_PACK");
  // A named folder that fails the test is passed over without an error, and the search goes on
  // beside the launcher.
  if (named && is_build_pack(*named)) return named;
  const auto folder = executable_folder();
  if (folder && is_build_pack(*folder / kBundledPack)) return *folder / kBundledPack;
  return std::nullopt;
}

std::optional<fs::path> find_build_pack(const fs::path& repo_root) {
  if (const auto pack = find_release_pack()) return pack;
  const fs::path pack = repo_root / "launcher/src-app" / kBundledPack;
  return is_build_pack(pack) ? std::optional(pack) : std::nullopt;
}

}  // namespace orrun
