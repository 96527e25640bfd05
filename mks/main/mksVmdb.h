// The MKS in the tree database, below "mks/".
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "lib/region/rect.h"
#include "mks/input/mksGrab.h"

struct MKSConsoleInfo;
struct MKSScreenLimits;
struct MKSVNCSettings;

void MKSVmdb_UpdateGrabState(MKSGrabState state);  // "grabState"
// What is dragged out of the guest: the host's desktop may take it over, and it has left.
void MKSVmdb_SetAttemptDnDUngrab(miPoint guestPoint);
void MKSVmdb_OnGHDnDUngrab();
void MKSVmdb_UpdateLEDs(uint32_t leds);  // "keyboardLEDState"; MKSLEDs
void MKSVmdb_NotifySVGALimits(const MKSScreenLimits& limits);

// The remote consoles: "qev/connections/#", beside "mks/". Adding one returns the path of its
// element; empty on failure.
std::string MKSVmdb_AddConnection(const MKSConsoleInfo& console);
void MKSVmdb_RemoveConnection(const std::string& path);
void MKSVmdb_UpdateConnectionLastInputTime(const std::string& path, int64_t timeUs);
// The VNC server: "remote/listeningForConnections" and "mks/vnc/". `error` is an AsyncSocketError.
void MKSVmdb_SetListeningForConnections(bool isListening);
void MKSVmdb_NotifyVNCConfig(bool isActive, const MKSVNCSettings& settings, int error);

// The host's X server, as the user interface has stored it: "mks/x11/display", empty for none, and
// what the server asks for at "mks/x11/auth/#".
struct MKSX11Auth {
    std::string protocol;
    std::string data;
};
std::string MKSVmdb_X11GetDisplay();
std::vector<MKSX11Auth> MKSVmdb_X11GetAuth();
