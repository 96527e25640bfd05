// Dictionary files as subtrees of the tree database: the entry "a.b.c" is the node "a/b/c".
//
// The schema decides which entries have a node; the others are skipped, with a line in the log. In
// the name of an array element ("#0") the file leaves the "#" out. An encrypted file opens with the
// key locator or the ring; both may be null.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

#include "lib/vmdb/vmdb.h"

struct KeyLocatorState;
struct KeySafeUserRing;

enum class VmdbVmCfgRead { Merge, Replace };  // Replace first unsets what is below the path

// Reads the whole file and returns the first failure: VMDB_FILE_NOT_FOUND when it can't be loaded,
// VMDB_NEEDS_KEY when it stays locked, VMDB_TYPE_MISMATCH for a value that doesn't fit its node.
VmdbError VmdbVmCfgUtil_ReadFile(VmdbCtx* context, const std::string& path, const std::string& file,
                                 KeyLocatorState* keyLocator, const KeySafeUserRing* ring,
                                 VmdbVmCfgRead mode);

enum VmdbVmCfgWriteFlags : uint32_t {
    VMDB_FILE_MUST_EXIST = 1,
    VMDB_FILE_LOCK = 2,       // waits up to 3.5 seconds for the file's lock
    VMDB_FILE_REWRITE = 4,    // the file then holds nothing but the subtree
    VMDB_FILE_ENCRYPTED = 8,  // refuses a file that isn't
};
// Writes what is below `path` into the file, but for the nodes whose relative paths begin with one
// of the excluded texts. Without VMDB_FILE_REWRITE the file keeps its other entries, and nodes that
// aren't set are left out. VMDB_MESSAGE, with a message among the thread's pending ones, when the
// lock can't be had; VMDB_ERROR when the file can't be written, which leaves it as it was.
VmdbError VmdbVmCfgUtil_WriteFile(VmdbCtx* context, const std::string& path,
                                  const std::string& file, uint32_t flags,
                                  KeyLocatorState* keyLocator, const KeySafeUserRing* ring,
                                  std::span<const std::string> excluded = {});

// The SHA-1 digest of the file's text that VmdbVmCfgUtil_WriteFile would make of the subtree.
VmdbError VmdbVmCfgUtil_GetDigest(VmdbCtx* context, const std::string& path,
                                  std::span<const std::string> excluded,
                                  std::array<uint8_t, 20>* digest);
