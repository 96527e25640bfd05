/*
 * Adds the pciPassthru adapter class and its types to the power-on tables. Types that would need a
 * device of the host lead to small creators that log a line of their own and then share one
 * message to the user through Refuse, which returns false for them. The vmiop type alone leads to
 * a real creator, PCIPlugin_Create. Clients read the adapters through the zorad table, whose
 * getter builds its list anew from the registered devices and their configuration.
 */
#include "devices/pcipassthru/pciPassthru.h"

#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/calls/pci.h"
#include "qev/main/device/device.h"
#include "zorad/modules/PCIPassthru.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "devices/pcipassthru/pciPassthruStubs"

namespace {

constexpr int kMaxAdapters = 16;

// ---- Types that this product doesn't have ------------------------------------------------------

bool Refuse(const std::string& name) {
    Msg_AppendFormatted(
        "@&!*@*@(msg.pciPassthru.notAvailable)%s can't give the host's PCI devices to virtual "
        "machines. Remove \"%s\" from the virtual machine.\n",
        ProductState_GetName(), name.c_str());
    return false;
}

bool RefuseHostDevice(const std::string& name, int, Device**) {
    Warning("PCI passthru is not available in this product\n");
    return Refuse(name);
}

bool RefuseQevPy(const std::string& name, int, Device**) {
    Log("QevPy: not enabled\n");
    return Refuse(name);
}

bool PCIPassthru_CreatePCIEPoolAdapter(const std::string& name, int, Device**) {
    Warning("%s: Creation of pciPassthru pool backed device not allowed.\n", __func__);
    return Refuse(name);
}

// ---- The module for clients --------------------------------------------------------------------

void GetFields(Device*, PCIPassthruFields* fields) {
    // The list is built from nothing, so a repeated call doesn't show an adapter twice.
    fields->perDevice.clear();
    for (int i = 0; i < kMaxAdapters; i++) {
        const std::string name = "pciPassthru" + std::to_string(i);
        // Adapters without a registered device are left out, so a position in perDevice isn't an
        // adapter's number: with pciPassthru2 alone it is entry 0, and just its label tells which
        // one it is.
        if (Device_Lookup(name) != nullptr) {
            fields->perDevice.push_back(
                {.label = name,
                 .pciSlotNumber = ConfigDB_GetInt32(-1, "%s.pciSlotNumber", name.c_str()),
                 .virtualDev = PCIPassthruFields::PASSTHRU_VIRTUALDEV_VMIOP,
                 .vgpu = ConfigDB_GetString(nullptr, "%s.vgpu", name.c_str())});
        }
    }
}

bool PCIPassthruClass_Create() {
    auto* const device = new Device("PCIPassthruClass", &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    // The lock and the class have to be in place before Device_Register makes the device known.
    device->zoradClass = PCIPassthru_GetZoradClass();
    Device_Register(device);
    PCIPassthru_Publish();
    return true;
}

bool PowerOn() { return true; }  // nothing has to be there before the adapters

}  // namespace

const ZoradVTable_PCIPassthru _zoradvtable_PCIPassthru = {.fieldsGet = GetFields};

POWERON_ROW(90, "PCIPassthru", PowerOn, nullptr);
ADAPTER_CLASS_FUNCTIONS(pciPassthru, PCIPassthruClass_Create, nullptr, nullptr);
ADAPTER_TYPE_FUNCTIONS(pciPassthru, pciExpress, RefuseHostDevice, nullptr);
ADAPTER_TYPE_FUNCTIONS(pciPassthru, pci, RefuseHostDevice, nullptr);
ADAPTER_TYPE_FUNCTIONS(pciPassthru, vmiop, PCIPlugin_Create, nullptr);
ADAPTER_TYPE_FUNCTIONS(pciPassthru, qevPy, RefuseQevPy, nullptr);
ADAPTER_TYPE_FUNCTIONS(pciPassthru, pciePool, PCIPassthru_CreatePCIEPoolAdapter, nullptr);

// No device of the host has mappings of guest memory, or base registers.
bool PCIPassthru_IsActive() { return false; }
void PCIPassthru_SuspendDMAMaps(PCIPassthruDMAMaps) { NOT_IMPLEMENTED(); }
std::optional<uint64_t> PCIPassthru_GetActualBAR(uint32_t) { return {}; }
