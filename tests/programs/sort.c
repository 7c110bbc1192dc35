/*
 * Partitions around the middle value, then recurses into the left part and loops on the right one.
 */
#include "programs.h"

void test_sort(unsigned* values, unsigned count) {
  while (count > 1) {
    const unsigned pivot = values[count / 2];
    unsigned* low = values;
    unsigned* high = values + count - 1;
    while (low <= high) {
      while (*low < pivot) ++low;
      while (*high > pivot) --high;
      /* Swapping after the scans have crossed would undo the partition. */
      if (low > high) break;
      const unsigned value = *low;
      *low++ = *high;
      *high-- = value;
    }
    test_sort(values, (unsigned)(high + 1 - values));
    count -= (unsigned)(low - values);
    values = low;
  }
}
