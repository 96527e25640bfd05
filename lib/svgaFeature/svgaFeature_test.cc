/*
 * Checks the lookup of features, the conversion of limits to a record and back, and the text of
 * the log.
 */
#include "lib/svgaFeature/svgaFeature.h"

#include <gtest/gtest.h>

#include "lib/log/capturedLog.h"
#include "lib/svga/svga3dLimits.h"

namespace {

TEST(SVGAFeature, ByNameAndIndex) {
    EXPECT_EQ(SVGAFeature_Lookup("svga.lineAA"), SVGA_FEATURE_LINE_AA);
    // Names are matched with case.
    EXPECT_EQ(SVGAFeature_Lookup("svga.lineaa"), std::nullopt);
    EXPECT_TRUE(SVGAFeature_IsBool(SVGA_FEATURE_LINE_AA));
    EXPECT_FALSE(SVGAFeature_IsBool(SVGA_FEATURE_MAX_LINE_WIDTH));
    // The count itself is the first index that is out of range.
    EXPECT_DEATH(SVGAFeature_Name(kSVGAFeatures), "VERIFY lib/svgaFeature/svgaFeature");
}

TEST(SVGAFeature, FromLimitsAndBack) {
    const SVGA3dRendererLimits limits = {.supports3D = true,
                                         .dxContext = true,
                                         .sm41 = true,
                                         .maxPointSize = 63.9f,
                                         .maxTextureSize = 16384,
                                         .maxLineWidth = 7.5f,
                                         .dxMaxConstantBuffers = 14};
    const SVGAFeatureRecord record = SVGAFeature_FromLimits(limits);
    // In the enum's order. 7.5 is 1.875 * 2^2, whose float bits are 0x40F00000; limits that
    // weren't set give 0.
    EXPECT_EQ(record, (SVGAFeatureRecord{1, 1, 63, 16384, 0, 0, 0, 0, 0, 0x40F00000, 0, 0, 14}));
    SVGA3dRendererLimits expected = limits;
    expected.sm41 = false;  // isn't a feature
    // The fraction of 63.9 was lost on the way into the record.
    expected.maxPointSize = 63;
    EXPECT_EQ(SVGAFeature_ToLimits(record), expected);
}

TEST(SVGAFeature, Log) {
    // Places that a record leaves out are 0.
    SVGAFeatureList_Log({{1}, {0, 0, 64}}, "host");
    // Both lines are sought as one string, so they must follow each other directly.
    EXPECT_NE(capturedLog.find("SVGAFeature host id: 0\n"
                               "SVGAFeature host svga.supports3D bool 1\n"),
              std::string::npos);
    EXPECT_NE(capturedLog.find("SVGAFeature host id: 1\n"), std::string::npos);
    EXPECT_NE(capturedLog.find("SVGAFeature host svga.maxPointSize num 64\n"), std::string::npos);
}

}  // namespace
