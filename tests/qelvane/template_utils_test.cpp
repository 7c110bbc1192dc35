/*
 * Tests the helpers that turn names into text for generated files, and the one that writes those
 * files. Names are checked, respelled or escaped; the writer goes through a .tmp file beside the
 * target and renames it.
 */
#include "qelvane/commands/template_utils.h"

#include <catch2/catch_test_macros.hpp>
#include <string>
#include <vector>

#include "captured_log.h"
#include "temp_dir.h"

namespace qelvane::cli {
namespace {

TEST_CASE("project names are checked and spelled in three ways") {
  // Spaces, dashes and underscores divide words and are dropped. A capital inside a word does not
  // divide it, so myGame becomes Mygame.
  const char* const names[][4] = {
      {"my cool-game_2", "mycoolgame2", "MyCoolGame2", "MYCOOLGAME2"},
      {"myGame", "myGame", "Mygame", "MYGAME"},
  };
  std::string error;
  for (const auto& [name, original, pascal_case, upper_case] : names) {
    CHECK(validate_app_name(name, error));
    const NameVariants variants = make_name_variants(name);
    CHECK(variants.original == original);
    CHECK(variants.pascal_case == pascal_case);
    CHECK(variants.upper_case == upper_case);
  }
  const char* const refused[][2] = {
      {"", "App name must not be empty"},
      {" a", "App name must start with a letter"},
      {"2fast", "App name must start with a letter"},
      {"my.game",
       "App name contains invalid character '.'. Only alphanumeric, space, underscore, and dash "
       "are allowed"},
  };
  for (const auto& [name, reason] : refused) {
    CHECK_FALSE(validate_app_name(name, error));
    CHECK(error == reason);
  }
}

TEST_CASE("names from the game's files are made safe for the files that hold them") {
  // The folder and the last extension go, the rest is lowered, and the dot that is left becomes an
  // underscore.
  CHECK(module_out_dir_name("C:/game/Media Player.v2.DLL") == "media_player_v2");
  CHECK(module_out_dir_name(".hidden") == "_hidden");
  // Each unsuitable character gives one underscore, so the newline and the apostrophe after e give
  // two.
  CHECK(module_out_dir_name("a\"b\\c$d;e\n'f&[1].dll") == "a_b_c_d_e__f__1_");
  CHECK(EscapeTomlString("a\"b\\c\t\n\x01\x7Fé") == "a\\\"b\\\\c\\t\\n\\u0001\\u007Fé");
}

TEST_CASE("a file is replaced whole or not at all") {
  const qel::test::TempDir dir;
  const auto file = dir.Write("a.txt", "old");
  CHECK(write_file_atomic(file, "new"));
  CHECK(qel::test::ReadAll(file) == "new");
  const std::string folder = dir.path();
  const qel::test::CapturedLog log;
  CHECK_FALSE(write_file_atomic(folder + "/none/a.txt", "new"));
  // The .tmp file can be written beside the folder, but a file cannot be renamed over a folder.
  // The last check shows that the .tmp file is then removed.
  CHECK_FALSE(write_file_atomic(folder, "new"));
  CHECK(log.Messages() ==
        std::vector{"Failed to open tmp file for write: " + folder +
                        "/none/a.txt.tmp: No such file or directory",
                    "Failed to rename " + folder + ".tmp to " + folder + ": Is a directory"});
  CHECK(std::filesystem::exists(file));
  CHECK_FALSE(std::filesystem::exists(dir.path().string() + ".tmp"));
}

}  // namespace
}  // namespace qelvane::cli
