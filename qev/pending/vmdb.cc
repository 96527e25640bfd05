// The process's own tree database, with only the nodes that the built modules use, and the files
// that are read into it. It has no clients, and so its contexts have no poll loop for callbacks.
#include "qev/calls/vmdb.h"

#include <algorithm>

#include "lib/dict/dictionary.h"
#include "lib/file/fileLock.h"
#include "lib/panic/panic.h"
#include "lib/string/strUtil.h"
#include "lib/vmdbschema/policyState.h"
#include "lib/vmdbvmcfg/vmdbVmCfgUtil.h"
#include "qev/pending/pending.h"

namespace {

using enum VmdbType;

constexpr VmdbSchemaRow kMachine[] = {
    {".."},
    {""},
    {"mvm"},
    {"mvm/policyEffect"},
    {"mvm/policyEffect/policyBlocked", Bool, "0"},
    {"mvm/policyState"},
    {"mvm/policyState/val"},
    {"qev"},
    {"qev/gosInstalledStatus", Enum, "unknown", "notFound|unknown"},
    {"qev/cfgState"},
    {"qev/cfgState/val"},
    {"qev/cfgState/val/policy"},
    {"qev/cfgState/val/policy/vm"},
    {"qev/cfgState/val/policy/vm/setupComplete", Bool, "0"},
    {"qev/cfgState/val/dev"},
    {"qev/cfgState/val/dev/#"},
};
constexpr VmdbSchemaRow kDevice[] = {
    {"class", OneOf},
    {"class/nic"},
    {"class/nic/ix", Int, "0"},
    {"class/nic/addressType", Enum, "none", "none|static|generated|jyp"},
    {"class/nic/address", Str},
    {"class/nic/bandwidthLimitKbps"},
    {"class/nic/bandwidthLimitKbps/incoming", Int, "-1"},
    {"class/nic/bandwidthLimitKbps/outgoing", Int, "-1"},
    {"class/nic/packetLoss"},
    {"class/nic/packetLoss/incoming"},
    {"class/nic/packetLoss/incoming/millirate", Int, "0"},
    {"class/nic/packetLoss/incoming/numPackets", Int, "0"},
    {"class/nic/packetLoss/outgoing"},
    {"class/nic/packetLoss/outgoing/millirate", Int, "0"},
    {"class/nic/packetLoss/outgoing/numPackets", Int, "0"},
    {"class/nic/latency"},
    {"class/nic/latency/incoming", Int, "-1"},
    {"class/nic/latency/outgoing", Int, "-1"},
};
// The policy modules use these besides the nodes of VmSchema_DeclarePolicyState.
constexpr VmdbSchemaRow kFurtherPolicy[] = {
    {"metadata/status", Str},
    {"metadata/devices"},
    {"metadata/devices/#"},
    {"metadata/devices/#/lastConnected", Bool, "0"},
    {"metadata/devices/#/lastAccess", Bool, "1"},
    {"policySet/devices"},
    {"policySet/devices/#"},
    {"policySet/devices/#/allow", Bool, "1"},
    {"policySet/thinPrint"},
    {"policySet/thinPrint/enabled", Bool, "0"},
};

void DeclareMachine(VmdbSchemaCursor* cursor) {
    VmdbSchema_Enter(cursor, "vm/#");
    VmdbSchema_DeclareNodes(cursor, kMachine);
    VmdbSchema_Enter(cursor, "qev/cfgState/val/dev/#");
    VmdbSchema_DeclareNodes(cursor, kDevice);
    VmdbSchema_Leave(cursor);
    VmdbSchema_Enter(cursor, "mvm/policyState/val");
    VmSchema_DeclarePolicyState(cursor);
    VmdbSchema_DeclareNodes(cursor, kFurtherPolicy);
    VmdbSchema_Leave(cursor);
    VmdbSchema_Leave(cursor);
}

VmdbDb* TheDb() {
    static VmdbDb* const db = [] {
        std::unique_ptr<VmdbDb> created = Vmdb_AllocDb();
        VERIFY(VmdbSchema_Run(created.get(), DeclareMachine) >= 0);
        return created.release();
    }();
    return db;
}

// Skips an entry that has no node or no text.
VmdbError StoreEntry(VmdbCtx* context, std::string path, std::string_view key, std::string text) {
    VmdbDb* const db = Vmdb_GetDb(context);
    while (!key.empty()) {
        const std::string_view part = key.substr(0, key.find('.'));
        key.remove_prefix(std::min(part.size() + 1, key.size()));
        path += (VmdbDb_IsSchemaPath(db, path + "#/") ? "#" : "") + std::string(part) + "/";
    }
    VmdbSchemaInfo node;
    if (text.empty() || VmdbDb_GetSchemaInfo(db, path, &node) < 0 || node.type == None) {
        return VMDB_SUCCESS;
    }
    if (const auto flag = Dictionary_StringToBool(text); node.type == Bool && flag) {
        return Vmdb_SetBool(context, path, *flag);
    }
    return Vmdb_Set(context, path, text);
}

std::string PathToKey(std::string path) {
    std::erase(path, '#');
    for (char& c : path) {
        c = c == '/' ? '.' : c;
    }
    path.pop_back();
    return path;
}

}  // namespace

PENDING std::string QEVVmdb_GetVmPath() { return "/vm/#_QEV"; }
PENDING std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtx() {
    std::unique_ptr<VmdbCtx> context;
    if (Vmdb_AllocCtx(TheDb(), "U:qev", &context) < 0 ||
        Vmdb_SetCurrentPath(context.get(), QEVVmdb_GetVmPath()) < 0) {
        return nullptr;
    }
    return context;
}

PENDING VmdbError QEVVmdb_SetCfgState(const std::string&) {
    LOG_PENDING_ONCE();
    return VMDB_NOT_IMPLEMENTED;
}
PENDING VmdbError QEVVmdb_SetRawCfgState(const std::string&) {
    LOG_PENDING_ONCE();
    return VMDB_NOT_IMPLEMENTED;
}

PENDING VmdbError VmdbVmCfgUtil_ReadFile(VmdbCtx* context, const std::string& path,
                                         const std::string& file, const KeySafeUserRing* ring) {
    const DictionaryPtr dict = Dictionary_Create();
    if (!Dictionary_LoadMsgs(dict.get(), file.c_str(), nullptr)) {
        return VMDB_FILE_NOT_FOUND;
    }
    if (!Dictionary_Unlock(dict.get(), nullptr, ring, nullptr)) {
        return VMDB_NEEDS_KEY;
    }
    std::string root;
    VMDB_TRY(Vmdb_GetAbsPath(context, path, &root));
    VMDB_TRY(Vmdb_Unset(context, root));
    VmdbError error = VMDB_SUCCESS;
    Dictionary_Iterate(
        dict.get(),
        [&](const std::string& name, const std::string& text, int) {
            if (error >= 0) {
                error = StoreEntry(context, root, name, text);
            }
            return true;
        },
        false);
    return error;
}

PENDING VmdbError VmdbVmCfgUtil_WriteFile(VmdbCtx* context, const std::string& path,
                                          const std::string& file, uint32_t flags,
                                          const KeySafeUserRing* ring) {
    std::unique_ptr<FileLockToken> lock;
    if ((flags & VMDB_FILE_LOCK) != 0) {
        lock = FileLock_Lock(file, FileLockMode::Exclusive, 3500, nullptr, nullptr);
        if (lock == nullptr) {
            return VMDB_MESSAGE;
        }
    }
    const DictionaryPtr dict = Dictionary_Create();
    if (!Dictionary_LoadMsgs(dict.get(), file.c_str(), nullptr)) {
        return VMDB_FILE_NOT_FOUND;
    }
    if (!Dictionary_Unlock(dict.get(), nullptr, ring, nullptr) ||
        ((flags & VMDB_FILE_ENCRYPTED) != 0 && !Dictionary_IsEncrypted(dict.get()))) {
        return VMDB_NEEDS_KEY;
    }
    if ((flags & VMDB_FILE_REWRITE) != 0) {
        for (const char* prefix : {"header.", "metadata.", "policySet."}) {
            Dictionary_UnsetByPrefix(dict.get(), prefix);
        }
    }
    std::string root;
    VMDB_TRY(Vmdb_GetAbsPath(context, path, &root));
    const auto write = [&](const std::string& node) {
        std::optional<std::string> value;
        const VmdbError read = Vmdb_AllocGet(context, node, &value);
        if (read == VMDB_SUCCESS && value) {
            const std::string key = PathToKey(node.substr(root.size()));
            const bool plain = key.starts_with("metadata.unlock.");  // read without a key
            Dictionary_Set(dict.get(), DictionaryValue::String(value->c_str()),
                           plain ? CfgSection::Plain : CfgSection::Current, key);
        }
        return read;
    };
    VMDB_TRY(Vmdb_Walk(context, root, write, VmdbOrder::ParentsFirst));
    return Dictionary_WriteMsgs(dict.get(), file, nullptr) ? VMDB_SUCCESS : VMDB_ERROR;
}
