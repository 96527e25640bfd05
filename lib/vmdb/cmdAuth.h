// Who posted a command.
//
// The commands that come through a connection are named "##4_17": their owner is the element "#4"
// of "/db/connection/". The paths here are those of such a command, or lead into it. Without a
// command in the path every call is VMDB_BAD_ARGUMENT.
#pragma once

#include "lib/vmdb/vmdb.h"

// The connection's number. VMDB_FALSE, and an empty text, for a command of the process itself.
VmdbError VmdbCmdGetCnxId(std::string_view path, std::string* id);

// The connection's "tag". Like Vmdb_AllocGet and Vmdb_Set.
VmdbError Vmdb_GetCmdTag(VmdbCtx* context, std::string_view path, std::optional<std::string>* tag);
VmdbError Vmdb_SetCmdTag(VmdbCtx* context, std::string_view path, VmdbValue tag);

struct VmdbCmdAuthInfo {
    std::optional<std::string> identity;  // by which the security policy judges the peer
    std::optional<std::string> user;      // what the command says in its "user"
};
// VMDB_NO_CONNECTION, which is not negative, when the connection has gone.
VmdbError Vmdb_GetCmdAuthInfo(VmdbCtx* context, std::string_view path, VmdbCmdAuthInfo* info);
// From now on the policy judges the peer by `identity`. VMDB_NO_SCHEMA without a connection.
VmdbError Vmdb_SetCmdAuthInfo(VmdbCtx* context, std::string_view path,
                              std::optional<std::string_view> identity);
