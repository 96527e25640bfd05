// The keys of an encrypted machine, which are in the sealed section of its configuration.
#include <algorithm>
#include <utility>

#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/objlib/objLib.h"
#include "lib/user/msg.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"

namespace {

// Finds, replaces and hands out the keys of an encrypted machine, and opens the machine's own
// files with them. ConfigDBReadKeys takes the keys out of a dictionary, and the getters copy them
// from the shared state under configDBLock, so results stay usable after the lock is released.
// Rekeying works on the key safe of the Config layer's dictionary: exchange the users in memory,
// write the file, and put the old key safe back if the write fails. The Config layer is null while
// no configuration is loaded, and its pointer holds good just as long as the lock is held.
Dictionary* Config() { return Dictionaries[static_cast<int>(ConfigLayer::Config)]; }

// A member that isn't a pair counts as Null, so a search for Phrase or FQID passes over it.
KeyLocatorType LockerType(const KeyLocator& member) {
    const auto* pair = std::get_if<KeyLocator::Pair>(&member.data);
    return pair == nullptr ? KeyLocatorType::Null : KeyLocator_GetType(*pair->locker);
}

// The configuration's key safe with the ring's users in the place of those of the given type.
// Returns the old one; empty when that can't be.
std::optional<KeySafe> ExchangeUsers(KeyLocatorType type, const KeySafeUserRing& ring) {
    const ExclLockScope lock(ConfigDBLock());
    KeySafe* keySafe = Config() == nullptr ? nullptr : Dictionary_GetKeySafe(Config());
    if (keySafe == nullptr) {
        Log("ConfigDB: Request to rekey unencrypted configuration.\n");
        return std::nullopt;
    }
    // The work is done on a copy, so that a refusal further down leaves the users in force
    // untouched.
    KeySafe renewed = *keySafe;
    // With no member of the type there is nobody to replace, and adding the ring would let more
    // users in instead of exchanging them. So zero erased members is a refusal.
    if (std::erase_if(renewed.locator.members,
                      [type](const auto& member) { return LockerType(member) == type; }) == 0) {
        Log("ConfigDB: Request to rekey with unexpected locator type.\n");
        return std::nullopt;
    }
    const KeySafeError error = KeySafe_AddUserRing(&renewed, ring);
    if (error != KeySafeError::Success) {
        Log("ConfigDB: Cannot seal the key safe: %s.\n", KeySafe_Err2String(error));
        return std::nullopt;
    }
    // A new key safe changes no entry. Marking one for writing gives ConfigDB_WriteConfig
    // something to write.
    Dictionary_Touch(Config(), "config.version");
    return std::exchange(*keySafe, std::move(renewed));
}

// A full path stays as it is. Without a loaded configuration, a relative one starts from the
// current directory.
std::string BesideConfig(const std::string& path) {
    return File_IsFullPath(path) ? path
                                 : File_PathJoin(ConfigDB_GetConfigDir().value_or("."), path);
}

// A thread that is staging may not rekey: ConfigDB_WriteConfig leaves staged changes alone, so its
// success wouldn't mean that the new key is in the file.
bool CanWrite() {
    if (ConfigDB_GetBool(false, "config.readOnly")) {
        return false;
    }
    const ExclLockScope lock(ConfigDBLock());
    return !ConfigDBIsStagingThread();
}

}  // namespace

// False also for a dictionary that is encrypted but has no data file key; a plain one without a
// key passes with a null key. A failure can leave the keys partly filled, so they count only after
// true.
bool ConfigDBReadKeys(Dictionary* dict, ConfigDBKeys* keys) {
    *keys = {};
    return VMEncryptor_GetDataFileKey(dict, VMDataFileKey::Current, &keys->dataFileKey, nullptr) ==
               VMEncryptorError::Success &&
           VMEncryptor_GetAncestorDataFileRings(dict, &keys->ancestors, &keys->all) ==
               VMEncryptorError::Success &&
           (keys->dataFileKey != nullptr || !Dictionary_IsEncrypted(dict));
}

bool ConfigDB_IsEncrypted() { return ConfigDB_GetDataFileKey() != nullptr; }

bool ConfigDB_IsDictionaryEncrypted() {
    const ExclLockScope lock(ConfigDBLock());
    return Config() != nullptr && Dictionary_IsEncrypted(Config());
}

// The caller shares ownership, so the key outlives a configuration that is replaced or closed
// meanwhile.
std::shared_ptr<const CryptoKey> ConfigDB_GetDataFileKey() {
    const ExclLockScope lock(ConfigDBLock());
    return ConfigDBGetState().keys.dataFileKey;
}

// Builds a new ring with the one key. Without a data file key the result is empty, which is not
// the same as a ring without entries.
std::optional<KeySafeUserRing> ConfigDB_GetKeySafeCopy() {
    const std::shared_ptr<const CryptoKey> key = ConfigDB_GetDataFileKey();
    std::optional<KeySafeUserRing> ring;
    if (key != nullptr) {
        KeySafeUserRing_AddKey(&ring.emplace(), key);
    }
    return ring;
}

std::optional<KeySafeUserRing> ConfigDB_GetAncestorKeyRing() {
    const ExclLockScope lock(ConfigDBLock());
    return ConfigDBGetState().keys.ancestors;
}

std::optional<KeySafeUserRing> ConfigDB_GetAllKeysRing() {
    const ExclLockScope lock(ConfigDBLock());
    return ConfigDBGetState().keys.all;
}

std::optional<KeySafe> ConfigDB_GetConfigKeySafe() {
    KeySafe keySafe;
    const ExclLockScope lock(ConfigDBLock());
    return Config() != nullptr && Dictionary_CloneKeySafe(Config(), &keySafe)
               ? std::optional(std::move(keySafe))
               : std::nullopt;
}

// Searches a copy of the key safe, so no lock is held. With several key server members, the first
// one answers.
std::optional<ConfigKeyServerKey> ConfigDB_GetKeyServerKey() {
    const std::optional<KeySafe> keySafe = ConfigDB_GetConfigKeySafe();
    if (!keySafe) {
        return std::nullopt;
    }
    for (const KeyLocator& member : keySafe->locator.members) {
        // The type is checked first because std::get throws when the variant holds something else.
        if (LockerType(member) == KeyLocatorType::FQID) {
            const auto& pair = std::get<KeyLocator::Pair>(member.data);
            const auto& name = std::get<KeyLocator::FQID>(pair.locker->data);
            return ConfigKeyServerKey{name.server, name.key};
        }
    }
    return std::nullopt;
}

bool ConfigDB_Rekey(KeyLocatorType type, const KeySafeUserRing& ring, MsgList* messages) {
    KeySafeUserRing users = ring;
    // An empty ring would replace the old users with nobody. Following the locators gets the keys
    // behind the ring's entries, which may ask the user, so it happens before anything is changed
    // and without the lock.
    if (users.entries.empty() || KeySafeUserRing_FollowAllLocators(
                                     ConfigDB_GetKeyLocator(), &users) != KeySafeError::Success) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.configdb.rekey.noKey)The new key of the configuration is not "
                       "available.\n");
        return false;
    }
    if (CanWrite()) {
        std::optional<KeySafe> old = ExchangeUsers(type, users);
        if (!old) {
            return false;
        }
        if (ConfigDB_WriteConfig()) {
            return true;
        }
        // Whoever gets the old key back finds it in the next text that is written, too.
        const ExclLockScope lock(ConfigDBLock());
        // The lock was released for the write, so the dictionary is looked up again instead of
        // keeping a pointer across it.
        KeySafe* keySafe = Config() == nullptr ? nullptr : Dictionary_GetKeySafe(Config());
        if (keySafe != nullptr) {
            *keySafe = *std::move(old);
        }
    }
    MsgList_Append(messages,
                   "@&!*@*@(msg.configdb.rekey.write)The configuration could not be written with "
                   "its new key. The old key stays valid.\n");
    return false;
}

EncFileResult ConfigDB_OpenEncFile(const std::string& path, uint32_t flags, ConfigDBMissing missing,
                                   std::unique_ptr<EncFile>* file) {
    // The temporary shared pointer lives until the call returns, which keeps the key alive while
    // the file is opened.
    return EncFile_Open(BesideConfig(path), flags,
                        missing == ConfigDBMissing::Create ? FIO_ACT_OPEN_CREATE : FIO_ACT_OPEN,
                        ConfigDB_GetDataFileKey().get(), file);
}

ObjLibError ConfigDB_OpenObject(const std::string& path, uint32_t flags, ConfigDBMissing missing,
                                ObjLibHandle* handle) {
    // The parameters only point to the ring, so it has to stay in this scope until the object is
    // open.
    const std::optional<KeySafeUserRing> ring = ConfigDB_GetKeySafeCopy();
    return ObjLib_Open(
        {.path = BesideConfig(path),
         .flags = flags,
         .action = missing == ConfigDBMissing::Create ? FIO_ACT_OPEN_CREATE : FIO_ACT_OPEN,
         .keyRing = ring ? &*ring : nullptr},
        handle);
}
