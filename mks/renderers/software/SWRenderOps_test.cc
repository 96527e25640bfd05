// The software 3D renderer with a rasterizer that keeps everything in memory, and with libraries
// that aren't one.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "lib/misc/testing/testDirectory.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/lib/vmgi/vmgiEmit.h"
#include "mks/main/mks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/shim/shimOps.h"
#include "mks/renderers/software/SWRenderOps.h"
#include "mks/renderers/software/plugin/swPluginLoader.h"
#include "mks/renderers/software/svga2/svga2.h"
#include "mks/renderers/software/testing/memoryRasterizer.h"
#include "qev/main/config/hostConfig.h"

using testing::ElementsAre;
using testing::IsEmpty;

static std::string libDir;
std::optional<std::string> HostConfig_GetPathName(const char*, const char*) { return libDir; }

namespace {

// ---- Loading ----

class SWPluginLoaderTest : public testing::Test {
  protected:
    SWPluginLoaderTest() { libDir = directory_.Path(); }
    ~SWPluginLoaderTest() override { swPlugin = nullptr; }

    // False without a compiler.
    bool Build(const char* source) {
        const std::string folder = directory_.Path() + "/lib/libsvga3dsw.so";
        std::filesystem::create_directories(folder);
        std::ofstream(folder + "/plugin.c") << source;
        path_ = folder + "/libsvga3dsw.so";
        const std::string command =
            "cc -shared -fPIC -o " + path_ + " " + folder + "/plugin.c 2>/dev/null";
        return std::system(command.c_str()) == 0;
    }

    const TestDirectory directory_;
    std::string path_;
};

TEST_F(SWPluginLoaderTest, RefusesWhatIsNoRasterizer) {
    EXPECT_FALSE(SVGA3DSWPlugin_LoadLibrary());  // nothing there
    if (!Build("int other;")) {
        GTEST_SKIP() << "no C compiler to build the libraries with";
    }
    EXPECT_FALSE(SVGA3DSWPlugin_LoadLibrary());
    ASSERT_TRUE(Build("void *svga3dsw_plugin(void *settings) { return 0; }"));
    EXPECT_FALSE(SVGA3DSWPlugin_LoadLibrary());
    EXPECT_EQ(swPlugin, nullptr);
    std::ofstream(path_) << "no library";
    EXPECT_FALSE(SVGA3DSWPlugin_LoadLibrary());
}

TEST_F(SWPluginLoaderTest, HandsTheSettingsOver) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root's libraries are loaded";
    }
    if (!Build("char settings[14];\n"
               "const void *table;\n"
               "const void *svga3dsw_plugin(const char *from) {\n"
               "    for (int i = 0; i < 14; i++) settings[i] = from[i];\n"
               "    return table;\n"
               "}\n")) {
        GTEST_SKIP() << "no C compiler to build the library with";
    }
    void* const library = dlopen(path_.c_str(), RTLD_NOW);
    ASSERT_NE(library, nullptr);
    SWPluginTable broken = memoryRasterizer;
    broken.CreateScreen = [](SWPWinsys*) -> SWPScreen* { return nullptr; };
    *static_cast<const void**>(dlsym(library, "table")) = &broken;
    mks.config.swFulltc = true;
    mks.config.swNumThreads = -1;
    EXPECT_TRUE(SVGA3DSWPlugin_LoadLibrary());
    EXPECT_EQ(swPlugin, &broken);
    const auto* settings = static_cast<const SWPluginSettings*>(dlsym(library, "settings"));
    EXPECT_EQ(settings->fulltc, 1);
    EXPECT_STREQ(settings->numThreads, "-1");
    EXPECT_FALSE(SVGA3DSWPlugin_StartRendering3d());
    dlclose(library);
}

// ---- Rendering ----

class SWRenderOpsTest : public testing::Test {
  protected:
    SWRenderOpsTest() {
        mks.config = {};
        mks.config.stateFFPCacheSize = 16;
        swPlugin = &memoryRasterizer;
        MKSRenderOps_PowerOn();
        EXPECT_TRUE(SVGA3DSWPlugin_StartRendering3d());
        Shim3D_Start(&SWRenderOps_GetShimOps(), &MKSRenderOpsSW);
        MKSRenderOps_InstallRenderer(MKSRenderOpsSW);
        SVGA3dState_InitDxBindings(&state_);
    }
    ~SWRenderOpsTest() override {
        MKSRenderOps_UninstallRenderer();
        MKSRenderOpsSW.Stop();
        EXPECT_EQ(NumRasterizerObjects(), 0);
        MKSRenderOps_PowerOff();
        TakeRasterizerCalls();
        swPlugin = nullptr;
    }

    static uint32_t Define(uint32_t format, uint32_t width, uint32_t height) {
        return MKSRenderOps_DefineSurface(
            {.format = format, .extent = {width, height, 1}, .usageClass = MKS_SURFACE_GUEST});
    }
    static uint32_t DefineBuffer(std::span<const float> values) {
        MKSRenderSurface surface = {.format = SVGA3D_BUFFER,
                                    .extent = {static_cast<uint32_t>(values.size_bytes()), 1, 1},
                                    .usageClass = MKS_SURFACE_GUEST};
        surface.flags = MKS_SURFACE_VERTEX_BUFFER;
        surface.usageKind = MKS_USAGE_BUFFER;
        const uint32_t sid = MKSRenderOps_DefineSurface(surface);
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({sid, 0, 0}, MKS_MAP_WRITE, &map);
        std::copy_n(values.data(), values.size(), reinterpret_cast<float*>(map.data));
        mksRenderOps.active.UnmapImage(&map);
        return sid;
    }
    template <typename Pixel = uint32_t>
    static std::vector<Pixel> Row(uint32_t sid, uint32_t y) {
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({sid, 0, 0}, MKS_MAP_READ, &map);
        const auto* row = reinterpret_cast<const Pixel*>(map.data + size_t{y} * map.rowPitch);
        const std::vector<Pixel> pixels(row, row + map.extent.width);
        mksRenderOps.active.UnmapImage(&map);
        return pixels;
    }

    SVGADXContextState state_;
    SVGADXDirtySet changes_ = {};
};

TEST_F(SWRenderOpsTest, DrawsATriangle) {
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    const uint32_t target = Define(SVGA3D_B8G8R8A8_UNORM, 4, 4);
    const uint32_t cid = ops.DXDefineContext();
    state_.renderTargetViewIds[0] =
        ops.DXDefineRenderTargetView(target, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1});
    state_.viewports[0] = {0, 0, 4, 4, 0, 1};
    state_.topology = SVGA3D_PRIMITIVE_TRIANGLELIST;
    const float corners[] = {-1, 1, 1, 1, -1, -1};  // the upper left half
    state_.vertexBuffers[0] = {DefineBuffer(corners), 2 * sizeof(float), 0};
    changes_.groups = SVGADX_DIRTY_RENDER_TARGETS | SVGADX_DIRTY_VIEWPORTS | SVGADX_DIRTY_TOPOLOGY |
                      SVGADX_DIRTY_INPUT_BUFFERS;
    changes_.renderTargetCount = changes_.viewportCount = changes_.vertexBufferCount = 1;
    ops.DXDraw(cid, state_, changes_, 3, 0);
    changes_ = {};
    ops.DXDrawInstanced(cid, state_, changes_, 3, 0, 0, 0);  // no instances
    ops.DXClearRenderTargetView(cid, state_, changes_, state_.renderTargetViewIds[0], {0.5f});
    EXPECT_THAT(TakeRasterizerCalls(),
                ElementsAre("draw primitive 4 count 3 start 0 instances 1", "clearColor 4x4 0.5"));
    EXPECT_THAT(Row(target, 0), ElementsAre(~0u, ~0u, ~0u, ~0u));
    EXPECT_THAT(Row(target, 2), ElementsAre(~0u, ~0u, 0u, 0u));
}

TEST_F(SWRenderOpsTest, FillsInTheSurfacesFormat) {
    const uint32_t surface = Define(SVGA3D_R5G6B5, 3, 1);
    MKSRenderOpsSW.FillRect({surface, 0, 0}, 0x00FF8040, {1, 0, 2, 1});
    MKSRenderOpsSW.LogicOpsColorFill({surface, 0, 0}, SHIM3D_LOGIC_INVERT, 0, {2, 0, 1, 1});
    EXPECT_THAT(Row<uint16_t>(surface, 0), ElementsAre(0, 0xFC08, 0x03F7));
}

TEST_F(SWRenderOpsTest, CopiesAndScales) {
    const uint32_t a = Define(SVGA3D_A8R8G8B8, 2, 2), b = Define(SVGA3D_A8R8G8B8, 4, 4);
    const uint32_t depth = Define(SVGA3D_Z_D16, 2, 2);
    MKSRenderOpsSW.FillRect({a, 0, 0}, 7, {0, 0, 2, 2});
    TakeRasterizerCalls();
    MKSRenderOpsSW.SurfaceCopy({a, 0, 0}, {b, 0, 0}, {1, 1, 0, 2, 2, 1, 0, 0, 0});
    EXPECT_THAT(Row(b, 2), ElementsAre(0u, 7u, 7u, 0u));
    MKSRenderOpsSW.SurfaceStretchBlt({a, 0, 0}, {b, 0, 0}, {0, 0, 0, 2, 2, 1}, {0, 0, 0, 4, 4, 1},
                                     1);
    EXPECT_THAT(TakeRasterizerCalls(), ElementsAre("BlitPixels 2x2 to 4x4 filter 1"));
    // Colours don't become depths.
    MKSRenderOpsSW.SurfaceStretchBlt({a, 0, 0}, {depth, 0, 0}, {0, 0, 0, 2, 2, 1},
                                     {0, 0, 0, 2, 2, 1}, 0);
    EXPECT_THAT(TakeRasterizerCalls(), IsEmpty());
}

TEST_F(SWRenderOpsTest, SurfacesThatTheRasterizerLacksReadAsZeros) {
    const uint32_t surface = Define(SVGA3D_AYUV, 4, 1);
    MKSRenderOps_GetSurface(surface);
    mksRenderOps.active.FillSurfaceOnes({surface, 0, 0});
    EXPECT_THAT(Row(surface, 0), ElementsAre(0u, 0u, 0u, 0u));
}

TEST_F(SWRenderOpsTest, QueriesCountOnlyTheirOwnContext) {
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    const uint32_t first = ops.DXDefineContext(), second = ops.DXDefineContext();
    std::array<uint64_t, 11> result = {};
    ops.DXDraw(first, state_, changes_, 0, 0);
    const uint32_t query = ops.DXCreateQuery(first, 7, 0, result.data());
    ops.DXBeginQuery(query);
    ops.DXDraw(second, state_, changes_, 0, 0);
    ops.DXDraw(first, state_, changes_, 0, 0);
    ops.DXEndQuery(query);
    EXPECT_TRUE(ops.DXGetQueryResult(query, result.data()));
    EXPECT_EQ(result[0], 10u);  // two parts of five
    const std::string draw = "draw primitive 4 count 0 start 0 instances 1";
    EXPECT_THAT(TakeRasterizerCalls(),
                ElementsAre(draw, "beginQuery", "endQuery", draw, "beginQuery", draw, "endQuery"));
    EXPECT_FALSE(ops.DXGetQueryResult(query + 1, result.data()));
    ops.DXDestroyQuery(query);
}

TEST_F(SWRenderOpsTest, BlendsText) {
    const uint32_t dst = Define(SVGA3D_A8R8G8B8, 2, 1), alpha = Define(SVGA3D_A8R8G8B8, 2, 1);
    MKSRenderOpsSW.FillRect({dst, 0, 0}, 0x11646464, {0, 0, 2, 1});    // 100 each
    MKSRenderOpsSW.FillRect({alpha, 0, 0}, 0x00808080, {0, 0, 1, 1});  // half of the first pixel
    const MKSRenderBox box = {0, 0, 0, 2, 1, 1};
    MKSRenderOpsSW.LogicOpsClearTypeBlend({dst, 0, 0}, {dst, 0, 0}, {dst, 0, 0}, {alpha, 0, 0}, 16,
                                          0x00C800C8, 0, {0, 0}, {&box, 1});
    EXPECT_THAT(Row(dst, 0), ElementsAre(0x11963296u, 0x11646464u));
}

// ---- Programs ----

std::vector<std::string> Translate(VMGIProgramKind kind, void (*emit)(VMGIProgram* program)) {
    const VMGIProgramPtr program = VMGIProgram_Create(kind);
    emit(program.get());
    VMGIEmit_Instruction(program.get(), VMGI_OP_END, {}, {});
    VMGIProgramResult result;
    EXPECT_TRUE(VMGIProgram_Finalize(program.get(), &result));
    const std::unique_ptr<st_shader> shader =
        st_shader_create(static_cast<SWPStage>(kind), result.tokens);
    return shader ? TakeProgramText() : std::vector<std::string>{"refused"};
}

TEST_F(SWRenderOpsTest, TranslatesPrograms) {
    const auto temp = [](uint32_t i) { return VMGI_Register(VMGI_FILE_TEMP, i); };
    static const auto t = temp;
    // An instruction with a counterpart, and the constants of a legacy shader behind each other.
    EXPECT_THAT(
        Translate(
            VMGI_PROGRAM_VERTEX,
            [](VMGIProgram* p) {
                VMGIEmit_AllocTemps(p, 1);
                const auto f = VMGIEmit_FloatConstant(p, 2);
                const auto s = VMGIEmit_StateConstant(p, 0);
                VMGIEmit_Instruction(p, VMGI_OP_ADD, {VMGI_Masked(t(0), 3)}, {f, VMGI_Negated(s)});
            }),
        ElementsAre("T0.xy = 8 C2.xyzw -C3.xyzw", "117"));
    // One component at a time.
    EXPECT_THAT(Translate(VMGI_PROGRAM_VERTEX,
                          [](VMGIProgram* p) {
                              VMGIEmit_AllocTemps(p, 1);
                              VMGIEmit_Instruction(p, VMGI_OP_RSQ, {VMGI_Masked(t(0), 5)},
                                                   {VMGI_Swizzled(t(0), VMGI_SWIZZLE_YYYY)});
                          }),
                ElementsAre("T1.xyzw = 1 T0.yyyy", "T0.x = 4 T1.xxxx", "T0.z = 4 T1.zzzz", "117"));
    // The depth goes where the rasterizer has it.
    EXPECT_THAT(Translate(VMGI_PROGRAM_PIXEL,
                          [](VMGIProgram* p) {
                              VMGIEmit_AllocTemps(p, 1);
                              VMGIEmit_Instruction(p, VMGI_OP_MOV, {VMGIEmit_DepthOutput(p)},
                                                   {t(0)});
                          }),
                ElementsAre("T1.x = 1 T0.xyzw", "O0.z = 1 T1.xxxx", "117"));
    // Two inputs in one register.
    EXPECT_THAT(Translate(VMGI_PROGRAM_PIXEL,
                          [](VMGIProgram* p) {
                              VMGIEmit_AllocTemps(p, 1);
                              VMGIEmit_DeclareInputAt(p, VMGI_SEMANTIC_GENERIC, 0, 1,
                                                      VMGI_INTERPOLATION_LINEAR, VMGI_MASK_XY);
                              const auto second =
                                  VMGIEmit_DeclareInputAt(p, VMGI_SEMANTIC_GENERIC, 1, 1,
                                                          VMGI_INTERPOLATION_LINEAR, VMGI_MASK_Z);
                              VMGIEmit_Instruction(p, VMGI_OP_MOV, {t(0)}, {second});
                          }),
                ElementsAre("T0.xy = 1 I0.xyzw", "T0.z = 1 I1.xyzw", "T1.xyzw = 1 T0.xyzw", "117"));
    // Register 1 of vertex 2, and element 3 of array 1.
    EXPECT_THAT(Translate(VMGI_PROGRAM_GEOMETRY,
                          [](VMGIProgram* p) {
                              for (uint32_t i = 0; i < 2; i++) {
                                  VMGIEmit_DeclareInputArray(p, 3, i, VMGI_SEMANTIC_GENERIC, i);
                                  VMGIEmit_DeclareIndexableTemp(p, i, 4, VMGI_MASK_XYZW);
                              }
                              VMGIEmitOperand input = VMGI_Register(VMGI_FILE_INPUT, 1);
                              VMGIEmitOperand element = VMGI_Register(VMGI_FILE_INDEXABLE_TEMP, 3);
                              input.indexDim = element.indexDim = 2;
                              input.index1 = 2;
                              element.index1 = 1;
                              VMGIEmit_Instruction(p, VMGI_OP_MOV, {element}, {input});
                          }),
                ElementsAre("T7.xyzw = 1 I2[1].xyzw", "117"));
}

}  // namespace
