#include "qev/main/config/policyQEV.h"

#include <memory>
#include <optional>
#include <string_view>
#include <utility>

#include "lib/dict/dictionary.h"
#include "lib/file/file.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/policy/oqe.h"
#include "lib/policy/policy.h"
#include "lib/poll/poll.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "qev/calls/guestRpc.h"
#include "qev/calls/tools.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "qev/main/vui.h"
#include "zorad/modules/PolicyState.h"

namespace {

constexpr int64_t kPeriodUs = 60'000'000;
constexpr int kMaxGuestSetupTries = 10;
constexpr char kPolicyStatePath[] = "mvm/policyState/val/";
constexpr char kNoPolicies[] =
    "@&!*@*@(msg.qev.noPolicies)This virtual machine has been corrupted or tampered with.\n";

std::unique_ptr<PolicyContext> policyContext;  // null for a machine without a policy
// At the machine's root. Never destroyed: the process may end while a machine runs.
std::unique_ptr<VmdbCtx>& vmdb = *new std::unique_ptr<VmdbCtx>;
int guestSetupTries = 0;
bool suspending = false;

// ---- Violations ------------------------------------------------------------------------------

void SetPolicyEffect(bool blocked, const char* status) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr ||
        Vmdb_Set(context.get(), "mvm/policyEffect/policyBlocked", blocked ? "1" : "0") < 0 ||
        Vmdb_Set(context.get(), "mvm/policyState/val/metadata/status/", status) < 0) {
        Log("%s: Cannot publish the policy's effect.\n", __func__);
    }
}

bool ShowSuspendProgress(void*, uint64_t doneBytes, uint64_t totalBytes) {
    if (totalBytes != 0) {
        Msg_Progress(static_cast<int>(doneBytes * 100 / totalBytes), false);
    }
    return true;
}

void SuspendDone(void*, int error) {
    Msg_Progress(101, false);
    suspending = false;
    if (error != 0) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.policy.violationSuspend.err)Virtual machine policy "
                          "violation detected. This virtual machine must power off.");
        QEVRequestPowerOff();
    }
}

// A second request would fail, and its failure would power the machine off while it is saved.
void SuspendForViolation() {
    if (std::exchange(suspending, true)) {
        return;
    }
    Msg_Progress(-1, false,
                 "@&!*@*@(msg.policy.violationSuspend)Virtual machine policy violation detected. "
                 "Suspending...");
    Checkpoint_SuspendEx(CHECKPOINT_SUSPEND_NOT_CANCELLABLE, ShowSuspendProgress, nullptr,
                         SuspendDone, nullptr);
}

// The server has changed the policy.
void PolicyQEVCheckPolicies(void*, std::span<const VmdbUpdate>) {
    if (!Policy_IsRestrictedVM(policyContext.get())) {
        return;
    }
    if (Policy_CheckServerVersion(policyContext.get()) != PolicyError::Success) {
        Msg_Reset(false);
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.policy.policyVersionUnsupported)A newer version of this "
                          "software is required to connect to the server.  Download and install a "
                          "newer version to resolve this issue.");
        SuspendForViolation();
        return;
    }
    SetPolicyEffect(false, "active");
}

// The user interface is what enforces much of the policy.
void PolicyQEVHeartbeatCB(void*) {
    if (VUINoConnection(false)) {
        Log("%s: No UI connection to the restricted VM. Suspending.\n", __func__);
        SuspendForViolation();
    }
}

// ---- Setting the guest up --------------------------------------------------------------------

std::string GetPublished(const char* path) {
    std::optional<std::string> value;
    return Vmdb_AllocGet(vmdb.get(), path, &value) < 0 ? "" : std::move(value).value_or("");
}
bool IsPublished(const char* path) {
    const std::string text = GetPublished(path);
    return !text.empty() && Dictionary_StringToBool(text).value_or(false);
}

bool PolicyQEVNeedsGuestSetup() {
    const bool setupComplete = IsPublished("qev/cfgState/val/policy/vm/setupComplete/");
    const bool joinDomain = IsPublished("mvm/policyState/val/policySet/guestSetup/joinDomain/");
    Log("%s: Get domain join setupComplete=%d and joinDomain=%d\n", __func__, setupComplete,
        joinDomain);
    return joinDomain && !setupComplete;
}

// What the guest needs to join its domain, which is a secret.
void PolicyQEVSetGuestSetupPolicyData() {
    int32_t size = 0;
    if (!StrUtil_ParseInt32(
            &size, GetPublished("mvm/policyState/val/policySet/guestSetup/djoinBlobSize/")) ||
        size <= 0) {
        Log("%s: The djoinBlobSize is 0.\n", __func__);
        return;
    }
    std::string blob = GetPublished("mvm/policyState/val/policySet/guestSetup/djoinBlob/");
    if (blob.empty()) {
        Log("%s: The djoinBlob data is empty.\n", __func__);
    } else if (blob.size() > static_cast<size_t>(size) ||
               GuestVars_Set("guestinfo.djoinBlob", blob, 0) != 0) {
        Log("%s: Failed to set guest var djoinBlob.\n", __func__);
    }
    Dictionary_Wipe(&blob);
}

void PolicyQEVGuestSetupCB(void*) {
    if (guestSetupTries < kMaxGuestSetupTries && PolicyQEVNeedsGuestSetup()) {
        PolicyQEVSetGuestSetupPolicyData();
        guestSetupTries++;
        return;
    }
    Log("%s: Return with guestSetupTryTimes=%d and maxGuestSetupTryTimes=%d.\n", __func__,
        guestSetupTries, kMaxGuestSetupTries);
    guestSetupTries = 0;
    Poll_CallbackRemoveRTime(PolicyQEVGuestSetupCB, nullptr, true);
}

void SetGuestVariable(const char* name, const std::string& value, const char* failure) {
    if (GuestVars_Set(name, value, 0) != 0) {
        Log(failure, "PolicyQEV_PowerOn", value.c_str());
    }
}

// The guest's tools log the user on with what the settings say. Once for each process.
bool SendCredentials(void*, const GuestRpcChannelInfo&, std::string_view, std::string*) {
    static bool asked = false;
    if (std::exchange(asked, true)) {
        return false;
    }
    std::optional<std::string> user = ConfigDB_GetString(nullptr, "oqe.tools.creds.user");
    std::optional<std::string> password = ConfigDB_GetString(nullptr, "oqe.tools.creds.password");
    if (!user || !password) {
        return false;
    }
    SecretText message("oqe.tools.creds.get.reply ");
    for (const std::string_view part :
         {std::string_view(*user), std::string_view(*password), std::string_view(".")}) {
        message.append(part);
        message.push_back('\0');
    }
    Dictionary_Wipe(&*password);
    constexpr char kChannel[] = "tools-sso";
    const GuestRpcMessageId handle = GuestRpc_SendTCLOMsg(kChannel, message, 500'000);
    Warning("msgHandle:%#llx, channel:%s\n", static_cast<unsigned long long>(handle), kChannel);
    return handle != 0;
}

// ---- Power-on and power-off ------------------------------------------------------------------

// The keys that open the machine's policy file; empty when it needs none, or none does.
std::optional<KeySafeUserRing> PolicyQEVFindPolicyKey(const std::string& configPath) {
    const std::string path = Policy_GetFilePath(configPath);
    if (!File_Exists(path)) {
        Log("%s: policy file does not exist.\n", __func__);
        return std::nullopt;
    }
    const DictionaryPtr dict = Dictionary_Create();
    if (!Dictionary_LoadMsgs(dict.get(), path.c_str(), nullptr)) {
        Log("%s: unable to load dictionary.\n", __func__);
        return std::nullopt;
    }
    if (!Dictionary_IsEncrypted(dict.get())) {
        Log("%s: policy file is cleartext.\n", __func__);
        return std::nullopt;
    }
    KeySafe keySafe;
    std::optional<KeySafeUserRing> ring = ConfigDB_GetKeySafeCopy();
    if (Dictionary_CloneKeySafe(dict.get(), &keySafe)) {
        if (ring && KeySafe_Unlock(nullptr, &keySafe, &*ring) == KeySafeError::Success) {
            Log("%s: using data file key for policy file\n", __func__);
            return ring;
        }
        // Where the machine's own keys are looked for there may be one for its policy.
        KeySafeUserRing found;
        if (KeySafe_GetUserRing(keySafe, ConfigDB_GetKeyLocator(), &found) ==
                KeySafeError::Success &&
            KeySafe_Unlock(nullptr, &keySafe, &found) == KeySafeError::Success) {
            Log("%s: using obfuscation ring for policy file\n", __func__);
            return found;
        }
    }
    Warning("%s: unable to find a usable key for policy file\n", __func__);
    return std::nullopt;
}

bool Refuse(const char* message) {
    SetPolicyEffect(true, "blocked");
    Msg_AppendString(message);
    return false;
}

bool LoadPolicy() {
    const std::optional<std::string> configPath = ConfigDB_GetConfigFilePath();
    if (!configPath) {
        return Refuse(
            "@&!*@*@(msg.qev.configFilePathFailure)An error occurred getting the configuration "
            "file full path.\n");
    }
    const std::optional<KeySafeUserRing> ring = PolicyQEVFindPolicyKey(*configPath);
    vmdb = QEVVmdb_AllocCtxWithCallbacks();
    std::unique_ptr<PolicyContext> context;
    if (vmdb == nullptr ||
        Policy_CreateState(vmdb.get(), QEVVmdb_GetVmPath() + "/" + kPolicyStatePath, *configPath,
                           ring ? &*ring : nullptr, &context) != PolicyError::Success) {
        return Refuse(
            "@&!*@*@(msg.qev.policyInitFailure)There was a failure loading this virtual machine's "
            "policies");
    }
    std::string message;
    if (Policy_InitPolicies(context.get(), &message) != PolicyError::Success) {
        Log("%s: Failed to initialize zorad policy state.\n", __func__);
        return Refuse(message.empty() ? kNoPolicies : message.c_str());
    }
    policyContext = std::move(context);
    return true;
}

bool PolicyQEVRegisterCallbacks() {
    const std::string path = std::string(kPolicyStatePath) + "policySet/";
    if (Vmdb_RegisterCallback(vmdb.get(), path, VMDB_CB_SUBTREE, PolicyQEVCheckPolicies) < 0) {
        Log("%s: Failed to register for callback on path: %s\n", __func__, path.c_str());
        return false;
    }
    return true;
}

void PolicyQEVConfigurePeriodicUpdates() {
    PollStatus status = Poll_CallbackRTime(PolicyQEVHeartbeatCB, nullptr, kPeriodUs, true, nullptr);
    if (status != PollSuccess) {
        Log("%s: Failed to set up poll callback with return status code : %d\n", __func__, status);
    }
    if (PolicyQEVNeedsGuestSetup()) {
        status = Poll_CallbackRTime(PolicyQEVGuestSetupCB, nullptr, kPeriodUs, true, nullptr);
        Log("%s: Set up guest setup poll callback with return status code : %d\n",
            "PolicyQEVConfigureGuestSetupPeriodicUpdates", status);
    }
}

void PolicyQEV_Exit() {
    if (policyContext != nullptr) {
        const PolicyError error = Policy_SavePolicyFile(policyContext.get());
        if (error != PolicyError::Success) {
            Log("%s: Could not write out policies: %d.\n", __func__, static_cast<int>(error));
        }
    }
    Poll_CallbackRemoveRTime(PolicyQEVHeartbeatCB, nullptr, true);
    Poll_CallbackRemoveRTime(PolicyQEVGuestSetupCB, nullptr, true);
    policyContext.reset();
    vmdb.reset();
    guestSetupTries = 0;
    suspending = false;
    GuestRpc_UnregisterCommand(GUESTRPC_GET_CREDS);
}

bool StartPolicy() {
    const std::string instance = *ConfigDB_GetString("", "policy.vm.instanceid");
    const std::string sourceVM = *ConfigDB_GetString("", "policy.vm.mvmtid");
    if (!OQE_IsManagedVM()) {
        if (instance.empty() && sourceVM.empty()) {
            return true;
        }
        Log("%s: managed VM has no policy state. Cannot power on.\n", "PolicyQEV_PowerOn");
        Msg_AppendString(kNoPolicies);
        return false;
    }
    if (!LoadPolicy()) {
        return false;
    }
    auto device = std::make_unique<Device>("PolicyState", &Device_DefaultOps);
    device->zoradClass = PolicyState_GetZoradClass();
    Device_Register(device.release());
    PolicyState_Publish();

    const bool usesServer = Policy_IsUsingPolicyServer(policyContext.get());
    if (usesServer) {
        SetGuestVariable("guestinfo.sourceVMID", sourceVM,
                         "%s: Failed to set guest var sourceVMID. Value: %s\n");
        SetGuestVariable("guestinfo.instanceVMID", instance,
                         "%s: Failed to set guest var instanceID. Value: %s\n");
        const std::string entitlement = *ConfigDB_GetString("", "policy.vm.entitlementName");
        if (!entitlement.empty()) {
            SetGuestVariable("guestinfo.entitlementName", entitlement,
                             "%s: Failed to set guest var entitlementName. Value: %s\n");
        }
    }
    if (instance.empty() && (usesServer || sourceVM.empty())) {
        return true;
    }
    if (usesServer && !PolicyQEVRegisterCallbacks()) {
        return false;
    }
    PolicyQEVConfigurePeriodicUpdates();
    return true;
}

bool PolicyQEV_PowerOn() {
    GuestRpc_RegisterCommand(GUESTRPC_GET_CREDS, "getCredsDisable", "oqe.tools.creds.get.request",
                             SendCredentials, nullptr);
    const bool started = StartPolicy();
    if (!started) {
        PolicyQEV_Exit();
    }
    return started;
}

void PolicyQEV_PowerOff(Device*) { PolicyQEV_Exit(); }

}  // namespace

POWERON_ROW(45, "PolicyQEV", PolicyQEV_PowerOn, PolicyQEV_PowerOff);

// ---- Questions -------------------------------------------------------------------------------

bool PolicyQEV_IsDeviceAllowed(const std::string& deviceName) {
    bool allowed = true;
    if (policyContext != nullptr &&
        Policy_GetDeviceAccess(policyContext.get(), deviceName, &allowed) != PolicyError::Success) {
        Log("%s: Cannot read the policy of %s.\n", __func__, deviceName.c_str());
    }
    return allowed;
}

bool PolicyQEV_GetUSBDevAccess(uint32_t id, uint32_t families, uint32_t types) {
    bool allowed = true;
    return policyContext == nullptr ||
           (Policy_GetUSBDevAccess(policyContext.get(), id, families, types, &allowed) ==
                PolicyError::Success &&
            allowed);
}

bool PolicyQEV_IsCopyPasteAllowed() {
    const bool allowed = policyContext == nullptr || Policy_IsCopyPasteAllowed(policyContext.get());
    Log_Level(LOG_LEVEL_VERBOSE, "%s: Copy/paste policy is %s.\n", __func__,
              allowed ? "allowed" : "blocked");
    return allowed;
}

bool PolicyQEV_IsDragDropAllowed() {
    const bool allowed = policyContext == nullptr || Policy_IsDragDropAllowed(policyContext.get());
    Log_Level(LOG_LEVEL_VERBOSE, "%s: Drag/drop policy is %s.\n", __func__,
              allowed ? "allowed" : "blocked");
    return allowed;
}

// ---- The PolicyState module ------------------------------------------------------------------

static void PolicyStateFieldsGet(Device*, PolicyStateFields* fields) {
    *fields = {};
    const std::string configPath = ConfigDB_GetConfigFilePath().value_or("");
    const std::optional<KeySafeUserRing> ring = PolicyQEVFindPolicyKey(configPath);
    const DictionaryPtr owner = Dictionary_Create();
    Dictionary* const dict = owner.get();
    if (!Dictionary_LoadAndUnlock(dict, Policy_GetFilePath(configPath).c_str(), nullptr,
                                  ring ? &*ring : nullptr, nullptr)) {
        return;
    }
    const auto number = [&](const char* name) { return Dictionary_GetInt32(dict, 0, "%s", name); };
    const auto flag = [&](const char* name) { return Dictionary_GetBool(dict, false, "%s", name); };
    fields->VMID = Dictionary_GetString(dict, "", "header.support.mvmtid");
    fields->majorVersion = number("header.support.version");
    fields->minorVersion = number("header.support.minorVersion");
    fields->restrictedVM = flag("header.support.restrictedVM");
    fields->needsGHIOptin = flag("metadata.setup.needsGHIOptIn");
    fields->needsEncryptionPasswordChange = flag("metadata.setup.needsEncryptionPasswordChange");
    fields->policySetMajorVersion = number("policySet.version");
    fields->policySetMinorVersion = number("policySet.minorVersion");
    fields->useServer = flag("policySet.policyServer.useServer");
    fields->serverAddress = Dictionary_GetString(dict, "", "policySet.policyServer.serverAddress");
    fields->forceEncryptionPasswordChangeOnMove =
        flag("policySet.forceEncryptionPasswordChangeOnMove");
}

const ZoradVTable_PolicyState _zoradvtable_PolicyState = {.fieldsGet = PolicyStateFieldsGet};
