#pragma once

#include <qel/memory/byte_order.h>
#include <qel/system/guest_records.h>
#include <qel/types.h>

struct PPCContext;

namespace qel::system {

// A deferred procedure call (DPC) of the guest.
struct X_KDPC {
  u8 type;
  u8 importance;
  u8 unknown_02[2];
  X_LIST_ENTRY queue;  // zero while it is in none
  be_u32 routine;
  be_u32 context;
  be_u32 arguments[2];
};
static_assert(sizeof(X_KDPC) == 28);

// Each processor, and so each thread, has a queue of its own, whose calls it runs when its
// interrupt level is low again. These functions act on the calling thread's queue.

// False if the record is in a queue already.
bool QueueDeferredCall(X_KDPC* dpc, u32 argument1, u32 argument2);
// Takes the record out of whatever queue it is in. False if it is in none.
bool RemoveDeferredCall(X_KDPC* dpc);
// Runs what is queued, and what the calls queue meanwhile. Does nothing in an interrupt.
void RunDeferredCalls();
// The same after an interrupt. On the console one processor gets all interrupts, so what they have
// queued never runs on two threads at once.
void RunInterruptCalls();

// After the thread has ended. What it left behind at a raised level is run by the next that runs
// such calls.
void AbandonDeferredCalls(PPCContext* context);

}  // namespace qel::system
