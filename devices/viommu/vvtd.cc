// Intel's IOMMU (VT-d), as the process's devices meet it: the guest's tables for their addresses
// and interrupts, faults, protected memory, and what checkpoints save.
//
// Translation runs on whatever thread a device works on, against tables that the guest may change
// at any time: every entry is read once.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>
#include <mutex>
#include <optional>

#include "devices/chipset/extCfg.h"
#include "devices/pci/pci.h"
#include "devices/viommu/viommuInt.h"
#include "devices/viommu/vvtdShared.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/deviceCensus.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/sharedCallbacks.h"

namespace {

// Answers what a device asks before it touches guest memory or sends an interrupt. VVTD_Create
// fills viommuOps; DMA then arrives at VVTD_TranslateDMA, which picks legacy or scalable mode by
// the root table register, finds the requester's entry and ends in Walk or Identity. Interrupts
// arrive at VVTD_RemapMSI, which looks up one table entry and rewrites the message. Refusals that
// are to be reported meet in Record, which holds one fault until the guest takes it. Registers,
// cached contexts and drain counts are shared with the monitor, so reset and restore also have to
// bring the memory code's flags into line.
constexpr uint64_t kOffsetInPage = kPageSize - 1;

// ---- Registers ---------------------------------------------------------------------------------

constexpr uint32_t kVersion = 0x10;
constexpr uint32_t kFaultEventMasked = 1u << 31;  // of the fault event control
constexpr uint32_t kFaultEventPending = 1u << 30;
constexpr uint32_t kFaultPending = 0x2;  // of the fault status: the record holds a fault
constexpr uint32_t kFaultOverflowOrPending = 0x3;
// Marks the record as taken. While it is set, Record drops further faults.
constexpr uint64_t kFaultRecorded = uint64_t{1} << 63;  // of the record's high word
constexpr uint64_t kFaultWasRead = uint64_t{1} << 62;
constexpr uint64_t kFaultHasPASID = uint64_t{1} << 31;

// One fault record at 0xF00, 256 domains, tables of 4 levels, page-selective invalidation.
constexpr uint64_t kCapability = 0xF0000000 | 0x3F008000000402;
// The field holds the number of address bits less one: 40 bits are stored as 39 << 16.
constexpr int kCapabilityWidthShift = 16;
constexpr uint64_t kCapabilityCachingMode = 0x80;
constexpr uint64_t kCapabilityProtectedMemory = 0x60;
constexpr uint64_t kCapabilityDraining = 0xC0000000000000;
constexpr uint64_t kExtendedCapability = 0xF0F15F;
constexpr uint64_t kExtendedCapabilitySVM = 0x17801000000;

// Bits 12 to 51. It strips the flags below and above from a table entry or a register that holds a
// page address.
constexpr uint64_t kAddressMask = 0xFFFFFFFFFF000;
constexpr uint64_t kRootTableScalable = 1 << 11;
constexpr uint64_t kInterruptTableSize = 0xF;
constexpr uint64_t kInterruptTableExtended = 1 << 11;  // 32-bit destinations

// The guest reads these numbers from bits 32 to 39 of the fault record, so they are fixed by VT-d
// and can't be renumbered.
enum FaultReason : uint8_t {
    FAULT_ROOT_NOT_PRESENT = 0x1,
    FAULT_CONTEXT_NOT_PRESENT = 0x2,
    FAULT_CONTEXT_INVALID = 0x3,
    FAULT_NOT_WRITABLE = 0x5,
    FAULT_NOT_READABLE = 0x6,
    FAULT_NEXT_TABLE = 0x7,
    FAULT_FIRST_TABLE = 0x9,
    FAULT_CONTEXT_RESERVED = 0xB,
    FAULT_PAGE = 0xC,
    FAULT_PASID_PASS_THROUGH = 0xD,
    FAULT_PASID_DISABLED = 0x10,
    FAULT_PASID_TOO_LARGE = 0x11,
    FAULT_PASID_NOT_PRESENT = 0x12,
    FAULT_PASID_INVALID = 0x13,
    FAULT_NOT_CANONICAL = 0x14,
    FAULT_FIRST_LEVEL = 0x16,
    FAULT_PASID_IN_LEGACY_MODE = 0x1B,
    FAULT_INTERRUPT_INDEX = 0x21,
    FAULT_INTERRUPT_NOT_PRESENT = 0x22,
    FAULT_INTERRUPT_TABLE = 0x23,
    FAULT_INTERRUPT_INVALID = 0x24,
    FAULT_INTERRUPT_COMPATIBILITY = 0x25,
    FAULT_INTERRUPT_SOURCE = 0x26,
};

// The pointers lead into areas shared with the monitor, which the device doesn't own. Only the
// members below them belong to this process.
struct VVTD : Device {
    explicit VVTD(const DeviceOps* deviceOps) : Device("VVTD", deviceOps) {}

    VVTDRegisters* const registers = kSharedVVTDRegisters.Get();
    VVTDContexts* const contexts = kSharedVVTDContexts.Get();
    VVTDDrainState* const drainState = kSharedVVTDDrainState.Get();
    IntrSource* const faultMSI = SharedArea_GetPerVM<IntrSource>("vvtdFaultMsi");
    IntrSource* const invalidationMSI = SharedArea_GetPerVM<IntrSource>("vvtdInvalMsi");
    uint8_t* const inReset = SharedArea_GetPerVM<uint8_t>("vvtdInReset");

    // Whether accesses are counted for draining. It also decides the capability that the guest
    // sees, and a checkpoint carries it.
    bool drains = true;
    std::mutex faultLock;  // guards the fault's registers and its interrupt against other faults
    ExtCfgRegionPtr window;
};
// Set by VVTD_Create and cleared at power-off. The functions below use it without a check, so they
// may run only in between.
VVTD* vvtd = nullptr;

bool HasStatus(uint32_t bit) { return (vvtd->registers->globalStatus & bit) != 0; }

// ---- Faults ------------------------------------------------------------------------------------

void VVTD_SignalFault() {
    uint32_t control = vvtd->registers->faultEventControl;
    // A masked event raises no interrupt; the pending bit keeps the fact that one is owed.
    if ((control & kFaultEventMasked) != 0) {
        vvtd->registers->faultEventControl = control | kFaultEventPending;
        return;
    }
    vvtd->registers->faultEventControl = control & ~kFaultEventPending;
    // Lowering the source first makes the second call a fresh edge even if the level was still up
    // from an earlier fault.
    IntrSource_SetFromIOMMU(vvtd->faultMSI, 0);
    IntrSource_SetFromIOMMU(vvtd->faultMSI, 1);
}

// Dropped while the guest hasn't taken the fault before it.
void Record(uint64_t low, uint64_t high) {
    // Devices fault on several threads. Without the lock two of them could both find the record
    // free and mix their halves.
    const std::scoped_lock lock(vvtd->faultLock);
    VVTDRegisters& registers = *vvtd->registers;
    if ((registers.faultStatus & kFaultPending) == 0 &&
        (registers.faultHigh & kFaultRecorded) == 0) {
        registers.faultLow = low;
        registers.faultStatus |= kFaultOverflowOrPending;
        // Written after the low word, because its top bit is what declares the record filled.
        registers.faultHigh = kFaultRecorded | high;
        VVTD_SignalFault();
    }
}

// The table index takes the place of an address, in the top 16 bits of the low word. Handle 8 from
// function 7 gives 0x0008000000000000 and, once recorded, 0x8000002100000007.
void VVTD_RecordIRFault(FaultReason reason, uint32_t index, uint16_t source) {
    Record(uint64_t{index} << 48, uint64_t{reason} << 32 | source);
}

// ---- Requests of devices -----------------------------------------------------------------------

// A request for addresses of a guest's process carries its number, the PASID.
constexpr uint32_t kAccessPASID = PHYSMEM_ANY_RANGE;
constexpr int kAccessPASIDShift = 16;

struct DMARequest {
    uint64_t address;
    uint32_t access;
    uint16_t source;  // bus and device function

    bool HasPASID() const { return (access & kAccessPASID) != 0; }
    // The number fills the upper 16 bits of the access flags. It means something only if
    // HasPASID() is true.
    uint32_t PASID() const { return access >> kAccessPASIDShift; }
};

void VVTD_RecordFault(const DMARequest& request, FaultReason reason) {
    uint64_t high = uint64_t{reason} << 32 | request.source;
    if ((request.access & PHYSMEM_READ) != 0) {
        high |= kFaultWasRead;
    }
    if (request.HasPASID()) {
        high |= uint64_t{request.PASID()} << 40 | kFaultHasPASID;
    }
    // Only the page is reported. A read at 0x3010 by function 7 that isn't allowed gives the low
    // word 0x3000 and the high word 0xC000000600000007.
    Record(request.address & ~kOffsetInPage, high);
}

bool VVTD_InPMR(uint64_t address, uint64_t length) {
    const VVTDRegisters& registers = *vvtd->registers;
    // An empty request touches no byte, and the last address computed below would lie before its
    // first.
    if ((registers.protectedEnable & 1) == 0 || length == 0) {
        return false;
    }
    const uint64_t last = address + length - 1;
    const auto hits = [&](uint64_t base, uint64_t limit) {
        // The limit register names a page, and the whole page is protected: 0x101000 reaches to
        // 0x101FFF.
        limit |= kOffsetInPage;
        // A limit below the base means that the region doesn't exist. The other two comparisons
        // test whether the ranges overlap, so one shared byte is enough.
        return limit >= base && address <= limit && last >= base;
    };
    return hits(registers.protectedLowBase, registers.protectedLowLimit) ||
           hits(registers.protectedHighBase, registers.protectedHighLimit);
}

// False where no guest memory is.
template <typename Entry>
bool ReadEntry(uint64_t address, Entry* entry) {
    if (!PhysMem_IsValidRange(address, sizeof *entry)) {
        return false;
    }
    // Copies the entry out, so the caller checks and uses the same value even if the guest
    // rewrites the table meanwhile.
    PhysMem_Read(address, entry, sizeof *entry, 0, PHYSMEM_REQUESTER_DIRECT);
    return true;
}

// ---- Page tables -------------------------------------------------------------------------------

constexpr int kLevels = 4;
constexpr int kIndexBits = 9;
// What one level 2 entry covers: 512 pages of 4 KB.
constexpr uint64_t kLargePageSize = 2 << 20;

constexpr uint64_t kSecondLevelRead = 0x1;
constexpr uint64_t kSecondLevelWrite = 0x2;
constexpr uint64_t kFirstLevelPresent = 0x1;
constexpr uint64_t kFirstLevelWrite = 0x2;
constexpr uint64_t kFirstLevelLarge = 0x80;
constexpr uint64_t kFirstLevelNoExecute = uint64_t{1} << 63;

// Where one address leads, or a fault.
struct Step {
    std::optional<FaultReason> fault;
    uint64_t address = 0;
};
using WalkFn = Step (*)(uint64_t table, uint64_t address, uint32_t access);

// Each level takes 9 bits of the address, the top one from bit 39 and the last from bit 12.
// Address 0x201000 uses entries 0, 0, 1 and 1 from the top down, and entry 1 lies 8 bytes into its
// table.
uint64_t EntryAddress(uint64_t table, uint64_t address, int level) {
    const uint64_t index =
        address >> (kPageShift + kIndexBits * (level - 1)) & ((1 << kIndexBits) - 1);
    return table + index * sizeof(uint64_t);
}

// Follows four tables in the format of the guest's IOMMU driver. There is no separate present bit:
// an entry of 0 fails as not writable or not readable.
Step WalkSecondLevel(uint64_t table, uint64_t address, uint32_t access) {
    for (int level = kLevels; level > 0; level--) {
        uint64_t entry;
        if (!ReadEntry(EntryAddress(table, address, level), &entry)) {
            return {FAULT_NEXT_TABLE};
        }
        // Tested at every level, so a page is writable only if all four entries on the way allow
        // it.
        if ((access & PHYSMEM_WRITE) != 0 && (entry & kSecondLevelWrite) == 0) {
            return {FAULT_NOT_WRITABLE};
        }
        if ((access & PHYSMEM_READ) != 0 && (entry & kSecondLevelRead) == 0) {
            return {FAULT_NOT_READABLE};
        }
        table = entry & kAddressMask;
        // On the last level this is the page itself and not another table, hence the different
        // reason.
        if (!PhysMem_IsValidRange(table, kPageSize)) {
            return {level == 1 ? FAULT_PAGE : FAULT_NEXT_TABLE};
        }
    }
    return {.address = table | (address & kOffsetInPage)};
}

// Follows the processor's own format of page tables, so that a device can use the address space of
// a guest's process. Unlike the second level it knows large pages and a present bit.
Step WalkFirstLevel(uint64_t table, uint64_t address, uint32_t access) {
    for (int level = kLevels; level > 0; level--) {
        uint64_t entry;
        if (!ReadEntry(EntryAddress(table, address, level), &entry)) {
            return {FAULT_FIRST_LEVEL};
        }
        if ((entry & kFirstLevelPresent) == 0) {
            // An absent entry has no reason of its own here; the kind of access decides which one
            // the guest sees.
            return {(access & PHYSMEM_WRITE) != 0 ? FAULT_NOT_WRITABLE : FAULT_NOT_READABLE};
        }
        if ((access & PHYSMEM_WRITE) != 0 && (entry & kFirstLevelWrite) == 0) {
            return {FAULT_NOT_WRITABLE};
        }
        const bool isLarge = level != 1 && (entry & kFirstLevelLarge) != 0;
        const uint64_t size = isLarge ? kLargePageSize : kPageSize;
        // A large page is aligned to its size, so the bits below 2 MB are dropped as well, among
        // them flags that the address mask alone would let through.
        table = entry & kAddressMask & ~(size - 1);
        // Large pages are accepted on level 2 only. An entry that forbids execution is refused
        // even for a plain read.
        if ((entry & kFirstLevelNoExecute) != 0 || (isLarge && level != 2) ||
            !PhysMem_IsValidRange(table, size)) {
            return {FAULT_FIRST_LEVEL};
        }
        if (isLarge) {
            return {.address = table | (address & (size - 1))};
        }
    }
    return {.address = table | (address & kOffsetInPage)};
}

// Translates the first address, and as much behind it as stays in one piece. Only a fault at the
// first address counts: the device comes back with the others.
uint64_t Walk(WalkFn walk, uint64_t table, const DMARequest& request, bool reportFaults,
              uint64_t length, uint64_t* translated) {
    const Step first = walk(table, request.address, request.access);
    if (first.fault) {
        if (reportFaults) {
            VVTD_RecordFault(request, *first.fault);
        }
        return 0;
    }
    *translated = first.address;
    // The first piece ends with its page, so an address at offset 0x10 starts with 0xFF0 bytes.
    // From there on the loop goes by whole pages.
    uint64_t done = kPageSize - (request.address & kOffsetInPage);
    while (done < length) {
        const Step next = walk(table, request.address + done, request.access);
        // The caller gets a single address for the whole piece, so the run ends where the next
        // page isn't the direct continuation in guest memory.
        if (next.fault || next.address != first.address + done) {
            return done;
        }
        done += kPageSize;
    }
    // The last page may reach beyond the request, and the answer must not exceed what was asked
    // for.
    return length;
}

uint64_t Identity(const DMARequest& request, uint64_t length, uint64_t* translated) {
    *translated = request.address;
    return length;
}

// ---- Context entries ---------------------------------------------------------------------------

constexpr uint64_t kPresent = 0x1;
constexpr uint64_t kFaultsDisabled = 0x2;
constexpr int kTypeShift = 2;
constexpr uint32_t kWidth4Levels = 2;
constexpr uint32_t kMaxDomain = 255;
// The domain is packed into the top byte of a cached context. That works because domains above 255
// are refused first.
constexpr int kCachedDomainShift = 56;

// Two words of 64 bits, the shape shared by root entries, legacy context entries and interrupt
// table entries.
struct Entry128 {
    uint64_t low;
    uint64_t high;
};

// The guest's entry for the request's source, in legacy mode; 0 after a fault.
uint64_t FindContext(const DMARequest& request) {
    const auto fault = [&](FaultReason reason) {
        VVTD_RecordFault(request, reason);
        return uint64_t{0};
    };
    Entry128 root;
    // The source's upper byte, the bus, selects the root entry, and the lower byte the context
    // entry behind it. Source 0x0207 reads 0x20 into the root table and then 0x70 into the context
    // table.
    const uint64_t rootTable = vvtd->registers->rootTable & kAddressMask;
    if (!ReadEntry(rootTable + (request.source >> 8) * sizeof root, &root) ||
        (root.low & kPresent) == 0) {
        return fault(FAULT_ROOT_NOT_PRESENT);
    }
    // Starts as zeros, so that after a failed read the entry counts as absent and its faults as
    // enabled.
    Entry128 context = {};
    const bool inMemory =
        ReadEntry((root.low & kAddressMask) + (request.source & 0xFF) * sizeof context, &context);
    const auto contextFault = [&](FaultReason reason) {
        // The entry itself may ask for silence. The request is refused either way.
        return (context.low & kFaultsDisabled) != 0 ? 0 : fault(reason);
    };
    if (!inMemory || (context.low & kPresent) == 0) {
        return contextFault(FAULT_CONTEXT_NOT_PRESENT);
    }
    const uint64_t domain = context.high >> 8 & 0xFFFF;
    if ((context.high & 0x7) != kWidth4Levels || domain > kMaxDomain) {
        return contextFault(FAULT_CONTEXT_INVALID);
    }
    if (!PhysMem_IsValidRange(context.low & kAddressMask, kPageSize)) {
        return contextFault(FAULT_FIRST_TABLE);
    }
    // The result has the present bit set, so it can't be mistaken for the 0 that means failure. A
    // table at 0x12000 in domain 3 becomes 0x0300000000012001.
    return (context.low & ~(uint64_t{0xFF} << kCachedDomainShift)) | domain << kCachedDomainShift;
}

uint64_t TranslateLegacy(const DMARequest& request, uint32_t requester, uint64_t length,
                         uint64_t* translated) {
    constexpr uint32_t kPassThrough = 2;
    if (request.HasPASID()) {
        VVTD_RecordFault(request, FAULT_PASID_IN_LEGACY_MODE);
        return 0;
    }
    std::atomic<uint64_t>& cached = vvtd->contexts->entries[requester];
    // Taken once into a local, because an invalidation on another thread may set the cached word
    // to 0 while this request still needs it.
    uint64_t context = cached;
    if (context == 0) {
        context = FindContext(request);
        if (context == 0) {
            return 0;
        }
        // Only good entries are kept. A refused one is read again next time, so the guest can
        // repair it without an invalidation.
        cached = context;
    }
    if ((context >> kTypeShift & 0x3) == kPassThrough) {
        // Without tables the protected ranges are the only limit, and a hit there is refused
        // without a fault record.
        return VVTD_InPMR(request.address, length) ? 0 : Identity(request, length, translated);
    }
    return Walk(WalkSecondLevel, context & kAddressMask, request, (context & kFaultsDisabled) == 0,
                length, translated);
}

// ---- Scalable mode -----------------------------------------------------------------------------

struct ScalableContext {
    uint64_t low;   // as in legacy mode, with more types
    uint64_t high;  // width and domain
    uint64_t pasidTable;
    uint64_t pasidStateTable;
};
// The type has three bits here, so 6 and 7 are possible values but not valid ones.
constexpr int kScalableTypes = 6;
constexpr uint32_t kScalablePassThrough = 2;
constexpr uint64_t kScalablePASIDEnable = 1 << 11;
constexpr uint64_t kScalableReserved = 0x7FF0000000000000 | 1ull << 63;
constexpr uint64_t kPASIDTableSize = 0xF;  // the directory has 32 << size entries
// Bits 1 to 11 of a directory entry, which have to be clear.
constexpr uint64_t kPASIDEntryFlags = 0xFFE;

// Finds the 32-byte context through half a root entry. Plain requests then use the second-level
// tables, and those with a process number go through the directory to that process's first-level
// tables. The order of the checks decides which reason the guest sees when several apply.
uint64_t VVTD_TranslateScalable(const DMARequest& request, uint64_t length, uint64_t* translated) {
    Entry128 root;
    const uint64_t rootTable = vvtd->registers->rootTable & kAddressMask;
    const uint32_t function = request.source & 0xFF;
    if (!ReadEntry(rootTable + (request.source >> 8) * sizeof root, &root)) {
        // A root table outside guest memory is treated like an empty one and leads to the same
        // fault.
        root = {};
    }
    // Only 128 contexts of 32 bytes fit into a page, so each bus has two pages: the low word is
    // for functions below 0x80, the high word for the rest.
    const uint64_t half = (function & 0x80) == 0 ? root.low : root.high;
    if ((half & kPresent) == 0) {
        VVTD_RecordFault(request, FAULT_ROOT_NOT_PRESENT);
        return 0;
    }
    ScalableContext context = {};
    const bool inMemory =
        ReadEntry((half & kAddressMask) + function * sizeof context % kPageSize, &context);
    // Taken from the copy, which is all zeros if the read failed, so a context outside guest
    // memory is reported.
    const bool reportFaults = (context.low & kFaultsDisabled) == 0;
    const auto refuse = [&](FaultReason reason) -> uint64_t {
        if (reportFaults) {
            VVTD_RecordFault(request, reason);
        }
        return 0;
    };
    const uint32_t type = context.low >> kTypeShift & 0x7;
    if (!inMemory || (context.low & kPresent) == 0) {
        return refuse(FAULT_CONTEXT_NOT_PRESENT);
    }
    if ((context.high & 0x7) != kWidth4Levels || (context.high >> 8 & 0xFFFF) > kMaxDomain ||
        type >= kScalableTypes) {
        return refuse(FAULT_CONTEXT_INVALID);
    }
    // Bits 52 to 63 must be clear. This comes after the width and the type, so a context that is
    // wrong in both ways is reported as invalid.
    if ((context.low & kScalableReserved) != 0) {
        return refuse(FAULT_CONTEXT_RESERVED);
    }
    if (!request.HasPASID()) {
        if (type == kScalablePassThrough) {
            return VVTD_InPMR(request.address, length) ? 0 : Identity(request, length, translated);
        }
        if (type >= 4) {
            return Identity(request, length, translated);
        }
        const uint64_t table = context.low & kAddressMask;
        if (!PhysMem_IsValidRange(table, kPageSize)) {
            return refuse(FAULT_FIRST_TABLE);
        }
        return Walk(WalkSecondLevel, table, request, reportFaults, length, translated);
    }

    if ((context.low & kScalablePASIDEnable) == 0) {
        return refuse(FAULT_PASID_DISABLED);
    }
    if (type == kScalablePassThrough) {
        return refuse(FAULT_PASID_PASS_THROUGH);
    }
    // A size field of 2 allows numbers 0 to 127. Even the largest, 15, gives 32 << 15, which fits
    // into 32 bits.
    if (request.PASID() >= 32u << (context.pasidTable & kPASIDTableSize)) {
        return refuse(FAULT_PASID_TOO_LARGE);
    }
    uint64_t entry = 0;
    const uint64_t directory = context.pasidTable & kAddressMask;
    if (!ReadEntry(directory + (request.PASID() & 0xFF) * sizeof entry, &entry) ||
        (entry & kPresent) == 0) {
        return refuse(FAULT_PASID_NOT_PRESENT);
    }
    if ((entry & kPASIDEntryFlags) != 0 || !PhysMem_IsValidRange(entry & kAddressMask, kPageSize)) {
        return refuse(FAULT_PASID_INVALID);
    }
    // Comes to 64 - 12 - 36 = 16, the bits above what four levels can translate.
    constexpr int kUnusedBits = 64 - kPageShift - kLevels * kIndexBits;
    const auto address = static_cast<int64_t>(request.address);
    // Shifting up and back down copies bit 47 into the 16 bits above it. For 1 << 47 the result is
    // 0xFFFF800000000000, which differs from the address, so the address is refused.
    if (address << kUnusedBits >> kUnusedBits != address) {
        return refuse(FAULT_NOT_CANONICAL);
    }
    return Walk(WalkFirstLevel, entry & kAddressMask, request, reportFaults, length, translated);
}

// Returns how many bytes from the address on may be used at *translated; 0 refuses the request. A
// caller has to come back for the rest of a longer one.
uint64_t VVTD_TranslateDMA(uint64_t address, uint64_t* translated, uint64_t length, uint32_t access,
                           uint32_t requester) {
    // The two names of a device serve different ends: the handle indexes the cached contexts,
    // while the guest's tables go by bus and function.
    const DMARequest request = {address, access, PCI_GetBdfByHandle(requester)};
    // With translation off nothing can resolve a process's address, so such a request is refused,
    // without a record.
    if (!HasStatus(kVVTDTranslation)) {
        return request.HasPASID() || VVTD_InPMR(address, length)
                   ? 0
                   : Identity(request, length, translated);
    }
    return (vvtd->registers->rootTable & kRootTableScalable) != 0
               ? VVTD_TranslateScalable(request, length, translated)
               : TranslateLegacy(request, requester, length, translated);
}

// The next legacy request reads the guest's entry again. Scalable mode keeps no contexts and isn't
// affected.
void VVTD_InvalidateContext(uint32_t requester) { vvtd->contexts->entries[requester] = 0; }

// ---- Draining ----------------------------------------------------------------------------------

void VVTD_DMABegin(uint64_t* context, uint64_t, uint32_t, uint32_t) {
    VVTDDrainState& state = *vvtd->drainState;
    *context = 0;
    // If draining is off the token stays 0, which tells VVTD_DMAEnd that nothing was counted.
    while (vvtd->drains) {
        const uint8_t epoch = state.epoch;
        state.accesses[epoch - 1]++;
        // The epoch may change between reading it and counting. If it went from 1 to 2, the count
        // in the first slot is taken back and the next round counts in the second, so a drain of
        // the first slot doesn't miss this access.
        if (epoch == state.epoch) {
            *context = epoch;
            return;
        }
        state.accesses[epoch - 1]--;  // the monitor may have seen it too late
    }
}

void VVTD_DMAEnd(uint64_t* context) {
    if (*context != 0) {
        // Uses the epoch noted at the start and not the present one, so each count goes down where
        // it went up.
        vvtd->drainState->accesses[*context - 1]--;
    }
}

// ---- Interrupts --------------------------------------------------------------------------------

bool VVTD_IsRemappableMSI(uint64_t address) { return (address & ~uint64_t{0xFFFEF}) == 0xFEE00010; }

// Decides whether the entry may be used by this requester: by anyone, by one function with some
// bits ignored, or by a range of buses. The invalid type 3 would be taken for a range, so the
// caller has to refuse it first.
bool IsTrustedSource(uint64_t high, uint16_t source) {
    // Function bits to ignore. With 0x6, an entry for function 1 also accepts 3, 5 and 7 of the
    // same device.
    constexpr uint16_t kIgnored[] = {0, 0x4, 0x6, 0x7};
    const auto expected = static_cast<uint16_t>(high);
    switch (high >> 18 & 0x3) {
        case 0:
            return true;
        case 1:
            return ((source ^ expected) & ~kIgnored[high >> 16 & 0x3]) == 0;
        default:  // a range of buses
            // The two bytes are the first and last bus: 0x0204 accepts buses 2 to 4, whatever the
            // device.
            return source >> 8 >= expected >> 8 && source >> 8 <= (expected & 0xFF);
    }
}

// False means that the message wasn't rewritten, be it because remapping is off or because the
// entry was refused. Address and data change only on success.
bool VVTD_RemapMSI(IntrSource* source, uint64_t* address, uint32_t* data, bool reportFaults) {
    constexpr uint64_t kHasSubhandle = 0x8;
    if (!HasStatus(kVVTDInterruptRemapping)) {
        return false;
    }
    const uint16_t bdf = PCI_GetBdfByHandle(source->sourceId);
    const uint64_t table = vvtd->registers->interruptTable;
    // The index is scattered: address bits 5 to 19 are its low 15 bits and address bit 2 is the
    // highest. 0xFEE000B0 gives 5.
    uint32_t handle = (*address >> 2 & 1) << 15 | (*address >> 5 & 0x7FFF);
    if ((*address & kHasSubhandle) != 0) {
        // The sum is kept in 32 bits. One beyond 0xFFFF therefore doesn't wrap around to a low
        // entry but fails the size check.
        handle += *data & 0xFFFF;
    }
    const auto refuse = [&](FaultReason reason) {
        if (reportFaults) {
            VVTD_RecordIRFault(reason, handle, bdf);
        }
        return false;
    };
    if (handle >= 2u << (table & kInterruptTableSize)) {
        return refuse(FAULT_INTERRUPT_INDEX);
    }
    Entry128 entry;
    if (!ReadEntry((table & kAddressMask) + uint64_t{handle} * sizeof entry, &entry)) {
        return refuse(FAULT_INTERRUPT_TABLE);
    }
    // The lambda holds this variable by reference, so from here on an entry that disables faults
    // silences the refusals below, even if it isn't present.
    reportFaults = reportFaults && (entry.low & kFaultsDisabled) == 0;
    if ((entry.low & kPresent) == 0) {
        return refuse(FAULT_INTERRUPT_NOT_PRESENT);
    }
    if ((entry.high >> 18 & 0x3) == 3) {
        return refuse(FAULT_INTERRUPT_INVALID);
    }
    if (!IsTrustedSource(entry.high, bdf)) {
        return refuse(FAULT_INTERRUPT_SOURCE);
    }
    *address = (table & kInterruptTableExtended) != 0 ? entry.low >> 32 : entry.low >> 40 & 0xFF;
    // The data is put together from the entry's low half. With 0x00310015 the vector is 0x31, bit
    // 2 moves to bit 11 and bit 4 to bit 15, which gives 0x8831. Only bits 13 and 14 of the
    // device's own data survive.
    const auto bits = static_cast<uint32_t>(entry.low);
    const uint32_t vector = bits >> 16 & 0xFF;
    const uint32_t deliveryMode = bits >> 5 & 0x7;
    *data = vector | deliveryMode << 8 | (bits >> 2 & 1) << 11 | (*data & 0x6000) |
            (bits >> 4 & 1) << 15;
    return true;
}

// Old-format messages name their target directly and skip the table. They pass while remapping is
// off, or if the guest enabled them and doesn't use 32-bit destinations; otherwise a fault is
// recorded with index 0.
bool VVTD_CompatMSIAllowed(uint32_t requester) {
    if (!HasStatus(kVVTDInterruptRemapping) ||
        (HasStatus(kVVTDCompatibilityInterrupts) &&
         (vvtd->registers->interruptTable & kInterruptTableExtended) == 0)) {
        return true;
    }
    VVTD_RecordIRFault(FAULT_INTERRUPT_COMPATIBILITY, 0, PCI_GetBdfByHandle(requester));
    return false;
}

// ---- Reset and checkpoint ----------------------------------------------------------------------

void VVTD_ResetRegisters() {
    // Passthrough adapters change what the guest is told: caching mode is offered in place of
    // protected memory. Fields not named below become 0, which also turns off translation and
    // remapping and empties the fault record.
    const bool hasPassthrough = Net_GetNumAdapters().pciPassthru != 0;
    *vvtd->registers = {
        .version = kVersion,
        .faultEventControl = kFaultEventMasked,
        .capability = kCapability | uint64_t{PhysMem_GetPhysBits() - 1} << kCapabilityWidthShift |
                      (hasPassthrough ? kCapabilityCachingMode : kCapabilityProtectedMemory) |
                      (vvtd->drains ? kCapabilityDraining : 0),
        .extendedCapability =
            kExtendedCapability |
            (ConfigDB_GetBool(false, "vvtd.supportsSVM") ? kExtendedCapabilitySVM : 0),
    };
    // The cached contexts came from the tables used before the reset and would outlive them.
    for (std::atomic<uint64_t>& entry : vvtd->contexts->entries) {
        entry = 0;
    }
}

// The memory code has flags of its own for translation and protected ranges. They must be set anew
// whenever the registers are replaced as a whole, as reset and restore do.
void ApplyToMemory() {
    PhysMem_SetDmaExt(HasStatus(kVVTDTranslation), PHYSMEM_DMA_REMAPPING);
    PhysMem_SetDmaExt((vvtd->registers->protectedEnable & 1) != 0, PHYSMEM_DMA_REMAPPING_OTHER);
}

void VVTD_Reset(Device*) {
    VVTD_ResetRegisters();
    ApplyToMemory();
}

constexpr struct {
    // The name under which the register is stored. Changing one makes existing checkpoints fail to
    // restore.
    const char* name;
    size_t offset;
    size_t size;
} kItems[] = {
#define REGISTER(name, field) \
    { name, offsetof(VVTDRegisters, field), sizeof(VVTDRegisters::field) }
    REGISTER("verReg", version),
    REGISTER("gCmdReg", globalCommand),
    REGISTER("gStsReg", globalStatus),
    REGISTER("fStsReg", faultStatus),
    REGISTER("fECtlReg", faultEventControl),
    REGISTER("fEDataReg", faultEventData),
    REGISTER("fEAddrReg", faultEventAddress),
    REGISTER("fEUAddrReg", faultEventUpperAddress),
    REGISTER("icsReg", invalidationStatus),
    REGISTER("iECtlReg", invalidationEventControl),
    REGISTER("iEDataReg", invalidationEventData),
    REGISTER("iEAddrReg", invalidationEventAddress),
    REGISTER("iEUAddrReg", invalidationEventUpperAddress),
    REGISTER("capReg", capability),
    REGISTER("eCapReg", extendedCapability),
    REGISTER("irtaReg", interruptTable),
    REGISTER("iqhReg", queueHead),
    REGISTER("iqtReg", queueTail),
    REGISTER("iqaReg", queueAddress),
    REGISTER("rtaReg", rootTable),
    REGISTER("fReg0low", faultLow),
    REGISTER("fReg0hi", faultHigh),
    REGISTER("ccmdReg", contextCommand),
    REGISTER("iotlbReg", iotlbInvalidate),
    REGISTER("ivaReg", invalidateAddress),
    REGISTER("pmEnReg", protectedEnable),
    REGISTER("plmBaseReg", protectedLowBase),
    REGISTER("plmLimReg", protectedLowLimit),
    REGISTER("phmBaseReg", protectedHighBase),
    REGISTER("phmLimReg", protectedHighLimit),
#undef REGISTER
};

bool MoveRegisters(CheckpointState* state) {
    auto* const registers = reinterpret_cast<uint8_t*>(vvtd->registers);
    // Stops at the first register that fails, so those after it keep their values.
    return std::all_of(std::begin(kItems), std::end(kItems), [&](const auto& item) {
        uint64_t value = 0;
        // One path serves both directions: the register is loaded, the checkpoint call saves or
        // replaces the value, and the result is written back. After a save that changes nothing.
        memcpy(&value, registers + item.offset, item.size);
        auto low = static_cast<uint32_t>(value);
        const bool done = item.size == sizeof low ? Checkpoint_Uint32(state, item.name, &low)
                                                  : Checkpoint_Uint64(state, item.name, &value);
        memcpy(registers + item.offset, item.size == sizeof low ? static_cast<void*>(&low) : &value,
               item.size);
        return done;
    });
}

// How a virtual CPU's invalidation stands, which the monitor carries out.
constexpr uint8_t kInvalidating = 2;
constexpr uint8_t kInvalidationDrains = 3;

bool MoveInvalidations(CheckpointState* state) {
    int active = 0;
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        // Belongs to the monitor's side of one virtual CPU and is moved in place.
        auto* const stage = SharedArea_GetPerVCPU<uint8_t>(vcpu, "vvtdInvalState");
        Checkpoint_Uint8(state, {"vvtdInvalState", vcpu}, stage);
        Checkpoint_Uint32(state, {"vvtdDrainFlag", vcpu},
                          SharedArea_GetPerVCPU<uint32_t>(vcpu, "vvtdDrainFlag"));
        active += *stage == kInvalidating || *stage == kInvalidationDrains;
        // The shared draining flag isn't stored itself. It follows from the stage, so a restored
        // machine goes on with the drain it was in.
        if (*stage == kInvalidationDrains) {
            vvtd->drainState->draining = 1;
        }
    }
    // Two CPUs in the middle of an invalidation is a state that can't be continued, so the
    // checkpoint fails.
    return active <= 1;
}

void MoveInterrupt(CheckpointState* state, IntrSource* source, const char* levelName,
                   const char* pendingName, uint64_t address, uint32_t data) {
    // Local copies keep the stored level and pending state out of the source until its message has
    // been set.
    uint32_t level = source->level;
    bool pending = source->pending;
    Checkpoint_Uint32(state, levelName, &level);
    Checkpoint_Bool(state, pendingName, &pending);
    if (Checkpoint_IsRestoring()) {
        // The address and data aren't stored with the interrupt. They come from the event
        // registers, which therefore have to be restored before this runs.
        IntrSource_SetMSI(source, address, data, false);
        IntrSource_Restore(source, level, pending);
    }
}

int32_t VVTD_Checkpoint(CheckpointState* state, void*) {
    const VVTDRegisters& registers = *vvtd->registers;
    // First, because the interrupts below are rebuilt from these registers.
    if (!MoveRegisters(state)) {
        return CHECKPOINT_FAILED;
    }
    Checkpoint_Bool(state, "vvtdDraining", &vvtd->drains);
    if (!MoveInvalidations(state)) {
        return CHECKPOINT_FAILED;
    }
    MoveInterrupt(state, vvtd->faultMSI, "intrLevel", "intrPending",
                  uint64_t{registers.faultEventUpperAddress} << 32 | registers.faultEventAddress,
                  registers.faultEventData);
    MoveInterrupt(state, vvtd->invalidationMSI, "intrLevel2", "intrPending2",
                  uint64_t{registers.invalidationEventUpperAddress} << 32 |
                      registers.invalidationEventAddress,
                  registers.invalidationEventData);
    if (Checkpoint_IsRestoring()) {
        // A restore replaces the registers without going through the guest's writes, so the memory
        // flags have to catch up here.
        ApplyToMemory();
    }
    return CHECKPOINT_DONE;
}

// The monitor drops invalidations while the machine's devices are being reset.
int32_t NoteReset(CheckpointState* state, void*) {
    if (Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_RESET) {
        const CheckpointMode mode = Checkpoint_GetMode();
        // Stunning sets the flag and the continue step clears it. Other modes leave it alone, so
        // it holds for the whole time in between.
        if (mode == CHECKPOINT_MODE_STUNNING || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
            *vvtd->inReset = mode == CHECKPOINT_MODE_STUNNING;
        }
    }
    return CHECKPOINT_DONE;
}

// ---- Power-on ----------------------------------------------------------------------------------

constexpr uint32_t kWindowOffset = 1024;  // in the extended configuration space

uint32_t ReadWindow(void*, uint32_t offset, uint32_t length, void* buffer) {
    // Page 0xFEC10 becomes address 0xFEC10000, with a size of one page.
    constexpr VIOMMUWindow kWindow = {kVIOMMURegistersGPPN << kPageShift, kPageSize};
    return ExtCfgDevice_ReadRecord(kWindow, offset, length, buffer);
}

bool VVTD_LatePowerOn() {
    // The registers get their values before the region is mapped, so the guest can't meet them
    // empty. The capability needs the number of physical address bits too.
    VVTD_ResetRegisters();
    const uint32_t region =
        PhysMem_CreateMMIORegion(1, 0, "VVTD", SCB_GetHandle("VVTD_MemHandler"), 0, nullptr);
    if (region == kPhysMemNoRegion) {
        return false;
    }
    PhysMem_MapRegion(region, kVIOMMURegistersGPPN, PHYSMEM_PRIORITY_DEVICE);
    // The device owns the registration. The late power-off hook drops it while vvtd still exists.
    vvtd->window.reset(ExtCfgDevice_RegisterRegion("VVTD", kWindowOffset, sizeof(VIOMMUWindow),
                                                   ReadWindow, nullptr, nullptr));
    if (vvtd->window == nullptr) {
        Log("%s: Couldn't register ext cfg CB\n", "VVTDLatePowerOn");
    }
    // Without the window the firmware couldn't find the registers, so power-on fails.
    return vvtd->window != nullptr;
}

void PowerOff(Device* device) {
    // From here on no hook may be called, as all of them go through this pointer. The late row has
    // to be powered off earlier.
    vvtd = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff, .reset = VVTD_Reset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = VVTD_Checkpoint, .sync = NoteReset};

constexpr VIOMMUOps kOps = {
    .translateDMA = VVTD_TranslateDMA,
    .isProtected = VVTD_InPMR,
    .isRemappableMSI = VVTD_IsRemappableMSI,
    .remapMSI = VVTD_RemapMSI,
    .allowsCompatibilityMSI = VVTD_CompatMSIAllowed,
    .beginDMA = VVTD_DMABegin,
    .endDMA = VVTD_DMAEnd,
    .invalidateContext = VVTD_InvalidateContext,
    .powerOnLate = VVTD_LatePowerOn,
    .powerOff = [] { vvtd->window.reset(); },
};

// Any answer but the first button counts as a refusal, which makes VVTD_Create fail and with it
// the power-on.
bool AcceptNoDraining() {
    constexpr unsigned kYes = 0;
    constexpr unsigned kNo = 1;
    Msg_AppendFormatted(
        "@&!*@*@(msg.vvtd.drainingDisabled)This guest OS uses Intel VT-D DMA draining. However, "
        "this feature could not be enabled because the host IOMMU does not support DMA draining "
        "for the configured PCI passthrough device(s).");
    return MsgQuestion(Msg_YesNoButtons, kNo,
                       "@&!*@*@(msg.vvtd.drainingDisabledQuestion)You may proceed without enabling "
                       "DMA draining, but some features of the guest OS may not be available. Do "
                       "you want to continue?") == kYes;
}

}  // namespace

bool VVTD_Create() {
    bool drains = ConfigDB_GetBool(true, "vvtd.supportsDraining");
    // Draining can't be offered together with passthrough devices. The user is asked only if the
    // configuration wanted it; with vvtd.supportsDraining off, power-on goes ahead without a
    // question.
    if (drains && Net_GetNumAdapters().pciPassthru != 0) {
        if (!AcceptNoDraining()) {
            return false;
        }
        drains = false;
    }
    vvtd = new VVTD(&kDeviceOps);
    vvtd->drains = drains;
    // Epochs count from 1, since the counters are indexed by the epoch less one and a token of 0
    // means not counted.
    vvtd->drainState->epoch = 1;
    vvtd->checkpointOps = &kCheckpointOps;
    IntrSource_Init(vvtd->faultMSI, kIntrNoLine, 0);
    IntrSource_Init(vvtd->invalidationMSI, kIntrNoLine, 0);
    // The hooks go in once the device is there for them to use. The registers get their first
    // values later, in VVTD_LatePowerOn.
    viommuOps = kOps;
    Device_Register(vvtd);
    return true;
}
