// The records of the virtual-channel library, and the calls between its files.
//
// Locks, in the order in which they are taken:
//   a socket's own lock    guards an AsyncSocket; its callbacks run with it
//   session lock           guards a session with its channels, messages and transports
//   instance lock          guards listeners, event queues and the list of sessions
//   kbzTimerLock           guards the registry of timers (kbzEvents.cc)
// The program's callbacks and transports are called with none of them held, from the poll service:
// whoever has found something to do there posts it. Functions here need the session lock where it
// isn't said otherwise, and reach the session through a reference of their own or their caller's.
#pragma once

#include <array>
#include <deque>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "lib/kbzlib/kbzChunk.h"
#include "lib/kbzlib/kbzLib.h"
#include "lib/kbzlib/kbzObject.h"
#include "lib/lock/userLock.h"

struct KbzAsockBackend;
struct KbzBandwidthDetection;
struct KbzBwdConfig;
struct KbzSwitchPolicy;
struct KbzTraceFiles;

inline constexpr uint32_t kKbzInstanceLockRank = 0xf0007020;
inline constexpr uint32_t kKbzMaxPlugins = 32;  // with the program itself
inline constexpr uint32_t KBZ_CTRL_CHANNEL_ID = 0;
inline constexpr uint32_t KBZ_PROBE_CHANNEL_ID = 1;

// ---- Log lines -------------------------------------------------------------------------------

enum KbzLogLevel : int32_t {
    KBZ_LOG_FATAL = 1,
    KBZ_LOG_ERROR = 2,
    KBZ_LOG_WARN = 3,
    KBZ_LOG_INFO = 4,
    KBZ_LOG_DEBUG = 5,
    KBZ_LOG_TRACE = 6,
    KBZ_LOG_ALL = 7,
};
extern "C" int32_t gCurLogLevel;
inline bool KbzLogLevelEnabled(int32_t level) { return gCurLogLevel >= level; }
// A line at a level; `format` has its "KBZ: (ERROR) " and the like.
#define KBZ_LOG(level, ...)                 \
    do {                                    \
        if (KbzLogLevelEnabled(level)) {    \
            KbzLogLine(level, __VA_ARGS__); \
        }                                   \
    } while (false)
void KbzLogLine(int32_t level, const char* format, ...) __attribute__((format(printf, 2, 3)));

// ---- States ----------------------------------------------------------------------------------

enum KbzSessionState : uint32_t {
    KBZ_SESSION_INIT = 0,
    KBZ_SESSION_STARTED = 1,
    KBZ_SESSION_ESTABLISHED = 2,
    KBZ_SESSION_ERROR = 3,
    KBZ_SESSION_CLOSING = 4,
    KBZ_SESSION_CLOSED = 5,
    KBZ_SESSION_INACTIVE = 7,
};
enum KbzListenerState : uint32_t {
    KBZ_LISTENER_INIT = 0,
    KBZ_LISTENER_ACTIVE = 1,
    KBZ_LISTENER_CLOSING = 2,
};
enum KbzChannelState : uint32_t {
    KBZ_CHANNEL_INIT = 0,
    KBZ_CHANNEL_OPEN_FAILED = 1,
    KBZ_CHANNEL_ACCEPT_PAUSED = 2,
    KBZ_CHANNEL_OPEN = 3,
    KBZ_CHANNEL_CLOSING = 4,
    KBZ_CHANNEL_PEER_CLOSING = 5,
    KBZ_CHANNEL_PEER_CLOSED = 6,
    KBZ_CHANNEL_CLOSED = 7,
};

// Capabilities of an end, as INIT and INIT_ACK carry them.
enum KbzCaps : uint32_t {
    KBZ_CAP_CLOSE_SEQ = 1u << 25,
    KBZ_CAP_RECONNECT_TOKEN = 1u << 26,
    KBZ_CAP_PLUGIN_RECONNECT_TOKEN_DISABLED = 1u << 27,
    KBZ_CAP_HEARTBEATS = 1u << 28,
    KBZ_CAP_RECEIVE_WINDOW = 1u << 29,
    KBZ_CAP_CHANNEL_RESYNC = 1u << 30,
    KBZ_CAP_CONCURRENT_TRANSPORTS = 1u << 31,
};

// Which socket carries a message.
enum class KbzTransportKind : uint8_t { Active = 0, TCP = 1, RIDO = 2 };

// What ended a channel.
enum class KbzChannelCloseTrigger : uint8_t {
    OpClose = 0,
    OpCloseAck = 1,
    SessionClose = 2,
    PendingOpen = 3,
    CleanupMsgTree = 4,
    DestroySendComplCtx = 5,
    PurgeSendTree = 6,
};

// Why the send queues are looked at.
enum class KbzDispatchContext : uint8_t {
    PollCallback = 0,
    PollThread = 1,
    Deferred = 2,
    OnCtrl = 3,
    TpSendCompl = 4,
    TpRecvCompl = 5,
    ChannelSend = 6,
    Heartbeat = 7,
};

// ---- Events and timers: kbzEvents.cc ---------------------------------------------------------

enum KbzEventKind : uint32_t {
    KbzEvListenerOnConnect = 1,
    KbzEvListenerOnPeerOpen = 2,
    KbzEvListenerOnClose = 4,
    KbzEvChannelOnOpen = 8,
    KbzEvChannelOnClose = 16,
    KbzEvChannelOnSendComplete = 64,
    KbzEvChannelOnDelivered = 128,
    KbzEvChannelOnRecv = 256,
    KbzEvSessionOnError = 512,
    KbzEvListenerOnDisconnect = 1024,
    KbzEvSessionOnClose = 2048,
    KbzEvSessionOnEstablished = 4096,
    KbzEvSocketActivated = 8192,
};

// One callback of the program, to be run. `run` uses the fields that its kind needs.
struct KbzEvent {
    KbzEventKind kind;
    void (*run)(KbzEvent& event);
    KbzRef<KbzObject> object1;
    KbzRef<KbzObject> object2;
    int32_t status = 0;  // or a close reason, or flags
    void* buffer = nullptr;
    uint64_t length = 0;
    void* msgClientData = nullptr;
    uint64_t messageId = 0;
    KbzMsgBufferPtr message;
    std::vector<uint8_t> data;
    uint64_t seqNo = 0;
};

// Appends an event to a plug-in's queue. Takes the instance lock.
void KbzQueueEvent(KbzInstance* instance, uint32_t plugin, KbzEvent event);
// Runs what is queued; other threads may be doing the same for other queues. Without locks.
void KbzDispatchEvents(KbzInstance* instance);
// Has the poll service look at the session's send queues (null: none) and run the queued events.
void KbzPostWork(KbzInstance* instance, KbzSession* session);

// Runs `fn` on the poll service, without locks, for an object that the timer keeps alive under
// `tag`. False when the program's hook fails. A second timer for the same function and object isn't
// started. Any locks of the library may be held.
using KbzTimerFn = void (*)(KbzObject* object);
enum class KbzTimerKind { OneShot, Periodic };
[[nodiscard]] bool KbzStartTimer(KbzInstance* instance, KbzTimerFn fn, KbzObject* object,
                                 KbzRefTag tag, KbzTimerKind kind, uint64_t delayUs);
// False when there is no such timer. The function may still be running on another thread.
bool KbzStopTimer(KbzTimerFn fn, KbzObject* object);
void KbzStopAllTimers(KbzInstance* instance);
// Runs all events in the calling thread, after those that run on others. Without locks.
void KbzDrainEvents(KbzInstance* instance);

// The timers of instances without hooks: a thread of the library, which runs while it has users.
extern const KbzPollHooks kKbzServiceThreadHooks;
void KbzServiceThread_AddUser();
void KbzServiceThread_RemoveUser();

uint64_t KbzNowUs();  // monotonic

// ---- Records ---------------------------------------------------------------------------------

struct KbzEventQueue {
    std::deque<KbzEvent> events;
    bool dispatching = false;
    uint64_t dispatcher = 0;  // the thread
};

struct KbzInstance : KbzObject {
    KbzInstance() : KbzObject(KBZ_TAG_INSTANCE) {}

    std::string name;
    uint32_t flags = 0;
    KbzPollHooks instanceBe;
    const std::unique_ptr<MXUserExclLock> lock{
        MXUser_CreateExclLock("kbzInstanceLock", kKbzInstanceLockRank)};
    // Signalled when a thread has run its events.
    const std::unique_ptr<MXUserCondVar> idle{MXUser_CreateCondVarExclLock(lock.get())};
    bool ending = false;
    bool workPosted = false;
    std::vector<KbzRef<KbzListener>> listeners;
    std::vector<KbzRef<KbzSession>> sessions;
    std::vector<KbzRef<KbzSession>> sendersWaiting;  // whose send queues are to be looked at
    std::array<KbzEventQueue, kKbzMaxPlugins> queues;
    uint64_t queueSeqNo = 0;
};

struct KbzListener : KbzObject {
    KbzListener() : KbzObject(KBZ_TAG_LISTENER) {}

    KbzRef<KbzInstance> instance;
    uint64_t serial = 0;  // never the same again in the process
    std::string name;
    uint32_t plugin = 0;
    int32_t sessionId = KBZ_ANY_SESSION;
    KbzListenerState state = KBZ_LISTENER_INIT;  // under the instance lock
    KbzListenerEvents events{};
};

// A peer's request, until it is answered: waiting for a listener, or with the program.
struct KbzOpenChan : KbzObject {
    KbzOpenChan() : KbzObject(KBZ_TAG_OPEN_CHAN) {}
    ~KbzOpenChan();

    KbzRef<KbzSession> session;
    uint64_t heldBytes = 0;        // what the session counts for it
    KbzRef<KbzListener> listener;  // none while it waits for one
    uint32_t channelId = 0;
    uint32_t priorityWord = 0;
    uint32_t timeoutMs = 0;
    uint32_t flags = 0;
    std::string name;
    std::vector<uint8_t> initialData;
};

// How a message is sent.
enum class KbzMsgKind : uint8_t { Normal = 0, PinnedToTCP = 1, CloseSequence = 2 };

// A message on its way out.
struct KbzMsg {
    uint32_t magic = KBZ_TAG_MESSAGE;
    KbzMsgKind kind = KbzMsgKind::Normal;
    bool inlineCtrl = false;
    bool useMpt = false;  // decided when it is queued: INIT and INIT_ACK go without
    bool hasSeq = false;  // has been sent, at least in part
    bool acked = false;   // the peer has it, but the rest of its last chunk is still due
    uint16_t seq = 0;
    int socketId = 0;  // the socket that has its first chunk; 0 none
    uint64_t id = 0;
    void* buffer = nullptr;  // the program's, or `own`
    uint32_t length = 0;
    uint32_t sent = 0;
    void* msgClientData = nullptr;
    std::vector<uint8_t> own;  // control messages
    uint64_t queuedUs = 0;
};
using KbzMsgPtr = std::unique_ptr<KbzMsg>;

struct KbzChannel : KbzObject {
    KbzChannel() : KbzObject(KBZ_TAG_CHANNEL) {}

    KbzRef<KbzSession> session;
    KbzRef<KbzListener> listener;
    uint32_t channelId = 0;
    std::string name;
    std::string featureName;
    KbzChannelEvents events{};
    uint32_t plugin = 0;
    uint32_t priority = 1;
    uint32_t timeoutMs = 0;
    uint32_t flags = 0;
    uint32_t traceFlags = 0;
    KbzChannelState state = KBZ_CHANNEL_INIT;
    uint32_t closeReason = KBZ_CHANNEL_CLOSE_NORMAL;
    bool closeWhenSent = false;  // CLOSE_CHAN follows the last message
    bool channelOnCloseQueued = false;

    // Sending: `queue` is to be sent, `unacked` has been sent and waits for its acknowledgement.
    std::deque<KbzMsgPtr> queue;
    std::deque<KbzMsgPtr> unacked;
    uint64_t queuedBytes = 0;
    uint16_t sndUna = 0;  // the oldest message that the peer hasn't acknowledged
    uint16_t sndNxt = 0;
    uint64_t virtualTime = 0;  // its place in the send tree
    uint32_t turnBytes = 0;    // sent in its current turn
    bool scheduled = false;

    // Receiving.
    uint16_t rcvNxt = 0;
    bool owesMptAck = false;
    std::map<uint16_t, KbzRecvMsg, KbzSeqLess> reassemblyQueue;  // came early
    std::unordered_map<void*, KbzMsgBufferPtr> pendingRecvMsgs;  // with the program
    void* recvBuffer = nullptr;                                  // KBZLIB_RecvBuffer
    uint32_t recvBufferLen = 0;
    uint32_t recvBufferRecvMin = 0;
    uint32_t recvBufferRecvLen = 0;
};

// The settings, read when a session is opened.
struct KbzSessionConfig {
    bool closeSeq = true;
    bool reconnectToken = false;
    bool pluginReconnectTokenDisable = true;
    bool heartbeats = true;
    bool receiveWindow = false;
    bool channelResync = false;
    int32_t numDataTransports = 2;
    uint32_t channelRecvBufInitialSize = 262144;
    uint32_t debugTraceFlags = 0;
    uint32_t debugTraceDumpLen = 128;
    std::optional<std::string> debugTraceFolder;
    bool disableBandwidthDetection = false;
};

// Chunks that a transport is sending.
struct KbzSendContext {
    uint32_t magic = KBZ_TAG_SEND_CONTEXT;
    KbzRef<KbzSession> session;
    std::vector<uint8_t> bytes;
    uint32_t usefulBytes = 0;
    uint32_t controlBytes = 0;
    int socketId = 0;  // 0: the transport chooses, and notes it here
    KbzTransportKind transportKind = KbzTransportKind::Active;
    uint64_t sentUs = 0;
};

// One step of the budget that the measured bandwidth gives.
struct KbzSendPeriod {
    uint64_t startUs = 0;
    uint64_t lengthUs = 0;
    double rate = 0;  // bytes a second
    uint64_t budget = 0;
    uint64_t sentBytes = 0;
    uint64_t controlSentBytes = 0;
    uint64_t leadUs = 0;
};

struct KbzSessionSend {                            // kbzSend.cc
    std::set<std::pair<uint64_t, uint32_t>> tree;  // channels with messages: virtual time, id
    uint64_t virtualTime = 0;
    KbzSendPeriod period;
    bool sending = false;  // a thread is giving chunks to the transport
    bool again = false;    // and shall look once more
    uint32_t inFlight = 0;
    uint32_t maxInFlight = 0;
    bool tcpAckWanted = false;  // an acknowledgement of its own on the TCP socket
    uint64_t nextMessageId = 1;
    const char* command = "no work";
};

struct KbzSessionSockets {  // kbzAsockBackend.cc, kbzTransportSwitch.cc, kbzHeartbeat.cc
    std::vector<KbzRef<KbzAsockBackend>> backends;  // at most two
    int activeIndex = -1;
    bool waitingForDataAsock = false;
    bool asockXBeDown = false;  // down with channel resync, and nothing is sent
    bool ctrlKeepAliveRunning = false;
    KbzTransportKind peerActive = KbzTransportKind::Active;
    std::unique_ptr<KbzSwitchPolicy> switchPolicy;
    std::array<uint64_t, 3> sentBytes{};  // by KbzTransportKind
    std::array<uint64_t, 3> recvedBytes{};
};

struct KbzSessionDetection {  // kbzBandwidthDetection.cc, kbzProbe.cc, kbzTrace.cc
    std::unique_ptr<KbzBwdConfig> config;
    std::unique_ptr<KbzBandwidthDetection> bwd;  // while it measures
    double lastRate =
        0;  // what the last connection bore, in bytes a second; 0 before there was one
    std::unique_ptr<KbzTraceFiles> trace;
    bool probeNegotiated = false;
    uint64_t queueTimeLocal = 0;  // microseconds, of the last exchange
    uint64_t queueTimeRemote = 0;
    uint64_t bweSentBytes = 0;
    uint64_t bweAckedBytes = 0;
    uint64_t perfSentBytes = 0;  // at the last performance line
    uint64_t perfRecvedBytes = 0;
};

struct KbzMsgChannelEntry {  // kbzProxyMsgChannel.cc
    void* node;
    std::unique_ptr<KbzMsgChannel, void (*)(KbzMsgChannel*)> channel;
};
struct KbzSessionMsgChannels {
    std::vector<KbzMsgChannelEntry> entries;
    uint64_t lastId = 0;
};

struct KbzSession : KbzObject {
    KbzSession();
    ~KbzSession();

    KbzRef<KbzInstance> instance;
    int32_t sessionId = 0;
    KbzSessionEvents events;
    KbzSessionConfig config;
    const std::unique_ptr<MXUserExclLock> lock{
        MXUser_CreateExclLock("kbzSessionLock", kKbzSessionLockRank)};

    KbzSessionState state = KBZ_SESSION_INIT;
    bool everEstablished = false;
    bool peerConfirmed = false;    // the agent has heard more than INIT
    std::vector<uint8_t> initAck;  // the agent's answer, until then
    KbzTransport transport;
    // Calls of a program's own transport that are under way; it is closed after them.
    int transportCalls = 0;
    const std::unique_ptr<MXUserCondVar> transportIdle{MXUser_CreateCondVarExclLock(lock.get())};
    // Of received messages, until their buffers are freed, and of requests that are unanswered.
    std::atomic<uint64_t> heldBytes = 0;
    std::unique_ptr<KbzRecvState> recvState;
    bool recvPosted = false;
    uint16_t peerVerMajor = 0;
    uint16_t peerVerMinor = 0;
    uint16_t negotiatedVerMajor = 0;
    uint16_t negotiatedVerMinor = 0;
    uint32_t localCaps = 0;
    uint32_t caps = 0;  // negotiated

    std::map<uint32_t, KbzRef<KbzChannel>> channels;  // with the control channel
    std::list<KbzRef<KbzOpenChan>> openRequests;      // not answered yet
    uint32_t nextChannelId = 0;
    std::set<uint64_t> connectedListeners;  // by serial: those that know of the session

    uint32_t closeReason = KbzSessionCloseInvalid;
    bool localCloseWanted = false;  // CLOSE_SESSION follows when nothing is left to send
    bool localCloseSent = false;
    bool peerCloseReceived = false;
    bool onCloseQueued = false;

    uint64_t sentBytes = 0;
    uint64_t recvedBytes = 0;
    int64_t unackedRecvBytes = 0;

    KbzSessionSend send;
    KbzSessionSockets sockets;
    KbzSessionDetection detection;
    KbzSessionMsgChannels msgChannels;

    bool IsAgent() const { return (transport.flags & KBZ_TRANSPORT_BE_AGENT_SIDE) != 0; }
    bool IsMultiProtocol() const {
        return (transport.flags & KBZ_TRANSPORT_BE_MULTI_PROTOCOL) != 0;
    }
    bool HasCap(KbzCaps cap) const { return (caps & cap) != 0; }
};

using KbzSessionLockScope = ExclLockScope;

// Surround a call of the transport. Both need the session lock, the call is made without it.
void KbzBeginTransportCall(KbzSession* session);
void KbzEndTransportCall(KbzSession* session);

// ---- Sessions and channels: kbzSession.cc, kbzChannel.cc -------------------------------------

bool KbzIsSessionUsable(const KbzSession* session);
KbzChannel* KbzFindChannelById(KbzSession* session, uint32_t channelId);
// A channel has the id, or a request of the peer that isn't answered yet.
bool KbzIsChannelIdTaken(KbzSession* session, uint32_t channelId);
// Ends a session that has failed; false when it had ended before.
bool KbzSetSessionError(KbzSession* session, int32_t status);
void KbzSetSessionCloseReason(KbzSession* session, uint32_t reason);
void KbzQueueSessionOnClose(KbzSession* session);
void KbzSessionOnPeerClose(KbzSession* session, uint32_t reason);
// Sends CLOSE_CHAN when the program has closed the channel and the peer can have all that came
// before.
void KbzContinueChannelClose(KbzChannel* channel);
// The connection broke at the end of a close sequence. True when it's complete; else the peer,
// which may have missed the last message, gets a moment to come back for it.
bool KbzIsCloseComplete(KbzSession* session);
// Sends CLOSE_SESSION when the session is to be closed and all else is sent.
void KbzContinueSessionClose(KbzSession* session);
// What follows from an established session: events, timers, sockets. Without locks.
void KbzCtrlOnSessionEstablished(KbzSession* session);

// Tells the active listeners that the session is there, each of them once.
void KbzQueueListenerConnectEvents(KbzSession* session);
// Ends a session with all its channels and queues its last callback.
void KbzEndSession(KbzSession* session, uint32_t reason);
// Posts the next receive to a program's own transport. Without locks.
void KbzPostTransportRecv(KbzSession* session);

bool KbzListenerNameMatches(std::string_view listenerName, std::string_view channelName);
bool KbzListenerMatchesSession(const KbzSession* session, const KbzListener* listener);
// An active listener for a channel of this name; takes the instance lock.
KbzRef<KbzListener> KbzFindListener(KbzSession* session, std::string_view channelName);

KbzChannel* KbzCreateChannel(KbzSession* session, KbzListener* listener, uint32_t channelId,
                             std::string_view name, const KbzChannelEvents& events,
                             void* clientData);
void KbzCreateOpenChan(KbzSession* session, uint32_t channelId, uint32_t priorityWord,
                       uint32_t timeoutMs, uint32_t flags, std::string_view name,
                       std::span<const uint8_t> initialData);
// Drops the unanswered requests for a channel id, or all of them. True when there was one.
bool KbzDropOpenRequests(KbzSession* session, std::optional<uint32_t> channelId);
void KbzQueueChannelOnOpen(KbzChannel* channel, int32_t status, std::span<const uint8_t> data);
// The last callback of a channel, after which it leaves the session.
void KbzQueueChannelOnClose(KbzChannel* channel, KbzChannelCloseTrigger trigger);
// Takes the channel out of the session; its caller has another reference if it goes on using it.
void KbzRemoveChannel(KbzChannel* channel);
// What is unanswered and has no listener goes to one that has become active.
void KbzOfferOpenRequests(KbzSession* session);
// Tells the sender of a message that its buffer is free, and frees the message.
void KbzCompleteMsg(KbzChannel* channel, KbzMsgPtr message, int32_t status);
// The same for all that waits to be sent. What has been sent in part goes on, unless `all` is set:
// the peer counts on it.
void KbzPurgeSendQueue(KbzChannel* channel, int32_t status, bool all);
// Hands a whole message to its channel.
void KbzChannelQueueRecvMsg(KbzChannel* channel, KbzRecvMsg message);

KbzRef<KbzInstance> KbzMainInstanceAcquire();
KbzRef<KbzSession> KbzInstanceFindSession(KbzInstance* instance, int32_t sessionId);
int32_t KbzGetInfoOnInstance(KbzInstance* instance, uint32_t type, uint32_t id, void* buffer,
                             uint32_t size, void* extra);
int32_t KbzGetPlatformIdOnInstance(KbzInstance* instance, const int32_t* sessionId);

// ---- Sending: kbzSend.cc ---------------------------------------------------------------------

// Queues a message; the caller posts the work. KBZ_INVALID_STATE when the session takes none.
int32_t KbzQueueMsg(KbzChannel* channel, KbzMsgPtr message);
// The same for a control message.
void KbzQueueCtrlMsg(KbzSession* session, std::vector<uint8_t> bytes,
                     KbzMsgKind kind = KbzMsgKind::Normal);
// Gives the transport what is due. Without locks, on the poll service.
void KbzDispatchSendQueues(KbzSession* session, KbzDispatchContext context);
void KbzStopSending(KbzSession* session);                          // at its end
int32_t KbzCompleteSend(KbzSendContext* context, int32_t status);  // without locks
void KbzScheduleChannel(KbzChannel* channel);                      // it has something to send
void KbzUnscheduleChannel(KbzChannel* channel);
// After a reconnect: what wasn't acknowledged is sent again, from its first byte.
void KbzNewAsockBackendConnected(KbzSession* session);
void KbzPurgeSendTree(KbzSession* session);
// Acknowledges the peer's messages although there is nothing to send.
void KbzSendChannelMPTAck(KbzChannel* channel, KbzTransportKind kind);
// The length of a send period at a rate in bytes a second: long enough for a packet on a slow line.
uint64_t KbzGetSchedulePeriodUs(const KbzSession* session, double rate);
uint64_t KbzSendTreeQuantum(const KbzSession* session);  // least bytes of a period

// ---- Receiving -------------------------------------------------------------------------------

// Parses what a stream brought into its state's buffer, and fails the session on nonsense.
void KbzTransportReceiveAndAck(KbzSession* session, KbzRecvState* state, uint32_t received);
bool KbzShouldSendKbzAck(KbzSession* session, int socketId);
bool KbzShouldCountKbzAck(KbzSession* session, int socketId);
void KbzQueueKbzAck(KbzSession* session, int64_t bytes);
