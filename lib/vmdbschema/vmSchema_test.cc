/*
 * Declares the machine's whole tree in a new database for each test and compares what the schema
 * answers with tables of expected values. Node counts catch a subtree that was dropped or mounted
 * twice, while the other tests sample single nodes for peer rights, types, defaults and secrecy.
 * Most lookups go through one helper of the fixture, which takes a path without its final slash.
 * The last test leaves the machine's tree aside and mounts three shared subtrees in a database of
 * its own.
 */
#include "lib/vmdbschema/vmSchema.h"

#include <gmock/gmock.h>

#include "lib/vmdbschema/sharedSchema.h"

namespace {

using testing::ElementsAre;

class VmSchema : public testing::Test {
  protected:
    // The result must be exactly 0, not merely non-negative. The assertion is fatal, so no test
    // body runs on a tree that failed to declare.
    void SetUp() override { ASSERT_EQ(VmdbSchema_Run(db_.get(), VmSchema_Declare), 0); }

    // Adds the closing "/" itself. A failed lookup is recorded with its path but doesn't stop the
    // test, so the remaining rows of a table are still checked.
    VmdbSchemaInfo Get(const std::string& path) {
        VmdbSchemaInfo info;
        EXPECT_EQ(VmdbDb_GetSchemaInfo(db_.get(), path + "/", &info), 0) << path;
        return info;
    }

    const std::unique_ptr<VmdbDb> db_ = Vmdb_AllocDb();
};

// Each count covers everything below the path, and kRoot adds the subtree's own node: "/vm/#/mks/"
// must yield 1 + 609 + 2 = 612.
TEST_F(VmSchema, HasAllNodesOfItsSubtrees) {
    constexpr int kRoot = 1;
    // The sum is 856, and rows for a whole configuration expect 857 with their root. A node added
    // to the configuration changes this number and also the 856 written out in the last test for
    // "/new/".
    constexpr int kCfgState = 852 + 4;  // with the remote display's settings
    const struct {
        const char* path;
        size_t nodes;
    } cases[] = {
        {"/access/", 60 + 24},
        {"/vm/#/msg/event/#/", kRoot + 38},
        {"/vm/#/mks/", kRoot + 609 + 2},  // with what requests derive from two values
        {"/vm/#/qev/cfgState/val/", kRoot + kCfgState},
        {"/vm/#/qev/cfgState/val/guestIsolation/", kRoot + 171},
        {"/vm/#/qev/cfgState/req/#/val/", kRoot + kCfgState},
        {"/vm/#/tmp/setCfgStateReq/#/in/val/", kRoot + kCfgState},
        {"/vm/#/qev/zorad/setCfgStateReq/#/in/val/", kRoot + kCfgState},
        {"/vm/#/cmd/##/op/setCfgState/in/val/", kRoot + kCfgState},
    };
    for (const auto& [path, nodes] : cases) {
        EXPECT_EQ(VmdbDb_Count(db_.get(), path, VmdbTree::Schema), nodes) << path;
    }
}

// Rights belong to the place, not to the field: dataFileKey has no flags in the current
// configuration but VMDB_PEER_ALL in a request, and xpMode/enabled is read-only in the one and
// writable in the other. A change to a shared subtree must keep these differences.
TEST_F(VmSchema, LetsPeersWriteOnlyWhatIsTheirs) {
    const struct {
        const char* path;
        uint32_t flags;
    } cases[] = {
        {"/vm/#/keyLocatorCache", 0},
        {"/vm/#/busyOp", VMDB_PEER_READ},
        {"/vm/#/cmd/##/op/powerOn/in/softOption", VMDB_PEER_ALL},
        {"/vm/#/cmd/##/user", VMDB_PEER_ALL},
        {"/vm/#/cmd/##/status/error/errCode", VMDB_PEER_READ},
        {"/vm/#/cmd/##/msgList/#/msgid", VMDB_PEER_READ},
        {"/vm/#/msg/event/#/text", VMDB_PEER_READ},
        {"/vm/#/msg/event/#/input/choice", VMDB_PEER_ALL},
        {"/vm/#/qev/execState/val", VMDB_PEER_READ},
        {"/vm/#/qev/execState/req/#/val", VMDB_PEER_ALL},
        {"/vm/#/qev/execState/req/#/param/reset", VMDB_PEER_ALL},
        {"/vm/#/qev/execState/new", VMDB_PEER_ALL},
        {"/vm/#/qev/backgroundJob/#/cancel", VMDB_PEER_ALL},
        {"/vm/#/qev/backgroundJob/#/text", VMDB_PEER_READ},
        {"/vm/#/qev/cfgState/val/dataFileKey", 0},
        {"/vm/#/qev/cfgState/req/#/val/dataFileKey", VMDB_PEER_ALL},
        {"/vm/#/qev/cfgState/val/guestIsolation/hgfsDisable", VMDB_PEER_ALL},
        {"/vm/#/qev/cfgState/val/snapshot/rollingTier/#/description", VMDB_PEER_ALL},
        {"/vm/#/qev/cfgState/val/xpMode/enabled", VMDB_PEER_READ},
        {"/vm/#/tmp/setCfgStateReq/#/in/val/xpMode/enabled", VMDB_PEER_ALL},
        {"/vm/#/guest/appHealthMonitor", VMDB_PEER_READ},
        {"/vm/#/mks/screen/#/size/width", VMDB_PEER_READ},
    };
    for (const auto& [path, flags] : cases) {
        // Equality, not a bit test: a right too many fails just like one too few.
        EXPECT_EQ(Get(path).flags, flags) << path;
    }
}

// An empty optional, written {}, expects that the node has no default at all, which differs from a
// default that is an empty text.
TEST_F(VmSchema, GivesNodesTheirTypesAndDefaults) {
    const struct {
        const char* path;
        VmdbType type;
        std::optional<std::string> defaultValue;
    } cases[] = {
        {"/vm/#/cmd/##/op/encryptVM/in/cipherName", VmdbType::Str, "AES-128"},
        {"/vm/#/qev/cfgState/val/dev/#/class/svga/vramSize", VmdbType::Int, "16777216"},
        {"/vm/#/mvm/policyState/val/policySet/policyServer/serverAddress", VmdbType::Str, {}},
        {"/vm/#/qev/guestTools/installState/req/#/val/initiated/prompt", VmdbType::Bool, "1"},
        {"/vm/#/mks/hotkey/rightControl", VmdbType::Int, "-1"},
        {"/vm/#/mks/x11/auth/#/data", VmdbType::Bin, {}},
    };
    for (const auto& [path, type, defaultValue] : cases) {
        EXPECT_EQ(Get(path).type, type) << path;
        EXPECT_EQ(Get(path).defaultValue, defaultValue) << path;
    }
    // ElementsAre also fixes the order of the choices.
    EXPECT_THAT(Get("/vm/#/qev/execState/val").choices,
                ElementsAre("poweredOff", "poweredOn", "suspended", "fastSuspended"));
    // Read as a relative path from a snapshot's parent node, this climbs to the tree array and
    // names one of its elements.
    EXPECT_EQ(Get("/vm/#/snapshot/tree/#/parent").xrefTarget, "../../#");
}

// The four kinds of storage have most of their nodes in common, but not all.
TEST_F(VmSchema, TellsTheKindsOfStorageApart) {
    const std::string at = "/vm/#/qev/cfgState/val/dev/#/class/";
    // Absence is asked through VmdbDb_IsSchemaPath, because Get would record a failure for a path
    // that isn't declared. This call gets the closing "/" by hand.
    EXPECT_FALSE(VmdbDb_IsSchemaPath(db_.get(), at + "ideDev/subclass/disk/hwVersion/"));
    EXPECT_EQ(Get(at + "scsiDev/subclass/disk/hwVersion").flags, VMDB_PEER_ALL);
    EXPECT_EQ(Get(at + "scsiDev/subclass/disk/hostif/device/type").type, VmdbType::Enum);
    EXPECT_EQ(Get(at + "nvmeDev/subclass/disk/hostif/device/type").type, VmdbType::Str);
    EXPECT_TRUE(VmdbDb_IsSchemaPath(db_.get(), at + "scsiDev/subclass/passthru/hostdev/"));
    EXPECT_FALSE(VmdbDb_IsSchemaPath(db_.get(), at + "sataDev/subclass/passthru/"));
}

// The list mixes command inputs, requests and stored state, since a secret has to be marked in
// each place where it is declared.
TEST_F(VmSchema, HidesPasswordsAndKeysFromLogs) {
    for (const char* path : {
             "/access/vmuser/cmd/##/op/createSession/in/passwd",
             "/vm/#/cmd/##/op/changePassword/in/newPassword",
             "/vm/#/cmd/##/op/changePassword/in/oldUserRing",
             "/vm/#/cmd/##/op/answerMsg/in/data",
             "/vm/#/keyLocatorCache",
             "/vm/#/msg/event/#/input/data",
             "/vm/#/mks/cmd/##/op/injectKeys/in/sequence",
             "/vm/#/mks/vnc/key",
             "/vm/#/mks/x11/auth/#/data",
             "/vm/#/mvm/policyState/val/policySet/adminOverride/key",
             "/vm/#/qev/cfgState/val/dataFileKey",
             "/vm/#/qev/cfgState/req/#/val/parentDataFileKeys",
             "/vm/#/user/cmd/##/op/set/in/password",
         }) {
        EXPECT_TRUE(Get(path).secret) << path;
    }
}

// The fixture's database already holds the machine's tree, so these subtrees go into a second,
// empty one, each below a short name of its own.
TEST_F(VmSchema, HasSubtreesForTreesThatCreateMachines) {
    const std::unique_ptr<VmdbDb> db = Vmdb_AllocDb();
    ASSERT_EQ(VmdbSchema_Run(
                  db.get(),
                  [](VmdbSchemaCursor* cursor) {
                      using namespace VmdbRows;
                      VmdbSchema_DeclareNode(cursor, "new", Mount(VmdbSchema_DeclareFileCreation));
                      VmdbSchema_DeclareNode(cursor, "host",
                                             Mount(VmdbSchema_DeclareResourceStats));
                      VmdbSchema_DeclareNode(cursor, "guest", Mount(VmdbSchema_DeclareGuestStats));
                  }),
              0);
    EXPECT_EQ(VmdbDb_Count(db.get(), "/new/disks/#/", VmdbTree::Schema), 1 + 25);
    // The total of 893 includes the 25 nodes of a disk element, which the line before counts
    // separately together with the element itself.
    EXPECT_EQ(VmdbDb_Count(db.get(), "/new/", VmdbTree::Schema), 1 + 11 + 25 + 856);
    EXPECT_EQ(VmdbDb_Count(db.get(), "/host/", VmdbTree::Schema), 1 + 28);
    EXPECT_EQ(VmdbDb_Count(db.get(), "/guest/", VmdbTree::Schema), 1 + 34);
}

}  // namespace
