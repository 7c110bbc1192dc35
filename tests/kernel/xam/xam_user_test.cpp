/*
 * Calls guest exports by name through Run and compares both the returned code and what the call
 * left in guest memory. Settings, user identity, sign-in state and achievements are covered.
 * SettingsFixture puts a read and a write of profile settings on top of XamFixture; its reads
 * share one size word and one buffer, so a size that a test sets, or that a call fills in, still
 * applies to the next read. Calls with an overlapped request return 997 and leave the real outcome
 * in the request, which is why some checks look there instead.
 */
#include <qel/system/achievement_manager.h>
#include <qel/system/xam/user_profile.h>

#include "kernel/xam/xam_fixture.h"

namespace {

using namespace qel;
using namespace qel::test;
using system::xam::X_USER_PROFILE_SETTING;

constexpr u32 kScore = 0x10040006, kPictureKey = 0x4064000F, kMotto = 0x402C0011;
// The id carries its own type and size: the leading 6 is the type that Write passes for binary
// data, and the next three digits, 0x3E8, allow 1000 bytes. Likewise kPictureKey is type 4 with
// room for 0x064 = 100 bytes.
constexpr u32 kTitleSetting = 0x63E83FFF;

struct SettingsFixture : XamFixture {
  // A nonzero xuids address is passed as a list of exactly one entry, and zero as an empty list.
  u32 Read(std::initializer_list<u32> ids, u32 user = 0, u32 xuids = 0, u32 overlapped = 0) {
    return Run("XamUserReadProfileSettings", 0, user, xuids != 0, xuids, ids.size(), NewWords(ids),
               size, buffer, overlapped);
  }
  // The length goes into the value field, so for an integer type the same number would be the
  // value itself and the address would have no meaning.
  u32 Write(u8 type, u32 length, u32 address, u32 user = 0) {
    const auto record = New<X_USER_PROFILE_SETTING>(
        {.setting_id = kTitleSetting, .data = {.type = type, .value = length, .address = address}});
    return Run("XamUserWriteProfileSettings", 0, user, 1, record, 0);
  }

  // In bytes, and equal to the 500 words of the buffer. The export also writes here, so a test
  // that depends on the size has to set it again.
  const MappedPtr<be_u32> size = New<be_u32>(2000);
  const MappedPtr<be_u32> buffer = NewArray<be_u32>(500);
  // Two header words, a count and the address of the records, come first, hence the 8 that appears
  // in the size sums below.
  const X_USER_PROFILE_SETTING* const records =
      reinterpret_cast<X_USER_PROFILE_SETTING*>(buffer.host_address() + 2);
};

TEST_CASE_METHOD(SettingsFixture, "profile settings are read as records followed by their data") {
  REQUIRE(Read({kScore, kMotto, kPictureKey, kTitleSetting}) == 0);
  CHECK(buffer.host_address()[0] == 4);
  CHECK(buffer.host_address()[1] == buffer.guest_address() + 8);
  CHECK((records[0].source == 1 && records[0].xuid == 0 && records[0].setting_id == kScore));
  CHECK((records[0].data.type == 1 && records[0].data.value == 250));
  // An empty text has neither length nor address and takes no room behind the records.
  CHECK((records[1].data.type == 4 && records[1].data.value == 0 && records[1].data.address == 0));
  // 21 characters and a terminator at two bytes each. The text starts right after the header and
  // four records of 40 bytes, because the empty motto before it used nothing.
  CHECK(records[2].data.value == 44);
  CHECK(records[2].data.address == buffer.guest_address() + 8 + 4 * 40);
  CHECK(WideText(records[2].data.address) == u"gamercard_picture_key");
  // A title setting that was never stored still gets a record, but with source and type 0; the
  // read as a whole succeeds.
  CHECK((records[3].source == 0 && records[3].data.type == 0));

  REQUIRE(Read({0x5004000B}) == 0);
  CHECK((records[0].data.type == 5 && records[0].data.value == 0));

  // Slot 2 is empty, which fails a read by index but not one that passes a list of xuids.
  CHECK(Read({kScore}, 2) == 1317);
  CHECK(Read({kScore}, 2, New<be_u64>()) == 0);
  CHECK(records[0].xuid == kXuid);
}

TEST_CASE_METHOD(SettingsFixture, "a failed read of settings leaves the buffer alone") {
  const Overlapped request = NewOverlapped();
  // A marker that no call here would report, so that a change of it shows which calls touched the
  // request.
  request->result = 1;
  *size = 0;
  CHECK(Read({kPictureKey}, 0, 0, request) == 122);
  // A size of zero asks for the size needed: 8 for the header, 40 for the record and the 100 bytes
  // that the id allows. The next call offers one byte less, and a nonzero size is not corrected.
  CHECK(*size == 148);
  *size = 147;
  CHECK(Read({kPictureKey}, 0, 0, request) == 122);
  CHECK(*size == 147);
  // Too many ids are refused in the return value itself, unlike the unknown id below, which is
  // reported through the request.
  CHECK(Run("XamUserReadProfileSettingsEx", 0, 0, 0, 0, 33, buffer, size, 0, buffer, request) ==
        87);
  CHECK(request->result == 1);
  // The 147 bytes left in size would hold two integer records, 8 + 2 * 40 = 88, so it is the
  // unknown id that fails the read, and the valid one beside it is not delivered either.
  CHECK(Read({kScore, 0x10041234}, 0, 0, request) == 997);
  CHECK(request->result == 87);
  CHECK(*buffer == 0);
}

TEST_CASE_METHOD(SettingsFixture, "a title's settings are stored in files and loaded on demand") {
  const std::filesystem::path file = settings / "63E83FFF";
  // This read comes before the file exists. The next one must find the file, so a miss may not be
  // remembered.
  REQUIRE(Read({kTitleSetting}) == 0);
  game.Write(file, "stored");
  REQUIRE(Read({kTitleSetting}) == 0);
  CHECK((records[0].source == 2 && records[0].data.value == 6));

  CHECK(Write(6, 3, NewText("new"), 1) == 1317);
  // Types other than binary report success, yet the file keeps its old contents, as the check
  // after the next writes shows.
  CHECK(Write(1, 3, NewText("new")) == 0);
  CHECK(Write(0xFF, 3, NewText("new")) == 0);
  CHECK(Write(6, 0x1000, 0) == 1627);
  CHECK(ReadAll(file) == "stored");
  // Type 0 needs no address: the length alone decides how many zero bytes are stored.
  CHECK(Write(0, 4, 0) == 0);
  CHECK(ReadAll(file) == std::string(4, '\0'));

  // One byte more than the id allows.
  CHECK(Write(6, 1001, NewText(std::string(1001, 'x'))) == 0);
  *size = 8 + 40 + 1000;
  // The write kept all 1001 bytes, so a buffer made for the 1000 of the id is one short. The byte
  // just past the stated size must stay untouched.
  CHECK(Read({kTitleSetting}) == 122);
  CHECK(buffer.as<u8*>()[*size] == 0);
}

TEST_CASE_METHOD(ExportFixture, "settings of a program without a title id outlast it") {
  using system::xam::UserProfile;
  REQUIRE(kernel->title_id() == 0);
  const std::vector<u8> value = {1, 2};
  CHECK(kernel->user_profile()->AddSetting(
      std::make_unique<UserProfile::BinarySetting>(kTitleSetting, value)));
  // This profile was never given the value, so it can only come from what the first one left
  // outside itself.
  UserProfile next_run;
  next_run.set_kernel_state(kernel);
  CHECK(next_run.GetSetting(kTitleSetting)->Serialize() == value);
}

TEST_CASE_METHOD(XamFixture, "only the first user slot is occupied") {
  const auto xuid = New<be_u64>();
  CHECK(Run("XamUserGetXUID", 0, 2, xuid) == 0);
  CHECK(*xuid == kXuid);
  // The low half of this code, 0x525, is 1317, the error for an empty slot; 0x57 in the code
  // further down is 87, for a user index out of range.
  CHECK(Run("XamUserGetXUID", 0, 4, xuid) == 0x80070525);
  CHECK(*xuid == 0);
  CHECK(Run("XamUserGetXUID", 4, 2, xuid) == 0x80070057);

  const auto name = NewText("-----");
  CHECK(Run("XamUserGetName", 1, name, 4) == 0x80070525);
  CHECK(Run("XamUserGetName", 0, name, 0) == 0);
  // Covers both calls above: neither the failed one nor the one with length 0 may write.
  CHECK(name.value() == "-----");
  CHECK(Run("XamUserGetName", 0, name, 4) == 0);
  // The length counts the terminator, so 4 leaves room for three letters.
  CHECK(name.value() == "Use");
  const auto tag = NewArray<be_u16>(16);
  // The tag itself would fit in 15, but the export insists on 16 whatever the name.
  CHECK(Run("XamUserGetGamerTag", 0, tag, 15) == 0x80070057);
  CHECK(Run("XamUserGetGamerTag", 0, tag, 16) == 0);
  CHECK(WideText(tag) == u"User");

  const Overlapped request = NewOverlapped();
  CHECK(Run("XamUserAreUsersFriends", 5, 0, 0, 0, request) == 997);
  CHECK((request->result == 1627 && request->extended_error == 0x80070057));
}

TEST_CASE_METHOD(XamFixture, "the first user is signed in and unrestricted") {
  const auto out = New<be_u32>(), ignored = New<be_u32>();
  constexpr u32 kUntouched = 0xEEEEEEEE;
  // A row without a last value expects the call to leave the output word alone. A failure differs
  // by export: the privilege check for user 1 writes nothing, while the device context for user 1
  // is zeroed.
  const struct {
    const char* name;
    u32 user, second, third, fourth, result, out = kUntouched;
  } cases[] = {
      {"XamUserGetSigninState", 0, 0, 0, 0, 1},
      {"XamUserGetSigninState", 1, 0, 0, 0, 0},
      {"XamUserGetMembershipTier", 0, 0, 0, 0, 6},
      {"XamUserGetMembershipTier", 3, 0, 0, 0, 1317},
      {"XamUserGetMembershipTier", 4, 0, 0, 0, 87},
      {"XamUserCheckPrivilege", 0xFF, 254, out.guest_address(), 0, 0, 0},
      {"XamUserCheckPrivilege", 1, 254, out.guest_address(), 0, 1317},
      {"XamUserContentRestrictionGetFlags", 0, out.guest_address(), 0, 0, 0, 0},
      {"XamUserContentRestrictionGetRating", 0, 0, out.guest_address(), ignored.guest_address(), 0,
       63},
      {"XamUserAreUsersFriends", 0, 0, 0, out.guest_address(), 0, 0},
      {"XamUserGetDeviceContext", 0x1FF, 0, out.guest_address(), 0, 0, 0},
      {"XamUserGetDeviceContext", 1, 0, out.guest_address(), 0, 0x8007048F, 0},
  };
  for (const auto& row : cases) {
    CAPTURE(row.name, row.user);
    *out = kUntouched;
    CHECK(Run(row.name, row.user, row.second, row.third, row.fourth) == row.result);
    CHECK(*out == row.out);
  }

  const auto info = NewArray<be_u32>(10);
  const auto words = [&] {
    return std::vector<u32>(info.host_address(), info.host_address() + 10);
  };
  CHECK(Run("XamUserGetSigninInfo", 0, 0, info) == 0);
  // The first two words are the xuid, the fourth is the sign-in state, and 0x55736572 is "User" in
  // ASCII.
  CHECK(words() == std::vector<u32>{0xB13EBABE, 0xBABEBABE, 0, 1, 0, 0, 0x55736572, 0, 0, 0});
  CHECK(Run("XamUserGetSigninInfo", 1, 0, info) == 0x80070525);
  CHECK(words() == std::vector<u32>(10));

  // A title waits for these after it has asked the player to sign in.
  const u32 listener = Run("XamNotifyCreateListenerInternal", 1, 0, 10);
  // Discards what a new listener already has queued, so that the next drain holds just the effects
  // of the sign-in call.
  Drain(listener);
  CHECK(Run("XamShowSigninUI", 1, 0) == 0);
  CHECK(Drain(listener) == Notifications{{9, 1}, {10, 1}, {9, 0}});
}

TEST_CASE_METHOD(XamFixture, "achievements are listed in batches, with their texts behind") {
  kernel->SetLoadedAchievements({
      {.id = 1, .label = "One", .description = "Done", .flags = 5},
      {.id = 2, .label = "Two", .flags = 5},
      {.id = 3, .label = std::string(240, 'x'), .description = "Fits"},
  });
  // The message is a count and the address of pairs of user and achievement. One pair is really
  // there, 8 bytes long, whatever count is claimed.
  const auto unlock = [&](u32 count, u32 length) {
    return Run("XMsgInProcessCall", 0xFB, 0xB0008, NewWords({count, NewWords({0, 1})}), length);
  };
  CHECK(unlock(1001, 8) == 0x80004005);
  // A wrong length is not reported as an error, but unlocks nothing.
  CHECK(unlock(1, 4) == 0);
  CHECK_FALSE(kernel->IsAchievementUnlocked(1));
  CHECK(unlock(1, 8) == 0);
  const std::filesystem::path file = game.path() / "achievements/51454CAB.toml";
  // With the file gone, a second unlock of the same achievement would bring it back if it saved
  // again.
  REQUIRE(std::filesystem::remove(file));
  CHECK(unlock(1, 8) == 0);
  CHECK_FALSE(std::filesystem::exists(file));

  const auto handle = New<be_u32>(), size = New<be_u32>(), count = New<be_u32>();
  CHECK(Run("XamUserCreateAchievementEnumerator", 0, 0, 0, 0, 0, 4, size, handle) == 0);
  // Four records of 36 bytes without texts. Asking for texts raises the share of each to 500, so a
  // batch of two needs 1000.
  CHECK(*size == 144);
  REQUIRE(Run("XamUserCreateAchievementEnumerator", 0, 0, 0, 3, 0, 2, size, handle) == 0);
  REQUIRE(*size == 1000);
  const auto buffer = NewArray<be_u32>(250);
  const be_u32* const words = buffer.host_address();
  REQUIRE(Run("XamEnumerate", *handle, 0, buffer, 1000, count, 0) == 0);
  CHECK(*count == 2);
  CHECK((WideText(words[1]) == u"One" && WideText(words[2]) == u"Done" && words[3] == 0));
  CHECK((u64{words[7]} << 32 | words[6]) == kernel->GetAchievementUnlockTime(1));
  // The unlocked achievement gains 0x30000 on top of its own flags. Records are nine words long,
  // so the second one starts at word 9, still with plain flags and no time.
  CHECK((words[8] == 0x30005 && words[9 + 8] == 5 && words[9 + 7] == 0));

  REQUIRE(Run("XamEnumerate", *handle, 0, buffer, 1000, count, 0) == 0);
  // The second slot still holds id 2 from the batch before, since a batch of one writes one
  // record.
  CHECK((*count == 1 && words[0] == 3 && words[9] == 2));
  // The label needs 241 * 2 = 482 bytes, more than the 500 - 36 = 464 that an achievement has for
  // texts, so it is dropped. The description then comes first in the text area, which starts
  // behind room for two records even in a batch of one.
  CHECK(words[1] == 0);
  CHECK(words[2] == buffer.guest_address() + 2 * 36);
  CHECK(Run("XamEnumerate", *handle, 0, buffer, 1000, count, 0) == 18);

  for (const auto& [starting_index, result] : {std::pair(2, 0), {3, 18}, {-1, 18}}) {
    CAPTURE(starting_index);
    Run("XamUserCreateAchievementEnumerator", 0, 0, 0, 0, u32(starting_index), 4, size, handle);
    CHECK(Run("XamEnumerate", *handle, 0, buffer, 1000, count, 0) == u32(result));
    // When the start lies outside the list, the count is zero and the buffer keeps id 3 from the
    // last successful call.
    CHECK((*count == (result == 0) && words[0] == 3));
  }
}

}  // namespace
