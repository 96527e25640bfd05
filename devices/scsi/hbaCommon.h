// What all storage controllers share beside the path of their commands: the table of adapters,
// targets that come and go, and settings.
//
// With the VM lock held. Calls that change a bus take its adapter's lock.
#pragma once

#include <cstdint>
#include <optional>

#include "devices/scsi/scsi.h"
#include "qev/main/device/hotPlug.h"

struct MXRecLock;
struct OPROM;
struct PCIConfigHeader;

// The id that a parallel SCSI adapter has itself on its bus.
inline constexpr uint32_t kSCSIAdapterTarget = 7;

// ---- Adapters ----------------------------------------------------------------------------------

uint32_t HBACommon_AdapterIndex(StorageKind kind, uint32_t number);

// Gives the adapter its lock over the shared record, and its bus, and enters it in the table.
void HBACommon_RegisterAdapter(HBAAdapter* adapter, MXRecLock* lock, uint32_t lockRank);
// Ends its commands and destroys its bus. The lock stays until the machine has powered off.
void HBACommon_UnregisterAdapter(HBAAdapter* adapter);

HBAAdapter* HBACommon_GetAdapter(uint32_t index);  // null when there is none
bool HBACommon_IsAdapterPresent(StorageKind kind, uint32_t number);
// Calls `function(data, disk)` for each of the adapter's disks. For DeviceOps::hotRemoveEarly: they
// leave the machine together.
void HBACommon_ForEachDisk(DeviceHotRemoveMarkFn function, bool* data, Device* adapter);

// Asks the user about SCSI devices that can't work. False stops the power-on.
bool HBACommon_PowerOnCheck();

// ---- Targets -----------------------------------------------------------------------------------

// Creates what the configuration has at that id. Null when there is nothing, or with a pending
// message when it can't be created.
SCSIDevice* HBACommon_CreateTarget(HBAAdapter* adapter, uint32_t target);

// Register halves hear of hot-plugging through this message on their adapter's channel.
inline constexpr uint16_t kHBAHotPlugMessage = 100;
enum HBAHotPlugKind : uint32_t { HBA_HOTPLUG_ADD = 1, HBA_HOTPLUG_REMOVE = 2 };
struct HBAHotPlugMessage {
    uint32_t target;
    uint32_t reserved;
    HBAHotPlugKind kind;
};
// False for an adapter that has no such channel.
bool HBACommon_NotifyHotPlug(const HBAAdapter* adapter, uint32_t target, HBAHotPlugKind kind);

// The disk exists and is configured. False, logged, when it can't be attached. Main thread.
[[nodiscard]] bool HBACommon_HotAddTarget(StorageKind kind, uint32_t number, uint32_t target);

// Has the controller give the target up; `done` (may be null) is called from the poll loop when it
// has gone. False, with a message and without `done`, when there is no such target. Main thread.
[[nodiscard]] bool HBACommon_HotRemoveTarget(MsgList* messages, StorageKind kind, uint32_t number,
                                             uint32_t target, HotPlugDoneFn done, void* data);
// For the controller, when the guest has let go: the target leaves the bus now, and its disk and
// settings the machine from the poll loop. False when there is none.
bool HBACommon_RemoveTarget(HBAAdapter* adapter, uint32_t target);
// The disk goes, and its target with it, if one is left.
void HBACommon_DetachDisk(const DiskHandle* disk);

// ---- Disks -------------------------------------------------------------------------------------

enum HBADiskError : uint32_t {
    HBA_DISK_OUT_OF_SPACE = 0,
    HBA_DISK_CORRUPT_REDO_LOG = 1,
    HBA_DISK_LOCK_LOST = 2,
};
// Tells the user, and ends the process unless the request is to be tried again. `device` may be
// null.
void HBACommon_DiskErrorDialog(const SCSIDevice* device, HBADiskError error);
// The guest writes the target's disk for the first time.
void HBACommon_HandleFirstWrite(const HBAAdapter* adapter, uint32_t target);

// ---- Option ROMs -------------------------------------------------------------------------------

// For PCI_SetOptionROMInitHook: gives the adapter's disks to its ROM, which is running on this
// virtual CPU, and the adapter's ports to its EBX. The answer is the ROM's, all ones for one that
// doesn't keep to the tables of hbaOptionROM.cc.
uint32_t HBACommon_OPROMInit(const HBAAdapter& adapter, const OPROM* rom,
                             const PCIConfigHeader& header);

// ---- Settings ----------------------------------------------------------------------------------

const char* HBACommon_GetProductName(uint32_t adapterIndex);  // of its disks, for firmware

// The SAS address of a SCSI adapter: the configured one, or a new one, which is stored.
std::optional<uint64_t> HBACommon_GetSASWWID(uint32_t adapterIndex);
