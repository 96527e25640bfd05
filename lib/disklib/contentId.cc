// Drawing content ids and key ids.
#include "lib/disklib/contentId.h"

#include <x86intrin.h>

#include "lib/log/log.h"
#include "lib/misc/random.h"
#include "lib/string/str.h"

namespace {

uint32_t FromClock() {
    const uint64_t ticks = __rdtsc();
    // The shift binds tighter than the xor: the upper half of the counter is folded into the lower
    // one before the cut to 32 bits.
    return static_cast<uint32_t>(ticks ^ ticks >> 32);
}

}  // namespace

uint32_t DiskLibGenerateId(uint32_t previous) {
    uint32_t id;
    do {
        id = FromClock();
    } while (id == 0 || id == DISKLIB_CID_NO_PARENT || id == DISKLIB_CID_NEW_DISK ||
             id == previous);
    return id;
}

std::string DiskLibGenerateLongContentID(uint32_t cid) {
    uint32_t words[3];
    if (!Random_Crypto(sizeof words, words)) {
        Warning("%s: Random_Crypto() failed\n", __func__);
        for (uint32_t& word : words) {
            // Without random bytes the clock fills the words, so drawing an id goes on instead of
            // failing.
            word = FromClock();
        }
    }
    return Str_AsprintfOrPanic("%08x%08x%08x%08x", words[0], words[1], words[2], cid);
}
