// The record behind Dictionary, for the sources of this directory.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "lib/dict/dictionary.h"
#include "lib/dict/dictionarySeal.h"
#include "lib/unicode/unicode.h"

// A text that is overwritten when it changes or goes: it may be a key or a password.
class DictionaryText {
  public:
    DictionaryText() = default;
    explicit DictionaryText(std::string_view text) : text_(text) {}
    ~DictionaryText() { Dictionary_Wipe(&text_); }
    DictionaryText(const DictionaryText&) = delete;
    DictionaryText& operator=(const DictionaryText&) = delete;

    void Set(std::string_view text) {
        std::string old(text);
        text_.swap(old);
        Dictionary_Wipe(&old);
    }
    operator const std::string&() const { return text_; }
    const std::string& Get() const { return text_; }

  private:
    std::string text_;
};

struct DictionaryEntry {
    DictionaryEntry(const DictionaryName& entryName) : name(entryName.text), hash(entryName.hash) {}

    const DictionaryText name;  // spelled as first read or set
    const uint32_t hash;
    DictionaryEntry* nextInBucket = nullptr;

    // The value: as DictionaryValue. Of a number that was read from text, that text stays, since it
    // is what the file goes on to say.
    DictionaryValueType type = DictionaryValueType::Text;
    bool hasText = false;
    DictionaryText text;
    int64_t number = 0;
    double real = 0;

    bool changed = false;    // the value isn't that of the line: the line is written anew
    bool isDefault = false;  // recorded by a query; never written
    bool encrypted = false;  // belongs to the encrypted section
    bool hasLine = false;    // some line of the dictionary points here
    // Somebody changed the file while the program held the dictionary. What they added counts from
    // the next load on; what they removed keeps its value until then, and isn't written again.
    bool inFileOnly = false;
    bool inMemoryOnly = false;
};

struct DictionaryLine {
    DictionaryLine(std::string_view lineText, DictionaryEntry* lineEntry)
        : text(lineText), entry(lineEntry) {}

    DictionaryText text;     // without its end
    DictionaryEntry* entry;  // null for comments, blank lines and repeated names
};

struct Dictionary {
    std::list<DictionaryEntry> entries;  // in file order, then in order of creation
    std::list<DictionaryLine> lines;
    std::vector<DictionaryEntry*> buckets;  // a power of two of them, chained by nextInBucket
    UnicodeEncoding encoding = UnicodeEncoding::Unknown;
    bool modified = false;

    std::unique_ptr<DictionarySeal> seal;  // of an unlocked dictionary; null for a plain one
    bool currentEncrypted = false;         // the section of entries that are set without one

    // The file as the dictionary knows it: what it was read from or written to last. Whoever finds
    // another text there merges it (dictionaryMerge.cc).
    std::string seenPath;
    size_t seenHash = 0;
    std::vector<std::string> removed;  // names that the file may still have
    // How a file is read that doesn't declare its encoding.
    UnicodeEncoding defaultEncoding = UnicodeEncoding::Local;

    // While a file is read, for messages.
    std::string path;
    int lineNumber = 0;
};

// Any entry of that name, also one that is in the file only.
DictionaryEntry* DictionaryFindAny(const Dictionary* dict, const DictionaryName& name);
// The entry as queries see it.
DictionaryEntry* DictionaryFind(const Dictionary* dict, const DictionaryName& name);
// A new, untyped, empty entry at the end. The name must be free.
DictionaryEntry* DictionaryAddEntry(Dictionary* dict, const DictionaryName& name);
void DictionaryRemoveEntry(Dictionary* dict, DictionaryEntry* entry);
void DictionaryAddLine(Dictionary* dict, std::string_view text, DictionaryEntry* entry);

// The value as it is in a file, in UTF-8.
std::string DictionaryFileText(const DictionaryEntry& entry);

// --- Files ---

// Chooses the section of entries that are set without one.
inline constexpr const char* kDictionarySectionKey = "encryption.unspecified.default";
inline constexpr const char* kDictionaryKeySafeKey = "encryption.keySafe";
inline constexpr const char* kDictionaryDataKey = "encryption.data";

enum class DictionaryLineResult { Recorded, Duplicate, Error };
// Takes one line of a file into the dictionary. `added` (may be null) gets its new entry.
DictionaryLineResult DictionaryParseReadLine(Dictionary* dict, std::string_view line,
                                             DictionaryEntry** added, MsgList* messages);
// The value isn't text in the encoding.
void DictionaryAppendBadInput(const Dictionary* dict, std::string_view name, std::string_view value,
                              UnicodeEncoding encoding, MsgList* messages);
// The names that declare a file's encoding.
bool DictionaryIsEncodingName(std::string_view name);

enum class DictionaryFileStatus {
    Ok,
    OpenFailed,
    SeekFailed,
    StatFailed,
    IsDirectory,
    ReadFailed,
};
// The whole file, or standard input for a null path. `error` is an errno.
DictionaryFileStatus DictionaryReadFile(const char* path, std::string* text, int* error);

void DictionaryRememberFile(Dictionary* dict, const std::string& path, std::string_view text);
// The file's line of that name, if there is one, goes with the next write.
void DictionaryRememberRemoval(Dictionary* dict, std::string_view name);
// Takes over the lines that somebody has changed in the file, if it isn't the text last seen there.
void DictionaryMergeFile(Dictionary* dict, const std::string& path);
