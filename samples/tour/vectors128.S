#include "vx128.inc"

/* Multiplies a vector, at any alignment, with a matrix. */
.globl transform
.type transform,@function
transform:
  li 9,16
  li 10,32
  li 11,48
  lvlx128 64,0,5
  lvrx128 65,5,9
  vor128 64,64,65
  lvx128 70,0,4
  lvx128 71,4,9
  lvx128 72,4,10
  lvx128 73,4,11
  vmsum4fp128 100,70,64
  vmsum4fp128 101,71,64
  vmsum4fp128 102,72,64
  vmsum4fp128 103,73,64
  vrlimi128 100,101,4,0
  vrlimi128 100,102,2,0
  vrlimi128 100,103,1,0
  stvx128 100,0,3
  blr
.size transform,.-transform
