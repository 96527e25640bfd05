// A guest that sends commands at random: near enough to sound ones to get far, and with wrong ids,
// boxes, offsets and tables among them, while another processor rewrites its tables and objects.
//
// The renderer ends the process when a command reaches it with something that doesn't exist; run
// under the address and undefined sanitizers, the rest is theirs to find. QEV_TEST_COMMANDS says
// how many commands are sent, QEV_TEST_SEED which.
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <random>

#include "devices/svga/cmd/svgaCmdBuffer.h"
#include "devices/svga/cmd/svgaCmdReader.h"
#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaLongCommand.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/svgaThread.h"
#include "devices/svga/testing/svga3dGuest.h"
#include "mks/lib/shaders/shaderParseSM4.h"
#include "mks/lib/stateFFP/testing/sm4Stream.h"
#include "mks/renderers/gl/testing/glTest.h"

namespace {

// The context for DX commands that don't name one, such as SVGA_CMD_DX_DRAW. SVGACB_GetDXContext
// below hands it to the adapter, so it has to be set before such a command is run.
uint32_t dxContext;

// Guest memory by pages: tables, page tables, and the objects.
constexpr uint32_t kFirstTable = 0x100;
// Object i begins at page 0x200 + 32 * i, so object 17 is at page 0x420. DefineTables lays them
// out that way, and 'P' words and OtherProcessor reckon with it.
constexpr uint32_t kFirstObject = 0x200;
constexpr uint32_t kPagesOfObject = 32;
constexpr uint32_t kObjects = 24;
// Words of kind 'M' are drawn below kObjects, so they don't choose this one by themselves. It
// begins at page 0x500, where the last of the others ends.
constexpr uint32_t kScreenObject = kObjects;  // behind the others, and larger
// DefineTables defines surfaces 0 to 13, number 11 only where there is multisampling, so that a
// random surface id mostly meets something that exists.
constexpr uint32_t kIds = 14;                 // of each other kind that are in use

// What each word of a command is:
//
//     s surface   M object in memory   c context   i another object's id   x anything
//     f face   m mip level   F format   L surface flags   d size of a surface   n small number
//     B the format of buffers   T their flags
//     t table type of a DX context   S shader type   D dimension   q query type
//     b box   k copy box   r rectangle   o offset   0 zero   1 one   P page   Z bytes of an object
//     e four bytes that are small numbers   g four bytes that are 0 or 1   v a float
//
// "#16v" is 16 floats, and what follows "*" comes as often as it likes.
struct Form {
    // An id may stand in several forms, one for images and one for buffers for instance, since
    // words drawn independently would rarely make a sound surface of either kind. Each form also
    // adds to the chance that its command is chosen.
    uint32_t id;
    // Without the size that goes before the words of a 3D command: Run adds it.
    const char* words;
};
// An example: "sfmsfm*k" is six words for two images and then 0 to 4 copy boxes of nine words
// each, so 6 to 42 words. A form has to follow the layout of its command, or hardly any of its
// commands get past the first checks.
constexpr Form kForms[] = {
    // Surfaces and their memory.
    {SVGA_CMD_DEFINE_SURFACE, "sLF100000dd1"},
    {SVGA_CMD_DEFINE_SURFACE, "s0B100000Z11"},
    {SVGA_CMD_DESTROY_SURFACE, "s"},
    {SVGA_CMD_DEFINE_SURFACE_2, "sLF10000000dd1"},
    {SVGA_CMD_ACTIVATE_SURFACE, "s"},
    {SVGA_CMD_DEACTIVATE_SURFACE, "s"},
    {SVGA_CMD_DEFINE_MOB, "M3PZ"},
    {SVGA_CMD_DEFINE_MOB_64, "M30P0Z"},
    {SVGA_CMD_DESTROY_MOB, "M"},
    {SVGA_CMD_DROP_MOB_MAPPING, "M"},
    {SVGA_CMD_REDEFINE_MOB, "M3P0Z"},
    {SVGA_CMD_DEFINE_GB_SURFACE, "sLFn00ddd"},
    {SVGA_CMD_DEFINE_GB_SURFACE, "sLF100dd1"},
    {SVGA_CMD_DEFINE_GB_SURFACE_2, "sLFn00dddn0"},
    {SVGA_CMD_DEFINE_GB_SURFACE_2, "sLF100dd110"},
    {SVGA_CMD_DEFINE_GB_SURFACE_2, "sTB100Z1110"},
    {SVGA_CMD_DEFINE_GB_SURFACE_3, "sL0Fn0000dddn"},
    {SVGA_CMD_DEFINE_GB_SURFACE_3, "sL0F10000dd11"},
    {SVGA_CMD_DESTROY_GB_SURFACE, "s"},
    {SVGA_CMD_BIND_GB_SURFACE, "sM"},
    {SVGA_CMD_BIND_GB_SURFACE_WITH_PITCH, "sMZ"},
    {SVGA_CMD_COND_BIND_GB_SURFACE, "sMMn"},
    {SVGA_CMD_UPDATE_GB_IMAGE, "sfmb"},
    {SVGA_CMD_DX_UPDATE_SUBRESOURCE, "snb"},
    {SVGA_CMD_DX_UPDATE_BUFFER, "son"},
    {SVGA_CMD_UPDATE_GB_SURFACE, "s"},
    {SVGA_CMD_READBACK_GB_IMAGE, "sfm"},
    {SVGA_CMD_DX_READBACK_SUBRESOURCE, "sn"},
    {SVGA_CMD_READBACK_GB_SURFACE, "s"},
    {SVGA_CMD_INVALIDATE_GB_IMAGE, "sfm"},
    {SVGA_CMD_DX_INVALIDATE_SUBRESOURCE, "sn"},
    {SVGA_CMD_INVALIDATE_GB_SURFACE, "s"},
    {SVGA_CMD_ZERO_SURFACE, "s"},
    {SVGA_CMD_DISCARD_SURFACE, "s"},
    {SVGA_CMD_SET_OTABLE_64, "nP0ZZ3"},
    {SVGA_CMD_GROW_OTABLE, "nP0ZZ3"},
    {SVGA_CMD_READBACK_OTABLE, "n"},
    {SVGA_CMD_WRITE_VALUE_32, "xMo"},
    {SVGA_CMD_WRITE_VALUE_64, "xxMo"},
    {SVGA_CMD_ENABLE_GART, "M01"},
    {SVGA_CMD_DISABLE_GART, ""},
    {SVGA_CMD_MAP_INTO_GART, "Mo"},
    {SVGA_CMD_UNMAP_FROM_GART, "on"},
    {SVGA_CMD_TAKE_HINT, "ns"},
    // Copies.
    {SVGA_CMD_COPY_SURFACE, "sfmsfm*k"},
    {SVGA_CMD_COPY_WITHIN_IMAGE, "sfmk"},
    {SVGA_CMD_DX_COPY_SIMPLE_SURFACE, "ssk"},
    {SVGA_CMD_COPY_WHOLE_SURFACE, "ss"},
    {SVGA_CMD_DX_COPY_BUFFER, "ssoon"},
    {SVGA_CMD_STRETCH_SURFACE, "sfmsfmbbn"},
    {SVGA_CMD_DX_PRESENT_BLT, "snsnbbn"},
    {SVGA_CMD_GENERATE_MIPMAPS, "sn"},
    {SVGA_CMD_DX_TRANSFER_FROM_BUFFER, "s0dZsnb"},
    {SVGA_CMD_DX_PRED_TRANSFER_FROM_BUFFER, "s0dZsnb"},
    {SVGA_CMD_DX_TRANSFER_TO_BUFFER, "snbs0dZn"},
    {SVGA_CMD_SURFACE_DMA, "no0sfmn*k"},
    {SVGA_CMD_BIT_BLT, "sfmsfmx*k"},
    {SVGA_CMD_TRANSPARENT_BLT, "sfmsfmxnbb#6x"},
    {SVGA_CMD_STRETCH_BLT, "sfmsfmxbb#6x"},
    {SVGA_CMD_COLOR_FILL, "sfmxx*r"},
    {SVGA_CMD_ALPHA_BLEND, "sfmsfmxnbb#6x"},
    {SVGA_CMD_CLEAR_TYPE_BLEND, "sfmsfmsfmsfmnxxoo*b"},
    // Screens.
    {SVGA_CMD_DEFINE_SCREEN_TARGET, "ndd00nn"},
    {SVGA_CMD_DESTROY_SCREEN_TARGET, "n"},
    {SVGA_CMD_BIND_SCREEN_TARGET, "nsfm"},
    {SVGA_CMD_UPDATE_SCREEN_TARGET, "nr"},
    {SVGA_CMD_COPY_SCREEN_TARGET, "nxM0M"},
    {SVGA_CMD_READ_SCREEN_TARGET, "nsfmMoxn"},
    {SVGA_CMD_PRESENT, "s*rnn"},
    {SVGA_CMD_BLIT_SURFACE_TO_SCREEN, "sfm0rnr*r"},
    // Legacy contexts.
    {SVGA_CMD_DEFINE_CONTEXT, "c"},
    {SVGA_CMD_DESTROY_CONTEXT, "c"},
    {SVGA_CMD_DEFINE_GB_CONTEXT, "c"},
    {SVGA_CMD_DESTROY_GB_CONTEXT, "c"},
    {SVGA_CMD_BIND_GB_CONTEXT, "cM0"},
    {SVGA_CMD_READBACK_GB_CONTEXT, "c"},
    {SVGA_CMD_INVALIDATE_GB_CONTEXT, "c"},
    {SVGA_CMD_SET_TRANSFORM, "cn#16v"},
    {SVGA_CMD_SET_DEPTH_RANGE, "cvv"},
    {SVGA_CMD_SET_RENDER_STATES, "c*nn"},
    {SVGA_CMD_SET_RENDER_TARGET, "cnsfm"},
    {SVGA_CMD_SET_TEXTURE_STATES, "c*nnn"},
    {SVGA_CMD_SET_MATERIAL, "cn#17v"},
    {SVGA_CMD_SET_LIGHT_DATA, "cnn#28v"},
    {SVGA_CMD_SET_LIGHT_ENABLED, "cnn"},
    {SVGA_CMD_SET_VIEWPORT, "cr"},
    {SVGA_CMD_SET_CLIP_PLANE, "cn#4v"},
    {SVGA_CMD_CLEAR, "cnxvx*r"},
    {SVGA_CMD_DEFINE_SHADER, "cin*x"},
    {SVGA_CMD_DESTROY_SHADER, "cin"},
    {SVGA_CMD_SET_SHADER, "cni"},
    {SVGA_CMD_SET_CONSTANTS, "cnnn#4v"},
    {SVGA_CMD_DRAW_PRIMITIVES, "c11nnnnsondnnns0nnn"},
    {SVGA_CMD_DEFINE_GB_SHADER, "inZ"},
    {SVGA_CMD_DESTROY_GB_SHADER, "i"},
    {SVGA_CMD_BIND_GB_SHADER, "iMo"},
    {SVGA_CMD_BEGIN_GB_QUERY, "c0"},
    {SVGA_CMD_END_GB_QUERY, "c0Mo"},
    {SVGA_CMD_WAIT_FOR_GB_QUERY, "c0Mo"},
    {SVGA_CMD_SET_STREAMS, "c1son"},
    {SVGA_CMD_SET_STREAMS, "cn*son"},
    {SVGA_CMD_SET_ELEMENTS, "c1ee"},
    {SVGA_CMD_SET_ELEMENTS, "cn*ee"},
    {SVGA_CMD_SET_DIVISORS, "cn*n"},
    {SVGA_CMD_DRAW, "cnne"},
    {SVGA_CMD_DRAW_INDEXED, "c#6x"},
    // DX contexts and their objects.
    {SVGA_CMD_DX_DEFINE_CONTEXT, "c"},
    {SVGA_CMD_DX_DESTROY_CONTEXT, "c"},
    {SVGA_CMD_DX_BIND_CONTEXT, "cM0"},
    {SVGA_CMD_DX_READBACK_CONTEXT, "c"},
    {SVGA_CMD_DX_INVALIDATE_CONTEXT, "c"},
    {SVGA_CMD_DX_SET_COTABLE, "cMt0"},
    {SVGA_CMD_DX_GROW_COTABLE, "cMtZ"},
    {SVGA_CMD_DX_READBACK_COTABLE, "ct"},
    {SVGA_CMD_DX_DEFINE_RTVIEW, "isFDmfn"},
    {SVGA_CMD_DX_DEFINE_RTVIEW, "isFD001"},
    {SVGA_CMD_DX_DESTROY_RTVIEW, "i"},
    {SVGA_CMD_DX_DEFINE_DSVIEW, "isFDmfn0"},
    {SVGA_CMD_DX_DEFINE_DSVIEW, "isFD0010"},
    {SVGA_CMD_DX_DESTROY_DSVIEW, "i"},
    {SVGA_CMD_DX_DEFINE_SRVIEW, "isFDmfnn"},
    {SVGA_CMD_DX_DEFINE_SRVIEW, "isFD0011"},
    {SVGA_CMD_DX_DESTROY_SRVIEW, "i"},
    {SVGA_CMD_DX_DEFINE_ELEMENT_LAYOUT, "i*noFnnn"},
    {SVGA_CMD_DX_DESTROY_ELEMENT_LAYOUT, "i"},
    {SVGA_CMD_DX_DEFINE_BLEND_STATE, "ig#24e"},
    {SVGA_CMD_DX_DESTROY_BLEND_STATE, "i"},
    {SVGA_CMD_DX_DEFINE_DEPTH_STENCIL_STATE, "igeee"},
    {SVGA_CMD_DX_DESTROY_DEPTH_STENCIL_STATE, "i"},
    {SVGA_CMD_DX_DEFINE_RASTERIZER_STATE, "ieevvgvx"},
    {SVGA_CMD_DX_DESTROY_RASTERIZER_STATE, "i"},
    {SVGA_CMD_DX_DEFINE_SAMPLER, "inevevvvvvv"},
    {SVGA_CMD_DX_DESTROY_SAMPLER, "i"},
    {SVGA_CMD_DX_DEFINE_SHADER, "iSZ"},
    {SVGA_CMD_DX_DESTROY_SHADER, "i"},
    {SVGA_CMD_DX_BIND_SHADER, "ciMo"},
    {SVGA_CMD_DX_BIND_ALL_SHADERS, "cM"},
    {SVGA_CMD_DX_COND_BIND_ALL_SHADERS, "cMM"},
    {SVGA_CMD_DX_DEFINE_STREAM_OUTPUT, "in#256n#4nn"},
    {SVGA_CMD_DX_DESTROY_STREAM_OUTPUT, "i"},
    {SVGA_CMD_DX_SET_CONSTANT_BUFFER, "nSsod"},
    {SVGA_CMD_DX_SET_VS_CONSTANT_BUFFER_OFFSET, "no"},
    {SVGA_CMD_DX_SET_SHADER_RESOURCES, "nS*i"},
    {SVGA_CMD_DX_SET_SHADER, "iS"},
    {SVGA_CMD_DX_SET_SAMPLERS, "nS*i"},
    {SVGA_CMD_DX_SET_ELEMENT_LAYOUT, "i"},
    {SVGA_CMD_DX_SET_VERTEX_BUFFERS, "n*sno"},
    {SVGA_CMD_DX_SET_INDEX_BUFFER, "sFo"},
    {SVGA_CMD_DX_SET_TOPOLOGY, "n"},
    {SVGA_CMD_DX_SET_RENDER_TARGETS, "i*i"},
    {SVGA_CMD_DX_SET_BLEND_STATE, "i#4vx"},
    {SVGA_CMD_DX_SET_DEPTH_STENCIL_STATE, "in"},
    {SVGA_CMD_DX_SET_RASTERIZER_STATE, "i"},
    {SVGA_CMD_DX_SET_PREDICATION, "in"},
    {SVGA_CMD_DX_SET_STREAM_OUT_TARGETS, "n*soZ"},
    {SVGA_CMD_DX_SET_STREAM_OUTPUT, "i"},
    {SVGA_CMD_DX_SET_VIEWPORTS, "n*vvvvvv"},
    {SVGA_CMD_DX_SET_SCISSOR_RECTS, "n*nnnn"},
    {SVGA_CMD_DX_DEFINE_QUERY, "iq0"},
    {SVGA_CMD_DX_DESTROY_QUERY, "i"},
    {SVGA_CMD_DX_BIND_QUERY, "iM"},
    {SVGA_CMD_DX_SET_QUERY_OFFSET, "io"},
    {SVGA_CMD_DX_MOVE_QUERY, "iMo"},
    {SVGA_CMD_DX_BEGIN_QUERY, "i"},
    {SVGA_CMD_DX_END_QUERY, "i"},
    {SVGA_CMD_DX_READBACK_QUERY, "i"},
    {SVGA_CMD_DX_BIND_ALL_QUERIES, "cM"},
    {SVGA_CMD_DX_READBACK_ALL_QUERIES, "c"},
    {SVGA_CMD_DX_DRAW, "nn"},
    {SVGA_CMD_DX_DRAW_INDEXED, "nnn"},
    {SVGA_CMD_DX_DRAW_INSTANCED, "nnnn"},
    {SVGA_CMD_DX_DRAW_INDEXED_INSTANCED, "nnnnn"},
    {SVGA_CMD_DX_DRAW_AUTO, "n"},
    {SVGA_CMD_DX_CLEAR_RTVIEW, "i#4v"},
    {SVGA_CMD_DX_CLEAR_DSVIEW, "niv"},
    {SVGA_CMD_DX_GENERATE_MIPMAPS, "i"},
    {SVGA_CMD_DX_PRED_COPY_REGION, "snsnk"},
    {SVGA_CMD_DX_PRED_COPY, "ss"},
    {SVGA_CMD_DX_PRED_CONVERT_REGION, "snbsnb"},
    {SVGA_CMD_DX_PRED_CONVERT, "ss"},
    {SVGA_CMD_DX_RESOLVE_COPY, "snsnF"},
    {SVGA_CMD_DX_PRED_RESOLVE_COPY, "snsnF"},
};

// Commands that take away what others need.
constexpr uint32_t kRare[] = {SVGA_CMD_DESTROY_SURFACE,
                              SVGA_CMD_DESTROY_CONTEXT,
                              SVGA_CMD_DEACTIVATE_SURFACE,
                              SVGA_CMD_READBACK_OTABLE,
                              SVGA_CMD_DESTROY_MOB,
                              SVGA_CMD_DESTROY_GB_SURFACE,
                              SVGA_CMD_DESTROY_GB_CONTEXT,
                              SVGA_CMD_INVALIDATE_GB_CONTEXT,
                              SVGA_CMD_DESTROY_GB_SHADER,
                              SVGA_CMD_SET_OTABLE_64,
                              SVGA_CMD_REDEFINE_MOB,
                              SVGA_CMD_DX_DESTROY_CONTEXT,
                              SVGA_CMD_DX_BIND_CONTEXT,
                              SVGA_CMD_DX_INVALIDATE_CONTEXT,
                              SVGA_CMD_DX_DESTROY_SRVIEW,
                              SVGA_CMD_DX_DESTROY_RTVIEW,
                              SVGA_CMD_DX_DESTROY_DSVIEW,
                              SVGA_CMD_DX_DESTROY_ELEMENT_LAYOUT,
                              SVGA_CMD_DX_DESTROY_BLEND_STATE,
                              SVGA_CMD_DX_DESTROY_DEPTH_STENCIL_STATE,
                              SVGA_CMD_DX_DESTROY_RASTERIZER_STATE,
                              SVGA_CMD_DX_DESTROY_SAMPLER,
                              SVGA_CMD_DX_DESTROY_SHADER,
                              SVGA_CMD_DX_DESTROY_STREAM_OUTPUT,
                              SVGA_CMD_DX_DESTROY_QUERY,
                              SVGA_CMD_DX_SET_COTABLE,
                              SVGA_CMD_GROW_OTABLE,
                              SVGA_CMD_DX_GROW_COTABLE};

// Three of four 'F' words come from here, the others from all formats. Colours, depth, compressed
// and planar formats, integers and a typeless one are all among them, as each takes other paths
// through copies and views.
constexpr uint32_t kFormats[] = {SVGA3D_X8R8G8B8,
                                 SVGA3D_A8R8G8B8,
                                 SVGA3D_R5G6B5,
                                 SVGA3D_BUFFER,
                                 SVGA3D_DXT1,
                                 SVGA3D_Z_D24S8,
                                 SVGA3D_NV12,
                                 SVGA3D_R8G8B8A8_UNORM,
                                 SVGA3D_R32_FLOAT,
                                 SVGA3D_R16_UINT,
                                 SVGA3D_B8G8R8A8_TYPELESS,
                                 SVGA3D_BC3_UNORM,
                                 SVGA3D_D32_FLOAT,
                                 SVGA3D_R32G32B32A32_FLOAT};
// One of these is taken for an 'L' word, and at times two are joined, which also makes
// combinations that no driver would ask for.
constexpr uint32_t kSurfaceFlags[] = {
    0,
    SVGA3D_SURFACE_CUBEMAP | SVGA3D_SURFACE_ARRAY,
    SVGA3D_SURFACE_AUTOGENMIPMAPS,
    SVGA3D_SURFACE_SCREENTARGET,
    SVGA3D_SURFACE_INACTIVE,
    SVGA3D_SURFACE_VOLUME,
    SVGA3D_SURFACE_ARRAY,
    SVGA3D_SURFACE_BIND_CONSTANT_BUFFER,
    SVGA3D_SURFACE_BIND_STREAM_OUTPUT,
    SVGA3D_SURFACE_TRANSFER_FROM_BUFFER,
    SVGA3D_SURFACE_BIND_DEPTH_STENCIL | SVGA3D_SURFACE_BIND_SHADER_RESOURCE,
    SVGA3D_SURFACE_BIND_RENDER_TARGET | SVGA3D_SURFACE_BIND_SHADER_RESOURCE,
    SVGA3D_SURFACE_BIND_VERTEX_BUFFER | SVGA3D_SURFACE_BIND_INDEX_BUFFER};
// The first entry has to remain the one for vertices and indexes: DefineTables takes
// kBufferFlags[0] for the surface that its draws read from.
constexpr uint32_t kBufferFlags[] = {
    SVGA3D_SURFACE_BIND_VERTEX_BUFFER | SVGA3D_SURFACE_BIND_INDEX_BUFFER,
    SVGA3D_SURFACE_BIND_CONSTANT_BUFFER,
    SVGA3D_SURFACE_BIND_STREAM_OUTPUT,
    SVGA3D_SURFACE_TRANSFER_FROM_BUFFER,
    SVGA3D_SURFACE_BIND_SHADER_RESOURCE,
    SVGA3D_SURFACE_BIND_STREAM_OUTPUT | SVGA3D_SURFACE_BIND_VERTEX_BUFFER};
// Values at which sums, products and comparisons of signed numbers go wrong: 0xFFFFFFF0 + 16 wraps
// to 0, and 0x80000000 is negative as an int. 33, 257 and 513 are each one more than a power of
// two.
constexpr uint32_t kHostile[] = {0xFFFFFFFF, 0xFFFFFFFE, 0x80000000, 0x7FFFFFFF, 0x10000,
                                 0xFFFF,     0x8000,     0x40000000, 0x1000,     0xFFFFFFF0,
                                 33,         257,        513,        0};

// Positions are those of the vertices. Of the shaders of a type the last one is bound.
const struct {
    // The position in this list becomes the shader's id in DefineContexts, which also sets each of
    // them in this order.
    uint32_t type;
    SM4Tokens code;
} kShaders[] = {
    {SVGA3D_SHADERTYPE_VS,
     SM4Stream(SM4_VS_4_0,
               {SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 0}),
                SM4Instr(SM4_OP_DCL_OUTPUT_SIV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, 1}),
                SM4Instr(SM4_OP_LOOP), SM4Instr(SM4_OP_BREAK), SM4Instr(SM4_OP_ENDLOOP),
                SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_INPUT), 0}),
                SM4Instr(SM4_OP_RET)})},
    // A loop without end.
    {SVGA3D_SHADERTYPE_PS,
     SM4Stream(SM4_PS_4_0,
               {SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}), SM4Instr(SM4_OP_LOOP),
                SM4Instr(SM4_OP_ENDLOOP), SM4Instr(SM4_OP_RET)})},
    {SVGA3D_SHADERTYPE_PS,
     SM4Stream(SM4_PS_4_0,
               {SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, 0x4002, 0, 0x3F800000, 0, 0}),
                SM4Instr(SM4_OP_RET)})},
};

// Both the words and the choice of commands come from such a source, so a seed stands for a
// sequence of commands. It takes remainders, since the standard's distributions may give other
// numbers with another library.
class Random {
  public:
    explicit Random(uint32_t seed) : engine_(seed) {}
    // From 0 to end - 1. `end` must not be 0, as that would divide by zero.
    uint32_t Below(uint32_t end) { return static_cast<uint32_t>(engine_() % end); }
    uint32_t Any() { return static_cast<uint32_t>(engine_()); }
    bool OneIn(uint32_t n) { return Below(n) == 0; }
    template <typename T, size_t N>
    T Of(const T (&values)[N]) {
        return values[Below(N)];
    }

  private:
    std::mt19937 engine_;
};

// Makes the words of commands, either from a form or from a command that has worked before. The
// order of calls to its random source decides everything that follows, so one more draw anywhere
// changes the rest of a run.
class Commands {
  public:
    explicit Commands(uint32_t seed) : random_(seed) {}

    // Takes what stands before the star once and what stands behind it 0 to 4 times. The result
    // has no size in front, like the examples that Change starts from.
    std::vector<uint32_t> Make(const Form& form) {
        words_.clear();
        // Chosen for the whole command, so that most are nearly sound while some have many faults.
        // Of commands with ten words, about 5 in 100 have a wrong one at 200, and about 74 in 100
        // at 8.
        wrongWords_ = random_.OneIn(4) ? 8 : 200;  // one in so many
        const char* const star = strchr(form.words, '*');
        Append(form.words, star != nullptr ? star : form.words + strlen(form.words));
        for (uint32_t n = random_.Below(5); star != nullptr && n != 0; n--) {
            Append(star + 1, form.words + strlen(form.words));
        }
        // Now and then the length is wrong: a command of 6 words gets 0 to 13, cut off or filled
        // up with zeros. The adapter has to notice this from the size alone.
        if (random_.OneIn(100)) {
            words_.resize(random_.Below(static_cast<uint32_t>(words_.size()) + 8));
        }
        return words_;
    }
    // The sender draws from the same source, so that one seed covers both its choices and the
    // words.
    Random& Source() { return random_; }

    // A command that was done once, with some words changed.
    std::vector<uint32_t> Change(std::vector<uint32_t> words) {
        // Changes 0 to 2 words, and possibly the same one twice. Without a change the command is
        // repeated as it was, which is a test too, as the state has moved on since.
        for (uint32_t n = random_.Below(3); n != 0 && !words.empty(); n--) {
            uint32_t& word = words[random_.Below(static_cast<uint32_t>(words.size()))];
            // A quarter become hostile values and three eighths ids. The rest move by -1, 0 or 1,
            // which finds errors at the edges of ranges; a 0 may wrap to 0xFFFFFFFF.
            word = random_.OneIn(4)   ? random_.Of(kHostile)
                   : random_.OneIn(2) ? random_.Below(kIds)
                                      : word + random_.Below(3) - 1;
        }
        return words;
    }

  private:
    // Reads the form from `at` up to `end`, which is either the star or the end of the string. In
    // "cn#16v" it adds a context, a small number and then 16 floats, each drawn anew.
    void Append(const char* at, const char* end) {
        while (at < end) {
            uint32_t count = 1;
            if (*at == '#') {
                char* rest;
                // Reads all digits that follow, so a count can't be followed by the literal 0 or
                // 1: "#41" would be 41 and not four ones.
                count = static_cast<uint32_t>(strtoul(at + 1, &rest, 10));
                at = rest;
            }
            for (uint32_t i = 0; i < count; i++) {
                Add(*at);
            }
            at++;
        }
    }

    // Boxes and rectangles are taken apart into words here, so each of their words has its own
    // chance of being wrong. Literals have it as well, which is how fields that should be 0 or 1
    // get tested.
    void Add(char kind) {
        switch (kind) {
            case 'b':
                return AddAll("nnnwww");
            case 'k':
                return AddAll("nnnwwwnnn");
            case 'r':
                return AddAll("nnww");
            default:
                words_.push_back(random_.OneIn(wrongWords_) ? random_.Of(kHostile) : Word(kind));
        }
    }
    // Most boxes are at the beginning of their images, and flat.
    void AddAll(const char* kinds) {
        // Drawn once for the whole box. A plain 'b' becomes "000ww1" and a plain 'k' "000ww1000",
        // which fit into many images. The depth is at index 5 in both; a rectangle has only four
        // words and never gets there.
        const bool isPlain = !random_.OneIn(3);
        for (size_t i = 0; kinds[i] != 0; i++) {
            const bool isDepth = i == 5;
            Add(isDepth && isPlain ? '1' : kinds[i] == 'n' && isPlain ? '0' : kinds[i]);
        }
    }

    // Each byte is drawn by itself, for commands that pack several small fields into a word. As
    // `byte` is a plain function pointer, only lambdas without captures can be passed.
    uint32_t Bytes(uint32_t (*byte)(Random&)) {
        return byte(random_) | byte(random_) << 8 | byte(random_) << 16 | byte(random_) << 24;
    }

    // Gives a word that could be right for its kind. Small values and zeros are favoured, because
    // a command with many words is done only if all of them are acceptable together.
    uint32_t Word(char kind) {
        switch (kind) {
            case 's':
            case 'i':
                return random_.Below(kIds);
            case 'M':
                return random_.Below(kObjects);
            case 'c':
                // DefineTables makes the contexts 0 and 1. Number 2 is there only if a random
                // command has defined it.
                return random_.Below(3);
            case 'f':
                return random_.OneIn(3) ? random_.Below(6) : 0;
            case 'm':
                return random_.OneIn(3) ? random_.Below(4) : 0;
            case 'F':
                return random_.OneIn(4) ? random_.Below(kSVGA3dFormats) : random_.Of(kFormats);
            case 'L':
                // One in eight gets a second set of flags, which may be the same one again.
                return random_.Of(kSurfaceFlags) |
                       (random_.OneIn(8) ? random_.Of(kSurfaceFlags) : 0);
            case 'B':
                return SVGA3D_BUFFER;
            case 'T':
                return random_.Of(kBufferFlags);
            case 'd':
                // A third are 1, two ninths are 1 to 100, and the others are powers of two from 1
                // to 128.
                return random_.OneIn(3)   ? 1
                       : random_.OneIn(3) ? 1 + random_.Below(100)
                                          : 1u << random_.Below(8);
            case 'w':
                // Mostly 4 or 8, which fit into small images and are whole blocks of compressed
                // formats. Some go up to 4 << 7 = 512, beyond many images, and a quarter are 1 to
                // 20, which often cut through blocks.
                return random_.OneIn(4) ? 1 + random_.Below(20)
                                        : 4u << random_.Below(random_.OneIn(4) ? 8 : 2);
            case 'n':
                // Mostly 0 to 3, and at times up to 16, to get past the end of short arrays.
                return random_.Below(random_.OneIn(4) ? 17 : 4);
            case 't':
                // The eleven tables that DefineContexts gives each DX context.
                return random_.Below(11);
            case 'S':
            case 'D':
                return 1 + random_.Below(kind == 'S' ? 3 : 5);
            case 'q':
                return random_.Below(9);
            case 'o':
                // Multiples of 16 up to 1008, so that they suit the vertices and most alignments.
                // Odd offsets come from Change.
                return random_.OneIn(2) ? 0 : random_.Below(64) * 16;
            case 'P':
                // The number of a page, not an address. Objects that commands define thus share
                // memory with those that are there already, so that one command's output can
                // become another's table.
                return kFirstObject + random_.Below(kObjects) * kPagesOfObject;
            case 'Z':
                // Up to and including all 32 pages of an object, so that the largest size just
                // fits when it starts at the beginning.
                return random_.OneIn(3) ? 0 : random_.Below(kPagesOfObject + 1) * kPageSize;
            case 'e':
                return Bytes([](Random& random) { return random.Below(8); });
            case 'g':
                return Bytes([](Random& random) { return random.Below(2); });
            case 'v':
                // Eighths from 0 to 7.875, which a float holds exactly.
                return std::bit_cast<uint32_t>(static_cast<float>(random_.Below(64)) / 8);
            case 'x':
                return random_.Any();
            default:
                // Literal digits: '3' gives 3. A letter that has no case would also end here and
                // silently give a number, so a new kind needs its own case.
                return static_cast<uint32_t>(kind - '0');
        }
    }

    Random random_;
    std::vector<uint32_t> words_;
    // Make sets it for each command. Add divides by it, so nothing may be added before Make was
    // called.
    uint32_t wrongWords_ = 0;
};

// Base 0 lets strtoul take 0x10 as well as 16. Text that isn't a number gives 0, and not the other
// value.
uint32_t GetSetting(const char* name, uint32_t otherwise) {
    const char* const text = getenv(name);
    return text != nullptr ? static_cast<uint32_t>(strtoul(text, nullptr, 0)) : otherwise;
}

// The last commands, for whoever looks for a fault.
std::array<std::string, 12> trace;
// Counts all commands that were noted and is never reset. Its remainder is the slot that is
// written next, and so also the oldest one when the trace is full.
size_t traceEnd;

// From the oldest to the newest, so the command that was running is the last line. Slots that
// weren't used yet give empty lines.
void PrintTrace() {
    for (size_t i = 0; i < trace.size(); i++) {
        fprintf(stderr, "%s\n", trace[(traceEnd + i) % trace.size()].c_str());
    }
}

// Run calls this before the command, so that one which ends the process is in the trace. 40 words
// are enough to recognise a command and keep long lists short.
void Note(uint32_t id, const std::vector<uint32_t>& words) {
    std::string& text = trace[traceEnd++ % trace.size()];
    text = std::to_string(id) + ":";
    for (size_t i = 0; i < std::min<size_t>(words.size(), 40); i++) {
        text += ' ' + std::to_string(words[i]);
    }
}

// A machine whose commands go straight to SVGACmdReader_Run and not through the FIFO.
// StartCommands first defines a sound world, in which each command must succeed; SendCommands then
// lets random ones loose on it. Both go through Run, which remembers commands that were done, so
// even the definitions become examples that are changed later.
class Hostile : public svga3dGuest::Guest {
  protected:
    // Gives the guest its tables, objects and contexts, as a driver does.
    void DefineTables() {
        // Such a machine has no tables in guest memory, so its surfaces and contexts are set up
        // with the older commands.
        if (!svgaUser.gbObjects) {
            return DefineHostBacked();
        }
        // One page for each table. It goes first, since the definitions that follow are entries in
        // these tables.
        for (uint32_t type = SVGA_OTABLE_MOB; type <= SVGA_OTABLE_DXCONTEXT; type++) {
            Setup(SVGA_CMD_SET_OTABLE_64,
                  {type, kFirstTable + type, 0, uint32_t{kPageSize}, 0, SVGA_MOB_RANGE});
        }
        for (uint32_t i = 0; i < kObjects; i++) {
            Setup(SVGA_CMD_DEFINE_MOB_64, {i, SVGA_MOB_RANGE, kFirstObject + i * kPagesOfObject, 0,
                                           kPagesOfObject * uint32_t{kPageSize}});
        }
        constexpr struct {
            // The index is the surface's id, and Draw, Copy and DefineContexts use these numbers:
            // 0 is the colour target, 1 the depth, 2 vertices and indexes, 3 constants, 4 a
            // texture that is copied from, 5 the cube, 6 the screen, 7 stream output and 8
            // transfers. New rows would also collide with ids 10 to 13 below.
            uint32_t format, width, height, levels, faces;
            uint64_t flags;
        } kSurfaces[] = {
            {SVGA3D_A8R8G8B8, 64, 64, 1, 1,
             SVGA3D_SURFACE_BIND_SHADER_RESOURCE | SVGA3D_SURFACE_BIND_RENDER_TARGET},
            {SVGA3D_D24_UNORM_S8_UINT, 64, 64, 1, 1, SVGA3D_SURFACE_BIND_DEPTH_STENCIL},
            {SVGA3D_BUFFER, 4096, 1, 1, 1, kBufferFlags[0]},
            {SVGA3D_BUFFER, 4096, 1, 1, 1, SVGA3D_SURFACE_BIND_CONSTANT_BUFFER},
            {SVGA3D_A8R8G8B8, 32, 16, 3, 1, SVGA3D_SURFACE_BIND_SHADER_RESOURCE},
            {SVGA3D_R8G8B8A8_UNORM, 16, 16, 2, 6,
             SVGA3D_SURFACE_BIND_SHADER_RESOURCE | SVGA3D_SURFACE_BIND_RENDER_TARGET |
                 SVGA3D_SURFACE_CUBEMAP | SVGA3D_SURFACE_ARRAY},
            {SVGA3D_X8R8G8B8, 640, 480, 1, 1, SVGA3D_SURFACE_SCREENTARGET},
            {SVGA3D_BUFFER, 4096, 1, 1, 1,
             SVGA3D_SURFACE_BIND_STREAM_OUTPUT | SVGA3D_SURFACE_BIND_VERTEX_BUFFER},
            {SVGA3D_BUFFER, 65536, 1, 1, 1, SVGA3D_SURFACE_TRANSFER_FROM_BUFFER},
            {SVGA3D_A8R8G8B8, 64, 64, 1, 1, SVGA3D_SURFACE_BIND_SHADER_RESOURCE},
        };
        Setup(SVGA_CMD_DEFINE_MOB_64, {kScreenObject, SVGA_MOB_RANGE,
                                       kFirstObject + kObjects * kPagesOfObject, 0, 640 * 480 * 4});
        for (uint32_t sid = 0; const auto& row : kSurfaces) {
            Setup(SVGA_CMD_DEFINE_GB_SURFACE_2,
                  {sid, static_cast<uint32_t>(row.flags), row.format, row.levels, 0, 0, row.width,
                   row.height, 1, row.faces, 0});
            // Surface 2 gets object 17, the one that is filled with vertices below. The screen's
            // 640 * 480 * 4 = 1228800 bytes need the larger object.
            Setup(SVGA_CMD_BIND_GB_SURFACE, {sid, row.width == 640 ? kScreenObject : 15 + sid});
            sid++;
        }
        // Triangles that fill everything, in the buffer of vertices.
        constexpr uint32_t kVertexObject = 17;
        std::vector<std::array<float, 4>> vertices;
        // Each three are (-1, -1), (3, -1) and (-1, 3), a triangle that contains the whole square
        // from -1 to 1. 256 vertices of 16 bytes are just the 4096 bytes of surface 2.
        for (uint32_t i = 0; i < 256; i++) {
            vertices.push_back({i % 3 == 1 ? 3.0F : -1.0F, i % 3 == 2 ? 3.0F : -1.0F, 0, 1});
        }
        PhysMem_Write((kFirstObject + kVertexObject * kPagesOfObject) * kPageSize, vertices.data(),
                      vertices.size() * sizeof vertices[0], 0, PHYSMEM_REQUESTER_CPU);
        Setup(SVGA_CMD_DEFINE_SCREEN_TARGET, {0, 640, 480, 0, 0, 0, 0});
        Setup(SVGA_CMD_BIND_SCREEN_TARGET, {0, 6, 0, 0});
        // A buffer that images are copied to, and a multisampled target.
        Setup(SVGA_CMD_DEFINE_GB_SURFACE_3,
              {10, 0, 4, SVGA3D_BUFFER, 1, 0, 0, 0, 0, 65536, 1, 1, 1});
        Setup(SVGA_CMD_BIND_GB_SURFACE, {10, 11});
        if (HasSamples()) {
            // The flags have 64 bits in this command, in the second and third word. The surface
            // has 4 samples and the size and format of surface 0, which it is resolved into.
            Setup(SVGA_CMD_DEFINE_GB_SURFACE_3, {11, static_cast<uint32_t>(kSurfaces[0].flags), 1,
                                                 SVGA3D_A8R8G8B8, 1, 4, 1, 1, 0, 64, 64, 1, 1});
            Setup(SVGA_CMD_BIND_GB_SURFACE, {11, 12});
        }
        // Compressed colours, and integers with as many bytes as their blocks.
        constexpr uint32_t kResource = SVGA3D_SURFACE_BIND_SHADER_RESOURCE;
        // 64 / 4 = 16 blocks each way, as many as the other surface has pixels, so the two can be
        // converted whole.
        Setup(SVGA_CMD_DEFINE_GB_SURFACE_2,
              {12, kResource, SVGA3D_BC1_UNORM, 1, 0, 0, 64, 64, 1, 1, 0});
        Setup(SVGA_CMD_DEFINE_GB_SURFACE_2,
              {13, kResource, SVGA3D_R16G16B16A16_UINT, 1, 0, 0, 16, 16, 1, 1, 0});
        Setup(SVGA_CMD_BIND_GB_SURFACE, {12, 13});
        Setup(SVGA_CMD_BIND_GB_SURFACE, {13, 14});
        // The numbers that SendCommands mostly picks for dxContext. Surfaces have to be there
        // before, as views and targets name them.
        for (uint32_t cid = 0; cid < 2; cid++) {
            DefineContexts(cid);
        }
        Draw();
        Copy();
    }

    // Asks for the guest's capability, as the host may have more than this machine is offered.
    static bool HasSamples() { return SVGA3d_GetDevCap(SVGA3D_CAP_SM41) != 0; }

    // One draw of each sort, so that each has an example before the random commands begin. Expects
    // the contexts as DefineContexts leaves them.
    void Draw() {
        constexpr uint32_t kTriangles = SVGA3D_PRIMITIVE_TRIANGLELIST;
        Setup(SVGA_CMD_DRAW, {0, 1, 0, kTriangles});
        Setup(SVGA_CMD_DRAW_INDEXED, {0, kTriangles | 2 << 8, 0, 2 << 8, 1 << 16, 0, 0});
        Setup(SVGA_CMD_DRAW_PRIMITIVES,
              {0, 1, 1, 3, 0, 0, 0, 2, 0, 16, 0, 0, kTriangles, 1, 2, 0, 2, 2, 0});
        // DefineContexts has left it at the last context it made, which is 1.
        dxContext = 0;
        Setup(SVGA_CMD_DX_DRAW, {3, 0});
        Setup(SVGA_CMD_DX_DRAW_INDEXED, {3, 0, 0});
        // An automatic draw takes its number of vertices from what was streamed out to the buffer,
        // so surface 7 stands in for the vertices here. They are put back afterwards.
        Setup(SVGA_CMD_DX_SET_VERTEX_BUFFERS, {0, 7, 16, 0});
        Setup(SVGA_CMD_DX_DRAW_AUTO, {0});
        Setup(SVGA_CMD_DX_SET_VERTEX_BUFFERS, {0, 2, 16, 0});
        // View 1 is of surface 5, which has a second level to fill and may be both a target and a
        // resource.
        Setup(SVGA_CMD_DX_GENERATE_MIPMAPS, {1});
        constexpr uint32_t kPredicate = 4;
        // A query needs its definition and its memory before it can begin, and has to end before
        // it can serve as a predicate. The predicate stays set, so the copies that follow in this
        // context run under it.
        Setup(SVGA_CMD_DX_DEFINE_QUERY, {0, kPredicate, 0});
        Setup(SVGA_CMD_DX_BIND_QUERY, {0, 13});
        Setup(SVGA_CMD_DX_SET_QUERY_OFFSET, {0, 0});
        Setup(SVGA_CMD_DX_BEGIN_QUERY, {0});
        Setup(SVGA_CMD_DX_END_QUERY, {0});
        Setup(SVGA_CMD_DX_SET_PREDICATION, {0, 1});
    }

    // The first surfaces have what each copy needs.
    void Copy() {
        constexpr uint32_t kFormat = SVGA3D_A8R8G8B8;
        // From surface 4 to surface 0: the box goes to (1, 2), is 8 by 8 and comes from (3, 4). It
        // ends at column 11 and row 12 of a source that is 32 by 16.
        Setup(SVGA_CMD_COPY_SURFACE, {4, 0, 0, 0, 0, 0, 1, 2, 0, 8, 8, 1, 3, 4, 0});
        Setup(SVGA_CMD_STRETCH_SURFACE,
              {4, 0, 0, 0, 0, 0, 0, 0, 0, 8, 8, 1, 0, 0, 0, 16, 16, 1, 0});
        // Here the destination comes first, the other way round than in the two commands above.
        Setup(SVGA_CMD_DX_PRED_COPY_REGION, {0, 0, 4, 0, 0, 0, 0, 8, 8, 1, 0, 0, 0});
        // Without a box the two must match, and surfaces 0 and 9 have the same size and format.
        Setup(SVGA_CMD_DX_PRED_COPY, {0, 9});
        Setup(SVGA_CMD_DX_PRESENT_BLT, {4, 0, 0, 0, 0, 0, 0, 8, 8, 1, 0, 0, 0, 16, 16, 1, 0});
        // 16 pixels of 4 bytes make the pitch of 64, and 8 such rows the 512 of a slice.
        Setup(SVGA_CMD_DX_TRANSFER_FROM_BUFFER, {8, 0, 64, 512, 0, 0, 0, 0, 0, 16, 8, 1});
        Setup(SVGA_CMD_DX_PRED_TRANSFER_FROM_BUFFER, {8, 0, 64, 512, 0, 0, 0, 0, 0, 16, 8, 1});
        Setup(SVGA_CMD_DX_COPY_SIMPLE_SURFACE, {9, 0, 0, 0, 0, 8, 8, 1, 0, 0, 0});
        if (HasSamples()) {
            Setup(SVGA_CMD_DX_RESOLVE_COPY, {0, 0, 11, 0, kFormat});
            Setup(SVGA_CMD_DX_PRED_RESOLVE_COPY, {0, 0, 11, 0, kFormat});
            // The box of 8 by 8 compressed pixels is 2 by 2 blocks, hence 2 by 2 pixels on the
            // side of the integers.
            Setup(SVGA_CMD_DX_PRED_CONVERT_REGION,
                  {12, 0, 0, 0, 0, 8, 8, 1, 13, 0, 0, 0, 0, 2, 2, 1});
            Setup(SVGA_CMD_DX_PRED_CONVERT, {12, 13});
        }
        Setup(SVGA_CMD_COPY_WHOLE_SURFACE, {9, 0});
        Setup(SVGA_CMD_DX_TRANSFER_TO_BUFFER, {0, 0, 0, 0, 0, 16, 8, 1, 10, 0, 64, 512, 0});
        Setup(SVGA_CMD_READ_SCREEN_TARGET, {0, 6, 0, 0, 13, 64, kSVGA3dNoId, 0});
    }

    // A region of memory, surfaces and contexts that the adapter keeps, and what is done with them.
    void DefineHostBacked() {
        // The region begins at kFirstObject, so OtherProcessor's writes also fall into it: at the
        // pages of objects 0 and 1, which are pages 0 and 32 of the region.
        constexpr uint32_t kRegion = 1;
        constexpr uint32_t kPages = 64;
        Setup(SVGA_CMD_DEFINE_GMR2, {kRegion, kPages});
        // Region, flags, first page and number of pages, and then the number of each page in a
        // word of its own.
        std::vector<uint32_t> pages = {kRegion, 0, 0, kPages};
        for (uint32_t i = 0; i < kPages; i++) {
            pages.push_back(kFirstObject + i);
        }
        Setup(SVGA_CMD_REMAP_GMR2, pages);
        constexpr struct {
            // Ids are indexes again: 0 is the colour target, 1 the depth, 2 the vertices, 3 the
            // texture and source of copies, and 4 a compressed image.
            uint32_t format, width, height;
        } kSurfaces[] = {{SVGA3D_A8R8G8B8, 64, 64},
                         {SVGA3D_Z_D24S8, 64, 64},
                         {SVGA3D_BUFFER, 4096, 1},
                         {SVGA3D_A8R8G8B8, 64, 64},
                         {SVGA3D_DXT1, 32, 32}};
        for (uint32_t sid = 0; const auto& [format, width, height] : kSurfaces) {
            Setup(SVGA_CMD_DEFINE_SURFACE, {sid, 0, format, 1, 0, 0, 0, 0, 0, width, height, 1});
            // Fills the whole surface from the beginning of the region, so that it has contents
            // before anything draws with it or copies it.
            Setup(SVGA_CMD_SURFACE_DMA,
                  {kRegion, 0, 0, sid, 0, 0, 1, 0, 0, 0, width, height, 1, 0, 0, 0});
            sid++;
        }
        for (uint32_t cid = 0; cid < 2; cid++) {
            Setup(SVGA_CMD_DEFINE_CONTEXT, {cid});
            Setup(SVGA_CMD_SET_RENDER_TARGET, {cid, SVGA3D_RT_COLOR0, 0, 0, 0});
            Setup(SVGA_CMD_SET_RENDER_TARGET, {cid, SVGA3D_RT_DEPTH, 1, 0, 0});
            Setup(SVGA_CMD_SET_TEXTURE_STATES, {cid, 0, SVGA3D_TS_BOUND_TEXTURE, 3});
            for (uint32_t type = SVGA3D_SHADERTYPE_VS; type <= SVGA3D_SHADERTYPE_PS; type++) {
                // The shortest shaders there can be: a word with the type and version 2.0, and the
                // one that ends the stream. Both have id 0, as vertex and pixel shaders are
                // numbered separately.
                Setup(SVGA_CMD_DEFINE_SHADER,
                      {cid, 0, type, type == SVGA3D_SHADERTYPE_VS ? 0xFFFE0200 : 0xFFFF0200,
                       0x0000FFFF});
                Setup(SVGA_CMD_SET_SHADER, {cid, type, 0});
            }
            Setup(SVGA_CMD_DRAW_PRIMITIVES, {cid, 1, 1, 3, 0, 0, 0, 2, 0, 16, 0, 0,
                                             SVGA3D_PRIMITIVE_TRIANGLELIST, 1, 2, 0, 2, 2, 0});
            Setup(SVGA_CMD_BEGIN_QUERY, {cid, 0});
            // The result goes to byte 256 of the region.
            Setup(SVGA_CMD_END_QUERY, {cid, 0, kRegion, 256});
        }
        Setup(SVGA_CMD_COPY_SURFACE, {3, 0, 0, 0, 0, 0, 1, 2, 0, 8, 8, 1, 3, 4, 0});
        Setup(SVGA_CMD_STRETCH_SURFACE,
              {3, 0, 0, 0, 0, 0, 0, 0, 0, 8, 8, 1, 0, 0, 0, 16, 16, 1, 0});
    }

    // A legacy and a DX context of that number, which can be drawn with.
    void DefineContexts(uint32_t cid) {
        constexpr uint32_t kNone = kSVGA3dNoId;
        // Objects are shared out by number: 0 and 1 are for the legacy contexts, 2 and 3 for the
        // DX ones, and 4 to 14 for the tables of DX contexts.
        Setup(SVGA_CMD_DEFINE_GB_CONTEXT, {cid});
        Setup(SVGA_CMD_BIND_GB_CONTEXT, {cid, cid, 0});
        Setup(SVGA_CMD_SET_RENDER_TARGET, {cid, SVGA3D_RT_COLOR0, 0, 0, 0});
        Setup(SVGA_CMD_SET_STREAMS, {cid, 1, 2, 16, 0});
        Setup(SVGA_CMD_SET_ELEMENTS, {cid, 1, 0x03000000, 0});

        // Most commands below don't name a context and go to this one.
        dxContext = cid;
        Setup(SVGA_CMD_DX_DEFINE_CONTEXT, {cid});
        Setup(SVGA_CMD_DX_BIND_CONTEXT, {cid, 2 + cid, 0});
        // Views, states and shaders are entries in these tables, so the tables have to be set
        // before the first of them is defined.
        for (uint32_t type = 0; type < 11; type++) {
            Setup(SVGA_CMD_DX_SET_COTABLE, {cid, 4 + type, type, 0});
        }
        Setup(SVGA_CMD_DX_DEFINE_RTVIEW, {0, 0, SVGA3D_A8R8G8B8, 3, 0, 0, 1});
        Setup(SVGA_CMD_DX_DEFINE_DSVIEW, {0, 1, SVGA3D_D24_UNORM_S8_UINT, 3, 0, 0, 1, 0});
        // All 3 levels of surface 4, and then 2 levels and 6 faces of surface 5. A view that asked
        // for more than its surface has would be refused, and Setup would report that.
        Setup(SVGA_CMD_DX_DEFINE_SRVIEW, {0, 4, SVGA3D_A8R8G8B8, 3, 0, 0, 3, 1});
        Setup(SVGA_CMD_DX_DEFINE_SRVIEW, {1, 5, SVGA3D_R8G8B8A8_UNORM, 5, 0, 0, 2, 6});
        // One element of 16 bytes, the position, which matches the stride of 16 that the vertex
        // buffer gets below.
        Setup(SVGA_CMD_DX_DEFINE_ELEMENT_LAYOUT, {0, 0, 0, SVGA3D_R32G32B32A32_FLOAT, 0, 0, 0});
        for (uint32_t id = 0; const auto& [type, code] : kShaders) {
            // Behind the entries of the table that is in the same object.
            constexpr uint32_t kObject = 14;
            // Shader `id` is at page 16 + id of object 14, which also holds the table of type 10.
            // Each may take one page at most, and the table must stay within the first half.
            const uint32_t offset = (kPagesOfObject / 2 + id) * uint32_t{kPageSize};
            const auto size = static_cast<uint32_t>(code.size() * sizeof code[0]);
            PhysMem_Write((kFirstObject + kObject * kPagesOfObject) * kPageSize + offset,
                          code.data(), size, 0, PHYSMEM_REQUESTER_CPU);
            // The size has to be known and the memory bound before the shader is set, as its code
            // is read from there.
            Setup(SVGA_CMD_DX_DEFINE_SHADER, {id, type, size});
            Setup(SVGA_CMD_DX_BIND_SHADER, {cid, id, kObject, offset});
            Setup(SVGA_CMD_DX_SET_SHADER, {id, type});
            id++;
        }
        Setup(SVGA_CMD_DX_SET_RENDER_TARGETS, {0, 0});
        Setup(SVGA_CMD_DX_SET_SHADER_RESOURCES, {0, SVGA3D_SHADERTYPE_PS, 0});
        Setup(SVGA_CMD_DX_SET_CONSTANT_BUFFER, {0, SVGA3D_SHADERTYPE_VS, 3, 0, 256});
        Setup(SVGA_CMD_DX_SET_ELEMENT_LAYOUT, {0});
        Setup(SVGA_CMD_DX_SET_VERTEX_BUFFERS, {0, 2, 16, 0});
        // The bytes of the vertices serve as indexes too, so indexed draws may get any of the
        // values that are found there.
        Setup(SVGA_CMD_DX_SET_INDEX_BUFFER, {2, SVGA3D_R16_UINT, 0});
        Setup(SVGA_CMD_DX_SET_TOPOLOGY, {SVGA3D_PRIMITIVE_TRIANGLELIST});
        // Nothing is blended or culled, and every pixel passes the depth test.
        std::vector<uint32_t> blend = {0, 0};
        // Three words for each target: with 8 of them that makes the 24 words of the form, behind
        // the id and the word of flags.
        for (uint32_t i = 0; i < kSVGADXRenderTargets; i++) {
            blend.insert(blend.end(), {0x01010200, 0x0F010102, 0});
        }
        Setup(SVGA_CMD_DX_DEFINE_BLEND_STATE, blend);
        Setup(SVGA_CMD_DX_SET_BLEND_STATE, {0, 0, 0, 0, 0, kNone});
        Setup(SVGA_CMD_DX_DEFINE_DEPTH_STENCIL_STATE,
              {0, 0x00080101, 0xFFFF0000, 0x08010101, 0x08010101});
        Setup(SVGA_CMD_DX_SET_DEPTH_STENCIL_STATE, {0, 0});
        Setup(SVGA_CMD_DX_DEFINE_RASTERIZER_STATE,
              {0, 0x00000103, 0, 0, 0, 0x00000001, std::bit_cast<uint32_t>(1.0f), 0});
        Setup(SVGA_CMD_DX_SET_RASTERIZER_STATE, {0});
    }

    // Whoever disturbs the guest may have it fail.
    void Setup(uint32_t id, const std::vector<uint32_t>& words) {
        // Commands run only when nothing earlier is pending, which is also what SendCommands
        // checks before each of its own.
        if (!SVGAFence_IsSettled()) {
            SVGAFence_SyncAndProcess();
        }
        const SVGACmdStatus status = Run(id, words);
        // Until isDisturbed_ is set, a failure means that the definitions don't fit the adapter.
        // Later, DefineTables runs again among whatever random commands and the other processor
        // left, so its commands may fail. Run has just noted the command, so it is the last of the
        // trace.
        EXPECT_TRUE(isDisturbed_ || status == SVGACmdStatus::Done)
            << id << " of " << trace[(traceEnd - 1) % trace.size()];
    }

    // `words` comes without its size. The copy is needed, as the size is put in front and the
    // vector may end up among the examples.
    SVGACmdStatus Run(uint32_t id, std::vector<uint32_t> words) {
        Note(id, words);
        Statistics& of = commands_[id];
        of.sent++;
        const bool hasSize = id >= kSVGAFirstCommand3D;
        if (hasSize) {
            // In bytes and without itself: the draw {3, 0} becomes {8, 3, 0}. Older commands have
            // a fixed length and get no size.
            words.insert(words.begin(), static_cast<uint32_t>(words.size() * sizeof(uint32_t)));
        }
        SVGACmdStatus status = SVGACmdReader_Run(SVGACmdReader_Find(id), id, words);
        // A command that takes hours is given up after some parts, as by a reset.
        constexpr uint32_t kParts = 4;
        // The same command with the same words is run again to go on where it stopped, four more
        // times at most.
        for (uint32_t i = 0; i < kParts && SVGALongCommand_IsUnfinished(); i++) {
            SVGAFence_SyncAndProcess();
            status = SVGACmdReader_Run(SVGACmdReader_Find(id), id, words);
            of.parts++;
        }
        // Also drops what is left of a command that was given up. Otherwise the next one would be
        // taken for its continuation.
        SVGALongCommand_Reset();
        if (status == SVGACmdStatus::Done) {
            // hasSize counts as 0 or 1 here, so the size is taken off only if it was added. Run
            // would add a second one when the example is sent again.
            words.erase(words.begin(), words.begin() + hasSize);
            // The fifth example replaces the first, so that they follow the state as it changes.
            of.examples[of.done++ % of.examples.size()] = std::move(words);
        }
        return status;
    }

    // Switches the adapter on, and has everything defined.
    void StartCommands() {
        SetMode(640, 480, 32);
        // All in bytes. NEXT_CMD and STOP are equal, so the FIFO is valid but empty and the
        // adapter finds no commands of its own there. It has to be described before CONFIG_DONE
        // switches it on.
        for (const auto& [word, bytes] : {std::pair(SVGA_FIFO_MIN, SVGA_FIFO_REGISTERS * 4),
                                          {SVGA_FIFO_MAX, SVGA_FIFO_REGISTERS * 8},
                                          {SVGA_FIFO_NEXT_CMD, SVGA_FIFO_REGISTERS * 4},
                                          {SVGA_FIFO_STOP, SVGA_FIFO_REGISTERS * 4}}) {
            svgaUser.fifo[word] = bytes;
        }
        Set(SVGA_REG_CONFIG_DONE, 1);
        RunFrame();
        // The GL lock is taken before the user lock, here and wherever this test needs both. The
        // other order could deadlock.
        const MKSGLLockScope glLock;
        const SVGAUserLockScope lock;
        SVGAFence_SelectQueue(SVGAFenceQueue::Fifo);
        DefineTables();
        SVGAFence_SelectQueue(SVGAFenceQueue::None);
        // From now on Setup accepts failures. Attack and StatesCanBeRestored clear this before
        // each machine they power on.
        isDisturbed_ = true;
    }

    // What happens to the adapter between commands.
    void Disturb(Random& random) {
        // Eight of twelve times this is just the usual maintenance. The others are events that
        // make the adapter give up or write back what it has in the renderer, at moments when
        // random commands have left it in any state.
        switch (random.Below(12)) {
            case 0:
                return SVGA3d_BeforeRendererChange();
            case 1:
                return SVGA3d_FlushSurfaces();
            case 2:
                return SVGA3d_CheckpointPhase(CHECKPOINT_MODE_STUNNING);
            case 3:
                return svgaUser.gbObjects ? SVGA3d_InvalidateAll() : SVGA3d_Maintain();
            default:
                return SVGA3d_Maintain();
        }
    }

    // Works in passes of up to 16 commands. Between them the locks are released and the adapter
    // may be disturbed, and every 2048 commands the world is defined anew, since random commands
    // wear it down.
    void SendCommands(uint32_t count, uint32_t seed) {
        Commands commands(seed);
        Random& random = commands.Source();
        std::vector<Form> forms;  // those of the machine
        for (const Form& form : kForms) {
            const SVGACmdEntry& entry = SVGACmdReader_Find(form.id);
            // Commands that this machine doesn't have or doesn't allow would only be refused, and
            // would take the place of those that get further.
            if (entry.row != nullptr && entry.access == SVGACmdStatus::Done) {
                forms.push_back(form);
            }
        }
        uint32_t done = 0;
        // `i` moves only at the end of the inner loop, so waiting for fences doesn't use up
        // commands. The locks are released each time round, which lets other threads finish what
        // is being waited for.
        for (uint32_t i = 0; i < count;) {
            DeliverMessages();
            const MKSGLLockScope glLock;
            const SVGAUserLockScope lock;
            SVGAFence_SyncAndProcess();
            if (!SVGAFence_IsSettled()) {
                continue;
            }
            // One pass of the adapter's thread over the guest's commands.
            SVGAFence_SelectQueue(SVGAFenceQueue::Fifo);
            // Passes end at multiples of 16 even if an earlier one was cut short, so no multiple
            // of 2048 is stepped over. The first is 0, so everything is defined twice at the
            // start.
            if (i % 2048 == 0) {
                SVGA3d_FifoOff();
                DefineTables();
            }
            // Mostly one of the contexts that exist; one pass in 50 has an id that most likely
            // doesn't.
            dxContext = random.OneIn(50) ? random.Any() : random.Below(2);
            do {
                const Form& form = forms[random.Below(static_cast<uint32_t>(forms.size()))];
                if (std::ranges::find(kRare, form.id) != std::end(kRare) && !random.OneIn(16)) {
                    // Goes on to the loop's condition, so a rare command that is passed over still
                    // counts as one of `count`, though it isn't sent.
                    continue;
                }
                const Statistics& of = commands_[form.id];
                const size_t examples = std::min<size_t>(of.done, of.examples.size());
                // Two of three times a command that was done before is changed, if there is one.
                // Forms with the same id share their examples, so the words may come from another
                // form than the one that was drawn.
                std::vector<uint32_t> words =
                    examples != 0 && !random.OneIn(3)
                        ? commands.Change(of.examples[random.Any() % examples])
                        : commands.Make(form);
                done += Run(form.id, words) == SVGACmdStatus::Done;
            } while (++i % 16 != 0 && SVGAFence_IsSettled());
            SVGAFence_SelectQueue(SVGAFenceQueue::None);
            if (random.OneIn(20)) {
                Disturb(random);
            }
        }
        printf("%u of %u commands were done, %u draws:", done, count, numCheckedDraws);
        for (const auto& [id, of] : commands_) {
            printf(" %u:%u/%u", id, of.done, of.sent);
            if (of.parts != 0) {
                printf("+%u", of.parts);
            }
        }
        printf("\n");
        // With fewer than one in 20 done, the test would mostly show that nonsense is refused, and
        // would no longer reach the code behind the checks. For 30000 commands that is more than
        // 1500.
        EXPECT_GT(done, count / 20);
    }

    // Defined further down, as it needs the complete OtherProcessor.
    void Attack(uint32_t count);

    bool isDisturbed_ = false;
    struct Statistics {
        uint32_t sent = 0;
        uint32_t done = 0;
        uint32_t parts = 0;                             // behind the first one
        std::array<std::vector<uint32_t>, 4> examples;  // the last ones that were done
    };
    // References into a map stay valid when others are added, and Run and SendCommands hold some
    // while commands run.
    std::map<uint32_t, Statistics> commands_;
};

}  // namespace

// Outside the unnamed namespace, as the adapter's own code has to find it when the test is linked.
// It stands in for the context that comes with a command buffer.
uint32_t SVGACB_GetDXContext() { return dxContext; }

namespace {

// Rewrites words of the guest's tables and objects while the commands run.
class OtherProcessor {
  public:
    // The thread may run before the constructor returns. It reads only seed_ and stop_, which are
    // initialised by then.
    explicit OtherProcessor(uint32_t seed) : seed_(seed) {
        VERIFY(VThread_CreateThread(Run, this, "otherCPU", &id_));
    }
    ~OtherProcessor() {
        // Has to come first, as the thread leaves its loop only when it sees this.
        stop_ = true;
        VThread_DestroyThread(id_);
    }

  private:
    static void Run(void* data) {
        auto* const self = static_cast<OtherProcessor*>(data);
        // Its own source, since the one of the commands can't be shared between threads. When its
        // writes fall between commands depends on timing, so the same seed may still give a
        // different run.
        Random random(self->seed_);
        while (!self->stop_) {
            // Tables are hit once in 32 writes, because a broken entry can spoil an object for all
            // commands after it.
            const bool isTable = random.OneIn(32);
            const uint32_t page =
                isTable ? kFirstTable + random.Below(6)
                        : kFirstObject + random.Below(kObjects) * kPagesOfObject + random.Below(2);
            // A whole word within the first 1024 bytes of the page, where the entries and contexts
            // in use mostly are. For objects it is one of their first two pages.
            const uint64_t address = uint64_t{page} * kPageSize + random.Below(256) * 4;
            // Small numbers are twice as frequent as hostile ones, as they can pass for ids, types
            // and sizes and so get further.
            uint32_t word = random.OneIn(3) ? random.Of(kHostile) : random.Below(64);
            PhysMem_Write(address, &word, sizeof word, 0, PHYSMEM_REQUESTER_CPU);
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    }

    const uint32_t seed_;
    std::atomic<bool> stop_ = false;
    VThreadID id_ = 0;
};

void Hostile::Attack(uint32_t count) {
    // The process still ends after this: when the handler of SIGABRT returns, abort finishes its
    // work.
    signal(SIGABRT, [](int) { PrintTrace(); });
    count = GetSetting("QEV_TEST_COMMANDS", count);
    const uint32_t seed = GetSetting("QEV_TEST_SEED", 1);
    // Version 16 has its objects in guest memory, and with version 9 the adapter keeps them, so
    // the two take different paths from DefineTables on.
    for (const char* const version : {"16", "9"}) {
        SCOPED_TRACE(version);
        isDisturbed_ = false;
        // Examples of one machine may be commands that the other doesn't have.
        commands_.clear();
        PowerOn3D("memsize = 16\nvirtualHW.version = " + std::string(version) + "\n");
        StartCommands();
        // Starts when everything is defined, as Setup expects no failures before, and ends with
        // this round, before the next machine is powered on.
        const OtherProcessor other(seed);
        SendCommands(count, seed);
    }
}

TEST_F(Hostile, CommandsReachNothingOfOthers) { Attack(30000); }

// What a guest has done with objects that the adapter keeps can always be restored.
TEST_F(Hostile, StatesCanBeRestored) {
    const std::string settings = "memsize = 16\nvirtualHW.version = 9\n";
    const uint32_t seed = GetSetting("QEV_TEST_SEED", 1);
    for (uint32_t i = 0; i < 4; i++) {
        SCOPED_TRACE(seed + i);
        // commands_ is kept, so later rounds also change examples from earlier ones. A round that
        // fails may therefore not fail when it is run alone.
        isDisturbed_ = false;
        PowerOn3D(settings);
        StartCommands();
        SendCommands(GetSetting("QEV_TEST_COMMANDS", 1500), seed + i);
        {
            const MKSGLLockScope glLock;
            const SVGAUserLockScope lock;
            // Lets the adapter prepare for the checkpoint, under the locks. They are released at
            // the end of the block, before the state is saved.
            SVGA3d_CheckpointPhase(CHECKPOINT_MODE_STUNNING);
        }
        TestCheckpoint saved;
        ASSERT_EQ(saved.Save("SVGA"), CHECKPOINT_DONE);
        // Powers the first machine off, so that the second one can get its state only from the
        // checkpoint.
        TearDown();
        // In force before the second machine is powered on and until the round ends, so that it
        // starts as a restored one.
        const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
        PowerOn3D(settings);
        // Restoring works on a copy, so that `saved` stays as it was written for the comparison.
        TestCheckpoint given = saved;
        ASSERT_EQ(given.Restore("SVGA"), CHECKPOINT_DONE);
        TestCheckpoint again;
        ASSERT_EQ(again.Save("SVGA"), CHECKPOINT_DONE);
        // Whatever the restore loses or changes shows here, without the test having to know what a
        // checkpoint contains.
        EXPECT_EQ(again, saved);
    }
}

// The same with OpenGL, whose drivers must take whatever the adapter lets through.
class HostileToGL : public Hostile {
  protected:
    void SetUp() override {
        // The temporary ends with this statement, so its GL is gone before the fixture starts a
        // renderer.
        const bool hasGL = GLTest({}).Starts();
        MKSLocks_Exit();
        if (!hasGL) {
            GTEST_SKIP() << "there is no OpenGL here";
        }
    }
    void StartRenderer() override { StartGL(); }
};

// A tenth of the commands, unless QEV_TEST_COMMANDS says otherwise, for each of the two versions.
TEST_F(HostileToGL, CommandsDontEndTheProcess) { Attack(3000); }

}  // namespace
