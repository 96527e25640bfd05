// Shaders of our own: for the quads with which the 3D layer copies between surfaces.
//
// All take a vertex of three vectors, the position in clip space and two sets of texture
// coordinates, through the one vertex program. A renderer needs each shader once; every call builds
// it anew. Any thread may call.
#pragma once

#include <array>

#include "lib/svga/svga3dFormat.h"
#include "mks/lib/vmgi/vmgiProgram.h"

// The pixel programs. Callers compute with these numbers: a program that writes samples is its
// reading one plus 10; of colours there is one each for signed, unsigned and other formats, in this
// order; the form for arrays follows at +3, of depth and stencil at +1.
enum VMGIShader : uint32_t {
    VMGI_SHADER_CLEAR = 0,    // c0 to all eight colour targets
    VMGI_SHADER_COPY_2D = 1,  // texture 0
    VMGI_SHADER_COPY_CUBE = 2,
    VMGI_SHADER_PALETTE = 3,         // texture 0's x selects from texture 1
    VMGI_SHADER_FILTER8 = 4,         // eight texels around the coordinate; c0 is the distance
    VMGI_SHADER_COLOR_KEY_MASK = 5,  // texture 0 where texture 1 is c0, give or take c1
    // Read one sample of a multisampled surface: the number is in x of constant buffer 0.
    VMGI_SHADER_READ_COLOR = 6,
    VMGI_SHADER_READ_DEPTH = 12,
    VMGI_SHADER_READ_STENCIL = 14,  // keeps pixels that have one of the bits in y
    // Write the samples of a mask in x.
    VMGI_SHADER_WRITE_COLOR = 16,
    VMGI_SHADER_WRITE_DEPTH = 22,
    VMGI_SHADER_WRITE_STENCIL = 24,
    VMGI_SHADER_COUNT = 26,
};

VMGITokens VMGIShaders_PixelShader(uint32_t shader);  // below VMGI_SHADER_COUNT
VMGITokens VMGIShaders_PassThroughVS();

// The vertex program's inputs, all from vertex buffer 0: 48 bytes a vertex.
struct VMGIShaderElement {
    uint32_t offset;  // in bytes
    SVGA3dFormat format;
    uint32_t inputRegister;
};
std::array<VMGIShaderElement, 3> VMGIShaders_PassThroughLayout();
