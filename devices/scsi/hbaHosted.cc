// Creating targets by their type; mapping, bouncing and releasing the buffers of commands.
#include "devices/scsi/hbaHosted.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>

#include "devices/cdrom/scsiCdrom.h"
#include "devices/scsi/scsiDisk.h"
#include "devices/scsi/scsiPassThru.h"
#include "lib/config/configDB.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/user/msg.h"
#include "qev/main/vm.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

// The guest chooses the size. This is the largest transfer of ATA, with 4,096-byte sectors.
constexpr uint64_t kMaxBounceBytes = 256 << 20;
// Of all commands together. A guest can queue hundreds that each name the same memory many times.
constexpr uint64_t kMaxBouncedBytes = 2 * kMaxBounceBytes;
// HBAHostedAllocBounce adds a buffer's size here and HBAHosted_ReleaseBuffers takes the same size
// off again, so a bounce buffer has to be freed there and nowhere else. Two commands of 256 MB use
// up the whole 512 MB.
std::atomic<uint64_t> bouncedBytes = 0;

// Written while adapters are created.
bool dumpHwIOVec = false;
bool dumpHwIOVecPerPage = false;

// A READ or WRITE moves its data its own way, whatever direction the guest's request names.
bool TakesGuestData(const SCSICommand& command) {
    // A WRITE counts even if its request says IN, and a READ doesn't even if its request says OUT.
    // For other opcodes the direction alone decides.
    return SCSICdb_IsWrite(command.Opcode()) ||
           (command.xferType == SCSI_DIRECTION_OUT && !SCSICdb_IsRead(command.Opcode()));
}
bool GivesGuestData(const SCSICommand& command) {
    return SCSICdb_IsRead(command.Opcode()) ||
           (command.xferType == SCSI_DIRECTION_IN && !SCSICdb_IsWrite(command.Opcode()));
}

// Calls `visit(address, length, offset)` for the buffers that hold the first `numBytes` bytes,
// until it answers false, which is then the result.
template <typename Visitor>
bool VisitBuffers(SCSICommand* command, uint64_t numBytes, Visitor visit) {
    uint64_t offset = 0;
    for (const SCSISGEntry& entry : command->sgTable.Get()) {
        // The last buffer is cut to what is left. With two buffers of 4,096 bytes and numBytes
        // 6,000, the visits get 4,096 bytes at offset 0 and 1,904 at offset 4,096. The offset
        // can't pass numBytes, so the subtraction doesn't wrap.
        const uint64_t length = std::min(entry.length, numBytes - offset);
        // Empty buffers are passed over, and so are those behind the last byte, whose length has
        // become 0.
        if (length != 0 && !visit(entry.address, length, offset)) {
            return false;
        }
        offset += length;
    }
    // This is also the answer when the table ends before numBytes, so it doesn't prove that all
    // bytes had a place.
    return true;
}

void* HostAddress(uint64_t address) { return reinterpret_cast<void*>(address); }

void ReadBuffer(const SCSICommand& command, uint64_t address, void* destination, uint64_t length) {
    if (command.sgAddrType == SCSI_ADDRESS_HOST) {
        memcpy(destination, HostAddress(address), length);
    } else {
        Hba_PhysMemRead(address, destination, length, command.requester);
    }
}

// The iov only points at the storage of dataEntries, so this has to follow any change of that list
// before a target looks at the iov.
void PublishEntries(SCSICommand* command) {
    const std::span<iovec> entries = command->dataEntries.Get();
    command->iov.entries = entries.data();
    command->iov.numEntries = static_cast<uint32_t>(entries.size());
}

void LogChecksums(SCSICommand* command, uint64_t numBytes) {
    // Summing reads all of the data once more, so it is done only when one of the settings asks
    // for it.
    if (!dumpHwIOVec && !dumpHwIOVecPerPage) {
        return;
    }
    const SCSIDevice& device = *command->device;
    Log("HbaHosted%d:%d: %s(0x%2x)\n", device.Adapter()->index, device.target,
        device.OpcodeName(command->Opcode()), command->Opcode());
    int index = 0;
    VisitBuffers(command, numBytes, [&](uint64_t address, size_t length, uint64_t) {
        // Reading would go on with all ones here and log a checksum of bytes that no memory holds,
        // so the dump ends at the first bad range.
        if (command->sgAddrType == SCSI_ADDRESS_GUEST && !PhysMem_IsValidRange(address, length)) {
            Log("Hba_PhysMemGetRead failed for 0x%lx:%zd.\n", address, length);
            return false;
        }
        uint32_t total = 0;
        // Pieces are counted from the start of the buffer, not from page boundaries. With pages of
        // 4,096 bytes, a buffer of 0x1800 bytes at 0x1200 gives 0x1000 bytes at 0x1200 and 0x800
        // at 0x2200.
        for (size_t done = 0; done < length; done += kPageSize) {
            uint8_t page[kPageSize];
            const size_t size = std::min(sizeof page, length - done);
            ReadBuffer(*command, address + done, page, size);
            const uint32_t checksum = Util_XorChecksum(page, size);
            total ^= checksum;
            if (dumpHwIOVecPerPage) {
                Log("hwiovec[%d][%d] 0x%lx %zd checksum 0x%08x\n", index,
                    static_cast<int>(done / sizeof page), address + done, size, checksum);
            }
        }
        if (!dumpHwIOVecPerPage) {
            Log("hwiovec[%d] 0x%lx %zd checksum 0x%08x\n", index, address, length, total);
        }
        index++;
        return true;
    });
}

// Sets iov.numBytes from the guest's buffers.
bool SizeTransfer(SCSICommand* command) {
    IOVector& iov = command->iov;
    // CdbToIov has left the size that the command asks for in this field. It is kept aside because
    // the field now becomes the sum of the buffers.
    const uint64_t neededBytes = iov.numBytes;
    iov.numBytes = 0;
    for (const SCSISGEntry& entry : command->sgTable.Get()) {
        iov.numBytes += entry.length;
    }
    if (iov.numBytes > UINT32_MAX) {
        return false;
    }
    // For other devices, an unknown block size or an opcode that isn't a READ or WRITE, the CDB
    // gives no size to compare with, and the sum of the buffers stands.
    if (command->device->type != SCSI_TYPE_DISK || command->device->blockSize == 0 ||
        !SCSICdb_ParseTransfer(command->cdb.data())) {
        return true;
    }
    // A READ of 8 sectors of 512 bytes needs 4,096 bytes. Buffers of 2,048 bytes in all fail it,
    // while with 8,192 bytes the transfer is cut to 4,096 and the rest stays untouched.
    if (iov.numBytes < neededBytes) {
        GUEST_LOG("SCSI: PR 10677: numSectors=%ld numBytes=%ld\n", iov.numSectors, iov.numBytes);
        return false;
    }
    iov.numBytes = neededBytes;
    return true;
}

// Sets the sectors and the byte count that a READ or WRITE asks for.
void CdbToIov(SCSICommand* command) {
    if (const std::optional<SCSITransfer> transfer = SCSICdb_ParseTransfer(command->cdb.data())) {
        command->iov.startSector = transfer->firstBlock;
        command->iov.numSectors = transfer->numBlocks;
        // The product is made in 64 bits. 0x800000 blocks of 512 bytes are 4 GB, which 32 bits
        // would turn into 0, and SizeTransfer would then find any buffer large enough.
        command->iov.numBytes = uint64_t{transfer->numBlocks} * command->device->blockSize;
        command->iov.read = transfer->read;
    }
}

// NeedsBounce isn't an error: a buffer lies in several pieces and the device wants one, so
// HBAHosted_PreIo starts again with a bounce buffer. Failed ends the command.
enum class DirectResult { Done, NeedsBounce, Failed };

DirectResult BuildDirectEntries(SCSICommand* command) {
    // The access is seen from the guest's memory: a WRITE to the medium reads it, and any other
    // opcode gets it mapped for writing.
    const uint32_t access = SCSICdb_IsWrite(command->Opcode()) ? PHYSMEM_READ : PHYSMEM_WRITE;
    DirectResult result = DirectResult::Done;
    VisitBuffers(command, command->iov.numBytes, [&](uint64_t address, uint64_t length, uint64_t) {
        if (command->sgAddrType == SCSI_ADDRESS_HOST) {
            command->dataEntries.Append({HostAddress(address), length});
            return true;
        }
        // The handle joins memHandles, which keeps the pages mapped while the entries point into
        // them. They stay there until PhysMem_ReleaseList.
        const PhysMemHandle* const handle = PhysMem_GetPooledChecked(
            address, length, access, command->requester, &command->memHandles);
        if (handle == nullptr) {
            GUEST_LOG("HBAHostedBuildDirectSGT: failed pa=0x%lx len=0x%lx\n", address, length);
            result = DirectResult::Failed;
        } else if (handle->numPages == 1) {
            command->dataEntries.Append({handle->data, length});
        } else if (command->device->CanSplitEntries(command->Opcode())) {
            // There is room for one piece per page. The call answers how many pieces it made, and
            // the resize drops the rest.
            std::vector<iovec> pieces(handle->numPages);
            pieces.resize(PhysMemHandle_GetSGList(handle, pieces.data()));
            for (const iovec& piece : pieces) {
                command->dataEntries.Append(piece);
            }
        } else {
            result = DirectResult::NeedsBounce;
        }
        // The first buffer that can't be used ends the visits. Entries made up to then stay in the
        // list; HBAHostedAllocBounce or HBAHosted_ReleaseBuffers clears them.
        return result == DirectResult::Done;
    });
    PublishEntries(command);
    return result;
}

bool Bounce(SCSICommand* command) {
    if (!HBAHostedAllocBounce(command)) {
        return false;
    }
    // What isn't memory reads as something, which must not get to the medium.
    const auto gather = [=](uint64_t address, uint64_t length, uint64_t offset) {
        if (command->sgAddrType == SCSI_ADDRESS_GUEST && !PhysMem_IsValidRange(address, length)) {
            return false;
        }
        ReadBuffer(*command, address, command->bounceBuffer.get() + offset, length);
        return true;
    };
    // A command that takes no data starts with the zeroed buffer. Its guest addresses aren't
    // checked here but when HBAHosted_PostIo copies to them.
    return !TakesGuestData(*command) || VisitBuffers(command, command->iov.numBytes, gather);
}

}  // namespace

void HBAHosted_Init(HBAAdapter* adapter) {
    const bool reorder = ConfigDB_GetBool(false, "scsi%d.unsafeReordering", adapter->index);
    // Ordered tags keep untagged commands in the sequence in which they came; simple tags let the
    // target choose.
    adapter->untaggedTag = reorder ? SCSI_TAG_SIMPLE : SCSI_TAG_ORDERED;
    Log("SCSI%d: UNTAGGED commands will be converted to %s tags.\n", adapter->index,
        reorder ? "SIMPLE" : "ORDER");
    // These names hold no adapter number, so the two settings are shared by all adapters.
    dumpHwIOVec = ConfigDB_GetBool(false, "scsi.dumpHwIOVec");
    dumpHwIOVecPerPage = ConfigDB_GetBool(false, "scsi.dumpHwIOVecPerPage");
}

std::unique_ptr<SCSIDevice> HBAHosted_CreateDevice(SCSIBus* bus, uint32_t target,
                                                   const std::string& deviceType) {
    const HBAAdapter& adapter = *bus->adapter;
    const std::string name = Disk_FormatName(adapter.kind, adapter.number, target);
    const uint32_t type = FTConfig_GetDeviceTypeFlag(deviceType);
    if (type == FTCONFIG_OTHER) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.hbaHosted.invalidDeviceType)Invalid SCSI device type '%s'.",
            deviceType.c_str());
        return nullptr;
    }
    if (type == FTCONFIG_SCSI_PASSTHROUGH) {
        return SCSIPassThru_Create(name, bus, target);
    }
    // Pass-through has been dealt with above, and whatever remains without a CD-ROM flag becomes a
    // disk.
    if ((type & FTCONFIG_CDROMS) == 0) {
        return SCSIDisk_CreateDisk(name, bus, target);
    }
    return adapter.kind == StorageKind::SATA ? ATAPICdrom_Create(name, bus, target)
                                             : SCSICdrom_CreateCdrom(name, bus, target);
}

void HBAHosted_LockCmd(MXUserRecLock* lock) {
    MXUserRecLock* const vmLock = VM_GetLock();
    if (vmLock != nullptr && MXUser_IsCurThreadHoldingRecLock(vmLock)) {
        // Other threads can take the VM lock during the wait, so what a caller read under it
        // before may have changed afterwards.
        Device_LockWithVMLockHeld(lock);
    } else {
        MXUser_AcquireRecLock(lock);
    }
}

void HBAHosted_UnlockCmd(MXUserRecLock* lock) { MXUser_ReleaseRecLock(lock); }

// ---- Buffers -----------------------------------------------------------------------------------

void HBAHosted_AddBuffer(SCSICommand* command, uint64_t address, uint32_t length) {
    const std::span<SCSISGEntry> table = command->sgTable.Get();
    // A buffer that begins where the last one ends is joined to it: 0x1000 bytes at 0x1000 and
    // 0x1000 at 0x2000 become one entry of 0x2000. This can spare a device that can't split
    // entries a bounce. Only the last entry is compared, so the order of the data is kept.
    if (!table.empty() && table.back().address + table.back().length == address) {
        table.back().length += length;
    } else {
        command->sgTable.Append({address, length});
    }
}

bool HBAHostedAllocBounce(SCSICommand* command) {
    const uint64_t size = command->iov.numBytes;
    void* buffer = nullptr;
    // The limits are tested before anything is allocated. A command of 0 bytes still gets a buffer
    // of 1 byte, because a bounceBuffer that isn't null is what marks a command as bounced.
    if (size > kMaxBounceBytes || bouncedBytes + size > kMaxBouncedBytes ||
        posix_memalign(&buffer, kPageSize, std::max<uint64_t>(size, 1)) != 0) {
        GUEST_LOG("Attempt to allocate %lu bytes of memory failed\n", size);
        return false;
    }
    bouncedBytes += size;
    // Bytes that the target doesn't fill reach the guest as zeros and not as old contents of this
    // process.
    memset(buffer, 0, size);
    command->bounceBuffer.reset(static_cast<uint8_t*>(buffer));
    command->dataEntries.Clear();
    // The length of this entry is what HBAHosted_ReleaseBuffers later takes off bouncedBytes, so
    // it must not be changed meanwhile.
    command->dataEntries.Append({buffer, size});
    PublishEntries(command);
    return true;
}

bool HBAHosted_PreIo(SCSICommand* command) {
    const SCSIDevice& device = *command->device;
    // This has to come first, since SizeTransfer compares the guest's buffers with the byte count
    // set here.
    CdbToIov(command);
    if (!device.Adapter()->BuildSGList(command) || !SizeTransfer(command)) {
        return false;
    }
    if (command->xferType == SCSI_DIRECTION_OUT) {
        LogChecksums(command, command->iov.numBytes);
    }
    // These cases are known before anything is mapped. A single buffer can still turn out to lie
    // in several pieces, which only BuildDirectEntries finds out.
    if (device.alwaysBounce || device.trackSectorChecksums ||
        (command->sgTable.Get().size() > 1 && !device.CanSplitEntries(command->Opcode()))) {
        return Bounce(command);
    }
    const DirectResult result = BuildDirectEntries(command);
    if (result == DirectResult::NeedsBounce) {
        // Buffers before the one that didn't fit may be mapped already. Nothing will use them, as
        // the bounce buffer replaces their entries.
        PhysMem_ReleaseList(&command->memHandles);
        return Bounce(command);
    }
    return result == DirectResult::Done;
}

void HBAHosted_PostIo(SCSICommand* command) {
    const auto copyBack = [=](uint64_t address, uint64_t length, uint64_t offset) {
        const uint8_t* const source = command->bounceBuffer.get() + offset;
        if (command->sgAddrType == SCSI_ADDRESS_GUEST) {
            return Hba_PhysMemWrite(address, source, length, command->requester);
        }
        memcpy(HostAddress(address), source, length);
        return true;
    };
    if (GivesGuestData(*command)) {
        // The copy comes before the checksums, which are read from the guest's own buffers. A
        // failed copy changes the status only of a command that had succeeded, so an earlier error
        // isn't hidden.
        if (command->bounceBuffer != nullptr &&
            !VisitBuffers(command, command->BytesTransferred(), copyBack) && command->Succeeded()) {
            command->btstat = SCSI_HOST_INVALID_PARAMETER;
        }
        LogChecksums(command, command->BytesTransferred());
    }
    HBAHosted_ReleaseBuffers(command);
}

void HBAHosted_ReleaseBuffers(SCSICommand* command) {
    PhysMem_ReleaseList(&command->memHandles);
    if (command->bounceBuffer != nullptr) {
        // The size is only known from the entry, so it is read before the list is cleared below.
        // Once bounceBuffer is null, another call can't subtract it again.
        bouncedBytes -= command->dataEntries.Get()[0].iov_len;
        command->bounceBuffer.reset();
    }
    command->sgTable.Clear();
    command->dataEntries.Clear();
    PublishEntries(command);
}

// ---- Guest memory ------------------------------------------------------------------------------

bool Hba_PhysMemWrite(uint64_t address, const void* source, uint64_t length, uint32_t requester) {
    // An empty write succeeds at any address.
    if (length != 0 && !PhysMem_IsValidRange(address, length)) {
        return false;
    }
    PhysMem_Write(address, source, length, 0, requester);
    return true;
}

void Hba_PhysMemRead(uint64_t address, void* destination, uint64_t length, uint32_t requester) {
    PhysMem_Read(address, destination, length, 0, requester);
}
