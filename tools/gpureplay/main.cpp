// gpureplay runs a scene on the GPU plug-in. See README.md.

#include <fmt/ranges.h>
#include <qel/log_config.h>

#include <CLI/CLI.hpp>

#include "gpureplay/listing.h"
#include "gpureplay/replay.h"

namespace qel::gpureplay {
namespace {

struct Arguments {
  std::string scene;
  std::string output;
  std::string cache;
  // Address and byte count of each --dump.
  std::vector<std::pair<u32, u32>> dumps;
  bool list = false;
  Variables variables;
};

void PrintMemory(const Replay& replay, u32 address, u32 size) {
  constexpr u32 kBytesPerLine = 16;
  const std::span<const u8> bytes = replay.Read(address, size);
  // The last line may be shorter: 20 bytes print as 16 and 4.
  for (u32 offset = 0; offset < size; offset += kBytesPerLine) {
    fmt::print("{:08X}: {:02X}\n", address + offset,
               fmt::join(bytes.subspan(offset, std::min(kBytesPerLine, size - offset)), " "));
  }
}

// RunFile returns once the GPU has gone idle, so the capture and the dumps after it see the
// finished scene. The result is the exit code: 1 if anything was logged as an error.
int Play(Arguments arguments) {
  // Taken out of the map because it is handled here; what stays in the map goes to Replay, which
  // throws for a name it cannot set.
  const auto level = arguments.variables.extract("log_level");
  InitLogging({.level = ParseLogLevelOr(level ? level.mapped() : "", spdlog::level::warn),
               .console = true});
  if (!arguments.dumps.empty()) {
    // What the GPU writes reaches a dump only if it is read back; emplace keeps a value given on
    // the command line.
    arguments.variables.emplace("readback_resolve", "full");
    arguments.variables.emplace("readback_memexport_fast", "false");
  }
  Replay replay({.variables = arguments.variables});
  if (!arguments.cache.empty()) {
    replay.graphics_system().InitializeShaderStorage(arguments.cache, /*title_id=*/0,
                                                     /*blocking=*/true);
  }
  replay.RunFile(arguments.scene);
  if (!arguments.output.empty()) replay.Capture().SavePng(arguments.output);
  for (const auto& [address, size] : arguments.dumps) PrintMemory(replay, address, size);
  return replay.Errors().empty() ? 0 : 1;
}

int Run(int argc, char** argv) {
  CLI::App app("Runs a scene on the GPU plug-in; tools/gpureplay/README.md describes scenes.");
  app.footer("Any other --NAME=VALUE sets a configuration variable.")->allow_extras();
  Arguments arguments;
  app.add_option("scene", arguments.scene)->required();
  app.add_option("-o,--output", arguments.output, "Saves the last presented frame as a PNG file");
  app.add_option("--dump", arguments.dumps, "Prints physical memory afterwards")
      ->delimiter(':')
      ->allow_extra_args(false)
      ->type_name("ADDRESS:BYTES");
  app.add_option("--cache", arguments.cache,
                 "Loads and stores shaders and pipelines in this folder")
      ->type_name("FOLDER");
  app.add_flag("--list", arguments.list, "Prints the scene's packets instead of running them");
  CLI11_PARSE(app, argc, argv);

  for (const std::string& option : app.remaining()) {
    const size_t equals = option.find('=');
    if (!option.starts_with("--") || equals == option.npos) {
      throw std::runtime_error(fmt::format("expected --NAME=VALUE, not '{}'", option));
    }
    // For "--log_level=info" equals is 11, so the name is the 9 characters from 2 on. A repeated
    // name keeps its last value.
    arguments.variables[option.substr(2, equals - 2)] = option.substr(equals + 1);
  }
  // Listing needs just the compiler, so no runtime or GPU is started.
  if (!arguments.list) return Play(std::move(arguments));
  fmt::print("{}", ListPackets(SceneCompiler().CompileFile(arguments.scene)));
  return 0;
}

}  // namespace
}  // namespace qel::gpureplay

int main(int argc, char** argv) {
  try {
    return qel::gpureplay::Run(argc, argv);
  } catch (const std::exception& error) {
    // Exit code 2 sets a run that failed with an exception apart from Play's 1 for logged errors.
    fmt::print(stderr, "gpureplay: {}\n", error.what());
    return 2;
  }
}
