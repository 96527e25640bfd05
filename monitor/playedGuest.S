// A guest for tests: 64 KiB of firmware that says on port 0xE9 what it has come across.
//
// In 32-bit protected mode, it uses registers and a port of a device that the test brings, its
// interrupt, the timer and another processor. Then it crashes, which starts it again; the second
// time, both processors halt for good.
//
//     0xD0000000  the device: the test's readings come from here
//     0x1230      its port of 16 bits
//     5           its interrupt, which it raises when its second register is written
#define DEVICE 0xD0000000
#define DEVICE_PORT 0x1230
#define TEXT_PORT 0xE9
#define LAPIC 0xFEE00000

// The last 128 KiB of firmware are seen below 1 MiB, too.
#define AT(label) ((label) - playedGuest + 0xF0000)

// Memory
#define INTERRUPTS 0x1000  // the table
#define BUFFER 0x2000
#define TICKS 0x3000
#define ARRIVED 0x3004  // other processors
#define SERVED 0x3008  // interrupts of the device
#define CRASHES 0x300C
#define STACK 0x8000

        .section .rodata.playedGuest, "a"
        .globl  playedGuest
playedGuest:

// Processors are started at offset 0; the first one jumps here from the end.
        .code16
start:  cli
        lgdtl   %cs:table - playedGuest
        mov     %cr0, %eax
        or      $1, %al
        mov     %eax, %cr0
        ljmpl   $8, $AT(protected)

        .balign 8
descriptors:
        .quad   0
        .quad   0x00CF9B000000FFFF  // 8: code, all of memory
        .quad   0x00CF93000000FFFF  // 16: data
table:  .word   . - descriptors - 1
        .long   AT(descriptors)

        .code32
protected:
        mov     $16, %eax
        mov     %eax, %ds
        mov     %eax, %es
        mov     %eax, %ss
        mov     LAPIC + 0x20, %ebx
        shr     $24, %ebx
        jnz     another
        mov     $STACK, %esp
        movl    $0, TICKS
        movl    $0, ARRIVED
        movl    $0, SERVED
        mov     $AT(hello), %esi
        call    print

// ---- The device ----
        mov     DEVICE, %eax        // a text of four bytes
        mov     %eax, BUFFER
        movl    $0x0A, BUFFER + 4
        mov     $BUFFER, %esi
        call    print
        addl    $1, DEVICE + 8      // read and written by one instruction
        mov     $BUFFER, %edi
        mov     $DEVICE_PORT, %edx
        mov     $4, %ecx
        rep insw
        movl    $0x0A, (%edi)
        mov     $BUFFER, %esi
        mov     $9, %ecx
        mov     $TEXT_PORT, %edx
        rep outsb

// ---- Interrupts ----
        mov     $0x20, %eax
        mov     $AT(tick), %ebx
        call    setInterrupt
        mov     $0x25, %eax
        mov     $AT(deviceInterrupt), %ebx
        call    setInterrupt
        lidt    AT(interruptTable)
        mov     $0x11, %al          // both 8259s: vectors from 0x20 and 0x28 on
        out     %al, $0x20
        out     %al, $0xA0
        mov     $0x20, %al
        out     %al, $0x21
        mov     $0x28, %al
        out     %al, $0xA1
        mov     $4, %al
        out     %al, $0x21
        mov     $2, %al
        out     %al, $0xA1
        mov     $1, %al
        out     %al, $0x21
        out     %al, $0xA1
        mov     $~0x21, %al         // only the timer and the device
        out     %al, $0x21
        mov     $0xFF, %al
        out     %al, $0xA1
        mov     $0x34, %al          // the timer: every millisecond
        out     %al, $0x43
        mov     $1193 & 0xFF, %al
        out     %al, $0x40
        mov     $1193 >> 8, %al
        out     %al, $0x40
        sti

        movl    $1, DEVICE + 4
1:      cmpl    $0, SERVED
        je      1b
        mov     $AT(interrupted), %esi
        call    print
        mov     $20, %ecx
        call    wait
        mov     $AT(ticked), %esi
        call    print

// ---- Another processor ----
        movl    $0xC4500, LAPIC + 0x300  // to all others: INIT
        mov     $10, %ecx
        call    wait
        movl    $0xC46F0, LAPIC + 0x300  // start at 0xF0000
1:      hlt
        cmpl    $0, ARRIVED
        je      1b
        mov     $AT(accompanied), %esi
        call    print
        cli
        cmpl    $0, CRASHES
        jne     halt
        incl    CRASHES
        lidt    AT(noTable)
        int3

another:
        lock incl ARRIVED
halt:   hlt
        jmp     halt

// ---- Helpers ----

// Writes the text at ESI, which ends in a zero.
print:  mov     $TEXT_PORT, %edx
        cld
1:      lodsb
        test    %al, %al
        jz      2f
        out     %al, %dx
        jmp     1b
2:      ret

// Sleeps for ECX ticks.
wait:   add     TICKS, %ecx
1:      hlt
        cmp     %ecx, TICKS
        jl      1b
        ret

// Has the code at EBX serve interrupt EAX.
setInterrupt:
        lea     INTERRUPTS(, %eax, 8), %edi
        mov     %bx, (%edi)
        movw    $8, 2(%edi)
        movw    $0x8E00, 4(%edi)
        shr     $16, %ebx
        mov     %bx, 6(%edi)
        ret

tick:   incl    TICKS
        jmp     served
deviceInterrupt:
        incl    SERVED
        movl    $0, DEVICE + 4      // lowers the line
served: push    %eax
        mov     $0x20, %al
        out     %al, $0x20
        pop     %eax
        iret

noTable:
        .word   0
        .long   0
interruptTable:
        .word   0x7FF
        .long   INTERRUPTS

hello:  .asciz  "32 bits\n"
interrupted:
        .asciz  "interrupted\n"
ticked: .asciz  "20 ticks\n"
accompanied:
        .asciz  "another processor\n"

// Where the first processor begins, 16 bytes before the end of the address space.
        .org    0xFFF0
        .code16
        ljmp    $0xF000, $0
        .org    0x10000

        .section .note.GNU-stack, "", @progbits
