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

}  // namespace qel::codegen
