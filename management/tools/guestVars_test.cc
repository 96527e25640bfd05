/*
 * Tests the guest's variables from the guest's end, through the two RPC handlers, and from the
 * host's, through GuestVars_Set and GuestVars_Get. GuestRpc_RegisterCommand is defined here, so
 * that the handlers land in infoGet and infoSet, where Ask can call them directly. They are there
 * only once a test has powered the module on.
 */
#include <gtest/gtest.h>

#include "qev/calls/guestRpc.h"
#include "qev/calls/tools.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "qev/main/testing/ownTree.h"

static GuestRpcHandler infoGet;
static GuestRpcHandler infoSet;
void GuestRpc_RegisterCommand(GuestRpcRow row, const char*, const char*, GuestRpcHandler handler,
                              void*) {
    (row == GUESTRPC_INFO_GET ? infoGet : infoSet) = handler;
}
void QEVVmdb_LoadRawConfig() {}

namespace {

class GuestVars : public machineTest::Machine {
  protected:
    static std::string Ask(GuestRpcHandler handler, const std::string& arguments) {
        std::string reply;
        // Result and reply become one string, so that one comparison checks both. A set that works
        // replies nothing, which leaves "ok " with its space.
        const bool ok = handler(nullptr, {}, arguments, &reply);
        return (ok ? "ok " : "failed ") + reply;
    }
    static std::string Published(const std::string& name) {
        std::string value;
        (void)Vmdb_Get(QEVVmdb_AllocCtx().get(), "guest/guestInfo/config/" + name, &value);
        return value;
    }
};

TEST_F(GuestVars, TravelBetweenGuestAndHost) {
    ASSERT_TRUE(PowerOnModule("GuestVars"));
    // The order counts: the first row stores what the second reads. Only the first space splits,
    // so "guestinfo.a b c" has the value "b c", while a space with nothing behind it gives no
    // second argument.
    const struct {
        GuestRpcHandler handler;
        const char* arguments;
        const char* reply;
    } cases[] = {
        {infoSet, "guestinfo.a b c", "ok "},
        {infoGet, "guestinfo.a", "ok b c"},
        {infoGet, "guestinfo.b", "failed No value found"},
        {infoGet, "memsize", "failed Invalid key name supplied"},
        {infoGet, "", "failed One and exactly one argument expected"},
        {infoSet, "guestinfo.a", "failed Two and exactly two arguments expected"},
        {infoSet, "guestinfo.a ", "failed Two and exactly two arguments expected"},
        {infoSet, "memsize 5", "failed Invalid key name supplied"},
        {infoSet, "guestinfo.a/b 5", "failed Invalid key name supplied"},
        {infoSet, "guestinfo... 5", "failed Invalid key name supplied"},
        {infoSet, "guestinfo.a \xFF", "failed Invalid value supplied"},
        {infoSet, "guestinfo.a=b 5", "failed Invalid key name supplied"},
        {infoSet, "guestinfo.a\nmemsize 5", "failed Invalid key name supplied"},
        {infoSet, "guestinfo.\xC3\xA9 5", "failed Invalid key name supplied"},
        {infoSet, "guestinfo.dnsName here", "ok "},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(Ask(test.handler, test.arguments), test.reply) << test.arguments;
    }
    EXPECT_EQ(Published("dnsName"), "here");
    // The prefix has 10 characters, so 1013 more make a key of 1023, which is still taken; 1024
    // are refused.
    EXPECT_EQ(GuestVars_Set("guestinfo." + std::string(1013, 'x'), "host", 0), GUESTVARS_OK);
    EXPECT_EQ(GuestVars_Set("guestinfo." + std::string(1014, 'x'), "host", 0), GUESTVARS_BAD_KEY);
    // The host, with flags of 0, may use the slash that the guest was refused above.
    EXPECT_EQ(GuestVars_Set("guestinfo.a/b", "host", 0), GUESTVARS_OK);
    std::string value;
    EXPECT_EQ(GuestVars_Get("guestinfo.a/b", &value), GUESTVARS_OK);
    EXPECT_EQ(value, "host");
}

TEST_F(GuestVars, TakeLimitedSpace) {
    // Each counts its value, its name twice, and 83 bytes.
    Configure("tools.setInfo.sizeLimit = 1000\ntools.setInfo.limitHost = FALSE\n");
    ASSERT_TRUE(PowerOnModule("GuestVars"));
    const std::string key = "guestinfo.12345";
    // The key has 15 characters: 888 + 2 * 15 + 83 = 1001 is one byte too many, and 887 fills the
    // limit exactly.
    EXPECT_EQ(GuestVars_Set(key, std::string(888, 'x'), GUESTVARS_FROM_GUEST), GUESTVARS_NO_SPACE);
    EXPECT_EQ(GuestVars_Set(key, std::string(887, 'x'), GUESTVARS_FROM_GUEST), GUESTVARS_OK);
    // This needs 1 + 2 * 11 + 83 = 106 bytes, and none are left.
    EXPECT_EQ(GuestVars_Set("guestinfo.b", "1", GUESTVARS_FROM_GUEST), GUESTVARS_NO_SPACE);
    EXPECT_EQ(GuestVars_Set("guestinfo.b", "1", 0), GUESTVARS_OK);
    // A new value gives back the space of the old one: the key now takes 5 + 30 + 83 = 118 bytes,
    // which leaves room for the guest's 106 below.
    EXPECT_EQ(GuestVars_Set(key, "short", GUESTVARS_FROM_GUEST), GUESTVARS_OK);
    EXPECT_EQ(GuestVars_Set("guestinfo.b", "2", GUESTVARS_FROM_GUEST), GUESTVARS_OK);
}

TEST_F(GuestVars, SurviveACheckpoint) {
    ASSERT_TRUE(PowerOnModule("GuestVars"));
    ASSERT_EQ(GuestVars_Set("guestinfo.a", "kept", GUESTVARS_FROM_GUEST), GUESTVARS_OK);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("GuestVars"), CHECKPOINT_DONE);
    EXPECT_EQ(checkpoint.Get<uint16_t>("guestvars.numvars"), 1);
    ASSERT_EQ(GuestVars_Set("guestinfo.a", "changed", GUESTVARS_FROM_GUEST), GUESTVARS_OK);
    ASSERT_EQ(checkpoint.Restore("GuestVars"), CHECKPOINT_DONE);
    std::string value;
    EXPECT_EQ(GuestVars_Get("guestinfo.a", &value), GUESTVARS_OK);
    EXPECT_EQ(value, "kept");
    // The count now promises a second variable that the checkpoint doesn't hold, so restoring has
    // to fail.
    checkpoint.Set("guestvars.numvars", uint16_t{2});
    EXPECT_EQ(checkpoint.Restore("GuestVars"), CHECKPOINT_FAILED);
}

}  // namespace
