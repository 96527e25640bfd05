// Sockets between programs in the guest and this process: streams, and datagrams (vsockDgram.cc).
// Options, and what is ready, are in vsockOptions.cc.
//
// Of streams, either side listens on ports, and the other connects. Control packets are datagrams
// of the device "vmci0", data moves through queues in guest memory
// (devices/crosstalk/vmciQueuePair.h), which the guest allocates. A connection is made in these
// steps:
//
//     client    REQUEST    size of the queues that it would like
//     listener  NEGOTIATE  the size that holds
//     client    OFFER      the queues' handle
//     listener  ATTACH     connected
//
// The guest allocates the queues before it offers them. When the process is the client it offers a
// new handle, and the guest allocates the queues under that before it answers.
//
// REQUEST2 and NEGOTIATE2 add how the two ends wake each other (vsockNotify.h).
//
// The default device lock guards everything here and is held for all calls and callbacks. Nothing
// waits.
#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <list>
#include <memory>
#include <span>
#include <vector>

#include "devices/crosstalk/vmciQueuePair.h"
#include "devices/vsock/vsockNotify.h"

// Control packets are datagrams with 32 bytes:
//
//     offset  size  field
//     0       1     version, 1
//     1       1     type
//     2       2     ways of waking each other, a bit each; of REQUEST2 and NEGOTIATE2, else 0
//     4       4     the sender's port
//     8       4     the receiver's port
//     12      4     0
//     16      16    argument: a size of 8 bytes, a queue pair's handle, what is shut down, or a
//                   generation and an offset in a queue; else 0
enum VSockPacketType : uint8_t {
    VSOCK_PACKET_INVALID = 0,
    VSOCK_PACKET_REQUEST = 1,
    VSOCK_PACKET_NEGOTIATE = 2,
    VSOCK_PACKET_OFFER = 3,
    VSOCK_PACKET_ATTACH = 4,
    VSOCK_PACKET_WROTE = 5,
    VSOCK_PACKET_READ = 6,
    VSOCK_PACKET_RESET = 7,
    VSOCK_PACKET_SHUTDOWN = 8,
    VSOCK_PACKET_WAITING_WRITE = 9,
    VSOCK_PACKET_WAITING_READ = 10,
    VSOCK_PACKET_REQUEST2 = 11,
    VSOCK_PACKET_NEGOTIATE2 = 12,
};
struct VSockPacket {
    VSockPacketType type = VSOCK_PACKET_INVALID;
    uint16_t protocols = 0;
    uint64_t argument[2] = {};
};

struct VSockAddress {
    uint32_t context = kVMCINoId;
    uint32_t port = kVMCINoId;
    bool operator==(const VSockAddress&) const = default;
};

enum class VSockType : uint32_t { Stream = 1, Datagram = 2 };

enum class VSockState : uint32_t {  // as checkpoints have it
    Free = 0,
    Unconnected = 1,
    Connecting = 2,
    Connected = 3,
    Disconnecting = 4,
    Closed = 5,
    Listening = 255,
};
enum VSockShutdown : uint32_t { VSOCK_SHUTDOWN_RECEIVE = 1, VSOCK_SHUTDOWN_SEND = 2 };

enum VSockEvents : uint32_t {
    VSOCK_EVENT_READABLE = 0x1,
    VSOCK_EVENT_WRITABLE = 0x2,
    VSOCK_EVENT_ACCEPT = 0x8,
    VSOCK_EVENT_CONNECTED = 0x10,
    VSOCK_EVENT_CLOSED = 0x20,  // the peer sends no more; what it has sent can still be read
};
// On a virtual CPU's thread or in the poll loop. It may not release the socket.
using VSockEventFn = void (*)(void* data, uint32_t events);

// What owners can set. Connections have their listener's.
struct VSockOptions {
    uint64_t minQueueSize = 128;  // of streams
    uint64_t maxQueueSize = 262'144;
    uint32_t connectTimeoutMs = 2000;
    uint32_t receiveBuffer = 69'632;  // of datagrams: bytes that wait, with their headers
    // Kept for the owner alone: nothing here waits.
    uint32_t sendBuffer = 69'632;
    uint32_t receiveTimeout = 0;
    uint32_t sendTimeout = 0;
    uint32_t debug = 0;
};

struct VSockDatagram {
    VSockAddress source;
    std::vector<uint8_t> payload;
};

struct VSockSocket;
using VSockRef = std::shared_ptr<VSockSocket>;

struct VSockSocket {
    VSockType type = VSockType::Stream;
    VSockOptions options;
    VSockState state = VSockState::Unconnected;
    VSockAddress local;
    VSockAddress remote;
    uint32_t shutdown = 0;  // VSockShutdown
    uint32_t peerShutdown = 0;
    uint64_t queueSize = 262'144;  // of each direction; before there is a connection, the wish
    VMCIQueuePairRef queuePair;
    std::vector<uint8_t> rest;  // what the guest had sent when it took the queues back
    size_t restRead = 0;
    VSockNotify notify;
    VSockEventFn onEvent = nullptr;
    void* data = nullptr;

    // Of listeners.
    uint32_t backlog = 0;
    std::deque<VSockRef> accepted;  // not taken yet
    // Of connections that are being made.
    VSockSocket* listener = nullptr;  // null: the guest has the listener
    std::chrono::steady_clock::time_point deadline;
    VMCIHandle offered = kVMCINoHandle;  // to the guest
    bool triesOlder = false;             // the guest didn't know REQUEST2
    bool expectsReset = false;           // of that request
    int error = 0;                       // why there is no connection: an errno

    // Of datagram sockets.
    std::deque<VSockDatagram> received;
    size_t receivedBytes = 0;  // as options.receiveBuffer counts them
};

// Both return a VMCIError. Without the device there are no sockets.
[[nodiscard]] int32_t VSock_Start();
void VSock_Stop();

// Most calls return 0 or an errno, and sockets only with 0.
//
// ENETUNREACH without the device.
[[nodiscard]] int VSockSocket_Create(VSockType type, VSockRef* socket);
// Gives the socket a port of this process; kVMCINoId lets the call choose. EADDRINUSE when the port
// has an owner.
//
// A datagram socket's port is the resource of the device that the guest sends to. There are 16, and
// all but one belong to the device and to other services: that one is what the call chooses. When
// it is taken the call fails with EADDRNOTAVAIL, as it does for ports that aren't resources.
[[nodiscard]] int VSockSocket_Bind(const VSockRef& socket, uint32_t port);
// Lets the guest connect to a bound stream socket. One that is restored from a checkpoint and has
// no owner yet hands over its connections.
[[nodiscard]] int VSockSocket_Listen(const VSockRef& socket, uint32_t backlog);
// Begins to connect to a port of the guest. VSOCK_EVENT_CONNECTED follows, or VSOCK_EVENT_CLOSED
// with `error` set, after options.connectTimeoutMs at the latest. A datagram socket only notes
// where its datagrams go.
[[nodiscard]] int VSockSocket_Connect(const VSockRef& socket, uint32_t port);
// EAGAIN when no connection waits.
[[nodiscard]] int VSockSocket_Accept(VSockSocket* listener, VSockRef* socket);
// EINVAL without a port, ENOTCONN without a peer.
[[nodiscard]] int VSockSocket_GetLocalAddress(const VSockSocket& socket, VSockAddress* address);
[[nodiscard]] int VSockSocket_GetPeerAddress(const VSockSocket& socket, VSockAddress* address);
// Ends one direction of a connection, or both (VSockShutdown). The guest still reads what was sent.
// ENOTCONN without a connection, ENOBUFS when the guest can't be told.
[[nodiscard]] int VSockSocket_Shutdown(VSockSocket* socket, uint32_t what);
void VSockSocket_SetEventCallback(VSockSocket* socket, VSockEventFn onEvent, void* data);
// Closes it. The guest's program reads what was sent, then the end.
void VSockSocket_Release(const VSockRef& socket);

// Bytes moved; 0 when there are none or no room, and the socket will tell when that changes. Less
// than 0: an errno, negated. Reading after the end gives -EPIPE, as does writing to a closed peer.
int64_t VSockSocket_Recv(VSockSocket* socket, std::span<uint8_t> buffer);
int64_t VSockSocket_Send(VSockSocket* socket, std::span<const uint8_t> data);

// Datagrams to a port of the guest, or with kVMCINoId to the one that the socket is connected to.
// An unbound socket is bound first. EMSGSIZE above kVSockMaxDatagram bytes, ENOBUFS when the guest
// has too many to read.
inline constexpr size_t kVSockMaxDatagram = kVMCIMaxDatagram - kVMCIDatagramHeader;
[[nodiscard]] int VSockSocket_SendTo(const VSockRef& socket, uint32_t port,
                                     std::span<const uint8_t> payload);
enum class VSockTake { Remove, Peek };
// The payload's length, which may be 0, or an errno, negated: -EAGAIN when nothing has come. With
// -EMSGSIZE `buffer` has the payload's beginning and the rest is lost.
int64_t VSockSocket_RecvFrom(VSockSocket* socket, std::span<uint8_t> buffer, VSockTake take,
                             VSockAddress* source);

enum VSockReady : uint32_t { VSOCK_READY_READ = 1, VSOCK_READY_WRITE = 2, VSOCK_READY_ERROR = 4 };
// Which of `interest` (VSockReady) holds. The socket will tell when the others change.
uint32_t VSockSocket_Poll(VSockSocket* socket, uint32_t interest);

enum class VSockLevel : uint32_t { Stream = 0, Socket = 1 };
enum VSockOption : uint32_t {  // 32 bits each, unless said otherwise
    // VSockLevel::Stream. Sizes have 64 bits. Each keeps minimum <= size <= maximum by moving the
    // others.
    VSOCK_STREAM_QUEUE_SIZE = 0,
    VSOCK_STREAM_MIN_QUEUE_SIZE = 1,
    VSOCK_STREAM_MAX_QUEUE_SIZE = 2,
    VSOCK_STREAM_CONNECT_TIMEOUT = 6,  // milliseconds
    // VSockLevel::Socket.
    VSOCK_SOCKET_DEBUG = 1,
    VSOCK_SOCKET_REUSE_ADDRESS = 2,  // no effect; can't be read
    VSOCK_SOCKET_TYPE = 3,           // VSockType; can't be set
    VSOCK_SOCKET_ERROR = 4,          // an errno, which reading clears; can't be set
    VSOCK_SOCKET_BROADCAST = 6,      // always 0; can't be set
    VSOCK_SOCKET_SEND_BUFFER = 7,
    VSOCK_SOCKET_RECEIVE_BUFFER = 8,  // 128 to 131,072 of datagram sockets
    VSOCK_SOCKET_RECEIVE_TIMEOUT = 20,
    VSOCK_SOCKET_SEND_TIMEOUT = 21,
};
// ENOPROTOOPT for an option that there isn't, EINVAL for a value of the wrong length.
[[nodiscard]] int VSockSocket_GetOption(VSockSocket* socket, VSockLevel level, uint32_t option,
                                        std::span<uint8_t> value);
[[nodiscard]] int VSockSocket_SetOption(VSockSocket* socket, VSockLevel level, uint32_t option,
                                        std::span<const uint8_t> value);

// Of vsockDgram.cc, for the calls above.
[[nodiscard]] int VSockBindDatagrams(const VSockRef& socket, uint32_t port);
void VSockReleaseDatagrams(const VSockRef& socket);
void VSockReleaseAllDatagrams();

// For vsockNotify.cc. False when the guest has no room for the packet.
bool VSockSendPacket(const VSockSocket& socket, const VSockPacket& packet);

// For vsockCheckpoint.cc: listeners, connections being made, and connected sockets.
std::list<VSockRef>& VSockSockets();
void VSockWatchDeadlines();
// Resets restored connections whose owners haven't come back.
void VSockDropOrphans();
