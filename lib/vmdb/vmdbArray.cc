// Elements of arrays, and the ways from one node to the next.
#include <algorithm>

#include "lib/vmdb/vmdbInt.h"

namespace {

using Path = std::optional<std::string>;

bool IsBeingRemoved(const VmdbCtx* context, std::string_view element) {
    const auto found = context->pending.find(element);
    return found != context->pending.end() && found->second.action == VmdbAction::Unset;
}

// The first element of `array` that exists and has an entry in `map` at or behind `from`.
template <typename Map>
Path FirstElementIn(const VmdbCtx* context, const Map& map, const std::string& array,
                    const std::string& from) {
    const std::string prefix = array + "#";
    for (auto at = map.lower_bound(from); at != map.end() && at->first.starts_with(prefix);) {
        const std::string_view element = VmdbUtil_Ancestor(at->first, VmdbUtil_Depth(array) + 1);
        // A value that was written at the wildcard itself would lead back to the array's start.
        if (!VmdbUtil_IsWildcardPath(element) && VmdbDbElementExists(context, element)) {
            return std::string(element);
        }
        at = map.lower_bound(VmdbUtil_SubtreeEnd(element));
    }
    return std::nullopt;
}

Path Earlier(const Path& a, const Path& b) { return a && b ? std::min(a, b) : a ? a : b; }

// A derived array also has the elements of its original.
Path NextElement(const VmdbCtx* context, const VmdbNode& node) {
    const std::string array(VmdbUtil_ParentPath(node.path));
    const std::string from =
        VmdbUtil_IsWildcardPath(node.path) ? array + "#" : VmdbUtil_SubtreeEnd(node.path);
    const Path own = Earlier(FirstElementIn(context, context->db->tuples, array, from),
                             FirstElementIn(context, context->pending, array, from));
    const Path source = node.schema->derived ? VmdbSourcePath(node) : std::nullopt;
    const VmdbSchemaNode* schema = source ? VmdbDbLookupSchema(context->db, *source) : nullptr;
    const Path inherited = schema ? NextElement(context, {*source, schema}) : std::nullopt;
    return inherited ? Earlier(own, VmdbUtil_JoinPath(array, VmdbUtil_GetLastComponent(*inherited)))
                     : own;
}

// The first declared child of `parent` whose name and "/" sort at or behind `from`.
Path DeclaredChild(const VmdbDb* db, std::string_view parent, std::string_view from) {
    const std::string prefix = VmdbUtil_SchemaPath(parent);
    auto found = db->schema.lower_bound(prefix + std::string(from));
    if (found != db->schema.end() && found->first == prefix) {
        ++found;
    }
    if (found == db->schema.end() || !found->first.starts_with(prefix)) {
        return std::nullopt;
    }
    return std::string(parent).append(found->first.substr(prefix.size()));
}

Path NextSibling(const VmdbCtx* context, const VmdbNode& node) {
    const std::string_view parent = VmdbUtil_ParentPath(node.path);
    if (parent.empty()) {
        return std::nullopt;
    }
    if (!VmdbUtil_IsElementPath(node.path)) {
        return DeclaredChild(context->db, parent,
                             VmdbUtil_SubtreeEnd(node.path.substr(parent.size())));
    }
    // Plain children follow the last element.
    constexpr char kBehindElements[] = {'#' + 1, '\0'};
    const Path element = NextElement(context, node);
    return element ? element : DeclaredChild(context->db, parent, kBehindElements);
}

VmdbError Answer(const VmdbCtx* context, const Path& path, std::string* output) {
    if (!path || path->size() > kVmdbMaxPathLength) {
        output->clear();
        return path ? VMDB_BAD_PATH : VMDB_FALSE;
    }
    *output = VmdbUtil_RelPath(*path, context->currentPath).value_or(*path);
    return VMDB_SUCCESS;
}

VmdbError WalkFrom(VmdbCtx* context, const VmdbNode& node,
                   const std::function<VmdbError(const std::string&)>& visit, VmdbOrder order) {
    if (VmdbUtil_IsWildcardPath(node.path)) {
        return VMDB_SUCCESS;
    }
    if (order == VmdbOrder::ParentsFirst) {
        VMDB_TRY(visit(node.path));
    }
    const bool isOneOf = node.schema->type == VmdbType::OneOf;
    std::optional<std::string> selected;
    if (isOneOf) {
        static_cast<void>(VmdbCtxReadNode(context, node, &selected));  // unreadable selects nothing
    }
    for (Path path = DeclaredChild(context->db, node.path, ""); path;) {
        const VmdbNode child{*path, VmdbDbLookupSchema(context->db, *path)};
        if (!isOneOf || selected == VmdbUtil_GetLastComponent(child.path)) {
            VMDB_TRY(WalkFrom(context, child, visit, order));
        }
        path = NextSibling(context, child);
    }
    if (order == VmdbOrder::ChildrenFirst) {
        VMDB_TRY(visit(node.path));
    }
    return VMDB_SUCCESS;
}

}  // namespace

bool VmdbDbElementExists(const VmdbCtx* context, std::string_view path) {
    for (const auto& [key, pending] : VmdbSubtree(context->pending, path)) {
        if (pending.action == VmdbAction::Set) {
            return true;
        }
    }
    return !IsBeingRemoved(context, path) && !VmdbSubtree(context->db->tuples, path).empty();
}

VmdbError Vmdb_NewArrayIndex(VmdbCtx* context, std::string_view path, std::string* element) {
    const VmdbLockScope locked(context);
    std::string whole;
    VMDB_TRY(Vmdb_GetAbsPath(context, path, &whole));
    if (whole == "/") {
        return VMDB_BAD_PATH;
    }
    const std::string prefix =
        std::string(VmdbUtil_ParentPath(whole)) + (VmdbUtil_IsCmdElementPath(whole) ? "##" : "#");
    do {
        whole = prefix + VmdbUtil_FormatIndex(++context->db->nextIndex) + "/";
    } while (VmdbDbElementExists(context, whole));
    VMDB_TRY(Answer(context, whole, element));
    return VMDB_FALSE;
}

VmdbError Vmdb_GetFirstChild(VmdbCtx* context, std::string_view path, std::string* child) {
    const VmdbLockScope locked(context);
    VmdbNode node;
    VMDB_TRY(VmdbCtxResolve(context, path, &node));
    return Answer(context, DeclaredChild(context->db, node.path, ""), child);
}

VmdbError Vmdb_GetNextSibling(VmdbCtx* context, std::string_view path, std::string* next) {
    const VmdbLockScope locked(context);
    VmdbNode node;
    VMDB_TRY(VmdbCtxResolve(context, path, &node));
    return Answer(context, NextSibling(context, node), next);
}

VmdbError Vmdb_CountArrayElements(VmdbCtx* context, std::string_view path, int32_t* count) {
    const VmdbLockScope locked(context);
    *count = 0;
    VmdbNode node;
    VMDB_TRY(VmdbCtxResolve(context, path, &node));
    if (!VmdbUtil_IsElementPath(node.path)) {
        return VMDB_BAD_ARGUMENT;
    }
    while (const Path next = NextElement(context, node)) {
        node.path = *next;
        ++*count;
    }
    return VMDB_SUCCESS;
}

VmdbError Vmdb_IsLastArrayElement(VmdbCtx* context, std::string_view path, bool* last) {
    int32_t behind;
    const VmdbError result = Vmdb_CountArrayElements(context, path, &behind);
    *last = result >= 0 && behind == 0;
    return result;
}

VmdbError Vmdb_ElementHasData(VmdbCtx* context, std::string_view path) {
    const VmdbLockScope locked(context);
    std::string whole;
    VMDB_TRY(Vmdb_GetAbsPath(context, path, &whole));
    const auto isData = [](const auto& row) { return VmdbUtil_FindCmdArray(row.first).empty(); };
    return VmdbUtil_HasNoElement(whole) ||
                   std::ranges::any_of(VmdbSubtree(context->db->tuples, whole), isData)
               ? VMDB_SUCCESS
               : VMDB_FALSE;
}

VmdbError Vmdb_Walk(VmdbCtx* context, std::string_view path,
                    const std::function<VmdbError(const std::string& path)>& visit,
                    VmdbOrder order) {
    const VmdbLockScope locked(context);
    VmdbNode node;
    VMDB_TRY(VmdbCtxResolve(context, path, &node));
    return WalkFrom(context, node, visit, order);
}

VmdbError Vmdb_ReadTree(VmdbCtx* context, std::string_view path) {
    if (Vmdb_NotInTransaction(context)) {
        return VMDB_NOT_IN_TRANSACTION;
    }
    std::string value;
    const auto read = [&](const std::string& node) { return Vmdb_Get(context, node, &value); };
    return Vmdb_Walk(context, path, read, VmdbOrder::ParentsFirst);
}
