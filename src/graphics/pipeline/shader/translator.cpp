/*
 * Drives one translation from the decoded control flow down to single fetch and ALU instructions.
 * TranslateAnalyzedShader clears what the last translation left, settles the register count, shows
 * the whole program to the concrete translator and then goes through it by index. The bound of the
 * control flow, the labels and the memexport masks all come from the analysis, which must
 * therefore have run. cf_index_, previous_full_fetch_ and errors_ carry state between the steps.
 */
#include "graphics/pipeline/shader/translator.h"

#include <qel/logging.h>

#include <algorithm>
#include <utility>

namespace qel::graphics {
namespace {

using namespace ucode;

// Turns the out parameter of a parser into a return value, so a record can go straight to its
// hook.
template <typename Record>
Record Parse(void (*parse)(ControlFlowInstruction, u32, Record&), ControlFlowInstruction cf,
             u32 cf_index) {
  Record record;
  parse(cf, cf_index, record);
  return record;
}

// Gives the bit of the eM register that a result writes: storage index 2 gives 4. Another target
// or an empty write mask gives 0.
u8 GetExportDataWritten(const InstructionResult& result) {
  const bool writes =
      result.storage_target == InstructionStorageTarget::kExportData && result.write_mask;
  return writes ? 1u << result.storage_index : 0;
}

}  // namespace

bool ShaderTranslator::TranslateAnalyzedShader(Shader::Translation& translation) {
  const Shader& shader = translation.shader();
  if (!shader.analyzed()) {
    QEL_LOG_ERROR(log::gpu, "AnalyzeUcode must be done on the shader before translation");
    return false;
  }
  // Set before Reset, because an override of Reset may already ask for the current shader.
  translation_ = &translation;
  Reset();
  register_count_ = shader.temp_register_count();
  // The larger count wins: if r9 is the highest register named directly, the count is 10, and a
  // modification count of 32 raises it to 32.
  if (shader.temps_dynamically_addressed()) {
    register_count_ = std::max(register_count_, GetModificationRegisterCount());
  }
  StartTranslation();

  std::vector<ControlFlowInstruction> program(2 * shader.cf_pair_count());
  for (u32 i = 0; i < program.size(); ++i) {
    program[i] = ReadControlFlowInstruction(shader.ucode_dwords(), i);
  }
  ProcessControlFlowInstructionList(program);
  for (u32 i = 0; i < program.size(); ++i) {
    // Must precede the hooks, since cf_index() and GetPendingExports read it.
    cf_index_ = i;
    // The label comes before the begin hook, so a jump here also runs whatever that hook emits.
    if (shader.cf_labels().contains(i)) ProcessLabel(i);
    ProcessControlFlowInstructionBegin(i);
    TranslateControlFlowInstruction(program[i]);
    ProcessControlFlowInstructionEnd(i);
  }

  // Validity depends on the errors taken here, and the exchange leaves errors_ empty.
  translation.errors_ = std::exchange(errors_, {});
  translation.translated_binary_ = CompleteTranslation();
  translation.is_translated_ = true;
  translation.is_valid_ = std::ranges::none_of(translation.errors_, &Shader::Error::is_fatal);
  // Runs last, so an override finds the binary and the validity already set.
  PostTranslation();
  return translation.is_valid_;
}

void ShaderTranslator::Reset() {
  errors_.clear();
  // Otherwise a mini fetch could be completed from a full fetch of the previous shader.
  previous_full_fetch_ = {};
}

void ShaderTranslator::EmitTranslationError(const char* message, bool is_fatal) {
  errors_.push_back({is_fatal, message});
  QEL_LOG_ERROR(log::gpu, "Shader translation {}error: {}", is_fatal ? "fatal " : "", message);
}

void ShaderTranslator::TranslateControlFlowInstruction(ControlFlowInstruction cf) {
  switch (cf.opcode) {
    case ControlFlowOpcode::kNop:
      return ProcessControlFlowNopInstruction(cf_index_);
    case ControlFlowOpcode::kLoopStart:
      return ProcessLoopStartInstruction(Parse(ParseControlFlowLoopStart, cf, cf_index_));
    case ControlFlowOpcode::kLoopEnd:
      return ProcessLoopEndInstruction(Parse(ParseControlFlowLoopEnd, cf, cf_index_));
    case ControlFlowOpcode::kCondCall:
      return ProcessCallInstruction(Parse(ParseControlFlowCondCall, cf, cf_index_));
    case ControlFlowOpcode::kReturn:
      return ProcessReturnInstruction(Parse(ParseControlFlowReturn, cf, cf_index_));
    case ControlFlowOpcode::kCondJump:
      return ProcessJumpInstruction(Parse(ParseControlFlowCondJump, cf, cf_index_));
    case ControlFlowOpcode::kAlloc: {
      ParsedAllocInstruction alloc;
      ParseControlFlowAlloc(cf, cf_index_, is_vertex_shader(), alloc);
      // The mask holds writes that can reach this alloc from earlier instructions.
      return ProcessAllocInstruction(alloc, GetPendingExports());
    }
    case ControlFlowOpcode::kMarkVertexFetchDone:
      return;
    default:
      return TranslateExec(Parse(ParseControlFlowAnyExec, cf, cf_index_));
  }
}

void ShaderTranslator::TranslateExec(const ParsedExecInstruction& exec) {
  ProcessExecInstructionBegin(exec);
  const std::vector<u32>& microcode = current_shader().ucode_dwords();
  // Starts with the writes that reach this exec and grows after each ALU instruction, so a hook
  // sees the writes before its own. If the mask is 1 on entry and the first instruction writes
  // eM2, that instruction gets 1 and the next gets 5.
  u8 pending_exports = GetPendingExports();
  for (u32 i = 0; i < exec.instruction_count; ++i) {
    const u32 address = exec.instruction_address + i;
    if (address >= microcode.size() / 3) {
      EmitTranslationError(
          fmt::format("Instruction {} is beyond the end of the microcode", address).c_str());
      // Leaves only the loop, so the end hook still pairs with the begin hook.
      break;
    }
    const InstructionWords words = ReadInstruction(microcode, address);
    if (IsFetchInSequence(exec.sequence, i)) {
      TranslateFetch(words);
      continue;
    }
    ParsedAluInstruction alu;
    ParseAluInstruction(words, current_shader().type(), alu);
    ProcessAluInstruction(alu, pending_exports);
    pending_exports |= GetExportDataWritten(alu.vector_and_constant_result) |
                       GetExportDataWritten(alu.scalar_result);
  }
  ProcessExecInstructionEnd(exec);
}

void ShaderTranslator::TranslateFetch(const InstructionWords& words) {
  if (GetFetchOpcode(words) != FetchOpcode::kVertexFetch) {
    ParsedTextureFetchInstruction fetch;
    ParseTextureFetchInstruction(words, fetch);
    return ProcessTextureFetchInstruction(fetch);
  }
  ParsedVertexFetchInstruction fetch;
  // Stored even if the slot is rejected below, so that later mini fetches decode as they did in
  // the analysis.
  if (ParseVertexFetchInstruction(words, previous_full_fetch_, fetch)) previous_full_fetch_ = words;
  if (fetch.operands[1].storage_index >= xenos::kVertexFetchConstantCount) {
    return EmitTranslationError("Vertex fetch from a fetch constant slot that does not exist");
  }
  ProcessVertexFetchInstruction(fetch);
}

u8 ShaderTranslator::GetPendingExports() const {
  const auto& masks = current_shader().memexport_masks_by_cf();
  // An empty list means that the shader writes no export data.
  return cf_index_ < masks.size() ? masks[cf_index_].written_before : 0;
}

}  // namespace qel::graphics
