#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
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

namespace qel::net {
namespace {

enum class OptionValue { kNumber, kMilliseconds, kLinger };

struct SocketOption {
  u32 guest_level;
  u32 guest_option;
  int level;
  int option;
  OptionValue value;
};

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

int ToHostFlags(u32 flags) {
  constexpr u32 kSameNumbers = MSG_OOB | MSG_PEEK | MSG_DONTROUTE;
  constexpr u32 kWaitForAll = 0x8;
  return static_cast<int>(flags & kSameNumbers) | (flags & kWaitForAll ? MSG_WAITALL : 0);
}

}  // namespace

i64 socket_open(u32 family, u32 type, u32 protocol) {
  return ::socket(static_cast<int>(family), static_cast<int>(type) | SOCK_CLOEXEC,
                  static_cast<int>(protocol));
}

int socket_close(i64 socket) { return ::close(static_cast<int>(socket)); }

int socket_disconnect(i64 socket) {
  const int descriptor = static_cast<int>(socket);
  // Fails without a connection, but wakes those who wait even so.
  ::shutdown(descriptor, SHUT_RDWR);
  const int nothing = ::open("/dev/null", O_RDONLY | O_CLOEXEC);
  if (nothing < 0) return -1;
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
  // The argument may lie in guest memory, where the system fails at watched pages instead of
  // faulting.
  int value;
  std::memcpy(&value, argument, sizeof(value));
  const int result = ::ioctl(static_cast<int>(socket), host_command, &value);
  if (result == 0) std::memcpy(argument, &value, sizeof(value));
  return result;
}

int socket_set_option(i64 socket, u32 level, u32 option, std::span<const u8> value) {
  const auto* const found = std::ranges::find_if(kOptions, [&](const SocketOption& candidate) {
    return candidate.guest_level == level && candidate.guest_option == option;
  });
  if (found == std::end(kOptions) || value.size() < sizeof(u32)) {
    errno = EINVAL;
    return -1;
  }
  const auto set = [&](const auto& host_value) {
    return ::setsockopt(static_cast<int>(socket), found->level, found->option, &host_value,
                        sizeof(host_value));
  };
  const u32 number = memory::load_and_swap<u32>(value.data());
  switch (found->value) {
    case OptionValue::kNumber:
      return set(number);
    case OptionValue::kMilliseconds:
      return set(timeval{.tv_sec = number / 1000, .tv_usec = number % 1000 * 1000});
    case OptionValue::kLinger:
      return set(linger{.l_onoff = static_cast<int>(number >> 16),
                        .l_linger = static_cast<int>(number & 0xFFFF)});
  }
  return -1;
}

int socket_bind(i64 socket, const void* address, u32 address_length) {
  return ::bind(static_cast<int>(socket), static_cast<const sockaddr*>(address), address_length);
}

int socket_connect(i64 socket, const void* address, u32 address_length) {
  return ::connect(static_cast<int>(socket), static_cast<const sockaddr*>(address), address_length);
}

int socket_listen(i64 socket, int backlog) { return ::listen(static_cast<int>(socket), backlog); }

i64 socket_accept(i64 socket, void* address, u32* address_length) {
  return ::accept4(static_cast<int>(socket), static_cast<sockaddr*>(address), address_length,
                   SOCK_CLOEXEC);
}

int socket_shutdown(i64 socket, int how) { return ::shutdown(static_cast<int>(socket), how); }

i64 socket_receive(i64 socket, std::span<u8> buffer, u32 flags, void* address,
                   u32* address_length) {
  // As above: the system does not write to watched guest memory.
  const auto received = std::make_unique_for_overwrite<u8[]>(buffer.size());
  const i64 count = ::recvfrom(static_cast<int>(socket), received.get(), buffer.size(),
                               ToHostFlags(flags), static_cast<sockaddr*>(address), address_length);
  if (count > 0) std::memcpy(buffer.data(), received.get(), static_cast<std::size_t>(count));
  return count;
}

i64 socket_send(i64 socket, std::span<const u8> data, u32 flags, const void* address,
                u32 address_length) {
  // Without the last flag, a connection that the other side closed would end the program.
  return ::sendto(static_cast<int>(socket), data.data(), data.size(),
                  ToHostFlags(flags) | MSG_NOSIGNAL, static_cast<const sockaddr*>(address),
                  address_length);
}

}  // namespace qel::net
