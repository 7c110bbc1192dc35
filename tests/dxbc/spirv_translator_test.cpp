/*
 * Translates DXBC containers to SPIR-V without drawing and examines the module itself: with the
 * validator, in its disassembled text and through reflection. The sample shaders must succeed and
 * go through Translate, which ends the test with the translator's message on failure. Damaged
 * containers and malformed programs go through ErrorOf, which turns acceptance into an empty
 * string, so that no expected message matches it.
 */
#include "dxbc/spirv_translator.h"

#include <catch2/catch_test_macros.hpp>
#include <catch2/matchers/catch_matchers_string.hpp>

#include "dxbc/sample_shaders.h"
#include "dxbc/spirv_reflection.h"
#include "dxbc/spirv_validation.h"

namespace qel::graphics::dxbc {
namespace {

using Catch::Matchers::ContainsSubstring;

std::vector<u32> Translate(const test::SampleShader& sample) {
  const auto result = TranslateToSpirv(test::BytesOf(sample.shader.Container()), sample.options);
  if (!result) FAIL(result.error());
  return result->words;
}

std::string ErrorOf(std::span<const u32> container, Stage stage = Stage::kCompute) {
  const auto result = TranslateToSpirv(test::BytesOf(container), {stage});
  return result ? "" : result.error();
}

TEST_CASE("every stage translates to a valid module") {
  for (const test::SampleShader& sample : test::SampleShaders()) {
    CAPTURE(sample.options.stage);
    CHECK(test::SpirvErrors(Translate(sample)) == "");
  }
}

// No device in CI has the interlock, so only the text can show it.
TEST_CASE("the interlock encloses the whole program, early returns included") {
  test::SampleShader sample = test::SampleShaders()[3];
  for (const bool has_interlock : {true, false}) {
    sample.options.has_interlock = has_interlock;
    std::string text;
    REQUIRE(spvtools::SpirvTools(SPV_ENV_VULKAN_1_3).Disassemble(Translate(sample), &text));
    // The access must be Coherent with and without the interlock; only the execution mode follows
    // the option.
    CHECK_THAT(text, ContainsSubstring("Coherent"));
    CHECK(text.contains("PixelInterlockOrderedEXT") == has_interlock);
    if (!has_interlock) continue;
    // A return inside the called function leads back to its caller, so a begin before the call and
    // an end after it enclose early returns too. For missing text find gives npos, the largest
    // value, so a missing begin or call fails one of these two comparisons.
    CHECK(text.find("OpBeginInvocationInterlockEXT") < text.find("OpFunctionCall"));
    CHECK(text.find("OpFunctionCall") < text.find("OpEndInvocationInterlockEXT"));
    // A missing end would pass the comparison above, because the position of the call is below
    // npos.
    CHECK(text.contains("OpEndInvocationInterlockEXT"));
  }
}

// Lavapipe computes equal positions either way, so only the text can show it.
TEST_CASE("the position is invariant") {
  std::string text;
  // Without friendly names the disassembler prints ids as numbers, and %gl_Position would not
  // appear.
  REQUIRE(spvtools::SpirvTools(SPV_ENV_VULKAN_1_3)
              .Disassemble(Translate(test::SampleShaders()[0]), &text,
                           SPV_BINARY_TO_TEXT_OPTION_FRIENDLY_NAMES));
  CHECK_THAT(text, ContainsSubstring("OpDecorate %gl_Position Invariant"));
}

TEST_CASE("reflection finds the pushed descriptors and sample shading") {
  using enum DescriptorKind;
  const auto samples = test::SampleShaders();
  const SpirvReflection vertex = ReflectSpirv(Translate(samples[0])).value();
  // The lists are compared whole, so an extra descriptor or another order fails. The pixel
  // shader's bindings, 272 and up, do not meet the vertex shader's 1, 16 and 32.
  CHECK(vertex.pushed_descriptors == std::vector<PushedDescriptor>{{1, kUniformBuffer},
                                                                   {16, kUniformTexelBuffer},
                                                                   {32, kStorageTexelBuffer}});
  CHECK(!vertex.uses_sample_shading);
  std::vector<u32> words = Translate(samples[3]);
  const SpirvReflection pixel = ReflectSpirv(words).value();
  CHECK(pixel.pushed_descriptors == std::vector<PushedDescriptor>{{272, kSampledImage},
                                                                  {273, kSampledImage},
                                                                  {275, kUniformTexelBuffer},
                                                                  {289, kStorageTexelBuffer}});
  CHECK(pixel.uses_sample_shading);
  // A SPIR-V header takes five words, so the sixth is the start of an OpCapability that lacks its
  // operand.
  words.resize(6);
  CHECK(!ReflectSpirv(words));
}

TEST_CASE("a damaged container is refused") {
  std::vector<u32> container = test::SampleShaders().back().shader.Container();
  CHECK(ErrorOf(container, Stage::kPixel) == "the program is not a pixel shader");
  // The missing word would spoil the checksum as well, so this message requires that the length is
  // examined first.
  CHECK(ErrorOf(std::span(container).first(container.size() - 1)) == "the container is cut short");
  // Changes the container in place, so it has to follow the checks that need the intact words.
  container.back() ^= 1;
  CHECK(ErrorOf(container) == "the container's checksum is wrong");
}

TEST_CASE("a malformed program is refused") {
  using A = Assembler&;
  using Code = std::vector<u32>&;
  // Each entry appends its error to the same declarations. The first drops the last word of a mov,
  // and the second is an opcode whose length field is 0. In 0x010007FF the length is 1 and the
  // opcode 0x7FF, which is 2047.
  const struct {
    const char* error;
    void (*write)(A, Code);
  } cases[] = {
      {"the instruction is cut short",
       [](A a, Code code) { a.OpMov(Dest::R(0), Src::R(0)), code.pop_back(); }},
      {"the instruction is cut short", [](A, Code code) { code.push_back(u32(Opcode::kRet)); }},
      {"unknown opcode 2047", [](A, Code code) { code.push_back(0x010007FF); }},
      {"unbalanced endif", [](A a, Code) { a.OpLoop(), a.OpEndIf(); }},
      {"unbalanced else", [](A a, Code) { a.OpRet(), a.OpElse(); }},
      {"unbalanced flow control at the end", [](A a, Code) { a.OpIf(true, Src::R(0)); }},
      {"continue outside a loop", [](A a, Code) { a.OpSwitch(Src::R(0)), a.OpContinue(); }},
      {"r1 is out of range", [](A a, Code) { a.OpMov(Dest::R(1), Src::R(0)); }},
      {"index 2 of a constant buffer row",
       [](A a, Code) { a.OpMov(Dest::R(0), Src::CB(0, 3, 2)); }},
      {"b4 is out of its declared range", [](A a, Code) { a.OpMov(Dest::R(0), Src::CB(0, 4, 0)); }},
      {"v0 is not in the input signature", [](A a, Code) { a.OpMov(Dest::R(0), Src::V(0)); }},
      {"no descriptor table for t0 in space 1",
       [](A a, Code) { a.OpLdRaw(Dest::R(0), Src::R(0), Src::T(0, 0)); }},
      {"another stage", [](A a, Code) { a.OpDiscard(true, Src::R(0)); }},
  };
  for (const auto& [error, write] : cases) {
    test::TestShader shader(ProgramType::kCompute);
    Assembler a = shader.assembler();
    // These declarations set the limits that the cases overstep: b3 alone with rows 0 and 1, and
    // r0 as the only temp. t0 is declared in space 1, but ErrorOf passes no options except the
    // stage, so no descriptor table covers it.
    a.OpDclConstantBuffer(Src::DclCB(0, 3, 3), 2);
    a.OpDclResourceRaw(Src::DclT(0, 0, 0), 1);
    a.OpDclTemps(1);
    a.OpDclThreadGroup(1, 1, 1);
    // The assembler appends to this same vector, so a case can also cut it or push raw words.
    write(a, shader.code);
    CHECK_THAT(ErrorOf(shader.Container()), ContainsSubstring(error));
  }
}

}  // namespace
}  // namespace qel::graphics::dxbc
