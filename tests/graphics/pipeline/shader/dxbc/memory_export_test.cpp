/*
 * Draws with guest pixel shaders that export to memory and compares the words that the draw leaves
 * there. A test gives the shader's body to Export, sets c3 and other state, and calls Run, which
 * builds the stream constant, refills the memory, draws and returns the first words of the stream.
 * The state stays between runs, so one pipeline serves many cases and a changed flag or constant
 * affects those after it.
 */
#include <cmath>

#include "graphics/pipeline/shader/dxbc/draw_fixture.h"

namespace qel::graphics {
namespace {

using test::DrawFixture;
using test::Float4;
using enum xenos::TextureFormat;
using enum xenos::Endian128;

// Fills memory before a draw, so a word or part of a word that still has it was not stored.
constexpr u32 kUntouched = 0xAAAAAAAA;
// Puts the stream away from the start of memory, so an ignored base address shows up.
constexpr u32 kBaseWord = 4;

enum NumberFormat : u32 { kUnorm, kSnorm, kUint, kSint };

struct Stream {
  xenos::TextureFormat format = k_32_FLOAT;
  NumberFormat number_format = kUnorm;
  xenos::Endian128 endian = kNone;
  bool swap_red_blue = false;
  u32 count = 16;
};

// c0.y is the element index, c1 the multiplier that moves it into y, and c2 the stream.
class Export : public DrawFixture {
 public:
  // The body follows the write of eA and must start with its own clause and end the program.
  explicit Export(const std::string& body, const Options& options = {.width = 1, .height = 1})
      : DrawFixture("alloc export = 1\n exec\n mad eA, c0, c1, c2\n" + body, options) {
    constants[1] = {0, 1, 0, 0};
  }

  // The first words of the stream.
  std::vector<u32> Run(const Stream& stream, u32 index, u32 word_count, u32 damage = 0) {
    // The address relies on float addition in the shader. 0x4B000000 is 2^23, where neighbouring
    // floats are 1 apart, so adding index 5 to the second word gives 0x4B000005, with the index in
    // the low bits. `damage` flips bits of the last word to make the stream invalid.
    xenos::pl_gpu_memexport_stream_t words = {
        {0x40000000 | kBaseWord, 0x4B000000, 0x4B000000, (0x4B000000 | stream.count) ^ damage}};
    words.endianness = stream.endian;
    words.format = stream.format;
    words.num_format = stream.number_format;
    words.red_blue_swap = stream.swap_red_blue;
    constants[0][1] = index;
    constants[2] = std::bit_cast<Float4>(words);
    memory.assign(kMemoryWords, kUntouched);
    Draw();
    // The stream's start plus `word_count` must stay within kMemoryWords.
    return {&memory[kBaseWord], &memory[kBaseWord + word_count]};
  }
};

TEST_CASE("Elements are converted, packed and swapped") {
  // Unorm 0.5 is 127.5 and becomes 0x80, NaN becomes 0, and 2 is clamped to 0xFF. Elements under
  // 32 bits leave the rest of their word alone: the byte at index 1 gives 0xAAAAFFAA. Swapping red
  // and blue comes before the byte swap, so 0x000080FF becomes 0x00FF8000 and then 0x0080FF00. The
  // last format stores nothing.
  const struct {
    Stream stream;
    Float4 value;
    std::vector<u32> words;  // with the element at index 1
  } cases[] = {
      {{k_8_8_8_8}, {1, 0.5f, NAN, 2}, {kUntouched, 0xFF0080FF, kUntouched}},
      {{k_8_8_8_8, kUnorm, k8in32, true}, {1, 0.5f, 0, 0}, {kUntouched, 0x0080FF00}},
      {{k_8_8_8_8, kSnorm}, {-0.5f, 0.5f, -3, 3}, {kUntouched, 0x7F8140C0}},
      {{k_2_10_10_10, kSint}, {-600, 600, -1.5f, -5}, {kUntouched, 0xBFE7FE00}},
      {{k_10_11_11, kUint}, {1, 5000, 3}, {kUntouched, 0x00FFF801}},
      {{k_11_11_10, kUint}, {1, 2, 3}, {kUntouched, 0x00600801}},
      {{k_8}, {1}, {0xAAAAFFAA, kUntouched}},
      {{k_5_6_5}, {1, 0, 1}, {0xF81FAAAA, kUntouched}},
      {{k_1_5_5_5}, {0, 1, 0, 1}, {0x83E0AAAA}},
      {{k_16, kSint, k8in16}, {-2}, {0xFEFFAAAA}},
      {{k_16_FLOAT}, {1}, {0x3C00AAAA}},
      {{k_16_16_FLOAT, kUnorm, k16in32}, {1, -2}, {kUntouched, 0x3C00C000}},
      {{k_16_16_16_16, kUint, k8in64},
       {1, 2, 3, 4},
       {kUntouched, kUntouched, 0x03000400, 0x01000200, kUntouched}},
      {{k_32_32_32_32_FLOAT, kUnorm, k8in128},
       {1, 2, 0, -2},
       {kUntouched, kUntouched, kUntouched, kUntouched, 0xC0, 0, 0x40, 0x803F, kUntouched}},
      {{k_32_32_32_32}, {1}, std::vector(8, kUntouched)},
  };
  Export draw("exece\n max eM0, c3, c3");
  for (const auto& [stream, value, words] : cases) {
    CAPTURE(stream.format, stream.number_format);
    draw.constants[3] = value;
    CHECK(draw.Run(stream, 1, words.size()) == words);
  }
}

TEST_CASE("Only elements that were written and are inside a valid stream are stored") {
  Export draw(R"(
    exec
      max eM0, c3.x, c3.x
      setp_gt r0._, c3.w
      (p0) max eM1, c3.y, c3.y
      max eM2, c3.z, c3.z
    alloc colors
    exece)");
  constexpr u32 k1 = 0x3F800000, k2 = 0x40000000, k4 = 0x40800000;
  draw.constants[3] = {1, 2, 4, 1};
  CHECK(draw.Run({}, 0, 4) == std::vector{k1, k2, k4, kUntouched});
  // Starting at index 1 of 3, the third value would be element 3, past the end, and is dropped.
  CHECK(draw.Run({.count = 3}, 1, 4) == std::vector{kUntouched, k1, k2, kUntouched});
  CHECK(draw.Run({}, 0, 1, 1u << 23) == std::vector{kUntouched});
  draw.constants[3][3] = 0;
  // With the predicate off eM1 is not written, but eM2 keeps its place two elements on.
  CHECK(draw.Run({}, 0, 3) == std::vector{k1, kUntouched, k4});
  draw.system.flags &= ~SystemFlagSharedMemoryIsUav;
  CHECK(draw.Run({}, 0, 1) == std::vector{kUntouched});
}

TEST_CASE("Each pass through an alloc stores the export before it and starts an empty one") {
  // r1.y is the element index. Only the first of three passes writes eM1.
  Export draw(R"(
    exec
      max r1, c0, c0
      setp_eq r0._, c0.y
    label pass
    alloc export = 1
    exec
      mad eA, r1, c1, c2
      max eM0, r1.y, r1.y
      (p0) max eM1, c3.x, c3.x
      add r1, r1, c3.x
      add r2, -r1.y, c3.y
      setp_gt r0._, r2.x
    (!p0) exece
    exec
      setp_clr r0._
    jmp pass)");
  draw.constants[3] = {2, 6};
  constexpr u32 k2 = 0x40000000, k4 = 0x40800000;
  // The passes export at indices 0, 2 and 4. Only the first writes eM1, so word 1 is 2, while
  // words 3 and 5 would change if a later pass inherited its data or written mask.
  CHECK(draw.Run({}, 0, 7) == std::vector{0u, k2, k2, kUntouched, k4, kUntouched, kUntouched});
}

TEST_CASE("A killed pixel still exports what it had written") {
  Export draw("exece\n max eM0, c1.y, c1.y\n kills_one r0._, c1.y\n max eM1, c1.y, c1.y");
  CHECK(draw.Run({}, 0, 2) == std::vector{0x3F800000u, kUntouched});
}

TEST_CASE("Only the middle host pixel of a scaled guest pixel exports") {
  // Three host pixels a side make one guest pixel, and the middle one's centre is at (1 + 0.5) / 3
  // = 0.5.
  Export draw("exece\n max eM0, r0, r0", {.scale = 3, .width = 3, .height = 3});
  for (const u32 word : draw.Run({k_32_32_FLOAT}, 0, 2)) {
    CHECK(std::abs(std::bit_cast<float>(word) - 0.5f) < 0.01f);
  }
}

}  // namespace
}  // namespace qel::graphics
