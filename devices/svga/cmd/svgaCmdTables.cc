// 3D commands: the guest's tables of objects, its memory objects and the GART, and values that it
// waits for in its memory.
#include <algorithm>
#include <cstring>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/dx/svgaDX.h"
#include "devices/svga/memory/svgaGart.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svgaVA.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/svgaShared.h"
#include "lib/misc/page.h"

namespace {

// A 64-bit field of a command, which is aligned to 32 bits.
struct Wide {
    uint32_t low, high;
    uint64_t Value() const { return uint64_t{high} << 32 | low; }
};

// ---- Tables ------------------------------------------------------------------------------------

struct OTable {
    uint32_t type;
    Wide base;
    uint32_t sizeInBytes;
    uint32_t validSizeInBytes;  // entries beyond it are made free
    uint32_t format;
};

bool IsTypeOffered(uint32_t type) {
    switch (type) {
        case SVGA_OTABLE_DXCONTEXT:
            return svgaUser.shared->Has(SVGA_CAP_DX);
        case SVGA_OTABLE_VADECODER:
        case SVGA_OTABLE_VAPROCESSOR:
            return SVGAVA_IsEnabled();
        default:
            return type < kSVGAOTables;
    }
}

SVGACmdStatus SetTable(const OTable& c, bool isGrown) {
    if (!SVGAFence_WaitAll()) {
        return SVGACmdStatus::Retry;
    }
    if (!IsTypeOffered(c.type) ||
        !SVGAOTable_ValidateBase(c.type, c.base.Value(), c.sizeInBytes, c.format) ||
        c.validSizeInBytes % SVGA3dOTable_EntrySize(c.type) != 0 ||
        c.validSizeInBytes > c.sizeInBytes) {
        return SVGACmdStatus::Refused;
    }
    const auto type = static_cast<SVGAOTableType>(c.type);
    if (isGrown) {
        // The guest has copied all entries, so nothing that is cached changes.
        if (c.validSizeInBytes != SVGAOTable_Get(type).sizeInBytes) {
            return SVGACmdStatus::Refused;
        }
    } else {
        SVGA3d_InvalidateAll();
    }
    SVGAOTable_Set(type, c.base.Value(), c.sizeInBytes, c.format);
    const uint32_t numEntries = SVGAOTable_Get(type).numEntries;
    for (uint32_t id = c.validSizeInBytes / SVGA3dOTable_EntrySize(type); id < numEntries; id++) {
        if (!SVGAOTable_InitEntry(type, id)) {
            return SVGACmdStatus::Refused;
        }
    }
    if (type == SVGA_OTABLE_SCREENTARGET) {
        SVGAScreen_TargetTableChanged();
    }
    return SVGACmdStatus::Done;
}

SVGACmdStatus SetOTable64(const OTable& c) { return SetTable(c, false); }
SVGACmdStatus GrowOTable(const OTable& c) { return SetTable(c, true); }

struct OTable32 {
    uint32_t type, base, sizeInBytes, validSizeInBytes, format;
};
SVGACmdStatus SetOTable(const OTable32& c) {
    return SetTable({c.type, {c.base, 0}, c.sizeInBytes, c.validSizeInBytes, c.format}, false);
}

struct OTableType {
    uint32_t type;
};
SVGACmdStatus ReadbackOTable(const OTableType& c) {
    if (c.type >= kSVGAOTables || !SVGAOTable_Get(static_cast<SVGAOTableType>(c.type)).IsSet()) {
        return SVGACmdStatus::Refused;
    }
    SVGAOTable_FlushEntries(static_cast<SVGAOTableType>(c.type));
    return SVGACmdStatus::Done;
}

// The guest has no use for what the adapter has cached of an object.
enum HintType : uint32_t { DROP_OBJECT = 2, DROP_DX_OBJECT = 4 };
struct Hint {
    uint32_t type;
};
SVGACmdStatus TakeHint(const Hint& c, std::span<const uint32_t> more) {
    if (c.type == DROP_OBJECT && more.size() >= 2) {
        SVGAOTable_Invalidate(more[0], more[1]);
    } else if (c.type == DROP_DX_OBJECT && more.size() >= 3) {
        SVGADX_InvalidateObject(more[0], more[1], more[2]);
    }
    return SVGACmdStatus::Done;
}

// ---- Memory objects ----------------------------------------------------------------------------

struct Mob64 {
    uint32_t mobid;
    uint32_t format;
    Wide base;
    uint32_t sizeInBytes;

    SVGAMobEntry Entry() const { return SVGAMobEntry::Make(format, sizeInBytes, base.Value()); }
};

bool IsDefined(uint32_t mobid) {
    const std::optional entry = SVGAOTable_GetEntry<SVGAMobEntry>(mobid);
    return entry && entry->IsDefined();
}

SVGACmdStatus DefineMob64(const Mob64& c) {
    const std::optional old = SVGAOTable_GetEntry<SVGAMobEntry>(c.mobid);
    return SVGACmd_DoneIf(SVGAMob_ValidateEntry(c.mobid, c.Entry(), SVGAMobEmpty::Allow) && old &&
                          !old->IsDefined() && SVGAOTable_SetEntry(c.mobid, c.Entry()));
}

struct Mob {
    uint32_t mobid, format, base, sizeInBytes;
};
SVGACmdStatus DefineMob(const Mob& c) {
    return DefineMob64({c.mobid, c.format, {c.base, 0}, c.sizeInBytes});
}

SVGACmdStatus RedefineMob(const Mob64& c) {
    if (!SVGAFence_WaitAll()) {
        return SVGACmdStatus::Retry;
    }
    if (!SVGAMob_ValidateEntry(c.mobid, c.Entry(), SVGAMobEmpty::Allow) || !IsDefined(c.mobid)) {
        return SVGACmdStatus::Refused;
    }
    SVGAMob_Evict(c.mobid);
    return SVGACmd_DoneIf(SVGAOTable_SetEntry(c.mobid, c.Entry()));
}

struct MobId {
    uint32_t mobid;
};
SVGACmdStatus DestroyMob(const MobId& c) {
    SVGAMob_Evict(c.mobid);
    return SVGACmd_DoneIf(IsDefined(c.mobid) && SVGAOTable_InitEntry(SVGA_OTABLE_MOB, c.mobid));
}

SVGACmdStatus DropMobMapping(const MobId& c) {
    if (!SVGAFence_WaitAll()) {
        return SVGACmdStatus::Retry;
    }
    return SVGACmd_DoneIf(SVGAMob_Evict(c.mobid) || IsDefined(c.mobid));
}

// ---- The GART ----------------------------------------------------------------------------------

// The guest's processors see the change before the next command runs.
SVGACmdStatus FinishGartChange() {
    SVGAFence_WaitToken(SVGAFence_AddMonitorSync());
    return SVGACmdStatus::Done;
}

struct GartMob {
    uint32_t mobid;
    uint32_t reserved;
    uint32_t keepsContents;
};
SVGACmdStatus EnableGart(const GartMob& c) {
    if (c.reserved != 0 || c.keepsContents > 1 || SVGA3d_HasGart()) {
        return SVGACmdStatus::Refused;
    }
    {
        const SVGAMobMapping mob = SVGAMob_Map(c.mobid, SVGA_MOB_READ_WRITE);
        if (!mob || mob.Size() / sizeof(uint64_t) > SVGAGart_GetMaxPages()) {
            return SVGACmdStatus::Refused;
        }
        if (c.keepsContents == 0) {
            memset(mob.Data(), 0xFF, mob.Size() & -sizeof(uint64_t));  // kSVGAGartNoPage
        }
    }
    SVGAGart_Enable(c.mobid);
    return FinishGartChange();
}

struct Nothing {};
SVGACmdStatus DisableGart(const Nothing&) {
    if (!SVGA3d_HasGart()) {
        return SVGACmdStatus::Refused;
    }
    SVGAGart_Disable();
    return FinishGartChange();
}

// A run of places in the GART. False when it hasn't all of them.
bool MapPlaces(uint32_t offset, uint64_t count, SVGAMobMapping* mapping) {
    const uint64_t first = offset / kPageSize;
    *mapping = SVGAMob_Map(SVGAGart_GetMob(), SVGA_MOB_READ_WRITE);
    if (offset % kPageSize != 0 || !*mapping ||
        first + count > mapping->Size() / sizeof(uint64_t)) {
        return false;
    }
    mapping->Narrow(static_cast<uint32_t>(first * sizeof(uint64_t)),
                    static_cast<uint32_t>(count * sizeof(uint64_t)));
    return true;
}

struct MobIntoGart {
    uint32_t mobid;
    uint32_t offset;
};
SVGACmdStatus MapMobIntoGart(const MobIntoGart& c) {
    const std::vector<uint64_t> pages = SVGAMob_GetPPNList(c.mobid);
    SVGAMobMapping places;
    if (pages.empty() || !MapPlaces(c.offset, pages.size(), &places)) {
        return SVGACmdStatus::Refused;
    }
    for (size_t i = 0; i < pages.size(); i++) {
        uint8_t* const place = places.Data() + i * sizeof(uint64_t);
        uint64_t old;
        memcpy(&old, place, sizeof old);
        if (old != kSVGAGartNoPage) {
            return SVGACmdStatus::Refused;
        }
        memcpy(place, &pages[i], sizeof pages[i]);
    }
    places.Unmap();
    SVGAGart_Remap();
    return FinishGartChange();
}

struct GartRange {
    uint32_t offset;
    uint32_t numPages;
};
SVGACmdStatus UnmapGartRange(const GartRange& c) {
    SVGAMobMapping places;
    if (c.numPages > SVGAGart_GetMaxPages() || !MapPlaces(c.offset, c.numPages, &places)) {
        return SVGACmdStatus::Refused;
    }
    memset(places.Data(), 0xFF, places.Size());  // kSVGAGartNoPage
    places.Unmap();
    SVGAGart_Remap();
    return FinishGartChange();
}

// ---- Values ------------------------------------------------------------------------------------

SVGACmdStatus WriteWhenDone(uint32_t mobid, uint32_t offset, uint64_t value, uint32_t length) {
    if (mobid == kSVGA3dNoId || !SVGAMob_CoversRange(mobid, offset, length)) {
        return SVGACmdStatus::Refused;
    }
    SVGAMob_WriteWhenDone(mobid, offset, value, length);
    return SVGACmdStatus::Done;
}

struct Write32 {
    uint32_t value, mobid, offset;
};
SVGACmdStatus WriteValue32(const Write32& c) {
    return WriteWhenDone(c.mobid, c.offset, c.value, sizeof(uint32_t));
}

struct Write64 {
    Wide value;
    uint32_t mobid, offset;
};
SVGACmdStatus WriteValue64(const Write64& c) {
    return WriteWhenDone(c.mobid, c.offset, c.value.Value(), sizeof(uint64_t));
}

SVGACmdStatus DoNothing(const Nothing&, std::span<const uint32_t>) { return SVGACmdStatus::Done; }

// ---- The table ---------------------------------------------------------------------------------

using Needs = SVGACmdNeeds;

constexpr SVGACmdRow kRows[] = {
    SVGACmd_ExactRow<SetOTable>(SVGA_CMD_SET_OTABLE, Needs::GuestBacked),
    SVGACmd_ExactRow<ReadbackOTable>(SVGA_CMD_READBACK_OTABLE, Needs::GuestBacked),
    SVGACmd_ExactRow<DefineMob>(SVGA_CMD_DEFINE_MOB, Needs::GuestBacked),
    SVGACmd_ExactRow<DestroyMob>(SVGA_CMD_DESTROY_MOB, Needs::GuestBacked),
    SVGACmd_ExactRow<DropMobMapping>(SVGA_CMD_DROP_MOB_MAPPING, Needs::GuestBacked),
    SVGACmd_ExactRow<SetOTable64>(SVGA_CMD_SET_OTABLE_64, Needs::GuestBacked),
    SVGACmd_Row<DoNothing>(SVGA_CMD_NOP_3D, Needs::Nothing),
    SVGACmd_ExactRow<EnableGart>(SVGA_CMD_ENABLE_GART, Needs::GuestBacked),
    SVGACmd_ExactRow<DisableGart>(SVGA_CMD_DISABLE_GART, Needs::GuestBacked),
    SVGACmd_ExactRow<MapMobIntoGart>(SVGA_CMD_MAP_INTO_GART, Needs::GuestBacked),
    SVGACmd_ExactRow<UnmapGartRange>(SVGA_CMD_UNMAP_FROM_GART, Needs::GuestBacked),
    SVGACmd_ExactRow<WriteValue32>(SVGA_CMD_WRITE_VALUE_32, Needs::GuestBacked),
    SVGACmd_ExactRow<DefineMob64>(SVGA_CMD_DEFINE_MOB_64, Needs::GuestBacked),
    SVGACmd_ExactRow<RedefineMob>(SVGA_CMD_REDEFINE_MOB, Needs::DX),
    {.id = SVGA_CMD_REFUSED,
     .needs = Needs::GuestBacked,
     .fixedWords = 0,
     .countMore = nullptr,
     .run = nullptr},
    SVGACmd_ExactRow<WriteValue64>(SVGA_CMD_WRITE_VALUE_64, Needs::DX),
    SVGACmd_Row<TakeHint>(SVGA_CMD_TAKE_HINT, Needs::DX),
    SVGACmd_ExactRow<GrowOTable>(SVGA_CMD_GROW_OTABLE, Needs::GrowOTable),
};
const SVGACmdRows rows(kRows);

}  // namespace
