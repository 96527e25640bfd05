// Replacing descriptors inside sparse extents so that a power cut leaves the old or the new one.
#include "lib/disklib/descriptor/embeddedDescriptor.h"

#include <algorithm>
#include <array>
#include <optional>

#include "lib/misc/encoding/checksum.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/page.h"
#include "lib/misc/secret.h"

namespace {

// Plans how to replace a descriptor as an ordered list of region writes, and recovers the new one
// from a region where such a plan stopped halfway. FindRedo accepts a stored copy only if its
// footer and checksum agree, and both entry points start from it. The planner first finishes an
// older interrupted plan, then adds its own steps. It writes nothing itself, so the caller has to
// keep the order.
constexpr std::string_view kMagic("qevRedo\0", 8);
constexpr size_t kLengthOffset = 8;
constexpr size_t kChecksumOffset = 12;
constexpr size_t kFooterBytes = 16;

std::string ComposeRedo(std::string_view descriptor) {
    std::array<uint8_t, kFooterBytes> footer = {};
    std::ranges::copy(kMagic, footer.begin());
    StoreLittleEndian(&footer[kLengthOffset], static_cast<uint32_t>(descriptor.size()));
    StoreLittleEndian(&footer[kChecksumOffset], Util_Crc32(descriptor.data(), descriptor.size()));
    return std::string(descriptor).append(Secret_AsText(footer));
}

std::optional<std::string> FindRedo(std::string_view region) {
    if (region.size() < kFooterBytes) {
        return std::nullopt;
    }
    const size_t end = region.size() - kFooterBytes;
    const uint8_t* footer = Secret_AsBytes(region).data() + end;
    const auto length = LoadLittleEndian<uint32_t>(footer + kLengthOffset);
    // The length is bounded before the substr below, whose start would otherwise wrap. A copy torn
    // while being stored fails here or at the checksum, and the front still counts.
    if (!region.substr(end).starts_with(kMagic) || length > end) {
        return std::nullopt;
    }
    const std::string_view descriptor = region.substr(end - length, length);
    return Util_Crc32(descriptor.data(), length) ==
                   LoadLittleEndian<uint32_t>(footer + kChecksumOffset)
               ? std::optional<std::string>(descriptor)
               : std::nullopt;
}

// The stored copy is cleared last, once the descriptor is in its place.
void PlanRedo(std::string descriptor, size_t room, std::vector<EmbeddedDescriptorStep>* steps) {
    const size_t copyBytes = descriptor.size() + kFooterBytes;
    // The zeros stop where the copy begins, so a cut during this step can be finished from it. In
    // a room of 10000, a descriptor of 3000 has its 3016-byte copy at 6984.
    descriptor.resize(room - copyBytes);
    steps->push_back({.offset = 0, .bytes = std::move(descriptor)});
    steps->push_back({.offset = room - copyBytes, .bytes = std::string(copyBytes, '\0')});
}

}  // namespace

void EmbeddedDescriptor_Redo(std::string* region) {
    if (std::optional<std::string> descriptor = FindRedo(*region)) {
        descriptor->resize(region->size());
        *region = std::move(*descriptor);
    }
}

std::vector<EmbeddedDescriptorStep> EmbeddedDescriptor_PlanWrite(std::string region,
                                                                 uint64_t fileOffset,
                                                                 std::string_view descriptor) {
    const size_t room = region.size();
    std::vector<EmbeddedDescriptorStep> steps;
    if (std::optional<std::string> interrupted = FindRedo(region)) {
        PlanRedo(std::move(*interrupted), room, &steps);
        // Without this, the old footer at the region's end would make the used length below look
        // like the whole room.
        EmbeddedDescriptor_Redo(&region);
    }
    // With the NUL that ends the longer one.
    const size_t used = std::max(region.find_last_not_of('\0') + 1, descriptor.size()) + 1;
    std::string redo = ComposeRedo(descriptor);
    // With 4096-byte pages and a file offset of 512, up to 3584 used bytes stay within one page
    // and need no copy.
    if (used <= kPageSize - fileOffset % kPageSize || used + redo.size() > room) {
        region.assign(descriptor).resize(room);
        steps.push_back({.offset = 0, .bytes = std::move(region)});
    } else {
        steps.push_back({.offset = room - redo.size(), .bytes = std::move(redo)});
        PlanRedo(std::string(descriptor), room, &steps);
    }
    return steps;
}
