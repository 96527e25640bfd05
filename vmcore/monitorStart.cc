// The start of the monitor: its options, its address space and its image.
//
// The options go into shared variables. The image's sections are loaded into locked memory and
// mapped for every virtual CPU: those of which there is one copy to the same pages, the others each
// to its own.
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>

#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/misc/rateConv.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/calls/backdoor.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/config/numVCPUs.h"
#include "qev/main/device/device.h"
#include "qev/main/host/iopl.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/pollQEV.h"
#include "qev/main/vm.h"
#include "qev/zorad/zorad.h"
#include "vmcore/cpu/cptVcpu.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/x86Bits.h"
#include "vmcore/dump/coreDump.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorControl.h"
#include "vmcore/monitorPageTables.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedState.h"
#include "vmcore/time/timeTracker.h"
#include "vmcore/time/vcpuTimes.h"
#include "vmcore/userCalls.h"
#include "zorad/modules/Monitor.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/monitor_init"

namespace {

constexpr int64_t kNever = INT64_MAX;

template <typename Value>
void Publish(const char* name, Value value) {
    *SharedArea_GetPerVM<Value>(name) = value;
}

// In cycles of the pseudo-TSC, rounded.
int64_t CyclesOf(int64_t us) {
    return static_cast<int64_t>(
        RateConv_ConvertNearest(ptscInfo.usToTicks, static_cast<uint64_t>(us)));
}

// ---- Options -----------------------------------------------------------------------------------

// "idleLoopShared": how long a virtual CPU that has nothing to do spins before it gives its
// processor up.
struct IdleLoop {
    uint32_t spinCycles;  // all ones: the monitor's choice
    uint32_t entryThreshold;
    uint32_t minSpinCycles;
    uint32_t maxSpinCycles;
    uint32_t irqThreshold;
    uint32_t sampleCycles;
    uint32_t usageThreshold;
    uint32_t idleSamplesThreshold;
    uint8_t dynamic;
    uint8_t spinBeforeHalt;
    uint8_t reserved[2];
};
static_assert(sizeof(IdleLoop) == 36);

uint32_t SpinCycles(int32_t us) { return static_cast<uint32_t>(CyclesOf(us)); }

void SetDynamic(IdleLoop* loop, int32_t minSpinUs) {
    loop->dynamic = 1;
    loop->minSpinCycles = SpinCycles(minSpinUs);
    loop->maxSpinCycles = SpinCycles(GuestOS_ConfigGetInt32("monitor.idleLoopMaxSpinUS"));
    loop->irqThreshold =
        static_cast<uint32_t>(ConfigDB_GetInt32(50, "monitor.idleLoopIRQThreshold"));
    loop->sampleCycles = SpinCycles(ConfigDB_GetInt32(0, "monitor.idleLoopSampleUS"));
    loop->usageThreshold =
        static_cast<uint32_t>(ConfigDB_GetInt32(30, "monitor.idleLoopUsageThreshold"));
    loop->idleSamplesThreshold =
        static_cast<uint32_t>(ConfigDB_GetInt32(5, "monitor.idleLoopIdleSamplesThreshold"));
}

void PublishIdleLoop() {
    IdleLoop loop = {};
    const int32_t spinUs = GuestOS_ConfigGetInt32("monitor.idleLoopSpinUS");
    if (spinUs == -1) {
        loop.spinCycles = UINT32_MAX;
    } else {
        loop.spinCycles = SpinCycles(spinUs);
        loop.entryThreshold =
            static_cast<uint32_t>(GuestOS_ConfigGetInt32("monitor.idleLoopEntryThresholdTS"));
    }
    if (!ConfigDB_NotSet("monitor.idleLoopSpinUS")) {
        ConfigDB_SetBool(false, "monitor.idleLoopDynamic");
    }
    if (GuestOS_ConfigGetBool("monitor.idleLoopDynamic")) {
        SetDynamic(&loop, GuestOS_ConfigGetInt32("monitor.idleLoopMinSpinUS"));
    }
    if (GuestOS_ConfigGetBool(theCurrentVM->numVCPUs == 1 ? "monitor.idleLoopSpinBeforeHaltUP"
                                                          : "monitor.idleLoopSpinBeforeHalt")) {
        loop.spinBeforeHalt = 1;
        SetDynamic(&loop, ConfigDB_GetInt32(0, "monitor.idleLoopMinSpinUS"));
    }
    Publish("idleLoopShared", loop);
}

void PublishDescheduling() {
    const bool forced = ConfigDB_GetBool(false, "monitor.forceDescheduleOnHalt");
    const uint8_t others = forced || MonitorControl_IsSet(MONITOR_CONTROL_HALT_DESCHED);
    Publish<uint8_t>("privDeschedOnHaltExclusive", forced);
    Publish<uint8_t>("privDeschedOnHaltNonExclusive", others);
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        *SharedArea_GetPerVCPU<uint8_t>(vcpu, "privDeschedOnHalt") = others;
    }
}

// A halted virtual CPU can wait with MWAIT for a write to its action record.
bool CanUseMwait() {
    constexpr uint32_t kMonitorMwait = 1u << 3;
    constexpr uint32_t kCLFLUSH = 1u << 19;
    constexpr uint32_t kInterruptsBreak = 1u << 1;
    constexpr uint32_t kCacheLine = 64;
    const CPUIDRegs features = CPUID_GetRegs(CPUID_GetHost(), 1);
    const CPUIDRegs mwait = CPUID_GetRegs(CPUID_GetHost(), 5);
    return (features.ecx & kMonitorMwait) != 0 && (features.edx & kCLFLUSH) != 0 &&
           (mwait.ecx & kInterruptsBreak) != 0 && (mwait.eax & 0xFFFF) <= kCacheLine;
}

uint32_t MonitorPickVmmC1State() {
    const int32_t wanted = ConfigDB_GetInt32(2, "monitor.useMwait");
    switch (wanted) {
        case 0:
            return 1;
        case 1:
            if (CanUseMwait()) {
                return 2;
            }
            Log("%s: monitor.useMwait not supported by CPU; using default\n", __func__);
            break;
        case 2:
            break;
        case 3:
            return 3;
        default:
            Log("%s: invalid monitor.useMwait value; using default\n", __func__);
    }
    if (!MonitorControl_IsSet(MONITOR_CONTROL_HALT_DESCHED) &&
        !MonitorControl_IsSet(MONITOR_CONTROL_HALT_IN_MONITOR)) {
        return 3;
    }
    return CanUseMwait() && CPUID_GetHost()->vendor == CPUID_VENDOR_INTEL ? 2 : 1;
}

int64_t CrossCallSpin() {
    const int32_t us = ConfigDB_GetInt32(50, "monitor.crossCallSpinUS");
    if (us == 0) {
        return kNever;
    }
    if (us > 1000) {
        Warning("%s: unexpectedly large crosscall spin limit %dus\n", "Monitor_PowerOn", us);
    }
    return CyclesOf(us);
}

// How far virtual CPUs may run ahead of one another.
int64_t MaxSkew() {
    constexpr int32_t kDefaultUs = 1500;
    int32_t us = theCurrentVM->numVCPUs == 1
                     ? 0
                     : ConfigDB_GetInt32(kDefaultUs, "monitor.usecHostedVSMPMaxSkew");
    if (us < 0) {
        Log("%s: invalid skew value; using default\n", "Monitor_PowerOn");
        us = kDefaultUs;
    }
    if (us == 0) {
        Log("%s: HostedVSMP skew tracking is disabled\n", "Monitor_PowerOn");
        return 0;
    }
    const int64_t cycles = CyclesOf(us);
    Log("%s: hostedVSMPMaxSkew is %u us (%lu cycles)\n", "Monitor_PowerOn",
        static_cast<unsigned>(us), static_cast<unsigned long>(cycles));
    return cycles;
}

void PublishOptions() {
    Publish("ptscInfo", ptscInfo);
    const uint32_t probe =
        (ConfigDB_GetBool(false, "monitor.disableNMI") ? uint32_t{VMMON_APIC_DISABLE_NMI} : 0) |
        (ConfigDB_GetBool(false, "monitor.probeAPIC") ? uint32_t{VMMON_APIC_PROBE} : 0);
    if (!VMMon_ProbeAPIC(probe)) {
        Log("APIC discovery failed.\n");
    }
    if (ConfigDB_NotSet("monitor_control.disable_hostedIPI")) {
        MonitorControl_Set(MONITOR_CONTROL_DISABLE_HOSTED_IPI);
    }
    PublishIdleLoop();
    PublishDescheduling();
    Publish("monActionVmmC1State", MonitorPickVmmC1State());
    Publish("vcpuSetFull", vcpuSetFull);
    uint8_t safepoints = 0;
    safepoints |= GuestOS_ConfigGetBool("monitor.vtdelaySafepointHLT") ? 1 : 0;
    safepoints |= GuestOS_ConfigGetBool("monitor.vtdelaySafepointPAUSE") ? 2 : 0;
    safepoints |= GuestOS_ConfigGetBool("monitor.vtdelaySafepointCPL3") ? 4 : 0;
    Publish("vtdelaySafepointSet", safepoints);
    Publish<uint8_t>("gPhysShareNPT", ConfigDB_GetBool(!IOPL_InHypervisor(), "gphys.shareNPT"));
    Publish("crossCallSpinMax", CrossCallSpin());
    constexpr uint32_t kXSAVE = 1u << 26;
    if ((CPUID_GetRegs(CPUID_GetHost(), 1).ecx & kXSAVE) != 0) {
        Publish("xcr0Master", uint64_t{CPUID_GetRegs(CPUID_GetHost(), 13).eax & 0x2ff});
    }
    Publish("hostedVSMPMaxSkew", MaxSkew());
    Publish<uint8_t>("disableSMEPVMM", Preference_GetBool(false, "monitor.disable_smep"));
    Publish("gPhysTracedQuota", OvhdMem_GetPagesReserved(25));
    Publish("gPhysNoTraceQuota", OvhdMem_GetPagesReserved(28));
    Publish("gPhysHWMMUQuota", OvhdMem_GetPagesReserved(26));
    Publish("gPhysGIMQuota", OvhdMem_GetPagesReserved(27));
    Publish("specCtrlDefault", int64_t{ConfigDB_GetInt32(0, "monitor.sc_default")});
    Publish("specCtrlForceOn", int64_t{ConfigDB_GetInt32(0, "monitor.sc_forceon")});
}

// ---- Calls of the guest and of the poll loop ---------------------------------------------------

uint32_t GetMHz(void*) {
    Backdoor_CheckLegacyFirmwareInit();
    return ptscInfo.mhz;
}

uint32_t GetVCPUInfo(void*) {
    constexpr uint32_t kX2APIC = 1u << 21;       // of leaf 1's ECX
    constexpr uint32_t kEffectivePAT = 1u << 3;  // the monitor's to set
    const bool x2APIC = HWVersionQEV_ConfigGetBool("apic.x2apic.legacy") &&
                        (CPUID_GetRegs(CPUID_GetGuest(), 1).ecx & kX2APIC) != 0;
    const uint32_t capabilities = *kSharedHVCapabilities.Get();
    return 2 | (x2APIC ? 8 : 0) | ((capabilities & kEffectivePAT) != 0 ? 16 : 0);
}

// The monitor wakes the main loop when virtual time gets there.
void Monitor_PollDeadline(int64_t dueUs) {
    int64_t due;
    if (dueUs == 0 || __builtin_mul_overflow(dueUs, int64_t{ttApparentMHz}, &due)) {
        due = kNever;
    }
    // Before the message, which makes the monitor look.
    __atomic_store_n(&vcpuTimesPtrs[0]->pollDeadline, static_cast<uint64_t>(due), __ATOMIC_RELEASE);
    if (due != kNever) {
        MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_POLL_DEADLINE), 0);
    }
}

void WakeMainLoop(UserCallBlock*) { Poll_NotifyChange(PollMaskMain); }
USER_CALL(USERCALL_WAKE_MAIN_LOOP, UserCallVMLock::Free, WakeMainLoop);

// ---- Memory ------------------------------------------------------------------------------------

// Appended to whatever went wrong with the monitor's memory or image.
bool FailInitMemory() {
    Msg_AppendFormatted(
        "@&!*@*@(msg.monitorInit.vmm64.initMemory)This virtual machine failed to switch to 64 bit "
        "mode. This failure might be due to a lack of available memory on the host.\n");
    return false;
}

std::byte* MapPages(int category, size_t count) {
    return static_cast<std::byte*>(Mem_Map(category, count * kPageSize, nullptr, MEM_LOCK));
}

std::byte* MapOrEnd(int category, size_t count) {
    std::byte* const memory = MapPages(category, count);
    if (memory == nullptr) {
        NOT_IMPLEMENTED();
    }
    return memory;
}

void MapStructures() {
    const size_t numVCPUs = theMonitor->vcpus.size();
    theMonitor->structures = MapOrEnd(OvhdUser_MonWired, numVCPUs * kMonitorStructurePages);
    theMonitor->tables = MapOrEnd(OvhdUser_MonWired, numVCPUs * kMonitorTablesPerVCPU);
    theMonitor->sharedTables = MapOrEnd(OvhdUser_MonWired, kMonitorSlots - kMonitorSharedSlot);
    theMonitor->loaderPages = MapOrEnd(OvhdUser_MonWiredNuma, numVCPUs * kMonitorLoaderPages);
    std::byte* next = theMonitor->structures;
    std::byte* loader = theMonitor->loaderPages;
    for (size_t i = 0; i < numVCPUs; i++) {
        const int vcpu = static_cast<int>(i);
        MonitorVCPUPages& pages = theMonitor->vcpus[i];
        pages.guestPage = MapOrEnd(OvhdUser_LocalApic, 1);
        MonitorPT_InitVCPU(vcpu, &next);
        pages.stack = loader;
        pages.interruptTable = MonitorPT_MapRange(vcpu, kMonitorStackPage, kMonitorStackPages,
                                                  MonitorAccess::Writable, MonitorCode::No, loader);
        loader = MonitorPT_MapRange(vcpu, kMonitorInterruptTablePage, 1, MonitorAccess::Writable,
                                    MonitorCode::No, pages.interruptTable);
    }
    theMonitor->nextLoaderPage = loader;
}

// ---- The image ---------------------------------------------------------------------------------

bool IsCodeOrData(const std::string& name) {
    return name == ".text" || name == ".rodata" || name == ".data" || name == ".bss";
}

size_t RoundUp(size_t size) { return (size + kPageSize - 1) / kPageSize * kPageSize; }

void MapShared(SharedAreaClass which, const VMLoaderSection& section) {
    const SharedAreaClassInfo info = SharedArea_GetClassInfo(which);
    const uint64_t numPages =
        std::min<uint64_t>(RoundUp(section.size) / kPageSize, info.pagesPerCopy);
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        const int copy = info.numCopies > 1 ? vcpu : 0;
        for (uint32_t page = 0; page < numPages; page++) {
            MonitorPT_MapPage(vcpu, section.address / kPageSize + page,
                              SharedArea_LookUpMPN(which, copy, page),
                              section.writable ? MonitorAccess::Writable : MonitorAccess::ReadOnly,
                              MonitorCode::No);
        }
    }
}

// `*cursor` is where the next section of its region begins.
bool LoadSection(const VMLoaderImage& image, size_t index, std::byte** cursor) {
    const VMLoaderSection& section = image.sections[index];
    const int copies = section.oneCopy ? 1 : theCurrentVM->numVCPUs;
    for (int copy = 0; copy < copies; copy++) {
        std::byte* const place = *cursor;
        if (VMLoader_LoadImageSection(&image, index, place) != section.size) {
            return false;
        }
        if (section.name == ".rodata") {
            VMLoader_SetHostRodata(place);
        }
        for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
            if (section.oneCopy || vcpu == copy) {
                MonitorPT_MapSection(vcpu, section, place);
            }
        }
        *cursor += RoundUp(section.size);
    }
    return true;
}

bool FailCorrupted() {
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.moninit.read.vmmaddr)Could not read monitor binary (%s).\n",
                      "Possible file corruption");
    return false;
}

// Not every image has one.
bool LoadCoreDumpSection(const VMLoaderImage& image) {
    memset(coreDumpSection, 0, sizeof coreDumpSection);
    const auto section = std::ranges::find(image.sections, ".vmmaddr", &VMLoaderSection::name);
    const auto index = static_cast<size_t>(section - image.sections.begin());
    return section == image.sections.end() ||
           (section->size == sizeof coreDumpSection &&
            VMLoader_LoadImageSection(&image, index, coreDumpSection) == sizeof coreDumpSection);
}

bool MapImageMemory() {
    theMonitor->codeAndDataPages = VMLoader_CountPages(VMLoaderPages::CodeAndData);
    theMonitor->otherPages = VMLoader_CountPages(VMLoaderPages::All) - theMonitor->codeAndDataPages;
    if (theMonitor->codeAndDataPages == 0) {
        return FailCorrupted();
    }
    theMonitor->codeAndData = MapPages(OvhdUser_MonNuma, theMonitor->codeAndDataPages);
    theMonitor->otherSections =
        theMonitor->otherPages == 0 ? nullptr : MapPages(OvhdUser_MonOther, theMonitor->otherPages);
    if (theMonitor->codeAndData == nullptr ||
        (theMonitor->otherPages != 0 && theMonitor->otherSections == nullptr)) {
        Msg_AppendAndPost(MsgSeverity::Error, "@&!*@*@(msg.msg.noMem)Cannot allocate memory.\n");
        return FailInitMemory();
    }
    return true;
}

bool LoadImage() {
    const VMLoaderImage* const image = VMLoader_GetImage();
    if (image == nullptr) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.moninit.read.vmmaddr64)Could not read monitor binary (%s).\n",
            "Possible file corruption");
        return FailInitMemory();
    }
    theMonitor->moduleList = VMLoader_ModuleList();
    Log("vmm64-modules: [%s]\n", theMonitor->moduleList.c_str());
    Log("vmm64-vcpus:%4u\n", static_cast<unsigned>(theCurrentVM->numVCPUs));
    if (!MapImageMemory()) {
        return false;
    }
    std::byte* codeAndData = theMonitor->codeAndData;
    std::byte* others = theMonitor->otherSections;
    for (size_t index = 0; index < image->sections.size(); index++) {
        const VMLoaderSection& section = image->sections[index];
        SharedAreaClass which;
        if (!section.mapped) {
            continue;
        }
        if (SharedArea_ClassFromSectionName(section.name, &which)) {
            MapShared(which, section);
        } else if (!LoadSection(*image, index,
                                IsCodeOrData(section.name) ? &codeAndData : &others)) {
            return FailInitMemory();
        }
    }
    if (!LoadCoreDumpSection(*image)) {
        FailCorrupted();
        return FailInitMemory();
    }
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        Monitor_SetStackFrame(vcpu, image->entry);
    }
    Monitor_PublishEntry(image->entry);
    return true;
}

bool LoadBootstrap() {
    const uint64_t entry = VMLoader_GetBlobEntry().value_or(0);
    theMonitor->bootloader =
        Str_AsprintfOrPanic("<bootloader> %s %#lx", kVMLoaderBlobName, entry / kPageSize);
    if (!Monitor_LoadBootstrap()) {
        Warning("Failed to process VMM bootstrap blob\n");
        return FailInitMemory();
    }
    return true;
}

// ---- Power-on and power-off --------------------------------------------------------------------

void Monitor_PowerOff(Device* device) {
    PollQEV_SetVirtualTimeWatcher(nullptr);
    CptVCPU_UnregisterGroups();
    OvhdMem_FreePages(OvhdUser_MonWired, theMonitor->layerPages);
    theMonitor = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kOps = {
    .powerOff = Monitor_PowerOff,
};

void RegisterSettings() {
    auto* const device = new Device("Monitor", &Device_DefaultOps);
    device->zoradClass = Monitor_GetZoradClass();
    Device_Register(device);
    Monitor_Publish();
}

bool Monitor_PowerOn() {
    RegisterSettings();
    theMonitor = new Monitor(&kOps, theCurrentVM->numVCPUs);
    theMonitor->lock = Device_GetDefaultLock();
    Device_Register(theMonitor);
    CptVCPU_RegisterGroups();
    PublishOptions();
    PollQEV_SetVirtualTimeWatcher(Monitor_PollDeadline);
    HV_LogCapabilities("Host", CPUID_GetHost(), MSR_GetHostCache());
    constexpr uint32_t kFlags = BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE;
    Backdoor_RegisterCommand(1, "getMhzDisable", GetMHz, nullptr, theMonitor->lock, kFlags);
    Backdoor_RegisterCommand(68, "getVCPUInfoDisable", GetVCPUInfo, nullptr, theMonitor->lock,
                             kFlags);
    MapStructures();
    if (!MonitorPT_Link()) {
        return FailInitMemory();
    }
    if (!LoadImage() || !LoadBootstrap()) {
        return false;
    }
    Log("KHZEstimate %d\n", static_cast<int>(ptscInfo.khz));
    Log("MHZEstimate %d\n", static_cast<int>(ptscInfo.mhz));
    Log("NumVCPUs %d\n", theCurrentVM->numVCPUs);
    return true;
}
POWERON_ROW(56, "Monitor", Monitor_PowerOn, nullptr);

// ---- Restoring ---------------------------------------------------------------------------------

// Checkpoints don't always hold the VMCS that a guest's own hypervisor works on; the guest's memory
// does.
bool RestoreVMCS(int vcpu) {
    constexpr uint8_t kInVMXOperation = 2;
    const VCPUContext& context = *vcpuContextPtrs[vcpu];
    if ((context.nestedGuest & kInVMXOperation) == 0 || context.currentVMCS == UINT64_MAX) {
        return true;
    }
    void* const page = Monitor_GetVCPUExtraPage(vcpu);
    if (page == nullptr) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.noMem)Insufficient memory to restore checkpoint.");
        return false;
    }
    uint32_t revision;
    memcpy(&revision, page, sizeof revision);
    if (revision == 0) {
        PhysMem_Read(context.currentVMCS, page, kPageSize, 0, PHYSMEM_REQUESTER_CPU);
    }
    return true;
}

// What the guest uses must be there on this host, too.
bool CheckRestoredFeatures() {
    uint64_t efer = 0;
    uint32_t cr4 = 0;
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        efer |= vcpuContextPtrs[vcpu]->efer;
        cr4 |= vcpuContextPtrs[vcpu]->cr4;
    }
    const CPUIDRegs basic = CPUID_GetRegs(CPUID_GetGuest(), 1);
    const CPUIDRegs extended = CPUID_GetRegs(CPUID_GetGuest(), 0x80000001);
    if ((efer & kEferNXE) != 0 && (extended.edx & kCpuidExtNX) == 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.efercheck.nxFeatureCheck)The virtual machine you are "
            "attempting to restore is using the NX/ED CPU feature, but your host does not support "
            "it.\n");
        return false;
    }
    if ((efer & kEferFFXSR) != 0 && (extended.edx & kCpuidExtFFXSR) == 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.efercheck.ffxsrFeatureCheck)The virtual machine you are "
            "attempting to restore is using the FFXSR CPU feature, but your host does not support "
            "it.\n");
        return false;
    }
    if ((cr4 & 1 << 18) != 0 && (basic.ecx & 1u << 26) == 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.cr4check.xsaveFeatureCheck)The virtual machine you are "
            "attempting to restore is using the XSAVE CPU feature, but your host does not support "
            "it.\n");
        return false;
    }
    return true;
}

int32_t FinishRestore(CheckpointState*, void*) {
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_RESTORING) {
        return CHECKPOINT_DONE;
    }
    bool ok = CheckRestoredFeatures();
    for (int vcpu = 0; ok && vcpu < theCurrentVM->numVCPUs; vcpu++) {
        ok = RestoreVMCS(vcpu);
    }
    return ok ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
}

bool PowerOnLate() {
    Checkpoint_RegisterGroup("monitorLate", {.checkpoint = FinishRestore}, nullptr, nullptr);
    MonitorPT_FillLate();
    return true;
}
void PowerOffLate(Device*) { Checkpoint_UnregisterGroup("monitorLate"); }
POWERON_ROW(140, "MonitorLate", PowerOnLate, PowerOffLate);

}  // namespace
