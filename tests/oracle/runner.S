// Runs under a processor emulator, without a system library: reads a GuestCase (guest_state.h) from the standard input,
// executes its words on its registers, writes it to the standard output, and so on to the end of the input.

#ifdef __powerpc64__
#define LOAD ld
#define STORE std
#define LOW 0
#else
#define LOAD lwz
#define STORE stw
#define LOW 4
#endif

#define CASE_HIGH 0x1000  // The upper half of the case's address.
#define R 128
#define F 384
#define V 640
#define LR 2688
#define CTR 2696
#define FPSCR 2704
#define CR 2712
#define XER 2716
#define WORDS 2720
#define SIZE 2736

        .section .code, "awx"
        .globl _start
_start: vspltisw 0, 1           // Vector arithmetic treats denormals as zeros.
        vspltisw 1, 8
        vslw 0, 0, 1
        vslw 0, 0, 1            // The bit for it in every word.
        mtvscr 0

next:   li 30, 3                // read(0, ...)
        li 29, 0
        bl transfer

        // Storing an instruction makes an emulator translate it again, so only what is new is stored.
        lis 1, CASE_HIGH
        lis 3, words@ha
        addi 3, 3, words@l
        .irp i, 0, 4, 8, 12
        lwz 4, WORDS + \i (1)
        lwz 5, \i (3)
        cmpw 4, 5
        beq 1f
        stw 4, \i (3)
1:
        .endr
        dcbst 0, 3
        sync
        icbi 0, 3
        isync

        lfd 0, FPSCR (1)
        mtfsf 255, 0
        lwz 3, CR (1)
        mtcrf 255, 3
        lwz 3, XER (1)
        mtxer 3
        LOAD 3, LR + LOW (1)
        mtlr 3
        LOAD 3, CTR + LOW (1)
        mtctr 3
        .set i, 0
        .rept 32
        lfd i, F + 8 * i (1)
        addi 3, 1, V + 16 * i
        lvx i, 0, 3
        .set i, i + 1
        .endr
        LOAD 0, R + LOW (1)
        .set i, 2
        .rept 30
        LOAD i, R + 8 * i + LOW (1)
        .set i, i + 1
        .endr

words:  .space 16

        STORE 0, R + LOW (1)
        .set i, 2
        .rept 30
        STORE i, R + 8 * i + LOW (1)
        .set i, i + 1
        .endr
        mfcr 3
        stw 3, CR (1)
        mfxer 3
        stw 3, XER (1)
        mflr 3
        STORE 3, LR + LOW (1)
        mfctr 3
        STORE 3, CTR + LOW (1)
        .set i, 0
        .rept 32
        stfd i, F + 8 * i (1)
        addi 3, 1, V + 16 * i
        stvx i, 0, 3
        .set i, i + 1
        .endr
        mffs 0
        stfd 0, FPSCR (1)

        li 30, 4                // write(1, ...)
        li 29, 1
        bl transfer
        b next

        // The system call r30 on the file r29, until the whole case is through. The end of the input ends the program.
transfer:
        lis 31, CASE_HIGH
        li 28, SIZE
1:      mr 0, 30
        mr 3, 29
        mr 4, 31
        mr 5, 28
        sc
        cmpwi 3, 0
        ble 2f
        add 31, 31, 3
        subf 28, 3, 28
        cmpwi 28, 0
        bgt 1b
        blr
2:      li 0, 1
        li 3, 0
        sc

        .section .case, "aw", @nobits
        .space SIZE
