#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

#include <cstddef>

// The container of the console's executables: a header with a directory of optional records,
// followed by the program's memory image, which may be compressed and encrypted. The loader reads
// it and `mkxex` writes it. All values are big-endian.
#include <span>

namespace qel::runtime {

inline constexpr u32 kXex1Magic = 0x58455831;  // "XEX1"
inline constexpr u32 kXex2Magic = 0x58455832;  // "XEX2"

enum xex2_module_flags : u32 {
  kXexTitle = 0x01,
  kXexDll = 0x08,
  kXexPatch = 0x10,
  kXexFullPatch = 0x20,
  kXexDeltaPatch = 0x40,
  kXexAnyPatch = kXexPatch | kXexFullPatch | kXexDeltaPatch,
};

struct xex2_header {
  be_u32 magic;
  be_u32 module_flags;
  be_u32 header_size;  // also where the image begins
  be_u32 reserved;
  be_u32 security_offset;
  be_u32 header_count;
  // The directory of `header_count` entries follows.
};
static_assert(sizeof(xex2_header) == 24);

// The low byte of a key determines the meaning of the entry's value: 0 the value itself, 1 a word
// of data, anything else the offset of the data from the start of the header.
enum class xex2_header_keys : u32 {
  kResourceInfo = 0x000002FF,
  kFileFormatInfo = 0x000003FF,
  kDeltaPatchDescriptor = 0x000005FF,
  kEntryPoint = 0x00010100,
  kImportLibraries = 0x000103FF,
  kTlsInfo = 0x00020104,
  kDefaultStackSize = 0x00020200,
  kSystemFlags = 0x00030000,
  kExecutionInfo = 0x00040006,
  kAlternateTitleIds = 0x000407FF,
  kExportsByName = 0x00E10402,
};

struct xex2_opt_header {
  be_u32 key;
  be_u32 value;
};

struct xex2_security_info {
  be_u32 size;
  be_u32 image_size;
  u8 signature[256];
  be_u32 unknown_108;
  be_u32 image_flags;
  be_u32 load_address;
  u8 section_digest[20];
  be_u32 import_table_count;
  u8 import_table_digest[20];
  u8 media_id[16];
  u8 image_key[16];  // encrypted with the console's key
  be_u32 export_table;
  u8 header_digest[20];
  be_u32 region;
  be_u32 allowed_media_types;
  be_u32 page_descriptor_count;
};
static_assert(offsetof(xex2_security_info, load_address) == 0x110);
static_assert(offsetof(xex2_security_info, image_key) == 0x150);
static_assert(offsetof(xex2_security_info, export_table) == 0x160);
static_assert(sizeof(xex2_security_info) == 0x184);

enum class xex2_encryption : u16 { kNone = 0, kNormal = 1 };
enum class xex2_compression : u16 { kNone = 0, kBasic = 1, kNormal = 2, kDelta = 3 };

struct xex2_opt_file_format_info {
  be_u32 size;
  endian_store<xex2_encryption> encryption;
  endian_store<xex2_compression> compression;
  // Basic: a xex2_basic_block for each piece. Normal and delta: a xex2_compression_info.
};
static_assert(sizeof(xex2_opt_file_format_info) == 8);

// Bytes of the file, and the zeros that follow them in memory.
struct xex2_basic_block {
  be_u32 data_size;
  be_u32 zero_size;
};

// A compressed image is a chain of blocks. Each begins with the description of the next one,
// followed by chunks of data, each preceded by its 16-bit length, and a length of 0.
struct xex2_block_info {
  be_u32 size;    // 0 after the last one
  u8 digest[20];  // SHA-1 of the whole block
};
static_assert(sizeof(xex2_block_info) == 24);

struct xex2_compression_info {
  be_u32 window_size;
  xex2_block_info first_block;
};

// A change to memory, in the blocks of a delta patch and in its descriptor.
struct xex2_delta_patch {
  // What `compressed_size` says when the new bytes are zeros, or are the old ones.
  static constexpr u16 kZeros = 0;
  static constexpr u16 kCopy = 1;

  be_u32 old_offset;
  be_u32 new_offset;
  be_u16 size;
  be_u16 compressed_size;
  // Compressed data follows that refers back to the old bytes.
};
static_assert(sizeof(xex2_delta_patch) == 12);

struct xex2_opt_delta_patch_descriptor {
  be_u32 size;
  be_u32 target_version;
  be_u32 source_version;
  u8 source_digest[20];
  u8 source_image_key[16];
  be_u32 target_headers_size;
  // What moves before the changes are made, first in the header and then in the image.
  be_u32 headers_source_offset;
  be_u32 headers_source_size;
  be_u32 headers_target_offset;
  be_u32 image_source_offset;
  be_u32 image_source_size;
  be_u32 image_target_offset;
  // The changes to the header follow.
};
static_assert(sizeof(xex2_opt_delta_patch_descriptor) == 0x4C);

struct xex2_opt_resource_info {
  struct Entry {
    char name[8];  // padded with zeros
    be_u32 address;
    be_u32 size;
  };
  be_u32 size;
  // The entries follow.
};
static_assert(sizeof(xex2_opt_resource_info::Entry) == 16);

inline std::span<const xex2_opt_resource_info::Entry> ResourceEntries(
    const xex2_opt_resource_info& info) {
  using Entry = xex2_opt_resource_info::Entry;
  const std::size_t bytes = info.size > sizeof(info) ? info.size - sizeof(info) : 0;
  return {reinterpret_cast<const Entry*>(&info + 1), bytes / sizeof(Entry)};
}

struct xex2_opt_execution_info {
  be_u32 media_id;
  be_u32 version;
  be_u32 base_version;
  be_u32 title_id;
  u8 platform;
  u8 executable_table;
  u8 disc_number;
  u8 disc_count;
  be_u32 savegame_id;
};
static_assert(sizeof(xex2_opt_execution_info) == 24);

struct xex2_opt_tls_info {
  be_u32 slot_count;
  be_u32 raw_data_address;
  be_u32 data_size;
  be_u32 raw_data_size;
};

struct xex2_opt_import_libraries {
  be_u32 size;
  be_u32 string_table_size;
  be_u32 name_count;
  // The libraries' names follow, each filled up with zeros to whole words; then the libraries.
};

struct xex2_import_library {
  be_u32 size;
  u8 next_digest[20];
  be_u32 id;
  be_u32 version;
  be_u32 minimum_version;
  be_u16 name_index;  // in the lower byte
  be_u16 import_count;
  // The guest addresses of the imports follow.
};
static_assert(sizeof(xex2_import_library) == 40);

// The word at an import's address.
struct xex2_import {
  enum class Kind : u8 {
    kSlot = 0,   // receives the address of a variable or of a function's thunk
    kThunk = 1,  // begins the 16 bytes of code through which a function is called
  };
  static constexpr u32 kThunkSize = 16;

  Kind kind;
  u8 library;
  be_u16 ordinal;
};
static_assert(sizeof(xex2_import) == 4);

// Lies in the image. Behind it is one offset for each ordinal, which counts from
// `image_base << 16`.
struct xex2_export_table {
  static constexpr u32 kMagic[3] = {0x48000000, 0x00485645, 0x48000000};

  be_u32 magic[3];
  be_u32 module_number[2];
  be_u32 version[3];
  be_u32 image_base;
  be_u32 count;
  be_u32 first_ordinal;
};
static_assert(sizeof(xex2_export_table) == 44);

struct xex2_opt_exports_by_name {
  be_u32 offset;  // of a pe_export_directory in the image
  be_u32 size;
};

}  // namespace qel::runtime
