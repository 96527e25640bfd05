// What a floppy controller and the media in its drives share: the commands of the 82077AA, the
// request that is being carried out, and image files.
//
// Nothing here locks, and all calls block until the host has answered.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "lib/aiomgr/aioMgr.h"

inline constexpr uint32_t kFloppySectorBytes = 512;
inline constexpr uint8_t kFloppySizeCode = 2;           // of such sectors: 128 << code
inline constexpr uint32_t kFloppyBufferBytes = 0x9000;  // a cylinder of a 2.88 MB disk
inline constexpr uint32_t kFloppyMaxSectors = 255;      // of a track
inline constexpr uint32_t kFloppyMaxCylinders = 255;
inline constexpr uint32_t kFloppyMaxHeads = 2;

// ---- Commands ----------------------------------------------------------------------------------

enum class FloppyOperation : uint8_t {
    Invalid,
    Specify,
    SenseDriveStatus,
    Recalibrate,
    SenseInterrupt,
    DumpRegisters,
    Seek,
    SeekOutward,
    SeekInward,
    Version,
    Perpendicular,
    Configure,
    Lock,
    Unlock,
    // These need a medium.
    Read,
    Write,
    ReadTrack,
    ReadId,
    Format,
    ReadDeleted,
    WriteDeleted,
    Scan,
    Verify,
};

struct FloppyCommandInfo {
    uint8_t code;
    uint8_t commandBytes;  // with the code
    uint8_t resultBytes;
    FloppyOperation operation;

    bool NeedsMedium() const { return operation >= FloppyOperation::Read; }
};
// The invalid command for a code that the controller doesn't know.
const FloppyCommandInfo& FloppyLib_CommandInfo(uint8_t code);

// Where the commands that name a sector have their parameters.
enum FloppyParameter : uint8_t {
    FLOPPY_CODE = 0,
    FLOPPY_SELECT = 1,  // FloppySelect; in every command that names a drive
    FLOPPY_CYLINDER = 2,
    FLOPPY_HEAD = 3,
    FLOPPY_SECTOR = 4,  // from 1
    FLOPPY_SIZE_CODE = 5,
    FLOPPY_END_OF_TRACK = 6,
    FLOPPY_DATA_LENGTH = 8,
};
enum FloppySelect : uint8_t { FLOPPY_SELECT_UNIT = 0x3, FLOPPY_SELECT_HEAD = 0x4 };

// The status registers. The three low bits of ST0 and ST3 are a FloppySelect.
inline constexpr uint8_t ST0_EQUIPMENT_CHECK = 0x10;
inline constexpr uint8_t ST0_SEEK_END = 0x20;
inline constexpr uint8_t ST0_ABNORMAL = 0x40;
inline constexpr uint8_t ST0_INVALID = 0x80;
inline constexpr uint8_t ST0_POLLING = 0xC0;
inline constexpr uint8_t ST1_MISSING_ADDRESS_MARK = 0x01;
inline constexpr uint8_t ST1_NOT_WRITABLE = 0x02;
inline constexpr uint8_t ST2_MISSING_DATA_MARK = 0x01;
inline constexpr uint8_t ST3_TWO_SIDED = 0x08;
inline constexpr uint8_t ST3_TRACK0 = 0x10;
inline constexpr uint8_t ST3_READY = 0x20;
inline constexpr uint8_t ST3_WRITE_PROTECTED = 0x40;

enum FloppyRate : uint8_t {
    FLOPPY_RATE_500K = 0,
    FLOPPY_RATE_300K = 1,
    FLOPPY_RATE_250K = 2,
    FLOPPY_RATE_1M = 3,
    FLOPPY_RATE_ANY = 0xFF,  // the guest's choice isn't known
};

struct FloppyRequest {
    std::array<uint8_t, 16> parameters = {};
    std::array<uint8_t, 16> results = {};  // of data commands: ST0, ST1, ST2, C, H, R, N
    FloppyRate rate = FLOPPY_RATE_ANY;
    uint32_t length = 0;  // bytes to move, which the buffer holds
    std::array<uint8_t, kFloppyBufferBytes> buffer = {};

    uint8_t Selection() const {
        return parameters[FLOPPY_SELECT] & (FLOPPY_SELECT_UNIT | FLOPPY_SELECT_HEAD);
    }
    uint8_t SelectedHead() const { return (parameters[FLOPPY_SELECT] & FLOPPY_SELECT_HEAD) != 0; }
};

enum class FloppyResult { Success, NotWritable, MissingAddressMark };
// A success names the sector behind the request's last, a failure the one that was asked for.
void FloppyLib_SetResults(FloppyRequest* request, FloppyResult result);

// ---- Drives ------------------------------------------------------------------------------------

struct FloppyGeometry {
    uint32_t cylinders = 80;
    uint32_t heads = 2;
    uint32_t sectors = 18;  // of a track

    bool operator==(const FloppyGeometry&) const = default;
};

struct FloppyLibDrive {
    FloppyGeometry geometry;  // of the last medium
    uint32_t cylinder = 0;    // where the heads are; the guest can move them off the medium
    uint32_t head = 0;
    uint32_t sector = 0;
    bool readOnly = false;
    bool realReadId = false;  // READ ID tells the position, which some guests depend on

    std::unique_ptr<AIOHandle> file;  // null: the drive is empty
    std::string path;
    uint64_t fileBytes = 0;
};

std::string FloppyLib_DriveDevicePath(unsigned number);

// ---- Images ------------------------------------------------------------------------------------
//
// An image holds the sectors in order and nothing else. Where it is shorter than its geometry, it
// reads as zeros and grows when it is written.

struct FloppyImageOptions {
    bool readOnly = false;    // it also becomes so when the file can't be written
    bool force1440K = false;  // whatever the boot sector and the size say
    std::string aioManager = "Simple";
};
enum class FloppyConnectResult { Connected, BadConfiguration, CantOpen };
// The drive must be empty. A failure leaves it so, with a message.
[[nodiscard]] FloppyConnectResult FloppyImage_Connect(FloppyLibDrive* drive,
                                                      const std::string& path,
                                                      const FloppyImageOptions& options);
void FloppyImage_Disconnect(FloppyLibDrive* drive);

enum class FloppyOutcome {
    Refused,  // no data has moved
    Done,
    Lost,  // the host can't read or write the file any more
};
// All need a connected drive, and set the request's results. The first two begin at the drive's
// position; formatting takes the track from the first sector header in the buffer.
[[nodiscard]] FloppyOutcome FloppyImage_Read(FloppyLibDrive* drive, FloppyRequest* request);
[[nodiscard]] FloppyOutcome FloppyImage_Write(FloppyLibDrive* drive, FloppyRequest* request);
[[nodiscard]] FloppyOutcome FloppyImage_Format(FloppyLibDrive* drive, FloppyRequest* request);
void FloppyImage_ReadId(const FloppyLibDrive& drive, FloppyRequest* request);
