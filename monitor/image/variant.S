/* Every other module of the monitor's image: there is nothing in it, as the monitor's own code knows
   by itself what it runs on. Without the symbol the file would have no symbol table. */
        .text
variant:
        .section .note.GNU-stack, "", @progbits
