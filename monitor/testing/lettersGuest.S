// A guest that notices when its machine loses anything. It tells port 0xEB the letters from A to Z,
// and after each waits until that port reads 0. For every letter it checks and changes words all
// over its 16 MiB, and a register of the x87 and of SSE; it tells '?' and halts when one isn't as it
// has left it. It tells 'n' for an NMI, 'l' for line 5 and 'm' for a message with vector 0x40.
        .set    PORT, 0xEB
        .set    APIC, 0xFEE00000
        .set    FIRST, 0x100000
        .set    END, 0x1000000
        .set    STRIDE, 0x41000         # leaves whole blocks of memory untouched
        .set    SCRATCH, 0x6000         # for the x87, which only exchanges values with memory

        .section .rodata
        .globl  lettersGuest
        .code16
lettersGuest:
        xor     %ax, %ax
        mov     %ax, %ds
        mov     %ax, %ss
        mov     $0x7000, %sp
        lgdtl   %cs:gdtr - lettersGuest # FS reaches all addresses from now on
        mov     %cr0, %eax
        or      $1, %al
        mov     %eax, %cr0
        mov     $8, %bx
        mov     %bx, %fs
        and     $0xFE, %al
        mov     %eax, %cr0

        movw    $nmi - lettersGuest, 2 * 4
        mov     %cs, 2 * 4 + 2
        movw    $line - lettersGuest, 0x25 * 4
        mov     %cs, 0x25 * 4 + 2
        movw    $message - lettersGuest, 0x40 * 4
        mov     %cs, 0x40 * 4 + 2
        mov     $0x11, %al              # the 8259: vectors from 0x20 on, only line 5
        out     %al, $0x20
        mov     $0x20, %al
        out     %al, $0x21
        mov     $4, %al
        out     %al, $0x21
        mov     $1, %al
        out     %al, $0x21
        mov     $0xDF, %al
        out     %al, $0x21
        mov     $APIC, %edi
        movl    $0x1FF, %fs:0xF0(%edi)  # the local APIC is on, and passes the 8259's on
        movl    $0x700, %fs:0x350(%edi)
        sti

        mov     %cr4, %eax
        or      $0x200, %eax            # OSFXSR allows SSE
        mov     %eax, %cr4
        fninit
        fldz
        pxor    %xmm3, %xmm3

        mov     $'A', %ebx
        xor     %edx, %edx              # what the words and the two registers hold
letter: fistpl  SCRATCH
        cmp     %edx, SCRATCH
        jne     lost
        mov     %ebx, SCRATCH
        fildl   SCRATCH
        movd    %xmm3, %eax
        cmp     %edx, %eax
        jne     lost
        movd    %ebx, %xmm3
        mov     $FIRST, %esi
word:   cmp     %edx, %fs:(%esi)
        jne     lost
        mov     %ebx, %fs:(%esi)
        add     $STRIDE, %esi
        cmp     $END, %esi
        jb      word
        mov     %ebx, %edx
        mov     %bl, %al
        out     %al, $PORT
wait:   in      $PORT, %al
        cmp     $0, %al
        jne     wait
        inc     %ebx
        cmp     $'Z', %ebx
        jbe     letter
        jmp     end
lost:   mov     $'?', %al
        out     %al, $PORT
end:    cli
        hlt
        jmp     end

nmi:    push    %ax
        mov     $'n', %al
        jmp     tell
line:   push    %ax
        mov     $0x20, %al
        out     %al, $0x20
        mov     $'l', %al
        jmp     tell
message:
        push    %ax
        movl    $0, %fs:0xB0(%edi)
        mov     $'m', %al
tell:   out     %al, $PORT
        pop     %ax
        iret

gdt:    .quad   0, 0x008F93000000FFFF
gdtr:   .word   15
        .long   0xF0000 + gdt - lettersGuest

        .org    0xFFF0
        ljmp    $0xF000, $0
        .org    0x10000

        .section .note.GNU-stack, "", @progbits
