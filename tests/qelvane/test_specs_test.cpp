#include "qelvane/commands/test_specs.h"

#include <catch2/catch_test_macros.hpp>
#include <string>
#include <vector>

#include "captured_log.h"
#include "temp_dir.h"

namespace qelvane::cli {
namespace {

std::vector<TestSpec> Parse(std::string_view text) {
  const qel::test::TempDir dir;
  return ParseTestSpecs(dir.Write("a.s", text),
                        {{"test_a", "a_1"}, {"test_b", "a_2"}, {"test_c", "a_3"}});
}

TEST_CASE("comments in assembly say what a test puts in and expects") {
  const auto specs = Parse(
      "# not a test: only a comment\n"
      "other:\n"
      "\n"
      "  test_a:\r\n"
      "    #_ REGISTER_IN r4 0x1\n"
      "    # a plain comment\n"
      "    #_ REGISTER_IN f1 2.5\n"
      "    #_ MEMORY_IN 20000 12 34AB cZ 5\n"
      "    add 3, 4, 5  /* not the result */\n"
      "\n"
      "    blr\n"
      "    #_ REGISTER_OUT v3 [1, 2, 3, 4]\n"
      "    #_ MEMORY_OUT 20010 FF\n"
      "\n"
      "/* test_b:\n"
      "   #_ REGISTER_OUT r3 1\n"
      "*/ test_c:\n"
      "  blr\n"
      "  #_ REGISTER_OUT cr 0\n");
  REQUIRE(specs.size() == 2);
  const auto& [label, symbol, inputs, outputs] = specs[0];
  CHECK(label == "test_a");
  CHECK(symbol == "a_1");
  REQUIRE(inputs.registers.size() == 2);
  CHECK(inputs.registers[0].name == "r4");
  CHECK(inputs.registers[0].value == "0x1");
  CHECK(!inputs.registers[0].is_float());
  CHECK(inputs.registers[1].is_float());
  REQUIRE(inputs.memory.size() == 1);
  CHECK(inputs.memory[0].address == "20000");
  CHECK(inputs.memory[0].bytes == std::vector<unsigned char>{0x12, 0x34, 0xAB, 0xC});
  REQUIRE(outputs.registers.size() == 1);
  CHECK(outputs.registers[0].words == std::array<std::string, 4>{"1", "2", "3", "4"});
  REQUIRE(outputs.memory.size() == 1);
  CHECK(specs[1].label == "test_c");
}

TEST_CASE("a directive that lacks a field is reported, not guessed") {
  const qel::test::CapturedLog log;
  const auto specs = Parse(
      "test_a:\n"
      "  #_ REGISTER_IN\n"
      "  #_ REGISTER_IN r3\n"
      "  #_ REGISTER_IN v3 [1, 2\n"
      "  #_ MEMORY_IN 20000\n"
      "  blr\n"
      "  #_ REGISTER_OUT r3 1");
  REQUIRE(specs.size() == 1);
  CHECK(specs[0].inputs.empty());
  CHECK(log.Messages().size() == 4);
}

}  // namespace
}  // namespace qelvane::cli
