// The commands in an AHCI port's slots: those that are answered here, those that go to the SCSI
// core, and how these end.
#include <algorithm>
#include <atomic>

#include "devices/ahci/ahciInt.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/log/guestLog.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorAction.h"

namespace {

using Page = std::array<uint8_t, kATAIdentifyLength>;

enum LogAddress : uint8_t { LOG_DIRECTORY = 0x00, LOG_NCQ_ERROR = 0x10 };

// A slot that the guest has issued, as read from its memory once.
struct Slot {
    AHCIAdapter* adapter;
    AHCIPort* port;
    uint32_t number;
    uint64_t ctba;
    uint16_t prdtl;

    uint32_t Requester() const { return adapter->shared->requester; }
    uint64_t HeaderAddress() const {
        return port->Regs()->CommandList() + number * sizeof(AHCICommandHeader);
    }
};

struct AHCICommand : SCSICommand {
    Slot slot;
    AHCIProtocol protocol = AHCI_PROTOCOL_NO_DATA;
    uint8_t ataCommand = 0;
    bool descriptorInterrupt = false;
};

// ---- Guest memory ------------------------------------------------------------------------------

// Calls `visit(descriptor, index)` until it answers false, which is then the result.
template <typename Visitor>
bool VisitDescriptors(const Slot& slot, Visitor visit) {
    AHCIDescriptor batch[32];
    for (uint32_t first = 0; first < slot.prdtl; first += std::size(batch)) {
        const uint32_t count = std::min<uint32_t>(slot.prdtl - first, std::size(batch));
        Hba_PhysMemRead(slot.ctba + kAHCITableDescriptors + first * sizeof *batch, batch,
                        count * sizeof *batch, slot.Requester());
        for (uint32_t i = 0; i < count; i++) {
            if (!visit(batch[i], first + i)) {
                return false;
            }
        }
    }
    return true;
}

void SetBytesTransferred(const Slot& slot, uint32_t bytes) {
    if (!Hba_PhysMemWrite(slot.HeaderAddress() + offsetof(AHCICommandHeader, prdbc), &bytes,
                          sizeof bytes, slot.Requester())) {
        GUEST_LOG(
            "AHCI: sata%d:%d: Not updating prdbc field, could cause problems. Failed to map "
            "command list.\n",
            slot.adapter->number, slot.port->number);
    }
}

// Fills in what the slot's header says, and reads its FIS.
bool ReadSlot(Slot* slot, AHCIRegisterFis* fis) {
    const uint32_t port = slot->port->number;
    if (!PhysMem_IsValidRange(slot->port->Regs()->CommandList(),
                              kAHCISlots * sizeof(AHCICommandHeader))) {
        GUEST_LOG("AHCI-USER:Failed to map command header. PortNum: %d, SlotNum: %d\n", port,
                  slot->number);
        return false;
    }
    AHCICommandHeader header;
    Hba_PhysMemRead(slot->HeaderAddress(), &header, sizeof header, slot->Requester());
    slot->prdtl = header.prdtl;
    slot->ctba = header.ctba - header.ctba % kAHCICommandTableAlignment;
    if (slot->ctba != header.ctba) {
        static std::atomic<bool> logged;
        if (!logged.exchange(true)) {
            Log("AHCI-USER: sata%d:%d: ctba value (0x%lx) is not 128-byte aligned.\n",
                slot->adapter->number, port, header.ctba);
        }
        Hba_PhysMemWrite(slot->HeaderAddress() + offsetof(AHCICommandHeader, ctba), &slot->ctba,
                         sizeof slot->ctba, slot->Requester());
    }
    if (!PhysMem_IsValidRange(slot->ctba,
                              kAHCITableDescriptors + slot->prdtl * sizeof(AHCIDescriptor))) {
        GUEST_LOG("AHCI-USER:Failed to map command table. PortNum: %d, SlotNum: %d\n", port,
                  slot->number);
        return false;
    }
    Hba_PhysMemRead(slot->ctba, fis, sizeof *fis, slot->Requester());
    return true;
}

bool CopyToGuest(const Slot& slot, std::span<const uint8_t> data) {
    bool failed = false;
    VisitDescriptors(slot, [&](const AHCIDescriptor& descriptor, uint32_t index) {
        const size_t length = std::min<size_t>(descriptor.Length(), data.size());
        failed = true;
        if (descriptor.dba % 2 != 0) {
            GUEST_LOG(
                "AHCI-USER:Base address: PRD entry is not word aligned. prdt[%u].dba = 0x%lx, "
                "prdt[%u].dbc = %u\n",
                index, descriptor.dba, index, descriptor.Length() - 1);
        } else if (descriptor.Length() % 2 != 0) {
            GUEST_LOG(
                "AHCI-USER:Byte counts in PRD entry is not even. prdt[%u].dba = 0x%lx, "
                "prdt[%u].dbc = %u\n",
                index, descriptor.dba, index, descriptor.Length() - 1);
        } else if (!Hba_PhysMemWrite(descriptor.dba, data.data(), length, slot.Requester())) {
            GUEST_LOG("AHCI-USER:Failed to map guest's memory\n");
        } else {
            failed = false;
            data = data.subspan(length);
        }
        return !failed && !data.empty();
    });
    if (!failed && !data.empty()) {
        GUEST_LOG("AHCI-USER:Still %u-bytes remaining but there are no more PRD entries\n",
                  static_cast<uint32_t>(data.size()));
    }
    return data.empty();
}

// ---- Commands that are answered here -----------------------------------------------------------

AHCIResult Refuse(const Slot& slot) {
    SetBytesTransferred(slot, 0);
    AHCIPostErrorD2H(slot.port, kATAErrorABRT);
    return AHCI_FAILED;
}

bool ReturnPage(const Slot& slot, AHCIRegisterFis fis, std::span<const uint8_t> page) {
    if (!CopyToGuest(slot, page)) {
        return false;
    }
    fis.type = AHCI_FIS_PIO_SETUP;
    fis.flags = kAHCIFisInterrupt | kAHCIFisToHost;
    fis.command = kATAStatusDRDY;
    fis.features = fis.featuresHigh = fis.icc = fis.control = 0;
    fis.transferCount = static_cast<uint16_t>(page.size());
    fis.reserved = 0;
    AHCISharedPostFis(*slot.port, &fis);
    SetBytesTransferred(slot, fis.transferCount);
    slot.port->Regs()->is |= kAHCIIntrPSS;
    slot.port->Regs()->tfd = kATAStatusDRDY;
    return true;
}

AHCIResult Identify(const Slot& slot, const AHCIRegisterFis& fis) {
    AHCIPort* const port = slot.port;
    if (fis.command == ATA_IDENTIFY && port->isATAPI != 0) {
        AHCIRegisterFis signature = AHCIGetSignature(*port);
        signature.device = fis.device & kATADeviceSelect;
        AHCIPostErrorD2H(port, kATAErrorABRT, signature);
        GUEST_LOG("AHCI-USER: sata%d:%d: Aborting ATA_CMD_IDENTIFY on CDROM.\n",
                  slot.adapter->number, port->number);
        return AHCI_FAILED;
    }
    ATAIdentity& identity = slot.adapter->identities[port->number];
    ATAIdentity_Seal(&identity, port->geometry);
    if (!ReturnPage(slot, fis, identity.Bytes())) {
        GUEST_LOG("AHCI-USER:Identify command failed at PortNum: %d, CmdSlot: %d\n", port->number,
                  slot.number);
        return Refuse(slot);
    }
    return AHCI_COMPLETED;
}

Page BuildErrorLog(const Slot& slot) {
    constexpr uint8_t kNotQueued = 0x80;
    const AHCIPort& port = *slot.port;
    if (port.ncqErrorNQbit != 0) {
        GUEST_LOG("AHCI-USER: sata%d:%d: NCQ cmd failure was due to nonNCQ cmd. Erring tag: %d\n",
                  slot.adapter->number, port.number, port.erringTag);
    } else {
        GUEST_LOG(
            "AHCI-USER: sata%d:%d: NCQ cmd failure was not due to nonNCQ cmd. Erring tag: %d\n",
            slot.adapter->number, port.number, port.erringTag);
    }
    Page page = {};
    page[0] = port.ncqErrorNQbit != 0 ? kNotQueued : port.erringTag % kAHCISlots;
    page[2] = kATAStatusDRDY | kATAStatusERR;
    page[3] = kATAErrorTK0NF;
    ATA_SetPageChecksum(page);
    return page;
}

// A word for each log with its pages; that of the directory itself has the version.
Page BuildLogDirectory() {
    Page page = {};
    page[2 * LOG_DIRECTORY] = 1;
    page[2 * LOG_NCQ_ERROR] = 1;
    return page;
}

AHCIResult ReadLog(const Slot& slot, const AHCIRegisterFis& fis) {
    const uint32_t adapter = slot.adapter->number, port = slot.port->number;
    const uint8_t address = fis.lbaLow[0];
    const int firstPage = fis.lbaHigh[1] << 8 | fis.lbaLow[1];
    const int numPages = fis.countHigh << 8 | fis.count;
    if (address != LOG_DIRECTORY && address != LOG_NCQ_ERROR) {
        GUEST_LOG("AHCI-USER: sata%d:%d: Unknown log address: 0x%x\n", adapter, port, address);
    } else if (firstPage != 0 || numPages != 1) {
        GUEST_LOG("AHCI-USER: sata%d:%d: Abnormal start (%d) and numPages (%d) while reading %s\n",
                  adapter, port, firstPage, numPages,
                  address == LOG_DIRECTORY ? "Log Dir" : "NCQ Cmd Error.");
    } else if (ReturnPage(slot, fis,
                          address == LOG_DIRECTORY ? BuildLogDirectory() : BuildErrorLog(slot))) {
        slot.port->numOutstandingNcqCmds = 0;
        return AHCI_COMPLETED;
    } else {
        GUEST_LOG(
            "AHCI-USER: sata%d:%d: Not enough buffer specified in PRDT. Failing READ LOG EXT.\n",
            adapter, port);
    }
    GUEST_LOG("AHCI-USER: sata%d:%d: READ LOG EXT command failed. CmdSlot: %d\n", adapter, port,
              slot.number);
    return Refuse(slot);
}

AHCIResult ResetDevice(const Slot& slot) {
    if (slot.port->isATAPI == 0) {
        return Refuse(slot);
    }
    SCSI_ResetDevice(slot.adapter->bus, slot.port->number, SCSILogReset::No);
    AHCIPostSignature(slot.port);
    return AHCI_COMPLETED;
}

AHCIResult ExecuteNonData(const Slot& slot, const AHCIRegisterFis& fis) {
    AHCIPort* const port = slot.port;
    const ATADrive drive = {ATAController::AHCI, port->number,
                            &slot.adapter->identities[port->number], &port->geometry,
                            &port->powerMode};
    ATATaskFile registers = {fis.command, fis.features, fis.count, fis.device, fis.GetLBA()};
    if (!ATA_ExecuteNonData(drive, &registers)) {
        GUEST_LOG("AHCI-USER:Non-data command failed at PortNum: %d, CmdSlot: %d\n", port->number,
                  slot.number);
        return Refuse(slot);
    }
    AHCIRegisterFis answer = {.device = registers.device, .count = registers.count};
    answer.SetLBA(registers.lba);
    SetBytesTransferred(slot, 0);
    AHCIPostGoodD2H(port, answer);
    return AHCI_COMPLETED;
}

// ---- Commands for the SCSI core ----------------------------------------------------------------

AHCICommand* NewCommand(const Slot& slot, uint8_t ataCommand) {
    auto* const command = slot.adapter->NewCommand<AHCICommand>();
    command->slot = slot;
    command->ataCommand = ataCommand;
    command->requester = slot.Requester();
    command->xferType = SCSI_DIRECTION_NONE;
    command->tag = SCSI_TAG_ORDERED;
    return command;
}

AHCIResult Submit(AHCICommand* command) {
    SCSI_SubmitCommand(command->slot.adapter->bus, command, command->slot.port->number);
    return AHCI_SUBMITTED;
}

AHCIResult AHCISubmitAtaCmd(const Slot& slot, const AHCITransfer& transfer,
                            const AHCIRegisterFis& fis) {
    constexpr uint8_t kForceUnitAccess = 0x80;  // of a queued command's device register
    AHCICommand* const command = NewCommand(slot, transfer.command);
    const AHCIProtocol protocol = command->protocol = transfer.Protocol();
    if (AHCI_IsQueued(protocol)) {
        command->tag = SCSI_TAG_SIMPLE;  // the guest leaves their order to the disk
    }
    const bool read = protocol != AHCI_PROTOCOL_PIO_OUT && protocol != AHCI_PROTOCOL_DMA_OUT &&
                      protocol != AHCI_PROTOCOL_NCQ_OUT;
    command->cdbLen =
        SCSICdb_BuildTransfer({transfer.startSector, transfer.numSectors, read}, command->cdb);
    if ((protocol == AHCI_PROTOCOL_NCQ_OUT && (fis.device & kForceUnitAccess) != 0) ||
        (!read && !ATAIdentity_HasWriteCache(slot.adapter->identities[slot.port->number]))) {
        command->cdb[1] = kSCSIForceUnitAccess;
    }
    command->xferType = read ? SCSI_DIRECTION_IN : SCSI_DIRECTION_OUT;
    return Submit(command);
}

AHCIResult SubmitFlush(const Slot& slot, uint8_t ataCommand) {
    AHCICommand* const command = NewCommand(slot, ataCommand);
    command->cdb[0] = SCSI_SYNCHRONIZE_CACHE;
    command->cdbLen = SCSICdb_GetGroupLength(SCSI_SYNCHRONIZE_CACHE);
    return Submit(command);
}

AHCIResult AHCISubmitAtapiCmd(const Slot& slot) {
    uint8_t packet[kSCSIMaxCdbLength] = {};
    Hba_PhysMemRead(slot.ctba + kAHCITablePacket, packet, kATAPIPacketLength, slot.Requester());
    const int64_t length = SCSICdb_GetXferLength(packet, {}, kCDROMSectorSize);
    const SCSIDirection direction = SCSICdb_GetDirection(packet);
    if (direction == SCSI_DIRECTION_UNKNOWN) {
        GUEST_LOG("AHCI-USER: Unknown ATAPI command 0x%02X\n", packet[0]);
    }
    if (length < 0) {
        GUEST_LOG("AHCI-USER: Invalid size in command \n");
        return Refuse(slot);
    }
    AHCICommand* const command = NewCommand(slot, ATA_PACKET);
    ATAPI_PrepareCommand(ATAController::AHCI, packet,
                         SCSI_GetDevice(slot.adapter->bus, slot.port->number), &slot.port->sense,
                         command);
    if (length != 0 && direction != SCSI_DIRECTION_UNKNOWN) {
        command->xferType = direction;
    }
    return Submit(command);
}

// ---- Endings -----------------------------------------------------------------------------------

// Takes the command off the port's books. False for a queued command whose end the guest must not
// see, since another has failed before it.
bool Retire(const AHCICommand& command) {
    AHCIPort* const port = command.slot.port;
    if (!AHCI_IsQueued(command.protocol)) {
        port->state &= ~kAHCIPortCommandActive;
        return true;
    }
    port->ncqTags &= ~(1u << command.slot.number);
    if (port->numOutstandingNcqCmds == kAHCIAwaitsErrorLog) {
        GUEST_LOG("AHCI: sata%d:%d: Already waiting for READ LOG EXT. Ignoring  completion.\n",
                  command.slot.adapter->number, port->number);
        return false;
    }
    port->numOutstandingNcqCmds = std::max(port->numOutstandingNcqCmds - 1, 0);
    return true;
}

void PostDeviceBits(AHCIPort* port, uint8_t status, uint8_t error, uint32_t tags) {
    const AHCIDeviceBitsFis fis = {AHCI_FIS_SET_DEVICE_BITS, kAHCIFisInterrupt, status, error,
                                   tags};
    AHCISharedPostFis(*port, &fis);
    port->Regs()->tfd = uint32_t{error} << 8 | status;
    port->Regs()->is |= kAHCIIntrSDBS;
}

void ReportSuccess(const AHCICommand& command) {
    AHCIPort* const port = command.slot.port;
    AHCIPortRegs* const regs = port->Regs();
    SetBytesTransferred(command.slot, command.BytesTransferred());
    if (command.descriptorInterrupt) {
        regs->is |= kAHCIIntrDPS;
    }
    if (AHCI_IsQueued(command.protocol)) {
        PostDeviceBits(port, kATAStatusDRDY, 0, 1u << command.slot.number);
        AHCIReleaseSlot(&regs->sact, command.slot.number);
        return;
    }
    if (command.protocol == AHCI_PROTOCOL_PIO_IN) {
        regs->tfd = kATAStatusDRDY;
    } else {
        AHCIPostGoodD2H(port);
    }
    if (command.ataCommand == ATA_PACKET || command.protocol == AHCI_PROTOCOL_PIO_IN ||
        command.protocol == AHCI_PROTOCOL_PIO_OUT) {
        regs->is |= kAHCIIntrPSS;
    }
    if (!ATAPI_KeepsSense(command.Opcode())) {
        port->sense = {};
    }
    AHCIReleaseSlot(&regs->ci, command.slot.number);
}

// The port halts, and the slot's bit stays set, so that the guest can tell which command it was.
void ReportFailure(const AHCICommand& command) {
    AHCIPort* const port = command.slot.port;
    AHCIPortRegs* const regs = port->Regs();
    const uint32_t adapter = command.slot.adapter->number;
    regs->cmd &= ~kAHCICmdCR;
    if (command.ataCommand == ATA_PACKET) {
        port->sense = SCSICdb_DecodeSense(command.Sense());
        if (command.btstat == SCSI_HOST_INVALID_PARAMETER) {
            GUEST_LOG("AHCI: sata%d:%d: Command failed. Invalid parameter in CDB.\n", adapter,
                      port->number);
            regs->is |= kAHCIIntrOFS;
        }
        AHCIPostErrorD2H(port, static_cast<uint8_t>(port->sense.key << kATAErrorSenseKeyShift));
    } else if (AHCI_IsQueued(command.protocol)) {
        PostDeviceBits(port, kATAStatusDRDY | kATAStatusERR, kATAErrorTK0NF, 0);
        regs->is |= kAHCIIntrTFES;
        port->numOutstandingNcqCmds = kAHCIAwaitsErrorLog;
        port->ncqErrorNQbit = 0;
        port->erringTag = command.slot.number;
        const uint32_t message[3] = {port->number};
        MonitorAction_PostMsg(command.slot.adapter->channel, AHCI_MESSAGE_NCQ_ERROR, message,
                              sizeof message, false);
        GUEST_LOG(
            "AHCI: sata%d:%d: NCQ Command (0x%x) failed. Posted sync Msg and halted the port.\n",
            adapter, port->number, command.ataCommand);
    } else {
        // Drivers repeat a command after any other error than one of the medium.
        const bool isFinal = SCSICdb_DecodeSense(command.Sense()).key == SCSI_KEY_HARDWARE_ERROR;
        AHCIPostErrorD2H(port, isFinal ? kATAErrorUNC : kATAErrorTK0NF);
        GUEST_LOG("AHCI: sata%d:%d: Non-NCQ Command (0x%x) failed. Halted the port.\n", adapter,
                  port->number, command.ataCommand);
    }
}

void ReportAbort(const AHCICommand& command) {
    AHCIPort* const port = command.slot.port;
    port->Regs()->cmd &= ~kAHCICmdCR;
    AHCIPostErrorD2H(port, kATAErrorABRT);
    GUEST_LOG("AHCI:Cmd 0x%x aborted at port 0x%x. Port (%d) halted.\n", command.Opcode(),
              command.slot.number, port->number);
}

void End(SCSICommand* ended, void (*report)(const AHCICommand&)) {
    const auto& command = *static_cast<AHCICommand*>(ended);
    const AHCIAdapter& adapter = *command.slot.adapter;
    const AHCIPort& port = *command.slot.port;
    // A port that the guest has stopped tells nothing: its memory may be in other use by now.
    if (Retire(command) && report != nullptr && (port.Regs()->cmd & kAHCICmdST) != 0) {
        report(command);
        AHCIUpdateIntr(adapter.shared, 1u << port.number);
    }
    HBAAdapter::DeleteCommand(ended);
    if (port.cmdsToIssue != 0 && (port.Regs()->cmd & kAHCICmdCR) != 0 &&
        Checkpoint_GetMode() != CHECKPOINT_MODE_STUNNING) {
        MonitorAction_PostMsg(adapter.channel, AHCI_MESSAGE_ISSUE, nullptr, 0, false);
    }
}

}  // namespace

AHCIResult AHCIProcessCommand(AHCIAdapter* adapter, AHCIPort* port, uint32_t number,
                              const AHCITransfer& transfer) {
    Slot slot = {adapter, port, number};
    AHCIRegisterFis fis;
    if (!ReadSlot(&slot, &fis)) {
        AHCIPostErrorD2H(port, kATAErrorABRT);
        return AHCI_FAILED;
    }
    // The guest may have changed the FIS since it was decoded; the port's books go by the first.
    if (transfer.valid != 0) {
        return port->isATAPI != 0 ? Refuse(slot) : AHCISubmitAtaCmd(slot, transfer, fis);
    }
    switch (fis.command) {
        case ATA_IDENTIFY:
        case ATA_IDENTIFY_PACKET:
            return Identify(slot, fis);
        case ATA_PACKET:
            return port->isATAPI != 0 ? AHCISubmitAtapiCmd(slot) : Refuse(slot);
        case ATA_DEVICE_RESET:
            return ResetDevice(slot);
        case ATA_READ_LOG_EXT:
            return ReadLog(slot, fis);
        case ATA_FLUSH_CACHE:
        case ATA_FLUSH_CACHE_EXT:
            return port->isATAPI != 0 ? Refuse(slot) : SubmitFlush(slot, fis.command);
        case ATA_DATA_SET_MANAGEMENT:
            GUEST_LOG("AHCI-USER:ATA Trim command is not supported.\n");
            return Refuse(slot);
        default:
            return ExecuteNonData(slot, fis);
    }
}

bool AHCIAdapter::BuildSGList(SCSICommand* scsiCommand) {
    auto* const command = static_cast<AHCICommand*>(scsiCommand);
    if (command->xferType == SCSI_DIRECTION_NONE) {
        return true;
    }
    uint64_t total = 0;
    VisitDescriptors(command->slot, [&](const AHCIDescriptor& descriptor, uint32_t) {
        HBAHosted_AddBuffer(command, descriptor.dba, descriptor.Length());
        command->descriptorInterrupt |= descriptor.WantsInterrupt();
        total += descriptor.Length();
        return total <= UINT32_MAX;
    });
    if (command->ataCommand != ATA_PACKET && total != command->iov.numBytes) {
        GUEST_LOG("AHCI-SHARED:PRDT not OK. numBytesInCommand=%u while numBytesInPrdt=%u\n",
                  static_cast<uint32_t>(command->iov.numBytes), static_cast<uint32_t>(total));
    }
    return true;
}

void AHCIAdapter::Complete(SCSICommand* command) { End(command, ReportSuccess); }
void AHCIAdapter::CompleteWithError(SCSICommand* command) { End(command, ReportFailure); }
void AHCIAdapter::Aborted(SCSICommand* command) { End(command, ReportAbort); }
void AHCIAdapter::Flushed(SCSICommand* command) { End(command, nullptr); }
