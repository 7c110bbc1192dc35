#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

#include <cstddef>

// Records of the guest's kernel in guest memory. Guest code reads them directly, so every offset is
// fixed and every value is big-endian unless its comment says otherwise.
namespace qel::system {

// A link of a circular doubly linked list; an empty head points to itself.
struct X_LIST_ENTRY {
  be_u32 flink;
  be_u32 blink;
};
static_assert(sizeof(X_LIST_ENTRY) == 8);

enum DispatcherType : u8 {
  kNotificationEvent = 0,
  kSynchronizationEvent = 1,
  kMutant = 2,
  kSemaphore = 5,
  kThread = 6,
  kNotificationTimer = 8,
  kSynchronizationTimer = 9,
};

// What every object starts with that guest code can wait on.
struct X_DISPATCH_HEADER {
  u8 type;  // a DispatcherType
  u8 absolute;
  u8 size;
  u8 inserted;
  be_u32 signal_state;
  X_LIST_ENTRY wait_list;
};
static_assert(sizeof(X_DISPATCH_HEADER) == 16);

struct X_KSEMAPHORE {
  X_DISPATCH_HEADER header;
  be_u32 limit;
};
static_assert(sizeof(X_KSEMAPHORE) == 20);

struct X_KSPINLOCK {
  be_u32 owner;
};

// A recursive lock of guest code, which calls the kernel only when it has to wait.
struct X_RTL_CRITICAL_SECTION {
  X_DISPATCH_HEADER event;
  be_u32 lock_count;  // 0xFFFFFFFF: free
  be_u32 recursion_count;
  be_u32 owning_thread;
};
static_assert(sizeof(X_RTL_CRITICAL_SECTION) == 28);

// A process of the guest: the title, the system, and one for everything idle.
struct X_KPROCESS {
  X_KSPINLOCK thread_list_lock;
  X_LIST_ENTRY thread_list;
  be_u32 quantum;
  be_u32 unknown_10;
  be_u32 thread_count;
  u8 unknown_18[4];
  be_u32 default_stack_size;
  be_u32 tls_raw_data_address;
  be_u32 tls_data_size;
  be_u32 tls_raw_data_size;
  be_u16 tls_slot_bytes;
  u8 unknown_2E;
  u8 process_type;
  be_u32
      free_tls_slots[8];  // a set bit is a free slot; slot 0 is the highest bit of the first word
  be_u32 unknown_50;
  X_LIST_ENTRY unknown_54;
  be_u32 unknown_5C;
};
static_assert(sizeof(X_KPROCESS) == 96);
static_assert(offsetof(X_KPROCESS, default_stack_size) == 28);
static_assert(offsetof(X_KPROCESS, process_type) == 47);
static_assert(offsetof(X_KPROCESS, free_tls_slots) == 48);

struct X_OBJECT_TYPE {
  u8 unknown_00[24];
  char tag[4];
};
static_assert(sizeof(X_OBJECT_TYPE) == 28);

// The kernel's own data, as far as its exported variables and records of the guest point to it.
struct X_KERNEL_GLOBALS {
  X_OBJECT_TYPE thread_type;
  X_OBJECT_TYPE event_type;
  X_OBJECT_TYPE mutant_type;
  X_OBJECT_TYPE semaphore_type;
  X_OBJECT_TYPE timer_type;
  X_OBJECT_TYPE io_completion_type;
  X_OBJECT_TYPE io_device_type;
  X_OBJECT_TYPE io_file_type;
  X_OBJECT_TYPE directory_type;
  X_OBJECT_TYPE symbolic_link_type;
  X_DISPATCH_HEADER default_object;
  X_KPROCESS idle_process;
  X_KPROCESS title_process;
  X_KPROCESS system_process;
  u8 unknown_248[8];
  X_KSPINLOCK tls_lock;  // guards the processes' free_tls_slots
  X_DISPATCH_HEADER unknown_254;
};
static_assert(sizeof(X_KERNEL_GLOBALS) == 612);
static_assert(offsetof(X_KERNEL_GLOBALS, default_object) == 280);
static_assert(offsetof(X_KERNEL_GLOBALS, title_process) == 392);
static_assert(offsetof(X_KERNEL_GLOBALS, tls_lock) == 592);

// The processor as its running thread sees it; r13 of that thread holds the address.
struct X_KPCR {
  be_u32 tls_static_address;
  u8 unknown_04[0x8];
  u8 dpc_process_type;  // replaces the process type while in_dpc is set
  u8 unknown_0D[0xB];
  u8 current_irql;
  u8 unknown_19[0x17];
  be_u64 self;
  u64 host_context;  // the thread's PPCContext, host byte order: only the runtime reads it
  u8 unknown_40[0x30];
  be_u32 stack_base;
  be_u32 stack_limit;
  u8 unknown_78[0x88];
  be_u32 current_thread;
  u8 unknown_104[0x8];
  u8 active_cpu;
  u8 unknown_10D[0x43];
  be_u32 in_dpc;
  X_LIST_ENTRY deferred_calls;  // zero until the first one
  u8 unknown_15C[0x14C];
  be_u32 processor_block;
  u8 unknown_2AC[0x2C];
};
static_assert(sizeof(X_KPCR) == 0x2D8);
static_assert(offsetof(X_KPCR, current_irql) == 0x18);
static_assert(offsetof(X_KPCR, host_context) == 0x38);
static_assert(offsetof(X_KPCR, stack_base) == 0x70);
static_assert(offsetof(X_KPCR, current_thread) == 0x100);
static_assert(offsetof(X_KPCR, active_cpu) == 0x10C);
static_assert(offsetof(X_KPCR, in_dpc) == 0x150);
static_assert(offsetof(X_KPCR, processor_block) == 0x2A8);

// A thread as the guest's kernel sees it.
struct X_KTHREAD {
  X_DISPATCH_HEADER header;
  X_LIST_ENTRY mutants;
  u8 unknown_18[0x28];
  X_LIST_ENTRY timer_wait_list;
  be_u32 timer_thread;
  be_u32 timer_wait_next;
  u8 unknown_50[4];
  u8 unknown_54[4];
  u8 unknown_58[4];
  be_u32 stack_base;
  be_u32 stack_limit;
  be_u32 stack_kernel;
  be_u32 tls_address;
  u8 unknown_6C;
  u8 unknown_6D[3];
  u8 priority;
  u8 unknown_71;
  u8 process_type;
  u8 process_type_copy;
  X_LIST_ENTRY apc_queues[2];  // by processor mode: kernel, user; guarded by apc_lock
  be_u32 process;
  u8 unknown_88[3];
  u8 may_queue_apcs;
  X_KSPINLOCK apc_lock;
  u8 unknown_90[0xC];
  u8 unknown_9C[4];
  u8 unknown_A0[0x10];
  i32 critical_regions;  // host byte order; APCs are delivered only while it is 0
  u8 unknown_B4[8];
  u8 suspend_count;
  u8 unknown_BD;
  u8 terminated;
  u8 active_cpu;
  be_u32 processor_block[2];
  u8 unknown_C8[8];
  be_u32 stack_allocation_base;
  u8 unknown_D4[0x3C];
  X_LIST_ENTRY process_threads;
  u8 unknown_118[0x18];
  be_u64 create_time;
  u8 unknown_138[8];
  be_u32 exit_status;
  X_LIST_ENTRY timers;
  be_u32 thread_id;
  be_u32 start_address;
  X_LIST_ENTRY unknown_154;
  u8 unknown_15C[4];
  be_u32 last_error;
  be_u32 fiber;  // the record of the fiber that runs; 0: the thread is none
  u8 unknown_168[4];
  be_u32 creation_flags;
  u8 unknown_170[0xC];
  be_u32 unknown_17C;
  u8 unknown_180[0x930];
};
static_assert(sizeof(X_KTHREAD) == 0xAB0);
static_assert(offsetof(X_KTHREAD, timer_wait_list) == 0x40);
static_assert(offsetof(X_KTHREAD, stack_base) == 0x5C);
static_assert(offsetof(X_KTHREAD, priority) == 0x70);
static_assert(offsetof(X_KTHREAD, apc_queues) == 0x74);
static_assert(offsetof(X_KTHREAD, may_queue_apcs) == 0x8B);
static_assert(offsetof(X_KTHREAD, unknown_9C) == 0x9C);
static_assert(offsetof(X_KTHREAD, critical_regions) == 0xB0);
static_assert(offsetof(X_KTHREAD, suspend_count) == 0xBC);
static_assert(offsetof(X_KTHREAD, active_cpu) == 0xBF);
static_assert(offsetof(X_KTHREAD, stack_allocation_base) == 0xD0);
static_assert(offsetof(X_KTHREAD, process_threads) == 0x110);
static_assert(offsetof(X_KTHREAD, create_time) == 0x130);
static_assert(offsetof(X_KTHREAD, exit_status) == 0x140);
static_assert(offsetof(X_KTHREAD, thread_id) == 0x14C);
static_assert(offsetof(X_KTHREAD, last_error) == 0x160);
static_assert(offsetof(X_KTHREAD, fiber) == 0x164);
static_assert(offsetof(X_KTHREAD, creation_flags) == 0x16C);
static_assert(offsetof(X_KTHREAD, unknown_17C) == 0x17C);

// An asynchronous procedure call, queued on one thread. See qel/system/apc.h.
struct XAPC {
  u8 type;
  u8 unknown_01;
  u8 processor_mode;
  u8 inserted;
  be_u32 thread;
  X_LIST_ENTRY queue;
  be_u32 kernel_routine;
  be_u32 rundown_routine;
  be_u32 normal_routine;
  be_u32 normal_context;
  be_u32 arguments[2];
};
static_assert(sizeof(XAPC) == 40);

// The result of an overlapped call.
struct XAM_OVERLAPPED {
  be_u32 result;
  be_u32 length;
  be_u32 context;  // the handle of the thread that started the call
  be_u32 event;
  be_u32 completion_routine;
  be_u32 completion_context;
  be_u32 extended_error;
};
static_assert(sizeof(XAM_OVERLAPPED) == 28);

// A loaded module. The record's address is the module's handle.
struct X_LDR_DATA_TABLE_ENTRY {
  u8 unknown_00[0x18];
  be_u32 dll_base;
  be_u32 image_base;
  u8 unknown_20[0x18];
  be_u32 image_size;
  be_u32 entry_point;
  be_u16 load_count;
  u8 unknown_42[6];
  be_u32 handle;
  u8 unknown_4C[0xC];
  be_u32 xex_header;
  u8 unknown_5C[8];
};
static_assert(sizeof(X_LDR_DATA_TABLE_ENTRY) == 100);
static_assert(offsetof(X_LDR_DATA_TABLE_ENTRY, dll_base) == 0x18);
static_assert(offsetof(X_LDR_DATA_TABLE_ENTRY, image_size) == 0x38);
static_assert(offsetof(X_LDR_DATA_TABLE_ENTRY, handle) == 0x48);
static_assert(offsetof(X_LDR_DATA_TABLE_ENTRY, xex_header) == 0x58);

}  // namespace qel::system
