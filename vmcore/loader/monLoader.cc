// Follows the loader header's entries. Per virtual CPU, the range of the first entry names the page
// tables that exist; all other entries fill those.
#include "vmcore/loader/monLoader.h"

#include <algorithm>
#include <cstring>

#include "lib/misc/page.h"

namespace {

constexpr int kMaxVCPUs = 2048;
constexpr uint64_t kMaxPage = uint64_t{1} << 52;
constexpr uint64_t kMaxMappedPages = uint64_t{1} << 32;
constexpr uint32_t kMaxTables = 32;

// Page table entries.
constexpr uint64_t kPresent = 0x1;
constexpr uint64_t kWritable = 0x2;
constexpr uint64_t kRightsMask =
    kPresent | kWritable | 0x4 | uint64_t{1} << 63;  // user, no-execute
constexpr uint64_t kMPNMask = 0x000ffffffffff000;

// What the entries' contents can be.
constexpr uint32_t kAllocateRange = 1;
constexpr uint32_t kImageContents = 2;  // also: as many pages as they take
constexpr uint32_t kSharedArea = 3;
constexpr uint32_t kSharedAreaMonitor = 4;

uint64_t PagesOf(uint64_t bytes) { return bytes / kPageSize + (bytes % kPageSize != 0); }

// The place in the tables of a level: 0 maps pages.
uint32_t IndexOf(uint64_t page, int level) {
    return static_cast<uint32_t>(page >> (9 * level)) & 511;
}

struct VCPULoader {
    int vcpu;
    uint64_t firstTable = 0;  // page / 512
    uint32_t numTables = 0;   // 0: no page tables yet
    uint64_t tables[kMaxTables];

    // Follows an entry of a table on the way to the page tables.
    MonLoaderStatus Follow(uint64_t table, uint32_t index, uint64_t flags, uint64_t* next) const {
        uint64_t entry;
        if (!MonLoaderCallout_GetPTE(table, index, vcpu, &entry)) {
            return MONLOADER_READ_ENTRY_FAILED;
        }
        *next = (entry & kMPNMask) / kPageSize;
        if (*next == kMonLoaderNoMPN || ((entry ^ flags) & kRightsMask) != 0) {
            return MONLOADER_PAGE_TABLE_MISMATCH;
        }
        return MonLoaderCallout_AddPageTableMPN(*next, vcpu) ? MONLOADER_OK
                                                             : MONLOADER_READ_ENTRY_FAILED;
    }

    MonLoaderStatus FindTables(const MonLoaderEntry& entry) {
        if (numTables != 0) {
            return MONLOADER_SECOND_PAGE_TABLE_RANGE;
        }
        const uint64_t last = entry.firstPage + entry.numPages - 1;
        const uint64_t count = last / 512 - entry.firstPage / 512 + 1;
        if (entry.firstPage >> 18 != last >> 18 || count > kMaxTables) {
            return MONLOADER_BAD_PAGE_TABLE_RANGE;
        }
        const uint64_t root = MonLoaderCallout_GetRootMPN(vcpu);
        if (root == kMonLoaderNoMPN || !MonLoaderCallout_AddPageTableMPN(root, vcpu)) {
            return MONLOADER_NO_ROOT;
        }
        uint64_t directory = root;
        for (const int level : {3, 2}) {
            const MonLoaderStatus status =
                Follow(directory, IndexOf(entry.firstPage, level), entry.flags, &directory);
            if (status != MONLOADER_OK) {
                return status;
            }
        }
        firstTable = entry.firstPage / 512;
        for (uint32_t table = 0; table < count; table++) {
            const uint32_t index = IndexOf(entry.firstPage + uint64_t{table} * 512, 1);
            uint64_t found;
            if (!MonLoaderCallout_GetPTE(directory, index, vcpu, &found)) {
                return MONLOADER_READ_ENTRY_FAILED;
            }
            tables[table] = kMonLoaderNoMPN;
            if ((found & kPresent) != 0) {
                const MonLoaderStatus status =
                    Follow(directory, index, entry.flags, &tables[table]);
                if (status != MONLOADER_OK) {
                    return status;
                }
            }
        }
        numTables = static_cast<uint32_t>(count);
        return MONLOADER_OK;
    }

    bool Covers(uint64_t page) const {
        return page / 512 >= firstTable && page / 512 - firstTable < numTables;
    }

    MonLoaderStatus Map(uint64_t page, uint64_t mpn, MonLoaderEntry* entry) const {
        const uint64_t table = Covers(page) ? tables[page / 512 - firstTable] : kMonLoaderNoMPN;
        if (table == kMonLoaderNoMPN ||
            !MonLoaderCallout_MapMPNInPTE(table, IndexOf(page, 0), entry->flags, mpn, vcpu)) {
            return MONLOADER_MAP_FAILED;
        }
        entry->pagesDone++;
        return MONLOADER_OK;
    }

    MonLoaderStatus Allocate(MonLoaderEntry* entry) const {
        uint64_t count = entry->numPages;
        if (entry->content == kImageContents) {
            count = PagesOf(entry->size);
            if (count == 0 || count > entry->numPages) {
                return MONLOADER_BAD_RANGE;
            }
        } else if (entry->content != kAllocateRange) {
            return MONLOADER_UNKNOWN_CONTENT;
        }
        MonLoaderStatus status = MONLOADER_OK;
        for (uint64_t page = 0; page < count && status == MONLOADER_OK; page++) {
            const uint64_t mpn = MonLoaderCallout_AllocPage(vcpu);
            status = mpn == kMonLoaderNoMPN ? MONLOADER_NO_PAGE
                     : !MonLoaderCallout_FillPage(0, mpn, vcpu)
                         ? MONLOADER_FILL_FAILED
                         : Map(entry->firstPage + page, mpn, entry);
        }
        return status;
    }

    MonLoaderStatus Copy(MonLoaderEntry* entry) const {
        if (entry->content != kImageContents) {
            return MONLOADER_UNKNOWN_CONTENT;
        }
        const uint64_t count = PagesOf(entry->size);
        if (count == 0 || count > entry->numPages) {
            return MONLOADER_BAD_RANGE;
        }
        MonLoaderStatus status = MONLOADER_OK;
        for (uint64_t page = 0; page < count && status == MONLOADER_OK; page++) {
            const uint64_t done = page * kPageSize;
            const uint64_t mpn = MonLoaderCallout_AllocPage(vcpu);
            if (mpn == kMonLoaderNoMPN) {
                return MONLOADER_NO_PAGE;
            }
            status = Map(entry->firstPage + page, mpn, entry);
            if (status == MONLOADER_OK &&
                !MonLoaderCallout_CopyFromBlob(
                    entry->offset + done, std::min(entry->size - done, kPageSize), mpn, vcpu)) {
                return MONLOADER_COPY_FAILED;
            }
        }
        return status;
    }

    MonLoaderStatus MapShared(MonLoaderEntry* entry) const {
        if (entry->numPages > kMaxMappedPages) {
            return MONLOADER_BAD_RANGE;
        }
        const auto lookUp = entry->content == kSharedArea ? MonLoaderCallout_SharedAreaMPN
                                                          : MonLoaderCallout_SharedAreaMPNClass5;
        for (uint64_t page = 0; page < entry->numPages; page++) {
            const uint64_t mpn = lookUp(entry->sharedClass, page, vcpu);
            if (mpn == kMonLoaderNoMPN) {
                return page == 0 ? MONLOADER_NOTHING_TO_MAP : MONLOADER_OK;
            }
            if (const MonLoaderStatus status = Map(entry->firstPage + page, mpn, entry);
                status != MONLOADER_OK) {
                return status;
            }
        }
        return MONLOADER_OK;
    }

    MonLoaderStatus MapImage(MonLoaderEntry* entry) const {
        if (entry->offset % kPageSize != 0 || entry->size % kPageSize != 0 ||
            (entry->flags & kWritable) != 0) {
            return MONLOADER_NOTHING_TO_MAP;
        }
        const uint64_t count = PagesOf(entry->size);
        if (count > entry->numPages) {
            return MONLOADER_BAD_RANGE;
        }
        MonLoaderStatus status = MONLOADER_OK;
        for (uint64_t page = 0; page < count && status == MONLOADER_OK; page++) {
            const uint64_t mpn = MonLoaderCallout_AllocZeroPage(vcpu);
            status = mpn == kMonLoaderNoMPN ? MONLOADER_NO_IMAGE_PAGE
                                            : Map(entry->firstPage + page, mpn, entry);
        }
        return status;
    }

    MonLoaderStatus Load(MonLoaderEntry* entry) {
        if (entry->numPages == 0 || entry->firstPage >= kMaxPage ||
            entry->numPages > kMaxPage - entry->firstPage) {
            return MONLOADER_BAD_RANGE;
        }
        switch (entry->type) {
            case MONLOADER_PAGE_TABLES:
                return FindTables(*entry);
            case MONLOADER_ALLOCATE:
                return Allocate(entry);
            case MONLOADER_COPY:
                return Copy(entry);
            case MONLOADER_MAP:
                return entry->content == kSharedArea || entry->content == kSharedAreaMonitor
                           ? MapShared(entry)
                       : entry->content == kImageContents ? MapImage(entry)
                                                          : MONLOADER_UNKNOWN_CONTENT;
            case 4:
            case 5:
            case 6:
            case 7:
                return MONLOADER_OK;
            default:
                return MONLOADER_UNKNOWN_TYPE;
        }
    }
};

bool Applies(const MonLoaderEntry& entry, int vcpu) {
    if (entry.firstVCPUOnly != 0 && vcpu != 0) {
        return false;
    }
    return (entry.conditional != 0) == MonLoaderCallout_ConditionHolds() ||
           (entry.conditional != 0 && entry.type == MONLOADER_PAGE_TABLES);
}

MonLoaderStatus LoadAll(const MonLoaderHeader& header, std::span<MonLoaderEntry> entries,
                        int numVCPUs, MonLoaderFailure* failure) {
    VCPULoader loader = {};
    for (int vcpu = 0; vcpu < numVCPUs; vcpu++) {
        loader = {.vcpu = vcpu};
        failure->vcpu = vcpu;
        for (size_t index = 0; index < entries.size(); index++) {
            failure->entry = static_cast<int>(index);
            if (!Applies(entries[index], vcpu)) {
                continue;
            }
            if (const MonLoaderStatus status = loader.Load(&entries[index]);
                status != MONLOADER_OK) {
                return status;
            }
        }
    }
    if (loader.numTables == 0) {
        return MONLOADER_NO_PAGE_TABLE_RANGE;
    }
    if (!loader.Covers(header.entryAddress / kPageSize) ||
        !loader.Covers(header.stackAddress / kPageSize)) {
        return MONLOADER_NO_IMAGE_PAGE;
    }
    return MonLoaderCallout_Validate(header.codeSelector, header.entryAddress, header.stackSelector,
                                     header.stackAddress)
               ? MONLOADER_OK
               : MONLOADER_NOT_VALID;
}

}  // namespace

std::span<MonLoaderEntry> MonLoader_GetEntries(std::span<std::byte> header) {
    MonLoaderHeader start;
    if (header.size() < sizeof start) {
        return {};
    }
    memcpy(&start, header.data(), sizeof start);
    const auto rest = header.subspan(sizeof start);
    // Packed records may lie anywhere.
    return {reinterpret_cast<MonLoaderEntry*>(rest.data()),
            std::min<size_t>(start.numEntries, rest.size() / sizeof(MonLoaderEntry))};
}

MonLoaderStatus MonLoader_Run(std::span<std::byte> header, int numVCPUs,
                              MonLoaderFailure* failure) {
    MonLoaderFailure unused;
    failure = failure ? failure : &unused;
    *failure = {.entry = -1, .vcpu = 0};
    if (numVCPUs > kMaxVCPUs) {
        return MONLOADER_TOO_MANY_VCPUS;
    }
    MonLoaderHeader start = {};
    memcpy(&start, header.data(), std::min(header.size(), sizeof start));
    if (start.magic != kMonLoaderMagic) {
        return MONLOADER_BAD_MAGIC;
    }
    const std::span<MonLoaderEntry> entries = MonLoader_GetEntries(header);
    if (entries.empty()) {
        return MONLOADER_NO_ENTRIES;
    }
    const MonLoaderStatus status = MonLoaderCallout_Init()
                                       ? LoadAll(start, entries, numVCPUs, failure)
                                       : MONLOADER_INIT_FAILED;
    MonLoaderCallout_Cleanup();
    return status;
}
