/*
 * Parses assembly sources whose #_ comments give a test's registers and memory before and after it
 * runs. One case follows a mixed source through to the specs, and the other checks the message for
 * each kind of unusable directive.
 */
#include "qelvane/commands/test_specs.h"

#include <fmt/format.h>

#include <catch2/catch_test_macros.hpp>
#include <catch2/generators/catch_generators.hpp>
#include <string>
#include <vector>

#include "temp_dir.h"

namespace qelvane::cli {
namespace {

// Writes the text to a.s, the name that error messages then carry, and pairs three labels with the
// symbols their specs should get.
std::expected<std::vector<TestSpec>, qel::Error> Parse(std::string_view text) {
  const qel::test::TempDir dir;
  return ParseTestSpecs(dir.Write("a.s", text),
                        {{"test_a", "a_1"}, {"test_b", "a_2"}, {"test_c", "a_3"}});
}

TEST_CASE("comments in assembly say what a test puts in and expects") {
  // The source mixes in what must not disturb the parser: a label that is no test, a carriage
  // return, plain comments and blank lines.
  const std::vector<TestSpec> specs = *Parse(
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
  // test_b stands inside a block comment and gives no spec, while test_c counts although its line
  // begins with the end of that comment.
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
  // Digits are read in pairs, with or without spaces between them. The Z ends the reading, so c
  // stands alone as 0xC and the 5 after it is dropped.
  CHECK(inputs.memory[0].bytes == std::vector<unsigned char>{0x12, 0x34, 0xAB, 0xC});
  REQUIRE(outputs.registers.size() == 1);
  CHECK(outputs.registers[0].words == std::array<std::string, 4>{"1", "2", "3", "4"});
  REQUIRE(outputs.memory.size() == 1);
  CHECK(specs[1].label == "test_c");
}

TEST_CASE("a directive that cannot be used is reported with its line") {
  // A single space separates the parts, so the second space in the fourth row makes the register's
  // name empty.
  const auto [directive, problem] = GENERATE(table<const char*, const char*>({
      {"REGISTER_IN", "a register and a value belong here"},
      {"REGISTER_IN r3", "a register and a value belong here"},
      {"REGISTER_IN r32 1", "there is no register 'r32'"},
      {"REGISTER_IN  r3 1", "there is no register ''"},
      {"REGISTER_IN v3 [1, 2", "a vector is four words in hexadecimal, as in [0, 1, 2, 3]"},
      {"REGISTER_IN v3 [1, 2, , 4]", "a vector is four words in hexadecimal, as in [0, 1, 2, 3]"},
      {"MEMORY_IN 20000", "an address and bytes in hexadecimal belong here"},
  }));
  const auto specs = Parse(fmt::format("/* two\nlines */\ntest_a:\n  #_ {}\n  blr\n", directive));
  REQUIRE(!specs);
  CHECK(specs.error().message.ends_with(fmt::format("a.s:4: {}", problem)));
}

}  // namespace
}  // namespace qelvane::cli
