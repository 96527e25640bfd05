#include "lib/uuid/smbios.h"

#include "lib/log/log.h"

#include <algorithm>
#include <cstring>
#include <numeric>

// The table's entry points:
//
//     legacy  EFI  bytes
//        0     16  5      "_DMI_"
//        5     21  1      makes the 15 bytes from here on add up to 0
//        6     22  2      length of all structures
//        8     24  4      their physical address
//       12     28  2      their number
//
// and an EFI one begins with "_SM_". A structure:
//
//        0  1  type; 1 describes the system
//        1  1  length, strings not counted
//        8  16 UUID, in type 1
//
// followed by strings, of which the last is empty.

namespace {

constexpr size_t DMI_SIZE = 15;

template <typename Number>
Number Load(std::span<const uint8_t> bytes, size_t offset) {
    Number number;
    memcpy(&number, &bytes[offset], sizeof number);
    return number;
}

bool Holds(std::span<const uint8_t> bytes, std::string_view text) {
    return memcmp(bytes.data(), text.data(), text.size()) == 0;
}

SmbiosTable ReadDmi(std::span<const uint8_t> dmi) {
    return {Load<uint32_t>(dmi, 8), Load<uint16_t>(dmi, 6), Load<uint16_t>(dmi, 12)};
}

}  // namespace

std::optional<SmbiosTable> SmbiosFindLegacy(std::span<const uint8_t> area) {
    constexpr size_t paragraph = 16;
    for (; area.size() >= paragraph; area = area.subspan(paragraph)) {
        const std::span<const uint8_t> dmi = area.first(DMI_SIZE);
        if (!Holds(dmi, "_DMI_")) {
            continue;
        }
        Log("UUID: Found _DMI_ signature.\n");
        if (std::accumulate(dmi.begin(), dmi.end(), 0) % 256 != 0) {
            Log("UUID: Checksum validation failed.\n");
            continue;
        }
        const SmbiosTable table = ReadDmi(dmi);
        if (table.length == 0) {
            break;
        }
        return table;
    }
    Log("UUID: len (%u) validation failed.\n", 0);
    return {};
}

std::optional<SmbiosTable> SmbiosReadEntryPoint(std::span<const uint8_t> entryPoint) {
    constexpr size_t dmiOffset = 16;
    if (entryPoint.size() < dmiOffset + DMI_SIZE || !Holds(entryPoint, "_SM_") ||
        !Holds(entryPoint.subspan(dmiOffset), "_DMI_")) {
        Log("UUID: failed to find _DMI_ signature.\n");
        return {};
    }
    return ReadDmi(entryPoint.subspan(dmiOffset));
}

std::optional<UUID> SmbiosFindUUID(std::span<const uint8_t> structures, uint32_t count) {
    constexpr size_t uuidOffset = 8;
    std::optional<UUID> found;
    for (; count > 0 && structures.size() >= 2; count--) {
        const uint8_t type = structures[0];
        const size_t length = structures[1];
        if (length > structures.size()) {
            break;
        }
        UUID uuid;
        if (type == 1 && length >= uuidOffset + uuid.size()) {
            std::ranges::copy(structures.subspan(uuidOffset, uuid.size()), uuid.begin());
            if (std::ranges::count(uuid, uuid[0]) != static_cast<ptrdiff_t>(uuid.size())) {
                found = uuid;
            }
        }
        static constexpr uint8_t end[] = {0, 0};
        const auto strings = structures.subspan(length);
        const auto next = std::ranges::search(strings, end).end();
        structures = {next, strings.end()};
    }
    return found;
}
