#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <cstdarg>

namespace qel::audio {

#define QEL_FFMPEG_FUNCTIONS(X) \
  X(av_buffer_allocz)           \
  X(av_buffer_ref)              \
  X(av_buffer_unref)            \
  X(av_channel_layout_default)  \
  X(av_frame_alloc)             \
  X(av_frame_free)              \
  X(av_log_set_callback)        \
  X(av_mallocz)                 \
  X(av_new_packet)              \
  X(av_packet_alloc)            \
  X(av_packet_free)             \
  X(av_strerror)                \
  X(avcodec_alloc_context3)     \
  X(avcodec_find_decoder)       \
  X(avcodec_flush_buffers)      \
  X(avcodec_free_context)       \
  X(avcodec_open2)              \
  X(avcodec_receive_frame)      \
  X(avcodec_send_packet)

// FFmpeg is loaded on demand: linking it would add about a hundred libraries to every start.
struct Ffmpeg {
  // Loads the library on the first call, for good. Returns null if that failed.
  static const Ffmpeg* Get();

#define QEL_FFMPEG_POINTER(name) decltype(&::name) name;
  QEL_FFMPEG_FUNCTIONS(QEL_FFMPEG_POINTER)
#undef QEL_FFMPEG_POINTER
};

// Routes FFmpeg's messages into the log, for the whole process.
void av_log_callback(void* context, int level, const char* format, va_list arguments);

}  // namespace qel::audio
