#pragma once

#include <qel/ppc/context.h>
#include <qel/thread/host_code.h>
#include <qel/types.h>
#include <setjmp.h>

// The guest's setjmp and longjmp are the host's. Each guest jump buffer has a host one, which all
// threads and modules share: a fiber may jump on another thread than it called setjmp on, and a
// library may jump into the game.
//
// A function copies its registers to `env` before setjmp, and back from `env` after a longjmp.
namespace qel::ppc {

struct JumpBuffer {
  jmp_buf host;
  // What `env` held. A later setjmp of the function may have overwritten it, although the compiler
  // may assume that it is unchanged.
  PPCContext registers;
  PPCContext* env;
  thread::SehChain seh;
};

// Returns the host buffer, for setjmp.
jmp_buf& SaveRegisters(u32 guest_buffer, PPCContext& env);
// Ends the program if nothing called setjmp with the buffer.
[[noreturn]] void LongJump(u32 guest_buffer, int value);

}  // namespace qel::ppc
