// The floppy controller's commands that need a medium: who carries them out, and their DMA.
#include <algorithm>

#include "devices/floppy/floppyInt.h"
#include "lib/log/guestLog.h"
#include "lib/panic/panic.h"
#include "qev/main/pollQEV.h"
#include "qev/main/vm.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/time/vmTime.h"

namespace {

using enum FloppyOperation;

constexpr uint8_t SPECIFY_NON_DMA = 0x01;  // in its second byte
constexpr uint32_t kSmallestSectorBytes = 128;

// The guest sees a drive that never answers.
void Stall(FloppyController* fdc) {
    // The Checked ending does the rest: RunEnding finds the drive unconnected or the result
    // abnormal, and leaves the controller busy without an interrupt.
    FloppyLib_SetResults(&fdc->request, FloppyResult::MissingAddressMark);
    Floppy_EndCommandAfter(fdc, FloppyEnding::Checked, kFloppySeekUs);
}

// Only Read and Write are checked, before the heads are moved. The first mismatch is logged and
// ends the test. Sectors count from 1, cylinders and heads from 0: on a track of 18 sectors, 18
// passes while 0 and 19 fail.
bool CheckGeometry(const FloppyGeometry& geometry, const FloppyRequest& request) {
    const auto& parameters = request.parameters;
    const uint8_t sizeCode = parameters[FLOPPY_SIZE_CODE];
    if (sizeCode == 0 && parameters[FLOPPY_DATA_LENGTH] < kSmallestSectorBytes) {
        GUEST_LOG("FLOPPYLIB-MAIN : DTL < full sector. This mode is not supported.\n");
    } else if (parameters[FLOPPY_SECTOR] == 0 || parameters[FLOPPY_SECTOR] > geometry.sectors) {
        GUEST_LOG("FLOPPYLIB-MAIN : unsupported geometry, access to sector %02x\n",
                  parameters[FLOPPY_SECTOR]);
    } else if (parameters[FLOPPY_CYLINDER] >= geometry.cylinders) {
        GUEST_LOG("FLOPPYLIB-MAIN : unsupported geometry, access to cylinder %02x\n",
                  parameters[FLOPPY_CYLINDER]);
    } else if (parameters[FLOPPY_HEAD] >= geometry.heads) {
        GUEST_LOG("FLOPPYLIB-MAIN : unsupported geometry, access to head %02d\n",
                  parameters[FLOPPY_HEAD]);
    } else if (sizeCode != kFloppySizeCode) {
        // 128 shifted by 23 is 2 to the 30th; one step more would overflow the int. A size code of
        // 2 shows as 512 bytes.
        constexpr uint8_t kLargestShown = 23;  // what an int holds
        GUEST_LOG("FLOPPYLIB-MAIN : unsupported geometry, sector size code %02x (%d bytes)\n",
                  sizeCode,
                  static_cast<int>(kSmallestSectorBytes << std::min(sizeCode, kLargestShown)));
    } else {
        return true;
    }
    return false;
}

// Puts the heads where the command wants them, without a seek of its own. ReadId and Format stay
// on the current cylinder, and ReadTrack takes its head from the select byte, the others from the
// head parameter.
void SetPosition(FloppyLibDrive* medium, FloppyOperation operation, const FloppyRequest& request) {
    medium->head = request.SelectedHead();
    if (operation == ReadId || operation == Format) {
        return;
    }
    medium->cylinder = request.parameters[FLOPPY_CYLINDER];
    medium->sector = request.parameters[FLOPPY_SECTOR];
    if (operation != ReadTrack) {
        medium->head = request.parameters[FLOPPY_HEAD];
    }
}

// Only the usual disk is asked where its heads are.
void AnswerReadId(FloppyController* fdc) {
    // Answers from the recorded position without touching the medium. No transfer becomes active,
    // so there is nothing to wait for or cancel but the timer.
    const FloppyLibDrive& medium = fdc->Drive().medium;
    GUEST_LOG("FLOPPYLIB-MAIN : Faking READ ID for Disk with %d Sectors/Track\n",
              static_cast<int>(medium.geometry.sectors));
    fdc->request.results = {fdc->request.Selection(),
                            0,
                            0,
                            static_cast<uint8_t>(medium.cylinder),
                            static_cast<uint8_t>(medium.head),
                            static_cast<uint8_t>(medium.sector),
                            kFloppySizeCode};
    Floppy_EndCommandAfter(fdc, FloppyEnding::Checked, kFloppySeekUs);
}

// The channel's count says how much is moved, up to a buffer full.
void PrepareDMA(FloppyController* fdc) {
    FloppyRequest& request = fdc->request;
    DMATransfer& dma = fdc->transfer.dma;
    const FloppyOperation operation = fdc->transfer.operation;
    // The channel is looked at once, here. FinishDMA uses this copy, so the address and direction
    // stay those of the command's start.
    dma = DMA_GetTransfer(theCurrentVM->dma, fdc->dmaChannel);
    request.length = std::min(dma.bytes, kFloppyBufferBytes);
    const bool reads = operation == Read || operation == ReadTrack || operation == ReadDeleted;
    // What a write needs is copied before the transfer starts, so later changes to that memory
    // don't reach the medium. If the channel points the other way, the medium gets 0xFF bytes.
    if (!reads && dma.type == DMA_FROM_MEMORY) {
        PhysMem_Read(dma.address, request.buffer.data(), request.length, 0,
                     PHYSMEM_REQUESTER_CHIPSET);
    } else {
        std::fill_n(request.buffer.begin(), request.length, 0xFF);  // nobody drives the bus
    }
}

// A refused transfer leaves the channel where it was. Any other outcome advances it by the full
// length, but only Done puts data into the guest's memory.
void FinishDMA(FloppyController* fdc) {
    const FloppyRequest& request = fdc->request;
    const FloppyTransfer& transfer = fdc->transfer;
    if (transfer.outcome == FloppyOutcome::Refused || transfer.dma.type == DMA_INVALID) {
        return;
    }
    if (transfer.outcome == FloppyOutcome::Done && transfer.dma.type == DMA_TO_MEMORY) {
        PhysMem_Write(transfer.dma.address, request.buffer.data(), request.length, 0,
                      PHYSMEM_REQUESTER_CHIPSET);
    }
    DMA_Advance(theCurrentVM->dma, fdc->dmaChannel, request.length);
}

// ---- Waiting -----------------------------------------------------------------------------------

// A callback that was late may find the next transfer, which isn't done yet.
void TransferDone(void* data) {
    auto* const fdc = static_cast<FloppyController*>(data);
    if (fdc->transfer.active && fdc->transfer.isDone) {
        Floppy_FinishTransfer(fdc);
    }
}

// The end of a transfer can disconnect the medium, whose file is still in use here.
AIOAction RunOnMedium(FloppyController* fdc) {
    FloppyLibDrive* const medium = &fdc->transfer.drive->medium;
    const FloppyOutcome outcome =
        co_await medium->ops->run(medium, fdc->transfer.operation, &fdc->request);
    // The coroutine only records the outcome. In synchronous mode StartTransfer is about to wait
    // and finishes the transfer itself; otherwise the callback does so from the poll loop.
    fdc->transfer.outcome = outcome;
    fdc->transfer.isDone = true;
    if (!fdc->synchronous) {
        Poll_CallbackRTime(TransferDone, fdc, 0, false, fdc->lock);
    }
}

void WaitForMedium(FloppyController* fdc) {
    FloppyTransfer& transfer = fdc->transfer;
    if (transfer.drive->remote) {
        return RemoteFloppy_WaitDrive(fdc);
    }
    // The transfer may already be done, with just its callback outstanding, and then nothing is
    // waited for. Each wait can let the coroutine go on; if there is nothing more to wait for, it
    // must have finished.
    while (!transfer.isDone && AIOMgr_Wait(transfer.drive->medium.file.get())) {
    }
    VERIFY(transfer.isDone);
}

void FloppyTimeout(void* data);

// The flag says that a timeout is armed, realTimeout on which clock. ClearTimeout picks the clock
// by the same setting, so it must not change in between.
void SetTimeout(FloppyController* fdc) {
    fdc->timeoutArmed = true;
    if (fdc->realTimeout) {
        Poll_CallbackRTime(FloppyTimeout, fdc, fdc->timeoutUs, false, fdc->lock);
    } else {
        VERIFY(PollQEV_AddVTimeTimer(FloppyTimeout, fdc, fdc->timeoutUs, fdc->lock) == PollSuccess);
    }
}

void ClearTimeout(FloppyController* fdc) {
    if (!std::exchange(fdc->timeoutArmed, false)) {
        return;
    }
    if (fdc->realTimeout) {
        Poll_CallbackRemoveRTime(FloppyTimeout, fdc, false);
    } else {
        PollQEV_RemoveVTimeTimer(FloppyTimeout, fdc);
    }
}

// Guests give up on a drive after a time of their own, which must not pass while the host is slow.
void FloppyTimeout(void* data) {
    auto* const fdc = static_cast<FloppyController*>(data);
    // Cleared before waiting, since finishing the transfer calls ClearTimeout, which would
    // otherwise remove a timer that has already fired.
    fdc->timeoutArmed = false;
    if (fdc->transfer.active) {
        // The guest stands still until the transfer is finished, so that it doesn't see the delay.
        MonitorLoop_Pause(true);
        Floppy_WaitForTransfer(fdc);
        MonitorLoop_Pause(false);
    }
}

void StartTransfer(FloppyController* fdc) {
    // Set before the work is handed out, as the medium may answer within that call.
    fdc->transfer.active = true;
    fdc->transfer.isDone = false;
    fdc->transfer.startUs = VmTime_ReadVirtualTime();
    if (fdc->transfer.drive->remote) {
        RemoteFloppy_Send(fdc);
    } else {
        RunOnMedium(fdc);
    }
    if (fdc->synchronous) {
        // In this mode no callback was queued, so this wait is what finishes the transfer.
        Floppy_WaitForTransfer(fdc);
    } else if (fdc->transfer.active) {
        SetTimeout(fdc);
    }
}

}  // namespace

void Floppy_WaitForTransfer(FloppyController* fdc) {
    if (fdc->transfer.active) {
        WaitForMedium(fdc);
        // Waiting can itself finish the transfer. Doing it twice would advance the DMA channel
        // twice and end a command that is already over.
        if (fdc->transfer.active) {
            Floppy_FinishTransfer(fdc);
        }
    }
}

// Drops the transfer without results, DMA or an ending; the caller puts the registers in order.
void Floppy_CancelTransfer(FloppyController* fdc) {
    if (!fdc->transfer.active) {
        return;
    }
    Log("FLOPPYLIB-MAIN : Cancelling outstanding AIO: 'FDC Reset'\n");
    if (fdc->transfer.drive->remote) {
        RemoteFloppy_AbortDrive(fdc);
    } else {
        // Local work can't be left behind, because the coroutine still uses the request and the
        // medium. It runs to its end and its outcome is ignored.
        WaitForMedium(fdc);
    }
    fdc->transfer.active = false;
    ClearTimeout(fdc);
    Poll_CallbackRemoveRTime(TransferDone, fdc, false);
    // No ending will run to do this, and the guest may have selected another drive by now.
    LED_SetActive(fdc->transfer.drive->led, false);
}

void Floppy_FinishTransfer(FloppyController* fdc) {
    const FloppyTransfer& transfer = fdc->transfer;
    // Comes first, so that nothing called from here takes the transfer for one that is still
    // running.
    fdc->transfer.active = false;
    fdc->touched = true;
    ClearTimeout(fdc);
    if (!fdc->synchronous) {
        Poll_CallbackRemoveRTime(TransferDone, fdc, false);
    }
    const int64_t elapsedUs = VmTime_ReadVirtualTime() - transfer.startUs;
    // A SENSE INTERRUPT STATUS after a data command is therefore answered with ST0_INVALID.
    fdc->regs.pendingStatuses = 0;
    if (transfer.operation == ReadId) {
        constexpr size_t kCylinder = 3;
        // The guest gets the cylinder where the heads are, whatever the medium has put there.
        fdc->request.results[kCylinder] = static_cast<uint8_t>(transfer.drive->medium.cylinder);
        Floppy_EndCommandAfter(fdc, FloppyEnding::Checked, fdc->minReadIdUs - elapsedUs);
    } else {
        if (transfer.operation != Verify) {
            FinishDMA(fdc);
        }
        // A minimum of 5000 us after 1200 us of work leaves 3800 us on the timer; after 7000 us
        // the difference is negative and the command ends right here.
        Floppy_EndCommandAfter(fdc, FloppyEnding::Completion, fdc->minTransferUs - elapsedUs);
    }
    // Left for last, because the steps above still use the drive and its results.
    if (transfer.outcome == FloppyOutcome::Lost) {
        Floppy_DisconnectAll(fdc);
    }
}

// Works through the cases that need no transfer, from a missing medium to a missing DMA channel,
// and starts a transfer only for what remains.
void Floppy_StartDataCommand(FloppyController* fdc) {
    FloppyRegisters& regs = fdc->regs;
    FloppyRequest& request = fdc->request;
    FloppyDrive& drive = fdc->Drive();
    const FloppyOperation operation = regs.command->operation;
    if (!drive.IsConnected()) {
        return Stall(fdc);
    }
    if ((operation == Read || operation == Write) &&
        !CheckGeometry(drive.medium.geometry, request)) {
        FloppyLib_SetResults(&request, FloppyResult::MissingAddressMark);
        // The guest gets this error at once in the result phase, without a stall or an interrupt.
        return Floppy_EndCommand(fdc);
    }
    SetPosition(&drive.medium, operation, request);
    request.rate = regs.dsrValid ? static_cast<FloppyRate>(regs.dsr & DSR_RATE) : FLOPPY_RATE_ANY;
    request.perpendicular = regs.perpendicular != 0;
    request.length = 0;
    fdc->transfer.drive = &drive;
    fdc->transfer.operation = operation;
    // ReadId and Verify use no DMA, and so don't carry the last command's channel state along.
    fdc->transfer.dma = {.type = DMA_INVALID};
    // Lit before the early exits below, since they too end in RunEnding, which turns it off.
    LED_SetActive(drive.led, true);
    if (operation == ReadId && drive.medium.geometry.sectors != FloppyGeometry().sectors) {
        return AnswerReadId(fdc);
    }
    if (operation != ReadId && operation != Verify) {
        // A guest that has asked for non-DMA mode would wait for bytes in the FIFO that never
        // come, so it gets the stalled drive instead.
        if ((regs.specify[1] & SPECIFY_NON_DMA) != 0 || fdc->dmaChannel >= kDMAChannels) {
            return Stall(fdc);
        }
        PrepareDMA(fdc);
    }
    StartTransfer(fdc);
}
