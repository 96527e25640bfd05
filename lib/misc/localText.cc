// Texts on their way between the process and the host.
#include "lib/misc/localText.h"

#include <cerrno>
#include <string_view>

#include "lib/unicode/unicodeConvert.h"

namespace {

bool IsValidName(std::string_view text) {
    return text.find('\0') == std::string_view::npos && UTF8Validator_IsValid(text);
}

}  // namespace

LocalName::LocalName(const std::string& utf8) : local_(utf8.c_str()) {
    if (!IsValidName(utf8)) {
        valid_ = false;
        errno = EINVAL;
    }
}

LocalName::LocalName(const char* utf8) : local_(utf8) {
    if (utf8 != nullptr && !IsValidName(utf8)) {
        valid_ = false;
        errno = EINVAL;
    }
}

LocalList::LocalList(const std::vector<std::string>& utf8) {
    texts_.reserve(utf8.size());
    pointers_.reserve(utf8.size() + 1);
    for (const std::string& text : utf8) {
        LocalName name(text);
        if (!name) {
            valid_ = false;
            return;
        }
        pointers_.push_back(texts_.emplace_back(name.Get()).data());
    }
    pointers_.push_back(nullptr);
}

std::optional<std::string> LocalText_ToUtf8(const char* local) { return std::string(local); }
