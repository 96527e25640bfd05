#include "lib/kbzlib/kbzCtrl.h"

#include <algorithm>

#include "lib/kbzlib/kbzAsockBackend.h"
#include "lib/kbzlib/kbzBandwidthDetection.h"
#include "lib/kbzlib/kbzDebug.h"
#include "lib/kbzlib/kbzTransportSwitch.h"
#include "lib/misc/encoding/bigEndian.h"

namespace {

constexpr uint16_t kProtocolMajor = 3;
constexpr uint16_t kProtocolMinor = 0;
constexpr uint8_t kCtrlHasData = 0x80;

constexpr uint16_t kExtHasData = 0x8000;
constexpr size_t kExtHeaderSize = 8;
enum InitExtension : uint16_t { ExtVersion = 1, ExtProbe = 2, ExtSwitchPolicy = 3 };
constexpr size_t kVersionExtSize = 8;
constexpr size_t kSwitchPolicySize = 40;

constexpr size_t kInitSize = 12;  // without extensions
constexpr size_t kInitWithExtensionsSize = 16;
constexpr size_t kOpenChanSize = 24;
constexpr size_t kOpenChanAckSize = 12;
constexpr size_t kCloseChanSize = 8;
constexpr size_t kCloseSessionSize = 6;

constexpr size_t kMaxChannels = 4096;  // of a session, with the requests that wait for an answer

class Writer {
  public:
    template <typename T>
    Writer& Put(std::type_identity_t<T> value) {
        bytes_.resize(bytes_.size() + sizeof(T));
        StoreBigEndian<T>(bytes_.data() + bytes_.size() - sizeof(T), value);
        return *this;
    }
    Writer& Put(std::span<const uint8_t> bytes) {
        bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
        return *this;
    }
    std::vector<uint8_t> Take() { return std::move(bytes_); }

  private:
    std::vector<uint8_t> bytes_;
};

uint32_t Get32(std::span<const uint8_t> bytes, size_t offset) {
    return LoadBigEndian<uint32_t>(bytes.data() + offset);
}
uint16_t Get16(std::span<const uint8_t> bytes, size_t offset) {
    return LoadBigEndian<uint16_t>(bytes.data() + offset);
}

std::span<const uint8_t> Bytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

const char* InstanceName(const KbzSession* session) { return session->instance->name.c_str(); }

}  // namespace

const KbzSupportedVersion supportedVersions[2] = {{1, 0, 0}, {2, 0, 0}};

// ---- Building --------------------------------------------------------------------------------

std::vector<uint8_t> KbzCtrlBuildHeader(KbzCtrlOp op, uint16_t parameter,
                                        std::span<const uint8_t> data) {
    const bool hasData = !data.empty();
    return Writer()
        .Put<uint8_t>(op)
        .Put<uint8_t>(hasData ? kCtrlHasData : 0)
        .Put<uint16_t>(hasData ? static_cast<uint16_t>(data.size()) : parameter)
        .Put(data)
        .Take();
}

std::vector<uint8_t> KbzCtrlBuildInit(KbzCtrlOp op, uint32_t caps,
                                      const KbzSwitchPolicyValues* policy) {
    Writer extensions;
    for (const KbzSupportedVersion& version : supportedVersions) {
        extensions.Put<uint16_t>(ExtVersion)
            .Put<uint16_t>(kExtHasData)
            .Put<uint32_t>(kVersionExtSize)
            .Put<uint16_t>(version.major)
            .Put<uint16_t>(version.minor)
            .Put<uint32_t>(version.value);
    }
    extensions.Put<uint16_t>(ExtProbe).Put<uint16_t>(0).Put<uint32_t>(1);
    if (policy != nullptr) {
        const auto whole = [](double value) {
            return static_cast<uint32_t>(std::clamp(value, 0.0, 4294967295.0));
        };
        extensions.Put<uint16_t>(ExtSwitchPolicy)
            .Put<uint16_t>(kExtHasData)
            .Put<uint32_t>(kSwitchPolicySize)
            .Put<uint32_t>(whole(policy->switchPollPeriodMS))
            .Put<uint32_t>(whole(policy->beatToTcpBwKbps))
            .Put<uint32_t>(whole(policy->beatToTcpPktLossPercentage))
            .Put<uint32_t>(whole(policy->beatToTcpRttMS))
            .Put<uint32_t>(whole(policy->beatToTcpRttVarPercentage))
            .Put<uint32_t>(whole(policy->tcpToBeatBwKbps))
            .Put<uint32_t>(whole(policy->tcpToBeatRttVarPercentage))
            .Put<uint32_t>(whole(policy->tcpToBeatRttMS))
            .Put<uint16_t>(static_cast<uint16_t>(policy->beatToTcpThreshold))
            .Put<uint16_t>(static_cast<uint16_t>(policy->tcpToBeatThreshold))
            .Put<uint16_t>(policy->isSwitchingAlwaysEnabled)
            .Put<uint16_t>(static_cast<uint16_t>(policy->switchCountMax));
    }
    const std::vector<uint8_t> area = extensions.Take();
    return KbzCtrlBuildHeader(op, 0,
                              Writer()
                                  .Put<uint16_t>(kProtocolMajor)
                                  .Put<uint16_t>(kProtocolMinor)
                                  .Put<uint32_t>(caps)
                                  .Put<uint32_t>(0)
                                  .Put<uint32_t>(static_cast<uint32_t>(area.size()))
                                  .Put(area)
                                  .Take());
}

uint32_t KbzPriorityWord(uint32_t priority) { return 1u << 28 | (priority & 0xFFFF); }

std::vector<uint8_t> KbzCtrlBuildOpenChan(std::string_view name, uint32_t channelId,
                                          uint32_t priorityWord, uint32_t timeoutMs, uint32_t flags,
                                          std::span<const uint8_t> initialData) {
    return KbzCtrlBuildHeader(KBZ_CTRL_OP_OPEN_CHAN, 0,
                              Writer()
                                  .Put<uint32_t>(channelId)
                                  .Put<uint32_t>(priorityWord)
                                  .Put<uint32_t>(flags)
                                  .Put<uint32_t>(timeoutMs)
                                  .Put<uint32_t>(static_cast<uint8_t>(name.size()))
                                  .Put<uint32_t>(static_cast<uint32_t>(initialData.size()))
                                  .Put(Bytes(name))
                                  .Put(initialData)
                                  .Take());
}

std::vector<uint8_t> KbzCtrlBuildOpenChanAck(uint32_t channelId, KbzWireOpenStatus status,
                                             std::span<const uint8_t> data) {
    return KbzCtrlBuildHeader(KBZ_CTRL_OP_OPEN_CHAN_ACK, 0,
                              Writer()
                                  .Put<uint32_t>(channelId)
                                  .Put<uint32_t>(status)
                                  .Put<uint32_t>(static_cast<uint32_t>(data.size()))
                                  .Put(data)
                                  .Take());
}

std::vector<uint8_t> KbzCtrlBuildCloseChan(uint32_t channelId, KbzWireCloseReason reason) {
    return KbzCtrlBuildHeader(KBZ_CTRL_OP_CLOSE_CHAN, 0,
                              Writer().Put<uint32_t>(channelId).Put<uint32_t>(reason).Take());
}

std::vector<uint8_t> KbzCtrlBuildCloseChanAck(uint32_t channelId, uint32_t status) {
    return KbzCtrlBuildHeader(KBZ_CTRL_OP_CLOSE_CHAN_ACK, 0,
                              Writer().Put<uint32_t>(channelId).Put<uint32_t>(status).Take());
}

std::vector<uint8_t> KbzCtrlBuildCloseSession(uint32_t reason) {
    return KbzCtrlBuildHeader(KBZ_CTRL_OP_CLOSE_SESSION, 0,
                              Writer().Put<uint16_t>(0).Put<uint32_t>(reason).Take());
}

void KbzCtrlSendInit(KbzSession* session) {
    KbzQueueCtrlMsg(session, KbzCtrlBuildInit(KBZ_CTRL_OP_INIT, session->localCaps, nullptr));
}

// ---- INIT and INIT_ACK -----------------------------------------------------------------------

namespace {

// Takes a version that this end speaks and that is above the one agreed on so far.
void KbzNegotiateVersion(KbzSession* session, uint16_t major, uint16_t minor) {
    const std::pair candidate(major, minor);
    if (candidate <= std::pair(session->negotiatedVerMajor, session->negotiatedVerMinor)) {
        return;
    }
    const bool supported =
        candidate == std::pair(kProtocolMajor, kProtocolMinor) ||
        std::ranges::any_of(supportedVersions, [&](const KbzSupportedVersion& version) {
            return candidate == std::pair(version.major, version.minor);
        });
    if (supported) {
        session->negotiatedVerMajor = major;
        session->negotiatedVerMinor = minor;
    }
}

bool KbzCtrlApplySwitchPolicy(KbzSession* session, std::span<const uint8_t> data) {
    const KbzSwitchPolicyValues policy = {
        .switchPollPeriodMS = static_cast<double>(Get32(data, 0)),
        .beatToTcpBwKbps = static_cast<double>(Get32(data, 4)),
        .beatToTcpPktLossPercentage = static_cast<double>(Get32(data, 8)),
        .beatToTcpRttMS = static_cast<double>(Get32(data, 12)),
        .beatToTcpRttVarPercentage = static_cast<double>(Get32(data, 16)),
        .tcpToBeatBwKbps = static_cast<double>(Get32(data, 20)),
        .tcpToBeatRttVarPercentage = static_cast<double>(Get32(data, 24)),
        .tcpToBeatRttMS = static_cast<double>(Get32(data, 28)),
        .beatToTcpThreshold = Get16(data, 32),
        .tcpToBeatThreshold = Get16(data, 34),
        .isSwitchingAlwaysEnabled = data[37] != 0,
        // -1, no limit, travels as 0xFFFF.
        .switchCountMax = Get16(data, 38) == 0xFFFF ? -1 : Get16(data, 38),
    };
    const bool ok = KbzDataTransportSwitch_SetTransportSwitchPolicy(session, policy);
    if (ok) {
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: KbzDataTransportSwitch_SetTransportSwitchPolicy() Succeeded for session: %p, "
                "instance: %s\n",
                static_cast<void*>(session), InstanceName(session));
    } else {
        KBZ_LOG(
            KBZ_LOG_ERROR,
            "KBZ: (ERROR) KbzDataTransportSwitch_SetTransportSwitchPolicy() Failed for session: "
            "%p, instance: %s\n",
            static_cast<void*>(session), InstanceName(session));
    }
    return ok;
}

// What was wrong with the extensions, as a format for the instance's name, or null.
const char* ReadInitExtensions(KbzSession* session, KbzCtrlOp op, std::span<const uint8_t> data,
                               uint32_t* probe) {
    if (data.size() < kInitWithExtensionsSize) {
        return "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_INIT(_ACK) message, message too small, "
               "instance: %s\n";
    }
    const uint32_t areaLength = Get32(data, kInitSize);
    if (areaLength > data.size() - kInitWithExtensionsSize) {
        return "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_INIT(_ACK) message, extensions length "
               "too big, instance: %s\n";
    }
    std::span<const uint8_t> area = data.subspan(kInitWithExtensionsSize, areaLength);
    while (!area.empty()) {
        if (area.size() < kExtHeaderSize) {
            return "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_INIT(_ACK) message, extension "
                   "header length too small, instance: %s\n";
        }
        const uint16_t type = Get16(area, 0);
        const uint16_t flags = Get16(area, 2);
        const uint32_t value = Get32(area, 4);  // the length, or a parameter
        area = area.subspan(kExtHeaderSize);
        std::span<const uint8_t> body;
        if ((flags & kExtHasData) != 0) {
            if (value == 0) {
                return "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_INIT(_ACK) message, extension "
                       "data length is 0, instance: %s\n";
            }
            if (value > area.size()) {
                return "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_INIT(_ACK) message, extension "
                       "data length is too big, instance: %s\n";
            }
            body = area.first(value);
            area = area.subspan(value);
        }
        switch (type) {
            case ExtVersion:
                if (body.size() < kVersionExtSize) {
                    return "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_INIT(_ACK) message, "
                           "version "
                           "extension too small, instance: %s\n";
                }
                KBZ_LOG(
                    KBZ_LOG_DEBUG,
                    "KBZ: (DEBUG) Found KBZ_CTRL_OP_INIT(_ACK) version extension, instance: %s, "
                    "version: %u.%u\n",
                    InstanceName(session), Get16(body, 0), Get16(body, 2));
                KbzNegotiateVersion(session, Get16(body, 0), Get16(body, 2));
                break;
            case ExtProbe:
                KBZ_LOG(KBZ_LOG_DEBUG,
                        "KBZ: (DEBUG) Found KBZ_CTRL_OP_INIT(_ACK) probe extension, flags: 0x%x\n",
                        value);
                *probe = value;
                break;
            case ExtSwitchPolicy:
                if (body.size() < kSwitchPolicySize) {
                    return "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_INIT(_ACK) message, "
                           "SwitchPolicy extension too small, instance: %s\n";
                }
                KBZ_LOG(KBZ_LOG_INFO,
                        "KBZ: Found KBZ_CTRL_OP_INIT(_ACK) SwitchPolicy extension, instance: %s\n",
                        InstanceName(session));
                if (op == KBZ_CTRL_OP_INIT) {
                    KBZ_LOG(
                        KBZ_LOG_ERROR,
                        "KBZ: (ERROR) SwitchPolicy Ext Header unexpectedly received for session: "
                        "%p. Ignoring the SwitchPolicy Ext Header.\n",
                        static_cast<void*>(session));
                } else if (!KbzCtrlApplySwitchPolicy(session, body)) {
                    return "KBZ: (ERROR) Received invalid KBZ_CTRL_OP_INIT(_ACK) message, "
                           "SwitchPolicy refused, instance: %s\n";
                }
                break;
            default:
                KBZ_LOG(KBZ_LOG_DEBUG,
                        "KBZ: (DEBUG) Ignoring unknown KBZ_CTRL_OP_INIT(_ACK) extension, instance: "
                        "%s, type: %d, flags: 0x%x, param: %d\n",
                        InstanceName(session), type, flags, static_cast<int>(value));
                break;
        }
    }
    return nullptr;
}

// Puts the answer in front of all that waits: the client understands nothing else before it. It
// carries no sequence number, since the client can't expect one yet.
void SendInitAck(KbzSession* session) {
    KbzChannel* const ctrl = KbzFindChannelById(session, KBZ_CTRL_CHANNEL_ID);
    auto message = std::make_unique<KbzMsg>();
    message->own = session->initAck;
    message->buffer = message->own.data();
    message->length = static_cast<uint32_t>(message->own.size());
    message->queuedUs = KbzNowUs();
    ctrl->queuedBytes += message->length;
    ctrl->queue.push_front(std::move(message));
    KbzScheduleChannel(ctrl);
}

void AnswerInit(KbzSession* session, uint32_t peerCaps) {
    const uint32_t chosen = peerCaps & session->localCaps;
    std::optional<KbzSwitchPolicyValues> policy;
    if ((chosen & KBZ_CAP_CONCURRENT_TRANSPORTS) != 0) {
        policy = KbzDataTransportSwitch_GetTransportSwitchPolicy(session);
        if (policy.has_value()) {
            KBZ_LOG(KBZ_LOG_INFO, "KBZ: Added SwitchPolicy OP_INIT_ACK extension header.\n");
        } else {
            KBZ_LOG(KBZ_LOG_ERROR,
                    "KBZ: (ERROR) Failed to Add SwitchPolicy OP_INIT_ACK extension header.\n");
        }
    }
    session->initAck =
        KbzCtrlBuildInit(KBZ_CTRL_OP_INIT_ACK, chosen, policy.has_value() ? &*policy : nullptr);
    SendInitAck(session);
    session->caps = chosen;
}

void KbzCtrlOnInit(KbzSession* session, KbzCtrlOp op, std::span<const uint8_t> data) {
    const auto fail = [&](const char* format) {
        if (KbzLogLevelEnabled(KBZ_LOG_ERROR)) {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
#pragma GCC diagnostic ignored "-Wformat-security"
            KbzLogLine(KBZ_LOG_ERROR, format, InstanceName(session));
#pragma GCC diagnostic pop
        }
        KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
    };
    if (data.size() < kInitSize) {
        return fail(
            "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_INIT(_ACK) message, message too "
            "small, instance: %s\n");
    }
    const bool fromClient = op == KBZ_CTRL_OP_INIT;
    if (fromClient && session->IsAgent() && session->state == KBZ_SESSION_ESTABLISHED &&
        !session->peerConfirmed) {
        SendInitAck(session);  // the connection broke before the client had it
        return;
    }
    if (session->state != KBZ_SESSION_STARTED || fromClient != session->IsAgent()) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Received invalid KBZ_CTRL_OP_INIT(_ACK) message, invalid session "
                "state, instance: %s, state: %s\n",
                InstanceName(session), KbzSessionStateName(session->state));
        KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
        return;
    }

    session->peerVerMajor = Get16(data, 0);
    session->peerVerMinor = Get16(data, 2);
    session->negotiatedVerMajor = session->negotiatedVerMinor = 0;
    KbzNegotiateVersion(session, session->peerVerMajor, session->peerVerMinor);
    const uint32_t peerCaps = Get32(data, 4);
    uint32_t probe = 0;
    if (session->peerVerMajor >= 2) {
        if (const char* const fault = ReadInitExtensions(session, op, data, &probe)) {
            return fail(fault);
        }
    }
    if (session->negotiatedVerMajor == 0 && session->negotiatedVerMinor == 0) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Failed to negotiate compatible protocol version, instance: %s\n",
                InstanceName(session));
        KbzSetSessionError(session, KBZ_NO_COMMON_VERSION);
        return;
    }
    if (!fromClient && (peerCaps & ~session->localCaps) != 0) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: Peer selected unsolicited caps 0x%08x (local offered 0x%08x, remote chose "
                "0x%08x)\n",
                peerCaps & ~session->localCaps, session->localCaps, peerCaps);
        KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
        return;
    }

    KbzDebugLogStateTransition(InstanceName(session), session, session->state,
                               KBZ_SESSION_ESTABLISHED);
    session->state = KBZ_SESSION_ESTABLISHED;
    session->everEstablished = true;
    session->detection.probeNegotiated = (probe & 1) != 0;
    KBZ_LOG(KBZ_LOG_INFO,
            "KBZ: Received KBZ_CTRL_OP_INIT%s instance: %s, message, negotiated protocol version: "
            "%u.%u, peer protocol version: %u.%u, negotiated probe: %ssupported\n",
            fromClient ? "" : "_ACK", InstanceName(session), session->negotiatedVerMajor,
            session->negotiatedVerMinor, session->peerVerMajor, session->peerVerMinor,
            session->detection.probeNegotiated ? "" : "not ");
    if (fromClient) {
        AnswerInit(session, peerCaps);
    } else {
        session->caps = peerCaps;
    }
    KbzQueueEvent(
        session->instance.Get(), 0,
        {.kind = KbzEvSessionOnEstablished,
         .run =
             [](KbzEvent& event) {
                 KbzCtrlOnSessionEstablished(static_cast<KbzSession*>(event.object1.Get()));
             },
         .object1 = {session, KbzRefTag::Event}});
}

// ---- Channels --------------------------------------------------------------------------------

// A data message in a state in which there are no channels.
bool CheckEstablished(KbzSession* session, const char* operation, size_t length, size_t minimum) {
    if (length < minimum) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_%s message, message too small, "
                "instance: %s\n",
                operation, InstanceName(session));
    } else if (session->state != KBZ_SESSION_ESTABLISHED && session->state != KBZ_SESSION_CLOSING) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Received invalid KBZ_CTRL_OP_%s message, invalid session state, "
                "instance: %s, state: %s\n",
                operation, InstanceName(session), KbzSessionStateName(session->state));
    } else {
        return true;
    }
    KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
    return false;
}

// The control and the probe channel belong to the session.
bool CheckDataChannel(KbzSession* session, const char* operation, uint32_t channelId) {
    if (channelId != KBZ_CTRL_CHANNEL_ID && channelId != KBZ_PROBE_CHANNEL_ID) {
        return true;
    }
    KBZ_LOG(KBZ_LOG_ERROR,
            "KBZ: (ERROR) Received invalid KBZ_CTRL_OP_%s message for %s channel, instance: %s\n",
            operation, channelId == KBZ_CTRL_CHANNEL_ID ? "control" : "probe",
            InstanceName(session));
    KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
    return false;
}

void KbzCtrlOnOpenChan(KbzSession* session, std::span<const uint8_t> data) {
    if (!CheckEstablished(session, "OPEN_CHAN", data.size(), kOpenChanSize)) {
        return;
    }
    const uint32_t channelId = Get32(data, 0);
    const size_t nameLength = data[19];
    const uint32_t initialLength = Get32(data, 20);
    const std::span<const uint8_t> rest = data.subspan(kOpenChanSize);
    if (nameLength > rest.size() || initialLength > rest.size() - nameLength) {
        CheckEstablished(session, "OPEN_CHAN", 0, kOpenChanSize);
        return;
    }
    if (!CheckDataChannel(session, "OPEN_CHAN", channelId)) {
        return;
    }
    if (KbzIsChannelIdTaken(session, channelId)) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Received invalid KBZ_CTRL_OP_OPEN_CHAN message, channel in use, "
                "instance: %s, channelId: %u\n",
                InstanceName(session), channelId);
        KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
        return;
    }
    if (session->channels.size() + session->openRequests.size() >= kMaxChannels) {
        KBZ_LOG(KBZ_LOG_WARN,
                "KBZ: Too many channels, instance: %s, sessionId: %d, refused channelId: %u\n",
                InstanceName(session), session->sessionId, channelId);
        KbzQueueCtrlMsg(session, KbzCtrlBuildOpenChanAck(channelId, KBZ_WIRE_OPEN_REJECTED, {}));
        return;
    }
    // The name is handed to C code later, for which it ends at its first NUL.
    std::string_view name(reinterpret_cast<const char*>(rest.data()), nameLength);
    name = name.substr(0, name.find('\0'));
    KBZ_LOG(
        KBZ_LOG_DEBUG,
        "KBZ: (DEBUG) Received KBZ_CTRL_OP_OPEN_CHAN, instance: %s, channel: %s, channelId: %u, "
        "sessionId: %d\n",
        InstanceName(session), std::string(name).c_str(), channelId, session->sessionId);
    KbzCreateOpenChan(session, channelId, Get32(data, 4), Get32(data, 12), Get32(data, 8), name,
                      rest.subspan(nameLength, initialLength));
}

void KbzCtrlOnOpenChanAck(KbzSession* session, std::span<const uint8_t> data) {
    if (!CheckEstablished(session, "OPEN_CHAN_ACK", data.size(), kOpenChanAckSize)) {
        return;
    }
    const uint32_t channelId = Get32(data, 0);
    const uint32_t wireStatus = Get32(data, 4);
    const uint32_t length = Get32(data, 8);
    if (length > data.size() - kOpenChanAckSize) {
        CheckEstablished(session, "OPEN_CHAN_ACK", 0, kOpenChanAckSize);
        return;
    }
    static constexpr struct {
        int32_t status;
        const char* text;
    } kStatuses[] = {
        {KBZ_SUCCESS, ""},
        {KBZ_REJECTED, " (rejected)"},
        {KBZ_TIMED_OUT, " (timeout)"},
        {KBZ_CLOSED, " (closed)"},
    };
    if (wireStatus >= std::size(kStatuses)) {
        KBZ_LOG(
            KBZ_LOG_ERROR,
            "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_OPEN_CHAN_ACK message, invalid status, "
            "instance: %s\n",
            InstanceName(session));
        KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
        return;
    }
    KBZ_LOG(KBZ_LOG_DEBUG,
            "KBZ: (DEBUG) Received KBZ_CTRL_OP_OPEN_CHAN_ACK, instance: %s, channelId: %u, open "
            "status: %s, sessionId: %d\n",
            InstanceName(session), channelId, KbzOpenStatusName(wireStatus), session->sessionId);
    KbzChannel* const channel = KbzFindChannelById(session, channelId);
    if (channel == nullptr) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Received invalid KBZ_CTRL_OP_OPEN_CHAN_ACK message, unknown channel, "
                "instance: %s, channelId: %d\n",
                InstanceName(session), static_cast<int>(channelId));
        return;
    }
    if (channel->state == KBZ_CHANNEL_CLOSING || channel->state == KBZ_CHANNEL_PEER_CLOSING) {
        return;  // the program has closed it meanwhile
    }
    if (channel->state != KBZ_CHANNEL_INIT) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Received invalid KBZ_CTRL_OP_OPEN_CHAN_ACK message, invalid channel "
                "state, instance: %s, channelId: %d, state: %s\n",
                InstanceName(session), static_cast<int>(channelId),
                KbzChannelStateName(channel->state));
        KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
        return;
    }
    KBZ_LOG(KBZ_LOG_DEBUG,
            "KBZ: (DEBUG) Queuing channel on open%s event, instance: %s, channel: %s\n",
            kStatuses[wireStatus].text, InstanceName(session), channel->name.c_str());
    KbzQueueChannelOnOpen(channel, kStatuses[wireStatus].status,
                          data.subspan(kOpenChanAckSize, length));
    if (wireStatus == KBZ_WIRE_OPEN_SUCCESS) {
        channel->state = KBZ_CHANNEL_OPEN;
    } else {
        channel->state = KBZ_CHANNEL_OPEN_FAILED;
        KbzRemoveChannel(channel);
    }
}

void KbzCtrlOnCloseChan(KbzSession* session, std::span<const uint8_t> data) {
    if (!CheckEstablished(session, "CLOSE_CHAN", data.size(), kCloseChanSize)) {
        return;
    }
    const uint32_t channelId = Get32(data, 0);
    const uint32_t reason = Get32(data, 4);
    if (!CheckDataChannel(session, "CLOSE_CHAN", channelId)) {
        return;
    }
    KbzChannel* const channel = KbzFindChannelById(session, channelId);
    if (channel == nullptr) {
        const bool withdrawn = KbzDropOpenRequests(session, channelId);
        if (!withdrawn) {
            KBZ_LOG(KBZ_LOG_WARN,
                    "KBZ: Received KBZ_CTRL_OP_CLOSE_CHAN for an unknown channel, instance: %s, "
                    "channelId: %d\n",
                    InstanceName(session), static_cast<int>(channelId));
        }
        KbzQueueCtrlMsg(session, KbzCtrlBuildCloseChanAck(channelId, withdrawn ? 0 : 1));
        return;
    }
    static constexpr uint32_t kReasons[] = {KBZ_CHANNEL_CLOSE_NORMAL, KBZ_CHANNEL_CLOSE_REJECTED,
                                            KBZ_CHANNEL_CLOSE_ERROR};
    if (reason >= std::size(kReasons)) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_CLOSE_CHAN message, invalid close "
                "reason, instance: %s\n",
                InstanceName(session));
        KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
        return;
    }
    KBZ_LOG(KBZ_LOG_DEBUG,
            "KBZ: (DEBUG) Received KBZ_CTRL_OP_CLOSE_CHAN for channel, instance: %s, channel: %s, "
            "channelId: %d\n",
            InstanceName(session), channel->name.c_str(), static_cast<int>(channelId));
    channel->closeReason = kReasons[reason];
    channel->state = KBZ_CHANNEL_PEER_CLOSING;
    KbzQueueChannelOnClose(channel, KbzChannelCloseTrigger::OpClose);
}

void KbzCtrlOnCloseChanAck(KbzSession* session, std::span<const uint8_t> data) {
    if (!CheckEstablished(session, "CLOSE_CHAN_ACK", data.size(), kCloseChanSize)) {
        return;
    }
    const uint32_t channelId = Get32(data, 0);
    if (!CheckDataChannel(session, "CLOSE_CHAN_ACK", channelId)) {
        return;
    }
    KbzChannel* const channel = KbzFindChannelById(session, channelId);
    if (channel == nullptr) {
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: Received KBZ_CTRL_OP_CLOSE_CHAN_ACK for an unknown channel, instance: %s, "
                "channelId: %d\n",
                InstanceName(session), static_cast<int>(channelId));
    } else if (channel->state != KBZ_CHANNEL_CLOSING) {
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: Received KBZ_CTRL_OP_CLOSE_CHAN_ACK for channel not in the closing state, "
                "instance: %s, channelId: %d, state: %s\n",
                InstanceName(session), static_cast<int>(channelId),
                KbzChannelStateName(channel->state));
    } else {
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Received KBZ_CTRL_OP_CLOSE_CHAN_ACK for channel, instance: %s, "
                "channel: %s, channelId: %d\n",
                InstanceName(session), channel->name.c_str(), static_cast<int>(channelId));
        channel->state = KBZ_CHANNEL_PEER_CLOSED;
        KbzQueueChannelOnClose(channel, KbzChannelCloseTrigger::OpCloseAck);
    }
}

void KbzCtrlOnCloseSession(KbzSession* session, std::span<const uint8_t> data) {
    if (data.size() < kCloseSessionSize) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Received malformed KBZ_CTRL_OP_CLOSE_SESSION message, message too "
                "small, session: %p, sessionId: %d, instance: %s\n",
                static_cast<void*>(session), session->sessionId, InstanceName(session));
        KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
        return;
    }
    const uint32_t reason = Get32(data, 2);
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: [KBZ Close Seq] Recieved KBZ_CTRL_OP_CLOSE_SESSION, reason: %d\n",
            static_cast<int>(reason));
    KbzSessionOnPeerClose(session, reason);
}

// The peer has received payload.
void KbzCtrlOnKbzAck(KbzSession* session, int socketId, uint32_t bytes) {
    if (KbzShouldCountKbzAck(session, socketId)) {
        KbzBandwidthDetection_OnBytesAcked(session, bytes);
        session->detection.bweAckedBytes += bytes;
    }
}

}  // namespace

void KbzCtrlOnRecv(KbzSession* session, int socketId, std::span<const uint8_t> message) {
    if (message.size() < kKbzCtrlHeaderSize) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Received a malformed control message, control header is too small, "
                "instance: %s\n",
                InstanceName(session));
        KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
        return;
    }
    const auto op = static_cast<KbzCtrlOp>(message[0]);
    const uint16_t parameter = Get16(message, 2);
    std::span<const uint8_t> data;
    if ((message[1] & kCtrlHasData) != 0) {
        if (parameter > message.size() - kKbzCtrlHeaderSize) {
            KBZ_LOG(
                KBZ_LOG_ERROR,
                "KBZ: (ERROR) Received a malformed control message, control data is larger than "
                "message data, instance: %s\n",
                InstanceName(session));
            KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
            return;
        }
        data = message.subspan(kKbzCtrlHeaderSize, parameter);
    }
    if (!KbzIsSessionUsable(session)) {
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Received control operation %d when session is closing or in an error "
                "state, instance: %s, state: %s\n",
                op, InstanceName(session), KbzSessionStateName(session->state));
        return;
    }
    if (op != KBZ_CTRL_OP_INIT && op != KBZ_CTRL_OP_INIT_ACK) {
        session->peerConfirmed = true;
    }
    switch (op) {
        case KBZ_CTRL_OP_ACK:
            return KbzCtrlOnKbzAck(session, socketId, parameter + 1u);
        case KBZ_CTRL_OP_INIT:
        case KBZ_CTRL_OP_INIT_ACK:
            return KbzCtrlOnInit(session, op, data);
        case KBZ_CTRL_OP_OPEN_CHAN:
            return KbzCtrlOnOpenChan(session, data);
        case KBZ_CTRL_OP_OPEN_CHAN_ACK:
            return KbzCtrlOnOpenChanAck(session, data);
        case KBZ_CTRL_OP_CLOSE_CHAN:
            return KbzCtrlOnCloseChan(session, data);
        case KBZ_CTRL_OP_CLOSE_CHAN_ACK:
            return KbzCtrlOnCloseChanAck(session, data);
        case KBZ_CTRL_OP_RTT:
            return KbzBandwidthDetection_OnRttRequest(session);
        case KBZ_CTRL_OP_RTT_ACK:
            session->detection.queueTimeRemote = parameter;
            return KbzBandwidthDetection_OnRttAck(session);
        case KBZ_CTRL_OP_CLOSE_SESSION:
            return KbzCtrlOnCloseSession(session, data);
    }
    KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Unknown control operation, instance: %s, code: %d\n",
            InstanceName(session), op);
    KbzSetSessionError(session, KBZ_PROTOCOL_ERROR);
}
