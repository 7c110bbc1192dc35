/*
 * Checks the guest's socket calls against real host sockets on the loopback address. Net calls an
 * export and returns its signed result, and Error does the same for a call that must fail and
 * returns the last error instead. Open and BindAnywhere prepare sockets with a known blocking mode
 * and a port chosen by the host, so the tests need no fixed port. Three tests add threads of their
 * own or time-outs, to see how blocked calls end.
 */
#include <netinet/in.h>
#include <qel/system/xsocket.h>
#include <sys/socket.h>

#include <atomic>

#include "kernel/xam/xam_fixture.h"

namespace {

using namespace qel;
using namespace qel::test;
using system::XThread;

// Its calls need a kernel thread.
struct NetFixture : XamFixture {
  static constexpr u32 kStream = 1, kDatagrams = 2;
  using Address = MappedPtr<be_u32>;

  // Puts the export prefix and a leading 0 argument in front. Exports without that argument, such
  // as inet_addr and the event calls, have to go through Call instead.
  template <typename... Args>
  i32 Net(const std::string& name, const Args&... args) {
    return static_cast<i32>(Call("NetDll_" + name, 0, args...));
  }
  // The last error of a call that must fail.
  template <typename... Args>
  u32 Error(const std::string& name, const Args&... args) {
    // Cleared after the arguments were evaluated, so an error left by a nested Open or
    // BindAnywhere cannot be mistaken for this call's. A call that does not return -1 yields 0,
    // which matches no expected code.
    XThread::SetLastError(0);
    return Net(name, args...) == -1 ? XThread::GetLastError() : 0;
  }

  u32 Open(u32 type, bool blocking = true) {
    const u32 socket = static_cast<u32>(Net("socket", 2, type, 0));
    // The mode is set in both cases: 0 for blocking, 1 for non-blocking.
    CHECK(Net("ioctlsocket", socket, 0x8004667E, New<be_u32>(!blocking)) == 0);
    return socket;
  }
  Address BindAnywhere(u32 socket) {
    // The first big-endian word holds the family 2 in its upper half and the port in its lower
    // half. Port 0 lets the host choose one, which is then read from the native socket and added:
    // port 5000 gives 0x00021388.
    const Address address = NewWords({2 << 16, 0x7F000001, 0, 0});
    CHECK(Net("bind", socket, address, 16) == 0);
    sockaddr_in bound;
    socklen_t size = sizeof(bound);
    const auto object = kernel->object_table()->LookupObject<system::XSocket>(socket);
    getsockname(int(object->native_handle()), reinterpret_cast<sockaddr*>(&bound), &size);
    *address += ntohs(bound.sin_port);
    return address;
  }

  const MappedPtr<char> buffer = NewText("--------");
};

TEST_CASE_METHOD(NetFixture, "socket calls say why they failed") {
  OnThread([&] {
    const u32 event = NewEvent();
    CHECK(Error("closesocket", event) == 10038);
    // The failed close must not have released the event's handle.
    CHECK(kernel->object_table()->LookupObject(event));
    CHECK(Error("socket", 2, 77, 0) == 31);

    const u32 listener = Open(kStream, false);
    const Address address = BindAnywhere(listener);
    CHECK(Error("send", Open(kStream), buffer, 1, 0) == 10053);
    // The address is bound but nobody listens on it yet, so the connect is refused, which is
    // reported as 31.
    CHECK(Error("connect", Open(kStream), address, 16) == 31);
    CHECK(Net("listen", listener, 1) == 0);
    CHECK(Error("accept", listener, 0, 0) == 10014);
    CHECK(Error("accept", listener, buffer, New<be_u32>(4)) == 10035);
    CHECK(Error("WSASendTo", Open(kDatagrams), NewWords({1, buffer}), 1, 0, 0, 0, 0) == 10039);

    CHECK(Net("connect", Open(kStream), address, 16) == 0);
    // Without a time-out this blocks until the connection is pending, so the accept below cannot
    // come too early.
    CHECK(Net("select", 0, NewWords({1, listener}), 0, 0, 0) == 1);
    // Room for 4 of the 16 address bytes. The call reports the full 16 but stops after four, so
    // the dash at index 4 survives.
    const auto length = New<be_u32>(4);
    const i32 accepted = Net("accept", listener, buffer, length);
    CHECK((*length == 16 && buffer.host_address()[1] == 2 && buffer.host_address()[4] == '-'));
    // Would block forever if the accepted socket did not take over the listener's non-blocking
    // mode.
    CHECK(Error("recv", accepted, buffer, 1, 0) == 10035);
  });
}

TEST_CASE_METHOD(NetFixture, "a datagram that is too long fills the buffer and fails") {
  OnThread([&] {
    const u32 receiver = Open(kDatagrams), sender = Open(kDatagrams);
    const Address to = BindAnywhere(receiver), sender_address = BindAnywhere(sender);
    // Pairs of length and address, sent as the single datagram "hello". Four bytes of it fit, the
    // fifth is lost, and the sender's address is delivered despite the error.
    const auto pieces = NewWords({2, NewText("he"), 3, NewText("llo")});
    CHECK(Net("WSASendTo", sender, pieces, 2, 0, 0, to, 16, 0, 0) == 0);
    const Address from = NewArray<be_u32>(4);
    CHECK(Error("recvfrom", receiver, buffer, 4, 0, from, New<be_u32>(16)) == 10040);
    CHECK(buffer.value() == "hell----");
    CHECK(*from == *sender_address);
  });
}

TEST_CASE_METHOD(NetFixture, "select keeps the ready sockets, up to the first closed one") {
  OnThread([&] {
    const u32 idle = Open(kDatagrams), ready = Open(kDatagrams), closed = Open(kDatagrams);
    const u32 unconnected = Open(kStream);
    Net("sendto", idle, buffer, 1, 0, BindAnywhere(ready), 16);
    Net("closesocket", closed);

    // A set is a count followed by its sockets. The call rewrites it in place, so {3, idle,
    // unconnected, ready} becomes {1, ready}.
    const auto set = NewWords({3, idle, unconnected, ready});
    CHECK(Net("select", 0, set, 0, 0, 0) == 1);
    CHECK((*set == 1 && set.host_address()[1] == ready));
    // The closed socket ends the set, so the ready one behind it is not seen. Nothing else becomes
    // ready, hence the time-out of 1000 microseconds. With the closed one in front, nothing is
    // left and the call fails.
    const auto cut = NewWords({3, unconnected, closed, ready});
    CHECK(Net("select", 0, cut, 0, 0, NewWords({0, 1000})) == 0);
    CHECK(*cut == 0);
    CHECK(Error("select", 0, NewWords({1, closed}), 0, 0, 0) == 10022);
  });
}

TEST_CASE_METHOD(NetFixture, "select reports a refused connect in the error set only") {
  OnThread([&] {
    const u32 socket = Open(kStream, false);
    CHECK(Error("connect", socket, BindAnywhere(Open(kStream)), 16) == 10035);
    // POSIX hosts also report a failed connect as writable, so the host's answer cannot be handed
    // on unchanged.
    const auto writable = NewWords({1, socket}), failed = NewWords({1, socket});
    CHECK(Net("select", 0, 0, writable, failed, 0) == 1);
    CHECK((*writable == 0 && *failed == 1));
  });
}

TEST_CASE_METHOD(NetFixture, "closing a socket ends another thread's select on it") {
  u32 socket = 0;
  OnThread([&] { socket = Open(kStream); });
  std::atomic<i32> ready = 0;
  const auto thread = system::make_object<system::XHostThread>(kernel, 0, 0, [&] {
    ready = Net("select", 0, NewWords({1, socket}), 0, 0, NewWords({60, 0}));
    return 0;
  });
  REQUIRE(thread->Create() == 0);
  // Negative times are relative, in units of 100 ns: 50 ms for the thread to enter its select. A
  // result of 0 at the end would mean that the select ran out its 60 seconds.
  const u64 moment = u64(-500'000);
  thread->Wait(&moment);
  OnThread([&] { Net("closesocket", socket); });
  thread->Wait();
  // It fails instead if the socket was closed before the call.
  CHECK(ready != 0);
}

TEST_CASE_METHOD(NetFixture, "a blocking receive reports its time-out") {
  OnThread([&] {
    const u32 socket = Open(kDatagrams);
    BindAnywhere(socket);
    // The option's value is in milliseconds. Without it the receive would block forever, because
    // nobody sends to this port.
    CHECK(Net("setsockopt", socket, 0xFFFF, 0x1006, New<be_u32>(1), 4) == 0);
    CHECK(Error("recv", socket, buffer, 1, 0) == 10060);
  });
}

TEST_CASE_METHOD(NetFixture, "a port takes a new listener as soon as the old one is closed") {
  OnThread([&] {
    const u32 first = Open(kStream), second = Open(kStream);
    const Address address = BindAnywhere(first);
    CHECK(Net("listen", first, 1) == 0);
    CHECK(Net("connect", Open(kStream), address, 16) == 0);
    // Closing the accepted end first leaves a half-closed connection on the port, which can make a
    // host refuse a new bind. The bind must still fail while the first listener is open.
    CHECK(Net("closesocket", Net("accept", first, buffer, New<be_u32>(4))) == 0);
    CHECK(Error("bind", second, address, 16) == 31);
    CHECK(Net("closesocket", first) == 0);
    CHECK(Net("bind", second, address, 16) == 0);
    CHECK(Net("listen", second, 1) == 0);
  });
}

TEST_CASE_METHOD(NetFixture, "a thread in select survives suspension and can be terminated") {
  std::atomic<bool> returned = false;
  const auto thread = system::make_object<system::XHostThread>(kernel, 0, 0, [&] {
    const u32 socket = static_cast<u32>(Net("socket", 2, kDatagrams, 0));
    Call(ppc::FindPPCFuncByName("__imp__NetDll_select"), 0, 0, NewWords({1, socket}), 0, 0, 0);
    returned = true;
    return 0;
  });
  REQUIRE(thread->Create() == 0);
  const u64 moment = u64(-100'000);
  // Each round interrupts the select, which has no time-out and no data to wait for. It must go on
  // waiting, so returned stays false until the thread is terminated.
  for (int i = 0; i < 10; ++i) {
    thread->Wait(&moment);
    thread->Suspend();
    thread->Resume();
  }
  thread->Terminate(0);
  CHECK_FALSE(returned);
}

TEST_CASE_METHOD(NetFixture, "the socket library starts, parses addresses and waits for events") {
  OnThread([&] {
    const auto data = NewArray<be_u16>(200);
    // The low byte is the major version: 0x0301 asks for 1.3 and gets it, while 0x0003 asks for
    // 3.0 and gets 2.2.
    for (const auto [requested, used] : {std::pair{0x0301, 0x0301}, {0x0003, 0x0202}}) {
      CHECK(Net("WSAStartup", requested, data) == 0);
      CHECK(*data == used);
    }
    CHECK(Call("NetDll_inet_addr", NewText("")) == 0);
    CHECK(Call("NetDll_inet_addr", NewText("host")) == 0xFFFFFFFF);

    const u32 unset = u32(Call("NetDll_WSACreateEvent")), set = u32(Call("NetDll_WSACreateEvent"));
    const auto record = New<be_u32>();
    CHECK(Net("XNetDnsLookup", NewText("host"), set, record) == 0);
    CHECK(*memory.TranslateVirtual<be_u32*>(*record) == 1);
    const auto events = NewWords({unset, set});
    // The signalled event is at index 1, yet the result is 0, so it does not tell which event
    // ended the wait.
    CHECK(Call("NetDll_WSAWaitForMultipleEvents", 2, events, 0, 0xFFFFFFFF, 0) == 0);
    CHECK(Call("NetDll_WSAWaitForMultipleEvents", 2, events, 1, 1, 0) == 0);
    CHECK(i32(Call("NetDll_WSAWaitForMultipleEvents", 65, events, 0, 0, 0)) == -1);
    CHECK(XThread::GetLastError() == 87);
    CHECK(Net("XNetDnsRelease", *record) == 0);

    const auto event = kernel->object_table()->LookupObject<system::XEvent>(unset);
    const u64 now = 0;
    CHECK(Call("NetDll_WSASetEvent", unset) == 1);
    CHECK(event->Wait(&now) == 0);
    CHECK(Call("NetDll_WSAResetEvent", unset) == 1);
    CHECK(event->Wait(&now) == status::kTimeout);
    CHECK(Call("NetDll_WSACloseEvent", unset) == 1);
    CHECK(Call("NetDll_WSASetEvent", unset) == 0);
    CHECK(XThread::GetLastError() == 6);
  });
}

TEST_CASE_METHOD(NetFixture, "shutting a connection down ends the peer's stream") {
  OnThread([&] {
    const u32 listener = Open(kStream), client = Open(kStream);
    const Address address = BindAnywhere(listener);
    CHECK(Error("shutdown", client, 1) == 10057);
    CHECK(Net("listen", listener, 1) == 0);
    CHECK(Net("connect", client, address, 16) == 0);
    const u32 server = Net("accept", listener, buffer, New<be_u32>(4));
    // Closes only the sending direction: the server reads the end of the stream, but can still
    // send to the client.
    CHECK(Net("shutdown", client, 1) == 0);
    CHECK(Net("recv", server, buffer, 1, 0) == 0);
    CHECK(Net("send", server, buffer, 1, 0) == 1);
    CHECK(Net("recv", client, buffer, 1, 0) == 1);
  });
}

TEST_CASE_METHOD(NetFixture,
                 "the network library keeps its parameters and has a loopback address") {
  OnThread([&] {
    const auto parameters = NewText("--------------");
    const auto size = New<be_u32>(12);
    CHECK(Net("XNetStartup", NewText("thirteen bytes")) == 0);
    // The parameters take 13 bytes. This failure has to raise size from 12 to 13, because the same
    // variable makes the third call succeed. The last dash shows that no more is copied.
    CHECK(Net("XNetGetOpt", 1, parameters, size) == 10040);
    CHECK(Net("XNetGetOpt", 2, parameters, size) == 10022);
    CHECK(Net("XNetGetOpt", 1, parameters, size) == 0);
    CHECK(parameters.value() == "thirteen byte-");

    // Ones mark what is not written: nine words are filled in and the tenth keeps its 1.
    const auto address = NewWords({1, 1, 1, 1, 1, 1, 1, 1, 1, 1});
    CHECK(Net("XNetGetTitleXnAddr", address) == 4);
    CHECK(std::vector<u32>(address.host_address(), address.host_address() + 10) ==
          std::vector<u32>{0x7F000001, 0, 0xCCCC, 0xCCCCCCCC, 0, 0, 0, 0, 0, 1});
  });
}

}  // namespace
