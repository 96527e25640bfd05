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

        .section .note.GNU-stack, "", @progbits
