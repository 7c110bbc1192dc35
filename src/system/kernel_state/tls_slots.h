#pragma once

#include <qel/types.h>

#include <algorithm>

namespace qel::system {

inline constexpr u32 kMaximumTlsSlots = 256;

// The number of TLS slots of a process: the image's count rounded up to a multiple of four, or 32
// if the image has none.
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
