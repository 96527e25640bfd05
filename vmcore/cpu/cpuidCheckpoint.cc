// The guest's CPUID in checkpoints, and whether this host can give it to a restored guest.
//
// With "featureCompat.enable" a checkpoint holds the guest's set, and its features are compared
// with this host's. Older virtual hardware compares bits under a mask, and saves three more sets:
//
//     "guestCpuid"      the guest
//     "migrateCpuid"    the mask
//     "userCpuid"       what the guest's applications saw
//     "hostCpuid"       the host for machines
//
// A set is a list of entries ("guestCpuid:eaxIn", ":ecxIn", ":data", ":numEntries"). Older hardware
// also stores it as an item for each register ("guestCpuidD_3:ebx").
#include <algorithm>

#include "lib/config/configDB.h"
#include "lib/cpuid/cpuidFields.h"
#include "lib/cpuid/cpuidMask.h"
#include "lib/cpuid/cpuidNames.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/migrate.h"
#include "qev/main/config/guestOSSettings.h"
#include "vmcore/cpu/featureCompat.h"
#include "vmcore/cpu/guestCpuid.h"
#include "vmcore/cpu/hyperV.h"

namespace {

// Differs from CHECKPOINT_FAILED, which is returned here when sets are missing or damaged, or
// can't be saved.
constexpr int32_t kRefused = CHECKPOINT_IO_ERROR;  // the state is kept for another host

// ---- Items -------------------------------------------------------------------------------------

bool CPUID_LeafSavedForHW(uint32_t leaf, uint32_t hwVersion) {
    // A leaf that isn't in the table is never saved. One with savedFromHW 11 is left out on
    // hardware version 10 and written from 11 on.
    const auto* fixed = std::ranges::find(CPUIDFixedLeaves, leaf, &CPUIDFixedLeaf::leaf);
    return fixed != std::end(CPUIDFixedLeaves) && hwVersion >= fixed->savedFromHW;
}

// Works in both directions: the checkpoint functions read the entry when saving and fill it when
// restoring. The first item that fails ends it, so after false the entry may be half filled.
bool CheckpointEntry(CheckpointState* state, const std::string& prefix, uint32_t index,
                     CPUIDLeaf* entry) {
    return Checkpoint_Uint32(state, {prefix + ":eaxIn", index}, &entry->leaf) &&
           Checkpoint_Uint32(state, {prefix + ":ecxIn", index}, &entry->subleaf) &&
           std::ranges::all_of(kCPUIDRegs, [&](CPUIDReg reg) {
               return Checkpoint_Uint32(state, {prefix + ":data", index, reg}, &entry->regs[reg]);
           });
}

// The index grows only for leaves that are saved, because the count is incremented behind the &&.
// Of three leaves with the middle one left out, the others get 0 and 1, and ":numEntries" is 2.
// Gaps would make RestoreEntries fail.
bool SaveEntries(CheckpointState* state, const std::string& prefix, const CPUIDSet& set) {
    const uint32_t hwVersion = CPUID_GetHWVersion();
    uint32_t count = 0;
    // A copy, since CheckpointEntry takes a pointer through which it could also write.
    for (CPUIDLeaf entry : set.leaves) {
        if (CPUID_LeafSavedForHW(entry.leaf, hwVersion) &&
            !CheckpointEntry(state, prefix, count++, &entry)) {
            return false;
        }
    }
    return Checkpoint_Uint32(state, prefix + ":numEntries", &count);
}

// Empty when the checkpoint has no list; none when the list is damaged.
std::optional<CPUIDSet> RestoreEntries(CheckpointState* state, const std::string& prefix) {
    CPUIDSet set = {};
    uint32_t count = 0;
    // The result isn't needed: without the item the count stays 0, and the empty set tells the
    // caller that there is no list.
    Checkpoint_Uint32(state, prefix + ":numEntries", &count);
    for (uint32_t i = 0; i < count; i++) {
        CPUIDLeaf entry = {};
        // Adding fails on a leaf and subleaf that the set already has, so a list with duplicates
        // is given up as a whole.
        if (!CheckpointEntry(state, prefix, i, &entry) ||
            !CPUID_AddLeaf(&set, entry.leaf, entry.subleaf, entry.regs)) {
            Log("CPUID: entry %u of %s is missing or repeats a leaf.\n", i, prefix.c_str());
            return {};
        }
    }
    return set;
}

bool CheckpointSlot(CheckpointState* state, const std::string& prefix, const CPUIDFixedLeaf& fixed,
                    uint32_t subleaf, CPUIDRegs* regs) {
    // Subleaf 0 has no suffix: leaf "D" gives "guestCpuidD:", its subleaf 3 "guestCpuidD_3:", and
    // the register's name follows.
    const std::string name =
        prefix + fixed.name + (subleaf != 0 ? "_" + std::to_string(subleaf) : "") + ":";
    // Stops at the first register that fails, so the caller must not use the registers after
    // false.
    return std::ranges::all_of(kCPUIDRegs, [&](CPUIDReg reg) {
        return Checkpoint_Uint32(state, {name + CPUID_RegName(reg), 0}, &(*regs)[reg]);
    });
}

// Writes the list first and then the items for each register. These follow the table, so subleaves
// beyond the table's number are in the list alone.
bool SaveBothForms(CheckpointState* state, const std::string& prefix, const CPUIDSet& set) {
    bool ok = SaveEntries(state, prefix, set);
    const uint32_t hwVersion = CPUID_GetHWVersion();
    for (const CPUIDFixedLeaf& fixed : CPUIDFixedLeaves) {
        // Once a write has failed, the condition skips the remaining rows too.
        for (uint32_t subleaf = 0; ok && subleaf < fixed.subleaves; subleaf++) {
            const CPUIDLeaf* record = CPUID_FindLeaf(&set, fixed.leaf, subleaf);
            if (record != nullptr && hwVersion >= fixed.savedFromHW) {
                CPUIDRegs regs = record->regs;
                ok = CheckpointSlot(state, prefix, fixed, subleaf, &regs);
            }
        }
    }
    return ok;
}

// A leaf with any register missing is left out without an error. The registers are made anew for
// each subleaf, so a half-read one leaves nothing behind for the next.
CPUIDSet RestoreSlots(CheckpointState* state, const std::string& prefix) {
    CPUIDSet set = {};
    for (const CPUIDFixedLeaf& fixed : CPUIDFixedLeaves) {
        for (uint32_t subleaf = 0; subleaf < fixed.subleaves; subleaf++) {
            if (CPUIDRegs regs = {}; CheckpointSlot(state, prefix, fixed, subleaf, &regs)) {
                CPUID_SetLeaf(&set, fixed.leaf, subleaf, regs);
            }
        }
    }
    return set;
}

// Empty when it is absent or damaged.
CPUIDSet RestoreEitherForm(CheckpointState* state, const std::string& prefix) {
    // Tells three cases apart: no list means trying the items for each register, a damaged list
    // gives an empty set without trying them, and a good list is taken as it is.
    const std::optional<CPUIDSet> set = RestoreEntries(state, prefix);
    return set && set->leaves.empty() ? RestoreSlots(state, prefix) : set.value_or(CPUIDSet{});
}

void CPUID_CheckpointFaulting(CheckpointState* state) {
    Checkpoint_Bool(state, {"guestCpuidFaulting", 0}, kSharedGuestCPUIDFaulting.Get());
}

// Removes the details of processor trace and SGX from a restored guest that doesn't have these
// features, before the set is put to use.
void CPUID_DropUnusedLeaves(CPUIDSet* set) {
    if (!CPUID_Has(set, CPUID_PT)) {
        CPUID_RemoveLeaf(set, CPUID_LEAF_TRACE);
    }
    if (!CPUID_Has(set, CPUID_SGX)) {
        CPUID_RemoveLeaf(set, CPUID_LEAF_SGX);
    }
}

// ---- What the guest's applications see ---------------------------------------------------------

// Processors on which CPUID can't fault have registers that mask some of its answers, or none.
enum class Masking { None, Features, AllFeatures, AlsoLeaf7 };

// `microcode` is 0 for the host of a checkpoint.
Masking MaskingOf(const CPUIDSet* host, uint64_t microcode) {
    // The models are listed one by one, and a processor that isn't listed ends at None. The
    // applications are then taken to have seen the processor's own answers.
    const auto [family, model, stepping] = CPUID_GetModel(host);
    if (host->vendor == CPUID_VENDOR_INTEL && family == 6) {
        switch (model) {
            case 0x17:
                // Stepping 6 has the registers, stepping 5 doesn't.
                return stepping > 5 ? Masking::Features : Masking::None;
            case 0x1D:
                return Masking::Features;
            case 0x1A:
                return stepping > 1 ? Masking::AllFeatures : Masking::None;
            case 0x1E:
            case 0x1F:
            case 0x25:
            case 0x2A:
            case 0x2C:
            case 0x2D:
            case 0x2E:
            case 0x2F:
                return Masking::AllFeatures;
        }
    } else if (host->vendor == CPUID_VENDOR_AMD) {
        constexpr uint64_t kLastMicrocodeWithout = 0x07000109;
        // Groups models by their upper digit: 0x13 belongs to generation 1. Model 2 is in
        // generation 0, so family 0x15 has to name it separately.
        const uint32_t generation = model >> 4;
        switch (family) {
            case 0xF:
                return generation != 0 ? Masking::AllFeatures : Masking::None;
            case 0x10:
            case 0x11:
            case 0x12:
            case 0x14:
                return Masking::AllFeatures;
            case 0x15:
                return model == 2 || generation == 1 || generation == 3 || generation == 6
                           ? Masking::AlsoLeaf7
                           : Masking::AllFeatures;
            case 0x16:
                // The named revision itself still counts as without. So does the 0 given for the
                // host of a checkpoint, which leads to the more cautious AllFeatures.
                return microcode > kLastMicrocodeWithout ? Masking::AlsoLeaf7
                                                         : Masking::AllFeatures;
            case 0x17:
                return Masking::AlsoLeaf7;
        }
    }
    return Masking::None;
}

// Relies on the order of Masking, where each value includes the ones before it. In the two older
// feature leaves ECX and EDX can be masked, in the further one EAX and EBX.
bool Covers(Masking masking, uint32_t leaf, CPUIDReg reg) {
    const bool isFeatureWord = reg == CPUID_ECX || reg == CPUID_EDX;
    return (leaf == CPUID_LEAF_FEATURES && isFeatureWord && masking >= Masking::Features) ||
           (leaf == CPUID_LEAF_EXT_FEATURES && isFeatureWord && masking >= Masking::AllFeatures) ||
           (leaf == CPUID_LEAF_MORE_FEATURES && !isFeatureWord && masking >= Masking::AlsoLeaf7);
}

// ---- The comparison of bits --------------------------------------------------------------------

enum class Fit { Compatible, OtherVendor, OtherFeatures };

// The two sets of the checkpoint are references, so the SavedSets they belong to must outlive
// this. The source and the destination must be of the same kind, or differences would appear that
// come from the virtual machine and not from the processor.
struct Comparison {
    const CPUIDSet& guest;     // of the checkpoint
    const CPUIDSet& userMode;  // of the checkpoint
    CPUIDSet source;           // its host for machines, or else its guest
    CPUIDSet destination;      // the same here
    CPUIDSet available;        // what this host can give, with all unchecked bits set
    bool masksInForce;         // a host's feature masks, there or here
};

// A guest gets along with a later family of its vendor.
bool IsSameOrLaterFamily(const Comparison& c) {
    // Both families are judged by the vendor of this host. On AMD, going from 0x10 to 0x17 is
    // accepted and from 0x17 to 0x15 is not; a family outside the list is refused in either place.
    const uint32_t from = CPUID_GetModel(&c.guest).family;
    const uint32_t to = CPUID_GetModel(&c.destination).family;
    const auto isKnown = [vendor = CPUID_GetHost()->vendor](uint32_t family) {
        return vendor == CPUID_VENDOR_INTEL
                   ? family == 6
                   : vendor == CPUID_VENDOR_AMD &&
                         (family == 0xF || family == 0x10 || family == 0x15 || family == 0x17);
    };
    return isKnown(from) && isKnown(to) && to >= from;
}

// The applications may have asked the processor itself, and remember its answer.
bool FitsUserMode(const Comparison& c, uint32_t leaf, CPUIDReg reg, uint32_t checked) {
    uint32_t seen = CPUID_GetRegs(&c.source, leaf)[reg];
    // When this host can fault or mask the register, it can show the applications what they saw
    // before, and no comparison is needed.
    if (c.masksInForce) {
        if (CPUID_HostHasCPUIDFaulting() ||
            Covers(MaskingOf(CPUID_GetHost(), CPUID_GetMinMicrocode()), leaf, reg)) {
            return true;
        }
        // The saved answer is the best source. Without it, a register that the old host could mask
        // showed at most what the guest had, so the guest's bits limit it.
        if (const CPUIDLeaf* saved = CPUID_FindLeaf(&c.userMode, leaf, 0)) {
            seen = saved->regs[reg];
        } else if (Covers(MaskingOf(&c.source, 0), leaf, reg)) {
            seen &= CPUID_GetRegs(&c.guest, leaf)[reg];
        }
    }
    const uint32_t visible = CPUID_ReservedBits(leaf, 0, reg) & checked;
    const uint32_t here = CPUID_GetRegs(&c.destination, leaf)[reg];
    // Any difference counts, also a bit that this host has in addition, since the applications
    // could find it. With 0110 seen and 0111 here, visible bits 0011 give a mismatch, while 0110
    // don't.
    if (((here ^ seen) & visible) == 0) {
        return true;
    }
    Log("Error: This host has a usermode feature set incompatible with the host on which it was "
        "suspended.\n");
    Log("Host: %#010x, Checkpoint: %#010x\n", here & visible, seen & visible);
    return false;
}

// Looks in one direction only, unlike FitsUserMode: bits that this host has in addition do no
// harm. A guest with 0x5 where 0x1 is available misses 0x4, unless the mask leaves that bit
// unchecked.
bool HasFeatures(const Comparison& c, uint32_t leaf, CPUIDReg reg, uint32_t checked) {
    const uint32_t missing =
        CPUID_GetRegs(&c.guest, leaf)[reg] & ~CPUID_GetRegs(&c.available, leaf)[reg] & checked;
    if (missing != 0) {
        Log("Error: This host does not support a feature required by the VM.\n");
        Log("Features: %#010x\n", missing);
    }
    return missing == 0;
}

// Compares amounts, not bits: 0x10 on offer is enough for 0x8, although the bit 0x8 is missing
// from it.
bool HasAddressSpaces(const Comparison& c) {
    const uint32_t offered = CPUID_GetField(&c.available, CPUID_SVM_NUM_ASIDS);
    const uint32_t needed = CPUID_GetField(&c.guest, CPUID_SVM_NUM_ASIDS);
    if (offered < needed) {
        Log("Error: This host does not support the SVM features required by the VM.\n");
        Log("Supported ASIDs: %#x, Checkpoint: %#x\n", offered, needed);
    }
    return offered >= needed;
}

// The guest's memory holds saved register states, so size (EAX) and offset (EBX) of its components
// must be the same here. Components that the guest lacks may differ.
bool HasSameXSAVELayout(const CPUIDSet& guest) {
    const CPUIDRegs summary = CPUID_GetRegs(&guest, CPUID_LEAF_XSAVE);
    // EDX holds the upper 32 bits of the component set; bit n stands for subleaf n.
    const uint64_t components = uint64_t{summary.edx} << 32 | summary.eax;
    for (uint32_t subleaf = kCPUIDFirstXSAVESubleaf; subleaf <= kCPUIDLastXSAVEComponent;
         subleaf++) {
        const CPUIDRegs here = CPUID_GetRegs(CPUID_GetHost(), CPUID_LEAF_XSAVE, subleaf);
        const CPUIDRegs saved = CPUID_GetRegs(&guest, CPUID_LEAF_XSAVE, subleaf);
        if ((components >> subleaf & 1) != 0 && (here.eax != saved.eax || here.ebx != saved.ebx)) {
            Log("Error: This host does not support the XSAVE features required by the VM.\n");
            Log("Subleaf %d (size, offset): Supported: (%d, %d), Checkpoint: (%d, %d)\n", subleaf,
                here.eax, here.ebx, saved.eax, saved.ebx);
            return false;
        }
    }
    return true;
}

// Registers that aren't sets of features are sorted out first; the rest must pass the test for
// applications and the one for the guest.
bool FitsRegister(const Comparison& c, uint32_t leaf, CPUIDReg reg, uint32_t checked) {
    const auto is = [=](CPUIDField field) { return leaf == field.leaf && reg == field.reg; };
    if (leaf == CPUID_LEAF_XSAVE && (reg == CPUID_EBX || reg == CPUID_ECX)) {
        return true;  // sizes, which follow from the components
    }
    if (is(CPUID_SVM_NUM_ASIDS) && CPUID_GetHost()->vendor != CPUID_VENDOR_INTEL &&
        CPUID_Has(&c.guest, CPUID_SVM)) {
        return HasAddressSpaces(c);
    }
    if (is(CPUID_SIGNATURE) && (c.masksInForce || IsSameOrLaterFamily(c))) {
        // Takes the family out of the comparison for this register alone, as the argument is a
        // copy. Other bits of the signature are still compared where the mask has them.
        checked &= ~(CPUID_FAMILY.Mask() | CPUID_EXT_FAMILY.Mask());
    }
    if (FitsUserMode(c, leaf, reg, checked) && HasFeatures(c, leaf, reg, checked)) {
        return true;
    }
    if (is(CPUID_XCR0_MASTER_SSE) && CPUID_Has(&c.guest, CPUID_XSAVE)) {
        return HasSameXSAVELayout(c.guest);
    }
    Log("CPUID test failed: %x.%s.\n", leaf, CPUID_RegName(reg));
    return false;
}

// The mask decides which leaves are looked at, and the first register that doesn't fit decides the
// answer.
Fit CPUID_CheckCompatibility(const Comparison& c, const CPUIDSet& mask) {
    if (CPUID_Has(CPUID_GetHost(), CPUID_HAS_EXT_LEVELS) !=
        CPUID_Has(&c.guest, CPUID_HAS_EXT_LEVELS)) {
        Log("CPUID test failed: extended support mismatch.\n");
        return Fit::OtherFeatures;
    }
    for (const auto& [leaf, subleaf, checked] : mask.leaves) {
        const bool there = CPUID_FindLeaf(&c.source, leaf, 0) != nullptr;
        const bool here = CPUID_FindLeaf(&c.destination, leaf, 0) != nullptr;
        // A leaf that neither side has can't differ and is skipped. One that a single side has
        // gets a warning and is compared all the same.
        if (!there && !here) {
            Log("Warning: expected CPUID field %x not found.\n", leaf);
            continue;
        }
        if (!here) {
            Log("Warning: new CPU has no data for level %x.\n", leaf);
        } else if (!there) {
            Log("Warning: old CPU has no data for level %x.\n", leaf);
        }
        for (const CPUIDReg reg : kCPUIDRegs) {
            if (!FitsRegister(c, leaf, reg, checked[reg])) {
                // In the vendor's leaf EBX, ECX and EDX spell the name. EAX is the highest leaf
                // number, so a difference there is one of features.
                return leaf == CPUID_LEAF_VENDOR && reg != CPUID_EAX ? Fit::OtherVendor
                                                                     : Fit::OtherFeatures;
            }
        }
    }
    return Fit::Compatible;
}

// ---- An unfit host -----------------------------------------------------------------------------

bool CanNest(const CPUIDSet& guest) {
    const auto lost = [&](CPUIDField feature) {
        return CPUID_Has(&guest, feature) && !CPUID_Has(CPUID_GetHost(), feature);
    };
    if (lost(CPUID_SVM)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.cpuid.notAMDVCapable)Your processor does not support virtualized "
            "AMD-V/RVI, which is required for this virtual machine.  The virtual machine cannot be "
            "powered on.");
        return false;
    }
    if (lost(CPUID_VMX)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.cpuid.notVTXCapable)Your processor does not support virtualized Intel "
            "VT-x/EPT, which is required for this virtual machine.  The virtual machine cannot be "
            "powered on.");
        return false;
    }
    // CPUID_CheckVHV runs only for guests that have the feature; its reasons come before the
    // closing sentence.
    if (MsgList reasons; CPUID_HasHV(&guest) && !CPUID_CheckVHV(&reasons)) {
        Msg_AppendMsgList(reasons);
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.HVDisabled)The virtual machine cannot be powered on.\n");
        return false;
    }
    return true;
}

// True when the guest is to go on with a processor that is made anew for this host. Nobody is asked
// while a machine moves here: whoever moves it is told why that fails.
bool CPUID_AskResumeAnyway(Fit fit, bool ignore, const CPUIDSet& guest) {
    // The index of the second button, which is also the default answer.
    constexpr unsigned kNo = 1;
    if (fit == Fit::OtherVendor) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.cpucheck.fail.vendor)The vendor of the processors in this "
            "machine is not the same as the vendor of the processors in the machine on which the "
            "virtual machine state was saved.\n");
    } else {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.cpucheck.fail.feature)The features supported by the processors "
            "in this machine are different from the features supported by the processors in the "
            "machine on which the virtual machine state was saved.\n");
    }
    if (ignore) {
        // Takes back the explanation appended above, as the restore goes on.
        Msg_Reset(true);
        // Ignoring still leads to CanNest below.
        Log("CPUID ignoring mismatch on restore.\n");
    } else if (FeatureCompat_HasKPLMasks() || Migrate_IsDestination() ||
               MsgQuestion(Msg_YesNoButtons, kNo,
                           "@&!*@*@(msg.checkpoint.cpucheck.fail.question)You may attempt to "
                           "resume this virtual machine, but doing so may result in unpredictable "
                           "behavior. Do you wish to resume this virtual machine?\n") == kNo) {
        return false;
    }
    return CanNest(guest);
}

// ---- With "featureCompat.enable" ---------------------------------------------------------------

// Else the question that follows begins with what is missing.
bool HostHasFeatures(const CPUIDSet& guest) {
    // Requirements are worked out from the saved guest under the machine's hardware version,
    // capabilities from what this host offers to machines. What is left unmet is logged and then
    // reported one by one.
    VMFeatureReqs reqs = {FeatureCompat_GetNames()};
    VMFeatureCaps caps = {FeatureCompat_GetNames()};
    VMFeature_CPUIDReqs(&guest, CPUID_GetHWVersion(), &reqs);
    VMFeature_CPUIDCaps(CPUID_GetHostForVM(), VMFeature_CapsVersion(), &caps);
    const VMFeatureReqs unmet = VMFeature_ReqsUnmet(reqs, caps);
    if (!unmet.entries.empty()) {
        Log("VM requirements not satisfied by host:\n");
        VMFeature_LogReqs(unmet);
        for (const auto& [name, req] : unmet.entries) {
            VMFeature_ReportUnmet(caps, name, req);
        }
    }
    return unmet.entries.empty();
}

int32_t RestoreByFeatures(CheckpointState* state) {
    // A missing list and a damaged one both become an empty set and fail below. There are no items
    // for each register to turn to in this form.
    CPUIDSet guest = RestoreEntries(state, "guestCpuid").value_or(CPUIDSet{});
    if (guest.leaves.empty()) {
        return CHECKPOINT_FAILED;
    }
    CPUID_DropUnusedLeaves(&guest);
    // Installed before the comparison, so nothing is left to do when the host fits.
    CPUID_SetGuest(guest);
    if (HostHasFeatures(guest)) {
        return CHECKPOINT_DONE;
    }
    if (!CPUID_AskResumeAnyway(Fit::OtherFeatures, false, guest)) {
        return kRefused;
    }
    // Starts from this host and is then restricted by the saved guest. Preparation, finishing and
    // the topology leaf follow on the same set, which replaces the saved guest only when complete.
    CPUIDSet rebuilt = *CPUID_GetHostForVM();
    VMFeature_CPUIDRestrictTo(&rebuilt, &guest);
    CPUID_PrepareGuest(&rebuilt);
    CPUID_FinishGuest(&rebuilt);
    CPUID_BuildTopologyLeaf(&rebuilt);
    CPUID_SetGuest(std::move(rebuilt));
    return CHECKPOINT_DONE;
}

// ---- Without it --------------------------------------------------------------------------------

bool SaveWithMask(CheckpointState* state) {
    // A copy, so that taking x2APIC out changes what is saved and not the set that the rest of the
    // process uses.
    CPUIDSet host = *CPUID_GetHostForVM();
    CPUID_ClearField(&host, CPUID_X2APIC);
    bool masksInForce = FeatureCompat_HasKPLMasks();
    return SaveBothForms(state, "guestCpuid", cpuidGuestSets.guest) &&
           SaveBothForms(state, "migrateCpuid", cpuidGuestSets.checkpointMask) &&
           Checkpoint_Bool(state, "kplCompatibilityMode", &masksInForce) &&
           SaveBothForms(state, "userCpuid", cpuidGuestSets.userMode) &&
           SaveBothForms(state, "hostCpuid", host);
}

struct SavedSets {
    CPUIDSet guest;
    CPUIDSet mask;  // empty in the oldest checkpoints, which hold only the guest
    CPUIDSet userMode;
    CPUIDSet host;
    // False when the checkpoint has no such item, because the initializers in RestoreSets leave it
    // out and so clear it.
    bool masksInForce;
};

std::optional<SavedSets> RestoreSets(CheckpointState* state) {
    SavedSets saved = {.guest = RestoreEitherForm(state, "guestCpuid"),
                       .mask = RestoreEitherForm(state, "migrateCpuid"),
                       .userMode = RestoreEitherForm(state, "userCpuid"),
                       .host = RestoreEitherForm(state, "hostCpuid")};
    Checkpoint_Bool(state, "kplCompatibilityMode", &saved.masksInForce);
    CPUID_DropUnusedLeaves(&saved.guest);
    // The oldest form has items that begin with "cpuid". The assignment also empties the other
    // three sets, which is how RestoreByMask recognizes it.
    if (saved.guest.leaves.empty()) {
        saved = {.guest = RestoreSlots(state, "cpuid")};
    } else if (saved.mask.leaves.empty() || saved.host.leaves.empty()) {
        return {};
    }
    return saved.guest.leaves.empty() ? std::nullopt : std::optional(saved);
}

void BuildForThisHost() {
    // Drops the mask of the checkpoint too, so that it belongs to the same host as the guest built
    // with it.
    CPUID_BuildCheckpointMask();
    CPUID_BuildGuest(nullptr);
}

int32_t RestoreByMask(CheckpointState* state) {
    // Has to live until the end of the function, since the comparison refers to its sets.
    const std::optional<SavedSets> saved = RestoreSets(state);
    if (!saved) {
        return CHECKPOINT_FAILED;
    }
    CPUID_Log("cptCPUID :", &saved->guest, CPUIDIdentity::With);
    // A reference to the mask that SaveWithMask writes, so the changes below also reach later
    // checkpoints.
    CPUIDSet& mask = cpuidGuestSets.checkpointMask;
    Comparison c = {.guest = saved->guest,
                    .userMode = saved->userMode,
                    .masksInForce = saved->masksInForce || FeatureCompat_HasKPLMasks()};
    if (saved->mask.leaves.empty()) {
        // There is no saved host to compare with, so guest is set against guest: the saved one and
        // the one this host would give.
        BuildForThisHost();
        c.source = saved->guest;
        c.destination = *CPUID_GetGuest();
    } else {
        mask = saved->mask;
        // Built from the saved guest for now. If the user resumes on an unfit host,
        // BuildForThisHost below replaces it.
        CPUID_BuildGuest(&saved->guest);
        c.source = saved->host;
        c.destination = *CPUID_GetHostForVM();
    }
    if (CPUID_GetHost()->vendor ==
        CPUID_VENDOR_INTEL) {  // the guest never had a debug store to use
        CPUID_ClearField(&mask, CPUID_DS_CPL);
        CPUID_ClearField(&mask, CPUID_DS);
    }
    CPUID_Log("srcCPUID :", &c.source, CPUIDIdentity::With);
    CPUID_Log("dstCPUID :", &c.destination, CPUIDIdentity::With);
    CPUID_Log("cpt mask :", &mask, CPUIDIdentity::Without);
    Log("kplMasksInCpt = %d\n", saved->masksInForce);
    Log("kplCompatibilityMode = %d\n", FeatureCompat_HasKPLMasks());
    // Made from a copy, because FitsUserMode needs the destination unaltered. Bits that nobody
    // checks are set, so HasFeatures never finds them missing.
    c.available = c.destination;
    CPUID_PrepareGuest(&c.available);
    CPUID_ApplyPassthrough(&c.available, CPUIDUnchecked::Set);

    const Fit fit = CPUID_CheckCompatibility(c, mask);
    if (fit == Fit::Compatible) {
        return CHECKPOINT_DONE;
    }
    // A migration or the configuration option lets the restore go on without a question, though
    // CanNest can still refuse.
    const bool ignore = Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_MIGRATION ||
                        ConfigDB_GetBool(false, "checkpoint.disableCpuCheck");
    if (!CPUID_AskResumeAnyway(fit, ignore, saved->guest)) {
        return kRefused;
    }
    BuildForThisHost();
    // Applications would use registers that the guest's kernel doesn't switch.
    const bool gainsXSAVE =
        CPUID_Has(CPUID_GetGuest(), CPUID_XSAVE) && !CPUID_Has(&saved->guest, CPUID_XSAVE);
    return gainsXSAVE ? kRefused : CHECKPOINT_DONE;
}

}  // namespace

// Works out what applications get when they execute CPUID, for "userCpuid". Starts from the host's
// answers and replaces the registers that can be controlled. Needs the guest's set to be complete,
// as it reads the values from there.
void CPUID_BuildUserMode() {
    const CPUIDSet* const host = CPUID_GetHost();
    const Masking masking = MaskingOf(host, CPUID_GetMinMicrocode());
    CPUIDSet userMode = *host;
    for (auto& [leaf, subleaf, regs] : userMode.leaves) {
        const CPUIDRegs guest = CPUID_GetRegs(CPUID_GetGuest(), leaf, subleaf);
        for (const CPUIDReg reg : kCPUIDRegs) {
            // Faulting lets the monitor answer for the guest, so the values are the guest's in
            // every subleaf. Masks reach subleaf 0 only.
            if (CPUID_HostHasCPUIDFaulting()) {
                regs[reg] = guest[reg];
            } else if (subleaf == 0 && Covers(masking, leaf, reg)) {
                // Only AMD's masks can set bits.
                regs[reg] = host->vendor == CPUID_VENDOR_AMD ? guest[reg] : guest[reg] & regs[reg];
            }
        }
    }
    // Comes after the loop, which may have changed the registers that spell the vendor.
    CPUID_UpdateVendor(&userMode);
    cpuidGuestSets.userMode = std::move(userMode);
}

void CPUID_BuildCheckpointMask() {
    CPUIDSet mask = {};
    for (const CPUIDFixedLeaf& fixed : CPUIDFixedLeaves) {
        for (const CPUIDReg reg : kCPUIDRegs) {
            // Leaves that aren't checked get no entry, and CPUID_CheckCompatibility, which goes
            // through the entries, doesn't look at them.
            if (fixed.checked) {
                CPUID_FoldMasks(fixed.leaf, 0, reg, "HRTF",
                                &CPUID_EditRegs(&mask, fixed.leaf)[reg]);
            }
        }
    }
    cpuidGuestSets.checkpointMask = std::move(mask);
}

// Chooses between the two forms by the same setting for saving and restoring, so a checkpoint is
// read in the form in which it was written only if that setting is unchanged.
int32_t CPUID_Checkpoint(CheckpointState* state) {
    HyperV_CheckpointVersion(state);
    CPUID_CheckpointFaulting(state);
    int32_t result;
    if (Checkpoint_IsSaving()) {
        const bool saved = FeatureCompat_Enabled()
                               ? SaveEntries(state, "guestCpuid", *CPUID_GetGuest())
                               : SaveWithMask(state);
        result = saved ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
    } else {
        result = FeatureCompat_Enabled() ? RestoreByFeatures(state) : RestoreByMask(state);
    }
    // Comes last because a restore may have rebuilt the guest, and it is the final guest that must
    // agree with the option. The failure results above pass through unchanged.
    if (result == CHECKPOINT_DONE && CPUID_HasHV(CPUID_GetGuest()) &&
        !GuestOS_ConfigGetBool("vhv.enable")) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.cpuid.vhv.enablemismatch)Configuration mismatch: The "
                          "virtual machine cannot be restored because the snapshot was taken with "
                          "VHV enabled. To restore, set vhv.enable to true.");
        return kRefused;
    }
    return result;
}
