// A target that hands its commands to a SCSI device of the host (scsiPassThruHost.h), which so
// shows the guest its own identity, medium and behaviour.
#include "devices/scsi/scsiPassThru.h"

#include <algorithm>
#include <vector>

#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiPassThruHost.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "lib/misc/util.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/user/msg.h"
#include "qev/main/device/led.h"
#include "qev/main/vm.h"

namespace {

// Joins a virtual SCSI target to a device node of the host. Connect opens the node, compares its
// type with the one that the guest has known and takes it over; Execute then issues commands to
// it, and Finish logs the results and hands them on to SCSIDevice_Finish. The target and its
// record in the registry point at each other, so whichever goes first has to cut the link. Close
// flushes before it drops the host's handle, because commands under way still use it.
constexpr uint8_t kTypeMask = 0x1F;  // of the first byte of INQUIRY data
constexpr SCSISense kSenseNotReady = {SCSI_KEY_NOT_READY, 0, 0};

// ---- Kinds of devices --------------------------------------------------------------------------

enum class Kind : uint8_t { DISK, TAPE, PRINTER, SCANNER, OPTICAL, CDROM, CHANGER, OTHER };

// The position in the table is the type number of the INQUIRY data. Number 3 (CPU) shares the
// scanner's rows and 4 (WORM) the optical ones; 9 and above have no rows of their own kind and
// become OTHER.
Kind KindOf(SCSIDeviceType type) {
    constexpr Kind kKinds[] = {Kind::DISK,    Kind::TAPE,    Kind::PRINTER,
                               Kind::SCANNER, Kind::OPTICAL, Kind::CDROM,
                               Kind::SCANNER, Kind::OPTICAL, Kind::CHANGER};
    return type < std::size(kKinds) ? kKinds[type] : Kind::OTHER;
}

// A row may replace the general direction, the general name or both. SCSI_DIRECTION_UNKNOWN leaves
// the direction to the base class, as null does for the name.
struct Opcode {
    Kind kind;
    uint8_t opcode;
    SCSIDirection direction;
    const char* name;  // null: the general one
};
constexpr Opcode kOpcodes[] = {
#define PASSTHRU_OPCODE(kind, opcode, direction, name) \
    {Kind::kind, opcode, SCSI_DIRECTION_##direction, name},
#include "devices/scsi/scsiPassThruOpcodes.inc"
#undef PASSTHRU_OPCODE
};

// Null for an operation that the kind has nothing of its own to say about.
const Opcode* FindOpcode(SCSIDeviceType type, uint8_t opcode) {
    const Kind kind = KindOf(type);
    const auto find = [=](Kind wanted) {
        return std::ranges::find_if(kOpcodes, [=](const Opcode& row) {
            return row.kind == wanted && row.opcode == opcode;
        });
    };
    auto found = find(kind);
    // Optical devices borrow the CD-ROM's rows, but only for codes that they have no row for, so
    // their own meaning wins.
    if (found == std::end(kOpcodes) && kind == Kind::OPTICAL) {
        found = find(Kind::CDROM);
    }
    return found == std::end(kOpcodes) ? nullptr : found;
}

void LogIdentity(const std::string& target, const SCSIInquiryData& data) {
    constexpr const char* kTypes[] = {
        "DISK",       "TAPE",       "PRINTER",    "CPU",        "WORM",       "CDROM",
        "SCANNER",    "OPTICAL",    "MEDIA",      "COM",        "CLASS=0x0A", "CLASS=0xB",
        "RAID",       "CLASS=0x0D", "CLASS=0x0E", "CLASS=0x0F", "CLASS=0x10", "CLASS=0x11",
        "CLASS=0x12", "CLASS=0x13", "CLASS=0x14", "CLASS=0x15", "CLASS=0x16", "CLASS=0x17",
        "CLASS=0x18", "CLASS=0x19", "CLASS=0x1A", "CLASS=0x1B", "CLASS=0x1C", "CLASS=0x1D",
        "CLASS=0x1E", "UNKNOWN"};
    constexpr const char* kQualifiers[] = {"(CONNECTED)", "(NOT CONNECTED)", "<PQUAL=2>",
                                           "(NO DEVICE)", "<PQUAL=4>",       "<PQUAL=5>",
                                           " <PQUAL=6>",  "<PQUAL=7>"};
    constexpr const char* kVersions[] = {"ANSI SCSI-1", "ANSI CCS", "ANSI SCSI-2", "ANSI SCSI-3",
                                         "<SPC-2>",     "<SPC-3>",  "<SPC-4>",     "<ANSI=7>"};
    // Each text only if the data reaches that far.
    const auto text = [&](size_t start, size_t length) {
        // Byte 4 counts the bytes that follow it, so the data is data[4] + 5 bytes long. The
        // manufacturer ends at byte 16 and needs data[4] to be at least 11; the revision ends at
        // 36 and needs 31.
        constexpr size_t kHeader = 5;
        return data[4] + kHeader >= start + length
                   ? std::string(data.begin() + start, data.begin() + start + length)
                   : "???";
    };
    // The first byte holds the type in its low five bits and the qualifier in the upper three:
    // 0x05 gives CDROM (CONNECTED), 0x7F gives UNKNOWN (NO DEVICE). Five and three bits can't
    // exceed the 32 and 8 texts, whereas the version is a whole byte and needs the check.
    Log("%s: %s %s %s MFR=\"%.8s\" PRODUCT=\"%.16s\" REVISION=\"%.4s\"\n", target.c_str(),
        kTypes[data[0] & kTypeMask], kQualifiers[data[0] >> 5],
        data[2] < std::size(kVersions) ? kVersions[data[2]] : "<newer>", text(8, 8).c_str(),
        text(16, 16).c_str(), text(32, 4).c_str());
}

// ---- The target --------------------------------------------------------------------------------

class SCSIPassThruDevice;

// Through it the machine connects the target and powers it off. It belongs to the registry, and
// may outlive the target for a moment when that is removed.
struct PassThruRecord : Device {
    using Device::Device;
    // Null once the target has been destroyed; both operations of the record test it first.
    SCSIPassThruDevice* target = nullptr;
    // The record destroys it. The target's own pointer is a second reference, which Detach clears.
    LED* led = nullptr;
};

// Guarded by the adapter's lock, as every target.
class SCSIPassThruDevice final : public SCSIDevice {
  public:
    SCSIPassThruDevice(const std::string& targetName, SCSIBus* targetBus, uint32_t id);
    ~SCSIPassThruDevice() override;

    DeviceConnectResult Connect();
    void Close();
    // For a record that is about to go: afterwards the destructor leaves the record alone, and the
    // target no longer refers to the LED.
    void Detach() {
        record_ = nullptr;
        led = nullptr;
    }

    // The host's device judges the command itself, so nothing is turned away here.
    bool CheckCdb(const SCSICommand&, uint16_t*) const override { return true; }
    void Execute(SCSICommand* command) override;
    // False while the target is closed, since an empty host_ has the option off.
    bool CanSplitEntries(uint8_t) const override { return host_.scatterGather; }
    SCSIDirection TransferDirection(uint8_t opcode) const override;
    const char* OpcodeName(uint8_t opcode) const override;
    bool Checkpoint(CheckpointState* state) override;
    SCSIGeometry Geometry() const override { return {}; }

  protected:
    void Drain() override;

  private:
    static void Finish(SCSICommand* command);
    void LogData(const char* what, SCSICommand* command, size_t length) const;
    void LogOutcome(SCSICommand* command) const;

    // Both logging settings are read once, when the target is created.
    const bool logs_ = ConfigDB_GetBool(false, "scsi.passthru.logging");
    // The range bounds the text that LogData allocates: -1 becomes 0 and 10000 becomes 4096.
    const size_t maxLogged_ =
        static_cast<size_t>(std::clamp(ConfigDB_GetInt32(20, "scsi.passthru.logmaxdata"), 0, 4096));
    // Not owned. Null after the record has been powered off.
    PassThruRecord* record_;
    SCSIPassThruHost host_;
    // Set only while Close flushes; Execute then answers "not ready" although the host's device is
    // still open.
    bool closing_ = false;
};

// ---- Connecting --------------------------------------------------------------------------------

DeviceConnectResult ConnectRecord(Device* device, bool on) {
    SCSIPassThruDevice* const target = static_cast<PassThruRecord*>(device)->target;
    if (target == nullptr) {
        return DEVICE_CONNECT_BLOCKED;
    }
    // Also needed before connecting: Connect expects a closed target, and a tape's second node, if
    // still held, would report itself busy to the new open.
    target->Close();
    const DeviceConnectResult result = on ? target->Connect() : DEVICE_CONNECT_DONE;
    Disk_SetConnectionStatus(device->name, on, result);
    return result;
}

// Close still switches the LED off, so Detach must follow it, and the LED may be destroyed only
// after both. If the target has already gone, just the LED and the record are left to clear away.
void PowerOffRecord(Device* device) {
    if (SCSIPassThruDevice* const target = static_cast<PassThruRecord*>(device)->target) {
        const HBALockScope scope(device->lock);
        target->Close();
        target->Detach();
    }
    LED_Destroy(static_cast<PassThruRecord*>(device)->led);
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kRecordOps = {.powerOff = PowerOffRecord, .connect = ConnectRecord};

// The target starts closed, with no type and a disabled LED, until Connect succeeds.
SCSIPassThruDevice::SCSIPassThruDevice(const std::string& targetName, SCSIBus* targetBus,
                                       uint32_t id)
    : SCSIDevice(targetName, targetBus, id, SCSI_TYPE_NONE),
      record_(new PassThruRecord(targetName, &kRecordOps)) {
    led = record_->led = LED_Create(name, LED_SCSI, 0);
    LED_SetEnabled(led, false);
    record_->target = this;
    record_->lock = Adapter()->lock;
    // Registered last, when the record already has its target, LED and lock, because others can
    // find it from here on.
    Device_Register(record_);
}

// A record that outlives the target stays registered with a null pointer: connecting it is then
// blocked, and powering it off skips the target.
SCSIPassThruDevice::~SCSIPassThruDevice() {
    if (record_ != nullptr) {
        record_->target = nullptr;
    }
}

// Expects a closed target. The new host side is built in a local, so each failure leaves host_
// closed and whatever was opened is closed on return.
DeviceConnectResult SCSIPassThruDevice::Connect() {
    const std::optional<std::string> path =
        ConfigDB_GetString(nullptr, "%s.fileName", name.c_str());
    if (!path) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.scsipassthru.noFile)No file name was specified for '%s'.\n", name.c_str());
        return DEVICE_CONNECT_BLOCKED;
    }
    Log("SCSI PASSTHRU: OPEN \"%s\"\n", path->c_str());
    SCSIPassThruHost opened;
    if (Linux_ScsiPassthru(name, *path, &opened) != DEVICE_CONNECT_DONE) {
        return DEVICE_CONNECT_BLOCKED;
    }
    LogIdentity(name, opened.inquiry);
    const auto found = static_cast<SCSIDeviceType>(opened.inquiry[0] & kTypeMask);
    // A restored guest goes on with the device that it has known.
    if (type != SCSI_TYPE_NONE && type != found) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.scsipassthru.devicetypechange)The underlying device type of virtual "
            "device '%s' has changed.\n",
            name.c_str());
        // Close leaves the type alone when nothing is open, so a type restored by Checkpoint
        // survives until the check above. A restored tape (1) that turns out to be a CD-ROM (5) is
        // refused once; with the type forgotten here, the next attempt takes the device that it
        // finds.
        type = SCSI_TYPE_NONE;
        return DEVICE_CONNECT_BLOCKED;
    }
    type = found;
    // Execute sends commands to the host from here on, so the type, which decides directions and
    // names, is set before.
    host_ = std::move(opened);
    LED_SetEnabled(led, true);
    return DEVICE_CONNECT_DONE;
}

void SCSIPassThruDevice::Close() {
    if (!host_.IsOpen()) {
        return;
    }
    closing_ = true;  // the guest runs on while the flush waits
    // New commands are refused meanwhile, or a busy guest could keep the flush waiting for ever
    // more of them.
    Flush(SCSIReset::No);
    closing_ = false;
    Log("SCSI PASSTHRU: CLOSE %s\n", name.c_str());
    // Closes the node and, for a tape, the second node that kept others out, and resets the
    // options.
    host_ = {};
    type = SCSI_TYPE_NONE;
    LED_SetEnabled(led, false);
}

bool SCSIPassThruDevice::Checkpoint(CheckpointState* state) {
    // The number is read back after the call, so the same lines serve saving and restoring. The
    // mask keeps a restored value within five bits: 0x25 would become 0x05.
    auto number = static_cast<uint8_t>(type);
    Checkpoint_Uint8(state, name + ".devType", &number);
    type = static_cast<SCSIDeviceType>(number & kTypeMask);
    return SCSIDevice::Checkpoint(state);
}

// ---- Commands ----------------------------------------------------------------------------------

SCSIDirection SCSIPassThruDevice::TransferDirection(uint8_t opcode) const {
    // The kind's row goes first because one operation code can mean different commands on
    // different kinds of devices.
    const Opcode* const row = FindOpcode(type, opcode);
    return row != nullptr && row->direction != SCSI_DIRECTION_UNKNOWN
               ? row->direction
               : SCSIDevice::TransferDirection(opcode);
}

// Name and direction fall back separately: a row with a null name can still supply the direction.
const char* SCSIPassThruDevice::OpcodeName(uint8_t opcode) const {
    const Opcode* const row = FindOpcode(type, opcode);
    return row != nullptr && row->name != nullptr ? row->name : SCSIDevice::OpcodeName(opcode);
}

// Each path completes the command: the base class answers for a LUN that doesn't exist, Finish
// runs for what the host was given, and the rest ends at once as "not ready".
void SCSIPassThruDevice::Execute(SCSICommand* command) {
    if (!HasLun(command->lun)) {
        return SCSIDevice::Execute(command);
    }
    if (logs_) {
        char text[3 * kSCSIMaxCdbLength];
        Util_HexDumpToBuffer(text, sizeof text, command->cdb.data(), command->cdbLen);
        Log("%s CDB%d: %s\n", name.c_str(), command->cdbLen, text);
        // Data for the device is logged before it is sent; data from the device doesn't exist yet
        // and is left to LogOutcome.
        if (command->xferType == SCSI_DIRECTION_OUT) {
            LogData("PARAMS", command, command->iov.numBytes);
        }
    }
    // Finish may run before this call returns, so the command must not be touched after it.
    if (host_.IsOpen() && !closing_) {
        return SCSIPassThruHostIssue(host_, command, Finish);
    }
    SCSI_SetSense(command, kSenseNotReady);
    SCSIDevice_Finish(command);
}

// Static because the host's side takes a plain function pointer; the command itself leads back to
// its target. Logging comes first, since SCSIDevice_Finish hands the command back.
void SCSIPassThruDevice::Finish(SCSICommand* command) {
    const auto& device = *static_cast<SCSIPassThruDevice*>(command->device);
    if (device.logs_) {
        device.LogOutcome(command);
    }
    // A device may succeed with less data than asked for. That is only logged, and the residual
    // goes on to the guest unchanged.
    if (command->xferType != SCSI_DIRECTION_NONE && command->Succeeded() &&
        command->residual != 0) {
        GUEST_LOG("SCSI PASSTHRU: Successful operation w/ non-zero residual %d\n",
                  command->residual);
    }
    SCSIDevice_Finish(command);
}

void SCSIPassThruDevice::LogData(const char* what, SCSICommand* command, size_t length) const {
    const std::span<const iovec> entries = command->dataEntries.Get();
    if (entries.empty()) {
        return;
    }
    // Only the first entry is dumped. For 512 bytes in an entry of 4096 and the default limit, 20
    // bytes are shown and " ..." marks the rest.
    const size_t shown = std::min({length, entries[0].iov_len, maxLogged_});
    // Three characters for each byte and one more, so 20 bytes take 61 and a limit of 0 still
    // leaves a buffer of one.
    std::vector<char> text(3 * shown + 1);
    Util_HexDumpToBuffer(text.data(), text.size(), entries[0].iov_base, shown);
    Log("%s %s: %s%s\n", name.c_str(), what, text.data(), shown < length ? " ..." : "");
}

void SCSIPassThruDevice::LogOutcome(SCSICommand* command) const {
    if (command->Succeeded()) {
        Log("SCSI PASSTHRU (%s): Successful operation.\n", name.c_str());
    } else if (command->sdstat == SCSI_STATUS_CHECK_CONDITION) {
        // Only this status comes with sense data, so the other failures show the two raw statuses
        // instead.
        const SCSISense sense = SCSICdb_DecodeSense(command->Sense());
        Log("SCSI PASSTHRU (%s): Operation failed with key %#x, asc %#x, ascq %#x\n", name.c_str(),
            sense.key, sense.asc, sense.ascq);
    } else {
        Log("SCSI PASSTHRU (%s): Failed: %#x-%#x\n", name.c_str(), command->btstat,
            command->sdstat);
    }
    // Applies to failures too, as far as data arrived.
    if (command->xferType == SCSI_DIRECTION_IN) {
        LogData("RESULT", command, command->BytesTransferred());
    }
}

// Completions on other threads may be waiting for these locks. The host's device may take hours, or
// never answer: with the VM lock held, neither clients nor other devices would be served meanwhile.
void SCSIPassThruDevice::Drain() {
    // Destructors run in reverse, so after the wait the VM lock is taken again first, then the
    // adapter's, then this one. Reordering these three lines would change the order of locking.
    const DiskLockPause deviceLockPause(Device_GetDefaultLock());
    const DiskLockPause adapterLockPause(Adapter()->lock);
    const DiskLockPause vmLockPause(VM_GetLock());  // the last, and so the first to be taken again
    AIOMgr_Wait(host_.device.get());
}

}  // namespace

// The target comes back closed but registered; its node is opened when the record's connect
// operation runs.
std::unique_ptr<SCSIDevice> SCSIPassThru_Create(const std::string& name, SCSIBus* bus,
                                                uint32_t target) {
    return std::make_unique<SCSIPassThruDevice>(name, bus, target);
}
