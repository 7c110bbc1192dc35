#include <qel/platform/dynamic_library.h>
#include <qel/types.h>

// These take the place of PulseAudio's functions of the same names, because a program finds the
// runtime's first. They leave it to the sound server to move a game's sound to another device.
//
// SDL's PulseAudio driver, which serves PipeWire too, would do that itself. But before version 3.4,
// it can hang when the old device is removed: one of its threads holds the device's lock while it
// waits for PulseAudio's thread, which waits for that lock to report the removal. And when several
// clients were moved, closing one of them can crash.

struct pa_context;
struct pa_stream;
struct pa_buffer_attr;
struct pa_cvolume;

namespace {

// PulseAudio's own function. The library stays loaded, because the caller links it.
template <typename Function>
Function* FindOriginal(Function*, const char* name) {
  qel::platform::DynamicLibrary library;
  return library.Load("libpulse.so.0") ? library.GetSymbol<Function*>(name) : nullptr;
}

}  // namespace

extern "C" {

// SDL, which is the one that passes no user data, does not hear of devices that come and go.
void pa_context_set_subscribe_callback(pa_context* context,
                                       void (*callback)(pa_context*, int event, u32 index, void*),
                                       void* user_data) {
  if (!user_data) return;
  FindOriginal(pa_context_set_subscribe_callback, "pa_context_set_subscribe_callback")(
      context, callback, user_data);
}

// A stream that names its device would stay there when the user chooses another.
int pa_stream_connect_playback(pa_stream* stream, const char* /*device*/,
                               const pa_buffer_attr* buffer, int flags, const pa_cvolume* volume,
                               pa_stream* synchronized) {
  return FindOriginal(pa_stream_connect_playback, "pa_stream_connect_playback")(
      stream, nullptr, buffer, flags, volume, synchronized);
}

}  // extern "C"
