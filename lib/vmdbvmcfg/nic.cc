#include "lib/vmdbvmcfg/nic.h"

#include <algorithm>
#include <array>

#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/vmdbvmcfg/deviceKind.h"

namespace {

using enum VmdbVmCfgType;

constexpr VmdbVmCfgRow kNic[] = {
    {"wakeOnLanEnabled", "%s.wakeOnPcktRcv", Bool, "1"},
    {"features", "%s.features", Int},
    {"isolation", "%s.isolation", Bool},
    {"noUPT", "%s.noUPT", Bool},
    {"linkStatePropagation/enable", "%s.linkStatePropagation.enable", Bool},
    {"wifi/enabled", "%s.wifi.enabled", Bool},
    {"promptForPromisc", "%s.promptForPromisc", Bool, "1"},
    {"packetLoss/outgoing/millirate", "%s.txfi.droprate", Int},
    {"packetLoss/incoming/millirate", "%s.rxfi.droprate", Int},
    {"packetLoss/outgoing/numPackets", "%s.txfi.dropsize", Int},
    {"packetLoss/incoming/numPackets", "%s.rxfi.dropsize", Int},
    {"bandwidthLimitKbps/outgoing", "%s.txbw.limit", Int, "-1"},
    {"bandwidthLimitKbps/incoming", "%s.rxbw.limit", Int, "-1"},
    {"latency/outgoing", "%s.txlatency.latency", Int, "-1"},
    {"latency/incoming", "%s.rxlatency.latency", Int, "-1"},
    {"pciSlotNumber", "%s.pciSlotNumber", Int, "-1"},
    {"nioc/reservation", "%s.reservation", Int},
    {"nioc/shares", "%s.shares", Str},
    {"nioc/limit", "%s.limit", Int, "-1"},
};

constexpr VmdbVmCfgEnumRow kEmulations[] = {
    {"vlance"}, {"qevnet"}, {"e1000"}, {"e1000e"}, {"vorivi3"}, {"zorud"},
};
constexpr VmdbVmCfgRow kEmulation[] = {
    {"emulation", "%s.virtualDev", Word, "vlance", kEmulations},
};

// ---- Backing ---------------------------------------------------------------------------------
//
// The tree says in "hostif" what the adapter is connected to. The configuration has a connection
// type, and names that take precedence over it: a distributed switch, a network, a host device.

constexpr const char* kSwitch = "dvs";
constexpr const char* kNetwork = "networkName";
constexpr const char* kHostDevice = "monitor_dev";

// Only the backing that a name belongs to keeps it.
struct BackingName {
    const char* path;
    const char* key;
    const char* hostif;
};
constexpr BackingName kNames[] = {
    {"devName", ".devName", kHostDevice},         {"networkName", ".networkName", kNetwork},
    {"switchId", ".dvs.switchId", kSwitch},       {"portId", ".dvs.portId", kSwitch},
    {"portgroupId", ".dvs.portgroupId", kSwitch},
};
enum { kDevName, kNetworkName, kSwitchId, kNameCount = std::size(kNames) };
using Names = std::array<std::string, kNameCount>;

constexpr VmdbVmCfgRow kCustom[] = {
    {"hostif/custom/vmnet", "%s.vnet", Str},
    {"bsdName", "%s.bsdName", Str},
    {"displayName", "%s.displayName", Str},
};
constexpr VmdbVmCfgRow kPvn[] = {{"hostif/pvn/pvnID", "%s.pvnID", Str}};

struct Connection {
    const char* type;         // "connectionType" of the configuration
    const char* hostif;       // the same in the tree
    const char* backingName;  // null: the value of the first row
    std::span<const VmdbVmCfgRow> rows = {};
};
constexpr Connection kConnections[] = {
    {"bridged", "bridged", "/dev/vmnet0"}, {"hostonly", "hostOnly", "/dev/vmnet1"},
    {"nat", "nat", "/dev/vmnet8"},         {"custom", "custom", nullptr, kCustom},
    {"pvn", "pvn", nullptr, kPvn},
};

// Bridged for all that isn't listed.
const Connection& FindConnection(const char* Connection::*column, const std::string& text) {
    const auto found = std::ranges::find_if(kConnections, [&](const Connection& row) {
        return StrUtil_EqualsNoCase(text, row.*column);
    });
    return found == std::end(kConnections) ? kConnections[0] : *found;
}

// Other host devices can't be adapters.
void DropWrongDevice(std::string* name) {
    const auto begins = [&](const char* prefix) { return name->starts_with(prefix); };
    if (!std::ranges::any_of(std::array{"vmnic", "vmnet", "bond"}, begins)) {
        name->clear();
    }
}

VmdbError ReadBacking(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    const std::string type =
        transfer->view->GetString("bridged", device.key + ".connectionType").value_or("bridged");
    VMDB_TRY(VmdbVmCfgSetString(transfer, device.classNode + "connectionType", type));
    Names names;
    for (int i = 0; i < kNameCount; i++) {
        names[i] = transfer->view->GetString(nullptr, device.key + kNames[i].key).value_or("");
        if (i == kDevName) {
            DropWrongDevice(&names[i]);
        }
        VMDB_TRY(VmdbVmCfgSetString(transfer, device.classNode + kNames[i].path, names[i]));
    }
    VMDB_TRY(VmdbVmCfgSetInt(transfer, device.classNode + "cnxId",
                             transfer->view->GetInt32(0, device.key + ".dvs.connectionId")));

    const bool isHostDevice = !names[kDevName].empty() && StrUtil_EqualsNoCase(type, kHostDevice);
    const char* const named = !names[kSwitchId].empty()      ? kSwitch
                              : !names[kNetworkName].empty() ? kNetwork
                              : isHostDevice                 ? kHostDevice
                                                             : nullptr;
    if (named != nullptr) {
        VMDB_TRY(VmdbVmCfgSetString(transfer, device.classNode + "hostif", named));
        return VmdbVmCfgSetString(transfer, device.classNode + "backingName", "");
    }
    const Connection& connection = FindConnection(&Connection::type, type);
    VMDB_TRY(VmdbVmCfgSetString(transfer, device.classNode + "hostif", connection.hostif));
    VMDB_TRY(VmdbVmCfgMapRows(transfer, device.classNode, connection.rows, device.key));
    std::string backingName;
    if (connection.backingName != nullptr) {
        backingName = connection.backingName;
    } else {
        VMDB_TRY(
            Vmdb_Get(transfer->vmdb, device.classNode + connection.rows[0].path, &backingName));
    }
    return VmdbVmCfgSetString(transfer, device.classNode + "backingName", backingName);
}

// Replaces a backing whose name is missing.
void CorrectBacking(const VmdbVmCfgDevice& device, const Names& names, std::string* hostif) {
    const bool isMissing = (*hostif == kSwitch && names[kSwitchId].empty()) ||
                           (*hostif == kNetwork && names[kNetworkName].empty()) ||
                           (*hostif == kHostDevice && names[kDevName].empty());
    if (!isMissing) {
        return;
    }
    Warning(
        "WriteNIC: NIC backing for ethernet%d incorrectly reconfigured: requested type=%s, "
        "dvs=%s, name=%s, dev=%s\n",
        device.number, hostif->c_str(), names[kSwitchId].c_str(), names[kNetworkName].c_str(),
        names[kDevName].c_str());
    *hostif = !names[kSwitchId].empty()      ? kSwitch
              : !names[kNetworkName].empty() ? kNetwork
              : !names[kDevName].empty()     ? kHostDevice
                                             : "bridged";
    Warning("WriteNIC: Selected type=%s instead.\n", hostif->c_str());
}

VmdbError WriteBacking(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    Names names;
    for (int i = 0; i < kNameCount; i++) {
        VMDB_TRY(Vmdb_Get(transfer->vmdb, device.classNode + kNames[i].path, &names[i]));
    }
    DropWrongDevice(&names[kDevName]);
    int32_t switchConnection;
    std::string hostif;
    VMDB_TRY(Vmdb_GetInt(transfer->vmdb, device.classNode + "cnxId", &switchConnection));
    VMDB_TRY(Vmdb_Get(transfer->vmdb, device.classNode + "hostif", &hostif));
    CorrectBacking(device, names, &hostif);

    const Connection& connection = FindConnection(&Connection::hostif, hostif);
    VMDB_TRY(VmdbVmCfgMapRows(transfer, device.classNode, connection.rows, device.key));
    VmdbVmCfgWriteStringValue(transfer, device.key + ".connectionType", "bridged",
                              hostif == kHostDevice ? kHostDevice : connection.type);
    for (int i = 0; i < kNameCount; i++) {
        VmdbVmCfgWriteStringValue(transfer, device.key + kNames[i].key, nullptr,
                                  hostif == kNames[i].hostif ? names[i] : "");
    }
    VmdbVmCfgWriteIntValue(transfer, device.key + ".dvs.connectionId", 0,
                           hostif == kSwitch ? switchConnection : 0);
    return VMDB_SUCCESS;
}

// ---- Address ---------------------------------------------------------------------------------

constexpr VmdbVmCfgEnumRow kAddressTypes[] = {
    {"static"},
    {"generated"},
    {"jyp"},
    {nullptr, "none"},
};
constexpr VmdbVmCfgRow kAddressType[] = {
    {"addressType", "%s.addressType", Word, nullptr, kAddressTypes},
};

VmdbError MapAddress(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    std::string type;
    std::string address;
    VMDB_TRY(VmdbVmCfgMapRows(transfer, device.classNode, kAddressType, device.key));
    VMDB_TRY(Vmdb_Get(transfer->vmdb, device.classNode + "addressType", &type));
    const bool isStatic = type == "static";
    const std::string key = device.key + (isStatic ? ".address" : ".generatedAddress");
    if (type == "none") {
        // The power-on works the type out from the addresses that there are: a write leaves them.
        return transfer->writes ? VMDB_SUCCESS
                                : VmdbVmCfgSetString(transfer, device.classNode + "address", "");
    }
    if (!transfer->writes) {
        return VmdbVmCfgSetString(transfer, device.classNode + "address",
                                  transfer->view->GetString(nullptr, key));
    }
    VMDB_TRY(Vmdb_Get(transfer->vmdb, device.classNode + "address", &address));
    VmdbVmCfgWriteStringValue(transfer, key, nullptr, address);
    VmdbVmCfgUnset(transfer, device.key + (isStatic ? ".generatedAddress" : ".address"));
    return VMDB_SUCCESS;
}

VmdbError MapMore(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    // A client need not choose the emulation.
    if (!transfer->writes ||
        Vmdb_TestEqual(transfer->vmdb, device.classNode + "emulation", "") == VMDB_FALSE) {
        VMDB_TRY(VmdbVmCfgMapRows(transfer, device.classNode, kEmulation, device.key));
    }
    VMDB_TRY(transfer->writes ? WriteBacking(transfer, device) : ReadBacking(transfer, device));
    return MapAddress(transfer, device);
}

}  // namespace

VmdbError VmdbVmCfgMapNic(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "nic",
                                          .key = "ethernet",
                                          .name = "Ethernet",
                                          .order = 50001,
                                          .count = 10,
                                          .firstName = 1,
                                          .media = VmdbVmCfgMedia::Removable,
                                          .rows = kNic,
                                          .mapMore = MapMore});
}
