#pragma once

#include <qel/types.h>

#include <algorithm>

namespace qel::system {

inline constexpr u32 kMaximumTlsSlots = 256;

// How many slots a process offers whose image asks for `wanted`: whole groups of four, and 32 for
// an image that does not say.
constexpr u32 TlsProcessSlots(u32 wanted) {
  if (wanted == 0) return 32;
  return wanted >= kMaximumTlsSlots ? kMaximumTlsSlots : (wanted + 3) / 4 * 4;
}

// For how many each of its threads has memory.
constexpr u64 TlsStorageSlots(u32 wanted) {
  if (wanted == 0) return 1024;
  return (u64{wanted} + 3) / 4 * 4;
}

}  // namespace qel::system
