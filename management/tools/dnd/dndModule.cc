// Drag-and-drop and the common clipboard of host and guest, from the machine's power-on on.
//
//     dndModule.cc             power, the user interface's commands, the guest's version
//     dndTransports.h          the ways to the user interface and to the guest
//     dndController.cc         a drag, step by step
//     copyPasteController.cc   the clipboard
//     dndSession.h             what both have in common, and the machine's settings
//     dndFileCopy.h            the files
//     lib/dnd                  messages and clipboards
//
// The user interface gives its commands in four arrays of the tree database, "hg" for what goes to
// the guest and "gh" for what comes from there.
#include "lib/dnd/fileBlock.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "management/tools/dnd/dndFileCopy.h"
#include "management/tools/dnd/dndSession.h"
#include "management/tools/dnd/dndTransports.h"
#include "management/tools/tools.h"
#include "qev/calls/guestRpc.h"
#include "qev/calls/tools.h"
#include "qev/main/config/policyQEV.h"
#include "qev/main/device/device.h"
#include "qev/vmdb/commandArray.h"
#include "qev/vmdb/qevVmdb.h"
#include "zorad/modules/Tools.h"

namespace {

struct Controllers {
    Controllers(int32_t guestVersion, DnDCPTransport* host, DnDCPTransport* guest)
        : version(guestVersion),
          copyPaste(CopyPasteController_Create(version, host, guest, &relay)),
          dnd(DnDController_Create(version, host, guest, &relay)) {}

    const int32_t version;
    FileTransferRelay relay;
    const std::unique_ptr<DnDSession> copyPaste;
    const std::unique_ptr<DnDSession> dnd;
};

// While the machine is on. Members end in the reverse order.
struct Module {
    DnDBlockControl blocking;
    DnDTransportVmdb host;
    std::unique_ptr<DnDCPTransport> guest = DnDTransportGuestRpc_Create();
    std::unique_ptr<DnDCPTransport> oldGuest = DnDTransportGuestRpcCompat_Create();
    std::unique_ptr<Controllers> controllers;  // null until the guest tells its version
    DnDFileCopy files;
    std::unique_ptr<VmdbCtx> commands;
};
std::unique_ptr<Module> module;

// ---- The user interface's commands -------------------------------------------------------------

DnDCmdStatus Block(VmdbCtx* context, const QEVVmdbCommand& command) {
    std::string directory;
    if (Vmdb_Get(context, command.Argument("hostStagingDir"), &directory) < 0 ||
        directory.empty()) {
        return DnDCmdStatus::Error;
    }
    const DnDBlockControl& blocking = module->blocking;
    const bool ok =
        !blocking.fd || (command.name == "addBlock" ? DnD_AddBlock(blocking, directory)
                                                    : DnD_RemoveBlock(blocking, directory));
    return ok ? DnDCmdStatus::Done : DnDCmdStatus::Error;
}

template <DnDCPKind Kind>
void OnCommands(void*, std::span<const VmdbUpdate> updates) {
    QEVVmdb_ForEachCommand(updates, [](VmdbCtx* context, const QEVVmdbCommand& command) {
        if (command.name == "send") {
            module->host.Send(Kind, context, command.op);
        } else if (command.name == "recv") {
            module->host.Receive(Kind, context, command.op);
        } else if (command.name == "getData") {
            DnDCP_SetVmdbResultCode(context, module->files.GetData(context, command.op));
        } else if (command.name == "sendFiles") {
            DnDCP_SetVmdbResultCode(context, module->files.SendFiles(context, command.op));
        } else if (command.name == "addBlock" || command.name == "removeBlock") {
            DnDCP_SetVmdbResultCode(context, Block(context, command));
        } else {
            DnDCP_SetVmdbResultCode(context, DnDCmdStatus::Error);
        }
        return VMDB_SUCCESS;
    });
}

// What a client has begun ends with it, or the next one would find it in its way.
void ClientLost(const std::string& client) {
    if (module == nullptr) {
        return;
    }
    module->files.Forget(client);
    for (const DnDCPKind kind : {DnDCPKind::DnD, DnDCPKind::CopyPaste}) {
        if (module->host.Forget(kind, client) && module->controllers != nullptr) {
            (kind == DnDCPKind::DnD ? module->controllers->dnd : module->controllers->copyPaste)
                ->LoseHost();
        }
    }
}

bool WatchCommands() {
    constexpr struct {
        const char* path;
        VmdbCallbackFn handler;
    } kArrays[] = {
        {"qev/dnd/hg/cmd/##/op", OnCommands<DnDCPKind::DnD>},
        {"qev/dnd/gh/cmd/##/op", OnCommands<DnDCPKind::DnD>},
        {"qev/copypaste/hg/cmd/##/op", OnCommands<DnDCPKind::CopyPaste>},
        {"qev/copypaste/gh/cmd/##/op", OnCommands<DnDCPKind::CopyPaste>},
    };
    QEVVmdb_OnClientLost(ClientLost);
    module->commands = QEVVmdb_AllocCtxWithCallbacks();
    for (const auto& [path, handler] : kArrays) {
        if (module->commands == nullptr ||
            Vmdb_RegisterCallback(module->commands.get(), path, VMDB_CB_UPDATES, handler) < 0) {
            return false;
        }
    }
    return true;
}

// ---- The guest's -------------------------------------------------------------------------------

bool DnDIsActive(void*, const GuestRpcChannelInfo&, std::string_view, std::string* reply) {
    bool isActive = false;
    if (!QEVVmdb_Publish(__func__, [&](VmdbCtx* context) {
            return Vmdb_GetBool(context, "qev/dnd/fileTransferring", &isActive);
        })) {
        Log("%s: Vmdb_GetBool failed\n", __func__);
        *reply = "error with VMDB";
        return false;
    }
    *reply = isActive ? "1" : "0";
    return true;
}

// ---- Power -------------------------------------------------------------------------------------

bool PublishCapabilities() {
    return QEVVmdb_Publish("DnD_PowerOn", [](VmdbCtx* context) {
        VMDB_TRY(Vmdb_SetBool(context, "qev/dnd/cap/hostCapable", true));
        if (module->blocking.fd) {
            VMDB_TRY(Vmdb_Set(context, "qev/dnd/gh/blockRoot", module->blocking.blockRoot));
        }
        return Vmdb_SetBool(context, "qev/dnd/cap/ghCapable", true);
    });
}

void PowerOff(Device*) {
    if (module == nullptr) {
        return;
    }
    GuestRpc_UnregisterCommand(GUESTRPC_DND_IS_ACTIVE);
    module->commands.reset();
    Tools_SetOption("enableDnD", "0");
    Tools_SetOption("copypaste", "0");
    DnD_UninitializeBlocking(&module->blocking);
    module.reset();
}

bool PowerOn() {
    module = std::make_unique<Module>();
    DnD_InitializeBlocking(&module->blocking);
    if (!WatchCommands() || !PublishCapabilities()) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.DnD.PowerOn)Could not initialize drag-and-drop module.\n");
        module.reset();
        return false;
    }
    GuestRpc_RegisterCommand(GUESTRPC_DND_IS_ACTIVE, "dndDisable", "dnd.is.active", DnDIsActive,
                             nullptr);
    Tools_SetOption("enableDnD", PolicyQEV_IsDragDropAllowed() ? "1" : "0");
    Tools_ChangeFields([](ToolsFields* fields) {
        fields->dndHostCapable = true;
        fields->dndHostGhCapable = true;
        return true;
    });
    return true;
}

}  // namespace

POWERON_ROW(166, "DnD", PowerOn, PowerOff);

void DnD_SetGuestVersion(int32_t version) {
    Tools_RunOnMainThread([version] {
        constexpr int32_t kFirstWithTransport = 3;
        if (module == nullptr ||
            (module->controllers != nullptr && module->controllers->version == version)) {
            return;
        }
        module->controllers.reset();  // before others take its place with the transports
        module->controllers = std::make_unique<Controllers>(
            version, &module->host,
            version < kFirstWithTransport ? module->oldGuest.get() : module->guest.get());
    });
}
