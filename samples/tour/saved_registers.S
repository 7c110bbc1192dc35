#include "vx128.inc"

/* The compiler's routines that save the preserved registers below r12, and restore them. A function enters them at the
   first register that it uses. */

.altmacro

.macro ENTRY name
  .globl \name
  .type \name,@function
\name:
.endm

.macro EACH action, first, last
  .set register, \first
  .rept \last - \first + 1
    \action %register
    .set register, register + 1
  .endr
.endm

.macro SAVE_FLOAT n
  ENTRY __savefpr_\n
  stfd \n,(\n - 32) * 8(12)
.endm
.macro RESTORE_FLOAT n
  ENTRY __restfpr_\n
  lfd \n,(\n - 32) * 8(12)
.endm
.macro SAVE_VECTOR n
  ENTRY __savevmx_\n
  li 11,(\n - 32) * 16
  stvx \n,11,12
.endm
.macro RESTORE_VECTOR n
  ENTRY __restvmx_\n
  li 11,(\n - 32) * 16
  lvx \n,11,12
.endm
.macro SAVE_VECTOR128 n
  ENTRY __savevmx_\n
  li 11,(\n - 128) * 16
  stvx128 \n,11,12
.endm
.macro RESTORE_VECTOR128 n
  ENTRY __restvmx_\n
  li 11,(\n - 128) * 16
  lvx128 \n,11,12
.endm

.text
EACH SAVE_FLOAT, 14, 31
  blr
EACH RESTORE_FLOAT, 14, 31
  blr
EACH SAVE_VECTOR, 14, 31
  blr
EACH RESTORE_VECTOR, 14, 31
  blr
EACH SAVE_VECTOR128, 64, 127
  blr
EACH RESTORE_VECTOR128, 64, 127
  blr

/* Functions that use every preserved register. */
.macro PROLOG
  mflr 0
  stw 0,-4(1)
  stw 31,-8(1)
  addi 12,1,-16
  bl __savefpr_14
  addi 12,1,-160
  bl __savevmx_14
  addi 12,1,-448
  bl __savevmx_64
  stwu 1,-1536(1)
.endm
.macro EPILOG
  addi 1,1,1536
  addi 12,1,-448
  bl __restvmx_64
  addi 12,1,-160
  bl __restvmx_14
  addi 12,1,-16
  bl __restfpr_14
  lwz 31,-8(1)
  lwz 0,-4(1)
  mtlr 0
  blr
.endm

.macro CLEAR_FLOAT n
  fsub \n,\n,\n
.endm
.macro CLEAR_VECTOR n
  vxor \n,\n,\n
.endm
.macro CLEAR_VECTOR128 n
  vxor128 \n,\n,\n
.endm
ENTRY use_registers
  PROLOG
  EACH CLEAR_FLOAT, 14, 31
  EACH CLEAR_VECTOR, 14, 31
  EACH CLEAR_VECTOR128, 64, 127
  EPILOG
.size use_registers,.-use_registers

/* void keep_registers(Vector values[100]): loads the registers, calls the other function, and stores them again. */
.macro LOAD_FLOAT n
  lfd \n,(\n - 14) * 16(31)
.endm
.macro LOAD_VECTOR n
  li 11,(\n + 4) * 16
  lvx \n,11,31
.endm
.macro LOAD_VECTOR128 n
  li 11,(\n - 28) * 16
  lvx128 \n,11,31
.endm
.macro STORE_FLOAT n
  stfd \n,(\n - 14) * 16(31)
.endm
.macro STORE_VECTOR n
  li 11,(\n + 4) * 16
  stvx \n,11,31
.endm
.macro STORE_VECTOR128 n
  li 11,(\n - 28) * 16
  stvx128 \n,11,31
.endm
ENTRY keep_registers
  PROLOG
  mr 31,3
  EACH LOAD_FLOAT, 14, 31
  EACH LOAD_VECTOR, 14, 31
  EACH LOAD_VECTOR128, 64, 127
  bl use_registers
  EACH STORE_FLOAT, 14, 31
  EACH STORE_VECTOR, 14, 31
  EACH STORE_VECTOR128, 64, 127
  EPILOG
.size keep_registers,.-keep_registers
