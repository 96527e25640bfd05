// What the parts of the device registry share.
#pragma once

#include <atomic>
#include <cstdint>

#include "lib/user/msgList.h"
#include "qev/main/device/device.h"

struct AdapterType;
struct RemoteDeviceConnection;

enum class DeviceRemoval : int32_t {
    Present = 0,
    Requested = 1,
    Removed = 2,  // out of the machine, still to be powered off: lookups and walks pass it over
};

struct DeviceRegistration {
    std::atomic<bool> connected = false;
    // It should have been connected when the guest started, but couldn't be. Checkpoints hold it as
    // connected, so that the next start tries again.
    std::atomic<bool> failedToConnect = false;
    bool connectedMirror = false;  // as the clients' device editor last noted it
    bool checkpointRegistered = false;
    const AdapterType* adapterType = nullptr;  // of an adapter whose class has several
    std::atomic<DeviceRemoval> removalState = DeviceRemoval::Present;
    // The client that backs the device; borrowed. Guarded by the default device lock.
    RemoteDeviceConnection* remoteConnection = nullptr;
    Device* next = nullptr;  // guarded by "deviceListLock"
};

// The record behind `device`, or the first one with null, without those that have been removed;
// null at the end. A walk goes on where it was while devices come and go, as long as the device
// that it is on stays.
Device* DeviceList_Next(const Device* device);

struct DeviceListEnd {};
struct DeviceListIterator {
    Device* device;
    Device* operator*() const { return device; }
    void operator++() { device = DeviceList_Next(device); }
    bool operator!=(DeviceListEnd) const { return device != nullptr; }
};
// for (Device* device : DeviceList()) ...
struct DeviceList {
    DeviceListIterator begin() const { return {DeviceList_Next(nullptr)}; }
    DeviceListEnd end() const { return {}; }
};

// Holds a device's lock until the end of a scope.
class [[nodiscard]] DeviceLockScope {
  public:
    explicit DeviceLockScope(Device* device) : device_(device) { Device_Lock(device); }
    ~DeviceLockScope() { Device_Unlock(device_); }
    DeviceLockScope(const DeviceLockScope&) = delete;
    DeviceLockScope& operator=(const DeviceLockScope&) = delete;

  private:
    Device* device_;
};

// Takes a device off the list, if it is there, and leaves its registration.
void DeviceList_Unlink(Device* device);

void Device_UnregisterCheckpoint(Device* device);

// Marks the "devices" checkpoint group as changed.
void Devices_NoteChanged();
// The group's part about resets that the guest has asked for but the machine hasn't begun: they
// follow a resume. A machine starts without any.
void DevicesCheckpointResets(CheckpointState* state);
void DevicesForgetResets();

// The calling thread's pending messages as a list that MsgList_Append can go on with.
MsgList Devices_TakeMessages();
