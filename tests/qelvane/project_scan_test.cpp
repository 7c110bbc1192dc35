/*
 * Checks the scan for includes of headers that are gone, and the rewriting of the CMake file that
 * ties a project to the SDK. Both work on files in a temporary folder.
 */
#include "qelvane/commands/project_scan.h"

#include <fmt/format.h>

#include <catch2/catch_test_macros.hpp>

#include "temp_dir.h"

namespace qelvane::cli {
namespace {

using qel::test::ReadAll;
using qel::test::TempDir;

TEST_CASE("includes of deleted headers are found in the user's sources") {
  const TempDir dir;
  dir.Write("b.cpp",
            "#include <vector>\n"
            "/*\n  # include \"gen\\game_funcs.3.h\"\n*/\n"
            "// #include \"game_funcs.3.h\"\n"
            "#include <GAME_FUNCS.3.H> // old\n"
            "#include \"game_funcs.4.h\"\n");
  dir.Write("deep/a.HPP", "#include \"../generated/game_funcs.3.h\"");
  // This extension is not scanned, so the include in it must not be listed.
  dir.Write("a.inc", "#include \"game_funcs.3.h\"");
  // An include whose quote is not closed within a megabyte: the scan must get past it and still
  // count the next line as 2.
  const std::string data = "#include \"" + std::string(1 << 20, 'a');
  dir.Write("data.cpp", data + "\n#include \"game_funcs.3.h\"");
  std::string found;
  for (const StaleInclude& include : FindStaleIncludes(dir.path(), {"Game_funcs.3.h"})) {
    found += fmt::format("{}:{} {}\n", include.file.lexically_relative(dir.path()).string(),
                         include.line, include.target);
  }
  CHECK(found ==
        "b.cpp:3 gen\\game_funcs.3.h\n"
        "b.cpp:6 GAME_FUNCS.3.H\n"
        "data.cpp:2 game_funcs.3.h\n"
        "deep/a.HPP:1 ../generated/game_funcs.3.h\n");
  CHECK(FindStaleIncludes(dir.path() / "none", {"a.h"}).empty());
}

TEST_CASE("a project's connection with the SDK is written when it has changed") {
  const TempDir dir;
  CHECK(RefreshGeneratedGlue(dir.path(), "my_game", "0.10.1", "generated/a\"$b"));
  const std::string text = ReadAll(dir.path() / "generated/qelvane.cmake");
  CHECK(text.contains("/my_game_manifest.toml\""));
  // The quote and the dollar sign are escaped, or CMake would end the string early or expand a
  // variable.
  CHECK(text.contains("/generated/a\\\"\\$b/codegen.d\""));
  CHECK_FALSE(RefreshGeneratedGlue(dir.path(), "my_game", "0.10.1", "generated/a\"$b"));
  // A new version alone is enough to have the file written again.
  CHECK(RefreshGeneratedGlue(dir.path(), "my_game", "0.10.2", "generated/a\"$b"));
}

}  // namespace
}  // namespace qelvane::cli
