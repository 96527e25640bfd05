#include "lib/vmdbvmcfg/guestSettings.h"

#include <algorithm>
#include <array>
#include <deque>

#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicode.h"
#include "lib/vmdb/vmdbPath.h"
#include "lib/vmdb/vmdbSchema.h"

namespace {

using enum VmdbVmCfgType;

// ---- Plain groups ----------------------------------------------------------------------------

constexpr VmdbVmCfgRow kToolScripts[] = {
    {"afterPowerOn", "toolScripts.afterPowerOn", Bool, "1"},
    {"afterResume", "toolScripts.afterResume", Bool, "1"},
    {"beforeSuspend", "toolScripts.beforeSuspend", Bool, "1"},
    {"beforePowerOff", "toolScripts.beforePowerOff", Bool, "1"},
};
constexpr VmdbVmCfgEnumRow kUpgradePolicies[] = {
    {"manual"}, {"upgradeAtPowerCycle"}, {"useGlobal"}};
constexpr VmdbVmCfgRow kToolPolicies[] = {
    {"upgrade", "tools.upgrade.policy", Word, "useGlobal", kUpgradePolicies},
};
constexpr VmdbVmCfgRow kPendingPackage[] = {
    {"pendingPackage", "tools.deployPkg.fileName", Str, ""},
};
constexpr VmdbVmCfgRow kApplianceView[] = {
    {"enabled", "applianceView.enabled", Bool},
    {"port", "applianceView.port", Int, "80"},
    {"showAtPowerOn", "applianceView.showAtPowerOn", Bool},
    {"coverPage/name", "applianceView.coverPage.name", Str, ""},
    {"coverPage/author", "applianceView.coverPage.author", Str, ""},
    {"coverPage/version", "applianceView.coverPage.version", Str, ""},
    {"coverPage/text", "applianceView.coverPage.text", Str, ""},
};
constexpr VmdbVmCfgRow kUnity[] = {
    {"showBorders", "unity.showBorders", Bool, "1"},
    {"showBadges", "unity.showBadges", Bool, "1"},
    {"enableLaunchMenu", "unity.enableLaunchMenu", Bool, "1"},
    {"useCustomColor", "unity.useCustomColor", Bool},
    {"customColor", "unity.customColor", Str, "#c0c0c0"},
    {"wasCapable", "unity.wasCapable", Bool},
};

// ---- Notification area -----------------------------------------------------------------------

constexpr const char* kItems = "notificationArea/item/";
constexpr VmdbVmCfgRow kNotificationArea[] = {
    {"enabled", "notificationArea.enabled", Bool, "1"},
    {"numItems", "notificationArea.numItems", Int},
};
constexpr VmdbVmCfgRow kItem[] = {
    {"id", "%s.id", Str},
    {"visible", "%s.visible", Bool, "1"},
};
std::string ItemKey(size_t number) { return "notificationArea.item" + std::to_string(number); }

// ---- Guest isolation -------------------------------------------------------------------------

// The keys that aren't "isolation.tools.NAME.disable".
constexpr std::pair<const char*, const char*> VmdbVmCfgGuestIsolationKeys[] = {
    {"autologon", "isolation.tools.ghi.autologon.disable"},
    {"biosBBS", "isolation.bios.bbs.disable"},
    {"biosIsGOSDarwin", "isolation.bios.IsGOS.Darwin"},
    {"checkForceBIOSSetup", "isolation.bios.forceBIOSSetup.disable"},
    {"colorDepthSet", "isolation.tools.set_color_depth.disable"},
    {"deviceConnectable", "isolation.device.connectable.disable"},
    {"deviceEdit", "isolation.device.edit.disable"},
    {"firmwareACPIServices", "isolation.firmware.ACPIServices.disable"},
    {"firmwareInit", "isolation.firmware.init.disable"},
    {"getVCPUInfo", "isolation.monitor.getVCPUInfo.disable"},
    {"guestFeatures", "isolation.tools.features.disable"},
    {"launchMenuChange", "isolation.tools.ghi.launchmenu.change"},
    {"monitorControl", "isolation.monitor.control.disable"},
    {"nestingControl", "isolation.nesting.control.disable"},
    {"setHostShellAction", "isolation.ghi.host.shellAction.disable"},
    {"setProtocolHandlerInfo", "isolation.tools.ghi.protocolhandler.info.disable"},
    {"showWirelessConfig", "isolation.tools.wirelessConfig.disable"},
    {"toolsAutoInstall", "isolation.tools.autoInstall.disable"},
    {"toolsSupportStatus", "isolation.tools.supportStatus.disable"},
    {"trayIcon", "isolation.tools.ghi.trayicon.disable"},
    {"unityPushUpdate", "isolation.tools.unity.push.update.disable"},
    {"unityTaskbar", "isolation.tools.unity.taskbar.disable"},
    {"unityWindowContents", "isolation.tools.unity.windowContents.disable"},
    {"vmcfGuestBrokerRegister", "isolation.vmcf.GuestBrokerRegister.disable"},
    {"xpMode", "isolation.bios.xpmode.disable"},
};

std::string IsolationKey(std::string name) {
    constexpr std::string_view kSuffix = "Disable";
    if (name.ends_with(kSuffix)) {
        name.resize(name.size() - kSuffix.size());
    }
    const auto found = std::ranges::find(VmdbVmCfgGuestIsolationKeys, name, [](const auto& row) {
        return std::string_view(row.first);
    });
    return found != std::end(VmdbVmCfgGuestIsolationKeys) ? found->second
                                                          : "isolation.tools." + name + ".disable";
}

// A row for each switch, with the texts that it points to.
struct Switches {
    std::deque<std::string> texts;
    std::vector<VmdbVmCfgRow> rows;
};

// The schema has the switches, and their defaults.
VmdbError ListSwitches(VmdbCtx* context, Switches* switches) {
    const std::string root = Vmdb_GetCurrentPath(context);
    Switches found;
    std::string node;
    VmdbError next = Vmdb_GetFirstChild(context, "guestIsolation", &node);
    for (; next == VMDB_SUCCESS; next = Vmdb_GetNextSibling(context, node, &node)) {
        VmdbSchemaInfo schema;
        VMDB_TRY(VmdbDb_GetSchemaInfo(Vmdb_GetDb(context), root + node, &schema));
        const std::string& name = found.texts.emplace_back(VmdbUtil_GetLastComponent(node));
        const std::string& key = found.texts.emplace_back(IsolationKey(name));
        found.rows.push_back(
            {name.c_str(), key.c_str(), Bool, schema.defaultValue == "1" ? "1" : "0"});
    }
    VMDB_TRY(next);
    *switches = std::move(found);
    return VMDB_SUCCESS;
}

}  // namespace

VmdbError VmdbVmCfgMapToolScripts(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapRows(transfer, "toolScripts/", kToolScripts);
}
VmdbError VmdbVmCfgMapToolPolicies(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapRows(transfer, "toolPolicies/", kToolPolicies);
}
VmdbError VmdbVmCfgMapToolsPendingDeployPkg(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapRows(transfer, "toolsDeployPkg/", kPendingPackage);
}
VmdbError VmdbVmCfgMapApplianceView(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapRows(transfer, "applianceView/", kApplianceView);
}

VmdbError VmdbVmCfgMapUnity(VmdbVmCfgTransfer* transfer) {
    if (!transfer->writes) {
        VMDB_TRY(VmdbVmCfgSetBool(transfer, "unity/showTaskbar", false));
    }
    return VmdbVmCfgMapRows(transfer, "unity/", kUnity);
}

VmdbError VmdbVmCfgMapNotificationArea(VmdbVmCfgTransfer* transfer) {
    VMDB_TRY(VmdbVmCfgMapRows(transfer, "notificationArea/", kNotificationArea));
    if (!transfer->writes) {
        VmdbVmCfgSeenSet seen;
        const uint32_t count = VmdbVmCfgGetCount(transfer, "notificationArea.numItems");
        for (uint32_t number = 0; number < count; number++) {
            const std::string item = VmdbVmCfgElementPath(kItems, number);
            seen.insert(item);
            VMDB_TRY(VmdbVmCfgMapRows(transfer, item, kItem, ItemKey(number)));
        }
        return VmdbVmCfgRemoveOthers(transfer->vmdb, kItems, seen);
    }
    // The configuration numbers the items without gaps.
    std::vector<VmdbVmCfgElement> items;
    VMDB_TRY(VmdbVmCfgListElements(transfer->vmdb, kItems, &items));
    for (size_t number = 0; number < items.size(); number++) {
        VMDB_TRY(VmdbVmCfgMapRows(transfer, items[number].path, kItem, ItemKey(number)));
    }
    return VMDB_SUCCESS;
}

// Clients open these files, so only kinds that can't run are published.
VmdbError VmdbVmCfgReadReadme(VmdbVmCfgTransfer* transfer) {
    constexpr std::array kSuffixes = {".txt", ".doc", ".docx", ".htm", ".html", ".rtf"};
    VmdbVmCfgSeenSet seen;
    const uint32_t count = VmdbVmCfgGetCount(transfer, "readme.numFiles");
    for (uint32_t number = 0; number < count; number++) {
        const std::string key = "readme" + std::to_string(number) + ".fileName";
        const std::optional<std::string> name = transfer->view->GetString(nullptr, key);
        if (!name) {
            Warning("%s: Missing \"%s\".\n", __func__, key.c_str());
            break;
        }
        const auto isEnd = [&](std::string_view suffix) {
            return name->size() >= suffix.size() &&
                   StrUtil_EqualsNoCase(name->substr(name->size() - suffix.size()), suffix);
        };
        if (!Unicode_IsValidUTF8String(*name) || !std::ranges::any_of(kSuffixes, isEnd)) {
            Log("%s: skipping potentially unsafe readme item %s\n", __func__, name->c_str());
            continue;
        }
        const std::string element = VmdbVmCfgElementPath("readme/", number);
        seen.insert(element);
        VMDB_TRY(VmdbVmCfgSetString(transfer, element + "fileName", *name));
    }
    return VmdbVmCfgRemoveOthers(transfer->vmdb, "readme/", seen);
}

VmdbError VmdbVmCfgRWGuestIsolation(VmdbVmCfgTransfer* transfer) {
    // The schema is the same wherever a configuration is, and for as long as the process runs.
    static Switches& switches = *new Switches;
    if (switches.rows.empty()) {
        VMDB_TRY(ListSwitches(transfer->vmdb, &switches));
    }
    return VmdbVmCfgMapRows(transfer, "guestIsolation/", switches.rows);
}
