#pragma once

// All that generated code needs of the runtime's guest processor. It is compiled into thousands of
// files, so it stays free of heavy headers.

#include <qel/platform/seh.h>
#include <qel/ppc/context.h>
#include <qel/ppc/jump_buffer.h>
#include <qel/ppc/memory.h>
#include <qel/ppc/single.h>
#include <qel/ppc/vector.h>
#include <qel/types.h>

#include <climits>
#include <cmath>
#include <cstdint>
#include <cstring>

#if !__has_builtin(__builtin_rotateleft32)
#include <bit>
#define __builtin_rotateleft32(value, count) std::rotl(static_cast<u32>(value), count)
#define __builtin_rotateleft64(value, count) std::rotl(static_cast<u64>(value), count)
#endif
#if !__has_builtin(__builtin_debugtrap)
#define __builtin_debugtrap() __asm__ volatile("int3")
#endif

namespace qel::runtime {

// The host function for a guest address that the calling module's own table does not hold. Never
// null: for an address that nobody registered it is a function that reports the call and ends the
// program.
PPCFunc* ResolveIndirectFunction(u32 guest_address);

}  // namespace qel::runtime
