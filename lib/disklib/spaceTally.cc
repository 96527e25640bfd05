// Sums of space by file system.
#include "lib/disklib/spaceTally.h"

#include <algorithm>

#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/objlib/objLib.h"

// A file system has one entry, which keeps the path of the first file that was added there; later
// files only add their sectors.
void DiskLibAddSpaceNeeded(DiskLibSpaceNeededList* list, const std::string& path,
                           uint64_t sectors) {
    const std::optional<std::string> fileSystem = File_GetBlockDevice(path);
    if (!fileSystem) {
        Warning("DISKLIB-LIB_SIZE   : Unable to get file system ID for filename \"%s\"\n",
                path.c_str());
        // The list stays as it was, so the sums lack this file's sectors.
        return;
    }
    const auto found = std::ranges::find(*list, *fileSystem, &DiskLibSpaceNeeded::fileSystem);
    if (found == list->end()) {
        list->push_back({*fileSystem, path, sectors});
    } else {
        found->sectors += sectors;
    }
}

void DiskLibAddSpaceUsed(DiskLibSpaceUsedList* list, const std::string& name, uint64_t bytes) {
    const auto found = std::ranges::find(*list, name, &DiskLibSpaceUsed::name);
    if (found == list->end()) {
        list->push_back({name, bytes});
    } else {
        found->bytes += bytes;
    }
}

// Bytes under a name that both lists have are added up: a=5 merged into a=2, b=1 gives a=7, b=1.
void DiskLibMergeSpaceUsed(const DiskLibSpaceUsedList& from, DiskLibSpaceUsedList* into) {
    for (const DiskLibSpaceUsed& used : from) {
        DiskLibAddSpaceUsed(into, used.name, used.bytes);
    }
}

// A failure of any kind counts as a no.
bool DiskLibFSSupportsSize(const std::string& path, uint64_t bytes) {
    return !ObjLib_Failed(ObjLib_SupportsSize(path, bytes));
}
