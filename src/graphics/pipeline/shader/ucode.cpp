/*
 * Describes the vertex formats, texture fetch opcodes and ALU opcodes of the microcode in constant
 * tables and looks them up for the decoding code. Formats and fetch opcodes are searched by key
 * and may be missing, which gives null. The ALU tables are indexed by the opcode itself, so the
 * place of a row is its encoding. Shader analysis reads the change flags in the ALU rows to learn
 * whether a shader can kill pixels.
 */
#include "graphics/pipeline/shader/ucode.h"

#include <algorithm>

namespace qel::graphics::ucode {
namespace {

// Widths are listed from the lowest bits up, while the names run from the highest down:
// k_2_10_10_10 has 10, 10, 10, 2, so its fourth component is the narrow one. Widths left out are
// zero and mark the end of the components. The flag is true on the _FLOAT rows.
constexpr VertexFormatInfo kVertexFormats[] = {
    {VertexFormat::k_8_8_8_8, "FMT_8_8_8_8", false, {8, 8, 8, 8}},
    {VertexFormat::k_2_10_10_10, "FMT_2_10_10_10", false, {10, 10, 10, 2}},
    {VertexFormat::k_10_11_11, "FMT_10_11_11", false, {11, 11, 10}},
    {VertexFormat::k_11_11_10, "FMT_11_11_10", false, {10, 11, 11}},
    {VertexFormat::k_16_16, "FMT_16_16", false, {16, 16}},
    {VertexFormat::k_16_16_16_16, "FMT_16_16_16_16", false, {16, 16, 16, 16}},
    {VertexFormat::k_16_16_FLOAT, "FMT_16_16_FLOAT", true, {16, 16}},
    {VertexFormat::k_16_16_16_16_FLOAT, "FMT_16_16_16_16_FLOAT", true, {16, 16, 16, 16}},
    {VertexFormat::k_32, "FMT_32", false, {32}},
    {VertexFormat::k_32_32, "FMT_32_32", false, {32, 32}},
    {VertexFormat::k_32_32_32_32, "FMT_32_32_32_32", false, {32, 32, 32, 32}},
    {VertexFormat::k_32_FLOAT, "FMT_32_FLOAT", true, {32}},
    {VertexFormat::k_32_32_FLOAT, "FMT_32_32_FLOAT", true, {32, 32}},
    {VertexFormat::k_32_32_32_32_FLOAT, "FMT_32_32_32_32_FLOAT", true, {32, 32, 32, 32}},
    {VertexFormat::k_32_32_32_FLOAT, "FMT_32_32_32_FLOAT", true, {32, 32, 32}},
};

// clang-format off
constexpr TextureFetchOpcodeInfo kTextureFetchOpcodes[] = {
    {FetchOpcode::kTextureFetch, {"tfetch1D", "tfetch2D", "tfetch3D", "tfetchCube"}, 0, true},
    {FetchOpcode::kGetBorderColorFraction,
     {"getBCF1D", "getBCF2D", "getBCF3D", "getBCFCube"}, 0, true},
    {FetchOpcode::kGetComputedLod,
     {"getCompTexLOD1D", "getCompTexLOD2D", "getCompTexLOD3D", "getCompTexLODCube"}, 0, true},
    {FetchOpcode::kGetGradients, {"getGradients"}, 2, true},
    {FetchOpcode::kGetWeights,
     {"getWeights1D", "getWeights2D", "getWeights3D", "getWeightsCube"}, 0, true},
    {FetchOpcode::kSetLod, {"setTexLOD"}, 1, false},
    {FetchOpcode::kSetGradientH, {"setGradientH"}, 3, false},
    {FetchOpcode::kSetGradientV, {"setGradientV"}, 3, false},
};
// clang-format on

constexpr u32 kX = 1, kY = 2, kZ = 4, kW = 8, kAll = 15;

// Row n describes opcode n, so rows must not be moved, and opcodes without an operation keep a
// placeholder. The masks name the components that each operand can contribute: dp3 reads x, y and
// z of both, while dp2add reads x and y of the first two and only x of the third. A mask left out
// is zero, so frc has one operand.
constexpr AluVectorOpcodeInfo kVectorOpcodes[] = {
    {"add", {kAll, kAll}},
    {"mul", {kAll, kAll}},
    {"max", {kAll, kAll}},
    {"min", {kAll, kAll}},
    {"seq", {kAll, kAll}},
    {"sgt", {kAll, kAll}},
    {"sge", {kAll, kAll}},
    {"sne", {kAll, kAll}},
    {"frc", {kAll}},
    {"trunc", {kAll}},
    {"floor", {kAll}},
    {"mad", {kAll, kAll, kAll}},
    {"cndeq", {kAll, kAll, kAll}},
    {"cndge", {kAll, kAll, kAll}},
    {"cndgt", {kAll, kAll, kAll}},
    {"dp4", {kAll, kAll}},
    {"dp3", {kX | kY | kZ, kX | kY | kZ}},
    {"dp2add", {kX | kY, kX | kY, kX}},
    {"cube", {kAll, kAll}},
    {"max4", {kAll}},
    {"setp_eq_push", {kX | kW, kX | kW}, kChangesPredicate},
    {"setp_ne_push", {kX | kW, kX | kW}, kChangesPredicate},
    {"setp_gt_push", {kX | kW, kX | kW}, kChangesPredicate},
    {"setp_ge_push", {kX | kW, kX | kW}, kChangesPredicate},
    {"kill_eq", {kAll, kAll}, kKillsPixel},
    {"kill_gt", {kAll, kAll}, kKillsPixel},
    {"kill_ge", {kAll, kAll}, kKillsPixel},
    {"kill_ne", {kAll, kAll}, kKillsPixel},
    {"dst", {kY | kZ, kY | kW}},
    {"maxa", {kAll, kAll}, kChangesAddressRegister},
    {"opcode_30"},
    {"opcode_31"},
};
// Catches a lost or added row, but not two rows that have changed places.
static_assert(std::size(kVectorOpcodes) == kAluVectorOpcodeCount);

// Indexed like the vector table. The number counts operands: 2 for mulsc, 0 for setp_clr. The flag
// marks operations such as adds, which take two components from one operand; adds_prev has it
// clear because its other input is the previous scalar result. The names mulsc, addsc and subsc
// each cover two neighbouring opcodes, 42 and 43 for mulsc, and dropping one of the pair would
// shift every later row.
constexpr AluScalarOpcodeInfo kScalarOpcodes[] = {
    {"adds", 1, true},
    {"adds_prev", 1},
    {"muls", 1, true},
    {"muls_prev", 1},
    {"muls_prev2", 1, true},
    {"maxs", 1, true},
    {"mins", 1, true},
    {"seqs", 1},
    {"sgts", 1},
    {"sges", 1},
    {"snes", 1},
    {"frcs", 1},
    {"truncs", 1},
    {"floors", 1},
    {"exp", 1},
    {"logc", 1},
    {"log", 1},
    {"rcpc", 1},
    {"rcpf", 1},
    {"rcp", 1},
    {"rsqc", 1},
    {"rsqf", 1},
    {"rsq", 1},
    {"maxas", 1, true, kChangesAddressRegister},
    {"maxasf", 1, true, kChangesAddressRegister},
    {"subs", 1, true},
    {"subs_prev", 1},
    {"setp_eq", 1, false, kChangesPredicate},
    {"setp_ne", 1, false, kChangesPredicate},
    {"setp_gt", 1, false, kChangesPredicate},
    {"setp_ge", 1, false, kChangesPredicate},
    {"setp_inv", 1, false, kChangesPredicate},
    {"setp_pop", 1, false, kChangesPredicate},
    {"setp_clr", 0, false, kChangesPredicate},
    {"setp_rstr", 1, false, kChangesPredicate},
    {"kills_eq", 1, false, kKillsPixel},
    {"kills_gt", 1, false, kKillsPixel},
    {"kills_ge", 1, false, kKillsPixel},
    {"kills_ne", 1, false, kKillsPixel},
    {"kills_one", 1, false, kKillsPixel},
    {"sqrt", 1},
    {"opcode_41"},
    {"mulsc", 2},
    {"mulsc", 2},
    {"addsc", 2},
    {"addsc", 2},
    {"subsc", 2},
    {"subsc", 2},
    {"sin", 1},
    {"cos", 1},
    {"retain_prev"},
    {"opcode_51"},
    {"opcode_52"},
    {"opcode_53"},
    {"opcode_54"},
    {"opcode_55"},
    {"opcode_56"},
    {"opcode_57"},
    {"opcode_58"},
    {"opcode_59"},
    {"opcode_60"},
    {"opcode_61"},
    {"opcode_62"},
    {"opcode_63"},
};
// The rows cover opcodes 0 to 63.
static_assert(std::size(kScalarOpcodes) == kAluScalarOpcodeCount);

}  // namespace

// The span refers to constant data that lasts as long as the program, so callers may keep it.
std::span<const VertexFormatInfo> GetVertexFormatInfos() { return kVertexFormats; }

// Gives null for a format without a row, which callers must check before use.
const VertexFormatInfo* FindVertexFormatInfo(VertexFormat format) {
  const auto* info = std::ranges::find(kVertexFormats, format, &VertexFormatInfo::format);
  return info != std::end(kVertexFormats) ? info : nullptr;
}

// Returns a mask in which bit n stands for the 32-bit word n of the element. For k_16_16_16_16
// with only the third component used, the offset has reached 32, so the result is 2, meaning the
// second word alone. An unknown format needs no words.
u32 GetVertexFormatNeededWords(VertexFormat format, u32 used_components) {
  const VertexFormatInfo* info = FindVertexFormatInfo(format);
  if (!info) return 0;
  u32 words = 0;
  // Ends at the first zero width, so components that the format lacks are ignored: k_16_16 with
  // only the third and fourth used gives 0.
  for (u32 i = 0, bit_offset = 0; i < 4 && info->component_bits[i]; ++i) {
    // Looking at the first bit of a component is enough, because no component in the table crosses
    // a word boundary.
    if (used_components & (1 << i)) words |= 1 << (bit_offset / 32);
    bit_offset += info->component_bits[i];
  }
  return words;
}

std::span<const TextureFetchOpcodeInfo> GetTextureFetchOpcodeInfos() {
  return kTextureFetchOpcodes;
}

// The table has no row for kVertexFetch, so that opcode gives null.
const TextureFetchOpcodeInfo* FindTextureFetchOpcodeInfo(FetchOpcode opcode) {
  const auto* info =
      std::ranges::find(kTextureFetchOpcodes, opcode, &TextureFetchOpcodeInfo::opcode);
  return info != std::end(kTextureFetchOpcodes) ? info : nullptr;
}

// There is no null result here, as placeholders fill the gaps. The opcode must be below
// kAluVectorOpcodeCount, since it indexes the table directly.
const AluVectorOpcodeInfo& GetAluVectorOpcodeInfo(AluVectorOpcode opcode) {
  return kVectorOpcodes[static_cast<u32>(opcode)];
}

// The same holds here with kAluScalarOpcodeCount as the limit.
const AluScalarOpcodeInfo& GetAluScalarOpcodeInfo(AluScalarOpcode opcode) {
  return kScalarOpcodes[static_cast<u32>(opcode)];
}

}  // namespace qel::graphics::ucode
