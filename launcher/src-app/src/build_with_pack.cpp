/*
 * Builds the game with the pack's own tools, under one task lock held for the life of a PackBuild.
 * Its run method takes up to three steps through run_step, which turns exceptions into reported
 * failures. The "configure" step does more than its name says: it also generates the code, scans
 * it for hazards and regenerates it if needed, and the "compile" step relies on the result. The
 * UnfinishedBuild made in "configure" is finished only near the end of "compile".
 */
#include "build_with_pack.h"

#include <fmt/core.h>

#include <algorithm>
#include <optional>
#include <thread>

#include "built_game.h"
#include "child_process.h"
#include "codecheck.h"
#include "error.h"
#include "file.h"
#include "msvc_libraries.h"
#include "repository.h"
#include "task_lock.h"
#include "unfinished_build.h"

namespace orrun {
namespace {

// Leaves two processors to the desktop.
std::string parallel_jobs() {
  // hardware_concurrency may return 0 when the count is unknown, and 4 is then assumed, which
  // gives 2 jobs. With 16 processors the result is 14, and with 2 it is 1, because of the lower
  // limit.
  const int processors = static_cast<int>(std::thread::hardware_concurrency());
  return std::to_string(std::max((processors ? processors : 4) - 2, 1));
}

// A file of the port that the patched recompiler may rewrite.
class SavedFile {
 public:
  // Takes the content and the time at construction, so it must be made before the recompiler runs.
  // For a file that cannot be read the content stays empty, and restore leaves that file alone.
  explicit SavedFile(const fs::path& path) : path_(path), content_(try_read_file(path)) {
    std::error_code ignored;
    modified_ = fs::last_write_time(path, ignored);
  }

  // Restores the modification time too. A newer one would make Ninja run the SDK's recompiler
  // again, whose output would replace the checked code.
  void restore(Reporter& reporter) const {
    if (!content_) return;
    try {
      // The time is set even when the content is unchanged, since a rewrite with the same text
      // also makes the file newer.
      if (try_read_file(path_) != content_) replace_file(path_, *content_);
      fs::last_write_time(path_, modified_);
    } catch (const std::exception& error) {
      reporter.log(fmt::format("Could not restore {}: {}", path_.string(), error.what()));
    }
  }

 private:
  fs::path path_;
  std::optional<std::string> content_;
  fs::file_time_type modified_;
};

// The constructor takes the lock before it reads the build input. A lock that is already held
// therefore throws out of build_with_pack instead of being reported as a failed step.
class PackBuild {
 public:
  PackBuild(Reporter& reporter, const fs::path& repo_root, const fs::path& pack,
            const fs::path& msvc_folder)
      : lock_(repo_root),
        reporter_(reporter),
        repo_root_(repo_root),
        pack_(pack),
        msvc_folder_(msvc_folder),
        port_(port_folder(repo_root)),
        input_(build_input(repo_root)),
        build_folder_(
            path_from_environment("ORRUN_BUILD_DIR").value_or(default_build_folder(repo_root))) {}

  bool run() {
    if (!uses_msvc_) {
      skip_step("msvc");
    } else if (!run_step("msvc", "Downloading Microsoft libraries", &PackBuild::fetch_libraries)) {
      return false;
    }
    if (!run_step("configure", "Preparing the build", &PackBuild::prepare)) {
      // Reported here because "compile" is never started once "configure" has failed.
      skip_step("compile");
      return false;
    }
    return run_step("compile", "Compiling the game", &PackBuild::compile);
  }

 private:
  bool run_step(const char* step, const std::string& label, void (PackBuild::*body)()) {
    reporter_.step(kBuildTask, step, StepState::kRunning, label + "...");
    reporter_.log("== " + label + " ==");
    try {
      (this->*body)();
    } catch (const std::exception& error) {
      reporter_.fail(kBuildTask, step, error.what());
      return false;
    }
    reporter_.step(kBuildTask, step, StepState::kDone, label + " done.");
    return true;
  }

  void skip_step(const char* step) { reporter_.step(kBuildTask, step, StepState::kSkipped, ""); }

  void fetch_libraries() { ensure_msvc(reporter_, pack_, msvc_folder_); }

  void prepare() {
    // Kept in a member because it must outlive this step: compile calls finish on it. If a step in
    // between fails, it is destroyed unfinished.
    unfinished_.emplace(build_folder_, repo_root_, pack_);
    configure_and_mark();
    // Must be tested before the codegen target is built, which may create the file and so hide
    // that the configure above ran without it.
    const bool had_sources = is_file(generated_ / "sources.cmake");
    run_in_port(kPackCMake, {"--build", build_folder_, "--parallel", parallel_jobs(), "--target",
                             "orrun_codegen"});
    if (check_generated()) {
      reporter_.log(
          "Regenerating with the patched code generator (vpkd3d128 aliasing, vexptefp underflow)");
      run_codegen();
      // One regeneration is the limit. Hazards that remain after it fail the step, so such code is
      // never compiled.
      if (check_generated()) throw Error("The patched code generator still left vector hazards.");
    }
    // The first configure did not know the generated sources.
    if (!had_sources) configure();
  }

  // The marker says that the CMake cache comes from a successful configure with a pack. It is
  // absent while configuring, so an interrupted configure leaves no cache that is kept.
  void configure_and_mark() {
    const fs::path marker = build_folder_ / "launcher-pack.txt";
    const bool has_cache = try_read_file(marker) == "1";
    std::error_code ignored;
    fs::remove(marker, ignored);
    // Without the marker the cache is deleted before the only configure. With it, the cache gets
    // one try, and a failure leads to a clean second one. If the clean configure throws too, the
    // marker stays absent, and the next build starts clean.
    if (!has_cache || !try_configure()) {
      delete_cache();
      configure();
    }
    replace_file(marker, "1");
  }

  // Fails after the release was moved, because the cache contains the pack's old path.
  bool try_configure() {
    try {
      configure();
      return true;
    } catch (const Error&) {
      reporter_.log("Trying again without the CMake cache of the last build");
      return false;
    }
  }

  void delete_cache() {
    std::error_code ignored;
    fs::remove(build_folder_ / "CMakeCache.txt", ignored);
    fs::remove_all(build_folder_ / "CMakeFiles", ignored);
  }

  void configure() {
    // Makes an absolute path into the pack: for a pack in /opt/pack, CMAKE_AR becomes
    // -DCMAKE_AR=/opt/pack/llvm/bin/llvm-ar. Such paths end up in the CMake cache.
    const auto define = [&](const char* name, const char* pack_path) {
      return fmt::format("-D{}={}", name, (pack_ / pack_path).string());
    };
    run_in_port(kPackCMake, {
                                "--preset",
                                kBuildPreset,
                                define("CMAKE_PREFIX_PATH", kPackSdk),
                                define("ORRUN_QELVANE_SDK_SRC", "sdk-src"),
                                define("CMAKE_C_COMPILER", "llvm/bin/clang"),
                                define("CMAKE_CXX_COMPILER", kPackCompiler),
                                "-DCMAKE_C_FLAGS=-march=x86-64-v3",
                                "-DCMAKE_CXX_FLAGS=-march=x86-64-v3",
                                "-DCMAKE_EXE_LINKER_FLAGS=-fuse-ld=lld",
                                "-DCMAKE_SHARED_LINKER_FLAGS=-fuse-ld=lld",
                                "-DCMAKE_TRY_COMPILE_CONFIGURATION=Release",
                                define("CMAKE_AR", "llvm/bin/llvm-ar"),
                                "-B",
                                build_folder_,
                            });
  }

  // Logs the hazards in the generated code, and returns whether there are any.
  bool check_generated() {
    const std::vector<HazardCount> hazards = scan_generated(generated_);
    for (const HazardCount& hazard : hazards) reporter_.log(format_hazard(hazard));
    return !hazards.empty();
  }

  void run_codegen() {
    const fs::path manifest = port_ / "orrun_manifest.toml";
    const SavedFile saved[] = {SavedFile(port_ / "generated/qelvane.cmake"), SavedFile(manifest)};
    std::exception_ptr failure;
    try {
      run_in_port(kPackRecompiler, {"codegen", "--ignore-stamp", manifest});
    } catch (...) {
      // The exception is held back so that both files are restored after a failure as well as
      // after a success. restore logs its own errors and does not throw them, so the original
      // failure is the one that gets reported.
      failure = std::current_exception();
    }
    for (const SavedFile& file : saved) file.restore(reporter_);
    if (failure) std::rethrow_exception(failure);
  }

  void compile() {
    reporter_.progress(0, "Compiling");
    // From here until the end of this method the folder holds no valid record, so a build that
    // stops halfway does not count as finished. The new record must stay the last step, after the
    // libraries are copied and the program is found.
    remove_build_record(build_folder_);
    run_in_port(kPackCMake, {"--build", build_folder_, "--parallel", parallel_jobs()});
    copy_beside_game(pack_ / "plugin");
    if (uses_msvc_) copy_beside_game(pack_ / "vcrt");
    if (!is_file(build_folder_ / kGameProgram)) throw Error(kGameNotProduced);
    unfinished_->finish();
    write_build_record(build_folder_, input_);
  }

  void copy_beside_game(const fs::path& folder) {
    for (const fs::path& file : list_folder(folder)) {
      with_error_prefix("Could not copy " + file.string() + ": ",
                        [&] { replace_with_copy(file, build_folder_ / file.filename()); });
    }
  }

  void run_in_port(const char* pack_program, std::vector<std::string> arguments) {
    Command command = {.program = pack_ / pack_program,
                       .arguments = std::move(arguments),
                       .working_folder = port_,
                       .inherited_descriptor = lock_.descriptor()};
    auto& environment = command.environment;
    // The pack's folders come first, so its clang, Ninja and CMake are found before any that the
    // system has.
    environment.emplace_back("PATH", fmt::format("{0}/llvm/bin:{0}/ninja:{0}/cmake/bin:{1}",
                                                 pack_.string(), kSystemPath));
    if (uses_msvc_) {
      environment.emplace_back("INCLUDE", msvc_include_path(msvc_folder_));
      environment.emplace_back("LIB", msvc_library_path(msvc_folder_));
    }
    // With these, clang would prefer an installed toolchain's libraries.
    for (const char* name : {"VCToolsInstallDir", "VSINSTALLDIR", "VCINSTALLDIR"}) {
      environment.emplace_back(name, "");
    }
    run_tool(reporter_, command);
  }

  // Members are destroyed in reverse order, so the lock, being first, is released after
  // unfinished_ is gone. The order also matters for initialization: generated_ needs port_, and
  // uses_msvc_ needs pack_.
  const TaskLock lock_;
  Reporter& reporter_;
  const fs::path repo_root_;
  const fs::path pack_;
  const fs::path msvc_folder_;
  const fs::path port_;
  const std::string input_;
  const fs::path build_folder_;
  const fs::path generated_ = port_ / "generated/default";
  const bool uses_msvc_ = pack_fetches_msvc(pack_);
  std::optional<UnfinishedBuild> unfinished_;
};

}  // namespace

bool build_with_pack(Reporter& reporter, const fs::path& repo_root, const fs::path& pack,
                     const fs::path& msvc_folder) {
  reporter.log("Build pack: " + pack.string());
  return PackBuild(reporter, repo_root, pack, msvc_folder).run();
}

}  // namespace orrun
