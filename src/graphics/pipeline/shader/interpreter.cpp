/*
 * Steps through a guest shader's control flow on the CPU. Execute passes each control-flow
 * instruction to ExecuteControlFlow, which returns the index of the next one; execs run their ALU
 * and fetch instructions in between. Calls and loops keep fixed-size stacks in state_, which is
 * reset for each run, while the temporaries persist. Set the shader and the input temporaries
 * before calling Execute.
 */
#include "graphics/pipeline/shader/interpreter.h"

#include <algorithm>

#include "graphics/register_file.h"

namespace qel::graphics {
namespace {

using namespace ucode;

// A control-flow index beyond any program.
constexpr u32 kEnd = ~u32{0};

}  // namespace

void ShaderInterpreter::Execute() {
  state_ = {};
  // Three dwords hold two control-flow instructions, so 12 dwords allow indices 0 to 7. kEnd fails
  // this test for any program.
  for (u32 cf_index = 0; cf_index / 2 < microcode_.size() / 3;) {
    cf_index = ExecuteControlFlow(ReadControlFlowInstruction(microcode_, cf_index), cf_index + 1);
  }
}

u32 ShaderInterpreter::ExecuteControlFlow(ControlFlowInstruction cf, u32 next) {
  using enum ControlFlowOpcode;
  switch (cf.opcode) {
    case kExec:
    case kExecEnd:
      return ExecuteExec(cf, next);
    case kCondExec:
    case kCondExecEnd:
    case kCondExecPredClean:
    case kCondExecPredCleanEnd:
      return BoolConstantMatches(cf) ? ExecuteExec(cf, next) : next;
    case kCondExecPred:
    case kCondExecPredEnd:
      return PredicateMatches(cf.condition) ? ExecuteExec(cf, next) : next;
    case kLoopStart:
      return ExecuteLoopStart(cf, next);
    case kLoopEnd:
      return ExecuteLoopEnd(cf, next);
    case kCondCall:
      // A call beyond the nesting limit is skipped, and a return without a call simply continues.
      if (state_.call_depth == kMaxNesting || !IsBranchTaken(cf)) return next;
      state_.return_addresses[state_.call_depth++] = next;
      return cf.target_address;
    case kReturn:
      return state_.call_depth ? state_.return_addresses[--state_.call_depth] : next;
    case kCondJump:
      return IsBranchTaken(cf) ? cf.target_address : next;
    case kAlloc:
      if (export_sink_) export_sink_->AllocExport(cf.alloc.type, cf.alloc.size);
      return next;
    case kNop:
    case kMarkVertexFetchDone:
      break;
  }
  return next;
}

u32 ShaderInterpreter::ExecuteExec(ControlFlowInstruction cf, u32 next) {
  for (u32 i = 0; i < cf.exec.count; ++i) {
    const u32 address = cf.exec.address + i;
    // Addresses count instructions of three dwords.
    if (address >= microcode_.size() / 3) return kEnd;
    const InstructionWords words = ReadInstruction(microcode_, address);
    if (IsFetchInSequence(cf.exec.sequence, i)) {
      ExecuteFetch(words);
    } else {
      ExecuteAlu(std::bit_cast<AluInstruction>(words));
    }
  }
  // A conditional ending exec whose condition fails never gets here, so the program goes on after
  // it.
  return IsEndingExec(cf.opcode) ? kEnd : next;
}

u32 ShaderInterpreter::ExecuteLoopStart(ControlFlowInstruction cf, u32 next) {
  // Skips the loop when no slot is free. Depth grows only on entry, so the skipping paths need no
  // matching pop.
  if (state_.loop_depth == kMaxNesting) return cf.target_address;
  Loop& loop = state_.loops[state_.loop_depth];
  loop.constant.value = register_file_[reg::kSHADER_CONSTANT_LOOP_00 + cf.loop.constant];
  // A repeating loop carries on from the count left in this slot by the last loop at the same
  // depth.
  if (!cf.loop.is_repeat) loop.iteration = 0;
  if (loop.iteration >= loop.constant.count) return cf.target_address;
  ++state_.loop_depth;
  return next;
}

u32 ShaderInterpreter::ExecuteLoopEnd(ControlFlowInstruction cf, u32 next) {
  if (state_.loop_depth == 0) return next;
  Loop& loop = state_.loops[state_.loop_depth - 1];
  const bool breaks = cf.loop.is_predicated_break && PredicateMatches(cf.condition);
  // The iteration advances even on a break. With a count of 3, the body runs for iterations 0, 1
  // and 2. Jumping back keeps the loop's slot, so the target must lie after the loop start, which
  // would take another one.
  if (++loop.iteration < loop.constant.count && !breaks) return cf.target_address;
  --state_.loop_depth;
  return next;
}

bool ShaderInterpreter::IsBranchTaken(ControlFlowInstruction cf) const {
  if (cf.branch.is_unconditional) return true;
  return cf.branch.is_predicated ? PredicateMatches(cf.condition) : BoolConstantMatches(cf);
}

bool ShaderInterpreter::BoolConstantMatches(ControlFlowInstruction cf) const {
  // Constant 37 is bit 5 of the second word.
  const u32 word = register_file_[reg::kSHADER_CONSTANT_BOOL_000_031 + cf.bool_constant / 32];
  return ((word >> (cf.bool_constant % 32)) & 1) == cf.condition;
}

// Uses the innermost loop: start 4, step 2 and iteration 3 give 10.
i32 ShaderInterpreter::GetLoopIndex() const {
  if (state_.loop_depth == 0) return 0;
  const Loop& loop = state_.loops[state_.loop_depth - 1];
  return std::clamp<i32>(
      loop.constant.start + loop.constant.step * static_cast<i32>(loop.iteration), -256, 256);
}

ShaderInterpreter::Vector& ShaderInterpreter::GetTemp(u32 index, bool is_loop_relative) {
  // The remainder keeps the index inside the array, even when a negative loop index makes the
  // unsigned sum wrap.
  return temps_[(index + (is_loop_relative ? GetLoopIndex() : 0)) % temps_.size()];
}

}  // namespace qel::graphics
