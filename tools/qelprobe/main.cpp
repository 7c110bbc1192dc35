// qelprobe runs pieces of the runtime by hand. Without a command it lists them.

#include <fmt/core.h>
#include <qel/cvar.h>
#include <qel/log_config.h>
#include <qel/path.h>

#include <charconv>
#include <sstream>
#include <stdexcept>

#include "command.h"

namespace qel::probe {
namespace {

// One row of the command table. The arguments string is more than help text: FindOption() reads it
// to learn which options the command takes and whether they need a value.
struct Command {
  const char* name;
  const char* arguments;
  const char* help;
  int (*run)(const Arguments&);
};

// The macro uses the name twice, as text and as the function to call, so a command must be called
// exactly like its function.
constexpr Command kCommands[] = {
#define QELPROBE_COMMAND(name, arguments, help) {#name, arguments, help, name},
#include "commands.inc"
#undef QELPROBE_COMMAND
};

// Understood by every command.
constexpr const char* kCommonOptions = "--config FILE --app NAME --dir FOLDER --keep BYTES";

const Command* FindCommand(std::string_view name) {
  for (const Command& command : kCommands) {
    if (name == command.name) return &command;
  }
  return nullptr;
}

enum class OptionKind { kUnknown, kSwitch, kWithValue };

// Looks the option up in a list like "--config FILE [--quiet]".
OptionKind FindOption(const std::string& list, const std::string& option) {
  std::string words = list;
  // The brackets only mark optional parts for the reader; "[--quiet]" has to match as "--quiet".
  std::erase_if(words, [](char c) { return c == '[' || c == ']'; });
  std::istringstream stream(words);
  for (std::string word; stream >> word;) {
    if (word != option) continue;
    // A following word without dashes is the placeholder of a value, as in "--config FILE". An
    // option followed by another option or by the end of the list is a switch.
    return stream >> word && !word.starts_with("--") ? OptionKind::kWithValue : OptionKind::kSwitch;
  }
  return OptionKind::kUnknown;
}

// Removes the command and the options that it or every command accepts from the command line. The
// rest is parsed as configuration variables, which would accept any option for variables that
// register later.
const Command* TakeOwnArguments(std::vector<char*>& line, Arguments& taken) {
  const Command* command = nullptr;
  std::vector<char*> rest = {line[0]};
  for (std::size_t i = 1; i < line.size(); ++i) {
    const std::string argument = line[i];
    // Only the first command name is taken; a later one stays a plain word. The command's own
    // options are known only from here on, so in front of the command they are left to the
    // configuration variables.
    if (!command && (command = FindCommand(argument))) continue;
    const std::size_t equals = argument.find('=');
    const std::string option = argument.substr(0, equals);
    const std::string known =
        std::string(kCommonOptions) + " " + (command ? command->arguments : "");
    const OptionKind kind = FindOption(known, option);
    if (kind == OptionKind::kUnknown || !option.starts_with("--")) {
      rest.push_back(line[i]);
    } else if (kind == OptionKind::kSwitch) {
      taken.options[option.substr(2)] = "";
    } else if (equals != argument.npos) {
      taken.options[option.substr(2)] = argument.substr(equals + 1);
    } else if (i + 1 < line.size()) {
      // Takes the next argument whatever it looks like and skips it: in "--app log mem" the word
      // log is the name and mem the command.
      taken.options[option.substr(2)] = line[++i];
    } else {
      throw std::runtime_error(option + " needs a value");
    }
  }
  line = std::move(rest);
  return command;
}

void StartLogging(const Arguments& arguments) {
  // A log_level that nobody set is passed on as empty text instead of its default, so that
  // BuildLogConfig() can tell the two cases apart.
  const bool chosen = cvar::GetFlagSource("log_level") != cvar::Source::Default;
  LogConfig config =
      BuildLogConfig(chosen ? cvar::GetFlagByName("log_level") : "",
                     ParseCategoryLevelsFromConfig(to_path(arguments.Get("config"))));
  ApplyLogCvarOverrides(config);
  config.console = true;
  config.app_name = arguments.Get("app");
  config.log_dir = to_path(arguments.Get("dir"));
  config.max_total_log_bytes = arguments.Number("keep", 0);
  InitLogging(config);
  RegisterLogLevelCallback();
}

int Usage() {
  fmt::print(stderr, "usage: qelprobe COMMAND [{}] [--VARIABLE=VALUE]...\n\n", kCommonOptions);
  for (const auto& [name, arguments, help, run] : kCommands) {
    fmt::print(stderr, "  {:<28} {}\n", fmt::format("{} {}", name, arguments), help);
  }
  return 2;
}

// The order matters. The tool's own options must be gone before cvar::Init() sees the line, and
// the file, the environment and FinalizeInit() come before StartLogging(), which reads log_level.
int Run(std::vector<char*> line) {
  Arguments arguments;
  const Command* command = TakeOwnArguments(line, arguments);
  if (!command) return Usage();
  arguments.plain = cvar::Init(static_cast<int>(line.size()), line.data());
  if (arguments.Has("config")) cvar::LoadConfig(to_path(arguments.Get("config")));
  cvar::ApplyEnvironment();
  cvar::FinalizeInit();
  StartLogging(arguments);
  return command->run(arguments);
}

}  // namespace

std::uint64_t Arguments::Number(const std::string& option, std::uint64_t otherwise) const {
  if (!Has(option)) return otherwise;
  const std::string text = Get(option);
  std::uint64_t number = 0;
  const char* end = text.data() + text.size();
  // The whole text must be a number: "12x" leaves its end unread, and an empty text or "-1" does
  // not parse at all.
  if (const auto read = std::from_chars(text.data(), end, number);
      read.ec != std::errc() || read.ptr != end) {
    throw std::runtime_error("--" + option + " needs a number, not '" + text + "'");
  }
  return number;
}

}  // namespace qel::probe

// Exceptions end with code 2, the same as a missing command; otherwise the code is the command's
// own.
int main(int argc, char** argv) {
  try {
    return qel::probe::Run({argv, argv + argc});
  } catch (const std::exception& error) {
    fmt::print(stderr, "qelprobe: {}\n", error.what());
    return 2;
  }
}
