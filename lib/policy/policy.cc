#include "lib/policy/policy.h"

#include <strings.h>

#include <optional>
#include <utility>

#include "lib/crypto/pass2Key.h"
#include "lib/dict/dictionary.h"
#include "lib/file/file.h"
#include "lib/file/fileLock.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/log/log.h"
#include "lib/policy/oqe.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "lib/vmdbvmcfg/vmdbVmCfgUtil.h"

struct PolicyContext {
    std::unique_ptr<VmdbCtx> vmdb;  // at the policy's root
    std::string rootPath;
    std::string configPath;
    std::string policyPath;
    std::optional<KeySafeUserRing> ring;

    const KeySafeUserRing* Ring() const { return ring ? &*ring : nullptr; }
};

namespace {

constexpr uint32_t kLockTimeoutMs = 3500;

// What may be read without a key.
constexpr char kUnlockInstance[] = "metadata.unlock.instanceID";
constexpr char kUnlockUser[] = "metadata.unlock.username";
constexpr char kUnlockServer[] = "metadata.unlock.serverURL";
constexpr char kUnlockTriedInfo[] = "metadata.unlock.triedInfo";
constexpr char kUnlockType[] = "metadata.unlock.type";

constexpr char kActiveDirectory[] = "activeDirectory";
constexpr char kManagedPassword[] = "managedPassword";

// Device types that every machine may connect.
constexpr uint32_t kAlwaysAllowedTypes = 0x10 | 0x20;

PolicyAuthentication ParseAuthentication(const std::string& type) {
    if (strcasecmp(type.c_str(), kActiveDirectory) == 0) {
        return PolicyAuthentication::ActiveDirectory;
    }
    return strcasecmp(type.c_str(), kManagedPassword) == 0 ? PolicyAuthentication::ManagedPassword
                                                           : PolicyAuthentication::None;
}

bool IsVersionSupported(int32_t version) {
    return version >= POLICY_MIN_VERSION && version <= POLICY_MAX_VERSION;
}

// Empty for a value that can't be read; `absent` for one that isn't there or is the empty text.
std::optional<std::string> Get(const PolicyContext* context, const std::string& path,
                               const char* absent) {
    std::optional<std::string> value;
    const VmdbError read =
        context == nullptr ? VMDB_ERROR : Vmdb_AllocGet(context->vmdb.get(), path, &value);
    if (read < 0) {
        return std::nullopt;
    }
    return read == VMDB_SUCCESS && value ? *std::move(value) : absent;
}

std::optional<bool> GetBool(const PolicyContext* context, const std::string& path, bool absent) {
    const std::optional<std::string> text = Get(context, path, absent ? "1" : "0");
    return text ? Dictionary_StringToBool(*text) : std::nullopt;
}

std::optional<int32_t> GetInt(const PolicyContext* context, const std::string& path) {
    const std::optional<std::string> text = Get(context, path, "0");
    int32_t value;
    return text && StrUtil_ParseInt32(&value, *text) ? std::optional(value) : std::nullopt;
}

PolicyError Set(PolicyContext* context, const std::string& path, const std::string& value) {
    if (context == nullptr) {
        return PolicyError::BadParameter;
    }
    return Vmdb_Set(context->vmdb.get(), path, value) < 0 ? PolicyError::IO : PolicyError::Success;
}
PolicyError SetBool(PolicyContext* context, const std::string& path, bool value) {
    return Set(context, path, value ? "1" : "0");
}
PolicyError SetInt(PolicyContext* context, const std::string& path, int32_t value) {
    return Set(context, path, std::to_string(value));
}

template <typename T>
PolicyError Store(std::optional<T>&& found, T* value) {
    *value = found.value_or(T());
    return found ? PolicyError::Success : PolicyError::IO;
}

// The policy file, locked against other writers.
struct LockedFile {
    std::string path;
    std::unique_ptr<FileLockToken> lock;
    DictionaryPtr dict = Dictionary_Create();

    PolicyError Lock(const char* function) {
        int error = 0;
        lock = FileLock_Lock(path, FileLockMode::Exclusive, kLockTimeoutMs, &error, nullptr);
        if (lock == nullptr) {
            Log("%s: Failed to obtain file lock. Error code: %d\n", function, error);
        }
        return lock == nullptr ? PolicyError::File : PolicyError::Success;
    }
    PolicyError Write(const char* function) {
        MsgList messages;
        if (Dictionary_WriteMsgs(dict.get(), path, &messages)) {
            return PolicyError::Success;
        }
        Log("%s: Failed to write %s: %s\n", function, path.c_str(),
            MsgList_ToString(messages).c_str());
        return PolicyError::File;
    }
};

void SetUnlockInfo(Dictionary* dict, const char* key, const std::string& value) {
    if (!value.empty()) {
        Dictionary_SetStringPlain(dict, value.c_str(), "%s", key);
    }
}

struct AuthInfo {
    std::string userName;
    std::string triedInfo;
    std::string instanceId;
    bool keepType;  // the user has yet to choose the password that the policy asks for
};

// Writes who may unlock the machine, and how.
PolicyError Policy_WriteAuthInfo(const PolicyContext* context, const AuthInfo& info) {
    std::string type;
    PolicyError error = Policy_GetProperty(context, policy::kAuthentication, &type);
    if (error != PolicyError::Success) {
        return error;
    }
    LockedFile file{context->policyPath};
    error = file.Lock(__func__);
    if (error != PolicyError::Success) {
        return error;
    }
    MsgList messages;
    Dictionary* dict = file.dict.get();
    if (!Dictionary_LoadAndUnlock(dict, file.path.c_str(), nullptr, context->Ring(), &messages)) {
        Log("%s: Failed to unlock dictionary %s\n", __func__, MsgList_ToString(messages).c_str());
        return PolicyError::Crypto;
    }
    const PolicyAuthentication authentication = ParseAuthentication(type);
    if (authentication != PolicyAuthentication::None) {
        if (authentication == PolicyAuthentication::ActiveDirectory) {
            SetUnlockInfo(dict, kUnlockUser, info.userName);
        }
        SetUnlockInfo(dict, kUnlockInstance, info.instanceId);
        if (!info.keepType) {
            SetUnlockInfo(dict, kUnlockType, type);
        }
        std::string server;
        error = Policy_GetProperty(context, policy::kServerAddress, &server);
        if (error != PolicyError::Success) {
            Log("%s: unable to get serverURL from the VM's policies: %d.\n", __func__,
                static_cast<int>(error));
            return error;
        }
        SetUnlockInfo(dict, kUnlockServer, server);
    }
    SetUnlockInfo(dict, kUnlockTriedInfo, info.triedInfo);
    return file.Write(__func__);
}

PolicyError PolicyReadPolicyFile(PolicyContext* context) {
    const VmdbError error =
        VmdbVmCfgUtil_ReadFile(context->vmdb.get(), context->rootPath, context->policyPath, nullptr,
                               context->Ring(), VmdbVmCfgRead::Replace);
    if (error < 0) {
        Log("%s: failed to read in policy file: %d.\n", __func__, error);
    }
    return error < 0 ? PolicyError::IO : PolicyError::Success;
}

PolicyError PolicyWritePolicyFile(PolicyContext* context) {
    std::string sourceVM;
    AuthInfo info;
    const std::pair<policy::Text, std::string*> texts[] = {
        {policy::kSourceVM, &sourceVM},
        {policy::kInstance, &info.instanceId},
        {policy::kUnlockUser, &info.userName},
        {policy::kTriedInfo, &info.triedInfo},
    };
    PolicyError error = Policy_GetProperty(context, policy::kNeedsPasswordChange, &info.keepType);
    for (const auto& [property, value] : texts) {
        if (error == PolicyError::Success) {
            error = Policy_GetProperty(context, property, value);
        }
    }
    if (error != PolicyError::Success) {
        Log("%s: unable to determine if the VM has policies: %d.\n", __func__,
            static_cast<int>(error));
        return error;
    }
    if (!Policy_IsRestrictedVM(context) || sourceVM.empty()) {
        Log("%s: the VM does not appear to have valid policies. Policy file will not be updated.\n",
            __func__);
        return PolicyError::NoPolicies;
    }
    uint32_t flags = VMDB_FILE_MUST_EXIST | VMDB_FILE_LOCK | VMDB_FILE_REWRITE;
    if (context->ring) {
        flags |= VMDB_FILE_ENCRYPTED;
    }
    const VmdbError written =
        VmdbVmCfgUtil_WriteFile(context->vmdb.get(), context->rootPath, context->policyPath, flags,
                                nullptr, context->Ring());
    if (written < 0) {
        Log("%s: call to VmdbVmCfgUtil_WriteFile failed: %s.\n", __func__,
            Vmdb_GetErrorText(written));
    }
    // Also when the rest couldn't be written: the attempts to unlock the machine count.
    error = Policy_WriteAuthInfo(context, info);
    return written < 0 ? PolicyError::File : error;
}

std::string DevicePath(const char* format, const std::string& device) {
    return Str_AsprintfOrPanic("%s/devices/#_%s/", format, device.c_str());
}

}  // namespace

// ---- The policy in the tree ------------------------------------------------------------------

PolicyError Policy_CreateState(const VmdbCtx* vmdb, const std::string& rootPath,
                               const std::string& configPath, const KeySafeUserRing* ring,
                               std::unique_ptr<PolicyContext>* context) {
    context->reset();
    const std::optional<std::string> path = File_FullPath(configPath);
    if (!path) {
        return PolicyError::BadParameter;
    }
    auto created = std::make_unique<PolicyContext>();
    created->rootPath = rootPath;
    created->configPath = *path;
    created->policyPath = Policy_GetFilePath(*path);
    if (ring != nullptr) {
        created->ring = *ring;
    }
    VmdbError error = Vmdb_CloneCtx(vmdb, VMDB_CLONE_ALL, &created->vmdb);
    if (error < 0) {
        Log("%s: error cloning VMDB context: %d.\n", __func__, error);
        return PolicyError::IO;
    }
    error = Vmdb_SetCurrentPath(created->vmdb.get(), rootPath);
    if (error < 0) {
        Log("%s: error setting initial VMDB path: %d.\n", __func__, error);
        return PolicyError::IO;
    }
    *context = std::move(created);
    return PolicyError::Success;
}

void Policy_FreeState(PolicyContext* context) { delete context; }

PolicyError Policy_InitPolicies(PolicyContext* context, std::string* message) {
    message->clear();
    PolicyError error = PolicyReadPolicyFile(context);
    if (error == PolicyError::Success) {
        error = Policy_CheckVersion(context, message);
        if (error != PolicyError::Success) {
            Log("%s: failed version check: %d.\n", __func__, static_cast<int>(error));
        }
    }
    return error;
}

PolicyError Policy_CheckVersion(const PolicyContext* context, std::string* message) {
    message->clear();
    int32_t version;
    const PolicyError error = Policy_GetProperty(context, policy::kVersion, &version);
    if (error != PolicyError::Success) {
        Log("%s: error getting header version property: %d.\n", __func__, static_cast<int>(error));
        return error;
    }
    if (version < POLICY_MIN_VERSION) {
        Log("%s: these policies are too old to be loaded. Aborting.\n", __func__);
        *message = Msg_FormatLocalized(
            "@&!*@*@(msg.policy.policiesTooOld)This virtual machine's policies are too old to be "
            "run by this version of %s. Contact your system administrator.",
            ProductState_GetName());
    } else if (version > POLICY_MAX_VERSION) {
        Log("%s: these policies are too new to be loaded. Aborting.\n", __func__);
        *message = Msg_FormatLocalized(
            "@&!*@*@(msg.policy.policiesTooNew)This virtual machine's policies are too new to be "
            "run by this version of %s. Contact your system administrator.",
            ProductState_GetName());
    }
    return IsVersionSupported(version) ? PolicyError::Success : PolicyError::Version;
}

PolicyError Policy_CheckServerVersion(const PolicyContext* context) {
    const std::optional<std::string> text = Get(context, policy::kVersion.path, "");
    int32_t version;
    if (!text || !StrUtil_ParseInt32(&version, *text)) {
        Log("%s: Server response does not contain %s.\n", __func__, "version");
        return PolicyError::NoVersion;
    }
    if (!IsVersionSupported(version)) {
        Log("%s: The version of the policy set retrieved from the server is outside of the range "
            "of versions with software supports. Policy file version min/max: %d/%d Server "
            "response: %d.\n",
            __func__, POLICY_MIN_VERSION, POLICY_MAX_VERSION, version);
        return PolicyError::Version;
    }
    return PolicyError::Success;
}

PolicyError Policy_SavePolicyFile(PolicyContext* context) {
    if (context == nullptr || !OQE_IsManagedVM(context->configPath)) {
        Log("%s: invalid arguments to function.\n", __func__);
        return PolicyError::BadParameter;
    }
    const PolicyError error = PolicyWritePolicyFile(context);
    if (error != PolicyError::Success) {
        Log("%s: failed to write policy file: %d\n", __func__, static_cast<int>(error));
    }
    return error;
}

PolicyError Policy_GetProperty(const PolicyContext* context, PolicyProperty<std::string> property,
                               std::string* value) {
    return Store(Get(context, property.path, ""), value);
}
PolicyError Policy_GetProperty(const PolicyContext* context, PolicyProperty<int32_t> property,
                               int32_t* value) {
    return Store(GetInt(context, property.path), value);
}
PolicyError Policy_GetProperty(const PolicyContext* context, PolicyProperty<bool> property,
                               bool* value) {
    return Store(GetBool(context, property.path, false), value);
}
PolicyError Policy_SetProperty(PolicyContext* context, PolicyProperty<std::string> property,
                               const std::string& value) {
    return Set(context, property.path, value);
}
PolicyError Policy_SetProperty(PolicyContext* context, PolicyProperty<int32_t> property,
                               int32_t value) {
    return SetInt(context, property.path, value);
}
PolicyError Policy_SetProperty(PolicyContext* context, PolicyProperty<bool> property, bool value) {
    return SetBool(context, property.path, value);
}

// ---- Questions -------------------------------------------------------------------------------

bool Policy_IsRestrictedVM(const PolicyContext* context) {
    bool restricted = false;
    if (context != nullptr) {
        const PolicyError error = Policy_GetProperty(context, policy::kRestricted, &restricted);
        if (error != PolicyError::Success) {
            Log("%s: could not read property to determine if this is a restricted VM: %d\n",
                __func__, static_cast<int>(error));
        }
    }
    return restricted;
}

bool Policy_IsUsingServer(const PolicyContext* context) {
    bool useServer = false;
    if (Policy_IsRestrictedVM(context) &&
        Policy_GetProperty(context, policy::kUseServer, &useServer) != PolicyError::Success) {
        Log("%s: Failed to retrieve %s property.\n", __func__, "policyServer.useServer");
    }
    return useServer;
}

bool Policy_IsUsingPolicyServer(const PolicyContext* context) {
    bool useServer = false;
    bool isPolicyServer = false;
    if (context != nullptr &&
        (Policy_GetProperty(context, policy::kUseServer, &useServer) != PolicyError::Success ||
         Policy_GetProperty(context, policy::kIsPolicyServer, &isPolicyServer) !=
             PolicyError::Success)) {
        Log("%s: Failed to retrieve properties: %s\n", __func__,
            "policyServer.useServer\tpolicyServer.isPolicyServer");
    }
    return useServer && isPolicyServer;
}

static bool IsAllowed(const PolicyContext* context, policy::Bool property, const char* function) {
    bool allowed;
    const PolicyError error = Policy_GetProperty(context, property, &allowed);
    if (error != PolicyError::Success) {
        Log("%s: Failed to retrieve policy settings. Error: %d.\n", function,
            static_cast<int>(error));
    }
    return allowed;
}

bool Policy_IsCopyPasteAllowed(const PolicyContext* context) {
    return IsAllowed(context, policy::kAllowCopyPaste, __func__);
}
bool Policy_IsDragDropAllowed(const PolicyContext* context) {
    return IsAllowed(context, policy::kAllowDragDrop, __func__);
}
bool Policy_CheckFolderSharing(const PolicyContext* context) {
    return IsAllowed(context, policy::kAllowFolderSharing, __func__);
}
bool Policy_IsThinPrintEnabled(const PolicyContext* context) {
    return IsAllowed(context, policy::kThinPrint, __func__);
}

PolicyError Policy_GetDeviceAccess(const PolicyContext* context, const std::string& device,
                                   bool* allowed) {
    const auto found = GetBool(context, DevicePath("policySet", device) + "allow", true);
    *allowed = found.value_or(true);
    return found ? PolicyError::Success : PolicyError::IO;
}

PolicyError Policy_GetDeviceMetadata(const PolicyContext* context, const std::string& device,
                                     PolicyDeviceMetadata* metadata) {
    const std::string path = DevicePath("metadata", device);
    const auto connected = GetBool(context, path + "lastConnected", false);
    const auto access = GetBool(context, path + "lastAccess", true);
    *metadata = {connected.value_or(false), access.value_or(true)};
    return connected && access ? PolicyError::Success : PolicyError::IO;
}

PolicyError Policy_SetDeviceMetadata(PolicyContext* context, const std::string& device,
                                     const PolicyDeviceMetadata& metadata) {
    const std::string path = DevicePath("metadata", device);
    const PolicyError error = SetBool(context, path + "lastConnected", metadata.lastConnected);
    return error == PolicyError::Success
               ? SetBool(context, path + "lastAccess", metadata.lastAccess)
               : error;
}

PolicyError Policy_GetUSBDevAccess(const PolicyContext* context, uint32_t id, uint32_t families,
                                   uint32_t types, bool* allowed) {
    *allowed = (types & kAlwaysAllowedTypes) != 0;
    if (*allowed) {
        return PolicyError::Success;
    }
    if (context == nullptr) {
        return PolicyError::BadParameter;
    }
    std::string path = "policySet/usbDevices/#";
    Log("%s: checking usb devices at policy path: %s\n", __func__, path.c_str());
    bool allowedByDefault = true;
    bool allowedByKind = false;
    std::optional<bool> decision;
    while (!decision) {
        const VmdbError next = Vmdb_GetNextSibling(context->vmdb.get(), path, &path);
        if (next < 0) {
            return PolicyError::IO;
        }
        if (next == VMDB_FALSE) {
            decision = allowedByKind || allowedByDefault;
            break;
        }
        const auto vendor = GetInt(context, path + "vendorID");
        const auto product = GetInt(context, path + "productID");
        const auto family = GetInt(context, path + "family");
        const auto type = GetInt(context, path + "type");
        const auto allow = GetBool(context, path + "allow", false);
        if (!vendor || !product || !family || !type || !allow) {
            return PolicyError::IO;
        }
        if (*vendor == static_cast<int32_t>(id >> 16) &&
            *product == static_cast<int32_t>(id & 0xFFFF)) {
            decision = *allow;
        } else if (*family == -1) {
            allowedByDefault = *allow;
        } else if ((static_cast<uint32_t>(*family) & families) != 0 ||
                   (static_cast<uint32_t>(*type) & types) != 0) {
            if (!*allow) {
                decision = false;
            }
            allowedByKind = true;
        }
    }
    *allowed = *decision;
    Log("%s: allowConnect = %s\n", __func__, *allowed ? "YES" : "NO");
    return PolicyError::Success;
}

PolicyError Policy_SetAllUsbDevicesAccess(PolicyContext* context, bool allowAll,
                                          uint32_t allowedFamilies, uint32_t deniedFamilies) {
    if (context == nullptr) {
        return PolicyError::BadParameter;
    }
    if (Vmdb_Unset(context->vmdb.get(), "policySet/usbDevices/") < 0) {
        return PolicyError::IO;
    }
    const struct {
        bool allow;
        int32_t family;
    } entries[] = {
        {allowAll, -1},
        {true, static_cast<int32_t>(allowedFamilies)},
        {false, static_cast<int32_t>(deniedFamilies)},
    };
    int number = 0;
    for (const auto& entry : entries) {
        const std::string path = "policySet/usbDevices/#" + std::to_string(number++) + "/";
        const struct {
            const char* field;
            std::string value;
            const char* failure;
        } fields[] = {
            {"allow", entry.allow ? "1" : "0", "%s: failed to set usb allowed field: %d\n"},
            {"family", std::to_string(entry.family), "%s: failed to set usb family field: %d\n"},
            {"productID", "0", "%s: failed to set usb productID field: %d\n"},
            {"vendorID", "0", "%s: failed to set usb vendorID field: %d\n"},
        };
        for (const auto& row : fields) {
            const PolicyError error = Set(context, path + row.field, row.value);
            if (error != PolicyError::Success) {
                Log(row.failure, __func__, static_cast<int>(error));
                return error;
            }
        }
    }
    return PolicyError::Success;
}

// ---- The file alone --------------------------------------------------------------------------

std::string Policy_GetFilePath(const std::string& configPath) {
    return File_ReplaceExtension(configPath, ".vmpl");
}

bool Policy_HasPolicyFile(const std::string& configPath) {
    return File_IsFile(configPath) && File_IsFile(Policy_GetFilePath(configPath));
}

PolicyError Policy_GetAuthInfo(const std::string& configPath, PolicyAuthInfo* info) {
    *info = {};
    const DictionaryPtr dict = Dictionary_Create();
    MsgList messages;
    if (!Dictionary_LoadMsgs(dict.get(), Policy_GetFilePath(configPath).c_str(), &messages)) {
        Log("%s: Failed to load dictionary: %s\n", __func__, MsgList_ToString(messages).c_str());
        return PolicyError::File;
    }
    const auto get = [&dict](const char* key) {
        return *Dictionary_GetStringPlain(dict.get(), "", "%s", key);
    };
    *info = {
        .instanceId = get(kUnlockInstance),
        .serverURL = get(kUnlockServer),
        .userName = get(kUnlockUser),
        .type = ParseAuthentication(get(kUnlockType)),
        .triedInfo = get(kUnlockTriedInfo),
    };
    return PolicyError::Success;
}

// Without a key: what is encrypted stays as it is.
static PolicyError ChangeTriedInfo(const char* function, const std::string& configPath,
                                   const char* triedInfo) {
    LockedFile file{Policy_GetFilePath(configPath)};
    const PolicyError error = file.Lock(function);
    if (error != PolicyError::Success) {
        return error;
    }
    MsgList messages;
    if (!Dictionary_LoadMsgs(file.dict.get(), file.path.c_str(), &messages)) {
        Log("%s: Failed to unlock dictionary %s\n", function, MsgList_ToString(messages).c_str());
        return PolicyError::File;
    }
    if (triedInfo == nullptr) {
        Dictionary_Unset(file.dict.get(), kUnlockTriedInfo);
    } else {
        SetUnlockInfo(file.dict.get(), kUnlockTriedInfo, triedInfo);
    }
    return file.Write(function);
}

PolicyError Policy_WriteUnlockInfo(const std::string& configPath, const std::string& triedInfo) {
    return ChangeTriedInfo(__func__, configPath, triedInfo.c_str());
}
PolicyError Policy_ClearUnlockInfo(const std::string& configPath) {
    return ChangeTriedInfo(__func__, configPath, nullptr);
}

PolicyError Policy_HashRestrictionsPassword(std::string_view password, SecretBytes* salt,
                                            SecretBytes* key) {
    key->clear();
    SecretText mangled;
    CryptoError error = CryptoPass2Key_HashRestrictionsPassword(password, &mangled);
    if (error != CryptoError::Success) {
        Log("%s: Failed to mangle passphrase: Crypto error: %d\n", __func__,
            static_cast<int>(error));
        return PolicyError::Crypto;
    }
    const CryptoCipher* cipher = nullptr;
    error = CryptoCipher_FromString("AES-128", &cipher);
    if (error != CryptoError::Success) {
        Log("%s: Failed to convert cipher name to cipher: %d\n", __func__, static_cast<int>(error));
        return PolicyError::Crypto;
    }
    // The first step has made guessing slow.
    constexpr int64_t kRounds = 16;
    error = CryptoPass2Key_Compute(CryptoPass2Key_PBKDF2_HMAC_SHA_1, cipher, kRounds, mangled, salt,
                                   key);
    if (error != CryptoError::Success) {
        Log("%s: CryptoPass2Key_Compute failed: %d\n", __func__, static_cast<int>(error));
        return PolicyError::Crypto;
    }
    return PolicyError::Success;
}
