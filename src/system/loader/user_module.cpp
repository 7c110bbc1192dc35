/*
 * Loads a program from the guest file system and answers for its entry point, resources and
 * exports. LoadFromFile finds and reads the file, and LoadFromMemory chooses between XEX and ELF
 * by the first four bytes. An ELF image is then complete, while an XEX image is reported as
 * pending, so that a patch beside it can be applied before LoadXexContinue finishes it. File
 * entries are looked up and opened inside the global critical region, but contents are read
 * outside it. Queries about headers, resources and exports work only for XEX images.
 */
#include <qel/filesystem/device.h>
#include <qel/filesystem/entry.h>
#include <qel/filesystem/file.h>
#include <qel/filesystem/host_file.h>
#include <qel/filesystem/vfs.h>
#include <qel/logging.h>
#include <qel/status.h>
#include <qel/string/utf8.h>
#include <qel/system/elf_format.h>
#include <qel/system/elf_module.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/guest_records.h>
#include <qel/system/kernel_module.h>
#include <qel/system/kernel_state.h>
#include <qel/system/user_module.h>
#include <qel/system/xex_module.h>
#include <qel/system/xmemory.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <vector>

namespace qel::system {
namespace {

using runtime::xex2_header_keys;

// The content of an image file, mapped where the device can do that.
class ImageFile {
 public:
  // Called inside the global critical region, because another thread may be closing the package
  // around the file. It stays as long as this object.
  X_STATUS Open(filesystem::Entry* entry) {
    device_ = entry->device()->weak_from_this().lock();
    if (entry->can_map()) {
      mapping_ = entry->OpenMapped(memory::MappedMemory::Mode::kRead, 0, 0);
      if (!mapping_) {
        QEL_LOG_ERROR(log::sys, "Cannot load {}: the file {}", entry->absolute_path(),
                      entry->size() == 0 ? "is empty" : "cannot be read");
        return status::kUnsuccessful;
      }
      bytes_ = {mapping_->data(), mapping_->size()};
      return status::kSuccess;
    }
    // This file will be read into a buffer as a whole, so its size is limited to that of the
    // guest's physical memory before anything is allocated.
    if (entry->size() > memory::kPhysicalMemorySize) return status::kNoMemory;
    filesystem::File* file;
    const X_STATUS result = entry->Open(filesystem::kAccessGenericRead, &file);
    if (!status::Failed(result)) file_.reset(file);
    return result;
  }

  // Called outside the region.
  X_STATUS Read() {
    // A mapped file already has its bytes, so callers can call Read in both cases.
    if (!file_) return status::kSuccess;
    buffer_.resize(file_->entry()->size());
    u64 bytes_read = 0;
    const X_STATUS result = file_->ReadSync(buffer_, 0, &bytes_read);
    // The read may deliver less than the file's size, and the rest of the buffer must not count as
    // content.
    bytes_ = std::span(buffer_).first(bytes_read);
    return result;
  }

  std::span<const u8> bytes() const { return bytes_; }

 private:
  // Declared first and so destroyed last: the file and the mapping are gone before the device is
  // released.
  std::shared_ptr<filesystem::Device> device_;
  filesystem::FilePtr file_;  // Null if the file is mapped.
  std::unique_ptr<memory::MappedMemory> mapping_;
  std::vector<u8> buffer_;
  std::span<const u8> bytes_;
};

}  // namespace

UserModule::UserModule(KernelState* kernel_state)
    : XModule(kernel_state, ModuleType::kUserModule) {}

UserModule::~UserModule() {
  // The address is 0 when loading did not get as far as copying the header.
  if (guest_xex_header_) memory()->SystemHeapFree(guest_xex_header_);
}

runtime::Module* UserModule::module() const {
  if (xex_) return xex_.get();
  return elf_.get();
}

// Records size and write time as they are at this moment. Without a host path or a readable file
// there is no value.
std::optional<UserModule::HostFile> UserModule::HostFile::At(const std::filesystem::path& path) {
  filesystem::FileInfo info;
  if (path.empty() || !filesystem::GetInfo(path, &info)) return std::nullopt;
  return HostFile{path, info.total_size, info.write_timestamp};
}

X_STATUS UserModule::LoadFromFile(std::string_view path) {
  X_STATUS result;
  std::shared_ptr<filesystem::Device> device;  // Keeps the folder if the title closes the package.
  filesystem::Entry* folder;
  {
    // This block ends the life of the mapping or buffer before the patch is opened, so the image's
    // Load must not keep pointers into the bytes.
    ImageFile file;
    auto lock = thread::global_critical_region::Acquire();
    filesystem::Entry* entry = kernel_state()->file_system()->ResolvePath(path);
    if (!entry) {
      QEL_LOG_ERROR(log::sys, "File not found: {}", path);
      return status::kNoSuchFile;
    }
    device = entry->device()->weak_from_this().lock();
    folder = entry->parent();
    path_ = entry->absolute_path();
    name_ = string::utf8_find_base_name_from_path(path_, '\\');
    // All that is needed from the entry is copied before the lock is released, because the entry
    // may disappear afterwards. The folder stays usable through the device held above.
    const std::filesystem::path host_path = entry->host_path();
    result = file.Open(entry);
    lock.unlock();
    host_file_ = HostFile::At(host_path);
    if (!status::Failed(result)) result = file.Read();
    if (status::Failed(result)) return result;
    result = LoadFromMemory(file.bytes().data(), file.bytes().size());
  }
  // Pending comes from the XEX branch of LoadFromMemory. Other results, an ELF image's success
  // among them, are final.
  if (result != status::kPending) return result;
  result = ApplyPatch(*folder);
  return status::Failed(result) ? result : LoadXexContinue();
}

X_STATUS UserModule::LoadFromMemory(const void* data, std::size_t size) {
  // Data shorter than four bytes leaves the remaining bytes 0, so nothing is read beyond its end
  // and the magic just fails to match.
  be_u32 magic = 0;
  std::copy_n(static_cast<const u8*>(data), std::min(size, sizeof(magic)),
              reinterpret_cast<u8*>(&magic));
  runtime::FunctionDispatcher* dispatcher = kernel_state()->function_dispatcher();
  if (magic == runtime::kXex1Magic || magic == runtime::kXex2Magic) {
    auto image = std::make_unique<runtime::XexModule>(dispatcher);
    if (!image->Load(name_, path_, data, size)) return status::kUnsuccessful;
    // The member is set only after Load has succeeded, so a failed load leaves the module without
    // an image.
    xex_ = std::move(image);
    return status::kPending;
  }
  if (magic == runtime::elf_header::kMagic) {
    auto image = std::make_unique<runtime::ElfModule>(dispatcher);
    if (!image->Load(name_, path_, data, size)) return status::kUnsuccessful;
    // An ELF program gets a fixed stack of 1 MiB, while LoadXexContinue takes the size from the
    // XEX header.
    constexpr u32 kStackSize = 0x100000;
    entry_point_ = image->entry_point();
    stack_size_ = kStackSize;
    elf_ = std::move(image);
    return status::kSuccess;
  }
  QEL_LOG_ERROR(log::sys, "Unknown module magic: {:08X}", magic.get());
  return status::kNotImplemented;
}

X_STATUS UserModule::ApplyPatch(filesystem::Entry& folder) {
  ImageFile file;
  auto lock = thread::global_critical_region::Acquire();
  // The patch has the image's file name with a p added: default.xexp for default.xex, in the same
  // folder. Having none is normal and counts as success, but one that cannot be read or applied
  // makes the whole load fail.
  filesystem::Entry* entry = folder.GetChild(string::utf8_find_name_from_path(path_, '\\') + "p");
  if (!entry) return status::kSuccess;
  // Copied, because the entry must not be used after the lock is released.
  const std::string name = entry->name();
  const std::string path = entry->absolute_path();
  X_STATUS result = file.Open(entry);
  lock.unlock();
  QEL_LOG_DEBUG(log::sys, "Loading XEX patch from {}", path);
  if (!status::Failed(result)) result = file.Read();
  runtime::XexModule patch(kernel_state()->function_dispatcher());
  if (!status::Failed(result) &&
      !patch.Load(name, path, file.bytes().data(), file.bytes().size())) {
    result = status::kUnsuccessful;
  }
  if (status::Failed(result)) {
    QEL_LOG_ERROR(log::sys, "Failed to load XEX patch, code: {}", result);
    return status::kUnsuccessful;
  }
  if (const int code = patch.ApplyPatch(xex_.get()); code != 0) {
    QEL_LOG_ERROR(log::sys, "Failed to apply XEX patch, code: {}", code);
    return status::kUnsuccessful;
  }
  return status::kSuccess;
}

// Second half of loading an XEX image, to be called after any patch has been applied.
X_STATUS UserModule::LoadXexContinue() {
  if (!xex_ || !xex_->LoadContinue()) return status::kUnsuccessful;
  BindFunctionSlots();
  const runtime::xex2_header* header = xex_->xex_header();
  // The guest gets its own copy of the header. It must exist before the GetOptHeader calls below,
  // which read from it and fail without it.
  guest_xex_header_ = memory()->SystemHeapAlloc(header->header_size);
  if (!guest_xex_header_) return status::kNoMemory;
  std::memcpy(memory()->TranslateVirtual(guest_xex_header_), header, header->header_size);

  // The results are not examined, because a missing key sets the value to 0.
  GetOptHeader(xex2_header_keys::kEntryPoint, &entry_point_);
  GetOptHeader(xex2_header_keys::kDefaultStackSize, &stack_size_);
  is_dll_module_ = !xex_->is_executable();

  X_LDR_DATA_TABLE_ENTRY* record = loader_record();
  record->dll_base = 0;
  record->image_base = xex_->base_address();
  record->image_size = xex_->image_size();
  record->entry_point = entry_point_;
  record->xex_header = guest_xex_header_;
  return status::kSuccess;
}

void UserModule::BindFunctionSlots() {
  // The recompiler only reads images, and has no functions.
  if (!memory()->HasAnyFunctionTable()) return;
  // Fills the image's slots for imported functions. Slots of a library that has no kernel module
  // are left as they are.
  for (const auto& [library, ordinal, slot] : xex_->function_slots()) {
    const object_ref<KernelModule> exporter = kernel_state()->GetKernelModule(library);
    // The thunk is one of the executable's, because a library has no function table yet.
    if (exporter) *slot = exporter->GetProcAddressByOrdinal(ordinal, 0);
  }
}

// An ELF image cannot be unloaded. A module without an image counts as unloaded already.
X_STATUS UserModule::Unload() {
  if (elf_) return status::kUnsuccessful;
  if (xex_) xex_->Unload();
  return status::kSuccess;
}

u32 UserModule::title_id() const {
  const runtime::xex2_opt_execution_info* info;
  if (!xex_ || !xex_->GetOptHeader(xex2_header_keys::kExecutionInfo, &info)) return 0;
  return info->title_id;
}

// Gives a host pointer into the image's own header, unlike the overload below, which gives a plain
// value or a guest address.
X_STATUS UserModule::GetOptHeader(xex2_header_keys key, void** out) const {
  if (!xex_) return status::kUnsuccessful;
  return xex_->GetOptHeader(key, out) ? status::kSuccess : status::kNotFound;
}

X_STATUS UserModule::GetOptHeader(xex2_header_keys key, u32* out) const {
  if (!guest_xex_header_) return status::kUnsuccessful;
  return GetOptHeader(memory(),
                      memory()->TranslateVirtual<const runtime::xex2_header*>(guest_xex_header_),
                      key, out);
}

X_STATUS UserModule::GetOptHeader(const memory::Memory* memory, const runtime::xex2_header* header,
                                  xex2_header_keys key, u32* out) {
  void* record = nullptr;
  const bool found = runtime::XexModule::GetOptHeader(header, key, &record);
  // A key whose low byte is 0 has its value in the directory itself, and the lookup returns that
  // value in place of a pointer. Key 0x10100 therefore gives the value, while 0x40006 gives the
  // address of a record. That address can be translated only when the header lies in guest memory.
  const bool is_value = (u32(key) & 0xFF) == 0;
  *out = !found || is_value ? u32(reinterpret_cast<std::uintptr_t>(record))
                            : memory->HostToGuestVirtual(record);
  return found ? status::kSuccess : status::kNotFound;
}

// The outputs are written only on success.
X_STATUS UserModule::GetSection(std::string_view name, u32* address_out, u32* size_out) {
  using Entry = runtime::xex2_opt_resource_info::Entry;
  const runtime::xex2_opt_resource_info* resources;
  if (!xex_ || !xex_->GetOptHeader(xex2_header_keys::kResourceInfo, &resources)) {
    return status::kNotFound;
  }
  const std::span entries = ResourceEntries(*resources);
  const auto entry = std::ranges::find_if(entries, [&](const Entry& entry) {
    // The name field has a fixed size, which bounds the comparison.
    return string::utf8_equal_z({entry.name, sizeof(entry.name)}, name);
  });
  if (entry == entries.end()) return status::kNotFound;
  *address_out = entry->address;
  *size_out = entry->size;
  return status::kSuccess;
}

u32 UserModule::GetProcAddressByOrdinal(u16 ordinal, u32 caller_address) {
  const u32 address = xex_ ? xex_->GetProcAddress(ordinal) : 0;
  // A caller address of 0 means that no particular module is calling, so the function's own
  // address is returned.
  if (address == 0 || caller_address == 0) return address;
  // Calls through a thunk in the caller's own module are faster.
  const u32 thunk = kernel_state()->function_dispatcher()->GetThunkOf(address, caller_address);
  // Without a thunk the direct address still works as the answer.
  return thunk ? thunk : address;
}

u32 UserModule::GetProcAddressByName(std::string_view name) {
  return xex_ ? xex_->GetProcAddress(name) : 0;
}

// The stream restores the object and its handle, while the image is loaded again from the path.
// The module is registered only after that has succeeded, so a failed restore leaves no entry in
// the kernel state's list.
object_ref<UserModule> UserModule::Restore(KernelState* kernel_state, stream::ByteStream* stream,
                                           std::string_view path) {
  auto module = make_object<UserModule>(kernel_state);
  if (!module->RestoreObject(stream)) return nullptr;
  module->loader_record()->handle = module->handle();
  if (const X_STATUS result = module->LoadFromFile(path); status::Failed(result)) {
    QEL_LOG_DEBUG(log::sys, "UserModule::Restore LoadFromFile({}) FAILED - code {:08X}", path,
                  result);
    return nullptr;
  }
  kernel_state->RegisterUserModule(module);
  return module;
}

}  // namespace qel::system
