// What happens to the guest and concerns the user: it halts for good, crashes, or does what this
// machine can't do well.
//
// All of this runs on the thread of the virtual CPU that it happens to, which is stopped while the
// user reads. The main thread goes on, so that the machine can still be powered off.
#include <atomic>
#include <string>

#include "lib/config/configDB.h"
#include "lib/hwversion/guestOS.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/url.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/calls/automation.h"
#include "qev/calls/monitorCore.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/dump/monitorPanic.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/userCalls.h"

namespace {

constexpr uint32_t kProductWithoutWindow =
    4;  // its machines end when the guest has halted for good
constexpr uint32_t kMisconfiguredDevicesPage = 46;
constexpr uint32_t kLeaf1AVX = 1u << 28;  // ECX

// A guest that crashes as soon as it has restarted would do so for ever when nobody answers the
// question, or when it isn't asked. The VM lock guards the counting.
constexpr int kMaxQuickFaults = 10;
constexpr uint64_t kQuickNS = 1'000'000'000;  // from one to the next
int quickFaults = 0;
uint64_t lastFault = 0;

bool CrashesForEver() {
    const uint64_t now = Hostinfo_MonotonicTimeNS();
    quickFaults = now - lastFault < kQuickNS ? quickFaults + 1 : 0;
    lastFault = now;
    return quickFaults >= kMaxQuickFaults;
}

bool PowerOnEvents() {
    quickFaults = 0;
    lastFault = 0;
    return true;
}
POWERON_ROW(58, "MonitorEvent", PowerOnEvents, nullptr);

void ReportMicrocodeUpdate(UserCallBlock* block) {
    struct Arguments {
        int32_t current;
        int32_t requested;
    };
    const auto* const arguments = block->As<Arguments>();
    static std::atomic<int32_t> reported = -1;
    int32_t none = -1;
    if (!reported.compare_exchange_strong(none, arguments->requested)) {
        return;
    }
    Warning(
        "CPU microcode update available.\n"
        "The guest OS tried to update the microcode from patch level %d (%Xh) to patch level %d "
        "(%Xh), but %s does not allow microcode patches to be applied from within a virtual "
        "machine.\n"
        "Microcode patches are used to correct CPU errata. You may be able to obtain a "
        "BIOS/firmware update which includes this microcode patch from your system vendor, or your "
        "host OS may provide a facility for loading microcode patches.\n",
        arguments->current, static_cast<unsigned>(arguments->current), arguments->requested,
        static_cast<unsigned>(arguments->requested), ProductState_GetName());
}
USER_CALL(USERCALL_MICROCODE_UPDATE, UserCallVMLock::Free, ReportMicrocodeUpdate);

// Interrupts are off, too: only a reset gets the guest out of it.
void HandleHalt(UserCallBlock*) {
    if (VMAutomation_HandleCLIHLTEvent()) {
        return;
    }
    const bool exitByDefault = ProductState_GetProduct() == kProductWithoutWindow;
    if (theCurrentVM->numVCPUs == 1 && ConfigDB_GetBool(exitByDefault, "gui.exitOnCLIHLT")) {
        Warning("Exiting on CLI;HLT at 0x%x:0x%lx\n", VC_GetSegSelector(VCPU_CS), VC_GetRIP());
        QEVRequestPowerOff();
        return;
    }
    Msg_Hint(MsgHintType::Ok,  // there is nothing to decide
             "@&!*@*@(msg.monitorevent.halt)The CPU has been disabled by the guest operating "
             "system. Power off or reset the virtual machine.\n");
}
USER_CALL(USERCALL_HALTED, UserCallVMLock::Held, HandleHalt);

void HandleDebugRequest(UserCallBlock* block) {
    enum Flags : uint32_t { SUSPEND = 0x1, PANIC = 0x2 };
    const uint32_t flags = *block->As<uint32_t>();
    MonitorLoop_SetCoreDumpOnPanic(true);
    if ((flags & SUSPEND) != 0) {
        MonitorLoop_DumpCore(false);
        QEVRequestSuspend(nullptr, nullptr);
    } else if ((flags & PANIC) != 0) {
        monGuestDumpOnPanic = true;
        Panic("Debug panic.\n");
    } else {
        MonitorLoop_DumpCore(false);
    }
}
USER_CALL(USERCALL_DEBUG_REQUEST, UserCallVMLock::Held, HandleDebugRequest);

MsgHintAnswer AskUser(const MsgList& messages) {
    const VUIGuestGoesOn mainThreadGoesOn;
    return Msg_HintMsgList(MsgHintType::OkCancel, messages);
}

// Where the guest was, and the address that a page fault among the three would have been for. On an
// AMD host, KVM has reset the processor before it tells of the fault, and the place is lost.
void LogPlaceOfFault() {
    constexpr uint32_t kResetSegment = 0xF000;
    constexpr uint64_t kResetRIP = 0xFFF0;
    const int vcpu = QEV_GetCurrentVCPU();
    const uint32_t segment = VC_GetSegSelector(VCPU_CS);  // with which the others are fetched
    const uint64_t rip = VC_GetRIP();
    if (segment == kResetSegment && rip == kResetRIP) {
        Log("vcpu-%d: the host doesn't tell where the fault was.\n", vcpu);
        return;
    }
    const VCPUContext& context = *vcpuContextPtrs[vcpu];
    Log("vcpu-%d: the fault was at 0x%x:0x%lx, CR2 0x%lx, CR3 0x%lx\n", vcpu, segment, rip,
        context.cr2, context.cr3);
}

// The virtual CPU is reset when this returns.
void HandleTripleFault(UserCallBlock* block) {
    if (!PowerCycle_IsRunning()) {
        return;  // the guest runs on for a moment
    }
    Log("Triple fault.\n");
    LogPlaceOfFault();
    if (CrashesForEver()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.monitorEvent.tripleFaultLoop)The virtual machine is powered off, because "
            "it crashed again each time it was restarted.\n");
        Msg_Post(MsgSeverity::Error);
        QEVRequestPowerOff();
        return;
    }
    if (ConfigDB_GetBool(false, "gui.silentRebootOnOsCrash")) {
        return;
    }
    const bool afterUndefinedInstruction = *block->As<uint8_t>() != 0;
    constexpr uint32_t kFamily = 0xF00;  // of leaf 1's EAX
    Msg_AppendFormatted(
        "@&!*@*@(msg.monitorEvent.tripleFault)A fault has occurred causing a virtual CPU to enter "
        "the shutdown state. If this fault had occurred outside of a virtual machine, it would "
        "have caused the physical machine to restart. The shutdown state can be reached by "
        "incorrectly configuring the virtual machine, a bug in the guest operating system, or a "
        "problem in %s.",
        ProductState_GetName());
    if (GuestOS_IsLinux(GuestOS_GetId()) && afterUndefinedInstruction) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.monitorEvent.tripleFaultPostLinuxUD)The kernel attempted to execute an "
            "instruction that is not available on this host. This can be caused by moving a Linux "
            "kernel between incompatible processors. See KB article 1572.");
    } else if (GuestOS_GetId() == GUEST_OS_SOLARIS10_64 &&
               CPUID_GetGuest()->vendor == CPUID_VENDOR_INTEL &&
               (CPUID_GetRegs(CPUID_GetGuest(), 1).eax & kFamily) == 0x600) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.monitorEvent.tripleFaultSolaris10)This can also be caused by running an "
            "early release of Solaris 10 x64 on an Intel Core 2 or Core i7 processor. Make sure "
            "the Solaris 10 x64 release is Update 5 or higher. Earlier releases might not work on "
            "this host.");
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.monitorEvent.tripleFaultRestart)Click OK to restart the virtual machine or "
        "Cancel to power off the virtual machine.");
    if (AskUser(Msg_TakeList()) == MsgHintAnswer::Cancel) {
        QEVRequestPowerOff();
    }
}
USER_CALL(USERCALL_TRIPLE_FAULT, UserCallVMLock::Held, HandleTripleFault);

void RequestReset(void*) { QEVRequestReset(); }

void HandleOverlappingDevices(UserCallBlock*) {
    static std::atomic<bool> ignored = false;
    if (ignored) {
        return;
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.monitorEvent.14552)*** Access to misconfigured virtual devices ***\n"
        "Your guest operating system has accessed an I/O range where multiple devices overlap. "
        "This "
        "can have a variety of unpredictable results including virtual machine failures. Click OK "
        "to reset the virtual machine or click Cancel to ignore the error. If you choose to ignore "
        "the error, shut down the guest operating system as soon as possible to minimize "
        "instability. If the problem persists after you reboot the virtual machine, see the "
        "knowledge base article at %s\n",
        URL_Get(kMisconfiguredDevicesPage, true).value_or("").c_str());
    if (AskUser(Msg_TakeList()) != MsgHintAnswer::Ok) {
        ignored = true;
        return;
    }
    VERIFY(Poll_Callback(PollMaskMainThread, PollFlagRemoveAtPowerOff, RequestReset, nullptr,
                         PollRTime, 0, nullptr) == PollSuccess);
}
USER_CALL(USERCALL_OVERLAPPING_DEVICES, UserCallVMLock::Held, HandleOverlappingDevices);

// The guest is a hypervisor that has told its version.
void HandleNestedHyperV(UserCallBlock*) {
    static std::atomic<bool> seen = false;
    if (seen.exchange(true)) {
        return;
    }
    const uint32_t edx = VC_GetReg32(VCPU_RDX);
    const uint32_t eax = VC_GetReg32(VCPU_RAX);
    Log("Hyper-V guest: management OS identified as 0x%08x:0x%08x.\n", edx, eax);
    constexpr uint32_t kVersion = 0x10406;  // 2008 R2 without its first service pack
    constexpr uint32_t kBuild = 0x1001db0;
    if (edx != kVersion || eax != kBuild ||
        (CPUID_GetRegs(CPUID_GetGuest(), 1).ecx & kLeaf1AVX) == 0) {
        return;
    }
    if (CPUID_GetGuest()->vendor == CPUID_VENDOR_INTEL) {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.monitorevent.hyperV.AVX.Intel)The installed Hyper-V guest is not "
            "compatible with this CPU. To run nested guests under Hyper-V, you must install "
            "Windows Server 2008 R2 Service Pack 1.");
    } else {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.monitorevent.hyperV.AVX.AMD)The installed Hyper-V guest is not compatible "
            "with this CPU. To run nested guests under Hyper-V, you must install Windows Server "
            "2008 R2 Service Pack 1 and an additional CPU-specific hotfix.");
    }
}
USER_CALL(USERCALL_NESTED_HYPERV, UserCallVMLock::Held, HandleNestedHyperV);

}  // namespace
