#pragma once

#include <qel/types.h>

#include <chrono>
#include <optional>
#include <span>

// The host's sockets with the console's numbers for levels, options, commands and flags. Addresses
// are the host's, which differ from the guest's only in the byte order of the family. Buffers may
// be in guest memory. All functions return -1 on failure.
namespace qel::net {

// Some of the guest's error numbers.
inline constexpr u32 kErrorInterrupted = 10004;
inline constexpr u32 kErrorBadAddress = 10014;
inline constexpr u32 kErrorInvalidArgument = 10022;
inline constexpr u32 kErrorWouldBlock = 10035;
inline constexpr u32 kErrorNotASocket = 10038;
inline constexpr u32 kErrorMessageTooLong = 10040;

// Why the calling thread's last call failed. Read it before any other call to the host.
u32 socket_last_error();

// Parses dotted notation. The first number ends up in the highest byte.
std::optional<u32> parse_ipv4_address(const char* text);

i64 socket_open(u32 family, u32 type, u32 protocol);
int socket_close(i64 socket);
// Closes the socket for all threads, including those blocked in a call on it. The descriptor stays
// allocated until socket_close, so that none of them can access another file that reuses it.
int socket_disconnect(i64 socket);

// 0x8004667E makes the socket non-blocking when the word at `argument` is not 0. 0x4004667F stores
// the number of readable bytes there, in the host's byte order.
int socket_ioctl(i64 socket, u32 command, u8* argument);
// The value is the guest's, in its byte order.
int socket_set_option(i64 socket, u32 level, u32 option, std::span<const u8> value);

int socket_bind(i64 socket, const void* address, u32 address_length);
int socket_connect(i64 socket, const void* address, u32 address_length);
int socket_listen(i64 socket, int backlog);
// `address_length` is the buffer's size, and receives the length of the address. The new socket is
// non-blocking if the listening one is.
i64 socket_accept(i64 socket, void* address, u32* address_length);
int socket_shutdown(i64 socket, int how);

// The address may be null. A datagram that is too long fills the buffer and the address, and fails.
i64 socket_receive(i64 socket, std::span<u8> buffer, u32 flags, void* address, u32* address_length);
i64 socket_send(i64 socket, std::span<const u8> data, u32 flags, const void* address,
                u32 address_length);

enum class SocketEvent { kReadable, kWritable, kException };

struct SocketWatch {
  i64 socket;
  SocketEvent event;
  // A non-blocking connect is under way. If it fails, that is an exception and not writability.
  bool is_connecting;
  bool is_ready = false;
};

// Waits until some watches are ready, marks them and returns their number; 0 after the deadline.
// Fails with kErrorInterrupted when the thread is asked to stop.
int socket_wait(std::span<SocketWatch> watches,
                std::optional<std::chrono::steady_clock::time_point> deadline);

}  // namespace qel::net
