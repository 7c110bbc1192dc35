/*
 * Executes fetch instructions by reading vertex data from guest memory and routing it into a
 * temporary. ExecuteFetch checks the predicate and applies the destination swizzle, FetchVertex
 * finds and loads the words, and DecodeElement unpacks them into floats. A full fetch leaves its
 * instruction and element address in state_, and the mini fetches after it reuse both, so it has
 * to run first. Opcodes other than the vertex fetch supply zeros.
 */
#include <qel/system/xmemory.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "graphics/pipeline/shader/interpreter.h"
#include "graphics/register_file.h"

namespace qel::graphics {
namespace {

using namespace ucode;
using Vector = ShaderInterpreter::Vector;

// The guest's 16-bit floats have no denormals, infinities or NaNs.
float HalfToFloat(u32 half) {
  const u32 sign = (half & 0x8000) << 16;
  const u32 magnitude = half & 0x7FFF;
  const bool is_zero = (magnitude >> 10) == 0;
  // Adds 112, the difference between the exponent biases 127 and 15, then widens the 10-bit
  // mantissa to 23 bits. 0x3C00 becomes 0x3F800000, which is 1.0. The top exponent is an ordinary
  // one, so 0x7C00 is 65536.
  return std::bit_cast<float>(is_zero ? sign : sign | ((magnitude + (112 << 10)) << 13));
}

// `field` holds the component in its top `bits` bits.
float IntegerToFloat(u32 field, u32 bits, const VertexFetchInstruction& op) {
  const u32 unsigned_max = ~u32{0} >> (32 - bits);
  if (!op.is_signed) {
    const auto value = static_cast<float>(field >> (32 - bits));
    return op.is_integer ? value : value / static_cast<float>(unsigned_max);
  }
  // Shifting as a signed value extends the sign bit.
  const auto value = static_cast<float>(static_cast<i32>(field) >> (32 - bits));
  if (op.is_integer) return value;
  // Maps the range symmetrically without an exact zero: for 8 bits, -128 gives -255 / 255 = -1 and
  // 127 gives 1.
  if (op.signed_rf_mode) return (2 * value + 1) / static_cast<float>(unsigned_max);
  // For 8 bits the divisor is 127, so -128 would fall just below -1 without the limit.
  return std::max(value / static_cast<float>(unsigned_max / 2), -1.0f);
}

Vector DecodeElement(const std::array<u32, 4>& words, const VertexFormatInfo& format,
                     const VertexFetchInstruction& op) {
  Vector result{};
  for (u32 i = 0, bit_offset = 0; i < 4 && format.component_bits[i]; ++i) {
    const u32 bits = format.component_bits[i];
    // Components are packed from the lowest bit up and must not cross a word. For 10 bits at
    // offset 10 the shift is 12, which drops the bits above the component.
    const u32 field = words[bit_offset / 32] << (32 - bits - bit_offset % 32);
    if (!format.is_float) {
      result[i] = IntegerToFloat(field, bits, op);
    } else {
      result[i] = bits == 16 ? HalfToFloat(field >> 16) : std::bit_cast<float>(field);
    }
    bit_offset += bits;
  }
  return result;
}

// Reuses the parser with a dummy destination. Components that are kept or set to 0 or 1 need no
// data.
u32 GetUsedComponents(u32 destination_swizzle) {
  InstructionResult result;
  ParseFetchInstructionResult(0, destination_swizzle, false, result);
  return result.GetUsedResultComponents();
}

// Saturates, and turns NaN into 0, where a plain conversion would be undefined.
i32 FloorToInteger(float value) {
  if (std::isnan(value)) return 0;
  // Clamps as double, because float cannot represent INT32_MAX and would round it up out of range.
  return static_cast<i32>(std::clamp<double>(std::floor(value), INT32_MIN, INT32_MAX));
}

}  // namespace

void ShaderInterpreter::ExecuteFetch(const InstructionWords& words) {
  // Texture fetches have the predicate and the destination in the same bits.
  const auto op = std::bit_cast<VertexFetchInstruction>(words);
  if (op.is_predicated && !PredicateMatches(op.predicate_condition)) return;
  const Vector value = op.opcode == FetchOpcode::kVertexFetch ? FetchVertex(op) : Vector{};
  Vector& destination = GetTemp(op.destination, op.is_destination_relative);
  for (u32 i = 0; i < 4; ++i) {
    const FetchDestinationSwizzle source = GetFetchDestinationSwizzle(op.destination_swizzle, i);
    if (source <= FetchDestinationSwizzle::kW) {
      destination[i] = value[static_cast<u32>(source)];
    } else if (source != FetchDestinationSwizzle::kKeep) {
      destination[i] = source == FetchDestinationSwizzle::k1 ? 1 : 0;
    }
  }
}

Vector ShaderInterpreter::FetchVertex(const VertexFetchInstruction& op) {
  // Has to precede the buffer lookup, which takes its slot from the saved instruction.
  if (!op.is_mini_fetch) state_.last_full_fetch = op;
  const auto buffer = register_file_.GetVertexFetch(state_.last_full_fetch.slot());
  if (!op.is_mini_fetch) {
    const float index = GetTemp(op.source, op.is_source_relative)[op.source_component];
    // Unsigned, so that the product wraps as it does in translated code.
    const u32 element = FloorToInteger(op.is_index_rounded ? index + 0.5f : index);
    // Addresses count 32-bit words. The offset is left out, since each mini fetch adds its own,
    // and the address is saved before the early return below so that they can rely on it.
    state_.vertex_fetch_address = buffer.address + op.stride * element;
  }
  const u32 needed_words =
      GetVertexFormatNeededWords(op.data_format, GetUsedComponents(op.destination_swizzle));
  if (!needed_words) return {};

  std::array<u32, 4> words{};
  for (u32 i = 0; i < 4; ++i) {
    const u32 address = state_.vertex_fetch_address + op.offset + i;
    // The unsigned difference also rejects addresses before the start of the buffer. Words that
    // are not needed or out of bounds stay zero.
    if ((needed_words & (1 << i)) && address - buffer.address < buffer.size &&
        address < xenos::kPhysicalMemorySize / sizeof(u32)) {
      std::memcpy(&words[i], memory_.physical_membase() + address * sizeof(u32), sizeof(u32));
      words[i] = xenos::GpuSwap(words[i], buffer.endian);
    }
  }
  Vector result = DecodeElement(words, *FindVertexFormatInfo(op.data_format), op);
  if (op.exp_adjust) {
    for (float& component : result) component *= std::ldexp(1.0f, op.exp_adjust);
  }
  return result;
}

}  // namespace qel::graphics
