/*
 * Starts a runtime over a temporary game folder and lets tests call kernel exports the way
 * translated guest code does. `Call` puts arguments into the registers and stack of the calling
 * thread's context, runs the function and hands back r3. It therefore belongs inside `OnThread`,
 * which gives the work a kernel thread to run on. The `New` family places values in guest memory
 * and returns pointers that `Call` turns into guest addresses.
 */
#pragma once

#include <qel/kernel/initialize_kernel.h>
#include <qel/ppc/export.h>
#include <qel/runtime.h>
#include <qel/status.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/kernel_state.h>
#include <qel/system/thread_state.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>

#include <bit>
#include <catch2/catch_test_macros.hpp>
#include <cstring>
#include <functional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "kernel/xboxkrnl/guest_types.h"
#include "temp_dir.h"

namespace qel::test {

// A kernel with the console's modules, whose exports are called as generated code calls them.
struct ExportFixture {
  // Start of the range for which the constructor sets up the function table. A test can register a
  // function of its own here and pass the address as a callback.
  static constexpr u32 kCode = 0x82000000;

  using AudioFactory = decltype(RuntimeConfig::audio_factory);
  using InputFactory = decltype(RuntimeConfig::input_factory);

  explicit ExportFixture(InputFactory input_factory = {}, AudioFactory audio_factory = {})
      : setup(runtime.Setup({.audio_factory = std::move(audio_factory),
                             .input_factory = std::move(input_factory),
                             .kernel_hook = kernel::InitializeKernel,
                             .tool_mode = true})) {
    REQUIRE(setup == 0);
    REQUIRE(dispatcher.InitializeFunctionTable(kCode, 0x10000, kCode, 0x10000, true));
  }

  // Most exports want to be called by a thread of the kernel.
  void OnThread(const std::function<void()>& work) {
    // `work` is captured by reference, and so may be its own captures: the wait below keeps the
    // caller's frame alive until the thread has ended.
    const auto thread = system::make_object<system::XHostThread>(kernel, 0, 0, [&] {
      work();
      return 0;
    });
    REQUIRE(thread->Create() == 0);
    thread->Wait(0, 0, 0, nullptr);
    thread->ReleaseHandle();
  }

  // Returns r3. Arguments are numbers, or results of New and its relatives. Several threads may
  // call it at once, so it must not use Catch's macros.
  template <typename... Args>
  u64 Call(const std::string& name, const Args&... args) {
    PPCFunc* const function = ppc::FindPPCFuncByName(("__imp__" + name).c_str());
    // An exception, since an unknown name has to be reported without Catch's macros.
    if (!function) throw std::invalid_argument(name);
    return Call(function, args...);
  }
  template <typename... Args>
  u64 Call(PPCFunc* function, const Args&... args) {
    PPCContext& ctx = *runtime::current_ppc_context();
    // The extra zero keeps the array from having no elements when there are no arguments.
    const u64 values[] = {ToArgument(args)..., 0};
    const u64 stack_pointer = ctx.r1.u64;
    // Room for the arguments that do not fit into registers. They are stored at r1 + 0x10 + 8 * i,
    // so the one with index 8 goes to r1 + 0x50, and the 0x100 bytes suffice up to index 29.
    ctx.r1.u64 -= 0x100;
    for (std::size_t i = 0; i < sizeof...(args); ++i) {
      if (i < std::size(ppc::ArgTranslator::kIntegerRegisters)) {
        (ctx.*ppc::ArgTranslator::kIntegerRegisters[i]).u64 = values[i];
      } else {
        memory::store_and_swap<u64>(memory.TranslateVirtual(ctx.r1.u32 + 0x10 + u32(i) * 8),
                                    values[i]);
      }
    }
    function(ctx, memory.virtual_membase());
    // Without this each call would leave the stack 0x100 bytes lower.
    ctx.r1.u64 = stack_pointer;
    return ctx.r3.u64;
  }

  // Values in guest memory.
  template <typename T>
  MappedPtr<T> NewArray(u32 count) {
    // Nothing here frees the block, so guest pointers stay usable for the rest of the test.
    const u32 address = memory.SystemHeapAlloc(count * sizeof(T));
    return {memory.TranslateVirtual<T*>(address), address};
  }
  template <typename T>
  MappedPtr<T> New(const T& value = {}) {
    const auto result = NewArray<T>(1);
    *result = value;
    return result;
  }
  MappedPtr<char> NewText(std::string_view text) {
    // The terminator is not written: the one byte more that is allocated has to be zero already.
    const auto result = NewArray<char>(u32(text.size()) + 1);
    std::memcpy(result.host_address(), text.data(), text.size());
    return result;
  }
  MappedPtr<kernel::xboxkrnl::X_ANSI_STRING> NewString(std::string_view text) {
    // Both lengths leave the terminator out. They are 16 bits wide, so texts must stay below 65536
    // bytes.
    const u16 size = static_cast<u16>(text.size());
    return New<kernel::xboxkrnl::X_ANSI_STRING>({size, size, NewText(text).guest_address()});
  }
  // How calls that create or open something take its name.
  MappedPtr<kernel::xboxkrnl::X_OBJECT_ATTRIBUTES> Name(std::string_view name, u32 attributes = 0,
                                                        u32 root = 0) {
    return New<kernel::xboxkrnl::X_OBJECT_ATTRIBUTES>(
        {root, NewString(name).guest_address(), attributes});
  }
  MappedPtr<be_u16> NewWideText(std::u16string_view text) {
    const auto result = NewArray<be_u16>(u32(text.size()) + 1);
    // Assigning one by one stores each character in big-endian order, which a plain memory copy
    // would not.
    for (std::size_t i = 0; i < text.size(); ++i) result.host_address()[i] = text[i];
    return result;
  }

  TempDir game;
  Runtime runtime{game.path(), {}, {}, {}, {}};
  // The order of these members matters. `Setup` runs while this one is initialised, after
  // `runtime` exists and before the members below ask it for the kernel, its memory and the
  // dispatcher.
  const X_STATUS setup;
  system::KernelState* const kernel = runtime.kernel_state();
  memory::Memory& memory = *kernel->memory();
  runtime::FunctionDispatcher& dispatcher = *kernel->function_dispatcher();

 private:
  template <typename T>
  static u64 ToArgument(const T& value) {
    // Pointers from `New` pass as guest addresses. Floating-point values pass as the bits of a
    // double, so 1.0f becomes 0x3FF0000000000000. Negative integers are sign-extended to 64 bits.
    if constexpr (requires { value.guest_address(); }) {
      return value.guest_address();
    } else if constexpr (std::is_floating_point_v<T>) {
      return std::bit_cast<u64>(double{value});
    } else {
      return static_cast<u64>(value);
    }
  }
};

}  // namespace qel::test
