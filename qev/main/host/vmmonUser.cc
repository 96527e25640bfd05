#include "qev/main/host/vmmonUser.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/id.h"
#include "lib/misc/page.h"
#include "lib/misc/posix.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/main/host/vmciUser.h"
#include "vmmon/device.h"

const VMMonDeviceOps* vmmonDevice = &vmmonDeviceKVM;

namespace {

constexpr uint32_t kCrossGDTVersion = 6039;

// Kinds of a machine page's place, as the offset of a mapping asks for it.
enum MPNClass : uint32_t { MPN_ANY = 0, MPN_LOW = 1, MPN_UNLIMITED = 2 };
constexpr uint64_t kLowMaxMPN = 0xffffe;
constexpr uint64_t kUnlimitedMPN = 0x3ffffffffc;

int deviceFd = -1;
bool perUserDevice = false;
uint32_t khzEstimate = 0;

constexpr int Major(uint32_t version) { return static_cast<int>(version >> 16); }
constexpr int Minor(uint32_t version) { return static_cast<int>(version & 0xffff); }

uint64_t AddressOf(const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); }

long RequestByValue(VMMonRequest number, uintptr_t argument = 0) {
    return vmmonDevice->request(deviceFd, number, argument);
}

template <typename Record>
long Request(VMMonRequest number, Record* record) {
    return RequestByValue(number, reinterpret_cast<uintptr_t>(record));
}

// The user's own node is named by who runs the process; services start without $USER.
const std::string& VMMonDevicePath(bool perUser) {
    static const std::string shared = "/dev/vmmon";
    if (!perUser && !perUserDevice) {
        return shared;
    }
    static const std::string own = [] {
        const char* name = Posix_Getenv("USER");
        const auto user = name != nullptr ? std::string(name) : Hostinfo_GetUser();
        VERIFY(user);
        return "/dev/qev86." + *user;
    }();
    return own;
}

int VMMonOpen(bool perUser, int* error = nullptr) {
    int fd;
    do {
        fd = vmmonDevice->open(VMMonDevicePath(perUser).c_str());
    } while (fd < 0 && errno == EINTR);
    if (fd < 0 && error != nullptr) {
        *error = errno;
    }
    return fd;
}

void CloseDevice() {
    vmmonDevice->close(deviceFd);
    deviceFd = -1;
}

bool CheckVersion() {
    const long version = RequestByValue(IOCTL_QEV86_VERSION);
    if (version == kVMMonVersion) {
        return true;
    }
    if (version < 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vmmonPosix.noVersion)Could not get vmmon module version: %s.\n",
            Err_LastErrnoString());
    } else {
        const uint32_t found = static_cast<uint32_t>(version);
        Msg_AppendFormatted(
            "@&!*@*@(msg.vmmonPosix.badVersion)Version mismatch with vmmon module: expecting "
            "%d.%d, got %d.%d.\n",
            Major(kVMMonVersion), Minor(kVMMonVersion), Major(found), Minor(found));
    }
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.vmmonPosix.badDriver)You have an incorrect version of the '%s' "
                      "kernel module.\nTry reinstalling %s.\n",
                      "vmmon", ProductState_GetName());
    return false;
}

bool OpenDevice() {
    int error;
    deviceFd = VMMonOpen(false, &error);
    if (deviceFd < 0) {
        if (error == ENODEV) {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.vmmonPosix.TooManyVMs)Too many virtual machines are "
                              "running.\nThe maximum number of running virtual machines is %u.\n",
                              kVMMonMaxVMs);
        } else {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.vmmonPosix.openFailed)Could not open %s: %s.\nPlease "
                              "make sure that the kernel module `vmmon' is loaded.\n",
                              VMMonDevicePath(false).c_str(), Err_ErrnoToString(error));
        }
        return false;
    }
    if (fcntl(deviceFd, F_SETFD, FD_CLOEXEC) < 0) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.vmmonPosix.setCloseOnExecFailed)Could not set close-on-exec "
                          "flag for device file: %s.\n",
                          Err_LastErrnoString());
        return false;
    }
    return CheckVersion();
}

bool VMMon_Init() {
    if (OpenDevice()) {
        return true;
    }
    if (deviceFd >= 0) {
        CloseDevice();
    }
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.vmmonPosix.initFailed)Failed to initialize monitor device.\n");
    return false;
}

void VMMon_Exit() {
    if (deviceFd < 0) {
        Warning("vmmon was never opened.\n");
    } else {
        CloseDevice();
    }
    VMMon_VMCIExit();
}

int VMMonLockPage(bool newRequest, const void* address, uint64_t* mpn) {
    VMMonPageLock record = {.page = AddressOf(address)};
    if (Request(newRequest ? IOCTL_QEV86_LOCK_PAGE_NEW : IOCTL_QEV86_LOCK_PAGE, &record) < 0) {
        const int error = errno;
        Log("%s: Failed cmd IOCTL_QEV86_LOCK_PAGE%s addr %p errno %d\n", __func__,
            newRequest ? "_NEW" : "", address, error);
        return VMMON_LOCK_FAILED;
    }
    if (record.status == VMMON_LOCKED) {
        *mpn = record.page;
    }
    return record.status;
}

bool CopyPage(VMMonRequest number, uint64_t mpn, const void* buffer, const char** errorText) {
    VMMonCopyPage record = {.mpn = mpn, .buffer = AddressOf(buffer)};
    if (Request(number, &record) == 0) {
        return true;
    }
    *errorText = Err_LastErrnoString();
    return false;
}

VMMonInitRegion InitRegion(uint32_t kind, std::span<const std::byte> area) {
    return {.kind = kind,
            .firstPage = AddressOf(area.data()) / kPageSize,
            .numPages = static_cast<uint32_t>(area.size() / kPageSize)};
}

}  // namespace

bool VMMon_SetUID() {
    const int fd = VMMonOpen(true);
    if (fd < 0) {
        return false;
    }
    const bool granted = vmmonDevice->request(fd, IOCTL_QEV86_VERSION, 0) == kVMMonVersion &&
                         vmmonDevice->request(fd, IOCTL_QEV86_SET_UID, 0) == 0;
    vmmonDevice->close(fd);
    if (!granted) {
        return false;
    }
    uid_t real;
    uid_t effective;
    uid_t saved;
    if (getresuid(&real, &effective, &saved) == 0) {
        Log("%s ruid %d euid %d suid %d\n", __func__, static_cast<int>(real),
            static_cast<int>(effective), static_cast<int>(saved));
    } else {
        Log("%s getresuid failed: %s\n", __func__, Err_LastErrnoString());
    }
    return true;
}

void VMMon_UsePerUserDevice() { perUserDevice = true; }

int VMMon_CreateVM(std::string_view hostParameters, std::span<const uint32_t> apicIds) {
    VMMonCreateVM record = {.parameters = AddressOf(hostParameters.data()),
                            .length = static_cast<uint32_t>(hostParameters.size()),
                            .numVCPUs = static_cast<uint32_t>(apicIds.size()),
                            .apicIds = AddressOf(apicIds.data())};
    if (Request(IOCTL_QEV86_CREATE_VM, &record) < 0) {
        return errno == ENOMEM ? 0 : -1;
    }
    return record.id;
}

bool VMMon_InitVM(std::string_view image, uint32_t headerOffset,
                  std::span<const uint64_t> vcpuValues, std::span<const std::byte> perVMArea,
                  std::span<const std::byte> perVCPUAreas) {
    VERIFY(vcpuValues.size() <= kVMMonMaxVCPUs);
    VMMonInitBlock block = {
        .image = AddressOf(image.data()),
        .length = static_cast<uint32_t>(image.size()),
        .headerOffset = headerOffset,
        .numVCPUs = static_cast<uint16_t>(vcpuValues.size()),
        .regions = {
            InitRegion(0, perVMArea), InitRegion(2, perVCPUAreas), {.firstPage = ~uint64_t{0}}}};
    std::copy(vcpuValues.begin(), vcpuValues.end(), block.vcpuValues);
    VMMonCell cell = {AddressOf(&block)};
    return Request(IOCTL_QEV86_INIT_VM, &cell) >= 0;
}

int VMMon_InitCrossGDT(VMMonCrossGDT* record) {
    record->version = kCrossGDTVersion;
    if (const long result = Request(IOCTL_QEV86_INIT_CROSS_GDT, record); result != 0) {
        return static_cast<int>(result);
    }
    uint64_t swapPages;
    if (!Hostinfo_GetSwapInfoInPages(&swapPages, nullptr)) {
        Log("Could not determine host swap size, VM may not run optimally\n");
        return 0;
    }
    uint64_t swapBytes = swapPages * kPageSize;
    return static_cast<int>(Request(IOCTL_QEV86_SET_HOST_SWAP_SIZE, &swapBytes));
}

void VMMon_ReleaseVM() { RequestByValue(IOCTL_QEV86_RELEASE_VM); }

int VMMon_RunVCPU(int vcpu) {
    const long result = RequestByValue(IOCTL_QEV86_RUN_VCPU, static_cast<uintptr_t>(vcpu));
    return result < 0 ? -errno : static_cast<int>(result);
}

void VMMon_SendIPI(int vcpu) { RequestByValue(IOCTL_QEV86_SEND_IPI, static_cast<uintptr_t>(vcpu)); }

void VMMon_SendIPISet(const VCPUSet& set) { Request(IOCTL_QEV86_SEND_IPI_SET, &set); }

uint64_t VMMon_GetMonitorContext(int vcpu, MonitorRegisterBlock* block) {
    // Where vmmon's record holds the registers: a slot and the offset and width of its value.
    static constexpr struct {
        int slot;
        size_t offset;
        size_t bytes;
    } kFields[] = {
        {0, 0x80, 8},  {1, 0x78, 8},  {2, 0x70, 8},  {3, 0x68, 8},  {4, 0x38, 8},  {5, 0x20, 8},
        {19, 0x40, 8}, {16, 0xa0, 8}, {20, 0x90, 4}, {23, 0x8c, 4}, {24, 0x94, 4},
    };
    *block = {};
    VMMonMonitorContext record = {.vcpu = static_cast<uint32_t>(vcpu)};
    if (Request(IOCTL_QEV86_MONITOR_CONTEXT, &record) < 0) {
        Log("IOCTL_QEV86_MONITOR_CONTEXT failed: %s\n", Err_LastErrnoString());
        return 0;
    }
    for (const auto& field : kFields) {
        memcpy(&block->slots[field.slot], reinterpret_cast<const char*>(&record) + field.offset,
               field.bytes);
    }
    return block->slots[24];
}

int VMMon_LockPage(const void* address, uint64_t* mpn) {
    return VMMonLockPage(false, address, mpn);
}

int VMMon_LockPageNew(const void* address, uint64_t* mpn) {
    return VMMonLockPage(true, address, mpn);
}

int VMMon_UnlockPage(const void* address) {
    uint64_t record = AddressOf(address);
    const long result = Request(IOCTL_QEV86_UNLOCK_PAGE, &record);
    if (result == -1) {
        const int error = errno;
        Log("%s: Failed addr %p errno %d\n", __func__, address, error);
        return VMMON_LOCK_FAILED;
    }
    return static_cast<int>(result);
}

int VMMon_UnlockPageByMPN(uint64_t mpn, const void* address) {
    VMMonPageUnlock record = {.mpn = mpn, .address = AddressOf(address)};
    const long result = Request(IOCTL_QEV86_UNLOCK_PAGE_BY_MPN, &record);
    if (result == -1) {
        const int error = errno;
        Log("%s: failed MPN = 0x%lx, failed addr = %p, return = %d, errno = %d\n", __func__, mpn,
            address, static_cast<int>(result), error);
        return VMMON_LOCK_FAILED;
    }
    return static_cast<int>(result);
}

uint64_t VMMon_LookUpMPN(const void* address) {
    constexpr int32_t kRequestFailed = -10204;
    VMMonPageLock record = {.page = AddressOf(address)};
    if (Request(IOCTL_QEV86_LOOK_UP_MPN, &record) < 0) {
        const int error = errno;
        Log("%s: Failed addr %p errno %d\n", __func__, address, error);
        record.status = kRequestFailed;
    }
    if (record.status != 0) {
        Log("%s: failed addr = %p, return = %d\n", __func__, address, record.status);
    }
    VERIFY(record.status == 0);
    return record.page;
}

uint64_t VMMon_NextLockedMPN(uint64_t mpn) {
    VMMonNextMPN record = {.mpn = mpn, .next = kVMMonNoMPN};
    return Request(IOCTL_QEV86_GET_NEXT_LOCKED_MPN, &record) == 0 ? record.next : kVMMonNoMPN;
}

bool VMMon_ReadPage(uint64_t mpn, void* buffer, const char** errorText) {
    return CopyPage(IOCTL_QEV86_READ_PAGE, mpn, buffer, errorText);
}

bool VMMon_WritePage(uint64_t mpn, const void* buffer, const char** errorText) {
    return CopyPage(IOCTL_QEV86_WRITE_PAGE, mpn, buffer, errorText);
}

int VMMon_AllocLockedPages(uint64_t* mpns, uint32_t count, bool ignoreLimits) {
    VMMonAllocPages record = {
        .count = count, .ignoreLimits = ignoreLimits, .mpns = AddressOf(mpns)};
    return static_cast<int>(Request(IOCTL_QEV86_ALLOC_LOCKED_PAGES, &record));
}

void* VMMon_AllocContigPages(uint64_t* mpns, size_t numPages, int order, uint64_t maxMPN) {
    VERIFY(maxMPN >= 4095);
    const MPNClass mpnClass = maxMPN <= kLowMaxMPN     ? MPN_LOW
                              : maxMPN < kUnlimitedMPN ? MPN_ANY
                                                       : MPN_UNLIMITED;
    int error;
    // The size of a mapping and its place in the machine are asked for through its offset, which
    // only a descriptor of its own keeps apart from other mappings.
    const int fd = VMMonOpen(false, &error);
    if (fd < 0) {
        Log("%s: open failed, errno = %d\n", __func__, error);
        return nullptr;
    }
    const uint32_t offset = (mpnClass << 16 | static_cast<uint32_t>(order) << 12) << 12;
    void* const pages = vmmonDevice->map(fd, numPages * kPageSize, offset);
    error = errno;
    vmmonDevice->close(fd);
    if (pages == MAP_FAILED) {
        Log("%s: failed, numPages = %zu, errno = %d\n", __func__, numPages, error);
        return nullptr;
    }
    for (size_t i = 0; i < numPages; i++) {
        uint64_t mpn;
        VERIFY(VMMon_LockPage(static_cast<char*>(pages) + i * kPageSize, &mpn) == VMMON_LOCKED);
        if (mpns != nullptr) {
            mpns[i] = mpn;
        }
    }
    return pages;
}

int VMMon_FreeContigPages(void* address, size_t numPages) {
    for (size_t i = 0; i < numPages; i++) {
        VMMon_UnlockPage(static_cast<char*>(address) + i * kPageSize);
    }
    if (munmap(address, numPages * kPageSize) != 0) {
        const int error = errno;
        Log("%s: unmap failed, address = %p, errno = %d\n", __func__, address, error);
        return -1;
    }
    return 0;
}

void VMMon_SetLockedPageLimit(uint32_t pages) {
    Request(IOCTL_QEV86_SET_LOCKED_PAGE_LIMIT, &pages);
}

bool VMMon_GetMemInfo(VMMonMemInfo* info) {
    info->numVMs = kVMMonMaxVMs;
    return Request(IOCTL_QEV86_GET_MEM_INFO, info) == 0;
}

bool VMMon_Admit(VMMonMemInfo* info) {
    return Request(IOCTL_QEV86_ADMIT, info) == 0 && info->vms[0].inUse != 0;
}

bool VMMon_Readmit(int32_t paged, int32_t nonpaged, int32_t anonymous) {
    VMMonReadmit record = {paged, nonpaged, anonymous};
    return Request(IOCTL_QEV86_READMIT, &record) == 0;
}

void VMMon_UpdateMemSchedInfo(uint8_t minActivePct, uint8_t minDirtiedPct, uint64_t hugePageBytes) {
    VMMonMemSchedInfo record = {.minActivePct = minActivePct,
                                .minDirtiedPct = minDirtiedPct,
                                .hugePageBytes = hugePageBytes};
    Request(IOCTL_QEV86_UPDATE_MEM_SCHED_INFO, &record);
}

uint32_t VMMon_GetkHzEstimate() {
    if (khzEstimate == 0) {
        const long result = RequestByValue(IOCTL_QEV86_GET_KHZ_ESTIMATE);
        if (result < 0) {
            Log("%s failed: %s\n", __func__, Err_LastErrnoString());
            return 0;
        }
        khzEstimate = static_cast<uint32_t>(result);
        Log("%s: Calculated %d kHz\n", __func__, static_cast<int>(khzEstimate));
    }
    return khzEstimate;
}

int VMMon_SetHostClockRate(unsigned rate) {
    const RootScope root;
    return static_cast<int>(RequestByValue(IOCTL_QEV86_SET_HOST_CLOCK_RATE, rate));
}

bool VMMon_ProbeAPIC(uint32_t flags) { return Request(IOCTL_QEV86_PROBE_APIC, &flags) >= 0; }

bool VMMon_GetHVStatus(uint8_t* first, uint8_t* second) {
    uint8_t record[2] = {};
    if (Request(IOCTL_QEV86_GET_HV_STATUS, record) != 0) {
        return false;
    }
    *first = record[0];
    *second = record[1];
    return true;
}

bool VMMon_GetUnavailablePerfCtrs(VMMonPerfCtrs* counters) {
    return Request(IOCTL_QEV86_GET_UNAVAILABLE_PERF_CTRS, counters) == 0;
}

bool VMMon_GetAllMSRs(MSRQuery* query) {
    VMMonCell cell = {AddressOf(query)};
    return Request(IOCTL_QEV86_GET_ALL_MSRS, &cell) == 0;
}

uint64_t VMMon_GetMSR(uint32_t msr) {
    alignas(MSRQuery) std::byte bytes[sizeof(MSRQuery) + sizeof(MSRQuery::CPU)] = {};
    auto* const query = reinterpret_cast<MSRQuery*>(bytes);
    query->msr = msr;
    query->numCPUs = 1;
    return VMMon_GetAllMSRs(query) ? query->cpus[0].value : 0;
}

bool VMMon_GetAllCPUID(CPUIDGetRequest* request) {
    VMMonCell cell = {AddressOf(request)};
    return Request(IOCTL_QEV86_GET_ALL_CPUID, &cell) == 0;
}

uint64_t VMMon_GetReferenceClockHz() {
    uint64_t hz = 0;
    if (Request(IOCTL_QEV86_GET_REFERENCE_CLOCK_HZ, &hz) != 0) {
        Log("IOCTL_QEV86_GET_REFERENCE_CLOCK_HZ failed: %s\n", Err_LastErrnoString());
        return 0;
    }
    return hz;
}

void VMMon_InitPseudoTSC(PTSCParams* params) { Request(IOCTL_QEV86_INIT_PSEUDO_TSC, params); }

bool VMMon_CheckPseudoTSCRefClock(uint64_t* tsc, uint64_t* refClock) {
    VMMonPTSCCheck record = {.tsc = *tsc, .refClock = *refClock};
    Request(IOCTL_QEV86_CHECK_PSEUDO_TSC_REFCLOCK, &record);
    *tsc = record.tsc;
    *refClock = record.refClock;
    return record.useRefClock != 0;
}

uint64_t VMMon_GetPseudoTSC() {
    uint64_t ptsc = 0;
    Request(IOCTL_QEV86_GET_PSEUDO_TSC, &ptsc);
    return ptsc;
}

bool VMMon_SyncGetTSCs(uint64_t* delta) { return Request(IOCTL_QEV86_SYNC_GET_TSCS, delta) == 0; }

INIT_ROW(16, "VMMon", VMMon_Init, VMMon_Exit);
