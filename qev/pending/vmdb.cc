// The process's own tree database, with only the nodes that the built modules use. It has no
// clients, and so its contexts have no poll loop for callbacks.
#include "qev/calls/vmdb.h"

#include "lib/panic/panic.h"
#include "lib/vmdbschema/policyState.h"
#include "qev/pending/pending.h"

namespace {

using enum VmdbType;

constexpr VmdbSchemaRow kMachine[] = {
    {".."},
    {""},
    {"mvm"},
    {"mvm/policyEffect"},
    {"mvm/policyEffect/policyBlocked", Bool, "0"},
    {"mvm/policyState"},
    {"mvm/policyState/val"},
    {"qev"},
    {"qev/gosInstalledStatus", Enum, "unknown", "notFound|unknown"},
    {"qev/cfgState"},
    {"qev/cfgState/val"},
    {"qev/cfgState/val/policy"},
    {"qev/cfgState/val/policy/vm"},
    {"qev/cfgState/val/policy/vm/setupComplete", Bool, "0"},
    {"qev/cfgState/val/dev"},
    {"qev/cfgState/val/dev/#"},
};
constexpr VmdbSchemaRow kDevice[] = {
    {"class", OneOf},
    {"class/nic"},
    {"class/nic/ix", Int, "0"},
    {"class/nic/addressType", Enum, "none", "none|static|generated|jyp"},
    {"class/nic/address", Str},
    {"class/nic/bandwidthLimitKbps"},
    {"class/nic/bandwidthLimitKbps/incoming", Int, "-1"},
    {"class/nic/bandwidthLimitKbps/outgoing", Int, "-1"},
    {"class/nic/packetLoss"},
    {"class/nic/packetLoss/incoming"},
    {"class/nic/packetLoss/incoming/millirate", Int, "0"},
    {"class/nic/packetLoss/incoming/numPackets", Int, "0"},
    {"class/nic/packetLoss/outgoing"},
    {"class/nic/packetLoss/outgoing/millirate", Int, "0"},
    {"class/nic/packetLoss/outgoing/numPackets", Int, "0"},
    {"class/nic/latency"},
    {"class/nic/latency/incoming", Int, "-1"},
    {"class/nic/latency/outgoing", Int, "-1"},
};
// The policy modules use these besides the nodes of VmSchema_DeclarePolicyState.
constexpr VmdbSchemaRow kFurtherPolicy[] = {
    {"metadata/status", Str},
    {"metadata/devices"},
    {"metadata/devices/#"},
    {"metadata/devices/#/lastConnected", Bool, "0"},
    {"metadata/devices/#/lastAccess", Bool, "1"},
    {"policySet/devices"},
    {"policySet/devices/#"},
    {"policySet/devices/#/allow", Bool, "1"},
    {"policySet/thinPrint"},
    {"policySet/thinPrint/enabled", Bool, "0"},
};

void DeclareMachine(VmdbSchemaCursor* cursor) {
    VmdbSchema_Enter(cursor, "vm/#");
    VmdbSchema_DeclareNodes(cursor, kMachine);
    VmdbSchema_Enter(cursor, "qev/cfgState/val/dev/#");
    VmdbSchema_DeclareNodes(cursor, kDevice);
    VmdbSchema_Leave(cursor);
    VmdbSchema_Enter(cursor, "mvm/policyState/val");
    VmSchema_DeclarePolicyState(cursor);
    VmdbSchema_DeclareNodes(cursor, kFurtherPolicy);
    VmdbSchema_Leave(cursor);
    VmdbSchema_Leave(cursor);
}

VmdbDb* TheDb() {
    static VmdbDb* const db = [] {
        std::unique_ptr<VmdbDb> created = Vmdb_AllocDb();
        VERIFY(VmdbSchema_Run(created.get(), DeclareMachine) >= 0);
        return created.release();
    }();
    return db;
}

}  // namespace

PENDING std::string QEVVmdb_GetVmPath() { return "/vm/#_QEV"; }
PENDING std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtx() {
    std::unique_ptr<VmdbCtx> context;
    if (Vmdb_AllocCtx(TheDb(), "U:qev", &context) < 0 ||
        Vmdb_SetCurrentPath(context.get(), QEVVmdb_GetVmPath()) < 0) {
        return nullptr;
    }
    return context;
}
