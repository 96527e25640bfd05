// The routines that both halves of an AHCI adapter run.
#include "devices/ahci/ahciShared.h"

#include <atomic>
#include <cstring>

#include "devices/scsi/hbaHosted.h"
#include "lib/log/guestLog.h"

namespace {

struct FisPlace {
    AHCIFisType type;
    uint32_t offset;  // in the area of received FISes
    uint32_t length;
};
constexpr FisPlace kFisPlaces[] = {
    {AHCI_FIS_DMA_SETUP, 0x00, 28},
    {AHCI_FIS_PIO_SETUP, 0x20, sizeof(AHCIRegisterFis)},
    {AHCI_FIS_REGISTER_D2H, 0x40, sizeof(AHCIRegisterFis)},
    {AHCI_FIS_SET_DEVICE_BITS, 0x58, sizeof(AHCIDeviceBitsFis)},
};

AHCIProtocol ProtocolOf(const ATATransferCommand& command) {
    switch (command.protocol) {
        case ATATransferCommand::kQueued:
            return command.write ? AHCI_PROTOCOL_NCQ_OUT : AHCI_PROTOCOL_NCQ_IN;
        case ATATransferCommand::kDMA:
            return command.write ? AHCI_PROTOCOL_DMA_OUT : AHCI_PROTOCOL_DMA_IN;
        default:
            return command.write ? AHCI_PROTOCOL_PIO_OUT : AHCI_PROTOCOL_PIO_IN;
    }
}

bool CheckTrim(const AHCIRegisterFis& fis, const AHCIPort& port) {
    constexpr uint8_t kTrim = 0x01, kMaxRangeBlocks = 3;
    if (fis.count == 0 || fis.count > kMaxRangeBlocks) {
        GUEST_LOG("AHCI-SHARED:Invalid sector count: %d for TRIM command on port: %d\n", fis.count,
                  port.number);
        return false;
    }
    if ((fis.features & kTrim) == 0) {
        GUEST_LOG(
            "AHCI-SHARED:TRIM bit not set. Features reg = 0x%x while doing TRIM command on port: "
            "%d\n",
            fis.features, port.number);
        return false;
    }
    return true;
}

}  // namespace

uint64_t AHCIRegisterFis::GetLBA() const {
    uint32_t low = 0, high = 0;
    memcpy(&low, lbaLow, sizeof lbaLow);
    memcpy(&high, lbaHigh, sizeof lbaHigh);
    return uint64_t{high} << 24 | low;
}

void AHCIRegisterFis::SetLBA(uint64_t lba) {
    const uint64_t high = lba >> 24;
    memcpy(lbaLow, &lba, sizeof lbaLow);
    memcpy(lbaHigh, &high, sizeof lbaHigh);
}

void AHCIUpdateIntr(AHCIShared* adapter, uint32_t portMask) {
    AHCIRegs* const regs = adapter->Regs();
    for (uint32_t port = 0; port < adapter->numPorts && portMask >> port != 0; port++) {
        if ((portMask >> port & 1) != 0 && (regs->ports[port].is & regs->ports[port].ie) != 0) {
            regs->is |= 1u << port;
        }
    }
    IntrSource_Set(&adapter->interrupt, (regs->ghc & kAHCIGhcIE) != 0 ? regs->is : 0);
}

void AHCIUpdateSStatus(AHCIPort* port) {
    AHCIPortRegs* const regs = port->Regs();
    const uint32_t detection = regs->sctl & kAHCIDetMask;
    if (detection != 0 || port->present == 0) {
        regs->ssts = detection == kAHCIDetOffline ? kAHCIDetOffline : 0;
        return;
    }
    const uint32_t highest = port->Adapter()->Regs()->cap >> kAHCICapSpeedShift & kAHCISpeedMask;
    const uint32_t limit = regs->sctl >> kAHCISpeedShift & kAHCISpeedMask;
    regs->ssts =
        (limit != 0 && limit < highest ? limit : highest) << kAHCISpeedShift | kAHCISstsLinkActive;
}

void AHCIClearNcqState(AHCIPort* port) {
    port->numOutstandingNcqCmds = 0;
    port->ncqTags = 0;
    port->ncqErrorNQbit = 0;
    port->erringTag = 0;
}

bool AHCISharedDecodeCFis(const AHCIRegisterFis& fis, const AHCIPort& port,
                          AHCITransfer* transfer) {
    *transfer = {};
    const ATATransferCommand* const command = ATA_FindTransferCommand(fis.command);
    if (command == nullptr) {
        return fis.command != ATA_DATA_SET_MANAGEMENT || CheckTrim(fis, port);
    }
    const bool queued = command->protocol == ATATransferCommand::kQueued;
    const uint8_t head = fis.device & kATADeviceHeadMask;
    const uint32_t count = queued ? fis.features : fis.count;
    const uint32_t countHigh = queued ? fis.featuresHigh : fis.countHigh;
    const uint64_t lba = fis.GetLBA();
    if ((fis.device & kATADeviceLBA) == 0) {
        transfer->startSector =
            ATA_ChsToLba(port.geometry, static_cast<uint16_t>(lba >> 8), head, fis.lbaLow[0]);
        transfer->numSectors = ATA_SectorCount(count, false);
        if (transfer->startSector == UINT64_MAX) {
            GUEST_LOG("AHCI-SHARED:startSector got calculated to be -1\n");
        }
    } else if (command->is48Bit) {
        transfer->startSector = lba;
        transfer->numSectors = ATA_SectorCount(countHigh << 8 | count, true);
    } else {
        transfer->startSector = uint64_t{head} << 24 | (lba & 0xFFFFFF);
        transfer->numSectors = ATA_SectorCount(count, false);
    }
    if (port.sectorShift >= 32 || uint64_t{transfer->numSectors} << port.sectorShift > UINT32_MAX) {
        GUEST_LOG("AHCI-SHARED:Bad numSectors (%u) and logical sector to bytes shift (%u)\n",
                  transfer->numSectors, port.sectorShift);
        return false;
    }
    transfer->flags = ProtocolOf(*command) | (command->is48Bit ? AHCITransfer::k48Bit : 0);
    transfer->command = fis.command;
    transfer->valid = 1;
    return true;
}

void AHCISharedPostFis(const AHCIPort& port, const void* fis) {
    const AHCIShared& adapter = *port.Adapter();
    if ((port.Regs()->cmd & kAHCICmdFR) == 0) {
        GUEST_LOG("AHCI-SHARED:Not posting RFIS on port: %d, since FR bit is not set.\n",
                  port.number);
        return;
    }
    if (adapter.busMaster == 0) {
        GUEST_LOG(
            "AHCI-SHARED:Not posting RFIS on port: %d, since adapter (sata%u) is  not busmaster.\n",
            port.number, adapter.number);
        return;
    }
    for (const FisPlace& place : kFisPlaces) {
        if (place.type == *static_cast<const uint8_t*>(fis)) {
            Hba_PhysMemWrite(port.Regs()->ReceivedFis() + place.offset, fis, place.length,
                             adapter.requester);
        }
    }
}

void AHCIPostD2H(AHCIPort* port, uint8_t status, uint8_t error, AHCIRegisterFis registers) {
    registers.type = AHCI_FIS_REGISTER_D2H;
    registers.command = status;
    registers.features = error;
    AHCISharedPostFis(*port, &registers);
    port->Regs()->tfd = uint32_t{error} << 8 | status;
}

AHCIRegisterFis AHCIGetSignature(const AHCIPort& port) {
    AHCIRegisterFis fis = {.count = 1};
    fis.SetLBA((port.isATAPI != 0 ? uint32_t{kATAPISignature} << 8 : 0) | 1);
    return fis;
}

void AHCIPostSignature(AHCIPort* port) {
    AHCIPostD2H(port, kATAStatusDRDY, kATADiagnosticPassed, AHCIGetSignature(*port));
}

void AHCIPostGoodD2H(AHCIPort* port, const AHCIRegisterFis& registers) {
    AHCIRegisterFis fis = registers;
    fis.flags = kAHCIFisInterrupt;
    AHCIPostD2H(port, kATAStatusDRDY, 0, fis);
    port->Regs()->is |= kAHCIIntrDHRS;
}

void AHCIPostErrorD2H(AHCIPort* port, uint8_t error, const AHCIRegisterFis& registers) {
    AHCIRegisterFis fis = registers;
    fis.flags = kAHCIFisInterrupt;
    AHCIPostD2H(port, kATAStatusDRDY | kATAStatusERR, error, fis);
    port->Regs()->is |= kAHCIIntrTFES;
}

void AHCIReleaseSlot(uint32_t* slots, uint32_t slot) {
    std::atomic_ref(*slots).store(*slots & ~(1u << slot), std::memory_order_release);
}
