// The disassembly text. tools/ucode assembles the same format.

#include "graphics/pipeline/shader/parsed_instruction.h"

namespace qel::graphics {
namespace {

using string::StringBuffer;
using AddressingMode = InstructionStorageAddressingMode;

// The string is indexed by enum value, so its characters must keep the order of SwizzleSource: kW
// is 3 and gives w, k0 is 4 and gives 0.
char GetComponentName(SwizzleSource source) { return "xyzw01"[static_cast<u32>(source)]; }

// All three results are six characters wide, so that names line up whether or not an instruction
// is predicated.
const char* GetPredicatePrefix(bool is_predicated, bool condition) {
  if (!is_predicated) return "      ";
  return condition ? " (p0) " : "(!p0) ";
}

// An absolute index is a bare number, as in r5; a relative one needs brackets, as in r[5+aL].
// force_brackets keeps an absolute index apart from the text before it, as in c_abs[5].
void AppendIndex(StringBuffer& out, u32 index, AddressingMode mode, bool force_brackets = false) {
  if (mode != AddressingMode::kAbsolute) {
    out.AppendFormat("[{}+{}]", index, mode == AddressingMode::kLoopRelative ? "aL" : "a0");
  } else if (force_brackets) {
    out.AppendFormat("[{}]", index);
  } else {
    out.AppendFormat("{}", index);
  }
}

void AppendBranch(StringBuffer& out, const char* name, const ParsedBranchInstruction& branch) {
  out.Append(
      GetPredicatePrefix(branch.condition_kind == ConditionKind::kPredicate, branch.condition));
  // A bool constant puts a c before the name and the tested bit after it: a jump to 7 on bool
  // constant 5 being false reads cjmp !b5, L7. A predicate shows only in the prefix, so it shares
  // the plain form, jmp L7, with the unconditional case.
  if (branch.condition_kind == ConditionKind::kBoolConstant) {
    out.AppendFormat("c{} {}b{}, ", name, branch.condition ? "" : "!", branch.bool_constant_index);
  } else {
    out.AppendFormat("{} ", name);
  }
  out.AppendFormat("L{}\n", branch.target_address);
}

void AppendFilter(StringBuffer& out, const char* key, xenos::TextureFilter filter) {
  // This value means that the instruction overrides nothing, so it is left out before the name
  // table is consulted.
  if (filter == xenos::TextureFilter::kUseFetchConst) return;
  out.AppendFormat(", {}={}", key, ucode::kTextureFilterNames[static_cast<u32>(filter)]);
}

void AppendNonZero(StringBuffer& out, const char* key, float value) {
  // Negative zero compares equal to zero and is left out too.
  if (value != 0) out.AppendFormat(", {}={:g}", key, value);
}

// Writes one half as one line. Clamping is stored in the result but printed as a suffix of the
// name, ahead of the result.
void AppendAluHalf(StringBuffer& out, const char* predicate, const char* name,
                   const InstructionResult& result, std::span<const InstructionOperand> operands) {
  out.AppendFormat("{}{}{} ", predicate, name, result.is_clamped ? "_sat" : "");
  result.Disassemble(out);
  for (const InstructionOperand& operand : operands) {
    out.Append(", ");
    operand.Disassemble(out);
  }
  out.Append('\n');
}

}  // namespace

void InstructionResult::Disassemble(StringBuffer& out) const {
  // The rows must follow the order of InstructionStorageTarget, whose value is the index. Targets
  // without an index, such as oPos, ignore storage_index and the addressing mode.
  constexpr struct {
    const char* name;
    bool is_indexed;
  } kTargets[] = {{"", false},   {"r", true},  {"o", true},  {"oPos", false},  {"oPts", false},
                  {"eA", false}, {"eM", true}, {"oC", true}, {"oDepth", false}};
  const auto& target = kTargets[static_cast<u32>(storage_target)];
  out.Append(target.name);
  if (target.is_indexed) AppendIndex(out, storage_index, addressing_mode);

  // An empty mask needs a mark of its own, because no suffix at all means that all four components
  // are written in order. Otherwise each place shows its source or a blank: mask 0b0101 with the
  // identity swizzle gives .x_z_. The mask is printed as stored, without the limit that
  // GetWrittenMask applies.
  if (write_mask == 0) {
    out.Append("._");
  } else if (write_mask != 0b1111 || components != kIdentitySwizzle) {
    out.Append('.');
    for (u32 i = 0; i < 4; ++i) {
      out.Append(write_mask & (1 << i) ? GetComponentName(components[i]) : '_');
    }
  }
}

void InstructionOperand::Disassemble(StringBuffer& out) const {
  if (is_negated) out.Append('-');
  // Fetch constants get no letter here; the fetch instructions print their vf and tf names
  // themselves.
  if (storage_source == InstructionStorageSource::kRegister) out.Append('r');
  if (storage_source == InstructionStorageSource::kFloatConstant) out.Append('c');
  if (is_absolute_value) out.Append("_abs");
  AppendIndex(out, storage_index, addressing_mode, is_absolute_value);
  // A swizzle of fewer than four components is printed even when it is in order, since its length
  // shows the count: r3.x has one component, while r3 alone stands for xyzw.
  if (IsIdentitySwizzle()) return;
  out.Append('.');
  for (u32 i = 0; i < component_count; ++i) out.Append(GetComponentName(components[i]));
}

void ParsedExecInstruction::Disassemble(StringBuffer& out) const {
  out.Append(GetPredicatePrefix(condition_kind == ConditionKind::kPredicate, condition));
  out.Append(opcode_name);
  const bool tests_bool = condition_kind == ConditionKind::kBoolConstant;
  if (tests_bool) out.AppendFormat(" {}b{}", condition ? "" : "!", bool_constant_index);
  if (is_yield) out.Append(tests_bool ? ", Yield=true" : " Yield=true");
  // This has to stay last, because it opens a comment that runs to the end of the line.
  if (!is_predicate_clean) out.Append("    // PredicateClean=false");
  out.Append('\n');
}

void ParsedLoopStartInstruction::Disassemble(StringBuffer& out) const {
  out.AppendFormat("      loop i{}, L{}{}\n", loop_constant_index, skip_address,
                   is_repeat ? ", Repeat=true" : "");
}

void ParsedLoopEndInstruction::Disassemble(StringBuffer& out) const {
  // The label leads back to the loop body, whereas the one that the loop start prints is its skip
  // address.
  out.AppendFormat("{}endloop i{}, L{}\n",
                   GetPredicatePrefix(is_predicated_break, predicate_condition),
                   loop_constant_index, body_address);
}

void ParsedCallInstruction::Disassemble(StringBuffer& out) const {
  AppendBranch(out, "call", *this);
}

void ParsedJumpInstruction::Disassemble(StringBuffer& out) const {
  AppendBranch(out, "jmp", *this);
}

void ParsedReturnInstruction::Disassemble(StringBuffer& out) const { out.Append("      ret\n"); }

void ParsedAllocInstruction::Disassemble(StringBuffer& out) const {
  out.Append("      alloc ");
  switch (type) {
    case ucode::AllocType::kNone:
      break;
    case ucode::AllocType::kPosition:
      out.Append("position");
      break;
    case ucode::AllocType::kInterpolatorsOrColors:
      // Both stages share this type, so only the stage can tell which word applies.
      out.Append(is_vertex_shader ? "interpolators" : "colors");
      break;
    case ucode::AllocType::kMemory:
      out.AppendFormat("export = {}", count);
      break;
  }
  out.Append('\n');
}

void ParsedVertexFetchInstruction::Disassemble(StringBuffer& out) const {
  out.AppendFormat("   {}{} ", GetPredicatePrefix(is_predicated, predicate_condition), opcode_name);
  result.Disassemble(out);
  // Index, stream, rounding and stride belong to the address that a mini fetch reuses, so only a
  // full fetch prints them. With slots 0 to 95, slot 95 prints as vf0. The signed cast keeps a
  // slot past the end readable: 96 gives vf-1 instead of a huge number.
  if (!is_mini_fetch) {
    out.Append(", ");
    operands[0].Disassemble(out);
    // Vertex streams are numbered from the last slot down.
    out.AppendFormat(", vf{}", static_cast<i32>(xenos::kVertexFetchConstantCount - 1 -
                                                operands[1].storage_index));
    if (attributes.is_index_rounded) out.Append(", RoundIndex=true");
  }
  if (attributes.exp_adjust) out.AppendFormat(", ExpAdjust={}", attributes.exp_adjust);
  if (attributes.offset) out.AppendFormat(", Offset={}", attributes.offset);
  // A format without a table entry is printed as its number, so that the encoded value is not lost
  // from the text.
  if (const auto* format = ucode::FindVertexFormatInfo(attributes.data_format)) {
    out.AppendFormat(", DataFormat={}", format->name);
  } else if (attributes.data_format != ucode::VertexFormat::kUndefined) {
    out.AppendFormat(", DataFormat={}", static_cast<u32>(attributes.data_format));
  }
  if (!is_mini_fetch && attributes.stride) out.AppendFormat(", Stride={}", attributes.stride);
  if (attributes.is_signed) out.Append(", Signed=true");
  if (attributes.is_integer) out.Append(", NumFormat=integer");
  // The field holds one less than the printed count: 3 prints as 4, and 0 is left out.
  if (attributes.prefetch_count) {
    out.AppendFormat(", PrefetchCount={}", attributes.prefetch_count + 1);
  }
  out.Append('\n');
}

void ParsedTextureFetchInstruction::Disassemble(StringBuffer& out) const {
  out.AppendFormat("   {}", GetPredicatePrefix(is_predicated, predicate_condition));
  // The rest of such a record holds only initial values, so the line ends here, before the null
  // name could be formatted.
  if (!opcode_name) return out.Append("unknown_fetch\n");
  out.AppendFormat("{} ", opcode_name);
  if (has_result()) {
    result.Disassemble(out);
    out.Append(", ");
  }
  operands[0].Disassemble(out);
  if (operand_count > 1) out.AppendFormat(", tf{}", operands[1].storage_index);

  // From here on, an attribute is printed only where it differs from its initial value, so a fetch
  // that overrides nothing ends after its operands.
  if (!attributes.fetch_valid_only) out.Append(", FetchValidOnly=false");
  if (attributes.unnormalized_coordinates) out.Append(", UnnormalizedTextureCoords=true");
  AppendFilter(out, "MagFilter", attributes.mag_filter);
  AppendFilter(out, "MinFilter", attributes.min_filter);
  AppendFilter(out, "MipFilter", attributes.mip_filter);
  if (attributes.aniso_filter != xenos::AnisoFilter::kUseFetchConst) {
    out.AppendFormat(", AnisoFilter={}",
                     ucode::kAnisoFilterNames[static_cast<u32>(attributes.aniso_filter)]);
  }
  AppendFilter(out, "VolMagFilter", attributes.vol_mag_filter);
  AppendFilter(out, "VolMinFilter", attributes.vol_min_filter);
  if (!attributes.use_computed_lod) out.Append(", UseComputedLOD=false");
  if (attributes.use_register_lod) out.Append(", UseRegisterLOD=true");
  if (attributes.use_register_gradients) out.Append(", UseRegisterGradients=true");
  AppendNonZero(out, "LODBias", attributes.lod_bias);
  AppendNonZero(out, "OffsetX", attributes.offset_x);
  // These comparisons rely on FetchDimension rising with the number of axes. An offset along an
  // axis that the fetch lacks is dropped even when it is not zero.
  if (dimension >= ucode::FetchDimension::k2D) AppendNonZero(out, "OffsetY", attributes.offset_y);
  if (dimension >= ucode::FetchDimension::k3D) AppendNonZero(out, "OffsetZ", attributes.offset_z);
  out.Append('\n');
}

void ParsedAluInstruction::Disassemble(StringBuffer& out) const {
  const char* predicate = GetPredicatePrefix(is_predicated, predicate_condition);
  // The test is for the default encoding, not for IsNop, so a half that has no effect but is
  // encoded differently still appears.
  const bool has_vector = !IsVectorOpDefaultNop();
  const bool has_scalar = !IsScalarOpDefaultNop();
  out.Append("   ");
  if (!has_vector && !has_scalar) out.AppendFormat("{}nop\n", predicate);
  if (has_vector) {
    AppendAluHalf(out, predicate, vector_opcode_name, vector_and_constant_result,
                  {vector_operands, vector_operand_count});
  }
  if (has_scalar) {
    // The vector half has already ended its line, so the scalar half starts a new one with its own
    // indent. Without a vector half, it follows the indent written above.
    if (has_vector) out.Append("              + ");
    AppendAluHalf(out, predicate, scalar_opcode_name, scalar_result,
                  {scalar_operands, scalar_operand_count});
  }
}

}  // namespace qel::graphics
