/*
 * Drives guest sockets over the host's loopback interface: datagrams, streams, options, commands
 * and closing while another thread waits. A helper binds each socket to the first free port it
 * finds, and tests ask the socket for that port to build the address that its peer needs.
 * Addresses and option values are in big-endian order, as the guest would pass them.
 */
#include <qel/platform/socket.h>
#include <qel/system/xsocket.h>
#include <qel/system/xthread.h>

#include <atomic>
#include <catch2/catch_test_macros.hpp>
#include <string>
#include <string_view>

#include "system/kernel_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;
using test::KernelFixture;

constexpr u32 kInternet = 2;
constexpr u32 kStream = 1;
constexpr u32 kDatagrams = 2;
constexpr u32 kSecureDatagrams = 254;
constexpr u32 kSocketLevel = 0xFFFF;
// These are Winsock's numbers for FIONBIO and FIONREAD, which a guest program passes unchanged.
constexpr u32 kNonBlocking = 0x8004667E;
constexpr u32 kBytesReady = 0x4004667F;

N_XSOCKADDR_IN Loopback(u16 port) {
  XSOCKADDR_IN address = {.family = kInternet, .address = {127, 0, 0, 1}};
  // The port goes in with its high byte first: 20000 is 0x4E20 and is stored as 4E 20.
  memory::store_and_swap<u16>(address.port, port);
  return N_XSOCKADDR_IN(address);
}

// On a port that is free.
object_ref<XSocket> Bind(KernelState* kernel, u32 type, u32 protocol) {
  // Each attempt uses a fresh socket, and one that could not be bound is dropped. After 65535 the
  // 16-bit port wraps to 0, which ends the loop and returns null.
  for (u16 port = 20000; port != 0; ++port) {
    auto socket = make_object<XSocket>(kernel);
    REQUIRE(socket->Initialize(kInternet, type, protocol) == 0);
    const N_XSOCKADDR_IN address = Loopback(port);
    if (socket->Bind(&address, sizeof(address)) == 0) return socket;
  }
  return nullptr;
}

const u8* Bytes(std::string_view text) { return reinterpret_cast<const u8*>(text.data()); }

TEST_CASE_METHOD(KernelFixture, "datagrams carry their sender's address") {
  const auto receiver = Bind(kernel, kDatagrams, kSecureDatagrams);
  const auto sender = Bind(kernel, kDatagrams, kSecureDatagrams);
  const N_XSOCKADDR_IN target = Loopback(receiver->bound_port());
  CHECK(sender->SendTo(Bytes("hello"), 5, 0, &target, sizeof(target)) == 5);
  u8 buffer[16];
  N_XSOCKADDR_IN from;
  // Starts at zero on purpose: the length is filled in by the call and does not limit how much of
  // the address is written.
  u32 from_length = 0;
  CHECK(receiver->RecvFrom(buffer, sizeof(buffer), 0, &from, &from_length) == 5);
  CHECK(std::string_view(reinterpret_cast<char*>(buffer), 5) == "hello");
  CHECK(from.family == kInternet);
  CHECK(memory::load_and_swap<u16>(from.port) == sender->bound_port());
  CHECK(from_length == sizeof(from));
}

TEST_CASE_METHOD(KernelFixture, "a stream is accepted, and a closed one ends no program") {
  const auto listener = Bind(kernel, kStream, 6);
  CHECK(listener->Listen(1) == 0);
  const auto client = make_object<XSocket>(kernel);
  REQUIRE(client->Initialize(kInternet, kStream, 6) == 0);
  const N_XSOCKADDR_IN address = Loopback(listener->bound_port());
  N_XSOCKADDR peer;
  std::memcpy(&peer, &address, sizeof(peer));
  // This returns before Accept is called because the listening socket's queue holds the finished
  // connection, which lets one thread play both sides.
  REQUIRE(client->Connect(&peer, sizeof(peer)) == 0);
  i32 length = 0;
  const auto server = listener->Accept(&peer, &length);
  REQUIRE(server);
  CHECK(length == sizeof(peer));
  CHECK(client->Send(Bytes("ping"), 4, 0) == 4);
  u8 buffer[4];
  // Makes Recv wait for all four bytes, as a stream may deliver them in pieces.
  constexpr u32 kWaitForAll = 8;
  CHECK(server->Recv(buffer, 4, kWaitForAll) == 4);
  CHECK(client->Close() == 0);
  CHECK(server->Recv(buffer, 4, 0) == 0);
  // The host may still accept the first send after the peer has closed; a later one can fail, and
  // on POSIX systems such a failure raises SIGPIPE, which by default ends the process. The results
  // are left unchecked: what matters is that the test gets past these lines.
  server->Send(Bytes("pong"), 4, 0);
  server->Send(Bytes("pong"), 4, 0);
  CHECK(client->Send(Bytes("ping"), 4, 0) == -1);
}

TEST_CASE_METHOD(KernelFixture, "options and commands have the console's numbers and byte order") {
  const auto socket = Bind(kernel, kDatagrams, 0);
  const auto set = [&](u32 option, be_u32 value) {
    return socket->SetOption(kSocketLevel, option, &value, sizeof(value));
  };
  constexpr u32 kReceiveTimeout = 0x1006;
  // Without this timeout the Recv below would wait for ever, since nothing has been sent yet.
  CHECK(set(kReceiveTimeout, 1) == 0);
  u8 buffer[4];
  CHECK(socket->Recv(buffer, 4, 0) == -1);
  CHECK(set(0x20, 1) == 0);
  CHECK(socket->may_broadcast());
  CHECK(socket->is_secure());
  CHECK(set(0x5801, 1) == 0);
  CHECK_FALSE(socket->is_secure());
  CHECK(set(0x7777, 1) == 0xC0000001);

  const N_XSOCKADDR_IN self = Loopback(socket->bound_port());
  // The socket sends to its own port, so five bytes are waiting when it is asked how many are
  // ready.
  socket->SendTo(Bytes("hello"), 5, 0, &self, sizeof(self));
  be_u32 argument = 0;
  CHECK(socket->IOControl(kBytesReady, reinterpret_cast<u8*>(&argument)) == 0);
  CHECK(argument == 5);
  argument = 1;
  CHECK(socket->IOControl(kNonBlocking, reinterpret_cast<u8*>(&argument)) == 0);
  CHECK(socket->IOControl(0x12345678, reinterpret_cast<u8*>(&argument)) == 0xC0000001);
}

TEST_CASE_METHOD(KernelFixture,
                 "closing a socket's last handle ends what another thread waits for") {
  const auto datagrams = Bind(kernel, kDatagrams, 0);
  const auto listener = Bind(kernel, kStream, 0);
  REQUIRE(listener->Listen(1) == 0);
  i32 received = 0;
  u32 error = 0;
  const auto thread = make_object<XHostThread>(kernel, 0, 0, [&] {
    u8 buffer[4];
    received = datagrams->Recv(buffer, 4, 0);
    // Read at once, before the Accept below can overwrite it.
    error = net::socket_last_error();
    N_XSOCKADDR peer;
    i32 length;
    listener->Accept(&peer, &length);
    return 0;
  });
  REQUIRE(thread->Create() == 0);
  // A negative time is relative and counted in units of 100 nanoseconds, so this is 20
  // milliseconds.
  const u64 short_time = u64(-200'000);
  CHECK(thread->Wait(0, 0, 0, &short_time) == 0x102);
  // The local reference still holds the object, so it is the loss of the last handle that ends the
  // Recv. The thread then goes on to Accept and the wait times out again, until the listener's
  // handle is released as well.
  datagrams->ReleaseHandle();
  CHECK(thread->Wait(0, 0, 0, &short_time) == 0x102);
  listener->ReleaseHandle();
  CHECK(thread->Wait(0, 0, 0, nullptr) == 0);
  CHECK((received == -1 && error == net::kErrorNotASocket));
}

}  // namespace
