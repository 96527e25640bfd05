// Calls of the disk library that it doesn't have yet; qev/pending/diskJobs.cc defines them.
#pragma once

#include "lib/disklib/diskLib.h"

DiskLibError DiskLib_Attach(DiskLibHandle* parent, DiskLibHandle* child);
DiskLibError DiskLib_Combine(DiskLibHandle* handle, uint32_t first, uint32_t count,
                             DiskLibProgressCallback progress);
DiskLibError DiskLib_Unlink(const std::string& path, const KeySafeUserRing* ring);
bool DiskLib_BlockTrackIsActive(DiskLibHandle* handle);
DiskLibError DiskLib_BlockTrackActivate(DiskLibHandle* handle);
DiskLibError DiskLib_BlockTrackDeactivate(DiskLibHandle* handle);
DiskLibError DiskLib_VDFMAttachRMWfilterIfNeeded(DiskLibHandle* handle);
DiskLibError DiskLib_VDFMNotifyStun(DiskLibHandle* handle);
DiskLibError DiskLib_VDFMNotifyUnstun(DiskLibHandle* handle);
