// Reading and writing values through a context.
#include <algorithm>
#include <cstdlib>
#include <set>

#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/vmdb/cnx.h"
#include "lib/vmdb/vmdbInt.h"

namespace {

bool HasValue(const VmdbCtx* context, const std::string& path) {
    const auto found = context->pending.find(path);
    return found != context->pending.end() ? found->second.tuple.isSet
                                           : VmdbDbGetTuple(context->db, path).isSet;
}

// Resolves a path that has to lie in the selected branch of every ONEOF node above it.
VmdbError Reach(VmdbCtx* context, std::string_view path, VmdbNode* node) {
    VMDB_TRY(VmdbCtxResolve(context, path, node));
    if (node->schema->oneOf.Get() == nullptr || HasValue(context, node->path)) {
        return VMDB_SUCCESS;
    }
    for (const VmdbSchemaNode* above = node->schema->oneOf.Get(); above;
         above = above->oneOf.Get()) {
        const VmdbNode oneOf{std::string(VmdbUtil_Ancestor(node->path, above->depth)), above};
        const std::string_view branch =
            VmdbUtil_GetLastComponent(VmdbUtil_Ancestor(node->path, above->depth + 1));
        std::optional<std::string> selected;
        VMDB_TRY(VmdbCtxReadNode(context, oneOf, &selected));
        if (selected != branch) {
            Log("%s: One-of: %s %s [%s]\n", "VmdbCtxCheckOneof", oneOf.path.c_str(),
                std::string(branch).c_str(), selected.value_or("").c_str());
            return VMDB_ONEOF_VIOLATED;
        }
    }
    return VMDB_SUCCESS;
}

// Adds a set or an unset to the open transaction.
VmdbPending& Record(VmdbCtx* context, const std::string& path, VmdbAction action, VmdbValue value) {
    const size_t known = context->pending.size();
    VmdbPending& pending = VmdbCtxTouch(context, path);
    pending.readFirst |= context->pending.size() == known && pending.action == VmdbAction::Get;
    pending.action = action;
    pending.localOnly = false;
    pending.tuple.isSet = action == VmdbAction::Set;
    if (action == VmdbAction::Set) {
        pending.tuple.value = value == "" ? std::nullopt : value;
    }
    context->dirty = true;
    return pending;
}

void UnsetTree(VmdbCtx* context, const std::string& root) {
    std::set<std::string> paths;
    const auto collect = [&](std::string_view path, bool isSet) {
        if (isSet) {
            paths.emplace(path);
        }
        for (; path.size() >= root.size(); path = VmdbUtil_ParentPath(path)) {
            if (VmdbUtil_IsElementPath(path)) {
                paths.emplace(path);
            }
        }
    };
    collect(root, context->db->tuples.contains(root));
    for (const auto& [path, pending] : VmdbSubtree(context->pending, root)) {
        collect(path, pending.tuple.isSet);
    }
    for (const auto& [path, tuple] : VmdbSubtree(context->db->tuples, root)) {
        collect(path, tuple.isSet);
    }
    for (const std::string& path : paths) {
        Record(context, path, VmdbAction::Unset, std::nullopt);
    }
}

VmdbError SetNode(VmdbCtx* context, const VmdbNode& node, VmdbValue value) {
    std::optional<std::string> relative;
    if (node.schema->type == VmdbType::Xref && value && value->starts_with('/')) {
        relative = VmdbUtil_RelPathKeepLast(*value, node.path);
        if (!relative) {
            return VMDB_BAD_PATH;
        }
        value = *relative;
    }
    VMDB_TRY(VmdbDbCheckDataType(context->db, *node.schema, node.path, value));
    if (node.schema->type == VmdbType::OneOf) {
        std::optional<std::string> selected;
        VMDB_TRY(VmdbCtxReadNode(context, node, &selected));
        if (selected && *selected != value.value_or("")) {
            UnsetTree(context, node.path);
        }
    }
    Record(context, node.path, VmdbAction::Set, value);
    return VMDB_SUCCESS;
}

// Runs `write` in the open transaction, or in one of its own. The lock is held throughout, so that
// a single write is never stale.
template <typename Write>
VmdbError InTransaction(VmdbCtx* context, Write write) {
    VmdbLockScope locked(context);
    if (context->inTransaction) {
        return write();
    }
    context->inTransaction = true;
    const VmdbError result = write();
    VMDB_TRY(VmdbCtxEnd(context, result < 0 ? VmdbEnd::Abort : VmdbEnd::Commit,
                        VmdbCompletion::Awaited, 0, &locked));
    return result;
}

template <typename Number, typename Parsed>
VmdbError GetNumber(VmdbCtx* context, std::string_view path,
                    Parsed (*parse)(const char*, char**, int), Number* value) {
    *value = 0;
    std::string text;
    VMDB_TRY(Vmdb_Get(context, path, &text));
    char* end;
    const Parsed number = parse(text.c_str(), &end, 10);
    if (end == text.c_str() || (sizeof(Number) < sizeof number && number > Parsed{UINT32_MAX})) {
        return VMDB_TYPE_MISMATCH;
    }
    *value = static_cast<Number>(number);
    return VMDB_SUCCESS;
}

// The sets that copy the values at and below `from` to `to`, without their generations.
VmdbError ListCopies(VmdbCtx* source, std::string_view from, const std::string& to,
                     std::vector<VmdbUpdate>* copies) {
    const VmdbLockScope locked(source);
    VmdbNode root;
    VMDB_TRY(VmdbCtxResolve(source, from, &root));
    for (const auto& [path, tuple] : VmdbSubtree(source->db->tuples, root.path)) {
        if (tuple.isSet) {
            VMDB_TRY(VmdbCtxCheckAccess(source, path, VmdbAction::Get));
            const auto copy = VmdbUtil_JoinPath(to, path.substr(root.path.size()));
            if (!copy) {
                return VMDB_BAD_PATH;
            }
            copies->push_back({VmdbAction::Set, *copy, tuple.State().value});
        }
    }
    return VMDB_SUCCESS;
}

}  // namespace

// ---- Reading ---------------------------------------------------------------------------------

VmdbError VmdbCtxReadNode(VmdbCtx* context, const VmdbNode& node,
                          std::optional<std::string>* value) {
    value->reset();
    VMDB_TRY(VmdbCtxCheckAccess(context, node.path, VmdbAction::Get));
    VmdbTupleState tuple = context->inTransaction ? VmdbCtxTouch(context, node.path).tuple
                                                  : VmdbDbGetTuple(context->db, node.path);
    if (node.schema->type == VmdbType::None) {
        return VMDB_SUCCESS;
    }
    if (tuple.isSet) {
        *value = std::move(tuple.value);
    } else if (!node.schema->derived) {
        *value = node.schema->Default();
    } else {
        const std::optional<std::string> source = VmdbSourcePath(node);
        const VmdbSchemaNode* schema = source ? VmdbDbLookupSchema(context->db, *source) : nullptr;
        VMDB_TRY(schema ? VmdbCtxReadNode(context, {*source, schema}, value) : VMDB_BAD_PATH);
    }
    if (node.schema->type == VmdbType::Xref && *value) {
        *value = VmdbUtil_JoinPath(node.path, **value);
        if (!*value) {
            return VMDB_BAD_PATH;
        }
    }
    return tuple.isSet ? VMDB_SUCCESS : VMDB_FALSE;
}

VmdbError Vmdb_AllocGet(VmdbCtx* context, std::string_view path,
                        std::optional<std::string>* value) {
    const VmdbLockScope locked(context);
    VmdbNode node;
    VmdbError result = Reach(context, path, &node);
    value->reset();
    if (result >= 0) {
        result = VmdbCtxReadNode(context, node, value);
    }
    if (result < 0 && result != VMDB_ONEOF_VIOLATED) {
        Warning("VmdbCtxGet: Failed to get %s (%s)\n", node.path.c_str(),
                Vmdb_GetErrorText(result));
    }
    return result;
}

VmdbError Vmdb_Get(VmdbCtx* context, std::string_view path, std::string* value) {
    std::optional<std::string> found;
    const VmdbError result = Vmdb_AllocGet(context, path, &found);
    *value = std::move(found).value_or("");
    return result;
}

VmdbError Vmdb_GetLong(VmdbCtx* context, std::string_view path, int64_t* value) {
    return GetNumber(context, path, strtoll, value);
}
VmdbError Vmdb_GetULong(VmdbCtx* context, std::string_view path, uint64_t* value) {
    return GetNumber(context, path, strtoull, value);
}
VmdbError Vmdb_GetInt(VmdbCtx* context, std::string_view path, int32_t* value) {
    return GetNumber(context, path, strtoll, value);
}
VmdbError Vmdb_GetUint(VmdbCtx* context, std::string_view path, uint32_t* value) {
    return GetNumber(context, path, strtoull, value);
}
VmdbError Vmdb_GetBool(VmdbCtx* context, std::string_view path, bool* value) {
    return GetNumber(context, path, strtoll, value);
}

VmdbError Vmdb_GetBinary(VmdbCtx* context, std::string_view path, std::vector<uint8_t>* value) {
    value->clear();
    std::string text;
    VMDB_TRY(Vmdb_Get(context, path, &text));
    auto bytes = Base64_EasyDecode(text);
    if (!bytes) {
        Warning("Vmdb_GetBinary: Failed to get %s (%s)\n", std::string(path).c_str(),
                Vmdb_GetErrorText(VMDB_ERROR));
        return VMDB_ERROR;
    }
    *value = *std::move(bytes);
    return VMDB_SUCCESS;
}

VmdbError Vmdb_IsSet(VmdbCtx* context, std::string_view path) {
    const VmdbLockScope locked(context);
    VmdbNode node;
    VMDB_TRY(Reach(context, path, &node));
    const bool isSet = VmdbUtil_IsElementPath(node.path) ? VmdbDbElementExists(context, node.path)
                                                         : HasValue(context, node.path);
    return isSet ? VMDB_SUCCESS : VMDB_FALSE;
}

VmdbError Vmdb_TestEqual(VmdbCtx* context, std::string_view path, VmdbValue value) {
    std::string text;
    VMDB_TRY(Vmdb_Get(context, path, &text));
    return text == value.value_or("") ? VMDB_SUCCESS : VMDB_FALSE;
}

VmdbError Vmdb_WaitForValue(VmdbCtx* context, std::string_view path, VmdbValue value,
                            VmdbWait until, int32_t count) {
    VmdbLockScope locked(context);
    const std::shared_ptr<VmdbCtx> keptAlive = context->shared_from_this();
    const auto wait = context->params.wait;
    const std::string currentPath = context->currentPath;  // callbacks may move it
    const auto whole = VmdbUtil_JoinPath(currentPath, path);
    if (wait == nullptr || !whole) {
        return wait == nullptr ? VMDB_NO_CALLBACK : VMDB_BAD_PATH;
    }
    std::string connection;
    static_cast<void>(VmdbDbGetCnxPath(context->db, *whole, &connection));
    const auto isLost = [&] {
        const VmdbLockScope lockedMeanwhile(context);
        return !connection.empty() && (!context->db->connections.contains(connection) ||
                                       atoi(VmdbDbGetTuple(context->db, connection + "lastError/")
                                                .value.value_or("0")
                                                .c_str()) < 0);
    };
    auto& waiting = context->db->waiting;
    waiting.push_back(context);
    locked.Release();

    const VmdbError wanted = until == VmdbWait::UntilEqual ? VMDB_SUCCESS : VMDB_FALSE;
    VmdbError answer;
    while ((answer = Vmdb_TestEqual(context, *whole, value)) >= 0 && answer != wanted &&
           count != 0) {
        if (isLost()) {
            answer = VMDB_PIPE_BROKEN;
            break;
        }
        wait(&count);
    }
    const VmdbLockScope lockedAgain(context);
    waiting.erase(std::ranges::find(waiting, context));
    context->currentPath = currentPath;
    VMDB_TRY(answer);
    return answer == wanted ? VMDB_SUCCESS : VMDB_FALSE;
}

// ---- Writing ---------------------------------------------------------------------------------

VmdbError Vmdb_Set(VmdbCtx* context, std::string_view path, VmdbValue value) {
    return InTransaction(context, [&] {
        VmdbNode node;
        VmdbError result = Reach(context, path, &node);
        if (result >= 0) {
            result = SetNode(context, node, value);
        }
        if (result < 0) {
            Warning("%s: Failed to set %s to %s (%s)\n", "Vmdb_Set", std::string(path).c_str(),
                    VmdbLoggedValue(node.schema, value).c_str(), Vmdb_GetErrorText(result));
        }
        return result;
    });
}

VmdbError Vmdb_SetLong(VmdbCtx* context, std::string_view path, int64_t value) {
    return Vmdb_Set(context, path, std::to_string(value));
}
VmdbError Vmdb_SetULong(VmdbCtx* context, std::string_view path, uint64_t value) {
    return Vmdb_Set(context, path, std::to_string(value));
}
VmdbError Vmdb_SetInt(VmdbCtx* context, std::string_view path, int32_t value) {
    return Vmdb_SetLong(context, path, value);
}
VmdbError Vmdb_SetUint(VmdbCtx* context, std::string_view path, uint32_t value) {
    return Vmdb_SetLong(context, path, value);
}
VmdbError Vmdb_SetBool(VmdbCtx* context, std::string_view path, bool value) {
    return Vmdb_SetLong(context, path, value);
}
VmdbError Vmdb_SetBinary(VmdbCtx* context, std::string_view path, std::span<const uint8_t> value) {
    return Vmdb_Set(context, path, Base64_EasyEncode(value.data(), value.size()));
}

VmdbError Vmdb_SetIfModified(VmdbCtx* context, std::string_view path, VmdbValue value,
                             bool* changed) {
    bool differs = false;
    const VmdbError result = InTransaction(context, [&] {
        std::string text;
        const VmdbError read = Vmdb_Get(context, path, &text);
        differs = read == VMDB_FALSE || text != value.value_or("");
        return read >= 0 && differs ? Vmdb_Set(context, path, value) : read;
    });
    if (changed != nullptr) {
        *changed = result >= 0 && differs;
    }
    return result;
}

VmdbError Vmdb_SetLongIfModified(VmdbCtx* context, std::string_view path, int64_t value,
                                 bool* changed) {
    return Vmdb_SetIfModified(context, path, std::to_string(value), changed);
}
VmdbError Vmdb_SetIntIfModified(VmdbCtx* context, std::string_view path, int32_t value,
                                bool* changed) {
    return Vmdb_SetLongIfModified(context, path, value, changed);
}
VmdbError Vmdb_SetBoolIfModified(VmdbCtx* context, std::string_view path, bool value,
                                 bool* changed) {
    return Vmdb_SetLongIfModified(context, path, value, changed);
}

VmdbError Vmdb_Unset(VmdbCtx* context, std::string_view path) {
    const VmdbError result = InTransaction(context, [&] {
        VmdbNode node;
        VMDB_TRY(Reach(context, path, &node));
        UnsetTree(context, node.path);
        return VMDB_SUCCESS;
    });
    if (result < 0) {
        Log("%s failed: %s (%s)\n", __func__, std::string(path).c_str(), Vmdb_GetErrorText(result));
    }
    return result;
}

VmdbError Vmdb_LocalArrayUnset(VmdbCtx* context, std::string_view path, VmdbCommands which) {
    return InTransaction(context, [&] {
        VmdbNode node;
        VMDB_TRY(Reach(context, path, &node));
        if (!VmdbUtil_IsCmdElementPath(node.path)) {
            return VMDB_BAD_PATH;
        }
        const std::string_view name = VmdbUtil_GetLastComponent(VmdbUtil_FindCmdArray(node.path));
        if (which == VmdbCommands::All || name.find('_') != std::string_view::npos) {
            Record(context, node.path, VmdbAction::Unset, std::nullopt).localOnly = true;
        }
        return VMDB_SUCCESS;
    });
}

VmdbError Vmdb_CopyTree(VmdbCtx* context, std::string_view from, std::string_view to) {
    if (!Vmdb_NotInTransaction(context)) {
        return VMDB_IN_TRANSACTION;
    }
    return InTransaction(context, [&] {
        std::string root;
        std::vector<VmdbUpdate> copies;
        VMDB_TRY(Vmdb_GetAbsPath(context, to, &root));
        VMDB_TRY(ListCopies(context, from, root, &copies));
        for (const VmdbUpdate& copy : copies) {
            Record(context, copy.path, VmdbAction::Set, copy.value);
        }
        return VMDB_SUCCESS;
    });
}

VmdbError Vmdb_CopyTuples(VmdbCtx* source, VmdbCtx* destination, std::string_view from,
                          std::string_view to) {
    std::string root;
    std::vector<VmdbUpdate> copies;
    VMDB_TRY(Vmdb_GetAbsPath(destination, to, &root));
    VMDB_TRY(ListCopies(source, from, root, &copies));
    return InTransaction(destination, [&] {
        for (const VmdbUpdate& copy : copies) {
            Record(destination, copy.path, VmdbAction::Set, copy.value).tuple.generation = 0;
        }
        return VMDB_SUCCESS;
    });
}
