// A command in flight in a checkpoint. Its items have the target and the slot as their indexes.
#include <algorithm>

#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/log/log.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/string/str.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/vm.h"
#include "vmcore/qev/main/time/vmTime.h"

namespace {

// Saves or restores one command in flight, with the same code for both directions. Each Move
// method hands a named item and a field to the checkpoint, and what comes back is tested before it
// is used as a length, an index or an enum. HBAHosted_CheckpointCmd finds the device and then runs
// the steps from the request to the data, giving up at the first one that fails. Mappings and
// bounce buffers belong to the process, so a restore makes them anew from the guest's table and
// the size.
struct CommandItems {
    CheckpointState* const state;
    const int target;
    const int slot;
    SCSICommand* const command;
    const bool saving = Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING;

    bool Move(const char* name, uint32_t* value) const {
        return Checkpoint_Uint32(state, {name, target, slot}, value);
    }
    bool Move(const char* name, uint64_t* value) const {
        return Checkpoint_Uint64(state, {name, target, slot}, value);
    }
    bool Move(const char* name, int64_t* value) const {
        return Checkpoint_Int64(state, {name, target, slot}, value);
    }
    template <typename Byte>
    void MoveByte(const char* name, Byte* value) const {
        // The local byte lets enums and other types share one 8-bit item.
        uint8_t byte = *value;
        Checkpoint_Uint8(state, {name, target, slot}, &byte);
        *value = static_cast<Byte>(byte);
    }

    bool MoveRequest() const;
    void MoveTimes() const;
    bool MoveStatus() const;
    bool MoveSize() const;
    bool MoveGuestTable() const;
    bool MoveData() const;
};

bool CommandItems::MoveRequest() const {
    Move("scsiCmd.vcpuid", &command->vcpuid);
    MoveByte("scsiCmd.lun", &command->lun);
    Move("scsiCmd.cdbLen", &command->cdbLen);
    Move("scsiCmd.ccbAddr", &command->ccbAddr);
    Move("scsiCmd.residual", &command->residual);
    MoveByte("scsiCmd.xferType", &command->xferType);
    MoveByte("scsiCmd.tag", &command->tag);
    Move("scsiCmd.seqNumber", &command->seqNumber);
    // With 4 virtual CPUs, a vcpuid of 4 is refused, as is a CDB longer than the largest allowed.
    return command->vcpuid < static_cast<uint32_t>(theCurrentVM->numVCPUs) &&
           command->cdbLen <= kSCSIMaxCdbLength;
}

// Both are stored as distances from now, in microseconds.
void CommandItems::MoveTimes() const {
    const uint64_t ticks = PTSC_Get();
    const int64_t nowUs = VmTime_ReadVirtualTime();
    // A start that lies after the current tick counts as 0 elapsed instead of wrapping to a huge
    // number. On a restore, the values computed here are only placeholders for the stored ones.
    auto elapsedUs = static_cast<int64_t>(
        RateConv_ConvertNearest(ptscInfo.ticksToUs, ticks - std::min(command->rtStart, ticks)));
    int64_t remainingUs = command->vtFinish - nowUs;
    Move("scsiCmd.rtstartDiff", &elapsedUs);
    Move("scsiCmd.vtFinishDiff", &remainingUs);
    if (!saving) {
        // A negative distance would put the start into the future, so the command then counts as
        // started now.
        const auto elapsed = static_cast<uint64_t>(std::max<int64_t>(elapsedUs, 0));
        command->rtStart = ticks - RateConv_ConvertNearest(ptscInfo.usToTicks, elapsed);
        // A finish that is overdue falls due at once, and none lies further ahead than UINT32_MAX
        // microseconds, about 71 minutes.
        command->vtFinish = nowUs + std::clamp<int64_t>(remainingUs, 0, UINT32_MAX);
    }
}

bool CommandItems::MoveStatus() const {
    MoveByte("scsiCmd.btstat", &command->btstat);
    MoveByte("scsiCmd.sdstat", &command->sdstat);
    // At most one of the two statuses may tell of an error. The exception is a command still
    // running, where both say unfinished.
    if (command->btstat != SCSI_HOST_OK && command->sdstat != SCSI_STATUS_GOOD) {
        return command->btstat == SCSI_HOST_UNFINISHED && command->sdstat == SCSI_STATUS_UNFINISHED;
    }
    if (command->sdstat != SCSI_STATUS_CHECK_CONDITION) {
        return true;
    }
    // The length is tested before the block is moved, since a larger one would run past the sense
    // buffer. Other statuses have no sense data to move.
    return Move("scsiCmd.senseLen", &command->senseLen) &&
           command->senseLen <= sizeof command->sense &&
           Checkpoint_Block(state, {"scsiCmd.sense", target, slot}, command->sense,
                            command->senseLen);
}

bool CommandItems::MoveSize() const {
    const SCSIDevice& device = *command->device;
    // The CDB gives a size first, so that a READ or WRITE has one even if the item below is
    // missing.
    if (!saving) {
        HBAHostedCdbToIov(command);
    }
    if (!Move("scsiCmd.iov.numBytes", &command->iov.numBytes)) {
        Log("%s - failed to restore numBytes for cmd: %s, probably not saved.\n",
            device.name.c_str(), device.OpcodeName(command->Opcode()));
        const bool cdbTells = device.blockSize != 0 && SCSICdb_ParseTransfer(command->cdb.data());
        // Without the item, a command can go on only if it moves no data or its CDB told the size.
        if (command->xferType != SCSI_DIRECTION_NONE && !cdbTells) {
            return false;
        }
    }
    uint32_t numEntries = command->iov.numEntries;  // they are made anew
    Move("scsiCmd.iov.numEntries", &numEntries);
    // A residual above the size would mean that fewer than 0 bytes were transferred.
    return command->iov.numBytes <= UINT32_MAX && command->residual <= command->iov.numBytes;
}

// Addresses of the process mean nothing to the next one: the controller sets them again.
bool CommandItems::MoveGuestTable() const {
    uint32_t addressType = saving ? command->sgAddrType : SCSI_ADDRESS_GUEST;
    Move("scsiCmd.sgi.SgAddrType", &addressType);
    // The number is tested before the cast, so that no value outside the enum gets into the
    // command.
    if (addressType > SCSI_ADDRESS_HOST) {
        return false;
    }
    command->sgAddrType = static_cast<SCSIAddressType>(addressType);
    auto count = static_cast<uint32_t>(command->sgTable.Get().size());
    // A save leaves out a count of 0, while a restore has to ask, as its own table can't tell.
    if (!saving || count != 0) {
        Move("scsiCmd.sgi.SgTableLen", &count);
    }
    // The two indexes of these items are taken by the slot and the entry, so the target goes into
    // the name.
    const std::string baseKey = Str_AsprintfOrPanic("tgt%uCmd.sgi.SgBase", target);
    const std::string lengthKey = Str_AsprintfOrPanic("tgt%uCmd.sgi.SgLen", target);
    uint64_t total = 0;
    for (uint32_t i = 0; i < count; i++) {
        const int index = static_cast<int>(i);
        SCSISGEntry entry = saving ? command->sgTable.Get()[i] : SCSISGEntry{};
        // For host addresses only the length is stored, and a restored entry keeps address 0 until
        // the controller sets it.
        if (!Checkpoint_Uint64(state, {lengthKey, slot, index}, &entry.length) ||
            entry.length > UINT32_MAX ||
            (addressType == SCSI_ADDRESS_GUEST &&
             !Checkpoint_Uint64(state, {baseKey, slot, index}, &entry.address))) {
            return false;
        }
        total += entry.length;
        if (!saving) {
            command->sgTable.Append(entry);
        }
    }
    // A restored table must have room for the whole transfer, which is why MoveSize runs before
    // this.
    return saving || total >= command->iov.numBytes;
}

bool CommandItems::MoveData() const {
    bool bounced = command->bounceBuffer != nullptr;
    Checkpoint_Bool(state, {"scsiCmd.dataSaved", target, slot}, &bounced);
    if (!bounced) {
        // Without a bounce buffer there is no block to store, and a restore only maps the guest's
        // buffers again. Buffers that would need a bounce now fail the restore.
        return saving || HBAHostedBuildDirectSGT(command) == HBADirectResult::Done;
    }
    // The new buffer gets the size in iov.numBytes, so that has to be restored by now.
    if (!saving && !HBAHostedAllocBounce(command)) {
        Log("Cannot restore command in progress - not enough memory.\n");
        return false;
    }
    return Checkpoint_Block(state, {"scsiCmd.data", target, slot}, command->bounceBuffer.get(),
                            command->BytesTransferred());
}

}  // namespace

bool HBAHosted_CheckpointCmd(CheckpointState* state, int slot, HBAAdapter* adapter,
                             SCSICommand* command, uint32_t target) {
    const CommandItems items{state, static_cast<int>(target), slot, command};
    if (!items.saving) {
        // A pointer can't be stored, so the device is looked up by its target. If there is none,
        // the command can't be restored.
        command->device = SCSI_GetDevice(adapter->bus, target);
    }
    if (command->device == nullptr || !items.MoveRequest()) {
        return false;
    }
    items.MoveTimes();
    return items.MoveStatus() && items.MoveSize() && items.MoveGuestTable() && items.MoveData();
}
