// What a floppy controller and the media in its drives share: the commands of the 82077AA, the
// request that is being carried out, image files, and the host's own drives.
//
// Nothing here locks. Commands and the check for another disk are coroutines, which go on where the
// AIO manager completes their I/O (lib/aiomgr/aioTask.h): the request and the drive are theirs
// until they end, and nothing else may be called meanwhile. All other calls block until the host
// has answered.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lib/aiomgr/aioMgr.h"
#include "lib/aiomgr/aioTask.h"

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
uint32_t FloppyLib_CommandRow(const FloppyCommandInfo& command);  // its number for remote clients
// How Linux's driver is told to carry the command out: FD_RAW_ flags, 0 for reads and writes.
uint32_t FloppyLib_RawFlags(FloppyOperation operation);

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
    bool perpendicular = false;
    uint32_t length = 0;  // bytes to move, which the buffer holds
    std::array<uint8_t, kFloppyBufferBytes> buffer = {};

    uint8_t Selection() const {
        return parameters[FLOPPY_SELECT] & (FLOPPY_SELECT_UNIT | FLOPPY_SELECT_HEAD);
    }
    // The rate as Linux's driver and remote clients are told it.
    uint8_t HostRate() const {
        constexpr uint8_t kPerpendicular = 0x40;
        return rate == FLOPPY_RATE_ANY ? 0 : rate | (perpendicular ? kPerpendicular : 0);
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

enum class FloppyOutcome {
    Refused,  // no data has moved
    Done,
    Failed,  // the medium doesn't do it
    Lost,    // the host can't read or write it any more
};
enum class FloppyChange : uint32_t { None = 0, Changed = 1, Empty = 2, Lost = 3 };

struct FloppyLibDrive;

// A kind of medium.
struct FloppyLibOps {
    // Carries out a command that needs a medium, from the drive's position, and sets the request's
    // results. Formatting takes the track from the first sector header in the buffer.
    AIOTask<FloppyOutcome> (*run)(FloppyLibDrive* drive, FloppyOperation operation,
                                  FloppyRequest* request);
    bool (*isWriteProtected)(FloppyLibDrive* drive);
    AIOTask<FloppyChange> (*checkMedia)(FloppyLibDrive* drive);  // since the last check
};

struct FloppyLibDrive {
    FloppyGeometry geometry;  // of the last medium
    uint32_t cylinder = 0;    // where the heads are; the guest can move them off the medium
    uint32_t head = 0;
    uint32_t sector = 0;
    bool readOnly = false;
    bool realReadId = false;  // READ ID tells the position, which some guests depend on

    const FloppyLibOps* ops = nullptr;  // null: the drive is empty
    std::unique_ptr<AIOHandle> file;
    std::string path;
    std::string aioManager;
    uint64_t fileBytes = 0;  // of an image

    // Of a drive of the host.
    int32_t generation = 0;  // of its disk, as the driver counts them; negative: not verified yet
    struct TrackCache {
        bool enabled = false;
        uint64_t start = 0;
        std::vector<uint8_t> data;
    } cache;
};

// Where the drive's position is in its file. Empty for one that the geometry doesn't have.
std::optional<uint64_t> FloppyLib_FindSector(const FloppyLibDrive& drive, uint32_t cylinder,
                                             uint32_t head, uint32_t sector);
AIOMgrError FloppyLib_ReadWrite(FloppyLibDrive* drive, bool write, uint64_t offset,
                                std::span<uint8_t> data);
void FloppyLib_Disconnect(FloppyLibDrive* drive);  // nothing happens when it is empty

// Carries a coroutine of the drive out, and blocks until it has ended.
template <typename T>
T FloppyLib_RunNow(FloppyLibDrive* drive, AIOTask<T> task) {
    std::optional<T> result;
    const auto run = [](AIOTask<T> running, std::optional<T>* end) -> AIOAction {
        const T value = co_await running;
        *end = value;
    };
    run(std::move(task), &result);
    while (!result && AIOMgr_Wait(drive->file.get())) {
    }
    VERIFY(result.has_value());
    return *result;
}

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
// Writes a blank image of 1.44 MB. False, with a message and no new file, on failure.
[[nodiscard]] bool FloppyImage_Create(const std::string& path, const std::string& aioManager);

// ---- Drives of the host ------------------------------------------------------------------------

struct FloppyHostOptions {
    bool trackCache = false;    // reads a cylinder ahead
    bool allowInvalid = false;  // doesn't try whether there is a drive at the device
    std::string aioManager = "Generic";
};
// As for images. A drive without a disk is connected too.
[[nodiscard]] FloppyConnectResult FloppyHost_Connect(FloppyLibDrive* drive, const std::string& path,
                                                     const FloppyHostOptions& options);
