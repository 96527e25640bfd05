// A guest for tests: 64 KiB of firmware that sends strings to command 1 of the backdoor's
// high-bandwidth port and reads them back. For each of its checks it writes "=" or "!" to port 0xE9.
#define AT(label) ((label) - stringGuest + 0xF0000)

#define BYTES 9000
#define SOURCE 0x1F00
#define COPY 0x5F02
#define DIRECTORY 0x10000
#define TABLE 0x11000
#define UNTOUCHED 0x21000  // linear; so are the two below
#define PAGED_COPY 0x30010
#define LONG_TABLES 0x12000
#define HIGH_COPY 0x8000040020  // in the second entry of the top table
#define LARGE 0x80
#define PRESENT_WRITABLE 3
#define ACCESSED_DIRTY 0x60

.macro  backdoor count
        mov     $0x51455668, %eax
        mov     $1, %ebx
        mov     $\count, %ecx
        mov     $0x5659, %dx
.endm
// Tells whether the zero flag is set.
.macro  report
        mov     $'=', %al
        jz      9f
        mov     $'!', %al
9:      out     %al, $0xE9
.endm
// ECX is 0, and the register has come to the end of its string.
.macro  finished register, end
        sub     $\end, \register
        or      \register, %ecx
        report
.endm
.macro  compare copy
        mov     $SOURCE, %esi
        mov     $\copy, %edi
        mov     $BYTES, %ecx
        repe cmpsb
        report
.endm

        .section .rodata.stringGuest, "a"
        .globl  stringGuest
stringGuest:
        .code16
start:  cli
        cld
        xor     %ax, %ax
        mov     %ax, %ds
        mov     %ax, %es
        mov     $SOURCE, %di
1:      stosw
        inc     %ax
        cmp     $BYTES / 2, %ax
        jb      1b

        mov     $SOURCE, %esi
        backdoor BYTES
        rep outsb
        finished %esi, (SOURCE+BYTES)
        mov     $COPY, %edi
        backdoor BYTES
        rep insb
        finished %edi, (COPY+BYTES)
        compare COPY

        lgdtl   %cs:table - stringGuest
        mov     %cr0, %eax
        or      $1, %al
        mov     %eax, %cr0
        ljmpl   $8, $AT(protected)

        .balign 8
descriptors:
        .quad   0
        .quad   0x00CF9B000000FFFF  // 8: code, all of memory
        .quad   0x00CF93000000FFFF  // 16: data
        .quad   0x00AF9B000000FFFF  // 24: code of 64 bits
table:  .word   . - descriptors - 1
        .long   AT(descriptors)

        .code32
protected:
        mov     $16, %eax
        mov     %eax, %ds
        mov     %eax, %es

        // The first MiB is where it is, but for the middle page of the copy.
        mov     $TABLE, %edi
        mov     $PRESENT_WRITABLE | ACCESSED_DIRTY, %eax
1:      stosl
        add     $0x1000, %eax
        cmp     $0x100000, %eax
        jb      1b
        addl    $0x20000, TABLE + (PAGED_COPY >> 12) * 4 + 4
        andl    $~ACCESSED_DIRTY, TABLE + (UNTOUCHED >> 12) * 4
        movl    $TABLE | PRESENT_WRITABLE, DIRECTORY
        mov     $DIRECTORY, %eax
        mov     %eax, %cr3
        mov     %cr0, %eax
        or      $1 << 31, %eax
        mov     %eax, %cr0

        mov     $SOURCE, %esi
        backdoor (BYTES/4)
        rep outsl
        mov     $PAGED_COPY, %edi
        backdoor (BYTES/2)
        rep insw
        compare PAGED_COPY

        mov     $UNTOUCHED - 4094, %esi
        backdoor 4096
        rep outsb
        finished %esi, (UNTOUCHED+2)

        backdoor 5
        outsb

        // Long mode: one large page, which is seen again at 512 GiB.
        mov     %cr0, %ebx
        btr     $31, %ebx
        mov     %ebx, %cr0
        movl    $LONG_TABLES + 0x1000 + PRESENT_WRITABLE, LONG_TABLES
        movl    $LONG_TABLES + 0x1000 + PRESENT_WRITABLE + ACCESSED_DIRTY, LONG_TABLES + 8
        movl    $LONG_TABLES + 0x2000 + PRESENT_WRITABLE, LONG_TABLES + 0x1000
        movl    $PRESENT_WRITABLE + ACCESSED_DIRTY + LARGE, LONG_TABLES + 0x2000
        mov     $LONG_TABLES, %eax
        mov     %eax, %cr3
        mov     $1 << 5, %eax  // PAE
        mov     %eax, %cr4
        mov     $0xC0000080, %ecx  // EFER
        mov     $1 << 8, %eax
        xor     %edx, %edx
        wrmsr
        bts     $31, %ebx
        mov     %ebx, %cr0
        ljmp    $24, $AT(long)

        .code64
long:   mov     $SOURCE, %esi
        backdoor BYTES
        rep outsb
        movabs  $HIGH_COPY, %rdi
        backdoor BYTES
        rep insb
        compare (HIGH_COPY&0xFFFFFFFF)

        mov     $'\n', %al
        out     %al, $0xE9
        hlt

        .code16
        .org    0xFFF0
        jmp     start
        .org    0x10000

        .section .note.GNU-stack, "", @progbits
