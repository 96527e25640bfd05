// Requests to vmmon, one small function for each.
//
// vmmon is opened when the process starts and stays open across power cycles. Calls may be made
// on any thread unless they say otherwise. Pages have 4,096 bytes; a machine page number (MPN)
// names a locked page of the process.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "vmmon/requests.h"

struct VMMonDeviceOps;

// The layer that the requests go to. Tests install their own before they call anything here.
extern const VMMonDeviceOps* vmmonDevice;

// ---- Rights of an installation that isn't set-uid root. Start-up only. ----

// Asks vmmon for them, for the calling thread. False when it has none to give.
bool VMMon_SetUID();
// They came from vmmon: from now on the user's own device node is opened.
void VMMon_UsePerUserDevice();

// ---- The machine. Main thread. ----

// Returns the machine's id; 0 when there are too many machines, -1 on another failure, with errno
// and, where vmmon can tell more, a pending message.
[[nodiscard]] int VMMon_CreateVM(std::string_view hostParameters,
                                 std::span<const uint32_t> apicIds);
// `vcpuValues` holds the root page of each virtual CPU; the areas are those shared with the monitor
// by the machine and by its virtual CPUs.
[[nodiscard]] bool VMMon_InitVM(std::string_view image, uint32_t headerOffset,
                                std::span<const uint64_t> vcpuValues,
                                std::span<const std::byte> perVMArea,
                                std::span<const std::byte> perVCPUAreas);
// Tells the host's swap size, too. 0, else vmmon's failure code.
[[nodiscard]] int VMMon_InitCrossGDT(VMMonCrossGDT* record);
void VMMon_ReleaseVM();

// ---- Virtual CPUs ----

// Runs the virtual CPU on the calling thread until it has something for the process: the number of
// its user call, or a negative errno.
int VMMon_RunVCPU(int vcpu);
// Make virtual CPUs leave guest code at once.
void VMMon_SendIPI(int vcpu);
void VMMon_SendIPISet(const VCPUSet& set);

// A virtual CPU's registers in the monitor, slot by slot; see vmmonUser.cc for those that are
// known.
struct MonitorRegisterBlock {
    uint64_t slots[27];
};
// Returns slot 24. All slots are 0 on failure, which is logged.
uint64_t VMMon_GetMonitorContext(int vcpu, MonitorRegisterBlock* block);

// ---- Pages ----

enum VMMonStatus : int {
    VMMON_LOCKED = 0,
    // The host can't spare the page now: every number from the first to the last.
    VMMON_LOCK_REFUSED_FIRST = -10001,
    VMMON_LOCK_REFUSED_LAST = -10009,
    VMMON_LOCK_FAILED = -10010,  // logged; for unlocking, too
};
// One attempt; QEV_LockPage (qev/main/qev.h) is patient. `mpn` is written when the page is locked.
[[nodiscard]] int VMMon_LockPage(const void* address, uint64_t* mpn);
[[nodiscard]] int VMMon_LockPageNew(const void* address, uint64_t* mpn);
int VMMon_UnlockPage(const void* address);
int VMMon_UnlockPageByMPN(uint64_t mpn, const void* address);
// Of a page that is locked; ends the process when it isn't.
uint64_t VMMon_LookUpMPN(const void* address);
// The next locked page of the machine. kVMMonNoMPN starts the walk and ends it.
uint64_t VMMon_NextLockedMPN(uint64_t mpn);

// Copy a whole page. On failure `*errorText` (valid for good) tells why.
[[nodiscard]] bool VMMon_ReadPage(uint64_t mpn, void* buffer, const char** errorText);
[[nodiscard]] bool VMMon_WritePage(uint64_t mpn, const void* buffer, const char** errorText);

// Locked zero pages without an address of their own, until the machine is released. Returns how
// many there are; 0 or less: none.
[[nodiscard]] int VMMon_AllocLockedPages(uint64_t* mpns, uint32_t count, bool ignoreLimits);

// Locked pages that are contiguous for the machine, below `maxMPN` (at least 4,095). `order`:
// 2^order pages hold them. `mpns` may be null. Null on failure, which is logged.
void* VMMon_AllocContigPages(uint64_t* mpns, size_t numPages, int order, uint64_t maxMPN);
int VMMon_FreeContigPages(void* address, size_t numPages);  // 0, or -1 when they can't be unmapped

// ---- The memory of all machines of the host ----

void VMMon_SetLockedPageLimit(uint32_t pages);
[[nodiscard]] bool VMMon_GetMemInfo(VMMonMemInfo* info);
// Admits this process's machine, whose wishes are in vms[0]; the limits and its least and largest
// number of locked pages come back. False when it doesn't fit.
[[nodiscard]] bool VMMon_Admit(VMMonMemInfo* info);
// Changes what the machine was admitted with, in pages. False when that doesn't fit.
bool VMMon_Readmit(int32_t paged, int32_t nonpaged, int32_t anonymous);
void VMMon_UpdateMemSchedInfo(uint8_t minActivePct, uint8_t minDirtiedPct, uint64_t hugePageBytes);

// ---- The host ----

uint32_t VMMon_GetkHzEstimate();            // of the TSC; 0 when unknown. Asked once.
int VMMon_SetHostClockRate(unsigned rate);  // 0, or -1 with errno
bool VMMon_ProbeAPIC(uint32_t flags);       // VMMonProbeAPICFlags
[[nodiscard]] bool VMMon_GetHVStatus(uint8_t* first, uint8_t* second);
[[nodiscard]] bool VMMon_GetUnavailablePerfCtrs(VMMonPerfCtrs* counters);
// One register, or one leaf of CPUID, of every processor.
[[nodiscard]] bool VMMon_GetAllMSRs(MSRQuery* query);
// Of the first processor; 0 for a register that vmmon doesn't tell.
uint64_t VMMon_GetMSR(uint32_t msr);
[[nodiscard]] bool VMMon_GetAllCPUID(CPUIDGetRequest* request);

// ---- Clocks; see qev/main/host/ptsc.h ----

uint64_t VMMon_GetReferenceClockHz();  // 0 on failure
void VMMon_InitPseudoTSC(PTSCParams* params);
bool VMMon_CheckPseudoTSCRefClock(uint64_t* tsc, uint64_t* refClock);
uint64_t VMMon_GetPseudoTSC();
[[nodiscard]] bool VMMon_SyncGetTSCs(uint64_t* delta);  // the largest difference between processors
