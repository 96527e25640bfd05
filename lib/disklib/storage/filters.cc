// What a host without a filter manager answers.
#include "lib/disklib/storage/filters.h"

#include "lib/disklib/diskHandle.h"
#include "lib/log/log.h"

namespace {

// Checks the handle of each filter call that attaches, detaches or controls, then refuses any name
// it was given. Attaching all reads the recorded list from the disk's database and hands it to the
// plain attach, so both paths share one answer. The stun notices and the last call check the
// handle alone and ignore its flags.
DiskLibError CheckOpenForIO(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    return handle->flags & OPEN_NOIO ? DISKLIB_INVAL : DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLib_VDFMFilterAttach(DiskLibHandle* handle, const std::string& list) {
    DISKLIB_TRY(CheckOpenForIO(handle));
    const std::vector<std::string> names = DiskLibDBSplitList(list, ',');
    // With no names there is nothing to attach, so the request counts as met.
    if (names.empty()) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LIB_VDFM   : %s: Filter name %s is invalid.\n", "DiskLibVDFMFilterAttachOne",
        names.front().c_str());
    return DISKLIB_INVAL;
}

DiskLibError DiskLib_VDFMFilterAttachAll(DiskLibHandle* handle) {
    DISKLIB_TRY(CheckOpenForIO(handle));
    std::optional<std::string> list;
    // A failed read ends the call here; a missing entry is no failure and goes on as an empty
    // list.
    DISKLIB_TRY(DiskLib_DBGet(handle, DDB_KM_FILTERS, DiskLibDBRule::Lenient, &list));
    return DiskLib_VDFMFilterAttach(handle, list.value_or(""));
}

DiskLibError DiskLib_VDFMFilterDetach(DiskLibHandle* handle, const std::string& list) {
    DISKLIB_TRY(CheckOpenForIO(handle));
    const std::vector<std::string> names = DiskLibDBSplitList(list, ',');
    for (const std::string& name : names) {
        Log("DISKLIB-LIB_VDFM   : %s: Filter %s is not attached.\n", "DiskLibVDFMFilterDetachOne",
            name.c_str());
    }
    // Each name is logged but one error is returned: "a,b" gives two log lines and a single INVAL.
    return names.empty() ? DISKLIB_SUCCESS : DISKLIB_INVAL;
}

DiskLibError DiskLib_VDFMFilterControl(DiskLibHandle* handle, const std::string& name) {
    DISKLIB_TRY(CheckOpenForIO(handle));
    Log("DISKLIB-LIB_VDFM   : %s: Filter %s not found.\n", __func__, name.c_str());
    return DISKLIB_INVAL;
}

DiskLibError DiskLib_VDFMFilterDetachAll(DiskLibHandle* handle, DiskLibFilterRecord record) {
    DISKLIB_TRY(CheckOpenForIO(handle));
    const DiskLibError error = record == DiskLibFilterRecord::Remove
                                   ? DiskLib_DBRemove(handle, DDB_KM_FILTERS)
                                   : DISKLIB_SUCCESS;
    // A failed removal shows in the log alone, since the answer is the same with or without it.
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_VDFM   : %s: DiskLibDBRemove on %s failed: %s (0x%x).\n", __func__,
            DDB_KM_FILTERS, DiskLib_Err2String(error), error);
    }
    return DISKLIB_UNSUPPORTEDFEATURE;
}

bool DiskLib_VDFMIsFiltering(DiskLibHandle*) { return false; }

DiskLibError DiskLib_VDFMNotifyStun(DiskLibHandle* handle) { return DiskLibCheckHandle(handle); }
DiskLibError DiskLib_VDFMNotifyUnstun(DiskLibHandle* handle) { return DiskLibCheckHandle(handle); }
DiskLibError DiskLib_VDFMAttachRMWfilterIfNeeded(DiskLibHandle* handle) {
    return DiskLibCheckHandle(handle);
}
