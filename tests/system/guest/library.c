/*
 * A small guest library with a thread-local counter, two functions exported by number, and an
 * entry point that prints the image's name for reason 1.
 */
#include <guest.h>

// Has everything that an image can have.

GUEST_THREAD_LOCAL int counter = 5;
extern const char* const ExLoadedImageName;
extern void (*const __imp_OutputDebugStringA)(const char*);

u64 triple(u64 value) { return value * 3; }
int count(void) { return ++GUEST_LOCAL(counter); }
GUEST_EXPORT(2, triple);
GUEST_EXPORT(5, count);

int guest_main(void* module, u32 reason) {
  if (reason == 1) __imp_OutputDebugStringA(ExLoadedImageName);
  return module != 0;
}
