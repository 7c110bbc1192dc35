/*
 * Feeds flags from the command line, the environment and a TOML file, and saves them to such a
 * file again. The command line keeps its value even if a lower source is read later, and names
 * without a flag are held until FinalizeInit reports them. Saving writes the changed flags under a
 * fixed header and first puts aside what it would lose. The registry is global, hence the reset on
 * both sides of a test, while files go to a temporary directory.
 */
#include <qel/cvar.h>
#include <qel/log_config.h>
#include <stdlib.h>
#include <sys/resource.h>

#include <catch2/catch_test_macros.hpp>
#include <csignal>

#include "captured_log.h"
#include "temp_dir.h"

QEL_DEFINE_FLAG(bool, source_switch, false, "Sources", "");
// The range does not bind the command line and the environment: a 12 from there is taken, as the
// tests below show.
QEL_DEFINE_FLAG(int32_t, source_number, 0, "Sources", "").range(0, 9);
QEL_DEFINE_FLAG(std::string, source_text, "", "Sources/Text", "");

namespace {

using namespace qel::cvar;
using Texts = std::vector<std::string>;

constexpr const char* kHeader = "# Auto-generated cvar configuration\n";

class CleanRegistry {
 public:
  CleanRegistry() { testing::ResetAllForTesting(); }
  ~CleanRegistry() { testing::ResetAllForTesting(); }

 protected:
  // Init gets writable pointers into the strings, so the arguments are taken by value and stay
  // alive during the call. It returns the arguments that it did not use.
  Texts InitWith(Texts arguments) {
    std::vector<char*> line = {const_cast<char*>("program")};
    for (std::string& argument : arguments) line.push_back(argument.data());
    return Init(static_cast<int>(line.size()), line.data());
  }

  const qel::test::TempDir dir_;
};

TEST_CASE_METHOD(CleanRegistry, "the command line sets flags and gives back what is none") {
  // A switch needs no value, while a text takes the next argument even if that starts with a dash.
  // Whether 3 belongs to the unknown --later is open, so it is given back.
  CHECK(InitWith({"a", "--source_number=12", "-x", "--source_switch", "--source_text", "-t",
                  "--later", "3", "--no-more"}) == Texts{"a", "-x", "3"});
  CHECK(FLAGS_source_number_storage_() == 12);
  CHECK(FLAGS_source_switch_storage_());
  CHECK(FLAGS_source_text_storage_() == "-t");
  CHECK(GetFlagSource("source_text") == Source::CommandLine);

  const qel::test::CapturedLog log;
  FinalizeInit();
  CHECK(log.Messages() == Texts{"Config: unknown cvar 'later'", "Config: unknown cvar 'more'"});
}

TEST_CASE_METHOD(CleanRegistry, "a malformed option leaves the others in force") {
  InitWith({"--source_switch", "--source_number=x", "--source_number=2", "--source_text"});
  CHECK(FLAGS_source_switch_storage_());
  CHECK(FLAGS_source_number_storage_() == 2);
  // Being the last argument, --source_text found no value to take.
  CHECK(GetFlagSource("source_text") == Source::Default);
}

TEST_CASE_METHOD(CleanRegistry, "values that a flag does not know are pointed out") {
  const qel::test::CapturedLog log;
  InitWith({"--source_switch=ture", "--source_number=12"});
  LoadConfig(dir_.Write("config.toml", "log_noisy = 'on'"));
  CHECK(log.Messages()[0] == "Flag 'source_switch': 'ture' counts as false");
  CHECK(log.Messages()[1] == "Flag 'source_number': value 12 exceeds max (9)");
  CHECK(log.Messages()[2] == "Flag 'log_noisy': 'on' counts as false");
  CHECK_FALSE(FLAGS_source_switch_storage_());
  CHECK(FLAGS_source_number_storage_() == 12);
}

TEST_CASE_METHOD(CleanRegistry, "a switch and its opposite cancel each other out") {
  // The later option wins. The source stays the command line although the value equals the default
  // again.
  InitWith({"--source_switch", "--no-source_switch"});
  CHECK_FALSE(FLAGS_source_switch_storage_());
  CHECK(GetFlagSource("source_switch") == Source::CommandLine);
}

TEST_CASE_METHOD(CleanRegistry, "the environment gives way to the command line") {
  ::setenv("QEL_SOURCE_NUMBER", "12", 1);
  ::setenv("QEL_SOURCE_TEXT", "environment", 1);
  SetFlagFromCommandLine("source_text", "command line");
  // Applied after the command line, yet ranked below it. A variable's name is QEL_ and the flag's
  // name in capitals.
  ApplyEnvironment();
  ::unsetenv("QEL_SOURCE_NUMBER");
  ::unsetenv("QEL_SOURCE_TEXT");
  CHECK(FLAGS_source_number_storage_() == 12);
  CHECK(FLAGS_source_text_storage_() == "command line");
}

TEST_CASE_METHOD(CleanRegistry, "the keys of nested tables join to the names of flags") {
  SetFlagFromCommandLine("source_text", "command line");
  const qel::test::CapturedLog log;
  LoadConfig(dir_.Write("config.toml",
                        "log_level = 'warn'\n"
                        "source = {number = 2.7, switch = 'true', text = 'file', list = [1]}\n"
                        "[log]\n"
                        "level = 'debug'\n"
                        "[log.levels]\n"
                        "gpu = 'trace'\n"));
  FinalizeInit();
  // Both the top-level log_level and level in [log] lead to this flag, and the top-level key
  // prevails.
  CHECK(FLAGS_log_level_storage_() == "warn");
  CHECK(FLAGS_source_number_storage_() == 2);
  CHECK(FLAGS_source_switch_storage_());
  CHECK(FLAGS_source_text_storage_() == "command line");
  // FinalizeInit does not complain about gpu under [log.levels], so such keys are not treated as
  // unknown flags.
  CHECK(log.Messages() == Texts{"Config: unsupported type for key 'source_list'"});
}

TEST_CASE_METHOD(CleanRegistry,
                 "a broken configuration file is reported, kept and changes nothing") {
  const auto file = dir_.Write("config.toml", "source_number = 3\nsource_text = 'open\n");
  const qel::test::CapturedLog log;
  LoadConfig(file);
  REQUIRE(log.Messages().size() == 1);
  CHECK(log.Messages()[0].starts_with("Failed to parse config " + file.string() + ": line 2"));
  // The first line is valid by itself, but a file that does not parse as a whole sets nothing.
  CHECK(FLAGS_source_number_storage_() == 0);

  // The unreadable file is put aside as config.toml.bad before a new one takes its name. No flag
  // has changed, so the new one holds just the header.
  SaveConfig(file);
  CHECK(qel::test::ReadAll(file) == kHeader);
  CHECK(qel::test::ReadAll(dir_.path() / "config.toml.bad") ==
        "source_number = 3\nsource_text = 'open\n");
}

TEST_CASE_METHOD(CleanRegistry, "saved values read back unchanged") {
  const auto file = dir_.path() / "config.toml";
  SaveConfig(file);
  // Without changed flags and without an old file, none is created.
  CHECK_FALSE(exists(file));

  const std::string text = "C:\\games\\\"a\"\n\x01\x7F\u00E4";
  SetFlagByName("source_text", text);
  SetFlagByName("source_number", "4");
  SaveConfig(file);
  CHECK(qel::test::ReadAll(file) ==
        std::string(kHeader) +
            "source_number = 4\n"
            "source_text = \"C:\\\\games\\\\\\\"a\\\"\\n\\u0001\\u007F\u00E4\"\n");
  // The category has to match exactly: source_text is in Sources/Text and is left out.
  CHECK(SerializeToTOML("Sources") == "source_number = 4\n");

  testing::ResetAllForTesting();
  LoadConfig(file);
  CHECK(FLAGS_source_text_storage_() == text);

  // Once everything is reset, the old values must not come back at the next start.
  ResetAllToDefaults();
  SaveConfig(file);
  CHECK(qel::test::ReadAll(file) == kHeader);
}

TEST_CASE_METHOD(CleanRegistry, "what the user wrote is kept when a save would drop it") {
  const std::string text = "# mine\nsource_number = 3\nplugin_size = 4\n";
  const auto file = dir_.Write("config.toml", text);
  const auto owner_only = std::filesystem::perms::owner_read | std::filesystem::perms::owner_write;
  permissions(file, owner_only);
  LoadConfig(file);
  // A save drops the comment and the unknown plugin_size, so the first one copies the original to
  // config.toml.bak. The second must not replace that copy with the output of the first.
  for (const std::string number : {"3", "5"}) {
    SetFlagByName("source_number", number);
    SaveConfig(file);
    CHECK(qel::test::ReadAll(file) == kHeader + ("source_number = " + number + "\n"));
    CHECK(qel::test::ReadAll(dir_.path() / "config.toml.bak") == text);
  }
  CHECK(status(file).permissions() == owner_only);
}

TEST_CASE_METHOD(CleanRegistry, "a save that fails half-way leaves the old file whole") {
  const auto file = dir_.Write("config.toml", "source_number = 1\n");
  SetFlagByName("source_text", std::string(10000, 'x'));

  // A write beyond the size limit raises SIGXFSZ, which ends the process by default. With the
  // signal ignored, the write fails with an error that SaveConfig can report.
  const auto old_handler = std::signal(SIGXFSZ, SIG_IGN);
  rlimit old_limit;
  ::getrlimit(RLIMIT_FSIZE, &old_limit);
  // The hard limit stays, because an unprivileged process could not raise it again afterwards.
  const rlimit small = {.rlim_cur = 5000, .rlim_max = old_limit.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &small);
  const qel::test::CapturedLog log;
  SaveConfig(file);
  ::setrlimit(RLIMIT_FSIZE, &old_limit);
  std::signal(SIGXFSZ, old_handler);

  const std::string missing = dir_.path() / "missing/config.toml";
  SaveConfig(missing);
  CHECK(log.Messages() ==
        Texts{"SaveConfig: " + file.string() + ": File too large",
              "SaveConfig: failed to open " + missing + ": No such file or directory"});
  CHECK(qel::test::ReadAll(file) == "source_number = 1\n");
  // The single entry is config.toml itself, so no half-written temporary file is left beside it.
  CHECK(std::distance(std::filesystem::directory_iterator(dir_.path()), {}) == 1);
}

}  // namespace
