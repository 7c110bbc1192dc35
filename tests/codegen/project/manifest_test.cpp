/*
 * Checks how a project's manifest is read, validated and stamped with an SDK version, and how its
 * paths are found on disk. Load turns the TOML into a configuration with an entrypoint and
 * modules, or logs the reason and returns nothing. WriteSdkVersionStamp edits the text itself, so
 * that the other lines survive.
 */
#include "codegen/project/manifest.h"

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <string>

#include "captured_log.h"
#include "codegen/host_path.h"
#include "temp_dir.h"

namespace qel::codegen {
namespace {

using test::CapturedLog;
using test::ReadAll;
using test::TempDir;

TEST_CASE("a manifest describes the project's modules") {
  const TempDir dir;
  // The entrypoint includes this file and takes its project_name from it. The module includes
  // nothing and falls back to the project's name, My_Game.
  dir.Write("shared.toml", "skip_lr = true\nproject_name = \"shared\"");
  const auto path = dir.Write("game_manifest.toml", R"(
    [project]
    name = "My_Game"
    sdk_version = ""
    game_root = "assets"
    [entrypoint]
    file_path = "assets/default.xex"
    includes = ["shared.toml"]
    [[modules]]
    guest_path = 'game:\My_Game\Assets\Extra.DLL'
    file_path = "assets/extra.dll")");
  const auto manifest = ManifestConfig::Load(path);
  REQUIRE(manifest);
  CHECK(manifest->name == "My_Game");
  // An empty version counts as none.
  CHECK_FALSE(manifest->sdk_version);
  CHECK(manifest->game_root == "assets");
  CHECK(manifest->manifest_dir == dir.path());
  CHECK(manifest->entrypoint.config.skip_lr);
  CHECK(manifest->entrypoint.config.project_name == "shared");
  REQUIRE(manifest->modules.size() == 1);
  CHECK(manifest->modules[0].config.project_name == "My_Game");
  // The device, the capitals and both folders are gone; but for case, the folders match the
  // project's name and game_root. In the next test d:\X\b.dll keeps its folder, as x/b.dll.
  CHECK(manifest->modules[0].guest_path == "extra.dll");
}

TEST_CASE("a manifest that cannot be used says why") {
  const std::string start = "[project]\nname = 'a'\n";
  const std::string game = start + "[entrypoint]\nfile_path = 'a.xex'\n";
  const std::string module = "[[modules]]\nfile_path = 'b.dll'\nguest_path = ";
  const struct {
    std::string text;
    const char* message;
    // True once the file parses and has a project key, even if the value is unusable, as in
    // project = 1.
    bool is_manifest = true;
  } cases[] = {
      {"a", "Failed to parse manifest ", false},
      {"[entrypoint]", "Manifest missing [project] section: ", false},
      {"project = 1", "Manifest missing [project] section: "},
      {"[project]\nname = ''", "Manifest missing [project].name: "},
      {"[project]\nname = '2a'", "Manifest [project].name '2a' is not a valid identifier"},
      {"[project]\nname = 'a-b'", "Manifest [project].name 'a-b' is not a valid identifier"},
      {start, "Manifest missing [entrypoint] section: "},
      {start + "entrypoint = {}", "Manifest missing [entrypoint] section: "},
      {start + "[entrypoint]", "Missing required field: file_path (a_manifest.toml:3)"},
      {"modules = [1]\n" + game, "Manifest [[modules]] entry #0 is not a table"},
      {game + module + "''", "Manifest [[modules]] entry #0 missing guest_path"},
      {game + module + "'x/B.dll'\n" + module + "'d:\\X\\b.dll'",
       "Manifest [[modules]] duplicate guest_path 'x/b.dll' (entry #1)"},
  };
  const TempDir dir;
  for (const auto& [text, message, is_manifest] : cases) {
    INFO(text);
    const auto path = dir.Write("a_manifest.toml", text);
    const CapturedLog log;
    CHECK_FALSE(ManifestConfig::Load(path));
    const auto messages = log.Messages();
    // Also proves that there is a message at all, since all_of holds for an empty log.
    CHECK(std::ranges::any_of(messages, [&](const auto& m) { return m.contains(message); }));
    CHECK(
        std::ranges::all_of(messages, [](const auto& m) { return m.contains("a_manifest.toml"); }));
    CHECK(ManifestConfig::IsManifest(path) == is_manifest);
  }
}

TEST_CASE("the SDK version is put into the manifest and all else stays") {
  // A new section goes to the end, and a new line right below the header. An old line is replaced
  // along with its indent and comment, while the same key under [a] stays.
  const char* const cases[][2] = {
      {"", "[project]\nsdk_version = \"2.0\"\n"},
      {"# a\n[entrypoint]", "# a\n[entrypoint]\n\n[project]\nsdk_version = \"2.0\"\n"},
      {"[project]\r\nname = 'a'\r\n", "[project]\nsdk_version = \"2.0\"\nname = 'a'\n"},
      {"[a]\nsdk_version = 1\n [project] # b\nname = 'a'\n  sdk_version=\"1.0\" # old\n[[modules]]",
       "[a]\nsdk_version = 1\n [project] # b\nname = 'a'\nsdk_version = \"2.0\"\n[[modules]]\n"},
      // A line under a second header would make these unreadable.
      {"project = { name = 'a' }\n", "project = { name = 'a' }\n"},
      {"[ project ]\nname = 'a'\n", "[ project ]\nname = 'a'\n"},
  };
  const TempDir dir;
  for (const auto& [before, after] : cases) {
    INFO(before);
    const auto path = dir.Write("a.toml", before);
    // No row holds the version beforehand, so success and a changed text go together.
    CHECK(ManifestConfig::WriteSdkVersionStamp(path, "2.0") == (std::string(before) != after));
    CHECK(ReadAll(path) == after);
  }
  CHECK_FALSE(ManifestConfig::WriteSdkVersionStamp(dir.path() / "none.toml", "2.0"));
}

TEST_CASE("a manifest that records the SDK version already is not written") {
  const TempDir dir;
  const auto path = dir.Write("a.toml", "[project]\nsdk_version = \"2.0\"\n");
  // Far from the present, so that any write would show.
  const std::filesystem::file_time_type time{std::chrono::hours(1)};
  std::filesystem::last_write_time(path, time);
  CHECK(ManifestConfig::WriteSdkVersionStamp(path, "2.0"));
  CHECK(std::filesystem::last_write_time(path) == time);
}

TEST_CASE("paths of a manifest find files in another case") {
  const TempDir dir;
  // The test needs a file system that tells these names apart by case.
  dir.Write("Assets/Sub/Default.xex", "");
  dir.Write("assets/default.XEX", "");
  dir.Write("assets/DEFAULT.xex", "");
  // An exact match wins; otherwise the choice here falls on DEFAULT.xex, the first in byte order.
  // The folder assets is given up for Assets when the rest of the path is not in it. A path
  // without a match comes back unchanged.
  const char* const cases[][2] = {
      {"assets/default.XEX", "assets/default.XEX"},
      {"assets/default.xex", "assets/DEFAULT.xex"},
      {"assets/sub/../sub/default.xex", "Assets/Sub/../Sub/Default.xex"},
      {"assets/none.xex", "assets/none.xex"},
  };
  for (const auto& [path, found] : cases) {
    CHECK(ResolveHostPath(dir.path() / path) == dir.path() / found);
  }
}

}  // namespace
}  // namespace qel::codegen
