#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

// The header that the console's linker puts before a program. Unlike the rest of the image it is
// little-endian. Its addresses are relative to the image's start.
namespace qel::runtime {

struct pe_dos_header {
  static constexpr u16 kMagic = 0x5A4D;  // "MZ"

  le_u16 magic;
  u8 unknown_02[0x3A];
  le_u32 new_header_offset;
};
static_assert(sizeof(pe_dos_header) == 0x40);

struct pe_file_header {
  static constexpr u32 kSignature = 0x00004550;  // "PE"
  static constexpr u16 kMachine = 0x01F2;

  le_u32 signature;
  le_u16 machine;
  le_u16 section_count;
  le_u32 time_stamp;  // seconds since 1970
  le_u32 symbol_table;
  le_u32 symbol_count;
  le_u16 optional_header_size;
  le_u16 characteristics;
};
static_assert(sizeof(pe_file_header) == 24);

struct pe_data_directory {
  le_u32 address;
  le_u32 size;
};

struct pe_optional_header {
  static constexpr u16 kMagic = 0x010B;
  static constexpr u32 kExceptionDirectory = 3;

  le_u16 magic;
  u8 linker_version[2];
  le_u32 code_size;
  le_u32 data_size;
  le_u32 bss_size;
  le_u32 entry_point;
  le_u32 code_base;
  le_u32 data_base;
  le_u32 image_base;
  le_u32 section_alignment;
  le_u32 file_alignment;
  u8 versions[16];
  le_u32 image_size;
  le_u32 headers_size;
  u8 unknown_40[0x1C];
  le_u32 directory_count;
  pe_data_directory directories[16];
};
static_assert(sizeof(pe_optional_header) == 224);

struct pe_section_header {
  static constexpr u32 kCode = 0x20;
  static constexpr u32 kData = 0x40;
  static constexpr u32 kExecute = 0x20000000;
  static constexpr u32 kRead = 0x40000000;
  static constexpr u32 kWrite = 0x80000000;

  char name[8];  // padded with zeros
  le_u32 virtual_size;
  le_u32 address;
  le_u32 file_size;
  le_u32 file_offset;
  u8 unknown_18[12];
  le_u32 characteristics;
};
static_assert(sizeof(pe_section_header) == 40);

// Lists exports by name. The three table offsets count from this record.
struct pe_export_directory {
  le_u32 characteristics;
  le_u32 time_stamp;
  le_u32 version;
  le_u32 name;
  le_u32 first_ordinal;
  le_u32 function_count;
  le_u32 name_count;
  le_u32 functions;      // u32 addresses, from the image's start
  le_u32 names;          // u32 offsets of the names, from this record
  le_u32 name_ordinals;  // u16 indices into `functions`
};
static_assert(sizeof(pe_export_directory) == 40);

}  // namespace qel::runtime
