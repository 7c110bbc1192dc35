/*
 * Chooses between drawing the guest's index buffer in place and drawing a rewritten copy, and
 * writes that copy. GetHostIndices is the entry point: a changed primitive type goes to
 * ConvertPrimitives; otherwise resets are replaced first, and 32-bit indices are masked only if
 * that left them in the guest's buffer. The converters run as callbacks of the cache, read guest
 * memory through GuestIndices and, where a copy is needed, hand a writer to WriteConverted. That
 * method obtains the buffer for the current frame, and yields an empty optional when there is
 * none.
 */
#include <qel/system/xmemory.h>

#include "graphics/primitive_processor.h"

// Deciding whether a guest index buffer needs rewriting, and rewriting it. The guest may write the
// buffer meanwhile; every count is fixed before the copy, so that only the values can be stale.

namespace qel::graphics {

using namespace index_conversion;
using xenos::Endian;
using xenos::IndexFormat;
using xenos::PrimitiveType;

namespace {

// Describes a draw straight from guest memory, in guest byte order. The reset and mask converters
// also start from it and override what their output changes.
HostIndices InPlace(const ConversionCacheKey& key) {
  return {.host_draw_vertex_count = key.count,
          .index_buffer_type = IndexBufferType::kGuestDma,
          .host_index_format = key.format,
          .host_index_endian = key.endian,
          .host_primitive_reset_enabled = key.reset_in_use != 0};
}

// A 16-bit index is compared whole, a 32-bit one by the 24 bits that the hardware uses.
template <typename Guest>
ResetIndex<Guest> GetResetIndex(const ConversionCacheKey& key) {
  // The mask is swapped because the comparison runs on unswapped guest data: with all four bytes
  // reversed, 0x00FFFFFF becomes 0xFFFFFF00.
  return {Guest(key.reset_index), Guest(xenos::GpuSwap(xenos::kVertexIndexMask, key.endian))};
}

// 0xFFFF reads the same in either byte order, so the search needs no swap.
bool ContainsCutIndex(std::span<const u16> indices) {
  return ContainsIndex(indices, {kCutIndex<u16>});
}

}  // namespace

template <typename Guest>
std::span<const Guest> PrimitiveProcessor::GuestIndices(const ConversionCacheKey& key) const {
  // This is a view of live guest memory, not a copy, and its values keep the guest's byte order.
  return {memory_.TranslatePhysical<const Guest*>(key.address), key.count};
}

// Completes `indices` with a new buffer that `write` fills.
template <typename Host, typename Write>
std::optional<HostIndices> PrimitiveProcessor::WriteConverted(const ConversionCacheKey& key,
                                                              HostIndices indices, Write write) {
  indices.index_buffer_type = IndexBufferType::kHostConverted;
  indices.host_index_format = sizeof(Host) == 2 ? IndexFormat::kInt16 : IndexFormat::kInt32;
  // Rounded down, because widened indices need their own alignment.
  const u32 coalignment = key.address & ~u32{sizeof(Host) - 1};
  // While the primitive type stays the same, one index in gives one index out, so source and
  // buffer can share their alignment. For 16-bit data at 0x1002 that is widened to 32 bits, the
  // address passed is 0x1000.
  void* const buffer = RequestHostConvertedIndexBufferForCurrentFrame(
      indices.host_index_format, indices.host_draw_vertex_count,
      key.converted_primitive == PrimitiveType::kNone, coalignment,
      indices.host_index_buffer_handle);
  if (!buffer) return std::nullopt;
  write(static_cast<Host*>(buffer));
  return indices;
}

std::optional<HostIndices> PrimitiveProcessor::GetHostIndices(ConversionCacheKey key,
                                                              const Result& result) {
  const bool is_16_bit = key.format == IndexFormat::kInt16;
  if (result.host_primitive_type != result.guest_primitive_type) {
    // Must be set before the lookup, because the converter reads the same key by reference.
    key.converted_primitive = result.guest_primitive_type;
    return cache_.FindOrConvert(
        key, [&] { return is_16_bit ? ConvertPrimitives<u16>(key) : ConvertPrimitives<u32>(key); });
  }

  std::optional<HostIndices> indices = InPlace(key);
  // A 16-bit reset index of 0xFFFF is already the host's cut index, so that buffer can stay in
  // place.
  if (key.reset_in_use && !(is_16_bit && key.reset_index == kCutIndex<u16>)) {
    indices = cache_.FindOrConvert(
        key, [&] { return is_16_bit ? ReplaceResets16(key) : ReplaceResets32(key); });
  }
  // An ordinary vertex shader can fetch full indices by itself; a domain shader cannot.
  if (indices && indices->index_buffer_type == IndexBufferType::kGuestDma && !is_16_bit &&
      !features_.full_32bit_indices &&
      result.host_vertex_shader_type != HostVertexShaderType::kVertex) {
    // Sets this lookup apart from the one for resets, which may just have run for the same buffer.
    key.masked_to_24_bits = 1;
    indices = cache_.FindOrConvert(key, [&] { return MaskTo24Bits(key); });
  }
  return indices;
}

std::optional<HostIndices> PrimitiveProcessor::ReplaceResets16(const ConversionCacheKey& key) {
  const auto guest = GuestIndices<u16>(key);
  const ResetIndex<u16> reset{u16(key.reset_index)};
  // 0xFFFF is an ordinary vertex here, at which the host must not cut.
  const bool uses_cut_index = ContainsCutIndex(guest);
  HostIndices indices = InPlace(key);
  if (!ContainsIndex(guest, reset)) {
    // With no reset to replace, the buffer can stay; host cutting is merely turned off if 0xFFFF
    // occurs as a vertex.
    indices.host_primitive_reset_enabled = !uses_cut_index;
    return indices;
  }
  // Widening keeps vertex and cut distinct: vertex 0xFFFF becomes 0x0000FFFF, while the 32-bit cut
  // index is 0xFFFFFFFF.
  const auto write = [&](auto* host) { ReplaceResetIndex(host, guest, reset); };
  return uses_cut_index ? WriteConverted<u32>(key, indices, write)
                        : WriteConverted<u16>(key, indices, write);
}

std::optional<HostIndices> PrimitiveProcessor::ReplaceResets32(const ConversionCacheKey& key) {
  const auto guest = GuestIndices<u32>(key);
  const auto reset = GetResetIndex<u32>(key);
  HostIndices indices = InPlace(key);
  if (!ContainsIndex(guest, reset)) return indices;
  const auto replace = [&](auto transform) {
    return WriteConverted<u32>(
        key, indices, [&](u32* host) { ReplaceResetIndex(host, guest, reset, transform); });
  };
  // Clearing the unused byte keeps an ordinary index from being all ones, at which the host would
  // cut.
  if (features_.full_32bit_indices) return replace(Masked{reset.mask});
  // `replace` holds `indices` by reference, so this change reaches the result. The transform
  // chosen below takes care of the byte order.
  indices.host_index_endian = Endian::kNone;
  return With24BitTransform(key.endian, replace);
}

// The reset flag copied from the key has no effect here: with the top byte cleared, no index is
// all ones.
std::optional<HostIndices> PrimitiveProcessor::MaskTo24Bits(const ConversionCacheKey& key) {
  HostIndices indices = InPlace(key);
  indices.host_index_endian = Endian::kNone;
  return WriteConverted<u32>(key, indices, [&](u32* host) {
    With24BitTransform(key.endian, [&](auto transform) {
      std::ranges::transform(GuestIndices<u32>(key), host, transform);
    });
  });
}

template <typename Guest>
std::optional<HostIndices> PrimitiveProcessor::ConvertPrimitives(const ConversionCacheKey& key) {
  const auto guest = GuestIndices<Guest>(key);
  const auto reset = GetResetIndex<Guest>(key);
  const PrimitiveType type = key.converted_primitive;
  HostIndices indices = {.host_index_endian = key.endian};
  // The vector is reused between calls, so the previous conversion's segments must go first.
  conversion_segments_.clear();
  if (key.reset_in_use && ContainsIndex(guest, reset)) {
    indices.host_draw_vertex_count = SplitIndicesAtResets(guest, reset, type, conversion_segments_);
  } else {
    indices.host_draw_vertex_count = GetHostIndexCount(type, key.count);
    conversion_segments_.push_back({0, key.count, indices.host_draw_vertex_count});
  }
  // One cut index goes between neighbouring line loops: three segments with 15 indices in total
  // take 17. The size test also keeps `size() - 1` from wrapping when there are no segments.
  const bool has_cuts = type == PrimitiveType::kLineLoop && conversion_segments_.size() > 1;
  if (has_cuts) indices.host_draw_vertex_count += conversion_segments_.size() - 1;
  indices.host_primitive_reset_enabled = has_cuts;

  const auto convert = [&]<typename Host>(auto transform) {
    return WriteConverted<Host>(key, indices, [&](Host* host) {
      ConvertSegments(host, guest, type, conversion_segments_, transform);
    });
  };
  // With cuts, no ordinary index may end up as all ones.
  if constexpr (sizeof(Guest) == 2) {
    // If 0xFFFF is itself the guest's reset, the split has consumed it, and 16 bits are enough.
    const bool widen = has_cuts && reset.value != kCutIndex<u16> && ContainsCutIndex(guest);
    return widen ? convert.template operator()<u32>(Unchanged())
                 : convert.template operator()<u16>(Unchanged());
  } else {
    const auto convert32 = [&](auto transform) {
      return convert.template operator()<u32>(transform);
    };
    // Without cuts the mask is all ones, and indices pass through whole.
    if (features_.full_32bit_indices) return convert32(Masked{has_cuts ? reset.mask : ~0u});
    indices.host_index_endian = Endian::kNone;
    return With24BitTransform(key.endian, convert32);
  }
}

}  // namespace qel::graphics
