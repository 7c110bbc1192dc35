/*
 * Measures what the random shader generator covers. The disassembly of 300 generated shaders is
 * joined into one string, which is searched for a list of syntax features, operations and vertex
 * formats. What is found is struck from the list, so a failure prints just the missing entries.
 */
#include "ucode/random_shader.h"

#include "ucode/assembled.h"

namespace qel::ucode_tool {
namespace {

using namespace graphics::ucode;

// A comparison that finds no difference is only worth what the generator covers.
TEST_CASE("generated shaders assemble and use every named operation and vertex format") {
  std::string all;
  for (u64 seed = 0; seed < 300; ++seed) {
    all += test::Analyzed(GenerateRandomShader(seed))->disassembly_text();
  }
  // The closing bracket in front marks a predicate or condition: ') jmp ' is not found in a plain
  // jump.
  std::vector<std::string> wanted = {"_sat ",  "+aL]",      "+a0]",        "r[",
                                     "_abs",   "cjmp ",     ") jmp ",      "cexec ",
                                     ") exec", ") endloop", "vfetch_mini", "vf11"};
  const auto want_operation = [&](std::string_view name) {
    // The spaces keep a name from being found inside a longer one, as 'max' would be in 'maxa'.
    // Names that start with opcode_ are not asked for.
    if (!name.starts_with("opcode_")) wanted.push_back(fmt::format(" {} ", name));
  };
  for (u32 i = 0; i < kAluVectorOpcodeCount; ++i) {
    want_operation(GetAluVectorOpcodeInfo(AluVectorOpcode(i)).name);
  }
  for (u32 i = 0; i < kAluScalarOpcodeCount; ++i) {
    want_operation(GetAluScalarOpcodeInfo(AluScalarOpcode(i)).name);
  }
  for (const auto& format : GetVertexFormatInfos())
    wanted.push_back(fmt::format("={},", format.name));
  std::erase_if(wanted, [&](const std::string& text) { return all.contains(text); });
  CHECK(wanted == std::vector<std::string>{});
}

}  // namespace
}  // namespace qel::ucode_tool
