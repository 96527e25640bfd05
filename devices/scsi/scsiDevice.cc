// The generic target: its commands, then flushing, then its checkpoint.
#include "devices/scsi/scsiDevice.h"

#include <algorithm>
#include <utility>

#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiOpcodes.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/panic/panic.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "qev/main/device/led.h"
#include "vmcore/time/vtDelay.h"

namespace {

// Byte 1 of the CDBs.
constexpr uint8_t kReservedBelowLun = 0x1F;
constexpr uint8_t kInquiryVitalProductData = 0x01;
constexpr uint8_t kInquiryCommandData = 0x02;
// Bits 2 to 4. With the two flags above they fill 0x1F. The top three bits of byte 1 hold the LUN
// in old CDBs and are left unchecked.
constexpr uint8_t kInquiryReserved = 0x1C;
constexpr uint8_t kReserveExtent = 0x01;
constexpr uint8_t kReserveThirdParty = 0x10;
constexpr uint8_t kDiagnosticSelfTest = 0x04;

// Standard INQUIRY data.
constexpr uint8_t kQualifierNoUnit = 0x60;
constexpr uint8_t kRemovable = 0x80;
constexpr uint8_t kVersionSCSI2 = 0x02;
constexpr uint8_t kFeatures = 0x73;  // wide and synchronous transfers, queuing, soft reset

// PAGE_ALL is also the mask of the page code's six bits in byte 2 of MODE SENSE.
enum ModePageCode : uint8_t {
    PAGE_DISCONNECT = 0x02,
    PAGE_PERIPHERAL = 0x09,
    PAGE_CONTROL = 0x0A,
    PAGE_ALL = 0x3F,
};
// Only the values that get special treatment are named. The other two, current (0) and default
// (2), both return the pages as ModePage gives them.
enum PageControl : uint8_t { VALUES_CHANGEABLE = 1, VALUES_SAVED = 3 };

// What REQUEST SENSE returns when nothing has failed.
constexpr std::array<uint8_t, 64> kNoSense = {uint8_t{SCSI_SENSE_VALID} | SCSI_SENSE_FIXED_CURRENT,
                                              0,
                                              0,
                                              0,
                                              0,
                                              0,
                                              0,
                                              10,
                                              0,
                                              0xAA,
                                              0x55,
                                              0x40};

// Byte 4 of the REQUEST SENSE CDB is the allocation length, the most that the guest takes.
void ReturnSense(SCSICommand* command, std::span<const uint8_t> sense) {
    SCSI_ReturnData(command, sense, command->cdb[4]);
}

// "hard-disk.dropioFrequency": every so many completions are withheld until the next flush.
bool IsDueToBeDropped() {
    // The setting is read once, on the first completion, and the counter is shared by all targets.
    // Zero or a negative value turns the test off, and then the counter stands still.
    static const int32_t frequency = ConfigDB_GetInt32(0, "hard-disk.dropioFrequency");
    static uint64_t finished = 0;  // guarded by the VM lock
    return frequency > 0 && ++finished % static_cast<uint64_t>(frequency) == 0;
}

// Returns null when no command in the queue came from that CCB.
SCSICommand* Find(const SCSICommandQueue& queue, uint64_t ccbAddr) {
    SCSICommand* command = queue.First();
    while (command != nullptr && command->ccbAddr != ccbAddr) {
        command = command->next;
    }
    return command;
}

}  // namespace

// The settings are looked up under `name`, not `deviceName`, which has been moved from by then.
// This works because `name` is declared before them in the class, so it must stay there. For
// "scsi0:1" the first key is "scsi0:1.useBounceBuffers". Only an explicit 1 forces bouncing; 0 and
// an absent setting both mean the default. A negative minimum time counts as 0.
SCSIDevice::SCSIDevice(std::string deviceName, SCSIBus* deviceBus, uint32_t id,
                       SCSIDeviceType deviceType)
    : name(std::move(deviceName)),
      bus(deviceBus),
      target(id),
      type(deviceType),
      alwaysBounce(ConfigDB_GetTriState(-1, "%s.useBounceBuffers", name.c_str()) == 1),
      trackSectorChecksums(ConfigDB_GetBool(false, "%s.trackSectorChecksums", name.c_str())),
      minVirtualTimeUs(std::max(ConfigDB_GetInt32(0, "hard-disk.minVirtualTime"), 0)) {
    Log("SCSI DEVICE (%s): Computed value of %s.useBounceBuffers: %s\n", name.c_str(), name.c_str(),
        alwaysBounce ? "always" : "default");
}

// ---- Commands ----------------------------------------------------------------------------------

void SCSIDevice_Start(SCSIDevice* device, SCSICommand* command) {
    if (device->led != nullptr) {
        LED_SetActive(device->led, true);
    }
    // Starts as if nothing had been transferred, so it has to be set before anything answers the
    // command.
    command->residual = static_cast<uint32_t>(command->iov.numBytes);
    // Taken out before the opcode is looked at, because any command, not just REQUEST SENSE, ends
    // the life of the pending sense.
    const std::vector<uint8_t> sense = std::exchange(device->pendingSense, {});
    // Pending sense is returned here, without going through Execute, so derived targets needn't
    // know of it. A REQUEST SENSE with nothing pending goes on to Execute, and the base answers it
    // with kNoSense.
    if (command->Opcode() == SCSI_REQUEST_SENSE && !sense.empty()) {
        ReturnSense(command, sense);
        SCSIDevice_Finish(command);
    } else {
        device->Execute(command);
    }
}

void SCSIDevice_Finish(SCSICommand* command) {
    SCSIDevice* const device = command->device;
    const HBALockScope scope(device->Adapter()->lock);
    // The order of the two tests matters: each completion is counted, even while another is
    // withheld. With a frequency of 100, the 100th is held. If it's still held at the 200th, that
    // one completes normally, as there is room for one held command only. Flush gives it back.
    if (IsDueToBeDropped() && device->heldCommand == nullptr) {
        device->heldCommand = command;
    } else {
        SCSI_CommandDone(device, command);
    }
}

// Longer sense is cut off here. Checkpoint relies on that limit when it copies the pending sense
// into an array of fixed size.
void SCSIDevice_SetPendingSense(SCSIDevice* device, std::span<const uint8_t> sense) {
    sense = sense.first(std::min(sense.size(), kSCSIMaxSenseLength));
    device->pendingSense.assign(sense.begin(), sense.end());
}

// The base looks at the opcode alone and leaves the invalid field untouched, so a refusal means
// that the operation isn't supported. Each opcode accepted here needs a case in Answer, or else it
// ends in the internal error there.
bool SCSIDevice::CheckCdb(const SCSICommand& command, uint16_t*) const {
    switch (command.Opcode()) {
        case SCSI_TEST_UNIT_READY:
        case SCSI_REQUEST_SENSE:
        case SCSI_INQUIRY:
        case SCSI_MODE_SELECT_6:
        case SCSI_MODE_SELECT_10:
        case SCSI_MODE_SENSE_6:
        case SCSI_MODE_SENSE_10:
        case SCSI_RESERVE_6:
        case SCSI_RESERVE_10:
        case SCSI_RELEASE_6:
        case SCSI_RELEASE_10:
        case SCSI_SEND_DIAGNOSTIC:
        case SCSI_CHANGE_DEFINITION:
            return true;
        default:
            return false;
    }
}

// Lists more opcodes than the base's CheckCdb accepts, such as READ CAPACITY and START STOP UNIT,
// so derived targets that add them can rely on it.
SCSIDirection SCSIDevice::TransferDirection(uint8_t opcode) const {
    switch (opcode) {
        case SCSI_TEST_UNIT_READY:
        case SCSI_RESERVE_6:
        case SCSI_RELEASE_6:
        case SCSI_START_STOP_UNIT:
        case SCSI_PREVENT_ALLOW_REMOVAL:
        case SCSI_CHANGE_DEFINITION:
            return SCSI_DIRECTION_NONE;
        case SCSI_REQUEST_SENSE:
        case SCSI_INQUIRY:
        case SCSI_MODE_SENSE_6:
        case SCSI_MODE_SENSE_10:
        case SCSI_READ_CAPACITY:
        case SCSI_READ_BUFFER:
        case SCSI_LOG_SENSE:
        case SCSI_REPORT_LUNS:
            return SCSI_DIRECTION_IN;
        case SCSI_MODE_SELECT_6:
        case SCSI_MODE_SELECT_10:
        case SCSI_SEND_DIAGNOSTIC:
        case SCSI_WRITE_BUFFER:
        case SCSI_LOG_SELECT:
            return SCSI_DIRECTION_OUT;
        default:
            GUEST_LOG("SCSI DEVICE (%s): No transfer information for %s (%#x)\n", name.c_str(),
                      OpcodeName(opcode), opcode);
            // Only the opcode byte is passed, not a whole CDB, so the direction must follow from
            // the opcode alone.
            return SCSICdb_GetDirection(&opcode);
    }
}

const char* SCSIDevice::OpcodeName(uint8_t opcode) const { return SCSIOpcodes_GetName(opcode); }

// Everything the base handles is answered at once, on the calling thread. A target that needs I/O
// overrides this and calls SCSIDevice_Finish when the I/O is done.
void SCSIDevice::Execute(SCSICommand* command) {
    Answer(command);
    SCSIDevice_Finish(command);
}

void SCSIDevice::Answer(SCSICommand* command) {
    const uint8_t opcode = command->Opcode();
    const uint8_t flags = command->cdb[1];
    switch (opcode) {
        case SCSI_TEST_UNIT_READY:
            return AnswerTestUnitReady(command);
        case SCSI_REQUEST_SENSE:
            GUEST_LOG("SCSI DEVICE (%s): REQUEST SENSE without CheckCondition status.\n",
                      name.c_str());
            return ReturnSense(command, kNoSense);
        case SCSI_INQUIRY:
            return AnswerInquiry(command);
        case SCSI_MODE_SENSE_6:
        case SCSI_MODE_SENSE_10:
            return AnswerModeSense(command);
        case SCSI_MODE_SELECT_6:
        case SCSI_MODE_SELECT_10:
            GUEST_LOG("SCSI DEVICE (%s): %s request on disks rejected\n", name.c_str(),
                      OpcodeName(opcode));
            return SCSI_SetSenseInvalidField(command, 0);
        case SCSI_RESERVE_6:
        case SCSI_RESERVE_10:
        case SCSI_RELEASE_6:
        case SCSI_RELEASE_10:
            // There is one initiator only, so a reservation has nobody to keep out.
            if ((flags & kReserveExtent) != 0) {
                return SCSI_SetSenseInvalidField(command, 1);
            }
            // A reservation or release on behalf of a third party succeeds too, but the adapter
            // isn't told of it.
            if ((flags & kReserveThirdParty) == 0) {
                Adapter()->Reserved(command);
            }
            return SCSI_SetGood(command);
        case SCSI_SEND_DIAGNOSTIC:
            return (flags & kDiagnosticSelfTest) != 0 ? SCSI_SetGood(command)
                                                      : SCSI_SetSenseInvalidField(command, 1);
        case SCSI_CHANGE_DEFINITION:
            return SCSI_SetSenseInvalidField(command, 0);
        default:
            GUEST_WARNING(
                "SCSI DEVICE (%s): INTERNAL ERROR: operation %s (%#x) dispatched but not handled\n",
                name.c_str(), OpcodeName(opcode), opcode);
            return SCSI_SetSense(command, kSenseInvalidOpcode);
    }
}

// The control byte is the last one of the CDB: byte 5 of a 6-byte command, byte 9 of a 10-byte
// one. Variable-length CDBs have it in byte 1 instead. Any bit set in it is refused, and the sense
// then points at that byte.
bool SCSIDevice::CheckControlByte(SCSICommand* command) const {
    const auto index =
        static_cast<uint16_t>(command->Opcode() == SCSI_VARIABLE_LENGTH ? 1 : command->cdbLen - 1);
    if (command->cdb[index] == 0) {
        return true;
    }
    GUEST_LOG("SCSI DEVICE (%s): %s request with reserved bits in control byte set: 0x%02X\n",
              name.c_str(), OpcodeName(command->Opcode()), command->cdb[index]);
    SCSI_SetSenseInvalidField(command, index);
    return false;
}

// Checks only what is wrong in every INQUIRY. The vital product data bit and the page code are
// left to the caller, so that a derived target can accept them.
bool SCSIDevice::CheckInquiry(SCSICommand* command) const {
    const auto& cdb = command->cdb;
    const char* const operation = OpcodeName(command->Opcode());
    if ((cdb[1] & kInquiryCommandData) != 0) {
        GUEST_LOG("SCSI DEVICE (%s): Unsupported %s request with CmdDt set\n", name.c_str(),
                  operation);
        SCSI_SetSenseInvalidField(command, 1);
    } else if ((cdb[1] & kInquiryReserved) != 0) {
        GUEST_LOG("SCSI DEVICE (%s): %s request with reserved bits in byte 1 set\n", name.c_str(),
                  operation);
        SCSI_SetSenseInvalidField(command, 1);
    } else if (cdb[3] != 0) {
        GUEST_LOG("SCSI DEVICE (%s): %s request with non-zero reserved byte 3: 0x%02X\n",
                  name.c_str(), operation, cdb[3]);
        SCSI_SetSenseInvalidField(command, 3);
    } else {
        return CheckControlByte(command);
    }
    return false;
}

void SCSIDevice::AnswerTestUnitReady(SCSICommand* command) const {
    for (uint16_t index = 1; index <= 4; index++) {
        // In byte 1 the three LUN bits are ignored: 0x20 passes, 0x01 is refused. Bytes 2 to 4
        // must be zero.
        if ((command->cdb[index] & (index == 1 ? kReservedBelowLun : 0xFF)) != 0) {
            return SCSI_SetSenseInvalidField(command, index);
        }
    }
    if (CheckControlByte(command)) {
        SCSI_SetGood(command);
    }
}

void SCSIDevice::AnswerInquiry(SCSICommand* command) const {
    const auto& cdb = command->cdb;
    // The sense is already set when the check fails.
    if (!CheckInquiry(command)) {
        return;
    }
    if ((cdb[1] & kInquiryVitalProductData) != 0) {
        GUEST_LOG("SCSI DEVICE (%s): Unsupported %s EVPD request.\n", name.c_str(),
                  OpcodeName(SCSI_INQUIRY));
        return SCSI_SetSenseInvalidField(command, 1);
    }
    if (cdb[2] != 0) {
        GUEST_LOG("SCSI DEVICE (%s): %s request with non-zero page code 0x%02X\n", name.c_str(),
                  OpcodeName(SCSI_INQUIRY), cdb[2]);
        return SCSI_SetSenseInvalidField(command, 2);
    }
    // INQUIRY succeeds even for a logical unit that isn't there; the qualifier in byte 0 is what
    // tells the guest so.
    const bool present = type != SCSI_TYPE_NONE && HasLun(command->lun);
    SCSIInquiryData data = {};
    data[0] = present ? type : kQualifierNoUnit | SCSI_TYPE_NONE;
    data[1] = type == SCSI_TYPE_CDROM ? kRemovable : 0;
    data[2] = kVersionSCSI2;
    data[3] = kVersionSCSI2;  // the format of this data
    // The additional length counts the bytes after this one: 36 - 5 = 31.
    data[4] = kSCSIInquiryLength - 5;
    data[7] = kFeatures;
    if (type == SCSI_TYPE_DISK || type == SCSI_TYPE_CDROM) {
        SCSI_FillInquiryIdentity({}, {}, "1.0", data);
    } else {
        SCSI_FillInquiryIdentity("", "", "", data);
    }
    // Comes last, so that the texts of a derived target replace the general ones.
    Identify(&data);
    SCSI_ReturnData(command, data, cdb[4]);
}

// The arrays are static because the returned span must outlive the call. The second byte of a page
// is its length without the two-byte header, hence 14 for 16 bytes; the remaining bytes are zero.
std::span<const uint8_t> SCSIDevice::ModePage(uint8_t page) const {
    static constexpr uint8_t kDisconnect[16] = {PAGE_DISCONNECT, 14};
    static constexpr uint8_t kPeripheral[10] = {PAGE_PERIPHERAL, 8};
    static constexpr uint8_t kControl[12] = {PAGE_CONTROL, 10};
    switch (page) {
        case PAGE_DISCONNECT:
            return kDisconnect;
        case PAGE_PERIPHERAL:
            return kPeripheral;
        case PAGE_CONTROL:
            return kControl;
        default:
            return {};
    }
}

void SCSIDevice::AnswerModeSense(SCSICommand* command) const {
    const auto& cdb = command->cdb;
    const bool isShort = command->Opcode() == SCSI_MODE_SENSE_6;
    // Byte 2 holds the page control in its top two bits and the page code below. 0x7F gives
    // control 1 and page 0x3F: the changeable values of all pages.
    const uint8_t control = cdb[2] >> 6;
    const uint8_t wanted = cdb[2] & PAGE_ALL;
    if (control == VALUES_SAVED) {
        return SCSI_SetSense(command, kSenseSavingNotSupported);
    }
    // Changeable values are given only for all pages together, not for a single one.
    if (control == VALUES_CHANGEABLE && wanted != PAGE_ALL) {
        return SCSI_SetSenseInvalidField(command, 2);
    }
    if (wanted != PAGE_ALL && ModePage(wanted).empty()) {
        GUEST_LOG("SCSI DEVICE (%s): %s for unsupported page %#x\n", name.c_str(),
                  OpcodeName(command->Opcode()), wanted);
        return SCSI_SetSenseInvalidField(command, 2);
    }
    // Room for the mode parameter header, 4 bytes in the short form and 8 in the long one. Apart
    // from the length stored at the end it stays zero, so no block descriptors are announced.
    std::vector<uint8_t> data(isShort ? 4 : 8);
    // Runs from 1 to 64, and 64 & 0x3F is 0, which puts page 0 behind the others. The pages thus
    // come in ascending order, whatever ModePage a derived target supplies.
    for (uint8_t i = 1; i <= PAGE_ALL + 1; i++) {
        const uint8_t code = i & PAGE_ALL;  // page 0 has no fixed format, so it comes last
        const std::span<const uint8_t> page = ModePage(code);
        if (page.empty() || (wanted != PAGE_ALL && wanted != code)) {
            continue;
        }
        const auto start = data.insert(data.end(), page.begin(), page.end());
        if (control == VALUES_CHANGEABLE) {
            // The page code and length stay; a zero mask behind them says that the guest can
            // change nothing.
            std::fill(start + 2, data.end(), 0);
        }
    }
    // The length doesn't count its own field. For page 0x0A, 12 bytes long, the short form has 4 +
    // 12 = 16 bytes and stores 15; the long form has 20 and stores 18 in two bytes.
    const size_t lengthWidth = isShort ? 1 : 2;
    StoreBigEndian(data.data(), data.size() - lengthWidth, lengthWidth);
    SCSI_ReturnData(command, data, isShort ? cdb[4] : LoadBigEndian<uint16_t>(&cdb[7]));
}

// ---- Aborting and flushing ---------------------------------------------------------------------

bool SCSIDevice::Abort(uint64_t ccbAddr) {
    // An active command can't be taken back, so it is pushed to completion instead. The result is
    // false because the command wasn't aborted.
    if (Find(active, ccbAddr) != nullptr) {
        GUEST_WARNING("SCSI-DEV %s: FAIL CCB %#lx on active list, flushing\n", name.c_str(),
                      ccbAddr);
        Flush(SCSIReset::No);
        return false;
    }
    SCSICommand* const command = Find(waiting, ccbAddr);
    if (command == nullptr) {
        return false;
    }
    // Unlinked before it is handed back, so that the queue doesn't refer to a command the adapter
    // has already dealt with.
    waiting.Remove(command);
    HBAHosted_ReleaseBuffers(command);
    Adapter()->Aborted(command);
    return true;
}

void SCSIDevice::Flush(SCSIReset reset) {
    while (!active.IsEmpty() || !waiting.IsEmpty()) {
        // Repeated on every pass, because new commands may arrive while the locks are given up
        // further down.
        while (reset == SCSIReset::Yes && !waiting.IsEmpty()) {
            SCSICommand* const command = waiting.TakeFirst();
            GUEST_LOG("%s: Tossing CCB %#lx (%#x) on ready list due to device reset\n",
                      name.c_str(), command->ccbAddr, command->Opcode());
            SCSI_DropCommand(command);
        }
        // The withheld command goes first: its I/O is over, so draining would make no progress on
        // it. The member is cleared before the call, so the command can't be completed twice.
        if (heldCommand != nullptr) {
            SCSI_CommandDone(this, std::exchange(heldCommand, nullptr));
        } else if (active.IsEmpty()) {
            // Reached only when no reset is under way, as a reset has emptied the waiting queue
            // above. The waiting commands are run, not dropped.
            SCSIDeviceRunWaiting(this);
        } else {
            // The base's Drain does nothing. A target that leaves commands active after Execute
            // must override it, or this loop doesn't end.
            Drain();
            if (disk != nullptr && Disk_AwaitsRoom(disk)) {
                return;
            }
        }
    }
    // These commands have finished and only wait for their minimum virtual time to pass. The
    // callback is removed before completion, so it can't run later for a command that has been
    // given back.
    for (size_t vcpu = 0; vcpu < delayed.size(); vcpu++) {
        while (SCSICommand* command = delayed[vcpu].TakeFirst()) {
            VTDelay_Remove(SCSIPostDelayedCmds, command, static_cast<int>(vcpu));
            Adapter()->Complete(command);
        }
    }
}

void SCSIDevice::Reset() {
    // The sense is cleared after the flush, so that any set by commands finishing during it is
    // discarded too.
    Flush(SCSIReset::Yes);
    pendingSense.clear();
}

// ---- Checkpoints -------------------------------------------------------------------------------

constexpr char kActiveCountItem[] = "scsiDeviceActiveCount";

// The active count serves as the marker because Checkpoint stores it for every target, even though
// it is zero.
bool SCSI_WasSaved(CheckpointState* state, uint32_t target) {
    return Checkpoint_HasItem(state, {kActiveCountItem, target});
}

bool SCSIDevice::Quiesce(CheckpointMode mode) {
    if (mode == CHECKPOINT_MODE_STUNNING) {
        Flush(SCSIReset::No);
        // Flush can return early with writes the host has no room for. They are still active then,
        // and the checkpoint is refused.
        return active.IsEmpty();
    }
    return true;
}

// The pending sense is stored in three pieces, as its room has grown from version to version. Old
// versions know only the first and tell its length from the sense data itself.
bool SCSIDevice::Checkpoint(CheckpointState* state) {
    constexpr size_t kFirstEnd = SCSI_SENSE_FIXED_LENGTH, kSecondEnd = 64;
    constexpr size_t kHeader = SCSI_SENSE_HEADER_LENGTH;
    const bool saving = Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING;
    const int id = static_cast<int>(target);
    // When saving, Quiesce has to come first. The commands themselves aren't stored, so the two
    // counts below are written as zero, and any other value found on restoring is an error.
    VERIFY(active.IsEmpty() && waiting.IsEmpty());
    uint16_t numActive = 0, numReady = 0;
    Checkpoint_Uint16(state, {kActiveCountItem, id}, &numActive);
    Checkpoint_Uint16(state, {"scsiDeviceReadyCount", id}, &numReady);
    if (numActive != 0 || numReady != 0) {
        Log("SCSI DEVICE (%s): Corrupt checkpoint: the target has commands.\n", name.c_str());
        return false;
    }

    std::array<uint8_t, kSCSIMaxSenseLength> sense = {};
    // With nothing pending the neutral sense is stored, which the restoring side recognizes by its
    // sense key of 0.
    if (pendingSense.empty()) {
        std::ranges::copy(kNoSense, sense.begin());
    } else {
        std::ranges::copy(pendingSense, sense.begin());
    }
    // A reference into the local copy, so the changes below leave the pending sense itself alone.
    uint8_t& additional = sense[SCSI_SENSE_ADDITIONAL_LENGTH];
    // Must be computed before the next line cuts the length to the first piece. With an 8-byte
    // header and an 18-byte fixed form, 108 bytes of sense have an additional length of 100. This
    // becomes 56 for the first two pieces together and 10 for the first alone.
    uint8_t upToSecond = std::min<uint8_t>(additional, kSecondEnd - kHeader);
    additional = std::min<uint8_t>(additional, kFirstEnd - kHeader);
    Checkpoint_Block(state, {"scsiDeviceModeSense", id}, sense.data(), kFirstEnd);
    Checkpoint_Block(state, {"scsiDeviceModeSenseAdditional", id}, &sense[kFirstEnd],
                     kSecondEnd - kFirstEnd);
    if (Checkpoint_Uint8(state, {"scsiDeviceModeSenseOptLen", id}, &upToSecond)) {
        additional = upToSecond;
    }

    auto length = static_cast<uint32_t>(pendingSense.size());
    // When restoring, the length is first worked out from the sense data, for checkpoints without
    // the explicit length read below. Fixed current sense with key 0 is the neutral filler from
    // above and counts as nothing pending; so does a response code of 0.
    if (!saving) {
        const uint8_t code = sense[SCSI_SENSE_RESPONSE_CODE] & ~SCSI_SENSE_VALID;
        const bool tellsSomething = code != 0 && (code != SCSI_SENSE_FIXED_CURRENT ||
                                                  (sense[SCSI_SENSE_KEY] & kSCSISenseKeyMask) != 0);
        length = additional != 0 && tellsSomething ? additional + kHeader : 0;
    }
    Checkpoint_Uint32(state, {"scsiSenseLen", id}, &length);
    // Keeps a length from the checkpoint within the array. Anything shorter than the header counts
    // as no sense.
    length = length < kHeader ? 0 : std::min<uint32_t>(length, kSCSIMaxSenseLength);
    // Has to follow the length, which decides whether there is a third piece and how big it is.
    // For 108 bytes it holds the last 44.
    if (length > kSecondEnd) {
        Checkpoint_Block(state, {"scsiDeviceModeSenseExtra", id}, &sense[kSecondEnd],
                         length - kSecondEnd);
    }
    if (!saving) {
        // The stored byte was cut to fit the first piece, so the real value is put back from the
        // total: 108 - 8 = 100.
        additional = static_cast<uint8_t>(length - kHeader);
        pendingSense.assign(sense.begin(), sense.begin() + length);
    }
    return true;
}

// ---- For firmware ------------------------------------------------------------------------------

uint32_t SCSIDevice::PnPDeviceType() const {
    // Targets that firmware may ask for a type, name or geometry override these functions. The
    // base only warns and, here, returns a value that stands for no type.
    Warning("SCSI DEVICE (%s): Request for PnP device type not handled by super class!\n",
            name.c_str());
    return UINT32_MAX;
}

const char* SCSIDevice::ProductName() const {
    Warning("SCSI DEVICE (%s): Request for product name not handled by super class!\n",
            name.c_str());
    return "Unknown SCSI device";
}

// Unlike the two functions above, this has no fallback value to return.
SCSIGeometry SCSIDevice::Geometry() const {
    Warning("SCSI DEVICE (%s): Request for device geometry not handled by super class!\n",
            name.c_str());
    NOT_IMPLEMENTED();
}
