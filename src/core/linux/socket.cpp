/*
 * Carries out the guest's socket calls with those of Linux, translating options, flags and error
 * codes on the way. A failing call returns -1 and leaves its reason in errno, which
 * socket_last_error turns into the guest's number, so it must be asked on the same thread before
 * another call changes errno. Some calls do more than translate, because the guest expects other
 * behaviour for reused ports, expired time-outs, datagrams that are too long and failed
 * connections. socket_wait builds on poll and filters its answers by what each watch asked for.
 */
#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <qel/memory/byte_order.h>
#include <qel/platform/socket.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <vector>

namespace qel::net {
namespace {

// How socket_set_option converts the guest's 32-bit value into what the host option takes.
enum class OptionValue { kNumber, kMilliseconds, kLinger };

struct SocketOption {
  u32 guest_level;
  u32 guest_option;
  int level;
  int option;
  OptionValue value;
};

// Level and option must both match. A pair that is not listed fails with EINVAL.
constexpr SocketOption kOptions[] = {
    {0xFFFF, 0x0004, SOL_SOCKET, SO_REUSEADDR, OptionValue::kNumber},
    {0xFFFF, 0x0008, SOL_SOCKET, SO_KEEPALIVE, OptionValue::kNumber},
    {0xFFFF, 0x0010, SOL_SOCKET, SO_DONTROUTE, OptionValue::kNumber},
    {0xFFFF, 0x0020, SOL_SOCKET, SO_BROADCAST, OptionValue::kNumber},
    {0xFFFF, 0x0080, SOL_SOCKET, SO_LINGER, OptionValue::kLinger},
    {0xFFFF, 0x1001, SOL_SOCKET, SO_SNDBUF, OptionValue::kNumber},
    {0xFFFF, 0x1002, SOL_SOCKET, SO_RCVBUF, OptionValue::kNumber},
    {0xFFFF, 0x1005, SOL_SOCKET, SO_SNDTIMEO, OptionValue::kMilliseconds},
    {0xFFFF, 0x1006, SOL_SOCKET, SO_RCVTIMEO, OptionValue::kMilliseconds},
    {0x0006, 0x0001, IPPROTO_TCP, TCP_NODELAY, OptionValue::kNumber},
};

// The first three flags have the same bits on both sides, but 0x8 has to be translated: 0xA
// becomes MSG_PEEK | MSG_WAITALL. Other bits are dropped.
int ToHostFlags(u32 flags) {
  constexpr u32 kSameNumbers = MSG_OOB | MSG_PEEK | MSG_DONTROUTE;
  constexpr u32 kWaitForAll = 0x8;
  return static_cast<int>(flags & kSameNumbers) | (flags & kWaitForAll ? MSG_WAITALL : 0);
}

struct SocketError {
  int host;
  u32 guest;
};

// Several host errors may share one guest number. EWOULDBLOCK needs no entry, as it equals EAGAIN
// on Linux.
constexpr SocketError kErrors[] = {
    {EINTR, kErrorInterrupted},
    {EACCES, 10013},
    {EPERM, 10013},
    {EFAULT, kErrorBadAddress},
    {EINVAL, kErrorInvalidArgument},
    {EMFILE, 10024},
    {ENFILE, 10024},
    {EAGAIN, kErrorWouldBlock},
    {EINPROGRESS, kErrorWouldBlock},
    {EALREADY, kErrorWouldBlock},
    {ENOTSOCK, kErrorNotASocket},
    {EBADF, kErrorNotASocket},
    {EDESTADDRREQ, 10039},
    {EMSGSIZE, kErrorMessageTooLong},
    {EOPNOTSUPP, 10045},
    {EAFNOSUPPORT, 10047},
    {EADDRINUSE, 10048},
    {EADDRNOTAVAIL, 10049},
    {ENETUNREACH, 10051},
    {ENETRESET, 10052},
    {ECONNABORTED, 10053},
    {EPIPE, 10053},
    {ECONNRESET, 10054},
    {ENOBUFS, 10055},
    {ENOMEM, 10055},
    {EISCONN, 10056},
    {ENOTCONN, 10057},
    {ESHUTDOWN, 10058},
    {ETIMEDOUT, 10060},
    {ECONNREFUSED, 10061},
    {EHOSTDOWN, 10064},
    {EHOSTUNREACH, 10065},
};

short ToPollEvents(SocketEvent event) {
  if (event == SocketEvent::kReadable) return POLLIN;
  return event == SocketEvent::kWritable ? POLLOUT : POLLPRI;
}

// A socket with a pending error is ready, because a call on it would not block.
bool IsReady(const SocketWatch& watch, short events) {
  // A failed connection counts as an exception and not as writable. If poll answers POLLOUT |
  // POLLERR | POLLHUP while connecting, a kWritable watch stays unready and a kException watch
  // becomes ready.
  const bool connect_failed = watch.is_connecting && (events & (POLLERR | POLLHUP));
  if (watch.event == SocketEvent::kException) return connect_failed || (events & POLLPRI);
  return !connect_failed && (events & (ToPollEvents(watch.event) | POLLERR));
}

timespec TimeUntil(std::chrono::steady_clock::time_point deadline) {
  using namespace std::chrono;
  // A deadline in the past gives zero, because ppoll rejects a negative time.
  const nanoseconds left = std::max(deadline - steady_clock::now(), nanoseconds(0));
  // 2.5 seconds become 2 and 500000000 nanoseconds.
  return {.tv_sec = floor<seconds>(left).count(), .tv_nsec = (left % seconds(1)).count()};
}

// poll reports errors and hang-ups unasked, and would do so again at once. This waits for the other
// sockets, but only briefly: another thread may yet connect or close the ones left out.
int WaitForOthers(std::vector<pollfd> polled,
                  std::optional<std::chrono::steady_clock::time_point> deadline) {
  // The list is a copy, so the caller still polls every socket on its next pass. If none is left,
  // the call below just sleeps.
  std::erase_if(polled, [](const pollfd& entry) { return entry.revents != 0; });
  const auto soon = std::chrono::steady_clock::now() + std::chrono::milliseconds(10);
  const timespec timeout = TimeUntil(std::min(soon, deadline.value_or(soon)));
  return ::ppoll(polled.data(), polled.size(), &timeout, nullptr);
}

// The guest expects to reuse a TCP port while its old connections are still in TIME_WAIT. Linux
// allows that if both the old listener and the new one have SO_REUSEADDR, and still refuses two
// listeners at once. Returns false for a datagram socket, which the option would let share a port.
bool AllowPortReuse(int descriptor) {
  // Stays 0 if the type cannot be read, and the function then returns false.
  int type = 0;
  socklen_t size = sizeof(type);
  ::getsockopt(descriptor, SOL_SOCKET, SO_TYPE, &type, &size);
  const int on = 1;
  return type == SOCK_STREAM &&
         ::setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on)) == 0;
}

bool IsNonBlocking(int descriptor) { return ::fcntl(descriptor, F_GETFL) & O_NONBLOCK; }

// Linux reports an expired SO_RCVTIMEO or SO_SNDTIMEO as "would block"; the guest expects a
// time-out.
i64 FailTransfer(int descriptor) {
  // ToHostFlags never passes on a flag for a single non-blocking call, so on a blocking socket
  // EAGAIN means that the time ran out.
  if (errno == EAGAIN && !IsNonBlocking(descriptor)) errno = ETIMEDOUT;
  return -1;
}

}  // namespace

u32 socket_last_error() {
  constexpr u32 kNetworkDown = 10050;
  const SocketError* const found = std::ranges::find(kErrors, errno, &SocketError::host);
  // An error without an entry is reported as a network that is down.
  return found == std::end(kErrors) ? kNetworkDown : found->guest;
}

std::optional<u32> parse_ipv4_address(const char* text) {
  in_addr address;
  if (::inet_aton(text, &address) == 0) return std::nullopt;
  return ntohl(address.s_addr);
}

i64 socket_open(u32 family, u32 type, u32 protocol) {
  return ::socket(static_cast<int>(family), static_cast<int>(type) | SOCK_CLOEXEC,
                  static_cast<int>(protocol));
}

int socket_close(i64 socket) { return ::close(static_cast<int>(socket)); }

// Ends the connection but keeps the descriptor number taken until socket_close. Otherwise a new
// socket could get the number while other threads still use it for the old one.
int socket_disconnect(i64 socket) {
  const int descriptor = static_cast<int>(socket);
  // Fails without a connection, but wakes those who wait even so.
  ::shutdown(descriptor, SHUT_RDWR);
  const int nothing = ::open("/dev/null", O_RDONLY | O_CLOEXEC);
  if (nothing < 0) return -1;
  // Replaces the socket in one step, so the number is never free in between. Later socket calls on
  // it fail with ENOTSOCK.
  const int result = ::dup3(nothing, descriptor, O_CLOEXEC);
  ::close(nothing);
  return result < 0 ? -1 : 0;
}

int socket_ioctl(i64 socket, u32 command, u8* argument) {
  unsigned long host_command;
  switch (command) {
    case 0x8004667E:
      host_command = FIONBIO;
      break;
    case 0x4004667F:
      host_command = FIONREAD;
      break;
    default:
      errno = EINVAL;
      return -1;
  }
  // The argument may be in guest memory. On a watched page the system call would fail instead of
  // raising a fault that the watch can handle.
  int value;
  std::memcpy(&value, argument, sizeof(value));
  const int result = ::ioctl(static_cast<int>(socket), host_command, &value);
  // On failure the guest's argument stays as it was.
  if (result == 0) std::memcpy(argument, &value, sizeof(value));
  return result;
}

int socket_set_option(i64 socket, u32 level, u32 option, std::span<const u8> value) {
  const auto* const found = std::ranges::find_if(kOptions, [&](const SocketOption& candidate) {
    return candidate.guest_level == level && candidate.guest_option == option;
  });
  // Every kind of option is read from the first four bytes, so a shorter value is refused before
  // the load.
  if (found == std::end(kOptions) || value.size() < sizeof(u32)) {
    errno = EINVAL;
    return -1;
  }
  // The size passed to the host follows from the type of the converted value.
  const auto set = [&](const auto& host_value) {
    return ::setsockopt(static_cast<int>(socket), found->level, found->option, &host_value,
                        sizeof(host_value));
  };
  const u32 number = memory::load_and_swap<u32>(value.data());
  switch (found->value) {
    case OptionValue::kNumber:
      return set(number);
    case OptionValue::kMilliseconds:
      // 1500 milliseconds become 1 second and 500000 microseconds. Zero means no time-out on
      // Linux.
      return set(timeval{.tv_sec = number / 1000, .tv_usec = number % 1000 * 1000});
    case OptionValue::kLinger:
      // The upper half switches lingering on and the lower half holds the seconds: 0x0001000A
      // lingers for 10 seconds.
      return set(linger{.l_onoff = static_cast<int>(number >> 16),
                        .l_linger = static_cast<int>(number & 0xFFFF)});
  }
  return -1;
}

int socket_bind(i64 socket, const void* address, u32 address_length) {
  const int descriptor = static_cast<int>(socket);
  const auto* const name = static_cast<const sockaddr*>(address);
  if (::bind(descriptor, name, address_length) == 0) return 0;
  // Only an address in use is worth a second try. For a datagram socket errno still holds the
  // reason of the first bind.
  if (errno != EADDRINUSE || !AllowPortReuse(descriptor)) return -1;
  return ::bind(descriptor, name, address_length);
}

int socket_connect(i64 socket, const void* address, u32 address_length) {
  return ::connect(static_cast<int>(socket), static_cast<const sockaddr*>(address), address_length);
}

int socket_listen(i64 socket, int backlog) {
  // Needed even if the bind went through at once, because a later listener can take over the port
  // only if this one had the option too. A failure does not prevent listening.
  AllowPortReuse(static_cast<int>(socket));
  return ::listen(static_cast<int>(socket), backlog);
}

i64 socket_accept(i64 socket, void* address, u32* address_length) {
  const int descriptor = static_cast<int>(socket);
  // On Linux an accepted socket does not inherit the non-blocking mode, so it is passed on here.
  return ::accept4(descriptor, static_cast<sockaddr*>(address), address_length,
                   SOCK_CLOEXEC | (IsNonBlocking(descriptor) ? SOCK_NONBLOCK : 0));
}

int socket_shutdown(i64 socket, int how) { return ::shutdown(static_cast<int>(socket), how); }

i64 socket_receive(i64 socket, std::span<u8> buffer, u32 flags, void* address,
                   u32* address_length) {
  // As above: the system does not write to watched guest memory.
  const auto received = std::make_unique_for_overwrite<u8[]>(buffer.size());
  iovec destination = {received.get(), buffer.size()};
  msghdr message = {.msg_name = address,
                    .msg_namelen = address ? *address_length : 0,
                    .msg_iov = &destination,
                    .msg_iovlen = 1};
  // recvmsg is used because its message flags tell whether a datagram was cut off.
  const i64 count = ::recvmsg(static_cast<int>(socket), &message, ToHostFlags(flags));
  if (count < 0) return FailTransfer(static_cast<int>(socket));
  std::copy_n(received.get(), count, buffer.data());
  if (address) *address_length = message.msg_namelen;
  // The part that fits has been delivered by now, but the call still fails. A datagram of 1500
  // bytes read into 1000 fills the buffer and returns -1 with EMSGSIZE.
  if (!(message.msg_flags & MSG_TRUNC)) return count;
  errno = EMSGSIZE;
  return -1;
}

i64 socket_send(i64 socket, std::span<const u8> data, u32 flags, const void* address,
                u32 address_length) {
  // Without the last flag, a connection that the other side closed would end the program.
  const i64 count = ::sendto(static_cast<int>(socket), data.data(), data.size(),
                             ToHostFlags(flags) | MSG_NOSIGNAL,
                             static_cast<const sockaddr*>(address), address_length);
  return count < 0 ? FailTransfer(static_cast<int>(socket)) : count;
}

// Returns the number of ready watches, 0 when the deadline has passed or -1 on an error. The
// is_ready fields are set only after poll has reported something, so they mean nothing unless the
// result is positive.
int socket_wait(std::span<SocketWatch> watches,
                std::optional<std::chrono::steady_clock::time_point> deadline) {
  std::vector<pollfd> polled;
  for (const SocketWatch& watch : watches) {
    polled.push_back({.fd = static_cast<int>(watch.socket), .events = ToPollEvents(watch.event)});
  }
  while (true) {
    // Computed anew on each pass, so that repeated polls do not extend the wait. Without a
    // deadline ppoll gets a null pointer and waits without limit.
    const timespec timeout = deadline ? TimeUntil(*deadline) : timespec{};
    const int result =
        ::ppoll(polled.data(), polled.size(), deadline ? &timeout : nullptr, nullptr);
    if (result <= 0) return result;
    int ready_count = 0;
    for (std::size_t i = 0; i < watches.size(); ++i) {
      watches[i].is_ready = IsReady(watches[i], polled[i].revents);
      ready_count += watches[i].is_ready;
    }
    // poll may report a socket that its watch does not count as ready, such as a failed connection
    // watched for writing. The loop then goes on instead of returning an empty success.
    if (ready_count != 0) return ready_count;
    if (deadline && std::chrono::steady_clock::now() >= *deadline) return 0;
    if (WaitForOthers(polled, deadline) < 0) return -1;
  }
}

}  // namespace qel::net
