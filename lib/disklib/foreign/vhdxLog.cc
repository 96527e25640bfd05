/*
 * Replays a VHDX log in memory, so that an image that wasn't closed properly can be read without
 * writing to it. Replay loads the log, picks the entries that count and applies them, oldest
 * first, to a map of changed pages and a map of zeroed ranges. Read then answers from the pages,
 * the zeroed ranges or the file, in that order. Replay must therefore come before any read that
 * should see the logged state. Entries are checked in full before one is applied, so Apply and the
 * helpers it uses don't check again.
 */
#include "lib/disklib/foreign/vhdxLog.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "lib/disklib/common/extentFile.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/misc/encoding/littleEndian.h"

namespace {

constexpr size_t kPage = VHDX_PAGE_BYTES;
constexpr uint32_t kMaxLogBytes = 256 << 20;  // it is held in memory, twice

enum EntryOffset : size_t {
    kChecksumAt = 4,
    kLengthAt = 8,
    kTailAt = 12,
    kSequenceAt = 16,
    kDescriptorCountAt = 24,
    kGuidAt = 32,
    kFlushedSizeAt = 48,
    kLastSizeAt = 56,
    kDescriptorsAt = 64,
};
// Two layouts share these bytes: at 8, a "desc" record has the page's leading bytes and a "zero"
// record the length of its range.
enum DescriptorOffset : size_t {
    kTrailingAt = 4,
    kLeadingAt = 8,
    kZeroLengthAt = 8,
    kFileOffsetAt = 16,
    kDescriptorSequenceAt = 24,
    kDescriptorBytes = 32,
};
constexpr size_t kLeadingBytes = 8;
constexpr size_t kTrailingBytes = 4;
constexpr size_t kSequenceHighAt = 4;

using Bytes = std::span<const uint8_t>;

bool Begins(Bytes record, const char (&signature)[5]) {
    return memcmp(record.data(), signature, 4) == 0;
}
uint32_t Word(Bytes record, size_t offset) { return LoadLittleEndian<uint32_t>(&record[offset]); }
uint64_t Long(Bytes record, size_t offset) { return LoadLittleEndian<uint64_t>(&record[offset]); }

// Descriptors begin in the entry's first page, after 64 bytes of header, and the data pages follow
// at the next page boundary. 126 descriptors fill one page exactly, 64 + 126 * 32 = 4096; with 127
// the area takes two.
uint64_t DescriptorAreaBytes(Bytes entry) {
    return DivideRoundingUp(
               kDescriptorsAt + uint64_t{Word(entry, kDescriptorCountAt)} * kDescriptorBytes,
               kPage) *
           kPage;
}

// Shows each descriptor with its page, which is empty for zeros. False when they don't fill the
// entry exactly, or the visitor says so.
template <typename Visitor>
bool ForEachDescriptor(Bytes entry, Visitor visit) {
    uint64_t next = DescriptorAreaBytes(entry);
    // If the descriptors alone would pass the end of the entry, the loop doesn't start and the
    // comparison at the end returns false.
    for (uint64_t i = 0; i < Word(entry, kDescriptorCountAt) && next <= entry.size(); i++) {
        const Bytes descriptor =
            entry.subspan(kDescriptorsAt + i * kDescriptorBytes, kDescriptorBytes);
        const size_t pageBytes = Begins(descriptor, "desc") ? kPage : 0;
        if (next + pageBytes > entry.size() || !visit(descriptor, entry.subspan(next, pageBytes))) {
            return false;
        }
        next += pageBytes;
    }
    return next == entry.size();
}

// `from` reaches once around the ring. Empty when no sound entry begins there.
Bytes EntryAt(Bytes from, const VhdxGuid& guid) {
    const uint32_t length = Word(from, kLengthAt);
    if (!Begins(from, "loge") || LoadLittleEndian<VhdxGuid>(&from[kGuidAt]) != guid ||
        length < kPage || length > from.size()) {
        return {};
    }
    const Bytes entry = from.first(length);
    const uint64_t sequence = Long(entry, kSequenceAt);
    const bool isSound = ForEachDescriptor(entry, [sequence](Bytes descriptor, Bytes page) {
        const uint64_t offset = Long(descriptor, kFileOffsetAt);
        const uint64_t bytes = page.empty() ? Long(descriptor, kZeroLengthAt) : kPage;
        // Offsets and lengths must be whole pages. Zero and Read depend on this, as they treat a
        // page as either replaced or zeroed as a whole.
        if (Long(descriptor, kDescriptorSequenceAt) != sequence || (offset | bytes) % kPage != 0 ||
            !RangeLiesWithin(offset, bytes, INT64_MAX)) {
            return false;
        }
        // A data page carries the sequence number in two parts, the high half after the signature
        // and the low half in its last four bytes. If either differs from the entry's, the page
        // wasn't written completely or is left from an earlier entry.
        return page.empty()
                   ? Begins(descriptor, "zero")
                   : Begins(page, "data") && (uint64_t{Word(page, kSequenceHighAt)} << 32 |
                                              Word(page, kPage - kTrailingBytes)) == sequence;
    });
    // The checksum comes last, as it has to go over the whole entry.
    return isSound && Vhdx_ChecksumMatches(entry) ? entry : Bytes();
}

// The entries to apply, the oldest first: of all runs with consecutive numbers that hold their own
// tail, the one that ends with the highest. `twice` is the ring two times, so that nothing wraps.
std::vector<Bytes> FindActiveSequence(Bytes twice, const VhdxGuid& guid) {
    const size_t ring = twice.size() / 2;
    std::vector<Bytes> active;
    // Continues after the run just found, or one page on if there was none. Sound entries are
    // whole pages long, so `start` stays on a page boundary.
    for (size_t start = 0, length; start < ring; start += std::max(length, kPage)) {
        std::vector<Bytes> run;
        // A run may pass the end of the ring into the second copy, but stops after one full turn,
        // so no entry is taken twice.
        for (length = 0; length < ring; length += run.back().size()) {
            const Bytes entry = EntryAt(twice.subspan(start + length, ring - length), guid);
            if (entry.empty() ||
                (!run.empty() && Long(entry, kSequenceAt) != Long(run.back(), kSequenceAt) + 1)) {
                break;
            }
            run.push_back(entry);
        }
        // The last entry names the offset in the ring where replay has to begin. The remainder
        // maps an entry in the second copy to its real place. Entries before the tail are dropped,
        // and a run without it is not usable.
        const auto tail = std::ranges::find_if(run, [&](Bytes entry) {
            return static_cast<size_t>(entry.data() - twice.data()) % ring ==
                   Word(run.back(), kTailAt);
        });
        if (tail != run.end() &&
            (active.empty() || Long(run.back(), kSequenceAt) > Long(active.back(), kSequenceAt))) {
            active.assign(tail, run.end());
        }
    }
    return active;
}

}  // namespace

bool Vhdx_ChecksumMatches(std::span<const uint8_t> record) {
    constexpr uint32_t kZero = 0;
    // The checksum field counts as four zero bytes, so the sum is built from three parts: what
    // precedes the field, the zeros, and the rest. The record must have at least 8 bytes.
    const Bytes rest = record.subspan(kChecksumAt + sizeof kZero);
    uint32_t crc = Crc32c_Update(0, record.data(), kChecksumAt);
    crc = Crc32c_Update(crc, &kZero, sizeof kZero);
    return Crc32c_Update(crc, rest.data(), rest.size()) == Word(record, kChecksumAt);
}

DiskLibError VhdxOverlay::Replay(const VhdxGuid& guid, uint64_t logOffset, uint32_t logBytes) {
    if (guid == VhdxGuid{}) {
        return DISKLIB_SUCCESS;
    }
    std::vector<uint8_t> twice;
    DiskLibError error = DISKLIB_INVALIDDISK;
    // These values come from the header and are checked before memory is allocated for them. A
    // length of 0 passes, but then no entry is found and the image is reported as needing repair.
    if (logBytes % kPage == 0 && logBytes <= kMaxLogBytes &&
        RangeLiesWithin(logOffset, logBytes, fileBytes_)) {
        twice.resize(2 * size_t{logBytes});
        error = ExtentFile_Read(file_, twice.data(), logBytes, logOffset);
        std::copy_n(twice.begin(), logBytes, twice.begin() + logBytes);
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-Vhdx: Could not read the log.\n");
        return error;
    }
    const std::vector<Bytes> active = FindActiveSequence(twice, guid);
    if (active.empty()) {
        Log("DISKLIB-Vhdx: Could not find an active sequence in the log.\n");
        return DISKLIB_NEEDSREPAIR;
    }
    // The newest entry tells how large the file was at least when it was written. A shorter file
    // has lost data that the log can't bring back.
    if (fileBytes_ < Long(active.back(), kFlushedSizeAt)) {
        Log("DISKLIB-Vhdx: File has been truncated.\n");
        return DISKLIB_NEEDSREPAIR;
    }
    // The end never falls below the real size, so a smaller size in the log doesn't hide any of
    // the file.
    endBytes_ = std::clamp<uint64_t>(Long(active.back(), kLastSizeAt), fileBytes_, INT64_MAX);
    // Later entries replace what earlier ones did to the same pages, hence the order.
    for (const Bytes entry : active) {
        Apply(entry);
    }
    if (pages_.empty() && zeros_.empty()) {
        Log("DISKLIB-Vhdx: Zero log entry count.\n");
    }
    return DISKLIB_SUCCESS;
}

void VhdxOverlay::Apply(std::span<const uint8_t> entry) {
    ForEachDescriptor(entry, [this](Bytes descriptor, Bytes stored) {
        const uint64_t offset = Long(descriptor, kFileOffsetAt);
        if (stored.empty()) {
            Zero(offset, offset + Long(descriptor, kZeroLengthAt));
            return true;
        }
        Page& page = pages_[offset];
        std::ranges::copy(stored, page.begin());
        // The signature and sequence number took the place of 12 bytes of the page's real content,
        // 8 at the front and 4 at the end. The descriptor holds those, and they are put back here.
        std::ranges::copy(descriptor.subspan(kLeadingAt, kLeadingBytes), page.begin());
        std::ranges::copy(descriptor.subspan(kTrailingAt, kTrailingBytes),
                          page.end() - kTrailingBytes);
        return true;
    });
}

void VhdxOverlay::Zero(uint64_t offset, uint64_t end) {
    // Drops older pages in the range, because Read looks at pages first and would return them
    // instead of zeros. A page logged later is added again and wins.
    pages_.erase(pages_.lower_bound(offset), pages_.lower_bound(end));
    auto range = zeros_.upper_bound(end);
    // Merges all ranges that overlap or touch the new one, so the map's ranges stay apart and
    // IsZeroed needs to look at one only. With 0 to 8192 present, adding 8192 to 12288 leaves a
    // single range, 0 to 12288.
    while (range != zeros_.begin() && std::prev(range)->second >= offset) {
        --range;
        offset = std::min(offset, range->first);
        end = std::max(end, range->second);
        range = zeros_.erase(range);
    }
    zeros_.emplace(offset, end);
}

bool VhdxOverlay::IsZeroed(uint64_t offset) const {
    const auto next = zeros_.upper_bound(offset);
    // The second case covers the part by which the log makes the file longer, where there is
    // nothing to read.
    return (next != zeros_.begin() && offset < std::prev(next)->second) ||
           (offset >= fileBytes_ && offset < endBytes_);
}

DiskLibError VhdxOverlay::Read(void* buffer, size_t bytes, uint64_t offset) const {
    for (auto* next = static_cast<uint8_t*>(buffer); bytes > 0;) {
        const size_t skip = offset % kPage;
        // Goes up to the next page boundary at most, so each step lies in one page. Reading 6000
        // bytes from offset 4000 takes steps of 96, 4096 and 1808.
        const size_t length = std::min(bytes, kPage - skip);
        if (const auto page = pages_.find(offset - skip); page != pages_.end()) {
            memcpy(next, &page->second[skip], length);
        } else if (IsZeroed(offset)) {
            memset(next, 0, length);
        } else if (const DiskLibError error = ExtentFile_Read(file_, next, length, offset);
                   DiskLib_Failed(error)) {
            return error;
        }
        next += length;
        offset += length;
        bytes -= length;
    }
    return DISKLIB_SUCCESS;
}
