// What the graphics adapter can do in 3D.
#include "qev/calls/graphics.h"
#include "qev/pending/pending.h"

PENDING const SVGAFeatureList* SVGA3d_GetHostFeatures() { return nullptr; }
PENDING const SVGAFeatureList* SVGA3d_GetKPLFeatures() { return nullptr; }
PENDING const SVGAFeatureList* SVGA3d_GetGuestFeatures() { return nullptr; }
PENDING bool SVGA_RendererLimitsMeetRequirements(const SVGA3dRendererLimits&) { return true; }
PENDING bool SVGA_GetCaps(SVGA3dCaps*) { return false; }
