// Image files as floppy disks: their geometry, their sectors, and connecting them.
#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "lib/file/file.h"
#include "lib/floppylib/floppyLib.h"
#include "lib/log/guestLog.h"
#include "lib/misc/posix.h"
#include "lib/user/msg.h"

namespace {

// ---- The file ----------------------------------------------------------------------------------

// Clears the data, and returns the part of it that the file has.
std::span<uint8_t> PrepareRead(const FloppyLibDrive& drive, uint64_t offset,
                               std::span<uint8_t> data) {
    // The whole buffer is zeroed first, so whatever part the file can't fill already reads as
    // zeros when the transfer has ended.
    std::ranges::fill(data, 0);
    // The inner minimum keeps the subtraction from wrapping when the offset is behind the end of
    // the file. With 1000 bytes in the file, 1024 bytes at offset 512 give a span of 488, and at
    // offset 2048 an empty one, for which the callers start no transfer.
    return data.first(std::min<uint64_t>(
        data.size(), drive.fileBytes - std::min<uint64_t>(offset, drive.fileBytes)));
}

// The data has to stay in place until the task ends, since the transfer works on the caller's
// memory across the suspension.
AIOTask<AIOMgrError> WriteFile(FloppyLibDrive* drive, uint64_t offset, std::span<uint8_t> data) {
    if (data.empty()) {
        co_return AIOMGR_SUCCESS;
    }
    const AIOMgrError error =
        co_await AIO_Transfer(drive->file.get(), AIODirection::Write, data, offset);
    // PrepareRead trusts fileBytes, so it must follow a write behind the old end, or the new data
    // would read back as zeros. After a failed write it keeps its old value.
    if (const uint64_t end = offset + data.size();
        error == AIOMGR_SUCCESS && end > drive->fileBytes) {
        GUEST_LOG("FLOPPYLIB-LIB  : Growing floppy '%s' by %u bytes to %u bytes.\n",
                  drive->path.c_str(), static_cast<unsigned>(end - drive->fileBytes),
                  static_cast<unsigned>(end));
        drive->fileBytes = end;
    }
    co_return error;
}

// ---- Geometry ----------------------------------------------------------------------------------

// Little-endian fields of a FAT boot sector.
enum BootSectorField : size_t {
    BOOT_SECTOR_BYTES = 11,   // 2 bytes
    BOOT_TOTAL = 19,          // 2 bytes: sectors of the disk, or 0
    BOOT_TRACK_SECTORS = 24,  // 2 bytes
    BOOT_HEADS = 26,          // 2 bytes
    BOOT_LARGE_TOTAL = 32,    // 4 bytes
    BOOT_SIGNATURE = 510,     // 2 bytes
};
constexpr uint32_t kBootSignature = 0xAA55;

// Runs while connecting, so it can use the blocking read. A file shorter than a sector leaves
// zeros at the end of the buffer, where the signature should be, and is turned down by the same
// check as a disk without a boot sector.
std::optional<FloppyGeometry> GeometryOfBootSector(FloppyLibDrive* drive, uint32_t fileSectors) {
    uint8_t sector[kFloppySectorBytes];
    if (FloppyLib_ReadWrite(drive, false, 0, PrepareRead(*drive, 0, sector)) != AIOMGR_SUCCESS) {
        return {};
    }
    const auto word = [&](size_t at) -> uint32_t { return sector[at] | sector[at + 1] << 8; };
    // The 16-bit count wins unless it is 0; then the total is put together from the two halves of
    // the 32-bit field, the low half first.
    const uint32_t total = word(BOOT_TOTAL) != 0
                               ? word(BOOT_TOTAL)
                               : word(BOOT_LARGE_TOTAL) | word(BOOT_LARGE_TOTAL + 2) << 16;
    // A total above the file's size is accepted, because the missing sectors read as zeros. A
    // total below it is not, because the end of the file would be out of reach.
    if (word(BOOT_SIGNATURE) != kBootSignature || word(BOOT_SECTOR_BYTES) != kFloppySectorBytes ||
        total < fileSectors) {
        Log("FLOPPYLIB-IMAGE: Invalid boot sector: signature %02x, sector size %u, sectors %u\n",
            word(BOOT_SIGNATURE), word(BOOT_SECTOR_BYTES), total);
        Log("FLOPPYLIB-IMAGE: Expected: signature %02x, sector size %u, sectors %u\n",
            kBootSignature, kFloppySectorBytes, fileSectors);
        return {};
    }
    // Both values must be known to be at least 1 before the division below.
    const uint32_t heads = word(BOOT_HEADS);
    const uint32_t sectors = word(BOOT_TRACK_SECTORS);
    if (heads < 1 || heads > kFloppyMaxHeads) {
        Log("FLOPPYLIB-IMAGE: Invalid number of heads (%u) specified in boot sector\n", heads);
        return {};
    }
    if (sectors < 1 || sectors > kFloppyMaxSectors) {
        Log("FLOPPYLIB-IMAGE: Invalid number of sectors per track (%u) (%u-%u allowed)\n", sectors,
            1u, kFloppyMaxSectors);
        return {};
    }
    // The division rounds down, which the comparison of the product with the total uses to find a
    // leftover: 2881 sectors with 2 heads and 18 sectors give 80 cylinders, but 80 * 2 * 18 is
    // 2880. A total smaller than one cylinder gives 0 cylinders and fails there too.
    const uint32_t cylinders = total / heads / sectors;
    if (cylinders > kFloppyMaxCylinders) {
        Log("FLOPPYLIB-IMAGE: Invalid number of cylinders (%u while only %u allowed)\n", cylinders,
            kFloppyMaxCylinders);
        return {};
    }
    if (cylinders * heads * sectors != total) {
        Log("FLOPPYLIB-IMAGE: Floppy image has partial track (expected sectors %u, real sectors "
            "%u)\n",
            cylinders * heads * sectors, total);
        return {};
    }
    return FloppyGeometry{cylinders, heads, sectors};
}

// Goes by the sector count alone, which must match exactly. An image that was cut short or has a
// trailer finds nothing here unless its size happens to be that of another format.
std::optional<FloppyGeometry> GeometryOfSize(uint32_t fileSectors) {
    constexpr uint32_t kUsualTracks = 80 * 2, kFewestSectors = 9, kMostSectors = 36;
    constexpr FloppyGeometry kOthers[] = {{40, 2, 9},  {41, 2, 10}, {42, 2, 10},
                                          {82, 2, 10}, {83, 2, 10}, {82, 2, 18},
                                          {83, 2, 18}, {82, 2, 21}, {83, 2, 21}};
    // Sizes that divide evenly over 160 tracks need no table: 1440 sectors give 9 per track, 2880
    // give 18 and 5760 give 36. The cylinders and heads are then the defaults of FloppyGeometry,
    // 80 and 2.
    if (const uint32_t sectors = fileSectors / kUsualTracks;
        fileSectors % kUsualTracks == 0 && sectors >= kFewestSectors && sectors <= kMostSectors) {
        return FloppyGeometry{.sectors = sectors};
    }
    // No two rows have the same product, so their order doesn't matter. A new row must keep that
    // up, or the later one of the pair would never be found.
    for (const FloppyGeometry& geometry : kOthers) {
        if (geometry.cylinders * geometry.heads * geometry.sectors == fileSectors) {
            return geometry;
        }
    }
    return {};
}

// The boot sector goes before the size, since it can describe a disk that is larger than its file.
// Some geometry comes back in any case, so an image with unknown contents still connects.
FloppyGeometry FindGeometry(FloppyLibDrive* drive, const FloppyImageOptions& options) {
    // Rounds up, so that a partial last sector counts: 1000 bytes are 2 sectors. The cast loses
    // nothing, because ReadSize has turned down files above UINT32_MAX bytes.
    const auto fileSectors =
        static_cast<uint32_t>((drive->fileBytes + kFloppySectorBytes - 1) / kFloppySectorBytes);
    if (options.force1440K) {
        Log("FLOPPYLIB-IMAGE: Enforcing 1.44MB floppy geometry from config option.\n");
    } else if (const auto stated = GeometryOfBootSector(drive, fileSectors)) {
        Log("FLOPPYLIB-IMAGE: Floppy geometry %u/%u/%u detected from boot sector.\n",
            stated->cylinders, stated->heads, stated->sectors);
        return *stated;
    } else if (const auto known = GeometryOfSize(fileSectors)) {
        Log("FLOPPYLIB-IMAGE: Floppy geometry %u/%u/%u detected from image size.\n",
            known->cylinders, known->heads, known->sectors);
        return *known;
    } else {
        Log("FLOPPYLIB-IMAGE: Could not detect floppy geometry from image file.\n");
    }
    // Reached by the forced geometry as well as by failed detection; the defaults of
    // FloppyGeometry are the 1.44 MB disk, 80/2/18.
    const FloppyGeometry usual;
    Log("FLOPPYLIB-IMAGE: Default %u/%u/%u geometry used.\n", usual.cylinders, usual.heads,
        usual.sectors);
    return usual;
}

// ---- Sectors -----------------------------------------------------------------------------------

// Guests learn the density of a disk by trying the rates.
bool RateMatches(const FloppyGeometry& geometry, FloppyRate rate) {
    // Limits in sectors per track. A track of 9 sectors answers at 250K or 300K, one of 18 at 500K
    // and one of 36 at 1M. Above 48 every rate is accepted.
    constexpr uint32_t kHighDensity = 15, kExtraDensity = 30, kDensestRealDisk = 48;
    if (rate == FLOPPY_RATE_ANY || geometry.sectors > kDensestRealDisk) {
        return true;
    }
    if (geometry.sectors < kHighDensity) {
        return rate == FLOPPY_RATE_250K || rate == FLOPPY_RATE_300K;
    }
    return rate == (geometry.sectors < kExtraDensity ? FLOPPY_RATE_500K : FLOPPY_RATE_1M);
}

// The sector's offset in the file. Empty, with the results set, when the controller can't find it.
std::optional<uint64_t> FindSector(const FloppyLibDrive& drive, uint32_t cylinder, uint32_t head,
                                   uint32_t sector, FloppyRequest* request) {
    // A wrong rate and a position outside the geometry end alike, with no offset and a missing
    // address mark. The callers need only return Refused, as the results are already set.
    std::optional<uint64_t> offset;
    if (RateMatches(drive.geometry, request->rate)) {
        offset = FloppyLib_FindSector(drive, cylinder, head, sector);
    }
    if (!offset) {
        FloppyLib_SetResults(request, FloppyResult::MissingAddressMark);
    }
    return offset;
}

// Sets the results itself when it says no. Callers ask after FindSector has succeeded, so a sector
// that can't be found is reported as missing even on a read-only disk.
bool MayWrite(const FloppyLibDrive& drive, FloppyRequest* request) {
    if (drive.readOnly) {
        FloppyLib_SetResults(request, FloppyResult::NotWritable);
    }
    return !drive.readOnly;
}

// Turns the end of a transfer into results and an outcome. A failure of the host looks like a
// missing address mark to the guest, while Lost tells the caller that the image itself is the
// problem.
FloppyOutcome Finish(FloppyRequest* request, const char* step, AIOMgrError error) {
    if (error != AIOMGR_SUCCESS) {
        GUEST_WARNING("FLOPPYLIB-LIB  : %s: syserror %s.\n", step, AIOMgr_Err2String(error));
        FloppyLib_SetResults(request, FloppyResult::MissingAddressMark);
        return FloppyOutcome::Lost;
    }
    FloppyLib_SetResults(request, FloppyResult::Success);
    return FloppyOutcome::Done;
}

// Starts at the drive's position and not at the sector in the parameters; those serve for the
// results. The request's length must not exceed its buffer.
AIOTask<FloppyOutcome> ReadSectors(FloppyLibDrive* drive, FloppyRequest* request) {
    const auto offset = FindSector(*drive, drive->cylinder, drive->head, drive->sector, request);
    if (!offset) {
        co_return FloppyOutcome::Refused;
    }
    const std::span<uint8_t> data =
        PrepareRead(*drive, *offset, std::span(request->buffer).first(request->length));
    AIOMgrError error = AIOMGR_SUCCESS;
    // A read that lies wholly behind the end of the file succeeds without any I/O, with the zeros
    // from PrepareRead as its data.
    if (!data.empty()) {
        error = co_await AIO_Transfer(drive->file.get(), AIODirection::Read, data, *offset);
    }
    co_return Finish(request, "read", error);
}

// Checks everything before the first byte moves, so a refused write leaves the file as it was.
AIOTask<FloppyOutcome> WriteSectors(FloppyLibDrive* drive, FloppyRequest* request) {
    const auto offset = FindSector(*drive, drive->cylinder, drive->head, drive->sector, request);
    if (!offset || !MayWrite(*drive, request)) {
        co_return FloppyOutcome::Refused;
    }
    // An image that outgrows its disk would have another geometry the next time.
    const FloppyGeometry& geometry = drive->geometry;
    // The end of the request counts, not just its start. A disk of 80/2/18 has 1474560 bytes: its
    // last sector, at 1474048, can take 512 bytes, but a write of 1024 there is refused as a
    // whole.
    if (*offset + request->length >
        uint64_t{geometry.cylinders} * geometry.heads * geometry.sectors * kFloppySectorBytes) {
        FloppyLib_SetResults(request, FloppyResult::MissingAddressMark);
        co_return FloppyOutcome::Refused;
    }
    const AIOMgrError error =
        co_await WriteFile(drive, *offset, std::span(request->buffer).first(request->length));
    co_return Finish(request, "write", error);
}

// Fills one whole track with the filler byte. The track comes from the first header in the buffer,
// and the headers after it are not looked at, so numbering or interleave that the guest asks for
// has no effect on the image.
AIOTask<FloppyOutcome> FormatTrack(FloppyLibDrive* drive, FloppyRequest* request) {
    constexpr size_t kFillerParameter = 5;
    constexpr uint32_t kHeaderBytes = 4;   // cylinder, head, sector, size code
    if (request->length < kHeaderBytes) {  // the buffer would name the track of an older request
        FloppyLib_SetResults(request, FloppyResult::MissingAddressMark);
        co_return FloppyOutcome::Refused;
    }
    // Sector 1 gives the offset at which the track starts.
    const auto offset = FindSector(*drive, request->buffer[0], request->buffer[1], 1, request);
    if (!offset || !MayWrite(*drive, request)) {
        co_return FloppyOutcome::Refused;
    }
    // The length comes from the geometry, for example 18 * 512 = 9216 bytes, and not from the
    // request. The vector lives in the coroutine, so it outlasts the write that is awaited below.
    std::vector<uint8_t> track(drive->geometry.sectors * kFloppySectorBytes,
                               request->parameters[kFillerParameter]);
    const AIOMgrError error = co_await WriteFile(drive, *offset, track);
    const FloppyOutcome outcome = Finish(request, "write", error);
    // Finish has worked out a cylinder, head and sector from parameters that mean something else
    // in this command. They are replaced by ST0 alone, with zeros in the other bytes.
    if (outcome == FloppyOutcome::Done) {
        request->results = {request->Selection()};
    }
    co_return outcome;
}

void ReadSectorId(const FloppyLibDrive& drive, FloppyRequest* request) {
    constexpr uint8_t kPassingSector = 6;  // any would do
    if (!RateMatches(drive.geometry, request->rate)) {
        FloppyLib_SetResults(request, FloppyResult::MissingAddressMark);
        return;
    }
    // Without realReadId the head bit is set whatever the guest selected: a selection of 0 gives
    // ST0 0x04 and head 1. With it, the same selection gives 0x00 and head 0.
    const uint8_t st0 = request->Selection() | (drive.realReadId ? 0 : FLOPPY_SELECT_HEAD);
    // Taken from ST0, so that the two never contradict each other in the results.
    const uint8_t head = (st0 & FLOPPY_SELECT_HEAD) != 0;
    request->results = {
        st0, 0, 0, static_cast<uint8_t>(drive.cylinder), head, kPassingSector, kFloppySizeCode};
}

// Wraps an outcome that is already known in a task, for the cases of RunOnImage that have nothing
// to wait for.
AIOTask<FloppyOutcome> DoNothing(FloppyOutcome outcome) { co_return outcome; }

// Not a coroutine itself: it hands on the task of the function that does the work, so a case must
// return a task and can't use co_return.
AIOTask<FloppyOutcome> RunOnImage(FloppyLibDrive* drive, FloppyOperation operation,
                                  FloppyRequest* request) {
    switch (operation) {
        case FloppyOperation::Read:
        case FloppyOperation::ReadTrack:
            return ReadSectors(drive, request);
        case FloppyOperation::Write:
            return WriteSectors(drive, request);
        case FloppyOperation::Format:
            return FormatTrack(drive, request);
        // The results are complete before the task is returned. Refused stands for no data having
        // moved, not for an error.
        case FloppyOperation::ReadId:
            ReadSectorId(*drive, request);
            return DoNothing(FloppyOutcome::Refused);
        default:  // images know neither deleted sectors nor bad ones
            GUEST_WARNING("FLOPPYLIB-IMAGE: PassThrough function not implemented 0x%X\n",
                          request->parameters[FLOPPY_CODE]);
            return DoNothing(FloppyOutcome::Done);
    }
}

// Write protection is read from the drive on each call, so it includes the fallback to read-only
// in FloppyImage_Connect.
constexpr FloppyLibOps kImageOps = {
    .run = RunOnImage,
    .isWriteProtected = [](FloppyLibDrive* drive) { return drive->readOnly; },
    .checkMedia = [](FloppyLibDrive*) -> AIOTask<FloppyChange> { co_return FloppyChange::None; },
};

// ---- Connecting --------------------------------------------------------------------------------

AIOMgrError Open(FloppyLibDrive* drive, const FloppyImageOptions& options) {
    AIOHandle* file;
    // The access mode follows drive->readOnly, which the caller must set first and may change for
    // another try.
    const AIOMgrError error =
        AIOMgr_Open(&file, drive->path, drive->readOnly ? FIO_READ : FIO_READ | FIO_WRITE,
                    FIO_ACT_OPEN, options.aioManager.c_str());
    drive->file.reset(file);
    if (error != AIOMGR_SUCCESS) {
        Log("FLOPPYLIB-LIB  : Open r%s for %s failed: %s\n", drive->readOnly ? "" : "w",
            drive->path.c_str(), AIOMgr_Err2String(error));
    }
    return error;
}

// Sets fileBytes, on which the geometry and the limits of all later reads depend, so it has to
// succeed before either is used.
bool ReadSize(FloppyLibDrive* drive) {
    if (AIOMgr_GetSize(drive->file.get(), &drive->fileBytes) != AIOMGR_SUCCESS) {
        Log("FLOPPYLIB-IMAGE: Device %s was wrongly loaded as image file.\n", drive->path.c_str());
        return false;
    }
    // This limit also lets the size be cast to 32 bits for the log and for the count of sectors.
    if (drive->fileBytes > UINT32_MAX) {
        Log("FLOPPYLIB-IMAGE: Invalid floppy size, cannot deal with 64bit arithmetic.\n");
        return false;
    }
    // Worth a log line but no failure: an empty or uneven image connects, and what it lacks reads
    // as zeros.
    if (drive->fileBytes == 0 || drive->fileBytes % kFloppySectorBytes != 0) {
        Log("FLOPPYLIB-IMAGE: Image of size (%u) is not sector aligned. Read and writes will be "
            "zero-padded.\n",
            static_cast<unsigned>(drive->fileBytes));
    }
    return true;
}

}  // namespace

// The steps depend on each other: detecting the geometry reads the boot sector, which takes an
// open file and a known size. The operations are set last, because a drive that has them counts as
// connected.
FloppyConnectResult FloppyImage_Connect(FloppyLibDrive* drive, const std::string& path,
                                        const FloppyImageOptions& options) {
    if (!File_Exists(path)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.floppyImage.inaccessibleFile)Floppy \"%s\" is inaccessible.\n",
            path.c_str());
        return FloppyConnectResult::BadConfiguration;
    }
    if (!File_IsFile(path)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.floppyImage.notImage)File \"%s\" does not appear to be a floppy image.\n",
            path.c_str());
        return FloppyConnectResult::BadConfiguration;
    }
    drive->path = path;
    drive->readOnly = options.readOnly;
    AIOMgrError error = Open(drive, options);
    // A file that can't be opened for writing gets a second try as a read-only disk. Only the
    // error of the last try reaches the user.
    if (error != AIOMGR_SUCCESS && !drive->readOnly) {
        drive->readOnly = true;
        error = Open(drive, options);
    }
    if (error != AIOMGR_SUCCESS) {
        Msg_AppendFormatted("@&!*@*@(msg.floppyImage.cantOpen)Cannot open floppy image %s: %s\n",
                            path.c_str(), AIOMgr_Err2String(error));
        Log("FLOPPYLIB-IMAGE: Connect error: %s will be disconnected.\n", path.c_str());
        return FloppyConnectResult::CantOpen;
    }
    if (!ReadSize(drive)) {
        Log("FLOPPYLIB-IMAGE: Could not determine geometry of floppy.\n");
        Msg_AppendFormatted(
            "@&!*@*@(msg.floppyImage.badSize)Floppy \"%s\" has an unsupported size.\n",
            path.c_str());
        // Lets go of the file, so that the drive is left empty as the caller expects.
        drive->file.reset();
        return FloppyConnectResult::BadConfiguration;
    }
    drive->geometry = FindGeometry(drive, options);
    drive->ops = &kImageOps;
    return FloppyConnectResult::Connected;
}

bool FloppyImage_Create(const std::string& path, const std::string& aioManager) {
    // 2880 sectors of 512 bytes are 1474560 bytes. The blank image has no boot sector, so
    // connecting it finds 80/2/18 from its size.
    constexpr size_t kBytes = 2880 * kFloppySectorBytes;
    AIOHandle* created;
    AIOMgrError error =
        AIOMgr_Open(&created, path, FIO_READ | FIO_WRITE, FIO_ACT_CREATE_NEW, aioManager.c_str());
    if (error != AIOMGR_SUCCESS) {
        Msg_AppendFormatted("@&!*@*@(msg.floppyimage.badcreate)Cannot create image file %s: %s\n",
                            path.c_str(), AIOMgr_Err2String(error));
        return false;
    }
    // A temporary drive, just enough for FloppyLib_ReadWrite, which uses its file. It owns the
    // handle until the close below.
    FloppyLibDrive drive = {.file = std::unique_ptr<AIOHandle>(created), .path = path};
    std::vector<uint8_t> blank(kBytes);
    error = FloppyLib_ReadWrite(&drive, true, 0, blank);
    // Closed by hand to learn whether that failed, and released first so that the destructor
    // doesn't close it again. This happens after a failed write too, before the file is unlinked.
    const AIOMgrError closed = AIOMgr_Close(drive.file.release());
    // The error of the write, which came first, is kept over that of the close.
    if (error == AIOMGR_SUCCESS) {
        error = closed;
    }
    if (error != AIOMGR_SUCCESS) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.floppyimage.badwrite)An error occurred writing to floppy "
            "image file %s: %s.\n",
            path.c_str(), AIOMgr_Err2String(error));
        File_Unlink(path);
        return false;
    }
    // The image is complete by now, so a mode that can't be set is logged and still counts as
    // success.
    if (Posix_Chmod(path, 0644) != 0) {
        Log("FLOPPYLIB-IMAGE: Cannot set the mode of %s.\n", path.c_str());
    }
    return true;
}
