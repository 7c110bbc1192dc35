/*
 * Lets the guest register render callbacks and submit frames, translating between guest handles
 * and the audio system's client indices. Registration makes a handle out of tag and index, and the
 * other two exports mask the index out of it again. Without an audio system registration reports
 * failure, and the others treat the handle as invalid.
 */
#include "kernel/xboxkrnl/audio.h"

#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/thread/mutex.h>

#include "kernel/guest_access.h"
#include "kernel/xboxkrnl/audio_records.h"

namespace qel::kernel::xboxkrnl {
namespace {

// A driver handle is this tag plus the client's index.
constexpr u32 kHandleTag = 0x41550000;
constexpr u32 kHandleIndexMask = 0xFFFF;

}  // namespace

X_STATUS XAudioRegisterRenderDriverClient_entry(const X_AUDIO_RENDER_CLIENT* client,
                                                be_u32* handle_out) {
  if (!client || !handle_out) return status::kInvalidParameter;
  audio::AudioSystem* audio = GetAudioSystem();
  if (!audio) return status::kUnsuccessful;
  // The first callback may run at once and needs the handle. The lock holds it back until then.
  const auto lock = thread::global_critical_region::Acquire();
  size_t index;
  const X_STATUS result = audio->RegisterClient(client->callback, client->argument, &index);
  // Index 2 gives the handle 0x41550002. On failure the guest's variable stays as it was, since
  // there may be no index to store.
  if (!status::Failed(result)) *handle_out = kHandleTag | static_cast<u32>(index);
  return result;
}
QEL_EXPORT(XAudioRegisterRenderDriverClient)

X_STATUS XAudioUnregisterRenderDriverClient_entry(u32 handle) {
  audio::AudioSystem* audio = GetAudioSystem();
  // The mask turns 0x41550002 back into index 2.
  const bool found = audio && audio->UnregisterClient(handle & kHandleIndexMask);
  return found ? status::kSuccess : status::kInvalidHandle;
}
QEL_EXPORT(XAudioUnregisterRenderDriverClient)

X_STATUS XAudioSubmitRenderDriverFrame_entry(u32 handle, u32 frame_address) {
  if (!frame_address) return status::kInvalidParameter;
  audio::AudioSystem* audio = GetAudioSystem();
  const bool found = audio && audio->SubmitFrame(handle & kHandleIndexMask, frame_address);
  return found ? status::kSuccess : status::kInvalidHandle;
}
QEL_EXPORT(XAudioSubmitRenderDriverFrame)

}  // namespace qel::kernel::xboxkrnl
