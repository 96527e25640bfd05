// The machine's configuration in the tree: as a structure ("qev/cfgState/val") and as a list of its
// keys ("qev/rawCfgState/val"). Clients see every change, and may edit both.
#include <unistd.h>

#include <atomic>
#include <functional>
#include <optional>

#include "lib/log/log.h"
#include "lib/poll/poll.h"
#include "lib/snapshot/snapshot.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdbSchema.h"
#include "lib/vmdbvmcfg/rawCfg.h"
#include "lib/vmdbvmcfg/rwCfg.h"
#include "management/vmdb/callbacks.h"
#include "management/vmdb/configRequests.h"
#include "qev/main/config/atPowerOn.h"
#include "qev/main/config/configCheck.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/configParams.h"
#include "qev/main/config/hardwareSettings.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/vmdb/busyOp.h"
#include "qev/vmdb/connections.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

constexpr char kConfig[] = "qev/cfgState/val";
constexpr char kRawConfig[] = "qev/rawCfgState/val";
constexpr char kUpdateNumber[] = "qev/cfgState/val/configUpdateNo";

// Who counts the change of the configuration?
enum class Counts { Caller, Here };

VmdbError WriteConfig(VmdbCtx* context, Counts counts) {
    bool devicesChanged;
    const int32_t hwVersion = ConfigDB_GetInt32(1, "virtualHW.version");
    const int32_t configVersion = ConfigDB_GetInt32(1, "config.version");
    VMDB_TRY(Vmdb_SetIntIfModified(context, "qev/cfgVersion", configVersion, nullptr));
    VMDB_TRY(Vmdb_SetIntIfModified(context, "qev/hwVersion", hwVersion, nullptr));
    VMDB_TRY(Vmdb_SetCurrentPath(context, kConfig));
    VMDB_TRY(VmdbVmCfg_CfgRead(context, QEVVmdb_GetConfigPath(), HardwareSettings_NewView().get(),
                               configVersion, hwVersion, &devicesChanged));
    VMDB_TRY(Vmdb_SetCurrentPath(context, kVmPath));
    VMDB_TRY(Vmdb_SetBoolIfModified(context, "qev/caps/hasIndependentDisks",
                                    Snapshot_HasIndependentDisks(ConfigDB_GetCfgView()), nullptr));
    // A client that has copied the tree before would bring the old devices back: the disks, say,
    // that a snapshot has replaced, or adapters without the slots that a power-on has given them.
    if (devicesChanged && counts == Counts::Here) {
        VMDB_TRY(QEVVmdb_CountConfigChange(context));
    }
    return QEVVmdb_Increment(context, kUpdateNumber);
}

VmdbError WriteRawConfig(VmdbCtx* context) {
    VMDB_TRY(Vmdb_SetCurrentPath(context, kRawConfig));
    return VmdbVmCfg_CfgReadRaw(context, HardwareSettings_NewView().get());
}

// What a write of the tree would set though no client has changed it. The tree is read for it into
// a request that nobody sees.
VmdbError Rehearse(CfgView* view, int32_t configVersion, int32_t hwVersion,
                   VmdbVmCfgSettings* settings) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr) {
        return VMDB_ERROR;
    }
    const auto rehearse = [&]() -> VmdbError {
        std::string request;
        VMDB_TRY(Vmdb_NewArrayIndex(context.get(), "qev/cfgState/req/#", &request));
        VMDB_TRY(Vmdb_SetCurrentPath(context.get(), request + "val/"));
        VMDB_TRY(VmdbVmCfg_CfgRead(context.get(), QEVVmdb_GetConfigPath(), view, configVersion,
                                   hwVersion, nullptr));
        return VmdbVmCfg_CfgRehearse(context.get(), view, configVersion, hwVersion, settings);
    };
    VMDB_TRY(Vmdb_BeginTransaction(context.get()));
    const VmdbError error = rehearse();
    (void)Vmdb_EndTransaction(context.get(), VmdbEnd::Abort);
    return error;
}

void ForEach(const DictionaryPtr& settings,
             const std::function<void(const std::string& name, const std::string& value)>& use) {
    Dictionary_Iterate(
        settings.get(),
        [&use](const std::string& name, const std::string& value, int) {
            use(name, value);
            return true;
        },
        false);
}

VmdbError TakeEdit(VmdbCtx* context, bool* changed) {
    VMDB_TRY(Vmdb_SetCurrentPath(context, kConfig));
    VMDB_TRY(QEVVmdb_ChangeConfig(
        [&](CfgView* view) { return QEVVmdb_WriteChanges(context, view, changed); }));
    return Vmdb_SetCurrentPath(context, kVmPath);
}

// Of the updates those that clients have made. They may write few of the nodes in place.
std::vector<VmdbUpdate> EditsIn(std::span<const VmdbUpdate> updates) {
    std::vector<VmdbUpdate> edits;
    for (const VmdbUpdate& update : updates) {
        VmdbSchemaInfo schema;
        if (VmdbDb_GetSchemaInfo(QEVVmdb_GetDb(), update.path, &schema) >= 0 &&
            (schema.flags & VMDB_PEER_SET) != 0) {
            edits.push_back(update);
        }
    }
    return edits;
}

void Restore(std::span<const VmdbUpdate> edits) {
    const std::unique_ptr<VmdbCtx> context = edits.empty() ? nullptr : QEVVmdb_AllocCtx();
    for (const VmdbUpdate& edit : edits) {
        const VmdbError error = context == nullptr ? VMDB_ERROR
                                : edit.action == VmdbAction::Set
                                    ? Vmdb_Set(context.get(), edit.path, edit.value)
                                    : Vmdb_Unset(context.get(), edit.path);
        if (error < 0) {
            QEVVmdb_LogFailure("QEVVmdbLoadConfig", error);
        }
    }
}

void QEVVmdbCbVmQevCfgStateVal(void*, std::span<const VmdbUpdate> updates);

// Of the settings in effect. A guest changes its variables often, and they are only in the list.
struct SettingsHash {
    size_t guests = 0;
    size_t others = 0;
};
SettingsHash HashSettings() {
    SettingsHash hash;
    ConfigDB_Iterate([&hash](const std::string& name, const std::string& text, int) {
        constexpr size_t kPrime = 0x100000001B3;
        size_t& part = StrUtil_StartsWithNoCase(name, "guestinfo.") ? hash.guests : hash.others;
        for (const std::string& word : {name, text}) {
            part = part * kPrime ^ std::hash<std::string>()(word);
        }
        return true;
    });
    return hash;
}
// Noted also when publishing fails: it would fail again until the settings change.
std::optional<SettingsHash> publishedSettings;

// The tree is as the configuration then, but for `edits`, which are being taken over, and for those
// that the process hasn't seen yet.
void Republish(Counts counts, std::span<const VmdbUpdate> edits = {}) {
    VmdbCtx* const context = QEVVmdb_GetRequestCtx();
    if (context == nullptr) {  // a program without a machine
        return;
    }
    publishedSettings = HashSettings();
    // What the process writes itself must not come back as a client's edit.
    const std::string config = std::string(kVmPath) + "/" + kConfig;
    std::vector<VmdbUpdate> unseen;
    (void)Vmdb_UnregisterCallback(context, config, QEVVmdbCbVmQevCfgStateVal, &unseen);
    QEVVmdb_Publish("QEVVmdbLoadConfig",
                    [counts](VmdbCtx* publishing) { return WriteConfig(publishing, counts); });
    QEVVmdb_LoadRawConfig();
    Restore(edits);
    if (const VmdbError error = Vmdb_RegisterCallback(
            context, config, VMDB_CB_HOLDABLE | VMDB_CB_SUBTREE | VMDB_CB_UPDATES,
            QEVVmdbCbVmQevCfgStateVal);
        error < 0) {
        QEVVmdb_LogFailure("QEVVmdbLoadConfig", error);
    }
    Restore(EditsIn(unseen));
}

// A client has changed the configuration in place.
void QEVVmdbCbVmQevCfgStateVal(void*, std::span<const VmdbUpdate> updates) {
    const std::vector<VmdbUpdate> edits = EditsIn(updates);
    if (edits.empty()) {
        return;
    }
    // The whole tree is taken over, which must not undo what has been changed beside it.
    Republish(Counts::Here, edits);
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    bool changed = false;
    VmdbError error = context == nullptr ? VMDB_ERROR : TakeEdit(context.get(), &changed);
    if (error < 0) {
        // Every later edit would fail over the refused value, too.
        Republish(Counts::Here);
    } else if (changed) {
        bool isSaved;
        error = QEVVmdb_EndConfigChange(context.get(), &isSaved);
    }
    if (error < 0) {
        Log("%s Failed: %s\n", __func__, Vmdb_GetErrorText(error));
    }
}

VmdbError SetRawCfgState(VmdbCtx* context, const std::string& request) {
    VMDB_TRY(Vmdb_SetCurrentPath(context, request + "val"));
    VMDB_TRY(QEVVmdb_ChangeConfig([context](CfgView* view) {
        bool changed;
        return VmdbVmCfg_CfgWriteRaw(context, view, &changed);
    }));
    bool isSaved;
    VMDB_TRY(QEVVmdb_EndConfigChange(context, &isSaved));
    return isSaved ? VMDB_SUCCESS : VMDB_MESSAGE_SHOWN;
}

}  // namespace

VmdbError QEVVmdb_ChangeConfig(const std::function<VmdbError(CfgView*)>& change) {
    const PowerState power = PowerCycle_GetState();
    if (power.phase == PowerPhase::Off && power.why != PowerReason::None) {
        return VMDB_BAD_STATE;  // the process is about to end, or to go back to a snapshot
    }
    ConfigDB_BeginStaging();
    ForEach(HardwareSettings_CopyWaiting(), [](const std::string& name, const std::string& value) {
        ConfigDB_SetAny(value, name);  // so clients see it
    });
    const VmdbError error = change(ConfigDB_GetCfgView());
    const bool allowed = error < 0 || ConfigCheck_PowerOnCheck();
    const DictionaryPtr staged = ConfigDB_EndStaging();
    if (error < 0 || !allowed) {
        return error < 0 ? error : VMDB_ERROR;
    }
    const DictionaryPtr later = Dictionary_Create();
    ForEach(staged, [&](const std::string& name, const std::string& value) {
        if (HardwareSettings_MustWait(name, value, staged.get())) {
            Dictionary_SetText(later.get(), value.c_str(), "%s", name.c_str());
        }
    });
    ForEach(later, [&](const std::string& name, const std::string&) {
        Dictionary_Unset(staged.get(), name);
    });
    if (!ConfigParams_NoteChanges(
            [&] { return ConfigDB_MergeStaged(staged.get(), ConfigPersistent::Yes); })) {
        return VMDB_ERROR;
    }
    ForEach(HardwareSettings_CopyWaiting(), [&](const std::string& name, const std::string&) {
        if (Dictionary_NotSet(later.get(), name)) {
            ConfigDB_ForgetAtPowerOn(name);  // it needn't wait any more
        }
    });
    ForEach(later, HardwareSettings_Leave);
    return VMDB_SUCCESS;
}

VmdbError QEVVmdb_WriteChanges(VmdbCtx* context, CfgView* view, bool* changed) {
    int32_t configVersion;
    int32_t hwVersion;
    VmdbVmCfgSettings unchanged;
    VMDB_TRY(Vmdb_GetInt(context, std::string(kVmPath) + "/qev/cfgVersion", &configVersion));
    VMDB_TRY(Vmdb_GetInt(context, std::string(kVmPath) + "/qev/hwVersion", &hwVersion));
    VMDB_TRY(Rehearse(view, configVersion, hwVersion, &unchanged));
    return VmdbVmCfg_CfgWrite(context, view, configVersion, hwVersion, unchanged, changed);
}

VmdbError QEVVmdb_EndConfigChange(VmdbCtx* context, bool* isSaved) {
    qevState.configGeneration++;
    Republish(Counts::Caller);
    *isSaved = ConfigDB_WriteConfig();
    if (!*isSaved) {
        Msg_AppendAndPost(
            MsgSeverity::Notice,
            "@&!*@*@(msg.config.notSavedYet)The changed settings are in force, but the "
            "configuration file \"%s\" could not be saved. The log file tells why.\n",
            ConfigDB_GetConfigFilePath().value_or("").c_str());
    }
    return QEVVmdb_CountConfigChange(context);
}

// Modules write their settings in many steps, of which few change anything: as when a machine with
// many disks powers on.
void QEVVmdb_LoadConfig() {
    static std::atomic<bool> isScheduled = false;
    if (QEVVmdb_GetRequestCtx() == nullptr) {
        return;
    }
    if (gettid() == getpid()) {
        const SettingsHash now = HashSettings();
        if (!publishedSettings || publishedSettings->others != now.others) {
            Republish(Counts::Here);
        } else if (publishedSettings->guests != now.guests) {
            publishedSettings = now;
            QEVVmdb_LoadRawConfig();
        }
        return;
    }
    const auto publish = [](void*) {
        isScheduled = false;
        QEVVmdb_LoadConfig();
    };
    if (!isScheduled.exchange(true) &&
        Poll_Callback(PollMaskMain | PollMaskPaused, 0, publish, nullptr, PollRTime, 0, nullptr) !=
            PollSuccess) {
        isScheduled = false;
    }
}

void QEVVmdb_LoadRawConfig() { QEVVmdb_Publish(__func__, WriteRawConfig); }

VmdbError QEVVmdb_SetRawCfgState(const std::string& request) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr) {
        return VMDB_ERROR;
    }
    std::string path;
    VMDB_TRY(Vmdb_GetAbsPath(context.get(), request, &path));
    const VmdbError error = SetRawCfgState(context.get(), path);
    if (error < 0) {
        Log("%s Failed: %s\n", "QEVVmdbSetRawCfgState", Vmdb_GetErrorText(error));
    }
    return error;
}

void QEVVmdbCbVmQevRawCfgState(void*, std::span<const VmdbUpdate> updates) {
    std::string request;
    if (QEVVmdbBeginBusyOpFromVmdbUpdate(updates, &request) != nullptr) {
        const VmdbError error = QEVVmdb_SetRawCfgState(request);
        (void)QEVVmdbEndBusyOp(request, error, error >= 0 || error == VMDB_MESSAGE_SHOWN);
    }
}
