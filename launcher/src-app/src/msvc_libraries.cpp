/*
 * Downloads the C++ library and SDK into one folder and composes the search paths that point into
 * it. The files in the folder decide both whether a download is needed and whether it worked,
 * through msvc_complete. An error from the fetcher is therefore only a message: it is thrown when
 * files are missing, and otherwise gives way to a log line.
 */
#include "msvc_libraries.h"

#include "error.h"
#include "file.h"

namespace orrun {
namespace {

// Removes only what the fetcher creates: ORRUN_MSVC_DIR may name any folder of the user's.
void clear_libraries(const fs::path& folder) {
  for (const char* name : {"crt", "sdk"}) {
    std::error_code error;
    // A folder that does not exist is no error here, so a first download gets past this.
    fs::remove_all(folder / name, error);
    if (error) throw Error("Could not clear " + folder.string() + ": " + error.message());
  }
}

// Returns the failure's text, if any.
std::optional<std::string> run_fetcher(Reporter& reporter, const fs::path& pack,
                                       const fs::path& folder) {
  // Lies beside the libraries: for /data/msvc this is /data/xwin-cache.
  const fs::path cache = folder.parent_path() / "xwin-cache";
  // The error is kept and not thrown, so that the cache is removed after a failed run too and
  // ensure_msvc can still look at what was written.
  std::optional<std::string> failure;
  try {
    run_tool(reporter,
             {pack / kPackFetcher,
              {"--accept-license", "--http-retry", "3", "--arch", "x86_64", "--variant", "desktop",
               "--cache-dir", cache, "splat", "--disable-symlinks", "--output", folder},
              folder.parent_path()});
  } catch (const Error& error) {
    failure = error.what();
  }
  std::error_code ignored;
  fs::remove_all(cache, ignored);
  return failure;
}

std::string search_path(const fs::path& folder, std::initializer_list<const char*> subfolders) {
  std::string text;
  for (const char* subfolder : subfolders) {
    // Only later entries get a separator: "a" and "b" below /m give "/m/a;/m/b".
    text += (text.empty() ? "" : ";") + (folder / subfolder).string();
  }
  return text;
}

}  // namespace

bool pack_fetches_msvc(const fs::path& pack) { return is_file(pack / kPackFetcher); }

fs::path find_msvc_dir(const fs::path& default_parent) {
  return path_from_environment("ORRUN_MSVC_DIR").value_or(default_parent / "msvc");
}

bool msvc_complete(const fs::path& folder) {
  // One header from each of the two parts stands for that part, so a folder with only crt or only
  // sdk is incomplete and is fetched again.
  return is_file(folder / "crt/include/vector") && is_file(folder / "sdk/include/um/windows.h");
}

bool needs_msvc_download(const fs::path& pack, const fs::path& folder) {
  return pack_fetches_msvc(pack) && !msvc_complete(folder);
}

void ensure_msvc(Reporter& reporter, const fs::path& pack, const fs::path& folder) {
  if (msvc_complete(folder)) {
    reporter.log("Microsoft libraries already in " + folder.string());
    return;
  }
  clear_libraries(folder);
  create_folders(folder.parent_path());
  const std::optional<std::string> failure = run_fetcher(reporter, pack, folder);
  if (!msvc_complete(folder)) {
    // The fallback text is for a fetcher that reported no error but left one of the two headers
    // missing.
    throw Error(failure.value_or("The Microsoft libraries download did not complete."));
  }
  if (failure) {
    reporter.log(
        "xwin could not create its folder links; the libraries are complete without them.");
  }
}

std::string msvc_include_path(const fs::path& folder) {
  return search_path(folder, {"crt/include", "sdk/include/ucrt", "sdk/include/um",
                              "sdk/include/shared", "sdk/include/winrt", "sdk/include/cppwinrt"});
}

std::string msvc_library_path(const fs::path& folder) {
  return search_path(folder, {"crt/lib/x86_64", "sdk/lib/um/x86_64", "sdk/lib/ucrt/x86_64"});
}

}  // namespace orrun
