/*
 * Handles the messages sent to XgiApp. Writing achievements, joining a session and reading a
 * context have code of their own; DispatchMessageSync looks up the rest in kLoggedMessages, where
 * each entry tells Describe which fields of the guest record to print and which result to return.
 * Of all these, only WriteAchievements changes kernel state. A number found in neither place is
 * logged as an error and fails.
 */
#include "kernel/xam/apps/xgi_app.h"

#include <fmt/args.h>
#include <fmt/format.h>
#include <qel/logging.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <string>

#include "kernel/xam/apps/message_record.h"

namespace qel::kernel::xam::apps {
namespace {

// Consecutive fields of one size in a message's record.
struct FieldRun {
  // In bytes from the start of the record, like size. The size must be 2, 4 or 8, because Describe
  // reads anything other than 2 or 4 as 8 bytes.
  u32 offset;
  u32 size;
  u32 count;
};

// Both ends are included: Words(4, 7) gives offset 16, size 4, count 4, which covers bytes 16 to
// 31.
constexpr FieldRun Words(u32 first, u32 last) { return {first * 4, 4, last - first + 1}; }
constexpr FieldRun Word(u32 index) { return Words(index, index); }
constexpr FieldRun U16At(u32 offset) { return {offset, 2, 1}; }
constexpr FieldRun U64At(u32 offset) { return {offset, 8, 1}; }

// A message that would need the online service, and is only logged.
struct LoggedMessage {
  u32 message;
  // Needs no more placeholders than the fields supply values, or fmt throws when the message
  // arrives. The compiler does not check this, as the string is only parsed at run time.
  const char* log_format;
  // In the order of the placeholders. Unused entries are zero, so their count of 0 makes Describe
  // pass over them. 0xB0065 uses all eight.
  FieldRun fields[8];
  X_HRESULT result = hresult::kSuccess;
};

constexpr LoggedMessage kLoggedMessages[] = {
    {0xB0006, "XGIUserSetContextEx({:08X}, {:08X}, {:08X})", {Word(0), Word(4), Word(5)}},
    {0xB0007,
     "XGIUserSetPropertyEx({:08X}, {:08X}, {}, {:08X})",
     {Word(0), Word(4), Word(5), Word(6)}},
    {0xB0010,
     "XGISessionCreateImpl({:08X}, {:08X}, {}, {}, {:08X}, {:08X}, {:08X})",
     {Words(0, 6)}},
    {0xB0011, "XGISessionDelete({:08X}, {:08X}, {:016X})", {Word(0), Word(1), U64At(8)}},
    {0xB0014, "XSessionStart({:08X}, {:08X}, {:016X})", {Word(0), Word(1), U64At(8)}},
    {0xB0015, "XSessionEnd({:08X}, {:08X}, {:016X})", {Word(0), Word(1), U64At(8)}},
    {0xB0016,
     "XSessionSearch({}, {}, {}, {}, {}, {:08X}, {:08X}, {}, {:08X})",
     {Words(0, 2), U16At(12), U16At(14), Words(4, 7)}},
    {0xB0018, "XSessionModify({:08X}, {:08X}, {:08X}, {:08X})", {Words(0, 2), U16At(12)}},
    {0xB0019, "XSessionGetInvitationData - unimplemented({}, {:08X})", {Word(0), Word(1)}},
    {0xB001A,
     "XSessionArbitrationRegister({:08X}, {:08X}, {:016X}, {:08X}, {:08X}, {:08X})",
     {Word(0), Word(1), U64At(8), Words(4, 6)}},
    {0xB001B, "XSessionSearchByID({}, {:08X}, {:08X}, {:08X}, {:08X}, {}, {}, {})", {Words(0, 7)}},
    {0xB001C,
     "XSessionSearchEx({}, {}, {}, {}, {}, {:08X}, {:08X}, {}, {:08X}, {})",
     {Words(0, 2), U16At(12), U16At(14), Words(4, 8)}},
    {0xB001D, "XSessionGetDetails({:08X}, {}, {:08X}, {}, {}, {})", {Words(0, 5)}},
    {0xB001E, "XSessionMigrateHost({:08X}, {:08X}, {}, {}, {}, {})", {Words(0, 5)}},
    {0xB001F, "XSessionModifySkill({:08X}, {}, {:08X}, {}, {}, {})", {Words(0, 5)}},
    {0xB0020, "XUserResetStatsView({:08X}, {})", {Word(0), Word(1)}},
    {0xB0021, "XUserReadStats({}, {}, {:08X}, {}, {:08X}, {}, {:08X})", {Words(0, 6)}},
    {0xB0025,
     "XSessionWriteStats({:08X}, {:016X}, {:08X}, {:08X})",
     {Word(0), U64At(4), Word(3), Word(4)}},
    {0xB0026,
     "XSessionFlushStats({:08X}, {:016X}, {:08X}, {:08X})",
     {Word(0), U64At(4), Word(3), Word(4)}},
    {0xB0036, "XInvalidateGamerTileCache, unimplemented", {}, kUnspecifiedFailure},
    {0xB003D, "XUserGetANID({:08X}, {:08X}, {:08X}, {:08X})", {Words(0, 3)}},
    {0xB0060,
     "XSessionSearchByIds({:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {}, {}, {})",
     {Words(0, 7)}},
    {0xB0065,
     "XSessionSearchWeighted({:08X}, {:08X}, {:08X}, {}, {}, {:08X}, {:08X}, {}, {}, {:08X}, "
     "{:08X}, {:08X}, {:08X}, {:08X}, {:08X})",
     {Words(0, 2), U16At(12), U16At(14), Word(4), Word(5), U16At(24), U16At(26), Words(7, 12)}},
    {0xB0071, "XGI 0x000B0071, unimplemented", {}},
};

// Expands the runs into single arguments and formats them. For 0xB0016, Words(0, 2) reads offsets
// 0, 4 and 8, the two U16At entries split word 3 into offsets 12 and 14, and Words(4, 7) reads 16
// to 28: nine values for nine placeholders.
std::string Describe(const LoggedMessage& message, const MessageRecord& record) {
  fmt::dynamic_format_arg_store<fmt::format_context> arguments;
  for (const FieldRun& run : message.fields) {
    for (u32 i = 0; i < run.count; ++i) {
      const u32 offset = run.offset + i * run.size;
      // Each width is extended to u64, which gives the branches one type and keeps hexadecimal
      // output unsigned.
      arguments.push_back(run.size == sizeof(u16)   ? u64{record.Load<u16>(offset)}
                          : run.size == sizeof(u32) ? u64{record.Load<u32>(offset)}
                                                    : record.Load<u64>(offset));
    }
  }
  return fmt::vformat(message.log_format, arguments);
}

X_HRESULT JoinSession(const MessageRecord& record) {
  QEL_LOG_DEBUG(log::krnl, "{}({:08X}, {}, {}, {:08X}, {:08X})",
                record.word(2) == 0 ? "XGISessionJoinLocal" : "XGISessionJoinRemote",
                record.word(0), record.word(1), record.word(2), record.word(3), record.word(4));
  return hresult::kSuccess;
}

// Contexts are not stored.
X_HRESULT GetUserContext(const MessageRecord& record) {
  // Word 4 is the address of a second record: its word 0 is logged, and its word 1 receives the
  // value, here 0.
  const MessageRecord context = record.Follow(4);
  QEL_LOG_DEBUG(log::krnl, "XGIUserGetContext({:08X}, {:08X}, {:08X}))", record.word(0),
                record.word(4), context.word(0));
  context.set_word(1, 0);
  return kUnspecifiedFailure;
}

// One element of the guest's array, 8 bytes and big-endian. Only the id is used, so the unlock
// does not depend on the user index.
struct XUSER_ACHIEVEMENT {
  be_u32 user_index;
  be_u32 id;
};

}  // namespace

X_HRESULT XgiApp::WriteAchievements(u32 buffer_ptr, u32 buffer_length) {
  constexpr u32 kMaxCount = 1000;
  const MessageRecord record(buffer_ptr);
  // A buffer too short to hold a field makes it 0, which leads to the harmless early return below.
  const u32 count = buffer_length >= 4 ? record.word(0) : 0;
  const u32 address = buffer_length >= 8 ? record.word(1) : 0;
  QEL_LOG_INFO(log::krnl, "XGIUserWriteAchievements called: buf_len={} raw[0]={:08X} raw[4]={:08X}",
               buffer_length, count, address);
  if (count == 0 || address == 0) {
    QEL_LOG_INFO(log::krnl, "XGIUserWriteAchievements: skipped (count={} ptr={:08X})", count,
                 address);
    return hresult::kSuccess;
  }
  // Also keeps the size computed next at 8000 bytes or less, so the multiplication cannot
  // overflow.
  if (count > kMaxCount) {
    QEL_LOG_WARN(log::krnl, "XGIUserWriteAchievements: count={} unreasonable, ignoring", count);
    return kUnspecifiedFailure;
  }
  // Three entries at 0x1000 end at 0x1017. A range that passes the top of the address space wraps
  // to a smaller number: two entries at 0xFFFFFFF8 give 7, which the first comparison rejects.
  const u32 last_byte = address + count * u32{sizeof(XUSER_ACHIEVEMENT)} - 1;
  if (last_byte < address || !memory_->LookupHeap(address) || !memory_->LookupHeap(last_byte)) {
    QEL_LOG_WARN(log::krnl, "XGIUserWriteAchievements: ptr {:08X} OOB", address);
    return kUnspecifiedFailure;
  }
  const auto* const entries = FromGuest<XUSER_ACHIEVEMENT>(address);
  for (u32 i = 0; i < count; ++i) {
    const u32 id = entries[i].id;
    QEL_LOG_INFO(log::krnl, "XGIUserWriteAchievements: id={} ({})", id, i);
    // Runs once per entry, so an id that the title repeats is passed on again.
    kernel_state_->UnlockAchievement(id);
  }
  return hresult::kSuccess;
}

X_HRESULT XgiApp::DispatchMessageSync(u32 message, u32 buffer_ptr, u32 buffer_length) {
  const MessageRecord record(buffer_ptr);
  switch (message) {
    case 0xB0008:
      return WriteAchievements(buffer_ptr, buffer_length);
    case 0xB0012:
      return JoinSession(record);
    case 0xB0041:
      return GetUserContext(record);
  }
  // A linear search by message number. The first match wins, so a second entry with the same
  // number would never be used.
  const auto* const logged = std::ranges::find(kLoggedMessages, message, &LoggedMessage::message);
  if (logged == std::end(kLoggedMessages)) {
    return RejectUnknownMessage("XGI", app_id(), message, buffer_ptr, buffer_length);
  }
  QEL_LOG_DEBUG(log::krnl, "{}", Describe(*logged, record));
  // Success unless the entry says otherwise, as 0xB0036 does.
  return logged->result;
}

}  // namespace qel::kernel::xam::apps
