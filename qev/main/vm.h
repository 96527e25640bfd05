// The record of the running virtual machine.
//
// It exists from power-on to power-off; theCurrentVM is null whenever there is no machine. Fields
// are written on the main thread unless they say otherwise. Device modules store their records in
// the platform pointers when they power on and clear nothing: the record goes with the machine.
#pragma once

#include <atomic>
#include <cstdint>

struct CheckpointState;
struct Device;
struct GuestOSRecord;
struct MXUserRecLock;

enum VMRunState : int32_t {
    VM_POWERING_ON = 0,
    VM_RUNNING = 1,
    VM_STOPPED = 2,
    VM_RESET_REQUESTED = 3,
    VM_POWER_OFF_REQUESTED = 4,
    VM_NO_START = 5,  // a module has decided during power-on that the guest doesn't start
    VM_REVERT_REQUESTED = 6,
};

struct VM {
    int32_t id = -1;  // given by the monitor loop
    std::atomic<VMRunState> runState = VM_POWERING_ON;
    bool stdioToDevNull = false;  // the standard descriptors were last redirected to /dev/null

    // "userlevelLock", rank 1000: device state, run-state changes that the main thread makes
    // together with devices, checkpoint steps. Null until the "Mutex" module has powered on.
    MXUserRecLock* vmLock = nullptr;
    // "bigDeviceLock", rank 1101: lent to devices without a lock of their own. Null until then too.
    MXUserRecLock* defaultDeviceLock = nullptr;

    Device* devices = nullptr;  // newest first, see qev/main/device/device.h

    // Platform devices, each set by the module that creates it.
    struct FlashRam* flashRam = nullptr;
    struct PIT* pit = nullptr;
    struct DMA* dma = nullptr;
    struct VGA* vga = nullptr;
    struct HostBridge* hostBridge = nullptr;
    struct PCIBus* pciBus = nullptr;
    struct DiskHandle* disks = nullptr;
    struct ToolsDevice* tools = nullptr;
    struct ExtCfgDevice* extCfgDevice = nullptr;
    struct AcpiNotifyQueue* acpiNotifyQueue = nullptr;
    struct VCPUHotPlug* vcpuHotPlug = nullptr;
    struct DeviceHotPlug* deviceHotPlug = nullptr;
    struct ACPIWake* acpiWake = nullptr;
    struct HotButton* hotButton = nullptr;

    CheckpointState* checkpoint = nullptr;
    int32_t numVCPUs = 0;
    bool mksFlag = false;
    bool restartPending = false;  // this power-on follows a reset, or this stop leads to one
    GuestOSRecord* guestOS = nullptr;
    bool reportedPoweredOn = false;      // QEV_ReportPoweredOn has run
    std::atomic<int32_t> stopCount = 0;  // outstanding stop requests (QEV_StopVCPUs)
};

extern VM* theCurrentVM;

// Null without a machine, and before its locks exist.
inline MXUserRecLock* VM_GetLock() {
    return theCurrentVM == nullptr ? nullptr : theCurrentVM->vmLock;
}
