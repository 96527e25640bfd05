// Whole scenes of a DX guest, drawn by OpenGL, against pictures that another implementation has
// drawn: shimScene_test.cases.
#include <gtest/gtest.h>

#include "mks/renderers/gl/testing/glTest.h"
#include "mks/renderers/testing/dxScene.h"

namespace {

class ShimSceneTest : public testing::TestWithParam<const char*> {};

TEST_P(ShimSceneTest, LooksLikeItsPicture) {
    GLTest gl({});
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no OpenGL here";
    }
    const std::string path =
        std::string(QEV_SOURCE_DIR) + "/mks/renderers/shim/shimScene_test.cases/" + GetParam();
    const std::vector<uint32_t> pixels =
        DXScene_Draw(DXScene_Read(path), kDXSceneSize, kDXSceneSize);
    EXPECT_LE(DXScene_CountDifferences(pixels, DXScene_ReadPicture(path)), kDXSceneEdgePixels)
        << DXScene_WritePicture(GetParam(), pixels, kDXSceneSize);
}

INSTANTIATE_TEST_SUITE_P(Scenes, ShimSceneTest,
                         testing::Values("scene-dx10", "scene-dx10-instances"));

}  // namespace
