/* What the build makes for the game: its shaders' microcode and its XMA stream. */

.macro EMBED name, extension=bin
  .p2align 2
  .globl \name, \name\()_end
\name:
  .incbin "\name\().\extension"
\name\()_end:
.endm

.section .rodata
EMBED quad_vertex
EMBED flat_pixel
EMBED textured_pixel
EMBED chime, xma
