#pragma once

#include <qel/system/module.h>
#include <qel/system/xex_format.h>
#include <qel/types.h>

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qel::memory {
class Memory;
}  // namespace qel::memory

namespace qel::runtime {

// An executable or library of the console, brought from its container into guest memory; or an
// update of one, which stays on the host until it is applied. Files are not trusted: whatever is
// wrong with one ends in a line of the log and a false.
//
// One thread loads a module; afterwards any thread may read it.
class XexModule final : public Module {
 public:
  // The image goes into the dispatcher's memory, at the address that the file names.
  explicit XexModule(FunctionDispatcher* dispatcher);
  ~XexModule() override;

  // Reads the image. Before `LoadContinue` an update may be applied to it.
  bool Load(std::string_view name, std::string_view path, const void* data, std::size_t size);
  // Finds the image's sections and binds its imports. Updates have nothing to continue.
  bool LoadContinue();
  // Gives the memory back.
  bool Unload();
  bool is_loaded() const { return loaded_; }

  // Applies this loaded update to a module that is between `Load` and `LoadContinue`. 0 when that
  // is done; otherwise the module is as before.
  int ApplyPatch(XexModule* target) const;
  bool is_patch() const;

  const std::string& name() const override { return name_; }
  bool is_executable() const override;
  bool ContainsAddress(u32 address) override;
  u32 base_address() const override { return base_address_; }
  u32 image_size() const override { return image_size_; }
  u32 entry_point() const override;
  u32 export_table_address() const override;
  u32 exception_directory_rva() const override { return exception_directory_rva_; }
  u32 exception_directory_size() const override { return exception_directory_size_; }
  u32 exception_directory_address() const override;

  // The host's copy of the header; null before it is loaded.
  const xex2_header* xex_header() const;
  const xex2_security_info* xex_security_info() const;
  // Gives a pointer to the record, or the value itself for keys that hold one. Records that do not
  // lie in the header count as absent, so a found one may be read in full.
  bool GetOptHeader(xex2_header_keys key, void** out) const;
  template <typename T>
  bool GetOptHeader(xex2_header_keys key, T** out) const {
    return GetOptHeader(key, reinterpret_cast<void**>(out));
  }
  static bool GetOptHeader(const xex2_header* header, xex2_header_keys key, void** out);

  // The other titles whose saved data this one may use.
  std::vector<u32> opt_alternate_title_ids() const;
  // When the program was linked, in seconds since 1970.
  u32 pe_time_stamp() const { return pe_time_stamp_; }

  // The guest address of an export, or 0.
  u32 GetProcAddress(u16 ordinal) const;
  u32 GetProcAddress(std::string_view name) const;

 private:
  bool Fail(std::string_view reason) const;
  bool TakeHeader(std::span<const u8> file);
  bool Decrypt(std::span<u8> data) const;
  bool AllocateImage(u32 base_address, u32 size);
  std::span<u8> image() const;
  bool ReadProgramHeader();
  bool SetupLibraryImports();
  bool SetupLibrary(std::string_view library, std::span<const be_u32> imports);
  void SetupVariableImport(std::string_view library, u16 ordinal, be_u32* slot);

  memory::Memory* const memory_;
  std::string name_;
  std::string path_;
  bool loaded_ = false;
  std::vector<u8> header_;
  std::vector<u8> patch_data_;  // an update's changes

  u32 base_address_ = 0;
  u32 image_size_ = 0;
  u32 exception_directory_rva_ = 0;
  u32 exception_directory_size_ = 0;
  u32 pe_time_stamp_ = 0;
};

}  // namespace qel::runtime
