// What the firmware's services and the legacy devices ask of devices that aren't built.
#include "qev/calls/screen.h"
#include "qev/pending/pending.h"

PENDING void MKS_SetTypematicRates(uint32_t, uint32_t) {}
PENDING int64_t MKSLastInputTime() { return 0; }
PENDING void MKS_SetGuestLEDsAsync(uint8_t) {}

PENDING const SVGAFeatureList* SVGA3d_GetHostFeatures() { return nullptr; }
PENDING const SVGAFeatureList* SVGA3d_GetKPLFeatures() { return nullptr; }
PENDING const SVGAFeatureList* SVGA3d_GetGuestFeatures() { return nullptr; }
