/*
 * Implements the rasterizer's plugin table in plain memory, so that code which uses the table can
 * be run and its effects inspected. The table creates a screen, the screen creates pipes and
 * resources, and a pipe creates views and draws. SetFramebuffer, SetViewport and SetVertexBuffers
 * store what Draw later reads, so they have to come before it. Many calls leave a line of text,
 * and shader programs are recorded as text too; both are collected with the Take functions at the
 * end. All of this state is global and without locks, so there can be only one user at a time.
 */
#include "mks/renderers/software/testing/memoryRasterizer.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <span>

#include "lib/string/str.h"

namespace {

// Grows until TakeRasterizerCalls empties it, so a test should take the lines of its setup before
// the part it wants to look at.
std::vector<std::string> calls;
// One string per instruction. Labels are indices into it.
std::vector<std::string> program;
// Counts screens, pipes, resources, views, shaders and queries: creating one adds 1, destroying it
// subtracts 1. Once everything has been destroyed it has to be back at its earlier value.
// Transfers and program builders aren't counted.
int numObjects;

// The arguments go to a printf style function through a template, so they have to match the format
// exactly.
template <typename... Args>
void Note(const char* format, Args... args) {
    calls.push_back(Str_AsprintfOrPanic(format, args...));
}

// ---- Formats ----

constexpr SWPFormatDescription kColor = {SWP_FORMAT_B8G8R8A8, "B8G8R8A8",  1, 1, 32, 0,
                                         SWP_SPACE_RGB,       {2, 1, 0, 3}};
// The last four numbers say which stored channel red, green, blue and alpha come from. Blue is
// stored first, so red reads channel 2. Alpha isn't stored and reads as 1.
constexpr SWPFormatDescription kOpaque = {
    SWP_FORMAT_B8G8R8X8, "B8G8R8X8", 1, 1, 32, 0, SWP_SPACE_RGB, {2, 1, 0, SWP_SWIZZLE_1}};
constexpr SWPFormatDescription kRGB565 = {
    SWP_FORMAT_B5G6R5, "B5G6R5", 1, 1, 16, 0, SWP_SPACE_RGB, {2, 1, 0, SWP_SWIZZLE_1}};
// The depth colour space together with a first channel that is present makes AddBindings in
// svga2Surface.cc treat this as a depth format.
constexpr SWPFormatDescription kDepth = {
    SWP_FORMAT_Z16, "Z16", 1, 1, 16, 0, SWP_SPACE_DEPTH, {0, SWP_SWIZZLE_NONE, 6, 6}};
// The format that svga2_define_surface gives to buffers. With 8 bits per pixel, the width of the
// resource is its size in bytes.
constexpr SWPFormatDescription kByte = {SWP_FORMAT_R8, "R8",        1, 1, 8, 0,
                                        SWP_SPACE_RGB, {0, 4, 4, 5}};

// Also decides what the screen supports, so a format added to this list is accepted everywhere at
// once. Returns null for all others.
const SWPFormatDescription* GetFormatDescription(uint32_t format) {
    for (const SWPFormatDescription* description : {&kColor, &kOpaque, &kRGB565, &kDepth, &kByte}) {
        if (description->format == format) {
            return description;
        }
    }
    return nullptr;
}

// ---- Resources ----

struct Resource : SWPResource {
    std::vector<uint8_t> bytes;  // levels one after another

    // The format must be one of those described above, since the result isn't tested for null.
    uint32_t PixelBytes() const { return GetFormatDescription(desc.format)->blockBits / 8; }
    // Halves with each level but stays at 1 or more: a width of 5 goes 5, 2, 1, 1.
    uint32_t Width(uint32_t level) const { return std::max(desc.width >> level, 1u); }
    // The 1 has no suffix because the shifted height is an int here, and std::max needs both
    // arguments to have the same type.
    uint32_t Height(uint32_t level) const { return std::max(desc.height >> level, 1); }
    // Slices of a volume and layers of an array are stored alike. The number doesn't shrink with
    // the level.
    uint32_t NumLayers() const { return std::max(desc.depth, desc.arraySize); }
    // The first factor is widened so that the whole product is computed as size_t.
    size_t LevelBytes(uint32_t level) const {
        return size_t{Width(level)} * Height(level) * NumLayers() * PixelBytes();
    }
    // Skips the levels before this one, then counts layers, rows and pixels. In a 4 by 4 resource
    // with 4 bytes per pixel and one layer, pixel (1, 1) of level 1 is at 64 + (1 * 2 + 1) * 4 =
    // 76. The coordinates aren't checked, so they must lie inside the level.
    uint8_t* At(uint32_t level, uint32_t x, uint32_t y, uint32_t layer) {
        size_t start = 0;
        for (uint32_t i = 0; i < level; i++) {
            start += LevelBytes(i);
        }
        return bytes.data() + start +
               ((size_t{layer} * Height(level) + y) * Width(level) + x) * PixelBytes();
    }
};

// The cast is valid because CreateResource makes every resource as this type.
Resource& R(SWPResource* resource) { return *static_cast<Resource*>(resource); }

SWPResource* CreateResource(SWPScreen* screen, const SWPResourceDesc* desc) {
    auto* resource = new Resource;
    // This first reference belongs to the caller.
    resource->references = 1;
    resource->screen = screen;
    resource->desc = *desc;
    size_t size = 0;
    // lastLevel is an index and not a count, so it is included; 0 still gives one level.
    for (uint32_t level = 0; level <= desc->lastLevel; level++) {
        size += resource->LevelBytes(level);
    }
    // New bytes are zero, so a resource starts out black and drawn pixels stand out.
    resource->bytes.resize(size);
    numObjects++;
    return resource;
}

// ---- The pipe ----

struct State {
    // Only what Draw needs is kept. The structs are copied but no references are taken, so the
    // surfaces and buffers they point to have to live until the last draw that uses them.
    SWPFramebuffer framebuffer;
    SWPViewport viewport;
    SWPVertexBuffer vertices;
} state;

// Hands out a pointer straight into the resource, so writes take effect at once and unmap only
// deletes the transfer. The usage flags are ignored and nothing is discarded. Each map needs its
// unmap, or the transfer is leaked.
void* Map(SWPPipe*, SWPResource* resource, uint32_t level, uint32_t, const SWPBox* box,
          SWPTransfer** transfer) {
    Resource& from = R(resource);
    // The pitch is that of the whole level, however narrow the box is, because the pointer goes
    // into the full image.
    const uint32_t stride = from.Width(level) * from.PixelBytes();
    *transfer = new SWPTransfer{resource, stride, stride * from.Height(level)};
    return from.At(level, box->x, box->y, box->z);
}

// Copies row by row, as the two levels may have different widths. Both formats must have the same
// number of bytes per pixel, since the destination's is used for both sides. Source and
// destination rows must not overlap because of memcpy.
void CopyRegion(SWPPipe*, SWPResource* dst, uint32_t dstLevel, uint32_t x, uint32_t y, uint32_t z,
                SWPResource* src, uint32_t srcLevel, const SWPBox* box) {
    for (int32_t layer = 0; layer < box->depth; layer++) {
        for (int32_t row = 0; row < box->height; row++) {
            std::memcpy(R(dst).At(dstLevel, x, y + row, z + layer),
                        R(src).At(srcLevel, box->x, box->y + row, box->z + layer),
                        size_t(box->width) * R(dst).PixelBytes());
        }
    }
}

// Sets each pixel whose centre is inside the triangle or on its edge. There is no culling,
// scissor, depth test or shading, and without a colour target nothing happens.
void FillTriangle(const float (*corners)[2]) {
    SWPSurface* target = state.framebuffer.colors[0];
    // The sign tells on which side of the line from a to b the point lies; 0 is on the line.
    const auto side = [&](int a, int b, float x, float y) {
        return (corners[b][0] - corners[a][0]) * (y - corners[a][1]) -
               (corners[b][1] - corners[a][1]) * (x - corners[a][0]);
    };
    for (uint32_t y = 0; target && y < target->height; y++) {
        for (uint32_t x = 0; x < target->width; x++) {
            const float px = x + 0.5f, py = y + 0.5f;
            const float sides[] = {side(0, 1, px, py), side(1, 2, px, py), side(2, 0, px, py)};
            // Inside means the same side of all three edges. Both signs are accepted, so the
            // winding doesn't matter. For corners (0, 0), (4, 0), (0, 4), pixel (0, 0) gives 2,
            // 12, 2 and is set, while (3, 3) gives 14, -12, 14 and isn't.
            if (std::all_of(sides, sides + 3, [](float s) { return s >= 0; }) ||
                std::all_of(sides, sides + 3, [](float s) { return s <= 0; })) {
                // Writes ones to all bytes, alpha included, whatever the format. Only the first
                // level and layer of the view are drawn to.
                std::memset(
                    R(target->resource).At(target->desc.firstLevel, x, y, target->desc.firstLayer),
                    0xFF, R(target->resource).PixelBytes());
            }
        }
    }
}

// Records the call before anything else, so draws that set no pixels are listed too. Vertices are
// taken without a shader: the first two floats of each are its position, and the viewport is
// applied to them directly. Instances are recorded but drawn once.
void Draw(SWPPipe*, const SWPDraw* draw) {
    Note("draw primitive %u count %u start %u instances %u%s", draw->primitive, draw->count,
         draw->start, draw->instanceCount, draw->indexSize ? " indexed" : "");
    const SWPVertexBuffer& buffer = state.vertices;
    // A buffer resource goes before user memory. With neither, data is null and the loop below
    // doesn't start.
    const uint8_t* data = buffer.resource ? R(buffer.resource).bytes.data()
                                          : static_cast<const uint8_t*>(buffer.userData);
    const bool isFan = draw->primitive == SWP_PRIMITIVE_TRIANGLE_FAN;
    // Indexed draws are only recorded. A fan moves on by one vertex per triangle, other primitives
    // by three, and an incomplete triangle at the end is dropped.
    for (uint32_t i = 0; data && !draw->indexSize && i + 2 < draw->count; i += isFan ? 1 : 3) {
        float corners[3][2];
        for (uint32_t corner = 0; corner < 3; corner++) {
            // Corner 0 of a fan is the first vertex each time. Four vertices make the triangles 0,
            // 1, 2 and 0, 2, 3.
            const uint32_t vertex = draw->start + (isFan && corner == 0 ? 0 : i + corner);
            float position[2];
            // Copied because the offset and the stride may leave the floats unaligned.
            std::memcpy(position, data + buffer.offset + vertex * buffer.stride, sizeof position);
            for (uint32_t axis = 0; axis < 2; axis++) {
                // With the values svga2_viewport gives for 4 by 4 pixels, the position (-1, 1)
                // becomes (-1 * 2 + 2, 1 * -2 + 2) = (0, 0), the upper left corner.
                corners[corner][axis] =
                    position[axis] * state.viewport.scale[axis] + state.viewport.translate[axis];
            }
        }
        FillTriangle(corners);
    }
}

// Shared by surfaces, sampler views and stream targets. The object begins with one reference for
// the caller and takes one on the resource, which therefore outlives its views even when the
// surface table has let go of it.
template <typename T>
T* CreateView(SWPPipe* pipe, SWPResource* resource) {
    auto* object = new T{};
    object->references = 1;
    object->pipe = pipe;
    object->resource = resource;
    __atomic_add_fetch(&resource->references, 1, __ATOMIC_RELAXED);
    numObjects++;
    return object;
}
template <typename T>
void DestroyView(SWPPipe*, T* object) {
    // Takes over the reference from CreateView and releases it at the end of the function. It has
    // to be made before the delete, which ends the object it reads the pointer from.
    const SWPRef<SWPResource> resource(object->resource);
    delete object;
    numObjects--;
}

// Drawing, clears and queries leave a record, while viewports, scissors, clip planes and constant
// buffers set here are ignored. The viewport Draw uses comes from the plugin table's SetViewport
// instead.
const SWPPipeOps pipeOps = {
    .destroy =
        [](SWPPipe* pipe) {
            delete pipe;
            numObjects--;
        },
    .draw = Draw,
    .clear = [](SWPPipe*, uint32_t buffers, const SWPColor*, double,
                uint32_t) { Note("clear buffers %#x", buffers); },
    .clearColor = [](SWPPipe*, SWPSurface*, const SWPColor* color, uint32_t width, uint32_t height,
                     bool) { Note("clearColor %ux%u %g", width, height, color->f[0]); },
    .clearDepthStencil = [](SWPPipe*, SWPSurface*, uint32_t buffers, double depth, uint32_t,
                            uint32_t, uint32_t,
                            bool) { Note("clearDepthStencil %u %g", buffers, depth); },
    .map = Map,
    .unmap = [](SWPPipe*, SWPTransfer* transfer) { delete transfer; },
    .writeBuffer =
        [](SWPPipe*, SWPResource* buffer, uint32_t, uint32_t offset, uint32_t size,
           const void* data) { std::memcpy(R(buffer).bytes.data() + offset, data, size); },
    .copyRegion = CopyRegion,
    .createSurface =
        [](SWPPipe* pipe, SWPResource* resource, const SWPViewDesc* desc) {
            auto* surface = CreateView<SWPSurface>(pipe, resource);
            surface->desc = *desc;
            // The size is that of the view's first level, so FillTriangle stays inside a smaller
            // mipmap.
            surface->width = R(resource).Width(desc->firstLevel);
            surface->height = R(resource).Height(desc->firstLevel);
            return surface;
        },
    .destroySurface = DestroyView<SWPSurface>,
    .createSamplerView =
        [](SWPPipe* pipe, SWPResource* resource, const SWPViewDesc* desc) {
            auto* view = CreateView<SWPSamplerView>(pipe, resource);
            view->desc = *desc;
            return view;
        },
    .destroySamplerView = DestroyView<SWPSamplerView>,
    .createStreamTarget = [](SWPPipe* pipe, SWPResource* buffer, uint32_t,
                             uint32_t) { return CreateView<SWPStreamTarget>(pipe, buffer); },
    .destroyStreamTarget = DestroyView<SWPStreamTarget>,
    .setViewports = [](SWPPipe*, uint32_t, uint32_t, const SWPViewport*) {},
    .setScissors = [](SWPPipe*, uint32_t, uint32_t, const SWPScissor*) {},
    .setClipPlanes = [](SWPPipe*, const float (*)[4]) {},
    .setConstantBuffer = [](SWPPipe*, uint32_t, uint32_t, SWPResource*, uint32_t, uint32_t) {},
    .flush = [](SWPPipe*, SWPFence**, uint32_t) {},
    .createShader =
        [](SWPPipe*, uint32_t stage, const SWPShaderDesc*) {
            numObjects++;
            // The handle is just an allocated number. Nothing reads it, but each one has its own
            // address and can be deleted, which is all the callers need.
            return reinterpret_cast<SWPShader*>(new uint32_t(stage));
        },
    .createQuery =
        [](SWPPipe*, uint32_t type, uint32_t) {
            numObjects++;
            return reinterpret_cast<SWPQuery*>(new uint32_t(type));
        },
    .destroyQuery =
        [](SWPPipe*, SWPQuery* query) {
            // Has to be the type that createQuery allocated, as SWPQuery is only a name for the
            // handle.
            delete reinterpret_cast<uint32_t*>(query);
            numObjects--;
        },
    .beginQuery = [](SWPPipe*, SWPQuery*) { Note("beginQuery"); },
    .endQuery = [](SWPPipe*, SWPQuery*) { Note("endQuery"); },
    .getQueryResult =
        [](SWPPipe*, SWPQuery*, bool, uint64_t* result) {
            // Begin and end don't affect the result, and only the first word is written. The call
            // succeeds at once, so nobody has to wait.
            result[0] = 5;  // each time
            return true;
        },
};

// The capabilities have one fixed answer per type, 12 or 8.5, whichever is asked for. Support for
// a format doesn't depend on the target, the samples or the binding.
const SWPScreenOps screenOps = {
    .destroy =
        [](SWPScreen* screen) {
            delete screen;
            numObjects--;
        },
    .getName = [](SWPScreen*) { return "memory"; },
    .getInt = [](SWPScreen*, uint32_t) { return 12; },
    .getFloat = [](SWPScreen*, uint32_t) { return 8.5f; },
    .createPipe =
        [](SWPScreen* screen, void*, uint32_t) {
            numObjects++;
            // The pipe keeps a plain pointer to its screen and doesn't hold a reference.
            return new SWPPipe{&pipeOps, screen};
        },
    .isFormatSupported = [](SWPScreen*, uint32_t format, uint32_t, uint32_t,
                            uint32_t) { return GetFormatDescription(format) != nullptr; },
    .createResource = CreateResource,
    .destroyResource =
        [](SWPScreen*, SWPResource* resource) {
            // Deleted as the derived type, so that the vector with the bytes is freed as well.
            delete static_cast<Resource*>(resource);
            numObjects--;
        },
    .waitFence = [](SWPScreen*, SWPFence*, uint64_t) { return true; },
    .releaseFence = [](SWPScreen*, SWPFence*) {},
};

// ---- Programs ----

struct Builder {
    // Hands out register numbers, counted separately for each kind. The text isn't in here but in
    // the global program, which is why two programs can't be built at the same time.
    int32_t numTemps = 0;
    int32_t numImmediates = 0;
    int32_t numOutputs = 0;
    uint32_t numInstructions = 0;
};
// SWPBuilder is only the name of the handle; the object behind it is the Builder from
// CreateProgram.
Builder& B(SWPBuilder* builder) { return *reinterpret_cast<Builder*>(builder); }

// The register file is the index. File 7, used for immediates, gives L, and 8, used for system
// values, gives V. Unknown files give a question mark instead of failing.
const char* FileName(uint32_t file) {
    static const char* const names[] = {"_", "C", "I", "O", "T", "S", "?", "L", "V", "?", "R"};
    return file < std::size(names) ? names[file] : "?";
}

std::string Text(const SWPDst& dst) {
    std::string text = FileName(dst.file) + std::to_string(dst.index) + ".";
    for (unsigned i = 0; i < 4; i++) {
        // The lowest bit is x: a mask of 5 gives xz.
        if (dst.writeMask >> i & 1) {
            text += "xyzw"[i];
        }
    }
    return text + (dst.saturate ? "_sat" : "");
}
// With two dimensions the first index stands before the brackets: file 1 with index2D 1 and index
// 2 gives C1[2].xyzw. A minus sign goes in front of everything.
std::string Text(const SWPSrc& src) {
    std::string text = (src.negate ? "-" : "") + std::string(FileName(src.file)) +
                       (src.dimension ? std::to_string(src.index2D) + "[" : "") +
                       std::to_string(src.index) + (src.dimension ? "]." : ".");
    for (unsigned i = 0; i < 4; i++) {
        // Two bits per channel, the lowest for x. 0xE4 gives 0, 1, 2, 3 and so xyzw; 0 gives xxxx.
        text += "xyzw"[src.swizzle >> 2 * i & 3];
    }
    return text;
}

// Writes destinations, opcode and sources in one line, with the opcode as a number. Opcode 1 from
// file 2 to file 4 gives "T0.xyzw = 1 I1.xyzw". Without a destination the line starts with the
// opcode.
void Emit(SWPBuilder* builder, uint32_t opcode, std::span<const SWPDst> dst,
          std::span<const SWPSrc> src) {
    std::string text;
    for (const SWPDst& d : dst) {
        text += Text(d) + " ";
    }
    text += (dst.empty() ? "" : "= ") + std::to_string(opcode);
    for (const SWPSrc& s : src) {
        text += " " + Text(s);
    }
    program.push_back(text);
    // Has to go up with each line added to program, because GetInstructionNumber reports it and
    // jump targets are written with it.
    B(builder).numInstructions++;
}

SWPSrc Register(uint32_t file, int32_t index) {
    SWPSrc src;
    src.file = file;
    src.index = index;
    // Each channel reads itself, which is the order xyzw.
    src.swizzle = 0xE4;
    return src;
}
SWPDst Target(uint32_t file, int32_t index) {
    SWPDst dst;
    dst.file = file;
    dst.index = index;
    // All four channels are written unless the caller narrows the mask.
    dst.writeMask = 0xF;
    return dst;
}
// Only the number of the immediate is kept and its value is dropped, so the text shows L0, L1 and
// so on. All types share one counter, and equal values get separate numbers.
template <typename T>
SWPSrc Immediate(SWPBuilder* builder, const T*, uint32_t) {
    constexpr uint32_t kImmediateFile = 7;
    return Register(kImmediateFile, B(builder).numImmediates++);
}

// Callers only pass this back, so any address that isn't null will do. It must not be used as a
// real SWPStateContext; the same goes for the blitter below.
SWPStateContext* const kStateContext = reinterpret_cast<SWPStateContext*>(&state);
SWPBlitter* const kBlitter = reinterpret_cast<SWPBlitter*>(&calls);
// Every finished program returns this one array. It is static, so the functions that free tokens
// have nothing to do.
const uint32_t kTokens[] = {1};

// Serves all three shader stages, and works for shaders from createShader and MakeShader because
// both allocate a uint32_t.
void DeleteShader(SWPStateContext*, SWPShader* shader) {
    delete reinterpret_cast<uint32_t*>(shader);
    numObjects--;
}
void BindShader(SWPStateContext*, SWPShader*) {}
SWPShader* MakeShader() {
    numObjects++;
    return reinterpret_cast<SWPShader*>(new uint32_t);
}

}  // namespace

// The entries fall into three groups: those that store or record something, those that build
// program text, and those that do nothing because Draw doesn't depend on them. The null entries
// must not be called. DestroyStateContext clears the stored state, so that a later user doesn't
// draw with pointers left from an earlier one.
const SWPluginTable memoryRasterizer = {
    .CreateStateContext = [](SWPPipe*, uint32_t) { return kStateContext; },
    .DeletePixelShader = DeleteShader,
    .DeleteGeometryShader = DeleteShader,
    .DeleteVertexShader = DeleteShader,
    .DestroyStateContext = [](SWPStateContext*) { state = {}; },
    .RestoreState = [](SWPStateContext*) { Note("RestoreState"); },
    .SaveState = [](SWPStateContext*, uint32_t groups) { Note("SaveState %u", groups); },
    .SetBlend = [](SWPStateContext*, const SWPBlendState*) {},
    .SetBlendColor = [](SWPStateContext*, const float*) {},
    .SetDepthStencilAlpha = [](SWPStateContext*, const SWPDepthStencilAlpha*) {},
    .BindPixelShader = BindShader,
    .SetFramebuffer = [](SWPStateContext*,
                         const SWPFramebuffer* value) { state.framebuffer = *value; },
    .BindGeometryShader = BindShader,
    .SetRasterizer = [](SWPStateContext*, const SWPRasterizer*) {},
    .SetRenderCondition = [](SWPStateContext*, SWPQuery*, bool, uint32_t) {},
    .SetSampleMask = [](SWPStateContext*, uint32_t) {},
    .SetSamplerViews = [](SWPStateContext*, uint32_t, uint32_t, SWPSamplerView* const*) {},
    .SetStencilRef = [](SWPStateContext*, const uint8_t*) {},
    .SetStreamOutputs = [](SWPStateContext*, uint32_t, SWPStreamTarget* const*, const uint32_t*) {},
    .SetVertexBuffers =
        [](SWPStateContext*, uint32_t, uint32_t count, const SWPVertexBuffer* buffers) {
            // Only the first buffer is kept and the slot it is meant for is ignored. A count of 0
            // unbinds it, and draws then set no pixels.
            state.vertices = count ? buffers[0] : SWPVertexBuffer{};
        },
    .SetVertexElements = [](SWPStateContext*, uint32_t, const SWPVertexElement*) {},
    .BindVertexShader = BindShader,
    .SetViewport = [](SWPStateContext*, const SWPViewport* value) { state.viewport = *value; },
    .SetSampler = [](SWPStateContext*, uint32_t, uint32_t, const SWPSampler*) {},
    .CommitSamplers = [](SWPStateContext*, uint32_t) {},
    .Unused25 = nullptr,
    .DuplicateTokens = [](const uint32_t* tokens) { return tokens; },
    .FreeTokens = [](const uint32_t*) {},
    .DeclareTemporaryArray =
        [](SWPBuilder* builder, uint32_t size, uint32_t) {
            // Reserves a run of numbers and returns the first. With 2 temporaries in use, an array
            // of 3 gets T2 to T4 and the next one is T5.
            const SWPDst first = Target(SWP_FILE_TEMPORARY, B(builder).numTemps);
            B(builder).numTemps += static_cast<int32_t>(size);
            return first;
        },
    .DeclareConstant = [](SWPBuilder*, uint32_t i) { return Register(SWP_FILE_CONSTANT, i); },
    .DeclareConstantRange = [](SWPBuilder*, uint32_t, uint32_t, uint32_t) {},
    .DeclarePixelInput = [](SWPBuilder*, uint32_t, uint32_t index, uint32_t, uint32_t, uint32_t,
                            uint32_t, uint32_t) { return Register(SWP_FILE_INPUT, index); },
    .DeclareImmediateFloat = Immediate<float>,
    .DeclareImmediateBlock = Immediate<uint32_t>,
    .DeclareImmediateInt = Immediate<int32_t>,
    .DeclareImmediateUint = Immediate<uint32_t>,
    .DeclareGeometryInput = [](SWPBuilder*, uint32_t, uint32_t index, uint32_t,
                               uint32_t) { return Register(SWP_FILE_INPUT, index); },
    .DeclareOutput = [](SWPBuilder* builder, uint32_t, uint32_t, uint32_t, uint32_t,
                        uint32_t) { return Target(SWP_FILE_OUTPUT, B(builder).numOutputs++); },
    .DeclareSampler = [](SWPBuilder*, uint32_t i) { return Register(SWP_FILE_SAMPLER, i); },
    .DeclareSamplerView = [](SWPBuilder*, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t,
                             uint32_t) {},
    .DeclareSystemValue = [](SWPBuilder*, uint32_t semantic,
                             uint32_t) { return Register(8, semantic); },
    .DeclareTemporary =
        [](SWPBuilder* builder) { return Target(SWP_FILE_TEMPORARY, B(builder).numTemps++); },
    .DeclareVertexInput = [](SWPBuilder*, uint32_t i) { return Register(SWP_FILE_INPUT, i); },
    .CreateProgram =
        [](uint32_t) {
            // Text that hasn't been taken yet is lost here, so TakeProgramText has to be called
            // before the next program is begun.
            program.clear();
            return reinterpret_cast<SWPBuilder*>(new Builder);
        },
    .DestroyProgram = [](SWPBuilder* builder) { delete &B(builder); },
    .EmitDst = [](SWPBuilder*, SWPDst) {},
    .EmitInstruction =
        [](SWPBuilder* builder, uint32_t opcode, bool, uint32_t, uint32_t, uint32_t) {
            // Starts a line with nothing but the opcode, and EmitSrc appends to the last line, so
            // the sources have to follow directly. EmitLabel returns the index of that line, and
            // FixupLabel uses it to add the target later: "7" becomes "7 to 12".
            program.push_back(std::to_string(opcode));
            // Returns the number of this instruction, before the increase.
            return SWPInstruction{B(builder).numInstructions++, 0};
        },
    .EmitLabel = [](SWPBuilder*, uint32_t, uint32_t* label) { *label = program.size() - 1; },
    .EmitSrc = [](SWPBuilder*, SWPSrc src) { program.back() += " " + Text(src); },
    .FinalizeProgram = [](SWPBuilder*) { return kTokens; },
    .FixupInstructionSize = [](SWPBuilder*, uint32_t) {},
    .FixupLabel = [](SWPBuilder*, uint32_t label,
                     uint32_t target) { program[label] += " to " + std::to_string(target); },
    .FreeProgramTokens = [](const uint32_t*) {},
    .GetInstructionNumber = [](SWPBuilder* builder) { return B(builder).numInstructions; },
    .GetTokens = [](SWPBuilder*, uint32_t* count) -> const uint32_t* {
        *count = 1;
        return kTokens;
    },
    .EmitInstructionFull =
        [](SWPBuilder* builder, uint32_t opcode, const SWPDst* dst, uint32_t dstCount,
           const SWPSrc* src, uint32_t srcCount, uint32_t) {
            Emit(builder, opcode, {dst, dstCount}, {src, srcCount});
        },
    .SetProperty = [](SWPBuilder*, uint32_t, uint32_t) {},
    .ReleaseTemporary = [](SWPBuilder*, SWPDst) {},
    .EmitTextureInstruction =
        [](SWPBuilder* builder, uint32_t opcode, const SWPDst* dst, uint32_t dstCount, uint32_t,
           uint32_t, const SWPTexelOffset*, uint32_t, const SWPSrc* src, uint32_t srcCount) {
            // The texel offsets are passed in but don't appear in the text, so a test can't see
            // them there.
            Emit(builder, opcode, {dst, dstCount}, {src, srcCount});
        },
    .BlitPixels =
        [](SWPBlitter*, SWPResource*, uint32_t, const int32_t* srcRect, uint32_t, SWPSurface*,
           const int32_t* dstRect, uint32_t filter, uint32_t) {
            // The rectangles hold two corners, so sizes are differences. A mirrored blit shows up
            // with a negative size.
            Note("BlitPixels %dx%d to %dx%d filter %u", srcRect[2] - srcRect[0],
                 srcRect[3] - srcRect[1], dstRect[2] - dstRect[0], dstRect[3] - dstRect[1], filter);
        },
    .BlitPixelsTex = [](SWPBlitter*, SWPSamplerView*, const int32_t*, uint32_t, SWPSurface*,
                        const int32_t*, uint32_t, bool) { Note("BlitPixelsTex"); },
    .CreateBlitter = [](SWPPipe*, SWPStateContext*) { return kBlitter; },
    .DestroyBlitter = [](SWPBlitter*) {},
    .LogicOpBlit = [](SWPRaster*, SWPPipe*, SWPResource*, const int32_t*, SWPResource*,
                      const int32_t*, uint32_t mode, uint32_t operation,
                      uint32_t) { Note("LogicOpBlit mode %u operation %u", mode, operation); },
    .BeginLogicOp = [](SWPPipe*, const svga2_surface*, const svga2_surface*, uint32_t,
                       uint32_t) { return reinterpret_cast<SWPRaster*>(&state); },
    .EndLogicOp = [](SWPRaster*) {},
    .Unused66 = nullptr,
    .Unused67 = nullptr,
    .Unused68 = nullptr,
    .Unused69 = nullptr,
    .Unused70 = nullptr,
    .GetFormatDescription = GetFormatDescription,
    .Unused72 = nullptr,
    .FormatIsPureInteger = [](uint32_t) { return false; },
    .FormatIsPureSignedInteger = [](uint32_t) { return false; },
    .Unused75 = nullptr,
    .TranslateFormat = [](uint32_t, void*, uint32_t, uint32_t, uint32_t, uint32_t, const void*,
                          uint32_t, uint32_t, uint32_t, uint32_t, uint32_t) { return true; },
    .FormatsCompatible = [](const SWPFormatDescription* a, const SWPFormatDescription* b,
                            uint32_t) { return a->colorSpace == b->colorSpace; },
    .GenerateMipmap = [](SWPPipe*, SWPResource*, uint32_t, uint32_t base, uint32_t last, uint32_t,
                         uint32_t, bool) { Note("GenerateMipmap %u to %u", base, last); },
    .DefaultSamplerViewTemplate = [](SWPViewDesc* desc, SWPResource*,
                                     uint32_t format) { desc->format = format; },
    .MakePassthroughPixelShader = [](SWPPipe*, uint32_t, uint32_t,
                                     uint32_t) { return MakeShader(); },
    .MakePassthroughVertexShader = [](SWPPipe*, uint32_t, const uint32_t*, const uint32_t*,
                                      uint32_t) { return MakeShader(); },
    .CopyBox =
        [](void* dst, uint32_t, uint32_t dstStride, uint32_t, uint32_t, uint32_t, uint32_t,
           uint32_t width, uint32_t height, uint32_t, const void* src, uint32_t srcStride, uint32_t,
           uint32_t, uint32_t, uint32_t) {
            // Takes pixels to have 4 bytes and copies a single layer from the start of both
            // pointers. The positions are ignored, which makes no difference to
            // svga2_transferFromBuffer because it passes zeros for them.
            for (uint32_t y = 0; y < height; y++) {
                std::memcpy(static_cast<uint8_t*>(dst) + size_t{y} * dstStride,
                            static_cast<const uint8_t*>(src) + size_t{y} * srcStride,
                            size_t{width} * 4);
            }
        },
    .CopyRegion = CopyRegion,
    .CreateScreen =
        [](SWPWinsys*) {
            numObjects++;
            // The winsys isn't needed, which is why CreateWinsys can return null.
            return new SWPScreen{&screenOps};
        },
    .Unused85 = nullptr,
    .Unused86 = nullptr,
    .CreateWinsys = []() -> SWPWinsys* { return nullptr; },
};

// Returns the lines since the last call and leaves the list empty.
std::vector<std::string> TakeRasterizerCalls() { return std::exchange(calls, {}); }
std::vector<std::string> TakeProgramText() { return std::exchange(program, {}); }
// Compare it before and after a piece of work to see whether everything created in between has
// been released.
int NumRasterizerObjects() { return numObjects; }
