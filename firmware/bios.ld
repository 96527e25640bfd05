/* The BIOS image: 512 KiB that end at 4 GiB.
 *
 * offset    address      content
 * 0                      nothing: the process overwrites this half with the upper one
 * 0x40000   0xFFFC0000   32-bit code and constants, which run in the ROM
 * 0x70000   0xF0000      16-bit code and what systems search for; copied to RAM at start-up
 * 0x7A000                the ESCD's two pages, which belong to the process
 * 0x7FFF0   0xFFFF0      the reset entry
 *           0xE0000      variables, and above them the stack of the services
 */
OUTPUT_FORMAT("elf32-i386")
ENTRY(resetEntry)

SECTIONS {
    .first 0 : AT(0) { BYTE(0xFF) }
    .bss 0xE0000 (NOLOAD) : AT(0x100) {
        biosVariablesStart = .;
        *(.bss .bss.* COMMON)
        biosVariablesEnd = .;
    }
    .legacy 0xF0000 : AT(0x70000) { KEEP(*(.legacy)) }
    .reset 0xFFFF0 : AT(0x7FFF0) { KEEP(*(.reset)) }
    .text 0xFFFC0000 : AT(0x40000) { *(.text .text.* .rodata .rodata.*) }
    .data : { *(.data .data.* .init_array .ctors) }
    /DISCARD/ : { *(.comment .note.* .eh_frame) }
}

ASSERT(SIZEOF(.data) == 0, "Variables start as zeros: nothing would initialise them.")
ASSERT(SIZEOF(.bss) <= 0xC000, "The variables leave the stack less than 16 KiB.")
ASSERT(SIZEOF(.legacy) <= 0xA000, "The 16-bit code reaches into the ESCD.")
ASSERT(SIZEOF(.text) <= 0x30000, "The 32-bit code reaches into the 16-bit code.")
