/*
 * Assembles short shader listings, runs the ucode analysis on them and checks the facts it leaves
 * in the Shader: registers, constants, fetch bindings, exports, labels and pending memory exports.
 * Sources go through test::Analyzed as text, or through test::Assembled first when a test changes
 * words by hand. Tests about refused input open a CapturedLog before the analysis.
 */
#include "captured_log.h"
#include "ucode/assembled.h"

namespace qel::graphics {
namespace {

using xenos::ShaderType;

// Several lines write little or nothing on purpose. r20._ stores no component, so r9 stays the
// highest register and the count is 10, yet its operands c5 and c70 still count as used. The
// r9.01__ fetch stores only constants: it marks vf1 as used but makes no binding. vf0 is fetch
// constant 95 and vf1 is 94.
TEST_CASE("the analysis finds a vertex shader's constants, streams and exports") {
  const auto shader = test::Analyzed(R"(
      cexec b200
        vfetch_full r9.01__, r0.x, vf1, DataFormat=FMT_32, Stride=1
        vfetch_full r1, r2.x, vf0, DataFormat=FMT_32, Stride=4
        vfetch_mini r3.x, DataFormat=FMT_32, Offset=1
        add r20._, c5, c70
      loop i31, end
      cjmp !b3, end
      label end
      exece
        max o3, c5, c5
        max o4._, r1, r1
        max oPts.x__w, r1, r1)");
  CHECK(shader->cf_pair_count() == 2);
  CHECK(shader->cf_labels() == std::set<u32>{3});
  CHECK(shader->temp_register_count() == 10);
  CHECK(!shader->temps_dynamically_addressed());
  CHECK(shader->float_constants_used() == std::array<u64, 4>{1 << 5, 1 << 6});
  CHECK(shader->float_constant_count() == 2);
  // 200 is 6 * 32 + 8, so b200 is bit 8 of word 6.
  CHECK(shader->bool_constants_used() == std::array<u32, 8>{1 << 3, 0, 0, 0, 0, 0, 1 << 8});
  CHECK(shader->loop_constants_used() == 1u << 31);
  CHECK(shader->vertex_fetch_constants_used() == std::array<u32, 3>{0, 0, 3u << 30});
  CHECK(shader->interpolators_written() == 1 << 3);
  CHECK(shader->point_outputs_written() == 1);
  REQUIRE(shader->vertex_bindings().size() == 1);
  const Shader::VertexBinding& binding = shader->vertex_bindings()[0];
  CHECK(binding.fetch_constant == 95);
  CHECK(binding.stride_words == 4);
  REQUIRE(binding.attributes.size() == 2);
  // The mini fetch names neither stride nor index register; it takes 4 words and r2 from the full
  // fetch before it.
  CHECK(binding.attributes[1].attributes.stride == 4);
  CHECK(binding.attributes[1].operands[0].storage_index == 2);
}

TEST_CASE("the analysis finds a pixel shader's textures, kills and dynamic addressing") {
  const auto shader = test::Analyzed(R"(
      exec
        tfetch2D r1.01__, r0.xy, tf5
        setTexLOD r[0+aL].x
        getWeights2D r1, r0.xy, tf5, MipFilter=point
        tfetch1D r1._, r0.x, tf2
      exece
        kills_ne r0._, c5.x
        add oC2, c[2+a0], r1
        maxs oDepth._y__, r0.xx)",
                                     ShaderType::kPixel);
  std::vector<std::pair<u32, u32>> bindings;
  for (const auto& binding : shader->texture_bindings()) {
    bindings.emplace_back(binding.binding_index, binding.fetch_constant);
  }
  CHECK(bindings == decltype(bindings){{0, 5}, {0, 5}, {1, 2}});
  // Two weights belong to the 2D filter; with MipFilter=point the mip weight in w is zero.
  CHECK(shader->texture_bindings()[1].fetch_instr.GetNonZeroResultComponents() == 0b0011);
  CHECK(shader->texture_fetch_results_used());
  CHECK(shader->kills_pixels());
  CHECK(shader->color_targets_written() == 1 << 2);
  CHECK(!shader->writes_depth());
  CHECK(shader->temps_dynamically_addressed());
  // An address register could reach any constant, so c[2+a0] marks all 256 as used.
  CHECK(shader->float_constant_count() == 256);
  CHECK(shader->float_constants_used()[3] == ~u64{0});
}

TEST_CASE("an exec without instructions does not end the control flow with its address") {
  constexpr u32 kExecOpcode = 1 << 12;
  for (const u32 address : {0, 1}) {
    CAPTURE(address);
    // The third of four instructions, in the second pair.
    auto microcode = test::Assembled("cnop\n cnop\n cnop\n exece\n max o3, r0, r0");
    // A control flow instruction has 48 bits, so the third starts at word 3 and has its opcode in
    // the upper bits of word 4. Both addresses point into the two control flow pairs; taken as
    // their end, they would hide the exece that writes o3.
    microcode[3] |= address;
    microcode[4] |= kExecOpcode;
    const auto shader = test::Analyzed(microcode);
    CHECK(shader->cf_pair_count() == 2);
    CHECK(shader->interpolators_written() == 1 << 3);
  }
}

// Writing eM1 sets bit 1, so the pending mask is 2. An alloc still sees it and clears it for what
// follows, and paths that meet are combined: after the cjmp, one path brings 2 and the other 0,
// which gives 2. Unreachable instructions get 0, and a program that loops forever has nothing
// pending at its end.
TEST_CASE("memory export writes flow to the next alloc or to the end") {
  const struct {
    const char* after_write;
    std::vector<u8> written_before;  // From the instruction after the write.
    u8 at_end;
  } cases[] = {
      {"exece", {2}, 2},
      {"alloc position\n exece\n cnop", {2, 0, 0}, 0},
      {"cjmp b0, a\n alloc position\n label a\n exece", {2, 2, 2}, 2},
      {"jmp a\n exece\n label a\n alloc position", {2, 0, 2}, 0},
      {"cexece b0\n alloc position\n exece", {2, 2, 0}, 2},
      {"jmp L8000", {2}, 2},
      {"jmp write", {2}, 0},
      {"alloc position\n label a\n call a\n ret", {2, 0, 2}, 0},
  };
  for (const auto& [after_write, written_before, at_end] : cases) {
    INFO(after_write);
    const auto shader = test::Analyzed(
        fmt::format("label write\n exec\n mad eA, r0, c0, c9\n frc eM1, r0\n {}", after_write));
    std::vector<u8> found;
    for (const auto& masks : shader->memexport_masks_by_cf()) found.push_back(masks.written_before);
    // The first entry belongs to the exec that does the writing, so it is skipped.
    CHECK(std::vector(found.begin() + 1, found.end()) == written_before);
    CHECK(shader->memexport_eM_at_end() == at_end);
    CHECK(shader->memexport_stream_constants() == std::set<u32>{9});
  }
}

TEST_CASE("exports that make no sense are logged and record nothing") {
  const test::CapturedLog log;
  const auto shader = test::Analyzed(
      test::Assembled("exece\n frc oDepth, r0\n mad eA, r0, c0, -c9", ShaderType::kPixel));
  CHECK(!shader->writes_depth());
  CHECK(shader->memexport_stream_constants().empty());
  // Comparing the whole list also proves that nothing else was logged. The negated c9 is refused,
  // while the plain c9 of the test above is accepted.
  CHECK(log.Messages() ==
        std::vector<std::string>{
            "ShaderTranslator::ParseAluInstruction: Unsupported write to export 61",
            "ShaderTranslator::GatherAluInstructionInformation: Couldn't extract memexport stream "
            "constant index"});
}

TEST_CASE("a shader with subroutines is reported once") {
  const test::CapturedLog log;
  test::Analyzed("ccall b0, a\n call a\n exece\n label a\n exec\n ret");
  REQUIRE(log.Messages().size() == 1);
  CHECK(log.Messages()[0].contains("subroutine"));
}

}  // namespace
}  // namespace qel::graphics
