#include "lib/misc/encoding/url.h"

#include <gtest/gtest.h>

namespace {

TEST(URL, LeadsToPagesWithWhatTheyAskFor) {
    URL_SetParamValue(URLParam::Build, "7 b");
    URL_SetParamValue(URLParam::LogFile, "/log");
    const struct {
        uint32_t id;
        bool withParams;
        const char* url;  // null: no such page
    } cases[] = {
        {2, true, "https://www.zorvan.com/info?id=2"},
        {5, false, "https://www.zorvan.com/info?id=5"},
        {5, true, "https://www.zorvan.com/info?id=5&build=7%20b"},
        {1070, true, "https://www.zorvan.com/info?id=1070"},
        {0, true, nullptr},
        {3, true, nullptr},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.id);
        const auto url = URL_Get(row.id, row.withParams);
        EXPECT_EQ(url.has_value(), row.url != nullptr);
        EXPECT_EQ(url.value_or(""), row.url != nullptr ? row.url : "");
    }
    URL_ClearParams();
    EXPECT_EQ(URL_Get(5, true), "https://www.zorvan.com/info?id=5&build=1");
}

TEST(URL, FollowsRedirects) {
    EXPECT_TRUE(URL_SetRedirect(1421, 2000));
    EXPECT_EQ(URL_Get(1421, false), "https://www.zorvan.com/info?id=2000");
    EXPECT_TRUE(URL_SetRedirect(1421, 0));
    EXPECT_EQ(URL_Get(1421, false), "https://www.zorvan.com/info?id=1421");
    EXPECT_FALSE(URL_SetRedirect(0, 2));
    EXPECT_FALSE(URL_SetRedirect(3, 2));
}

}  // namespace
