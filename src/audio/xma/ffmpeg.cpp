/*
 * Loads FFmpeg's decoder library at run time and fills a table with one pointer for each name in
 * QEL_FFMPEG_FUNCTIONS. Get hands out that table, or null if the library or a function was not
 * found. The log callback is installed only once the table is complete.
 */
#include "audio/xma/ffmpeg.h"

#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/platform/dynamic_library.h>
#include <qel/string/string_buffer.h>

#include <memory>

QEL_DEFINE_FLAG(bool, ffmpeg_verbose, false, "Audio", "Verbose FFmpeg output (debug and above)");

namespace qel::audio {
namespace {

// Structure layouts hold only within the major version of the headers. The look-ups also find the
// functions of libavutil, on which this library depends.
constexpr const char* kLibraryName = "libavcodec.so." AV_STRINGIFY(LIBAVCODEC_VERSION_MAJOR);

// Keeps the library in the same object as the pointers into it. Load releases a complete table to
// the whole process and nothing deletes it.
struct LoadedFfmpeg : Ffmpeg {
  platform::DynamicLibrary library;
};

const Ffmpeg* Load() {
  auto ffmpeg = std::make_unique<LoadedFfmpeg>();
  bool complete = ffmpeg->library.Load(kLibraryName);
// One missing function fails the whole load, so users of the table need not check single pointers.
#define QEL_FFMPEG_FIND(name) \
  complete &= (ffmpeg->name = ffmpeg->library.GetSymbol<decltype(&::name)>(#name)) != nullptr;
  QEL_FFMPEG_FUNCTIONS(QEL_FFMPEG_FIND)
#undef QEL_FFMPEG_FIND
  if (!complete) {
    QEL_LOG_ERROR(log::apu, "{} could not be loaded, so XMA sound stays silent; install FFmpeg",
                  kLibraryName);
    return nullptr;
  }
  ffmpeg->av_log_set_callback(av_log_callback);
  return ffmpeg.release();
}

}  // namespace

const Ffmpeg* Ffmpeg::Get() {
  // The static is initialised once even if threads race here. A failure is kept as well, so there
  // is no second try.
  static const Ffmpeg* const instance = Load();
  return instance;
}

void av_log_callback(void*, int level, const char* format, va_list arguments) {
  // FFmpeg's levels rise as messages matter less, so this drops everything milder than a warning
  // before it is formatted.
  if (level > AV_LOG_WARNING && !FLAGS_ffmpeg_verbose_storage_()) return;
  string::StringBuffer buffer;
  buffer.AppendVarargs(format, arguments);
  std::string_view message = buffer.to_string_view();
  if (message.ends_with('\n')) message.remove_suffix(1);
  // clang-format off
  switch (level) {
    case AV_LOG_ERROR:   QEL_LOG_ERROR(log::apu, "ffmpeg: {}", message); break;
    case AV_LOG_WARNING: QEL_LOG_WARN(log::apu, "ffmpeg: {}", message); break;
    case AV_LOG_INFO:    QEL_LOG_INFO(log::apu, "ffmpeg: {}", message); break;
    default:             QEL_LOG_DEBUG(log::apu, "ffmpeg: {}", message); break;
  }
  // clang-format on
}

}  // namespace qel::audio
