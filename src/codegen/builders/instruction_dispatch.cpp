/*
 * Turns one decoded guest instruction into C++ text by finding the emitter row for its id and
 * calling that row's write function. The first lookup flattens the rows of every emitter span into
 * one vector indexed by id, and later lookups only index it. An id may be swapped for another
 * before the lookup, depending on an operand.
 */
#include "codegen/builders/instruction_dispatch.h"

#include <qel/logging.h>

#include <vector>

#include "codegen/builders/emitter.h"
#include "codegen/log.h"

namespace qel::codegen {
namespace {

// The emitter of each instruction id, or null.
std::vector<const Emitter*> MakeEmitterTable() {
  std::vector<const Emitter*> table;
  for (std::span<const Emitter> emitters :
       {kArithmeticEmitters, kLogicalEmitters, kRotateEmitters, kCompareEmitters,
        kControlFlowEmitters, kFloatingPointEmitters, kSystemEmitters, kRegisterMoveEmitters,
        kMemoryEmitters, kVectorMemoryEmitters, kVectorArithmeticEmitters, kVectorPermuteEmitters,
        kVectorPackEmitters}) {
    for (const Emitter& emitter : emitters) {
      for (InstructionId id : emitter.ids) {
        const auto index = static_cast<std::size_t>(id);
        if (id == InstructionId::kNone) break;  // The rest of the row's ids.
        // Ids skipped by the growth stay null, which reads as having no emitter.
        if (index >= table.size()) table.resize(index + 1);
        // A later row with the same id replaces an earlier one. The table points at the rows
        // themselves, so they must outlive it.
        table[index] = &emitter;
      }
    }
  }
  return table;
}

const Emitter* FindEmitter(InstructionId id) {
  // Initialised once even when several threads arrive together, and only read afterwards.
  static const std::vector<const Emitter*> table = MakeEmitterTable();
  const auto index = static_cast<std::size_t>(id);
  return index < table.size() ? table[index] : nullptr;
}

// The unpacks of bytes unpack halfwords instead when their third operand is 96.
InstructionId Unfold(InstructionId id, const BuilderContext& builder) {
  using enum InstructionId;
  // Read for each instruction, not just the unpacks.
  const bool takes_halfwords = builder.operand(2) == 96;
  if (id == kVupkhsb128 && takes_halfwords) return kVupkhsh128;
  if (id == kVupklsb128 && takes_halfwords) return kVupklsh128;
  return id;
}

}  // namespace

bool DispatchInstruction(InstructionId id, BuilderContext& builder) {
  if (const Emitter* emitter = FindEmitter(Unfold(id, builder))) {
    emitter->write(builder, *emitter);
    return true;
  }
  const char* mnemonic = builder.insn.opcode->name;
  QEL_LOG_WARN(log::codegen, "Unimplemented: {} at 0x{:08X}", mnemonic, builder.address);
  builder.emit_line("\t// UNIMPLEMENTED: {}", mnemonic);
  builder.emit_line("\tQEL_UNIMPLEMENTED(0x{:X}, \"{}\");", builder.address, mnemonic);
  return true;
}

}  // namespace qel::codegen
