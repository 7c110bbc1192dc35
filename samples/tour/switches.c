#include "tour.h"

// In switch_tables.S.
int switch_by_address(int value);
int switch_by_scaled_byte(int value);
int switch_by_byte(int value);
int switch_by_halfword(int value);

static void say(const char* name, int (*choose)(int)) {
  int digits = 0;
  for (int value = 0; value < 6; value++) digits = 10 * digits + choose(value);
  SAY("switches: %s gives %d", name, digits);
}

void show_switches(void) {
  say("a table of addresses", switch_by_address);
  say("a table of scaled bytes", switch_by_scaled_byte);
  say("a table of bytes", switch_by_byte);
  say("a table of halfwords", switch_by_halfword);
}
