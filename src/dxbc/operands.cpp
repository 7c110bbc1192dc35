/*
 * Encodes destinations and sources as operand tokens followed by their extra words. Both Write
 * methods start from TokenOf, add the component selection and finish with WriteIndices, which
 * calls Src::Write again for a register used as an index. ComponentsOf decides how many components
 * a register type has, and that also limits the mask which EffectiveMask reports.
 */
#include "dxbc/operands.h"

#include <qel/bits.h>

namespace qel::graphics::dxbc {

namespace {

ComponentCount ComponentsOf(OperandType type, bool in_declaration) {
  switch (type) {
    case OperandType::kInputPrimitiveID:
    case OperandType::kOutputDepth:
    case OperandType::kOutputCoverageMask:
    case OperandType::kOutputDepthLessEqual:
    case OperandType::kOutputStencilRef:
      return ComponentCount::kOne;
    case OperandType::kInputCoverageMask:
      return in_declaration ? ComponentCount::kOne : ComponentCount::kFour;
    case OperandType::kLabel:
    case OperandType::kNull:
    case OperandType::kStream:
      return ComponentCount::kNone;
    case OperandType::kSampler:
      return in_declaration ? ComponentCount::kFour : ComponentCount::kNone;
    default:
      return ComponentCount::kFour;
  }
}

// TokenOf and WriteIndices both ask this function, so the representation in the token agrees with
// the words that follow. A relative index with offset 0 gets no offset word.
IndexRepresentation RepresentationOf(const Index& index) {
  if (!index.is_relative()) return IndexRepresentation::kImmediate;
  return index.index ? IndexRepresentation::kImmediatePlusRelative : IndexRepresentation::kRelative;
}

OperandToken TokenOf(const OperandAddress& address) {
  OperandToken token{.type = address.type, .index_dimension = address.index_dimension};
  for (u32 i = 0; i < address.index_dimension; ++i) {
    token.index_representations |= u32(RepresentationOf(address.index[i])) << (3 * i);
  }
  return token;
}

void WriteIndices(std::vector<u32>& code, const OperandAddress& address) {
  for (u32 i = 0; i < address.index_dimension; ++i) {
    const Index& index = address.index[i];
    if (RepresentationOf(index) != IndexRepresentation::kRelative) code.push_back(index.index);
    if (index.is_relative()) {
      // A relative_temp of 9 is r2.y. The recursion ends there, because Src::R has an immediate
      // index.
      Src::R(index.relative_temp >> 2).Select(index.relative_temp & 3).Write(code, {});
    }
  }
}

// Literals have no modifier word, so the modifiers are worked into the value. The absolute value
// comes first, which gives -|x| when both are set: the integer -5 becomes 5, then -5 again. Floats
// only have their sign bit changed.
u32 FoldModifiers(const Src& source, u32 value, bool is_integer) {
  constexpr u32 kSignBit = 0x80000000;
  if (source.absolute && (value & kSignBit)) value = is_integer ? 0 - value : value ^ kSignBit;
  if (source.negate) value = is_integer ? 0 - value : value ^ kSignBit;
  return value;
}

}  // namespace

u32 Dest::EffectiveMask() const {
  const ComponentCount count = ComponentsOf(type, false);
  if (count == ComponentCount::kFour) return write_mask;
  return count == ComponentCount::kOne ? 1 : 0;
}

void Dest::Write(std::vector<u32>& code, bool in_declaration) const {
  OperandToken token = TokenOf(*this);
  token.component_count = ComponentsOf(type, in_declaration);
  if (token.component_count == ComponentCount::kFour) {
    token.components = write_mask;
    // An empty mask is encoded as an operand without components, the form that atomics use.
    if (!write_mask) token.component_count = ComponentCount::kNone;
  }
  code.push_back(std::bit_cast<u32>(token));
  WriteIndices(code, *this);
}

void Src::Write(std::vector<u32>& code, const Usage& usage) const {
  const bool is_vector = usage.force_vector || std::popcount(usage.mask) > 1;
  u32 lowest_read = 0;
  bit_scan_forward(usage.mask, &lowest_read);

  const bool is_immediate = type == OperandType::kImmediate32;
  const ComponentCount count =
      is_immediate ? ComponentCount::kOne : ComponentsOf(type, usage.in_declaration);
  OperandToken token = TokenOf(*this);
  token.component_count = count;
  if (is_vector && count != ComponentCount::kNone) {
    token.component_count = ComponentCount::kFour;
    token.selection = ComponentSelection::kSwizzle;
    if (is_immediate) token.components = kXYZW;
    for (u32 i = 0; i < 4 && count == ComponentCount::kFour; ++i) {
      // Positions that are not read repeat the lowest one that is. Mask 0b0110 on kXYZW gives
      // yyzy, or 0x65. A register with one component skips this loop and keeps 0, which is xxxx.
      token.components |= ComponentAt(usage.mask >> i & 1 ? i : lowest_read) << (2 * i);
    }
  } else if (count == ComponentCount::kFour) {
    token.selection = ComponentSelection::kSelectOne;
    token.components = ComponentAt(lowest_read);
  }
  token.is_extended = !is_immediate && (absolute || negate);
  code.push_back(std::bit_cast<u32>(token));

  if (is_immediate) {
    const auto value_at = [&](u32 position) {
      return FoldModifiers(*this, immediate[ComponentAt(position)], usage.is_integer);
    };
    if (!is_vector) code.push_back(value_at(lowest_read));
    // The swizzle is applied to the values themselves, so the token has the identity. LU(1, 2, 3,
    // 4) with mask 0b0101 is written as 1, 0, 3, 0.
    for (u32 i = 0; i < 4 && is_vector; ++i) code.push_back(usage.mask >> i & 1 ? value_at(i) : 0);
    return;
  }
  if (token.is_extended) {
    code.push_back(std::bit_cast<u32>(ModifierToken{ModifierToken::kType, negate, absolute}));
  }
  WriteIndices(code, *this);
}

}  // namespace qel::graphics::dxbc
