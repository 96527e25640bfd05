/*
 * Supplies names for diagnostic texts, and the sizes of query results. The list in svga3dNames.inc
 * is expanded here with macros that turn each enumeration into a function with a switch, matching
 * the types and declarations that the header makes from the same list. Flag words go through one
 * shared routine, with a table for each kind of flag.
 */
#include "lib/svga/svga3dNames.h"

#include <span>

// clang-format off
#define ENUM(type, integer) const char* type##_Name(integer value) { switch (value) {
// The text is the enumerator's own spelling. Each value becomes a case label, so two entries of
// one enumeration with the same value wouldn't compile.
#define VALUE(value, name) case value: return #name;
#define NAMED_VALUE(value, enumerator, name) case value: return name;
// Closes both the switch and the function that ENUM opened. The function takes an integer, so it
// can be asked about values outside the enumeration, which end up here.
#define END(otherwise) default: return otherwise; } }
#include "lib/svga/svga3dNames.inc"
#undef ENUM
#undef VALUE
#undef NAMED_VALUE
#undef END
// clang-format on

namespace {

struct Flag {
    // 64 bits wide because some surface flags lie above bit 31, such as 0x100000000. The 32-bit
    // flag words are widened when they are passed to NamesOf.
    uint64_t bits;
    const char* name;
};

std::string NamesOf(uint64_t flags, std::span<const Flag> table) {
    if (flags == 0)
        return "NONE";
    std::string names;
    const auto append = [&names](const char* name) {
        if (!names.empty())
            names += '|';
        names += name;
    };
    // Names come in table order, and the bits of each entry are cleared once it is handled.
    // Whatever is left gives a single UNKNOWN, however many bits it has: with kClearFlags, 0x33
    // gives COLOR|DEPTH|UNKNOWN.
    for (const Flag& flag : table) {
        if (flags & flag.bits)
            append(flag.name);
        flags &= ~flag.bits;
    }
    if (flags != 0)
        append("UNKNOWN");
    return names;
}

constexpr Flag kSurfaceFlags[] = {
    {0x2, "HINT_STATIC"},
    {0x4, "HINT_DYNAMIC"},
    {0x8, "HINT_INDEXBUFFER"},
    {0x10, "HINT_VERTEXBUFFER"},
    {0x20, "HINT_TEXTURE"},
    {0x40, "HINT_RENDERTARGET"},
    {0x80, "HINT_DEPTHSTENCIL"},
    {0x100, "HINT_WRITEONLY"},
    {0x200, "DEAD2"},
    {0x400, "AUTOGENMIPMAPS"},
    {0x800, "DEAD1"},
    {0x1000, "MOB_PITCH"},
    {0x2000, "INACTIVE"},
    {0x4000, "RT_LOCAKBLE"},
    {0x10000, "SCREENTARGET"},
    {0x20000, "ALIGN16"},
    {0x40000, "1D"},
    {0x80000, "ARRAY"},
    {0x100000, "BIND_VERTEX_BUFFER"},
    {0x200000, "BIND_INDEX_BUFFER"},
    {0x400000, "BIND_CONSTANT_BUFFER"},
    {0x800000, "BIND_SHADER_RESOURCE"},
    {0x1000000, "BIND_RENDER_TARGET"},
    {0x2000000, "BIND_DEPTH_STENCIL"},
    {0x4000000, "BIND_STREAM_OUTPUT"},
    {0x8000000, "USAGE_STAGING_UPLOAD"},
    {0x10000000, "USAGE_STAGING_DOWNLOAD"},
    {0x20000000, "HINT_INDIRECT_UPDATE"},
    {0x40000000, "TRANSFER_FROM_BUFFER"},
    {0x80000000, "VADECODE"},
    {0x100000000, "MULTISAMPLE"},
    {0x200000000, "BIND_UAVIEW"},
    {0x400000000, "TRANSFER_TO_BUFFER"},
};
constexpr Flag kClearFlags[] = {
    {0x1, "COLOR"},
    {0x2, "DEPTH"},
    {0x4, "STENCIL"},
    {0x8, "COLORFILL"},
};
constexpr Flag kHonorAlpha[] = {{0x1, "HONOR_ALPHA"}};
constexpr Flag kSourceAlpha[] = {{0x1, "SRC_HAS_ALPHA"}};
constexpr Flag kMirrorFlags[] = {{0x1, "MIRROR_X"}, {0x2, "MIRROR_Y"}};
constexpr Flag kVertexBlend[] = {
    {0x1, "SVGA3D_VBLEND_1WEIGHT"},
    {0x2, "SVGA3D_VBLEND_2WEIGHT"},
};
constexpr Flag kWrapCoord[] = {
    {0x1, "SVGA3D_WRAPCOORD_0"},
    {0x2, "SVGA3D_WRAPCOORD_1"},
    {0x4, "SVGA3D_WRAPCOORD_2"},
    {0x8, "SVGA3D_WRAPCOORD_3"},
};
constexpr Flag kClipPlanes[] = {
    {0x1, "SVGA3D_CLIPPLANE_0"}, {0x2, "SVGA3D_CLIPPLANE_1"},  {0x4, "SVGA3D_CLIPPLANE_2"},
    {0x8, "SVGA3D_CLIPPLANE_3"}, {0x10, "SVGA3D_CLIPPLANE_4"}, {0x20, "SVGA3D_CLIPPLANE_5"},
};
constexpr Flag kTexTransform[] = {
    {0x1, "SVGA3D_TEX_TRANSFORM_S"},  {0x2, "SVGA3D_TEX_TRANSFORM_T"},
    {0x4, "SVGA3D_TEX_TRANSFORM_R"},  {0x8, "SVGA3D_TEX_TRANSFORM_Q"},
    {0x8000, "SVGA3D_TEX_PROJECTED"},
};

}  // namespace

std::string SVGA3dSurfaceFlags_Names(uint64_t flags) { return NamesOf(flags, kSurfaceFlags); }
std::string SVGA3dClearFlags_Names(uint32_t flags) { return NamesOf(flags, kClearFlags); }
std::string SVGA3dHonorAlpha_Names(uint32_t flags) { return NamesOf(flags, kHonorAlpha); }
std::string SVGA3dSourceAlpha_Names(uint32_t flags) { return NamesOf(flags, kSourceAlpha); }
std::string SVGA3dMirrorFlags_Names(uint32_t flags) { return NamesOf(flags, kMirrorFlags); }
std::string SVGA3dVertexBlend_Names(uint32_t flags) { return NamesOf(flags, kVertexBlend); }
std::string SVGA3dWrapCoord_Names(uint32_t flags) { return NamesOf(flags, kWrapCoord); }
std::string SVGA3dClipPlanes_Names(uint32_t flags) { return NamesOf(flags, kClipPlanes); }
std::string SVGA3dTexTransform_Names(uint32_t flags) { return NamesOf(flags, kTexTransform); }

uint32_t SVGA3dQuery_ResultSize(uint32_t type) {
    switch (type) {
        case SVGA3D_QUERY_OCCLUSION:
        case SVGA3D_QUERY_OCCLUSION_PREDICATE:
        case SVGA3D_QUERY_STREAM_OVERFLOW_PREDICATE:
            return 4;
        // Sizes aren't rounded up to a multiple of 8, so results of different types can't be
        // assumed to have 8-byte steps.
        case SVGA3D_QUERY_TIMESTAMP_DISJOINT:
            return 12;
        case SVGA3D_QUERY_PIPELINE_STATS:
            return 88;
        case SVGA3D_QUERY_STREAMOUTPUT_STATS:
            return 16;
        // A type that isn't known gets 8 too, so the result doesn't tell whether the type is
        // valid.
        default:  // timestamps and 64-bit counts
            return 8;
    }
}
