/*
 * Runs the parts of the tour in turn, then returns 8.
 */
#include "tour.h"

int guest_main(void) {
  show_registers();
  show_vectors();
  show_files();
  show_threads();
  show_jumps();
  show_classes();
  show_switches();
  show_guards();
  show_hidden();
  show_title_data();
  return 8;
}
