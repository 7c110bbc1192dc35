#pragma once

#include <qel/types.h>

#include <atomic>
#include <chrono>

namespace qel::thread {

// Blocks while `word` is `expected`, until somebody wakes the word or the deadline passes. It may
// also return for no reason, so callers look again. Safe in signal handlers.
void FutexWait(
    const std::atomic<u32>& word, u32 expected,
    std::chrono::steady_clock::time_point deadline = std::chrono::steady_clock::time_point::max());

// Wakes all waiters. Only the word's address is used: the memory may have been freed.
void FutexWake(const std::atomic<u32>* word);

}  // namespace qel::thread
