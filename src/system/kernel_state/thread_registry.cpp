#include <qel/logging.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xmemory.h>
#include <qel/system/xsemaphore.h>
#include <qel/system/xthread.h>
#include <qel/thread/fiber.h>
#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>
#include <qel/thread/wait.h>

#include <algorithm>
#include <chrono>

// The part of the kernel state that keeps track of threads and fibers, and terminates them.

namespace qel::system {

using thread::global_critical_region;

namespace {

// The threads that the calling thread is ending. One of them may terminate the caller meanwhile,
// which drops its frames but still destroys its thread-local objects.
std::vector<object_ref<XThread>>& ThreadsBeingEnded() {
  thread_local std::vector<object_ref<XThread>> threads;
  return threads;
}

}  // namespace

void KernelState::RegisterThread(XThread* thread) {
  const auto lock = global_critical_region::Acquire();
  threads_by_id_[thread->thread_id()] = thread;
}

void KernelState::UnregisterThread(XThread* thread) {
  const auto lock = global_critical_region::Acquire();
  const auto found = threads_by_id_.find(thread->thread_id());
  if (found != threads_by_id_.end() && found->second == thread) threads_by_id_.erase(found);
}

object_ref<XThread> KernelState::GetThreadByID(u32 thread_id) {
  const auto lock = global_critical_region::Acquire();
  const auto found = threads_by_id_.find(thread_id);
  return found == threads_by_id_.end() ? nullptr : retain_object(found->second);
}

void KernelState::OnThreadExecute(XThread* thread) {
  const auto lock = global_critical_region::Acquire();
  executing_threads_.insert(thread);
}

void KernelState::OnThreadExit(XThread* thread) {
  const auto lock = global_critical_region::Acquire();
  executing_threads_.erase(thread);
}

// All but the calling one.
std::vector<object_ref<XThread>> KernelState::GetExecutingGuestThreads() {
  std::vector<object_ref<XThread>> threads;
  const auto lock = global_critical_region::Acquire();
  for (XThread* thread : executing_threads_) {
    if (thread->is_guest_thread() && !XThread::IsInThread(thread)) {
      threads.push_back(retain_object(thread));
    }
  }
  return threads;
}

void KernelState::AwaitSaves() {
  // Before any lock: an interrupt that waits for a spin lock may hold the global critical region.
  // The lock may be abandoned, so waiters must be able to give up from here on.
  shutting_down_ = true;
  if (!GetExecutingGuestThreads().empty()) content_manager_->AwaitNewContent();
}

void KernelState::TerminateTitle() {
  constexpr u32 kPatienceMs = 200;
  XThread* const current = XThread::GetCurrentThread();
  const bool ends_itself = current && current->is_guest_thread();
  if (ends_itself) AwaitSaves();
  QEL_LOG_DEBUG(log::sys, "KernelState::TerminateTitle");
  terminating_title_ = true;
  std::vector<object_ref<XThread>>& threads = ThreadsBeingEnded();
  threads = GetExecutingGuestThreads();
  std::erase_if(threads, [](const auto& thread) { return !thread->is_running(); });
  SignalAllWaitableObjects();
  // Ends their alertable waits.
  for (const auto& thread : threads) thread->thread()->QueueUserCallback([] {});
  WaitForThreadsToExit(threads, kPatienceMs);
  threads.clear();
  {
    const auto lock = global_critical_region::Acquire();
    std::erase_if(threads_by_id_,
                  [](const auto& entry) { return entry.second->is_guest_thread(); });
  }
  terminating_title_ = false;
  if (!ends_itself) return;
  // All of the title's threads are terminated, because its main thread may not have noticed the end
  // and would continue alone. Two that did this at once could end each other and spare the rest.
  if (!title_ends_threads_.exchange(true)) TerminateGuestThreads();
  current->Terminate(0);
}

// Signals the host objects and leaves the guest records alone: an object outlives a record that
// the guest owns, and that memory may be unmapped or hold other data by now.
void KernelState::SignalAllWaitableObjects() {
  for (const object_ref<XObject>& object : object_table_.GetAllObjects()) {
    thread::WaitHandle* const handle = object->GetWaitHandle();
    // A thread may be just about to initialize it.
    if (!handle) continue;
    switch (object->type()) {
      case XObject::Type::kEvent:
        static_cast<thread::Event*>(handle)->Set();
        break;
      case XObject::Type::kMutant:
        if (XThread::IsInThread()) static_cast<thread::Mutant*>(handle)->Release();
        break;
      case XObject::Type::kSemaphore:
        static_cast<thread::Semaphore*>(handle)->Release(
            static_cast<XSemaphore&>(*object).maximum_count(), nullptr);
        break;
      case XObject::Type::kTimer:
        static_cast<thread::Timer*>(handle)->Cancel();
        break;
      default:
        break;
    }
  }
}

void KernelState::WaitForThreadsToExit(const std::vector<object_ref<XThread>>& threads,
                                       u32 timeout_ms) {
  using Clock = std::chrono::steady_clock;
  const auto deadline = Clock::now() + std::chrono::milliseconds(timeout_ms);
  while (std::ranges::any_of(threads, &XThread::is_running, &object_ref<XThread>::operator*) &&
         Clock::now() < deadline) {
    thread::Sleep(std::chrono::milliseconds(1));
  }
}

void KernelState::TerminateGuestThreads() {
  std::vector<object_ref<XThread>>& threads = ThreadsBeingEnded();
  // A thread may start others until it ends itself.
  while (!(threads = GetExecutingGuestThreads()).empty()) {
    for (const auto& thread : threads) thread->Terminate(0);
  }
  title_ends_threads_ = false;
}

void KernelState::EndGuestThreads() {
  AwaitSaves();
  if (!GetExecutingGuestThreads().empty()) TerminateTitle();
  TerminateGuestThreads();
}

FiberInfo* KernelState::LookupFiber(u32 fiber_address) {
  const auto lock = global_critical_region::Acquire();
  const auto found = fibers_.find(fiber_address);
  return found == fibers_.end() ? nullptr : &found->second;
}

void KernelState::RegisterFiber(u32 fiber_address, const FiberInfo& info) {
  const auto lock = global_critical_region::Acquire();
  fibers_[fiber_address] = info;
}

void KernelState::UnregisterFiber(u32 fiber_address) {
  const auto lock = global_critical_region::Acquire();
  fibers_.erase(fiber_address);
}

void KernelState::ForgetHostFiber(const thread::Fiber* host_fiber) {
  const auto lock = global_critical_region::Acquire();
  for (auto& [address, fiber] : fibers_) {
    if (fiber.host_fiber == host_fiber) fiber.host_fiber = nullptr;
  }
}

// The fiber that a thread was converted to belongs to that thread.
void KernelState::DestroyFibers() {
  for (const auto& [address, fiber] : fibers_) {
    if (fiber.host_fiber && !fiber.is_thread_fiber) fiber.host_fiber->Destroy();
    if (fiber.stack_limit) memory_->LookupHeap(fiber.stack_limit)->Release(fiber.stack_limit);
    memory_->SystemHeapFree(address);
  }
  fibers_.clear();
}

const char* KernelState::GetOrCreateFiberName(u32 fiber_id, const char* label) {
  const std::lock_guard lock(fiber_names_mutex_);
  std::string& name = fiber_names_[fiber_id];
  if (name.empty()) name = fmt::format("Fiber {:08X} ({})", fiber_id, label);
  return name.c_str();
}

}  // namespace qel::system
