// Texts on their way between the process and the host.
#include "lib/misc/encoding/localText.h"

#include <cerrno>
#include <string_view>

#include "lib/misc/errnoGuard.h"
#include "lib/unicode/codeSet.h"
#include "lib/unicode/unicode.h"
#include "lib/unicode/unicodeConvert.h"

namespace {

bool LocalIsUtf8() { return Unicode_GetCurrentEncoding() == UnicodeEncoding::Utf8; }

}  // namespace

LocalName::LocalName(const std::string& utf8) { Set(utf8); }

LocalName::LocalName(const char* utf8) {
    if (utf8 != nullptr) {
        Set(utf8);
    }
}

void LocalName::Set(std::string_view utf8) {
    if (utf8.find('\0') != std::string_view::npos) {
        valid_ = false;
    } else if (LocalIsUtf8()) {
        valid_ = UTF8Validator_IsValid(utf8);
        local_ = utf8.data();
    } else {
        ErrnoGuard keep;
        std::optional<std::string> local = Unicode_GetAllocBytes(utf8, UnicodeEncoding::Local);
        valid_ = local.has_value();
        converted_ = std::move(local).value_or("");
        local_ = converted_.c_str();
    }
    if (!valid_) {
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

std::optional<std::string> LocalText_ToUtf8(const char* local) {
    if (LocalIsUtf8()) {
        return UTF8Validator_IsValid(local) ? std::optional<std::string>(local) : std::nullopt;
    }
    ErrnoGuard keep;
    return CodeSet_Convert(CodeSet_CurrentCodeSetName(), local, "UTF-8", CodeSetErrors::Stop);
}
