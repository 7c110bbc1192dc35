/*
 * Adds 40 and 2 through a volatile pointer, which keeps the call indirect, and prints the sum.
 */
#include <guest.h>

static char text[64];
static int calls;
static int (*volatile operation)(int, int);

int add(int a, int b) {
  calls++;
  return a + b;
}

/* Writes exactly two digits, so number has to lie between 0 and 99. */
static void append_number(char* dest, const char* start, int number) {
  while (*start) *dest++ = *start++;
  *dest++ = (char)('0' + number / 10);
  *dest++ = (char)('0' + number % 10);
  *dest = 0;
}

int guest_main(void) {
  operation = add;
  append_number(text, "hello from guest ", operation(40, 2));
  OutputDebugStringA(text);
  return 42;
}
