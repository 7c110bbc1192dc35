/*
 * Decodes one instruction from a stream of 32-bit words. The constructor settles the length and
 * cuts rest_ down to the words after the head. From then on each read goes through ReadWord, which
 * takes one word off the front of rest_, so operands must be requested in the order in which they
 * are encoded. ReadDest and ReadSrc share ReadAddress for the register indices.
 */
#include "dxbc/instruction_reader.h"

#include <bit>

#include "dxbc/malformed_shader.h"

namespace qel::graphics::dxbc {

InstructionReader::InstructionReader(std::span<const u32> tokens)
    : token_(tokens[0]), rest_(tokens.subspan(1)) {
  const auto token = std::bit_cast<OpcodeToken>(token_);
  const bool is_custom_data = token.opcode == Opcode::kCustomData;
  // Custom data has its length in the second word, and that length counts both words of the head:
  // 6 leaves four words in rest_.
  length_ = is_custom_data ? ReadWord() : token.length;
  const std::size_t head = is_custom_data ? 2 : 1;
  // A length below the head would wrap around in the subtraction that follows, and one beyond the
  // span would make first() overrun it.
  if (length_ < head || length_ > tokens.size())
    throw MalformedShader("the instruction is cut short");
  rest_ = rest_.first(length_ - head);
  if (token.is_extended && !is_custom_data) {
    texel_offsets_ = std::bit_cast<SampleControlsToken>(ReadWord());
    if (texel_offsets_.type != SampleControlsToken::kType || texel_offsets_.is_extended) {
      throw MalformedShader("unknown extended opcode token");
    }
  }
}

u32 InstructionReader::ReadWord() {
  if (rest_.empty()) throw MalformedShader("the instruction is cut short");
  const u32 word = rest_[0];
  rest_ = rest_.subspan(1);
  return word;
}

Dest InstructionReader::ReadDest() {
  const auto token = std::bit_cast<OperandToken>(ReadWord());
  Dest dest;
  if (token.component_count == ComponentCount::kFour) dest.write_mask = token.components & 0b1111;
  if (token.component_count == ComponentCount::kOne) dest.write_mask = 1;
  if (token.is_extended || token.selection != ComponentSelection::kMask) {
    throw MalformedShader("a destination has a swizzle or a modifier");
  }
  ReadAddress(token, dest);
  return dest;
}

Src InstructionReader::ReadSrc() {
  const auto token = std::bit_cast<OperandToken>(ReadWord());
  Src source;
  const bool is_vector = token.component_count == ComponentCount::kFour;
  if (!is_vector) {
    source.swizzle = Src::kXXXX;
  } else if (token.selection == ComponentSelection::kSwizzle) {
    source.swizzle = token.components;
  } else if (token.selection == ComponentSelection::kSelectOne) {
    // Select works on the identity swizzle that a new Src has, so component 2 becomes 0xAA.
    source = source.Select(token.components & 3);
  }
  // The modifier word stands between the operand token and the indices, so it must be taken before
  // ReadAddress.
  if (token.is_extended) {
    const auto modifiers = std::bit_cast<ModifierToken>(ReadWord());
    if (modifiers.type != ModifierToken::kType || modifiers.is_extended) {
      throw MalformedShader("unknown extended operand token");
    }
    source.absolute = modifiers.absolute;
    source.negate = modifiers.negate;
  }
  ReadAddress(token, source);
  if (source.type == OperandType::kImmediate32) {
    // A scalar literal fills only immediate[0], which kXXXX then repeats in each position.
    for (u32& value : std::span(source.immediate).first(is_vector ? 4 : 1)) value = ReadWord();
  }
  return source;
}

void InstructionReader::ReadAddress(OperandToken token, OperandAddress& address) {
  address.type = token.type;
  address.index_dimension = token.index_dimension;
  for (u32 i = 0; i < address.index_dimension; ++i) {
    Index& index = address.index[i];
    // Each index has three bits here; those of index 1 are bits 3 to 5.
    switch (IndexRepresentation(token.index_representations >> (3 * i) & 7)) {
      case IndexRepresentation::kImmediate:
        index.index = ReadWord();
        break;
      case IndexRepresentation::kImmediatePlusRelative:
        index.index = ReadWord();
        // The offset word comes before the register that is added to it.
        [[fallthrough]];
      case IndexRepresentation::kRelative:
        index.relative_temp = ReadRelativeTemp();
        break;
      default:
        throw MalformedShader("64-bit indices are not supported");
    }
  }
}

u32 InstructionReader::ReadRelativeTemp() {
  const auto token = std::bit_cast<OperandToken>(ReadWord());
  const u32 temp = ReadWord();
  // Relative packs the register as temp << 2 | component. Register 0x3FFFFFFF with component 3
  // would give kNotRelative, and larger numbers would lose their top bits.
  if (token.type != OperandType::kTemp || token.selection != ComponentSelection::kSelectOne ||
      token.index_dimension != 1 || token.index_representations || token.is_extended ||
      temp >= Index::kNotRelative >> 2) {
    throw MalformedShader("a relative index must be one component of a temporary register");
  }
  return Index::Relative(temp, token.components & 3).relative_temp;
}

}  // namespace qel::graphics::dxbc
