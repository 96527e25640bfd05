/*
 * Turns a captured stack into a short text, such a text back into addresses, and those into lines
 * with the names of functions. VpStackFormat writes an address as its distance from the one before
 * where that is the smaller number. VpStackParse undoes this with one running place, which
 * Reader's steps update. VpStackPrint parses the whole text before it writes anything. VpDomSyms
 * keeps functions sorted by address, so that a lookup is a binary search.
 */
#include "lib/vprobe/stackText.h"

#include <algorithm>
#include <charconv>

#include "lib/vprobe/environment.h"

namespace {

constexpr std::string_view kCut = "_...";

// 16 digits hold any 64-bit value, so to_chars can't run out of room. It writes no NUL; the string
// is made from the two ends.
std::string Hex(uint64_t value) {
    char digits[16];
    return {digits, std::to_chars(digits, std::end(digits), value, 16).ptr};
}

// Reads from the front of a text.
class Reader {
  public:
    explicit Reader(std::string_view text) : _rest(text) {}

    // Must be asked before Character(): the "_" of the cut mark would pass for the start of an
    // address, and the dots behind it for a bad number.
    bool AtEnd() const { return _rest.empty() || _rest.starts_with(kCut); }
    char Character() {
        const char character = _rest.front();
        _rest.remove_prefix(1);
        return character;
    }
    std::optional<uint64_t> Number() {
        uint64_t value = 0;
        const auto [end, error] =
            std::from_chars(_rest.data(), _rest.data() + _rest.size(), value, 16);
        if (error != std::errc()) {
            return {};
        }
        _rest.remove_prefix(static_cast<size_t>(end - _rest.data()));
        return value;
    }
    // A domain and its flag.
    bool Section(VpParsedAddress* place) {
        for (uint32_t domain = VP_DOMAIN_HOST; domain <= VP_DOMAIN_POSIX; domain++) {
            const std::string_view name = VpDomainName(domain);
            // Any text starts with an empty name, so a domain without one has to be passed over.
            if (!name.empty() && _rest.starts_with(name)) {
                _rest.remove_prefix(name.size());
                place->domain = static_cast<VpDomain>(domain);
                place->flag = static_cast<uint32_t>(Number().value_or(0));
                return true;
            }
        }
        return false;
    }

  private:
    std::string_view _rest;
};

}  // namespace

std::string VpStackFormat(const VpStackTrace& stack, size_t maxLength) {
    std::string text(VpDomainName(stack.domain));
    uint64_t previous = 0;
    for (const uint64_t address : std::span(stack.addresses).first(stack.numAddresses)) {
        const bool isHigher = address >= previous;
        const uint64_t distance = isHigher ? address - previous : previous - address;
        // 0x10, 0x2010, 0x2008 become _10+2000-8. The first address is as far from 0 as it is
        // large, so it gets "_", as does a drop from 0x5000 to 0x1000.
        const std::string item =
            distance < address ? (isHigher ? "+" : "-") + Hex(distance) : "_" + Hex(address);
        if (text.size() + item.size() + kCut.size() > maxLength) {
            text += kCut;
            break;
        }
        text += item;
        previous = address;
    }
    return text;
}

std::optional<std::vector<VpParsedAddress>> VpStackParse(std::string_view text) {
    std::vector<VpParsedAddress> addresses;
    Reader reader(text);
    VpParsedAddress place{};
    if (!reader.Section(&place)) {
        return {};
    }
    while (!reader.AtEnd()) {
        const char kind = reader.Character();
        if (kind == ':') {
            // The address stays, so a "+" right behind the new section counts from the last one.
            if (!reader.Section(&place)) {
                return {};
            }
            continue;
        }
        const auto number = reader.Number();
        if (!number) {
            return {};
        }
        switch (kind) {
            case '_':
                place.address = *number;
                break;
            case '+':
                place.address += *number;
                break;
            case '-':
                place.address -= *number;
                break;
            default:
                return {};
        }
        // Addresses beyond the limit are dropped but still parsed, so an error among them refuses
        // the text.
        if (addresses.size() < kVpMaxFrames) {
            addresses.push_back(place);
        }
    }
    return addresses;
}

bool VpStackPrint(std::string_view text, const VpWriteFn& output) {
    const auto addresses = VpStackParse(text);
    if (!addresses) {
        return false;
    }
    output("\n");
    for (const VpParsedAddress& place : *addresses) {
        const auto symbol = VpEnvSymbol(place.domain, place.address);
        std::string line = "\t[0x" + Hex(place.address) + "] ";
        if (!symbol) {
            line += "<no symbol>";
        } else {
            line += symbol->name;
            if (symbol->offset != 0) {
                line += "+0x" + Hex(symbol->offset);
            }
        }
        output(line + "\n");
    }
    return true;
}

void VpDomSyms::Add(uint32_t address, uint32_t size, std::string_view name) {
    _entries.insert(std::ranges::upper_bound(_entries, address, {}, &Entry::address),
                    {address, size, std::string(name)});
}

std::optional<VpDomSyms::Symbol> VpDomSyms::Lookup(uint32_t address) const {
    // The entry before `next` is the last that begins at or below the address; of several with the
    // same start, the one added last.
    const auto next = std::ranges::upper_bound(_entries, address, {}, &Entry::address);
    if (next == _entries.begin()) {
        return {};
    }
    const Entry& entry = next[-1];
    const uint32_t offset = address - entry.address;
    // An address right behind the function still counts, unless another one begins there.
    if (offset > entry.size) {
        return {};
    }
    return Symbol{entry.name, offset};
}
