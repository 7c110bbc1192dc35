/*
 * Measures the CPU time that the process spends while its window shows one unchanging image. The
 * main thread runs the message loop, while a second thread publishes the image, waits, measures
 * and then ends the loop. The display and the flags are set before the windowing context starts,
 * so that it comes up on the virtual display. If the setup fails at a checked step, nothing is
 * printed.
 */
#include <fmt/core.h>
#include <qel/platform/env.h>
#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/flags.h>
#include <qel/ui/overlay/achievement_toast.h>

#include <ctime>
#include <thread>

#include "../qelprobe/test_card.h"
#include "app/game_window.h"
#include "app/overlays.h"
#include "bench.h"
#include "virtual_display.h"

namespace qel::bench {

// A window that shows a frame and gets no new ones, with all overlays available but closed.
void idle_window() {
  using namespace std::chrono_literals;
  // Keeps the work of starting up and showing the first image out of the measurement.
  constexpr auto kSettleTime = 1s;
  constexpr auto kMeasuredTime = 3s;
  const test::VirtualDisplay display;
  if (!platform::env::set("DISPLAY", display.name())) return;
  FLAGS_video_driver_storage_() = "x11";
  FLAGS_fullscreen_storage_() = false;

  ui::SDLWindowedAppContext context;
  if (!context.Initialize()) return;
  const auto provider = ui::d3d12::D3D12Provider::Create();
  const auto presenter = provider->CreatePresenter(nullptr);
  const auto window = ui::GameWindow::Open(context, "qelbench");
  if (!presenter || !window || !window->AttachGraphics(*provider, *presenter)) return;
  system::AchievementManager achievements;
  const ui::Overlays overlays(*window->imgui_drawer(),
                              {.achievements = &achievements,
                               .notification_dialog = std::make_unique<ui::AchievementToastDialog>(
                                   window->imgui_drawer(), window->immediate_drawer(), nullptr)});

  double cpu_seconds = 0;
  std::jthread guest([&] {
    probe::PublishImage(*provider, *presenter, probe::MakeTestCard(1280, 720));
    std::this_thread::sleep_for(kSettleTime);
    // std::clock counts the processor time of all threads in the process, and the sleep adds
    // almost none. If 0.03 seconds pass on it during the 3 measured ones, the result is 1 % of a
    // core.
    const std::clock_t start = std::clock();
    std::this_thread::sleep_for(kMeasuredTime);
    cpu_seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    // Handed over to the UI thread, since the message loop runs there and not on this thread.
    context.CallInUIThreadDeferred([&] { context.QuitFromUIThread(); });
  });
  context.RunMainMessageLoop();
  // After the join, cpu_seconds can be read without a race.
  guest.join();

  window->imgui_drawer()->GetIO();
  // The ImGui frames are counted from the start, not just over the measured time.
  fmt::print("{:<40} {:>10.3f} % of a core, {} ImGui frames\n", "window without new frames",
             100 * cpu_seconds / kMeasuredTime.count(), ImGui::GetFrameCount());
}

}  // namespace qel::bench
