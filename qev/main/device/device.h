// Devices: everything that is powered off, checkpointed, connected, reset or hot-removed.
//
// Each device and each module with a power-off has one record on the machine's list. Power-off
// walks the list newest first.
//
// The list changes on the main thread only; any thread may look devices up. A device found by a
// virtual CPU's thread stays valid until that thread returns to the guest: devices leave a running
// machine only while its virtual CPUs are paused. Device functions are called under the device's
// lock where they say so, on the main thread or, when the guest asks, on a virtual CPU's.
//
// Lock order: a thread that holds the VM lock (rank 1000) takes a device lock of a lower rank only
// through Device_Lock or Device_LockWithVMLockHeld. While these wait, they give up the VM lock, and
// the default device lock too, with which clients' operations run.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qev/checkpoint/checkpoint.h"

struct AdapterClass;
struct DeviceRegistration;
struct MXUserRecLock;
struct ZoradClass;

// What connecting or disconnecting a device came to; any other value is a failure.
enum DeviceConnectResult : int32_t {
    DEVICE_CONNECT_DONE = 200,
    DEVICE_CONNECT_NOT_CONNECTABLE = 201,
    DEVICE_CONNECT_BLOCKED = 202,  // by the machine's policy
    DEVICE_CONNECT_LATER = 203,    // the request completes later
};

struct Device;
// Draws `device` into the hot removal that is being prepared: its own hotRemoveEarly is called,
// and *proceed set. Does nothing when the device's removal was requested before.
using DeviceHotRemoveMarkFn = void (*)(bool* proceed, Device* device);
using DeviceDoneFn = void (*)(bool ok);

// The operations of a kind of device.
struct DeviceOps {
    // Powers the device off, or takes it out of the running machine: undoes the registration
    // (normally through one of the default functions below) and frees the record. Never null.
    void (*powerOff)(Device* device);
    // The guest starts running, or the device has just been added to it. Locked. May be null.
    void (*postPowerOn)(Device* device);
    // Back to the state after power-on. Locked, the virtual CPUs are paused. May be null.
    void (*reset)(Device* device);
    // First step of a hot removal: may draw in further devices through `mark`, or clear *proceed to
    // leave the removal to the next one. May be null.
    void (*hotRemoveEarly)(DeviceHotRemoveMarkFn mark, bool* proceed, Device* device);
    // Connects or disconnects the device's backing. Locked. Null for devices that can't be.
    DeviceConnectResult (*connect)(Device* device, bool on);
    // Connects the device to a remote client's backing, or disconnects it from there. Locked. Null
    // for devices that remote clients can't back.
    DeviceConnectResult (*connectAux)(Device* device, bool on);
    // Data from the remote client (qev/main/device/remoteDevice.h): 0, or an error for the client.
    // Null together with connectAux.
    int (*remoteData)(Device* device, uint32_t argument, std::span<const uint8_t> data);
};

// A device's own state derives from this record.
struct Device {
    Device(std::string name, const DeviceOps* ops);
    virtual ~Device();
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    const std::string name;  // "ethernet0": also the name of its checkpoint group
    const DeviceOps* ops;
    const CheckpointGroupOps* checkpointOps = nullptr;  // null: nothing to save
    uint64_t checkpointBytes = 0;  // what its group counts towards the progress of a save
    std::optional<std::string> clientString;  // published with the connected state
    MXUserRecLock* lock = nullptr;            // borrowed, or owned by the device's kind
    bool lockAfterVMLock = false;             // may be taken with the VM lock held

    // The module that clients see the device as, while it is registered, and what the management
    // server (qev/zorad) keeps for it.
    const ZoradClass* zoradClass = nullptr;
    void* zoradFields = nullptr;
    std::atomic<bool> zoradNotify = false;  // a client waits for a change of the fields

    // An adapter's place in the adapter table, set when power-on or hot-plug has created it.
    const AdapterClass* adapterClass = nullptr;
    uint8_t instance = 0;

    std::unique_ptr<DeviceRegistration> registration;  // the registry's; null while unregistered
};

// Puts the device at the head of the machine's list, or right behind `parent`. The record belongs
// to itself: its powerOff frees it.
void Device_Register(Device* device);
void Device_RegisterAfter(Device* device, Device* parent);

// Takes the device off the list and powers it off.
void Device_Remove(Device* device);

// For powerOff functions: undo the registration; undo it and delete the record; and destroy the
// device's own lock as well.
void Device_DefaultPowerOffNoFree(Device* device);
void Device_DefaultPowerOff(Device* device);
void Device_DefaultPowerOffWithLock(Device* device);

// For records that are only there to be published: Device_DefaultPowerOff and nothing else.
extern const DeviceOps Device_DefaultOps;

// Powers every device off, newest first. Takes the VM lock, which the module that made it destroys
// on the way.
void DevicesPowerOffAll();

// The device of that name, compared without regard to case, or null.
Device* Device_Lookup(const std::string& name);

bool Device_IsConnected(const Device* device);
bool Device_RemovalRequested(const Device* device);

// Both do nothing without a device or when it has no lock.
void Device_Lock(Device* device);
void Device_Unlock(Device* device);
// For devices without a lock of their own. Null before the machine's locks exist.
MXUserRecLock* Device_GetDefaultLock();
// Takes a device lock on a thread that holds the VM lock. A lock ranked below the VM lock is waited
// for with the VM lock and the default device lock released. They are held again, to the same
// depth, on return; what they guard may have changed.
void Device_LockWithVMLockHeld(MXUserRecLock* lock);

// Connect or disconnect as a client or the guest asks; a failure is reported to the user from the
// poll loop.
DeviceConnectResult Device_Connect(Device* device, bool on);
DeviceConnectResult Device_ConnectByName(const std::string& name, bool on);
// Records and publishes a connected state that the device has reached by itself.
void DeviceSetConnected(Device* device, bool on);
void Device_NotifyClientChange(Device* device, const std::optional<std::string>& client);
// Whether the state differs from the one that the clients' device editor has last noted.
bool Device_ConnectStateDiffers(const Device* device);

struct DeviceConnectable {
    std::string name;
    bool connected;
};
std::vector<DeviceConnectable> Device_ListConnectable(size_t max);

// A device created while the guest runs: does for it what the start of the guest did for others.
void Device_PostHotAdd(Device* device);
// Requests that the running machine gives the device up; asynchronous. Tries again every 3 seconds
// while the machine can't be stopped for it.
void Device_HotRemove(Device* device);

// Resets one device, or with null all devices and the virtual CPUs; `done` is called from the poll
// loop.
void Devices_Reset(Device* device, DeviceDoneFn done);
void Devices_ResetAll(DeviceDoneFn done);
bool Devices_IsResetting();

// Called by the monitor loop when the guest starts running.
void Devices_PostPowerOn();
void Devices_ZoradRefreshAll();
