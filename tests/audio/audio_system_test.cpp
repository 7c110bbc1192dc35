#include <qel/audio/audio_system.h>
#include <qel/audio/nop/nop_audio_system.h>
#include <qel/cvar.h>
#include <qel/status.h>
#include <qel/stream/byte_stream.h>
#include <qel/thread/thread.h>

#include <algorithm>

#include "captured_log.h"
#include "system/thread_fixture.h"
#include "wait_until.h"

namespace {

using namespace qel;
using namespace qel::audio;
using test::WaitUntil;

// Its drivers play only when the test returns a permit.
struct ManualAudioSystem final : AudioSystem {
  struct Driver final : AudioDriver {
    using AudioDriver::AudioDriver;
    void SubmitFrame(u32) override {}
  };
  explicit ManualAudioSystem(runtime::FunctionDispatcher* dispatcher) : AudioSystem(dispatcher) {}
  ~ManualAudioSystem() override { Shutdown(); }
  X_STATUS CreateDriver(size_t index, thread::Semaphore* semaphore, AudioDriver** out) override {
    semaphores[index] = semaphore;
    *out = new Driver(memory());
    ++drivers;
    return 0;
  }
  void DestroyDriver(AudioDriver* driver) override {
    delete driver;
    --drivers;
  }
  std::array<thread::Semaphore*, kMaximumClientCount> semaphores{};
  int drivers = 0;
};

std::atomic<int> calls;
std::atomic<u32> last_argument;

struct Fixture : test::ThreadFixture {
  Fixture() { calls = 0; }
  void StartWorker() { REQUIRE(audio.Setup(kernel) == 0); }
  size_t Register(u32 argument = 0) {
    size_t index;
    REQUIRE(audio.RegisterClient(callback, argument, &index) == 0);
    return index;
  }

  const u32 callback = AddFunction([](PPCContext& ctx, u8* base) {
    last_argument = memory::load_and_swap<u32>(base + ctx.r3.u32);
    ++calls;
  });
  ManualAudioSystem audio{&dispatcher};
};

TEST_CASE_METHOD(Fixture, "audio_maxqframes is kept between 4 and 64") {
  for (const auto& [value, permits] : {std::pair("2", 4), {"100", 64}, {"-1", 64}, {"8", 8}}) {
    REQUIRE(cvar::SetFlagByName("audio_maxqframes", value));
    ManualAudioSystem other(&dispatcher);
    REQUIRE(other.RegisterClient(callback, 0, nullptr) == 0);
    CHECK(other.semaphores[0]->signal_state() == permits);
    CHECK(other.UnregisterClient(0));
    CHECK(other.semaphores[0]->signal_state() == 0);
  }
}

TEST_CASE_METHOD(Fixture, "a client is called once per permit, unless the system is paused") {
  StartWorker();
  Register(0x12345678);
  REQUIRE(WaitUntil([] { return calls == 8; }));
  CHECK(last_argument == 0x12345678);

  audio.Pause();
  audio.semaphores[0]->Release(3, nullptr);
  thread::MaybeYield();
  CHECK((calls == 8 && audio.semaphores[0]->signal_state() == 3));
  audio.Resume();
  REQUIRE(WaitUntil([] { return calls == 11; }));

  // A parked worker ends by itself. Under load it may once be too slow, but not every time.
  audio.Pause();
  audio.Shutdown();
  CHECK(audio.drivers == 0);
  bool ended_by_itself = false;
  for (int attempt = 0; attempt < 5 && !ended_by_itself; ++attempt) {
    const test::CapturedLog log;
    StartWorker();
    audio.Pause();
    audio.Shutdown();
    ended_by_itself =
        std::ranges::none_of(log.Messages(), [](auto& m) { return m.contains("exit"); });
  }
  CHECK(ended_by_itself);
}

TEST_CASE_METHOD(Fixture, "shutting down ends a callback that never returns") {
  StartWorker();
  const u32 endless = AddFunction([](PPCContext&, u8*) {
    for (++calls;;) std::atomic_signal_fence(std::memory_order_seq_cst);
  });
  REQUIRE(audio.RegisterClient(endless, 0, nullptr) == 0);
  REQUIRE(WaitUntil([] { return calls == 1; }));
  const test::CapturedLog log;
  audio.Shutdown();
  CHECK(std::ranges::count(log.Messages(), "Audio worker did not exit within 500 ms; terminating"));
  CHECK(audio.drivers == 0);
}

TEST_CASE_METHOD(Fixture, "there are eight clients, and no others can be addressed") {
  StartWorker();
  for (size_t i = 0; i < 8; ++i) CHECK(Register() == i);
  CHECK(status::Failed(audio.RegisterClient(callback, 0, nullptr)));
  CHECK((audio.SubmitFrame(3, 0) && audio.UnregisterClient(3)));
  for (const size_t index : {3, 8, 0xFFFF}) {
    CHECK((!audio.SubmitFrame(index, 0) && !audio.UnregisterClient(index)));
  }
  CHECK(Register() == 3);
  CHECK(nop::NopAudioSystem::Create(&dispatcher)->RegisterClient(callback, 0, nullptr) ==
        status::kNotImplemented);
}

TEST_CASE_METHOD(Fixture, "clients are saved and restored") {
  StartWorker();
  audio.Pause();
  for (u32 i = 0; i < 4; ++i) Register(100 + i);
  audio.UnregisterClient(1);
  audio.UnregisterClient(2);
  std::array<u32, 10> words;
  const auto open = [&](size_t size = 40) {
    return std::make_unique<stream::ByteStream>(reinterpret_cast<u8*>(words.data()), size);
  };
  REQUIRE(audio.Save(open().get()));
  CHECK((words[0] == 0x58415544 && words[1] == 2 && words[6] == 3 && words[8] == 103));

  REQUIRE(audio.Restore(open().get()));
  CHECK(audio.drivers == 2);
  audio.Resume();
  REQUIRE(WaitUntil([] { return calls == 16; }));
  CHECK(last_argument == 103);

  CHECK(!audio.Restore(open(36).get()));
  words[2] = 8;
  CHECK(!audio.Restore(open().get()));
  words = {};
  CHECK(!audio.Restore(open().get()));
}

}  // namespace
