/*
 * Shifts each byte through the remainder, low bit first, and inverts the remainder before and
 * after.
 */
#include "programs.h"

void test_crc32(const unsigned char* data, unsigned size, unsigned* crc) {
  unsigned remainder = 0xFFFFFFFF;
  for (unsigned i = 0; i < size; ++i) {
    remainder ^= data[i];
    for (int bit = 0; bit < 8; ++bit) {
      remainder = remainder & 1 ? remainder >> 1 ^ 0xEDB88320 : remainder >> 1;
    }
  }
  *crc = ~remainder;
}
