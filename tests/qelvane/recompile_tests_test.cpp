#include <catch2/catch_test_macros.hpp>
#include <filesystem>
#include <string>

#include "run_program.h"
#include "temp_dir.h"

// What the program makes of whole binaries is shown by the tests that are built from its output.

namespace {

TEST_CASE("test binaries that lack a file are named, and the others recompiled") {
  const qel::test::TempDir dir;
  dir.Write("no_map.bin", "1234");
  dir.Write("no_binary.map", "00000000 t test_a\n");
  dir.Write("no_source.bin", std::string("\x4E\x80\x00\x20", 4));
  dir.Write("no_source.map", "00000000 t test_a\n");
  const std::string command = "cd " + dir.path().string() +
                              " && $QELVANE recompile-tests --bin-dir . --asm-dir . --output out";

  const auto [status, output] = qel::test::RunShell(command);
  CHECK(status == 0);
  CHECK(output.contains("\nNo binary for map file: ./no_binary.map\n"));
  CHECK(output.contains("\nNo symbols found in map file: ./no_map.map\n"));
  CHECK(output.contains("\nUnable to open assembly file: ./no_source.s\n"));
  const std::filesystem::path out = dir.path() / "out";
  CHECK(qel::test::ReadAll(out / "ppc_test_functions.cpp")
            .contains("DEFINE_QEL_FUNC(no_source_82010000) {"));

  std::filesystem::remove(out / "ppc_test_cases.cpp");
  std::filesystem::create_directory(out / "ppc_test_cases.cpp");
  const auto [failed_status, failed_output] = qel::test::RunShell(command);
  CHECK(failed_status == 1);
  CHECK(failed_output.contains("\nFailed: Failed to write out/ppc_test_cases.cpp"));
}

}  // namespace
