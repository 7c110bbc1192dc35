#pragma once

#include <qel/platform.h>
#include <qel/types.h>
#include <simde/x86/sse2.h>

#include <cstdint>

// The registers of one guest hardware thread, under the names that generated code uses. All of them
// are plain values: the guest's setjmp, traps and saved threads copy them as a whole.

// One 64-bit register; the narrow views are its low part.
union PPCRegister {
  std::uint64_t u64;
  std::int64_t s64;
  std::uint32_t u32;
  std::int32_t s32;
  std::uint16_t u16;
  std::int16_t s16;
  std::uint8_t u8;
  std::int8_t s8;
  float f32;
  double f64;
};

// A vector register is kept as one 128-bit number in host order, so its elements count backwards:
// the guest's first word is u32[3] and its first byte u8[15].
union alignas(16) PPCVRegister {
  std::uint8_t u8[16];
  std::int8_t s8[16];
  std::uint16_t u16[8];
  std::int16_t s16[8];
  std::uint32_t u32[4];
  std::int32_t s32[4];
  std::uint64_t u64[2];
  float f32[4];
};

struct PPCXERRegister {
  u8 so;
  u8 ov;
  u8 ca;
};

namespace qel::platform {

// The floating-point control and status word of the host thread.
struct FPSCRPlatform {
  static u32 getcsr() {
    u32 value;
    __asm__ volatile("stmxcsr %0" : "=m"(value));
    return value;
  }

  // Taken by reference and marked as touching memory, so that the compiler computes and stores what
  // belongs to the old mode before the change, and loads what belongs to the new one after it.
  static void setcsr(const u32& value) { __asm__ volatile("ldmxcsr %0" : : "m"(value) : "memory"); }

  // Guest code never expects a host signal for an inexact or invalid operation.
  static void InitHostExceptions(u32& value) { value |= 0x1F80; }
};

}  // namespace qel::platform

namespace qel::ppc {

// One field of the condition register. Each flag is 0 or 1.
struct CRRegister {
  u8 lt;
  u8 gt;
  u8 eq;
  u8 so;

  u32 raw() const { return lt << 3 | gt << 2 | eq << 1 | so; }

  void set_raw(u32 value) {
    lt = value >> 3 & 1;
    gt = value >> 2 & 1;
    eq = value >> 1 & 1;
    so = value & 1;
  }

  template <typename T>
  void compare(T left, T right, const PPCXERRegister& xer) {
    lt = left < right;
    gt = left > right;
    eq = left == right;
    so = xer.so;
  }

  // Operands that cannot be ordered, because one is not a number, set only the last flag.
  void compare(double left, double right) {
    lt = left < right;
    gt = left > right;
    so = __builtin_isunordered(left, right);
    eq = !(lt | gt | so);
  }

  // The result of a vector comparison: `lt` is set when it is true for all elements, `eq` when it
  // is true for none.
  void setFromMask(simde__m128 mask, int all) { SetFromBits(simde_mm_movemask_ps(mask), all); }
  void setFromMask(simde__m128i mask, int all) { SetFromBits(simde_mm_movemask_epi8(mask), all); }

 private:
  void SetFromBits(int bits, int all) {
    lt = bits == all;
    gt = 0;
    eq = bits == 0;
    so = 0;
  }
};

// The guest's floating-point status and control register. Rounding mode and denormal handling are
// applied to the host's control word. Scalar code preserves denormals and vector code flushes them,
// so generated code switches between the two. While guest code runs, `csr` equals the guest bits in
// the host's control word, so code that binds another register context to a thread must synchronise
// them.
struct FPSCRRegister {
  static constexpr u32 kRoundingMask = 0x6000;
  static constexpr u32 kFlushMask = 0x8040;  // results to zero, operands to zero
  static constexpr u32 kGuestMask = kRoundingMask | kFlushMask;

  u32 csr;
  // The lowest byte as the guest wrote it: exception enables and a mode that have no effect here.
  u8 controls;

  static u32 getcsr() { return platform::FPSCRPlatform::getcsr(); }
  static void setcsr(const u32& value) { platform::FPSCRPlatform::setcsr(value); }

  // Needed once on each host thread, before its first guest instruction.
  void InitHost() {
    csr = getcsr();
    platform::FPSCRPlatform::InitHostExceptions(csr);
    setcsr(csr);
  }

  // Brings back the guest's part of an earlier control word and leaves the host's part alone.
  void restoreGuestBits(u32 bits) {
    csr = (getcsr() & ~kGuestMask) | (bits & kGuestMask);
    setcsr(csr);
  }

  u32 loadFromHost() {
    csr = getcsr();
    return (controls & ~3u) | SwapRounding(csr >> 13 & 3);
  }

  void storeFromGuest(u32 value) {
    controls = static_cast<u8>(value);
    csr = (getcsr() & ~kRoundingMask) | SwapRounding(value & 3) << 13;
    setcsr(csr);
  }

  // Generated code requests a mode in every loop. `csr` caches the mode, so this is only a memory
  // test; the host's control word is accessed only for a change.
  void enableFlushMode() {
    if ((csr & kFlushMask) == kFlushMask) [[likely]]
      return;
    csr = getcsr();
    enableFlushModeUnconditional();
  }
  void disableFlushMode() {
    if ((csr & kFlushMask) == 0) [[likely]]
      return;
    csr = getcsr();
    disableFlushModeUnconditional();
  }

  // For a change that is known to be necessary, in code where `csr` is up to date.
  void enableFlushModeUnconditional() {
    csr |= kFlushMask;
    setcsr(csr);
  }
  void disableFlushModeUnconditional() {
    csr &= ~kFlushMask;
    setcsr(csr);
  }

 private:
  // Guest and host number the directions nearest, zero, up, down and nearest, down, up, zero.
  static constexpr u32 SwapRounding(u32 mode) { return mode ^ (mode & 1) << 1; }
};

}  // namespace qel::ppc

using PPCCRRegister = qel::ppc::CRRegister;
using PPCFPSCRRegister = qel::ppc::FPSCRRegister;

// r3 is first, because it holds the first argument and every result.
struct alignas(64) PPCContext {
  PPCRegister r3, r0, r1, r2, r4, r5, r6, r7, r8, r9, r10, r11, r12, r13, r14, r15;
  PPCRegister r16, r17, r18, r19, r20, r21, r22, r23, r24, r25, r26, r27, r28, r29, r30, r31;
  u64 lr;
  PPCRegister ctr;
  PPCXERRegister xer;
  // What the last load-and-reserve saw in memory, in guest byte order.
  PPCRegister reserved;
  u32 msr;
  PPCCRRegister cr0, cr1, cr2, cr3, cr4, cr5, cr6, cr7;
  PPCFPSCRRegister fpscr;
  // The target of the last indirect call that was not in its module's table.
  u32 last_indirect_target;
  PPCRegister f0, f1, f2, f3, f4, f5, f6, f7, f8, f9, f10, f11, f12, f13, f14, f15;
  PPCRegister f16, f17, f18, f19, f20, f21, f22, f23, f24, f25, f26, f27, f28, f29, f30, f31;
  PPCVRegister v0, v1, v2, v3, v4, v5, v6, v7, v8, v9, v10, v11, v12, v13, v14, v15;
  PPCVRegister v16, v17, v18, v19, v20, v21, v22, v23, v24, v25, v26, v27, v28, v29, v30, v31;
  PPCVRegister v32, v33, v34, v35, v36, v37, v38, v39, v40, v41, v42, v43, v44, v45, v46, v47;
  PPCVRegister v48, v49, v50, v51, v52, v53, v54, v55, v56, v57, v58, v59, v60, v61, v62, v63;
  PPCVRegister v64, v65, v66, v67, v68, v69, v70, v71, v72, v73, v74, v75, v76, v77, v78, v79;
  PPCVRegister v80, v81, v82, v83, v84, v85, v86, v87, v88, v89, v90, v91, v92, v93, v94, v95;
  PPCVRegister v96, v97, v98, v99, v100, v101, v102, v103, v104, v105, v106, v107, v108, v109;
  PPCVRegister v110, v111, v112, v113, v114, v115, v116, v117, v118, v119, v120, v121, v122, v123;
  PPCVRegister v124, v125, v126, v127;
};

// Every recompiled function and every export: the caller's registers, and the host address of guest
// address 0.
using PPCFunc = void(PPCContext& ctx, u8* base);

#define QEL_FUNC(name) \
  void name([[maybe_unused]] PPCContext& __restrict ctx, [[maybe_unused]] uint8_t* base)
#define QEL_EXTERN(name) extern "C" QEL_FUNC(name)
