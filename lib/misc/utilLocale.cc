// The user's locale: the language of messages and of the host's error texts.
#include <langinfo.h>

#include <atomic>
#include <clocale>
#include <cstring>
#include <memory>
#include <type_traits>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/codeSet.h"

namespace {

// A locale that says something: "C" and "POSIX" are what a process has without a choice.
bool IsChosen(const std::string& locale) { return locale != "C" && locale != "POSIX"; }

}  // namespace

// Asks the process first and the environment only if the process has made no choice. The
// environment can be read this way only by switching to it, so the old locale is put back before
// returning.
std::optional<std::string> Util_GetLocaleForCategory(int category) {
    const char* current = setlocale(category, nullptr);
    if (current == nullptr) {
        Log("LOCALE cannot get initial locale for category %d.\n", category);
        return std::nullopt;
    }
    // A copy, because the text belongs to setlocale and the calls below may overwrite it.
    const std::string before = current;
    if (IsChosen(before)) {
        return before;
    }
    std::optional<std::string> chosen;
    // The empty name selects what LC_ALL, the category's own variable or LANG says. On failure the
    // process's locale stays unchanged.
    if (const char* users = setlocale(category, ""); users == nullptr) {
        Log("LOCALE cannot set default locale for category %d.\n", category);
    } else if (IsChosen(users)) {
        chosen = users;
    }
    // Comes after `chosen` has its own copy, since this call may overwrite the text that `users`
    // points to.
    setlocale(category, before.c_str());
    return chosen;
}

std::optional<std::string> Util_GetNumericLocale() { return Util_GetLocaleForCategory(LC_NUMERIC); }

namespace {

// The languages that have a message catalog, with the locales that use it.
constexpr struct {
    // The result when a row matches. Rows are tried from the top, so the order decides for short
    // names: "zh" fits both Chinese rows and gives "zh_CN".
    const char* language;
    const char* locale;
} kLanguages[] = {
    {"de", "de_AT"}, {"de", "de_BE"}, {"de", "de_CH"},    {"de", "de_DE"},    {"de", "de_LI"},
    {"de", "de_LU"}, {"es", "es_AR"}, {"es", "es_BO"},    {"es", "es_CL"},    {"es", "es_CO"},
    {"es", "es_CR"}, {"es", "es_CU"}, {"es", "es_DO"},    {"es", "es_EC"},    {"es", "es_ES"},
    {"es", "es_GT"}, {"es", "es_HN"}, {"es", "es_MX"},    {"es", "es_NI"},    {"es", "es_PA"},
    {"es", "es_PE"}, {"es", "es_PR"}, {"es", "es_PY"},    {"es", "es_SV"},    {"es", "es_US"},
    {"es", "es_UY"}, {"es", "es_VE"}, {"fr", "fr_BE"},    {"fr", "fr_CA"},    {"fr", "fr_CH"},
    {"fr", "fr_FR"}, {"fr", "fr_LU"}, {"it", "it_CH"},    {"it", "it_IT"},    {"ja", "ja_JP"},
    {"ko", "ko_KR"}, {"nl", "nl_AW"}, {"nl", "nl_BE"},    {"nl", "nl_NL"},    {"pt_BR", "pt_BR"},
    {"ru", "ru_RU"}, {"ru", "ru_UA"}, {"zh_CN", "zh_CN"}, {"zh_TW", "zh_TW"},
};

// By the locale's name without its encoding; the start of a row's name is enough.
std::optional<std::string> FindLanguage(const std::string& locale) {
    // "de_CH.UTF-8" becomes "de_CH"; without a dot, find returns npos and the whole name is kept.
    const std::string name = locale.substr(0, locale.find('.'));
    for (const auto& row : kLanguages) {
        // The row has to start with the name, not the other way round. "de" fits the language,
        // "de_CH" only the locale, and "de_XX" neither, so it gets no catalog.
        if (StrUtil_StartsWithNoCase(row.language, name) ||
            StrUtil_StartsWithNoCase(row.locale, name)) {
            return row.language;
        }
    }
    return std::nullopt;
}

}  // namespace

// Empty in two cases that callers can't tell apart: no locale was chosen, or the chosen one has no
// catalog. Only the second is logged here.
std::optional<std::string> Util_GetMessagesLanguage() {
    const std::optional<std::string> locale = Util_GetLocaleForCategory(LC_MESSAGES);
    if (!locale) {
        return std::nullopt;
    }
    const std::optional<std::string> language = FindLanguage(*locale);
    Log("LOCALE %s -> %s\n", locale->c_str(), language ? language->c_str() : "NULL");
    return language;
}

namespace {

// Logs the process's locale next to the environment's variables, which shows whether the process
// has adopted them. It only queries and changes nothing.
void DescribeLocales(const char* function) {
    const auto shown = [](const char* text) { return text != nullptr ? text : "NULL"; };
    // Copied, because the query for LC_MESSAGES below may reuse setlocale's buffer. `shown` comes
    // first, as a std::string can't be made from null.
    const std::string all = shown(setlocale(LC_ALL, nullptr));
    Log("%s: \"%s\" locale found. LC_ALL=%s, LANG=%s\n", function, all.c_str(),
        shown(Posix_Getenv("LC_ALL")), shown(Posix_Getenv("LANG")));
    Log("%s: locale(LC_ALL)=%s locale(LC_MESSAGES)=%s\n", function, all.c_str(),
        shown(setlocale(LC_MESSAGES, nullptr)));
}

}  // namespace

std::string Locale_Errno2LocalString(int error) {
    static std::atomic<bool> described = false;
    // The exchange gives false to one thread only, so the locales are logged once per process.
    if (!described.exchange(true)) {
        DescribeLocales(__func__);
    }

    // With the encoding of the same locale: the host replaces characters that it lacks by "?".
    const std::unique_ptr<std::remove_pointer_t<locale_t>, decltype(&freelocale)> locale(
        newlocale(LC_MESSAGES_MASK | LC_CTYPE_MASK, "", nullptr), freelocale);
    // Null when the environment names a locale that the host doesn't have; the text then comes
    // from the fallback at the end, as it does when the conversion fails or gives nothing.
    if (locale) {
        // The text may belong to the locale, so it is converted while `locale` still holds it.
        const char* text = strerror_l(error, locale.get());
        std::optional<std::string> utf8 = CodeSet_Convert(nl_langinfo_l(CODESET, locale.get()),
                                                          text, "UTF-8", CodeSetErrors::Substitute);
        if (utf8 && !utf8->empty()) {
            return *utf8;
        }
    }
    return Err_ErrnoToString(error);
}
