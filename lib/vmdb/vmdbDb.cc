// The database: its life, and its schema tree.
#include <algorithm>
#include <cstdlib>

#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/panic/panic.h"
#include "lib/vmdb/cnxInt.h"

namespace {

constexpr uint32_t kDbLockRank = 0xf0005550;
constexpr size_t kLoggedValueLength = 80;

// In the order in which nodes keep them.
constexpr std::string_view VmdbDeclaration::*kTexts[] = {
    &VmdbDeclaration::defaultValue, &VmdbDeclaration::xrefTarget, &VmdbDeclaration::choices,
    &VmdbDeclaration::sourceRoot, &VmdbDeclaration::derivedRoot};

std::vector<std::string> ChoicesOf(const VmdbSchemaNode& node) {
    std::vector<std::string> choices;
    // The choices lie one after another, each ended by a zero byte, as Declare writes them. From
    // on and off, 7 bytes in all, the first round takes 3 and the second 4. A text without its
    // final zero would be read past its end.
    for (std::string_view rest = node.Declaration().choices; !rest.empty();) {
        rest.remove_prefix(choices.emplace_back(rest.data()).size() + 1);
    }
    return choices;
}

VmdbError CheckType(const VmdbDb* db, const VmdbSchemaNode& node, std::string_view path,
                    VmdbValue value) {
    const auto verdict = [](bool fits) { return fits ? VMDB_SUCCESS : VMDB_TYPE_MISMATCH; };
    const std::string text(value.value_or(""));
    // A zero byte is refused for all types, as it would hide the rest of the text from functions
    // that take C strings.
    if (text.find('\0') != std::string::npos) {
        return VMDB_TYPE_MISMATCH;
    }
    switch (node.type) {
        // Such a node takes no value at all, not even an empty one.
        case VmdbType::None:
            return verdict(!value);
        case VmdbType::Str:
            return VMDB_SUCCESS;
        case VmdbType::Int: {
            char* end;
            // A number at the start is enough: 12abc fits, while abc and an empty text don't.
            strtoll(text.c_str(), &end, 10);
            return verdict(end != text.c_str());
        }
        case VmdbType::Bool:
            return verdict(text == "0" || text == "1");
        case VmdbType::Enum:
            // A missing value is refused even if the empty text is one of the choices.
            return verdict(value && std::ranges::count(ChoicesOf(node), text) != 0);
        case VmdbType::Xref:
            // A wildcard in the place of an element would choose none.
            return verdict(text.empty() || (VmdbUtil_IsConcretePath(text) &&
                                            VmdbUtil_SamePath(VmdbUtil_SchemaPath(text),
                                                              node.Declaration().xrefTarget)));
        // The value names a child that must be declared: at /a/, the value b needs the schema path
        // /a/b/. A slash is refused, since it would reach below the children.
        case VmdbType::OneOf:
            return verdict(text.empty() ||
                           (text.find('/') == std::string::npos &&
                            db->schema.contains(VmdbUtil_SchemaPath(path) + text + "/")));
        case VmdbType::Bin:
            return verdict(Base64_IsValid(text));
    }
    return VMDB_BAD_TYPE;
}

// `flags` and `secret` aren't compared. A second declaration that differs just in these counts as
// the same, and the node keeps its old ones.
bool Agree(const VmdbDeclaration& a, const VmdbDeclaration& b) {
    return a.type == b.type && a.defaultValue == b.defaultValue && a.sourceRoot == b.sourceRoot &&
           a.derivedRoot == b.derivedRoot && a.xrefTarget == b.xrefTarget && a.choices == b.choices;
}

enum class Declaring { Add, VerifyOnly };

VmdbError Declare(VmdbDb* db, std::string_view path, const VmdbSchemaInfo& info, Declaring mode) {
    std::string choices;
    for (const std::string& choice : info.choices) {
        choices += choice + '\0';
    }
    // The declaration holds views into `info` and `choices`, which must outlive it. VmdbDbAddNode
    // copies the texts.
    VmdbDeclaration declaration{.flags = info.flags,
                                .type = info.type,
                                .secret = info.secret,
                                .xrefTarget = info.xrefTarget,
                                .choices = choices,
                                .sourceRoot = info.sourceRoot,
                                .derivedRoot = info.derivedRoot};
    if (info.defaultValue) {
        declaration.defaultValue = *info.defaultValue;
    }
    const auto parent = db->schema.find(VmdbUtil_ParentPath(path));
    // The parent has to be declared first. Past the next check, a node that can't be added is
    // known to exist, so the null parent passed on is never used.
    const bool canAdd = mode == Declaring::Add && parent != db->schema.end();
    if (!canAdd && !db->schema.contains(path)) {
        return VMDB_NO_SCHEMA;
    }
    VmdbSchemaNode* node;
    const VmdbError added =
        VmdbDbAddNode(db, canAdd ? &parent->second : nullptr, path, declaration, &node);
    if (added != VMDB_SUCCESS) {
        // VMDB_FALSE means that an equal node was there already. For a mere check this is success,
        // while an adder learns that the node isn't new.
        return added == VMDB_FALSE && mode == Declaring::VerifyOnly ? VMDB_SUCCESS : added;
    }
    const VmdbError result = VmdbDbCheckDataType(db, *node, path, node->Default());
    if (result < 0) {
        // Only a node added just now gets here, so a bad default takes nothing away that was
        // declared before.
        const auto refused = VmdbSubtree(db->schema, path);
        db->schema.erase(refused.begin(), refused.end());
    } else {
        VmdbCnxNoteSchema(db, path);
    }
    return result;
}

// Schema paths begin and end with a slash. A path that doesn't is turned away before the lock and
// without a log line.
VmdbError DeclareAndLog(VmdbDb* db, std::string_view path, const VmdbSchemaInfo& info,
                        Declaring mode) {
    if (!path.starts_with('/') || !path.ends_with('/')) {
        return VMDB_BAD_ARGUMENT;
    }
    const VmdbLockScope locked(db);
    const VmdbError result = Declare(db, path, info, mode);
    return result < 0 ? VmdbDbLogFailedDeclaration(path, result) : result;
}

}  // namespace

// The texts lie end to end without separators, so each start follows from the lengths before it.
// The result views the node's own memory and is good only as long as the node.
VmdbDeclaration VmdbSchemaNode::Declaration() const {
    VmdbDeclaration declaration{.flags = flags, .type = type, .secret = secret};
    const char* text = texts.Get();
    const uint16_t* length = lengths;
    for (std::string_view VmdbDeclaration::*const field : kTexts) {
        declaration.*field = {text, *length};
        text += *length++;
    }
    return declaration;
}

// Unlike Declaration(), this copies the texts, so the result may outlive the lock and the node.
VmdbSchemaInfo VmdbSchemaNode::Info() const {
    const VmdbDeclaration declaration = Declaration();
    return {.flags = flags,
            .type = type,
            .defaultValue = std::optional<std::string>(Default()),
            .xrefTarget = std::string(declaration.xrefTarget),
            .choices = ChoicesOf(*this),
            .sourceRoot = std::string(declaration.sourceRoot),
            .derivedRoot = std::string(declaration.derivedRoot),
            .secret = secret};
}

std::unique_ptr<VmdbDb> Vmdb_AllocDb() {
    MemPool heap;
    MemPool_InitStdHeap(&heap);
    return Vmdb_CreateDb(heap);
}

std::unique_ptr<VmdbDb> Vmdb_CreateDb(const MemPool& pool) {
    std::unique_ptr<VmdbDb> db(new VmdbDb{pool});
    db->lock.reset(MXUser_CreateRecLock("vmdbDbLock", kDbLockRank));
    // Creates the root. Without it no first node would find a parent, and the climb in FindXref
    // would have no end.
    db->schema["/"];
    // A database without its built-in schema is of no use, so failure here is fatal.
    VERIFY(VmdbSchema_Run(db.get(), VmdbDb_DeclareBuiltinSchema) >= 0);
    return db;
}

void Vmdb_ReleaseDb(VmdbDb* db) {
    if (--db->refCount == 0) {
        db->policy.reset();  // first, since it may have a context
        delete db;
    }
}

void Vmdb_SetSecPolicy(VmdbDb* db, std::shared_ptr<VmdbSecPolicy> policy) {
    const VmdbLockScope locked(db);
    // A policy is set once and stays until the database goes. A null or second one is a fatal
    // error.
    VERIFY(policy != nullptr && db->policy == nullptr);
    db->policy = std::move(policy);
}

// The node may be null, and then the value is shown. A secret isn't logged in part either.
std::string VmdbLoggedValue(const VmdbSchemaNode* node, VmdbValue value) {
    if (node != nullptr && node->secret) {
        return "(hidden)";
    }
    const std::string_view text = value.value_or("");
    // A value of 80 bytes is logged whole; one of 100 gives its first 80 and three dots.
    return std::string(text.substr(0, kLoggedValueLength)) +
           (text.size() > kLoggedValueLength ? "..." : "");
}

const VmdbSchemaNode* VmdbDbLookupSchema(const VmdbDb* db, std::string_view path) {
    // Nodes are kept by schema path, so the paths of all elements of an array lead to the same
    // node.
    const auto found = db->schema.find(VmdbUtil_SchemaPath(path));
    return found == db->schema.end() ? nullptr : &found->second;
}

VmdbError VmdbDbCheckDataType(const VmdbDb* db, const VmdbSchemaNode& node, std::string_view path,
                              VmdbValue value) {
    const VmdbError result = CheckType(db, node, path, value);
    if (result < 0) {
        Warning("VmdbDbCheckDataType failed for path=%s and value=%s: (%d) %s\n",
                std::string(path).c_str(), VmdbLoggedValue(&node, value).c_str(), result,
                Vmdb_GetErrorText(result));
    }
    return result;
}

// Declaring an equal node again gives VMDB_FALSE, a different one VMDB_SCHEMA_MISMATCH.
VmdbError VmdbAddSchema(VmdbDb* db, std::string_view path, const VmdbSchemaInfo& info) {
    return DeclareAndLog(db, path, info, Declaring::Add);
}

// Succeeds when the node exists and agrees. An unknown path gives VMDB_NO_SCHEMA and isn't added.
VmdbError VmdbDb_CheckSchema(VmdbDb* db, std::string_view path, const VmdbSchemaInfo& info) {
    return DeclareAndLog(db, path, info, Declaring::VerifyOnly);
}

VmdbError VmdbDb_GetSchemaInfo(VmdbDb* db, std::string_view path, VmdbSchemaInfo* info) {
    const VmdbLockScope locked(db);
    const VmdbSchemaNode* node = VmdbDbLookupSchema(db, path);
    *info = node != nullptr ? node->Info() : VmdbSchemaInfo();
    return node != nullptr ? VMDB_SUCCESS : VMDB_NO_SCHEMA;
}

bool VmdbDb_IsSchemaPath(VmdbDb* db, std::string_view path) {
    const VmdbLockScope locked(db);
    return VmdbDbLookupSchema(db, path) != nullptr;
}

VmdbError VmdbDb_CheckSchemaAccess(VmdbDb* db, std::string_view path, uint32_t flags) {
    VmdbSchemaInfo info;
    VMDB_TRY(VmdbDb_GetSchemaInfo(db, path, &info));
    // One common flag is enough: asking for 3 succeeds on a node with 1. Asking for 0 is refused.
    return (info.flags & flags) != 0 ? VMDB_SUCCESS : VMDB_NO_PERMISSION;
}

// Hands the error back, so that callers can log and return in one statement.
VmdbError VmdbDbLogFailedDeclaration(std::string_view path, VmdbError error) {
    Log("VmdbAddSchema failed: path: %s\n", std::string(path).c_str());
    return error;
}

// `parent` may be null only if the node exists already. VMDB_FALSE then means that it agrees.
VmdbError VmdbDbAddNode(VmdbDb* db, const VmdbSchemaNode* parent, std::string_view path,
                        const VmdbDeclaration& declaration, VmdbSchemaNode** node) {
    VmdbDeclaration stored = declaration;
    // `stored` views this string, so it must live until the texts are copied below.
    std::string target;
    if (stored.type == VmdbType::Xref) {
        // Targets are kept relative to the node and without the last slash. Agree compares this
        // form, so the stored text and the new one must both have gone through it.
        target = VmdbUtil_RelPathKeepLast(stored.xrefTarget, path).value_or("");
        if (target.ends_with('/')) {
            target.pop_back();
        }
        if (target.empty()) {
            return VMDB_BAD_ARGUMENT;
        }
        stored.xrefTarget = target;
    }
    size_t size = 0;
    for (std::string_view VmdbDeclaration::*const field : kTexts) {
        size += (stored.*field).size();
    }
    // The lengths are kept in 16 bits, so all texts of a node together may take up to 65535 bytes.
    if (size > UINT16_MAX) {
        return VMDB_BAD_ARGUMENT;
    }
    // `size` reserves the room for the texts behind the node. An existing node isn't altered.
    const auto [at, added] = db->schema.try_emplace(path, size);
    *node = &at->second;
    if (!added) {
        return Agree((*node)->Declaration(), stored) ? VMDB_FALSE : VMDB_SCHEMA_MISMATCH;
    }
    char* text = at->Tail();
    uint16_t* length = (*node)->lengths;
    (*node)->texts.Set(text);
    for (std::string_view VmdbDeclaration::*const field : kTexts) {
        // `copy` returns the number of bytes, which becomes the length and moves the write
        // position on. A default of 5 and the target ../a give the lengths 1 and 4, at offsets 0
        // and 1. Declaration() reads them back in the same order.
        text += * length++ = (stored.*field).copy(text, size);
    }
    (*node)->flags = stored.flags;
    (*node)->type = stored.type;
    (*node)->secret = stored.secret;
    (*node)->derived = !stored.sourceRoot.empty();
    (*node)->depth = parent->depth + 1;
    (*node)->oneOf.Set(parent->type == VmdbType::OneOf ? parent : parent->oneOf.Get());
    return VMDB_SUCCESS;
}

// Declares a copy of the schema tree at the source below `path`. The source is given relative to
// `path`.
VmdbError VmdbDb_DeriveSchema(VmdbDb* db, std::string_view path, std::string_view source) {
    const VmdbLockScope locked(db);
    const std::optional<std::string> root = VmdbUtil_JoinPath(path, source);
    // A copy inside its own source would be met by the loop below, which would then copy the
    // copies without end.
    if (!root || path.starts_with(*root)) {
        return VMDB_BAD_PATH;
    }
    const auto parent = db->schema.find(VmdbUtil_ParentPath(path));
    auto at = db->schema.find(*root);
    if (parent == db->schema.end() || at == db->schema.end()) {
        return VMDB_NO_SCHEMA;
    }
    const size_t rootDepth = at->second.depth;
    std::vector<const VmdbSchemaNode*> above{&parent->second};  // the copies that lead to the next
    std::string up;
    const std::string sideways = VmdbUtil_RelPath(*root, path).value_or("");
    // The copies may sort right behind the originals, so the end of the range isn't taken ahead.
    for (; at != db->schema.end() && at->first.starts_with(*root); ++at) {
        const VmdbSchemaNode& original = at->second;
        // With the source /a/ and the path /b/, the node /a/x/y/ becomes /b/x/y/.
        const std::string copy = std::string(path).append(at->first.substr(root->size()));
        if (copy.size() > kVmdbMaxPathLength) {
            return VMDB_BAD_PATH;
        }
        // The walk meets parents before their children, so cutting the list to the depth leaves
        // the new node's parent last. With the source at depth 2 and a node at depth 4, three
        // remain: the parent of the whole copy, its top, and the node between.
        above.resize(original.depth - rootDepth + 1);
        up.clear();
        // One step up for each level below the top: the node of the example gets ../../ as its way
        // to the top of the copy.
        for (size_t level = rootDepth; level < original.depth; level++) {
            up += "../";
        }
        const std::string toSource = up + sideways;
        VmdbDeclaration declaration = original.Declaration();
        declaration.derivedRoot = up;
        declaration.sourceRoot = toSource;
        std::string target;
        if (declaration.type == VmdbType::Xref) {
            // The target is relative to the original. Made absolute here, it still names the same
            // place when VmdbDbAddNode turns it into a path relative to the copy.
            target = VmdbUtil_JoinPath(at->first, declaration.xrefTarget).value_or("");
            declaration.xrefTarget = target;
        }
        VmdbSchemaNode* node;
        if (const VmdbError added = VmdbDbAddNode(db, above.back(), copy, declaration, &node);
            added < 0) {
            return VmdbDbLogFailedDeclaration(copy, added);
        }
        VmdbCnxNoteSchema(db, copy);
        above.push_back(node);
    }
    return VMDB_SUCCESS;
}

// Finds where a path in a derived tree lies in the source. With /b/ copied from /a/, the node
// /b/x/y/ has the root /b/ and the rest x/y/, which gives /a/x/y/. `node.schema` must not be null.
std::optional<std::string> VmdbSourcePath(const VmdbNode& node) {
    const auto source = VmdbUtil_JoinPath(node.path, node.schema->Declaration().sourceRoot);
    const auto root = VmdbUtil_JoinPath(node.path, node.schema->Declaration().derivedRoot);
    return source && root ? VmdbUtil_JoinPath(*source, node.path.substr(root->size()))
                          : std::nullopt;
}

// Replaces the flags of all nodes at and below the path; earlier ones aren't merged in.
void VmdbDb_SetSchemaFlags(VmdbDb* db, std::string_view path, uint32_t flags) {
    const VmdbLockScope locked(db);
    for (auto [key, node] : VmdbSubtree(db->schema, path)) {
        node.flags = flags;
    }
}

// The node at the path counts too. For tuples, so do entries that are unset and remain just for
// their generation.
size_t VmdbDb_Count(VmdbDb* db, std::string_view path, VmdbTree tree) {
    const VmdbLockScope locked(db);
    return tree == VmdbTree::Schema ? std::ranges::distance(VmdbSubtree(db->schema, path))
                                    : std::ranges::distance(VmdbSubtree(db->tuples, path));
}
