// The message catalog, and texts in the user's language.
//
// A catalog is a dictionary file from message ids to formats. Its texts come from translators: one
// that doesn't fit the arguments of its message is passed over, and the English text stands.
#include "lib/config/preference.h"
#include "lib/dict/dictionary.h"
#include "lib/log/log.h"
#include "lib/misc/util.h"
#include "lib/string/str.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msgInt.h"

#include <cmath>
#include <utility>

namespace {

// Guarded by msgLock.
std::optional<std::string> currentLocale;
DictionaryPtr catalog;

bool HasCatalog() {
    RecLockScope lock(MsgLock());
    return catalog != nullptr;
}

std::optional<std::string> LookUp(std::string_view id) {
    RecLockScope lock(MsgLock());
    if (catalog == nullptr) {
        return {};
    }
    return Dictionary_Get(catalog.get(), DictionaryValue::String(nullptr), std::string(id)).text;
}

// The English or translated format of a message, formatted with its arguments.
std::string Format(std::string_view id, const char* english, const MsgFmt_Args& args) {
    if (const std::optional<std::string> translation = LookUp(id)) {
        if (std::optional<std::string> text = MsgFmt_Asprintf(translation->c_str(), args)) {
            return *std::move(text);
        }
        Log("Msg: The translation of '%.*s' doesn't fit its arguments.\n",
            static_cast<int>(id.size()), id.data());
    }
    return MsgFmt_Asprintf(english, args).value_or(english);
}

// A single underscore marks the letter behind it; two stand for one.
std::string RemoveAcceleratorMarks(std::string_view label) {
    std::string plain;
    for (size_t i = 0; i < label.size(); i++) {
        if (label[i] == '_') {
            i++;
        }
        if (i < label.size()) {
            plain += label[i];
        }
    }
    return plain;
}

std::string LocalizeError(const MsgFmt_Arg& error) {
    const int number = static_cast<int>(error.errorNumber);
    const std::string english = error.text.value_or("");
    if (error.errorKind == MsgFmt_ErrorKind::Host) {
        std::string text = Locale_Errno2LocalString(number);
        if (!text.empty()) {
            return text;
        }
    }
    if (!HasCatalog()) {
        return english;
    }
    if (error.errorKind == MsgFmt_ErrorKind::Windows) {
        return Msg_FormatLocalized("@&!*@*@(msg.msg.systemErrorWindows)Error %d (0x%x) [%s]",
                                   number, static_cast<unsigned>(number), english.c_str());
    }
    return Msg_FormatLocalized("@&!*@*@(msg.msg.systemError)Error %d [%s]", number,
                               english.c_str());
}

std::string LocalizeMessage(const MsgList_Message& message) {
    MsgFmt_Args args = message.args;
    for (MsgFmt_Arg& arg : args) {
        if (arg.type == MsgFmt_ArgType::Errno) {
            arg.localText = LocalizeError(arg);
        } else if (arg.type == MsgFmt_ArgType::String8 && arg.text) {
            const char* text = arg.text->c_str();
            if (const std::optional<MsgFmt_IdString> split = MsgFmt_SplitId(text)) {
                arg.localText = split->id.starts_with("button.") ? Msg_LocalizeButtonLabel(text)
                                                                 : Msg_LocalizeString(text);
            }
        }
    }
    return Format(message.id, message.format.c_str(), args);
}

void Install(const char* locale, DictionaryPtr newCatalog) {
    RecLockScope lock(MsgLock());
    currentLocale = locale != nullptr ? std::optional<std::string>(locale) : std::nullopt;
    catalog.swap(newCatalog);
}

}  // namespace

std::string Msg_LocalizeString(const char* message) {
    const std::optional<MsgFmt_IdString> split = MsgFmt_SplitId(message);
    return split ? LookUp(split->id).value_or(split->english) : message;
}

std::optional<std::string> Msg_LocalizeOrCopy(const char* text) {
    return text != nullptr ? std::optional(Msg_LocalizeString(text)) : std::nullopt;
}

std::string Msg_LocalizeButtonLabel(const char* message) {
    return RemoveAcceleratorMarks(Msg_LocalizeString(message));
}

std::string Msg_VFormatLocalized(const char* message, va_list arguments) {
    const std::optional<MsgFmt_IdString> split = MsgFmt_SplitId(message);
    if (split && HasCatalog()) {
        va_list copy;
        va_copy(copy, arguments);
        MsgFmt_Args args;
        const bool captured = MsgFmt_GetArgs(split->english, copy, &args, nullptr);
        va_end(copy);
        if (captured) {
            return Format(split->id, split->english, args);
        }
    }
    return Str_VasprintfOrPanic(MsgFmt_English(message), arguments);
}

std::string Msg_FormatLocalized(const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    std::string text = Msg_VFormatLocalized(message, arguments);
    va_end(arguments);
    return text;
}

std::string Msg_ListToString(const MsgList& list) {
    std::string text;
    for (const MsgList_Message& message : list.messages) {
        text += LocalizeMessage(message);
        if (!text.ends_with('\n')) {
            text += '\n';
        }
    }
    return text;
}

std::string Msg_FormatByteSize(uint64_t bytes) {
    static constexpr struct {
        uint64_t from;
        int shift;
        const char* format;
    } units[] = {
        {uint64_t{1} << 40, 40, "@&!*@*@(msg.msg.terabyte.abbreviation)%s TB"},
        {uint64_t{1} << 30, 30, "@&!*@*@(msg.msg.gigabyte.abbreviation)%s GB"},
        {uint64_t{1} << 20, 20, "@&!*@*@(msg.msg.megabyte.abbreviation)%s MB"},
        {uint64_t{1} << 10, 10, "@&!*@*@(msg.msg.kilobyte.abbreviation)%s KB"},
        {2, 0, "@&!*@*@(msg.msg.byte.twoOrMore)%s bytes"},
        {1, 0, "@&!*@*@(msg.msg.byte.one)%s byte"},
        {0, 0, "@&!*@*@(msg.msg.byte.zero)%s bytes"},
    };
    const auto* unit = units;
    while (bytes < unit->from) {
        unit++;
    }
    const double value = std::ldexp(static_cast<double>(bytes), -unit->shift);
    const double whole = std::floor(value + 0.5);
    const bool isWhole = std::fabs(whole - value) <= 0.01;
    const std::string number =
        Str_AsprintfOrPanic("%'.*f", isWhole ? 0 : 1, isWhole ? whole : value);
    return Msg_FormatLocalized(unit->format, number.c_str());
}

void Msg_SetLocaleEx(const char* locale, const std::string& name, const char* directory) {
    Log("%s: HostLocale=%s UserLocale=%s\n", "Msg_SetLocaleEx",
        Unicode_EncodingEnumToName(Unicode_GetCurrentEncoding()),
        locale != nullptr ? locale : "NULL");
    if (locale == nullptr) {
        Install(nullptr, nullptr);
        return;
    }
    const std::optional<std::string> library =
        directory != nullptr ? directory : Preference_GetPathName("/usr/lib/zorvan", "libdir");
    if (!library) {
        Warning("Cannot determine message file path for locale \"%s\".\n", locale);
        return;
    }
    const std::string path = *library + "/messages/" + locale + "/" + name + ".vmsg";
    DictionaryPtr loaded = Dictionary_Create();
    MsgList messages;
    if (Dictionary_LoadUTF8(loaded.get(), path.c_str(), &messages)) {
        Install(locale, std::move(loaded));
    } else if (!std::string_view(locale).starts_with("en")) {  // English texts are in the code
        MsgList_Log(messages);
        Warning("Cannot load message dictionary \"%s\".\n", path.c_str());
    }
}

void Msg_SetLocale(const char* locale, const std::string& name) {
    Msg_SetLocaleEx(locale, name, nullptr);
}

bool Msg_LoadMessageFile(const char* locale, const char* path) {
    if (path == nullptr) {
        return false;
    }
    MsgList messages;
    {
        RecLockScope lock(MsgLock());
        if (catalog != nullptr) {
            if (Dictionary_Append(catalog.get(), path, &messages)) {
                return true;
            }
        } else {
            DictionaryPtr loaded = Dictionary_Create();
            if (Dictionary_LoadMsgs(loaded.get(), path, &messages)) {
                Install(locale, std::move(loaded));
                return true;
            }
        }
    }
    MsgList_Log(messages);
    Warning("Cannot load message dictionary \"%s\".\n", path);
    return false;
}

std::optional<std::string> Msg_GetLocale() {
    RecLockScope lock(MsgLock());
    return currentLocale;
}

void MsgLocale_Exit() { Install(nullptr, nullptr); }
