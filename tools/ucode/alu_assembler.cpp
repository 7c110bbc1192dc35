/*
 * Turns the text of one ALU instruction into its words. The two Read functions each parse a half
 * into a result and operands, and either half may be left out. Encode then packs both into one
 * AluInstruction, whose fields are partly shared between the halves. The packing steps do not look
 * for conflicts; instead, the finished words are decoded and compared with what was read, and a
 * difference is a syntax error.
 */
#include "ucode/alu_assembler.h"

#include <algorithm>

namespace qel::ucode_tool {
namespace {

using namespace graphics;
using namespace graphics::ucode;
using AddressingMode = InstructionStorageAddressingMode;
using Target = InstructionStorageTarget;

// Used in both directions: reading takes the first entry whose name the line accepts, and encoding
// finds the entry by its target. A target without an entry is an ordinary register.
constexpr struct ExportName {
  const char* name;
  Target target;
  ExportRegister first;
  u32 count;  // 0 when the name has no index.
  // Empty when both stages may write the export, as with eA and eM.
  std::optional<xenos::ShaderType> only_in;
} kExports[] = {
    {"oPos", Target::kPosition, ExportRegister::kPosition, 0, xenos::ShaderType::kVertex},
    {"oPts", Target::kPointSizeEdgeFlagKillVertex, ExportRegister::kPointSizeEdgeFlagKillVertex, 0,
     xenos::ShaderType::kVertex},
    {"oDepth", Target::kDepth, ExportRegister::kDepth, 0, xenos::ShaderType::kPixel},
    {"oC", Target::kColor, ExportRegister::kColor0, xenos::kMaxColorRenderTargets,
     xenos::ShaderType::kPixel},
    // After the longer names that start with the same letter.
    {"o", Target::kInterpolator, ExportRegister::kInterpolator0, xenos::kMaxInterpolators,
     xenos::ShaderType::kVertex},
    {"eA", Target::kExportAddress, ExportRegister::kExportAddress, 0},
    {"eM", Target::kExportData, ExportRegister::kExportData0, kMemExportDataCount},
};

// Tries the export names first and falls back to a temp register. The index is relative to the
// first register of the export, so "oC2" gives kColor with index 2, and EncodeResults adds the
// base. An entry without a stage compares the current stage with itself and so passes.
InstructionResult ReadResultTarget(xenos::ShaderType stage, LineReader& reader) {
  for (const ExportName& entry : kExports) {
    if (!reader.Accept(entry.name)) continue;
    if (entry.only_in.value_or(stage) != stage) {
      throw SyntaxError("a {} shader has no export '{}'",
                        stage == xenos::ShaderType::kVertex ? "vertex" : "pixel", entry.name);
    }
    return {entry.target, entry.count ? reader.Index("", entry.count) : 0};
  }
  reader.Expect("r");
  const LineReader::Address address = reader.ReadTempAddress();
  return {Target::kRegister, address.index, address.mode};
}

// A letter writes its own component at any position, so ".xz" is ".x_z_".
void ReadWriteMask(LineReader& reader, InstructionResult& result) {
  std::string_view names = reader.ReadComponents();
  if (names.empty()) names = "xyzw";
  u32 position = 0;
  for (char name : names) {
    const std::size_t source = std::string_view("xyzw01_").find(name);
    // A letter moves the position forward to its own slot, while 0, 1 and '_' (sources 4 to 6)
    // take the current one. For ".xz", x goes to 0, the position becomes 1, and z moves it to 2.
    // For ".zx" the position is 3 when x arrives, which is behind it, so the mask is refused. A
    // fifth component fails because the position has reached 4.
    if (source < 4 && source > position) position = static_cast<u32>(source);
    if (source == std::string_view::npos || source < position || position >= 4) {
      throw SyntaxError("'.{}' is not a write mask", names);
    }
    if (name != '_') {
      result.write_mask |= 1 << position;
      result.components[position] = static_cast<SwizzleSource>(source);
    }
    ++position;
  }
}

// Returns one bit per component, with x lowest. For a result written as ".xy01", k0 gives 0b0100
// and k1 gives 0b1000.
u32 GetComponentsSetTo(const InstructionResult& result, SwizzleSource constant) {
  u32 mask = 0;
  for (u32 i = 0; i < 4; ++i) mask |= (result.components[i] == constant) << i;
  return mask;
}

bool IsRelative(AddressingMode mode) { return mode != AddressingMode::kAbsolute; }

// A component is stored as its distance from its own position, modulo 4, so an unswizzled operand
// encodes as 0. Reading z at position 1 stores (2 - 1) & 3 = 1 in bits 2-3; reading x at position
// 3 stores (0 - 3) & 3 = 1 in bits 6-7.
u32 EncodeSwizzleField(SwizzleSource source, u32 position) {
  return ((static_cast<u32>(source) - position) & 3) << (2 * position);
}

u32 EncodeSwizzle(const InstructionOperand& operand) {
  // Shorter operands start at the w position and wrap around: one component uses position 3, two
  // use positions 3 and 0.
  const u32 first_position = operand.component_count == 4 ? 0 : 3;
  u32 swizzle = 0;
  for (u32 i = 0; i < operand.component_count; ++i) {
    swizzle |= EncodeSwizzleField(operand.components[i], (first_position + i) % 4);
  }
  return swizzle;
}

// Call in the order of the numbers: earlier operands decide which relative flag a constant has.
void EncodeOperand(const InstructionOperand& operand, u32 number, AluInstruction& op) {
  const bool is_temp = operand.storage_source == InstructionStorageSource::kRegister;
  u32 register_byte = operand.storage_index;
  if (is_temp) {
    AluTempOperand temp{operand.storage_index};
    temp.is_relative = IsRelative(operand.addressing_mode);
    temp.is_absolute_value = operand.is_absolute_value;
    register_byte = temp.value;
  } else {
    // The instruction has one absolute flag and one a0 flag for its constants together, so the
    // operands' wishes are merged here. If two constants disagree, the merged flag decodes
    // differently for one of them and Verify reports it.
    op.absolute_constants |= operand.is_absolute_value;
    op.relative_constants_use_a0 |=
        operand.addressing_mode == AddressingMode::kAddressRegisterRelative;
    if (op.IsFirstConstant(number)) {
      op.is_first_constant_relative |= IsRelative(operand.addressing_mode);
    } else {
      op.is_second_constant_relative |= IsRelative(operand.addressing_mode);
    }
  }
  const u32 swizzle = EncodeSwizzle(operand);
  if (number == 1) {
    op.register_1 = register_byte;
    op.swizzle_1 = swizzle;
    op.is_temp_1 = is_temp;
    op.negate_1 = operand.is_negated;
  } else if (number == 2) {
    op.register_2 = register_byte;
    op.swizzle_2 = swizzle;
    op.is_temp_2 = is_temp;
    op.negate_2 = operand.is_negated;
  } else {
    op.register_3 = register_byte;
    op.swizzle_3 = swizzle;
    op.is_temp_3 = is_temp;
    op.negate_3 = operand.is_negated;
  }
}

// Shortens the name in place, so "max_sat" becomes "max" and the result is true.
bool RemoveClampSuffix(std::string_view& name) {
  constexpr std::string_view kSuffix = "_sat";
  if (!name.ends_with(kSuffix)) return false;
  name.remove_suffix(kSuffix.size());
  return true;
}

}  // namespace

// On an unknown name nothing has been taken from the reader, and the suffix was removed from a
// local copy. The caller can therefore offer the same name to ReadScalarHalf next.
bool AluAssembler::ReadVectorHalf(std::string_view name, LineReader& reader) {
  const bool is_clamped = RemoveClampSuffix(name);
  for (u32 opcode = 0; opcode < kAluVectorOpcodeCount; ++opcode) {
    const auto& info = GetAluVectorOpcodeInfo(static_cast<AluVectorOpcode>(opcode));
    if (name != info.name) continue;
    vector_ = ReadHalf(opcode, is_clamped, info.operand_count(), 4, reader);
    return true;
  }
  return false;
}

bool AluAssembler::ReadScalarHalf(std::string_view name, LineReader& reader) {
  const bool is_clamped = RemoveClampSuffix(name);
  for (u32 opcode = 0; opcode < kAluScalarOpcodeCount; ++opcode) {
    const auto& info = GetAluScalarOpcodeInfo(static_cast<AluScalarOpcode>(opcode));
    if (name != info.name) continue;
    scalar_ =
        ReadHalf(opcode, is_clamped, info.operand_count, info.is_two_component ? 2 : 1, reader);
    return true;
  }
  return false;
}

// Reads the part that both halves have in common: target, write mask, then the operands with a
// comma before each. The component count tells the reader how wide an operand is: 4 for vector
// operations, 1 or 2 for scalar ones.
AluAssembler::Half AluAssembler::ReadHalf(u32 opcode, bool is_clamped, u32 operand_count,
                                          u32 component_count, LineReader& reader) const {
  Half half{opcode, ReadResultTarget(stage_, reader)};
  half.result.is_clamped = is_clamped;
  ReadWriteMask(reader, half.result);
  for (u32 i = 0; i < operand_count; ++i) {
    reader.Expect(",");
    half.operands.push_back(reader.ReadOperand(component_count));
  }
  return half;
}

InstructionWords AluAssembler::Encode() const {
  // Starts from zero words because later steps merge bits into fields with |= and would otherwise
  // keep garbage.
  auto op = std::bit_cast<AluInstruction>(InstructionWords{});
  op.is_predicated = predicate_.is_predicated;
  op.predicate_condition = predicate_.condition;
  // An omitted half still needs an opcode. Its write mask comes from a default result in
  // EncodeResults. The scalar opcode has to be set before EncodeOperands, which may replace it.
  op.vector_opcode =
      vector_ ? static_cast<AluVectorOpcode>(vector_->opcode) : AluVectorOpcode::kMax;
  op.scalar_opcode =
      scalar_ ? static_cast<AluScalarOpcode>(scalar_->opcode) : AluScalarOpcode::kRetainPrev;
  EncodeResults(op);
  EncodeOperands(op);
  const auto words = std::bit_cast<InstructionWords>(op);
  Verify(words);
  return words;
}

void AluAssembler::EncodeResults(AluInstruction& op) const {
  const InstructionResult vector = vector_ ? vector_->result : InstructionResult{};
  const InstructionResult scalar = scalar_ ? scalar_->result : InstructionResult{};
  op.vector_clamp = vector.is_clamped;
  op.scalar_clamp = scalar.is_clamped;
  op.vector_write_mask = vector.write_mask;
  op.scalar_write_mask = scalar.write_mask;

  // The instruction has a single export flag, so one half decides whether this is an export and
  // which one. If the scalar half names another target, Verify finds the mismatch.
  const InstructionResult& named = vector_ ? vector : scalar;
  const auto* entry = std::ranges::find(kExports, named.storage_target, &ExportName::target);
  if (entry == std::end(kExports)) {
    op.vector_destination = vector.storage_index;
    op.is_vector_destination_relative = IsRelative(vector.addressing_mode);
    op.scalar_destination = scalar.storage_index;
    op.is_scalar_destination_relative = IsRelative(scalar.addressing_mode);
    return;
  }
  // Constant components of an export are expressed through combinations of the masks. A 0 clears
  // the vector bit and sets the relative flag of the scalar destination; a 1 keeps the vector bit
  // and sets the scalar bit too. For "oC0.xy01" the vector mask goes from 1111 to 1011 and the
  // scalar mask gains 1000.
  const u32 zeros = GetComponentsSetTo(vector, SwizzleSource::k0);
  op.is_export = true;
  op.vector_destination = static_cast<u32>(entry->first) + named.storage_index;
  op.vector_write_mask &= ~zeros;
  op.scalar_write_mask |= GetComponentsSetTo(vector, SwizzleSource::k1);
  op.is_scalar_destination_relative = zeros != 0;
}

void AluAssembler::EncodeOperands(AluInstruction& op) const {
  // An omitted vector half is "max r0._, r0, r0".
  const auto vector_operands = vector_ ? vector_->operands : std::vector<InstructionOperand>(2);
  for (u32 i = 0; i < vector_operands.size(); ++i) EncodeOperand(vector_operands[i], i + 1, op);
  if (!scalar_ || scalar_->operands.empty()) return;

  // The first scalar operand lives in the third operand slot. When the vector operation already
  // fills that slot, its operand stays, and Verify accepts the pair if the scalar half reads the
  // same thing from it.
  if (vector_operands.size() < 3) EncodeOperand(scalar_->operands[0], 3, op);
  if (scalar_->operands.size() == 1) return;
  // A second scalar operand has no slot of its own, so its register index is scattered: bit 0 goes
  // into the opcode, bit 1 into is_temp_3 and bits 2-5 into the same bits of swizzle_3. For r13
  // (0b001101) that is 1, 0 and 0x0C. Its component takes the lowest two swizzle bits. This must
  // follow the EncodeOperand call above, which assigns the whole of swizzle_3 and is_temp_3.
  const InstructionOperand& temp = scalar_->operands[1];
  op.scalar_opcode = static_cast<AluScalarOpcode>(scalar_->opcode | (temp.storage_index & 1));
  op.is_temp_3 = (temp.storage_index >> 1) & 1;
  op.swizzle_3 |= (temp.storage_index & 0x3C) | EncodeSwizzleField(temp.components[0], 0);
}

// Many fields are shared between operands. Decoding the words again finds every conflict.
void AluAssembler::Verify(const InstructionWords& words) const {
  ParsedAluInstruction decoded;
  ParseAluInstruction(words, stage_, decoded);
  const auto matches = [](const std::optional<Half>& half, const InstructionResult& result,
                          const InstructionOperand* operands) {
    // A half that was not written matches whatever the words decode to. Otherwise as many decoded
    // operands are compared as were read.
    return !half || (half->result == result &&
                     std::equal(half->operands.begin(), half->operands.end(), operands));
  };
  if (matches(vector_, decoded.vector_and_constant_result, decoded.vector_operands) &&
      matches(scalar_, decoded.scalar_result, decoded.scalar_operands)) {
    return;
  }
  string::StringBuffer text;
  decoded.Disassemble(text);
  throw SyntaxError("one ALU instruction cannot express this; it would become\n{}",
                    text.to_string_view().substr(0, text.length() - 1));
}

}  // namespace qel::ucode_tool
