// Both targets answer INQUIRY themselves and hand all other commands to the drive.
#include "devices/cdrom/scsiCdrom.h"

#include <algorithm>

#include "devices/cdrom/cdromDevice.h"
#include "devices/scsi/scsiDisk.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "lib/panic/panic.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/string/str.h"

namespace {

constexpr uint32_t kPnPCDROM = 3;

struct Request : CDROMCommand {
    SCSICommand* scsiCommand;
};

// The target can't split entries, so there is one at most.
std::span<uint8_t> BufferOf(SCSICommand* command) {
    const std::span<iovec> entries = command->dataEntries.Get();
    VERIFY(entries.size() <= 1);
    return entries.empty()
               ? std::span<uint8_t>()
               : std::span(static_cast<uint8_t*>(entries[0].iov_base), entries[0].iov_len);
}

void LogAndFinish(SCSICommand* command) {
    CDROM_LogResult(CDROMDevice_GetHandle(command->device->disk),
                    SCSICdb_DecodeSense(command->Sense()),
                    BufferOf(command).first(command->BytesTransferred()), command->xferType);
    SCSIDevice_Finish(command);
}

void SCSICdromDone(CDROMCommand* done) {
    const std::unique_ptr<Request> request(static_cast<Request*>(done));
    SCSICommand* const command = request->scsiCommand;
    const SCSIDevice& device = *command->device;
    const SCSISense sense = request->sense;
    Disk_CDROMCheckDisconnect(device.disk);
    command->residual -= request->numBytes;
    if (sense.key == SCSI_KEY_NO_SENSE) {
        SCSI_SetGood(command);
    } else {
        if (command->Opcode() != SCSI_TEST_UNIT_READY && sense.asc != kSenseNoMedium.asc) {
            GUEST_LOG("CDROM %s: CMD %#x (%s) FAILED (key %#x asc %#x ascq %#x)\n",
                      device.name.c_str(), command->Opcode(), device.OpcodeName(command->Opcode()),
                      sense.key, sense.asc, sense.ascq);
        }
        SCSI_SetSense(command, sense);
    }
    LogAndFinish(command);
}

class SCSICdrom : public SCSIDisk {
  public:
    SCSICdrom(DiskHandle* drive, SCSIBus* deviceBus, uint32_t id)
        : SCSIDisk(drive, deviceBus, id, SCSI_TYPE_CDROM) {
        minVirtualTimeUs = std::max(ConfigDB_GetInt32(0, "cdrom.minVirtualTime"), 0);
    }

    // The drive knows best what it supports.
    bool CheckCdb(const SCSICommand& command, uint16_t* invalidField) const override {
        const uint8_t opcode = command.Opcode();
        if (SCSICdb_GetDirection(&opcode) == SCSI_DIRECTION_UNKNOWN) {
            GUEST_WARNING("CDROM %s: Allowing unknown command %s (%#x). --ok\n", name.c_str(),
                          OpcodeName(opcode), opcode);
        }
        return !SCSICdb_ParseTransfer(command.cdb.data()) ||
               SCSIDisk::CheckCdb(command, invalidField);
    }

    void Execute(SCSICommand* command) override {
        const std::span<uint8_t> buffer = BufferOf(command);
        CDROM_LogCommand(CDROMDevice_GetHandle(disk), command->cdb, buffer, command->xferType);
        if (IsOwnCommand(*command)) {
            Answer(command);
            return LogAndFinish(command);
        }
        CDROMDevice_ProcessCommand(disk, new Request{{.cdb = command->cdb,
                                                      .cdbLength = command->cdbLen,
                                                      .direction = command->xferType,
                                                      .buffer = buffer,
                                                      .done = SCSICdromDone},
                                                     command});
        Disk_DrainIOIfSynchronous(disk);
    }

    bool CanSplitEntries(uint8_t) const override { return false; }
    SCSIDirection TransferDirection(uint8_t opcode) const override {
        return SCSICdb_GetDirection(&opcode);
    }
    const char* OpcodeName(uint8_t opcode) const override { return SCSICdb_GetName(&opcode); }
    bool IsDisk() const override { return false; }
    uint32_t PnPDeviceType() const override { return kPnPCDROM; }
    const char* ProductName() const override { return "Zorvan Virtual SCSI CDROM Drive"; }

  protected:
    virtual bool IsOwnCommand(const SCSICommand& command) const {
        return command.Opcode() == SCSI_INQUIRY || !HasLun(command.lun);
    }
    void Identify(SCSIInquiryData* data) const override {
        SCSI_FillInquiryIdentity(ConfigDB_GetString("Virtual CD-ROM", "%s.productID", name.c_str()),
                                 ConfigDB_GetString("Zorvan, Inc.", "%s.vendorID", name.c_str()),
                                 {}, *data);
    }
    std::span<const uint8_t> ModePage(uint8_t) const override { return {}; }
};

class ATAPICdrom : public SCSICdrom {
  public:
    using SCSICdrom::SCSICdrom;

  protected:
    bool IsOwnCommand(const SCSICommand& command) const override {
        return IsShortModeCommand(command) || SCSICdrom::IsOwnCommand(command);
    }
    void Answer(SCSICommand* command) override {
        if (IsShortModeCommand(*command)) {
            return SCSI_SetSense(command, kSenseInvalidOpcode);
        }
        SCSICdrom::Answer(command);
    }
    // Without a SCSI version, and without the features of the parallel bus.
    void Identify(SCSIInquiryData* data) const override {
        const std::string product =
            Str_AsprintfOrPanic(Disk_IsSATA(disk) ? "Zorvan SATA CD%u%X" : "Zorvan IDE CDR%u%X",
                                disk->bus, disk->target);
        SCSI_FillInquiryIdentity(product, "NECZorva", "1.00", *data);
        (*data)[2] &= 0xF8;
        (*data)[7] &= 0x8C;
    }

  private:
    // ATAPI has only the 10-byte forms.
    static bool IsShortModeCommand(const SCSICommand& command) {
        return command.Opcode() == SCSI_MODE_SELECT_6 || command.Opcode() == SCSI_MODE_SENSE_6;
    }
};

template <typename Target>
std::unique_ptr<SCSIDevice> Create(const std::string& name, SCSIBus* bus, uint32_t target) {
    DiskHandle* const disk = SCSIDisk_FindDisk(name, bus);
    return Disk_IsCDROM(disk) ? std::make_unique<Target>(disk, bus, target) : nullptr;
}

}  // namespace

std::unique_ptr<SCSIDevice> SCSICdrom_CreateCdrom(const std::string& name, SCSIBus* bus,
                                                  uint32_t target) {
    return Create<SCSICdrom>(name, bus, target);
}

std::unique_ptr<SCSIDevice> ATAPICdrom_Create(const std::string& name, SCSIBus* bus,
                                              uint32_t target) {
    return Create<ATAPICdrom>(name, bus, target);
}
