// The hand-over of the monitor's image to vmmon.
#include <algorithm>
#include <cstddef>
#include <span>
#include <vector>

#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "qev/main/host/executableSections.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/vm.h"
#include "vmcore/loader/monLoader.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr uint64_t kPagesPerTable = 512;

// The monitor's file up to the modules, which only the process needs. Empty when it can't be read
// or isn't complete.
std::string ReadMonitorBlob() {
    const int64_t end = VMLoader_FindBlobSection("vmmmods");
    if (end < 0 || VMLoader_FindBlobSection(".monLoaderHeader") < 0) {
        return {};
    }
    std::optional<std::string> bytes = VMLoader_LoadSection("vmmblob");
    if (!bytes || bytes->size() < static_cast<uint64_t>(end)) {
        Warning("Failed to load VMM blob from QEV binary\n");
        return {};
    }
    bytes->resize(static_cast<size_t>(end));
    return *std::move(bytes);
}

// The loader fills page tables, but makes none.
void MakePageTables(std::span<const MonLoaderEntry> entries) {
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        for (const MonLoaderEntry& entry : entries) {
            if (entry.type == MONLOADER_PAGE_TABLES || (entry.firstVCPUOnly != 0 && vcpu != 0)) {
                continue;
            }
            const uint64_t end = entry.firstPage + entry.numPages;
            for (uint64_t page = entry.firstPage / kPagesPerTable * kPagesPerTable; page < end;
                 page += kPagesPerTable) {
                MonitorPT_EnsurePageTable(vcpu, page);
            }
        }
    }
}

std::span<const std::byte> AreaOf(SharedAreaClass which) {
    const SharedAreaClassInfo info = SharedArea_GetClassInfo(which);
    return {static_cast<const std::byte*>(info.firstCopy),
            uint64_t{info.pagesPerCopy} * info.numCopies * kPageSize};
}

}  // namespace

bool Monitor_LoadBootstrap() {
    std::string blob = ReadMonitorBlob();
    if (blob.size() < kPageSize) {
        return false;
    }
    const auto headerOffset = static_cast<size_t>(VMLoader_FindBlobSection(".monLoaderHeader"));
    if (headerOffset >= blob.size()) {
        return false;
    }
    const auto header = std::as_writable_bytes(std::span(blob)).subspan(headerOffset);
    const std::span<MonLoaderEntry> entries = MonLoader_GetEntries(header);
    MakePageTables(entries);
    MonLoaderFailure failure;
    if (const MonLoaderStatus status = MonLoader_Run(header, theCurrentVM->numVCPUs, &failure);
        status != MONLOADER_OK) {
        Warning("VMLoader: error %d at entry %d of virtual CPU %d.\n", status, failure.entry,
                failure.vcpu);
        return false;
    }
    for (MonLoaderEntry& entry : entries) {
        entry.pagesDone = 0;
    }
    std::vector<uint64_t> roots;
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        roots.push_back(reinterpret_cast<uintptr_t>(Monitor_GetRootPage(vcpu)));
    }
    return VMMon_InitVM(blob, static_cast<uint32_t>(headerOffset), roots, AreaOf(SHARED_PER_VM_QEV),
                        AreaOf(SHARED_PER_VCPU_QEV));
}
