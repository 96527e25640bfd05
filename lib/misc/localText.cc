// Texts on their way between the process and the host.
#include "lib/misc/localText.h"

#include <cerrno>
#include <cstdint>
#include <cstring>

namespace {

// Well-formed UTF-8 without a NUL, as far as `size` reaches.
bool IsValidName(const char* text, size_t size) {
    const auto* p = reinterpret_cast<const unsigned char*>(text);
    const unsigned char* end = p + size;
    while (p < end) {
        unsigned char lead = *p++;
        if (lead < 0x80) {
            if (lead == 0) {
                return false;
            }
            continue;
        }
        int more = lead >= 0xC2 && lead <= 0xDF   ? 1
                   : lead >= 0xE0 && lead <= 0xEF ? 2
                   : lead >= 0xF0 && lead <= 0xF4 ? 3
                                                  : 0;
        if (more == 0 || end - p < more) {
            return false;
        }
        unsigned char low = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
        unsigned char high = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
        for (; more > 0; more--, low = 0x80, high = 0xBF) {
            if (*p < low || *p > high) {
                return false;
            }
            p++;
        }
    }
    return true;
}

}  // namespace

LocalName::LocalName(const std::string& utf8) : local_(utf8.c_str()) {
    if (!IsValidName(utf8.data(), utf8.size())) {
        valid_ = false;
        errno = EINVAL;
    }
}

LocalName::LocalName(const char* utf8) : local_(utf8) {
    if (utf8 != nullptr && !IsValidName(utf8, strlen(utf8))) {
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
