/*
 * Gives recompiled functions their address layout, memory access and indirect calls. Loads and
 * stores add a 32-bit guest address to `base` and swap bytes, as guest memory is big-endian. An
 * indirect call takes a host pointer from the table right behind the image, or asks the runtime
 * when there is none.
 */
#pragma once

// What generated sources of a module include first, as far as this one needs it.

#define QEL_IMAGE_BASE 0x82000000ull
#define QEL_IMAGE_SIZE 0x20000ull
#define QEL_CODE_BASE 0x82010000ull
#define QEL_CODE_SIZE 0x1000ull
#define QEL_THUNK_RESERVE_SIZE 0x10000ull
#define QELCRT_HEAP 0

#include <qel/image_info.h>
#include <qel/ppc.h>

extern const qel::PPCImageInfo PPCImageConfig;
extern PPCFuncMapping PPCFuncMappings[];

#define DECLARE_QEL_FUNC(name) \
  QEL_EXTERN(name);            \
  QEL_EXTERN(__imp__##name)
// The body that follows belongs to `__imp__name`. `name` is a weak alias of it, so a strong
// definition elsewhere can replace it and still call this body.
#define DEFINE_QEL_FUNC(name)                                                        \
  extern "C" __attribute__((alias("__imp__" #name), weak, noinline)) QEL_FUNC(name); \
  QEL_EXTERN(__imp__##name)
#define QEL_FUNC_PROLOGUE() __builtin_assume(((size_t)base & 0x1F) == 0)

#define QEL_PHYS_HOST_OFFSET(addr) 0u
#define QEL_LOAD_U32(x) \
  __builtin_bswap32(*(volatile u32*)(base + (u32)(x) + QEL_PHYS_HOST_OFFSET(x)))
#define QEL_STORE_U32(x, y) \
  (*(volatile u32*)(base + (u32)(x) + QEL_PHYS_HOST_OFFSET(x)) = __builtin_bswap32(y))

// Each 4-byte instruction has an 8-byte entry, hence the factor 2: 0x82010040 lies 0x40 into the
// code, so its entry is at base + 0x82020080.
#define QEL_LOOKUP_FUNC(x, y) \
  (*(PPCFunc**)(x + QEL_IMAGE_BASE + QEL_IMAGE_SIZE + (u64(u32(y) - QEL_CODE_BASE) * 2)))
// A target below the code base wraps to a large number, so one comparison checks both ends:
// 0x82000400 gives 0xFFFF0400, above the limit of 0x11000, and goes to the resolver.
#define QEL_CALL_INDIRECT_FUNC(x)                                                                  \
  do {                                                                                             \
    uint32_t qel_indirect_target_ = (uint32_t)(x);                                                 \
    PPCFunc* qel_indirect_func_ = nullptr;                                                         \
    if ((uint32_t)(qel_indirect_target_ - QEL_CODE_BASE) < QEL_CODE_SIZE + QEL_THUNK_RESERVE_SIZE) \
        [[likely]] {                                                                               \
      qel_indirect_func_ = QEL_LOOKUP_FUNC(base, qel_indirect_target_);                            \
    }                                                                                              \
    if (!qel_indirect_func_) [[unlikely]] {                                                        \
      ctx.last_indirect_target = qel_indirect_target_;                                             \
      qel_indirect_func_ = qel::runtime::ResolveIndirectFunction(qel_indirect_target_);            \
    }                                                                                              \
    qel_indirect_func_(ctx, base);                                                                 \
  } while (0)
