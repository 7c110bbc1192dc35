#pragma once

// Small programs that are compiled for the guest and recompiled, and also built for the host. Their
// names begin with "test_" because qelvane recompile-tests looks for that.

#ifdef __cplusplus
#define restrict __restrict
extern "C" {
#endif

typedef float Vector __attribute__((vector_size(16)));

// The CRC-32 of the data, one bit at a time.
void test_crc32(const unsigned char* data, unsigned size, unsigned* crc);

// Quicksort.
void test_sort(unsigned* values, unsigned count);

// Multiplies two numbers of `count` words each, the least significant first. The product has twice
// as many.
void test_multiply(const unsigned* restrict a, const unsigned* restrict b, unsigned count,
                   unsigned* restrict product);

// Multiplies each of the matrices, four rows each, by `b`.
void test_matrix(const Vector* restrict a, const Vector* restrict b, unsigned count,
                 Vector* restrict product);

#ifdef __cplusplus
}
#undef restrict
#endif
