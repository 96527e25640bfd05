#include "lib/disklib/plugin/nasOffload.h"

DiskLibError DiskLibNas_Clone(const std::string&, const std::string&, uint32_t, DiskLibProgress*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLibNas_QueryPath(const std::string&, uint32_t* capabilities) {
    *capabilities &= ~(DISKLIB_NAS_CLONE | DISKLIB_NAS_RESERVE_SPACE | DISKLIB_NAS_STATISTICS);
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_QueryNasPath(const std::string& path, bool* capable, bool* clones) {
    uint32_t capabilities = 0;
    const DiskLibError error = DiskLibNas_QueryPath(path, &capabilities);
    *capable = (capabilities & (DISKLIB_NAS_CLONE | DISKLIB_NAS_RESERVE_SPACE)) != 0;
    *clones = (capabilities & DISKLIB_NAS_CLONE) != 0;
    return error;
}
