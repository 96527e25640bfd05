/*
 * Turns a handle back into the open file behind it, asks the file layer for the operation and
 * translates the outcome into an AIOMgrError. Nothing is kept between calls. Failures that are
 * explained by errno are translated directly after the failing call, before anything else can
 * overwrite it.
 */
#include "lib/aiomgr/aioFile.h"

#include <sys/ioctl.h>

#include <cerrno>
#include <optional>

#include "lib/misc/host/id.h"

namespace {

// The cast is unchecked, so these functions may only be put in the tables of managers whose
// handles are AIOFile.
const FileIODescriptor& FileOf(const AIOHandle* handle) {
    return static_cast<const AIOFile*>(handle)->file;
}

}  // namespace

AIOMgrError AIOFile_GetSize(AIOHandle* handle, uint64_t* size) {
    const int64_t bytes = FileIO_GetSize(FileOf(handle));
    if (bytes < 0) {
        return AIOMgr_ErrorFromErrno(errno);
    }
    *size = static_cast<uint64_t>(bytes);
    return AIOMGR_SUCCESS;
}

AIOMgrError AIOFile_Truncate(AIOHandle* handle, uint64_t length) {
    return FileIO_Truncate(FileOf(handle), static_cast<int64_t>(length))
               ? AIOMGR_SUCCESS
               : AIOMgr_ErrorFromErrno(errno);
}

AIOMgrError AIOFile_Sync(AIOHandle* handle) {
    return AIOMgr_ErrorFromFileIO(FileIO_Sync(FileOf(handle)));
}

bool AIOFile_SupportsFileSize(AIOHandle* handle, uint64_t size) {
    return FileIO_SupportsFileSize(FileOf(handle), static_cast<int64_t>(size));
}

AIOMgrError AIOFile_GetAllocSize(AIOHandle* handle, uint64_t* logicalSize,
                                 uint64_t* allocatedSize) {
    int64_t logical, allocated;
    const FileIOResult result = FileIO_GetAllocSize(FileOf(handle), &logical, &allocated);
    if (result != FIO_SUCCESS) {
        return AIOMgr_ErrorFromFileIO(result);
    }
    // Either pointer may be null if the caller needs only the other size.
    if (logicalSize != nullptr) {
        *logicalSize = static_cast<uint64_t>(logical);
    }
    if (allocatedSize != nullptr) {
        *allocatedSize = static_cast<uint64_t>(allocated);
    }
    return AIOMGR_SUCCESS;
}

AIOMgrError AIOFile_GetAccessFlags(AIOHandle* handle, uint32_t* flags) {
    *flags = FileIO_GetFlags(FileOf(handle));
    return AIOMGR_SUCCESS;
}

AIOMgrError AIOFile_Ioctl(const FileIODescriptor& file, uint64_t request, void* argument) {
    // Stays empty unless the file was opened with the flag; otherwise it spans the ioctl. The
    // return value is computed before its destructor runs, so errno is still that of the ioctl.
    std::optional<RootScope> root;
    if (file.flags & AIO_ROOT_IOCTL) {
        root.emplace();
    }
    const int result = ioctl(file.fd.Get(), request, argument);
    // A result of 3 becomes the success kind with 3 as sub-error, so callers must compare the
    // kind, not the whole value.
    return result < 0 ? AIOMgr_ErrorFromErrno(errno)
                      : AIOMgr_Error(AIOMGR_KIND_SUCCESS, static_cast<uint64_t>(result));
}
