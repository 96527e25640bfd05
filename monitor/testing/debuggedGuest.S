# A guest of 32-bit code in memory, which counts at COUNTER until a debugger writes to FLAG, and then
# halts for good.
        .set    CODE, 0x2000
        .set    COUNTER, 0x3000
        .set    FLAG, 0x3010

        .section .rodata
        .globl  debuggedGuest
        .code16
debuggedGuest:
        xor     %ax, %ax
        mov     %ax, %es
        mov     $code - debuggedGuest, %si
        mov     $CODE, %di
        mov     $end - code, %cx
        rep movsb %cs:(%si), %es:(%di)
        lgdtl   %cs:gdtr - debuggedGuest
        mov     %cr0, %eax
        or      $1, %al
        mov     %eax, %cr0
        ljmpl   $8, $CODE

        .org    debuggedGuest + 0x100
        .code32
code:   mov     $16, %eax
        mov     %eax, %ds
        mov     %eax, %ss
        mov     $0x8000, %esp
        movl    $0, COUNTER
        movl    $0, FLAG
        .balign 32, 0x90
count:  incl    COUNTER                 # at CODE + 0x40
        mov     COUNTER, %eax
        .balign 32, 0x90
        cmpl    $0, FLAG                # at CODE + 0x60
        je      count
        cli
        hlt
end:

        .balign 8
gdt:    .quad   0, 0x00CF9B000000FFFF, 0x00CF93000000FFFF
gdtr:   .word   gdtr - gdt - 1
        .long   gdt - debuggedGuest + 0xF0000

        .code16
        .org    debuggedGuest + 0xFFF0
        ljmp    $0xF000, $0
        .org    debuggedGuest + 0x10000

        .section .note.GNU-stack, "", @progbits
