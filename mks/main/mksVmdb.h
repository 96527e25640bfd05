// The MKS in the tree database, below "mks/".
#pragma once

#include <cstdint>
#include <string>

struct MKSConsoleInfo;
struct MKSScreenLimits;
struct MKSVNCSettings;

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
