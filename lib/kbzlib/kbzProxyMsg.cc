#include "lib/kbzlib/kbzProxyMsg.h"

#include <algorithm>
#include <cstring>

#include "lib/kbzlib/kbzSession.h"
#include "lib/string/str.h"

namespace {

// A name that fills its field: one NUL, at the end.
std::optional<std::string_view> TextOf(std::span<const uint8_t> field) {
    const auto* const text = reinterpret_cast<const char*>(field.data());
    if (field.empty() || field.size() - 1 > KBZ_MAX_CHANNEL_NAME ||
        strnlen(text, field.size()) != field.size() - 1) {
        return {};
    }
    return std::string_view(text, field.size() - 1);
}

void Append(std::vector<uint8_t>* to, std::string_view text) {
    to->insert(to->end(), text.begin(), text.end());
    to->push_back(0);
}

}  // namespace

std::optional<KbzProxyMsg> KbzProxyParseMsg(std::span<const uint8_t> message) {
    KbzProxyCtrlMsgHeader header;
    if (!KbzProxyParseBody(message, &header) || header.totalLength != message.size() ||
        header.magic != kKbzProxyMagic || header.payloadLength != message.size() - sizeof header) {
        return {};
    }
    return KbzProxyMsg{header.version, header.type, message.subspan(sizeof header)};
}

void KbzProxyLogUnhandled(const char* side, const KbzProxyMsg& message) {
    if (message.version <= kKbzProxyVersion) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy %s GOT UNKNOWN CONTROL MSG TYPE %u\n", side,
                message.type);
    } else {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy %s got unsupported control type %u\n", side,
                message.type);
    }
}

std::optional<std::string_view> KbzProxyParseName(std::span<const uint8_t> payload) {
    return TextOf(payload);
}

std::optional<KbzProxyNames> KbzProxyParseNames(std::span<const uint8_t> payload) {
    const auto end = std::ranges::find(payload, 0);
    if (end == payload.end()) {
        return {};
    }
    const auto length = static_cast<size_t>(end - payload.begin()) + 1;
    const auto first = TextOf(payload.first(length));
    const auto second = TextOf(payload.subspan(length));
    if (!first.has_value() || !second.has_value()) {
        return {};
    }
    return KbzProxyNames{*first, *second};
}

std::optional<uint64_t> KbzProxyParseRef(std::span<const uint8_t> payload) {
    uint64_t ref;
    return payload.size() == sizeof ref && KbzProxyParseBody(payload, &ref) ? std::optional(ref)
                                                                            : std::nullopt;
}

std::optional<KbzProxyChannelRefMsg> KbzProxyParseChannelRef(std::span<const uint8_t> payload) {
    KbzProxyChannelRefMsg message;
    if (!KbzProxyParseBody(payload, &message.fields)) {
        return {};
    }
    const std::span<const uint8_t> names = payload.subspan(sizeof message.fields);
    const uint64_t listenerLength = message.fields.listenerNameLength;
    if (listenerLength + message.fields.channelNameLength != names.size()) {
        return {};
    }
    const auto listenerName = TextOf(names.first(listenerLength));
    const auto channelName = TextOf(names.subspan(listenerLength));
    if (!listenerName.has_value() || !channelName.has_value()) {
        return {};
    }
    message.listenerName = *listenerName;
    message.channelName = *channelName;
    return message;
}

bool KbzMsgChannelDesc_IsValid(const KbzMsgChannelDesc& desc) {
    return strnlen(desc.name, sizeof desc.name) < sizeof desc.name &&
           strnlen(desc.featureName, sizeof desc.featureName) < sizeof desc.featureName;
}

int32_t KbzProxySendMsg(const char* side, KbzChannel* channel, KbzProxyMsgType type,
                        std::span<const uint8_t> payload) {
    const KbzProxyCtrlMsgHeader header = {
        .totalLength = static_cast<uint32_t>(sizeof header + payload.size()),
        .magic = kKbzProxyMagic,
        .version = kKbzProxyVersion,
        .type = type,
        .payloadLength = static_cast<uint32_t>(payload.size()),
    };
    auto message = std::make_unique_for_overwrite<uint8_t[]>(header.totalLength);
    memcpy(message.get(), &header, sizeof header);
    if (!payload.empty()) {
        memcpy(message.get() + sizeof header, payload.data(), payload.size());
    }
    KBZ_LOG(KBZ_LOG_TRACE, "KBZ: (TRACE) Sending msg of len - %u\n", header.payloadLength);
    const int32_t status =
        KBZLIB_Send(channel, 0, 0, message.get(), header.totalLength, nullptr, nullptr);
    if (status == KBZ_SUCCESS) {
        (void)message.release();
    } else {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Proxy %s control KBZLIB_Send FAILED, status=0x%x\n", side,
                status);
    }
    return status;
}

void KbzProxyCtrlSendComplete(KbzChannel* /*channel*/, int32_t /*status*/, void* buffer,
                              uint32_t /*length*/, void* /*clientData*/, void* /*msgClientData*/,
                              uint64_t /*messageId*/) {
    delete[] static_cast<uint8_t*>(buffer);
}

std::vector<uint8_t> KbzProxyBuildName(std::string_view name) {
    std::vector<uint8_t> payload;
    Append(&payload, name);
    return payload;
}

std::vector<uint8_t> KbzProxyBuildNames(std::string_view first, std::string_view second) {
    std::vector<uint8_t> payload;
    Append(&payload, first);
    Append(&payload, second);
    return payload;
}

std::vector<uint8_t> KbzProxyBuildChannelRef(const KbzProxyChannelRefMsg& message) {
    KbzProxyChannelRefFields fields = message.fields;
    fields.listenerNameLength = static_cast<uint32_t>(message.listenerName.size() + 1);
    fields.channelNameLength = static_cast<uint32_t>(message.channelName.size() + 1);
    std::vector<uint8_t> payload(sizeof fields);
    memcpy(payload.data(), &fields, sizeof fields);
    Append(&payload, message.listenerName);
    Append(&payload, message.channelName);
    return payload;
}

std::vector<uint8_t> KbzProxyBuildBody(KbzProxyMsgChannelKind kind, const void* record, size_t size,
                                       std::span<const uint8_t> data) {
    std::vector<uint8_t> payload(sizeof kind + size);
    memcpy(payload.data(), &kind, sizeof kind);
    memcpy(payload.data() + sizeof kind, record, size);
    payload.insert(payload.end(), data.begin(), data.end());
    return payload;
}

std::string KbzProxyControlChannelName(uint32_t nodeId) {
    return Str_AsprintfOrPanic("KbzProxyControlChannel%u", nodeId);
}
