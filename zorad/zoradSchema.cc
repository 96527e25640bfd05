// The management modules in the tree's schema: one command a module's operation, and one subtree a
// module's fields. Nothing here knows a single module.
#include "lib/vmdbschema/sharedSchema.h"
#include "lib/vmdbschema/vmSchema.h"
#include "zorad/definition.h"

#define ZORAD_MODULE(name) extern const ZoradModule zoradModule_##name;
#include "zorad/modules.def"
#undef ZORAD_MODULE

namespace {

using namespace VmdbRows;

const ZoradModule* const kModules[] = {
#define ZORAD_MODULE(name) &zoradModule_##name,
#include "zorad/modules.def"
#undef ZORAD_MODULE
};

VmdbSchemaForm FormOf(ZoradType type) {
    switch (type) {
        case ZoradType::String:
            return {VmdbType::Str};
        case ZoradType::Bytes:
            return {VmdbType::Bin};
        case ZoradType::Bool:
            return {VmdbType::Bool, "0"};
        case ZoradType::Int32:
        case ZoradType::Int64:
        case ZoradType::Enum:
            return {VmdbType::Int, "-1"};
        case ZoradType::Double:  // as the number that has the same bits
            return {VmdbType::Int, "0"};
        case ZoradType::Union:
            return {VmdbType::OneOf};
        case ZoradType::Record:
        case ZoradType::Messages:
            break;
    }
    return {};
}

void DeclareMembers(VmdbSchemaCursor* cursor, std::span<const ZoradMember> members) {
    for (const ZoradMember& member : members) {
        if (member.type == ZoradType::Messages) {
            VmdbSchema_DeclareMsgList(cursor);
            continue;
        }
        const std::string path = std::string(member.name) + (member.list ? "/#/val" : "");
        VmdbSchema_DeclareNode(cursor, path, FormOf(member.type), {.secret = member.secret});
        if (!member.members.empty()) {
            VmdbSchema_Enter(cursor, path);
            DeclareMembers(cursor, member.members);
            VmdbSchema_Leave(cursor);
        }
    }
}

void DeclareOperations(VmdbSchemaCursor* cursor, const ZoradModule& module) {
    if (module.operations.empty()) {
        VmdbSchema_DeclareNode(cursor, "_empty", Group());
    }
    for (const ZoradOperation& operation : module.operations) {
        const std::string path = std::string(module.name) + "_" + operation.name + "/in";
        VmdbSchema_DeclareNode(cursor, path, Group());
        VmdbSchema_Enter(cursor, path);
        DeclareMembers(cursor, operation.arguments);
        VmdbSchema_Leave(cursor);
    }
}

void DeclareAllOperations(VmdbSchemaCursor* cursor) {
    for (const ZoradModule* const module : kModules) {
        DeclareOperations(cursor, *module);
    }
}

constexpr VmdbSchemaRow kCommandRows[] = {
    {"cmd/##", Group(), Flags(VMDB_PEER_ALL)},
    {"cmd/##/op", OneOf()},
    {"cmd/##/op", Mount(DeclareAllOperations)},
    {"cmd/##/cookie", Int("-1")},
    {"cmd/##/status", OneOf()},
    {"cmd/##/status/done"},
    {"cmd/##/status/inProgress/percentDone", Int("-1")},
    {"cmd/##/status/inProgress/current", Int("-1")},
    {"cmd/##/status/inProgress/maximum", Int("-1")},
    {"cmd/##/status/inProgress/statusMessage", Str()},
    {"cmd/##/status/error/errCode", Int("-1")},
    {"cmd/##/status/error/errMsg", Str()},
    {"cmd/##", Mount(VmdbSchema_DeclareMsgList)},
};

}  // namespace

std::span<const ZoradModule* const> Zorad_GetModules() { return kModules; }

void VmSchema_DeclareZorad(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNodes(cursor, kCommandRows);
    for (const ZoradModule* const module : kModules) {
        const std::string path = std::string("fields/") + module->name;
        VmdbSchema_DeclareNode(cursor, path, Group());
        VmdbSchema_Enter(cursor, path);
        VmdbSchema_DeclareNode(cursor, {"_attached", Bool("0")});
        DeclareMembers(cursor, module->fields);
        VmdbSchema_Leave(cursor);
    }
}
