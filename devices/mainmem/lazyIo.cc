// The engine of lazy saves and restores.
//
// "mainMemCptLock" guards its state. It is never held during I/O or while guest memory is written,
// and the engine takes no other lock of the machine: so whoever waits for a block may hold any.
#include "devices/mainmem/lazyIo.h"

#include <sys/mman.h>

#include <algorithm>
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
    bool reportScheduled = false;
    bool stop = false;
    Outcome outcome = Outcome::Fine;
    ObjLibError error = OBJLIB_SUCCESS;
};

struct Engine {
    const std::unique_ptr<MXUserExclLock> lock{
        MXUser_CreateExclLock("mainMemCptLock", kMonitorLeafRank)};
    // Signalled when a block, the outcome or `stop` has changed; and only for `stop`.
    const std::unique_ptr<MXUserCondVar> changed{MXUser_CreateCondVarExclLock(lock.get())};
    const std::unique_ptr<MXUserCondVar> stopping{MXUser_CreateCondVarExclLock(lock.get())};
    WorkerGroup* workers = nullptr;
    Transfer transfer;
    Progress progress;
};

Engine& GetEngine() {
    static Engine& engine = *new Engine;  // threads may use it until the process ends
    return engine;
}
MXUserExclLock* Lock() { return GetEngine().lock.get(); }
Transfer& GetTransfer() { return GetEngine().transfer; }
Progress& GetProgress() { return GetEngine().progress; }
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

void OnFault(MainMemFaultTrap* trap, uint64_t page) {
    const uint64_t block = page / mmCptCfg.blockPages;
    MainMemCptFinishBlocks(page, 1);
    // A page that is still missing now is one of zeros.
    const int error = GetTransfer().direction == Direction::Save
                          ? trap->Unprotect(FirstPageOf(block), mmCptCfg.blockPages)
                          : trap->SupplyZeros(FirstPageOf(block), mmCptCfg.blockPages);
    if (error != 0) {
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
        MXUser_BroadcastCondVar(GetEngine().stopping.get());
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

void MainMemCptLazyIO(void*) {
    const ExclLockScope lock(Lock());
    const Progress& progress = GetProgress();
    Log("MainMem: Begin lazy IO (%lu pages, %lu done, %u threads, bio = %d).\n", MainMemNumPages(),
        progress.pagesDone, NumWorkers(), GetTransfer().maxBufferedBlocks != 0);
    for (uint32_t batch = 0; !progress.stop;) {
        const Step step = DoNextBlock();
        if (step == Step::Finished) {
            break;
        }
        ScheduleReport();
        if (step == Step::Leisurely && ++batch % mmCptCfg.batchBlocks == 0 && !progress.stop &&
            mmCptCfg.ioWaitMs != 0) {
            MXUser_TimedWaitCondVarExclLock(Lock(), GetEngine().stopping.get(), mmCptCfg.ioWaitMs);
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

bool SetTrap(MainMemFaultTrap::Kind kind) {
    const MainMemPageFile& file = *MainMem_GetPageFile();
    Transfer& transfer = GetTransfer();
    if (file.IsSwapBacked()) {
        transfer.trap = MainMemFaultTrap::Create(kind, {file.Base(), MainMemNumBytes()}, OnFault);
    }
    return transfer.trap != nullptr;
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

// The guest is paused while the host changes the entry of each page: so several processors share
// that.
class Protection {
  public:
    explicit Protection(const std::vector<Block>& blocks) {
        const uint64_t maxBlocks = std::max<uint64_t>(kProtectedTogether / mmCptCfg.blockPages, 1);
        for (uint64_t first = 0; first < blocks.size();) {
            uint64_t end = first;
            while (end < blocks.size() && end - first < maxBlocks &&
                   blocks[end] == Block::Pending) {
                end++;
            }
            if (end != first) {
                pieces_.push_back({FirstPageOf(first), FirstPageOf(end - first)});
            }
            first = std::max(end, first + 1);
        }
    }

    int Run() {
        const auto numThreads =
            static_cast<uint32_t>(std::min<size_t>(pieces_.size(), kProtectingThreads));
        WorkerGroup* const group = Worker_CreateGroup(kProtectingThreads, 0, "MainMemProtection");
        for (uint32_t i = 1; i < numThreads; i++) {
            Worker_Dispatch(group, 0, Help, this, nullptr, nullptr);
        }
        // A new thread needs a stack, which the host doesn't map while it changes entries.
        allStarted_ = true;
        allStarted_.notify_all();
        Help(this);
        Worker_WaitGroup(group);
        Worker_FreeGroup(group);
        return error_;
    }

  private:
    struct Piece {
        uint64_t firstPage;
        uint64_t numPages;
    };

    static void Help(void* data) {
        auto* const self = static_cast<Protection*>(data);
        self->allStarted_.wait(false);
        for (size_t i = self->next_++; i < self->pieces_.size(); i = self->next_++) {
            const Piece& piece = self->pieces_[i];
            if (const int error = GetTransfer().trap->Protect(piece.firstPage, piece.numPages)) {
                self->error_ = error;
            }
        }
    }

    std::vector<Piece> pieces_;
    std::atomic<bool> allStarted_ = false;
    std::atomic<size_t> next_ = 0;
    std::atomic<int> error_ = 0;
};

bool ProtectPendingBlocks(const std::vector<Block>& blocks) {
    if (const int error = Protection(blocks).Run()) {
        Log("MainMem: Failed to protect memory, '%s' (%d).\n", Err_ErrnoToString(error), error);
        return false;
    }
    return true;
}

void Activate(Progress planned) {
    Transfer& transfer = GetTransfer();
    transfer.mustReport = transfer.direction != Direction::Prefetch;
    const ExclLockScope lock(Lock());
    GetProgress() = std::move(planned);
    mainMemLazyActive = transfer.mustReport;
}

std::optional<int32_t> GiveUp(std::optional<int32_t> result) {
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

std::optional<int32_t> MainMemCpt_BeginLazySave(const std::string& path) {
    BeginTransfer(Direction::Save, path).maxBufferedBlocks = MaxBufferedBlocks();
    if (!SetTrap(MainMemFaultTrap::Kind::Write)) {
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
    Activate(planned);
    if (!ProtectPendingBlocks(planned.blocks)) {
        MainMemCpt_Finish(MainMemFinish::Abort);
        return std::nullopt;
    }
    return CHECKPOINT_LAZY;
}

std::optional<int32_t> MainMemCpt_BeginLazyRestore(const std::string& path,
                                                   const MainMemBitmap& urgent) {
    BeginTransfer(Direction::Restore, path);
    if (!SetTrap(MainMemFaultTrap::Kind::Missing)) {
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
    MainMemCpt_Finish(MainMemFinish::Abort);
    if (GetTransfer().direction != Direction::None) {
        static_cast<void>(MainMemCptEnd());
    }
    Worker_FreeGroup(std::exchange(GetEngine().workers, nullptr));
}
