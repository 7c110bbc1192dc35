/*
 * Prints vector results that are easy to check by hand, converted to integers in say.
 */
#include <altivec.h>

#include "tour.h"

typedef vector float Vector;

// In vectors128.S.
void transform(Vector* product, const Vector matrix[4], const float* unaligned);

static void say(const char* format, Vector value) {
  const vector signed int numbers = vec_cts(value, 0);
  const int* lanes = (const int*)&numbers;
  SAY(format, lanes[0], lanes[1], lanes[2], lanes[3]);
}

void show_vectors(void) {
  static volatile Vector a = {1, 2, 3, 4};
  static volatile Vector b = {10, 20, 30, 40};
  // The lanes are 11, 42, 93 and 164.
  say("vectors: a * b + a = %d %d %d %d", vec_madd(a, b, a));

  // The indices select whole four-byte lanes from last to first, giving 4 3 2 1. The maximum with
  // `a` is then 4 3 3 4.
  const vector unsigned char reversed = {12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3};
  say("vectors: a reversed = %d %d %d %d", vec_perm(a, a, reversed));
  say("vectors: the greater of both = %d %d %d %d", vec_max(a, vec_perm(a, a, reversed)));
  SAY("vectors: all of a less than b: %d, than itself: %d", vec_all_lt(a, b), vec_all_lt(a, a));

  static const Vector matrix[4] = {{0, 0, 0, 1}, {1, 1, 1, 1}, {2, 0, 0, 0}, {0, -1, 1, 0}};
  static float numbers[8] = {0, 5, 6, 7, 8};
  Vector product;
  // Skips the leading 0. Row by row the products are 8, 26, 10 and 1.
  transform(&product, matrix, numbers + 1);
  say("vectors: matrix * 5 6 7 8 = %d %d %d %d", product);
}
