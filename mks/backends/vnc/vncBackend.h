// Remote consoles: one VNC server (lib/vnc/vnc.h) on one connection, for each client.
//
// A back-end lives from its construction until the connection ends, for whatever reason, or until
// its owner destroys it. It then tells the remote manager (mks/main/mksRemoteMgr.h). A failure
// never destroys it inside the call that found it, but soon afterwards, from the poll loop.
//
// What the guest shows comes from the mirror of its screens (vncSwb.h), which all back-ends share.
//
// Everything here runs on the MKS thread, under the MKS lock.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "lib/crypto/des.h"
#include "lib/vnc/vnc.h"

struct AsyncSocket;
struct VNCBackend;

inline constexpr unsigned VNC_MAX_SESSIONS = 40;
inline constexpr unsigned VNC_MAX_HANDSHAKES = 600;  // beside them: these cost little
inline constexpr unsigned VNC_MAX_BACKENDS = VNC_MAX_SESSIONS + VNC_MAX_HANDSHAKES;

void VNCBackend_Init();

struct VNCBackendParams {
    uint64_t consoleId = 0;
    bool isLocal = false;  // the client runs on this host
    std::optional<DesKeySchedule> key;
    std::string refusal;          // tells the client why it doesn't get in
    int64_t greetingDelayUs = 0;  // that it has to wait for the server's first word
};
// Takes the connected socket, also when it fails: the socket is closed then, and the result null.
VNCBackend* VNCBackendConstruct(AsyncSocket* asock, const VNCBackendParams& params);
VNCStage VNCBackend_GetStage(const VNCBackend* backend);
// Closes the connection.
void VNCBackend_Destroy(VNCBackend* backend);

// The machine restarts, and the MKS with it. The clients stay: they keep the picture that they have
// until the machine shows another one, and what they send meanwhile waits in their sockets. Between
// the two calls only Destroy is called.
void VNCBackend_PauseAll();
void VNCBackend_ContinueAll();

void VNCBackend_SetLEDState(VNCBackend* backend, uint8_t leds);  // bits 0 to 2
void VNCBackend_SetPointerMode(VNCBackend* backend, VNCPointerMode mode);
void VNCBackend_WarpCursor(VNCBackend* backend, int32_t x, int32_t y);
void VNCBackend_SetCutText(VNCBackend* backend, std::string_view text);
