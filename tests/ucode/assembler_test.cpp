/*
 * Tests the assembler from three sides: fixture texts make the round trip through microcode and
 * disassembly, short programs are compared with exact words, and faulty sources are compared with
 * the start of their error messages. The first two go through the helpers that fail the test on an
 * assembly error, while the last calls Assemble itself to get at the error.
 */
#include <qel/filesystem/host_file.h>

#include <catch2/matchers/catch_matchers_string.hpp>

#include "ucode/assembled.h"

namespace qel::ucode_tool {
namespace {

using graphics::xenos::ShaderType;
using Words = std::vector<u32>;

TEST_CASE("every opcode comes back from the disassembly as it was written") {
  // The stage has to suit the text, since exports depend on it: a vertex shader has no oC, for
  // example.
  for (const auto& [name, stage] : {std::pair("every_opcode.vert.txt", ShaderType::kVertex),
                                    std::pair("every_opcode.frag.txt", ShaderType::kPixel)}) {
    const auto text = filesystem::ReadFileBytes(std::filesystem::path(FIXTURE_FOLDER) / name);
    REQUIRE(text);
    // The texts must be equal to the byte, so a fixture has to use the spelling, order and spacing
    // that the disassembler prints.
    CHECK(test::Analyzed(*text, stage)->disassembly_text() == *text);
  }
}

// The expected words were worked out by hand, so that both directions cannot be wrong together.
TEST_CASE("instructions have the hardware's bit layout") {
  const struct {
    const char* text;
    Words words;
  } cases[] = {
      {"nop", {0xC8000000, 0x00000000, 0xC2000000}},
      {"(p0) mad_sat r[1+aL].xz, -r_abs[2].wxyz, c[3+a0], c4.x",
       {0xC9050041, 0xBCFF006C, 0x8B820304}},
      {"mul oPos.x1_0, r1, r2\n + rcp_sat oPos.__z_, -c7.y", {0x4E63C03E, 0x01000080, 0xC1010207}},
      {"mulsc r[5+aL].w, c9.z, r23.y", {0xAC804500, 0x000000D5, 0xE2000009}},
      {"(p0) vfetch_full r2.y_01, r[1+aL].z, vf90, RoundIndex=true, ExpAdjust=-2, Offset=-1, "
       "DataFormat=FMT_16_16, Stride=7, Signed=true, SignedRFMode=true, PrefetchCount=3",
       {0x94102820, 0xBE19DB39, 0xFFFFFF07}},
      {"vfetch_full r0, r0.x, vf0\n vfetch_mini r1, NumFormat=integer",
       {0x00001000, 0x40002688, 0x00000000}},
      {"vfetch_mini r1, FetchConstant=0", {0x05F01000, 0x40000688, 0x00000000}},
      {"tfetch3D r3, r4.wzy, tf17, MagFilter=linear, MipFilter=point, AnisoFilter=max4to1, "
       "VolMinFilter=basemap, UseRegisterLOD=true, UseRegisterGradients=true, LODBias=-0.25, "
       "OffsetX=0.5, OffsetY=-1, OffsetZ=1.5",
       {0x6D183081, 0x3B0CD688, 0x0FC181F1}},
  };
  for (const auto& [text, words] : cases) {
    INFO(text);
    // An instruction takes three words and the code follows the control flow, so the last three
    // words are the last instruction. A vector operation and its '+' partner share those three
    // words, whereas of the two vertex fetches only the vfetch_mini is compared; the vfetch_full
    // is there to precede it.
    const Words program = test::Assembled(std::string("exece\n") + text);
    CHECK(Words(program.end() - 3, program.end()) == words);
  }
}

TEST_CASE("control flow has the hardware's bit layout, the second of a pair across two words") {
  const Words program = test::Assembled(R"(
      loop i3, after, Repeat=true
      label body
      cexec !b130, Yield=true
        nop
        serialize
        setTexLOD r0.x
      (p0) endloop i3, body
      label after
      alloc export = 2
      (!p0) jmp body
      exece)");
  // Six control flow entries of 48 bits fill nine words. Labels take no entry, so 'after' is entry
  // 3 and 'body' is entry 1, which are the low digits of the first word (loop) and the fourth
  // (endloop). Code addresses count in triples of words: the code of cexec starts at 3, right
  // behind the control flow, and its two instructions put exece at 5. 'serialize' is no
  // instruction but marks the next one.
  CHECK(Words(program.begin(), program.begin() + 9) == Words{0x00032003, 0xA0037000, 0xD208000C,  //
                                                             0x00230001, 0x00028400, 0xC6000000,  //
                                                             0x00004001, 0x0005B000, 0x22000000});
}

TEST_CASE("an error names its line and the fault") {
  const struct {
    const char* text;
    const char* error;
  } cases[] = {
      {"add r0, r1, r2", "line 1: an instruction must follow an exec"},
      {"exec\nlabel a\nnop", "line 3: an instruction must follow an exec"},
      {"exec\nmov r0, r1", "line 2: there is no instruction 'mov'"},
      {"jmp L0\nexece", "line 1: label L0 is not defined"},
      {"label a\nlabel a", "line 2: label a is defined twice"},
      {"(p0) cexec b0", "line 1: cexec cannot be predicated"},
      {"exec\nfrc r64, r0", "line 2: 64 is out of range"},
      {"exec\nfrc r0.yx, r0", "line 2: '.yx' is not a write mask"},
      {"exec\nfrc oC0, r0", "line 2: a vertex shader has no export 'oC'"},
      {"exec\nfrc r0, r0, r1", "line 2: expected the end of the line at ', r1'"},
      {"exec\nadds r0, r0.x", "line 2: this operand takes 2 component(s)"},
      {"exec\nrcp r0, r0.x\n+ rcp r0, r0.x", "line 3: '+' must follow a vector operation"},
      {"exec\nadd r0, c_abs[0], c1", "line 2: one ALU instruction cannot express this"},
      {"exec\nadd r0, c[0+a0], c[1+aL]", "line 2: one ALU instruction cannot express this"},
      {"exec\nfrc r0.xy01, r1\nnop", "line 2: one ALU instruction cannot express this"},
      {"exec\nmad r0, r1, r2, r3\n+ rcp r0, r4.w", "line 3: one ALU instruction cannot"},
      {"exec\nfrc o0.x, r1\n+ rcp r0.y, r4.w", "line 3: one ALU instruction cannot"},
      {"exec\ntfetch1D r0, r0.x, tf0, OffsetY=1", "line 2: this instruction has no OffsetY"},
      {"exec\ntfetch1D r0, r0.x, tf0, OffsetX=0.25", "line 2: OffsetX must be a multiple of 1/2"},
      {"exec\nnop\nnop\nnop\nnop\nnop\nnop\nsetTexLOD r0.x", "line 8: this exec is full"},
  };
  for (const auto& [text, error] : cases) {
    INFO(text);
    const auto result = Assemble(text, ShaderType::kVertex);
    REQUIRE(!result);
    // Comparing the start is enough to pin down line and fault, and lets a message go on, as in
    // the pair cases whose expected text stops at 'cannot'.
    CHECK_THAT(result.error(), Catch::Matchers::StartsWith(error));
  }
}

}  // namespace
}  // namespace qel::ucode_tool
