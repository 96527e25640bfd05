// Who may open an encrypted disk. None of this touches its sectors or changes their key.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "lib/disklib/dataKeys.h"
#include "lib/disklib/diskLib.h"

// Seals the data keys of the whole chain in the top link for the users of `ring` alone. An
// encrypted descriptor keeps its own users: see below.
[[nodiscard]] DiskLibError DiskLib_Rekey(DiskLibHandle* handle, const KeySafeUserRing& ring);
// For the one key that a key server knows by this name.
[[nodiscard]] DiskLibError DiskLib_RekeyByFQID(DiskLibHandle* handle, const std::string& server,
                                               const std::string& keyName,
                                               const std::shared_ptr<const CryptoKey>& key);

// Encrypts the descriptor of every open link for the users of the ring, or for null stores it in
// the clear. All must be writable, and have a descriptor as text (NOTNORMAL).
[[nodiscard]] DiskLibError DiskLib_ReencryptDescriptor(DiskLibHandle* handle,
                                                       const KeySafeUserRing* ring);

// Of the top link; none, an empty text and 0 when it isn't encrypted.
[[nodiscard]] DiskLibError DiskLib_GetKeySafe(DiskLibHandle* handle, std::optional<KeySafe>* safe);
[[nodiscard]] DiskLibError DiskLib_GetEncryptionKey(DiskLibHandle* handle, SecretText* exportedSafe,
                                                    uint32_t* keyId);
[[nodiscard]] DiskLibError DiskLib_GetDataKey(DiskLibHandle* handle,
                                              std::shared_ptr<CryptoDataKey>* key);
// Takes effect at the next open. The caller answers for the safe holding the sectors' key.
[[nodiscard]] DiskLibError DiskLib_SetEncryptionKey(DiskLibHandle* handle,
                                                    std::string_view exportedSafe, uint32_t keyId);
