#include "lib/misc/host/webRequest.h"

#include <algorithm>

namespace {

constexpr std::string_view kOfMethods =
    "!#$%&'*+-.^_`|~0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

// Whether `text` begins with `expected`, as far as it goes.
WebRequest Compare(std::string_view text, std::string_view expected) {
    const size_t length = std::min(text.size(), expected.size());
    return text.substr(0, length) != expected.substr(0, length) ? WebRequest::No
           : length == expected.size()                          ? WebRequest::Yes
                                                                : WebRequest::Possible;
}

// "METHOD /TARGET HTTP/1.1\r\n"
WebRequest JudgeLine(std::string_view text) {
    const size_t method = text.find_first_not_of(kOfMethods);
    if (method == text.npos) {
        return WebRequest::Possible;
    }
    if (method == 0 || text[method] != ' ') {
        return WebRequest::No;
    }
    text.remove_prefix(method + 1);
    if (Compare(text, "/") == WebRequest::No) {
        return WebRequest::No;
    }
    const auto isOfTarget = [](char c) { return c > ' ' && c <= '~'; };
    const size_t target = std::ranges::find_if_not(text, isOfTarget) - text.begin();
    return target == text.size() ? WebRequest::Possible
                                 : Compare(text.substr(target), " HTTP/1.1\r");
}

}  // namespace

WebRequest WebRequest_Judge(std::string_view start) {
    constexpr std::string_view kStartOfTLS = "\x16\x03\x01";
    const WebRequest encrypted = Compare(start, kStartOfTLS);
    const WebRequest judgement = encrypted != WebRequest::No ? encrypted : JudgeLine(start);
    return judgement == WebRequest::Possible && start.size() >= kMostOfPossibleWebRequest
               ? WebRequest::Yes
               : judgement;
}
