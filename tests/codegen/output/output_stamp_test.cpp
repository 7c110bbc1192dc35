/*
 * Checks the records that let work be skipped. An OutputStamp holds a fingerprint of the inputs
 * and a list of outputs, and matches while the fingerprint is the same and the outputs exist.
 * ComputeInputFingerprint makes the fingerprint, and WriteDepFile lists for the build the inputs
 * to watch.
 */
#include "codegen/output/output_stamp.h"

#include <catch2/catch_test_macros.hpp>

#include "temp_dir.h"

namespace qel::codegen {
namespace {

namespace fs = std::filesystem;

TEST_CASE("a stamp stands for unchanged inputs and complete outputs") {
  const test::TempDir dir;
  const OutputStamp written = {.fingerprint = "abc", .outputs = {"a.cpp", "b.h"}};
  const auto stamp = OutputStamp::Load(dir.Write("codegen.stamp", written.Serialize()));
  REQUIRE(stamp);
  dir.Write("a.cpp", "");
  // The fingerprint is right, but b.h does not exist yet.
  CHECK_FALSE(stamp->Matches("abc", dir.path()));
  dir.Write("b.h", "");
  CHECK(stamp->Matches("abc", dir.path()));
  CHECK_FALSE(stamp->Matches("abd", dir.path()));
  // Without a list of outputs there is nothing to show that they are complete.
  CHECK_FALSE(OutputStamp{.fingerprint = "abc"}.Matches("abc", dir.path()));
}

TEST_CASE("only stamps of this version count") {
  // The version must be the integer 1, so 1.0 and "1" are refused. An output that is no string is
  // skipped without spoiling the stamp.
  const struct {
    const char* text;
    std::size_t outputs;  // 0 when there is no stamp.
  } cases[] = {
      {R"({"version": 1, "fingerprint": "a", "outputs": ["x", 5, "y"]})", 2},
      {R"({"version": 1.0, "fingerprint": "a", "outputs": ["x"]})", 0},
      {R"({"version": "1", "fingerprint": "a", "outputs": ["x"]})", 0},
      {R"({"version": 1, "fingerprint": "", "outputs": ["x"]})", 0},
      {R"({"version": 1, "outputs": ["x"]})", 0},
      {R"(["version"])", 0},
      {R"({)", 0},
  };
  for (const auto& [text, outputs] : cases) {
    INFO(text);
    const test::TempDir dir;
    const auto stamp = OutputStamp::Load(dir.Write("codegen.stamp", text));
    CHECK((stamp ? stamp->outputs.size() : 0) == outputs);
  }
}

TEST_CASE("a fingerprint changes with names, content, settings and version alone") {
  const test::TempDir dir;
  const auto fingerprint = [](const fs::path& input, std::string_view version = "1",
                              const std::string& setting = "a=1") {
    return ComputeInputFingerprint({{input}}, version, {{setting}});
  };
  const std::string first = fingerprint(dir.Write("one/input", "text"));
  CHECK(first.size() == 32);
  // The file's name counts, but not its folder.
  CHECK(fingerprint(dir.Write("two/input", "text")) == first);
  CHECK(fingerprint(dir.Write("two/input", "texT")) != first);
  CHECK(fingerprint(dir.Write("one/other", "text")) != first);
  CHECK(fingerprint(dir.path() / "one/input", "2") != first);
  CHECK(fingerprint(dir.path() / "one/input", "1", "a=2") != first);
  // A missing input changes the fingerprint instead of failing.
  CHECK(fingerprint(dir.path() / "three/input") != first);
}

TEST_CASE("a dependency file has no path that a build would misread") {
  const test::TempDir dir;
  const fs::path file = dir.path() / "codegen.d";
  const fs::path odd = "/Tom & Jerry/a#b$c.toml";
  // The second run finds the link of the first already in place.
  for (int run = 0; run < 2; ++run) {
    REQUIRE(WriteDepFile(file, "/out/stamp", {{fs::path("/My Games/plain"), odd}}));
    CHECK(test::ReadAll(file) ==
          "/out/stamp: \\\n  /My\\ Games/plain \\\n  " + file.string() + ".1\n");
    // A space can be escaped, but the odd path is reached through a link beside the dependency
    // file. Its target need not exist, as read_symlink does not follow it.
    CHECK(fs::read_symlink(file.string() + ".1") == odd);
  }
}

}  // namespace
}  // namespace qel::codegen
