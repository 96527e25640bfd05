// What the machine costs the host beside the guest's own memory: its overhead.
//
// Every page of it belongs to one of 157 categories, by index. For each the process keeps what was
// reserved when the machine was admitted and what is in use. The categories of the monitor and the
// sums by group are shared with it. A report goes to the log at power-on, at power-off, when a
// client asks, and every "overheadmem.logperiod" seconds.
//
// Pages have 4,096 bytes. Any thread may call, at any time, also before power-on and after
// power-off; the recursive lock "OvhdMem" guards the accounts. An index beyond the last category is
// accepted and not accounted.
//
// How much is reserved is the overhead model's answer: vmcore/memory/ovhdModel.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

inline constexpr int kOvhdMemCategories = 157;
inline constexpr int kOvhdMemMonitorCategories = 44;  // the first ones

enum OvhdMemCategoryIndex : int {
#define OVHDMEM_CATEGORY(index, name) name = index,
#include "vmcore/memory/ovhdMemCategories.inc"
#undef OVHDMEM_CATEGORY
};

// The numbers are those of the overhead model.
enum class OvhdMemKind : int32_t {
    ProcessLocked = 0,
    Monitor = 1,
    DeviceLocked = 2,
    GuestMemory = 3,
    Heap = 4,
    Static = 5,  // static data and thread stacks
    Text = 6,
};
constexpr uint32_t OvhdMem_KindBit(OvhdMemKind kind) { return 1u << static_cast<int>(kind); }

// The monitor reads and writes these records. All counts are pages.
struct OvhdMemCategory {
    uint32_t reserved;
    uint32_t used;
    uint32_t maxReserved;  // as admitted at power-on
    uint32_t peakUsed;
    char name[36];
    OvhdMemKind kind;
};
static_assert(sizeof(OvhdMemCategory) == 56);

// Names of the groups, which kinds are added up in: paged, nonpaged, excluded, anonymous.
extern const char* const ovhdmemCategoryName[4];

// ---- Accounts ----

void OvhdMem_AllocPages(int category, uint32_t pages);
void OvhdMem_FreePages(int category, uint32_t pages);
void OvhdMem_SetPages(int category, uint32_t pages);  // allocates or frees the difference
uint32_t OvhdMem_GetPagesUsed(int category);
uint32_t OvhdMem_GetPagesReserved(int category);

// Change a reservation and tell the host's virtualization layer the difference.
void OvhdMem_SetPagesReserved(int category, uint32_t pages);
void OvhdMem_AddPagesReserved(int category, uint32_t pages);
// The kind and the reservation that the machine is admitted with.
void OvhdMem_SetInitialReservation(int category, OvhdMemKind kind, uint32_t pages);

// ---- Sums ----

// Every category whose kind is in the mask (OvhdMem_KindBit), from index 0 up, with the lock held.
using OvhdMemVisitor = std::function<void(int index, const OvhdMemCategory& category)>;
void OvhdMem_ForEachCategory(uint32_t kindMask, const OvhdMemVisitor& visitor);

struct OvhdMemTotals {  // pages
    uint32_t paged;
    uint32_t nonpaged;
    uint32_t anonymous;
    uint32_t text;
};
enum class OvhdMemReservation { Current, Maximum };
OvhdMemTotals OvhdMem_Totals(OvhdMemReservation which);

// ---- Reports ----

// Writes the current table to the log between marks with `identifier` (may be null). True.
bool OvhdMem_StatsLog(const char* identifier);

// Some category has used more than its reservation since the machine was admitted; the heap may
// grow tenfold.
bool OvhdMem_LimitsExceeded();
