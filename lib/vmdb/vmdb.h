// The tree database: the machine's published state, which management clients read and change.
//
// A node has a path ("policySet/ghi/allowCopyPaste") and may have a value, which is text. Elements
// of arrays have names with "#" in front. A path may end with "/", and starts from the context's
// current path unless it begins with one.
//
// Errors are negative. Any thread may call; a context belongs to one thread at a time.
#pragma once

#include <memory>
#include <optional>
#include <string>

enum [[nodiscard]] VmdbError : int{
    VMDB_SUCCESS = 0,
    VMDB_FALSE = 1,  // there is none
    VMDB_ERROR = -1,
    VMDB_NO_SCHEMA = -2,  // no such node can be
    VMDB_BAD_ARGUMENT = -6,   VMDB_LOCK_FAILED = -44,
    VMDB_UNLOCK_FAILED = -54,  // no key opens the file
    VMDB_LOAD_FAILED = -55,
};
const char* Vmdb_GetErrorText(VmdbError error);

struct VmdbCtx;
void Vmdb_FreeCtx(VmdbCtx* context);  // with its callbacks
template <>
struct std::default_delete<VmdbCtx> {
    void operator()(VmdbCtx* context) const { Vmdb_FreeCtx(context); }
};

// At the root of the process's own tree.
VmdbError Vmdb_AllocCtx(std::unique_ptr<VmdbCtx>* context);
// With the same current path, user and dispatch.
VmdbError Vmdb_CloneCtx(const VmdbCtx* context, std::unique_ptr<VmdbCtx>* clone);
VmdbError Vmdb_SetCurrentPath(VmdbCtx* context, const std::string& path);

// Success with an empty value when the node has none.
VmdbError Vmdb_AllocGet(VmdbCtx* context, const std::string& path,
                        std::optional<std::string>* value);
VmdbError Vmdb_Set(VmdbCtx* context, const std::string& path, const std::string& value);
// Removes the node and everything below it.
VmdbError Vmdb_Unset(VmdbCtx* context, const std::string& path);
// The array element behind `path`, or the first one when that ends in "#". VMDB_FALSE at the end.
VmdbError Vmdb_GetNextSibling(VmdbCtx* context, const std::string& path, std::string* next);

// Calls `callback` on the main thread whenever something at or below the path has changed, as long
// as the context lives.
using VmdbCallbackFn = void (*)();
VmdbError Vmdb_RegisterCallbackDefault(VmdbCtx* context, const std::string& path,
                                       VmdbCallbackFn callback);
