// The key safes in descriptors.
#include "lib/disklib/upkeep/diskKeys.h"

#include <utility>

#include "lib/disklib/diskHandle.h"
#include "lib/log/log.h"

namespace {

// Manages who can unlock a disk: it reseals the data keys of a chain for new users, turns
// descriptors from text to encrypted and back, and reads or replaces the key safe of the top link.
// Changes reach the descriptor through DiskLinkUpdate. Rekeying gathers the keys of all links into
// one safe, which is stored in the top link alone, while reencrypting touches every link. For one
// link, that means switching the descriptor's kind and package safe in memory, writing it, and
// putting both back if the write fails.
DiskLibError DiskLinkReencryptDescriptor(DiskLink* link, const KeySafeUserRing* ring) {
    std::optional<KeySafe> safe;
    if (ring != nullptr) {
        DISKLIB_TRY(DiskLibNewKeySafeFromUserRing(*ring, &safe.emplace()));
    }
    DiskDescriptor& descriptor = link->descriptor;
    // Without a ring there is no safe, and the descriptor becomes plain text.
    const DescriptorKind oldKind =
        std::exchange(descriptor.kind, safe ? DescriptorKind::Encrypted : DescriptorKind::Text);
    // From here on the local `safe` holds the old one, ready to be moved back.
    std::swap(descriptor.packageSafe, safe);
    // The contents stay as they are; the update is there to write them out in the new form.
    const DiskLibError error =
        DiskLinkUpdate(link, DiskLibDBWrite::Now, [](DescriptorContents&) {});
    if (DiskLib_Failed(error)) {
        descriptor.kind = oldKind;
        descriptor.packageSafe = std::move(safe);
    }
    return error;
}

// Collects what the new safe must hold. A key left out would make its link unreadable to the new
// users, so a partial chain or a missing key is refused.
DiskLibError GatherKeys(const DiskChain& chain, DiskLibKeyTable* keys) {
    if (!chain.IsComplete()) {
        return DISKLIB_PARTIALCHAIN;
    }
    if (!chain.Top()->Contents().dataKeySafe) {
        return DISKLIB_NOTENCRYPTED;
    }
    for (const std::unique_ptr<DiskLink>& link : chain.links) {
        // A link with neither a key nor a safe isn't encrypted and adds nothing. One with a safe
        // but no key is still locked: DISKLIB_NEEDKEY for the top, DISKLIB_NOIO for one below it.
        if (link->dataKey != nullptr) {
            DiskLibKeyTable_Add(keys, link->Contents().keyId, link->dataKey);
        } else if (link->Contents().dataKeySafe) {
            return link.get() == chain.Top() ? DISKLIB_NEEDKEY : DISKLIB_NOIO;
        }
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLib_Rekey(DiskLibHandle* handle, const KeySafeUserRing& ring) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    // Following the locators changes the ring, so this works on a copy and leaves the caller's
    // alone.
    KeySafeUserRing users = ring;
    DISKLIB_TRY(DiskLib_MakeErrorFromKeySafe(KeySafeUserRing_FollowAllLocators(nullptr, &users)));
    // Tested after the locators are followed, since only then is it known who is left. A safe
    // sealed for nobody could not be opened again.
    if (users.entries.empty()) {
        return DISKLIB_NOKEY;
    }
    Log("DISKLIB-LIB   : Rekey chain %p.\n", handle->chain.get());
    const DiskChainLockScope scope(&handle->chain->lock);
    DiskLibKeyTable keys;
    KeySafe safe;
    DISKLIB_TRY(GatherKeys(*handle->chain, &keys));
    DISKLIB_TRY(DiskLibKeyTable_Seal(users, keys, &safe));
    // Dropped before the safe is copied into the contents, so the one stored there comes without
    // `data`.
    safe.data.reset();
    // Only the top descriptor is written, because its safe now carries the keys of the links below
    // as well.
    return DiskLinkUpdate(handle->Top(), DiskLibDBWrite::Now,
                          [&](DescriptorContents& contents) { contents.dataKeySafe = safe; });
}

// Wraps the single key in a ring of its own. The handle is not looked at until DiskLib_Rekey.
DiskLibError DiskLib_RekeyByFQID(DiskLibHandle* handle, const std::string& server,
                                 const std::string& keyName,
                                 const std::shared_ptr<const CryptoKey>& key) {
    KeySafeUserRing ring;
    DISKLIB_TRY(DiskLib_MakeErrorFromKeySafe(KeySafeUserRing_AddFQID(&ring, server, keyName, key)));
    return DiskLib_Rekey(handle, ring);
}

// Goes over the chain twice. Kinds and read-only links are checked for the whole chain before the
// first descriptor is rewritten, so a refusal on those grounds leaves every link as it was.
DiskLibError DiskLib_ReencryptDescriptor(DiskLibHandle* handle, const KeySafeUserRing* ring) {
    if (DiskLib_Failed(DiskLibCheckHandle(handle))) {
        Log("DISKLIB-LIB   : incorrect ReencryptDescriptor operation\n");
        return DISKLIB_INVAL;
    }
    const DiskChainLockScope scope(&handle->chain->lock);
    // A chain whose links want different keys would open with neither.
    for (const std::unique_ptr<DiskLink>& link : handle->chain->links) {
        if (link->descriptor.kind != DescriptorKind::Text &&
            link->descriptor.kind != DescriptorKind::Encrypted) {
            Log("DISKLIB-LINK  :%s: can only reencrypt normal and encrypted descriptors\n",
                "DiskLinkReencryptDescriptor");
            return DISKLIB_NOTNORMAL;
        }
        if (link->openFlags & OPEN_RDONLY) {
            return DISKLIB_RDONLY;
        }
    }
    for (const std::unique_ptr<DiskLink>& link : handle->chain->links) {
        const DiskLibError error = DiskLinkReencryptDescriptor(link.get(), ring);
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-CHAIN :%s: link ReencryptDescriptor failed\n",
                "DiskChainReencryptDescriptor");
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

// A top link without encryption is no failure: the result is success with an empty `safe`.
DiskLibError DiskLib_GetKeySafe(DiskLibHandle* handle, std::optional<KeySafe>* safe) {
    safe->reset();
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const DiskChainLockScope scope(&handle->chain->lock);
    *safe = handle->Top()->Contents().dataKeySafe;
    return DISKLIB_SUCCESS;
}

// For an unencrypted disk this succeeds with an empty text and a key id of 0, both of which
// DiskLib_SetEncryptionKey refuses to take back.
DiskLibError DiskLib_GetEncryptionKey(DiskLibHandle* handle, SecretText* exportedSafe,
                                      uint32_t* keyId) {
    exportedSafe->clear();
    *keyId = 0;
    std::optional<KeySafe> safe;
    DISKLIB_TRY(DiskLib_GetKeySafe(handle, &safe));
    if (safe) {
        DISKLIB_TRY(DiskLib_MakeErrorFromKeySafe(KeySafe_Export(*safe, exportedSafe)));
        *keyId = handle->Top()->Contents().keyId;
    }
    return DISKLIB_SUCCESS;
}

// Null with success when the top link has no key loaded. Ownership is shared, so the key outlives
// the handle if the caller keeps it.
DiskLibError DiskLib_GetDataKey(DiskLibHandle* handle, std::shared_ptr<CryptoDataKey>* key) {
    key->reset();
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    *key = handle->Top()->dataKey;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_SetEncryptionKey(DiskLibHandle* handle, std::string_view exportedSafe,
                                      uint32_t keyId) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    if (exportedSafe.empty()) {
        Log("DISKLIB-LIB_MISC   : %s: Invalid keySafe.\n", __func__);
        return DISKLIB_INVAL;
    }
    if (keyId == 0) {
        Log("DISKLIB-LIB_MISC   : %s: Invalid keyId %u.\n", __func__, keyId);
        return DISKLIB_INVAL;
    }
    KeySafe safe;
    // Imported before the descriptor is touched, so that a text that can't be read changes
    // nothing.
    DISKLIB_TRY(DiskLib_MakeErrorFromKeySafe(KeySafe_Import(exportedSafe, &safe)));
    // The safe and its id go out in one update, so that neither is written without the other.
    return DiskLinkUpdate(handle->Top(), DiskLibDBWrite::Now, [&](DescriptorContents& contents) {
        contents.dataKeySafe = safe;
        contents.keyId = keyId;
    });
}
