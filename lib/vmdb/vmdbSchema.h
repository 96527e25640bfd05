// The schema of a tree database: which nodes there can be, and how to declare them.
//
// Nodes are declared at start-up and never removed. All calls take the database's lock.
#pragma once

#include <algorithm>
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

struct VmdbSchemaNode;  // the stored form, for the database's own files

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
//
// Paths are relative to the cursor and may have several components. Nodes on the way that aren't
// declared become groups. Every node takes the flags of its parent, unless its row has others.
struct VmdbSchemaCursor {
    struct Level {
        size_t pathLength;
        VmdbSchemaNode* node;
    };
    VmdbDb* db;
    std::string path;             // of the last declared node, with a final "/"
    std::vector<Level> levels;    // the nodes from the root to there
    std::vector<size_t> entered;  // the levels that were entered: paths begin at the last
    VmdbError error = VMDB_SUCCESS;
};
using VmdbSchemaFn = void (*)(VmdbSchemaCursor* cursor);

// Runs `declare` with a cursor at "/". VMDB_ERROR when that doesn't return there.
VmdbError VmdbSchema_Run(VmdbDb* db, VmdbSchemaFn declare);

// What a row declares at its path. Made by the functions of VmdbRows.
struct VmdbSchemaForm {
    VmdbType type = VmdbType::None;
    const char* defaultValue = nullptr;
    const char* detail = nullptr;  // Enum: the choices with "|" between them. Xref: the target
    VmdbSchemaFn mount = nullptr;  // declares what is below the node
};
struct VmdbSchemaMark {
    static constexpr uint32_t kParentsFlags = UINT32_MAX;

    uint32_t flags = kParentsFlags;
    bool secret = false;
};

// Tables of rows are constexpr and name this namespace:
//
//     {"op/powerOn/in/softOption", Enum("default", "default|hard|soft")},
//     {"op/login/in/password", Str(), Secret()},
//     {"cmd/##", Group(), Flags(VMDB_PEER_ALL)},
//     {"cmd/##", Mount(VmdbSchema_DeclareCmdStatus)},
//
// A default that doesn't fit its type fails to compile. Groups need a row only when they
// are empty or have flags of their own.
namespace VmdbRows {

consteval void Require(bool fits) {
    if (!fits) {
        throw "The default doesn't fit the type.";
    }
}

consteval VmdbSchemaForm Group() { return {}; }
consteval VmdbSchemaForm Str(const char* defaultValue = nullptr) {
    return {VmdbType::Str, defaultValue};
}
consteval VmdbSchemaForm Int(const char* defaultValue) {
    const char* digit = defaultValue + (*defaultValue == '-' ? 1 : 0);
    Require(*digit != '\0');
    for (; *digit != '\0'; digit++) {
        Require(*digit >= '0' && *digit <= '9');
    }
    return {VmdbType::Int, defaultValue};
}
consteval VmdbSchemaForm Bool(const char* defaultValue) {
    const std::string_view text = defaultValue;
    Require(text == "0" || text == "1");
    return {VmdbType::Bool, defaultValue};
}
consteval VmdbSchemaForm Enum(const char* defaultValue, const char* choices) {
    bool found = false;
    for (std::string_view rest = choices; !found;) {
        const size_t end = rest.find('|');
        found = rest.substr(0, end) == defaultValue;
        Require(found || end != std::string_view::npos);
        rest.remove_prefix(found ? 0 : end + 1);
    }
    return {VmdbType::Enum, defaultValue, choices};
}
// The target is absolute, or relative to the node.
consteval VmdbSchemaForm Xref(const char* target) { return {VmdbType::Xref, nullptr, target}; }
consteval VmdbSchemaForm OneOf() { return {VmdbType::OneOf}; }
consteval VmdbSchemaForm Bin(const char* defaultValue = nullptr) {
    return {VmdbType::Bin, defaultValue};
}
// Calls `declare` with the cursor at the node, which is a group unless an earlier row declared it.
consteval VmdbSchemaForm Mount(VmdbSchemaFn declare) { return {.mount = declare}; }

// For the node and, where their own rows don't say otherwise, all below it.
consteval VmdbSchemaMark Flags(uint32_t flags) { return {.flags = flags}; }
// The node holds a password or a key. Logs hide it.
consteval VmdbSchemaMark Secret() { return {.secret = true}; }

}  // namespace VmdbRows

struct VmdbSchemaRow {
    consteval VmdbSchemaRow(const char* path, VmdbSchemaForm form = {}, VmdbSchemaMark mark = {},
                            VmdbSchemaMark further = {})
        : path(path),
          form(form),
          mark{std::min(mark.flags, further.flags), mark.secret || further.secret} {}

    const char* path;
    VmdbSchemaForm form;
    VmdbSchemaMark mark;
};

using VmdbCaller = std::source_location;

void VmdbSchema_DeclareNode(VmdbSchemaCursor* cursor, std::string_view path,
                            const VmdbSchemaForm& form, VmdbSchemaMark mark = {},
                            VmdbCaller caller = VmdbCaller::current());
inline void VmdbSchema_DeclareNode(VmdbSchemaCursor* cursor, const VmdbSchemaRow& row,
                                   VmdbCaller caller = VmdbCaller::current()) {
    VmdbSchema_DeclareNode(cursor, row.path, row.form, row.mark, caller);
}
void VmdbSchema_DeclareNodes(VmdbSchemaCursor* cursor, std::span<const VmdbSchemaRow> rows,
                             VmdbCaller caller = VmdbCaller::current());
// Declares `path` as a derived copy of the subtree `source`, which is relative to the new node.
// All copies get the flags.
void VmdbSchema_DeriveTree(VmdbSchemaCursor* cursor, std::string_view path, std::string_view source,
                           uint32_t flags, VmdbCaller caller = VmdbCaller::current());

// Leave returns to where the last Enter came from.
void VmdbSchema_Enter(VmdbSchemaCursor* cursor, std::string_view path,
                      VmdbCaller caller = VmdbCaller::current());
void VmdbSchema_Leave(VmdbSchemaCursor* cursor, VmdbCaller caller = VmdbCaller::current());
