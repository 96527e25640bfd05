// Virtual channels: many prioritised message streams between two programs, over one connection or
// several, that live on through a reconnect.
//
// An instance holds listeners and sessions. A session is the connection to one peer; its two ends
// run over transports that their programs provide. Either end opens channels by name, and a
// listener of the other end accepts them:
//
//     KBZLIB_Init({.name = "viewer", .poll = {...}}, &instance);
//     KBZLIB_CreateListenerInstance(instance, 0, KBZ_ANY_SESSION, "clipboard*", &events, me,
//                                   &listener);
//     KBZLIB_ActivateListener(listener);
//     KBZLIB_OpenSession(instance, transport, 7, sessionEvents, me, &session);
//     KBZLIB_AddSocket(session, socket);  // of a multi-protocol session, at any time
//     KBZLIB_StartSession(session);
//         onConnect: KBZLIB_OpenChannel(listener, "clipboard-text", connection, ...)
//         onOpen:    KBZLIB_Send(channel, ...)
//
// Messages of a channel arrive whole, once and in order. When both ends have set
// "kbz.channelResync", they also do so across reconnects: a message stays with its sender until the
// peer has it. Without it, what was on its way when the connection broke is lost.
//
// Threads: every call may be made on any thread, also in callbacks, with locks of a rank below
// kKbzSessionLockRank held. Callbacks run on the instance's poll service with no lock of the
// library held, those of one plug-in one after another in the order of their events. After a
// channel's, listener's or session's onClose its handle is gone, unless the program has added a
// reference.
//
// Loaded plug-ins call most of this through the table KbzIntf, hence its C types.
//
// The files behind this header: kbzSession.h (the records, locks and inner calls), kbzLib.cc
// (instances, listeners, channels), kbzEvents.cc (callbacks and timers), kbzSend.cc (who sends
// next), kbzChunk.cc (framing), kbzCtrl.cc (the control channel), kbzAsockBackend.h (sockets),
// kbzBandwidthDetection.h, kbzDebug.h (names, dumps, trace files), kbzPluginLoader.h, kbzProxy.h.
//
// Programs that carry a remote display over virtual channels use it: its server and its clients.
// This program doesn't link it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

struct AsyncSocket;
struct MXUserRecLock;

struct KbzInstance;
struct KbzListener;
struct KbzSession;
struct KbzChannel;
struct KbzOpenChan;  // a peer's request to open a channel

// Locks of this rank and above must not be held in calls of the library, and sockets have lower
// ones.
inline constexpr uint32_t kKbzSessionLockRank = 0xf0007010;

enum KbzStatus : int32_t {
    KBZ_SUCCESS = 0,
    KBZ_FAILURE = 1,
    KBZ_NO_MEMORY = 2,
    KBZ_INVALID_ARGUMENT = 3,
    KBZ_INVALID_STATE = 4,
    KBZ_CLOSED = 5,
    KBZ_PROTOCOL_ERROR = 6,
    KBZ_TRANSPORT_ERROR = 7,
    KBZ_REJECTED = 8,
    KBZ_TIMED_OUT = 9,
    KBZ_NO_COMMON_VERSION = 10,
    KBZ_NOT_FOUND = 13,  // no such session, or no socket
};

inline constexpr int32_t KBZ_ANY_SESSION = -1;
inline constexpr uint32_t KBZ_MAX_CHANNEL_NAME = 255;
inline constexpr uint32_t KBZ_MAX_OPEN_DATA = 4096;
inline constexpr uint32_t KBZ_MAX_MESSAGE = 1u << 26;  // bytes

enum KbzChannelCloseReason : uint32_t {
    KBZ_CHANNEL_CLOSE_NORMAL = 0,
    KBZ_CHANNEL_CLOSE_ERROR = 1,
    KBZ_CHANNEL_CLOSE_SESSION_ENDED = 2,
    KBZ_CHANNEL_CLOSE_REJECTED = 3,
};

enum KbzSessionCloseReason : uint32_t {
    KbzSessionCloseInvalid = 0,
    KbzSessionCloseNormal = 1,
    KbzSessionCloseNetworkDisconnect = 2,
    KbzSessionClosePeerRejected = 3,
};

// ---- Instances -------------------------------------------------------------------------------

using KbzPollFn = void (*)(void* clientData);

// The timers of the program's poll loop. Both return 0 on success. They are called with locks of
// the library held, and call nothing of it. `remove` fails when a one-shot has begun to run.
struct KbzPollHooks {
    int (*callback)(KbzPollFn fn, void* clientData, bool periodic, uint64_t delayUs) = nullptr;
    int (*remove)(KbzPollFn fn, void* clientData, bool periodic) = nullptr;
};

enum KbzInitFlags : uint32_t {
    KBZ_INIT_MAIN = 0x1,             // the process's one main instance
    KBZ_INIT_LOAD_PLUGINS = 0x8,     // with KBZ_INIT_MAIN: runs the plug-in loader
    KBZ_INIT_NO_NATIVE_PEER = 0x20,  // an instance that never opens a session itself
};

struct KbzInitParams {
    uint32_t flags = 0;
    std::string name;
    KbzPollHooks poll;  // without them the library's own thread serves the instance
    void* clientData = nullptr;
};

// With KBZ_INIT_MAIN a second call returns the existing instance, which its first caller ends.
int32_t KBZLIB_Init(const KbzInitParams& params, KbzInstance** instance);
// Closes what is left of the instance at once and runs the callbacks that this leads to, in the
// calling thread; none runs afterwards. Waits for callbacks that are running on other threads.
int32_t KBZLIB_Uninit(KbzInstance* instance);

// ---- Sessions --------------------------------------------------------------------------------

enum KbzTransportFlags : uint32_t {
    // This end waits for the other's first message, answers with its choice, and numbers the
    // channels that it opens 3, 5, 7 (the other end 2, 4, 6). Just one of the two ends has it.
    KBZ_TRANSPORT_BE_AGENT_SIDE = 0x2,
    // Sends are completed by the library's own transport only; the program's completions are
    // refused.
    KBZ_TRANSPORT_BE_ENABLE_FORCE_CANCEL_SAFE_IO = 0x4,
    KBZ_TRANSPORT_BE_MULTI_PROTOCOL = 0x8,   // the library's own transport, over KBZLIB_AddSocket
    KBZ_TRANSPORT_BE_CHANNEL_RESYNC = 0x10,  // as if "kbz.channelResync" was set
    KBZ_TRANSPORT_BE_CONCURRENT = 0x20,      // TCP and a second socket side by side
};

struct KbzNetworkStats {
    double bandwidthBytesPerSecond;
    double rttSeconds;
    double rttVarianceSeconds;
    double packetLossPercent;
    uint32_t queuedBytes;
    uint32_t inFlightBytes;
};

// A reliable byte stream. A multi-protocol session needs only the flags. The functions are called
// without locks of the library; `send` one at a time.
struct KbzTransport {
    void* clientData = nullptr;
    // Start to send or receive and return 0; the outcome goes to
    // KBZLIB_SessionTransportSendComplete or RecvComplete, once, with the same context, on any
    // thread, also before the call returns.
    int32_t (*send)(const void* buffer, uint32_t length, void* context, void* clientData) = nullptr;
    int32_t (*recv)(void* buffer, uint32_t length, void* context, void* clientData) = nullptr;
    // Completes what is on its way before it returns; no call follows.
    void (*close)(void* clientData) = nullptr;
    int32_t (*getNetworkStats)(KbzNetworkStats* stats, void* clientData) = nullptr;  // may be null
    uint32_t flags = 0;        // KbzTransportFlags
    uint32_t maxInFlight = 0;  // sends that may be on their way; 0 is the library's choice
};

// All may be null. `onClose` is the last one.
struct KbzSessionEvents {
    void (*onEstablished)(KbzSession* session, void* clientData) = nullptr;
    // The session has failed for good and is to be closed.
    void (*onError)(KbzSession* session, int32_t status, void* clientData) = nullptr;
    void (*onClose)(KbzSession* session, uint32_t reason, void* clientData) = nullptr;
};

// `sessionId` is above 0 and the same at both ends. Bit 0x40000000 marks a shadow session, whose
// index is in bits 24 to 27.
int32_t KBZLIB_OpenSession(KbzInstance* instance, const KbzTransport& transport, int32_t sessionId,
                           const KbzSessionEvents& events, void* clientData, KbzSession** session);
int32_t KBZLIB_StartSession(KbzSession* session);

enum KbzCloseConfig : uint32_t {
    KBZ_CLOSE_IN_SEQUENCE = 0,  // after all that was sent, and together with the peer
    KBZ_CLOSE_AT_ONCE = 1,
};
struct KbzCloseParams {
    uint32_t reason = 0;  // KbzSessionCloseReason
    uint32_t config = KBZ_CLOSE_IN_SEQUENCE;
};
int32_t KBZLIB_CloseSession(KbzSession* session, const KbzCloseParams& params);

// Completions of a KbzTransport: status 0, or the failure of the connection.
int32_t KBZLIB_SessionTransportSendComplete(void* context, int32_t status, const void* buffer,
                                            uint32_t length);
int32_t KBZLIB_SessionTransportRecvComplete(void* context, int32_t status, void* buffer,
                                            uint32_t length);

// A connected socket for a multi-protocol session, which closes it; one that is refused stays the
// caller's. `lock` is the socket's own. The callbacks run on the poll service.
struct KbzSocket {
    AsyncSocket* asock = nullptr;
    MXUserRecLock* lock = nullptr;
    // The session has lost its sockets, and waits for new ones.
    void (*onError)(int error, int32_t sessionId, void* clientData) = nullptr;
    void* onErrorData = nullptr;
    // Data has begun to flow.
    void (*onDataSockActivated)(AsyncSocket* asock, int32_t sessionId, bool isControlAsock,
                                void* clientData) = nullptr;
    void* onDataSockActivatedData = nullptr;
    // Fills a KbzAuxFlowProviderInfo (kbzAsockBackend.h).
    bool (*getAuxFlowInfo)(void* record, uint32_t size, void* clientData) = nullptr;
    void* getAuxFlowInfoData = nullptr;
    bool isEndToEndConnection =
        false;                   // it reaches the peer directly and measures its own bandwidth
    bool isControlAsock = true;  // TCP
    bool isDataAsock = true;     // data may flow at once (the client's side)
};
int32_t KBZLIB_AddSocket(KbzSession* session, const KbzSocket& socket);

// When a session with concurrent transports moves its data to the other socket. Set on the agent's
// side before the session starts, once; the peer learns it.
struct KbzSwitchPolicyValues {
    double switchPollPeriodMS = 1000;
    double beatToTcpBwKbps = 0;
    double beatToTcpPktLossPercentage = 0;
    double beatToTcpRttMS = 0;
    double beatToTcpRttVarPercentage = 0;
    double tcpToBeatBwKbps = 0;
    double tcpToBeatRttVarPercentage = 0;
    double tcpToBeatRttMS = 0;
    uint32_t beatToTcpThreshold = 0;  // polls in a row
    uint32_t tcpToBeatThreshold = 0;
    bool isSwitchingAlwaysEnabled = false;
    int32_t switchCountMax = -1;  // -1: no limit
};
int32_t KBZLIB_SetTransportSwitchPolicy(KbzSession* session, const KbzSwitchPolicyValues& policy);

// ---- What plug-ins call too ------------------------------------------------------------------

extern "C" {

struct KbzVersion {
    uint16_t major;
    uint16_t minor;
};

// Entries may be null. `connection` is the session, as KBZLIB_OpenChannel takes it, `caps` what
// both ends can do (KbzCaps in kbzSession.h).
struct KbzListenerEvents {
    void (*onConnect)(const char* name, KbzListener* listener, void* connection, uint32_t caps,
                      int32_t sessionId, void* clientData);
    // The peer opens the channel `name`. The request is answered with Accept or Reject, once, at
    // any time.
    void (*onPeerOpen)(const char* name, KbzListener* listener, KbzOpenChan* request, uint32_t caps,
                       int32_t sessionId, const void* data, uint32_t length, void* clientData);
    void (*onClose)(KbzListener* listener, void* clientData);
    void (*onDisconnect)(KbzListener* listener, int32_t sessionId, void* clientData);
};

enum KbzRecvFlags : uint32_t {
    KBZ_RECV_POSTED = 0x1,  // the buffer is the one of KBZLIB_RecvBuffer
};

struct KbzChannelEvents {
    // KBZ_SUCCESS, or the last event of a channel that didn't come about.
    void (*onOpen)(KbzChannel* channel, int32_t status, const void* data, uint32_t length,
                   void* clientData);
    void (*onClose)(KbzChannel* channel, uint32_t reason, void* clientData);
    // The buffer of a send is free again.
    void (*onSendComplete)(KbzChannel* channel, int32_t status, void* buffer, uint32_t length,
                           void* clientData, void* msgClientData, uint64_t messageId);
    // With resync: the peer has received that many more bytes.
    void (*onDelivered)(KbzChannel* channel, uint64_t length, void* clientData);
    // A message, whose buffer goes back with KBZLIB_RecvComplete.
    void (*onRecv)(KbzChannel* channel, uint32_t flags, void* buffer, uint32_t length,
                   void* clientData);
};

// `name` is a channel's name, or the beginning of many and a "*"; case doesn't matter. `plugin` (0
// to 31) tells in whose queue the events go, 0 is the program's own.
int32_t KBZLIB_CreateListenerInstance(KbzInstance* instance, uint32_t plugin, int32_t sessionId,
                                      const char* name, const KbzListenerEvents* events,
                                      void* clientData, KbzListener** listener);
// The same on the main instance.
int32_t KBZLIB_CreateListener(uint32_t plugin, int32_t sessionId, const char* name,
                              const KbzListenerEvents* events, void* clientData,
                              KbzListener** listener);
int32_t KBZLIB_ActivateListener(KbzListener* listener);
int32_t KBZLIB_CloseListener(KbzListener* listener);  // its channels stay
int32_t KBZLIB_AddRefListener(KbzListener* listener);
int32_t KBZLIB_ReleaseListener(KbzListener* listener);
int32_t KBZLIB_GetListenerSessionId(KbzListener* listener, int32_t* sessionId);

enum KbzOpenFlags : uint32_t {
    KBZ_OPEN_BY_SESSION_ID = 0x80,  // `connection` is a session id, not a session
    KBZ_ACCEPT_PAUSED = 0x100,      // the opener hears of it at KBZLIB_ResumeChannel
};

// The name agrees with the listener's. `priority` (1 to 65535) is the channel's share of the line
// beside the other channels. `timeoutMs` is how long the peer may take to accept; 0 has no limit.
int32_t KBZLIB_OpenChannel(KbzListener* listener, const char* name, void* connection,
                           const KbzChannelEvents* events, uint32_t priority, uint32_t timeoutMs,
                           uint32_t flags, const void* data, uint32_t length, void* clientData,
                           uint32_t* channelId);
int32_t KBZLIB_AcceptChannel(KbzOpenChan* request, uint32_t flags, const KbzChannelEvents* events,
                             const void* data, uint32_t length, void* clientData,
                             uint32_t* channelId);
int32_t KBZLIB_RejectChannel(KbzOpenChan* request, uint32_t reason, const void* data,
                             uint32_t length);
int32_t KBZLIB_ResumeChannel(KbzChannel* channel, const void* data, uint32_t length);
// What was sent before still arrives with reason 0; with reason 1 only what is already on its way.
int32_t KBZLIB_CloseChannel(KbzChannel* channel, uint32_t reason);
int32_t KBZLIB_AddRefChannel(KbzChannel* channel);
int32_t KBZLIB_ReleaseChannel(KbzChannel* channel);
int32_t KBZLIB_GetChannelId(KbzChannel* channel, uint32_t* channelId);
int32_t KBZLIB_GetChannelName(KbzChannel* channel, char* name, uint32_t size);
int32_t KBZLIB_GetChannelSessionId(KbzChannel* channel, int32_t* sessionId);
int32_t KBZLIB_GetChannelPriority(KbzChannel* channel, uint32_t* priority);
int32_t KBZLIB_SetFeatureName(KbzListener* listener, KbzChannel* channel, const char* featureName);

// Queues a message of 1 to KBZ_MAX_MESSAGE bytes. After success the buffer stays as it is until
// onSendComplete. `flags` and `reserved` are 0; `messageId` may be null.
int32_t KBZLIB_Send(KbzChannel* channel, uint32_t flags, uint32_t reserved, void* buffer,
                    uint32_t length, void* msgClientData, uint64_t* messageId);
// Gives back the buffer of an onRecv. A session whose program keeps more than about 512 MiB fails.
int32_t KBZLIB_RecvComplete(KbzChannel* channel, void* buffer);
// Posts a buffer that gathers messages one behind the other, whole or in pieces, and comes with
// onRecv as soon as it holds `minimum` bytes. What finds no room comes in buffers of the library.
int32_t KBZLIB_RecvBuffer(KbzChannel* channel, void* buffer, uint32_t length, uint32_t minimum);
int32_t KBZLIB_CancelRecvBuffer(KbzChannel* channel, uint32_t* received);  // takes it back

int32_t KBZLIB_GetConnectSessionId(void* connection, int32_t* sessionId);
int32_t KBZLIB_GetCurrentProcessSessionId(int32_t* sessionId);

enum KbzInfoType : uint32_t {
    KBZ_INFO_SESSION = 2,  // KbzSessionInfo
};
struct KbzSessionInfo {
    int32_t sessionId;  // in: which session
    uint32_t state;     // KbzSessionState in kbzSession.h
    uint64_t sentBytes;
    uint64_t recvedBytes;
    double rateBytesPerSecond;  // 0 when it isn't measured
    double minRttSeconds;
};
// Asks the main instance. KBZ_INVALID_ARGUMENT for a type that there isn't.
int32_t KBZLIB_GetInfo(uint32_t type, uint32_t id, void* buffer, uint32_t size, void* extra);
int32_t KBZLIB_GetPlatformIdFromKbzSessionId(const int32_t* sessionId);  // -128 when unknown

// A group message channel among the nodes of a proxy: kbzProxy.h.
struct KbzMsgChannel;
#pragma pack(push, 1)
struct KbzMsgChannelDesc {
    uint32_t word;  // the opener's own, carried along
    char name[255];
    char featureName[255];
};
#pragma pack(pop)
static_assert(sizeof(KbzMsgChannelDesc) == 514);
struct KbzMsgChannelInfo {
    int32_t sessionId;
    uint32_t unused;
    KbzMsgChannelDesc desc;
    uint32_t nodeId;
    uint64_t msgChannelId;
};
static_assert(offsetof(KbzMsgChannelInfo, nodeId) == 524 && sizeof(KbzMsgChannelInfo) == 536);
struct KbzMsgChannelEvents {
    void (*reserved)();  // never called
    void (*onRecv)(KbzMsgChannel* channel, uint64_t group, uint64_t srcMsgChannelId,
                   const void* data, uint32_t length, void* clientData);
    void (*onOpen)(KbzMsgChannel* channel, uint32_t refused, uint64_t msgChannelId,
                   void* clientData);
};

// What plug-ins and proxies reach the library through. The caller sets `length` to the size of its
// record; a version has the slots up to its end and leaves the rest alone.
struct KbzIntf {
    uint64_t length;
    uint16_t major;
    uint16_t minor;
    // 1.0. The listener's events have no onDisconnect in 1.0 and 1.1.
    int32_t (*CreateListenerInstance)(int32_t sessionId, const char* name,
                                      const KbzListenerEvents* events, void* clientData,
                                      KbzListener** listener);
    decltype(&KBZLIB_ActivateListener) ActivateListener;
    decltype(&KBZLIB_CloseListener) CloseListener;
    decltype(&KBZLIB_AddRefListener) AddRefListener;
    decltype(&KBZLIB_ReleaseListener) ReleaseListener;
    decltype(&KBZLIB_GetListenerSessionId) GetListenerSessionId;
    decltype(&KBZLIB_OpenChannel) OpenChannel;
    decltype(&KBZLIB_AcceptChannel) AcceptChannel;
    decltype(&KBZLIB_RejectChannel) RejectChannel;
    decltype(&KBZLIB_ResumeChannel) ResumeChannel;
    decltype(&KBZLIB_CloseChannel) CloseChannel;
    decltype(&KBZLIB_AddRefChannel) AddRefChannel;
    decltype(&KBZLIB_ReleaseChannel) ReleaseChannel;
    decltype(&KBZLIB_GetChannelId) GetChannelId;
    decltype(&KBZLIB_GetChannelName) GetChannelName;
    decltype(&KBZLIB_GetChannelSessionId) GetChannelSessionId;
    decltype(&KBZLIB_Send) Send;
    decltype(&KBZLIB_RecvComplete) RecvComplete;
    decltype(&KBZLIB_GetConnectSessionId) GetConnectSessionId;
    // 1.1
    decltype(&KBZLIB_GetChannelPriority) GetChannelPriority;
    // 1.2
    decltype(&KBZLIB_GetCurrentProcessSessionId) GetCurrentProcessSessionId;
    decltype(&KBZLIB_GetInfo) GetInfo;
    // 1.3
    decltype(&KBZLIB_RecvBuffer) RecvBuffer;
    decltype(&KBZLIB_CancelRecvBuffer) CancelRecvBuffer;
    // 1.4
    decltype(&KBZLIB_SetFeatureName) SetFeatureName;
    // 1.5
    int32_t (*CreateListener)(const int32_t* sessionId, const char* name,
                              const KbzListenerEvents* events, void* clientData,
                              KbzListener** listener);
    decltype(&KBZLIB_GetPlatformIdFromKbzSessionId) GetPlatformIdFromKbzSessionId;
    // 2.0. They work behind a proxy only (kbzProxy.h); the library's own return 1 and false.
    int32_t (*OpenMsgChannel)(const int32_t* sessionId, const KbzMsgChannelEvents* events,
                              void* clientData, KbzMsgChannelDesc desc);
    int32_t (*CloseMsgChannel)(KbzMsgChannel* channel);
    int32_t (*SendMsgChannel)(KbzMsgChannel* channel, uint64_t group, const void* data,
                              uint32_t length);
    int32_t (*GetMsgChannelInfo)(const int32_t* sessionId, uint64_t msgChannelId,
                                 KbzMsgChannelInfo* info);
    bool (*CompareSerializedIdToKbzSessionId)(const int32_t* sessionId, const char* serializedId);
};
static_assert(offsetof(KbzIntf, CreateListenerInstance) == 16 &&
              offsetof(KbzIntf, GetConnectSessionId) == 160 &&
              offsetof(KbzIntf, GetChannelPriority) == 168 && offsetof(KbzIntf, GetInfo) == 184 &&
              offsetof(KbzIntf, CancelRecvBuffer) == 200 &&
              offsetof(KbzIntf, SetFeatureName) == 208 &&
              offsetof(KbzIntf, GetPlatformIdFromKbzSessionId) == 224 && sizeof(KbzIntf) == 272);

// KBZ_INVALID_ARGUMENT for a version that there isn't, or a table too short for it.
int32_t KBZLIB_GetIntf(uint32_t plugin, const KbzVersion* version, KbzIntf* intf);

}  // extern "C"
