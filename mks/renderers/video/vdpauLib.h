// VDPAU, another of the host's video decoders, which is loaded when a renderer wants it.
//
// There is one device, of the renderer that runs. Decoding itself is in videoDecoder.h. On the
// thread that calls the renderer, under its caller's locks.
#pragma once

#include "mks/x11/mksXlib.h"  // before the library's own headers

#include <vdpau/vdpau.h>
#include <vdpau/vdpau_x11.h>

#include <cstdint>
#include <memory>

#include "mks/renderers/video/videoCache.h"

struct VDPAUFunctions {
#define VDPAU_FUNCTION(field, type, id) type* field;
#include "mks/renderers/video/vdpauFunctions.inc"
#undef VDPAU_FUNCTION
    VdpDeviceCreateX11* deviceCreateX11;
    VdpDevice device;
    VdpGetProcAddress* getProcAddress;
    bool isLoaded;
    bool filtersBitstream;  // only slices go to the driver
};
extern VDPAUFunctions vdpau_funcs;

// True when the library is there, also when it was loaded before. It stays loaded when a renderer
// stops.
[[nodiscard]] bool VDPAU_Load();
void VDPAU_Unload();

// Makes the device, on the rendering display.
[[nodiscard]] bool VDPAU_Start();
void VDPAU_Stop();

// Answers a question of VideoCapability (videoDecoder.h).
uint32_t VDPAU_GetVideoCaps(uint32_t capability);

// Whether a call succeeded. If not, it logs "CALLER: CALL failed: ..." with the driver's reason.
bool VDPAU_Check(VdpStatus status, const char* caller, const char* call);

// A picture in a video surface of VDPAU, which it owns.
class VDPAUPicture : public VideoPicture {
  public:
    explicit VDPAUPicture(VdpVideoSurface surface) : VideoPicture(surface) {}
    ~VDPAUPicture() override;
};
// VDP_INVALID_HANDLE when the driver refuses, which is logged.
VdpVideoSurface VDPAU_CreateSurface(const VideoPictureSize& size);
