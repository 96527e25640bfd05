/* The same file for the NVRAM manager, in memory. */
        .section .rodata
        .globl nvramDefault, nvramDefaultEnd
nvramDefault:
        .incbin "qev/main/nvram/nvramDefault.z"
nvramDefaultEnd:
        .section .note.GNU-stack, "", @progbits
