#pragma once

#include <qel/types.h>

struct PPCContext;

namespace qel::system {

struct XAPC;

// Prepares a record for a call on the thread whose guest record lies at `thread`. Without a normal
// routine it is a call in the kernel's mode, whatever `processor_mode` says.
void plKeInitializeApc(XAPC* apc, u32 thread, u32 kernel_routine, u32 rundown_routine,
                       u32 normal_routine, u32 processor_mode, u32 normal_context);

// Queues the call on its thread. 0 when the record is queued already, or its thread takes no calls.
u32 plKeInsertQueueApc(XAPC* apc, u32 argument1, u32 argument2, u32 priority_increment,
                       PPCContext* context);

}  // namespace qel::system
