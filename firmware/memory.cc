// The machine's RAM. See memory.h.
#include "firmware/memory.h"

#include "firmware/platform.h"

namespace {

// An entry of the process's table:
//
//   offset  size  meaning
//   0       1     flags
//   1       1     NUMA node
//   0       8     from bit 20: start
//   8       8     from bit 17: end
constexpr uint32_t kEntryBytes = 16;
constexpr uint32_t kMaxEntries = 512;
constexpr uint8_t kEntryPresent = 0x20;
constexpr uint8_t kEntryValid = 0x80;
constexpr uint8_t kNoNode = 0xFF;
constexpr uint64_t kStartMask = ~uint64_t{MiB - 1};
constexpr uint64_t kEndMask = ~uint64_t{128 * KiB - 1};

constexpr uint32_t kE820RAM = 1;
constexpr uint32_t kE820Reserved = 2;
constexpr uint32_t kBIOSSegments = 0xE0000;

struct Span {
    uint64_t start;
    uint64_t end;
};

// RAM from 1 MiB on is one span below the devices, and those above 4 GiB.
uint32_t lowEnd;
uint32_t lowTop;  // the BIOS has taken from here to lowEnd
List<Span, 8> highSpans;
List<E820Entry, 16> map;

uint64_t ReadTable64(uint32_t offset) {
    return ExtCfg_Read32(EXTCFG_MEMORY_RANGES + offset) |
           uint64_t{ExtCfg_Read32(EXTCFG_MEMORY_RANGES + offset + 4)} << 32;
}

// In rising order. RAM between 3 and 4 GiB is left out: the devices lie there.
void AddRAM(uint64_t start, uint64_t end) {
    if (start < kPCIMemoryStart) {
        lowEnd = Min<uint64_t>(end, kPCIMemoryStart);
    }
    if (end <= 4 * GiB) {
        return;
    }
    if (highSpans.Size() != 0 && highSpans.end()[-1].end == start) {
        highSpans.end()[-1].end = end;
    } else {
        highSpans.Add({start < 4 * GiB ? 4 * GiB : start, end});
    }
}

void AddToMap(uint64_t start, uint64_t end, uint32_t type) { map.Add({start, end - start, type}); }

}  // namespace

bool Memory_GetRange(uint32_t index, MemoryRange* range) {
    const uint64_t first = index < kMaxEntries ? ReadTable64(index * kEntryBytes) : 0;
    const uint8_t flags = first;
    const uint8_t node = first >> 8;
    if (!(flags & kEntryValid)) {
        return false;
    }
    *range = {.start = first & kStartMask,
              .end = ReadTable64(index * kEntryBytes + 8) & kEndMask,
              .node = node == kNoNode ? uint8_t{0} : node,
              .present = (flags & kEntryPresent) != 0,
              .isDevice = flags != (kEntryValid | kEntryPresent)};
    return true;
}

void Memory_Init() {
    MemoryRange range;
    for (uint32_t i = 0; Memory_GetRange(i, &range); i++) {
        if (range.present) {
            AddRAM(range.start, range.end);
        }
    }
    if (lowEnd == 0) {
        // This size counts the hole below 4 GiB in.
        AddRAM(0, uint64_t{Backdoor_Call(BACKDOOR_MEMORY_SIZE).eax} * MiB);
    }
    lowTop = lowEnd;
}

uint8_t* Memory_Allocate(uint32_t bytes, uint32_t alignment) {
    lowTop = (lowTop - bytes) & -alignment;
    return static_cast<uint8_t*>(memset(Pointer(lowTop), 0, bytes));
}

uint32_t Memory_GetLowTop() { return lowTop & -kPageSize; }

size_t Memory_GetMap(const E820Entry** entries) {
    map.Clear();
    // Boot loaders lower the size of base memory to keep something resident.
    const uint32_t baseEnd = Min(*Pointer<uint16_t>(kBDAMemoryKiB) * KiB, kExtendedBDA);
    AddToMap(0, baseEnd, kE820RAM);
    AddToMap(baseEnd, kExtendedBDA + KiB, kE820Reserved);
    AddToMap(kBIOSSegments, MiB, kE820Reserved);
    AddToMap(MiB, Memory_GetLowTop(), kE820RAM);
    AddToMap(Memory_GetLowTop(), lowEnd, kE820Reserved);
    AddToMap(kPCIeConfigWindow, 4 * GiB, kE820Reserved);
    for (const Span& span : highSpans) {
        AddToMap(span.start, span.end, kE820RAM);
    }
    *entries = map.begin();
    return map.Size();
}
