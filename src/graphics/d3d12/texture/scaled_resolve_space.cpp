/*
 * Maps ranges of guest memory to scaled addresses and picks which of the overlapping buffers
 * serves them. Scale gives the inclusive scaled range, and ChooseBuffer then intersects the
 * buffers around its two ends. The area is the only state, so the caller passes in which buffer
 * each GiB used last.
 */
#include "graphics/d3d12/texture/scaled_resolve_space.h"

#include <qel/bits.h>
#include <qel/graphics/xenos.h>

#include <algorithm>
#include <bit>

namespace qel::graphics::d3d12 {

// The larger factor drops first, or x on a tie: 3 x 3 becomes 2 x 3, then 2 x 2. An area of 1
// passes even with 0 address bits, which ends the loop.
bool ScaledResolveSpace::ClampScale(u32& x, u32& y, u32 address_bits) {
  const auto fits = [&] {
    return x * y <= 1 ||
           static_cast<u32>(std::bit_width(ScaledResolveSpace(x * y).size() - 1)) <= address_bits;
  };
  if (fits()) return true;
  while (!fits()) --(x < y ? y : x);
  return false;
}

u64 ScaledResolveSpace::size() const { return u64{xenos::kPhysicalMemorySize} * area_; }

// The last GiB needs no buffer of its own.
u32 ScaledResolveSpace::buffer_count() const {
  return std::max(static_cast<u32>((size() - 1) >> kGigabyteLog2), 1u);
}

ScaledResolveSpace::Range ScaledResolveSpace::GetBufferRange(u32 buffer) const {
  return {u64{buffer} << kGigabyteLog2, std::min(u64{buffer + 2} << kGigabyteLog2, size()) - 1};
}

std::optional<ScaledResolveSpace::Range> ScaledResolveSpace::Scale(
    u32 start, u32 length, u32 length_alignment_log2) const {
  if (length == 0 || u64{start} + length > xenos::kPhysicalMemorySize) return {};
  const u64 first = u64{start} * area_;
  const u64 end = first + round_up(u64{length} * area_, u64{1} << length_alignment_log2);
  return Range{first, std::min(end, size()) - 1};
}

ScaledResolveSpace::BufferSpan ScaledResolveSpace::GetBuffersAt(u64 address) const {
  const u32 gigabyte = static_cast<u32>(address >> kGigabyteLog2);
  const u32 last = buffer_count() - 1;
  // Buffer n holds GiB n and n + 1, so GiB 5 is in buffers 4 and 5, while the first and the last
  // GiB have one buffer each.
  return {std::min(std::max(gigabyte, 1u) - 1, last), std::min(gigabyte, last)};
}

std::optional<u32> ScaledResolveSpace::ChooseBuffer(const Range& range,
                                                    const BufferByGigabyte& last_used) const {
  const u32 lowest = GetBuffersAt(range.last).first, highest = GetBuffersAt(range.first).last;
  if (lowest > highest) return {};
  // Only a range inside one GiB has a choice.
  return last_used[range.first >> kGigabyteLog2] == lowest ? lowest : highest;
}

}  // namespace qel::graphics::d3d12
