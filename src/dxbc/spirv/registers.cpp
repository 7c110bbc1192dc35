/*
 * Gives instructions access to their operands: Load turns a source into a packed vector and Store
 * writes one back. Registers are kept as four uints, so a value is cast to its type after reading
 * and back to uint before writing. Temporaries become function variables within the limits set by
 * DeclareTemps and DeclareIndexableTemp, which must come first. Fixed indices are checked during
 * translation, while relative ones into vertices, constant buffers and indexable temporaries get
 * guards in the emitted code.
 */
#include "dxbc/spirv/registers.h"

#include <bit>

#include "dxbc/malformed_shader.h"

namespace qel::graphics::dxbc::spirv {

namespace {

constexpr u32 kMaxTemps = 4096;
constexpr u32 kSignBit = 0x80000000;

struct Components {
  // Collects the selected components for the positions in `mask`, closing the gaps. Mask 0b1010
  // with the swizzle xxyz takes positions 1 and 3 and leaves {0, 2}.
  Components(const Src& source, u32 mask) {
    for (u32 i = 0; i < 4; ++i) {
      if (mask >> i & 1) values[count++] = source.ComponentAt(i);
    }
  }
  std::span<u32> span() { return {values, count}; }

  u32 values[4];
  u32 count = 0;
};

// The absolute value comes first, so both modifiers together give -|x|. For kBits the sign bit is
// cleared or flipped with integer operations, which leave the other 31 bits alone even for a NaN
// or a denormal.
Value ApplyModifiers(Value value, const Src& source, DataType type) {
  if (source.absolute) {
    value = type == DataType::kBits
                ? value & value.UInt(~kSignBit)
                : Call(type == DataType::kFloat ? GLSLstd450FAbs : GLSLstd450SAbs, {value});
  }
  if (source.negate) {
    value = type == DataType::kBits
                ? value ^ value.UInt(kSignBit)
                : Unary(type == DataType::kFloat ? spv::OpFNegate : spv::OpSNegate, value.scalar,
                        value);
  }
  return value;
}

// The index at `position` of an operand that must have `index_count` indices. It is not relative.
u32 RegisterNumber(const OperandAddress& operand, u32 index_count, u32 position) {
  // For x5[r0.x], which has two indices, position 0 yields 5; asking for position 1 would throw,
  // since that index is relative.
  if (operand.index_dimension != index_count || operand.index[position].is_relative()) {
    throw MalformedShader("an operand of type {} has invalid indices", u32(operand.type));
  }
  return operand.index[position].index;
}

}  // namespace

Value ApplySwizzle(Value value, const Src& source, u32 mask) {
  return value.Shuffle(Components(source, mask).span());
}

void Registers::DeclareTemps(u32 count) {
  if (count > kMaxTemps) throw MalformedShader("{} temporary registers are declared", count);
  temps_.resize(count);
}

// Two extra elements catch relative indices that are out of range: one that stays zero, for reads,
// and one that is never read, for writes.
void Registers::DeclareIndexableTemp(u32 index, u32 size) {
  // The bound on the size also keeps `size + 2` from wrapping.
  if (index >= kMaxTemps || size > kMaxTemps || indexable_temps_.contains(index)) {
    throw MalformedShader("the declaration of x{} is repeated or too large", index);
  }
  const Id type = builder_.ArrayType(builder_.Type(Scalar::kUInt, 4), size + 2);
  indexable_temps_[index] = {size, builder_.Variable(spv::StorageClassFunction, type)};
}

Value Registers::Load(const Src& source, u32 mask, DataType type) {
  const Scalar scalar = type == DataType::kFloat ? Scalar::kFloat : Scalar::kUInt;
  if (source.type != OperandType::kImmediate32) {
    return ApplyModifiers(ApplySwizzle(LoadRegister(source), source, mask).As(scalar), source,
                          type);
  }
  Components literal(source, mask);
  // The list starts out holding component numbers and ends up holding the literal's words at those
  // components.
  for (u32& value : literal.span()) value = source.immediate[value];
  return ApplyModifiers(
      {&builder_, builder_.Constant(literal.span(), scalar), scalar, literal.count}, source, type);
}

void Registers::Store(const Dest& dest, Value value, bool saturate) {
  if (dest.type == OperandType::kNull || !dest.write_mask) return;
  // Saturation has to precede the cast, while the value still has its arithmetic type.
  value = (saturate ? Saturate(value) : value).As(Scalar::kUInt);
  if (value.width == 1) value = value.Broadcast(std::popcount(dest.write_mask));
  const Pointer pointer = Destination(dest);
  // A packed value of width 4 implies a full mask, so the register can be overwritten. A narrower
  // value is merged into the old contents, which keeps the unmasked components.
  pointer.Store(value.width == 4 ? value : pointer.Load().Merge(dest.write_mask, value));
}

Descriptors::Descriptor Registers::FindDescriptor(const OperandAddress& operand,
                                                  RegisterClass register_class) {
  const Index& reg = operand.index[1];
  return descriptors_.Find(operand, register_class,
                           reg.is_relative() ? std::optional(RelativeTemp(reg)) : std::nullopt);
}

Value Registers::LoadRegister(const Src& source) {
  switch (source.type) {
    case OperandType::kTemp:
      return Temp(RegisterNumber(source, 1, 0)).Load();
    case OperandType::kIndexableTemp:
      return IndexableTempElement(source, false).Load();
    case OperandType::kInput:
    case OperandType::kInputControlPoint:
      return LoadInput(source);
    case OperandType::kConstantBuffer:
      return LoadConstant(source);
    default:
      return interface_.SpecialInput(source.type);
  }
}

Value Registers::LoadInput(const Src& source) {
  if (source.index_dimension != 2)
    return interface_.Input(RegisterNumber(source, 1, 0), std::nullopt).Load();
  const u32 count = interface_.vertex_count();
  Value vertex = IndexBelow(source.index[0], count, "an input vertex");
  // A relative vertex is clamped at run time: with 3 vertices, index 7 reads vertex 2.
  if (source.index[0].is_relative())
    vertex = Call(GLSLstd450UMin, {vertex, vertex.UInt(count - 1)});
  return interface_.Input(RegisterNumber(source, 2, 1), vertex).Load();
}

Value Registers::LoadConstant(const Src& source) {
  const Descriptors::Descriptor buffer = FindDescriptor(source, RegisterClass::kConstantBuffer);
  const auto load = [&](Value row) {
    return Pointer::Into(builder_, spv::StorageClassUniform,
                         {buffer.pointer, builder_.Constant(0), row.id})
        .Load();
  };
  const u32 size = buffer.declaration.row_count;
  const Value row = IndexBelow(source.index[2], size, "a constant buffer row");
  if (!source.index[2].is_relative()) return load(row);
  // Row 0 is loaded in place of a row that is out of range, and the result is then replaced by
  // zeros. With 4 rows, index 6 loads row 0 and yields 0.
  const Value is_inside = Compare(spv::OpULessThan, row, row.UInt(size));
  const Value constant = load(Select(is_inside, row, row.UInt(0)));
  return Select(is_inside, constant, constant.UInt(0));
}

Pointer Registers::Destination(const Dest& dest) {
  switch (dest.type) {
    case OperandType::kTemp:
      return Temp(RegisterNumber(dest, 1, 0));
    case OperandType::kIndexableTemp:
      return IndexableTempElement(dest, true);
    case OperandType::kOutput:
      return interface_.Output(RegisterNumber(dest, 1, 0));
    default:
      return interface_.SpecialOutput(dest.type);
  }
}

Pointer Registers::Temp(u32 index) {
  if (index >= temps_.size()) throw MalformedShader("r{} is out of range", index);
  Id& temp = temps_[index];
  // An id of 0 marks a temporary without a variable, so a register that is declared but not used
  // costs no variable.
  if (!temp) temp = builder_.Variable(spv::StorageClassFunction, builder_.Type(Scalar::kUInt, 4));
  return {&builder_, temp};
}

Pointer Registers::IndexableTempElement(const OperandAddress& operand, bool is_written) {
  const u32 number = RegisterNumber(operand, 2, 0);
  const auto found = indexable_temps_.find(number);
  if (found == indexable_temps_.end()) throw MalformedShader("x{} is not declared", number);
  const auto [size, variable] = found->second;
  Value index = IndexBelow(operand.index[1], size, "an indexable temporary");
  if (operand.index[1].is_relative()) {
    // With a size of 8, an index of 9 goes to element 8 when read and to element 9 when written,
    // so a stray write does not show up in a later stray read.
    index = Select(Compare(spv::OpULessThan, index, index.UInt(size)), index,
                   index.UInt(size + is_written));
  }
  return Pointer::Into(builder_, spv::StorageClassFunction, {variable, index.id});
}

Value Registers::RelativeTemp(const Index& index) {
  // The register number and the component share one word: 14 is r3.z, since 14 >> 2 is 3 and 14 &
  // 3 is 2.
  return Temp(index.relative_temp >> 2).Load()[index.relative_temp & 3];
}

// Only an immediate index can be checked here; the caller guards a relative one.
Value Registers::IndexBelow(const Index& index, u32 size, const char* what) {
  const Value immediate = Constant(builder_, index.index);
  if (index.is_relative())
    return index.index ? RelativeTemp(index) + immediate : RelativeTemp(index);
  if (index.index >= size)
    throw MalformedShader("index {} of {} is out of range", index.index, what);
  return immediate;
}

}  // namespace qel::graphics::dxbc::spirv
