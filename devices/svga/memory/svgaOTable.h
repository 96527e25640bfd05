// The guest's object tables: arrays in guest memory in which it describes its surfaces, contexts,
// shaders and the memory behind them. A command names an object by its place in the table, and the
// adapter reads the entry when it first needs the object.
//
//     const std::optional entry = SVGAOTable_GetEntry<SVGAContextEntry>(cid);
//     if (!entry || entry->mobid == kSVGA3dNoId) return SVGACmdStatus::Refused;
//
// The guest may change a table at any time: callers get copies, and check them. What the adapter
// keeps of an object is a cache: SVGAOTable_Invalidate drops it when the guest has changed the
// entry.
//
// A guest without guest-backed objects has no tables. The adapter keeps them for it in host memory
// (svgaHB.h), so that both kinds of objects are handled alike.
//
// On the adapter's thread with the user lock held, or while the thread is stopped.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <type_traits>

#include "lib/svga/svga3dSurface.h"

struct SVGAScreenTarget;

enum SVGAOTableType : uint32_t {
    SVGA_OTABLE_MOB = 0,
    SVGA_OTABLE_SURFACE = 1,
    SVGA_OTABLE_CONTEXT = 2,
    SVGA_OTABLE_SHADER = 3,
    SVGA_OTABLE_SCREENTARGET = 4,
    SVGA_OTABLE_DXCONTEXT = 5,
    SVGA_OTABLE_VADECODER = 6,
    SVGA_OTABLE_VAPROCESSOR = 7,
};
inline constexpr uint32_t kSVGAOTables = 8;

// How the pages of a table, or of an object in memory, are given. Page numbers are the guest's.
enum SVGAMobFormat : uint32_t {
    SVGA_MOB_PT_0 = 0,    // the base is the only page
    SVGA_MOB_PT_1 = 1,    // the base is a page of 32-bit page numbers
    SVGA_MOB_PT_2 = 2,    // the base is a page of the numbers of such pages
    SVGA_MOB_RANGE = 3,   // pages that follow one another, from the base on
    SVGA_MOB_PT64_0 = 4,  // like the first three with 64-bit page numbers
    SVGA_MOB_PT64_1 = 5,
    SVGA_MOB_PT64_2 = 6,
    SVGA_MOB_EMPTY = 7,  // no page
    SVGA_MOB_HOST = 9,   // the base is an address in this process; never from a guest
    SVGA_MOB_NONE = 0xFFFFFFFF,
};

// ---- Entries -----------------------------------------------------------------------------------

// Free entries have the values that a record is made with.

struct SVGAMobEntry {
    static constexpr SVGAOTableType kTable = SVGA_OTABLE_MOB;

    uint32_t format = SVGA_MOB_NONE;  // SVGAMobFormat
    uint32_t sizeInBytes = 0;
    uint32_t base[2] = {};  // two halves, since entries are aligned to 32 bits; 0: free

    uint64_t Base() const { return uint64_t{base[1]} << 32 | base[0]; }
    bool IsDefined() const { return Base() != 0; }
    static SVGAMobEntry Make(uint32_t format, uint32_t sizeInBytes, uint64_t base) {
        return {
            format, sizeInBytes, {static_cast<uint32_t>(base), static_cast<uint32_t>(base >> 32)}};
    }
};
static_assert(sizeof(SVGAMobEntry) == 16);

// A surface, as guests describe it.
struct SVGASurfaceEntry {
    static constexpr SVGAOTableType kTable = SVGA_OTABLE_SURFACE;

    uint32_t format = 0;    // SVGA3dFormat; 0: free
    uint32_t flagsLow = 0;  // SVGA3dSurfaceFlags
    uint32_t numMipLevels = 0;
    uint32_t multisampleCount = 0;
    uint32_t autogenFilter = 0;
    Svga3dExtent extent = {};
    uint32_t mobid = kSVGA3dNoId;
    uint32_t arraySize = 0;
    uint32_t mobPitch = 0;
    uint32_t flagsHigh = 0;
    uint8_t multisamplePattern = 0;
    uint8_t qualityLevel = 0;
    uint8_t reserved[14] = {};

    uint64_t Flags() const { return uint64_t{flagsHigh} << 32 | flagsLow; }
    void SetFlags(uint64_t flags) {
        flagsLow = static_cast<uint32_t>(flags);
        flagsHigh = static_cast<uint32_t>(flags >> 32);
    }
};
static_assert(sizeof(SVGASurfaceEntry) == 64 && offsetof(SVGASurfaceEntry, mobid) == 32 &&
              offsetof(SVGASurfaceEntry, multisamplePattern) == 48);

// A context, and the memory that holds its state.
struct SVGAContextEntry {
    static constexpr SVGAOTableType kTable = SVGA_OTABLE_CONTEXT;

    uint32_t cid = kSVGA3dNoId;  // its own place in the table
    uint32_t mobid = kSVGA3dNoId;
};
struct SVGADXContextEntry {
    static constexpr SVGAOTableType kTable = SVGA_OTABLE_DXCONTEXT;

    uint32_t cid = kSVGA3dNoId;
    uint32_t mobid = kSVGA3dNoId;
};
static_assert(sizeof(SVGAContextEntry) == 8 && sizeof(SVGADXContextEntry) == 8);

struct SVGAShaderEntry {
    static constexpr SVGAOTableType kTable = SVGA_OTABLE_SHADER;

    uint32_t type = 0;  // 0: free
    uint32_t sizeInBytes = 0;
    uint32_t offsetInBytes = 0;
    uint32_t mobid = kSVGA3dNoId;
};
static_assert(sizeof(SVGAShaderEntry) == 16);

// Video objects.
struct SVGAVADecoderEntry {
    static constexpr SVGAOTableType kTable = SVGA_OTABLE_VADECODER;

    uint32_t profile = kSVGA3dNoId;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t outputFormat = 0;  // SVGA3dFormat
    uint32_t reserved4 = kSVGA3dNoId;
    uint32_t numRenderTargets = 0;
    uint32_t reserved[26] = {};
};
struct SVGAVAProcessorEntry {
    static constexpr SVGAOTableType kTable = SVGA_OTABLE_VAPROCESSOR;

    uint32_t width = 0;
    uint32_t height = 0;
    uint8_t framesPerSecond = 0;  // a number for it, from 2 to 7
    uint8_t reserved9[3] = {};
    uint32_t outputFormat = 0;
    uint32_t reserved[28] = {};
};
static_assert(sizeof(SVGAVADecoderEntry) == 128 && sizeof(SVGAVAProcessorEntry) == 128);

// The same by bytes, for any table. False when the table isn't set or has no entry of that number,
// or when its memory can't be reached. `entry` has the table's entry size.
[[nodiscard]] bool SVGAOTable_ReadEntry(SVGAOTableType type, uint32_t id, std::span<uint8_t> entry);
[[nodiscard]] bool SVGAOTable_WriteEntry(SVGAOTableType type, uint32_t id,
                                         std::span<const uint8_t> entry);

template <typename Entry>
[[nodiscard]] std::optional<Entry> SVGAOTable_GetEntry(uint32_t id) {
    static_assert(std::is_trivially_copyable_v<Entry>);
    Entry entry;
    if (!SVGAOTable_ReadEntry(Entry::kTable, id,
                              {reinterpret_cast<uint8_t*>(&entry), sizeof entry})) {
        return {};
    }
    return entry;
}
template <typename Entry>
[[nodiscard]] bool SVGAOTable_SetEntry(uint32_t id, const Entry& entry) {
    static_assert(std::is_trivially_copyable_v<Entry>);
    return SVGAOTable_WriteEntry(Entry::kTable, id,
                                 {reinterpret_cast<const uint8_t*>(&entry), sizeof entry});
}

// Writes the values of a free entry.
[[nodiscard]] bool SVGAOTable_InitEntry(SVGAOTableType type, uint32_t id);

// Surfaces know when their entry is out of date. It is written before it is read, or by this.
void SVGAOTable_FlushEntries(SVGAOTableType type);
void SVGAOTable_FlushAllEntries();

// Drops what the adapter has cached of an object, after writing back what the guest's copy lacks.
// Nothing for kSVGA3dNoId.
void SVGAOTable_Invalidate(uint32_t type, uint32_t id);

// ---- Tables ------------------------------------------------------------------------------------

struct SVGAOTable {
    uint64_t base = 0;  // by `format`
    uint64_t sizeInBytes = 0;
    uint32_t format = SVGA_MOB_NONE;  // SVGAMobFormat; no table
    uint32_t numEntries = 0;

    bool IsSet() const { return format != SVGA_MOB_NONE; }
};

void SVGAOTable_Reset();  // no table is set
const SVGAOTable& SVGAOTable_Get(SVGAOTableType type);

// Whether a guest may set such a table.
bool SVGAOTable_ValidateBase(uint32_t type, uint64_t base, uint64_t sizeInBytes, uint32_t format);
// Sets a valid one. Entries stay as they are.
void SVGAOTable_Set(SVGAOTableType type, uint64_t base, uint64_t sizeInBytes, uint32_t format);
