/* The monitor's image, which the program reads from its own file and links at every power-on. */
        .section vmmblob, "R", @0x80000000
        .incbin "monitorImage/blob.elf"
        .section .note.GNU-stack, "", @progbits
