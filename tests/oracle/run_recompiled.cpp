/*
 * Runs one generated function on a guest state and returns the state it leaves. The registers of a
 * copy are spread into a context, the function works on the copy's memory in place, and the same
 * register walk then brings the context back, so both directions share one mapping.
 */
#include "oracle/recompiled.h"

namespace qel::oracle {
namespace {

// Calls function(register of the context, register of the state) for every pair.
template <typename Context, typename State, typename Function>
void ForEachRegister(Context& context, State& state, Function function) {
  static_assert(offsetof(PPCContext, f31) == offsetof(PPCContext, f0) + 31 * sizeof(PPCRegister));
  static_assert(offsetof(PPCContext, v127) ==
                offsetof(PPCContext, v0) + 127 * sizeof(PPCVRegister));
  auto* const r = &context.r3;  // It precedes r0.
  // The context holds r3, r0, r1, r2, r4 and so on: number 0 is at index 1, number 3 at index 0,
  // and from 4 on both agree.
  for (int i = 0; i < 32; ++i) function(r[i == 3 ? 0 : i < 3 ? i + 1 : i].u64, state.r[i]);
  for (int i = 0; i < 32; ++i) function((&context.f0)[i].u64, state.f[i]);
  function(context.lr, state.lr);
  function(context.ctr.u64, state.ctr);
}

PPCContext MakeContext(GuestState& state) {
  PPCContext context{};
  ForEachRegister(context, state, [](u64& value, const be_u64& stored) { value = stored; });
  for (int i = 0; i < 128; ++i) {
    // Vectors lie reversed in the context: guest byte 0 becomes u8[15].
    for (int byte = 0; byte < 16; ++byte) (&context.v0)[i].u8[15 - byte] = state.v[i].bytes[byte];
  }
  for (int i = 0; i < 8; ++i) (&context.cr0)[i].set_raw(state.cr >> (28 - 4 * i));
  context.xer = {static_cast<u8>(state.xer >> 31), static_cast<u8>(state.xer >> 30 & 1),
                 static_cast<u8>(state.xer >> 29 & 1)};
  return context;
}

void ReadContext(PPCContext& context, GuestState& state) {
  ForEachRegister(context, state, [](u64 value, be_u64& stored) { stored = value; });
  for (int i = 0; i < 128; ++i) {
    for (int byte = 0; byte < 16; ++byte) state.v[i].bytes[byte] = (&context.v0)[i].u8[15 - byte];
  }
  u32 cr = 0;
  for (int i = 0; i < 8; ++i) cr = cr << 4 | (&context.cr0)[i].raw();
  state.cr = cr;
  state.xer = u32{context.xer.so} << 31 | u32{context.xer.ov} << 30 | u32{context.xer.ca} << 29;
}

}  // namespace

GuestState RunRecompiled(PPCFunc* function, const GuestState& before) {
  // Generated code takes an aligned address for the guest's.
  alignas(128) GuestState state = before;
  PPCContext context = MakeContext(state);
  const u32 host_mode = PPCFPSCRRegister::getcsr();
  context.fpscr.InitHost();
  context.fpscr.storeFromGuest(static_cast<u32>(before.fpscr));
  // The base is shifted so that guest address kStateAddress meets the first byte of the copy.
  function(context, reinterpret_cast<u8*>(&state) - kStateAddress);
  // Has to be read before the host's own mode returns. Only the two rounding bits are kept.
  state.fpscr = context.fpscr.loadFromHost() & 3;
  PPCFPSCRRegister::setcsr(host_mode);
  ReadContext(context, state);
  return state;
}

}  // namespace qel::oracle
