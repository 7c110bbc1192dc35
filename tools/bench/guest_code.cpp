/*
 * Times an indirect guest call against a call through a host pointer, and a guest word's load and
 * store against the same work on a host variable. Both calls end in the same empty function, so
 * that the difference is the cost of finding it. The function table must be set up and hold that
 * function before the guest call is made.
 */
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xmemory.h>

#include <cstdlib>

#include "bench.h"
#include "hello_direct/hello_pch.h"

namespace qel::bench {
namespace {

// The empty asm statement counts as a side effect, so the compiler cannot drop calls to this
// function.
void EmptyFunction(PPCContext&, u8*) { asm volatile(""); }

}  // namespace

void guest_code() {
  memory::Memory memory;
  if (!memory.Initialize()) std::abort();
  runtime::ExportResolver exports;
  runtime::FunctionDispatcher dispatcher(&memory, &exports);
  if (!dispatcher.InitializeFunctionTable(QEL_CODE_BASE, QEL_CODE_SIZE, QEL_IMAGE_BASE,
                                          QEL_IMAGE_SIZE, true) ||
      !dispatcher.SetFunction(QEL_CODE_BASE, EmptyFunction)) {
    std::abort();
  }

  PPCContext ctx{};
  u8* base = memory.virtual_membase();
  // Read anew for each call, as a guest's function pointer is.
  PPCFunc* volatile pointer = EmptyFunction;
  volatile u32 guest_pointer = QEL_CODE_BASE;
  const double host_call = Measure([&] { pointer(ctx, base); });
  const double guest_call = Measure([&] { QEL_CALL_INDIRECT_FUNC(guest_pointer); });
  Print("call through a guest function pointer", guest_call, "a call through a host pointer",
        host_call);

  const u32 address = memory.SystemHeapAlloc(64);
  volatile u32 host_word = 0;
  // Swaps after the load and before the store, as big-endian guest words need on a little-endian
  // host. A count of 1 is held as 0x01000000 and swapped back before the next addition.
  const double host_access =
      Measure([&] { host_word = __builtin_bswap32(__builtin_bswap32(host_word) + 1); });
  const double guest_access = Measure([&] { QEL_STORE_U32(address, QEL_LOAD_U32(address) + 1); });
  Print("load and store of a guest word", guest_access, "the same in host memory", host_access);
}

}  // namespace qel::bench
