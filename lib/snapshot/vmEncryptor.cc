#include "lib/snapshot/vmEncryptor.h"

#include <strings.h>

#include <cstring>
#include <iterator>

#include "lib/dict/dictionary.h"
#include "lib/disklib/diskLib.h"
#include "lib/encFile/encFile.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/snapshot/snapshot.h"
#include "lib/user/msgList.h"

namespace {

using Error = VMEncryptorError;
using Ring = std::optional<KeySafeUserRing>;

constexpr char kStateKey[] = "cryptoState";
constexpr char kAncestorsKey[] = "ancestorDataFileKeys";
constexpr const char* kStates[] = {"none", "encrypted", "obfuscated", "encryptedObfuscated"};
constexpr int32_t kOldestConfigVersion = 8;

const char* NameOf(VMDataFileKey which) {
    return which == VMDataFileKey::Old ? "oldNewDataFileKey" : "dataFileKey";
}

bool CheckOutputs(const VMEncryptorKey* key, const Ring* ring) {
    if (key == nullptr && ring == nullptr) {
        Log("VE_CDFK: Need either key or userRing.\n");
        return false;
    }
    return true;
}

void Store(const VMEncryptorKey& from, VMEncryptorKey* key, Ring* ring) {
    if (key != nullptr) {
        *key = from;
    }
    if (ring != nullptr) {
        KeySafeUserRing_AddKey(&ring->emplace(), from);
    }
}

bool HasExtension(std::string_view name, std::string_view extension) {
    return name.size() > extension.size() &&
           strncasecmp(name.data() + name.size() - extension.size(), extension.data(),
                       extension.size()) == 0;
}

// ---- Checking the files ----------------------------------------------------------------------

const char* Wanted(bool encrypted) { return encrypted ? "encrypted" : "in the clear"; }

// What the checks need to know of the machine.
struct Machine {
    VMCryptoState state;
    Ring dataFileRing;

    bool IsProtected() const { return state != VMCryptoState::None; }
};

Error CheckFile(const Machine& machine, const std::string& path) {
    const EncFileResult result = EncFile_IsEncryptedFile(path);
    // A file too short for the mark is in the clear.
    const bool fits = machine.IsProtected()
                          ? result == EncFileResult::Success
                          : result == EncFileResult::BadMagic || result == EncFileResult::EndOfFile;
    if (!fits) {
        Log("VMEVF: File %s should be %s.\n", path.c_str(), Wanted(machine.IsProtected()));
    }
    return fits ? Error::Success : Error::FileIO;
}

Error CheckConfigFile(const Machine& machine, const std::string& path) {
    if (!HasExtension(path, "vmsd")) {
        return CheckFile(machine, path);
    }
    if (File_GetSize(path) == 0) {
        return Error::Success;
    }
    const DictionaryPtr dict = Dictionary_Create();
    if (!Dictionary_LoadMsgs(dict.get(), path.c_str(), nullptr) ||
        Dictionary_IsEncrypted(dict.get()) != machine.IsProtected()) {
        Log("VMEVD: File %s should be %s.\n", path.c_str(), Wanted(machine.IsProtected()));
        return Error::Dictionary;
    }
    return Error::Success;
}

Error CheckDisk(const Machine& machine, const std::string& path) {
    constexpr uint32_t kOpenFlags = 5;
    DiskLibHandle* handle = nullptr;
    DiskLibInfo info;
    const DiskLibError error = DiskLib_OpenWithInfo(
        path, kOpenFlags, machine.dataFileRing ? &*machine.dataFileRing : nullptr, &handle, &info);
    if (DiskLib_Failed(error)) {
        Log("VEGDI: Could not open and get info for disk: %s (%d)\n", DiskLib_Err2String(error),
            static_cast<int>(error));
        Log("VMEVDF: Could not get disk information.\n");
        return Error::DiskLib;
    }
    DiskLib_Close(handle);
    const bool encrypted = VMEncryptor_IsEncryptedState(machine.state);
    if (info.hasDataKeys != encrypted) {
        Log("VMEVDF: Data for %s should be %s.\n", path.c_str(), Wanted(encrypted));
        return Error::DiskLib;
    }
    if (info.encryptedDescriptor != machine.IsProtected()) {
        Log("VMEVDF: Descriptor for %s should be %s.\n", path.c_str(),
            Wanted(machine.IsProtected()));
        return Error::DiskLib;
    }
    return Error::Success;
}

Error CheckSnapshotFile(const Machine& machine, const std::string& path) {
    return VMEncryptor_IsDiskName(path) ? CheckDisk(machine, path) : CheckFile(machine, path);
}

// Checks the files that the snapshot library has listed.
Error CheckAll(const Machine& machine, SnapshotError listed, const char* failure,
               const std::vector<std::string>& paths,
               Error (*check)(const Machine&, const std::string&)) {
    if (listed.Failed()) {
        Log(failure, Snapshot_Err2String(listed), listed.type);
        return Error::SnapshotLib;
    }
    for (const std::string& path : paths) {
        const Error error = check(machine, path);
        if (error != Error::Success) {
            return error;
        }
    }
    return Error::Success;
}

Error ReadMachine(const std::string& configPath, KeyLocatorState* keyLocator,
                  const KeySafeUserRing* ring, Machine* machine) {
    const DictionaryPtr dict = Dictionary_Create();
    MsgList messages;
    if (!Dictionary_LoadMsgs(dict.get(), configPath.c_str(), &messages)) {
        MsgList_Log(messages);
        return Error::Dictionary;
    }
    if (!Dictionary_Unlock(dict.get(), keyLocator, ring, &messages)) {
        MsgList_Log(messages);
        return Error::BadKey;
    }
    const int32_t version = Dictionary_GetInt32(dict.get(), 0, "config.version");
    if (version < kOldestConfigVersion) {
        Log("%s: Encountered legacy VM, version = %d.\n", "VMEncryptor_ValidateVMEncryptedFiles",
            version);
        return Error::Version;
    }
    const Error error = VMEncryptor_GetDataFileKey(dict.get(), VMDataFileKey::Current, nullptr,
                                                   &machine->dataFileRing);
    if (error != Error::Success) {
        Log("VE_VVEF: Failed to import data key.\n");
        return error;
    }
    machine->state = VMEncryptor_GetCryptoState(dict.get());
    return Error::Success;
}

}  // namespace

const char* VMEncryptor_Err2MsgString(VMEncryptorError error) {
    static constexpr const char* kMessages[] = {
        "@&!*@*@(msg.vmencryptor.error-SUCCESS)The operation completed successfully",
        "@&!*@*@(msg.vmencryptor.error-NOMEM)Out of memory",
        "@&!*@*@(msg.vmencryptor.error-UNKNOWN)Unknown error",
        "@&!*@*@(msg.vmencryptor.error-DICTIONARY)Dictionary problem",
        "@&!*@*@(msg.vmencryptor.error-KEYLOCATOR)Failed to locate keys",
        "@&!*@*@(msg.vmencryptor.error-KEYSAFE)Key safe library problem",
        "@&!*@*@(msg.vmencryptor.error-FILEIO)File I/O problem",
        "@&!*@*@(msg.vmencryptor.error-UNRECOVERABLE)The virtual machine might be corrupted",
        "@&!*@*@(msg.vmencryptor.error-VM_NOT_ENC)The virtual machine is not encrypted",
        "@&!*@*@(msg.vmencryptor.error-BAD_PARAMETER)Bad parameter",
        "@&!*@*@(msg.vmencryptor.error-CRYPTO)Encryption libraries problem",
        "@&!*@*@(msg.vmencryptor.error-DISKLIB)Disk problem",
        "@&!*@*@(msg.vmencryptor.error-NO_AUTHENT_KEYS)Authentication keys are required",
        "@&!*@*@(msg.vmencryptor.error-CANCELLED)Operation canceled",
        "@&!*@*@(msg.vmencryptor.error-NO_PASSWORD)The virtual machine is not password-protected",
        "@&!*@*@(msg.vmencryptor.error-VM_HAS_CHECKPOINT)Cannot change the encryption state of a "
        "virtual machine with a snapshot",
        "@&!*@*@(msg.vmencryptor.error-NO_PRIVATE_KEY)Imported key is not a private key",
        "@&!*@*@(msg.vmencryptor.error-BAD_KEY)The password specified is incorrect",
        "@&!*@*@(msg.vmencryptor.error-UNLOCK_FAILED)Failed to unlock the virtual machine",
        "@&!*@*@(msg.vmencryptor.error-SNAPSHOTLIB)Snapshot library problem",
        "@&!*@*@(msg.vmencryptor.error-HASCLONE)Cannot change the encryption state of a virtual "
        "machine that has linked clones",
        "@&!*@*@(msg.vmencryptor.error-DISKSPACE)Insufficient disk space",
        "@&!*@*@(msg.vmencryptor.error-VERSION)Encryption is not allowed on this virtual machine",
        "@&!*@*@(msg.vmencryptor.error-FILE_LOCKED)The virtual machine appears to be in use",
        "@&!*@*@(msg.vmencryptor.error-NEEDSREPAIR)One of the virtual machine's disks needs repair",
    };
    const auto code = static_cast<size_t>(error);
    return code < std::size(kMessages)
               ? kMessages[code]
               : "@&!*@*@(msg.vmencryptor.error-INVALID)Unknown VMEncryptor error.";
}

const char* VMEncryptor_Err2String(VMEncryptorError error) {
    return strchr(VMEncryptor_Err2MsgString(error), ')') + 1;
}

// ---- State -----------------------------------------------------------------------------------

VMCryptoState VMEncryptor_StateFromString(std::string_view text) {
    const std::string name(text);
    for (size_t i = 0; i < std::size(kStates); i++) {
        if (strcasecmp(name.c_str(), kStates[i]) == 0) {
            return static_cast<VMCryptoState>(i);
        }
    }
    return VMCryptoState::None;
}

const char* VMEncryptor_StateToString(VMCryptoState state) {
    const auto index = static_cast<size_t>(state);
    return index < std::size(kStates) ? kStates[index] : "unknown";
}

bool VMEncryptor_IsEncryptedState(VMCryptoState state) {
    return state == VMCryptoState::Encrypted || state == VMCryptoState::EncryptedObfuscated;
}

VMCryptoState VMEncryptor_GetCryptoState(Dictionary* dict) {
    return VMEncryptor_StateFromString(
        Dictionary_GetStringEncrypted(dict, nullptr, "%s", kStateKey).value_or(""));
}

void VMEncryptor_SetCryptoState(Dictionary* dict, VMCryptoState state) {
    Dictionary_SetStringEncrypted(dict, VMEncryptor_StateToString(state), "%s", kStateKey);
}

// ---- Data file keys --------------------------------------------------------------------------

VMEncryptorError VMEncryptor_CreateDataFileKey(const char* cipherName, VMEncryptorKey* key,
                                               Ring* ring) {
    if (!CheckOutputs(key, ring)) {
        return Error::BadParameter;
    }
    const CryptoCipher* cipher;
    CryptoError error = CryptoCipher_FromString(
        cipherName == nullptr ? CRYPTO_DEFAULT_CIPHER : cipherName, &cipher);
    if (error != CryptoError::Success) {
        Log("VE_CDFK: CC_FS failed: %s (%d)\n", CryptoError_ToString(error),
            static_cast<int>(error));
        return Error::Crypto;
    }
    std::unique_ptr<CryptoKey> generated;
    error = CryptoKey_Generate(cipher, &generated);
    if (error != CryptoError::Success) {
        Log("VE_CDFK: CK_G failed:%s (%d)\n", CryptoError_ToString(error), static_cast<int>(error));
        return Error::Crypto;
    }
    Store(std::move(generated), key, ring);
    return Error::Success;
}

VMEncryptorError VMEncryptor_GetDataFileKey(Dictionary* dict, VMDataFileKey which,
                                            VMEncryptorKey* key, Ring* ring) {
    if (!CheckOutputs(key, ring)) {
        return Error::BadParameter;
    }
    if (key != nullptr) {
        key->reset();
    }
    if (ring != nullptr) {
        ring->reset();
    }
    std::optional<std::string> text =
        Dictionary_GetStringEncrypted(dict, nullptr, "%s", NameOf(which));
    if (!text) {
        return Error::Success;
    }
    std::unique_ptr<CryptoKey> read;
    const CryptoError error = CryptoKey_Import(*text, nullptr, &read);
    Dictionary_Wipe(&*text);
    if (error != CryptoError::Success) {
        Log("VE_CDFK: CryptoKey_Import failed: %s (%d)\n", CryptoError_ToString(error),
            static_cast<int>(error));
        return Error::Crypto;
    }
    Store(std::move(read), key, ring);
    return Error::Success;
}

VMEncryptorError VMEncryptor_SetDataFileKey(Dictionary* dict, VMDataFileKey which,
                                            const VMEncryptorKey& key) {
    if (key == nullptr) {
        Dictionary_Unset(dict, NameOf(which));
        return Error::Success;
    }
    SecretText text;
    const CryptoError error = CryptoKey_Export(key.get(), nullptr, &text);
    if (error != CryptoError::Success) {
        Log("VESDFK: CryptoKey_Export failed: %s (%d)\n", CryptoError_ToString(error),
            static_cast<int>(error));
        return Error::Crypto;
    }
    Dictionary_SetStringEncrypted(dict, text.c_str(), "%s", NameOf(which));
    return Error::Success;
}

VMEncryptorError VMEncryptor_GetAncestorDataFileRings(Dictionary* dict, Ring* ancestors,
                                                      Ring* all) {
    ancestors->reset();
    all->reset();
    Ring keys;
    Error error = VMEncryptor_GetDataFileKey(dict, VMDataFileKey::Current, nullptr, &keys);
    if (error != Error::Success) {
        Log("VEGADFR: VEGDFK 1 failed.\n");
        return error;
    }
    if (keys) {
        Ring old;
        error = VMEncryptor_GetDataFileKey(dict, VMDataFileKey::Old, nullptr, &old);
        if (error != Error::Success) {
            Log("VEGADFR: VEGDFK 2 failed.\n");
            return error;
        }
        if (old) {
            KeySafeUserRing_AddRing(&*keys, *old);
        }
    }
    std::optional<std::string> text =
        Dictionary_GetStringEncrypted(dict, nullptr, "%s", kAncestorsKey);
    if (text) {
        KeySafeUserRing read;
        const KeySafeError ringError = KeySafeUserRing_Import(*text, &read);
        Dictionary_Wipe(&*text);
        if (ringError != KeySafeError::Success) {
            Log("VEGADFR: KSUR_I failed: %s (%d)\n", KeySafe_Err2String(ringError),
                static_cast<int>(ringError));
            return Error::KeyLocator;
        }
        if (!keys) {
            keys.emplace();
        }
        KeySafeUserRing_AddRing(&*keys, read);
        *ancestors = std::move(read);
    }
    *all = std::move(keys);
    return Error::Success;
}

// ---- The machine's files ---------------------------------------------------------------------

bool VMEncryptor_IsDiskName(std::string_view name) { return HasExtension(name, ".vuvu"); }

VMEncryptorError VMEncryptor_ValidateVMEncryptedFiles(const std::string& configPath,
                                                      KeyLocatorState* keyLocator,
                                                      const KeySafeUserRing* ring) {
    Machine machine;
    Error error = ReadMachine(configPath, keyLocator, ring, &machine);
    if (error != Error::Success) {
        return error;
    }
    const struct {
        const char* failure;
        SnapshotError (*list)(const SnapshotMachine&, std::vector<std::string>*);
        Error (*check)(const Machine&, const std::string&);
    } kGroups[] = {
        {"VE_VVEF: Failed to get suspend files: %s (%d)\n", Snapshot_GetSuspendFiles, CheckFile},
        {"VE_VVEF: Failed to get config files: %s (%d)\n", Snapshot_GetConfigFiles,
         CheckConfigFile},
        {"VE_VVEF: Failed to get base disks: %s (%d)\n", Snapshot_GetBaseDisks, CheckDisk},
    };
    const SnapshotMachine snapshots = {configPath, keyLocator, ring};
    std::vector<std::string> paths;
    for (const auto& group : kGroups) {
        const SnapshotError listed = group.list(snapshots, &paths);
        error = CheckAll(machine, listed, group.failure, paths, group.check);
        if (error != Error::Success) {
            return error;
        }
    }
    SnapshotTree tree;
    const SnapshotError listed = Snapshot_GetTree(snapshots, &tree);
    error =
        CheckAll(machine, listed, "VE_VVEF: Failed to get snapshot tree: %s (%d)\n", {}, nullptr);
    for (const SnapshotTree::Node& node : tree.nodes) {
        if (error != Error::Success) {
            break;
        }
        const SnapshotError files = Snapshot_GetFilesForSnapshot(snapshots, node.uid, &paths);
        error = CheckAll(machine, files, "VE_VVEF: Failed to get files for snapshot: %s (%d)\n",
                         paths, CheckSnapshotFile);
    }
    return error;
}
