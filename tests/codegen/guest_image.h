#pragma once

#include <qel/types.h>

#include <vector>

#include "codegen/analysis/binary_view.h"

namespace qel::codegen {

// Words in the guest's byte order.
inline std::vector<u8> GuestBytes(const std::vector<u32>& words) {
  std::vector<u8> bytes;
  for (u32 word : words) {
    for (int shift = 24; shift >= 0; shift -= 8) bytes.push_back(static_cast<u8>(word >> shift));
  }
  return bytes;
}

inline Section CodeSection(u32 address, const std::vector<u32>& words) {
  return {.name = ".text", .address = address, .data = GuestBytes(words), .executable = true};
}

inline constexpr u32 kText = 0x82010000;
inline constexpr u32 kRdata = 0x82020000;
inline constexpr u32 kPdata = 0x82030000;

// A module of code, data and the exception directory, at these addresses.
inline BinaryView GuestView(const std::vector<u32>& text, const std::vector<u32>& rdata,
                            const std::vector<u32>& directory) {
  BinaryView view;
  view.base_address = kText;
  view.image_size = 0x30000;
  view.sections.push_back(CodeSection(kText, text));
  view.sections.push_back({".rdata", kRdata, GuestBytes(rdata), false});
  view.sections.push_back({".pdata", kPdata, GuestBytes(directory), false});
  view.exception_directory_address = kPdata;
  view.exception_directory_size = 4 * static_cast<u32>(directory.size());
  return view;
}

}  // namespace qel::codegen
