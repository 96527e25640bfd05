// Admission of the machine to the memory that the host lets all machines lock.
#include <algorithm>
#include <optional>

#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/defaults/memDefaults.h"
#include "lib/log/log.h"
#include "lib/misc/memUtil.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/host/vmmonUser.h"
#include "vmcore/memory/memSchedInt.h"
#include "vmcore/memory/ovhdModel.h"

namespace {

// Decides whether the machine may power on with the memory it needs, and otherwise builds the
// message that tells the user why not. MemSchedAdmit takes the host's limits, settles the limit
// for all machines with the user, hands it to the monitor driver and sends a request for this
// machine. The VMMonMemInfo carries that request out and the driver's answer back, so the wait and
// the advice both work from the same structure. A refusal leads to a search for a smaller guest
// that would fit. Message parts are appended in reading order, and the last one posts them
// together.
const char* const kPrefix = "MemSched:";
constexpr uint32_t kPagesPerMB = 256;
constexpr uint32_t kGuestStepPages = 1024;  // sizes are suggested in steps of 4 MB
constexpr int kMaxWaits = 7;
constexpr uint32_t kProductWithoutAdvice = 4;

// As many as can be told in 32 bits: 16 TB less a page.
uint32_t ToPages(uint32_t megabytes) {
    // Multiplied in 64 bits because a 32-bit product would wrap: 16,777,216 MB times 256 is
    // exactly 2^32, which would turn into 0 pages instead of the largest count.
    return static_cast<uint32_t>(std::min(uint64_t{megabytes} * kPagesPerMB, uint64_t{UINT32_MAX}));
}

// True when the user goes on, which is button 0. The button labels are localized first and put
// into the text as well, so that the words after "Click" match the buttons shown. The message must
// take its values in this order: limit, bound, OK label, Cancel label.
bool AskAboutLimit(const char* message, int limitMB, uint32_t boundMB) {
    const std::string ok = Msg_LocalizeButtonLabel(Msg_OKCancelButtons[0]);
    const std::string cancel = Msg_LocalizeButtonLabel(Msg_OKCancelButtons[1]);
    return MsgQuestion(Msg_OKCancelButtons, 0, message, limitMB, boundMB, ok.c_str(),
                       cancel.c_str()) == 0;
}

// For all machines together. Empty when the user doesn't want to go on with what he has set.
std::optional<uint32_t> LockedMemoryLimitMB(const MemDefaults& host) {
    // With the recommended size in use, which is the default, neither question below is asked and
    // the user's own number isn't read.
    if (Preference_GetBool(true, "prefqev.useRecommendedLockedMemSize")) {
        return host.recommendedMB;
    }
    // Kept signed so that a negative setting compares as below the minimum and leads to the
    // question, rather than passing for a huge limit. A limit equal to either bound raises no
    // question.
    const int32_t limitMB =
        Preference_GetInt32(static_cast<int32_t>(host.recommendedMB), "prefqev.allVMMemoryLimit");
    if (limitMB < static_cast<int32_t>(host.minReservedMB) &&
        !AskAboutLimit("@&!*@*@(msg.monitorInit.mem.minLocked)The reserved memory available for "
                       "all virtual machines is set to %d MB. This is smaller than the minimum "
                       "recommended setting of %d MB for this system. This may result in fewer "
                       "virtual machines being available to run.\nClick %s to continue, %s to "
                       "power off.\n",
                       limitMB, host.minReservedMB)) {
        return {};
    }
    if (limitMB > static_cast<int32_t>(host.maxReservedMB) &&
        !AskAboutLimit("@&!*@*@(msg.monitorInit.mem.maxlocked)The reserved memory available for "
                       "all virtual machines is set to %d MB.  This is larger than the maximum "
                       "recommended setting of %d MB for this system.\nUse caution -- running "
                       "large memory or multiple virtual machines may result in poor performance "
                       "or a hung system.\nClick %s to continue, %s to power off.\n",
                       limitMB, host.maxReservedMB)) {
        return {};
    }
    // The user may have accepted a negative limit above. It becomes 0 here, since the cast alone
    // would turn -1 into 4,294,967,295 MB.
    return static_cast<uint32_t>(std::max(0, limitMB));
}

// Describes this machine alone, in the first slot of the array. Shares equal the guest's size in
// pages, so a guest twice as large holds twice the shares. The per-machine overhead defaults to 32
// MB, which is 8,192 pages, and a negative setting counts as 0.
VMMonMemInfo MakeRequest(uint32_t guestPages) {
    const OvhdMemTotals totals = OvhdMem_Totals(OvhdMemReservation::Current);
    VMMonMemInfo info = {};
    info.numVMs = 1;
    // Clamped because LargestGuestMB takes this as a percentage of the guest's pages: at 50, a
    // guest of 262,144 pages (1 GB) has to have 131,072 of them.
    info.minMemPct =
        static_cast<uint32_t>(std::clamp(Preference_GetInt32(50, "prefqev.minVmMemPct"), 0, 100));
    VMMonMemInfoVM& vm = info.vms[0];
    vm.paged = totals.paged;
    vm.nonpaged = totals.nonpaged;
    vm.anonymous = totals.anonymous;
    vm.shares = guestPages;
    vm.memorySize = guestPages;
    vm.perVMOverhead = ToPages(static_cast<uint32_t>(
        std::max(0, ConfigDB_GetInt32(32, "sched.mem.hosted.perVMOverheadMBs"))));
    Log("%s pg %d np %d anon %d mem %d\n", kPrefix, vm.paged, vm.nonpaged, vm.anonymous,
        vm.memorySize);
    return info;
}

// Other machines may still be giving memory back.
bool WaitForMemory(uint32_t neededPages, VMMonMemInfo* info) {
    // The difference is taken in signed 64 bits because more pages may be locked than the maximum
    // allows; unsigned, that would wrap to a vast amount of free memory. The test comes before the
    // count of waits, so memory that is free already costs no delay, and the seventh one-second
    // sleep is still followed by a last look.
    for (int wait = 0; int64_t{neededPages} > int64_t{info->maxLockedPages} - info->lockedPages;
         wait++) {
        if (wait == kMaxWaits) {
            return false;
        }
        Util_SleepUsec(1'000'000);
        Log("%s: PowerOn delayed due to memory pressure.\n", "MemSched_HostPowerOn");
        // Brings in fresh counts, without which the loop would test the same numbers again. A
        // failed call ends the wait just as running out of time does.
        if (!VMMon_GetMemInfo(info)) {
            return false;
        }
    }
    return true;
}

// The most guest memory with which the machine would be admitted; 0 for none.
uint32_t LargestGuestMB(uint32_t guestPages, const VMMonMemInfo& info) {
    // Guards the unsigned subtraction below, which would wrap if the minimum allocations already
    // exceed what may be locked.
    if (info.minAlloc > info.maxLockedPages) {
        return 0;
    }
    const uint64_t available = info.maxLockedPages - info.minAlloc;
    // The overheads are worked out anew for each size tried, as they depend on it. A size for
    // which the model gives no answer counts as not fitting.
    const auto fits = [&](uint64_t pages) {
        OvhdMemTotals totals;
        return OvhdModel_GetOverheads(static_cast<uint32_t>(pages), &totals) &&
               available >=
                   uint64_t{totals.nonpaged} + totals.anonymous + pages * info.minMemPct / 100;
    };
    const uint64_t mostPages =
        std::min(uint64_t{guestPages}, uint64_t{HWVersionQEV_GetMaxMemoryMB()} * kPagesPerMB);
    uint64_t fitting = 0;  // in steps
    // The search keeps "fitting" as a size that fits, or 0, and "tooLarge" as one taken not to
    // fit. The upper end itself is never tried: a guest of 1 GB is 256 steps, so the largest
    // possible answer is 255 steps, or 1,020 MB. Rounding up lets a guest of 1,025 pages, 2 steps,
    // still be offered 1 step.
    uint64_t tooLarge = (mostPages + kGuestStepPages - 1) / kGuestStepPages;
    while (tooLarge > fitting + 1) {
        // Lies strictly between the two ends while they are more than one apart, so each round
        // narrows the range and the loop ends. It relies on a smaller guest fitting whenever a
        // larger one does.
        const uint64_t middle = (fitting + tooLarge) / 2;
        (fits(middle * kGuestStepPages) ? fitting : tooLarge) = middle;
    }
    return static_cast<uint32_t>(fitting * (kGuestStepPages / kPagesPerMB));
}

// What the user can do. 0 for a size that can't help.
void AppendAdvice(uint32_t guestMB, uint32_t allVMsMB, bool onlyVM) {
    // The order of the tests matters: a later one leaves out what the earlier ones have ruled out.
    // The third, for example, doesn't ask about "onlyVM", because the first has taken that case.
    // Advice to power off other machines is given only where there are others. Where both sizes
    // appear, the guest's comes first in text and arguments.
    if (allVMsMB != 0 && guestMB != 0 && onlyVM) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memsched.notEnoughMem)To fix this problem, decrease the memory size of "
            "this virtual machine to %u MB, increase the amount of physical memory for all virtual "
            "machines to %u MB, or adjust the additional memory settings to allow more virtual "
            "machine memory to be swapped.\n",
            guestMB, allVMsMB);
    } else if (allVMsMB != 0 && onlyVM) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memsched.notEnoughMemHostMemVal)To fix this problem, increase the amount "
            "of physical memory for all virtual machines to %u MB or adjust the additional memory "
            "settings to allow more virtual machine memory to be swapped.\n",
            allVMsMB);
    } else if (allVMsMB != 0 && guestMB != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memsched.notEnoughMem2)To fix this problem, power off other virtual "
            "machines, decrease the memory size of this virtual machine to %u MB, increase the "
            "amount of physical memory for all virtual machines to %u MB, or adjust the additional "
            "memory settings to allow more virtual machine memory to be swapped.\n",
            guestMB, allVMsMB);
    } else if (allVMsMB != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memsched.notEnoughMemHostMemVal2)To fix this problem, power off other "
            "virtual machines, increase the amount of physical memory for all virtual machines to "
            "%u MB or adjust the additional memory settings to allow more virtual machine memory "
            "to be swapped.\n",
            allVMsMB);
    } else if (guestMB != 0 && onlyVM) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memsched.notEnoughMemGuestMemVal)To fix this problem, decrease the memory "
            "size of this virtual machine to %u MB, or adjust the additional memory settings to "
            "allow more virtual machine memory to be swapped.\n",
            guestMB);
    } else if (onlyVM) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memsched.notEnoughMemNoVal)To fix this problem, adjust the additional "
            "memory settings to allow more virtual machine memory to be swapped.\n");
    } else if (guestMB != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memsched.notEnoughMemGuestMemVal2)To fix this problem, power off other "
            "virtual machines, decrease the memory size of this virtual machine to %u MB, or "
            "adjust the additional memory settings to allow more virtual machine memory to be "
            "swapped.\n",
            guestMB);
    } else {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memsched.notEnoughMemNoVal2)To fix this problem, power off other virtual "
            "machines or adjust the additional memory settings to allow more virtual machine "
            "memory to be swapped.\n");
    }
}

void AppendNotEnoughMemory() {
    Msg_AppendFormatted(
        "@&!*@*@(msg.memsched.preNotEnoughMem)Not enough physical memory is available to power on "
        "this virtual machine with its configured settings.\n");
}

void AppendWhatWouldFit(uint32_t guestPages, const VMMonMemInfo& info, const MemDefaults& host) {
    const VMMonMemInfoVM& vm = info.vms[0];
    // Overhead for each machine, this one's minimum and the minimum already allocated, summed in
    // 64 bits. With 8,192 pages of overhead for 2 machines, a minimum of 131,072 and 100,000
    // allocated, that is 247,456 pages. This rounds up to 967 MB, as 966 MB would fall 160 pages
    // short.
    const uint64_t needed = uint64_t{vm.perVMOverhead} * info.numVMs + vm.min + info.minAlloc;
    const uint64_t neededMB = (needed + kPagesPerMB - 1) / kPagesPerMB;
    // The configured limit is what the user can raise; the host has to have the memory.
    const bool moreHelps = needed <= info.dynamicLockedLimit && neededMB <= host.maxReservedMB;
    // During a restore the guest's size isn't offered as something to change: the 0 makes
    // AppendAdvice leave it out, and the search is skipped.
    const uint32_t guestMB =
        Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING ? 0 : LargestGuestMB(guestPages, info);
    if (ProductState_GetProduct() != kProductWithoutAdvice) {
        AppendAdvice(guestMB, moreHelps ? static_cast<uint32_t>(neededMB) : 0, info.numVMs < 2);
    }
    // True when the host's own limit is the lowest of the three, ties included. Raising the
    // configured limit wouldn't lift that one, so the user is pointed to other programs on the
    // host, even in the product that gets no advice.
    if (info.hostLockedLimit <= std::min(info.configLockedLimit, info.dynamicLockedLimit)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.memsched.hostUnderDuress)It is possible that native applications and/or "
            "services have locked down memory which could be preventing the virtual machine from "
            "launching. Shutting down unnecessary applications or services may free enough memory "
            "to launch this virtual machine.\n");
    }
}

void PostRefusal() {
    Msg_AppendAndPost(
        MsgSeverity::Error,
        "@&!*@*@(msg.memsched.postNotEnoughMem)If you were able to power on this virtual machine "
        "on this host computer in the past, try rebooting the host computer. Rebooting may allow "
        "you to use slightly more host memory to run virtual machines.\n");
}

}  // namespace

bool MemSchedAdmit(uint32_t guestPages, VMMonMemInfo* info) {
    MemDefaults host;
    const bool known = MemDefaults_GetHostMemoryLimits(&host);
    Log("%s reserved mem (in MB) min %d max %d recommended %d\n", kPrefix, host.minReservedMB,
        host.maxReservedMB, host.recommendedMB);
    if (!known || host.maxReservedMB == 0) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.monitorInit.mem.notSupported)The system has less than the "
                          "required %d MB of\nmemory to power on a virtual machine.\n",
                          host.minReservedMB);
        return false;
    }
    const std::optional<uint32_t> limitMB = LockedMemoryLimitMB(host);
    if (!limitMB) {
        // No message here: the user has just chosen to cancel.
        return false;
    }
    // Set before the request goes out, so that the machine is admitted under the limit just
    // settled.
    VMMon_SetLockedPageLimit(ToPages(*limitMB));

    *info = MakeRequest(guestPages);
    const bool admitted = VMMon_Admit(info);
    // Refers into the caller's structure, so after VMMon_Admit it shows the answer rather than the
    // request.
    const VMMonMemInfoVM& vm = info->vms[0];
    Log("%s numvm %d locked pages: num %d max %d\n", kPrefix, info->numVMs, info->lockedPages,
        info->maxLockedPages);
    Log("%s locked Page Limit: host %d config %d dynam %d\n", kPrefix, info->hostLockedLimit,
        info->configLockedLimit, info->dynamicLockedLimit);
    Log("%s minmempct %d minalloc %d admitted %d\n", kPrefix, info->minMemPct, info->minAlloc,
        admitted);
    // A refused machine doesn't wait. An admitted one needs room for its anonymous and nonpaged
    // overhead; that sum is passed by value and stays fixed while the wait renews the rest.
    if (admitted && WaitForMemory(vm.anonymous + vm.nonpaged, info)) {
        return true;
    }
    AppendNotEnoughMemory();
    // After a wait that failed, no sizes are suggested: the request itself was accepted, and only
    // the memory didn't become free in time.
    if (!admitted) {
        AppendWhatWouldFit(guestPages, *info, host);
    }
    PostRefusal();
    return false;
}
