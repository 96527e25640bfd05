// A dictionary: a configuration file in memory.
//
// A dictionary holds named, typed values together with the lines that they came from. Programs
// read settings with defaults and change some of them; when the file is written back, every line
// that nobody changed is as its author wrote it: spelling, spacing, order and comments.
//
// Names are US-ASCII and compare without regard to case. Values are UTF-8 in memory and in the
// file's declared encoding on disk. A value read from a file is untyped text until the first typed
// query converts it, once; callers use one type for each name.
//
// A dictionary has no lock: its owner serialises every access, queries included (they may convert
// a value or record a default).
//
// Keys, passwords and machine-wide secrets are in these files, so texts are overwritten before
// their memory is freed. Callers that hold such a value wipe their copy (Dictionary_Wipe).
//
// Messages: `messages` takes the user messages of a call; null drops them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "lib/config/cfgSection.h"

struct KeyLocatorState;
struct FileLockToken;
struct KeySafe;
struct KeySafeUserRing;
struct MsgList;
enum class UnicodeEncoding : int32_t;
struct Dictionary;
struct FileIODescriptor;

// A name with its hash, made from any text. Who asks several dictionaries for one name makes it
// once. It borrows the text.
struct DictionaryName {
    DictionaryName(std::string_view name);
    DictionaryName(const std::string& name) : DictionaryName(std::string_view(name)) {}
    DictionaryName(const char* name) : DictionaryName(std::string_view(name)) {}

    std::string_view text;
    uint32_t hash;
};

// --- Life cycle ---

// Null is accepted. Leaves errno alone.
void Dictionary_Free(Dictionary* dict);

struct DictionaryDeleter {
    void operator()(Dictionary* dict) const { Dictionary_Free(dict); }
};
using DictionaryPtr = std::unique_ptr<Dictionary, DictionaryDeleter>;

// An empty dictionary whose encoding is still open.
DictionaryPtr Dictionary_Create();

// Removes every entry and line and opens the encoding again; an encrypted dictionary becomes plain.
void Dictionary_Clear(Dictionary* dict);

// A dictionary with the same encryption, encoding, set entries and lines: written over the same
// file, it leaves there what the file's author wrote. Null when the encryption can't be copied.
DictionaryPtr Dictionary_Clone(Dictionary* dict);

// Overwrites a text that held a secret and empties it. Leaves errno alone.
void Dictionary_Wipe(std::string* text);

// --- Values ---

// The numbers are those of the type words that other records carry.
enum class DictionaryValueType : int {
    Text = 0,  // as a person wrote it, not interpreted yet
    String = 1,
    Bool = 2,
    Int32 = 3,
    Double = 4,
    TriState = 5,  // 1 TRUE, 0 FALSE, -1 DEFAULT
    Int64 = 6,
};

struct DictionaryValue {
    DictionaryValueType type = DictionaryValueType::Text;
    std::optional<std::string> text;  // Text and String; empty for a null string
    int64_t number = 0;               // Bool, Int32, TriState, Int64
    double real = 0;                  // Double

    ~DictionaryValue() {
        if (text) {
            Dictionary_Wipe(&*text);
        }
    }

    static DictionaryValue Text(const char* text) {
        return {DictionaryValueType::Text, Optional(text), 0, 0};
    }
    static DictionaryValue String(const char* text) {
        return {DictionaryValueType::String, Optional(text), 0, 0};
    }
    static DictionaryValue Bool(bool value) { return {DictionaryValueType::Bool, {}, value, 0}; }
    static DictionaryValue Int32(int32_t value) {
        return {DictionaryValueType::Int32, {}, value, 0};
    }
    static DictionaryValue Int64(int64_t value) {
        return {DictionaryValueType::Int64, {}, value, 0};
    }
    static DictionaryValue Double(double value) {
        return {DictionaryValueType::Double, {}, 0, value};
    }
    static DictionaryValue TriState(int32_t value) {
        return {DictionaryValueType::TriState, {}, value, 0};
    }
    static std::optional<std::string> Optional(const char* text) {
        return text == nullptr ? std::nullopt : std::optional<std::string>(text);
    }
};

// "true", "t", "yes", "y", "on", "1" and the empty text are true; "false", "f", "no", "n", "off"
// and "0" are false; anything else is no boolean.
std::optional<bool> Dictionary_StringToBool(std::string_view text);
// The same, and "default", "dontcare" and "auto" for -1.
std::optional<int32_t> Dictionary_StringToTriState(std::string_view text);

// --- Queries ---

// The value in the default's type. An absent name gives the default; a default other than a
// boolean, a null string, 0 or -1 (32-bit types) is also recorded as a default entry, which
// answers later queries of the name but is never written. A text that isn't of the type gives the
// default, with a message.
DictionaryValue DictionaryGetEx(Dictionary* dict, const DictionaryValue& defaultValue, CfgSection,
                                const DictionaryName& name, MsgList* messages);
DictionaryValue Dictionary_Get(Dictionary* dict, const DictionaryValue& defaultValue,
                               const DictionaryName& name);

// The typed queries. Names are printf formats with their arguments, cut at 1,023 bytes; messages
// are dropped. A null string default gives an empty optional when the name is absent. The Plain
// and Encrypted forms see only that section of an encrypted dictionary.
#define DICTIONARY_FORMAT __attribute__((format(printf, 3, 4)))
bool Dictionary_GetBool(Dictionary*, bool defaultValue, const char* nameFormat,
                        ...) DICTIONARY_FORMAT;
bool Dictionary_GetBoolPlain(Dictionary*, bool, const char* nameFormat, ...) DICTIONARY_FORMAT;
bool Dictionary_GetBoolEncrypted(Dictionary*, bool, const char* nameFormat, ...) DICTIONARY_FORMAT;
int32_t Dictionary_GetInt32(Dictionary*, int32_t defaultValue, const char* nameFormat,
                            ...) DICTIONARY_FORMAT;
int32_t Dictionary_GetInt32Plain(Dictionary*, int32_t, const char* nameFormat,
                                 ...) DICTIONARY_FORMAT;
int32_t Dictionary_GetInt32Encrypted(Dictionary*, int32_t, const char* nameFormat,
                                     ...) DICTIONARY_FORMAT;
int64_t Dictionary_GetInt64(Dictionary*, int64_t defaultValue, const char* nameFormat,
                            ...) DICTIONARY_FORMAT;
int64_t Dictionary_GetInt64Plain(Dictionary*, int64_t, const char* nameFormat,
                                 ...) DICTIONARY_FORMAT;
int64_t Dictionary_GetInt64Encrypted(Dictionary*, int64_t, const char* nameFormat,
                                     ...) DICTIONARY_FORMAT;
double Dictionary_GetDouble(Dictionary*, double defaultValue, const char* nameFormat,
                            ...) DICTIONARY_FORMAT;
double Dictionary_GetDoublePlain(Dictionary*, double, const char* nameFormat,
                                 ...) DICTIONARY_FORMAT;
double Dictionary_GetDoubleEncrypted(Dictionary*, double, const char* nameFormat,
                                     ...) DICTIONARY_FORMAT;
std::optional<std::string> Dictionary_GetString(Dictionary*, const char* defaultValue,
                                                const char* nameFormat, ...) DICTIONARY_FORMAT;
std::optional<std::string> Dictionary_GetStringPlain(Dictionary*, const char*,
                                                     const char* nameFormat, ...) DICTIONARY_FORMAT;
std::optional<std::string> Dictionary_GetStringEncrypted(Dictionary*, const char*,
                                                         const char* nameFormat,
                                                         ...) DICTIONARY_FORMAT;

// The word of `words` (ended by a null) that the name holds, in the list's spelling, else the
// default, with a message when the name holds another word. A null default gives an empty optional.
std::optional<std::string> DictionaryGetEnum(Dictionary* dict, const char* defaultValue,
                                             const char* const* words, const DictionaryName& name,
                                             MsgList* messages);
std::optional<std::string> Dictionary_GetEnum(Dictionary*, const char* defaultValue,
                                              const char* const* words, const char* nameFormat, ...)
    __attribute__((format(printf, 4, 5)));

// The value as text, whatever its type ("TRUE", "%d", "%g"); empty when the name is absent.
std::optional<std::string> Dictionary_GetAsString(Dictionary* dict, const DictionaryName& name);
std::optional<std::string> Dictionary_GetAsStringEncrypted(Dictionary* dict,
                                                           const DictionaryName& name);
std::optional<std::string> Dictionary_GetAsStringEx(Dictionary* dict, CfgSection,
                                                    const DictionaryName& name);

bool Dictionary_IsDefined(const Dictionary* dict, const DictionaryName& name);  // defaults count
bool Dictionary_NotSet(const Dictionary* dict, const DictionaryName& name);     // defaults don't
bool Dictionary_HasPrefix(const Dictionary* dict, std::string_view prefix);
int Dictionary_CountSet(const Dictionary* dict);

// Entry by entry in file order: name, text form of the value, running index from 0. False ends the
// iteration. The visitor must not change the dictionary.
using DictionaryVisitor =
    std::function<bool(const std::string& name, const std::string& text, int index)>;
// Returns the number of entries visited.
int Dictionary_Iterate(const Dictionary* dict, const DictionaryVisitor& visitor,
                       bool includeDefaults);

// Writes the set entries to the log, without the values that are secret.
void Dictionary_Log(const Dictionary* dict);
// True for passwords and keys, whose values nobody is shown: neither logs nor management clients.
bool Dictionary_IsHiddenName(std::string_view name);
// True for these and the further names whose values never appear in a log.
bool Dictionary_IsSecretName(std::string_view name);

// --- Changes ---

// Sets a value, which creates the entry when it is absent (the result is then true). Over a typed
// entry, untyped text is read as that type; text that doesn't parse changes nothing, with a
// message. A value equal to the stored one changes nothing. Naming the other section moves it.
//
// What no file could hold changes nothing, with a message: a text that isn't UTF-8, and a name that
// is empty, begins with a full stop, or has white space, line ends, "#", "=" or other than
// US-ASCII.
bool DictionarySetEx(Dictionary* dict, const DictionaryValue& value, CfgSection,
                     const DictionaryName& name, MsgList* messages);
bool Dictionary_Set(Dictionary* dict, const DictionaryValue& value, CfgSection,
                    const DictionaryName& name);

void Dictionary_SetText(Dictionary*, const char* value, const char* nameFormat,
                        ...) DICTIONARY_FORMAT;
void Dictionary_SetTextPlain(Dictionary*, const char*, const char* nameFormat,
                             ...) DICTIONARY_FORMAT;
void Dictionary_SetTextEncrypted(Dictionary*, const char*, const char* nameFormat,
                                 ...) DICTIONARY_FORMAT;
void Dictionary_SetString(Dictionary*, const char* value, const char* nameFormat,
                          ...) DICTIONARY_FORMAT;
void Dictionary_SetStringPlain(Dictionary*, const char*, const char* nameFormat,
                               ...) DICTIONARY_FORMAT;
void Dictionary_SetStringEncrypted(Dictionary*, const char*, const char* nameFormat,
                                   ...) DICTIONARY_FORMAT;
void Dictionary_SetBool(Dictionary*, bool value, const char* nameFormat, ...) DICTIONARY_FORMAT;
void Dictionary_SetBoolPlain(Dictionary*, bool, const char* nameFormat, ...) DICTIONARY_FORMAT;
void Dictionary_SetBoolEncrypted(Dictionary*, bool, const char* nameFormat, ...) DICTIONARY_FORMAT;
void Dictionary_SetInt32(Dictionary*, int32_t value, const char* nameFormat, ...) DICTIONARY_FORMAT;
void Dictionary_SetInt32Plain(Dictionary*, int32_t, const char* nameFormat, ...) DICTIONARY_FORMAT;
void Dictionary_SetInt32Encrypted(Dictionary*, int32_t, const char* nameFormat,
                                  ...) DICTIONARY_FORMAT;
void Dictionary_SetInt64(Dictionary*, int64_t value, const char* nameFormat, ...) DICTIONARY_FORMAT;
void Dictionary_SetInt64Plain(Dictionary*, int64_t, const char* nameFormat, ...) DICTIONARY_FORMAT;
void Dictionary_SetInt64Encrypted(Dictionary*, int64_t, const char* nameFormat,
                                  ...) DICTIONARY_FORMAT;
void Dictionary_SetDouble(Dictionary*, double value, const char* nameFormat, ...) DICTIONARY_FORMAT;
void Dictionary_SetDoublePlain(Dictionary*, double, const char* nameFormat, ...) DICTIONARY_FORMAT;
void Dictionary_SetDoubleEncrypted(Dictionary*, double, const char* nameFormat,
                                   ...) DICTIONARY_FORMAT;
#undef DICTIONARY_FORMAT

// Sets every set entry of `from` in `to`, as untyped text.
void Dictionary_CopySet(const Dictionary* from, Dictionary* to);

// "name=value", untyped. The Add form refuses a name that the dictionary holds, with a message.
// False when a message was due.
bool Dictionary_SetFromString(Dictionary* dict, std::string_view assignment, MsgList* messages);
bool Dictionary_AddFromString(Dictionary* dict, std::string_view assignment, MsgList* messages);

// Remove entries with their lines. True when there was one.
bool Dictionary_Unset(Dictionary* dict, const DictionaryName& name);
bool Dictionary_UnsetF(Dictionary* dict, const char* nameFormat, ...)
    __attribute__((format(printf, 2, 3)));
bool Dictionary_UnsetByPrefix(Dictionary* dict, std::string_view prefix);

// True when there are changes that the file doesn't have yet.
bool Dictionary_IsModified(const Dictionary* dict);
void Dictionary_MarkModified(Dictionary* dict);
// Marks an existing entry as set and changed, so that it is written even when it equals a default.
void Dictionary_Touch(Dictionary* dict, const DictionaryName& name);

// --- Loading ---
//
// All of them return false on failure, with messages that say why; what was read up to then stays
// in the dictionary. A name that is twice keeps its first value, and the load returns false
// with a message for each, after reading the rest; the 101st such name ends it.
//
// A file that declares no encoding is read in the host's; the UTF8 form expects UTF-8. The path
// "-" is standard input; a null path only clears.

// Messages go to the thread's pending ones.
[[nodiscard]] bool Dictionary_Load(Dictionary* dict, const char* path);
[[nodiscard]] bool Dictionary_LoadMsgs(Dictionary* dict, const char* path, MsgList* messages);
[[nodiscard]] bool Dictionary_LoadUTF8(Dictionary* dict, const char* path, MsgList* messages);
// Keeps what the dictionary holds.
[[nodiscard]] bool Dictionary_Append(Dictionary* dict, const char* path, MsgList* messages);

// The whole of an open file, whose position is at its start then. A null file only clears.
[[nodiscard]] bool Dictionary_LoadFromFileIO(Dictionary* dict, const FileIODescriptor* file,
                                             MsgList* messages);

enum class DictionaryKeep { Nothing, Entries };
[[nodiscard]] bool Dictionary_LoadFromBuffer(Dictionary* dict, std::string_view text,
                                             DictionaryKeep);
[[nodiscard]] bool Dictionary_LoadFromBufferMsgs(Dictionary* dict, std::string_view text,
                                                 DictionaryKeep, MsgList* messages);
[[nodiscard]] bool Dictionary_LoadFromBufferEnc(Dictionary* dict, std::string_view text,
                                                DictionaryKeep, UnicodeEncoding encoding);

// --- Writing ---

// Replaces the file, whole: after a crash or a failure at any moment it holds either the old text
// or the new one. Keeps the file's owner and mode; a new file gets mode 0754. Clears the marks of
// change. False on failure, with a message among the thread's pending ones. Blocks until the disk
// has the text.
//
// Whoever saves reads what others have put into the file and replaces it, so processes that may
// save the same file take turns: they hold this lock meanwhile. Null when it can't be had within a
// second. Dictionary_WriteLocked takes it around one write.
[[nodiscard]] std::unique_ptr<FileLockToken> Dictionary_LockFile(const std::string& path,
                                                                 MsgList* messages);
[[nodiscard]] bool Dictionary_WriteLocked(Dictionary* dict, const std::string& path);
//
// Somebody may have edited the file since the dictionary read or wrote it. Their lines stay then,
// but for the names that the program has changed itself; what they say counts from the next load
// on.
[[nodiscard]] bool Dictionary_Write(Dictionary* dict, const std::string& path);
[[nodiscard]] bool Dictionary_WriteMsgs(Dictionary* dict, const std::string& path,
                                        MsgList* messages);

// The same for a file that the caller has open for writing, and keeps open: the descriptor and its
// lock stand for the new contents then.
[[nodiscard]] bool Dictionary_WriteFile(Dictionary* dict, FileIODescriptor* file,
                                        MsgList* messages);

enum class DictionaryEncrypt { No, Yes };
// The text of the file. Without encryption the entries of the encrypted section are in the text
// in the clear.
[[nodiscard]] bool Dictionary_WriteToBuffer(Dictionary* dict, DictionaryEncrypt, std::string* text);

// Puts the line "#!" + `interpreter` first unless the first line begins with "#!" already. True
// when it did.
bool Dictionary_AddInterpreterLine(Dictionary* dict, const std::string& interpreter);
// Lets everybody who may read the file execute it.
bool Dictionary_MakeExecutable(const std::string& path);

// --- Encoding ---

// Unknown while it is open.
UnicodeEncoding Dictionary_GetEncoding(const Dictionary* dict);
// False, with nothing changed, when a value can't be written in the encoding.
bool Dictionary_ChangeEncoding(Dictionary* dict, UnicodeEncoding encoding);

// --- Encryption ---
//
// An encrypted dictionary keeps some of its entries in a sealed section
// (lib/dict/dictionarySeal.h). Once loaded it is locked: it shows only its plain entries. Unlocked,
// it shows both sections, and writes the sealed one sealed.
//
// Entries that are set without naming a section join the current one: the sealed section, unless
// "encryption.unspecified.default" says "plain".

bool Dictionary_IsEncrypted(const Dictionary* dict);  // locked or unlocked

// True also when there is nothing to unlock. The locator state and the ring may be null. On failure
// the dictionary stays locked.
[[nodiscard]] bool Dictionary_Unlock(Dictionary* dict, KeyLocatorState* keyLocator,
                                     const KeySafeUserRing* ring, MsgList* messages);
[[nodiscard]] bool Dictionary_LoadAndUnlock(Dictionary* dict, const char* path,
                                            KeyLocatorState* keyLocator,
                                            const KeySafeUserRing* ring, MsgList* messages);
[[nodiscard]] bool Dictionary_LoadFromFileIOAndUnlock(Dictionary* dict,
                                                      const FileIODescriptor* file,
                                                      KeyLocatorState* keyLocator,
                                                      const KeySafeUserRing* ring,
                                                      MsgList* messages);

// Seals the dictionary under a new key for the users of the ring, or makes it plain when the ring
// is null. What is sealed in a locked dictionary is lost. On failure, and for a ring without users,
// nothing changes.
[[nodiscard]] bool Dictionary_Rekey(Dictionary* dict, const KeySafeUserRing* ring);
// Gives `dict` the key safe and the key of `from`. On failure nothing changes.
[[nodiscard]] bool Dictionary_CopyEncryption(Dictionary* dict, const Dictionary* from);

// The unlocked dictionary's own; null for any other. Who changes it marks the dictionary modified.
KeySafe* Dictionary_GetKeySafe(Dictionary* dict);
// Also that of a locked dictionary, which is locked then. False, and logged, when there is none.
[[nodiscard]] bool Dictionary_CloneKeySafe(Dictionary* dict, KeySafe* keySafe);
