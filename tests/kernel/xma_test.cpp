/*
 * Races two guest calls over one audio context: a second thread keeps enabling it while the test
 * refills its record, initialises it and adds up the loop counts that survive.
 */
#include <qel/audio/nop/nop_audio_system.h>

#include <atomic>

#include "audio/xma/xma_context_data.h"
#include "kernel/export_fixture.h"
#include "kernel/xboxkrnl/audio_records.h"

namespace {

using namespace qel;
using audio::XMA_CONTEXT_DATA;

struct Fixture : test::ExportFixture {
  Fixture() : ExportFixture({}, audio::nop::NopAudioSystem::Create) {}
};

TEST_CASE_METHOD(Fixture, "a context that is initialised while it plays forgets its loop") {
  u32 kept_loops = 0;
  OnThread([&] {
    const auto context = New<be_u32>();
    Call("XMACreateContext", context);
    void* const record = memory.TranslateVirtual(*context);
    const auto init = New<kernel::xboxkrnl::X_XMA_CONTEXT_INIT>();
    const u32 buffer = memory.SystemHeapAlloc(0x1000, 256, memory::kSystemHeapPhysical);

    std::atomic<bool> stop = false;
    const auto kicker = system::make_object<system::XHostThread>(kernel, 0, 0, [&] {
      while (!stop) Call("XMAEnableContext", *context);
      return 0;
    });
    (void)kicker->Create();
    for (u32 i = 0; i < 5000; ++i) {
      // Each round has to set the loop and valid buffers again, or initialisation would have
      // nothing to clear and the context nothing to play.
      XMA_CONTEXT_DATA::Update(record, [&](XMA_CONTEXT_DATA& data) {
        data.loop_count = XMA_CONTEXT_DATA::kLoopForever;
        data.input_buffer_0_ptr = data.output_buffer_ptr = memory.GetPhysicalAddress(buffer);
        data.input_buffer_0_packet_count = data.output_buffer_block_count = 1;
        data.input_buffer_0_valid = data.output_buffer_valid = 1;
      });
      Call("XMAInitializeContext", *context, init);
      // A sum, so one bad round among the 5000 is enough to fail.
      kept_loops += XMA_CONTEXT_DATA::Load(record).loop_count;
    }
    // Must come before the wait, as the thread leaves its loop on this flag alone.
    stop = true;
    kicker->Wait(0, 0, 0, nullptr);
    kicker->ReleaseHandle();
  });
  CHECK(kept_loops == 0);
}

}  // namespace
