/*
 * Wraps the system's loader in an object that owns at most one library handle. Load and FindLoaded
 * first close what is held, then store the new handle or null, on which symbol lookups return
 * null.
 */
#include <dlfcn.h>
#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/platform/dynamic_library.h>

#include <system_error>
#include <utility>

namespace qel::platform {
namespace {

// Resolves a bare name to a file in the program's folder. Other names are returned unchanged, for
// the system's own search.
std::filesystem::path Locate(const std::filesystem::path& name) {
  // A path with a folder is used as given; only bare names are tried in the program's folder.
  if (name.has_parent_path()) return name;
  const std::filesystem::path folder = filesystem::GetExecutableFolder();
  for (const std::string& file :
       {name.string(), name.string() + ".so", "lib" + name.string() + ".so"}) {
    std::error_code error;
    if (std::filesystem::is_regular_file(folder / file, error)) return folder / file;
  }
  return name;
}

}  // namespace

DynamicLibrary::DynamicLibrary(DynamicLibrary&& other) noexcept
    : handle_(std::exchange(other.handle_, nullptr)) {}

DynamicLibrary& DynamicLibrary::operator=(DynamicLibrary&& other) noexcept {
  // Swapping first makes self-assignment harmless: the handle stays, and only a different object
  // closes what it was given.
  std::swap(handle_, other.handle_);
  if (this != &other) other.Close();
  return *this;
}

bool DynamicLibrary::Load(const std::filesystem::path& path) {
  Close();
  // Local symbols: every recompiled module defines functions of the same names.
  handle_ = ::dlopen(Locate(path).c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!handle_) QEL_LOG_DEBUG(log::core, "{}", ::dlerror());
  return handle_ != nullptr;
}

bool DynamicLibrary::FindLoaded(const char* name) {
  Close();
  // RTLD_NOLOAD finds a library only if it is already loaded. Success still adds a reference,
  // which Close gives back.
  handle_ = ::dlopen(name, RTLD_NOW | RTLD_LOCAL | RTLD_NOLOAD);
  return handle_ != nullptr;
}

void DynamicLibrary::Close() {
  if (void* handle = std::exchange(handle_, nullptr)) ::dlclose(handle);
}

std::filesystem::path DynamicLibrary::GetFolderContaining(const void* address) {
  Dl_info info;
  if (!::dladdr(address, &info)) return {};
  return std::filesystem::path(info.dli_fname).parent_path();
}

void* DynamicLibrary::GetRawSymbol(const char* name) const {
  return handle_ ? ::dlsym(handle_, name) : nullptr;
}

}  // namespace qel::platform
