// Faults of the host's GL driver, and what the renderer does about them.
//
// Some follow from the settings, most are found by small drawings (glQuirkProbe.h). The answers are
// kept for the process, by the name of the GPU.
//
// Faults that the renderer can avoid on every driver at no cost have no entry: it clears sRGB
// targets with encoded colours, reads cube maps into plain memory, draws to the faces of cube maps
// without views, and makes a new program current once more.
#pragma once

#include <cstdint>

struct GLQuirks {
    bool avoidGetTextureSubImage = false;
    bool allowTextureViewMaxLevel = true;  // views keep to their levels
    bool buggySRGBView = false;            // views change red and blue over
    bool buggySRGBCopy = false;
    bool buggyScissorIndexed = false;
    bool buggyCopyImageAfterClear = false;
    bool nvidiaGpuFreezingBug = false;
    bool vertexIDIncludesBaseVertex = false;
    bool uintBitwiseIssue = false;
    bool buggyGLSLMix = false;
    bool buggyProvokingVertexLines = false;
    bool buggyPointSpritePixelShader = false;
    bool borderColorSwizzled = true;     // as it should be
    uint32_t shadowArrayOffsetType = 2;  // of textureOffset: 2 ivec2, 1 vec2, 0 none
    bool noIntegerColorWithD16 = false;
    bool noDrawTransformFeedback = false;
};

// Fills glManager.quirks, and switches extensions off that the driver has got wrong. With a context
// current, after GLState_Init, whose shadow is right afterwards.
void GLQuirk_Check();
