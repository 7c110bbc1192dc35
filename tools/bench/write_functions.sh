#!/bin/sh
# write_functions.sh COUNT: prints a C program of that many functions, which loop, branch and call those after them.
awk -v count="$1" '
function callee(i, step) { return i + step < count ? i + step : count }
BEGIN {
  print "#include <guest.h>\n\nstatic u32 data[64];\n"
  for (i = 0; i <= count; ++i) printf "__attribute__((noinline)) u32 f%d(u32 a, u32 b);\n", i
  for (i = 0; i < count; ++i) {
    printf "\nu32 f%d(u32 a, u32 b) {\n", i
    printf "  for (u32 i = a & 7; i != 0; --i) b += data[(b + %d) & 63] ^ i;\n", i % 64
    printf "  if (b > %d) {\n    a += f%d(b, a);\n  } else if (a == b) {\n", i * 37 % 9973, callee(i, 1)
    printf "    return f%d(a, b) + %d;\n  }\n", callee(i, i * 7919 % 997), i
    if (i % 4 == 0) printf "  while (a %% %d != 0) a = f%d(a - 1, b);\n", i % 13 + 2, callee(i, 50)
    print "  return a * b;\n}"
  }
  printf "\nu32 f%d(u32 a, u32 b) { return a + b; }\n", count
  print "\nint guest_main(void) { return (int)f0(1, 2); }"
}'
