#include "lib/config/cfgView.h"

#include <gtest/gtest.h>

namespace {

constexpr CfgEnumEntry kDrives[] = {
    {"disk", 3}, {"cdrom", 1}, {nullptr, 7}, {"tape", 5}, {nullptr, -1}};

}  // namespace

TEST(CfgView, PutsPrefixesInFront) {
    const auto root = CfgView_NewDictionary();
    const auto b = CfgView_NewPrefixed(root.get(), "serial%u.", 0);
    const auto a = CfgView_NewPrefixed(b.get(), "%s", std::string(200, 'x').c_str());
    root->SetBool(true, "serial0.present");
    EXPECT_TRUE(b->GetBool(false, "present"));
    a->SetInt32(5, "y");
    EXPECT_EQ(root->GetInt32(0, "serial0." + std::string(200, 'x') + "y"), 5);
    EXPECT_EQ(a->Iterate([](const auto&, const auto&, int) { return true; }, false), 2);
}

// Removing what is below one label leaves the view's other settings alone.
TEST(CfgView, RemovesBelowItsPrefixOnly) {
    const auto root = CfgView_NewDictionary();
    const auto view = CfgView_NewPrefixed(root.get(), "a.");
    for (const char* key : {"a.vnc.port", "a.vnc2", "a.x", "vnc.port"}) {
        root->SetInt32(1, key);
    }
    EXPECT_TRUE(CfgView_UnsetPrefix(view.get(), "vnc"));
    EXPECT_FALSE(CfgView_UnsetPrefix(view.get(), "vnc"));
    EXPECT_TRUE(root->NotSet("a.vnc.port"));
    for (const char* key : {"a.vnc2", "a.x", "vnc.port"}) {
        EXPECT_FALSE(root->NotSet(key)) << key;
    }
    EXPECT_TRUE(view->UnsetByPrefix(""));
    EXPECT_TRUE(root->NotSet("a.x"));
    EXPECT_FALSE(root->NotSet("vnc.port"));
}

TEST(CfgView, StoresOnlyWhatDiffersFromDefaults) {
    const auto view = CfgView_NewDictionary();
    const auto text = [&view] { return view->GetString(nullptr, "s.k"); };
    CfgView_SetStringIfNotDefault(view.get(), "s", "k", nullptr, "");
    EXPECT_EQ(text(), "");
    CfgView_SetStringIfNotDefault(view.get(), "s", "k", "", "");
    EXPECT_EQ(text(), std::nullopt);
    CfgView_SetStringIfNotDefault(view.get(), nullptr, "s.k", "a", "A");
    EXPECT_EQ(text(), "A");
    EXPECT_TRUE(CfgView_UnsetSubKey(view.get(), "s", "k"));
    CfgView_SetDoubleIfNotDefault(view.get(), nullptr, "d", 0, 0.5);
    EXPECT_EQ(view->GetDouble(0, "d"), 0.5);
    CfgView_SetDoubleIfNotDefault(view.get(), nullptr, "d", 0, 0);
    EXPECT_TRUE(view->NotSet("d"));
}

TEST(CfgView, MapsWordsToNumbers) {
    const auto view = CfgView_NewDictionary();
    EXPECT_EQ(CfgView_GetEnum(view.get(), "t", kDrives), 3);
    for (const CfgEnumEntry& row : {kDrives[1], kDrives[3]}) {
        CfgView_SetEnum(view.get(), nullptr, "t", kDrives, row.value);
        EXPECT_EQ(view->GetString(nullptr, "t"), row.name);
        EXPECT_EQ(CfgView_GetEnum(view.get(), "t", kDrives), row.value);
    }
    for (const int value : {3, 99}) {
        view->SetString("tape", "t", CfgSection::Current);
        CfgView_SetEnum(view.get(), nullptr, "t", kDrives, value);
        EXPECT_TRUE(view->NotSet("t")) << value;
    }
    view->SetString("CDROM", "t", CfgSection::Current);
    EXPECT_EQ(CfgView_GetEnum(view.get(), "t", kDrives), 3);
    EXPECT_EQ(CfgEnum_FindByName(nullptr, kDrives), &kDrives[2]);
    EXPECT_EQ(CfgEnum_FindByValue(-1, kDrives), nullptr);
}
