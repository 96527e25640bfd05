// Creates the machine's adapters from the adapter table.
#include "qev/main/device/devicePowerOn.h"

#include <strings.h>

#include <algorithm>
#include <cstdarg>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/calls/disk.h"
#include "qev/calls/usb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/deviceInt.h"
#include "qev/main/device/devicePowerOnInt.h"

namespace {

bool IsPresent(const AdapterClass& row, int number) {
    const std::string_view name = row.name;
    if (name == "usb") {
        return VUsb_IsPresent();
    }
    if (name == "svga" && HWVersionQEV_ConfigGetBool("svga.notAlwaysPresent")) {
        return number == 0 && ConfigDB_GetBool(true, "svga.present");
    }
    return number < row.fixedCount ||
           ConfigDB_GetBool(false, "%s.present", AdapterTable_InstanceName(row, number).c_str());
}

// Old chipsets have no PCI Express.
bool ChipsetTakes(const AdapterInstance& adapter) {
    return (adapter.flags & ADAPTER_SLOT_PCIE) == 0 ||
           (Chipset_GetVersion() & CHIPSET_HOTPLUG) != 0;
}

enum class Presence { Present, Absent, All };

// The adapters that the chipset can take, in the order of the table.
std::vector<AdapterInstance> ListAdapters(Presence presence) {
    std::vector<AdapterInstance> adapters;
    for (const AdapterClass& row : adapterTable) {
        for (int number = 0; number < row.maxInstances; number++) {
            if (presence != Presence::All &&
                IsPresent(row, number) != (presence == Presence::Present)) {
                continue;
            }
            AdapterInstance adapter = Devices_DescribeAdapter(row, number, nullptr);
            if (ChipsetTakes(adapter)) {
                adapters.push_back(std::move(adapter));
            }
        }
    }
    return adapters;
}

// --- Slots ---

// False when an adapter can't have a slot; the user has been told.
bool AssignSlots() {
    std::vector<AdapterInstance> adapters = ListAdapters(Presence::Present);
    if (DeviceSlots_AddRootPorts(adapters)) {
        adapters = ListAdapters(Presence::Present);
    }
    std::erase_if(adapters, [](const AdapterInstance& adapter) { return !adapter.NeedsSlot(); });
    // Those that have one first: nobody else may take it.
    return std::all_of(adapters.begin(), adapters.end(),
                       [](const AdapterInstance& adapter) {
                           return DeviceSlots_Validate(adapter, nullptr, false);
                       }) &&
           std::all_of(adapters.begin(), adapters.end(), [](const AdapterInstance& adapter) {
               return DeviceSlots_Assign(adapter, nullptr, false);
           });
}

void RemoveStaleSlots(Presence presence) {
    for (const AdapterInstance& adapter : ListAdapters(presence)) {
        if (adapter.NeedsSlot()) {
            DeviceSlots_Unset(adapter);
        }
    }
    if (DeviceSlots_TakeChanged()) {
        ConfigDB_WriteConfig();
    }
}

// --- Creating ---

const char* KindOf(const AdapterInstance& adapter) {
    return adapter.type != nullptr ? adapter.type->name : adapter.row->name;
}

// Tells the user of adapters that the machine is too old for.
void ReportTooNew() {
    for (const AdapterClass& row : adapterTable) {
        for (int number = 0; number < row.maxInstances; number++) {
            const AdapterInstance adapter = Devices_DescribeAdapter(row, number, nullptr);
            if (ChipsetTakes(adapter) ||
                !ConfigDB_GetBool(false, "%s.present", adapter.name.c_str())) {
                continue;
            }
            const int32_t needed = std::max(
                row.minHWVersion, adapter.type != nullptr ? adapter.type->minHWVersion : 0);
            Msg_AppendAndPost(
                MsgSeverity::Warning,
                "@&!*@*@(msg.devicePowerOn.tooNew)The virtual machine runs without \"%s\": devices "
                "of the type \"%s\" need at least virtualHW.version = \"%d\", and this virtual "
                "machine has \"%d\".\n",
                adapter.name.c_str(), KindOf(adapter), needed,
                ConfigDB_GetInt32(1, "virtualHW.version"));
        }
    }
}

bool RefuseType(const AdapterInstance& adapter) {
    const std::string type = DevicesGetSetting(nullptr, "", "%s.virtualDev", adapter.name.c_str());
    Warning("Devices: %s is not valid device type for %s.\n", type.c_str(), adapter.name.c_str());
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.devicePowerOn.invalidDT)The device type \"%s\" specified for "
                      "\"%s\" is not supported by %s %s.\n",
                      type.c_str(), adapter.name.c_str(), ProductState_GetName(),
                      ProductState_GetVersion());
    return false;
}

bool CreateChildren(const AdapterInstance& adapter, const AdapterFunctions& functions,
                    Device* device) {
    const int count = adapter.row->childCount == -1 ? Disk_GetMaxTargetsOnAdapter(adapter.number)
                                                    : adapter.row->childCount;
    for (int child = 0; child < count; child++) {
        const std::string name = adapter.name + ":" + std::to_string(child);
        Device* childDevice = nullptr;
        if (ConfigDB_GetBool(false, "%s.present", name.c_str()) &&
            !functions.createChild(name, child, device, &childDevice)) {
            return false;
        }
    }
    return true;
}

bool Create(const AdapterInstance& adapter) {
    if (!adapter.row->virtualDevs.empty() && adapter.type == nullptr) {
        return RefuseType(adapter);
    }
    const AdapterFunctions* functions =
        adapter.type != nullptr ? adapter.type->functions : adapter.row->functions;
    if (functions == nullptr) {
        const char* const kind = KindOf(adapter);
        Log("Devices: %s is left out: this build has no %s.\n", adapter.name.c_str(), kind);
        // Only of what was asked for: some adapters are there by default.
        if (ConfigDB_GetBool(false, "%s.present", adapter.name.c_str())) {
            Devices_ReportLeftOut(adapter.name, kind);
        }
        return true;
    }
    Device* device = nullptr;
    if (!functions->create(adapter.name, adapter.number, &device)) {
        if (!Msg_HasPending()) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.devicePowerOn.createFailed)The device \"%s\" could not be created. "
                "The "
                "virtual machine's log may tell more.\n",
                adapter.name.c_str());
        }
        return false;
    }
    if (device != nullptr) {
        device->instance = static_cast<uint8_t>(adapter.number);
        device->adapterClass = adapter.row;
        device->registration->adapterType = adapter.type;
    }
    return functions->createChild == nullptr || CreateChildren(adapter, *functions, device);
}

// Machines without slots of their own get their adapters type by type.
bool CreateByType() {
    const std::vector<AdapterInstance> adapters = ListAdapters(Presence::Present);
    for (const AdapterClass& row : adapterTable) {
        const auto createAll = [&](const AdapterType* type) {
            return std::all_of(
                adapters.begin(), adapters.end(), [&](const AdapterInstance& adapter) {
                    return adapter.row != &row || adapter.type != type || Create(adapter);
                });
        };
        if (row.virtualDevs.empty()) {
            if (!createAll(nullptr)) {
                return false;
            }
            continue;
        }
        for (const AdapterType& type : row.virtualDevs) {
            if (!createAll(&type)) {
                return false;
            }
        }
        for (const AdapterInstance& adapter : adapters) {
            if (adapter.row == &row && adapter.type == nullptr) {
                Log("%s: Adapter %s was not created - unknown virtual device type.\n",
                    "DevicesForEachDeviceHW4", adapter.name.c_str());
                Devices_ReportLeftOut(
                    adapter.name,
                    DevicesGetSetting(nullptr, "", "%s.virtualDev", adapter.name.c_str()).c_str());
            }
        }
    }
    return true;
}

// --- Checkpoints: the types of the adapters ---

// The guest of a saved machine goes on only with the adapters that it knows. This group comes
// before theirs, which couldn't tell what is wrong.
int32_t CheckpointTypes(CheckpointState* state, void*) {
    int32_t result = CHECKPOINT_DONE;
    for (const Device* device : DeviceList()) {
        const AdapterType* const type = device->registration->adapterType;
        if (type == nullptr) {
            continue;
        }
        std::optional<std::string> saved = type->name;
        const std::string key = AdapterTable_InstanceName(*device->adapterClass, device->instance);
        const char* const name = key.c_str();
        const bool isMoved = Checkpoint_String(state, key, &saved);
        if (Checkpoint_IsSaving()) {
            result = isMoved ? result : CHECKPOINT_FAILED;
        } else if (isMoved && *saved != type->name) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.devicePowerOn.otherType)The device \"%s\" was of the type \"%s\" when "
                "the virtual machine was saved, and is now of the type \"%s\". To go on with this "
                "virtual machine, set %s.virtualDev = \"%s\" in its configuration file.\n",
                name, saved->c_str(), type->name, name, saved->c_str());
            result = CHECKPOINT_FAILED;
        }
    }
    return result;
}

constexpr CheckpointGroupOps kTypesCheckpointOps = {
    .checkpoint = CheckpointTypes,
};

void RegisterTypes() {
    auto* const device = new Device("AdapterTypes", &Device_DefaultOps);
    device->checkpointOps = &kTypesCheckpointOps;
    Device_Register(device);
}

bool DevicesForEachDeviceHW4() {
    RegisterTypes();
    HotPlug_PowerOn();
    for (const AdapterClass& row : adapterTable) {
        if (row.functions != nullptr && row.functions->init != nullptr && !row.functions->init()) {
            return false;
        }
    }
    const bool persistent = HWVersionQEV_ConfigGetBool("pci.persistentSlots");
    DeviceSlots_Init(persistent, (Chipset_GetVersion() & CHIPSET_HOTPLUG) != 0);
    if (persistent && !AssignSlots()) {
        return false;
    }
    RemoveStaleSlots(persistent ? Presence::Absent : Presence::All);
    ReportTooNew();
    if (!persistent) {
        return CreateByType();
    }
    const std::vector<AdapterInstance> adapters = ListAdapters(Presence::Present);
    return std::all_of(adapters.begin(), adapters.end(), Create);
}

}  // namespace

AdapterInstance Devices_DescribeAdapter(const AdapterClass& row, int number, Dictionary* settings) {
    AdapterInstance adapter{&row, number, AdapterTable_InstanceName(row, number), nullptr,
                            row.slotFlags};
    const char* typeName = "none";
    if (!row.virtualDevs.empty()) {
        adapter.type =
            AdapterTable_FindType(row, DevicesGetSetting(settings, row.virtualDevs.front().name,
                                                         "%s.virtualDev", adapter.name.c_str()));
    }
    if (adapter.type != nullptr) {
        adapter.flags |= adapter.type->flags;
        typeName = adapter.type->name;
    }
    if (std::string_view(row.name) == "usb" && HWVersionQEV_ConfigGetBool("uhci.pciSlot")) {
        adapter.flags |= ADAPTER_SLOT_PCI;
    }
    if ((adapter.flags & ADAPTER_SLOT_PCI) != 0 && (adapter.flags & ADAPTER_SLOT_PCIE) != 0) {
        Warning("DevicePowerOn: Both PCI and PCIe slots necessary for %s/%s\n", row.name, typeName);
    }
    return adapter;
}

Device* Devices_NextOfClass(const AdapterClass& row, Device* device) {
    do {
        device = DeviceList_Next(device);
    } while (device != nullptr && device->adapterClass != &row);
    return device;
}

bool Devices_ParseAdapterName(const std::string& name, const AdapterClass** row, int* instance) {
    *row = AdapterTable_FindClass(name);
    *instance = 0;
    if (*row != nullptr) {
        return true;
    }
    const size_t digits = name.find_last_not_of("0123456789") + 1;
    if (digits == 0 || digits == name.size() || name[digits - 1] == ':' ||
        !StrUtil_ParseInt32(instance, name.substr(digits))) {
        return false;
    }
    *row = AdapterTable_FindClass(name.substr(0, digits));
    return *row != nullptr;
}

bool Devices_IsInstancePresent(const std::string& className, int instance) {
    const AdapterClass* row = AdapterTable_FindClass(className);
    return row != nullptr && instance >= 0 && instance < row->maxInstances &&
           IsPresent(*row, instance);
}

void Devices_ReportLeftOut(const std::string& name, const char* type) {
    Msg_AppendAndPost(MsgSeverity::Warning,
                      "@&!*@*@(msg.devicePowerOn.leftOut)The virtual machine runs without \"%s\", "
                      "because %s has no device of the type \"%s\".\n",
                      name.c_str(), ProductState_GetName(), type);
}

void Devices_ApplySettings(const Dictionary* settings) {
    Dictionary_Iterate(
        settings,
        [](const std::string& key, const std::string& text, int) {
            ConfigDB_SetText(text.c_str(), "%s", key.c_str());
            return true;
        },
        false);
}

std::string DevicesGetSetting(Dictionary* settings, const char* defaultValue, const char* keyFormat,
                              ...) {
    char key[1024];
    va_list arguments;
    va_start(arguments, keyFormat);
    Str_Vsnprintf(key, sizeof key, keyFormat, arguments);
    va_end(arguments);
    return (settings != nullptr && Dictionary_IsDefined(settings, key)
                ? Dictionary_GetString(settings, defaultValue, "%s", key)
                : ConfigDB_GetString(defaultValue, "%s", key))
        .value_or("");
}

POWERON_ROW(103, "DevicePowerOn", DevicesForEachDeviceHW4, nullptr);
