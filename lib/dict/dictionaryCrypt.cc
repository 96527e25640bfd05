// The sealed section: unlocking it, and choosing what goes there.
#include <string>

#include "lib/dict/dictionary.h"
#include "lib/dict/dictionaryInt.h"
#include "lib/dict/dictll.h"
#include "lib/log/log.h"
#include "lib/misc/base64.h"
#include "lib/user/msgList.h"

namespace {

void AppendCorrupted(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.dictionary.encryption.info.invalid)The dictionary is encrypted but "
                   "the encryption information is corrupted");
}

// Reads from the dictionary which section entries join. False when it says neither.
bool ChooseCurrentSection(Dictionary* dict) {
    const std::optional<std::string> section =
        Dictionary_GetStringEncrypted(dict, nullptr, "%s", kDictionarySectionKey);
    dict->currentEncrypted = !section || *section == "encrypt";
    return dict->currentEncrypted || *section == "plain";
}

void AssignSections(Dictionary* dict, bool encrypted) {
    for (DictionaryEntry& entry : dict->entries) {
        entry.encrypted = encrypted && !entry.inFileOnly;
    }
    DictionaryEntry* section = DictionaryFind(dict, kDictionarySectionKey);
    if (section != nullptr) {
        section->encrypted = true;
    }
}

void RemoveEntry(Dictionary* dict, const char* name) {
    DictionaryEntry* entry = DictionaryFindAny(dict, name);
    if (entry != nullptr) {
        DictionaryRemoveEntry(dict, entry);
    }
}

// Takes the lines of the sealed section into the dictionary.
bool AddSealedLines(Dictionary* dict, std::string_view text, MsgList* messages) {
    std::string_view line;
    while (DictLL_ReadLine(&text, DictLineEnds::Buffer, &line)) {
        if (DictLL_IsBlankOrComment(line)) {
            continue;
        }
        std::string name;
        std::string value;
        const bool isPair = DictLL_UnmarshalLine(line, &name, &value);
        Dictionary_Wipe(&value);
        if (isPair && DictionaryFindAny(dict, name) != nullptr) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.conflicted.encryption)Conflicting encrypted and "
                           "unencrypted entries for %s.\n",
                           name.c_str());
            return false;
        }
        DictionaryEntry* entry;
        if (DictionaryParseReadLine(dict, line, &entry, messages) !=
            DictionaryLineResult::Recorded) {
            return false;
        }
        if (entry != nullptr) {
            entry->encrypted = true;
        }
    }
    return true;
}

std::unique_ptr<DictionarySeal> OpenSeal(const std::string& keySafe, KeyLocatorState* keyLocator,
                                         const KeySafeUserRing* ring, MsgList* messages) {
    DictionarySealError error = DictionarySealError::None;
    std::string errorText;
    std::unique_ptr<DictionarySeal> seal =
        DictionarySeal_Open(keySafe, keyLocator, ring, &error, &errorText);
    if (seal == nullptr && error == DictionarySealError::NoKey) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.unlock.noKey)The dictionary is encrypted and the "
                       "required key is not available.");
    } else if (seal == nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.unlock.keySafe)Failed to unlock key safe: %s.",
                       errorText.c_str());
    }
    return seal;
}

}  // namespace

void DictionaryClearEncryption(Dictionary* dict) {
    dict->seal.reset();
    dict->currentEncrypted = false;
    AssignSections(dict, false);
}

bool Dictionary_IsEncrypted(const Dictionary* dict) {
    return dict->seal != nullptr || Dictionary_IsDefined(dict, kDictionaryKeySafeKey);
}

bool Dictionary_Unlock(Dictionary* dict, KeyLocatorState* keyLocator, const KeySafeUserRing* ring,
                       MsgList* messages) {
    if (dict->seal != nullptr || Dictionary_NotSet(dict, kDictionaryKeySafeKey)) {
        return true;
    }
    const std::optional<std::string> keySafe =
        Dictionary_GetStringPlain(dict, nullptr, "%s", kDictionaryKeySafeKey);
    if (!keySafe) {
        AppendCorrupted(messages);
        return false;
    }
    std::unique_ptr<DictionarySeal> seal = OpenSeal(*keySafe, keyLocator, ring, messages);
    if (seal == nullptr) {
        return false;
    }

    std::string text;
    if (!Dictionary_NotSet(dict, kDictionaryDataKey)) {
        const std::optional<std::vector<uint8_t>> data = Base64_EasyDecode(
            Dictionary_GetStringPlain(dict, "", "%s", kDictionaryDataKey).value_or(""));
        if (!data) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.unlock.base64Fail)base-64 decoding failed.");
            return false;
        }
        std::optional<std::string> plain = seal->Decrypt(
            std::string_view(reinterpret_cast<const char*>(data->data()), data->size()), messages);
        if (!plain) {
            return false;
        }
        text.swap(*plain);
    }
    RemoveEntry(dict, kDictionaryKeySafeKey);
    RemoveEntry(dict, kDictionaryDataKey);
    const bool added = AddSealedLines(dict, text, messages);
    Dictionary_Wipe(&text);
    if (!added) {
        return false;
    }
    // A file whose sealed section is missing is encrypted all the same: what is set from now on may
    // be secret.
    dict->seal = std::move(seal);
    if (!ChooseCurrentSection(dict)) {
        DictionaryClearEncryption(dict);
        AppendCorrupted(messages);
        return false;
    }
    return true;
}

bool Dictionary_LoadAndUnlock(Dictionary* dict, const char* path, KeyLocatorState* keyLocator,
                              const KeySafeUserRing* ring, MsgList* messages) {
    return Dictionary_LoadMsgs(dict, path, messages) &&
           Dictionary_Unlock(dict, keyLocator, ring, messages);
}

bool Dictionary_Rekey(Dictionary* dict, const KeySafeUserRing* ring) {
    if (!Dictionary_NotSet(dict, kDictionaryKeySafeKey)) {
        Warning("%s: called on a locked, encrypted dictionary.\n", "Dictionary_Rekey");
        RemoveEntry(dict, kDictionaryKeySafeKey);
        RemoveEntry(dict, kDictionaryDataKey);
    }
    DictionaryClearEncryption(dict);
    dict->modified = true;
    if (ring == nullptr) {
        return true;
    }
    dict->seal = DictionarySeal_Create(ring);
    if (dict->seal == nullptr || !ChooseCurrentSection(dict)) {
        DictionaryClearEncryption(dict);
        return false;
    }
    AssignSections(dict, dict->currentEncrypted);
    return true;
}

bool Dictionary_CopyEncryption(Dictionary* dict, const Dictionary* from) {
    DictionaryClearEncryption(dict);
    if (from->seal == nullptr) {
        return true;
    }
    dict->seal = from->seal->Clone();
    if (dict->seal == nullptr || !ChooseCurrentSection(dict)) {
        DictionaryClearEncryption(dict);
        return false;
    }
    AssignSections(dict, dict->currentEncrypted);
    return true;
}
