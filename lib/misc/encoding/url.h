// The web pages that messages point to for more information, by number. Any thread may call.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

// What a URL can tell about the situation, where its page asks for it.
enum class URLParam : int {
    LogFile = 1,
    CoreLocation = 2,
    Build = 3,  // this build's number unless set otherwise
};

// The URL of a page; empty for an unknown number.
std::optional<std::string> URL_Get(uint32_t id, bool withParams);

void URL_SetParamValue(URLParam param, const char* value);  // null clears it
void URL_ClearParams();

// From now on `id` leads to the page `newId`; 0 ends that. False, with a warning, for an unknown
// number.
bool URL_SetRedirect(uint32_t id, uint32_t newId);
