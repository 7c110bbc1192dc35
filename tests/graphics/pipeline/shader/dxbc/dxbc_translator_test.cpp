// What can be seen in a translation without running it.

#include <qel/filesystem/host_file.h>

#include <algorithm>
#include <catch2/generators/catch_generators.hpp>
#include <map>
#include <utility>

#include "dxbc/container_reader.h"
#include "dxbc/instruction_reader.h"
#include "dxbc/spirv_translator.h"
#include "dxbc/spirv_validation.h"
#include "graphics/pipeline/shader/dxbc/flags.h"
#include "graphics/pipeline/shader/dxbc/translated.h"

namespace qel::graphics {
namespace {

using dxbc::Opcode;
using test::Translated;
using enum xenos::ShaderType;

constexpr u32 kAnyVendor = 0;
constexpr u32 kVendorWithoutSwitch = 0x8086;

// The kill stands between two export writes, and eM1 and eM2 are skipped. The text doesn't end the
// program, so its users append a clause with exece.
constexpr std::string_view kMemoryExport = R"(
  alloc export = 1
  exec
    mad eA, r0.x, c0, c1
    max eM0, r0, r0
    kills_gt r1._, r0.x
    max eM3, r1, r1
)";

std::string Fixture(std::string_view name) {
  const auto text = filesystem::ReadFileBytes(std::filesystem::path(FIXTURE_FOLDER) / name);
  REQUIRE(text);
  return *text;
}

// Walks the token stream from one instruction to the next by their lengths. The tokens must begin
// at an instruction, and a length of zero would keep the loop from ending.
std::vector<dxbc::InstructionReader> Find(Opcode opcode, std::span<const u32> tokens) {
  std::vector<dxbc::InstructionReader> found;
  while (!tokens.empty()) {
    const dxbc::InstructionReader instruction(tokens);
    if (instruction.opcode() == opcode) found.push_back(instruction);
    tokens = tokens.subspan(instruction.length());
  }
  return found;
}

std::size_t Count(Opcode opcode, const Translated& translated) {
  return Find(opcode, dxbc::ContainerReader(translated.bytes()).ReadProgram().tokens).size();
}

// Searches the raw bytes of the whole container, so it finds a name or a source line in whatever
// chunk holds it.
bool Contains(std::span<const u8> bytes, std::string_view text) {
  return std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()).contains(text);
}

// One line per element: name, index, register and mask.
std::string Describe(const dxbc::Signature& signature) {
  std::string text;
  for (const dxbc::SignatureElement& e : signature) {
    // The register is printed as signed so that outputs without one, with the index 0xFFFFFFFF,
    // show as -1. Each element ends with a comma and a space, which the expected strings must
    // include.
    text += fmt::format("{}{} {} {:x}, ", e.semantic_name, e.semantic_index, i32(e.register_index),
                        e.mask);
  }
  return text;
}

// Translates the container to SPIR-V and requires that the validator reports nothing. `bindless`
// must match the setting the translator was created with, because it selects which register spaces
// are mapped to the heaps; a shader of the other kind would use registers that the ranges don't
// cover.
void RequireValidSpirv(std::span<const u8> bytes, dxbc::Stage stage, bool bindless) {
  using enum dxbc::RegisterClass;
  // Bindless shaders have unbounded arrays, with samplers in space 0 and resources in spaces 1 to
  // 3.
  const dxbc::HeapRange bindless_ranges[] = {{kSampler, 0, 0, dxbc::kUnbounded, 0, 0},
                                             {kResource, 1, 0, dxbc::kUnbounded, 1, 0},
                                             {kResource, 2, 0, dxbc::kUnbounded, 1, 0},
                                             {kResource, 3, 0, dxbc::kUnbounded, 1, 0}};
  // Bindful shaders have a limited number of registers, all in space 0, and their textures start
  // at register 1.
  const dxbc::HeapRange bindful_ranges[] = {{kSampler, 0, 0, kMaxSamplerBindings, 0, 0},
                                            {kResource, 0, 1, kMaxTextureBindings, 1, 0}};
  const auto spirv = dxbc::TranslateToSpirv(
      bytes, {.stage = stage,
              .heap_ranges = bindless ? std::span(bindless_ranges)
                                      : std::span<const dxbc::HeapRange>(bindful_ranges),
              .has_interlock = true});
  if (!spirv) FAIL(spirv.error());
  REQUIRE(test::SpirvErrors(spirv->words) == "");
}

// The expected words are literals and not built from the fields, so moving a field fails here
// instead of silently changing the meaning of words already stored.
TEST_CASE("Modification words keep the bit positions of stored pipelines") {
  const DxbcShaderTranslator translator(kAnyVendor, false, false);
  // The register count starts at bit 22: 200 << 22 is 0x32000000. The shader type is above it,
  // from bit 32, and the default interpolator mask fills the low 16 bits.
  CHECK(translator.GetDefaultVertexShaderModification(
            200, HostVertexShaderType::kTriangleDomainCPIndexed) == 0x3'3200FFFF);
  // In pixel shaders the register count starts at bit 38, and 5 << 38 is 0x140'00000000.
  CHECK(translator.GetDefaultPixelShaderModification(5) == 0x140'0000FFFF);
  // The sum of 6 << 16, 1 << 19, 1 << 21 and 2 << 30.
  CHECK(VertexShaderModification{0, 6, 1, 0, 1, 0, 2}.value() == 0x802E0000);
  // The upper half is 1 + (9 << 1) + (1 << 5) = 0x33, with the depth mode from bit 46 adding
  // 0x8000; the lower half is 0x8001 << 16.
  CHECK(PixelShaderModification{0, 0x8001, 1, 9, 1, 0, DepthStencilMode::kFloat24Truncating}
            .value() == 0x8033'80010000);
}

TEST_CASE("Every kind of vertex and domain shader becomes valid SPIR-V") {
  using enum HostVertexShaderType;
  // The two generators give ten runs. `variant` switches several translator settings and
  // modification fields together, which covers both values of each without trying every
  // combination.
  const auto type = GENERATE(kVertex, kTriangleDomainCPIndexed, kTriangleDomainPatchIndexed,
                             kQuadDomainCPIndexed, kQuadDomainPatchIndexed);
  const bool variant = GENERATE(false, true);
  DxbcShaderTranslator translator(variant ? kVendorWithoutSwitch : kAnyVendor, variant, false,
                                  false, true, 1, 1, variant);
  // Mask 0x8005 selects interpolators 0, 2 and 15, so the mask has gaps and its highest bit is
  // used.
  const VertexShaderModification modification{0x8005, 6, variant, variant, variant, 8, 0, type};

  // The last has what is only legal in a pixel shader.
  for (const std::string& text :
       {Fixture("every_opcode.vert.txt"), std::string("exece"), std::string(kMemoryExport) + R"(
           exece
             getGradients r1, r0.xy, tf0
             tfetch3D r1, r0.xyz, tf1
             kill_gt r2, r0, r1)"}) {
    CAPTURE(type, variant, text);
    const Translated translated(translator, text, xenos::ShaderType::kVertex, modification.value());
    RequireValidSpirv(translated.bytes(),
                      type == kVertex ? dxbc::Stage::kVertex : dxbc::Stage::kDomain, variant);
  }
}

TEST_CASE("Every kind of pixel shader becomes valid SPIR-V") {
  const bool interlock = GENERATE(false, true);
  const bool variant = GENERATE(false, true);
  const u32 mode = GENERATE(0, 1, 2, 3);
  // The depth mode is varied only without the interlock; with it, the shader declares no outputs,
  // not even for a written depth, as the test of pixel outputs checks.
  if (interlock && mode != 0) return;
  DxbcShaderTranslator translator(variant ? kVendorWithoutSwitch : kAnyVendor, variant, interlock,
                                  variant, variant, variant ? 2 : 1, variant ? 3 : 1, variant);
  const PixelShaderModification modification{0x8005, 4, 1, 1, variant, 8, DepthStencilMode(mode)};

  // The fixture, an empty program, a lone color, a kill with a color other than the first, and a
  // memory export with a color.
  for (const std::string& text :
       {Fixture("every_opcode.frag.txt"), std::string("exece"),
        std::string("exece\n max oC0, r1, r1"), std::string("exece\n kill_gt oC2, r0, r1"),
        std::string(kMemoryExport) + "exece\n max oC0, r1, r1"}) {
    CAPTURE(interlock, variant, mode, text);
    const Translated translated(translator, text, kPixel, modification.value());
    REQUIRE(translated.translation.is_valid());
    RequireValidSpirv(translated.bytes(), dxbc::Stage::kPixel, variant);
  }
  // This shader comes from the translator alone, without a guest program, but must suit the same
  // settings.
  RequireValidSpirv(translator.CreateDepthOnlyPixelShader(), dxbc::Stage::kPixel, variant);
}

TEST_CASE("Vertex outputs are packed: interpolators, position, distances, point size") {
  // Interpolators 1 and 3 become TEXCOORD0 and TEXCOORD1, without a gap. The second field is the
  // number of clip planes, and the fourth adds one cull distance. Two clip distances leave room
  // for it in the same register, as mask 4, while four fill the register and push it to the next.
  // With the third field set, the planes are cull distances as well: 6 + 1 = 7 of them, four in
  // one register and three in another.
  const auto [modification, expected] = GENERATE(table<VertexShaderModification, std::string>({
      {{0b1010}, "TEXCOORD0 0 f, TEXCOORD1 1 f, SV_Position0 2 f, "},
      {{0, 2, 0, 1}, "SV_Position0 0 f, SV_ClipDistance0 1 3, SV_CullDistance0 1 4, "},
      {{0, 4, 0, 1, 1},
       "SV_Position0 0 f, SV_ClipDistance0 1 f, SV_CullDistance0 2 1, PLPSIZE0 3 1, "},
      {{0, 6, 1, 1}, "SV_Position0 0 f, SV_CullDistance0 1 f, SV_CullDistance1 2 7, "},
  }));
  DxbcShaderTranslator translator(kAnyVendor, false, false);
  const Translated translated(translator, "exece", kVertex, modification.value());
  CHECK(Describe(dxbc::ContainerReader(translated.bytes()).ReadOutputs()) == expected);
}

TEST_CASE("Pixel outputs follow the depth mode, the alpha test and the path") {
  using enum DepthStencilMode;
  const std::string color = "exece\n max oC0, r0, r0\n";
  const std::string depth = "exece\n max oC2, r0, r0\n max oDepth.x, r0, r0";
  // A kill adds the coverage output. Truncating a depth can only lower it, so SV_DepthLessEqual
  // holds, but rounding can raise it and needs SV_Depth, as does a depth that the shader writes
  // itself. A color keeps its number as its register, so oC2 alone is target 2. GENERATE_COPY is
  // needed because the rows use local strings.
  const auto [text, mode, interlock, expected] =
      GENERATE_COPY(table<std::string, DepthStencilMode, bool, std::string>({
          {color, kEarlyHint, false, "SV_Target0 0 f, "},
          {color + "kills_gt r0._, r0.x", kEarlyHint, false, "SV_Target0 0 f, SV_Coverage0 -1 1, "},
          {"exece", kFloat24Truncating, false, "SV_DepthLessEqual0 -1 1, "},
          {"exece", kFloat24Rounding, false, "SV_Depth0 -1 1, "},
          {depth, kFloat24Truncating, false, "SV_Target2 2 f, SV_Depth0 -1 1, "},
          {depth, kNoModifiers, true, ""},
      }));
  DxbcShaderTranslator translator(kAnyVendor, false, interlock);
  const Translated translated(translator, text, kPixel,
                              PixelShaderModification{.depth_stencil_mode = mode}.value());
  CHECK(Describe(dxbc::ContainerReader(translated.bytes()).ReadOutputs()) == expected);
}

TEST_CASE("Texture and sampler bindings are shared, numbered and named") {
  constexpr std::string_view kText = R"(
    exece
      tfetch1D r1, r0.x, tf5, MagFilter=linear, MinFilter=linear, MipFilter=point, AnisoFilter=disabled
      tfetch2D r1, r0.xy, tf5, MagFilter=point, AnisoFilter=max16to1
      tfetch2D r1, r0.xy, tf5, MinFilter=point, AnisoFilter=max16to1
      tfetchCube r1, r0.xyz, tf2
      tfetch2D r1.01__, r0.xy, tf9
      tfetch2D r1, r0.xy, tf2)";
  using enum ucode::FetchDimension;

  DxbcShaderTranslator bindless(kAnyVendor, true, false);
  const Translated translated(bindless, kText, kPixel, 0);
  // Each texture has an unsigned and a signed binding, and a 1D fetch shares the 2D one. Samplers
  // and textures are numbered in one sequence, so the gaps at 1, 4 and 5 are the three samplers.
  // The two tf2 fetches differ in dimension and get separate bindings.
  CHECK(translated.shader->GetTextureBindingsAfterTranslation() ==
        std::vector<ShaderTextureBinding>{{2, 5, k2D, false},
                                          {3, 5, k2D, true},
                                          {6, 2, kCube, false},
                                          {7, 2, kCube, true},
                                          {8, 2, k2D, false},
                                          {9, 2, k2D, true}});
  // The second and third fetches differ in their filters, but with the same anisotropy they share
  // a sampler. The two tf2 fetches share another.
  CHECK(translated.shader->GetSamplerBindingsAfterTranslation().size() == 3);
  // Bits 2 and 5. The fetch from tf9 writes only constants to its destination, so it takes no
  // binding.
  CHECK(translated.shader->GetUsedTextureMaskAfterTranslation() == 0b100100);

  DxbcShaderTranslator bindful(kAnyVendor, false, false);
  const Translated named(bindful, kText, kPixel, 0);
  for (const char* name : {"pl_texture5_2d_u", "pl_texture2_cube_s", "pl_sampler5_llp_a0",
                           "pl_sampler5_a16", "pl_sampler2_fff"}) {
    CHECK(Contains(named.bytes(), name));
  }
}

TEST_CASE("The descriptor index buffer reaches its last index") {
  // Four bindings, with the indices 1 to 4.
  DxbcShaderTranslator translator(kAnyVendor, true, false);
  const Translated translated(
      translator, "exece\n tfetch2D r1, r0.xy, tf0\n tfetch2D r1, r0.xy, tf0, MagFilter=point",
      kPixel, 0);
  const auto program = dxbc::ContainerReader(translated.bytes()).ReadProgram();
  std::map<u32, u32> rows_by_register;
  // Reading the operand moves the reader on to the row count, so the register must be read first.
  for (dxbc::InstructionReader& declaration : Find(Opcode::kDclConstantBuffer, program.tokens)) {
    const u32 reg = declaration.ReadSrc().index[1].index;
    rows_by_register[reg] = declaration.ReadWord();
  }
  // A row holds four indices, so index 4 is in row 4 / 4 = 1 and the buffer in register 4 needs
  // two rows. Sizing it by the four bindings would give one row and leave out the last index.
  CHECK(rows_by_register == std::map<u32, u32>{{0, 30}, {3, 48}, {4, 2}});
}

TEST_CASE("Instructions with the same condition share one if") {
  DxbcShaderTranslator translator(kAnyVendor, false, false);
  const auto ifs = [&](const std::string& text) {
    return Count(Opcode::kIf, Translated(translator, text, kPixel, 0));
  };
  const std::string add = "add r0, r0, r0\n";
  CHECK(ifs("cexec b3\n" + add + "cexec b3\n" + add) == 1);
  CHECK(ifs("cexec b3\n" + add + "cexec !b3\n" + add) == 2);
  // The instructions have the same predicate as their exec, so its if covers them.
  CHECK(ifs("(p0) exec\n (p0) " + add + "(p0) " + add) == 1);
  // setp changes the predicate inside the first if, so the condition must be tested again; the two
  // adds then share the second if.
  CHECK(ifs("(p0) exec\n setp_gt r0._, r0.x\n (p0) " + add + "(p0) " + add) == 2);
}

TEST_CASE("Source maps and the switch form follow their settings") {
  const bool enabled = GENERATE(false, true);
  // The flags are global, so the old values are kept and put back before the checks. The
  // translator is created and run while the new values are set.
  const bool old_switch = std::exchange(FLAGS_dxbc_switch_storage_(), enabled);
  const bool old_map = std::exchange(FLAGS_dxbc_source_map_storage_(), enabled);
  DxbcShaderTranslator translator(kAnyVendor, false, false);
  const Translated translated(translator, "exece\n frc r0, r1", kPixel, 0);
  FLAGS_dxbc_switch_storage_() = old_switch;
  FLAGS_dxbc_source_map_storage_() = old_map;
  // A count compared with a bool: exactly one switch when enabled, and none otherwise.
  CHECK(Count(Opcode::kSwitch, translated) == enabled);
  CHECK(Contains(translated.bytes(), "frc r0, r1") == enabled);
}

TEST_CASE("Errors are reported, and only a valid translation publishes its bindings") {
  // An error doesn't always make a translation invalid: the two unimplemented or contradictory
  // fetches are reported, yet the shader stays valid.
  const auto [text, type, message,
              is_valid] = GENERATE(table<std::string, HostVertexShaderType, std::string, bool>({
      {"opcode_30 r0", HostVertexShaderType::kVertex, "Unknown ALU vector operation", false},
      {"opcode_41 r0", HostVertexShaderType::kVertex, "Unknown ALU scalar operation", false},
      {"getBCF2D r1, r0.xy, tf0", HostVertexShaderType::kVertex, "getBCF is unimplemented", true},
      {"getCompTexLOD2D r1, r0.xy, tf0", HostVertexShaderType::kVertex,
       "getCompTexLOD used with explicit LOD or gradients - contradicts MSDN", true},
      {"", HostVertexShaderType::kLineDomainCPIndexed,
       "Unsupported host vertex shader type in StartVertexOrDomainShader", false},
  }));
  DxbcShaderTranslator translator(kAnyVendor, false, false);
  // Each shader starts with a fetch from tf0, so there is a binding to publish or to hold back.
  // The last case adds no text, as its error comes from the shader type in the modification.
  const Translated translated(translator, "exece\n tfetch2D r1, r0.xy, tf0\n" + text, kVertex,
                              translator.GetDefaultVertexShaderModification(0, type));
  REQUIRE(translated.translation.errors().size() == 1);
  CHECK(translated.translation.errors()[0].message == message);
  CHECK(translated.translation.is_valid() == is_valid);
  // The mask is 1, for tf0 alone, after a valid translation and must stay 0 after an invalid one.
  CHECK(translated.shader->GetUsedTextureMaskAfterTranslation() == is_valid);
}

}  // namespace
}  // namespace qel::graphics
