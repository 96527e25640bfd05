// The tree database: the machine's published state, which management clients read and change.
//
// A node has a path ("policySet/ghi/allowCopyPaste") and may have a value, which is text. A schema
// (vmdbSchema.h) fixes which nodes there can be, with their types and defaults. The names of array
// elements begin with "#", those of command arrays with "##"; an element exists once something has
// been written at or below it. A path may end with "/", and starts from the context's current path
// unless it begins with one. It may lead through cross references.
//
// All work goes through a context. Any thread may call; a context belongs to one thread at a time.
// Calls block for the database's lock only. Failures are negative (vmdbError.h), and most are
// logged. Every call with a path may fail with
//
//     VMDB_BAD_PATH        the path is too long or leads above the root
//     VMDB_NO_SCHEMA       no such node can be
//     VMDB_NULL_XREF       a cross reference on the way has no value (or VMDB_CIRCULAR_XREF)
//
// and every read or write also with
//
//     VMDB_ONEOF_VIOLATED  a ONEOF node above selects another branch
//     VMDB_NO_PERMISSION   the security policy refuses; for writes this comes at the commit
//
// Sections: databases, contexts, paths, reading, writing, transactions, arrays, callbacks.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/vmdb/vmdbError.h"

class VmdbOnPoll;  // lib/vmdbpoll/onPoll.h
struct MemPool;
struct VmdbCtx;
struct VmdbDb;

using VmdbValue = std::optional<std::string_view>;  // a node without a type takes only "none"

enum class VmdbAction : int32_t { Get = 0, Set = 1, Unset = 2 };

// One step of a commit, and one change as a callback sees it.
struct VmdbUpdate {
    VmdbAction action = VmdbAction::Get;
    std::string path;                  // absolute, with its final "/"
    std::optional<std::string> value;  // none for the empty text; of an unset, the last value
    uint64_t seq = 0;                  // the generation that the node is to reach
    bool localOnly = false;            // not for the database that the path is mounted from
    bool testAndSet = false;           // the transaction read the node before it changed it
    // Of an asynchronous commit. With a negative status nothing has changed: the database that the
    // path is mounted from refused the commit.
    VmdbError status = VMDB_SUCCESS;
    uintptr_t cookie = 0;
};

// ---- Databases -------------------------------------------------------------------------------

// Drops a reference. Every context holds one; the last one frees the database.
void Vmdb_ReleaseDb(VmdbDb* db);
template <>
struct std::default_delete<VmdbDb> {
    void operator()(VmdbDb* db) const { Vmdb_ReleaseDb(db); }
};

// An empty database on the process heap, with the schema of "/db" and "/rmtDb".
std::unique_ptr<VmdbDb> Vmdb_AllocDb();
// The same with the schema and the values in a pool. The process ends when the pool is full.
std::unique_ptr<VmdbDb> Vmdb_CreateDb(const MemPool& pool);

// ---- Contexts --------------------------------------------------------------------------------

// Also ends the context's transaction and registrations. May be called from its own callback. When
// another thread is delivering a callback just then, that one call may still run; no other follows.
void Vmdb_FreeCtx(VmdbCtx* context);
template <>
struct std::default_delete<VmdbCtx> {
    void operator()(VmdbCtx* context) const { Vmdb_FreeCtx(context); }
};

// A context at "/". The security policy judges it by `user`. VMDB_BAD_ARGUMENT without a database.
VmdbError Vmdb_AllocCtx(VmdbDb* db, std::optional<std::string_view> user,
                        std::unique_ptr<VmdbCtx>* context);

enum VmdbCloneFlags : uint32_t {
    VMDB_CLONE_USER = 1,
    VMDB_CLONE_PARAMS = 2,  // all but the name
    VMDB_CLONE_PATH = 4,
    VMDB_CLONE_POLL = 8,  // and the wait function
    VMDB_CLONE_ALL = 15,
};
// Registrations and the open transaction are never copied.
VmdbError Vmdb_CloneCtx(const VmdbCtx* context, uint32_t flags, std::unique_ptr<VmdbCtx>* clone);

// `updates` is in path order, and empty without VMDB_CB_UPDATES. It lives until the call returns.
using VmdbCallbackFn = void (*)(void* clientData, std::span<const VmdbUpdate> updates);

struct VmdbCtxParams {
    // Calls every callback in the database's place, to wrap it. May be null.
    void (*dispatch)(void* clientData, VmdbCallbackFn, std::span<const VmdbUpdate>) = nullptr;
    void* clientData = nullptr;
    // Lets time pass for Vmdb_WaitForValue, and lowers the count.
    void (*wait)(int32_t* count) = nullptr;
    bool ignoreOwnCommits = false;  // they don't reach the context's own callbacks
    bool trusted = false;           // the security policy isn't asked
    std::string name;               // for the statistics
};
VmdbCtxParams Vmdb_GetCtxParam(const VmdbCtx* context);
void Vmdb_SetCtxParam(VmdbCtx* context, const VmdbCtxParams& params);

VmdbDb* Vmdb_GetDb(const VmdbCtx* context);
std::optional<std::string> Vmdb_GetCtxUser(const VmdbCtx* context);

// Keeps all other threads out of the database. Doesn't nest: VMDB_ALREADY_LOCKED, VMDB_NOT_LOCKED.
VmdbError Vmdb_Lock(VmdbCtx* context);
VmdbError Vmdb_Unlock(VmdbCtx* context);
bool Vmdb_NotLocked(const VmdbCtx* context);

// ---- Paths -----------------------------------------------------------------------------------

// Paths that are handed out end with "/". The output may be the string that `path` points into.
std::string Vmdb_GetCurrentPath(const VmdbCtx* context);
VmdbError Vmdb_SetCurrentPath(VmdbCtx* context, std::string_view path);
// Follows cross references. The node need not be declared.
VmdbError Vmdb_GetAbsPath(VmdbCtx* context, std::string_view path, std::string* absolute);
// These two answer relative to the current path.
VmdbError Vmdb_GetRelPath(const VmdbCtx* context, std::string_view path, std::string* relative);
VmdbError Vmdb_GetParentPath(const VmdbCtx* context, std::string_view path, std::string* parent);
// VMDB_FALSE when the node isn't declared.
VmdbError Vmdb_IsSchemaPath(VmdbCtx* context, std::string_view path);

// ---- Reading ---------------------------------------------------------------------------------

// VMDB_FALSE when the node isn't set: the value is then its default. Vmdb_AllocGet gives none where
// Vmdb_Get gives the empty text. A cross reference reads as an absolute path.
VmdbError Vmdb_AllocGet(VmdbCtx* context, std::string_view path, std::optional<std::string>* value);
VmdbError Vmdb_Get(VmdbCtx* context, std::string_view path, std::string* value);

// VMDB_SUCCESS also for a default. VMDB_TYPE_MISMATCH unless the value begins with a decimal
// number. The 32-bit calls refuse numbers above 2^32 - 1, and cut the others.
VmdbError Vmdb_GetLong(VmdbCtx* context, std::string_view path, int64_t* value);
VmdbError Vmdb_GetULong(VmdbCtx* context, std::string_view path, uint64_t* value);
VmdbError Vmdb_GetInt(VmdbCtx* context, std::string_view path, int32_t* value);
VmdbError Vmdb_GetUint(VmdbCtx* context, std::string_view path, uint32_t* value);
VmdbError Vmdb_GetBool(VmdbCtx* context, std::string_view path, bool* value);
// VMDB_ERROR when the value isn't base64.
VmdbError Vmdb_GetBinary(VmdbCtx* context, std::string_view path, std::vector<uint8_t>* value);

// VMDB_SUCCESS for yes, VMDB_FALSE for no. An element is set when it exists. No value equals the
// empty text.
VmdbError Vmdb_IsSet(VmdbCtx* context, std::string_view path);
VmdbError Vmdb_TestEqual(VmdbCtx* context, std::string_view path, VmdbValue value);

// VMDB_SUCCESS when the policy would allow the context's user this action.
VmdbError Vmdb_CheckAccess(VmdbCtx* context, std::string_view path, VmdbAction action);

enum class VmdbWait { UntilEqual, UntilDifferent };
// Calls the context's wait function until the node is as wanted. VMDB_FALSE when the count has
// reached 0 first, VMDB_NO_CALLBACK without a wait function, VMDB_PIPE_BROKEN when the connection
// that the node is mounted through is lost.
VmdbError Vmdb_WaitForValue(VmdbCtx* context, std::string_view path, VmdbValue value,
                            VmdbWait until, int32_t count);

// ---- Writing ---------------------------------------------------------------------------------

// Outside a transaction, each write is one of its own. A value that doesn't fit the node's type is
// VMDB_TYPE_MISMATCH. Changing a ONEOF node unsets the branch that it selected so far.
VmdbError Vmdb_Set(VmdbCtx* context, std::string_view path, VmdbValue value);
VmdbError Vmdb_SetLong(VmdbCtx* context, std::string_view path, int64_t value);
VmdbError Vmdb_SetULong(VmdbCtx* context, std::string_view path, uint64_t value);
VmdbError Vmdb_SetInt(VmdbCtx* context, std::string_view path, int32_t value);
VmdbError Vmdb_SetUint(VmdbCtx* context, std::string_view path, uint32_t value);
VmdbError Vmdb_SetBool(VmdbCtx* context, std::string_view path, bool value);
VmdbError Vmdb_SetBinary(VmdbCtx* context, std::string_view path, std::span<const uint8_t> value);

// These write only when the node isn't set or has another value. `changed` may be null.
VmdbError Vmdb_SetIfModified(VmdbCtx* context, std::string_view path, VmdbValue value,
                             bool* changed);
VmdbError Vmdb_SetLongIfModified(VmdbCtx* context, std::string_view path, int64_t value,
                                 bool* changed);
VmdbError Vmdb_SetIntIfModified(VmdbCtx* context, std::string_view path, int32_t value,
                                bool* changed);
VmdbError Vmdb_SetBoolIfModified(VmdbCtx* context, std::string_view path, bool value,
                                 bool* changed);

// Unsets the node and everything below it, and removes the elements there.
VmdbError Vmdb_Unset(VmdbCtx* context, std::string_view path);

// The commands that come through a connection have "_" in their names.
enum class VmdbCommands { OfConnections, All };
// Removes a command element from this database alone. Leaves it when it isn't one of `which`.
VmdbError Vmdb_LocalArrayUnset(VmdbCtx* context, std::string_view path, VmdbCommands which);

// Copies the values that are set at and below `from`, in a commit of its own: VMDB_IN_TRANSACTION
// while one is open.
VmdbError Vmdb_CopyTree(VmdbCtx* context, std::string_view from, std::string_view to);
// The same as part of the open transaction of `destination`, whose commit is VMDB_STALE unless all
// the copies are new. The contexts may be of different databases.
VmdbError Vmdb_CopyTuples(VmdbCtx* source, VmdbCtx* destination, std::string_view from,
                          std::string_view to);

// ---- Transactions ----------------------------------------------------------------------------

// The context sees its own writes at once; all others see them together, at the commit. Nothing is
// locked meanwhile. Transactions don't nest: VMDB_IN_TRANSACTION.
VmdbError Vmdb_BeginTransaction(VmdbCtx* context);

enum class VmdbEnd { Abort, Commit };
// The transaction is over whatever the result, and a failure has changed nothing. VMDB_STALE when
// somebody has changed a node that it read or wrote: run it again. One that only read always
// succeeds. Without a transaction a commit is VMDB_NOT_IN_TRANSACTION and an abort VMDB_FALSE.
VmdbError Vmdb_EndTransaction(VmdbCtx* context, VmdbEnd end);
// The same, but doesn't wait for the database that the paths are mounted from (cnx.h): the
// callbacks there get the updates with their status and the cookie once it has answered.
VmdbError VmdbCtxEndAsync(VmdbCtx* context, VmdbEnd end, uintptr_t cookie);
bool Vmdb_NotInTransaction(const VmdbCtx* context);

// Reads a subtree, so that the open transaction's commit fails if one of its values changes.
VmdbError Vmdb_ReadTree(VmdbCtx* context, std::string_view path);

// ---- Arrays ----------------------------------------------------------------------------------

// These calls see the open transaction. They answer relative to the current path, or with the
// absolute path where that would be too long; the output may be the string that `path` points into.

// A path for a new element; `path` ends in "#" or "##". Writes nothing, and so returns VMDB_FALSE.
VmdbError Vmdb_NewArrayIndex(VmdbCtx* context, std::string_view path, std::string* element);

// Children come in the bytewise order of their paths ("#10" before "#2"). An array's first child is
// its wildcard, whose next sibling is the first element. VMDB_FALSE when there is none.
VmdbError Vmdb_GetFirstChild(VmdbCtx* context, std::string_view path, std::string* child);
VmdbError Vmdb_GetNextSibling(VmdbCtx* context, std::string_view path, std::string* next);

// The number of elements behind `path`, which is an element or the wildcard.
VmdbError Vmdb_CountArrayElements(VmdbCtx* context, std::string_view path, int32_t* count);
VmdbError Vmdb_IsLastArrayElement(VmdbCtx* context, std::string_view path, bool* last);
// VMDB_FALSE when the path lies in an element and only commands are stored at or below it.
VmdbError Vmdb_ElementHasData(VmdbCtx* context, std::string_view path);

enum class VmdbOrder { ParentsFirst, ChildrenFirst };
// Visits the node and all below it with their absolute paths, under the database's lock: the
// elements that exist, and the selected branches of ONEOF nodes. A visit's failure ends the walk.
VmdbError Vmdb_Walk(VmdbCtx* context, std::string_view path,
                    const std::function<VmdbError(const std::string& path)>& visit,
                    VmdbOrder order);

// ---- Callbacks -------------------------------------------------------------------------------

enum VmdbCallbackFlags : uint32_t {
    VMDB_CB_SUBTREE = 1,  // also for changes below the path
    // Gets the latest update of each changed node, in one call for each element that the wildcards
    // of the path match.
    VMDB_CB_UPDATES = 2,
    VMDB_CB_HOLDABLE = 4,    // waits while Vmdb_HoldCallbacks holds
    VMDB_CB_CMD_UNSETS = 8,  // also for unsets in command arrays
    // With VMDB_CB_UPDATES: a value that another one replaces before the call gets a call, too.
    VMDB_CB_EACH_VALUE = 16,
};

// A commit only queues its changes. The callback runs later, on the thread of the context's poll
// adaptor and without the database's lock. The path may have wildcards, but no cross references.
VmdbError Vmdb_RegisterCallback(VmdbCtx* context, std::string_view path, uint32_t flags,
                                VmdbCallbackFn callback);
// Removes the newest such registration, also from inside a callback. VMDB_FALSE when there is none.
// `undelivered` may be null; else the updates are added to it that the callback would have got.
VmdbError Vmdb_UnregisterCallback(VmdbCtx* context, std::string_view path, VmdbCallbackFn callback,
                                  std::vector<VmdbUpdate>* undelivered = nullptr);

// Chooses the poll loop that delivers the callbacks; null for none. Not under Vmdb_Lock.
VmdbError Vmdb_SetCtxPoll(VmdbCtx* context, std::shared_ptr<VmdbOnPoll> poll);
std::shared_ptr<VmdbOnPoll> Vmdb_GetCtxPoll(const VmdbCtx* context);
// Delivers what is queued, on the calling thread. False when a callback has freed the context.
bool VmdbCtxFireCallbacks(VmdbCtx* context);

// Holds nest.
enum class VmdbHold { Release, Hold };
void Vmdb_HoldCallbacks(VmdbCtx* context, VmdbHold hold);
