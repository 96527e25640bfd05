// A guest for tests: 64 KiB of firmware that says on port 0xE9 what it has come across.
//
// In 32-bit protected mode, it uses registers and a port of a device that the test brings, its
// interrupts, the timer and another processor. Then it crashes, which starts it again; the second
// time, both processors halt for good.
//
// The device has a port of 16 bits, which reads as a text, and registers of 32:
//
//     0   reads as a text of four letters
//     4   1 raises interrupt line 5, 0 lowers it
//     8   a number that can be read and written
//     12  sends a message with this data to the local APIC
//     16  raises an NMI when it is written
//     20  1 has its memory seen in the next page; 0 takes it away
#define DEVICE 0xD0000000
#define DEVICE_MEMORY 0xD0001000
#define DEVICE_PORT 0x1230
#define TEXT_PORT 0xE9
#define LAPIC 0xFEE00000
#define IOAPIC 0xFEC00000

// The last 128 KiB of firmware are seen below 1 MiB, too.
#define AT(label) ((label) - deviceGuest + 0xF0000)

// Memory
#define INTERRUPTS 0x1000  // the table
#define BUFFER 0x2000
#define TICKS 0x3000
#define ARRIVED 0x3004  // other processors
#define SERVED 0x3008  // an interrupt of the device
#define ENDS 0x300C
#define CRASHES 0x3010
#define STACK 0x8000

        .section .rodata.deviceGuest, "a"
        .globl  deviceGuest
deviceGuest:

// Processors are started at offset 0; the first one jumps here from the end.
        .code16
start:  cli
        lgdtl   %cs:table - deviceGuest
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
        movl    $0, ENDS
        mov     $AT(hello), %esi
        call    print

        xor     %eax, %eax
        cpuid                       // the processor's maker
        mov     %ebx, BUFFER
        mov     %edx, BUFFER + 4
        mov     %ecx, BUFFER + 8
        movl    $0x0A, BUFFER + 12
        mov     $BUFFER, %esi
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
        mov     $AT(handlers), %esi
1:      lodsl                       // interrupt
        lea     INTERRUPTS(, %eax, 8), %edi
        lodsl                       // code
        mov     %eax, 4(%edi)
        movw    $0x8E00, 4(%edi)    // an interrupt gate
        mov     %ax, (%edi)
        movw    $8, 2(%edi)         // in segment 8
        cmp     $AT(handlersEnd), %esi
        jne     1b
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

        mov     $AT(line), %esi
        mov     $DEVICE + 4, %edi
        mov     $1, %eax
        call    interrupt
        mov     $AT(nmi), %esi
        mov     $DEVICE + 16, %edi
        call    interrupt
        movl    $0x1FF, LAPIC + 0xF0  // on
        mov     $AT(message), %esi
        mov     $DEVICE + 12, %edi
        mov     $0x41, %eax
        call    interrupt
        mov     $~0x01, %al         // the line goes through the I/O APIC from now on
        out     %al, $0x21
        movl    $0x1B, IOAPIC
        movl    $0, IOAPIC + 0x10
        movl    $0x1A, IOAPIC
        movl    $0x8045, IOAPIC + 0x10
        mov     $AT(pin), %esi
        mov     $DEVICE + 4, %edi
        mov     $1, %eax
        call    interrupt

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
        mov     $BUFFER, %esi
        call    print

// ---- Memory that comes and goes, while both processors run ----
        mov     $50, %ecx
1:      movl    $1, DEVICE + 20
2:      cmpl    $-1, DEVICE_MEMORY
        je      2b
        movl    $0, DEVICE + 20
3:      cmpl    $-1, DEVICE_MEMORY
        jne     3b
        loop    1b
        mov     $AT(remapped), %esi
        call    print
        incl    ENDS
        cli
        cmpl    $0, CRASHES
        jne     halt
        incl    CRASHES
        lidt    AT(noTable)
        int3

another:
        mov     $1, %eax
        cpuid
        shr     $24, %ebx           // its number
        add     $0x0A00 + '0', %ebx
        mov     %ebx, BUFFER
        lock incl ARRIVED
1:      cmpl    $0, ENDS
        je      1b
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

// Writes EAX to the device's register EDI, waits for the interrupt and writes the text at ESI.
interrupt:
        movl    $0, SERVED
        mov     %eax, (%edi)
1:      cmpl    $0, SERVED
        je      1b
        jmp     print

onTick: incl    TICKS
        jmp     2f
onLine: movl    $0, DEVICE + 4
        incl    SERVED
2:      push    %eax
        mov     $0x20, %al
        out     %al, $0x20
        pop     %eax
        iret
onPin:  movl    $0, DEVICE + 4
onMessage:
        movl    $0, LAPIC + 0xB0
onNMI:  incl    SERVED
        iret

handlers:
        .long   0x02, AT(onNMI)
        .long   0x20, AT(onTick)
        .long   0x25, AT(onLine)
        .long   0x41, AT(onMessage)
        .long   0x45, AT(onPin)
handlersEnd:

noTable:
        .word   0
        .long   0
interruptTable:
        .word   0x7FF
        .long   INTERRUPTS

hello:  .asciz  "32 bits\n"
line:   .asciz  "a line\n"
nmi:    .asciz  "an NMI\n"
message:
        .asciz  "a message\n"
pin:    .asciz  "a pin\n"
ticked: .asciz  "20 ticks\n"
accompanied:
        .asciz  "processor "
remapped:
        .asciz  "memory came and went\n"

// Where the first processor begins, 16 bytes before the end of the address space.
        .org    0xFFF0
        .code16
        ljmp    $0xF000, $0
        .org    0x10000

        .section .note.GNU-stack, "", @progbits
