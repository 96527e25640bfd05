// The shaders of legacy contexts, as svgaContext.h declares them: their table, and which of them
// the renderer has.
#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/svgaShared.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

// At 0xBFFE, or 49150, used buckets of 65536, about three quarters, SVGA3dShader_Reclaim counts
// the table as full.
constexpr uint32_t kBuckets = 0x10000;
constexpr uint32_t kMaxUsedBuckets = 0xBFFE;  // with more, searches take too long
constexpr uint64_t kMaxCachedBytes = 0x780000;
constexpr uint32_t kPageBytes = 4096;

// The bytes and counts describe the records in the table, so whatever adds or removes a record has
// to change them as well.
struct Shaders {
    SVGAObjectTable<SVGA3dShader> table;
    uint64_t totalBytes = 0;
    std::array<uint32_t, kSVGALegacyShaderStages> counts = {};  // by SVGALegacyStage
};
// Never destroyed: the adapter's thread may outlast other static objects.
Shaders& shaders = *new Shaders;

// Guests number shaders from 0 on, for each context and type.
uint32_t StartOf(uint32_t key) { return key * 32497 + (key >> 24) * 5 + (key >> 16 & 0xFF) * 131; }

// Any type but SVGA3D_SHADERTYPE_VS falls to the pixel stage, so a type from the guest has to pass
// SVGA3dShader_CheckSize first.
SVGALegacyStage StageOf(uint32_t type) {
    return type == SVGA3D_SHADERTYPE_VS ? SVGA_LEGACY_VERTEX : SVGA_LEGACY_PIXEL;
}

uint32_t SizeOf(const SVGA3dShader& shader) {
    return static_cast<uint32_t>(shader.bytecode.size() * sizeof(uint32_t));
}

// A negative change becomes a large unsigned number, and the sum wraps around to the right total.
// Pages are rounded up: 4097 bytes are reported as 2.
void CountBytes(int64_t change) {
    shaders.totalBytes += static_cast<uint64_t>(change);
    OvhdMem_SetPages(OvhdUser_SvgaShaderText,
                     static_cast<uint32_t>((shaders.totalBytes + kPageBytes - 1) / kPageBytes));
}

void ReportPages(uint32_t category, uint32_t pages) {
    OvhdMem_SetPages(static_cast<int>(category), pages);
}

// Both marks are set together: the group says that some shader changed, and the bit which stage it
// was.
void MarkChanged(SVGA3dContext* context, SVGALegacyStage stage) {
    context->dirty.groups |= SVGA_LEGACY_DIRTY_SHADERS;
    context->dirty.shaders |= static_cast<uint8_t>(1u << stage);
}

template <typename Function>
void ForEachContext(Function function) {
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(SVGA3dContext_GetAll());
    while (SVGA3dContext* context = SVGAObjectTable_IterNext(SVGA3dContext_GetAll(), &iter)) {
        function(context);
    }
}

}  // namespace

void SVGA3dShader_Init() {
    SVGAObjectTable_Init(&shaders.table, kBuckets, ReportPages, OvhdUser_SvgaShaderTable);
}

void SVGA3dShader_Exit() {
    SVGAObjectTable_Destroy(&shaders.table);
    shaders.counts = {};
    // Taking away the whole total leaves 0, and reports 0 pages too. The object outlives this
    // call, so a later SVGA3dShader_Init finds it empty.
    CountBytes(-static_cast<int64_t>(shaders.totalBytes));
}

SVGA3dShader* SVGA3dShader_Lookup(uint32_t key) {
    // Create, Delete and Rehash get the same StartOf. With another start, a search could miss a
    // record that is there.
    return SVGAObjectTable_Lookup(shaders.table, key, StartOf(key));
}

const SVGAObjectTable<SVGA3dShader>& SVGA3dShader_GetAll() { return shaders.table; }

uint64_t SVGA3dShader_GetTotalBytes() { return shaders.totalBytes; }
uint32_t SVGA3dShader_Count(uint32_t type) { return shaders.counts[StageOf(type)]; }

// ---- Life --------------------------------------------------------------------------------------

bool SVGA3dShader_CheckSize(uint32_t type, uint32_t sizeInBytes) {
    // A size of 10 is refused, as it leaves half a word. SVGA3dShader_LoadFromOTable relies on the
    // limit before it allocates.
    return (type == SVGA3D_SHADERTYPE_VS || type == SVGA3D_SHADERTYPE_PS) && sizeInBytes != 0 &&
           sizeInBytes <= kSVGA3dMaxShaderBytes && sizeInBytes % sizeof(uint32_t) == 0;
}

// The words are copied, so the caller may free its own. Null, with nothing counted, when the table
// gives no record.
SVGA3dShader* SVGA3dShader_Create(uint32_t key, uint32_t type, std::span<const uint32_t> bytecode) {
    SVGA3dShader* const shader = SVGAObjectTable_Create(&shaders.table, key, StartOf(key));
    if (shader == nullptr) {
        return nullptr;
    }
    shader->key = key;
    shader->type = type;
    shader->bytecode.assign(bytecode.begin(), bytecode.end());
    shaders.counts[StageOf(type)]++;
    CountBytes(SizeOf(*shader));
    return shader;
}

// Makes a record from the guest's entry. Type and size are checked before the code is mapped, and
// an entry of the other type counts as no shader.
SVGA3dShader* SVGA3dShader_LoadFromOTable(uint32_t key, uint32_t type) {
    const std::optional entry = SVGAOTable_GetEntry<SVGAShaderEntry>(key);
    if (!entry || entry->type != type || !SVGA3dShader_CheckSize(type, entry->sizeInBytes)) {
        return nullptr;
    }
    const SVGAMobMapping code =
        SVGAMob_MapRange(entry->mobid, SVGA_MOB_READ, entry->offsetInBytes, entry->sizeInBytes);
    if (!code) {
        return nullptr;
    }
    // The offset needn't be a multiple of a word.
    std::vector<uint32_t> bytecode(entry->sizeInBytes / sizeof(uint32_t));
    memcpy(bytecode.data(), code.Data(), entry->sizeInBytes);
    return SVGA3dShader_Create(key, type, bytecode);
}

void SVGA3dShader_Destroy(SVGA3dShader* shader, SVGA3dUnbind unbind) {
    // This comes first, as it needs the record's key and type, and takes the pointer to its
    // bytecode out of the context's state.
    SVGA3dShader_UnbindFromHost(shader);
    const SVGALegacyStage stage = StageOf(shader->type);
    if (unbind == SVGA3dUnbind::Yes) {
        // Without this, contexts keep the key, and it can stand for a later shader of the same
        // number.
        ForEachContext([=](SVGA3dContext* context) {
            if (context->shaderKeys[stage] == shader->key) {
                SVGA3dContext_BindShader(context, stage, kSVGA3dNoId);
            }
        });
    }
    shaders.counts[stage]--;
    CountBytes(-int64_t{SizeOf(*shader)});
    const uint32_t key = shader->key;
    SVGAObjectTable_Delete(&shaders.table, key, StartOf(key));
}

void SVGA3dShader_DestroyAll(SVGA3dUnbind unbind) {
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(shaders.table);
    while (SVGA3dShader* shader = SVGAObjectTable_IterNext(shaders.table, &iter)) {
        SVGA3dShader_Destroy(shader, unbind);
    }
    // Deleted records can leave slots that still count as used. Clearing the table makes them free
    // for new keys.
    if (shaders.table.used != 0) {
        SVGAObjectTable_Clear(&shaders.table);
    }
}

void SVGA3dShader_Reclaim() {
    const bool isFull = shaders.table.used >= kMaxUsedBuckets;
    // Guest-backed shaders can be made again by SVGA3dShader_LoadFromOTable, so the whole cache
    // goes, and contexts keep their keys. Otherwise the records stay and are only rehashed,
    // whatever their bytes.
    if (svgaUser.gbObjects) {
        if (isFull || shaders.totalBytes > kMaxCachedBytes) {
            SVGA3dShader_DestroyAll(SVGA3dUnbind::No);
        }
    } else if (isFull) {
        SVGAObjectTable_Rehash(&shaders.table, StartOf);
    }
}

// ---- In the renderer ---------------------------------------------------------------------------

void SVGA3dShader_BindToHost(SVGA3dShader* shader, SVGA3dContext* context) {
    const SVGALegacyStage stage = StageOf(shader->type);
    // The renderer has a shader for one context at a time, the one in boundCid. For another
    // context it is destroyed there and defined anew here.
    if (shader->boundCid != context->cid) {
        SVGA3dShader_UnbindFromHost(shader);
        const MKSLockScope lock;
        const auto* const bytes = reinterpret_cast<const uint8_t*>(shader->bytecode.data());
        mksRenderOps.active.DefineShader(context->hostCid, shader->key, stage,
                                         {bytes, SizeOf(*shader)});
        shader->boundCid = context->cid;
    }
    // The state points into the record's own bytecode, which therefore must not move or go away
    // until SVGA3dShader_UnbindFromHost has cleared this.
    context->state.shaders[stage] = {shader->key, SizeOf(*shader), shader->bytecode.data()};
    MarkChanged(context, stage);
}

void SVGA3dShader_UnbindFromHost(SVGA3dShader* shader) {
    // boundCid is reset before anything else, so a second call finds no context and does nothing.
    // The same goes for a context that is gone.
    SVGA3dContext* const context =
        SVGA3dContext_Lookup(std::exchange(shader->boundCid, kSVGA3dNoId));
    if (context == nullptr) {
        return;
    }
    const SVGALegacyStage stage = StageOf(shader->type);
    // Another shader may have taken the stage since, and its state has to stay. The renderer's
    // copy of this one is destroyed either way.
    if (context->state.shaders[stage].id == shader->key) {
        context->state.shaders[stage] = {kSVGA3dNoId, 0, nullptr};
        context->prepared &= ~SVGA3D_PREPARE_SHADERS;
        MarkChanged(context, stage);
    }
    const MKSLockScope lock;
    mksRenderOps.active.DestroyShader(context->hostCid, shader->key, stage);
}

// The records stay, without a context, so the next SVGA3dShader_BindToHost defines each shader
// again.
void SVGA3dShader_UnbindAll() {
    SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(shaders.table);
    while (SVGA3dShader* shader = SVGAObjectTable_IterNext(shaders.table, &iter)) {
        SVGA3dShader_UnbindFromHost(shader);
    }
}
