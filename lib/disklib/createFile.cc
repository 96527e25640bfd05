// The permissions of new files.
#include "lib/disklib/createFile.h"

#include "lib/disklib/diskLibOptions.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

namespace {

// Creates files and objects with a mode chosen by the option createFileFunc. DiskLibCreateFile
// builds the parameters from a path and passes them to DiskLibCreateObjectWithPerms, which has
// ChooseMode fill in the mode before the object is created and converts the error afterwards.
constexpr mode_t kOwnerOnly = 0600;
constexpr mode_t kEverybody = 0666;

void ChooseMode(ObjLibCreateParams* params, const std::string& hint) {
    // Set before the hint is tried, so cloning without a usable hint falls back to 0600. The 0666
    // is meant to be narrowed by the process's umask.
    params->mode =
        diskLibMiscOptions.createFileFunc == DISKLIB_CREATE_POSIX_UMASK ? kEverybody : kOwnerOnly;
    if (diskLibMiscOptions.createFileFunc != DISKLIB_CREATE_POSIX_CLONE) {
        return;
    }
    uint32_t mode;
    if (!hint.empty() && File_GetFilePermissions(hint, &mode)) {
        // The mask drops execute and set-ID bits: 0755 becomes 0644.
        params->mode = mode & kEverybody;
        params->setMode = true;
    } else {
        Log("DISKLIB-LIB_CREATE   : Cannot get file permission (hint '%s'), using default\n",
            hint.empty() ? "<none>" : hint.c_str());
    }
}

}  // namespace

DiskLibError DiskLibCreateObjectWithPerms(ObjLibCreateParams* params,
                                          const std::string& permissionHint) {
    ChooseMode(params, permissionHint);
    const ObjLibError error = ObjLib_Create(params);
    if (ObjLib_Failed(error)) {
        Log("DISKLIB-LIB_CREATE   : Cannot create the requested object : %s (%lu)\n",
            ObjLib_Err2String(error), static_cast<uint64_t>(error));
    }
    return DiskLib_MakeErrorFromObjLib(error);
}

DiskLibError DiskLibCreateFile(const std::string& path, const ObjLibExtParams* objParams,
                               const std::string& permissionHint, DiskLibExisting existing) {
    ObjLibCreateParams params = {
        .path = path,
        .action = existing == DiskLibExisting::Replace ? FIO_ACT_CREATE_EMPTY : FIO_ACT_CREATE_NEW,
    };
    if (objParams != nullptr) {
        params.extParams = *objParams;
    }
    return DiskLibCreateObjectWithPerms(&params, permissionHint);
}
