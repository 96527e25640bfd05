// What "vmci0" saves: its registers, the datagrams half written and half read, this process's own
// that still wait for the guest, queue pairs, doorbells and the PCI function. Datagrams of other
// machines are lost, as the guest expects of datagrams.
#include <algorithm>
#include <utility>

#include "devices/crosstalk/vmciInt.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/host/vmciUser.h"

namespace {

// Bounds the sum of the datagrams that SavePending writes. RestorePending allows one
// kVMCIMaxDatagram on top, because the half-read datagram that MoveInput puts back is already
// counted in pendingBytes.
constexpr size_t kMaxSavedBytes = 0x22000;
constexpr uint32_t kSubscriptions = 1;  // kind of the state that the host's driver keeps

// Saving writes a count of 0. A nonzero count can only come out of a restored state; it is
// reported to the user and the restore goes on.
void MoveWellKnownIds(CheckpointState* state) {
    uint32_t count = 0;
    Checkpoint_Item(state, "VMCINumWellKnownIDs", &count);
    if (count != 0) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.vmci.wellknown.failedResume)Could not restore all well-known "
            "resource IDs.\n\n");
        Log("VMCI: Failed to restore obsolete VMCI wellknown checkpoint state.\n");
    }
}

void SaveSubscriptions(CheckpointState* state) {
    // Room for ten ids of 4 bytes at first. When that is too small, the size that the driver hands
    // back sets the buffer for the second try.
    uint32_t size = 40;
    std::vector<uint8_t> data(size);
    int32_t result = VMMon_VMCIGetCheckpointState(kSubscriptions, &size, data.data());
    if (result == VMCI_ERROR_BUFFER_TOO_SMALL) {
        data.resize(size);
        result = VMMon_VMCIGetCheckpointState(kSubscriptions, &size, data.data());
    }
    // A failed call saves a count of 0 instead of failing the checkpoint. The minimum keeps the
    // block inside the buffer, whatever size the driver reports.
    size = result < 0 ? 0 : std::min(size, static_cast<uint32_t>(data.size()));
    uint32_t count = size / sizeof(uint32_t);
    Checkpoint_Item(state, "VMCINumSubs", &count);
    if (count != 0) {
        Checkpoint_Block(state, "VMCISubs", data.data(), count * sizeof(uint32_t));
    }
}

void RestoreSubscriptions(CheckpointState* state) {
    constexpr uint32_t kMaxCount = 4096;
    uint32_t count = 0;
    // The count comes from the saved state, so it is bounded before it sizes the buffer.
    if (!Checkpoint_Item(state, "VMCINumSubs", &count) || count == 0 || count > kMaxCount) {
        return;
    }
    std::vector<uint32_t> data(count);
    const auto size = static_cast<uint32_t>(data.size() * sizeof data[0]);
    if (Checkpoint_Block(state, "VMCISubs", data.data(), size)) {
        const int32_t result = VMMon_VMCISetCheckpointState(kSubscriptions, size, data.data());
        if (result < 0) {
            Log("VMCI: Failed to update VMCI notification checkpoint state, error %d.\n", result);
        }
    }
}

// The datagram that the guest is writing.
void MoveOutput(CheckpointState* state, VMCIDevice::Output* output) {
    // A datagram is saved in one of two stages. While total is 0 the header is still being
    // gathered, and its bytes go out under dgOutCoalescePos. Once total is known that position is
    // saved as 0, and total, received and the bytes themselves follow.
    const bool restoring = Checkpoint_IsRestoring();
    bool isPartial = output->total != 0;
    auto position = static_cast<uint32_t>(isPartial ? 0 : output->bytes.size());
    Checkpoint_Item(state, "dgOutCoalescePos", &position);
    // With a whole header the datagram would have moved on to the second stage, so such a position
    // is refused before it sizes the buffer.
    if (position >= kVMCIDatagramHeader) {
        Log("VMCI: Failed to restore VMCI output datagram coalesce state - restored size %u is "
            "greater than maximum supported size %u.\n",
            position, kVMCIDatagramHeader);
        return;
    }
    // When saving, the resize changes nothing, as position is the size already; when restoring, it
    // makes the room that the block is read into.
    if (position != 0) {
        output->bytes.resize(position);
        Checkpoint_Block(state, "dgOutCoalesce", output->bytes.data(), position);
    }
    Checkpoint_Item(state, "dgOutPartial", &isPartial);
    if (!isPartial) {
        return;
    }
    Checkpoint_Item(state, "dgOutSize", &output->total);
    Checkpoint_Item(state, "dgOutSizeComplete", &output->received);
    // A datagram in this stage has its whole header and still lacks at least a byte. Counts that
    // say otherwise empty the output. When total is above kVMCIMaxDatagram, only the two counts
    // are carried and no bytes.
    if (output->received >= output->total || output->received < kVMCIDatagramHeader) {
        *output = {};
    } else if (output->total <= kVMCIMaxDatagram) {
        if (restoring) {
            output->bytes.resize(output->received);
        }
        Checkpoint_Block(state, "dgOutBuffer", output->bytes.data(), output->bytes.size());
    }
}

void MoveInput(CheckpointState* state, VMCIDevice* device) {
    // A nonzero inputOffset means that the guest has read part of the front datagram, so pending
    // must not be empty then. The whole datagram is saved with the offset, not just the unread
    // rest.
    bool isPartial = device->inputOffset != 0;
    Checkpoint_Item(state, "dgInPartial", &isPartial);
    if (!isPartial) {
        return;
    }
    const bool restoring = Checkpoint_IsRestoring();
    auto size = static_cast<uint32_t>(restoring ? 0 : device->pending.front().size());
    auto offset = static_cast<uint32_t>(device->inputOffset);
    Checkpoint_Item(state, "dgInSize", &size);
    Checkpoint_Item(state, "dgInSizeComplete", &offset);
    if (!restoring) {
        Checkpoint_Block(state, "dgInBuffer", device->pending.front().data(), size);
        return;
    }
    // Checked before size is used to allocate. An offset equal to size would mean a datagram with
    // nothing left to read, so it is dropped as well.
    if (size < kVMCIDatagramHeader || size > kVMCIMaxDatagram || offset >= size) {
        return;
    }
    std::vector<uint8_t> datagram(size);
    if (Checkpoint_Block(state, "dgInBuffer", datagram.data(), size)) {
        // Goes to the front, as inputOffset refers to the first datagram of the queue.
        // RestorePending appends the others behind it.
        device->pending.push_front(std::move(datagram));
        device->pendingBytes += size;
        device->inputOffset = offset;
    }
}

void SavePending(CheckpointState* state, const VMCIDevice& device) {
    std::vector<std::vector<uint8_t>> own;
    size_t bytes = 0;
    // A half-read front datagram is skipped here because MoveInput has saved it; saving it again
    // would deliver it twice.
    for (size_t i = device.inputOffset != 0 ? 1 : 0; i < device.pending.size(); i++) {
        const std::vector<uint8_t>& datagram = device.pending[i];
        if (VMCIDecode(datagram).source.context == kVMCIHostContext) {
            // Stops at the first datagram that would pass the limit, even if a later one is
            // smaller, so that what is saved is an unbroken beginning of this process's datagrams.
            if ((bytes += datagram.size()) > kMaxSavedBytes) {
                break;
            }
            own.push_back(datagram);
        }
    }
    auto count = static_cast<uint32_t>(own.size());
    Checkpoint_Item(state, "dgHypervisorCount", &count);
    // Size and buffer of a datagram share one index, so i moves on only with the second of the
    // two.
    for (int i = 0; auto& datagram : own) {
        auto size = static_cast<uint32_t>(datagram.size());
        Checkpoint_Item(state, {"dgHypervisorSize", i}, &size);
        Checkpoint_Block(state, {"dgHypervisorBuffer", i++}, datagram.data(), size);
    }
}

// Appends to the queue one datagram at a time and gives up at the first bad one; those already
// appended stay. The size starts at 0, which is too small for a header, so an entry that fills in
// nothing ends the loop however large the count is.
void RestorePending(CheckpointState* state, VMCIDevice* device) {
    uint32_t count = 0;
    Checkpoint_Item(state, "dgHypervisorCount", &count);
    for (uint32_t i = 0; i < count; i++) {
        uint32_t size = 0;
        Checkpoint_Item(state, {"dgHypervisorSize", i}, &size);
        if (size < kVMCIDatagramHeader || size > kVMCIMaxDatagram) {
            return Log("VMCI: Invalid datagram size in checkpoint\n");
        }
        std::vector<uint8_t> datagram(size);
        if (!Checkpoint_Block(state, {"dgHypervisorBuffer", i}, datagram.data(), size) ||
            device->pendingBytes + size > kMaxSavedBytes + kVMCIMaxDatagram) {
            return Log("VMCI: Failed to restore datagram buffer from checkpoint\n");
        }
        // SavePending writes only datagrams whose source is the host context, so any other source
        // cannot be its work and must not reach the guest.
        if (VMCIDecode(datagram).source.context != kVMCIHostContext) {
            return Log("VMCI: Invalid datagram in checkpoint\n");
        }
        device->pendingBytes += size;
        device->pending.push_back(std::move(datagram));
    }
}

bool MoveRegisters(CheckpointState* state, VMCIDevice* device) {
    Checkpoint_Item(state, "STATUS", &device->status);
    Checkpoint_Item(state, "ICR", &device->causes);
    Checkpoint_Item(state, "IMR", &device->mask);
    Checkpoint_Item(state, "CAPABILITIES", &device->capabilities);
    Checkpoint_Item(state, "RESULTLOW", &device->resultLow);
    Checkpoint_Item(state, "RESULTHIGH", &device->resultHigh);
    // Each capability in use must be one that the host offers. With 0b101 in use and 0b001
    // offered, 0b100 is left over and the whole checkpoint fails.
    if ((device->capabilities & ~device->hostCapabilities) != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vmci.checkpoint.badCapabilities)The VMCI device driver in the snapshot "
            "uses hardware capabilities that this host does not support.\n\n");
        return false;
    }
    return true;
}

// Must run after MoveRegisters, because the capabilities decide whether these items exist at all.
void MoveDoorbells(CheckpointState* state, VMCIDevice* device) {
    if ((device->capabilities & VMCI_CAPABILITY_NOTIFICATION) == 0) {
        return;
    }
    // This is the layout of the saved block, 16 bytes for each doorbell, so its fields can't
    // change without breaking older checkpoints.
    struct Doorbell {
        uint64_t handle;
        uint64_t index;
    };
    const bool restoring = Checkpoint_IsRestoring();
    std::vector<Doorbell> doorbells;
    for (const auto& [resource, index] : device->doorbells) {
        doorbells.push_back({VMCIHandle{device->contextId, resource}.Word(), index});
    }
    auto count = static_cast<uint32_t>(doorbells.size());
    Checkpoint_PageNum(state, "BITMAPPPN", &device->bitmapPage);
    Checkpoint_Item(state, "VMCINumDoorbells", &count);
    // VMCILinkDoorbell never lets the map grow past this limit, so a larger count can only come
    // from a restored state.
    if (count == 0 || count > kVMCINotifyIndexes) {
        return;
    }
    doorbells.resize(count);
    if (!Checkpoint_Block(state, "VMCIDoorbells", doorbells.data(), count * sizeof(Doorbell)) ||
        !restoring) {
        return;
    }
    for (const Doorbell& doorbell : doorbells) {
        // Only the resource of the saved handle is used; the context is the device's present one.
        // The index is checked while it has 64 bits, since the cast could turn a huge one into a
        // small one.
        const int32_t result =
            doorbell.index >= kVMCINotifyIndexes
                ? int32_t{VMCI_ERROR_INVALID_ARGS}
                : VMCILinkDoorbell(
                      device, {device->contextId, VMCIHandle::FromWord(doorbell.handle).resource},
                      static_cast<uint32_t>(doorbell.index));
        if (result < 0) {
            return Log("VMCI: Failed to update VMCI doorbell checkpoint state, error %d.\n",
                       result);
        }
    }
}

// The same sequence serves both directions. Restoring starts from a reset device. The half-read
// datagram goes before the pending ones, and the registers go before the doorbells, which depend
// on them. A failure returns at once and leaves the later items unmoved.
bool Move(CheckpointState* state, VMCIDevice* device) {
    const bool restoring = Checkpoint_IsRestoring();
    if (restoring) {
        VMCIReset(device);
    }
    MoveWellKnownIds(state);
    restoring ? RestoreSubscriptions(state) : SaveSubscriptions(state);
    MoveOutput(state, &device->output);
    MoveInput(state, device);
    restoring ? RestorePending(state, device) : SavePending(state, *device);
    if (!MoveRegisters(state, device) || !VMCICheckpointQueuePairs(state) ||
        !PCIDevice_Checkpoint(state, &device->pci)) {
        return false;
    }
    PCIDevice_CheckpointSources(state, &device->pci);
    MoveDoorbells(state, device);
    return true;
}

int32_t Checkpoint(CheckpointState* state, void* data) {
    if (Checkpoint_IsRestoring() && Checkpoint_IsGroupMissing(state)) {
        return CHECKPOINT_DONE;  // plugged into the running machine: as after power-on
    }
    auto* const device = static_cast<VMCIDevice*>(data);
    // The lock is held for the whole move, and inCheckpoint is lowered on success and failure
    // alike, as the result is kept in ok until then.
    const RecLockScope lock(device->lock);
    device->inCheckpoint = true;
    const bool ok = Move(state, device);
    device->inCheckpoint = false;
    return ok ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
}

// isActive is raised before the queue pairs are synced and, when stunning, lowered only
// afterwards. While it is false VMCIRingDoorbell refuses to ring.
int32_t Sync(CheckpointState*, void* data) {
    auto* const device = static_cast<VMCIDevice*>(data);
    const CheckpointMode mode = Checkpoint_GetMode();
    const bool isRestored = mode == CHECKPOINT_MODE_RESTORE_SYNC;
    if (isRestored || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        device->isActive = true;
    }
    // Only a restored guest is told its context id; one that merely continues keeps the id it had.
    if (isRestored) {
        const uint64_t payload[] = {device->contextId};
        if (VMCISendGuestEvent(device, VMCI_EVENT_CONTEXT_ID, payload) < 0) {
            Log("VMCI: Couldn't inform about context id.\n");
        }
    }
    const bool ok = VMCISyncQueuePairs(device);
    if (mode == CHECKPOINT_MODE_STUNNING) {
        device->isActive = false;
    }
    return ok ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
}

}  // namespace

const CheckpointGroupOps vmciCheckpointOps = {.checkpoint = Checkpoint, .sync = Sync};
