/*
 * Answers calls for avatars, parties, voice and the motion camera with constants, so that a title
 * finds these features absent and carries on without them. Nothing is stored between calls, so
 * their order does not matter. Outputs that are written are set to zero, which stands for no voice
 * object or no connected camera.
 */
#include <qel/ppc/export.h>
#include <qel/status.h>

#include "kernel/guest_access.h"

// Services that the emulated console lacks: avatars, parties, voice chat and the motion camera.

namespace qel::kernel::xam {

u32 XamAvatarInitialize_entry() { return 0xFFFFFFFF; }
QEL_EXPORT(XamAvatarInitialize)

void XamAvatarShutdown_entry() {}
QEL_EXPORT(XamAvatarShutdown)

X_HRESULT XamPartyGetUserList_entry() {
  // A specific code, unlike the general failure of the other party calls: the title can tell that
  // there is no party to list.
  constexpr X_HRESULT kNotInParty = 0x807D0003;
  return kNotInParty;
}
QEL_EXPORT(XamPartyGetUserList)

X_RESULT XamPartySendGameInvites_entry() { return error::kFunctionFailed; }
QEL_EXPORT(XamPartySendGameInvites)

X_RESULT XamPartySetCustomData_entry() { return error::kFunctionFailed; }
QEL_EXPORT(XamPartySetCustomData)

X_RESULT XamPartyGetBandwidth_entry() { return error::kFunctionFailed; }
QEL_EXPORT(XamPartyGetBandwidth)

X_RESULT XamShowPartyUI_entry() { return error::kFunctionFailed; }
QEL_EXPORT(XamShowPartyUI)

X_RESULT XamShowCommunitySessionsUI_entry() { return error::kFunctionFailed; }
QEL_EXPORT(XamShowCommunitySessionsUI)

bool XamVoiceIsActiveProcess_entry() { return false; }
QEL_EXPORT(XamVoiceIsActiveProcess)

X_RESULT XamVoiceCreate_entry(u32, u32, MappedPtr<be_u32> voice_out) {
  // The output is cleared as well as the call refused, so a title that ignores the error does not
  // go on to use a stale voice pointer.
  StoreResult(voice_out, 0);
  return error::kAccessDenied;
}
QEL_EXPORT(XamVoiceCreate)

X_RESULT XamVoiceClose_entry() { return error::kSuccess; }
QEL_EXPORT(XamVoiceClose)

bool XamVoiceHeadsetPresent_entry() { return false; }
QEL_EXPORT(XamVoiceHeadsetPresent)

struct X_NUI_DEVICE_STATUS {
  be_u32 unknown_00[3];
  be_u32 status;  // 0: not connected
  be_u32 unknown_10[2];
};
static_assert(sizeof(X_NUI_DEVICE_STATUS) == 24);

// Zeroing the whole record also sets `status` to 0, which reports the camera as not connected.
void XamNuiGetDeviceStatus_entry(MappedPtr<X_NUI_DEVICE_STATUS> status) { status.Zero(); }
QEL_EXPORT(XamNuiGetDeviceStatus)

X_RESULT XamShowNuiTroubleshooterUI_entry() { return error::kSuccess; }
QEL_EXPORT(XamShowNuiTroubleshooterUI)

}  // namespace qel::kernel::xam
