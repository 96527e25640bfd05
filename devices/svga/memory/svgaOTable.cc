#include "devices/svga/memory/svgaOTable.h"

#include <array>
#include <cstring>

#include "devices/svga/dx/svgaDXContext.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/objects/svgaVA.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/svgaShared.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr uint32_t kMaxDXContexts = 0xFFFF;
constexpr uint64_t kMaxPages = 1024;  // a page of 32-bit page numbers
constexpr uint64_t kMaxPages64 = 512;

std::array<SVGAOTable, kSVGAOTables> tables;

// The guest-physical address of an entry; nothing where there can't be one.
std::optional<uint64_t> Locate(const SVGAOTable& table, uint32_t id, uint32_t entryBytes) {
    const uint64_t offset = uint64_t{id} * entryBytes;
    const uint64_t base = table.base << kPageShift;
    uint64_t page = 0;
    switch (table.format) {
        case SVGA_MOB_PT_0:
        case SVGA_MOB_PT64_0:
        case SVGA_MOB_RANGE:
            return base + offset;
        case SVGA_MOB_PT_1:
            PhysMem_Read(base + offset / kPageSize * sizeof(uint32_t), &page, sizeof(uint32_t), 0,
                         svgaUser.requester);
            break;
        case SVGA_MOB_PT64_1:
            PhysMem_Read(base + offset / kPageSize * sizeof(uint64_t), &page, sizeof(uint64_t), 0,
                         svgaUser.requester);
            break;
        default:
            NOT_REACHED();
    }
    if (page > UINT32_MAX) {
        return {};
    }
    return (page << kPageShift) + offset % kPageSize;
}

enum class Direction { Read, Write };

// Copies an entry from or to its table.
bool Move(SVGAOTableType type, uint32_t id, Direction direction, uint8_t* entry, size_t bytes) {
    const SVGAOTable& table = tables[type];
    VERIFY(bytes == SVGA3dOTable_EntrySize(type));
    if (!table.IsSet() || id >= table.numEntries) {
        return false;
    }
    if (table.format == SVGA_MOB_HOST) {
        auto* const place = reinterpret_cast<uint8_t*>(table.base) + size_t{id} * bytes;
        direction == Direction::Read ? memcpy(entry, place, bytes) : memcpy(place, entry, bytes);
        return true;
    }
    const std::optional<uint64_t> address = Locate(table, id, static_cast<uint32_t>(bytes));
    if (!address || !PhysMem_IsValidRange(*address, bytes)) {
        return false;
    }
    if (direction == Direction::Read) {
        PhysMem_Read(*address, entry, bytes, 0, svgaUser.requester);
    } else {
        PhysMem_Write(*address, entry, bytes, 0, svgaUser.requester);
    }
    return true;
}

// A surface whose entry is out of date, or null.
SVGASurface* GetStale(uint32_t sid) {
    SVGASurface* const surface = SVGASurface_Lookup(sid);
    return surface != nullptr && (surface->state & SVGA_SURFACE_ENTRY_STALE) != 0 ? surface
                                                                                  : nullptr;
}

void WriteStale(SVGASurface* surface) {
    (void)SVGAOTable_SetEntry(surface->sid, SVGASurface_GetDesc(*surface));
}

template <typename Entry>
bool Init(SVGAOTableType type, uint32_t id) {
    const Entry entry;
    return SVGAOTable_WriteEntry(type, id,
                                 {reinterpret_cast<const uint8_t*>(&entry), sizeof entry});
}

}  // namespace

// ---- Entries -----------------------------------------------------------------------------------

bool SVGAOTable_ReadEntry(SVGAOTableType type, uint32_t id, std::span<uint8_t> entry) {
    if (type == SVGA_OTABLE_SURFACE) {
        if (SVGASurface* const surface = GetStale(id)) {
            WriteStale(surface);
        }
    }
    return Move(type, id, Direction::Read, entry.data(), entry.size());
}

bool SVGAOTable_WriteEntry(SVGAOTableType type, uint32_t id, std::span<const uint8_t> entry) {
    if (type == SVGA_OTABLE_SURFACE) {
        if (SVGASurface* const surface = GetStale(id)) {
            surface->state &= ~uint32_t{SVGA_SURFACE_ENTRY_STALE};
        }
    }
    return Move(type, id, Direction::Write, const_cast<uint8_t*>(entry.data()), entry.size());
}

bool SVGAOTable_InitEntry(SVGAOTableType type, uint32_t id) {
    switch (type) {
        case SVGA_OTABLE_MOB:
            return Init<SVGAMobEntry>(type, id);
        case SVGA_OTABLE_SURFACE:
            return Init<SVGASurfaceEntry>(type, id);
        case SVGA_OTABLE_CONTEXT:
            return Init<SVGAContextEntry>(type, id);
        case SVGA_OTABLE_SHADER:
            return Init<SVGAShaderEntry>(type, id);
        case SVGA_OTABLE_SCREENTARGET:
            return Init<SVGAScreenTarget>(type, id);
        case SVGA_OTABLE_DXCONTEXT:
            return Init<SVGADXContextEntry>(type, id);
        case SVGA_OTABLE_VADECODER:
            return Init<SVGAVADecoderEntry>(type, id);
        case SVGA_OTABLE_VAPROCESSOR:
            return Init<SVGAVAProcessorEntry>(type, id);
    }
    NOT_REACHED();
}

void SVGAOTable_FlushEntries(SVGAOTableType type) {
    if (type != SVGA_OTABLE_SURFACE) {
        return;  // the others are written at once
    }
    const SVGAObjectTable<SVGASurface>& surfaces = SVGASurface_GetAll();
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(surfaces);
    while (SVGASurface* const surface = SVGAObjectTable_IterNext(surfaces, &iter)) {
        if ((surface->state & SVGA_SURFACE_ENTRY_STALE) != 0) {
            WriteStale(surface);
        }
    }
}

void SVGAOTable_FlushAllEntries() {
    for (uint32_t type = 0; type < kSVGAOTables; type++) {
        SVGAOTable_FlushEntries(static_cast<SVGAOTableType>(type));
    }
}

void SVGAOTable_Invalidate(uint32_t type, uint32_t id) {
    if (id == kSVGA3dNoId) {
        return;
    }
    switch (type) {
        case SVGA_OTABLE_MOB:
            SVGAMob_Evict(id);
            return;
        case SVGA_OTABLE_SURFACE:
            return SVGASurface_Evict(id);
        case SVGA_OTABLE_CONTEXT:
            if (SVGA3dContext_Lookup(id) != nullptr) {
                SVGA3dContext_SaveAndDestroy(id);
            }
            return;
        case SVGA_OTABLE_SHADER:
            if (SVGA3dShader* const shader = SVGA3dShader_Lookup(id)) {
                SVGA3dShader_Destroy(shader, SVGA3dUnbind::No);
            }
            return;
        case SVGA_OTABLE_DXCONTEXT:
            return SVGADXContext_Evict(id);
        case SVGA_OTABLE_VADECODER:
            return SVGAVA_DestroyDecoder(id);
        case SVGA_OTABLE_VAPROCESSOR:
            return SVGAVA_DestroyProcessor(id);
        default:
            return;
    }
}

// ---- Tables ------------------------------------------------------------------------------------

void SVGAOTable_Reset() { tables = {}; }

const SVGAOTable& SVGAOTable_Get(SVGAOTableType type) { return tables[type]; }

bool SVGAOTable_ValidateBase(uint32_t type, uint64_t base, uint64_t sizeInBytes, uint32_t format) {
    if (type >= kSVGAOTables || base > UINT32_MAX) {
        return false;
    }
    if (format == SVGA_MOB_NONE) {
        return base == 0 && sizeInBytes == 0;
    }
    const uint32_t entryBytes = SVGA3dOTable_EntrySize(type);
    if (base == 0 || sizeInBytes == 0 || sizeInBytes > UINT32_MAX ||
        sizeInBytes % entryBytes != 0 ||
        (type == SVGA_OTABLE_DXCONTEXT && sizeInBytes / entryBytes > kMaxDXContexts)) {
        return false;
    }
    const uint64_t numPages = (sizeInBytes + kPageSize - 1) >> kPageShift;
    const uint64_t address = base << kPageShift;
    switch (format) {
        case SVGA_MOB_PT_0:
        case SVGA_MOB_PT64_0:
            return numPages == 1 && PhysMem_IsValidRange(address, kPageSize);
        case SVGA_MOB_PT_1:
            return numPages <= kMaxPages && PhysMem_IsValidRange(address, kPageSize);
        case SVGA_MOB_PT64_1:
            return numPages <= kMaxPages64 && PhysMem_IsValidRange(address, kPageSize);
        case SVGA_MOB_RANGE:
            return numPages <= kMaxPages && PhysMem_IsValidRange(address, sizeInBytes);
        default:
            return false;
    }
}

void SVGAOTable_Set(SVGAOTableType type, uint64_t base, uint64_t sizeInBytes, uint32_t format) {
    tables[type] = {
        .base = base,
        .sizeInBytes = sizeInBytes,
        .format = format,
        .numEntries = static_cast<uint32_t>(sizeInBytes / SVGA3dOTable_EntrySize(type)),
    };
}
