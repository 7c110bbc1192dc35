/*
 * Turns a linked ELF program into a flat guest image plus the facts that the container needs about
 * it. ElfFile gives bounds-checked views of the input, and the helpers read sections and symbols
 * through it. Sections with fixed addresses go into the ImageBuilder first; generated tables and
 * resources are then appended behind them. Addresses in the input are absolute guest addresses,
 * and the tables store them either so or relative to program.base, which must therefore be known
 * before exports are added.
 */
#include "guest_program.h"

#include <fmt/format.h>
#include <qel/system/elf_format.h>
#include <qel/system/pe_format.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <stdexcept>
#include <string_view>

#include "bytes.h"
#include "image_builder.h"

namespace qel::mkxex {
namespace {

using namespace runtime;

// Holds a view of the file and copies just the header and the section table. The spans and names
// it returns point into the caller's bytes, which must outlive them.
class ElfFile {
 public:
  explicit ElfFile(std::span<const u8> file) : file_(file) {
    header_ = Read<elf_header>(file_, 0);
    if (header_.magic != elf_header::kMagic || header_.word_size != elf_header::kClass32 ||
        header_.byte_order != elf_header::kBigEndian || header_.machine != elf_header::kPowerPc) {
      throw std::runtime_error("the input is no 32-bit big-endian PowerPC program");
    }
    for (u32 i = 0; i < header_.section_count; ++i) {
      sections_.push_back(
          Read<elf_section>(file_, header_.section_offset + i * sizeof(elf_section)));
    }
  }

  u32 entry_point() const { return header_.entry_point; }
  const std::vector<elf_section>& sections() const { return sections_; }

  std::span<const u8> Data(const elf_section& section) const {
    // Such a section takes up memory but has no bytes in the file, so its offset is not looked at.
    // PlaceSections still passes its full size, which gives zeros in the image.
    if (section.type == elf_section::kNoData) return {};
    return Part(file_, section.offset, section.size);
  }
  std::span<const u8> Data(const elf_symbol& symbol) const {
    const elf_section& section = sections_.at(symbol.section);
    // A symbol's value is an address, so the section's address is taken off to get an offset. For
    // a symbol below its section the subtraction wraps to a huge offset, which Part refuses.
    return Part(Data(section), symbol.value - section.address, symbol.size);
  }
  std::string_view Name(const elf_section& section) const {
    return Text(Data(sections_.at(header_.name_section)), section.name);
  }
  // Null also for an empty section.
  const elf_section* Find(std::string_view name) const {
    // The search stops at the first section of that name. Callers can rely on a result with at
    // least one byte.
    const auto found = std::ranges::find(sections_, name, [&](const auto& s) { return Name(s); });
    return found == sections_.end() || found->size == 0 ? nullptr : &*found;
  }

  static std::span<const u8> Part(std::span<const u8> bytes, u64 offset, u64 size) {
    // The offset is tested first so that the subtraction cannot wrap, and offset + size is avoided
    // because it could overflow. With 100 bytes, offset 96 and size 8 fail, since 8 is more than
    // the 4 that are left.
    if (offset > bytes.size() || size > bytes.size() - offset) {
      throw std::runtime_error("the input is cut off");
    }
    return bytes.subspan(offset, size);
  }
  template <typename T>
  static T Read(std::span<const u8> bytes, u64 offset) {
    T record;
    // Copied instead of cast, because a record may lie at an offset that does not suit the
    // alignment of T.
    std::memcpy(&record, Part(bytes, offset, sizeof(T)).data(), sizeof(T));
    return record;
  }
  static std::string_view Text(std::span<const u8> bytes, u64 offset) {
    const std::span<const u8> rest = Part(bytes, offset, bytes.size() - offset);
    // The text ends at the first zero byte, or at the end of the bytes if there is none, so an
    // unterminated name does not run past the input.
    return {reinterpret_cast<const char*>(rest.data()),
            static_cast<std::size_t>(std::ranges::find(rest, 0) - rest.begin())};
  }

 private:
  const std::span<const u8> file_;
  elf_header header_;
  std::vector<elf_section> sections_;
};

// The image begins at a multiple of 64 KB, with room for the header before the first section.
u32 FindBase(const ElfFile& elf) {
  u32 lowest = elf.entry_point();
  for (const elf_section& section : elf.sections()) {
    if (section.flags & elf_section::kAllocate && section.size != 0) {
      lowest = std::min<u32>(lowest, section.address);
    }
  }
  // Subtracting before rounding down keeps the header's 4 KB free. A lowest address of 0x82001000
  // gives 0x82000000, but 0x82000400 gives 0x81FF0000, because the header would not fit in the
  // 0x400 bytes before it.
  return (lowest - ImageBuilder::kHeaderSize) & ~0xFFFFu;
}

void PlaceSections(const ElfFile& elf, ImageBuilder& image) {
  for (const elf_section& section : elf.sections()) {
    // Sections that are not loaded, such as symbols and debug data, stay out of the image, but
    // ElfFile can still read them.
    if (!(section.flags & elf_section::kAllocate) || section.size == 0) continue;
    u32 characteristics = pe_section_header::kRead;
    characteristics |= section.flags & elf_section::kExecute
                           ? pe_section_header::kCode | pe_section_header::kExecute
                           : pe_section_header::kData;
    if (section.flags & elf_section::kWrite) characteristics |= pe_section_header::kWrite;
    image.Place(elf.Name(section), section.address, elf.Data(section), section.size,
                characteristics);
  }
}

// Whether the code calls a function of another module: 0x01LLOOOO and 0x02LLOOOO for ordinal O of
// library L, `mtctr r11` and `bctr`.
bool IsThunk(std::span<const u8> code) {
  const u32 import = ElfFile::Read<be_u32>(code, 0);
  // Adding 0x01000000 changes the kind from 1 to 2 and keeps library and ordinal, so both words
  // must name the same function: 0x01010194 has to be followed by 0x02010194. The last two words
  // are the fixed instructions.
  return import >> 24 == u8(xex2_import::Kind::kThunk) &&
         ElfFile::Read<be_u32>(code, 4) == import + 0x01000000 &&
         ElfFile::Read<be_u32>(code, 8) == 0x7D6903A6 &&
         ElfFile::Read<be_u32>(code, 12) == 0x4E800420;
}

std::vector<u32> FindThunks(const ElfFile& elf) {
  std::vector<u32> thunks;
  for (const elf_section& section : elf.sections()) {
    if (!(section.flags & elf_section::kExecute)) continue;
    const std::span<const u8> code = elf.Data(section);
    // Instructions are 4 bytes long and aligned, so a thunk can begin at any word. The bound
    // leaves room for a whole thunk, and a section shorter than that is passed over.
    for (u32 offset = 0; offset + xex2_import::kThunkSize <= code.size(); offset += 4) {
      if (IsThunk(code.subspan(offset))) thunks.push_back(section.address + offset);
    }
  }
  return thunks;
}

std::vector<u32> FindSlots(const ElfFile& elf) {
  std::vector<u32> slots;
  if (const elf_section* section = elf.Find(".idata")) {
    // The section is taken as an array of xex2_import, and the address of each element becomes an
    // import. MakeImports later reads the element itself from the image.
    for (u32 offset = 0; offset < section->size; offset += sizeof(xex2_import)) {
      slots.push_back(section->address + offset);
    }
  }
  return slots;
}

// The lengths of the prologs of functions with exception handlers, by address.
std::map<u32, u32> ReadGuardedFunctions(const ElfFile& elf) {
  std::map<u32, u32> prologs;
  if (const elf_section* section = elf.Find(".guarded")) {
    const std::span<const u8> data = elf.Data(*section);
    // A record is two big-endian words, the address and the prolog's length. If an address occurs
    // twice the later record wins, and a record that is cut off throws.
    for (u32 offset = 0; offset < data.size(); offset += 8) {
      prologs[ElfFile::Read<be_u32>(data, offset)] = ElfFile::Read<be_u32>(data, offset + 4);
    }
  }
  return prologs;
}

// Whether the console must know how to unwind a function: it has a frame (`stwu r1`), or keeps the
// link register elsewhere (`mflr`).
bool NeedsUnwinding(std::span<const u8> code) {
  for (u32 offset = 0; offset + 4 <= code.size(); offset += 4) {
    const u32 word = ElfFile::Read<be_u32>(code, offset);
    // The first test matches `stwu r1, d(r1)` with any displacement. The mask in the second drops
    // the target register, so `mflr r12`, 0x7D8802A6, also becomes 0x7C0802A6. The whole function
    // is scanned, since either may come late.
    if (word >> 16 == 0x9421 || (word & 0xFC1FFFFF) == 0x7C0802A6) return true;
  }
  return false;
}

// The functions that the console's linker would list, from the symbols.
Bytes MakeFunctionTable(const ElfFile& elf) {
  const std::map<u32, u32> guarded = ReadGuardedFunctions(elf);
  std::map<u32, u32> sizes;
  for (const elf_section& section : elf.sections()) {
    if (section.type != elf_section::kSymbols) continue;
    for (u32 offset = 0; offset < section.size; offset += sizeof(elf_symbol)) {
      const auto symbol = ElfFile::Read<elf_symbol>(elf.Data(section), offset);
      if ((symbol.info & 0xF) != elf_symbol::kFunction || symbol.size == 0) continue;
      // Functions with a handler are listed even if they have no frame. The code of the others is
      // looked at to decide.
      if (!guarded.contains(symbol.value) && !NeedsUnwinding(elf.Data(symbol))) continue;
      u32& size = sizes[symbol.value];
      // Several symbols can share an address, as aliases do. They get one entry with the largest
      // size. The map also puts the table in ascending order of address.
      size = std::max<u32>(size, symbol.size);
    }
  }
  Bytes table;
  for (const auto& [address, size] : sizes) {
    constexpr u32 kThirtyTwoBit = 1u << 30;
    constexpr u32 kHasHandler = 1u << 31;
    // Bits 8 to 29 hold the length in instructions and the low 8 bits the prolog's length. A
    // function of 0x40 bytes gives 0x40001000; with a handler and a prolog of 5 instructions it is
    // 0xC0001005.
    u32 flags = size / 4 << 8 | kThirtyTwoBit;
    if (const auto found = guarded.find(address); found != guarded.end()) {
      flags |= kHasHandler | found->second;
    }
    AppendRecord(table, be_u32(address));
    AppendRecord(table, be_u32(flags));
  }
  return table;
}

struct Export {
  u32 address;
  std::string name;
};

// By ordinal.
std::map<u32, Export> ReadExports(const ElfFile& elf) {
  std::map<u32, Export> exports;
  const elf_section* section = elf.Find(".exports");
  if (!section) return exports;
  const std::span<const u8> data = elf.Data(*section);
  for (u32 offset = 0; offset < data.size();) {
    const u32 ordinal = ElfFile::Read<be_u32>(data, offset);
    const u32 address = ElfFile::Read<be_u32>(data, offset + 4);
    const std::string name(ElfFile::Text(data, offset + 8));
    // Ordinals must fit 16 bits, as AddExports writes them in that width. try_emplace reports an
    // ordinal that is already taken, so a duplicate throws and does not replace the first.
    if (ordinal > 0xFFFF || !exports.try_emplace(ordinal, Export{address, name}).second) {
      throw std::runtime_error(fmt::format("{} cannot be exported as {}", name, ordinal));
    }
    // Skips the two words, the name and its zero, rounded up to 4 bytes. A name of 4 characters
    // needs 13 bytes, so the next record begins 16 bytes further on.
    offset += (8 + name.size() + 1 + 3) / 4 * 4;
  }
  return exports;
}

// The table of ordinals, followed by the table of names.
void AddExports(const std::map<u32, Export>& exports, ImageBuilder& image, GuestProgram& program) {
  if (exports.empty()) return;
  const u32 first = exports.begin()->first;
  // The count includes the gaps between ordinals, because functions are found by position. Exports
  // 2 and 5 give a first ordinal of 2 and a count of 4, and the entries for 3 and 4 are 0.
  const u32 count = exports.rbegin()->first - first + 1;
  const auto rva = [&](u32 ordinal) {
    const auto found = exports.find(ordinal);
    return found == exports.end() ? 0 : found->second.address - program.base;
  };

  Bytes table;
  xex2_export_table header{};
  std::ranges::copy(xex2_export_table::kMagic, header.magic);
  header.image_base = program.base >> 16;
  header.count = count;
  header.first_ordinal = first;
  AppendRecord(table, header);
  for (u32 i = 0; i < count; ++i) AppendRecord(table, be_u32(rva(first + i)));

  const u32 by_name = table.size();
  pe_export_directory directory{};
  directory.first_ordinal = first;
  directory.function_count = count;
  directory.name_count = exports.size();
  // These offsets count from the start of the directory, not of the image. The order is functions,
  // names, name ordinals and then the strings, and the appends below must follow it exactly.
  directory.functions = sizeof(directory);
  directory.names = directory.functions + 4 * count;
  directory.name_ordinals = directory.names + 4 * exports.size();
  AppendRecord(table, directory);
  for (u32 i = 0; i < count; ++i) AppendRecord(table, le_u32(rva(first + i)));
  // The strings begin after the 2-byte ordinals. The three loops that follow walk the map in the
  // same order, so entry i of the names, ordinals and strings belongs to one export.
  u32 name_offset = directory.name_ordinals + 2 * exports.size();
  for (const auto& [ordinal, exported] : exports) {
    AppendRecord(table, le_u32(name_offset));
    name_offset += exported.name.size() + 1;
  }
  for (const auto& [ordinal, exported] : exports) AppendRecord(table, le_u16(ordinal - first));
  for (const auto& [ordinal, exported] : exports) {
    table.insert(table.end(), exported.name.begin(), exported.name.end());
    table.push_back(0);
  }

  program.export_table = image.Append(".edata", table);
  // Here the place is relative to the image base, whereas export_table is a guest address.
  program.exports_by_name = {program.export_table - program.base + by_name,
                             static_cast<u32>(table.size()) - by_name};
}

// Resources that the program contains in sections of its own.
std::vector<ResourceFile> ReadResources(const ElfFile& elf) {
  constexpr std::string_view kPrefix = ".resource.";
  std::vector<ResourceFile> resources;
  for (const elf_section& section : elf.sections()) {
    const std::string_view name = elf.Name(section);
    if (!name.starts_with(kPrefix)) continue;
    const std::span<const u8> data = elf.Data(section);
    // The data is copied, so the resource does not depend on the input's bytes. A section
    // `.resource.icon` yields the name `icon`.
    resources.push_back({std::string(name.substr(kPrefix.size())), {data.begin(), data.end()}});
  }
  return resources;
}

void AddResources(const std::vector<ResourceFile>& resources, ImageBuilder& image,
                  GuestProgram& program) {
  for (const auto& [name, data] : resources) {
    xex2_opt_resource_info::Entry entry{};
    if (name.empty() || name.size() > sizeof(entry.name)) {
      throw std::runtime_error(
          fmt::format("'{}' is no name for a resource: it needs 1 to 8 bytes", name));
    }
    // entry starts out zeroed, so a shorter name is filled up with zeros. One of 8 bytes has no
    // terminator.
    std::ranges::copy(name, entry.name);
    entry.address = image.Append(name, data);
    entry.size = data.size();
    program.resources.push_back(entry);
  }
}

}  // namespace

GuestProgram MakeProgram(std::span<const u8> file, const std::vector<ResourceFile>& resources) {
  const ElfFile elf(file);
  GuestProgram program;
  program.entry_point = elf.entry_point();
  program.base = FindBase(elf);
  ImageBuilder image(program.base);
  // Must come before anything is appended: Append places data after the current end, which could
  // otherwise lie where a linked section belongs.
  PlaceSections(elf, image);
  program.imports = FindThunks(elf);
  u32 function_table;
  u32 function_table_size;
  // A table that the linker supplied already has its place in the image, so just its address and
  // size are noted.
  if (const elf_section* section = elf.Find(".pdata")) {
    function_table = section->address;
    function_table_size = section->size;
  } else {
    const Bytes table = MakeFunctionTable(elf);
    function_table = image.Append(".pdata", table);
    function_table_size = table.size();
  }
  const std::vector<u32> slots = FindSlots(elf);
  // Thunks come before slots, and MakeImports keeps this order within each library.
  program.imports.insert(program.imports.end(), slots.begin(), slots.end());
  if (const elf_section* section = elf.Find(".tls")) {
    constexpr u32 kSlotCount = 64;
    program.tls = {kSlotCount, section->address, section->size, section->size};
  }
  AddExports(ReadExports(elf), image, program);
  AddResources(ReadResources(elf), image, program);
  AddResources(resources, image, program);
  // Finish moves the image out of the builder, so nothing can be appended after it.
  program.image = std::move(image).Finish(program.entry_point, function_table, function_table_size);
  return program;
}

}  // namespace qel::mkxex
