// PCI: the tree of buses, their slots and the functions in them, and the way of the guest's
// configuration accesses to those functions.
//
// This module holds nobody's configuration space. A device keeps its own (pciRegs.h), answers
// accesses in its handler, and leaves the common capabilities to pciCap.h and pciMsix.h:
//
//     void AccessConfig(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context);
//     function = PCI_RegisterDevice(AccessConfig, card, card, &line, PCIHandle::Dynamic(&id));
//     IntrSource_Init(&card->interrupt, line, id);
//
// A BDF is bus << 8 | device << 3 | function. A slot number, as "NAME.pciSlotNumber" holds it, is
// the bus's index << 5 | device; the index stays the same however the guest numbers the buses.
//
// Everything exists from the power-on of "PCI" to the machine's power-off. Buses, slots and
// functions come and go on the main thread, while no virtual CPU runs guest code; the other calls
// may be made on those of virtual CPUs, too. The PCI lock is the default device lock.
#pragma once

#include <cstdint>
#include <string>

#include "devices/pci/pciRegs.h"
#include "qev/calls/pci.h"

struct CheckpointState;
struct Device;
struct MXUserRecLock;
struct PCIBus;
struct PCISlot;

inline constexpr uint32_t kPCIDevicesPerBus = 32;
inline constexpr uint32_t kPCIFunctionsPerSlot = 8;

constexpr uint16_t PCI_BDF(uint32_t bus, uint32_t device, uint32_t function) {
    return static_cast<uint16_t>(bus << 8 | device << 3 | function);
}

// ---- Functions ---------------------------------------------------------------------------------

// Reads or writes the dword at PCI_DwordOffset(address). On a virtual CPU's thread, with the VM
// lock and the function's lock held. PCI_GetIntxRoute reads through it, too, with its caller's
// locks.
using PCIConfigAccessFn = void (*)(uint32_t address, PCIConfigFlags flags, uint32_t* value,
                                   void* context);
// The function's option ROM initialises; the result goes back to it. The owner is locked.
using PCIOptionROMInitFn = uint32_t (*)(void* context);

// Only this module changes the record.
struct PCIFunction {
    PCIConfigAccessFn handler;
    void* context;
    Device* owner;
    MXUserRecLock* lock;  // the owner's when the function was registered, or the default one
    PCIOptionROMInitFn optionROMInit;
    PCISlot* slot;
    uint8_t number;
    uint64_t monitorHandler;  // 0: none
    uint32_t monitorData;
    uint32_t handle;  // 0: none
};

// A function that reads and writes guest memory or sends interrupt messages has a handle, 1 to 69:
// its requester id for physMemHandle.h and intrSource.h.
struct PCIHandle {
    static constexpr PCIHandle None() { return {0, nullptr}; }
    static constexpr PCIHandle Fixed(uint32_t number) { return {number, nullptr}; }  // 1 to 11
    static constexpr PCIHandle Dynamic(uint32_t* place) { return {0, place}; }

    uint32_t fixed;
    uint32_t* dynamic;  // gets the next free one
};

// The slot that the device's "NAME.pciSlotNumber" names, else the first free one of the kind. Null
// when there is none; the user has been told.
PCISlot* PCI_AllocSlot(const std::string& deviceName);
PCISlot* PCI_AllocPCIeSlot(const std::string& deviceName);
PCISlot* PCI_ClaimSlot(PCIBus* bus, uint32_t device);  // null when it is taken
void PCI_FreeSlot(PCISlot* slot);                      // and the functions that are still in it

// The owner's lock must be set by now. Null, with a line in the log, when the number is taken or
// the machine has too many functions.
PCIFunction* PCI_RegisterFunction(PCISlot* slot, uint32_t number, PCIConfigAccessFn handler,
                                  void* context, Device* owner, PCIHandle handle);
// These take a slot, too, and register its function 0. `*line` gets PCI_GetIntxRoute, so the
// handler must be ready to be called.
PCIFunction* PCI_RegisterFunctionAtSlot(PCIBus* bus, uint32_t device, PCIConfigAccessFn handler,
                                        void* context, Device* owner, PCIHandle handle);
PCIFunction* PCI_RegisterDevice(PCIConfigAccessFn handler, void* context, Device* owner,
                                uint32_t* line, PCIHandle handle);
PCIFunction* PCI_RegisterPCIeDevice(PCIConfigAccessFn handler, void* context, Device* owner,
                                    PCIHandle handle);

void PCI_UnregisterFunction(PCIFunction* function);
void PCI_UnregisterFunctionAndSlot(PCIFunction* function);
// The same for the device's first function; only logs when it has none.
void PCI_UnregisterDevice(Device* owner);

void PCI_SetOptionROMInitHook(PCIFunction* function, PCIOptionROMInitFn hook);
// Configuration accesses reach that function of the monitor first (MONITOR_CONFIG_HANDLER in
// monitor/devices/halves.h). `callback` is from SCB_GetHandle, `data` from SharedArea_GetRef.
void PCI_SetMonitorConfigHandler(PCIFunction* function, uint32_t callback, uint32_t data);

// The interrupt line, 16 to 19, behind the pin that the function's header names; kIntrNoLine
// without one.
uint32_t PCI_GetIntxRoute(const PCIFunction* function);

// Has the device reset, later and while the machine is paused.
void PCI_ResetDevice(Device* device);

// Saves or restores the fields that the guest can change, the subsystem ids and the interrupt pin.
// False when the capability pointer and the status register disagree.
[[nodiscard]] bool PCI_CheckpointConfigHeader(CheckpointState* state, PCIConfigHeader* header);

// ---- Lookups -----------------------------------------------------------------------------------

PCIFunction* PCI_FindFunctionByDevice(const Device* owner);  // the first one, or null
// Where there is no function, one of the device "PCI" stands in, which reads as all ones.
PCIFunction* PCI_LookupFunction(uint32_t bdf);
// The owner's name; `*instance` gets its instance number.
const std::string& PCI_GetDeviceAt(const PCIBus* bus, uint32_t device, uint32_t function,
                                   uint8_t* instance);
uint16_t PCI_GetBdf(const PCIFunction* function);
int32_t PCI_GetBdfByDeviceName(const std::string& name);  // regardless of case; -1: none
// The BDF under which the function's requests arrive: behind a conventional bridge, the bridge's.
uint16_t PCI_GetBdfByHandle(uint32_t handle);

// ---- Buses -------------------------------------------------------------------------------------

enum class PCIBusKind : uint8_t { Root = 1, Bridge = 2, RootPort = 3 };

// Tells a bridge of a slot of its secondary bus. Without `isEvent` the slot's record has only been
// made or freed; with it, the guest is to hear of it. The answer goes to whoever sent the event.
using PCIHotPlugNotifyFn = bool (*)(void* data, uint32_t device, bool present, bool isEvent);

// The bus lasts as long as the machine. It has no slots to give out, and can't be reached before
// it has a number. `bridge` is null for the root bus.
PCIBus* PCI_CreateBus(PCIFunction* bridge, uint32_t index, PCIBusKind kind);
// While another bus has that number, this one can't be reached. Takes the PCI lock.
void PCI_SetBusNumber(PCIBus* bus, uint8_t number);
uint8_t PCI_GetBusNumber(const PCIBus* bus);
PCIBus* PCI_GetRootBus();

enum class PCISlotKind { Conventional, Express };
// Bit d: PCI_AllocSlot or PCI_AllocPCIeSlot may give out device d.
void PCI_SetSlotMask(PCIBus* bus, uint32_t mask, PCISlotKind kind);

// ---- Hot plug ----------------------------------------------------------------------------------

void PCI_SetHotPlugCallback(PCIBus* bus, PCIHotPlugNotifyFn notify, void* data);  // or null

// False when the function's bus can't tell the guest.
bool PCI_SendHotAddEvent(const PCIFunction* function);
bool PCI_SendHotRemoveEvent(const PCIFunction* function);
// The guest has ejected the slot: its devices go. Any values are accepted. With the VM lock held.
void PCI_HotRemoveSlot(PCIBus* bus, uint32_t device);

// The number by which the firmware knows the bridge above a bus; -1 for the root bus.
int32_t PCI_GetBridgeId(const PCIBus* bus);
PCIBus* PCI_GetBridgeBusById(int32_t id);  // null when there is no such bridge

// A power-management event of the function: the root port above it, if any, tells the guest. Takes
// the PCI lock.
void PCI_SignalPME(const PCIFunction* function);

// ---- The PCI Express configuration window ------------------------------------------------------
//
// For the host bridge and the firmware's services, with the PCI lock held.

// Bit 0 enables the window, bits 1 to 3 halve its 256 MB that many times, the rest is its address.
void PCI_SetPCIeBase(uint32_t value);
void PCI_LockPCIeBase();
void PCI_UnlockPCIeBase();
bool PCI_IsPCIeBaseLocked();
bool PCI_PCIeBaseLockChanged();  // since the last checkpoint
void PCI_CheckpointPCIeBaseLock(CheckpointState* state);
