/*
 * Asks the system for the launcher's folders, for paths in the environment and for the time.
 */
#include "platform.h"

#include <glib.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>

namespace orrun {

std::optional<fs::path> executable_folder() {
  std::error_code error;
  // The kernel's link to the running program, so the answer depends neither on the working folder
  // nor on how the program was started.
  const fs::path executable = fs::read_symlink("/proc/self/exe", error);
  if (error) return std::nullopt;
  return executable.parent_path();
}

fs::path config_folder() { return fs::absolute(g_get_user_config_dir()) / kApplicationId; }

fs::path data_folder() { return fs::absolute(g_get_user_data_dir()) / kApplicationId; }

std::optional<fs::path> path_from_environment(const char* name) {
  const char* value = std::getenv(name);
  if (!value || !*value) return std::nullopt;
  // With "/opt/msvc/" the file name is empty, and parent_path() yields "/opt/msvc".
  const fs::path path = fs::absolute(value);
  // Without a trailing slash, so that parent_path() is the folder above.
  return path.has_filename() ? path : path.parent_path();
}

// std::time returns -1 on failure, which would become a huge unsigned number.
std::uint64_t unix_time_seconds() { return std::max<std::time_t>(std::time(nullptr), 0); }

}  // namespace orrun
