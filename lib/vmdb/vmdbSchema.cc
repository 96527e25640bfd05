// The cursor that declares subtrees of the schema.
#include "lib/vmdb/vmdbSchema.h"

#include <algorithm>

#include "lib/log/log.h"
#include "lib/vmdb/vmdbPath.h"

namespace {

// Runs `step` with the whole path, unless the run has failed.
template <typename Step>
void TakeStep(VmdbSchemaCursor* cursor, std::string_view path, VmdbCaller caller, Step step) {
    if (cursor->error < 0) {
        return;
    }
    const auto whole = VmdbUtil_JoinPath(cursor->levels.back().path, path);
    cursor->error = whole ? step(*whole) : VMDB_BAD_PATH;
    if (cursor->error < 0) {
        Warning("%s:%u: Schema declaration error: %d, %s\n", caller.file_name(), caller.line(),
                cursor->error, Vmdb_GetErrorText(cursor->error));
    }
}

}  // namespace

VmdbError VmdbSchema_Run(VmdbDb* db, void (*declare)(VmdbSchemaCursor* cursor)) {
    VmdbSchemaCursor cursor{db};
    declare(&cursor);
    TakeStep(&cursor, "", VmdbCaller::current(), [&](const std::string&) {
        return cursor.levels.size() == 1 ? VMDB_SUCCESS : VMDB_ERROR;
    });
    return cursor.error;
}

void VmdbSchema_DeclareNode(VmdbSchemaCursor* cursor, const VmdbSchemaRow& row, VmdbCaller caller) {
    VmdbSchemaInfo info{.flags = cursor->levels.back().flags,
                        .type = row.type,
                        .xrefTarget = row.target != nullptr ? row.target : "",
                        .secret = row.secret};
    if (row.defaultValue != nullptr) {
        info.defaultValue = row.defaultValue;
    }
    for (std::string_view rest = row.choices != nullptr ? row.choices : ""; !rest.empty();) {
        const std::string& choice = info.choices.emplace_back(rest.substr(0, rest.find('|')));
        rest.remove_prefix(std::min(choice.size() + 1, rest.size()));
    }
    TakeStep(cursor, row.path, caller,
             [&](const std::string& whole) { return VmdbAddSchema(cursor->db, whole, info); });
}

void VmdbSchema_DeclareNodes(VmdbSchemaCursor* cursor, std::span<const VmdbSchemaRow> rows,
                             VmdbCaller caller) {
    for (const VmdbSchemaRow& row : rows) {
        VmdbSchema_DeclareNode(cursor, row, caller);
    }
}

void VmdbSchema_DeriveTree(VmdbSchemaCursor* cursor, std::string_view path, std::string_view source,
                           VmdbCaller caller) {
    TakeStep(cursor, path, caller, [&](const std::string& whole) {
        return VmdbDb_DeriveSchema(cursor->db, whole, source);
    });
}

void VmdbSchema_SetTreeFlags(VmdbSchemaCursor* cursor, std::string_view path, uint32_t flags,
                             VmdbCaller caller) {
    TakeStep(cursor, path, caller, [&](const std::string& whole) {
        VmdbDb_SetSchemaFlags(cursor->db, whole, flags);
        return VMDB_SUCCESS;
    });
}

void VmdbSchema_Enter(VmdbSchemaCursor* cursor, std::string_view path, VmdbCaller caller) {
    TakeStep(cursor, path, caller, [&](const std::string& whole) {
        cursor->levels.push_back({whole, cursor->levels.back().flags});
        return VMDB_SUCCESS;
    });
}

void VmdbSchema_Leave(VmdbSchemaCursor* cursor, VmdbCaller caller) {
    TakeStep(cursor, "", caller, [&](const std::string&) {
        if (cursor->levels.size() == 1) {
            return VMDB_BAD_PATH;
        }
        cursor->levels.pop_back();
        return VMDB_SUCCESS;
    });
}

void VmdbSchema_SetFlags(VmdbSchemaCursor* cursor, uint32_t flags) {
    cursor->levels.back().flags = flags;
}
