// Decodes a tone in every XMA format, once through the kernel's exports and once through the
// decoder's registers, and compares the result with the sine that it was made from.

#include <guest_audio.h>

// The tone fills ten frames of 512 samples.
#define TONE_SAMPLES 5120  // with the encoder's padding, 12 frames
#define LEAD_IN_SAMPLES 320
#define FRAME_SAMPLES 512
#define MAX_INPUT_BYTES (4 * XMA_PACKET_BYTES)
#define RING_BLOCKS 24

typedef struct {
  const char* file;
  u32 rate_code;
  double rate;
  u32 channels;
} Format;

static const Format formats[] = {
    {"game:\\mono_24000.xma", XMA_24000_HZ, 24000, 1},
    {"game:\\stereo_24000.xma", XMA_24000_HZ, 24000, 2},
    {"game:\\mono_32000.xma", XMA_32000_HZ, 32000, 1},
    {"game:\\stereo_32000.xma", XMA_32000_HZ, 32000, 2},
    {"game:\\mono_44100.xma", XMA_44100_HZ, 44100, 1},
    {"game:\\stereo_44100.xma", XMA_44100_HZ, 44100, 2},
    {"game:\\mono_48000.xma", XMA_48000_HZ, 48000, 1},
    {"game:\\stereo_48000.xma", XMA_48000_HZ, 48000, 2},
};
// One per channel: a mono file has only the first.
static const double frequencies[] = {1000, 440};

static u8* input;
static u32 packet_count;
static short* ring;
// Has room for 16384 values. Twelve stereo frames need 12288.
static short decoded[32 * FRAME_SAMPLES];

static void load(const Format* format) {
  const HANDLE file = CreateFileA(format->file, GENERIC_READ, 0, 0, OPEN_EXISTING, 0, 0);
  u32 size = 0;
  ReadFile(file, input, MAX_INPUT_BYTES, &size, 0);
  CloseHandle(file);
  // An incomplete packet at the end isn't counted.
  packet_count = size / XMA_PACKET_BYTES;
}

// Both decoders return the number of values that they wrote to `decoded`.
static u32 decode_with_exports(const Format* format, const X_XMA_LOOP_DATA* loop) {
  static X_XMA_CONTEXT_INIT init = {
      .output_buffer_block_count = RING_BLOCKS,
      .output_buffer_padding = 1,
      .subframe_decode_count = 8,
  };
  // The initializer is static, so whatever depends on the format is set again on each call.
  init.output_buffer = (u32)ring;
  init.is_stereo = format->channels == 2;
  init.sample_rate = format->rate_code;
  XMA_CONTEXT* context;
  XMACreateContext(&context);
  XMAInitializeContext(context, &init);
  if (loop) XMASetLoopData(context, loop);
  XMASetInputBuffer0(context, input, packet_count);
  XMASetInputBuffer0Valid(context);

  u32 count = 0;
  // Stops when no block comes or when `decoded` is full.
  while (count < sizeof(decoded) / sizeof(short) &&
         guest_xma_read_block(context, ring, RING_BLOCKS, decoded + count)) {
    count += XMA_BLOCK_VALUES;
  }
  XMADisableContext(context, 1);
  XMAReleaseContext(context);
  return count;
}

// Each register of a group serves 32 contexts, one bit each. The context's place in the array
// gives its id: 34 is bit 2 of the group's second register.
static void command(u32 group, XMA_CONTEXT* context) {
  const u32 array = guest_xma_read_register(XMA_CONTEXT_ARRAY_ADDRESS);
  const u32 id = (MmGetPhysicalAddress(context) - array) / sizeof(XMA_CONTEXT);
  guest_xma_write_register(group + id / 32, 1u << id % 32);
}

// The fields are those of XMA_CONTEXT_DATA in src/audio/xma/xma_context_data.h.
static u32 decode_with_registers(const Format* format, XMA_CONTEXT* context) {
  const u32 input_0_valid = 1u << 20, output_valid = 1u << 31;
  const u32 blocks_per_step = 8, padding = 1;
  volatile u32* words = context->words;
  command(XMA_CLEAR, context);
  // The ring's 24 blocks fit into bits 22 to 26, so the write offset in the top five bits starts
  // at 0.
  words[0] = packet_count | input_0_valid | RING_BLOCKS << 22;
  words[1] = blocks_per_step << 20 | padding << 24 | format->rate_code << 27 |
             (format->channels - 1) << 29;
  words[4] = 0;  // the current input buffer
  // The decoder is given physical addresses, which is why guest_main allocates both buffers as
  // physical memory.
  words[5] = MmGetPhysicalAddress(input);
  words[7] = MmGetPhysicalAddress(ring);

  u32 count = 0;
  // After each round the read offset in words[9] moves up to what was copied, which frees those
  // blocks for the next kick.
  for (u32 block = 0;; words[9] = block) {
    words[1] |= output_valid;
    command(XMA_KICK, context);
    const u32 write_offset = words[0] >> 27;
    // A write offset that hasn't moved means that the kick produced nothing more.
    if (block == write_offset) break;
    // Block 23 is followed by block 0.
    for (; block != write_offset; block = (block + 1) % RING_BLOCKS) {
      for (u32 i = 0; i < XMA_BLOCK_VALUES; ++i) {
        decoded[count++] = ring[block * XMA_BLOCK_VALUES + i];
      }
    }
  }
  command(XMA_LOCK, context);
  return count;
}

// Exact enough for the small angle between two samples.
static double small_sine(double x) {
  // The Taylor series up to the ninth power, in nested form.
  const double square = x * x;
  return x * (1 - square / 6 * (1 - square / 20 * (1 - square / 42 * (1 - square / 72))));
}

// In whole decibels, rounded down.
static u32 signal_to_noise(const Format* format, u32 samples) {
  double signal = 0, noise = 0;
  for (u32 channel = 0; channel < format->channels; ++channel) {
    const double step = 6.283185307179586 * frequencies[channel] / format->rate;
    const double half_sine = small_sine(step / 2);
    // Twice the cosine of the step, from cos x = 1 - 2 sin² (x / 2). With it each sine follows
    // from the two before it, without a call per sample.
    const double twice_cosine = 2 - 4 * half_sine * half_sine;
    double now = 0, next = 0.5 * 32767 * small_sine(step);
    for (u32 i = 0; i < samples; ++i) {
      double expected = 0;
      // The subtraction is unsigned, so samples before the lead-in's end wrap to huge numbers and
      // fail the test too. The tone is expected in samples 320 to 5439 and silence elsewhere.
      if (i - LEAD_IN_SAMPLES < TONE_SAMPLES) {
        expected = now;
        now = next;
        // `expected` still holds the sine before `now`, which the recurrence needs.
        next = twice_cosine * now - expected;
      }
      const double error = decoded[i * format->channels + channel] - expected;
      signal += expected * expected;
      noise += error * error;
    }
  }
  // The factor is one decibel. A signal 1050 times the noise takes 30 steps, and no noise at all
  // gives the limit of 99.
  u32 decibels = 0;
  while (decibels < 99 && (noise *= 1.2589254117941673) < signal) ++decibels;
  return decibels;
}

static void report(const char* way, const Format* format, u32 values) {
  // The channels are interleaved, so 12288 stereo values are 6144 samples, or 12 frames.
  const u32 samples = values / format->channels;
  DbgPrint("%s by %s: %u frames, %u dB\n", (u32)format->file, (u32)way, samples / FRAME_SAMPLES,
           signal_to_noise(format, samples));
}

// Each frame starts with its length in 15 bits.
static u32 frame_offset(u32 frame) {
  // Counted in bits, past the 32-bit header of the first packet. Later headers aren't skipped, so
  // the frames asked for must lie in that packet.
  u32 offset = 32;
  while (frame--) {
    const u8* bytes = input + offset / 8;
    // Three bytes hold the length at any bit position, as 7 + 15 is less than 24. At offset 32 the
    // shift is 9.
    offset += (bytes[0] << 16 | bytes[1] << 8 | bytes[2]) >> (9 - offset % 8) & 0x7FFF;
  }
  return offset;
}

int guest_main(void) {
  input = MmAllocatePhysicalMemory(0, MAX_INPUT_BYTES, PAGE_READWRITE);
  ring = MmAllocatePhysicalMemory(0, RING_BLOCKS * XMA_BLOCK_BYTES, PAGE_READWRITE);
  // The 35th context, so that its bit is not the first of the first register.
  XMA_CONTEXT* context;
  // All 35 stay allocated, and `context` keeps the last one for the register decoder.
  for (u32 i = 0; i < 35; ++i) {
    if (XMACreateContext(&context) != 0) return 1;
  }
  for (const Format* format = formats; format != formats + 8; ++format) {
    load(format);
    report("exports", format, decode_with_exports(format, 0));
    report("registers", format, decode_with_registers(format, context));
  }

  load(&formats[0]);
  // Frames 2 to 5 are repeated twice, so 12 frames become 20. Subframe 3 is the last of a frame's
  // four.
  const X_XMA_LOOP_DATA loop = {frame_offset(2), frame_offset(5), .count = 2, .end_subframe = 3};
  DbgPrint("with 4 of the frames played three times: %u frames\n",
           decode_with_exports(&formats[0], &loop) / FRAME_SAMPLES);
  return 0;
}
