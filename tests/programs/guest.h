#pragma once

#include "ppc_test_decls.h"

// Recompiled code needs no more than registers and some memory to address. The stack comes first.
inline constexpr u32 kStackSize = 0x10000;
alignas(32) inline u8 guest_memory[0x100000];

inline void Call(PPCFunc& function, u32 r3, u32 r4, u32 r5 = 0, u32 r6 = 0) {
  PPCContext context{};
  context.r1.u64 = kStackSize;
  context.r3.u64 = r3;
  context.r4.u64 = r4;
  context.r5.u64 = r5;
  context.r6.u64 = r6;
  function(context, guest_memory);
}
