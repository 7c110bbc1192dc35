#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <cstdlib>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

#include "built_game.h"
#include "error.h"
#include "file.h"
#include "reporter.h"
#include "temp_dir.h"

namespace orrun::test {

namespace fs = std::filesystem;
using qel::test::ReadAll;
using qel::test::TempDir;
using Lines = std::vector<std::string>;

class RecordingReporter : public Reporter {
 public:
  void progress(double percent, const std::string& text) override {
    Add(progresses, fmt::format("{:.1f} {}", percent, text));
  }
  void log(const std::string& line) override { Add(lines, line); }
  void step(const std::string&, const std::string& step, StepState state,
            const std::string& message) override {
    Add(steps, fmt::format("{} {}: {}", step, name_of(state), message));
  }

  bool Logged(const std::string& line) const { return std::ranges::count(lines, line) > 0; }

  Lines progresses, lines, steps;

 private:
  void Add(Lines& list, std::string entry) {
    const std::lock_guard lock(mutex_);
    list.push_back(std::move(entry));
  }

  std::mutex mutex_;
};

// The text of the Error that `action` throws.
std::string ErrorOf(auto action) {
  try {
    action();
  } catch (const Error& error) {
    return error.what();
  }
  return "no error";
}

class ScopedVariable {
 public:
  ScopedVariable(const char* name, const std::string& value) : name_(name) {
    if (const char* old = std::getenv(name)) old_ = old;
    ::setenv(name, value.c_str(), 1);
  }
  ~ScopedVariable() { old_ ? ::setenv(name_, old_->c_str(), 1) : ::unsetenv(name_); }

 private:
  const char* name_;
  std::optional<std::string> old_;
};

// A temporary folder with a repository in repo/, whose build scripts do nothing.
struct Workspace : TempDir {
  static constexpr char kBuildFolder[] = "repo/port/out/build/linux-amd64-relwithdebinfo/";

  Workspace() {
    Write("repo/tools/setup.sh", "");
    Write("repo/tools/build.sh", "");
    fs::create_directories(repo / "port");
  }

  void WriteScript(const std::string& name, const std::string& body) const {
    fs::permissions(Write(name, "#!/bin/sh\n" + body + "\n"), fs::perms::owner_all);
  }

  void AddGameFiles() const { Write("repo/port/assets/default.xex", ReadAll(GAME_IMAGE)); }

  // As a finished build leaves it.
  void AddGame(const std::string& body) const {
    AddGameFiles();
    WriteScript(std::string(kBuildFolder) + kGameProgram, body);
    write_build_record(build, kGameDigest);
  }

  // A pack in pack/ whose CMake runs the shell commands given for the stages "configure",
  // "codegen" and "compile", in the port's folder and with the build folder in $build. The stages
  // are appended to the file "calls".
  void AddPack(const std::string& configure = "", const std::string& codegen = "",
               const std::string& compile = "touch $build/orrun") const {
    Write("pack/llvm/bin/clang++", "");
    fs::create_directories(pack / "qelvane-sdk/linux-amd64");
    fs::create_directories(pack / "plugin");
    WriteScript("pack/codegen/qelvanerd", "exit 1");
    WriteScript(
        "pack/cmake/bin/cmake",
        fmt::format(R"(
        calls={0}/calls generated=generated/default
        case "$*" in
          --preset*) for build; do :; done; mkdir -p $build; echo configure >>$calls; {1} ;;
          *orrun_codegen) echo codegen >>$calls; mkdir -p $generated; touch $generated/sources.cmake
                          {2} ;;
          *) build=$2; echo compile >>$calls; {3} ;;
        esac)",
                    path().string(), configure.empty() ? ":" : configure, codegen, compile));
  }

  // Makes the pack one that downloads libraries. `body` finds the output folder in $out.
  void AddFetcher(const std::string& body = kCompleteDownload) const {
    Write("pack/vcrt/runtime.dll", "runtime");
    WriteScript("pack/xwin/xwin", "for out; do :; done; mkdir -p xwin-cache\n" + body);
  }
  static constexpr char kCompleteDownload[] =
      "mkdir -p $out/crt/include $out/sdk/include/um\n"
      "touch $out/crt/include/vector $out/sdk/include/um/windows.h\n";

  // Puts the prerequisites named into bin/, which is meant to be the whole PATH.
  void AddTools(std::initializer_list<std::string> names) const {
    for (const std::string& name : names) {
      WriteScript("bin/" + name, name == "python3" ? "echo Python 3.11" : "echo 1.0; echo more");
    }
    if (!fs::exists(path() / "bin/bash")) fs::create_symlink("/bin/bash", path() / "bin/bash");
  }

  // Checks what a build does with the outputs of an earlier one, by the note that this has left and
  // by their dates. `run` builds, with a CMake that copies the note to port/note and fails if
  // port/fails exists.
  void CheckDistrust(const std::function<bool()>& run) const {
    const auto is_kept_after = [&](const std::string& note, bool succeeds) {
      const fs::path code = Write("repo/port/generated/default/orrun_recomp.0.cpp", "cut o");
      const fs::path log = Write(std::string(kBuildFolder) + ".ninja_log", "");
      if (!note.empty()) Write(std::string(kBuildFolder) + "launcher-boot.txt", note);
      succeeds ? void(fs::remove(repo / "port/fails")) : void(Write("repo/port/fails", ""));
      CHECK(run() == succeeds);
      CHECK_FALSE(fs::exists(build / "launcher-boot.txt"));
      CHECK(fs::exists(log) == fs::exists(code));
      return fs::exists(code);
    };
    CHECK(is_kept_after("", true));
    const std::string this_boot = ReadAll(repo / "port/note");
    CHECK(this_boot.size() == 36);
    CHECK(is_kept_after(this_boot, false));
    CHECK_FALSE(is_kept_after("another boot", false));
    CHECK_FALSE(is_kept_after(std::string(36, '\0'), true));

    const auto now = fs::file_time_type::clock::now(), tomorrow = now + std::chrono::hours(24);
    const fs::path save = Write("repo/port/assets/51454C02/save", "");
    for (const fs::path& file : {save, Write("pack/x.cmake", ""), Write("repo/sdk/x.cmake", "")}) {
      fs::last_write_time(file, tomorrow);
    }
    CHECK_FALSE(is_kept_after("", true));
    CHECK((fs::last_write_time(repo / "sdk/x.cmake") < tomorrow));
    // As if someone had saved it during the search for such files.
    fs::last_write_time(repo / "sdk/x.cmake", now + std::chrono::seconds(30));
    // Every start of the game writes one.
    fs::last_write_time(Write("repo/port/logs/game.log", ""), tomorrow);
    CHECK(is_kept_after("", true));
    CHECK((fs::last_write_time(save) == tomorrow));
  }

  const fs::path repo = path() / "repo";
  const fs::path assets = repo / "port/assets";
  const fs::path build = path() / kBuildFolder;
  const fs::path pack = path() / "pack";
};

}  // namespace orrun::test
