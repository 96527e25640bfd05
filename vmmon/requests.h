// What passes between the process and vmmon: the numbers of the requests and their records.
//
// Records are little-endian and naturally aligned unless they say otherwise. Fields that vmmon
// writes are marked "out". Addresses are the process's own. Pages have 4,096 bytes; a machine page
// number names a page that vmmon has locked.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr uint32_t kVMMonVersion = 361 << 16 | 0;  // major, minor
inline constexpr int kVMMonMaxVCPUs = 2048;
inline constexpr uint64_t kVMMonNoMPN = 0x3fffffffff;

enum VMMonRequest : unsigned {
    IOCTL_QEV86_VERSION = 2001,                    // no argument; the result is the version
    IOCTL_QEV86_CREATE_VM = 2002,                  // VMMonCreateVM
    IOCTL_QEV86_INIT_VM = 2003,                    // VMMonCell to VMMonInitBlock
    IOCTL_QEV86_RELEASE_VM = 2004,                 // no argument
    IOCTL_QEV86_INIT_CROSS_GDT = 2006,             // VMMonCrossGDT
    IOCTL_QEV86_RUN_VCPU = 2007,                   // by value: the virtual CPU
    IOCTL_QEV86_LOOK_UP_MPN = 2008,                // VMMonPageLock
    IOCTL_QEV86_LOCK_PAGE = 2009,                  // VMMonPageLock
    IOCTL_QEV86_UNLOCK_PAGE = 2010,                // the uint64_t address
    IOCTL_QEV86_PROBE_APIC = 2011,                 // uint32_t VMMonProbeAPICFlags
    IOCTL_QEV86_SET_LOCKED_PAGE_LIMIT = 2012,      // uint32_t pages, for all machines together
    IOCTL_QEV86_GET_MEM_INFO = 2013,               // VMMonMemInfo
    IOCTL_QEV86_ADMIT = 2014,                      // VMMonMemInfo with one machine's entry
    IOCTL_QEV86_UPDATE_MEM_SCHED_INFO = 2015,      // VMMonMemSchedInfo
    IOCTL_QEV86_READMIT = 2016,                    // VMMonReadmit
    IOCTL_QEV86_GET_KHZ_ESTIMATE = 2018,           // no argument; the result is in kHz
    IOCTL_QEV86_SET_HOST_CLOCK_RATE = 2019,        // by value: the rate
    IOCTL_QEV86_READ_PAGE = 2020,                  // VMMonCopyPage
    IOCTL_QEV86_WRITE_PAGE = 2021,                 // VMMonCopyPage
    IOCTL_QEV86_LOCK_PAGE_NEW = 2022,              // VMMonPageLock
    IOCTL_QEV86_UNLOCK_PAGE_BY_MPN = 2023,         // VMMonPageUnlock
    IOCTL_QEV86_ALLOC_LOCKED_PAGES = 2024,         // VMMonAllocPages; the result is their number
    IOCTL_QEV86_GET_NEXT_LOCKED_MPN = 2025,        // VMMonNextMPN
    IOCTL_QEV86_GET_ALL_MSRS = 2026,               // VMMonCell to MSRQuery
    IOCTL_QEV86_GET_REFERENCE_CLOCK_HZ = 2027,     // uint64_t, out
    IOCTL_QEV86_INIT_PSEUDO_TSC = 2028,            // PTSCParams
    IOCTL_QEV86_CHECK_PSEUDO_TSC_REFCLOCK = 2029,  // VMMonPTSCCheck
    IOCTL_QEV86_GET_PSEUDO_TSC = 2030,             // uint64_t, out
    IOCTL_QEV86_SYNC_GET_TSCS = 2031,              // uint64_t, out: the largest difference
    IOCTL_QEV86_GET_HV_STATUS = 2032,              // two bytes, out
    IOCTL_QEV86_SEND_IPI_SET = 2033,               // VCPUSet
    IOCTL_QEV86_SEND_IPI = 2034,                   // by value: the virtual CPU
    IOCTL_QEV86_SET_UID = 2035,                    // no argument
    IOCTL_QEV86_GET_ALL_CPUID = 2036,              // VMMonCell to CPUIDGetRequest
    IOCTL_QEV86_SET_HOST_SWAP_SIZE = 2037,         // uint64_t bytes
    IOCTL_QEV86_GET_UNAVAILABLE_PERF_CTRS = 2038,  // VMMonPerfCtrs
    IOCTL_QEV86_MONITOR_CONTEXT = 2039,            // VMMonMonitorContext
};

// Some records are reached through a cell that holds their address.
struct VMMonCell {
    uint64_t address;
};

// A set of virtual CPUs: bit n % 64 of word n / 64 stands for virtual CPU n.
struct VCPUSet {
    uint64_t words[kVMMonMaxVCPUs / 64];
};

// ---- The machine ----

struct VMMonCreateVM {
    uint64_t parameters;  // address of the monitor image's host parameters
    uint32_t length;
    uint32_t numVCPUs;
    uint16_t id;       // out: 1 to 32,767
    uint64_t apicIds;  // address of 32 bits for each virtual CPU; 0: the ids are their numbers
};

struct VMMonInitRegion {
    uint32_t kind;       // 0: the area shared by the machine, 2: the areas of its virtual CPUs
    uint64_t firstPage;  // address / 4,096; all ones in the entry that ends the list
    uint32_t numPages;
};

struct VMMonInitBlock {
    uint64_t image;  // address of the monitor image
    uint32_t length;
    uint32_t headerOffset;  // of the loader's header within the image
    uint16_t numVCPUs;
    uint64_t vcpuValues[kVMMonMaxVCPUs];  // the root of each virtual CPU's page tables
    VMMonInitRegion regions[3];
};
static_assert(offsetof(VMMonInitBlock, vcpuValues) == 24 && sizeof(VMMonInitBlock) == 16480);

struct VMMonCrossGDT {
    uint32_t version;                     // 6039
    uint64_t crossPages[kVMMonMaxVCPUs];  // address of each virtual CPU's cross page
    uint64_t firstMonitorPage;
    uint64_t lastMonitorPage;
    uint64_t mpn;       // out: the cross GDT
    uint16_t numPages;  // out
};
static_assert(offsetof(VMMonCrossGDT, mpn) == 0x4018 &&
              offsetof(VMMonCrossGDT, numPages) == 0x4020);

// A virtual CPU's registers as vmmon saved them. Only the fields that are read have names.
struct VMMonMonitorContext {
    uint32_t vcpu;
    uint8_t saved[188];  // out
};
static_assert(sizeof(VMMonMonitorContext) == 192);

struct VMMonPerfCtrs {
    uint32_t generalUnavailable;  // out: one bit for each counter
    uint32_t fixedUnavailable;    // out
    uint8_t rest[8];              // the caller's
};

enum VMMonProbeAPICFlags : uint32_t {
    VMMON_APIC_DISABLE_NMI = 0x1,
    VMMON_APIC_PROBE = 0x2,
};

// ---- Pages ----

struct VMMonPageLock {
    uint64_t page;   // an address, replaced by its machine page number
    int32_t status;  // out: 0, else why the host refuses (VMMonStatus)
};

struct VMMonPageUnlock {
    uint64_t mpn;
    uint64_t address;
};

struct VMMonCopyPage {
    uint64_t mpn;
    uint64_t buffer;  // address of 4,096 bytes
};

struct VMMonAllocPages {
    uint32_t count;
    uint8_t ignoreLimits;
    uint64_t mpns;  // address of `count` numbers, out
};

struct VMMonNextMPN {
    uint64_t mpn;   // kVMMonNoMPN starts the walk
    uint64_t next;  // out
};

// ---- Memory of all machines of the host, in pages ----

struct VMMonMemInfoVM {
    uint32_t min;  // locked at any time
    uint32_t max;
    uint32_t shares;
    uint32_t nonpaged;
    uint32_t paged;
    uint32_t anonymous;
    uint32_t memorySize;
    uint32_t locked;
    uint32_t perVMOverhead;
    uint8_t touchedPct;
    uint8_t dirtiedPct;
    uint8_t inUse;  // 0: no machine, or one that isn't admitted
    uint8_t reserved[5];
    uint64_t timestamp;  // of the last update
};
static_assert(sizeof(VMMonMemInfoVM) == 56);

inline constexpr uint32_t kVMMonMaxVMs = 64;

struct VMMonMemInfo {
    uint64_t timestamp;  // now, on the entries' clock
    uint32_t minMemPct;  // how much of a machine's memory must stay locked
    uint32_t minAlloc;
    uint32_t lockedPages;  // by all machines
    uint32_t hostLockedLimit;
    uint32_t configLockedLimit;
    uint32_t dynamicLockedLimit;
    uint32_t maxLockedPages;
    uint32_t callerIndex;  // the entry of this process's machine
    uint32_t numVMs;       // in: entries there is room for; out: entries filled
    uint32_t reserved;
    VMMonMemInfoVM vms[kVMMonMaxVMs];
};
static_assert(offsetof(VMMonMemInfo, vms) == 48);

struct VMMonMemSchedInfo {
    uint8_t minActivePct;
    uint8_t minDirtiedPct;
    uint8_t reserved[6];
    uint64_t hugePageBytes;
};

struct VMMonReadmit {  // changes
    int32_t paged;
    int32_t nonpaged;
    int32_t anonymous;
};

// ---- Clocks ----

struct PTSCParams {
    uint32_t multiplier;  // in and out: from the reference clock to the pseudo-TSC
    uint32_t shift;
    int64_t addend;  // out
    uint64_t hz;     // in and out: the first frequency of the process stays
    uint64_t initialCount;
    int64_t tscOffset;      // out
    uint8_t useKernelPTSC;  // vmmon's own counter
    uint8_t useTSC;         // the TSC whatever vmmon finds
    uint8_t synchronized;   // in and out: the TSCs of all processors agree
};

struct VMMonPTSCCheck {
    uint64_t tsc;  // samples, in and out
    uint64_t refClock;
    uint8_t useRefClock;  // out
};

// ---- Every processor of the host; packed, with the entries right behind the header ----

struct [[gnu::packed]] CPUIDGetRequest {
    struct [[gnu::packed]] CPU {  // out
        uint64_t identity;        // the same in every answer
        uint32_t eax;
        uint32_t ebx;
        uint32_t ecx;
        uint32_t edx;
    };
    uint32_t leaf;
    uint32_t subleaf;
    uint32_t numCPUs;  // in: entries there is room for; out: entries filled
    CPU cpus[];
};
static_assert(sizeof(CPUIDGetRequest) == 12 && sizeof(CPUIDGetRequest::CPU) == 24);

struct [[gnu::packed]] MSRQuery {
    struct [[gnu::packed]] CPU {  // out
        uint64_t identity;
        uint64_t value;
        uint64_t unused;
    };
    uint32_t msr;
    uint32_t numCPUs;
    CPU cpus[];
};
static_assert(sizeof(MSRQuery) == 8 && sizeof(MSRQuery::CPU) == 24);
