/*
 * Checks what a Shader does besides being analyzed: it owns translations keyed by modification,
 * works out which interpolators a pixel shader reads, and dumps its ucode and translations to
 * files. The dump tests set a global flag around the analysis and clear it right after, so that
 * later analyses write no files.
 */
#include <qel/filesystem/host_file.h>

#include "captured_log.h"
#include "graphics/flags.h"
#include "graphics/pipeline/shader/translator.h"
#include "temp_dir.h"
#include "ucode/assembled.h"

namespace qel::graphics {
namespace {

namespace fs = std::filesystem;
using xenos::ShaderType;

TEST_CASE("a shader keeps one translation per modification") {
  const auto shader = test::Analyzed("exece");
  bool is_new = false;
  Shader::Translation* translation = shader->GetOrCreateTranslation(7, &is_new);
  CHECK(is_new);
  shader->DestroyTranslation(8);
  // Destroying the absent modification 8 must leave 7 alone, and is_new, still true from the first
  // call, has to be reset.
  CHECK(shader->GetOrCreateTranslation(7, &is_new) == translation);
  CHECK(!is_new);
  shader->DestroyTranslation(7);
  CHECK(shader->translations().empty());
}

// r7 means eight registers, mask 0xFF, and the generated parameter at position 3 takes out bit 3:
// 0xF7. Position 8 lies past them and removes nothing. r19 is capped at 16 interpolators. With
// r[1+aL] the count comes from ps_num_reg, where 9 stands for ten registers: 0x3FF.
TEST_CASE("the interpolator input mask covers the registers except the generated parameter") {
  constexpr u32 kNone = Shader::kNoParamGenInterpolator;
  const struct {
    const char* source;
    bool param_gen;
    u32 param_gen_position, mask, interpolator;
  } cases[] = {
      {"r19", false, 3, 0xFFFF, kNone},
      {"r7", true, 3, 0xF7, 3},
      {"r7", true, 8, 0xFF, kNone},
      {"r[1+aL]", false, 0, 0x3FF, kNone},
  };
  for (const auto& [source, param_gen, position, mask, interpolator] : cases) {
    INFO(source << " " << position);
    const auto shader =
        test::Analyzed(fmt::format("exece\nfrc oC0, {}", source), ShaderType::kPixel);
    reg::SQ_PROGRAM_CNTL control{};
    control.ps_num_reg = 9;
    control.param_gen = param_gen;
    reg::SQ_CONTEXT_MISC misc{};
    misc.param_gen_pos = position;
    u32 found = 0;
    CHECK(shader->GetInterpolatorInputMask(control, misc, &found) == mask);
    CHECK(found == interpolator);
  }
}

TEST_CASE("dumps are named after the hash, the modification and the stage") {
  const test::TempDir dir;
  const fs::path folder = dir.path() / "new" / "dumps";
  // These are big-endian words as a little-endian host reads them. The dump holds them swapped, so
  // 0x01000000 becomes 1 and its first byte is 1.
  const u32 guest_order[] = {0x01000000, 0x00220000, 0};
  Shader shader(ShaderType::kPixel, 0xAB, guest_order, 3, true);
  Shader::Translation& translation = *shader.GetOrCreateTranslation(0xC);
  CHECK(translation.Dump(folder, "d3d12").binary.empty());
  CHECK(!fs::exists(folder));

  string::StringBuffer text;
  FLAGS_dump_shaders_storage_() = folder;
  shader.AnalyzeUcode(text);
  FLAGS_dump_shaders_storage_().clear();
  // The length is given because the bytes contain zeros, at which a plain literal would end.
  CHECK(filesystem::ReadFileBytes(folder / "shader_00000000000000AB.ucode.bin.frag") ==
        std::string("\1\0\0\0\0\x22\0\0\0\0\0\0", 12));
  CHECK(filesystem::ReadFileBytes(folder / "shader_00000000000000AB.ucode.frag") ==
        "/*    0.0 */       exece\n/*    0.1 */       cnop\n");

  REQUIRE(ShaderTranslator().TranslateAnalyzedShader(translation));
  const ShaderDumpPaths paths = translation.Dump(folder, "d3d12");
  CHECK(paths.binary == folder / "shader_00000000000000AB_000000000000000C.d3d12.bin.frag");
  CHECK(fs::exists(paths.binary));
  // The text file depends on host disassembly, which is set only below.
  CHECK(paths.text.empty());
  translation.set_host_disassembly("ret");
  translation.Dump(folder, "d3d12");
  CHECK(filesystem::ReadFileBytes(folder / "shader_00000000000000AB_000000000000000C.d3d12.frag") ==
        "ret");
}

TEST_CASE("a dump folder that cannot be created does not stop the analysis") {
  const test::TempDir dir;
  dir.Write("file", "");
  const test::CapturedLog log;
  // "file" is a regular file, so no directory can be created under it.
  FLAGS_dump_shaders_storage_() = dir.path() / "file" / "dumps";
  CHECK(test::Analyzed("exece")->analyzed());
  FLAGS_dump_shaders_storage_().clear();
  REQUIRE(log.Messages().size() == 1);
  CHECK(log.Messages()[0].starts_with("Cannot dump shaders to"));
}

}  // namespace
}  // namespace qel::graphics
