// Executes one x87 instruction on the host's unit, with the guest's state:
//
//     Flags SoftStubs_RunX87(void* operand, FXImage* state, unsigned stub, Flags flags);
//
// Each of the opcodes D8 to DF has 72 stubs: 64 for the ModRM bytes from C0 on, then 8 for an operand
// at RDI, by the byte's middle field. x87.cc knows which of them are instructions.
        .text
        .globl  SoftStubs_RunX87
        .hidden SoftStubs_RunX87
        .type   SoftStubs_RunX87, @function
SoftStubs_RunX87:
        .cfi_startproc
        lea     stubs(%rip), %r8
        mov     %edx, %edx
        lea     (%r8, %rdx, 4), %r8
        stmxcsr -16(%rsp)
        fxrstor64 (%rsi)
        mov     %ecx, %eax
        add     $0x7F, %al          // FCMOV reads the flags, and FCOMI writes them
        sahf
        call    *%r8
        lahf
        seto    %al
        fxsave64 (%rsi)
        fninit
        ldmxcsr -16(%rsp)
        ret
        .cfi_endproc
        .size   SoftStubs_RunX87, . - SoftStubs_RunX87

        .macro  stub opcode, modRM
        .byte   \opcode, \modRM
        ret
        int3
        .endm

stubs:
        .irp    opcode, 0xD8, 0xD9, 0xDA, 0xDB, 0xDC, 0xDD, 0xDE, 0xDF
        .set    .LmodRM, 0xC0
        .rept   64
        stub    \opcode, .LmodRM
        .set    .LmodRM, .LmodRM + 1
        .endr
        .irp    digit, 0, 1, 2, 3, 4, 5, 6, 7
        stub    \opcode, (\digit*8+7)
        .endr
        .endr

// Instructions of SSE whose last byte is an immediate, as functions: V (V first, V second). Each
// opcode behind 66 0F 3A has 256 stubs of 8 bytes; laterSSE.cc has the opcodes in the same order.
        .globl  softVectorStubs
        .hidden softVectorStubs
softVectorStubs:
        .irp    opcode, 0x08, 0x09, 0x0A, 0x0B, 0x0C, 0x0D, 0x0E, 0x0F, 0x21, \
                        0x40, 0x41, 0x42, 0x44, 0x60, 0x61, 0x62, 0x63, 0xDF
        .set    .Limmediate, 0
        .rept   256
        .byte   0x66, 0x0F, 0x3A, \opcode, 0xC1, .Limmediate
        ret
        int3
        .set    .Limmediate, .Limmediate + 1
        .endr
        .endr

// Runs such a stub that compares strings:
//
//     uint64_t SoftStubs_CompareStrings(V first, V second, Operation stub, int64_t firstLength,
//                                       int64_t secondLength, V* mask);
//
// Returns the index, with the Flags from bit 32 on.
        .globl  SoftStubs_CompareStrings
        .hidden SoftStubs_CompareStrings
        .type   SoftStubs_CompareStrings, @function
SoftStubs_CompareStrings:
        .cfi_startproc
        mov     %rcx, %r8
        mov     %rsi, %rax
        call    *%rdi
        lahf
        seto    %al
        movzwl  %ax, %eax
        shl     $32, %rax
        mov     %ecx, %ecx
        or      %rcx, %rax
        movups  %xmm0, (%r8)
        ret
        .cfi_endproc
        .size   SoftStubs_CompareStrings, . - SoftStubs_CompareStrings

        .section .note.GNU-stack, "", @progbits
