/*
 * Loads libva and its X11 companion at run time, fills vaapi_funcs with their entry points and
 * answers what the driver behind a display can do. VAAPI_Load comes first, then VAAPI_Init with a
 * display, which also notes the driver's image formats in a table that VAAPI_GetImageFormat reads
 * later. That table and vaapi_funcs are global, so initializing a second display overwrites the
 * formats of the first. Surfaces are made and destroyed through the same functions, so pictures
 * must be gone before VAAPI_Unload clears them.
 */
#include "mks/renderers/video/vaapiLib.h"

#include <algorithm>
#include <array>
#include <vector>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/svga/svga3dFormat.h"
#include "mks/main/mks.h"
#include "mks/renderers/video/videoDecoder.h"
#include "mks/renderers/video/videoLibrary.h"

VAAPIFunctions vaapi_funcs;

namespace {

VideoLibrary vaLibrary;
VideoLibrary x11Library;

struct ImageFormat {
    uint32_t svgaFormat;
    uint32_t fourcc;  // wanted
    // Zero until VAAPI_Init has run, then the driver's record or one whose fourcc is
    // VAAPI_NO_FORMAT.
    VAImageFormat found;
};
std::array<ImageFormat, 6> imageFormats = {{
    {SVGA3D_NV12, VA_FOURCC_NV12, {}},
    {SVGA3D_YV12, VA_FOURCC_YV12, {}},
    {SVGA3D_A8R8G8B8, VA_FOURCC_BGRX, {}},
    {SVGA3D_X8R8G8B8, VA_FOURCC_BGRX, {}},
    {SVGA3D_B8G8R8A8_UNORM, VA_FOURCC_BGRX, {}},
    {SVGA3D_B8G8R8X8_UNORM, VA_FOURCC_BGRX, {}},
}};

}  // namespace

bool VAAPI_Load() {
    if (vaapi_funcs.isLoaded) {
        return true;
    }
    bool isGood = vaLibrary.Open("libva.so.2") && x11Library.Open("libva-x11.so.2");
    // Every name in the list is looked up even after one has failed, and a single missing one
    // fails the whole load.
    if (isGood) {
#define VA_X11_FUNCTION(name) isGood &= x11Library.Resolve(#name, &vaapi_funcs.name);
#define VA_FUNCTION(name) isGood &= vaLibrary.Resolve(#name, &vaapi_funcs.name);
#include "mks/renderers/video/vaapiFunctions.inc"
#undef VA_X11_FUNCTION
#undef VA_FUNCTION
    }
    if (!isGood) {
        // Closes whatever did open and clears the pointers already resolved, so a later call
        // starts afresh.
        VAAPI_Unload();
        return false;
    }
    vaapi_funcs.isLoaded = true;
    Log("VA-API Loaded\n");
    return true;
}

void VAAPI_Unload() {
    x11Library.Close();
    vaLibrary.Close();
    vaapi_funcs = {};
}

bool VAAPI_Init(VADisplay display) {
    int major = 0, minor = 0;
    if (!vaapi_funcs.isLoaded || !vaapi_funcs.vaDisplayIsValid(display) ||
        vaapi_funcs.vaInitialize(display, &major, &minor) != VA_STATUS_SUCCESS) {
        return false;
    }
    const int maxFormats = std::max(vaapi_funcs.vaMaxNumImageFormats(display), 0);
    std::vector<VAImageFormat> formats(static_cast<size_t>(maxFormats));
    int numFormats = 0;
    if (vaapi_funcs.vaQueryImageFormats(display, formats.data(), &numFormats) !=
        VA_STATUS_SUCCESS) {
        // A failed query doesn't fail the initialization; the rows below then all end up without a
        // format.
        numFormats = 0;
    }
    // Drops the unfilled tail: with room for 8 and 5 reported, only 5 records are searched. The
    // clamp keeps the count within what was allocated.
    formats.resize(static_cast<size_t>(std::clamp(numFormats, 0, maxFormats)));
    for (ImageFormat& row : imageFormats) {
        const auto found = std::ranges::find(formats, row.fourcc, &VAImageFormat::fourcc);
        row.found = found == formats.end() ? VAImageFormat{.fourcc = VAAPI_NO_FORMAT} : *found;
    }
    const char* const vendor = vaapi_funcs.vaQueryVendorString(display);
    Log("Initialized VA-API %d.%d (%s)\n", major, minor, vendor ? vendor : "unknown");
    vaapi_funcs.filtersBitstream = mks.config.vmvaFilterUnsupportedNALU;
    return true;
}

void VAAPI_Exit(VADisplay display) {
    if (vaapi_funcs.isLoaded && vaapi_funcs.vaDisplayIsValid(display)) {
        vaapi_funcs.vaTerminate(display);
    }
}

VAImageFormat VAAPI_GetImageFormat(uint32_t svgaFormat) {
    const auto found = std::ranges::find(imageFormats, svgaFormat, &ImageFormat::svgaFormat);
    // A zero fourcc is a row that VAAPI_Init hasn't filled yet; it gets the same answer as an
    // unknown svgaFormat.
    return found == imageFormats.end() || found->found.fourcc == 0
               ? VAImageFormat{.fourcc = VAAPI_NO_FORMAT}
               : found->found;
}

uint32_t VAAPI_GetVideoCaps(VADisplay display, uint32_t capability) {
    if (capability == VIDEO_CAP_PROCESS) {
        return 1;
    }
    VERIFY(capability == VIDEO_CAP_DECODE);
    const int maxProfiles = vaapi_funcs.vaMaxNumProfiles(display);
    if (maxProfiles <= 0) {
        Log("Unable to obtain VA-API profiles\n");
        return 0;
    }
    // Entries the driver doesn't fill stay VAProfileNone and can't match the search below, so
    // count isn't needed.
    std::vector<VAProfile> profiles(static_cast<size_t>(maxProfiles), VAProfileNone);
    int count = 0;
    if (vaapi_funcs.vaQueryConfigProfiles(display, profiles.data(), &count) != VA_STATUS_SUCCESS ||
        std::ranges::find(profiles, VAProfileH264High) == profiles.end()) {
        return 0;
    }
    const int maxEntrypoints = vaapi_funcs.vaMaxNumEntrypoints(display);
    if (maxEntrypoints <= 0) {
        Log("Unable to obtain VA-API entrypoints max for entry 0x%x\n", VAProfileH264High);
        return 0;
    }
    // Unfilled entries stay zero, which isn't VAEntrypointVLD, so the whole vector can be
    // searched.
    std::vector<VAEntrypoint> entrypoints(static_cast<size_t>(maxEntrypoints), VAEntrypoint{});
    const VAStatus status = vaapi_funcs.vaQueryConfigEntrypoints(display, VAProfileH264High,
                                                                 entrypoints.data(), &count);
    return status == VA_STATUS_SUCCESS &&
                   std::ranges::find(entrypoints, VAEntrypointVLD) != entrypoints.end()
               ? VIDEO_DECODES_H264
               : 0;
}

// ---- Surfaces ---------------------------------------------------------------------------------

VAAPIPicture::~VAAPIPicture() {
    // The call takes an array of ids, so the handle is copied to a variable that can serve as an
    // array of one.
    VASurfaceID surface = handle;
    vaapi_funcs.vaDestroySurfaces(display_, &surface, 1);
}

VASurfaceID VAAPI_CreateSurface(VADisplay display, const VideoPictureSize& size) {
    VASurfaceID surface = VA_INVALID_SURFACE;
    const VAStatus status = vaapi_funcs.vaCreateSurfaces(display, VA_RT_FORMAT_YUV420, size.width,
                                                         size.height, &surface, 1, nullptr, 0);
    return status == VA_STATUS_SUCCESS ? surface : VA_INVALID_SURFACE;
}
