// Paths of saved states.
#include "lib/snapshot/snapshotPaths.h"

#include "lib/file/file.h"

std::string Snapshot_MemFileName(const std::string& stateFile) {
    return File_ReplaceExtension(stateFile, ".vmem", {".vmss", ".vmsn"});
}

std::optional<std::string> Snapshot_MakeFullPath(const std::string& name,
                                                 const std::string& workingDir,
                                                 const std::string& configDir) {
    const std::string directory =
        File_IsFullPath(workingDir) ? workingDir : File_PathJoin(configDir, workingDir);
    return File_FullPath(File_PathJoin(directory, name));
}

bool Snapshot_IsRedoLogName(std::string_view path) {
    constexpr size_t kUniqueLength = sizeof kSnapshotRedoUniquePart - 1;
    return path.size() > kUniqueLength &&
           path.substr(0, path.size() - kUniqueLength).ends_with(kSnapshotRedoMark);
}
