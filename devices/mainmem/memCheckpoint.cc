// How the contents of main memory get into a checkpoint and back.
#include "devices/mainmem/memCheckpoint.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "devices/mainmem/backing.h"
#include "devices/mainmem/imageFile.h"
#include "devices/mainmem/layout.h"
#include "devices/mainmem/lazyIo.h"
#include "devices/mainmem/mainMemInt.h"
#include "devices/mainmem/pages.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/pageIn.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/save.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"

namespace {

constexpr DumperKey kContentsKey = {"Memory", 0, 0};
constexpr char kHotSetSizeItem[] = "hotSetSize";
constexpr char kHotSetItem[] = "hotSet";
constexpr char kZeroSizeItem[] = "MainMemPageZeroStateSize";
constexpr char kZeroItem[] = "MainMemKnownZero";
constexpr uint64_t kWritebackBytes = 8 << 20;

// The paging file has the name of the memory file of the suspend that is being saved.
bool keptAsImage = false;

bool UsesHotSet() { return ConfigDB_GetBool(true, "mainMem.hotSet"); }

bool IsRemote(const CheckpointState* state) { return File_IsRemote(Checkpoint_GetFilePath(state)); }

// --- The whole image at once ---

// Calls `move` for each block of the first `numPages` that isn't skipped, with the block's offset
// and its memory. `move` answers an error of the object library.
template <typename Move>
int32_t MoveBlocks(CheckpointState* state, uint64_t numPages, bool skipsZeros, Move move) {
    uint8_t* const base = MainMem_GetPageFile()->Base();
    for (uint64_t page = 0; page < numPages; page += mmCptCfg.blockPages) {
        const uint64_t count = std::min(mmCptCfg.blockPages, numPages - page);
        const uint64_t offset = page * kPageSize;
        if (!skipsZeros || !MainMemIsKnownZero(page, count)) {
            const ObjLibError error = move(offset, std::span(base + offset, count * kPageSize));
            if (ObjLib_Failed(error)) {
                Log("MainMem: Failed to %s memory pages [%lu,%lu), '%s' (%lx).\n",
                    Checkpoint_IsSaving() ? "write" : "read", page, page + count,
                    ObjLib_Err2String(error), static_cast<uint64_t>(error));
                Dumper_SetError(Checkpoint_GetDumper(state), error);
                return CHECKPOINT_FAILED;
            }
        }
        if (const int32_t result = Checkpoint_Progress(state, count * kPageSize);
            result < CHECKPOINT_DONE) {
            return result;
        }
    }
    return CHECKPOINT_DONE;
}

void LogFullImage(bool inFile, bool skipsZeros) {
    Log("MainMem: %s full memory image (SF=%d SZ=%d).\n", Checkpoint_IsSaving() ? "Write" : "Read",
        inFile, skipsZeros);
}

ObjLibError ErrorOf(const Dumper* dumper) {
    if (!Dumper_IOError(dumper)) {
        return OBJLIB_SUCCESS;
    }
    const uint64_t code = Dumper_GetErrorCode(dumper);
    return code == 0 || code >= kDumperCorruption ? OBJLIB_CORRUPT : static_cast<ObjLibError>(code);
}

int32_t SaveIntoCheckpoint(CheckpointState* state) {
    Dumper* const dumper = Checkpoint_GetDumper(state);
    LogFullImage(true, false);
    if (!Dumper_BeginWriteBlock(dumper, kContentsKey, MainMemNumBytes(),
                                static_cast<uint32_t>(CheckpointAlignment::Memory))) {
        Log("MainMem: Failed to begin write of dumper block for 'Memory'.\n");
        return CHECKPOINT_FAILED;
    }
    const int32_t result =
        MoveBlocks(state, MainMemNumPages(), false, [&](uint64_t, std::span<uint8_t> block) {
            Dumper_WriteBlockData(dumper, block.data(), block.size());
            return ErrorOf(dumper);
        });
    return Dumper_EndWriteBlock(dumper) ? result : std::min<int32_t>(result, CHECKPOINT_FAILED);
}

int32_t RestoreFromCheckpoint(CheckpointState* state) {
    Dumper* const dumper = Checkpoint_GetDumper(state);
    LogFullImage(true, false);
    uint64_t bytes = kDumperAnySize;
    if (!Dumper_BeginReadBlock(dumper, kContentsKey, &bytes)) {
        Log("MainMem: Failed to begin read of dumper block for 'Memory'.\n");
        return CHECKPOINT_FAILED;
    }
    int32_t result = CHECKPOINT_FAILED;
    if (bytes != MainMemNumCheckpointPages() * kPageSize) {
        Log("MainMem: Cannot restore memory image of size %ld bytes.\n", static_cast<long>(bytes));
    } else {
        result =
            MoveBlocks(state, bytes / kPageSize, false, [&](uint64_t, std::span<uint8_t> block) {
                static_cast<void>(Dumper_ReadBlockData(dumper, block.data(), block.size()));
                return ErrorOf(dumper);
            });
    }
    Dumper_EndBlock(dumper);
    return result;
}

int32_t FailOnImage(CheckpointState* state, const char* action, ObjLibError error) {
    Log("MainMem: Failed to %s memory file, '%s' (%lx).\n", action, ObjLib_Err2String(error),
        static_cast<uint64_t>(error));
    Dumper_SetError(Checkpoint_GetDumper(state), error);
    return CHECKPOINT_FAILED;
}

// A suspended state with holes may become a paging file, whose disk could then fill up under the
// guest. So it gets none where the present paging file couldn't have all of its room either.
bool MayLeaveHoles(const CheckpointState* state) {
    const MainMemPageFile& file = *MainMem_GetPageFile();
    return !mmCptCfg.writeZeros && !ConfigDB_IsEncrypted() &&
           (Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_SNAPSHOT ||
            MainMem_IsImageTakenOver() || file.IsSwapBacked() || file.IsFullyAllocated());
}

int32_t SaveIntoImage(CheckpointState* state) {
    OwnedObject image;
    if (const ObjLibError error = MainMemImage_Create(Checkpoint_GetMemFilePath(state), &image);
        ObjLib_Failed(error)) {
        return FailOnImage(state, "open", error);
    }
    const bool skipsZeros =
        MayLeaveHoles(state) && !ObjLib_Failed(ObjLib_Truncate(image.Get(), MainMemNumBytes()));
    LogFullImage(false, skipsZeros);
    uint64_t onItsWay = 0;  // to the disk: all before this offset
    const int32_t result = MoveBlocks(
        state, MainMemNumPages(), skipsZeros, [&](uint64_t at, std::span<uint8_t> block) {
            if (at - onItsWay >= kWritebackBytes) {
                MainMemImage_StartWriteback(image, onItsWay, at - onItsWay);
                onItsWay = at;
            }
            return ObjLib_Write(image.Get(), block.data(), block.size(), at);
        });
    const ObjLibError error =
        result == CHECKPOINT_DONE ? MainMemImage_Commit(&image) : OBJLIB_SUCCESS;
    if (result == CHECKPOINT_DONE && !ObjLib_Failed(error)) {
        return CHECKPOINT_DONE;
    }
    MainMemImage_Discard(Checkpoint_GetMemFilePath(state), &image);
    return result != CHECKPOINT_DONE ? result : FailOnImage(state, "sync", error);
}

int32_t RestoreFromImage(CheckpointState* state) {
    OwnedObject image;
    if (const ObjLibError error = MainMemImage_Open(Checkpoint_GetMemFilePath(state), &image);
        ObjLib_Failed(error)) {
        return FailOnImage(state, "open", error);
    }
    const bool skipsZeros = !ConfigDB_IsEncrypted();
    LogFullImage(false, skipsZeros);
    return MoveBlocks(state, MainMemNumCheckpointPages(), skipsZeros,
                      [&](uint64_t at, std::span<uint8_t> block) {
                          PageIn_ForWriting(block.data(), block.size());
                          return ObjLib_Read(image.Get(), block.data(), block.size(), at);
                      });
}

// --- Saving ---

// Nothing when the paging file can't be the image.
std::optional<int32_t> KeepPageFile(CheckpointState* state) {
    MainMemPageFile& file = *MainMem_GetPageFile();
    const bool allowed = FSR_IsSource() || ConfigDB_GetBool(false, "mainMem.allowFragments") ||
                         MainMem_IsImageTakenOver() || file.IsFullyAllocated();
    if (!allowed || !file.MoveTo(Checkpoint_GetMemFilePath(state))) {
        return std::nullopt;
    }
    keptAsImage = true;
    file.SetKeep(true);
    Log("MainMem: Keep paging file '%s' as memory image.\n", file.Path().c_str());
    if (FSR_IsSource()) {  // the other process finds the pages in the host's cache
        const int32_t result = MainMemDirtyPages(state);
        file.Unlock();
        return result;
    }
    if (const int error = file.Sync()) {
        return FailOnImage(state, "sync", ObjLib_MakeErrnoError(error));
    }
    return Checkpoint_Progress(state, MainMemNumBytes());
}

// Nothing when the whole image is still to be written.
std::optional<int32_t> MainMemSaveDecide(CheckpointState* state) {
    const CheckpointOperation operation = Checkpoint_GetOperation(state);
    const bool wantsLazy = Checkpoint_IsLazySave(state) && mmCptCfg.partialLazySave;
    const bool remote = IsRemote(state);
    std::optional<int32_t> result;
    if (!remote && !mmCptCfg.inFile && !ConfigDB_IsEncrypted()) {
        if (operation == CHECKPOINT_OPERATION_SUSPEND) {
            result = KeepPageFile(state);
        } else if (operation == CHECKPOINT_OPERATION_SNAPSHOT && wantsLazy) {
            result = MainMemCpt_BeginLazySave(Checkpoint_GetMemFilePath(state));
        }
    }
    if (wantsLazy && result != CHECKPOINT_LAZY) {
        Log("MainMem: Lazy save not available. (remote=%d, enc=%d)\n", remote,
            ConfigDB_IsEncrypted());
    }
    return result;
}

int32_t SaveContents(CheckpointState* state) {
    if (MainMemBitmap hot = MainMemGetHot(); UsesHotSet() && !hot.IsEmpty()) {
        hot.Checkpoint(state, kHotSetSizeItem, kHotSetItem);
    }
    if (MainMemBitmap zero = MainMemGetKnownZero(); !zero.IsEmpty()) {
        zero.Checkpoint(state, kZeroSizeItem, kZeroItem);
    }
    if (const std::optional<int32_t> result = MainMemSaveDecide(state)) {
        return *result;
    }
    return mmCptCfg.inFile ? SaveIntoCheckpoint(state) : SaveIntoImage(state);
}

// --- Restoring ---

void RestoreKnownZero(CheckpointState* state) {
    MainMemBitmap zero(MainMemNumPages());
    if (Checkpoint_HasItem(state, kZeroSizeItem)) {
        zero.Checkpoint(state, kZeroSizeItem, kZeroItem);
    }
    zero.AddRange(MainMemNumCheckpointPages(), MainMemNumPages());  // added since the checkpoint
    MainMemSetKnownZero(zero);
}

// The pages that are fetched ahead of the guest: its hot set, or else the start of its memory.
MainMemBitmap ChooseUrgentPages(CheckpointState* state) {
    MainMemBitmap pages(MainMemNumPages());
    if (UsesHotSet() && Checkpoint_HasItem(state, kHotSetSizeItem) &&
        pages.Checkpoint(state, kHotSetSizeItem, kHotSetItem)) {
        return pages;
    }
    const uint64_t wanted = static_cast<uint32_t>(mmCptCfg.prefetchMB) * kMainMemPagesPerMB;
    pages.AddRange(0, std::min(wanted, MainMemNumCheckpointPages()));
    return pages;
}

bool TakeOverImage(const CheckpointState* state) {
    if (Checkpoint_GetOperation(state) != CHECKPOINT_OPERATION_SUSPEND ||
        !Checkpoint_IsResume(state) || !MainMem_UseNamedBacking()) {
        return false;
    }
    if (!MainMem_TakeOverImage(Checkpoint_GetMemFilePath(state))) {
        Msg_Reset(true);
    }
    return MainMem_IsImageTakenOver();
}

int32_t RestoreContents(CheckpointState* state) {
    RestoreKnownZero(state);
    if (Checkpoint_HasItem(state, {kContentsKey.name, kContentsKey.index1, kContentsKey.index2})) {
        return MainMem_AllocBacking(MainMemStorage::Reserved) ? RestoreFromCheckpoint(state)
                                                              : CHECKPOINT_IO_ERROR;
    }
    const bool isPlainFile = !IsRemote(state) && !ConfigDB_IsEncrypted();
    if (isPlainFile && TakeOverImage(state)) {
        if (FSR_IsDestination()) {
            return MainMemDirtyPages(state);
        }
        if (ConfigDB_GetBool(true, "mainMem.prefetchOnResume")) {
            MainMemCpt_BeginPrefetch(ChooseUrgentPages(state));
        }
        return Checkpoint_Progress(state, MainMemNumCheckpointPages() * kPageSize);
    }
    // A trap only sees pages that the memory doesn't hold.
    const bool lazy = isPlainFile && mmCptCfg.partialLazyRestore;
    if (!MainMem_AllocBacking(lazy ? MainMemStorage::OnDemand : MainMemStorage::Reserved)) {
        return CHECKPOINT_IO_ERROR;
    }
    const std::optional<int32_t> result =
        lazy ? MainMemCpt_BeginLazyRestore(Checkpoint_GetMemFilePath(state),
                                           ChooseUrgentPages(state))
             : std::nullopt;
    return result ? *result : RestoreFromImage(state);
}

// --- The group ---

int32_t MainMemCheckpointContents(CheckpointState* state) {
    const bool saving = Checkpoint_IsSaving();
    const CheckpointOperation operation = Checkpoint_GetOperation(state);
    if (operation != CHECKPOINT_OPERATION_CHANGED_GROUPS &&
        operation != CHECKPOINT_OPERATION_MIGRATION) {
        return saving ? SaveContents(state) : RestoreContents(state);
    }
    // Their memory travels by other ways. That of a migration has come before the checkpoint.
    if (operation == CHECKPOINT_OPERATION_MIGRATION) {
        return Checkpoint_TransferMemoryMigrate(state);
    }
    return saving || MainMem_AllocBacking(MainMemStorage::Reserved) ? CHECKPOINT_DONE
                                                                    : CHECKPOINT_FAILED;
}

int32_t MainMemCheckpoint(CheckpointState* state, void*) {
    keptAsImage = false;
    if (!MainMemLayout_Checkpoint(state)) {
        return CHECKPOINT_FAILED;
    }
    const int32_t result = MainMemCheckpointContents(state);
    if (result >= CHECKPOINT_DONE && !Checkpoint_IsSaving()) {
        MainMemMapRegions();
    }
    return result;
}

int32_t Sync(CheckpointState* state, void* device) {
    const CheckpointOperation operation = Checkpoint_GetOperation(state);
    const CheckpointMode mode = Checkpoint_GetMode();
    if (mode == CHECKPOINT_MODE_STUNNING) {
        const bool holdsMemory = operation != CHECKPOINT_OPERATION_MIGRATION &&
                                 operation != CHECKPOINT_OPERATION_CHANGED_GROUPS;
        static_cast<Device*>(device)->checkpointBytes = holdsMemory ? MainMemNumBytes() : 0;
        return CHECKPOINT_DONE;
    }
    if (mode == CHECKPOINT_MODE_RESTORE_SYNC) {
        // The guest is about to change an image that it has taken over, which is then only its
        // memory.
        MainMem_GetPageFile()->SetKeep(false);
    }
    MainMemCptStartWorkers();
    return CHECKPOINT_DONE;
}

int32_t MainMemCptFinishPending(CheckpointState*, void*, bool cancel, bool poweringOff) {
    MainMemCpt_Finish(cancel        ? MainMemFinish::Cancel
                      : poweringOff ? MainMemFinish::PoweringOff
                                    : MainMemFinish::Complete);
    return CHECKPOINT_DONE;
}

// The guest runs on in its paging file, which must not be deleted with the failed suspend.
void MainMemRecoverFailedSuspend() {
    if (std::exchange(keptAsImage, false)) {
        MainMem_ReleaseImage();
    }
}

int32_t MainMemCptAbort(CheckpointState*, void*) {
    MainMemCpt_Finish(MainMemFinish::Abort);
    if (Checkpoint_IsSaving()) {
        MainMemRecoverFailedSuspend();
    } else if (Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORE_SYNC && MainMem_IsImageTakenOver()) {
        MainMem_GetPageFile()->SetKeep(true);  // the guest never ran in it
    }
    return CHECKPOINT_DONE;
}

}  // namespace

bool MainMem_ProtectAhead() {
    return mmCptCfg.partialLazySave && !mmCptCfg.inFile && !ConfigDB_IsEncrypted() &&
           MainMemCpt_ProtectAhead();
}

void MainMem_ForgetProtection() { MainMemCpt_ForgetPreparation(); }

void MainMem_HurryLazy() { MainMemCpt_Hurry(); }

const CheckpointGroupOps kMainMemCheckpointOps = {
    .checkpoint = MainMemCheckpoint,
    .sync = Sync,
    .finishLazy = MainMemCptFinishPending,
    .abort = MainMemCptAbort,
};
