#include "mks/renderers/shim/vmgiShaders.h"

#include <gtest/gtest.h>

#include "mks/lib/vmgi/vmgiReader.h"

namespace {

// Whole streams, which also hold the emitter to the format.
TEST(VMGIShaders, StreamsAreAsRenderersKnowThem) {
    const struct {
        const char* name;
        VMGITokens built;
        VMGITokens expected;
    } cases[] = {
        {"pass-through",
         VMGIShaders_PassThroughVS(),
         {0x00001C02, 0x00000000, 0x040F1018, 0x00000000, 0x00000000, 0x040F1018,
          0x00010001, 0x00000004, 0x040F1018, 0x00020002, 0x00000104, 0x040F1818,
          0x00000000, 0x00000000, 0x040F1818, 0x00010001, 0x00000004, 0x040F1818,
          0x00020002, 0x00000104, 0x0050001A, 0x000001E3, 0x39000002, 0x0050001A,
          0x000009E3, 0x39000082, 0x0050001A, 0x000011E3, 0x39000102, 0x0001C00A}},
        {"copy",
         VMGIShaders_PixelShader(VMGI_SHADER_COPY_2D),
         {0x00000E02, 0x00000001, 0x042F1018, 0x00000000, 0x00000004, 0x040F1818, 0x00000000,
          0x00000001, 0x000F2810, 0x00000000, 0x0890C02A, 0x00000002, 0x000001E3, 0x39000002,
          0x39000005, 0x0001C00A}},
        {"colour key",
         VMGIShaders_PixelShader(VMGI_SHADER_COLOR_KEY_MASK),
         {0x00003302, 0x00000001, 0x042F1018, 0x00000000, 0x00000004, 0x042F1018, 0x00010001,
          0x00000104, 0x040F1818, 0x00000000, 0x00000001, 0x000F2010, 0x00010000, 0x000F0810,
          0x00010000, 0x00000029, 0x00000000, 0x00000000, 0x00000000, 0x00000000, 0x000F2810,
          0x00000000, 0x000F2810, 0x00010001, 0x0890C02A, 0x00000002, 0x000001E4, 0x39000082,
          0x39000085, 0x00903022, 0x000009E4, 0x39000004, 0xB9000001, 0x00906022, 0x000009E4,
          0x39000081, 0x79000084, 0x00904022, 0x00000824, 0x39000084, 0x39000084, 0x00931822,
          0x00000824, 0x39000084, 0x00000006, 0x00433812, 0x00000084, 0x0890C02A, 0x00000002,
          0x000001E3, 0x39000002, 0x39000005, 0x0001C00A}},
        {"read stencil",
         VMGIShaders_PixelShader(VMGI_SHADER_READ_STENCIL),
         {0x00002402, 0x00000001, 0x042F1018, 0x00000000, 0x00000000, 0x000F2010, 0x00010000,
          0x020F6818, 0x00000000, 0x00000000, 0x00080029, 0x00000000, 0x00000000, 0x00000000,
          0x00000000, 0x000F4818, 0x00000000, 0x00333309, 0x0051C81A, 0x000001E4, 0x39000002,
          0x0050001A, 0x00000184, 0x00000006, 0x00D29832, 0x000009E4, 0x39000004, 0x15400009,
          0x0000004D, 0x00000000, 0x0091602A, 0x000009E4, 0x1540004D, 0x00000000, 0x15400084,
          0x00433812, 0x00000084, 0x0001C00A}},
        {"write signed colour",
         VMGIShaders_PixelShader(VMGI_SHADER_WRITE_COLOR),
         {0x00002402, 0x00000001, 0x042F1018, 0x00000000, 0x00000000, 0x040F1818, 0x00000000,
          0x00000001, 0x000F2010, 0x00000000, 0x020F6818, 0x00000000, 0x00000000, 0x00080029,
          0x00000000, 0x00000000, 0x00000000, 0x00000000, 0x000F4818, 0x00000000, 0x00222202,
          0x000F9010, 0x00000000, 0x0051C81A, 0x000001E4, 0x39000002, 0x0050001A, 0x00000184,
          0x00000006, 0x00929022, 0x000001E3, 0x39000004, 0x39000009, 0x00500022, 0x00000032,
          0x0000004D, 0x00000000, 0x0001C00A}},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(test.built, test.expected) << test.name;
    }
}

VMGIResourceInfo Resource(uint32_t shader) {
    const VMGITokens tokens = VMGIShaders_PixelShader(shader);
    VMGIReader reader;
    EXPECT_TRUE(VMGIReader_Init(&reader, tokens));
    while (!VMGIReader_AtEnd(&reader)) {
        VMGIReader_Next(&reader);
        if (reader.item.kind == VMGI_ITEM_DECLARATION &&
            reader.item.declaration.file == VMGI_FILE_RESOURCE) {
            return reader.item.declaration.resource;
        }
    }
    ADD_FAILURE() << "no resource in shader " << shader;
    return {};
}

// Callers compute the numbers of these programs.
TEST(VMGIShaders, SampleProgramsFollowTheirNumbers) {
    const struct {
        uint32_t shader;
        VMGIResourceDimension dimension;
        VMGIReturnType type;
    } cases[] = {
        {6, VMGI_RESOURCE_2DMS, VMGI_RETURN_SINT},
        {7, VMGI_RESOURCE_2DMS, VMGI_RETURN_UINT},
        {8, VMGI_RESOURCE_2DMS, VMGI_RETURN_FLOAT},
        {9, VMGI_RESOURCE_2DMS_ARRAY, VMGI_RETURN_SINT},
        {11, VMGI_RESOURCE_2DMS_ARRAY, VMGI_RETURN_FLOAT},
        {12, VMGI_RESOURCE_2DMS, VMGI_RETURN_FLOAT},
        {13, VMGI_RESOURCE_2DMS_ARRAY, VMGI_RETURN_FLOAT},
        {15, VMGI_RESOURCE_2DMS_ARRAY, VMGI_RETURN_UINT},
        {17, VMGI_RESOURCE_2D, VMGI_RETURN_UINT},
        {21, VMGI_RESOURCE_2D, VMGI_RETURN_FLOAT},
        {23, VMGI_RESOURCE_2D, VMGI_RETURN_FLOAT},
        {25, VMGI_RESOURCE_2D, VMGI_RETURN_UINT},
    };
    for (const auto& test : cases) {
        const VMGIResourceInfo info = Resource(test.shader);
        EXPECT_EQ(info.dimension, test.dimension) << test.shader;
        EXPECT_EQ(info.returnType[0], test.type) << test.shader;
    }
    EXPECT_EQ(VMGIShaders_PixelShader(16), VMGIShaders_PixelShader(19));
}

}  // namespace
