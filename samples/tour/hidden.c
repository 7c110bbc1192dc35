/*
 * Calls assembly routines and prints what they return.
 */
#include "tour.h"

// In hidden.S.
int switch_without_table(int value);
int two_entries(void);
const char* text_in_code(void);
int count_pages(int size);

// Being volatile, it hides the second entry's address from the compiler.
static volatile int distance = 16;

void show_hidden(void) {
  int digits = 0;
  // Each result gets two decimal places: 1, 2 and 3 would give 10203.
  for (int value = 0; value < 3; value++) digits = 100 * digits + switch_without_table(value);
  SAY("hidden: a switch without a table gives %d", digits);
  int (*second_entry)(void) = (int (*)(void))((char*)two_entries + distance);
  SAY("hidden: the entries of a function give %d and %d", two_entries(), second_entry());
  SAY("hidden: the code has the text '%s'", text_in_code());
  SAY("hidden: a stack frame has %d pages", count_pages(0x5000));
}
