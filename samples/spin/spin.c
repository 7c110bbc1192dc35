#include <guest.h>

// The title ends while three of its threads never wait for anything.

void spin(void) {
  volatile int turns = 0;
  while (1) turns++;
}
GUEST_ENTRY(spin_entry, spin);

int guest_main(void) {
  for (int i = 0; i < 3; i++) ExCreateThread(0, 0, 0, 0, spin_entry, 0, 0);
  OutputDebugStringA("three threads spin");
  return 3;
}
