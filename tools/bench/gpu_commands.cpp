/*
 * Measures the processor time of three steps in handling GPU commands: a packet of shader
 * constants, the replacement of reset indices and a request for memory that is already valid. Each
 * is printed beside a simple operation timed in the same run. One Replay, with a recording
 * graphics system and draws skipped, provides the guest memory for the first and last.
 */
#include <unistd.h>

#include <numeric>

#include "bench.h"
#include "gpureplay/replay.h"
#include "graphics/recording_gpu.h"

namespace qel::bench {
namespace {

using namespace graphics;

// The empty assembly claims to read the memory behind the pointer, so the compiler cannot drop the
// writes being timed.
void Keep(const void* result) { asm volatile("" : : "r"(result) : "memory"); }

void MeasureConstants(gpureplay::Replay& replay) {
  constexpr u32 kBuffer = 0x100000;
  constexpr u32 kWords = 1024;
  replay.Write32(kBuffer, pm4::MakeType0Header(reg::kSHADER_CONSTANT_000_X, kWords));
  test::RecordingCommandProcessor processor(
      static_cast<GraphicsSystem*>(&replay.graphics_system()));
  std::vector<u32> copied(kWords);
  const double copy = Measure([&] {
    // Starts 4 bytes in, past the packet's header, so both sides handle the same 1,024 words.
    memory::copy_and_swap_32_unaligned(copied.data(), replay.Read(kBuffer + 4, 4 * kWords).data(),
                                       kWords);
  });
  const double packet = Measure([&] { processor.ExecuteWithoutWaiting(kBuffer, 1 + kWords); });
  Print("packet of 1,024 constant words", packet, "a byte-swapping copy", copy);
}

template <typename Host, typename Guest>
void MeasureResetReplacement(const char* what) {
  constexpr u32 kIndices = 0xFFFF;
  std::vector<Guest> guest(kIndices);
  // Counts from 0 to 65,534, so 0x1234 occurs exactly once.
  std::iota(guest.begin(), guest.end(), Guest{0});
  std::vector<Host> host(kIndices), other(kIndices);
  const double copy =
      Measure([&] { Keep(std::memcpy(host.data(), other.data(), sizeof(Host) * kIndices)); });
  const double replace = Measure([&] {
    index_conversion::ReplaceResetIndex<Host, Guest>(host.data(), guest, {0x1234});
    Keep(host.data());
  });
  Print(what, replace, "a copy of the output", copy);
}

void MeasureValidRequest(gpureplay::Replay& replay) {
  test::RecordingSharedMemory shared_memory(replay.memory());
  // 0x40000 bytes are 64 pages of 4,096. Measure keeps the best run, so work done only by the
  // first request does not show.
  const double request = Measure([&] { shared_memory.RequestRange(0x200000, 0x40000); });
  Print("request for 64 valid pages", request, "the cheapest system call", Measure(getppid));
}

}  // namespace

void gpu_commands() {
  gpureplay::Replay replay({.variables = {{"gpu_skip_draws", "true"}},
                            .graphics_system = std::make_unique<test::RecordingGraphicsSystem>()});
  MeasureConstants(replay);
  MeasureResetReplacement<u16, u16>("reset in 65,535 16-bit indices");
  MeasureResetReplacement<u32, u16>("the same, widened to 32 bits");
  MeasureResetReplacement<u32, u32>("reset in 65,535 32-bit indices");
  MeasureValidRequest(replay);
}

}  // namespace qel::bench
