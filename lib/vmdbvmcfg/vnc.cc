#include "lib/vmdbvmcfg/vnc.h"

#include "lib/crypto/des.h"
#include "lib/dict/dictionary.h"
#include "lib/misc/encoding/base64.h"

namespace {

using enum VmdbVmCfgType;

constexpr const char* kPasswordKey = "RemoteDisplay.vnc.password";
constexpr const char* kScheduleKey = "RemoteDisplay.vnc.key";

constexpr VmdbVmCfgRow kVNC[] = {
    {"enabled", "RemoteDisplay.vnc.enabled", Bool},
    {"port", "RemoteDisplay.vnc.port", Int, "5900"},
    {"ip", "RemoteDisplay.vnc.ip", Str},
};
constexpr VmdbVmCfgRow kKey[] = {{"key", kScheduleKey, Str}};

// A password in the configuration decides the key, which is stored beside it.
void DeriveKey(VmdbVmCfgTransfer* transfer) {
    std::optional<std::string> password = transfer->view->GetString(nullptr, kPasswordKey);
    if (!password) {
        return;
    }
    std::string text = VNC_DeriveKey(&*password);
    VmdbVmCfgWriteStringValue(transfer, kScheduleKey, nullptr, text);
    Dictionary_Wipe(&text);
}

}  // namespace

std::string VNC_DeriveKey(std::string* password) {
    const SecretBytes schedule = Des_CopyKeySchedule(Des_SetKey(*password, DesMode::Encrypt));
    Dictionary_Wipe(password);
    return Base64_EasyEncode(schedule.data(), schedule.size());
}

VmdbError VmdbVmCfgMapVNC(VmdbVmCfgTransfer* transfer) {
    VMDB_TRY(VmdbVmCfgMapRows(transfer, "vnc/", kVNC));
    if (!transfer->writes) {
        DeriveKey(transfer);
        // The node takes nothing but base64.
        const std::string key = transfer->view->GetString(nullptr, kScheduleKey).value_or("");
        return VmdbVmCfgSetString(transfer, "vnc/key", Base64_IsValid(key) ? key : "");
    }
    const std::optional<std::string> before = transfer->view->GetString(nullptr, kScheduleKey);
    VMDB_TRY(VmdbVmCfgMapRows(transfer, "vnc/", kKey));
    // The old password would win over the key that a client has set.
    if (transfer->view->GetString(nullptr, kScheduleKey) != before) {
        VmdbVmCfgUnset(transfer, kPasswordKey);
    }
    return VMDB_SUCCESS;
}
