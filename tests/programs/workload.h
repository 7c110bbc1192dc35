#pragma once

#include "programs.h"

// What the benchmark has each program do, natively and in an emulator. Recompiled code does the
// same in guest memory.

enum { kWords = 5000, kFactorWords = 300, kMatrices = 1000 };

static unsigned words[kWords];
static Vector rows[4 * kMatrices];
static unsigned result[kWords];
static Vector row_result[4 * kMatrices];

static inline void FillInput(void) {
  unsigned value = 1;
  for (unsigned i = 0; i < kWords; ++i) words[i] = value = value * 1664525 + 1013904223;
  for (unsigned i = 0; i < 16 * kMatrices; ++i) rows[i / 4][i % 4] = (float)(i % 100) / 8;
}

static inline void RunCrc32(void) { test_crc32((const unsigned char*)words, sizeof words, result); }

static inline void RunSort(void) {
  for (unsigned i = 0; i < kWords; ++i) result[i] = words[i];
  test_sort(result, kWords);
}

static inline void RunMultiply(void) {
  test_multiply(words, words + kFactorWords, kFactorWords, result);
}

static inline void RunMatrix(void) { test_matrix(rows, rows, kMatrices, row_result); }
