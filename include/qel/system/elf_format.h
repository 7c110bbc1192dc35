/*
 * Describes the file header, segments, sections and symbols byte for byte, so that they can be
 * laid over a file's contents. The header gives the offset, entry size and count of the segment
 * and section tables; the asserts pin the sizes.
 */
#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

// 32-bit big-endian ELF, as compilers for the guest's processor write it.
namespace qel::runtime {

struct elf_header {
  static constexpr u32 kMagic = 0x7F454C46;  // "\x7FELF"
  static constexpr u8 kClass32 = 1;
  static constexpr u8 kBigEndian = 2;
  static constexpr u16 kPowerPc = 20;

  be_u32 magic;
  u8 word_size;
  u8 byte_order;
  u8 ident[10];
  be_u16 type;
  be_u16 machine;
  be_u32 version;
  be_u32 entry_point;
  be_u32 segment_offset;
  be_u32 section_offset;
  be_u32 flags;
  be_u16 header_size;
  be_u16 segment_size;
  be_u16 segment_count;
  be_u16 section_size;
  be_u16 section_count;
  be_u16 name_section;
};
static_assert(sizeof(elf_header) == 52);

struct elf_segment {
  static constexpr u32 kLoad = 1;

  be_u32 type;
  be_u32 offset;
  be_u32 address;
  be_u32 physical_address;
  be_u32 file_size;
  // May exceed file_size; the rest is zero-filled. With 0x100 bytes in the file and 0x300 here,
  // 0x200 are zeros.
  be_u32 memory_size;
  be_u32 flags;
  be_u32 alignment;
};
static_assert(sizeof(elf_segment) == 32);

struct elf_section {
  static constexpr u32 kSymbols = 2;
  static constexpr u32 kNoData = 8;
  // From here on these are bits of `flags`, not values of `type`: kAllocate and kSymbols are both
  // 2.
  static constexpr u32 kWrite = 1;
  static constexpr u32 kAllocate = 2;
  static constexpr u32 kExecute = 4;

  be_u32 name;
  be_u32 type;
  be_u32 flags;
  be_u32 address;
  be_u32 offset;
  be_u32 size;
  be_u32 link;
  be_u32 info;
  be_u32 alignment;
  be_u32 entry_size;
};
static_assert(sizeof(elf_section) == 40);

struct elf_symbol {
  // Compare with `info & 0xF`: 0x12 is a function too.
  static constexpr u8 kFunction = 2;

  be_u32 name;
  be_u32 value;
  be_u32 size;
  u8 info;  // the low half is the type
  u8 other;
  be_u16 section;
};
static_assert(sizeof(elf_symbol) == 16);

}  // namespace qel::runtime
