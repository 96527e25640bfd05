// Formats that descriptors and paths can name, and that need something which this system doesn't
// have: a network block client, the image library of a backup product, a cluster file system. Each
// refuses in its own way.
#include "lib/disklib/common/extentFormats.h"
#include "lib/disklib/openFlags.h"
#include "lib/log/log.h"
#include "lib/misc/nbdErr.h"

namespace {

DiskLibError NbdExtentOpen(const DiskExtentOpenParams&, std::string_view, const std::string&,
                           std::unique_ptr<DiskExtent>*) {
    return DiskLib_MakeError(DISKLIB_NBD, NBD_ERR_NOT_IMPLEMENTED);
}

// The line may hold a password, so it is never logged.
DiskLibError BackupExtentOpen(const DiskExtentOpenParams& params, std::string_view,
                              const std::string&, std::unique_ptr<DiskExtent>*) {
    return DiskLib_MakeError(
        DISKLIB_THIRDPARTY, (params.flags & OPEN_RDONLY) == 0 ? V2I_NO_WRITE : V2I_NOT_IMPLEMENTED);
}

DiskLibError KlfsExtentOpen(const DiskExtentOpenParams&, std::string_view, const std::string&,
                            std::unique_ptr<DiskExtent>*) {
    Warning("KlfsExtentOpen: Klfs not supported on this product.\n");
    return DISKLIB_NOTSUPPORTED;
}

}  // namespace

const DiskExtentInterface nbdExtentInterface = {
    .name = "nbd",
    .open = NbdExtentOpen,
};

const DiskExtentInterface backupExtentInterface = {
    .name = "v2i",
    .open = BackupExtentOpen,
};

const DiskExtentInterface clusterExtentInterface = {
    .name = "klfsSparse",
    .open = KlfsExtentOpen,
    .checkCreateParam = [](const DiskLibExtentCreateParam&) { return DISKLIB_NOTSUPPORTED; },
};
