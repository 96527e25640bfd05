/* The monitor's file within the program: what the layer over the host's virtualization takes, and
   then the modules.

   Addresses are those of the monitor's address space, 64 MiB at its end. */
#define FIRST_PAGE 0xfffffffffc000
#define NUM_PAGES 0x4000
#define STACK 0xfffffffffc407f58

        .text
        .globl  _start
_start: hlt
        jmp     _start

        /* See vmcore/loader/monLoader.h. The process builds the page tables itself: one entry tells
           where they are. */
        .section .monLoaderHeader, "", @progbits
        .quad   0x8675309e98675309
        .long   80, 1
        .short  0xfc8
        .quad   _start
        .short  0xfd0
        .quad   STACK
        .long   1, 0
        .quad   FIRST_PAGE, NUM_PAGES, 3
        .long   0, 0
        .quad   0, 0, 0, 0, 0

        /* See vmcore/crossPage.h. */
        .section .crosspage, "", @progbits
crossPage:
        .long   0x1690000
        .org    crossPage + 520
        .quad   STACK
        .org    crossPage + 1720
        .quad   -1
        .org    crossPage + 4096

        /* See monitor/hostParameters.h. */
        .section .host_params, "", @progbits
#define SHARED(class, name, size) .ascii #class, " ", name, " ", #size, "\n"
#define CALLBACK(name) .ascii name, "\n"
#include "monitor/interface.inc"

        .section vmmmods, "", @progbits
        .balign 16
        .incbin "modules.o"
        .section .note.GNU-stack, "", @progbits
