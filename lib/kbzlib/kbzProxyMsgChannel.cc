// Group message channels at the server: their registry is in the main session, and each message
// goes to every other one of its session.
#include <algorithm>
#include <cstring>

#include "lib/kbzlib/kbzProxyMsg.h"
#include "lib/kbzlib/kbzSession.h"

namespace {

KbzRef<KbzSession> FindMainSession(int32_t sessionId) {
    const KbzRef<KbzInstance> instance = KbzMainInstanceAcquire();
    return instance ? KbzInstanceFindSession(instance.Get(), sessionId) : KbzRef<KbzSession>();
}

void OnOpenRequest(KbzProxyNode* node, int32_t sessionId, const KbzMsgOpenRequest& request) {
    KbzMsgOpenResponse response = {.sessionId = request.sessionId, .reqId = request.reqId};
    if (static_cast<int32_t>(request.sessionId) != sessionId) {
        KBZ_LOG(
            KBZ_LOG_ERROR,
            "KBZ: (ERROR) Received msg channel open request on wrong session. Received on session "
            "Id - %d but req is for session Id - %d\n",
            sessionId, static_cast<int32_t>(request.sessionId));
    } else if (const KbzRef<KbzSession> session = FindMainSession(sessionId)) {
        KbzMsgChannel channel;
        channel.sessionId = sessionId;
        channel.desc = request.desc;
        channel.nodeId = request.nodeId;
        channel.state = KbzMsgChannel::Open;
        KbzSessionLockScope lock(session->lock.get());
        uint64_t id;
        if (KbzSessionAddMsgChannel(session.Get(), node, channel, &id) == KBZ_SUCCESS) {
            response.accepted = 1;
            response.msgChannelId = id;
        }
    } else {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Session with Id - %d not found to Open Msg Channel.\n",
                sessionId);
    }
    KbzProxyServerSendControl(
        node, KbzProxyMsgChannel,
        KbzProxyBuildBody(KbzMsgChannelOpenResponse, &response, sizeof response));
}

void OnClose(KbzProxyNode* node, int32_t sessionId, const KbzMsgClose& request) {
    if (static_cast<int32_t>(request.sessionId) != sessionId) {
        KBZ_LOG(
            KBZ_LOG_ERROR,
            "KBZ: (ERROR) Received msg channel close request on wrong session. Received on node - "
            "session - %d but req is for session - %d\n",
            sessionId, static_cast<int32_t>(request.sessionId));
        return;
    }
    const KbzRef<KbzSession> session = FindMainSession(sessionId);
    if (!session) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Could not find main session\n");
        return;
    }
    {
        KbzSessionLockScope lock(session->lock.get());
        if (KbzSessionRemoveMsgChannel(session.Get(), request.msgChannelId) != KBZ_SUCCESS) {
            return;
        }
    }
    KbzProxyServerForOtherNodes(node, sessionId, KbzProxyMsgChannel,
                                KbzProxyBuildBody(KbzMsgChannelClose, &request, sizeof request));
}

void OnSendRequest(int32_t sessionId, const KbzMsgSendRequest& request,
                   std::span<const uint8_t> data) {
    if (static_cast<int32_t>(request.sessionId) != sessionId) {
        KBZ_LOG(
            KBZ_LOG_ERROR,
            "KBZ: (ERROR) Received msg channel message send request on wrong session. Received on "
            "node - session - %d but req is for session - %d\n",
            sessionId, static_cast<int32_t>(request.sessionId));
        return;
    }
    const KbzRef<KbzSession> session = FindMainSession(sessionId);
    if (!session) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Could not find main session with Id - %d to send msg\n", sessionId);
        return;
    }
    if (request.group != kKbzMsgChannelEveryone) {
        return;
    }
    std::vector<std::pair<KbzProxyNode*, uint64_t>> targets;
    {
        KbzSessionLockScope lock(session->lock.get());
        for (const KbzMsgChannelEntry& entry : session->msgChannels.entries) {
            if (entry.channel->msgChannelId != request.srcMsgChannelId) {
                targets.emplace_back(static_cast<KbzProxyNode*>(entry.node),
                                     entry.channel->msgChannelId);
            }
        }
    }
    for (const auto& [node, id] : targets) {
        KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Sending msg to channel Id - %lu\n", id);
        const KbzMsgDeliver deliver = {
            .sessionId = request.sessionId,
            .srcMsgChannelId = request.srcMsgChannelId,
            .group = request.group,
            .targetMsgChannelId = id,
            .reserved = 0,
            .desc = request.desc,
            .zero = 0,
            .nodeId = request.nodeId,
            .srcMsgChannelId2 = request.srcMsgChannelId,
            .length = request.length,
        };
        KbzProxyServerSendControl(
            node, KbzProxyMsgChannel,
            KbzProxyBuildBody(KbzMsgChannelDeliver, &deliver, sizeof deliver, data));
    }
}

}  // namespace

int32_t KbzSessionAddMsgChannel(KbzSession* session, KbzProxyNode* node, KbzMsgChannel channel,
                                uint64_t* msgChannelId) {
    KbzSessionMsgChannels& registry = session->msgChannels;
    if (registry.entries.size() >= kKbzMaxMsgChannels) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Reached max number of msg channels for session - %p\n",
                static_cast<void*>(session));
        return KBZ_FAILURE;
    }
    channel.msgChannelId = *msgChannelId = ++registry.lastId;
    registry.entries.push_back(
        {node, {new KbzMsgChannel(channel), [](KbzMsgChannel* old) { delete old; }}});
    return KBZ_SUCCESS;
}

int32_t KbzSessionRemoveMsgChannel(KbzSession* session, uint64_t msgChannelId) {
    const size_t removed =
        std::erase_if(session->msgChannels.entries, [&](const KbzMsgChannelEntry& entry) {
            return entry.channel->msgChannelId == msgChannelId;
        });
    if (removed == 0) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Did not find msg channel Id - %lu in session - %p\n",
                msgChannelId, static_cast<void*>(session));
        return KBZ_FAILURE;
    }
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Found msg channel Id -  %lu to delete\n", msgChannelId);
    return KBZ_SUCCESS;
}

void KbzProxyServerOnMsgChannel(KbzProxyNode* node, int32_t sessionId,
                                std::span<const uint8_t> payload) {
    uint32_t kind;
    bool valid = KbzProxyParseBody(payload, &kind);
    const std::span<const uint8_t> body = valid ? payload.subspan(sizeof kind) : payload;
    if (valid && kind == KbzMsgChannelOpenRequest) {
        KbzMsgOpenRequest request;
        valid = KbzProxyParseBody(body, &request) && KbzMsgChannelDesc_IsValid(request.desc);
        if (valid) {
            OnOpenRequest(node, sessionId, request);
        }
    } else if (valid && kind == KbzMsgChannelClose) {
        KbzMsgClose request;
        valid = KbzProxyParseBody(body, &request);
        if (valid) {
            OnClose(node, sessionId, request);
        }
    } else if (valid && kind == KbzMsgChannelSendRequest) {
        KbzMsgSendRequest request;
        valid = KbzProxyParseBody(body, &request) && KbzMsgChannelDesc_IsValid(request.desc) &&
                request.length == body.size() - sizeof request;
        if (valid) {
            OnSendRequest(sessionId, request, body.subspan(sizeof request));
        }
    } else if (valid) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Received unknown msg channel control message type - %d\n",
                static_cast<int>(kind));
        valid = false;
    }
    if (!valid) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Control message for msg channel failed\n");
    }
}

void KbzProxyServerDropMsgChannels(KbzProxyNode* node, int32_t sessionId) {
    if (const KbzRef<KbzSession> session = FindMainSession(sessionId)) {
        KbzSessionLockScope lock(session->lock.get());
        std::erase_if(session->msgChannels.entries,
                      [&](const KbzMsgChannelEntry& entry) { return entry.node == node; });
    }
}
