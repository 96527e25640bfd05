// The checkpoint groups "cpuid" and "cpu".
//
// One function for each piece of state serves both directions: its items are written from the live
// state while the machine is saved, and replace it when they are read. An item that the checkpoint
// lacks leaves the live state alone, unless the code gives a default.
//
// Names, order and widths of the items belong to the files of all versions.
#include "vmcore/cpu/cptVcpu.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/guestIntegrity.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/hvCapsInt.h"
#include "vmcore/cpu/hyperV.h"
#include "vmcore/cpu/monitorPt.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/cpu/perfCounters.h"
#include "vmcore/cpu/vcpuCheck.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/vcpuOtherMSRs.h"
#include "vmcore/cpu/vmce.h"
#include "vmcore/intr/intr.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/intr/vcpuLapic.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorControl.h"
#include "vmcore/monitorPageTables.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedState.h"
#include "vmcore/time/vcpuTimes.h"
#include "vmcore/vcpuProgress.h"
#include "vmmon/requests.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/cptvmcore"

namespace {

// A step reports failure with a value below CHECKPOINT_DONE; that comparison is how the callers
// recognise it.
constexpr int kIOError = CHECKPOINT_IO_ERROR;
constexpr int kFailed = CHECKPOINT_FAILED;
constexpr int kDone = CHECKPOINT_DONE;

// A page number: shifted left by 12 it gives the address 0xffffffff000, which CheckpointMWait
// stores when no address is armed.
constexpr uint64_t kNoMWaitPage = 0xffffffff;
// The value of currentVMCS for which CheckpointNested moves no VMCS page.
constexpr uint64_t kNoVMCS = UINT64_MAX;
constexpr uint32_t kFPULine = 13;

// Set once in CptVCPU_RegisterGroups, before the groups can be called, and read through
// CptVCPU_IsBlockForm.
bool blockFormByHardware = false;

// ---- Items -------------------------------------------------------------------------------------

bool MoveItem(CheckpointState* state, const char* name, int first, int second, bool* value) {
    // The overloads choose the width of an item from the C++ type of the variable. Changing the
    // type of a variable that is passed to Restored therefore changes the file format.
    return Checkpoint_Bool(state, {name, first, second}, value);
}
bool MoveItem(CheckpointState* state, const char* name, int first, int second, uint8_t* value) {
    return Checkpoint_Uint8(state, {name, first, second}, value);
}
bool MoveItem(CheckpointState* state, const char* name, int first, int second, uint16_t* value) {
    return Checkpoint_Uint16(state, {name, first, second}, value);
}
bool MoveItem(CheckpointState* state, const char* name, int first, int second, uint32_t* value) {
    return Checkpoint_Uint32(state, {name, first, second}, value);
}
bool MoveItem(CheckpointState* state, const char* name, int first, int second, int64_t* value) {
    return Checkpoint_Int64(state, {name, first, second}, value);
}
bool MoveItem(CheckpointState* state, const char* name, int first, int second, uint64_t* value) {
    return Checkpoint_Uint64(state, {name, first, second}, value);
}

// The items of one virtual CPU.
class Items {
  public:
    // The direction and the form are sampled once here, so they stay the same for all steps of one
    // virtual CPU.
    Items(CheckpointState* state, int vcpu)
        : state(state),
          vcpu(vcpu),
          saving(Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING),
          blocks(CptVCPU_IsBlockForm(state)) {}

    CheckpointState* const state;
    const int vcpu;
    const bool saving;
    // Arrays are single items here; otherwise each element is an item with an index of its own.
    const bool blocks;

    // An item couldn't be written: the checkpoint is incomplete.
    bool WriteFailed() const { return writeFailed_; }

    // True when `value` has been replaced by that of the checkpoint.
    template <typename Value>
    bool Restored(const char* name, Value* value, int index = -1) {
        return Note(MoveItem(state, name, vcpu, index, value));
    }
    bool RestoredBlock(const char* name, void* data, int64_t length, int index = -1) {
        return Note(Checkpoint_Block(state, {name, vcpu, index}, data, length));
    }

    bool RestoredPage(const char* name, uint64_t* page) {
        return Note(Checkpoint_PPN(state, {name, vcpu}, page));
    }

    // State that is stored as it is. `Stored` tells the kind of the item.
    template <typename Stored, typename Live>
    bool Field(const char* name, Live* field, int index = -1) {
        // The item goes through a copy, so the live field changes only when something was read.
        // Narrowing loses detail: a uint8_t of 2 that is stored as bool comes back as 1. While
        // saving, the field itself is left untouched.
        auto value = static_cast<Stored>(*field);
        const bool restored = Restored(name, &value, index);
        if (restored) {
            *field = static_cast<Live>(value);
        }
        return restored;
    }

    // True when the checkpoint had the array, or part of it.
    template <typename Element>
    bool Array(const char* name, Element* elements, int count) {
        // The block is the raw memory of the elements, so their layout is part of the file format
        // in this form.
        if (blocks) {
            return RestoredBlock(name, elements, int64_t{count} * sizeof(Element));
        }
        bool any = false;
        for (int i = 0; i < count; i++) {
            // The |= doesn't short-circuit: the remaining elements must still be moved after the
            // first one has been found.
            any |= Restored(name, &elements[i], i);
        }
        return any;
    }

    // Bytes without a structure; several stretches of them have an index.
    bool Bytes(const char* name, uint8_t* bytes, uint32_t count, int index = -1) {
        if (blocks) {
            return RestoredBlock(name, bytes, count, index);
        }
        // The index of the item is taken by the byte's position, so the number of the stretch
        // moves into the name: byte 5 of stretch 2 of "xsave:subleaf" is item "xsave:subleaf:2"
        // with index 5.
        const std::string indexed =
            index == -1 ? name : std::string(name) + ":" + std::to_string(index);
        bool any = false;
        for (uint32_t i = 0; i < count; i++) {
            any |= Restored(indexed.c_str(), &bytes[i], static_cast<int>(i));
        }
        return any;
    }

    // A bit of a word.
    void Bit(const char* name, uint16_t* word, uint16_t bit) {
        // The other bits of the word keep their live values, so several items can share one word.
        bool set = (*word & bit) != 0;
        if (Restored(name, &set)) {
            *word = static_cast<uint16_t>(set ? *word | bit : *word & ~bit);
        }
    }

  private:
    // Gives the results of Restored their meaning. While saving it returns false even when the
    // write succeeded, and a failed write is remembered for WriteFailed. While restoring, false
    // means that the item is missing, which is no error. Code that supplies a default after a
    // false result must therefore test `saving` too, or it would overwrite live state during a
    // save.
    bool Note(bool moved) {
        writeFailed_ |= saving && !moved;
        return moved && !saving;
    }

    bool writeFailed_ = false;
};

// ---- Features ----------------------------------------------------------------------------------

bool HasX2Apic(const CPUIDSet* set) { return (CPUID_GetRegs(set, 1).ecx >> 21 & 1) != 0; }
bool HasXSAVE(const CPUIDSet* set) { return (CPUID_GetRegs(set, 1).ecx >> 26 & 1) != 0; }
bool HasExtApicSpace(const CPUIDSet* set) {
    return (CPUID_GetRegs(set, 0x80000001).ecx >> 3 & 1) != 0;
}
bool HostIsIntel() { return CPUID_GetHost()->vendor == CPUID_VENDOR_INTEL; }

// The components of the extended state, one bit each.
uint32_t XSAVEComponents(const CPUIDSet* set) {
    // Leaf 0xD lists the supported components in EAX, but means nothing without XSAVE, hence the
    // 0.
    return HasXSAVE(set) ? CPUID_GetRegs(set, 0xD).eax : 0;
}

// ---- General state -----------------------------------------------------------------------------

constexpr uint16_t kPresent = 0x80;  // VCPUSegmentCache::rights
// Bit 15 here is bit 23 of the descriptor's high word, the granularity bit: limits then count in
// pages of 4 KB.
constexpr uint16_t kGranular = 0x8000;
// The four bits left out, 16 to 19, hold a part of the limit in a descriptor. Rights of 0xc093 are
// stored as 0xc09300.
constexpr uint32_t kStoredRights = 0xf0ff00;  // the rights shifted left by 8, as in descriptors
constexpr uint32_t kStoredPresent = 0x8000;
constexpr uint32_t kVirtual8086 = 0x20000;  // of the system flags

bool InProtectedMode(const VCPUContext& context) { return (context.cr0 & 1) != 0; }
// The rule of real mode: selector 0xf000 goes with base 0xf0000. After a processor reset CS has
// that selector with base 0xffff0000, so it doesn't match.
bool BaseFollowsSelector(const VCPUContext& context, int segment) {
    return context.segments[segment].base == uint64_t{context.selectors[segment]} * 16;
}

// Turns the stored descriptor form back into the cached one and repairs combinations that the
// processor wouldn't accept. The caller has already put the stored limit into the cache;
// `limitRestored` says whether it still has to be scaled to bytes.
void RestoreRights(VCPUContext* context, int segment, uint32_t stored, bool limitRestored) {
    VCPUSegmentCache* cache = &context->segments[segment];
    uint32_t rights = stored >> 8;
    if ((stored & kStoredPresent) == 0) {
        // VT-x needs unusable segments to look like flat ones.
        if (HostIsIntel()) {
            // Adds granularity, the 32-bit flag and the type of a writable, accessed data segment;
            // the present bit stays clear. With the limit below, the scaling at the end gives
            // 0xffffffff.
            rights |= 0xc013;
            cache->limit = 0xfffff;
            limitRestored = true;
            // FS and GS keep their bases, because 64-bit code uses these even when the segment is
            // otherwise unusable.
            if (segment != VCPU_FS && segment != VCPU_GS) {
                cache->base = 0;
            }
        } else {
            // Other hosts get the same type without the granularity bit, and base and limit stay
            // as they were read.
            rights |= 0x4013;
        }
    } else {
        // Type 1 is an available 16-bit TSS, which is no valid content for LDTR. There it becomes
        // 0x82, a present LDT.
        const bool unused = (rights & 0xf) == 1;
        if (segment == VCPU_LDTR && unused) {
            rights = 0x82;
        } else if (segment == VCPU_TR && (unused || context->selectors[segment] < 4)) {
            // TR must hold a busy TSS for the guest to run, so type 1 or a null selector (0 to 3)
            // is replaced by 0x8b, a present and busy one.
            rights = 0x8b;
        }
    }
    cache->rights = static_cast<uint16_t>(rights);
    // A limit that didn't come from the checkpoint is in bytes already and must not be scaled
    // again. A stored 0xfffff becomes 0xfffff << 12 | 0xfff = 0xffffffff.
    if (limitRestored && (rights & kGranular) != 0) {
        cache->limit = cache->limit << 12 | 0xfff;
    }
}

// Moves selector, limit, base and rights of one segment. The rights come last, because
// RestoreRights needs the selector and may correct the limit and base that were read before.
void CheckpointSegment(Items& items, VCPUContext* context, int segment) {
    VCPUSegmentCache* cache = &context->segments[segment];
    items.Field<uint32_t>("S", &context->selectors[segment], segment);

    // Granular segments store their limit in pages, as descriptors do: 0xffffffff is written as
    // 0xfffff.
    uint32_t limit = (cache->rights & kGranular) != 0 ? cache->limit >> 12 : cache->limit;
    const bool limitRestored = items.Restored("S.limit", &limit, segment);
    if (limitRestored) {
        cache->limit = limit;
    }
    // A base above 4 GB would be cut off in the 32-bit item, so that item is then left out of the
    // file.
    if (!items.saving || cache->base <= UINT32_MAX) {
        items.Field<uint32_t>("S.base", &cache->base, segment);
    }
    // Read after "S.base", so the full base wins when both are there, and a file with just the
    // 32-bit item still works.
    items.Field<uint64_t>("S.base64", &cache->base, segment);

    uint32_t rights = uint32_t{cache->rights} << 8 & kStoredRights;
    if (items.saving && segment == VCPU_CS && !InProtectedMode(*context) &&
        BaseFollowsSelector(*context, segment)) {
        // Older versions want to see a segment without an access byte's type here.
        items.Restored("csRights", &rights);
        // Keeps the upper bits and puts 3 in place of the type: 0x9b00 is stored as 0x9300. The
        // true rights have just gone into "csRights".
        rights = (rights & ~0xfffu) | 0x300;
    }
    bool restored = items.Restored("S.rights", &rights, segment);
    if (!items.saving && segment == VCPU_CS) {
        // Reads into the same variable after "S.rights", so the true rights replace the adapted
        // ones for CS. Without this item the value from "S.rights" stands.
        restored |= items.Restored("csRights", &rights);
    }
    if (restored) {
        RestoreRights(context, segment, rights, limitRestored);
    }
}

// How the virtual CPU came by the contents of each segment register: four bits each.
uint32_t SegmentState(const VCPUContext& context) {
    constexpr uint32_t kFromSelector = 1, kVirtual8086Segment = 2, kOther = 8;
    // LDTR and TR are outside the loop below and are reported as kOther.
    uint32_t word = kOther << 4 * VCPU_LDTR | kOther << 4 * VCPU_TR;
    for (int segment = VCPU_ES; segment <= VCPU_GS; segment++) {
        // A CS whose low two selector bits differ from the current privilege level counts as
        // loaded from its selector, in protected mode too.
        const bool otherPrivilege =
            segment == VCPU_CS && (context.selectors[segment] & 3) != context.privilegeLevel;
        uint32_t state = kOther;
        if (InProtectedMode(context) && (context.systemFlags & kVirtual8086) != 0) {
            state = kVirtual8086Segment;
        } else if ((context.segments[segment].rights & kPresent) != 0 &&
                   (otherPrivilege ||
                    (!InProtectedMode(context) && BaseFollowsSelector(context, segment)))) {
            state = kFromSelector;
        }
        // Four bits per segment at its register number, so the numbering of the registers is part
        // of the stored word.
        word |= state << 4 * segment;
    }
    return word;
}

// Item by item, the eight old registers have both a 64-bit name and a 32-bit one. A save writes
// both; a restore takes the 32-bit item just for registers whose 64-bit item was missing.
void CheckpointGeneralRegisters(Items& items, VCPUContext* context) {
    if (items.blocks) {
        items.RestoredBlock("gpregs", context->generalRegisters, sizeof context->generalRegisters);
        return;
    }
    struct Register {
        const char* name;
        VCPURegister number;
    };
    static constexpr Register kNames[] = {{"rax", VCPU_RAX}, {"rbx", VCPU_RBX}, {"rcx", VCPU_RCX},
                                          {"rdx", VCPU_RDX}, {"rdi", VCPU_RDI}, {"rsi", VCPU_RSI},
                                          {"rbp", VCPU_RBP}, {"rsp", VCPU_RSP}};
    static constexpr Register kLowNames[] = {
        {"eax", VCPU_RAX}, {"ebx", VCPU_RBX}, {"ecx", VCPU_RCX}, {"edx", VCPU_RDX},
        {"edi", VCPU_RDI}, {"esi", VCPU_RSI}, {"ebp", VCPU_RBP}, {"esp", VCPU_RSP}};
    // One bit per register whose 64-bit item was read. It stays 0 during a save, because Restored
    // returns false then, and so the loop at the end writes the 32-bit items as well.
    uint32_t restored = 0;
    for (const Register& row : kNames) {
        if (items.Restored(row.name, &context->generalRegisters[row.number])) {
            restored |= 1u << row.number;
        }
    }
    static constexpr const char* kHighNames[] = {"r8",  "r9",  "r10", "r11",
                                                 "r12", "r13", "r14", "r15"};
    // These registers don't exist in 32-bit mode, so there is no second name to fall back on.
    for (int i = 0; i < 8; i++) {
        items.Restored(kHighNames[i], &context->generalRegisters[VCPU_R8 + i]);
    }
    // All that 32-bit machines have.
    for (const Register& row : kLowNames) {
        if ((restored >> row.number & 1) == 0) {
            // Reading the 32-bit item clears the upper half of the register; doing so after a
            // 64-bit item had been read would destroy its value.
            items.Field<uint32_t>(row.name, &context->generalRegisters[row.number]);
        }
    }
}

// Runs first for each virtual CPU. The arithmetic flags are stored apart from the system flags,
// which CheckpointControl moves as "EFLAGS".
int CheckpointGeneral(Items& items, VCPUContext* context) {
    constexpr uint32_t kFlags = kVCPUArithmeticFlags | 2;
    // Bit 1 of the flags register is fixed at 1. Bits outside kFlags are neither stored nor
    // replaced.
    uint32_t flags = (context->arithmeticFlags & kVCPUArithmeticFlags) | 2;
    if (items.Restored("eflags", &flags)) {
        context->arithmeticFlags = (context->arithmeticFlags & ~kFlags) | (flags & kFlags);
    }
    if (!items.saving) {
        *kSharedCurCptState.Get() = CHECKPOINT_MODE_RESTORING;
        *kSharedRequestedCptState.Get() = CHECKPOINT_MODE_RESTORING;
    }

    // A halted virtual CPU is behind its HLT; the old item points at it.
    const bool wasHalted = context->haltState == 1;
    if (!items.Restored("rip", &context->instructionPointer)) {
        // HLT is one byte long: a virtual CPU halted at 0x1001 has 0x1000 in the old item. The old
        // item is read when "rip" is missing, and written beside it during a save.
        auto eip = static_cast<uint32_t>(context->instructionPointer - (wasHalted ? 1 : 0));
        if (items.Restored("eip", &eip)) {
            context->instructionPointer = eip;
        }
    }
    bool halted = wasHalted;
    // haltState has further values than 0 and 1 (CheckpointMWait tests for 3). Writing it just on
    // a difference keeps such a value from being flattened by an item that says "not halted".
    if (items.Restored("halted", &halted) && halted != wasHalted) {
        context->haltState = halted;
    }

    CheckpointGeneralRegisters(items, context);
    for (int segment = VCPU_ES; segment <= VCPU_TR; segment++) {
        CheckpointSegment(items, context, segment);
    }
    // The default for restoring is eight times kOther. The live context isn't used then, so an old
    // checkpoint doesn't inherit a guess from the segments.
    uint32_t segmentState = items.saving ? SegmentState(*context) : 0x88888888;
    items.Restored("selState", &segmentState);
    if (!items.saving) {
        context->segmentState = segmentState;
    }

    auto time = static_cast<int64_t>(VCPUProgress_GetCycles(items.vcpu));
    if (items.Restored("curVtime", &time)) {
        VCPUProgress_SetCycles(items.vcpu, static_cast<uint64_t>(time));
    }
    VCPUTimes* times = vcpuTimesPtrs[items.vcpu];
    items.Field<int64_t>("tscOffset", &times->tscOffset);
    items.Field<uint64_t>("tscAdjustDelta", &times->tscAdjustDelta);

    // Without the item, the machine counts as having one core per socket, whatever the live
    // context says.
    uint8_t cores = items.saving ? context->coresPerSocket : 1;
    items.Restored("coresInSocket", &cores);
    // Refusal by the CPUID code ends the restore before the context takes the number over.
    if (!items.saving && !CPUID_SetCoresPerSocket(cores)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.nonUniformCores)The suspended image contains a non-uniform "
            "number of cores per socket and cannot be restored.");
        return kFailed;
    }
    context->coresPerSocket = cores;
    return kDone;
}

// ---- Virtualization within the guest -----------------------------------------------------------

int CheckpointVVTMSRs(Items& items, VCPUContext*) {
    // These values belong to the whole machine, so the first virtual CPU moves them for the
    // others.
    if (items.vcpu != 0) {
        return kDone;
    }
    if (HV_HasVTx(CPUID_GetGuest())) {
        VVTMSRs& msrs = *kSharedVVTMSRs.Get();
        auto count = static_cast<uint32_t>(HV_VVTMSRCount());
        items.Restored("NumVVTMSRs", &count);
        // The count comes from the file and bounds the loop, so it is compared with the size of
        // the array before anything is read into it. With too large a count the loop doesn't run,
        // and the restore fails below.
        const bool known = count <= std::size(msrs);
        for (uint32_t i = 0; known && i < count; i++) {
            items.Restored("VVTMSR", &msrs[i], static_cast<int>(i));
        }
        if (!items.saving) {
            if (known) {
                // Must follow the loop, because the table is built from the values just read, and
                // precede the check that decides whether this host can provide them.
                MSR_BuildGuestMSRs();
            }
            if (!known || !HV_CheckVVTMSRs()) {
                Msg_AppendFormatted(
                    "@&!*@*@(msg.checkpoint.VVTMSRCheck.mismatch)This machine or version of %s "
                    "does not support the virtualized Intel VT-x/EPT features required by this "
                    "virtual machine. Resume the checkpoint on a machine that supports the "
                    "required virtualized Intel VT-x/EPT features.",
                    ProductState_GetName());
                return kIOError;
            }
        }
    }
    auto* capabilities = SharedArea_GetPerVM<uint64_t>("msrArchCapabilities");
    // Nothing in the file means 4 here, not the live value that is already in the shared area.
    if (!items.Restored("msrArchCapabilities", capabilities) && !items.saving) {
        *capabilities = 4;
    }
    return kDone;
}

// The TPR of a guest's guest, where the monitor keeps it.
struct VVTShadowTPR {
    uint8_t value;
    uint8_t valid;
};

// Depends on nestedGuest and currentVMCS, which CheckpointControl has moved just before. The
// conditions thus look at the restored values during a restore, and at the live ones during a
// save.
int CheckpointNested(Items& items, VCPUContext* context) {
    items.Array("vhvControl", context->nestedControl,
                static_cast<int>(std::size(context->nestedControl)));
    if (!items.saving) {
        if ((context->nestedGuest & 3) == 3) {
            auto* shadow = SharedArea_GetPerVCPU<VVTShadowTPR>(items.vcpu, "vvtShadowTPR");
            // The flag records whether the checkpoint had the item; without it, the shadow value
            // isn't taken as valid. A save doesn't write this item.
            shadow->valid = items.Restored("vvtTPR", &shadow->value);
        }
        if ((context->nestedGuest & 1) != 0) {
            // Derived from bit 1 of the control word just read: the first word on Intel hosts, the
            // second on others. A word of 2 gives 1, a word of 5 gives 0.
            context->nestedInterrupts = context->nestedControl[HostIsIntel() ? 0 : 1] >> 1 & 1;
        }
    }
    items.Field<int64_t>("vhvTSCOffset", &context->nestedTSCOffset);
    items.Field<uint64_t>("vhvNPTP", &context->nestedPageTable);
    items.Field<uint64_t>("vhvVEIA", &context->nestedEventAddress);
    items.Field<uint16_t>("vhvASID", &context->nestedASID);
    items.Field<uint8_t>("smiHVInfo", &context->smiNestedState);

    if ((context->nestedGuest & 2) != 0 && context->currentVMCS != kNoVMCS) {
        // The page is needed in both directions, so a null result ends a save as well as a
        // restore.
        void* const page = Monitor_GetVCPUExtraPage(items.vcpu);
        if (page == nullptr) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.checkpoint.noMem)Insufficient memory to restore checkpoint.");
            return kFailed;
        }
        // The page is one block in either form of the checkpoint.
        items.RestoredBlock("cachedVMCS", page, 4096);
    }
    return kDone;
}

// ---- Control state -----------------------------------------------------------------------------

void CheckpointControlRegisters(Items& items, VCPUContext* context) {
    // Indexed by register number. Places without a field hold 0 in the file, and what is read for
    // them is ignored.
    uint64_t cr[9] = {context->cr0, 0, context->cr2, context->cr3, context->cr4, 0, 0, 0,
                      context->cr8};
    bool restored = items.Array("CR64", cr, 9);
    uint64_t(&dr)[8] = context->debugRegisters;
    if (!items.blocks) {
        // Remembers the outcome of the 64-bit items alone. Testing `restored` in the loop would
        // end it after the first 32-bit register. During a save this is false, so the 32-bit items
        // are written too.
        const bool restored64 = restored;
        for (int i = 0; i < 5 && !restored64; i++) {
            restored |= items.Field<uint32_t>("CR", &cr[i], i);
        }
    }
    // The array started out with the live values, so registers whose items were missing, such as
    // CR8 in a file with 32-bit items, are written back unchanged.
    if (restored) {
        context->cr0 = static_cast<uint32_t>(cr[0]);
        context->cr2 = cr[2];
        context->cr3 = cr[3];
        context->cr4 = static_cast<uint32_t>(cr[4]);
        context->cr8 = static_cast<uint32_t>(cr[8]);
    }
    // Array has moved the live registers directly. The 32-bit items are a fallback for restoring
    // and are also written by a save, where Array returns false.
    if (!items.Array("DR64", dr, 8) && !items.blocks) {
        for (int i = 0; i < 8; i++) {
            items.Field<uint32_t>("DR", &dr[i], i);
        }
    }
}

void CheckpointDescriptorTable(Items& items, const char* name, VCPUDescriptorTable* table) {
    if (items.blocks) {
        items.RestoredBlock(name, table, sizeof *table);
        return;
    }
    // Item by item, the table is three items of one name: 0 is the limit, 1 and 2 are the halves
    // of the base. The block form stores the structure as it lies in memory.
    uint16_t limit = table->limit;
    auto low = static_cast<uint32_t>(table->base);
    auto high = static_cast<uint32_t>(table->base >> 32);
    if (items.Restored(name, &limit, 0)) {
        table->limit = limit;
    }
    const bool restored = items.Restored(name, &low, 1);
    if (!items.Restored(name, &high, 2) && !items.saving) {
        // A file with just the low half describes a 32-bit base. Keeping the live upper half would
        // mix two addresses: low 0x1000 with no high item must give 0x1000.
        high = 0;
    }
    if (restored) {
        table->base = uint64_t{high} << 32 | low;
    }
}

void CheckpointPerformance(Items& items, VCPUContext* context) {
    items.Array("perfCtrsK7", context->perfCounters, 11);
    items.Array("perfEvtSelsK7", context->perfEventSelects, 8);
    items.Field<uint64_t>("perfGlobalCtl", &context->perfGlobalControl);
    items.Field<uint64_t>("perfGlobalStat", &context->perfGlobalStatus);
    items.Field<uint64_t>("perfFixedCtrCtl", &context->perfFixedControl);
    using VPMCState = uint64_t[5];
    // Of the five words, the first two have items here.
    VPMCState& counting = *SharedArea_GetPerVCPU<VPMCState>(items.vcpu, "vpmcState");
    items.Restored("perfCtrCpuKhzCalibStart", &counting[0]);
    items.Restored("perfCtrNmiWatchdogStart", &counting[1]);
    items.Field<uint64_t>("debugCtl", &context->debugControl);
}

// The blocked signals are moved before the pending ones, because the NMI's place among the items
// depends on whether NMIs are blocked.
void CheckpointSignals(Items& items, VCPUContext* context) {
    uint16_t* blocked = &context->blockedSignals;
    uint16_t* pending = &context->pendingSignals;
    items.Bit("blockAll", blocked, VCPU_SIGNAL_ALL);
    items.Bit("blockNMI", blocked, VCPU_SIGNAL_NMI);
    items.Bit("blockINIT", blocked, VCPU_SIGNAL_INIT);
    items.Bit("INTR", pending, VCPU_SIGNAL_INTR);
    items.Bit("INIT", pending, VCPU_SIGNAL_INIT);

    // One bit here is two items there: for a signal that can come at once, and for one that waits.
    const auto split = [&](const char* ready, const char* waiting, uint16_t bit, bool waits) {
        bool now = (*pending & bit) != 0 && !waits;
        bool later = (*pending & bit) != 0 && waits;
        // The single | makes sure that both items are moved. A pending NMI while NMIs are blocked
        // is stored as "NMI" 0 and "pendingNMI" 1; on the way back either of them sets the one
        // pending bit.
        const bool restored = items.Restored(ready, &now) | items.Restored(waiting, &later);
        if (restored) {
            *pending = static_cast<uint16_t>(now || later ? *pending | bit : *pending & ~bit);
        }
    };
    split("NMI", "pendingNMI", VCPU_SIGNAL_NMI, (*blocked & VCPU_SIGNAL_NMI) != 0);
    items.Bit("VINTR", pending, VCPU_SIGNAL_VIRTUAL_INTR);
    items.Bit("VNMI", pending, VCPU_SIGNAL_VIRTUAL_NMI);
    items.Bit("VTPR", pending, VCPU_SIGNAL_VIRTUAL_TPR);
    items.Bit("MT", pending, VCPU_SIGNAL_MONITOR_TRAP);
    // Uses inSMM, which CheckpointControl has moved before calling this: an SMI has to wait while
    // the virtual CPU is in system management mode.
    split("SMI", "pendingSMI", VCPU_SIGNAL_SMI, context->inSMM != 0);
    if (items.saving) {
        // Written as 0 for readers that expect the item, and not looked at when restoring.
        uint32_t version = 0;
        items.Restored("smmVersion", &version, 0);
    }
}

void CheckpointMTRRs(Items& items, VCPUContext* context) {
    // The order is that of mtrrFixed: the position of a name is the index of its register.
    static constexpr const char* kFixed[] = {
        "MTRR_Fix64K_00000", "MTRR_Fix16K_80000", "MTRR_Fix16K_A0000", "MTRR_Fix4K_C0000",
        "MTRR_Fix4K_C8000",  "MTRR_Fix4K_D0000",  "MTRR_Fix4K_D8000",  "MTRR_Fix4K_E0000",
        "MTRR_Fix4K_E8000",  "MTRR_Fix4K_F0000",  "MTRR_Fix4K_F8000"};
    items.Field<uint64_t>("MTRR_Cap", &context->mtrrCapabilities);
    items.Field<uint64_t>("MTRR_Def_Type", &context->mtrrDefaultType);
    if (items.blocks) {
        items.RestoredBlock("MTRR_Fixed", context->mtrrFixed, sizeof context->mtrrFixed);
    } else {
        for (size_t i = 0; i < std::size(kFixed); i++) {
            items.Restored(kFixed[i], &context->mtrrFixed[i]);
        }
    }
    items.Array("MTRR_Physbase", context->mtrrBases, 8);
    items.Array("MTRR_Physmask", context->mtrrMasks, 8);
}

void CheckpointMSRs(Items& items, VCPUContext* context) {
    items.Field<uint64_t>("sysEnterCS", &context->sysenterCS);
    items.Field<uint64_t>("sysEnterESP", &context->sysenterESP);
    items.Field<uint64_t>("sysEnterEIP", &context->sysenterEIP);
    if (items.blocks) {
        items.RestoredBlock("syscallMSR", context->syscallMSRs, sizeof context->syscallMSRs);
    } else {
        static constexpr const char* kNames[] = {"STAR", "LSTAR", "CSTAR", "SFMASK"};
        for (size_t i = 0; i < std::size(kNames); i++) {
            items.Restored(kNames[i], &context->syscallMSRs[i]);
        }
    }
    items.Field<uint64_t>("KERNELGSBASE", &context->kernelGSBase);
    if (!items.saving) {
        // The selectors are derived from the registers and aren't stored, so they are computed
        // again after "sysEnterCS" and STAR have been read. A STAR of 0x0023001000000000 gives
        // 0x10 for SYSCALL and 0x23 for SYSRET.
        const uint64_t star = context->syscallMSRs[0];
        context->sysenterSelector = static_cast<uint16_t>(context->sysenterCS & ~uint64_t{3});
        context->sysretSelector = static_cast<uint16_t>(star >> 48 | 3);
        context->syscallSelector = static_cast<uint16_t>(star >> 32 & ~uint64_t{3});
    }
    items.Field<uint64_t>("EFER", &context->efer);
    items.Field<uint64_t>("tscAux", &context->tscAux);
    items.Field<uint64_t>("tscDeadline", &context->tscDeadline);
    items.Field<uint64_t>("bndcfgs", &context->boundsConfig);
    items.Field<uint64_t>("XCR0", &context->xcr0);
    items.Field<uint64_t>("msrMisc0", &context->miscMSR0);
    if (items.Restored("VM_CR", &context->vmCR)) {
        // Keeps the low four bits of what was stored and sets bit 3: 0x12 becomes 0xa. A missing
        // item leaves the live value as it is.
        context->vmCR = (context->vmCR & 0xf) | 8;
    }
    items.Field<uint64_t>("PAT", &context->pat);
}

// Stores one bit: whether something besides VCPU_HOLDOFF_CHECK is set. When restoring, `possible`
// tells whether the state that was read allows a hold-off; if not, the field becomes 0 whatever
// the item says. Otherwise VCPU_HOLDOFF_CHECK is set again, with VCPU_HOLDOFF_ACTIVE if it was
// held.
void CheckpointHoldOff(Items& items, const char* name, uint8_t* holdOff, bool possible) {
    bool held = (*holdOff & ~VCPU_HOLDOFF_CHECK) != 0;
    if (items.Restored(name, &held)) {
        *holdOff = !possible ? 0
                   : held    ? VCPU_HOLDOFF_ACTIVE | VCPU_HOLDOFF_CHECK
                             : VCPU_HOLDOFF_CHECK;
    }
}

void CheckpointMWait(Items& items, const VCPUContext& context) {
    auto* armed = SharedArea_GetInterVCPU<uint8_t>(items.vcpu, "privMWaitArmed");
    auto* address = SharedArea_GetInterVCPU<uint64_t>(items.vcpu, "privMWaitPA");
    // The address and the armed flag share one item. Unarmed, or with haltState 3, the marker
    // address is saved. It is also the default when restoring, so a missing item leaves the
    // virtual CPU unarmed.
    uint64_t value =
        items.saving && *armed != 0 && context.haltState != 3 ? *address : kNoMWaitPage << 12;
    items.Restored("mwaitPA", &value);
    if (!items.saving) {
        *armed = value >> 12 != kNoMWaitPage;
        *address = value;
    }
}

// Virtual CPUs that interpret code take turns instruction by instruction while they share it.
void CheckpointLockStep(Items& items) {
    // Called for the first virtual CPU, but covers the whole machine: the number of the virtual
    // CPU is the index of the item. Both totals are taken after the count has been read. Counts of
    // 2, 0 and 1 give two participants and the mask 5.
    uint64_t participants = 0;
    uint32_t numParticipants = 0;
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        auto* count = SharedArea_GetPerVCPU<uint32_t>(vcpu, "interpLockStepCount");
        items.Restored("lockStepCount", count, vcpu);
        if (*count != 0) {
            numParticipants++;
            // The mask has 64 bits, and a shift by 64 or more is undefined, so virtual CPUs from
            // 64 on aren't in it.
            participants |= vcpu < 64 ? uint64_t{1} << vcpu : 0;
        }
    }
    auto* count = SharedArea_GetPerVM<uint32_t>("interpLockStepVCPUCount");
    // A file without the total gets the number of virtual CPUs whose restored count isn't 0.
    if (!items.Restored("lockStepVCPUCount", count) && !items.saving) {
        *count = numParticipants;
    }
    items.Restored("lockStepParticipants", &participants);  // follows from the counts
    items.Field<bool>("lockStepForceHoldOff",
                      SharedArea_GetPerVM<uint8_t>("interpLockStepHoldOff"));
}

// What the guest has changed of the registers that the state above has no field for.
int CheckpointOtherMSRs(Items& items) {
    auto* msrs = kSharedOtherMSRs.Get(items.vcpu);
    // Starts from 0 when restoring, so a checkpoint without the item empties the live list.
    uint32_t count = items.saving ? msrs->count : 0;
    items.Restored("NumOtherMSRs", &count);
    // The count bounds the reads into two arrays of fixed size, so it is checked before them.
    if (count > kVCPUOtherMSRs) {
        Warning("vcpu-%d: %u further MSRs can't be restored.\n", items.vcpu, count);
        return kFailed;
    }
    if (count != 0) {
        // Numbers and values belong together by position, so a restore needs both arrays. The
        // single & moves the second one even if the first gave false, as it does in a save.
        const bool restored =
            items.Array("OtherMSRNumbers", msrs->numbers, static_cast<int>(count)) &
            items.Array("OtherMSRs", msrs->values, static_cast<int>(count));
        if (!restored && !items.saving) {
            return kFailed;
        }
    }
    // Set last: if the arrays can't be read, the old count stays.
    msrs->count = count;
    return kDone;
}

// The order matters here. inSMM and the blocked signals must be there before the signals and
// hold-offs that depend on them, and "currentVMCS" and "hvState" before CheckpointNested.
int CheckpointControl(Items& items, VCPUContext* context) {
    uint32_t flags = (context->systemFlags & kVCPUSystemFlags) | 2;
    if (items.Restored("EFLAGS", &flags)) {
        context->systemFlags =
            (context->systemFlags & ~kVCPUSystemFlags) | (flags & kVCPUSystemFlags);
    }
    CheckpointControlRegisters(items, context);
    CheckpointDescriptorTable(items, "GDTR", &context->gdtr);
    CheckpointDescriptorTable(items, "IDTR", &context->idtr);
    items.Field<uint32_t>("SMBASE", &context->smbase);
    // A save leaves the entries out when pagingMode is 2 on a host that isn't Intel; a restore
    // looks for them in any case.
    const bool hasPDPTEs = !items.saving || context->pagingMode != 2 || HostIsIntel();
    if (hasPDPTEs && !items.Array("PDPTE", context->pdptes, 4) && !items.saving) {
        // Bit 0, the present bit, is clear in this value, so a missing array doesn't leave the old
        // first entry in use.
        context->pdptes[0] = 0x1e6;
    }
    CheckpointPerformance(items, context);
    items.Field<bool>("inSMM", &context->inSMM);
    items.Field<bool>("rsmBlocksNMI", &context->resumeBlocksNMI);
    CheckpointSignals(items, context);
    CheckpointMTRRs(items, context);
    CheckpointMSRs(items, context);
    CheckpointHoldOff(items, "holdOffInterrupts", &context->holdOffInterrupts, true);
    // An NMI hold-off can exist only while NMIs are blocked; the flag tested here was moved by
    // CheckpointSignals.
    CheckpointHoldOff(items, "nmiHoldoff", &context->holdOffNMI,
                      (context->blockedSignals & VCPU_SIGNAL_NMI) != 0);
    CheckpointHoldOff(items, "smiHoldoff", &context->holdOffSMI, context->inSMM != 0);

    items.RestoredPage("rootPPN", &context->rootPage);
    items.Field<uint64_t>("currentVMCS", &context->currentVMCS);
    items.Field<uint8_t>("hvState", &context->nestedGuest);
    if (const int result = CheckpointNested(items, context); result < kDone) {
        return result;
    }
    if (Checkpoint_GetOperation(items.state) != CHECKPOINT_OPERATION_CHANGED_GROUPS) {
        Log("Intel VT: FlexPriority %sabled in checkpoint.\n",
            MonitorControl_IsSet(MONITOR_CONTROL_DISABLE_FLEXPRIORITY) ? "dis" : "en");
    }
    CheckpointMWait(items, *context);
    if (items.vcpu == 0) {
        CheckpointLockStep(items);
    }
    items.Field<bool>("restrictBackdoor", &context->restrictsBackdoor);
    // The result is kept until the end, so the items in between are still moved before a failure
    // is reported.
    const bool machineChecks = VMCE_CheckpointVCPU(items.state, items.vcpu);
    // These items exist only on machines with the feature, for saving and restoring alike.
    if (GI_IsEnabled()) {
        items.Field<bool>("inGIMode", &context->inIntegrityMode);
        items.Field<bool>("smiInGIMode", &context->smiInIntegrityMode);
        items.Field<uint64_t>("savedDR7InGIMode", &context->integrityDR7);
    }
    items.Field<uint64_t>("specCtrl", &context->specControl);
    items.Field<uint64_t>("deCfg", &context->decodeConfig);
    return machineChecks ? CheckpointOtherMSRs(items) : kFailed;
}

// ---- Floating point and extended state ---------------------------------------------------------

// Of what FXSAVE holds. A part that the header doesn't name would get its initial value.
void WriteLegacyXSAVEHeader(VCPUContext* context) {
    // Bits 0 and 1 of the header's first byte, for the x87 and SSE parts, both of which lie within
    // the FXSAVE area.
    constexpr uint8_t kX87AndSSE = 3;
    memset(context->xsaveHeader, 0, sizeof context->xsaveHeader);
    context->xsaveHeader[0] = kX87AndSSE;
}

// Moves the header and the components that the guest can have. Components that the host has but
// the guest lacks are cleared when restoring, so nothing of an earlier state is left in them.
void CheckpointXSAVE(Items& items, VCPUContext* context) {
    const CPUIDSet* host = CPUID_GetHost();
    const uint32_t hostComponents = XSAVEComponents(host);
    const uint32_t guestComponents = XSAVEComponents(CPUID_GetGuest());
    // A guest with XSAVE has at least the x87 component, so 0 in these bits means that it has no
    // header of its own to store.
    if ((guestComponents & 3) != 0) {
        items.Bytes("xsave:xheader", context->xsaveHeader, sizeof context->xsaveHeader);
    } else if (!items.saving) {
        WriteLegacyXSAVEHeader(context);
    }
    // The part of the context that has room for components, as offsets into the structure.
    constexpr uint32_t kFirst = offsetof(VCPUContext, xsaveComponents);
    constexpr uint32_t kEnd = kFirst + sizeof context->xsaveComponents;
    for (int component = 2; component <= 9; component++) {
        const CPUIDLeaf* leaf = CPUID_FindLeaf(host, 0xD, static_cast<uint32_t>(component));
        if ((hostComponents >> component & 1) == 0 || leaf == nullptr) {
            continue;
        }
        // The host's leaf gives the size in EAX and the offset from the start of the XSAVE area in
        // EBX. That area begins at fxsave: a component with EBX 576 follows 512 bytes of FXSAVE
        // data and 64 of header.
        const uint32_t size = leaf->regs.eax;
        const uint64_t start = offsetof(VCPUContext, fxsave) + uint64_t{leaf->regs.ebx};
        // The order of the tests matters: kEnd - start would wrap around for a start beyond kEnd.
        // Comparing the size with the remaining room avoids an overflowing sum.
        if (start < kFirst || start > kEnd || size > kEnd - start) {
            continue;  // no place for it in the context, so no guest has it
        }
        uint8_t* data = &context->xsaveComponents[start - kFirst];
        if ((guestComponents >> component & 1) != 0) {
            items.Bytes("xsave:subleaf", data, size, component);
        } else if (!items.saving) {
            memset(data, 0, size);
        }
    }
}

int CheckpointFPU(Items& items, VCPUContext* context) {
    // A save writes true. A checkpoint without the item counts as true, and a stored false is
    // refused.
    bool fxsave = true;
    items.Restored("fpu:fxsave", &fxsave);
    if (!fxsave) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.noFXSave)The suspended image contains a virtual machine that "
            "does not recognize the FXSAVE instruction. It cannot be restored on a computer that "
            "implements that instruction.\n");
        return kFailed;
    }
    items.Field<uint16_t>("fpu:vmFcs", &context->fpuCS);
    items.Field<uint16_t>("fpu:vmFds", &context->fpuDS);
    items.Bytes("fpu:fxstate", context->fxsave, sizeof context->fxsave);
    if (HasXSAVE(CPUID_GetHost())) {
        CheckpointXSAVE(items, context);
    } else if (!items.saving) {  // as on the software processor
        WriteLegacyXSAVEHeader(context);
    }
    if (!items.Field<uint8_t>("fpu:errorFlags", &context->fpuErrorFlags) && !items.saving) {
        // Without the item there are no recorded errors; the live flags would belong to another
        // state.
        context->fpuErrorFlags = 0;
    }
    if (items.vcpu == 0) {  // there is one line
        Intr_CheckpointLine(items.state, kFPULine, "fpuLevelState",
                            SharedArea_GetPerVM<uint32_t>("fpuLineLevel"));
    }
    return kDone;
}

// ---- Local APIC --------------------------------------------------------------------------------

constexpr uint64_t kApicBasePage = 0xfee00;
// The flag from the file isn't enough: after a restore the registers stay present only if the host
// isn't Intel and both guest and host report the extended space. Otherwise the function returns
// without reading them.
void CheckpointExtendedApic(Items& items, VCPULapic* lapic, uint8_t* registers) {
    bool present = lapic->extendedRegisters != 0;
    items.Restored("apic:apicExtRegsPresent", &present);
    if (!items.saving) {
        present = present && !HostIsIntel() && HasExtApicSpace(CPUID_GetGuest()) &&
                  HasExtApicSpace(CPUID_GetHost());
        lapic->extendedRegisters = present;
    }
    if (!present) {
        return;
    }
    const auto move = [&](const char* name, uint32_t offset, int index, uint32_t missing) {
        // Unlike the lambda in CheckpointApic, this one replaces a missing item with a fixed
        // default instead of keeping the register's live value.
        uint32_t value = missing;
        if (items.saving) {
            memcpy(&value, registers + offset, sizeof value);
        }
        items.Restored(name, &value, index);
        if (!items.saving) {
            memcpy(registers + offset, &value, sizeof value);
        }
    };
    move("apic:extFeatureReg", APIC_EXT_FEATURES, -1, 0);
    // Bit 16 of a local vector table entry masks it, so an entry that the file lacks can't deliver
    // interrupts.
    constexpr uint32_t kMasked = 0x10000;
    for (int i = 0; i < 5; i++) {
        // The first entry is stored without an index, since -1 stands for none, and the next four
        // have the indexes 0 to 3. The registers lie 0x10 bytes apart.
        move("apic:thrcntlvt0Reg", APIC_EXT_LVT0 + 0x10 * static_cast<uint32_t>(i), i - 1, kMasked);
    }
}

// Makes the shared description and the restored register page agree. Version 0x11 changes the
// description to suit the page; 0x14 and 0x15 are accepted as they are; with an unknown version
// the page gets the shared value instead.
void RestoreApicVersion(uint8_t* registers) {
    constexpr uint8_t kOld = 0x11, kXAPIC = 0x14, kX2APIC = 0x15;
    const uint8_t version = registers[APIC_VERSION];
    auto* current = kSharedApicVersion.Get();
    if (version == kOld) {
        current->version = 0x40011;
        // Four bits of APIC ID, 24 to 27, where xAPICs have eight.
        current->idMask = 0x0f000000;
        current->xAPIC = 0;
    } else if (version != kXAPIC && version != kX2APIC) {
        Warning("VM checkpointed with unrecognized APIC version.  Using XAPIC_VERSION_%#x.\n",
                HasX2Apic(CPUID_GetGuest()) ? kX2APIC : kXAPIC);
        memcpy(registers + APIC_VERSION, &current->version, sizeof current->version);
    }
}

int CheckpointApic(Items& items, VCPUContext* context) {
    VCPULapic* lapic = lapicPtrs[items.vcpu];
    uint8_t* registers = *kSharedApicRegisters.Get(items.vcpu);
    // This first item also decides whether the checkpoint has a local APIC at all. While saving,
    // Field returns false as well, hence the second condition.
    if (!items.Field<bool>("apic:extINT", &lapic->externalINT) && !items.saving) {
        // From a machine without local APICs.
        lapic->globalEnable = 0;
        lapic->hardwareEnabled = 0;
        lapic->basePage = kApicBasePage;
        return kDone;
    }
    items.Field<bool>("apic:apicINT", &lapic->apicINT);
    items.Field<bool>("apic:lintin0", &lapic->lintin0);
    items.Field<bool>("apic:lintin1", &lapic->lintin1);
    // Written as 0, and the value that is read isn't used.
    uint8_t latchedAPR = 0;
    items.Restored("apic:latchedAPR", &latchedAPR);
    // The opposite of waitForSIPI under another name. It is used when "apic:waitForSIPI" is
    // missing; the first virtual CPU doesn't wait even then, since it starts by itself.
    bool receivedStartup = lapic->waitForSIPI == 0;
    items.Restored("apic:receivedStartup", &receivedStartup);
    if (!items.Field<bool>("apic:waitForSIPI", &lapic->waitForSIPI) && !items.saving) {
        lapic->waitForSIPI = items.vcpu != 0 && !receivedStartup;
    }
    items.Field<uint8_t>("apic:highestBitISRV", &lapic->highestISRV);
    items.Field<uint8_t>("apic:highestBitIRRV", &lapic->highestIRRV);
    if (!items.saving) {
        // The class of a vector is its upper four bits: 0x51 is in class 5. It isn't stored, so it
        // follows the vector just read.
        lapic->priorityClass = lapic->highestIRRV >> 4;
    }
    // The second condition keeps a save out of the else branch, which would overwrite the live
    // APIC. When restoring, a file without the item gets an enabled APIC at the default address.
    if (items.Field<bool>("apic:globalEnableMSR", &lapic->globalEnable) || items.saving) {
        items.Field<bool>("apic:hardwareEnabled", &lapic->hardwareEnabled);
        items.Field<bool>("apic:x2Enabled", &lapic->x2apic);
        items.RestoredPage("apic:ppn", &lapic->basePage);
    } else {
        lapic->globalEnable = 1;
        lapic->hardwareEnabled = 1;
        lapic->basePage = kApicBasePage;
    }

    if (items.RestoredBlock("apic:regs", registers, 1024) && HostIsIntel()) {
        // CheckpointControl has already set CR8; on Intel hosts the task priority in the page
        // replaces it here. A TPR of 0x50 gives 5.
        context->cr8 = registers[APIC_TPR] >> 4;
    }
    // Comes before RestoreApicVersion and the CPUID call, which uses the decision about the
    // extended registers.
    CheckpointExtendedApic(items, lapic, registers);
    if (!items.saving) {
        RestoreApicVersion(registers);
        if (!HostIsIntel()) {
            CPUID_SetAltMovCR8(lapic->extendedRegisters != 0);
        }
    }

    const bool timerStart = items.Field<uint64_t>("apic:initcntValidTS", &lapic->timerStart);
    if (!items.saving) {
        // The start time counts only if the checkpoint had one; the flag has no item of its own.
        lapic->timerStartValid = timerStart;
    }
    items.Field<bool>("apic:pending", &lapic->timerPending);
    // The register's live value is the default. These items are read after the register block, so
    // they win over what it held.
    const auto move = [&](const char* name, uint32_t offset) {
        uint32_t value;
        memcpy(&value, registers + offset, sizeof value);
        if (items.Restored(name, &value)) {
            memcpy(registers + offset, &value, sizeof value);
        }
    };
    move("apic:timerCurcnt", APIC_TIMER_COUNT);
    items.Field<uint32_t>("apic:latchedESR", &lapic->latchedESR);
    move("apic:ESR", APIC_ESR);
    return kDone;
}

// ---- Groups ------------------------------------------------------------------------------------

int Result(bool succeeded, int failure) { return succeeded ? kDone : failure; }

// Looks at the finished state as a whole, so it has to be the last step. A save isn't checked.
int CheckRestored(Items& items, VCPUContext* context) {
    const char* const name =
        items.saving ? nullptr : VCPUCheck_FindImpossible(*context, *lapicPtrs[items.vcpu]);
    if (name != nullptr) {
        Warning("Virtual CPU %d can't have the checkpoint's %s.\n", items.vcpu, name);
    }
    return Result(name == nullptr, kIOError);
}

// Run in this order for each virtual CPU. The guest's CPUID must be restored before the steps that
// ask for its features, such as the VT-x MSRs, the extended state and the APIC.
constexpr int (*kSteps[])(Items& items, VCPUContext* context) = {
    CheckpointGeneral,
    [](Items& items, VCPUContext*) {
        // In block form the "cpuid" group does this instead, so the data isn't moved twice.
        return items.vcpu != 0 || items.blocks ? kDone : CPUID_Checkpoint(items.state);
    },
    CheckpointVVTMSRs,
    [](Items& items, VCPUContext*) {
        // The first virtual CPU moves this for the whole machine.
        return Result(items.vcpu != 0 || VPMC_Checkpoint(items.state), kIOError);
    },
    CheckpointControl,
    CheckpointFPU,
    CheckpointApic,
    [](Items& items, VCPUContext*) {
        MonPT_CheckpointGuestPT(items.state, items.vcpu);
        return kDone;
    },
    [](Items& items, VCPUContext*) {
        return Result(HyperV_CheckpointVCPU(items.state, items.vcpu), kFailed);
    },
    CheckRestored,
};

// Ends at the first step that fails. A failed write doesn't stop the steps; it is reported after
// the last one, so a save with a missing item still ends as an error.
int CheckpointVCPU(CheckpointState* state, int vcpu) {
    Items items(state, vcpu);
    for (const auto step : kSteps) {
        if (const int result = step(items, vcpuContextPtrs[vcpu]); result < kDone) {
            return result;
        }
    }
    return items.WriteFailed() ? kIOError : kDone;
}

// How many virtual CPUs have state to save or restore; 0 when the machine doesn't fit the
// checkpoint.
int CheckpointNumVCPUs(CheckpointState* state) {
    const int configured = theCurrentVM->numVCPUs;
    const bool saving = Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING;
    // A checkpoint without the item is taken to hold one virtual CPU.
    uint32_t stored = saving ? static_cast<uint32_t>(configured) : 1;
    Checkpoint_Uint32(state, "cpu:numVCPUs", &stored);
    if (saving) {
        return configured;
    }
    const uint32_t hotPlug = Chipset_GetVersion();
    const auto wanted = static_cast<uint32_t>(configured);
    // A difference is accepted only if the chipset can remove or add virtual CPUs while the
    // machine runs: fewer in the configuration needs the first ability, more needs the second.
    const bool tooMany = stored > wanted && (hotPlug & CHIPSET_VCPU_HOTREMOVE) == 0;
    const bool tooFew = stored < wanted && (hotPlug & CHIPSET_VCPU_HOTADD) == 0;
    if (stored == 0 || tooMany || tooFew) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.numVCPUsMismatch)The number of virtual CPUs is inconsistent. "
            "The suspended image contains a virtual machine with %d virtual CPUs, but the "
            "configuration file specifies %d virtual CPUs.\n",
            static_cast<int>(stored), configured);
        return 0;
    }
    // Covers what both sides have: with 4 stored and 2 configured, two are restored, and with 2
    // stored and 4 configured also two.
    return static_cast<int>(std::min(stored, wanted));
}

int32_t CheckpointCPUs(CheckpointState* state, void*) {
    const int numVCPUs = CheckpointNumVCPUs(state);
    if (numVCPUs == 0) {
        return kIOError;
    }
    auto* reached = kSharedCptVCPUs.Get();
    *reached = {};
    for (int vcpu = 0; vcpu < numVCPUs; vcpu++) {
        const int result = CheckpointVCPU(state, vcpu);
        // Set before the result is tested, so a virtual CPU whose state failed counts as reached
        // too. Number 70 is bit 6 of word 1.
        reached->words[vcpu / 64] |= uint64_t{1} << vcpu % 64;
        if (result < kDone) {
            return result;
        }
    }
    return kDone;
}

int32_t CheckpointCPUID(CheckpointState* state, void*) {
    // In the other form CheckpointVCPU moves the CPUID data within the "cpu" group, and there is
    // nothing to do here.
    return CptVCPU_IsBlockForm(state) ? CPUID_Checkpoint(state) : kDone;
}

constexpr CheckpointGroupOps kCPUIDGroup = {
    .checkpoint = CheckpointCPUID,
    .saveNeeded = CPUID_SaveNeeded,
};
constexpr CheckpointGroupOps kCPUGroup = {
    .checkpoint = CheckpointCPUs,
};

}  // namespace

void CptVCPU_RegisterGroups() {
    // Must come before the registrations, as the callbacks ask CptVCPU_IsBlockForm for the form.
    blockFormByHardware = HWVersionQEV_ConfigGetBool("virtualHW.atLeast9");
    Checkpoint_RegisterGroup("cpuid", kCPUIDGroup, nullptr, nullptr);
    Checkpoint_RegisterGroup("cpu", kCPUGroup, nullptr, nullptr);
}

void CptVCPU_UnregisterGroups() {
    Checkpoint_UnregisterGroup("cpuid");
    Checkpoint_UnregisterGroup("cpu");
}

void CptVCPU_RequestState(int mode) {
    // Accepts the modes from idle to saving, and CONTINUE_SYNC, which lies apart from that range.
    if (mode < CHECKPOINT_MODE_IDLE ||
        (mode > CHECKPOINT_MODE_SAVING && mode != CHECKPOINT_MODE_CONTINUE_SYNC)) {
        NOT_IMPLEMENTED();
    }
    // Stored before the virtual CPUs are told, with release order, so that one that loads the new
    // mode with acquire order also sees what was written before it.
    kSharedRequestedCptState.Get()->store(static_cast<uint32_t>(mode), std::memory_order_release);
    if (mode == CHECKPOINT_MODE_STUNNING) {
        MonitorAction_PostMsgToAll(MonitorAction_BuildMsg(MONITOR_MSG_CHECKPOINT));
    } else {
        MonitorAction_Raise(MONITOR_ACTION_NOP, 0);
    }
}

bool CptVCPU_IsBlockForm(const CheckpointState* state) {
    // The form isn't recorded or detected here: a file can be read only if this gives the same
    // answer as when it was written. Checkpoints of changed groups use blocks whatever the virtual
    // hardware.
    return blockFormByHardware ||
           Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_CHANGED_GROUPS;
}
