/*
 * Mixes a computed beep and a decoded chime into one audio frame at a time. The game's thread
 * leaves requests in shared counters, and render lets both mixers compare these with the counts
 * they last served and add their samples to the same buffer. sound_start allocates what the
 * decoder works on before it registers render, so it has to come before the other calls.
 */
#include "sound.h"

#include <guest_audio.h>

#define RING_BLOCKS 8
// At their loudest the two voices add up to 0.65, so the mix stays within -1 to 1.
#define BEEP_VOLUME 0.15f
#define CHIME_VOLUME 0.5f

// data.S
extern const u8 chime[], chime_end[];

static HANDLE driver;
static int is_running;

// The game's thread writes these, and the audio thread starts a sound when its count changes.
static volatile u32 beep_count, beep_hertz, beep_length, chime_count;

// The rest belongs to the audio thread. The decoder reaches only physical memory.
static XMA_CONTEXT* decoder;
static u8* packets;
static short* ring;

static void rewind_chime(void) {
  const X_XMA_CONTEXT_INIT init = {
      .input_buffer_0 = (u32)packets,
      .input_buffer_0_packet_count = (chime_end - chime) / XMA_PACKET_BYTES,
      .output_buffer = (u32)ring,
      .output_buffer_block_count = RING_BLOCKS,
      .output_buffer_padding = 1,
      .subframe_decode_count = 4,
      .sample_rate = XMA_48000_HZ};
  XMAInitializeContext(decoder, &init);
  XMASetInputBuffer0Valid(decoder);
}

static void mix_chime(float* samples) {
  static u32 started;
  static int is_playing;
  // Without a decoder no chime starts. Requests that arrive between two frames count as one, and a
  // chime that is still playing starts over.
  if (decoder && started != chime_count) {
    started = chime_count;
    is_playing = 1;
    rewind_chime();
  }
  // AUDIO_FRAME_SAMPLES has to be a multiple of XMA_BLOCK_VALUES, or the last block would run past
  // the frame.
  for (u32 first = 0; is_playing && first < AUDIO_FRAME_SAMPLES; first += XMA_BLOCK_VALUES) {
    short block[XMA_BLOCK_VALUES];
    is_playing = guest_xma_read_block(decoder, ring, RING_BLOCKS, block);
    for (u32 i = 0; is_playing && i < XMA_BLOCK_VALUES; ++i) {
      samples[first + i] += block[i] * (CHIME_VOLUME / 32768);
    }
  }
}

// A triangle wave that fades out.
static void mix_beep(float* samples) {
  static u32 started, hertz, length, position;
  if (started != beep_count) {
    started = beep_count;
    hertz = beep_hertz;
    length = beep_length;
    position = 0;
  }
  // With a length of 0 the loop ends before it can divide by it.
  for (u32 i = 0; i < AUDIO_FRAME_SAMPLES && position < length; ++i, ++position) {
    // The product has to stay below 2^32, or the phase jumps.
    const float phase = (float)(position * hertz % AUDIO_SAMPLE_RATE) / AUDIO_SAMPLE_RATE;
    // Phases of 0, 0.25, 0.5 and 0.75 give -1, 0, 1 and 0 before the volume and the fade.
    samples[i] +=
        (phase < 0.5f ? 4 * phase - 1 : 3 - 4 * phase) * BEEP_VOLUME * (length - position) / length;
  }
}

__attribute__((used)) static void render(void) {
  static AUDIO_FRAME frame;
  float* const left = frame.samples[AUDIO_FRONT_LEFT];
  // The mixers add to what is there, and the static frame still holds the samples of the last
  // call.
  __builtin_memset(left, 0, sizeof(frame.samples[0]));
  mix_beep(left);
  mix_chime(left);
  __builtin_memcpy(frame.samples[AUDIO_FRONT_RIGHT], left, sizeof(frame.samples[0]));
  XAudioSubmitRenderDriverFrame(driver, &frame);
}
GUEST_ENTRY(render_entry, render);

void sound_start(void) {
  packets = MmAllocatePhysicalMemory(0, chime_end - chime, PAGE_READWRITE);
  __builtin_memcpy(packets, chime, chime_end - chime);
  ring = MmAllocatePhysicalMemory(0, RING_BLOCKS * XMA_BLOCK_BYTES, PAGE_READWRITE);
  if (XMACreateContext(&decoder)) decoder = 0;
  const X_AUDIO_RENDER_CLIENT client = {(u32)render_entry, 0};
  // render may run from here on, so its buffers and the decoder are set up above.
  is_running = XAudioRegisterRenderDriverClient(&client, &driver) == 0;
}

void sound_stop(void) {
  if (is_running) XAudioUnregisterRenderDriverClient(driver);
}

void sound_beep(u32 hertz, u32 milliseconds) {
  beep_hertz = hertz;
  beep_length = milliseconds * (AUDIO_SAMPLE_RATE / 1000);
  // The count changes last, because mix_beep takes over the pitch and length when it sees a new
  // count.
  ++beep_count;
}

void sound_play_chime(void) { ++chime_count; }
