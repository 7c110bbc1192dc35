/*
 * Tests how the audio worker calls guest callbacks for frames, with drivers that only count what
 * is queued and play on demand. A driver's semaphore holds one permit for each frame that is
 * missing: playing releases permits, and the worker calls the client for them. A callback submits
 * frames through the global system, as guest functions cannot capture. Most tests wait on the
 * atomic counters, because the worker has its own thread.
 */
#include <qel/audio/audio_system.h>
#include <qel/audio/nop/nop_audio_system.h>
#include <qel/cvar.h>
#include <qel/status.h>
#include <qel/stream/byte_stream.h>
#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>

#include <algorithm>
#include <functional>
#include <thread>
#include <utility>

#include "captured_log.h"
#include "system/thread_fixture.h"
#include "wait_until.h"

namespace {

using namespace qel;
using namespace qel::audio;
using test::WaitUntil;

// Its drivers play only when the test has them do so.
struct ManualAudioSystem final : AudioSystem {
  struct Driver final : AudioDriver {
    Driver(memory::Memory* memory, thread::Semaphore* semaphore)
        : AudioDriver(memory), semaphore(semaphore) {}
    void SubmitFrame(u32) override { ++queued; }
    // Lowers the count before the release, because the worker may wake at once and submit a frame.
    // The caller must not play more than is queued.
    void Play(int frames) {
      queued -= frames;
      semaphore->Release(frames, nullptr);
    }
    thread::Semaphore* const semaphore;
    std::atomic<int> queued = 0;
  };
  explicit ManualAudioSystem(runtime::FunctionDispatcher* dispatcher) : AudioSystem(dispatcher) {}
  // Shuts down here and not in the base class, whose destructor could no longer reach this class's
  // DestroyDriver.
  ~ManualAudioSystem() override { Shutdown(); }
  X_STATUS CreateDriver(size_t index, thread::Semaphore* semaphore, AudioDriver** out) override {
    *out = drivers[index] = new Driver(memory(), semaphore);
    ++driver_count;
    return 0;
  }
  void DestroyDriver(AudioDriver* driver) override {
    // Emptied before the call, so the action runs once even if it closes another driver. The
    // driver still exists meanwhile.
    if (const auto action = std::exchange(while_closing, nullptr)) action();
    delete driver;
    --driver_count;
  }
  std::function<void()> while_closing;  // called once
  std::array<Driver*, kMaximumClientCount> drivers{};
  int driver_count = 0;
};

ManualAudioSystem* current;
std::atomic<int> calls;
std::atomic<u32> last_argument;

struct Fixture : test::ThreadFixture {
  Fixture() {
    current = &audio;
    calls = 0;
  }
  // Apart from the constructor, so that a test can register clients before the worker runs.
  void StartWorker() { REQUIRE(audio.Setup(kernel) == 0); }
  size_t Register(u32 argument = 0) { return Register(callback, argument); }
  size_t Register(u32 function, u32 argument) {
    size_t index;
    REQUIRE(audio.RegisterClient(function, argument, &index) == 0);
    return index;
  }
  bool FillsQueue(size_t index) {
    return WaitUntil([&] { return audio.drivers[index]->queued >= 8; });
  }

  // The lower half of its argument is the client's index.
  const u32 callback = AddFunction([](PPCContext& ctx, u8* base) {
    // The register holds the address of the argument in guest memory, big-endian, not the argument
    // itself.
    last_argument = memory::load_and_swap<u32>(base + ctx.r3.u32);
    current->SubmitFrame(last_argument & 0xFFFF, 0);
    // Counted last, so a test that sees the number knows that the frame is queued.
    ++calls;
  });
  ManualAudioSystem audio{&dispatcher};
};

TEST_CASE_METHOD(Fixture, "audio_maxqframes is kept between 4 and 64") {
  // "-1" counts as too large, not as too small. The last row leaves the queue length at 8, which
  // the other tests count on.
  for (const auto& [value, permits] : {std::pair("2", 4), {"100", 64}, {"-1", 64}, {"8", 8}}) {
    REQUIRE(cvar::SetFlagByName("audio_maxqframes", value));
    ManualAudioSystem other(&dispatcher);
    REQUIRE(other.RegisterClient(callback, 0, nullptr) == 0);
    thread::Semaphore* const semaphore = other.drivers[0]->semaphore;
    CHECK(semaphore->signal_state() == permits);
    CHECK(other.UnregisterClient(0));
    // The semaphore outlives the driver, and its permits are taken back, so a freed slot asks for
    // no frames.
    CHECK(semaphore->signal_state() == 0);
  }
}

TEST_CASE_METHOD(Fixture,
                 "a client is called once per missing frame, unless the system is paused") {
  StartWorker();
  Register(0x12340000);
  REQUIRE(WaitUntil([] { return calls == 8; }));
  CHECK(last_argument == 0x12340000);

  audio.Pause();
  // The three permits wait during the pause and are served after it: 8 + 3 = 11 calls.
  audio.drivers[0]->Play(3);
  thread::MaybeYield();
  CHECK(calls == 8);
  audio.Resume();
  REQUIRE(WaitUntil([] { return calls == 11; }));

  // A parked worker ends by itself. Under load it may once be too slow, but not every time.
  audio.Pause();
  audio.Shutdown();
  CHECK(audio.driver_count == 0);
  bool ended_by_itself = false;
  for (int attempt = 0; attempt < 5 && !ended_by_itself; ++attempt) {
    const test::CapturedLog log;
    StartWorker();
    audio.Pause();
    audio.Shutdown();
    // A worker that had to be terminated leaves a message that it did not exit, so a log without
    // that word means it ended by itself.
    ended_by_itself =
        std::ranges::none_of(log.Messages(), [](auto& m) { return m.contains("exit"); });
  }
  CHECK(ended_by_itself);
}

TEST_CASE_METHOD(Fixture, "a client's sound goes on, whatever its calls bring") {
  static std::atomic<int> frames_per_call;
  static const auto wake_up = thread::Event::CreateAutoResetEvent(false);
  // Ignores its argument and always submits to client 0, so it has to be registered first.
  const u32 plain = AddFunction([](PPCContext&, u8*) {
    ++calls;
    for (int i = 0; i < frames_per_call; ++i) current->SubmitFrame(0, 0);
  });
  const u32 skipping = AddFunction([](PPCContext&, u8*) {
    // Submits on calls 1, 3, 5 and so on. The calls in between must not use up the missing frame.
    if (++calls % 2) current->SubmitFrame(0, 0);
  });
  const u32 waking = AddFunction([](PPCContext&, u8*) { wake_up->Set(); });
  StartWorker();

  SECTION("none while it is paused") {
    frames_per_call = 0;
    Register(plain, 0);
    Register(1);
    // An unanswered call is repeated, and yet the second client still gets its frames.
    REQUIRE(WaitUntil([] { return calls > 20; }));
    REQUIRE(FillsQueue(1));
    frames_per_call = 1;
    CHECK(FillsQueue(0));
  }
  SECTION("none every other time") {
    Register(skipping, 0);
    CHECK(FillsQueue(0));
  }
  SECTION("two each time") {
    // The queue fills in four calls: 2, 4, 6, 8. After one frame is played, 7 becomes 9, and the
    // next one played leaves 8, which needs no call. Counting each call as one frame would let the
    // queue grow.
    frames_per_call = 2;
    Register(plain, 0);
    for (int i = 0; i < 20; ++i) {
      REQUIRE(FillsQueue(0));
      audio.drivers[0]->Play(1);
    }
    CHECK(audio.drivers[0]->queued <= 9);
  }
  SECTION("twenty each time, which the device takes at once") {
    frames_per_call = 20;
    Register(plain, 0);
    REQUIRE(WaitUntil([&] { return audio.drivers[0]->queued == 20; }));
    // Releases 20 permits at once, more than the 8 that a queue has at the start, and the client
    // must still be called again.
    audio.drivers[0]->Play(20);
    CHECK(FillsQueue(0));
  }
  SECTION("one by a thread that they wake") {
    std::atomic<bool> ends = false;
    std::jthread mixer([&] {
      // The comma makes it wait first and then look at the flag, so the last wake-up ends the loop
      // without another frame.
      while (thread::Wait(wake_up.get(), false, std::chrono::milliseconds::max()), !ends) {
        audio.SubmitFrame(0, 0);
      }
    });
    Register(waking, 0);
    // Not REQUIRE, which would throw past the lines below and leave the jthread's destructor
    // waiting for a thread that never ends.
    CHECK(FillsQueue(0));
    ends = true;
    wake_up->Set();
  }
}

TEST_CASE_METHOD(Fixture, "clients that are too slow for their own sound do not silence another") {
  static std::atomic<int> calls_before_it;
  calls_before_it = 0;
  const u32 slow = AddFunction([](PPCContext& ctx, u8* base) {
    const u32 index = memory::load_and_swap<u32>(base + ctx.r3.u32);
    if (current->drivers[2]->queued < 8) ++calls_before_it;
    std::this_thread::sleep_for(std::chrono::milliseconds(6));
    current->SubmitFrame(index, 0);
    // Plays what it has just submitted, so its client always misses frames and could keep the
    // worker busy for ever.
    current->drivers[index]->Play(1);
  });
  Register(slow, 0);
  Register(slow, 1);
  Register(2);
  // Started last, because the slow callback reads the third driver, which does not exist before
  // its registration.
  StartWorker();
  CHECK(FillsQueue(2));
  // It takes a few, unless the machine is so busy that the third one's calls are long, too.
  CHECK(calls_before_it < 60);
}

TEST_CASE_METHOD(Fixture, "shutting down ends a callback that never returns") {
  StartWorker();
  const u32 endless = AddFunction([](PPCContext&, u8*) {
    for (++calls;;) std::atomic_signal_fence(std::memory_order_seq_cst);
  });
  REQUIRE(audio.RegisterClient(endless, 0, nullptr) == 0);
  // Makes sure that the worker is inside the callback, so that Shutdown cannot stop it between two
  // calls.
  REQUIRE(WaitUntil([] { return calls == 1; }));
  const test::CapturedLog log;
  audio.Shutdown();
  CHECK(std::ranges::count(log.Messages(), "Audio worker did not exit within 500 ms; terminating"));
  CHECK(audio.driver_count == 0);
}

TEST_CASE_METHOD(Fixture, "a callback keeps its argument when its client is unregistered") {
  static std::atomic<bool> is_reused;
  const u32 leaving = AddFunction([](PPCContext& ctx, u8*) {
    current->UnregisterClient(0);
    // Asks for a block of the argument's size right after the client is gone. If the argument had
    // been freed while the callback still uses it, the heap could give out the same address.
    is_reused = current->memory()->SystemHeapAlloc(sizeof(u32)) == ctx.r3.u32;
    ++calls;
  });
  StartWorker();
  Register(leaving, 0);
  REQUIRE(WaitUntil([] { return calls == 1; }));
  CHECK_FALSE(is_reused);
}

TEST_CASE_METHOD(Fixture, "the game goes on while a client's device closes") {
  REQUIRE(Register() == 0);
  bool goes_on = false;
  size_t next = 0;
  audio.while_closing = [&] {
    // Releases permits at the worst time. They must not add to those of the next client in this
    // slot, which is checked below.
    audio.drivers[0]->Play(3);
    // Tries the lock as a game thread would. This thread waits for it at the brace, so a lock held
    // during the closing would never become free.
    std::jthread game([&] {
      goes_on = WaitUntil([] { return thread::global_critical_region::mutex().try_lock(); });
      // Without the lock, Register could block and the join would never end.
      if (!goes_on) return;
      thread::global_critical_region::mutex().unlock();
      // The slot is still taken.
      next = Register();
    });
  };
  CHECK(audio.UnregisterClient(0));
  CHECK((goes_on && next == 1));
  CHECK(Register() == 0);
  // Exactly 8, not 11, so the three permits from the closing are gone. No worker runs here that
  // could have taken any.
  CHECK(audio.drivers[0]->semaphore->signal_state() == 8);
  CHECK((audio.UnregisterClient(0) && audio.UnregisterClient(1)));
}

TEST_CASE_METHOD(Fixture, "there are eight clients, and no others can be addressed") {
  StartWorker();
  for (u32 i = 0; i < 8; ++i) CHECK(Register(i) == i);
  CHECK(status::Failed(audio.RegisterClient(callback, 0, nullptr)));
  CHECK((audio.SubmitFrame(3, 0) && audio.UnregisterClient(3)));
  // One slot that has just been freed, the first index past the end, and one far beyond it.
  for (const size_t index : {3, 8, 0xFFFF}) {
    CHECK((!audio.SubmitFrame(index, 0) && !audio.UnregisterClient(index)));
  }
  CHECK(Register(3) == 3);
  CHECK(nop::NopAudioSystem::Create(&dispatcher)->RegisterClient(callback, 0, nullptr) ==
        status::kNotImplemented);
}

TEST_CASE_METHOD(Fixture, "clients are saved and restored") {
  StartWorker();
  // Paused before the first client, so no call is counted until the restored clients are resumed.
  audio.Pause();
  for (u32 i = 0; i < 4; ++i) Register(100 << 16 | i);
  // Leaves a gap, so the test can tell whether a client returns to its own slot or merely to the
  // next free one.
  audio.UnregisterClient(1);
  audio.UnregisterClient(2);
  std::array<u32, 10> words;
  const auto open = [&](size_t size = 40) {
    return std::make_unique<stream::ByteStream>(reinterpret_cast<u8*>(words.data()), size);
  };
  REQUIRE(audio.Save(open().get()));
  // Two words come first, and the second is the number of clients. Four follow for each client,
  // beginning with its index: 2 + 2 * 4 = 10 words, or 40 bytes.
  CHECK((words[0] == 0x58415544 && words[1] == 2 && words[6] == 3 && words[8] == (100 << 16 | 3)));

  REQUIRE(audio.Restore(open().get()));
  // Two and not four: the clients from before are closed, not kept beside the restored ones.
  CHECK(audio.driver_count == 2);
  audio.Resume();
  // Both clients start with empty queues, so there are 2 * 8 calls.
  REQUIRE(WaitUntil([] { return calls == 16; }));
  CHECK((audio.drivers[3]->queued == 8 && last_argument >> 16 == 100));

  // One word short of the two clients that it announces.
  CHECK(!audio.Restore(open(36).get()));
  // The first client's index, now one past the last slot.
  words[2] = 8;
  CHECK(!audio.Restore(open().get()));
  words = {};
  CHECK(!audio.Restore(open().get()));
}

}  // namespace
