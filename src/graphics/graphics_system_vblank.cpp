#include <qel/chrono/clock.h>
#include <qel/kernel/video_mode.h>
#include <qel/logging.h>
#include <qel/status.h>
#include <qel/system/xthread.h>
#include <qel/thread/thread.h>
#include <qel/thread/wait.h>

#include "graphics/command_processor.h"
#include "graphics/flags.h"
#include "graphics/graphics_system.h"
#include "graphics/vblank_schedule.h"

namespace qel::graphics {
namespace {

using namespace std::chrono_literals;
using chrono::Clock;

double QueryVblankRate() {
  if (const double forced = FLAGS_gpu_vblank_hz_storage_(); forced > 0) return forced;
  system::X_VIDEO_MODE mode;
  kernel::xboxkrnl::VdQueryVideoMode(&mode);
  return std::max<double>(1, mode.refresh_rate);
}

// One step toward the deadline: a sleep that ends a little early, and yields for the rest, because
// the scheduler's wake-up is less exact than frame pacing needs.
void ApproachDeadline(u64 ticks_left) {
  using Seconds = std::chrono::duration<double>;
  constexpr Seconds kMargin = 250us;
  constexpr Seconds kLongestSleep = 50ms;  // shutdown waits for it
  const Seconds left(static_cast<double>(ticks_left) /
                     (Clock::guest_tick_frequency() * Clock::guest_time_scalar()));
  if (left <= kMargin) return thread::MaybeYield();
  const auto sleep =
      std::chrono::ceil<std::chrono::nanoseconds>(std::min(left - kMargin, kLongestSleep));
  thread::SleepUntil(std::chrono::steady_clock::now() + sleep);
}

}  // namespace

void GraphicsSystem::StartVblankThread() {
  constexpr u32 kStackSize = 128 * 1024;
  vsync_running_ = true;
  vsync_thread_ = system::make_object<system::XHostThread>(kernel_state_, kStackSize, 0, [this] {
    VblankThreadMain();
    return 0;
  });
  vsync_thread_->set_name("GPU VSync");
  if (const X_STATUS result = vsync_thread_->Create(); status::Failed(result)) {
    QEL_LOG_ERROR(log::gpu,
                  "Unable to start the vblank thread (status {:08X}); the game gets no "
                  "vblank interrupts",
                  result);
    vsync_thread_ = nullptr;
  }
}

void GraphicsSystem::StopVblankThread() {
  if (!vsync_thread_) return;
  vsync_running_ = false;
  // A call that an interrupt has deferred may wait for one of the game's threads, which have ended.
  if (thread::Wait(vsync_thread_->thread(), false, 500ms) != thread::WaitResult::kSuccess) {
    vsync_thread_->Terminate(0);
  }
  vsync_thread_ = nullptr;
}

void GraphicsSystem::VblankThreadMain() {
  using std::chrono::steady_clock;
  constexpr auto kRateCheckInterval = 1s;
  VblankSchedule schedule(Clock::guest_tick_frequency(), QueryVblankRate());
  schedule.Advance(Clock::QueryGuestTickCount(), FLAGS_vsync_storage_());
  auto next_rate_check = steady_clock::now() + kRateCheckInterval;
  while (vsync_running_) {
    // Not after a number of vblanks: the user may have typed a very low rate on the way to another.
    if (const auto now = steady_clock::now(); now >= next_rate_check) {
      next_rate_check = now + kRateCheckInterval;
      if (const double rate = QueryVblankRate(); rate != schedule.rate_hz()) {
        schedule.set_rate_hz(rate);
        schedule.Advance(Clock::QueryGuestTickCount(), FLAGS_vsync_storage_());
        QEL_LOG_INFO(log::gpu, "Guest vblank rate now {} Hz", rate);
      }
    }
    if (const u64 now = Clock::QueryGuestTickCount(); now < schedule.deadline()) {
      ApproachDeadline(schedule.deadline() - now);
      continue;
    }
    command_processor_->increment_counter();
    DispatchInterruptCallback(InterruptSource::kVblank, -1);
    schedule.Advance(Clock::QueryGuestTickCount(), FLAGS_vsync_storage_());
  }
}

}  // namespace qel::graphics
