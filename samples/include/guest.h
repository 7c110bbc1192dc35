#pragma once

// For guest programs in C, which scripts/guestcc builds. A program defines `int guest_main(void)`;
// its result is the exit value. A library defines `int guest_main(void* module, u32 reason)` and
// returns 0 to refuse.
//
// What takes more than eight arguments, or numbers of 64 bits, is called through GUEST_CALL: the
// console passes these differently from this compiler.

typedef unsigned char u8;
typedef unsigned short u16;
typedef unsigned int u32;
typedef unsigned long long u64;
typedef int i32;
typedef long long i64;
typedef u32 HANDLE;

// Calls a function with up to 12 arguments, each converted to 64 bits. Cast pointers to u32.
#define GUEST_CALL(function, ...) guest_call((void*)(function), (const u64[12]){__VA_ARGS__})
u32 guest_call(void* function, const u64* arguments);

// Defines `name` as an entry point for a thread, with a stack frame like those of the console's own
// compiler.
#define GUEST_ENTRY(name, function)                         \
  __asm__(                                                  \
      ".section .text.entry,\"ax\",@progbits\n"             \
      ".globl " #name "\n.type " #name ",@function\n" #name \
      ":\n"                                                 \
      "mflr 12\nstw 12,-8(1)\nstwu 1,-112(1)\n"             \
      "bl " #function                                       \
      "\n"                                                  \
      "addi 1,1,112\nlwz 12,-8(1)\nmtlr 12\nblr\n"          \
      ".size " #name ",.-" #name "\n.text\n");              \
  extern char name[]

// Exports a function of a library under an ordinal and under its name.
#define GUEST_EXPORT(ordinal, function)                                     \
  __asm__(".section .exports,\"\",@progbits\n.long " #ordinal "," #function \
          "\n.asciz \"" #function "\"\n.p2align 2\n.text\n")

// A variable of which each thread has its own: define it with the first, use it through the second.
#define GUEST_THREAD_LOCAL __attribute__((section(".tls")))
#define GUEST_LOCAL(variable) \
  (*(__typeof__(variable)*)(guest_thread_data() + ((char*)&(variable) - guest_tls)))
extern char guest_tls[];
static inline char* guest_thread_data(void) {
  char* data;
  __asm__("lwz %0,0(13)" : "=r"(data));
  return data;
}

// Output.
void OutputDebugStringA(const char* text);
u32 DbgPrint(const char* format, ...);  // at most seven 32-bit arguments

// Threads. A thread that is created suspended waits for NtResumeThread. With `startup` it starts
// there, with `start` and `context` as arguments.
#define CREATE_SUSPENDED 1u
u32 ExCreateThread(HANDLE* handle, u32 stack_size, u32* thread_id, void* startup, void* start,
                   void* context, u32 flags);
void ExTerminateThread(i32 exit_code);
u32 NtResumeThread(HANDLE thread, u32* suspend_count);
// Times count 100 ns; negative ones from now on.
u32 KeDelayExecutionThread(u32 mode, u32 alertable, const i64* interval);
void KeQuerySystemTime(u64* time);
// Calls `routine(context, argument1, argument2)` on the thread, in its next alertable delay or
// wait.
#define CURRENT_THREAD 0xFFFFFFFEu
u32 NtQueueApcThread(HANDLE thread, void* routine, u32 context, u32 argument1, u32 argument2);
u32 KeTlsAlloc(void);
u32 KeTlsFree(u32 slot);
u32 KeTlsGetValue(u32 slot);
u32 KeTlsSetValue(u32 slot, u32 value);
typedef struct {
  u32 words[7];
} CRITICAL_SECTION;
void RtlInitializeCriticalSection(CRITICAL_SECTION* section);
void RtlEnterCriticalSection(CRITICAL_SECTION* section);
void RtlLeaveCriticalSection(CRITICAL_SECTION* section);

// Objects.
u32 NtClose(HANDLE handle);
u32 NtCreateEvent(HANDLE* handle, void* attributes, u32 type, u32 signalled);
u32 NtSetEvent(HANDLE event, u32* previous_state);
u32 NtWaitForSingleObjectEx(HANDLE object, u32 mode, u32 alertable, const i64* timeout);
u32 NtCreateTimer(HANDLE* handle, void* attributes, u32 type);
u32 NtSetTimerEx(HANDLE timer, const i64* due_time, void* routine, u32 mode, u32 context,
                 u32 resume, u32 period_ms, u8* previous_state);

// Memory.
u32 NtAllocateVirtualMemory(void** address, u32* size, u32 type, u32 protect, u32 debug);
u32 NtFreeVirtualMemory(void** address, u32* size, u32 type, u32 debug);
#define PAGE_READWRITE 4u
void* MmAllocatePhysicalMemory(u32 flags, u32 size, u32 protect);
u32 MmGetPhysicalAddress(void* address);

// The GPU. The ring has 8 << size_log2 bytes; its pointers count words. The callback's source is 0
// for a vblank and 1 for an INTERRUPT packet.
#define GPU_WRITE_POINTER 0x7FC80714u
// The recompiler takes a store that is followed by `eieio` for a device's register write.
static inline void guest_write_register(u32 address, u32 value) {
  __asm__ volatile("stw %0,0(%1)\neieio" ::"r"(value), "b"(address) : "memory");
}
void VdInitializeRingBuffer(u32 physical_address, u32 size_log2);
void VdEnableRingBufferRPtrWriteBack(u32 physical_address, u32 block_size_log2);
void VdSetGraphicsInterruptCallback(void (*callback)(u32 source, u32 data), u32 data);
// Through GUEST_CALL: (64 words of the ring, the front buffer's 6 fetch words, 0, 0, 0, &address,
// &format, &color_space, &width, &height).
void VdSwap(void);

// Files.
#define INVALID_HANDLE_VALUE 0xFFFFFFFFu
#define GENERIC_READ 0x80000000u
#define GENERIC_WRITE 0x40000000u
#define CREATE_ALWAYS 2u
#define OPEN_EXISTING 3u
HANDLE CreateFileA(const char* path, u32 access, u32 share, void* security, u32 disposition,
                   u32 flags, HANDLE pattern);
u32 ReadFile(HANDLE file, void* buffer, u32 size, u32* read, void* overlapped);
u32 WriteFile(HANDLE file, const void* buffer, u32 size, u32* written, void* overlapped);
u32 CloseHandle(HANDLE handle);

// The same of the kernel.
#define SYNCHRONIZE 0x00100000u
#define OBJECT_CASE_INSENSITIVE 0x40u
#define FILE_SHARE_READ 1u
#define FILE_SYNCHRONOUS 0x20u
typedef struct {
  u16 length;
  u16 capacity;
  const char* text;
} ANSI_STRING;
typedef struct {
  HANDLE folder;
  const ANSI_STRING* name;
  u32 flags;
} OBJECT_ATTRIBUTES;
typedef struct {
  u32 status;
  u32 information;
} IO_STATUS;
u32 NtOpenFile(HANDLE* file, u32 access, const OBJECT_ATTRIBUTES* attributes, IO_STATUS* status,
               u32 share, u32 options);
u32 NtReadFile(HANDLE file, HANDLE event, void* routine, void* context, IO_STATUS* status,
               void* buffer, u32 size, const u64* offset);

// Requests that complete later. The routine is called like that of NtQueueApcThread.
typedef struct {
  u32 result;
  u32 length;
  u32 context;
  HANDLE event;
  void* completion_routine;
  u32 completion_context;
  u32 extended_error;
} OVERLAPPED;
u32 XamEnumerate(HANDLE enumerator, u32 flags, void* buffer, u32 size, u32* count,
                 OVERLAPPED* overlapped);

// Modules and the title itself.
u32 XexLoadImage(const char* name, u32 flags, u32 version, HANDLE* module);
u32 XexUnloadImage(HANDLE module);
// `ordinal` may also point to a name.
u32 XexGetProcedureAddress(HANDLE module, u32 ordinal, void** address);
extern HANDLE* XexExecutableModuleHandle;
u32 XexGetModuleSection(HANDLE module, const char* name, void** address, u32* size);
void XamLoaderTerminateTitle(void);
