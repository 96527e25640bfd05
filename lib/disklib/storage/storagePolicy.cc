// Handing policies to the object library.
#include "lib/disklib/storage/storagePolicy.h"

#include "lib/disklib/create/diskCreate.h"
#include "lib/disklib/diskHandle.h"
#include "lib/log/log.h"

namespace {

// Hands a policy to the object library for the file of a disk's top extent, once the policy is
// found to name no filters. Changing by path opens a handle, runs the change by handle and closes
// it again. The two filter calls end with the validation and store nothing.
DiskLibError DiskLibValidateFilterPolicy(const std::string& policy) {
    if (!DiskLibPolicyNamesFilters(policy)) {
        return DISKLIB_SUCCESS;
    }
    const DiskLibError error = DiskLib_MakeErrorFromFiltLib(FILTLIB_SYSTEM_ERROR);
    Log("DISKLIB-LIB_MISC   : %s: Failed to validate policy: %s (%u).\n", __func__,
        DiskLib_Err2String(error), error);
    return error;
}

}  // namespace

DiskLibError DiskLib_ChangePolicy(DiskLibHandle* handle, const std::optional<std::string>& policy,
                                  MsgList* messages) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    std::vector<DiskExtentInfo> extents;
    DISKLIB_TRY(DiskLinkGetExtentInfos(*handle->Top(), &extents));
    // The policy is set on one file, that of the first extent, so a disk of several would be
    // changed only in part.
    if (extents.size() > 1) {
        Log("DISKLIB-LIB_MISC   : %s: Multi-extent disks not supported.\n", "DiskLibChangePolicy");
        return DISKLIB_INVAL;
    }
    // An absent policy is validated as empty text but passed on below as absent, so the object
    // library can tell the two apart.
    DISKLIB_TRY(DiskLibValidateFilterPolicy(policy.value_or("")));
    return DiskLib_MakeErrorFromObjLib(
        ObjLib_SetPolicy(extents.front().fileName, policy, nullptr, nullptr, messages));
}

DiskLibError DiskLib_ChangePolicyByPath(const std::string& path,
                                        const std::optional<std::string>& policy,
                                        MsgList* messages) {
    std::unique_ptr<DiskLibHandle> handle;
    // OPEN_NOIO is enough, as only the extent's file name is needed.
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_NOIO, nullptr, &handle));
    const DiskLibError error = DiskLib_ChangePolicy(handle.get(), policy, messages);
    return DiskLibCloseAfter(std::move(handle), error);
}

DiskLibError DiskLib_ChangeFilterPolicy(DiskLibHandle* handle, const std::string& policy) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    // Tested before the policy, so shared mode refuses even one that names no filters.
    if (handle->flags & OPEN_NO_RDONLY_PARENTS) {
        Log("DISKLIB-LIB_MISC   : %s: Cannot change filter policy when disk is opened in shared "
            "mode.\n",
            __func__);
        return DISKLIB_UNSUPPORTEDFEATURE;
    }
    return DiskLibValidateFilterPolicy(policy);
}

DiskLibError DiskLib_MatchFilterPolicyWithHandle(DiskLibHandle* handle, const std::string& policy) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    // The answer depends on the policy alone: one without filters matches.
    return DiskLibValidateFilterPolicy(policy);
}
