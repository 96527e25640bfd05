// VDPAU for the renderers without 3D, whatever way its pictures take into their surfaces.
#pragma once

#include "mks/renderers/video/basicVideo.h"

// How what VDPAU has drawn gets into a new surface of the renderer.
struct BasicVdpauOutput {
    bool (*Start)();  // with VDPAU started; false when the host can't do it
    void (*Stop)();
    bool (*Copy)(VdpOutputSurface output, const VideoPictureSize& size, uint32_t sid);
    void (*Forget)();  // before the output is destroyed; the next may have its number
};

// Slots of BasicVideoBackend.
bool BasicVdpau_Start(const BasicVdpauOutput& output);  // which outlives the back-end
void BasicVdpau_Stop();
std::unique_ptr<VideoPicture> BasicVdpau_CreatePicture(const VideoPictureSize& size);
bool BasicVdpau_CopyPicture(const VideoCacheKey& key, const VideoPicture* picture,
                            const VideoPictureSize& size, uint32_t sid);
