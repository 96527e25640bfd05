// The adapter's 3D, as the rest of the adapter sees it. With the user lock held, on the adapter's
// thread, unless said otherwise.
#pragma once

#include <cstdint>

#include "qev/checkpoint/checkpoint.h"

// Whether this build has 3D at all. Without it the adapter offers none, nor objects in guest memory,
// whatever the machine's settings say. Any thread.
bool SVGA3d_IsBuilt();

// With the GL lock, too; on the main thread.
void SVGA3d_Init();
void SVGA3d_Exit();

// Runs what the guest's write to ENABLE asks for. It decides when SVGA_SetDisplayMode is called.
void SVGA3d_SetEnable(uint32_t value);
// The guest has switched the FIFO off, and with it all of its objects.
void SVGA3d_FifoOff();

// Commands wait for the renderer (SVGA_REQUEST_3D_ACTIVE), and 10 seconds later the question whether
// there are more (SVGA_REQUEST_3D_IDLE).
void SVGA3d_BecomeActive();
void SVGA3d_CheckIdle();

void SVGA3d_Reclaim();         // SVGA_REQUEST_RECLAIM
void SVGA3d_FlushSurfaces();   // SVGA_REQUEST_FLUSH_SURFACES
void SVGA3d_DestroyObjects();  // the thread ends
void SVGA3d_BeforeRendererChange();
void SVGA3d_RendererLost();

// A capability as the guest sees it; 0 beyond the last one.
uint32_t SVGA3d_GetDevCap(uint32_t index);
uint32_t SVGA3d_GetHWVersion();  // 0: none

bool SVGA3d_HasGart();  // the guest sees a surface through BAR 1, not the frame buffer
void SVGA3d_CheckpointPhase(CheckpointMode mode);
