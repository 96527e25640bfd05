// The schema of users, groups and rules. The standard security policy reads the groups and rules;
// the rest is for the clients that share the tree.
#include "lib/vmdbschema/sharedSchema.h"
#include "lib/vmdbschema/vmSchema.h"

namespace {

using namespace VmdbRows;

// Paths are relative to the cursor. The first argument of Enum, Int or Bool is the default, so an
// access that nobody has set is N, and a uid or gid that isn't known is -1 rather than 0, which is
// root's. `vmuser/cmd/##` has two rows: the first makes the group with its peer flags, and the
// last, after `op`, adds the nodes that commands share, such as `vmuser/cmd/##/status`. The
// password of createSession is marked Secret, and a new row for a password needs the same.
constexpr VmdbSchemaRow kAccess[] = {
    {"secgroups/#/rule", Str()},
    {"secgroups/#/group", Str()},
    {"rules/#/#/group", Str()},
    {"rules/#/#/access", Enum("N", "R|W|N")},
    {"rules/#/group", Str()},
    {"legacyPosix/#/cfgPath", Str()},
    {"legacyPosix/#/fsmask", Str()},
    {"legacyPosix/#/owner", Str()},
    {"legacyPosix/#/group", Str()},
    {"legacyPosix/#/regIndex", Str()},
    {"legacyPosix/#/cfgHash", Str()},
    {"legacyPosix/#/uid", Int("-1")},
    {"legacyPosix/#/gid", Int("-1")},
    {"legacyPosix/#/pathPerm/#/fsmask", Str()},
    {"legacyPosix/#/pathPerm/#/uid", Int("-1")},
    {"legacyPosix/#/pathPerm/#/gid", Int("-1")},
    {"vmuser/jypuser", Str()},
    {"vmuser/hostId", Str()},
    {"vmuser/vm/#/cfg", Str()},
    {"vmuser/vm/#/vmPath", Str()},
    {"vmuser/vm/#/privateUser", Str()},
    {"vmuser/vm/#/regIndex", Str()},
    {"vmuser/vm/#/listIndex", Str()},
    {"vmuser/vm/#/pos", Int("-1")},
    {"vmuser/user/#/username", Str()},
    {"vmuser/user/#/hostRights", Int("-1")},
    {"vmuser/user/#/userId", Int("-1")},
    {"vmuser/user/#/isLocalUser", Bool("1")},
    {"vmuser/user/#/vmList/#/pos", Int("-1")},
    {"vmuser/user/#/vmList/#/vmRights", Int("-1")},
    {"vmuser/user/#/vmList/#/getsAdmin", Bool("0")},
    {"vmuser/cmd/##", Group(), Flags(VMDB_PEER_ALL)},
    {"vmuser/cmd/##/op", OneOf()},
    {"vmuser/cmd/##/op/createSession/in/username", Str()},
    {"vmuser/cmd/##/op/createSession/in/passwd", Str(), Secret()},
    {"vmuser/cmd/##/op/createSession/out/id", Int("-1")},
    {"vmuser/cmd/##/op/destroySession/in/id", Int("-1")},
    {"vmuser/cmd/##", Mount(VmdbSchema_DeclareCmdStatus)},
};

}  // namespace

void VmSchema_DeclareAccess(VmdbSchemaCursor* cursor) { VmdbSchema_DeclareNodes(cursor, kAccess); }
