/*
 * Sends the page's commands to the launcher's state and checks the replies, the refusals, the
 * stored settings and the events that tasks send back. A fixture takes the place of the page: it
 * passes commands to the dispatcher and collects events, which tests poll because tasks and
 * started programs finish in their own time. Fake tools, packs and games are scripts in a
 * temporary workspace, found through environment variables that are restored at the end of a test.
 */
#include "commands.h"

#include <catch2/catch_test_macros.hpp>
#include <latch>
#include <nlohmann/json.hpp>

#include "fixtures.h"
#include "wait_until.h"
#include "window_task.h"

namespace orrun::test {
namespace {

using qel::test::WaitUntil;

// The launcher's state, with the test in the page's place.
struct Page : Workspace {
  // Tasks write their logs to this folder, so it is made before a command runs.
  Page() { fs::create_directories(state.log_folder); }

  // The status gives the last value back as refresh_hz, and derives the automatic frame rate of
  // 144 from 143.
  Json Call(const std::string& command, const Json& arguments = Json::object()) {
    return dispatch_command(state, {command, arguments, 143});
  }
  // Gives the text of the error, or "no error" when the command was accepted, so a comparison with
  // a message fails in that case too.
  std::string Refusal(const std::string& command, const Json& arguments = Json::object()) {
    return ErrorOf([&] { Call(command, arguments); });
  }
  Json Save(const Json& settings) { return Call("save_settings", {{"settings", settings}}); }

  // Events can arrive while the test reads the results, hence the guarded string and the atomic
  // counter. The busy flag is read inside the event to catch a state that is released too late.
  void OnEvent(const std::string& name, const Json& payload) {
    if (name == "task-finished")
      finished.set(fmt::format("{} {}", payload.dump(), state.busy.load()));
    if (name == "log-lines") delivered_lines += payload.size();
  }

  Guarded<std::string> finished;  // the last event, and whether the state was busy at that moment
  std::atomic<std::size_t> delivered_lines = 0;
  // Declared last, so it is destroyed first: its callback uses the members above, which must
  // outlive it.
  AppState state{std::bind_front(&Page::OnEvent, this), path() / "config/settings.json",
                 path() / "logs", Ready(repo)};

 private:
  // The value is set before the future is handed out, so no command has to wait for an unpacking.
  // The future keeps the value after the promise is gone.
  static AppState::UnpackedSource Ready(const fs::path& source) {
    std::promise<std::optional<fs::path>> promise;
    promise.set_value(source);
    return promise.get_future();
  }
};

TEST_CASE_METHOD(Page, "without a repository the status says so and lists the tools") {
  // Without this script the folder no longer counts as the repository.
  fs::remove(repo / "tools/build.sh");
  AddTools({"clang++-19", "python3"});
  // The search path holds the fake tools alone, so a Git installed on the machine cannot be found.
  const ScopedVariable search_path("PATH", path() / "bin");
  const std::string missing = "The repository folder was not found. Set it in Settings.";
  CHECK(Call("get_status").dump() ==
        R"({"repo_root":null,"game_state":"missing","game_detail":")" + missing +
            R"(","built":false,"prereqs":[{"name":"Python 3","ok":true,"detail":"Python 3.11"},)"
            R"({"name":"Git","ok":false,"detail":"Not found. Install Git (the package git)."},)"
            R"({"name":"Clang 19","ok":true,"detail":"1.0"}],"settings":)" +
            settings_to_json({}).dump() + R"(,"log_dir":")" + state.log_folder.string() +
            R"(","refresh_hz":143,"auto_fps":144,"needs_license":false})");
  CHECK(Refusal("start_extract", {{"path", "/"}, {"folder", true}}) == missing);
  CHECK(Refusal("start_build") == missing);
  CHECK(Refusal("play") == missing);
}

TEST_CASE_METHOD(Page, "settings are checked, then stored, then used") {
  // An unsupported frame rate or resolution and a blank folder fall back to the defaults instead
  // of being refused.
  CHECK(Save({{"fps", 90u}, {"resolution", "8k"}, {"repo_root", "   "}}) == settings_to_json({}));
  const Workspace other;
  Save({{"repo_root", " " + other.repo.string() + " "}});
  const Settings saved = {.repo_root = other.repo};
  CHECK(load_settings(state.settings_path) == saved);
  CHECK(Call("get_status")["repo_root"] == other.repo.string());

  CHECK(ErrorOf([&] { Save({{"repo_root", "/"}}); }).starts_with("That folder is not the Orrun"));
  CHECK(ErrorOf([&] { Save({{"fps", "60"}}); }).contains("struct Settings"));

  // The chosen folder is on a disk that is missing for a while.
  fs::rename(other.repo, other.path() / "unplugged");
  // A folder that is already saved is accepted even while it is missing; otherwise no other
  // setting could be changed in the meantime. The second call omits fullscreen, which returns it
  // to its default, because each save replaces the whole set.
  Save({{"repo_root", other.repo.string()}, {"fullscreen", false}});
  Save({{"repo_root", other.repo.string()}});
  CHECK(load_settings(state.settings_path) == saved);

  fs::remove_all(path() / "config");
  // A file in place of the folder makes the write fail. The settings in memory must then stay as
  // they were, or they would differ from the stored ones.
  Write("config", "in the way");
  CHECK(ErrorOf([&] { Save({{"fps", 30u}}); }) == "Not a directory");
  CHECK(state.settings.get() == saved);
}

TEST_CASE_METHOD(Page, "play passes the settings to the game") {
  // Each argument ends with a bar, so one that was split or joined would show. The rename keeps
  // the test from reading a half-written file.
  AddGame("printf '%s|' \"$@\" >new; mv new arguments");
  const auto arguments = [&] {
    const fs::path file = repo / "port/arguments";
    // Without this, the wait would end at once on the arguments of the previous start.
    fs::remove(file);
    Call("play");
    WaitUntil([&] { return fs::exists(file); });
    return ReadAll(file);
  };
  const std::string data = "|--game_data_root|" + assets.string();
  CHECK(arguments() == "--orrun_target_fps=144" + data + "|--orrun_native_primary|--fullscreen|");
  Save({{"fps", 0u}, {"native_primary", false}, {"resolution", "1440p"}});
  CHECK(arguments() == "--orrun_target_fps=0" + data +
                           "|--no-orrun_native_primary|--fullscreen|--resolution=1440p|");
  Save({{"fullscreen", false}});
  CHECK(arguments().ends_with("|--orrun_native_primary|--no-fullscreen|"));
}

TEST_CASE_METHOD(Page, "only a finished build of the installed game counts as built") {
  constexpr char kNotBuilt[] = "The game is not built yet. Run Build first.";
  constexpr char kNotStarted[] = "Could not start the game: ";  // it is an empty file
  const auto build_game = [&] {
    // Cleared before the start, so that the wait for the end cannot be satisfied by the previous
    // build's event.
    finished.set("");
    Call("start_build");
  };
  const auto has_ended = [&] { return !finished.get().empty(); };
  const auto is_built = [&] { return Call("get_status")["built"] == true; };
  // The fake build makes an empty game. If the file hold exists, it renames it to held as a sign
  // that it has begun, waits until the test removes that, and then fails.
  AddPack("", "", R"(touch $build/orrun
                     [ ! -e hold ] || { mv hold held; while [ -e held ]; do sleep 0.01; done; exit 1; })");
  const ScopedVariable named_pack("ORRUN_BUILD_PACK", pack);
  AddGameFiles();
  // A game file alone is not proof of a build: this one was not made by the launcher's own run.
  Write(std::string(kBuildFolder) + "orrun", "of another version");
  CHECK_FALSE(is_built());
  CHECK(Refusal("play") == kNotBuilt);

  build_game();
  REQUIRE(WaitUntil(has_ended));
  CHECK(is_built());

  // The earlier game can be played until a new build fails.
  Write("repo/port/hold", "");
  build_game();
  REQUIRE(WaitUntil([&] { return fs::exists(repo / "port/held"); }));
  // Getting as far as the failed start shows that play was not refused while the new build was
  // running.
  CHECK(Refusal("play").starts_with(kNotStarted));
  fs::remove(repo / "port/held");
  REQUIRE(WaitUntil(has_ended));
  CHECK_FALSE(is_built());
  CHECK(Refusal("play") == kNotBuilt);

  build_game();
  REQUIRE(WaitUntil(has_ended));
  CHECK(is_built());

  // An update changes the game's code.
  Write("repo/port/assets/Default.xexp", "update");
  CHECK_FALSE(is_built());
  build_game();
  REQUIRE(WaitUntil(has_ended));
  CHECK(is_built());
  Write("repo/port/assets/default.xex", "another version");
  CHECK_FALSE(is_built());
  CHECK(Refusal("play") == kNotBuilt);
}

TEST_CASE_METHOD(Page, "the log folder is handed to the desktop's file browser") {
  WriteScript("bin/xdg-open", "printf %s \"$*\" >\"$1/opened\"");
  const ScopedVariable search_path("PATH", path() / "bin");
  Call("open_log_dir");
  const fs::path file = state.log_folder / "opened";
  // The shell creates the file before printf fills it, so existence alone is not enough.
  WaitUntil([&] { return fs::exists(file) && !fs::is_empty(file); });
  CHECK(ReadAll(file) == state.log_folder.string());
}

TEST_CASE_METHOD(Page, "one task runs at a time, and other refusals come first") {
  AddPack();
  AddFetcher();
  const ScopedVariable named_pack("ORRUN_BUILD_PACK", pack);
  const ScopedVariable libraries("ORRUN_MSVC_DIR", path() / "msvc");
  std::latch may_finish(1);
  std::atomic<int> refused = 0;
  {
    const auto start = [&] {
      // The task stays busy until the latch opens, which keeps the refusals below independent of
      // timing.
      const auto work = [&](Reporter&) { return may_finish.wait(), true; };
      refused += ErrorOf([&] { start_task(state, "extract", work); }) != "no error";
    };
    // Two threads compete for the one place, and either may win. The block ends by joining both,
    // so the count of refusals is final afterwards.
    const std::jthread first(start), second(start);
  }
  CHECK(refused == 1);
  CHECK(Refusal("start_extract", {{"path", "/"}}).contains("folder"));
  CHECK(Refusal("start_extract", {{"path", "/"}, {"folder", false}}) ==
        "That disc image does not exist.");
  CHECK(Refusal("start_extract", {{"path", GAME_IMAGE}, {"folder", true}}) ==
        "That folder does not exist.");
  // The missing consent is reported although a task is running. Once it is given, the same command
  // reaches the busy check.
  CHECK(Refusal("start_build") == "Accept Microsoft's license terms first.");
  Save({{"msvc_license", true}});
  CHECK(Refusal("start_build") == "Another task is already running.");

  may_finish.count_down();
  CHECK(WaitUntil([&] { return !finished.get().empty(); }));
  // The trailing false is the busy flag at the moment of the event: a page that reacts to it can
  // start the next task at once.
  CHECK(finished.get() == R"({"task":"extract","ok":true} false)");
}

TEST_CASE_METHOD(Page,
                 "all of a task's lines reach the page and the file; the last 4000 are kept") {
  start_task(state, "build", [](Reporter& reporter) {
    // One line more than is kept, so the line "1" is dropped from memory and "2" becomes the
    // first, while the file holds all 4001.
    for (int line = 1; line <= 4001; ++line) reporter.log(std::to_string(line));
    return false;
  });
  REQUIRE(WaitUntil([&] { return delivered_lines == 4001; }));
  const Json log = Call("get_log");
  CHECK(log["lines"].size() == 4000);
  CHECK(log["lines"][0] == "2");
  CHECK(std::ranges::count(ReadAll(log["path"].get<std::string>()), '\n') == 4001);
}

TEST_CASE("a burst of log lines is delivered in batches of 500") {
  LogChannel channel;
  for (int line = 0; line < 1200; ++line) channel.send(std::to_string(line));
  CHECK(channel.receive_batch().size() == 500);
  CHECK(channel.receive_batch().front() == "500");
  CHECK(channel.receive_batch().size() == 200);
}

}  // namespace
}  // namespace orrun::test
