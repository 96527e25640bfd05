// What a proxy server and its forwarders tell each other on the channel "KbzProxyControlChannel"
// with the node's number.
//
// Unlike all else of the library, integers are little-endian, packed.
//
//     offset  size  header
//     0       4     total length
//     4       4     0xff0078ec
//     8       4     the sender's version: 2
//     12      4     type
//     16      4     length of the payload
//     20      n     payload
//
//     CreateListener, CloseListener   the listener's name with its NUL
//     Version                         nothing; the header's version is the information
//     ChannelRef                      KbzProxyChannelRefFields, listener's name, channel's name
//     SendComplete, Closed            8 bytes: a reference that a ChannelRef has announced
//     FeatureName                     channel's name, feature's name
//     MsgChannel                      4 bytes kind, then the record of that kind
#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/kbzlib/kbzLib.h"

inline constexpr uint32_t kKbzProxyMagic = 0xff0078ec;
inline constexpr uint32_t kKbzProxyVersion = 2;

enum KbzProxyMsgType : uint32_t {
    KbzProxyCreateListener = 0,
    KbzProxyCloseListener = 1,
    KbzProxyVersionMsg = 2,
    KbzProxyChannelRef = 3,
    KbzProxySendComplete = 4,
    KbzProxyClosed = 5,
    KbzProxyFeatureName = 6,
    KbzProxyMsgChannel = 7,
};
enum KbzProxyMsgChannelKind : uint32_t {
    KbzMsgChannelOpenRequest = 0,
    KbzMsgChannelOpenResponse = 1,
    KbzMsgChannelClose = 2,
    KbzMsgChannelSendRequest = 3,
    KbzMsgChannelDeliver = 4,
};
inline constexpr uint64_t kKbzMsgChannelEveryone = UINT64_MAX;  // the only group

#pragma pack(push, 1)
struct KbzProxyCtrlMsgHeader {
    uint32_t totalLength;
    uint32_t magic;
    uint32_t version;
    uint32_t type;
    uint32_t payloadLength;
};
static_assert(sizeof(KbzProxyCtrlMsgHeader) == 20);
struct KbzProxyChannelRefFields {
    uint32_t listenerNameLength;  // with its NUL
    uint32_t channelNameLength;
    uint64_t channelRef;
    uint8_t open;  // 1 announces the reference, 0 withdraws it
    uint8_t syncSendComplete;
};
static_assert(sizeof(KbzProxyChannelRefFields) == 18);

struct KbzMsgOpenRequest {
    uint32_t sessionId;
    KbzMsgChannelDesc desc;
    uint32_t nodeId;
    uint64_t reqId;
};
static_assert(sizeof(KbzMsgOpenRequest) == 530);
struct KbzMsgOpenResponse {
    uint8_t accepted;
    uint32_t sessionId;
    uint64_t msgChannelId;
    uint64_t reqId;
};
static_assert(sizeof(KbzMsgOpenResponse) == 21);
struct KbzMsgClose {
    uint32_t sessionId;
    uint64_t msgChannelId;
};
static_assert(sizeof(KbzMsgClose) == 12);
struct KbzMsgSendRequest {  // `length` bytes follow
    uint32_t sessionId;
    uint64_t srcMsgChannelId;
    uint64_t group;
    uint64_t reserved;
    KbzMsgChannelDesc desc;  // of the sender
    uint16_t zero;
    uint32_t nodeId;
    uint64_t srcMsgChannelId2;
    uint32_t length;
};
static_assert(sizeof(KbzMsgSendRequest) == 560);
struct KbzMsgDeliver {  // `length` bytes follow
    uint32_t sessionId;
    uint64_t srcMsgChannelId;
    uint64_t group;
    uint64_t targetMsgChannelId;
    uint64_t reserved;
    KbzMsgChannelDesc desc;
    uint16_t zero;
    uint32_t nodeId;
    uint64_t srcMsgChannelId2;
    uint32_t length;
};
static_assert(sizeof(KbzMsgDeliver) == 568);
#pragma pack(pop)

// ---- Reading. Whatever doesn't hold together is refused as a whole. ----------------------------
// Names have KBZ_MAX_CHANNEL_NAME characters at most.

struct KbzProxyMsg {
    uint32_t version;
    uint32_t type;
    std::span<const uint8_t> payload;
};
std::optional<KbzProxyMsg> KbzProxyParseMsg(std::span<const uint8_t> message);
// A type that this side ("srv" or "fwd") doesn't handle; the sender may be newer.
void KbzProxyLogUnhandled(const char* side, const KbzProxyMsg& message);

// The only text of a payload, without its NUL.
std::optional<std::string_view> KbzProxyParseName(std::span<const uint8_t> payload);
struct KbzProxyNames {
    std::string_view first;
    std::string_view second;
};
std::optional<KbzProxyNames> KbzProxyParseNames(std::span<const uint8_t> payload);
std::optional<uint64_t> KbzProxyParseRef(std::span<const uint8_t> payload);
struct KbzProxyChannelRefMsg {
    KbzProxyChannelRefFields fields;
    std::string_view listenerName;
    std::string_view channelName;
};
std::optional<KbzProxyChannelRefMsg> KbzProxyParseChannelRef(std::span<const uint8_t> payload);

// True when both names end within their fields.
bool KbzMsgChannelDesc_IsValid(const KbzMsgChannelDesc& desc);
// A record at the start of `body`, which is copied; false when it's too short.
template <typename T>
bool KbzProxyParseBody(std::span<const uint8_t> body, T* record) {
    if (body.size() < sizeof *record) {
        return false;
    }
    memcpy(record, body.data(), sizeof *record);
    return true;
}

// ---- Writing ---------------------------------------------------------------------------------

// Sends a message on a control channel through the library. Its buffer is freed in
// KbzProxyCtrlSendComplete. `side` is "srv" or "fwd", for the log.
int32_t KbzProxySendMsg(const char* side, KbzChannel* channel, KbzProxyMsgType type,
                        std::span<const uint8_t> payload);
// onSendComplete of control channels.
void KbzProxyCtrlSendComplete(KbzChannel* channel, int32_t status, void* buffer, uint32_t length,
                              void* clientData, void* msgClientData, uint64_t messageId);

std::vector<uint8_t> KbzProxyBuildName(std::string_view name);
std::vector<uint8_t> KbzProxyBuildNames(std::string_view first, std::string_view second);
std::vector<uint8_t> KbzProxyBuildChannelRef(const KbzProxyChannelRefMsg& message);
// The payload of a MsgChannel message: kind, record and data.
std::vector<uint8_t> KbzProxyBuildBody(KbzProxyMsgChannelKind kind, const void* record, size_t size,
                                       std::span<const uint8_t> data = {});

std::string KbzProxyControlChannelName(uint32_t nodeId);

// ---- Group message channels at the server: kbzProxyMsgChannel.cc -----------------------------

struct KbzProxyNode;
struct KbzInstance;

struct KbzMsgChannel {
    int32_t sessionId = 0;
    KbzMsgChannelDesc desc{};
    KbzMsgChannelEvents events{};  // at the forwarder only, like the client data
    void* clientData = nullptr;
    uint64_t msgChannelId = 0;  // 0 until the server gives one
    enum State : uint32_t { Opening = 0, Open = 1, Closed = 2 } state = Opening;
    uint32_t nodeId = 0;
};

// A MsgChannel message of a node.
void KbzProxyServerOnMsgChannel(KbzProxyNode* node, int32_t sessionId,
                                std::span<const uint8_t> payload);
// Forgets the message channels of a node that goes.
void KbzProxyServerDropMsgChannels(KbzProxyNode* node, int32_t sessionId);

// Provided by the server.
int32_t KbzProxyServerSendControl(KbzProxyNode* node, KbzProxyMsgType type,
                                  std::span<const uint8_t> payload);
void KbzProxyServerForOtherNodes(KbzProxyNode* node, int32_t sessionId, KbzProxyMsgType type,
                                 std::span<const uint8_t> payload);

// The registry of a main session. With the session lock held.
inline constexpr size_t kKbzMaxMsgChannels = 64;
// KBZ_FAILURE when the session has that many already. The channel gets the next id.
int32_t KbzSessionAddMsgChannel(KbzSession* session, KbzProxyNode* node, KbzMsgChannel channel,
                                uint64_t* msgChannelId);
int32_t KbzSessionRemoveMsgChannel(KbzSession* session, uint64_t msgChannelId);
