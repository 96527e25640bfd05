// The back-end for a CD drive of the host that gets the guest's packets as they are. The library
// only keeps an eye on the tray's lock and on changes of the disc.
#include <algorithm>
#include <array>
#include <utility>

#include "lib/cdromlib/cdromInt.h"
#include "lib/log/guestLog.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/sg/sg.h"
#include "lib/user/msg.h"

namespace {

constexpr SCSISense kSenseFailed = {SCSI_KEY_NOT_READY, 0, 0};

class GenericDrive : public CDROMBackend {
  public:
    explicit GenericDrive(CDROMHandle* handle) : handle_(handle) {}
    ~GenericDrive() override;

    bool Connect();

    void Process(CDROMCommand* command) override;
    void PreventAllow(CDROMCommand* command, bool prevent) override;
    void Drain() override {
        while (SG_Wait(drive_.get())) {
        }
    }

  private:
    struct Packet {
        CDROMCommand* command;
        std::array<uint8_t, 255> sense = {};
    };

    static void Done(void* data, const SGResult& result);

    CDROMHandle* const handle_;
    std::unique_ptr<SGHandle> drive_;
    std::optional<bool> savedLock_;  // as the host had it
};

bool GenericDrive::Connect() {
    static bool optionsSet = false;
    if (!std::exchange(optionsSet, true)) {
        SG_SetConfigOpts({.timeoutSeconds = cdromOpt.passthroughTimeoutSeconds,
                          .closeSessionTimeoutSeconds = cdromOpt.sessionCloseTimeoutSeconds,
                          .aioManager = cdromOpt.aioManager});
    }
    const std::string path = SG_ResolveDeviceName(handle_->name);
    Log("CDROM-SG:  Opening device '%s'\n", path.c_str());
    SGHandle* drive;
    if (const AIOMgrError error = SG_Open(path, &drive); error != AIOMGR_SUCCESS) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.cdromGeneric.openFailed)Failed to connect to device '%s': %s.",
            path.c_str(), AIOMgr_Err2String(error));
        Log("CDROM-SG:  Failed to connect '%s' : %s (%lx)\n", path.c_str(),
            AIOMgr_Err2String(error), uint64_t{error});
        return false;
    }
    drive_.reset(drive);
    bool locked;
    if (SG_GetLockState(drive, &locked) == AIOMGR_SUCCESS) {
        savedLock_ = locked;
    } else {
        Msg_AppendAndPost(MsgSeverity::Info,
                          "@&!*@*@(msg.cdromGenericConnect.getlockfail)Failed to get the state of "
                          "the lock on the CD-ROM. When the virtual machine is powered off, the "
                          "host operating system might misinterpret the state of the drive.");
    }
    if (savedLock_ != handle_->guestLocked &&
        SG_LockDoor(drive, handle_->guestLocked) != AIOMGR_SUCCESS) {
        Msg_AppendAndPost(MsgSeverity::Info,
                          "@&!*@*@(msg.cdromGenericConnect.lockfail)Failed to reacquire the lock "
                          "on the CD-ROM. The guest operating system can misinterpret the state of "
                          "the drive.\n");
    }
    return true;
}

GenericDrive::~GenericDrive() {
    if (drive_ == nullptr || !savedLock_) {
        return;
    }
    if (const AIOMgrError error = SG_LockDoor(drive_.get(), *savedLock_); error != AIOMGR_SUCCESS) {
        Log("CDROM-SG:  Failed to restore lock state %u: %s (%lx)\n", *savedLock_,
            AIOMgr_Err2String(error), uint64_t{error});
    }
}

void GenericDrive::PreventAllow(CDROMCommand* command, bool prevent) {
    if (prevent != handle_->guestLocked) {
        if (const AIOMgrError error = SG_LockDoor(drive_.get(), prevent); error != AIOMGR_SUCCESS) {
            Log("CDROM-SG:  Failed to %slock door: %s (%lx)\n", prevent ? "" : "un",
                AIOMgr_Err2String(error), uint64_t{error});
        }
    }
    handle_->guestLocked = prevent;
    CDROM_Finish(command);
}

void GenericDrive::Process(CDROMCommand* command) {
    if (command->cdb[0] == SCSI_PREVENT_ALLOW_REMOVAL) {
        handle_->guestLocked = (command->cdb[4] & 1) != 0;
    }
    auto* const packet = new Packet{.command = command};
    const iovec entry = {command->buffer.data(), command->buffer.size()};
    SG_SendCmdAsync(drive_.get(),
                    {.cdb = std::span(command->cdb)
                                .first(std::min<size_t>(command->cdbLength, command->cdb.size())),
                     .entries = {&entry, command->buffer.empty() ? size_t{0} : 1},
                     .direction = command->direction,
                     .sense = packet->sense},
                    Done, packet);
}

// Tells the guest of a change that TEST UNIT READY has found, in place of the drive's own
// "nothing".
void AddPendingEvent(CDROMHandle* handle, std::span<uint8_t, 8> answer) {
    constexpr uint8_t kClasses = 0x07;
    if ((answer[2] & kClasses) == CDROM_CLASS_NONE ||
        CDROMUpdatePhysStateFromGESN(handle, answer)) {
        return;
    }
    const CDROMMediaEvent event = std::exchange(handle->pendingMediaEvent, CDROM_EVENT_NONE);
    if (event == CDROM_EVENT_NONE) {
        return CDROMProbeMedia(handle);
    }
    const uint8_t status =
        event == CDROM_EVENT_NEW_MEDIUM ? CDROM_STATUS_PRESENT : CDROM_STATUS_TRAY_OPEN;
    const uint8_t told[8] = {0, 6, CDROM_CLASS_MEDIA, answer[3], event, status};
    std::ranges::copy(told, answer.begin());
}

void GenericDrive::Done(void* data, const SGResult& result) {
    constexpr size_t kEventBytes = 8;
    const std::unique_ptr<Packet> packet(static_cast<Packet*>(data));
    CDROMCommand* const command = packet->command;
    const uint8_t opcode = command->cdb[0];
    SCSISense sense = SCSICdb_DecodeSense(packet->sense);
    const bool failed = result.error != AIOMGR_SUCCESS || result.status != SCSI_STATUS_GOOD;
    if (failed && sense.key == SCSI_KEY_NO_SENSE) {
        sense = kSenseFailed;
    }
    if (result.bytes > command->buffer.size()) {
        GUEST_LOG(
            "CDROM-SG:  Command %02X returned %lu bytes of data while only %u were expected\n",
            opcode, result.bytes, static_cast<unsigned>(command->buffer.size()));
    }
    command->numBytes =
        static_cast<uint32_t>(std::min<uint64_t>(result.bytes, command->buffer.size()));
    if (sense.key == SCSI_KEY_NO_SENSE && opcode == SCSI_GET_EVENT_STATUS &&
        CDROM_AsksFor(*command, CDROM_CLASS_MEDIA) && command->numBytes >= kEventBytes) {
        AddPendingEvent(command->handle, command->buffer.first<kEventBytes>());
    } else if (opcode == SCSI_TEST_UNIT_READY) {
        sense = CDROMUpdatePhysStateFromSense(command->handle, sense);
    }
    CDROM_Finish(command, sense);
}

}  // namespace

std::unique_ptr<CDROMBackend> CDROMGeneric_Open(CDROMHandle* handle) {
    auto drive = std::make_unique<GenericDrive>(handle);
    return drive->Connect() ? std::move(drive) : nullptr;
}
