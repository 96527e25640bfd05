// The display adapter's own BIOS (firmware/vga), which shows text on the screen.
#pragma once

// Copies it to where systems look for it. entry.S starts it before the first boot attempt, and from
// then on it serves INT 10h.
void Video_Install();
// Shows what the console has on the machine's screen, too; nothing without such a BIOS. `cells` are
// characters with their colours, as video memory has them.
void Video_ShowText(const void* cells, int columns, int rows);
