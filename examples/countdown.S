// The guest of countdown.qev: has the timer interrupt it 100 times a second, counts down every half
// second and halts for good. To make countdown.rom:
//     as --32 countdown.S -o countdown.o &&
//         ld -m elf_i386 -Ttext=0 --oformat=binary countdown.o -o countdown.rom
        .include "rom.inc"

        .set    PERIOD, 11932       # of 1,193,182 Hz
        .set    TICKS, 0x500        # in main memory
        .set    STACK, 0x7000

        begin_rom
        xor     %ax, %ax
        mov     %ax, %ds
        mov     %ax, %ss
        mov     $STACK, %sp
        movw    $tick - _start, 8 * 4  # the interrupt's place in the table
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

        mov     $COM1, %dx
        mov     $'3', %bl
count:  mov     %bl, %al
        out     %al, %dx
        mov     $'\n', %al
        out     %al, %dx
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

        end_rom
