/*
 * Runs the policy calls against real files in a test directory and compares what they answer and
 * what they leave on disk. The fixture holds a machine configuration and a policy file side by
 * side; Open writes the policy, makes a context for it and loads it, and the outcome stays in
 * result_ and message_. Tests that need other contents call StoreConfig or Open again. Some calls
 * work on the context and others take just the configuration's path, so both files must be in
 * place first.
 */
#include "lib/policy/policy.h"

#include <gmock/gmock.h>

#include <fstream>
#include <iterator>
#include <memory>

#include "lib/dict/dictionary.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/policy/oqe.h"
#include "qev/main/testing/ownTree.h"

namespace {

using testing::HasSubstr;

const std::string kPolicy =
    "header.support.version = 8\n"
    "header.support.restrictedVM = TRUE\n"
    "header.support.mvmtid = source\n"
    "metadata.instanceid = instance\n"
    "metadata.unlock.username = user\n"
    "policySet.policyServer.serverAddress = https://policies.example\n";

class Policy : public testing::Test {
  protected:
    void SetUp() override {
        StoreConfig("");
        Open(kPolicy);
        capturedLog.clear();
    }

    void StoreConfig(const std::string& text) { std::ofstream(config_) << text; }
    // The file's text, encrypted when there is a ring.
    void Open(const std::string& text, const KeySafeUserRing* ring = nullptr) {
        // The earlier file goes first, so nothing of it can be read in place of the new one. The
        // ASSERTs here leave only Open: after a failure the calling test runs on with the former
        // context_ and result_.
        std::filesystem::remove(file_);
        const DictionaryPtr dict = Dictionary_Create();
        ASSERT_TRUE(Dictionary_LoadFromBuffer(dict.get(), text, DictionaryKeep::Nothing));
        ASSERT_TRUE(ring == nullptr || Dictionary_Rekey(dict.get(), ring));
        ASSERT_TRUE(Dictionary_Write(dict.get(), file_));
        std::unique_ptr<VmdbCtx> vmdb = QEVVmdb_AllocCtx();
        ASSERT_EQ(Policy_CreateState(vmdb.get(), QEVVmdb_GetVmPath() + "/mvm/policyState/val/",
                                     config_, ring, &context_),
                  PolicyError::Success);
        result_ = Policy_InitPolicies(context_.get(), &message_);
    }
    // Reads the raw bytes without a dictionary, so encrypted text shows as it lies on disk. A
    // missing file gives an empty string.
    std::string Stored() const {
        std::ifstream file(file_);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // Declared first, since the paths below are made from it and members are initialized in this
    // order.
    const TestDirectory directory_;
    const std::string config_ = directory_.Path("vm.qev");
    const std::string file_ = directory_.Path("vm.vmpl");
    std::unique_ptr<PolicyContext> context_;
    PolicyError result_;
    std::string message_;
};

// Loading and Policy_CheckServerVersion may disagree about the same file. An empty version is too
// old for the first and no version for the second; a word instead of a number is an IO error for
// the first.
TEST_F(Policy, RefusesVersionsThatItDoesNotKnow) {
    const struct {
        const char* version;
        PolicyError result;
        PolicyError fromServer;
        const char* message;
    } cases[] = {
        {"5", PolicyError::Version, PolicyError::Version, "policies are too old"},
        {"6", PolicyError::Success, PolicyError::Success, ""},
        {"11", PolicyError::Success, PolicyError::Success, ""},
        {"12", PolicyError::Version, PolicyError::Version, "policies are too new"},
        {"", PolicyError::Version, PolicyError::NoVersion, "policies are too old"},
        {"eight", PolicyError::IO, PolicyError::NoVersion, ""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.version);
        Open(std::string("header.support.version = \"") + row.version + "\"\n");
        EXPECT_EQ(result_, row.result);
        // An empty expected message is found in any text, so those rows leave message_ unchecked.
        EXPECT_THAT(message_, HasSubstr(row.message));
        EXPECT_EQ(Policy_CheckServerVersion(context_.get()), row.fromServer);
    }
    // The context stays the same: loading again goes back to the file and finds it gone.
    std::filesystem::remove(file_);
    EXPECT_EQ(Policy_InitPolicies(context_.get(), &message_), PolicyError::IO);
}

// A machine counts as managed when its policy file exists and the configuration doesn't speak
// against it. An empty configuration is enough; managedVM = false, or text that is no
// configuration, gives false.
TEST_F(Policy, TellsManagedMachines) {
    const struct {
        const char* config;
        bool managed;
    } cases[] = {
        {"", true},
        {"policy.vm.managedVM = TRUE\n", true},
        {"policy.vm.managedVM = false\n", false},
        {"not a configuration\n", false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.config);
        StoreConfig(row.config);
        EXPECT_EQ(OQE_IsManagedVM(config_), row.managed);
        EXPECT_TRUE(OQE_UseVM(config_));
        // Without a path the answer is for the machine last given to OQE_UseVM, which succeeds for
        // unmanaged machines too.
        EXPECT_EQ(OQE_IsManagedVM(), row.managed);
    }
    StoreConfig("");
    EXPECT_TRUE(OQE_UseVM(config_));
    OQE_Exit();
    EXPECT_FALSE(OQE_IsManagedVM());
    std::filesystem::remove(file_);
    EXPECT_FALSE(OQE_IsManagedVM(config_));
}

TEST_F(Policy, AnswersFromThePolicy) {
    EXPECT_FALSE(Policy_IsRestrictedVM(nullptr));
    EXPECT_FALSE(Policy_IsUsingPolicyServer(nullptr));
    EXPECT_FALSE(Policy_IsCopyPasteAllowed(context_.get()));
    // Shows how values are read: yes counts as true, an empty string as false. useServer = TRUE
    // satisfies Policy_IsUsingServer but not Policy_IsUsingPolicyServer. The device is floppy0 in
    // the calls and _floppy0 in the key.
    Open(kPolicy +
         "policySet.ghi.allowCopyPaste = yes\n"
         "policySet.ghi.allowDragDrop = \"\"\n"
         "policySet.policyServer.useServer = TRUE\n"
         "policySet.devices._floppy0.allow = FALSE\n");
    EXPECT_TRUE(Policy_IsRestrictedVM(context_.get()));
    EXPECT_TRUE(Policy_IsCopyPasteAllowed(context_.get()));
    EXPECT_FALSE(Policy_IsDragDropAllowed(context_.get()));
    EXPECT_TRUE(Policy_IsUsingServer(context_.get()));
    EXPECT_FALSE(Policy_IsUsingPolicyServer(context_.get()));
    // Starts as the opposite of the expected answer, so a call that left it alone would be
    // noticed. The second query does the same with the false of the first.
    bool allowed = true;
    EXPECT_EQ(Policy_GetDeviceAccess(context_.get(), "floppy0", &allowed), PolicyError::Success);
    EXPECT_FALSE(allowed);
    EXPECT_EQ(Policy_GetDeviceAccess(context_.get(), "ide1:0", &allowed), PolicyError::Success);
    EXPECT_TRUE(allowed);

    PolicyDeviceMetadata metadata;
    EXPECT_EQ(Policy_GetDeviceMetadata(context_.get(), "floppy0", &metadata), PolicyError::Success);
    EXPECT_TRUE(!metadata.lastConnected && metadata.lastAccess);
    EXPECT_EQ(Policy_SetDeviceMetadata(context_.get(), "floppy0", {true, false}),
              PolicyError::Success);
    EXPECT_EQ(Policy_GetDeviceMetadata(context_.get(), "floppy0", &metadata), PolicyError::Success);
    EXPECT_TRUE(metadata.lastConnected && !metadata.lastAccess);
}

TEST_F(Policy, DecidesWhichUSBDevicesMayConnect) {
    // The vendor is in the upper 16 bits and the product in the lower: vendor 0xE0F, product 3, as
    // in the entries below.
    constexpr uint32_t kDevice = 0x0E0F0003;
    struct Entry {
        int vendor;
        int product;
        int family;
        int type;
        bool allow;
    };
    const Entry nothing = {0, 0, -1, 0, false};
    // A device that no entry fits is allowed, as in the first and last rows. An allowing entry for
    // the device or its family overrides `nothing` before it, but in the ninth row a refusal for
    // family 4 stands against a later entry for the very device: the last match doesn't simply
    // win. Type 0x21 is allowed in spite of `nothing`, though it contains the bit 0x1 that the
    // second row refuses.
    const struct {
        std::vector<Entry> list;
        uint32_t types;
        bool allowed;
    } cases[] = {
        {{}, 1, true},
        {{nothing}, 1, false},
        {{nothing}, 0x10, true},
        {{nothing}, 0x21, true},
        {{nothing, {0xE0F, 3, 0, 0, true}}, 1, true},
        {{nothing, {0xE0F, 4, 0, 0, true}}, 1, false},
        {{nothing, {0, 0, 4, 0, true}}, 1, true},
        {{nothing, {0, 0, 4, 0, true}, {0, 0, 0, 1, false}}, 1, false},
        {{{0, 0, 4, 0, false}, {0xE0F, 3, 0, 0, true}}, 1, false},
        {{{0, 0, 8, 2, false}}, 1, true},
    };
    for (const auto& row : cases) {
        std::string text = kPolicy;
        for (size_t i = 0; i < row.list.size(); i++) {
            const Entry& entry = row.list[i];
            const std::string prefix = "policySet.usbDevices." + std::to_string(i);
            text += prefix + ".vendorID = " + std::to_string(entry.vendor) + "\n" + prefix +
                    ".productID = " + std::to_string(entry.product) + "\n" + prefix +
                    ".family = " + std::to_string(entry.family) + "\n" + prefix +
                    ".type = " + std::to_string(entry.type) + "\n" + prefix +
                    ".allow = " + (entry.allow ? "TRUE" : "FALSE") + "\n";
        }
        SCOPED_TRACE(text);
        Open(text);
        bool allowed = !row.allowed;
        EXPECT_EQ(Policy_GetUSBDevAccess(context_.get(), kDevice, 4, row.types, &allowed),
                  PolicyError::Success);
        EXPECT_EQ(allowed, row.allowed);
    }

    // An element without a name doesn't make the list endless.
    Open(kPolicy + std::string("policySet.usbDevices..x = 1\npolicySet.usbDevices..allow = 1\n"));
    bool isAllowed;
    EXPECT_EQ(Policy_GetUSBDevAccess(context_.get(), kDevice, 4, 1, &isAllowed),
              PolicyError::Success);

    // From here the answers follow the three arguments: family 4 is allowed and 8 refused, 12 has
    // both bits and the refusal wins, and 1 is in neither mask and gets the false of the first
    // argument.
    ASSERT_EQ(Policy_SetAllUsbDevicesAccess(context_.get(), false, 4, 8), PolicyError::Success);
    for (const auto& [families, expected] :
         {std::pair(4, true), {8, false}, {12, false}, {1, false}}) {
        bool allowed;
        EXPECT_EQ(Policy_GetUSBDevAccess(context_.get(), kDevice, families, 1, &allowed),
                  PolicyError::Success);
        EXPECT_EQ(allowed, expected) << families;
    }
}

TEST_F(Policy, SavesWhatHasChangedEncrypted) {
    KeySafeUserRing ring;
    ASSERT_EQ(KeySafeUserRing_AddPassphrase(&ring, "correct horse", "AES-128", nullptr),
              KeySafeError::Success);
    const struct {
        const char* type;
        const char* userName;
        PolicyAuthentication expected;
    } cases[] = {
        {"activeDirectory", "somebody", PolicyAuthentication::ActiveDirectory},
        {"managedPassword", "", PolicyAuthentication::ManagedPassword},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.type);
        // The 32 characters are the whole user name line with its newline, so the file starts
        // without a name. Only the first row sets one; in the other it must come back empty.
        Open("policySet.authentication.type = " + std::string(row.type) + "\n" +
                 std::string(kPolicy).replace(kPolicy.find("metadata.unlock"), 32, ""),
             &ring);
        EXPECT_EQ(result_, PolicyError::Success);
        if (row.expected == PolicyAuthentication::ActiveDirectory) {
            EXPECT_EQ(Policy_SetProperty(context_.get(), policy::kUnlockUser, row.userName),
                      PolicyError::Success);
        }
        EXPECT_EQ(Policy_SetProperty(context_.get(), policy::kAllowDragDrop, true),
                  PolicyError::Success);
        ASSERT_EQ(Policy_SavePolicyFile(context_.get()), PolicyError::Success);
        // Even the key names must be unreadable. The server address comes from a policySet key, so
        // Policy_GetAuthInfo can't find it in the clear under that name.
        EXPECT_THAT(Stored(), testing::Not(HasSubstr("policySet")));

        // Whoever asks for the password needs no key.
        EXPECT_EQ(Policy_WriteUnlockInfo(config_, "3 attempts"), PolicyError::Success);
        PolicyAuthInfo info;
        EXPECT_EQ(Policy_GetAuthInfo(config_, &info), PolicyError::Success);
        EXPECT_EQ(info.instanceId, "instance");
        EXPECT_EQ(info.serverURL, "https://policies.example");
        EXPECT_EQ(info.userName, row.userName);
        EXPECT_EQ(info.type, row.expected);
        EXPECT_EQ(info.triedInfo, "3 attempts");
        EXPECT_EQ(Policy_ClearUnlockInfo(config_), PolicyError::Success);
        EXPECT_EQ(Policy_GetAuthInfo(config_, &info), PolicyError::Success);
        EXPECT_EQ(info.triedInfo, "");

        // Reads the file back with the ring given to Open. Drag and drop shows that the change was
        // saved, restrictedVM that older values survived, and both that the unlock info didn't
        // damage the encrypted part.
        EXPECT_EQ(Policy_InitPolicies(context_.get(), &message_), PolicyError::Success);
        EXPECT_TRUE(Policy_IsDragDropAllowed(context_.get()));
        EXPECT_TRUE(Policy_IsRestrictedVM(context_.get()));
    }
}

TEST_F(Policy, LeavesTheFileWhenThereIsNothingToSave) {
    const std::string before = Stored();
    EXPECT_EQ(Policy_SetProperty(context_.get(), policy::kRestricted, false), PolicyError::Success);
    EXPECT_EQ(Policy_SavePolicyFile(context_.get()), PolicyError::NoPolicies);
    EXPECT_EQ(Stored(), before);
    // The restriction is back, so the next refusal comes from the configuration alone, which now
    // says that the machine isn't managed.
    EXPECT_EQ(Policy_SetProperty(context_.get(), policy::kRestricted, true), PolicyError::Success);
    StoreConfig("policy.vm.managedVM = FALSE\n");
    EXPECT_EQ(Policy_SavePolicyFile(context_.get()), PolicyError::BadParameter);
    EXPECT_EQ(Stored(), before);

    // A failure is no success.
    StoreConfig("");
    // The machine is managed and restricted again, so neither refusal above applies and the save
    // gets as far as the damaged file.
    std::ofstream(file_) << "no dictionary\n";
    EXPECT_EQ(Policy_SavePolicyFile(context_.get()), PolicyError::File);
}

TEST(PolicyPassword, HashesAlikeWithTheSameSalt) {
    SecretBytes salt;
    SecretBytes key;
    ASSERT_EQ(Policy_HashRestrictionsPassword("secret", &salt, &key), PolicyError::Success);
    EXPECT_EQ(salt.size(), 8);
    EXPECT_EQ(key.size(), 16);
    SecretBytes again;
    // The first call filled the salt with 8 bytes; this one must use them as they are, since a new
    // salt would give another key.
    ASSERT_EQ(Policy_HashRestrictionsPassword("secret", &salt, &again), PolicyError::Success);
    EXPECT_EQ(again, key);
    ASSERT_EQ(Policy_HashRestrictionsPassword("Secret", &salt, &again), PolicyError::Success);
    EXPECT_NE(again, key);
}

}  // namespace
