#pragma once

#include <qel/types.h>

#include <atomic>
#include <utility>

namespace qel::platform {
class SehScope;
}

// Determines where a thread may be suspended or terminated by another one.
//
// A thread that is stopped inside host code may hold the allocator's lock, a log's or the kernel's,
// and so block the whole program. Therefore each thread has a host code depth. At depth 0 it runs
// guest code, and a request to stop takes effect at once; in host code it takes effect on the
// return to depth 0. Only a thread that is blocked in a wait or a sleep of qel/thread/wait.h can be
// stopped there, at any depth, so no lock may be held during a wait.
//
// Threads start in host code, at depth 1. Host code that calls guest code saves the depth with a
// GuestCodeScope, and every runtime function that guest code can call opens a HostCodeScope:
// exports, register handlers, the dispatcher's slow paths, fault handlers. Both cost a few
// instructions.
namespace qel::thread {

// The SEH_TRY scopes (qel/platform/seh.h) of the guest frames since the last host frame. Whatever
// switches or cuts the stack saves and restores this.
struct SehChain {
  platform::SehScope* innermost = nullptr;
  bool active = false;
};

namespace detail {

// Accessed only by the thread itself and its signal handler. The access model avoids the function
// call that a shared library otherwise needs for each thread-local variable.
struct HostCodeState {
  std::atomic<u32> depth{1};
  // A request to stop came while the thread was in host code.
  std::atomic<bool> stop_pending{false};
  // Guest spin locks that the thread holds. They defer suspension, but not termination. Changed
  // only in host code.
  u32 spin_locks = 0;
  SehChain seh;
};
[[gnu::tls_model("initial-exec")]] extern constinit thread_local HostCodeState host_code;

// Stays here while the thread is suspended; does not return when it is to end.
void HonorStopRequests();
// The same, except that a thread that holds a guest spin lock keeps a suspension pending.
void HonorStopRequestsInGuestCode();

inline void SetHostCodeDepth(u32 depth) {
  // The fences keep the compiler from moving host code out of its scope.
  std::atomic_signal_fence(std::memory_order_seq_cst);
  host_code.depth.store(depth, std::memory_order_relaxed);
  std::atomic_signal_fence(std::memory_order_seq_cst);
  if (depth == 0 && host_code.stop_pending.load(std::memory_order_relaxed)) [[unlikely]] {
    HonorStopRequestsInGuestCode();
  }
}

}  // namespace detail

inline u32 HostCodeDepth() { return detail::host_code.depth.load(std::memory_order_relaxed); }

// For stretches that are no scope, such as guest code that runs with interrupts disabled.
inline void EnterHostCode() { detail::SetHostCodeDepth(HostCodeDepth() + 1); }
inline void LeaveHostCode() { detail::SetHostCodeDepth(HostCodeDepth() - 1); }

class HostCodeScope {
 public:
  HostCodeScope() { EnterHostCode(); }
  ~HostCodeScope() { LeaveHostCode(); }
  HostCodeScope(const HostCodeScope&) = delete;
  HostCodeScope& operator=(const HostCodeScope&) = delete;
};

// Around a call of guest code from host code that holds no lock. It hides the caller's SEH scopes,
// because a fault must not skip host frames.
class GuestCodeScope {
 public:
  GuestCodeScope() : depth_(HostCodeDepth()), seh_(std::exchange(detail::host_code.seh, {})) {
    detail::SetHostCodeDepth(0);
  }
  ~GuestCodeScope() {
    detail::SetHostCodeDepth(depth_);
    detail::host_code.seh = seh_;
  }
  GuestCodeScope(const GuestCodeScope&) = delete;
  GuestCodeScope& operator=(const GuestCodeScope&) = delete;

 private:
  const u32 depth_;
  const SehChain seh_;
};

}  // namespace qel::thread
