/*
 * Passes square and 9 to guarded_call and prints the number that comes back.
 */
#include "tour.h"

int guarded_call(int (*function)(int), int value);

void leave(void) { SAY("guards: the way out"); }
int accept(void) { return 1; }

static int square(int value) {
  SAY("guards: inside");
  return value * value;
}

void show_guards(void) { SAY("guards: the result is %d", guarded_call(square, 9)); }
