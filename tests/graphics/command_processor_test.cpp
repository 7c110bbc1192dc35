/*
 * Drives the command processor through a recording fixture, mainly by putting packets into its
 * ring in guest memory and then looking at registers, memory words and log messages. The commands
 * run on a thread of their own, so tests wait for a condition or pause the processor before they
 * judge a result. The last two tests check the statistics line and the choice of readback mode
 * without submitting packets.
 */
#include <qel/stream/byte_stream.h>

#include <catch2/generators/catch_generators.hpp>
#include <chrono>
#include <ctime>

#include "graphics/flags.h"
#include "graphics/recording_fixture.h"

namespace qel::graphics::test {
namespace {

using pm4::MakeType3Header;
using pm4::Opcode;

// Target of the stores. It is word-aligned, so its low two bits are free to carry kBigEndian.
constexpr u32 kWord = 0x100000;
constexpr u32 kBigEndian = 2;

std::vector<u32> Store(u32 value) {
  return {MakeType3Header(Opcode::kMemWrite, 2), kWord | kBigEndian, value};
}

TEST_CASE("packets, constants and inline shaders wrap around the ring") {
  constexpr u32 kRingWords = 16;
  // The argument sizes the ring as 8 << 3 = 64 bytes, which are the 16 words of kRingWords.
  RecordingFixture f(3);
  // Seven words a pass put the end of the ring at every position in the packets.
  for (u32 pass = 1; pass <= kRingWords; ++pass) {
    // A header and six values make seven words. As 7 and 16 have no common factor, the 16 passes
    // begin at 16 different offsets.
    f.Run(fmt::format("set SHADER_CONSTANT_BOOL_000_031 {0} {0}+1 {0}+2 {0}+3 {0}+4 {0}+5", pass));
    for (u32 i = 0; i < 6; ++i) CHECK(f.regs[0x4900 + i] == pass + i);
  }
  for (u32 pass = 1; pass <= kRingWords; ++pass) {
    f.Run(fmt::format("packet ImLoadImmediate 1 4 {0} 2 3 {0}", pass));
    CHECK(f.recorder.active_pixel_shader()->ucode_dwords() == std::vector<u32>{pass, 2, 3, pass});
  }
  CHECK(f.Errors().empty());
}

TEST_CASE_METHOD(RecordingFixture, "a write pointer without a usable ring is ignored") {
  const auto let_thread_run = [&] {
    recorder.Pause();
    recorder.Resume();
  };
  recorder.UpdateWritePointer(0xBAADF00D);
  let_thread_run();
  // With 12 the ring would take 0x8000 bytes and end at 0x20007000, beyond the 512 MB of physical
  // memory. The other two sizes do not fit in 32 bits.
  for (const u32 size_log2 : {12u, 29u, 0xFFFFFFFFu})
    gpu.InitializeRingBuffer(0x1FFFF000, size_log2);
  CHECK(Logged("The ring buffer at 1FFFF000") == 3);
  recorder.UpdateWritePointer(5);
  let_thread_run();
  CHECK(IsIdle());

  Write32(0x200000, 0x80000000);
  gpu.InitializeRingBuffer(0x200000, 12);
  CHECK(Logged("CP ring: 32 KB at 00200000") == 1);
  recorder.UpdateWritePointer(1);
  WaitUntil([&] { return !IsIdle(); });
}

// The old ring's last batch ends before the new ring is set up, or after that.
TEST_CASE_METHOD(RecordingFixture, "a new ring starts empty, whatever is in its memory") {
  constexpr u32 kStarted = 0x100010, kGate = 0x100020, kReadPointer = 0x100030;
  constexpr u32 kNewRing = 0x200000, kRingWords = 16;
  const bool old_ring_is_busy = GENERATE(false, true);
  CAPTURE(old_ring_is_busy);
  // The stale words are valid stores of 7, so if the new ring ran them, kWord would show it.
  for (u32 i = 0; i < kRingWords; ++i) Write32(kNewRing + 4 * i, Store(7)[i % 3]);
  // A gate of 1 lets the old batch finish at once; 0 holds it in its wait until the gate is opened
  // further down.
  Write32(kGate, !old_ring_is_busy);
  gpu.EnableReadPointerWriteBack(kReadPointer, 0);
  const std::vector<u32> old_packets = {MakeType3Header(Opcode::kMemWrite, 2),
                                        kStarted | kBigEndian,
                                        1,
                                        MakeType3Header(Opcode::kWaitRegMem, 5),
                                        0x13,
                                        kGate | kBigEndian,
                                        1,
                                        0xFF,
                                        0};
  Submit(old_packets);
  WaitUntil([&] {
    return old_ring_is_busy ? Read32(kStarted) == 1 : Read32(kReadPointer) == old_packets.size();
  });

  gpu.InitializeRingBuffer(kNewRing, 3);
  // Clears the 9 that a finished old batch has written back. If a held batch still wrote its read
  // pointer after the change of rings, the check below would find it.
  Write32(kReadPointer, 0);
  Write32(kGate, 1);
  gpu.Pause();
  std::array<u32, 6> saved;
  stream::ByteStream stream(reinterpret_cast<u8*>(saved.data()), sizeof(saved));
  REQUIRE(recorder.Save(&stream));
  const u32 read_index = saved[2], write_index = saved[5];
  CHECK((read_index == 0 && write_index == 0));
  CHECK(Read32(kReadPointer) == 0);
  CHECK(Read32(kWord) == 0);
}

TEST_CASE_METHOD(RecordingFixture, "a paused processor executes nothing until it is resumed") {
  gpu.Resume();
  for (u32 round = 1; round <= 200; ++round) {
    gpu.Pause();
    // Pauses do not nest: the single resume below has to undo both.
    gpu.Pause();
    Submit(Store(round));
    std::atomic<bool> called = false;
    recorder.CallInThread([&] { called = true; });
    thread::MaybeYield();
    REQUIRE((Read32(kWord) == round - 1 && !called));
    gpu.Resume();
    WaitUntil([&] { return IsIdle() && called; });
  }
  // Neither a resume that the thread has not seen yet nor a pause at shutdown may hang.
  for (u32 round = 0; round < 200; ++round) {
    gpu.Pause();
    gpu.Resume();
  }
  gpu.Pause();
}

TEST_CASE_METHOD(RecordingFixture,
                 "the command thread runs its own calls at once, and sleeps when idle") {
  std::vector<int> order;
  std::atomic<bool> done = false;
  clockid_t thread_clock;
  recorder.CallInThread([&] {
    recorder.CallInThread([&] { order.push_back(1); });
    order.push_back(2);
    pthread_getcpuclockid(pthread_self(), &thread_clock);
    // Set last, so that order and thread_clock are complete when the waiting thread reads them.
    done = true;
  });
  WaitUntil([&] { return done.load(); });
  CHECK(order == std::vector{1, 2});

  const auto cpu_seconds = [&] {
    timespec time;
    clock_gettime(thread_clock, &time);
    return time.tv_sec + time.tv_nsec * 1e-9;
  };
  using Seconds = std::chrono::duration<double>;
  const auto start = std::chrono::steady_clock::now();
  const double before = cpu_seconds();
  const u32 half_a_second_later = recorder.counter() + 30;
  WaitUntil([&] { return recorder.counter() >= half_a_second_later; });
  const double used = cpu_seconds() - before;
  // On a busy machine, the vblanks that are counted here come late.
  CHECK(used < 0.1 * Seconds(std::chrono::steady_clock::now() - start).count());
}

TEST_CASE("a saved GPU goes on where it was") {
  std::array<u8, 32> saved;
  {
    RecordingFixture f;
    f.Run("words 0x80000000 0x80000000");
    f.gpu.Pause();
    // Saved with the read position at 2 and the write position at 5: the store is in the ring but
    // has not run.
    f.Submit(Store(7));
    stream::ByteStream stream(saved.data(), saved.size());
    REQUIRE(f.gpu.Save(&stream));
    CHECK(stream.offset() == saved.size());
  }
  RecordingFixture f;
  f.gpu.Pause();
  // The two words that were executed before the save would now fail.
  f.Submit(std::vector<u32>{0xC0002A00, 0});
  // Guest memory is not part of the 32 saved bytes, so the ring's words have to be put back at
  // their old positions.
  f.Submit(Store(7));
  stream::ByteStream stream(saved.data(), saved.size());
  REQUIRE(f.gpu.Restore(&stream));
  f.gpu.Resume();
  f.WaitUntilIdle();
  CHECK(f.Read32(kWord) == 7);
}

TEST_CASE_METHOD(RecordingFixture,
                 "statistics are logged and cleared once an interval has passed") {
  using namespace std::chrono_literals;
  const auto start = CommandStatistics::Clock::now();
  CommandStatistics statistics{.packets = 3, .longest_memory_wait = 1250us};
  // The first call just starts the interval. Four seconds later it is still too short, and after
  // six the line is logged.
  statistics.LogStats(start);
  statistics.LogStats(start + 4s);
  CHECK(statistics.packets == 3);
  statistics.LogStats(start + 6s);
  CHECK(Logged("CP 6.0s: packets 3 regs 0 ibs 0 | waits 0 0.0 ms, memory 0 (skipped 0) 0.0 ms max "
               "1.25 ms") == 1);
  CHECK(statistics.packets == 0);
  SetVariable("gpu_cp_stats_seconds", "0");
  statistics.LogStats(start + 60s);
  CHECK(Logged("s: packets") == 1);
}

TEST_CASE_METHOD(RecordingFixture, "an explicit readback setting beats the back end's preference") {
  CHECK(GetReadbackResolveMode(true) == ReadbackResolveMode::kFast);
  CHECK(GetReadbackResolveMode(false) == ReadbackResolveMode::kDisabled);
  // "none" has to win although the back end asks for readback; leaving the variable unset gave
  // kFast above.
  SetVariable("readback_resolve", "none");
  CHECK(GetReadbackResolveMode(true) == ReadbackResolveMode::kDisabled);
  SetVariable("readback_resolve", "some");
  CHECK(GetReadbackResolveMode(true) == ReadbackResolveMode::kSome);
}

}  // namespace
}  // namespace qel::graphics::test
