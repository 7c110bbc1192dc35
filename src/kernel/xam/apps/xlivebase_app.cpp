/*
 * Answers the messages sent to XLiveBaseApp from a fixed table. DispatchMessageSync finds the
 * entry by message number, logs it, stores a 1 in the guest buffer if the entry asks for that, and
 * returns the entry's result. Unknown numbers are logged as errors and fail.
 */
#include "kernel/xam/apps/xlivebase_app.h"

#include <qel/logging.h>

#include <algorithm>

#include "kernel/xam/apps/message_record.h"

namespace qel::kernel::xam::apps {
namespace {

constexpr X_HRESULT kNotLoggedOn = 0x80151802;

struct Query {
  u32 message;
  const char* log_format;  // takes the buffer's address and length
  X_HRESULT result;
  // Whether word 0 of the buffer receives 1 as the answer.
  bool stores_one = false;
};

constexpr Query kQueries[] = {
    {0x58004, "XLiveBaseGetLogonId({:08X})", hresult::kSuccess, true},
    {0x58006, "XLiveBaseGetNatType({:08X})", hresult::kSuccess, true},
    {0x58007, "CXLiveLogon::GetServiceInfo({:08X}, {:08X})", kNotLoggedOn},
    {0x58020, "CXLiveFriends::Enumerate({:08X}, {:08X}) unimplemented", kUnspecifiedFailure},
    {0x58023, "CXLiveMessaging::XMessageGameInviteGetAcceptedInfo({:08X}, {:08X}) unimplemented",
     kUnspecifiedFailure},
    {0x58037, "XPresenceInitialize({:08X}, {:08X})", hresult::kSuccess},
    {0x58046, "XLiveBaseUnk58046({:08X}, {:08X}) unimplemented", hresult::kSuccess},
};

}  // namespace

X_HRESULT XLiveBaseApp::DispatchMessageSync(u32 message, u32 buffer_ptr, u32 buffer_length) {
  const Query* const query = std::ranges::find(kQueries, message, &Query::message);
  if (query == std::end(kQueries)) {
    return RejectUnknownMessage("XLIVEBASE", app_id(), message, buffer_ptr, buffer_length);
  }
  // The format comes from the table, so fmt can't check it at compile time. Formats with one
  // placeholder print the address, and fmt ignores the surplus length.
  QEL_LOG_DEBUG(log::krnl, fmt::runtime(query->log_format), buffer_ptr, buffer_length);
  if (query->stores_one) MessageRecord(buffer_ptr).set_word(0, 1);
  return query->result;
}

}  // namespace qel::kernel::xam::apps
