// Clustering: a busy adapter lets several writes of TDT ("kicks") gather before it sends, which
// saves the guest interrupts. A timer sends what would wait too long.
//
// The rate is the number of kicks in the last interval, plus half the rate before.
#include <algorithm>
#include <utility>

#include "devices/e1000/e1000Int.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"

namespace {

// Written while the machine powers on.
struct {
    bool enabled;
    int32_t pollIntervalUs;
    int32_t sendThreshold;
    int32_t sendClusterSize;
    int32_t recalcIntervalUs;
} e1000ClusterCommon;

// The receive settings are checked, but have no effect: the host's ports hand over all frames that
// wait in one pass anyway.
const struct {
    const char* key;
    int32_t defaultValue;
    const char* label;
    int32_t* value;
} kSettings[] = {
    {"vnet.pollInterval", 1000, "pollInterval", &e1000ClusterCommon.pollIntervalUs},
    {"vnet.sendThreshold", 80, "shared->txRegThreshold", &e1000ClusterCommon.sendThreshold},
    {"vnet.sendClusterSize", 2, "shared->txRegClusterSize", &e1000ClusterCommon.sendClusterSize},
    {"vnet.recvThreshold", 40, "shared->rxThreshold", nullptr},
    {"vnet.recvClusterSize", 2, "shared->rxClusterSize", nullptr},
    {"vnet.maxRecvClusterSize", 32, "maxRxClusterSize", nullptr},
    {"vnet.recalcIntervalUS", 20000, "recalcIntervalUS", &e1000ClusterCommon.recalcIntervalUs},
};

uint64_t NowUs() { return Hostinfo_MonotonicTimeNS() / 1000; }

void E1000ClusterRecalc(E1000Adapter* adapter) {
    auto& cluster = adapter->cluster;
    const uint64_t nowUs = NowUs();
    const uint64_t intervals =
        (nowUs - cluster.lastRecalcUs) / std::max(e1000ClusterCommon.recalcIntervalUs, 1);
    if (intervals == 0) {
        return;
    }
    // The kicks all came in the first of these intervals, or this would have run earlier.
    constexpr uint64_t kMaxHalvings = 31;
    cluster.rate = (cluster.rate / 2 + std::exchange(cluster.kicks, 0)) >>
                   std::min(intervals - 1, kMaxHalvings);
    cluster.on = cluster.rate > static_cast<uint32_t>(e1000ClusterCommon.sendThreshold);
    cluster.lastRecalcUs = nowUs;
}

void SendWaiting(E1000Adapter* adapter) {
    adapter->cluster.waitingKicks = 0;
    E1000TxRing(adapter);
}

void Poll(void* data) {
    auto* const adapter = static_cast<E1000Adapter*>(data);
    adapter->cluster.pollArmed = false;
    if (adapter->cluster.waitingKicks != 0) {
        SendWaiting(adapter);
    }
}

}  // namespace

bool E1000ClusterSetup() {
    for (const auto& setting : kSettings) {
        const int32_t value = ConfigDB_GetInt32(setting.defaultValue, "%s", setting.key);
        if (value < 0) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.e1000.invalidVnetParameter)Failed to power on due to invalid VNET %s "
                "parameter value.\n",
                setting.label);
            return false;
        }
        if (setting.value != nullptr) {
            *setting.value = value;
        }
    }
    const bool disabled = ConfigDB_GetBool(false, "e1000.disableClustering");
    if (disabled) {
        Log("E1000: clustering has been disabled\n");
    }
    e1000ClusterCommon.enabled = !disabled && !ConfigDB_GetBool(false, "vnet.noPollCallback");
    return true;
}

void E1000ClusterJoin(E1000Adapter* adapter) {
    if (e1000ClusterCommon.enabled && !adapter->cluster.counted &&
        MAC_WantsCallbackChip(adapter->mac.get())) {
        adapter->cluster = {.counted = true, .lastRecalcUs = NowUs()};
    }
}

void E1000ClusterLeave(E1000Adapter* adapter) {
    if (adapter->cluster.pollArmed) {
        Poll_CallbackRemoveRTime(Poll, adapter, false);
    }
    adapter->cluster = {};
}

void E1000ClusterKick(E1000Adapter* adapter) {
    auto& cluster = adapter->cluster;
    if (cluster.counted) {
        E1000ClusterRecalc(adapter);
        cluster.kicks++;
    }
    if (!cluster.on ||
        ++cluster.waitingKicks >= static_cast<uint32_t>(e1000ClusterCommon.sendClusterSize)) {
        SendWaiting(adapter);
    } else if (!std::exchange(cluster.pollArmed, true)) {
        Poll_CallbackRTime(Poll, adapter, e1000ClusterCommon.pollIntervalUs, false, adapter->lock);
    }
}
