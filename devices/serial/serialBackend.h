// The host's end of a serial port.
//
// "serialN.fileType" tells what "serialN.fileName" names:
//     "file"    a file to which the guest's output is appended
//     "pipe"    a Unix stream socket. The port listens there for one peer at a time, or connects
//               when "serialN.pipe.endPoint" is "client". Without a peer output is dropped.
//     "network" a TCP port, "HOST:PORT" or "tcp://HOST:PORT", at which a peer is served as at a
//               socket. At a loopback address, as at "localhost" or without a host, only processes
//               of the machine's own user and of root are served; any other address is for
//               everybody. The port connects there when "serialN.network.endPoint" is "client".
//               Proxies ("serialN.vspc") are refused.
//     "device"  a terminal (the default), raw while the port is connected. With "/dev/tty" the
//               person who started the machine types into the guest, control characters included.
//               A serial line of the host is locked for other programs, and refused when one of
//               them has locked it.
//
// A port that has connected to another program does so again when that has ended and come back. At
// a loopback address the new one has to be the machine's own user's, or root's. Until then, output
// still goes to the old connection. Over a network, the end of a program that sends nothing more is
// noticed after two minutes, or when the guest sends something.
//
// A peer that reads slowly holds the guest back. One that reads nothing at all for a second or two
// doesn't, since a system that writes to its console waits with interrupts off: what the guest
// sends is lost until the peer reads again.
//
// Nothing here waits for the peer, but a connection to an address of the network may take 3
// seconds, and the host as long as it likes to look its name up. All calls are made with the port's
// lock held, and so are the callbacks, on the main thread.
#pragma once

#include <sys/socket.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "lib/config/cfgView.h"
#include "lib/file/fileLock.h"
#include "lib/misc/descriptor.h"
#include "qev/main/restart.h"

struct MXUserRecLock;
class RawTerminal;

// Management clients know the numbers.
enum SerialBackingType : int32_t {
    SERIAL_BACKING_DEVICE = 0,
    SERIAL_BACKING_FILE = 1,
    SERIAL_BACKING_THINPRINT = 2,  // refused
    SERIAL_BACKING_PIPE = 3,
    SERIAL_BACKING_NETWORK = 4,
};
inline constexpr CfgEnumEntry kSerialBackingTypes[] = {
    {"device", SERIAL_BACKING_DEVICE},       {"file", SERIAL_BACKING_FILE},
    {"thinprint", SERIAL_BACKING_THINPRINT}, {"pipe", SERIAL_BACKING_PIPE},
    {"network", SERIAL_BACKING_NETWORK},     {nullptr, -1}};

enum SerialPipeEndPoint : int32_t {
    SERIAL_PIPE_SERVER = 0,
    SERIAL_PIPE_CLIENT = 1,
    SERIAL_PIPE_NAMED = 2,  // as a server
    SERIAL_PIPE_NULL = 3,
};
inline constexpr CfgEnumEntry kSerialPipeEndPoints[] = {{"server", SERIAL_PIPE_SERVER},
                                                        {"client", SERIAL_PIPE_CLIENT},
                                                        {"named", SERIAL_PIPE_NAMED},
                                                        {"null", SERIAL_PIPE_NULL},
                                                        {nullptr, -1}};

enum SerialNetEndPoint : int32_t {
    SERIAL_NET_CLIENT = 0,
    SERIAL_NET_SERVER = 1,
    SERIAL_NET_NULL = 2,  // as a server
};
inline constexpr CfgEnumEntry kSerialNetEndPoints[] = {{"server", SERIAL_NET_SERVER},
                                                       {"client", SERIAL_NET_CLIENT},
                                                       {"null", SERIAL_NET_NULL},
                                                       {nullptr, -1}};

class SerialBackend : public RestartKept {
  public:
    // Called when bytes can be received while they are wanted, and when congestion has ended.
    using NotifyFn = void (*)(void* data);

    // Null, with a pending message, when the port's settings lead nowhere. After a restart the port
    // gets the back-end, with its peer, that was kept for the same settings.
    static std::unique_ptr<SerialBackend> Open(const std::string& portName, MXUserRecLock* lock,
                                               NotifyFn notify, void* data);
    // A file or a device that only takes bytes, such as a printer, for which the guest waits as
    // long as it takes. Null, with errno.
    static std::unique_ptr<SerialBackend> OpenOutput(const std::string& portName,
                                                     const std::string& path, MXUserRecLock* lock,
                                                     NotifyFn notify, void* data);
    ~SerialBackend() override;
    // The port goes, and the machine restarts.
    static void Keep(std::unique_ptr<SerialBackend> backend);

    // What the peer doesn't take at once waits for it. A sender that goes on in spite of congestion
    // soon loses bytes.
    void Send(uint8_t byte);
    bool IsCongested() const;

    void WantInput(bool wanted);
    size_t Receive(std::span<uint8_t> buffer);  // what there is, possibly nothing

  private:
    // A registration with the poll loop.
    struct Watch {
        void (*const callback)(void* backend);
        const uint32_t direction;
        bool active = false;
    };

    SerialBackend(std::string portName, MXUserRecLock* lock, NotifyFn notify, void* data);
    // Null when none has these settings. Another port may have had it: users exchange them.
    static std::unique_ptr<SerialBackend> TakeKept(const std::string& portName,
                                                   const std::string& settings);
    bool OpenFile(const std::string& path);
    bool OpenTerminal(const std::string& path);
    bool LockLine(const std::string& path);
    FileDeviceLock TryToLockLine();
    bool OpenSocket(const std::string& path, bool isClient);
    bool OpenNetwork(const std::string& uri, bool isClient);
    bool Listen(Descriptor socket, const sockaddr* address, socklen_t length);
    bool ListenOnNetwork();
    Descriptor Accept();
    void TakeServer(Descriptor peer, const sockaddr* address, socklen_t length);
    bool MayServerHaveLeft() const;
    Descriptor ConnectAnew();  // empty while there is no connection
    void TakePeer(Descriptor peer);

    bool IsFree() const { return !hasInput_ || isIgnored_; }  // for the next peer
    bool IsFull() const;
    void Flush();
    const Descriptor& InputPeer() const { return earlierPeer_ ? earlierPeer_ : peer_; }
    void DropPeer();
    bool IsBrowser();
    void SetWatch(Watch* watch, const Descriptor& fd, bool active);
    void SetTimer(bool active);
    void UpdateWatches();
    static void OnReadable(void* backend);
    static void OnWritable(void* backend);
    static void OnConnection(void* backend);
    static void OnDeparture(void* backend);
    static void OnTimer(void* backend);

    std::string name_;
    std::string settings_;  // what it was opened with
    // The port's.
    MXUserRecLock* lock_;
    NotifyFn notify_;
    void* data_;

    Descriptor peer_;
    bool isSocket_ = false;
    bool hasInput_ = false;  // the peer may still send something, or has before it left
    Descriptor departure_;   // an epoll instance, readable when the peer sends no more
    // What the guest has got of it, until that shows that it isn't a web browser.
    std::optional<std::string> start_;
    bool hasLeft_ = false;    // with input that the guest hasn't read
    bool isIgnored_ = false;  // the guest doesn't read it, so the next peer need not wait
    Descriptor earlierPeer_;  // was ignored; its input comes first
    bool wantsInput_ = false;
    std::vector<uint8_t> waiting_;
    bool isPrinter_ = false;
    bool isStalled_ = false;  // the peer takes nothing, so the guest doesn't wait for it
    // Since the timer last ran.
    bool guestHasRead_ = false;
    bool peerHasRead_ = false;
    bool timerActive_ = false;
    uint32_t failedReads_ = 0;
    uint32_t failedWrites_ = 0;
    std::unique_ptr<RawTerminal> terminal_;
    // A serial line of the host has a name by which programs lock it.
    enum class LineLock { None, Held, Awaited, OfOthers };
    std::string lineName_;
    LineLock lineLock_ = LineLock::None;

    struct {
        sockaddr_storage address;
        socklen_t length = 0;  // none: the port doesn't connect to a program
        uid_t user;            // of a Unix socket
    } server_ = {};
    struct {
        Descriptor socket;
        int numCalls;  // since it was connected
    } attempt_ = {};   // to connect to it again
    struct {
        std::vector<std::string> hosts;  // none: it is a client, or listens
        std::string port;
    } awaited_;
    std::vector<Descriptor> listeners_;  // "localhost" is an address of IPv4 and one of IPv6
    Descriptor arrivals_;  // an epoll instance, readable when a peer has come to any of them
    std::string listenerPath_;
    bool isForOwnUser_ = false;
    uint32_t refusedPeers_ = 0;

    Watch readWatch_;
    Watch writeWatch_;
    Watch listenWatch_;
    Watch departureWatch_;
};
