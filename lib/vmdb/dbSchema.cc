// The nodes in which every database describes itself: its connections and its commands in "/db",
// and the databases of its peers in "/rmtDb".
#include "lib/vmdb/vmdbInt.h"

namespace {

using namespace VmdbRows;

constexpr VmdbSchemaRow kMountState[] = {
    {"val/path/#/present", Bool("1")}, {"val/path/#/local", Str()},
    {"req/#/status", OneOf()},         {"req/#/status/done"},
    {"req/#/status/error", Int("0")},  {"new", Xref("../req/#")},
};
constexpr VmdbSchemaRow kSubscriberMount[] = {
    {"val/path/#/remote", Str()},
    {"val/path/#/doUnset", Bool("1")},
};

void DeclareMountState(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kMountState);
    VmdbSchema_DeriveTree(cursor, "req/#/val", "../../../val", VMDB_PEER_READ);
}

void DeclareSubscriberMountState(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kSubscriberMount);
    DeclareMountState(cursor);
}

constexpr VmdbSchemaRow kInfo[] = {
    {"cmdEnabled", Bool("0")},
    {"cmd/##", Group(), Flags(VMDB_PEER_ALL)},
    {"cmd/##/op", OneOf()},
    {"cmd/##/op/query/in/searchPath", Str()},
    {"cmd/##/op/query/in/filter", Str()},
    {"cmd/##/op/query/in/tuplePath/#", Str()},
    {"cmd/##/op/query/out/match/#/path", Str()},
    {"cmd/##/op/query/out/match/#/tupleValue/#", Str()},
    {"cmd/##/user", Str(), Flags(VMDB_PEER_READ)},
    {"cmd/##/status", OneOf(), Flags(VMDB_PEER_READ)},
    {"cmd/##/status/done"},
    {"cmd/##/status/inProgress/percentDone", Int("-1")},
    {"cmd/##/status/error/errCode", Int("-1")},
    {"cmd/##/status/error/errMsg", Str()},
};

void DeclareInfo(VmdbSchemaCursor* cursor) { VmdbSchema_DeclareNodes(cursor, kInfo); }

constexpr VmdbSchemaRow kBuiltin[] = {
    {"db/connection/#/lastError", Int("0")},
    {"db/connection/#/tag", Str()},
    {"db/connection/#/user", Str()},
    {"db/connection/#/rmtDb", Xref("/rmtDb/#/")},
    {"db/connection/#/type", OneOf()},
    {"db/connection/#/type/sub/mountState", Mount(DeclareSubscriberMountState)},
    {"db/connection/#/type/pub/mountState", Mount(DeclareMountState)},
    {"db/info", Mount(DeclareInfo)},
    {"rmtDb/#/info", Mount(DeclareInfo)},
};

}  // namespace

void VmdbDb_DeclareBuiltinSchema(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kBuiltin);
}
