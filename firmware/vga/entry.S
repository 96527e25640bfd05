/* The VGA BIOS in its ROM: the header, the way into C++, and the fonts.
 *
 * Everything here is 16-bit code, since other callers than the machine's BIOS run it in real mode,
 * in virtual-8086 mode, or emulate it. It may lie in any segment, and has no variables of its own.
 * Interrupts stay off while it runs.
 *
 * A service makes a Frame (realMode.h) on its caller's stack. The C++ code finds its own variables
 * there, so DS and ES are the same as SS while it runs; FS is free for it to use.
 */
        .set BLOCK, 512
        .set ROM_BLOCKS, 64
        .set INT10_VECTOR, 0x10 * 4
        .set INT42_VECTOR, 0x42 * 4

        .code16
        .section .header, "a"
        .byte 0x55, 0xAA, ROM_BLOCKS
        jmp initialise
        .org 0x18
        .word pciData
        .org 0x1E
        .ascii "IBM VGA compatible\0"   /* what old programs look for before they use a VGA */

        .balign 4
pciData:
        .ascii "PCIR"
        .word 0xC9B1, 0x0A10            /* vendor and device */
        .word 0, pciDataEnd - pciData
        .byte 0, 0, 0, 3                /* revision, class */
        .word ROM_BLOCKS, 1
        .byte 0, 0x80, 0, 0             /* code for PCs; the last image */
pciDataEnd:

        .text
.macro ENTER_SERVICE
        cld
        push %ds
        push %es
        push %fs
        pushal
        mov %ss, %ax
        mov %ax, %ds
        mov %ax, %es
        movzwl %sp, %eax                /* callers may leave anything above SP, */
        mov %eax, %ebp                  /* which C++ preserves here, and use any alignment */
        and $~3, %eax
        mov %eax, %esp
        mov %ebp, %eax
.endm

.macro LEAVE_SERVICE
        mov 12(%bp), %eax               /* the upper half of ESP */
        mov %bp, %ax
        mov %eax, %esp
        popal
        pop %fs
        pop %es
        pop %ds
.endm

/* Called far by the machine's BIOS, after the power-on and after every reset. The service that has
 * shown text until now goes on as INT 42h. */
initialise:
        ENTER_SERVICE
        xor %bx, %bx
        mov %bx, %ds
        mov %cs, %cx
        cmp %cx, INT10_VECTOR + 2
        je 1f                           /* called again */
        mov INT10_VECTOR, %eax
        mov %eax, INT42_VECTOR
        movw $service, INT10_VECTOR
        mov %cx, INT10_VECTOR + 2
1:      mov %ss, %bx
        mov %bx, %ds
        calll Video_Start
        LEAVE_SERVICE
        lret

service:
        ENTER_SERVICE
        calll Video_Serve
        LEAVE_SERVICE
        iret

/* void RealMode_CallOldVideo(const Frame* frame): INT 42h with the caller's registers. */
        .globl RealMode_CallOldVideo
RealMode_CallOldVideo:
        pushal
        push %ds
        push %es
        push %fs
        mov %ax, %bp
        push 34(%bp)                    /* ES */
        mov 20(%bp), %edx
        mov 24(%bp), %ecx
        mov 16(%bp), %ebx
        mov 28(%bp), %eax
        mov 8(%bp), %ebp
        pop %es
        int $0x42
        pop %fs
        pop %es
        pop %ds
        popal
        retl

        .section .constants, "a"
        .globl videoFont8, videoFont14, videoFont16
videoFont8:
        .incbin "font8.bin"
videoFont14:
        .incbin "font14.bin"
videoFont16:
        .incbin "font16.bin"
