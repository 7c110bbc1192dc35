/*
 * Collects C++ source for many tiny guest functions, each made of two instruction words and a
 * return. For each opcode that is not skipped, word pairs are drawn from the seed, wrapped in a
 * function and put through the recompiler's emitter. The results are joined with a table that
 * leads from the words to their function. Definition and table entry both take the name from
 * FunctionName, which keeps them in agreement.
 */
#include <fmt/format.h>

#include <nlohmann/json.hpp>
#include <set>

#include "codegen/analysis/binary_view.h"
#include "codegen/analysis/function_graph.h"
#include "codegen/builders/emit_environment.h"
#include "codegen/config/config.h"
#include "codegen/templates/template_registry.h"
#include "oracle/recompiled.h"

namespace qel::oracle {
namespace {

constexpr u32 kBase = 0x82010000;
constexpr u32 kReturn = 0x4E800020;

std::string FunctionName(const Words& words) {
  return fmt::format("trial_{:08x}_{:08x}", words[0], words[1]);
}

std::string EmitFunction(const Words& words) {
  // A fresh view and graph for each call let every function sit at kBase; only the name tells them
  // apart.
  codegen::BinaryView view;
  codegen::Section& code = view.sections.emplace_back("", kBase, std::vector<u8>(12), true);
  const be_u32 stored[] = {words[0], words[1], kReturn};
  std::memcpy(code.data.data(), stored, sizeof stored);

  codegen::FunctionGraph graph;
  codegen::FunctionNode* const function =
      graph.addFunction(kBase, sizeof stored, codegen::FunctionAuthority::discovered);
  function->discover({{kBase, sizeof stored}}, {}, {});
  function->setName(FunctionName(words));
  const codegen::RecompilerConfig config;
  return function->emitCpp({.binary_view = &view, .config = &config, .graph = &graph});
}

}  // namespace

bool HasEmitter(const Words& words) { return !EmitFunction(words).contains("QEL_UNIMPLEMENTED"); }

std::string WriteFunctions(u64 seed) {
  std::string functions, table;
  std::set<Words> written;  // Two draws may result in the same words.
  for (const codegen::Opcode& opcode : codegen::AllOpcodes()) {
    if (!ReasonToSkip(opcode).empty()) continue;
    for (int i = 0; i < WordCount(opcode); ++i) {
      const Words words = MakeWords(opcode, i, seed);
      if (!written.insert(words).second) continue;
      // One draw without an emitter ends the whole opcode, not just this draw. Nothing has been
      // added for these words yet.
      if (!HasEmitter(words)) break;
      functions += EmitFunction(words);
      // Doubled braces come out single, so a row begins with two braces and closes the inner one
      // after the second word.
      table += fmt::format("    {{{{0x{:08x}, 0x{:08x}}}, __imp__{}}},\n", words[0], words[1],
                           FunctionName(words));
    }
  }
  const nlohmann::json image{{"image_base", "82010000"},
                             {"image_size", "10000"},
                             {"code_base", "82010000"},
                             {"code_size", "10000"}};
  return fmt::format(
      "{}\n#include <qel/ppc.h>\n#include \"oracle/recompiled.h\"\n\n{}\n"
      "extern \"C\" const qel::oracle::RecompiledWords oracle_functions[] = {{\n{}    {{}}}};\n",
      codegen::TemplateRegistry().render("test/ppc_config_h", image), functions, table);
}

}  // namespace qel::oracle
