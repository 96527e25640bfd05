// Subtrees that recur all over the tree.
#include "lib/vmdbschema/sharedSchema.h"

#include "lib/vmdbschema/vmSchema.h"

namespace {

using namespace VmdbRows;

// The paths already begin with `msgList`, so this is mounted on the node that holds the list;
// mounted on `msgList` itself it would give `msgList/msgList/#`. The order of messages and
// arguments is kept in `position` and `index`, and an argument has its type beside two places for
// its value.
constexpr VmdbSchemaRow kMsgList[] = {
    {"msgList/#/position", Int("0")},
    {"msgList/#/msgid", Str()},
    {"msgList/#/format", Str()},
    {"msgList/#/numArgs", Int("0")},
    {"msgList/#/argList/#/index", Int("-1")},
    {"msgList/#/argList/#/argType",
     Enum("int32", "int32|int64|ptr32|ptr64|float64|string8|string16|string32|errno")},
    {"msgList/#/argList/#/integer", Int("-1")},
    {"msgList/#/argList/#/string", Str()},
};

// `cancel` and `user` set no flags, while `allowCancel`, `status` and `msgList` are given
// VMDB_PEER_READ. The `msgList` group has its own row before the mount to carry that flag, because
// kMsgList sets none. `status` holds one of done, inProgress and error, with `percentDone` at -1
// until there is a number.
constexpr VmdbSchemaRow kCmdStatus[] = {
    {"cancel", Bool("0")},
    {"user", Str()},
    {"allowCancel", Bool("0"), Flags(VMDB_PEER_READ)},
    {"status", OneOf(), Flags(VMDB_PEER_READ)},
    {"status/done/warningsPosted", Bool("0")},
    {"status/inProgress/percentDone", Int("-1")},
    {"status/inProgress/statusMessage", Str()},
    {"status/error/errCode", Int("-1")},
    {"status/error/errMsg", Str()},
    {"msgList", Group(), Flags(VMDB_PEER_READ)},
    {"", Mount(VmdbSchema_DeclareMsgList)},
};

// `choiceType` is either a fixed set of answers, which needs no nodes below it, or `custom`, which
// lists its choices with their ids. The client's answer goes below `input`, the one part that is
// given VMDB_PEER_ALL here. Its `choice` starts at -1, so an event without an answer differs from
// one answered with choice 0.
constexpr VmdbSchemaRow kMsgEvent[] = {
    {"id", Str()},
    {"type", Enum("info", "info|warning|error|question|hint|hintQuestion")},
    {"text", Str()},
    {"op", Str()},
    {"seq", Int("0")},
    {"revoked", Bool("0")},
    {"prompt", Bool("1")},
    {"choiceType", OneOf()},
    {"choiceType/ok"},
    {"choiceType/yesNo"},
    {"choiceType/okCancel"},
    {"choiceType/retryCancel"},
    {"choiceType/retryAbort"},
    {"choiceType/custom/choice/#/id", Int("-1")},
    {"choiceType/custom/choice/#/msgid", Str()},
    {"choiceType/custom/choice/#/text", Str()},
    {"defaultChoice", Int("0")},
    {"cancelChoice", Int("-1")},
    {"", Mount(VmdbSchema_DeclareMsgList)},
    {"input", Group(), Flags(VMDB_PEER_ALL)},
    {"input/choice", Int("-1")},
    {"input/suppress", Bool("0")},
    {"input/data", Str(), Secret()},  // a password, when `input/password` is set
    {"input/password", Bool("0")},
};

// Differs from kCmdStatus: a canceled request has a state of its own, progress is a plain number,
// and there is room for answers, with an `id` and a `choice` in an element of `answer`.
constexpr VmdbSchemaRow kRequest[] = {
    {"allowCancel", Bool("0")},
    {"status", OneOf()},
    {"status/progress", Int("0")},
    {"status/done/warningsPosted", Bool("0")},
    {"status/canceled"},
    {"status/error/id", Str()},
    {"status/error/text", Str()},
    {"status/error/event", Str()},
    {"answer/#/id", Str()},
    {"answer/#/choice", Int("-1")},
    {"answer/#/suppress", Bool("0")},
    {"cancel", Bool("0")},
};

// The last row repeats the disk table for an element of `disks`, so a size lands in, say,
// `disks/0/hostif/file/size`. `createDir` is 0 here but 1 for a disk.
constexpr VmdbSchemaRow kFileCreation[] = {
    {"file", Str()},
    {"createDir", Bool("0")},
    {"access/private", Bool("1")},
    {"flags", Int("0")},
    {"user", Str()},
    {"runAsUser", Str()},
    {"password", Str(), Secret()},
    {"cfgVal", Mount(VmSchema_DeclareCfgState)},
    {"disks/#", Mount(VmdbSchema_DeclareDiskCreation)},
};

// Two choices are nested: `hostif` is a file or a device, and a device is used whole or by its
// list of partitions. A file's size therefore has no place beside `hostdev`.
constexpr VmdbSchemaRow kDiskCreation[] = {
    {"file", Str()},
    {"createDir", Bool("1")},
    {"adapterType", Enum("ide", "ide|buslogic|lsilogic")},
    {"legacy", Bool("0")},
    {"progress", Bool("0")},
    {"vmPath", Str()},
    {"hwVersion", Int("0")},
    {"hostAlignedGeometry", Bool("0")},
    {"hostif", OneOf()},
    {"hostif/file/size", Int("0")},
    {"hostif/file/klfs", Bool("0")},
    {"hostif/file/flat", Bool("0")},
    {"hostif/file/mono", Bool("0")},
    {"hostif/file/preallocateSparseFrontSectors", Int("0")},
    {"hostif/device/hostdev", Str()},
    {"hostif/device/accessType", OneOf()},
    {"hostif/device/accessType/wholeDisk"},
    {"hostif/device/accessType/partition/#/accessible", Bool("0")},
    {"hostif/device/accessType/partition/#/start", Int("0")},
    {"hostif/device/accessType/partition/#/size", Int("0")},
    {"hostif/device/accessType/partition/#/type", Str()},
};

// -1 stands for a counter without a reading, since 0 is a real count.
constexpr VmdbSchemaRow kIoStats[] = {
    {"disk/#/numReads", Int("-1")},     {"disk/#/numWrites", Int("-1")},
    {"disk/#/kbRead", Int("-1")},       {"disk/#/kbWritten", Int("-1")},
    {"network/#/packetsRx", Int("-1")}, {"network/#/packetsTx", Int("-1")},
    {"network/#/kbRx", Int("-1")},      {"network/#/kbTx", Int("-1")},
};

void DeclareIoStats(VmdbSchemaCursor* cursor) { VmdbSchema_DeclareNodes(cursor, kIoStats); }

// The mount with the empty path puts `disk/#` and `network/#` beside `cpu` and `memory`.
constexpr VmdbSchemaRow kResourceStats[] = {
    {"cpu/#/msUsage", Int("-1")},     {"memory/kbGranted", Int("-1")},
    {"memory/kbActive", Int("-1")},   {"memory/kbUnreserved", Int("-1")},
    {"memory/kbSwapUsed", Int("-1")}, {"memory/kbSwapUnreserved", Int("-1")},
    {"memory/kbShared", Int("-1")},   {"memory/kbSharedCommon", Int("-1")},
    {"memory/kbHeap", Int("-1")},     {"memory/kbHeapFree", Int("-1")},
    {"memory/state", Int("-1")},      {"", Mount(DeclareIoStats)},
    {"misc/secUptime", Int("-1")},
};

constexpr VmdbSchemaRow kGuestStats[] = {
    {"guest/secHeartbeat", Int("-1")}, {"guest/secUptime", Int("-1")},
    {"cpu/#/msUsage", Int("-1")},      {"cpu/#/msSystem", Int("-1")},
    {"cpu/#/msWait", Int("-1")},       {"cpu/#/msReady", Int("-1")},
    {"cpu/#/msExtra", Int("-1")},      {"cpu/#/milGuarantee", Int("-1")},
    {"memory/kbGranted", Int("-1")},   {"memory/kbActive", Int("-1")},
    {"memory/kbShared", Int("-1")},    {"memory/kbSwapped", Int("-1")},
    {"memory/kbSwapTgt", Int("-1")},   {"memory/kbSwapIn", Int("-1")},
    {"memory/kbSwapOut", Int("-1")},   {"memory/kbDrovel", Int("-1")},
    {"memory/kbDrovelTgt", Int("-1")}, {"memory/kbOverhead", Int("-1")},
    {"", Mount(DeclareIoStats)},
};

}  // namespace

void VmdbSchema_DeclareMsgList(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kMsgList);
}

void VmdbSchema_DeclareCmdStatus(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kCmdStatus);
}

void VmdbSchema_DeclareMsgEvent(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kMsgEvent);
}

void VmdbSchema_DeclareMsgTree(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNode(cursor, "event/#", Mount(VmdbSchema_DeclareMsgEvent));
}

void VmdbSchema_DeclareRequest(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kRequest);
}

void VmdbSchema_DeclareReqState(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNode(cursor, "req", Group(), Flags(VMDB_PEER_ALL));
    VmdbSchema_DeclareNode(cursor, "req/#", Group());
    // The path starts at the derived node: from `req/4/val` the three steps up are `req/4`, `req`
    // and the state node, whose `val` is the model. So that `val` has to be declared before this
    // function is called.
    VmdbSchema_DeriveTree(cursor, "req/#/val", "../../../val", VMDB_PEER_ALL);
    VmdbSchema_DeclareNode(cursor, "req/#", Mount(VmdbSchema_DeclareRequest));
    // Here one step up is already the state node, so the reference leads to an element of the
    // `req` declared above.
    VmdbSchema_DeclareNode(cursor, "new", Xref("../req/#"), Flags(VMDB_PEER_ALL));
}

void VmdbSchema_DeclareFileCreation(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kFileCreation);
}

void VmdbSchema_DeclareDiskCreation(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kDiskCreation);
}

void VmdbSchema_DeclareResourceStats(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kResourceStats);
}

void VmdbSchema_DeclareGuestStats(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kGuestStats);
}
