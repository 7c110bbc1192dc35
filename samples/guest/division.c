// Division of 64-bit numbers, which the compiler leaves to functions of these names.

typedef unsigned long long u64;
typedef long long i64;

// Long division in base 2: takes the dividend's bits from the top and subtracts the divisor
// wherever it fits. 7 / 2 gives 3 and leaves 1. A divisor of 0 doesn't trap: the quotient is all
// ones and the remainder is the dividend.
static u64 Divide(u64 dividend, u64 divisor, u64* remainder) {
  u64 quotient = 0;
  u64 rest = 0;
  for (int bit = 63; bit >= 0; --bit) {
    // The bit shifted out stands for 2^64, more than any divisor, and the wrapping subtraction
    // still gives the right rest.
    const int overflow = (int)(rest >> 63);
    rest = rest << 1 | (dividend >> bit & 1);
    if (overflow || rest >= divisor) {
      rest -= divisor;
      quotient |= 1ull << bit;
    }
  }
  *remainder = rest;
  return quotient;
}

// Negates as unsigned, so that the lowest value becomes 2^63 without overflow.
static u64 Magnitude(i64 value) { return value < 0 ? 0 - (u64)value : (u64)value; }

u64 __udivdi3(u64 dividend, u64 divisor) {
  u64 remainder;
  return Divide(dividend, divisor, &remainder);
}

u64 __umoddi3(u64 dividend, u64 divisor) {
  u64 remainder;
  Divide(dividend, divisor, &remainder);
  return remainder;
}

i64 __divdi3(i64 dividend, i64 divisor) {
  const u64 quotient = __udivdi3(Magnitude(dividend), Magnitude(divisor));
  return (i64)((dividend < 0) != (divisor < 0) ? 0 - quotient : quotient);
}

i64 __moddi3(i64 dividend, i64 divisor) {
  const u64 remainder = __umoddi3(Magnitude(dividend), Magnitude(divisor));
  // The remainder takes the dividend's sign: -7 % 2 is -1, and 7 % -2 is 1.
  return (i64)(dividend < 0 ? 0 - remainder : remainder);
}
