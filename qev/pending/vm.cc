// The machine's record and the device registry until they are built: there is no machine.
#include "qev/main/vm.h"

#include "lib/lock/userLock.h"
#include "qev/main/device.h"
#include "qev/pending/pending.h"

PENDING VM* theCurrentVM = nullptr;

PENDING void Device_LockWithVMLockHeld(MXUserRecLock* lock) {
    if (MXUser_TryAcquireRecLock(lock)) {
        return;
    }
    MXUserRecLock* const vmLock = theCurrentVM->vmLock;
    MXUser_ReleaseRecLock(vmLock);
    if (MXUser_IsCurThreadHoldingRecLock(vmLock)) {
        Device_LockWithVMLockHeld(lock);
    } else {
        MXUser_AcquireRecLock(lock);
    }
    MXUser_AcquireRecLock(vmLock);
}

// Devices aren't kept: nothing powers them off, saves or connects them.
struct DeviceRegistration {};
PENDING Device::Device(std::string deviceName, const DeviceOps* deviceOps)
    : name(std::move(deviceName)), ops(deviceOps) {}
PENDING Device::~Device() = default;
PENDING void Device_Register(Device* device) { delete device; }
PENDING void Device_DefaultPowerOff(Device* device) { delete device; }
