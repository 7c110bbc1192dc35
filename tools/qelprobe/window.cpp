/*
 * Opens a real window with the overlays and a test picture, but runs no game. window() builds the
 * parts in the order in which they depend on each other, starts a thread that feeds the presenter
 * and then runs the message loop. The order of its locals is also the order of shutdown in
 * reverse, so the threads end before the things that they use are destroyed.
 */
#include <fmt/core.h>
#include <qel/cvar.h>
#include <qel/log_config.h>
#include <qel/path.h>
#include <qel/perf/counter.h>
#include <qel/platform/termination_signal.h>
#include <qel/runtime.h>
#include <qel/ui/overlay/achievement_toast.h>
#include <qel/ui/overlay/achievements_overlay.h>

#include <charconv>
#include <chrono>
#include <stdexcept>
#include <thread>

#include "app/game_window.h"
#include "app/overlays.h"
#include "command.h"
#include "test_card.h"

namespace qel::probe {
namespace {

using namespace std::chrono_literals;
using ui::d3d12::D3D12Provider;

// Stands in for the GPU plug-in's thread. Without a rate it publishes a single frame.
void PublishFrames(std::stop_token stop, const D3D12Provider& provider, ui::Presenter& presenter,
                   u64 frames_per_second) {
  const ui::RawImage card = MakeTestCard(1280, 720);
  ui::RawImage capture;
  // Compares every byte, so the 8-bit colours must survive the way through 10 bits and back, and
  // alpha must come back as 255.
  const bool equal = PublishImage(provider, presenter, card) &&
                     presenter.CaptureGuestOutput(capture) && capture.data == card.data;
  QEL_LOG_INFO(log::core, "The capture {} the card", equal ? "equals" : "differs from");
  // A rate of 0 skips the loop, which also keeps the division below from dividing by zero.
  while (frames_per_second && !stop.stop_requested()) {
    const auto start = std::chrono::steady_clock::now();
    PublishImage(provider, presenter, card);
    // The period counts from before the upload, so the upload is part of it: 60 frames per second
    // give 16666 microseconds. If the upload takes longer, there is no sleep.
    std::this_thread::sleep_until(start + 1'000'000us / frames_per_second);
    perf::SetCounter(perf::CounterId::kFrameTimeUs,
                     (std::chrono::steady_clock::now() - start) / 1us);
    perf::ResetFrameCounters();
  }
}

// Stands in for a guest thread that waits for a dialog. The box is closed at the end if need be.
class MessageBoxWaiter {
 public:
  MessageBoxWaiter(ui::ImGuiDrawer& drawer, const std::string& text) {
    ui::ImGuiDialog* box = ui::ImGuiDialog::ShowMessageBox(&drawer, "qelprobe", text);
    box->Then(&closed_);
    box_ = box->weak_handle();
    waiter_ = std::jthread([this] {
      closed_.Wait();
      QEL_LOG_INFO(log::core, "The message box has released its thread");
    });
  }
  // The waiting thread ignores its stop token and ends only when the fence is signalled, so the
  // box has to go before the thread is joined. If the box is gone already, the handle yields null,
  // which delete ignores.
  ~MessageBoxWaiter() { delete box_.lock().get(); }

 private:
  thread::Fence closed_;
  std::weak_ptr<ui::ImGuiDialog> box_;
  // Declared last so that it is joined before the fence that it waits for is destroyed.
  std::jthread waiter_;
};

// The command keeps a reference to the manager, so the returned registrar must not outlive it. Its
// parse function refuses every text, which leaves invoke as the only way to make it act.
cvar::FlagRegistrar AddUnlockCommand(system::AchievementManager& achievements) {
  return cvar::FlagRegistrar({
      .name = "unlock",
      .type = cvar::FlagType::Command,
      .category = "Console",
      .description = "Unlock the achievement with this number",
      .parse = [](std::string_view) { return false; },
      .format = [] { return "<command>"; },
      .invoke =
          [&achievements](std::string_view text) {
            u32 id = 0;
            std::from_chars(text.begin(), text.end(), id);
            achievements.UnlockAchievement(id, system::AchievementNotification::Show);
          },
      .default_value = "<command>",
  });
}

}  // namespace

int window(const Arguments& arguments) {
  // Added first, so that what is logged during the start is captured for the overlays too.
  const auto captured_log = std::make_shared<LogCaptureSink>();
  AddSink(captured_log);
  ui::SDLWindowedAppContext context;
  if (!context.Initialize()) throw std::runtime_error("no display could be opened");
  // The signal need not arrive on the UI thread, where the loop has to be ended, so the handler
  // only queues the request.
  const platform::TerminationSignal termination(
      [&] { context.CallInUIThreadDeferred([&] { context.QuitFromUIThread(); }); });

  const auto provider = D3D12Provider::Create();
  const auto presenter = provider->CreatePresenter(ui::Presenter::FatalErrorHostGpuLossCallback);
  const auto window = ui::GameWindow::Open(context, "qelprobe");
  if (!presenter || !window || !window->AttachGraphics(*provider, *presenter)) return 1;
  ui::ImGuiDrawer* drawer = window->imgui_drawer();

  // The runtime is not set up; it only finds the metadata files.
  Runtime runtime({}, {}, {}, {}, to_path(arguments.Get("metadata", ".")));
  system::AchievementManager achievements;
  if (const auto file = runtime.FindMetadataPath("achievements.toml")) {
    achievements.LoadMetadataFile(*file);
  }
  const cvar::FlagRegistrar unlock_command = AddUnlockCommand(achievements);
  const auto create_list = [&] {
    return std::make_unique<ui::AchievementsOverlayDialog>(drawer, window->immediate_drawer(),
                                                           &runtime, &achievements);
  };
  const ui::Overlays overlays(*drawer,
                              {.config_file = to_path(arguments.Get("config", "qelprobe.toml")),
                               .log = captured_log,
                               .achievements = &achievements,
                               .create_achievements_overlay = create_list,
                               .notification_dialog = std::make_unique<ui::AchievementToastDialog>(
                                   drawer, window->immediate_drawer(), &runtime)});

  std::optional<MessageBoxWaiter> message_box;
  if (arguments.Has("message")) message_box.emplace(*drawer, arguments.Get("message"));
  // The jthread passes its own stop token as the first argument. Its destructor runs before those
  // of the other locals; it requests the stop and joins while the presenter and the provider still
  // exist.
  const std::jthread publisher(PublishFrames, std::cref(*provider), std::ref(*presenter),
                               arguments.Number("fps", 0));
  return context.RunMainMessageLoop();
}

}  // namespace qel::probe
