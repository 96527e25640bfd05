// The entries of an NVMe controller's submission queues, and the commands that go to its disks.
#include <algorithm>
#include <optional>

#include "devices/nvme/nvmeInt.h"
#include "devices/scsi/hbaHosted.h"
#include "lib/log/guestLog.h"
#include "lib/misc/page.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "vmcore/memory/physMem.h"

namespace {

// ExecuteIO turns away every other opcode with the single comparison "> READ", so the values
// accepted here have to stay contiguous from zero.
enum Opcode : uint8_t { FLUSH = 0x00, WRITE = 0x01, READ = 0x02 };

constexpr uint32_t kForceUnitAccess = 1u << 30;  // of CDW12
constexpr uint32_t kMaxBlocks = 2048;
// Twice what the largest transfer needs. A list that leads in a circle ends here, too.
constexpr uint32_t kMaxListEntries = 2 * kMaxBlocks;

// Holds a copy of the entry, because BuildSGList needs its PRPs and End its command id after
// ExecuteIO has returned. With sqId empty, End posts no completion.
struct NVMECommand : SCSICommand {
    NVMESubmission entry;
    std::optional<uint16_t> sqId;  // none for the controller's own
};

bool ReadGuest(const NVMEShared& shared, uint64_t address, void* destination, size_t length) {
    if (!PhysMem_IsValidRange(address, length)) {
        return false;
    }
    Hba_PhysMemRead(address, destination, length, shared.requester);
    return true;
}

// Returns the bytes that are left after those in the page at that address.
uint64_t AddPage(SCSICommand* command, uint64_t address, uint64_t bytes) {
    // The first piece of a transfer may start inside a page: at offset 0x200 it gets 0xE00 bytes.
    // The minimum cuts the last piece short.
    const uint64_t length = std::min(kPageSize - address % kPageSize, bytes);
    HBAHosted_AddBuffer(command, address, static_cast<uint32_t>(length));
    return bytes - length;
}

bool WalkList(const NVMEShared& shared, SCSICommand* command, uint64_t list, uint64_t bytes) {
    uint64_t batch[64];
    for (uint32_t walked = 0; bytes != 0;) {
        // Entries left in this page of the list, rounded up so that the result is at least 1. At
        // offset 0xFE8, 24 bytes remain and give 3.
        const uint64_t inPage = (kPageSize - list % kPageSize + sizeof *batch - 1) / sizeof *batch;
        // May fetch one entry more than needed, as 8192 bytes give 3, but does not go on past the
        // list's page.
        const uint64_t count = std::min({std::size(batch), inPage, bytes / kPageSize + 1});
        walked += static_cast<uint32_t>(count);
        if (walked > kMaxListEntries || !ReadGuest(shared, list, batch, count * sizeof *batch)) {
            GUEST_LOG("NVME-CORE:Failed to fetch prp value.\n");
            return false;
        }
        for (uint64_t i = 0; i < count && bytes != 0; i++) {
            list += sizeof *batch;
            // The last slot of a list page holds the address of the next page if more than one
            // page of data is left; otherwise it is a data address like the others. Because inPage
            // limits the batch, such a link is also the batch's last entry, so nothing fetched
            // from the old page is used after the jump.
            if (list % kPageSize == 0 && bytes > kPageSize) {
                list = batch[i];
            } else {
                bytes = AddPage(command, batch[i], bytes);
            }
        }
    }
    return true;
}

// Sets the opcode in the entry too, since BuildSGList recognises a flush by it and then ignores
// the PRPs. NVMEShutDown has no guest entry to copy.
void MakeFlush(NVMECommand* command) {
    command->entry.opcode = FLUSH;
    command->cdb[0] = SCSI_SYNCHRONIZE_CACHE;
    command->cdbLen = SCSICdb_GetGroupLength(SCSI_SYNCHRONIZE_CACHE);
    command->xferType = SCSI_DIRECTION_NONE;
}

NVMEResult ExecuteIO(NVMEController* controller, uint16_t sqId, const NVMESubmission& entry) {
    NVMEShared* const shared = controller->shared;
    // Ids start at 1. Id 0 wraps to the largest uint32_t and fails the same range test as id 16.
    const uint32_t index = entry.namespaceId - 1;
    if (index >= kNVMEMaxNamespaces || shared->namespaces[index].present == 0) {
        GUEST_LOG("NVME-USER:  IO command failed for bad NSID (%u)\n", entry.namespaceId);
        return NVMEFinish(shared, sqId, entry, NVME_INVALID_NAMESPACE);
    }
    const NVMENamespace& space = shared->namespaces[index];
    // The block count in CDW12 is zero-based: 0 means one block, 2047 the permitted maximum of
    // 2048.
    const SCSITransfer transfer = {uint64_t{entry.cdw11} << 32 | entry.cdw10,
                                   (entry.cdw12 & 0xFFFF) + 1, entry.opcode == READ};
    if (entry.opcode > READ) {
        return NVMEFinish(shared, sqId, entry, NVME_INVALID_OPCODE);
    }
    if (entry.opcode != FLUSH && transfer.numBlocks > kMaxBlocks) {
        return NVMEFinish(shared, sqId, entry, NVME_INVALID_FIELD);
    }
    // Subtracts instead of adding, because firstBlock + numBlocks can wrap: the largest 64-bit
    // block plus 2 would be 1. The first test keeps the subtraction from going below zero.
    if (entry.opcode != FLUSH && (transfer.firstBlock >= space.capacity ||
                                  transfer.numBlocks > space.capacity - transfer.firstBlock)) {
        return NVMEFinish(shared, sqId, entry, NVME_LBA_OUT_OF_RANGE);
    }

    // Allocated after the last check, so the early returns have no command to free. From here End
    // or Flushed deletes it.
    auto* const command = controller->NewCommand<NVMECommand>();
    command->entry = entry;
    command->sqId = sqId;
    command->requester = shared->requester;
    command->tag = SCSI_TAG_SIMPLE;
    if (entry.opcode == FLUSH) {
        MakeFlush(command);
    } else {
        command->cdbLen = SCSICdb_BuildTransfer(transfer, command->cdb);
        const bool cached =
            (entry.cdw12 & kForceUnitAccess) == 0 && controller->features.writeCacheOff == 0;
        // Must follow SCSICdb_BuildTransfer, which fills the CDB. Either the guest's bit or a
        // disabled write cache forces unit access.
        command->cdb[1] = cached ? 0 : kSCSIForceUnitAccess;
        command->xferType = transfer.read ? SCSI_DIRECTION_IN : SCSI_DIRECTION_OUT;
    }
    // The command may be deleted before this returns, so it must not be touched afterwards.
    SCSI_SubmitCommand(controller->bus, command, space.target);
    return NVME_SUBMITTED;
}

// Posts first and signals second, since a queue without a new entry may not ask for an interrupt.
void End(NVMEShared* shared, SCSICommand* ended, NVMEStatus status) {
    const auto& command = *static_cast<NVMECommand*>(ended);
    if (command.sqId) {
        NVMEPostCompletion(shared, *command.sqId, command.entry.commandId, status);
        NVMESignalQueue(shared, shared->sQueues[*command.sqId].link);
    }
    HBAAdapter::DeleteCommand(ended);
}

}  // namespace

NVMEResult NVMEExecute(NVMEController* controller, uint16_t sqId, uint16_t slot) {
    const NVMEQueueRecord& queue = controller->shared->sQueues[sqId];
    NVMESubmission entry;
    // The tail is the slot that the guest fills next, so it holds no submitted entry. The entry is
    // copied once, and checks and execution both use that copy.
    if (slot == queue.tail ||
        !ReadGuest(*controller->shared, queue.base + slot * sizeof entry, &entry, sizeof entry)) {
        GUEST_LOG("NVME-SHARED:Failed to map submission entry. sqId: %d, cmdSlot: %d\n", sqId,
                  slot);
        return NVME_UNREADABLE;
    }
    return sqId == kNVMEAdminQueue ? NVMEExecuteAdmin(controller, entry)
                                   : ExecuteIO(controller, sqId, entry);
}

NVMEResult NVMEFinish(NVMEShared* shared, uint16_t sqId, const NVMESubmission& entry,
                      NVMEStatus status, uint32_t result) {
    NVMEPostCompletion(shared, sqId, entry.commandId, status, result);
    return status == NVME_SUCCESS ? NVME_COMPLETED : NVME_FAILED;
}

// The first flush deals with what is on the bus before the cache flushes are submitted, and the
// second deals with those. They carry no sqId, so the guest gets no completions for them.
void NVMEShutDown(NVMEController* controller) {
    SCSI_FlushBus(controller->bus, SCSIReset::Yes);
    for (const NVMENamespace& space : controller->shared->namespaces) {
        if (space.present != 0) {
            auto* const command = controller->NewCommand<NVMECommand>();
            MakeFlush(command);
            SCSI_SubmitCommand(controller->bus, command, space.target);
        }
    }
    SCSI_FlushBus(controller->bus, SCSIReset::No);
}

// PRP1 covers the data up to the end of its page. If at most a page remains, PRP2 is its address;
// beyond that, PRP2 is the address of a list. For 4096 bytes at offset 512, PRP1 takes 3584 and
// PRP2 the other 512.
bool NVMEController::BuildSGList(SCSICommand* command) {
    const NVMESubmission& entry = static_cast<NVMECommand*>(command)->entry;
    if (entry.opcode == FLUSH) {
        return true;
    }
    const uint64_t rest = AddPage(command, entry.prp1, command->iov.numBytes);
    if (rest > kPageSize) {
        return WalkList(*shared, command, entry.prp2, rest);
    }
    if (rest != 0) {
        HBAHosted_AddBuffer(command, entry.prp2, static_cast<uint32_t>(rest));
    }
    return true;
}

void NVMEController::Complete(SCSICommand* command) { End(shared, command, NVME_SUCCESS); }
void NVMEController::CompleteWithError(SCSICommand* command) {
    // The sense data belongs to the command, so it is decoded before End deletes it.
    const bool isFinal = SCSICdb_DecodeSense(command->Sense()).key == SCSI_KEY_HARDWARE_ERROR;
    End(shared, command, isFinal ? NVME_FLUSH_FAILED : NVME_TRANSFER_ERROR);
}
void NVMEController::Aborted(SCSICommand* command) { End(shared, command, NVME_ABORT_REQUESTED); }
// Posts nothing, in contrast to Aborted: the guest gets no completion for a flushed command.
void NVMEController::Flushed(SCSICommand* command) { DeleteCommand(command); }
