/* Where a guest program lies. The first 4 KB belong to the header that mkxex writes. What the program defines stays
   although nothing may refer to it; of the imports only those remain that it uses. */
ENTRY(guest_entry)
SECTIONS {
  . = guest_base + 0x1000;
  .rdata : { KEEP(*(.rodata .rodata.* .data.rel.ro .data.rel.ro.*)) }
  .pdata : { KEEP(*(.pdata)) }
  . = ALIGN(0x10000);
  .text : { KEEP(*(.text.entry)) KEEP(*(.text .text.*)) *(.thunk.*) }
  . = ALIGN(0x10000);
  .data : { KEEP(*(.data .data.* .sdata .sdata.*)) KEEP(*(.bss .bss.* .sbss .sbss.*)) }
  .idata : { *(.idata.*) }
  .tls : { guest_tls = .; KEEP(*(.tls)) }
  .exports 0 : { KEEP(*(.exports)) }
  /DISCARD/ : { *(.comment) *(.eh_frame) *(.note*) }
}
