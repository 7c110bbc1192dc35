// ucode assembles, disassembles, translates and checks guest shaders. See README.md.

#include <qel/filesystem/host_file.h>
#include <qel/filesystem/replace_file.h>
#include <qel/memory/byte_order.h>

#include <CLI/CLI.hpp>
#include <ranges>

#include "graphics/pipeline/shader/dxbc/flags.h"
#include "ucode/assembler.h"
#include "ucode/comparison.h"
#include "ucode/random_shader.h"
#include "ucode/translation.h"

namespace qel::ucode_tool {
namespace {

using namespace graphics;

// One set of arguments serves all the commands, and a command without an option sees its default.
// compare has no --stage, so it assembles for the vertex stage.
struct Arguments {
  std::string input;
  std::string output;
  std::string stage = "vertex";
  bool is_big_endian = false;
  u32 random_count = 0;
  u64 seed = 1;

  xenos::ShaderType shader_type() const {
    // The command line admits only the two names, so anything but "pixel" is "vertex".
    return stage == "pixel" ? xenos::ShaderType::kPixel : xenos::ShaderType::kVertex;
  }
};

std::string ReadFile(const std::string& path) {
  auto bytes = filesystem::ReadFileBytes(path);
  if (!bytes) throw std::runtime_error(fmt::format("cannot read {}", path));
  return std::move(*bytes);
}

// Writes the raw bytes of the values as they lie in memory, so T must be trivially copyable and
// any byte swap comes first.
template <typename T>
void WriteFile(const std::string& path, const std::vector<T>& values) {
  const std::string_view bytes(reinterpret_cast<const char*>(values.data()),
                               values.size() * sizeof(T));
  if (const std::error_code error = filesystem::ReplaceFile(path, bytes)) {
    throw std::runtime_error(fmt::format("cannot write {}: {}", path, error.message()));
  }
}

// Turns a syntax error into an exception that starts with the path, so the commands need no error
// handling of their own.
std::vector<u32> AssembleFile(const Arguments& arguments) {
  auto microcode = Assemble(ReadFile(arguments.input), arguments.shader_type());
  if (!microcode) {
    throw std::runtime_error(fmt::format("{}: {}", arguments.input, microcode.error()));
  }
  return std::move(*microcode);
}

int RunAssemble(const Arguments& arguments) {
  std::vector<u32> microcode = AssembleFile(arguments);
  if (arguments.is_big_endian) {
    for (u32& dword : microcode) dword = byte_swap(dword);
  }
  WriteFile(arguments.output, microcode);
  return 0;
}

int RunDisassemble(const Arguments& arguments) {
  const std::string bytes = ReadFile(arguments.input);
  // The bytes are read as dwords below, so a partial one at the end is refused rather than
  // dropped.
  if (bytes.size() % sizeof(u32)) {
    throw std::runtime_error(fmt::format("{} is not a whole number of dwords", arguments.input));
  }
  Shader shader(arguments.shader_type(), 0, reinterpret_cast<const u32*>(bytes.data()),
                bytes.size() / sizeof(u32), arguments.is_big_endian);
  string::StringBuffer text;
  shader.AnalyzeUcode(text);
  fmt::print("{}", shader.disassembly_text());
  return 0;
}

int RunTranslate(const Arguments& arguments) {
  const std::vector<u32> microcode = AssembleFile(arguments);
  DxbcShader shader(arguments.shader_type(), 0, microcode.data(), microcode.size(), false);
  const std::vector<u8>& container = Translate(shader).translated_binary();
  WriteFile(arguments.output, container);
  fmt::print("{}", DescribeContainer(container));
  return 0;
}

// Prints at most eight lines; CompareFile still gives the full count after them.
void PrintDifferences(const std::vector<std::string>& differences) {
  for (const std::string& line : differences | std::views::take(8)) fmt::print("{}\n", line);
}

int CompareFile(const Arguments& arguments) {
  const std::vector<u32> microcode = AssembleFile(arguments);
  const auto differences = Comparison().Run(microcode, ShaderInputs(arguments.seed));
  PrintDifferences(differences);
  fmt::print("{} vertices, {} differences\n", ShaderInputs::kVertexCount, differences.size());
  // The exit status tells the outcomes apart: 0 for equal, 1 for differences and 2, from main, for
  // an exception.
  return differences.empty() ? 0 : 1;
}

int CompareRandomShaders(const Arguments& arguments) {
  // One Comparison serves all the shaders, so it is constructed only once.
  Comparison comparison;
  u32 differing_count = 0;
  for (u32 i = 0; i < arguments.random_count; ++i) {
    // Runs with neighbouring seeds must not share shaders.
    const u64 seed = (arguments.seed << 32) + i;
    // The seed picks both the text and the inputs. With --seed 1 the shaders use 4294967296,
    // 4294967297 and so on; --seed 2 starts at 8589934592.
    const std::string text = GenerateRandomShader(seed);
    // Generated text has to assemble: value() throws otherwise, which ends the whole run.
    const auto differences =
        comparison.Run(Assemble(text, xenos::ShaderType::kVertex).value(), ShaderInputs(seed));
    if (differences.empty()) continue;
    ++differing_count;
    // Prints a command that repeats the case. It names the derived seed, since CompareFile passes
    // --seed to ShaderInputs unchanged.
    fmt::print("// ucode compare THIS_TEXT --seed {}\n{}", seed, text);
    PrintDifferences(differences);
    // Flushed so that the finding gets out even if a later shader brings the process down.
    std::fflush(stdout);
  }
  // This counts the shaders that differ, not single differences as in CompareFile.
  fmt::print("{} shaders, {} differences\n", arguments.random_count, differing_count);
  return differing_count ? 1 : 0;
}

int RunCompare(const Arguments& arguments) {
  return arguments.random_count ? CompareRandomShaders(arguments) : CompareFile(arguments);
}

int Run(int argc, char** argv) {
  CLI::App app("Works with guest shader microcode; tools/ucode/README.md describes the text.");
  app.require_subcommand(1);
  Arguments arguments;
  int status = 0;
  const auto add_command = [&](const char* name, const char* help, int (*run)(const Arguments&)) {
    // CLI11 calls this during the parse, once the options have been stored. `run` is captured by
    // value because the parameter is gone by then; `arguments` and `status` outlive the parse.
    return app.add_subcommand(name, help)->callback([&, run] { status = run(arguments); });
  };

  CLI::App* assemble = add_command("asm", "Assembles text", RunAssemble);
  CLI::App* disassemble = add_command("dis", "Prints microcode as text", RunDisassemble);
  CLI::App* translate = add_command("translate", "Translates text to DXBC", RunTranslate);
  CLI::App* compare = add_command(
      "compare", "Runs vertex shaders on the interpreter and on the GPU and compares", RunCompare);
  for (CLI::App* command : {assemble, disassemble, translate}) {
    command->add_option("file", arguments.input)->required();
    command->add_option("--stage", arguments.stage)->check(CLI::IsMember({"vertex", "pixel"}));
  }
  for (CLI::App* command : {assemble, disassemble}) {
    command->add_flag("--big-endian", arguments.is_big_endian,
                      "The microcode is in the guest's byte order, not in that of shader dumps");
  }
  for (CLI::App* command : {assemble, translate}) {
    command->add_option("-o,--output", arguments.output)->required();
  }
  for (CLI::App* command : {translate, compare}) {
    // The option writes straight into the flag's own storage, so it needs no field in Arguments.
    command->add_option("--dxbc_switch", FLAGS_dxbc_switch_storage_(),
                        "Whether control flow is a switch or a chain of ifs");
  }
  // Exactly one of the two must be given. As --random accepts only positive numbers, a
  // random_count of zero tells RunCompare that there is a file.
  CLI::App* shaders = compare->add_option_group("shaders")->require_option(1);
  shaders->add_option("file", arguments.input);
  shaders->add_option("--random", arguments.random_count, "Generates this many shaders")
      ->check(CLI::PositiveNumber);
  compare->add_option("--seed", arguments.seed, "Selects the inputs and the generated shaders");

  // On a bad command line or --help, this macro prints the message and returns from Run with
  // CLI11's own exit code.
  CLI11_PARSE(app, argc, argv);
  return status;
}

}  // namespace
}  // namespace qel::ucode_tool

int main(int argc, char** argv) {
  try {
    return qel::ucode_tool::Run(argc, argv);
  } catch (const std::exception& error) {
    fmt::print(stderr, "ucode: {}\n", error.what());
    return 2;
  }
}
