/*
 * Provides two tables of functions that turn rendering into lines of text. Operations enter
 * through recordingShimRenderOps, the active renderer, go through the shim, and come out in
 * recordingShimOps, where Note, NoteDraw and Create append to recordingShim.calls. The contents of
 * surfaces are left to MKSRenderOpsBasic. The recorder and the counter of objects are global and
 * reset by Start, so there can be one recording at a time, and it has to be started before use.
 */
#include "mks/renderers/shim/testing/recordingBackend.h"

#include <sstream>
#include <utility>

#include "lib/svga/svga3dFormat.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/main/mks.h"
#include "mks/renderers/mksRenderGeneric.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/shim/shimOps.h"

// Global because the functions in the tables get no pointer to a recorder.
RecordingShim recordingShim;

namespace {

// The shim sees only the Base part; Put and Destroy cast back to reach the number. Pointers given
// to them must therefore come from Create, with the same type.
template <typename Base>
struct Numbered : Base {
    int number;
};
// Goes up even while nothing is recorded, so numbers don't depend on doesRecord. Start resets it,
// so an object kept from before would share its number with a new one.
int numObjects;

// ---- Arguments as text ----

template <typename T>
requires std::is_arithmetic_v<T>
void Put(std::ostream& out, T value) { out << +value; }
// Enumerations need their own overload, as is_arithmetic is false for them; they appear as
// numbers.
template <typename T>
requires std::is_enum_v<T>
void Put(std::ostream& out, T value) { out << static_cast<uint32_t>(value); }
template <typename T>
requires std::is_class_v<T>
void Put(std::ostream& out, T* object) {
    out << '#' << (object ? static_cast<const Numbered<T>*>(object)->number : 0);
}
void Put(std::ostream& out, const MKSRenderImageId& image) {
    out << image.surfaceId << '/' << image.face << '/' << image.mipLevel;
}
// A rectangle of 3 by 4 at 1,2 becomes "(1,2 3x4)".
void Put(std::ostream& out, const MKSRenderRect& rect) {
    out << '(' << rect.x << ',' << rect.y << ' ' << rect.width << 'x' << rect.height << ')';
}
void Put(std::ostream& out, const MKSRenderBox& box) {
    out << '(' << box.x << ',' << box.y << ',' << box.z << ' ' << box.width << 'x' << box.height
        << 'x' << box.depth << ')';
}
// The destination is printed like a plain box, then the source's corner: "(0,0,0 4x4x1) from
// (8,0,0)".
void Put(std::ostream& out, const MKSRenderCopyBox& box) {
    Put(out, MKSRenderBox{box.x, box.y, box.z, box.width, box.height, box.depth});
    out << " from (" << box.srcX << ',' << box.srcY << ',' << box.srcZ << ')';
}
void Put(std::ostream& out, const MKSRenderBlendTarget& target) {
    // The plus promotes small integers; a stream would print a uint8_t as a character. The groups
    // between colons are the enable flag, color factors and operation, the same for alpha, and the
    // write mask.
    out << +target.blendEnable << ':' << +target.srcBlend << ',' << +target.destBlend << ','
        << +target.blendOp << ':' << +target.srcBlendAlpha << ',' << +target.destBlendAlpha << ','
        << +target.blendOpAlpha << ":" << +target.renderTargetWriteMask;
}
// Declared ahead for spans whose elements are arrays. The overload for spans finds only what is
// declared before it, since lookup by argument searches std for a std::array and not this
// namespace.
template <typename T, size_t size>
void Put(std::ostream& out, const std::array<T, size>& values);
template <typename T>
void Put(std::ostream& out, std::span<T> values) {
    out << '[';
    for (const char* separator = ""; const auto& value : values) {
        // Gives the empty string the first time and a space from then on, so the list reads "[1 2
        // 3]", or "[]" if empty.
        out << std::exchange(separator, " ");
        Put(out, value);
    }
    out << ']';
}
template <typename T, size_t size>
void Put(std::ostream& out, const std::array<T, size>& values) {
    Put(out, std::span<const T>(values));
}

template <typename... Arguments>
void Note(const char* name, const Arguments&... arguments) {
    // Checked before any text is formatted, so that benchmarks don't pay for it.
    if (recordingShim.doesRecord) {
        std::ostringstream text;
        text << name;
        ((text << ' ', Put(text, arguments)), ...);
        recordingShim.calls.push_back(text.str());
    }
}

template <typename T>
T* Create(const std::string& what) {
    auto* object = new Numbered<T>;
    // Incremented first, so the first object is 1 and 0 is left for null.
    object->number = ++numObjects;
    if (recordingShim.doesRecord) {
        recordingShim.calls.push_back("#" + std::to_string(object->number) + " = " + what);
    }
    return object;
}
template <typename T>
void Destroy(T* object) {
    // Has to come before the delete, because it reads the number out of the object. A null pointer
    // is noted as "#0", and deleting it does nothing.
    Note("Destroy", object);
    delete static_cast<Numbered<T>*>(object);
}

// ---- Operations on a context ----

template <typename... Arguments>
void NoteDraw(const char* name, uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
              const Arguments&... arguments) {
    // The copies are taken before the set is cleared below, so a test can see which changes came
    // with the operation.
    if (recordingShim.doesRecord) {
        recordingShim.state = state;
        recordingShim.dirty = *dirty;
        // The context becomes part of the name: Draw on context 0 with 4 and 0 gives "Draw 0: 4
        // 0".
        Note((std::string(name) + ' ' + std::to_string(cid) + ':').c_str(), arguments...);
    }
    // Done even when nothing is recorded, or the shim's changes would pile up from one draw to the
    // next.
    Shim3DDirtySet_Clear(dirty);
}

// Left undefined, so RECORD on a slot with another signature doesn't compile.
template <typename Slot>
struct Recorder;
// Takes the slot's own parameters out of its type, so that Call has exactly the signature the
// table wants.
template <typename... Parameters>
struct Recorder<void (*)(uint32_t, const Shim3DDrawState&, Shim3DDirtySet*, Parameters...)> {
    template <const char* name>
    static void Call(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                     Parameters... parameters) {
        NoteDraw(name, cid, state, dirty, parameters...);
    }
};

// A function for the slot that writes down its name and arguments.
#define RECORD(slot) .slot = Recorder<decltype(Shim3DOps::slot)>::Call<k##slot>
// A string literal can't be a template argument, but an array with static storage can. Each slot
// that uses RECORD needs its line below.
#define NAME(slot) constexpr char k##slot[] = #slot

NAME(PredCopyRegion);
NAME(PredCopy);
NAME(PredConvertRegion);
NAME(PredConvert);
NAME(PredResolveCopy);
NAME(GenMips);
NAME(Clear);
NAME(ClearRenderTargetView);
NAME(ClearDepthStencilView);
NAME(ClearUAViewUint);
NAME(ClearUAViewFloat);
NAME(Draw);
NAME(DrawIndexed);
NAME(DrawInstanced);
NAME(DrawIndexedInstanced);
NAME(DrawAuto);
NAME(PredTransferFromBuffer);

MKSSurfaceUsageKind GetSurfaceDimension(uint32_t sid) {
    const MKSRenderSurface* surface = MKSRenderOps_GetSurface(sid);
    // A surface that isn't registered counts as 2D.
    return static_cast<MKSSurfaceUsageKind>(surface ? surface->usageKind : MKS_USAGE_2D);
}

Shim3DView* CreateView(const Shim3DViewDesc& desc) {
    // Indexed by desc.kind, so the order must be that of the kinds.
    static const char* const kinds[] = {"texture", "target", "depth"};
    // Comes before Create, so a failed view leaves no line and uses up no number.
    if (recordingShim.failViews) {
        return nullptr;
    }
    std::ostringstream text;
    text << kinds[desc.kind] << ' ' << desc.sid << (desc.srgb ? " sRGB" : "") << " format "
         << desc.format << " dimension " << desc.dimension;
    // Ranges read as first plus count: "mips 0+3" means levels 0 to 2. Buffers have elements
    // instead of mips and slices.
    if (desc.dimension == MKS_USAGE_BUFFER) {
        text << " elements " << desc.firstElement << '+' << desc.numElements;
    } else {
        text << " mips " << desc.firstMip << '+' << desc.mipLevels << " slices " << desc.firstSlice
             << '+' << desc.arraySize;
    }
    return Create<Shim3DView>(text.str());
}

// The filters appear in the order mip, mag, min. Flags add a word only when they are set, so a
// plain sampler has a shorter line.
Shim3DSampler* CreateSampler(const Shim3DSamplerDesc& desc) {
    std::ostringstream text;
    text << "sampler address " << desc.addressU << ',' << desc.addressV << ',' << desc.addressW
         << " filter " << +desc.mipFilter << ',' << +desc.magFilter << ',' << +desc.minFilter
         << (desc.comparison ? " compares" : "") << (desc.srgbDecode ? " decodes" : "") << " LOD "
         << desc.minLOD << ".." << desc.maxLOD << " anisotropy " << desc.maxAnisotropy;
    return Create<Shim3DSampler>(text.str());
}

Shim3DBlendState* CreateBlendState(bool alphaToCoverage, bool independentBlend,
                                   std::span<const MKSRenderBlendTarget> targets) {
    std::ostringstream text;
    text << "blend " << alphaToCoverage << ' ' << independentBlend << ' ';
    Put(text, targets);
    return Create<Shim3DBlendState>(text.str());
}

// Only the surface is written down, so two views of the same surface differ just in their number.
Shim3DUAView* CreateUAView(const Shim3DUAViewDesc& desc) {
    return Create<Shim3DUAView>("unordered access " + std::to_string(desc.sid));
}

void MapImage(const MKSRenderImageId& image, uint32_t mode, MKSRenderImageMap* map) {
    if (recordingShim.failMaps) {
        // Null data is what marks the failure; the rest of the map isn't touched.
        map->data = nullptr;
    } else {
        MKSRenderOpsBasic.MapImage(image, mode, map);
    }
}

using Generic = MKSRenderGeneric<recordingShimRenderOps>;

}  // namespace

// Designated initializers must follow the order of the members in Shim3DOps. Defining and
// destroying surfaces leaves no line in the calls, and the text for a shader has its kind and id
// but not its tokens.
const Shim3DOps recordingShimOps = {
    .CreateContext =
        [](Shim3DContextKind kind) {
            Note("CreateContext", kind);
            return recordingShim.nextContext++;
        },
    .DestroyContext = [](uint32_t cid) { Note("DestroyContext", cid); },
    .GetSurfaceDimension = GetSurfaceDimension,
    .IsSurfaceSRGB = [](uint32_t) { return false; },
    RECORD(PredCopyRegion),
    RECORD(PredCopy),
    RECORD(PredConvertRegion),
    RECORD(PredConvert),
    RECORD(PredResolveCopy),
    .StretchBlt = [](const MKSRenderImageId& src, const MKSRenderImageId& dst,
                     const MKSRenderBox& srcBox, const MKSRenderBox& dstBox,
                     uint32_t mode) { Note("StretchBlt", src, dst, srcBox, dstBox, mode); },
    .GenerateMipmaps = [](Shim3DView* view,
                          uint32_t filter) { Note("GenerateMipmaps", view, filter); },
    RECORD(GenMips),
    .DestroyShader = [](uint32_t shader) { Note("DestroyShader", shader); },
    RECORD(Clear),
    RECORD(ClearRenderTargetView),
    RECORD(ClearDepthStencilView),
    RECORD(ClearUAViewUint),
    RECORD(ClearUAViewFloat),
    .DefineShader = [](VMGIProgramKind kind, uint32_t shader,
                       std::span<const uint32_t>) { Note("DefineShader", kind, shader); },
    .CreateSampler = CreateSampler,
    .DestroySampler = Destroy<Shim3DSampler>,
    .ColorFill = [](Shim3DView* view, uint32_t color, Shim3DLogicOp op,
                    const MKSRenderRect& rect) { Note("ColorFill", view, color, op, rect); },
    .GetCaps = [](Shim3DCaps* caps) { *caps = recordingShim.caps; },
    RECORD(Draw),
    RECORD(DrawIndexed),
    RECORD(DrawInstanced),
    RECORD(DrawIndexedInstanced),
    RECORD(DrawAuto),
    .DefineSurface = [](uint32_t sid, const MKSRenderSurface& surface,
                        void* memory) { MKSRenderOpsBasic.DefineSurface(sid, surface, memory); },
    .DestroySurface = [](uint32_t sid) { MKSRenderOpsBasic.DestroySurface(sid); },
    .CreateView = CreateView,
    .DestroyView = Destroy<Shim3DView>,
    .CreateUAView = CreateUAView,
    .DestroyUAView = Destroy<Shim3DUAView>,
    .CreateStreamOutput = [](std::span<const MKSRenderStreamOutputEntry>,
                             uint32_t) { return Create<Shim3DStreamOutput>("stream output"); },
    .DestroyStreamOutput = Destroy<Shim3DStreamOutput>,
    .SetSurfaceSOState = [](uint32_t sid,
                            const MKSRenderStreamOutState&) { Note("SetSurfaceSOState", sid); },
    .GetSurfaceSOState = [](uint32_t sid,
                            MKSRenderStreamOutState*) { Note("GetSurfaceSOState", sid); },
    .TransferFromBuffer =
        [](uint32_t src, uint32_t offset, uint32_t pitch, uint32_t slicePitch,
           const MKSRenderImageId& dst, const MKSRenderBox& box) {
            Note("TransferFromBuffer", src, offset, pitch, slicePitch, dst, box);
        },
    RECORD(PredTransferFromBuffer),
    .CreateBlendState = CreateBlendState,
    .DestroyBlendState = Destroy<Shim3DBlendState>,
};

// This table is itself the template argument of Generic, which needs the extern declaration in the
// header. Only MapImage obeys failMaps; MapImageBox goes straight to the surfaces in memory.
const MKSRenderOpsTable recordingShimRenderOps = {
    .CreateContext = Shim3D_CreateContext,
    .DestroyContext = Shim3D_DestroyContext,
    .DefineSurface = Shim3D_DefineSurface,
    .DestroySurface = Shim3D_DestroySurface,
    .WriteSurfaceBox = Generic::WriteSurfaceBox,
    .ReadSurfaceBox = Generic::ReadSurfaceBox,
    .MapImage = MapImage,
    .UnmapImage = [](MKSRenderImageMap* map) { MKSRenderOpsBasic.UnmapImage(map); },
    .MapImageBox =
        [](const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
           MKSRenderImageMap* map) { MKSRenderOpsBasic.MapImageBox(image, box, mode, map); },
    .UnmapImageBox = [](MKSRenderImageMap* map) { MKSRenderOpsBasic.UnmapImageBox(map); },
};

void RecordingShim::Start(const Shim3DCaps& withCaps) {
    *this = {};
    // The reset above also puts back failViews, failMaps and doesRecord, so a test sets them after
    // Start. The caps are in place before Shim3D_Start, since GetCaps hands them out.
    caps = withCaps;
    numObjects = 0;
    MKSRenderOps_PowerOn();
    SVGA3dRendererLimits limits;
    (void)MKSRenderOpsBasic.Start(&limits);
    Shim3D_Start(&recordingShimOps, &recordingShimRenderOps);
    // Installed last, when everything that its functions call has been started.
    MKSRenderOps_InstallRenderer(recordingShimRenderOps);
}

// Undoes the steps of Start in reverse order. It doesn't empty calls itself; the next Start does.
void RecordingShim::Stop() {
    MKSRenderOps_UninstallRenderer();
    Shim3D_Stop();
    MKSRenderOpsBasic.Stop();
    MKSRenderOps_PowerOff();
}

// Moves the lines out and leaves an empty vector behind, so a line is returned once.
std::vector<std::string> RecordingShim::TakeCalls() { return std::exchange(calls, {}); }
