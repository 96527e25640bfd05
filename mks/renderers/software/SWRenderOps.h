// The software 3D renderer's own part of the shared 3D implementation. Its render operations are
// MKSRenderOpsSW.
#pragma once

#include "mks/renderers/shim/shimTypes.h"

const Shim3DOps& SWRenderOps_GetShimOps();
