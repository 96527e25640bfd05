// Which snapshots a rolling tier keeps.
#include "lib/snapshot/tiers.h"

#include <algorithm>

#include "lib/log/log.h"
#include "lib/snapshot/snapshotInt.h"

namespace {

std::string Prefix(int32_t number) { return "rollingTier" + std::to_string(number) + "."; }

int32_t CountTiers(const SnapshotSession& session) {
    constexpr int32_t kMaxTiers = 1000;
    return std::clamp(Dictionary_GetInt32(session.config.get(), 0, "snapshot.numRollingTiers"), 0,
                      kMaxTiers);
}

// The oldest snapshots of the tier, but for `keep` of them.
SnapshotError Shorten(const SnapshotMachine& machine, int32_t tier, size_t keep, int32_t* deleted) {
    *deleted = 0;
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpenForChange(machine, &session));
    std::vector<SnapshotRecord*> held;
    for (SnapshotRecord& record : session.database.snapshots) {  // the oldest first
        if (std::ranges::find(record.tiers, tier) != record.tiers.end()) {
            held.push_back(&record);
        }
    }
    if (held.size() <= keep) {
        return {};
    }
    held.resize(held.size() - keep);
    std::vector<int32_t> unused;
    for (SnapshotRecord* const record : held) {
        std::erase(record->tiers, tier);
        Log("SNAPSHOT: %s: Removed UID %d from rolling snapshot tier %d.\n", __func__, record->uid,
            tier);
        if (record->tiers.empty()) {
            unused.push_back(record->uid);
        }
    }
    SNAPSHOT_TRY(SnapshotSaveDatabase(&session));
    if (!unused.empty()) {
        SNAPSHOT_TRY(Snapshot_Delete(machine, unused, SnapshotChildren::Keep));
    }
    *deleted = static_cast<int32_t>(unused.size());
    return {};
}

}  // namespace

SnapshotError Snapshot_ListRollingTiers(const SnapshotMachine& machine,
                                        std::vector<SnapshotTier>* tiers) {
    tiers->clear();
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    Dictionary* const config = session.config.get();
    for (int32_t i = 0; i < CountTiers(session); i++) {
        const std::string prefix = Prefix(i);
        const auto number = [&](const char* name) {
            return Dictionary_GetInt32(config, 0, "%s%s", prefix.c_str(), name);
        };
        const auto text = [&](const char* name) {
            return Dictionary_GetString(config, "", "%s%s", prefix.c_str(), name).value_or("");
        };
        tiers->push_back({
            .uid = number("uid"),
            .intervalS = number("interval"),
            .timeSinceLastS = number("timeSincelast"),
            .maximum = number("maximum"),
            .baseTier = number("baseTier"),
            .baseTierInterval = number("baseTierInterval"),
            .live = Dictionary_GetBool(config, false, "%slive", prefix.c_str()),
            .info = {text("displayName"), text("description"), number("clientFlags")},
        });
    }
    return {};
}

SnapshotError Snapshot_AddSnapshotToTier(const SnapshotMachine& machine, int32_t uid,
                                         int32_t tier) {
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpenForChange(machine, &session));
    SnapshotRecord* const record = session.database.Find(uid);
    if (record == nullptr) {
        return {SNAPSHOT_E_UNKNOWNUID};
    }
    if (std::ranges::find(record->tiers, tier) == record->tiers.end()) {
        record->tiers.push_back(tier);
    }
    return SnapshotSaveDatabase(&session);
}

SnapshotError Snapshot_CleanUpTier(const SnapshotMachine& machine, const SnapshotTier& tier,
                                   int32_t* deleted) {
    *deleted = 0;
    return tier.maximum <= 0
               ? SnapshotError{}
               : Shorten(machine, tier.uid, static_cast<size_t>(tier.maximum), deleted);
}

SnapshotError Snapshot_KillTier(const SnapshotMachine& machine, int32_t tier, int32_t* deleted) {
    return Shorten(machine, tier, 0, deleted);
}

SnapshotError Snapshot_TimeStampTiers(const SnapshotMachine& machine,
                                      std::span<const SnapshotTierTime> times) {
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    std::vector<SnapshotConfigStore::Setting> settings;
    for (int32_t i = 0; i < CountTiers(session); i++) {
        const std::string prefix = Prefix(i);
        const int32_t uid = Dictionary_GetInt32(session.config.get(), 0, "%suid", prefix.c_str());
        const auto time = std::ranges::find(times, uid, &SnapshotTierTime::uid);
        if (time != times.end()) {
            settings.push_back({prefix + "timeSincelast", std::to_string(time->sinceLastS)});
            settings.push_back(
                {prefix + "baseTierSnapshotCount", std::to_string(time->baseTierSnapshotCount)});
        }
    }
    return settings.empty() ? SnapshotError{} : SnapshotChangeConfig(&session, settings);
}
