/*
 * Marks the current thread as running an interrupt for as long as it holds both locks, so that
 * spin lock waits can give up the global one.
 */
#include "system/threads/interrupt_scope.h"

#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>

namespace qel::system {
namespace {

constinit std::mutex interrupt_mutex;
constinit thread_local InterruptScope* current_interrupt = nullptr;

}  // namespace

// Members are destroyed in reverse order, so the interrupt lock is taken first and released last.
InterruptScope::InterruptScope()
    : interrupt_lock_(interrupt_mutex), global_lock_(thread::global_critical_region::Acquire()) {
  current_interrupt = this;
}

InterruptScope::~InterruptScope() { current_interrupt = nullptr; }

bool InterruptScope::IsActive() { return current_interrupt != nullptr; }

void InterruptScope::YieldToSpinLockHolder() {
  if (!current_interrupt) return thread::MaybeYield();
  current_interrupt->global_lock_.unlock();
  thread::MaybeYield();
  current_interrupt->global_lock_.lock();
}

}  // namespace qel::system
