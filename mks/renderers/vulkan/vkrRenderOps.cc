// Vulkan: the registry knows the name, and no host can run it yet.
#include "mks/renderers/mksRenderOpsTable.h"

const MKSRenderOpsTable MKSRenderOpsVulkan = {
    .Start = [](SVGA3dRendererLimits*) { return false; },
};
