/*
 * Turns the operands and results of guest instructions into DXBC sources and moves. On the source
 * side, the storage, addressing mode, swizzle and modifiers become one Src, and an operand that
 * cannot be resolved stays zero. On the destination side, the guest target is mapped to a
 * register, temporary or output, and the components taken from the value and the constant ones are
 * written by separate moves. Some stores also set bits at run time that the memory export and the
 * pixel epilogue test later.
 */
#include "graphics/pipeline/shader/dxbc/guest_operands.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "graphics/pipeline/shader/dxbc/rov.h"

namespace qel::graphics::dxbc {
namespace {

using AddressingMode = InstructionStorageAddressingMode;

// The register component that the operand reads at a position. Its last one repeats.
u32 GetComponent(const InstructionOperand& operand, u32 position) {
  return std::to_underlying(operand.components[std::min(position, operand.component_count - 1)]);
}

Index GetIndex(const TranslationContext& c, u32 index, AddressingMode mode) {
  switch (mode) {
    case AddressingMode::kAddressRegisterRelative:
      return c.address_register.AsIndex(index);
    case AddressingMode::kLoopRelative:
      return c.loop_index_stack.x().AsIndex(index);
    default:
      return index;
  }
}

// The buffer holds only the constants that the shader uses, which is all of them when it indexes.
std::optional<u32> FindPackedFloatConstant(const Shader& shader, u32 index) {
  const std::array<u64, 4>& used = shader.float_constants_used();
  // The position is the number of used constants below this one. With 0, 5 and 70 in use, constant
  // 70 is bit 6 of word 1: nothing is set below it there and two bits are set in word 0, so it is
  // at position 2.
  const u64 bit = u64{1} << (index % 64);
  if (index / 64 >= used.size() || !(used[index / 64] & bit)) return std::nullopt;
  u32 position = std::popcount(used[index / 64] & (bit - 1));
  for (u32 word = 0; word < index / 64; ++word) position += std::popcount(used[word]);
  return position;
}

// None when nothing is to be stored. Also records at run time that an export has happened.
std::optional<Dest> PrepareDestination(TranslationContext& c, const InstructionResult& result,
                                       bool can_store_memexport_address) {
  const u32 index = result.storage_index;
  const auto set_bit = [&](TempComponent mask, u32 bit) { c.a.OpOr(mask, mask, Src::LU(bit)); };
  switch (result.storage_target) {
    case InstructionStorageTarget::kRegister:
      if (!c.shader.temps_dynamically_addressed()) return Dest::R(index);
      return Dest::X(0, GetIndex(c, index, result.addressing_mode));
    case InstructionStorageTarget::kInterpolator:
      if (const std::optional<u32> reg = c.FindInterpolatorRegister(index)) return Dest::O(*reg);
      return std::nullopt;
    case InstructionStorageTarget::kPosition:
      return c.position_temp;
    case InstructionStorageTarget::kPointSizeEdgeFlagKillVertex:
      return c.point_size_temp;
    case InstructionStorageTarget::kExportAddress:
      if (!can_store_memexport_address || !c.exports_memory()) return std::nullopt;
      return c.memexport_address_temp;
    case InstructionStorageTarget::kExportData:
      // StoreElements in the memory export tests this bit, so that an element skipped by the
      // executed branch is not stored.
      set_bit(c.memexport_state_temp.y(), 1u << index);
      return c.memexport_data_temps[index];
    case InstructionStorageTarget::kColor:
      if (c.uses_rov()) set_bit(RovParams(c).state, kRovColorWritten << index);
      return c.color_output_temps[index];
    case InstructionStorageTarget::kDepth:
      return c.depth_temp;
    default:
      return std::nullopt;
  }
}

// Comparing the bits as integers sends negative sizes to the minimum and NaN to the maximum.
void ClampPointSize(TranslationContext& c) {
  const TempComponent size = c.point_size_temp.x();
  c.a.OpIMax(size, c.resources.SystemScalar(&SystemConstants::point_vertex_diameter_min), size);
  c.a.OpIMin(size, c.resources.SystemScalar(&SystemConstants::point_vertex_diameter_max), size);
}

}  // namespace

GuestOperand::GuestOperand(TranslationContext& c, const InstructionOperand& operand,
                           u32 used_components)
    : Src(kZero) {
  // Without a used component there is none whose swizzle the unused positions could repeat.
  if (used_components == 0) return;

  u32 guest_swizzle = 0;
  u32 read_mask = 0;
  for (u32 i = 0; i < 4; ++i) {
    // An unused position repeats the first used one, so that it adds nothing to the read mask. If
    // only z is used and it reads w, the swizzle is wwww (0xFF) and the read mask is 0b1000.
    const u32 position = used_components >> i & 1 ? i : std::countr_zero(used_components);
    const u32 component = GetComponent(operand, position);
    guest_swizzle |= component << (2 * i);
    read_mask |= 1u << component;
  }

  // An assignment through the base replaces the whole Src, including its modifiers, so those are
  // set last.
  Src& source = *this;
  if (operand.storage_source == InstructionStorageSource::kFloatConstant) {
    const std::optional<u32> packed = FindPackedFloatConstant(c.shader, operand.storage_index);
    if (!packed) return;
    source = c.resources.FloatConstant(GetIndex(c, *packed, operand.addressing_mode));
  } else if (operand.storage_source != InstructionStorageSource::kRegister) {
    return;
  } else if (c.shader.temps_dynamically_addressed()) {
    // Once any register is indexed, all are in the array x0, so even an operand with a fixed index
    // is copied from there.
    copy_.emplace(c);
    c.a.OpMov(copy_->Mask(read_mask),
              Src::X(0, GetIndex(c, operand.storage_index, operand.addressing_mode)));
    source = *copy_;
  } else {
    source = Src::R(operand.storage_index);
  }
  swizzle = guest_swizzle;
  absolute = operand.is_absolute_value;
  negate = operand.is_negated;
}

void StoreGuestResult(TranslationContext& c, const InstructionResult& result, const Src& value,
                      bool can_store_memexport_address) {
  const u32 written = result.GetWrittenMask();
  // This must come before PrepareDestination, which may emit code that marks the target as
  // written.
  if (written == 0) return;
  const std::optional<Dest> dest = PrepareDestination(c, result, can_store_memexport_address);
  if (!dest) return;

  u32 value_mask = 0;
  u32 value_swizzle = 0;
  ForEachBit(written, [&](u32 i) {
    // Sources above kW are constants. For (x, 1, z) with mask 0b0111, the value mask is 0b0101 and
    // y is left to the constant move.
    if (result.components[i] > SwizzleSource::kW) return;
    value_mask |= 1u << i;
    value_swizzle |= std::to_underlying(result.components[i]) << (2 * i);
  });
  if (value_mask != 0) {
    // Depth is clamped to [0, 1] even if the instruction does not ask for it. The constants are 0
    // or 1 and need no clamp.
    const bool saturate =
        result.is_clamped || result.storage_target == InstructionStorageTarget::kDepth;
    c.a.OpMov(dest->Mask(value_mask), value.Swizzled(value_swizzle), saturate);
  }
  if (const u32 constant_mask = written & ~value_mask) {
    c.a.OpMov(dest->Mask(constant_mask), PerComponent([&](u32 i) {
                return result.components[i] == SwizzleSource::k1 ? 1.0f : 0.0f;
              }));
  }

  // The clamp works in place, so it has to follow both moves: x may have come from either.
  if (result.storage_target == InstructionStorageTarget::kPointSizeEdgeFlagKillVertex &&
      (written & 0b0001)) {
    ClampPointSize(c);
  }
}

// The mask is by operand position, not by register component: r1.xyzw and r1.xxzw give 0b1101. Any
// difference in storage, addressing or modifiers gives 0, even if the values could happen to
// match.
u32 IdenticalComponentsMask(const InstructionOperand& a, const InstructionOperand& b) {
  if (a.storage_source != b.storage_source || a.storage_index != b.storage_index ||
      a.addressing_mode != b.addressing_mode || a.is_negated != b.is_negated ||
      a.is_absolute_value != b.is_absolute_value) {
    return 0;
  }
  u32 mask = 0;
  for (u32 i = 0; i < 4; ++i) {
    if (GetComponent(a, i) == GetComponent(b, i)) mask |= 1u << i;
  }
  return mask;
}

}  // namespace qel::graphics::dxbc
