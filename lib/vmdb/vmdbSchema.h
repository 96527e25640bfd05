// The schema of a tree database: which nodes there can be, and how to declare them.
//
// Nodes are declared at start-up and never removed. All calls take the database's lock.
#pragma once

#include <cstdint>
#include <optional>
#include <source_location>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/vmdb/vmdb.h"

// Peers see these numbers. Nodes of the types Int, Bool and Enum need a default.
enum class VmdbType : int32_t {
    None = 0,   // has no value
    Str = 1,    // any text
    Int = 2,    // a text that begins with a decimal number
    Bool = 3,   // "0" or "1"
    Enum = 4,   // one of the node's choices
    Xref = 5,   // stands for its target; the value chooses the target's elements
    OneOf = 6,  // the name of a child, whose branch alone may be used
    Bin = 7,    // base64
};

// What connected peers may do with a node. The process's own contexts aren't bound by it.
enum VmdbSchemaFlags : uint32_t {
    VMDB_PEER_READ = 1,
    VMDB_PEER_SET = 2,
    VMDB_PEER_UNSET = 4,
    VMDB_PEER_ALL = 7,
};

struct VmdbSchemaInfo {
    uint32_t flags = VMDB_PEER_READ;
    VmdbType type = VmdbType::None;
    std::optional<std::string> defaultValue;
    std::string xrefTarget;  // stored relative to the node, without a final "/"
    std::vector<std::string> choices;
    // A derived node reads the value of the node it was copied from while it has none of its own.
    // These lead from the node to the roots of the original and of the copy.
    std::string sourceRoot;
    std::string derivedRoot;
    bool secret = false;  // logs hide the value; peers don't learn of this mark
};

// ---- Single nodes: paths are absolute and end with "/" ---------------------------------------

// The parent must be declared. A second declaration is VMDB_FALSE when it differs in the flags or
// the secret mark at most, which stay as they were, and VMDB_SCHEMA_MISMATCH otherwise.
VmdbError VmdbAddSchema(VmdbDb* db, std::string_view path, const VmdbSchemaInfo& info);
// Compares without declaring.
VmdbError VmdbDb_CheckSchema(VmdbDb* db, std::string_view path, const VmdbSchemaInfo& info);

// The paths of these three may name elements.
VmdbError VmdbDb_GetSchemaInfo(VmdbDb* db, std::string_view path, VmdbSchemaInfo* info);
bool VmdbDb_IsSchemaPath(VmdbDb* db, std::string_view path);
// VMDB_NO_PERMISSION unless the node has one of the flags.
VmdbError VmdbDb_CheckSchemaAccess(VmdbDb* db, std::string_view path, uint32_t flags);

// Declares `path` as a derived copy of the subtree `source`, which is relative to it.
VmdbError VmdbDb_DeriveSchema(VmdbDb* db, std::string_view path, std::string_view source);
// For the node and all below it.
void VmdbDb_SetSchemaFlags(VmdbDb* db, std::string_view path, uint32_t flags);

enum class VmdbTree { Schema, Tuples };
// The entries at and below the path. A node that has been unset still has its tuple.
size_t VmdbDb_Count(VmdbDb* db, std::string_view path, VmdbTree tree);

// ---- Subtrees --------------------------------------------------------------------------------

// A subtree is declared by a function that takes a cursor, declares relative to the cursor's path,
// and leaves the cursor where it found it; it can so be used at several places. The first step that
// fails is logged with its caller's line and ends the run: later steps do nothing.
struct VmdbSchemaCursor {
    struct Level {
        std::string path = "/";
        uint32_t flags = VMDB_PEER_READ;  // of the nodes that are declared here
    };
    VmdbDb* db;
    std::vector<Level> levels{1};
    VmdbError error = VMDB_SUCCESS;
};

// Runs `declare` with a cursor at "/". VMDB_ERROR when that doesn't return there.
VmdbError VmdbSchema_Run(VmdbDb* db, void (*declare)(VmdbSchemaCursor* cursor));

// Paths are relative to the cursor and may have several components.
struct VmdbSchemaRow {
    const char* path;
    VmdbType type = VmdbType::None;
    const char* defaultValue = nullptr;
    const char* choices = nullptr;  // Enum: with "|" between them
    const char* target = nullptr;   // Xref: absolute, or relative to the node
    bool secret = false;
};

using VmdbCaller = std::source_location;

void VmdbSchema_DeclareNode(VmdbSchemaCursor* cursor, const VmdbSchemaRow& row,
                            VmdbCaller caller = VmdbCaller::current());
void VmdbSchema_DeclareNodes(VmdbSchemaCursor* cursor, std::span<const VmdbSchemaRow> rows,
                             VmdbCaller caller = VmdbCaller::current());
// `source` is relative to the new node.
void VmdbSchema_DeriveTree(VmdbSchemaCursor* cursor, std::string_view path, std::string_view source,
                           VmdbCaller caller = VmdbCaller::current());
void VmdbSchema_SetTreeFlags(VmdbSchemaCursor* cursor, std::string_view path, uint32_t flags,
                             VmdbCaller caller = VmdbCaller::current());

// Enter opens a level at `path`, with the flags in force; Leave returns to the path and the flags
// from before.
void VmdbSchema_Enter(VmdbSchemaCursor* cursor, std::string_view path,
                      VmdbCaller caller = VmdbCaller::current());
void VmdbSchema_Leave(VmdbSchemaCursor* cursor, VmdbCaller caller = VmdbCaller::current());
// For what is declared at this level from now on.
void VmdbSchema_SetFlags(VmdbSchemaCursor* cursor, uint32_t flags);
