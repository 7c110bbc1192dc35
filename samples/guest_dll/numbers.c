/*
 * Exports triple, whose result also counts its calls: the first triple(5) after a load gives 16.
 */
#include <guest.h>

static int calls;

void hop(int count);

int triple(int value) {
  hop(10000000);
  calls++;
  return 3 * value + calls;
}
GUEST_EXPORT(1, triple);

int guest_main(void* module, u32 reason) {
  (void)module;
  OutputDebugStringA(reason == 1 ? "the library is loaded" : "the library is unloaded");
  return 1;
}
