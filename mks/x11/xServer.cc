#include "mks/x11/xServer.h"

#include <fcntl.h>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "lib/file/file.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/host/localSocket.h"
#include "lib/thread/vthread.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksThread.h"
#include "qev/calls/graphics.h"

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr milliseconds kPatience(5000);

// ---- Asking ------------------------------------------------------------------------------------

struct Address {
    sockaddr_storage storage = {};
    socklen_t length = 0;

    const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&storage); }
    std::string GetBytes() const { return {reinterpret_cast<const char*>(&storage), length}; }
};

// A server is often looked for several times in a row, under several names. One that has been
// silent just now isn't waited for again, but for another process that has taken its place.
class SilentServers {
  public:
    bool Has(const Address& address, pid_t process) {
        const std::lock_guard lock(mutex_);
        const auto found = since_.find({address.GetBytes(), process});
        return found != since_.end() && Clock::now() - found->second < kMemory;
    }
    void Add(const Address& address, pid_t process) {
        const std::lock_guard lock(mutex_);
        since_[{address.GetBytes(), process}] = Clock::now();
    }

  private:
    static constexpr std::chrono::seconds kMemory{10};

    std::mutex mutex_;
    std::map<std::pair<std::string, pid_t>, Clock::time_point> since_;
};
SilentServers& silentServers = *new SilentServers;

bool WaitFor(const Descriptor& fd, short events, Clock::time_point end) {
    pollfd poller = {.fd = fd.Get(), .events = events, .revents = 0};
    int result;
    do {
        const auto left = std::chrono::duration_cast<milliseconds>(end - Clock::now()).count();
        result = poll(&poller, 1, static_cast<int>(std::max<int64_t>(left, 0)));
    } while (result < 0 && errno == EINTR);
    return result > 0;
}

// A client begins with its byte order and the protocol's version, here without authorization. The
// answer's first byte says whether it may stay; any will do.
XServerState Talk(const Descriptor& fd) {
    constexpr std::array<uint8_t, 12> kHello = {'l', 0, 11};
    const Clock::time_point end = Clock::now() + kPatience;
    if (!WaitFor(fd, POLLOUT, end)) {
        return XServerState::Silent;
    }
    if (send(fd.Get(), kHello.data(), kHello.size(), MSG_NOSIGNAL) !=
        static_cast<ssize_t>(kHello.size())) {
        return XServerState::Absent;
    }
    uint8_t answer;
    if (!WaitFor(fd, POLLIN, end)) {
        return XServerState::Silent;
    }
    return recv(fd.Get(), &answer, sizeof answer, 0) > 0 ? XServerState::Alive
                                                         : XServerState::Absent;
}

enum class Memory { Use, Renew };

XServerState Ask(const Address& address, XServerOwner owner, Memory memory = Memory::Use) {
    const Descriptor fd(
        socket(address.storage.ss_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (connect(fd.Get(), address.Get(), address.length) != 0 && errno != EINPROGRESS) {
        return errno == EAGAIN ? XServerState::Silent : XServerState::Absent;  // a full queue
    }
    const ucred peer = LocalSocket_GetPeer(fd.Get());
    if (owner == XServerOwner::UserOrRoot && peer.uid != 0 && peer.uid != getuid() &&
        peer.uid != geteuid()) {
        return XServerState::Foreign;
    }
    if (memory == Memory::Use && silentServers.Has(address, peer.pid)) {
        return XServerState::Silent;
    }
    const XServerState state = Talk(fd);
    if (state == XServerState::Silent) {
        silentServers.Add(address, peer.pid);
    }
    return state;
}

// A local server has a name without a file, which the library tries first, and one with a file.
std::vector<Address> FindLocal(int number) {
    const std::string path = "/tmp/.X11-unix/X" + std::to_string(number);
    std::vector<Address> addresses;
    for (const std::string& name : {std::string(1, '\0') + path, path}) {
        Address& address = addresses.emplace_back();
        auto& local = reinterpret_cast<sockaddr_un&>(address.storage);
        local.sun_family = AF_UNIX;
        memcpy(local.sun_path, name.data(), name.size());
        address.length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + name.size());
    }
    return addresses;
}

std::vector<Address> FindHost(const std::string& host, int number) {
    constexpr int kFirstPort = 6000;
    const addrinfo hints = {.ai_flags = AI_NUMERICSERV,
                            .ai_family = AF_UNSPEC,
                            .ai_socktype = SOCK_STREAM,
                            .ai_protocol = 0,
                            .ai_addrlen = 0,
                            .ai_addr = nullptr,
                            .ai_canonname = nullptr,
                            .ai_next = nullptr};
    addrinfo* found = nullptr;
    std::vector<Address> addresses;
    if (getaddrinfo(host.c_str(), std::to_string(kFirstPort + number).c_str(), &hints, &found) !=
        0) {
        return addresses;
    }
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);
    for (; found != nullptr; found = found->ai_next) {
        Address& address = addresses.emplace_back();
        memcpy(&address.storage, found->ai_addr, found->ai_addrlen);
        address.length = found->ai_addrlen;
    }
    return addresses;
}

// Where the server of a display can be, null for the environment's, in the order of the library.
std::vector<Address> FindServer(const char* name) {
    const char* const given = name != nullptr ? name : getenv("DISPLAY");
    std::string_view text = given == nullptr ? "" : given;
    const size_t colon = text.rfind(':');
    int number = 0;
    if (colon == text.npos || text.starts_with('/') ||
        std::from_chars(text.data() + colon + 1, text.data() + text.size(), number).ec !=
            std::errc()) {
        return {};
    }
    std::string_view host = text.substr(0, colon);
    const size_t slash = host.find('/');  // behind a protocol
    const std::string_view protocol = slash == host.npos ? "" : host.substr(0, slash);
    host.remove_prefix(slash == host.npos ? 0 : slash + 1);
    if (host.starts_with('[') && host.ends_with(']')) {
        host = host.substr(1, host.size() - 2);
    }
    const bool isLocal = host == "unix" || protocol == "unix" || protocol == "local" ||
                         (host.empty() && protocol.empty());
    return isLocal ? FindLocal(number) : FindHost(std::string(host), number);
}

// ---- Watching ----------------------------------------------------------------------------------

constexpr milliseconds kInterval(1000);
constexpr int kMaxStuckLooks = 3;

struct Watched {
    // A duplicate: the library may have closed its own, and the number may have a new meaning.
    std::shared_ptr<Descriptor> fd;
    std::vector<Address> servers;  // without a descriptor: where a library is connecting to
};
using Connections = std::map<XServerWatch, Watched>;

struct Watcher {
    std::mutex mutex;  // of all below; nobody waits for anything under it
    std::condition_variable changed;
    Connections connections;
    XServerWatch last = 0;
    VThreadID thread = 0;  // 0: it doesn't run
    bool isEnding = false;
};
Watcher& watcher = *new Watcher;

bool IsFree(MXUserRecLock* lock) {
    const bool isFree = MXUser_TryAcquireRecLock(lock);
    if (isFree) {
        MXUser_ReleaseRecLock(lock);
    }
    return isFree;
}
bool IsFree(MXUserExclLock* lock) {
    const bool isFree = MXUser_TryAcquireExclLock(lock);
    if (isFree) {
        MXUser_ReleaseExclLock(lock);
    }
    return isFree;
}

// Whoever waits for a server has the first or the second lock, or the GL lock. The adapter's thread
// has that one for life; what counts then is that somebody waits for it.
bool IsStuck() {
    return !IsFree(mksLocks.mksXlibLock) || !IsFree(mksLocks.mksLock) ||
           !IsFree(SVGA_IsThreadRunning() ? mksLocks.glShadowLock : mksLocks.glLock);
}

// How often in a row a server may be silent. Another client may have it to itself: a window manager
// does so while a menu is open or a window is moved. Such a server accepts connections, and answers
// later. Of one on another host, or behind ssh, nobody can tell.
int GetMaxSilences(const Address& address) {
    constexpr int kFrozen = 1;
    constexpr int kUnknown = 3;
    constexpr int kGrabbed = 8;
    if (address.storage.ss_family != AF_UNIX) {
        return kUnknown;
    }
    const auto& local = reinterpret_cast<const sockaddr_un&>(address.storage);
    const size_t length = address.length - offsetof(sockaddr_un, sun_path);
    const std::string name = local.sun_path[0] == '\0'
                                 ? "@" + std::string(&local.sun_path[1], length - 1)
                                 : std::string(local.sun_path, strnlen(local.sun_path, length));
    // A row ends with the inode and the name. Until it is accepted, a connection has no inode.
    std::ifstream sockets("/proc/net/unix");
    for (std::string row; std::getline(sockets, row);) {
        if (row.ends_with(" 0 " + name)) {
            return kFrozen;
        }
    }
    return kGrabbed;
}

// The other end's address, as FindServer gives it; empty without one.
Address GetPeer(int fd) {
    Address address;
    address.length = sizeof address.storage;
    if (getpeername(fd, reinterpret_cast<sockaddr*>(&address.storage), &address.length) != 0) {
        address.length = 0;
    }
    const auto& local = reinterpret_cast<const sockaddr_un&>(address.storage);
    if (address.length != 0 && local.sun_family == AF_UNIX && local.sun_path[0] != '\0') {
        address.length =
            static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + strlen(local.sun_path));
    }
    return address;
}

// This process's connections to any of the servers. While a library opens one, nobody else knows
// its descriptor.
std::vector<std::shared_ptr<Descriptor>> FindConnections(const std::vector<Address>& servers) {
    std::vector<std::shared_ptr<Descriptor>> found;
    const auto names = File_ListDirectory("/proc/self/fd");
    for (size_t i = 0; names && i < names->size(); i++) {
        const int fd = atoi((*names)[i].c_str());
        const Address peer = GetPeer(fd);
        // Never duplicate a file here: with any descriptor of it that is closed, its locks go.
        if (peer.length != 0 &&
            std::ranges::find(servers, peer.GetBytes(), &Address::GetBytes) != servers.end()) {
            found.push_back(std::make_shared<Descriptor>(fcntl(fd, F_DUPFD_CLOEXEC, 0)));
        }
    }
    return found;
}

// `silences`: how often in a row servers have been silent before. Returns whether one is now.
bool HangUpOnSilent(const Connections& connections, int silences) {
    std::vector<std::shared_ptr<Descriptor>> fds;
    for (const auto& [watch, watched] : connections) {
        if (watched.fd != nullptr) {
            fds.push_back(watched.fd);
        } else {
            std::ranges::move(FindConnections(watched.servers), std::back_inserter(fds));
        }
    }
    bool isAnySilent = false;
    std::set<std::string> asked;
    for (const std::shared_ptr<Descriptor>& fd : fds) {
        const Address address = GetPeer(fd->Get());
        if (address.length == 0) {
            continue;
        }
        const bool isFirst = asked.insert(address.GetBytes()).second;
        if (Ask(address, XServerOwner::Anybody, isFirst ? Memory::Renew : Memory::Use) !=
            XServerState::Silent) {
            continue;
        }
        isAnySilent = true;
        if (silences + 1 >= GetMaxSilences(address) || MKSThread_IsStopping()) {
            if (isFirst) {
                Warning(
                    "XConnection: The X server doesn't answer any more. Going on without it.\n");
            }
            shutdown(fd->Get(), SHUT_RDWR);
        }
    }
    return isAnySilent;
}

void Watch(void*) {
    int stuckLooks = 0;
    int silences = 0;
    std::unique_lock lock(watcher.mutex);
    while (!watcher.isEnding) {
        if (watcher.connections.empty()) {
            stuckLooks = silences = 0;
            watcher.changed.wait(lock);
            continue;
        }
        watcher.changed.wait_for(lock, kInterval);
        // Without a connection, the locks may have gone.
        if (watcher.connections.empty() || !IsStuck()) {
            stuckLooks = silences = 0;
        } else if (++stuckLooks >= kMaxStuckLooks) {
            const Connections connections = watcher.connections;
            lock.unlock();
            silences = HangUpOnSilent(connections, silences) ? silences + 1 : 0;
            stuckLooks = 0;
            lock.lock();
        }
    }
}

XServerWatch Add(Watched connection) {
    const std::lock_guard lock(watcher.mutex);
    if (watcher.thread == 0 && !VThread_CreateThread(Watch, nullptr, "xWatch", &watcher.thread)) {
        return 0;
    }
    watcher.connections[++watcher.last] = std::move(connection);
    watcher.changed.notify_one();
    return watcher.last;
}

}  // namespace

XServerState XServer_Ask(const char* name, XServerOwner owner) {
    for (const Address& address : FindServer(name)) {
        if (const XServerState state = Ask(address, owner); state != XServerState::Absent) {
            return state;
        }
    }
    return XServerState::Absent;
}

XServerWatch XServer_Watch(int fd) {
    return Add({.fd = std::make_shared<Descriptor>(fcntl(fd, F_DUPFD_CLOEXEC, 0)), .servers = {}});
}

XServerWatch XServer_WatchOpening(const char* name) {
    return Add({.fd = nullptr, .servers = FindServer(name)});
}

void XServer_Unwatch(XServerWatch watch) {
    const std::lock_guard lock(watcher.mutex);
    watcher.connections.erase(watch);
}

void XServer_StopWatching() {
    VThreadID thread;
    {
        const std::lock_guard lock(watcher.mutex);
        thread = std::exchange(watcher.thread, 0);
        watcher.isEnding = true;
        watcher.changed.notify_one();
    }
    if (thread != 0) {
        VThread_DestroyThread(thread);
    }
    watcher.isEnding = false;
}
