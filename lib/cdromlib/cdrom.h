// A CD-ROM backing that answers the packets of the multimedia command set.
//
// The drive that the library emulates is a DVD-ROM drive with a tray. Without a handle it is empty.
//
// A handle's calls and completions must not run at the same time: the machine's lock sees to that.
// Completions run inside the call, in the poll loop, or on a thread that drains the handle.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "lib/scsiCdb/scsiDefs.h"

struct CDROMHandle;

// The numbers go on from those of the disks and are sent to remote clients.
enum CDROMResult : uint16_t {
    CDROM_OK = 1975,
    CDROM_LBA_OUT_OF_RANGE = 1978,
    CDROM_MEDIUM_ERROR = 1979,
    CDROM_CHECK_CONDITION = 1983,  // the sense tells
    CDROM_NO_MEDIA = 1984,
    CDROM_MEDIA_CHANGED = 1985,
    CDROM_INCOMPATIBLE_MEDIA = 1986,
};
SCSISense CDROMResultToSense(CDROMResult result);  // not for CDROM_CHECK_CONDITION

inline constexpr SCSISense kSenseNoReferencePosition = {SCSI_KEY_NOT_READY, 0x06, 0};
inline constexpr SCSISense kSenseIncompatibleMedium = {SCSI_KEY_NOT_READY, 0x30, 0};
inline constexpr SCSISense kSenseNoMedium = {SCSI_KEY_NOT_READY, 0x3A, 0};
inline constexpr SCSISense kSenseTrayOpen = {SCSI_KEY_NOT_READY, 0x3A, 0x02};
inline constexpr SCSISense kSenseRemovalPrevented = {SCSI_KEY_ILLEGAL_REQUEST, 0x53, 0x02};
inline constexpr SCSISense kSenseMediumChanged = {SCSI_KEY_UNIT_ATTENTION, 0x28, 0};

struct CDROMOptions {
    std::string aioManager = "Generic";         // for drives of the host
    std::string imageAioManager = "QevSimple";  // for files
    uint32_t statusTtlSeconds = 8;              // for which a drive's "no disc" is believed
    bool logging = false;
    uint32_t logMaxCommandBytes = 64;
    uint32_t logMaxResultBytes = 64;
    bool warnOnReadBeyondEnd = false;
    bool reopenOnMediaChange = true;
    int32_t passthroughTimeoutSeconds = 60;
    int32_t sessionCloseTimeoutSeconds = 600;
};
// Before the first handle is opened, and not while one is open.
void CDROM_SetOptions(const CDROMOptions& options);

// ---- Handles -----------------------------------------------------------------------------------

enum class CDROMKind { Passthrough = 0, HostDrive = 1, Image = 2, ImageURL = 3 };

// For the image that installs the guest's tools: every block is checked before the guest sees it.
enum class CDROMVerification { None, Hashes, HashesAndSignature };

// Null on failure, with a pending message where the backing is at fault.
CDROMHandle* CDROM_Open(const std::string& name, CDROMKind kind, CDROMVerification verification);

// Closes the handle, which may be null, and clears the pointer. False, with nothing changed, when
// the guest has locked the tray and that is to be respected.
enum class CDROMLock { Respect, Break };
bool CDROM_Close(CDROMHandle** handle, CDROMLock lock);

// All accept null.
void CDROM_Drain(CDROMHandle* handle);  // until no command is in flight
bool CDROM_IsImage(const CDROMHandle* handle);
// True, once, after the user has chosen to disconnect an image that can't be read.
bool CDROM_TakeDisconnectRequest(CDROMHandle* handle);

// ---- Commands ----------------------------------------------------------------------------------

// The record, and the buffer, are the library's from the call until `done` runs.
struct CDROMCommand {
    std::array<uint8_t, kSCSIMaxCdbLength> cdb = {};
    uint32_t cdbLength = 0;
    SCSIDirection direction = SCSI_DIRECTION_NONE;
    std::span<uint8_t> buffer;
    void (*done)(CDROMCommand* command) = nullptr;

    // The outcome: a key other than 0 is a failure. What is in `sense` beforehand is what
    // REQUEST SENSE returns.
    SCSISense sense = {};
    uint32_t numBytes = 0;

    CDROMHandle* handle = nullptr;  // the library's
};

void CDROM_ProcessCommand(CDROMHandle* handle, CDROMCommand* command);  // `handle` may be null

// For whoever answers a command: both end it, the second with as much of the data as fits.
void CDROM_Finish(CDROMCommand* command, SCSISense sense = {});
void CDROM_FinishWithData(CDROMCommand* command, std::span<const uint8_t> data,
                          size_t allocationLength);

// With "cdrom.logging" these log a command and its outcome. `handle` may be null.
void CDROM_LogCommand(CDROMHandle* handle, std::span<const uint8_t, kSCSIMaxCdbLength> cdb,
                      std::span<const uint8_t> data, SCSIDirection direction);
void CDROM_LogResult(const CDROMHandle* handle, SCSISense sense, std::span<const uint8_t> data,
                     SCSIDirection direction);

// ---- Events ------------------------------------------------------------------------------------
//
// GET EVENT STATUS NOTIFICATION asks for classes by a mask in byte 4, and hears of one.

enum CDROMEventClass : uint8_t {
    CDROM_CLASS_NONE = 0,
    CDROM_CLASS_OPERATION = 1,
    CDROM_CLASS_POWER = 2,
    CDROM_CLASS_MEDIA = 4,
    CDROM_CLASS_BUSY = 6,
};
enum CDROMMediaEvent : uint8_t {
    CDROM_EVENT_NONE = 0,
    CDROM_EVENT_EJECT_REQUEST = 1,
    CDROM_EVENT_NEW_MEDIUM = 2,
    CDROM_EVENT_REMOVAL = 3,
};
enum CDROMMediaStatus : uint8_t {
    CDROM_STATUS_EMPTY = 0,
    CDROM_STATUS_TRAY_OPEN = 1,
    CDROM_STATUS_PRESENT = 2,
};

struct CDROMEvent {
    CDROMEventClass eventClass = CDROM_CLASS_NONE;
    uint8_t code = 0;
    uint8_t status = 0;
    uint8_t detail = 0;  // the last byte
};

inline bool CDROM_IsPolling(const CDROMCommand& command) { return (command.cdb[1] & 1) != 0; }
inline bool CDROM_AsksFor(const CDROMCommand& command, CDROMEventClass eventClass) {
    return (command.cdb[4] >> eventClass & 1) != 0;
}
// The quiet answer for the first class, other than that of media, that the command asks for.
CDROMEvent CDROM_GetIdleEvent(const CDROMCommand& command);
void CDROM_FinishWithEvent(CDROMCommand* command, const CDROMEvent& event);
