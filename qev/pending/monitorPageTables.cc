// The monitor's address space: there is none.
#include "vmcore/qev/main/monitorPageTables.h"

#include "qev/pending/pending.h"

// Maps nothing, yet returns the address count pages further on, so a caller can still place ranges
// in a row.
PENDING std::byte* MonitorPT_MapRange(int, uint64_t, uint64_t count, MonitorAccess, MonitorCode,
                                      std::byte* address) {
    return address + count * kMonitorPageSize;
}
PENDING void* Monitor_GetVCPUExtraPage(int) { return nullptr; }
