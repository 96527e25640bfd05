// What management clients see of the network adapters, and may change: the device "EthernetClass".
//
// In this order: settings, connection status, delayed connects, operations.
#include "devices/net/zoradEthernet.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "devices/net/mac.h"
#include "devices/net/macAddress.h"
#include "devices/net/macInjection.h"
#include "devices/net/vnetDevice.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"
#include "lib/zorad/zoradResult.h"
#include "qev/calls/ethernet.h"
#include "qev/calls/zorad.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/deviceConnect.h"
#include "qev/main/pollQEV.h"
#include "qev/zorad/hotPlugManager.h"
#include "zorad/modules/Ethernet.h"

namespace {

using Fields = EthernetFields;
using Info = EthernetFields::EthernetInfo;
using Text = std::optional<std::string>;

std::string LabelOf(unsigned adapter) { return "ethernet" + std::to_string(adapter); }

// ---- Settings ----------------------------------------------------------------------------------

// The setting behind a published field, and its default, which is never written.
template <typename Value>
struct Setting {
    Value Info::*field;
    const char* key;
    Value byDefault;
};

constexpr Setting<int32_t> kNumbers[] = {
    {&Info::limit, "limit", -1},
    {&Info::features, "features", 0},
    {&Info::rxbwLimit, "rxbw.limit", -1},
    {&Info::txbwLimit, "txbw.limit", -1},
    {&Info::reservation, "reservation", 0},
    {&Info::rxfiDroprate, "rxfi.droprate", 0},
    {&Info::rxfiDropsize, "rxfi.dropsize", 0},
    {&Info::txfiDroprate, "txfi.droprate", 0},
    {&Info::txfiDropsize, "txfi.dropsize", 0},
    {&Info::rxlatency, "rxlatency.latency", -1},
    {&Info::txlatency, "txlatency.latency", -1},
    {&Info::pciSlotNumber, "pciSlotNumber", -1},
    {&Info::dvsConnectionId, "dvs.connectionId", 0},
};

constexpr Setting<bool> kFlags[] = {
    {&Info::noUPT, "noUPT", false},
    {&Info::noPromisc, "noPromisc", false},
    {&Info::isolation, "isolation", false},
    {&Info::wifiEnabled, "wifiEnabled", false},
    {&Info::wakeOnPcktRcv, "wakeOnPcktRcv", true},
    {&Info::startConnected, "startConnected", true},
    {&Info::noForgedSrcAddr, "noForgedSrcAddr", false},
    {&Info::allowGuestControl, "allowGuestConnectionControl", true},
    {&Info::downWhenAddrMismatch, "downWhenAddrMismatch", false},
    {&Info::uptCompatibilityEnabled, "uptCompatibility", false},
    {&Info::linkStatePropagationEnable, "linkStatePropagation.enable", false},
};

struct TextSetting {
    Text Info::*field;
    const char* key;
};
constexpr TextSetting kTexts[] = {
    {&Info::vnet, "vnet"},
    {&Info::pvnID, "pvnID"},
    {&Info::shares, "shares"},
    {&Info::address, "address"},
    {&Info::bsdName, "bsdName"},
    {&Info::devName, "devName"},
    {&Info::dvsPortId, "dvs.portId"},
    {&Info::externalId, "externalId"},
    {&Info::displayName, "displayName"},
    {&Info::dvsSwitchId, "dvs.switchId"},
    {&Info::networkName, "networkName"},
    {&Info::dvsPortgroupId, "dvs.portgroupId"},
    {&Info::generatedAddress, "generatedAddress"},
    {&Info::opaqueNetworkId, "opaqueNetwork.id"},
    {&Info::opaqueNetworkType, "opaqueNetwork.type"},
};

template <typename Value>
struct EnumSetting {
    Value Info::*field;
    const char* key;
    const CfgEnumEntry* words;
};

constexpr CfgEnumEntry kVirtualDevs[] = {{"vlance", Fields::ETHERNET_EMULATION_VLANCE},
                                         {"qevnet", Fields::ETHERNET_EMULATION_QEVNET},
                                         {"vorivi3", Fields::ETHERNET_EMULATION_VORIVI3},
                                         {"e1000", Fields::ETHERNET_EMULATION_E1000},
                                         {"e1000e", Fields::ETHERNET_EMULATION_E1000E},
                                         {"zorud", Fields::ETHERNET_EMULATION_ZORUD},
                                         {nullptr, -1}};
constexpr CfgEnumEntry kAddressTypes[] = {{nullptr, Fields::ETHERNET_ADDRTYPE_NONE},
                                          {"static", Fields::ETHERNET_ADDRTYPE_STATIC},
                                          {"generated", Fields::ETHERNET_ADDRTYPE_GENERATED},
                                          {"jyp", Fields::ETHERNET_ADDRTYPE_JYP},
                                          {nullptr, -1}};
constexpr CfgEnumEntry kConnectionTypes[] = {{"bridged", Fields::ETHERNET_CNXTYPE_BRIDGED},
                                             {"monitor_dev", Fields::ETHERNET_CNXTYPE_MONITORDEV},
                                             {"hostonly", Fields::ETHERNET_CNXTYPE_HOSTONLY},
                                             {"nat", Fields::ETHERNET_CNXTYPE_NAT},
                                             {"custom", Fields::ETHERNET_CNXTYPE_CUSTOM},
                                             {"pvn", Fields::ETHERNET_CNXTYPE_PVN},
                                             {nullptr, -1}};
constexpr CfgEnumEntry kMigrateConnects[] = {{nullptr, Fields::ETHERNET_MIGRATE_CHECKPOINT},
                                             {"connect", Fields::ETHERNET_MIGRATE_CONNECT},
                                             {"disconnect", Fields::ETHERNET_MIGRATE_DISCONNECT},
                                             {nullptr, -1}};

constexpr EnumSetting kVirtualDev = {&Info::virtualDev, "virtualDev", kVirtualDevs};
constexpr EnumSetting kAddressType = {&Info::addressType, "addressType", kAddressTypes};
constexpr EnumSetting kConnectionType = {&Info::connectionType, "connectionType", kConnectionTypes};
constexpr EnumSetting kMigrateConnect = {&Info::migrateConnect, "migrateConnect", kMigrateConnects};

// The settings of one adapter: the machine's, or those that wait for its hot add.
class Settings {
  public:
    Settings(CfgView* config, unsigned adapter) : config_(config), label_(LabelOf(adapter)) {}

    Info Read() const {
        Info info;
        info.label = label_;
        for (const auto& number : kNumbers) {
            info.*number.field = config_->GetInt32(number.byDefault, Key(number.key));
        }
        for (const auto& flag : kFlags) {
            info.*flag.field = config_->GetBool(flag.byDefault, Key(flag.key));
        }
        for (const auto& text : kTexts) {
            info.*text.field = config_->GetString(nullptr, Key(text.key));
        }
        Read(kVirtualDev, &info);
        Read(kAddressType, &info);
        Read(kConnectionType, &info);
        Read(kMigrateConnect, &info);
        return info;
    }

    void Set(int32_t Info::*field, int32_t value) const {
        const auto& row = *std::ranges::find(kNumbers, field, &Setting<int32_t>::field);
        CfgView_SetIntIfNotDefault(config_, label_.c_str(), row.key, row.byDefault, value);
    }
    void Set(bool Info::*field, bool value) const {
        const auto& row = *std::ranges::find(kFlags, field, &Setting<bool>::field);
        CfgView_SetBoolIfNotDefault(config_, label_.c_str(), row.key, row.byDefault, value);
    }
    void Set(Text Info::*field, const Text& value) const {
        const auto& row = *std::ranges::find(kTexts, field, &TextSetting::field);
        CfgView_SetStringIfNotDefault(config_, label_.c_str(), row.key, nullptr,
                                      value ? value->c_str() : nullptr);
    }
    template <typename Value>
    void Set(const EnumSetting<Value>* setting, Value value) const {
        CfgView_SetEnum(config_, label_.c_str(), setting->key, setting->words, value);
    }

  private:
    std::string Key(const char* key) const { return label_ + "." + key; }
    template <typename Value>
    void Read(const EnumSetting<Value>& setting, Info* info) const {
        info->*setting.field =
            static_cast<Value>(CfgView_GetEnum(config_, Key(setting.key), setting.words));
    }

    CfgView* const config_;
    const std::string label_;
};

// ---- Connection status -------------------------------------------------------------------------

// An adapter that the machine's configuration calls present.
struct Adapter {
    Fields::ConnectionState status = Fields::ETHERNET_IS_NOT_CONNECTED;
    ZoradRequest request;  // of a client that waits for the status below, or none
    Fields::ConnectionState wantedStatus = {};
};

// Guarded by the device's lock, which ranks above the adapters' locks: adapters report with theirs
// held, and are connected without this one.
struct EthernetClass : Device {
    EthernetClass(const DeviceOps* deviceOps) : Device("EthernetClass", deviceOps) {}
    Adapter adapters[kMACAdapters];
};
EthernetClass* ethernetClass;  // null while the machine is off; set by the main thread

bool IsPresent(unsigned adapter) {
    return ConfigDB_GetBool(false, "%s.present", LabelOf(adapter).c_str());
}

bool IsPending(Fields::ConnectionState status) {
    return status == Fields::ETHERNET_CONNECTION_UNKNOWN ||
           status == Fields::ETHERNET_IS_CONNECTED_PENDING ||
           status == Fields::ETHERNET_IS_NOT_CONNECTED_PENDING;
}

void AppendPending(MsgList* messages, const std::string& label) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.ethernet.pendingConnOp)Failed to complete the requested operation "
                   "while '%s' had an operation pending.",
                   label.c_str());
}

void AppendConnectFailure(MsgList* messages, const std::string& label, bool connect) {
    if (connect) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.device.badconnect)Failed to connect virtual device '%s'.\n",
                       label.c_str());
    } else {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.device.baddisconnect)Failed to disconnect virtual device '%s'.\n",
            label.c_str());
    }
}

Fields::ConnectionState StatusAfter(bool connect, DeviceConnectResult result, bool pending) {
    switch (result) {
        case DEVICE_CONNECT_DONE:
            if (pending) {
                return connect ? Fields::ETHERNET_IS_CONNECTED_PENDING
                               : Fields::ETHERNET_IS_NOT_CONNECTED_PENDING;
            }
            return connect ? Fields::ETHERNET_IS_CONNECTED : Fields::ETHERNET_IS_NOT_CONNECTED;
        case DEVICE_CONNECT_NOT_CONNECTABLE:
            return connect ? Fields::ETHERNET_IS_NOT_CONNECTED_RECOVERABLE
                           : Fields::ETHERNET_CONNECTION_UNKNOWN;
        case DEVICE_CONNECT_BLOCKED:
            return connect ? Fields::ETHERNET_IS_NOT_CONNECTED_UNRECOVERABLE
                           : Fields::ETHERNET_CONNECTION_UNKNOWN;
        default:
            return Fields::ETHERNET_CONNECTION_UNKNOWN;
    }
}

void GetFields(Device*, Fields* fields) {
    constexpr int64_t kNoPassthrough = 1;
    fields->perDevice.clear();
    for (unsigned i = 0; i < kMACAdapters; i++) {
        if (IsPresent(i)) {
            Info& info = fields->perDevice.emplace_back(Settings(ConfigDB_GetCfgView(), i).Read());
            info.connectionStatus = ethernetClass->adapters[i].status;
            info.passthruStatus = kNoPassthrough;
        }
    }
}

// ---- Delayed connects --------------------------------------------------------------------------

// Bit n stands for ethernetN. All belong to the main thread.
uint32_t reconnectEthVector = 0;  // those that a timer connects
// Since the last batch: those whose network has changed, and those that a client has disconnected.
uint32_t networkChanged = 0;
uint32_t disconnectedByClient = 0;

void EthernetDelayedConnect(void* data) {
    const auto adapter = static_cast<unsigned>(reinterpret_cast<uintptr_t>(data));
    const std::string label = LabelOf(adapter);
    reconnectEthVector &= ~(uint32_t{1} << adapter);
    Device* const device = Device_Lookup(label);
    if (device == nullptr) {
        Log("%s: Did not find network adapter %s.\n", __func__, label.c_str());
    } else if (Device_Connect(device, true) == DEVICE_CONNECT_DONE) {
        Log("%s: Delayed connect of network adapter %s succeeded.\n", __func__, label.c_str());
    } else {
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.ethernet.connectionType.connectFail)Delayed connect of "
                          "network adapter %s has failed. Please connect it manually by editing "
                          "virtual machine settings.\n",
                          label.c_str());
    }
}

void* TimerData(unsigned adapter) { return reinterpret_cast<void*>(uintptr_t{adapter}); }

void ClearReconnectState(unsigned adapter, bool disconnected) {
    const uint32_t bit = uint32_t{1} << adapter;
    Zorad_EthernetCancelReconnect(adapter);
    disconnectedByClient = disconnected ? disconnectedByClient | bit : disconnectedByClient & ~bit;
    networkChanged &= ~bit;
}

void PowerOff(Device* device) {
    for (unsigned i = 0; i < kMACAdapters; i++) {
        ClearReconnectState(i, false);
    }
    Device_DefaultPowerOffNoFree(device);
    delete std::exchange(ethernetClass, nullptr);
}

// ---- Operations --------------------------------------------------------------------------------

// Empty, with a message, when no adapter can have that label.
std::optional<unsigned> ParseLabel(const Text& label, MsgList* messages) {
    for (unsigned i = 0; i < kMACAdapters; i++) {
        if (label == LabelOf(i)) {
            return i;
        }
    }
    Zorad_ErrInvalidDeviceLabel(messages, label);
    return {};
}

// In which states of its connection an adapter keeps the setting.
enum class Refuse { Never, Connected, Pending, ConnectedOrPending };

bool MayChange(Refuse refuse, unsigned adapter, MsgList* messages) {
    const Fields::ConnectionState status = ethernetClass->adapters[adapter].status;
    if ((refuse == Refuse::Connected || refuse == Refuse::ConnectedOrPending) &&
        status == Fields::ETHERNET_IS_CONNECTED) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.ethernet.deviceConnected)Ethernet adapter '%s' is connected.",
                       LabelOf(adapter).c_str());
        return false;
    }
    if ((refuse == Refuse::Pending || refuse == Refuse::ConnectedOrPending) && IsPending(status)) {
        AppendPending(messages, LabelOf(adapter));
        return false;
    }
    return true;
}

struct Change {
    Refuse refuse = Refuse::ConnectedOrPending;
    CfgView* (*place)(const std::string& name, bool exists,
                      MsgList* messages) = Zorad_GetDeviceParamDict;
};

// Changes an adapter, or one that a hot-plug batch is to add. `check` appends a message for each
// value that it refuses.
bool Operate(const Text& label, const Change& change,
             const std::function<void(const Settings&)>& write,
             const std::function<void(MsgList*)>& check = {}) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        const std::optional<unsigned> adapter = ParseLabel(label, messages);
        if (!adapter) {
            return false;
        }
        const bool exists = IsPresent(*adapter);
        if (exists && !MayChange(change.refuse, *adapter, messages)) {
            return false;
        }
        CfgView* const config = change.place(*label, exists, messages);
        if (check) {
            check(messages);
        }
        if (config == nullptr || MsgList_HasMsg(*messages)) {
            return false;
        }
        write(Settings(config, *adapter));
        if (exists) {
            ConfigDB_WriteConfig();
            Ethernet_Publish();
        }
        return true;
    });
}

// The handler of an operation that sets one field.
template <auto field, Refuse refuse = Refuse::ConnectedOrPending, typename Value>
bool SetField(Device*, const Text& label, Value value) {
    return Operate(label, {refuse}, [&](const Settings& settings) { settings.Set(field, value); });
}

// Notes whether a write moves the adapter to another network: its guest must then see the link go
// down for a while.
void SetNetwork(const Text& label, const Settings& settings,
                const std::function<bool(const Info& old)>& differs) {
    MsgList ignored;
    const std::optional<unsigned> adapter = ParseLabel(label, &ignored);
    if (IsPresent(*adapter) && differs(settings.Read())) {
        networkChanged |= uint32_t{1} << *adapter;
        MAC_ForgetNetwork(static_cast<int>(*adapter));
    }
}

bool SetConnectionType(Device*, const Text& label, Fields::ConnectionType type) {
    return Operate(label, {}, [&](const Settings& settings) {
        SetNetwork(label, settings, [&](const Info& old) { return old.connectionType != type; });
        settings.Set(&kConnectionType, type);
    });
}

// Empty texts count as none.
template <typename Differ>
bool NamesDiffer(const Text& old, const Text& name, Differ differ) {
    const bool hadNone = old.value_or("").empty();
    const bool hasNone = name.value_or("").empty();
    return hadNone != hasNone || (!hadNone && differ(*old, *name));
}

bool SetPvnTypeBacking(Device*, const Text& label, const Text& pvnID) {
    return Operate(label, {}, [&](const Settings& settings) {
        SetNetwork(label, settings, [&](const Info& old) {
            return NamesDiffer(old.pvnID, pvnID, [](const std::string& a, const std::string& b) {
                return strcasecmp(a.c_str(), b.c_str()) != 0;
            });
        });
        settings.Set(&Info::pvnID, pvnID);
    });
}

bool SetCustomTypeBacking(Device*, const Text& label, const Text& vnet, const Text& bsdName,
                          const Text& displayName) {
    return Operate(label, {}, [&](const Settings& settings) {
        SetNetwork(label, settings, [&](const Info& old) {
            return NamesDiffer(old.vnet, vnet, [](const std::string& a, const std::string& b) {
                return MACVNet_GetVNetNumber(a) != MACVNet_GetVNetNumber(b);
            });
        });
        settings.Set(&Info::vnet, vnet);
        settings.Set(&Info::bsdName, bsdName);
        settings.Set(&Info::displayName, displayName);
    });
}

bool SetDvsTypeBacking(Device*, const Text& label, const Text& switchId, const Text& portId,
                       const Text& portgroupId, int32_t connectionId) {
    return Operate(label, {}, [&](const Settings& settings) {
        settings.Set(&Info::dvsSwitchId, switchId);
        settings.Set(&Info::dvsPortId, portId);
        settings.Set(&Info::dvsPortgroupId, portgroupId);
        settings.Set(&Info::dvsConnectionId, connectionId);
    });
}

bool SetOpaqueNetworkTypeBacking(Device*, const Text& label, const Text& id, const Text& type) {
    return Operate(label, {Refuse::Connected}, [&](const Settings& settings) {
        settings.Set(&Info::opaqueNetworkId, id);
        settings.Set(&Info::opaqueNetworkType, type);
    });
}

bool SetNiocTypeBacking(Device*, const Text&, int32_t, const Text&, int32_t) {
    return Zorad_RunWithMessages([](MsgList* messages) {
        Zorad_ErrNotOnThisPlatform(messages);
        return false;
    });
}

bool SetFeatures(Device*, const Text& label, int32_t features) {
    return Operate(
        label, {}, [&](const Settings& settings) { settings.Set(&Info::features, features); },
        [&](MsgList* messages) {
            if (features < 0) {
                MsgList_Append(messages,
                               "@&!*@*@(msg.ethernet.invalidFeature)Ethernet feature mask %d is "
                               "invalid.",
                               features);
            }
        });
}

// The guest has a driver for the model, and doesn't go on with another one after a hot plug or a
// suspend.
bool SetVirtualDevice(Device*, const Text& label, Fields::VirtualDev model) {
    return Operate(label, {Refuse::Never, Zorad_GetHotAddParamDict},
                   [&](const Settings& settings) { settings.Set(&kVirtualDev, model); });
}

bool SetAddressType(Device*, const Text& label, Fields::AddressType type, const Text& address) {
    return Operate(
        label, {},
        [&](const Settings& settings) {
            const bool isGenerated = type == Fields::ETHERNET_ADDRTYPE_GENERATED ||
                                     type == Fields::ETHERNET_ADDRTYPE_JYP;
            settings.Set(&kAddressType, type);
            settings.Set(isGenerated ? &Info::generatedAddress : &Info::address, address);
        },
        [&](MsgList* messages) {
            // The machine couldn't start with a bad one, nor go on after a hot plug.
            const std::string text = address.value_or("");
            const bool isNeeded =
                type == Fields::ETHERNET_ADDRTYPE_STATIC || type == Fields::ETHERNET_ADDRTYPE_JYP;
            if ((isNeeded || !text.empty()) && !MAC_ParseAddress(text)) {
                MsgList_AppendList(messages, Msg_TakeList());
            }
        });
}

bool SetPciSlotNumber(Device*, const Text& label, int32_t slot) {
    return Operate(
        label, {Refuse::Never, Zorad_GetHotAddParamDict},
        [&](const Settings& settings) { settings.Set(&Info::pciSlotNumber, slot); },
        [&](MsgList* messages) {
            if (slot < -1) {
                Zorad_ErrInvalidPciSlot(messages, slot, label);
            }
        });
}

// A value with its limits, and what to say of one outside them.
struct Limited {
    int32_t Info::*field;
    int32_t value;
    int32_t min;
    int32_t max;
    const char* refusal;  // a format with one number
};

bool SetLimited(const Text& label, std::initializer_list<Limited> values) {
    return Operate(
        label, {Refuse::Never},
        [&](const Settings& settings) {
            for (const Limited& one : values) {
                settings.Set(one.field, one.value);
            }
        },
        [&](MsgList* messages) {
            for (const Limited& one : values) {
                if (one.value < one.min || one.value > one.max) {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
                    MsgList_Append(messages, one.refusal, one.value);
#pragma GCC diagnostic pop
                }
            }
        });
}

bool SetTransferRate(Device*, const Text& label, int32_t txRate, int32_t rxRate, int32_t txSize,
                     int32_t rxSize, int32_t txLimit, int32_t rxLimit) {
    constexpr int32_t kMaxRate = 1000;
    return SetLimited(
        label, {{&Info::txfiDroprate, txRate, 0, kMaxRate,
                 "@&!*@*@(msg.ethernet.invalidTxfiDroprate)Packet transmit drop rate %d is "
                 "invalid."},
                {&Info::rxfiDroprate, rxRate, 0, kMaxRate,
                 "@&!*@*@(msg.ethernet.invalidRxfiDroprate)Packet receive drop rate %d is "
                 "invalid."},
                {&Info::txfiDropsize, txSize, 0, INT32_MAX,
                 "@&!*@*@(msg.ethernet.invalidTxfiDropsize)Packet transmit drop size %d is "
                 "invalid."},
                {&Info::rxfiDropsize, rxSize, 0, INT32_MAX,
                 "@&!*@*@(msg.ethernet.invalidRxfiDropsize)Packet receive drop size %d is "
                 "invalid."},
                {&Info::txbwLimit, txLimit, kMACInjectionOff, kMACMaxLimitKbps,
                 "@&!*@*@(msg.ethernet.invalidTxbwLimit)Transmit bandwidth limit %d is invalid."},
                {&Info::rxbwLimit, rxLimit, kMACInjectionOff, kMACMaxLimitKbps,
                 "@&!*@*@(msg.ethernet.invalidRxbwLimit)Receive bandwidth limit %d is invalid."}});
}

bool SetTransferLatency(Device*, const Text& label, int32_t txMs, int32_t rxMs) {
    return SetLimited(label,
                      {{&Info::txlatency, txMs, kMACInjectionOff, kMACMaxLatencyMs,
                        "@&!*@*@(msg.ethernet.invalidTxLatency)Transmit latency %d is invalid."},
                       {&Info::rxlatency, rxMs, kMACInjectionOff, kMACMaxLatencyMs,
                        "@&!*@*@(msg.ethernet.invalidRxLatency)Receive latency %d is invalid."}});
}

bool AnswerIsPresent(Device*, const Text& label) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        const std::optional<unsigned> adapter = ParseLabel(label, messages);
        if (adapter && !IsPresent(*adapter)) {
            Zorad_ErrDoesNotExist(messages, label);
        }
        return adapter && IsPresent(*adapter);
    });
}

// ---- Hot plug and connections ------------------------------------------------------------------

void HotRemoveDone(const ZoradDeviceRequest& target, int status, const MsgList& messages) {
    const bool machineIsOn = ethernetClass != nullptr;  // the guest had time to power off
    if (machineIsOn && status >= 0 && !MsgList_HasMsg(messages)) {
        const RecLockScope lock(ethernetClass->lock);
        MsgList ignored;
        ethernetClass->adapters[*ParseLabel(target.name, &ignored)] = {};
        CfgView_UnsetPrefix(ConfigDB_GetCfgView(), target.name);
        ConfigDB_WriteConfig();
        Ethernet_Publish();
    }
    ZoradHotPlugManager_Answer(target.request, status, messages);
}

void SetPresent(Device*, const ZoradRequest& request, const Text& label, bool present) {
    MsgList messages;
    const std::optional<unsigned> adapter = ParseLabel(label, &messages);
    if (adapter && present && IsPresent(*adapter)) {
        Zorad_ErrAlreadyExists(&messages, label);
    } else if (adapter && !present && !IsPresent(*adapter)) {
        Zorad_ErrHotRemoveDoesNotExist(&messages, label);
    }
    ZoradHotPlugManager_IsBatchActive(&messages);
    if (MsgList_HasMsg(messages)) {
        Zorad_ReplyError(request, messages);
    } else if (present) {
        ZoradHotPlugManager_QueueAction(
            ZoradHotPlugAction::Add, {request, *label},
            [](const ZoradDeviceRequest& target, int status, const MsgList& reasons) {
                ZoradHotPlugManager_Answer(target.request, status, reasons);
            });
    } else {
        ZoradHotPlugManager_QueueAction(ZoradHotPlugAction::RemoveAndWait, {request, *label},
                                        HotRemoveDone);
    }
}

void Disconnect(Device* device, unsigned adapter, Fields::ConnectionState status,
                MsgList* messages) {
    if (status != Fields::ETHERNET_IS_CONNECTED) {
        ClearReconnectState(adapter, false);
        return;
    }
    const DeviceConnectResult result = Device_ConnectExplained(device, false, messages);
    ClearReconnectState(adapter, true);
    if (result != DEVICE_CONNECT_DONE) {
        AppendConnectFailure(messages, device->name, false);
    }
}

void Connect(Device* device, unsigned adapter, Fields::ConnectionState status, MsgList* messages) {
    const uint32_t bit = uint32_t{1} << adapter;
    if (status == Fields::ETHERNET_IS_CONNECTED || (reconnectEthVector & bit) != 0) {
        return;
    }
    if ((networkChanged & disconnectedByClient & bit) != 0) {
        Zorad_EthernetScheduleReconnect(bit);
    } else if (Device_ConnectExplained(device, true, messages) != DEVICE_CONNECT_DONE) {
        AppendConnectFailure(messages, device->name, true);
    }
}

void ConnectionControl(Device*, const ZoradRequest& request, const Text& label,
                       Fields::ConnectOp operation) {
    const bool connect = operation == Fields::ETHERNET_CONNECT_OP;
    MsgList messages;
    const std::optional<unsigned> adapter = ParseLabel(label, &messages);
    if (!adapter) {
        return Zorad_ReplyError(request, messages);
    }
    Device* const device = Device_Lookup(*label);
    if (device == nullptr || !IsPresent(*adapter)) {
        Zorad_ErrDoesNotExist(&messages, label);
        return Zorad_ReplyError(request, messages);
    }
    Adapter& state = ethernetClass->adapters[*adapter];
    const Fields::ConnectionState status = state.status;
    if (IsPending(status)) {
        Warning("%s: %s failed requested %s operation while in a %s state.\n",
                "EthernetConnectionControl", label->c_str(), connect ? "connect" : "disconnect",
                status == Fields::ETHERNET_CONNECTION_UNKNOWN     ? "unknown"
                : status == Fields::ETHERNET_IS_CONNECTED_PENDING ? "connection pending"
                                                                  : "disconnection pending");
        AppendPending(&messages, *label);
        return Zorad_ReplyError(request, messages);
    }
    Device_Unlock(ethernetClass);
    (connect ? Connect : Disconnect)(device, *adapter, status, &messages);
    Device_Lock(ethernetClass);
    if (state.status == Fields::ETHERNET_IS_CONNECTED_PENDING ||
        state.status == Fields::ETHERNET_IS_NOT_CONNECTED_PENDING) {
        state.request = request;
        state.wantedStatus =
            connect ? Fields::ETHERNET_IS_CONNECTED : Fields::ETHERNET_IS_NOT_CONNECTED;
    } else if (MsgList_HasMsg(messages)) {
        Zorad_ReplyError(request, messages);
    } else {
        Zorad_ReplyDone(request);
    }
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};

bool QEVZoradClassEthernet_Init() {
    ethernetClass = new EthernetClass(&kDeviceOps);
    ethernetClass->lock = Device_GetDefaultLock();
    ethernetClass->zoradClass = Ethernet_GetZoradClass();
    Device_Register(ethernetClass);
    for (unsigned i = 0; i < kMACAdapters; i++) {
        if (!IsPresent(i)) {
            MAC_ForgetNetwork(static_cast<int>(i));
        }
    }
    Ethernet_Publish();
    return true;
}

}  // namespace

const ZoradVTable_Ethernet _zoradvtable_Ethernet = {
    .fieldsGet = GetFields,
    .SetPresent = {.async = SetPresent},
    .IsPresent = {.sync = AnswerIsPresent},
    .SetConnectionType = {.sync = SetConnectionType},
    .SetVirtualDevice = {.sync = SetVirtualDevice},
    .SetNetworkName = {.sync = SetField<&Info::networkName>},
    .SetFeatures = {.sync = SetFeatures},
    .SetWakeOnPcktRcv = {.sync = SetField<&Info::wakeOnPcktRcv>},
    .SetLinkStatePropagation = {.sync = SetField<&Info::linkStatePropagationEnable>},
    .SetStartConnected = {.sync = SetField<&Info::startConnected, Refuse::Never>},
    .SetAllowGuestControl = {.sync = SetField<&Info::allowGuestControl, Refuse::Never>},
    .SetAddressType = {.sync = SetAddressType},
    .SetExternalId = {.sync = SetField<&Info::externalId, Refuse::Pending>},
    .SetTransferRate = {.sync = SetTransferRate},
    .SetTransferLatency = {.sync = SetTransferLatency},
    .SetPvnTypeBacking = {.sync = SetPvnTypeBacking},
    .SetCustomTypeBacking = {.sync = SetCustomTypeBacking},
    .SetDvsTypeBacking = {.sync = SetDvsTypeBacking},
    .SetOpaqueNetworkTypeBacking = {.sync = SetOpaqueNetworkTypeBacking},
    .SetNiocTypeBacking = {.sync = SetNiocTypeBacking},
    .SetPciSlotNumber = {.sync = SetPciSlotNumber},
    .ConnectionControl = {.async = ConnectionControl},
    .SetMigrateConnectionControl = {.sync = SetField<&kMigrateConnect, Refuse::Never>},
    .SetUptCompatibility = {.sync = SetField<&Info::uptCompatibilityEnabled>},
    .SetIsolation = {.sync = SetField<&Info::isolation>},
};

void QEVZoradClassEthernet_SetConnectionStatus(int adapter, bool connect,
                                               DeviceConnectResult result, bool pending) {
    if (ethernetClass == nullptr) {
        return;
    }
    const RecLockScope lock(ethernetClass->lock);
    if (!IsPresent(adapter)) {
        Log("%s: request (%d %d %d) ignored as device %s could not be found.\n", __func__, connect,
            result, pending, LabelOf(adapter).c_str());
        return;
    }
    Adapter& state = ethernetClass->adapters[adapter];
    state.status = StatusAfter(connect, result, pending);
    Ethernet_Publish();
    if (pending || !state.request) {
        return;
    }
    const ZoradRequest request = std::exchange(state.request, {});
    if (state.status == state.wantedStatus) {
        return Zorad_ReplyDone(request);
    }
    MsgList messages;
    AppendConnectFailure(&messages, LabelOf(adapter),
                         state.wantedStatus == Fields::ETHERNET_IS_CONNECTED);
    Zorad_ReplyError(request, messages);
}

void QEVZoradClassEthernet_UpdateAddressType(int) { Ethernet_Publish(); }

void QEVZoradClassEthernet_SetMigrateConnect(int adapter, int value) {
    const RecLockScope lock(ethernetClass->lock);
    _zoradvtable_Ethernet.SetMigrateConnectionControl.sync(
        ethernetClass, LabelOf(adapter), static_cast<Fields::MigrateConnectOp>(value));
}

bool QEVZoradClassEthernet_CheckAllConnectionStatus(int expected) {
    const RecLockScope lock(ethernetClass->lock);
    int found = 0;
    int connected = 0;
    for (unsigned i = 0; i < kMACAdapters; i++) {
        if (!IsPresent(i)) {
            continue;
        }
        found++;
        if (ethernetClass->adapters[i].status == Fields::ETHERNET_IS_CONNECTED) {
            connected++;
        } else {
            Log("%s: device %s is not connected.\n", __func__, LabelOf(i).c_str());
        }
    }
    Log("%s: Found %d NICs, connected: %d, expected: %d\n", __func__, found, connected, expected);
    return connected >= expected;
}

void Zorad_EthernetScheduleReconnect(uint32_t adapters) {
    constexpr int32_t kDefaultSeconds = 7;
    constexpr int32_t kMaxSeconds = 14;
    constexpr int64_t kUsPerSecond = 1'000'000;
    int32_t seconds = ConfigDB_GetInt32(kDefaultSeconds, "vnet.connectionTypeChange.delay");
    if (seconds < 0 || seconds > kMaxSeconds) {
        seconds = kMaxSeconds;
    }
    for (unsigned i = 0; i < kMACAdapters; i++) {
        if ((adapters >> i & 1) != 0) {
            Zorad_EthernetCancelReconnect(i);
            reconnectEthVector |= uint32_t{1} << i;
            VERIFY(PollQEV_AddVTimeTimer(EthernetDelayedConnect, TimerData(i),
                                         seconds * kUsPerSecond, nullptr) == PollSuccess);
        }
    }
    Log("%s: reconnect delay = %u seconds, reconnectEthVector = 0x%x\n", __func__, seconds,
        reconnectEthVector);
}

void Zorad_EthernetCancelReconnect(unsigned adapter) {
    const uint32_t bit = uint32_t{1} << adapter;
    if ((reconnectEthVector & bit) != 0) {
        reconnectEthVector &= ~bit;
        PollQEV_RemoveVTimeTimer(EthernetDelayedConnect, TimerData(adapter));
        Log("%s: disabling delayed connect for ethernet%u.\n", __func__, adapter);
    }
}

void Zorad_EthernetReconnectNow() {
    for (unsigned i = 0; i < kMACAdapters; i++) {
        if ((reconnectEthVector >> i & 1) != 0) {
            PollQEV_RemoveVTimeTimer(EthernetDelayedConnect, TimerData(i));
            EthernetDelayedConnect(TimerData(i));
        }
    }
}

void Zorad_EthernetClearBatchMarks() { networkChanged = disconnectedByClient = 0; }

ADAPTER_CLASS_FUNCTIONS(ethernet, QEVZoradClassEthernet_Init, nullptr, nullptr);
