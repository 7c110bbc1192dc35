/*
 * Describes one signed-in user to a title, with name, XUID and sign-in state taken from the
 * profile. Most calls first check the user index, then write their outputs and return either a
 * plain error code or the same code wrapped as an HRESULT, depending on the export. Calls with an
 * overlapped record complete it before they return. Privileges, restrictions, friendship, tiles
 * and sessions have constant answers that no call here can change.
 */
#include <qel/ppc/export.h>
#include <qel/string/utf8.h>
#include <qel/system/notifications.h>
#include <qel/system/xam/user_profile.h>

#include <algorithm>
#include <cstring>

#include "kernel/guest_access.h"
#include "kernel/xam/guest_text.h"
#include "kernel/xam/results.h"
#include "kernel/xam/ui_dispatch.h"
#include "kernel/xam/users.h"

// Who is signed in and what they may do. Online features have fixed answers.

namespace qel::kernel::xam {
namespace {

constexpr u32 kNameCapacity = 16;

// The guest's layout: 8 + 4 + 4 + 8 + 16 = 40 bytes. The name field includes its terminator.
struct X_USER_SIGNIN_INFO {
  be_u64 xuid;
  be_u32 flags;
  be_u32 signin_state;
  be_u32 unused[2];
  char name[kNameCapacity];
};
static_assert(sizeof(X_USER_SIGNIN_INFO) == 40);

// Separates an index that no slot has, which is an invalid parameter, from a valid slot with
// nobody in it. Callers rely on success being the one result that lets them go on.
X_RESULT CheckUser(u32 user_index) {
  if (user_index >= kUserSlots) return error::kInvalidParameter;
  return user_index == kSignedInUser ? error::kSuccess : kNoSuchUser;
}

}  // namespace

X_HRESULT XamUserGetXUID_entry(u32 user_index, u32 type_mask, MappedPtr<be_u64> xuid_out) {
  if (!xuid_out) return kInvalidArgument;
  X_RESULT result = CheckUser(user_index);
  // The mask lists the account types that the title accepts. A profile whose type shares no bit
  // with it is treated like an absent user.
  if (!error::Failed(result) && !(type_mask & Profile().type())) result = kNoSuchUser;
  *xuid_out = error::Failed(result) ? 0 : Profile().xuid();
  return hresult::FromError(result);
}
QEL_EXPORT(XamUserGetXUID)

u32 XamUserGetSigninState_entry(u32 user_index) {
  // An index out of range also gives 0, not signed in, because this return value has no room for
  // an error.
  return user_index == kSignedInUser ? Profile().signin_state() : 0;
}
QEL_EXPORT(XamUserGetSigninState)

X_HRESULT XamUserGetSigninInfo_entry(u32 user_index, u32 flags,
                                     MappedPtr<X_USER_SIGNIN_INFO> info) {
  if (!info) return kInvalidArgument;
  // Cleared before the user check, so an empty slot leaves a blank record and not old data.
  // `flags` stays 0 for the signed-in user too.
  info.Zero();
  if (user_index != kSignedInUser) return hresult::FromError(kNoSuchUser);
  info->xuid = Profile().xuid();
  info->signin_state = Profile().signin_state();
  WriteText(info->name, kNameCapacity, Profile().name());
  return hresult::kSuccess;
}
QEL_EXPORT(XamUserGetSigninInfo)

X_HRESULT XamUserGetName_entry(u32 user_index, char* buffer, u32 capacity) {
  if (const X_RESULT result = CheckUser(user_index)) return hresult::FromError(result);
  // The title's capacity is capped at 16: 100 becomes 16, while 12 stays 12.
  WriteText(buffer, std::min(capacity, kNameCapacity), Profile().name());
  return hresult::kSuccess;
}
QEL_EXPORT(XamUserGetName)

X_HRESULT XamUserGetGamerTag_entry(u32 user_index, be_u16* buffer, u32 capacity) {
  if (const X_RESULT result = CheckUser(user_index)) return hresult::FromError(result);
  // Here `capacity` counts 16-bit characters, and a buffer shorter than 16 is refused, where
  // XamUserGetName accepts a smaller one.
  if (!buffer || capacity < kNameCapacity) return kInvalidArgument;
  WriteWideText(buffer, kNameCapacity, string::to_utf16(Profile().name()));
  return hresult::kSuccess;
}
QEL_EXPORT(XamUserGetGamerTag)

X_RESULT XamUserCheckPrivilege_entry(u32 user_index, u32 privilege, MappedPtr<be_u32> granted) {
  // kAnyUser is tested first because CheckUser accepts only the signed-in user's index.
  const X_RESULT result = user_index == kAnyUser ? error::kSuccess : CheckUser(user_index);
  // Each privilege gets the same answer, not granted, and the call itself still succeeds. On
  // failure the output is not written.
  if (!error::Failed(result)) StoreResult(granted, 0);
  return result;
}
QEL_EXPORT(XamUserCheckPrivilege)

X_RESULT XamUserContentRestrictionGetFlags_entry(u32 user_index, MappedPtr<be_u32> flags) {
  if (user_index != kSignedInUser) return kNoSuchUser;
  StoreResult(flags, 0);
  return error::kSuccess;
}
QEL_EXPORT(XamUserContentRestrictionGetFlags)

X_RESULT XamUserContentRestrictionGetRating_entry(u32 user_index, u32, MappedPtr<be_u32> rating,
                                                  MappedPtr<be_u32> flags) {
  constexpr u32 kUnrestricted = 0x3F;
  if (user_index != kSignedInUser) return kNoSuchUser;
  StoreResult(rating, kUnrestricted);
  StoreResult(flags, 0);
  return error::kSuccess;
}
QEL_EXPORT(XamUserContentRestrictionGetRating)

// Never reports that it is pending, even with an overlapped record.
X_RESULT XamUserContentRestrictionCheckAccess_entry(u32, u32, u32, u32, u32,
                                                    MappedPtr<be_u32> allowed,
                                                    OverlappedPtr overlapped) {
  StoreResult(allowed, 1);
  // Completing the record lets a title that waits on it go on, although the return value already
  // says that the check is done.
  Complete(overlapped, error::kSuccess);
  return error::kSuccess;
}
QEL_EXPORT(XamUserContentRestrictionCheckAccess)

u32 XamUserIsOnlineEnabled_entry() { return 1; }
QEL_EXPORT(XamUserIsOnlineEnabled)

u32 XamUserGetMembershipTier_entry(u32 user_index) {
  constexpr u32 kFullMembership = 6;
  const X_RESULT result = CheckUser(user_index);
  // The tier and the error code share one return value, so the caller has to tell 6 from an error.
  return error::Failed(result) ? result : kFullMembership;
}
QEL_EXPORT(XamUserGetMembershipTier)

X_RESULT XamUserAreUsersFriends_entry(u32 user_index, u32, u32, MappedPtr<be_u32> are_friends,
                                      OverlappedPtr overlapped) {
  const X_RESULT result = CheckUser(user_index);
  // With an output pointer the call is synchronous: it answers at once and does not touch the
  // overlapped record, even if one is given.
  if (are_friends) {
    *are_friends = 0;
    return result;
  }
  if (!overlapped) return error::kInvalidParameter;
  // Without the pointer, the record is the only way to report. It is completed here, yet the call
  // returns pending, as a title using a record expects. The precise cause of a failure goes in the
  // extended error.
  system::kernel_state()->CompleteOverlappedImmediateEx(
      overlapped, error::Failed(result) ? error::kFunctionFailed : error::kSuccess,
      hresult::FromError(result), 0);
  return error::kIoPending;
}
QEL_EXPORT(XamUserAreUsersFriends)

// The user is signed in already, so the title only hears that the dialog has opened and closed.
X_RESULT XamShowSigninUI_entry() {
  return plXamDispatchHeadless(
      [] {
        system::kernel_state()->BroadcastNotification(system::notification::kSignInChanged, 1);
        return error::kSuccess;
      },
      0);
}
QEL_EXPORT(XamShowSigninUI)

// Gamer tiles and sessions are placeholders, with values that stand out in a debugger.

X_RESULT XamParseGamerTileKey_entry(u32 key, MappedPtr<be_u32> first, MappedPtr<be_u32> second,
                                    MappedPtr<be_u32> third) {
  StoreResult(first, 0xC0DE0001);
  StoreResult(second, 0xC0DE0002);
  StoreResult(third, 0xC0DE0003);
  return error::kSuccess;
}
QEL_EXPORT(XamParseGamerTileKey)

X_RESULT XamReadTileToTexture_entry(u32, u32, u64 tile_key, u32, u8* pixels, u32 pitch, u32 height,
                                    OverlappedPtr overlapped) {
  // Refused before the overlapped record is touched, so a title must check the return value and
  // not wait on the record.
  if (tile_key == 0 || !pixels) return error::kInvalidParameter;
  // The product is taken in 64 bits: a pitch and height of 0x10000 each would wrap to 0 in 32
  // bits.
  std::memset(pixels, 0xFF, u64{pitch} * height);
  return Complete(overlapped, error::kSuccess);
}
QEL_EXPORT(XamReadTileToTexture)

X_RESULT XamWriteGamerTile_entry(u32, u32, u32, u32, u32, OverlappedPtr overlapped) {
  return Complete(overlapped, error::kSuccess);
}
QEL_EXPORT(XamWriteGamerTile)

X_RESULT XamSessionCreateHandle_entry(MappedPtr<be_u32> handle_out) {
  StoreResult(handle_out, 0xCAFEDEAD);
  return error::kSuccess;
}
QEL_EXPORT(XamSessionCreateHandle)

X_RESULT XamSessionRefObjByHandle_entry(u32 handle, MappedPtr<be_u32> object_out) {
  // The same object value comes back for any handle, since session creation keeps nothing to look
  // up.
  StoreResult(object_out, 0xDEADF00D);
  return error::kSuccess;
}
QEL_EXPORT(XamSessionRefObjByHandle)

}  // namespace qel::kernel::xam
