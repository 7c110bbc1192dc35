#pragma once

namespace qel::thread {

// Sets the one function that every thread of Thread::Create calls last, whether it returns, exits
// or is terminated. It is for a library that cannot free its per-thread data by itself.
void SetExitHook(void (*hook)());

}  // namespace qel::thread
