// The sealed section: unlocking it, and choosing what goes there.
#include <string>

#include "lib/dict/dictionary.h"
#include "lib/dict/dictionaryInt.h"
#include "lib/dict/dictll.h"
#include "lib/log/log.h"
#include "lib/user/msgList.h"

namespace {

void AppendCorrupted(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.dictionary.encryption.info.invalid)The dictionary is encrypted but "
                   "the encryption information is corrupted");
}

// Reads from the dictionary which section entries join. False when it says neither.
bool ReadCurrentSection(Dictionary* dict, bool* encrypted) {
    const std::optional<std::string> section =
        Dictionary_GetStringEncrypted(dict, nullptr, "%s", kDictionarySectionKey);
    *encrypted = !section || *section == "encrypt";
    return *encrypted || *section == "plain";
}

void AssignSections(Dictionary* dict, bool encrypted) {
    for (DictionaryEntry& entry : dict->entries) {
        const bool sealed = encrypted && !entry.inFileOnly;
        entry.changed |= entry.encrypted != sealed && !entry.isDefault;
        entry.encrypted = sealed;
    }
    DictionaryEntry* section = DictionaryFind(dict, kDictionarySectionKey);
    if (section != nullptr) {
        section->encrypted = true;
    }
}

// The file's sealed section goes with the next write: its contents are in the dictionary, or given
// up.
void DropSealedSection(Dictionary* dict) {
    for (const char* name : {kDictionaryKeySafeKey, kDictionaryDataKey}) {
        DictionaryEntry* entry = DictionaryFindAny(dict, name);
        if (entry != nullptr) {
            DictionaryRemoveEntry(dict, entry);
        }
        DictionaryRememberRemoval(dict, name);
    }
}

// Null makes the dictionary plain. Its entries stay.
void ReplaceSeal(Dictionary* dict, std::unique_ptr<DictionarySeal> seal, bool sectionEncrypted) {
    DropSealedSection(dict);
    dict->seal = std::move(seal);
    dict->currentEncrypted = sectionEncrypted;
    AssignSections(dict, sectionEncrypted);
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

}  // namespace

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
    std::unique_ptr<DictionarySeal> seal =
        DictionarySeal_Open(*keySafe, keyLocator, ring, messages);
    if (seal == nullptr) {
        return false;
    }

    SecretBytes lines;
    if (!Dictionary_NotSet(dict, kDictionaryDataKey) &&
        !DictionaryDecryptData(
            *seal, Dictionary_GetStringPlain(dict, "", "%s", kDictionaryDataKey).value_or(""),
            &lines, messages)) {
        return false;
    }
    // A file whose sealed section is missing is encrypted all the same: what is set from now on may
    // be secret.
    dict->seal = std::move(seal);
    const size_t entriesBefore = dict->entries.size();
    const size_t linesBefore = dict->lines.size();
    bool unlocked = AddSealedLines(dict, Secret_AsText(lines), messages);
    if (unlocked && !ReadCurrentSection(dict, &dict->currentEncrypted)) {
        AppendCorrupted(messages);
        unlocked = false;
    }
    if (unlocked) {
        DropSealedSection(dict);
        return true;
    }
    // Locked again, so that nothing of the section can get into a file in the clear.
    while (dict->entries.size() > entriesBefore) {
        DictionaryRemoveEntry(dict, &dict->entries.back());
    }
    while (dict->lines.size() > linesBefore) {
        dict->lines.pop_back();
    }
    dict->seal.reset();
    dict->currentEncrypted = false;
    return false;
}

bool Dictionary_LoadAndUnlock(Dictionary* dict, const char* path, KeyLocatorState* keyLocator,
                              const KeySafeUserRing* ring, MsgList* messages) {
    return Dictionary_LoadMsgs(dict, path, messages) &&
           Dictionary_Unlock(dict, keyLocator, ring, messages);
}

bool Dictionary_LoadFromFileIOAndUnlock(Dictionary* dict, const FileIODescriptor* file,
                                        KeyLocatorState* keyLocator, const KeySafeUserRing* ring,
                                        MsgList* messages) {
    return Dictionary_LoadFromFileIO(dict, file, messages) &&
           Dictionary_Unlock(dict, keyLocator, ring, messages);
}

// Both calls leave the dictionary as it was when they fail: secrets that lost their seal would be
// written in the clear.

bool Dictionary_Rekey(Dictionary* dict, const KeySafeUserRing* ring) {
    std::unique_ptr<DictionarySeal> seal;
    bool sectionEncrypted = false;
    if (ring != nullptr) {
        seal = std::make_unique<DictionarySeal>();
        const KeySafeError error = ring->entries.empty()
                                       ? KeySafeError::NeedKey
                                       : KeySafe_Seal(*ring, &seal->key, &seal->keySafe);
        if (error != KeySafeError::Success) {
            Warning("%s: can't seal a key safe: %s.\n", __func__, KeySafe_Err2String(error));
            return false;
        }
        if (!ReadCurrentSection(dict, &sectionEncrypted)) {
            return false;
        }
    }
    if (!Dictionary_NotSet(dict, kDictionaryKeySafeKey)) {
        Warning("%s: called on a locked, encrypted dictionary.\n", __func__);
    }
    ReplaceSeal(dict, std::move(seal), sectionEncrypted);
    dict->modified = true;
    return true;
}

bool Dictionary_CopyEncryption(Dictionary* dict, const Dictionary* from) {
    bool sectionEncrypted = false;
    if (from->seal != nullptr && !ReadCurrentSection(dict, &sectionEncrypted)) {
        return false;
    }
    ReplaceSeal(dict,
                from->seal == nullptr ? nullptr : std::make_unique<DictionarySeal>(*from->seal),
                sectionEncrypted);
    return true;
}

KeySafe* Dictionary_GetKeySafe(Dictionary* dict) {
    return dict->seal == nullptr ? nullptr : &dict->seal->keySafe;
}

bool Dictionary_CloneKeySafe(Dictionary* dict, KeySafe* keySafe) {
    *keySafe = {};
    if (dict->seal != nullptr) {
        *keySafe = dict->seal->keySafe;
        return true;
    }
    if (!Dictionary_IsEncrypted(dict)) {
        return false;
    }
    const std::optional<std::string> text =
        Dictionary_GetStringPlain(dict, nullptr, "%s", kDictionaryKeySafeKey);
    if (!text) {
        Log("%s: Cannot find KeySafe string.\n", __func__);
        return false;
    }
    const KeySafeError error = KeySafe_Import(*text, keySafe);
    if (error != KeySafeError::Success) {
        Log("%s: Cannot import KeySafe: %s.\n", __func__, KeySafe_Err2String(error));
    }
    return error == KeySafeError::Success;
}
