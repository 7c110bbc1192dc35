/*
 * Answers the guest's controller calls by passing them to the input system. A call that needs a
 * record rejects a null one first, then obtains the input system, and only then works out which
 * user is meant. With no input system, or with flags that ask only for other devices, it returns
 * "not connected" and the record stays untouched. The only state kept between calls here is a
 * counter that limits logging.
 */
#include <qel/input/input_system.h>
#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/status.h>

#include <atomic>

#include "kernel/xam/input.h"
#include "kernel/xam/users.h"

// Controllers. The input system reads and fills the guest's records in place.

namespace qel::kernel::xam {
namespace {

constexpr u32 kDeviceTypeFlags = 0xFF;
constexpr u32 kGamepadFlag = 0x01;
constexpr u32 kAnyUserFlag = 0x40000000;

u32 SelectUser(u32 user_index, u32 flags) {
  // Only the low byte of the index is compared, so the upper bits cannot hide the any-user value.
  // Any other index is passed on whole, upper bits included.
  const bool any_user = (user_index & 0xFF) == kAnyUser || (flags & kAnyUserFlag);
  return any_user ? kSignedInUser : user_index;
}

// The input system, or null if there is none or the title asks only for other devices.
input::InputSystem* Gamepads(u32 flags) {
  // A zero low byte expresses no preference and is accepted. Flags of 0x00, 0x01 and 0x03 all
  // reach the input system, while 0x02 names another device alone and gives null.
  return (flags & kDeviceTypeFlags) && !(flags & kGamepadFlag) ? nullptr : input_system();
}

}  // namespace

void XamResetInactivity_entry() {}
QEL_EXPORT(XamResetInactivity)

X_RESULT XamEnableInactivityProcessing_entry() { return error::kSuccess; }
QEL_EXPORT(XamEnableInactivityProcessing)

X_RESULT XamInputGetCapabilitiesEx_entry(u32, u32 user_index, u32 flags,
                                         input::X_INPUT_CAPABILITIES* capabilities) {
  if (!capabilities) return error::kBadArguments;
  input::InputSystem* const gamepads = Gamepads(flags);
  if (!gamepads) return error::kDeviceNotConnected;
  return gamepads->GetCapabilities(SelectUser(user_index, flags), flags, capabilities);
}
QEL_EXPORT(XamInputGetCapabilitiesEx)

X_RESULT XamInputGetCapabilities_entry(u32 user_index, u32 flags,
                                       input::X_INPUT_CAPABILITIES* capabilities) {
  QEL_LOG_TRACE(log::krnl, "[XAM] XamInputGetCapabilities called: user={}, flags=0x{:X}",
                user_index, flags);
  return XamInputGetCapabilitiesEx_entry(0, user_index, flags, capabilities);
}
QEL_EXPORT(XamInputGetCapabilities)

// Titles pass a null state to ask whether a controller is connected.
X_RESULT XamInputGetState_entry(u32 user_index, u32 flags, input::X_INPUT_STATE* state) {
  constexpr u64 kLoggedCalls = 5;
  // Shared by all users and threads. Relaxed order is enough because the counter guards no other
  // data; the old values 0 to 4 are logged.
  static std::atomic<u64> calls = 0;
  if (calls.fetch_add(1, std::memory_order_relaxed) < kLoggedCalls) {
    QEL_LOG_TRACE(log::krnl, "[XAM] XamInputGetState called: user={}, flags=0x{:X}", user_index,
                  flags);
  }
  input::InputSystem* const gamepads = Gamepads(flags);
  if (!gamepads) return error::kDeviceNotConnected;
  return gamepads->GetState(SelectUser(user_index, flags), state);
}
QEL_EXPORT(XamInputGetState)

X_RESULT XamInputSetState_entry(u32 user_index, u32, input::X_INPUT_VIBRATION* vibration) {
  if (!vibration) return error::kBadArguments;
  // This call has no flags to filter by device, so it skips Gamepads, and only the index can ask
  // for any user.
  input::InputSystem* const gamepads = input_system();
  if (!gamepads) return error::kDeviceNotConnected;
  return gamepads->SetState(SelectUser(user_index, 0), vibration);
}
QEL_EXPORT(XamInputSetState)

X_RESULT XamInputGetKeystroke_entry(u32 user_index, u32 flags,
                                    input::X_INPUT_KEYSTROKE* keystroke) {
  if (!keystroke) return error::kBadArguments;
  input::InputSystem* const gamepads = Gamepads(flags);
  if (!gamepads) return error::kDeviceNotConnected;
  return gamepads->GetKeystroke(SelectUser(user_index, flags), flags, keystroke);
}
QEL_EXPORT(XamInputGetKeystroke)

// The user index is copied back from the record even if there was no keystroke.
X_RESULT XamInputGetKeystrokeEx_entry(be_u32* user_index, u32 flags,
                                      input::X_INPUT_KEYSTROKE* keystroke) {
  if (!user_index || !keystroke) return error::kBadArguments;
  input::InputSystem* const gamepads = Gamepads(flags);
  if (!gamepads) return error::kDeviceNotConnected;
  // The guest's word is both input and output, so it must be read before the record's index
  // overwrites it.
  const X_RESULT result = gamepads->GetKeystroke(SelectUser(*user_index, flags), flags, keystroke);
  if (!status::Failed(result)) *user_index = keystroke->user_index;
  return result;
}
QEL_EXPORT(XamInputGetKeystrokeEx)

u32 XamUserGetDeviceContext_entry(u32 user_index, u32, be_u32* context_out) {
  if (!context_out) return error::kBadArguments;
  *context_out = 0;
  // The any-user value succeeds too, because SelectUser turns it into the signed-in user before
  // the comparison. The context stays 0 either way.
  return SelectUser(user_index, 0) == kSignedInUser
             ? hresult::kSuccess
             : hresult::FromError(error::kDeviceNotConnected);
}
QEL_EXPORT(XamUserGetDeviceContext)

}  // namespace qel::kernel::xam
