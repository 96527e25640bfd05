// A guest that notices when its machine loses anything. It tells port 0xEB the letters from A to Z,
// and after each waits until that port reads 0. For every letter it checks and changes words all
// over its 16 MiB, and registers of each kind. When one isn't as it has left it, it tells the kind
// (as in "lost" below) and '?', and halts. It tells 'n' for an NMI, 'l' for line 5 and 'm' for a
// message with vector 0x40.
        .set    PORT, 0xEB
        .set    APIC, 0xFEE00000
        .set    FIRST, 0x100000
        .set    END, 0x1000000
        .set    STRIDE, 0x41000         # leaves whole blocks of memory untouched

        .set    STATE, 0x4000           # of the x87 and SSE, as it was left
        .set    FOUND, 0x5000           # and as it is now
        .set    STATE_BYTES, 512
        .set    LAST_MSR, 0x6004        # of the table below
        .set    TSC, 0x6008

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

        mov     $0x80000001, %eax
        cpuid
        movw    $lastMSR - lettersGuest, LAST_MSR
        bt      $27, %edx               # RDTSCP
        jc      hasAux
        subw    $12, LAST_MSR
hasAux: mov     %cr4, %eax
        or      $0x200, %eax            # OSFXSR allows SSE
        mov     %eax, %cr4

        mov     $0x10, %ecx             # the counter; KVM takes low values for attempts to set it to
        mov     $0x100, %edx            # that of a new machine
        xor     %eax, %eax
        wrmsr

        mov     $'A', %ebx
        xor     %edx, %edx              # what the words hold
letter: test    %edx, %edx
        jz      first
        xchg    %ebx, %edx
        call    check
        xchg    %ebx, %edx
first:  call    load
        mov     $FIRST, %esi
word:   mov     $'w', %al
        cmp     %edx, %fs:(%esi)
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
lost:   out     %al, $PORT              # words, x87 and SSE, MSRs, debug and control registers, time
        mov     $'?', %al
        out     %al, $PORT
end:    cli
        hlt
        jmp     end

# Gives the registers values that belong to the letter in EBX.
load:   cli
        pushal
        mov     $STATE, %di
        imul    $0x01010101, %ebx, %eax
        or      $0x80808080, %eax       # makes normal numbers
        mov     $STATE_BYTES / 4, %cx
        cld
fill:   stosl
        inc     %eax
        loop    fill
        movl    $0x1800027F, STATE      # control and status, with another precision and top
        movw    $0xFF, STATE + 4        # all eight are in use
        mov     %ebx, %eax
        and     $0x3F, %eax             # exceptions that have been
        or      $0x1F80, %eax
        mov     %eax, STATE + 24        # MXCSR
        fxrstor STATE
        mov     $STATE, %di
        call    store

        mov     $msrs - lettersGuest, %si
nextMSR:
        call    valueOfMSR
        wrmsr
        cmp     LAST_MSR, %si
        jbe     nextMSR

        mov     %ebx, %dr0
        lea     1(%ebx), %eax
        mov     %eax, %dr1
        inc     %eax
        mov     %eax, %dr2
        inc     %eax
        mov     %eax, %dr3
        call    valueOfDR6
        mov     %eax, %dr6
        call    valueOfDR7
        mov     %eax, %dr7
        mov     %ebx, %cr2
        mov     %ebx, %eax
        shl     $12, %eax
        mov     %eax, %cr3
        rdtsc
        mov     %eax, TSC
        mov     %edx, TSC + 4
        popal
        sti
        ret

# Finds out whether they still have them.
check:  cli
        pushal
        mov     $FOUND, %di
        call    store
        mov     $STATE, %si
        mov     $FOUND, %di
        mov     $STATE_BYTES / 4, %cx
        repe cmpsl
        mov     $'x', %al
        jne     lost

        mov     $msrs - lettersGuest, %si
checkMSR:
        call    valueOfMSR
        mov     %eax, %edi
        rdmsr
        or      %edx, %edx
        jnz     lostMSR
        cmp     %edi, %eax
        jne     lostMSR
        cmp     LAST_MSR, %si
        jbe     checkMSR

        mov     %dr0, %eax
        cmp     %ebx, %eax
        jne     lostDR
        mov     %dr1, %eax
        dec     %eax
        cmp     %ebx, %eax
        jne     lostDR
        mov     %dr2, %eax
        sub     $2, %eax
        cmp     %ebx, %eax
        jne     lostDR
        mov     %dr3, %eax
        sub     $3, %eax
        cmp     %ebx, %eax
        jne     lostDR
        call    valueOfDR6
        mov     %dr6, %ecx
        cmp     %eax, %ecx
        jne     lostDR
        call    valueOfDR7
        mov     %dr7, %ecx
        cmp     %eax, %ecx
        jne     lostDR
        mov     %cr2, %eax
        cmp     %ebx, %eax
        jne     lostCR
        mov     %cr3, %eax
        shr     $12, %eax
        cmp     %ebx, %eax
        jne     lostCR
        rdtsc
        sub     TSC, %eax
        sbb     TSC + 4, %edx
        mov     $'t', %al
        jc      lost
        popal
        sti
        ret
lostMSR:
        mov     $'s', %al
        jmp     lost
lostDR: mov     $'d', %al
        jmp     lost
lostCR: mov     $'c', %al
        jmp     lost

# Writes the state to DI, but for what processors may forget: where the last x87 instruction was.
store:  mov     %di, %si
        xor     %eax, %eax
        mov     $STATE_BYTES / 4, %cx
        rep stosl
        fxsave  (%si)
        movw    %ax, 6(%si)
        mov     %eax, 8(%si)
        mov     %eax, 12(%si)
        mov     %eax, 16(%si)
        mov     %eax, 20(%si)
        mov     %eax, 28(%si)           # the mask of MXCSR
        ret

valueOfDR6:
        mov     %ebx, %eax
        and     $0xF, %eax
        or      $0xFFFF0FF0, %eax
        ret
valueOfDR7:                             # kinds of breakpoints, none of which is on
        mov     %ebx, %eax
        shl     $24, %eax
        or      $0x400, %eax
        ret

# Returns the number in ECX and the value in EDX:EAX, and moves SI to the next.
valueOfMSR:
        mov     %cs:(%si), %ecx
        mov     %ebx, %eax
        imul    %cs:4(%si), %eax
        add     %cs:8(%si), %eax
        xor     %edx, %edx
        add     $12, %si
        ret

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

# The number of each register, and the factor and the rest that make its value of a letter.
msrs:   .long   0x174, 1, 0             # SYSENTER
        .long   0x175, 2, 0
        .long   0x176, 3, 0
        .long   0x200, 0x1000, 0        # a range of the MTRRs that isn't on
        .long   0x201, 0x2000, 0
        .long   0x277, 0, 0x07040601    # PAT
        .long   0xC0000081, 4, 0        # STAR, LSTAR, CSTAR, SFMASK
        .long   0xC0000082, 5, 0
        .long   0xC0000083, 6, 0
        .long   0xC0000084, 7, 0
        .long   0xC0000102, 8, 0        # KERNEL_GS_BASE
lastMSR:
        .long   0xC0000103, 9, 0        # TSC_AUX
gdt:    .quad   0, 0x008F93000000FFFF
gdtr:   .word   15
        .long   0xF0000 + gdt - lettersGuest

        .org    0xFFF0
        ljmp    $0xF000, $0
        .org    0x10000

        .section .note.GNU-stack, "", @progbits
