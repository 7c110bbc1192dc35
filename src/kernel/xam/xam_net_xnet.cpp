/*
 * Answers a title's secure-network calls with fixed values, since no such network exists here. The
 * start-up parameters are the one piece of state: start-up stores them and the option query copies
 * them back. Name and service-quality lookups share a template that allocates a blank record on
 * the guest heap, stores its address and signals the title's event before returning. The title
 * must hand that record back through the matching release call, which frees it.
 */
#include <qel/logging.h>
#include <qel/platform/socket.h>
#include <qel/ppc/export.h>
#include <qel/status.h>

#include <algorithm>

#include "kernel/guest_access.h"
#include "kernel/xam/guest_text.h"
#include "kernel/xboxkrnl/calls.h"

// The console's secure network layer. It is not emulated: addresses are placeholders, and lookups
// finish at once without finding anything.

namespace qel::kernel::xam {
namespace {

struct XNetStartupParams {
  u8 cfgSizeOfStruct;
  u8 configuration[12];
};

// A guest layout: 4 + 4 + 2 + 6 + 20 = 36 bytes, with the port at the even offset 8, so no padding
// arises.
struct XNADDR {
  u8 address[4];
  u8 online_address[4];
  be_u16 online_port;
  u8 ethernet_address[6];
  u8 online_id[20];
};
static_assert(sizeof(XNADDR) == 36);

// Assigning {} to a record applies the initializer below, so a fresh result already says that the
// lookup is over and failed, with no addresses.
struct XNDNS {
  be_u32 status = 1;  // not 0: the name was not resolved
  be_u32 address_count;
  be_u32 addresses[8];
};
static_assert(sizeof(XNDNS) == 40);

struct XNQOS {
  be_u32 unused[8];
};

constexpr u32 kXNetFailure = 1;

// Zero until the title passes parameters at start-up. Clean-up does not reset it.
XNetStartupParams startup_params;

// Hands the title an empty result, which it frees with ReleaseLookup.
template <typename Result>
X_RESULT FinishLookup(u32 event_handle, MappedPtr<be_u32> result_out) {
  // A title may pass no result pointer. The event is still signalled and the call succeeds, but
  // there is then nothing to release.
  if (result_out) {
    const u32 address = GuestMemory().SystemHeapAlloc(sizeof(Result));
    *result_out = address;
    // The address is stored before this test, so the title finds 0 there when memory runs out. The
    // event stays unsignalled in that case, and the error is returned directly.
    if (!address) return error::kNotEnoughMemory;
    *FromGuest<Result>(address) = {};
  }
  // This must come after the record is filled in, because a thread waiting on the event may read
  // the record as soon as it wakes.
  if (event_handle) xboxkrnl::plNtSetEvent(event_handle, nullptr);
  return error::kSuccess;
}

// Serves as the release call for both kinds of lookup. It needs no type, since the heap frees by
// address alone.
X_STATUS ReleaseLookup(u32, u32 address) {
  if (!address) return status::kInvalidParameter;
  GuestMemory().SystemHeapFree(address);
  return status::kSuccess;
}

}  // namespace

X_RESULT NetDll_XNetStartup_entry(u32, const XNetStartupParams* params) {
  if (params) startup_params = *params;
  return error::kSuccess;
}
QEL_EXPORT(NetDll_XNetStartup)

X_RESULT NetDll_XNetCleanup_entry() { return error::kSuccess; }
QEL_EXPORT(NetDll_XNetCleanup)

X_RESULT NetDll_XNetGetOpt_entry(u32, u32 option, XNetStartupParams* value, be_u32* value_size) {
  constexpr u32 kStartupParamsOption = 1;
  if (option != kStartupParamsOption) {
    QEL_LOG_ERROR(log::krnl, "NetDll_XNetGetOpt: option {} unimplemented", option);
    return net::kErrorInvalidArgument;
  }
  if (!value_size) return net::kErrorBadAddress;
  // The size is checked before the buffer, so a title can ask for it with a null buffer: a size of
  // 0 is replaced by 13, one byte for the first field and 12 for the rest.
  if (*value_size < sizeof(startup_params)) {
    *value_size = sizeof(startup_params);
    return net::kErrorMessageTooLong;
  }
  if (!value) return net::kErrorBadAddress;
  *value = startup_params;
  return error::kSuccess;
}
QEL_EXPORT(NetDll_XNetGetOpt)

X_RESULT NetDll_XNetRandom_entry(u32, u8* buffer, u32 length) {
  if (buffer) std::fill_n(buffer, length, 0xBB);
  return error::kSuccess;
}
QEL_EXPORT(NetDll_XNetRandom)

u32 NetDll_XNetGetTitleXnAddr_entry(u32, XNADDR* address) {
  // The title is told that it has a static address, namely loopback. Members not named in the
  // initializer, such as the online address and port, become zero.
  constexpr u32 kStaticAddress = 4;
  if (address) {
    *address = {.address = {127, 0, 0, 1},
                .ethernet_address = {0xCC, 0xCC, 0xCC, 0xCC, 0xCC, 0xCC}};
  }
  return kStaticAddress;
}
QEL_EXPORT(NetDll_XNetGetTitleXnAddr)

u32 NetDll_XNetGetDebugXnAddr_entry(u32, MappedPtr<XNADDR> address) {
  constexpr u32 kNoAddress = 1;
  address.Zero();
  return kNoAddress;
}
QEL_EXPORT(NetDll_XNetGetDebugXnAddr)

u32 NetDll_XNetXnAddrToMachineId_entry() { return kXNetFailure; }
QEL_EXPORT(NetDll_XNetXnAddrToMachineId)

u32 NetDll_XNetXnAddrToInAddr_entry() { return kXNetFailure; }
QEL_EXPORT(NetDll_XNetXnAddrToInAddr)

u32 NetDll_XNetInAddrToXnAddr_entry() { return kXNetFailure; }
QEL_EXPORT(NetDll_XNetInAddrToXnAddr)

void NetDll_XNetInAddrToString_entry(u32, u32 address, char* buffer, u32 capacity) {
  // An IPv4 octet ends at 255, so this text cannot be mistaken for a real address. The address
  // passed in is not looked at.
  WriteText(buffer, capacity, "666.666.666.666");
}
QEL_EXPORT(NetDll_XNetInAddrToString)

u32 NetDll_XNetSetSystemLinkPort_entry() { return kXNetFailure; }
QEL_EXPORT(NetDll_XNetSetSystemLinkPort)

// No cable is plugged in.
u32 NetDll_XNetGetEthernetLinkStatus_entry() { return 0; }
QEL_EXPORT(NetDll_XNetGetEthernetLinkStatus)

X_RESULT NetDll_XNetDnsLookup_entry(u32, u32 host_name, u32 event_handle,
                                    MappedPtr<be_u32> result_out) {
  return FinishLookup<XNDNS>(event_handle, result_out);
}
QEL_EXPORT(NetDll_XNetDnsLookup)

constexpr auto& NetDll_XNetDnsRelease_entry = ReleaseLookup;
QEL_EXPORT(NetDll_XNetDnsRelease)

X_RESULT NetDll_XNetQosServiceLookup_entry(u32, u32 flags, u32 event_handle,
                                           MappedPtr<be_u32> result_out) {
  return FinishLookup<XNQOS>(event_handle, result_out);
}
QEL_EXPORT(NetDll_XNetQosServiceLookup)

constexpr auto& NetDll_XNetQosRelease_entry = ReleaseLookup;
QEL_EXPORT(NetDll_XNetQosRelease)

X_RESULT NetDll_XNetQosListen_entry() { return error::kFunctionFailed; }
QEL_EXPORT(NetDll_XNetQosListen)

}  // namespace qel::kernel::xam
