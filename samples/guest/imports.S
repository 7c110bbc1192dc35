/* Everything that the console's modules export. A function is called through its thunk; `__imp_` before a name is the
   slot that holds its address. For a variable there is only the slot. Programs may define any of these names anew. */

.macro GUEST_SLOT symbol, name, library, ordinal
  .section .idata.\name,"aw",@progbits
  .p2align 2
  .weak \symbol
\symbol:
  .long \library << 16 | \ordinal
.endm

.macro GUEST_Variable name, library, ordinal
  GUEST_SLOT \name, \name, \library, \ordinal
.endm

.macro GUEST_Function name, library, ordinal
  .section .thunk.\name,"ax",@progbits
  .weak \name
  .type \name,@function
\name:
  .long 0x01000000 | \library << 16 | \ordinal
  .long 0x02000000 | \library << 16 | \ordinal
  mtctr 11
  bctr
  .size \name, 16
  GUEST_SLOT __imp_\name, \name, \library, \ordinal
  .reloc ., R_PPC_NONE, \name /* The slot needs the thunk, whose address it will hold. */
.endm

/* mkxex knows the libraries by these numbers. */
#define QEL_EXPORT_ROW(ordinal, kind, name, state) GUEST_##kind name, 0, ordinal
#include "xam/exports.inc"
#undef QEL_EXPORT_ROW

#define QEL_EXPORT_ROW(ordinal, kind, name, state) GUEST_##kind name, 1, ordinal
#include "xboxkrnl/exports.inc"
#undef QEL_EXPORT_ROW

#define QEL_EXPORT_ROW(ordinal, kind, name, state) GUEST_##kind name, 2, ordinal
#include "xbdm/exports.inc"
#undef QEL_EXPORT_ROW
