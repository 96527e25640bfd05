// Settings for memory images, and opening them.
#include "devices/mainmem/imageFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "devices/mainmem/mainMemInt.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/file/fileReplacement.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/hwversionQEV.h"

// Reads the settings for checkpoint memory images into one shared structure, and creates, opens,
// commits and discards the images through ObjLib. MainMemCptInit must succeed before lazy
// transfers, which divide memory by `blockPages`. Creating and opening both take the key ring from
// the configuration, so the image follows the machine's encryption. An image that has been written
// ends with a commit, or with a discard if it can't be completed.
MainMemCptConfig mmCptCfg;

namespace {

// How the image of an encrypted machine is kept.
bool IsCompressedWithoutMAC() {
    // Creating and opening ask the same setting, so that an image made without hashes is also
    // accepted when it is read back.
    return HWVersionQEV_ConfigGetBool("mainMem.save.compressEncryptedVmem");
}

// The answer is always false, so that a caller can add the user's message and fail in one
// statement.
bool Refuse(const char* setting, int32_t value) {
    Msg_AppendFormatted("@&!*@*@(msg.mainMem.badSetting)The setting \"%s\" can't be %d.\n", setting,
                        value);
    return false;
}

}  // namespace

bool MainMemCptInit() {
    const int32_t blockPages = ConfigDB_GetInt32(32, "mainMem.ioBlockPages");
    const int32_t batchBlocks = ConfigDB_GetInt32(4, "mainMem.ioBlockMult");
    const int32_t waitMs = ConfigDB_GetInt32(50, "mainMem.ioWait");
    const int32_t numWorkers = ConfigDB_GetInt32(1, "mainMem.numWorkers");
    // The sign is tested before the cast, which would turn a negative number into a huge one. A
    // remainder would leave pages in no block, and a transfer would never count as finished. With
    // 32 pages to a block, 262144 pages (1 GiB) make 8192 blocks.
    if (blockPages <= 0 || MainMemNumPages() % static_cast<uint64_t>(blockPages) != 0) {
        Log("MainMem: Failed to set IO block size (%d pages).\n", blockPages);
        return Refuse("mainMem.ioBlockPages", blockPages);
    }
    // The workers take a remainder by this number, so zero can't be allowed.
    if (batchBlocks <= 0) {
        Log("MainMem: Failed to set IO block multiple (%d).\n", batchBlocks);
        return Refuse("mainMem.ioBlockMult", batchBlocks);
    }
    // Zero is fine here: the workers then don't pause.
    if (waitMs < 0) {
        Log("MainMem: Failed to set IO wait (%d ms).\n", waitMs);
        return Refuse("mainMem.ioWait", waitMs);
    }
    if (numWorkers <= 0) {
        Log("MainMem: Failed to set worker count (%d).\n", numWorkers);
        return Refuse("mainMem.numWorkers", numWorkers);
    }
    // Assigned only when all four numbers have passed, so a refused setting leaves the structure
    // as it was.
    mmCptCfg = {
        .partialLazyRestore = ConfigDB_GetBool(true, "mainMem.partialLazyRestore"),
        .partialLazySave = ConfigDB_GetBool(true, "mainMem.partialLazySave"),
        .bufferedSave = ConfigDB_GetBool(true, "mainMem.bufferedSave"),
        .writeZeros = ConfigDB_GetBool(false, "mainMem.writeZeros"),
        .inFile = !HWVersionQEV_ConfigGetBool("mainMem.save.vmem") && !ConfigDB_IsEncrypted(),
        .prefetchMB = ConfigDB_GetInt32(-1, "mainMem.prefetchMB"),
        .ioWaitMs = static_cast<uint32_t>(waitMs),
        .blockPages = static_cast<uint64_t>(blockPages),
        .batchBlocks = static_cast<uint32_t>(batchBlocks),
        .numWorkers = static_cast<uint32_t>(numWorkers),
    };
    Log("MainMem: CPT Host WZ=%d PF=%d D=%d\n", mmCptCfg.writeZeros, mmCptCfg.prefetchMB,
        mmCptCfg.inFile);
    Log("MainMem: CPT PLS=%d PLR=%d BS=%d BlkP=%u Mult=%d W=%d\n", mmCptCfg.partialLazySave,
        mmCptCfg.partialLazyRestore, mmCptCfg.bufferedSave, static_cast<uint32_t>(blockPages),
        batchBlocks, waitMs);
    return true;
}

ObjLibError MainMemImage_Create(const std::string& path, OwnedObject* image) {
    // The calls below get a pointer into this copy, which therefore has to live until they return.
    const std::optional<KeySafeUserRing> keyRing = ConfigDB_GetKeySafeCopy();
    ObjLibExtensions extensions;
    if (keyRing && IsCompressedWithoutMAC()) {
        extensions = {{"encfile.compressed", "true"}, {"encfile.nosha", "true"}};
    }
    // Otherwise creating the image would empty the file that the link points to.
    File_UnlinkIfSymbolicLink(path);
    return ObjLib_CreateAndOpenEx(
        path, FIO_ACT_CREATE_EMPTY, FIO_READ | FIO_WRITE, S_IRUSR | S_IWUSR, OBJCLASS_VMEM, 0,
        std::nullopt, keyRing ? &*keyRing : nullptr, extensions.empty() ? nullptr : &extensions,
        nullptr, image->Out());
}

ObjLibError MainMemImage_Open(const std::string& path, OwnedObject* image) {
    const std::optional<KeySafeUserRing> keyRing = ConfigDB_GetKeySafeCopy();
    return ObjLib_Open({.path = path,
                        .keyRing = keyRing ? &*keyRing : nullptr,
                        .objClass = OBJCLASS_VMEM,
                        .allowUnauthenticated = IsCompressedWithoutMAC()},
                       image->Out());
}

ObjLibError MainMemImage_Commit(OwnedObject* image) {
    const ObjLibError synced = ObjLib_Sync(image->Get());
    // Closes even after a failed sync, so that the image doesn't stay open. The sync's error comes
    // first in the answer.
    const ObjLibError closed = image->Close();
    return ObjLib_Failed(synced) ? synced : closed;
}

void MainMemImage_Discard(const std::string& path, OwnedObject* image) {
    static_cast<void>(image->Close());
    File_UnlinkIfExists(path);
}

void MainMemImage_StartWriteback(const OwnedObject& image, uint64_t offset, uint64_t bytes) {
    if (const int file = ObjLib_GetPosixFD(image.Get()); file >= 0) {
        // This starts the writing without waiting for its end, and its result isn't needed: only
        // the sync in MainMemImage_Commit makes the image durable.
        sync_file_range(file, static_cast<off_t>(offset), static_cast<off_t>(bytes),
                        SYNC_FILE_RANGE_WRITE);
    }
}
