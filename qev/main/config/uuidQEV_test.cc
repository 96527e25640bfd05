/*
 * Powers the module on with chosen UUIDs and compares the number of questions, the module's
 * answers and the saved file. The question callback and Migrate_InProgress answer from the
 * variables below, and the host's id is fixed, so that a location in the older form can be
 * computed here. PowerOn starts from a fresh machine, which lets one test do it several times. The
 * last two tests follow the UUID through a checkpoint and set the management server's UUID.
 */
#include "qev/main/config/uuidQEV.h"

#include "lib/misc/encoding/digest.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msgList.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "qev/zorad/testing/moduleFields.h"
#include "zorad/modules/UUIDQEV.h"

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr char kOldBios[] = "56 4d 00 11 22 33 44 55-66 77 88 99 aa bb cc dd";
// A well-formed location that doesn't belong to the test's configuration file, so the machine
// looks moved or copied.
constexpr char kElsewhere[] = "56 4d 01 01 01 01 01 01-01 01 01 01 01 01 01 01";

bool migrating = false;
int questions = 0;
unsigned answer = 0;

}  // namespace

bool Migrate_InProgress() { return migrating; }

// Fixed, because LocationByNetwork hashes the same number written as hexadecimal text, "12345678".
long gethostid() noexcept { return 0x12345678; }  // made from the host's address, mostly

namespace {

// Versions that didn't read the installation's id stored this for users other than root.
std::string LocationByNetwork(const std::string& path) {
    const std::string hashed = "12345678" + path;
    Sha1Digest digest;
    Sha1Digest_Init(&digest);
    Sha1Digest_Update(&digest, hashed.data(), hashed.size());
    UUID uuid;
    // A SHA-1 digest has 20 bytes and a UUID 16, so the last four are dropped. The first two are
    // then overwritten with letters, 56 4d in the printed form.
    std::copy_n(Sha1Digest_Final(&digest).begin(), uuid.size(), uuid.begin());
    uuid[0] = 'V';
    uuid[1] = 'M';
    return UUID_FormatSpaced(uuid);
}

class UUIDQEVTest : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        MsgCallbacks callbacks = Msg_GetCallbacks();
        callbacks.question = [](std::span<const std::string>, unsigned defaultButton, const char*,
                                const std::string&) {
            // Checked on each question: the default has to be "I Copied It", the careful choice
            // for someone who doesn't know.
            EXPECT_EQ(defaultButton, 2u);
            questions++;
            return answer;
        };
        Msg_SetCallbacks(callbacks);
        // Reset because the test of the suspended machine leaves it true, which would suppress the
        // questions of later tests.
        migrating = false;
        // The location in its current form; a new UUID is equal to it as well. It needs the path
        // that Machine::SetUp provides.
        here_ = UUID_CreateLocation(*ConfigDB_GetConfigFilePath());
    }
    // Powers on with this configuration.
    bool PowerOn(const std::string& bios, const std::string& location,
                 const std::string& more = "") {
        // Ends the previous run first, so that its flags and device don't reach into this one.
        PowerOff();
        theCurrentVM = new VM;
        questions = 0;
        // An empty argument gives an empty entry, which the module treats like a missing one.
        Configure("uuid.bios = \"" + bios + "\"\nuuid.location = \"" + location + "\"\n" + more);
        return PowerOnModule("UUIDQEV");
    }
    static std::string Bios() {
        return ModuleFields(_zoradvtable_UUIDQEV).uuidBios.value_or("none");
    }

    std::string here_;
};

TEST_F(UUIDQEVTest, FindsOutWhoTheMachineIs) {
    constexpr unsigned kCancel = 0, kMoved = 1, kCopied = 2;
    const struct {
        const char* name;
        std::string bios;
        std::string location;
        const char* more;
        unsigned answer;
        int questions;
        bool newBios;
        bool copied;
    } cases[] = {
        {"new", "", "", "", kCancel, 0, true, false},
        {"of an old version", kOldBios, "", "", kCancel, 0, false, false},
        {"where it was", kOldBios, here_, "", kCancel, 0, false, false},
        {"of a host whose address can change", kOldBios,
         LocationByNetwork(*ConfigDB_GetConfigFilePath()), "", kCancel, 0, false, false},
        {"damaged", "56 4d", here_, "", kCancel, 0, true, false},
        {"damaged and moved", "56 4d", kElsewhere, "", kCancel, 0, true, false},
        {"moved", kOldBios, kElsewhere, "", kMoved, 1, false, false},
        {"copied", kOldBios, kElsewhere, "", kCopied, 1, true, true},
        {"asks", kOldBios, kElsewhere, "uuid.action = ask\n", kMoved, 1, false, false},
        {"asks, too", kOldBios, kElsewhere, "uuid.action = x\n", kMoved, 1, false, false},
        {"told to create", kOldBios, kElsewhere, "uuid.action = create\n", 0, 0, true, false},
        {"told to keep", kOldBios, kElsewhere, "uuid.action = keep\n", 0, 0, false, false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        answer = row.answer;
        EXPECT_TRUE(PowerOn(row.bios, row.location, row.more));
        EXPECT_EQ(questions, row.questions);
        // A new UUID is the location's own, so `here_` is expected; otherwise the text must be
        // unchanged.
        EXPECT_EQ(Bios(), row.newBios ? here_ : row.bios);
        EXPECT_EQ(UUIDQEV_GetValidBiosUUID(), UUID_ParseSpaced(Bios()));
        EXPECT_EQ(UUIDQEV_GetBiosUUID(), UUID_ParseSpaced(Bios()));
        EXPECT_EQ(UUIDQEV_WasCopied(), row.copied);
        EXPECT_THAT(SavedConfig(), HasSubstr("uuid.bios = \"" + Bios()));
        // Whatever the answer, the file ends up with the present location in its current form,
        // also where the older form was stored.
        EXPECT_THAT(SavedConfig(), HasSubstr("uuid.location = \"" + here_));
    }
}

// Cancelling fails the power-on and keeps both entries. The old location has to stay in the file,
// or the next power-on wouldn't ask.
TEST_F(UUIDQEVTest, Cancel) {
    answer = 0;
    EXPECT_FALSE(PowerOn(kOldBios, kElsewhere));
    EXPECT_EQ(Bios(), kOldBios);
    EXPECT_THAT(SavedConfig(), HasSubstr(kElsewhere));
    EXPECT_EQ(UUIDQEV_GetValidBiosUUID(), std::nullopt);
}

TEST_F(UUIDQEVTest, ASuspendedMachineBringsItsOwn) {
    ASSERT_TRUE(PowerOn(kOldBios, here_));
    TestCheckpoint checkpoint;
    EXPECT_EQ(checkpoint.Save("UUIDQEV"), CHECKPOINT_DONE);
    // The block holds the 16 raw bytes, not the text.
    EXPECT_EQ(checkpoint.Bytes("BIOSUUID").size(), 16u);

    // Has to last through both the power-on, which leaves the UUID invalid because of it, and the
    // restore.
    const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
    migrating = true;  // to another place, without a question
    // The configuration names another UUID than the checkpoint, so the last check shows that the
    // saved one wins.
    ASSERT_TRUE(PowerOn(kElsewhere, kElsewhere));
    EXPECT_EQ(questions, 0);
    EXPECT_EQ(UUIDQEV_GetValidBiosUUID(), std::nullopt);
    EXPECT_EQ(checkpoint.Restore("UUIDQEV"), CHECKPOINT_DONE);
    EXPECT_EQ(UUIDQEV_GetValidBiosUUID(), UUID_ParseSpaced(kOldBios));
}

TEST_F(UUIDQEVTest, TheManagementServersUUID) {
    ASSERT_TRUE(PowerOn(kOldBios, here_));
    const auto set = _zoradvtable_UUIDQEV.SetTesvUUID.sync;
    EXPECT_TRUE(set(nullptr, kElsewhere));
    EXPECT_THAT(SavedConfig(), HasSubstr(std::string("vc.uuid = \"") + kElsewhere));
    EXPECT_FALSE(set(nullptr, "x"));
    EXPECT_EQ(MsgList_ToString(Msg_TakeList()), "The UUIDQEV tesvUUID field value is invalid x.\n");
    // The refused "x" must have left the earlier UUID in place.
    EXPECT_EQ(ModuleFields(_zoradvtable_UUIDQEV).tesvUUID, kElsewhere);
    // No text removes the entry from the file; it doesn't leave an empty one.
    EXPECT_TRUE(set(nullptr, std::nullopt));
    EXPECT_THAT(SavedConfig(), Not(HasSubstr("vc.uuid")));
}

}  // namespace
