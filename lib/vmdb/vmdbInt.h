// The records of the tree database, for its own files and those that extend it.
//
// Paths here are absolute and end with "/". Calls need the database's lock unless they say
// otherwise.
#pragma once

#include <atomic>
#include <deque>
#include <map>
#include <ranges>

#include "lib/lock/userLock.h"
#include "lib/vmdb/pathTree.h"
#include "lib/vmdb/poolMap.h"
#include "lib/vmdb/vmdbSchema.h"
#include "lib/vmdb/vmdbSecPolicy.h"
#include "lib/vmdb/wqPool.h"

struct VmdbCnx;

// In the order of unsigned bytes, in which every subtree is one range.
template <typename Value>
using VmdbPathMap = std::map<std::string, Value, std::less<>>;

template <typename Map>
auto VmdbSubtree(Map& map, std::string_view path) {
    return std::ranges::subrange(map.lower_bound(path), map.lower_bound(VmdbUtil_SubtreeEnd(path)));
}

// What is declared of a node. The choices are each followed by a NUL.
struct VmdbDeclaration {
    uint32_t flags = VMDB_PEER_READ;
    VmdbType type = VmdbType::None;
    bool secret = false;
    std::string_view defaultValue;
    std::string_view xrefTarget;
    std::string_view choices;
    std::string_view sourceRoot;
    std::string_view derivedRoot;
};

// The stored form of a VmdbSchemaInfo. There are thousands, which every start of the process
// creates, so they are small.
struct VmdbSchemaNode {
    VmdbSchemaInfo Info() const;
    VmdbDeclaration Declaration() const;
    void Release(MemPool*) {}

    // An empty default is none.
    std::optional<std::string_view> Default() const {
        const std::string_view text = Declaration().defaultValue;
        return text.empty() ? std::nullopt : std::optional(text);
    }

    uint32_t flags = VMDB_PEER_READ;
    VmdbType type = VmdbType::None;
    bool secret = false;
    bool derived = false;  // has a source
    uint8_t depth = 0;
    uint16_t lengths[5] = {};            // of the declaration's texts, which follow each other
    Offset<const char> texts;            // behind the node's path
    Offset<const VmdbSchemaNode> oneOf;  // the nearest ONEOF node above
};

struct VmdbTupleState {
    uint64_t generation = 0;  // the number of changes
    bool isSet = false;
    std::optional<std::string> value;
};

// A node that has been written. It stays when the node is unset, so that transactions notice.
struct VmdbTuple {
    VmdbTupleState State() const {
        return {generation, isSet, std::optional<std::string>(value.Get())};
    }
    void Release(MemPool* pool) { value.Assign(pool, {}); }

    uint64_t generation = 0;
    bool isSet = false;
    PoolText value;
};

// What a transaction knows of a node.
struct VmdbPending {
    VmdbAction action = VmdbAction::Get;
    VmdbTupleState tuple;  // with the generation of the first touch
    bool localOnly = false;
    bool readFirst = false;
};

struct VmdbCallback {
    VmdbCtx* context;
    std::string path;
    uint32_t flags;
    VmdbCallbackFn function;
    void* clientData;  // null: the context's
    bool pending = false;
    bool removed = false;
    VmdbPathMap<VmdbUpdate> updates;
    std::deque<VmdbUpdate> replaced;  // older than those; VMDB_CB_EACH_VALUE
};

// The schema and the tuples are in the pool. Contexts and callbacks hold addresses of this process,
// and are on its heap.
struct VmdbDb {
    MemPool pool;
    std::unique_ptr<MXUserRecLock> lock;  // guards all below but the count
    std::atomic<int> refCount = 1;
    PoolMap<VmdbSchemaNode> schema{&pool};
    PoolMap<VmdbTuple> tuples{&pool};
    PathTree<VmdbCallback*> callbacks;
    std::vector<VmdbCtx*> contexts;  // oldest first
    std::vector<VmdbCtx*> waiting;   // in Vmdb_WaitForValue: every commit wakes them
    VmdbPathMap<std::shared_ptr<VmdbCnx>> connections;  // by their elements in "/db/connection/"
    VmdbPathMap<VmdbCnx*> mounts;  // the subscribers by the paths that they mount; none nests
    uint64_t nextIndex = 0;
    std::shared_ptr<VmdbSecPolicy> policy;
};

// Guarded by the database's lock.
struct VmdbCtx : std::enable_shared_from_this<VmdbCtx> {
    VmdbDb* db = nullptr;
    std::unique_ptr<VmdbDb> dbReference;  // null in a context that the database itself owns
    std::shared_ptr<VmdbCtx> self;        // null once it is freed; a delivery may still hold it
    std::optional<std::string> user;
    VmdbCtxParams params;
    std::string currentPath = "/";
    bool holdsLock = false;

    bool inTransaction = false;
    bool dirty = false;  // the transaction has written
    VmdbPathMap<VmdbPending> pending;

    std::vector<std::shared_ptr<VmdbCallback>> registrations;  // oldest first
    std::unique_ptr<WQPollEntry> workEntry;
    int holdCount = 0;
};

struct VmdbLockScope : RecLockScope {
    explicit VmdbLockScope(const VmdbDb* db) : RecLockScope(db->lock.get()) {}
    explicit VmdbLockScope(const VmdbCtx* context) : VmdbLockScope(context->db) {}
};

// A node of the tree with its declaration.
struct VmdbNode {
    std::string path;
    const VmdbSchemaNode* schema = nullptr;
};

// ---- Schema ----------------------------------------------------------------------------------

// Declares a node below `parent`. The default must fit the type. VMDB_FALSE when the node is there
// with the same declaration; flags and secret marks aren't compared.
VmdbError VmdbDbAddNode(VmdbDb* db, const VmdbSchemaNode* parent, std::string_view path,
                        const VmdbDeclaration& declaration, VmdbSchemaNode** node);

// Returns `error`.
VmdbError VmdbDbLogFailedDeclaration(std::string_view path, VmdbError error);

const VmdbSchemaNode* VmdbDbLookupSchema(const VmdbDb* db, std::string_view path);  // or null
VmdbError VmdbDbCheckDataType(const VmdbDb* db, const VmdbSchemaNode& node, std::string_view path,
                              VmdbValue value);
void VmdbDb_DeclareBuiltinSchema(VmdbSchemaCursor* cursor);
// The path in the original that a derived node stands for. Empty when that is too long.
std::optional<std::string> VmdbSourcePath(const VmdbNode& node);
// A value as the log may show it: cut short, or hidden. `node` may be null.
std::string VmdbLoggedValue(const VmdbSchemaNode* node, VmdbValue value);

// ---- Commits and callbacks -------------------------------------------------------------------

VmdbTupleState VmdbDbGetTuple(const VmdbDb* db, std::string_view path);
// Adds the updates that would unset each value at and below the path.
void VmdbDbListUnsets(const VmdbDb* db, std::string_view path, std::vector<VmdbUpdate>* unsets);

enum class VmdbOrigin {
    Local,
    Peer,       // a subscriber, whom the flags of the schema bind
    Publisher,  // whose generations count here too
};
enum class VmdbCompletion { Awaited, Later };
// Checks all updates, then applies all of them in their order, or has the connection through which
// their paths are mounted do so. Updates that came through a connection aren't told to callbacks of
// its own context. Takes the lock. `held` is the caller's own hold of it (or null), which is given
// up before the connection is called.
VmdbError VmdbDbCommitUpdates(VmdbCtx* context, std::span<const VmdbUpdate> updates,
                              VmdbOrigin origin,
                              VmdbCompletion completion = VmdbCompletion::Awaited,
                              VmdbLockScope* held = nullptr);
// Applies updates that another database has accepted. Takes the lock. The committer may be null.
void VmdbDb_ApplyUpdates(VmdbDb* db, const VmdbCtx* committer, VmdbOrigin origin,
                         std::span<const VmdbUpdate> updates);
void VmdbDbNotifyUpdates(VmdbDb* db, const VmdbCtx* committer, VmdbOrigin origin,
                         std::span<const VmdbUpdate> updates);
// Ends the open transaction. `held` as above.
VmdbError VmdbCtxEnd(VmdbCtx* context, VmdbEnd end, VmdbCompletion completion, uintptr_t cookie,
                     VmdbLockScope* held);
// The subscriber whose mount holds the path, or null.
VmdbCnx* VmdbDbFindMount(const VmdbDb* db, std::string_view path);

// ---- Contexts --------------------------------------------------------------------------------

// Joins the path to the current one and follows cross references. With VMDB_NO_SCHEMA the node
// still has its path.
VmdbError VmdbCtxResolve(VmdbCtx* context, std::string_view path, VmdbNode* node);
VmdbError VmdbCtxCheckAccess(const VmdbCtx* context, std::string_view path, VmdbAction action,
                             VmdbDenial denial = VmdbDenial::Reported);
// Reads through the open transaction, without a look at ONEOF nodes. VMDB_FALSE for a default.
VmdbError VmdbCtxReadNode(VmdbCtx* context, const VmdbNode& node,
                          std::optional<std::string>* value);
// The open transaction's record of a path, made from the committed state at the first touch.
VmdbPending& VmdbCtxTouch(VmdbCtx* context, const std::string& path);
bool VmdbDbElementExists(const VmdbCtx* context, std::string_view path);

// Vmdb_SetCtxPoll with a function to run in place of the delivery. Not under the lock.
VmdbError VmdbCtxSetPollFn(VmdbCtx* context, std::shared_ptr<VmdbOnPoll> poll,
                           std::function<void()> deliver);
void VmdbDbWakeCtx(const VmdbCtx* context);
// Vmdb_RegisterCallback with client data of its own. The context must have an absolute path.
VmdbError VmdbCtxAddRegistration(VmdbCtx* context, std::string_view path, uint32_t flags,
                                 VmdbCallbackFn callback, void* clientData);
void VmdbCtxRemoveRegistration(VmdbCtx* context, const void* clientData);
