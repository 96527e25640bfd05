// The monitor's address space: the top 64 MiB of each virtual CPU's, with page tables that the
// process builds in locked memory of its own.
//
// The power-on of "Monitor" makes the record and maps everything into it; the monitor's loader
// (vmcore/loader/monLoader.h) adds what the image asks for. Main thread, unless said otherwise.
//
// Monitor pages are numbered like all pages: address / 4096.
#pragma once

#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "lib/misc/page.h"
#include "qev/main/device/device.h"
#include "vmcore/crossPage.h"

struct VMLoaderSection;

inline constexpr uint64_t kMonitorFirstPage = 0xfffffffffc000;
inline constexpr uint32_t kMonitorPages = 16384;
inline constexpr uint64_t kMonitorNoMPN = 0x3fffffffff;

// Each slot is a page table's 2 MiB. Those from kMonitorSharedSlot on hold the image's first code,
// for virtual CPU 0.
inline constexpr uint32_t kMonitorSlots = 32;
inline constexpr uint32_t kMonitorSharedSlot = 24;

// Fixed places.
inline constexpr uint64_t kMonitorStackPage = 0xfffffffffc400;
inline constexpr uint32_t kMonitorStackPages = 8;
inline constexpr uint64_t kMonitorInterruptTablePage = 0xfffffffffc408;
inline constexpr uint64_t kMonitorCrossPage = 0xfffffffffd200;
inline constexpr uint64_t kMonitorDirectoriesPage = 0xfffffffffd201;  // three
inline constexpr uint64_t kMonitorTablesPage = 0xfffffffffd204;       // one for each slot

// Sizes of the regions below, in pages for each virtual CPU.
inline constexpr uint32_t kMonitorTablesPerVCPU = 13;
inline constexpr uint32_t kMonitorStructurePages = 4;
inline constexpr uint32_t kMonitorLoaderPages = 10;

// A virtual CPU's part. Addresses are the process's own.
struct MonitorVCPUPages {
    uint64_t* root = nullptr;  // PML4, then what it leads to
    uint64_t* directoryPointers = nullptr;
    uint64_t* directory = nullptr;
    std::array<uint64_t*, kMonitorSlots> tables = {};  // null: none
    uint32_t tablesTaken = 0;                          // of its share
    bool linked = false;                               // new tables are entered at once
    std::byte* stack = nullptr;
    std::byte* interruptTable = nullptr;
    VMCrossPage* crossPage = nullptr;
    void* guestPage = nullptr;  // for checkpoints
    void* extraPage = nullptr;
    std::bitset<kMonitorPages> noDump;  // left out of core dumps
};

// The page that MonitorMem_Prepare read last, and the one behind it when that was needed.
struct MonitorWindow {
    uint64_t firstPage = 0;
    uint32_t numPages = 0;  // 0: nothing has been read
    std::array<std::byte, 2 * kPageSize> bytes;
};

struct Monitor : Device {
    Monitor(const DeviceOps* ops, int numVCPUs);

    std::vector<MonitorVCPUPages> vcpus;
    // Regions of Mem_Map, zeroed.
    std::byte* tables = nullptr;
    std::byte* sharedTables = nullptr;
    std::byte* structures = nullptr;
    std::byte* loaderPages = nullptr;
    std::byte* nextLoaderPage = nullptr;
    std::byte* codeAndData = nullptr;
    std::byte* otherSections = nullptr;
    uint32_t codeAndDataPages = 0;
    uint32_t otherPages = 0;
    uint32_t layerPages = 0;  // of vmmon's own, charged until the power-off
    std::string moduleList;
    std::string bootloader;
    MonitorWindow window;
};
// From the power-on of "Monitor" to its power-off. Any thread.
extern Monitor* theMonitor;

// The machine page of the descriptor table with which processors enter and leave the monitor.
extern uint64_t crossGDTMPN;

enum class MonitorAccess : int { Writable, ReadOnly };
enum class MonitorCode : int { No, Yes };

// ---- Building ----------------------------------------------------------------------------------

// False when the page's slot has a page table already.
bool MonitorPT_EnsurePageTable(int vcpu, uint64_t page);
void MonitorPT_MapPage(int vcpu, uint64_t page, uint64_t mpn, MonitorAccess access,
                       MonitorCode code);
// Maps locked pages of the process that follow one another; returns the address behind them.
std::byte* MonitorPT_MapRange(int vcpu, uint64_t firstPage, uint64_t count, MonitorAccess access,
                              MonitorCode code, std::byte* address);
void MonitorPT_MapSection(int vcpu, const VMLoaderSection& section, std::byte* address);
// Takes the virtual CPU's structures from `*next`, which moves on.
void MonitorPT_InitVCPU(int vcpu, std::byte** next);
// When everything is mapped: makes the page tables whole and introduces the monitor to vmmon
// over the host's virtualization. False on failure; what the user must know has been posted.
[[nodiscard]] bool MonitorPT_Link();
void MonitorPT_FillLate();  // page tables for what the monitor maps later

// Where the virtual CPU's monitor begins: virtual CPU 0 with the image's first code, others at
// `entry`.
void Monitor_SetStackFrame(int vcpu, uint64_t entry);
// The VMCS of a guest's own hypervisor, as its processor would cache it: a page that is made when
// it is first asked for. Null without memory.
void* Monitor_GetVCPUExtraPage(int vcpu);
void Monitor_PublishEntry(uint64_t address);

// ---- Reading back. Any thread. -----------------------------------------------------------------

// The page counts from kMonitorFirstPage. kMonitorNoMPN when it isn't mapped, or not to be read.
uint64_t MonitorPT_LookupMPN(int vcpu, uint32_t page);
// Gives the first `count` pages to `write`, which returns false, with errno, on failure. Pages that
// can't be read are all ones.
using MonitorPageWriter = bool (*)(void* data, const void* page);
void Monitor_DumpPages(int vcpu, uint32_t count, MonitorPageWriter write, void* data);
void Monitor_ReadPages(int vcpu, uint32_t first, uint32_t end, std::byte* buffer);

// The instruction decoder's view of virtual CPU 0's monitor. One thread at a time.
//
// Reads what an instruction at `address` can cover, unless its page was the last to be read. False
// when that fails.
[[nodiscard]] bool MonitorMem_Prepare(uint64_t address);
// From what was read; -1, or the page fault's vector for a range beyond it.
int MonitorMem_Copy(uint64_t address, size_t length, void* destination);
void MonitorMem_Done();

// ---- Descriptors. Any thread. ------------------------------------------------------------------

// A 32-bit segment of privilege level 0. `limit` is its last byte; one that the descriptor can't
// count in bytes is rounded up to the end of its page. Types 2 and 10 make a data and a code
// segment, all others the system's own.
uint64_t Monitor_MakeSegmentDescriptor(uint32_t base, uint32_t limit, uint32_t type);
