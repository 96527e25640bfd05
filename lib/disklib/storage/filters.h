// I/O filters in the path of an open disk.
//
// They need a filter manager, which only the bare-metal hypervisor has. Here no name is a filter's:
// nothing is ever attached, and a disk that records filters doesn't open for I/O, since only they
// might know how to read it.
#pragma once

#include <string>

#include "lib/disklib/diskLib.h"

// Lists are names separated by commas. These answer INVAL for a handle with OPEN_NOIO, and for any
// name.
[[nodiscard]] DiskLibError DiskLib_VDFMFilterAttach(DiskLibHandle* handle, const std::string& list);
[[nodiscard]] DiskLibError DiskLib_VDFMFilterAttachAll(DiskLibHandle* handle);  // those recorded
[[nodiscard]] DiskLibError DiskLib_VDFMFilterDetach(DiskLibHandle* handle, const std::string& list);
[[nodiscard]] DiskLibError DiskLib_VDFMFilterControl(DiskLibHandle* handle,
                                                     const std::string& name);
// UNSUPPORTEDFEATURE; the record is removed all the same when that is asked for.
enum class DiskLibFilterRecord { Keep, Remove };
[[nodiscard]] DiskLibError DiskLib_VDFMFilterDetachAll(DiskLibHandle* handle,
                                                       DiskLibFilterRecord record);

bool DiskLib_VDFMIsFiltering(DiskLibHandle* handle);

// The machine stops and goes on. These succeed.
DiskLibError DiskLib_VDFMNotifyStun(DiskLibHandle* handle);
DiskLibError DiskLib_VDFMNotifyUnstun(DiskLibHandle* handle);
// No storage of this host needs partial blocks to be read before they are written.
DiskLibError DiskLib_VDFMAttachRMWfilterIfNeeded(DiskLibHandle* handle);
