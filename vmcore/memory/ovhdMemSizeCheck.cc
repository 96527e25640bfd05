// Watches the process's own memory: text, static data, stacks and heap against what the overhead
// model reserved for them. Main thread, but for the record of the heap's growth.
#include <link.h>
#include <malloc.h>

#include <algorithm>
#include <cstdint>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/thread/vthread.h"
#include "vmcore/memory/ovhdMemInt.h"

namespace {

constexpr int64_t kPeriodUs = 20'000'000;

struct Usage {  // pages
    uint64_t text = 0;
    uint64_t data = 0;
};

bool enabled;
// Highest sum of static data, stacks and heap seen by a check. It starts at zero, so the first
// check writes its figures even if all limits are kept.
uint64_t largestTotal;

// Rounds up: 4,097 bytes are 2 pages, 0 bytes are none.
uint64_t PagesOf(uint64_t bytes) { return (bytes + kPageSize - 1) / kPageSize; }

// The last writable and the last other segment that are loaded.
int AddObject(dl_phdr_info* object, size_t, void* usage) {
    uint64_t text = 0;
    uint64_t data = 0;
    for (int i = 0; i < object->dlpi_phnum; i++) {
        const ElfW(Phdr)& segment = object->dlpi_phdr[i];
        // An empty segment has no last byte; the subtraction below would land before its start.
        if (segment.p_type != PT_LOAD || segment.p_memsz == 0) {
            continue;
        }
        const uint64_t start = object->dlpi_addr + segment.p_vaddr;
        // Counts the pages touched, not the size rounded up: 0x20 bytes from 0x1ff0 end at 0x200f
        // and touch pages 1 and 2, so they count as 2.
        const uint64_t last = start + segment.p_memsz - 1;
        ((segment.p_flags & PF_W) != 0 ? data : text) = last / kPageSize - start / kPageSize + 1;
    }
    // Adds to the sums of the objects visited before. Returning 0 makes dl_iterate_phdr go on to
    // the next one.
    static_cast<Usage*>(usage)->text += text;
    static_cast<Usage*>(usage)->data += data;
    return 0;
}

// Adds up the current reservations, not those admitted at power-on. Kinds other than these three
// are no part of what the check measures.
Usage SumReservations(uint64_t* heap) {
    Usage limits;
    *heap = 0;
    OvhdMem_ForEachCategory(UINT32_MAX, [&](int, const OvhdMemCategory& category) {
        switch (category.kind) {
            case OvhdMemKind::Text:
                limits.text += category.reserved;
                break;
            case OvhdMemKind::Static:
                limits.data += category.reserved;
                break;
            case OvhdMemKind::Heap:
                *heap += category.reserved;
                break;
            default:
                break;
        }
    });
    return limits;
}

// Pages, whole megabytes and tenths of them.
#define MB_U(pages)                                                     \
    static_cast<unsigned>(pages), static_cast<unsigned>((pages) / 256), \
        static_cast<unsigned>((pages) % 256 * 5 / 128)
// Both macros expand to three arguments for "%u(%u.%uMB)" or its long form and evaluate theirs
// three times. A megabyte has 256 pages, and a rest r gives r * 10 / 256 tenths, shortened to 5 /
// 128: 300 pages print as 300(1.1MB).
#define MB_LU(pages)                                                              \
    static_cast<unsigned long>(pages), static_cast<unsigned long>((pages) / 256), \
        static_cast<unsigned long>((pages) % 256 * 5 / 128)

// Silent while the total sets no new record and every limit is kept; an exceeded limit is reported
// again at each check.
void SizeCheck(void*) {
    if (!enabled) {
        return;
    }
    uint64_t heapLimit;
    const Usage limits = SumReservations(&heapLimit);

    Usage objects;
    dl_iterate_phdr(AddObject, &objects);
    const struct mallinfo2 heapInfo = mallinfo2();
    const uint64_t stacks = PagesOf(static_cast<uint64_t>(VThread_TotalStackSize()));
    // Stacks count with static data because the reservations of kind Static cover both.
    const uint64_t data = stacks + objects.data;
    // The arena is what malloc got by growing its heap, hblkhd what it mapped separately for large
    // blocks; neither contains the other.
    const uint64_t heap = PagesOf(heapInfo.arena + heapInfo.hblkhd);
    // Text is left out of the total and compared only with its own limit.
    const uint64_t total = data + heap;

    if (total > largestTotal || objects.text > limits.text || data > limits.data ||
        heap > heapLimit || OvhdMem_LimitsExceeded()) {
        const char* const name = "OvhdMemQev_SizeCheck";
        Log("%s limits: ovhdText=%u(%u.%uMB) ovhdStatic=%u(%u.%uMB) ovhdMalloc=%u(%u.%uMB)\n", name,
            MB_U(limits.text), MB_U(limits.data), MB_U(heapLimit));
        Log("%s usage: ovhdText=%u(%u.%uMB) ovhdStatic=%u(%u.%uMB) ovhdMalloc=%u(%u.%uMB)\n", name,
            MB_U(objects.text), MB_U(data), MB_U(heap));
        Log("%s: total=%u(%u.%uMB) arena=%lu(%lu.%luMB) maps=%lu(%lu.%luMB) stacks=%u(%u.%uMB) "
            "data=%u(%u.%uMB)\n",
            name, MB_U(total), MB_LU(PagesOf(heapInfo.arena)), MB_LU(PagesOf(heapInfo.hblkhd)),
            MB_U(stacks), MB_U(objects.data));
        Log("%s: malloc used=%u (%u pgs) free=%u (%u pgs) tot=%u (%u pgs)\n", name,
            static_cast<unsigned>(heapInfo.uordblks),
            static_cast<unsigned>(PagesOf(heapInfo.uordblks)),
            static_cast<unsigned>(heapInfo.fordblks),
            static_cast<unsigned>(PagesOf(heapInfo.fordblks)),
            static_cast<unsigned>(heapInfo.arena), static_cast<unsigned>(PagesOf(heapInfo.arena)));
    }
    // Must follow the comparison above, or no total would ever be a new record.
    largestTotal = std::max(largestTotal, total);
}

}  // namespace

// The setting is read here once; a later change has no effect on a timer that is already
// registered or was not asked for.
void OvhdMemSizeCheckStart() {
    enabled = true;
    if (ConfigDB_GetBool(false, "sched.overhead.qev.verify")) {
        VERIFY(Poll_CallbackRTime(SizeCheck, nullptr, kPeriodUs, true, nullptr) == PollSuccess);
    }
}

// The timer callback looks at this flag first and returns when it is false.
void OvhdMemSizeCheckStop() { enabled = false; }
