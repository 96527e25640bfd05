/*
 * Takes the name of a probe apart from left to right: first the domain, then the prefix that gives
 * the kind, then a period, or a point with an offset where the kind has one. A name without a
 * domain gets its default at the end, because that depends on the kind and the point found before.
 * Faults are reported through VpCompileError, which must not return: the helpers have no value to
 * give after it. Domain names are also looked up the other way round, from the same table, for
 * printing.
 */
#include "lib/vprobe/probeName.h"

#include <cstdlib>

#include "lib/vprobe/error.h"
#include "lib/vprobe/fire.h"
#include "lib/vprobe/probe.h"

namespace {

constexpr struct {
    std::string_view name;
    VpDomain domain;
} kDomains[] = {
    {"ZUK", VP_DOMAIN_HOST}, {"QEV", VP_DOMAIN_QEV},     {"VMM", VP_DOMAIN_VMM},
    {"UW", VP_DOMAIN_UW},    {"GUEST", VP_DOMAIN_GUEST}, {"POSIX", VP_DOMAIN_POSIX},
};

// READ: and WRITE: share a kind; VpProbeParseName tells them apart by the prefix. A name with none
// of these prefixes is a static point.
constexpr struct {
    std::string_view prefix;
    VpProbeKind kind;
} kKinds[] = {
    {"ENTER:", VP_PROBE_ENTER},     {"EXIT:", VP_PROBE_EXIT},    {"OFFSET:", VP_PROBE_OFFSET},
    {"READ:", VP_PROBE_ACCESS},     {"WRITE:", VP_PROBE_ACCESS}, {"TIMER:", VP_PROBE_TIMER},
    {"PROFILE:", VP_PROBE_PROFILE},
};

constexpr struct {
    std::string_view name;
    uint32_t us;
} kUnits[] = {{"", 1}, {"sec", 1000000}, {"msec", 1000}, {"usec", 1}};

constexpr bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// Removes "DOMAIN[digits]:" from the start. A name that merely starts like it has no domain.
VpDomain TakeDomain(std::string_view* rest) {
    for (const auto& domain : kDomains) {
        if (rest->starts_with(domain.name)) {
            // The digits are skipped and not kept: "VMM2:ENTER:F" gives VP_DOMAIN_VMM and leaves
            // "ENTER:F".
            size_t end = domain.name.size();
            while (end < rest->size() && IsDigit((*rest)[end])) {
                end++;
            }
            if (end < rest->size() && (*rest)[end] == ':') {
                rest->remove_prefix(end + 1);
                return domain.domain;
            }
        }
    }
    return VP_DOMAIN_NONE;
}

uint32_t ParsePeriod(const std::string& text, const char* whole) {
    // Checked first because strtoull would also accept blanks or a sign in front.
    if (text.empty() || !IsDigit(text[0])) {
        VpCompileError("Missing period for probe '%s'", whole);
    }
    char* end = nullptr;
    const uint64_t count = strtoull(text.c_str(), &end, 10);
    for (const auto& unit : kUnits) {
        // Compares all that follows the digits, so "5secs" matches no unit, and the empty unit
        // matches only if nothing follows.
        if (end == unit.name) {
            // Keeps the product within 32 bits: 4294sec passes and 4295sec doesn't. A number too
            // long for strtoull comes back as its greatest value and fails here too.
            if (count > UINT32_MAX / unit.us) {
                VpCompileError("Illegal period for probe '%s'", whole);
            }
            return static_cast<uint32_t>(count) * unit.us;
        }
    }
    VpCompileError("Missing or malformed time unit for probe '%s'", whole);
}

uint32_t ParseOffset(const std::string& text, const char* whole) {
    if (text.empty()) {
        VpCompileError("Missing offset value for probe '%s'", whole);
    }
    char* end = nullptr;
    // The text starts with the colon, which is skipped. Base 0 allows hex and octal: ":0x10" is 16
    // and ":010" is 8.
    const uint64_t offset = strtoull(text.c_str() + 1, &end, 0);
    if (end == text.c_str() + 1 || offset > UINT32_MAX) {
        VpCompileError("Missing or illegal offset value for probe '%s'", whole);
    }
    if (*end != '\0') {
        VpCompileError("Syntax error in probe name '%s'", whole);
    }
    return static_cast<uint32_t>(offset);
}

// Only static points have a domain of their own. Other kinds, and names not in the table, get the
// monitor; an unknown name isn't refused here.
VpDomain DefaultDomain(const VpProbeName& name) {
    if (name.kind == VP_PROBE_STATIC) {
        for (const VpStaticPoint& point : VpStaticPoints()) {
            if (name.point == point.name) {
                return point.domain;
            }
        }
    }
    return VP_DOMAIN_VMM;
}

}  // namespace

std::string_view VpDomainName(uint32_t domain) {
    for (const auto& row : kDomains) {
        if (row.domain == domain) {
            return row.name;
        }
    }
    return {};
}

VpProbeName VpProbeParseName(std::string_view name) {
    VpProbeName parsed = {.whole = std::string(name)};
    // `whole` and `rest` point into parsed.whole, which must not change until the parse is done.
    const char* const whole = parsed.whole.c_str();
    std::string_view rest = parsed.whole;
    parsed.domain = TakeDomain(&rest);
    for (const auto& kind : kKinds) {
        if (rest.starts_with(kind.prefix)) {
            parsed.kind = kind.kind;
            parsed.isRead = kind.prefix == "READ:";
            // A READ: probe counts writes as well, so both flags are set for it.
            parsed.isWrite = kind.kind == VP_PROBE_ACCESS;
            rest.remove_prefix(kind.prefix.size());
            break;
        }
    }
    if (parsed.kind == VP_PROBE_TIMER || parsed.kind == VP_PROBE_PROFILE) {
        parsed.value = ParsePeriod(std::string(rest), whole);
    } else {
        // `after` is empty or starts with the colon. "OFFSET:F:0x10" gives the point "F" and
        // ":0x10" for ParseOffset, while "F:1" without a prefix is refused.
        const std::string_view point = rest.substr(0, rest.find(':'));
        parsed.point = point;
        const std::string after(rest.substr(point.size()));
        if (parsed.kind == VP_PROBE_OFFSET) {
            parsed.value = ParseOffset(after, whole);
        } else if (!after.empty()) {
            VpCompileError("Unrecognized characters '%s' in probe '%s'", after.c_str(), whole);
        }
    }
    if (parsed.domain == VP_DOMAIN_NONE) {
        parsed.domain = DefaultDomain(parsed);
    }
    // Checked after the default is filled in, so that the domain of a static point is held to the
    // same rule.
    if (parsed.domain != VP_DOMAIN_QEV && parsed.domain != VP_DOMAIN_VMM &&
        parsed.domain != VP_DOMAIN_GUEST) {
        VpCompileError("script domain doesn't match target domain.");
    }
    return parsed;
}
