// Vertex fetches read guest memory directly: there is no host input layout. The element's words
// are loaded into the components of the result register, swapped, and unpacked in place.

#include <algorithm>
#include <bit>
#include <cmath>

#include "graphics/pipeline/shader/dxbc/emitters.h"
#include "graphics/pipeline/shader/dxbc/guest_operands.h"

namespace qel::graphics::dxbc {
namespace {

using Attributes = ParsedVertexFetchInstruction::Attributes;

// How an element's bits are divided among its components. Absent components must come last,
// because component_mask() only counts the present ones.
struct Format {
  ucode::VertexFormat format;
  std::array<u32, 4> widths;  // from the lowest bit up; 0 for an absent component
  bool is_float = false;

  u32 component_mask() const {
    return FirstComponents(std::ranges::count_if(widths, [](u32 width) { return width != 0; }));
  }
  // Counts from the start of the element, so it can pass 32: component 2 of k_16_16_16_16 is at
  // bit 32, which is bit 0 of the second word.
  u32 BitOffset(u32 component) const {
    u32 offset = 0;
    for (u32 i = 0; i < component; ++i) offset += widths[i];
    return offset;
  }
};

using enum ucode::VertexFormat;
// The format names start at the highest bits but the widths at the lowest, hence k_11_11_10 is
// listed as 10, 11, 11.
constexpr Format kFormats[] = {
    {k_8_8_8_8, {8, 8, 8, 8}},
    {k_2_10_10_10, {10, 10, 10, 2}},
    {k_10_11_11, {11, 11, 10}},
    {k_11_11_10, {10, 11, 11}},
    {k_16_16, {16, 16}},
    {k_16_16_16_16, {16, 16, 16, 16}},
    {k_16_16_FLOAT, {16, 16}, true},
    {k_16_16_16_16_FLOAT, {16, 16, 16, 16}, true},
    {k_32, {32}},
    {k_32_32, {32, 32}},
    {k_32_32_32_32, {32, 32, 32, 32}},
    {k_32_FLOAT, {32}, true},
    {k_32_32_FLOAT, {32, 32}, true},
    {k_32_32_32_FLOAT, {32, 32, 32}, true},
    {k_32_32_32_32_FLOAT, {32, 32, 32, 32}, true},
};

// The element's byte address, which the following mini fetches reuse.
void ComputeAddress(TranslationContext& c, const ParsedVertexFetchInstruction& fetch) {
  // Clears the two low bits of the fetch constant's first dword, which are not part of the
  // address.
  constexpr Src kWithoutType = Src::LU(0xFFFFFFFC);
  Assembler& a = c.a;
  const TempComponent address = c.vertex_fetch_address;
  const Src base = c.resources.VertexFetchDword(fetch.operands[1].storage_index, 0);
  // Without a stride, every vertex reads the same element and the index operand is not needed.
  if (fetch.attributes.stride == 0) return a.OpAnd(address, base, kWithoutType);

  const GuestOperand index(c, fetch.operands[0], 0b0001);
  // Both ways end in a floor, since OpFToI alone would truncate towards zero. An index of 2.5
  // becomes 3 when rounded and 2 otherwise; -0.5 becomes -1 when not rounded.
  if (fetch.attributes.is_index_rounded) {
    a.OpAdd(address, index.Select(0), Src::LF(0.5f));
    a.OpRoundNI(address, address);
  } else {
    a.OpRoundNI(address, index.Select(0));
  }
  a.OpFToI(address, address);
  // The result register holds nothing yet, so its w can carry the base. The attribute offset is
  // left out here and added by LoadWords, which lets each mini fetch apply its own.
  a.OpAnd(c.result_temp.w(), base, kWithoutType);
  a.OpIMAD(address, address, Src::LU(fetch.attributes.stride * sizeof(u32)), c.result_temp.w());
}

// One load for each run of consecutive words.
void LoadWords(TranslationContext& c, const Src& buffer, u32 word_mask, i32 offset) {
  Assembler& a = c.a;
  const ScratchTemp t(c);
  while (word_mask != 0) {
    const i32 first = std::countr_zero(word_mask);
    const u32 length = std::countr_one(word_mask >> first);
    const Temp run = c.result_temp.Mask(FirstComponents(length) << first);
    word_mask &= ~run.mask;

    Src address = c.vertex_fetch_address;
    if (offset + first != 0) {
      a.OpIAdd(t.x(), address, Src::LI((offset + first) * 4));
      address = t.x();
    }
    if (first == 0 || length == 1) {
      a.OpLdRaw(run, address, buffer);
    } else {
      // A load of several words fills its destination from x, so a run that starts later goes
      // through t. For first = 1, the shifted swizzle is xxyz, which moves x, y, z to y, z, w.
      a.OpLdRaw(t.Mask(FirstComponents(length)), address, buffer);
      a.OpMov(run, t.Swizzled(Src::kXYZW << (2 * first) & 0xFF));
    }
  }
}

// Source and destination are the same register, so this has to remain one instruction: a write to
// x on its own would destroy the word that the other components still need.
void ExtractComponents(Assembler& a, const Format& format, bool is_signed, Temp value) {
  const Src widths = PerComponent([&](u32 i) { return format.widths[i]; });
  const Src offsets = PerComponent([&](u32 i) { return format.BitOffset(i) % 32; });
  // Two 16-bit components share a word, so xy come from word 0 and zw from word 1. The other
  // packed formats fit in a single word.
  const Src words = value.Swizzled(format.widths[0] == 16 ? Swizzle("xxyy") : Src::kXXXX);
  if (is_signed) {
    a.OpIBFE(value, widths, offsets, words);
  } else {
    a.OpUBFE(value, widths, offsets, words);
  }
}

// For signed 8-bit values, signed_rf_mode computes (2v + 1) / 255, which maps -128 to -1 and 127
// to 1 but has no exact 0. The other mode computes v / 127, where 0 is exact and -128 falls just
// below -1. Unsigned values are divided by 255.
void Normalize(Assembler& a, const Format& format, const Attributes& attributes, Temp value) {
  // numerator / (2^(width - sign_bits) - 1)
  const auto factors = [&](float numerator, u32 sign_bits) {
    // An absent component would otherwise divide by zero or shift by a negative amount. The 64-bit
    // one keeps the shift valid for a width of 32.
    return PerComponent([&](u32 i) {
      if (format.widths[i] == 0) return 0.0f;
      return numerator / static_cast<float>((u64{1} << (format.widths[i] - sign_bits)) - 1);
    });
  };
  if (!attributes.is_signed) {
    a.OpMul(value, value, factors(1, 0));
  } else if (attributes.signed_rf_mode) {
    a.OpMAD(value, value, factors(2, 0), factors(1, 0));
  } else {
    a.OpMul(value, value, factors(1, 1));
    // The most negative value has no positive counterpart. At 32 bits it is rounded away.
    if (format.widths[0] != 32) a.OpMax(value, value, Src::LF(-1.0f));
  }
}

void Unpack(Assembler& a, const Format& format, const Attributes& attributes, Temp value) {
  const bool is_packed = format.widths[0] != 32;
  // Half floats are extracted as unsigned, since their sign is part of the bits that OpF16ToF32
  // decodes. Formats with 32-bit components already have one word in each.
  if (is_packed) ExtractComponents(a, format, attributes.is_signed && !format.is_float, value);
  if (format.is_float) {
    if (is_packed) a.OpF16ToF32(value, value);
  } else {
    if (attributes.is_signed) {
      a.OpIToF(value, value);
    } else {
      a.OpUToF(value, value);
    }
    if (!attributes.is_integer) Normalize(a, format, attributes, value);
  }
  // Scales by a power of two, floats included: an adjustment of -2 multiplies by 0.25.
  if (attributes.exp_adjust != 0) {
    a.OpMul(value, value, Src::LF(std::ldexp(1.0f, attributes.exp_adjust)));
  }
}

}  // namespace

void EmitVertexFetch(TranslationContext& c, const ParsedVertexFetchInstruction& fetch) {
  Assembler& a = c.a;
  const Attributes& attributes = fetch.attributes;
  SetInstructionPredicate(c, fetch);
  // Comes before the early return below, because later mini fetches need the address even if this
  // fetch uses no words.
  if (!fetch.is_mini_fetch) ComputeAddress(c, fetch);

  const u32 used = fetch.result.GetUsedResultComponents();
  const u32 word_mask = ucode::GetVertexFormatNeededWords(attributes.data_format, used);
  if (word_mask == 0) return StoreGuestResult(c, fetch.result, kZero);

  // A draw that exports to memory has the buffer bound as a UAV, also for reading.
  c.IfSystemFlag(SystemFlagSharedMemoryIsUav, false);
  LoadWords(c, c.resources.SharedMemorySrv(), word_mask, attributes.offset);
  a.OpElse();
  LoadWords(c, c.resources.SharedMemoryUav(), word_mask, attributes.offset);
  a.OpEndIf();

  const ScratchTemp t(c);
  const TempComponent endian = t.x();
  a.OpAnd(endian, c.resources.VertexFetchDword(fetch.operands[1].storage_index, 1), Src::LU(3));
  // Swaps whole words, so it must come before they are split into components.
  EmitEndianSwap(c, endian, std::array{c.result_temp.Mask(word_mask)});

  // Every format that needs a word is in the table.
  const Format& format = *std::ranges::find(kFormats, attributes.data_format, &Format::format);
  Unpack(a, format, attributes, c.result_temp.Mask(used & format.component_mask()));
  // The register still holds loaded words or scratch values here. For k_16_16 with all four
  // components used, this clears zw.
  if (const u32 absent = used & ~format.component_mask()) {
    a.OpMov(c.result_temp.Mask(absent), kZero);
  }
  StoreGuestResult(c, fetch.result, c.result_temp);
}

}  // namespace qel::graphics::dxbc
