/*
 * Lets guest threads run functions written in C++: the constructor opens a range of code addresses
 * in the dispatcher, AddFunction puts a function at the next of them, and Start creates a thread
 * that enters at such an address.
 */
#pragma once

#include <qel/system/function_dispatcher.h>
#include <qel/system/xthread.h>

#include "system/kernel_fixture.h"

namespace qel::test {

// A kernel that runs guest functions written in the test.
struct ThreadFixture : KernelFixture {
  static constexpr u32 kCode = 0x82010000;

  ThreadFixture() {
    REQUIRE(dispatcher.InitializeFunctionTable(kCode, 0x1000, kCode, 0x10000, true));
  }

  // Addresses are four apart, so the 0x1000 bytes of code have room for 1024 functions.
  u32 AddFunction(PPCFunc* function) {
    const u32 address = next_function_;
    next_function_ += 4;
    REQUIRE(dispatcher.SetFunction(address, function));
    return address;
  }

  system::object_ref<system::XThread> Start(u32 function, u32 context = 0, u32 flags = 0) {
    auto thread =
        system::make_object<system::XThread>(kernel, 0, 0, function, context, flags, true);
    REQUIRE(thread->Create() == 0);
    return thread;
  }
  static void Join(const system::object_ref<system::XThread>& thread) {
    thread->Wait(0, 0, 0, nullptr);
  }

  runtime::FunctionDispatcher& dispatcher = *kernel->function_dispatcher();

 private:
  u32 next_function_ = kCode;
};

}  // namespace qel::test
