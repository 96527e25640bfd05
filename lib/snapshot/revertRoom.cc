// Room on the host for what a revert writes, which is known before the present guest is given up.
#include <fcntl.h>

#include <cerrno>
#include <map>

#include "lib/disklib/create/childDisk.h"
#include "lib/disklib/diskPath.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/snapshot/snapshotInt.h"

namespace {

// A new child of the snapshot's disk. Its tables are large if the disk is.
SnapshotError AddChild(const SnapshotSession& session, const SnapshotDisk& disk,
                       std::map<std::string, uint64_t>* bytes) {
    DiskLibHandle* handle = nullptr;
    DiskLibError error =
        DiskLib_Open(session.FindDisk(disk.fileName), OPEN_NOIO | OPEN_PARENT | OPEN_RDONLY,
                     session.DiskKeys(), &handle);
    const std::unique_ptr<DiskLibHandle> parent(handle);
    const std::string path = session.Resolve(SnapshotNextChild(session, disk));
    DiskLibCreateParam param;
    uint64_t needed = 0;
    if (!DiskLib_Failed(error)) {
        error = DiskLib_InitChildCreateParam(parent.get(), path, &param);
    }
    if (!DiskLib_Failed(error)) {
        error = DiskLib_SpaceNeededForChild(parent.get(), param, &needed);
    }
    (*bytes)[DiskLibPathDirectory(path)] += needed;
    return Snapshot_ErrFromDiskLib(error);
}

// File systems can be full though they report free space, so the room is really taken. Where that
// isn't possible, their report has to do.
SnapshotError TakeRoom(const std::string& directory, uint64_t bytes, SnapshotRoom* room) {
    const int64_t reported = File_GetFreeSpace(directory, FileMissing::Fail);
    if (reported >= 0 && static_cast<uint64_t>(reported) < bytes) {
        Log("SNAPSHOT: '%s' has %ld bytes free, and %lu are needed.\n", directory.c_str(), reported,
            bytes);
        return {SNAPSHOT_E_NOSPACE};
    }
    std::string path;
    Descriptor file(File_MakeTempFileIn(directory, "room", &path));
    int error = file ? 0 : errno;
    if (file) {
        File_Unlink(path);
        error = fallocate(file.Get(), 0, 0, static_cast<off_t>(bytes)) == 0 ? 0 : errno;
    }
    if (error != 0) {
        Log("SNAPSHOT: Can't set %lu bytes aside in '%s': %s.\n", bytes, directory.c_str(),
            Err_ErrnoToString(error));
    }
    switch (error) {
        case ENOSPC:
        case EDQUOT:
            return {SNAPSHOT_E_NOSPACE};
        case EACCES:
        case EPERM:
        case EROFS:
            return {SNAPSHOT_E_NOPERM};
        default:
            room->push_back(std::move(file));
            return {};
    }
}

}  // namespace

SnapshotError SnapshotTakeRoomForRevert(const SnapshotSession& session,
                                        const SnapshotRecord& record,
                                        const SnapshotSavedConfig& saved, SnapshotRoom* room) {
    constexpr uint64_t kMargin = 1 << 20;  // for the configuration, and for directories
    const int64_t database = File_GetSizeByPath(Snapshot_GetDatabasePath(session.machine));
    std::map<std::string, uint64_t> bytes;
    bytes[session.directory] = kMargin + saved.config.size() + saved.nvram.value_or("").size() +
                               static_cast<uint64_t>(std::max<int64_t>(database, 0));
    for (const SnapshotDisk& disk : record.disks) {
        SNAPSHOT_TRY(AddChild(session, disk, &bytes));
    }
    for (const auto& [directory, needed] : bytes) {
        SNAPSHOT_TRY(TakeRoom(directory, needed, room));
    }
    return {};
}
