/*
 * Turns a file's bytes into a program in guest memory, in two stages. Load checks the header,
 * decrypts the content and unpacks it into a host buffer, or just keeps the content if it is a
 * patch. ApplyPatch may still change that buffer before LoadContinue moves it to the base address,
 * reads its sections and fills in its imports. Lookups of exports and of the layout hash read the
 * placed image through image_, which is empty before LoadContinue and after Unload. Load has to
 * come first, because even the base address and the image size are read from header_.
 */
#include <qel/cvar.h>
#include <qel/hash.h>
#include <qel/logging.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/pe_format.h>
#include <qel/system/xex_module.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <cstring>
#include <map>

#include "system/loader/image_cipher.h"
#include "system/loader/image_data.h"

QEL_DEFINE_FLAG(std::string, xex_image_key, "", "Kernel",
                "The console's key for encrypted images, 32 hexadecimal digits");

namespace qel::runtime {
namespace {

// The low byte of a header key is the record's size in words, or 0xFF for a record that begins with
// its size.
std::size_t RecordSize(u32 first_word, u8 kind) {
  // A record that claims 0 bytes still counts as 4, since its size word itself is there. Kind 3
  // gives 3 * 4 = 12 bytes. GetOptHeader answers kinds 0 and 1 from the directory entry and does
  // not ask for their size.
  return kind == 0xFF ? std::max<std::size_t>(first_word, sizeof(u32)) : kind * sizeof(u32);
}

// A text of at most `size` bytes, with an optional terminator.
std::string_view FixedText(const char* text, std::size_t size) {
  // The view borrows the caller's bytes, so a name that must outlive them needs a copy, as
  // ReadProgramHeader makes.
  return {text, ::strnlen(text, size)};
}

// Texts that one zero or more follow.
std::vector<std::string_view> SplitNames(std::span<const u8> table) {
  std::string_view text(reinterpret_cast<const char*>(table.data()), table.size());
  std::vector<std::string_view> names;
  while (!text.empty()) {
    const std::string_view name = text.substr(0, text.find('\0'));
    // Extra zeros are padding and take no index: the bytes a, 0, 0, 0, b, 0 give "a" at 0 and "b"
    // at 1.
    if (!name.empty()) names.push_back(name);
    // The last name may lack its zero. Then size + 1 is more than what is left, and removing that
    // much would be undefined.
    text.remove_prefix(std::min(name.size() + 1, text.size()));
  }
  return names;
}

// Says what is wrong with a header record that the runtime relies on; empty when nothing is.
std::string FindBadRecord(const XexModule& module) {
  // Every thread has its own copy of the thread-local data and slots.
  constexpr u32 kLargestThreadData = 0x1000000;
  // An address below the base wraps to a large offset and fails the test. The sum is made in 64
  // bits, so that a large size cannot wrap it back into the image. An empty range passes wherever
  // it lies.
  const auto is_inside = [&](u32 address, u32 size) {
    return size == 0 || u64{address - module.base_address()} + size <= module.image_size();
  };
  const xex2_opt_resource_info* resources;
  if (module.GetOptHeader(xex2_header_keys::kResourceInfo, &resources)) {
    for (const xex2_opt_resource_info::Entry& entry : ResourceEntries(*resources)) {
      if (!is_inside(entry.address, entry.size)) return "a resource is outside the image";
    }
  }
  const xex2_opt_tls_info* tls;
  if (!module.GetOptHeader(xex2_header_keys::kTlsInfo, &tls)) return {};
  if (tls->data_size > kLargestThreadData) {
    return fmt::format("the size of the thread-local data is 0x{:X}", tls->data_size.get());
  }
  // The slots get the same limit in bytes as the data, 0x1000000 / 4 = 0x400000 of them. Dividing
  // the limit avoids a product that could wrap.
  if (tls->slot_count > kLargestThreadData / sizeof(u32)) {
    return fmt::format("the number of thread-local slots is 0x{:X}", tls->slot_count.get());
  }
  // Only the smaller of the two sizes has to lie in the image: of 0x100 bytes of data with 0x40
  // raw ones, 0x40 are checked.
  if (!is_inside(tls->raw_data_address, std::min<u32>(tls->data_size, tls->raw_data_size))) {
    return "the thread-local data is outside the image";
  }
  return {};
}

}  // namespace

XexModule::XexModule(FunctionDispatcher* dispatcher)
    : Module(dispatcher), memory_(dispatcher->memory()) {}

XexModule::~XexModule() { Unload(); }

// Returns false, so that a caller can log and fail in one statement. The message names path_,
// which Load therefore sets before its first check.
bool XexModule::Fail(std::string_view reason) const {
  QEL_LOG_ERROR(log::sys, "Cannot load {}: {}", path_, reason);
  return false;
}

// The caller's data is needed only during this call, because the module keeps its own copies of
// the header and of the patch content or unpacked image. Guest memory is not touched yet.
bool XexModule::Load(std::string_view name, std::string_view path, const void* data,
                     std::size_t size) {
  name_ = name;
  path_ = path;
  const std::span file(static_cast<const u8*>(data), size);
  const auto* magic = RecordAt<be_u32>(file, 0);
  if (!magic || (*magic != kXex1Magic && *magic != kXex2Magic)) {
    return Fail("it is no executable of the console");
  }
  // xex_header and xex_security_info cast header_ without checks of their own, so they may be used
  // only once this test has passed.
  if (!IsSoundHeader(file)) return Fail("the header is damaged");
  header_.assign(file.begin(), file.begin() + RecordAt<xex2_header>(file, 0)->header_size);

  std::span<const u8> content = file.subspan(header_.size());
  // Stands in when the header has no format record: GetOptHeader then leaves the pointer alone,
  // and the code below needs no second path.
  xex2_opt_file_format_info plain{.size = sizeof(plain)};
  xex2_opt_file_format_info* format = &plain;
  GetOptHeader(xex2_header_keys::kFileFormatInfo, &format);
  if (format->size < sizeof(*format)) return Fail("the header is damaged");
  // Owns the bytes that content points to after decryption, so it has to live until UnpackImage is
  // done. Whether it is empty also selects the error message at the end.
  std::vector<u8> decrypted;
  if (format->encryption != xex2_encryption::kNone) {
    decrypted.assign(content.begin(), content.end());
    if (!Decrypt(decrypted)) return false;
    content = decrypted;
  }
  // A patch has no image of its own to unpack. Its content waits here, already decrypted, for
  // ApplyPatch.
  if (is_patch()) {
    patch_data_.assign(content.begin(), content.end());
    return true;
  }

  // The size comes from the file, so it is bounded before memory is allocated for it. The lower
  // bound leaves room for the DOS header that is checked below.
  if (image_size() < sizeof(pe_dos_header) || image_size() > kLargestImage) {
    return Fail("the header is damaged");
  }
  unplaced_image_ = Buffer(image_size());
  // Decryption itself does not report a wrong key. That shows only here, as content that does not
  // unpack or does not begin with the DOS magic.
  if (UnpackImage(*format, content, unplaced_image_.bytes()) &&
      RecordAt<pe_dos_header>(unplaced_image_.bytes(), 0)->magic == pe_dos_header::kMagic) {
    return true;
  }
  return Fail(decrypted.empty() ? "the image is damaged"
                                : "the image is damaged, or xex_image_key is not its key");
}

bool XexModule::Decrypt(std::span<u8> data) const {
  const std::string setting = cvar::CopyString(FLAGS_xex_image_key_storage_);
  if (setting.empty()) return Fail("the image is encrypted, and xex_image_key is not set");
  const std::optional<ImageKey> console_key = ParseImageKey(setting);
  if (!console_key) return Fail("xex_image_key is not 32 hexadecimal digits");
  // Two steps: the console's key decrypts the image's key, and that key decrypts the data. The
  // image's key is a local copy, so header_ keeps the encrypted one.
  ImageKey image_key = std::to_array(xex_security_info()->image_key);
  DecryptImage(*console_key, image_key);
  DecryptImage(image_key, data);
  return true;
}

bool XexModule::LoadContinue() {
  // The buffer exists only between Load and PlaceImage. A patch never gets one, and a placed
  // program has given it up, so even after Unload the module needs a new Load.
  if (!unplaced_image_.data) {
    return Fail(is_patch() ? "it is a patch and not a program" : "it is loaded already");
  }
  // Needs only the header, so a bad record is found before any guest memory is taken.
  if (const std::string fault = FindBadRecord(*this); !fault.empty()) {
    return Fail(fmt::format("the header is damaged: {}", fault));
  }
  if (!PlaceImage()) return false;
  // PlaceImage cleans up after its own failures, but from here on the image is in guest memory and
  // a failure has to take it out again.
  if (ReadProgramHeader() && SetupLibraryImports()) return true;
  Unload();
  return false;
}

bool XexModule::PlaceImage() {
  using namespace memory;
  BaseHeap* heap = memory_->LookupHeap(base_address());
  constexpr u32 kAccess = kMemoryProtectRead | kMemoryProtectWrite;
  if (!heap || heap->heap_type() != HeapType::kImage) {
    return Fail(fmt::format("no image can lie at {:08X}", base_address()));
  }
  if (!memory_->ReserveForImage(base_address(), image_size())) {
    return Fail(fmt::format("the memory at {:08X} is taken", base_address()));
  }
  // Set as soon as the range is reserved, because Unload does nothing without it and the
  // reservation would stay behind if the commit below failed.
  loaded_ = true;
  if (!heap->AllocFixed(base_address(), image_size(), 0, kMemoryAllocationCommit, kAccess)) {
    Unload();
    return Fail("the host has no memory left");
  }
  image_ = {memory_->TranslateVirtual(base_address()), image_size()};
  std::ranges::copy(unplaced_image_.bytes(), image_.begin());
  // Frees the host copy and at the same time marks the module as placed for LoadContinue.
  unplaced_image_ = {};
  return true;
}

// Returns false if nothing is placed, so the destructor may call it at any time. The lists are
// cleared because sections and function slots point into the released memory. header_ stays, and
// with it the base address.
bool XexModule::Unload() {
  if (!loaded_) return false;
  memory_->LookupHeap(base_address())->Release(base_address());
  loaded_ = false;
  image_ = {};
  sections_.clear();
  symbols_.clear();
  function_slots_.clear();
  return true;
}

bool XexModule::ReadProgramHeader() {
  const auto* dos = RecordAt<pe_dos_header>(image_, 0);
  const u64 offset = dos ? dos->new_header_offset.get() : 0;
  const auto* file = RecordAt<pe_file_header>(image_, offset);
  const auto* optional = RecordAt<pe_optional_header>(image_, offset + sizeof(pe_file_header));
  // The optional header follows the file header directly, so finding it inside the image covers
  // the file header as well.
  if (!optional || dos->magic != pe_dos_header::kMagic ||
      file->signature != pe_file_header::kSignature) {
    return Fail("the image is damaged: it has no program header");
  }
  pe_time_stamp_ = file->time_stamp;
  // The list of directories may be short. An entry exists only if the count is greater than its
  // index; otherwise the exception directory keeps its earlier values.
  if (optional->directory_count > pe_optional_header::kExceptionDirectory) {
    const auto& directory = optional->directories[pe_optional_header::kExceptionDirectory];
    exception_directory_rva_ = directory.address;
    exception_directory_size_ = directory.size;
  }
  // The section list starts behind the optional header's stated size, which may differ from the
  // size of the structure here.
  u64 section_offset = offset + sizeof(*file) + file->optional_header_size;
  for (u32 i = 0; i < file->section_count; ++i, section_offset += sizeof(pe_section_header)) {
    const auto* section = RecordAt<pe_section_header>(image_, section_offset);
    if (!section) return Fail("the image is damaged: its list of sections is cut off");
    // A section that reaches past the image stays in the list with its address and size but gets
    // no data pointer, so users of data have to expect null.
    const bool inside = u64{section->address} + section->virtual_size <= image_.size();
    sections_.push_back(
        {.name = std::string(FixedText(section->name, sizeof(section->name))),
         .address = base_address() + section->address,
         .size = section->virtual_size,
         .data = inside ? image_.data() + section->address : nullptr,
         .executable = (section->characteristics & pe_section_header::kExecute) != 0});
  }
  return true;
}

bool XexModule::SetupLibraryImports() {
  const xex2_opt_import_libraries* imports;
  // A module without imports is complete as it is.
  if (!GetOptHeader(xex2_header_keys::kImportLibraries, &imports)) return true;
  std::span record(reinterpret_cast<const u8*>(imports), imports->size);
  constexpr std::string_view kDamaged = "the list of imports is damaged";
  if (record.size() < sizeof(*imports)) return Fail(kDamaged);
  record = record.subspan(sizeof(*imports));
  if (imports->string_table_size > record.size()) return Fail(kDamaged);

  const std::vector<std::string_view> names = SplitNames(record.first(imports->string_table_size));
  record = record.subspan(imports->string_table_size);
  // Ends when the rest is too short for another library. Each library states at least its own
  // header size, which the check below enforces, so the loop always moves forward.
  while (const auto* library = RecordAt<xex2_import_library>(record, 0)) {
    const u8 name = u8(library->name_index);
    // name_index is cut to its low byte before it is used as an index into the names.
    if (library->size > record.size() || name >= names.size() ||
        sizeof(*library) + library->import_count * sizeof(u32) > library->size) {
      return Fail(kDamaged);
    }
    SetupLibrary(names[name],
                 {reinterpret_cast<const be_u32*>(library + 1), library->import_count});
    record = record.subspan(library->size);
  }
  return true;
}

// Works in two passes, because a function's slot may come before its thunk in the list. The first
// pass sorts the imports by kind, the second fills the slots.
void XexModule::SetupLibrary(std::string_view library, std::span<const be_u32> imports) {
  std::map<u16, u32> thunks;  // by ordinal
  std::vector<std::pair<u16, be_u32*>> slots;
  for (const u32 address : imports) {
    // An address below the base wraps to a large offset and so counts as outside. Such an import
    // is skipped with a warning, and the others still load.
    const auto* import = RecordAt<xex2_import>(image_, u32(address - base_address()));
    if (!import) {
      QEL_LOG_WARN(log::sys, "An import from {} at {:08X} lies outside {}", library, address,
                   path_);
    } else if (import->kind == xex2_import::Kind::kThunk) {
      thunks[import->ordinal] = address;
      symbols_.push_back({.name = fmt::format("{}@{}", library, import->ordinal.get()),
                          .address = address,
                          .size = xex2_import::kThunkSize,
                          .type = BinarySymbol::Type::kUndefined});
    } else if (import->kind == xex2_import::Kind::kSlot) {
      // The slot is the same memory as the import record, so the ordinal is copied out before the
      // second pass overwrites it.
      slots.emplace_back(import->ordinal, memory_->TranslateVirtual<be_u32*>(address));
    }
  }
  // A slot gets the address of its thunk if there is one. A function without a thunk is only noted
  // in function_slots_, and its slot is not written here. What remains is treated as a variable.
  const ExportResolver& exports = *dispatcher_->export_resolver();
  for (const auto& [ordinal, slot] : slots) {
    // A function has a slot as well, for calls through a pointer.
    if (const auto thunk = thunks.find(ordinal); thunk != thunks.end()) {
      *slot = thunk->second;
    } else if (const Export* import = exports.GetExportByOrdinal(library, ordinal);
               import && import->type == Export::Type::kFunction) {
      function_slots_.push_back({std::string(library), ordinal, slot});
    } else {
      SetupVariableImport(library, ordinal, slot);
    }
  }
}

// Writes the variable's guest address into the slot. Without one it writes a marker that holds the
// low 12 bits of the ordinal: ordinal 0x1A3 gives 0xD1A3BEEF.
void XexModule::SetupVariableImport(std::string_view library, u16 ordinal, be_u32* slot) {
  const Export* variable = dispatcher_->export_resolver()->GetExportByOrdinal(library, ordinal);
  const char* name = variable ? variable->name : "unknown";
  if (variable && variable->is_implemented() && variable->value != 0) {
    *slot = u32(variable->value);
    QEL_LOG_DEBUG(log::sys, "Patched variable import {}:{:#x} ({}) -> {:#x}", library, ordinal,
                  name, variable->value);
  } else {
    // A recognisable invalid address, so that a crash report identifies the missing import.
    *slot = ((ordinal & 0xFFFu) << 16) + 0xD000BEEF;
    QEL_LOG_WARN(log::sys, "Variable import {}:{:#x} ({}) not implemented", library, ordinal, name);
  }
}

bool XexModule::is_patch() const { return xex_header()->module_flags & kXexAnyPatch; }

bool XexModule::is_executable() const { return !(xex_header()->module_flags & kXexDll); }

// One comparison tests both ends, because the subtraction wraps below the base: with base
// 0x82000000, address 0x81FFFFFF gives 0xFFFFFFFF.
bool XexModule::ContainsAddress(u32 address) { return address - base_address() < image_size(); }

u32 XexModule::base_address() const { return xex_security_info()->load_address; }

u32 XexModule::image_size() const { return xex_security_info()->image_size; }

u32 XexModule::entry_point() const {
  // The value comes back in the pointer itself, which is how GetOptHeader returns records of kind
  // 0. It must not be dereferenced.
  void* address = nullptr;
  GetOptHeader(xex2_header_keys::kEntryPoint, &address);
  return u32(reinterpret_cast<std::uintptr_t>(address));
}

u32 XexModule::export_table_address() const { return xex_security_info()->export_table; }

// Joins the exports by ordinal with the exports by name. A function in both tables appears twice.
std::vector<u32> XexModule::exported_addresses() const {
  std::vector<u32> addresses;
  const auto add = [&](u32 address) {
    if (address != 0) addresses.push_back(address);
  };
  const u32 offset = export_table_address() - base_address();
  if (const auto* table = RecordAt<xex2_export_table>(image_, offset)) {
    // Ordinals have 16 bits. Without this limit a large count would wrap in the cast below and ask
    // for the first ordinals again.
    const u64 end = std::min<u64>(u64{table->first_ordinal} + table->count, 0x10000);
    for (u64 ordinal = table->first_ordinal; ordinal < end; ++ordinal) {
      add(GetProcAddress(u16(ordinal)));
    }
  }
  const xex2_opt_exports_by_name* exports;
  if (!GetOptHeader(xex2_header_keys::kExportsByName, &exports)) return addresses;
  const auto* directory = RecordAt<pe_export_directory>(image_, exports->offset);
  for (u32 i = 0; directory && i < directory->function_count; ++i) {
    const auto* address = RecordAt<le_u32>(
        image_, u64{exports->offset} + directory->functions + i * u64{sizeof(u32)});
    // The table runs out of the image here, so later entries would too. The addresses found so far
    // are still returned.
    if (!address) break;
    add(*address == 0 ? 0 : base_address() + *address);
  }
  return addresses;
}

u32 XexModule::exception_directory_address() const {
  return exception_directory_rva_ ? base_address() + exception_directory_rva_ : 0;
}

u32 XexModule::layout_hash() const {
  // Added in 64 bits, so that a large offset and size cannot wrap to an end inside the image.
  const u64 end = u64{exception_directory_rva_} + exception_directory_size_;
  if (exception_directory_size_ == 0 || end > image_.size()) return 0;
  const u8* const directory = image_.data() + exception_directory_rva_;
  const std::string hash =
      hash_bytes({reinterpret_cast<const char*>(directory), exception_directory_size_});
  // The first 8 hexadecimal digits are 32 bits: a hash that begins with 1234abcd gives 0x1234ABCD.
  return u32(std::stoul(hash.substr(0, 8), nullptr, 16));
}

const xex2_header* XexModule::xex_header() const {
  return reinterpret_cast<const xex2_header*>(header_.data());
}

const xex2_security_info* XexModule::xex_security_info() const {
  return reinterpret_cast<const xex2_security_info*>(header_.data() +
                                                     xex_header()->security_offset);
}

bool XexModule::GetOptHeader(xex2_header_keys key, void** out) const {
  return GetOptHeader(xex_header(), key, out);
}

// The low byte of the key tells where the value is: for 0 the value itself is returned as a
// pointer, for 1 the result points to the value in the directory, and otherwise the value is an
// offset from the start of the header. A missing key or a record that does not fit gives false and
// leaves out unchanged.
bool XexModule::GetOptHeader(const xex2_header* header, xex2_header_keys key, void** out) {
  const auto* directory = reinterpret_cast<const xex2_opt_header*>(header + 1);
  for (const xex2_opt_header& entry : std::span(directory, header->header_count)) {
    if (entry.key != u32(key)) continue;
    const u8 kind = u8(entry.key);
    if (kind == 0) {
      *out = reinterpret_cast<void*>(std::uintptr_t{entry.value});
    } else if (kind == 1) {
      *out = const_cast<be_u32*>(&entry.value);
    } else {
      const std::span bytes(reinterpret_cast<const u8*>(header), header->header_size);
      const auto* record = RecordAt<be_u32>(bytes, entry.value);
      // The subtraction cannot wrap, because RecordAt has already found a word at this offset.
      if (!record || RecordSize(*record, kind) > bytes.size() - entry.value) return false;
      *out = const_cast<be_u32*>(record);
    }
    return true;
  }
  return false;
}

std::vector<u32> XexModule::opt_alternate_title_ids() const {
  const be_u32* record;  // its size, and then the ids
  if (!GetOptHeader(xex2_header_keys::kAlternateTitleIds, &record)) return {};
  // The size counts its own word: 12 bytes are 3 words and so 2 ids. The minimum of 1 makes a
  // stated size of 0 an empty list and not a range that ends before it begins.
  return {record + 1, record + std::max<std::size_t>(*record / sizeof(*record), 1)};
}

u32 XexModule::GetProcAddress(u16 ordinal) const {
  const u32 offset = export_table_address() - base_address();
  const auto* table = RecordAt<xex2_export_table>(image_, offset);
  // An ordinal below the first one wraps to a large index, which the count check then rejects.
  const u32 index = table ? ordinal - table->first_ordinal : 0;
  if (!table || index >= table->count) return 0;
  const auto* address =
      RecordAt<be_u32>(image_, offset + sizeof(*table) + u64{index} * sizeof(u32));
  // The table holds the upper half of the base: 0x8200 << 16 is 0x82000000, to which the entry is
  // added. An entry of 0 means no export.
  return address && *address != 0 ? (table->image_base << 16) + *address : 0;
}

u32 XexModule::GetProcAddress(std::string_view name) const {
  const xex2_opt_exports_by_name* exports;
  if (!GetOptHeader(xex2_header_keys::kExportsByName, &exports)) return 0;
  const auto* directory = RecordAt<pe_export_directory>(image_, exports->offset);
  if (!directory) return 0;
  // The offsets inside the directory count from its own start, while the function addresses in it
  // count from the image's base.
  const std::span<const u8> bytes = image_.subspan(exports->offset);
  for (u32 i = 0; i < directory->name_count; ++i) {
    const auto* name_offset = RecordAt<le_u32>(bytes, directory->names + i * u64{sizeof(u32)});
    if (!name_offset) return 0;
    const auto* text = RecordAt<char>(bytes, *name_offset);
    if (!text || FixedText(text, bytes.size() - *name_offset) != name) continue;
    // The position in the name list is not the position of the function. If name 2 has the ordinal
    // entry 5, the address is functions[5].
    const auto* index = RecordAt<le_u16>(bytes, directory->name_ordinals + i * u64{sizeof(u16)});
    if (!index) return 0;
    const auto* address = RecordAt<le_u32>(bytes, directory->functions + *index * u64{sizeof(u32)});
    return address && *address != 0 ? base_address() + *address : 0;
  }
  return 0;
}

}  // namespace qel::runtime
