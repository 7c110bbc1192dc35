/*
 * Schoolbook multiplication that adds one row of partial products per word of `a`.
 */
#include "programs.h"

void test_multiply(const unsigned* restrict a, const unsigned* restrict b, unsigned count,
                   unsigned* restrict product) {
  for (unsigned i = 0; i < count; ++i) product[i] = 0;
  for (unsigned i = 0; i < count; ++i) {
    unsigned long long carry = 0;
    for (unsigned j = 0; j < count; ++j) {
      /* Cannot overflow: (2^32 - 1)^2 plus two words of at most 2^32 - 1 is at most 2^64 - 1. */
      carry += (unsigned long long)a[i] * b[j] + product[i + j];
      product[i + j] = (unsigned)carry;
      carry >>= 32;
    }
    product[i + count] = (unsigned)carry;
  }
}
