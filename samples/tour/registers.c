#include "tour.h"

// In saved_registers.S: loads the registers that functions preserve, calls a function that uses all
// of them, and stores them again.
void keep_registers(u32 values[][4]);

void show_registers(void) {
  static __attribute__((aligned(16))) u32 values[18 + 18 + 64][4];
  const u32 count = sizeof(values) / sizeof(*values);
  for (u32 i = 0; i < count; i++) {
    for (u32 j = 0; j < 4; j++) values[i][j] = 0x40000000 + 4 * i + j;
  }
  keep_registers(values);
  u32 kept = 0;
  for (u32 i = 0; i < count; i++) kept += values[i][0] == 0x40000000 + 4 * i;
  SAY("registers: %d of %d are kept over a call", kept, count);
}
