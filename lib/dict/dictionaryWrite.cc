// Writing dictionaries: the text that keeps its author's lines, and the file that is replaced
// whole.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <utility>

#include "lib/dict/dictionary.h"
#include "lib/dict/dictionaryInt.h"
#include "lib/dict/dictll.h"
#include "lib/file/fileIO.h"
#include "lib/file/fileLock.h"
#include "lib/file/fileReplacement.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/posix.h"
#include "lib/user/msg.h"

namespace {

constexpr mode_t kNewFileMode = 0754;
// Attempts to write between two changes that others make to the file.
constexpr int kMaxAttempts = 10;

// --- The text ---

// Appends the entry's line as the program writes it. False when its value has no form in the
// encoding.
bool AppendEntry(const DictionaryEntry& entry, UnicodeEncoding encoding, std::string* out) {
    std::string value = DictionaryFileText(entry);
    if (encoding != UnicodeEncoding::Utf8) {
        std::string bytes = Unicode_GetAllocBytes(value, encoding).value_or("");
        // Some encodings have one byte for two characters, as Shift_JIS for backslash and yen.
        std::string back =
            Unicode_AllocWithLength(bytes.data(), static_cast<ptrdiff_t>(bytes.size()), encoding);
        const bool isSame = back == value;
        Dictionary_Wipe(&back);
        value.swap(bytes);
        Dictionary_Wipe(&bytes);
        if (!isSame) {
            return false;
        }
    }
    DictLL_MarshalLine(entry.name.Get(), value, out);
    Dictionary_Wipe(&value);
    return true;
}

// Room for all that the dictionary says, so that no copy of a secret is left where a text grew.
size_t SizeLimit(const Dictionary* dict) {
    size_t size = 64;
    for (const DictionaryLine& line : dict->lines) {
        size += line.text.Get().size() + 1;
    }
    for (const DictionaryEntry& entry : dict->entries) {
        size += entry.name.Get().size() + 3 * entry.text.Get().size() + 64;
    }
    return size;
}

// Everything in the dictionary's encoding; the sealed section apart. The entry that has no form in
// it, or null.
const DictionaryEntry* Serialise(Dictionary* dict, std::string* plain, std::string* sealed) {
    plain->reserve(SizeLimit(dict));
    sealed->reserve(dict->seal == nullptr ? 0 : plain->capacity());
    auto line = dict->lines.begin();
    for (; line != dict->lines.end() && line->text.Get().starts_with('#'); ++line) {
        plain->append(line->text.Get()).push_back('\n');
    }
    plain->append(".encoding = \"")
        .append(Unicode_EncodingEnumToName(dict->encoding))
        .append("\"\n");
    for (; line != dict->lines.end(); ++line) {
        DictionaryEntry* entry = line->entry;
        if (entry == nullptr || (!entry->changed && (!entry->encrypted || entry->isDefault))) {
            plain->append(line->text.Get()).push_back('\n');
            continue;
        }
        if (entry->encrypted) {
            continue;
        }
        const size_t start = plain->size();
        if (!AppendEntry(*entry, dict->encoding, plain)) {
            return entry;
        }
        line->text.Set(std::string_view(*plain).substr(start, plain->size() - start - 1));
    }
    for (const DictionaryEntry& entry : dict->entries) {
        const bool written = entry.hasLine && !entry.encrypted;
        const bool gone = entry.inMemoryOnly && !entry.changed;
        if (!written && !gone && !entry.isDefault &&
            !AppendEntry(entry, dict->encoding, entry.encrypted ? sealed : plain)) {
            return &entry;
        }
    }
    return nullptr;
}

// --- The file ---

// Both leave the error in errno.
void AppendOpenError(const std::string& path, int error, MsgList* messages) {
    switch (error) {
        case EPERM:
        case EACCES:
        case EROFS:
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.permissions)Access to \"%s\" failed due to file "
                           "system permissions issues\n",
                           path.c_str());
            break;
        case ENAMETOOLONG:
            MsgList_Append(messages, "@&!*@*@(msg.dictionary.nameTooLong)%s",
                           Err_ErrnoToString(error));
            break;
        default:
            MsgList_Append(
                messages,
                "@&!*@*@(msg.dictionary.open)Cannot open configuration file \"%s\": %s.\n",
                path.c_str(), Err_ErrnoToString(error));
    }
    errno = error;
}

void AppendWriteError(const std::string& path, int error, MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.dictionary.writefile.write)An error occurred while writing "
                   "configuration file \"%s\": %s.\n",
                   path.c_str(), Err_ErrnoToString(error));
    errno = error;
}

// A file as it was at one moment; all zero where there was none.
struct stat StatOrNone(const std::string& path) {
    struct stat info;
    if (Posix_Stat(path, &info) != 0) {
        memset(&info, 0, sizeof info);
    }
    return info;
}

bool IsUntouched(const struct stat& a, const struct stat& b) {
    return a.st_ino == b.st_ino && a.st_dev == b.st_dev && a.st_size == b.st_size &&
           a.st_mtim.tv_sec == b.st_mtim.tv_sec && a.st_mtim.tv_nsec == b.st_mtim.tv_nsec;
}

enum class Replaced { Yes, No, Touched };

// Puts the text in the place of the file that was `old`, unless somebody has touched that since.
// `target` has no symbolic link at its end. `open` may be null; else it gets the new file.
Replaced ReplaceFile(const std::string& target, const struct stat& old, std::string_view text,
                     Descriptor* open, MsgList* messages) {
    const bool exists = old.st_nlink != 0;
    // The directory may allow what the file's own mode forbids.
    if (exists && Posix_EuidAccess(target, W_OK) != 0) {
        AppendOpenError(target, errno, messages);
        return Replaced::No;
    }
    if (exists && !S_ISREG(old.st_mode)) {
        AppendOpenError(target, S_ISDIR(old.st_mode) ? EISDIR : EINVAL, messages);
        return Replaced::No;
    }
    FileReplacement file;
    if (file.Create(target, exists ? 0600 : kNewFileMode) < 0) {
        AppendOpenError(target, errno, messages);
        return Replaced::No;
    }
    if (!file.Write(text)) {
        AppendWriteError(target, errno, messages);
        return Replaced::No;
    }
    if (exists && !file.Inherit(old)) {
        AppendOpenError(target, errno, messages);
        return Replaced::No;
    }
    if (fsync(file.Fd()) != 0) {
        const ErrnoGuard keep;
        const char* why = Err_LastErrnoString();
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.writefile.sync)An error occurred while syncing "
                       "configuration file \"%s\": %s.\n",
                       target.c_str(), why);
        return Replaced::No;
    }
    Descriptor kept(open == nullptr ? -1 : fcntl(file.Fd(), F_DUPFD_CLOEXEC, 0));
    if (open != nullptr && !kept) {
        AppendOpenError(target, errno, messages);
        return Replaced::No;
    }
    if (file.Close() != 0) {
        const ErrnoGuard keep;
        const char* why = Err_LastErrnoString();
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.close)An error occurred while closing configuration "
                       "file \"%s\": %s.\n",
                       target.c_str(), why);
        return Replaced::No;
    }
    if (!IsUntouched(old, StatOrNone(target))) {
        return Replaced::Touched;
    }
    if (file.Rename(target) != 0) {
        const ErrnoGuard keep;
        const char* why = Err_LastErrnoString();
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.writefile.atomicUpdate)An error occurred while "
                       "writing dictionary file \"%s\": %s.",
                       target.c_str(), why);
        return Replaced::No;
    }
    if (open != nullptr) {
        *open = std::move(kept);
    }
    return Replaced::Yes;
}

// The same bytes in another encoding; the old ones when they don't convert.
std::string Recode(const std::string& bytes, UnicodeEncoding from, UnicodeEncoding to) {
    const auto length = static_cast<ptrdiff_t>(bytes.size());
    if (!Unicode_IsBufferValid(bytes.data(), length, from)) {
        return bytes;
    }
    return Unicode_GetAllocBytes(Unicode_AllocWithLength(bytes.data(), length, from), to)
        .value_or(bytes);
}

}  // namespace

bool Dictionary_WriteToBuffer(Dictionary* dict, DictionaryEncrypt encrypt, std::string* text) {
    text->clear();
    if (dict->encoding == UnicodeEncoding::Unknown) {
        dict->encoding = Unicode_GetCurrentEncoding();
    }
    std::string sealed;
    while (const DictionaryEntry* bad = Serialise(dict, text, &sealed)) {
        const std::string shown =
            Dictionary_IsSecretName(bad->name.Get())
                ? "<not printed>"
                : Unicode_EscapeBuffer(bad->text.Get().data(),
                                       static_cast<ptrdiff_t>(bad->text.Get().size()),
                                       UnicodeEncoding::Utf8);
        const char* encoding = Unicode_EncodingEnumToName(dict->encoding);
        MsgList_Log(
            MsgList_Create("@&!*@*@(msg.dictionary.badEncodedOutput)Value \"%s\" for "
                           "variable \"%s\" is not valid in the \"%s\" encoding.\n",
                           shown.c_str(), bad->name.Get().c_str(), encoding));
        Log("%s: upgrading encoding from %s to %s\n", "Dictionary_WriteToBuffer", encoding,
            Unicode_EncodingEnumToName(UnicodeEncoding::Utf8));
        Dictionary_Wipe(text);
        Dictionary_Wipe(&sealed);
        if (!Dictionary_ChangeEncoding(dict, UnicodeEncoding::Utf8)) {
            return false;
        }
    }
    bool written = true;
    if (encrypt == DictionaryEncrypt::Yes && dict->seal != nullptr) {
        written = DictionaryEncryptData(*dict->seal, sealed.empty() ? "\n" : sealed, text);
    } else {
        text->append(sealed);
    }
    Dictionary_Wipe(&sealed);
    if (!written) {
        Dictionary_Wipe(text);
    }
    return written;
}

namespace {

bool Write(Dictionary* dict, const std::string& path, Descriptor* open, MsgList* messages) {
    // A symbolic link stays; its target is replaced.
    const std::string target = Posix_RealPath(path).value_or(path);
    Replaced replaced = Replaced::Touched;
    std::string text;
    for (int attempt = 0; replaced == Replaced::Touched && attempt < kMaxAttempts; attempt++) {
        const struct stat old = StatOrNone(target);
        DictionaryMergeFile(dict, target);
        if (!Dictionary_WriteToBuffer(dict, DictionaryEncrypt::Yes, &text)) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.writefile.export)An error occurred while "
                           "exporting a dictionary to a buffer.\n");
            return false;
        }
        replaced = ReplaceFile(target, old, text, open, messages);
    }
    if (replaced == Replaced::Touched) {
        AppendOpenError(target, EBUSY, messages);
    }
    if (replaced == Replaced::Yes) {
        for (DictionaryEntry& entry : dict->entries) {
            entry.inMemoryOnly &= !entry.changed;
            entry.changed = false;
        }
        dict->modified = false;
        DictionaryRememberFile(dict, target, text);
    }
    const ErrnoGuard keep;
    Dictionary_Wipe(&text);
    return replaced == Replaced::Yes;
}

}  // namespace

bool Dictionary_WriteMsgs(Dictionary* dict, const std::string& path, MsgList* messages) {
    return Write(dict, path, nullptr, messages);
}

bool Dictionary_WriteFile(Dictionary* dict, FileIODescriptor* file, MsgList* messages) {
    const std::string& path = FileIO_GetName(*file);
    if (path.empty() || (FileIO_GetFlags(*file) & FIO_WRITE) == 0) {
        AppendWriteError(path, EBADF, messages);
        return false;
    }
    return Write(dict, path, &file->fd, messages);
}

bool Dictionary_Write(Dictionary* dict, const std::string& path) {
    MsgList messages;
    const bool written = Dictionary_WriteMsgs(dict, path, &messages);
    Msg_AppendMsgList(messages);
    return written;
}

bool Dictionary_ChangeEncoding(Dictionary* dict, UnicodeEncoding encoding) {
    encoding = Unicode_ResolveEncoding(encoding);
    for (const DictionaryEntry& entry : dict->entries) {
        if (entry.hasText && !Unicode_CanConvertTo(entry.text.Get(), encoding)) {
            return false;
        }
    }
    const UnicodeEncoding old = dict->encoding;
    if (encoding == old) {
        return true;
    }
    dict->encoding = encoding;
    dict->modified = true;
    if (old == UnicodeEncoding::Unknown) {
        return true;
    }
    // Lines hold bytes in the old encoding, and may say something else than the entry: they are
    // converted from their own text.
    for (DictionaryLine& line : dict->lines) {
        std::string text = Recode(line.text, old, encoding);
        std::string name;
        std::string value;
        std::string recodedValue;
        if (line.entry != nullptr && DictLL_UnmarshalLine(line.text.Get(), &name, &value) &&
            DictLL_UnmarshalLine(text, &name, &recodedValue)) {
            Recode(value, old, encoding).swap(value);
            if (recodedValue != value) {  // escapes stand for bytes in the old encoding
                Dictionary_Wipe(&text);
                DictLL_MarshalLine(name, value, &text);
                text.pop_back();
            }
        }
        line.text.Set(text);
        Dictionary_Wipe(&text);
        Dictionary_Wipe(&value);
        Dictionary_Wipe(&recodedValue);
    }
    return true;
}

bool Dictionary_AddInterpreterLine(Dictionary* dict, const std::string& interpreter) {
    if (!dict->lines.empty() && dict->lines.front().text.Get().starts_with("#!")) {
        return false;
    }
    // Behind a line feed the path would be settings, or another program.
    for (const char c : interpreter) {
        if (static_cast<unsigned char>(c) < 0x20 || c == 0x7F) {
            Log("%s: the path has control characters.\n", __func__);
            return false;
        }
    }
    dict->lines.emplace_front("#!" + interpreter, nullptr);
    return true;
}

bool Dictionary_MakeExecutable(const std::string& path) {
    struct stat info;
    if (Posix_Stat(path, &info) != 0) {
        Log("%s: cannot stat configuration file %s: %s\n", "Dictionary_MakeExecutable",
            path.c_str(), Err_LastErrnoString());
        return false;
    }
    const mode_t mode = info.st_mode & 07777;
    if (Posix_Chmod(path, mode | ((mode >> 2) & 0111)) != 0) {
        Log("%s: cannot change mode of file %s: %s\n", "Dictionary_MakeExecutable", path.c_str(),
            Err_LastErrnoString());
        return false;
    }
    return true;
}

std::unique_ptr<FileLockToken> Dictionary_LockFile(const std::string& path, MsgList* messages) {
    constexpr uint32_t kWaitMs = 1000;
    std::unique_ptr<FileLockToken> lock =
        FileLock_Lock(path, FileLockMode::Exclusive, kWaitMs, nullptr, messages);
    if (lock != nullptr) {
        FileReplacement::Sweep(path);
    }
    return lock;
}

bool Dictionary_WriteLocked(Dictionary* dict, const std::string& path) {
    const std::unique_ptr<FileLockToken> lock = Dictionary_LockFile(path, nullptr);
    return lock != nullptr && Dictionary_Write(dict, path);
}
