/*
 * Turns the size of a host's memory into limits for a virtual machine. The size is kept in pages;
 * from it come a rounded size in MB, a minimum in three steps and a maximum, which is what the
 * host's reserve leaves over. The arithmetic stands apart from the query of the host, so it also
 * works for sizes that a caller makes up.
 */
#include "lib/defaults/memDefaults.h"

#include <algorithm>

#include "lib/misc/host/hostinfo.h"

namespace {

constexpr uint64_t kPagesPerMB = 256;
constexpr uint64_t kMinHostReservePages = 128 * kPagesPerMB;

// 0 when the host doesn't tell.
uint64_t HostPages() {
    // A failure is kept too: a host that didn't answer the first time counts as unknown from then
    // on.
    static const uint64_t pages = [] {
        uint64_t minimum;
        uint64_t total;
        return Hostinfo_GetMemoryInfoInPages(&minimum, &total, nullptr) ? total : 0;
    }();
    return pages;
}

// A multiple of 4.
uint32_t HostMB(uint64_t pages) {
    // Because of the added 1, a size 2 above a multiple of 4 rounds up: 510 gives 511 and then
    // 512, while 800 gives 801 and goes back to 800.
    const auto mb = static_cast<uint32_t>(pages / kPagesPerMB + 1);
    return mb % 4 == 3 ? mb + 1 : mb - mb % 4;
}

}  // namespace

MemDefaults MemDefaults_ForHostPages(uint64_t pages) {
    const uint32_t hostMB = HostMB(pages);
    // The host keeps an eighth of its memory for itself.
    const uint64_t reserve = std::max(pages / 8, kMinHostReservePages);
    // The comparison keeps the unsigned subtraction from wrapping: at 64 MB the reserve is 128 MB,
    // and the result is 0.
    const auto maxMB = static_cast<uint32_t>(pages > reserve ? (pages - reserve) / kPagesPerMB : 0);
    return {
        .hostMB = hostMB,
        .minReservedMB = hostMB <= 511   ? 32u
                         : hostMB < 1024 ? 64u
                                         : 128u,
        .maxReservedMB = maxMB,
        .recommendedMB = maxMB,
    };
}

bool MemDefaults_GetHostMemoryLimits(MemDefaults* limits) {
    // An unknown size gives limits of 0 throughout; the calculation would still name a minimum of
    // 32 MB for 0 pages.
    const uint64_t pages = HostPages();
    *limits = pages == 0 ? MemDefaults{} : MemDefaults_ForHostPages(pages);
    return pages != 0;
}
