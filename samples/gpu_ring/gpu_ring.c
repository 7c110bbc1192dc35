/*
 * Writes command packets into a ring in physical memory and tells the GPU through a register how
 * far they go. The GPU reports its progress in read_pointer, which the program polls, and stops at
 * a wait packet until gate has the wanted value. So the program can look at the state before and
 * after the gate opens, then shows a picture, and finally returns with a wait for 2 that nothing
 * fulfils.
 */
#include <guest.h>

// Drives the GPU as a game's graphics driver does, and ends while the GPU is still waiting.

#define RING_SIZE_LOG2 9
// 2^9 pairs of words, which makes 1024 words.
#define RING_WORDS (2u << RING_SIZE_LOG2)
#define BIG_ENDIAN_ADDRESS 2u
#define MEMORY_EQUALS 0x13u
// The header holds the number of words that follow, less one: PACKET(MEM_WRITE, 2) is 0xC0013D00.
#define PACKET(opcode, count) (0xC0000000u | ((count) - 1) << 16 | (opcode) << 8)
enum { WAIT_REG_MEM = 0x3C, MEM_WRITE = 0x3D, REG_TO_MEM = 0x3E, INTERRUPT = 0x54 };

static volatile struct {
  u32 ring[RING_WORDS];
  u32 read_pointer;
  u32 stored;
  u32 gate;
  u32 front_buffer_size;
}* gpu;
static u32 write_pointer;

static volatile u32 vblanks;
static volatile u32 stream_interrupts;

// step is the 1 that guest_main registers with the callback, so each call counts once.
static void on_interrupt(u32 source, u32 step) {
  if (source == 0) vblanks += step;
  if (source == 1) stream_interrupts += step;
}

static u32 physical(volatile u32* word) { return MmGetPhysicalAddress((void*)word); }

// The index doesn't wrap. The whole program uses 84 of the 1024 words; much more would need a wrap
// here.
static void put(u32 word) { gpu->ring[write_pointer++] = word; }

static void put_wait_for_gate(u32 value) {
  put(PACKET(WAIT_REG_MEM, 5));
  put(MEMORY_EQUALS);
  // Words are aligned to 4 bytes, which leaves the low two bits of the address free for the flag.
  put(physical(&gpu->gate) | BIG_ENDIAN_ADDRESS);
  put(value);
  put(0xFFFFFFFF);
  put(0x100);
}

static void submit(void) {
  // The packets have to reach memory before the register tells the GPU to read them.
  __asm__ volatile("sync" ::: "memory");
  guest_write_register(GPU_WRITE_POINTER, write_pointer);
}

static void sleep_ms(i32 milliseconds) {
  // Negative intervals are relative, in units of 100 ns. The product is computed in 32 bits, so
  // milliseconds may go up to 214748.
  const i64 interval = -10000 * milliseconds;
  KeDelayExecutionThread(0, 0, &interval);
}

// Tests for equality, so value has to be a place where the GPU stops: a closed gate or the end of
// the submitted words. It could run past others between two looks.
static void wait_for_read_pointer(u32 value) {
  while (gpu->read_pointer != value) sleep_ms(1);
}

// Presents a black 64x32 picture, and asks the GPU for the size in the fetch constant it was given.
static void swap(void) {
  const u32 picture = (u32)MmAllocatePhysicalMemory(0, 64 * 32 * 4, PAGE_READWRITE);
  // The third word holds the width and height less one, 63 and 31, with the height from bit 13 up.
  const u32 fetch[6] = {2 | 2 << 22, picture | 6, 63 | 31 << 13, 0xD10, 0, 1 << 9};
  const u32 width = 64, height = 32, zero = 0;
  GUEST_CALL(VdSwap, (u32)&gpu->ring[write_pointer], (u32)fetch, 0, 0, 0, (u32)&picture, (u32)&zero,
             (u32)&zero, (u32)&width, (u32)&height);
  const u32 swapped_height = gpu->ring[write_pointer + 11];
  // Steps over the space given to VdSwap, so that the next packet follows it.
  write_pointer += 64;
  put(PACKET(REG_TO_MEM, 2));
  put(0x4802);
  put(physical(&gpu->front_buffer_size) | BIG_ENDIAN_ADDRESS);
  submit();
  wait_for_read_pointer(write_pointer);
  DbgPrint("swapped %u by %u", (gpu->front_buffer_size & 0x1FFF) + 1, swapped_height, 0, 0);
}

int guest_main(void) {
  gpu = MmAllocatePhysicalMemory(0, sizeof(*gpu), PAGE_READWRITE);
  VdInitializeRingBuffer(physical(gpu->ring), RING_SIZE_LOG2);
  // Without this, read_pointer wouldn't move and the waits below wouldn't end.
  VdEnableRingBufferRPtrWriteBack(physical(&gpu->read_pointer), 6);
  VdSetGraphicsInterruptCallback(on_interrupt, 1);

  put(PACKET(MEM_WRITE, 2));
  put(physical(&gpu->stored) | BIG_ENDIAN_ADDRESS);
  put(42);
  // This is 3, the index of the wait packet; reaching it means that the write of 42 has been read.
  const u32 before_wait = write_pointer;
  put_wait_for_gate(1);
  put(PACKET(INTERRUPT, 1));
  put(1 << 2);
  submit();
  wait_for_read_pointer(before_wait);

  const u32 first = vblanks;
  sleep_ms(1000);
  DbgPrint("%u vblanks in a second", vblanks - first, 0, 0, 0);
  DbgPrint("stored %u, then waiting: %u interrupts", gpu->stored, stream_interrupts, 0, 0);
  gpu->gate = 1;
  wait_for_read_pointer(write_pointer);
  DbgPrint("after the wait: %u interrupt", stream_interrupts, 0, 0, 0);

  swap();
  put_wait_for_gate(2);
  submit();
  return 0;
}
