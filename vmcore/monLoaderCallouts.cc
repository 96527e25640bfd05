// What the monitor's loader asks for while it fills the address space that the process has begun.
// Pages that it was given here are written in the process; all others through the layer over the
// host's virtualization.
#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "qev/main/host/executableSections.h"
#include "qev/main/host/vmmonUser.h"
#include "vmcore/loader/monLoader.h"
#include "vmcore/monitorPageTables.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr uint64_t kEntryFlags = 0x80000000000001ff;
constexpr size_t kEntriesPerTable = 512;

// By virtual CPU and machine page. Null: the process has no mapping that it knows of.
std::vector<std::unordered_map<uint64_t, std::byte*>> pages;
std::string image;

std::byte* Find(uint64_t mpn, int vcpu) {
    const auto& known = pages.at(static_cast<size_t>(vcpu));
    const auto found = known.find(mpn);
    return found == known.end() ? nullptr : found->second;
}

bool Read(const char* function, uint64_t mpn, void* buffer) {
    const char* error = nullptr;
    if (VMMon_ReadPage(mpn, buffer, &error)) {
        return true;
    }
    Log("%s: failed to read MPN 0x%lx: %s\n", function, mpn, error);
    return false;
}

uint64_t LookUpShared(SharedAreaClass which, uint64_t page, int vcpu) {
    const SharedAreaClassInfo info = SharedArea_GetClassInfo(which);
    return page < info.pagesPerCopy ? SharedArea_LookUpMPN(which, info.numCopies > 1 ? vcpu : 0,
                                                           static_cast<uint32_t>(page))
                                    : kMonLoaderNoMPN;
}

}  // namespace

bool MonLoaderCallout_Init() {
    pages.assign(theMonitor->vcpus.size(), {});
    std::optional<std::string> contents = VMLoader_LoadSection("vmmblob");
    image = std::move(contents).value_or("");
    return !image.empty();
}

void MonLoaderCallout_Cleanup() {
    pages = {};
    image = {};
}

uint64_t MonLoaderCallout_GetRootMPN(int vcpu) {
    return VMMon_LookUpMPN(Monitor_GetRootPage(vcpu));
}

bool MonLoaderCallout_AddPageTableMPN(uint64_t mpn, int vcpu) {
    pages.at(static_cast<size_t>(vcpu)).try_emplace(mpn, nullptr);
    return true;
}

uint64_t MonLoaderCallout_AllocPage(int vcpu) {
    const std::byte* const end =
        theMonitor->loaderPages + theMonitor->vcpus.size() * kMonitorLoaderPages * kPageSize;
    if (theMonitor->nextLoaderPage == end) {
        return kMonLoaderNoMPN;
    }
    std::byte* const page = theMonitor->nextLoaderPage;
    theMonitor->nextLoaderPage += kPageSize;
    const uint64_t mpn = VMMon_LookUpMPN(page);
    pages.at(static_cast<size_t>(vcpu))[mpn] = page;
    return mpn;
}

uint64_t MonLoaderCallout_AllocZeroPage(int) { return kMonLoaderNoMPN; }

bool MonLoaderCallout_GetPTE(uint64_t tableMPN, uint32_t index, int vcpu, uint64_t* entry) {
    if (const std::byte* const page = Find(tableMPN, vcpu); page != nullptr) {
        memcpy(entry, page + index * sizeof *entry, sizeof *entry);
        return true;
    }
    uint64_t table[kEntriesPerTable];
    if (!Read(__func__, tableMPN, table)) {
        return false;
    }
    *entry = table[index];
    return true;
}

bool MonLoaderCallout_MapMPNInPTE(uint64_t tableMPN, uint32_t index, uint64_t flags, uint64_t mpn,
                                  int vcpu) {
    const uint64_t entry = mpn << 12 | (flags & kEntryFlags);
    if (std::byte* const page = Find(tableMPN, vcpu); page != nullptr) {
        memcpy(page + index * sizeof entry, &entry, sizeof entry);
        return true;
    }
    uint64_t table[kEntriesPerTable];
    if (!Read(__func__, tableMPN, table)) {
        return false;
    }
    table[index] = entry;
    const char* error = nullptr;
    if (!VMMon_WritePage(tableMPN, table, &error)) {
        Log("%s: failed to write MPN 0x%lx: %s\n", __func__, tableMPN, error);
        return false;
    }
    return true;
}

bool MonLoaderCallout_FillPage(uint8_t value, uint64_t mpn, int vcpu) {
    std::byte* const page = Find(mpn, vcpu);
    if (page == nullptr) {
        return false;
    }
    memset(page, value, kPageSize);
    return true;
}

bool MonLoaderCallout_CopyFromBlob(uint64_t offset, uint64_t length, uint64_t mpn, int vcpu) {
    std::byte* const page = Find(mpn, vcpu);
    if (page == nullptr || length == 0 || length > kPageSize || offset > image.size() ||
        length > image.size() - offset) {
        return false;
    }
    memcpy(page, image.data() + offset, length);
    memset(page + length, 0, kPageSize - length);
    return true;
}

uint64_t MonLoaderCallout_SharedAreaMPN(uint64_t sharedClass, uint64_t page, int vcpu) {
    return sharedClass == SHARED_PER_VM_QEV || sharedClass == SHARED_PER_VCPU_QEV
               ? LookUpShared(static_cast<SharedAreaClass>(sharedClass), page, vcpu)
               : kMonLoaderNoMPN;
}

uint64_t MonLoaderCallout_SharedAreaMPNClass5(uint64_t sharedClass, uint64_t page, int vcpu) {
    return sharedClass == SHARED_PER_VCPU ? LookUpShared(SHARED_PER_VCPU, page, vcpu)
                                          : kMonLoaderNoMPN;
}

bool MonLoaderCallout_ConditionHolds() { return false; }
bool MonLoaderCallout_Validate(uint16_t, uint64_t, uint16_t, uint64_t) { return true; }
