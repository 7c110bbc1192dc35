/*
 * Drives build_with_pack with packs made of shell snippets; the arguments of AddPack are what runs
 * at the configure, codegen and compile stages. A build fetches libraries if the pack has a
 * fetcher, configures, generates code, configures again if the sources are new, and compiles. The
 * tests follow this through three traces: the reported steps, the log lines and a file named calls
 * to which the fake tools add their names. Several tests run the build more than once in the same
 * workspace, so each result depends on what the run before left on disk.
 */
#include "build_with_pack.h"

#include <catch2/catch_test_macros.hpp>
#include <csignal>

#include "extract_task.h"
#include "fixtures.h"
#include "task_lock.h"
#include "wait_until.h"

namespace orrun::test {
namespace {

struct Build : Workspace {
  bool Run() {
    // The tools append to this file, so without the removal Calls would mix several runs. Of the
    // reporter just the steps are cleared here.
    fs::remove(path() / "calls");
    reporter.steps.clear();
    return build_with_pack(reporter, repo, pack, msvc);
  }
  std::string Calls() const { return ReadAll(path() / "calls"); }

  const fs::path msvc = path() / "data/msvc";
  RecordingReporter reporter;
};

TEST_CASE_METHOD(Build, "a pack build configures twice only when the sources are new") {
  AddPack("echo $PATH ${INCLUDE-none}");
  REQUIRE(Run());
  CHECK(reporter.steps == Lines{"msvc skipped: ", "configure running: Preparing the build...",
                                "configure done: Preparing the build done.",
                                "compile running: Compiling the game...",
                                "compile done: Compiling the game done."});
  // The complete search path is compared, so nothing from the caller's own path may slip in, and
  // INCLUDE must be unset when no libraries were fetched.
  CHECK(reporter.Logged(
      fmt::format("{0}/llvm/bin:{0}/ninja:{0}/cmake/bin:/usr/bin:/bin none", pack.string())));
  CHECK(Calls() == "configure\ncodegen\nconfigure\ncompile\n");
  REQUIRE(Run());
  // The second run finds the generated sources unchanged and needs no second configure.
  CHECK(Calls() == "configure\ncodegen\ncompile\n");
}

TEST_CASE_METHOD(Build, "the CMake cache is kept only after a successful configure") {
  // This configure fails for as long as the cache contains the word stale.
  AddPack("! grep -qs stale $build/CMakeCache.txt");
  const auto write_cache = [&](const char* text) {
    return Write(std::string(kBuildFolder) + "CMakeCache.txt", text);
  };
  REQUIRE(Run());
  const fs::path cache = write_cache("good");
  REQUIRE(Run());
  CHECK(fs::exists(cache));
  // Once the recorded pack no longer matches, even a cache from a successful configure is dropped.
  Write(std::string(kBuildFolder) + "launcher-pack.txt", "1\n");
  REQUIRE(Run());
  CHECK_FALSE(fs::exists(cache));

  write_cache("stale");
  REQUIRE(Run());
  // The first configure fails on the stale cache, which is then removed, and the second succeeds.
  // The sources are not new, so none follows codegen.
  CHECK(Calls() == "configure\nconfigure\ncodegen\ncompile\n");

  AddPack("false");
  CHECK_FALSE(Run());
  // With no cache to blame, the retry fails as well, and there is no third attempt.
  CHECK(Calls() == "configure\nconfigure\n");
  CHECK(reporter.steps == Lines{"msvc skipped: ", "configure running: Preparing the build...",
                                "configure failed: cmake failed. Open the log for details.",
                                "compile skipped: "});
}

TEST_CASE_METHOD(
    Build, "all is built anew after a build that was not yet on the disk, or from the future") {
  AddPack("", "", "cat $build/launcher-boot.txt >note; touch $build/orrun; [ ! -e fails ]");
  CheckDistrust([&] { return Run(); });
  CHECK((fs::last_write_time(pack / "x.cmake") < fs::file_time_type::clock::now()));
}

TEST_CASE_METHOD(Build, "an update that arrives during the build is not in it") {
  AddGameFiles();
  // Changes a game file while compiling, so the build succeeds but was made from files that are
  // already out of date.
  AddPack("", "", "touch $build/orrun; echo update >>assets/default.xexp");
  REQUIRE(Run());
  CHECK_FALSE(is_built(repo, check_game_files(repo)));
  AddPack();
  REQUIRE(Run());
  CHECK(is_built(repo, check_game_files(repo)));
}

TEST_CASE_METHOD(Build, "one task at a time works in a repository, even after its launcher ended") {
  std::optional<TaskLock> other(repo);
  CHECK(ErrorOf([&] { Run(); }) == kTaskRunning);
  CHECK(ErrorOf([&] { run_extract(reporter, repo, path(), true); }) == kTaskRunning);
  // The test's own lock has to go first, or the build below would be refused too.
  other.reset();

  // Leaves a process running after the build has returned. It keeps the repository locked until it
  // is killed, and its output is redirected so that it does not hold the build's.
  AddPack("", "", "touch $build/orrun; sleep 600 >/dev/null 2>&1 & echo $! >pid");
  REQUIRE(Run());
  CHECK(ErrorOf([&] { Run(); }) == kTaskRunning);
  ::kill(std::stoi(ReadAll(repo / "port/pid")), SIGKILL);
  // A killed process does not vanish at once, so the lock is tried repeatedly.
  CHECK(qel::test::WaitUntil([&] { return ErrorOf([&] { TaskLock lock(repo); }) == "no error"; }));
}

TEST_CASE_METHOD(Build, "a hazard is regenerated without touching the port's own files") {
  AddPack("", R"(printf '// vexptefp v1,v2\nx;\n' >$generated/orrun_recomp.0.cpp)");
  const fs::path manifest = Write("repo/port/orrun_manifest.toml", "mine");
  // Set an hour back, so that even a rewrite with the same contents would show in the time.
  const auto modified = fs::last_write_time(manifest) - std::chrono::hours(1);
  fs::last_write_time(manifest, modified);
  // The fake generator overwrites the manifest it is given as its third argument, and the port's
  // own must nevertheless stay as it is.
  const std::string rewrite_manifest = "echo rewritten >\"$3\"\n";

  SECTION("and is gone") {
    WriteScript("pack/codegen/qelvanerd", rewrite_manifest + "rm generated/default/*.cpp");
    CHECK(Run());
  }
  SECTION("and is still there") {
    WriteScript("pack/codegen/qelvanerd", rewrite_manifest);
    CHECK_FALSE(Run());
    CHECK(reporter.Logged("ERROR: The patched code generator still left vector hazards."));
  }
  SECTION("and the recompiler fails") {
    WriteScript("pack/codegen/qelvanerd", rewrite_manifest + "exit 1");
    CHECK_FALSE(Run());
    CHECK(reporter.Logged("ERROR: qelvanerd failed. Open the log for details."));
  }
  // These checks run after each of the three sections, so the manifest is untouched even when the
  // recompiler fails.
  CHECK(reporter.Logged("     1 vexptefp"));
  CHECK(ReadAll(manifest) == "mine");
  CHECK((fs::last_write_time(manifest) == modified));
}

TEST_CASE_METHOD(Build, "the pack's libraries replace those that a running game has open") {
  AddPack("", "", ":");
  Write("pack/plugin/library.so", "new");
  std::ifstream loaded(Write(std::string(kBuildFolder) + "library.so", "old"));
  CHECK_FALSE(Run());
  CHECK(reporter.steps.back() == "compile failed: The build finished but orrun was not produced.");
  CHECK(ReadAll(build / "library.so") == "new");
  // The stream was opened before the build and still reads the old contents: the library was
  // replaced by a new file, not overwritten in place.
  CHECK(loaded.get() == 'o');
}

TEST_CASE_METHOD(Build, "a pack with a fetcher downloads its libraries once") {
  AddPack("echo $LIB");
  // The remains of an earlier download. They must not pass for complete, and are gone after the
  // failure, while the user's file beside them stays.
  Write("data/msvc/crt/include/vector", "incomplete");
  Write("data/msvc/letter.txt", "the user's");

  SECTION("an incomplete download fails") {
    AddFetcher("");
    CHECK_FALSE(Run());
    CHECK(reporter.steps ==
          Lines{"msvc running: Downloading Microsoft libraries...",
                "msvc failed: The Microsoft libraries download did not complete."});
    CHECK_FALSE(fs::exists(msvc / "crt"));
  }
  // Success is judged by the files that arrived, not by the exit code of the fetcher.
  SECTION("a complete one counts even if the fetcher fails") {
    AddFetcher(std::string(kCompleteDownload) + "exit 1");
    CHECK(Run());
    CHECK(reporter.Logged(
        "xwin could not create its folder links; the libraries are complete without them."));
    CHECK(reporter.Logged(fmt::format(
        "{0}/crt/lib/x86_64;{0}/sdk/lib/um/x86_64;{0}/sdk/lib/ucrt/x86_64", msvc.string())));
    CHECK(ReadAll(build / "runtime.dll") == "runtime");
    // A second run finds the libraries in place and says so instead of downloading again.
    CHECK(Run());
    CHECK(reporter.Logged("Microsoft libraries already in " + msvc.string()));
  }
  CHECK(ReadAll(msvc / "letter.txt") == "the user's");
  CHECK_FALSE(fs::exists(path() / "data/xwin-cache"));
}

}  // namespace
}  // namespace orrun::test
