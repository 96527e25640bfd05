// Files that a person edits while the program holds their dictionary.
//
// Before the program writes, it reads the file again. If the text isn't the one it knows, the new
// text's lines replace those in memory, and only what the program itself has changed since goes
// over them. Until the next load the program goes on with the values it had: a running machine
// doesn't change under its feet.
#include <algorithm>
#include <chrono>
#include <functional>
#include <thread>

#include "lib/dict/dictionary.h"
#include "lib/dict/dictionaryEdits.h"
#include "lib/dict/dictionaryInt.h"
#include "lib/dict/dictll.h"
#include "lib/log/log.h"
#include "lib/misc/posix.h"
#include "lib/string/strUtil.h"

namespace {

size_t HashOf(std::string_view text) { return std::hash<std::string_view>()(text); }

bool WasRemoved(const Dictionary* dict, std::string_view name) {
    return std::any_of(dict->removed.begin(), dict->removed.end(), [name](const auto& removed) {
        return removed.size() == name.size() && StrUtil_StartsWithNoCase(name, removed);
    });
}

constexpr int kReads = 20;
constexpr auto kBetweenReads = std::chrono::milliseconds(20);

// The text that others have put into the file; false when it is the one that the dictionary knows,
// or none. Many editors empty a file before they fill it: the text counts once it no longer
// changes, and a file without a setting is one that has lost them.
bool ReadEditedText(const Dictionary* dict, const std::string& path, std::string* text) {
    std::string last;
    int error;
    for (int i = 0; i < kReads; i++) {
        text->clear();
        if (DictionaryReadFile(path.c_str(), text, &error) != DictionaryFileStatus::Ok ||
            HashOf(*text) == dict->seenHash) {
            return false;
        }
        if (i > 0 && *text == last) {
            break;
        }
        last = *text;
        std::this_thread::sleep_for(kBetweenReads);
    }
    Dictionary_Wipe(&last);
    return text->find('=') != std::string::npos;
}

void TakeLine(Dictionary* dict, std::string_view line) {
    std::string name;
    std::string value;
    if (!DictLL_UnmarshalLine(line, &name, &value)) {
        // Also a line that somebody is still writing: the next load tells them.
        DictionaryAddLine(dict, line, nullptr);
        return;
    }
    if (DictionaryIsEncodingName(name)) {
        const UnicodeEncoding encoding = UnicodeIANALookup(value);
        dict->encoding = encoding == UnicodeEncoding::Unknown ? dict->encoding : encoding;
        return;
    }
    Dictionary_Wipe(&value);
    if (name[0] == '.') {
        return;
    }
    DictionaryEntry* entry = DictionaryFindAny(dict, name);
    if (entry == nullptr) {
        const bool sealed = name == kDictionaryKeySafeKey || name == kDictionaryDataKey;
        if (WasRemoved(dict, name) || (dict->seal != nullptr && sealed)) {
            return;
        }
        entry = DictionaryAddEntry(dict, name);
        entry->inFileOnly = true;
    }
    DictionaryAddLine(dict, line, entry->hasLine ? nullptr : entry);
}

}  // namespace

void DictionaryRememberFile(Dictionary* dict, const std::string& path, std::string_view text) {
    dict->seenPath = path;
    dict->seenHash = HashOf(text);
    dict->removed.clear();
}

void DictionaryRememberRemoval(Dictionary* dict, std::string_view name) {
    if (!dict->seenPath.empty() && !WasRemoved(dict, name)) {
        dict->removed.emplace_back(name);
    }
}

void DictionaryMergeFile(Dictionary* dict, const std::string& path) {
    std::string text;
    if (dict->seenPath != path || !ReadEditedText(dict, path, &text)) {
        Dictionary_Wipe(&text);
        return;
    }
    Log("%s: \"%s\" was edited meanwhile; keeping the edits.\n", __func__, path.c_str());

    dict->lines.clear();
    for (DictionaryEntry& entry : dict->entries) {
        entry.hasLine = false;
    }
    std::string_view rest = text;
    dict->encoding = DictLL_ReadUTF8BOM(&rest) ? UnicodeEncoding::Utf8
                                               : Unicode_ResolveEncoding(dict->defaultEncoding);
    std::string_view line;
    while (DictLL_ReadLine(&rest, DictLineEnds::File, &line)) {
        TakeLine(dict, line);
    }
    for (auto next = dict->entries.begin(); next != dict->entries.end();) {
        DictionaryEntry* entry = &*next++;
        if (entry->hasLine) {
            entry->inMemoryOnly = false;
        } else if (entry->inFileOnly) {
            DictionaryRemoveEntry(dict, entry);
        } else if (!entry->changed && !entry->isDefault && !entry->encrypted) {
            entry->inMemoryOnly = true;
        }
    }
    dict->seenHash = HashOf(text);
    Dictionary_Wipe(&text);
}

void Dictionary_TakeEdits(Dictionary* dict, const std::string& path) {
    DictionaryMergeFile(dict, Posix_RealPath(path).value_or(path));
}

std::optional<std::string> Dictionary_GetFileText(const Dictionary* dict,
                                                  const DictionaryName& name) {
    const DictionaryEntry* const entry = DictionaryFindAny(dict, name);
    if (entry == nullptr || entry->encrypted) {
        return std::nullopt;
    }
    const auto line = std::ranges::find(dict->lines, entry, &DictionaryLine::entry);
    if (entry->changed || line == dict->lines.end()) {
        const bool isWritten = entry->changed || (!entry->isDefault && !entry->inMemoryOnly);
        return isWritten ? std::optional(DictionaryFileText(*entry)) : std::nullopt;
    }
    std::string lineName;
    std::string bytes;
    if (!DictLL_UnmarshalLine(line->text.Get(), &lineName, &bytes)) {
        return std::nullopt;
    }
    std::string value =
        Unicode_AllocWithLength(bytes.data(), static_cast<ptrdiff_t>(bytes.size()), dict->encoding);
    Dictionary_Wipe(&bytes);
    return value;
}

bool Dictionary_IsChanged(const Dictionary* dict, const DictionaryName& name) {
    const DictionaryEntry* const entry = DictionaryFindAny(dict, name);
    return entry == nullptr ? WasRemoved(dict, name.text) : entry->changed;
}

void Dictionary_OverruleEdit(Dictionary* dict, const std::string& path,
                             const DictionaryName& name) {
    Dictionary_TakeEdits(dict, path);
    DictionaryEntry* const entry = DictionaryFindAny(dict, name);
    if (entry == nullptr || (entry->isDefault && !entry->hasLine)) {
        return;
    }
    if (entry->inFileOnly) {
        DictionaryRemoveEntry(dict, entry);
        DictionaryRememberRemoval(dict, name.text);
        Dictionary_MarkModified(dict);
    } else if (Dictionary_GetFileText(dict, name) != DictionaryFileText(*entry)) {
        Dictionary_Touch(dict, name);
    }
}
