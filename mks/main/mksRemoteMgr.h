// Remote display: who sees the machine's screens through VNC, and how they get in.
//
// Clients come through two doors. One is the machine's own port (mksSocketListener.h), which
// listens while "RemoteDisplay.vnc.enabled" is set. The other is the host's authentication daemon,
// which hands connections over that it has accepted (mksAuthdListener.h). Behind both, each client
// is a console here, with a back-end that speaks VNC (mks/backends/vnc/vncBackend.h).
//
// Threads: the MKS thread under the MKS lock, unless said otherwise.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/crypto/des.h"
#include "lib/vnc/vncKeymap.h"

struct AsyncSocket;
struct AsyncSocketPollParams;

// ---- Settings --------------------------------------------------------------------------------

// The keys "RemoteDisplay.vnc.*". WebSockets and the quarnSocket are published with the rest, but
// nothing listens for them.
struct MKSVNCSettings {
    bool enabled = false;
    int32_t port = 5900;
    std::string ip;  // with neither an address nor a key it listens on the loopback interface
    int32_t webSocketPort = 0;
    std::string webSocketIp;
    bool useSSL = false;
    int32_t quarnSocketPort = 0;
    std::string quarnSocketIp;
    std::optional<DesKeySchedule> key;  // of the password; without one see MKSRemoteMgr_AddConsole
    bool isKeyBad = false;  // a key is set that is none: then the server doesn't listen at all
    std::string keymapPath;

    bool operator==(const MKSVNCSettings& other) const;
};

// Reads the settings again and starts, restarts or stops the server as they ask for.
void MKSRemoteMgr_LoadConfig();
// MKSRemoteMgr_StartIfEnabled (qev/calls/screen.h) starts it after a migration, and tries again for
// a minute while the source still has the port.

// ---- Consoles --------------------------------------------------------------------------------

enum class MKSConsoleSource : int32_t {
    Port = 1,
    Daemon = 2,
};

inline constexpr uint64_t MKS_NO_CONSOLE = UINT64_MAX;

struct MKSConsoleInfo {
    std::string userName;
    std::string address;
    std::string vmdbPath;         // of the element that stands for it
    std::string label;            // its id in decimal
    int64_t connectTimeUs = 0;    // host uptime
    int64_t lastInputTimeUs = 0;  // 0: none yet
    MKSConsoleSource source = MKSConsoleSource::Port;
};
struct MKSConsoleListing {
    std::vector<MKSConsoleInfo> consoles;
    uint32_t added = 0;  // since power-on
    uint32_t removed = 0;
};

// Takes the socket of a client that has come in. Closes it when there is no room for another one:
// all places are taken by clients that have got past the handshake. Those that haven't don't count,
// so that nobody without the password can keep others out.
//
// Without a password a client on this host gets in when it is run by the machine's own user or by
// root. Another user's is told why it doesn't.
struct MKSNewConsole {
    std::string userName;
    std::string address;
    MKSConsoleSource source = MKSConsoleSource::Port;
    bool isLocal = false;  // the client runs on this host
};
void MKSRemoteMgr_AddConsole(AsyncSocket* asock, const MKSNewConsole& console);
// How the doors make their sockets, whose lock is the MKS lock: it is held in their callbacks.
AsyncSocketPollParams MKSRemoteMgr_GetPollParams();

// False, with a line in the log, when there is no such console.
bool MKSRemoteMgr_CloseConnection(uint64_t consoleId);
// The same a little later, from the poll loop.
void MKSRemoteMgr_RequestClose(uint64_t consoleId);
// MKS_NO_CONSOLE when no live console has the label.
uint64_t MKSRemoteMgr_FindConsoleByLabel(std::string_view label);
std::vector<uint64_t> MKSRemoteMgr_ListConnectionIds();

// All consoles, for those who publish them. One that has come and gone since the last call is
// listed once. Any thread; the MKS lock isn't needed.
MKSConsoleListing MKSRemoteMgr_ListConsoles();

// By the back-ends: the client has left; it has answered with a password; it is past the handshake;
// it has pressed a key or moved its mouse (any thread).
void MKSRemoteMgr_ConsoleClosed(uint64_t consoleId);
void MKSRemoteMgr_PasswordTried(uint64_t consoleId, bool isRight);
bool MKSRemoteMgr_AdmitConsole(uint64_t consoleId);  // whether there is still a place for it
void MKSRemoteMgr_NoteInput(uint64_t consoleId);

std::string MKSRemoteMgr_GetDisplayName();
std::shared_ptr<const VNCKeymap> MKSRemoteMgr_GetKeymap();

// ---- What the clients are told of the guest --------------------------------------------------

// The rate at which a guest's keyboard repeats keys isn't among these: VNC clients repeat keys
// themselves.

// Whether the guest has a device that takes positions; else it gets movements. Also for later
// clients.
void MKSRemoteMgr_SetPointerMode(bool isAbsoluteAvailable);
void MKSRemoteMgr_SetLEDs(uint8_t leds);  // bits 0 to 2: scroll, number and caps lock
void MKSRemoteMgr_SetPointerPosition(int32_t x, int32_t y);
void MKSRemoteMgr_SendClipboard(std::string_view text);  // of the guest, in UTF-8

// Once a second.
void MKSRemoteMgr_Tick();
