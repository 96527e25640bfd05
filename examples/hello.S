# The guest of hello.qev: writes a line to port 0xE9, which ends in the log, and halts for good.
# To make hello.rom:
#     as --32 hello.S -o hello.o && ld -m elf_i386 -Ttext=0 --oformat=binary hello.o -o hello.rom
        .code16
        .globl _start
_start:
        mov     %cs, %ax
        mov     %ax, %ds
        mov     $text, %si
        mov     $length, %cx
        mov     $0xE9, %dx
        cld
next:   lodsb
        out     %al, %dx
        loop    next
        cli
        hlt

text:   .ascii  "Hello from the virtual machine.\n"
        .set    length, . - text

# Where the processor begins, 16 bytes before the end of the address space.
        .org    0xFFF0
        ljmp    $0xF000, $_start
        .org    0x10000
