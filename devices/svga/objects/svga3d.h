// The adapter's 3D, as the rest of the adapter sees it. With the user lock held, on the adapter's
// thread, unless said otherwise.
//
// | files | hold |
// |---|---|
// | svgaOTable | the guest's tables of objects |
// | svgaMob, svgaGart | objects in guest memory, and their pages behind BAR 1 |
// | svgaSurface, svgaTransfer, svgaImageState, svgaDiscard | surfaces and their contents |
// | svgaContext, svgaHB | legacy contexts and shaders; objects of guests without such tables |
// | svgaDX* | DX contexts and their objects |
// | svgaVA | video decoders and processors |
// | svga3dGuestCaps | what the guest is offered |
#pragma once

#include <cstdint>

#include "qev/checkpoint/checkpoint.h"

struct SVGAScreenTarget;

// With the GL lock, too; on the main thread.
void SVGA3d_Init();
void SVGA3d_Exit();

// The guest has switched the FIFO off, and with it all of its objects.
void SVGA3d_FifoOff();

// Without the user lock: commands wait for the 3D renderer (SVGA_REQUEST_3D_ACTIVE); for 10 seconds
// nothing has needed it (SVGA_REQUEST_3D_IDLE).
void SVGA3d_BecomeActive();
void SVGA3d_CheckIdle();

void SVGA3d_Maintain();        // SVGA_REQUEST_RECLAIM
void SVGA3d_FlushSurfaces();   // SVGA_REQUEST_FLUSH_SURFACES: a command needs the memory of others
void SVGA3d_DestroyObjects();  // the thread ends
void SVGA3d_BeforeRendererChange();
void SVGA3d_RendererLost();

// Writes back and drops whatever is cached of guest-backed objects: the guest replaces its tables.
void SVGA3d_InvalidateAll();

// After a change of what the renderer has: surfaces that aren't simple, and contexts. Without any
// the 3D renderer isn't needed, and ends after a while.
void SVGA3d_UpdateIdleTimer();

// Reports the memory of a table of objects: the argument of SVGAObjectTable_Init.
void SVGA3d_SetPages(uint32_t category, uint32_t pages);

// A capability as the guest sees it; 0 beyond the last one.
uint32_t SVGA3d_GetDevCap(uint32_t index);
uint32_t SVGA3d_GetHWVersion();  // 0: none

// ---- Screen targets ----------------------------------------------------------------------------

bool SVGA3d_HasScreenTargetTable();  // the guest has given one
// An entry of it. False when there is none of that number, or it can't be reached.
bool SVGA3d_ReadScreenTarget(uint32_t id, SVGAScreenTarget* entry);
bool SVGA3d_WriteScreenTarget(uint32_t id, const SVGAScreenTarget& entry);
// The guest's surface exists, may be shown, and has that size.
bool SVGA3d_IsScreenTarget(uint32_t surface, uint32_t width, uint32_t height);
// The renderer's surface of it; kSVGA3dNoId while it isn't ready to be shown, and for a surface
// that isn't a screen target of that size.
uint32_t SVGA3d_GetHostSurface(uint32_t surface, uint32_t width, uint32_t height);

// ---- Checkpoints -------------------------------------------------------------------------------

bool SVGA3d_HasGart();  // the guest sees a surface through BAR 1, not the frame buffer

// The 3D items of the adapter's group.
CheckpointResult SVGA3d_Checkpoint(CheckpointState* state);
void SVGA3d_CheckpointPhase(CheckpointMode mode);
uint64_t SVGA3d_GetCheckpointSize();  // bytes of the surfaces that only the host has
