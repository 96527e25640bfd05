// The schema of the commands that clients give a machine, and of its smaller states.
//
// Each command array has elements of one form: `op` names the operation, whose arguments are in
// `in` and whose results in `out` below it.
#include "lib/vmdbschema/sharedSchema.h"
#include "lib/vmdbschema/vmSchema.h"

namespace {

using namespace VmdbRows;

// The cursor stands at one element of the command array, so `op` and the status nodes of the last
// row, whose path is empty, lie side by side in it. `op` is a OneOf: an element holds one
// operation. An operation without arguments, such as `op/deleteSuspend`, still needs its row, or
// there would be no such choice. For createSnapshot a client may leave out `in/lazy`, which then
// reads 1, and finds the result in `out/snapshotUID`. Passwords, `oldUserRing` and the data of an
// answer carry Secret; a new row for such a value needs it too.
constexpr VmdbSchemaRow kVmCmd[] = {
    {"op", OneOf()},
    {"op/powerOn/in/softOption", Enum("default", "default|hard|soft")},
    {"op/powerOn/in/softOptionTimeoutMicroSeconds", Int("0")},
    {"op/powerOn/in/startPaused", Bool("0")},
    {"op/powerOn/in/keepStdio", Bool("1")},
    {"op/powerOff/in/softOption", Enum("default", "default|hard|soft")},
    {"op/powerOff/in/softOptionTimeoutMicroSeconds", Int("0")},
    {"op/reset/in/softOption", Enum("default", "default|hard|soft")},
    {"op/reset/in/softOptionTimeoutMicroSeconds", Int("0")},
    {"op/suspend/in/softOption", Enum("default", "default|hard|soft")},
    {"op/suspend/in/softOptionTimeoutMicroSeconds", Int("0")},
    {"op/resume/in/softOption", Enum("default", "default|hard|soft")},
    {"op/resume/in/softOptionTimeoutMicroSeconds", Int("0")},
    {"op/resume/in/startPaused", Bool("0")},
    {"op/resume/in/keepStdio", Bool("1")},
    {"op/fastSuspend/in/softOption", Enum("default", "default|hard|soft")},
    {"op/fastSuspend/in/softOptionTimeoutMicroSeconds", Int("0")},
    {"op/connect/in/softOption", Enum("default", "default|hard|soft")},
    {"op/connect/in/softOptionTimeoutMicroSeconds", Int("0")},
    {"op/setCfgState", Mount(VmSchema_DeclareSetCfgStateIn)},
    {"op/reloadCfgState/in/cmd", Str()},
    {"op/reloadCfgState/in/cmdRet", Int("0")},
    {"op/reloadCfgState/in/cmdErrText", Str()},
    {"op/refreshSnapshotState"},
    {"op/answerMsg/in/choice", Int("-1")},
    {"op/answerMsg/in/suppress", Bool("0")},
    {"op/answerMsg/in/data", Str(), Secret()},
    {"op/answerMsg/in/password", Bool("0")},
    {"op/answerMsg/in/msgPath", Str()},
    {"op/beginCreateSnapshot"},
    {"op/createSnapshot/in/displayName", Str()},
    {"op/createSnapshot/in/description", Str()},
    {"op/createSnapshot/in/saveDeviceState", Bool("1")},
    {"op/createSnapshot/in/lazy", Bool("1")},
    {"op/createSnapshot/in/saveAllocMaps", Bool("0")},
    {"op/createSnapshot/out/snapshotUID", Int("0")},
    {"op/cancelCreateSnapshot"},
    {"op/revertToSnapshot/in/snapshotUID", Int("0")},
    {"op/revertToSnapshot/in/suppressPowerOn", Bool("0")},
    {"op/revertToSnapshot/out/snapshotType",
     Enum("undefined", "poweredOff|poweredOn|suspended|undefined")},
    {"op/removeSnapshot/in/list/#/snapshotUID", Int("0")},
    {"op/deleteSuspend"},
    {"op/snapshotSetInfo/in/snapshotUID", Int("0")},
    {"op/snapshotSetInfo/in/displayName", Str()},
    {"op/snapshotSetInfo/in/description", Str()},
    {"op/snapshotSetInfo/in/clientFlags", Int("0")},
    {"op/snapshotSetInfo/in/tiers/#/uid", Int("-1")},
    {"op/getScreenshot/in/type", OneOf()},
    {"op/getScreenshot/in/type/suspend"},
    {"op/getScreenshot/in/type/snapshot/snapshotUID", Int("0")},
    {"op/getScreenshot/out/#/screenshotData", Bin()},
    {"op/getScreenshot/out/#/displayID", Int("0")},
    {"op/getScreenshot/out/#/isPrimary", Bool("0")},
    {"op/getScreenshot/out/#/positionX", Int("0")},
    {"op/getScreenshot/out/#/positionY", Int("0")},
    {"op/checkMissingFiles/in/disksRW", Bool("0")},
    {"op/checkMissingFiles/out/filename", Str()},
    {"op/checkMissingFiles/out/fileType", Enum("unknown", "config|snapshot|disk|unknown")},
    {"op/supplyMissingFile/in/filename", Str()},
    {"op/supplyMissingFile/in/fileType", Enum("unknown", "config|snapshot|disk|unknown")},
    {"op/supplyMissingFile/in/newFilename", Str()},
    {"op/snapshotClone/in/newCfgFilename", Str()},
    {"op/snapshotClone/in/newDisplayname", Str()},
    {"op/snapshotClone/in/createDir", Bool("1")},
    {"op/snapshotClone/in/snapshotUID", Int("0")},
    {"op/snapshotClone/in/linked", Bool("0")},
    {"op/snapshotConsolidate"},
    {"op/snapshotShrinkDiskTree"},
    {"op/snapshotEstimateShrink/out/bytesRecoverable", Int("0")},
    {"op/getSnapshotDiskUsage/in/uids", Str()},
    {"op/getSnapshotDiskUsage/out/memStateBytes", Int("0")},
    {"op/getSnapshotDiskUsage/out/snapshotStateBytes", Int("0")},
    {"op/getSnapshotDiskUsage/out/suspendStateBytes", Int("0")},
    {"op/getSnapshotDiskUsage/out/vPlayStateBytes", Int("0")},
    {"op/getSnapshotDiskUsage/out/diskStateBytes", Int("0")},
    {"op/getSnapshotDiskUsage/out/sawError", Bool("0")},
    {"op/snapshotSetMRU/in/maxItems", Int("4")},
    {"op/snapshotSetMRU/in/item/#/index", Int("0")},
    {"op/snapshotSetMRU/in/item/#/snapshotUID", Int("0")},
    {"op/poweredOffConsolidate"},
    {"op/poweredOffShrinkDiskTree"},
    {"op/poweredOffEstimateShrink/out/bytesRecoverable", Int("0")},
    {"op/setRawCfgState/in/val", Mount(VmSchema_DeclareKeyValueList)},
    {"op/encryptVM/in/password", Str(), Secret()},
    {"op/encryptVM/in/cipherName", Str("AES-128")},
    {"op/reencryptVM/in/oldUserRing", Str(), Secret()},
    {"op/reencryptVM/in/reencryptDiskData", Bool("0")},
    {"op/decryptVM/in/password", Str(), Secret()},
    {"op/changePassword/in/oldUserRing", Str(), Secret()},
    {"op/changePassword/in/newPassword", Str(), Secret()},
    {"op/changeVirtualHW/in/hwVersion", Int("0")},
    {"op/changeVirtualHW/in/cfgVersion", Int("0")},
    {"op/changeVirtualHW/in/product", Enum("hosted", "hosted|zul")},
    {"op/getServerTime/in/serverAddress", Str()},
    {"op/getInstancePolicies/in/instanceVMID", Str()},
    {"op/getInstancePolicies/in/serverAddress", Str()},
    {"", Mount(VmdbSchema_DeclareCmdStatus)},
};

// `op/take` has the arguments, defaults and result of `op/createSnapshot` in the table above, but
// in rows of its own: a change to one doesn't reach the other. The last row puts `cancel`,
// `status` and `msgList` beside `op`, so the place for a failure is `status/error`, not
// `op/take/out`.
constexpr VmdbSchemaRow kSnapshotCmd[] = {
    {"op", OneOf()},
    {"op/take/in/displayName", Str()},
    {"op/take/in/description", Str()},
    {"op/take/in/saveDeviceState", Bool("1")},
    {"op/take/in/lazy", Bool("1")},
    {"op/take/in/saveAllocMaps", Bool("0")},
    {"op/take/out/snapshotUID", Int("0")},
    {"op/consolidate"},
    {"op/shrinkDiskTree"},
    {"op/stun"},
    {"op/unstun"},
    {"", Mount(VmdbSchema_DeclareCmdStatus)},
};

// The paths have no prefix, so these nodes appear directly below whatever node the table is
// mounted on. The numbers are 0 by default, so an id of 0 can't be told from one that was never
// written.
constexpr VmdbSchemaRow kDeviceDesc[] = {
    {"id", Int("0")},    {"family", Int("0")}, {"speed", Int("0")},
    {"vid", Int("0")},   {"pid", Int("0")},    {"description", Str()},
    {"physPath", Str()}, {"name", Str()},      {"flags", Int("0")},
};

// Mount takes a function and not a table, hence this wrapper.
void DeclareDeviceDesc(VmdbSchemaCursor* cursor) { VmdbSchema_DeclareNodes(cursor, kDeviceDesc); }

// The second and third rows share `op/smartCardEmulation/in`: the mount fills it with the device's
// nodes, such as `in/vid` and `in/pid`, and `insert` joins them. A node named `insert` in
// kDeviceDesc would therefore collide with this one. Unless the client says otherwise, `insert` is
// 1.
constexpr VmdbSchemaRow kUsbCmd[] = {
    {"op", OneOf()},
    {"op/smartCardEmulation/in", Mount(DeclareDeviceDesc)},
    {"op/smartCardEmulation/in/insert", Bool("1")},
    {"", Mount(VmdbSchema_DeclareCmdStatus)},
};

// Unlike the tables for machine, snapshot and USB commands, this one declares its command array
// itself, so the cursor has to stand above `cmd` and not at an element. The group row gives the
// elements their peer flags; the rows below `result` set none of their own. An adapter or target
// is -1 until it is written, while the other numbers are 0.
constexpr VmdbSchemaRow kDiskHeatStats[] = {
    {"cmd/##", Group(), Flags(VMDB_PEER_ALL)},
    {"cmd/##/op", OneOf()},
    {"cmd/##/op/start"},
    {"cmd/##/op/stop"},
    {"cmd/##", Mount(VmdbSchema_DeclareCmdStatus)},
    {"result/disk/#/adapterType", Int("0")},
    {"result/disk/#/adapter", Int("-1")},
    {"result/disk/#/target", Int("-1")},
    {"result/disk/#/scalingFactor", Int("0")},
    {"result/disk/#/avgThroughPut", Int("0")},
    {"result/disk/#/avgIOPS", Int("0")},
};

// `connectState/val` has to come before the mount, because VmdbSchema_DeclareReqState derives the
// `val` of a request from it. To connect, a client writes `connected` into, say,
// `connectState/req/5/val` and then that element's path into `connectState/new`. `status` lies
// outside `connectState`, so it has no requests.
constexpr VmdbSchemaRow kRemDev[] = {
    {"key", Str()},
    {"connectState/val", Enum("disconnected", "disconnected|connected")},
    {"connectState", Mount(VmdbSchema_DeclareReqState)},
    {"status", Enum("untried", "untried|present|recoverableError|unrecoverableError")},
};

// A machine that publishes nothing here counts as having none of these, since each is 0 by
// default.
constexpr VmdbSchemaRow kCaps[] = {
    {"softExecStateChange", Bool("0")},
    {"forceAutoRevert", Bool("0")},
    {"hasIndependentDisks", Bool("0")},
    {"runningDiskState", Bool("0")},
};

}  // namespace

void VmSchema_DeclareVmCmd(VmdbSchemaCursor* cursor) { VmdbSchema_DeclareNodes(cursor, kVmCmd); }

void VmSchema_DeclareSnapshotCmd(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kSnapshotCmd);
}

void VmSchema_DeclareUsbCmd(VmdbSchemaCursor* cursor) { VmdbSchema_DeclareNodes(cursor, kUsbCmd); }

void VmSchema_DeclareDiskHeatStats(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kDiskHeatStats);
}

void VmSchema_DeclareRemDev(VmdbSchemaCursor* cursor) { VmdbSchema_DeclareNodes(cursor, kRemDev); }

void VmSchema_DeclareCaps(VmdbSchemaCursor* cursor) { VmdbSchema_DeclareNodes(cursor, kCaps); }
