#pragma once

#include <array>
#include <span>
#include <string_view>

#include "codegen/builders/context.h"
#include "codegen/instructions/instruction_id.h"

namespace qel::codegen {

// How the C++ form of a few instructions is written. Most instructions are one row of text, which
// the function named first completes and appends; instructions that share a shape share the text
// and differ in `x`, `y` and `z`.
struct Emitter {
  std::array<InstructionId, 8> ids;
  void (*write)(BuilderContext&, const Emitter&);
  std::string_view text{};
  std::string_view x{};
  std::string_view y{};
  std::string_view z{};
};

// The text without additions.
void Line(BuilderContext& builder, const Emitter& emitter);
// Followed by the comparison of a record form.
void Integer(BuilderContext& builder, const Emitter& emitter);
// With denormals preserved, as in the guest's scalar unit.
void Scalar(BuilderContext& builder, const Emitter& emitter);
// The same for an instruction that writes a floating-point register.
void Double(BuilderContext& builder, const Emitter& emitter);
// With denormals flushed, as in its vector unit.
void VectorFloat(BuilderContext& builder, const Emitter& emitter);

// Once for each of a vector's lanes: $x is the lane and $y the number of its lowest byte.
template <u32 kCount>
void Lanes(BuilderContext& builder, const Emitter& emitter) {
  for (u32 lane = 0; lane < kCount; ++lane) {
    builder.emit_text(emitter.text, fmt::format_int(lane).c_str(),
                      fmt::format_int(lane * (16 / kCount)).c_str());
  }
}

// One table for each source file of this folder.
extern const std::span<const Emitter> kArithmeticEmitters;
extern const std::span<const Emitter> kLogicalEmitters;
extern const std::span<const Emitter> kRotateEmitters;
extern const std::span<const Emitter> kCompareEmitters;
extern const std::span<const Emitter> kControlFlowEmitters;
extern const std::span<const Emitter> kFloatingPointEmitters;
extern const std::span<const Emitter> kSystemEmitters;
extern const std::span<const Emitter> kRegisterMoveEmitters;
extern const std::span<const Emitter> kMemoryEmitters;
extern const std::span<const Emitter> kVectorMemoryEmitters;
extern const std::span<const Emitter> kVectorArithmeticEmitters;
extern const std::span<const Emitter> kVectorPermuteEmitters;
extern const std::span<const Emitter> kVectorPackEmitters;

}  // namespace qel::codegen
