#include "devices/legacy/sioZorad.h"

#include <algorithm>
#include <functional>

#include "devices/legacy/sio.h"
#include "devices/serial/serial.h"
#include "lib/lock/userLock.h"
#include "lib/string/str.h"
#include "lib/user/msgList.h"
#include "lib/zorad/zoradResult.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/deviceConnect.h"
#include "zorad/modules/Parallel.h"
#include "zorad/modules/Serial.h"

namespace {

constexpr CfgEnumEntry kParallelBackingTypes[] = {
    {"device", PARALLEL_BACKING_DEVICE}, {"file", PARALLEL_BACKING_FILE}, {nullptr, -1}};

struct Flag {
    const char* key;
    bool byDefault;
};
constexpr Flag kAutodetect = {"autodetect", false};
constexpr Flag kStartConnected = {"startConnected", true};
constexpr Flag kGuestControl = {"allowGuestConnectionControl", true};
constexpr Flag kReadOnly = {"readonly", false};
constexpr Flag kYieldOnMsrRead = {"yieldOnMsrRead", false};
constexpr Flag kTryNoRxLoss = {"tryNoRxLoss", false};
constexpr Flag kBidirectional = {"bidirectional", true};

constexpr char kFileType[] = "fileType";
constexpr char kFileName[] = "fileName";
constexpr char kPipeEndPoint[] = "pipe.endPoint";
constexpr char kNetEndPoint[] = "network.endPoint";
constexpr char kProxy[] = "vspc";
constexpr char kStatus[] = "connectionStatus";

// The settings of one port. A value that equals its default removes the key.
class Port {
  public:
    Port(SIOPortKind portKind, unsigned portNumber)
        : kind(portKind),
          number(portNumber),
          label(Str_AsprintfOrPanic(kind == SIOPortKind::Serial ? "serial%u" : "parallel%u",
                                    number)) {}

    bool Get(const Flag& flag) const { return config_->GetBool(flag.byDefault, Key(flag.key)); }
    int32_t Get(const char* key, const CfgEnumEntry* table) const {
        return CfgView_GetEnum(config_, Key(key), table);
    }
    std::optional<std::string> GetText(const char* key) const {
        return config_->GetString(nullptr, Key(key));
    }
    int32_t GetStatus() const {
        return ConfigDB_NotSet("%s", Key(kStatus).c_str())
                   ? SIO_DISCONNECTED
                   : config_->GetInt32(SIO_NO_RESULT, Key(kStatus));
    }

    void Set(const Flag& flag, bool value) const {
        CfgView_SetBoolIfNotDefault(config_, label.c_str(), flag.key, flag.byDefault, value);
    }
    void Set(const char* key, const CfgEnumEntry* table, int32_t value) const {
        CfgView_SetEnum(config_, label.c_str(), key, table, value);
    }
    void SetText(const char* key, const std::optional<std::string>& text) const {
        CfgView_SetStringIfNotDefault(config_, label.c_str(), key, nullptr,
                                      text ? text->c_str() : nullptr);
    }
    void Unset(const char* key) const { config_->Unset(Key(key)); }

    const SIOPortKind kind;
    const unsigned number;
    const std::string label;

  private:
    std::string Key(const char* key) const { return label + "." + key; }

    CfgView* const config_ = ConfigDB_GetCfgView();
};

// It lasts as long as this power cycle.
void SetStatus(const std::string& label, SIOConnectionStatus status) {
    ConfigDB_Set(DictionaryValue::Int32(status), ConfigLayer::Recording, label + "." + kStatus);
}

std::vector<Port> PresentPorts(SIOPortKind kind) {
    std::vector<Port> ports;
    for (unsigned n = 0; n < (kind == SIOPortKind::Serial ? kSIOSerialPorts : kSIOParallelPorts);
         n++) {
        if (const Port port(kind, n); port.Get({"present", false})) {
            ports.push_back(port);
        }
    }
    return ports;
}

// What both kinds have.
template <typename Info>
Info ReadInfo(const Port& port, const CfgEnumEntry* backingTypes) {
    Info info;
    info.label = port.label;
    info.autoDetect = port.Get(kAutodetect);
    info.startConnected = port.Get(kStartConnected);
    info.allowGuestControl = port.Get(kGuestControl);
    info.backingType = static_cast<decltype(info.backingType)>(port.Get(kFileType, backingTypes));
    info.backingPathName = port.GetText(kFileName);
    info.connectionStatus = static_cast<decltype(info.connectionStatus)>(port.GetStatus());
    return info;
}

void GetSerialFields(Device*, SerialFields* fields) {
    fields->perDevice.clear();
    for (const Port& port : PresentPorts(SIOPortKind::Serial)) {
        auto info = ReadInfo<SerialFields::SerialInfo>(port, kSerialBackingTypes);
        info.readOnly = port.Get(kReadOnly);
        info.yieldOnMsrRead = port.Get(kYieldOnMsrRead);
        info.tryNoRxLoss = port.Get(kTryNoRxLoss);
        info.pipeEndPoint =
            static_cast<SerialFields::PipeEnd>(port.Get(kPipeEndPoint, kSerialPipeEndPoints));
        info.netEndPoint =
            static_cast<SerialFields::NetEnd>(port.Get(kNetEndPoint, kSerialNetEndPoints));
        info.vspcPath = port.GetText(kProxy);
        fields->perDevice.push_back(std::move(info));
    }
}

void GetParallelFields(Device*, ParallelFields* fields) {
    fields->perDevice.clear();
    for (const Port& port : PresentPorts(SIOPortKind::Parallel)) {
        auto info = ReadInfo<ParallelFields::ParallelInfo>(port, kParallelBackingTypes);
        info.bidirectional = port.Get(kBidirectional);
        fields->perDevice.push_back(std::move(info));
    }
}

void Publish(SIOPortKind kind) {
    if (kind == SIOPortKind::Serial) {
        Serial_Publish();
    } else {
        Parallel_Publish();
    }
}

// `change` answers false, with a message, when it has refused.
bool Operate(SIOPortKind kind, const std::string& label, MsgList* messages,
             const std::function<bool(const Port& port)>& change) {
    const std::vector<Port> ports = PresentPorts(kind);
    const auto port = std::ranges::find(ports, label, &Port::label);
    if (port == ports.end()) {
        Zorad_ErrInvalidDeviceLabel(messages, label);
    }
    const bool done = port != ports.end() && change(*port);
    if (done) {
        ConfigDB_WriteConfig();
    }
    Publish(kind);
    return done;
}

bool SetFlag(SIOPortKind kind, const std::string& label, const Flag& flag, bool on,
             MsgList* messages, void (*apply)(SerialPort* port, bool on) = nullptr) {
    return Operate(kind, label, messages, [&](const Port& port) {
        port.Set(flag, on);
        const RecLockScope lock(Device_GetDefaultLock());
        if (apply != nullptr && SIO_GetSerialPort(port.number) != nullptr) {
            apply(SIO_GetSerialPort(port.number), on);
        }
        return true;
    });
}

bool CheckSerialBacking(const std::string& label, const SerialBackingInfo& backing,
                        MsgList* messages) {
    if (CfgEnum_FindByValue(backing.type, kSerialBackingTypes) == nullptr) {
        Zorad_ErrInvalidBackingType(messages, backing.type, label);
        return false;
    }
    const bool isPipe = backing.type == SERIAL_BACKING_PIPE;
    const bool isNetwork = backing.type == SERIAL_BACKING_NETWORK;
    if (backing.path == "" || (!backing.path && backing.type != SERIAL_BACKING_DEVICE) ||
        backing.netProxy == "" || (backing.netProxy && !isNetwork)) {
        Zorad_ErrInvalidBackingPath(messages);
    } else if (isPipe && backing.pipeEndPoint == SERIAL_PIPE_NULL) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.serial.noPipeNull)The serial port pipe end point cannot be NULL.");
    } else if (isNetwork && backing.netEndPoint == SERIAL_NET_NULL) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.serial.noNetNull)The serial port network end point cannot be NULL.");
    } else if ((!isPipe && backing.pipeEndPoint != SERIAL_PIPE_NULL) ||
               (!isNetwork && backing.netEndPoint != SERIAL_NET_NULL)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.sio.invalidParameter)One or more parameters are invalid.");
    } else {
        return true;
    }
    return false;
}

void SetBacking(const Port& port, const CfgEnumEntry* types, int32_t type,
                const std::optional<std::string>& path) {
    SetStatus(port.label, SIO_NO_RESULT);
    port.Set(kAutodetect, !path);
    port.Set(kFileType, types, type);
    if (path) {
        port.SetText(kFileName, path);
    }
}

void RegisterDevice(const char* name, const ZoradClass* zoradClass) {
    auto* const device = new Device(name, &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = zoradClass;
    Device_Register(device);
}

}  // namespace

// ---- The modules' operations
// ---------------------------------------------------------------------

namespace {

using Text = std::optional<std::string>;

// The handler of an operation that sets a flag of both kinds, or connects.
template <SIOPortKind kind, auto operation, typename Argument = bool>
bool OfPort(Device*, const Text& label, Argument argument) {
    return Zorad_RunWithMessages(
        [&](MsgList* messages) { return operation(kind, label.value_or(""), argument, messages); });
}

template <auto operation>
bool OfSerialPort(Device*, const Text& label, bool on) {
    return Zorad_RunWithMessages(
        [&](MsgList* messages) { return operation(label.value_or(""), on, messages); });
}

bool SetSerialBackingInfo(Device*, const Text& label, SerialFields::BackingType type,
                          const Text& path, const Text& netProxy, SerialFields::PipeEnd pipeEnd,
                          SerialFields::NetEnd netEnd) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        return SIOZorad_SetSerialBackingInfo(label.value_or(""),
                                             {type, path, netProxy, pipeEnd, netEnd}, messages);
    });
}

bool SetParallelBackingInfo(Device*, const Text& label, ParallelFields::BackingType type,
                            const Text& path, bool bidirectional) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        return SIOZorad_SetParallelBackingInfo(label.value_or(""), type, path, bidirectional,
                                               messages);
    });
}

}  // namespace

const ZoradVTable_Serial _zoradvtable_Serial = {
    .fieldsGet = GetSerialFields,
    .SetStartConnected = {.sync = OfPort<SIOPortKind::Serial, SIOZorad_SetStartConnected>},
    .SetAllowGuestControl = {.sync = OfPort<SIOPortKind::Serial, SIOZorad_SetAllowGuestControl>},
    .SetYieldOnMsrRead = {.sync = OfSerialPort<SIOZorad_SetYieldOnMsrRead>},
    .SetTryNoRxLoss = {.sync = OfSerialPort<SIOZorad_SetTryNoRxLoss>},
    .SetBackingInfo = {.sync = SetSerialBackingInfo},
    .ConnectionControl =
        {.sync = OfPort<SIOPortKind::Serial, SIOZorad_ConnectionControl, SerialFields::ConnectOp>},
};

const ZoradVTable_Parallel _zoradvtable_Parallel = {
    .fieldsGet = GetParallelFields,
    .SetStartConnected = {.sync = OfPort<SIOPortKind::Parallel, SIOZorad_SetStartConnected>},
    .SetAllowGuestControl = {.sync = OfPort<SIOPortKind::Parallel, SIOZorad_SetAllowGuestControl>},
    .SetBackingInfo = {.sync = SetParallelBackingInfo},
    .ConnectionControl =
        {.sync =
             OfPort<SIOPortKind::Parallel, SIOZorad_ConnectionControl, ParallelFields::ConnectOp>},
};

bool SIOZorad_SetStartConnected(SIOPortKind kind, const std::string& label, bool on,
                                MsgList* messages) {
    return SetFlag(kind, label, kStartConnected, on, messages);
}

bool SIOZorad_SetAllowGuestControl(SIOPortKind kind, const std::string& label, bool on,
                                   MsgList* messages) {
    return SetFlag(kind, label, kGuestControl, on, messages);
}

bool SIOZorad_SetYieldOnMsrRead(const std::string& label, bool on, MsgList* messages) {
    return SetFlag(SIOPortKind::Serial, label, kYieldOnMsrRead, on, messages,
                   Serial_SetYieldOnMsrRead);
}

bool SIOZorad_SetTryNoRxLoss(const std::string& label, bool on, MsgList* messages) {
    return SetFlag(SIOPortKind::Serial, label, kTryNoRxLoss, on, messages, Serial_SetTryNoRxLoss);
}

bool SIOZorad_ConnectionControl(SIOPortKind kind, const std::string& label, int32_t operation,
                                MsgList* messages) {
    return Operate(kind, label, messages, [&](const Port& port) {
        const bool connecting = operation == kSIOConnect;
        if (port.GetStatus() == (connecting ? SIO_CONNECTED : SIO_DISCONNECTED)) {
            return true;
        }
        const DeviceConnectResult result =
            Device_ConnectExplained(Device_Lookup(label), connecting, messages);
        if (result == DEVICE_CONNECT_BLOCKED) {  // the port itself wasn't asked
            SIOZorad_ReportConnection(kind, Device_Lookup(label), connecting, result);
        }
        if (result == DEVICE_CONNECT_DONE) {
            return true;
        }
        if (kind == SIOPortKind::Serial) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.serial.onlineConnectFail)Serial port (%s) connection "
                           "control operation failed.",
                           label.c_str());
        } else {
            MsgList_Append(messages,
                           "@&!*@*@(msg.parallel.onlineConnectFail)Parallel port (%s) connection "
                           "control operation failed.",
                           label.c_str());
        }
        return false;
    });
}

bool SIOZorad_SetSerialBackingInfo(const std::string& label, const SerialBackingInfo& backing,
                                   MsgList* messages) {
    return Operate(SIOPortKind::Serial, label, messages, [&](const Port& port) {
        if (port.GetStatus() == SIO_CONNECTED) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.serial.online.connected)Cannot modify serial port (%s) "
                           "backing while connected.",
                           label.c_str());
            return false;
        }
        if (!CheckSerialBacking(label, backing, messages)) {
            return false;
        }
        SetBacking(port, kSerialBackingTypes, backing.type, backing.path);
        if (backing.type == SERIAL_BACKING_PIPE) {
            port.Unset(kNetEndPoint);
            port.Unset(kProxy);
            port.Set(kPipeEndPoint, kSerialPipeEndPoints, backing.pipeEndPoint);
        } else if (backing.type == SERIAL_BACKING_NETWORK) {
            port.Unset(kPipeEndPoint);
            port.Set(kNetEndPoint, kSerialNetEndPoints, backing.netEndPoint);
            port.SetText(kProxy, backing.netProxy);
        }
        return true;
    });
}

bool SIOZorad_SetParallelBackingInfo(const std::string& label, int32_t type,
                                     const std::optional<std::string>& path, bool bidirectional,
                                     MsgList* messages) {
    return Operate(SIOPortKind::Parallel, label, messages, [&](const Port& port) {
        if (port.GetStatus() == SIO_CONNECTED) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.parallel.online.connected)Cannot modify parallel port (%s) "
                           "backing while connected.",
                           label.c_str());
            return false;
        }
        if (path == "" || (!path && type == PARALLEL_BACKING_FILE)) {
            Zorad_ErrInvalidBackingPath(messages);
            return false;
        }
        SetBacking(port, kParallelBackingTypes, type, path);
        port.Set(kBidirectional, bidirectional);
        return true;
    });
}

void SIOZorad_ReportConnection(SIOPortKind kind, const Device* port, bool connecting,
                               DeviceConnectResult result) {
    SIOConnectionStatus status = SIO_NO_RESULT;
    if (result == DEVICE_CONNECT_DONE) {
        status = connecting ? SIO_CONNECTED : SIO_DISCONNECTED;
    } else if (connecting && result == DEVICE_CONNECT_NOT_CONNECTABLE) {
        status = SIO_NOT_CONNECTABLE;
    } else if (connecting && result == DEVICE_CONNECT_BLOCKED) {
        status = SIO_BLOCKED_BY_POLICY;
    }
    SetStatus(port->name, status);
    Publish(kind);
}

void SIOZorad_RegisterDevices() {
    RegisterDevice("Parallel", Parallel_GetZoradClass());
    RegisterDevice("Serial", Serial_GetZoradClass());
    Publish(SIOPortKind::Parallel);
    Publish(SIOPortKind::Serial);
}
