#pragma once

// The records that the audio and XMA exports take. Guest programs in C include this file too, after
// they have declared u8 and u32.

#ifdef __cplusplus
#include <qel/memory/byte_order.h>
namespace qel::kernel::xboxkrnl {
using X_AUDIO_WORD = be_u32;
#else
typedef u32 X_AUDIO_WORD;
#endif

typedef struct {
  X_AUDIO_WORD callback;  // void callback(const u32* argument)
  X_AUDIO_WORD argument;
} X_AUDIO_RENDER_CLIENT;

// A subframe is 128 samples, a quarter of a frame.
typedef struct {
  X_AUDIO_WORD start;  // bit offsets of the loop's first and last frame in their input buffer
  X_AUDIO_WORD end;
  u8 count;                // jumps back; 0 for no loop, 255 for an endless one
  u8 end_subframe;         // the last subframe played of the last frame, 0 to 3
  u8 start_subframe_skip;  // subframes dropped from the first frame after a jump
  u8 reserved;
} X_XMA_LOOP_DATA;

// Buffers are in physical memory, and given by their virtual or their physical address.
typedef struct {
  X_AUDIO_WORD input_buffer_0;
  X_AUDIO_WORD input_buffer_0_packet_count;  // packets of 2048 bytes
  X_AUDIO_WORD input_buffer_1;
  X_AUDIO_WORD input_buffer_1_packet_count;
  X_AUDIO_WORD output_buffer;              // a ring of interleaved 16-bit samples
  X_AUDIO_WORD output_buffer_block_count;  // 1 to 31 blocks of 256 bytes
  X_AUDIO_WORD output_buffer_padding;      // blocks that the decoder leaves free, 0 to 7
  X_AUDIO_WORD subframe_decode_count;      // blocks written per step, 1 to 15
  X_AUDIO_WORD is_stereo;
  X_AUDIO_WORD sample_rate;  // 0 to 3 for 24000, 32000, 44100 and 48000 Hz
  X_XMA_LOOP_DATA loop;
} X_XMA_CONTEXT_INIT;

#ifdef __cplusplus
}  // namespace qel::kernel::xboxkrnl
#endif
