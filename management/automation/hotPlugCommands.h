// Adding devices to the running machine, and removing them, as clients describe them: by a type and
// properties (lib/mirraneMsg/jolProperties.h) of the device and of what backs it.
//
// Main thread.
#pragma once

#include <cstdint>

#include "lib/mirraneMsg/jolPropertyList.h"
#include "qev/main/device/hotPlug.h"

enum VMAutomationDeviceType : int32_t {
    JOL_DEVICE_SCSI_CONTROLLER = 20,
    JOL_DEVICE_USB_CONTROLLER = 22,
    JOL_DEVICE_XHCI_CONTROLLER = 23,
    JOL_DEVICE_SATA_CONTROLLER = 24,
    JOL_DEVICE_DISK = 50,
    JOL_DEVICE_CDROM = 51,
    JOL_DEVICE_GENERIC_SCSI = 53,
    JOL_DEVICE_NIC = 54,
    JOL_DEVICE_SOUND_ES1371 = 58,
    JOL_DEVICE_PCI_PASSTHRU = 62,
    JOL_DEVICE_VMCI = 63,
    JOL_DEVICE_SOUND_HD_AUDIO = 64,
};
enum VMAutomationBackingType : int32_t {
    JOL_BACKING_HOST_DEVICE = 101,  // or a raw disk
    JOL_BACKING_FILE = 103,
    JOL_BACKING_NETWORK = 105,
    JOL_BACKING_SWITCH_PORT = 111,
};

// Errors of these commands alone; their text is that of JOL_E_FAIL.
inline constexpr auto kUsbHostNotPresent = static_cast<JolError>(12000);
inline constexpr auto kDeviceNotFound = static_cast<JolError>(12001);
inline constexpr auto kNoFreeSlot = static_cast<JolError>(12002);  // or the device is there already
inline constexpr auto kUsbHostStays = static_cast<JolError>(12003);

// Where a new device is: the controller and the unit of a disk, or the number of an adapter.
struct VMAutomationSlot {
    int32_t bus = -1;
    int32_t unit = -1;
};

// With JOL_OK `done` answers, perhaps before these return; it isn't called otherwise. `slot` is
// filled before.
[[nodiscard]] JolError VMAutomationHotAddDeviceImpl(int32_t type, const JolPropertyList& device,
                                                    int32_t backingType,
                                                    const JolPropertyList& backing,
                                                    HotPlugDoneFn done, void* data,
                                                    VMAutomationSlot* slot);
[[nodiscard]] JolError VMAutomationHotRemoveDeviceImpl(int32_t type, const JolPropertyList& device,
                                                       HotPlugDoneFn done, void* data);
