#include "devices/efi/efiServices.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>

#include "devices/efi/efiGuids.h"
#include "devices/efi/secureBootVariables.h"
#include "devices/efi/signatureList.h"
#include "devices/efi/variableAuth.h"
#include "lib/config/configDB.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/poll/poll.h"
#include "lib/user/msgList.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/hotPlug.h"
#include "vmcore/dump/crashDetector.h"

namespace {

constexpr uint32_t kKnownAttributes = 0x7F;
constexpr uint32_t kEverywhere = NVVAR_NON_VOLATILE | NVVAR_BOOT_ACCESS | NVVAR_RUNTIME_ACCESS;

constexpr char kRecoveryKey[] = "macosguest.forceRecoveryModeInstall";
constexpr char kInstallKey[] = "installationSourceDevice";
constexpr char16_t kRecoveryVariable[] = u"recovery-boot-mode";

void ForgetSetting(const char* key) {
    ConfigDB_Unset("%s", key);
    ConfigDB_WriteConfig();
}

// ---- macOS -------------------------------------------------------------------------------------

// The disk that an installation comes from, which goes when the guest has finished with it.
struct InstallVolume {
    std::string device;
    std::string path;
};

void FinishInstallation(void* data, int status, const MsgList& messages) {
    const std::unique_ptr<InstallVolume> volume(static_cast<InstallVolume*>(data));
    if (status != HOTPLUG_DONE) {
        Log("Unable to eject install volume: %s.\n", volume->device.c_str());
        MsgList_Log(messages);
        return;
    }
    // The machine's file may come from elsewhere, and name any disk of its new user's.
    if (!DiskLibLiesBeside(ConfigDB_GetConfigFilePath().value_or(""), volume->path)) {
        Log("OS installation complete.  \"%s\" isn't in the machine's directory and stays.\n",
            volume->path.c_str());
        return;
    }
    Log("OS installation complete.  Removing \"%s\".\n", volume->path.c_str());
    if (const DiskLibError error = DiskLib_Unlink(volume->path, nullptr); DiskLib_Failed(error)) {
        Log("Unable to remove \"%s\": %s.\n", volume->path.c_str(), DiskLib_Err2String(error));
    }
}

void EjectInstallVolume(void* data) {
    Devices_HotRemove(static_cast<InstallVolume*>(data)->device, FinishInstallation, data);
}

void CompleteInstallation() {
    const std::string device = ConfigDB_GetString("", "%s", kInstallKey).value_or("");
    if (device.empty()) {
        return;
    }
    std::string path = ConfigDB_GetString("", "%s.fileName", device.c_str()).value_or("");
    if (!File_IsFullPath(path)) {
        path = ConfigDB_GetConfigDir().value_or(".") + "/" + path;
    }
    // Removals belong to the main thread.
    static_cast<void>(Poll_Callback(PollMaskMain, PollFlagRemoveAtPowerOff, EjectInstallVolume,
                                    new InstallVolume{device, path}, PollRTime, 0, nullptr));
    ForgetSetting(kInstallKey);
}

// A panic's text: characters of 7 bits, packed from the lowest bit on.
void ReportPanic(std::span<const uint8_t> data) {
    constexpr size_t kLongestText = 499;
    std::string text;
    for (size_t bit = 0; bit + 7 <= data.size() * 8 && text.size() < kLongestText; bit += 7) {
        const size_t byte = bit / 8;
        const uint32_t pair = data[byte] | (byte + 1 < data.size() ? data[byte + 1] << 8 : 0);
        const char character = static_cast<char>(pair >> bit % 8 & 0x7F);
        if (character == '\0' || character == '\n') {
            Warning("DarwinPanic: %s\n", text.c_str());
            CrashDetector_SetCrashed();
            return;
        }
        if (character < ' ' || character == 0x7F) {
            return;
        }
        text += character;
    }
}

// ---- Writes ------------------------------------------------------------------------------------

bool HasPlainTime(const EfiTime& time) {
    return time.pad1 == 0 && time.nanosecond == 0 && time.timeZone == 0 && time.daylight == 0 &&
           time.pad2 == 0;
}

bool IsKeyOrDatabase(const NvVariable& variable) {
    return variable.vendor == kEfiImageSecurityDatabase || variable.Is(kEfiGlobalVariable, u"KEK");
}

// Puts the existing variable's data before that of `write`, behind the descriptor of the existing
// one with the newer counter or time.
EfiServiceStatus Append(const NvVariable& existing, const NvVarContent& content,
                        NvVariable* write) {
    const std::optional<NvVarContent> before = NvVar_ParseContent(existing);
    if (!before) {
        return EFI_SERVICE_INVALID_PARAMETER;
    }
    std::vector<uint8_t> merged(existing.content.begin(),
                                existing.content.begin() + before->descriptorSize);
    if ((existing.attributes & NVVAR_AUTH_WRITE) != 0) {
        StoreLittleEndian(merged.data(), content.monotonicCount);
    } else if ((existing.attributes & NVVAR_TIME_AUTH_WRITE) != 0 &&
               VariableAuth_IsLater(content.time, before->time)) {
        StoreLittleEndian(merged.data(), content.time);
    }
    if (IsKeyOrDatabase(existing)) {
        const auto signatures = SigList_Merge(before->data, content.data);
        if (!signatures) {
            Log("pvnvram: Unable to append signature(s).\n");
            return EFI_SERVICE_INVALID_PARAMETER;
        }
        merged.insert(merged.end(), signatures->begin(), signatures->end());
    } else {
        merged.insert(merged.end(), before->data.begin(), before->data.end());
        merged.insert(merged.end(), content.data.begin(), content.data.end());
    }
    write->content = std::move(merged);
    return EFI_SERVICE_SUCCESS;
}

// What the machine does when a variable has been written or deleted.
void FollowUp(NvVarStore* store, const NvVariable& write, std::span<const uint8_t> data,
              bool atRuntime) {
    if (atRuntime && write.Is(kEfiGlobalVariable, u"BootOrder") &&
        (write.attributes & kEverywhere) == kEverywhere && ConfigDB_GetBool(false, kRecoveryKey)) {
        // The guest has been installed: it boots from its own disk from now on.
        const NvVariable* const recovery =
            NvVarStore_Find(*store, kAppleBootVariable, kRecoveryVariable);
        if (recovery == nullptr || !NvVarStore_Replace(store, recovery, std::nullopt)) {
            Log("pvnvram: Unable to conclude Recovery Mode installation.\n");
        }
        ForgetSetting(kRecoveryKey);
    } else if (write.Is(kAppleBootVariable, u"AAPL,PanicInfo0000")) {
        ReportPanic(data);
    } else if (write.Is(kEfiGlobalVariable, u"PK")) {
        if (!PvNvram_UpdateSetupMode(store)) {
            Log("pvnvram: Unable to update SetupMode.\n");
        }
    }
}

}  // namespace

EfiServiceStatus EfiServices_SetVariable(NvVarStore* store, std::span<const uint8_t> record,
                                         const EfiWriteRules& rules) {
    std::optional<NvVariable> write = NvVar_ParseRecord(record);
    const auto content = write ? NvVar_ParseContent(*write) : std::nullopt;
    if (!content || write->IsReadOnly() || !HasPlainTime(content->time)) {
        return EFI_SERVICE_INVALID_PARAMETER;
    }
    const bool appends = (write->attributes & NVVAR_APPEND) != 0;
    const bool deletes = (write->attributes & (NVVAR_BOOT_ACCESS | NVVAR_RUNTIME_ACCESS)) == 0 ||
                         (!appends && content->data.empty());
    if (!deletes && ((write->attributes & NVVAR_BOOT_ACCESS) == 0 ||
                     (write->attributes & ~kKnownAttributes) != 0)) {
        return EFI_SERVICE_INVALID_PARAMETER;
    }

    constexpr uint32_t kRuntime = NVVAR_NON_VOLATILE | NVVAR_RUNTIME_ACCESS;
    const auto isProtected = [&](const NvVariable& variable) {
        return rules.atRuntime && (variable.attributes & kRuntime) != kRuntime;
    };
    if (!deletes && isProtected(*write)) {
        return EFI_SERVICE_WRITE_PROTECTED;
    }
    const NvVariable* const existing = NvVarStore_Find(*store, write->vendor, write->name);
    const uint32_t attributes = write->attributes & ~NVVAR_APPEND;
    if (existing != nullptr) {
        if (existing->IsReadOnly() || isProtected(*existing)) {
            return EFI_SERVICE_WRITE_PROTECTED;
        }
        if (existing->attributes != attributes && (existing->IsAuthenticated() || !deletes)) {
            return EFI_SERVICE_INVALID_PARAMETER;
        }
    }
    // A key that could be made without a signature would open secure boot to everybody.
    if (!deletes && SecureBoot_IsKey(*write) && attributes != kSecureBootKeyAttributes) {
        return EFI_SERVICE_INVALID_PARAMETER;
    }
    if (write->IsAuthenticated() && !rules.skipsAuthentication &&
        !VariableAuth_IsAllowed(*store, PvNvram_ClassifyVariable(*store, *write), *write, *content,
                                existing, rules.is64BitFirmware)) {
        return EFI_SERVICE_SECURITY_VIOLATION;
    }

    // What follows a write looks at what was written, also when it has been appended.
    const std::vector<uint8_t> data(content->data.begin(), content->data.end());
    NvVariable stored = *write;
    if (deletes) {
        if (existing == nullptr) {
            return EFI_SERVICE_NOT_FOUND;
        }
        if (!rules.atRuntime && write->Is(kAppleBootVariable, u"install-product-url")) {
            CompleteInstallation();
        }
        (void)NvVarStore_Replace(store, existing, std::nullopt);
    } else {
        if (existing != nullptr && appends) {
            const EfiServiceStatus status = Append(*existing, *content, &stored);
            if (status != EFI_SERVICE_SUCCESS) {
                return status;
            }
        }
        if (existing == nullptr && stored.content.empty()) {
            return EFI_SERVICE_INVALID_PARAMETER;
        }
        if (!NvVarStore_Replace(store, existing, std::move(stored))) {
            return EFI_SERVICE_OUT_OF_RESOURCES;
        }
    }
    FollowUp(store, *write, data, rules.atRuntime);
    return EFI_SERVICE_SUCCESS;
}

bool EfiServices_PrepareRecoveryMode(NvVarStore* store) {
    return !ConfigDB_GetBool(false, kRecoveryKey) ||
           PvNvram_SetPlatformVariable(store, kAppleBootVariable, kRecoveryVariable, kEverywhere,
                                       {'1'});
}
