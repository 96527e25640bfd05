// Arithmetic on the paths of the tree database.
#include "lib/vmdb/vmdbPath.h"

#include <algorithm>
#include <charconv>

namespace {

constexpr size_t npos = std::string_view::npos;
constexpr int kIndexBase = 16;

std::string_view WithoutFinalSlash(std::string_view path) {
    return path.ends_with('/') ? path.substr(0, path.size() - 1) : path;
}

// The limit applies to the finished text, final "/" included, so 253 characters pass and 254
// don't. Both the join and the relative path end here.
std::optional<std::string> IfItFits(std::string path) {
    if (path.size() > kVmdbMaxPathLength || path.find('\0') != npos) {
        return std::nullopt;
    }
    return path;
}

enum class LastComponent { MayGo, Stays };

std::optional<std::string> RelPath(std::string_view target, std::string_view base,
                                   LastComponent last) {
    // This return skips the length and NUL check. An empty base has the same effect as a relative
    // target: the target comes back unchanged.
    if (!target.starts_with('/') || base.empty()) {
        return std::string(target);
    }
    // Strips the components that both share. `end` is the slash that closes the first one, and it
    // is kept as the new leading slash. With target "/a/c/" and base "/a/b/", one round leaves
    // "/c/" and "/b/"; the next finds a difference, and one level up plus "c/" gives "../c/".
    for (size_t end; (end = base.find('/', 1)) != npos;) {
        // Comparing up to and including the slash keeps "/ab/" from passing as "/a/". With Stays,
        // the target's last component is never stripped: from "/a/b/" to "/a/" the result is
        // "../../a/", where MayGo gives "../".
        if (!target.starts_with(base.substr(0, end + 1)) ||
            (last == LastComponent::Stays && target.size() == end + 1)) {
            break;
        }
        base.remove_prefix(end);
        target.remove_prefix(end);
    }
    std::string result;
    for (size_t level = VmdbUtil_Depth(base); level > 0; level--) {
        result += "../";
    }
    result += target.substr(1);
    return IfItFits(std::move(result));
}

// How far a path and a pattern agree.
struct Agreement {
    size_t inPath = 0;
    size_t inPattern = 0;
};

Agreement Match(std::string_view path, std::string_view pattern) {
    Agreement at;
    for (; at.inPath < path.size() && at.inPattern < pattern.size(); at.inPath++, at.inPattern++) {
        // The "#" itself has already matched, so the path skips to the slash that ends the
        // element's name. For "/a/#12/b/" against "/a/#/b/", inPath jumps from 4 to 6 while
        // inPattern stays at 4, and both then stand on a slash.
        if (at.inPattern > 0 && pattern.substr(at.inPattern - 1, 2) == "#/") {
            at.inPath = std::min(path.find('/', at.inPath), path.size());
        }
        // The skip can reach the end of a path that has no final slash. This test must come before
        // the path is indexed.
        if (at.inPath == path.size() || path[at.inPath] != pattern[at.inPattern]) {
            break;
        }
    }
    return at;
}

}  // namespace

std::optional<std::string> VmdbUtil_JoinPath(std::string_view base, std::string_view relative) {
    if (relative.starts_with('/')) {
        base = {};
    }
    // Only leading ".." components are resolved. The parent of "/" is empty, which is how a climb
    // above the root shows up. The last ".." may lack its slash, hence the smaller of 3 and what
    // is left.
    while (relative == ".." || relative.starts_with("../")) {
        base = VmdbUtil_ParentPath(base);
        if (base.empty()) {
            return std::nullopt;
        }
        relative.remove_prefix(std::min<size_t>(3, relative.size()));
    }
    std::string result;
    result.reserve(base.size() + relative.size() + 2);
    // An empty base adds no slash, so a relative path stays relative. Otherwise each part is
    // closed once: "/a" and "b" give "/a/b/", and an empty `relative` leaves "/a/".
    for (const std::string_view part : {base, relative}) {
        result += part;
        if (!result.empty() && result.back() != '/') {
            result += '/';
        }
    }
    return IfItFits(std::move(result));
}

std::optional<std::string> VmdbUtil_RelPath(std::string_view target, std::string_view base) {
    return RelPath(target, base, LastComponent::MayGo);
}

std::optional<std::string> VmdbUtil_RelPathKeepLast(std::string_view target,
                                                    std::string_view base) {
    return RelPath(target, base, LastComponent::Stays);
}

std::string_view VmdbUtil_ParentPath(std::string_view path) {
    // Without a slash, rfind gives npos, and npos + 1 wraps to 0: the parent is empty. The last
    // component relies on the same wrap to return the whole name.
    return path.substr(0, WithoutFinalSlash(path).rfind('/') + 1);
}

std::string_view VmdbUtil_GetLastComponent(std::string_view path) {
    path = WithoutFinalSlash(path);
    return path.substr(path.rfind('/') + 1);
}

size_t VmdbUtil_Depth(std::string_view path) {
    // The leading slash isn't counted, so "/a/b/" gives 2 and "/" gives 0. An empty path has no
    // first character to step over.
    return path.empty() ? 0 : std::count(path.begin() + 1, path.end(), '/');
}

std::string_view VmdbUtil_Ancestor(std::string_view path, size_t depth) {
    size_t end = 0;
    // Depth 0 gives "/", and depth 1 of "/a/b/" gives "/a/". A depth beyond the end gives the
    // whole path; the loop must stop at npos, as npos + 1 would restart the search at the front.
    for (; depth > 0 && end != npos; depth--) {
        end = path.find('/', end + 1);
    }
    return end == npos ? path : path.substr(0, end + 1);
}

std::string VmdbUtil_SubtreeEnd(std::string_view path) {
    // "/a/" becomes "/a0", because "0" follows "/" directly in ASCII. Whatever begins with "/a/"
    // sorts before it, and "/a1/" sorts after it.
    return std::string(WithoutFinalSlash(path)) + char{'/' + 1};
}

std::string VmdbUtil_SchemaPath(std::string_view path) {
    std::string result;
    result.reserve(path.size());
    for (size_t mark; (mark = path.find('#')) != npos;) {
        const size_t end = std::min(path.find('/', mark), path.size());
        const std::string_view name = path.substr(mark, end - mark);
        result += path.substr(0, mark);
        // A "#" counts only at the start of a component: "/x/##7/a#1/" becomes "/x/##/a#1/".
        result += mark == 0 || path[mark - 1] == '/' ? VmdbUtil_WildcardOf(name) : name;
        path.remove_prefix(end);
    }
    result += path;
    return result;
}

std::string_view VmdbUtil_WildcardOf(std::string_view name) {
    // "##" has to be tested first, since it also begins with "#".
    return name.substr(0, name.starts_with("##") ? 2 : name.starts_with('#') ? 1 : 0);
}

bool VmdbUtil_HasNoElement(std::string_view path) {
    return !path.starts_with('#') && path.find("/#") == npos;
}

bool VmdbUtil_IsConcretePath(std::string_view path) {
    for (; !path.empty(); path = VmdbUtil_ParentPath(path)) {
        if (VmdbUtil_IsWildcardPath(path)) {
            return false;
        }
    }
    return true;
}

bool VmdbUtil_IsElementPath(std::string_view path) {
    return VmdbUtil_GetLastComponent(path).starts_with('#');
}

bool VmdbUtil_IsCmdElementPath(std::string_view path) {
    return VmdbUtil_GetLastComponent(path).starts_with("##");
}

bool VmdbUtil_IsWildcardPath(std::string_view path) {
    const std::string_view name = VmdbUtil_GetLastComponent(path);
    return name == "#" || name == "##";
}

std::string_view VmdbUtil_FindCmdArray(std::string_view path) {
    const size_t start = path.find("/##");
    if (start == npos) {
        return {};
    }
    const size_t end = path.find('/', start + 1);
    return end == npos ? path : path.substr(0, end + 1);
}

bool VmdbUtil_SamePath(std::string_view a, std::string_view b) {
    return WithoutFinalSlash(a) == WithoutFinalSlash(b);
}

bool VmdbUtil_PathMatches(std::string_view path, std::string_view pattern, bool* exact) {
    const Agreement at = Match(path, pattern);
    const bool matches = at.inPattern == pattern.size();
    if (exact != nullptr) {
        *exact = matches && at.inPath == path.size();
    }
    return matches;
}

std::optional<std::string_view> VmdbUtil_MatchPathPrefix(std::string_view path,
                                                         std::string_view pattern) {
    const Agreement at = Match(path, pattern);
    // Running out on either side is agreement here, while VmdbUtil_PathMatches needs the whole
    // pattern. Path "/a/" with pattern "/a/b/" gives "/a/" here and false there.
    if (at.inPath < path.size() && at.inPattern < pattern.size()) {
        return std::nullopt;
    }
    return path.substr(0, at.inPath);
}

std::string VmdbUtil_FormatIndex(uint64_t index) {
    // Two hexadecimal digits for each byte hold even the largest index, so to_chars can't run out
    // of room.
    char digits[2 * sizeof index];
    return {digits, std::to_chars(digits, std::end(digits), index, kIndexBase).ptr};
}

std::optional<uint64_t> VmdbUtil_ParseIndex(std::string_view text) {
    uint64_t index = 0;
    // Reading stops at the first character that is no hexadecimal digit: "1f/" gives 31. Text that
    // doesn't start with a digit, or a number above 64 bits, gives an empty result.
    const auto parsed = std::from_chars(text.data(), text.data() + text.size(), index, kIndexBase);
    return parsed.ec == std::errc() ? std::optional(index) : std::nullopt;
}
