/*
 * Checks that MKS_ReadConfig weighs the machine's settings against the user's preferences, and
 * that the derived fields follow from their keys. Settings go into a ConfigDB that each test sets
 * up and tears down around its reads, while integer preferences come from the map `preferences`,
 * where the Preference_GetInt32 defined at the end looks them up.
 */
#include "mks/main/mksConfig.h"

#include <gtest/gtest.h>

#include <map>

#include "lib/config/preference.h"
#include "qev/main/config/configLayers.h"

namespace {

std::map<std::string, int32_t> preferences;

TEST(MKSConfig, PreferencesCountWhereTheMachineSaysNothingElse) {
    const struct {
        const char* what;
        std::vector<const char*> machine;
        std::map<std::string, int32_t> user;
        // A pointer to member, so that a row can name the field it checks. It fits Int32 and
        // TriState keys alike, as both are int32_t.
        int32_t MKSConfig::*field;
        int32_t value;
    } kCases[] = {
        {"neither", {}, {}, &MKSConfig::pollTimeout, 20000},
        {"the user", {}, {{"mks.pollTimeout", 1}}, &MKSConfig::pollTimeout, 1},
        {"the machine",
         {"mks.pollTimeout=2"},
         {{"mks.pollTimeout", 1}},
         &MKSConfig::pollTimeout,
         2},
        {"the machine, with the default",
         {"mks.pollTimeout=20000"},
         {{"mks.pollTimeout", 1}},
         &MKSConfig::pollTimeout,
         1},
        {"three states", {}, {}, &MKSConfig::enableGLRenderer, -1},
        {"another key's value",
         {"mks.x.screenSaverTimeout=600"},
         {},
         &MKSConfig::screenSaverTimeout,
         600},
    };
    for (const auto& c : kCases) {
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        for (const char* setting : c.machine) {
            ConfigDB_SetFromString(ConfigLayer::NonPersistent, setting, ConfigReplace::Yes);
        }
        preferences = c.user;
        EXPECT_EQ(MKS_ReadConfig().*c.field, c.value) << c.what;
        // Keeps the settings of one case from reaching the next.
        ConfigDB_Exit();
    }
}

TEST(MKSConfig, WhatFollowsFromSeveralKeys) {
    ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
    preferences = {};
    EXPECT_TRUE(MKS_ReadConfig().allowKeyboardUngrab);
    EXPECT_EQ(MKS_ReadConfig().keyboardFilter, "off");
    EXPECT_FALSE(MKS_ReadConfig().noSharedMemoryImages);
    // One FALSE is enough to turn off the field made with &&, and one TRUE to turn on the one made
    // with ||.
    for (const char* setting : {"mks.defaultAllowKeyboardUngrab=FALSE", "svga.noSHM=TRUE"}) {
        ConfigDB_SetFromString(ConfigLayer::NonPersistent, setting, ConfigReplace::Yes);
    }
    EXPECT_FALSE(MKS_ReadConfig().allowKeyboardUngrab);
    EXPECT_TRUE(MKS_ReadConfig().noSharedMemoryImages);
    ConfigDB_Exit();
}

}  // namespace

int32_t Preference_GetInt32(int32_t defaultValue, const char* key) {
    const auto found = preferences.find(key);
    return found == preferences.end() ? defaultValue : found->second;
}
