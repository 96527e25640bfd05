/*
 * Carries bytes between one peer and the owner's callbacks over a Unix domain socket in a private
 * directory. Open checks the directories, removes stale sockets and listens, and OnAccepted takes
 * one connection at a time. Arriving bytes gather in control.received, and Deliver, run later
 * through MKSThread_RunLater, hands them on with the GL lock held as well. Failures only set
 * hasFailed at first, and OnFailed disconnects later. Pause keeps the listener and a working
 * connection over a restart, and Continue then schedules the bytes that still wait.
 */
#include "mks/main/mksControlSocket.h"

#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <memory>
#include <utility>
#include <vector>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/host/id.h"
#include "lib/misc/host/localSocket.h"
#include "lib/misc/posix.h"
#include "lib/misc/random.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/main/mksThread.h"

namespace {

constexpr mode_t kPrivate = 0700;
// That is 16,777,216 bytes: with 16,777,000 unsent, 216 more still fit, and 217 end the
// connection.
constexpr size_t kMaxUnsent = 16 << 20;  // for a peer that doesn't read

// Under the MKS lock.
struct ControlSocket {
    MKSControlSocketCallbacks callbacks;
    std::string path;
    AsyncSocket* listener = nullptr;
    AsyncSocket* connection = nullptr;
    std::array<uint8_t, 4096> buffer;
    std::vector<uint8_t> received;  // that the callback hasn't got
    bool isDeliveryScheduled = false;
    bool hasFailed = false;  // the connection ends soon
    size_t numUnsent = 0;    // bytes that the socket still has
};
ControlSocket control;

struct Identity {
    std::string name;
    std::array<uint8_t, MKS_CONTROL_SECRET_SIZE> secret;

    Identity() {
        uint32_t number;
        if (!Random_Crypto(sizeof number, &number) || !Random_Crypto(secret.size(), &secret)) {
            Panic("MKSControlMgr: MKSControlMgr_Init: Random_Crypto failed.\n");
        }
        // Process 1234 and the number 0xbeef give "mksctrl-0000001234-000-0000beef".
        name = Str_AsprintfOrPanic("mksctrl-%010d-000-%08x", getpid(), number);
    }
};
const Identity& GetIdentity() {
    // Drawn at the first call and kept as long as the process, so the name and the secret stay the
    // same when the machine restarts.
    static const Identity identity;
    return identity;
}

// ---- The socket's file -------------------------------------------------------------------------

constexpr char kParent[] = "/tmp";

// In the above.
std::string GetUserDirectoryName() {
    const uid_t uid = Id_GetHostUser(geteuid());
    const passwd* const user = Posix_Getpwuid(uid);
    return "zorvan-" +
           (user != nullptr ? std::string(user->pw_name) : "uid-" + std::to_string(uid));
}

// Whoever owns a directory can exchange what is in it.
bool CheckDirectory(const std::string& path) {
    if (!File_CreateDirectoryHierarchy(path, kPrivate)) {
        Warning("MKSControlSocket: Unable to Create folder %s.\n", path.c_str());
        return false;
    }
    struct stat status;
    // Lstat doesn't follow links, so a symbolic link in the directory's place fails S_ISDIR below.
    if (Posix_Lstat(path, &status) != 0) {
        Warning("MKSControlSocket: Unable to retrieve the attributes of file %s.\n", path.c_str());
        return false;
    }
    if (!S_ISDIR(status.st_mode) || status.st_uid != getuid()) {
        Warning("MKSControlSocket: %s has the wrong owner.\n", path.c_str());
        return false;
    }
    // A directory may inherit the set-group-ID bit from its parent, so that bit is left out: 02700
    // passes as 0700, while 0750 is refused.
    if ((status.st_mode & 07777 & ~S_ISGID) != kPrivate) {
        Warning("MKSControlSocket: %s has incorrect permissions.\n", path.c_str());
        return false;
    }
    return true;
}

// ---- One connection ----------------------------------------------------------------------------

void Disconnect() {
    if (control.connection != nullptr) {
        // The exchange empties control.connection before the close, so OnError ignores what the
        // socket may report during it.
        AsyncSocket_Close(std::exchange(control.connection, nullptr));
        control.received.clear();
        control.hasFailed = false;
        control.callbacks.disconnected();
    }
}

void OnFailed(void*) {
    const MKSLockScope lock;
    // Pause or Close may have ended the connection since this was scheduled, and hasFailed is
    // false then.
    if (control.hasFailed) {
        Disconnect();
    }
}

// Later, since a socket also reports errors inside the calls that use it.
void DisconnectSoon() {
    // However many errors a connection reports, OnFailed is scheduled once.
    if (!std::exchange(control.hasFailed, true)) {
        MKSThread_RunLater(OnFailed, nullptr);
    }
}

void OnError(AsyncSocketError error, AsyncSocket* asock, void*) {
    if (asock != control.connection) {
        return;
    }
    if (error == ASOCKERR_REMOTE_DISCONNECT) {
        Log("MKSControlSocket:  MKSControl Remote Disconnect: socket closed.\n");
    } else {
        Log("MKSControlSocket:  MKSControl Socket error: (%d) %s. \n", error,
            AsyncSocket_Err2String(error));
    }
    DisconnectSoon();
}

// The GL lock comes before the MKS lock, which the socket's callbacks hold.
void Deliver(void*) {
    const MKSGLLockScope gl;
    const MKSLockScope lock;
    // Cleared first, so that bytes arriving after this schedule a delivery of their own.
    control.isDeliveryScheduled = false;
    const std::vector<uint8_t> received = std::exchange(control.received, {});
    if (control.connection != nullptr && !control.hasFailed && !received.empty() &&
        !control.callbacks.received(received)) {
        DisconnectSoon();
    }
}

void ScheduleDelivery() {
    if (!control.isDeliveryScheduled) {
        // If scheduling fails, the flag stays false and the bytes stay in received, so the next
        // arrival tries again.
        control.isDeliveryScheduled = MKSThread_RunLater(Deliver, nullptr);
    }
}

void OnReceived(void* data, int length, AsyncSocket*, void*) {
    const auto* const bytes = static_cast<const uint8_t*>(data);
    // Arrivals add up until Deliver runs: 100 bytes and then 50 reach the callback as 150 in one
    // call.
    control.received.insert(control.received.end(), bytes, bytes + length);
    ScheduleDelivery();
}

void OnAccepted(AsyncSocket* asock, void*) {
    // While one peer is connected, another is turned away at once.
    if (control.connection != nullptr) {
        AsyncSocket_Close(asock);
        return;
    }
    // Set before the error handler, since OnError ignores a socket that isn't control.connection.
    control.connection = asock;
    AsyncSocket_SetErrorFn(asock, OnError, nullptr);
    control.callbacks.connected();
    if (AsyncSocket_RecvPartial(asock, control.buffer.data(), control.buffer.size(), OnReceived,
                                nullptr) != ASOCKERR_SUCCESS) {
        DisconnectSoon();
    }
}

}  // namespace

std::string MKSControlSocket_GetName() { return GetIdentity().name; }

std::span<const uint8_t, MKS_CONTROL_SECRET_SIZE> MKSControlSocket_GetSecret() {
    return GetIdentity().secret;
}

bool MKSControlSocket_Open(const MKSControlSocketCallbacks& callbacks) {
    control = {};
    control.callbacks = callbacks;
    // Anybody may make a directory of that name; then there is another one.
    const std::string name = GetUserDirectoryName();
    std::string directory = std::string(kParent) + "/" + name;
    if (!CheckDirectory(directory)) {
        directory = File_GetSafeDirectory(kParent, name).value_or("");
    }
    const std::string inner = directory + "/mksctrl";
    // An empty directory means that neither place could be had. It is tested first, so that
    // CheckDirectory doesn't create "/mksctrl" at the root.
    if (directory.empty() || !CheckDirectory(inner)) {
        return false;
    }
    // Machines that were killed have left theirs.
    for (const std::string& name : File_ListDirectory(inner).value_or(std::vector<std::string>())) {
        LocalSocket_RemoveStale(inner + "/" + name);
    }
    control.path = inner + "/" + GetIdentity().name;
    // Binding to a path that exists fails, and this process uses the same name each time it opens
    // the socket.
    Posix_Unlink(control.path);
    const AsyncSocketPollParams poll = MKSRemoteMgr_GetPollParams();
    AsyncSocketError error;
    control.listener =
        AsyncSocket_ListenUnixDomain(control.path, OnAccepted, nullptr, &poll, &error);
    if (control.listener == nullptr) {
        Warning("MKSControlSocket: Unable to listen on %s: %s\n", control.path.c_str(),
                AsyncSocket_Err2String(error));
        return false;
    }
    AsyncSocket_SetErrorFn(
        control.listener, [](AsyncSocketError, AsyncSocket*, void*) {}, nullptr);
    return true;
}

void MKSControlSocket_Close() {
    Disconnect();
    if (control.listener != nullptr) {
        AsyncSocket_Close(std::exchange(control.listener, nullptr));
        Posix_Unlink(control.path);
    }
}

void MKSControlSocket_Pause() {
    if (control.hasFailed) {
        Disconnect();
    }
    // A Deliver scheduled before the pause isn't counted on. If the flag stayed set,
    // ScheduleDelivery would do nothing in Continue, and waiting bytes could stay undelivered.
    control.isDeliveryScheduled = false;
}

bool MKSControlSocket_Continue() {
    if (!control.received.empty()) {
        ScheduleDelivery();
    }
    return control.listener != nullptr;
}

void MKSControlSocket_Write(std::span<const uint8_t> bytes) {
    if (control.connection == nullptr || control.hasFailed) {
        return;
    }
    if (control.numUnsent + bytes.size() > kMaxUnsent) {
        DisconnectSoon();
        return;
    }
    // The socket may still need the bytes after this function has returned, so it gets a copy,
    // which onSent frees.
    auto copy = std::make_unique<std::vector<uint8_t>>(bytes.begin(), bytes.end());
    const auto onSent = [](const void*, int, AsyncSocket*, void* data) {
        const std::unique_ptr<std::vector<uint8_t>> sent(static_cast<std::vector<uint8_t>*>(data));
        control.numUnsent -= sent->size();
    };
    // Counted before the send, so that the sum is right even if onSent runs inside it; a failed
    // send takes it back.
    control.numUnsent += bytes.size();
    if (AsyncSocket_Send(control.connection, copy->data(), static_cast<int>(copy->size()), onSent,
                         copy.get()) == ASOCKERR_SUCCESS) {
        copy.release();
    } else {
        control.numUnsent -= bytes.size();
    }
}
