/*
 * Runs a QelApp subclass on a console context through Start, in some cases the message loop, and
 * Stop, with a small image in a temporary folder as its game. The guest's code is not in that
 * image: lambdas in a mapping table stand for it, so each test decides what the guest does. As
 * such lambdas cannot capture, they share static variables with the test, which sets them again
 * for every run. The last test needs no game and checks the context's queue alone.
 */
#include <qel/filesystem/vfs.h>
#include <qel/qel_app.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xthread.h>
#include <qel/thread/host_code.h>

#include <atomic>
#include <catch2/catch_test_macros.hpp>
#include <catch2/generators/catch_generators.hpp>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "app/console_app_context.h"
#include "system/image_fixture.h"
#include "temp_dir.h"
#include "ui/fakes.h"
#include "wait_until.h"

namespace {

using namespace qel;
using Steps = std::vector<std::string>;

constexpr u32 kImage = 0x84000000;
constexpr u32 kEntry = kImage + 0x10000;

// Stores only a pointer to the table, so the caller keeps the table alive for as long as the game.
// No count goes with it, and each table here ends with an empty entry.
PPCImageInfo Describe(const PPCFuncMapping* functions) {
  return {.code_base = kEntry,
          .code_size = 0x1000,
          .image_base = kImage,
          .image_size = 0x30000,
          .func_mappings = functions};
}

// Notes the hooks that are called, and throws in one of them.
struct Game final : QelApp {
  // The folder is kept by reference and must outlive the game. An empty failing step equals no
  // hook's name, so by default nothing throws.
  Game(ui::WindowedAppContext& context, const PPCImageInfo& image, const test::TempDir& folder,
       std::string failing_step = {})
      : QelApp(context, "game", image), folder(folder), failing_step(std::move(failing_step)) {}

  // The step is noted before the throw, so a failing hook is in the list as well.
  void Note(const std::string& step) {
    steps.push_back(step);
    if (step == failing_step) throw std::runtime_error(step);
  }
  void OnPostInitLogging() override { Note("logging"); }
  void OnConfigurePaths(PathConfig& paths) override {
    Note("paths");
    paths.game_data_root = folder.path();
  }
  // Moves the graphics system out, so it serves one start. It is null unless the test has set one.
  void OnPreSetup(RuntimeConfig& config) override {
    Note("pre-setup");
    config.graphics_system = std::move(gpu);
  }
  // This is the file that the fixture wrote, found through the root that OnConfigurePaths has set
  // before.
  void OnLoadXexImage(std::string& xex_image) override {
    Note("load");
    xex_image = "game:\\game.xex";
  }
  void OnPostLoadXexImage() override { Note("loaded"); }
  void OnPostSetup() override { Note("ready"); }
  void OnShutdown() override { Note("shutdown"); }

  const test::TempDir& folder;
  const std::string failing_step;
  std::unique_ptr<system::IGraphicsSystem> gpu;
  Steps steps;
};

struct Fixture {
  Fixture() {
    const mkxex::Bytes file = WriteXex(mkxex::MakeProgram(test::ReadLibrary(), {}), {});
    folder.Write("game.xex", {reinterpret_cast<const char*>(file.data()), file.size()});
  }
  test::TempDir folder;
};

TEST_CASE_METHOD(Fixture, "a game's hooks run in order, and its result is the program's") {
  static u32 result;
  const PPCFuncMapping functions[] = {{kEntry, [](PPCContext& ctx, u8*) { ctx.r3.u64 = result; }},
                                      {}};
  const PPCImageInfo image = Describe(functions);
  // POSIX passes on only the low 8 bits of an exit status. 0x300 is 768, whose low byte is 0, so a
  // failure would look like success. That result has to become EXIT_FAILURE instead, while 42 and
  // 0 stay as they are.
  for (const auto& [guest, host] : {std::pair(42, 42), {0, 0}, {0x300, EXIT_FAILURE}}) {
    result = guest;
    ui::ConsoleAppContext context;
    Game game(context, image, folder);
    REQUIRE(game.Start());
    context.RunMainMessageLoop();
    CHECK(game.Stop() % 256 == host);
    CHECK(game.steps ==
          Steps{"logging", "paths", "pre-setup", "load", "loaded", "ready", "shutdown"});
  }
}

TEST_CASE_METHOD(Fixture, "a hook that throws leaves nothing running") {
  // The guest never returns, so a clean end after a throw cannot come from the guest being done.
  // The fence keeps the compiler from treating the loop as one without effects.
  const PPCFuncMapping functions[] = {{kEntry,
                                       [](PPCContext&, u8*) {
                                         while (true) {
                                           std::atomic_signal_fence(std::memory_order_seq_cst);
                                         }
                                       }},
                                      {}};
  const PPCImageInfo image = Describe(functions);
  for (const char* step : {"logging", "pre-setup", "load", "ready", "shutdown"}) {
    ui::ConsoleAppContext context;
    Game game(context, image, folder, step);
    // Both calls are in one expression because the hooks run in different ones. The check holds
    // whichever lets the exception out, and fails if neither does.
    CHECK_THROWS_AS(game.Start() && game.Stop(), std::runtime_error);
  }
  CHECK(Runtime::instance() == nullptr);
}

// Works only on a guest thread, as it needs a current XThread.
void Pause() { system::XThread::GetCurrentThread()->Delay(0, 0, -50'000); }

// Goes on until the game is being ended, and a little longer.
void WriteSave(PPCContext&, u8*) {
  const thread::HostCodeScope host_code;
  system::KernelState& kernel = *system::kernel_state();
  system::xam::ContentManager& content = *kernel.content_manager();
  system::xam::XCONTENT_AGGREGATE_DATA data = {};
  data.set_file_name("slot");
  content.CreateContent("save", 0, data);
  while (!content.is_game_ending()) Pause();
  // Keeps the package open after the end has begun. A shutdown that did not wait for it would stop
  // this thread here, before the file exists.
  Pause();
  // Uses the package's root name, so it has to come before CloseContent.
  kernel.file_system()->CreatePath("save:\\data", 0);
  content.CloseContent("save");
}

TEST_CASE_METHOD(Fixture,
                 "a game that is ended may finish the save that one of its threads writes") {
  enum End { kByPlayer, kByReturning, kByTerminatingTitle };
  static End end;
  // Assigned apart from the declaration: a static is initialised once, but the test case is
  // entered once for each of the three values.
  end = GENERATE(kByPlayer, kByReturning, kByTerminatingTitle);
  CAPTURE(end);
  static std::atomic<bool> is_saving;
  is_saving = false;
  const PPCFuncMapping functions[] = {
      {kEntry,
       [](PPCContext&, u8*) {
         const thread::HostCodeScope host_code;
         system::KernelState& kernel = *system::kernel_state();
         {
           // The reference is dropped at the inner brace, not at the end of the function, which a
           // run with kByPlayer never reaches.
           const auto saver = system::make_object<system::XThread>(&kernel, 0, 0, kEntry + 4, 0, 0,
                                                                   /*guest_thread=*/true);
           if (saver->Create() != 0) return;
         }
         while (kernel.content_manager()->GetOpenPackagePath("save").empty()) Pause();
         // Set only once the package is open. Otherwise the test could end the game before there
         // is a save to wait for.
         is_saving = true;
         if (end == kByTerminatingTitle) kernel.TerminateTitle();
         while (end == kByPlayer) Pause();
       }},
      {kEntry + 4, WriteSave},
      {}};
  const PPCImageInfo image = Describe(functions);
  ui::ConsoleAppContext context;
  Game game(context, image, folder);
  REQUIRE(game.Start());
  REQUIRE(test::WaitUntil([] { return is_saving.load(); }));
  // With kByPlayer the entry function loops for ever and nothing would end the message loop, so
  // Stop itself has to end the game.
  if (end != kByPlayer) context.RunMainMessageLoop();
  game.Stop();
  CHECK(std::filesystem::exists(folder.path() / "0000000000000000/00000000/00000000/slot/data"));
}

TEST_CASE_METHOD(Fixture, "the window answers while a game's stored pipelines are created") {
  static std::atomic<bool> are_being_created, are_created, has_begun;
  are_being_created = are_created = has_begun = false;
  struct SlowGpu final : system::IGraphicsSystem {
    X_STATUS SetupPresentation(ui::WindowedAppContext*) override { return 0; }
    X_STATUS SetupGuestGpu(runtime::FunctionDispatcher*, system::KernelState* state) override {
      // Kept for InitializeShaderStorage, which gets no kernel of its own.
      kernel = state;
      return 0;
    }
    bool HasPresenter() const override { return false; }
    void InitializeShaderStorage(const std::filesystem::path&, u32, bool) override {
      // An unfinished package delays the end, and the game must not begin meanwhile.
      system::xam::XCONTENT_AGGREGATE_DATA data = {};
      data.set_file_name("slot");
      kernel->content_manager()->CreateContent("save", 0, data);
      // From here the creation takes until the test lets it finish or the kernel shuts down. The
      // second condition is what frees it when the player quits.
      are_being_created = true;
      (void)test::WaitUntil([&] { return are_created || kernel->is_shutting_down(); });
    }
    void Shutdown() override {}
    system::KernelState* kernel;
  };
  const PPCFuncMapping functions[] = {{kEntry, [](PPCContext&, u8*) { has_begun = true; }}, {}};
  const PPCImageInfo image = Describe(functions);
  ui::ConsoleAppContext context;
  Game game(context, image, folder);
  game.gpu = std::make_unique<SlowGpu>();
  REQUIRE(game.Start());
  const bool is_ended = GENERATE(false, true);
  // Runs inside the message loop. That it runs at all before the creation is over shows that the
  // creation does not block the UI thread.
  context.CallInUIThreadDeferred([&] {
    CHECK(test::WaitUntil([] { return are_being_created.load(); }));
    CHECK_FALSE(has_begun);
    // Either the player quits in the middle, or the creation may finish, after which the guest
    // runs, returns and so ends the loop.
    is_ended ? context.QuitFromUIThread() : void(are_created = true);
  });
  context.RunMainMessageLoop();
  CHECK(game.Stop() == 0);
  // Exactly one of the two is true: a game that was ended early must not have begun, and the other
  // must have.
  CHECK(has_begun != is_ended);
}

TEST_CASE_METHOD(Fixture, "a game records its frames in the file that the player names") {
  const PPCFuncMapping functions[] = {{kEntry, [](PPCContext&, u8*) {}}, {}};
  const PPCImageInfo image = Describe(functions);
  const std::filesystem::path record = folder.path() / "frames.csv";
  // Set before Start and declared before the game, so it is still there while the game stops.
  const test::ScopedFlag flag{"perf_log_csv", record.string()};
  ui::ConsoleAppContext context;
  Game game(context, image, folder);
  REQUIRE(game.Start());
  context.RunMainMessageLoop();
  game.Stop();
  // Read after Stop, and only for its header, because a guest that returns at once need not have
  // any frames.
  CHECK(test::ReadAll(record).starts_with("frame_time_us,"));
}

TEST_CASE("work for the UI thread runs there once, in order, until it quits") {
  std::string done;
  {
    ui::ConsoleAppContext context;
    context.CallInUIThreadDeferred([&] { done += 'a'; });
    CHECK(context.CallInUIThread([&] { done += 'b'; }));
    // The string needs no lock. The synchronous call returns after 'c' is added, so 'd' follows
    // it, and the rest is queued after that.
    std::jthread other([&] {
      CHECK(context.CallInUIThreadSynchronous([&] { done += 'c'; }));
      done += 'd';
      context.CallInUIThreadDeferred([&] {
        // Accepted before the end, so it still runs.
        context.CallInUIThreadDeferred([&] { done += 'e'; });
        context.QuitFromUIThread();
      });
    });
    context.RunMainMessageLoop();
    // The loop has returned, so new work is refused and 'f' must not appear, not even when the
    // context is destroyed at the brace.
    CHECK_FALSE(context.CallInUIThreadDeferred([&] { done += 'f'; }));
  }
  // 'b' is first because a call from the UI thread itself runs at once, while 'a' waits for the
  // loop. 'c' queues behind 'a', 'd' follows on the other thread, and 'e' was queued before the
  // quit.
  CHECK(done == "bacde");
}

}  // namespace
