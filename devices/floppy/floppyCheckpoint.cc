// Saving and restoring the floppy controller. A transfer is waited for when the machine comes to a
// stand, so all that can be left of a command is its ending.
#include <algorithm>

#include "devices/floppy/floppyInt.h"
#include "lib/user/msg.h"

namespace {

constexpr uint32_t kLastByte = std::tuple_size_v<decltype(FloppyRequest::results)> - 1;
constexpr int64_t kLongestDelayUs = INT32_MAX;

void MoveRegisters(CheckpointState* state, FloppyRegisters* regs) {
    Checkpoint_Uint8(state, "outputReg", &regs->dor);
    Checkpoint_Uint8(state, "status", &regs->msr);
    Checkpoint_Uint32(state, "nextByte", &regs->nextByte);
    Checkpoint_Uint32(state, "lastCylinder", &regs->lastCylinder);
    Checkpoint_Uint8(state, "interStatus", &regs->interruptStatus);
    Checkpoint_Int32(state, "IRQactive", &regs->pendingStatuses);
    Checkpoint_Uint8(state, "specifyOne", &regs->specify[0]);
    Checkpoint_Uint8(state, "specifyTwo", &regs->specify[1]);
    Checkpoint_Uint8(state, "perpInfo", &regs->perpendicular);
    Checkpoint_Uint8(state, "configureInfo", &regs->configure);
    Checkpoint_Uint8(state, "precompInfo", &regs->precompensation);
    Checkpoint_Uint8(state, "dataReg", &regs->data);
    Checkpoint_Bool(state, "lockFifo", &regs->locked);
    Checkpoint_Bool(state, "intrActive", &regs->interruptActive);
    Checkpoint_Bool(state, "dsrValid", &regs->dsrValid);
    Checkpoint_Uint8(state, "dsr", &regs->dsr);
}

// False for more results than there is room for.
bool MoveCommand(CheckpointState* state, FloppyRegisters* regs, FloppyRequest* request) {
    Checkpoint_Uint8(state, {"param", 0}, &request->parameters[FLOPPY_CODE]);
    regs->command = &FloppyLib_CommandInfo(request->parameters[FLOPPY_CODE]);
    for (int i = 1; i < regs->command->commandBytes; i++) {
        Checkpoint_Uint8(state, {"param", i}, &request->parameters[i]);
    }
    Checkpoint_Uint8(state, "resultBytes", &regs->resultCount);
    if (regs->resultCount > request->results.size()) {
        return false;
    }
    for (int i = 0; i < regs->resultCount; i++) {
        Checkpoint_Uint8(state, {"result", i}, &request->results[i]);
    }
    return true;
}

bool IsConsistent(const FloppyRegisters& regs) {
    const bool ready = (regs.msr & MSR_RQM) != 0;
    const bool answers = (regs.msr & MSR_DIO) != 0;
    if (regs.nextByte > kLastByte || (ready && (regs.msr & MSR_NON_DMA) != 0)) {
        return false;
    }
    if ((regs.msr & MSR_BUSY) == 0) {
        return !answers && regs.nextByte == 0;
    }
    if (!answers && regs.nextByte == 0 && (regs.dor & DOR_NOT_RESET) != 0) {
        return false;
    }
    return !ready || regs.nextByte < (answers ? regs.resultCount : regs.command->commandBytes);
}

// False for a geometry that no image has.
bool MoveDrive(CheckpointState* state, unsigned number, FloppyLibDrive* medium) {
    FloppyGeometry& geometry = medium->geometry;
    Checkpoint_Uint32(state, {"numSectors", number}, &geometry.sectors);
    Checkpoint_Uint32(state, {"curSector", number}, &medium->sector);
    Checkpoint_Uint32(state, {"numHeads", number}, &geometry.heads);
    Checkpoint_Uint32(state, {"curHead", number}, &medium->head);
    Checkpoint_Uint32(state, {"numCylinders", number}, &geometry.cylinders);
    Checkpoint_Uint32(state, {"curCylinder", number}, &medium->cylinder);
    bool readOnly = medium->readOnly;
    Checkpoint_Bool(state, {"readOnly", number}, &readOnly);
    if (medium->readOnly && !readOnly) {
        Msg_AppendAndPost(MsgSeverity::Info,
                          "@&!*@*@(msg.floppy.readOnly)Floppy drive '%s' is now read-only\n",
                          medium->path.c_str());
    }
    medium->readOnly |= readOnly;
    if (Checkpoint_IsSaving()) {  // the format's items for a drive that a remote client backs
        bool remote = false;
        uint32_t nextId = remoteFloppyNextId;
        Checkpoint_Bool(state, {"remote", number}, &remote);
        Checkpoint_Uint32(state, {"nextId", number}, &nextId);
    }
    return geometry.sectors <= kFloppyMaxSectors && geometry.heads <= kFloppyMaxHeads &&
           geometry.cylinders <= kFloppyMaxCylinders;
}

int32_t FloppyCheckpoint(CheckpointState* state, void* data) {
    auto* const fdc = static_cast<FloppyController*>(static_cast<Device*>(data));
    FloppyRegisters& regs = fdc->regs;
    const bool restoring = Checkpoint_IsRestoring();
    fdc->touched = false;
    if (restoring) {
        Floppy_CancelEnding(fdc);
        regs = {.dsrValid = false};
    }
    Checkpoint_Block(state, "buffer", fdc->request.buffer.data(), kFloppyBufferBytes);
    MoveRegisters(state, &regs);
    bool completing = fdc->ending == FloppyEnding::Completion;
    int64_t delayUs = fdc->endingDelayUs;
    Checkpoint_Bool(state, "continuationPending", &completing);
    if (completing) {
        Checkpoint_Int64(state, "vtDelay", &delayUs);
    }
    if (((regs.msr & MSR_BUSY) != 0 && !MoveCommand(state, &regs, &fdc->request)) ||
        (restoring && !IsConsistent(regs))) {
        return CHECKPOINT_FAILED;
    }
    for (unsigned number = 0; number < kFloppyDrives; number++) {
        FloppyDrive& drive = fdc->drives[number];
        if (drive.present && !MoveDrive(state, number, &drive.medium)) {
            return CHECKPOINT_FAILED;
        }
    }
    if (restoring) {
        regs.currentDrive = regs.dor & DOR_DRIVE;
        if (regs.msr == MSR_BUSY && (regs.dor & DOR_NOT_RESET) != 0) {  // the execution phase
            regs.currentDrive = fdc->request.parameters[FLOPPY_SELECT] & FLOPPY_SELECT_UNIT;
            fdc->ending = completing ? FloppyEnding::Completion : FloppyEnding::Checked;
            fdc->endingDelayUs =
                completing ? std::clamp<int64_t>(delayUs, 0, kLongestDelayUs) : kFloppySeekUs;
        }
    }
    return CHECKPOINT_DONE;
}

int32_t Sync(CheckpointState*, void* data) {
    auto* const fdc = static_cast<FloppyController*>(static_cast<Device*>(data));
    const CheckpointMode mode = Checkpoint_GetMode();
    Floppy_WaitForTransfer(fdc);
    Floppy_StopTimer(fdc);
    if (mode == CHECKPOINT_MODE_RESTORE_SYNC || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        Floppy_StartTimer(fdc);
    }
    return CHECKPOINT_DONE;
}

bool SaveNeeded(void* data) {
    return static_cast<FloppyController*>(static_cast<Device*>(data))->touched;
}

}  // namespace

const CheckpointGroupOps kFloppyCheckpointOps = {
    .checkpoint = FloppyCheckpoint,
    .sync = Sync,
    .saveNeeded = SaveNeeded,
};
