/*
 * Runs each chooser over 0 to 5 and prints its results as one number.
 */
#include "tour.h"

// In switch_tables.S.
int switch_by_address(int value);
int switch_by_scaled_byte(int value);
int switch_by_byte(int value);
int switch_by_halfword(int value);
int switch_without_index(int value);
int switch_past_dead_end(int value);
int call_handler(int index);

static int one(void) { return 1; }
static int two(void) { return 2; }
static int three(void) { return 3; }
// The sixth entry is null until show_switches fills it, which has to happen before call_handler
// gets a 5.
int (*switch_handlers[6])(void) = {one, two, one, two, one};

static void say(const char* name, int (*choose)(int)) {
  int digits = 0;
  // Results must be single digits to stay apart: 1, 2, 1 become 121.
  for (int value = 0; value < 6; value++) digits = 10 * digits + choose(value);
  SAY("switches: %s gives %d", name, digits);
}

void show_switches(void) {
  say("a table of addresses", switch_by_address);
  say("a table of scaled bytes", switch_by_scaled_byte);
  say("a table of bytes", switch_by_byte);
  say("a table of halfwords", switch_by_halfword);
  say("a table whose index is overwritten", switch_without_index);
  say("a table past a dead end", switch_past_dead_end);
  switch_handlers[0] = switch_handlers[5] = three;
  say("an array that has changed", call_handler);
}
