#pragma once

#include <qel/system/xobject.h>
#include <qel/types.h>

#include <string>
#include <string_view>

namespace qel::system {

struct X_LDR_DATA_TABLE_ENTRY;

// A module of the guest. Its guest loader record serves guest code as the module's handle.
class XModule : public XObject {
 public:
  static constexpr Type kObjectType = Type::kModule;
  enum class ModuleType : u32 { kKernelModule = 0, kUserModule = 1 };

  XModule(KernelState* kernel_state, ModuleType module_type);
  ~XModule() override;

  virtual const std::string& path() const = 0;
  virtual const std::string& name() const = 0;
  // The guest address of an export, or 0. `caller_address` is an address in the importing module.
  virtual u32 GetProcAddressByOrdinal(u16 ordinal, u32 caller_address) = 0;
  virtual u32 GetProcAddressByName(std::string_view name) = 0;
  virtual X_STATUS GetSection(std::string_view name, u32* address_out, u32* size_out);

  ModuleType module_type() const { return module_type_; }
  // The guest address of the loader record.
  u32 hmodule_ptr() const { return hmodule_ptr_; }
  X_LDR_DATA_TABLE_ENTRY* loader_record() const;
  // Whether the file name, the base name or the whole path is this name, without regard to case.
  bool Matches(std::string_view name) const;

  static object_ref<XModule> GetFromHModule(KernelState* kernel_state, u32 hmodule);

  // Saves the image's path; restoring loads it again.
  bool Save(stream::ByteStream* stream) override;
  static object_ref<XModule> Restore(KernelState* kernel_state, stream::ByteStream* stream);

 private:
  const ModuleType module_type_;
  const u32 hmodule_ptr_;
};

}  // namespace qel::system
