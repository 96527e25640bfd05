// The VGA of the graphics adapter: what the screen shows until a driver, or a VESA mode, switches
// the adapter's own frame buffer on.
//
//     vgaShared.h                 what process and monitor share: registers, mode, dirty area
//     vgaMode.h                   from registers to the mode, and from memory to characters
//     vgaDraw.h                   from memory to pixels
//     vga.cc                      power cycle, reset, checkpoint, and the screen
//     monitor/devices/vgaRegs.cc  the guest's accesses
//     firmware/vga                its BIOS
//
// The adapter (devices/svga) powers the VGA on, and calls everything else here on its own thread
// unless it says otherwise. What the presentation layer calls is in qev/calls/graphics.h.
#pragma once

// The first step of the adapter's power-on, on the main thread. False, with a message to the user,
// when the machine can't have a VGA. It powers itself off: its device is on the machine's list.
[[nodiscard]] bool VGA_PowerOn();

// ---- Who has the screen ------------------------------------------------------------------------

// The adapter's frame buffer takes screen 0 over, or leaves it to the VGA. Takes the MKS lock.
void VGA_SetSVGAActive(bool active);

// Drivers switch the adapter off and on again when they change modes. So the VGA comes back only
// 100 ms after the adapter has been switched off: `arm` asks for that, and the adapter's thread
// gets request 7 then. False: it couldn't be arranged, and the caller switches at once. Not to
// `arm` revokes it, and is true if it was still to come. Any thread.
[[nodiscard]] bool VGA_ArmHandOver(bool arm);

// ---- Requests to the adapter's thread ----------------------------------------------------------

void VGA_ModeChanged();  // request 2: the monitor has noted a change of the mode or the memory
void VGA_HandOver();     // request 7
void VGA_ThreadExit();   // the thread is about to end

// ---- For the log -------------------------------------------------------------------------------

void VGA_LogScreenshot();  // the text that the screen shows, if it does. Any thread.
