/*
 * Gives the platform devices one NVRAM for the running machine, on top of an NvramManager that
 * does the file work. Nvman_PowerOn reads the settings, opens the manager and hands it to a
 * device, whose power-off ends it. The Nvman_ calls in between reach it through
 * nvmanDefaultManager and fail while that is null. Failed writes and deletions go through
 * ReportChange, which tells the user once and makes the NVRAM non-persistent. Around a pause Sync
 * gives the file up and takes it again.
 */
#include "qev/main/nvram/nvman.h"

#include <strings.h>

#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "lib/config/cfgView.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"

namespace {

// Borrowed from the device's `manager`. It is set last in Nvman_PowerOn and cleared first in
// PowerOff, so a non-null pointer can be used.
NvramManager* nvmanDefaultManager = nullptr;  // the device's

struct NvmanDevice : Device {
    using Device::Device;
    // The owner of what nvmanDefaultManager points to.
    std::unique_ptr<NvramManager> manager;
};

void PowerOff(Device* device) {
    // Cleared before the device goes: later calls then fail instead of reaching a manager that no
    // longer exists.
    nvmanDefaultManager = nullptr;
    Device_DefaultPowerOff(device);
}

// The file may be copied, or belong to another process, while the machine is paused.
int32_t Sync(CheckpointState* state, void*) {
    switch (Checkpoint_GetMode()) {
        case CHECKPOINT_MODE_STUNNING: {
            const CheckpointOperation operation = Checkpoint_GetOperation(state);
            // After these two operations the machine goes on in this process with the same file,
            // so the handle can stay open.
            const bool staysHere = operation == CHECKPOINT_OPERATION_CHANGED_GROUPS ||
                                   operation == CHECKPOINT_OPERATION_RESET;
            // Either way the manager counts as closed, which makes Nvman_ResetToDefaults refuse.
            // With the handle kept, the reopen finds it and doesn't load the entries again.
            Nvrammgr_MarkClosed(nvmanDefaultManager,
                                staysHere ? NvramHandle::Keep : NvramHandle::Close);
            return CHECKPOINT_DONE;
        }
        case CHECKPOINT_MODE_CONTINUE_SYNC:
            // Without the file the machine goes on all the same. Each access looks for it again,
            // and the user hears of a change that can't be written.
            static_cast<void>(NvmanReopen(nvmanDefaultManager));
            return CHECKPOINT_DONE;
        default:
            return CHECKPOINT_DONE;
    }
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
};
constexpr CheckpointGroupOps kCheckpointOps = {
    .sync = Sync,
};

// Without the setting the mode is persistent. Case doesn't matter; any other word gives nullopt,
// with the message for the user already appended.
std::optional<NvramMode> ReadMode() {
    const std::string mode = *ConfigDB_GetString("persistent", "nvram.mode");
    if (strcasecmp(mode.c_str(), "persistent") == 0) {
        return NvramMode::Persistent;
    }
    if (strcasecmp(mode.c_str(), "nonPersistent") == 0) {
        return NvramMode::NonPersistent;
    }
    Msg_AppendFormatted("@&!*@*@(msg.nvram.badMode)Incorrect parameter nvram.mode: \"%s\".\n",
                        mode.c_str());
    return std::nullopt;
}

// Each return of false has left a message, and until the end nothing is registered, so a refused
// power-on leaves no device and no manager behind.
bool Nvman_PowerOn() {
    const std::optional<NvramMode> mode = ReadMode();
    if (!mode) {
        return false;
    }
    std::string path = *ConfigDB_GetString("nvram", "nvram");
    // A relative name belongs to the directory of the configuration: "vm.nvram" with a
    // configuration in "/vms/a" becomes "/vms/a/vm.nvram".
    if (!File_IsFullPath(path)) {
        path = File_PathJoin(ConfigDB_GetConfigDir().value_or("."), path);
    }
    // The manager would take it for a damaged file of its own, and put a new one in its place.
    if (File_IsSameFile(path, ConfigDB_GetConfigFilePath().value_or(""))) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.nvram.isConfigFile)The NVRAM file \"%s\" is the virtual machine's "
            "configuration file.\n",
            path.c_str());
        return false;
    }
    auto device = std::make_unique<NvmanDevice>("NVMAN", &kDeviceOps);
    // With another TPM the guest couldn't get at the keys any more that it has sealed.
    const bool hasTPM = ConfigDB_GetBool(false, "vtpm.present");
    // The function for the key is passed, not the key, as the manager asks for it at each opening.
    // The entry name given for a TPM forbids the manager to replace an existing file, or to accept
    // a damaged one in which that entry is missing.
    const ObjLibError result =
        Nvrammgr_Open(path, *mode, ConfigDB_GetDataFileKey, ConfigDB_GetCfgView(),
                      hasTPM ? kNvramTPMEntry : "", &device->manager);
    if (result != OBJLIB_SUCCESS) {
        // Without a file there is no old TPM to lose, so this advice would mislead; the general
        // messages below follow in both cases.
        if (hasTPM && File_Exists(path)) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.nvram.hasTPM)The NVRAM file \"%s\" has the memory of the virtual TPM, "
                "and can't be used. Replace it by a backup. If there is none, give it another "
                "name: the virtual machine then starts with a new TPM, and keys that the guest has "
                "sealed with the old one are lost.\n",
                path.c_str());
        }
        if (result == NVRAM_BAD_VERSION) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.nvram.notNvram)The file \"%s\" is not an NVRAM file.\n", path.c_str());
            Msg_AppendFormatted(
                "@&!*@*@(msg.nvram.badVersion)NVRAM: open failed: incorrect version.\n");
        } else {
            Msg_AppendFormatted("@&!*@*@(msg.nvram.open)NVRAM file open %s (%s).\n", path.c_str(),
                                Msg_LocalizeString(ObjLib_Err2MsgString(result)).c_str());
        }
        return false;
    }
    device->checkpointOps = &kCheckpointOps;
    // Taken before release() below gives the device away.
    nvmanDefaultManager = device->manager.get();
    Device_Register(device.release());
    return true;
}

// The machine goes on without its file: what it holds stays as it is now.
bool ReportChange(ObjLibError result) {
    // The mode is asked too, because after the first failure it is NonPersistent: later changes
    // fail with OBJLIB_READ_ONLY and mustn't bring the message up again.
    if (result != OBJLIB_SUCCESS && Nvman_GetMode() == NvramMode::Persistent) {
        Nvrammgr_SetMode(nvmanDefaultManager, NvramMode::NonPersistent);
        Msg_AppendString(ObjLib_Err2MsgString(result));
        Msg_AppendAndPost(MsgSeverity::Error, "@&!*@*@(msg.nvram.write)NVRAM: write failed.\n");
    }
    return result == OBJLIB_SUCCESS;
}

}  // namespace

POWERON_ROW(100, "Nvman", Nvman_PowerOn, nullptr);

bool Nvman_ReadEntry(std::string_view name, std::span<uint8_t> buffer, NvmanOnFailure onFailure) {
    if (nvmanDefaultManager == nullptr) {
        return false;
    }
    if (Nvrammgr_ReadEntry(nvmanDefaultManager, name, buffer) == OBJLIB_SUCCESS) {
        return true;
    }
    // The reset comes only after a failed read, and a failed reset ends it. An entry that the
    // defaults don't contain is still missing at the second read, so the result is false.
    return onFailure == NvmanOnFailure::ResetToDefaults && Nvman_ResetToDefaults() &&
           Nvrammgr_ReadEntry(nvmanDefaultManager, name, buffer) == OBJLIB_SUCCESS;
}

bool Nvman_WriteEntry(std::string_view name, std::span<const uint8_t> data) {
    return nvmanDefaultManager != nullptr &&
           ReportChange(Nvrammgr_WriteEntry(nvmanDefaultManager, name, data));
}

bool Nvman_DeleteEntry(std::string_view name) {
    if (nvmanDefaultManager == nullptr) {
        return false;
    }
    const ObjLibError result = Nvrammgr_DeleteEntry(nvmanDefaultManager, name);
    // A missing entry isn't a failed write. Passed to ReportChange, it would tell the user of an
    // error and make the machine non-persistent.
    return result != NVRAM_NO_ENTRY && ReportChange(result);
}

bool Nvman_GetEntrySize(std::string_view name, uint32_t* size) {
    *size = 0;
    // The size stays 0 when there is no NVRAM.
    return nvmanDefaultManager != nullptr &&
           Nvrammgr_GetEntrySize(nvmanDefaultManager, name, size) == OBJLIB_SUCCESS;
}

bool Nvman_ResetToDefaults() {
    if (nvmanDefaultManager == nullptr) {
        return false;
    }
    // Nvrammgr_CreateDefault would reopen the file by itself and end the closed state in the
    // middle of the pause.
    if (Nvrammgr_IsClosed(nvmanDefaultManager)) {
        Warning("NVRAMMGR: Attempt to switch NVRAM to default values during checkpoint.\n");
        return false;
    }
    const ObjLibError result = Nvrammgr_CreateDefault(nvmanDefaultManager);
    if (result != OBJLIB_SUCCESS) {
        // Unlike ReportChange this leaves the mode as it is, and it posts a message at each
        // failure, also when the NVRAM is non-persistent already.
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.nvram.wback1)Could not create '%s': %s\n",
                          Nvrammgr_GetPath(nvmanDefaultManager).c_str(),
                          Msg_LocalizeString(ObjLib_Err2MsgString(result)).c_str());
    }
    return result == OBJLIB_SUCCESS;
}

NvramMode Nvman_GetMode() {
    return nvmanDefaultManager == nullptr ? NvramMode::NonPersistent
                                          : Nvrammgr_GetMode(nvmanDefaultManager);
}

void Nvman_SetMode(NvramMode mode) {
    if (nvmanDefaultManager != nullptr) {
        Nvrammgr_SetMode(nvmanDefaultManager, mode);
    }
}

void Nvman_CloseForMigration() {
    // Reading or writing an entry afterwards opens the file again by itself.
    if (nvmanDefaultManager != nullptr && !Nvrammgr_IsClosed(nvmanDefaultManager)) {
        Nvrammgr_MarkClosed(nvmanDefaultManager, NvramHandle::Close);
    }
}

bool Nvman_FlushAfterFTFailover(const CheckpointState* state, std::string_view name,
                                std::span<const uint8_t> data) {
    // The write is the last condition, so it happens just for a restore with changed groups; its
    // success gives true like a checkpoint that needs no write.
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_RESTORING ||
        Checkpoint_GetOperation(state) != CHECKPOINT_OPERATION_CHANGED_GROUPS ||
        Nvman_WriteEntry(name, data)) {
        return true;
    }
    Log("NVRAMMGR: %s: nvram flush after FT failover on secondary failed.\n",
        std::string(name).c_str());
    return false;
}
