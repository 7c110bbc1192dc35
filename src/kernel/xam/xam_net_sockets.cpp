/*
 * Serves the guest's socket calls by finding the XSocket behind a handle, converting addresses
 * between guest and host records, and reporting results the guest's way. Most exports run inside
 * WithSocket and finish through FromHostResult or FromStatus, depending on where the error comes
 * from. The select call instead gathers its sockets in SelectSets, waits on them together and
 * rewrites the guest's sets. Connect and select are linked: connect reports "would block" while a
 * connection is under way, and select marks the socket connected once it is writable.
 */
#include <qel/chrono/clock.h>
#include <qel/platform/socket.h>
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/xsocket.h>
#include <qel/system/xthread.h>
#include <qel/thread/thread.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <optional>
#include <span>
#include <vector>

#include "kernel/guest_access.h"
#include "kernel/xboxkrnl/calls.h"

// The guest's sockets. A socket is a kernel handle. The first argument of most exports names the
// kind of caller and is ignored. A failure returns -1 and sets the thread's last error.

namespace qel::kernel::xam {
namespace {

using system::N_XSOCKADDR;
using system::N_XSOCKADDR_IN;
using system::object_ref;
using system::XSOCKADDR;
using system::XSOCKADDR_IN;
using system::XSocket;

constexpr i32 kSocketError = -1;

// Read straight from guest memory. The address is a guest address and needs FromGuest before use.
struct XWSABUF {
  be_u32 length;
  be_u32 address;
};

// The fields are signed, so ToDeadline can recognise negative values and raise them to 0.
struct X_TIMEVAL {
  endian_store<i32> seconds;
  endian_store<i32> microseconds;
};

struct x_fd_set {
  std::span<const be_u32> handles() const {
    // The count comes from the guest, so it is capped at the array: a count of 100 yields 64
    // handles.
    return {entries, std::min<std::size_t>(count, std::size(entries))};
  }

  be_u32 count;
  be_u32 entries[64];
};
// The record lies over guest memory: 4 bytes of count and 64 handles of 4 bytes make 260.
static_assert(sizeof(x_fd_set) == 260);

i32 Fail(u32 error) {
  system::XThread::SetLastError(error);
  return kSocketError;
}

// For calls that report the host's own error.
i32 FromHostResult(i32 result) { return result < 0 ? Fail(net::socket_last_error()) : result; }

// For calls that report only that they failed.
i32 FromStatus(X_STATUS result) {
  return status::Failed(result) ? Fail(xboxkrnl::plRtlNtStatusToDosError(result)) : 0;
}

// The reference is held until the operation returns, so the object outlives a close of the same
// handle by another thread. An unknown handle never reaches the operation.
template <typename Operation>
i32 WithSocket(u32 handle, Operation operation) {
  const object_ref<XSocket> socket = LookupObject<XSocket>(handle);
  return socket ? operation(*socket) : Fail(net::kErrorNotASocket);
}

// A connected socket needs no destination.
i32 SendTo(XSocket& socket, std::span<const u8> data, u32 flags, const XSOCKADDR_IN* to,
           u32 to_length) {
  // The converted copy is a local that has to live through the call. Without a destination a null
  // pointer is sent, not the empty copy.
  const N_XSOCKADDR_IN destination = to ? N_XSOCKADDR_IN(*to) : N_XSOCKADDR_IN();
  return FromHostResult(socket.SendTo(data.data(), static_cast<u32>(data.size()), flags,
                                      to ? &destination : nullptr, to_length));
}

// The three sets of one call to select.
class SelectSets {
 public:
  // A set ends at its first entry that is not a socket.
  void Load(x_fd_set* set, net::SocketEvent event) {
    if (!set) return;
    // Recorded before its handles are examined, so a set that contributes no sockets is still
    // emptied when the wait succeeds.
    sets_.push_back(set);
    for (const u32 handle : set->handles()) {
      object_ref<XSocket> socket = LookupObject<XSocket>(handle);
      if (!socket) break;
      // A handle listed twice in one set is watched and counted once. In two different sets it
      // gets a watch for each.
      const auto is_duplicate = [&](const Member& member) {
        return member.set == set && member.handle == handle;
      };
      if (std::ranges::any_of(members_, is_duplicate)) continue;
      // Both vectors grow together, because StoreReadySockets pairs them by index. The watch is
      // built first, while the socket reference has not yet been moved into the member.
      watches_.push_back({socket->native_handle(), event, socket->is_connecting()});
      members_.push_back({set, handle, std::move(socket)});
    }
  }

  // Returns nothing if a signal interrupted the wait.
  std::optional<i32> Wait(std::optional<std::chrono::steady_clock::time_point> deadline) {
    // With no sockets at all the call fails at once instead of sleeping until the deadline, and
    // the sets stay as they were.
    if (members_.empty()) return Fail(net::kErrorInvalidArgument);
    const int ready_count = net::socket_wait(watches_, deadline);
    // A timeout gives 0 and also stores, which empties the sets. An interruption must leave them
    // untouched, since the next attempt loads them again.
    if (ready_count >= 0) {
      StoreReadySockets();
    } else if (net::socket_last_error() == net::kErrorInterrupted) {
      return std::nullopt;
    }
    return FromHostResult(ready_count);
  }

 private:
  struct Member {
    x_fd_set* set;
    u32 handle;
    object_ref<XSocket> socket;
  };

  void StoreReadySockets() {
    // All counts are cleared before any handle is written. The entries can then be overwritten
    // from the front, because the members hold their own copies of the handles.
    for (x_fd_set* set : sets_) set->count = 0;
    for (std::size_t i = 0; i < members_.size(); ++i) {
      if (!watches_[i].is_ready) continue;
      const auto& [set, handle, socket] = members_[i];
      // The guest may have passed one set in several roles.
      if (set->count < std::size(set->entries)) set->entries[set->count++] = handle;
      // Becoming writable is how a pending connection shows that it is complete.
      if (watches_[i].event == net::SocketEvent::kWritable) socket->MarkConnected();
    }
  }

  std::vector<x_fd_set*> sets_;
  std::vector<Member> members_;
  std::vector<net::SocketWatch> watches_;  // one for each member
};

std::optional<std::chrono::steady_clock::time_point> ToDeadline(const X_TIMEVAL* timeout) {
  // A null timeout means no deadline, so the wait can last indefinitely. A timeout of zero gives a
  // deadline of now, which makes the call a poll.
  if (!timeout) return std::nullopt;
  i32 seconds = std::max(timeout->seconds.get(), 0);
  i32 microseconds = std::max(timeout->microseconds.get(), 0);
  // Guest time may run at another rate than the host's, so the duration is scaled before it is
  // added to the host's clock.
  chrono::Clock::ScaleGuestDurationTimeval(&seconds, &microseconds);
  return std::chrono::steady_clock::now() + std::chrono::seconds(static_cast<u32>(seconds)) +
         std::chrono::microseconds(static_cast<u32>(microseconds));
}

}  // namespace

i32 NetDll_socket_entry(u32, u32 family, u32 type, u32 protocol) {
  const auto socket = system::make_object<XSocket>(system::kernel_state());
  const X_STATUS result = socket->Initialize(family, type, protocol);
  if (!status::Failed(result)) return static_cast<i32>(socket->handle());
  // Dropping the local reference would not remove the handle, so a failed socket has to release it
  // explicitly.
  socket->ReleaseHandle();
  return FromStatus(result);
}
QEL_EXPORT(NetDll_socket)

i32 NetDll_closesocket_entry(u32, u32 handle) {
  return WithSocket(handle, [&](XSocket& socket) {
    // Closes the socket before its handle goes. The reference held by WithSocket keeps the object
    // valid until this returns.
    socket.Close();
    system::kernel_state()->object_table()->ReleaseHandle(handle);
    return 0;
  });
}
QEL_EXPORT(NetDll_closesocket)

i32 NetDll_shutdown_entry(u32, u32 handle, i32 how) {
  return WithSocket(handle, [&](XSocket& socket) { return FromHostResult(socket.Shutdown(how)); });
}
QEL_EXPORT(NetDll_shutdown)

// A refused option leaves the last error alone.
i32 NetDll_setsockopt_entry(u32, u32 handle, u32 level, u32 option, const u8* value, u32 length) {
  return WithSocket(handle, [&](XSocket& socket) {
    // A null value is passed on with length 0, whatever length the guest gave.
    const X_STATUS result = socket.SetOption(level, option, value, value ? length : 0);
    return status::Failed(result) ? kSocketError : 0;
  });
}
QEL_EXPORT(NetDll_setsockopt)

i32 NetDll_ioctlsocket_entry(u32, u32 handle, u32 command, u8* argument) {
  return WithSocket(handle, [&](XSocket& socket) {
    return argument ? FromStatus(socket.IOControl(command, argument)) : Fail(net::kErrorBadAddress);
  });
}
QEL_EXPORT(NetDll_ioctlsocket)

i32 NetDll_bind_entry(u32, u32 handle, const XSOCKADDR_IN* name, i32 name_length) {
  return WithSocket(handle, [&](XSocket& socket) {
    // The handle has been looked up by now, so a bad handle is reported ahead of a null address.
    if (!name) return Fail(net::kErrorBadAddress);
    const N_XSOCKADDR_IN address(*name);
    return FromStatus(socket.Bind(&address, name_length));
  });
}
QEL_EXPORT(NetDll_bind)

i32 NetDll_connect_entry(u32, u32 handle, const XSOCKADDR* name, i32 name_length) {
  return WithSocket(handle, [&](XSocket& socket) {
    if (!name) return Fail(net::kErrorBadAddress);
    const N_XSOCKADDR address(*name);
    const X_STATUS result = socket.Connect(&address, name_length);
    // The pending state is checked before the status, so a connection under way reports "would
    // block" whatever Connect returned.
    return socket.is_connecting() ? Fail(net::kErrorWouldBlock) : FromStatus(result);
  });
}
QEL_EXPORT(NetDll_connect)

i32 NetDll_listen_entry(u32, u32 handle, i32 backlog) {
  return WithSocket(handle, [&](XSocket& socket) { return FromStatus(socket.Listen(backlog)); });
}
QEL_EXPORT(NetDll_listen)

i32 NetDll_accept_entry(u32, u32 handle, u8* address_out, be_u32* address_length) {
  if (!address_out) return Fail(net::kErrorBadAddress);
  return WithSocket(handle, [&](XSocket& socket) {
    N_XSOCKADDR peer;
    i32 peer_length = 0;
    const object_ref<XSocket> accepted = socket.Accept(&peer, &peer_length);
    // The constant serves only as a negative value that makes FromHostResult fetch the host's
    // error. Another host call in between could replace that error.
    if (!accepted) return FromHostResult(kSocketError);
    XSOCKADDR address = {.family = peer.family};
    std::ranges::copy(peer.data, address.data);
    // Without a length the full record is assumed to fit. A capacity of 8 receives only the first
    // 8 bytes, while the length stored afterwards is the one Accept reported.
    const u32 capacity = address_length ? address_length->get() : sizeof(address);
    std::memcpy(address_out, &address, std::min<u32>(capacity, sizeof(address)));
    StoreResult(address_length, static_cast<u32>(peer_length));
    return static_cast<i32>(accepted->handle());
  });
}
QEL_EXPORT(NetDll_accept)

// Leaves only the ready sockets in each set, and returns how many those are in all.
i32 NetDll_select_entry(u32, u32 ignored_count, x_fd_set* read_set, x_fd_set* write_set,
                        x_fd_set* error_set, const X_TIMEVAL* timeout) {
  // The deadline is computed once, when the lambda is created, so retries do not extend it: a
  // 2-second wait interrupted after 1.5 has about 0.5 left. Each call builds new sets and drops
  // their references on return.
  const auto wait = [=, deadline = ToDeadline(timeout)] {
    SelectSets sets;
    sets.Load(read_set, net::SocketEvent::kReadable);
    sets.Load(write_set, net::SocketEvent::kWritable);
    sets.Load(error_set, net::SocketEvent::kException);
    return sets.Wait(deadline);
  };
  while (true) {
    if (const std::optional<i32> result = wait()) return *result;
    // The signal was a request to suspend or end this thread. A sleep honours either, and the
    // references to the sockets are gone by now.
    thread::Sleep(std::chrono::milliseconds(1));
  }
}
QEL_EXPORT(NetDll_select)

bool NetDll___WSAFDIsSet_entry(u32 handle, const x_fd_set* set) {
  // Only counted entries are searched, so handles left behind the new count after a select are not
  // found.
  return set && std::ranges::count(set->handles(), handle, &be_u32::get) != 0;
}
QEL_EXPORT(NetDll___WSAFDIsSet)

i32 NetDll_recvfrom_entry(u32, u32 handle, u8* buffer, u32 length, u32 flags, XSOCKADDR_IN* from,
                          be_u32* from_length) {
  return WithSocket(handle, [&](XSocket& socket) {
    // A null buffer is accepted for a length of 0.
    if (!buffer && length != 0) return Fail(net::kErrorBadAddress);
    N_XSOCKADDR_IN sender = from ? N_XSOCKADDR_IN(*from) : N_XSOCKADDR_IN();
    u32 sender_length = from_length ? from_length->get() : 0;
    const i32 result =
        FromHostResult(socket.RecvFrom(buffer, length, flags, &sender, &sender_length));
    // Runs after a failure too; the sender then starts from what the guest passed in. The port and
    // address are copied as bytes, which keeps their network order.
    if (from) {
      *from = {.family = sender.family};
      std::ranges::copy(sender.port, from->port);
      std::ranges::copy(sender.address, from->address);
    }
    StoreResult(from_length, sender_length);
    return result;
  });
}
QEL_EXPORT(NetDll_recvfrom)

i32 NetDll_recv_entry(u32 caller, u32 handle, u8* buffer, u32 length, u32 flags) {
  return NetDll_recvfrom_entry(caller, handle, buffer, length, flags, nullptr, nullptr);
}
QEL_EXPORT(NetDll_recv)

i32 NetDll_sendto_entry(u32, u32 handle, const u8* data, u32 length, u32 flags,
                        const XSOCKADDR_IN* to, u32 to_length) {
  return WithSocket(handle, [&](XSocket& socket) {
    if (!data && length != 0) return Fail(net::kErrorBadAddress);
    return SendTo(socket, {data, length}, flags, to, to_length);
  });
}
QEL_EXPORT(NetDll_sendto)

i32 NetDll_send_entry(u32 caller, u32 handle, const u8* data, u32 length, u32 flags) {
  return NetDll_sendto_entry(caller, handle, data, length, flags, nullptr, 0);
}
QEL_EXPORT(NetDll_send)

// Sends at once; the overlapped record and the completion routine that follow are ignored.
i32 NetDll_WSASendTo_entry(u32, u32 handle, const XWSABUF* buffers, u32 buffer_count,
                           u32 bytes_sent_ptr, u32 flags, const XSOCKADDR_IN* to, u32 to_length) {
  return WithSocket(handle, [&](XSocket& socket) {
    if (!buffers && buffer_count != 0) return Fail(net::kErrorBadAddress);
    // The pieces are joined so that they leave in one send and a datagram stays whole: buffers of
    // 4, 0 and 8 bytes go out as 12.
    std::vector<u8> data;
    for (const XWSABUF& buffer : std::span(buffers, buffer_count)) {
      const u8* const bytes = FromGuest<u8>(buffer.address);
      // An empty buffer may have a null address, and it adds nothing to the data.
      if (!bytes && buffer.length != 0) return Fail(net::kErrorBadAddress);
      data.insert(data.end(), bytes, bytes + buffer.length);
    }
    // Success is 0 here, not the byte count that sendto returns. On failure SendTo has already set
    // the last error.
    return SendTo(socket, data, flags, to, to_length) < 0 ? kSocketError : 0;
  });
}
QEL_EXPORT(NetDll_WSASendTo)

// Overlapped receiving is not supported.
i32 NetDll_WSARecvFrom_entry() { return kSocketError; }
QEL_EXPORT(NetDll_WSARecvFrom)

u32 NetDll_inet_addr_entry(const char* text) {
  constexpr u32 kNoAddress = 0xFFFFFFFF;
  if (!text) return kNoAddress;
  return *text ? net::parse_ipv4_address(text).value_or(kNoAddress) : 0;
}
QEL_EXPORT(NetDll_inet_addr)

}  // namespace qel::kernel::xam
