#pragma once

#include <qel/system/module.h>
#include <qel/system/xex_format.h>
#include <qel/types.h>

#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qel::memory {
class Memory;
}  // namespace qel::memory

namespace qel::runtime {

// An executable or library of the console, or an update of one. Files are not trusted: an invalid
// one is reported in the log, and loading returns false.
//
// One thread loads a module; afterwards any thread may read it.
class XexModule final : public Module {
 public:
  // The image is loaded into the dispatcher's memory.
  explicit XexModule(FunctionDispatcher* dispatcher);
  ~XexModule() override;

  // Unpacks the file. Until `LoadContinue` the image stays on the host, where updates change it.
  [[nodiscard]] bool Load(std::string_view name, std::string_view path, const void* data,
                          std::size_t size);
  // Brings the image into guest memory, to the address that it is made for, finds its sections and
  // binds its imports. Does nothing for an update.
  [[nodiscard]] bool LoadContinue();
  // Gives the guest memory back.
  bool Unload();

  // Applies this update to a module that `LoadContinue` has not seen yet. 0 when that is done;
  // otherwise the module is as before.
  int ApplyPatch(XexModule* target) const;
  bool is_patch() const;

  const std::string& name() const override { return name_; }
  bool is_executable() const override;
  bool ContainsAddress(u32 address) override;
  u32 base_address() const override;
  u32 image_size() const override;
  u32 entry_point() const override;
  u32 export_table_address() const override;
  std::vector<u32> exported_addresses() const override;
  u32 exception_directory_rva() const override { return exception_directory_rva_; }
  u32 exception_directory_size() const override { return exception_directory_size_; }
  u32 exception_directory_address() const override;
  u32 layout_hash() const override;

  // The host's copy of the header; null before it is loaded.
  const xex2_header* xex_header() const;
  const xex2_security_info* xex_security_info() const;
  // Returns a pointer to the record, or the value itself for keys that contain one. Records outside
  // the header count as absent, so a returned one can be read up to its size.
  bool GetOptHeader(xex2_header_keys key, void** out) const;
  template <typename T>
  bool GetOptHeader(xex2_header_keys key, T** out) const {
    void* record;
    if (!GetOptHeader(key, &record)) return false;
    *out = static_cast<T*>(record);
    return true;
  }
  static bool GetOptHeader(const xex2_header* header, xex2_header_keys key, void** out);

  // The slot of a function that the image imports without a thunk of its own. It needs an address
  // at which the function can be called.
  struct FunctionSlot {
    std::string library;
    u16 ordinal;
    be_u32* slot;
  };
  std::span<const FunctionSlot> function_slots() const { return function_slots_; }

  // The other titles whose saved data this one may use.
  std::vector<u32> opt_alternate_title_ids() const;
  // When the program was linked, in seconds since 1970.
  u32 pe_time_stamp() const { return pe_time_stamp_; }

  // The guest address of an export, or 0.
  u32 GetProcAddress(u16 ordinal) const;
  u32 GetProcAddress(std::string_view name) const;

 private:
  // Memory that is not cleared: what a file claims to need may be far more than it fills.
  struct Buffer {
    std::unique_ptr<u8[]> data;
    std::size_t size = 0;

    explicit Buffer(std::size_t size) : data(new u8[size]), size(size) {}
    Buffer() = default;
    std::span<u8> bytes() const { return {data.get(), size}; }
  };

  static constexpr u32 kLargestImage = 0x10000000;

  bool Fail(std::string_view reason) const;
  bool Decrypt(std::span<u8> data) const;
  bool PlaceImage();
  bool ReadProgramHeader();
  [[nodiscard]] bool SetupLibraryImports();
  void SetupLibrary(std::string_view library, std::span<const be_u32> imports);
  void SetupVariableImport(std::string_view library, u16 ordinal, be_u32* slot);

  memory::Memory* const memory_;
  std::string name_;
  std::string path_;
  std::vector<u8> header_;
  Buffer unplaced_image_;       // until LoadContinue
  std::vector<u8> patch_data_;  // an update's changes

  bool loaded_ = false;
  std::span<u8> image_;  // in guest memory
  std::vector<FunctionSlot> function_slots_;
  u32 exception_directory_rva_ = 0;
  u32 exception_directory_size_ = 0;
  u32 pe_time_stamp_ = 0;
};

}  // namespace qel::runtime
