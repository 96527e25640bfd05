// The floppy controller's commands that need a medium, and their DMA.
#include <algorithm>

#include "devices/floppy/floppyInt.h"
#include "devices/misc/legacy/dma.h"
#include "lib/log/guestLog.h"
#include "qev/main/vm.h"
#include "vmcore/qev/main/memory/physMemHandle.h"

namespace {

using enum FloppyOperation;

constexpr uint8_t SPECIFY_NON_DMA = 0x01;  // in its second byte
constexpr uint32_t kSmallestSectorBytes = 128;

// The guest sees a drive that never answers.
void Stall(FloppyController* fdc) {
    FloppyLib_SetResults(&fdc->request, FloppyResult::MissingAddressMark);
    Floppy_EndCommandAfter(fdc, FloppyEnding::Checked, kFloppySeekUs);
}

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
        constexpr uint8_t kLargestShown = 23;  // what an int holds
        GUEST_LOG("FLOPPYLIB-MAIN : unsupported geometry, sector size code %02x (%d bytes)\n",
                  sizeCode,
                  static_cast<int>(kSmallestSectorBytes << std::min(sizeCode, kLargestShown)));
    } else {
        return true;
    }
    return false;
}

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

void StartReadId(FloppyController* fdc) {
    const FloppyLibDrive& medium = fdc->Drive().medium;
    if (medium.geometry.sectors == FloppyGeometry().sectors) {
        FloppyImage_ReadId(medium, &fdc->request);
        fdc->regs.pendingStatuses = 0;
        Floppy_EndCommandAfter(fdc, FloppyEnding::Checked, fdc->minReadIdUs);
        return;
    }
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

FloppyOutcome RunOnMedium(FloppyLibDrive* medium, FloppyOperation operation,
                          FloppyRequest* request) {
    switch (operation) {
        case Read:
        case ReadTrack:
            return FloppyImage_Read(medium, request);
        case Write:
            return FloppyImage_Write(medium, request);
        case Format:
            return FloppyImage_Format(medium, request);
        default:  // images know neither deleted sectors nor bad ones
            GUEST_WARNING("FLOPPYLIB-IMAGE: PassThrough function not implemented 0x%X\n",
                          request->parameters[FLOPPY_CODE]);
            return FloppyOutcome::Done;
    }
}

// The channel's count says how much is moved, up to a buffer full.
FloppyOutcome RunWithDMA(FloppyController* fdc, FloppyOperation operation) {
    FloppyRequest& request = fdc->request;
    const DMATransfer transfer = DMA_GetTransfer(theCurrentVM->dma, fdc->dmaChannel);
    request.length = std::min(transfer.bytes, kFloppyBufferBytes);
    const bool reads = operation == Read || operation == ReadTrack || operation == ReadDeleted;
    if (!reads && transfer.type == DMA_FROM_MEMORY) {
        PhysMem_Read(transfer.address, request.buffer.data(), request.length, 0,
                     PHYSMEM_REQUESTER_CHIPSET);
    } else {
        std::fill_n(request.buffer.begin(), request.length, 0xFF);  // nobody drives the bus
    }
    const FloppyOutcome outcome = RunOnMedium(&fdc->Drive().medium, operation, &request);
    if (outcome == FloppyOutcome::Refused || transfer.type == DMA_INVALID) {
        return outcome;
    }
    if (outcome == FloppyOutcome::Done && transfer.type == DMA_TO_MEMORY) {
        PhysMem_Write(transfer.address, request.buffer.data(), request.length, 0,
                      PHYSMEM_REQUESTER_CHIPSET);
    }
    DMA_Advance(theCurrentVM->dma, fdc->dmaChannel, request.length);
    return outcome;
}

}  // namespace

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
        return Floppy_EndCommand(fdc);
    }
    SetPosition(&drive.medium, operation, request);
    request.rate = regs.dsrValid ? static_cast<FloppyRate>(regs.dsr & DSR_RATE) : FLOPPY_RATE_ANY;
    LED_SetActive(drive.led, true);
    if (operation == ReadId) {
        return StartReadId(fdc);
    }
    const bool usesDMA = operation != Verify;
    if (usesDMA && ((regs.specify[1] & SPECIFY_NON_DMA) != 0 || fdc->dmaChannel >= kDMAChannels)) {
        return Stall(fdc);
    }
    const FloppyOutcome outcome =
        usesDMA ? RunWithDMA(fdc, operation) : RunOnMedium(&drive.medium, operation, &request);
    regs.pendingStatuses = 0;
    Floppy_EndCommandAfter(fdc, FloppyEnding::Completion, fdc->minTransferUs);
    if (outcome == FloppyOutcome::Lost) {
        Floppy_DisconnectAll(fdc);
    }
}
