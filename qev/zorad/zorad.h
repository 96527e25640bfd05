// The management server: the modules of the machine that clients can ask and command.
//
// A module ("Serial", "PowerState") has fields, which show its state, and operations. Its class
// does for it what a client's request needs; the device that stands for the module points to the
// class:
//
//     device->zoradClass = &_zoradclass_Serial;
//     Device_Register(device);       // from here on clients reach the module
//     Zorad_RefreshDevice(device);   // publishes its fields
//
// Clients send commands through the tree database, by writing to "qev/zorad/cmd/##/op", or over a
// socket (qev/zorad/zoradTransport.h). How a command is answered: qev/zorad/zoradRequest.h.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "qev/zorad/zoradRequest.h"

struct Device;
struct VmdbUpdate;

// A module's class. Main thread, unless said otherwise.
struct ZoradClass {
    const char* name;  // of the module; one device at a time can have it
    // At the device's registration, and at its power-off: call the two functions below.
    void (*attach)(Device* device);
    void (*detach)(Device* device);
    // Carry out an operation, for a client of the tree database or for one of the socket. The
    // latter may also name "queryFields". The request's device has this class.
    void (*vmdbDispatch)(std::string_view operation, const ZoradRequest& request);
    void (*transportDispatch)(std::string_view operation, const ZoradRequest& request);
    // Takes the device's current state into the fields and publishes them. Any thread.
    void (*refresh)(Device* device);
};

// ---- Devices ---------------------------------------------------------------------------------

// Makes the module known to clients, and forgets it: requests that are still open are answered
// "not available". `fields` is the class's own record, and stays its own.
void Zorad_FieldsAttach(Device* device, void* fields);
void Zorad_FieldsDetach(Device* device);
// The record; null while the device isn't attached. Any thread.
void* Zorad_GetFields(const Device* device);

// The device of the module, or null. Any thread.
Device* Zorad_LookupDevice(std::string_view module);
// Calls the class's refresh; does nothing without a class. Any thread.
void Zorad_RefreshDevice(Device* device);
// The device's own lock; nothing for a device without one.
void Zorad_LockDevice(Device* device);
void Zorad_UnlockDevice(Device* device);

// Whether changed fields go into the tree database. They always do unless a setting turns it off,
// and then as long as no client is connected by socket. Any thread.
bool Zorad_PublishesToVmdb();
// The module's fields have changed: tells the clients that have asked to hear of the next change.
// Any thread.
void Zorad_NotifyChange(Device* device);

// ---- Commands --------------------------------------------------------------------------------

// Carries out the commands that clients have written to "qev/zorad/cmd/##/op": a callback for that
// path of the tree database.
void Zorad_CmdCb(void* clientData, std::span<const VmdbUpdate> updates);
