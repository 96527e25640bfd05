#include "lib/http/httpUtil.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/log/log.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicodeConvert.h"

namespace {

constexpr std::string_view kSchemeEnd = "://";

bool IsAlphanumeric(char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}
bool IsUnreserved(char c) { return IsAlphanumeric(c) || (c != 0 && strchr("-._~", c) != nullptr); }
bool IsReserved(char c) { return c != 0 && strchr("!*'();:@&=+$,/?%#[]", c) != nullptr; }
bool IsUnsafe(char c) {
    return c <= ' ' || c == 0x7F || strchr("\"<>\\^`{|}", c) != nullptr;  // char is signed
}
bool IsControl(char c) { return (c > 0 && c < ' ') || c == 0x7F; }

// The byte that the escape at `text` stands for, or -1.
int EscapedByte(std::string_view text) {
    if (text.size() < 3 || text[0] != '%') {
        return -1;
    }
    const int high = HttpUtil_HexValue(text[1]);
    const int low = HttpUtil_HexValue(text[2]);
    return high < 0 || low < 0 ? -1 : high * 16 + low;
}

void AppendEscape(std::string* text, char c) {
    static constexpr char kDigits[] = "0123456789ABCDEF";
    const auto byte = static_cast<uint8_t>(c);
    *text += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
}

bool Decode(std::string* text) { return HttpUtil_PercentDecode(text) == HttpDecodeResult::Decoded; }
bool Decode(std::optional<std::string>* text) { return !*text || Decode(&**text); }

// Cuts `text` at the first `separator` and returns what follows it.
std::optional<std::string> CutAt(std::string_view* text, char separator) {
    const size_t position = text->find(separator);
    if (position == text->npos) {
        return {};
    }
    std::string rest(text->substr(position + 1));
    *text = text->substr(0, position);
    return rest;
}

// A whole decimal number up to 65535.
std::optional<uint16_t> ParsePort(std::string_view text) {
    uint16_t port;
    const char* const end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, port);
    return error == std::errc() && stop == end ? std::optional(port) : std::nullopt;
}

}  // namespace

// ---- URIs ---------------------------------------------------------------------------------------

HttpURI HttpURI_ParseAuthority(std::string_view text) {
    HttpURI uri;
    if (const size_t at = text.rfind('@'); at != text.npos) {
        std::string_view user = text.substr(0, at);
        uri.password = CutAt(&user, ':');
        uri.user = user;
        text.remove_prefix(at + 1);
    }
    const size_t bracket = text.find(']');
    if (text.starts_with('[') && bracket != text.npos &&
        (bracket + 1 == text.size() || text[bracket + 1] == ':')) {
        uri.ipv6Literal = true;
        uri.host = text.substr(1, bracket - 1);
        text.remove_prefix(bracket + 1);
        uri.port = CutAt(&text, ':');
    } else {
        uri.port = CutAt(&text, ':');
        uri.host = text;
    }
    return uri;
}

HttpURI HttpURI_Parse(std::string_view text) {
    HttpURI uri;
    std::optional<std::string> scheme;
    const size_t colon = text.find(':');
    int32_t number;
    if (colon != text.npos && colon > 0 &&
        std::all_of(text.begin(), text.begin() + static_cast<ptrdiff_t>(colon),
                    [](char c) { return IsAlphanumeric(c) || c == '+' || c == '-' || c == '.'; }) &&
        !StrUtil_ParseInt32(&number, std::string(text.substr(colon + 1)))) {
        scheme = text.substr(0, colon);
        text.remove_prefix(colon + 1);
    }
    if (text.starts_with("//")) {
        text.remove_prefix(2);
        const size_t end = std::min(text.find_first_of("/?#"), text.size());
        uri = HttpURI_ParseAuthority(text.substr(0, end));
        text.remove_prefix(end);
    }
    uri.scheme = std::move(scheme);
    uri.fragment = CutAt(&text, '#');
    uri.query = CutAt(&text, '?');
    uri.path = text;
    return uri;
}

std::optional<HttpURI> HttpURI_ParseAndDecode(std::string_view text) {
    HttpURI uri = HttpURI_Parse(text);
    const bool decoded = Decode(&uri.user) && Decode(&uri.password) && Decode(&uri.host) &&
                         Decode(&uri.port) && Decode(&uri.path);
    return decoded ? std::optional(std::move(uri)) : std::nullopt;
}

// ---- Percent-escapes ----------------------------------------------------------------------------

int HttpUtil_HexValue(char digit) {
    return digit >= '0' && digit <= '9'   ? digit - '0'
           : digit >= 'A' && digit <= 'F' ? digit - 'A' + 10
           : digit >= 'a' && digit <= 'f' ? digit - 'a' + 10
                                          : -1;
}

HttpDecodeResult HttpUtil_PercentDecode(std::string* text) {
    size_t out = text->find('%');
    if (out == text->npos) {
        return HttpDecodeResult::Decoded;
    }
    for (size_t in = out; in < text->size(); out++) {
        if ((*text)[in] != '%') {
            (*text)[out] = (*text)[in++];
            continue;
        }
        const int byte = EscapedByte(std::string_view(*text).substr(in));
        if (byte <= 0) {
            text->resize(out);
            return byte == 0 ? HttpDecodeResult::Nul : HttpDecodeResult::BadEscape;
        }
        (*text)[out] = static_cast<char>(byte);
        in += 3;
    }
    text->resize(out);
    return UTF8Validator_IsValid(*text) ? HttpDecodeResult::Decoded : HttpDecodeResult::NotUTF8;
}

std::string HttpUtil_Escape(std::string_view text, bool strict) {
    std::string escaped;
    for (size_t i = 0; i < text.size(); i++) {
        const char c = text[i];
        const bool kept =
            IsUnreserved(c) ||
            (!strict && (c == '%' ? EscapedByte(text.substr(i)) >= 0 : IsReserved(c)));
        if (kept) {
            escaped += c;
        } else {
            AppendEscape(&escaped, c);
        }
    }
    return escaped;
}

std::string HttpUtil_NormalizeURL(std::string_view url) {
    std::string normal;
    for (size_t i = 0; i < url.size(); i++) {
        char c = url[i];
        bool escaped = IsUnsafe(c);
        if (c == '%') {
            const int byte = EscapedByte(url.substr(i));
            if (byte >= 0) {
                c = static_cast<char>(byte);
                i += 2;
            }
            escaped = !IsUnreserved(c);
        }
        if (escaped) {
            AppendEscape(&normal, c);
        } else {
            normal += c;
        }
    }
    return normal;
}

// ---- URLs ---------------------------------------------------------------------------------------

const char* HttpUtil_DefaultPort(std::string_view scheme) {
    static constexpr std::pair<const char*, const char*> kPorts[] = {
        {"ftp", "21"}, {"ssh", "22"}, {"telnet", "23"}, {"http", "80"}, {"https", "443"},
    };
    const auto found = std::find_if(std::begin(kPorts), std::end(kPorts), [&](const auto& row) {
        return StrUtil_EqualsNoCase(scheme, row.first);
    });
    return found == std::end(kPorts) ? nullptr : found->second;
}

std::string HttpUtil_HideLogin(std::string_view url) {
    const size_t scheme = url.find(kSchemeEnd);
    const bool hasScheme = scheme < url.find_first_of("/?#");
    const size_t begin = hasScheme ? scheme + kSchemeEnd.size() : 0;
    const std::string_view rest = url.substr(begin);
    const size_t at = rest.substr(0, rest.find_first_of("/?#")).rfind('@');
    return at == rest.npos
               ? std::string(url)
               : std::string(url.substr(0, begin)) + "..." + std::string(rest.substr(at));
}

std::string HttpUtil_BuildURL(std::string_view scheme, std::string_view host, uint16_t port,
                              const char* path) {
    std::string url = HttpUtil_Escape(scheme, false) + "://" + HttpUtil_Escape(host, false);
    if (port != 0) {
        url += ":" + std::to_string(port);
    }
    return url + HttpUtil_Escape(path == nullptr ? "/" : path, false);
}

std::optional<HttpURL> HttpUtil_ParseURL(std::string_view url) {
    const bool hasScheme = url.find(kSchemeEnd) != url.npos;
    HttpURI uri = HttpURI_Parse(hasScheme ? std::string(url) : "http://" + std::string(url));
    HttpURL parsed = {.scheme = uri.scheme.value_or("http"),
                      .host = uri.host.value_or(""),
                      .path = uri.path.empty() ? "/" : uri.path,
                      .ipv6Literal = uri.ipv6Literal};
    if (uri.query) {
        parsed.path += "?" + *uri.query;
    }
    if (!Decode(&parsed.host) || !Decode(&uri.port) || !Decode(&parsed.path)) {
        return {};
    }
    if (parsed.ipv6Literal) {
        const size_t percent = parsed.host.find('%');
        if (percent != parsed.host.npos) {
            parsed.zone = parsed.host.substr(percent + 1);
            parsed.host.resize(percent);
        }
    }
    if (uri.port) {
        const auto port = ParsePort(*uri.port);
        if (!port) {
            return {};
        }
        parsed.port = *port;
    }
    return parsed;
}

std::optional<HttpURL> HttpUtil_ParseHTTPURL(std::string_view url) {
    auto parsed = HttpUtil_ParseURL(url);
    if (!parsed) {
        return {};
    }
    parsed->isHTTPS = StrUtil_EqualsNoCase(parsed->scheme, "https");
    if (!parsed->isHTTPS && !StrUtil_EqualsNoCase(parsed->scheme, "http")) {
        return {};
    }
    if (parsed->port == 0) {
        parsed->port = parsed->isHTTPS ? 443 : 80;
    }
    return parsed;
}

// ---- Proxies ------------------------------------------------------------------------------------

namespace {

constexpr uint32_t kDownloadingProducts = 0x5;  // those with a proxy setting for downloads

std::optional<std::string> ProxyOfEnvironment(bool isHTTPS) {
    if (!ConfigDB_GetBool(true, "http.useProxy")) {
        return {};
    }
    const char* const url = getenv(isHTTPS ? "https_proxy" : "http_proxy");
    return url == nullptr || *url == 0 ? std::nullopt : std::optional<std::string>(url);
}

std::optional<std::string> ProxyOfPreferences() {
    if (!Preference_GetBool(true, "pref.http.useProxy")) {
        return {};
    }
    if (auto url = Preference_GetString(nullptr, "pref.http.proxy")) {
        return url;
    }
    const auto server = Preference_GetString(nullptr, "webUpdate.proxy.server");
    const auto port = Preference_GetString(nullptr, "webUpdate.proxy.port");
    return server && port ? std::optional("http://" + *server + ":" + *port + "/") : std::nullopt;
}

}  // namespace

std::optional<HttpProxy> HttpUtil_GetProxy(bool isHTTPS) {
    std::optional<std::string> url;
    if (ProductState_IsProduct(kDownloadingProducts)) {
        const std::string source = *Preference_GetString("host", "pref.downloadProxy.source");
        if (source == "none") {
            return {};
        }
        if (source == "url") {
            url = Preference_GetString("", "pref.downloadProxy");
        } else if (source == "host") {
            url = ProxyOfEnvironment(isHTTPS);
        }
    }
    if (!url) {
        url = ProxyOfPreferences();
    }
    if (!url) {
        url = ProxyOfEnvironment(isHTTPS);
    }
    if (!url) {
        return HttpProxy{};
    }
    const auto proxy = HttpUtil_ParseHTTPURL(*url);
    if (!proxy || proxy->path != "/" || proxy->host.empty()) {
        Log("HTTP: Invalid HTTP proxy URL '%s'.\n", HttpUtil_HideLogin(*url).c_str());
        return {};
    }
    return HttpProxy{proxy->host, proxy->port};
}

std::optional<HttpConnectTarget> HttpUtil_GetConnectTarget(std::string_view url) {
    const auto parsed = HttpUtil_ParseHTTPURL(url);
    if (!parsed) {
        Log("HTTP: Invalid URL '%s'.\n", HttpUtil_HideLogin(url).c_str());
        return {};
    }
    HttpConnectTarget target = {.connectHost = parsed->host,
                                .port = parsed->port,
                                .host = parsed->host,
                                .isHTTPS = parsed->isHTTPS};
    const auto proxy = HttpUtil_GetProxy(parsed->isHTTPS);
    if (proxy && !proxy->host.empty()) {
        target.connectHost = proxy->host;
        target.port = proxy->port;
        target.viaProxy = true;
    }
    return target;
}

// ---- Requests -----------------------------------------------------------------------------------

std::optional<HttpSimpleGet> HttpUtil_BuildSimpleGet(const std::string& url,
                                                     const char* userAgent) {
    if (!HttpUtil_HasNoControlChars(url) ||
        (userAgent != nullptr && !HttpUtil_HasNoControlChars(userAgent))) {
        return {};
    }
    const auto target = HttpUtil_GetConnectTarget(url);
    if (!target) {
        return {};
    }
    return HttpSimpleGet{target->connectHost, target->port, target->isHTTPS,
                         userAgent == nullptr
                             ? Str_AsprintfOrPanic("GET %s HTTP/1.0\r\n\r\n", url.c_str())
                             : Str_AsprintfOrPanic("GET %s HTTP/1.0\r\nUser-Agent: %s\r\n\r\n",
                                                   url.c_str(), userAgent)};
}

std::optional<std::string> HttpUtil_BuildRequest(const HttpURI& uri,
                                                 const HttpRequestOptions& options) {
    static constexpr const char* kMethods[] = {"GET", "HEAD", "POST", "PUT", "DELETE", "CONNECT"};
    const auto method = static_cast<size_t>(options.method);
    if (method >= std::size(kMethods) || !uri.host) {
        return {};
    }
    const bool connects = options.method == HttpMethod::Connect;
    const std::string scheme = uri.scheme.value_or("http");

    std::string authority = uri.ipv6Literal ? "[" + *uri.host + "]" : *uri.host;
    if (uri.port) {
        authority += ":" + *uri.port;
    } else if (const char* port = HttpUtil_DefaultPort(scheme); connects && port != nullptr) {
        authority += std::string(":") + port;
    }
    std::string host = authority;
    if (!Decode(&host) || !HttpUtil_HasNoControlChars(host)) {
        return {};
    }

    std::string text = std::string(kMethods[method]) + " ";
    if (connects) {
        text += authority;
    } else {
        if (options.viaProxy) {
            text += scheme + "://" + authority;
        }
        text += uri.path.empty() ? "/" : uri.path;
        if (uri.query) {
            text += "?" + *uri.query;
        }
    }
    text += options.http11 ? " HTTP/1.1" : " HTTP/1.0";
    text += "\r\nHost: " + host + "\r\n";
    if (!connects) {
        if (!options.http11) {
            text += "Connection: Keep-Alive\r\n";
            if (options.viaProxy) {
                text += "Proxy-Connection: Keep-Alive\r\n";
            }
        }
        if (options.noCache) {
            text += "Cache-Control: no-cache\r\n";
        }
        if (options.method == HttpMethod::Get && options.count != 0) {
            text += Str_AsprintfOrPanic("Range: bytes=%lu-%lu\r\n", options.offset,
                                        options.offset + options.count - 1);
        }
    }
    if (options.body) {
        text += Str_AsprintfOrPanic("Content-Length: %lu\r\n", options.body->size());
    }
    text += "\r\n";
    if (options.body) {
        text.append(options.body->begin(), options.body->end());
    }
    return text;
}

// ---- Answers ------------------------------------------------------------------------------------

std::optional<std::string_view> HttpUtil_FindHeader(std::string_view headers,
                                                    std::string_view name) {
    constexpr std::string_view kLineEnd = "\r\n";
    for (size_t end = headers.find(kLineEnd); end != headers.npos; end = headers.find(kLineEnd)) {
        headers.remove_prefix(end + kLineEnd.size());
        if (headers.size() <= name.size() || headers[name.size()] != ':' ||
            !StrUtil_StartsWithNoCase(headers, name)) {
            continue;
        }
        std::string_view value = headers.substr(name.size() + 1);
        value.remove_prefix(std::min(value.find_first_not_of(" \t"), value.size()));
        const size_t length = value.find(kLineEnd);
        return length == value.npos ? std::nullopt : std::optional(value.substr(0, length));
    }
    return {};
}

std::optional<uint64_t> HttpUtil_GetHeaderInt64(std::string_view headers, std::string_view name) {
    const auto value = HttpUtil_FindHeader(headers, name);
    uint64_t number;
    if (!value ||
        std::from_chars(value->data(), value->data() + value->size(), number).ec != std::errc()) {
        return {};
    }
    return number;
}

std::optional<HttpContentRange> HttpUtil_GetContentRange(std::string_view headers,
                                                         std::string_view name) {
    constexpr std::string_view kUnit = "bytes ";
    const auto value = HttpUtil_FindHeader(headers, name);
    if (!value || !value->starts_with(kUnit)) {
        return {};
    }
    HttpContentRange range;
    const char* const end = value->data() + value->size();
    const auto first = std::from_chars(value->data() + kUnit.size(), end, range.first);
    if (first.ec != std::errc() || first.ptr == end || *first.ptr != '-' ||
        std::from_chars(first.ptr + 1, end, range.last).ec != std::errc()) {
        return {};
    }
    return range;
}

bool HttpUtil_IsSuccess(int status) { return status == 200 || status == 206; }

bool HttpUtil_HasNoControlChars(std::string_view text) {
    return std::none_of(text.begin(), text.end(), IsControl);
}

bool HttpUtil_ParseOptions(std::string_view text, HttpOptionFn option, void* clientData) {
    while (!text.empty()) {
        std::string_view item = text.substr(0, text.find('&'));
        text.remove_prefix(std::min(item.size() + 1, text.size()));
        std::optional<std::string> value = CutAt(&item, '=');
        std::string name(item);
        if (!Decode(&name) || !Decode(&value) ||
            !option(name, value ? &*value : nullptr, clientData)) {
            return false;
        }
    }
    return true;
}
