// The socket of the management server: clients that talk to the machine in frames.
//
// Clients pass their end of a connection to the process through the socket "qev-zorad-fd" in its
// directory (lib/connect/cnxUnix.h), whose permissions keep other users out. A frame is a header of
// six numbers of 64 bits, little-endian, and what they announce:
//
//     offset  size
//          0     8  opcode, see ZoradOpcode
//          8     8  the client's number for the request, which its answers repeat, or 0
//         16     8  bytes of the module's name, with its NUL; 0: there is none. So also:
//         24     8  bytes of the operation's name
//         32     8  bytes of an id that names the request in logs
//         40     8  bytes of the data
//         48        the four parts, in this order
//
// A frame that breaks these rules, or is larger than 64 MiB, ends its connection.
//
// Any thread may call, unless said otherwise.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

struct MsgList;
struct ZoradTransportClient;

enum ZoradOpcode : uint64_t {
    ZORAD_STARTED = 0,  // to a client whose socket the process was started with; nothing follows
    ZORAD_CALL = 1,     // from the client: module, operation, perhaps an id, and packed arguments
    ZORAD_STATUS = 2,   // answers it: module, and a packed ZoradTransportStatus
    ZORAD_GET_FIELDS = 3,  // from the client: module
    ZORAD_FIELDS = 4,   // answers it as ZORAD_STATUS, with the packed fields in the status's data
    ZORAD_NOTIFY = 5,   // from the client: module. Asks to hear of the next change of its fields
    ZORAD_CHANGED = 6,  // module: its fields have changed
    ZORAD_IS_UI = 7,    // from the client; nothing follows. A user interface shows messages
};

// A request of a client. The texts and the data live until the call returns. Runs in the poll loop.
struct ZoradFrame {
    ZoradOpcode opcode;  // ZORAD_CALL, ZORAD_GET_FIELDS or ZORAD_NOTIFY
    uint64_t sequence;
    std::string_view device;     // never empty
    std::string_view operation;  // "queryFields" with ZORAD_GET_FIELDS, empty with ZORAD_NOTIFY
    std::string_view operationId;
    std::span<const uint8_t> data;
};
using ZoradFrameFn = void (*)(const std::shared_ptr<ZoradTransportClient>& client,
                              const ZoradFrame& frame);

// Listens, and takes over a connected descriptor (-1: none) whose peer is a user interface if
// `isUI` says so. Main thread, as the end.
void ZoradTransport_ServerInit(int fd, bool isUI, ZoradFrameFn request);
void ZoradTransport_ServerDestroy();
bool ZoradTransport_ServerIsInitialized();

// With `pauseClients`, the machine is off between two runs: new clients wait, and the requests of
// connected ones stay in their sockets. Without, new clients are refused by the host from now on.
// False when something went wrong; clients that can't go on are closed. Main thread.
bool ZoradTransport_ServerStopListen(bool pauseClients);
bool ZoradTransport_ServerResumeListen();
// The process ends: clients can't send any more, and all that they have sent has come in when this
// returns. Answers still go out.
void ZoradTransport_ServerEndIntake();

bool ZoradTransport_ServerIsConnected(const std::shared_ptr<ZoradTransportClient>& client);
unsigned ZoradTransport_ServerNumClients();
unsigned ZoradTransport_ServerNumUIClients();  // user interfaces that aren't paused

enum class ZoradReplyStatus : int32_t { Done = 0, InProgress = 1, Error = 2 };
struct ZoradReply {
    uint64_t sequence;
    std::string_view device;
    std::string_view operationId;  // empty: none
    ZoradReplyStatus status;
    uint64_t current = 0;  // of InProgress
    uint64_t maximum = 0;
    const MsgList* messages = nullptr;  // may be null; the newest is its first
    std::span<const uint8_t> data;
};
// Queues the answer. False when the client has gone.
bool ZoradTransport_ServerSendResponse(const std::shared_ptr<ZoradTransportClient>& client,
                                       const ZoradReply& reply);
// Tells all clients that the module has changed. False when one couldn't be told.
bool ZoradTransport_ServerSendPublish(std::string_view device);
// Waits until queued answers are on their way, for at most `timeoutMs`.
void ZoradTransport_ServerFlush(int timeoutMs);
