/*
 * Runs the built launcher as a separate process and compares its whole output and exit code. The
 * options for extracting a disc, checking generated code and preparing the game are covered, with
 * small discs, source files and fake build tools made on the spot. The preparation case builds up
 * its folder step by step, so its checks depend on their order.
 */
#include <catch2/catch_test_macros.hpp>

#include "fixtures.h"
#include "launcher_window.h"

namespace orrun::test {
namespace {

using qel::test::Process;

// The output and then the exit code.
std::string Run(const Lines& command, const Lines& environment = {}) {
  // A process without an exit code is shown as -1, so it cannot pass for a success.
  Process process(command, environment);
  const int code = process.WaitForExit().value_or(-1);
  return fmt::format("{}exit {}", process.Output(), code);
}

TEST_CASE(
    "the option --extract reproduces the folder that a disc was made from, at every volume "
    "offset") {
  const TempDir dir;
  // At 16 MiB the file is large enough to be reported halfway as well as at its end. The single
  // different byte in the middle lets diff notice blocks that were written in the wrong place.
  std::string movie(16 << 20, 'm');
  movie[8 << 20] = 'x';
  dir.Write("in/default.xex", "game");
  dir.Write("in/media/empty", "");
  dir.Write("in/media/vidéo.bin", movie);
  const std::string in = dir.path() / "in", image = dir.path() / "game.iso";
  for (const std::string offset : {"0", "0xFD90000", "0x2080000", "0x18300000"}) {
    const std::string out = dir.path() / offset;
    REQUIRE(Run({MKDISC, in, "-o", image, "--offset", offset}) == "exit 0");
    CHECK(Run({kLauncher, "--extract", image, out}) ==
          "0% default.xex\n50% media/vidéo.bin\n100% media/vidéo.bin\nextracted 3 files\nexit 0");
    CHECK(Run({"diff", "-r", in, out}) == "exit 0");
  }
  CHECK(Run({kLauncher, "--extract", in + "/default.xex", "out"}) ==
        "error: This is not an Xbox 360 disc image (no XDVDFS volume found).\nexit 1");
  // An image without an output folder ends in the window's start-up error, not in an extraction.
  CHECK(Run({kLauncher, "--extract", image}, {"DISPLAY", "WAYLAND_DISPLAY", "GDK_BACKEND=x11"})
            .starts_with("error while running the launcher"));
}

TEST_CASE("the option --check-generated lists the kinds of hazard, most frequent first") {
  const TempDir dir;
  const Lines check = {kLauncher, "--check-generated", dir.path()};
  CHECK(Run(check) == "0 hazard kinds\nexit 0");
  // One such piece goes into each file, so the count of 2 shows that a kind is summed over all
  // files. The exit code is 0 without hazards, 1 with some and 2 when the folder cannot be read.
  const std::string aliasing = "// vpkd3d128 v3,v3\nctx.v3.u8[0] = 1;\nx = ctx.v3.u8[0];\n";
  dir.Write("a_recomp.0.cpp", "// vexptefp v1,v2\nx = 1;\n" + aliasing);
  dir.Write("a_recomp.1.cpp", aliasing);
  CHECK(Run(check) == "     2 vpkd3d128\n     1 vexptefp\n2 hazard kinds\nexit 1");
  CHECK(Run({kLauncher, "--check-generated", "none"}) ==
        "error: Could not read none: No such file or directory\nexit 2");
}

TEST_CASE_METHOD(Workspace, "the option --prepare has an exit code for each kind of failure") {
  // The copy runs from the workspace, where the resources folder is added later.
  fs::copy_file(kLauncher, path() / "orrun_launcher");
  const auto prepare = [&](const std::string& options, const char* wrapper = "") {
    return Run(
        {"sh", "-c",
         fmt::format("cd {}; {} ./orrun_launcher --prepare {}", path().string(), wrapper, options)},
        {"ORRUN_BUILD_PACK=pack", "ORRUN_MSVC_DIR=", "ORRUN_BUILD_DIR="});
  };
  // The last --dir wins: the folder named first must not exist at the end.
  const std::string game = "--dir first --dir root --game " + kGameDisc.string();
  const std::string accepted = game + " --accept-msvc-license";

  CHECK(prepare("--verbose") == "Unknown option --verbose\nexit 2");
  CHECK(prepare("--game") == "Pass the disc image or game folder with --game.\nexit 2");
  CHECK(prepare(game) == "Could not unpack the game's source: No such file or directory\nexit 2");

  fs::create_directory(path() / "resources");
  // The archive has to be in place from here on, since each later call gets past the unpacking and
  // fails, if at all, at a later stage.
  REQUIRE(Run({CMAKE, "-E", "chdir", repo, CMAKE, "-E", "tar", "cf", "../resources/source.zip",
               "--format=zip", "port", "tools"}) == "exit 0");
  CHECK(prepare("--dir root --game repo")
            .ends_with("Choose the one that directly contains it.\nexit 3"));
  CHECK(prepare(game).ends_with(
      "The build tools (resources/pack) are missing from this release.\nexit 2"));

  AddPack("", "", "exit 1");
  AddFetcher();
  CHECK(prepare(game).ends_with("Tick the option that accepts their license.\nexit 4"));
  CHECK(prepare(accepted).ends_with("cmake failed. Open the log for details.\nexit 5"));
  // The libraries are there now, so no consent is needed.
  AddPack();
  CHECK(prepare(game).ends_with("progress 0.350 Compiling the game\nprogress 1 Ready\nexit 0"));
  CHECK_FALSE(fs::exists(path() / "first"));

  // The terminal is closed.
  AddPack("", "", "kill -HUP $PPID; sleep 60");
  // 129 is 128 plus 1, the number of SIGHUP. The sleep keeps the build unfinished, so the run can
  // only end through the signal.
  CHECK(prepare(game).ends_with("exit 129"));
  AddPack("", "", "kill -HUP $PPID; touch $build/orrun");
  // nohup starts the launcher with SIGHUP ignored, so the same signal must not stop the build.
  CHECK(prepare(game, "nohup").ends_with("progress 1 Ready\nexit 0"));
}

}  // namespace
}  // namespace orrun::test
