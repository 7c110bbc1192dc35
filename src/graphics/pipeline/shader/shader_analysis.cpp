/*
 * Decodes shader microcode ahead of translation, writes a disassembly of it and records which
 * registers, constants, bindings and exports it uses. AnalyzeUcode first finds where the control
 * flow ends and which instructions are jump targets, then visits the control-flow instructions in
 * order, going down from execs to their fetch and ALU instructions, whose results and operands
 * feed shared gather methods. Memexport writes are spread along the control flow only after that
 * pass, because this needs the complete masks. The findings collect in members of Shader, while
 * AnalysisState holds what the pass itself needs. The translator refuses a shader that is not
 * marked as analyzed.
 */
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/path.h>

#include <algorithm>

#include "graphics/flags.h"
#include "graphics/pipeline/shader/shader.h"

namespace qel::graphics {
namespace {

using namespace ucode;

template <typename Word, std::size_t kCount>
void SetBit(std::array<Word, kCount>& bitmap, u32 index) {
  // With 64-bit words, index 70 sets bit 6 of word 1. Word{1} gives the shift the width of the
  // word, as a plain int could not be shifted that far. The index must be below kCount times the
  // word size in bits.
  constexpr u32 kWordBits = sizeof(Word) * 8;
  bitmap[index / kWordBits] |= Word{1} << (index % kWordBits);
}

// Decodes a control-flow instruction and appends its line.
template <typename Record>
Record ParseAndDisassemble(void (*parse)(ControlFlowInstruction, u32, Record&),
                           ControlFlowInstruction cf, u32 cf_index, string::StringBuffer& text) {
  Record record;
  parse(cf, cf_index, record);
  record.Disassemble(text);
  return record;
}

}  // namespace

// Lives for one AnalyzeUcode pass and goes by reference through the gather methods, so it carries
// over from one exec to the next.
struct Shader::AnalysisState {
  string::StringBuffer& text;
  // The last full vertex fetch, which the parser needs to complete a mini fetch that follows it,
  // even in a later exec.
  InstructionWords previous_full_fetch{};
  // The next free binding index. The size of texture_bindings_ cannot serve for this, since that
  // list has an entry per instruction and several may share an index.
  u32 texture_binding_count = 0;
  bool has_calls = false;
};

// A second call returns at once and leaves `text` as it was. The counters and masks below only
// grow, so running the pass twice would count the float constants twice.
void Shader::AnalyzeUcode(string::StringBuffer& text) {
  if (analyzed_) return;
  // Comes first because the loop below needs the final cf_pair_count_ and the complete set of
  // labels.
  FindControlFlowBoundAndLabels();

  text.Reset();
  AnalysisState state{text};
  // A pair holds two instructions, so index 5 is printed as 2.1.
  for (u32 cf_index = 0; cf_index < 2 * cf_pair_count_; ++cf_index) {
    if (cf_labels_.contains(cf_index)) text.AppendFormat("                label L{}\n", cf_index);
    text.AppendFormat("/* {:4d}.{} */ ", cf_index / 2, cf_index % 2);
    GatherControlFlowInformation(cf_index, state);
  }
  disassembly_text_ = text.to_string();
  // Warns once per shader, however many calls it has.
  if (state.has_calls) {
    QEL_LOG_WARN(log::gpu,
                 "Shader {:016X} calls a subroutine. It is translated without the call, so what it "
                 "draws may be wrong",
                 ucode_hash_);
  }

  // Must come before the count, so that a shader with dynamic addressing is counted as using every
  // float constant.
  if (float_constants_dynamically_addressed_) float_constants_used_.fill(~u64{0});
  for (u64 word : float_constants_used_) float_constant_count_ += std::popcount(word);

  // The list is empty unless an instruction wrote export data. Propagation changes written_before
  // but not written_inside, so the masks taken as sources here do not depend on the order of the
  // loop.
  for (u32 cf_index = 0; cf_index < memexport_masks_by_cf_.size(); ++cf_index) {
    // A subroutine may write any of the registers.
    const bool is_call =
        ReadControlFlowInstruction(ucode_dwords_, cf_index).opcode == ControlFlowOpcode::kCondCall;
    PropagateMemExportWrites(cf_index, is_call ? memexport_eM_written_
                                               : memexport_masks_by_cf_[cf_index].written_inside);
  }

  // Set before the dump, so a dump that fails with a filesystem error is logged and the shader can
  // still be translated.
  analyzed_ = true;
  const std::string dump_folder = cvar::CopyString(FLAGS_dump_shaders_storage_);
  if (dump_folder.empty() || ucode_dwords_.empty()) return;
  try {
    DumpUcode(to_path(dump_folder));
  } catch (const std::filesystem::filesystem_error& error) {
    QEL_LOG_ERROR(log::gpu, "Cannot dump shaders to '{}': {}", dump_folder, error.code().message());
  }
}

// Nothing marks the end of the control flow but the lowest address that an exec names. An exec
// without instructions may name address 0, or another that lies before its own end.
void Shader::FindControlFlowBoundAndLabels() {
  // A pair takes three dwords, as does a fetch or ALU instruction, so both share one address unit.
  // With 30 dwords the bound starts at 10; an exec in pair 0 that names address 4 cuts it to 4,
  // leaving control-flow indices 0 to 7.
  cf_pair_count_ = static_cast<u32>(ucode_dwords_.size() / 3);
  for (u32 pair = 0; pair < cf_pair_count_; ++pair) {
    for (u32 cf_index : {2 * pair, 2 * pair + 1}) {
      const ControlFlowInstruction cf = ReadControlFlowInstruction(ucode_dwords_, cf_index);
      if (IsExec(cf.opcode) && cf.exec.address > pair)
        cf_pair_count_ = std::min<u32>(cf_pair_count_, cf.exec.address);
      // Targets are not checked against the bound. One at or past the end stays in the set but
      // matches no index in the loops that look labels up.
      if (HasTarget(cf.opcode)) cf_labels_.insert(u32{cf.target_address});
    }
  }
}

void Shader::GatherControlFlowInformation(u32 cf_index, AnalysisState& state) {
  const ControlFlowInstruction cf = ReadControlFlowInstruction(ucode_dwords_, cf_index);
  // The record type follows from the parser passed in. Alloc cannot go this way, because its
  // parser also takes the shader type.
  const auto parse = [&](auto parser) {
    return ParseAndDisassemble(parser, cf, cf_index, state.text);
  };
  // Conditions of other kinds read no bool constant and leave the bitmap alone.
  const auto gather_condition = [&](const auto& record) {
    if (record.condition_kind == ConditionKind::kBoolConstant) {
      SetBit(bool_constants_used_, record.bool_constant_index);
    }
  };
  switch (cf.opcode) {
    case ControlFlowOpcode::kNop:
      state.text.Append("      cnop\n");
      break;
    case ControlFlowOpcode::kLoopStart:
      loop_constants_used_ |= 1u << parse(ParseControlFlowLoopStart).loop_constant_index;
      break;
    case ControlFlowOpcode::kLoopEnd:
      loop_constants_used_ |= 1u << parse(ParseControlFlowLoopEnd).loop_constant_index;
      break;
    case ControlFlowOpcode::kCondCall:
      state.has_calls = true;
      gather_condition(parse(ParseControlFlowCondCall));
      break;
    case ControlFlowOpcode::kReturn:
      parse(ParseControlFlowReturn);
      break;
    case ControlFlowOpcode::kCondJump:
      gather_condition(parse(ParseControlFlowCondJump));
      break;
    case ControlFlowOpcode::kAlloc: {
      ParsedAllocInstruction alloc;
      ParseControlFlowAlloc(cf, cf_index, type_ == xenos::ShaderType::kVertex, alloc);
      alloc.Disassemble(state.text);
      break;
    }
    case ControlFlowOpcode::kMarkVertexFetchDone:
      break;
    // Opcodes not listed above are handled as execs, which may also carry a bool constant
    // condition.
    default: {
      const ParsedExecInstruction exec = parse(ParseControlFlowAnyExec);
      gather_condition(exec);
      GatherExecInformation(exec, state);
    }
  }
}

void Shader::GatherExecInformation(const ParsedExecInstruction& exec, AnalysisState& state) {
  for (u32 i = 0; i < exec.instruction_count; ++i) {
    // Counted in instructions of three dwords, hence the division in the bound check. The rest of
    // the exec is dropped at the first address out of range, as the translator does.
    const u32 address = exec.instruction_address + i;
    // The translator reports this as a fatal error.
    if (address >= ucode_dwords_.size() / 3) return;
    state.text.AppendFormat("/* {:4d}   */ ", address);
    if (IsSerializedInSequence(exec.sequence, i)) {
      state.text.Append("         serialize\n             ");
    }
    const InstructionWords words = ReadInstruction(ucode_dwords_, address);
    // The sequence bits tell fetch from ALU; the instruction words alone are not asked. Only for a
    // fetch does the opcode then separate vertex from texture.
    if (!IsFetchInSequence(exec.sequence, i)) {
      GatherAluInstructionInformation(words, exec.cf_index, state);
    } else if (GetFetchOpcode(words) == FetchOpcode::kVertexFetch) {
      GatherVertexFetchInformation(words, exec.cf_index, state);
    } else {
      GatherTextureFetchInformation(words, exec.cf_index, state);
    }
  }
}

void Shader::GatherVertexFetchInformation(const InstructionWords& words, u32 cf_index,
                                          AnalysisState& state) {
  ParsedVertexFetchInstruction fetch;
  // Only a full fetch replaces the stored words, so several mini fetches in a row build on the
  // same full one. This happens before the slot check, in the same order as in the translator, so
  // both decode later mini fetches alike.
  if (ParseVertexFetchInstruction(words, state.previous_full_fetch, fetch)) {
    state.previous_full_fetch = words;
  }
  fetch.Disassemble(state.text);
  const u32 slot = fetch.operands[1].storage_index;
  // The translator reports this as a fatal error.
  if (slot >= xenos::kVertexFetchConstantCount) return;

  GatherInstructionResultInformation(fetch.result, cf_index);
  // A mini fetch inherits its operands from the full fetch before it, where they were already
  // gathered.
  if (!fetch.is_mini_fetch) {
    for (const InstructionOperand& operand : fetch.operands) GatherOperandInformation(operand);
  }
  // A fetch whose result is unused needs no attribute, though its operands were still recorded
  // above.
  if (!fetch.result.GetUsedResultComponents()) return;
  // There is one binding per slot, with its stride taken from the first fetch. Fetches from slots
  // 3, 1 and 3 give binding 0 with two attributes and binding 1 with one.
  const auto binding = std::ranges::find(vertex_bindings_, slot, &VertexBinding::fetch_constant);
  if (binding != vertex_bindings_.end()) {
    binding->attributes.push_back(fetch);
  } else {
    vertex_bindings_.push_back(
        {static_cast<u32>(vertex_bindings_.size()), slot, fetch.attributes.stride, {fetch}});
  }
}

void Shader::GatherTextureFetchInformation(const InstructionWords& words, u32 cf_index,
                                           AnalysisState& state) {
  ParsedTextureFetchInstruction fetch;
  ParseTextureFetchInstruction(words, fetch);
  fetch.Disassemble(state.text);
  GatherInstructionResultInformation(fetch.result, cf_index);
  for (u32 i = 0; i < fetch.operand_count; ++i) GatherOperandInformation(fetch.operands[i]);
  if (fetch.result.GetUsedResultComponents()) texture_fetch_results_used_ = true;

  // Relies on the order of FetchOpcode: kSetLod and the values after it get no binding.
  if (fetch.opcode >= FetchOpcode::kSetLod) return;
  const u32 fetch_constant = fetch.operands[1].storage_index;
  const auto earlier =
      std::ranges::find(texture_bindings_, fetch_constant, &TextureBinding::fetch_constant);
  // Unlike vertex bindings, each instruction gets its own entry, and entries for one fetch
  // constant share an index. Constants 5, 2 and 5 give three entries with indices 0, 1 and 0.
  const u32 binding_index =
      earlier != texture_bindings_.end() ? earlier->binding_index : state.texture_binding_count++;
  texture_bindings_.push_back({binding_index, fetch_constant, fetch});
}

void Shader::GatherAluInstructionInformation(const InstructionWords& words, u32 cf_index,
                                             AnalysisState& state) {
  ParsedAluInstruction alu;
  ParseAluInstruction(words, type_, alu);
  alu.Disassemble(state.text);
  // One instruction carries both a vector and a scalar operation, and either of them may kill the
  // pixel.
  const u32 changed_state = GetAluVectorOpcodeInfo(alu.vector_opcode).changed_state |
                            GetAluScalarOpcodeInfo(alu.scalar_opcode).changed_state;
  if (changed_state & kKillsPixel) kills_pixels_ = true;
  GatherInstructionResultInformation(alu.vector_and_constant_result, cf_index);
  GatherInstructionResultInformation(alu.scalar_result, cf_index);
  for (u32 i = 0; i < alu.vector_operand_count; ++i) {
    GatherOperandInformation(alu.vector_operands[i]);
  }
  for (u32 i = 0; i < alu.scalar_operand_count; ++i) {
    GatherOperandInformation(alu.scalar_operands[i]);
  }

  if (alu.vector_and_constant_result.storage_target != InstructionStorageTarget::kExportAddress) {
    return;
  }
  // A negative value means that no stream constant was found. The error is logged and analysis
  // goes on without an entry for this export.
  if (const i32 stream_constant = alu.GetMemExportStreamConstant(); stream_constant >= 0) {
    memexport_stream_constants_.insert(stream_constant);
  } else {
    QEL_LOG_ERROR(log::gpu,
                  "ShaderTranslator::GatherAluInstructionInformation: Couldn't extract memexport "
                  "stream constant index");
  }
}

void Shader::GatherInstructionResultInformation(const InstructionResult& result, u32 cf_index) {
  // A result that writes nothing must not raise the register count or mark an output.
  const u32 written = result.GetWrittenMask();
  if (!written) return;
  switch (result.storage_target) {
    case InstructionStorageTarget::kRegister:
      GatherRegisterInformation(result.storage_index, result.addressing_mode);
      break;
    case InstructionStorageTarget::kInterpolator:
      interpolators_written_ |= 1u << result.storage_index;
      break;
    case InstructionStorageTarget::kPointSizeEdgeFlagKillVertex:
      // Collects the written components, not a storage index as the neighbouring cases do.
      point_outputs_written_ |= written;
      break;
    case InstructionStorageTarget::kExportData:
      memexport_eM_written_ |= 1u << result.storage_index;
      // The first export sizes the list; cf_pair_count_ is fixed by then, so later calls change
      // nothing. A shader without exports keeps it empty, which the translator takes as nothing
      // pending.
      memexport_masks_by_cf_.resize(2 * cf_pair_count_);
      memexport_masks_by_cf_[cf_index].written_inside |= 1u << result.storage_index;
      break;
    case InstructionStorageTarget::kColor:
      color_targets_written_ |= 1u << result.storage_index;
      break;
    case InstructionStorageTarget::kDepth:
      writes_depth_ = true;
      break;
    default:
      break;
  }
}

void Shader::GatherOperandInformation(const InstructionOperand& operand) {
  switch (operand.storage_source) {
    case InstructionStorageSource::kRegister:
      GatherRegisterInformation(operand.storage_index, operand.addressing_mode);
      break;
    case InstructionStorageSource::kFloatConstant:
      if (operand.addressing_mode == InstructionStorageAddressingMode::kAbsolute) {
        SetBit(float_constants_used_, operand.storage_index);
      } else {
        // The constant is known only at run time, so no single bit can stand for it.
        float_constants_dynamically_addressed_ = true;
      }
      break;
    case InstructionStorageSource::kVertexFetchConstant:
      SetBit(vertex_fetch_constants_used_, operand.storage_index);
      break;
    // Texture constants are recorded through texture_bindings_ by GatherTextureFetchInformation.
    case InstructionStorageSource::kTextureFetchConstant:
      break;
  }
}

void Shader::GatherRegisterInformation(u32 index, InstructionStorageAddressingMode mode) {
  if (mode == InstructionStorageAddressingMode::kAbsolute) {
    // An index becomes a count: a shader whose highest register is r7 needs 8. Dynamic access has
    // no known highest index, so the translator settles the count for that case.
    temp_register_count_ = std::max(temp_register_count_, index + 1);
  } else {
    temps_dynamically_addressed_ = true;
  }
}

// Marks every instruction that the writes of one instruction can reach without passing an alloc,
// which starts a new export.
void Shader::PropagateMemExportWrites(u32 source_cf_index, u8 mask) {
  // An instruction is expanded only when it gains a bit, so backward jumps cannot keep the walk
  // going. If instruction 3 writes eM0, 4 is a plain exec and 5 an alloc, then 4 and 5 get mask 1
  // and the walk ends at 5.
  std::vector<u32> stack;
  const auto push_successors = [&](u32 cf_index) {
    const ControlFlowInstruction cf = ReadControlFlowInstruction(ucode_dwords_, cf_index);
    // An ending exec other than kExecEnd counts both as an end of the shader and as running on to
    // the next instruction.
    if (IsEndingExec(cf.opcode)) memexport_eM_at_end_ |= mask;
    if (HasTarget(cf.opcode)) stack.push_back(cf.target_address);
    // An alloc is itself marked as reached, since it must know what is pending, but passes nothing
    // on. A conditional jump continues both at its target and at the next instruction.
    const bool stops = cf.opcode == ControlFlowOpcode::kExecEnd ||
                       cf.opcode == ControlFlowOpcode::kReturn ||
                       cf.opcode == ControlFlowOpcode::kAlloc ||
                       (cf.opcode == ControlFlowOpcode::kCondJump && cf.branch.is_unconditional);
    if (!stops) stack.push_back(cf_index + 1);
  };
  const auto adds_writes = [&](u32 cf_index) {
    return (mask & ~memexport_masks_by_cf_[cf_index].written_before) != 0;
  };

  if (adds_writes(source_cf_index)) push_successors(source_cf_index);
  while (!stack.empty()) {
    const u32 cf_index = stack.back();
    stack.pop_back();
    // Running or jumping past the last instruction counts as reaching the end of the shader.
    if (cf_index >= memexport_masks_by_cf_.size()) {
      memexport_eM_at_end_ |= mask;
    } else if (cf_index != source_cf_index && adds_writes(cf_index)) {
      memexport_masks_by_cf_[cf_index].written_before |= mask;
      push_successors(cf_index);
    }
  }
}

}  // namespace qel::graphics
