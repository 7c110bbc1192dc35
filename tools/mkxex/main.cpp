// mkxex packs a linked guest program into the container that the console loads.

#include <fmt/core.h>

#include <CLI/CLI.hpp>
#include <charconv>
#include <fstream>
#include <stdexcept>

#include "guest_program.h"
#include "system/loader/image_cipher.h"
#include "xex_writer.h"

namespace qel::mkxex {
namespace {

using namespace runtime;

struct Arguments {
  std::string input;
  std::string output;
  bool dll = false;
  // Kept as text because ParseHex reads it as hexadecimal with or without leading zeros.
  std::string title_id = "00000000";
  std::vector<std::string> resources;
  xex2_compression compression = xex2_compression::kNone;
  std::string console_key;
};

Bytes ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) throw std::runtime_error("cannot read " + path);
  // The stream buffer iterator takes the bytes as they are, without skipping white space. The
  // default one marks the end.
  return {std::istreambuf_iterator<char>(file), {}};
}

void WriteFile(const std::string& path, const Bytes& bytes) {
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  // Flushing forces out buffered bytes, so that a full disk is noticed here; the destructor would
  // not report it. A file that could not be opened fails this test too.
  if (!file.flush()) throw std::runtime_error("cannot write " + path);
}

u32 ParseHex(std::string_view text) {
  u32 value = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value, 16);
  // The second test refuses trailing characters. "1F" gives 31, but "0x1F" stops at the x and
  // throws. Empty text and values over 32 bits set error.
  if (error != std::errc() || end != text.end()) {
    throw std::runtime_error(fmt::format("'{}' is no hexadecimal number", text));
  }
  return value;
}

ResourceFile ReadResource(const std::string& argument) {
  const std::size_t equals = argument.find('=');
  if (equals == argument.npos) throw std::runtime_error("--resource needs NAME=FILE");
  // The split is at the first equals sign, so a path may contain others: `icon=a=b.png` reads the
  // file `a=b.png`. The length of the name is checked later, in AddResources.
  return {argument.substr(0, equals), ReadFile(argument.substr(equals + 1))};
}

void Run(const Arguments& arguments) {
  std::vector<ResourceFile> resources;
  for (const std::string& resource : arguments.resources) {
    resources.push_back(ReadResource(resource));
  }
  XexOptions options{.module_flags = arguments.dll ? kXexDll : kXexTitle,
                     .compression = arguments.compression};
  const xex2_opt_execution_info execution{
      .title_id = ParseHex(arguments.title_id), .disc_number = 1, .disc_count = 1};
  // WriteXex adds the records that it derives from the program to this one.
  options.records[xex2_header_keys::kExecutionInfo] = ToBytes(execution);
  if (!arguments.console_key.empty()) {
    options.console_key = ParseImageKey(arguments.console_key);
    // ParseImageKey returns no value for text that it cannot use. Without this test, WriteXex
    // would take the missing key to mean that no encryption is wanted.
    if (!options.console_key) throw std::runtime_error("--encrypt needs 32 hexadecimal digits");
  }
  // The arguments are evaluated first, so the output is opened, and an old file emptied, after the
  // conversion has succeeded.
  WriteFile(arguments.output, WriteXex(MakeProgram(ReadFile(arguments.input), resources), options));
}

}  // namespace
}  // namespace qel::mkxex

int main(int argc, char** argv) {
  using namespace qel::mkxex;
  const std::map<std::string, xex2_compression> compressions = {{"none", xex2_compression::kNone},
                                                                {"basic", xex2_compression::kBasic},
                                                                {"lzx", xex2_compression::kNormal}};
  Arguments arguments;
  CLI::App app("Packs a linked guest program into a XEX image");
  app.add_option("input", arguments.input, "32-bit big-endian PowerPC ELF file")->required();
  app.add_option("-o,--output", arguments.output, "the image to write")->required();
  app.add_flag("--dll", arguments.dll, "make a library of the title, not its executable");
  app.add_option("--title-id", arguments.title_id, "hexadecimal");
  app.add_option("--resource", arguments.resources,
                 "NAME=FILE; the title's own data is named by the title id in 8 digits");
  // The transformer replaces the names with the values of the enum before they are stored, and an
  // unknown name is an error of parsing.
  app.add_option("--compress", arguments.compression, "none, basic or lzx")
      ->transform(CLI::CheckedTransformer(compressions));
  app.add_option("--encrypt", arguments.console_key, "encrypt for a console with this key");
  // On wrong arguments or --help this macro returns from main itself, so Run sees a complete set.
  CLI11_PARSE(app, argc, argv);
  try {
    Run(arguments);
  } catch (const std::exception& error) {
    fmt::print(stderr, "mkxex: {}\n", error.what());
    return EXIT_FAILURE;
  }
}
