// The guest's half of a core dump, for a panic of the monitor that the guest may have caused.
//
// "debug.guest":
//
//     offset          bytes   meaning
//     0               77      GuestHeader
//     77              394 n   VCPURecord of each of n virtual CPUs
//     77 + 394 n      4096 n  the host's control structure of each, or zeros
//
// "debug.vmem" holds main memory, page by page.
#include "vmcore/dump/coreDumpInt.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "qev/calls/backdoor.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/vtState.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/sharedArea.h"
#include "vmmon/requests.h"

namespace {

// Packed, since the file's offsets are fixed: hostVendor sits at 9 right behind the single byte
// hasMemory, where natural alignment would move it to 12. lastGuestValue follows at 13 and
// mainMemory at 21. A new field would shift the records of the virtual CPUs, which start at 77.
struct [[gnu::packed]] GuestHeader {
    uint32_t version;
    uint32_t numVCPUs;
    uint8_t hasMemory;
    uint32_t hostVendor;  // CPUIDVendor
    uint64_t lastGuestValue;
    uint8_t mainMemory[56];  // the variable "mainMem"
};
static_assert(sizeof(GuestHeader) == 77);

// One after another without padding, so record i starts at 77 + 394 i. Within a record, the byte
// longMode puts monitorWord at 157 and registers at 161; nestedPageTable ends it at 386. The bases
// of FS and GS occur twice, here by name and again among the registers.
struct [[gnu::packed]] VCPURecord {
    uint32_t cr0;
    uint64_t cr2, cr3, cr4, cr8;
    uint64_t dr[6];  // 0 to 3, 6 and 7
    uint64_t gdtrLimit, gdtrBase, idtrLimit, idtrBase;
    uint64_t kernelGSBase, trBase;
    uint64_t fsBase, gsBase;
    uint32_t tr, ldtr;
    uint8_t longMode;
    uint32_t monitorWord;    // at 6776 of the context
    uint64_t registers[27];  // in the order of Linux's user_regs_struct
    uint8_t nestedGuest;
    uint64_t currentVMCS, nestedPageTable;
};
static_assert(sizeof(VCPURecord) == 394);

// The context keeps the flags in two parts. Each is masked, so that stray bits of one can't show
// up in the other; the 2 is the bit of RFLAGS that x86 always has set.
uint64_t Flags(const VCPUContext& context) {
    return (context.arithmeticFlags & kVCPUArithmeticFlags) |
           (context.systemFlags & kVCPUSystemFlags) | 2;
}

VCPURecord Describe(const VCPUContext& context) {
    constexpr uint64_t kLongModeActive = 1 << 10;
    constexpr size_t kMonitorWord = 6776;
    const auto& segments = context.segments;
    const auto& selectors = context.selectors;
    const uint64_t* r = context.generalRegisters;
    const uint64_t* dr = context.debugRegisters;
    // The zero among the registers, at index 15, fills the place of orig_rax, which belongs to
    // Linux system calls and has no counterpart here. Without it, everything from the instruction
    // pointer on would move by one place.
    VCPURecord record = {
        .cr0 = context.cr0,
        .cr2 = context.cr2,
        .cr3 = context.cr3,
        .cr4 = context.cr4,
        .cr8 = context.cr8,
        .dr = {dr[0], dr[1], dr[2], dr[3], dr[6], dr[7]},
        .gdtrLimit = context.gdtr.limit,
        .gdtrBase = context.gdtr.base,
        .idtrLimit = context.idtr.limit,
        .idtrBase = context.idtr.base,
        .kernelGSBase = context.kernelGSBase,
        .trBase = segments[VCPU_TR].base,
        .fsBase = segments[VCPU_FS].base,
        .gsBase = segments[VCPU_GS].base,
        .tr = selectors[VCPU_TR],
        .ldtr = selectors[VCPU_LDTR],
        .longMode = (context.efer & kLongModeActive) != 0,
        .monitorWord = 0,
        .registers = {r[15],
                      r[14],
                      r[13],
                      r[12],
                      r[VCPU_RBP],
                      r[VCPU_RBX],
                      r[11],
                      r[10],
                      r[9],
                      r[8],
                      r[VCPU_RAX],
                      r[VCPU_RCX],
                      r[VCPU_RDX],
                      r[VCPU_RSI],
                      r[VCPU_RDI],
                      0,
                      context.instructionPointer,
                      selectors[VCPU_CS],
                      Flags(context),
                      r[VCPU_RSP],
                      selectors[VCPU_SS],
                      segments[VCPU_FS].base,
                      segments[VCPU_GS].base,
                      selectors[VCPU_DS],
                      selectors[VCPU_ES],
                      selectors[VCPU_FS],
                      selectors[VCPU_GS]},
        .nestedGuest = context.nestedGuest,
        .currentVMCS = context.currentVMCS,
        .nestedPageTable = context.nestedPageTable,
    };
    // Fetched by byte offset, so a change to the layout of VCPUContext can silently make this
    // another value. memcpy avoids reading the context through a pointer of the wrong type.
    uint32_t word;
    memcpy(&word, reinterpret_cast<const char*>(&context) + kMonitorWord, sizeof word);
    record.monitorWord = word;
    return record;
}

// The machine address of the structure with which the host runs the virtual CPU; all ones: none.
uint64_t ControlStructure(int vcpu, CPUIDVendor hostVendor) {
    // Hosts of other vendors are taken to use AMD's scheme, where a shared variable of each
    // virtual CPU holds the address itself.
    if (hostVendor != CPUID_VENDOR_INTEL) {
        return *SharedArea_GetPerVCPU<uint64_t>(vcpu, "svmPhysCurrentVMCB");
    }
    // On Intel, `current` is an index into the slots. One past the end means that no structure is
    // loaded, so the bounds check is also the test for "none".
    const VTState& state = *kSharedVTState.Get(vcpu);
    return state.current < std::size(state.slots) ? state.slots[state.current].machineAddress
                                                  : UINT64_MAX;
}

// The results of the single writes are ignored on purpose: a failure sticks to the file, and Close
// reports it at the end. All records come before the first page; with two virtual CPUs the pages
// start at 77 + 2 * 394 = 865.
bool WriteVCPUs(CoreDumpFile* file, int numVCPUs) {
    Log("%s: writing %d VCPUs\n", "CoreDumpWriteVCPUs", numVCPUs);
    const CPUIDVendor vendor = CPUID_GetHost()->vendor;
    GuestHeader header = {
        .version = 2,
        .numVCPUs = static_cast<uint32_t>(numVCPUs),
        .hasMemory = 1,
        .hostVendor = static_cast<uint32_t>(vendor),
        .lastGuestValue = Backdoor_GetZulkEntryPoint(),
        .mainMemory = {},
    };
    memcpy(header.mainMemory, SharedArea_GetPerVM("mainMem", 56), sizeof header.mainMemory);
    file->WriteRecord(header);
    for (int vcpu = 0; vcpu < numVCPUs; vcpu++) {
        file->WriteRecord(Describe(*vcpuContextPtrs[vcpu]));
    }
    for (int vcpu = 0; vcpu < numVCPUs; vcpu++) {
        // From a byte address to a page number: 0x1009000 becomes 0x1009. Page 0 and numbers from
        // kVMMonNoMPN up stand for no page; the zeros written for them keep the pages of later
        // virtual CPUs at their offsets.
        const uint64_t page = ControlStructure(vcpu, vendor) / kCoreDumpPage;
        if (page == 0 || page >= kVMMonNoMPN) {
            file->WriteZeros(kCoreDumpPage);
        } else {
            file->WriteMachinePage(page, page, nullptr);
        }
    }
    return file->Close();
}

bool WriteMainMemory(CoreDumpFile* file) {
    constexpr uint64_t kPagesAtOnce = 64;
    // 256 KiB of zeros, static so that they don't burden the stack of a thread that may be
    // panicking.
    static constexpr std::array<uint8_t, kPagesAtOnce* kCoreDumpPage> kUnreadable = {};
    constexpr const char* kTag = "CoreDumpWriteMainMem";

    // In a panic the lock's owner may never give it back.
    const bool locked = physMemLock != nullptr && MXUser_TryAcquireRecLock(physMemLock);
    // Without guest memory there are 0 pages: the loop is skipped and the file is empty, which
    // still counts as success.
    const uint64_t numPages =
        thePhysMem == nullptr ? 0 : thePhysMem->regions[kPhysMemMainMemory].numPages;
    Log("%s: Start writing %#lx pages\n", kTag, numPages);
    bool ok = true;
    // Steps of 64 pages, the last one shorter: 130 pages are written as 64, 64 and 2. A failed
    // write ends the loop early.
    for (uint64_t page = 0; page < numPages && ok; page += kPagesAtOnce) {
        const uint64_t bytes = std::min(kPagesAtOnce, numPages - page) * kCoreDumpPage;
        PhysMemHandle handle;
        const uint8_t* data = PhysMem_GetRegion(kPhysMemMainMemory, page * kCoreDumpPage, bytes,
                                                PHYSMEM_READ | PHYSMEM_UNDER_LOCK, &handle);
        // If a step can't be mapped, zeros of the same length take its place, all 64 pages of it,
        // so that an offset in the file remains the offset in main memory. The handle is released
        // only where the mapping succeeded.
        if (PhysMem_IsError(data)) {
            ok = file->Write(kUnreadable.data(), bytes);
        } else {
            ok = file->Write(data, bytes);
            PhysMem_Release(&handle);
        }
    }
    if (locked) {
        MXUser_ReleaseRecLock(physMemLock);
    }
    // Close stands first, so that it runs even after a failed write.
    ok = file->Close() && ok;
    if (ok) {
        Log("%s: Written %#lx pages succesfully \n", kTag, numPages);
    }
    return ok;
}

}  // namespace

// The two files are independent: when one can't be created or completed, the other is still tried.
// Create logs its own failure, so a null pointer needs no further message.
void CoreDump_WriteGuest(int numVCPUs) {
    const auto guest = CoreDumpFile::Create("debug.guest");
    if (guest != nullptr && !WriteVCPUs(guest.get(), numVCPUs)) {
        Log("CoreDump: \"%s\" is incomplete.\n", guest->Path().c_str());
    }
    const auto memory = CoreDumpFile::Create("debug.vmem");
    if (memory != nullptr && !WriteMainMemory(memory.get())) {
        Log("CoreDump: \"%s\" is incomplete.\n", memory->Path().c_str());
    }
}
