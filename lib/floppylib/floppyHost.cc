// Floppy drives of the host, through the requests of Linux's driver for them. Sectors are read and
// written like a file's; all other commands go to the host's controller as they are.
//
// The driver counts the disks that it has seen. When the count has moved, the device is opened
// anew, since only that makes the driver find out the new disk's format.
#include <linux/fd.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "lib/floppylib/floppyLib.h"
#include "lib/log/guestLog.h"
#include "lib/misc/memUtil.h"
#include "lib/misc/posix.h"
#include "lib/user/msg.h"

namespace {

// Connects a virtual floppy drive to a block device of the host and runs the guest's commands on
// it. FloppyHost_Connect checks the node, opens it and installs kHostOps, through which later work
// arrives. Sector reads and writes first look for a changed disk, then use the cylinder cache or
// the device; other commands are sent raw, with a detour for kernels that refuse them. Geometry,
// generation and cache live in the FloppyLibDrive and are shared by these paths. The media check
// may replace them, so it must run before an offset is worked out from the geometry.
constexpr AIOMgrError kInterrupted = AIOMgr_Error(AIOMGR_KIND_SYSTEM, EINTR);
// What newer kernels answer to all raw commands, unless they were built to carry them out.
constexpr AIOMgrError kNoRawCommands = AIOMgr_Error(AIOMGR_KIND_SYSTEM, EOPNOTSUPP);

// Waits for the answer in place, for the steps of connecting that aren't coroutines.
AIOMgrError Ask(FloppyLibDrive* drive, uint64_t request, void* argument = nullptr) {
    return AIOMgr_IoctlSync(drive->file.get(), request, argument);
}

// For coroutines, which co_await the result. The argument must live until then, so callers keep it
// in their own frame or pass on one that their caller keeps.
auto AskLater(FloppyLibDrive* drive, uint64_t request, void* argument = nullptr) {
    return AIO_Ioctl(drive->file.get(), request, argument);
}

// Leaves the start and the enabled flag as they are. With no data IsCached refuses every length
// above zero, so the next cached read fetches the cylinder again.
void DropCache(FloppyLibDrive* drive) { drive->cache.data.clear(); }

// Path and manager come from the drive, so FloppyHost_Connect must store both before its first
// open.
AIOMgrError Open(FloppyLibDrive* drive, uint32_t accessFlags) {
    AIOHandle* file;
    const AIOMgrError error =
        AIOMgr_Open(&file, drive->path, accessFlags, FIO_ACT_OPEN, drive->aioManager.c_str());
    drive->file.reset(file);
    if (error != AIOMGR_SUCCESS) {
        Log("FLOPPYLIB-LIB  : Open rw for %s failed: %s\n", drive->path.c_str(),
            AIOMgr_Err2String(error));
    }
    return error;
}

// What the host only kept in its cache would be lost with a disk that can't take it.
AIOMgrError OpenExclusively(FloppyLibDrive* drive) {
    // Linux's floppy driver opens an empty drive only without blocking, and a drive must be
    // connectable before a disk is in it.
    return Open(drive, FIO_READ | FIO_WRITE | FIO_SYNC | FIO_NONBLOCK | FIO_EXCL_READ |
                           FIO_EXCL_WRITE | AIO_ROOT_IOCTL);
}

// A signal can interrupt the driver's wait, so EINTR alone is tried again: 100 times at most, with
// 99 pauses of 100 us, about 10 ms in all. Any other result ends the loop at once, kNoRawCommands
// too. If the last try is interrupted as well, the caller gets kInterrupted.
AIOTask<AIOMgrError> RunRawCommand(FloppyLibDrive* drive, floppy_raw_cmd* command) {
    constexpr int kTries = 100;
    constexpr uint32_t kPauseUs = 100;
    AIOMgrError error = kInterrupted;
    for (int i = 0; i < kTries && error == kInterrupted; i++) {
        if (i != 0) {
            Util_SleepUsec(kPauseUs);
        }
        error = co_await AskLater(drive, FDRAWCMD, command);
    }
    co_return error;
}

// ---- The disk ----------------------------------------------------------------------------------

void TakeGeometry(FloppyLibDrive* drive, AIOMgrError error, const floppy_struct& found) {
    // A successful request may still bring numbers out of range, and FillCache multiplies them
    // into offsets and sizes. An answer of 18 sectors, 2 heads and 80 tracks passes and makes 80 *
    // 2 * 18 * 512 = 1474560 bytes.
    if (error == AIOMGR_SUCCESS && found.sect >= 1 && found.sect <= kFloppyMaxSectors &&
        found.head >= 1 && found.head <= kFloppyMaxHeads && found.track >= 1 &&
        found.track <= kFloppyMaxCylinders) {
        drive->geometry = {.cylinders = found.track, .heads = found.head, .sectors = found.sect};
        Log("FLOPPYLIB-LINUX: Detected Geometry: %d Sect/Track, %d Tracks, %d Heads\n", found.sect,
            found.track, found.head);
        return;
    }
    Warning("FLOPPYLIB-LINUX: Failed to detect Geometry: '%s' \n", AIOMgr_Err2String(error));
    // Without a usable answer the default geometry takes over, so that the former disk's doesn't
    // stay in force.
    drive->geometry = {};
}

// The handle held so far is exclusive and has to be closed before the device can be opened again.
// The same holds for the ordinary one, which is closed before the exclusive open. A false result
// reaches the guest's request as FloppyChange::Lost.
bool Reopen(FloppyLibDrive* drive) {
    // An ordinary open reads the disk's format.
    drive->file.reset();
    // The result doesn't matter: this open is there for what the driver does during it, and the
    // exclusive one below decides whether the device can still be used.
    static_cast<void>(Open(drive, FIO_READ));
    drive->file.reset();
    if (OpenExclusively(drive) == AIOMGR_SUCCESS) {
        return true;
    }
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.floppy.reopenFail)Cannot reopen the floppy device \"%s\". The "
                      "virtual floppy drive will be disconnected.\n",
                      drive->path.c_str());
    return false;
}

// Polling makes the driver look at the drive itself. When a signal interrupts that, the state
// which the driver already holds is taken instead, without a new look. Other errors go to the
// caller.
AIOTask<AIOMgrError> ReadState(FloppyLibDrive* drive, floppy_drive_struct* state) {
    AIOMgrError error = co_await AskLater(drive, FDPOLLDRVSTAT, state);
    if (error == kInterrupted) {
        error = co_await AskLater(drive, FDGETDRVSTAT, state);
    }
    co_return error;
}

// Compares the driver's count of disks with the one stored in the drive. Empty means that no disk
// could be read, None that the count is the same, Changed that the caller now has a new count and
// an empty cache, and Lost that the device couldn't be opened again. MoveSectors calls this before
// each transfer, so a guest's read can't be served from the cache of a former disk.
AIOTask<FloppyChange> FloppyHostMediaChangedCallback(FloppyLibDrive* drive) {
    constexpr char kName[] = "FloppyHostMediaChangedCallback";  // a coroutine hasn't __func__
    floppy_drive_struct state = {};
    AIOMgrError error = co_await ReadState(drive, &state);
    if (error != AIOMGR_SUCCESS) {
        GUEST_WARNING("FLOPPYLIB-LINUX: %s: Get & Poll Stats ioctls failed, error %d: %s\n", kName,
                      static_cast<int>(AIOMgr_SubError(error)), AIOMgr_Err2String(error));
        // The stored count stays, so a later check that succeeds still compares with the last disk
        // known.
        DropCache(drive);
        co_return FloppyChange::Empty;
    }
    int32_t generation = state.generation;
    // One of these flags means that the driver has yet to look at the disk. The flush drops the
    // blocks it kept, and the read of one byte then has to reach the disk itself.
    if ((state.flags & (FD_VERIFY | FD_DISK_NEWCHANGE | FD_DISK_CHANGED)) != 0) {
        uint8_t byte;
        error = co_await AskLater(drive, FDFLUSH);
        // A failed flush is no verdict on the disk; the read that follows gives it.
        if (error != AIOMGR_SUCCESS) {
            GUEST_LOG("FLOPPYLIB-LINUX: %s: FDFLUSH failed: %s\n", kName, AIOMgr_Err2String(error));
        }
        const std::span<uint8_t> first(&byte, 1);
        error = co_await AIO_Transfer(drive->file.get(), AIODirection::Read, first, 0);
        if (error != AIOMGR_SUCCESS) {
            DropCache(drive);
            co_return FloppyChange::Empty;
        }
        // The state was taken before the read, during which the driver counts the new disk. With 5
        // stored and 5 in the state this makes 6, which is reported as a change; when the driver
        // itself says 6 later, nothing has changed.
        generation++;
    }
    if (generation == drive->generation) {
        co_return FloppyChange::None;
    }
    // Connecting to an empty drive stores the count negated. From -5, a count of 5 is thus a
    // change to report, but no disk beyond those the driver had counted then, and the format isn't
    // asked for. A count of 6 goes the full way.
    const bool isNewDisk = generation != -drive->generation;
    DropCache(drive);
    // Stored before the format is known, so that the same disk isn't reported again if its format
    // can't be found out.
    drive->generation = generation;
    if (isNewDisk) {
        floppy_struct found = {};
        error = co_await AskLater(drive, FDGETPRM, &found);
        TakeGeometry(drive, error, found);
        if (!Reopen(drive)) {
            // The count is stored by now, so a further check wouldn't come back here for this
            // disk. The caller has to act on Lost the first time.
            co_return FloppyChange::Lost;
        }
    }
    co_return FloppyChange::Changed;
}

// ---- Sectors -----------------------------------------------------------------------------------

bool IsCached(const FloppyLibDrive& drive, uint64_t offset, uint64_t length) {
    // Compares with what is left after the offset instead of adding offset and length, so no sum
    // can overflow. With 18432 bytes cached from 18432 on, offset 36352 lies 17920 into them: 512
    // bytes fit, 513 don't.
    const auto& cache = drive.cache;
    return offset >= cache.start && offset - cache.start <= cache.data.size() &&
           length <= cache.data.size() - (offset - cache.start);
}

// Reads what fits, from the start of the cylinder on.
AIOTask<AIOMgrError> FillCache(FloppyLibDrive* drive) {
    const FloppyGeometry& geometry = drive->geometry;
    // Widened before multiplying, as the offsets are 64 bits wide. With 2 heads and 18 sectors a
    // cylinder has 18432 bytes, so cylinder 3 starts at 55296.
    const uint64_t cylinderBytes = uint64_t{geometry.heads} * geometry.sectors * kFloppySectorBytes;
    const uint64_t start = drive->cylinder * cylinderBytes;
    // Near the disk's end the buffer would reach past it and the whole read could fail. The
    // cylinder must lie within the geometry, or the end would come before the start and the size
    // below would wrap around; MoveSectors looks the sector up first.
    const uint64_t end = std::min(start + kFloppyBufferBytes, geometry.cylinders * cylinderBytes);
    drive->cache.start = start;
    drive->cache.data.resize(end - start);
    // The transfer writes straight into the cache's own memory, so the cache must not be cleared
    // or resized until it is complete.
    const std::span<uint8_t> data = drive->cache.data;
    const AIOMgrError error =
        co_await AIO_Transfer(drive->file.get(), AIODirection::Read, data, start);
    if (error != AIOMGR_SUCCESS) {
        GUEST_LOG("FLOPPYLIB-MAIN : %s read track %d: %s\n", "Failed",
                  static_cast<int>(drive->cylinder), AIOMgr_Err2String(error));
        // The buffer already has its full size, and IsCached would take its unread bytes for
        // sectors.
        DropCache(drive);
    }
    co_return error;
}

// The range is looked up again after filling, since the read may have failed or the buffer may end
// before the wanted sectors. Then just these sectors are read, past the cache. That way one bad
// sector fails the requests that touch it, not those for the rest of its cylinder.
AIOTask<AIOMgrError> ReadSectors(FloppyLibDrive* drive, uint64_t offset, std::span<uint8_t> data) {
    if (drive->cache.enabled) {
        if (!IsCached(*drive, offset, data.size())) {
            co_await FillCache(drive);
        }
        if (IsCached(*drive, offset, data.size())) {
            std::copy_n(
                drive->cache.data.begin() + static_cast<ptrdiff_t>(offset - drive->cache.start),
                data.size(), data.begin());
            co_return AIOMGR_SUCCESS;
        }
    }
    const AIOMgrError error =
        co_await AIO_Transfer(drive->file.get(), AIODirection::Read, data, offset);
    co_return error;
}

// The guest learns of any read error as a missing address mark, whatever the host's reason was.
// MoveSectors also ends empty requests here.
FloppyOutcome FinishRead(FloppyRequest* request, AIOMgrError error) {
    const bool done = error == AIOMGR_SUCCESS;
    FloppyLib_SetResults(request, done ? FloppyResult::Success : FloppyResult::MissingAddressMark);
    return done ? FloppyOutcome::Done : FloppyOutcome::Failed;
}

// Read-only disks show up in two ways: as EROFS from the host, or as AIOMGR_READ_ONLY, which
// MoveSectors passes when the drive's state has told it before writing. Both must become
// NotWritable, so that the guest sees a protected disk and not a bad one. Formatting through the
// driver ends here too.
FloppyOutcome FinishWrite(FloppyRequest* request, AIOMgrError error) {
    if (error == AIOMGR_SUCCESS) {
        FloppyLib_SetResults(request, FloppyResult::Success);
        return FloppyOutcome::Done;
    }
    if (error == AIOMgr_Error(AIOMGR_KIND_SYSTEM, EROFS) || error == AIOMGR_READ_ONLY) {
        GUEST_LOG("FLOPPYLIB-LINUX: Attempt to write to read-only disk.\n");
        FloppyLib_SetResults(request, FloppyResult::NotWritable);
    } else {
        GUEST_LOG("FLOPPYLIB-LINUX: Write failed: %s\n", AIOMgr_Err2String(error));
        FloppyLib_SetResults(request, FloppyResult::MissingAddressMark);
    }
    return FloppyOutcome::Failed;
}

// The order matters: the media check may bring a new geometry, and the offset has to follow from
// that one. Changed is no obstacle, the transfer simply goes to the new disk.
AIOTask<FloppyOutcome> MoveSectors(FloppyLibDrive* drive, bool write, FloppyRequest* request) {
    const FloppyChange change = co_await FloppyHostMediaChangedCallback(drive);
    const auto offset = FloppyLib_FindSector(*drive, drive->cylinder, drive->head, drive->sector);
    if (change == FloppyChange::Empty || change == FloppyChange::Lost ||
        !offset) {  // a new disk may be smaller
        FloppyLib_SetResults(request, FloppyResult::MissingAddressMark);
        // Lost is kept apart from Refused, since there the device is gone and not merely the disk
        // or the sector.
        co_return change == FloppyChange::Lost ? FloppyOutcome::Lost : FloppyOutcome::Refused;
    }
    // The length must not exceed the request's buffer, which first() requires.
    const std::span<uint8_t> data = std::span(request->buffer).first(request->length);
    // Nothing to move counts as success, for writes too, even on a protected disk.
    if (data.empty()) {
        co_return FinishRead(request, AIOMGR_SUCCESS);
    }
    if (!write) {
        const AIOMgrError error = co_await ReadSectors(drive, *offset, data);
        co_return FinishRead(request, error);
    }
    floppy_drive_struct state = {};
    AIOMgrError error = co_await ReadState(drive, &state);
    // If the state can't be read the write is tried all the same, and its own error decides.
    if (error == AIOMGR_SUCCESS && (state.flags & FD_DISK_WRITABLE) == 0) {
        co_return FinishWrite(request, AIOMGR_READ_ONLY);
    }
    error = co_await AIO_Transfer(drive->file.get(), AIODirection::Write, data, *offset);
    // Also after a failure, since part of the data may have reached the disk. The next read
    // fetches the cylinder anew instead of returning what was there before.
    DropCache(drive);
    co_return FinishWrite(request, error);
}

// ---- Other commands ----------------------------------------------------------------------------

// The host's controller sees the end of a transfer without its DMA channel's signal and calls that
// an error, though all of the data has moved.
void TakeReply(const floppy_raw_cmd& raw, FloppyRequest* request) {
    constexpr uint8_t kOverrun = 0x10, kEndOfCylinder = 0x80;
    std::ranges::copy(raw.reply, request->results.begin());
    uint8_t& st0 = request->results[0];
    uint8_t& st1 = request->results[1];
    // The top two bits of the first status byte hold the outcome, and below ST0_ABNORMAL they are
    // clear: the command ended normally and the reply stays as it is.
    if (st0 < ST0_ABNORMAL) {
        return;
    }
    // Compared as whole bytes, so a reply with a further error bit beside one of these stays an
    // error. A reply of one byte has no second status to judge by. From 0x41 and 0x80 the guest
    // gets 0x01 and 0: the outcome bits go, the unit stays.
    if (st0 < ST0_INVALID && raw.reply_count >= 2 && (st1 == kOverrun || st1 == kEndOfCylinder)) {
        GUEST_WARNING("FLOPPYLIB-LINUX: Either error or host isn't using Floppy DMA\n");
        st0 &= ST0_ABNORMAL - 1;
        st1 = 0;
    } else {
        GUEST_WARNING(
            "FLOPPYLIB-LINUX: Error detected, this is normal if booting linux off a "
            "floppy\n");
    }
}

// The three commands that guests can't do without, by other requests of the driver.
AIOTask<FloppyOutcome> RunWithoutRawCommands(FloppyLibDrive* drive, FloppyOperation operation,
                                             FloppyRequest* request) {
    // The guest sends a header of four bytes for each sector to format. Track and head are taken
    // from the first header; the driver formats the whole track in its own way. A buffer that
    // starts with 7, 1 formats track 7 on head 1.
    constexpr uint32_t kHeaderBytes = 4;
    if (operation == FloppyOperation::Format && request->length < kHeaderBytes) {
        FloppyLib_SetResults(request, FloppyResult::MissingAddressMark);
        co_return FloppyOutcome::Refused;
    }
    if (operation == FloppyOperation::Format) {
        format_descr track = {.head = request->buffer[1], .track = request->buffer[0]};
        AIOMgrError error = co_await AskLater(drive, FDFMTBEG);
        if (error == AIOMGR_SUCCESS) {
            error = co_await AskLater(drive, FDFMTTRK, &track);
            // Sent after a failed track as well, to end what FDFMTBEG began. Its result is dropped
            // so that the track's error is the one reported.
            co_await AskLater(drive, FDFMTEND);
        }
        const FloppyOutcome outcome = FinishWrite(request, error);
        if (outcome == FloppyOutcome::Done) {
            request->results = {request->Selection()};
        }
        co_return outcome;
    }
    // ReadId names no sector, so the first one is read to find out whether the track is readable.
    // The drive stays at sector 1 afterwards. The other command that comes here, ReadTrack, starts
    // at the drive's sector.
    drive->sector = operation == FloppyOperation::ReadId ? 1 : drive->sector;
    const FloppyOutcome outcome = co_await MoveSectors(drive, false, request);
    if (outcome == FloppyOutcome::Done && operation == FloppyOperation::ReadId) {
        // The reply that a controller gives after finding a header: three status bytes, then
        // cylinder, head, sector and size code. The sector is 1 because that is the one just read.
        request->results = {request->Selection(),
                            0,
                            0,
                            static_cast<uint8_t>(drive->cylinder),
                            request->SelectedHead(),
                            1,
                            kFloppySizeCode};
    }
    co_return outcome;
}

// The driver moves the data directly between the disk and the request's buffer, so the request
// must stay in place until this is done.
AIOTask<FloppyOutcome> PassThrough(FloppyLibDrive* drive, FloppyOperation operation,
                                   FloppyRequest* request) {
    const FloppyCommandInfo& info = FloppyLib_CommandInfo(request->parameters[FLOPPY_CODE]);
    floppy_raw_cmd raw = {};
    raw.flags = FloppyLib_RawFlags(operation);
    raw.data = request->buffer.data();
    raw.length = request->length;
    raw.rate = request->HostRate();
    // Where the driver moves the heads if the flags ask for a seek. The guest's own bytes, copied
    // below, go to the controller unchanged.
    raw.track = static_cast<int>(drive->cylinder);
    raw.cmd_count = info.commandBytes;
    std::copy_n(request->parameters.begin(), info.commandBytes, raw.cmd);
    const AIOMgrError error = co_await RunRawCommand(drive, &raw);
    // Other operations have no substitute among the driver's requests and end below as invalid
    // commands.
    if (error == kNoRawCommands &&
        (operation == FloppyOperation::ReadId || operation == FloppyOperation::ReadTrack ||
         operation == FloppyOperation::Format)) {
        const FloppyOutcome outcome = co_await RunWithoutRawCommands(drive, operation, request);
        co_return outcome;
    }
    if (error != AIOMGR_SUCCESS) {
        GUEST_WARNING("FLOPPYLIB-LINUX: FDRAWCMD ioctl on drive %s %s: %s\n", drive->path.c_str(),
                      "failed", AIOMgr_Err2String(error));
        // The controller gave no reply, so one is made up that tells the guest its command is
        // unknown.
        request->results = {ST0_INVALID};
        co_return FloppyOutcome::Refused;
    }
    TakeReply(raw, request);
    // Done even if the controller reported an error: the command has run, and the guest finds the
    // error in the results.
    co_return FloppyOutcome::Done;
}

AIOTask<FloppyOutcome> RunOnHost(FloppyLibDrive* drive, FloppyOperation operation,
                                 FloppyRequest* request) {
    if (operation == FloppyOperation::Read || operation == FloppyOperation::Write) {
        return MoveSectors(drive, operation == FloppyOperation::Write, request);
    }
    // A raw command may change the disk without passing through the cache, as formatting does.
    DropCache(drive);
    return PassThrough(drive, operation, request);
}

// Waits for the coroutine to end, as callers need the answer at once. A state that can't be read
// counts as protected, while MoveSectors would still try the write.
bool IsWriteProtected(FloppyLibDrive* drive) {
    floppy_drive_struct state = {};
    const AIOMgrError error = FloppyLib_RunNow(drive, ReadState(drive, &state));
    if (error != AIOMGR_SUCCESS) {
        GUEST_WARNING("FLOPPYLIB-LINUX: Get & Poll Stats ioctls failed: %s\n",
                      AIOMgr_Err2String(error));
    }
    return error != AIOMGR_SUCCESS || (state.flags & FD_DISK_WRITABLE) == 0;
}

// Drives keep a pointer to this table, so it has to outlive them.
constexpr FloppyLibOps kHostOps = {
    .run = RunOnHost,
    .isWriteProtected = IsWriteProtected,
    .checkMedia = FloppyHostMediaChangedCallback,
};

// ---- Connecting --------------------------------------------------------------------------------

// Nodes with a number in these bits of the minor stand for one format of disk.
bool IsPlainFloppyNode(const std::string& path, unsigned* unit) {
    // Minor 1 is unit 1 without a fixed format. Minor 28 is 0x1C, which has format bits, and is
    // turned down.
    constexpr unsigned kFormatBits = 0x7C, kUnitBits = 0x03;
    struct stat status;
    if (Posix_Stat(path, &status) != 0) {
        // Kept at once, since later calls may change errno.
        const int error = errno;
        Log("FLOPPYLIB-LINUX: Cannot validate floppy device %s: %s.\n", path.c_str(),
            strerror(error));
        return false;
    }
    if (!S_ISBLK(status.st_mode)) {
        Log("FLOPPYLIB-LINUX: Device %s is not a block device.\n", path.c_str());
        return false;
    }
    if ((minor(status.st_rdev) & kFormatBits) != 0) {
        Log("FLOPPYLIB-LINUX: Device %s does not support direct access.\n", path.c_str());
        return false;
    }
    *unit = minor(status.st_rdev) & kUnitBits;
    return true;
}

// Moves the heads to the first track, which a missing drive doesn't report.
bool HasDrive(FloppyLibDrive* drive, unsigned unit) {
    constexpr uint8_t kRecalibrate = 0x07;
    floppy_raw_cmd raw = {};
    // Waits for the controller's interrupt, after which the reply tells whether the heads arrived.
    raw.flags = FD_RAW_STOP_IF_FAILURE | FD_RAW_INTR;
    raw.rate = FLOPPY_RATE_250K;
    raw.cmd_count = 2;
    raw.cmd[0] = kRecalibrate;
    raw.cmd[1] = static_cast<uint8_t>(unit);
    const AIOMgrError error = FloppyLib_RunNow(drive, RunRawCommand(drive, &raw));
    // Such a kernel can't be asked this way. The drive counts as present, and Identify still
    // checks its state and type.
    if (error == kNoRawCommands) {
        Log("FLOPPYLIB-LINUX: Floppy drive %s is not checked.\n", drive->path.c_str());
        return true;
    }
    if (error != AIOMGR_SUCCESS) {
        Log("FLOPPYLIB-LINUX: Cannot determine status of %s: %s.\n", drive->path.c_str(),
            AIOMgr_Err2String(error));
        return false;
    }
    // The controller sets this bit when the signal for the first track doesn't come. A reply of
    // 0x20 means that the seek ended well, 0x70 has the bit set.
    if ((raw.reply[0] & ST0_EQUIPMENT_CHECK) != 0) {
        Log("FLOPPYLIB-LINUX: There is no physical drive %s.\n", drive->path.c_str());
        return false;
    }
    return true;
}

// Goes from the controller to the drive: reset, movement of the heads, state, type. With
// allowInvalid the first two can't fail the drive, but the last two still can. The state is left
// for FloppyHost_Connect, which needs its flags and count.
bool Identify(FloppyLibDrive* drive, const FloppyHostOptions& options, unsigned unit,
              floppy_drive_struct* state) {
    const AIOMgrError reset = Ask(drive, FDRESET);
    if (reset != AIOMGR_SUCCESS) {
        Log("FLOPPYLIB-LINUX: FDC reset on %s failed: %s\n", drive->path.c_str(),
            AIOMgr_Err2String(reset));
    }
    if (options.allowInvalid) {
        Log("FLOPPYLIB-LINUX: Floppy drive %s is not checked.\n", drive->path.c_str());
    } else if (reset != AIOMGR_SUCCESS || !HasDrive(drive, unit)) {
        return false;
    }
    if (const AIOMgrError error = Ask(drive, FDPOLLDRVSTAT, state); error != AIOMGR_SUCCESS) {
        Log("FLOPPYLIB-LINUX: Bogus floppy drive file %s. (%s)\n", drive->path.c_str(),
            AIOMgr_Err2String(error));
        return false;
    }
    floppy_drive_name name = {};
    // The driver has a name with "null" in it for a drive whose type it doesn't know. The length
    // is bounded because the name may fill its array without a terminator.
    if (Ask(drive, FDGETDRVTYP, name) != AIOMGR_SUCCESS || name[0] == 0 ||
        std::string_view(name, strnlen(name, sizeof name)).find("null") != std::string::npos) {
        Log("FLOPPYLIB-LINUX: floppy drive '%s' does not exist.\n", drive->path.c_str());
        return false;
    }
    return true;
}

}  // namespace

// A drive without a readable disk still connects; the media check tells of the disk later. The ops
// are set after all checks of the device, so a failed attempt doesn't install them.
FloppyConnectResult FloppyHost_Connect(FloppyLibDrive* drive, const std::string& path,
                                       const FloppyHostOptions& options) {
    unsigned unit;
    if (!IsPlainFloppyNode(path, &unit)) {
        return FloppyConnectResult::BadConfiguration;
    }
    drive->path = path;
    drive->aioManager = options.aioManager;
    drive->readOnly = false;
    if (const AIOMgrError error = OpenExclusively(drive); error != AIOMGR_SUCCESS) {
        // Somebody else holds the device, which may pass, while the other errors speak against the
        // configuration itself.
        return error == AIOMgr_Error(AIOMGR_KIND_SYSTEM, EBUSY)
                   ? FloppyConnectResult::CantOpen
                   : FloppyConnectResult::BadConfiguration;
    }
    floppy_drive_struct state = {};
    if (!Identify(drive, options, unit, &state)) {
        drive->file.reset();
        return FloppyConnectResult::BadConfiguration;
    }
    drive->ops = &kHostOps;
    drive->cache = {.enabled = options.trackCache};
    drive->geometry = {};
    // The driver hasn't looked at a disk yet, so none is read here. The negated count differs from
    // any positive one, which makes the first successful media check report a change.
    if ((state.flags & (FD_VERIFY | FD_DISK_NEWCHANGE)) != 0) {
        drive->generation = -state.generation;
        return FloppyConnectResult::Connected;
    }
    uint8_t byte;
    // The flags alone don't prove that a disk is there; reading one byte does.
    if (const AIOMgrError error = FloppyLib_ReadWrite(drive, false, 0, {&byte, 1});
        error != AIOMGR_SUCCESS) {
        Log("FLOPPYLIB-LINUX: Disk supposedly present, read %d bytes: '%s'!\n", -1,
            AIOMgr_Err2String(error));
        drive->generation = 0;
        return FloppyConnectResult::Connected;
    }
    // As in the media check, the state is older than the read. With FD_DISK_CHANGED set a count of
    // 5 is stored as 6, or the disk just read would be reported as new.
    drive->generation = state.generation + ((state.flags & FD_DISK_CHANGED) != 0 ? 1 : 0);
    floppy_struct found = {};
    const AIOMgrError error = Ask(drive, FDGETPRM, &found);
    TakeGeometry(drive, error, found);
    return FloppyConnectResult::Connected;
}
