// REP INS and REP OUTS as one transfer, for ports whose commands take a whole buffer at once: the
// backdoor's high-bandwidth port, and those of devices that ask for it. KVM would deliver the
// string in pieces.
//
// The transfer bypasses the processor, and so must not reach anything that the instruction
// couldn't. It ends before the first page that isn't main memory, or whose access would fault or
// change the page tables: guests touch their buffers first. The instruction then goes on with the
// rest.
#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "monitor/devices/access.h"
#include "monitor/vcpu.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/x86Bits.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

// ---- Linear addresses --------------------------------------------------------------------------

constexpr uint32_t kCR0Protected = 1 << 0;
constexpr uint32_t kCR0Paging = 1u << 31;
constexpr uint32_t kCR4LargePages = 1 << 4;
constexpr uint32_t kCR4PAE = 1 << 5;
constexpr uint32_t kCR4FiveLevels = 1 << 12;
constexpr uint32_t kCR4SMAP = 1 << 21;
constexpr uint32_t kCR4ProtectionKeys = 1 << 22;
constexpr uint64_t kFlagDirection = 1 << 10;
constexpr uint64_t kFlagAlignmentCheck = 1 << 18;

constexpr uint64_t kPresent = 1 << 0;
constexpr uint64_t kWritable = 1 << 1;
constexpr uint64_t kUser = 1 << 2;
constexpr uint64_t kAccessed = 1 << 5;
constexpr uint64_t kDirty = 1 << 6;
constexpr uint64_t kLarge = 1 << 7;
constexpr uint64_t kFrame = 0x000FFFFFFFFFF000;
constexpr uint64_t kProtectionKey = uint64_t{0xF} << 59;

enum class Use { Fetch, Read, Write };

bool IsMainMemory(uint64_t address) {
    return MonitorMemory_Find(address).region == kPhysMemMainMemory;
}

// The entry of a page, and the rights that all levels above it grant, too.
bool Permits(const VCPUContext& cpu, uint64_t entry, uint64_t rights, Use use) {
    const bool isUserPage = (rights & kUser) != 0;
    const bool isGuarded = cpu.privilegeLevel != 3 && (cpu.cr4 & kCR4SMAP) != 0 &&
                           (cpu.systemFlags & kFlagAlignmentCheck) == 0;
    const bool hasKey = (cpu.cr4 & kCR4ProtectionKeys) != 0 && (entry & kProtectionKey) != 0;
    return use == Use::Fetch ||  // the processor has just done so
           ((isUserPage ? !isGuarded && !hasKey : cpu.privilegeLevel != 3) &&
            (use == Use::Read || ((rights & kWritable) != 0 && (entry & kDirty) != 0)));
}

std::optional<uint64_t> Translate(const VCPUContext& cpu, uint64_t linear, Use use) {
    const bool isLong = (cpu.efer & kEferLMA) != 0;
    if (cpu.codeSize != sizeof(uint64_t)) {
        linear &= UINT32_MAX;
    }
    if ((cpu.cr0 & kCR0Paging) == 0) {
        return linear;
    }
    const bool isWide = (cpu.cr4 & kCR4PAE) != 0;
    const size_t entryBytes = isWide ? sizeof(uint64_t) : sizeof(uint32_t);
    const unsigned indexBits = isWide ? 9 : 10;
    const unsigned levels = isLong ? ((cpu.cr4 & kCR4FiveLevels) != 0 ? 5 : 4) : isWide ? 3 : 2;
    unsigned shift = kPageShift + levels * indexBits;
    if (const int64_t top = static_cast<int64_t>(linear) >> (shift - 1);
        isLong && top != 0 && top != -1) {
        return {};  // not canonical
    }
    constexpr uint64_t kPointerTableAlignment = 32;
    uint64_t table = levels == 3 ? cpu.cr3 & ~(kPointerTableAlignment - 1) : cpu.cr3 & kFrame;
    uint64_t rights = kWritable | kUser;
    for (unsigned level = levels;; level--) {
        shift -= indexBits;
        const uint64_t place = table + (linear >> shift) % (1u << indexBits) * entryBytes;
        uint64_t entry = 0;
        if (IsMainMemory(place)) {
            PhysMem_Read(place, &entry, entryBytes, 0, PHYSMEM_REQUESTER_CPU);
        }
        if (levels == 3 && level == 3) {  // these four entries have no rights
            entry = (entry | kWritable | kUser | kAccessed) & ~kLarge;
        }
        if ((entry & kPresent) == 0 || (entry & kAccessed) == 0) {
            return {};
        }
        rights &= entry;
        if (level == 1 || ((entry & kLarge) != 0 && (isWide || (cpu.cr4 & kCR4LargePages) != 0))) {
            const uint64_t within = (uint64_t{1} << shift) - 1;
            // In a page of 4 MiB the bits above the first tell the address beyond 4 GiB.
            const bool isHigh = !isWide && (entry & within) >> (kPageShift + 1) != 0;
            return !isHigh && Permits(cpu, entry, rights, use)
                       ? std::optional((entry & kFrame & ~within) | (linear & within))
                       : std::nullopt;
        }
        table = entry & kFrame;
    }
}

// ---- The instruction ---------------------------------------------------------------------------

uint64_t BaseOf(const VCPUContext& cpu, int segment) {
    return cpu.codeSize == sizeof(uint64_t) ? 0 : cpu.segments[segment].base;
}

// The bits that count of its registers. Empty when the virtual CPU isn't at a repeated INS or
// OUTS in its usual segment.
std::optional<uint64_t> DecodeAddressMask(const VCPUContext& cpu, bool isWrite) {
    enum : uint8_t {
        OPERAND_SIZE = 0x66,
        ADDRESS_SIZE = 0x67,
        INSB = 0x6C,
        OUTSB = 0x6E,
        REP = 0xF3
    };
    constexpr uint64_t kLongestInstruction = 15;
    bool repeats = false;
    unsigned addressBytes = cpu.codeSize;
    for (uint64_t i = 0; i < kLongestInstruction; i++) {
        const auto address =
            Translate(cpu, BaseOf(cpu, VCPU_CS) + cpu.instructionPointer + i, Use::Fetch);
        uint8_t byte = 0;
        if (address) {
            PhysMem_Read(*address, &byte, 1, 0, PHYSMEM_REQUESTER_CPU);
        }
        if (byte == REP) {
            repeats = true;
        } else if (byte == ADDRESS_SIZE) {
            addressBytes = cpu.codeSize == sizeof(uint32_t) ? sizeof(uint16_t) : sizeof(uint32_t);
        } else if (byte != OPERAND_SIZE) {  // the lowest bit of the opcode is for wider elements
            return repeats && (byte & ~1) == (isWrite ? OUTSB : INSB)
                       ? std::optional(UINT64_MAX >> (64 - 8 * addressBytes))
                       : std::nullopt;
        }
    }
    return {};
}

// How many bytes from `offset` on lie within the segment, without the offset wrapping around.
uint64_t RoomOf(const VCPUContext& cpu, int segment, uint64_t offset, uint64_t mask, Use use) {
    constexpr uint16_t kSegmentWritable = 1 << 1;
    constexpr uint16_t kExpandsDownOrCode = 3 << 2;
    constexpr uint16_t kSegmentPresent = 1 << 7;
    const VCPUSegmentCache& cache = cpu.segments[segment];
    uint64_t last = mask;
    if (cpu.codeSize != sizeof(uint64_t)) {
        const uint16_t needed = kSegmentPresent | (use == Use::Write ? kSegmentWritable : 0);
        if ((cpu.cr0 & kCR0Protected) != 0 &&
            (cache.rights & (needed | kExpandsDownOrCode)) != needed) {
            return 0;
        }
        last = std::min<uint64_t>(last, cache.limit);
    }
    return offset > last ? 0 : std::min(last - offset, uint64_t{UINT32_MAX}) + 1;
}

}  // namespace

bool MonitorPortString_Serve(MonitorVCPU* vcpu) {
    const auto io = vcpu->run->io;
    uint8_t* const data = reinterpret_cast<uint8_t*>(vcpu->run) + io.data_offset;
    const bool isWrite = io.direction == KVM_EXIT_IO_OUT;
    if (vcpu->registersShared) {
        return false;  // the rest of an earlier exit
    }
    MonitorRegisters_Share(vcpu);
    MonitorRegisters_ShareSystem(vcpu);
    VCPUContext& cpu = *vcpu->registers;
    const std::optional<uint64_t> mask = DecodeAddressMask(cpu, isWrite);
    if (!mask || (vcpu->run->s.regs.regs.rflags & kFlagDirection) != 0) {
        return false;
    }

    // OUTS has stepped over the elements of this exit already; INS does when it has got them.
    const uint64_t stepped = isWrite ? io.count : 0;
    const int segment = isWrite ? VCPU_DS : VCPU_ES;
    const Use use = isWrite ? Use::Read : Use::Write;
    uint64_t& index = cpu.generalRegisters[isWrite ? VCPU_RSI : VCPU_RDI];
    uint64_t& left = cpu.generalRegisters[VCPU_RCX];
    const uint64_t offset = (index - stepped * io.size) & *mask;
    const uint64_t elements = std::min<uint64_t>(left & *mask, UINT32_MAX) + stepped;
    const uint64_t wanted = std::min(elements * io.size, RoomOf(cpu, segment, offset, *mask, use));

    const uint64_t start = BaseOf(cpu, segment) + offset;
    MonitorPortString string = {.port = io.port,
                                .size = io.size,
                                .isWrite = isWrite,
                                .offset = static_cast<uint32_t>(start % kPageSize)};
    std::vector<uint64_t> addresses;  // of the string's bytes in each page
    uint64_t bytes = 0;
    while (bytes < wanted && string.pages.size() < kMonitorPortStringPages) {
        const std::optional<uint64_t> address = Translate(cpu, start + bytes, use);
        const MonitorMemoryPlace place =
            address ? MonitorMemory_Find(*address) : MonitorMemoryPlace{};
        if (place.region != kPhysMemMainMemory || (!isWrite && place.isReadOnly)) {
            break;
        }
        addresses.push_back(*address);
        string.pages.push_back(PhysMem_BPN(place.region, place.offset >> kPageShift));
        bytes += kPageSize - *address % kPageSize;
    }
    string.count = static_cast<uint32_t>(std::min(bytes, wanted) / io.size);
    const size_t exitBytes = size_t{io.count} * io.size;
    if (string.count < io.count || exitBytes > kPageSize) {
        return false;
    }
    const auto readFirst = [&](uint8_t* to) {
        const size_t first = std::min<size_t>(exitBytes, kPageSize - string.offset);
        PhysMem_Read(addresses[0], to, first, 0, PHYSMEM_REQUESTER_CPU);
        if (first < exitBytes) {
            PhysMem_Read(addresses[1], to + first, exitBytes - first, 0, PHYSMEM_REQUESTER_CPU);
        }
    };
    if (isWrite) {  // the exit may be that of a plain OUT just before the instruction
        std::vector<uint8_t> expected(exitBytes);
        readFirst(expected.data());
        if (memcmp(expected.data(), data, exitBytes) != 0) {
            return false;
        }
    }
    if (!MonitorHalves_AccessPortString(vcpu, &vcpu->ports, string)) {
        return false;
    }
    if (!isWrite) {
        readFirst(data);  // KVM still stores the elements that it has asked for
    }
    // Like the processor, this keeps the upper bits only of 16-bit registers.
    const auto advance = [&](uint64_t* reg, uint64_t by) {
        *reg = (*mask == UINT16_MAX ? *reg & ~*mask : 0) | ((*reg + by) & *mask);
    };
    advance(&index, (string.count - stepped) * io.size);
    advance(&left, stepped - string.count);
    return true;
}
