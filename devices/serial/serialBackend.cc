#include "devices/serial/serialBackend.h"

#include <fcntl.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string_view>
#include <utility>

#include "devices/legacy/sio.h"
#include "devices/serial/rawTerminal.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/fdUtil.h"
#include "lib/misc/host/localSocket.h"
#include "lib/misc/host/tcpPeer.h"
#include "lib/misc/host/webRequest.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/migrate.h"
#include "qev/main/config/configFile.h"

namespace {

constexpr size_t kCongestion = 4096;
constexpr size_t kMostWaiting = kCongestion + 64;  // a driver fills the FIFO without looking again
constexpr int64_t kTimerUs = 1'000'000;
constexpr PollClassMask kPollClasses = PollMaskMain | PollMaskGuest;
constexpr int kOpenFlags = O_NONBLOCK | O_NOCTTY | O_CLOEXEC;
constexpr int kSocketFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;
constexpr mode_t kPrivate = 0600;  // the port may be a console

bool IsTransient(int error) { return error == EAGAIN || error == EINTR; }

Descriptor NewSocket() { return Descriptor(socket(AF_UNIX, SOCK_STREAM | kSocketFlags, 0)); }

// Typed characters go at once, and a host that has vanished doesn't keep the port for ever.
void PrepareTCP(const Descriptor& fd) {
    constexpr struct {
        int level, name, value;
    } kOptions[] = {
        {IPPROTO_TCP, TCP_NODELAY, 1},
        {SOL_SOCKET, SO_KEEPALIVE, 1},
        {IPPROTO_TCP, TCP_KEEPIDLE, 60},
        {IPPROTO_TCP, TCP_KEEPINTVL, 10},
        {IPPROTO_TCP, TCP_KEEPCNT, 6},
        {IPPROTO_TCP, TCP_USER_TIMEOUT, 120'000},  // ms, for output that isn't confirmed
    };
    for (const auto& option : kOptions) {
        setsockopt(fd.Get(), option.level, option.name, &option.value, sizeof option.value);
    }
}

using AddressList = std::unique_ptr<addrinfo, decltype(&freeaddrinfo)>;

// Null when there is none.
AddressList LookUp(const std::string& host, const std::string& port) {
    const addrinfo hints = {.ai_flags = AI_NUMERICSERV, .ai_socktype = SOCK_STREAM};
    addrinfo* list = nullptr;
    if (getaddrinfo(host.c_str(), port.c_str(), &hints, &list) != 0) {
        list = nullptr;
    }
    return {list, freeaddrinfo};
}

}  // namespace

// ---- Opening and closing -----------------------------------------------------------------------

SerialBackend::SerialBackend(std::string portName, MXUserRecLock* lock, NotifyFn notify, void* data)
    : name_(std::move(portName)),
      lock_(lock),
      notify_(notify),
      data_(data),
      readWatch_{OnReadable, PollFlagRead},
      writeWatch_{OnWritable, PollFlagWrite},
      listenWatch_{OnConnection, PollFlagRead},
      departureWatch_{OnDeparture, PollFlagRead} {}

std::unique_ptr<SerialBackend> SerialBackend::TakeKept(const std::string& portName,
                                                       const std::string& settings) {
    auto own = Restart_Take<SerialBackend>(portName);
    if (own != nullptr && own->settings_ == settings) {
        return own;
    }
    own.reset();  // before a new one is opened, which may need the same port or terminal
    for (unsigned number = 0; number < kSIOSerialPorts; number++) {
        const std::string name = "serial" + std::to_string(number);
        auto other = Restart_Take<SerialBackend>(name);
        if (other != nullptr && other->settings_ == settings) {
            return other;
        }
        if (other != nullptr) {
            Restart_Keep(name, std::move(other));
        }
    }
    return nullptr;
}

std::unique_ptr<SerialBackend> SerialBackend::Open(const std::string& portName, MXUserRecLock* lock,
                                                   NotifyFn notify, void* data) {
    const char* const name = portName.c_str();
    const std::string typeName = ConfigDB_GetString("device", "%s.fileType", name).value_or("");
    const CfgEnumEntry* const type = CfgEnum_FindByName(typeName.c_str(), kSerialBackingTypes);
    if (type == nullptr || type->value == SERIAL_BACKING_THINPRINT) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.serial.badFileType)Serial port %s: the file type \"%s\" is not "
            "supported.\n",
            name, typeName.c_str());
        return nullptr;
    }
    const bool isNetwork = type->value == SERIAL_BACKING_NETWORK;
    const std::string path = (isNetwork ? ConfigDB_GetString(nullptr, "%s.fileName", name)
                                        : ConfigDB_GetPathName(nullptr, "%s.fileName", name))
                                 .value_or("");
    if (path.empty()) {
        Msg_AppendFormatted("@&!*@*@(msg.serial.noFileName)Serial port %s has no file name.\n",
                            name);
        return nullptr;
    }
    // The guest would write its own settings.
    if (!isNetwork && File_IsSameFile(path, ConfigDB_GetConfigFilePath().value_or(""))) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.serial.isConfigFile)Serial port %s: \"%s\" is the virtual machine's "
            "configuration file.\n",
            name, path.c_str());
        return nullptr;
    }
    if (isNetwork && !ConfigDB_GetString("", "%s.vspc", name).value_or("").empty()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.serial.noProxy)Serial port %s: there is no support for proxies "
            "(\"%s.vspc\").\n",
            name, name);
        return nullptr;
    }
    CfgView* const view = ConfigDB_GetCfgView();
    const bool isClient = isNetwork ? CfgView_GetEnum(view, portName + ".network.endPoint",
                                                      kSerialNetEndPoints) == SERIAL_NET_CLIENT
                                    : CfgView_GetEnum(view, portName + ".pipe.endPoint",
                                                      kSerialPipeEndPoints) == SERIAL_PIPE_CLIENT;
    const std::string settings = typeName + (isClient ? " client " : " server ") + path;
    std::unique_ptr<SerialBackend> backend = TakeKept(portName, settings);
    if (backend != nullptr) {
        backend->name_ = portName;
        backend->lock_ = lock;
        backend->notify_ = notify;
        backend->data_ = data;
        backend->UpdateWatches();
        return backend;
    }
    backend.reset(new SerialBackend(portName, lock, notify, data));
    backend->settings_ = settings;
    const bool opened = type->value == SERIAL_BACKING_FILE   ? backend->OpenFile(path)
                        : isNetwork                          ? backend->OpenNetwork(path, isClient)
                        : type->value == SERIAL_BACKING_PIPE ? backend->OpenSocket(path, isClient)
                                                             : backend->OpenTerminal(path);
    if (backend->lineLock_ == LineLock::OfOthers) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.serial.lineLocked)Serial port %s: the file %s locks \"%s\" for another "
            "program.\n",
            name, FileLock_GetDeviceLockPath(backend->lineName_).c_str(), path.c_str());
        return nullptr;
    }
    if (!opened) {
        const int error = errno;
        Msg_AppendFormatted(
            "@&!*@*@(msg.serial.openFailed)Serial port %s: unable to open \"%s\": %s.\n", name,
            path.c_str(), Err_ErrnoToString(error));
        return nullptr;
    }
    backend->UpdateWatches();
    return backend;
}

std::unique_ptr<SerialBackend> SerialBackend::OpenOutput(const std::string& portName,
                                                         const std::string& path,
                                                         MXUserRecLock* lock, NotifyFn notify,
                                                         void* data) {
    std::unique_ptr<SerialBackend> backend(new SerialBackend(portName, lock, notify, data));
    backend->isPrinter_ = true;
    return backend->OpenFile(path) ? std::move(backend) : nullptr;
}

// These leave the reason of a failure in errno.

bool SerialBackend::OpenFile(const std::string& path) {
    // Opened anew, a redirected standard output would have a second position, and what others write
    // there later would replace the guest's output.
    struct stat status;
    if (path == "/dev/stdout" && fstat(STDOUT_FILENO, &status) == 0 && S_ISREG(status.st_mode)) {
        peer_.Reset(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0));
        return bool{peer_};
    }
    peer_.Reset(open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | kOpenFlags, kPrivate));
    return bool{peer_};
}

bool SerialBackend::OpenTerminal(const std::string& path) {
    peer_.Reset(open(path.c_str(), O_RDWR | kOpenFlags));
    if (!peer_ || isatty(peer_.Get()) == 0 || !LockLine(path)) {
        return false;
    }
    // A job in the background would be stopped for reading its terminal or changing its mode.
    if (const pid_t foreground = tcgetpgrp(peer_.Get());
        foreground > 0 && foreground != getpgrp()) {
        Log("SERIAL: %s: the process runs in the background and takes no input from %s.\n",
            name_.c_str(), path.c_str());
        return true;
    }
    terminal_ = RawTerminal::Create(peer_.Get());
    hasInput_ = true;
    return terminal_ != nullptr;
}

// Terminals that aren't serial lines have no modem signals; each of their users has one of his own.
// So has the user of /dev/tty, which may be a line, but is another one for everybody.
bool SerialBackend::LockLine(const std::string& path) {
    int signals;
    const std::optional<std::string> device = File_FullPath(path);
    if (ioctl(peer_.Get(), TIOCMGET, &signals) != 0 || !device || *device == "/dev/tty") {
        return true;
    }
    File_GetPathName(*device, nullptr, &lineName_);
    if (TryToLockLine() != FileDeviceLock::InUse) {
        return true;
    }
    if (Migrate_IsDestination()) {  // the process that the machine leaves may have it
        lineLock_ = LineLock::Awaited;
        return true;
    }
    lineLock_ = LineLock::OfOthers;
    return false;
}

FileDeviceLock SerialBackend::TryToLockLine() {
    const FileDeviceLock result = FileLock_AcquireDeviceLock(lineName_);
    if (result != FileDeviceLock::InUse) {
        lineLock_ = result == FileDeviceLock::Acquired ? LineLock::Held : LineLock::None;
    }
    return result;
}

bool SerialBackend::OpenSocket(const std::string& path, bool isClient) {
    sockaddr_un address = {.sun_family = AF_UNIX};
    if (path.size() >= sizeof address.sun_path) {
        errno = ENAMETOOLONG;
        return false;
    }
    path.copy(address.sun_path, path.size());
    isSocket_ = true;
    const auto* const name = reinterpret_cast<const sockaddr*>(&address);
    if (isClient) {
        Descriptor socket = NewSocket();
        if (!socket || connect(socket.Get(), name, sizeof address) != 0) {
            return false;
        }
        TakeServer(std::move(socket), name, sizeof address);
        return true;
    }
    LocalSocket_RemoveStale(path);
    Descriptor socket = NewSocket();
    // The socket's mode becomes that of its file.
    if (!socket || fchmod(socket.Get(), kPrivate) != 0 ||
        !Listen(std::move(socket), name, sizeof address)) {
        return false;
    }
    listenerPath_ = path;
    return true;
}

bool SerialBackend::Listen(Descriptor socket, const sockaddr* address, socklen_t length) {
    if (bind(socket.Get(), address, length) != 0 || listen(socket.Get(), SOMAXCONN) != 0) {
        return false;
    }
    if (!arrivals_) {
        arrivals_.Reset(epoll_create1(EPOLL_CLOEXEC));
    }
    epoll_event event = {.events = EPOLLIN, .data = {}};
    if (epoll_ctl(arrivals_.Get(), EPOLL_CTL_ADD, socket.Get(), &event) != 0) {
        return false;
    }
    listeners_.push_back(std::move(socket));
    return true;
}

// At the first address that each of the awaited hosts has. The machine's host may lack IPv6, but
// when somebody else has one of the addresses, peers that are meant for this port could get to him.
bool SerialBackend::ListenOnNetwork() {
    int error = EADDRNOTAVAIL;
    for (const std::string& host : awaited_.hosts) {
        const AddressList addresses = LookUp(host, awaited_.port);
        for (const addrinfo* it = addresses.get(); it != nullptr; it = it->ai_next) {
            Descriptor socket(::socket(it->ai_family, SOCK_STREAM | kSocketFlags, 0));
            const int on = 1;
            setsockopt(socket.Get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
            if (socket && Listen(std::move(socket), it->ai_addr, it->ai_addrlen)) {
                isForOwnUser_ = TcpPeer_IsLoopback(*it->ai_addr);
                break;
            }
            error = errno;
            if (error == EADDRINUSE) {
                listeners_.clear();
                errno = error;
                return false;
            }
        }
    }
    errno = error;
    if (listeners_.empty()) {
        return false;
    }
    awaited_.hosts.clear();
    return true;
}

bool SerialBackend::OpenNetwork(const std::string& uri, bool isClient) {
    constexpr int kTimeoutMs = 3000;  // a name may stand for several addresses
    constexpr std::string_view kScheme = "tcp://";
    const std::string address = uri.substr(uri.starts_with(kScheme) ? kScheme.size() : 0);
    const size_t colon = address.rfind(':');
    if (colon == std::string::npos) {
        errno = EINVAL;
        return false;
    }
    std::string host = address.substr(0, colon);
    if (host.starts_with('[') && host.ends_with(']')) {
        host = host.substr(1, host.size() - 2);
    }
    const std::string port = address.substr(colon + 1);
    isSocket_ = true;
    if (!isClient) {
        awaited_ = {.hosts = {host}, .port = port};
        if (host.empty() || host == "localhost") {
            awaited_.hosts = {"127.0.0.1", "::1"};
        }
        // The process that the machine leaves may have the port.
        return ListenOnNetwork() || (errno == EADDRINUSE && Migrate_IsDestination());
    }
    const AddressList addresses = LookUp(host.empty() ? "127.0.0.1" : host, port);
    if (addresses == nullptr) {
        errno = EADDRNOTAVAIL;
    }
    for (const addrinfo* it = addresses.get(); it != nullptr; it = it->ai_next) {
        Descriptor socket(::socket(it->ai_family, SOCK_STREAM | kSocketFlags, 0));
        if (socket && FdUtil_Connect(socket.Get(), it->ai_addr, it->ai_addrlen, kTimeoutMs)) {
            // "0.0.0.0" has led to the loopback interface, where others may be next.
            sockaddr_storage reached = {};
            auto* const name = reinterpret_cast<sockaddr*>(&reached);
            socklen_t length = it->ai_addrlen;
            memcpy(name, it->ai_addr, length);
            getpeername(socket.Get(), name, &length);
            TakeServer(std::move(socket), name, length);
            return true;
        }
    }
    return false;
}

void SerialBackend::TakeServer(Descriptor peer, const sockaddr* address, socklen_t length) {
    memcpy(&server_.address, address, length);
    server_.length = length;
    server_.user = LocalSocket_GetPeer(peer.Get()).uid;
    TakePeer(std::move(peer));
}

SerialBackend::~SerialBackend() {
    Flush();
    DropPeer();
    earlierPeer_.Reset();
    SetWatch(&listenWatch_, arrivals_, false);
    SetTimer(false);
    if (!listenerPath_.empty()) {
        unlink(listenerPath_.c_str());
    }
    if (lineLock_ == LineLock::Held) {
        FileLock_ReleaseDeviceLock(lineName_);
    }
}

void SerialBackend::Keep(std::unique_ptr<SerialBackend> backend) {
    SerialBackend& self = *backend;
    self.SetWatch(&self.readWatch_, self.InputPeer(), false);
    self.SetWatch(&self.writeWatch_, self.peer_, false);
    self.SetWatch(&self.listenWatch_, self.arrivals_, false);
    self.SetWatch(&self.departureWatch_, self.departure_, false);
    self.SetTimer(false);
    self.wantsInput_ = false;
    const std::string name = self.name_;
    Restart_Keep(name, std::move(backend));
}

void SerialBackend::DropPeer() {
    SetWatch(&readWatch_, peer_, false);
    SetWatch(&writeWatch_, peer_, false);
    SetWatch(&departureWatch_, departure_, false);
    terminal_.reset();
    peer_.Reset();
    departure_.Reset();
    start_.reset();
    hasInput_ = hasLeft_ = isIgnored_ = isStalled_ = false;
    waiting_.clear();
}

// ---- Bytes -------------------------------------------------------------------------------------

void SerialBackend::Send(uint8_t byte) {
    if (!peer_ || waiting_.size() == kMostWaiting) {
        return;
    }
    waiting_.push_back(byte);
    if (!writeWatch_.active) {
        Flush();
        UpdateWatches();
    } else if (waiting_.size() == kCongestion) {
        UpdateWatches();
    }
}

bool SerialBackend::IsFull() const { return waiting_.size() >= kCongestion; }
bool SerialBackend::IsCongested() const { return IsFull() && !isStalled_; }

void SerialBackend::Flush() {
    if (waiting_.empty()) {
        return;
    }
    const ssize_t written = isSocket_
                                ? send(peer_.Get(), waiting_.data(), waiting_.size(), MSG_NOSIGNAL)
                                : write(peer_.Get(), waiting_.data(), waiting_.size());
    const int error = errno;
    if (written >= 0) {
        waiting_.erase(waiting_.begin(), waiting_.begin() + written);
        peerHasRead_ = true;
        isStalled_ = false;
    } else if (!IsTransient(error)) {
        waiting_.clear();
        if (!isSocket_) {
            LogThrottled(&failedWrites_, "SERIAL: %s: output is lost: %s\n", name_.c_str(),
                         Err_ErrnoToString(error));
        }
    }
}

void SerialBackend::WantInput(bool wanted) {
    wantsInput_ = wanted;
    UpdateWatches();
}

// What a person types goes on at once, so the start of a request may, too, but not its first line.
bool SerialBackend::IsBrowser() {
    if (!start_) {
        return false;
    }
    char next[kMostOfPossibleWebRequest];
    const ssize_t length = recv(peer_.Get(), next, sizeof next, MSG_PEEK);
    const WebRequest judgement = WebRequest_Judge(
        *start_ + std::string(next, static_cast<size_t>(std::max<ssize_t>(length, 0))));
    if (judgement == WebRequest::No) {
        start_.reset();
    }
    return judgement == WebRequest::Yes;
}

size_t SerialBackend::Receive(std::span<uint8_t> buffer) {
    if ((!hasInput_ && !earlierPeer_) || buffer.empty() ||
        (terminal_ != nullptr && terminal_->IsAsking())) {
        return 0;
    }
    if (!earlierPeer_ && IsBrowser()) {
        LogThrottled(&refusedPeers_, "SERIAL: %s: refused a web browser.\n", name_.c_str());
        DropPeer();
        UpdateWatches();
        return 0;
    }
    const ssize_t length = read(InputPeer().Get(), buffer.data(), buffer.size());
    if (length > 0) {
        if (start_ && !earlierPeer_) {
            start_->append(buffer.begin(), buffer.begin() + length);
        }
        guestHasRead_ = true;
        return static_cast<size_t>(length);
    }
    if (length == 0 || !IsTransient(errno)) {
        if (length < 0) {
            LogThrottled(&failedReads_, "SERIAL: %s: no input: %s\n", name_.c_str(),
                         Err_LastErrnoString());
        }
        SetWatch(&readWatch_, InputPeer(), false);
        if (earlierPeer_) {
            earlierPeer_.Reset();
        } else {
            hasInput_ = hasLeft_ = false;  // it may still take output, until the next one comes
        }
        UpdateWatches();
    }
    return 0;
}

// ---- The poll loop -----------------------------------------------------------------------------

void SerialBackend::SetWatch(Watch* watch, const Descriptor& fd, bool active) {
    if (watch->active == active) {
        return;
    }
    const uint32_t flags = watch->direction | PollFlagPeriodic;
    if (!active) {
        Poll_CallbackRemove(kPollClasses, flags, watch->callback, this, PollDevice);
    } else if (Poll_Callback(kPollClasses, flags, watch->callback, this, PollDevice, fd.Get(),
                             lock_) != PollSuccess) {
        return;  // tried again at the next change
    }
    watch->active = active;
}

void SerialBackend::SetTimer(bool active) {
    if (timerActive_ == active) {
        return;
    }
    if (active) {
        Poll_CallbackRTime(OnTimer, this, kTimerUs, false, lock_);
    } else {
        Poll_CallbackRemoveRTime(OnTimer, this, false);
    }
    timerActive_ = active;
}

void SerialBackend::UpdateWatches() {
    SetWatch(&readWatch_, InputPeer(), (hasInput_ || earlierPeer_) && wantsInput_);
    SetWatch(&writeWatch_, peer_, !waiting_.empty());
    SetWatch(&listenWatch_, arrivals_, arrivals_ && IsFree());
    SetWatch(&departureWatch_, departure_, bool{departure_});
    SetTimer((IsCongested() && !isPrinter_) || (hasLeft_ && !isIgnored_) ||
             lineLock_ == LineLock::Awaited || !awaited_.hosts.empty() ||
             (server_.length != 0 && IsFree()));
}

void SerialBackend::OnReadable(void* backend) {
    auto* const self = static_cast<SerialBackend*>(backend);
    self->notify_(self->data_);
}

void SerialBackend::OnWritable(void* backend) {
    auto* const self = static_cast<SerialBackend*>(backend);
    self->Flush();
    self->UpdateWatches();
    self->notify_(self->data_);
}

// Empty when nobody has come who may.
Descriptor SerialBackend::Accept() {
    Descriptor peer;
    for (auto it = listeners_.begin(); it != listeners_.end() && !peer; ++it) {
        peer.Reset(accept4(it->Get(), nullptr, nullptr, kSocketFlags));
    }
    if (peer && isForOwnUser_ && TcpPeer_Find(peer.Get()) != TcpPeer::Own) {
        LogThrottled(&refusedPeers_,
                     "SERIAL: %s: refused a peer that is another user's, or that left at once.\n",
                     name_.c_str());
        peer.Reset();
    }
    return peer;
}

void SerialBackend::OnConnection(void* backend) {
    auto* const self = static_cast<SerialBackend*>(backend);
    Descriptor peer = self->Accept();
    if (!peer) {
        return;
    }
    const bool isTCP = self->listenerPath_.empty();
    self->TakePeer(std::move(peer));
    if (isTCP) {
        self->start_.emplace();
    }
    self->UpdateWatches();
    self->notify_(self->data_);
}

// In the place of the one that there may be, whose input comes first.
void SerialBackend::TakePeer(Descriptor peer) {
    if (isIgnored_ && !earlierPeer_ && !IsBrowser()) {
        earlierPeer_ = std::move(peer_);
    }
    DropPeer();
    PrepareTCP(peer);  // which changes nothing for other sockets
    // The poll loop only tells of a peer's end where input is wanted. This always does.
    departure_.Reset(epoll_create1(EPOLL_CLOEXEC));
    epoll_event event = {.events = EPOLLRDHUP, .data = {}};
    epoll_ctl(departure_.Get(), EPOLL_CTL_ADD, peer.Get(), &event);
    peer_ = std::move(peer);
    hasInput_ = true;
}

// A program that only listens may say so by ending its side of the connection, and still takes
// output. The host tells whether one of its own programs has the other side open. Over a network
// that shows when the guest sends something, or in a minute or two, as PrepareTCP has it.
bool SerialBackend::MayServerHaveLeft() const {
    pollfd peer = {peer_.Get(), 0, 0};
    return server_.length != 0 && IsFree() &&
           (!peer_ || poll(&peer, 1, 0) != 0 ||
            (TcpPeer_IsLoopback(reinterpret_cast<const sockaddr&>(server_.address)) &&
             TcpPeer_Find(peer_.Get()) != TcpPeer::Own));
}

// The other program may have ended and come back. Doesn't wait: a connection that takes its time is
// there at a later call. Others can have the address by then, who mustn't get the guest's console.
Descriptor SerialBackend::ConnectAnew() {
    constexpr int kMostCalls = 10;  // a second apart
    const auto& address = reinterpret_cast<const sockaddr&>(server_.address);
    if (!attempt_.socket) {
        attempt_ = {Descriptor(socket(address.sa_family, SOCK_STREAM | kSocketFlags, 0)), 0};
    }
    const int fd = attempt_.socket.Get();
    if (connect(fd, &address, server_.length) != 0 && errno != EISCONN) {
        if (errno != EINPROGRESS && errno != EALREADY) {
            attempt_.socket.Reset();
        }
        return {};
    }
    // The host chooses the socket's own port, which can be the one where nobody listens.
    sockaddr_storage own = {};
    socklen_t length = sizeof own;
    getsockname(fd, reinterpret_cast<sockaddr*>(&own), &length);
    const bool isItself =
        address.sa_family != AF_UNIX && memcmp(&own, &server_.address, server_.length) == 0;
    const bool isStranger = TcpPeer_IsLoopback(address)
                                ? TcpPeer_Find(fd) != TcpPeer::Own
                                : LocalSocket_GetPeer(fd).uid != server_.user;
    if (!isItself && !isStranger) {
        return std::move(attempt_.socket);
    }
    // Until a program accepts a connection, the host doesn't tell whose it is. Many accept only
    // one, which mustn't be closed by then.
    pollfd end = {fd, POLLRDHUP, 0};
    if (isItself || ++attempt_.numCalls == kMostCalls || poll(&end, 1, 0) != 0) {
        attempt_.socket.Reset();
    }
    return {};
}

// The peer sends no more. The next one waits until the guest has read everything, but not for a
// guest that doesn't read.
void SerialBackend::OnDeparture(void* backend) {
    auto* const self = static_cast<SerialBackend*>(backend);
    epoll_event event;
    if (!self->departure_ || epoll_wait(self->departure_.Get(), &event, 1, 0) != 1) {
        return;
    }
    self->SetWatch(&self->departureWatch_, self->departure_, false);
    self->departure_.Reset();
    uint8_t next;
    self->hasInput_ = self->hasInput_ && recv(self->peer_.Get(), &next, 1, MSG_PEEK) > 0;
    self->hasLeft_ = self->hasInput_;
    self->UpdateWatches();
}

void SerialBackend::OnTimer(void* backend) {
    auto* const self = static_cast<SerialBackend*>(backend);
    self->timerActive_ = false;
    const bool peerHasRead = std::exchange(self->peerHasRead_, false);
    const bool guestHasRead = std::exchange(self->guestHasRead_, false);
    self->isStalled_ = self->IsFull() && !self->isPrinter_ && !peerHasRead;
    self->isIgnored_ = self->hasLeft_ && !guestHasRead;
    if (self->lineLock_ == LineLock::Awaited) {
        (void)self->TryToLockLine();
    }
    if (!self->awaited_.hosts.empty()) {
        (void)self->ListenOnNetwork();
    }
    // In a move, the program may have left for the process at the other end.
    if (self->MayServerHaveLeft() && !Migrate_InProgress()) {
        if (Descriptor peer = self->ConnectAnew()) {
            self->TakePeer(std::move(peer));
        }
    }
    self->UpdateWatches();
    self->notify_(self->data_);
}
