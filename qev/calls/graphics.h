// Calls into the graphics adapter and its VGA (devices/svga, devices/vga), for the layers below.
// All of them may be made for a machine without the adapter.
//
// The adapter draws on a thread of its own, which holds the GL lock except while someone else wants
// it. Calls that say "renders" come from whoever holds that lock, and not the MKS lock: normally
// the adapter's thread itself, running MKS's actions, else the MKS thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

struct SVGA3dCaps;
struct SVGA3dRendererLimits;

// ---- The thread --------------------------------------------------------------------------------

// The thread runs: set after it has registered with guest memory and cleared before it leaves. Any
// thread.
bool SVGA_IsThreadRunning();

// What MKS asks of the thread. Any thread, with any lock held; false, and nothing happens, while
// the thread doesn't run.
bool SVGA_WantGLLock();       // it gives the GL lock up once, at its next look
bool SVGA_RunMKSActions();    // it calls MKS_RunActions
bool SVGA_CheckCompletion();  // fences may have passed

// Asks the thread to leave its work and waits until it has. When the virtual CPUs have stopped;
// main thread.
void SVGAThread_Stop();

// Lets the thread finish what it does in guest memory. With no lock held.
void SVGA_SyncPhysMem();

// ---- Frames ------------------------------------------------------------------------------------

// A frame is composed next: bring the guest's screens up to date. Renders.
void SVGA_PrepareFrame();
void VGA_PrepareFrame();
void PCIPlugin_PrepareFrame();  // the displays of device plug-ins
// Nobody watches: the frame isn't composed. What has changed stays marked until one is.
void SVGA_SkipFrame();
void VGA_SkipFrame();

// The user has typed or pointed, so what the guest draws next should be seen soon. Any thread, with
// any lock held.
void SVGA_NoteInput();

// ---- Renderers ---------------------------------------------------------------------------------

// Around a change of the renderer, which loses all of its surfaces. Both devices save what they
// have only there, and make it anew afterwards. Renders.
void SVGA_BeforeRendererChange();
void VGA_BeforeRendererChange();
void PCIPlugin_BeforeRendererChange();  // also when the adapter's thread ends
void SVGA_RendererChanged();
void VGA_RendererChanged();
// The renderer has failed and starts anew: nothing can be saved. Renders.
void SVGA_LostRenderer();

// False while the adapter is inside a batch of commands, in which the renderer must not change.
bool SVGA_RendererActionsMayRun();

// Whether a renderer has the graphics features that the machine's feature masks promise.
bool SVGA3dCaps_RendererMeetsVM(const SVGA3dRendererLimits& limits);

// ---- Questions ---------------------------------------------------------------------------------
//
// On any thread, from the adapter's power-on on. All sizes are in bytes, and 0 for a machine
// without the adapter.

bool SVGAConfig_3DEnabled();         // may be asked before, too: MKS powers on first
uint64_t SVGAConfig_3DMemorySize();  // 0 without 3D
uint32_t SVGAGFB_GetPrimaryLimit();  // what all screens may take together
uint32_t SVGAGFB_GetVRAMSize();
uint32_t SVGAGFB_GetConfiguredVRAMSize();  // as the machine was powered on

// What the guest is offered in 3D; false: nothing. With any lock held.
bool SVGA3dCaps_GetGuestRecord(SVGA3dCaps* caps);

// The guest's text screen, a character and an attribute for each cell. Empty when the VGA shows no
// text.
struct VGATextScreen {
    uint32_t columns = 0;
    uint32_t rows = 0;
    std::string characters;  // in the guest's code page
    std::vector<uint8_t> attributes;
};
VGATextScreen VGA_TextSnapshot();

// ---- Debuggers ---------------------------------------------------------------------------------

// What the guest itself would read and write in the VGA's window, from `offset` in it on. A read
// leaves the chip as it is. False when `region` (vmcore/memory/physMem.h) isn't the window. Any
// thread.
[[nodiscard]] bool VGA_ReadWindow(uint32_t region, uint64_t offset, std::span<uint8_t> bytes);
[[nodiscard]] bool VGA_WriteWindow(uint32_t region, uint64_t offset,
                                   std::span<const uint8_t> bytes);

// ---- Checkpoints -------------------------------------------------------------------------------

// Around the other groups' synchronisation of a stun: lets the thread begin its own, and waits for
// it. Main thread.
void SVGA_CheckpointSyncRequest();
void SVGA_CheckpointSyncWait();
uint64_t SVGA_GetCheckpointSize();
bool SVGA_NeedsCheckpointV12();  // the adapter offers what older checkpoints can't hold
