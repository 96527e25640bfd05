// The device registry.
#include "qev/main/device.h"

#include "lib/lock/userLock.h"
#include "qev/main/vm.h"
#include "qev/pending/pending.h"

// Takes device locks and keeps the current machine's devices in a linked list, newest first.
// Device_LockWithVMLockHeld needs the VM lock held; if the device's lock is busy, it gives up
// every hold before it waits and takes them all back afterwards. What the VM lock guards may thus
// have changed on return. Powering off takes devices from the head of the list until it is empty.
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

// Devices are kept for their power-off only: nothing saves, connects or resets them.
struct DeviceRegistration {
    Device* next;
};
PENDING Device::Device(std::string deviceName, const DeviceOps* deviceOps)
    : name(std::move(deviceName)), ops(deviceOps) {}
PENDING Device::~Device() = default;
PENDING void Device_Register(Device* device) {
    device->registration.reset(new DeviceRegistration{theCurrentVM->devices});
    theCurrentVM->devices = device;
}
// Going by the address of each link treats the head like the others. The device must be
// registered, as the search has no other end.
PENDING void Device_DefaultPowerOffNoFree(Device* device) {
    Device** link = &theCurrentVM->devices;
    while (*link != device) {
        link = &(*link)->registration->next;
    }
    *link = device->registration->next;
    device->registration.reset();
}
// Unlinking comes first, because it reads the device's registration.
PENDING void Device_DefaultPowerOff(Device* device) {
    Device_DefaultPowerOffNoFree(device);
    delete device;
}
PENDING void DevicesPowerOffAll() {
    // The "Mutex" module destroys the lock with this hold.
    if (theCurrentVM->vmLock != nullptr) {
        MXUser_AcquireRecLock(theCurrentVM->vmLock);
    }
    // Each powerOff has to unlink its device, as the default ones do, or the loop never ends.
    while (theCurrentVM->devices != nullptr) {
        theCurrentVM->devices->ops->powerOff(theCurrentVM->devices);
    }
}
PENDING void Devices_Reset(Device*, DeviceDoneFn done) {
    LOG_PENDING_ONCE();
    done(false);
}
PENDING MXUserRecLock* Device_GetDefaultLock() {
    return theCurrentVM == nullptr ? nullptr : theCurrentVM->defaultDeviceLock;
}
