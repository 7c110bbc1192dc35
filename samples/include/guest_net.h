/*
 * Declares Winsock-style calls with their records and constants. A program calls NetDll_WSAStartup
 * first, then passes the handles from NetDll_socket or NetDll_accept to the other calls. After
 * FIONBIO has made a socket non-blocking, a call that would wait fails with WSAEWOULDBLOCK, and
 * NetDll_select tells when to try again.
 */
#pragma once

#include <guest.h>

// Sockets, for guest programs in C. The first argument is the kind of caller and may be 0. A
// failure returns -1; NetDll_WSAGetLastError returns the reason.

#define AF_INET 2
#define SOCK_STREAM 1
#define SOCK_DGRAM 2
#define FIONBIO 0x8004667Eu
#define WSAEWOULDBLOCK 10035u

typedef i32 SOCKET;
// Port and address are in network byte order, which is also the guest's own: port 80 is stored as
// plain 80.
typedef struct {
  u16 family;
  u16 port;
  u32 address;
  u8 zero[8];
} SOCKADDR_IN;
// A list, not a bit mask: the first `count` entries are valid. NetDll_select leaves just the ready
// sockets in it, so fill it again before the next call.
typedef struct {
  u32 count;
  SOCKET sockets[64];
} FD_SET;
typedef struct {
  i32 seconds;
  i32 microseconds;
} TIMEVAL;

u32 NetDll_WSAStartup(u32 caller, u32 version, void* data);
u32 NetDll_WSAGetLastError(void);
u32 NetDll_inet_addr(const char* text);
SOCKET NetDll_socket(u32 caller, u32 family, u32 type, u32 protocol);
i32 NetDll_closesocket(u32 caller, SOCKET socket);
i32 NetDll_ioctlsocket(u32 caller, SOCKET socket, u32 command, u32* argument);
i32 NetDll_bind(u32 caller, SOCKET socket, const SOCKADDR_IN* address, u32 size);
i32 NetDll_connect(u32 caller, SOCKET socket, const SOCKADDR_IN* address, u32 size);
i32 NetDll_listen(u32 caller, SOCKET socket, i32 backlog);
SOCKET NetDll_accept(u32 caller, SOCKET socket, SOCKADDR_IN* address, u32* size);
i32 NetDll_select(u32 caller, u32 unused, FD_SET* read, FD_SET* write, FD_SET* error,
                  const TIMEVAL* timeout);
u32 NetDll___WSAFDIsSet(SOCKET socket, const FD_SET* set);
i32 NetDll_send(u32 caller, SOCKET socket, const void* data, u32 size, u32 flags);
i32 NetDll_recv(u32 caller, SOCKET socket, void* buffer, u32 size, u32 flags);
i32 NetDll_sendto(u32 caller, SOCKET socket, const void* data, u32 size, u32 flags,
                  const SOCKADDR_IN* to, u32 to_size);
i32 NetDll_recvfrom(u32 caller, SOCKET socket, void* buffer, u32 size, u32 flags, SOCKADDR_IN* from,
                    u32* from_size);
