// See directedGuestCode.h.
#include "monitor/testing/directedGuestCode.h"

#define AT(label) ((label) - directedGuest + DIRECTED_CODE)
#define SLOT_SHIFT 5  // each operation has 32 bytes

// Offsets that the interrupt table needs as numbers.
#define TAKEN 0x7E0
#define GATES 0x800
#define NUM_GATES 96

        .macro OPERATION number
        .org    operations + (\number << SLOT_SHIFT)
        .endm

        .section .rodata.directedGuest, "a"
        .globl  directedGuest
directedGuest:

// Other processors are started here; the first one jumps here from the end.
        .code16
        cli
        lgdtl   %cs:table - directedGuest
        lidtl   %cs:noInterrupts - directedGuest
        mov     $0x11, %eax
        mov     %eax, %cr0
        ljmpl   $8, $AT(protected)

        .balign 8
descriptors:
        .quad   0, 0x00CF9B000000FFFF, 0x00CF93000000FFFF
table:  .word   23
        .long   AT(descriptors)
noInterrupts:  // an NMI resets the machine
        .word   0
        .long   0

        .code32
protected:
        mov     $16, %eax
        mov     %eax, %ds
        mov     %eax, %es
        mov     %eax, DIRECTED_STARTED
next:   mov     %eax, DIRECTED_NEXT
        shl     $SLOT_SHIFT, %ebp
        add     $AT(operations), %ebp
        jmp     *%ebp

operations:
        OPERATION DIRECTED_IN;          in %dx, %al;            jmp next
        OPERATION (DIRECTED_IN+1);      in %dx, %ax;            jmp next
        OPERATION (DIRECTED_IN+2);      in %dx, %eax;           jmp next
        OPERATION DIRECTED_OUT;         out %al, %dx;           jmp next
        OPERATION (DIRECTED_OUT+1);     out %ax, %dx;           jmp next
        OPERATION (DIRECTED_OUT+2);     out %eax, %dx;          jmp next
        OPERATION DIRECTED_READ;        mov (%edi), %al;        jmp next
        OPERATION (DIRECTED_READ+1);    mov (%edi), %ax;        jmp next
        OPERATION (DIRECTED_READ+2);    mov (%edi), %eax;       jmp next
        OPERATION DIRECTED_WRITE;       mov %al, (%edi);        jmp next
        OPERATION (DIRECTED_WRITE+1);   mov %ax, (%edi);        jmp next
        OPERATION (DIRECTED_WRITE+2);   mov %eax, (%edi);       jmp next
        OPERATION DIRECTED_READ_8;      movq (%edi), %mm0;      jmp next
        OPERATION DIRECTED_WRITE_8
        movd    %eax, %mm0
        movd    %ebx, %mm1
        punpckldq %mm1, %mm0
        movq    %mm0, (%edi)
        jmp     next
        OPERATION DIRECTED_IN_STRING;   rep insb;               jmp next
        OPERATION DIRECTED_OUT_STRING;  rep outsb;              jmp next
        OPERATION DIRECTED_NOTHING;     pause;                  jmp next
        OPERATION DIRECTED_TAKE_INTERRUPT
        mov     $DIRECTED_STACK, %esp
        lidtl   AT(interrupts)
        sti
        nop
        nop
        cli
        xor     %eax, %eax
        jmp     closed

        .balign 8
interrupts:
        .word   NUM_GATES * 8 - 1
        .long   DIRECTED_CODE + GATES

        .org    TAKEN
        mov     $1, %eax
closed: lidtl   AT(noInterrupts)
        jmp     next

        .org    GATES
        .rept   NUM_GATES
        .word   (DIRECTED_CODE + TAKEN) & 0xFFFF, 8, 0x8E00, (DIRECTED_CODE + TAKEN) >> 16
        .endr

        .org    0xFF0
        .code16
        ljmp    $DIRECTED_CODE >> 4, $0
        .org    0x1000

        .section .note.GNU-stack, "", @progbits
