#pragma once

#include <filesystem>

namespace qel::platform {

// A shared library of the host, unloaded by the destructor.
class DynamicLibrary {
 public:
  DynamicLibrary() = default;
  ~DynamicLibrary() { Close(); }
  DynamicLibrary(DynamicLibrary&& other) noexcept;
  DynamicLibrary& operator=(DynamicLibrary&& other) noexcept;

  // Loads another library in place of the current one. A bare name is first searched for in the
  // program's folder, also as NAME.so and libNAME.so, then in the system's search path.
  [[nodiscard]] bool Load(const std::filesystem::path& path);
  // The same for a library that something else has loaded into this process, by its soname.
  [[nodiscard]] bool FindLoaded(const char* name);
  void Close();

  // The folder of the library or program that the address is in.
  static std::filesystem::path GetFolderContaining(const void* address);

  // The address of an exported symbol, or null.
  void* GetRawSymbol(const char* name) const;
  template <typename Pointer>
  Pointer GetSymbol(const char* name) const {
    return reinterpret_cast<Pointer>(GetRawSymbol(name));
  }

  explicit operator bool() const { return handle_ != nullptr; }

 private:
  void* handle_ = nullptr;
};

}  // namespace qel::platform
