#pragma once

#include <qel/types.h>

struct PPCContext;

namespace qel::system {

struct XAPC;

// Initialises an APC for the thread whose guest record is at `thread`. Without a normal routine it
// is a kernel-mode APC, regardless of `processor_mode`.
void plKeInitializeApc(XAPC* apc, u32 thread, u32 kernel_routine, u32 rundown_routine,
                       u32 normal_routine, u32 processor_mode, u32 normal_context);

// Queues the APC to its thread. Returns 0 when it is queued already, or its thread accepts no APCs.
u32 plKeInsertQueueApc(XAPC* apc, u32 argument1, u32 argument2, u32 priority_increment,
                       PPCContext* context);

}  // namespace qel::system
