// Expected values by hand. `ucode compare` checks the interpreter against translated code, so these
// cases are mostly about what the two do not share: calls, limits, and reads out of range.

#include "graphics/pipeline/shader/interpreter.h"

#include <fmt/ranges.h>
#include <qel/system/xmemory.h>

#include <cfloat>
#include <cmath>
#include <cstring>

#include "graphics/register_file.h"
#include "ucode/assembled.h"

namespace qel::graphics {
namespace {

using Vector = ShaderInterpreter::Vector;

// Compared as text, to distinguish the zeros.
std::string Text(Vector vector) {
  // NaNs may print with a sign, so they are all replaced by the same one before the comparison.
  for (float& value : vector) value = std::isnan(value) ? NAN : value;
  return fmt::format("{}", vector);
}

class InterpreterFixture {
 protected:
  InterpreterFixture() {
    REQUIRE(memory_.Initialize());
    SetWindow(0, 255);
    SetConstant(0, {0, 1, 2, 3});
    SetConstant(1, {INFINITY, NAN, -0.0f, -2.5f});
  }

  // size is the index of the last readable constant, not a count: 1 lets c0 and c1 through.
  void SetWindow(u32 base, u32 size) { registers_[reg::kSQ_VS_CONST] = base | size << 12; }
  void SetConstant(u32 index, const Vector& value) {
    std::memcpy(&registers_[reg::kSHADER_CONSTANT_000_X + 4 * index], &value, sizeof(value));
  }
  // The step goes through u8 because a negative one would otherwise set the bits above its field;
  // -1 is stored as 0xFF.
  void SetLoop(u32 index, u8 count, u8 start, i8 step) {
    registers_[reg::kSHADER_CONSTANT_LOOP_00 + index] = count | start << 8 | u8(step) << 16;
  }
  // vf0
  void SetVertices(const std::vector<u32>& words, xenos::Endian endian = xenos::Endian::kNone) {
    constexpr u32 kAddress = 0x10000;
    std::memcpy(memory_.TranslatePhysical(kAddress), words.data(), words.size() * 4);
    // vf0 is the last two-word slot of the fetch constants, words 190 and 191. The second word has
    // the endianness in its low two bits and above them the size in words, which bounds the reads.
    registers_[reg::kSHADER_CONSTANT_FETCH_00_0 + 190] = kAddress;
    registers_[reg::kSHADER_CONSTANT_FETCH_00_0 + 191] = u32(endian) | u32(words.size()) << 2;
  }

  // Returns r1.
  std::string Run(const std::vector<u32>& microcode) {
    // Temporaries are cleared so that components a case leaves unwritten compare as zero, not as
    // the former case's result. Constants and other registers persist between runs.
    interpreter_.temps() = {};
    interpreter_.SetShader(xenos::ShaderType::kVertex, microcode);
    interpreter_.Execute();
    return Text(interpreter_.temps()[1]);
  }
  std::string Run(std::string_view text) { return Run(test::Assembled(text)); }

  memory::Memory memory_;
  RegisterFile registers_;
  // Must stay below the registers and the memory, from which it is constructed.
  ShaderInterpreter interpreter_{registers_, memory_};
};

TEST_CASE_METHOD(InterpreterFixture, "arithmetic follows the guest's rules") {
  // x and y are denormal and must be flushed to zeros that keep their sign. z and w go to a0:
  // 254.6 rounds to 255 and reaches c255, while -300.7 leads below c0, which reads as zero.
  SetConstant(2, {FLT_MIN / 2, -FLT_MIN / 2, 254.6f, -300.7f});
  SetConstant(255, {7, 7, 7, 7});
  // Zero times anything is zero, even for infinity and NaN. max and min return the second operand
  // when either is NaN, so the order matters. adds_prev takes the sum of 5 from before adds_sat
  // clamped it, hence 1 + 5 = 6.
  const struct {
    const char* text;
    Vector result;
  } cases[] = {
      {"mul r1, c0.x, c1", {0, 0, 0, 0}},
      {"max r1, c1.yyww, c1.wyyx", {-2.5f, NAN, NAN, INFINITY}},
      {"min r1, c1.yyww, c1.wyyx", {-2.5f, NAN, NAN, -2.5f}},
      {"add_sat r1, c1, c1", {1, 0, 0, 0}},
      {"max r1, c2.xyxy, c2.xyxy", {0, -0.0f, 0, -0.0f}},
      {"cndge r1, c1, c0.y, -c0.z", {1, -2, 1, -2}},
      {"dp2add r1, c0.zw, c0.ww, c1.w", {12.5f, 12.5f, 12.5f, 12.5f}},
      {"cube r1, c0.yyyy, r0", {-1, 1, 2, 4}},
      {"cube r1, -c0.yyxz, r0", {1, -0.0f, -4, 3}},
      {"cube r1, c0.zzwy, r0", {-1, -2, 6, 0}},
      {"max4 r1, c1.xywz", {-0.0f, -0.0f, -0.0f, -0.0f}},
      {"adds_sat r1.x, c0.zw\n adds_prev r1.y, c0.y\n retain_prev r1.z", {1, 6, 6, 0}},
      {"rcpc r1.x, c1.z\n rcpf r1.y, c1.z\n logc r1.z, c0.x\n rsq r1.w, c0.x",
       {-FLT_MAX, -0.0f, -FLT_MAX, INFINITY}},
      {"rsqf r1.x, c0.x\n setp_pop r1.y, c0.w\n (p0) sges r1.z, c0.x\n setp_pop r1._, c0.y\n"
       "(p0) sges r1.w, c0.x",
       {0, 2, 0, 1}},
      {"adds r1._, c0.yy\n muls_prev2 r1.x, c0.wy\n muls_prev2 r1.y, c0.wx", {6, -FLT_MAX, 0, 0}},
      {"setp_gt r1.x, c1.y\n (p0) sges r1.y, c0.x\n setp_ge r1.z, c1.y\n (p0) sges r1.w, c0.x",
       {0, 0, 0, 1}},
      {"maxas r0._, c2.zz\n maxs r1.x, c[0+a0].xx\n"
       "maxa r0._, c2, c2\n maxs r1.y, c[255+a0].xx",
       {7, 0, 0, 0}},
      {"max r1, c0, c0\n tfetch1D r1.1_0x, r0.x, tf0", {1, 1, 0, 0}},
  };
  for (const auto& [text, result] : cases) {
    INFO(text);
    CHECK(Run(fmt::format("exece\n{}", text)) == Text(result));
  }
}

TEST_CASE_METHOD(InterpreterFixture, "constants outside the stage's window read as zero") {
  SetConstant(301, {1, 1, 1, 1});
  SetConstant(302, {2, 2, 2, 2});
  // This register follows the 512 float constants, where a read of c212 would land from base 300:
  // 300 + 212 = 512. It must give zero, not 3.
  registers_[reg::kSHADER_CONSTANT_FETCH_00_0] = std::bit_cast<u32>(3.0f);
  const char* text = "exece\n maxs r1.x, c1.xx\n maxs r1.y, c2.xx\n maxs r1.z, c212.xx";
  SetWindow(300, 1);
  CHECK(Run(text) == Text({1, 0, 0, 0}));
  SetWindow(300, 511);
  CHECK(Run(text) == Text({1, 2, 0, 0}));
}

TEST_CASE_METHOD(InterpreterFixture, "control flow runs within the hardware's limits") {
  SetLoop(0, 0, 0, 0);
  SetLoop(1, 3, 12, -1);
  // aL takes 12, 11 and 10, so the y components add up to 100 + 10 + 1 = 111.
  SetLoop(2, 1, 10, 0);
  SetConstant(10, {0, 1, 0, 0});
  SetConstant(11, {0, 10, 0, 0});
  SetConstant(12, {0, 100, 0, 0});
  registers_[reg::kSHADER_CONSTANT_BOOL_000_031 + 1] = 1;
  const std::string count = "exec\n add r1.x, r1, c0.y\n";
  const std::string sum = "exec\n add r1.y, r1, c[0+aL]\n";
  // The counter gives each loop labels of its own, without which nested loops would collide.
  auto make_loop = [label = 0](u32 constant, const std::string& body) mutable {
    return fmt::format("loop i{0}, e{1}\n label b{1}\n {2} endloop i{0}, b{1}\n label e{1}\n",
                       constant, label++, body);
  };
  // The repeat loop runs with aL 11 and 10 only, giving 10 + 1 = 11. A ret outside a call and a
  // call whose condition fails do nothing, and a jump past the end stops the shader.
  const struct {
    std::string text;
    Vector result;
  } cases[] = {
      {make_loop(0, count), {0, 0, 0, 0}},
      {make_loop(1, count + sum), {3, 111, 0, 0}},
      // The fifth loop is skipped.
      {make_loop(2, make_loop(2, make_loop(2, make_loop(1, make_loop(2, count) + sum)))),
       {0, 111, 0, 0}},
      // The repeat loop resumes at the iteration where the first one broke off.
      {"loop i1, a\n label first\n (!p0) endloop i1, first\n label a\n"
       "loop i1, b, Repeat=true\n label second\n" +
           sum + "endloop i1, second\n label b\n",
       {0, 11, 0, 0}},
      // The fifth call is ignored.
      {"call self\n exece\n label self\n" + count + "call self\n ret\n", {4, 0, 0, 0}},
      {"ret\n ccall !b32, L99\n cexece b0\n" + count + "cexece b32\n" + count, {1, 0, 0, 0}},
      {count + "jmp L8000\n" + count, {1, 0, 0, 0}},
  };
  for (const auto& [text, result] : cases) {
    INFO(text);
    CHECK(Run(text + "exece") == Text(result));
  }

  std::vector<u32> truncated = test::Assembled(count + "add r1.x, r1, c0.y\n jmp L2");
  // Cuts a word off the second add, which must then not run; the first still counts.
  truncated.pop_back();
  CHECK(Run(truncated) == Text({1, 0, 0, 0}));
}

TEST_CASE_METHOD(InterpreterFixture, "vertex fetches decode their formats") {
  // Format names list the fields from the top bits down, so x of FMT_10_11_11 is the low 11 bits.
  // A signed -2 in two bits clamps to -1. Half floats have no infinity here: 0x7C00 is 65536, and
  // the denormal 0x8001 becomes minus zero.
  const struct {
    const char* options;
    std::vector<u32> words;
    Vector result;
  } cases[] = {
      {"FMT_8_8_8_8", {0xFF008001}, {1 / 255.0f, 128 / 255.0f, 0, 1}},
      {"FMT_2_10_10_10, Signed=true", {0x800001FF}, {1, 0, 0, -1}},
      {"FMT_10_11_11, NumFormat=integer", {3 << 22 | 2 << 11 | 1}, {1, 2, 3, 0}},
      {"FMT_11_11_10, NumFormat=integer, Signed=true", {0xFFE00801}, {1, 2, -1, 0}},
      {"FMT_16_16, Signed=true, SignedRFMode=true", {0x00008000}, {-1, 1 / 65535.0f, 0, 0}},
      {"FMT_16_16_16_16_FLOAT", {0x80013C00, 0xC0007C00}, {1, -0.0f, 65536, -2}},
      {"FMT_32_32, Signed=true, ExpAdjust=-8", {0x7FFFFFFF, 0xC0000000}, {0x1p-8f, -0x1p-9f, 0, 0}},
      // Only the words outside the buffer are zero.
      {"FMT_32_32_32_32, NumFormat=integer, Offset=-1", {5, 6}, {0, 5, 6, 0}},
  };
  for (const auto& [options, words, result] : cases) {
    INFO(options);
    SetVertices(words);
    CHECK(Run(fmt::format("exece\n vfetch_full r1, r0.x, vf0, DataFormat={}", options)) ==
          Text(result));
  }

  SetVertices({0, 0, 0x01000000, 0x02000000, 0x03000000, 0x04000000}, xenos::Endian::k8in32);
  // r0 is 3 - 2.5 = 0.5. Rounding makes the index 1, where truncation would give 0, and stride 2
  // leads to word 2. The mini fetch continues from that address at offset 2, words 4 and 5, and
  // swaps them.
  CHECK(Run(R"(exece
      mul r0, c0.w, c0.y
      add r0, r0, c1.w  // 0.5
      vfetch_full r1.x1__, r0.y, vf0, DataFormat=FMT_32, NumFormat=integer, Stride=2, RoundIndex=true
      vfetch_mini r1.__yx, DataFormat=FMT_32_32, NumFormat=integer, Offset=2)") ==
        Text({1, 1, 4, 3}));

  // An infinite index times the stride overflows 32 bits.
  CHECK(Run("exece\n max r0, c1, c1\n vfetch_full r1, r0.x, vf0, DataFormat=FMT_32, Stride=5") ==
        Text({0, 0, 0, 0}));
}

TEST_CASE_METHOD(InterpreterFixture, "the sink receives allocs and both halves of an export") {
  struct Sink : ShaderInterpreter::ExportSink {
    void AllocExport(ucode::AllocType type, u32 size) override {
      calls += fmt::format("alloc {} {}; ", u32(type), size);
    }
    void Export(ucode::ExportRegister target, const float values[4], u32 mask) override {
      calls += fmt::format("{} {} {}; ", u32(target), fmt::join(values, values + 4, ","), mask);
    }
    std::string calls;
  } sink;
  interpreter_.SetExportSink(&sink);
  // Both halves write different components of oPos and must arrive as one call: 3, 1 and 0 from
  // the vector half, 2 in z from the scalar one, mask 15. The fraction of -2.5 is 0.5, and mask 2
  // marks y.
  Run("alloc export = 3\n exece\n max oPos.x1_0, c0.w, c0.w\n + maxs oPos.z, c0.zz\n"
      "frc o2.y, c1.w");
  CHECK(sink.calls == "alloc 3 3; 62 3,1,2,0 15; 2 0,0.5,0,0 2; ");
}

}  // namespace
}  // namespace qel::graphics
