#include <qel/logging.h>

#include "codegen/builders/emitter.h"
#include "codegen/log.h"

// Vector packs and unpacks: of integers, and of the data formats of Direct3D.

namespace qel::codegen {
namespace {

using enum InstructionId;

// The result holds the elements of the first source, then those of the second. Registers are
// reversed, so the host's packs get the second source first. $x is the view of the result, $y the
// operation, $z the view of the sources.
constexpr std::string_view kPack =
    "\tsimde_mm_store_si128((simde__m128i*)$v0.$x, simde_mm_$y("
    "simde_mm_load_si128((simde__m128i*)$v2.$z), simde_mm_load_si128((simde__m128i*)$v1.$z)));";

// The host's packs take their sources as signed, so unsigned ones are packed one by one: $x and $y
// are the lanes of the second and the first source in the result, and $x that in the sources.
template <u32 kCount>
void PackUnsigned(BuilderContext& builder, const Emitter& emitter) {
  for (u32 lane = kCount; lane-- > 0;) {
    builder.emit_text(emitter.text, fmt::format_int(lane).c_str(),
                      fmt::format_int(lane + kCount).c_str());
  }
  builder.emit_text("\t$v0 = $vTemp;");
}

// ---- Direct3D formats
//
// Integers are encoded in floats whose lowest bits are the integer: 3.0 and up for signed fields,
// 1.0 and up for unsigned ones. The first component is host lane 3.

enum Format : u32 {
  kColor,          // four unsigned bytes
  kShort2,         // signed
  kPacked1010102,  // three signed fields and an unsigned one
  kHalf2,
  kShort4,
  kHalf4,
  kPacked20202004,
};

// Takes a lane of the source, `src`, as a signed 16-bit integer to temp.s32.
void EmitShort(BuilderContext& builder, std::string_view src, u32 lane) {
  builder.emit_text(
      "\t$temp.s32 = $x.s32[$y] - 0x40400000;\n"
      "\t$temp.s32 = $temp.s32 > 32767 ? 32767 : ($temp.s32 < -32767 ? -32767 : $temp.s32);",
      src, fmt::format_int(lane).c_str());
}

// Writes a lane of the source as a half-precision float to a halfword of the destination. Digits
// that do not fit are cut off, and what is too large or no number becomes the largest bit pattern
// of its sign.
void EmitHalf(BuilderContext& builder, std::string_view src, u32 lane, u32 halfword) {
  builder.emit_text(
      "\t$temp.u32 = ($x.u32[$y]&0x7FFFFFFF);\n"
      "\t$vTemp.u8[0] = ($temp.f32 != $temp.f32) || ($temp.f32 > 65504.0f) ? 0xFF : "
      "(($x.u32[$y]&0x7f800000)>>23);\n"
      "\t$temp.u16 = $vTemp.u8[0] != 0xFF ? (($x.u32[$y]&0x7FE000)>>13) : 0x0;\n"
      "\t$v0.u16[$z] = $vTemp.u8[0] != 0xFF ? "
      "($vTemp.u8[0] > 0x70 ? ((($vTemp.u8[0]-0x70)<<10)+$temp.u16) : "
      "(0x71-$vTemp.u8[0] > 31 ? 0x0 : ((0x400+$temp.u16)>>(0x71-$vTemp.u8[0])))) : 0x7FFF;\n"
      "\t$v0.u16[$z] |= (($x.u32[$y]&0x80000000)>>16);",
      src, fmt::format_int(lane).c_str(), fmt::format_int(halfword).c_str());
}

// The last component is the most significant one in the packed word. Modes 2 and 3 also clear the
// word above it.
void PackColor(BuilderContext& builder, std::string_view src, u32 mode, u32 position) {
  static constexpr u32 kShifts[] = {24, 0, 8, 16};
  for (u32 lane = 0; lane < 4; ++lane) {
    builder.emit_text(
        "\t$vTemp.u32[$y] = 0x404000FF;\n"
        "\t$vTemp.f32[$y] = !($x.f32[$y] >= 3.0f) ? 3.0f : "
        "($x.f32[$y] > $vTemp.f32[$y] ? $vTemp.f32[$y] : $x.f32[$y]);",
        src, fmt::format_int(lane).c_str());
    builder.emit_line("\t{}.u32 {}= uint32_t({}.u8[{}]) << {};", builder.temp(),
                      lane == 0 ? "" : "|", builder.v_temp(), 4 * lane, kShifts[lane]);
  }
  const std::string_view destination = builder.vr(builder.operand(0));
  if (mode == 3 && position == 3) {
    builder.emit_line("\t{}.u32[0] = 0;", destination);
    return;
  }
  builder.emit_line("\t{}.u32[{}] = {}.u32;", destination, position, builder.temp());
  if (mode >= 2 && position < 3) builder.emit_line("\t{}.u32[{}] = 0;", destination, position + 1);
}

void PackShort2(BuilderContext& builder, std::string_view src, std::string_view position) {
  EmitShort(builder, src, 3);
  builder.emit_text("\t$vTemp.u32[0] = uint32_t(uint16_t($temp.s32)) << 16;");
  EmitShort(builder, src, 2);
  builder.emit_text(
      "\t$vTemp.u32[0] |= uint16_t($temp.s32);\n"
      "\t$v0.u32[$x] = $vTemp.u32[0];",
      position);
}

void Pack1010102(BuilderContext& builder, std::string_view src, std::string_view position) {
  struct Field {
    std::string_view lane;
    std::string_view bits;
    std::string_view store;
  };
  static constexpr Field kFields[] = {
      {"3", "10", "\t$vTemp.u32[0] = $temp.u32 & 0x3FF;"},
      {"2", "10", "\t$vTemp.u32[0] |= ($temp.u32 & 0x3FF) << 10;"},
      {"1", "10", "\t$vTemp.u32[0] |= ($temp.u32 & 0x3FF) << 20;"},
      {"0", "2", "\t$vTemp.u32[0] |= ($temp.u32 & 0x3) << 30;"},
  };
  builder.emit_text("\t$vTemp.u32[0] = 0;");
  for (const Field& field : kFields) {
    builder.emit_text(
        "\t$temp.f32 = $x.f32[$y] < kPack2101010_Min$z ? kPack2101010_Min$z : "
        "($x.f32[$y] > kPack2101010_Max$z ? kPack2101010_Max$z : $x.f32[$y]);",
        src, field.lane, field.bits);
    builder.emit_text(field.store);
  }
  builder.emit_text("\t$v0.u32[$x] = $vTemp.u32[0];", position);
}

void Pack20202004(BuilderContext& builder, std::string_view src, u32 position) {
  static constexpr std::string_view kStores[] = {
      "\t$vTemp.u64[0] = uint64_t($temp.s32 & 0xFFFFF);",
      "\t$vTemp.u64[0] |= uint64_t($temp.s32 & 0xFFFFF) << 20;",
      "\t$vTemp.u64[0] |= uint64_t($temp.s32 & 0xFFFFF) << 40;",
      "\t$vTemp.u64[0] |= uint64_t($temp.s32 & 0xF) << 60;",
  };
  builder.emit_text("\t$vTemp.u64[0] = 0;");
  for (u32 lane = 0; lane < 4; ++lane) {
    builder.emit_text("\t$temp.s32 = int32_t($x.f32[$y]);", src, fmt::format_int(lane).c_str());
    builder.emit_text(kStores[lane]);
  }
  builder.emit_text("\t$v0.u64[$x] = $vTemp.u64[0];", fmt::format_int(position / 2).c_str());
}

void Vpkd3d(BuilderContext& builder, const Emitter&) {
  const u32 format = builder.operand(2);
  const u32 mode = builder.operand(3);
  const u32 position = builder.operand(4);
  const fmt::format_int position_text(position);
  builder.set_flush_mode(true);

  // The destination is written piece by piece, so a source that is the same register is copied
  // first.
  const bool is_same_register = builder.operand(0) == builder.operand(1);
  std::string_view src = builder.vr(builder.operand(1));
  if (is_same_register) {
    builder.emit_line("\t{{\n\tPPCVRegister vPackSrc = {};", src);
    src = "vPackSrc";
  }

  switch (format) {
    case kColor:
      PackColor(builder, src, mode, position);
      break;
    case kShort2:
      PackShort2(builder, src, position_text.c_str());
      break;
    case kPacked1010102:
      Pack1010102(builder, src, position_text.c_str());
      break;
    case kHalf2:
      EmitHalf(builder, src, 3, 2 * position + 1);
      EmitHalf(builder, src, 2, 2 * position);
      break;
    case kShort4:
    case kHalf4:
      if (format == kHalf4 && (mode != 2 || position > 2)) {
        QEL_LOG_WARN(log::codegen, "Unexpected float16_4 pack instruction at {:X}",
                     builder.address);
      }
      for (u32 lane = 4; lane-- > 0;) {
        const u32 halfword = 2 * position + lane;
        if (halfword > 7) continue;  // Shifted out of the register.
        if (format == kHalf4) {
          EmitHalf(builder, src, lane, halfword);
        } else {
          EmitShort(builder, src, lane);
          builder.emit_text("\t$v0.u16[$x] = uint16_t($temp.s32);",
                            fmt::format_int(halfword).c_str());
        }
      }
      break;
    case kPacked20202004:
      Pack20202004(builder, src, position);
      break;
    default:
      builder.emit_text("\t__builtin_debugtrap();");
      break;
  }
  if (is_same_register) builder.emit_text("\t}");
}

void UnpackShort(BuilderContext& builder, std::string_view destination, u32 halfword, u32 lane) {
  builder.emit_text(
      "\t$temp.f32 = 3.0f;\n"
      "\t$temp.s32 += $v1.s16[$x];\n"
      "\t$z.f32[$y] = $temp.f32;",
      fmt::format_int(halfword).c_str(), fmt::format_int(lane).c_str(), destination);
}

// Denormals become zero, and the largest exponent is one like any other.
void UnpackHalf(BuilderContext& builder, u32 halfword, u32 lane) {
  builder.emit_text(
      "\t$temp.u32 = $v1.u16[$x];\n"
      "\t$vTemp.u32[0] = (($temp.u32 & 0x8000) << 16) | ((($temp.u32 & 0x7C00) + 0x1C000) << 13) | "
      "(($temp.u32 & 0x03FF) << 13);\n"
      "\tif (($temp.u32 & 0x7C00) == 0) $vTemp.u32[0] = ($temp.u32 & 0x8000) << 16;\n"
      "\t$v0.u32[$y] = $vTemp.u32[0];",
      fmt::format_int(halfword).c_str(), fmt::format_int(lane).c_str());
}

// Only the first field has a value that is converted to NaN.
constexpr std::string_view kUnpack1010102 =
    "\t$temp.s32 = ($v1.s32[0] << 22) >> 22;\n"
    "\t$vTemp.s32[0] = $temp.s32 == -512 ? 0x7FC00000 : ($temp.s32 + 0x40400000);\n"
    "\t$v0.u32[3] = $vTemp.u32[0];\n"
    "\t$temp.s32 = ($v1.s32[0] << 12) >> 22;\n"
    "\t$vTemp.s32[0] = $temp.s32 + 0x40400000;\n"
    "\t$v0.u32[2] = $vTemp.u32[0];\n"
    "\t$temp.s32 = ($v1.s32[0] << 2) >> 22;\n"
    "\t$vTemp.s32[0] = $temp.s32 + 0x40400000;\n"
    "\t$v0.u32[1] = $vTemp.u32[0];\n"
    "\t$vTemp.u32[0] = ($v1.u32[0] >> 30) | 0x3F800000;\n"
    "\t$v0.u32[0] = $vTemp.u32[0];";
constexpr std::string_view kUnpack20202004 =
    "\t$vTemp.u64[0] = $v1.u64[1];\n"
    "\t$temp.s32 = int32_t(int64_t($vTemp.u64[0] << 44) >> 44);\n"
    "\t$v0.f32[0] = float($temp.s32);\n"
    "\t$temp.s32 = int32_t(int64_t($vTemp.u64[0] << 24) >> 44);\n"
    "\t$v0.f32[1] = float($temp.s32);\n"
    "\t$temp.s32 = int32_t(int64_t($vTemp.u64[0] << 4) >> 44);\n"
    "\t$v0.f32[2] = float($temp.s32);\n"
    "\t$v0.f32[3] = float($vTemp.u64[0] >> 60);";

// Lanes are written in an order that also works when source and destination are the same register.
void Vupkd3d(BuilderContext& builder, const Emitter&) {
  switch (builder.operand(2) >> 2) {
    case kColor:
      builder.emit_text(
          "\t$vTemp.u32[0] = $v1.u8[3] | 0x3F800000;\n"
          "\t$vTemp.u32[1] = $v1.u8[0] | 0x3F800000;\n"
          "\t$vTemp.u32[2] = $v1.u8[1] | 0x3F800000;\n"
          "\t$vTemp.u32[3] = $v1.u8[2] | 0x3F800000;\n"
          "\t$v0 = $vTemp;");
      break;
    case kShort2:
      UnpackShort(builder, builder.v_temp(), 1, 3);
      UnpackShort(builder, builder.v_temp(), 0, 2);
      builder.emit_text("\t$vTemp.f32[1] = 0.0f;\n\t$vTemp.f32[0] = 1.0f;\n\t$v0 = $vTemp;");
      break;
    case kPacked1010102:
      builder.emit_text(kUnpack1010102);
      break;
    case kHalf2:
      UnpackHalf(builder, 1, 3);
      UnpackHalf(builder, 0, 2);
      builder.emit_text("\t$v0.f32[1] = 0.0f;\n\t$v0.f32[0] = 1.0f;");
      break;
    case kShort4:
      for (u32 lane = 4; lane-- > 0;) {
        UnpackShort(builder, builder.vr(builder.operand(0)), lane, lane);
      }
      break;
    case kHalf4:
      for (u32 lane = 4; lane-- > 0;) UnpackHalf(builder, lane, lane);
      break;
    case kPacked20202004:
      builder.emit_text(kUnpack20202004);
      break;
    default:
      builder.emit_text("\t__builtin_debugtrap();");
      break;
  }
}

constexpr Emitter kEmitters[] = {
    // Masked first, so that the pack never saturates.
    {{kVpkuhum, kVpkuhum128},
     Line,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_packus_epi16("
     "simde_mm_and_si128(simde_mm_load_si128((simde__m128i*)$v2.u16), simde_mm_set1_epi16(0xFF)), "
     "simde_mm_and_si128(simde_mm_load_si128((simde__m128i*)$v1.u16), "
     "simde_mm_set1_epi16(0xFF))));"},
    {{kVpkuwum, kVpkuwum128},
     Line,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u16, simde_mm_packus_epi32("
     "simde_mm_and_si128(simde_mm_load_si128((simde__m128i*)$v2.u32), "
     "simde_mm_set1_epi32(0xFFFF)), "
     "simde_mm_and_si128(simde_mm_load_si128((simde__m128i*)$v1.u32), "
     "simde_mm_set1_epi32(0xFFFF))));"},
    {{kVpkshus, kVpkshus128}, Line, kPack, "u8", "packus_epi16", "s16"},
    {{kVpkswus, kVpkswus128}, Line, kPack, "u16", "packus_epi32", "s32"},
    {{kVpkshss, kVpkshss128}, Line, kPack, "s8", "packs_epi16", "s16"},
    {{kVpkswss, kVpkswss128}, Line, kPack, "s16", "packs_epi32", "s32"},
    {{kVpkuhus, kVpkuhus128},
     PackUnsigned<8>,
     "\t$vTemp.u8[$y] = $v1.u16[$x] > 0xFF ? 0xFF : (uint8_t)$v1.u16[$x];\n"
     "\t$vTemp.u8[$x] = $v2.u16[$x] > 0xFF ? 0xFF : (uint8_t)$v2.u16[$x];"},
    {{kVpkuwus, kVpkuwus128},
     PackUnsigned<4>,
     "\t$vTemp.u16[$y] = $v1.u32[$x] > 0xFFFF ? 0xFFFF : (uint16_t)$v1.u32[$x];\n"
     "\t$vTemp.u16[$x] = $v2.u32[$x] > 0xFFFF ? 0xFFFF : (uint16_t)$v2.u32[$x];"},

    {{kVupkhsb, kVupkhsb128},
     Line,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.s16, "
     "simde_mm_cvtepi8_epi16(simde_mm_unpackhi_epi64("
     "simde_mm_load_si128((simde__m128i*)$v1.s8), simde_mm_load_si128((simde__m128i*)$v1.s8))));"},
    {{kVupkhsh, kVupkhsh128},
     Line,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.s32, "
     "simde_mm_cvtepi16_epi32(simde_mm_unpackhi_epi64("
     "simde_mm_load_si128((simde__m128i*)$v1.s16), "
     "simde_mm_load_si128((simde__m128i*)$v1.s16))));"},
    {{kVupklsb, kVupklsb128},
     Line,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.s32, "
     "simde_mm_cvtepi8_epi16(simde_mm_load_si128((simde__m128i*)$v1.s16)));"},
    {{kVupklsh, kVupklsh128},
     Line,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.s32, "
     "simde_mm_cvtepi16_epi32(simde_mm_load_si128((simde__m128i*)$v1.s16)));"},

    {{kVpkd3d128}, Vpkd3d},
    {{kVupkd3d128}, Vupkd3d},
};

}  // namespace

constinit const std::span<const Emitter> kVectorPackEmitters = kEmitters;

}  // namespace qel::codegen
