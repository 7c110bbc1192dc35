/*
 * Runs the qelvane program in a shell, inside a temporary folder, and judges it by exit status and
 * printed text. The first test covers the choice of a manifest and the errors when none can be
 * used. The second is one long story in a single folder: each step relies on the files and the
 * stamp that earlier steps left behind, so its steps cannot be reordered.
 */
#include <catch2/catch_test_macros.hpp>
#include <filesystem>
#include <string>

#include "run_program.h"
#include "temp_dir.h"

namespace {

using qel::test::ProgramResult;
using qel::test::TempDir;

// The shell expands $QELVANE, so the environment must name the program, by a path that still holds
// after the cd.
ProgramResult RunIn(const TempDir& dir, const std::string& arguments) {
  return qel::test::RunShell("cd " + dir.path().string() + " && $QELVANE " + arguments);
}

TEST_CASE("codegen finds the manifest of the working folder") {
  const struct {
    std::vector<const char*> files;
    const char* output;
  } cases[] = {
      {{}, "No manifest .toml found in "},
      {{"a.toml", "b.toml"}, "Multiple .toml files in "},
      {{"a_manifest.toml", "b_manifest.toml"}, "Multiple *_manifest.toml files in "},
      {{"settings.toml", "x_manifest.toml/file"}, "settings.toml is not a manifest: "},
      {{"manifest.toml", "_manifest.toml"}, "/_manifest.toml is not a manifest: "},
  };
  // In the fourth case x_manifest.toml becomes a folder, which does not count, so settings.toml is
  // tried. In the last, the one name that ends in _manifest.toml wins over manifest.toml.
  for (const auto& [files, output] : cases) {
    INFO(output);
    const TempDir dir;
    for (const char* file : files) dir.Write(file, "a = 1\n");
    const ProgramResult result = RunIn(dir, "codegen");
    CHECK(result.status == 1);
    CHECK(result.output.contains(output));
  }

  const TempDir dir;
  dir.Write("x_manifest.toml", "[project]\nname = \"x\n");
  const ProgramResult result = RunIn(dir, "codegen");
  CHECK(result.status == 1);
  CHECK(result.output.contains("Failed: Cannot read manifest "));
  CHECK(result.output.contains("x_manifest.toml: line 2, "));
}

TEST_CASE("codegen does what is needed and says what it did") {
  const TempDir dir;
  std::filesystem::copy_file(QEL_GUEST_IMAGES "/hello.xex", dir.path() / "Default.XEX");
  REQUIRE(RunIn(dir, "init --project-name game --xex-path Default.XEX").status == 0);
  ProgramResult result = RunIn(dir, "codegen");
  CHECK(result.status == 0);
  CHECK(result.output.contains("\n  Project:  game\n"));
  CHECK(result.output.contains("  Title ID: 00000000\n"));
  CHECK(result.output.contains("phase  default.xex: Discover\n"));
  CHECK(
      result.output.contains("\nCodegen summary: 9 written, 0 unchanged, 0 deleted, 0 module(s)"));

  // The manifest may also follow the options.
  result = RunIn(dir, "codegen --target hello game_manifest.toml");
  CHECK(result.output.contains("Failed: Unknown --target value(s): hello."));

  dir.Write("generated/default/game_funcs.7.h", "");
  dir.Write("src/hook.cpp", "\n#include \"generated/default/game_funcs.7.h\"\n");
  result = RunIn(dir, "codegen --ignore-stamp");
  CHECK(result.output.contains("src/hook.cpp:2"));
  CHECK(result.output.contains("stale include: generated/default/game_funcs.7.h"));
  CHECK(result.output.contains("0 written, 9 unchanged, 1 deleted, 0 module(s) up to date"));

  // The run before left a current stamp, so the module is passed over and its nine files are not
  // even counted as unchanged.
  for (const char* command : {"codegen", "codegen game_manifest.toml"}) {
    result = RunIn(dir, command);
    CHECK(result.status == 0);
    CHECK(result.output.contains("0 written, 0 unchanged, 0 deleted, 1 module(s) up to date"));
  }

  // Another build of the recompiler, with the same version.
  result = qel::test::RunShell("cd " + dir.path().string() +
                               " && cp $QELVANE other && echo >>other && ./other codegen");
  // The extra newline changes the copied program but not what it generates: the stamp no longer
  // holds, yet no file is rewritten.
  CHECK(result.output.contains("0 written, 9 unchanged, 0 deleted, 0 module(s) up to date"));
}

}  // namespace
