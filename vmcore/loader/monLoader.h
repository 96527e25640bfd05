// The loader of the monitor's first address space. It follows the entries of the image's section
// ".monLoaderHeader", for every virtual CPU in turn, and knows neither page tables nor memory: the
// callouts do the work.
//
// A page is named by its machine page number (MPN), kMonLoaderNoMPN for none; a place in the
// monitor's address space by its address divided by 4096. Main thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

inline constexpr uint64_t kMonLoaderNoMPN = 0x3fffffffff;
inline constexpr uint64_t kMonLoaderMagic = 0x8675309e98675309;

enum MonLoaderEntryType : uint32_t {
    MONLOADER_PAGE_TABLES = 1,
    MONLOADER_ALLOCATE = 2,
    MONLOADER_COPY = 3,
    MONLOADER_MAP = 8,  // 4 to 7 are served elsewhere
};

struct [[gnu::packed]] MonLoaderEntry {
    uint32_t type;
    uint32_t content;  // what fills the pages; the numbers depend on the type
    uint64_t firstPage;
    uint64_t numPages;
    uint64_t flags;  // of the page table entries
    uint32_t pagesDone;
    uint32_t reserved36;
    uint64_t offset;  // of the contents in the image
    uint64_t size;    // of the contents in bytes
    uint64_t firstVCPUOnly;
    uint64_t sharedClass;  // SharedAreaClass of the pages to map
    uint64_t conditional;
};
static_assert(sizeof(MonLoaderEntry) == 80);

struct [[gnu::packed]] MonLoaderHeader {
    uint64_t magic;
    uint32_t entrySize;
    uint32_t numEntries;
    uint16_t codeSelector;
    uint64_t entryAddress;
    uint16_t stackSelector;
    uint64_t stackAddress;
    // The entries follow.
};
static_assert(sizeof(MonLoaderHeader) == 36);

enum MonLoaderStatus : int {
    MONLOADER_OK = 0,
    MONLOADER_BAD_PAGE_TABLE_RANGE = 1,
    MONLOADER_NO_PAGE = 2,
    MONLOADER_TOO_MANY_VCPUS = 4,
    MONLOADER_INIT_FAILED = 5,
    MONLOADER_COPY_FAILED = 6,
    MONLOADER_NOT_VALID = 7,
    MONLOADER_READ_ENTRY_FAILED = 8,
    MONLOADER_MAP_FAILED = 9,
    MONLOADER_NO_ROOT = 10,
    MONLOADER_FILL_FAILED = 11,
    MONLOADER_UNKNOWN_TYPE = 12,
    MONLOADER_SECOND_PAGE_TABLE_RANGE = 14,
    MONLOADER_NO_IMAGE_PAGE = 15,  // also: code or stack lies outside the page tables
    MONLOADER_BAD_MAGIC = 16,
    MONLOADER_NO_PAGE_TABLE_RANGE = 18,
    MONLOADER_PAGE_TABLE_MISMATCH = 19,
    MONLOADER_NOTHING_TO_MAP = 22,
    MONLOADER_BAD_RANGE = 23,
    MONLOADER_UNKNOWN_CONTENT = 24,
    MONLOADER_NO_ENTRIES = 25,
};

struct MonLoaderFailure {
    int entry;  // -1: the header itself
    int vcpu;
};

// The entries of the section ".monLoaderHeader", as far as they are whole. They count the pages
// done.
std::span<MonLoaderEntry> MonLoader_GetEntries(std::span<std::byte> header);

// `header` is that section. `failure` (may be null) tells where a failure happened.
[[nodiscard]] MonLoaderStatus MonLoader_Run(std::span<std::byte> header, int numVCPUs,
                                            MonLoaderFailure* failure);

// ---- What the loader needs of the monitor's page tables ----

// Makes the page table that covers the page, unless there is one. True when it made one.
bool MonitorPT_EnsurePageTable(int vcpu, uint64_t page);
void* Monitor_GetRootPage(int vcpu);

// ---- Callouts, which vmcore/monLoaderCallouts.cc serves ----

bool MonLoaderCallout_Init();     // false: failed
void MonLoaderCallout_Cleanup();  // always follows Init, also a failed one

uint64_t MonLoaderCallout_GetRootMPN(int vcpu);
// Tells of a page of the existing page tables.
bool MonLoaderCallout_AddPageTableMPN(uint64_t mpn, int vcpu);
uint64_t MonLoaderCallout_AllocPage(int vcpu);
// Not served by a process: no page.
uint64_t MonLoaderCallout_AllocZeroPage(int vcpu);

bool MonLoaderCallout_GetPTE(uint64_t tableMPN, uint32_t index, int vcpu, uint64_t* entry);
bool MonLoaderCallout_MapMPNInPTE(uint64_t tableMPN, uint32_t index, uint64_t flags, uint64_t mpn,
                                  int vcpu);

bool MonLoaderCallout_FillPage(uint8_t value, uint64_t mpn, int vcpu);
// At most a page of the image; the rest of the page becomes 0.
bool MonLoaderCallout_CopyFromBlob(uint64_t offset, uint64_t length, uint64_t mpn, int vcpu);

// A page of the shared area: of the classes 0 and 2, or of class 5. No page past its end.
uint64_t MonLoaderCallout_SharedAreaMPN(uint64_t sharedClass, uint64_t page, int vcpu);
uint64_t MonLoaderCallout_SharedAreaMPNClass5(uint64_t sharedClass, uint64_t page, int vcpu);

bool MonLoaderCallout_ConditionHolds();  // of entries marked conditional
bool MonLoaderCallout_Validate(uint16_t codeSelector, uint64_t entryAddress, uint16_t stackSelector,
                               uint64_t stackAddress);
