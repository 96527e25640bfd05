#include "vmcore/sharedCallbacks.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/testing/modules.h"
#include "vmcore/loader/monitorImage.h"

namespace {

VMLoaderImage image;
const VMLoaderImage* loaded = &image;
std::string contents;
size_t readable;

void AddCallback(const std::string& name, uint64_t address) {
    std::string entry = name;
    entry.resize(96);
    memcpy(&entry[80], &address, sizeof address);
    contents += entry;
}

}  // namespace

const VMLoaderImage* VMLoader_GetImage() { return loaded; }
size_t VMLoader_LoadImageSection(const VMLoaderImage*, size_t section, void* destination) {
    EXPECT_EQ(section, 1u);
    memcpy(destination, contents.data(), readable);
    return readable;
}

namespace {

TEST(SharedCallbacks, AreFoundByName) {
    const std::string longest(80, 'n');
    AddCallback("First", 0x1000);
    AddCallback("Second", 0x1010);
    AddCallback(longest, 0x1020);
    readable = contents.size();
    image.sections = {{".scb_not", 96}, {".scb", contents.size()}};
    ASSERT_TRUE(PowerOnModule("SCBUser"));
    EXPECT_EQ(SCB_GetCallback(SCB_GetHandle("Second")), 0x1010u);
    EXPECT_EQ(SCB_GetCallback(SCB_GetHandle((longest + "more").c_str())), 0x1020u);
    EXPECT_DEATH(SCB_GetHandle("Fir"), "SCB_GetHandle: Fir not found.");
    PowerOffModule("SCBUser");

    readable--;
    EXPECT_FALSE(PowerOnModule("SCBUser"));
    image.sections.pop_back();
    EXPECT_FALSE(PowerOnModule("SCBUser"));
    loaded = nullptr;
    EXPECT_FALSE(PowerOnModule("SCBUser"));
}

}  // namespace
