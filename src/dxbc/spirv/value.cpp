/*
 * Builds SPIR-V expressions: each operation emits one or more instructions through the Builder, or
 * reuses its operand when nothing has to change, and returns a Value with the result's id, scalar
 * type and width. The operators and helpers mostly take the result type from their first operand
 * and do not check the others, so callers must make types and widths agree, usually with As. A
 * Pointer carries the same type information for loads and stores.
 */
#include "dxbc/spirv/value.h"

#include <algorithm>
#include <bit>

namespace qel::graphics::dxbc::spirv {

namespace {

Value Emit(Builder* builder, spv::Op op, Scalar scalar, u32 width, std::span<const u32> operands) {
  return {builder, builder->Emit(op, builder->Type(scalar, width), operands), scalar, width};
}

// Repeats the same 32 bits in each component. The width can be at most 4.
Value Splat(Builder* builder, Scalar scalar, u32 width, u32 bits) {
  const u32 components[] = {bits, bits, bits, bits};
  return {builder, builder->Constant({components, width}, scalar), scalar, width};
}

Value Arithmetic(spv::Op float_op, spv::Op integer_op, Value a, Value b) {
  if (a.scalar != Scalar::kFloat) return Binary(integer_op, a, b);
  const Value result = Binary(float_op, a, b);
  // NoContraction keeps a driver from fusing a multiply and an add, which would round once instead
  // of twice and change the result.
  a.builder->Decorate(result.id, spv::DecorationNoContraction);
  return result;
}

}  // namespace

// Reinterprets the bits and does not convert: the float 1 becomes 0x3F800000. OpBitcast does not
// accept booleans, so those need Select.
Value Value::As(Scalar other) const {
  return other == scalar ? *this : Unary(spv::OpBitcast, other, *this);
}

Value Value::UInt(u32 value) const { return Splat(builder, Scalar::kUInt, width, value); }

Value Value::Float(float value) const {
  return Splat(builder, Scalar::kFloat, width, std::bit_cast<u32>(value));
}

Value Value::operator[](u32 component) const {
  // SPIR-V has no vectors of one component, so a scalar is returned as it is for any index.
  return width == 1 ? *this
                    : Emit(builder, spv::OpCompositeExtract, scalar, 1, Words{id, component});
}

Value Value::Shuffle(std::span<const u32> components) const {
  const u32 count = u32(components.size());
  if (count == 1) return (*this)[components[0]];
  if (width == 1) return Broadcast(count);
  // OpVectorShuffle takes two vectors. Passing the same one twice leaves the indices below the
  // width valid.
  u32 operands[6] = {id, id};
  bool is_identity = count == width;
  for (u32 i = 0; i < count; ++i) {
    operands[2 + i] = components[i];
    is_identity &= components[i] == i;
  }
  return is_identity ? *this
                     : Emit(builder, spv::OpVectorShuffle, scalar, count, {operands, 2 + count});
}

// Packs the chosen components in order, so 0b1010 gives a vector of y and w. The mask needs at
// least one bit.
Value Value::Masked(u32 mask) const {
  u32 components[4];
  u32 count = 0;
  for (u32 i = 0; i < 4; ++i) {
    if (mask >> i & 1) components[count++] = i;
  }
  return Shuffle({components, count});
}

// Replaces the masked components of a four-component value with those of `packed`, in order. The
// mask must have as many bits as `packed` has components, and both must have the same scalar type.
Value Value::Merge(u32 mask, Value packed) const {
  if (packed.width == 1) {
    return Emit(builder, spv::OpCompositeInsert, scalar, 4,
                Words{packed.id, id, u32(std::countr_zero(mask))});
  }
  u32 operands[6] = {id, packed.id};
  // Indices from 4 on select from `packed`. The mask 0b0110 gives 0, 4, 5, 3: x and w stay, y and
  // z are replaced.
  for (u32 i = 0, next = 4; i < 4; ++i) operands[2 + i] = mask >> i & 1 ? next++ : i;
  return Emit(builder, spv::OpVectorShuffle, scalar, 4, operands);
}

Value Value::Broadcast(u32 count) const {
  const Value copies[] = {*this, *this, *this, *this};
  return Compose({copies, count});
}

// The first word is the variable and the rest are ids of indices. The scalar and width must
// describe what the indices reach.
Pointer Pointer::Into(Builder& builder, spv::StorageClass storage, Words variable_and_indices,
                      Scalar scalar, u32 width) {
  const Id type = builder.PointerType(storage, builder.Type(scalar, width));
  return {&builder, builder.Emit(spv::OpAccessChain, type, variable_and_indices), scalar, width};
}

Value Pointer::Load() const { return Emit(builder, spv::OpLoad, scalar, width, Words{id}); }

// The value is cast to the pointer's scalar type, so raw register bits can go to a float variable.
// The width is not adapted.
void Pointer::Store(Value value) const { builder->Do(spv::OpStore, {id, value.As(scalar).id}); }

Value Constant(Builder& builder, u32 value) { return Splat(&builder, Scalar::kUInt, 1, value); }

// Parts may be vectors, such as xyz and a zero. There must be at least one, with a total width of
// at most 4.
Value Compose(std::span<const Value> parts) {
  if (parts.size() == 1) return parts[0];
  Id ids[4];
  u32 width = 0;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    ids[i] = parts[i].id;
    width += parts[i].width;
  }
  return Emit(parts[0].builder, spv::OpCompositeConstruct, parts[0].scalar, width,
              {ids, parts.size()});
}

Value Unary(spv::Op op, Scalar result, Value a) {
  return Emit(a.builder, op, result, a.width, Words{a.id});
}

Value Binary(spv::Op op, Value a, Value b) {
  return Emit(a.builder, op, a.scalar, a.width, Words{a.id, b.id});
}

Value Compare(spv::Op op, Value a, Value b) {
  return Emit(a.builder, op, Scalar::kBool, a.width, Words{a.id, b.id});
}

Value Select(Value condition, Value if_true, Value if_false) {
  return Emit(condition.builder, spv::OpSelect, if_true.scalar, if_true.width,
              Words{condition.id, if_true.id, if_false.id});
}

Value Call(GLSLstd450 function, std::initializer_list<Value> arguments) {
  return Call(function, arguments.begin()->scalar, arguments.begin()->width, arguments);
}

Value Call(GLSLstd450 function, Scalar result, u32 width, std::initializer_list<Value> arguments) {
  Builder* const builder = arguments.begin()->builder;
  // Two words name the instruction set and the function, which leaves room for three arguments.
  u32 operands[5] = {builder->glsl_instructions(), function};
  std::ranges::transform(arguments, operands + 2, &Value::id);
  return Emit(builder, spv::OpExtInst, result, width, {operands, 2 + arguments.size()});
}

Value Saturate(Value value) {
  // NClamp, unlike FClamp, defines the result for NaN: it becomes the lower bound, 0.
  return Call(GLSLstd450NClamp, {value.As(Scalar::kFloat), value.Float(0), value.Float(1)});
}

Value operator+(Value a, Value b) { return Arithmetic(spv::OpFAdd, spv::OpIAdd, a, b); }
Value operator-(Value a, Value b) { return Arithmetic(spv::OpFSub, spv::OpISub, a, b); }
Value operator*(Value a, Value b) { return Arithmetic(spv::OpFMul, spv::OpIMul, a, b); }

}  // namespace qel::graphics::dxbc::spirv
