#include "lib/misc/encoding/url.h"

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <string_view>

namespace {

constexpr char PAGES[] = "https://www.zorvan.com/info?id=";

constexpr const char* paramNames[] = {nullptr, "logFile", "coreLocation", "build"};
constexpr size_t NUM_PARAMS = std::size(paramNames);
constexpr size_t BUILD = static_cast<size_t>(URLParam::Build);

constexpr struct Page {
    uint32_t id;
    uint32_t params;  // bit n: the page asks for parameter n
} pages[] = {
    {2, 0},    {4, 0},     {5, 0x8},    {7, 0x8},   {10, 0},   {829, 0x8},  {19, 0},
    {128, 0},  {27, 0x8},  {34, 0},     {846, 0},   {154, 0},  {43, 0},     {46, 0},
    {98, 0},   {99, 0x8},  {860, 0},    {1421, 0},  {1148, 0}, {151, 0},    {1150, 0},
    {152, 0},  {161, 0},   {1075, 0x8}, {238, 0x8}, {1071, 0}, {1361, 0x8}, {448, 0},
    {754, 0},  {707, 0},   {708, 0x8},  {847, 0x8}, {1056, 0}, {1076, 0},   {1077, 0},
    {1078, 0}, {724, 0x8}, {1393, 0},   {549, 0},   {1392, 0}, {828, 0},    {1070, 0},
};

// Guarded by urlLock.
std::map<uint32_t, uint32_t> redirects;
std::optional<std::string> paramValues[NUM_PARAMS];

MXUserExclLock* UrlLock() {
    static MXUserExclLock* lock;
    return MXUser_GetOrCreateExclLock(&lock, "urlLock", 0xff000000);
}

const Page* FindPage(uint32_t id) {
    const Page* page = std::ranges::find(pages, id, &Page::id);
    return page != std::end(pages) ? page : nullptr;
}

// Cut short before 1,024 bytes: browsers and servers refuse endless URLs.
std::string Encode(std::string_view text) {
    std::string encoded;
    for (const char c : text) {
        if (encoded.size() > 1020) {
            break;
        }
        if ((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z')) {
            encoded += c;
        } else {
            encoded += Str_AsprintfOrPanic("%%%02x", static_cast<unsigned char>(c));
        }
    }
    return encoded;
}

}  // namespace

std::optional<std::string> URL_Get(uint32_t id, bool withParams) {
    const Page* page = FindPage(id);
    if (page == nullptr) {
        return {};
    }
    ExclLockScope lock(UrlLock());
    const auto redirect = redirects.find(id);
    std::string url = PAGES + std::to_string(redirect != redirects.end() ? redirect->second : id);
    if (!withParams) {
        return url;
    }
    if (!paramValues[BUILD]) {
        paramValues[BUILD] = std::to_string(ProductState_GetBuildNumber());
    }
    for (size_t i = 0; i < NUM_PARAMS; i++) {
        if ((page->params >> i & 1) != 0 && paramValues[i]) {
            url = Str_AsprintfOrPanic("%1$s&%2$s=%3$s", url.c_str(), Encode(paramNames[i]).c_str(),
                                      Encode(*paramValues[i]).c_str());
        }
    }
    return url;
}

void URL_SetParamValue(URLParam param, const char* value) {
    ExclLockScope lock(UrlLock());
    paramValues[static_cast<size_t>(param)] =
        value != nullptr ? std::optional<std::string>(value) : std::nullopt;
}

void URL_ClearParams() {
    ExclLockScope lock(UrlLock());
    std::ranges::fill(paramValues, std::nullopt);
}

bool URL_SetRedirect(uint32_t id, uint32_t newId) {
    if (id == 0) {
        Warning("%s: Invalid ID %d.\n", "URL_SetRedirect", static_cast<int>(id));
        return false;
    }
    if (FindPage(id) == nullptr) {
        Warning("%s: ID %d doesn't exist.\n", "URL_SetRedirect", static_cast<int>(id));
        return false;
    }
    ExclLockScope lock(UrlLock());
    if (newId != 0) {
        redirects[id] = newId;
    } else {
        redirects.erase(id);
    }
    return true;
}
