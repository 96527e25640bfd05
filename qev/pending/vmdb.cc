// The tree database: a tree of this process alone, without clients, schema or callbacks. It holds
// what the machine's policy needs.
#include "lib/vmdb/vmdb.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <string_view>
#include <utility>

#include "lib/dict/dictionary.h"
#include "lib/file/fileLock.h"
#include "lib/vmdbvmcfg/vmdbVmCfgUtil.h"
#include "qev/calls/vmdb.h"
#include "qev/pending/pending.h"

struct VmdbCtx {
    std::string path;  // ends with "/"
};

namespace {

struct NaturalOrder {  // "#2" before "#10"
    bool operator()(const std::string& a, const std::string& b) const {
        return strverscmp(a.c_str(), b.c_str()) < 0;
    }
};
std::map<std::string, std::string, NaturalOrder> values;

// Whole, with one "/" at the end.
std::string Resolve(const VmdbCtx* context, const std::string& path) {
    std::string whole = path.starts_with('/') ? path : context->path + path;
    if (!whole.ends_with('/')) {
        whole += '/';
    }
    return whole;
}

// The entries of a policy file and no others: a schema would tell.
bool HasNode(std::string_view key) {
    return key.starts_with("header.") || key.starts_with("metadata.") ||
           key.starts_with("policySet.");
}

std::string KeyToPath(std::string_view key) {
    std::string path;
    bool inArray = false;
    while (!key.empty()) {
        const std::string_view part = key.substr(0, key.find('.'));
        key.remove_prefix(std::min(part.size() + 1, key.size()));
        path += (inArray ? "#" : "") + std::string(part) + "/";
        inArray = part == "devices" || part == "usbDevices";
    }
    return path;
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

PENDING const char* Vmdb_GetErrorText(VmdbError error) {
    switch (error) {
        case VMDB_SUCCESS:
            return "OK";
        case VMDB_FALSE:
            return "False";
        case VMDB_NO_SCHEMA:
            return "Schema path not found";
        case VMDB_BAD_ARGUMENT:
            return "Invalid argument";
        default:
            return "VMDB failure";
    }
}

PENDING std::string QEVVmdb_GetVmPath() { return "/vm/#_QEV"; }
PENDING std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtx() {
    return std::unique_ptr<VmdbCtx>(new VmdbCtx{QEVVmdb_GetVmPath() + "/"});
}

PENDING VmdbError Vmdb_AllocCtx(std::unique_ptr<VmdbCtx>* context) {
    context->reset(new VmdbCtx{"/"});
    return VMDB_SUCCESS;
}
PENDING void Vmdb_FreeCtx(VmdbCtx* context) { delete context; }
PENDING VmdbError Vmdb_CloneCtx(const VmdbCtx* context, std::unique_ptr<VmdbCtx>* clone) {
    clone->reset(new VmdbCtx(*context));
    return VMDB_SUCCESS;
}
PENDING VmdbError Vmdb_SetCurrentPath(VmdbCtx* context, const std::string& path) {
    context->path = Resolve(context, path);
    return VMDB_SUCCESS;
}

PENDING VmdbError Vmdb_AllocGet(VmdbCtx* context, const std::string& path,
                                std::optional<std::string>* value) {
    const auto found = values.find(Resolve(context, path));
    *value = found == values.end() ? std::nullopt : std::optional(found->second);
    return VMDB_SUCCESS;
}
PENDING VmdbError Vmdb_Set(VmdbCtx* context, const std::string& path, const std::string& value) {
    values[Resolve(context, path)] = value;
    return VMDB_SUCCESS;
}
PENDING VmdbError Vmdb_Unset(VmdbCtx* context, const std::string& path) {
    const std::string root = Resolve(context, path);
    std::erase_if(values, [&root](const auto& node) { return node.first.starts_with(root); });
    return VMDB_SUCCESS;
}

PENDING VmdbError Vmdb_GetNextSibling(VmdbCtx* context, const std::string& path,
                                      std::string* next) {
    const std::string from = Resolve(context, path);
    const std::string array = from.substr(0, from.rfind('/', from.size() - 2) + 1);
    for (const auto& [node, value] : values) {
        if (node.starts_with(array + "#")) {
            const std::string element = node.substr(0, node.find('/', array.size()) + 1);
            if (element != array + "#/" &&
                (from == array + "#/" || strverscmp(element.c_str(), from.c_str()) > 0)) {
                *next = element.substr(0, element.size() - 1);
                return VMDB_SUCCESS;
            }
        }
    }
    return VMDB_FALSE;
}

PENDING VmdbError Vmdb_RegisterCallbackDefault(VmdbCtx*, const std::string&, VmdbCallbackFn) {
    return VMDB_SUCCESS;
}

PENDING VmdbError VmdbVmCfgUtil_ReadFile(VmdbCtx* context, const std::string& path,
                                         const std::string& file, const KeySafeUserRing* ring) {
    const DictionaryPtr dict = Dictionary_Create();
    if (!Dictionary_LoadMsgs(dict.get(), file.c_str(), nullptr)) {
        return VMDB_LOAD_FAILED;
    }
    if (!Dictionary_Unlock(dict.get(), nullptr, ring, nullptr)) {
        return VMDB_UNLOCK_FAILED;
    }
    const std::string root = Resolve(context, path);
    static_cast<void>(Vmdb_Unset(context, root));
    Dictionary_Iterate(
        dict.get(),
        [&root](const std::string& name, const std::string& text, int) {
            if (HasNode(name)) {
                values[root + KeyToPath(name)] = text;
            }
            return true;
        },
        false);
    return VMDB_SUCCESS;
}

PENDING VmdbError VmdbVmCfgUtil_WriteFile(VmdbCtx* context, const std::string& path,
                                          const std::string& file, uint32_t flags,
                                          const KeySafeUserRing* ring) {
    std::unique_ptr<FileLockToken> lock;
    if ((flags & VMDB_FILE_LOCK) != 0) {
        lock = FileLock_Lock(file, FileLockMode::Exclusive, 3500, nullptr, nullptr);
        if (lock == nullptr) {
            return VMDB_LOCK_FAILED;
        }
    }
    const DictionaryPtr dict = Dictionary_Create();
    if (!Dictionary_LoadMsgs(dict.get(), file.c_str(), nullptr)) {
        return VMDB_LOAD_FAILED;
    }
    if (!Dictionary_Unlock(dict.get(), nullptr, ring, nullptr) ||
        ((flags & VMDB_FILE_ENCRYPTED) != 0 && !Dictionary_IsEncrypted(dict.get()))) {
        return VMDB_UNLOCK_FAILED;
    }
    if ((flags & VMDB_FILE_REWRITE) != 0) {
        for (const char* prefix : {"header.", "metadata.", "policySet."}) {
            Dictionary_UnsetByPrefix(dict.get(), prefix);
        }
    }
    const std::string root = Resolve(context, path);
    for (const auto& [node, value] : values) {
        if (node.starts_with(root)) {
            const std::string key = PathToKey(node.substr(root.size()));
            const bool plain = key.starts_with("metadata.unlock.");  // read without a key
            Dictionary_Set(dict.get(), DictionaryValue::String(value.c_str()),
                           plain ? CfgSection::Plain : CfgSection::Current, key);
        }
    }
    return Dictionary_WriteMsgs(dict.get(), file, nullptr) ? VMDB_SUCCESS : VMDB_ERROR;
}
