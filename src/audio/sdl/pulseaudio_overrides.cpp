#include <qel/platform/dynamic_library.h>
#include <qel/types.h>

#include <atomic>

// These take the place of PulseAudio's functions of the same names, because a program finds the
// runtime's first. They leave it to the sound server to move a game's sound to another device.
//
// SDL's PulseAudio driver, which serves PipeWire too, would do that itself. But before version 3.4,
// it can hang when the old device is removed: one of its threads holds the device's lock while it
// waits for PulseAudio's thread, which waits for that lock to report the removal. And when several
// clients were moved, closing one of them can crash.

struct pa_context;
struct pa_stream;
struct pa_time_event;
struct pa_buffer_attr;
struct pa_cvolume;

namespace {

// PulseAudio's own function. The library stays loaded, because the caller links it.
template <typename Function>
Function* FindOriginal(const char* name) {
  qel::platform::DynamicLibrary library;
  return library.Load("libpulse.so.0") ? library.GetSymbol<Function*>(name) : nullptr;
}

using SubscribeCallback = void(pa_context*, int event, u32 index, void*);
using TimeCallback = void(void* api, pa_time_event*, const void* time, void*);

constexpr int kNoEvent = 0x30;          // no device that was added, changed or removed
constexpr u64 kWakeInterval = 100'000;  // microseconds

std::atomic<SubscribeCallback*> sdl_callback;

u64 NextWake() {
  static const auto now = FindOriginal<u64()>("pa_rtclock_now");
  return now() + kWakeInterval;
}

// SDL closes a device without waking that device's thread, which would wait forever if the device
// is suspended or the server has ended. SDL's callback wakes all threads that wait for PulseAudio.
// PulseAudio's functions are looked up only once: a lookup waits while another thread loads a
// library, and would leave a gap in the sound.
void WakeSdl(void*, pa_time_event* event, const void*, void* context) {
  sdl_callback.load()(static_cast<pa_context*>(context), kNoEvent, 0, nullptr);
  using Restart = void(void* context, pa_time_event*, u64 time);
  static const auto restart = FindOriginal<Restart>("pa_context_rttime_restart");
  restart(context, event, NextWake());
}

}  // namespace

extern "C" {

// SDL, which is the one that passes no user data, does not hear of devices that come and go.
void pa_context_set_subscribe_callback(pa_context* context, SubscribeCallback* callback,
                                       void* user_data) {
  if (callback && !user_data) {
    sdl_callback = callback;
    // The timer ends with SDL's connection.
    using NewTimer = pa_time_event*(pa_context*, u64 time, TimeCallback*, void*);
    FindOriginal<NewTimer>("pa_context_rttime_new")(context, NextWake(), WakeSdl, context);
    return;
  }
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
