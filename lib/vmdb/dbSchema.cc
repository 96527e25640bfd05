// The nodes in which every database describes itself: its connections and its commands in "/db",
// and the databases of its peers in "/rmtDb".
#include "lib/vmdb/vmdbInt.h"

namespace {

using enum VmdbType;

constexpr VmdbSchemaRow kTop[] = {
    {"db"},
    {"db/connection"},
    {"db/connection/#"},
    {"db/connection/#/lastError", Int, "0"},
    {"db/connection/#/tag", Str},
    {"db/connection/#/user", Str},
    {.path = "db/connection/#/rmtDb", .type = Xref, .target = "/rmtDb/#/"},
    {"db/connection/#/type", OneOf},
    {"db/connection/#/type/sub"},
    {"db/connection/#/type/pub"},
    {"rmtDb"},
    {"rmtDb/#"},
};
constexpr VmdbSchemaRow kMountState[] = {
    {""},
    {"val"},
    {"val/path"},
    {"val/path/#"},
    {"val/path/#/present", Bool, "1"},
    {"val/path/#/local", Str},
    {"req"},
    {"req/#"},
    {"req/#/status", OneOf},
    {"req/#/status/done"},
    {"req/#/status/error", Int, "0"},
    {.path = "new", .type = Xref, .target = "../req/#"},
};
constexpr VmdbSchemaRow kSubscriberMount[] = {
    {"val/path/#/remote", Str},
    {"val/path/#/doUnset", Bool, "1"},
};
constexpr VmdbSchemaRow kInfo[] = {{""}, {"cmdEnabled", Bool, "0"}, {"cmd"}};
constexpr VmdbSchemaRow kQuery[] = {
    {""},
    {"op", OneOf},
    {"op/query"},
    {"op/query/in"},
    {"op/query/in/searchPath", Str},
    {"op/query/in/filter", Str},
    {"op/query/in/tuplePath"},
    {"op/query/in/tuplePath/#", Str},
    {"op/query/out"},
    {"op/query/out/match"},
    {"op/query/out/match/#"},
    {"op/query/out/match/#/path", Str},
    {"op/query/out/match/#/tupleValue"},
    {"op/query/out/match/#/tupleValue/#", Str},
};
constexpr VmdbSchemaRow kCommandStatus[] = {
    {"user", Str},
    {"status", OneOf},
    {"status/done"},
    {"status/inProgress"},
    {"status/inProgress/percentDone", Int, "-1"},
    {"status/error"},
    {"status/error/errCode", Int, "-1"},
    {"status/error/errMsg", Str},
};

void DeclareMountState(VmdbSchemaCursor* cursor, const char* path,
                       std::span<const VmdbSchemaRow> further) {
    VmdbSchema_Enter(cursor, path);
    VmdbSchema_DeclareNodes(cursor, kMountState);
    VmdbSchema_DeclareNodes(cursor, further);
    VmdbSchema_DeriveTree(cursor, "req/#/val", "../../../val");
    VmdbSchema_Leave(cursor);
}

void DeclareInfo(VmdbSchemaCursor* cursor, const char* path) {
    VmdbSchema_Enter(cursor, path);
    VmdbSchema_DeclareNodes(cursor, kInfo);
    VmdbSchema_Enter(cursor, "cmd/##");
    VmdbSchema_SetFlags(cursor, VMDB_PEER_ALL);
    VmdbSchema_DeclareNodes(cursor, kQuery);
    VmdbSchema_SetFlags(cursor, VMDB_PEER_READ);
    VmdbSchema_DeclareNodes(cursor, kCommandStatus);
    VmdbSchema_Leave(cursor);
    VmdbSchema_Leave(cursor);
}

}  // namespace

void VmdbDb_DeclareBuiltinSchema(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kTop);
    DeclareMountState(cursor, "db/connection/#/type/sub/mountState", kSubscriberMount);
    DeclareMountState(cursor, "db/connection/#/type/pub/mountState", {});
    DeclareInfo(cursor, "db/info");
    DeclareInfo(cursor, "rmtDb/#/info");
}
