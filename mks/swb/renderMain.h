// The renderers, and which of them runs.
//
// At power-on the registry looks for the best renderer that the settings allow and the host can
// run, the "full" one. Until the guest wants 3D or video, the basic renderer runs instead, which
// needs nothing but memory; then the registry switches. A switch loses all surfaces: their owners
// are told before and after it (mksRoleLocal.h), and define them again.
//
// On the MKS thread, or as MKS actions.
#pragma once

#include <cstdint>

#include "lib/svga/svga3dLimits.h"

enum MKSRendererIndex : int32_t {
    MKS_RENDERER_NONE = -1,
    MKS_RENDERER_BASIC = 0,
    MKS_RENDERER_SOFTWARE = 1,
    MKS_RENDERER_DX11 = 2,
    MKS_RENDERER_DX11_BASIC = 3,
    MKS_RENDERER_GL = 4,
    MKS_RENDERER_GL_BASIC = 5,
    MKS_RENDERER_METAL = 6,
    MKS_RENDERER_D3D = 7,
    MKS_RENDERER_VA_BASIC = 8,
    MKS_RENDERER_VULKAN = 9,
    MKS_NUM_RENDERERS = 10,
};

// What the running renderer offers.
struct RenderMainIn {
    bool has3D;
    bool hasVideo;
    bool is3DAway;  // the host has lost it. The registry looks for it every few seconds
};
extern RenderMainIn renderMainIn;

[[nodiscard]] bool RenderMain_PowerOn();
void RenderMain_PowerOff();

// The guest has begun to use 3D or video, or has ended. Switches to the renderer that it needs.
void RenderMain_SetWant3D(bool isWanted);
void RenderMain_SetWantVideo(bool isWanted);

// Handlers of the MKS actions. They put themselves off while the adapter is in the middle of a
// command. A renderer that can't start again is replaced by the basic one, for as long as the host
// can't run it if that is the 3D renderer.
void RenderMain_ResetRendererAction();
void RenderMain_LostRenderer();
void RenderMain_RecordingAction();

MKSRendererIndex RenderMain_GetActiveRenderer();
MKSRendererIndex RenderMain_GetFullRenderer();
const char* RenderMain_GetRendererName(int32_t index);  // "None" for others

// Of the running renderer, and of the full one.
const SVGA3dRendererLimits& RenderMain_GetLimits();
const SVGA3dRendererLimits& RenderMain_GetFullLimits();
// The longest edge that a screen or a window may have. Any thread.
uint32_t RenderMain_GetMaxTextureSize();
