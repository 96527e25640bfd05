#include "devices/scsi/adapterClasses.h"

#include <string>

#include "devices/scsi/hbaCommon.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/cfgView.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/zorad/zoradResult.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/zorad/hotPlugManager.h"
#include "qev/zorad/zorad.h"
#include "zorad/modules/IDE.h"
#include "zorad/modules/NVME.h"
#include "zorad/modules/SATA.h"
#include "zorad/modules/SCSI.h"

namespace {

using Text = const std::optional<std::string>&;

constexpr int32_t kNoSlot = -1;  // chosen at power-on

constexpr CfgEnumEntry kSCSITypes[] = {{"buslogic", SCSIFields::SCSI_HBA_BUSLOGIC},
                                       {"lsilogic", SCSIFields::SCSI_HBA_LSILOGIC},
                                       {"lsisas1068", SCSIFields::SCSI_HBA_LSISAS},
                                       {"pvscsi", SCSIFields::SCSI_HBA_PVSCSI},
                                       {"qevlsilogic", SCSIFields::SCSI_HBA_QEVLSILOGIC},
                                       {"qevbuslogic", SCSIFields::SCSI_HBA_QEVBUSLOGIC},
                                       {nullptr, -1}};
constexpr CfgEnumEntry kSATATypes[] = {{"ahci", SATAFields::SATA_HBA_AHCI}, {nullptr, -1}};
constexpr CfgEnumEntry kNVMeTypes[] = {{"nvme", NVMEFields::NVME_HBA_PCIE}, {nullptr, -1}};
constexpr CfgEnumEntry kSharedBuses[] = {{nullptr, SCSIFields::SCSI_SHARED_NONE},
                                         {"none", SCSIFields::SCSI_SHARED_NONE},
                                         {"physical", SCSIFields::SCSI_SHARED_PHYSICAL},
                                         {"virtual", SCSIFields::SCSI_SHARED_VIRTUAL},
                                         {nullptr, -1}};

// What the modules of hot-pluggable adapters differ in.
struct Family {
    uint32_t flag;  // FTConfigDeviceFlags
    const CfgEnumEntry* types;
    const char* maxDevicesKey;
    int32_t minMaxDevices;
    int32_t maxMaxDevices;
    int32_t defaultMaxDevices;
    void (*publish)();
};
constexpr Family kSCSI = {FTCONFIG_SCSI, kSCSITypes, "maxTargets", 16, 255, 16, SCSI_Publish};
constexpr Family kSATA = {FTCONFIG_SATA, kSATATypes, "numPorts", 1, 30, 30, SATA_Publish};
constexpr Family kNVMe = {FTCONFIG_NVME, kNVMeTypes, "numNamespaces", 1, 15, 15, NVME_Publish};

bool IsPresent(const std::string& name) {
    return ConfigDB_GetBool(false, "%s.present", name.c_str());
}

// ---- The fields --------------------------------------------------------------------------------

template <const Family& family, typename Info>
void ListAdapters(const char* prefix, std::vector<Info>* adapters) {
    CfgView* const config = ConfigDB_GetCfgView();
    adapters->clear();
    for (uint32_t number = 0; number < kStorageAdaptersPerKind; number++) {
        const std::string label = prefix + std::to_string(number);
        if (IsPresent(label)) {
            Info info;
            info.label = label;
            info.hbaType = static_cast<decltype(info.hbaType)>(
                CfgView_GetEnum(config, label + ".virtualDev", family.types));
            info.maxDevices = FTConfig_GetMaxUnits(config, label);
            info.pciSlotNumber = config->GetInt32(kNoSlot, label + ".pciSlotNumber");
            adapters->push_back(std::move(info));
        }
    }
}

void GetSCSIFields(Device*, SCSIFields* fields) {
    CfgView* const config = ConfigDB_GetCfgView();
    ListAdapters<kSCSI>("scsi", &fields->perHBA);
    for (SCSIFields::ScsiHbaInfo& adapter : fields->perHBA) {
        adapter.busType = static_cast<SCSIFields::BusType>(
            CfgView_GetEnum(config, *adapter.label + ".sharedBus", kSharedBuses));
    }
    fields->wwnNode = config->GetString(nullptr, "wwn.node");
    fields->wwnPort = config->GetString(nullptr, "wwn.port");
    fields->wwnType = config->GetString(nullptr, "wwn.type");
    fields->wwnEnabled = config->GetBool(false, "wwn.enabled");
}

void GetSATAFields(Device*, SATAFields* fields) { ListAdapters<kSATA>("sata", &fields->perHBA); }
void GetNVMeFields(Device*, NVMEFields* fields) { ListAdapters<kNVMe>("nvme", &fields->perHBA); }

void GetIDEFields(Device*, IDEFields* fields) {
    fields->perPort.clear();
    for (const char* const label : {"ide0:0", "ide0:1", "ide1:0", "ide1:1"}) {
        fields->perPort.push_back({.label = label,
                                   .present = IsPresent(label),
                                   .dmaCapable = ConfigDB_GetBool(true, "%s.dmaCapable", label)});
    }
}

// ---- Settings of an adapter that is to be added ------------------------------------------------

// Its name as the configuration has it; empty, with a message, when it isn't one of the family.
std::string ParseLabel(const Family& family, Text label, MsgList* messages) {
    const auto adapter = FTConfig_ParseAdapterName(label.value_or(""));
    if (!adapter || adapter->flag != family.flag) {
        Zorad_ErrInvalidDeviceLabel(messages, label.value_or("<null>"));
        return {};
    }
    return adapter->prefix + std::to_string(adapter->bus);
}

// `change` refuses a value with a message.
template <typename Function>
bool Stage(const Family& family, Text label, Function change) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        const std::string name = ParseLabel(family, label, messages);
        if (name.empty()) {
            return false;
        }
        CfgView* const config = Zorad_GetHotAddParamDict(name, IsPresent(name), messages);
        if (config != nullptr) {
            change(config, name, messages);
        }
        return !MsgList_HasMsg(*messages);
    });
}

template <const Family& family, typename Type>
bool SetType(Device*, Text label, Type type) {
    return Stage(family, label, [&](CfgView* config, const std::string& name, MsgList*) {
        CfgView_SetEnum(config, name.c_str(), "virtualDev", family.types, type);
    });
}

bool SetBusType(Device*, Text label, SCSIFields::BusType type) {
    return Stage(kSCSI, label, [&](CfgView* config, const std::string& name, MsgList*) {
        CfgView_SetEnum(config, name.c_str(), "sharedBus", kSharedBuses, type);
    });
}

template <const Family& family>
bool SetPciSlotNumber(Device*, Text label, int32_t slot) {
    return Stage(family, label, [&](CfgView* config, const std::string& name, MsgList* messages) {
        if (slot < kNoSlot) {
            return Zorad_ErrInvalidPciSlot(messages, slot, name);
        }
        CfgView_SetIntIfNotDefault(config, name.c_str(), "pciSlotNumber", kNoSlot, slot);
    });
}

template <const Family& family>
bool SetMaxDevices(Device*, Text label, int32_t count) {
    return Stage(family, label, [&](CfgView* config, const std::string& name, MsgList* messages) {
        if (count < family.minMaxDevices || count > family.maxMaxDevices) {
            return Zorad_ErrInvalidMaxDevices(messages, count, name);
        }
        CfgView_SetIntIfNotDefault(config, name.c_str(), family.maxDevicesKey,
                                   family.defaultMaxDevices, count);
    });
}

// ---- Hot plug ----------------------------------------------------------------------------------

template <const Family& family>
void AnswerHotPlug(const ZoradDeviceRequest& target, int status, const MsgList& messages) {
    family.publish();
    ZoradHotPlugManager_Answer(target.request, status, messages);
}

template <const Family& family>
void SetPresent(Device*, const ZoradRequest& request, Text label, bool present) {
    MsgList messages;
    const std::string name = ParseLabel(family, label, &messages);
    if (!name.empty() && present == IsPresent(name)) {
        present ? Zorad_ErrHotAddAlreadyExists(&messages, name)
                : Zorad_ErrHotRemoveDoesNotExist(&messages, name);
    }
    if (!ZoradHotPlugManager_IsBatchActive(&messages) || MsgList_HasMsg(messages)) {
        return Zorad_ReplyError(request, messages);
    }
    ZoradHotPlugManager_QueueAction(
        present ? ZoradHotPlugAction::Add : ZoradHotPlugAction::RemoveAndWait, {request, name},
        AnswerHotPlug<family>);
}

// ---- Units of an adapter -----------------------------------------------------------------------

bool IsReserved(const Family& family, unsigned unit) {
    return family.flag == FTCONFIG_SCSI && unit == kSCSIAdapterTarget;
}

template <const Family& family>
bool IsChildPresent(Device*, Text label) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        FTConfigDevice device;
        if (!label || !FTConfig_ParseDeviceName(*label, &device) || device.flags != family.flag ||
            IsReserved(family, device.unit)) {
            Zorad_ErrInvalidDeviceLabel(messages, label);
        } else if (!IsPresent(*label)) {
            Zorad_ErrDoesNotExist(messages, label);
        }
        return !MsgList_HasMsg(*messages);
    });
}

// The result travels as a message, which makes the operation one that has failed.
template <const Family& family>
bool FindFirstFree(Device*, Text label) {
    return Zorad_RunWithMessages([&](MsgList* messages) {
        const std::string name = ParseLabel(family, label, messages);
        if (name.empty()) {
            return false;
        }
        if (!IsPresent(name)) {
            Zorad_ErrInvalidDeviceLabel(messages, label);
            return false;
        }
        const auto numUnits =
            static_cast<unsigned>(FTConfig_GetMaxUnits(ConfigDB_GetCfgView(), name));
        const std::string searchPoint = name + ".searchPoint";
        const auto start =
            static_cast<unsigned>(ConfigDB_GetInt32(0, "%s", searchPoint.c_str())) % numUnits;
        unsigned unit = start;
        const auto format = [&] { return name + ":" + std::to_string(unit); };
        const auto isFree = [&] { return !IsReserved(family, unit) && !IsPresent(format()); };
        for (unsigned i = 0; i < numUnits && !isFree(); i++) {
            unit = (unit + 1) % numUnits;
        }
        const bool found = isFree();
        MsgList_Append(messages, "@&!*@*@(msg.zorad.findFirstFree)Search results are: %d %s.",
                       found, found ? format().c_str() : "invalid");
        ConfigDB_Set(DictionaryValue::Int32(static_cast<int32_t>(unit)), ConfigLayer::Recording,
                     searchPoint);
        return false;
    });
}

// ---- Power-on ----------------------------------------------------------------------------------

// By the time the guest starts, the adapters have been given their slots.
constexpr DeviceOps kClassOps = {.powerOff = Device_DefaultPowerOff,
                                 .postPowerOn = Zorad_RefreshDevice};

bool CreateClass(const char* name, const ZoradClass* zoradClass, void (*publish)()) {
    auto* const device = new Device(name, &kClassOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = zoradClass;
    Device_Register(device);
    publish();
    return true;
}

bool CreateSCSI() { return CreateClass("SCSIClass", SCSI_GetZoradClass(), SCSI_Publish); }
bool CreateSATA() { return CreateClass("SATAClass", SATA_GetZoradClass(), SATA_Publish); }

}  // namespace

bool AdapterClasses_CreateNVMe() {
    return CreateClass("NVMEClass", NVME_GetZoradClass(), NVME_Publish);
}
bool AdapterClasses_CreateIDE() {
    return CreateClass("IDEClass", IDE_GetZoradClass(), IDE_Publish);
}

ADAPTER_CLASS_FUNCTIONS(scsi, CreateSCSI, nullptr, nullptr);
ADAPTER_CLASS_FUNCTIONS(sata, CreateSATA, nullptr, nullptr);

const ZoradVTable_SCSI _zoradvtable_SCSI = {
    .fieldsGet = GetSCSIFields,
    .SetPresent = {.async = SetPresent<kSCSI>},
    .SetType = {.sync = SetType<kSCSI>},
    .SetBusType = {.sync = SetBusType},
    .SetPciSlotNumber = {.sync = SetPciSlotNumber<kSCSI>},
    .SetMaxDevices = {.sync = SetMaxDevices<kSCSI>},
    .IsChildPresent = {.sync = IsChildPresent<kSCSI>},
    .FindFirstFree = {.sync = FindFirstFree<kSCSI>},
};
const ZoradVTable_SATA _zoradvtable_SATA = {
    .fieldsGet = GetSATAFields,
    .SetPresent = {.async = SetPresent<kSATA>},
    .SetType = {.sync = SetType<kSATA>},
    .SetPciSlotNumber = {.sync = SetPciSlotNumber<kSATA>},
    .SetMaxDevices = {.sync = SetMaxDevices<kSATA>},
    .IsChildPresent = {.sync = IsChildPresent<kSATA>},
    .FindFirstFree = {.sync = FindFirstFree<kSATA>},
};
const ZoradVTable_NVME _zoradvtable_NVME = {
    .fieldsGet = GetNVMeFields,
    .SetPresent = {.async = SetPresent<kNVMe>},
    .SetType = {.sync = SetType<kNVMe>},
    .SetPciSlotNumber = {.sync = SetPciSlotNumber<kNVMe>},
    .SetMaxDevices = {.sync = SetMaxDevices<kNVMe>},
    .IsChildPresent = {.sync = IsChildPresent<kNVMe>},
    .FindFirstFree = {.sync = FindFirstFree<kNVMe>},
};
const ZoradVTable_IDE _zoradvtable_IDE = {.fieldsGet = GetIDEFields};
