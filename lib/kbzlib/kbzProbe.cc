#include <cstring>

#include "lib/kbzlib/kbzBandwidthDetection.h"
#include "lib/kbzlib/kbzDebug.h"

namespace {

constexpr char kProbeName[] = "kbzprobe";
constexpr uint8_t kFiller = 0xCA;

void KbzProbeOnRecv(KbzChannel* channel, uint32_t /*flags*/, void* buffer, uint32_t /*length*/,
                    void* /*clientData*/) {
    KBZLIB_RecvComplete(channel, buffer);
}

void KbzProbeOnSendComplete(KbzChannel* channel, int32_t status, void* buffer, uint32_t /*length*/,
                            void* /*clientData*/, void* /*msgClientData*/, uint64_t /*id*/) {
    if (status != KBZ_SUCCESS) {
        const KbzSession* const session = channel->session.Get();
        KBZ_LOG(KBZ_LOG_WARN,
                "KBZ: Probe channel send failed, instance: %s, sessionId: %d, session state: %s, "
                "channel state: %s, status: 0x%x\n",
                session->instance->name.c_str(), session->sessionId,
                KbzSessionStateName(session->state), KbzChannelStateName(channel->state), status);
    }
    delete[] static_cast<uint8_t*>(buffer);
}

// A tick: one message, or the end of the run.
void KbzProbeCb(KbzObject* object) {
    auto* const session = static_cast<KbzSession*>(object);
    KbzRef<KbzChannel> channel;
    uint32_t length;
    {
        KbzSessionLockScope lock(session->lock.get());
        KbzBandwidthDetection* const bwd = session->detection.bwd.get();
        if (bwd == nullptr) {
            return;  // the measurement ended while this tick was on its way
        }
        if (!bwd->probeChannel || bwd->probeMessagesLeft == 0) {
            KbzProbeStop(session);
            return;
        }
        bwd->probeMessagesLeft--;
        length = bwd->config.lowBwProbeMsgLen;
        channel = {bwd->probeChannel.Get(), KbzRefTag::ProbePoll};
    }
    auto message = std::make_unique_for_overwrite<uint8_t[]>(length);
    memset(message.get(), kFiller, length);
    if (KBZLIB_Send(channel.Get(), 0, 0, message.get(), length, nullptr, nullptr) == KBZ_SUCCESS) {
        (void)message.release();
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Sent probe message, instance: %s, sessionId: %d, session: %p, len: "
                "%u\n",
                session->instance->name.c_str(), session->sessionId, static_cast<void*>(session),
                length);
    } else {
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Failed to send probe message, instance: %s, sessionId: %d, session: "
                "%p, state: %s\n",
                session->instance->name.c_str(), session->sessionId, static_cast<void*>(session),
                KbzSessionStateName(session->state));
    }
}

}  // namespace

void KbzProbeInit(KbzSession* session) {
    KbzChannel* channel = KbzFindChannelById(session, KBZ_PROBE_CHANNEL_ID);
    if (channel == nullptr) {
        static constexpr KbzChannelEvents kEvents = {
            .onSendComplete = KbzProbeOnSendComplete,
            .onRecv = KbzProbeOnRecv,
        };
        channel =
            KbzCreateChannel(session, nullptr, KBZ_PROBE_CHANNEL_ID, kProbeName, kEvents, nullptr);
        channel->state = KBZ_CHANNEL_OPEN;
    }
    session->detection.bwd->probeChannel = {channel, KbzRefTag::ProbePoll};
}

void KbzProbeStart(KbzSession* session) {
    KbzBandwidthDetection* const bwd = session->detection.bwd.get();
    KbzProbeStop(session);
    if (!session->detection.probeNegotiated || !bwd->config.lowBwProbeEnabled ||
        !bwd->probeChannel) {
        return;
    }
    bwd->probeMessagesLeft = bwd->config.lowBwProbeMsgCount;
    KBZ_LOG(
        KBZ_LOG_DEBUG,
        "KBZ: (DEBUG) Starting probe, instance: %s, sessionId: %d, session: %p, len: %u, count: "
        "%u, period: %u ms\n",
        session->instance->name.c_str(), session->sessionId, static_cast<void*>(session),
        bwd->config.lowBwProbeMsgLen, bwd->config.lowBwProbeMsgCount,
        bwd->config.lowBwProbeSendPeriodMs);
    (void)KbzStartTimer(session->instance.Get(), KbzProbeCb, session, KbzRefTag::ProbePoll,
                        KbzTimerKind::Periodic, bwd->config.lowBwProbeSendPeriodMs * 1000ull);
}

void KbzProbeStop(KbzSession* session) {
    session->detection.bwd->probeMessagesLeft = 0;
    if (KbzStopTimer(KbzProbeCb, session)) {
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) Stopped probe, instance: %s, sessionId: %d, session: %p\n",
                session->instance->name.c_str(), session->sessionId, static_cast<void*>(session));
    }
}

// The channel stays with the session: with channel resync its numbers go on after a reconnect.
void KbzProbeUninit(KbzSession* session) { session->detection.bwd->probeChannel = {}; }
