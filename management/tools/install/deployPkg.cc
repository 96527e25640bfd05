// Packages that customise the guest: its name, its networks. A client attaches one to the machine
// ("tools.deployPkg.fileName"), and the guest gets it once its tools run.
//
//     machine                          the tools' service
//     deployPkg.begin              ──►  answers with a directory
//     the package                  ──►  there
//     deployPkg.deploy PATH        ──►
//                                  ◄──  deployPkg.update.state STATE ERROR MESSAGE, as it goes on
//
// The package is used once: its file goes when it has been copied, or when that has failed. One
// that isn't beside the machine's file stays: the setting may name any file of the host's.
#include <algorithm>
#include <cerrno>
#include <memory>
#include <string>
#include <utility>

#include "devices/net/zoradEthernet.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/guestLog.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/objlib/objLib.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "management/tools/install/toolInstallInt.h"
#include "management/tools/toolsInt.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/vmdb/guestCaps.h"
#include "zorad/modules/Tools.h"

namespace {

constexpr char kService[] = "toolbox";
constexpr char kFileKey[] = "tools.deployPkg.fileName";

// What clients see. The guest reports others, with errors of its own.
enum State : int32_t { NONE = 0, PENDING = 1, COPYING = 2, DEPLOYING = 3, RUNNING = 4 };
enum Error : int32_t { NO_ERROR = 0, NOT_FOUND = 2, RPC = 3, STORAGE = 4 };
enum Question : int32_t {  // in the place of an error, with RUNNING
    CAN_TELL_NETWORKS = 103,
    ARE_NETWORKS_CONNECTED = 104,
};

// Guarded by the VM lock.
struct Deployment {
    std::string package;       // on the host; empty when there is none
    std::string guestPath;     // where it is copied to
    bool listens = false;      // to the guest's reports
    ToolsDeployPkgState last;  // that the guest has reported
};
Deployment deployment;

bool Publish(const ToolsDeployPkgState& state) {
    Tools_ChangeFields([&](ToolsFields* fields) {
        fields->deployPkgState = {
            .state = state.state, .error = state.errorCode, .message = state.errorMessage};
        return true;
    });
    Log("DEPLOYPKG: %s: state=%d, code=%d, message=%s\n", "ToolsDeployPkgPublishState", state.state,
        state.errorCode, state.errorMessage.c_str());
    return QEVVmdbGuest_SetToolsDeployPkgState(state);
}

std::string ResolvePath(const std::string& name) {
    return name.empty() || File_IsFullPath(name)
               ? name
               : File_PathJoin(ConfigDB_GetConfigDir().value_or("."), name);
}

void SetPending(const std::string& name) {
    Tools_ChangeFields([&](ToolsFields* fields) {
        fields->pendingPkgPathname = ResolvePath(name);
        return true;
    });
}

void ClearPending() {
    QEVVmdbGuest_ClearPendingToolsDeployPkg();
    ToolsDeployPkg_SetPendingPackage(nullptr, std::nullopt, std::nullopt);
}

bool TakeState(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply);

void Listen(bool listen) {
    if (std::exchange(deployment.listens, listen) == listen) {
        return;
    }
    if (listen) {
        GuestRpc_RegisterCommand(GUESTRPC_DEPLOY_PKG_UPDATE_STATE, "toolsDeployPkgDisable",
                                 "deployPkg.update.state", TakeState, nullptr);
    } else {
        GuestRpc_UnregisterCommand(GUESTRPC_DEPLOY_PKG_UPDATE_STATE);
    }
}

void Finish() {
    deployment.guestPath.clear();
    Listen(false);
}

void Fail(State state, Error error, const char* message) {
    Publish({.state = state, .errorCode = error, .errorMessage = message});
    Finish();
}

bool IsValid(const GuestRpcAnswer& answer, State state) {
    if (!answer.Succeeded()) {
        GUEST_LOG("DEPLOYPKG: RPC Channel is not valid, tclStatus=%d, rpcStatus=%x, state=%d\n",
                  answer.status, answer.flags, state);
    }
    return answer.Succeeded();
}

// ---- The copy ----------------------------------------------------------------------------------

struct PackageFile {
    std::optional<KeySafeUserRing> keys;  // those of an encrypted machine
    OwnedObject object;
    uint64_t size = 0;
};

int ReadPackage(PackageFile* file, std::span<uint8_t> data, uint64_t offset, uint32_t* count) {
    *count = static_cast<uint32_t>(
        std::min<uint64_t>(data.size(), file->size - std::min(offset, file->size)));
    const ObjLibError error =
        *count == 0 ? OBJLIB_SUCCESS : ObjLib_Read(file->object.Get(), data.data(), *count, offset);
    if (!ObjLib_Failed(error)) {
        return 0;
    }
    Log("DEPLOYPKG: Failed to read @%lu, %u bytes: %s\n", offset, *count, ObjLib_Err2String(error));
    return EIO;
}

void Deploy();

void HaveDeployed(void*, const GuestRpcAnswer& answer) {
    if ((answer.flags & GUESTRPC_CHECKPOINT) != 0) {
        // A snapshot has cut the tools off. What they have fetched they do, and report.
        return (answer.flags & GUESTRPC_NOT_SENT) != 0 ? Deploy() : void();
    }
    if (IsValid(answer, DEPLOYING)) {
        return;
    }
    if ((answer.flags & GUESTRPC_RECLAIMED) != 0 && deployment.last.state == DEPLOYING) {
        Publish({.state = DEPLOYING, .errorCode = RPC, .errorMessage = "rpc error"});
    }
    Finish();
}

void Deploy() {
    if (GuestRpc_SendTCLOMsg(kService, "deployPkg.deploy " + deployment.guestPath + "\n", 0,
                             HaveDeployed, nullptr) == 0) {
        return Fail(DEPLOYING, RPC, "rpc error");
    }
    Publish({.state = DEPLOYING});
}

void DeletePackage() {
    ToolInstallDeleteOwnFile(deployment.package);
    deployment.package.clear();
}

void HaveCopied(bool ok) {
    if (deployment.package.empty()) {
        return;  // the machine has been powered off
    }
    DeletePackage();
    ClearPending();
    if (!ok) {
        return Fail(COPYING, RPC, "rpc error");
    }
    deployment.last = {.state = DEPLOYING};
    Deploy();
}

void HaveDirectory(void*, const GuestRpcAnswer& answer) {
    // Tools that start again, also after a snapshot, are asked again, and perhaps while the package
    // is still being copied for the last ones.
    if (deployment.package.empty() || !deployment.guestPath.empty() ||
        (answer.flags & GUESTRPC_CHECKPOINT) != 0) {
        return;
    }
    if (!IsValid(answer, PENDING)) {
        if (answer.flags == GUESTRPC_ANSWERED) {
            GUEST_WARNING(
                "DEPLOYPKG: WARNING: TCLO error for deployPkg.begin RPC. deploypkg tools plugin "
                "might be missing inside the guest.\n");
        }
        return Fail(PENDING, RPC, "rpc error");
    }
    std::string name;
    File_GetPathName(deployment.package, nullptr, &name);
    deployment.guestPath = answer.text.substr(0, answer.text.find('\0')) + name;
    Listen(true);  // an attempt that failed has ended that
    const auto file = std::make_shared<PackageFile>();
    file->keys = ConfigDB_GetKeySafeCopy();
    ObjLibError error =
        ObjLib_Open({.path = deployment.package, .keyRing = file->keys ? &*file->keys : nullptr},
                    file->object.Out());
    if (!ObjLib_Failed(error)) {
        error = ObjLib_GetSize(file->object.Get(), &file->size);
    }
    if (ObjLib_Failed(error)) {
        Log("DEPLOYPKG: Failed to open package file %s, %s.\n", deployment.package.c_str(),
            ObjLib_Err2String(error));
        return Fail(PENDING, STORAGE, ObjLib_Err2String(error));
    }
    Publish({.state = COPYING});
    HGFileCopy_TransferFileUsingReader(
        {.transfer = [file](
                         std::span<uint8_t> data, uint64_t offset,
                         uint32_t* count) { return ReadPackage(file.get(), data, offset, count); }},
        deployment.guestPath,
        {.transport = ToolsGetFileTransport(Tools_GetHgfsChannel(kService).value_or("")),
         .completion =
             [](bool ok, uint32_t) {
                 HaveCopied(ok);
                 return true;
             }},
        ToolsGetCopyFlags(HGFILECOPY_SILENT), HGFileCopyAttrOverride{},
        HGFileCopyDirection::ToGuest);
}

// ---- The guest's reports -----------------------------------------------------------------------

bool TakeState(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply) {
    if (!Unicode_IsValidUTF8String(arguments)) {
        return ToolsRefuse(reply, "non-UTF8 args");
    }
    if (const size_t end = arguments.find('\0'); end != std::string_view::npos) {
        if (end + 1 != arguments.size()) {
            return ToolsRefuse(reply, "non-string data");
        }
        arguments = arguments.substr(0, end);
    }
    if (arguments.empty()) {
        return ToolsRefuse(reply, "empty args");
    }
    ToolsDeployPkgState report;
    size_t position = 0;
    if (!StrUtil_NextTokenInt32(&report.state, &position, arguments, " ")) {
        return ToolsRefuse(reply, "wrong state");
    }
    if (position < arguments.size() &&
        !StrUtil_NextTokenInt32(&report.errorCode, &position, arguments, " ")) {
        return ToolsRefuse(reply, "wrong errorCode");
    }
    report.errorMessage = StrUtil_NextToken(&position, arguments, " ").value_or("");
    const int32_t question = report.state == RUNNING ? report.errorCode : int32_t{NO_ERROR};
    if (question == ARE_NETWORKS_CONNECTED) {
        if (report.errorMessage.empty()) {
            return ToolsRefuse(reply, "msg missing");
        }
        // The guest names its adapters, separated by commas.
        const auto adapters = 1 + std::ranges::count(report.errorMessage, ',');
        *reply = QEVZoradClassEthernet_CheckAllConnectionStatus(static_cast<int>(adapters))
                     ? "connected"
                     : "disconnected";
    } else {
        *reply = question == CAN_TELL_NETWORKS ? "queryNicsSupported" : "";
        Tools_RunOnMainThread([report] {
            if (!Publish(report)) {
                Finish();
            }
        });
    }
    deployment.last = std::move(report);
    return true;
}

// ---- Power and checkpoints ---------------------------------------------------------------------

int32_t Checkpoint(CheckpointState* state, void*) {
    const CheckpointOperation operation = Checkpoint_GetOperation(state);
    if (operation == CHECKPOINT_OPERATION_SUSPEND || operation == CHECKPOINT_OPERATION_SNAPSHOT) {
        return CHECKPOINT_DONE;
    }
    ToolsDeployPkgState* const last = &deployment.last;
    std::optional<std::string> message =
        last->errorMessage.empty() ? std::nullopt : std::optional(last->errorMessage);
    bool hasMessage = message.has_value();
    Checkpoint_Item(state, "toolsDeployPkg.state", &last->state);
    Checkpoint_Item(state, "toolsDeployPkg.errCode", &last->errorCode);
    Checkpoint_Item(state, "toolsDeployPkg.hasErrMsg", &hasMessage);
    if (hasMessage && !Checkpoint_String(state, "toolsDeployPkg.errMsg", &message)) {
        Log("DEPLOYPKG: the guest's last message can't be saved or restored.\n");
        return CHECKPOINT_FAILED;
    }
    last->errorMessage = message.value_or("");
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    Finish();
    deployment = {};
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kOps = {.powerOff = PowerOff};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

bool ToolsDeployPkg_PowerOn() {
    deployment = {};
    auto* const device = new Device("ToolsDeployPkg", &kOps);
    device->checkpointOps = &kCheckpointOps;
    Device_Register(device);
    const std::string name = *ConfigDB_GetString("", kFileKey);
    const std::string path = ResolvePath(name);
    if (name.empty()) {
        Publish({});
    } else if (!File_Exists(path)) {
        Publish({.state = NONE, .errorCode = NOT_FOUND, .errorMessage = "pkg not found"});
        ClearPending();
    } else if (Publish({.state = PENDING})) {
        SetPending(name);
        deployment.package = path;
        Listen(true);
    } else {
        ClearPending();
    }
    return true;
}

}  // namespace

POWERON_ROW(128, "ToolsDeployPkg", ToolsDeployPkg_PowerOn, nullptr);

bool ToolsDeployPkg_SetPendingPackage(Device*, const std::optional<std::string>& name,
                                      const std::optional<std::string>& keyId) {
    if (keyId && !keyId->empty()) {
        Log("%s: Cannot set encrypted deploy package for a powered on VM.\n", __func__);
        Msg_AppendFormatted(
            "@&!*@*@(msg.zorad.enc.poweredOn)The virtual machine must be powered off to perform "
            "the requested encryption operation.");
        return false;
    }
    SetPending(name.value_or(""));
    if (name && !name->empty()) {
        ConfigDB_SetString(name->c_str(), kFileKey);
    } else {
        ConfigDB_Unset(kFileKey);
    }
    ConfigDB_WriteConfig();
    return true;
}

void ToolsDeployPkg_Begin() {
    const ToolsDeployPkgState& last = deployment.last;
    Log("DEPLOYPKG: %s: state=%d err=%d, msg=%s\n", __func__, last.state, last.errorCode,
        last.errorMessage.c_str());
    if (last.state == RUNNING && last.errorCode == CAN_TELL_NETWORKS) {
        Publish(last);
    }
    if (last.state == DEPLOYING || last.state == RUNNING) {
        Listen(true);
    }
    if (!deployment.package.empty()) {
        GuestRpc_SendTCLOMsg(kService, "deployPkg.begin", 0, HaveDirectory, nullptr);
    }
}
