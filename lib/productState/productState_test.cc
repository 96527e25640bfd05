/*
 * Takes the process-wide state from its built-in record to a deserialised one and then tries twice
 * to set it again, so the order of the steps matters: defaults can be read only before the first
 * set.
 */
#include "lib/productState/productState.h"

#include <gtest/gtest.h>

namespace {

// The state can be set once in a process: these steps belong together.
TEST(ProductState, IsSetOnceAndKeepsDefaultsForTheRest) {
    const char* builtInName = ProductState_GetName();
    const char* builtInBuild = ProductState_GetBuildNumberString();
    EXPECT_STREQ(builtInName, "Zorvan Calvex");
    EXPECT_TRUE(ProductState_IsProduct(PRODUCT_DESKTOP));
    EXPECT_FALSE(ProductState_IsProduct(4));

    // The pairs try one rule each: an escaped separator, a hexadecimal number, an empty value, a
    // token without "=", an unreadable number and an unknown key.
    EXPECT_EQ(ProductState_Deserialize("product=4;name=Foo#3Bbar;buildnumber=0x10;version=;odd;"
                                       "capabilities=12z;new=1;"),
              uint32_t{PRODUCT_STATE_PRODUCT | PRODUCT_STATE_NAME | PRODUCT_STATE_BUILD_NUMBER});
    EXPECT_EQ(ProductState_GetProduct(), 4u);
    EXPECT_STREQ(ProductState_GetName(), "Foo;bar");
    EXPECT_STREQ(ProductState_GetBuildNumberString(), "build-00016");
    EXPECT_EQ(ProductState_GetVersionWithBuild(),
              ProductState_GetVersion() + std::string(" build-00016"));

    EXPECT_EQ(ProductState_Deserialize("product=2"), uint32_t{PRODUCT_STATE_PRODUCT});
    ProductState_Set(2, "Other", "9", 9, 0, "");
    EXPECT_EQ(ProductState_GetProduct(), 4u);
    EXPECT_STREQ(ProductState_GetName(), "Foo;bar");

    // Pointers taken before the set still read the built-in record.
    EXPECT_STREQ(builtInName, "Zorvan Calvex");
    EXPECT_STREQ(builtInBuild, "build-00001");
}

}  // namespace
