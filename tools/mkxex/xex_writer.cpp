/*
 * Writes a program and its properties as a XEX file. WriteXex packs the image, encrypts it if
 * there is a key, and gathers the optional records in a map by key; WriteContainer then lays out
 * header, directory, records and data. Packing comes first because the format record describes its
 * result. Sizes and offsets are filled in once the bytes that they count are known.
 */
#include "xex_writer.h"

#include <fmt/format.h>
#include <openssl/sha.h>
#include <qel/bits.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <string_view>

#include "bytes.h"
#include "system/loader/lzx_store.h"

namespace qel::mkxex {
namespace {

using namespace runtime;

// By the number that imports name them with.
constexpr std::string_view kLibraries[] = {"xam.xex", "xboxkrnl.exe", "xbdm.xex"};

// The default stack of 256 KB.
constexpr u32 kStackSize = 0x40000;
constexpr u32 kHeaderUnit = 0x1000;

// Fills up with zeros, and leaves a size that is already a multiple alone.
void PadTo(Bytes& bytes, std::size_t unit) { bytes.resize(round_up(bytes.size(), unit)); }

// Stores the record's size at its beginning, for records that contain it.
void SetSize(Bytes& record, std::size_t offset = 0) {
  // Counts from offset to the end of the bytes, so it must be called after the record is complete
  // and before another follows it. The record's first 4 bytes are overwritten.
  const be_u32 size = record.size() - offset;
  std::memcpy(record.data() + offset, &size, sizeof(size));
}

Bytes MakeImports(const GuestProgram& program) {
  std::vector<be_u32> imports[std::size(kLibraries)];
  for (const u32 address : program.imports) {
    xex2_import import;
    // The address becomes an offset into the finished image. The record there tells which library
    // the import belongs to.
    std::memcpy(&import, program.image.data() + (address - program.base), sizeof(import));
    if (import.library >= std::size(kLibraries)) {
      throw std::runtime_error(fmt::format("the import at {:08X} names no library", address));
    }
    imports[import.library].push_back(address);
  }

  Bytes names;
  for (const std::string_view name : kLibraries) {
    // The extra byte is the terminator of the string literal. With padding the names take 8, 16
    // and 12 bytes, so the table has 36.
    Append(names, {reinterpret_cast<const u8*>(name.data()), name.size() + 1});
    PadTo(names, sizeof(u32));
  }
  xex2_opt_import_libraries header{};
  header.string_table_size = names.size();
  header.name_count = std::size(kLibraries);
  Bytes record = ToBytes(header);
  Append(record, names);
  for (u32 i = 0; i < std::size(kLibraries); ++i) {
    // Libraries without imports get no record, but their names stay in the table, so that i
    // remains the right name_index.
    if (imports[i].empty()) continue;
    const std::size_t start = record.size();
    xex2_import_library library{};
    library.name_index = i;
    library.import_count = imports[i].size();
    AppendRecord(record, library);
    for (const be_u32 address : imports[i]) AppendRecord(record, address);
    // The inner size counts from start. The outer one can be set just after the loop, when all
    // libraries are in.
    SetSize(record, start);
  }
  SetSize(record);
  return record;
}

Bytes MakeResources(const GuestProgram& program) {
  // An empty head reserves the place of the size, which SetSize fills in after the entries.
  Bytes record = ToBytes(xex2_opt_resource_info{});
  for (const auto& entry : program.resources) AppendRecord(record, entry);
  SetSize(record);
  return record;
}

// The image as stored in the file, and the part of the format record that describes its
// compression.
struct Packed {
  Bytes data;
  Bytes description;
};

// Leaves whole pages of zeros out.
Packed PackBasic(std::span<const u8> image) {
  constexpr std::size_t kPage = 0x1000;
  Packed packed;
  const auto is_empty = [&](std::size_t page) {
    return std::ranges::all_of(image.subspan(page, kPage), [](u8 byte) { return byte == 0; });
  };
  // Each round takes a run of pages with data and the run of empty pages after it. Pages D D 0 0 0
  // D give the blocks {0x2000, 0x3000} and {0x1000, 0}. Either run may be empty, but not both, so
  // the loop ends. The image must be whole pages, as Finish leaves it.
  for (std::size_t start = 0; start < image.size();) {
    std::size_t data_end = start;
    while (data_end < image.size() && !is_empty(data_end)) data_end += kPage;
    std::size_t end = data_end;
    while (end < image.size() && is_empty(end)) end += kPage;
    Append(packed.data, image.subspan(start, data_end - start));
    AppendRecord(packed.description, xex2_basic_block{u32(data_end - start), u32(end - data_end)});
    start = end;
  }
  return packed;
}

xex2_block_info Describe(std::span<const u8> block) {
  xex2_block_info info{.size = u32(block.size())};
  // The digest covers the block as stored, including the description of the next block at its
  // head. The blocks are thus chained from the first to the last.
  SHA1(block.data(), block.size(), info.digest);
  return info;
}

Packed PackNormal(std::span<const u8> image) {
  constexpr std::size_t kPieceSize = 0x8000;
  constexpr std::size_t kPiecesInBlock = 2;
  const Bytes stream = StoreAsLzx(image);

  // Each block begins with the digest of the next one, so they are written in reverse order.
  std::vector<Bytes> blocks;
  // Stays zero for the last block, which has no successor.
  xex2_block_info next{};
  const std::size_t block_size = kPieceSize * kPiecesInBlock;
  for (std::size_t end = stream.size(); end != 0;) {
    // Subtracting 1 keeps a full last block from becoming an empty one. A stream of 0x28000 bytes
    // is cut at 0x20000 and 0x10000; one of 0x20000 bytes is cut at 0x10000.
    const std::size_t start = (end - 1) / block_size * block_size;
    Bytes block = ToBytes(next);
    for (std::size_t piece = start; piece < end; piece += kPieceSize) {
      const std::size_t size = std::min(kPieceSize, end - piece);
      // A block holds at most two pieces, each after its 16-bit size. 0x8000 fits that, and the
      // size 0 below ends the list.
      AppendRecord(block, be_u16(size));
      Append(block, std::span(stream).subspan(piece, size));
    }
    AppendRecord(block, be_u16(0));
    next = Describe(block);
    blocks.push_back(std::move(block));
    end = start;
  }

  // After the loop, next describes the first block, where a reader has to begin.
  Packed packed{.description = ToBytes(xex2_compression_info{0x8000, next})};
  for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) Append(packed.data, *block);
  return packed;
}

Packed Pack(std::span<const u8> image, xex2_compression compression) {
  switch (compression) {
    case xex2_compression::kBasic:
      return PackBasic(image);
    case xex2_compression::kNormal:
      return PackNormal(image);
    default:
      // An uncompressed image is stored whole and needs no description.
      return {.data = Bytes(image.begin(), image.end())};
  }
}

}  // namespace

Bytes WriteXex(const GuestProgram& program, const XexOptions& options) {
  Packed packed = Pack(program.image, options.compression);
  xex2_security_info security{.size = sizeof(security),
                              .image_size = u32(program.image.size()),
                              .load_address = program.base,
                              .export_table = program.export_table};
  xex2_opt_file_format_info format{.encryption = xex2_encryption::kNone,
                                   .compression = options.compression};
  if (options.console_key) {
    format.encryption = xex2_encryption::kNormal;
    ImageKey image_key;
    // The key is the beginning of the digest of the packed data, so equal input gives an equal
    // file. It is taken before padding and encryption change that data.
    std::ranges::copy_n(Describe(packed.data).digest, image_key.size(), image_key.begin());
    // The cipher works on whole blocks, which are as long as the key.
    PadTo(packed.data, image_key.size());
    EncryptImage(image_key, packed.data);
    // Comes after the data is encrypted, because it overwrites image_key with its encrypted form,
    // and that is what the security record stores.
    EncryptImage(*options.console_key, image_key);
    std::ranges::copy(image_key, security.image_key);
  }
  Bytes format_record = ToBytes(format);
  Append(format_record, packed.description);
  SetSize(format_record);

  // A copy, so the caller's options stay as they are. The assignments below replace a record that
  // the caller gave under the same key.
  std::map<xex2_header_keys, Bytes> records = options.records;
  records[xex2_header_keys::kFileFormatInfo] = std::move(format_record);
  records[xex2_header_keys::kEntryPoint] = ToBytes(be_u32(program.entry_point));
  records[xex2_header_keys::kDefaultStackSize] = ToBytes(be_u32(kStackSize));
  // Records for features that the program lacks are left out, not written empty.
  if (!program.imports.empty()) {
    records[xex2_header_keys::kImportLibraries] = MakeImports(program);
  }
  if (!program.resources.empty()) {
    records[xex2_header_keys::kResourceInfo] = MakeResources(program);
  }
  if (program.tls) records[xex2_header_keys::kTlsInfo] = ToBytes(*program.tls);
  if (program.exports_by_name) {
    records[xex2_header_keys::kExportsByName] = ToBytes(*program.exports_by_name);
  }

  return WriteContainer(records, options.module_flags, security, packed.data);
}

// The records follow the directory that lists them, and the security record comes last.
Bytes WriteContainer(const std::map<xex2_header_keys, Bytes>& records, u32 module_flags,
                     const xex2_security_info& security, std::span<const u8> data) {
  Bytes directory;
  Bytes content;
  // The directory's size follows from the number of records, so offsets from the start of the file
  // are known before it is built.
  const std::size_t content_start = sizeof(xex2_header) + records.size() * sizeof(xex2_opt_header);
  for (const auto& [key, record] : records) {
    xex2_opt_header entry{.key = u32(key), .value = u32(content_start + content.size())};
    // With a low byte of 0 or 1 in the key, the entry holds the value itself in place of an
    // offset. Such a record needs at least 4 bytes, and nothing of it goes into content. The bytes
    // are copied as they are, already big-endian.
    if ((u32(key) & 0xFF) <= 1) {
      std::memcpy(&entry.value, record.data(), sizeof(entry.value));
    } else {
      Append(content, record);
      // Keeps the length of content a multiple of 4 for the record that follows.
      PadTo(content, sizeof(u32));
    }
    AppendRecord(directory, entry);
  }
  const std::size_t security_offset = content_start + content.size();
  AppendRecord(content, security);

  xex2_header header{.magic = kXex2Magic,
                     .module_flags = module_flags,
                     .security_offset = u32(security_offset),
                     .header_count = u32(records.size())};
  const std::size_t size = sizeof(header) + directory.size() + content.size();
  // The header area takes whole units of 4 KB: a size of 0x1234 becomes 0x2000. The resize below
  // fills the rest with zeros, so the data begins exactly at header_size.
  header.header_size = (size + kHeaderUnit - 1) / kHeaderUnit * kHeaderUnit;
  Bytes file = ToBytes(header);
  Append(file, directory);
  Append(file, content);
  file.resize(header.header_size);
  Append(file, data);
  return file;
}

}  // namespace qel::mkxex
