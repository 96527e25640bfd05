/*
 * Passes clients' requests for the guest's tools on to ToolInstall_Begin and shows them the
 * outcome in the module's fields. An asynchronous request is answered from HaveInstalled when the
 * installation ends, a synchronous one by whether it could start; both record the result with
 * ToolsInstallManager_SetLastError. Changes to the fields go through
 * ToolsInstallManager_ChangeFields, which needs the device from ToolsInstallManager_SetDevice. The
 * last error and the update counter are also written to the configuration, from which they are
 * read back when a device is set.
 */
#include "management/tools/install/toolsInstallManager.h"

#include <limits>
#include <memory>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/file/fileIO.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "management/automation/guestCommands.h"
#include "management/tools/guestOS.h"
#include "management/tools/install/toolsUpgrade.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/zorad/zoradRequest.h"
#include "zorad/modules/ToolsInstallManager.h"

namespace {

using Fields = ToolsInstallManagerFields;

constexpr char kFileKey[] = "extendedConfigFile";
constexpr char kErrorKey[] = "toolsInstallManager.lastInstallError";
constexpr char kCounterKey[] = "toolsInstallManager.updateCounter";

Device* managerDevice = nullptr;

// ---- Operations --------------------------------------------------------------------------------

void AppendReason(ToolInstallError error) {
    const JolError code = VMAutomation_TranslateToolInstallError(error);
    Msg_AppendString(Jol_GetErrorText(code));
    if (error == TOOL_INSTALL_CANCELLED) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.zorad.operationCancelled)The operation was cancelled by the user.");
    }
}

// Takes over the request that Install allocated and frees it after the reply, so it must run
// exactly once for each installation.
void HaveInstalled(void* data, int result) {
    const std::unique_ptr<ZoradRequest> request(static_cast<ZoradRequest*>(data));
    const auto error = static_cast<ToolInstallError>(result);
    ToolsInstallManager_SetLastError(error);
    if (error == TOOL_INSTALL_SUCCESS) {
        return Zorad_ReplyDone(*request);
    }
    Log("%s: toolInstallErr = %d\n", "ZoradToolsInstallManagerCommandCallback", result);
    AppendReason(error);
    Zorad_ReplyError(*request);
}

// Clients may send an empty string for an argument that they leave out; ToolInstall_Begin is to
// see it as absent, not as a path or arguments of no length.
std::optional<std::string> NonEmpty(const std::optional<std::string>& text) {
    return text && !text->empty() ? text : std::nullopt;
}

void Install(Device*, const ZoradRequest& request, bool isUpgrade,
             const std::optional<std::string>& arguments, Fields::BackingType backing,
             const std::optional<std::string>& path) {
    // The return value isn't needed, since a refusal reaches HaveInstalled too. The request is
    // copied because the reply can come long after this call has returned.
    ToolInstall_Begin(NonEmpty(arguments), HaveInstalled, new ZoradRequest(request),
                      static_cast<ToolInstallBacking>(backing), NonEmpty(path), isUpgrade);
}

// Tells only whether the installation has started. No callback is passed, so its later end isn't
// recorded from here.
bool InitiateInstall(Device*, bool isUpgrade, const std::optional<std::string>& arguments,
                     Fields::BackingType backing, const std::optional<std::string>& path) {
    const auto error = static_cast<ToolInstallError>(
        ToolInstall_Begin(NonEmpty(arguments), nullptr, nullptr,
                          static_cast<ToolInstallBacking>(backing), NonEmpty(path), isUpgrade));
    ToolsInstallManager_SetLastError(error);
    if (error != TOOL_INSTALL_SUCCESS) {
        Log("%s: Tools error value is %d.\n", "ZoradToolsInstallManager_InitiateInstall", error);
        AppendReason(error);
    }
    return error == TOOL_INSTALL_SUCCESS;
}

bool CancelInstall(Device*) {
    ToolInstall_Cancel();
    return true;
}

// ---- The clients' file -------------------------------------------------------------------------

std::optional<std::string> FindFile() {
    const std::optional<std::string> name = ConfigDB_GetString(nullptr, kFileKey);
    if (!name) {
        return std::nullopt;
    }
    const std::string path = File_IsFullPath(*name)
                                 ? *name
                                 : File_PathJoin(ConfigDB_GetConfigDir().value_or("."), *name);
    return File_Exists(path) ? std::optional(path) : std::nullopt;
}

bool CreateFile() {
    constexpr std::string_view kEmpty = "<?xml version=\"1.0\"?>\n<Mirrane><VM/></Mirrane>\n";
    std::string name;
    File_GetPathName(File_DropExtension(ConfigDB_GetConfigFilePath().value_or("")) + ".qevf",
                     nullptr, &name);
    // The default is the configuration file's name with another extension and without its
    // directory: /vms/a.cfg gives a.qevf. A name that is already configured wins. The default is
    // never null, so there is a value to dereference.
    name = *ConfigDB_GetString(name.c_str(), kFileKey);
    const std::string path =
        File_IsFullPath(name) ? name : File_PathJoin(ConfigDB_GetConfigDir().value_or("."), name);
    FileIODescriptor file;
    // Creates the file only if it is new, so what clients have stored in it isn't overwritten;
    // FIO_EXISTS counts as success below.
    FileIOResult result = FileIO_Open(&file, path, FIO_WRITE, FIO_ACT_CREATE_NEW);
    if (result == FIO_SUCCESS) {
        result = FileIO_Write(file, kEmpty.data(), kEmpty.size());
        const FileIOResult closed = FileIO_Close(&file);
        result = result == FIO_SUCCESS ? closed : result;
        if (result != FIO_SUCCESS) {
            // A file that was written in part would pass for a finished one at the next call.
            File_Unlink(path);
        }
    }
    if (result != FIO_SUCCESS && result != FIO_EXISTS) {
        Log("%s: Failed to create the extended configuration file: %s.\n", __func__,
            FileIO_ErrorEnglish(result));
        return false;
    }
    // Saves the configuration only when the name isn't in it yet, not at each manifest.
    if (ConfigDB_GetString("", kFileKey) != name) {
        ConfigDB_SetString(name.c_str(), kFileKey);
        ConfigDB_WriteConfig();
    }
    return true;
}

}  // namespace

const ZoradVTable_ToolsInstallManager _zoradvtable_ToolsInstallManager = {
    .Install = {.async = Install},
    .InitiateInstall = {.sync = InitiateInstall},
    .CancelInstall = {.sync = CancelInstall},
};

void ToolsInstallManager_SetDevice(Device* device) {
    managerDevice = device;
    ToolsInstallManager_ChangeFields([](Fields* fields) {
        fields->lastInstallError = ConfigDB_GetInt32(0, kErrorKey);
        fields->updateCounter = ConfigDB_GetInt32(0, kCounterKey);
        fields->imageAvailableOnHosted = GuestOS_GetToolsImageName().has_value();
        fields->extendedConfigFile = FindFile();
    });
}

void ToolsInstallManager_ChangeFields(const std::function<void(Fields*)>& change) {
    if (managerDevice != nullptr) {
        const RecLockScope lock(managerDevice->lock);
        change(ToolsInstallManager_GetFields(managerDevice));
        // Published while the lock is still held, so clients can't be sent a later change halfway.
        ToolsInstallManager_Put(managerDevice);
    }
}

void ToolsInstallManager_SetLastError(ToolInstallError error) {
    const auto code = static_cast<int32_t>(VMAutomation_TranslateToolInstallError(error));
    ToolsInstallManager_ChangeFields([&](Fields* fields) { fields->lastInstallError = code; });
    // The file is written only when the code differs, so repeated results cost nothing. Without a
    // device the stored error stays as it was.
    if (managerDevice != nullptr && ConfigDB_GetInt32(0, kErrorKey) != code) {
        ConfigDB_SetInt32(code, kErrorKey);
        ConfigDB_WriteConfig();
    }
}

int32_t ToolsInstallManager_BumpUpdateCounter() {
    const int32_t last = ConfigDB_GetInt32(0, kCounterKey);
    // Adding one to the highest value would overflow, so the count goes on from 1; 0 remains the
    // value of a counter that was never raised.
    const int32_t counter = last == std::numeric_limits<int32_t>::max() ? 1 : last + 1;
    ToolsInstallManager_ChangeFields([&](Fields* fields) { fields->updateCounter = counter; });
    ConfigDB_SetInt32(counter, kCounterKey);
    ConfigDB_WriteConfig();
    return counter;
}

void ToolsInstallManager_PublishManifest(const std::string& manifest, ToolsVersionStatus status,
                                         bool afterInstallation) {
    // The file has to exist before FindFile looks for it below. If it can't be made, the manifest
    // isn't published either.
    if (!CreateFile()) {
        return;
    }
    ToolsInstallManager_ChangeFields([&](Fields* fields) {
        fields->extendedConfigFile = FindFile();
        fields->manifest = {
            .configPath = ConfigDB_GetConfigFilePath(),
            .toolsStatus = static_cast<int32_t>(status),
            .onInstall = afterInstallation,
            .dataSize = static_cast<int32_t>(manifest.size()),
            .dataBuffer = manifest,
        };
    });
}
