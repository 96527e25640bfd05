// The NAT network: libslirp on a thread of its own, behind a socket that carries frames.
//
// The library is loaded when the first machine needs it. Its thread never waits for the adapter, so
// the host's connections are served while the guest is paused.
#include <dlfcn.h>
#include <malloc.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <signal.h>
#include <slirp/libslirp.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <deque>
#include <mutex>
#include <vector>

#include "devices/net/host/hostPort.h"
#include "devices/net/mac.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"

namespace {

constexpr char kLibrary[] = "libslirp.so.0";

constexpr in_addr_t kNetwork = 0x0A000200;
constexpr in_addr_t kNetmask = 0xFFFFFF00;
constexpr in_addr_t kGateway = kNetwork + 2;
constexpr in_addr_t kNameServer = kNetwork + 3;
constexpr in_addr_t kFirstLease = kNetwork + 15;

constexpr int kSocketBufferSize = 1 << 20;  // the host may grant less
constexpr int kSendBufferSize = 208 << 10;  // of a connection that ends: the most that hosts grant
constexpr size_t kMaxBacklog = 1024;        // frames for the guest that the socket has no room for
constexpr int kFramesPerPass = 64;          // from the guest, before the host's sockets get a turn
constexpr int kSendWaitMs = 50;
constexpr uint32_t kIdleTimeoutMs = 60'000;

// The library keeps a port of UDP for four minutes after its last datagram.
constexpr int kPortAges = 8;
constexpr int64_t kPortAgeNs = 240'000'000'000 / kPortAges;

constexpr size_t kARPSenderSize = sizeof(MACAddress) + sizeof(in_addr);

// ---- The library -------------------------------------------------------------------------------

struct Library {
    decltype(&slirp_new) create;
    decltype(&slirp_cleanup) destroy;
    decltype(&slirp_input) input;
    decltype(&slirp_pollfds_fill) fillPoll;
    decltype(&slirp_pollfds_poll) servePoll;
};

// The library keeps its clock and the host's name servers in variables that all networks share.
std::mutex libraryLock;
// The sockets of all networks: of TCP, and others. The lock guards them, too: the library opens and
// closes sockets only while it is called.
rlim_t numConnections = 0;
rlim_t numOtherSockets = 0;
// By how much the library's clock is ahead, see AgePorts. The lock guards it, too.
int64_t clockAheadNs = 0;

// For each connection the library allocates two buffers of 128 KiB, of which most are hardly used.
// As mappings of their own they take what is written to them, and go with their connection. Left to
// itself, the allocator stops making such mappings once one has been freed; memory that it uses
// again is all touched, and stays for good.
void KeepBuffersApart() {
    constexpr int kLeastMapped = 64 << 10;
    mallopt(M_MMAP_THRESHOLD, kLeastMapped);
}

// The library stays loaded. Empty on failure, with a message.
std::optional<Library> LoadLibrary() {
    void* const handle = Posix_Dlopen(kLibrary, RTLD_NOW | RTLD_LOCAL);
    const auto find = [handle]<typename Function>(const char* name, Function* function) {
        *function = reinterpret_cast<Function>(dlsym(handle, name));
        return *function != nullptr;
    };
    Library library;
    if (handle == nullptr || !find("slirp_new", &library.create) ||
        !find("slirp_cleanup", &library.destroy) || !find("slirp_input", &library.input) ||
        !find("slirp_pollfds_fill", &library.fillPoll) ||
        !find("slirp_pollfds_poll", &library.servePoll)) {
        const char* const reason = dlerror();
        Msg_AppendFormatted(
            "@&!*@*@(msg.vnet.noNATLibrary)The NAT network needs the library %s, version 4.1 or "
            "later (%s). Install the package libslirp0.\n",
            kLibrary, reason != nullptr ? reason : "not found");
        return {};
    }
    return library;
}

// The library refuses the gateway's address as a way to the host's loopback interface, but would
// connect to 127.0.0.1 or 0.0.0.0 themselves when a guest routes them to it.
bool MayEnter(std::span<const uint8_t> frame) {
    if (frame.size() < kEthHeaderSize + kIPv4HeaderSize) {
        return false;
    }
    const auto type = LoadBigEndian<uint16_t>(&frame[kEthTypeOffset]);
    const uint8_t network = frame[kEthHeaderSize + kIPv4DestinationOffset];
    return type == ETH_TYPE_ARP ||
           (type == ETH_TYPE_IPV4 && network != IN_LOOPBACKNET && network != 0);
}

rlim_t& CountOf(int socket) {
    int type = 0;
    socklen_t size = sizeof type;
    getsockopt(socket, SOL_SOCKET, SO_TYPE, &type, &size);
    return type == SOCK_STREAM ? numConnections : numOtherSockets;
}

void ResetOnClose(int socket, bool on) {
    const linger atOnce = {.l_onoff = on, .l_linger = 0};
    setsockopt(socket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
}

// Whether more of the guest's data may follow those that the kernel has.
bool MaySendMore(int socket) {
    tcp_info info = {};
    socklen_t size = sizeof info;
    getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size);
    return info.tcpi_state == TCP_ESTABLISHED || info.tcpi_state == TCP_CLOSE_WAIT;
}

// Lets the kernel take what the library still has of a connection, from a peer that reads slowly.
void EnlargeSendBuffer(int socket) {
    int bytes = 0;
    socklen_t size = sizeof bytes;
    getsockopt(socket, SOL_SOCKET, SO_SNDBUF, &bytes, &size);
    if (bytes < 2 * kSendBufferSize) {  // the kernel doubles what it is given
        setsockopt(socket, SOL_SOCKET, SO_SNDBUF, &kSendBufferSize, sizeof kSendBufferSize);
    }
}

// The offset of TCP's header; 0 when there is none, or not all of it.
size_t FindTCP(std::span<const uint8_t> datagram) {
    const uint8_t* const ip = &datagram[kEthHeaderSize];
    const size_t start = kEthHeaderSize + IPv4_HeaderLength(ip);
    const bool isThere =
        ip[kIPv4ProtocolOffset] == IPPROTO_TCP && start + kTCPHeaderSize <= datagram.size();
    return isThere ? start : 0;
}

bool HasFlag(std::span<const uint8_t> datagram, uint8_t flag) {
    const size_t tcp = FindTCP(datagram);
    return tcp != 0 && (datagram[tcp + kTCPFlagsOffset] & flag) != 0;
}

// Both addresses and both ports of a datagram of TCP.
using Flow = std::array<uint8_t, 2 * sizeof(in_addr) + 2 * sizeof(in_port_t)>;
Flow FlowOf(std::span<const uint8_t> datagram) {
    Flow flow;
    const uint8_t* const addresses = &datagram[kEthHeaderSize + kIPv4SourceOffset];
    std::copy_n(&datagram[FindTCP(datagram)], 2 * sizeof(in_port_t),
                std::copy_n(addresses, 2 * sizeof(in_addr), flow.begin()));
    return flow;
}

// The machine's files need descriptors, too: a suspension that finds none would lose the machine.
rlim_t MostSockets() {
    rlimit limit = {};
    getrlimit(RLIMIT_NOFILE, &limit);
    return limit.rlim_cur / 3;
}

// Makes urgent data ordinary. For urgent data that don't come, the library would send bytes of this
// process's memory.
void ClearUrgent(std::span<uint8_t> datagram) {
    const size_t tcp = FindTCP(datagram);
    if (tcp != 0 && (datagram[tcp + kTCPFlagsOffset] & kTCPFlagURG) != 0) {
        datagram[tcp + kTCPFlagsOffset] &= ~kTCPFlagURG;
        uint8_t* const checksum = &datagram[tcp + kTCPChecksumOffset];
        const uint32_t sum = LoadBigEndian<uint16_t>(checksum) + kTCPFlagURG;
        StoreBigEndian(checksum, static_cast<uint16_t>(sum + (sum >> 16)));
    }
}

// The library crashes on fragments that arrive out of order, so it gets whole datagrams. Guests
// send fragments in order; a datagram of which one is missing is dropped.
class Reassembler {
  public:
    // The datagram as one frame, without a limit of its length, if this fragment is the last.
    std::optional<std::vector<uint8_t>> Add(std::span<const uint8_t> frame) {
        const uint8_t* const ip = &frame[kEthHeaderSize];
        const size_t headers = kEthHeaderSize + IPv4_HeaderLength(ip);
        const size_t end = kEthHeaderSize + LoadBigEndian<uint16_t>(ip + kIPv4LengthOffset);
        if (headers < kEthHeaderSize + kIPv4HeaderSize || end < headers || end > frame.size()) {
            return {};
        }
        const auto word = LoadBigEndian<uint16_t>(ip + kIPv4FragmentOffset);
        const size_t position = (word & kIPv4FragmentPosition) * size_t{8};
        const auto begun = std::ranges::find_if(
            begun_, [ip](const auto& datagram) { return IsSame(&datagram[kEthHeaderSize], ip); });
        std::vector<uint8_t> datagram;
        if (begun != begun_.end()) {
            datagram = std::move(*begun);
            begun_.erase(begun);
        }
        if (position == 0) {
            datagram.assign(frame.begin(), frame.begin() + end);
        } else if (!datagram.empty() && datagram.size() == HeadersOf(datagram) + position &&
                   datagram.size() + end - headers <= kEthHeaderSize + UINT16_MAX) {
            datagram.insert(datagram.end(), frame.begin() + headers, frame.begin() + end);
        } else {
            return {};
        }
        if ((word & kIPv4MoreFragments) == 0) {
            CompleteHeader(&datagram);
            return datagram;
        }
        begun_.push_back(std::move(datagram));
        if (begun_.size() > kMaxBegun) {
            begun_.pop_front();
        }
        return {};
    }

  private:
    static constexpr size_t kMaxBegun = 32;

    static size_t HeadersOf(std::span<const uint8_t> datagram) {
        return kEthHeaderSize + IPv4_HeaderLength(&datagram[kEthHeaderSize]);
    }
    static bool IsSame(const uint8_t* a, const uint8_t* b) {
        return memcmp(a + kIPv4IdOffset, b + kIPv4IdOffset, sizeof(uint16_t)) == 0 &&
               a[kIPv4ProtocolOffset] == b[kIPv4ProtocolOffset] &&
               memcmp(a + kIPv4SourceOffset, b + kIPv4SourceOffset, 2 * sizeof(in_addr)) == 0;
    }
    static void CompleteHeader(std::vector<uint8_t>* datagram) {
        uint8_t* const ip = &(*datagram)[kEthHeaderSize];
        StoreBigEndian(ip + kIPv4LengthOffset,
                       static_cast<uint16_t>(datagram->size() - kEthHeaderSize));
        StoreBigEndian<uint16_t>(ip + kIPv4FragmentOffset, 0);
        memset(ip + kIPv4ChecksumOffset, 0, sizeof(uint16_t));
        const uint16_t checksum = ~InetCsum_Partial(ip, IPv4_HeaderLength(ip));
        memcpy(ip + kIPv4ChecksumOffset, &checksum, sizeof checksum);
    }

    std::deque<std::vector<uint8_t>> begun_;
};

constexpr struct {
    int library;
    short host;
} kPollEvents[] = {
    {SLIRP_POLL_IN, POLLIN},   {SLIRP_POLL_OUT, POLLOUT}, {SLIRP_POLL_PRI, POLLPRI},
    {SLIRP_POLL_ERR, POLLERR}, {SLIRP_POLL_HUP, POLLHUP},
};

// ---- The network's side ------------------------------------------------------------------------

// Belongs to its thread while that runs.
class Router {
  public:
    Router(const Library& library, Descriptor wire) : library_(library), wire_(std::move(wire)) {
        static constexpr SlirpCb kCallbacks = {
            .send_packet = SendToGuest,
            .guest_error = LogGuestError,
            .clock_get_ns = ReadClockNs,
            .register_poll_fd =
                [](int fd, void* data) {
                    if (fd >= 0) {
                        static_cast<Router*>(data)->AddSocket(fd);
                    }
                },
            .unregister_poll_fd =
                [](int fd, void* data) {
                    if (fd >= 0) {
                        static_cast<Router*>(data)->RemoveSocket(fd);
                    }
                },
            .notify = [](void*) {},
        };
        // Without IPv6 the library asks for no timers.
        const SlirpConfig config = {
            .version = 1,
            .in_enabled = true,
            .vnetwork = {htonl(kNetwork)},
            .vnetmask = {htonl(kNetmask)},
            .vhost = {htonl(kGateway)},
            .vdhcp_start = {htonl(kFirstLease)},
            .vnameserver = {htonl(kNameServer)},
            .disable_host_loopback = true,
        };
        const std::lock_guard guard(libraryLock);
        slirp_ = library_.create(&config, &kCallbacks, this);
    }
    ~Router() {
        const std::lock_guard guard(libraryLock);
        if (slirp_ != nullptr) {
            library_.destroy(slirp_);
        }
    }
    Router(const Router&) = delete;
    Router& operator=(const Router&) = delete;

    bool IsUsable() const { return slirp_ != nullptr; }

    // Until the other end of the wire is shut down.
    static void Run(void* data) {
        // The library writes to connections that their peers may have closed.
        sigset_t signals;
        sigemptyset(&signals);
        sigaddset(&signals, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &signals, nullptr);
        while (static_cast<Router*>(data)->RunPass()) {
        }
    }

  private:
    // One that is reset when its socket closes.
    struct Connection {
        Flow flow;
        int socket;
        bool isEnding;  // by the guest, but the library may still have some of its data
    };

    bool RunPass() {
        const short wireEvents = backlog_.empty() ? POLLIN : POLLIN | POLLOUT;
        polled_.assign({{wire_.Get(), wireEvents, 0}});
        uint32_t timeoutMs = kIdleTimeoutMs;
        std::unique_lock guard(libraryLock);
        library_.fillPoll(slirp_, &timeoutMs, AddPoll, this);
        guard.unlock();
        const bool failed = poll(polled_.data(), polled_.size(), static_cast<int>(timeoutMs)) < 0;
        if ((polled_.front().revents & (POLLHUP | POLLERR)) != 0) {
            return false;
        }
        while (!backlog_.empty() && TrySend(backlog_.front())) {
            backlog_.pop_front();
        }
        guard.lock();
        // Before new frames are taken: they open and close the sockets that were polled.
        library_.servePoll(slirp_, failed, GetEvents, this);
        if ((polled_.front().revents & POLLIN) != 0) {
            TakeFromGuest();
        }
        if (numEnding_ != 0) {
            LookAtEnding();
        }
        return true;
    }

    // ---- Sockets ----

    // The library opens one for each connection, port and ping of the guest's.
    //
    // A connection that its guest hasn't ended is reset: its peer would else take what has come so
    // far for all of it. The kernel does so when this process dies, too.
    void AddSocket(int socket) {
        CountOf(socket)++;
        if (opening_) {
            ResetOnClose(socket, true);
            connections_.push_back({*opening_, socket, false});
        } else {
            AgePorts();
        }
    }
    // Before it is closed.
    void RemoveSocket(int socket) {
        CountOf(socket)--;
        const auto found = std::ranges::find(connections_, socket, &Connection::socket);
        if (found != connections_.end()) {
            ResetOnClose(socket, MaySendMore(socket));
            Forget(&*found);
        }
    }

    void NoteEnd(const Flow& flow) {
        const auto found = std::ranges::find(connections_, flow, &Connection::flow);
        if (found != connections_.end() && !std::exchange(found->isEnding, true)) {
            numEnding_++;
        }
    }
    // The kernel brings the peer all that it has got, whatever becomes of this process.
    void LookAtEnding() {
        for (size_t i = connections_.size(); i-- != 0;) {
            Connection& connection = connections_[i];
            if (!connection.isEnding) {
                continue;
            }
            if (MaySendMore(connection.socket)) {
                EnlargeSendBuffer(connection.socket);
            } else {
                ResetOnClose(connection.socket, false);
                Forget(&connection);
            }
        }
    }
    void Forget(Connection* connection) {
        numEnding_ -= connection->isEnding;
        *connection = connections_.back();
        connections_.pop_back();
    }

    // A guest that uses many ports once each would soon have no more of them. So time goes faster
    // for the library while more than half are in use: of the others, those expire that haven't
    // been used for longest. Connections only notice that their timers come a little early.
    void AgePorts() {
        numNewPorts_++;
        if (numOtherSockets > MostSockets() / 2 && numNewPorts_ > MostSockets() / 2 / kPortAges) {
            numNewPorts_ = 0;
            clockAheadNs += kPortAgeNs;
        }
    }
    bool HasRoomForPort() {
        for (int age = 0; numOtherSockets >= MostSockets() && age < 2 * kPortAges; age++) {
            uint32_t timeoutMs = 0;
            library_.servePoll(slirp_, true, GetEvents, this);  // looks at the clock
            library_.fillPoll(
                slirp_, &timeoutMs, [](int, int, void*) { return -1; }, this);
            clockAheadNs += numOtherSockets >= MostSockets() ? kPortAgeNs : 0;
        }
        return numOtherSockets < MostSockets();
    }

    // ---- Frames ----

    void TakeFromGuest() {
        uint8_t frame[kMACBufferSize];
        for (int i = 0; i < kFramesPerPass; i++) {
            const ssize_t length = read(wire_.Get(), frame, sizeof frame);
            if (length <= 0) {
                return;
            }
            const std::span<uint8_t> received = std::span(frame).first(length);
            if (!MayEnter(received)) {
                continue;
            }
            if (LoadBigEndian<uint16_t>(&received[kEthTypeOffset]) == ETH_TYPE_ARP) {
                library_.input(slirp_, frame, static_cast<int>(length));
            } else if (!IPv4_IsFragment(&received[kEthHeaderSize])) {
                Route(received);
            } else if (auto datagram = reassembler_.Add(received)) {
                Route(*datagram);
            }
        }
    }

    // The library holds a frame for an address that it doesn't know, and loses it when others
    // follow. After a resume, the guest wouldn't tell its address again by itself.
    void LearnSender(std::span<const uint8_t> datagram) {
        std::array<uint8_t, kARPSenderSize> sender;
        const uint8_t* const ip = &datagram[kEthHeaderSize] + kIPv4SourceOffset;
        std::copy_n(ip, sizeof(in_addr),
                    std::copy_n(&datagram[kEthSourceOffset], sizeof(MACAddress), sender.begin()));
        if (std::exchange(lastSender_, sender) == sender) {
            return;
        }
        // An announcement: a request for the sender's own address.
        std::vector<uint8_t> frame(datagram.begin(), datagram.begin() + kEthTypeOffset);
        frame.insert(frame.end(),
                     {0x08, 0x06, 0, 1, 0x08, 0, sizeof(MACAddress), sizeof(in_addr), 0, 1});
        frame.insert(frame.end(), sender.begin(), sender.end());
        frame.insert(frame.end(), sender.begin(), sender.end());
        library_.input(slirp_, frame.data(), static_cast<int>(frame.size()));
    }

    void Route(std::span<uint8_t> datagram) {
        LearnSender(datagram);
        const bool opens = HasFlag(datagram, kTCPFlagSYN);
        if (opens ? numConnections >= MostSockets() : FindTCP(datagram) == 0 && !HasRoomForPort()) {
            LogThrottled(&refusals_, "VNET: NAT: the guest has too many connections\n");
            return;
        }
        ClearUrgent(datagram);
        opening_ = opens ? std::optional(FlowOf(datagram)) : std::nullopt;
        library_.input(slirp_, datagram.data(), static_cast<int>(datagram.size()));
        opening_.reset();
        if (HasFlag(datagram, kTCPFlagFIN)) {
            NoteEnd(FlowOf(datagram));
        }
    }

    // False when the wire has no room for the frame now.
    bool TrySend(std::span<const uint8_t> frame) {
        return send(wire_.Get(), frame.data(), frame.size(), MSG_NOSIGNAL) >= 0 || errno != EAGAIN;
    }

    static ssize_t SendToGuest(const void* bytes, size_t length, void* data) {
        auto* const router = static_cast<Router*>(data);
        const std::span frame(static_cast<const uint8_t*>(bytes), length);
        if ((!router->backlog_.empty() || !router->TrySend(frame)) &&
            router->backlog_.size() < kMaxBacklog) {
            router->backlog_.emplace_back(frame.begin(), frame.end());
        }
        return static_cast<ssize_t>(length);
    }

    static int AddPoll(int fd, int events, void* data) {
        std::vector<pollfd>& polled = static_cast<Router*>(data)->polled_;
        polled.push_back({fd, 0, 0});
        for (const auto& event : kPollEvents) {
            polled.back().events |= (events & event.library) != 0 ? event.host : 0;
        }
        return static_cast<int>(polled.size() - 1);
    }
    static int GetEvents(int index, void* data) {
        const short happened = static_cast<Router*>(data)->polled_[index].revents;
        int events = 0;
        for (const auto& event : kPollEvents) {
            events |= (happened & event.host) != 0 ? event.library : 0;
        }
        return events;
    }

    static int64_t ReadClockNs(void*) {
        return clockAheadNs +
               std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch())
                   .count();
    }
    static void LogGuestError(const char* text, void* data) {
        LogThrottled(&static_cast<Router*>(data)->guestErrors_, "VNET: NAT: %s\n", text);
    }

    const Library library_;
    const Descriptor wire_;
    Slirp* slirp_ = nullptr;
    std::vector<pollfd> polled_;  // the wire, then the library's sockets
    std::deque<std::vector<uint8_t>> backlog_;
    std::vector<Connection> connections_;
    size_t numEnding_ = 0;
    rlim_t numNewPorts_ = 0;       // in the present age
    std::optional<Flow> opening_;  // of the datagram that the library is looking at
    Reassembler reassembler_;
    std::array<uint8_t, kARPSenderSize> lastSender_ = {};
    uint32_t guestErrors_ = 0;
    uint32_t refusals_ = 0;
};

// ---- The adapter's side ------------------------------------------------------------------------

class NATPort : public VNetHostPort {
  public:
    NATPort(Descriptor wire, std::unique_ptr<Router> router, VThreadID thread)
        : wire_(std::move(wire)), router_(std::move(router)), thread_(thread) {}
    ~NATPort() override {
        shutdown(wire_.Get(), SHUT_RDWR);
        VThread_DestroyThread(thread_);
    }

    int GetDataFd() const override { return wire_.Get(); }
    bool IsOpenedAsUser() const override { return true; }
    bool HoldsConnections() const override { return true; }

    void Receive(std::span<VNetHostFrame> buffers) override {
        ssize_t last = 0;
        for (VNetHostFrame& buffer : buffers) {
            if (last >= 0) {
                last = read(wire_.Get(), buffer.bytes.data(), buffer.bytes.size());
                last = last < 0 ? -errno : last;
            }
            buffer.result = last;
        }
    }

    // The router empties a full wire soon, and waiting for it costs the guest less than a loss. If
    // it hangs, only one of the frames waits.
    void Send(std::span<VNetHostFrame> frames) override {
        int waitMs = kSendWaitMs;
        for (VNetHostFrame& frame : frames) {
            const auto trySend = [&] {
                const ssize_t sent =
                    send(wire_.Get(), frame.bytes.data(), frame.bytes.size(), MSG_NOSIGNAL);
                frame.result = sent < 0 ? -errno : sent;
            };
            trySend();
            if (frame.result == -EAGAIN) {
                pollfd room = {wire_.Get(), POLLOUT, 0};
                waitMs = poll(&room, 1, waitMs) > 0 ? waitMs : 0;
                trySend();
            }
        }
    }

    // The link comes up once and stays up.
    Descriptor OpenEvents() override { return Descriptor(eventfd(1, EFD_NONBLOCK | EFD_CLOEXEC)); }
    std::optional<VNetLinkEvent> TakeEvent(int eventFd) override {
        eventfd_t count;
        if (eventfd_read(eventFd, &count) != 0) {
            return {};
        }
        return VNetLinkEvent{.up = true, .hostAdapter = 0};
    }
    std::optional<VNetBridgeStatus> GetBridgeStatus() override {
        return VNetBridgeStatus::NotRunning;
    }
    bool ClaimAddress(const MACAddress&) override { return true; }  // nobody else is here

  private:
    const Descriptor wire_;
    const std::unique_ptr<Router> router_;
    const VThreadID thread_;
};

std::nullptr_t RefuseStart(const char* reason) {
    Msg_AppendFormatted("@&!*@*@(msg.vnet.startNAT)Could not start the NAT network: %s.\n", reason);
    return nullptr;
}

}  // namespace

std::unique_ptr<VNetHostPort> VNetHostPort_OpenNAT() {
    const std::optional<Library> library = LoadLibrary();
    if (!library) {
        return nullptr;
    }
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends) != 0) {
        return RefuseStart(Err_LastErrnoString());
    }
    for (const int end : ends) {
        setsockopt(end, SOL_SOCKET, SO_SNDBUF, &kSocketBufferSize, sizeof kSocketBufferSize);
    }
    KeepBuffersApart();
    Descriptor wire(ends[0]);
    auto router = std::make_unique<Router>(*library, Descriptor(ends[1]));
    if (!router->IsUsable()) {
        return RefuseStart(Err_ErrnoToString(EINVAL));
    }
    VThreadID thread;
    if (!VThread_CreateThread(Router::Run, router.get(), "nat", &thread)) {
        return nullptr;
    }
    return std::make_unique<NATPort>(std::move(wire), std::move(router), thread);
}
