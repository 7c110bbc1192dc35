/*
 * Checks the XMA decoder from encoded frames to the samples in the guest's ring. The encoder's
 * frames are packed into packets, and the fixture then acts as the guest: Begin fills a context
 * record, Kick stores it in guest memory, runs one pass and loads the result, and Drain repeats
 * this while it empties the ring. They share the host copy of the record, so a test makes its
 * changes after Begin and before the next pass. Decoded output is one frame shorter than the
 * frames that went in.
 */
#include "audio/xma/xma_context.h"

#include <qel/stream/bit_stream.h>

#include <cmath>

#include "captured_log.h"
#include "mkxma/frame_writer.h"
#include "mkxma/packet_writer.h"
#include "system/kernel_fixture.h"

namespace {

using namespace qel;
using namespace qel::audio;
using namespace qel::mkxma;
using Pcm = std::vector<i16>;
using xma::kPacketBits;
using xma::kPacketBytes;

constexpr size_t kFrame = 512;
constexpr size_t kSubframe = 128;

Pcm Slice(const Pcm& pcm, size_t begin, size_t end) {
  return {pcm.begin() + begin, pcm.begin() + end};
}

Pcm Join(std::initializer_list<Pcm> parts) {
  Pcm all;
  for (const Pcm& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}

// Twelve mono frames; at the finest quantizer they take several packets.
std::vector<BitString> ToneFrames(int quantizer = 0) {
  return EncodeFrames({{Tone(1000, 48000, 10 * kFrame)}}, 48000, quantizer);
}

// Plays the guest's part.
struct Fixture : test::KernelFixture {
  Fixture() {
    context.Setup(7, &memory, record);
    context.Allocate();
  }
  // Allocates with a virtual address but returns the physical one, which is what the record's
  // pointers hold.
  u32 Upload(std::span<const u8> bytes) {
    const u32 address = memory.SystemHeapAlloc(u32(bytes.size()), 256, memory::kSystemHeapPhysical);
    std::ranges::copy(bytes, memory.TranslateVirtual(address));
    return memory.GetPhysicalAddress(address);
  }
  void Begin(std::span<const u8> packets) {
    // Drops what the context kept of an earlier stream. The record is then replaced as a whole, so
    // no change of an earlier run carries over.
    context.Clear();
    data = {.input_buffer_0_packet_count = u32(packets.size() / kPacketBytes),
            .input_buffer_0_valid = 1,
            .output_buffer_block_count = 13,
            .subframe_decode_count = 3,
            .output_buffer_padding = 1,
            .sample_rate = 3,
            .input_buffer_0_ptr = Upload(packets),
            .output_buffer_ptr = ring};
  }
  void SupplySecondBuffer(std::span<const u8> packets) {
    data.input_buffer_1_ptr = Upload(packets);
    data.input_buffer_1_packet_count = u32(packets.size() / kPacketBytes);
    data.input_buffer_1_valid = 1;
  }
  void Kick() {
    // The pass works on the record in guest memory, so changes to the host copy count only once
    // they are stored here.
    data.Store(memory.TranslateVirtual(record));
    context.Enable();
    REQUIRE(context.Work());
    data = XMA_CONTEXT_DATA::Load(memory.TranslateVirtual(record));
  }
  // Kicks until a pass brings nothing new.
  Pcm Drain(size_t limit = 1 << 20) {
    Pcm pcm;
    while (pcm.size() < limit) {
      // A pass clears this flag when it has filled the ring, so it is set again before each one.
      // The limit is tested between passes only; it stops a stream that loops without end, and the
      // result may run a little over it.
      data.output_buffer_valid = 1;
      Kick();
      u32 block = data.output_buffer_read_offset;
      if (block == data.output_buffer_write_offset) break;
      // A block is 256 bytes, or 128 samples. Positions wrap at 13, so a test that shrinks the
      // ring must restore that count before it drains.
      for (; block != data.output_buffer_write_offset; block = (block + 1) % 13) {
        const auto* values = memory.TranslatePhysical<endian_store<i16>*>(ring + block * 256);
        pcm.insert(pcm.end(), values, values + 128);
      }
      data.output_buffer_read_offset = block;
    }
    return pcm;
  }
  Pcm DecodeAll(std::span<const u8> packets) {
    Begin(packets);
    return Drain();
  }

  const u32 record = memory.SystemHeapAlloc(64);
  const u32 ring = Upload(std::vector<u8>(13 * 256));
  XmaContext context;
  XMA_CONTEXT_DATA data{};
};

TEST_CASE("the frame writer produces the reference bits") {
  std::vector<Samples> channels;
  for (const auto& [frequency, size, hash] :
       {std::tuple(1000, 607u, 0xdce866a1u), {440, 1138u, 0x5b4ddd19u}}) {
    // The second round adds a channel to the first one, so it checks a stereo encoding.
    channels.push_back(Tone(frequency, 48000, 12 * kFrame));
    auto frames = EncodeFrames(channels, 48000);
    frames.resize(12);
    u32 fnv1a = 0x811C9DC5, total = 0;
    for (const BitString& frame : frames) {
      for (const u8 byte : frame.bytes()) fnv1a = (fnv1a ^ byte) * 0x01000193;
      total += frame.bytes().size();
    }
    CHECK((total == size && fnv1a == hash));
  }
}

TEST_CASE("samples are rounded and saturated, and NaN is silence") {
  // The scale is 32767, and halves go to the even neighbour: 0.5 gives 16383.5 and so 16384, while
  // 2.5 becomes 2. Minus infinity ends at -32768, but -1 gives -32767.
  const float samples[] = {1, -1, 1e30f, -INFINITY, 0.5f, NAN, 2.5f / 32767, 0};
  std::array<endian_store<i16>, 8> out;
  ConvertFrame(samples, nullptr, 8, reinterpret_cast<u8*>(out.data()));
  CHECK(Pcm(out.begin(), out.end()) == Pcm{32767, -32767, 32767, -32768, 16384, 0, 2, 0});
}

TEST_CASE_METHOD(Fixture, "frames continue across packets and across the two buffers") {
  Samples noise(10 * kFrame);
  for (u32 state = 1; float& sample : noise) sample = (i32(state = state * 69069 + 1) >> 8) / 3e7f;
  const Stream stream = PackFrames(EncodeFrames({{noise}}, 48000, -31));
  REQUIRE(stream.packets.size() > 4 * kPacketBytes);
  const Pcm whole = DecodeAll(stream.packets);
  REQUIRE(whole.size() == 11 * kFrame);
  // Decoded samples lag the input by 320. More than 20 dB means that the error has less than a
  // hundredth of the noise's energy.
  double signal = 0, error = 0;
  for (size_t i = 0; i < noise.size(); ++i) {
    signal += std::pow(noise[i], 2);
    error += std::pow(noise[i] - whole[320 + i] / 32767.0, 2);
  }
  CHECK(10 * std::log10(signal / error) > 20);  // the encoder drops the highest line

  const std::span packets(stream.packets);
  Begin(packets.first(2 * kPacketBytes));
  SECTION("the second buffer is there in time") {
    SupplySecondBuffer(packets.subspan(2 * kPacketBytes));
    CHECK(Drain() == whole);
    CHECK((data.error_status == 0 && !data.IsAnyInputBufferValid()));
  }
  SECTION("it comes late") {
    const Pcm first = Drain();
    CHECK((data.error_status == 4 && data.input_buffer_0_valid));
    // Only a full ring waits for the guest.
    CHECK(data.output_buffer_valid);
    SupplySecondBuffer(packets.subspan(2 * kPacketBytes));
    // The read offset stays where it is, so the Drain below still finds the frames of this single
    // pass. 13 is added before the modulo because the write offset may have wrapped: from 10 to 5
    // is 5 - 10 + 13 = 8 blocks, or two frames.
    const u32 begin = data.output_buffer_read_offset;
    Kick();
    // Two frames, as in every pass.
    CHECK((data.output_buffer_write_offset - begin + 13) % 13 == 8);
    CHECK(data.error_status == 4);
    CHECK(Join({first, Drain()}) == whole);
  }
}

TEST_CASE_METHOD(Fixture, "a frame's length field may be split between packets") {
  // Search for a stream in which a frame begins in the last 14 bits of a packet.
  const auto tone = ToneFrames(), silence = EncodeFrames({{Samples{}}}, 48000);
  // The length field has 15 bits. A frame that starts 15 bits before the packet's end still fits
  // it in; one that starts later does not.
  const auto splits_length = [](u32 offset) { return offset % kPacketBits > kPacketBits - 15; };
  std::vector<BitString> frames;
  for (int i = 0; i < 5; ++i) frames.insert(frames.end(), tone.begin(), tone.end());
  while (std::ranges::none_of(PackFrames(frames).frame_offsets, splits_length)) {
    // One more frame in front shifts those behind it, until one of them lands on the end of a
    // packet.
    frames.insert(frames.begin(), frames.size() % 2 ? silence[0] : tone[frames.size() % 11]);
    REQUIRE(frames.size() < 400);
  }
  Stream stream = PackFrames(frames);
  const Pcm whole = DecodeAll(stream.packets);
  CHECK(whole.size() == (frames.size() - 1) * kFrame);
  // The next packet may also come late.
  const u32 end = *std::ranges::find_if(stream.frame_offsets, splits_length) / kPacketBits + 1;
  const std::span packets(stream.packets);
  Begin(packets.first(end * kPacketBytes));
  const Pcm first = Drain();
  SupplySecondBuffer(packets.subspan(end * kPacketBytes));
  CHECK(Join({first, Drain()}) == whole);
  // If the header counts no such frame, the stream ends here, and the guest gets its buffer back.
  std::vector<u8> ending(packets.begin(), packets.begin() + end * kPacketBytes);
  // The frame count is in the upper six bits of a packet's first byte, so this lowers it by one.
  // Only the copy changes; the stream is needed as it was.
  ending[(end - 1) * kPacketBytes] -= 1 << 2;
  CHECK(DecodeAll(ending) == first);
  CHECK((data.error_status == 0 && !data.IsAnyInputBufferValid()));
  // Without the XMA2 mark, the headers' frame counts do not help.
  for (size_t i = 0; i < stream.packets.size(); i += kPacketBytes) {
    stream.packets[i] &= 3;
    stream.packets[i + 2] &= ~7;
  }
  CHECK(DecodeAll(stream.packets) == whole);
  // The span views the packets that were just changed, so these have no counts either.
  Begin(packets.first(end * kPacketBytes));
  CHECK(Drain() == first);
  SupplySecondBuffer(packets.subspan(end * kPacketBytes));
  CHECK(Join({first, Drain()}) == whole);
}

TEST_CASE_METHOD(Fixture, "skip counts pass over packets") {
  const std::vector<u8> packet = PackFrames(ToneFrames()).packets;
  const Pcm once = DecodeAll(packet);
  std::vector<u8> three;
  for (int i = 0; i < 3; ++i) three.insert(three.end(), packet.begin(), packet.end());
  // A packet's fourth byte is the number of packets to pass over. With 1 the middle copy is left
  // out: 12 + 12 frames go in and 23 come out. With 255 the next packet would lie beyond the
  // buffer, so only the first copy plays.
  three[3] = 1;
  CHECK(DecodeAll(three).size() == 23 * kFrame);
  three[3] = three[kPacketBytes + 3] = 255;
  CHECK(DecodeAll(three) == once);
}

TEST_CASE_METHOD(Fixture, "streams that share a buffer do not mix") {
  std::vector<BitString> frames = ToneFrames();
  const auto ends_with_frame_start = [&] {
    const std::vector<u8> packets = PackFrames(frames).packets;
    return xma::HasFrameStart(&packets[packets.size() - kPacketBytes]);
  };
  // The last packet must hold nothing but the rest of a frame, so that the stream ends in a packet
  // where none begins.
  while (ends_with_frame_start()) {
    frames.push_back(frames[frames.size() - 11]);
    REQUIRE(frames.size() < 400);
  }
  const std::vector<u8> packets = PackFrames(frames).packets;
  const Pcm whole = DecodeAll(packets);
  REQUIRE(whole.size() == (frames.size() - 1) * kFrame);

  frames.insert(frames.end(), 12, frames[5]);
  const std::vector<u8> longer = PackFrames(frames).packets;
  std::vector<u8> shared;
  for (size_t i = 0; i < packets.size(); i += kPacketBytes) {
    // Each packet is followed by two of a longer stream, and a skip count of 2 leads over them to
    // the next one of its own.
    for (const u8* packet : {&packets[i], &longer[i], &longer[i]}) {
      shared.insert(shared.end(), packet, packet + kPacketBytes);
      shared[shared.size() - kPacketBytes + 3] = 2;  // packets of the others follow
    }
  }
  CHECK(DecodeAll(shared) == whole);
  CHECK((data.error_status == 0 && !data.IsAnyInputBufferValid()));
}

TEST_CASE_METHOD(Fixture, "a loop repeats its frames, less the trimmed subframes") {
  const Stream stream = PackFrames(ToneFrames());
  const Pcm plain = DecodeAll(stream.packets);
  const auto begin_loop = [&](u32 count) {
    Begin(stream.packets);
    data.loop_count = count;
    data.loop_start = stream.frame_offsets[2];
    data.loop_end = stream.frame_offsets[6];
    data.loop_end_subframe = 1;
    data.loop_start_subframe_skip = 3;
  };
  begin_loop(2);
  // A repeat runs from 1024 + 384 = 1408 to 3072 + 256 = 3328, as end subframe 1 is played too.
  // Two repeats add 2 * 1920 samples to the 5632 of the plain stream.
  const size_t start = 2 * kFrame + 3 * kSubframe, end = 6 * kFrame + 2 * kSubframe;
  const Pcm looped = Drain();
  REQUIRE(looped.size() == plain.size() + 2 * (end - start));
  CHECK(Slice(looped, 0, end) == Slice(plain, 0, end));
  // The first subframe after a jump overlaps another frame than it does in the plain stream.
  const size_t third_time = end + (end - start);
  CHECK(Slice(looped, third_time + kSubframe, looped.size()) ==
        Slice(plain, start + kSubframe, plain.size()));

  begin_loop(255);
  // A count of 255 loops without end and is not counted down; only the limit stops this drain.
  CHECK(Drain(300 * 4 * kFrame).size() >= 300 * 4 * kFrame);
  CHECK(data.loop_count == 255);
}

TEST_CASE_METHOD(Fixture, "a damaged frame is skipped, and the frames after it decode") {
  std::vector<BitString> frames = ToneFrames();
  const test::CapturedLog log;
  const Pcm plain = DecodeAll(PackFrames(frames).packets);
  CHECK(log.Messages().empty());
  frames[4].Set(frames[4].size() - 9, 0x7F, 7);  // its end-of-lines code
  const Pcm damaged = DecodeAll(PackFrames(frames).packets);
  CHECK(std::ranges::count(log.Messages(),
                           "XmaContext 7: Error sending packet for decoding: Invalid data found "
                           "when processing input (-1094995529)") == 1);
  // The bad frame costs two of the 11 frames of output. The fourth one that is left is not
  // compared, as successive frames overlap and a neighbour is gone.
  REQUIRE(damaged.size() == 9 * kFrame);
  CHECK(Slice(damaged, 0, 3 * kFrame) == Slice(plain, 0, 3 * kFrame));
  CHECK(Slice(damaged, 4 * kFrame, 9 * kFrame) == Slice(plain, 6 * kFrame, 11 * kFrame));
}

TEST_CASE_METHOD(Fixture, "a pass ends whatever the record and the packets hold") {
  const Stream stream = PackFrames(ToneFrames());
  const auto begin_with_length = [&](u32 length) {
    std::vector<u8> packets = stream.packets;
    // The added packet is filled with 0xFF. The length goes to bit 32, right behind the four-byte
    // header, where the first frame starts.
    packets.resize(2 * kPacketBytes, 0xFF);
    stream::BitStream bits(packets.data(), kPacketBits);
    bits.SetOffset(32);
    bits.Write(length, 15);
    Begin(packets);
  };
  SECTION("a frame of 3 bits") { begin_with_length(3); }
  SECTION("a frame longer than two packets") { begin_with_length(0x7FFE); }
  SECTION("an endless loop of a bad frame") {
    begin_with_length(40);
    data.loop_count = 255;
  }
  SECTION("an endless loop whose subframes are all skipped") {
    Begin(stream.packets);
    data.loop_count = 255;
    data.loop_start_subframe_skip = 7;
    data.output_buffer_padding = 0;
    Drain();
  }
  SECTION("a read offset beyond the buffer, where more packets follow") {
    Begin(PackFrames(ToneFrames(-31)).packets);
    data.input_buffer_0_packet_count = 1;
    // This is the first bit behind the one packet that the record admits to, although more packets
    // follow in memory.
    data.input_buffer_read_offset = kPacketBits;
  }
  SECTION("an input buffer that ends beyond memory") {
    Begin(stream.packets);
    data.input_buffer_0_ptr = 0x1FFFFFFF;
    Drain();
    CHECK(data.error_status == 4);
  }
  SECTION("no output blocks") {
    Begin(stream.packets);
    data.output_buffer_block_count = 0;
  }
  // Each section ends here: the passes must return and bring nothing new. Some drain once before,
  // which takes out what their record still yields.
  CHECK(Drain().empty());
}

TEST_CASE_METHOD(Fixture, "a full ring waits for the guest, and a new rate starts a new stream") {
  Begin(PackFrames(ToneFrames()).packets);
  data.output_buffer_block_count = 6;
  data.output_buffer_padding = data.subframe_decode_count = 0;
  data.output_buffer_valid = 1;
  Kick();
  // Six blocks bring the write offset round to 0, where the read offset is too. The cleared flag
  // tells this full ring from an empty one.
  CHECK((data.output_buffer_write_offset == 0 && !data.output_buffer_valid));
  const XMA_CONTEXT_DATA full = data;
  Kick();
  CHECK(data == full);
  CHECK(!context.Work());

  // Three frames are decoded, and two blocks of them are still pending.
  data.output_buffer_block_count = 13;
  data.output_buffer_padding = 1;
  SECTION("the rate changes") {
    data.sample_rate = 2;
    // The pending blocks survive the change. Nine of the twelve frames are left, and as a new
    // stream they give eight.
    CHECK(Drain().size() == 2 * kSubframe + 8 * kFrame);
  }
  SECTION("the input is taken away") {
    data.input_buffer_0_packet_count = 0;
    CHECK(Drain().size() == 2 * kSubframe);
  }
}

TEST_CASE("the merged store keeps what the guest wrote during the pass") {
  const XMA_CONTEXT_DATA initial = {.loop_count = 5,
                                    .input_buffer_0_valid = 1,
                                    .input_buffer_1_valid = 0,
                                    .output_buffer_valid = 1};
  XMA_CONTEXT_DATA decoder = initial, guest = initial;
  const auto decode = [](XMA_CONTEXT_DATA& data) {
    data.SwapInputBuffer();
    data.loop_count = 4;
    data.output_buffer_write_offset = 9;
  };
  decode(decoder);
  guest.input_buffer_1_valid = 1;
  guest.output_buffer_valid = 0;
  guest.output_buffer_read_offset = 3;
  guest.loop_end = 1234;
  u32 record[16];
  guest.Store(record);
  // A field that the decoder left alone keeps what the guest wrote, and one that it changed gets
  // the decoder's value. Applying the same change to the guest's copy therefore gives the expected
  // record.
  XmaContext::StoreContextMerged(record, initial, decoder);
  decode(guest);
  CHECK(XMA_CONTEXT_DATA::Load(record) == guest);
}

}  // namespace
