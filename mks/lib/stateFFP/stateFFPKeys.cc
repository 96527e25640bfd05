/*
 * Hashes and compares the keys of programs as raw bytes, over just the leading part that counts.
 * That length is read from the key itself, and hash and comparison use the same one, so equal keys
 * have equal hashes. Unused bits and zero fields inside the length take part too and must be
 * filled alike in keys that should match.
 */
#include "mks/lib/stateFFP/stateFFPKeys.h"

#include <cstring>

#include "lib/misc/encoding/cityHash.h"
#include "lib/svga/svga3dNames.h"

namespace {

// How many bytes count. That of a geometry key's vertex part is the same.
size_t VertexKeyLength(const void* key) {
    const auto* vertex = static_cast<const StateFFPVertexKey*>(key);
    // 20 bytes with a guest's shader, otherwise 52 and 4 for each element: three elements give 64.
    return vertex->shaderId != UINT32_MAX ? offsetof(StateFFPVertexKey, texCoordState)
                                          : offsetof(StateFFPVertexKey, elements) +
                                                vertex->declCount * sizeof(StateFFPElement);
}

size_t PixelKeyLength(const void* key) {
    const auto* pixel = static_cast<const StateFFPPixelKey*>(key);
    const size_t head = offsetof(StateFFPPixelKey, stages);
    // 20 bytes, and without a guest's shader 12 more for each stage: two stages give 44.
    return pixel->shaderId != UINT32_MAX ? head
                                         : head + pixel->stageCount * sizeof(StateFFPPixelStage);
}

}  // namespace

StateFFPPrimClass StateFFP_PrimClass(uint32_t primitiveType) {
    switch (primitiveType) {
        case SVGA3D_PRIMITIVE_POINTLIST:
            return STATEFFP_PRIM_POINTS;
        case SVGA3D_PRIMITIVE_LINELIST:
        case SVGA3D_PRIMITIVE_LINESTRIP:
            return STATEFFP_PRIM_LINES;
        case SVGA3D_PRIMITIVE_TRIANGLELIST:
        case SVGA3D_PRIMITIVE_TRIANGLESTRIP:
        case SVGA3D_PRIMITIVE_TRIANGLEFAN:
            return STATEFFP_PRIM_TRIANGLES;
        default:
            return STATEFFP_PRIM_NONE;
    }
}

void StateFFP_SetContextId(StateFFPKeyBlock* keys, uint32_t contextId) {
    // The id lies within the counted bytes of all three keys, so a change of it changes what they
    // match.
    keys->vertex.contextId = contextId;
    keys->geometry.contextId = contextId;
    keys->pixel.contextId = contextId;
}

uint64_t StateFFP_HashVertexKey(const void* key) { return CityHash64(key, VertexKeyLength(key)); }

uint64_t StateFFP_HashGeometryExtension(const StateFFPKeyBlock& keys, uint64_t vertexHash) {
    return vertexHash + CityHash64(&keys.geometry, sizeof keys.geometry);
}

uint64_t StateFFP_HashGeometryKey(const void* key) {
    // The vertex key is the block's first member, so one pointer serves as both.
    return StateFFP_HashGeometryExtension(*static_cast<const StateFFPKeyBlock*>(key),
                                          StateFFP_HashVertexKey(key));
}

uint64_t StateFFP_HashPixelKey(const void* key) { return CityHash64(key, PixelKeyLength(key)); }

bool StateFFP_CompareVertexKeys(const void* a, const void* b) {
    // The length of one key is enough: shaderId and declCount, which decide it, lie within the
    // compared bytes, so keys of different lengths already differ there.
    return std::memcmp(a, b, VertexKeyLength(a)) == 0;
}

bool StateFFP_CompareGeometryKeys(const void* a, const void* b) {
    return StateFFP_CompareVertexKeys(a, b) &&
           std::memcmp(&static_cast<const StateFFPKeyBlock*>(a)->geometry,
                       &static_cast<const StateFFPKeyBlock*>(b)->geometry,
                       sizeof(StateFFPGeometryExtension)) == 0;
}

bool StateFFP_ComparePixelKeys(const void* a, const void* b) {
    return std::memcmp(a, b, PixelKeyLength(a)) == 0;
}
