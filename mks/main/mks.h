// Mouse, keyboard and screen of the machine: the part that all modules of the MKS share.
//
//     mksModules.h   the modules of the MKS and the order in which they start and stop
//     mksThread.h    its thread                     mksLocks.h     its locks
//     mksConfig.h    its settings                   mksMemMgr.h    its memory
//     mksFrame.h     when a frame is made           mksMsg.h       messages to the user
//     mksQEV.h       what management clients and the guest's backdoor see
//     mksGuestState.h   the guest's lights, key repetition, and clipboard
//     mks/role/local/mksRoleLocal.h   the way to the machine's devices and the main thread
//
// What the layers below call is in qev/calls/screen.h.
#pragma once

#include <atomic>
#include <cstdint>

#include "mks/main/mksConfig.h"

// The user's wishes about the input grab, which the user interface may change. Under the MKS lock.
struct MKSGrabPrefs {
    bool motionUngrab = false;
    bool motionGrab = false;
    bool grabOnKeyPress = false;
    bool grabOnMouseClick = false;
    bool hideCursorOnUngrab = false;
    bool ungrabIfObscured = false;
    bool allowKeyboardUngrab = false;
    int32_t delayGUIKeyUp = 0;  // ms between the release of a GUI key and the guest's seeing it
    int32_t hostShortcutsEnabled = 0;
};

struct MKSState {
    MKSConfig config;  // constant while the machine runs
    MKSGrabPrefs grabPrefs;
    std::atomic<bool> poweredOn = false;           // all modules are
    std::atomic<bool> hostBackendPresent = false;  // the host has windows to show and grab
    std::atomic<int64_t> inputStartTime = 0;       // since when events are filtered; 0: none are
};
extern MKSState mks;

// ---- Log -------------------------------------------------------------------------------------

// Logs when the level is at most "loglevel.mks" or "loglevel.mksAll".
void MKS_Log(uint32_t level, const char* format, ...) __attribute__((format(printf, 2, 3)));
// The same for an area with a level of its own: MKS_LogArea(mks.config.logLevelFrame, 1, ...).
void MKS_LogArea(int32_t areaLevel, uint32_t level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
// For texts that take some work.
bool MKS_IsLogged(int32_t areaLevel, uint32_t level);

// ---- Actions ---------------------------------------------------------------------------------
//
// Work that must run where rendering happens: on the adapter's thread while that runs, else on the
// MKS thread; with the GL lock held. An action that is posted again before it has run runs once.

enum class MKSAction : uint8_t {
    RendererLost = 1,   // the host has taken the renderer away
    Frame = 2,          // mksFrame.h
    FinishWindows = 3,  // the compositor's windows with work that was put off
    Recording = 4,      // starts or ends as requested
    ResetRenderer = 6,
    Unused = 7,  // nothing happens
};
void MKS_PostAction(MKSAction action);  // any thread, any lock
void MKS_RunActions();                  // with the GL lock held and the MKS lock not

// ---- Time ------------------------------------------------------------------------------------

int64_t MKS_NowUs();  // the monotonic clock, which all times of the MKS are measured with
void MKS_NoteInputTime(int64_t timeUs);

// ---- Others ----------------------------------------------------------------------------------

// From the adapter, under the MKS lock: what the guest's screens may take at most.
struct MKSScreenLimits {
    uint32_t maxWidth;
    uint32_t maxHeight;
    uint32_t numDisplays;
    uint32_t maxBoundingBoxMem;  // bytes, for the box around all screens
};
void MKS_NotifySVGALimits(const MKSScreenLimits& limits);

// Gives the host's input back when the MKS thread or the guest's devices have been stuck for
// "mks.pollTimeout". Called by whoever hands input to devices.
void MKS_CheckHang();
