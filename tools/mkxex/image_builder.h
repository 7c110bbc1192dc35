#pragma once

#include <qel/system/pe_format.h>
#include <qel/types.h>

#include <span>
#include <string_view>
#include <vector>

namespace qel::mkxex {

// Lays sections out in memory, after the program header. All addresses are guest addresses.
class ImageBuilder {
 public:
  static constexpr u32 kHeaderSize = 0x1000;

  explicit ImageBuilder(u32 base) : base_(base), image_(kHeaderSize) {}

  // Bytes that the section has beyond the data are zeros.
  void Place(std::string_view name, u32 address, std::span<const u8> data, u32 size,
             u32 characteristics);
  // Appends a read-only section and returns its address.
  u32 Append(std::string_view name, std::span<const u8> data);
  u32 next_address() const;

  const std::vector<u8>& image() const { return image_; }
  std::vector<u8> Finish(u32 entry_point, u32 function_table, u32 function_table_size) &&;

 private:
  const u32 base_;
  std::vector<u8> image_;
  std::vector<runtime::pe_section_header> sections_;
};

}  // namespace qel::mkxex
