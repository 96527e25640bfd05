// The numbers of the SCSI command sets: operation codes, status bytes and sense codes.
#pragma once

#include <cstddef>
#include <cstdint>

enum SCSIOpcode : uint8_t {
    SCSI_TEST_UNIT_READY = 0x00,
    SCSI_REZERO_UNIT = 0x01,
    SCSI_REQUEST_SENSE = 0x03,
    SCSI_FORMAT_UNIT = 0x04,
    SCSI_READ_6 = 0x08,
    SCSI_WRITE_6 = 0x0A,
    SCSI_SEEK_6 = 0x0B,
    SCSI_INQUIRY = 0x12,
    SCSI_MODE_SELECT_6 = 0x15,
    SCSI_RESERVE_6 = 0x16,
    SCSI_RELEASE_6 = 0x17,
    SCSI_MODE_SENSE_6 = 0x1A,
    SCSI_START_STOP_UNIT = 0x1B,
    SCSI_SEND_DIAGNOSTIC = 0x1D,
    SCSI_PREVENT_ALLOW_REMOVAL = 0x1E,
    SCSI_READ_FORMAT_CAPACITIES = 0x23,
    SCSI_READ_CAPACITY = 0x25,
    SCSI_READ_10 = 0x28,
    SCSI_WRITE_10 = 0x2A,
    SCSI_SEEK_10 = 0x2B,
    SCSI_VERIFY_10 = 0x2F,
    SCSI_SYNCHRONIZE_CACHE = 0x35,
    SCSI_WRITE_BUFFER = 0x3B,
    SCSI_READ_BUFFER = 0x3C,
    SCSI_CHANGE_DEFINITION = 0x40,
    SCSI_READ_SUBCHANNEL = 0x42,
    SCSI_READ_TOC = 0x43,
    SCSI_READ_HEADER = 0x44,
    SCSI_PLAY_AUDIO_10 = 0x45,
    SCSI_GET_CONFIGURATION = 0x46,
    SCSI_PLAY_AUDIO_MSF = 0x47,
    SCSI_GET_EVENT_STATUS = 0x4A,
    SCSI_PAUSE_RESUME = 0x4B,
    SCSI_LOG_SELECT = 0x4C,
    SCSI_LOG_SENSE = 0x4D,
    SCSI_STOP_PLAY = 0x4E,
    SCSI_READ_DISC_INFORMATION = 0x51,
    SCSI_READ_TRACK_INFORMATION = 0x52,
    SCSI_MODE_SELECT_10 = 0x55,
    SCSI_RESERVE_10 = 0x56,
    SCSI_RELEASE_10 = 0x57,
    SCSI_MODE_SENSE_10 = 0x5A,
    SCSI_VARIABLE_LENGTH = 0x7F,
    SCSI_READ_16 = 0x88,
    SCSI_WRITE_16 = 0x8A,
    SCSI_VERIFY_16 = 0x8F,
    SCSI_SERVICE_ACTION_IN_16 = 0x9E,
    SCSI_REPORT_LUNS = 0xA0,
    SCSI_LOAD_UNLOAD_MEDIUM = 0xA6,
    SCSI_SET_READ_AHEAD = 0xA7,
    SCSI_READ_12 = 0xA8,
    SCSI_WRITE_12 = 0xAA,
    SCSI_GET_PERFORMANCE = 0xAC,
    SCSI_READ_DVD_STRUCTURE = 0xAD,
    SCSI_SET_STREAMING = 0xB6,
    SCSI_READ_CD_MSF = 0xB9,
    SCSI_SCAN = 0xBA,
    SCSI_SET_CD_SPEED = 0xBB,
    SCSI_PLAY_CD = 0xBC,
    SCSI_MECHANISM_STATUS = 0xBD,
    SCSI_READ_CD = 0xBE,
};

inline constexpr size_t kSCSIMaxCdbLength = 16;
inline constexpr size_t kATAPIPacketLength = 12;
inline constexpr uint32_t kCDROMSectorSize = 2048;
inline constexpr uint32_t kCDROMRawSectorSize = 2352;

// Of byte 1 of WRITE(10) and longer ones: the command ends when the data is on the medium.
inline constexpr uint8_t kSCSIForceUnitAccess = 0x08;

// Where a command's data goes. The numbers are stored in checkpoints.
enum SCSIDirection : uint8_t {
    SCSI_DIRECTION_UNKNOWN = 0,
    SCSI_DIRECTION_IN = 1,  // from the device
    SCSI_DIRECTION_OUT = 2,
    SCSI_DIRECTION_NONE = 3,
};

enum SCSIStatus : uint8_t {
    SCSI_STATUS_GOOD = 0x00,
    SCSI_STATUS_CHECK_CONDITION = 0x02,
    SCSI_STATUS_BUSY = 0x08,
    SCSI_STATUS_RESERVATION_CONFLICT = 0x18,
    SCSI_STATUS_TASK_ABORTED = 0x40,
    SCSI_STATUS_UNFINISHED = 0xAD,  // ours
};

// The peripheral device type of INQUIRY.
enum SCSIDeviceType : uint8_t {
    SCSI_TYPE_DISK = 0x00,
    SCSI_TYPE_CDROM = 0x05,
    SCSI_TYPE_NONE = 0x1F,
};

enum SCSISenseKey : uint8_t {
    SCSI_KEY_NO_SENSE = 0,
    SCSI_KEY_NOT_READY = 2,
    SCSI_KEY_MEDIUM_ERROR = 3,
    SCSI_KEY_HARDWARE_ERROR = 4,
    SCSI_KEY_ILLEGAL_REQUEST = 5,
    SCSI_KEY_UNIT_ATTENTION = 6,
    SCSI_KEY_ABORTED_COMMAND = 11,
    SCSI_KEY_MISCOMPARE = 14,
};

// Why a command failed. All zeros: it didn't.
struct SCSISense {
    uint8_t key;
    uint8_t asc;
    uint8_t ascq;

    bool operator==(const SCSISense&) const = default;
};

inline constexpr SCSISense kSenseWriteError = {SCSI_KEY_MEDIUM_ERROR, 0x0C, 0};
inline constexpr SCSISense kSenseReadError = {SCSI_KEY_MEDIUM_ERROR, 0x11, 0};
inline constexpr SCSISense kSenseDataPhaseError = {SCSI_KEY_HARDWARE_ERROR, 0x4B, 0};
inline constexpr SCSISense kSenseInvalidOpcode = {SCSI_KEY_ILLEGAL_REQUEST, 0x20, 0};
inline constexpr SCSISense kSenseBlockOutOfRange = {SCSI_KEY_ILLEGAL_REQUEST, 0x21, 0};
inline constexpr SCSISense kSenseInvalidFieldInCdb = {SCSI_KEY_ILLEGAL_REQUEST, 0x24, 0};
inline constexpr SCSISense kSenseLunNotSupported = {SCSI_KEY_ILLEGAL_REQUEST, 0x25, 0};
inline constexpr SCSISense kSenseInvalidParameter = {SCSI_KEY_ILLEGAL_REQUEST, 0x26, 0};
inline constexpr SCSISense kSenseSavingNotSupported = {SCSI_KEY_ILLEGAL_REQUEST, 0x39, 0};
inline constexpr SCSISense kSenseMiscompare = {SCSI_KEY_MISCOMPARE, 0x1D, 0};
inline constexpr SCSISense kSenseCommandPhaseError = {SCSI_KEY_ILLEGAL_REQUEST, 0x4A, 0};

// Sense data in the fixed format:
//
// | offset | size | meaning                                             |
// |--------|------|-----------------------------------------------------|
// | 0      | 1    | response code in bits 0 to 6; bit 7: valid          |
// | 2      | 1    | sense key in bits 0 to 3                            |
// | 7      | 1    | bytes that follow                                   |
// | 12, 13 | 1, 1 | additional sense code and its qualifier             |
// | 15     | 3    | specific to the key: flags, and the offending byte  |
enum SCSISenseLayout : uint8_t {
    SCSI_SENSE_RESPONSE_CODE = 0,
    SCSI_SENSE_KEY = 2,
    SCSI_SENSE_ADDITIONAL_LENGTH = 7,
    SCSI_SENSE_HEADER_LENGTH = 8,
    SCSI_SENSE_ASC = 12,
    SCSI_SENSE_ASCQ = 13,
    SCSI_SENSE_KEY_SPECIFIC = 15,
    SCSI_SENSE_FIXED_LENGTH = 18,
};
enum SCSISenseResponseCode : uint8_t {
    SCSI_SENSE_FIXED_CURRENT = 0x70,
    SCSI_SENSE_FIXED_DEFERRED = 0x71,
    SCSI_SENSE_DESCRIPTOR_CURRENT = 0x72,
    SCSI_SENSE_DESCRIPTOR_DEFERRED = 0x73,
    SCSI_SENSE_VALID = 0x80,
};
inline constexpr uint8_t kSCSISenseKeyMask = 0x0F;
