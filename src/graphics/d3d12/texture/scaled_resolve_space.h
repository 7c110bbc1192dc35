#pragma once

#include <qel/types.h>

#include <array>
#include <optional>

namespace qel::graphics::d3d12 {

// The address space of resolution-scaled resolve results: guest byte `a` becomes `area` bytes at
// `a * area`. One resource cannot span it, so a buffer of up to 2 GiB starts at every GiB, and any
// range of up to 1 GiB is inside one of them.
class ScaledResolveSpace {
 public:
  static constexpr u32 kGigabyteLog2 = 30;

  // Both ends are inclusive.
  struct Range {
    u64 size() const { return last - first + 1; }

    u64 first;
    u64 last;
  };
  struct BufferSpan {
    u32 first;
    u32 last;
  };
  // Enough for a scale of 7 x 7.
  using BufferByGigabyte = std::array<std::optional<u32>, 25>;

  // Lowers the scale until the space fits the address bits of a resource. Returns false if it did.
  static bool ClampScale(u32& x, u32& y, u32 address_bits);

  explicit ScaledResolveSpace(u32 area) : area_(area) {}

  u64 size() const;
  u32 buffer_count() const;
  Range GetBufferRange(u32 buffer) const;

  // Nothing if the guest range is empty or not inside physical memory.
  std::optional<Range> Scale(u32 start, u32 length, u32 length_alignment_log2) const;

  // The one or two buffers that hold the address.
  BufferSpan GetBuffersAt(u64 address) const;

  // Of the buffers that hold the whole range, the one that needs the fewest aliasing barriers.
  std::optional<u32> ChooseBuffer(const Range& range, const BufferByGigabyte& last_used) const;

 private:
  u32 area_;
};

}  // namespace qel::graphics::d3d12
