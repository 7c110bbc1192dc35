#include <fmt/format.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <string>
#include <vector>

#include "captured_log.h"
#include "codegen/config/config_loader.h"
#include "temp_dir.h"

namespace qel::codegen {
namespace {

using test::CapturedLog;
using test::TempDir;

bool Contains(const std::vector<std::string>& messages, const std::string& text) {
  return std::ranges::any_of(messages, [&](const auto& m) { return m.contains(text); });
}

// A configuration of its own table, with what every one needs.
RecompilerConfig Parse(const std::string& toml) {
  RecompilerConfig config;
  const toml::table table =
      toml::parse("file_path = \"a.xex\"\nout_directory_path = \"o\"\n" + toml);
  CHECK(LoadRecompilerConfigTable(config, table, "", "a.toml"));
  return config;
}

TEST_CASE("later layers of a configuration override earlier ones") {
  const TempDir dir;
  dir.Write("shared/first.toml", R"(
    includes = ["deeper.toml"]
    project_name = "first"
    skip_lr = true
    longjmp_address = 0x82000010
    functions = { 82000100 = { size = 8, name = "kept" }, 82000200 = { size = 8, name = "lost" } })");
  dir.Write("shared/deeper.toml", "template_dir = \"deep\"\nproject_name = \"deep\"");
  dir.Write("second.toml", "project_name = \"second\"\nanalysis.max_jump_extension = 7");
  const auto top = dir.Write("top.toml", R"(
    includes = ["shared/first.toml", 5, "second.toml"]
    file_path = "game.xex"
    project_name = ""
    skip_lr = false
    longjmp_address = 0
    analysis.max_jump_extension = 8
    [functions]
    0x82000200 = { size = 4 })");

  RecompilerConfig config;
  REQUIRE(LoadRecompilerConfig(config, top));
  CHECK(config.template_dir == "deep");
  CHECK(config.project_name == "second");
  CHECK_FALSE(config.skip_lr);
  CHECK(config.longjmp_address == 0x82000010);
  CHECK(config.max_jump_extension == 8);
  CHECK(config.functions.at(0x82000100).name == "kept");
  CHECK(config.functions.at(0x82000200).name.empty());

  std::vector<std::string> names;
  for (const std::string& file : config.config_files) {
    names.push_back(std::filesystem::path(file).filename());
  }
  CHECK(names == std::vector<std::string>{"top.toml", "first.toml", "deeper.toml", "second.toml"});
}

TEST_CASE("includes that cannot be followed end the load") {
  const TempDir dir;
  const std::string rest = "\nfile_path = \"game.xex\"";
  dir.Write("self.toml", "includes = [\"self.toml\"]" + rest);
  dir.Write("missing.toml", "includes = [\"nowhere.toml\"]" + rest);
  dir.Write("broken.toml", "a = \n");
  for (int i = 0; i <= 33; ++i) {
    dir.Write(fmt::format("{}.toml", i), fmt::format("includes = [\"{}.toml\"]{}", i + 1, rest));
  }
  dir.Write("34.toml", rest);
  const struct {
    const char* file;
    const char* message;  // None: it loads.
  } cases[] = {
      {"self.toml", "[config] circular include detected: "},
      {"missing.toml",
       "[config] included file not found: nowhere.toml (resolved from missing.toml)"},
      {"broken.toml", "broken.toml': line 1"},
      {"absent.toml", "[config] cannot resolve path "},
      {"2.toml", nullptr},
      {"1.toml", "[config] include depth exceeds maximum (32) at: "},
  };
  for (const auto& [file, message] : cases) {
    INFO(file);
    const CapturedLog log;
    RecompilerConfig config;
    CHECK(LoadRecompilerConfig(config, dir.path() / file) == (message == nullptr));
    if (message) CHECK(Contains(log.Messages(), message));
  }
}

TEST_CASE("malformed entries are reported with their line and left out") {
  const char* const cases[][2] = {
      {"[functions]\nzz = {}", "Invalid function address key: zz (a.toml:4)"},
      {"[functions]\n182000000 = {}", "Invalid function address key: 182000000"},
      {"[functions]\n82000000 = 4", "Invalid [functions] entry at 0x82000000: expected table"},
      {"[functions]\n82000000 = { size = 4, end = 0x82000004 }",
       "Function 0x82000000: cannot specify both 'size' and 'end'"},
      {"[functions]\n82000000 = { end = 0x82000000 }",
       "Function 0x82000000: 'end' (0x82000000) must be greater than address"},
      {"invalid_instructions = [1]", "Invalid [[invalid_instructions]] entry: expected table"},
      {"invalid_instructions = [{size = 4}]", "Missing 'data' in [[invalid_instructions]] entry"},
      {"invalid_instructions = [{data = 0}]", "Missing 'size' in [[invalid_instructions]] entry"},
      {"switch_tables = [1]", "Invalid [[switch_tables]] entry: expected table"},
      {"switch_tables = [{register = 3, labels = [4]}]",
       "Missing 'address' in [[switch_tables]] entry"},
      {"switch_tables = [{address = 4, labels = [4]}]",
       "Missing 'register' in [[switch_tables]] entry"},
      {"switch_tables = [{address = 4, register = 3}]",
       "Missing 'labels' in [[switch_tables]] entry"},
      {"switch_tables = [{address = 4, register = 32, labels = [4]}]",
       "Invalid 'register' 32 in [[switch_tables]] at 0x00000004: expected 0 to 31"},
      {"switch_tables = [{address = 4, register = 3, labels = ['4']}]",
       "Empty 'labels' array in [[switch_tables]] at 0x00000004"},
      {"midasm_hook = [1]", "Invalid [[midasm_hook]] entry: expected table"},
      {"midasm_hook = [{name = 'a'}]", "Missing 'address' in [[midasm_hook]] entry"},
      {"midasm_hook = [{address = 4}]", "Missing 'name' in [[midasm_hook]] entry"},
  };
  for (const auto& [toml, message] : cases) {
    INFO(toml);
    const CapturedLog log;
    const RecompilerConfig config = Parse(toml);
    CHECK(Contains(log.Messages(), message));
    CHECK(config.functions.empty());
    CHECK(config.invalid_instructions.empty());
    CHECK(config.switch_tables.empty());
    CHECK(config.midasm_hooks.empty());
  }
}

TEST_CASE("hooks with contradictory ends are reported and kept") {
  const CapturedLog log;
  const RecompilerConfig config = Parse(R"(
    midasm_hook = [
      { address = 4, name = "both", return = true, jump_address = 8 },
      { address = 8, name = "mixed", return = 1, return_on_true = true, registers = ["r3", 4, "f1"] },
    ])");
  CHECK(Contains(log.Messages(), "both: can't return and jump at the same time"));
  CHECK(Contains(log.Messages(), "mixed: can't mix direct and conditional return/jump"));
  CHECK(config.midasm_hooks.at(4).jump_address == 8);
  CHECK(config.midasm_hooks.at(8).return_);
  CHECK(config.midasm_hooks.at(8).registers == std::vector<std::string>{"r3", "f1"});
}

TEST_CASE("numbers count when they are whole and fit") {
  const struct {
    const char* text;
    u32 limit;    // 65536 is the default.
    u32 address;  // Only the low half counts.
  } cases[] = {{"-5", 65536, 0xFFFFFFFB},
               {"0x182000000", 65536, 0x82000000},
               {"8.0", 8, 8},
               {"2.5", 65536, 0},
               {"true", 1, 1},
               {"'8'", 65536, 0},
               {"0xFFFFFFFC", 0xFFFFFFFC, 0xFFFFFFFC}};
  for (const auto& [text, limit, address] : cases) {
    INFO(text);
    const RecompilerConfig config =
        Parse(fmt::format("analysis.max_jump_extension = {0}\nindirect_calls = [{0}]", text));
    CHECK(config.max_jump_extension == limit);
    CHECK(config.indirect_calls.size() == (address ? 1 : 0));
    CHECK(config.indirect_calls.contains(address) == (address != 0));
  }
  const RecompilerConfig config = Parse(R"(
    skip_lr = 1
    is_dll = false
    switch_tables = [{ address = 4, register = 31, labels = [0x182000000, 8] }]
    analysis.exception_handler_funcs = [0x20, 0x10, 0x20])");
  CHECK_FALSE(config.skip_lr);
  CHECK(config.is_dll == false);
  CHECK(config.switch_tables.at(4).index_register == 31);
  CHECK(config.switch_tables.at(4).targets == std::vector<u32>{0x82000000, 8});
  CHECK(config.exception_handler_funcs == std::vector<u32>{0x10, 0x20});
}

TEST_CASE("a configuration that contradicts itself is refused") {
  const char* const cases[][2] = {
      {"", "Missing required field: file_path (a.toml:1)"},
      {"file_path = 'a'\nlongjmp_address = 2",
       "longjmp address 0x00000002 is not 4-byte aligned (shared.toml:2)"},
      {"file_path = 'a'\nqelcrt = { memset = 1 }",
       "qelcrt function 'memset' address 0x00000001 is not 4-byte aligned (shared.toml:2)"},
      {"file_path = 'a'\nfunctions = { 82000002 = { size = 4 } }",
       "Function address 0x82000002 is not 4-byte aligned (shared.toml:2)"},
      {"file_path = 'a'\n[[midasm_hook]]\naddress = 0x82000006\nname = 'OnScore'",
       "Hook 'OnScore' address 0x82000006 is not 4-byte aligned (shared.toml:2)"},
      {"file_path = 'a'\nfunctions = { 10 = { size = 0x14 }, 20 = { end = 0x28 } }",
       "Overlapping boundaries: 0x00000010+0x14 overlaps 0x00000020+0x8 (shared.toml:2)"},
      {"file_path = 'a'\nqelcrt = { RtlFreeHeap = 4, RtlAllocateHeap = 8 }",
       "[qelcrt] heap group is incomplete (2/4 specified), missing: RtlSizeHeap, "
       "RtlReAllocateHeap (shared.toml:2)"},
  };
  const TempDir dir;
  const toml::table table = toml::parse("includes = ['shared.toml']");
  for (const auto& [toml, message] : cases) {
    INFO(toml);
    dir.Write("shared.toml", toml);
    const CapturedLog log;
    RecompilerConfig config;
    CHECK_FALSE(LoadRecompilerConfigTable(config, table, dir.path(), "a.toml"));
    CHECK(Contains(log.Messages(), message));
  }
  // Functions may touch, and pieces lie inside others.
  Parse(
      "functions = { 10 = { size = 0x10 }, 20 = { size = 8 }, 14 = { size = 4, parent = 0x10 } }");
}

}  // namespace
}  // namespace qel::codegen
