// The snapshots as clients of the tree database see them: "snapshot", whose elements "tree/#UID"
// refer to one another.
#include <algorithm>

#include "lib/log/log.h"
#include "lib/vmdb/vmdbPath.h"
#include "management/snapshot/take.h"
#include "qev/calls/automation.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

constexpr char kTree[] = "/vm/#_QEV/snapshot/tree/";

std::string Element(uint64_t number) { return "#" + VmdbUtil_FormatIndex(number) + "/"; }

std::string ElementOf(const SnapshotTree& tree, int index) {
    return index == SnapshotTree::kNone
               ? ""
               : kTree + Element(static_cast<uint64_t>(tree.nodes[index].uid));
}

VmdbError Refer(VmdbCtx* context, const std::string& path, const std::string& element) {
    return element.empty() ? Vmdb_Unset(context, path) : Vmdb_Set(context, path, element);
}

VmdbError WriteList(VmdbCtx* context, const std::string& array, const char* node,
                    std::span<const std::string> values) {
    for (size_t i = 0; i < values.size(); i++) {
        VMDB_TRY(Vmdb_Set(context, array + "/" + Element(i) + node, values[i]));
    }
    return VMDB_SUCCESS;
}

VmdbError WriteNode(VmdbCtx* context, const SnapshotTree& tree, int index) {
    constexpr const char* kTypes[] = {"poweredOff", "poweredOn", "suspended"};
    const SnapshotTree::Node& node = tree.nodes[index];
    const std::string element = ElementOf(tree, index);
    const auto type = static_cast<size_t>(node.type);
    VMDB_TRY(Vmdb_SetInt(context, element + "snapshotUID", node.uid));
    VMDB_TRY(Vmdb_Set(context, element + "displayName", node.displayName));
    VMDB_TRY(Vmdb_Set(context, element + "description", node.description));
    VMDB_TRY(Vmdb_SetLong(context, element + "createTime", node.createTime));
    VMDB_TRY(
        Vmdb_Set(context, element + "type", type < std::size(kTypes) ? kTypes[type] : "undefined"));
    VMDB_TRY(Vmdb_SetBool(context, element + "hasIndependentDisks", tree.hasIndependentDisks));
    VMDB_TRY(Vmdb_SetInt(context, element + "clientFlags", node.clientFlags));
    VMDB_TRY(Refer(context, element + "parent", ElementOf(tree, node.parent)));
    VMDB_TRY(Refer(context, element + "sibling", ElementOf(tree, node.nextSibling)));
    VMDB_TRY(Refer(context, element + "firstChild", ElementOf(tree, node.firstChild)));
    VMDB_TRY(WriteList(context, element + "clones", "cfgFile", node.clones));
    VMDB_TRY(WriteList(context, element + "filenames", "path", node.diskFiles));
    for (size_t i = 0; i < node.tiers.size(); i++) {
        VMDB_TRY(Vmdb_SetInt(context, element + "tiers/" + Element(i) + "uid", node.tiers[i]));
    }
    return VMDB_SUCCESS;
}

VmdbError Write(VmdbCtx* context, const SnapshotTree& tree) {
    VMDB_TRY(Vmdb_Unset(context, "snapshot/tree"));
    for (size_t i = 0; i < tree.nodes.size(); i++) {
        VMDB_TRY(WriteNode(context, tree, static_cast<int>(i)));
    }
    VMDB_TRY(Refer(context, "snapshot/current", ElementOf(tree, tree.current)));
    VMDB_TRY(Refer(context, "snapshot/top",
                   ElementOf(tree, tree.nodes.empty() ? SnapshotTree::kNone : 0)));
    VMDB_TRY(Vmdb_SetBool(context, "snapshot/needsConsolidate", tree.needConsolidate));
    VMDB_TRY(Vmdb_Unset(context, "snapshot/mru/item"));
    for (size_t i = 0; i < tree.mru.size(); i++) {
        const std::string item = "snapshot/mru/item/" + Element(i);
        VMDB_TRY(Vmdb_SetInt(context, item + "index", static_cast<int32_t>(i)));
        VMDB_TRY(Vmdb_SetInt(context, item + "snapshotUID", tree.mru[i]));
    }
    return VMDB_SUCCESS;
}

}  // namespace

void SnapshotQEVPublishTree() {
    SnapshotTree tree;
    const SnapshotError error = Snapshot_GetTree(SnapshotQEV_GetMachine(), &tree);
    if (error.Failed()) {
        return Log("%s: Failed to retrieve snapshot tree: %s (%d)\n", __func__,
                   Snapshot_Err2String(error), error.type);
    }
    QEVVmdb_Publish(__func__, [&](VmdbCtx* context) { return Write(context, tree); });
}

void SnapshotQEVReportChanged() {
    SnapshotQEVPublishTree();
    VMAutomation_ReportEvent(VMAUTOMATION_EVENT_SNAPSHOT_CHANGED);
}
