// How a whole machine is encrypted: its state, the keys of its files, and whether the files agree.
//
// State and keys are in the sealed section of the machine's configuration:
//
//     cryptoState            none, encrypted, obfuscated, encryptedObfuscated
//     dataFileKey            the key of disks and other files
//     oldNewDataFileKey      the one it replaces, while keys are changed
//     ancestorDataFileKeys   those of disks that it was cloned from: a user ring
//
// Outputs are empty unless a call succeeds. Either output of a call that has two may be null.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "lib/keyLocator/keySafe.h"

struct Dictionary;

enum class [[nodiscard]] VMEncryptorError : int{
    Success = 0,        NoMemory = 1,      Unknown = 2,        Dictionary = 3,    KeyLocator = 4,
    KeySafe = 5,        FileIO = 6,        Unrecoverable = 7,  NotEncrypted = 8,  BadParameter = 9,
    Crypto = 10,        DiskLib = 11,      NoAuthentKeys = 12, Cancelled = 13,    NoPassword = 14,
    HasCheckpoint = 15, NoPrivateKey = 16, BadKey = 17,        UnlockFailed = 18, SnapshotLib = 19,
    HasClone = 20,      DiskSpace = 21,    Version = 22,       FileLocked = 23,   NeedsRepair = 24,
};
// As a message of lib/user/msgList.h, and in English.
const char* VMEncryptor_Err2MsgString(VMEncryptorError error);
const char* VMEncryptor_Err2String(VMEncryptorError error);

enum class VMCryptoState : int {
    None = 0,
    Encrypted = 1,
    Obfuscated = 2,  // all but the contents of the disks
    EncryptedObfuscated = 3,
};
VMCryptoState VMEncryptor_StateFromString(std::string_view text);  // unknown texts are None
const char* VMEncryptor_StateToString(VMCryptoState state);
bool VMEncryptor_IsEncryptedState(VMCryptoState state);  // disks too
VMCryptoState VMEncryptor_GetCryptoState(Dictionary* dict);
void VMEncryptor_SetCryptoState(Dictionary* dict, VMCryptoState state);

using VMEncryptorKey = std::shared_ptr<const CryptoKey>;

// A new key, and a ring that holds it. Null stands for the default cipher.
VMEncryptorError VMEncryptor_CreateDataFileKey(const char* cipherName, VMEncryptorKey* key,
                                               std::optional<KeySafeUserRing>* ring);

enum class VMDataFileKey { Current, Old };
// Success with empty outputs when the configuration has none.
VMEncryptorError VMEncryptor_GetDataFileKey(Dictionary* dict, VMDataFileKey which,
                                            VMEncryptorKey* key,
                                            std::optional<KeySafeUserRing>* ring);
// Null removes it.
VMEncryptorError VMEncryptor_SetDataFileKey(Dictionary* dict, VMDataFileKey which,
                                            const VMEncryptorKey& key);
// The keys of the ancestors, and all keys that the machine's disks may have. Empty without any.
VMEncryptorError VMEncryptor_GetAncestorDataFileRings(Dictionary* dict,
                                                      std::optional<KeySafeUserRing>* ancestors,
                                                      std::optional<KeySafeUserRing>* all);

bool VMEncryptor_IsDiskName(std::string_view name);

// Success when every file of the machine is encrypted exactly if its state says so. The log names
// the first that isn't.
VMEncryptorError VMEncryptor_ValidateVMEncryptedFiles(const std::string& configPath,
                                                      KeyLocatorState* keyLocator,
                                                      const KeySafeUserRing* ring);
