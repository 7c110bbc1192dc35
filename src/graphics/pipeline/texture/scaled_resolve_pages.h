#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include "graphics/util/bit_vector.h"

namespace qel::graphics {

// The 4 KiB pages of guest memory whose latest contents are in scaled resolve memory. A second
// level with one bit for each block of 32 pages lets searches skip empty areas. Addresses are
// inclusive and inside physical memory. The owner provides the locking.
class ScaledResolvePages {
 public:
  void Mark(u32 first_address, u32 last_address);
  void Unmark(u32 first_address, u32 last_address);
  bool IsAnyMarked(u32 first_address, u32 last_address) const;

 private:
  static constexpr u32 kPageCount = xenos::kPhysicalMemorySize >> xenos::kTexturePageSizeLog2;
  static constexpr u32 kBlockPages = 32;

  BitVector pages_{kPageCount};
  BitVector blocks_{kPageCount / kBlockPages};
};

}  // namespace qel::graphics
