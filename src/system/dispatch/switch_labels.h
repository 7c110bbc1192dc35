#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

#include <span>
#include <vector>

namespace qel::runtime {

// Guest addresses from `begin` up to `end`.
struct GuestRange {
  u32 begin;
  u32 end;

  bool Contains(u32 address) const { return address >= begin && address < end; }
};

// For a jump to a label that the recompiler has missed: all labels of each jump table that has it.
// A table is a row of addresses within the function. Tables of offsets are not found.
std::vector<std::vector<u32>> FindSwitchLabels(std::span<const be_u32> image, u32 image_base,
                                               GuestRange function, u32 label);

}  // namespace qel::runtime
