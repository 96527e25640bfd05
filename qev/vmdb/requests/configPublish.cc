// The machine's configuration in the tree: as a structure ("qev/cfgState/val") and as a list of its
// keys ("qev/rawCfgState/val"). Clients see every change, and may edit both.
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdbSchema.h"
#include "lib/vmdbvmcfg/rawCfg.h"
#include "lib/vmdbvmcfg/rwCfg.h"
#include "qev/main/appState.h"
#include "qev/main/config/configCheck.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/qev.h"
#include "qev/vmdb/busyOp.h"
#include "qev/vmdb/connections.h"
#include "qev/vmdb/qevVmdb.h"
#include "qev/vmdb/requests/callbacks.h"
#include "qev/vmdb/requests/configRequests.h"

namespace {

constexpr char kConfig[] = "qev/cfgState/val";
constexpr char kRawConfig[] = "qev/rawCfgState/val";
constexpr char kUpdateNumber[] = "qev/cfgState/val/configUpdateNo";
// This path is absolute, unlike the three above, so it also works while a context's current path
// is elsewhere, as in SetRawCfgState.
constexpr char kGeneration[] = "/vm/#_QEV/qev/cfgState/val/generationNo";

VmdbError Increment(VmdbCtx* context, const char* path) {
    int32_t number;
    VMDB_TRY(Vmdb_GetInt(context, path, &number));
    return Vmdb_SetInt(context, path, static_cast<int32_t>(static_cast<uint32_t>(number) + 1));
}

// Who counts the change of the configuration?
enum class Counts { Caller, Here };

// Runs inside QEVVmdb_Publish, perhaps several times, each time with a new context that stands at
// the machine's root.
VmdbError WriteConfig(VmdbCtx* context, Counts counts) {
    bool devicesChanged;
    const int32_t hwVersion = ConfigDB_GetInt32(1, "virtualHW.version");
    const int32_t configVersion = ConfigDB_GetInt32(1, "config.version");
    // Both versions go into the tree beside the structure, because TakeEdit reads them back from
    // there to translate a client's edit.
    VMDB_TRY(Vmdb_SetIntIfModified(context, "qev/cfgVersion", configVersion, nullptr));
    VMDB_TRY(Vmdb_SetIntIfModified(context, "qev/hwVersion", hwVersion, nullptr));
    VMDB_TRY(Vmdb_SetCurrentPath(context, kConfig));
    VMDB_TRY(VmdbVmCfg_CfgRead(context, QEVVmdb_GetConfigPath(), ConfigDB_GetCfgView(),
                               configVersion, hwVersion, &devicesChanged));
    // Back to the root, since kUpdateNumber is relative to it.
    VMDB_TRY(Vmdb_SetCurrentPath(context, kVmPath));
    // A client that has copied the tree before would bring the old devices back: the disks, say,
    // that a snapshot has replaced. What a power-on changes doesn't outdate requests from before.
    if (devicesChanged && counts == Counts::Here &&
        AppState_Get(AppStateVariable::Power) == APPSTATE_POWERED_ON) {
        VMDB_TRY(QEVVmdb_CountConfigChange(context));
    }
    // This number rises with every republishing, whereas the generation above rises only when
    // older requests have to be refused.
    return Increment(context, kUpdateNumber);
}

VmdbError WriteRawConfig(VmdbCtx* context) {
    // The path needn't be set back, as QEVVmdb_Publish drops the context afterwards.
    VMDB_TRY(Vmdb_SetCurrentPath(context, kRawConfig));
    return VmdbVmCfg_CfgReadRaw(context, ConfigDB_GetCfgView());
}

VmdbError TakeEdit(VmdbCtx* context, bool* changed) {
    int32_t hwVersion;
    int32_t configVersion;
    VMDB_TRY(Vmdb_GetInt(context, "qev/hwVersion", &hwVersion));
    VMDB_TRY(Vmdb_GetInt(context, "qev/cfgVersion", &configVersion));
    VMDB_TRY(Vmdb_SetCurrentPath(context, kConfig));
    // The tree is written into the staged view, so a value that is refused never reaches the
    // configuration in force. `changed` tells the caller whether there is anything to announce.
    VMDB_TRY(QEVVmdb_ChangeConfig([&](CfgView* view) {
        return VmdbVmCfg_CfgWrite(context, view, configVersion, hwVersion, changed);
    }));
    return Vmdb_SetCurrentPath(context, kVmPath);
}

// A client has changed the configuration in place. The nodes that it may write there are few.
void QEVVmdbCbVmQevCfgStateVal(void*, std::span<const VmdbUpdate>) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    bool changed = false;
    VmdbError error = context == nullptr ? VMDB_ERROR : TakeEdit(context.get(), &changed);
    if (error < 0) {
        // Every later edit would fail over the refused value, too.
        QEVVmdb_LoadConfig();
    } else if (changed) {
        // Republishes with Counts::Caller, which is why the change is counted below, once the tree
        // holds the new configuration.
        QEVVmdb_AnnounceConfigChange();
        // Without a file the edit is in force but can't be kept, which is reported as an error,
        // and the change isn't counted.
        if (!ConfigDB_GetConfigFilePath()) {
            error = VMDB_FILE_NOT_FOUND;
        } else {
            QEVVmdb_SaveConfig();
            error = QEVVmdb_CountConfigChange(context.get());
        }
    }
    if (error < 0) {
        Log("%s Failed: %s\n", __func__, Vmdb_GetErrorText(error));
    }
}

// Brings back what clients have changed in place before the process could see it.
void RestoreEdits(VmdbCtx* context, std::span<const VmdbUpdate> edits) {
    for (const VmdbUpdate& edit : edits) {
        VmdbSchemaInfo schema;
        if (VmdbDb_GetSchemaInfo(QEVVmdb_GetDb(), edit.path, &schema) < 0 ||
            (schema.flags & VMDB_PEER_SET) == 0) {
            continue;  // the process's own
        }
        // The edit is written again as the client made it: a set with its value, any other action
        // as an unset. A failure is logged and the next edit still gets its turn.
        const VmdbError error = edit.action == VmdbAction::Set
                                    ? Vmdb_Set(context, edit.path, edit.value)
                                    : Vmdb_Unset(context, edit.path);
        if (error < 0) {
            QEVVmdb_LogFailure(__func__, error);
        }
    }
}

// Takes the callback off, writes both forms of the configuration, puts the callback back and only
// then repeats the edits that were pending. Repeated any earlier, they would be overwritten or go
// unnoticed.
void Republish(Counts counts) {
    VmdbCtx* const edits = QEVVmdb_GetRequestCtx();
    if (edits == nullptr) {  // a program without a machine
        return;
    }
    // What the process writes itself must not come back as a client's edit.
    const std::string config = std::string(kVmPath) + "/" + kConfig;
    // Receives the edits that were queued for the callback but not yet delivered. Publishing would
    // otherwise write over them for good.
    std::vector<VmdbUpdate> unseen;
    (void)Vmdb_UnregisterCallback(edits, config, QEVVmdbCbVmQevCfgStateVal, &unseen);
    QEVVmdb_Publish("QEVVmdbLoadConfig",
                    [counts](VmdbCtx* context) { return WriteConfig(context, counts); });
    QEVVmdb_LoadRawConfig();
    // Registered again even if publishing has failed, as clients could otherwise no longer edit in
    // place. Being holdable, it waits while another request is carried out.
    if (const VmdbError error = Vmdb_RegisterCallback(
            edits, config, VMDB_CB_HOLDABLE | VMDB_CB_SUBTREE | VMDB_CB_UPDATES,
            QEVVmdbCbVmQevCfgStateVal);
        error < 0) {
        QEVVmdb_LogFailure("QEVVmdbLoadConfig", error);
    }
    // A context is made only if there are edits to repeat. With the callback back in place, they
    // reach it like new ones.
    if (const std::unique_ptr<VmdbCtx> context = unseen.empty() ? nullptr : QEVVmdb_AllocCtx()) {
        RestoreEdits(context.get(), unseen);
    }
}

VmdbError SetRawCfgState(VmdbCtx* context, const std::string& request) {
    // "val" is appended without a slash, so the request's path has to end in one: "a/7/" gives
    // "a/7/val".
    VMDB_TRY(Vmdb_SetCurrentPath(context, request + "val"));
    VMDB_TRY(QEVVmdb_ChangeConfig([context](CfgView* view) {
        // The flag isn't looked at: a raw request is saved, announced and counted even if it
        // changes nothing.
        bool changed;
        return VmdbVmCfg_CfgWriteRaw(context, view, &changed);
    }));
    const bool saved = QEVVmdb_SaveConfig();
    QEVVmdb_AnnounceConfigChange();
    VMDB_TRY(QEVVmdb_CountConfigChange(context));
    // A failed save has already been shown to the user by QEVVmdb_SaveConfig, and this code keeps
    // it from being reported twice.
    return saved ? VMDB_SUCCESS : VMDB_MESSAGE_SHOWN;
}

}  // namespace

VmdbError QEVVmdb_CountConfigChange(VmdbCtx* context) { return Increment(context, kGeneration); }

void QEVVmdb_AnnounceConfigChange() {
    // This is the process's own count, apart from the generation number in the tree, which the
    // callers raise themselves.
    qevState.configGeneration++;
    Republish(Counts::Caller);
}

// Tries a change on a staged copy. The power-on check sees the staged values, and they are merged
// only if both the change and the check succeed. An error of the change itself is handed on; a
// failed check or merge becomes VMDB_ERROR.
VmdbError QEVVmdb_ChangeConfig(const std::function<VmdbError(CfgView*)>& change) {
    ConfigDB_BeginStaging();
    VmdbError error = change(ConfigDB_GetCfgView());
    const bool allowed = error < 0 || ConfigCheck_PowerOnCheck();
    // Staging ends on every path, also after an error, so that later writes don't land in a
    // forgotten stage.
    const DictionaryPtr staged = ConfigDB_EndStaging();
    if (error >= 0 && (!allowed || !ConfigDB_MergeStaged(staged.get(), ConfigPersistent::Yes))) {
        error = VMDB_ERROR;
    }
    return error;
}

// A false result doesn't take the settings back: they stay in force for this run.
bool QEVVmdb_SaveConfig() {
    const bool saved = ConfigDB_WriteConfig();
    if (!saved) {
        Msg_AppendAndPost(
            MsgSeverity::Notice,
            "@&!*@*@(msg.config.notSavedYet)The changed settings are in force, but the "
            "configuration file \"%s\" could not be saved. The log file tells why.\n",
            ConfigDB_GetConfigFilePath().value_or("").c_str());
    }
    return saved;
}

void QEVVmdb_LoadConfig() { Republish(Counts::Here); }
void QEVVmdb_LoadRawConfig() { QEVVmdb_Publish(__func__, WriteRawConfig); }

VmdbError QEVVmdb_SetRawCfgState(const std::string& request) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr) {
        return VMDB_ERROR;
    }
    std::string path;
    // Made absolute while the context still stands at the root, because SetRawCfgState moves the
    // current path.
    VMDB_TRY(Vmdb_GetAbsPath(context.get(), request, &path));
    const VmdbError error = SetRawCfgState(context.get(), path);
    if (error < 0) {
        Log("%s Failed: %s\n", "QEVVmdbSetRawCfgState", Vmdb_GetErrorText(error));
    }
    return error;
}

void QEVVmdbCbVmQevRawCfgState(void*, std::span<const VmdbUpdate> updates) {
    std::string request;
    // Null means that no operation has begun, so there is nothing to carry out or to end.
    if (QEVVmdbBeginBusyOpFromVmdbUpdate(updates, &request) != nullptr) {
        const VmdbError error = QEVVmdb_SetRawCfgState(request);
        (void)QEVVmdbEndBusyOp(request, error, error >= 0 || error == VMDB_MESSAGE_SHOWN);
    }
}
