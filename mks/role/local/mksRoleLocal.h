// The way from the MKS to the machine that it belongs to: input to its keyboards and mice, frames
// from its adapter, and requests and notices to the main thread.
//
// What goes to the main thread is queued and dropped while the machine is stopped; a request's
// callback is then not called. Any thread may call, with the MKS lock held, unless said otherwise.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "qev/calls/tools.h"

struct MKSInputEvent;
struct SVGA3dCaps;

using MKSDisplayRect = GuestDisplayRect;

// ---- Input: MKS thread, under "mksInputLock" -------------------------------------------------

void MKSRole_SendKeyboardEvent(const MKSInputEvent& event);
void MKSRole_SendPointerEvent(MKSInputEvent& event);

bool MKSRole_KeyboardCanAccept();
uint32_t MKSRole_CountUnreadKeys();  // in bytes, of the PS/2 keyboard
bool MKSRole_GuestHasAbsPointer();
bool MKSRole_GuestHasTablet();
bool MKSRole_PointerIsAbsolute();
// The modifiers whose press may be held back, a bit each: left Ctrl, Shift, Alt, GUI, then right.
uint8_t MKSRole_DelayableModifiers();
int32_t MKSRole_DnDMouseDelayTimeout();
int32_t MKSRole_CapsLockDebounceUS();

// ---- The adapter -----------------------------------------------------------------------------

bool MKSRole_SVGA3DEnabled();
uint64_t MKSRole_SVGA3DMemorySize();  // bytes; 0 without 3D
uint32_t MKSRole_SVGAScreenLimit();   // bytes of all screens; 0 without an adapter
// The renderer may be changed now; ask again 100 microseconds later.
bool MKSRole_RendererActionsMayRun();
bool MKSRole_GetSVGACaps(SVGA3dCaps* caps);  // what the guest is offered in 3D; false: nothing

// With the GL lock held and the MKS lock not.
void MKSRole_PrepareFrame();  // brings the guest's screens up to date
void MKSRole_SkipFrame();     // nobody watches

// Around a change of the renderer, with the GL lock held.
void MKSRole_BeforeRendererChange();
void MKSRole_RendererChanged();
void MKSRole_LostRenderer();

// Has the adapter's thread run the actions of the MKS; false when there is none.
bool MKSRole_KickSVGAForActions();
bool MKSRole_KickSVGA15();  // the same for finished commands and fences

// ---- The main thread ---------------------------------------------------------------------------

// Runs the work there, with the VM lock held. False, and it is dropped, while the machine is
// stopped.
bool MKSRole_RunOnMainThread(std::function<void()> work);

// Notices.

void MKSRole_NoteGrabStarted();
void MKSRole_NoteScreenSize();  // of all screens of the guest together
void MKSRole_NotifyFocus(bool gained);
void MKSRole_NotifyGrab();
void MKSRole_NotifyUngrab();
void MKSRole_ReportBSOD();
void MKSRole_RefreshDeviceLEDs();
void MKSRole_PublishConnections();
void MKSRole_GHIRequest(uint32_t channel, uint32_t value, std::string_view name,
                        std::span<const uint8_t> data);

// ---- Requests to the guest's tools -----------------------------------------------------------

// Called on the main thread; never when the machine is stopped first.
using MKSRoleDone = std::function<void(bool ok)>;
// False when the request wasn't queued.
bool MKSRole_SetDisplayTopology(std::span<const MKSDisplayRect> displays, MKSRoleDone done);
bool MKSRole_SetGuestResolution(int32_t width, int32_t height, MKSRoleDone done);
// Main thread.
void MKSRole_SetDisplayTopologyModes(int32_t monitor, int32_t mode,
                                     std::span<const MKSDisplayRect> displays, MKSRoleDone done);

// ---- Messages for the user interface, sent from the MKS thread -------------------------------

void MKSRole_SendControlMsg(uint32_t channel, uint32_t value, uint32_t value2,
                            std::span<const uint8_t> data);
void MKSRole_SendControlData(uint32_t type, std::span<const uint8_t> data);
