// Dictionary files as subtrees of the tree database: the entry "a.b.c" is the node "a/b/c".
//
// In a name of an array element ("#0") the file leaves the "#" out. Entries that have no node are
// skipped.
#pragma once

#include <cstdint>
#include <string>

#include "lib/vmdb/vmdb.h"

struct KeySafeUserRing;

// Replaces what is below `path` with the file's entries. The ring opens an encrypted file and may
// be null.
VmdbError VmdbVmCfgUtil_ReadFile(VmdbCtx* context, const std::string& path, const std::string& file,
                                 const KeySafeUserRing* ring);

enum VmdbVmCfgWriteFlags : uint32_t {
    VMDB_FILE_MUST_EXIST = 1,
    VMDB_FILE_LOCK = 2,       // waits up to 3.5 seconds for the file's lock
    VMDB_FILE_REWRITE = 4,    // entries without a value in the tree go
    VMDB_FILE_ENCRYPTED = 8,  // refuses a file that isn't
};
// Writes what is below `path` into the file.
VmdbError VmdbVmCfgUtil_WriteFile(VmdbCtx* context, const std::string& path,
                                  const std::string& file, uint32_t flags,
                                  const KeySafeUserRing* ring);
