/*
 * Gives the guest a host socket, converting addresses, lengths and results on the way. Initialize
 * or Accept supplies the host socket, and the other calls pass their work on to it. Close only
 * disconnects it; the descriptor is freed by the destructor, so its number cannot be reused while
 * some thread still works with this object.
 */
#include <qel/platform/socket.h>
#include <qel/status.h>
#include <qel/system/xsocket.h>

#include <algorithm>
#include <cerrno>

namespace qel::system {
namespace {

X_STATUS ToStatus(int result) { return result < 0 ? status::kUnsuccessful : status::kSuccess; }

// The guest's length can exceed the record.
template <typename Address>
u32 LengthOf(const Address& address, u32 length) {
  // A negative length that a caller casts to u32 becomes a huge number and is cut in the same way:
  // -1 turns into 0xFFFFFFFF and then into the size of the record.
  return std::min<u32>(length, sizeof(address));
}

}  // namespace

N_XSOCKADDR::N_XSOCKADDR(const XSOCKADDR& guest) : family(guest.family) {
  std::ranges::copy(guest.data, data);
}

N_XSOCKADDR_IN::N_XSOCKADDR_IN(const XSOCKADDR_IN& guest) : family(guest.family) {
  // Port and address are copied byte for byte in network order, so Bind has to swap the port to
  // get a number.
  std::ranges::copy(guest.port, port);
  std::ranges::copy(guest.address, address);
}

XSocket::XSocket(KernelState* kernel_state) : XObject(kernel_state, kObjectType) {}

XSocket::~XSocket() {
  if (socket_ >= 0) net::socket_close(socket_);
}

X_STATUS XSocket::Initialize(u32 address_family, u32 socket_type, u32 protocol) {
  constexpr u32 kSecureDatagrams = 254;
  constexpr u32 kUdp = 17;
  address_family_ = address_family;
  socket_type_ = socket_type;
  protocol_ = protocol;
  // The host does not know the guest's protocol 254, so it opens a UDP socket instead. The member
  // protocol_ keeps 254.
  socket_ =
      net::socket_open(address_family, socket_type, protocol == kSecureDatagrams ? kUdp : protocol);
  return socket_ < 0 ? status::kUnsuccessful : status::kSuccess;
}

X_STATUS XSocket::Close() {
  // The exchange lets only the first call disconnect. The flag is set before that, so a receive
  // which the disconnection wakes already sees it.
  if (socket_ < 0 || closed_.exchange(true)) return status::kSuccess;
  return ToStatus(net::socket_disconnect(socket_));
}

X_STATUS XSocket::SetOption(u32 level, u32 option, const void* value, u32 length) {
  constexpr u32 kSocketLevel = 0xFFFF;
  constexpr u32 kBroadcast = 0x20;
  // These two options do not reach the host. Either of them clears secure_, whatever the value
  // passed with it.
  if (level == kSocketLevel && (option == 0x5801 || option == 0x5802)) {
    secure_ = false;
    return status::kSuccess;
  }
  if (net::socket_set_option(socket_, level, option, {static_cast<const u8*>(value), length}) < 0) {
    return status::kUnsuccessful;
  }
  if (level == kSocketLevel && option == kBroadcast) broadcast_ = true;
  return status::kSuccess;
}

X_STATUS XSocket::IOControl(u32 command, u8* argument) {
  u32 value = memory::load_and_swap<u32>(argument);
  const int result = net::socket_ioctl(socket_, command, reinterpret_cast<u8*>(&value));
  // The argument is in the guest's byte order, so the result is swapped back. After an error the
  // guest's value stays untouched.
  if (result >= 0) memory::store_and_swap<u32>(argument, value);
  return ToStatus(result);
}

X_STATUS XSocket::Bind(const N_XSOCKADDR_IN* address, i32 length) {
  if (net::socket_bind(socket_, address, LengthOf(*address, u32(length))) < 0) {
    return status::kUnsuccessful;
  }
  bound_port_ = memory::load_and_swap<u16>(address->port);
  return status::kSuccess;
}

X_STATUS XSocket::Connect(const N_XSOCKADDR* address, i32 length) {
  const int result = net::socket_connect(socket_, address, LengthOf(*address, u32(length)));
  // A socket that does not block reports a connection under way as an error. The caller still gets
  // the failure, and the flag tells this case from a real one.
  connecting_ = result < 0 && net::socket_last_error() == net::kErrorWouldBlock;
  return ToStatus(result);
}

X_STATUS XSocket::Listen(i32 backlog) { return ToStatus(net::socket_listen(socket_, backlog)); }

// The address is cleared beforehand, so a failure leaves it zeroed with a length of 0.
object_ref<XSocket> XSocket::Accept(N_XSOCKADDR* address, i32* length) {
  *address = {};
  u32 address_length = sizeof(*address);
  const i64 accepted = net::socket_accept(socket_, address, &address_length);
  *length = accepted < 0 ? 0 : i32(address_length);
  if (accepted < 0) return nullptr;
  auto socket = make_object<XSocket>(kernel_state());
  socket->socket_ = accepted;
  socket->address_family_ = address_family_;
  socket->socket_type_ = socket_type_;
  socket->protocol_ = protocol_;
  return socket;
}

i32 XSocket::Shutdown(i32 how) { return net::socket_shutdown(socket_, how); }

i32 XSocket::Recv(u8* buffer, u32 length, u32 flags) {
  return RecvFrom(buffer, length, flags, nullptr, nullptr);
}

i32 XSocket::Send(const u8* data, u32 length, u32 flags) {
  return SendTo(data, length, flags, nullptr, 0);
}

i32 XSocket::RecvFrom(u8* buffer, u32 length, u32 flags, N_XSOCKADDR_IN* from, u32* from_length) {
  // The sender is received into a local record, so callers may pass null for the address, the
  // length or both, as Recv does.
  N_XSOCKADDR_IN sender;
  u32 sender_length = sizeof(sender);
  i64 count = net::socket_receive(socket_, {buffer, length}, flags, &sender, &sender_length);
  // Closing the socket ends a wait as if the peer had hung up. The guest expects the error that
  // later calls return.
  if (count == 0 && closed_) {
    errno = ENOTSOCK;
    count = -1;
  }
  // A datagram too long for the buffer has still arrived. Its sender is passed on, although the
  // count returned is negative.
  if (count < 0 && net::socket_last_error() != net::kErrorMessageTooLong) return -1;
  MarkConnected();
  if (from) *from = sender;
  if (from_length) *from_length = sender_length;
  return i32(count);
}

i32 XSocket::SendTo(const u8* data, u32 length, u32 flags, const N_XSOCKADDR_IN* to,
                    u32 to_length) {
  const i64 count =
      net::socket_send(socket_, {data, length}, flags, to, to ? LengthOf(*to, to_length) : 0);
  if (count >= 0) MarkConnected();
  return i32(count);
}

}  // namespace qel::system
