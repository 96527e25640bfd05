// The handlers of Rock Ridge entries, and the walk that calls them.
#include "lib/iso9660/rockRidge.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "lib/misc/encoding/littleEndian.h"

namespace {

using Entry = std::span<const uint8_t>;

// This is also the least length that WalkArea accepts for an entry.
constexpr size_t kHeaderBytes = 4;

// Checks no bounds. The `minBytes` of a handler's row must cover the last number that the handler
// reads.
uint32_t Number(Entry entry, size_t offset) { return LoadLittleEndian<uint32_t>(&entry[offset]); }

// Offsets go up by 8 because each number takes four bytes little-endian and the same again
// big-endian.
void Iso9660RR_PX(Entry entry, Iso9660RRInfo* info) {
    info->mode = Number(entry, 4);
    info->links = Number(entry, 12);
    info->uid = Number(entry, 20);
    info->gid = Number(entry, 28);
    info->valid |= ISO9660_RR_ATTRIBUTES;
}

void Iso9660RR_PN(Entry entry, Iso9660RRInfo* info) {
    info->deviceHigh = Number(entry, 4);
    info->deviceLow = Number(entry, 12);
    info->valid |= ISO9660_RR_DEVICE;
}

// Serves both CL and PL, so the bits don't tell which of the two was met.
void Iso9660RR_Link(Entry entry, Iso9660RRInfo* info) {
    info->linkedDirectory = Number(entry, 4);
    info->valid |= ISO9660_RR_CHILD_LINK | ISO9660_RR_PARENT_LINK;
}

void Iso9660RR_RE(Entry, Iso9660RRInfo* info) { info->valid |= ISO9660_RR_RELOCATED; }

// Only notes where the entries go on. Iso9660RRWalk follows once the current area is done, so a
// second CE in the same area replaces the first.
void Iso9660RR_CE(Entry entry, Iso9660RRInfo* info) {
    info->continuationBlock = Number(entry, 4);
    info->continuationOffset = Number(entry, 12);
    info->continuationLength = Number(entry, 20);
    info->valid |= ISO9660_RR_CONTINUATION;
}

void Iso9660RR_ST(Entry, Iso9660RRInfo* info) { info->valid |= ISO9660_RR_TERMINATOR; }

// A piece of the name, or a word that stands for one.
void AppendName(Entry entry, Iso9660RRInfo* info) {
    enum Flags : uint8_t { kWhole = 0, kContinues = 1, kCurrent = 2, kParent = 4, kHost = 32 };
    // Only a piece that says it continues leaves the bit clear for the next one: "abc" with flags
    // 1 and then "def" with 0 give "abcdef". Entries after a complete name are ignored.
    if ((info->valid & ISO9660_RR_NAME) != 0) {
        return;
    }
    const uint8_t flags = entry[4];
    std::string_view piece;
    // The whole byte is compared, so a combination such as 3 ends up in the default case and gives
    // the name up.
    switch (flags) {
        case kWhole:
        case kContinues:
            // An entry of just 5 bytes is allowed and has an empty piece. The pointer is formed
            // from index 4 because index 5 would then be outside the span.
            piece = {reinterpret_cast<const char*>(&entry[4]) + 1, entry.size() - 5};
            break;
        case kCurrent:
            piece = ".";
            break;
        case kParent:
            piece = "..";
            break;
        case kHost:
            piece = "hostname-not-available";
            break;
        default:
            info->nameLength = 0;
            info->valid |= ISO9660_RR_NAME;
            return;
    }
    // A name that is too long is dropped whole, not cut, and the bit keeps later pieces from
    // starting it anew.
    if (info->nameLength + piece.size() > sizeof info->name) {
        info->nameLength = 0;
        info->valid |= ISO9660_RR_NAME;
        return;
    }
    std::ranges::copy(piece, info->name + info->nameLength);
    info->nameLength += static_cast<int32_t>(piece.size());
    if (flags != kContinues) {
        info->valid |= ISO9660_RR_NAME;
    }
}

// "YYYYMMDDHHMMSSHH", then the offset from Greenwich.
std::array<uint8_t, 7> ShortenDate(Entry stamp) {
    constexpr int kFirstYear = 1900;
    const auto digits = [&](size_t at, size_t count) {
        int value = 0;
        for (const uint8_t digit : stamp.subspan(at, count)) {
            // Anything but a digit counts as 0, so "1x" becomes 10.
            value = value * 10 + (digit >= '0' && digit <= '9' ? digit - '0' : 0);
        }
        return value;
    };
    // The year is kept as one byte since 1900: "2024" gives 124, and "0000" is clamped to 0.
    std::array<uint8_t, 7> date = {
        static_cast<uint8_t>(std::clamp(digits(0, 4) - kFirstYear, 0, UINT8_MAX))};
    // The pairs begin at 4 for the month and end at 12 for the seconds. The hundredths at 14 are
    // left out.
    for (size_t i = 1; i < 6; i++) {
        date[i] = static_cast<uint8_t>(digits(2 + 2 * i, 2));
    }
    date[6] = stamp[16];
    return date;
}

// Of up to seven stamps only the first, that of the creation, is of use here.
void TakeTimes(Entry entry, Iso9660RRInfo* info) {
    constexpr uint8_t kCreation = 0x01, kLongForm = 0x80;
    constexpr size_t kStamps = 5, kShortBytes = 7, kLongBytes = 17;
    const uint8_t flags = entry[4];
    const bool isLong = (flags & kLongForm) != 0;
    const Entry stamps = entry.subspan(kStamps);
    // Tested before anything is stored, so a stamp that is cut short leaves `info` as it was. The
    // long form needs 17 bytes, the short one 7.
    if ((flags & kCreation) != 0 && stamps.size() < (isLong ? kLongBytes : kShortBytes)) {
        return;
    }
    info->timeFlags = flags;
    info->created = {};
    if ((flags & kCreation) != 0 && isLong) {
        info->created = ShortenDate(stamps);
    } else if ((flags & kCreation) != 0) {
        std::copy_n(stamps.begin(), kShortBytes, info->created.begin());
    }
    info->valid |= ISO9660_RR_TIMES;
}

void CheckExtension(Entry entry, Iso9660RRInfo* info) {
    constexpr std::string_view kName = "RRIP_1991A";
    constexpr size_t kText = 8;
    // The length of the name is at 4, the version of the extension at 7 and the text at 8. The row
    // guarantees 8 bytes; the size test, here 18, has to come before memcmp.
    if (entry[4] == kName.size() && entry[7] == 1 && entry.size() >= kText + kName.size() &&
        memcmp(&entry[kText], kName.data(), kName.size()) == 0) {
        info->valid |= ISO9660_RR_IS_ROCK_RIDGE;
    }
}

// Each minimum is the end of the last field that the handler reads, as with PX, whose number at 28
// ends at 32. CE and ST are in all three tables: without them a walk would miss continued entries
// or run past the terminator.
constexpr Iso9660RRHandler kAttributes[] = {{"PX", 32, Iso9660RR_PX},
                                            {"TF", 5, TakeTimes},
                                            {"PN", 16, Iso9660RR_PN},
                                            {"CE", 24, Iso9660RR_CE},
                                            {"ST", 4, Iso9660RR_ST}};
constexpr Iso9660RRHandler kProbe[] = {
    {"ER", 8, CheckExtension}, {"CE", 24, Iso9660RR_CE}, {"ST", 4, Iso9660RR_ST}};
constexpr Iso9660RRHandler kName[] = {{"NM", 5, AppendName},     {"CL", 8, Iso9660RR_Link},
                                      {"PL", 8, Iso9660RR_Link}, {"RE", 4, Iso9660RR_RE},
                                      {"CE", 24, Iso9660RR_CE},  {"ST", 4, Iso9660RR_ST}};

Iso9660Result WalkArea(Entry area, std::span<const Iso9660RRHandler> table, Iso9660RRInfo* info) {
    info->valid &= ~ISO9660_RR_TERMINATOR;  // it ends one area, not those behind it
    // Fewer than four bytes at the end can't hold an entry and are taken for padding.
    while (area.size() >= kHeaderBytes && (info->valid & ISO9660_RR_TERMINATOR) == 0) {
        const size_t length = area[2];
        // A length of 0 would keep the loop in place for good, and one beyond the area would make
        // the spans below invalid.
        if (length < kHeaderBytes || length > area.size()) {
            return ISO9660_CORRUPT;
        }
        const auto row = std::ranges::find_if(table, [&](const Iso9660RRHandler& handler) {
            return area[0] == handler.signature[0] && area[1] == handler.signature[1];
        });
        // Unknown signatures, other versions and short entries are passed over, not treated as
        // damage.
        if (area[3] == 1 && row != table.end() && length >= row->minBytes) {
            row->handle(area.first(length), info);
        }
        area = area.subspan(length);
    }
    return ISO9660_SUCCESS;
}

}  // namespace

// The extern declarations in the header give these external linkage, which a const at namespace
// scope doesn't have by itself.
const std::span<const Iso9660RRHandler> Iso9660RRAttrTable = kAttributes;
const std::span<const Iso9660RRHandler> Iso9660RRProbeTable = kProbe;
const std::span<const Iso9660RRHandler> Iso9660RRNameTable = kName;

Iso9660Result Iso9660RRWalk(Iso9660Reader* reader, Entry record,
                            std::span<const Iso9660RRHandler> table, Iso9660RRInfo* info) {
    constexpr int kMostContinuations =
        100;  // more than the longest name takes: they run in circles
    // Declared outside the loop because `area` points into it from one round to the next.
    std::array<uint8_t, kIso9660BlockBytes> block;
    Entry area = Iso9660GetSystemUseArea(reader, record);
    info->valid = 0;
    info->nameLength = 0;
    for (int count = 0;; count++) {
        // The CONTINUATION bit stays set from earlier rounds, so it is the length that tells
        // whether this area had a CE of its own.
        info->continuationLength = 0;
        if (const Iso9660Result result = WalkArea(area, table, info); result != ISO9660_SUCCESS) {
            return result;
        }
        // The offset is tested first, so that the subtraction can't wrap. In a block of 2048
        // bytes, offset 2000 leaves 48; a length of 49 ends the walk with what it has found so
        // far.
        if ((info->valid & ISO9660_RR_CONTINUATION) == 0 || info->continuationLength == 0 ||
            info->continuationOffset >= block.size() ||
            info->continuationLength > block.size() - info->continuationOffset) {
            return ISO9660_SUCCESS;
        }
        // Round 0 is the record itself, so up to 100 continuations are read, and an error comes
        // only if the last of them asks for another.
        if (count == kMostContinuations) {
            return ISO9660_CORRUPT;
        }
        if (!Iso9660ReadBlock(reader, info->continuationBlock, block)) {
            return ISO9660_IO_ERROR;
        }
        area = Entry(block).subspan(info->continuationOffset, info->continuationLength);
    }
}
