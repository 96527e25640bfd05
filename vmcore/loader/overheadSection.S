/* The memory-overhead model, read at run time: "R" keeps the linker from dropping it. */
        .section vmmovhds, "R", @0x80000000
        .incbin "vmcore/memory/overheadModel.scm"
        .section .note.GNU-stack, "", @progbits
