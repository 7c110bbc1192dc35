#pragma once

#include <qel/memory/byte_order.h>
#include <qel/system/xobject.h>

#include <atomic>

namespace qel::system {

// Addresses in guest records. Ports and addresses are always in network byte order.
struct XSOCKADDR {
  be_u16 family;
  u8 data[14];
};
struct XSOCKADDR_IN {
  be_u16 family;
  u8 port[2];
  u8 address[4];
  u8 zero[8];
};
static_assert(sizeof(XSOCKADDR) == 16 && sizeof(XSOCKADDR_IN) == 16);

// The same as the host has them.
struct N_XSOCKADDR {
  N_XSOCKADDR() = default;
  explicit N_XSOCKADDR(const XSOCKADDR& guest);

  u16 family = 0;
  u8 data[14] = {};
};
struct N_XSOCKADDR_IN {
  N_XSOCKADDR_IN() = default;
  explicit N_XSOCKADDR_IN(const XSOCKADDR_IN& guest);

  u16 family = 0;
  u8 port[2] = {};
  u8 address[4] = {};
  u8 zero[8] = {};
};
static_assert(sizeof(N_XSOCKADDR) == 16 && sizeof(N_XSOCKADDR_IN) == 16);

// A guest socket, implemented by a host socket. Statuses are 0 or 0xC0000001; functions that return
// an i32 return the host's result, -1 for a failure.
class XSocket : public XObject {
 public:
  static constexpr Type kObjectType = Type::kSocket;

  explicit XSocket(KernelState* kernel_state);
  ~XSocket() override;

  // The console's own protocol 254 becomes UDP.
  [[nodiscard]] X_STATUS Initialize(u32 address_family, u32 socket_type, u32 protocol);
  // Ends what other threads do with the socket, too.
  X_STATUS Close();

  // Levels, options and commands have the console's numbers, and values its byte order.
  X_STATUS SetOption(u32 level, u32 option, const void* value, u32 length);
  X_STATUS IOControl(u32 command, u8* argument);

  X_STATUS Bind(const N_XSOCKADDR_IN* address, i32 length);
  X_STATUS Connect(const N_XSOCKADDR* address, i32 length);
  X_STATUS Listen(i32 backlog);
  // Null when it fails; address and length are cleared then.
  object_ref<XSocket> Accept(N_XSOCKADDR* address, i32* length);
  i32 Shutdown(i32 how);

  i32 Recv(u8* buffer, u32 length, u32 flags);
  i32 Send(const u8* data, u32 length, u32 flags);
  // The sender's address and its length may be null.
  i32 RecvFrom(u8* buffer, u32 length, u32 flags, N_XSOCKADDR_IN* from, u32* from_length);
  i32 SendTo(const u8* data, u32 length, u32 flags, const N_XSOCKADDR_IN* to, u32 to_length);

  // True from a non-blocking Connect until the connection is seen to work.
  bool is_connecting() const { return connecting_; }
  void MarkConnected() { connecting_ = false; }

  i64 native_handle() const { return socket_; }
  // In the host's byte order; 0 before Bind.
  u16 bound_port() const { return bound_port_; }
  bool is_secure() const { return secure_; }
  bool may_broadcast() const { return broadcast_; }

 private:
  void OnHandlesClosed() override { Close(); }

  i64 socket_ = -1;
  std::atomic<bool> closed_{false};
  std::atomic<bool> connecting_{false};
  u32 address_family_ = 0;
  u32 socket_type_ = 0;
  u32 protocol_ = 0;
  bool secure_ = true;
  bool broadcast_ = false;
  u16 bound_port_ = 0;
};

}  // namespace qel::system
