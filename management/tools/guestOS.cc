// The module "GuestOS".
#include "management/tools/guestOS.h"

#include <algorithm>
#include <filesystem>
#include <iterator>

#include "lib/config/configDB.h"
#include "lib/hwversion/guestOS.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/calls/tools.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hostConfig.h"
#include "qev/main/device/device.h"
#include "zorad/modules/GuestOS.h"

namespace {

constexpr char kGeneralPage[] = "@&!*@*@(button.label.generalPage)General";
constexpr char kOptionsTab[] = "@&!*@*@(button.label.options)Options";

std::string DefaultDisplayName() {
    return std::filesystem::path(ConfigDB_GetConfigFilePath().value_or("")).stem();
}

void FieldsGet(Device*, GuestOSFields* fields) {
    *fields = {
        .annotation = ConfigDB_GetString(nullptr, "annotation"),
        .guestOS = ConfigDB_GetString(nullptr, "guestOS"),
        .guestOSAltName = ConfigDB_GetString(nullptr, "guestOSAltName"),
        .displayName = ConfigDB_GetString(nullptr, "displayName").value_or(DefaultDisplayName()),
        .isWindows = GuestOS_IsWindows(GuestOS_GetId())};
}

void WriteAndPublish() {
    ConfigDB_WriteConfig();
    GuestOS_Publish();
}

// Old configurations only have a hint. False when the user doesn't stand by it.
bool AdoptHint(const std::string& hint) {
    const MsgHintAnswer answer = Msg_Hint(
        MsgHintType::OkCancel,
        "@&!*@*@(msg.guestos.backward)In the version of %s software that created the "
        "configuration, the guest operating system setting was advisory only. In this version, the "
        "setting is required for performance and correct configuration.\nThe configuration defines "
        "the variable `hint.guestOS' as `%s'. Make sure that this value reflects the guest "
        "operating system you are running.\nSelect %s to upgrade the configuration file. You will "
        "need to save the file later.\nSelect %s to continue without upgrading.\n",
        "Zorvan", hint.c_str(), Msg_LocalizeButtonLabel(Msg_OKCancelButtons[0]).c_str(),
        Msg_LocalizeButtonLabel(Msg_OKCancelButtons[1]).c_str());
    if (answer == MsgHintAnswer::Cancel) {
        return false;
    }
    ConfigDB_SetString(hint.c_str(), "guestOS");
    ConfigDB_SetString("(obsolete---use guestOS instead)", "hint.guestOS");
    ConfigDB_WriteConfig();
    return true;
}

void AppendCloseNames(const std::string& name) {
    std::vector<std::string_view> names;
    std::ranges::transform(guestOSList, std::back_inserter(names), &GuestOSName::name);
    std::string closest;
    for (const std::string_view found : StrUtil_FindClosest(name, names)) {
        closest += (closest.empty() ? "\"" : ", \"") + std::string(found) + "\"";
    }
    if (!closest.empty()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.guestos.closeNames)Names that are close to it: %s. Systems without a name "
            "of "
            "their own go by \"other\" and \"other-64\".\n",
            closest.c_str());
    }
}

bool CheckName() {
    const std::string page = Msg_LocalizeButtonLabel(kGeneralPage);
    const std::string tab = Msg_LocalizeButtonLabel(kOptionsTab);
    const std::optional<std::string> name = GuestOS_GetConfiguredName();
    if (!name || (!ConfigDB_GetString(nullptr, "guestOS") && !AdoptHint(*name))) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.guestos.noname)The configuration file does not specify a "
                          "guest operating system.\nSelect a guest operating system from the %s "
                          "page on the %s tab of Virtual Machine Settings.\nOr name it in that "
                          "file, such as guestOS = \"debian10-64\".\n",
                          page.c_str(), tab.c_str());
        return false;
    }
    if (GuestOS_GetId() == GUEST_OS_UNKNOWN) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.guestos.badname)Guest operating system '%s' is not supported.\nSelect a "
            "guest operating system from the %s page on the %s tab of Virtual Machine "
            "Settings.\nOr "
            "name it in the configuration file, such as guestOS = \"debian10-64\".\n",
            name->c_str(), page.c_str(), tab.c_str());
        AppendCloseNames(*name);
        Msg_Post(MsgSeverity::Error, "msg.guestos.badname");
        return false;
    }
    return true;
}

void PrepareFirstUse() {
    constexpr char kTools[] = "Zorvan Tools";
    const GuestOSId id = GuestOS_GetId();
    if (GuestOS_IsWindows(id) && ConfigDB_GetBool(false, "guestos.remindBootcamp")) {
        Msg_AppendAndPost(
            MsgSeverity::Info,
            "@&!*@*@(msg.guestos.bootcamp)This is the first time you are using your Boot Camp "
            "partition with %s. Install %s before you activate Windows again: once Windows has "
            "started, open the %s menu and choose %s",
            ProductState_GetName(), kTools,
            Msg_LocalizeButtonLabel("@&!*@*@(button.vmMenu.apple)Virtual Machine").c_str(),
            Msg_FormatLocalized("@&!*@*@(button.tools.install)Install %s…", kTools).c_str());
        ConfigDB_SetBool(false, "guestos.remindBootcamp");
        ConfigDB_WriteConfig();
    } else if (GuestOS_IsDarwin(id) && ConfigDB_NotSet("firmware")) {
        Warning(
            "Booting darwin guests from the virtual BIOS is deprecated. Using the virtual EFI "
            "instead.\n");
        ConfigDB_SetString("efi", "firmware");
        ConfigDB_WriteConfig();
    }
}

bool GuestOS_PowerOn() {
    auto* const device = new Device("GuestOS", &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = GuestOS_GetZoradClass();
    Device_Register(device);
    const bool known = CheckName();
    if (known) {
        QEVVmdbGuest_SetToolsImagePath(GuestOS_GetToolsImageName());
        PrepareFirstUse();
    }
    GuestOS_Publish();
    return known;
}
POWERON_ROW(6, "GuestOS", GuestOS_PowerOn, nullptr);

}  // namespace

const ZoradVTable_GuestOS _zoradvtable_GuestOS = {
    .fieldsGet = FieldsGet,
    .SetAnnotation = {.sync =
                          [](Device*, const std::optional<std::string>& annotation) {
                              GuestOS_SetAnnotation(annotation.value_or(""));
                              return true;
                          }},
    .SetDisplayName = {.sync =
                           [](Device*, const std::optional<std::string>& name) {
                               GuestOS_SetDisplayName(name.value_or(DefaultDisplayName()));
                               return true;
                           }},
};

void GuestOS_SetDisplayName(const std::string& name) {
    if (name == DefaultDisplayName()) {
        ConfigDB_Unset("displayName");
    } else {
        ConfigDB_SetString(name.c_str(), "displayName");
    }
    WriteAndPublish();
}

void GuestOS_SetAnnotation(const std::string& annotation) {
    ConfigDB_SetString(annotation.c_str(), "annotation");
    WriteAndPublish();
}

std::optional<std::string> GuestOS_GetToolsImageName() {
    const std::optional<std::string> libDir = HostConfig_GetPathName("/usr/lib/zorvan", "libdir");
    if (!libDir) {
        Log("GuestOS: %s: Failed to get default libDir.\n", __func__);
        return {};
    }
    const std::optional<std::string> name = GuestOS_GetConfiguredName();
    if (!name) {
        Log("GuestOS: %s: Failed to find guestOS value.\n", __func__);
        return {};
    }
    std::optional<std::string> path =
        ToolsISO_SelectImage(*libDir, *name, ConfigDB_GetString(nullptr, "tools.hint.imageName"),
                             ConfigDB_GetBool(false, "tools.signature.validate"));
    if (!path) {
        Log("GuestOS: %s: Failed to get Tools ISO image path.\n", __func__);
    }
    return path;
}
