/*
 * Turns linked PPC test binaries and their annotated assembly into the sources of a test program.
 * Parsing the command line only stores an action; running it collects the .bin files in order and
 * hands them one by one to AddBinary, which appends functions, code and tests to one shared
 * TestProgram. There, the .map file tells where the functions begin, and their labels connect the
 * annotations in the .s file with the recompiled functions. The output files are rendered from one
 * JSON object after the last binary, so an error in any binary leaves them untouched.
 */
#include "qelvane/commands/recompile_tests_command.h"

#include <fmt/format.h>
#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/types.h>

#include <CLI/CLI.hpp>
#include <filesystem>
#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/builders/emit_environment.h"
#include "codegen/output/escape.h"
#include "codegen/output/whole_file.h"
#include "codegen/templates/template_registry.h"
#include "qelvane/commands/test_module.h"
#include "qelvane/commands/test_specs.h"
#include "qelvane/console.h"

namespace qelvane::cli {
namespace {

namespace codegen = qel::codegen;
using nlohmann::json;

// Where every test binary is linked to run.
constexpr u32 kImageBase = 0x82010000;

// The symbols of a test binary by address.
using SymbolMap = std::map<u32, std::string>;

// A map that cannot be parsed gives an empty result, which AddBinary reports together with a map
// that has no usable symbols. Names that begin with a dot are left out. Of several symbols at one
// address, the last one read stays.
SymbolMap LoadSymbolMap(const std::filesystem::path& path) {
  SymbolMap symbols;
  const auto parsed = qel::runtime::ParseNmMap(path, {.address_offset = kImageBase});
  if (!parsed) return symbols;
  for (const qel::runtime::BinarySymbol& symbol : *parsed) {
    if (!symbol.name.starts_with('.')) symbols[symbol.address] = symbol.name;
  }
  return symbols;
}

// The first match decides, so the order of the tests matters: "instr_fadd" is arithmetic although
// it also has "_f", and "instr_vand" is logical although it has "_v". "instr_fmr" matches none of
// the earlier words and becomes floating_point.
std::string_view TestCategory(std::string_view stem) {
  const auto has = [&](auto... words) { return (stem.contains(words) || ...); };
  if (has("add", "sub", "mul", "div")) return "arithmetic";
  if (has("cmp")) return "comparison";
  if (has("and", "or", "rl")) return "logical";
  if (stem.starts_with("f") || has("_f")) return "floating_point";
  if (stem.starts_with("v") || has("_v")) return "vector";
  if (stem.starts_with("l") || stem.starts_with("st")) return "memory";
  return "misc";
}

// The stem and the label without what they have in common: "add.test_2" for test_add_2 in
// instr_add.
std::string TestName(std::string_view stem, std::string_view label) {
  // The 6 is the length of "instr_". In instr_add, the label "test_add" becomes "add.test".
  if (stem.starts_with("instr_")) {
    const std::string_view mnemonic = stem.substr(6);
    const std::string prefix = fmt::format("test_{}", mnemonic);
    if (label == prefix) return fmt::format("{}.test", mnemonic);
    // The underscore belongs to the comparison, so that a longer mnemonic is not cut in the
    // middle: "test_addc_1" in instr_add stays whole and gives "add.test_addc_1".
    if (label.starts_with(prefix + "_")) {
      return fmt::format("{}.test_{}", mnemonic, label.substr(prefix.size() + 1));
    }
    return fmt::format("{}.{}", mnemonic, label);
  }
  if (stem.starts_with("seq_")) return fmt::format("seq.{}", label);
  return fmt::format("{}.{}", stem, label);
}

// The type tells the templates how to read the value. A vector has its four words in "values"
// besides the text as written, which the other types rely on alone.
json RegisterToJson(const RegisterValue& value) {
  json object{{"reg", value.name}, {"value", value.value}};
  if (value.name == "cr") {
    object["type"] = "cr";
  } else if (value.is_vector()) {
    object["type"] = "vector";
    object["values"] = value.words;
  } else {
    object["type"] = value.is_float() ? "float" : "gpr";
  }
  return object;
}

// Offsets and values are text in hexadecimal without a prefix. The eleventh byte, if it is 15,
// becomes offset "A" and value "0F".
json MemoryToJson(const MemoryValue& value) {
  json bytes = json::array();
  for (std::size_t i = 0; i < value.bytes.size(); ++i) {
    bytes.push_back(
        {{"offset", fmt::format("{:X}", i)}, {"value", fmt::format("{:02X}", value.bytes[i])}});
  }
  return {{"address", value.address}, {"bytes", std::move(bytes)}};
}

json StateToJson(const MachineState& state) {
  // Both arrays exist from the start, so a state without registers or memory gives empty lists and
  // not null or absent keys.
  json object{{"registers", json::array()}, {"memory", json::array()}};
  for (const RegisterValue& value : state.registers) {
    object["registers"].push_back(RegisterToJson(value));
  }
  for (const MemoryValue& value : state.memory) object["memory"].push_back(MemoryToJson(value));
  return object;
}

json TestToJson(std::string_view stem, const TestSpec& test) {
  return {{"name", TestName(stem, test.label)},
          {"category", TestCategory(stem)},
          {"stem", stem},
          {"symbol", test.symbol},
          {"inputs", StateToJson(test.inputs)},
          {"outputs", StateToJson(test.outputs)}};
}

// What the generated program consists of.
struct TestProgram {
  // A default json is null; as arrays, both lists can be looped over even if no binary adds to
  // them.
  json functions = json::array();
  json tests = json::array();
  std::string code;
};

// Appends one binary's share to the program. Errors are returned for a name that is no identifier
// and for a faulty annotation, and these end the whole run. A binary that cannot be read, is empty
// or has no symbols is skipped with success, so that the others still get their turn.
std::expected<void, qel::Error> AddBinary(const std::filesystem::path& path,
                                          const std::string& asm_dir,
                                          const codegen::RecompilerConfig& config,
                                          TestProgram& program) {
  const std::string stem = path.stem().string();
  if (!codegen::IsIdentifier(stem)) {
    return qel::Fail(
        qel::Error::kBadInput,
        "{}: the functions of this binary are named after it, so its name must consist "
        "of letters, digits and underscores, and not begin with a digit",
        qel::path_to_utf8(path));
  }
  QEL_LOG_DEBUG(qel::log::core, "Processing binary file: {}", stem);
  const std::optional<std::string> image = qel::filesystem::ReadFileBytes(path);
  if (!image) {
    QEL_LOG_WARN(qel::log::core, "Failed to load binary file: {}", qel::path_to_utf8(path));
    return {};
  }
  if (image->empty()) return {};
  const std::filesystem::path map_path = std::filesystem::path(path).replace_extension(".map");
  const SymbolMap symbols = LoadSymbolMap(map_path);
  if (symbols.empty()) {
    QEL_LOG_ERROR(qel::log::core, "No symbols found in map file: {}", qel::path_to_utf8(map_path));
    return {};
  }

  // The module stores a pointer into the image instead of a copy, so the image must stay alive and
  // unchanged for as long as the module is used. It is declared earlier and hence destroyed later.
  codegen::TestModule module;
  module.set_name(stem);
  module.Load(kImageBase, *image);
  codegen::CodegenContext context(codegen::BinaryView::fromModule(module), config);
  codegen::AddTestFunctions(context, stem, symbols);

  // The environment holds plain pointers into the context and must not outlive it.
  const codegen::EmitEnvironment environment{
      .binary_view = context.binary_view.get(), .config = &context.config, .graph = &context.graph};
  std::unordered_map<std::string, std::string> names_by_label;
  for (const codegen::FunctionNode& function : context.graph.functions()) {
    program.functions.push_back({{"name", function.name}});
    program.code += function.emitCpp(environment);
    // AddTestFunctions takes the functions' addresses from the keys of this same map, so at()
    // finds them. If two addresses share a label, emplace keeps the first.
    names_by_label.emplace(symbols.at(function.address), function.name);
  }
  program.code += '\n';
  QEL_LOG_DEBUG(qel::log::core, "  Found {} functions", names_by_label.size());
  // Without functions, no label in the assembly file could match, so it is not read.
  if (names_by_label.empty()) return {};

  const std::filesystem::path source = std::filesystem::path(asm_dir) / (stem + ".s");
  const auto tests = ParseTestSpecs(source, names_by_label);
  if (!tests) return std::unexpected(tests.error());
  for (const TestSpec& test : *tests) program.tests.push_back(TestToJson(stem, test));
  return {};
}

}  // namespace

std::expected<void, qel::Error> RecompileTests(const RecompileTestsArgs& args,
                                               const codegen::RecompilerConfig& config) {
  const ui::KeyValue rows[] = {
      {"Bin dir", args.bin_dir}, {"ASM dir", args.asm_dir}, {"Output dir", args.output_dir}};
  ui::KeyValues("Recompiling PPC tests:", rows);
  // This overload throws if the folder cannot be created, unlike the errors below, which are
  // returned.
  std::filesystem::create_directories(args.output_dir);

  // In order, so that the same binaries always give the same program.
  std::set<std::filesystem::path> binaries;
  for (const auto& entry : std::filesystem::directory_iterator(args.bin_dir)) {
    const std::filesystem::path& path = entry.path();
    if (path.extension() == ".bin") binaries.insert(path);
    // A map without a binary is only worth a warning: the loop below starts from the binaries and
    // never looks at it.
    if (path.extension() == ".map" &&
        !exists(std::filesystem::path(path).replace_extension(".bin"))) {
      QEL_LOG_WARN(qel::log::core, "No binary for map file: {}", qel::path_to_utf8(path));
    }
  }
  TestProgram program;
  for (const std::filesystem::path& path : binaries) {
    // The first error ends the run before a file is written.
    if (auto added = AddBinary(path, args.asm_dir, config, program); !added) return added;
  }
  QEL_LOG_TRACE(qel::log::core, "Generated {} test cases", program.tests.size());

  // The parts are moved out of the program, which must not be used after this; that is why the
  // number of tests is logged before. The base is passed as "82010000", in hexadecimal without a
  // prefix.
  const json data{{"functions", std::move(program.functions)},
                  {"functions_code", std::move(program.code)},
                  {"image_base", fmt::format("{:X}", kImageBase)},
                  {"image_size", "100000"},
                  {"code_base", fmt::format("{:X}", kImageBase)},
                  {"code_size", "100000"},
                  {"tests", std::move(program.tests)}};
  static constexpr std::pair<const char*, const char*> kFiles[] = {
      {"ppc_config.h", "test/ppc_config_h"},
      {"ppc_test_decls.h", "test/ppc_test_decls_h"},
      {"ppc_test_functions.cpp", "test/ppc_test_functions_cpp"},
      {"ppc_test_cases.cpp", "test/ppc_test_cases_cpp"},
  };
  codegen::TemplateRegistry templates;
  for (const auto& [name, id] : kFiles) {
    const std::filesystem::path path = std::filesystem::path(args.output_dir) / name;
    // Only kFailed counts as an error. Files earlier in the list have been dealt with by then and
    // are not rolled back.
    if (codegen::WriteFileIfChanged(path, templates.render(id, data)) ==
        codegen::WriteOutcome::kFailed) {
      return qel::Fail(qel::Error::kFailed, "Failed to write {}", qel::path_to_utf8(path));
    }
  }
  return {};
}

void RegisterRecompileTests(CLI::App& app, const CliContext&, Action& action) {
  // The options keep references to these strings, and parsing fills them after this function has
  // returned. The callback and the action share the ownership, so the strings live until the work
  // is done.
  const auto args = std::make_shared<RecompileTestsArgs>();
  CLI::App* command =
      app.add_subcommand("recompile-tests", "Generate Catch2 tests from PPC assembly");
  // Options that the subcommand does not know are passed on to the parent, so global ones may also
  // follow the subcommand's name.
  command->fallthrough();
  const auto add_path = [&](const char* name, std::string& value, const char* description) {
    command->add_option(name, value, description)->required()->type_name("PATH");
  };
  add_path("--bin-dir", args->bin_dir, "Directory containing linked .bin and .map files");
  add_path("--asm-dir", args->asm_dir, "Directory containing .s assembly source files");
  add_path("--output", args->output_dir, "Output path for recompile-tests");
  // The action is captured by reference and must outlive the parsing. The callback only stores the
  // work, which then runs with a default configuration when the action is called.
  command->callback([args, &action] { action = [args] { return RecompileTests(*args, {}); }; });
}

}  // namespace qelvane::cli
