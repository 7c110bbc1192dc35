#include <dlfcn.h>
#include <fmt/format.h>
#include <qel/log_config.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <map>
#include <random>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "codegen/instructions/disassembler.h"
#include "oracle/answers.h"
#include "oracle/judgement.h"
#include "oracle/recompiled.h"
#include "oracle/trials.h"

// Compares generated code with what a guest processor does.
//
//   oracle write FILE SEED                   the C++ source of the generated functions
//   oracle check LIBRARY RESULTS [NAME..]    compares them with recorded results
//   oracle record LIBRARY RESULTS            records the results of a guest processor
//   oracle random LIBRARY SECONDS [NAME..]   compares them with a guest processor on random
//   registers

namespace qel::oracle {
namespace {

std::span<const RecompiledWords> LoadFunctions(const char* library) {
  void* const handle = dlopen(library, RTLD_NOW);
  if (!handle) throw std::runtime_error(dlerror());
  const auto* const first = static_cast<const RecompiledWords*>(dlsym(handle, "oracle_functions"));
  if (!first) throw std::runtime_error(dlerror());
  const auto* last = first;
  while (last->function) ++last;
  return {first, last};
}

// Each function on `count` states, from number `first` on. Without names, all are meant.
std::vector<Trial> MakeTrials(std::span<const RecompiledWords> functions, std::span<char*> names,
                              int first, int count, u64 seed) {
  std::vector<Trial> trials;
  for (const auto& [words, function] : functions) {
    const codegen::Opcode& opcode = *codegen::FindOpcode(words[1]);
    if (!names.empty() && std::ranges::find(names, std::string_view(opcode.name)) == names.end())
      continue;
    for (int i = first; i < first + count; ++i)
      trials.push_back({&opcode, words, function, MakeState(opcode, words, i, seed)});
  }
  return trials;
}

// Counts cases and differences for each instruction, and prints them.
class Report {
 public:
  void Judge(const Trial& trial, const GuestState& expected) {
    Row& row = rows_[trial.opcode->name];
    ++row.cases;
    const std::string difference =
        FindDifferences(*trial.opcode, expected, RunRecompiled(trial.recompiled, trial.before));
    if (!difference.empty() && ++row.differences <= 3) {
      const std::string operands = codegen::DisassembleInstruction(0, trial.words[1]).text;
      row.details += fmt::format("    {} {} ({:08x}):{}\n", trial.opcode->name, operands,
                                 trial.words[1], difference);
    }
  }

  // Prints a line for each instruction, or for those with differences. Returns whether there was
  // one.
  bool Print(bool all) const {
    int cases = 0, differences = 0;
    for (const auto& [name, row] : rows_) {
      if (all || row.differences != 0) {
        fmt::print("{:<13}{:>8} cases {:>6} differences\n{}", name, row.cases, row.differences,
                   row.details);
      }
      cases += row.cases;
      differences += row.differences;
    }
    fmt::print("{} instructions, {} cases, {} differences\n", rows_.size(), cases, differences);
    return differences != 0 || cases == 0;
  }

 private:
  struct Row {
    int cases = 0;
    int differences = 0;
    std::string details;
  };
  std::map<std::string_view, Row> rows_;
};

// The instructions that have an emitter and are not tried, under the reason for it.
std::string DescribeSkipped() {
  std::map<std::string_view, std::string> names;
  for (const codegen::Opcode& opcode : codegen::AllOpcodes()) {
    const std::string_view reason = ReasonToSkip(opcode);
    if (!reason.empty() && HasEmitter({kNop, opcode.value}))
      names[reason] += fmt::format(" {}", opcode.name);
  }
  std::string text;
  for (const auto& [reason, list] : names) text += fmt::format("Not tried, {}:{}\n", reason, list);
  return text;
}

// The recorded results have one line for each trial: this, and what the instruction changes.
constexpr int kRecordedStates = 2;
std::string Title(const Trial& trial) {
  return fmt::format("{} {:08x}", trial.opcode->name, trial.words[1]);
}

int Check(std::span<const RecompiledWords> functions, const char* results, std::span<char*> names) {
  std::ifstream file(results);
  Report report;
  for (const Trial& trial : MakeTrials(functions, names, 0, kRecordedStates, 0)) {
    const std::string title = Title(trial);
    std::string line;
    do {
      if (!std::getline(file, line))
        throw std::runtime_error(
            fmt::format("{} has no result for {}; record it anew", results, title));
    } while (!line.starts_with(title));
    GuestState expected = trial.before;
    ApplyChanges(std::string_view(line).substr(title.size()), expected);
    report.Judge(trial, expected);
  }
  const bool differs = report.Print(true);
  if (names.empty()) fmt::print("{}", DescribeSkipped());
  return differs;
}

int Record(std::span<const RecompiledWords> functions, const char* results) {
  const std::vector<Trial> trials = MakeTrials(functions, {}, 0, kRecordedStates, 0);
  const std::vector<GuestState> answers = AskProcessor(trials);
  std::ofstream file(results);
  for (std::size_t i = 0; i < trials.size(); ++i)
    file << Title(trials[i]) << DescribeChanges(trials[i].before, answers[i]) << '\n';
  return file.good() ? EXIT_SUCCESS : EXIT_FAILURE;
}

// An emulator translates words anew when they change, so each meets some states in a row.
constexpr int kStatesAtOnce = 16;

int Random(std::span<const RecompiledWords> functions, int seconds, std::span<char*> names) {
  using std::chrono::steady_clock;
  const auto end = steady_clock::now() + std::chrono::seconds(seconds);
  const u64 seed = std::random_device()();
  Report report;
  for (int first = 0; steady_clock::now() < end; first += kStatesAtOnce) {
    const std::vector<Trial> trials = MakeTrials(functions, names, first, kStatesAtOnce, seed);
    const std::vector<GuestState> answers = AskProcessor(trials);
    for (std::size_t i = 0; i < trials.size(); ++i) report.Judge(trials[i], answers[i]);
  }
  return report.Print(false);
}

int Run(std::span<char*> arguments) {
  const std::string_view command = arguments.size() < 3 ? "" : arguments[0];
  if (command == "write") {
    std::ofstream file(arguments[1]);
    file << WriteFunctions(std::strtoull(arguments[2], nullptr, 10));
    return file.good() ? EXIT_SUCCESS : EXIT_FAILURE;
  }
  const std::span<char*> names = arguments.subspan(std::min<std::size_t>(3, arguments.size()));
  if (command == "check") return Check(LoadFunctions(arguments[1]), arguments[2], names);
  if (command == "record") return Record(LoadFunctions(arguments[1]), arguments[2]);
  if (command == "random")
    return Random(LoadFunctions(arguments[1]), std::atoi(arguments[2]), names);
  throw std::runtime_error("usage: oracle write|check|record|random ...");
}

}  // namespace
}  // namespace qel::oracle

int main(int argc, char** argv) {
  // The recompiler warns of each instruction that has no emitter.
  qel::InitLogging({.level = spdlog::level::err});
  try {
    return qel::oracle::Run({argv + 1, argv + argc});
  } catch (const std::exception& error) {
    fmt::print(stderr, "oracle: {}\n", error.what());
    return EXIT_FAILURE;
  }
}
