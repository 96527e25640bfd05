// Stack traces as short texts: the form in which they travel through scripts, keys of aggregates
// and the drain's queue.
//
//     GUEST_ffffffff81001000+2c8-14:QEV_55d0c0ffee00
//
// A section begins with its domain and, if it isn't 0, a flag in hexadecimal. "_" sets the address,
// "+" and "-" change it, and each adds it to the trace. ":" begins the next section. "_..." ends a
// text that was cut.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/vprobe/aggregate.h"
#include "lib/vprobe/probeName.h"

inline constexpr size_t kVpMaxFrames = 64;

// A stack as it is captured.
struct VpStackTrace {
    VpDomain domain;
    uint32_t numAddresses;
    uint64_t addresses[kVpMaxFrames];
};
// At most `maxLength` characters.
std::string VpStackFormat(const VpStackTrace& stack, size_t maxLength);

struct VpParsedAddress {
    VpDomain domain;
    uint32_t flag;
    uint64_t address;
};
// Nothing for a text that isn't a stack trace. Keeps the first kVpMaxFrames addresses.
std::optional<std::vector<VpParsedAddress>> VpStackParse(std::string_view text);
inline bool VpStackValid(std::string_view text) { return VpStackParse(text).has_value(); }

// Writes a line for each address, with the name of the symbol that holds it. False, with nothing
// written, for a text that isn't a stack trace.
bool VpStackPrint(std::string_view text, const VpWriteFn& output);

// ---- Symbols -----------------------------------------------------------------------------------

// Functions by their addresses. Filled before it is shared; lookups then need no lock.
class VpDomSyms {
  public:
    void Add(uint32_t address, uint32_t size, std::string_view name);
    struct Symbol {
        std::string name;
        uint32_t offset;  // of the address in the function
    };
    std::optional<Symbol> Lookup(uint32_t address) const;

  private:
    struct Entry {
        uint32_t address;
        uint32_t size;
        std::string name;
    };
    std::vector<Entry> _entries;  // by address
};
