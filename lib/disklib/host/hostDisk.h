// What the host knows about its own disks.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "lib/diskgeo/diskGeo.h"
#include "lib/misc/descriptor.h"
#include "lib/objlib/objLib.h"

// Sectors of host disks count as 512 bytes, whatever the device prefers.
struct BlockDeviceFacts {
    uint64_t capacityBytes = 0;
    DiskGeometry physicalGeometry = {};
    DiskGeometry biosGeometry = {};
    bool isIDE = false;
};

bool HostDisk_IsBlockDevice(const std::string& path);

// Devices that are kept from the rest of the host, each until its last copy goes: nobody else can
// mount or claim them, and other virtual machines can't write to them.
using HostDiskClaims = std::vector<std::shared_ptr<Descriptor>>;

// Claims the partitions with any of these sectors, or the whole device. False when one is in use:
// for a file system, as swap space, for another device that is made of it, or by a claim, unless
// that has the same owner, which may be null for none. A device that the user may not read counts
// as free.
bool HostDisk_Claim(const std::string& path, uint64_t startSector, uint64_t numSectors,
                    const void* owner, HostDiskClaims* claims);

// Of an open block device.
ObjLibError BlockDevice_GetCapacity(ObjLibHandle handle, uint64_t* bytes);
// OBJLIB_ERR_INVALID_DEVICE for a path that is no block device.
ObjLibError BlockDevice_GetFacts(const std::string& path, BlockDeviceFacts* facts);
