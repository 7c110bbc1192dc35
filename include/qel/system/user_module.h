#pragma once

#include <qel/system/xex_format.h>
#include <qel/system/xmodule.h>

#include <cstddef>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace qel::filesystem {
class Entry;
}
namespace qel::runtime {
class ElfModule;
class Module;
class XexModule;
}  // namespace qel::runtime

namespace qel::system {

// A module loaded from an image file into guest memory: the game's executable or one of its
// libraries. One thread loads it; afterwards any thread may use it.
class UserModule : public XModule {
 public:
  explicit UserModule(KernelState* kernel_state);
  ~UserModule() override;

  // Loads the image at a guest path, with the update in the same folder: game.xexp for game.xex.
  [[nodiscard]] X_STATUS LoadFromFile(std::string_view path);
  // Returns 0x103 for a valid image, which LoadFromFile would then update and load into guest
  // memory.
  [[nodiscard]] X_STATUS LoadFromMemory(const void* data, std::size_t size);
  X_STATUS Unload();

  // The file on the host that holds the image, as it was when it was loaded. Unlike the path, it is
  // the same after the title has closed the package around it and opened it again.
  struct HostFile {
    std::filesystem::path path;
    u64 size;
    u64 write_timestamp;

    // Nothing if there is no such file.
    static std::optional<HostFile> At(const std::filesystem::path& path);
    bool operator==(const HostFile&) const = default;
  };
  // Nothing for an image in a disc image.
  const std::optional<HostFile>& host_file() const { return host_file_; }

  const std::string& path() const override { return path_; }
  const std::string& name() const override { return name_; }
  u32 GetProcAddressByOrdinal(u16 ordinal, u32 caller_address) override;
  u32 GetProcAddressByName(std::string_view name) override;
  X_STATUS GetSection(std::string_view name, u32* address_out, u32* size_out) override;

  runtime::XexModule* xex_module() const { return xex_.get(); }
  // The image, whatever its format; null before it is loaded.
  runtime::Module* module() const;
  u32 title_id() const;
  u32 entry_point() const { return entry_point_; }
  u32 stack_size() const { return stack_size_; }
  bool is_dll_module() const { return is_dll_module_; }
  // The guest's copy of the image's header, or 0.
  u32 guest_xex_header() const { return guest_xex_header_; }

  // An optional header: a pointer to its data on the host, or the value itself for keys that hold
  // one.
  X_STATUS GetOptHeader(runtime::xex2_header_keys key, void** out) const;
  template <typename T>
  X_STATUS GetOptHeader(runtime::xex2_header_keys key, T** out) const {
    void* record = nullptr;
    const X_STATUS result = GetOptHeader(key, &record);
    if (record) *out = static_cast<T*>(record);
    return result;
  }
  // The same for guest code: a guest address, or the value itself.
  X_STATUS GetOptHeader(runtime::xex2_header_keys key, u32* out) const;
  static X_STATUS GetOptHeader(const memory::Memory* memory, const runtime::xex2_header* header,
                               runtime::xex2_header_keys key, u32* out);

  static object_ref<UserModule> Restore(KernelState* kernel_state, stream::ByteStream* stream,
                                        std::string_view path);

 private:
  [[nodiscard]] X_STATUS LoadXexContinue();
  X_STATUS ApplyPatch(filesystem::Entry& folder);
  void BindFunctionSlots();

  std::string name_;
  std::string path_;
  std::optional<HostFile> host_file_;
  std::unique_ptr<runtime::XexModule> xex_;
  std::unique_ptr<runtime::ElfModule> elf_;
  u32 guest_xex_header_ = 0;
  bool is_dll_module_ = false;
  u32 entry_point_ = 0;
  u32 stack_size_ = 0;
};

// A guest path in the form by which modules are compared: no device, "/" between the parts, lower
// case.
std::string NormalizeGuestPath(std::string_view path);

}  // namespace qel::system
