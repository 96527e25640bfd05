#include "lib/vmdbvmcfg/vmdbVmCfgUtil.h"

#include <algorithm>
#include <cerrno>
#include <set>

#include "lib/crypto/cryptoHash.h"
#include "lib/dict/dictionary.h"
#include "lib/file/file.h"
#include "lib/file/fileLock.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/panic/panic.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdbPath.h"
#include "lib/vmdb/vmdbSchema.h"

namespace {

constexpr uint32_t kLockTimeoutMs = 3500;

// Stores one entry of the file below `path`, which is absolute.
VmdbError VmdbVmCfgUtilReadFileCb(VmdbCtx* context, std::string path, const std::string& key,
                                  const std::string& text) {
    VmdbDb* const db = Vmdb_GetDb(context);
    VmdbSchemaInfo node;
    VMDB_TRY(VmdbDb_GetSchemaInfo(db, path, &node));
    for (std::string_view rest = key; !rest.empty();) {
        const std::string part(rest.substr(0, rest.find('.')));
        rest.remove_prefix(std::min(part.size() + 1, rest.size()));
        if (part.empty() || part.find('/') != std::string::npos) {
            node.type = VmdbType::None;
            path.clear();
            break;
        }
        if (node.type == VmdbType::OneOf) {
            VMDB_TRY(Vmdb_SetIfModified(context, path, part, nullptr));
        }
        path += (VmdbDb_IsSchemaPath(db, path + "#/") ? "#" : "") + part + "/";
        if (!VmdbDb_IsSchemaPath(db, path)) {
            path.clear();
            break;
        }
        VMDB_TRY(VmdbDb_GetSchemaInfo(db, path, &node));
    }
    if (path.empty()) {
        Log("%s: No schema for \"%s\". Skipped.\n", __func__, key.c_str());
        return VMDB_SUCCESS;
    }
    if (node.type == VmdbType::None || (text.empty() && node.type != VmdbType::Str)) {
        return VMDB_SUCCESS;
    }
    if (const auto flag = Dictionary_StringToBool(text); node.type == VmdbType::Bool && flag) {
        return Vmdb_SetBoolIfModified(context, path, *flag, nullptr);
    }
    return Vmdb_SetIfModified(context, path, text, nullptr);
}

VmdbError VmdbVmCfgUtilReadDict(VmdbCtx* context, const Dictionary* dict, const std::string& path,
                                VmdbVmCfgRead mode) {
    std::string root;
    VMDB_TRY(Vmdb_GetAbsPath(context, path, &root));
    if (mode == VmdbVmCfgRead::Replace) {
        VMDB_TRY(Vmdb_Unset(context, root));
    }
    VmdbError result = VMDB_SUCCESS;
    const auto read = [&](const std::string& name, const std::string& text, int) {
        const VmdbError error = VmdbVmCfgUtilReadFileCb(context, root, name, text);
        result = result < 0 ? result : error;
        return true;
    };
    Dictionary_Iterate(dict, read, false);
    return result;
}

// "list/#x/name/" is "list.x.name".
std::string VmdbVmCfgUtilPathToKey(std::string path) {
    std::erase(path, '#');
    std::ranges::replace(path, '/', '.');
    if (path.ends_with('.')) {
        path.pop_back();
    }
    return path;
}

enum class Elements { Add, ReplaceArrays };

VmdbError VmdbVmCfgUtilWriteDict(VmdbCtx* context, Dictionary* dict, const std::string& path,
                                 Elements elements, std::span<const std::string> excluded) {
    std::string root;
    VMDB_TRY(Vmdb_GetAbsPath(context, path, &root));
    std::set<std::string> cleared;
    const auto write = [&](const std::string& node) {
        const std::string relative = node.substr(root.size());
        const auto begins = [&](const std::string& prefix) { return relative.starts_with(prefix); };
        if (relative.empty() || std::ranges::any_of(excluded, begins)) {
            return VMDB_SUCCESS;
        }
        // Elements that the tree has lost must not stay in the file.
        if (elements == Elements::ReplaceArrays && VmdbUtil_IsElementPath(relative)) {
            const std::string array(VmdbUtil_ParentPath(relative));
            if (cleared.insert(array).second) {
                const std::string key = VmdbVmCfgUtilPathToKey(array);
                Dictionary_UnsetByPrefix(dict, key.empty() ? "" : key + ".");
            }
        }
        VmdbSchemaInfo schema;
        VMDB_TRY(VmdbDb_GetSchemaInfo(Vmdb_GetDb(context), node, &schema));
        std::optional<std::string> value;
        const VmdbError read = Vmdb_AllocGet(context, node, &value);
        if (schema.type != VmdbType::None && read == VMDB_SUCCESS) {
            Dictionary_SetString(dict, value.value_or("").c_str(), "%s",
                                 VmdbVmCfgUtilPathToKey(relative).c_str());
        }
        return read;
    };
    return Vmdb_Walk(context, root, write, VmdbOrder::ParentsFirst);
}

}  // namespace

VmdbError VmdbVmCfgUtil_ReadFile(VmdbCtx* context, const std::string& path, const std::string& file,
                                 KeyLocatorState* keyLocator, const KeySafeUserRing* ring,
                                 VmdbVmCfgRead mode) {
    if (path.empty() || file.empty()) {
        return VMDB_BAD_ARGUMENT;
    }
    const DictionaryPtr dict = Dictionary_Create();
    if (!Dictionary_LoadMsgs(dict.get(), file.c_str(), nullptr)) {
        return VMDB_FILE_NOT_FOUND;
    }
    if (!Dictionary_Unlock(dict.get(), keyLocator, ring, nullptr)) {
        return VMDB_NEEDS_KEY;
    }
    return VmdbVmCfgUtilReadDict(context, dict.get(), path, mode);
}

VmdbError VmdbVmCfgUtil_WriteFile(VmdbCtx* context, const std::string& path,
                                  const std::string& file, uint32_t flags,
                                  KeyLocatorState* keyLocator, const KeySafeUserRing* ring,
                                  std::span<const std::string> excluded) {
    if (path.empty() || file.empty()) {
        return VMDB_BAD_ARGUMENT;
    }
    std::unique_ptr<FileLockToken> lock;
    if ((flags & VMDB_FILE_LOCK) != 0) {
        int error = 0;
        lock = FileLock_Lock(file, FileLockMode::Exclusive, kLockTimeoutMs, &error, nullptr);
        if (lock == nullptr) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.vmdbvmcfg.cantLock)Failed to obtain write lock on file %s: %s\n",
                file.c_str(), error == EAGAIN ? "Lock timed out" : Err_ErrnoToString(error));
            return VMDB_MESSAGE;
        }
    }
    MsgList messages;
    const DictionaryPtr dict = Dictionary_Create();
    const bool loaded = Dictionary_LoadMsgs(dict.get(), file.c_str(), &messages);
    // A file that is there but can't be read is nobody's to replace.
    if (!loaded && ((flags & VMDB_FILE_MUST_EXIST) != 0 || File_Exists(file))) {
        Log("%s: Could not load dictionary file %s: %s\n", __func__, file.c_str(),
            MsgList_ToString(messages).c_str());
        return VMDB_FILE_NOT_FOUND;
    }
    if ((flags & VMDB_FILE_ENCRYPTED) != 0 && !Dictionary_IsEncrypted(dict.get())) {
        Log("%s: No keySafe in file %s: %s\n", __func__, file.c_str(),
            MsgList_ToString(messages).c_str());
        return VMDB_NEEDS_KEY;
    }
    if (!(loaded ? Dictionary_Unlock(dict.get(), keyLocator, ring, nullptr)
                 : Dictionary_Rekey(dict.get(), ring))) {
        return VMDB_NEEDS_KEY;
    }
    const bool rewrite = (flags & VMDB_FILE_REWRITE) != 0;
    if (rewrite) {
        Dictionary_UnsetByPrefix(dict.get(), "");  // which keeps the encryption
    }
    VMDB_TRY(VmdbVmCfgUtilWriteDict(context, dict.get(), path,
                                    rewrite ? Elements::Add : Elements::ReplaceArrays, excluded));
    if (!Dictionary_WriteMsgs(dict.get(), file, &messages)) {
        Log("%s: Could not write to dictionary file %s: %s\n", __func__, file.c_str(),
            MsgList_ToString(messages).c_str());
        return VMDB_ERROR;
    }
    return VMDB_SUCCESS;
}

VmdbError VmdbVmCfgUtil_GetDigest(VmdbCtx* context, const std::string& path,
                                  std::span<const std::string> excluded,
                                  std::array<uint8_t, 20>* digest) {
    digest->fill(0);
    const DictionaryPtr dict = Dictionary_Create();
    std::string text;
    const CryptoHash* sha1 = nullptr;
    VMDB_TRY(VmdbVmCfgUtilWriteDict(context, dict.get(), path, Elements::Add, excluded));
    if (!Dictionary_WriteToBuffer(dict.get(), DictionaryEncrypt::No, &text) ||
        CryptoHash_FromString("SHA-1", &sha1) != CryptoError::Success ||
        CryptoHash_Compute(sha1, {reinterpret_cast<const uint8_t*>(text.data()), text.size()},
                           *digest) != CryptoError::Success) {
        return VMDB_ERROR;
    }
    return VMDB_SUCCESS;
}
