// Contexts: their life, their parameters, and how they resolve paths.
#include <utility>

#include "lib/log/log.h"
#include "lib/vmdb/vmdbInt.h"

namespace {

// After this many references the path is taken to run in a circle.
constexpr int kMaxXrefPasses = 1000;

// The cross reference at or above `node`; without a declaration when there is none.
VmdbNode FindXref(const VmdbDb* db, const VmdbNode& node) {
    // A view into `node.path`, shortened step by step, so that just the result is copied.
    std::string_view path = node.path;
    const VmdbSchemaNode* schema = node.schema;
    while (schema == nullptr) {  // ends at the root at the latest
        path = VmdbUtil_ParentPath(path);
        schema = VmdbDbLookupSchema(db, path);
    }
    // Only the nearest declared node counts. References further up aren't looked for.
    return schema->type == VmdbType::Xref ? VmdbNode{std::string(path), schema} : VmdbNode();
}

// On failure the output becomes empty and doesn't keep its old text. `path` is a finished string
// by now, so it may have been made from `*output`.
VmdbError Store(std::optional<std::string> path, std::string* output) {
    const VmdbError result = path ? VMDB_SUCCESS : VMDB_BAD_PATH;
    *output = std::move(path).value_or("");
    return result;
}

}  // namespace

// Follows cross references until none is left at or above the path. With VMDB_NO_SCHEMA,
// `node->path` still holds the resolved path, which Vmdb_GetAbsPath relies on. Takes no lock
// itself.
VmdbError VmdbCtxResolve(VmdbCtx* context, std::string_view path, VmdbNode* node) {
    VMDB_TRY(Store(VmdbUtil_JoinPath(context->currentPath, path), &node->path));
    for (int pass = 0; pass < kMaxXrefPasses; pass++) {
        node->schema = VmdbDbLookupSchema(context->db, node->path);
        const VmdbNode xref = FindXref(context->db, *node);
        if (xref.schema == nullptr) {
            return node->schema != nullptr ? VMDB_SUCCESS : VMDB_NO_SCHEMA;
        }
        // What lies below the reference: for a reference at /a/ref/ and the path /a/ref/x/y/ this
        // is x/y/.
        const std::string rest = node->path.substr(xref.path.size());
        std::optional<std::string> link(xref.schema->Declaration().xrefTarget);
        // A declared target without an element in it is one fixed place and can be followed as it
        // stands. Otherwise the stored value has to say which element is meant.
        if (!VmdbUtil_HasNoElement(*link)) {
            // The path names the reference itself, which is what a caller needs to read or set it.
            if (rest.empty()) {
                return VMDB_SUCCESS;
            }
            VMDB_TRY(VmdbCtxReadNode(context, xref, &link));
            if (!link) {
                return VMDB_NULL_XREF;
            }
        }
        // The link is relative to the reference. With ../t, the example goes from /a/ref/ to /a/t/
        // and then, with the rest, to /a/t/x/y/. The next pass looks at that path, since it may
        // cross another reference.
        VMDB_TRY(Store(VmdbUtil_JoinPath(xref.path, *link), &node->path));
        VMDB_TRY(Store(VmdbUtil_JoinPath(node->path, rest), &node->path));
    }
    return VMDB_CIRCULAR_XREF;
}

// Without a policy, or for a trusted context, everything is allowed. The path goes to the policy
// as it is, so it should be resolved beforehand.
VmdbError VmdbCtxCheckAccess(const VmdbCtx* context, std::string_view path, VmdbAction action,
                             VmdbDenial denial) {
    VmdbSecPolicy* const policy = context->db->policy.get();
    return policy == nullptr || context->params.trusted
               ? VMDB_SUCCESS
               : policy->CheckAccess(context->user, path, action, denial);
}

VmdbError Vmdb_CheckAccess(VmdbCtx* context, std::string_view path, VmdbAction action) {
    const VmdbLockScope locked(context);
    VmdbNode node;
    // Resolved first, so that the right is judged at the place that a reference leads to.
    VMDB_TRY(VmdbCtxResolve(context, path, &node));
    return VmdbCtxCheckAccess(context, node.path, action);
}

VmdbError Vmdb_AllocCtx(VmdbDb* db, std::optional<std::string_view> user,
                        std::unique_ptr<VmdbCtx>* context) {
    if (db == nullptr) {
        context->reset();
        return VMDB_BAD_ARGUMENT;
    }
    const auto created = std::make_shared<VmdbCtx>();
    // Counted here, because `dbReference` merely takes over a reference and gives it back when the
    // context is destroyed.
    db->refCount++;
    created->db = db;
    created->dbReference.reset(db);
    // The context owns itself until Vmdb_FreeCtx takes this pointer. A delivery under way can then
    // hold it a little longer through its own.
    created->self = created;
    created->user = user;
    context->reset(created.get());
    const VmdbLockScope locked(db);
    db->contexts.push_back(created.get());
    return VMDB_SUCCESS;
}

void Vmdb_FreeCtx(VmdbCtx* context) {
    if (context == nullptr) {
        return;
    }
    // These go after the lock is released: the one may free the database, the other calls the poll
    // loop.
    std::shared_ptr<VmdbCtx> self;
    std::unique_ptr<WQPollEntry> workEntry;
    const VmdbLockScope locked(context);
    std::erase(context->db->contexts, context);
    // Also tells VmdbCtxFireCallbacks, if it is running, that the context is gone.
    self = std::move(context->self);
    workEntry = std::move(context->workEntry);
    for (const auto& callback : context->registrations) {
        // A delivery may still go through its copy of the registrations, and must not call these
        // any more.
        callback->removed = true;
        context->db->callbacks.Remove(callback->path, callback.get());
    }
    // Gives back a lock taken with Vmdb_Lock. If there was none, the call does nothing, so its
    // result doesn't matter.
    static_cast<void>(Vmdb_Unlock(context));
}

// Copies just what the flags ask for. Registrations and an open transaction stay with the
// original. `*clone` is set at the very end, so a failure leaves it as it was.
VmdbError Vmdb_CloneCtx(const VmdbCtx* context, uint32_t flags, std::unique_ptr<VmdbCtx>* clone) {
    std::unique_ptr<VmdbCtx> created;
    VMDB_TRY(Vmdb_AllocCtx(context->db, flags & VMDB_CLONE_USER ? context->user : std::nullopt,
                           &created));
    {
        const VmdbLockScope locked(context);
        if (flags & VMDB_CLONE_PARAMS) {
            // This includes `trusted` and `clientData`, so the clone passes the access checks that
            // the original passes. The name stays with the original.
            created->params = context->params;
            created->params.name.clear();
        }
        if (flags & VMDB_CLONE_PATH) {
            created->currentPath = context->currentPath;
        }
    }
    // `wait` comes along with the poll even when the other parameters aren't cloned.
    if (flags & VMDB_CLONE_POLL) {
        created->params.wait = Vmdb_GetCtxParam(context).wait;
        VMDB_TRY(Vmdb_SetCtxPoll(created.get(), Vmdb_GetCtxPoll(context)));
    }
    *clone = std::move(created);
    return VMDB_SUCCESS;
}

VmdbCtxParams Vmdb_GetCtxParam(const VmdbCtx* context) {
    const VmdbLockScope locked(context);
    return context->params;
}

void Vmdb_SetCtxParam(VmdbCtx* context, const VmdbCtxParams& params) {
    const VmdbLockScope locked(context);
    context->params = params;
}

VmdbDb* Vmdb_GetDb(const VmdbCtx* context) { return context->db; }

std::optional<std::string> Vmdb_GetCtxUser(const VmdbCtx* context) { return context->user; }

// A context can take the lock once, and its thread must release it. The scope holds the recursive
// lock too, so the count is 2 after the acquire and falls to 1 on return.
VmdbError Vmdb_Lock(VmdbCtx* context) {
    const VmdbLockScope locked(context);
    if (std::exchange(context->holdsLock, true)) {
        return VMDB_ALREADY_LOCKED;
    }
    MXUser_AcquireRecLock(context->db->lock.get());
    return VMDB_SUCCESS;
}

// Must run on the thread that called Vmdb_Lock, which owns the lock and so can change `holdsLock`
// without a scope.
VmdbError Vmdb_Unlock(VmdbCtx* context) {
    if (!std::exchange(context->holdsLock, false)) {
        return VMDB_NOT_LOCKED;
    }
    MXUser_ReleaseRecLock(context->db->lock.get());
    return VMDB_SUCCESS;
}

bool Vmdb_NotLocked(const VmdbCtx* context) { return !context->holdsLock; }

std::string Vmdb_GetCurrentPath(const VmdbCtx* context) {
    const VmdbLockScope locked(context);
    return context->currentPath;
}

// Stores the resolved path, so later joins start behind any cross reference. On failure the old
// path stays.
VmdbError Vmdb_SetCurrentPath(VmdbCtx* context, std::string_view path) {
    const VmdbLockScope locked(context);
    VmdbNode node;
    const VmdbError result = VmdbCtxResolve(context, path, &node);
    if (result < 0) {
        Warning("Vmdb_SetCurrentPath Failed: %s (%s)\n", std::string(path).c_str(),
                Vmdb_GetErrorText(result));
    } else {
        context->currentPath = std::move(node.path);
    }
    return result;
}

VmdbError Vmdb_GetAbsPath(VmdbCtx* context, std::string_view path, std::string* absolute) {
    const VmdbLockScope locked(context);
    VmdbNode node;
    const VmdbError result = VmdbCtxResolve(context, path, &node);
    // An absolute path needs no declaration, so VMDB_NO_SCHEMA still counts as success. Other
    // errors give an empty string.
    const bool resolved = result >= 0 || result == VMDB_NO_SCHEMA;
    *absolute = resolved ? std::move(node.path) : "";
    return resolved ? VMDB_SUCCESS : result;
}

// Works on the text alone: no references are followed, and the path needn't be declared.
VmdbError Vmdb_GetRelPath(const VmdbCtx* context, std::string_view path, std::string* relative) {
    return Store(VmdbUtil_RelPath(path, Vmdb_GetCurrentPath(context)), relative);
}

VmdbError Vmdb_GetParentPath(const VmdbCtx* context, std::string_view path, std::string* parent) {
    VMDB_TRY(Store(VmdbUtil_JoinPath(Vmdb_GetCurrentPath(context), path), parent));
    VMDB_TRY(Store(VmdbUtil_JoinPath(*parent, ".."), parent));
    // Input and output are the same string, which works because the new text is complete before
    // Store assigns it.
    return Vmdb_GetRelPath(context, *parent, parent);
}

VmdbError Vmdb_IsSchemaPath(VmdbCtx* context, std::string_view path) {
    const VmdbLockScope locked(context);
    VmdbNode node;
    const VmdbError result = VmdbCtxResolve(context, path, &node);
    // An undeclared path is an answer here and not an error. A broken reference on the way still
    // is one.
    return result == VMDB_NO_SCHEMA ? VMDB_FALSE : result;
}
