/*
 * Runs the launcher's build in a temporary workspace whose tools are small scripts, and compares
 * the steps it reports with the expected list. Without a pack the steps are setup, patch and
 * compile, and after a failed setup the other two are reported as skipped. The last case has a
 * pack, and checks which one is chosen and where the result goes.
 */
#include "build_task.h"

#include <catch2/catch_test_macros.hpp>

#include "fixtures.h"

namespace orrun::test {
namespace {

TEST_CASE_METHOD(Workspace, "without a pack the repository's scripts build the game") {
  // Replaces the whole search path, so that tools installed on the machine cannot satisfy the
  // check for missing ones.
  const ScopedVariable search_path("PATH", path() / "bin");
  const auto steps = [&](bool expected) {
    RecordingReporter reporter;
    CHECK(run_build(reporter, repo) == expected);
    return reporter.steps;
  };

  AddTools({"clang++-19"});
  // A python of version 2 does not count, so Python 3 is still listed as missing.
  WriteScript("bin/python", "echo Python 2.7");
  CHECK(steps(false) ==
        Lines{"setup failed: Missing: Python 3, Git. Install them, then try again."});
  AddTools({"python3", "git"});
  CHECK(steps(false) ==
        Lines{"setup failed: Game files are missing or not the supported version."});

  AddGameFiles();
  Write("repo/tools/setup.sh", "exit 1");
  CHECK(steps(false) ==
        Lines{"setup running: Set up toolchain...",
              "setup failed: Set up toolchain failed. Open the Log page for details.",
              "patch skipped: ", "compile skipped: "});

  Write("repo/tools/setup.sh", "");
  CHECK(steps(false) == Lines{"setup running: Set up toolchain...",
                              "setup done: Set up toolchain done.",
                              "patch skipped: ", "compile running: Compile game...",
                              "compile done: Compile game done.",
                              "compile failed: The build finished but orrun was not produced."});

  // The build script below changes into a folder under port/out/build, which has to exist for its
  // pattern to match.
  fs::create_directories(build);
  Write("repo/tools/patch-sdk.sh", "echo patched >sdk");
  // Reads the file that the patch script writes, so the build succeeds only if patching came
  // first.
  Write("repo/tools/build.sh", "read text <sdk && cd port/out/build/* && echo $text >orrun");
  CHECK(steps(true).at(3) == "patch done: Patch SDK done.");
  CHECK(ReadAll(build / "orrun") == "patched\n");
}

TEST_CASE_METHOD(Workspace,
                 "without a pack, too, all is built anew after a power cut or from the future") {
  fs::copy_file(BUILD_SCRIPT, repo / "tools/build.sh", fs::copy_options::overwrite_existing);
  Write("repo/sdk/scripts/env", "cmake_noted() { :; }; QEL_DEPS=");
  AddTools({"clang++-19", "python3", "git"});
  AddGameFiles();
  // Stands in for cmake: it copies the boot note to where the test can read it, creates the game,
  // and fails while a file named fails exists.
  WriteScript("bin/cmake", R"(cd out/build/*; cp launcher-boot.txt ../../../note; touch orrun
                              [ ! -e ../../../fails ])");
  const ScopedVariable search_path("PATH", (path() / "bin").string() + ":" + std::getenv("PATH"));
  RecordingReporter reporter;
  CheckDistrust([&] { return run_build(reporter, repo); });
}

TEST_CASE_METHOD(Workspace, "the repository's pack serves when the named one is incomplete") {
  AddPack();
  AddGameFiles();
  const fs::path bundled = repo / "launcher/src-app/resources/pack";
  fs::create_directories(bundled);
  fs::copy(pack, bundled, fs::copy_options::recursive);
  // Removed after the copy was made, so the bundled pack is still whole.
  fs::remove(pack / "codegen/qelvanerd");
  const ScopedVariable named("ORRUN_BUILD_PACK", pack);
  // A relative folder, while the check below looks for the result under the absolute path.
  const ScopedVariable build_folder("ORRUN_BUILD_DIR", fs::relative(path() / "elsewhere"));

  RecordingReporter reporter;
  CHECK(run_build(reporter, repo));
  CHECK(reporter.lines.front() == "Build pack: " + bundled.string());
  CHECK(fs::exists(path() / "elsewhere/orrun"));
}

}  // namespace
}  // namespace orrun::test
