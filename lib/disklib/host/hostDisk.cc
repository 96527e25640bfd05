// Asking Linux about a block device.
#include "lib/disklib/host/hostDisk.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <linux/hdreg.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <map>
#include <mutex>
#include <utility>

#include "lib/disklib/diskLibOptions.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/posix.h"

namespace {

// Finds out a Linux block device's size and geometry, and claims devices so that the rest of the
// host keeps away from them. The facts come from ioctls and the first sector: first the capacity,
// then the IDE geometry, which also decides whether the disk counts as IDE, and then the BIOS
// geometry, which depends on both. Claims are exclusive opens, made on the whole device or on the
// partitions that sysfs lists for it. A table of this process's claims under a lock lets one owner
// claim the same device repeatedly.
constexpr uint32_t kScsiGetIdLun = 0x5382;  // only SCSI devices answer it

// Words of an ATA disk's identify data.
constexpr size_t kIdentifyWords = 256;
constexpr size_t kIdentifyCylinders = 1;
constexpr size_t kIdentifyHeads = 3;
constexpr size_t kIdentifySectors = 6;

constexpr uint32_t kMaxAtaHeads = 16;
constexpr uint32_t kMaxAtaSectors = 63;
constexpr uint32_t kMaxBiosCylinders = 1024;

ObjLibError Ask(ObjLibHandle handle, uint32_t operation, void* answer) {
    return ObjLib_Ioctl(handle, {.operation = operation, .argument = answer});
}

// False when the disk is not an IDE disk.
bool GetIdeGeometry(ObjLibHandle handle, uint64_t sectors, DiskGeometry* geometry) {
    // The answer itself is unused; that the device answers at all rules out IDE.
    uint32_t idLun[2];
    uint16_t identify[kIdentifyWords] = {};
    if (!ObjLib_Failed(Ask(handle, kScsiGetIdLun, idLun)) ||
        ObjLib_Failed(Ask(handle, HDIO_GET_IDENTITY, identify))) {
        return false;
    }
    *geometry = {identify[kIdentifyCylinders], identify[kIdentifyHeads],
                 identify[kIdentifySectors]};
    // 16383/16/63 is taken as it is. With 255 heads, or a zero anywhere, the geometry is computed
    // from the capacity instead, and if that fails the disk doesn't count as IDE.
    const bool plausible = geometry->cylinders != 0 && geometry->heads != 0 &&
                           geometry->heads <= kMaxAtaHeads && geometry->sectors != 0 &&
                           geometry->sectors <= kMaxAtaSectors;
    return plausible || DiskGeo_Compute(DISKGEO_ADAPTER_IDE, sectors, geometry);
}

// Tries three sources in turn: the partition table, the kernel, and a computation from the
// capacity. A failed read of the first sector only moves on to the next source.
DiskGeometry GetBiosGeometry(ObjLibHandle handle, uint64_t sectors, bool isIDE) {
    DiskGeometry geometry;
    uint8_t firstSector[DISKLIB_SECTOR_SIZE];
    if (!ObjLib_Failed(ObjLib_Read(handle, firstSector, sizeof firstSector, 0)) &&
        DiskGeo_GuessFromPartitionTable(firstSector, sectors, &geometry) == 0) {
        return geometry;
    }
    hd_geometry kernel = {};
    if (!ObjLib_Failed(Ask(handle, HDIO_GETGEO, &kernel)) && kernel.cylinders != 0 &&
        kernel.heads != 0 && kernel.sectors != 0) {
        return {kernel.cylinders, kernel.heads, kernel.sectors};
    }
    DiskGeo_ComputeBios(isIDE ? DISKGEO_ADAPTER_IDE : DISKGEO_ADAPTER_SCSI, sectors, &geometry);
    return geometry;
}

// This process's claims, by device numbers ("8:1"). Several extents of one disk may lie in a
// partition.
struct OwnClaim {
    // Only compared, not dereferenced. Null matches no claim, not even another null one.
    const void* owner;
    // Weak, so that this table doesn't prolong a claim: the device is closed when the last copy in
    // a HostDiskClaims goes.
    std::weak_ptr<Descriptor> device;
};
std::mutex ownClaimsLock;
std::map<std::string, OwnClaim> ownClaims;  // under ownClaimsLock

// The host's kernel lets one have a device for himself, and a disk with all its partitions.
bool Claim(const std::string& path, const std::string& numbers, const void* owner,
           HostDiskClaims* claims) {
    // Held from the lookup until the new claim is stored. Otherwise two threads with the same
    // owner could both find none, and the second open would fail as busy.
    const std::lock_guard lock(ownClaimsLock);
    OwnClaim& own = ownClaims[numbers];
    std::shared_ptr<Descriptor> device = own.device.lock();
    // A living claim is shared only within one owner. In all other cases the device is opened
    // again, and the kernel refuses that while somebody holds it.
    if (device == nullptr || own.owner != owner || owner == nullptr) {
        // Without O_CREAT, O_EXCL on a block device asks Linux for exclusive use. O_CLOEXEC keeps
        // programs started from here from inheriting the claim and holding it longer.
        Descriptor opened(Posix_Open(path, O_RDONLY | O_EXCL | O_NONBLOCK | O_CLOEXEC));
        if (!opened) {
            // Only a busy device is a refusal. After other errors, such as missing permission, the
            // caller may go on, but nothing is added to the claims.
            return errno != EBUSY;
        }
        device = std::make_shared<Descriptor>(std::move(opened));
        own = {owner, device};
    }
    claims->push_back(std::move(device));
    return true;
}

// An attribute of a device; 0 when there is none.
uint64_t ReadAttribute(const std::string& path) {
    // This zero remains when the file can't be opened.
    uint64_t value = 0;
    std::ifstream(path) >> value;
    return value;
}

}  // namespace

ObjLibError BlockDevice_GetCapacity(ObjLibHandle handle, uint64_t* bytes) {
    *bytes = 0;
    if (!ObjLib_Failed(Ask(handle, BLKGETSIZE64, bytes))) {
        return OBJLIB_SUCCESS;
    }
    // The older request counts in units of 512 bytes. The count is widened before it is
    // multiplied, since 8388608 sectors are already 4 GiB, too much for 32 bits.
    unsigned long sectors = 0;
    const ObjLibError error = Ask(handle, BLKGETSIZE, &sectors);
    if (ObjLib_Failed(error)) {
        Log("HOSTDISK-LINUX: Unable to retrieve capacity.\n");
        return error;
    }
    *bytes = uint64_t{sectors} * DISKLIB_SECTOR_SIZE;
    return OBJLIB_SUCCESS;
}

bool HostDisk_IsBlockDevice(const std::string& path) {
    FileData data;
    return File_GetData(path, &data) == 0 && data.type == FileType::BlockDevice;
}

bool HostDisk_Claim(const std::string& path, uint64_t startSector, uint64_t numSectors,
                    const void* owner, HostDiskClaims* claims) {
    struct stat status;
    // Nothing can be claimed at a path without a status, and that isn't reported as being in use.
    if (Posix_Stat(path, &status) != 0) {
        return true;
    }
    // Claims go by device number, so different paths to one device share an entry.
    const std::string numbers =
        std::to_string(major(status.st_rdev)) + ":" + std::to_string(minor(status.st_rdev));
    const std::string attributes = "/sys/dev/block/" + numbers + "/";
    // The rest of the disk may be in use when only some of its partitions are the guest's.
    if (startSector == 0 && numSectors >= ReadAttribute(attributes + "size")) {
        return Claim(path, numbers, owner, claims);
    }
    bool hasPartitions = false;
    for (const std::string& name :
         File_ListDirectory(attributes).value_or(std::vector<std::string>())) {
        const std::string partition = attributes + name + "/";
        // Partitions are numbered from 1. The directory's other entries have no such attribute and
        // read as 0.
        if (ReadAttribute(partition + "partition") == 0) {
            continue;
        }
        // Set even without an overlap: if the range touches none of the disk's partitions, nothing
        // is claimed and the result is true.
        hasPartitions = true;
        const uint64_t start = ReadAttribute(partition + "start");
        // Both ranges exclude their end. A partition of 1000 sectors at 2048 overlaps a request
        // for 100 at 3000, but not one that starts at 3048.
        const bool overlaps = start < startSector + numSectors &&
                              startSector < start + ReadAttribute(partition + "size");
        std::string itsNumbers;
        std::ifstream(partition + "dev") >> itsNumbers;
        // Claims made for earlier partitions stay in the caller's list after a failure, and hold
        // until he drops them.
        if (overlaps && !Claim("/dev/" + name, itsNumbers, owner, claims)) {
            return false;
        }
    }
    // A device without partitions, which may itself be a partition, is claimed whole even for a
    // part of its sectors.
    return hasPartitions || Claim(path, numbers, owner, claims);
}

ObjLibError BlockDevice_GetFacts(const std::string& path, BlockDeviceFacts* facts) {
    *facts = {};
    if (!HostDisk_IsBlockDevice(path)) {
        Log("HOSTDISK-LINUX: '%s' does not appear to be a valid device.\n", path.c_str());
        return ObjLib_MakeError(OBJLIB_ERR_INVALID_DEVICE, 0);
    }
    OwnedObject device;
    ObjLibError error = ObjLib_Open({.path = path, .objClass = OBJCLASS_VDISK}, device.Out());
    if (!ObjLib_Failed(error)) {
        error = BlockDevice_GetCapacity(device.Get(), &facts->capacityBytes);
    }
    if (ObjLib_Failed(error)) {
        return error;
    }
    const uint64_t sectors = facts->capacityBytes / DISKLIB_SECTOR_SIZE;
    DiskGeometry& physical = facts->physicalGeometry;
    DiskGeometry& bios = facts->biosGeometry;
    // Comes first because the BIOS geometry's last resort depends on the kind of disk.
    facts->isIDE = GetIdeGeometry(device.Get(), sectors, &physical);
    bios = GetBiosGeometry(device.Get(), sectors, facts->isIDE);
    if (facts->isIDE) {
        // An IDE disk keeps its full physical geometry; only the BIOS one is capped, so 16383
        // cylinders become 1024.
        bios.cylinders = std::min(bios.cylinders, kMaxBiosCylinders);
    } else {
        // Other disks have one geometry for both, which also replaces anything a failed IDE
        // attempt left here.
        physical = bios;
    }
    Log("HOSTDISK-LINUX: Facts for %s: Cap=%ld Phys C/H/S=%d/%d/%d BIOS C/H/S=%d/%d/%d Adap=%s\n",
        path.c_str(), sectors, physical.cylinders, physical.heads, physical.sectors, bios.cylinders,
        bios.heads, bios.sectors, facts->isIDE ? "IDE" : "SCSI");
    return OBJLIB_SUCCESS;
}
