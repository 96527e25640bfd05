# The guest of hello.qev: writes a line to its serial port and halts for good. To make hello.rom:
#     as --32 hello.S -o hello.o && ld -m elf_i386 -Ttext=0 --oformat=binary hello.o -o hello.rom
        .include "rom.inc"

        begin_rom
        mov     %cs, %ax
        mov     %ax, %ds
        mov     $text - _start, %si
        mov     $length, %cx
        mov     $COM1, %dx
        cld
next:   lodsb
        out     %al, %dx
        loop    next
        cli
        hlt

text:   .ascii  "Hello from the virtual machine.\n"
        .set    length, . - text

        end_rom
