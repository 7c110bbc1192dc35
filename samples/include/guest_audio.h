#pragma once

// Sound for guest programs: render clients, which mix the output, and the XMA decoder.
// samples/tone and samples/xma_decode show how to use them.

#include "guest.h"
// The kernel's own definitions of the records.
#include "xboxkrnl/audio_records.h"

// A client's callback runs on the audio thread, and submits one frame per call, or none to stay
// silent. Its argument is the address of a copy of the client's argument. Declare it with
// GUEST_ENTRY.
#define AUDIO_SAMPLE_RATE 48000
#define AUDIO_FRAME_SAMPLES 256
enum {
  AUDIO_FRONT_LEFT,
  AUDIO_FRONT_RIGHT,
  AUDIO_CENTER,
  AUDIO_LFE,
  AUDIO_SURROUND_LEFT,
  AUDIO_SURROUND_RIGHT,
  AUDIO_CHANNELS
};
typedef struct {
  float samples[AUDIO_CHANNELS][AUDIO_FRAME_SAMPLES];  // -1 to 1
} AUDIO_FRAME;

// The handle is stored before the first callback runs.
u32 XAudioRegisterRenderDriverClient(const X_AUDIO_RENDER_CLIENT* client, HANDLE* driver);
u32 XAudioUnregisterRenderDriverClient(HANDLE driver);
u32 XAudioSubmitRenderDriverFrame(HANDLE driver, const AUDIO_FRAME* frame);

// A context decodes packets from two alternating input buffers into a ring of blocks. A frame is
// 512 samples, and N frames produce N - 1 frames of output.
#define XMA_PACKET_BYTES 2048
#define XMA_BLOCK_BYTES 256
#define XMA_BLOCK_VALUES 128  // 16-bit values; stereo takes two per sample
#define XMA_MAX_BLOCKS 31
enum { XMA_24000_HZ, XMA_32000_HZ, XMA_44100_HZ, XMA_48000_HZ };
typedef struct {
  volatile u32 words[16];
} XMA_CONTEXT;

u32 XMACreateContext(XMA_CONTEXT** context);
u32 XMAReleaseContext(XMA_CONTEXT* context);
// Also rewinds the context, and leaves all three buffers invalid.
u32 XMAInitializeContext(XMA_CONTEXT* context, const X_XMA_CONTEXT_INIT* init);
u32 XMASetLoopData(XMA_CONTEXT* context, const X_XMA_LOOP_DATA* loop);
// Decodes until the ring is full or the input is used up, and returns when that is done.
u32 XMAEnableContext(XMA_CONTEXT* context);
u32 XMADisableContext(XMA_CONTEXT* context, u32 wait);

// The decoder clears an input buffer's valid bit when it has finished with it.
u32 XMASetInputBuffer0(XMA_CONTEXT* context, const void* packets, u32 packet_count);
u32 XMASetInputBuffer1(XMA_CONTEXT* context, const void* packets, u32 packet_count);
u32 XMASetInputBuffer0Valid(XMA_CONTEXT* context);
u32 XMASetInputBuffer1Valid(XMA_CONTEXT* context);
u32 XMAIsInputBuffer0Valid(XMA_CONTEXT* context);
u32 XMAIsInputBuffer1Valid(XMA_CONTEXT* context);
u32 XMAGetInputBufferReadOffset(XMA_CONTEXT* context);
u32 XMASetInputBufferReadOffset(XMA_CONTEXT* context, u32 bit_offset);
u32 XMAGetPacketMetadata(XMA_CONTEXT* context);

// The decoder clears the ring's valid bit when it has filled the ring.
u32 XMASetOutputBufferValid(XMA_CONTEXT* context);
u32 XMAIsOutputBufferValid(XMA_CONTEXT* context);
u32 XMAGetOutputBufferWriteOffset(XMA_CONTEXT* context);
u32 XMAGetOutputBufferReadOffset(XMA_CONTEXT* context);
u32 XMASetOutputBufferReadOffset(XMA_CONTEXT* context, u32 block);

// Copies the ring's next block to `out`, decoding more if it is empty. Returns 0 at the end of the
// stream. The context needs an output padding of at least 1, so that equal offsets mean "empty".
static inline int guest_xma_read_block(XMA_CONTEXT* context, const short* ring, u32 block_count,
                                       short* out) {
  const u32 block = XMAGetOutputBufferReadOffset(context);
  if (block == XMAGetOutputBufferWriteOffset(context)) {
    XMASetOutputBufferValid(context);
    XMAEnableContext(context);
    if (block == XMAGetOutputBufferWriteOffset(context)) return 0;
  }
  for (u32 i = 0; i < XMA_BLOCK_VALUES; ++i) out[i] = ring[block * XMA_BLOCK_VALUES + i];
  XMASetOutputBufferReadOffset(context, block + 1 == block_count ? 0 : block + 1);
  return 1;
}

// The decoder's registers are little-endian. A command is ten registers with one bit per context.
#define XMA_CONTEXT_ARRAY_ADDRESS 0x600
#define XMA_KICK 0x650
#define XMA_LOCK 0x690
#define XMA_CLEAR 0x6A0
#define XMA_REGISTER_ADDRESS(index) (0x7FEA0000u + 4 * (index))

// As in guest_write_register, the `eieio` tells the recompiler that this is a device.
static inline u32 guest_xma_read_register(u32 index) {
  u32 value;
  __asm__ volatile("lwbrx %0,0,%1\neieio" : "=r"(value) : "r"(XMA_REGISTER_ADDRESS(index)));
  return value;
}
static inline void guest_xma_write_register(u32 index, u32 value) {
  __asm__ volatile("stwbrx %0,0,%1\neieio" ::"r"(value), "r"(XMA_REGISTER_ADDRESS(index))
                   : "memory");
}
