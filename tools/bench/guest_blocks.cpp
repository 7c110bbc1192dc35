/*
 * Times the runtime's guest versions of memcpy, memset and memchr against the host's, for sizes
 * from 64 bytes to 1 MiB. Both sides work on the same two blocks of guest memory: guest functions
 * get guest addresses in registers, host functions the translated pointers. Within a size the
 * order matters, because the search relies on the fill before it.
 */
#include <fmt/core.h>
#include <qel/ppc/context.h>
#include <qel/system/xmemory.h>

#include <cstdlib>
#include <cstring>

#include "bench.h"

QEL_EXTERN(qelcrt_memchr);
QEL_EXTERN(qelcrt_memcpy);
QEL_EXTERN(qelcrt_memset);

namespace qel::bench {
namespace {

// Called where the compiler cannot see what they are, as recompiled code calls the runtime's.
void* (*volatile host_memcpy)(void*, const void*, std::size_t) = std::memcpy;
void* (*volatile host_memset)(void*, int, std::size_t) = std::memset;
const void* (*volatile host_memchr)(const void*, int, std::size_t) = std::memchr;

}  // namespace

void guest_blocks() {
  memory::Memory memory;
  if (!memory.Initialize()) std::abort();
  constexpr u32 kLargest = 1 << 20;
  const u32 guest_dest = memory.SystemHeapAlloc(kLargest);
  const u32 guest_source = memory.SystemHeapAlloc(kLargest);
  u8* const base = memory.virtual_membase();
  u8* const dest = memory.TranslateVirtual(guest_dest);
  const u8* const source = memory.TranslateVirtual(guest_source);
  PPCContext ctx{};
  // The arguments go into r3 to r5, as the PowerPC calling convention has it. They are set anew
  // for each call, since a function returns its result in r3.
  const auto call = [&](PPCFunc* function, u32 first, u32 second, u32 third) {
    ctx.r3.u64 = first;
    ctx.r4.u64 = second;
    ctx.r5.u64 = third;
    function(ctx, base);
  };

  for (const u32 size : {64u, 4096u, 65536u, kLargest}) {
    const auto print = [&](const char* what, double time, double host_time) {
      Print(fmt::format("{} bytes {}", size, what).c_str(), time, "the host's", host_time);
    };
    print("copied", Measure([&] { call(qelcrt_memcpy, guest_dest, guest_source, size); }),
          Measure([&] { host_memcpy(dest, source, size); }));
    // Filling with 0 leaves no byte of value 1, so the searches below must pass over the whole
    // size instead of stopping early.
    print("filled", Measure([&] { call(qelcrt_memset, guest_dest, 0, size); }),
          Measure([&] { host_memset(dest, 0, size); }));
    print("searched", Measure([&] { call(qelcrt_memchr, guest_dest, 1, size); }),
          Measure([&] { host_memchr(dest, 1, size); }));
  }
}

}  // namespace qel::bench
