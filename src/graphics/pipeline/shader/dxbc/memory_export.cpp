// A memory export writes up to five consecutive elements, eM0 to eM4, to the stream that eA
// describes (xenos::pl_gpu_memexport_stream_t). The description is only known at run time, so the
// code has a case for every element format.

#include <algorithm>
#include <bit>
#include <numeric>

#include "graphics/pipeline/shader/dxbc/emitters.h"

namespace qel::graphics::dxbc {
namespace {

// A bit layout and the formats that share it. A width of 0 means that the component is absent.
struct ElementFormat {
  std::array<xenos::TextureFormat, 3> formats;  // the rest of the array is 0
  std::array<u32, 4> widths;                    // from the lowest bit up
  bool is_float = false;

  // A width of 0 selects the components that exist. For 10, 10, 10, 2 bits that is 0b1111, while a
  // width of 2 selects 0b0111.
  u32 ComponentsWiderThan(u32 width) const {
    u32 mask = 0;
    for (u32 i = 0; i < 4; ++i) mask |= (widths[i] > width) << i;
    return mask;
  }
  // The size in bytes must be a power of two, because it is used as a shift: 10 + 10 + 10 + 2 bits
  // are 4 bytes, which gives 2.
  u32 size_log2() const {
    return std::countr_zero(std::accumulate(widths.begin(), widths.end(), 0u) / 8);
  }
};

using enum xenos::TextureFormat;
// The names become case labels of one switch, so a format may be in one row only.
constexpr ElementFormat kElementFormats[] = {
    {{k_8, k_8_A, k_8_B}, {8}},
    {{k_1_5_5_5}, {5, 5, 5, 1}},
    {{k_5_6_5}, {5, 6, 5}},
    {{k_6_5_5}, {5, 5, 6}},
    {{k_8_8_8_8, k_8_8_8_8_A, k_8_8_8_8_AS_16_16_16_16}, {8, 8, 8, 8}},
    {{k_2_10_10_10, k_2_10_10_10_AS_16_16_16_16}, {10, 10, 10, 2}},
    {{k_8_8}, {8, 8}},
    {{k_4_4_4_4}, {4, 4, 4, 4}},
    {{k_10_11_11, k_10_11_11_AS_16_16_16_16}, {11, 11, 10}},
    {{k_11_11_10, k_11_11_10_AS_16_16_16_16}, {10, 11, 11}},
    {{k_16}, {16}},
    {{k_16_16}, {16, 16}},
    {{k_16_16_16_16}, {16, 16, 16, 16}},
    {{k_16_FLOAT}, {16}, true},
    {{k_16_16_FLOAT}, {16, 16}, true},
    {{k_16_16_16_16_FLOAT}, {16, 16, 16, 16}, true},
    {{k_32_FLOAT}, {32}, true},
    {{k_32_32_FLOAT}, {32, 32}, true},
    {{k_32_32_32_32_FLOAT}, {32, 32, 32, 32}, true},
};

// The mantissa of a float in that range is an integer: 2^23 + 5 is 0x4B000005, whose low 23 bits
// are 5.
constexpr u32 kIndexBits = 23;

// Converts the data temporaries in place, from four floats to packed words, so the order of the
// steps in Emit is fixed. Components can be exchanged only before packing, bytes only after it,
// and the store needs the size that the conversion leaves in fields_.
class MemoryExport {
 public:
  MemoryExport(TranslationContext& c, u8 written_mask)
      : c_(c), a_(c.a), written_mask_(written_mask), stream_(c.memexport_address_temp), fields_(c) {
    // With gaps in the mask, positions in data_ differ from element numbers, so StoreElements goes
    // back to the context's array.
    ForEachBit(written_mask, [&](u32 i) { data_.push_back(c.memexport_data_temps[i]); });
  }

  void Emit() {
    a_.OpIf(true, c_.memexport_state_temp.x());
    OpenIfStreamIsValid();
    SwapRedAndBlue();
    ConvertElements();
    SwapBytes();
    StoreElements();
    // The first of these closes the block that OpenIfStreamIsValid has left open.
    a_.OpEndIf();
    a_.OpEndIf();
  }

 private:
  // The format's number until the conversion has replaced it; -1 for an unknown format.
  TempComponent size_log2() const { return fields_.x(); }
  TempComponent is_signed() const { return fields_.y(); }
  TempComponent is_integer() const { return fields_.z(); }

  // The top bits of each word are fixed: those of a float in [2^23, 2^24) in all but the first.
  void OpenIfStreamIsValid() {
    const ScratchTemp t(c_);
    a_.OpUShR(t, stream_, Src::LU(30, 23, 23, 23));
    a_.OpIEq(t, t, Src::LU(1, 0x96, 0x96, 0x96));
    // Folds the four results into one: x with z and y with w, then both together.
    a_.OpAnd(t.xy(), t, t.Swizzled(Swizzle("zw")));
    a_.OpAnd(t.x(), t.x(), t.y());
    a_.OpIf(true, t.x());
  }

  void SwapRedAndBlue() {
    const ScratchTemp t(c_);
    a_.OpUBFE(t.x(), Src::LU(1), Src::LU(19), stream_.z());
    a_.OpIf(true, t.x());
    for (const Temp data : data_) a_.OpMov(data.Mask(0b0101), data.Swizzled(Swizzle("zyxw")));
    a_.OpEndIf();
  }

  void ConvertElements() {
    a_.OpUBFE(fields_.xyz(), Src::LU(6, 1, 1, 0), Src::LU(8, 16, 17, 0), stream_.z());
    a_.OpSwitch(fields_.x());
    for (const ElementFormat& format : kElementFormats) {
      for (const xenos::TextureFormat name : format.formats) {
        if (name != xenos::TextureFormat{}) a_.OpCase(Literal(name));
      }
      // 32-bit components are floats whose bits are stored unchanged. The integer ranges could not
      // be computed for them either, as 1u << 32 is undefined.
      if (format.widths[0] != 32) ConvertAndPack(format);
      a_.OpMov(size_log2(), Src::LU(format.size_log2()));
      a_.OpBreak();
    }
    a_.OpDefault();
    // StoreElement has no case for -1, so nothing is stored.
    a_.OpMov(size_log2(), Src::LI(-1));
    a_.OpBreak();
    a_.OpEndSwitch();
  }

  void ConvertAndPack(const ElementFormat& format) {
    const u32 components = format.ComponentsWiderThan(0);
    if (format.is_float) {
      for (const Temp data : data_) a_.OpF32ToF16(data.Mask(components), data);
    } else {
      const ScratchTemp is_nan(c_);
      for (const Temp data : data_) {
        // Only a NaN differs from itself. It has to become 0 here, because the maximum in Clamp
        // would turn it into the lower bound.
        a_.OpNE(is_nan.Mask(components), data, data);
        a_.OpMovC(data.Mask(components), is_nan, kZero, data);
      }
      a_.OpIf(true, is_signed());
      ConvertToSigned(format, components);
      a_.OpElse();
      ConvertToUnsigned(format, components);
      a_.OpEndIf();
    }
    for (const Temp data : data_) Pack(format, data);
  }

  void Clamp(u32 components, const Src& minimum, const Src& maximum) {
    for (const Temp data : data_) {
      a_.OpMax(data.Mask(components), minimum, data);
      a_.OpMin(data.Mask(components), maximum, data);
    }
  }

  void ConvertToSigned(const ElementFormat& format, u32 components) {
    const auto half_range = [&](u32 i) { return static_cast<float>((1u << format.widths[i]) / 2); };
    // With 8 bits, integers are clamped to [-128, 127], but normalized values are scaled by 127,
    // so -1 becomes -127.
    const Src maximum = PerComponent([&](u32 i) { return half_range(i) - 1; });
    a_.OpIf(true, is_integer());
    Clamp(components, -PerComponent(half_range), maximum);
    a_.OpElse();
    Clamp(components, -kOne, kOne);
    // For 2 bits the factor is 1 and changes nothing. For 1 bit it is 0 and would erase the value.
    for (const Temp data : data_) a_.OpMul(data.Mask(format.ComponentsWiderThan(2)), data, maximum);
    a_.OpEndIf();

    // Round half away from zero: add 0.5 with the value's sign, then truncate.
    const ScratchTemp half(c_);
    for (const Temp data : data_) {
      a_.OpBFI(half.Mask(components), Src::LU(31), kZero, Src::LF(0.5f), data);
      a_.OpAdd(data.Mask(components), data, half);
      a_.OpFToI(data.Mask(components), data);
    }
  }

  void ConvertToUnsigned(const ElementFormat& format, u32 components) {
    const Src maximum =
        PerComponent([&](u32 i) { return static_cast<float>((1u << format.widths[i]) - 1); });
    a_.OpIf(true, is_integer());
    Clamp(components, kZero, maximum);
    a_.OpElse();
    for (const Temp data : data_) {
      a_.OpMov(data.Mask(components), data, true);
      a_.OpMul(data.Mask(components), data, maximum);
    }
    a_.OpEndIf();
    for (const Temp data : data_) {
      // The conversion truncates, so the added half cannot push the maximum out of range: 255
      // becomes 255.5, then 255.
      a_.OpAdd(data.Mask(components), data, Src::LF(0.5f));
      a_.OpFToU(data.Mask(components), data);
    }
  }

  // Into x, or x and y for 64 bits.
  void Pack(const ElementFormat& format, Temp data) {
    // Joins x with y and z with w. Two 32-bit floats have this size too, but they are not packed.
    if (format.size_log2() == 3) {
      a_.OpBFI(data.xy(), Src::LU(16), Src::LU(16), data.Swizzled(Swizzle("yw")),
               data.Swizzled(Swizzle("xz")));
      return;
    }
    u32 offset = format.widths[0];
    for (u32 i = 1; i < 4 && format.widths[i] != 0; offset += format.widths[i++]) {
      // For widths 5, 6, 5 the offsets are 5 and 11, so (1, 2, 3) becomes 1 + (2 << 5) + (3 << 11)
      // = 0x1841. Each insertion also overwrites the sign bits that a negative x has there.
      a_.OpBFI(data.x(), Src::LU(format.widths[i]), Src::LU(offset), data[i], data.x());
    }
  }

  // The two wide modes are 8-in-32 after reordering the words.
  void SwapBytes() {
    using enum xenos::Endian128;
    const ScratchTemp t(c_);
    const TempComponent endian = t.x();
    a_.OpUBFE(endian, Src::LU(3), kZero, stream_.z());
    for (const auto [mode, swizzle] :
         {std::pair{k8in64, Swizzle("yxwz")}, std::pair{k8in128, Swizzle("wzyx")}}) {
      a_.OpIEq(t.y(), endian, Literal(mode));
      for (const Temp data : data_) a_.OpMovC(data, t.y(), data.Swizzled(swizzle), data);
      // The next pass of the loop compares this new mode, so the words are not reordered twice.
      a_.OpMovC(endian, t.y(), Literal(k8in32), endian);
    }
    EmitEndianSwap(c_, endian, data_);
  }

  void StoreElements() {
    const ScratchTemp stream(c_);
    const TempComponent first_index = stream.x();
    const TempComponent count = stream.y();
    const TempComponent base = stream.z();
    a_.OpUBFE(stream.xy(), Src::LU(kIndexBits), kZero, stream_.Swizzled(Swizzle("yw")));
    // From words to bytes. The shift also pushes out the two fixed top bits: 0x40000010 becomes
    // 0x40.
    a_.OpIShL(base, stream_.x(), Src::LU(2));

    const ScratchTemp t(c_);
    const TempComponent address = t.x();
    ForEachBit(written_mask_, [&](u32 i) {
      // Only an element inside the stream, and only if the executed path has written it.
      a_.OpIAdd(address, first_index, Src::LU(i));
      // A signed comparison is enough, as both numbers come from 23-bit fields.
      a_.OpILT(t.y(), address, count);
      a_.OpUBFE(t.z(), Src::LU(1), Src::LU(i), c_.memexport_state_temp.y());
      a_.OpAnd(t.y(), t.y(), t.z());
      a_.OpIf(true, t.y());
      // Until here the address was an element index. Index 3 with 8-byte elements becomes 3 << 3 =
      // 24 bytes from the base.
      a_.OpIShL(address, address, size_log2());
      a_.OpIAdd(address, base, address);
      StoreElement(address, c_.memexport_data_temps[i]);
      a_.OpEndIf();
    });
  }

  void StoreElement(TempComponent address, Temp data) {
    const Src memory = c_.resources.SharedMemoryUav();
    a_.OpSwitch(size_log2());
    a_.OpCase(Src::LU(0));
    a_.OpCase(Src::LU(1));
    StorePartOfWord(UavDest(memory, 0), address, data.x());
    a_.OpBreak();
    // Sizes of 4, 8 and 16 bytes store 1, 2 and 4 whole words.
    for (u32 words_log2 = 0; words_log2 <= 2; ++words_log2) {
      a_.OpCase(Src::LU(2 + words_log2));
      a_.OpStoreRaw(UavDest(memory, FirstComponents(1u << words_log2)), address, data);
      a_.OpBreak();
    }
    a_.OpEndSwitch();
  }

  // Other invocations may be writing the rest of the word, hence the atomics.
  void StorePartOfWord(const Dest& memory, TempComponent address, TempComponent value) {
    const ScratchTemp t(c_);
    const TempComponent width = t.x();
    const TempComponent shift = t.y();
    const TempComponent bits = t.z();
    a_.OpIShL(width, Src::LU(8), size_log2());
    // The low two address bits times 8, taken before the address is aligned. For 2 bytes at
    // 0x1002, width and shift are 16, the address becomes 0x1000 and the mask to keep is
    // 0x0000FFFF.
    a_.OpBFI(shift, Src::LU(2), Src::LU(3), address, kZero);
    a_.OpAnd(address, address, Src::LI(-4));
    a_.OpBFI(bits, width, shift, kZero, kAllOnes);
    // The old bits must be cleared first, because the OR can only set bits.
    a_.EmitAtomicOp(Opcode::kAtomicAnd, memory, address, 1, bits);
    // Takes only the low bits of the value, up to the width, so the sign bits above them do not
    // reach the neighbors.
    a_.OpBFI(bits, width, shift, value, kZero);
    a_.EmitAtomicOp(Opcode::kAtomicOr, memory, address, 1, bits);
  }

  TranslationContext& c_;
  Assembler& a_;
  const u8 written_mask_;
  const Temp stream_;
  const ScratchTemp fields_;
  std::vector<Temp> data_;
};

}  // namespace

// The exported temporaries hold packed words afterwards, so later code cannot read the guest's
// values from them.
void EmitMemoryExport(TranslationContext& c, u8 written_mask) {
  if (written_mask != 0) MemoryExport(c, written_mask).Emit();
}

}  // namespace qel::graphics::dxbc
