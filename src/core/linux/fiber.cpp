#include <qel/thread/fiber.h>
#include <qel/thread/host_code.h>
#include <qel/thread/thread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "core/linux/stack.h"

namespace qel::thread {
namespace {

// Recompiled code runs on these stacks, one host frame and more for each guest frame. What is not
// touched costs nothing.
constexpr std::size_t kMinimumStackSize = 8 * 1024 * 1024;

struct HostFiber : Fiber {
  explicit HostFiber(bool is_thread_fiber) : Fiber(is_thread_fiber) {}
  ~HostFiber() {
    if (mapping) munmap(mapping, mapping_size);
  }

  StackPosition position;
  void (*entry)(void*) = nullptr;
  void* parameter = nullptr;
  void* mapping = nullptr;  // the stack, above a page that nothing may touch
  std::size_t mapping_size = 0;
};

thread_local HostFiber* current_fiber = nullptr;
// Destroyed fibers whose stack is still in use. They are freed when the thread ends.
thread_local std::vector<std::unique_ptr<HostFiber>> kept_fibers;

// A fiber may resume on another thread. These functions are not inlined, so that the compiler
// cannot reuse the address of a thread-local variable across a switch.
[[gnu::noinline]] HostFiber* CurrentFiber() { return current_fiber; }
[[gnu::noinline]] void SetCurrentFiber(HostFiber* fiber) { current_fiber = fiber; }
[[gnu::noinline]] void SetDepth(u32 depth) { detail::SetHostCodeDepth(depth); }
[[gnu::noinline]] SehChain ExchangeSehChain(SehChain chain) {
  return std::exchange(detail::host_code.seh, chain);
}

[[noreturn]] void RunFiber() {
  ArriveOnNewStack();
  SetDepth(1);
  HostFiber* fiber = CurrentFiber();
  fiber->entry(fiber->parameter);
  Thread::Exit(0);
}

}  // namespace

Fiber* Fiber::ConvertCurrentThread() {
  if (CurrentFiber()) return nullptr;
  auto* fiber = new HostFiber(true);
  fiber->position = CurrentStack();
  SetCurrentFiber(fiber);
  return fiber;
}

Fiber* Fiber::Current() { return CurrentFiber(); }

Fiber* Fiber::Create(std::size_t stack_size, void (*entry)(void*), void* parameter) {
  const std::size_t page = static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
  const std::size_t size = (std::max(stack_size, kMinimumStackSize) + page - 1) / page * page;
  void* mapping = mmap(nullptr, page + size, PROT_READ | PROT_WRITE,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_STACK, -1, 0);
  if (mapping == MAP_FAILED) return nullptr;
  auto fiber = std::make_unique<HostFiber>(false);
  fiber->mapping = mapping;
  fiber->mapping_size = page + size;
  if (mprotect(mapping, page, PROT_NONE) != 0) return nullptr;
  fiber->position = NewStack(static_cast<char*>(mapping) + page, size, RunFiber);
  fiber->entry = entry;
  fiber->parameter = parameter;
  return fiber.release();
}

void Fiber::SwitchTo(Fiber* fiber) {
  HostFiber* from = CurrentFiber();
  auto* to = static_cast<HostFiber*>(fiber);
  const u32 depth = HostCodeDepth();
  const SehChain seh = ExchangeSehChain({});
  SetCurrentFiber(to);
  SwitchStack(from->position, to->position);
  ExchangeSehChain(seh);
  SetDepth(depth);
}

void Fiber::Destroy() {
  std::unique_ptr<HostFiber> fiber(static_cast<HostFiber*>(this));
  if (CurrentFiber() != this) return;
  SetCurrentFiber(nullptr);
  if (!is_thread_fiber) kept_fibers.push_back(std::move(fiber));
}

}  // namespace qel::thread
