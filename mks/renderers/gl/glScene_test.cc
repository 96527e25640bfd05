// The scenes of DX and legacy guests look like their pictures on every kind of host: with each of
// Mesa's drivers, with an X server and without, and without any one of the extensions that the
// renderer can do without.
#include <gtest/gtest.h>

#include "mks/renderers/gl/host/vmgl.h"
#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/gl/testing/legacyRenderOps.h"
#include "mks/renderers/testing/dxScene.h"

namespace {

// The macro is a string literal that the compiler joins with the path. The slash at the end lets a
// scene's name be appended directly.
const std::string kDXScenes = QEV_SOURCE_DIR "/mks/renderers/shim/shimScene_test.cases/";
const std::string kLegacyScenes = QEV_SOURCE_DIR "/mks/renderers/gl/glLegacy_test.cases/";

// DX guests draw only where the renderer offers it.
void ExpectScenes(const GLTest& gl) {
    for (const char* name : {"scene-dx10", "scene-dx10-instances"}) {
        // The limit is the same for both scenes, so the first miss ends the loop. The legacy
        // scenes below are drawn in either case.
        if (!gl.Limits().dxContext) {
            break;
        }
        const std::vector<uint32_t> pixels =
            DXScene_Draw(DXScene_Read(kDXScenes + name), kDXSceneSize, kDXSceneSize);
        // A limited number of pixels may differ, as drivers don't agree on them exactly. The
        // picture is written to a file only on failure, because the streamed message isn't
        // evaluated otherwise.
        EXPECT_LE(DXScene_CountDifferences(pixels, DXScene_ReadPicture(kDXScenes + name)),
                  kDXSceneEdgePixels)
            << name << ", see " << DXScene_WritePicture(name, pixels, kDXSceneSize);
    }
    for (const char* name : {"scene-fixed", "scene-shaders"}) {
        SCOPED_TRACE(name);
        const std::vector<ShaderCase> scenes = ShaderCases_Read(kLegacyScenes + name + ".txt");
        // The drawer gets the address of the device, which is declared first and so destroyed
        // last. Both are made anew for each scene, so no state passes from one to the next.
        LegacyRenderOps device;
        // Only the first case of the file is drawn, and at() throws when the file has none.
        LegacyDrawer drawer(scenes.at(0), &device);
        drawer.DrawAll();
        drawer.CheckPicture(kLegacyScenes + name + ".png");
    }
}

class GLSceneTest : public testing::TestWithParam<GLTestHost> {};
// Each of the two drivers runs with EGL, with GLX and with a GLX compatibility profile. The host's
// name becomes the test's name, so it has to be unique and may hold only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(
    , GLSceneTest,
    testing::Values(
        GLTestHost{.name = "LlvmpipeEGL", .driver = "llvmpipe"},
        GLTestHost{.name = "LlvmpipeGLX", .egl = false, .driver = "llvmpipe"},
        GLTestHost{.name = "LlvmpipeCompat", .egl = false, .compat = true, .driver = "llvmpipe"},
        GLTestHost{.name = "SoftpipeEGL", .driver = "softpipe"},
        GLTestHost{.name = "SoftpipeGLX", .egl = false, .driver = "softpipe"},
        GLTestHost{.name = "SoftpipeCompat", .egl = false, .compat = true, .driver = "softpipe"}),
    [](const auto& info) { return info.param.name; });

TEST_P(GLSceneTest, LooksLikeItsPicture) {
    GLTest gl(GetParam());
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no usable GL here";
    }
    // This ends the test if another driver was loaded, since its pictures would say nothing about
    // the one in the test's name.
    ASSERT_TRUE(VMGL_RendererContains(GetParam().driver));
    // ExpectScenes passes over the DX scenes without a failure when the limit is missing. Checking
    // it here makes sure that they were drawn on these hosts.
    EXPECT_TRUE(gl.Limits().dxContext);
    ExpectScenes(gl);
}

// Each name is taken away by itself in the test below. An extension that the renderer learns to do
// without belongs in this list to have its fallback drawn.
constexpr const char* kOptional[] = {"GL_ARB_base_instance",
                                     "GL_ARB_blend_func_extended",
                                     "GL_ARB_clear_texture",
                                     "GL_ARB_clip_control",
                                     "GL_ARB_copy_image",
                                     "GL_ARB_cull_distance",
                                     "GL_ARB_draw_buffers_blend",
                                     "GL_ARB_es2_compatibility",
                                     "GL_ARB_get_texture_sub_image",
                                     "GL_ARB_sampler_objects",
                                     "GL_ARB_shader_bit_encoding",
                                     "GL_ARB_stencil_texturing",
                                     "GL_ARB_sync",
                                     "GL_ARB_texture_buffer_range",
                                     "GL_ARB_texture_storage",
                                     "GL_ARB_texture_swizzle",
                                     "GL_ARB_texture_view",
                                     "GL_ARB_timer_query",
                                     "GL_ARB_transform_feedback2",
                                     "GL_ARB_viewport_array",
                                     "GL_EXT_texture_filter_anisotropic",
                                     "GL_EXT_texture_sRGB_decode"};

// The parameter is the driver alone; the extensions are looped over inside the test.
class GLExtensionTest : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(, GLExtensionTest, testing::Values("llvmpipe", "softpipe"),
                         [](const auto& info) { return std::string(info.param); });

TEST_P(GLExtensionTest, NoneIsNeeded) {
    // The first case lacks the whole set of kOldGL at once, which shows whether the fallbacks work
    // together. The cases after it lack one extension each, so a failure there points at a single
    // fallback.
    std::vector<std::vector<const char*>> cases = {kOldGL.without};
    for (const char* extension : kOptional) {
        cases.push_back({extension});
    }
    for (const std::vector<const char*>& without : cases) {
        // A case with one extension is traced by that extension's name and the larger set by
        // kOldGL's name.
        SCOPED_TRACE(without.size() == 1 ? without[0] : kOldGL.name);
        // GL is started for each case and ended with the loop's body, so the next case begins
        // without anything that this one has cached about its extensions.
        const GLTest gl({.without = without, .driver = GetParam()});
        if (!gl.Starts()) {
            GTEST_SKIP() << "there is no usable GL here";
        }
        ExpectScenes(gl);
    }
}

}  // namespace
