/*
 * Builds and applies the records that say how an object is stored, joining the fields common to
 * all back-ends with what a single back-end adds. The making calls fill a local record, let the
 * back-end's hook amend it, and hand it over at the end, so that a failure leaves default values
 * in the output. The back-end is found by type, or by path for an existing object; one without a
 * hook for making or reading records is passed over. Setting goes through SetInBackend, and
 * ObjLib_SetExtParams around it settles who runs the completion, while a list may go to its
 * back-end as a whole.
 */
#include "lib/objlib/objLibParams.h"

#include <algorithm>

#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/objlib/objLibInt.h"
#include "lib/user/msgList.h"

namespace {

// The extension that ObjLib_UpdateVmId looks up in the source's record and writes into the
// destination's.
constexpr char kVmIdKey[] = "kemb.ZRV_VmID";

// Turns a bad call down before a back-end is chosen. It leaves the completion alone when it does
// so: ObjLib_SetExtParams tells from the answer that nobody has run it yet.
ObjLibError SetInBackend(const std::string& path, uint32_t fields, const ObjLibExtParams& params,
                         const ObjLibExtensions* backendParams,
                         const ObjLibSetCompletion* completion, MsgList* messages) {
    if (!ObjLibIsInitialized()) {
        return OBJLIB_UNINITIALIZED;
    }
    if (path.empty()) {
        return OBJLIB_INVALID_ID;
    }
    // A call that selects no field is an error, not a success without effect.
    if (fields == 0) {
        return OBJLIB_INVALID;
    }
    const auto set = ObjLib_GetOps(ObjLibTypeOfPath(path)).setExtParams;
    return set != nullptr ? set(path, fields, params, backendParams, completion, messages)
                          : OBJLIB_UNSUPPORTED;
}

}  // namespace

// The log line carries `caller`, so pass `__func__` to have it name the refusing call and not this
// helper.
bool ObjLibCheckType(const char* caller, ObjLibType type) {
    if (!ObjLib_IsValidObjType(type)) {
        Log("OBJLIB-LIB: %s: Invalid object type.\n", caller);
        return false;
    }
    return true;
}

// Meant for a type that has passed ObjLibCheckType: the || in ObjLib_CreateExtParams skips this
// check after a bad type.
bool ObjLibCheckClass(const char* caller, ObjLibClass objClass, ObjLibType type) {
    if (!ObjLib_IsObjClassSupported(objClass, type)) {
        Log("OBJLIB-LIB: %s: Invalid object class.\n", caller);
        return false;
    }
    return true;
}

ObjLibError ObjLib_CreateExtParams(const std::string& containerPath, ObjLibType type,
                                   ObjLibClass objClass, uint32_t creationArgument,
                                   const std::optional<std::string>& policy,
                                   const ObjLibExtensions* backendParams, ObjLibExtParams* params) {
    // Copied before *params is reset, so `containerPath` and `policy` may be parts of the very
    // record that is to be filled.
    ObjLibExtParams made = {.policy = policy,
                            .type = type,
                            .objClass = objClass,
                            .creationArgument = creationArgument,
                            .containerPath = containerPath};
    *params = {};
    if (!ObjLibIsInitialized()) {
        return OBJLIB_UNINITIALIZED;
    }
    if (!ObjLibCheckType(__func__, type) || !ObjLibCheckClass(__func__, objClass, type)) {
        return OBJLIB_INVALID;
    }
    // The hook finds the common fields already set and may change them. Without a hook they are
    // the whole result, and `backendParams` goes unread.
    if (const auto add = ObjLib_GetOps(type).createExtParams) {
        if (const ObjLibError error = add(made.containerPath, backendParams, &made);
            ObjLib_Failed(error)) {
            Log("OBJLIB-LIB: %s : Failed to set params in the backend : %s %lu\n", __func__,
                ObjLib_Err2String(error), error);
            return error;
        }
    }
    *params = std::move(made);
    return OBJLIB_SUCCESS;
}

// `source` and `copy` may be one record, because *copy is written only after the last use of
// `source`.
ObjLibError ObjLib_CopyExtParams(const ObjLibExtParams& source, ObjLibExtParams* copy) {
    ObjLibExtParams made = {.policy = source.policy,
                            .type = source.type,
                            .objClass = source.objClass,
                            .creationArgument = source.creationArgument,
                            .requestedId = source.requestedId};
    ObjLibError error = ObjLibIsInitialized() ? OBJLIB_SUCCESS : OBJLIB_UNINITIALIZED;
    if (const auto add = ObjLib_GetOps(source.type).copyExtParams) {
        if (error = add(source, &made); ObjLib_Failed(error)) {
            Log("OBJLIB-LIB: %s : Failed to copy obj params : %s (%lu)\n", __func__,
                ObjLib_Err2String(error), error);
        }
    }
    *copy = ObjLib_Failed(error) ? ObjLibExtParams() : std::move(made);
    return error;
}

// The policy is settled in this order: one given by the caller wins; a source of another type, or
// without a policy, passes none on; otherwise the devices of both paths decide, or
// OBJLIB_CLONE_OBJECT_ONLY does. The creation argument isn't taken from the source but starts at
// 0. *clone is reset first, so neither `source` nor `policy` may be part of it.
ObjLibError ObjLib_CloneExtParams(const ObjLibExtParams& source, const std::string& sourcePath,
                                  const std::string& destinationPath, ObjLibType type,
                                  ObjLibClass objClass, const std::optional<std::string>& policy,
                                  const ObjLibExtensions* backendParams, uint32_t flags,
                                  ObjLibExtParams* clone) {
    *clone = {};
    if (!ObjLibIsInitialized()) {
        return OBJLIB_UNINITIALIZED;
    }
    if (!ObjLib_IsObjClassSupported(objClass, type)) {
        return OBJLIB_INVALID;
    }
    const bool objectOnly = (flags & OBJLIB_CLONE_OBJECT_ONLY) != 0;
    // The flag says that there are no files to compare, so even one path contradicts it.
    if (objectOnly && (!sourcePath.empty() || !destinationPath.empty())) {
        Log("OBJLIB-LIB: %s: File names and object only clone cannot be combined.\n", __func__);
        return OBJLIB_INVALID;
    }
    ObjLibExtParams made = {.policy = policy, .type = type, .objClass = objClass};
    // A source without a policy leaves nothing to decide, so the devices aren't asked for.
    if (type == source.type && !policy && source.policy) {
        // Without paths there is no device to ask about, and the policy is inherited as it is.
        bool inherits = objectOnly;
        if (!objectOnly) {
            const auto from = File_GetBlockDevice(sourcePath);
            const auto to = File_GetBlockDevice(destinationPath);
            // Reached only while a policy is waiting to be inherited. An OBJTYPE_ZELK clone with a
            // policy of its own, or from a source without one, never gets here and isn't refused.
            if (type == OBJTYPE_ZELK || !from || !to) {
                Log("OBJLIB-LIB: %s: Failed to get the file system unique id.\n", __func__);
                return OBJLIB_INVALID;
            }
            inherits = from == to;
        }
        // With "p" at the source, a clone on the same device gets "p" and one on another device
        // gets none. The hook below still sees the record and may change that.
        made.policy = inherits ? source.policy : std::nullopt;
    }
    // Runs after the policy is settled. The hook is given the destination's path but not the
    // source's.
    if (const auto add = ObjLib_GetOps(type).cloneExtParams) {
        if (const ObjLibError error = add(source, destinationPath, backendParams, flags, &made);
            ObjLib_Failed(error)) {
            Log("OBJLIB-LIB: %s : Failed to clone params in the backend : %s %lu\n", __func__,
                ObjLib_Err2String(error), error);
            return error;
        }
    }
    *clone = std::move(made);
    return OBJLIB_SUCCESS;
}

ObjLibError ObjLib_GetExtParams(const std::string& path, const std::string& directory,
                                ObjLibExtParams* params) {
    return ObjLib_GetExtParamsEx(path, directory, OBJCLASS_GENERIC, params);
}

// The class in the record is the one that the caller asked with, unless the hook replaces it.
// Without a hook, type and class are all that the record tells about the object.
ObjLibError ObjLib_GetExtParamsEx(const std::string& path, const std::string& directory,
                                  ObjLibClass objClass, ObjLibExtParams* params) {
    *params = {};
    if (!ObjLibIsInitialized()) {
        return OBJLIB_UNINITIALIZED;
    }
    if (path.empty()) {
        return OBJLIB_INVALID_ID;
    }
    ObjLibExtParams made = {.type = ObjLibTypeOfPath(path), .objClass = objClass};
    if (const auto add = ObjLib_GetOps(made.type).getExtParams) {
        if (const ObjLibError error = add(path, directory, &made); ObjLib_Failed(error)) {
            // The log carries this fixed name instead of the function's own, so a search for it
            // leads here.
            Log("OBJLIB-LIB: %s : Failed to get ext params : %s (%lu)\n", "ObjLibGetExtParamsInt",
                ObjLib_Err2String(error), error);
            return error;
        }
    }
    *params = std::move(made);
    return OBJLIB_SUCCESS;
}

// Keeps the promise of exactly one completion. OBJLIB_ASYNC and OBJLIB_PENDING mean that the
// back-end has taken it over; after any other answer it is run here, and the caller gets
// OBJLIB_ASYNC. An empty path with a completion thus delivers OBJLIB_INVALID_ID to `done`, not to
// the caller.
ObjLibError ObjLib_SetExtParams(const std::string& path, uint32_t fields,
                                const ObjLibExtParams& params,
                                const ObjLibExtensions* backendParams,
                                const ObjLibSetCompletion* completion, MsgList* messages) {
    // Lives only until this call returns, so a back-end that finishes later must not hold on to
    // its address.
    MsgList collected;
    const ObjLibError error =
        SetInBackend(path, fields, params, backendParams, completion, &collected);
    if (completion != nullptr && completion->done != nullptr && error != OBJLIB_ASYNC &&
        error != OBJLIB_PENDING) {
        // The messages go to the completion alone; the caller's list stays as it was.
        completion->done(completion->clientData, collected, error);
        return OBJLIB_ASYNC;
    }
    MsgList_AppendList(messages, std::move(collected));
    return error;
}

// The field bit is set even when `policy` is empty, so the back-end is told to apply "no policy"
// instead of leaving the old one unmentioned.
ObjLibError ObjLib_SetPolicyEx(const std::string& path, const std::optional<std::string>& policy,
                               ObjLibClass objClass, const ObjLibExtensions* backendParams,
                               const ObjLibSetCompletion* completion, MsgList* messages) {
    return ObjLib_SetExtParams(path, OBJLIB_FIELD_POLICY, {.policy = policy, .objClass = objClass},
                               backendParams, completion, messages);
}

// The caller names no class here, and OBJCLASS_INVALID passes that on to the back-end.
ObjLibError ObjLib_SetPolicy(const std::string& path, const std::optional<std::string>& policy,
                             const ObjLibExtensions* backendParams,
                             const ObjLibSetCompletion* completion, MsgList* messages) {
    return ObjLib_SetPolicyEx(path, policy, OBJCLASS_INVALID, backendParams, completion, messages);
}

// Success of the one-by-one way only says that each entry was tried: when the second of two fails,
// the call still answers OBJLIB_SUCCESS and the error stands in that entry's `result`. Callers
// have to look at each of them.
ObjLibError ObjLibListSetExtParams(std::span<ObjLibSetEntry> entries, ObjLibAtomicity atomicity) {
    // front() below needs at least one entry.
    if (entries.empty()) {
        return OBJLIB_INVALID;
    }
    const ObjLibType type = ObjLibTypeOfPath(entries.front().path);
    const auto setAll = ObjLib_GetOps(type).listSetExtParams;
    if (setAll != nullptr && std::ranges::all_of(entries, [type](const ObjLibSetEntry& entry) {
            return ObjLibTypeOfPath(entry.path) == type;
        })) {
        return setAll(entries, atomicity);
    }
    // Decided before the first entry is touched, since the loop below can't take back what it has
    // set.
    if (atomicity == ObjLibAtomicity::AllOrNothing) {
        return OBJLIB_INVALID;
    }
    for (ObjLibSetEntry& entry : entries) {
        entry.result = ObjLib_SetExtParams(entry.path, entry.fields, entry.params);
        if (ObjLib_Failed(entry.result)) {
            Log("OBJLIB-LIB: %s : Failed to set params for object %s: %s (%lu)\n", __func__,
                entry.path.c_str(), ObjLib_Err2String(entry.result), entry.result);
        }
    }
    return OBJLIB_SUCCESS;
}

// Both records are read before the key is looked for, so an unreadable destination is reported
// ahead of a source without the id. Nothing is written until all three steps have succeeded.
ObjLibError ObjLib_UpdateVmId(const std::string& sourceId, const std::string& destinationId) {
    ObjLibExtParams source;
    ObjLibError error = ObjLib_GetExtParams(sourceId, {}, &source);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB:  %s: Failed to get extent param of source object: %s err: %s\n", __func__,
            sourceId.c_str(), ObjLib_Err2String(error));
        return error;
    }
    ObjLibExtParams destination;
    if (error = ObjLib_GetExtParams(destinationId, {}, &destination); ObjLib_Failed(error)) {
        Log("OBJLIB-LIB:  %s: Failed to get extent param of dstObjId: %s err: %s\n", __func__,
            destinationId.c_str(), ObjLib_Err2String(error));
        return error;
    }
    const auto vmId = source.extensions.find(kVmIdKey);
    if (vmId == source.extensions.end()) {
        Log("OBJLIB-LIB:  %s: Failed to get VmId from src extparams: %s err: %s\n", __func__,
            sourceId.c_str(), ObjLib_Err2String(OBJLIB_INVALID));
        return OBJLIB_INVALID;
    }
    Log("OBJLIB-LIB:  %s: VM_ID: %s srcObjId: %s dstObjId: %s\n", __func__, vmId->second.c_str(),
        sourceId.c_str(), destinationId.c_str());
    // Adds the id or replaces the old one. The destination's other extensions were read above and
    // go back along with it.
    destination.extensions[kVmIdKey] = vmId->second;
    error = ObjLib_SetExtParams(destinationId, OBJLIB_FIELD_EXTENSIONS, destination);
    if (ObjLib_Failed(error)) {
        Log("OBJLIB-LIB:  %s: Failed to set extent param of sidecar: %s err: %s\n", __func__,
            destinationId.c_str(), ObjLib_Err2String(error));
    }
    return error;
}
