/* The VGA BIOS: 32 KiB that run at any segment. The code reads its constants through CS; nothing
 * would initialise variables, and DS never points here.
 */
OUTPUT_FORMAT("elf32-i386")
ENTRY(videoHeader)

SECTIONS {
    .header 0 : { videoHeader = .; KEEP(*(.header)) }
    .text : { *(.text .text.*) }
    .constants : { *(.constants .constants.*) *(.rodata.*kVideoModes*) }
    .rodata : { *(.rodata .rodata.*) }
    .data : { *(.data .data.* .init_array .ctors) }
    .bss : { *(.bss .bss.* COMMON) }
    .end 0x7FFF : { BYTE(0) }
    /DISCARD/ : { *(.comment .note.* .eh_frame) }
}

ASSERT(SIZEOF(.rodata) == 0, "Constants belong into the section .constants: see realMode.h.")
ASSERT(SIZEOF(.data) == 0 && SIZEOF(.bss) == 0, "The ROM has no variables.")
