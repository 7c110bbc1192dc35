/*
 * Runs an XMA context on damaged sound. A mono and a stereo stream are encoded once; each input
 * picks one, overwrites bytes of its copy in guest memory, and then makes six passes that damage
 * the context record, confine its pointers and let the context work. Context and memory outlive an
 * input, so the packets are copied afresh and the context is cleared first.
 */
#include <fuzzer/FuzzedDataProvider.h>
#include <qel/log_config.h>
#include <qel/system/xmemory.h>

#include <cstring>

#include "audio/xma/xma_context.h"
#include "mkxma/frame_writer.h"
#include "mkxma/packet_writer.h"

namespace {

using namespace qel;
using namespace qel::audio;

constexpr u32 kInput = 0x01000000;
constexpr u32 kOutput = 0x02000000;
constexpr u32 kMemoryEnd = 0x20000000;
constexpr u32 kPackets = 4;

struct Guest {
  Guest() {
    if (!memory.Initialize()) std::abort();
    SetAllLevels(spdlog::level::off);
    context.Setup(0, &memory, memory.SystemHeapAlloc(sizeof(XMA_CONTEXT_DATA)));
    context.Allocate();
    std::vector<mkxma::Samples> channels;
    // The list of channels grows by one per round, which makes the first stream mono and the
    // second stereo.
    for (std::vector<u8>& packets : sound) {
      channels.push_back(mkxma::Tone(1000, 48000, 8192));
      packets = mkxma::PackFrames(mkxma::EncodeFrames(channels, 48000, -31)).packets;
      packets.resize(kPackets * xma::kPacketBytes);
    }
  }

  memory::Memory memory;
  XmaContext context;
  std::vector<u8> sound[2];  // mono and stereo
};

// Keeps the buffers on the prepared packets or at the very end of memory.
void Confine(XMA_CONTEXT_DATA& data) {
  const auto place = [](u32 address, u32 usual) {
    // With the top bit set, the remainder is the distance from the end: 0x80000010 becomes
    // 0x1FFFFFF0.
    return address >> 31 ? kMemoryEnd - address % 0x4000 : usual;
  };
  data.input_buffer_0_ptr = place(data.input_buffer_0_ptr, kInput);
  data.input_buffer_1_ptr = place(data.input_buffer_1_ptr, kInput + 2 * xma::kPacketBytes);
  data.output_buffer_ptr = place(data.output_buffer_ptr, kOutput);
  data.input_buffer_0_packet_count %= kPackets + 1;
  data.input_buffer_1_packet_count %= kPackets + 1;
}

}  // namespace

// The input damages a sound stream and its record, then runs passes and damages the record further.
extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, size_t size) {
  static Guest guest;
  FuzzedDataProvider input(bytes, size);
  const bool stereo = input.ConsumeBool();
  const std::vector<u8>& sound = guest.sound[stereo];
  u8* packets = guest.memory.TranslatePhysical(kInput);
  std::ranges::copy(sound, packets);
  // Stops when the data runs out; the provider would then return zeros and overwrite the first
  // packet byte.
  for (int count = input.ConsumeIntegral<u8>(); count > 0 && input.remaining_bytes(); --count) {
    packets[input.ConsumeIntegral<u16>() % sound.size()] = input.ConsumeIntegral<u8>();
  }

  guest.context.Clear();
  u8* record = guest.memory.TranslateVirtual(guest.context.guest_ptr());
  XMA_CONTEXT_DATA{.input_buffer_0_packet_count = 2,
                   .input_buffer_0_valid = 1,
                   .input_buffer_1_valid = 1,
                   .output_buffer_block_count = 31,
                   .input_buffer_1_packet_count = 2,
                   .sample_rate = 3,
                   .is_stereo = stereo}
      .Store(record);
  for (int pass = 0; pass < 6; ++pass) {
    // Once the input is used up the count is 0, so the remaining passes still run, without new
    // damage.
    for (int count = input.ConsumeIntegral<u8>() % 32; count > 0; --count) {
      record[input.ConsumeIntegral<u8>() % 40] = input.ConsumeIntegral<u8>();
    }
    auto data = XMA_CONTEXT_DATA::Load(record);
    // Must follow the damage and precede the store, as the damaged bytes include the pointers.
    Confine(data);
    data.output_buffer_valid = 1;
    data.Store(record);
    guest.context.Enable();
    guest.context.Work();
  }
  return 0;
}
