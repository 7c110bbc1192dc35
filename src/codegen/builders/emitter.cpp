#include "codegen/builders/emitter.h"

namespace qel::codegen {

void Line(BuilderContext& builder, const Emitter& emitter) {
  builder.emit_text(emitter.text, emitter.x, emitter.y, emitter.z);
}

void Integer(BuilderContext& builder, const Emitter& emitter) {
  Line(builder, emitter);
  builder.emit_record_form();
}

void Scalar(BuilderContext& builder, const Emitter& emitter) {
  builder.set_flush_mode(false);
  Line(builder, emitter);
  builder.loaded_singles &= ~(u32{1} << builder.operand(0));  // It may be the destination.
}

void VectorFloat(BuilderContext& builder, const Emitter& emitter) {
  builder.set_flush_mode(true);
  Line(builder, emitter);
}

}  // namespace qel::codegen
