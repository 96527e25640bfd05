// The adapters that a virtual machine can have: classes, their types and what may hang on them.
//
// The table is data for whoever checks, upgrades or powers on a machine's devices: the rules of
// virtual hardware versions read it, and power-on and hot-plug walk it
// (qev/main/device/devicePowerOn.h). It never changes. Rows are defined in adapterTable.def; the
// device modules bring the functions, so a class or type whose module isn't built has none.
//
// An instance is named by its class alone where there can be only one ("svga"), else by class and
// number ("scsi3"); its children by instance and number ("scsi3:1").
#pragma once

#include <cstdint>
#include <span>
#include <string>

struct Device;

// The kind of slot that an adapter needs, and whether it can come and go while the guest runs. The
// flags of a class and of the instance's type count together.
enum AdapterSlotFlags : uint32_t {
    ADAPTER_SLOT_PCI = 0x1,  // a conventional slot
    ADAPTER_HOTPLUG = 0x2,
    ADAPTER_SLOT_PCIE = 0x4,
};

// The products that offer an adapter.
enum AdapterProducts : int32_t {
    ADAPTER_PRODUCT_HOSTED = 0x2,  // this one
    ADAPTER_PRODUCT_BARE_METAL = 0x4,
};

// What a device module does for its adapters. Main thread; failures append messages.
struct AdapterFunctions {
    // Called once in each power-on, before any adapter is created. A class's only; may be null.
    bool (*init)();
    // Creates and registers an adapter. A class whose types differ in this leaves it to them.
    // *device may stay null on success.
    bool (*create)(const std::string& name, int instance, Device** device);
    // Creates what hangs on an adapter. Null where nothing does.
    bool (*createChild)(const std::string& name, int child, Device* parent, Device** device);
};

struct AdapterType {
    const char* name;  // the value of "NAME.virtualDev"
    uint32_t flags;    // AdapterSlotFlags
    int32_t minHWVersion;
    int32_t productMask;                // AdapterProducts
    const AdapterFunctions* functions;  // null while the type isn't built
};

// A value of "NAME:CHILD.deviceType".
struct AdapterChildType {
    const char* name;
    int32_t minHWVersion;
    int32_t productMask;
};

struct AdapterClass {
    const char* name;
    int32_t fixedCount;  // instances below this number are always there
    uint32_t slotFlags;  // AdapterSlotFlags
    int32_t maxInstances;
    int32_t childCount;  // per instance; -1: as many as the instance has targets
    int32_t minHWVersion;
    int32_t productMask;
    std::span<const AdapterType> virtualDevs;      // the first is the default; may be empty
    std::span<const AdapterChildType> childTypes;  // may be empty
    const AdapterFunctions* functions;             // null while the class isn't built
};

// In the order in which adapters are created.
extern const std::span<const AdapterClass> adapterTable;

// Null when there is no class or type of that name; compared without regard to case.
const AdapterClass* AdapterTable_FindClass(const std::string& name);
const AdapterType* AdapterTable_FindType(const AdapterClass& row, const std::string& name);

std::string AdapterTable_InstanceName(const AdapterClass& row, int instance);
