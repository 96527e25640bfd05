// VA-API, the host's video decoder behind libva, which is loaded when a renderer wants it.
//
//     if (VAAPI_Load() &&
//         (display = vaapi_funcs.vaGetDisplay(XConnection_GetRenderingDisplay())) &&
//         VAAPI_Init(display)) { ... VAAPI_Exit(display); }
//
// Decoding itself is in videoDecoder.h. On the thread that calls the renderer, under its caller's
// locks.
#pragma once

#include "mks/x11/mksXlib.h"  // before the libraries' own headers

#include <va/va.h>
#include <va/va_x11.h>

#include <cstdint>
#include <memory>

#include "mks/renderers/video/videoCache.h"

struct VAAPIFunctions {
#define VA_FUNCTION(name) decltype(&::name) name;
#define VA_X11_FUNCTION(name) VA_FUNCTION(name)
#include "mks/renderers/video/vaapiFunctions.inc"
#undef VA_FUNCTION
#undef VA_X11_FUNCTION
    bool isLoaded;
    bool filtersBitstream;  // only slices go to the driver
};
extern VAAPIFunctions vaapi_funcs;

// True when the libraries are there, also when they were loaded before. They stay loaded when a
// renderer stops.
[[nodiscard]] bool VAAPI_Load();
void VAAPI_Unload();

[[nodiscard]] bool VAAPI_Init(VADisplay display);
void VAAPI_Exit(VADisplay display);

// The driver's record for pictures of an SVGA3dFormat. Its fourcc is VAAPI_NO_FORMAT when the
// driver has none.
inline constexpr uint32_t VAAPI_NO_FORMAT = VA_FOURCC('N', 'O', 'N', 'E');
VAImageFormat VAAPI_GetImageFormat(uint32_t svgaFormat);

// Answers a question of VideoCapability (videoDecoder.h).
uint32_t VAAPI_GetVideoCaps(VADisplay display, uint32_t capability);

// A picture in a surface of VA-API, which it owns.
class VAAPIPicture : public VideoPicture {
  public:
    VAAPIPicture(VADisplay display, VASurfaceID surface)
        : VideoPicture(surface), display_(display) {}
    ~VAAPIPicture() override;

  private:
    const VADisplay display_;
};
// VA_INVALID_SURFACE when the driver refuses.
VASurfaceID VAAPI_CreateSurface(VADisplay display, const VideoPictureSize& size);
