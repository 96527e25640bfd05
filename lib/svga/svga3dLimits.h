// What a renderer can do, and which capabilities and uses of formats follow for the guest.
#pragma once

#include <bitset>
#include <cstdint>

#include "lib/svga/svga3dFormat.h"

struct SVGA3dCaps;

// A renderer fills this when it starts. All zero is a renderer without 3D.
struct SVGA3dRendererLimits {
    bool supports3D = false;
    bool dxContext = false;
    bool sm41 = false;
    bool multisample2x = false;
    bool multisample4x = false;
    float maxPointSize = 0;
    uint32_t maxTextureSize = 0;
    uint32_t maxVolumeExtent = 0;
    uint32_t maxTextureAnisotropy = 0;
    bool surfaceFormatAYUV = false;
    bool lineAA = false;
    bool lineStipple = false;
    float maxLineWidth = 0;
    float maxAALineWidth = 0;
    bool dxProvokingVertex = false;
    uint32_t dxMaxConstantBuffers = 0;
    uint32_t videoDecode = 0;   // one bit for each profile
    uint32_t videoProcess = 0;  // one bit for each operation
    bool logicOps = false;
    bool logicBlendOps = false;
    bool allowD16L16Copy = false;
    bool operator==(const SVGA3dRendererLimits&) const = default;
};

// What both can do. `out` may be one of them.
void SVGA3dRendererLimits_Merge(const SVGA3dRendererLimits& a, const SVGA3dRendererLimits& b,
                                SVGA3dRendererLimits* out);

// The guest's capabilities with a renderer of these limits.
void SVGA3dCaps_FromLimits(SVGA3dCaps* caps, const SVGA3dRendererLimits& limits);

// Whether a guest that runs with the capabilities of `want` would miss some of them with `have`.
bool SVGA3dRendererLimits_Incompatible(const SVGA3dRendererLimits& want,
                                       const SVGA3dRendererLimits& have);
void SVGA3dRendererLimits_DumpDiff(const SVGA3dRendererLimits& want,
                                   const SVGA3dRendererLimits& have);
void SVGA3dRendererLimits_Dump(const SVGA3dRendererLimits& limits);

// The formats that the guest may use, by use. Bits are formats.
using Svga3dFormatSet = std::bitset<192>;
struct SVGA3dFormatSupport {
    Svga3dFormatSet supported;
    Svga3dFormatSet texture;
    Svga3dFormatSet texture2D;
    Svga3dFormatSet cube;
    Svga3dFormatSet volume;
    Svga3dFormatSet mipGeneration;
    Svga3dFormatSet offscreenPlain;
    Svga3dFormatSet vertexBuffer;
    Svga3dFormatSet renderTarget;
    Svga3dFormatSet depthStencil;
    Svga3dFormatSet renderTargetView;
    Svga3dFormatSet depthStencilView;
    Svga3dFormatSet multisample;
    Svga3dFormatSet array;
    bool operator==(const SVGA3dFormatSupport&) const = default;
};

// The bits of the device's capability register that matter here.
enum SVGA3dDeviceFlags : uint32_t {
    SVGA3D_DEVICE_3D = 1 << 14,
    SVGA3D_DEVICE_GUEST_BACKED = 1 << 27,  // surfaces in guest memory, also without 3D
    SVGA3D_DEVICE_DX = 1 << 28,
};

void SVGA3dFormatSupport_Build(SVGA3dFormatSupport* support, const SVGA3dCaps& caps,
                               uint32_t deviceFlags);
