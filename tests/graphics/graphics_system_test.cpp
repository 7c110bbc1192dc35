/*
 * These tests drive a graphics system through a recording fixture and check what reaches the
 * guest, the recorder and the log. Packets, register writes and settings go in at one end;
 * interrupts, vblank counts, shader storage requests and messages are observed at the other.
 * Vblanks and guest callbacks do not run in step with the test body, so the tests poll with
 * WaitUntil before they check a result. The schedule arithmetic is tested by itself with plain
 * tick numbers.
 */
#include <qel/ppc/context.h>
#include <qel/status.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/mmio_handler.h>
#include <qel/system/spin_lock.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>
#include <qel/thread/mutex.h>

#include "death.h"
#include "graphics/recording_fixture.h"
#include "graphics/vblank_schedule.h"

namespace qel::graphics::test {
namespace {

// Callbacks are passed as plain function pointers, whose lambdas cannot capture, so their results
// go to static members.
struct InterruptFixture : RecordingFixture {
  using Interrupt = std::array<u32, 3>;  // source, user data, CPU

  // The statics outlive a test case and must be reset for each one. The value ~0u means that no
  // vblank callback has run yet.
  InterruptFixture() {
    stream_interrupts.clear();
    vblank_cpu = ~0u;
  }

  // Makes `function` callable at guest address kImage and registers that address with the user
  // data 77, which the callback receives in r4.
  void SetCallback(PPCFunc* function) {
    constexpr u32 kImage = 0x82000000;
    runtime::FunctionDispatcher& dispatcher = *runtime().function_dispatcher();
    REQUIRE(dispatcher.InitializeFunctionTable(kImage, 0x10000, kImage, 0x10000, true));
    dispatcher.SetFunction(kImage, function);
    gpu.SetInterruptCallback(kImage, 77);
  }

  static inline std::vector<Interrupt> stream_interrupts;
  static inline std::atomic<u32> vblank_cpu;
};

TEST_CASE_METHOD(InterruptFixture, "interrupts run the guest's callback on the CPUs they are for") {
  // No callback is registered yet, so this interrupt must leave no entry in the list checked
  // below.
  Run("packet Interrupt 1");
  SetCallback([](PPCContext& context, u8*) {
    const u32 cpu = system::XThread::GetCurrentThread()->active_cpu();
    // Source 0 is the vblank, which repeats, so just its latest CPU is kept. Other sources are
    // recorded one by one.
    if (context.r3.u32 == 0) {
      vblank_cpu = cpu;
    } else {
      stream_interrupts.push_back({context.r3.u32, context.r4.u32, cpu});
    }
  });
  // The mask 0xE1 has bits 0, 5, 6 and 7 set. CPUs 0 and 5 get one call each; bits 6 and 7 yield
  // none.
  Run("packet Interrupt 0xE1");
  CHECK(stream_interrupts == std::vector<Interrupt>{{1, 77, 0}, {1, 77, 5}});
  WaitUntil([] { return vblank_cpu != ~0u; });
  CHECK(vblank_cpu == 2);
}

TEST_CASE_METHOD(InterruptFixture,
                 "shutdown ends a callback that waits for an abandoned spin lock") {
  static system::X_KSPINLOCK lock;
  // A nonzero owner marks the lock as held, and nothing in this test releases it, so the
  // acquisition below has to wait.
  lock.owner = 0x12345678;
  SetCallback([](PPCContext& context, u8*) {
    // The callback has disabled interrupts.
    const auto global_lock = thread::global_critical_region::Acquire();
    // Tells the test body that the callback has started, so that the shutdown begins while it is
    // running.
    vblank_cpu = 2;
    system::plKeKfReleaseSpinLock(&context, &lock, system::plKeKfAcquireSpinLock(&context, &lock));
    // The command processor must still exist for this.
    runtime::MMIOHandler::global_handler()->CheckStore(0x7FC80714, 0);
  });
  WaitUntil([] { return vblank_cpu != ~0u; });
  runtime().Shutdown();
  // The release runs only once the acquisition has returned, so an owner of 0 proves that the
  // callback got to its end.
  CHECK(lock.owner == 0);
}

TEST_CASE("vblanks keep their phase, but are not made up for after a pause") {
  // At 50,000,000 ticks per second, 60 Hz gives a period of 833,333 ticks, rounded down.
  VblankSchedule schedule(50'000'000, 60);
  schedule.Advance(1000, true);
  CHECK(schedule.deadline() == 1000 + 833'333);
  schedule.set_rate_hz(59.94);
  // This call is 800,000 ticks late, less than the new period of 834,167. The next deadline
  // therefore counts from the old deadline and not from the current time.
  schedule.Advance(schedule.deadline() + 800'000, true);
  CHECK(schedule.deadline() == 1000 + 833'333 + 834'167);
  // Many periods have been missed here, so the schedule starts afresh at 500,000,000 + 834,167.
  schedule.Advance(500'000'000, true);
  CHECK(schedule.deadline() == 500'834'167);
  // With false the next deadline is 50,000 ticks away, which is 1 ms, and not a whole vblank
  // period.
  schedule.Advance(500'834'167, false);
  CHECK(schedule.deadline() == 500'884'167);
  // A period at 0.01 Hz is 5,000,000,000 ticks. After the change to 50 Hz that distant deadline
  // must give way to the current time plus 1,000,000.
  schedule.set_rate_hz(0.01);
  schedule.Advance(500'884'167, true);
  schedule.set_rate_hz(50);
  schedule.Advance(501'000'000, true);
  CHECK(schedule.deadline() == 502'000'000);
}

TEST_CASE_METHOD(RecordingFixture, "the vblank timer follows a new rate") {
  WaitUntil([&] { return recorder.counter() > 0; });
  // The next vblank would now be 1000 seconds away, so the count below is reached only if the
  // timer notices the second change during its wait.
  SetVariable("gpu_vblank_hz", "0.001");
  WaitUntil([&] { return Logged("Guest vblank rate now 0.001 Hz") == 1; });
  SetVariable("gpu_vblank_hz", "1500");
  WaitUntil([&] { return recorder.counter() > 200; });
  CHECK(Logged("Guest vblank rate now 1500 Hz") == 1);
}

TEST_CASE_METHOD(RecordingFixture,
                 "the register window computes some registers and stores the rest") {
  // Registers are four bytes apart and big-endian in guest memory, hence the byte swaps. The
  // volatile reference keeps every access a real load or store.
  const auto window = [&](u32 index) -> volatile u32& {
    return *memory().TranslateVirtual<u32*>(GraphicsSystem::kRegisterWindowBase + 4 * index);
  };
  // The last value packs a width of 1280 into the upper half and a height of 720 into the lower
  // half.
  const std::pair<u32, u32> reads[] = {{0x0F00, 0x08100748},
                                       {0x0F01, 0x200E},
                                       {0x194C, 720},
                                       {0x1951, 1},
                                       {0x1961, 1280 << 16 | 720}};
  for (const auto& [index, value] : reads) CHECK(byte_swap<u32>(window(index)) == value);

  window(reg::kD1GRPH_PRIMARY_SURFACE_ADDRESS) = byte_swap(5u);
  window(reg::kCOHER_STATUS_HOST) = byte_swap(6u);
  CHECK(byte_swap<u32>(window(reg::kD1GRPH_PRIMARY_SURFACE_ADDRESS)) == 5);
  CHECK(regs[reg::kCOHER_STATUS_HOST] == 6);
  // Both writes are stored, but only the second one is reported as unknown.
  CHECK(Messages(spdlog::level::warn) ==
        std::vector<std::string>{"Unknown GPU register 0A31 write: 00000006"});
}

TEST_CASE_METHOD(RecordingFixture, "shader storage is set up on request, even during a pause") {
  gpu.InitializeShaderStorage("cache", 1, true);
  CHECK(recorder.shader_storage_title == 1);
  gpu.Pause();
  // With true the call returns after the storage is set up, even while paused. With false the
  // request stays pending until Resume, so the title is still 2 below.
  gpu.InitializeShaderStorage("cache", 2, true);
  gpu.InitializeShaderStorage("cache", 3, false);
  CHECK(recorder.shader_storage_title == 2);
  gpu.Resume();
  WaitUntil([&] { return recorder.shader_storage_title == 3; });
  SetVariable("store_shaders", "false");
  gpu.InitializeShaderStorage("cache", 4, true);
  CHECK(recorder.shader_storage_title == 3);
}

TEST_CASE_METHOD(RecordingFixture,
                 "presentation fails without a presenter or after a headless start") {
  // The new system fails to create a presenter. The fixture's system has already started headless,
  // so it reports the wrong call order instead.
  CHECK(RecordingGraphicsSystem().SetupPresentation(nullptr) == status::kUnsuccessful);
  CHECK(gpu.SetupPresentation(nullptr) == status::kUnsuccessful);
  CHECK(Errors() ==
        std::vector<std::string>{
            "Unable to create presenter",
            "SetupPresentation called after headless SetupGuestGpu; call order is reversed"});
}

TEST_CASE("losing the host GPU ends the process") {
  const auto death = qel::test::RunToDeath([] { RecordingGraphicsSystem().ReportHostGpuLoss(); });
  CHECK(death.errors.contains("Graphics device lost"));
}

}  // namespace
}  // namespace qel::graphics::test
