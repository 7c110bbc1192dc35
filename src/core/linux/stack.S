// A suspended stack holds the callee-saved registers: r15, r14, r13, r12, rbx, rbp and the return
// address, from the stack pointer up. MXCSR and the x87 control word are not switched.

    .macro SAVE_REGISTERS
    .irp register, rbp, rbx, r12, r13, r14, r15
    pushq %\register
    .cfi_adjust_cfa_offset 8
    .cfi_rel_offset %\register, 0
    .endr
    .endm

    .macro RESTORE_REGISTERS
    .irp register, r15, r14, r13, r12, rbx, rbp
    popq %\register
    .cfi_adjust_cfa_offset -8
    .cfi_restore %\register
    .endr
    .endm

    .text

// void qel_switch_stack(void** save, void* const* load)
    .globl qel_switch_stack
    .hidden qel_switch_stack
    .type qel_switch_stack, @function
    .p2align 4
qel_switch_stack:
    .cfi_startproc
    SAVE_REGISTERS
    movq %rsp, (%rdi)
    movq (%rsi), %rsp
    RESTORE_REGISTERS
    retq
    .cfi_endproc
    .size qel_switch_stack, . - qel_switch_stack

// void qel_call_with_exit(void** save, void (*function)(void*), void* argument)
    .globl qel_call_with_exit
    .hidden qel_call_with_exit
    .type qel_call_with_exit, @function
    .p2align 4
qel_call_with_exit:
    .cfi_startproc
    SAVE_REGISTERS
    movq %rsp, (%rdi)
    subq $8, %rsp
    .cfi_adjust_cfa_offset 8
    movq %rdx, %rdi
    callq *%rsi
    addq $8, %rsp
    .cfi_adjust_cfa_offset -8
    RESTORE_REGISTERS
    retq
    .cfi_endproc
    .size qel_call_with_exit, . - qel_call_with_exit

    .section .note.GNU-stack, "", @progbits
