// Whole scenes of a DX guest, as text files with their pictures (mks/renderers/shim/
// shimScene_test.cases), and their drawing with the renderer that runs. A line is a row of words:
//
//     clear R G B A DEPTH STENCIL
//     tokens KIND WORDS          and `signature`, which tells the registers of a vertex's parts
//     texture, texels, sampler   for unit 0 of the pixel shader
//     buffer KIND 0 VALUES       a constant buffer; a number without a point is an integer
//     state NAME VALUE...        of the pipeline
//     layout NAME COUNT...       begins a mesh: `v` rows are vertices, `i` rows triangles
//     instancelayout, iv         the same for what each instance has
//     draw
//
// Nothing in a scene depends on the size of its target, but for the scissor rectangle.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "mks/renderers/mksRenderTypes.h"

inline constexpr uint32_t kDXSceneSize = 128;  // of the pictures, and that of scissor rectangles
inline constexpr uint32_t kDXSceneTextureSize = 4;
inline constexpr uint32_t kDXSceneTargetFormat = SVGA3D_B8G8R8A8_UNORM;
inline constexpr uint32_t kDXSceneDepthFormat = SVGA3D_D24_UNORM_S8_UINT;

// All that a draw needs. Vertices are in slot 0, instances in slot 1; indexes have 32 bits.
struct DXSceneDraw {
    std::array<std::vector<uint32_t>, 2> shaders;    // vertex, pixel
    std::array<std::vector<uint32_t>, 2> constants;  // of slot 0, as words
    std::vector<uint32_t> texels;
    MKSRenderSamplerState sampler = {};
    std::vector<MKSRenderInputElement> elements;
    std::vector<float> vertices;
    uint32_t vertexStride = 0;
    std::vector<float> instances;  // none: the draw isn't instanced
    uint32_t instanceStride = 0;
    std::vector<uint32_t> indexes;
    MKSRenderDepthStencilState depthStencil = {};
    MKSRenderRasterizerState rasterizer = {};
    MKSRenderBlendState blend = {};
    uint32_t stencilRef = 0;
    std::array<float, 4> blendFactor = {};
    SVGADXScissorRect scissor = {0, 0, kDXSceneSize, kDXSceneSize};

    uint32_t NumInstances() const {
        return static_cast<uint32_t>(instances.size() * sizeof(float)) / instanceStride;
    }
    SVGADXScissorRect ScissorAt(uint32_t width, uint32_t height) const;
};

struct DXScene {
    std::array<float, 4> clearColor = {};
    float clearDepth = 1;
    uint16_t clearStencil = 0;
    std::vector<DXSceneDraw> draws;
};

// A file that can't be understood fails the test.
DXScene DXScene_Read(const std::string& path);

// The scene's pixels at that size: BGRA, row by row.
std::vector<uint32_t> DXScene_Draw(const DXScene& scene, uint32_t width, uint32_t height);

// Pixels that differ by more than one step in a colour. Edges of triangles may fall differently
// in each implementation of a pipeline: a few don't matter.
inline constexpr uint32_t kDXSceneEdgePixels = 100;
uint32_t DXScene_CountDifferences(const std::vector<uint32_t>& a, const std::vector<uint32_t>& b);

// The picture beside the scene's file.
std::vector<uint32_t> DXScene_ReadPicture(const std::string& path);
// Leaves pixels behind as a PNG, and returns its path.
std::string DXScene_WritePicture(const std::string& name, const std::vector<uint32_t>& pixels,
                                 uint32_t width);
