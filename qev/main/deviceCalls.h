// What the device registry, power-on and hot-plug ask of the device families and of the published
// state. Those layers stand above and define these calls. Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "lib/dict/dictionary.h"
#include "qev/main/hotPlug.h"

struct Device;
struct MsgList;
struct MXUserRecLock;

// --- Published state: devices that clients may connect, and the lights of all ---

void QEVVmdb_RegisterConfigurableDevice(const std::string& name);
void QEVVmdb_UnregisterConfigurableDevice(const std::string& name);
// Publishes a device as connected to `client`, or as disconnected with null. Any thread.
void QEVVmdb_Connect(const std::string& name, const char* client);
// Publishes whether a device could be connected when the guest started: a DeviceConnectResult. Any
// thread.
void QEVVmdb_SetDevPresent(const std::string& name, int connectResult);

void QEVVmdb_AddLED(int id, const std::string& deviceName, int type);  // LEDType
void QEVVmdb_UpdateLED(int id, int state);                             // LEDState
void QEVVmdb_RemoveLED(int id);
unsigned SWBWindow_GetCount();  // the user interface's views of the machine's screens. Any thread.

// --- Platform ---

enum ChipsetVersionFlags : uint32_t {
    CHIPSET_HOTPLUG = 0x1,         // the chipset has slots that can be hot-plugged
    CHIPSET_DEVICE_HOTPLUG = 0x2,  // hot-plugging devices is allowed
    CHIPSET_VCPU_HOTADD = 0x4,
    CHIPSET_VCPU_HOTREMOVE = 0x8,
};
uint32_t Chipset_GetVersion();

// Tells the guest that a device was plugged in, or asks it to give the device up. False when the
// device sits in no slot that can do that.
[[nodiscard]] bool PCI_SendHotPlugEvent(bool add, Device* device);

enum BackdoorCmdFlags : uint32_t {
    BACKDOOR_VM_LOCK = 0x2,        // the handler runs with the VM lock held
    BACKDOOR_ANY_PRIVILEGE = 0x8,  // all guest code may call, also that of nested guests
};
// Serves a command of the guest's backdoor port on the virtual CPU's thread; the result is what the
// guest reads. `isolation` names the setting that forbids the command; it then has no handler.
// `lock` may be null.
using BackdoorHandler = uint32_t (*)(void* data);
void Backdoor_RegisterCommand(int command, const char* isolation, BackdoorHandler handler,
                              void* data, MXUserRecLock* lock, uint32_t flags);
// The calling virtual CPU has asked something that firmware asks while it starts. Nothing happens
// unless it runs firmware: in real mode, with CS 0xF000.
void Backdoor_NoteFirmwareCall();

// --- Disks, USB and network ---

void Disk_CloseAll();
// Adapters count 0 to 3 for scsi0 to scsi3.
int Disk_GetMaxTargetsOnAdapter(int adapter);

enum StorageControllerKind : int {
    STORAGE_CONTROLLER_IDE = 1,
    STORAGE_CONTROLLER_BUSLOGIC = 2,
    STORAGE_CONTROLLER_LSILOGIC = 3,
    STORAGE_CONTROLLER_PVSCSI = 4,
    STORAGE_CONTROLLER_AHCI = 5,
    STORAGE_CONTROLLER_NVME = 6,
    STORAGE_CONTROLLER_UNKNOWN = 9999,
};
// The configured kind of scsi0 to scsi3 and sata0 to sata3, present or not. Any thread.
int SCSI_GetControllerKind(unsigned adapter);
int SATA_GetControllerKind(unsigned adapter);

// Hot-plug of what hangs on an adapter. Both call `done` (may be null) once and take the settings.
void Disk_HotAdd(bool ide, const char* prefix, unsigned bus, unsigned unit, DictionaryPtr settings,
                 bool clean, HotPlugDoneFn done, void* data);
void Disk_HotRemove(bool ide, const char* prefix, unsigned bus, unsigned unit, HotPlugDoneFn done,
                    void* data);
void VUsb_HotAddDevice(const std::string& name, DictionaryPtr settings, bool clean,
                       HotPlugDoneFn done, void* data);
void VUsb_HotRemoveDevice(const std::string& name, HotPlugDoneFn done, void* data);
bool VUsb_IsDeviceName(const std::string& name);
bool VUsb_IsPresent();  // the machine has the first USB controller

enum UsbgAutoConnectEvent : int {
    USBG_DIALOG_CLOSED = 102,
    USBG_DIALOG_OPENED = 103,  // new devices of the host wait until the user has answered
};
void Usbg_NotifyAutoConnectEvent(int event);  // any thread

// Messages of a remote USB device's client: 0, or an error for the client.
int RemoteUSB_HandleDescription(Device* device, uint32_t argument, std::span<const uint8_t> data);
int RemoteUSB_HandleReconnect(Device* device, uint32_t argument, std::span<const uint8_t> data);

// Forgets what the adapter was to do after a migration. Any thread.
void QEVZoradClassEthernet_SetMigrateConnect(int adapter, int value);
