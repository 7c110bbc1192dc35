/*
 * Encodes vertex and texture fetch lines. AssembleFetch picks the reader by name and returns
 * nullopt before reading anything if the name is not a fetch, so that the caller can try the line
 * as an ALU instruction. Both readers start from zero words and take the destination, source and
 * constant in the order of the text, then the named options. The predicate fields are filled in at
 * the end, in one place for both kinds.
 */
#include "ucode/fetch_assembler.h"

#include <algorithm>

namespace qel::ucode_tool {
namespace {

using namespace graphics;
using namespace graphics::ucode;

bool IsRelative(InstructionStorageAddressingMode mode) {
  return mode != InstructionStorageAddressingMode::kAbsolute;
}

// Unlike in an ALU write mask, the letters here are a swizzle: the first letter selects what goes
// into x, the second what goes into y. Positions that are '_' or missing keep the old register
// value.
template <typename Instruction>
void ReadDestination(LineReader& reader, Instruction& op) {
  reader.Expect("r");
  const LineReader::Address address = reader.ReadTempAddress();
  op.destination = address.index;
  op.is_destination_relative = IsRelative(address.mode);

  std::string_view names = reader.ReadComponents();
  if (names.empty()) names = "xyzw";
  if (names.size() > 4 || names.find_first_not_of("xyzw01_") != std::string_view::npos) {
    throw SyntaxError("'.{}' is not a destination swizzle", names);
  }
  for (u32 i = 0; i < 4; ++i) {
    const bool is_written = i < names.size() && names[i] != '_';
    const u32 value = is_written ? std::string_view("xyzw01").find(names[i])
                                 : static_cast<u32>(FetchDestinationSwizzle::kKeep);
    // Three bits per component, with x to w as 0 to 3 and the constants 0 and 1 as 4 and 5. For
    // ".zx" the low six bits are 2 | 0 << 3, followed by kKeep twice. Merging with |= relies on
    // the field starting at zero.
    op.destination_swizzle |= value << (3 * i);
  }
}

// Returns the selected components, two bits each.
template <typename Instruction>
u32 ReadSource(LineReader& reader, u32 component_count, Instruction& op) {
  const InstructionOperand source = reader.ReadOperand(component_count);
  if (source.storage_source != InstructionStorageSource::kRegister || source.is_negated ||
      source.is_absolute_value) {
    throw SyntaxError("the source of a fetch must be a register without modifiers");
  }
  op.source = source.storage_index;
  op.is_source_relative = IsRelative(source.addressing_mode);
  u32 swizzle = 0;
  for (u32 i = 0; i < component_count; ++i) {
    // Stored as plain component numbers, not relative to the position as in ALU operands: "xy"
    // gives 0 | 1 << 2 = 4.
    swizzle |= static_cast<u32>(source.components[i]) << (2 * i);
  }
  return swizzle;
}

// Without the option the format is kUndefined. Names are tried before numbers, and a number has to
// be below 64.
VertexFormat ReadVertexFormat(Options& options) {
  const auto name = options.Take("DataFormat");
  if (!name) return VertexFormat::kUndefined;
  for (const VertexFormatInfo& info : GetVertexFormatInfos()) {
    if (*name == info.name) return info.format;
  }
  // The disassembly prints a format without a name as its number.
  if (const auto number = ParseNumber<u32>(*name); number && *number < 64) {
    return static_cast<VertexFormat>(*number);
  }
  throw SyntaxError("'{}' is not a vertex format", *name);
}

void ReadSamplingOptions(Options& options, TextureFetchInstruction& op) {
  // A filter that is not mentioned defaults to the setting in the fetch constant.
  const auto filter = [&](std::string_view key) {
    return static_cast<xenos::TextureFilter>(options.Choice(
        key, kTextureFilterNames, static_cast<u32>(xenos::TextureFilter::kUseFetchConst)));
  };
  op.fetch_valid_only = options.Flag("FetchValidOnly", true);
  op.unnormalized_coordinates = options.Flag("UnnormalizedTextureCoords");
  op.mag_filter = filter("MagFilter");
  op.min_filter = filter("MinFilter");
  op.mip_filter = filter("MipFilter");
  op.aniso_filter = static_cast<xenos::AnisoFilter>(options.Choice(
      "AnisoFilter", kAnisoFilterNames, static_cast<u32>(xenos::AnisoFilter::kUseFetchConst)));
  op.vol_mag_filter = filter("VolMagFilter");
  op.vol_min_filter = filter("VolMinFilter");
  op.use_computed_lod = options.Flag("UseComputedLOD", true);
  op.use_register_lod = options.Flag("UseRegisterLOD");
  op.use_register_gradients = options.Flag("UseRegisterGradients");
  op.lod_bias = options.FixedPoint("LODBias", 16, 7);
  op.offset_x = options.FixedPoint("OffsetX", 2, 5);
  // Depends on the dimension, which must be set before this function is called. For a smaller
  // dimension the option is not taken, so it is left over when the caller checks for the end of
  // the options.
  if (op.dimension >= FetchDimension::k2D) op.offset_y = options.FixedPoint("OffsetY", 2, 5);
  if (op.dimension >= FetchDimension::k3D) op.offset_z = options.FixedPoint("OffsetZ", 2, 5);
}

TextureFetchInstruction ReadTextureFetch(const TextureFetchOpcodeInfo& info,
                                         FetchDimension dimension, LineReader& reader) {
  TextureFetchInstruction op = std::bit_cast<TextureFetchInstruction>(InstructionWords{});
  op.opcode = info.opcode;
  op.dimension = dimension;
  // An operation without a result has just a source: no destination, no fetch constant and no
  // sampling options.
  if (info.has_result) {
    ReadDestination(reader, op);
    reader.Expect(",");
  }
  op.source_swizzle = ReadSource(reader, info.coordinate_count(dimension), op);
  if (info.has_result) {
    reader.Expect(",");
    op.fetch_constant = reader.Index("tf", xenos::kTextureFetchConstantCount);
  }
  Options options(reader);
  if (info.has_result) ReadSamplingOptions(options, op);
  options.ExpectEnd();
  return op;
}

VertexFetchInstruction ReadVertexFetch(bool is_mini, LineReader& reader) {
  VertexFetchInstruction op = std::bit_cast<VertexFetchInstruction>(InstructionWords{});
  op.is_mini_fetch = is_mini;
  ReadDestination(reader, op);
  constexpr u32 kLastConstant = xenos::kVertexFetchConstantCount - 1;
  // Constants are encoded counting down from the last one, so a mini fetch that names none gets
  // zero fields.
  u32 constant = kLastConstant;  // encoded as 0
  if (!is_mini) {
    reader.Expect(",");
    op.source_component = ReadSource(reader, 1, op);
    reader.Expect(",");
    constant = reader.Index("vf", kLastConstant + 1);
  }

  Options options(reader);
  if (is_mini) {
    // A mini fetch has no source or constant operand in its text; the constant can be given as an
    // option instead.
    constant = options.Integer("FetchConstant", 0, kLastConstant, kLastConstant);
  } else {
    op.is_index_rounded = options.Flag("RoundIndex");
    op.stride = options.Integer("Stride", 0, 255);
  }
  // The distance from the last constant is split into a group of three and a place within it. The
  // constant four below the last has 4 / 3 = 1 and 4 % 3 = 1.
  op.fetch_constant = (kLastConstant - constant) / 3;
  op.fetch_constant_sub_slot = (kLastConstant - constant) % 3;
  op.exp_adjust = options.Integer("ExpAdjust", -32, 31);
  op.offset = options.Integer("Offset", -(1 << 22), (1 << 22) - 1);
  op.data_format = ReadVertexFormat(options);
  op.is_signed = options.Flag("Signed");
  op.signed_rf_mode = options.Flag("SignedRFMode");
  constexpr const char* kNumberFormats[] = {"fraction", "integer"};
  op.is_integer = options.Choice("NumFormat", kNumberFormats, 0);
  // Written as 1 to 8 but stored as one less, so the default of 1 encodes as 0.
  op.prefetch_count = options.Integer("PrefetchCount", 1, 8, 1) - 1;
  options.ExpectEnd();
  return op;
}

}  // namespace

std::optional<InstructionWords> AssembleFetch(std::string_view name, Predicate predicate,
                                              LineReader& reader) {
  const auto encode = [&](auto op) {
    op.is_predicated = predicate.is_predicated;
    op.predicate_condition = predicate.condition;
    return std::bit_cast<InstructionWords>(op);
  };
  if (name == "vfetch_full" || name == "vfetch_mini") {
    return encode(ReadVertexFetch(name == "vfetch_mini", reader));
  }
  for (const TextureFetchOpcodeInfo& info : GetTextureFetchOpcodeInfos()) {
    using enum FetchDimension;
    // The name of an operation can depend on the dimension, so each combination is compared. If
    // several dimensions share a name, the first in this list is used.
    for (FetchDimension dimension : {k1D, k2D, k3D, kCube}) {
      if (name == info.name(dimension)) return encode(ReadTextureFetch(info, dimension, reader));
    }
  }
  return std::nullopt;
}

}  // namespace qel::ucode_tool
