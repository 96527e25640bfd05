#include "mks/x11/xConnection.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <charconv>
#include <cstring>
#include <deque>
#include <memory>
#include <optional>
#include <utility>

#include "lib/crypto/cryptoRandom.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/poll/poll.h"
#include "mks/main/mks.h"
#include "mks/main/mksVmdb.h"
#include "mks/x11/mksXInput.h"
#include "mks/x11/mksXInt.h"
#include "mks/x11/xServer.h"
#include "qev/main/powerCycle.h"

namespace {

constexpr uint32_t kFdsLockRank = 1998;

// ---- Low descriptors ---------------------------------------------------------------------------
//
// Libraries above the X library still wait for a display with select, which can't hold a descriptor
// of 1024 or more. So low numbers are kept from the start of the process, and one is given up just
// before a display is opened, whose socket gets it.

constexpr int kNumReserved = 32;
constexpr int kMinReserved = 10;
constexpr int kFirstHighFd = 1024;

struct ReservedFds {
    MXUserExclLock* const lock = MXUser_CreateExclLock("MKSXConnFdsLock", kFdsLockRank);
    std::deque<Descriptor> fds;  // under it
};
ReservedFds& GetReservedFds() {
    static ReservedFds& reserved = *new ReservedFds;
    return reserved;
}

// Returns how many were added.
int ReserveFds(int count) {
    ReservedFds& reserved = GetReservedFds();
    const ExclLockScope lock(reserved.lock);
    for (int added = 0; added < count; added++) {
        Descriptor fd(open("/dev/null", O_RDONLY | O_CLOEXEC));  // the lowest free number
        if (fd.Get() < 0) {
            Warning("XConnection: failed to reserve fd.\n");
            return added;
        }
        if (fd.Get() >= kFirstHighFd) {
            return added;
        }
        MKS_Log(4, "XConnection: Reserved fd %d for X connection.\n", fd.Get());
        reserved.fds.push_back(std::move(fd));
    }
    return count;
}

void ReserveFdAgain() {
    if (ReserveFds(1) == 0) {
        Log("XConnection: Failed to reserve a low number FD we just released, we still have %zu "
            "low number FD to use\n",
            GetReservedFds().fds.size());
    }
}

bool GiveFdUp() {
    ReservedFds& reserved = GetReservedFds();
    const ExclLockScope lock(reserved.lock);
    if (reserved.fds.empty()) {
        return false;
    }
    reserved.fds.pop_front();
    return true;
}

// ---- Connections -------------------------------------------------------------------------------

// Shared by both references when they are on the same server.
struct Connection {
    explicit Connection(Display* opened)
        : display(opened), watch_(XServer_Watch(MKSXlib_ConnectionNumber(opened))) {}
    ~Connection() {
        MKSXlib_XCloseDisplay(display);
        XServer_Unwatch(watch_);
        ReserveFdAgain();
    }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    Display* const display;
    XErrorEvent lastError{};

  private:
    const XServerWatch watch_;
};

struct Reference {
    std::shared_ptr<Connection> connection;
    int count = 0;

    Display* GetDisplay() const { return connection ? connection->display : nullptr; }
};
Reference mainReference;
Reference renderingReference;
std::shared_ptr<Connection> spare;  // to the main display's server

bool isSocketWatched = false;

// ---- Which server is it? -----------------------------------------------------------------------
//
// Two names may stand for one server. It is the same when a random value, written to its root
// window through one connection, can be read through the other.

constexpr long kPropertyUnits = 1;  // of 32 bits

uint32_t GetRandom() {
    uint32_t random = 0;
    (void)CryptoRandom_GetBytes({reinterpret_cast<uint8_t*>(&random), sizeof random});
    return random;
}

// Why the property hasn't the value. Empty when it has.
std::string CheckProperty(Display* display, Atom property, uint32_t expected) {
    Atom type = 0;
    int format = 0;
    unsigned long numItems = 0;
    unsigned long bytesLeft = 0;
    unsigned char* data = nullptr;
    const int status = MKSXlib_XGetWindowProperty(
        display, MKSXlib_DefaultRootWindow(display), property, 0, kPropertyUnits, kXFalse,
        AnyPropertyType, &type, &format, &numItems, &bytesLeft, &data);
    std::string reason;
    // Items of 32 bits come as longs.
    if (status != kXSuccess) {
        reason = "get root window property failed: status=" + std::to_string(status);
    } else if (type != XA_INTEGER || format != 32 || numItems != 1 || bytesLeft != 0) {
        reason = "received " + std::to_string(numItems) + " items of type " + std::to_string(type) +
                 ", format " + std::to_string(format);
    } else if (long value;
               memcpy(&value, data, sizeof value), static_cast<uint32_t>(value) != expected) {
        reason = "read back property got another value";
    }
    if (data != nullptr) {
        MKSXlib_XFree(data);
    }
    return reason;
}

bool AreOnSameServer(Display* display, Display* other) {
    if (MKSXlib_DefaultRootWindow(display) != MKSXlib_DefaultRootWindow(other)) {
        MKS_Log(3, "XConnection: Root Window Ids are different, comparison failed!\n");
        return false;
    }
    // Other processes compare displays, too.
    static const std::string name = "_ZORVAN_" + std::to_string(GetRandom());
    const Atom property = MKSXlib_XInternAtom(display, name.c_str(), kXFalse);
    if (property != MKSXlib_XInternAtom(other, name.c_str(), kXFalse)) {
        MKS_Log(3, "XConnection: Property Atom Ids are different, comparison failed!\n");
        return false;
    }
    const uint32_t random = GetRandom();
    const long value = static_cast<long>(random);
    const Window root = MKSXlib_DefaultRootWindow(display);
    MKSXlib_XChangeProperty(display, root, property, XA_INTEGER, 32, PropModeReplace,
                            reinterpret_cast<const unsigned char*>(&value), 1);
    MKSXlib_XSync(display, kXFalse);

    std::string reason = CheckProperty(display, property, random);
    if (!reason.empty()) {
        Warning("XConnection: Verification: %s, readback failed!\n", reason.c_str());
    } else if (reason = CheckProperty(other, property, random); !reason.empty()) {
        MKS_Log(3, "XConnection: Verification: %s, comparison failed!\n", reason.c_str());
    }
    MKSXlib_XDeleteProperty(display, root, property);
    MKSXlib_XFlush(display);
    return reason.empty();
}

// ---- Opening -----------------------------------------------------------------------------------

// A server can fall silent between two attempts, or during one.
std::shared_ptr<Connection> OpenOnce(const char* name) {
    if (XServer_Ask(name, XServerOwner::Anybody) == XServerState::Silent) {
        Warning("XConnection: The X server \"%s\" doesn't answer.\n", name != nullptr ? name : "");
        return nullptr;
    }
    const XServerWatch watch = XServer_WatchOpening(name);
    std::shared_ptr<Connection> connection;
    if (!GiveFdUp()) {
        Warning("XConnection: We are running out of reserved Fds for Display connection!\n");
    } else if (Display* const display = MKSXlib_XOpenDisplay(name)) {
        connection = std::make_shared<Connection>(display);
    } else {
        ReserveFdAgain();
    }
    XServer_Unwatch(watch);
    return connection;
}

std::shared_ptr<Connection> Open(const char* name) {
    std::shared_ptr<Connection> connection = OpenOnce(name);
    if (connection) {
        return connection;
    }
    const std::vector<MKSX11Auth> auths = MKSVmdb_X11GetAuth();
    MKS_Log(2, "XConnection: no-auth XOpenDisplay failed. Trying auth info from UI (%zu).\n",
            auths.size());
    for (MKSX11Auth auth : auths) {
        MKS_Log(3, "XConnection: Auth try '%s'/%zu\n", auth.protocol.c_str(), auth.data.size());
        MKSXlib_XSetAuthorization(auth.protocol.data(), static_cast<int>(auth.protocol.size()),
                                  auth.data.data(), static_cast<int>(auth.data.size()));
        connection = OpenOnce(name);
        if (connection) {
            break;
        }
    }
    return connection;
}

// A lost connection isn't shared: the server may be back.
bool CanShare(const Reference& other) {
    return other.connection && !MKSXlib_IsDisplayLost(other.GetDisplay());
}

bool OpenOrShare(Reference* reference, const char* name, const Reference& other) {
    const bool canShare = CanShare(other);
    // Null when the connection has been lost just now.
    const char* const itsName = canShare ? MKSXlib_DisplayString(other.GetDisplay()) : nullptr;
    if (itsName != nullptr && name != nullptr && strcmp(itsName, name) == 0) {
        reference->connection = other.connection;
    } else {
        reference->connection = Open(name);
        if (reference->connection && canShare &&
            AreOnSameServer(reference->GetDisplay(), other.GetDisplay())) {
            reference->connection = other.connection;
        }
    }
    reference->count = reference->connection ? 1 : 0;
    return reference->connection != nullptr;
}

// True when it was the last reference, whose connection is still there.
bool DropReference(Reference* reference) {
    return reference->connection && --reference->count == 0;
}

// ---- The main display's socket -----------------------------------------------------------------

constexpr uint32_t kSocketFlags =
    PollFlagPeriodic | PollFlagRemoveAtPowerOff | PollFlagRead | PollFlagNoVMLock;

// A display that was opened before the machine ran is watched from its next reference on.
void WatchSocket() {
    if (!isSocketWatched && !PowerCycle_HasStopped()) {
        isSocketWatched =
            Poll_Callback(PollMaskMks, kSocketFlags, MKSX_XSocketActivityCB, nullptr, PollDevice,
                          MKSXlib_ConnectionNumber(mainReference.GetDisplay()),
                          nullptr) == PollSuccess;
    }
}

void UnwatchSocket() {
    if (std::exchange(isSocketWatched, false)) {
        Poll_CallbackRemove(PollMaskMks, kSocketFlags, MKSX_XSocketActivityCB, nullptr, PollDevice);
    }
}

}  // namespace

void XConnection_Init() {
    if (ReserveFds(kNumReserved) < kMinReserved) {
        Warning("XConnection: fail to reserve requested %d fds.\n", kMinReserved);
    }
}

void XConnection_Exit() {
    UnwatchSocket();
    spare.reset();
    mainReference = {};
    renderingReference = {};
    XServer_StopWatching();
    ReservedFds& reserved = GetReservedFds();
    const ExclLockScope lock(reserved.lock);
    reserved.fds.clear();
}

bool XConnection_ReferenceDisplay() {
    if (mainReference.connection) {
        mainReference.count++;
        WatchSocket();
        return true;
    }
    const std::string name = mks.config.xDisplayStringOverride ? *mks.config.xDisplayStringOverride
                                                               : MKSVmdb_X11GetDisplay();
    if (!OpenOrShare(&mainReference, name.empty() ? nullptr : name.c_str(), renderingReference)) {
        return false;
    }
    Display* const display = mainReference.GetDisplay();
    MKSXInput_Init(display, MKSXlib_DefaultRootWindow(display));
    WatchSocket();
    return true;
}

void XConnection_UnreferenceDisplay() {
    if (DropReference(&mainReference)) {
        Display* const display = mainReference.GetDisplay();
        MKSXlib_XSync(display, kXFalse);
        UnwatchSocket();
        MKSXInput_Exit(display);
        spare.reset();
        mainReference = {};
    }
}

Display* XConnection_GetDisplay() { return mainReference.GetDisplay(); }

int XConnection_GetSpareSocket() {
    const char* const name = MKSXlib_DisplayString(mainReference.GetDisplay());
    if (spare == nullptr && name != nullptr) {
        spare = Open(name);
    }
    return spare == nullptr ? -1 : MKSXlib_ConnectionNumber(spare->display);
}

bool XConnection_ReferenceRenderingDisplay(const char* name) {
    MKS_Log(2, "XConnection: Attempting to reference Rendering Display: %s\n",
            name == nullptr ? "(null)" : name);
    if (renderingReference.connection) {
        renderingReference.count++;
        return true;
    }
    return OpenOrShare(&renderingReference, name, mainReference);
}

void XConnection_UnreferenceRenderingDisplay() {
    if (DropReference(&renderingReference)) {
        MKS_Log(3, "XConnection: Closing rendering display\n");
        MKSXlib_XSync(renderingReference.GetDisplay(), kXFalse);
        renderingReference = {};
    } else {
        MKS_Log(3, "XConnection: Rendering display has %d references left.\n",
                renderingReference.count);
    }
}

Display* XConnection_GetRenderingDisplay() { return renderingReference.GetDisplay(); }

int XConnection_SyncDisplays(XConnectionEvents queued) {
    int result = 0;
    for (const Reference* reference : {&renderingReference, &mainReference}) {
        result = reference->connection
                     ? MKSXlib_XSync(reference->GetDisplay(), queued == XConnectionEvents::Discard)
                     : 0;
    }
    return result;
}

XErrorEvent* XConnection_GetLastError(Display* display) {
    for (const Reference* reference : {&mainReference, &renderingReference}) {
        if (display != nullptr && reference->GetDisplay() == display) {
            return &reference->connection->lastError;
        }
    }
    return nullptr;
}

// ---- Servers of this host ----------------------------------------------------------------------

namespace {

constexpr int kMaxServers = 10;
constexpr int kScreensPerServer = 4;  // names for those that aren't there do no harm

}  // namespace

std::vector<std::string> XConnection_BuildRenderingDisplayStringList(size_t maxNames) {
    std::vector<std::string> names;
    const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir("/tmp/.X11-unix"), closedir);
    int numServers = 0;
    while (const dirent* entry = directory ? readdir(directory.get()) : nullptr) {
        int number;
        const std::string_view name = entry->d_name;
        const auto parsed = std::from_chars(name.data() + 1, name.data() + name.size(), number);
        if (name[0] != 'X' || parsed.ec != std::errc{}) {
            continue;
        }
        // A server that was killed leaves its socket behind, and anybody may put one there.
        const std::string server = "unix:" + std::to_string(number);
        if (XServer_Ask(server.c_str(), XServerOwner::UserOrRoot) != XServerState::Alive) {
            continue;
        }
        if (numServers++ == kMaxServers) {
            break;
        }
        for (int screen = 0; screen < kScreensPerServer && names.size() < maxNames; screen++) {
            names.push_back(server + "." + std::to_string(screen));
        }
    }
    return names;
}
