// The loader over page tables that the test fakes.
#include "vmcore/loader/monLoader.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace {

constexpr uint64_t kFirstPage = 0xfffffffffc000;
constexpr uint64_t kRoot = 1;  // and the following ones for further virtual CPUs
constexpr uint64_t kRights = 3;

struct Machine {
    std::map<uint64_t, std::map<uint32_t, uint64_t>> tables;  // by MPN
    std::map<uint64_t, std::string> pages;
    uint64_t nextPage = 0x1000;
    uint64_t sharedPages = 2;
    std::string fails;  // the callout that does
    int cleanups = 0;
};
Machine machine;

bool Works(const char* callout) { return machine.fails != callout; }

}  // namespace

bool MonLoaderCallout_Init() { return Works("Init"); }
void MonLoaderCallout_Cleanup() { machine.cleanups++; }
uint64_t MonLoaderCallout_GetRootMPN(int vcpu) {
    return Works("GetRootMPN") ? kRoot + static_cast<uint64_t>(vcpu) : kMonLoaderNoMPN;
}
bool MonLoaderCallout_AddPageTableMPN(uint64_t, int) { return true; }
uint64_t MonLoaderCallout_AllocPage(int) {
    return Works("AllocPage") ? machine.nextPage++ : kMonLoaderNoMPN;
}
uint64_t MonLoaderCallout_AllocZeroPage(int) { return kMonLoaderNoMPN; }
bool MonLoaderCallout_GetPTE(uint64_t table, uint32_t index, int, uint64_t* entry) {
    *entry = machine.tables[table][index];
    return Works("GetPTE");
}
bool MonLoaderCallout_MapMPNInPTE(uint64_t table, uint32_t index, uint64_t flags, uint64_t mpn,
                                  int) {
    machine.tables[table][index] = mpn << 12 | flags;
    return Works("MapMPNInPTE");
}
bool MonLoaderCallout_FillPage(uint8_t value, uint64_t mpn, int) {
    machine.pages[mpn] = std::string(4096, static_cast<char>(value));
    return Works("FillPage");
}
bool MonLoaderCallout_CopyFromBlob(uint64_t offset, uint64_t length, uint64_t mpn, int) {
    machine.pages[mpn] = std::to_string(offset) + "+" + std::to_string(length);
    return Works("CopyFromBlob");
}
uint64_t MonLoaderCallout_SharedAreaMPN(uint64_t sharedClass, uint64_t page, int) {
    return sharedClass == 0 && page < machine.sharedPages ? 0x500 + page : kMonLoaderNoMPN;
}
uint64_t MonLoaderCallout_SharedAreaMPNClass5(uint64_t, uint64_t, int) { return kMonLoaderNoMPN; }
bool MonLoaderCallout_ConditionHolds() { return false; }
bool MonLoaderCallout_Validate(uint16_t, uint64_t, uint16_t, uint64_t) { return Works("Validate"); }

namespace {

struct Image {
    MonLoaderHeader header = {.magic = kMonLoaderMagic,
                              .entrySize = sizeof(MonLoaderEntry),
                              .codeSelector = 0xfc8,
                              .entryAddress = 0xffffffffff000000,
                              .stackSelector = 0xfd0,
                              .stackAddress = 0xfffffffffc407f58};
    std::vector<MonLoaderEntry> entries;

    Image() {
        entries.push_back({.type = MONLOADER_PAGE_TABLES,
                           .firstPage = kFirstPage,
                           .numPages = 0x4000,
                           .flags = kRights});
    }

    MonLoaderStatus Run(int numVCPUs, MonLoaderFailure* failure) {
        header.numEntries = static_cast<uint32_t>(entries.size());
        std::vector<std::byte> bytes(sizeof header + entries.size() * sizeof(MonLoaderEntry));
        memcpy(bytes.data(), &header, sizeof header);
        memcpy(bytes.data() + sizeof header, entries.data(), bytes.size() - sizeof header);
        const MonLoaderStatus status = MonLoader_Run(bytes, numVCPUs, failure);
        memcpy(entries.data(), bytes.data() + sizeof header, bytes.size() - sizeof header);
        return status;
    }
};

// Page tables for the first and the last 2 MiB of the monitor.
void MakeTables(int numVCPUs) {
    machine = {};
    for (int vcpu = 0; vcpu < numVCPUs; vcpu++) {
        const uint64_t base = 0x100 * (static_cast<uint64_t>(vcpu) + 1);
        machine.tables[kRoot + static_cast<uint64_t>(vcpu)][511] = (base + 1) << 12 | 0x63;
        machine.tables[base + 1][511] = (base + 2) << 12 | 0x63;
        machine.tables[base + 2][480] = (base + 3) << 12 | 0x63;
        machine.tables[base + 2][511] = (base + 4) << 12 | 0x63;
    }
}

TEST(MonLoader, FillsTheAddressSpaceOfEachVirtualCPU) {
    MakeTables(2);
    Image image;
    image.entries.push_back({.type = MONLOADER_ALLOCATE,
                             .content = 1,
                             .firstPage = kFirstPage + 5,
                             .numPages = 2,
                             .flags = kRights});
    image.entries.push_back({.type = MONLOADER_COPY,
                             .content = 2,
                             .firstPage = kFirstPage + 0x3fff - 1,
                             .numPages = 2,
                             .flags = 1,
                             .offset = 100,
                             .size = 4097,
                             .firstVCPUOnly = 1});
    image.entries.push_back({.type = MONLOADER_MAP,
                             .content = 3,
                             .firstPage = kFirstPage + 10,
                             .numPages = 5,
                             .flags = 1});
    image.entries.push_back({.type = MONLOADER_ALLOCATE, .numPages = 1, .conditional = 1});
    image.entries.push_back({.type = 5, .numPages = 1});
    MonLoaderFailure failure;
    EXPECT_EQ(image.Run(2, &failure), MONLOADER_OK);
    EXPECT_EQ(image.entries[1].pagesDone, 4u);
    EXPECT_EQ(image.entries[2].pagesDone, 2u);
    EXPECT_EQ(image.entries[3].pagesDone, 4u);
    using Table = std::map<uint32_t, uint64_t>;
    EXPECT_EQ(machine.tables[0x103],
              (Table{{5, 0x1000003}, {6, 0x1001003}, {10, 0x500001}, {11, 0x501001}}));
    EXPECT_EQ(machine.tables[0x104], (Table{{510, 0x1002001}, {511, 0x1003001}}));
    EXPECT_EQ(machine.tables[0x203],
              (Table{{5, 0x1004003}, {6, 0x1005003}, {10, 0x500001}, {11, 0x501001}}));
    EXPECT_TRUE(machine.tables[0x204].empty());
    EXPECT_EQ(machine.pages[0x1002], "100+4096");
    EXPECT_EQ(machine.pages[0x1003], "4196+1");
    EXPECT_EQ(machine.cleanups, 1);
}

TEST(MonLoader, TellsWhatFailed) {
    const auto add = [](MonLoaderEntry entry) {
        return [entry](Image& image) {
            image.entries.push_back(entry);
            MonLoaderEntry& added = image.entries.back();
            added.firstPage = added.firstPage ? added.firstPage : kFirstPage;
            added.numPages = added.numPages ? added.numPages : 1;
            added.flags = added.flags ? added.flags : kRights;
        };
    };
    const MonLoaderEntry allocate = {.type = MONLOADER_ALLOCATE, .content = 1};
    const MonLoaderEntry copy = {.type = MONLOADER_COPY, .content = 2, .size = 1};
    const struct {
        const char* what;
        MonLoaderStatus status;
        std::function<void(Image&)> change;
        const char* fails = "";
    } kCases[] = {
        {"magic", MONLOADER_BAD_MAGIC, [](Image& image) { image.header.magic++; }},
        {"no entries", MONLOADER_NO_ENTRIES, [](Image& image) { image.entries.clear(); }},
        {"start", MONLOADER_INIT_FAILED, add(allocate), "Init"},
        {"root", MONLOADER_NO_ROOT, add(allocate), "GetRootMPN"},
        {"tables", MONLOADER_READ_ENTRY_FAILED, add(allocate), "GetPTE"},
        {"no page", MONLOADER_NO_PAGE, add(allocate), "AllocPage"},
        {"zeros", MONLOADER_FILL_FAILED, add(allocate), "FillPage"},
        {"map", MONLOADER_MAP_FAILED, add(allocate), "MapMPNInPTE"},
        {"copy", MONLOADER_COPY_FAILED, add(copy), "CopyFromBlob"},
        {"check", MONLOADER_NOT_VALID, add(allocate), "Validate"},
        {"second tables", MONLOADER_SECOND_PAGE_TABLE_RANGE, add({.type = MONLOADER_PAGE_TABLES})},
        {"too many tables", MONLOADER_BAD_PAGE_TABLE_RANGE,
         [](Image& image) { image.entries[0] = {.type = 1, .firstPage = 1, .numPages = 0x4000}; }},
        {"two regions", MONLOADER_BAD_PAGE_TABLE_RANGE,
         [](Image& image) { image.entries[0] = {.type = 1, .firstPage = 0x3ffff, .numPages = 2}; }},
        {"other rights", MONLOADER_PAGE_TABLE_MISMATCH,
         [](Image& image) { image.entries[0].flags = 1; }},
        {"no tables", MONLOADER_NO_PAGE_TABLE_RANGE,
         [](Image& image) { image.entries[0] = {.type = 4, .numPages = 1}; }},
        {"code elsewhere", MONLOADER_NO_IMAGE_PAGE,
         [](Image& image) { image.header.entryAddress = 0x1000; }},
        {"no page table", MONLOADER_MAP_FAILED,
         add({.type = MONLOADER_ALLOCATE, .content = 1, .firstPage = kFirstPage + 512})},
        {"outside", MONLOADER_MAP_FAILED,
         add({.type = MONLOADER_ALLOCATE, .content = 1, .firstPage = 1})},
        {"past the end", MONLOADER_BAD_RANGE,
         add({.type = 5, .firstPage = kFirstPage + 0x3fff, .numPages = 2})},
        {"nothing to copy", MONLOADER_BAD_RANGE, add({.type = MONLOADER_COPY, .content = 2})},
        {"too much to copy", MONLOADER_BAD_RANGE,
         add({.type = MONLOADER_COPY, .content = 2, .size = ~uint64_t{0}})},
        {"content", MONLOADER_UNKNOWN_CONTENT, add({.type = MONLOADER_ALLOCATE, .content = 3})},
        {"type", MONLOADER_UNKNOWN_TYPE, add({.type = 9})},
        {"shared class", MONLOADER_NOTHING_TO_MAP,
         add({.type = MONLOADER_MAP, .content = 3, .sharedClass = 1})},
        {"writable image", MONLOADER_NOTHING_TO_MAP,
         add({.type = MONLOADER_MAP, .content = 2, .size = 4096})},
        {"image page", MONLOADER_NO_IMAGE_PAGE,
         add({.type = MONLOADER_MAP, .content = 2, .flags = 1, .size = 4096})},
    };
    for (const auto& row : kCases) {
        MakeTables(1);
        machine.fails = row.fails;
        Image image;
        row.change(image);
        EXPECT_EQ(image.Run(1, nullptr), row.status) << row.what;
    }
    Image image;
    image.header.magic = 0;
    MonLoaderFailure failure;
    EXPECT_EQ(image.Run(2049, &failure), MONLOADER_TOO_MANY_VCPUS);
    EXPECT_EQ(failure.entry, -1);
    MakeTables(1);  // and none for the second virtual CPU
    image = Image();
    EXPECT_EQ(image.Run(2, &failure), MONLOADER_PAGE_TABLE_MISMATCH);
    EXPECT_EQ(failure.vcpu, 1);
    EXPECT_EQ(failure.entry, 0);
}

}  // namespace
