/*
 * Carries the rolling snapshot tiers and the undo point between the tree and the configuration. A
 * table of rows pairs each node with its key, and the transfer's direction decides which side is
 * filled. The undo point needs just its table, while the tiers are numbered elements with a
 * separate count, so reading and writing them take different loops.
 */
#include "lib/vmdbvmcfg/rollingTiers.h"

namespace {

using enum VmdbVmCfgType;

constexpr const char* kTiers = "snapshot/rollingTier/";
constexpr const char* kTierCount = "snapshot/numRollingTiers";
constexpr const char* kTierCountKey = "snapshot.numRollingTiers";

constexpr VmdbVmCfgRow kTier[] = {
    {"uid", "%s.uid", Int},
    {"interval", "%s.interval", Int},
    {"baseTier", "%s.baseTier", Int},
    {"baseTierInterval", "%s.baseTierInterval", Int},
    {"maximum", "%s.maximum", Int},
    {"live", "%s.live", Bool},
    {"clientFlags", "%s.clientFlags", Int},
    {"displayName", "%s.displayName", Str, ""},
    {"description", "%s.description", Str, ""},
};

// The number is decimal here, but hexadecimal in the element's name: tier 11 is "rollingTier11" in
// the configuration and "#b" in the tree.
std::string TierKey(uint32_t number) { return "rollingTier" + std::to_string(number); }

VmdbError ReadTiers(VmdbVmCfgTransfer* transfer) {
    const uint32_t count = VmdbVmCfgGetCount(transfer, kTierCountKey);
    VMDB_TRY(VmdbVmCfgSetInt(transfer, kTierCount, count));
    VmdbVmCfgSeenSet seen;
    for (uint32_t number = 0; number < count; number++) {
        const std::string tier = VmdbVmCfgElementPath(kTiers, number);
        seen.insert(tier);
        VMDB_TRY(VmdbVmCfgSetInt(transfer, tier + "index", number));
        VMDB_TRY(VmdbVmCfgMapRows(transfer, tier, kTier, TierKey(number)));
    }
    return VmdbVmCfgRemoveOthers(transfer->vmdb, kTiers, seen);
}

// The elements' own "index" counts here, not their names.
VmdbError WriteTiers(VmdbVmCfgTransfer* transfer) {
    uint32_t count;
    VMDB_TRY(Vmdb_GetUint(transfer->vmdb, kTierCount, &count));
    std::string tier = std::string(kTiers) + "#/";
    VmdbError next;
    while ((next = Vmdb_GetNextSibling(transfer->vmdb, tier, &tier)) == VMDB_SUCCESS) {
        uint32_t number;
        VMDB_TRY(Vmdb_GetUint(transfer->vmdb, tier + "index", &number));
        // Tiers at or above the count are skipped, and their keys stay as they are. With a count
        // of 3, an edit of the tier with index 11 isn't written.
        if (number < count) {
            VMDB_TRY(VmdbVmCfgMapRows(transfer, tier, kTier, TierKey(number)));
        }
    }
    // The loop also ends when there is no next element, which isn't an error. A real failure
    // returns here, before the count is written.
    VMDB_TRY(next);
    VmdbVmCfgWriteIntValue(transfer, kTierCountKey, 0, static_cast<int32_t>(count));
    return VMDB_SUCCESS;
}

// The last row has no word of its own: a configuration without the key shows as "default" in the
// tree, and writing that back sets no key.
constexpr VmdbVmCfgEnumRow kActions[] = {
    {"keep"}, {"autoRevert"}, {"autoCommit"}, {"prompt"}, {nullptr, "default"},
};
constexpr VmdbVmCfgRow kUndopoint[] = {
    {"protected", "%s.protected", Bool},
    {"action", "%s.action", Word, nullptr, kActions},
};

}  // namespace

VmdbError VmdbVmCfgMapRollingTiers(VmdbVmCfgTransfer* transfer) {
    return transfer->writes ? WriteTiers(transfer) : ReadTiers(transfer);
}

VmdbError VmdbVmCfgMapUndopoint(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapRows(transfer, "undopoint/", kUndopoint,
                            transfer->configVersion < 8 ? "undopoint" : "snapshot");
}
