#pragma once

#include <filesystem>

namespace qel::platform {

// A shared library of the host, unloaded when its owner goes.
class DynamicLibrary {
 public:
  DynamicLibrary() = default;
  ~DynamicLibrary() { Close(); }
  DynamicLibrary(DynamicLibrary&& other) noexcept;
  DynamicLibrary& operator=(DynamicLibrary&& other) noexcept;

  // Unloads the library held and loads another. A bare name is looked for beside the program first,
  // also as NAME.so and libNAME.so, then where the system looks.
  [[nodiscard]] bool Load(const std::filesystem::path& path);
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
