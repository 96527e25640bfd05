#include "lib/kbzlib/kbzTransportSwitch.h"

#include <algorithm>

#include "lib/kbzlib/kbzAsockBackend.h"
#include "lib/kbzlib/kbzBandwidthDetection.h"

namespace {

constexpr double kMinPollPeriodMs = 1000;
constexpr double kBytesPerSecondPerKbps = 125;

const char* YesNo(bool value) { return value ? "Yes" : "No"; }

void KbzDataTransportSwitchPollCb(KbzObject* object) {
    auto* const session = static_cast<KbzSession*>(object);
    KbzNetworkStats stats;
    const int32_t status = KbzMultiAsockBackendGetNwStats(session, &stats);
    KbzSessionLockScope lock(session->lock.get());
    KbzSessionSockets& sockets = session->sockets;
    if (sockets.backends.empty()) {
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) %s: KbzSession: %p has no AsockBackends, DataTransportSwitch is Not "
                "Applicable currently. \n",
                __func__, static_cast<void*>(session));
        return;
    }
    if (status != KBZ_SUCCESS) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) %s: Failed to get NetworkStats. \n", __func__);
        return;
    }
    if (sockets.switchPolicy == nullptr || !KbzDataTransportSwitchNeeded(session, stats)) {
        return;
    }
    if (sockets.backends.size() != 2) {
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: %s: KbzSession: %p has %d AsockBackends, DataTransportSwitch is Not "
                "Applicable. \n",
                __func__, static_cast<void*>(session), static_cast<int>(sockets.backends.size()));
        return;
    }
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: %s: Switching %s for session: %p, sessionId: %d \n", __func__,
            KbzIsActiveAsockBackendTCP(session) ? "TCP -> RIDO" : "RIDO -> TCP",
            static_cast<void*>(session), session->sessionId);
    sockets.activeIndex = sockets.activeIndex == 0 ? 1 : 0;
    KbzPostWork(session->instance.Get(), session);
}

}  // namespace

int32_t KBZLIB_SetTransportSwitchPolicy(KbzSession* session, const KbzSwitchPolicyValues& policy) {
    if (session == nullptr || session->magic != KBZ_TAG_SESSION || !session->IsAgent()) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzSessionLockScope lock(session->lock.get());
    return session->state == KBZ_SESSION_INIT &&
                   KbzDataTransportSwitch_SetTransportSwitchPolicy(session, policy)
               ? KBZ_SUCCESS
               : KBZ_INVALID_STATE;
}

bool KbzDataTransportSwitch_SetTransportSwitchPolicy(KbzSession* session,
                                                     const KbzSwitchPolicyValues& values) {
    if (session->sockets.switchPolicy != nullptr) {
        KBZ_LOG(
            KBZ_LOG_ERROR,
            "KBZ: (ERROR) KbzSession already has SwitchPolicy configured. SwitchPolicy can be set "
            "only once for a Session's lifetime.\n");
        return false;
    }
    session->sockets.switchPolicy = std::make_unique<KbzSwitchPolicy>();
    KbzSwitchPolicyValues& stored = session->sockets.switchPolicy->values;
    stored = values;
    stored.switchPollPeriodMS = std::max(kMinPollPeriodMs, values.switchPollPeriodMS);
    return true;
}

std::optional<KbzSwitchPolicyValues> KbzDataTransportSwitch_GetTransportSwitchPolicy(
    KbzSession* session) {
    if (session->sockets.switchPolicy == nullptr) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) KbzSession's DataTransportSswitch hasn't Started. Use "
                "KbzDataTransportSwitch_Start() first, session: %p.\n",
                static_cast<void*>(session));
        return {};
    }
    return session->sockets.switchPolicy->values;
}

bool KbzDataTransportSwitch_ForceSwitch(KbzSession* session) {
    const bool ok = session->sockets.switchPolicy != nullptr;
    if (ok) {
        session->sockets.switchPolicy->forceSwitch = true;
    }
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: Request to do a ForceSwitch: %s.\n", ok ? "Succeeded" : "Failed");
    return ok;
}

bool KbzDataTransportSwitch_Start(KbzSession* session) {
    KbzSwitchPolicy* const policy = session->sockets.switchPolicy.get();
    if (policy == nullptr) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) KbzSession::dataTransportSwitch is not initialized, session: %p.\n",
                static_cast<void*>(session));
        return false;
    }
    const KbzAsockBackend* const tcp = KbzGetTCPAsockBackend(session);
    policy->isKbzBweUsedForTcp = tcp != nullptr && !tcp->socket.isEndToEndConnection;
    policy->forceSwitch = false;
    if (session->sockets.backends.size() == 2 && KbzIsActiveAsockBackendTCP(session)) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: %s: Requesting a ForceSwitch, session: %p.\n", __func__,
                static_cast<void*>(session));
        KbzDataTransportSwitch_ForceSwitch(session);
    }
    const KbzSwitchPolicyValues& v = policy->values;
    KBZ_LOG(
        KBZ_LOG_INFO,
        "KBZ: %s: DataTransportSwitch Started for KbzSession: %p, isKbzBweUsed for TCP: %s, "
        "dataTransportSwitchCbPeriodMS: %.2f, beatToTcp Bw in Kbps: %.2f, beatToTcp Bw in KBps: "
        "%.2f, beatToTcp PktLossPercentage: %.2f, beatToTcp RttMS: %.2f, beatToTcp "
        "RttVarPercentage: %.2f, tcpToBeat Bw in Kbps: %.2f, tcpToBeat Bw in KBps: %.2f, "
        "tcpToBeat RttVarPercentage: %.2f, tcpToBeat RttMS: %.2f, beatToTcp Threshold: %u, "
        "tcpToBeat Threshold: %u, isSwitchingAlwaysEnabled: %s, switchCountMax: %d. \n",
        __func__, static_cast<void*>(session), YesNo(policy->isKbzBweUsedForTcp),
        v.switchPollPeriodMS, v.beatToTcpBwKbps, v.beatToTcpBwKbps * 0.125,
        v.beatToTcpPktLossPercentage, v.beatToTcpRttMS, v.beatToTcpRttVarPercentage,
        v.tcpToBeatBwKbps, v.tcpToBeatBwKbps * 0.125, v.tcpToBeatRttVarPercentage, v.tcpToBeatRttMS,
        v.beatToTcpThreshold, v.tcpToBeatThreshold, YesNo(v.isSwitchingAlwaysEnabled),
        v.switchCountMax);
    const bool ok = KbzStartTimer(
        session->instance.Get(), KbzDataTransportSwitchPollCb, session, KbzRefTag::Snapshot,
        KbzTimerKind::Periodic, static_cast<uint64_t>(1000 * std::min(v.switchPollPeriodMS, 1e12)));
    if (!ok) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Failed to register KbzDataTransportSwitchPollCb, instance: %s, "
                "session:%p, sessionId: %d, status: %d \n",
                session->instance->name.c_str(), static_cast<void*>(session), session->sessionId,
                KBZ_FAILURE);
    }
    return true;
}

void KbzDataTransportSwitch_Stop(KbzSession* session) {
    if (KbzStopTimer(KbzDataTransportSwitchPollCb, session)) {
        KBZ_LOG(KBZ_LOG_INFO,
                "KBZ: Unregistered KbzDataTransportSwitchPollCb, instance: %s, session:%p, "
                "sessionId: %d, \n",
                session->instance->name.c_str(), static_cast<void*>(session), session->sessionId);
    }
}

bool KbzDataTransportSwitch_Destroy(KbzSession* session) {
    KbzDataTransportSwitch_Stop(session);
    return std::exchange(session->sockets.switchPolicy, nullptr) != nullptr;
}

void KbzDataTransportSwitch_ResetSwitchCount(KbzSession* session) {
    if (session->sockets.switchPolicy != nullptr) {
        session->sockets.switchPolicy->switchCount = 0;
    }
}

// ---- The decision ----------------------------------------------------------------------------

namespace {

bool Reached(KbzSwitchPolicy* policy, bool holds, uint32_t threshold) {
    if (!holds) {
        policy->consecutiveCount = 0;
        return false;
    }
    if (++policy->consecutiveCount < threshold) {
        return false;
    }
    policy->consecutiveCount = 0;
    return true;
}

}  // namespace

bool KbzDataTransportSwitchNeeded(KbzSession* session, const KbzNetworkStats& stats) {
    KbzSwitchPolicy* const policy = session->sockets.switchPolicy.get();
    const KbzSwitchPolicyValues& v = policy->values;
    if (policy->forceSwitch) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: ForceSwitch for KbzSssion: %p.\n", static_cast<void*>(session));
        policy->forceSwitch = false;
        return true;
    }
    if (v.switchCountMax != -1 &&
        static_cast<int64_t>(policy->switchCount) >= static_cast<int64_t>(v.switchCountMax)) {
        return false;
    }
    const bool onTcp = KbzIsActiveAsockBackendTCP(session);
    const double rttMs = 1000 * stats.rttSeconds;
    const double variance = rttMs > 0 ? 1000 * stats.rttVarianceSeconds / rttMs * 100 : 0;
    KBZ_LOG(KBZ_LOG_INFO,
            "KBZ: %s: session: %p, sessionId: %d, activeAsockBackendIndex: %d, (%s) "
            "bandwidthKiloBytesPerSecond: %.2f, packetLossPercent: %.2f, rttSeconds: %.4f, "
            "rttVarianceSeconds: %.4f, rttVariancePercentage: %.2f%% \n",
            __func__, static_cast<void*>(session), session->sessionId, session->sockets.activeIndex,
            onTcp ? "TCP" : "RIDO", stats.bandwidthBytesPerSecond / 1000, stats.packetLossPercent,
            stats.rttSeconds, stats.rttVarianceSeconds, variance);
    if (v.isSwitchingAlwaysEnabled) {
        policy->switchCount++;
        return true;
    }

    const double bandwidth = stats.bandwidthBytesPerSecond;
    bool needed;
    if (onTcp) {
        const bool poor =
            rttMs >= v.tcpToBeatRttMS && kBytesPerSecondPerKbps * v.tcpToBeatBwKbps >= bandwidth;
        const bool unsteady = !policy->isKbzBweUsedForTcp &&
                              variance >= v.tcpToBeatRttVarPercentage && variance < 100;
        needed = Reached(policy, unsteady || poor, v.tcpToBeatThreshold);
    } else {
        const bool good = bandwidth >= kBytesPerSecondPerKbps * v.beatToTcpBwKbps &&
                          v.beatToTcpPktLossPercentage >= stats.packetLossPercent &&
                          v.beatToTcpRttVarPercentage >= variance && v.beatToTcpRttMS >= rttMs;
        needed = Reached(policy, good, v.beatToTcpThreshold);
    }
    policy->switchCount += needed ? 1 : 0;
    return needed;
}
