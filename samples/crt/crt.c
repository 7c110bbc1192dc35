/*
 * Runs three groups of checks in turn: random work on the heap, a fixed series of file operations,
 * and two fibers that alternate. Failed checks are logged and added up in failures, which becomes
 * the exit value, so 0 means that no check failed. The file operations build on each other's
 * results and have to keep their order.
 */
#include <guest.h>

// Exercises the C library functions in a game's image that the runtime replaces.

#define HEAP_ZERO_MEMORY 8u
void* RtlAllocateHeap(HANDLE heap, u32 flags, u32 size);
u32 RtlFreeHeap(HANDLE heap, u32 flags, void* block);
u32 RtlSizeHeap(HANDLE heap, u32 flags, void* block);
void* RtlReAllocateHeap(HANDLE heap, u32 flags, void* block, u32 size);

#define OPEN_ALWAYS 4u
#define FILE_END 2u
// FindFirstFileA and FindNextFileA fill this in, so the offsets matter: name begins at byte 44,
// after 11 words, and the whole takes 320 bytes.
typedef struct {
  u32 attributes;
  u32 times[6];
  u32 size_high;
  u32 size;
  u32 reserved[2];
  char name[260];
  char short_name[16];
} FIND_DATA;
u32 SetFilePointer(HANDLE file, i32 distance, u32* distance_high, u32 method);
HANDLE FindFirstFileA(const char* pattern, FIND_DATA* data);
u32 FindNextFileA(HANDLE search, FIND_DATA* data);
u32 FindClose(HANDLE search);
u32 CreateDirectoryA(const char* path, void* security);
u32 RemoveDirectoryA(const char* path);
u32 CopyFileA(const char* path, const char* new_path, u32 fail_if_exists);
u32 MoveFileA(const char* path, const char* new_path);
u32 DeleteFileA(const char* path);

void* memset(void* dest, int value, u32 size);
void* memcpy(void* dest, const void* source, u32 size);
char* lstrcatA(char* dest, const char* source);
u32 lstrlenA(const char* text);
char* strtok(char* text, const char* delimiters);

void* ConvertThreadToFiber(void* parameter);
void* CreateFiber(u32 stack_size, void* routine, void* parameter);
void SwitchToFiber(void* fiber);
void DeleteFiber(void* fiber);

// Declared with one number instead of variable arguments, so a format may use just one 32-bit
// value.
u32 sprintf(char* text, const char* format, u32 value);

static int failures;

static int check(int condition, const char* what) {
  if (!condition) {
    DbgPrint("FAILED: %s", (u32)what, 0, 0, 0);
    failures++;
  }
  return condition;
}

// Starts from a fixed state, so every run takes the same steps. The shift drops the low bits,
// which repeat after short periods in such a generator. The first call gives state 1015568748,
// shifted 3967065, and with a limit of 500 the result 65. The limit must not be 0.
static u32 random_number(u32 limit) {
  static u32 state = 1;
  state = state * 1664525 + 1013904223;
  return (state >> 8) % limit;
}

// Walks back from the end and stops at the first byte that differs, so size reaches 0 only if all
// match. An empty range counts as filled.
static int is_filled(const u8* data, u32 size, u8 value) {
  while (size != 0 && data[size - 1] == value) --size;
  return size == 0;
}

// Allocates, resizes and frees blocks, and checks that each keeps its contents.
static void churn_heap(void) {
  enum { BLOCKS = 500, STEPS = 100000 };
  static u8* blocks[BLOCKS];
  static u32 sizes[BLOCKS];
  u32 damaged = 0;
  for (u32 step = 0; step < STEPS; ++step) {
    const u32 i = random_number(BLOCKS);
    // About one size in 50 is drawn from 1 to 100000, the others from 1 to 300, which mixes large
    // blocks with many small ones.
    const u32 size = 1 + random_number(random_number(50) == 0 ? 100000 : 300);
    if (blocks[i]) {
      // A block was filled with the low byte of its index when it was last sized, so a stray write
      // from a neighbour shows up here. Indices 256 apart, such as 3 and 259, share a value.
      damaged += RtlSizeHeap(0, 0, blocks[i]) != sizes[i] || !is_filled(blocks[i], sizes[i], (u8)i);
    }
    // An empty slot goes on to the allocation; a used one is freed or resized with equal chance.
    if (blocks[i] && random_number(2)) {
      RtlFreeHeap(0, 0, blocks[i]);
      blocks[i] = 0;
      continue;
    }
    blocks[i] = blocks[i] ? RtlReAllocateHeap(0, 0, blocks[i], size)
                          : RtlAllocateHeap(0, HEAP_ZERO_MEMORY, size);
    sizes[i] = size;
    memset(blocks[i], (int)i, size);
  }
  DbgPrint("%u steps on the heap, %u damaged blocks", STEPS, damaged, 0, 0);
  // Any number of damaged blocks counts as one failure.
  failures += damaged != 0;
}

static void write_numbers(const char* path, u32 disposition, u32 first, u32 last) {
  // Has to hold a whole range at once: 1 to 1000 takes 3893 bytes with the line ends, and 1001 to
  // 2000 takes 5000.
  static char text[20000];
  text[0] = 0;
  char* end = text;
  for (u32 number = first; number <= last; ++number) {
    // Just enough for the largest value: ten digits, the line end and the terminator.
    char line[12];
    sprintf(line, "%u\n", number);
    lstrcatA(end, line);
    // end stays on the terminator, so lstrcatA needn't search through all the earlier numbers.
    end += lstrlenA(end);
  }
  u32 written = 0;
  const HANDLE file = CreateFileA(path, GENERIC_WRITE, 0, 0, disposition, 0, 0);
  check(file != INVALID_HANDLE_VALUE, path);
  // A file that is opened again starts at position 0, where the new numbers would overwrite the
  // old ones.
  SetFilePointer(file, 0, 0, FILE_END);
  check(WriteFile(file, text, (u32)(end - text), &written, 0) && written == (u32)(end - text),
        "the numbers are written");
  CloseHandle(file);
}

static void print_start(const char* path) {
  char text[5] = "";
  u32 count = 0;
  const HANDLE file = CreateFileA(path, GENERIC_READ, 0, 0, OPEN_EXISTING, 0, 0);
  // Reads one byte less than text holds, so that the zero at its end remains for strtok. The file
  // of numbers gives "1\n2\n", of which "1" is printed.
  check(ReadFile(file, text, 4, &count, 0) && count == 4, "a file is read");
  CloseHandle(file);
  DbgPrint("%s begins with %s", (u32)path, (u32)strtok(text, "\n"), 0, 0);
}

static void list(const char* pattern) {
  FIND_DATA data;
  const HANDLE search = FindFirstFileA(pattern, &data);
  if (!check(search != INVALID_HANDLE_VALUE, pattern)) return;
  // FindFirstFileA has already delivered the first entry, so the loop prints before it asks for
  // the next.
  do {
    DbgPrint("%s has %u bytes", (u32)data.name, data.size, 0, 0);
  } while (FindNextFileA(search, &data));
  FindClose(search);
}

static void keep_files(void) {
  check(CreateDirectoryA("game:\\save\\old", 0), "a folder is created");
  write_numbers("game:\\save\\numbers", CREATE_ALWAYS, 1, 1000);
  write_numbers("game:\\save\\numbers", OPEN_ALWAYS, 1001, 2000);
  print_start("game:\\save\\numbers");
  check(CopyFileA("game:\\save\\numbers", "game:\\save\\copy", 1), "a file is copied");
  // The last argument forbids overwriting, and the copy above has just created the target.
  check(!CopyFileA("game:\\save\\numbers", "game:\\save\\copy", 1), "but not over another");
  check(CopyFileA("game:\\save\\numbers", "game:\\save\\old\\numbers", 1), "and into a folder");
  list("game:\\save\\*");
  // The copy inside makes this fail; once it is deleted, the same call has to succeed.
  check(!RemoveDirectoryA("game:\\save\\old"), "a full folder stays");
  check(DeleteFileA("game:\\save\\old\\numbers"), "a file is deleted");
  check(RemoveDirectoryA("game:\\save\\old"), "and an empty folder");
  check(MoveFileA("game:\\save\\copy", "game:\\save\\moved"), "a file is moved");
  list("game:\\save\\*");
}

static void* fibers[2];

// Both fibers yield to each other after every line, and switch to the main fiber at their end.
void speak(u32 self) {
  for (u32 line = 1; line <= 3; ++line) {
    DbgPrint("fiber %u says line %u", self, line, 0, 0);
    SwitchToFiber(fibers[!self]);
  }
}

static void take_turns(void) {
  // A thread has to be a fiber itself before it may switch to one.
  ConvertThreadToFiber(0);
  // Both have to exist before the first switch, since fiber 0 switches to fiber 1 after its first
  // line.
  for (u32 i = 0; i < 2; ++i) fibers[i] = CreateFiber(0, speak, (void*)i);
  SwitchToFiber(fibers[0]);
  for (u32 i = 0; i < 2; ++i) DeleteFiber(fibers[i]);
}

int guest_main(void) {
  churn_heap();
  keep_files();
  take_turns();
  return failures;
}
