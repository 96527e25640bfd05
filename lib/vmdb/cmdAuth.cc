// The identities behind commands.
#include "lib/vmdb/cmdAuth.h"

#include "lib/log/log.h"
#include "lib/vmdb/cnxInt.h"

namespace {

constexpr std::string_view kMark = "/##";

// The element of the connection that posted the command.
VmdbError FindNode(std::string_view path, std::string* node) {
    std::string id;
    VMDB_TRY(VmdbCmdGetCnxId(path, &id));
    *node = "/db/connection/#" + id + "/";
    // The limit applies to the element's own path, before callers append "tag" or "user".
    return node->size() <= kVmdbMaxPathLength ? VMDB_SUCCESS : VMDB_BAD_PATH;
}

}  // namespace

VmdbError VmdbCmdGetCnxId(std::string_view path, std::string* id) {
    id->clear();
    std::string_view name = VmdbUtil_FindCmdArray(path);
    if (name.empty()) {
        return VMDB_BAD_ARGUMENT;
    }
    // Dropping two characters, the mark without its slash, turns "##4_17" into "4_17", and the cut
    // at the underscore leaves "4". A name without an underscore leaves `id` empty.
    name = VmdbUtil_GetLastComponent(name).substr(kMark.size() - 1);
    const size_t end = name.find('_');
    if (end == name.npos) {
        return VMDB_FALSE;
    }
    *id = name.substr(0, end);
    return VMDB_SUCCESS;
}

VmdbError Vmdb_GetCmdTag(VmdbCtx* context, std::string_view path, std::optional<std::string>* tag) {
    std::string node;
    VMDB_TRY(FindNode(path, &node));
    return Vmdb_AllocGet(context, node + "tag", tag);
}

VmdbError Vmdb_SetCmdTag(VmdbCtx* context, std::string_view path, VmdbValue tag) {
    std::string node;
    VMDB_TRY(FindNode(path, &node));
    return Vmdb_Set(context, node + "tag", tag);
}

VmdbError Vmdb_GetCmdAuthInfo(VmdbCtx* context, std::string_view path, VmdbCmdAuthInfo* info) {
    *info = {};
    std::string node;
    VMDB_TRY(FindNode(path, &node));
    // The search for the end starts behind the mark's slash, so "/cmd/##4_17/op/x" is cut at
    // position 11 to "/cmd/##4_17". A path that ends with the command has no further slash and is
    // taken whole.
    const std::string command(path.substr(0, path.find('/', path.find(kMark) + 1)));
    VMDB_TRY(Vmdb_AllocGet(context, command + "/user", &info->user));
    const VmdbLockScope locked(context);
    const auto found = context->db->connections.find(node);
    if (found == context->db->connections.end()) {
        Warning("[Vmdb_GetCmdAuthInfo] No connection\n");
        return VMDB_NO_CONNECTION;
    }
    // The identity comes from the context that acts for the peer, not from a node of the database.
    info->identity = found->second->context->user;
    return VMDB_SUCCESS;
}

VmdbError Vmdb_SetCmdAuthInfo(VmdbCtx* context, std::string_view path,
                              std::optional<std::string_view> identity) {
    std::string node;
    VMDB_TRY(FindNode(path, &node));
    const VmdbLockScope locked(context);
    const auto found = context->db->connections.find(node);
    if (found == context->db->connections.end()) {
        Warning("[Vmdb_SetCmdAuthInfo] No connection\n");
        return VMDB_NO_SCHEMA;
    }
    found->second->context->user = identity;
    // Written through the connection's own context, not the caller's. The lock spans both steps,
    // so that another thread can't come between them.
    return Vmdb_Set(found->second->trusted.get(), node + "user", identity);
}
