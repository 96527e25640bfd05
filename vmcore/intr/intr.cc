/*
 * Counts who asserts each interrupt line, tells the monitor about changes, sends NMIs and SMIs,
 * and sets up the local APICs and the I/O APIC. The power-on of "Intr" comes first, because it
 * fills intrMachine with the pointers into shared memory that the calls use. A device's level
 * passes through Intr_SetLevel to IntrCountLine, which sets a bit for a virtual CPU and raises an
 * action when a line's count leaves zero or returns to it. Routes and processor signals go as
 * queued messages instead. One lock guards the counts and routes; a later power-on step adapts the
 * APIC version to the guest's processor.
 */
#include "vmcore/intr/intr.h"

#include <algorithm>
#include <string>
#include <vector>

#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/intr/intrInt.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/intr/vcpuLapic.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorActionShared.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedCallbacks.h"
#include "vmmon/requests.h"

IntrMachine intrMachine = {};

namespace {

constexpr uint32_t kLockRank = 1996;
constexpr int kStandingBug = 10871;
constexpr int kMaxVCPUsWithoutXAPIC = 8;
constexpr uint64_t kIOAPICBase = 0xFEC00000;
constexpr uint32_t kIOAPICPriority = 254;  // above everything that the guest maps

// Filled by FindVariables at each power-on and indexed by the virtual CPU's number.
std::vector<MonitorActionShared*> actions;  // of each virtual CPU

// False for kIntrNoLine, which is 255: counting and posting then do nothing, while Intr_SetLevel
// still keeps the device's level.
bool IsLine(uint32_t line) { return line < kIntrLines; }

// Has the virtual CPU look at a line, with the lock held.
void NotifyMonitor(std::atomic<uint32_t> MonitorActionShared::*mask, uint32_t line) {
    const int vcpu = MonitorAction_TargetVCPU();
    (actions[static_cast<size_t>(vcpu)]->*mask) |= 1u << line;
    MonitorAction_Raise(MONITOR_ACTION_INTR, vcpu);
}

// ---- Power-on ----------------------------------------------------------------------------------

struct IntrDevice : Device {
    explicit IntrDevice(const DeviceOps* ops) : Device("pic", ops) {}
    uint32_t mapping = 0;  // of the I/O APIC's registers
};

void MapIOAPIC(IntrDevice* device) {
    device->mapping = PhysMem_MapRegion(intrMachine.ioapic->regionIndex,
                                        intrMachine.ioapic->base >> kPageShift, kIOAPICPriority);
}

// The guest may have moved the registers.
void Reset(Device* device) {
    auto* intr = static_cast<IntrDevice*>(device);
    // The old mapping has to go first: MapIOAPIC overwrites its number in the device and maps the
    // region at the base address of now.
    PhysMem_UnmapRegion(intr->mapping);
    MapIOAPIC(intr);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = Device_DefaultPowerOff,
    .reset = Reset,
};

void FindVariables() {
    // Assigns the whole structure, so a member that isn't named here is reset as well.
    intrMachine = {
        .pics = *kSharedPICs.Get(),
        .ioapic = kSharedIOAPIC.Get(),
        .lineCounts = kSharedLineCounts.Get()->counts,
        .picInputs = kSharedPICRoutes.Get()->inputs,
        .routerCounts =
            static_cast<uint8_t*>(SharedArea_GetPerVM("intrRouterRefCounts", kIntrPICInputs)),
        .vectorPins = static_cast<uint8_t*>(SharedArea_GetPerVM("ioapicVectorMap", 256)),
        .lock = kSharedIntrLock.Get(),
        .hints = SharedArea_GetPerVM<IntrVCPUHints>("intrVcpuHints"),
        .hintCallbacks =
            static_cast<std::atomic<uint64_t>*>(SharedArea_GetPerVM("intrHintsCBBitMap", 16)),
        .apicVersion = kSharedApicVersion.Get(),
    };
    actions.clear();
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        actions.push_back(kSharedActions.Get(vcpu));
    }
}

bool AreIdsExposed() { return HWVersionQEV_ConfigGetBool("vcpu.exposeApicIds.enable"); }

uint32_t ApicIdOf(int vcpu, bool exposed) {
    return exposed ? CPUID_VCPUToAPICID(vcpu) : static_cast<uint32_t>(vcpu);
}

void ChooseAPICVersion() {
    const bool xAPIC = HWVersionQEV_ConfigGetBool("apic.xapic.enable") ||
                       GuestOS_ConfigGetBool("apic.xapic.enable");
    // Corrected machine checks have an entry of their own in the local vector table. The last
    // entry is then number 6 instead of 5, which makes 0x60014 of 0x50014.
    const bool hasCMCI =
        CPUID_GetHost()->vendor == CPUID_VENDOR_INTEL && HWVersionQEV_ConfigGetBool("mce.enable");
    // Bits 16 to 23 hold the number of the last entry of the local vector table.
    *intrMachine.apicVersion = {
        .version = !xAPIC    ? 0x40011u
                   : hasCMCI ? 0x60014u
                             : 0x50014u,
        .idMask = xAPIC ? 0xFF000000u : 0x0F000000u,
        .xAPIC = xAPIC,
        .exposeIds = AreIdsExposed(),
        .reserved = {},
    };
}

bool CreateLocalAPICs() {
    const int numVCPUs = theCurrentVM->numVCPUs;
    const uint32_t region = PhysMem_CreateMMIORegion(
        static_cast<uint64_t>(numVCPUs),
        PHYSMEM_REGION_MONITOR_20000 | PHYSMEM_REGION_PER_VCPU | PHYSMEM_REGION_RAM, "LocalApic",
        SCB_GetHandle("APIC_RegisterAccess"), 0, nullptr);
    // An index outside the table of regions means that none was created.
    if (region >= kPhysMemRegions) {
        return false;
    }
    ChooseAPICVersion();
    // Reads what ChooseAPICVersion has just written, so it can't move above that call.
    if (numVCPUs > kMaxVCPUsWithoutXAPIC && intrMachine.apicVersion->xAPIC == 0) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.monitorControl.smp.needXAPIC)Unable to power on a "
                          "multiprocessor virtual machine with %u processors without the xAPIC "
                          "enabled.\n",
                          static_cast<unsigned>(numVCPUs));
        return false;
    }
    // All local APICs share one region, created with a size of one for each virtual CPU.
    for (int vcpu = 0; vcpu < numVCPUs; vcpu++) {
        lapicPtrs[vcpu]->regionIndex = region;
    }
    return true;
}

bool CreateIOAPIC() {
    IOAPICShared* ioapic = intrMachine.ioapic;
    *ioapic = {};
    // In the version 0x170011 below, 0x17 is the last pin, 23, so there are 24 pins; 0x11 is the
    // version proper.
    ioapic->base = kIOAPICBase;
    // Remapped interrupts need a newer one. Bits 16 to 23 hold the number of the last pin.
    ioapic->version = ConfigDB_GetBool(false, "vvtd.supportsDMAR") ? 0x170020 : 0x170011;
    ioapic->regionIndex = PhysMem_CreateMMIORegion(
        1, 0, "IOAPIC", SCB_GetHandle("IOAPICRegisterAccess"), SharedArea_GetRef(ioapic), nullptr);
    return ioapic->regionIndex < kPhysMemRegions;
}

bool PowerOn() {
    // The steps below work through the pointers that this sets, the lock's included.
    FindVariables();
    MX_InitLock(intrMachine.lock, kLockRank);
    // Until the chipset routes them, PCI's lines lead nowhere.
    for (uint32_t line = 0; line < kIntrLines; line++) {
        intrMachine.picInputs[line] =
            line < kIntrPICInputs ? static_cast<uint8_t>(line) : kIntrNoPICInput;
    }
    std::fill_n(intrMachine.vectorPins, 256, kVectorOfNoPin);
    IntrResetHints();
    // Both regions must exist before the device is made: MapIOAPIC needs the index that
    // CreateIOAPIC stores. On failure no device gets registered.
    if (!CreateLocalAPICs() || !CreateIOAPIC()) {
        return false;
    }
    auto* device = new IntrDevice(&kDeviceOps);
    device->checkpointOps = &kIntrCheckpointOps;
    device->lock = Device_GetDefaultLock();
    MapIOAPIC(device);
    Device_Register(device);
    return true;
}
POWERON_ROW(71, "Intr", PowerOn, nullptr);

// When the guest's processor is known.
bool PowerOnVersionLate() {
    constexpr uint32_t kX2APIC = 1u << 21;       // of leaf 1, ECX
    constexpr uint32_t kTSCDeadline = 1u << 24;  // of leaf 1, ECX
    constexpr uint32_t kX2APICVersion = 0x15;
    constexpr uint32_t kTimerDeadlineMode = 0x40000;
    const uint32_t features = CPUID_GetRegs(CPUID_GetGuest(), 1).ecx;
    APICVersionState* state = intrMachine.apicVersion;
    if (state->xAPIC != 0 && (features & kX2APIC) != 0) {
        // Replaces the low byte alone: 0x50014 becomes 0x50015, and the number of the last table
        // entry stays.
        state->version = (state->version & ~0xFFu) | kX2APICVersion;
    }
    // Bit 18 of the timer's entry selects the deadline mode. For a guest without that feature the
    // bit joins the reserved ones.
    if ((features & kTSCDeadline) == 0) {
        *SharedArea_GetPerVM<uint32_t>("apicTimerModeRsvd") |= kTimerDeadlineMode;
    }
    return true;
}
POWERON_ROW(168, "APICVersionLate", PowerOnVersionLate, nullptr);

// The remainder is taken before the shift, and the shift before the mask: virtual CPU 70 is bit 6
// of word 1.
bool Has(const VCPUSet& vcpus, int vcpu) { return (vcpus.words[vcpu / 64] >> vcpu % 64 & 1) != 0; }

}  // namespace

// ---- Lines -------------------------------------------------------------------------------------

void IntrVerifyCanPost() {
    if (MonitorAction_IsAddRestricted()) {
        MonitorAction_Dump(kStandingBug);
    }
}

void IntrCountLine(uint32_t line, bool asserted) {
    if (!IsLine(line)) {
        return;
    }
    IntrScope scope;
    IntrVerifyCanPost();
    // The count is being saved.
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING && !Devices_IsResetting()) {
        MonitorAction_Dump(kStandingBug);
    }
    uint32_t& count = intrMachine.lineCounts[line];
    if (!asserted && count == 0) {
        return;  // a device was restored at another level than it was saved at
    }
    // The count is unsigned; the test above keeps it from wrapping below zero.
    count += asserted ? 1 : -1;
    if (count == (asserted ? 1 : 0)) {
        NotifyMonitor(&MonitorActionShared::lineChanges, line);
    }
}

// Counts the line without notifying the monitor, then works out the number of sources of its 8259
// input afresh. The routes must be in place by now, since picInputs decides which input that is.
void IntrRestoreLine(uint32_t line) {
    if (!IsLine(line)) {
        return;
    }
    IntrScope scope;
    intrMachine.lineCounts[line]++;
    const uint8_t input = intrMachine.picInputs[line];
    if (input == kIntrNoPICInput) {
        return;
    }
    // The timer's input belongs to line 2, where the I/O APIC has it.
    int count = intrMachine.lineCounts[input == 0 ? 2 : input] != 0;
    for (uint32_t pci = kIntrFirstPCILine; pci < kIntrFirstPCILine + kIntrPCILines; pci++) {
        count += intrMachine.lineCounts[pci] != 0 && intrMachine.picInputs[pci] == input;
    }
    intrMachine.routerCounts[input] = static_cast<uint8_t>(count);
}

void Intr_InitLine(uint32_t* level) { *level = 0; }

bool Intr_SetLevel(uint32_t line, uint32_t* level, bool asserted) {
    // The device's own level filters out repeats, so a device adds at most one to the line's
    // count, and takes back only what it has added.
    if (*level == uint32_t{asserted}) {
        return false;
    }
    IntrCountLine(line, asserted);
    *level = asserted;
    return true;
}

void Intr_Lower(uint32_t line, uint32_t* level) {
    if (!PowerCycle_HasStopped()) {
        Intr_SetLevel(line, level, false);
    }
}

void Intr_PostEdge(uint32_t line) {
    if (!IsLine(line)) {
        return;
    }
    IntrVerifyCanPost();
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING) {
        MonitorAction_Dump(kStandingBug);
    }
    IntrScope scope;
    // No count changes. Two edges before the monitor looks leave the same single bit.
    NotifyMonitor(&MonitorActionShared::lineEdges, line);
}

void Intr_CheckpointLine(CheckpointState* state, uint32_t line, const char* item, uint32_t* level) {
    const bool restoring = Checkpoint_GetMode() != CHECKPOINT_MODE_SAVING;
    if (restoring) {
        *level = 0;  // where the item is missing
    }
    Checkpoint_Uint32(state, item, level);
    // An asserted level has to be counted again, or the device's next lowering would find a count
    // without its share.
    if (restoring && *level != 0 && IsLine(line)) {
        Log("Checkpointed with active intr:%d\n", static_cast<int>(line));
        IntrRestoreLine(line);
    }
}

void Intr_SetPCIRoute(uint32_t line, uint8_t input) {
    VERIFY(line >= kIntrFirstPCILine && line < kIntrFirstPCILine + kIntrPCILines);
    VERIFY(input < kIntrPICInputs || input == kIntrNoPICInput);
    IntrScope scope;
    const uint8_t old = intrMachine.picInputs[line];
    if (old == input) {
        return;
    }
    intrMachine.picInputs[line] = input;
    // An idle line drives neither input, so the new route is enough. For an asserted one the
    // monitor must hear of both: a move from input 10 to 11 sends level 0 for 10, then level 1 for
    // 11.
    if (intrMachine.lineCounts[line] == 0) {
        return;
    }
    const auto tell = [line](uint8_t changed, uint8_t level) {
        if (changed != kIntrNoPICInput) {
            const IntrRouteMsg msg = {static_cast<uint8_t>(line), changed, level};
            MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_PCI_ROUTE, msg),
                                     MonitorAction_TargetVCPU());
        }
    };
    tell(old, 0);
    tell(input, 1);
}

// ---- Processors --------------------------------------------------------------------------------

void Intr_SendNMI(int vcpu) {
    // The last field is -1 where Intr_SendSMI names the calling virtual CPU.
    const IntrSignalMsg msg = {INTR_SIGNAL_NMI, 0, -1};
    MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_CPU_SIGNAL, msg), vcpu);
}

void Intr_SendSMI(const VCPUSet& vcpus) {
    // The set is handed over before the first signal goes out.
    VCPUHotPlug_SetSMISet(vcpus);
    const int self = QEV_GetCurrentVCPU();
    const IntrSignalMsg msg = {INTR_SIGNAL_SMI, 0, self};
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        if (!Has(vcpus, vcpu)) {
            continue;
        }
        if (vcpu == self) {
            // It looks when it goes back to the monitor, before its next instruction.
            vcpuContextPtrs[vcpu]->pendingSignals |= VCPU_SIGNAL_SMI;
        } else {
            MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_CPU_SIGNAL, msg), vcpu);
        }
    }
}

VCPUSet Intr_FilterVCPUSet(const VCPUSet& vcpus) {
    VCPUSet result = vcpus;
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        if (lapicPtrs[vcpu]->blocksSMI != 0) {
            result.words[vcpu / 64] &= ~(uint64_t{1} << vcpu % 64);
        }
    }
    return result;
}

// Uses the choice that the power-on has stored, so it needs "Intr" to be on.
uint32_t Intr_VCPUToApicId(int vcpu) {
    return ApicIdOf(vcpu, intrMachine.apicVersion->exposeIds != 0);
}

std::vector<uint32_t> Intr_GetConfiguredApicIds() {
    // Asks the configuration itself, because intrMachine.apicVersion isn't set before the
    // power-on.
    const bool exposed = AreIdsExposed();
    std::vector<uint32_t> ids;
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        ids.push_back(ApicIdOf(vcpu, exposed));
    }
    return ids;
}
