/*
 * Runs the recompile-tests command on tiny binaries and reads the C++ it writes. Each test is made
 * from up to three files with the same stem: the code, a map of its symbols and the assembly
 * source with the expected results. The cases cover the names and tags in the output, what happens
 * when one of the files is absent, and the errors that end the command.
 */
#include <catch2/catch_test_macros.hpp>
#include <filesystem>
#include <string>
#include <string_view>

#include "run_program.h"
#include "temp_dir.h"

// What the program makes of whole binaries is shown by the tests that are built from its output.

namespace {

// The length is given because the third byte is zero, where a plain literal would end. The four
// bytes are the instruction blr.
constexpr std::string_view kReturn("\x4E\x80\x00\x20", 4);

// Changes into the folder first, so the messages name files as ./name and the output as out/name,
// which the tests below rely on.
qel::test::ProgramResult RecompileTests(const qel::test::TempDir& dir) {
  return qel::test::RunShell("cd " + dir.path().string() +
                             " && $QELVANE recompile-tests --bin-dir . --asm-dir . --output out");
}

TEST_CASE("tests are named after their binary and label, and tagged with their kind") {
  // The name begins with the instruction from the stem, without instr_, and the label loses a
  // repeated instruction: instr_cmpw and test_cmpw_2 give cmpw.test_2. A label without it, such as
  // test_nan, is kept whole.
  const struct {
    const char* stem;
    const char* label;
    const char* test;
  } cases[] = {
      {"instr_addi", "test_addi", "\"addi.test\", \"[ppc][arithmetic]"},
      {"instr_cmpw", "test_cmpw_2", "\"cmpw.test_2\", \"[ppc][comparison]"},
      {"instr_fabs", "test_nan", "\"fabs.test_nan\", \"[ppc][floating_point]"},
      {"instr_vsel", "test_vsel_1", "\"vsel.test_1\", \"[ppc][vector]"},
      {"rlwinm", "test_1", "\"rlwinm.test_1\", \"[ppc][logical]"},
      {"seq_loop", "test_1", "\"seq.test_1\", \"[ppc][misc]"},
      {"stw", "test_1", "\"stw.test_1\", \"[ppc][memory]"},
  };
  const qel::test::TempDir dir;
  for (const auto& [stem, label, test] : cases) {
    const std::string name = stem;
    dir.Write(name + ".bin", kReturn);
    dir.Write(name + ".map", "00000000 t " + std::string(label) + "\n");
    dir.Write(name + ".s", std::string(label) + ":\n  blr\n  #_ REGISTER_OUT r3 0\n");
  }
  CHECK(RecompileTests(dir).status == 0);
  const std::string program = qel::test::ReadAll(dir.path() / "out/ppc_test_cases.cpp");
  for (const auto& [stem, label, test] : cases) {
    INFO(stem);
    // Several binaries have the same label; each test calls the function of its own.
    const std::size_t start = program.find("TEST_CASE(" + std::string(test) + "[" + stem + "]\")");
    REQUIRE(start != program.npos);
    // The map puts the label at offset 0, which becomes 82010000 in the function's name. The 300
    // characters keep the search close to this test's own start.
    CHECK(program.substr(start, 300).contains(std::string(stem) + "_82010000(ctx, memory);"));
  }

  // A build would compile again what a second run has written.
  const auto written = std::filesystem::last_write_time(dir.path() / "out/ppc_test_cases.cpp");
  CHECK(RecompileTests(dir).status == 0);
  CHECK(std::filesystem::last_write_time(dir.path() / "out/ppc_test_cases.cpp") == written);
}

TEST_CASE("test binaries that lack a file are named, and the others recompiled") {
  const qel::test::TempDir dir;
  dir.Write("no_map.bin", "1234");
  dir.Write("no_binary.map", "00000000 t test_a\n");
  dir.Write("no_source.bin", kReturn);
  dir.Write("no_source.map", "00000000 t test_a\n");

  // Each of these binaries lacks something, yet the command still succeeds. The one without a
  // source cannot give a test, but its function is written all the same.
  const auto [status, output] = RecompileTests(dir);
  CHECK(status == 0);
  CHECK(output.contains("\nNo binary for map file: ./no_binary.map\n"));
  CHECK(output.contains("\nNo symbols found in map file: ./no_map.map\n"));
  CHECK(output.contains("\nUnable to open assembly file: ./no_source.s\n"));
  const std::filesystem::path out = dir.path() / "out";
  CHECK(qel::test::ReadAll(out / "ppc_test_functions.cpp")
            .contains("DEFINE_QEL_FUNC(no_source_82010000) {"));

  std::filesystem::remove(out / "ppc_test_cases.cpp");
  // A folder in the place of the output file makes the writing fail, and unlike an absent input
  // this ends the command with 1.
  std::filesystem::create_directory(out / "ppc_test_cases.cpp");
  const auto [failed_status, failed_output] = RecompileTests(dir);
  CHECK(failed_status == 1);
  CHECK(failed_output.contains("\nFailed: Failed to write out/ppc_test_cases.cpp"));
}

TEST_CASE("what would give a test program that does not compile is refused") {
  const qel::test::TempDir dir;
  // A dash cannot be part of a C++ identifier, so the stem could not begin a function's name.
  dir.Write("add-1.bin", kReturn);
  const auto [status, output] = RecompileTests(dir);
  CHECK(status == 1);
  CHECK(output.contains("\nFailed: ./add-1.bin: the functions of this binary are named after it"));
}

}  // namespace
