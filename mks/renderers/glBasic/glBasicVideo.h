// Video for the 2D-only GL renderer: the back-ends whose pictures GL takes as they are, and which
// of all serve. The others are those of mks/renderers/video/basicVideo.h, which copy pictures
// through memory.
#pragma once

#include "mks/renderers/video/basicVideo.h"

extern const BasicVideoBackend glBasicVideoVAAPI;
extern const BasicVideoBackend glBasicVideoXvBA;
extern const BasicVideoBackend glBasicVideoVDPAU;

// With the renderer's start and stop. There is no back-end without "mks.enableHardwareVideo".
void GLBasicVideo_Start();
void GLBasicVideo_Stop();

// For the back-ends: copies a picture from a texture of that size. False when it can't.
[[nodiscard]] bool GLBasicVideo_CopyTexture(uint32_t texture, const VideoPictureSize& size,
                                            uint32_t sid);
