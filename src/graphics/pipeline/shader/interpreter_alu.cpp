/*
 * Executes one shader ALU instruction, which pairs a four-component vector operation with a scalar
 * one. ExecuteAlu tests the predicate, computes both halves, then writes the results to
 * temporaries or hands them to the export sink. Operands arrive through LoadOperand, which
 * combines register or constant lookup with swizzle and modifiers, while the small helpers fix how
 * zero, NaN and infinity behave. Instructions pass information to later ones through state_, which
 * holds the predicate, the address register and the previous scalar result. Registers are stored
 * only after both halves have read theirs.
 */
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <functional>

#include "graphics/pipeline/shader/interpreter.h"
#include "graphics/register_file.h"

namespace qel::graphics {
namespace {

using namespace ucode;
using Vector = ShaderInterpreter::Vector;

// Unscoped, so that the names convert directly to array indices and swizzle positions.
enum Component { kX, kY, kZ, kW };

// Zero times anything is zero, even times infinity or NaN.
float Multiply(float a, float b) { return a == 0 || b == 0 ? 0 : a * b; }

// NaN selects the second operand.
float Max(float a, float b) { return a >= b ? a : b; }
float Min(float a, float b) { return a < b ? a : b; }

// Rounding down instead of toward zero gives negative inputs a positive fraction: -0.25 - (-1) is
// 0.75.
float Fraction(float a) { return a - std::floor(a); }

// NaN becomes 0.
float Saturate(float a) { return a > 0 ? Min(a, 1) : 0; }

// NaN passes through. The sign survives, so with a magnitude of 0 negative infinity becomes -0.
float ReplaceInfinity(float a, float magnitude) {
  return std::isinf(a) ? std::copysign(magnitude, a) : a;
}

// Clamping first keeps the cast in range. NaN fails the comparison in Max and ends up as -256.
// With a rounding of 0.5, an input of 2.5 gives 3; with 0 it gives 2.
i32 ToAddress(float a, float rounding) {
  return static_cast<i32>(std::floor(Min(Max(a, -256), 255) + rounding));
}

float ApplyModifiers(float a, bool is_absolute_value, bool is_negated) {
  // Flushes denormals to a zero of the same sign. NaN fails the comparison and is kept.
  if (std::abs(a) < FLT_MIN) a = std::copysign(0.0f, a);
  // The absolute value has to precede the negation, so that both flags together give -|a|: 3
  // becomes -3.
  if (is_absolute_value) a = std::abs(a);
  return is_negated ? -a : a;
}

Vector Splat(float a) { return {a, a, a, a}; }

// Calls the function once per component with that component of each operand, so it must take as
// many floats as there are operands. Comparisons return bool, which is stored as 1 or 0.
Vector Map(auto function, const auto&... operands) {
  Vector result;
  for (u32 i = 0; i < 4; ++i) result[i] = function(operands[i]...);
  return result;
}

// Gives 1 in all components if the comparison holds for at least one of them, otherwise 0. For eq,
// {1, 0, 0, 0} against {1, 2, 3, 4} maps to {1, 0, 0, 0}, which differs from zero, so the result
// is all ones.
Vector Any(auto compare, const Vector& a, const Vector& b) {
  return Splat(Map(compare, a, b) != Vector{});
}

// Tests a against zero per component. NaN fails eq, ge and gt, and so selects c.
Vector Select(auto compare, const Vector& a, const Vector& b, const Vector& c) {
  return Map([&](float x, float y, float z) { return compare(x, 0) ? y : z; }, a, b, c);
}

float Dot(const Vector& a, const Vector& b, u32 count) {
  float sum = 0;
  for (u32 i = 0; i < count; ++i) sum += Multiply(a[i], b[i]);
  return sum;
}

// The operand is the direction swizzled as .zzxy. Returns t, s, twice the major axis, and the face.
Vector Cube(const Vector& a) {
  const float x = a[kZ], y = a[kW], z = a[kX];
  // The z axis wins ties, and the negated comparisons let it win against NaN in x or y too. After
  // that y wins a tie with x. Direction (3, 1, 2) has x as its major axis and gives {-1, -2, 6,
  // 0}.
  if (!(std::abs(x) > std::abs(z)) && !(std::abs(y) > std::abs(z))) {
    return z >= 0 ? Vector{-y, x, 2 * z, 4} : Vector{-y, -x, 2 * z, 5};
  }
  if (std::abs(x) > std::abs(y)) return x >= 0 ? Vector{-y, -z, 2 * x, 0} : Vector{-y, z, 2 * x, 1};
  return y >= 0 ? Vector{z, x, 2 * y, 2} : Vector{-z, x, 2 * y, 3};
}

float Max4(const Vector& a) {
  for (auto it = a.begin();; ++it) {
    // Returns the first element not exceeded by a later one. The last element has nothing after it
    // and so always passes, which ends the loop. NaN rules out itself, unless last, and all
    // elements before it: {5, NaN, 1, 2} gives 2.
    if (std::all_of(it + 1, a.end(), [&](float later) { return *it >= later; })) return *it;
  }
}

void Store(Vector& destination, const Vector& value, u32 mask) {
  for (u32 i = 0; i < 4; ++i) {
    if (mask & (1 << i)) destination[i] = value[i];
  }
}

}  // namespace

void ShaderInterpreter::ExecuteAlu(const AluInstruction& op) {
  // A skipped instruction also leaves the previous scalar result as it was.
  if (op.is_predicated && !PredicateMatches(op.predicate_condition)) return;

  Vector vector{};
  // An empty write mask alone is no reason to skip the operation, since some, such as kMaxA, also
  // write state_.
  if (op.vector_write_mask || GetAluVectorOpcodeInfo(op.vector_opcode).changed_state) {
    vector = ExecuteVectorOperation(op);
  }
  if (op.vector_clamp) vector = Map(Saturate, vector);
  // Runs even with an empty write mask, because the result becomes the previous scalar for later
  // instructions. The unclamped value is kept there; the clamp affects only the stored copy.
  state_.previous_scalar = ExecuteScalarOperation(op);
  const Vector scalar =
      Splat(op.scalar_clamp ? Saturate(state_.previous_scalar) : state_.previous_scalar);

  if (!op.is_export) {
    Store(GetTemp(op.vector_destination, op.is_vector_destination_relative), vector,
          op.vector_write_mask);
    // Stored second, so the scalar wins where both halves write the same component of one
    // register.
    Store(GetTemp(op.scalar_destination, op.is_scalar_destination_relative), scalar,
          op.scalar_write_mask);
  } else if (export_sink_) {
    // Starts at zero, so that components named only by the zeros mask go out as 0. The ones are
    // stored last and replace whatever either half put there.
    Vector values{};
    Store(values, vector, op.vector_write_mask);
    Store(values, scalar, op.scalar_write_mask);
    Store(values, Splat(1), op.export_ones_mask());
    export_sink_->Export(static_cast<ExportRegister>(op.vector_destination), values.data(),
                         op.vector_write_mask | op.scalar_write_mask | op.export_zeros_mask());
  }
}

Vector ShaderInterpreter::ExecuteVectorOperation(const AluInstruction& op) {
  Vector operands[3]{};
  const u32 operand_count = GetAluVectorOpcodeInfo(op.vector_opcode).operand_count();
  // Operand numbers start at 1.
  for (u32 i = 0; i < operand_count; ++i) operands[i] = LoadOperand(op, i + 1);
  const auto& [a, b, c] = operands;

  // Keeps a nesting counter in which 0 means active. The predicate comes from w and the returned
  // counter from x. With kSetpEqPush, a = 0 and b = 0 stay at 0, a = 0 and b = 5 give 1, and a = 2
  // gives 3. kSetpPop counts back down.
  const auto push_predicate = [&](auto compare) {
    state_.predicate = a[kW] == 0 && compare(b[kW], 0);
    return Splat(a[kX] == 0 && compare(b[kX], 0) ? 0 : a[kX] + 1);
  };
  constexpr std::equal_to<float> eq;
  constexpr std::not_equal_to<float> ne;
  constexpr std::greater<float> gt;
  constexpr std::greater_equal<float> ge;

  using enum AluVectorOpcode;
  // clang-format off
  switch (op.vector_opcode) {
    case kAdd:        return Map(std::plus(), a, b);
    case kMul:        return Map(Multiply, a, b);
    case kMax:        return Map(Max, a, b);
    case kMin:        return Map(Min, a, b);
    case kSeq:        return Map(eq, a, b);
    case kSgt:        return Map(gt, a, b);
    case kSge:        return Map(ge, a, b);
    case kSne:        return Map(ne, a, b);
    case kFrc:        return Map(Fraction, a);
    // The C functions have no overloads, so they can be passed as a deduced argument, which
    // std::trunc and std::floor cannot.
    case kTrunc:      return Map(truncf, a);
    case kFloor:      return Map(floorf, a);
    case kMad:        return Map(std::plus(), Map(Multiply, a, b), c);
    case kCndEq:      return Select(eq, a, b, c);
    case kCndGe:      return Select(ge, a, b, c);
    case kCndGt:      return Select(gt, a, b, c);
    case kDp4:        return Splat(Dot(a, b, 4));
    case kDp3:        return Splat(Dot(a, b, 3));
    case kDp2Add:     return Splat(Dot(a, b, 2) + c[kX]);
    case kCube:       return Cube(a);
    case kMax4:       return Splat(Max4(a));
    case kSetpEqPush: return push_predicate(eq);
    case kSetpNePush: return push_predicate(ne);
    case kSetpGtPush: return push_predicate(gt);
    case kSetpGePush: return push_predicate(ge);
    case kKillEq:     return Any(eq, a, b);
    case kKillGt:     return Any(gt, a, b);
    case kKillGe:     return Any(ge, a, b);
    case kKillNe:     return Any(ne, a, b);
    case kDst:        return {1, Multiply(a[kY], b[kY]), a[kZ], b[kW]};
    case kMaxA:
      // The address comes from w alone; the ordinary maximum is still returned.
      state_.address_register = ToAddress(a[kW], 0.5f);
      return Map(Max, a, b);
  }
  // clang-format on
  return {};
}

float ShaderInterpreter::ExecuteScalarOperation(const AluInstruction& op) {
  float a = 0, b = 0;
  const u32 operand_count = GetAluScalarOpcodeInfo(op.scalar_opcode).operand_count;
  if (operand_count == 1) {
    // One operand field supplies both inputs, a from its w position and b from x, after swizzling.
    const Vector operand = LoadOperand(op, 3);
    a = operand[kW];
    b = operand[kX];
  } else if (operand_count == 2) {
    // The constant and the temporary share one swizzle, one negation and one absolute value flag.
    // Both are loaded raw, so the modifiers are applied here.
    const auto load = [&](const Vector& source, u32 position) {
      return ApplyModifiers(source[GetAluSwizzleComponent(op.swizzle_3, position)],
                            op.absolute_constants, op.negate_3);
    };
    a = load(LoadFloatConstant(op, 3), kW);
    b = load(temps_[op.scalar_temp_register()], kX);
  }
  // Still the result of the preceding instruction, since ExecuteAlu overwrites it only after this
  // method returns.
  const float previous = state_.previous_scalar;
  const auto set_predicate = [&](bool predicate, float result) {
    state_.predicate = predicate;
    return result;
  };

  using enum AluScalarOpcode;
  // clang-format off
  switch (op.scalar_opcode) {
    case kAdds: case kAddsc0: case kAddsc1: return a + b;
    case kMuls: case kMulsc0: case kMulsc1: return Multiply(a, b);
    case kSubs: case kSubsc0: case kSubsc1: return a - b;
    case kSeqs: case kKillsEq:              return a == 0;
    case kSgts: case kKillsGt:              return a > 0;
    case kSges: case kKillsGe:              return a >= 0;
    case kSnes: case kKillsNe:              return a != 0;
    case kKillsOne:   return a == 1;
    case kAddsPrev:   return a + previous;
    case kMulsPrev:   return Multiply(a, previous);
    case kSubsPrev:   return a - previous;
    case kMaxs:       return Max(a, b);
    case kMins:       return Min(a, b);
    case kFrcs:       return Fraction(a);
    case kTruncs:     return std::trunc(a);
    case kFloors:     return std::floor(a);
    case kExp:        return std::exp2(a);
    case kLog:        return std::log2(a);
    // Only zero is replaced. kMulsPrev2 recognizes -FLT_MAX and passes it on.
    case kLogc:       return a == 0 ? -FLT_MAX : std::log2(a);
    case kRcp:        return 1 / a;
    // The sign is kept: 1 / -0 becomes -FLT_MAX here and -0 in kRcpf.
    case kRcpc:       return ReplaceInfinity(1 / a, FLT_MAX);
    case kRcpf:       return ReplaceInfinity(1 / a, 0);
    case kRsq:        return 1 / std::sqrt(a);
    case kRsqc:       return ReplaceInfinity(1 / std::sqrt(a), FLT_MAX);
    case kRsqf:       return ReplaceInfinity(1 / std::sqrt(a), 0);
    case kSqrt:       return std::sqrt(a);
    case kSin:        return std::sin(a);
    case kCos:        return std::cos(a);
    case kSetpEq:     return set_predicate(a == 0, a != 0);
    case kSetpNe:     return set_predicate(a != 0, a == 0);
    case kSetpGt:     return set_predicate(a > 0, a <= 0);
    // NaN is not less than 0, so it sets the predicate here, while kSges returns 0 for it.
    case kSetpGe:     return set_predicate(!(a < 0), a < 0);
    // Swaps 0 and 1, the innermost level of the counter. A higher counter belongs to an outer
    // level and is kept, with the predicate false.
    case kSetpInv:    return set_predicate(a == 1, a == 1 ? 0 : a == 0 ? 1 : a);
    // A counter of 3 becomes 2 with the predicate false; 1 becomes 0 with the predicate true.
    case kSetpPop:    return set_predicate(a - 1 <= 0, a - 1 > 0 ? a - 1 : 0);
    // FLT_MAX - 1 rounds back to FLT_MAX, so neither kSetpPop nor kSetpInv makes the predicate
    // true again.
    case kSetpClr:    return set_predicate(false, FLT_MAX);
    case kSetpRstr:   return set_predicate(a == 0, a == 0 ? 0 : a);
    case kRetainPrev: break;
    case kMulsPrev2:
      if (previous == -FLT_MAX || !std::isfinite(previous) || !std::isfinite(b) || b <= 0) {
        return -FLT_MAX;
      }
      return Multiply(a, previous);
    case kMaxAs:
    case kMaxAsf:
      // kMaxAs rounds to the nearest integer and kMaxAsf rounds down: 2.5 gives 3 or 2.
      state_.address_register = ToAddress(a, op.scalar_opcode == kMaxAs ? 0.5f : 0);
      return Max(a, b);
  }
  // clang-format on
  return previous;
}

Vector ShaderInterpreter::LoadOperand(const AluInstruction& op, u32 number) {
  const AluInstruction::Operand operand = op.operand(number);
  const AluTempOperand temp{operand.register_byte};
  const Vector source =
      operand.is_temp ? GetTemp(temp.index, temp.is_relative) : LoadFloatConstant(op, number);
  // Each temporary carries its own flag, whereas the constants of an instruction share one.
  const bool is_absolute_value = operand.is_temp ? temp.is_absolute_value : op.absolute_constants;
  Vector result;
  for (u32 i = 0; i < 4; ++i) {
    result[i] = ApplyModifiers(source[GetAluSwizzleComponent(operand.swizzle, i)],
                               is_absolute_value, operand.is_negated);
  }
  return result;
}

Vector ShaderInterpreter::LoadFloatConstant(const AluInstruction& op, u32 number) const {
  // A negative index wraps to one beyond the window.
  u32 index = op.operand(number).register_byte;
  if (op.IsConstantRelative(number)) {
    // A negative offset wraps in unsigned arithmetic: 3 plus -5 becomes 0xFFFFFFFE.
    index += op.relative_constants_use_a0 ? state_.address_register : GetLoopIndex();
  }
  const reg::SQ_VS_CONST window = register_file_.GetConstantWindow(shader_type_);
  // An index equal to window.size is still accepted. The first test also keeps a wrapped index out
  // of the sum in the second. Constants out of range read as zero.
  if (index > window.size || window.base + index >= xenos::kFloatConstantCount) return {};
  // Each constant takes four registers, so constant 5 of the window starts 20 registers after its
  // base.
  return register_file_.Get<Vector>(reg::kSHADER_CONSTANT_000_X + 4 * (window.base + index));
}

}  // namespace qel::graphics
