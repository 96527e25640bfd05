// When a frame is made: a pass in which all who watch the guest's screens look at what has changed.
//
// Whoever changes a screen asks for a frame. Requests are joined, limited to so many a second, and
// ignored while nobody watches. A frame runs on the adapter's thread while that runs, else on the
// MKS thread. Any thread may call.
#pragma once

#include <cstdint>

enum class MKSFrameWatcher : uint8_t {
    TextScreen = 0,     // looks for a guest that has stopped with a blue screen
    Screenshots = 2,    // while some wait to be taken
    Windows = 3,        // the compositor, while a host window shows a screen
    Recording = 4,      // of what is rendered
    RemoteDisplay = 5,  // while a client waits for updates
    WindowFences = 7,   // while a user interface waits for a fence or an overlay
    ScreenManager = 8,  // the adapter's
};

void MKSFrame_Request();
void MKSFrame_RequestWithDelay();     // for changes that can wait for further ones
void MKSFrame_RequestWithVDPDelay();  // for displays that the guest's driver pushes itself
void MKSFrame_RequestNow();           // also while nobody watches
void MKSFrame_HostFrame();            // the host has shown the last frame: run one that is due

// The first watcher gets a frame at once, in which everything counts as changed.
void MKSFrame_SetWatching(MKSFrameWatcher, bool watching);
bool MKSFrame_IsWatching(MKSFrameWatcher);
bool MKSFrame_IsAnyWatching();  // always true where the checks are switched off

// Runs the frame; an action of the MKS (mks.h), with the GL lock held.
void MKSFrame_Run();
