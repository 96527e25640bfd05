// The process keeps the guest's memory map as a table of runs
// (vmcore/memory/physMemShared.h). Each run of memory becomes one of KVM's slots, or
// several where its pages don't follow one another in the process. What has no slot leaves guest
// code when it is accessed.
#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "monitor/vcpu.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/memory/memServices.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedState.h"
#include "vmcore/userCalls.h"

namespace {

constexpr uint64_t kTablePieces = 3;

// Virtual CPUs that have left guest code look addresses up while another one changes the map.
std::shared_mutex runsLock;
std::vector<PhysMemRun> runs;  // in order; changed by one virtual CPU at a time
// The pages behind the graphics aperture, in order: BPNs, or kPhysMemNoBPN. Empty without one.
std::vector<uint64_t> aperture;
struct Slot : kvm_userspace_memory_region {
    uint64_t firstBPN;
};
// The timers of devices look at slots while a virtual CPU changes them. Nobody who waits for this
// lock holds another.
std::mutex slotsLock;
std::vector<Slot> slots;  // by number; of size 0 when unused

// The region whose writes its device asks for, and what is known of them beside the slots' logs.
uint32_t watchedRegion = 0;  // 0: none
MonitorPageRange noted;

bool IsWatched(const Slot& slot) {
    return slot.memory_size != 0 && watchedRegion != 0 && slot.firstBPN >> 32 == watchedRegion;
}

void Note(uint64_t first, uint64_t end) {
    noted = noted.IsEmpty()
                ? MonitorPageRange{first, end}
                : MonitorPageRange{std::min(noted.first, first), std::max(noted.end, end)};
}

bool IsSame(const kvm_userspace_memory_region& a, const kvm_userspace_memory_region& b) {
    return a.guest_phys_addr == b.guest_phys_addr && a.memory_size == b.memory_size &&
           a.userspace_addr == b.userspace_addr && a.flags == b.flags;
}

std::vector<uint64_t> FetchAperture(MonitorVCPU* vcpu) {
    std::vector<uint8_t> bytes;
    for (uint64_t piece = 0; bytes.size() < kPhysMemGartSlots * kPhysMemGartSlotSize; piece++) {
        auto* const request = Monitor_NewArguments<PhysMemRequest>(vcpu);
        request->type = PHYSMEM_REQUEST_FETCH_GART;
        request->tablePage = piece;
        Monitor_Call(vcpu, USERCALL_PHYS_MEM);
        bytes.insert(bytes.end(), request->table, request->table + sizeof request->table);
    }
    std::vector<uint64_t> pages(kPhysMemGartSlots);
    for (size_t slot = 0; slot < pages.size(); slot++) {
        memcpy(&pages[slot], &bytes[slot * kPhysMemGartSlotSize], kPhysMemGartSlotSize);
    }
    return pages;
}

bool IsInAperture(const PhysMemRun& run) { return (run.flags & PHYSMEM_RUN_GART) != 0; }

void FetchTable(MonitorVCPU* vcpu) {
    const auto table = std::make_unique<PhysMemGlobalTable>();
    auto* const bytes = reinterpret_cast<uint8_t*>(table.get());
    for (uint64_t piece = 0; piece < kTablePieces; piece++) {
        auto* const request = Monitor_NewArguments<PhysMemRequest>(vcpu);
        request->type = PHYSMEM_REQUEST_FETCH_TABLE;
        request->tablePage = piece;
        Monitor_Call(vcpu, USERCALL_PHYS_MEM);
        const size_t start = piece * sizeof request->table;
        memcpy(bytes + start, request->table,
               std::min(sizeof request->table, sizeof *table - start));
    }
    VERIFY(table->count <= std::size(table->runs));
    std::vector<PhysMemRun> fetched(table->runs, table->runs + table->count);
    std::vector<uint64_t> pages;
    if (std::ranges::any_of(fetched, IsInAperture)) {
        pages = FetchAperture(vcpu);
    }
    const std::unique_lock lock(runsLock);
    runs = std::move(fetched);
    aperture = std::move(pages);
}

// The page behind one in a run of the aperture.
uint64_t GetAperturePage(const PhysMemRun& run, uint64_t gppn) {
    const uint64_t slot = gppn - run.delta;
    return slot < aperture.size() ? aperture[slot] : kPhysMemNoBPN;
}

// The address of a page in the process; 0 when the region can't bring it.
uint64_t LocatePage(MonitorVCPU* vcpu, uint64_t bpn, bool writable) {
    if (const PhysMemRegion& region = thePhysMem->regions[bpn >> 32]; region.pageLocker != 0) {
        const MonitorPageLockerFn find = MonitorHalves_FindPageLocker(region.pageLocker);
        return find == nullptr
                   ? 0
                   : reinterpret_cast<uint64_t>(find(vcpu, region.lockerValue, bpn & UINT32_MAX));
    }
    auto* const request = Monitor_NewArguments<PhysMemRequest>(vcpu);
    request->type = PHYSMEM_REQUEST_LOCK_PAGE;
    request->access = writable ? uint32_t{PHYSMEM_LOCK_FOR_WRITING} : 0;
    request->bpn = bpn;
    Monitor_Call(vcpu, USERCALL_PHYS_MEM);
    return request->result == -1 ? request->mpn << kPageShift : 0;
}

// The slots of pages that follow one another in a region and for the guest, who sees the first at
// page `first`.
void AddPages(MonitorVCPU* vcpu, uint64_t first, uint64_t firstBPN, uint64_t numPages,
              bool writable, std::vector<Slot>* wanted) {
    const PhysMemRegion& region = thePhysMem->regions[firstBPN >> 32];
    const uint32_t flags = region.flags;
    if ((flags & (PHYSMEM_REGION_MMIO | PHYSMEM_REGION_BUS_ERROR)) != 0) {
        return;
    }
    // Only regions with functions of their own may scatter their pages.
    const bool scattered =
        (flags & PHYSMEM_REGION_CUSTOM) != 0 && (flags & PHYSMEM_REGION_MAIN_MEMORY) == 0;
    for (uint64_t page = 0; page < numPages; page += scattered ? 1 : numPages) {
        const uint64_t address = LocatePage(vcpu, firstBPN + page, writable);
        const uint64_t guestAddress = (first + page) << kPageShift;
        if (address == 0) {
            Log("%s: no memory for the guest's pages at %#lx.\n", "MonitorMemory", guestAddress);
            continue;
        }
        const uint64_t bytes = (scattered ? 1 : numPages) << kPageShift;
        if (page != 0 && !wanted->empty()) {
            Slot& last = wanted->back();
            if (last.userspace_addr + last.memory_size == address &&
                last.guest_phys_addr + last.memory_size == guestAddress) {
                last.memory_size += bytes;
                continue;
            }
        }
        wanted->push_back(
            {{.slot = 0,
              .flags = writable ? uint32_t{KVM_MEM_LOG_DIRTY_PAGES} : uint32_t{KVM_MEM_READONLY},
              .guest_phys_addr = guestAddress,
              .memory_size = bytes,
              .userspace_addr = address},
             firstBPN + page});
    }
}

// How many slots there can be before ApplyA20 cuts them up. Kernels before 5.12 have 509, later
// ones 32,764.
size_t GetMaxSlots(const MonitorVCPU& vcpu) {
    constexpr int kWithoutAnswer = 32;
    constexpr size_t kMoreByA20 = 2 + (1 << 16 >> kPageShift);  // cuts, and pages shown twice
    const int count = vcpu.guest->host.RequestValue(KVM_CHECK_EXTENSION, KVM_CAP_NR_MEMSLOTS);
    return static_cast<size_t>(count > 0 ? count : kWithoutAnswer) - kMoreByA20;
}

// The guest chooses the aperture's pages. If it scatters them so much that KVM would run out of
// slots, the rest leaves guest code when it is accessed (access.cc).
void AddAperture(MonitorVCPU* vcpu, uint64_t first, const PhysMemRun& run,
                 std::vector<Slot>* wanted) {
    constexpr size_t kMaxPieces = 1024;
    const size_t most = std::max(GetMaxSlots(*vcpu), wanted->size());
    const size_t maxPieces = std::min(kMaxPieces, most - wanted->size());
    size_t numPieces = 0;
    for (uint64_t page = first; page <= run.last && numPieces < maxPieces;) {
        const uint64_t bpn = GetAperturePage(run, page);
        uint64_t count = 1;
        if (bpn != kPhysMemNoBPN) {
            while (page + count <= run.last && GetAperturePage(run, page + count) == bpn + count) {
                count++;
            }
            AddPages(vcpu, page, bpn, count, true, wanted);
            numPieces++;
        }
        page += count;
    }
    wanted->resize(std::min(wanted->size(), most));  // a piece can take several
}

// The slots of a run that begins at guest page `first`.
void AddSlots(MonitorVCPU* vcpu, uint64_t first, const PhysMemRun& run, std::vector<Slot>* wanted) {
    if (IsInAperture(run)) {
        AddAperture(vcpu, first, run, wanted);
    } else if ((run.flags & PHYSMEM_RUN_HOLE) == 0) {
        AddPages(vcpu, first, first + run.delta, run.last - first + 1,
                 (run.flags & PHYSMEM_RUN_PROTECTED) == 0, wanted);
    }
}

// A bit for each page that the guest has written since the last call.
std::vector<uint64_t> TakeLog(MonitorVCPU* vcpu, const Slot& slot) {
    const uint64_t numPages = slot.memory_size >> kPageShift;
    std::vector<uint64_t> written((numPages + 63) / 64);
    kvm_dirty_log log = {};
    log.slot = slot.slot;
    log.dirty_bitmap = written.data();
    MonitorAsk(vcpu, vcpu->guest->vm, KVM_GET_DIRTY_LOG, &log, "KVM_GET_DIRTY_LOG");
    return written;
}

// Pages that the guest has written since the last report. A page that the process doesn't know of
// is saved as zeros. There may be hundreds of thousands, while the guest is paused.
void ReportWritten(MonitorVCPU* vcpu, const Slot& slot) {
    if (slot.memory_size == 0 || (slot.flags & KVM_MEM_LOG_DIRTY_PAGES) == 0) {
        return;
    }
    const std::vector<uint64_t> written = TakeLog(vcpu, slot);
    if (thePhysMem->regions[slot.firstBPN >> 32].pageLocker != 0) {
        return;  // the monitor's own
    }
    constexpr size_t kWords = std::size(PhysMemRequest{}.written);
    for (size_t word = 0; word < written.size(); word += kWords) {
        const auto piece =
            std::span(written).subspan(word).first(std::min(kWords, written.size() - word));
        if (std::ranges::any_of(piece, [](uint64_t bits) { return bits != 0; })) {
            auto* const request = Monitor_NewArguments<PhysMemRequest>(vcpu);
            request->type = PHYSMEM_REQUEST_NOTE_WRITTEN;
            request->bpn = slot.firstBPN + word * 64;
            std::ranges::copy(piece, request->written);
            Monitor_Call(vcpu, USERCALL_PHYS_MEM);
        }
    }
}

// Real-mode code reaches 64 KiB above 1 MiB. With address line 20 off, it sees the first 64 KiB
// there. Those pages always have a slot of their own, so that switching the line changes no other.
std::vector<Slot> ApplyA20(const std::vector<Slot>& whole, bool on) {
    constexpr uint64_t kStart = 1 << 20;
    constexpr uint64_t kLength = 1 << 16;
    std::vector<Slot> parts;
    for (const Slot& slot : whole) {
        const uint64_t first = slot.guest_phys_addr;
        const auto show = [&](uint64_t from, uint64_t to, uint64_t address) {
            from = std::max(from, first);
            to = std::min<uint64_t>(to, first + slot.memory_size);
            if (from < to) {
                Slot part = slot;
                part.guest_phys_addr = address + from;
                part.memory_size = to - from;
                part.userspace_addr += from - first;
                part.firstBPN += (from - first) >> kPageShift;
                parts.push_back(part);
            }
        };
        show(0, kStart, 0);
        if (on) {
            show(kStart, kStart + kLength, 0);
        } else {
            show(0, kLength, kStart);
        }
        show(kStart + kLength, UINT64_MAX, 0);
    }
    return parts;
}

void Set(const MonitorVCPU& vcpu, kvm_userspace_memory_region slot) {
    if (vcpu.guest->vm.Request(KVM_SET_USER_MEMORY_REGION, &slot) != 0) {
        const int error = errno;
        Panic("Cannot map guest memory at %#llx: %s\n", slot.guest_phys_addr,
              Err_ErrnoToString(error));
    }
}

// Slots that stay aren't touched: KVM forgets all it knows of one that changes.
void Apply(MonitorVCPU* vcpu, std::vector<Slot> wanted) {
    const std::lock_guard lock(slotsLock);
    for (Slot& slot : slots) {
        const auto same =
            std::ranges::find_if(wanted, [&](const Slot& other) { return IsSame(slot, other); });
        if (same != wanted.end()) {
            wanted.erase(same);
        } else if (slot.memory_size != 0) {
            // Other regions may have gone already, and nobody saves them.
            if ((thePhysMem->regions[slot.firstBPN >> 32].flags & PHYSMEM_REGION_MAIN_MEMORY) !=
                0) {
                ReportWritten(vcpu, slot);
            }
            if (IsWatched(slot)) {
                const uint64_t first = slot.firstBPN & UINT32_MAX;
                Note(first, first + (slot.memory_size >> kPageShift));
            }
            slot.memory_size = 0;
            Set(*vcpu, slot);
        }
    }
    for (Slot& slot : wanted) {
        auto place = std::ranges::find(slots, 0u, &kvm_userspace_memory_region::memory_size);
        if (place == slots.end()) {
            slots.emplace_back();
            place = slots.end() - 1;
        }
        slot.slot = static_cast<uint32_t>(place - slots.begin());
        *place = slot;
        Set(*vcpu, slot);
    }
}

}  // namespace

MonitorMemoryPlace MonitorMemory_Find(uint64_t address) {
    const uint64_t gppn = address >> kPageShift;
    const std::shared_lock lock(runsLock);
    const auto run = std::ranges::lower_bound(runs, gppn, {}, &PhysMemRun::last);
    if (run == runs.end() || (run->flags & PHYSMEM_RUN_HOLE) != 0) {
        return {};
    }
    const bool isInAperture = IsInAperture(*run);
    const uint64_t bpn = isInAperture ? GetAperturePage(*run, gppn) : gppn + run->delta;
    if (bpn == kPhysMemNoBPN) {
        return {};
    }
    return {.region = static_cast<uint32_t>(bpn >> 32),
            .offset = (bpn & UINT32_MAX) << kPageShift | (address & (kPageSize - 1)),
            .isReadOnly = (run->flags & PHYSMEM_RUN_PROTECTED) != 0,
            .isInAperture = isInAperture};
}

void MonitorMemory_Load(MonitorVCPU* vcpu) {
    FetchTable(vcpu);
    std::vector<Slot> wanted;
    for (const bool isAperture : {false, true}) {  // which gets the slots that are left
        uint64_t first = 0;
        for (const PhysMemRun& run : runs) {
            if (IsInAperture(run) == isAperture) {
                AddSlots(vcpu, first, run, &wanted);
            }
            first = run.last + 1;
        }
    }
    auto* const lines = static_cast<std::atomic<uint8_t>*>(SharedArea_GetPerVM("a20Lines", 2));
    const bool on = lines[0] != 0 || lines[1] != 0;
    *kSharedA20Enabled.Get() = on;
    Apply(vcpu, ApplyA20(wanted, on));
}

void MonitorMemory_ReportWritten(MonitorVCPU* vcpu) {
    const std::lock_guard lock(slotsLock);
    for (const Slot& slot : slots) {
        if (!IsWatched(slot)) {
            ReportWritten(vcpu, slot);
        }
    }
}

MonitorPageRange MonitorMemory_TakeWritten(MonitorVCPU* vcpu, uint32_t region) {
    const std::lock_guard lock(slotsLock);
    watchedRegion = region;
    for (const Slot& slot : slots) {
        if (!IsWatched(slot)) {
            continue;
        }
        const uint64_t first = slot.firstBPN & UINT32_MAX;
        const std::vector<uint64_t> written = TakeLog(vcpu, slot);
        for (uint64_t word = 0; word < written.size(); word++) {
            if (const uint64_t bits = written[word]; bits != 0) {
                const uint64_t page = first + word * 64;
                Note(page + static_cast<uint64_t>(std::countr_zero(bits)),
                     page + static_cast<uint64_t>(std::bit_width(bits)));
            }
        }
    }
    return std::exchange(noted, {});
}

// The process does the work: KVM sees guest memory through the process's own mapping, and brings a
// page back when the guest uses it again.
void MonitorMemory_ReleasePages(MonitorVCPU* vcpu) {
    const std::atomic_ref pending(kSharedMemSchedInfo.Get()->servicesPending);
    // All batches use the same list. Who serves them takes over what is asked for meanwhile.
    static std::atomic<bool> serving = false;
    while (pending != 0 && !serving.exchange(true)) {
        pending = 0;
        const auto* const work = Monitor_NewArguments<MemServicesWork>(vcpu);
        do {
            Monitor_Call(vcpu, USERCALL_GET_MEMORY_WORK);
            if (work->count != 0) {
                Monitor_Call(vcpu, USERCALL_MEMORY_WORK_DONE);
            }
        } while (work->pendingKinds != 0);
        serving = false;
    }
}

void MonitorMemory_Forget() {
    runs.clear();
    aperture.clear();
    slots.clear();
    watchedRegion = 0;
    noted = {};
}
