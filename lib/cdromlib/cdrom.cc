// The front of the CD-ROM library: handles, the way of a command, the medium's state, and the log.
#include "lib/cdromlib/cdrom.h"

#include <algorithm>
#include <bitset>
#include <utility>

#include "lib/cdromlib/cdromInt.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/panic/panic.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"

// Takes SCSI commands for a CD-ROM and passes them to the backend that suits the handle: image,
// host drive or passthrough; without a handle they are emulated. CDROM_ProcessCommand starts a
// command and CDROM_Finish ends it by calling its `done`, which can happen before the former
// returns. Sense data and event answers given to the two update functions move the medium's state
// in the handle, and a change there leaves a pending event. CDROM_SetOptions has to run before
// CDROM_Open, and a handle is drained before it is deleted.
CDROMOptions cdromOpt;

namespace {

constexpr uint32_t kShortestCdb = 6;
// Minute addresses run two seconds ahead of block numbers: 150 frames at 75 a second.
constexpr uint32_t kLeadInFrames = 2 * kCDROMFramesPerSecond;

bool optionsSet = false;
char cdromDeviceLogId = 'A';

// Advances before it returns, so the first handle gets 'B'. 'A' follows 'Z', and from then on
// letters may repeat.
char NextLogLetter() {
    if (cdromDeviceLogId++ == 'Z') {
        Log("CDROM: Wrapping cdromId back to 'A'.  This may cause collisions.\n");
        cdromDeviceLogId = 'A';
    }
    return cdromDeviceLogId;
}

std::string HexBytes(std::span<const uint8_t> bytes) {
    std::string text;
    for (const uint8_t byte : bytes) {
        text += Str_AsprintfOrPanic(text.empty() ? "%02x" : " %02x", byte);
    }
    return text;
}

char DirectionLetter(SCSIDirection direction) {
    return direction == SCSI_DIRECTION_OUT ? 'w' : direction == SCSI_DIRECTION_IN ? 'r' : '?';
}

bool IsEmulated(const CDROMHandle& handle) { return handle.kind != CDROMKind::Passthrough; }

// Without a handle the prefix is "CDROM: ?00000:".
std::string LogPrefix(const CDROMHandle* handle) {
    return Str_AsprintfOrPanic("CDROM: %c%05d:", handle == nullptr ? '?' : handle->logLetter,
                               handle == nullptr ? 0 : handle->commandCount);
}

// Logs at most `limit` bytes, and the checksum covers just those. The first 64 go out as hex, 16
// to a line, the rest as Base64, 48 to a line. Of 200 bytes with a limit of 150, that makes four
// hex lines, then Base64 lines of 48 and 38 bytes. 48 is a multiple of 3, so padding can occur in
// the last line only.
void CDROMLogData(const CDROMHandle* handle, std::span<const uint8_t> data, size_t limit,
                  SCSIDirection direction) {
    constexpr size_t kHexBytes = 64, kHexLine = 16, kBase64Line = 48;
    const std::string prefix = LogPrefix(handle) + ' ' + DirectionLetter(direction);
    const std::span<const uint8_t> shown = data.first(std::min(data.size(), limit));
    Log("%sin bytes %zd of %d, checksum 0x%08x\n", prefix.c_str(), shown.size(),
        static_cast<int>(data.size()), Util_XorChecksum(shown.data(), shown.size()));
    for (size_t done = 0; done < shown.size();) {
        const bool hex = done < kHexBytes;
        const auto line =
            shown.subspan(done, std::min(hex ? kHexLine : kBase64Line, shown.size() - done));
        Log("%sd%c %s\n", prefix.c_str(), hex ? 'h' : 'b',
            (hex ? HexBytes(line) : Base64_EasyEncode(line.data(), line.size())).c_str());
        done += line.size();
    }
}

// True only for a change from one known state to another, which also leaves an event for the
// guest. Leaving the unknown state is no change of medium, so it is logged without an event.
bool SetPhysState(CDROMHandle* handle, CDROMPhysState state, const char* means = "sense") {
    const CDROMPhysState old = std::exchange(handle->physState, state);
    if (old == CDROM_PHYS_UNKNOWN) {
        Log("CDROM:  initial physical CDROM state is %u (%s)\n", state, means);
    } else if (old != state) {
        Log("CDROM:  switching physical CDROM state from %u to %u (%s)\n", old, state, means);
        handle->pendingMediaEvent =
            state == CDROM_PHYS_PRESENT ? CDROM_EVENT_NEW_MEDIUM : CDROM_EVENT_REMOVAL;
        return true;
    }
    return false;
}

}  // namespace

// Results without a case of their own give an empty sense, which counts as success, so a new kind
// of failure needs a case here. CDROM_CHECK_CONDITION doesn't say what went wrong; callers have to
// deal with it before they come here.
SCSISense CDROMResultToSense(CDROMResult result) {
    switch (result) {
        case CDROM_LBA_OUT_OF_RANGE:
            return kSenseBlockOutOfRange;
        case CDROM_MEDIUM_ERROR:
            return kSenseReadError;
        case CDROM_NO_MEDIA:
            return kSenseNoMedium;
        case CDROM_MEDIA_CHANGED:
            return kSenseMediumChanged;
        case CDROM_INCOMPATIBLE_MEDIA:
            return kSenseIncompatibleMedium;
        case CDROM_CHECK_CONDITION:
            NOT_REACHED();
        default:
            return {};
    }
}

// Block 0 is 0:02:00, and block 16 is frame 166, or 0:02:16. The mask lets the blocks before 0
// wrap around: 0xFFFFFF6A, which is -150, becomes 0:00:00.
CDROMAddress CDROMBlockToAddress(uint32_t block) {
    const uint32_t frames = (block + kLeadInFrames) & 0xFFFFFF;
    const uint32_t seconds = frames / kCDROMFramesPerSecond;
    return {static_cast<uint8_t>(seconds / kCDROMSecondsPerMinute),
            static_cast<uint8_t>(seconds % kCDROMSecondsPerMinute),
            static_cast<uint8_t>(frames % kCDROMFramesPerSecond)};
}

// The inverse of CDROMBlockToAddress. Addresses below 0:02:00 wrap around to large block numbers,
// 0:00:00 to 0xFFFFFF6A.
uint32_t CDROMAddressToBlock(const CDROMAddress& address) {
    return (address.minute * kCDROMSecondsPerMinute + address.second) * kCDROMFramesPerSecond +
           address.frame - kLeadInFrames;
}

// ---- Handles -----------------------------------------------------------------------------------

void CDROM_SetOptions(const CDROMOptions& options) {
    cdromOpt = options;
    // A lifetime of 0 seconds is raised to 1.
    cdromOpt.statusTtlSeconds = std::max(cdromOpt.statusTtlSeconds, 1u);
    optionsSet = true;
}

CDROMHandle* CDROM_Open(const std::string& name, CDROMKind kind, CDROMVerification verification) {
    if (!optionsSet || (kind == CDROMKind::ImageURL && !name.starts_with("http://") &&
                        !name.starts_with("https://"))) {
        return nullptr;
    }
    auto handle = std::make_unique<CDROMHandle>();
    handle->name = name;
    handle->kind = kind;
    handle->logLetter = NextLogLetter();
    const bool image = CDROM_IsImage(handle.get());
    if (cdromOpt.logging) {
        Log("CDROM: CdromID '%c' assigned to '%s', image: %c  generic: %c\n", handle->logLetter,
            name.c_str(), image ? 'Y' : 'N', kind == CDROMKind::Passthrough ? 'Y' : 'N');
    }
    // The backends are given the handle itself, so its name, kind and letter have to be set by
    // now.
    handle->backend = image                          ? CDROMImage_Open(handle.get(), verification)
                      : kind == CDROMKind::HostDrive ? CDROMHost_Open(handle.get())
                                                     : CDROMGeneric_Open(handle.get());
    if (handle->backend == nullptr) {
        return nullptr;
    }
    Log("CDROM: Checking initial physical media state...\n");
    CDROMProbeMedia(handle.get());
    // The probe may still be under way; waiting for it settles the initial state before anyone
    // uses the handle.
    CDROM_Drain(handle.get());
    // What the probe found is the starting point, so the guest must not hear of it as a change.
    handle->pendingMediaEvent = CDROM_EVENT_NONE;
    return handle.release();
}

bool CDROM_Close(CDROMHandle** handle, CDROMLock lock) {
    // With CDROMLock::Respect a drive that the guest has locked stays open, and the caller keeps
    // its handle. A null handle counts as closed.
    if (*handle != nullptr && (*handle)->guestLocked) {
        if (lock == CDROMLock::Respect) {
            return false;
        }
        // The command lives on the stack, so the drain below has to finish it before this block
        // ends. It needs a `done` even with nothing to do, as CDROM_Finish calls that without a
        // check.
        CDROMCommand unlock = {.done = [](CDROMCommand*) {}, .handle = *handle};
        (*handle)->backend->PreventAllow(&unlock, false);
        CDROM_Drain(*handle);
    }
    // Commands under way point to the handle, and the probe even lies inside it, so they must end
    // before the handle is deleted.
    CDROM_Drain(*handle);
    delete std::exchange(*handle, nullptr);
    return true;
}

void CDROM_Drain(CDROMHandle* handle) {
    if (handle != nullptr) {
        handle->backend->Drain();
    }
}

bool CDROM_IsImage(const CDROMHandle* handle) {
    return handle != nullptr &&
           (handle->kind == CDROMKind::Image || handle->kind == CDROMKind::ImageURL);
}

// Reading the request clears it, so each one is reported once.
bool CDROM_TakeDisconnectRequest(CDROMHandle* handle) {
    return handle != nullptr && std::exchange(handle->disconnectRequested, false);
}

// ---- Commands ----------------------------------------------------------------------------------

void CDROM_Finish(CDROMCommand* command, SCSISense sense) {
    command->sense = sense;
    // A failed command returns no data, whatever count was set on the way.
    if (sense.key != SCSI_KEY_NO_SENSE) {
        command->numBytes = 0;
    }
    // This has to stay last: from here on the callback's owner may reuse the command, as the probe
    // does.
    command->done(command);
}

void CDROM_FinishWithData(CDROMCommand* command, std::span<const uint8_t> data,
                          size_t allocationLength) {
    // The shortest of the three wins: 8 bytes of data with an allocation length of 4 give 4, even
    // if the buffer is larger.
    command->numBytes =
        static_cast<uint32_t>(std::min({data.size(), allocationLength, command->buffer.size()}));
    std::copy_n(data.begin(), command->numBytes, command->buffer.begin());
    CDROM_Finish(command);
}

void CDROM_ProcessCommand(CDROMHandle* handle, CDROMCommand* command) {
    const uint8_t opcode = command->cdb[0];
    command->handle = handle;
    command->numBytes = 0;
    if (command->cdbLength < kShortestCdb) {
        return CDROM_Finish(command, kSenseInvalidOpcode);
    }
    // A drive has forgotten the sense data that came with a command's failure.
    if (opcode == SCSI_REQUEST_SENSE &&
        (handle == nullptr || IsEmulated(*handle) || command->sense.key != SCSI_KEY_NO_SENSE)) {
        // The sense is the one that the caller left in the command from an earlier failure. It is
        // encoded here, before CDROM_Finish replaces it. A passthrough drive gets the request
        // itself when the command carries no sense.
        auto data = SCSICdb_EncodeSense(command->sense);
        data[SCSI_SENSE_RESPONSE_CODE] |= SCSI_SENSE_VALID;
        return CDROM_FinishWithData(command, data, command->cdb[4]);
    }
    if (handle == nullptr) {
        CDROMEmulate(command);
    } else {
        handle->backend->Process(command);
    }
}

void CDROMNotImplemented(CDROMCommand* command) {
    // Shared by all handles, so the user sees the message once per opcode, while the command fails
    // each time.
    static std::bitset<256> reported;
    if (!reported.test(command->cdb[0])) {
        reported.set(command->cdb[0]);
        // The length comes with the command and may exceed the array that holds its bytes.
        const size_t length = std::min<size_t>(command->cdbLength, command->cdb.size());
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.cdrom.notImplemented)Your virtual machine sent a CD-ROM "
            "command that is not supported under legacy emulation.\nThe command "
            "packet was: %s\nThis is not a fatal error, but it may cause a failure in "
            "the application trying to access the CD-ROM. Try running this virtual "
            "machine without legacy emulation.",
            HexBytes(std::span(command->cdb).first(length)).c_str());
    }
    CDROM_Finish(command, kSenseInvalidFieldInCdb);
}

// ---- The medium --------------------------------------------------------------------------------

void CDROMProbeMedia(CDROMHandle* handle) {
    // The handle has room for a single probe, so a second one is dropped while the first is under
    // way. The flag is set before the command starts because it may finish inside
    // CDROM_ProcessCommand; set afterwards, it would block all later probes.
    if (!std::exchange(handle->probeInFlight, true)) {
        handle->probe = {.cdb = {SCSI_TEST_UNIT_READY},
                         .cdbLength = kShortestCdb,
                         .done = [](CDROMCommand* probe) { probe->handle->probeInFlight = false; }};
        CDROM_ProcessCommand(handle, &handle->probe);
    }
}

// Updates the medium's state from a command's sense and returns the sense to report instead. When
// the medium was absent and a command succeeds, the result is kSenseMediumChanged, once, since the
// state is then present. Other errors leave a known state alone, but an unknown one becomes absent
// and the error is reported as a missing medium.
SCSISense CDROMUpdatePhysStateFromSense(CDROMHandle* handle, SCSISense sense) {
    const auto is = [&](const SCSISense& other) {
        return sense.key == other.key && sense.asc == other.asc;
    };
    if (sense.key == SCSI_KEY_NO_SENSE || is(kSenseMediumChanged)) {
        // Has to be read before SetPhysState overwrites it.
        const bool wasAbsent = handle->physState == CDROM_PHYS_ABSENT;
        SetPhysState(handle, CDROM_PHYS_PRESENT);
        return wasAbsent ? kSenseMediumChanged : sense;
    }
    if (is(kSenseNoMedium) || handle->physState == CDROM_PHYS_UNKNOWN) {
        SetPhysState(handle, CDROM_PHYS_ABSENT);
        return is(kSenseNoMedium) ? sense : kSenseNoMedium;
    }
    return sense;
}

// Reads the event class from the low three bits of byte 2 and the event code from the low four of
// byte 4. True when the medium changed between known states.
bool CDROMUpdatePhysStateFromGESN(CDROMHandle* handle, std::span<const uint8_t, 8> answer) {
    constexpr uint8_t kClasses = 0x07;
    const bool isMedia = (answer[2] & kClasses) == CDROM_CLASS_MEDIA;
    const uint8_t code = answer[4] & 0x0F;
    if (isMedia && (code == CDROM_EVENT_NEW_MEDIUM || code == CDROM_EVENT_REMOVAL)) {
        const bool changed = SetPhysState(
            handle, code == CDROM_EVENT_NEW_MEDIUM ? CDROM_PHYS_PRESENT : CDROM_PHYS_ABSENT,
            "GESN");
        handle->pendingMediaEvent = CDROM_EVENT_NONE;  // the guest hears of it from the drive
        return changed;
    }
    // An answer without news of the medium settles an unknown state as absent. That is a first
    // finding, so the function still returns false.
    if (handle->physState == CDROM_PHYS_UNKNOWN) {
        SetPhysState(handle, CDROM_PHYS_ABSENT, "GESN");
    }
    return false;
}

// Picks one class when there is no news of the medium, in the order operation, power, busy. A
// command that asks for power and busy gets the power event, with the active state. One that asks
// for none of the three gets CDROM_CLASS_NONE.
CDROMEvent CDROM_GetIdleEvent(const CDROMCommand& command) {
    constexpr uint8_t kPowerActive = 1;
    if (CDROM_AsksFor(command, CDROM_CLASS_OPERATION)) {
        return {CDROM_CLASS_OPERATION};
    }
    if (CDROM_AsksFor(command, CDROM_CLASS_POWER)) {
        return {CDROM_CLASS_POWER, 0, kPowerActive};
    }
    return {CDROM_AsksFor(command, CDROM_CLASS_BUSY) ? CDROM_CLASS_BUSY : CDROM_CLASS_NONE};
}

void CDROM_FinishWithEvent(CDROMCommand* command, const CDROMEvent& event) {
    constexpr uint8_t kNoEventAvailable = 0x80;
    constexpr uint8_t kSupported = 1 << CDROM_CLASS_OPERATION | 1 << CDROM_CLASS_POWER |
                                   1 << CDROM_CLASS_MEDIA | 1 << CDROM_CLASS_BUSY;
    const bool none = event.eventClass == CDROM_CLASS_NONE;
    // The length field's own two bytes aren't counted, so the answer has 4 bytes without an event
    // and 8 with one. The command's allocation length, in bytes 7 and 8, may cut it further.
    const uint8_t length = none ? 2 : 6;  // behind its own field
    const uint8_t data[] = {
        0,          length,      none ? kNoEventAvailable : uint8_t{event.eventClass},
        kSupported, event.code,  event.status,
        0,          event.detail};
    CDROM_FinishWithData(command, std::span(data).first(2u + length),
                         LoadBigEndian<uint16_t>(&command->cdb[7]));
}

// ---- The log -----------------------------------------------------------------------------------

void CDROM_LogCommand(CDROMHandle* handle, std::span<const uint8_t, kSCSIMaxCdbLength> cdb,
                      std::span<const uint8_t> data, SCSIDirection direction) {
    if (handle != nullptr) {
        // Counts even when logging is off. Taking the remainder before adding avoids an overflow:
        // INT32_MAX is followed by 1, and 0 stays the mark of a missing handle.
        handle->commandCount = handle->commandCount % INT32_MAX + 1;
    }
    if (!cdromOpt.logging) {
        return;
    }
    Log("%s cmd %s size %zd %c\n", LogPrefix(handle).c_str(),
        HexBytes(cdb.first(kATAPIPacketLength)).c_str(), data.size(), DirectionLetter(direction));
    // Data for the drive is known now; data from it is logged by CDROM_LogResult when the command
    // is over.
    if (direction == SCSI_DIRECTION_OUT && !data.empty()) {
        CDROMLogData(handle, data, cdromOpt.logMaxCommandBytes, direction);
    }
}

// Logs either the sense of a failure or the data that was read. A success without such data leaves
// no line.
void CDROM_LogResult(const CDROMHandle* handle, SCSISense sense, std::span<const uint8_t> data,
                     SCSIDirection direction) {
    if (!cdromOpt.logging) {
        return;
    }
    if (sense.key != SCSI_KEY_NO_SENSE) {
        Log("%s key %02x ASC %02x ASCQ %02x (sense key)\n", LogPrefix(handle).c_str(), sense.key,
            sense.asc, sense.ascq);
    } else if (direction == SCSI_DIRECTION_IN && !data.empty()) {
        CDROMLogData(handle, data, cdromOpt.logMaxResultBytes, direction);
    }
}
