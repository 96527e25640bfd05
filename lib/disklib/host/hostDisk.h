// What the host knows about its own disks.
#pragma once

#include <cstdint>
#include <string>

#include "lib/diskgeo/diskGeo.h"
#include "lib/objlib/objLib.h"

// Sectors of host disks count as 512 bytes, whatever the device prefers.
struct BlockDeviceFacts {
    uint64_t capacityBytes = 0;
    DiskGeometry physicalGeometry = {};
    DiskGeometry biosGeometry = {};
    bool isIDE = false;
};

bool HostDisk_IsBlockDevice(const std::string& path);

// Whether the host has any of these sectors in use: as a file system, as swap space, or for another
// device that is made of them. A guest's writes would destroy what is there.
bool HostDisk_IsInUse(const std::string& path, uint64_t startSector, uint64_t numSectors);

// Of an open block device.
ObjLibError BlockDevice_GetCapacity(ObjLibHandle handle, uint64_t* bytes);
// OBJLIB_ERR_INVALID_DEVICE for a path that is no block device.
ObjLibError BlockDevice_GetFacts(const std::string& path, BlockDeviceFacts* facts);
