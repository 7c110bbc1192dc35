#pragma once

#include <qel/graphics/xenos.h>

#include <algorithm>
#include <limits>
#include <span>
#include <vector>

// The CPU loops over guest index buffers. Indices stay in guest byte order unless a transform says
// otherwise. The scans and rewrites have no branches, so that the compiler vectorizes them.
namespace qel::graphics::index_conversion {

template <typename T>
constexpr T kCutIndex = std::numeric_limits<T>::max();

// Recognizes the guest's reset index; both members are in guest byte order.
template <typename T>
struct ResetIndex {
  bool Matches(T index) const { return (index & mask) == value; }

  T value;
  T mask = kCutIndex<T>;
};

// A swap across the two indices of a word is not emulated; only the part within an index applies.
constexpr xenos::Endian To16BitEndian(xenos::Endian endian) {
  using enum xenos::Endian;
  return endian == k8in16 || endian == k8in32 ? k8in16 : kNone;
}

// Element transforms.
struct Unchanged {
  template <typename T>
  T operator()(T index) const {
    return index;
  }
};
struct Masked {
  u32 operator()(u32 index) const { return index & mask; }
  u32 mask;
};
template <xenos::Endian kEndian>
struct To24BitHostOrder {
  u32 operator()(u32 index) const {
    return xenos::GpuSwap(index, kEndian) & xenos::kVertexIndexMask;
  }
};

// Calls `function` with the To24BitHostOrder of that byte order.
template <typename Function>
auto With24BitTransform(xenos::Endian endian, Function function) {
  using enum xenos::Endian;
  switch (endian) {
    case k8in16:
      return function(To24BitHostOrder<k8in16>());
    case k8in32:
      return function(To24BitHostOrder<k8in32>());
    case k16in32:
      return function(To24BitHostOrder<k16in32>());
    default:
      return function(To24BitHostOrder<kNone>());
  }
}

template <typename T>
bool ContainsIndex(std::span<const T> indices, ResetIndex<T> wanted) {
  T found = 0;
  for (const T index : indices) found |= wanted.Matches(index) ? kCutIndex<T> : T{0};
  return found != 0;
}

// Copies the indices, writing the host's cut value for every reset index.
template <typename Host, typename Guest, typename Transform = Unchanged>
void ReplaceResetIndex(Host* __restrict dest, std::span<const Guest> indices,
                       ResetIndex<Guest> reset, Transform transform = {}) {
  for (const Guest index : indices) {
    *dest++ = Host(transform(index)) | (reset.Matches(index) ? kCutIndex<Host> : Host{0});
  }
}

// A run of indices between two resets.
struct ConversionSegment {
  u32 first;
  u32 guest_count;
  u32 host_count;

  bool operator==(const ConversionSegment&) const = default;
};

// How many indices a triangle fan, line loop or quad list of `count` vertices becomes.
constexpr u32 GetHostIndexCount(xenos::PrimitiveType type, u32 count) {
  switch (type) {
    case xenos::PrimitiveType::kTriangleFan:
      return count < 3 ? 0 : 3 * count - 6;
    case xenos::PrimitiveType::kLineLoop:
      return count < 2 ? 0 : count + 1;
    default:
      return count / 4 * 6;
  }
}

// Appends the runs that are long enough to draw something. Returns their host index count.
template <typename T>
u32 SplitIndicesAtResets(std::span<const T> indices, ResetIndex<T> reset, xenos::PrimitiveType type,
                         std::vector<ConversionSegment>& segments) {
  u32 total = 0;
  for (u32 first = 0; first < indices.size();) {
    u32 end = first;
    while (end < indices.size() && !reset.Matches(indices[end])) ++end;
    if (const u32 host_count = GetHostIndexCount(type, end - first)) {
      segments.push_back({first, end - first, host_count});
      total += host_count;
    }
    first = end + 1;
  }
  return total;
}

template <typename Host, typename Guest, typename Transform>
void ConvertTriangleFanToList(Host* __restrict dest, std::span<const Guest> fan,
                              Transform transform) {
  for (size_t i = 2; i < fan.size(); ++i) {
    *dest++ = transform(fan[i - 1]);
    *dest++ = transform(fan[i]);
    *dest++ = transform(fan[0]);
  }
}

template <typename Host, typename Guest, typename Transform>
void ConvertLineLoopToStrip(Host* __restrict dest, std::span<const Guest> loop,
                            Transform transform) {
  if (loop.size() < 2) return;
  for (const Guest index : loop) *dest++ = transform(index);
  *dest = transform(loop[0]);
}

// The corners of the two triangles of a quad.
constexpr u32 kQuadTriangleCorners[] = {0, 1, 2, 0, 2, 3};

template <typename Host, typename Guest, typename Transform>
void ConvertQuadListToTriangleList(Host* __restrict dest, std::span<const Guest> quads,
                                   Transform transform) {
  for (size_t first = 0; first + 4 <= quads.size(); first += 4) {
    for (const u32 corner : kQuadTriangleCorners) *dest++ = transform(quads[first + corner]);
  }
}

// Converts the segments back to back. Line loops become strips, with a cut index between them.
template <typename Host, typename Guest, typename Transform>
void ConvertSegments(Host* dest, std::span<const Guest> indices, xenos::PrimitiveType type,
                     std::span<const ConversionSegment> segments, Transform transform) {
  for (const ConversionSegment& segment : segments) {
    const auto run = indices.subspan(segment.first, segment.guest_count);
    if (type == xenos::PrimitiveType::kTriangleFan) {
      ConvertTriangleFanToList(dest, run, transform);
    } else if (type == xenos::PrimitiveType::kLineLoop) {
      if (&segment != segments.data()) *dest++ = kCutIndex<Host>;
      ConvertLineLoopToStrip(dest, run, transform);
    } else {
      ConvertQuadListToTriangleList(dest, run, transform);
    }
    dest += segment.host_count;
  }
}

}  // namespace qel::graphics::index_conversion
