/* The NVRAM file of a new machine, for "-e nvram": compressed, which the entry size tells. */
        .section nvram, "MR", @0x80000000, 8664
        .incbin "qev/main/nvram/nvramDefault.z"
        .section .note.GNU-stack, "", @progbits
