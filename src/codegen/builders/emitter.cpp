/*
 * Completes a row's text and appends it, with variants that first request a floating-point mode or
 * afterwards add a comparison or note that the register written now holds a double.
 */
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
}

void Double(BuilderContext& builder, const Emitter& emitter) {
  Scalar(builder, emitter);
  builder.floats.SetDouble(builder.operand(0));
}

void VectorFloat(BuilderContext& builder, const Emitter& emitter) {
  builder.set_flush_mode(true);
  Line(builder, emitter);
}

}  // namespace qel::codegen
