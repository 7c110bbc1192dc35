/*
 * Turns a seed into a register file and a block of guest memory. One Random supplies all values in
 * sequence, so a draw that is added or moved changes everything after it for the same seed. The
 * constructor fills the constants first, then overwrites c0 and c1 with their fixed values, and
 * last appends the streams to memory while pointing fetch constants at them.
 */
#include "ucode/shader_inputs.h"

#include <cfloat>
#include <cmath>
#include <cstring>

#include "graphics/pipeline/shader/ucode.h"
#include "ucode/random.h"

namespace qel::ucode_tool {
namespace {

using namespace graphics;
using StreamKind = ShaderInputs::StreamKind;

// Zeros and small integers are frequent, so that comparisons and predicates go both ways.
float MakeFloat(Random& random) {
  const float sign = random.Percent(50) ? 1 : -1;
  const u32 kind = random.Below(100);
  if (kind < 8) return sign * random.Pick<float>({INFINITY, INFINITY, NAN, NAN, FLT_MAX, 1e20f});
  // Gives -0 for a negative sign.
  if (kind < 25) return sign * 0;
  if (kind < 55) return sign * random.Pick<float>({0.5f, 1, 1, 1, 2, 2.5f, 3});
  // Magnitudes from 0.125 to just under 16, with all mantissa bits in use.
  return sign * std::ldexp(1 + random.Below(1 << 23) * 0x1p-23f, random.Between(-3, 3));
}

u32 MakeHalfFloat(Random& random) {
  const u32 sign = random.Bits() & 0x8000;
  if (random.Percent(10)) return sign;
  // Leaves out exponent 0, which would make denormals, and 31, which would make infinities and
  // NaN.
  const u32 exponent = random.Between(1, 30);
  return sign | exponent << 10 | random.Below(1 << 10);
}

u32 MakeStreamWord(Random& random, StreamKind kind) {
  if (kind == StreamKind::kFloats) return std::bit_cast<u32>(MakeFloat(random));
  if (kind == StreamKind::kHalfFloats) {
    const u32 low = MakeHalfFloat(random);
    return low | MakeHalfFloat(random) << 16;
  }
  if (random.Percent(75)) return random.Bits();
  // The extremes of the packed formats' components.
  return random.Pick<u32>({0, 0xFFFFFFFF, 0x80000000, 0x7FFFFFFF, 0x80008000, 0x7FFF7FFF,
                           0x807F807F, 0xA0080200, 0x80200400, 0x80100200});
}

u32 MakeLoopConstant(Random& random) {
  for (;;) {
    xenos::LoopConstant loop{};
    loop.count = random.Pick<u32>({0, 1, 2, 2, 3, 3});
    loop.start = random.Between(0, ShaderInputs::kMaxLoopIndex);
    loop.step = random.Between(-1, 2);
    const i32 last_index = loop.start + loop.step * (loop.count ? loop.count - 1 : 0);
    // Only the upper end needs a test: the lowest index possible is 0 - 1 * 2 = -2, which is
    // kMinLoopIndex. A start of 3 with step 2 and count 3 would reach 7 and is drawn again.
    if (last_index <= ShaderInputs::kMaxLoopIndex) return loop.value;
  }
}

}  // namespace

ShaderInputs::ShaderInputs(u64 seed) {
  Random random(seed);
  is_memory_bound_as_uav = random.Percent(25);

  // Uploads of constants ignore this window; with these values, so does the interpreter.
  reg::SQ_VS_CONST window{};
  window.size = ucode::kStageFloatConstantCount - 1;
  registers[reg::kSQ_VS_CONST] = window.value;

  for (u32 i = 0; i < 4 * ucode::kStageFloatConstantCount; ++i) {
    registers[reg::kSHADER_CONSTANT_000_X + i] = std::bit_cast<u32>(MakeFloat(random));
  }
  // The order must match the names in the header, from kZero for c0.x to kMinusInfinity for c1.x.
  const float fixed_constants[] = {0, -8, 8, 4, -INFINITY, INFINITY, NAN, 1};
  std::memcpy(&registers[reg::kSHADER_CONSTANT_000_X], fixed_constants, sizeof(fixed_constants));
  for (u32 i = 0; i < xenos::kBoolConstantCount / 32; ++i) {
    registers[reg::kSHADER_CONSTANT_BOOL_000_031 + i] = random.Bits();
  }
  for (u32 i = 0; i < xenos::kLoopConstantCount; ++i) {
    registers[reg::kSHADER_CONSTANT_LOOP_00 + i] = MakeLoopConstant(random);
  }

  for (u32 stream = 0; stream < 4 * static_cast<u32>(StreamKind::kCount); ++stream) {
    xenos::pl_gpu_vertex_fetch_t fetch{};
    fetch.type = xenos::FetchConstantType::kVertex;
    // Counted in words, like the elements of memory.
    fetch.address = static_cast<u32>(memory.size());
    fetch.endian = static_cast<xenos::Endian>(stream % 4);
    fetch.size = kStreamWords;
    // Vertex fetch constants are numbered from the end: vf0 is in the last slot.
    const u32 slot = xenos::kVertexFetchConstantCount - 1 - stream;
    std::memcpy(&registers[reg::kSHADER_CONSTANT_FETCH_00_0 + 2 * slot], &fetch, sizeof(fetch));
    for (u32 i = 0; i < kStreamWords; ++i) {
      const u32 word = MakeStreamWord(random, static_cast<StreamKind>(stream / 4));
      // Stored swapped, so that the swap during the fetch restores the word.
      memory.push_back(xenos::GpuSwap(word, fetch.endian));
    }
  }
}

}  // namespace qel::ucode_tool
