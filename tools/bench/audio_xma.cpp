/*
 * Times the decoding of a stereo XMA stream through XmaContext, and sets it against the bare frame
 * decoder and the playing time. Two tones are encoded into frames, which the decoder first takes
 * directly. The same frames, packed into packets, are then copied to guest memory and described by
 * a context record, from which the timed passes work.
 */
#include <qel/system/xmemory.h>

#include "audio/xma/xma_context.h"
#include "bench.h"
#include "mkxma/frame_writer.h"
#include "mkxma/packet_writer.h"

namespace qel::bench {

// What a frame of a stereo XMA stream costs, next to its playing time and to FFmpeg's share.
void audio_xma() {
  using namespace qel::audio;
  constexpr u32 kRate = 48000;
  constexpr u32 kInput = 0x01000000, kOutput = 0x02000000;
  constexpr u32 kFramesPerPass = 3;
  const std::vector channels = {mkxma::Tone(1000, kRate, 32768), mkxma::Tone(440, kRate, 32768)};
  const auto frames = mkxma::EncodeFrames(channels, kRate, -20);
  const mkxma::Stream stream = mkxma::PackFrames(frames);

  const auto decoder = XmaFrameDecoder::Create();
  memory::Memory memory;
  // Without a decoder or guest memory the benchmark prints nothing.
  if (!decoder || !(*decoder)->Open(kRate, 2) || !memory.Initialize()) return;
  const double decode_alone = Measure([&] {
    for (const auto& frame : frames) (*decoder)->Decode(frame.bytes().data(), 0, frame.size());
  });

  XmaContext context;
  context.Setup(0, &memory, memory.SystemHeapAlloc(sizeof(XMA_CONTEXT_DATA)));
  context.Allocate();
  void* record = memory.TranslateVirtual(context.guest_ptr());
  std::ranges::copy(stream.packets, memory.TranslatePhysical(kInput));
  // Looping forever keeps the input from running out, however often Measure repeats the passes.
  XMA_CONTEXT_DATA{.input_buffer_0_packet_count = u32(stream.packets.size() / xma::kPacketBytes),
                   .loop_count = XMA_CONTEXT_DATA::kLoopForever,
                   .input_buffer_0_valid = 1,
                   .output_buffer_block_count = 8 * kFramesPerPass,
                   .loop_end_subframe = 3,
                   .subframe_decode_count = 8,
                   .sample_rate = 3,
                   .is_stereo = 1,
                   .loop_end = stream.frame_offsets.back(),
                   .input_buffer_0_ptr = kInput,
                   .output_buffer_ptr = kOutput}
      .Store(record);
  const double passes = Measure([&] {
    // One pass stands for kFramesPerPass frames: 12 frames take four passes, at i = 0, 3, 6 and 9.
    for (size_t i = 0; i < frames.size(); i += kFramesPerPass) {
      XMA_CONTEXT_DATA::Update(record, [](auto& data) { data.output_buffer_valid = 1; });
      context.Enable();
      context.Work();
    }
  });

  const double per_frame = passes / frames.size();
  Print("stereo XMA frame in a pass", per_frame, "Decode alone", decode_alone / frames.size());
  // Starting with 1e9 keeps the division in floating point. In integers, a fraction of a second
  // would be lost.
  Print("its playing time", 1e9 * xma::kSamplesPerFrame / kRate, "the pass", per_frame);
}

}  // namespace qel::bench
