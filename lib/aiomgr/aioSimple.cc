#include "lib/aiomgr/aioSimple.h"

#include <atomic>
#include <cerrno>

#include "lib/aiomgr/aioFile.h"
#include "lib/log/log.h"

namespace {

// Since the manager's start, over all files.
struct Counters {
    std::atomic<int32_t> opens = 0, reads = 0, writes = 0, ioctls = 0;
    std::atomic<int64_t> bytesRead = 0, bytesWritten = 0;
};
Counters counters;

bool Init() { return true; }

void Exit() {
    if (counters.opens != 0) {
        Log("AIOMGR-S : stat o=%d r=%d w=%d i=%d br=%ld bw=%ld\n", counters.opens.load(),
            counters.reads.load(), counters.writes.load(), counters.ioctls.load(),
            counters.bytesRead.load(), counters.bytesWritten.load());
    }
    for (auto* count : {&counters.opens, &counters.reads, &counters.writes, &counters.ioctls}) {
        *count = 0;
    }
    counters.bytesRead = 0;
    counters.bytesWritten = 0;
}

AIOMgrError Open(const std::string& path, uint32_t accessFlags, FileIOAction action,
                 AIOHandle** handle) {
    counters.opens++;
    auto opened = std::make_unique<AIOFile>();
    const FileIOResult result = FileIO_Open(&opened->file, path, accessFlags, action);
    if (result != FIO_SUCCESS) {
        return AIOMgr_ErrorFromFileIO(result);
    }
    *handle = opened.release();
    return AIOMGR_SUCCESS;
}

AIOMgrError Close(AIOHandle* handle) {
    const std::unique_ptr<AIOFile> closed(static_cast<AIOFile*>(handle));
    return AIOMgr_ErrorFromFileIO(FileIO_Close(&closed->file));
}

AIOMgrError Answer(AIOMgrCompletionFn done, void* clientData, uint32_t id, uint64_t bytes,
                   AIOMgrError result) {
    if (done == nullptr) {
        return result;
    }
    done(clientData, id, bytes, result);
    return AIOMGR_PENDING;
}

AIOMgrError Queue(AIOHandle* handle, const AIORequest& request) {
    (request.write ? counters.writes : counters.reads)++;
    (request.write ? counters.bytesWritten : counters.bytesRead) +=
        static_cast<int64_t>(request.size);
    // At the offset, also for direct I/O: threads share the file's position.
    size_t moved = 0;
    const AIOMgrError result =
        AIOMgr_ErrorFromFileIO((request.write ? FileIO_Pwritev : FileIO_Preadv)(
            static_cast<AIOFile*>(handle)->file, request.entries, request.offset, request.size,
            &moved));
    return Answer(request.done, request.clientData, request.id, moved, result);
}

AIOMgrError Ioctl(AIOHandle* handle, uint64_t request, void* argument, uint32_t id,
                  AIOMgrCompletionFn done, void* clientData) {
    counters.ioctls++;
    const AIOMgrError result =
        AIOFile_Ioctl(static_cast<AIOFile*>(handle)->file, request, argument);
    return Answer(done, clientData, id, 0, result);
}

AIOMgrError GetFD(AIOHandle* handle, int* fd) {
    *fd = static_cast<AIOFile*>(handle)->file.fd.Get();
    return AIOMGR_SUCCESS;
}

}  // namespace

const AIOMgrInterface gSimpleAIOMgrInterface = {
    .name = "Simple",
    .init = Init,
    .exit = Exit,
    .open = Open,
    .close = Close,
    .queue = Queue,
    .ioctl = Ioctl,
    .wait = [](AIOHandle*, std::span<const uint32_t>) { return false; },
    .getSize = AIOFile_GetSize,
    .truncate = AIOFile_Truncate,
    .sync = AIOFile_Sync,
    .isAsync = [](AIOHandle*) { return false; },
    .forceSyncMode = [](AIOHandle*, bool) {},
    .supportsFileSize = AIOFile_SupportsFileSize,
    .getAllocSize = AIOFile_GetAllocSize,
    .getAccessFlags = AIOFile_GetAccessFlags,
    .getFD = GetFD,
};
