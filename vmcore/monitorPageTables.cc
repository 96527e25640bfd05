#include "vmcore/monitorPageTables.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <string>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/main/host/vmmonUser.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/linker/symbolTable.h"
#include "vmcore/loader/monLoader.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/sharedArea.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/monPt_user"

Monitor* theMonitor = nullptr;
uint64_t crossGDTMPN = kMonitorNoMPN;

namespace {

constexpr uint64_t kPresent = 0x1;
constexpr uint64_t kUsedTable = 0x63;  // present, writable, accessed, dirty
constexpr uint64_t kReadOnlyPage = 0x61;
constexpr uint64_t kNoExecute = uint64_t{1} << 63;
constexpr uint64_t kMPNMask = 0x000ffffffffff000;

constexpr uint32_t kFirstDirectoryEntry = 480;
constexpr uint16_t kCodeSelector = 0xFC8;
constexpr uint64_t kFirstCode = 0xFFFFFFFFFF000000;
constexpr uint32_t kCrossVersion = 361 << 16;
constexpr uint32_t kCrossGDTVersion = 6039;
constexpr uint64_t kCrossFeatureXSAVE = 0x40000;
constexpr uint32_t kHostHasXSAVE = 1u << 26;  // of leaf 1's ECX
constexpr uint64_t kLongestInstruction = 15;

MonitorVCPUPages& Pages(int vcpu) {
    VERIFY(static_cast<size_t>(vcpu) < theMonitor->vcpus.size());
    return theMonitor->vcpus[static_cast<size_t>(vcpu)];
}

uint32_t SlotOf(uint64_t page) {
    VERIFY(page >= kMonitorFirstPage && page - kMonitorFirstPage < kMonitorPages);
    return static_cast<uint32_t>((page - kMonitorFirstPage) / 512);
}

uint64_t EntryFor(const void* page, uint64_t flags) { return VMMon_LookUpMPN(page) << 12 | flags; }

// Makes a page table count, and reachable for the monitor itself.
void EnterTable(int vcpu, uint32_t slot) {
    MonitorVCPUPages& pages = Pages(vcpu);
    if (pages.tables[slot] == nullptr) {
        return;
    }
    const uint64_t mpn = VMMon_LookUpMPN(pages.tables[slot]);
    pages.directory[kFirstDirectoryEntry + slot] = mpn << 12 | kUsedTable;
    MonitorPT_MapPage(vcpu, kMonitorTablesPage + slot, mpn, MonitorAccess::Writable,
                      MonitorCode::Yes);
}

// ---- Linking -----------------------------------------------------------------------------------

bool LoadCrossPages() {
    const std::optional<std::string> section = VMLoader_ReadBlobSection(".crosspage");
    if (!section || section->empty()) {
        Warning("Failure loading crosspage section: %s\n", ".crosspage");
        return false;
    }
    if (section->size() != sizeof(VMCrossPage)) {
        Log("Failure loading crosspage.\nLoaded size: %d, VMCrossPage size: %u\n",
            static_cast<int>(section->size()), static_cast<unsigned>(sizeof(VMCrossPage)));
        return false;
    }
    Log("Loaded crosspage: %s. Size = %d bytes.\n", ".crosspage",
        static_cast<int>(section->size()));
    for (MonitorVCPUPages& pages : theMonitor->vcpus) {
        memcpy(static_cast<void*>(pages.crossPage), section->data(), sizeof(VMCrossPage));
    }
    const uint32_t version = theMonitor->vcpus[0].crossPage->version;
    if (version != kCrossVersion) {
        Log("%s: mismatch: Worldswitch version %u.%u; QEV compiled version %u.%u\n",
            "MonitorHostedInitCrossPage", version >> 16, version & 0xFFFF, kCrossVersion >> 16,
            kCrossVersion & 0xFFFF);
        return false;
    }
    return true;
}

void LinkTables(int vcpu) {
    MonitorVCPUPages& pages = Pages(vcpu);
    if ((CPUID_GetRegs(CPUID_GetHost(), 1).ecx & kHostHasXSAVE) != 0) {
        pages.crossPage->features |= kCrossFeatureXSAVE;
    }
    pages.crossPage->rootAddress = VMMon_LookUpMPN(pages.root) << 12;
    pages.directoryPointers[511] = EntryFor(pages.directory, kUsedTable);
    pages.root[511] = EntryFor(pages.directoryPointers, kUsedTable);
    for (uint32_t slot = 0; slot < kMonitorSlots; slot++) {
        EnterTable(vcpu, slot);
    }
    pages.linked = true;
}

// The stacks that interrupts switch to: those that can strike anywhere have their own.
uint8_t StackOf(int vector) {
    switch (vector) {
        case 2:
            return 2;
        case 8:
            return 1;
        case 18:
            return 4;
        default:
            return 3;
    }
}

void FillInterruptTable(std::byte* table, uint64_t firstHandler) {
    for (int vector = 0; vector < 256; vector++) {
        // The handler of 14, page faults, is twice as long as the others.
        const uint64_t handler = firstHandler + 16u * static_cast<unsigned>(vector + (vector > 14));
        const uint64_t low = (handler & 0xFFFF) | uint64_t{kCodeSelector} << 16 |
                             uint64_t{StackOf(vector)} << 32 | uint64_t{0x8E} << 40 |
                             (handler >> 16 & 0xFFFF) << 48;
        const uint64_t gate[2] = {low, handler >> 32};
        memcpy(table + vector * 16, gate, sizeof gate);
    }
}

bool IntroduceToLayer() {
    const auto record = std::make_unique<VMMonCrossGDT>();
    record->version = kCrossGDTVersion;
    record->firstMonitorPage = kMonitorFirstPage;
    record->lastMonitorPage = kMonitorFirstPage + kMonitorPages - 1;
    std::ranges::transform(theMonitor->vcpus, record->crossPages, [](const auto& pages) {
        return reinterpret_cast<uint64_t>(pages.crossPage);
    });
    const int code = VMMon_InitCrossGDT(record.get());
    if (code != 0) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.hosted32.vmmonInitFailure)The initialization of the %s device driver has "
            "failed. Execution of this virtual machine cannot continue.\n\nPlease check the system "
            "log for details of the failure.\n\nFailure code: %d",
            ProductState_GetName(), code);
        return false;
    }
    crossGDTMPN = record->mpn;
    theMonitor->layerPages = record->numPages;
    OvhdMem_AllocPages(OvhdUser_MonWired, theMonitor->layerPages);
    return true;
}

// False when the page can't be read.
bool ReadPage(int vcpu, uint32_t page, void* buffer) {
    memset(buffer, 0xFF, kPageSize);
    const uint64_t mpn = MonitorPT_LookupMPN(vcpu, page);
    const char* error = nullptr;
    if (mpn == kMonitorNoMPN || VMMon_ReadPage(mpn, buffer, &error)) {
        return true;
    }
    Log("CoreDump error: %s, page %#lx (%#lx) %s\n", "Read", kMonitorFirstPage + page, mpn, error);
    return false;
}

}  // namespace

Monitor::Monitor(const DeviceOps* monitorOps, int numVCPUs)
    : Device("VMM", monitorOps), vcpus(static_cast<size_t>(numVCPUs)) {}

bool MonitorPT_EnsurePageTable(int vcpu, uint64_t page) {
    MonitorVCPUPages& pages = Pages(vcpu);
    const uint32_t slot = SlotOf(page);
    if (pages.tables[slot] != nullptr) {
        return false;
    }
    std::byte* table;
    if (slot < kMonitorSharedSlot) {
        VERIFY(pages.tablesTaken < kMonitorTablesPerVCPU);
        const size_t index =
            static_cast<size_t>(vcpu) * kMonitorTablesPerVCPU + pages.tablesTaken++;
        table = theMonitor->tables + index * kPageSize;
    } else {
        VERIFY(theMonitor->sharedTables != nullptr);
        table = theMonitor->sharedTables + (slot - kMonitorSharedSlot) * kPageSize;
    }
    pages.tables[slot] = reinterpret_cast<uint64_t*>(table);
    if (pages.linked) {
        EnterTable(vcpu, slot);
    }
    return true;
}

void MonitorPT_MapPage(int vcpu, uint64_t page, uint64_t mpn, MonitorAccess access,
                       MonitorCode code) {
    MonitorPT_EnsurePageTable(vcpu, page);
    Pages(vcpu).tables[SlotOf(page)][page % 512] =
        mpn << 12 | (access == MonitorAccess::Writable ? kUsedTable : kReadOnlyPage) |
        (code == MonitorCode::Yes ? 0 : kNoExecute);
}

std::byte* MonitorPT_MapRange(int vcpu, uint64_t firstPage, uint64_t count, MonitorAccess access,
                              MonitorCode code, std::byte* address) {
    for (uint64_t page = 0; page < count; page++, address += kPageSize) {
        MonitorPT_MapPage(vcpu, firstPage + page, VMMon_LookUpMPN(address), access, code);
    }
    return address;
}

void MonitorPT_MapSection(int vcpu, const VMLoaderSection& section, std::byte* address) {
    if (section.size == 0) {
        return;
    }
    // A page that another section begins in is that one's.
    const uint64_t skipped = -section.address % kPageSize;
    const uint64_t first = (section.address + skipped) / kPageSize;
    const uint64_t last = (section.address + section.size - 1) / kPageSize;
    const uint64_t misplaced = reinterpret_cast<uintptr_t>(address) % kPageSize;
    if (skipped != 0 && misplaced != 0) {
        address += kPageSize - misplaced;
    }
    if (first <= last) {
        MonitorPT_MapRange(vcpu, first, last - first + 1,
                           section.writable ? MonitorAccess::Writable : MonitorAccess::ReadOnly,
                           section.name == ".text" ? MonitorCode::Yes : MonitorCode::No, address);
    }
}

void MonitorPT_InitVCPU(int vcpu, std::byte** next) {
    MonitorVCPUPages& pages = Pages(vcpu);
    const auto take = [&] { return std::exchange(*next, *next + kPageSize); };
    for (uint64_t** const directory : {&pages.root, &pages.directoryPointers, &pages.directory}) {
        *directory = reinterpret_cast<uint64_t*>(take());
    }
    pages.crossPage = reinterpret_cast<VMCrossPage*>(take());
    memset(static_cast<void*>(pages.crossPage), 0, sizeof(VMCrossPage));
    MonitorPT_MapRange(vcpu, kMonitorDirectoriesPage, 3, MonitorAccess::Writable, MonitorCode::Yes,
                       reinterpret_cast<std::byte*>(pages.root));
    if (vcpu == 0) {
        for (uint32_t slot = kMonitorSharedSlot; slot < kMonitorSlots; slot++) {
            MonitorPT_EnsurePageTable(vcpu, kMonitorFirstPage + uint64_t{slot} * 512);
        }
    }
    MonitorPT_MapRange(vcpu, kMonitorCrossPage, 1, MonitorAccess::Writable, MonitorCode::Yes,
                       reinterpret_cast<std::byte*>(pages.crossPage));
}

bool MonitorPT_Link() {
    if (!LoadCrossPages()) {
        return false;
    }
    const SymbolTable* const symbols = VMLoader_GetSymbols();
    const SymbolRecord* const handlers =
        symbols == nullptr ? nullptr : SymbolTable_Find(*symbols, "int_0");
    VERIFY(handlers != nullptr);
    for (size_t vcpu = 0; vcpu < theMonitor->vcpus.size(); vcpu++) {
        LinkTables(static_cast<int>(vcpu));
        FillInterruptTable(theMonitor->vcpus[vcpu].interruptTable,
                           SymbolTable_SymbolAddress(*handlers));
    }
    return IntroduceToLayer();
}

void MonitorPT_FillLate() {
    for (size_t vcpu = 0; vcpu < theMonitor->vcpus.size(); vcpu++) {
        for (uint32_t slot = 0; slot < kMonitorSharedSlot &&
                                theMonitor->vcpus[vcpu].tablesTaken < kMonitorTablesPerVCPU;
             slot++) {
            MonitorPT_EnsurePageTable(static_cast<int>(vcpu),
                                      kMonitorFirstPage + uint64_t{slot} * 512);
        }
    }
}

void Monitor_SetStackFrame(int vcpu, uint64_t entry) {
    MonitorVCPUPages& pages = Pages(vcpu);
    uint64_t frame[2] = {vcpu == 0 ? kFirstCode : entry, kCodeSelector};
    uint64_t& top = pages.crossPage->monitorStackPointer;
    const uint64_t used = top - kMonitorStackPage * kPageSize;
    VERIFY(used >= sizeof frame && used <= kMonitorStackPages * kPageSize);
    top -= sizeof frame;
    memcpy(pages.stack + used - sizeof frame, frame, sizeof frame);
}

void* Monitor_GetRootPage(int vcpu) { return Pages(vcpu).root; }

void* Monitor_GetVCPUExtraPage(int vcpu) {
    void*& page = Pages(vcpu).extraPage;
    if (page == nullptr) {
        page = Mem_Map(OvhdUser_vhvCachedVMCS, kPageSize, nullptr, MEM_LOCK);
    }
    return page;
}

void Monitor_PublishEntry(uint64_t address) {
    *SharedArea_GetPerVM<uint64_t>("vmmCodeEntry") = address;
}

VMCrossPage* Monitor_GetCrossPage(int vcpu) {
    return theMonitor == nullptr ? nullptr : Pages(vcpu).crossPage;
}

uint64_t MonitorPT_LookupMPN(int vcpu, uint32_t page) {
    const MonitorVCPUPages& pages = Pages(vcpu);
    VERIFY(page < kMonitorPages);
    const uint64_t* const table = pages.tables[page / 512];
    if (pages.noDump[page] || table == nullptr || (table[page % 512] & kPresent) == 0) {
        return kMonitorNoMPN;
    }
    return (table[page % 512] & kMPNMask) >> 12;
}

void Monitor_DumpPages(int vcpu, uint32_t count, MonitorPageWriter write, void* data) {
    std::byte buffer[kPageSize];
    for (uint32_t page = 0; page < count; page++) {
        static_cast<void>(ReadPage(vcpu, page, buffer));
        if (!write(data, buffer)) {
            const int error = errno;
            Log("CoreDump error: %s, page %#lx (%#lx) %s\n", "Write", kMonitorFirstPage + page,
                MonitorPT_LookupMPN(vcpu, page), Err_ErrnoToString(error));
        }
    }
}

void Monitor_ReadPages(int vcpu, uint32_t first, uint32_t end, std::byte* buffer) {
    for (uint32_t page = first; page < end; page++, buffer += kPageSize) {
        static_cast<void>(ReadPage(vcpu, page, buffer));
    }
}

bool MonitorMem_Prepare(uint64_t address) {
    MonitorWindow& window = theMonitor->window;
    const uint64_t page = address / kPageSize;
    if (page < kMonitorFirstPage) {
        return false;
    }
    const auto index = static_cast<uint32_t>(page - kMonitorFirstPage);
    if (window.numPages == 0 || window.firstPage != page) {
        window.numPages = 0;
        if (!ReadPage(0, index, window.bytes.data())) {
            return false;
        }
        window.firstPage = page;
        window.numPages = 1;
    }
    const bool crosses = address % kPageSize + kLongestInstruction > kPageSize;
    if (crosses && index + 1 < kMonitorPages) {
        window.numPages = 1;
        if (!ReadPage(0, index + 1, window.bytes.data() + kPageSize)) {
            return false;
        }
        window.numPages = 2;
    }
    return true;
}

int MonitorMem_Copy(uint64_t address, size_t length, void* destination) {
    constexpr int kCopied = -1;
    constexpr int kPageFault = 14;
    const MonitorWindow& window = theMonitor->window;
    const uint64_t offset = address - window.firstPage * kPageSize;
    const uint64_t size = window.numPages * kPageSize;
    if (offset > size || length > size - offset) {
        return kPageFault;
    }
    memcpy(destination, window.bytes.data() + offset, length);
    return kCopied;
}

void MonitorMem_Done() {}  // the pages stay for the next instruction

uint64_t Monitor_MakeSegmentDescriptor(uint32_t base, uint32_t limit, uint32_t type) {
    constexpr uint64_t kNotSystem = uint64_t{1} << 44;
    constexpr uint64_t kSegmentPresent = uint64_t{1} << 47;
    constexpr uint64_t k32Bit = uint64_t{1} << 54;
    constexpr uint64_t kCountsPages = uint64_t{1} << 55;
    constexpr uint32_t kMostBytes = 0xFFFFF;
    uint64_t flags = kSegmentPresent | k32Bit | uint64_t{type & 0xF} << 40;
    if (type == 2 || type == 10) {
        flags |= kNotSystem;
    }
    if (limit > kMostBytes) {
        flags |= kCountsPages;
        limit /= kPageSize;
    }
    return flags | (limit & 0xFFFF) | uint64_t{limit >> 16} << 48 |
           uint64_t{base & 0xFFFFFF} << 16 | uint64_t{base >> 24} << 56;
}
