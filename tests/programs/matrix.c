/*
 * Forms each product row as the sum of the four rows of `b`, weighted by the elements of one row
 * of `a`.
 */
#include "programs.h"

#define SPLAT(v, i) __builtin_shufflevector(v, v, i, i, i, i)

void test_matrix(const Vector* restrict a, const Vector* restrict b, unsigned count,
                 Vector* restrict product) {
  for (; count > 0; --count, a += 4, product += 4) {
    for (int row = 0; row < 4; ++row) {
      const Vector v = a[row];
      product[row] =
          SPLAT(v, 0) * b[0] + SPLAT(v, 1) * b[1] + SPLAT(v, 2) * b[2] + SPLAT(v, 3) * b[3];
    }
  }
}
