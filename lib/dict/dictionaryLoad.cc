// Reading dictionaries from files and texts.
//
// Values are bytes in the file's encoding until that is known: by the file's own declaration, which
// may follow the first values, or by the caller's default at the end.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>

#include "lib/dict/dictionary.h"
#include "lib/dict/dictionaryInt.h"
#include "lib/dict/dictll.h"
#include "lib/file/fileIO.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"

namespace {

// Somebody has named a disk or a device instead of a file of settings.
constexpr off_t kMaxFileSize = off_t{64} << 20;

// More repeated names than this mean that the file isn't what it should be.
constexpr int kMaxDuplicates = 100;

constexpr const char* kStdinName = "<stdin>";

constexpr const char* kEncodingNames[] = {".encoding", "config.encoding", "preferences.encoding",
                                          "vmlist.encoding", "snapshot.encoding"};

std::string Printable(std::string_view bytes) {
    return Unicode_EscapeBuffer(bytes.data(), static_cast<ptrdiff_t>(bytes.size()),
                                UnicodeEncoding::Ascii);
}

// --- Messages: with file and line, with the file only, or for text without a file ---

void AppendSyntaxError(const Dictionary* dict, MsgList* messages) {
    if (dict->path.empty()) {
        MsgList_Append(messages, "@&!*@*@(msg.dictionary.read.syntaxErrorNoFile)Syntax error.\n");
    } else if (dict->lineNumber < 1) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.read.syntaxErrorNoLine)File \"%s\": Syntax error.\n",
                       dict->path.c_str());
    } else {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.dictionary.read.syntaxError)File \"%s\" line %d: Syntax error.\n"
            "A line has the form NAME = \"VALUE\".\n",
            dict->path.c_str(), dict->lineNumber);
    }
}

void AppendAlreadyDefined(const Dictionary* dict, const std::string& name, MsgList* messages) {
    if (dict->path.empty()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.alreadyDefinedNoFile)Variable \"%s\" is already "
                       "defined.\n",
                       name.c_str());
    } else if (dict->lineNumber < 1) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.dictionary.alreadyDefinedNoLine)File \"%s\": Variable \"%s\" is "
            "already defined.\n",
            dict->path.c_str(), name.c_str());
    } else {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.alreadyDefined)File \"%s\" line %d: Variable \"%s\" "
                       "is already defined.\n",
                       dict->path.c_str(), dict->lineNumber, name.c_str());
    }
}

void AppendUnknownEncoding(const Dictionary* dict, const std::string& encoding, MsgList* messages) {
    if (dict->path.empty()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.unknownEncodingNoFile)Character encoding \"%s\" is "
                       "not supported.\n",
                       encoding.c_str());
    } else if (dict->lineNumber < 1) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.unknownEncodingNoLine)File \"%s\": Character "
                       "encoding \"%s\" is not supported.\n",
                       dict->path.c_str(), encoding.c_str());
    } else {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.unknownEncoding)File \"%s\" (line %d) specifies a "
                       "character encoding (%s) that is not supported.\n",
                       dict->path.c_str(), dict->lineNumber, encoding.c_str());
    }
}

void AppendHasEncoding(const Dictionary* dict, MsgList* messages) {
    const char* encoding = Unicode_EncodingEnumToName(dict->encoding);
    if (dict->path.empty()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.hasEncodingNoFile)The dictionary already has "
                       "encoding \"%s\".\n",
                       encoding);
    } else if (dict->lineNumber < 1) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.hasEncodingNoLine)File \"%s\" already has encoding "
                       "\"%s\".\n",
                       dict->path.c_str(), encoding);
    } else {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.hasEncoding)File \"%s\" (line %d) already has "
                       "encoding \"%s\".\n",
                       dict->path.c_str(), dict->lineNumber, encoding);
    }
}

void AppendBadDefaultEncoding(const Dictionary* dict, MsgList* messages) {
    if (dict->path.empty()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.badDefaultEncodingNoFile)Failed to decode the "
                       "dictionary in the default character encoding.\n");
    } else {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.badDefaultEncoding)An error occurred while decoding "
                       "file \"%s\" using the default character encoding.\n",
                       dict->path.c_str());
    }
}

// --- Encodings ---

bool IsValidIn(std::string_view bytes, UnicodeEncoding encoding) {
    return Unicode_IsBufferValid(bytes.data(), static_cast<ptrdiff_t>(bytes.size()), encoding);
}

void StoreDecoded(DictionaryEntry* entry, std::string_view bytes, UnicodeEncoding encoding) {
    if (encoding == UnicodeEncoding::Utf8) {
        entry->text.Set(bytes);
        return;
    }
    std::string text =
        Unicode_AllocWithLength(bytes.data(), static_cast<ptrdiff_t>(bytes.size()), encoding);
    entry->text.Set(text);
    Dictionary_Wipe(&text);
}

// Fixes the encoding of a dictionary whose values are still bytes. All of them or none convert.
bool SetEncoding(Dictionary* dict, UnicodeEncoding encoding, MsgList* messages) {
    encoding = Unicode_ResolveEncoding(encoding);
    if (dict->encoding == encoding) {
        return true;
    }
    if (dict->encoding != UnicodeEncoding::Unknown) {
        AppendHasEncoding(dict, messages);
        return false;
    }
    for (const DictionaryEntry& entry : dict->entries) {
        if (entry.hasText && !IsValidIn(entry.text.Get(), encoding)) {
            DictionaryAppendBadInput(dict, entry.name.Get(), entry.text.Get(), encoding, messages);
            return false;
        }
    }
    if (encoding != UnicodeEncoding::Utf8) {
        for (DictionaryEntry& entry : dict->entries) {
            if (entry.hasText) {
                StoreDecoded(&entry, std::string(entry.text.Get()), encoding);
            }
        }
    }
    dict->encoding = encoding;
    return true;
}

// The file said nothing about its encoding.
bool SetDefaultEncoding(Dictionary* dict, UnicodeEncoding encoding, bool hadByteOrderMark,
                        MsgList* messages) {
    if (dict->encoding != UnicodeEncoding::Unknown ||
        (hadByteOrderMark && SetEncoding(dict, UnicodeEncoding::Utf8, nullptr)) ||
        SetEncoding(dict, encoding, messages)) {
        return true;
    }
    AppendBadDefaultEncoding(dict, messages);
    return false;
}

// --- Lines ---

// A broken line as the log may show it: without the value of a secret.
std::string LoggableLine(std::string_view line) {
    const size_t start = std::min(line.find_first_not_of(" \t"), line.size());
    const std::string_view name = line.substr(start, line.find_first_of(" \t=", start) - start);
    return Dictionary_IsSecretName(name) ? std::string(name) + " <not printed>" : Printable(line);
}

DictionaryLineResult TakePair(Dictionary* dict, std::string_view line, const std::string& name,
                              const std::string& value, DictionaryEntry** added,
                              MsgList* messages) {
    if (DictionaryIsEncodingName(name)) {
        const UnicodeEncoding encoding = UnicodeIANALookup(value);
        if (encoding == UnicodeEncoding::Unknown) {
            AppendUnknownEncoding(dict, Printable(value), messages);
            return DictionaryLineResult::Error;
        }
        return SetEncoding(dict, encoding, messages) ? DictionaryLineResult::Recorded
                                                     : DictionaryLineResult::Error;
    }
    if (name[0] == '.') {
        Log("%s: \"%s\" line %d: unrecognized metavariable \"%s\"\n", "DictionaryParseReadLine",
            dict->path.c_str(), dict->lineNumber, Printable(name).c_str());
        return DictionaryLineResult::Recorded;
    }
    // In a file, a carriage return would end the line.
    if (std::ranges::any_of(name, [](char c) { return (c & 0x80) != 0 || c == '\r'; })) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.dictionary.nameNotASCII)File \"%s\" line %d: Variable \"%s\" is "
            "not valid ASCII.\n",
            dict->path.c_str(), dict->lineNumber, Printable(name).c_str());
        return DictionaryLineResult::Error;
    }
    if (DictionaryFindAny(dict, name) != nullptr) {
        AppendAlreadyDefined(dict, name, messages);
        DictionaryAddLine(dict, line, nullptr);
        return DictionaryLineResult::Duplicate;
    }
    const bool decode = dict->encoding != UnicodeEncoding::Unknown;
    if (decode && !IsValidIn(value, dict->encoding)) {
        DictionaryAppendBadInput(dict, name, value, dict->encoding, messages);
        return DictionaryLineResult::Error;
    }
    DictionaryEntry* entry = DictionaryAddEntry(dict, name);
    entry->hasText = true;
    StoreDecoded(entry, value, decode ? dict->encoding : UnicodeEncoding::Utf8);
    DictionaryAddLine(dict, line, entry);
    if (added != nullptr) {
        *added = entry;
    }
    return DictionaryLineResult::Recorded;
}

}  // namespace

void DictionaryAppendBadInput(const Dictionary* dict, std::string_view name, std::string_view value,
                              UnicodeEncoding encoding, MsgList* messages) {
    const std::string shownName = Printable(name);
    const std::string shownValue =
        Dictionary_IsSecretName(name) ? "<not printed>" : Printable(value);
    const char* encodingName = Unicode_EncodingEnumToName(encoding);
    if (dict->path.empty()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.badEncodedInputNoFile)Value \"%s\" for variable "
                       "\"%s\" is not valid in encoding \"%s\".\n",
                       shownValue.c_str(), shownName.c_str(), encodingName);
    } else if (dict->lineNumber < 1) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.badEncodedInputNoLine)File \"%s\": Value \"%s\" for "
                       "variable \"%s\" is not valid in encoding \"%s\".\n",
                       dict->path.c_str(), shownValue.c_str(), shownName.c_str(), encodingName);
    } else {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.dictionary.badEncodedInput)File \"%s\" line %d: Value \"%s\" for "
            "variable \"%s\" is not valid in encoding \"%s\".\n",
            dict->path.c_str(), dict->lineNumber, shownValue.c_str(), shownName.c_str(),
            encodingName);
    }
}

bool DictionaryIsEncodingName(std::string_view name) {
    return std::any_of(std::begin(kEncodingNames), std::end(kEncodingNames),
                       [name](auto known) { return StrUtil_EqualsNoCase(name, known); });
}

DictionaryLineResult DictionaryParseReadLine(Dictionary* dict, std::string_view line,
                                             DictionaryEntry** added, MsgList* messages) {
    if (added != nullptr) {
        *added = nullptr;
    }
    dict->lineNumber++;
    std::string name;
    std::string value;
    if (!DictLL_UnmarshalLine(line, &name, &value)) {
        if (DictLL_IsBlankOrComment(line)) {
            DictionaryAddLine(dict, line, nullptr);
            return DictionaryLineResult::Recorded;
        }
        Log("%s: syntax error with line, \"%s\".\n", "DictionaryParseReadLine",
            LoggableLine(line).c_str());
        AppendSyntaxError(dict, messages);
        return DictionaryLineResult::Error;
    }

    const DictionaryLineResult result = TakePair(dict, line, name, value, added, messages);
    Dictionary_Wipe(&value);
    return result;
}

namespace {

bool ReadLines(Dictionary* dict, std::string_view text, DictLineEnds ends,
               UnicodeEncoding defaultEncoding, MsgList* messages) {
    dict->lineNumber = 0;
    const bool hadByteOrderMark =
        ends == DictLineEnds::File && dict->path != kStdinName && DictLL_ReadUTF8BOM(&text);
    int duplicates = 0;
    std::string_view line;
    while (DictLL_ReadLine(&text, ends, &line)) {
        switch (DictionaryParseReadLine(dict, line, nullptr, messages)) {
            case DictionaryLineResult::Recorded:
                break;
            case DictionaryLineResult::Duplicate:
                if (++duplicates > kMaxDuplicates) {
                    Log("%s: \"%s\" line %d: too many duplicate entries in dictionary, "
                        "quitting.\n",
                        "DictionaryReadLines", dict->path.c_str(), dict->lineNumber);
                    return false;
                }
                break;
            case DictionaryLineResult::Error:
                return false;
        }
    }
    dict->lineNumber = 0;
    return SetDefaultEncoding(dict, defaultEncoding, hadByteOrderMark, messages) && duplicates == 0;
}

// Appends everything from the descriptor's position on.
DictionaryFileStatus ReadRest(int fd, std::string* text, int* error) {
    struct stat info;
    if (fstat(fd, &info) != 0) {
        *error = errno;
        return DictionaryFileStatus::StatFailed;
    }
    if (S_ISDIR(info.st_mode)) {
        return DictionaryFileStatus::IsDirectory;
    }
    if (info.st_size > kMaxFileSize) {
        *error = EFBIG;
        return DictionaryFileStatus::ReadFailed;
    }
    // One buffer of the file's size, so that no copy of a secret is left where it grew.
    text->reserve(static_cast<size_t>(std::max<off_t>(info.st_size, 0)) + 1);
    DictionaryFileStatus status = DictionaryFileStatus::Ok;
    char block[16384];
    ssize_t length;
    while ((length = read(fd, block, sizeof block)) != 0) {
        if (length > 0) {
            text->append(block, static_cast<size_t>(length));
        }
        const bool isTooLarge = text->size() > kMaxFileSize;  // a device tells no size
        if (isTooLarge || (length < 0 && errno != EINTR)) {
            *error = isTooLarge ? EFBIG : errno;
            status = DictionaryFileStatus::ReadFailed;
            break;
        }
    }
    explicit_bzero(block, sizeof block);
    return status;
}

enum class Clear { No, Yes };

// What reading a file gave.
struct FileText {
    ~FileText() { Dictionary_Wipe(&text); }

    DictionaryFileStatus status = DictionaryFileStatus::Ok;
    int error = 0;  // an errno
    std::string text;
};

// Takes the text of the file into the dictionary, or tells why there is none.
bool LoadText(Dictionary* dict, const FileText& file, const std::string& shownPath, Clear clear,
              UnicodeEncoding defaultEncoding, MsgList* messages) {
    const int error = file.error;
    const std::string& text = file.text;
    switch (file.status) {
        case DictionaryFileStatus::Ok:
            break;
        case DictionaryFileStatus::OpenFailed:
            // Many files may be missing: then it is for the caller to tell.
            if (error != ENOENT || messages == nullptr) {
                Log("%s: Cannot open file \"%s\": %s.\n", "DictionaryLoad", shownPath.c_str(),
                    Err_ErrnoToString(error));
            }
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.load.openFailed)Cannot open file \"%s\": %s.\n",
                           shownPath.c_str(), Err_ErrnoToString(error));
            return false;
        case DictionaryFileStatus::SeekFailed:
            MsgList_Append(
                messages,
                "@&!*@*@(msg.dictionary.loadFile.seekFailed)Cannot seek file \"%s\": %s.\n",
                shownPath.c_str(), Err_ErrnoToString(error));
            return false;
        case DictionaryFileStatus::StatFailed:
            Log("%s: Unable to get information about file \"%s\": %s.\n", "DictionaryLoad",
                shownPath.c_str(), Err_ErrnoToString(error));
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.load.statFailed)Unable to get information about "
                           "file \"%s\": %s.\n",
                           shownPath.c_str(), Err_ErrnoToString(error));
            return false;
        case DictionaryFileStatus::IsDirectory:
            Log("%s: \"%s\" is a directory.\n", "DictionaryLoad", shownPath.c_str());
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.load.isDirectory)\"%s\" is a directory.\n",
                           shownPath.c_str());
            return false;
        case DictionaryFileStatus::ReadFailed:
            MsgList_Append(
                messages, "@&!*@*@(msg.dictionary.read.readError)File \"%s\" line %d: %s.\n",
                shownPath.c_str(), static_cast<int>(std::count(text.begin(), text.end(), '\n')) + 1,
                Err_ErrnoToString(error));
            return false;
    }
    if (clear == Clear::Yes) {
        Dictionary_Clear(dict);
        dict->modified = false;
        dict->defaultEncoding = defaultEncoding;
        if (shownPath != kStdinName) {
            DictionaryRememberFile(dict, Posix_RealPath(shownPath).value_or(shownPath), text);
        }
    }
    dict->path = shownPath;
    const bool loaded = ReadLines(dict, text, DictLineEnds::File, defaultEncoding, messages);
    dict->path.clear();
    dict->lineNumber = 0;
    return loaded;
}

bool LoadFile(Dictionary* dict, const char* path, Clear clear, UnicodeEncoding defaultEncoding,
              MsgList* messages) {
    if (path == nullptr) {
        if (clear == Clear::Yes) {
            Dictionary_Clear(dict);
        }
        return true;
    }
    const bool isStdin = strcmp(path, "-") == 0;
    FileText file;
    file.status = DictionaryReadFile(isStdin ? nullptr : path, &file.text, &file.error);
    return LoadText(dict, file, isStdin ? kStdinName : path, clear, defaultEncoding, messages);
}

// Runs a load whose messages go to the thread's pending ones.
template <typename Load>
bool WithPendingMessages(Load load) {
    MsgList messages;
    const bool loaded = load(&messages);
    Msg_AppendMsgList(messages);
    return loaded;
}

bool LoadBuffer(Dictionary* dict, std::string_view text, DictionaryKeep keep,
                UnicodeEncoding defaultEncoding, MsgList* messages) {
    if (keep == DictionaryKeep::Nothing) {
        Dictionary_Clear(dict);
    }
    const bool loaded = ReadLines(dict, text, DictLineEnds::Buffer, defaultEncoding, messages);
    dict->lineNumber = 0;
    DictionaryEntry* entry = DictionaryFind(dict, kDictionarySectionKey);
    if (entry != nullptr) {
        entry->encrypted = true;
    }
    return loaded;
}

}  // namespace

DictionaryFileStatus DictionaryReadFile(const char* path, std::string* text, int* error) {
    // Without O_NONBLOCK, opening a pipe would wait for a writer who may never come.
    const Descriptor fd(path == nullptr ? dup(STDIN_FILENO)
                                        : Posix_Open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat info;
    if (!fd || (path != nullptr && fstat(fd.Get(), &info) == 0 && S_ISFIFO(info.st_mode))) {
        *error = fd ? ESPIPE : errno;
        return DictionaryFileStatus::OpenFailed;
    }
    if (path != nullptr) {
        (void)fcntl(fd.Get(), F_SETFL, 0);  // a device may take its time
    }
    return ReadRest(fd.Get(), text, error);
}

bool Dictionary_LoadMsgs(Dictionary* dict, const char* path, MsgList* messages) {
    return LoadFile(dict, path, Clear::Yes, Unicode_GetCurrentEncoding(), messages);
}

bool Dictionary_LoadUTF8(Dictionary* dict, const char* path, MsgList* messages) {
    return LoadFile(dict, path, Clear::Yes, UnicodeEncoding::Utf8, messages);
}

bool Dictionary_Append(Dictionary* dict, const char* path, MsgList* messages) {
    return LoadFile(dict, path, Clear::No, Unicode_GetCurrentEncoding(), messages);
}

bool Dictionary_LoadFromFileIO(Dictionary* dict, const FileIODescriptor* file, MsgList* messages) {
    if (file == nullptr) {
        Dictionary_Clear(dict);
        return true;
    }
    FileText read;
    if (FileIO_Seek(*file, 0, FIO_SEEK_BEGIN) < 0) {
        read.error = errno;
        read.status = DictionaryFileStatus::SeekFailed;
    } else {
        read.status = ReadRest(file->fd.Get(), &read.text, &read.error);
        FileIO_Seek(*file, 0, FIO_SEEK_BEGIN);
    }
    return LoadText(dict, read, FileIO_GetName(*file), Clear::Yes, Unicode_GetCurrentEncoding(),
                    messages);
}

bool Dictionary_Load(Dictionary* dict, const char* path) {
    return WithPendingMessages(
        [&](MsgList* messages) { return Dictionary_LoadMsgs(dict, path, messages); });
}

bool Dictionary_LoadFromBufferMsgs(Dictionary* dict, std::string_view text, DictionaryKeep keep,
                                   MsgList* messages) {
    return LoadBuffer(dict, text, keep, Unicode_GetCurrentEncoding(), messages);
}

bool Dictionary_LoadFromBuffer(Dictionary* dict, std::string_view text, DictionaryKeep keep) {
    return WithPendingMessages([&](MsgList* messages) {
        return Dictionary_LoadFromBufferMsgs(dict, text, keep, messages);
    });
}

bool Dictionary_LoadFromBufferEnc(Dictionary* dict, std::string_view text, DictionaryKeep keep,
                                  UnicodeEncoding encoding) {
    return WithPendingMessages(
        [&](MsgList* messages) { return LoadBuffer(dict, text, keep, encoding, messages); });
}
