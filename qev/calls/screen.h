// Calls into the screens and their input, for the layers below, which can't include the owner's own
// headers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>

unsigned SWBWindow_GetCount();  // the user interface's views of the machine's screens. Any thread.

void MKSThread_Stop();         // when the virtual CPUs and the adapter's thread have stopped
void MKSGrab_Hold(bool hold);  // keeps the input grab; nests
void MKSGrab_Reset();          // gives the grab up. Any thread; takes the screens' lock
void MKS_SetOutputGPUCaps();   // the screens' start-up then prints what the host's GPU can do

// Gives the keyboard and the mouse back to the host.
// Panic calls this on any thread, with any lock held: it must neither wait nor fail.
void MKS_PanicReleaseGrab();

// When the user last pressed a key or moved the mouse, in microseconds of the monotonic clock.
int64_t MKSLastInputTime();

// What the guest has told its keyboard. Any thread, with the keyboard's lock held.
void MKS_SetTypematicRates(uint32_t delayUs, uint32_t periodUs);
void MKS_SetGuestLEDsAsync(uint8_t leds);  // bits 0 to 2: scroll, number and caps lock
