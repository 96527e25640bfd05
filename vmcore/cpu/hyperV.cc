#include "vmcore/cpu/hyperV.h"

#include <cstddef>
#include <cstring>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/winVbs.h"
#include "vmcore/memory/busMem.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedCallbacks.h"

namespace {

constexpr int32_t kUndecided = -2;
constexpr int32_t kLastVersion = 4;
constexpr int32_t kAssistPages = 4;  // the first version with a page for each virtual CPU

int32_t version = kUndecided;

// The variable "hyvTimeRefCntParams": the guest's clock, as the last page told it.
struct TimeRefCountParams {
    uint32_t sequence;
    uint32_t reserved;
    uint64_t scale;
    int64_t offset;
};
static_assert(offsetof(TimeRefCountParams, scale) == 8 && sizeof(TimeRefCountParams) == 24);

// Both the virtual hardware and the guest's system must go with it.
bool IsOn(const char* key) { return HWVersionQEV_ConfigGetBool(key) && GuestOS_ConfigGetBool(key); }

// Some systems fail with security based on virtualization when they find the interface.
bool BreaksVBS() {
    return WinVBS_IsEnabled() && ConfigDB_NotSet("hypervisor.cpuid.v0") &&
           GuestOS_ConfigGetBool("hypervisor.cpuid.v0.vbsBroken");
}

// mov eax, 2; ret: every call is answered with "invalid hypercall code".
constexpr uint8_t kHypercallCode[] = {0xb8, 0x02, 0x00, 0x00, 0x00, 0xc3};

bool MakeHypercallPage() {
    void* const page = Mem_Map(OvhdUser_HyperV, kPageSize, nullptr, 0);
    if (page == nullptr) {
        return false;
    }
    memcpy(page, kHypercallCode, sizeof kHypercallCode);
    const uint32_t region = PhysMem_CreateMemRegion(1, 0, "hyvHCall", page, OvhdUser_HyperV);
    if (region == kPhysMemNoRegion) {
        return false;
    }
    *SharedArea_GetPerVM<uint32_t>("hyvHcMem") = region;
    BusMem_NotifyPages(PhysMem_BPN(region, 0), 1, true);
    return true;
}

// The guest reads the page as memory; writes go to the monitor.
bool MakeRefTscPage() {
    uint64_t* const mpn = SharedArea_GetPerVM<uint64_t>("hyvTscMPN");
    void* const page = MemAllocLockedPage(OvhdUser_HyperV, mpn, MEM_LOCK);
    if (page == nullptr) {
        return false;
    }
    const uint32_t region =
        PhysMem_CreateMMIORegion(1, PHYSMEM_REGION_RAM | PHYSMEM_REGION_MONITOR_40, "RefTsc",
                                 SCB_GetHandle("HyperV_RefTscWrite"), 0, page);
    *SharedArea_GetPerVM<uint32_t>("hyvTscMem") = region;
    return region != kPhysMemNoRegion;
}

bool PowerOn() {
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_RESTORING) {
        version = HyperV_ComputeVersion();  // the settings may have changed since the last start
    }
    const int32_t decided = HyperV_GetVersion();
    *SharedArea_GetPerVM<int32_t>("hyvVersion") = decided;
    if (decided < kHyperVPages) {
        return true;
    }
    if (!MakeHypercallPage() || !MakeRefTscPage()) {
        return false;
    }
    *SharedArea_GetPerVM<uint8_t>("hyvSyncRefTsc") =
        theCurrentVM->numVCPUs > 1 && GuestOS_ConfigGetBool("hypervisor.syncRefTsc");
    return true;
}

bool MoveMachineState(CheckpointState* state) {
    bool ok = true;
    const auto move = [&](const char* item, uint64_t* value) {
        ok &= Checkpoint_Uint64(state, {item, 0}, value);
    };
    move("hyvMsrGuestOSId", SharedArea_GetPerVM<uint64_t>("hyvMsrGuestOSId"));
    move("hyvMsrHypercall", SharedArea_GetPerVM<uint64_t>("hyvMsrHypercall"));
    move("hyvMsrRefTsc", SharedArea_GetPerVM<uint64_t>("hyvMsrRefTsc"));
    if (!ok) {
        return false;
    }
    // Older checkpoints don't have the clock: the guest finds a new one.
    auto* const params = SharedArea_GetPerVM<TimeRefCountParams>("hyvTimeRefCntParams");
    Checkpoint_Uint64(state, "hyvTimeRefCnt", SharedArea_GetPerVM<uint64_t>("hyvTimeRefCntLast"));
    Checkpoint_Uint32(state, "hyvTimeRefCntParams:sequence", &params->sequence);
    Checkpoint_Uint64(state, "hyvTimeRefCntParams:scale", &params->scale);
    Checkpoint_Int64(state, "hyvTimeRefCntParams:offset", &params->offset);
    return true;
}

bool MoveAssistPage(CheckpointState* state, int vcpu) {
    uint64_t* const msr = SharedArea_GetPerVCPU<uint64_t>(vcpu, "hyvMsrVpAssistPage");
    if (!Checkpoint_Uint64(state, {"hyvMsrVpAssistPage", vcpu}, msr)) {
        return false;
    }
    const bool enabled = (*msr & 1) != 0;
    return !enabled ||
           Checkpoint_Block(state, {"hyvVpAssistSave", vcpu},
                            SharedArea_GetPerVCPU(vcpu, "hyvVpAssistSave", kPageSize), kPageSize);
}

}  // namespace

int32_t HyperV_ComputeVersion() {
    if (BreaksVBS() || !IsOn("hypervisor.cpuid.v0")) {
        return kHyperVNone;
    }
    return IsOn("hypervisor.cpuid.v4")   ? 4
           : IsOn("hypervisor.cpuid.v3") ? 3
           : IsOn("hypervisor.cpuid.v2") ? 2
           : IsOn("hypervisor.cpuid.v1") ? 1
                                         : 0;
}

int32_t HyperV_GetVersion() {
    if (version == kUndecided) {
        version = HyperV_ComputeVersion();
    }
    return version;
}

void HyperV_CheckpointVersion(CheckpointState* state) {
    int32_t value = HyperV_GetVersion();
    const bool moved = Checkpoint_Int32(state, {"hyvVersion", 0}, &value);
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_RESTORING) {
        return;
    }
    if (moved && value >= kHyperVNone && value <= kLastVersion) {
        version = value;
        return;
    }
    if (moved) {
        Warning("HyperV: the checkpoint's version %d is unknown.\n", value);
    }
    version = HyperV_ComputeVersion();
}

bool HyperV_CheckpointVCPU(CheckpointState* state, int vcpu) {
    uint8_t paraGuest;
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING &&
        Checkpoint_Uint8(state, {"paraGuest", vcpu}, &paraGuest)) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.checkpoint.vmiNotSupported)The suspended image contains a virtual machine "
            "that uses hypervisor features that are not supported by this version of %s.",
            ProductState_GetName());
        return false;
    }
    const int32_t decided = HyperV_GetVersion();  // older checkpoints bring it later
    if (vcpu == 0 && decided >= kHyperVPages && !MoveMachineState(state)) {
        return false;
    }
    return decided < kAssistPages || MoveAssistPage(state, vcpu);
}

POWERON_ROW(152, "HyperV", PowerOn, nullptr);
