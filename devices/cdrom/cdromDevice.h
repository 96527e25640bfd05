// A CD-ROM drive of the machine, on whatever controller: the half of its disk handle that connects
// a backing, and that shows the guest over several polls what a real drive shows when a disc comes
// or goes.
//
// Everything is called with the VM lock held.
#pragma once

#include <cstdint>
#include <string>

#include "lib/cdromlib/cdrom.h"
#include "qev/main/device/device.h"

struct DiskHandle;

// For the disk layer. Init reads the settings, at each power-on.
void CDROMDevice_Init();
void CDROMDevice_Create(DiskHandle* disk);
void CDROMDevice_Close(DiskHandle* disk);  // whatever the guest has locked; frees the half
[[nodiscard]] bool CDROMDevice_Checkpoint(CheckpointState* state, DiskHandle* disk);
void CDROMDevice_Drain(DiskHandle* disk);

// What the settings name, or the installer of the guest's tools. A failure leaves messages pending.
DeviceConnectResult CDROMDevice_Connect(DiskHandle* disk);
// DEVICE_CONNECT_LATER when the guest has locked the tray and the user leaves it at that.
DeviceConnectResult CDROMDevice_Disconnect(DiskHandle* disk);
// The same for the disc of a remote client.
DeviceConnectResult RemoteCDROMQEV_ConnectCallback(DiskHandle* disk, bool on);

// Like CDROM_ProcessCommand, with the drive of the disk's handle.
void CDROMDevice_ProcessCommand(DiskHandle* disk, CDROMCommand* command);
CDROMHandle* CDROMDevice_GetHandle(const DiskHandle* disk);  // for the library's log; may be null
// After a command: disconnects the drive, from the poll loop, if the user has chosen so meanwhile.
void Disk_CDROMCheckDisconnect(DiskHandle* disk);

// Opens the tray of the first drive of the host that is connected, if `number` is 0.
void CDROMDevice_EjectHostCDROM(uint32_t number);
