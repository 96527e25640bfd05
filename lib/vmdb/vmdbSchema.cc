// The cursor that declares subtrees of the schema.
#include "lib/vmdb/vmdbSchema.h"

#include <algorithm>

#include "lib/log/log.h"
#include "lib/vmdb/cnxInt.h"

namespace {

// Runs `step` unless the run has failed.
template <typename Step>
void TakeStep(VmdbSchemaCursor* cursor, VmdbCaller caller, Step step) {
    // A negative error sticks, so a declaring function needs no checks between its calls.
    if (cursor->error < 0) {
        return;
    }
    const VmdbError error = step();
    // A mounted function may have failed and said so.
    if (error < 0 && cursor->error >= 0) {
        Warning("%s:%u: Schema declaration error: %d, %s\n", caller.file_name(), caller.line(),
                error, Vmdb_GetErrorText(error));
    }
    cursor->error = error;
}

// Declares a child of the node at the cursor, and moves there.
VmdbError EnterChild(VmdbSchemaCursor* cursor, std::string_view name, const VmdbSchemaForm& form,
                     VmdbSchemaMark mark, VmdbError ifDifferent) {
    VmdbSchemaNode* node = cursor->levels.back().node;
    // The path grows before anything is checked. After a failure it is longer than the last level
    // says, which does no harm because no later step runs.
    cursor->path.append(name) += '/';
    VmdbDeclaration declaration{
        .flags = mark.flags == VmdbSchemaMark::kParentsFlags ? node->flags : mark.flags,
        .type = form.type,
        .secret = mark.secret};
    if (form.defaultValue != nullptr) {
        declaration.defaultValue = form.defaultValue;
    }
    std::string choices;
    if (form.type == VmdbType::Enum) {
        // Each choice ends up closed by a NUL, the last one too: "a|b" becomes "a", NUL, "b", NUL.
        // `choices` is declared outside the branch so that it outlives the call that adds the
        // node.
        choices.append(form.detail) += '|';
        std::ranges::replace(choices, '|', '\0');
        declaration.choices = choices;
    } else if (form.type == VmdbType::Xref) {
        declaration.xrefTarget = form.detail;
    }
    VmdbError error = VMDB_BAD_PATH;
    if (cursor->path.size() <= kVmdbMaxPathLength) {
        // `node` goes in as the parent and is overwritten with the child.
        error = VmdbDbAddNode(cursor->db, node, cursor->path, declaration, &node);
    }
    // The caller decides what a conflict with an earlier declaration means. Groups on the way,
    // entered nodes and mount points pass VMDB_FALSE and accept the node as it is; a plain row
    // passes the mismatch on and fails.
    if (error == VMDB_SCHEMA_MISMATCH) {
        error = ifDifferent;
    }
    if (error < 0) {
        return VmdbDbLogFailedDeclaration(cursor->path, error);
    }
    // VMDB_FALSE means that the node was there before, so only a new one is noted.
    if (error == VMDB_SUCCESS) {
        VmdbCnxNoteSchema(cursor->db, cursor->path);
    }
    cursor->levels.push_back({cursor->path.size(), node});
    return error;
}

// Goes up until the cursor is above `path`, and returns the rest of the way. Rows follow each other
// down the tree, so most of the way is there already.
std::string_view GoUpTowards(VmdbSchemaCursor* cursor, std::string_view path) {
    // The loop can't pop the entered level: there `here` is empty, and any path begins with that.
    // With the cursor at "op/a/in/" and the row "op/a/out", one level goes and "out" is returned.
    // A row that names the cursor's own node, "op/a" at "op/a/", goes up to "op/" and declares it
    // again.
    const size_t start = cursor->levels[cursor->entered.back()].pathLength;
    for (;; cursor->levels.pop_back()) {
        cursor->path.resize(cursor->levels.back().pathLength);
        const std::string_view here = std::string_view(cursor->path).substr(start);
        if (path.starts_with(here)) {
            return path.substr(here.size());
        }
    }
}

// Declares the groups on the way, and stays at the node.
VmdbError DeclareRow(VmdbSchemaCursor* cursor, std::string_view path, const VmdbSchemaForm& form,
                     VmdbSchemaMark mark, VmdbError ifDifferent) {
    std::string_view rest = GoUpTowards(cursor, path);
    for (size_t end; (end = rest.find('/')) != std::string_view::npos;) {
        VMDB_TRY(EnterChild(cursor, rest.substr(0, end), {}, {}, VMDB_FALSE));
        rest.remove_prefix(end + 1);
    }
    return rest.empty() ? VMDB_SUCCESS : EnterChild(cursor, rest, form, mark, ifDifferent);
}

VmdbError DeclareOrMount(VmdbSchemaCursor* cursor, std::string_view path,
                         const VmdbSchemaForm& form, VmdbSchemaMark mark) {
    if (form.mount == nullptr) {
        return DeclareRow(cursor, path, form, mark, VMDB_SCHEMA_MISMATCH);
    }
    // The empty form lets an earlier row give the mount point a type of its own.
    VMDB_TRY(DeclareRow(cursor, path, {}, mark, VMDB_FALSE));
    // Paths inside the mounted function begin at this node. That function must pair its Enter and
    // Leave calls, or the pop below removes the wrong level.
    cursor->entered.push_back(cursor->levels.size() - 1);
    form.mount(cursor);
    cursor->entered.pop_back();
    return cursor->error;
}

}  // namespace

VmdbError VmdbSchema_Run(VmdbDb* db, VmdbSchemaFn declare) {
    const VmdbLockScope locked(db);
    VmdbSchemaCursor cursor{db, "/", {{1, &db->schema["/"]}}, {0}};
    declare(&cursor);
    // As a step, this check is skipped after a failure, when an Enter may rightly lack its Leave.
    // On success it also replaces a VMDB_FALSE left by the last row.
    TakeStep(&cursor, VmdbCaller::current(),
             [&] { return cursor.entered.size() == 1 ? VMDB_SUCCESS : VMDB_ERROR; });
    return cursor.error;
}

void VmdbSchema_DeclareNode(VmdbSchemaCursor* cursor, std::string_view path,
                            const VmdbSchemaForm& form, VmdbSchemaMark mark, VmdbCaller caller) {
    TakeStep(cursor, caller, [&] { return DeclareOrMount(cursor, path, form, mark); });
}

void VmdbSchema_DeclareNodes(VmdbSchemaCursor* cursor, std::span<const VmdbSchemaRow> rows,
                             VmdbCaller caller) {
    for (const VmdbSchemaRow& row : rows) {
        VmdbSchema_DeclareNode(cursor, row, caller);
    }
}

void VmdbSchema_DeriveTree(VmdbSchemaCursor* cursor, std::string_view path, std::string_view source,
                           uint32_t flags, VmdbCaller caller) {
    TakeStep(cursor, caller, [&] {
        // Only the entered level fits an empty path, so the cursor drops back to it and `path` is
        // joined to the right base.
        GoUpTowards(cursor, "");
        const auto whole = VmdbUtil_JoinPath(cursor->path, path);
        if (!whole) {
            return VMDB_BAD_PATH;
        }
        VMDB_TRY(VmdbDb_DeriveSchema(cursor->db, *whole, source));
        // The flags come last because the copied nodes must exist first.
        VmdbDb_SetSchemaFlags(cursor->db, *whole, flags);
        return VMDB_SUCCESS;
    });
}

void VmdbSchema_Enter(VmdbSchemaCursor* cursor, std::string_view path, VmdbCaller caller) {
    TakeStep(cursor, caller, [&] {
        VMDB_TRY(DeclareRow(cursor, path, {}, {}, VMDB_FALSE));
        cursor->entered.push_back(cursor->levels.size() - 1);
        return VMDB_SUCCESS;
    });
}

void VmdbSchema_Leave(VmdbSchemaCursor* cursor, VmdbCaller caller) {
    TakeStep(cursor, caller, [&] {
        // The first entry is the root, which GoUpTowards needs at all times. Leave doesn't move
        // the cursor itself; the next declaration goes up as far as it has to.
        if (cursor->entered.size() == 1) {
            return VMDB_BAD_PATH;
        }
        cursor->entered.pop_back();
        return VMDB_SUCCESS;
    });
}
