#include <qel/platform/dynamic_library.h>
#include <qel/types.h>

// These take the place of PulseAudio's functions of the same names, because a program finds the
// runtime's first. They leave it to the sound server to move a game's sound to another device.
//
// SDL's PulseAudio driver, which serves PipeWire too, would do that itself. But before version 3.4,
// it can hang when the old device is removed: one of its threads holds the device's lock while it
// waits for PulseAudio's thread, which waits for that lock to report the removal.

struct pa_context;
struct pa_stream;
struct pa_buffer_attr;
struct pa_cvolume;

namespace {

// PulseAudio's own function, from the library that SDL uses. It stays loaded, because SDL links it.
template <typename Function>
Function* FindOriginal(const char* name) {
  qel::platform::DynamicLibrary library;
  return library.FindLoaded("libpulse.so.0") ? library.GetSymbol<Function*>(name) : nullptr;
}

}  // namespace

extern "C" {

using SubscribeCallback = void(pa_context*, int event, u32 index, void*);

// SDL, which is the one that passes no user data, does not hear of devices that come and go.
void pa_context_set_subscribe_callback(pa_context* context, SubscribeCallback* callback,
                                       void* user_data) {
  if (callback && !user_data) return;
  using Function = decltype(pa_context_set_subscribe_callback);
  FindOriginal<Function>("pa_context_set_subscribe_callback")(context, callback, user_data);
}

// A stream that names its device would stay there when the user chooses another.
int pa_stream_connect_playback(pa_stream* stream, const char* /*device*/,
                               const pa_buffer_attr* buffer, int flags, const pa_cvolume* volume,
                               pa_stream* synchronized) {
  using Function = decltype(pa_stream_connect_playback);
  return FindOriginal<Function>("pa_stream_connect_playback")(stream, nullptr, buffer, flags,
                                                              volume, synchronized);
}

}  // extern "C"
