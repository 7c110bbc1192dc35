// Runs the input as a command buffer on the recording back end. It is also the start and the end of
// guest memory, so that packets find indices, shaders and other buffers near both.

#include <qel/log_config.h>
#include <qel/runtime.h>
#include <qel/status.h>
#include <qel/system/xmemory.h>

#include <random>

#include "graphics/recording_gpu.h"

using namespace qel;
using namespace qel::graphics;

namespace {

GraphicsSystem& StartGpu() {
  InitLogging({.level = spdlog::level::off});
  static Runtime* const runtime = new Runtime({}, {}, {}, {}, {});
  if (status::Failed(runtime->Setup({std::make_unique<test::RecordingGraphicsSystem>()})))
    std::abort();
  return static_cast<GraphicsSystem&>(*runtime->graphics_system());
}

// Small numbers, addresses near the end of memory, draw initiators, and anything else.
u32 RandomWord(std::minstd_rand& random) {
  switch (random() % 4) {
    case 0:
      return random() % 32;
    case 1:
      return xenos::kPhysicalMemorySize - random() % 256;
    case 2:
      return random() % 32 << 16 | (random() & 0x9DF);
    default:
      return random() << 1 ^ random();
  }
}

// A packet with a consistent size: any opcode, or a write to the draw state or a fetch constant.
std::vector<be_u32> RandomPacket(std::minstd_rand& random) {
  constexpr u32 kRegisterGroups[] = {0x2000, 0x200E, 0x2080, 0x2100, 0x2200, 0x2205, 0x2208,
                                     0x2284, 0x2318, 0x4800, 0x1921, 0x01DC, 0x0578};
  const u32 count = 1 + random() % 7;
  const u32 headers[] = {
      pm4::MakeType0Header(kRegisterGroups[random() % std::size(kRegisterGroups)], count),
      pm4::MakeType3Header(pm4::Opcode(random() % pm4::kOpcodeCount), count),
      pm4::MakeType3Header(pm4::Opcode::kDrawIndx2, count)};
  std::vector<be_u32> packet = {headers[random() % std::size(headers)]};
  while (packet.size() <= count) packet.push_back(RandomWord(random));
  return packet;
}

}  // namespace

extern "C" size_t LLVMFuzzerMutate(u8* data, size_t size, size_t max_size);

// Random bytes rarely form more than one packet, so half of the mutations put a whole one in front.
extern "C" size_t LLVMFuzzerCustomMutator(u8* data, size_t size, size_t max_size, unsigned seed) {
  std::minstd_rand random(seed);
  const std::vector<be_u32> packet = RandomPacket(random);
  const size_t length = packet.size() * sizeof(u32);
  if (random() % 2 || size + length > max_size) return LLVMFuzzerMutate(data, size, max_size);
  std::memmove(data + length, data, size);
  std::memcpy(data, packet.data(), length);
  return size + length;
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
  static GraphicsSystem& gpu = StartGpu();
  // Kept for all inputs, because filling its built-in index buffer takes longer than most of them.
  static auto& processor = *new test::RecordingCommandProcessor(&gpu);
  *gpu.register_file() = {};
  processor.draws.clear();
  processor.resolves.clear();
  processor.swaps.clear();

  // Every input starts a frame with all bins selected and an empty vertex shader.
  using enum pm4::Opcode;
  const be_u32 preamble[] = {pm4::MakeType3Header(kSwap, 4),
                             0,
                             0,
                             0,
                             0,
                             pm4::MakeType3Header(kSetBinMask, 2),
                             ~0u,
                             ~0u,
                             pm4::MakeType3Header(kSetBinSelect, 2),
                             ~0u,
                             ~0u,
                             pm4::MakeType3Header(kImLoad, 2),
                             0,
                             0};
  std::memcpy(gpu.memory()->TranslatePhysical(0), preamble, sizeof(preamble));
  processor.ExecuteWithoutWaiting(0, std::size(preamble));

  const u32 word_count = size / sizeof(u32);
  const u32 last_copy = xenos::kPhysicalMemorySize - word_count * sizeof(u32);
  for (const u32 address : {0u, last_copy}) {
    std::copy_n(data, word_count * sizeof(u32), gpu.memory()->TranslatePhysical(address));
  }
  processor.ExecuteWithoutWaiting(last_copy, word_count);
  return 0;
}
