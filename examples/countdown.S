// The guest of countdown.qev: has the timer interrupt it 100 times a second, counts down every half
// second and halts for good. To make countdown.rom:
//     as --32 countdown.S -o countdown.o &&
//         ld -m elf_i386 -Ttext=0 --oformat=binary countdown.o -o countdown.rom
        .set    PERIOD, 11932       # of 1,193,182 Hz
        .set    TICKS, 0x500        # in main memory
        .set    STACK, 0x7000

        .code16
        .globl _start
_start:
        xor     %ax, %ax
        mov     %ax, %ds
        mov     %ax, %ss
        mov     $STACK, %sp
        movw    $tick, 8 * 4        # the interrupt's place in the table
        mov     %cs, 8 * 4 + 2
        mov     $0x11, %al          # the interrupt controller: numbers from 8 on
        out     %al, $0x20
        mov     $8, %al
        out     %al, $0x21
        mov     $4, %al
        out     %al, $0x21
        mov     $1, %al
        out     %al, $0x21
        mov     $0xFE, %al          # only the timer
        out     %al, $0x21
        mov     $0x34, %al
        out     %al, $0x43
        mov     $PERIOD & 0xFF, %al
        out     %al, $0x40
        mov     $PERIOD >> 8, %al
        out     %al, $0x40

        mov     $'3', %bl
count:  mov     %bl, %al
        out     %al, $0xE9
        mov     $'\n', %al
        out     %al, $0xE9
        movw    $50, TICKS
        sti
1:      hlt
        cmpw    $0, TICKS
        jg      1b
        cli
        dec     %bl
        cmp     $'0', %bl
        jne     count
        hlt

tick:   push    %ax
        decw    TICKS
        mov     $0x20, %al
        out     %al, $0x20
        pop     %ax
        iret

// Where the processor begins, 16 bytes before the end of the address space.
        .org    0xFFF0
        ljmp    $0xF000, $_start
        .org    0x10000
