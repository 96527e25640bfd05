// Dumps of the tree database, and its trace file.
#include "lib/vmdb/vmdbDump.h"

#include <fcntl.h>

#include <algorithm>
#include <cinttypes>
#include <cstdarg>
#include <cstdlib>

#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/vmdb/cnxInt.h"

namespace {

using enum VmdbType;

// Describe indexes this with the number of a node's type, so the names must stand in the order of
// VmdbType and cover each of its values.
constexpr const char* kTypeNames[] = {"",     "STR",  "INT",   "BOOL",
                                      "ENUM", "XREF", "ONEOF", "<Unknown>"};

// Only a secret goes through VmdbLoggedValue, because that also cuts long values short; others are
// returned whole. A null value becomes an empty text.
std::string Shown(const VmdbDb* db, std::string_view path, VmdbValue value) {
    const VmdbSchemaNode* node = VmdbDbLookupSchema(db, path);
    return node != nullptr && node->secret ? VmdbLoggedValue(node, value)
                                           : std::string(value.value_or(""));
}

std::string ErrorOf(VmdbError error) {
    return "error=" + std::to_string(error) + "[" + Vmdb_GetErrorText(error) + "]";
}

// What follows the name of a node that has a type.
std::string Describe(VmdbCtx* context, const std::string& path, const VmdbSchemaInfo& node,
                     VmdbTree tree) {
    std::string text = std::string(", ") + kTypeNames[static_cast<int>(node.type)];
    // The schema view shows this declared default; the tuple view replaces it with what the node
    // reads as now.
    std::optional<std::string> value = node.defaultValue;
    if (tree == VmdbTree::Tuples) {
        const VmdbError read = Vmdb_AllocGet(context, path, &value);
        if (read < 0) {
            return text + ", " + ErrorOf(read);
        }
        // VMDB_FALSE means that the default was read. The mark goes right behind the type, so an
        // INT that was never written prints as "INT@@, 0".
        text += read == VMDB_FALSE ? "@@" : "";
    } else {
        for (const std::string& choice : node.choices) {
            // The address tells the first choice from the rest, so "a" and "b" become ":{a, b".
            // The next statement adds the closing brace.
            text += (&choice == node.choices.data() ? ":{" : ", ") + choice;
        }
        text += node.type == Enum ? "}" : node.type == Xref ? ":" + node.xrefTarget : "";
        // An INT default of "0" is left out like a missing one, and the line ends after the type.
        // A BOOL default of "0" goes on and prints "false".
        if (!value || (node.type == Int && value == "0")) {
            return text;
        }
    }
    const std::string shown = Shown(context->db, path, value);
    // A secret BOOL must not take this branch, since "true" or "false" would give its value away.
    // It falls through to the hidden text.
    if (node.type == Bool && !node.secret) {
        return text + (value == "0" ? ", false" : ", true");
    }
    return text + (node.type == Str ? ", \"" + shown + "\"" : ", " + shown);
}

// The tree calls return paths relative to the current path, so a "/" in front makes them absolute
// only while the context stands at the root, which Vmdb_DumpTree arranges. Any result but
// VMDB_SUCCESS ends the list, a failure as well as "there is none".
std::vector<std::string> ChildrenOf(VmdbCtx* atRoot, const std::string& path) {
    std::vector<std::string> children;
    std::string child;
    for (VmdbError found = Vmdb_GetFirstChild(atRoot, path, &child); found == VMDB_SUCCESS;
         found = Vmdb_GetNextSibling(atRoot, child, &child)) {
        children.push_back("/" + child);
    }
    return children;
}

// Prints one node, then calls itself for those below. `depth` counts path elements from the start
// of the dump and `indent` counts printed levels; they part where a wildcard shares its parent's
// line.
void DumpNode(VmdbCtx* atRoot, const std::string& path, VmdbTree tree, int depth, int indent) {
    const auto startLine = [=] { printf("(%02d/%02d)%*s", depth, indent, 2 * indent, ""); };
    std::string text(VmdbUtil_GetLastComponent(path));
    VmdbSchemaInfo node;
    startLine();
    if (const VmdbError error = VmdbDb_GetSchemaInfo(atRoot->db, path, &node); error < 0) {
        printf("(%s:%s);\n", text.c_str(), ErrorOf(error).c_str());
        return;
    }
    std::vector<std::string> children;
    // A cross reference is printed as a leaf, so the dump doesn't descend through it.
    if (node.type != Xref) {
        children = ChildrenOf(atRoot, path);
    }
    uint32_t flags = node.flags;
    if (node.type != None) {
        text += Describe(atRoot, path, node, tree);
    } else if (!children.empty() && VmdbUtil_IsWildcardPath(children[0])) {
        // A node without a type is joined with the wildcard below it, as in "list/#", and takes
        // the wildcard's flags. Only the first child is tested, so this relies on the wildcard
        // being listed ahead of the elements.
        text += "/" + std::string(VmdbUtil_GetLastComponent(children[0]));
        flags = VmdbDbLookupSchema(atRoot->db, children[0])->flags;
    }
    // Without the mask, any flag that isn't about peers would defeat both comparisons and print
    // "<>".
    flags &= VMDB_PEER_ALL;
    const char* brackets = flags == VMDB_PEER_READ ? "()" : flags == VMDB_PEER_ALL ? "[]" : "<>";
    printf("%c%s%c", brackets[0], text.c_str(), brackets[1]);

    // Collected before more is printed, because the end of this node's line depends on whether
    // anything follows.
    std::vector<std::pair<std::string, int>> below;  // with their depths
    for (const std::string& child : children) {
        const bool isWildcard = VmdbUtil_IsWildcardPath(child);
        if (tree == VmdbTree::Tuples) {
            // Wildcards hold no values of their own. Of a ONEOF node only the chosen child is
            // shown: when "op" holds "a", "op/a" appears and "op/b" doesn't.
            if (!isWildcard &&
                (node.type != OneOf ||
                 Vmdb_TestEqual(atRoot, path, VmdbUtil_GetLastComponent(child)) == 0)) {
                below.emplace_back(child, depth + 1);
            }
        } else if (isWildcard && node.type == None &&
                   VmdbDbLookupSchema(atRoot->db, child)->type == None) {
            // The wildcard is already in this node's name, so its members take its place. They lie
            // two elements deeper: "list" at depth 0 gives "mode" at depth 2, indented by one
            // level.
            for (const std::string& member : ChildrenOf(atRoot, child)) {
                below.emplace_back(member, depth + 2);
            }
        } else if (isWildcard || !VmdbUtil_IsElementPath(child)) {
            // Elements that exist are left out of the schema view, where the wildcard stands for
            // them.
            below.emplace_back(child, depth + 1);
        }
    }
    fputs(below.empty() ? ";\n" : " {\n", stdout);
    for (const auto& [child, childDepth] : below) {
        DumpNode(atRoot, child, tree, childDepth, indent + 1);
    }
    if (!below.empty()) {
        // Repeats the numbers of the opening line, so that the two can be matched.
        startLine();
        fputs("}\n", stdout);
    }
}

FILE* OpenTrace() {
    const char* directory = getenv("TMPDIR");
    std::string name = directory != nullptr && *directory != '\0' ? directory : "/tmp/";
    name += (name.ends_with('/') ? "vmdb-" : "/vmdb-") + std::to_string(gettid()) + ".log";
    // Anybody can foresee the name, so whatever has it already is never opened.
    unlink(name.c_str());
    // O_EXCL makes this fail if the name is taken again after the unlink, even by a symbolic link.
    Descriptor created(open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    FILE* const file = created ? fdopen(created.Get(), "w") : nullptr;
    if (file == nullptr) {
        Warning("Failed to open VMDB Log file: %s\n", name.c_str());
        return stderr;
    }
    // From here the stream owns the descriptor, and `created` must not close it too. On the
    // failure path above it still does.
    created.Take();
    Warning("VMDB Log file: %s\n", name.c_str());
    return file;
}

}  // namespace

void Vmdb_DumpTree(VmdbCtx* context, std::string_view path, VmdbTree tree) {
    const VmdbLockScope locked(context);
    fputs(tree == VmdbTree::Schema
              ? "====================VMDB=SCHEMA=BEGIN======================\n"
              : "=======================VMDB=BEGIN==========================\n",
          stdout);
    if (const auto whole = VmdbUtil_JoinPath(context->currentPath, path)) {
        // The path was joined first, as it is relative to the caller's current path. ChildrenOf
        // then needs the root. The old path is put back before the lock is released, so other
        // holders of the lock don't see the change.
        const std::string currentPath = std::exchange(context->currentPath, "/");
        DumpNode(context, *whole, tree, 0, 0);
        context->currentPath = currentPath;
    } else {
        printf("(00/00)error = %d\n", VMDB_BAD_PATH);
    }
    fputs("========================VMDB=END===========================\n", stdout);
}

void VmdbDb_PrintTuples(VmdbDb* db, std::string_view path, FILE* file) {
    const VmdbLockScope locked(db);
    // Walks the committed tuples themselves, so defaults and the writes of open transactions don't
    // appear, while nodes that were unset still do.
    for (const auto& [key, tuple] : VmdbSubtree(db->tuples, path)) {
        fprintf(file, "%s = %s (%" PRIu64 ")%s\n", std::string(key).c_str(),
                Shown(db, key, tuple.value.Get()).c_str(), tuple.generation,
                tuple.isSet ? "" : " not set");
    }
}

void VmdbDb_PrintUpdates(VmdbDb* db, std::span<const VmdbUpdate> updates, FILE* file) {
    const VmdbLockScope locked(db);
    for (const VmdbUpdate& update : updates) {
        // `localOnly` is tested first because it decides the name whatever the action is.
        const char* action = update.localOnly                   ? "LOCAL_UNSET"
                             : update.action == VmdbAction::Get ? "GET"
                             : update.action == VmdbAction::Set ? "SET"
                                                                : "UNSET";
        fprintf(file, "%s %s -> %s (%" PRIu64 ")\n", action, update.path.c_str(),
                Shown(db, update.path, update.value).c_str(), update.seq);
    }
}

VmdbError Vmdb_LogTree(VmdbCtx* context, std::string_view path) {
    const VmdbLockScope locked(context);
    std::string root;
    // A path that can't be resolved returns here, before anything is logged.
    VMDB_TRY(Vmdb_GetAbsPath(context, path, &root));
    for (const auto& [key, tuple] : VmdbSubtree(context->db->tuples, root)) {
        Warning(tuple.isSet ? "  SET(%s, %s)\n" : "UNSET(%s, %s)\n", std::string(key).c_str(),
                Shown(context->db, key, tuple.value.Get()).c_str());
    }
    return VMDB_SUCCESS;
}

VmdbError Vmdb_GetTreeStats(VmdbCtx* context, std::string_view path, VmdbTreeStats* stats) {
    const VmdbLockScope locked(context);
    *stats = {};
    std::string root;
    // The totals were cleared first, so a failure leaves them at zero.
    VMDB_TRY(Vmdb_GetAbsPath(context, path, &root));
    for (const auto& [key, tuple] : VmdbSubtree(context->db->tuples, root)) {
        stats->tuples++;
        // Keys are whole absolute paths, and unset tuples count too: "/t/op/" holding "a" adds 6
        // bytes here and 1 below.
        stats->pathBytes += key.size();
        stats->valueBytes += tuple.value.Text().size();
    }
    return VMDB_SUCCESS;
}

void VmdbDb_DumpStats(VmdbDb* db, bool verbose) {
    const VmdbLockScope locked(db);
    const auto isXref = [](const auto& row) { return row.second.type == Xref; };
    Warning("\n*********************************************************\n");
    Warning("Vmdb tuples=%zu schema=%zu xrefs=%zu subs=%zu cnxs=%zu\n",
            VmdbDb_Count(db, "/", VmdbTree::Tuples), VmdbDb_Count(db, "/", VmdbTree::Schema),
            size_t(std::ranges::count_if(VmdbSubtree(db->schema, "/"), isXref)), db->mounts.size(),
            db->connections.size());
    int number = 0;
    // Contexts are kept oldest first, so number 1 is the newest.
    for (const VmdbCtx* context : std::views::reverse(db->contexts)) {
        Warning("Context(%2d)=%p stmts=%-8zu name=%s\n", ++number,
                static_cast<const void*>(context), context->pending.size(),
                context->params.name.empty() ? "(null)" : context->params.name.c_str());
        for (const auto& callback : std::views::reverse(context->registrations)) {
            if (verbose || !callback->updates.empty()) {
                Warning("   updates=%-8zu path=%s\n", callback->updates.size(),
                        callback->path.c_str());
            }
        }
    }
}

void VmdbDb_LogCallbacks(VmdbDb* db) {
    const VmdbLockScope locked(db);
    Warning("Call back list : \n");
    for (const VmdbCtx* context : std::views::reverse(db->contexts)) {
        Warning("On context %p : \n", static_cast<const void*>(context));
        int number = 0;
        for (const auto& callback : std::views::reverse(context->registrations)) {
            Warning("CB %d : %s (%x) \n", number++, callback->path.c_str(), callback->flags);
        }
    }
    // This takes the lock a second time, which works because it is recursive.
    Warning("Total number of callbacks = %zu\n", VmdbDb_CountCallbacks(db));
}

// The result can be out of date on return unless the caller holds the lock itself.
size_t VmdbDb_CountCallbacks(VmdbDb* db) {
    const VmdbLockScope locked(db);
    size_t count = 0;
    for (const VmdbCtx* context : db->contexts) {
        count += context->registrations.size();
    }
    return count;
}

void VmdbDb_PrintSubs(VmdbDb* db, FILE* file) {
    const VmdbLockScope locked(db);
    for (const auto& [path, cnx] : db->mounts) {
        fprintf(file, "%s -> %p (%s)\n", path.c_str(), static_cast<const void*>(cnx),
                cnx->path.c_str());
    }
}

void VmdbTrace_Printf(const char* format, ...) {
    // Opened once, by whichever thread traces first. Its number names the file for the whole
    // process, and later changes of TMPDIR have no effect.
    static FILE* const file = OpenTrace();
    va_list arguments;
    va_start(arguments, format);
    vfprintf(file, format, arguments);
    va_end(arguments);
    // Flushed at each call, so that the trace is complete up to the last call if the process
    // crashes.
    fflush(file);
}

void VmdbCnxTrace(const VmdbCnx* cnx, VmdbPipeDirection direction, const std::string& text) {
    VmdbTrace_Printf("%c %s %s \n", direction == VmdbPipeDirection::Write ? '>' : '<', text.c_str(),
                     cnx->path.c_str());
}
