// Video for the 2D-only GL renderer: the back-ends whose pictures GL takes as they are, and which
// of all serve. The others are those of mks/renderers/video/basicVideo.h, which copy pictures
// through memory.
#pragma once

#include "mks/renderers/video/basicVideo.h"

extern const BasicVideoBackend glBasicVideoXvBA;
extern const BasicVideoBackend glBasicVideoVDPAU;

// With the renderer's start and stop. There is no back-end without "mks.enableHardwareVideo".
void GLBasicVideo_Start();
void GLBasicVideo_Stop();
