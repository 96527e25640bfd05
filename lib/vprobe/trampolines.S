// The ways between C++ and emitted code (emitted.h). Indirect calls go through a return, so that the
// processor never runs ahead to a place that somebody else has taught it.
        .text

// uint64_t VpTCEnter(VpProbeFrame* frame, const void* code)
        .globl  VpTCEnter
        .type   VpTCEnter, @function
VpTCEnter:
        .cfi_startproc
        push    %rbp
        .cfi_def_cfa_offset 16
        .cfi_offset %rbp, -16
        mov     %rsp, %rbp
        .cfi_def_cfa_register %rbp
        push    %rbx
        .cfi_offset %rbx, -24
        mov     %rdi, %rbx
        mov     %rsi, %rax
        call    callRax
        pop     %rbx
        pop     %rbp
        .cfi_def_cfa %rsp, 8
        xor     %eax, %eax
        ret
        .cfi_endproc
        .size   VpTCEnter, . - VpTCEnter

// uint64_t VProbeExec_TCCallout(int count, uint64_t* args, const void* callout)
        .globl  VProbeExec_TCCallout
        .type   VProbeExec_TCCallout, @function
VProbeExec_TCCallout:
        .cfi_startproc
        push    %rbp
        .cfi_def_cfa_offset 16
        .cfi_offset %rbp, -16
        mov     %rsp, %rbp
        .cfi_def_cfa_register %rbp
        and     $-16, %rsp
        mov     %rdx, %rax
        call    callRax
        leave
        .cfi_def_cfa %rsp, 8
        ret
        .cfi_endproc
        .size   VProbeExec_TCCallout, . - VProbeExec_TCCallout

        .type   callRax, @function
callRax:
        call    1f
0:      pause
        lfence
        jmp     0b
1:      mov     %rax, (%rsp)
        ret
        .size   callRax, . - callRax

        .section .note.GNU-stack, "", @progbits
