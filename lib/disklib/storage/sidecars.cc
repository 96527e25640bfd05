// What a disk without sidecars answers.
#include "lib/disklib/storage/sidecars.h"

#include "lib/disklib/diskHandle.h"
#include "lib/log/log.h"

namespace {

// Answers sidecar calls from the handle's state and flags, without touching a file. The writable
// check builds on the readable one, so a handle with both OPEN_NOIO and OPEN_RDONLY gets NOIO.
// Calls for all sidecars end with that check, while those for one key go on to fail.
DiskLibError CheckReadable(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    return handle->flags & OPEN_NOIO ? DISKLIB_NOIO : DISKLIB_SUCCESS;
}

DiskLibError CheckWritable(DiskLibHandle* handle) {
    DISKLIB_TRY(CheckReadable(handle));
    return handle->flags & OPEN_RDONLY ? DISKLIB_RDONLY : DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLib_SidecarOpenAll(DiskLibHandle* handle) { return CheckReadable(handle); }
DiskLibError DiskLib_SidecarDeleteAll(DiskLibHandle* handle) { return CheckWritable(handle); }

DiskLibError DiskLib_SidecarCreate(DiskLibHandle* handle, const std::string& key) {
    // A writable disk gives INVAL and a read-only one RDONLY; the log names the same error that is
    // returned.
    const DiskLibError error = DiskLib_FirstError(CheckWritable(handle), DISKLIB_INVAL);
    Log("DISKLIB-LIB_SIDECAR : %s: Failed to create sidecar file for '%s', %s.\n",
        "DiskLibSidecarOpenInt", key.c_str(), DiskLib_Err2String(error));
    return error;
}

DiskLibError DiskLib_SidecarOpen(DiskLibHandle* handle, const std::string& key) {
    const DiskLibError error = DiskLib_FirstError(CheckReadable(handle), DISKLIB_FILENOTFOUND);
    Log("DISKLIB-LIB_SIDECAR : %s: Failed to open sidecar file for '%s', %s.\n",
        "DiskLibSidecarOpenInt", key.c_str(), DiskLib_Err2String(error));
    return error;
}
