// Disks can't be combined, deleted or tracked, and have no filters.
#include "devices/disk/awaitedCalls.h"
#include "qev/pending/pending.h"

PENDING DiskLibError DiskLib_Attach(DiskLibHandle* parent, DiskLibHandle*) {
    DiskLib_Close(parent);
    return DISKLIB_NOTSUPPORTED;
}
PENDING DiskLibError DiskLib_Combine(DiskLibHandle*, uint32_t, uint32_t, DiskLibProgressCallback) {
    return DISKLIB_NOTSUPPORTED;
}
PENDING DiskLibError DiskLib_Unlink(const std::string&, const KeySafeUserRing*) {
    return DISKLIB_NOTSUPPORTED;
}
PENDING bool DiskLib_BlockTrackIsActive(DiskLibHandle*) { return false; }
PENDING DiskLibError DiskLib_BlockTrackActivate(DiskLibHandle*) { return DISKLIB_NOTSUPPORTED; }
PENDING DiskLibError DiskLib_BlockTrackDeactivate(DiskLibHandle*) { return DISKLIB_NOTSUPPORTED; }
PENDING DiskLibError DiskLib_VDFMAttachRMWfilterIfNeeded(DiskLibHandle*) { return DISKLIB_SUCCESS; }
PENDING DiskLibError DiskLib_VDFMNotifyStun(DiskLibHandle*) { return DISKLIB_SUCCESS; }
PENDING DiskLibError DiskLib_VDFMNotifyUnstun(DiskLibHandle*) { return DISKLIB_SUCCESS; }
