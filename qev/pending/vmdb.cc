// The process's own tree database, and the files that are read into it. It has no clients, and so
// its contexts have no poll loop for callbacks.
#include "qev/calls/vmdb.h"

#include <algorithm>

#include "lib/dict/dictionary.h"
#include "lib/file/fileLock.h"
#include "lib/panic/panic.h"
#include "lib/string/strUtil.h"
#include "lib/vmdbschema/vmSchema.h"
#include "lib/vmdbvmcfg/vmdbVmCfgUtil.h"
#include "qev/pending/pending.h"

namespace {

VmdbDb* TheDb() {
    static VmdbDb* const db = [] {
        std::unique_ptr<VmdbDb> created = Vmdb_AllocDb();
        VERIFY(VmdbSchema_Run(created.get(), VmSchema_Declare) >= 0);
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
    if (text.empty() || VmdbDb_GetSchemaInfo(db, path, &node) < 0 || node.type == VmdbType::None) {
        return VMDB_SUCCESS;
    }
    if (const auto flag = Dictionary_StringToBool(text); node.type == VmdbType::Bool && flag) {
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

PENDING void VmSchema_DeclareZorad(VmdbSchemaCursor*) {}

PENDING std::string QEVVmdb_GetVmPath() { return "/vm/#_QEV"; }
PENDING std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtx() {
    std::unique_ptr<VmdbCtx> context;
    if (Vmdb_AllocCtx(TheDb(), "U:qev", &context) < 0 ||
        Vmdb_SetCurrentPath(context.get(), QEVVmdb_GetVmPath()) < 0) {
        return nullptr;
    }
    return context;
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
