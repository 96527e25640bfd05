// The adapter's thread "svga". It runs the guest's commands, draws the screens, and does everything
// that SVGARequest lists; nobody else calls the renderer for the adapter.
//
// The thread holds the GL lock for life, except for a moment when MKS asks for it, and the user
// lock while it works. It sleeps on `svgaStruct.semaphore`: without a limit when the guest's driver
// will wake it, else until it looks again by itself.
//
// SVGAThread_PostRequest is in svgaShared.h, SVGAThread_Stop and SVGA_IsThreadRunning are in
// qev/calls/graphics.h.
#pragma once

#include <cstdint>

// ---- Power, on the main thread -----------------------------------------------------------------

void SVGAThread_Create();   // what it needs to run and to stop
void SVGAThread_Start();    // it begins when the processors do
void SVGAThread_Destroy();  // stops it, waits for its end, and undoes Create

// ---- Idleness ----------------------------------------------------------------------------------

// Whether the thread has something to do now. With `skipFifo`, commands in the FIFO don't count:
// its last passes found few, and it looks again after a wait.
bool SVGAThread_HasWork(bool skipFifo);

// Commands are queued or under way.
bool SVGA_DeviceBusy();

// Tells the processors that wait for SYNC when nothing is busy any more, or at once if `force` is
// set. With the user lock held.
void SVGA_UpdateBusy(bool force);
