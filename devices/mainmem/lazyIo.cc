// The engine of lazy saves and restores.
//
// "mainMemCptLock" guards its state. It is never held during I/O or while guest memory is written,
// and the engine takes no other lock of the machine: so whoever waits for a block may hold any.
#include "devices/mainmem/lazyIo.h"

#include <sys/mman.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "devices/mainmem/backing.h"
#include "devices/mainmem/faultTrap.h"
#include "devices/mainmem/imageFile.h"
#include "devices/mainmem/mainMemInt.h"
#include "devices/mainmem/pages.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "lib/workerLib/workerLib.h"
#include "qev/checkpoint/save.h"
#include "qev/main/vm.h"

std::atomic<bool> mainMemLazyActive = false;

namespace {

constexpr uint64_t kProtectedTogether = 8192;  // pages
constexpr uint32_t kProtectingThreads = 8;
constexpr uint64_t kWritebackPages = 2048;

enum class Direction { None, Save, Restore, Prefetch };
enum class Outcome { Fine, Aborted, IOError, Cancelled };  // only the first change counts

enum class Block : uint8_t {
    Pending,
    InProgress,
    Buffered,  // the guest may change it; its copy is still to be written
    Done,
};

// What the main thread sets up before others come, and takes down when they have left.
struct Transfer {
    Direction direction = Direction::None;
    std::string path;
    std::unique_ptr<FileLockToken> fileLock;
    OwnedObject image;
    std::unique_ptr<MainMemFaultTrap> trap;
    uint64_t maxBufferedBlocks = 0;
    bool mustReport = false;  // the checkpoint still waits for the end
    bool workersStarted = false;
    uint32_t numWorkers = 0;  // that haven't been completed
};

// Guarded by the lock.
struct Progress {
    std::vector<Block> blocks;
    std::vector<uint64_t> urgent;  // blocks, the first one last
    uint64_t nextBlock = 0;        // none before it is pending, unless a transfer has failed
    std::map<uint64_t, std::vector<uint8_t>> buffer;  // the copies, by block
    uint64_t numBuffered = 0;                         // and those that are being written
    uint32_t numUsers = 0;  // threads that work on a block without the lock
    uint64_t pagesDone = 0;
    uint64_t pagesReported = 0;
    uint64_t pagesOnTheirWay = 0;  // to the disk, of those that are done
    bool reportScheduled = false;
    bool stop = false;
    bool hurries = false;
    Outcome outcome = Outcome::Fine;
    ObjLibError error = OBJLIB_SUCCESS;
};

// Most of the memory is protected before the stun of a save, while the guest runs. What it writes
// until then is let through, and protected again under the stun.
struct Preparation {
    std::unique_ptr<MainMemFaultTrap> trap;  // the main thread's
    uint64_t nextBlock = 0;                  // the main thread's, too
    // Guarded by the lock. Empty when no save is being prepared.
    std::vector<bool> isProtected;  // by block
};

struct Engine {
    const std::unique_ptr<MXUserExclLock> lock{
        MXUser_CreateExclLock("mainMemCptLock", kMonitorLeafRank)};
    // Signalled when a block, the outcome or `stop` has changed; and for the end of a pause.
    const std::unique_ptr<MXUserCondVar> changed{MXUser_CreateCondVarExclLock(lock.get())};
    const std::unique_ptr<MXUserCondVar> pauseEnds{MXUser_CreateCondVarExclLock(lock.get())};
    WorkerGroup* workers = nullptr;
    WorkerGroup* protectors = nullptr;
    Transfer transfer;
    Progress progress;
    Preparation preparation;
};

Engine& GetEngine() {
    static Engine& engine = *new Engine;  // threads may use it until the process ends
    return engine;
}
MXUserExclLock* Lock() { return GetEngine().lock.get(); }
Transfer& GetTransfer() { return GetEngine().transfer; }
Progress& GetProgress() { return GetEngine().progress; }
Preparation& GetPreparation() { return GetEngine().preparation; }
void AnnounceChange() { MXUser_BroadcastCondVar(GetEngine().changed.get()); }
void AwaitChange() { MXUser_WaitCondVarExclLock(Lock(), GetEngine().changed.get()); }

// Gives the lock up for a while, during which the transfer isn't taken down.
class UnlockedScope {
  public:
    UnlockedScope() {
        GetProgress().numUsers++;
        MXUser_ReleaseExclLock(Lock());
    }
    ~UnlockedScope() {
        MXUser_AcquireExclLock(Lock());
        GetProgress().numUsers--;
        AnnounceChange();
    }
};

uint64_t FirstPageOf(uint64_t block) { return block * mmCptCfg.blockPages; }
uint64_t OffsetOf(uint64_t block) { return block * mmCptCfg.BlockBytes(); }
std::span<uint8_t> MemoryOf(uint64_t block) {
    return {MainMem_GetPageFile()->Base() + OffsetOf(block), mmCptCfg.BlockBytes()};
}

bool IsZero(std::span<const uint8_t> bytes) {
    return bytes[0] == 0 && memcmp(&bytes[0], &bytes[1], bytes.size() - 1) == 0;
}

// --- One block; without the lock ---

ObjLibError ReadBlock(uint64_t block) {
    Transfer& transfer = GetTransfer();
    // Memory that has been added since the checkpoint may begin inside the block.
    const uint64_t storedBytes =
        std::min(mmCptCfg.BlockBytes(), MainMemNumCheckpointPages() * kPageSize - OffsetOf(block));
    const auto contents = std::make_unique_for_overwrite<uint8_t[]>(storedBytes);
    ObjLibError error =
        ObjLib_Read(transfer.image.Get(), contents.get(), storedBytes, OffsetOf(block));
    if (!ObjLib_Failed(error)) {
        error = ObjLib_MakeErrnoError(
            transfer.trap->Supply(FirstPageOf(block), {contents.get(), storedBytes}));
    }
    if (ObjLib_Failed(error)) {
        Log("MainMem: Failed to read memory '%s' with error '%s' (%lx).\n", transfer.path.c_str(),
            ObjLib_Err2String(error), static_cast<uint64_t>(error));
    }
    return error;
}

ObjLibError WriteBlock(uint64_t block, std::span<const uint8_t> contents) {
    const Transfer& transfer = GetTransfer();
    if (!mmCptCfg.writeZeros && IsZero(contents)) {
        return OBJLIB_SUCCESS;  // the file has a hole there
    }
    const ObjLibError error =
        ObjLib_Write(transfer.image.Get(), contents.data(), contents.size(), OffsetOf(block));
    if (ObjLib_Failed(error)) {
        Log("MainMem: Failed to write memory '%s' with error '%s' (%lx).\n", transfer.path.c_str(),
            ObjLib_Err2String(error), static_cast<uint64_t>(error));
    }
    return error;
}

ObjLibError MoveBlock(uint64_t block) {
    switch (GetTransfer().direction) {
        case Direction::Save:
            return WriteBlock(block, MemoryOf(block));
        case Direction::Restore:
            return ReadBlock(block);
        default:
            madvise(MemoryOf(block).data(), mmCptCfg.BlockBytes(), MADV_WILLNEED);
            return OBJLIB_SUCCESS;
    }
}

// --- The state of blocks; with the lock ---

void SetOutcome(Outcome outcome, ObjLibError error = OBJLIB_SUCCESS) {
    if (Progress& progress = GetProgress(); progress.outcome == Outcome::Fine) {
        progress.outcome = outcome;
        progress.error = error;
    }
}

// A block that has failed stays pending: nobody takes it for restored.
void EndBlock(uint64_t block, ObjLibError error) {
    Progress& progress = GetProgress();
    if (ObjLib_Failed(error)) {
        SetOutcome(Outcome::IOError, error);
        progress.blocks[block] = Block::Pending;
    } else {
        progress.blocks[block] = Block::Done;
        progress.pagesDone += mmCptCfg.blockPages;
    }
    AnnounceChange();
}

ObjLibError MainMemCptDoBlock(uint64_t block) {
    GetProgress().blocks[block] = Block::InProgress;
    ObjLibError error = OBJLIB_SUCCESS;
    {
        const UnlockedScope unlocked;
        error = MoveBlock(block);
    }
    EndBlock(block, error);
    return error;
}

void MainMemCptBufferBlock(uint64_t block) {
    Progress& progress = GetProgress();
    progress.blocks[block] = Block::InProgress;
    progress.numBuffered++;
    std::vector<uint8_t> copy;
    {
        const UnlockedScope unlocked;
        const std::span<const uint8_t> contents = MemoryOf(block);
        copy.assign(contents.begin(), contents.end());
    }
    progress.blocks[block] = Block::Buffered;
    progress.buffer.emplace(block, std::move(copy));
    AnnounceChange();
}

// Writes the lowest copy.
void FlushOneBlock() {
    Progress& progress = GetProgress();
    const auto copy = progress.buffer.extract(progress.buffer.begin());
    ObjLibError error = OBJLIB_SUCCESS;
    {
        const UnlockedScope unlocked;
        error = WriteBlock(copy.key(), copy.mapped());
    }
    progress.numBuffered--;
    EndBlock(copy.key(), error);
}

// For somebody who waits. A save that has failed lets everybody go on.
void FinishBlockOnDemand(uint64_t block) {
    Progress& progress = GetProgress();
    while (block < progress.blocks.size() && progress.blocks[block] == Block::InProgress) {
        AwaitChange();
    }
    if (block >= progress.blocks.size() || progress.blocks[block] != Block::Pending) {
        return;  // the whole transfer may have ended meanwhile
    }
    const Transfer& transfer = GetTransfer();
    if (transfer.direction == Direction::Restore) {
        if (const ObjLibError error = MainMemCptDoBlock(block); ObjLib_Failed(error)) {
            Panic("MainMem: The guest's memory can't be read from '%s': %s.\n",
                  transfer.path.c_str(), ObjLib_Err2String(error));
        }
    } else if (progress.outcome != Outcome::Fine) {
        return;
    } else if (!progress.stop && progress.numBuffered < transfer.maxBufferedBlocks) {
        MainMemCptBufferBlock(block);
    } else {
        static_cast<void>(MainMemCptDoBlock(block));
    }
}

std::optional<uint64_t> TakeUrgentBlock() {
    Progress& progress = GetProgress();
    while (!progress.urgent.empty()) {
        const uint64_t block = progress.urgent.back();
        progress.urgent.pop_back();
        if (progress.blocks[block] == Block::Pending) {
            return block;
        }
    }
    return std::nullopt;
}

std::optional<uint64_t> TakeNextBlock() {
    Progress& progress = GetProgress();
    for (; progress.nextBlock < progress.blocks.size(); progress.nextBlock++) {
        if (progress.blocks[progress.nextBlock] == Block::Pending) {
            return progress.nextBlock++;
        }
    }
    return std::nullopt;
}

enum class Step { Finished, Urgent, Leisurely };

// Moves one more block, or waits for those that others are moving.
Step DoNextBlock() {
    Progress& progress = GetProgress();
    if (progress.outcome != Outcome::Fine || progress.pagesDone == MainMemNumPages()) {
        return Step::Finished;
    }
    if (!progress.buffer.empty()) {
        FlushOneBlock();
    } else if (const std::optional<uint64_t> urgent = TakeUrgentBlock()) {
        static_cast<void>(MainMemCptDoBlock(*urgent));
    } else if (const std::optional<uint64_t> next = TakeNextBlock()) {
        static_cast<void>(MainMemCptDoBlock(*next));
        return Step::Leisurely;
    } else {
        AwaitChange();
    }
    return Step::Urgent;
}

// --- The guest's faults; on the trap's thread ---

// Nothing when the save has begun. The lock is held until the guest may write, so that a save that
// begins meanwhile doesn't take the block for protected.
std::optional<int> LetThrough(MainMemFaultTrap* trap, uint64_t block) {
    const ExclLockScope lock(Lock());
    std::vector<bool>& isProtected = GetPreparation().isProtected;
    if (isProtected.empty()) {
        return std::nullopt;
    }
    isProtected[block] = false;
    return trap->Unprotect(FirstPageOf(block), mmCptCfg.blockPages);
}

int FinishFault(MainMemFaultTrap* trap, uint64_t page) {
    const uint64_t block = page / mmCptCfg.blockPages;
    if (const std::optional<int> error = LetThrough(trap, block)) {
        return *error;
    }
    MainMemCptFinishBlocks(page, 1);
    // A page that is still missing now is one of zeros.
    return GetTransfer().direction == Direction::Save
               ? trap->Unprotect(FirstPageOf(block), mmCptCfg.blockPages)
               : trap->SupplyZeros(FirstPageOf(block), mmCptCfg.blockPages);
}

void OnFault(MainMemFaultTrap* trap, uint64_t page) {
    if (const int error = FinishFault(trap, page)) {
        Panic("MainMem: Failed to release a page to the guest, '%s' (%d).\n",
              Err_ErrnoToString(error), error);
    }
}

// --- Progress ---

bool IsReportDue() {
    return GetProgress().pagesDone - GetProgress().pagesReported >= kMainMemPagesPerMB;
}

// On the main thread, without the lock.
void MainMemCptReportProgress(void*) {
    Progress& progress = GetProgress();
    uint64_t pages;
    {
        const ExclLockScope lock(Lock());
        pages = progress.pagesDone - std::exchange(progress.pagesReported, progress.pagesDone);
        progress.reportScheduled = false;
    }
    if (Checkpoint_Progress(theCurrentVM->checkpoint, pages * kPageSize) == CHECKPOINT_CANCELLED) {
        const ExclLockScope lock(Lock());
        SetOutcome(Outcome::Cancelled);
        AnnounceChange();
    }
}

void ScheduleReport() {
    if (GetTransfer().direction == Direction::Prefetch || !IsReportDue() ||
        std::exchange(GetProgress().reportScheduled, true)) {
        return;
    }
    const UnlockedScope unlocked;
    VERIFY(Poll_Callback(PollMaskMainThread, PollFlagRemoveAtPowerOff, MainMemCptReportProgress,
                         nullptr, PollRTime, 0, nullptr) == PollSuccess);
}

// --- The end; on the main thread ---

const char* NameOf(Direction direction) {
    return direction == Direction::Save ? "save" : "restore";
}

void StopWorkers() {
    Transfer& transfer = GetTransfer();
    {
        const ExclLockScope lock(Lock());
        GetProgress().stop = true;
        MXUser_BroadcastCondVar(GetEngine().pauseEnds.get());
        AnnounceChange();
    }
    if (transfer.numWorkers != 0) {
        Worker_WaitGroup(GetEngine().workers);
    }
    if (transfer.workersStarted) {
        Poll_CallbackRemove(PollMaskMainThread, PollFlagRemoveAtPowerOff, MainMemCptReportProgress,
                            nullptr, PollRTime);
    }
}

// Returns how the file has ended.
ObjLibError MainMemCptEnd() {
    Transfer& transfer = GetTransfer();
    bool whole;
    {
        const ExclLockScope lock(Lock());
        Progress& progress = GetProgress();
        while (progress.numUsers != 0) {
            AwaitChange();
        }
        whole = progress.outcome == Outcome::Fine;
        mainMemLazyActive = false;
        progress = {};
        AnnounceChange();
    }
    transfer.trap.reset();
    ObjLibError error = OBJLIB_SUCCESS;
    if (transfer.direction == Direction::Save) {
        error = whole ? MainMemImage_Commit(&transfer.image) : OBJLIB_SUCCESS;
        if (!whole || ObjLib_Failed(error)) {
            MainMemImage_Discard(transfer.path, &transfer.image);
        }
    }
    transfer = {};
    return error;
}

// The workers have ended.
void MainMemCptCompleted() {
    Transfer& transfer = GetTransfer();
    const Direction direction = transfer.direction;
    const bool mustReport = std::exchange(transfer.mustReport, false);
    Outcome outcome;
    ObjLibError error = OBJLIB_SUCCESS;
    bool incomplete;
    {
        const ExclLockScope lock(Lock());
        const Progress& progress = GetProgress();
        outcome = progress.outcome;
        error = progress.error;
        incomplete = progress.pagesDone != MainMemNumPages();
    }
    // Without its trap the guest would find zeros, and it may run until the power-off has stopped
    // it.
    if (direction != Direction::Restore || !incomplete) {
        if (const ObjLibError closing = MainMemCptEnd(); ObjLib_Failed(closing)) {
            outcome = Outcome::IOError;
            error = closing;
        }
    }
    if (!mustReport) {
        return;
    }
    const int32_t result = outcome == Outcome::Fine        ? CHECKPOINT_DONE
                           : outcome == Outcome::Cancelled ? CHECKPOINT_CANCELLED
                                                           : CHECKPOINT_FAILED;
    Log("MainMem: Completed pending lazy checkpoint %s (%d).\n", NameOf(direction), result);
    if (direction == Direction::Restore) {
        Checkpoint_LazyRestoreDone(result);
        return;
    }
    if (Dumper* const dumper = Checkpoint_GetDumper(theCurrentVM->checkpoint);
        dumper != nullptr && ObjLib_Failed(error)) {
        Dumper_SetError(dumper, error);
    }
    Checkpoint_LazySaveDone(result);
}

// --- Workers ---

// One is enough to write what the guest has been made to copy.
uint32_t NumWorkers() { return GetTransfer().maxBufferedBlocks != 0 ? 1 : mmCptCfg.numWorkers; }

// The host would keep what it can, and write it all at the end, while the guest's own disk waits.
void KeepDiskBusy() {
    Progress& progress = GetProgress();
    if (GetTransfer().direction == Direction::Save &&
        progress.pagesDone - progress.pagesOnTheirWay >= kWritebackPages) {
        progress.pagesOnTheirWay = progress.pagesDone;
        const UnlockedScope unlocked;
        MainMemImage_StartWriteback(GetTransfer().image, 0, MainMemNumBytes());
    }
}

// What is left then is done by the main thread, for which the guest may have to wait.
void EndSaveAhead() {
    const Progress& progress = GetProgress();
    const Transfer& transfer = GetTransfer();
    const bool whole = progress.outcome == Outcome::Fine && progress.pagesDone == MainMemNumPages();
    ObjLibError error = OBJLIB_SUCCESS;
    {
        const UnlockedScope unlocked;
        for (uint64_t page = 0; page < MainMemNumPages(); page += kProtectedTogether) {
            const uint64_t count = std::min(kProtectedTogether, MainMemNumPages() - page);
            static_cast<void>(transfer.trap->Unprotect(page, count));  // ends with the trap, too
        }
        if (whole) {
            error = ObjLib_Sync(transfer.image.Get());
        }
    }
    if (ObjLib_Failed(error)) {
        SetOutcome(Outcome::IOError, error);
    }
}

// They leave the disk to the guest. A restore reads for a quarter of the time: it is soon over
// where reading is quick, and slow where the guest would feel it. The longest pause sees to it that
// it ends on a slow or busy disk, too. The time that writes take tells nothing, since the host's
// cache takes them.
class Pauses {
  public:
    void AfterBatch() {
        const Progress& progress = GetProgress();
        const uint32_t waitMs = ChooseMs();
        if (waitMs != 0 && !progress.stop && !progress.hurries) {
            MXUser_TimedWaitCondVarExclLock(Lock(), GetEngine().pauseEnds.get(), waitMs);
            lastEnd_ = Clock::now();
        }
    }

  private:
    using Clock = std::chrono::steady_clock;

    uint32_t ChooseMs() const {
        constexpr int64_t kTimesWork = 3;
        if (GetTransfer().direction != Direction::Restore) {
            return mmCptCfg.ioWaitMs;
        }
        const std::chrono::milliseconds wait =
            std::chrono::duration_cast<std::chrono::milliseconds>(kTimesWork *
                                                                  (Clock::now() - lastEnd_));
        return static_cast<uint32_t>(std::min<int64_t>(wait.count(), mmCptCfg.ioWaitMs));
    }

    Clock::time_point lastEnd_ = Clock::now();
};

void MainMemCptLazyIO(void*) {
    const ExclLockScope lock(Lock());
    const Progress& progress = GetProgress();
    Log("MainMem: Begin lazy IO (%lu pages, %lu done, %u threads, bio = %d).\n", MainMemNumPages(),
        progress.pagesDone, NumWorkers(), GetTransfer().maxBufferedBlocks != 0);
    Pauses pauses;
    for (uint32_t batch = 0; !progress.stop;) {
        const Step step = DoNextBlock();
        if (step == Step::Finished) {
            if (GetTransfer().direction == Direction::Save) {
                EndSaveAhead();
            }
            break;
        }
        KeepDiskBusy();
        ScheduleReport();
        if (step == Step::Leisurely && ++batch % mmCptCfg.batchBlocks == 0) {
            pauses.AfterBatch();
        }
    }
    Log("MainMem: End lazy IO (%lu done, sync = %d, error = %d).\n", progress.pagesDone,
        progress.stop, static_cast<int>(progress.outcome));
}

void MainMemCptWorkerDone(void*) {
    // Only this thread sets `stop`, and then ends the transfer itself.
    if (--GetTransfer().numWorkers == 0 && !GetProgress().stop) {
        StopWorkers();
        MainMemCptCompleted();
    }
}

// --- The beginning; on the main thread ---

// A prefetch may still be under way.
Transfer& BeginTransfer(Direction direction, const std::string& path) {
    MainMemCpt_Finish(MainMemFinish::Abort);
    Transfer& transfer = GetTransfer();
    VERIFY(transfer.direction == Direction::None);
    transfer = {.direction = direction, .path = path};
    return transfer;
}

std::unique_ptr<MainMemFaultTrap> MakeTrap(MainMemFaultTrap::Kind kind) {
    const MainMemPageFile& file = *MainMem_GetPageFile();
    return file.IsSwapBacked()
               ? MainMemFaultTrap::Create(kind, {file.Base(), MainMemNumBytes()}, OnFault)
               : nullptr;
}

bool LockImage(FileLockMode mode) {
    Transfer& transfer = GetTransfer();
    int error;
    const char* text;
    transfer.fileLock = MainMemLockFile(transfer.path, mode, &error, &text);
    if (transfer.fileLock == nullptr) {
        Log("MainMem: Failed to lock '%s', '%s' (%d).\n", transfer.path.c_str(), text, error);
    }
    return transfer.fileLock != nullptr;
}

bool MainMemCptOpenSaveFile() {
    Transfer& transfer = GetTransfer();
    const char* const path = transfer.path.c_str();
    if (!LockImage(FileLockMode::Exclusive)) {  // before a file that is in use would be emptied
        return false;
    }
    if (const ObjLibError error = MainMemImage_Create(transfer.path, &transfer.image);
        ObjLib_Failed(error)) {
        Log("MainMem: Failed to create '%s', '%s' (%lx).\n", path, ObjLib_Err2String(error),
            static_cast<uint64_t>(error));
        return false;
    }
    if (const ObjLibError error = ObjLib_Truncate(transfer.image.Get(), MainMemNumBytes());
        ObjLib_Failed(error)) {
        Log("MainMem: Failed to truncate '%s', '%s' (%lx).\n", path, ObjLib_Err2String(error),
            static_cast<uint64_t>(error));
        MainMemImage_Discard(transfer.path, &transfer.image);
        return false;
    }
    return true;
}

bool MainMemCptOpenRestoreFile() {
    Transfer& transfer = GetTransfer();
    const char* const path = transfer.path.c_str();
    uint64_t size = 0;
    ObjLibError error = MainMemImage_Open(transfer.path, &transfer.image);
    if (!ObjLib_Failed(error)) {
        error = ObjLib_GetSize(transfer.image.Get(), &size);
    }
    if (ObjLib_Failed(error)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mmcpt.lazyRestoreError)Failed to open the file \"%s\": %s.\n", path,
            ObjLib_Err2MsgString(error));
        return false;
    }
    if (size < MainMemNumCheckpointPages() * kPageSize) {
        Log("MainMem: Cannot restore memory image of size %ld bytes.\n", static_cast<long>(size));
        Msg_AppendFormatted(
            "@&!*@*@(msg.mmcpt.lazyRestoreTrucated)The saved memory file \"%s\" is corrupt and "
            "cannot be restored.\n",
            path);
        return false;
    }
    if (!LockImage(FileLockMode::Shared)) {
        MsgList cause;
        FileLock_ExplainOtherHost(transfer.path, FileLockMode::Shared, &cause);
        Msg_AppendMsgList(cause);
        Msg_AppendFormatted(
            "@&!*@*@(msg.mmcpt.lock.err)Failed to lock the main memory file \"%s\".\n", path);
        return false;
    }
    return true;
}

// Which blocks have to be moved is decided now, while the marks of the pages tell the truth.
template <typename IsNeeded>
Progress Plan(IsNeeded isNeeded, const MainMemBitmap* urgent) {
    const uint64_t blockPages = mmCptCfg.blockPages;
    Progress progress = {.blocks = std::vector(MainMemNumPages() / blockPages, Block::Pending)};
    for (uint64_t block = progress.blocks.size(); block-- > 0;) {
        const bool isUrgent = urgent != nullptr && urgent->HasAny(FirstPageOf(block), blockPages);
        if (!isNeeded(FirstPageOf(block), isUrgent)) {
            progress.blocks[block] = Block::Done;
            progress.pagesDone += blockPages;
        } else if (isUrgent) {
            progress.urgent.push_back(block);
        }
    }
    return progress;
}

// The host changes the entry of each page. Since the guest may be paused meanwhile, several
// processors share that.
class Protection {
  public:
    explicit Protection(MainMemFaultTrap* trap) : trap_(trap) {}

    // Adds the blocks from `first` to `end` for which `isWanted(block)`.
    template <typename IsWanted>
    void Add(uint64_t first, uint64_t end, IsWanted isWanted) {
        const uint64_t maxBlocks = std::max<uint64_t>(kProtectedTogether / mmCptCfg.blockPages, 1);
        while (first < end) {
            uint64_t next = first;
            while (next < end && next - first < maxBlocks && isWanted(next)) {
                next++;
            }
            if (next != first) {
                pieces_.push_back({FirstPageOf(first), FirstPageOf(next - first)});
            }
            first = std::max(next, first + 1);
        }
    }

    // False, with a line in the log, when the host has refused some.
    bool Run() {
        if (!pieces_.empty()) {
            Share();
        }
        if (error_ != 0) {
            Log("MainMem: Failed to protect memory, '%s' (%d).\n", Err_ErrnoToString(error_),
                error_.load());
        }
        return error_ == 0;
    }

  private:
    struct Piece {
        uint64_t firstPage;
        uint64_t numPages;
    };

    void Share() {
        const auto numThreads =
            static_cast<uint32_t>(std::min<size_t>(pieces_.size(), kProtectingThreads));
        WorkerGroup*& group = GetEngine().protectors;
        if (group == nullptr) {
            group = Worker_CreateGroup(kProtectingThreads, 0, "MainMemProtection");
        }
        for (uint32_t i = 1; i < numThreads; i++) {
            Worker_Dispatch(group, 0, Help, this, nullptr, nullptr);
        }
        // A new thread needs a stack, which the host doesn't map while it changes entries.
        allStarted_ = true;
        allStarted_.notify_all();
        Help(this);
        Worker_WaitGroup(group);
    }

    static void Help(void* data) {
        auto* const self = static_cast<Protection*>(data);
        self->allStarted_.wait(false);
        for (size_t i = self->next_++; i < self->pieces_.size(); i = self->next_++) {
            const Piece& piece = self->pieces_[i];
            if (const int error = self->trap_->Protect(piece.firstPage, piece.numPages)) {
                self->error_ = error;
            }
        }
    }

    MainMemFaultTrap* const trap_;
    std::vector<Piece> pieces_;
    std::atomic<bool> allStarted_ = false;
    std::atomic<size_t> next_ = 0;
    std::atomic<int> error_ = 0;
};

// Whether the host has memory for any page of a block.
std::vector<bool> FindPresentBlocks(uint64_t first, uint64_t end) {
    std::vector<uint8_t> pages(FirstPageOf(end - first), 1);
    mincore(MemoryOf(first).data(), pages.size() * kPageSize, pages.data());
    std::vector<bool> blocks(end - first);
    for (uint64_t page = 0; page < pages.size(); page++) {
        if ((pages[page] & 1) != 0) {
            blocks[page / mmCptCfg.blockPages] = true;
        }
    }
    return blocks;
}

// From here on the guest's faults belong to the transfer. Answers which blocks have been protected
// ahead, and are still.
std::vector<bool> Activate(Progress planned) {
    Transfer& transfer = GetTransfer();
    transfer.mustReport = transfer.direction != Direction::Prefetch;
    const ExclLockScope lock(Lock());
    GetProgress() = std::move(planned);
    mainMemLazyActive = transfer.mustReport;
    return std::exchange(GetPreparation().isProtected, {});
}

// A guest that writes all over its memory would leave thousands of small pieces to protect: each
// takes a call, and longer than its surroundings do. There all is protected once more.
void JoinPieces(const std::vector<Block>& blocks, std::vector<bool>* isProtected) {
    constexpr uint64_t kTogether = 256;
    constexpr uint64_t kMaxApart = 16;
    for (uint64_t first = 0; first < isProtected->size(); first += kTogether) {
        const uint64_t end = std::min<uint64_t>(first + kTogether, isProtected->size());
        uint64_t numLeft = 0;
        for (uint64_t block = first; block < end; block++) {
            numLeft += blocks[block] == Block::Pending && !(*isProtected)[block] ? 1 : 0;
        }
        for (uint64_t block = first; numLeft > kMaxApart && block < end; block++) {
            (*isProtected)[block] = false;
        }
    }
}

std::optional<int32_t> GiveUp(std::optional<int32_t> result) {
    MainMemCpt_ForgetPreparation();
    GetTransfer().trap.reset();
    GetTransfer() = {};
    return result;
}

uint64_t MaxBufferedBlocks() {
    const int32_t maxMB = ConfigDB_GetInt32(0, "mainMem.bufferedSave.maxMB");
    if (!mmCptCfg.bufferedSave) {
        return 0;
    }
    return maxMB <= 0 ? UINT64_MAX
                      : static_cast<uint64_t>(maxMB) * kMainMemPagesPerMB / mmCptCfg.blockPages;
}

}  // namespace

bool MainMemCpt_ProtectAhead() {
    constexpr uint64_t kPagesAtOnce = 4 * kProtectedTogether;
    Preparation& preparation = GetPreparation();
    const uint64_t numBlocks = MainMemNumPages() / mmCptCfg.blockPages;
    if (GetTransfer().direction != Direction::None) {
        return false;
    }
    if (preparation.trap == nullptr) {
        preparation.trap = MakeTrap(MainMemFaultTrap::Kind::Write);
        if (preparation.trap == nullptr) {
            return false;
        }
        preparation.nextBlock = 0;
        const ExclLockScope lock(Lock());
        preparation.isProtected.assign(numBlocks, false);
    }
    const uint64_t first = preparation.nextBlock;
    const uint64_t end =
        std::min(numBlocks, first + std::max<uint64_t>(kPagesAtOnce / mmCptCfg.blockPages, 1));
    const std::vector<bool> present = FindPresentBlocks(first, end);
    {
        // The guest may write to a block before all of it is protected, which then doesn't count.
        const ExclLockScope lock(Lock());
        std::copy(present.begin(), present.end(),
                  preparation.isProtected.begin() + static_cast<int64_t>(first));
    }
    Protection protection(preparation.trap.get());
    protection.Add(first, end, [&](uint64_t block) { return present[block - first]; });
    if (!protection.Run()) {
        MainMemCpt_ForgetPreparation();
        return false;
    }
    preparation.nextBlock = end;
    return end != numBlocks;
}

void MainMemCpt_ForgetPreparation() {
    Preparation& preparation = GetPreparation();
    preparation.trap.reset();
    const ExclLockScope lock(Lock());
    preparation.isProtected.clear();
}

std::optional<int32_t> MainMemCpt_BeginLazySave(const std::string& path) {
    Transfer& transfer = BeginTransfer(Direction::Save, path);
    transfer.maxBufferedBlocks = MaxBufferedBlocks();
    Preparation& preparation = GetPreparation();
    if (preparation.trap == nullptr) {
        preparation.trap = MakeTrap(MainMemFaultTrap::Kind::Write);
    }
    if (preparation.trap == nullptr) {
        return GiveUp(std::nullopt);
    }
    if (!MainMemCptOpenSaveFile()) {
        return GiveUp(CHECKPOINT_FAILED);
    }
    const Progress planned = Plan(
        [](uint64_t firstPage, bool) {
            return mmCptCfg.writeZeros || !MainMemIsKnownZero(firstPage, mmCptCfg.blockPages);
        },
        nullptr);
    transfer.trap = std::move(preparation.trap);
    std::vector<bool> isProtected = Activate(planned);
    JoinPieces(planned.blocks, &isProtected);
    Protection protection(transfer.trap.get());
    protection.Add(0, planned.blocks.size(), [&](uint64_t block) {
        return planned.blocks[block] == Block::Pending &&
               (isProtected.empty() || !isProtected[block]);
    });
    if (!protection.Run()) {
        MainMemCpt_Finish(MainMemFinish::Abort);
        return std::nullopt;
    }
    return CHECKPOINT_LAZY;
}

std::optional<int32_t> MainMemCpt_BeginLazyRestore(const std::string& path,
                                                   const MainMemBitmap& urgent) {
    BeginTransfer(Direction::Restore, path);
    GetTransfer().trap = MakeTrap(MainMemFaultTrap::Kind::Missing);
    if (GetTransfer().trap == nullptr) {
        return GiveUp(std::nullopt);
    }
    if (!MainMemCptOpenRestoreFile()) {
        return GiveUp(CHECKPOINT_FAILED);
    }
    Activate(Plan(
        [](uint64_t firstPage, bool) {
            return firstPage < MainMemNumCheckpointPages() &&
                   !MainMemIsKnownZero(firstPage, mmCptCfg.blockPages);
        },
        &urgent));
    return CHECKPOINT_LAZY;
}

void MainMemCpt_BeginPrefetch(const MainMemBitmap& urgent) {
    BeginTransfer(Direction::Prefetch, "");
    Activate(Plan(
        [](uint64_t firstPage, bool isUrgent) {
            return isUrgent && !MainMemIsKnownZero(firstPage, mmCptCfg.blockPages);
        },
        &urgent));
}

void MainMemCptStartWorkers() {
    Engine& engine = GetEngine();
    Transfer& transfer = engine.transfer;
    if (transfer.direction == Direction::None || engine.progress.stop ||
        std::exchange(transfer.workersStarted, true)) {
        return;
    }
    if (engine.workers == nullptr) {
        engine.workers = Worker_CreateGroup(mmCptCfg.numWorkers, 0, "MainMemCheckpointPowerOn");
    }
    transfer.numWorkers = NumWorkers();
    for (uint32_t i = 0; i < NumWorkers(); i++) {
        Worker_Dispatch(engine.workers, Worker_NewTag(), MainMemCptLazyIO, nullptr,
                        MainMemCptWorkerDone, nullptr);
    }
}

void MainMemCpt_Hurry() {
    const ExclLockScope lock(Lock());
    GetProgress().hurries = true;
    MXUser_BroadcastCondVar(GetEngine().pauseEnds.get());
}

void MainMemCptFinishBlocks(uint64_t firstPage, uint64_t numPages) {
    const ExclLockScope lock(Lock());
    for (uint64_t block = firstPage / mmCptCfg.blockPages;
         FirstPageOf(block) < firstPage + numPages; block++) {
        FinishBlockOnDemand(block);
    }
}

void MainMemCpt_Finish(MainMemFinish how) {
    Transfer& transfer = GetTransfer();
    if (transfer.direction == Direction::None) {
        return;
    }
    StopWorkers();
    const Progress& progress = GetProgress();
    {
        const ExclLockScope lock(Lock());
        if (how == MainMemFinish::Cancel || how == MainMemFinish::Abort) {
            SetOutcome(how == MainMemFinish::Cancel ? Outcome::Cancelled : Outcome::Aborted);
        }
        if (progress.outcome == Outcome::Fine && transfer.mustReport &&
            (how == MainMemFinish::Complete || transfer.direction == Direction::Save)) {
            Log("MainMem: Completing pending lazy checkpoint %s (%lu done, %lu total).\n",
                NameOf(transfer.direction), progress.pagesDone, MainMemNumPages());
            while (DoNextBlock() != Step::Finished) {
                if (IsReportDue()) {
                    const UnlockedScope unlocked;
                    MainMemCptReportProgress(nullptr);
                }
            }
        }
    }
    transfer.mustReport &= how != MainMemFinish::Abort;
    MainMemCptCompleted();
}

void MainMemCptTeardown() {
    MainMemCpt_ForgetPreparation();
    MainMemCpt_Finish(MainMemFinish::Abort);
    if (GetTransfer().direction != Direction::None) {
        static_cast<void>(MainMemCptEnd());
    }
    Worker_FreeGroup(std::exchange(GetEngine().workers, nullptr));
    Worker_FreeGroup(std::exchange(GetEngine().protectors, nullptr));
}
