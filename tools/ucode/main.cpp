// ucode assembles and disassembles guest shader microcode. See README.md.

#include <qel/filesystem/host_file.h>
#include <qel/filesystem/replace_file.h>
#include <qel/memory/byte_order.h>

#include <CLI/CLI.hpp>
#include <cstring>

#include "graphics/pipeline/shader/shader.h"
#include "ucode/assembler.h"

namespace qel::ucode_tool {
namespace {

using namespace graphics;

struct Arguments {
  std::string input;
  std::string output;
  std::string stage = "vertex";
  bool is_big_endian = false;

  xenos::ShaderType shader_type() const {
    return stage == "pixel" ? xenos::ShaderType::kPixel : xenos::ShaderType::kVertex;
  }
};

std::string ReadFile(const std::string& path) {
  auto bytes = filesystem::ReadFileBytes(path);
  if (!bytes) throw std::runtime_error(fmt::format("cannot read {}", path));
  return std::move(*bytes);
}

template <typename T>
void WriteFile(const std::string& path, const std::vector<T>& values) {
  const std::string_view bytes(reinterpret_cast<const char*>(values.data()),
                               values.size() * sizeof(T));
  if (const std::error_code error = filesystem::ReplaceFile(path, bytes)) {
    throw std::runtime_error(fmt::format("cannot write {}: {}", path, error.message()));
  }
}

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

int Run(int argc, char** argv) {
  CLI::App app("Works with guest shader microcode; tools/ucode/README.md describes the text.");
  app.require_subcommand(1);
  Arguments arguments;
  int status = 0;
  const auto add_command = [&](const char* name, const char* help, int (*run)(const Arguments&)) {
    return app.add_subcommand(name, help)->callback([&, run] { status = run(arguments); });
  };

  CLI::App* assemble = add_command("asm", "Assembles text", RunAssemble);
  CLI::App* disassemble = add_command("dis", "Prints microcode as text", RunDisassemble);
  for (CLI::App* command : {assemble, disassemble}) {
    command->add_option("file", arguments.input)->required();
    command->add_option("--stage", arguments.stage)->check(CLI::IsMember({"vertex", "pixel"}));
    command->add_flag("--big-endian", arguments.is_big_endian,
                      "The microcode is in the guest's byte order, not in that of shader dumps");
  }
  assemble->add_option("-o,--output", arguments.output)->required();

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
