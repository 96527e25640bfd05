// Views of a tree database for its developers. None changes it, and none shows a secret value.
// Paths that come with a database instead of a context are absolute and end with "/".
//
// For debugging by hand: this program doesn't link it.
#pragma once

#include <cstdio>

#include "lib/vmdb/pipe.h"
#include "lib/vmdb/vmdbSchema.h"

struct VmdbCnx;

// Prints a subtree's declarations or its values to standard output. A line begins with the node's
// depth and indentation; its brackets tell what peers may do: "()" read, "[]" all, "<>" otherwise.
void Vmdb_DumpTree(VmdbCtx* context, std::string_view path, VmdbTree tree);

void VmdbDb_PrintTuples(VmdbDb* db, std::string_view path, FILE* file);
void VmdbDb_PrintUpdates(VmdbDb* db, std::span<const VmdbUpdate> updates, FILE* file);
VmdbError Vmdb_LogTree(VmdbCtx* context, std::string_view path);

struct VmdbTreeStats {
    size_t tuples = 0;
    size_t pathBytes = 0;
    size_t valueBytes = 0;
};
VmdbError Vmdb_GetTreeStats(VmdbCtx* context, std::string_view path, VmdbTreeStats* stats);

// To the log: the sizes of the trees, and the contexts with their registrations. Without `verbose`
// only registrations with updates that wait are shown.
void VmdbDb_DumpStats(VmdbDb* db, bool verbose);
void VmdbDb_LogCallbacks(VmdbDb* db);
size_t VmdbDb_CountCallbacks(VmdbDb* db);
// The paths that are mounted from other databases, and the connections that they come through.
void VmdbDb_PrintSubs(VmdbDb* db, FILE* file);

// Appends to "vmdb-THREAD.log" in the temporary directory, which the first call creates for its
// user alone; to standard error when that fails. Any thread.
void VmdbTrace_Printf(const char* format, ...) __attribute__((format(printf, 1, 2)));
// The same for a token on its way through a connection.
void VmdbCnxTrace(const VmdbCnx* cnx, VmdbPipeDirection direction, const std::string& text);
