// Drives and their commands: opening, requests and their parts, and the ready-made commands.
#include "lib/sg/sg.h"

#include <linux/cdrom.h>
#include <scsi/sg.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <optional>
#include <vector>

#include "lib/log/log.h"
#include "lib/misc/allocate.h"
#include "lib/misc/containers/ioVector.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/page.h"
#include "lib/misc/util.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

// An open drive. Deleting one through a unique_ptr runs SG_Close, because of the
// std::default_delete specialization in sg.h, so a drive that fails halfway through Open takes
// that path too. Requests hold a reference to it and must not outlive it.
struct SGHandle {
    std::string path;
    std::unique_ptr<AIOHandle> device;
    uint32_t savedOptions = 0;  // that the drive had, CDO_*
    uint32_t maxTransfer = 0;   // bytes
};

namespace {

using Cdb = std::array<uint8_t, kSCSIMaxCdbLength>;

// 131,072 bytes, or 64 sectors of 2,048. The log line in Open spells the number out, so both have
// to change together.
constexpr uint32_t kDefaultMaxTransfer = 128 << 10;
// Opened with the rights of the user, who could name any device of the host.
constexpr uint32_t kAccess = FIO_READ | FIO_NONBLOCK | AIO_ROOT_IOCTL;
// Just these are cleared on opening and put back on closing; the drive's other options stay as
// they were found.
constexpr uint32_t kOptionsInTheWay = CDO_LOCK | CDO_AUTO_CLOSE;
constexpr uint8_t kCloseTrackSession = 0x5B;
constexpr size_t kSenseLength = 64;

// Read without a lock: the manager's name when a drive is opened, the timeouts when a command is
// set up.
SGConfigOpts sgConfigOpts;

const char* TextOf(AIOMgrError error) { return AIOMgr_Err2String(error); }

// ---- The largest transfer of a drive -----------------------------------------------------------

struct StreamCloser {
    void operator()(FILE* stream) const { fclose(stream); }
};

// Empty, with a line in the log.
std::optional<std::string> ReadFirstLine(const std::string& path) {
    const std::unique_ptr<FILE, StreamCloser> stream(fopen(path.c_str(), "r"));
    if (stream == nullptr) {
        Log("SGLIN:  Could not open %s: %d\n", path.c_str(), errno);
        return {};
    }
    std::string line;
    switch (Util_ReadLine(stream.get(), &line)) {
        case UtilReadLine::Line:
            return line;
        case UtilReadLine::End:
            Log("SGLIN:  File %s was empty\n", path.c_str());
            return {};
        case UtilReadLine::Error:
            Log("SGLIN:  Could not read first line of file %s: %d\n", path.c_str(), errno);
            return {};
    }
    return {};
}

// For hosts whose /sys has no directory of device numbers.
std::optional<std::string> ReadFromBlockDirectory(const std::string& path, dev_t device) {
    Log("SGLIN:  Falling back to /sys/block lookup\n");
    std::error_code error;
    // If the directory can't be listed, the iterator starts at its end, the loop is skipped and
    // `error` tells this apart from a search without a match.
    for (const auto& entry : std::filesystem::directory_iterator("/sys/block", error)) {
        const std::string directory = entry.path();
        // The file holds the numbers as "major:minor", for example "11:0". An entry whose file
        // can't be read gives an empty optional, which equals no string, so the search goes on.
        const std::optional<std::string> numbers = ReadFirstLine(directory + "/dev");
        if (numbers == Str_AsprintfOrPanic("%u:%u", major(device), minor(device))) {
            return ReadFirstLine(directory + "/queue/max_hw_sectors_kb");
        }
    }
    if (error) {
        Log("SGLIN:  Could not list directory /sys/block: %d\n", error.value());
    } else {
        Log("SGLIN:  Could not match any entries in /sys/block with device %s\n", path.c_str());
    }
    return {};
}

// 0 when it can't be found.
uint32_t FindMaxTransfer(const std::string& path) {
    struct stat status;
    // stat follows links, so a name like /dev/cdrom gives the node it points to. The lookup needs
    // st_rdev, the device that the node stands for, and not st_dev, the file system that the node
    // lies on.
    if (stat(path.c_str(), &status) != 0) {
        Log("SGLIN:  Could not stat device name %s: %d\n", path.c_str(), errno);
        return 0;
    }
    if (!S_ISBLK(status.st_mode)) {
        Log("SGLIN:  %s is not a block device\n", path.c_str());
        return 0;
    }
    Log("SGLIN:  Looking for maximum transfer length in /sys/dev/block\n");
    std::optional<std::string> text =
        ReadFirstLine(Str_AsprintfOrPanic("/sys/dev/block/%u:%u/queue/max_hw_sectors_kb",
                                          major(status.st_rdev), minor(status.st_rdev)));
    // Any failure to read the first file leads to the slower search, not only a missing directory.
    if (!text) {
        text = ReadFromBlockDirectory(path, status.st_rdev);
    }
    uint32_t kilobytes;
    if (!text) {
        return 0;
    }
    // The bound keeps the shift below from overflowing: 4,194,303 KB is still 4,294,966,272 bytes,
    // while one more would wrap to 0.
    if (!StrUtil_ParseUint32(&kilobytes, *text) || kilobytes > UINT32_MAX >> 10) {
        Log("SGLIN:  String \"%s\" is invalid maximum transfer length\n", text->c_str());
        return 0;
    }
    const uint32_t bytes = kilobytes << 10;
    // A limit below one sector would round down to 0, and a split command could then make no
    // progress.
    if (bytes < kCDROMSectorSize) {
        Log("SGLIN:  Device's maximum transfer length (%u) is below the minimum required size "
            "(%u)\n",
            bytes, kCDROMSectorSize);
        return 0;
    }
    if (bytes % kCDROMSectorSize != 0) {
        Log("SGLIN:  Device's maximum transfer length (%u) is not a multiple of the ATAPI sector "
            "size (%u). Rounding it down to nearest sector.\n",
            bytes, kCDROMSectorSize);
    }
    // Parts have to end on sector boundaries, since PreparePart counts them in whole sectors. 127
    // KB, for example, is 130,048 bytes or 63.5 sectors, and becomes 129,024 bytes or 63 sectors.
    return bytes - bytes % kCDROMSectorSize;
}

// ---- Opening -----------------------------------------------------------------------------------

AIOMgrError OpenDevice(SGHandle* drive, const char* what) {
    AIOHandle* device;
    const AIOMgrError error =
        AIOMgr_Open(&device, drive->path, kAccess, FIO_ACT_OPEN, sgConfigOpts.aioManager.c_str());
    drive->device.reset(device);
    if (error != AIOMGR_SUCCESS) {
        Log("SGLIN:  Failed to %s ioctl descriptor for '%s' : %s (%lx).\n", what,
            drive->path.c_str(), TextOf(error), uint64_t{error});
    }
    return error;
}

// The kernel takes these arguments by value, so the number itself travels in the pointer. A
// successful result may carry a number as its sub-error; test it with AIOMgr_IsSuccess, not by
// comparing with AIOMGR_SUCCESS.
AIOMgrError ChangeOptions(SGHandle* drive, unsigned long request, uint32_t options) {
    return AIOMgr_IoctlSync(drive->device.get(), request,
                            reinterpret_cast<void*>(uintptr_t{options}));
}

// Fills in a drive of which only the path is set. The steps depend on each other: the options can
// be read only through an open descriptor, and clearing them calls for a second open.
AIOMgrError Open(SGHandle* drive) {
    if (const AIOMgrError error = OpenDevice(drive, "open"); error != AIOMGR_SUCCESS) {
        return error;
    }
    drive->maxTransfer = FindMaxTransfer(drive->path);
    if (drive->maxTransfer == 0) {
        Log("SGLIN:  Using default maximum transfer length (131072 bytes)\n");
        drive->maxTransfer = kDefaultMaxTransfer;
    } else {
        Log("SGLIN:  Using maximum transfer length of %u bytes\n", drive->maxTransfer);
    }
    // Setting no option changes nothing, but the ioctl returns the options now in force, which
    // makes this a way to read them.
    const AIOMgrError options = ChangeOptions(drive, CDROM_SET_OPTIONS, 0);
    if (!AIOMgr_IsSuccess(options)) {
        Log("SGLIN:  Failed to get CD-ROM options for '%s' : %s (%lx).\n", drive->path.c_str(),
            TextOf(options), uint64_t{options});
        return options;
    }
    // With CDO_LOCK and CDO_USE_FFLAGS set, for example, just CDO_LOCK is left here, to be cleared
    // and later restored.
    const uint32_t inTheWay = AIOMgr_SubError(options) & kOptionsInTheWay;
    if (inTheWay == 0) {
        return AIOMGR_SUCCESS;
    }
    const AIOMgrError cleared = ChangeOptions(drive, CDROM_CLEAR_OPTIONS, inTheWay);
    if (!AIOMgr_IsSuccess(cleared)) {
        Log("SGLIN:  Failed to clear CD-ROM options for '%s' : %s (%lx).\n", drive->path.c_str(),
            TextOf(cleared), uint64_t{cleared});
        return cleared;
    }
    // Saved only once the clearing has worked, so SG_Close doesn't set options that were not taken
    // away here.
    drive->savedOptions = inTheWay;
    // The options count for those who open the drive from now on.
    drive->device.reset();
    return OpenDevice(drive, "reopen");
}

// ---- Requests ----------------------------------------------------------------------------------

struct SGRequest {
    SGHandle& drive;
    const SGDoneFn done;
    void* const clientData;
    const SCSIDirection direction;
    const std::span<uint8_t> sense;
    // The caller's command, padded with zeros. It stays unchanged while `cdb` is rewritten, so
    // each part is computed from the original first block and not from the part before it.
    const Cdb asked;
    Cdb cdb;  // of the current part

    // Null when the command has no buffers.
    uint8_t* data = nullptr;        // the caller's only buffer, or the bounce buffer
    std::vector<iovec> scattered;   // where the bounce buffer goes to
    HeapPtr<uint8_t> bounceBuffer;  // null: the caller's buffer is used
    uint64_t size = 0;
    uint64_t numDone = 0;  // bytes of the parts before
    uint32_t partSize = 0;
    // The kernel writes here and not to the caller's `sense`, which may be empty or too short to
    // decode the key from.
    uint8_t ownSense[kSenseLength] = {};
    sg_io_hdr_t header = {};
    SGResult result = {AIOMGR_SUCCESS};

    // A command of exactly maxTransfer bytes goes out whole, with the caller's own CDB.
    bool IsSplit() const { return size > drive.maxTransfer; }
};

// The form of the original command, or the next larger one that holds the numbers. Returns the
// length, 0 for what isn't a READ or WRITE.
uint8_t BuildPart(uint8_t opcode, uint64_t firstBlock, uint64_t numBlocks, Cdb* cdb) {
    struct Form {
        uint8_t length, read, write;
        // The highest first block and the highest count that the form can express. The 6-byte form
        // has 21 bits for the block, and takes 256 blocks because a count byte of 0 means that
        // many there.
        uint64_t lastBlock, mostBlocks;
        // Byte offsets and widths of the two big-endian fields in the CDB.
        uint8_t blockAt, blockWidth, countAt, countWidth;
    };
    static constexpr Form kForms[] = {
        {6, SCSI_READ_6, SCSI_WRITE_6, 0x1FFFFF, 256, 1, 3, 4, 1},
        {10, SCSI_READ_10, SCSI_WRITE_10, UINT32_MAX, UINT16_MAX, 2, 4, 7, 2},
        {12, SCSI_READ_12, SCSI_WRITE_12, UINT32_MAX, UINT32_MAX, 2, 4, 6, 4},
        {16, SCSI_READ_16, SCSI_WRITE_16, UINT64_MAX, UINT32_MAX, 2, 8, 10, 4},
    };
    const bool read = SCSICdb_IsRead(opcode);
    if (!read && !SCSICdb_IsWrite(opcode)) {
        return 0;
    }
    // The forms are ordered by length, so the first match is the shortest that fits. A READ(6)
    // part that starts at block 0x200030 is past 0x1FFFFF and becomes a READ(10); a READ(10)
    // doesn't shrink to a READ(6).
    for (const Form& form : kForms) {
        if (form.length >= SCSICdb_GetGroupLength(opcode) && firstBlock <= form.lastBlock &&
            numBlocks <= form.mostBlocks) {
            cdb->fill(0);
            (*cdb)[0] = read ? form.read : form.write;
            StoreBigEndian(&(*cdb)[form.blockAt], firstBlock, form.blockWidth);
            StoreBigEndian(&(*cdb)[form.countAt], numBlocks, form.countWidth);
            return form.length;
        }
    }
    return 0;
}

// In seconds; SetUp turns it into the milliseconds that SG_IO expects.
int32_t TimeoutOf(uint8_t opcode) {
    return opcode == kCloseTrackSession ? sgConfigOpts.closeSessionTimeoutSeconds
                                        : sgConfigOpts.timeoutSeconds;
}

// Empty for a direction that SG_IO has no counterpart for here; SetUp then refuses the command
// with EINVAL.
std::optional<int> DirectionOf(SCSIDirection direction) {
    switch (direction) {
        case SCSI_DIRECTION_IN:
            return SG_DXFER_FROM_DEV;
        case SCSI_DIRECTION_OUT:
            return SG_DXFER_TO_DEV;
        case SCSI_DIRECTION_NONE:
            return SG_DXFER_NONE;
        default:
            return {};
    }
}

// Makes the next part the current one. False when the command can't be split.
bool PreparePart(SGRequest* request) {
    // The last part takes what is left. 150 sectors with a limit of 64 make parts of 64, 64 and 22
    // sectors.
    request->partSize = static_cast<uint32_t>(
        std::min<uint64_t>(request->size - request->numDone, request->drive.maxTransfer));
    if (request->IsSplit()) {
        // Only commands that name a block range can be cut up. An INQUIRY with a buffer above the
        // limit fails here, before anything is sent.
        const std::optional<SCSITransfer> transfer = SCSICdb_ParseTransfer(request->asked.data());
        if (!transfer) {
            return false;
        }
        // For the third part of a read of 150 sectors at block 256, numDone is 262,144 bytes or
        // 128 sectors, so it starts at block 384. A length of 0 means that no form fits, and the
        // last line turns that into a failure.
        request->header.cmd_len =
            BuildPart(request->asked[0], transfer->firstBlock + request->numDone / kCDROMSectorSize,
                      request->partSize / kCDROMSectorSize, &request->cdb);
    }
    request->header.dxfer_len = request->partSize;
    request->header.dxferp = request->data == nullptr ? nullptr : request->data + request->numDone;
    return request->header.cmd_len != 0;
}

// Checks the command, settles which buffer the kernel uses and prepares the first part. A failure
// here means that nothing was sent, so the request can just be dropped.
AIOMgrError SetUp(SGRequest* request, const SGCommand& command) {
    const std::optional<int> direction = DirectionOf(command.direction);
    // The emptiness test comes first because the first byte is read below. The padded copy lets a
    // truncated command parse as a transfer: a READ(10) of 3 bytes gets that far and is then
    // refused for being shorter than its group's 10.
    if (command.cdb.empty() || command.cdb.size() > kSCSIMaxCdbLength || !direction ||
        (SCSICdb_ParseTransfer(request->asked.data()) &&
         command.cdb.size() < SCSICdb_GetGroupLength(command.cdb[0]))) {
        return AIOMgr_ErrorFromErrno(EINVAL);
    }
    for (const iovec& entry : command.entries) {
        request->size += entry.iov_len;
    }
    // A single buffer is handed to the kernel as it is. Several are joined in one bounce buffer,
    // because the header describes one contiguous range and a part may span the border between two
    // entries.
    if (command.entries.size() == 1) {
        request->data = static_cast<uint8_t*>(command.entries[0].iov_base);
    } else if (command.entries.size() > 1) {
        void* buffer;
        // Page alignment suits the direct I/O asked for below. At least one byte is requested,
        // since posix_memalign may return null for a size of 0.
        if (posix_memalign(&buffer, kPageSize, std::max<uint64_t>(request->size, 1)) != 0) {
            return AIOMgr_ErrorFromErrno(ENOMEM);
        }
        request->bounceBuffer.reset(static_cast<uint8_t*>(buffer));
        request->data = request->bounceBuffer.get();
        // Data to the drive must be in the buffer before the first part goes out; data from it is
        // copied back by FinishPart, after the last.
        if (command.direction == SCSI_DIRECTION_OUT) {
            IOV_GatherToBuffer(command.entries, buffer, request->size);
        } else {
            // Zeroed, so that bytes which the drive leaves out without reporting a residual reach
            // the caller as 0.
            memset(buffer, 0, request->size);
            // A copy of the list, so that the caller's array needs to last only for the call; the
            // buffers it names must last until completion.
            request->scattered.assign(command.entries.begin(), command.entries.end());
        }
    }
    // The header points into the request itself, at `cdb` and `ownSense`, so the request must keep
    // its address from here on. `cmd_len` is the caller's length, which PreparePart replaces for a
    // split command.
    request->header = {.interface_id = 'S',
                       .dxfer_direction = *direction,
                       .cmd_len = static_cast<uint8_t>(command.cdb.size()),
                       .mx_sb_len = sizeof request->ownSense,
                       .cmdp = request->cdb.data(),
                       .sbp = request->ownSense,
                       .timeout = static_cast<uint32_t>(TimeoutOf(command.cdb[0])) * 1000,
                       .flags = SG_FLAG_DIRECT_IO};
    return PreparePart(request) ? AIOMGR_SUCCESS : AIOMgr_ErrorFromErrno(EINVAL);
}

// The host's own failures look to the caller like the drive's.
void MakeUpSense(const SGRequest& request) {
    constexpr uint16_t kBadTarget = 4;
    std::span<uint8_t> sense = request.sense;
    // The caller didn't ask for sense data, so there is nowhere to put it.
    if (sense.empty()) {
        return;
    }
    // A host_status of 4 is reported as a hardware error, any other as a drive that isn't ready. A
    // sense buffer shorter than the made-up data gets just its start.
    const auto made = SCSICdb_EncodeSense(
        {request.header.host_status == kBadTarget ? SCSI_KEY_HARDWARE_ERROR : SCSI_KEY_NOT_READY, 0,
         0});
    std::copy_n(made.begin(), std::min(sense.size(), made.size()), sense.begin());
}

// Sense data with the key NO SENSE doesn't count as a failure, so the command goes on as if none
// had come. Only the bytes that the kernel wrote are decoded.
bool HasSenseKey(const SGRequest& request) {
    return request.header.sb_len_wr != 0 &&
           SCSICdb_DecodeSense(std::span(request.ownSense).first(request.header.sb_len_wr)).key !=
               SCSI_KEY_NO_SENSE;
}

// Some drives that are connected by USB answer with the start of their bridge's protocol.
void MendDVDStructure(SGRequest* request) {
    constexpr char kBridge[] = {'U', 'S', 'B', 'C'};
    constexpr uint8_t kStructure[] = {0x08, 0x02, 0x00, 0x00, 0xE1, 0x0F, 0x32, 0x10};
    // The length test guards the accesses after it: with 8 bytes moved there was a buffer, so
    // `data` isn't null and is long enough.
    if (request->asked[0] == SCSI_READ_DVD_STRUCTURE &&
        request->result.bytes == sizeof kStructure &&
        memcmp(request->data, kBridge, sizeof kBridge) == 0) {
        memcpy(request->data, kStructure, sizeof kStructure);
    }
}

// Takes the outcome of a part. True when another one has been prepared; else the result is there.
bool FinishPart(SGRequest* request, AIOMgrError error) {
    // Looks at the ioctl first, then at the host's status and then at the sense data, since the
    // later fields mean little when an earlier step failed. A return from these checks leaves
    // `bytes` at 0, even if earlier parts of a split command have moved data.
    const sg_io_hdr_t& header = request->header;
    SGResult& result = request->result;
    if (!AIOMgr_IsSuccess(error)) {
        // Replaces the whole result, so a status taken from an earlier part doesn't survive next
        // to the error.
        result = {error};
        return false;
    }
    result.status = header.status;
    if (header.host_status != 0) {
        MakeUpSense(*request);
        return false;
    }
    if (HasSenseKey(*request)) {
        // Cut to the caller's buffer: 18 bytes of sense data in a buffer of 8 leave the first 8.
        std::copy_n(request->ownSense, std::min<size_t>(request->sense.size(), header.sb_len_wr),
                    request->sense.begin());
        return false;
    }
    if (request->IsSplit() && result.status != SCSI_STATUS_GOOD) {
        return false;  // busy, for example: the other parts would hide it
    }
    // The residual is signed in the header; a negative one is taken as 0, so it can't raise the
    // number of bytes moved.
    const auto residual = static_cast<uint32_t>(std::max(header.resid, 0));
    if (request->IsSplit()) {
        // Has to come before PreparePart, which derives the next part's block, length and buffer
        // position from numDone.
        request->numDone += request->partSize;
        const bool isLast = request->numDone == request->size;
        // A part that moved less than asked would leave a gap before the next one, so the whole
        // command fails with EINVAL and not with a short count.
        if (residual != 0 || (!isLast && !PreparePart(request))) {
            result = {AIOMgr_ErrorFromErrno(EINVAL)};
            return false;
        }
        if (!isLast) {
            return true;
        }
        result.bytes = request->size;
    } else {
        // Also reached with a status other than GOOD when no sense data came, so callers have to
        // check the status and not just the bytes. The residual is capped at the size to keep the
        // subtraction from wrapping.
        result.bytes = request->size - std::min<uint64_t>(residual, request->size);
    }
    if (request->direction == SCSI_DIRECTION_IN) {
        // Must precede the scattering, so that with several buffers the mended bytes are the ones
        // copied out. With one buffer `scattered` is empty and the data is already in place.
        MendDVDStructure(request);
        IOV_ScatterFromBuffer(request->data, result.bytes, request->scattered);
    }
    return false;
}

// Allocated on the heap so that ownership can move between functions while the object, which the
// kernel's header points into, stays put. The command isn't validated yet; SetUp does that.
std::unique_ptr<SGRequest> NewRequest(SGHandle* handle, const SGCommand& command, SGDoneFn done,
                                      void* clientData) {
    Cdb cdb = {};
    // Clipped to 16 bytes so that an overlong command can't overrun the array; SetUp refuses it
    // afterwards by its real length.
    std::copy_n(command.cdb.begin(), std::min(command.cdb.size(), cdb.size()), cdb.begin());
    return std::unique_ptr<SGRequest>(new SGRequest{.drive = *handle,
                                                    .done = done,
                                                    .clientData = clientData,
                                                    .direction = command.direction,
                                                    .sense = command.sense,
                                                    .asked = cdb,
                                                    .cdb = cdb});
}

void Issue(std::unique_ptr<SGRequest> request);

void PartDone(void* data, uint32_t, uint64_t, AIOMgrError error) {
    // Takes back the ownership that Issue gave up. Unless another part is issued, the request is
    // freed on return, after `done` has run.
    std::unique_ptr<SGRequest> request(static_cast<SGRequest*>(data));
    if (FinishPart(request.get(), error)) {
        Issue(std::move(request));
    } else {
        request->done(request->clientData, request->result);
    }
}

void Issue(std::unique_ptr<SGRequest> request) {
    // Released before the call, because the completion may run, and free the request, before
    // AIOMgr_Ioctl returns. After the call `issued` may be used only if the result isn't
    // AIOMGR_PENDING.
    SGRequest* const issued = request.release();
    const AIOMgrError error =
        AIOMgr_Ioctl(issued->drive.device.get(), SG_IO, &issued->header, 0, PartDone, issued);
    // Any other result, success included, is an outcome known at once, for which PartDone has yet
    // to be called. It then goes the same way as a later completion, so `done` runs once in both
    // cases.
    if (error != AIOMGR_PENDING) {
        PartDone(issued, 0, 0, error);
    }
}

// ---- Single commands ---------------------------------------------------------------------------

AIOMgrError SendSimple(SGHandle* handle, std::span<const uint8_t> cdb, std::span<uint8_t> buffer,
                       const std::string& name, const std::string& where) {
    const iovec entry = {buffer.data(), buffer.size()};
    // An empty buffer means a command without data: no entries and no direction. No sense data is
    // requested, so a failure shows up here only through the error or the status.
    const SGResult result =
        SG_SendCmd(handle, {.cdb = cdb,
                            .entries = {&entry, buffer.empty() ? size_t{0} : size_t{1}},
                            .direction = buffer.empty() ? SCSI_DIRECTION_NONE : SCSI_DIRECTION_IN,
                            .sense = {}});
    if (result.error != AIOMGR_SUCCESS) {
        Log("SG:  Failed to issue %s command: %s (%lx).\n", name.c_str(), TextOf(result.error),
            uint64_t{result.error});
        return result.error;
    }
    if (result.status != SCSI_STATUS_GOOD) {
        Log("SG:  bad task status%s : %#x\n", where.c_str(), result.status);
        return AIOMGR_CORRUPT;
    }
    return AIOMGR_SUCCESS;
}

}  // namespace

void SG_SetConfigOpts(const SGConfigOpts& options) { sgConfigOpts = options; }

std::string SG_ResolveDeviceName(const std::string& name) {
    return StrUtil_EqualsNoCase(name, "auto detect") ? "/dev/cdrom" : name;
}

AIOMgrError SG_Open(const std::string& path, SGHandle** handle) {
    *handle = nullptr;
    // Owned from the start, so each failure in Open cleans up through SG_Close; only a success
    // releases the drive to the caller.
    std::unique_ptr<SGHandle> drive(new SGHandle{.path = path, .device = {}});
    const AIOMgrError error = Open(drive.get());
    if (error == AIOMGR_SUCCESS) {
        *handle = drive.release();
    } else {
        Log("SG:  Failed to open handle to %s: %s (%lx)\n", path.c_str(), TextOf(error),
            uint64_t{error});
    }
    return error;
}

void SG_Close(SGHandle* handle) {
    // `device` may be null for a drive that never got open. The options are restored while the
    // descriptor is still there, and a failure to do so is logged but doesn't stop the closing.
    if (handle->device != nullptr && handle->savedOptions != 0) {
        const AIOMgrError error = ChangeOptions(handle, CDROM_SET_OPTIONS, handle->savedOptions);
        if (!AIOMgr_IsSuccess(error)) {
            Log("SGLIN:  Unable to restore CD-ROM options flags %#x: %s (%lx).\n",
                handle->savedOptions, TextOf(error), uint64_t{error});
        }
    }
    delete handle;
}

SGResult SG_SendCmd(SGHandle* handle, const SGCommand& command) {
    // No callback is needed: the loop below does what Issue and PartDone do for asynchronous
    // commands, with the same FinishPart deciding whether to go on.
    const std::unique_ptr<SGRequest> request = NewRequest(handle, command, nullptr, nullptr);
    AIOMgrError error = SetUp(request.get(), command);
    if (error != AIOMGR_SUCCESS) {
        return {error};
    }
    do {
        error = AIOMgr_IoctlSync(handle->device.get(), SG_IO, &request->header);
    } while (FinishPart(request.get(), error));
    return request->result;
}

void SG_SendCmdAsync(SGHandle* handle, const SGCommand& command, SGDoneFn done, void* clientData) {
    std::unique_ptr<SGRequest> request = NewRequest(handle, command, done, clientData);
    if (const AIOMgrError error = SetUp(request.get(), command); error != AIOMGR_SUCCESS) {
        // Called before this function returns, with zero bytes and status; the request is freed
        // here, as it was not issued.
        done(clientData, {error});
    } else {
        Issue(std::move(request));
    }
}

bool SG_Wait(SGHandle* handle) { return AIOMgr_Wait(handle->device.get()); }

AIOMgrError SG_Inquiry(SGHandle* handle, std::span<uint8_t> buffer) {
    // The length field used is one byte, so at most 255 bytes are asked for. The buffer is cut to
    // the same length, which keeps the CDB and the transfer in agreement: 300 bytes become 255.
    const auto length = static_cast<uint8_t>(std::min<size_t>(buffer.size(), UINT8_MAX));
    const uint8_t cdb[6] = {SCSI_INQUIRY, 0, 0, 0, length, 0};
    return SendSimple(handle, cdb, buffer.first(length), "an INQUIRY", "");
}

AIOMgrError SG_ModeSense(SGHandle* handle, uint8_t page, std::span<uint8_t> buffer) {
    constexpr uint8_t kPageMask = 0x3F;
    // Masking off the top two bits, the page control, asks for the current values.
    uint8_t cdb[10] = {SCSI_MODE_SENSE_10, 0, static_cast<uint8_t>(page & kPageMask)};
    // The length field has 16 bits, so the buffer has to stay below 65,536 bytes for the two to
    // agree.
    StoreBigEndian(&cdb[7], static_cast<uint16_t>(buffer.size()));
    return SendSimple(handle, cdb, buffer, Str_AsprintfOrPanic("a MODE SENSE (%#x)", page),
                      Str_AsprintfOrPanic(" (%#x)", page));
}

AIOMgrError SG_StartUnit(SGHandle* handle, SGTray tray) {
    constexpr uint8_t kLoadOrEject = 0x02, kStart = 0x01;
    // Load sends 0x03 and Eject 0x02: the same tray bit, with the start bit telling the directions
    // apart.
    const uint8_t action = tray == SGTray::Load ? kLoadOrEject | kStart : kLoadOrEject;
    const uint8_t cdb[6] = {SCSI_START_STOP_UNIT, 0, 0, 0, action, 0};
    return SendSimple(handle, cdb, {}, "a START_UNIT", "");
}

AIOMgrError SG_GetLockState(SGHandle* handle, bool* locked) {
    constexpr uint8_t kCapabilitiesPage = 0x2A, kPageMask = 0x3F, kLocked = 0x02;
    // The page follows the 8-byte header of a MODE SENSE(10) answer, and the lock state is in its
    // byte 6, so in byte 14 of the data.
    constexpr size_t kPageAt = 8, kStateAt = kPageAt + 6;
    uint8_t data[40] = {};
    const AIOMgrError error = SG_ModeSense(handle, kCapabilitiesPage, data);
    if (error != AIOMGR_SUCCESS) {
        return error;
    }
    // Catches a drive that answers with another page or puts something before it. The buffer
    // starts zeroed, so an answer that is too short fails here as well. `locked` is left untouched
    // on failure.
    if ((data[kPageAt] & kPageMask) != kCapabilitiesPage) {
        Log("SG:  SG_ModeSense returned corrupt capabilities page\n");
        return AIOMGR_CORRUPT;
    }
    *locked = (data[kStateAt] & kLocked) != 0;
    return AIOMGR_SUCCESS;
}

AIOMgrError SG_LockDoor(SGHandle* handle, bool lock) {
    const AIOMgrError error = ChangeOptions(handle, CDROM_LOCKDOOR, lock);
    if (!AIOMgr_IsSuccess(error)) {
        Log("SGLIN:  CDROM_LOCKDOOR failed: %s (%lx).\n", TextOf(error), uint64_t{error});
        return error;
    }
    // Not the ioctl's own result, which may carry a sub-error, so callers can compare with
    // AIOMGR_SUCCESS.
    return AIOMGR_SUCCESS;
}
