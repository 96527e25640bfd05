// Calls into the screens and their input, for the layers below, which can't include the owner's own
// headers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>

#include "lib/vmfeature/svgaFeatures.h"

unsigned SWBWindow_GetCount();  // the user interface's views of the machine's screens. Any thread.

void SVGA_StopThread();       // when the virtual CPUs have stopped; waits for the thread's end
void MKSThread_Stop();        // after that; with the VM lock not held
void MKS_SetOutputGPUCaps();  // the screens' start-up then prints what the host's GPU can do

// Gives the keyboard and the mouse back to the host, and keeps them free until the call with false.
// Nests. Any thread.
void MKS_Release(bool release);
void MKS_ResetGrab();  // gives them back once
// Panic calls this on any thread, with any lock held: it must neither wait nor fail.
void MKS_PanicRelease();

// The screen's thread, which uses guest memory, runs. Any thread.
bool SVGA_IsThreadAlive();
// Lets it finish what it does there. With no lock held.
void SVGA_SyncPhysMem();

// Around the other groups' synchronisation of a stun: lets the screen's thread begin its own, and
// waits for it.
void SVGA_CheckpointSyncRequest();
void SVGA_CheckpointSyncWait();
// All three are 0 for a machine without the device.
uint64_t SVGA_GetCheckpointSize();  // bytes
uint32_t SVGA_GetMaxFBSize();       // bytes
bool SVGA_HasExtendedCaps();        // which older checkpoints can't hold

// When the user last pressed a key or moved the mouse, in microseconds of the monotonic clock.
int64_t MKS_GetLastInputTime();

// What the guest has told its keyboard. Any thread, with the keyboard's lock held.
void MKS_SetTypematicRates(uint32_t delayUs, uint32_t periodUs);
void MKS_SetGuestLEDsAsync(uint8_t leds);  // bits 0 to 2: scroll, number and caps lock

// What the renderers can do in 3D: on this host, under its feature masks, and for the guest. Null
// without 3D.
const SVGAFeatureList* SVGA3d_GetHostFeatures();
const SVGAFeatureList* SVGA3d_GetKPLFeatures();
const SVGAFeatureList* SVGA3d_GetGuestFeatures();
