#include "qev/main/config/keyLocatorQEV.h"

#include <gtest/gtest.h>

#include "lib/config/preference.h"
#include "lib/keyLocator/keyLocator.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configFile.h"

namespace {
std::optional<std::string> obfuscationKey;
unsigned numUserInterfaces;
std::optional<SecretText> cacheOfUserInterface;
}  // namespace

std::optional<std::string> Preference_GetString(const char* defaultValue, const char* key) {
    return key == std::string_view("encryption.obfuscationKey") ? obfuscationKey
           : defaultValue ? std::optional<std::string>(defaultValue)
                          : std::nullopt;
}
unsigned QEVVmdb_GetNumConnections(const char*) { return numUserInterfaces; }
std::optional<SecretText> QEVVmdb_RequestKeyLocatorCache() { return cacheOfUserInterface; }

namespace {

TEST(KeyLocatorQEV, FindsKeys) {
    ASSERT_TRUE(KeyLocatorQEV_Init());
    KeyLocatorState* state = ConfigDB_GetKeyLocator();
    auto find = [&](const KeyLocator& locator) {
        std::shared_ptr<const CryptoKey> key;
        const KeyLocatorError error =
            KeyLocator_FollowExtract(state, locator, KeyLocatorCache::Use, nullptr, nullptr, &key);
        EXPECT_EQ(key != nullptr, error == KeyLocatorError::Success);
        return error;
    };

    const KeyLocator obfuscated = KeyLocator_CreateRole(KeyLocatorRole::Obfuscation);
    EXPECT_EQ(find(obfuscated), KeyLocatorError::Unknown);
    obfuscationKey = "no key";
    EXPECT_EQ(find(obfuscated), KeyLocatorError::Unknown);
    obfuscationKey = "type=key:cipher=AES-128:key=K34VFiiu0qar9xWICc9PPA==";
    EXPECT_EQ(find(obfuscated), KeyLocatorError::Success);

    const KeyLocator server = KeyLocator_CreateRole(KeyLocatorRole::Server);
    EXPECT_EQ(find(server), KeyLocatorError::Unknown);
    EXPECT_TRUE(KeyLocatorQEV_LoadCache());
    numUserInterfaces = 1;
    EXPECT_FALSE(KeyLocatorQEV_LoadCache());
    cacheOfUserInterface = SecretText("size=1:uniqueId0=" + *KeyLocator_GetId(server) +
                                      ":expKey0=dHlwZT1rZXk6Y2lwaGVyPUFFUy0xMjg6a2V5PUszNFZGaWl1MHF"
                                      "hcjl4V0lDYzlQUEE9PQ==");
    EXPECT_TRUE(KeyLocatorQEV_LoadCache());
    EXPECT_EQ(find(server), KeyLocatorError::Success);
    KeyLocatorQEV_Exit();
    EXPECT_EQ(ConfigDB_GetKeyLocator(), nullptr);
}

}  // namespace
