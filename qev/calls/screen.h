// Calls into the screens and their input, for the layers below, which can't include the owner's own
// headers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>

unsigned SWBWindow_GetCount();  // the user interface's views of the machine's screens. Any thread.

// When the virtual CPUs and the adapter's thread have stopped; with the VM lock not held.
void MKSThread_Stop();
void MKS_SetOutputGPUCaps();  // the screens' start-up then prints what the host's GPU can do

// Gives the keyboard and the mouse back to the host, and keeps them free until the call with false.
// Nests. Any thread.
void MKS_Release(bool release);
void MKS_ResetGrab();  // gives them back once
// Panic calls this on any thread, with any lock held, and so does the handler of a signal that ends
// the process. It waits for two seconds at most.
void MKS_PanicRelease();

// When the user last pressed a key or moved the mouse, in microseconds of the monotonic clock.
int64_t MKS_GetLastInputTime();

// What the guest has told its keyboard. Any thread, with the keyboard's lock held.
void MKS_SetTypematicRates(uint32_t delayUs, uint32_t periodUs);
void MKS_SetGuestLEDsAsync(uint8_t leds);  // bits 0 to 2: scroll, number and caps lock

// The machine has arrived by a migration: remote displays get in here from now on. Takes the
// screens' lock.
void MKSRemoteMgr_StartIfEnabled();
