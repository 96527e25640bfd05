// The accounts of overhead memory and their reports.
//
// While a machine is powered on the monitor's categories and the sums by group live in the area
// shared with it; before and after, the process keeps them itself, so that pages allocated before
// the power-on or freed after the power-off are accounted, too.
#include "vmcore/memory/ovhdMem.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/log/logTogether.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/string/str.h"
#include "lib/vprobe/fire.h"
#include "qev/calls/mainMem.h"
#include "qev/calls/processMemory.h"
#include "qev/main/device/device.h"
#include "qev/main/host/vmmonUser.h"
#include "vmcore/memory/ovhdMemInt.h"
#include "vmcore/memory/ovhdModel.h"
#include "vmcore/sharedArea.h"
#include "zorad/modules/OverheadMem.h"

const char* const ovhdmemCategoryName[4] = {"paged", "nonpaged", "excluded", "anonymous"};

namespace {

constexpr int kGroups = 4;
enum Group : int { Paged = 0, Nonpaged = 1, Excluded = 2, Anonymous = 3 };

constexpr int kSamplePeriodS = 4;

constexpr struct {
    int index;
    const char* name;
} kNames[] = {
#define OVHDMEM_CATEGORY(index, name) {index, #name},
#include "vmcore/memory/ovhdMemCategories.inc"
#undef OVHDMEM_CATEGORY
};
static_assert(std::size(kNames) == kOvhdMemCategories);

struct Accounts {
    OvhdMemCategory categories[kOvhdMemCategories];
    // By group.
    uint32_t used[kGroups];
    uint32_t reserved[kGroups];
    uint32_t maxUsed[kGroups];
    uint32_t maxReserved[kGroups];
};

// Everything here is guarded by the lock "OvhdMem".

Accounts own;
struct {
    OvhdMemCategory* monitorCategories;  // the first 44
    uint32_t* used;
    uint32_t* reserved;
    uint32_t* maxUsed;
    uint32_t* maxReserved;
} live = {own.categories, own.used, own.reserved, own.maxUsed, own.maxReserved};

bool admitted;  // reservations are known
// By group: changes that vmmon has refused. It is asked again with the next one, or its sums
// would fall behind for good.
uint32_t refusedChanges[kGroups];
bool limitsExceeded;
uint32_t numWarnings[kOvhdMemCategories];

struct {
    uint64_t reserved[kOvhdMemCategories];  // sums over all samples
    uint64_t used[kOvhdMemCategories];
    uint32_t count;
    int32_t secondsSinceDump;
    int32_t logPeriodS;  // 0: no samples are taken
} samples;

OverheadMemFields::Reservations published;

Group GroupOf(OvhdMemKind kind) {
    switch (kind) {
        case OvhdMemKind::ProcessLocked:
        case OvhdMemKind::DeviceLocked:
            return Nonpaged;
        case OvhdMemKind::GuestMemory:
        case OvhdMemKind::Text:
            return Excluded;
        case OvhdMemKind::Heap:
        case OvhdMemKind::Static:
            return Paged;
        case OvhdMemKind::Monitor:
            break;
    }
    return Anonymous;
}

OvhdMemCategory* Find(int index) {
    if (index < 0 || index >= kOvhdMemCategories) {
        return nullptr;
    }
    return index < kOvhdMemMonitorCategories ? &live.monitorCategories[index]
                                             : &own.categories[index];
}

// The sums by group, from the categories. Their highest values start again.
void Recount() {
    for (int group = 0; group < kGroups; group++) {
        live.used[group] = 0;
        live.reserved[group] = 0;
    }
    for (int index = 0; index < kOvhdMemCategories; index++) {
        const OvhdMemCategory& category = *Find(index);
        live.used[GroupOf(category.kind)] += category.used;
        live.reserved[GroupOf(category.kind)] += category.reserved;
    }
    std::copy_n(live.used, kGroups, live.maxUsed);
    std::copy_n(live.reserved, kGroups, live.maxReserved);
}

void CheckLimits(int index, const OvhdMemCategory& category) {
    if (!admitted || category.used <= category.reserved) {
        return;
    }
    WarningThrottled(&numWarnings[index], "%s: %s %d > %d\n", "OvhdMemCheckLimits", category.name,
                     category.used, category.reserved);
    if (index != OvhdUser_QevHeap || category.used > uint64_t{10} * category.reserved) {
        limitsExceeded = true;
    }
}

void FireProbe(VProbeStatic probe, const OvhdMemCategory& category, uint32_t pages) {
    VProbe_FireStatic(probe, category.name, category.used, category.reserved, pages);
}

void Alloc(int index, OvhdMemCategory* category, uint32_t pages) {
    FireProbe(VProbeStatic::OvhdMem_AllocPages, *category, pages);
    const Group group = GroupOf(category->kind);
    category->used += pages;
    category->peakUsed = std::max(category->peakUsed, category->used);
    live.used[group] += pages;
    live.maxUsed[group] = std::max(live.maxUsed[group], live.used[group]);
    CheckLimits(index, *category);
}

void Free(OvhdMemCategory* category, uint32_t pages) {
    FireProbe(VProbeStatic::OvhdMem_FreePages, *category, pages);
    category->used -= pages;
    live.used[GroupOf(category->kind)] -= pages;
}

void Readmit(Group group, uint32_t change) {
    refusedChanges[group] += change;
    const auto pages = static_cast<int32_t>(refusedChanges[group]);
    if (VMMon_Readmit(group == Paged ? pages : 0, group == Nonpaged ? pages : 0,
                      group == Anonymous ? pages : 0)) {
        refusedChanges[group] = 0;
    }
}

// ---- Reports ----

enum class Report { AtPowerOn, Current, Final };

class Table {
  public:
    Table() {
        for (int index = 0; index < kOvhdMemCategories; index++) {
            accounts_.categories[index] = *Find(index);
        }
        std::copy_n(live.maxUsed, kGroups, accounts_.maxUsed);
        std::copy_n(live.maxReserved, kGroups, accounts_.maxReserved);
    }

    void LogGroup(Group group) const {
        constexpr int kNameWidth = 36;
        constexpr int kTotalWidth = 30;
        const LogTogether together;
        Log("        %-*s %s\n", kNameWidth, "", "         reserved      |          used");
        Log("OvhdMem %-*s %s\n", kNameWidth, ovhdmemCategoryName[group],
            "     cur    max    avg |    cur    max    avg");
        uint64_t reserved = 0;
        uint64_t maxReserved = 0;
        uint64_t reservedSamples = 0;
        uint64_t used = 0;
        uint64_t peakUsed = 0;
        uint64_t usedSamples = 0;
        for (int index = 0; index < kOvhdMemCategories; index++) {
            const OvhdMemCategory& category = accounts_.categories[index];
            if (GroupOf(category.kind) != group) {
                continue;
            }
            Log("OvhdMem %-*s:  %6u %6u %6s | %6s %6s %6s\n", kNameWidth, category.name,
                category.reserved, category.maxReserved, Average(samples.reserved[index]).c_str(),
                Number(category.used).c_str(), Number(category.peakUsed).c_str(),
                Average(samples.used[index]).c_str());
            reserved += category.reserved;
            maxReserved += category.maxReserved;
            reservedSamples += samples.reserved[index];
            used += category.used;
            peakUsed += category.peakUsed;
            usedSamples += samples.used[index];
        }
        const bool counts = group != Excluded;
        Log("OvhdMem Total %-*s:  %6u %6u %6s | %6s %6s %6s\n", kTotalWidth,
            ovhdmemCategoryName[group], static_cast<uint32_t>(reserved),
            static_cast<uint32_t>(maxReserved), Average(reservedSamples).c_str(),
            counts ? Number(used).c_str() : "-", counts ? Number(peakUsed).c_str() : "-",
            counts ? Average(usedSamples).c_str() : "-");
        Log("OvhdMem %-*s:         %6u        |        %6s\n\n", kNameWidth, "Actual maximum",
            accounts_.maxReserved[group], counts ? Number(accounts_.maxUsed[group]).c_str() : "-");
    }

  private:
    static std::string Number(uint64_t pages) {
        return Str_AsprintfOrPanic("%6u", static_cast<uint32_t>(pages));
    }
    static std::string Average(uint64_t sum) {
        return samples.count == 0 ? "-" : Number(sum / samples.count);
    }

    Accounts accounts_;
};

// With the lock held.
void LogReport(Report report) {
    Log("\nOvhdMem: %s Overheads\n", report == Report::AtPowerOn ? "Static (Power On)"
                                     : report == Report::Final   ? "Final (Power Off)"
                                                                 : "Current");
    const Table table;
    for (Group group : {Excluded, Paged, Nonpaged, Anonymous}) {
        table.LogGroup(group);
    }
    const bool atPowerOn = report == Report::AtPowerOn;
    const OvhdMemTotals totals =
        OvhdMem_Totals(atPowerOn ? OvhdMemReservation::Current : OvhdMemReservation::Maximum);
    OvhdMemLogTotals(atPowerOn ? "Precise Reservation" : "Maximum Reservation", totals);
    (atPowerOn ? published.precise.inPages : published.maximum.inPages) = {
        .paged = static_cast<int32_t>(totals.paged),
        .nonPaged = static_cast<int32_t>(totals.nonpaged + totals.anonymous)};
}

void Sample(void*) {
    {
        const RecLockScope scope(OvhdMemLock());
        for (int index = 0; index < kOvhdMemCategories; index++) {
            samples.reserved[index] += Find(index)->reserved;
            samples.used[index] += Find(index)->used;
        }
        samples.count++;
        samples.secondsSinceDump += kSamplePeriodS;
        if (samples.secondsSinceDump < samples.logPeriodS) {
            return;
        }
        samples.secondsSinceDump = 0;
        LogReport(Report::Current);
    }
    OvhdMemPublish();
}

// ---- Power-on and power-off ----

// The area shared with the monitor is about to go.
void PowerOff(Device* device) {
    {
        const RecLockScope scope(OvhdMemLock());
        std::copy_n(live.monitorCategories, kOvhdMemMonitorCategories, own.categories);
        live = {own.categories, own.used, own.reserved, own.maxUsed, own.maxReserved};
        admitted = false;
        Recount();
    }
    OvhdMemConfig_Stop();
    Device_DefaultPowerOff(device);
}

const DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
};

uint32_t* ShareSums(const char* name) {
    return static_cast<uint32_t*>(SharedArea_GetPerVM(name, kGroups * sizeof(uint32_t)));
}

void FieldsGet(Device*, OverheadMemFields* fields) {
    fields->configEntries.clear();
    for (auto& [key, value] : OvhdMemGetFields()) {
        fields->configEntries.push_back({std::move(key), std::move(value)});
    }
    const RecLockScope scope(OvhdMemLock());
    fields->reservation = published;
}

bool PowerOnEarly() { return true; }

// Pages that are in use already stay accounted.
bool PowerOn() {
    Device* device = new Device("OverheadMem", &kDeviceOps);
    device->zoradClass = OverheadMem_GetZoradClass();
    Device_Register(device);
    {
        const RecLockScope scope(OvhdMemLock());
        live.monitorCategories = static_cast<OvhdMemCategory*>(SharedArea_GetPerVM(
            "ovhdmemAnon", kOvhdMemMonitorCategories * sizeof(OvhdMemCategory)));
        live.used = ShareSums("ovhdmemUsedByCategory");
        live.reserved = ShareSums("ovhdmemRsvdByCategory");
        live.maxUsed = ShareSums("ovhdmemMaxUsedByCategory");
        live.maxReserved = ShareSums("ovhdmemMaxRsvdByCategory");
        for (const auto& row : kNames) {
            const uint32_t used = own.categories[row.index].used;
            OvhdMemCategory* category = Find(row.index);
            *category = {};
            category->used = used;
            category->peakUsed = used;
            Str_Strcpy(category->name, row.name, sizeof category->name);
        }
        Recount();
        admitted = false;
        limitsExceeded = false;
        std::fill(std::begin(numWarnings), std::end(numWarnings), 0);
        samples = {};
        published = {};
    }
    OvhdMemConfig_Start();
    OvhdMemPublish();
    return true;
}

bool PowerOnLate() {
    const int32_t logPeriodS = std::max(0, ConfigDB_GetInt32(0, "overheadmem.logperiod"));
    {
        const RecLockScope scope(OvhdMemLock());
        samples.logPeriodS = logPeriodS;
        LogReport(Report::AtPowerOn);
    }
    OvhdMemPublish();
    if (logPeriodS != 0) {
        Poll_CallbackRTime(Sample, nullptr, kSamplePeriodS * 1'000'000, true, nullptr);
    }
    OvhdMemSizeCheckStart();
    return true;
}

void PowerOffLate(Device*) {
    OvhdMemSizeCheckStop();
    if (samples.logPeriodS != 0) {
        Poll_CallbackRemoveRTime(Sample, nullptr, true);
    }
    {
        const RecLockScope scope(OvhdMemLock());
        LogReport(Report::Final);
    }
    OvhdMemPublish();
}

}  // namespace

MXUserRecLock* OvhdMemLock() {
    static MXUserRecLock* lock;
    return MXUser_GetOrCreateRecLock(&lock, "OvhdMem", 0xff000001);
}

// ---- Accounts ----

void OvhdMem_AllocPages(int category, uint32_t pages) {
    const RecLockScope scope(OvhdMemLock());
    if (OvhdMemCategory* record = Find(category)) {
        Alloc(category, record, pages);
    }
}

void OvhdMem_FreePages(int category, uint32_t pages) {
    const RecLockScope scope(OvhdMemLock());
    if (OvhdMemCategory* record = Find(category)) {
        Free(record, pages);
    }
}

void OvhdMem_SetPages(int category, uint32_t pages) {
    const RecLockScope scope(OvhdMemLock());
    OvhdMemCategory* record = Find(category);
    if (record == nullptr) {
        return;
    }
    if (pages > record->used) {
        Alloc(category, record, pages - record->used);
    } else if (pages < record->used) {
        Free(record, record->used - pages);
    }
}

uint32_t OvhdMem_GetPagesUsed(int category) {
    const RecLockScope scope(OvhdMemLock());
    const OvhdMemCategory* record = Find(category);
    return record == nullptr ? 0 : record->used;
}

uint32_t OvhdMem_GetPagesReserved(int category) {
    const RecLockScope scope(OvhdMemLock());
    const OvhdMemCategory* record = Find(category);
    return record == nullptr ? 0 : record->reserved;
}

void OvhdMem_SetPagesReserved(int category, uint32_t pages) {
    const RecLockScope scope(OvhdMemLock());
    if (OvhdMemCategory* record = Find(category)) {
        const Group group = GroupOf(record->kind);
        const uint32_t change = pages - record->reserved;
        record->reserved = pages;
        live.reserved[group] += change;
        Readmit(group, change);
    }
}

void OvhdMem_AddPagesReserved(int category, uint32_t pages) {
    const RecLockScope scope(OvhdMemLock());
    OvhdMem_SetPagesReserved(category, OvhdMem_GetPagesReserved(category) + pages);
}

void OvhdMem_SetInitialReservation(int category, OvhdMemKind kind, uint32_t pages) {
    const RecLockScope scope(OvhdMemLock());
    if (OvhdMemCategory* record = Find(category)) {
        record->kind = kind;
        record->reserved = pages;
        record->maxReserved = pages;
        Recount();
        admitted = true;
        std::fill(std::begin(refusedChanges), std::end(refusedChanges), 0);
        CheckLimits(category, *record);
    }
}

// ---- Sums ----

void OvhdMem_ForEachCategory(uint32_t kindMask, const OvhdMemVisitor& visitor) {
    const RecLockScope scope(OvhdMemLock());
    for (int index = 0; index < kOvhdMemCategories; index++) {
        const OvhdMemCategory& category = *Find(index);
        if ((kindMask & OvhdMem_KindBit(category.kind)) != 0) {
            visitor(index, category);
        }
    }
}

OvhdMemTotals OvhdMem_Totals(OvhdMemReservation which) {
    const auto sum = [which](uint32_t kindMask) {
        uint32_t pages = 0;
        OvhdMem_ForEachCategory(kindMask, [&](int, const OvhdMemCategory& category) {
            pages +=
                which == OvhdMemReservation::Maximum ? category.maxReserved : category.reserved;
        });
        return pages;
    };
    const RecLockScope scope(OvhdMemLock());
    return {
        .paged = sum(OvhdMem_KindBit(OvhdMemKind::Heap) | OvhdMem_KindBit(OvhdMemKind::Static)),
        .nonpaged = sum(OvhdMem_KindBit(OvhdMemKind::ProcessLocked) |
                        OvhdMem_KindBit(OvhdMemKind::DeviceLocked)),
        .anonymous = sum(OvhdMem_KindBit(OvhdMemKind::Monitor)),
        .text = sum(OvhdMem_KindBit(OvhdMemKind::Text)),
    };
}

bool OvhdMem_LimitsExceeded() {
    const RecLockScope scope(OvhdMemLock());
    return limitsExceeded;
}

// ---- Reports ----

bool OvhdMem_StatsLog(const char* identifier) {
    if (identifier == nullptr) {
        identifier = "on demand";
    }
    {
        const RecLockScope scope(OvhdMemLock());
        Log("OvhdMem: begin stats dump %s\n", identifier);
        LogReport(Report::Current);
        Log("OvhdMem: end stats dump %s\n", identifier);
    }
    OvhdMemPublish();
    return true;
}

void OvhdMemLogTotals(const char* label, const OvhdMemTotals& totals) {
    Log("VMMEM: %-19s: %dMB (MainMem=%dMB)\n", label,
        (totals.paged + totals.nonpaged + totals.anonymous) / 256, MainMem_GetSizeMB());
}

void OvhdMemPublish() { OverheadMem_Publish(); }

const ZoradVTable_OverheadMem _zoradvtable_OverheadMem = {
    .fieldsGet = FieldsGet,
    .OverheadMemStatsLog = {.sync =
                                [](Device*, const std::optional<std::string>& identifier) {
                                    return OvhdMem_StatsLog(identifier ? identifier->c_str()
                                                                       : nullptr);
                                }},
};

POWERON_ROW(19, "OvhdMemEarly", PowerOnEarly, nullptr);
POWERON_ROW(25, "OvhdMem", PowerOn, nullptr);
POWERON_ROW(173, "OvhdMemLate", PowerOnLate, PowerOffLate);

void OvhdMem_ChargeDiskLib(int64_t bytes) {
    if (bytes > 0) {
        OvhdMem_AllocPages(OvhdUser_DiskLibMemUsed, (bytes + kPageSize - 1) / kPageSize);
    } else if (bytes < 0) {
        OvhdMem_FreePages(OvhdUser_DiskLibMemUsed, (kPageSize - 1 - bytes) / kPageSize);
    }
}
