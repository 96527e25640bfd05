// The variables of UEFI firmware and secure boot, as firmware uses them. efitools signs variables,
// and Debian's boot loaders are the images.
#include <cstdlib>

#include "devices/chipset/testing/platformGuest.h"
#include "devices/efi/efiGuids.h"
#include "devices/efi/nvVarStore.h"
#include "devices/efi/secureBoot.h"
#include "devices/firmware/backdoor.h"
#include "lib/authenticode/authVerify.h"
#include "lib/misc/encoding/littleEndian.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/device/hotPlug.h"
#include "qev/main/nvram/nvman.h"
#include "qev/main/testing/ownTree.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/dump/crashDetector.h"
#include "vmmon/testing/bareLinux.h"
#include "zorad/modules/EfiVars.h"

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

int powerOffs;
int crashes;
std::string removedDevice;
HotPlugStatus removal;

}  // namespace

bool QEVRequestPowerOff() { return ++powerOffs != 0; }
void CrashDetector_SetCrashed() { crashes++; }
void Devices_HotRemove(const std::string& name, HotPlugDoneFn done, void* data) {
    removedDevice = name;
    done(data, removal, {});
}

namespace {

enum Status : uint32_t {
    DONE = 0,
    NO_ROOM = 1,
    NOT_FOUND = 2,
    TOO_SMALL = 3,
    TOO_LARGE = 4,
    INVALID = 5,
    PROTECTED = 6,
    UNSUPPORTED = 7,
    VIOLATION = 8,
};
enum Service : uint32_t { GET = 0xD1, NEXT = 0xD2, SET = 0xD3, QUERY = 0xD4, AT_RUNTIME = 0x100 };

template <typename Value>
std::string Raw(const Value& value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}
template <typename Value>
Value Number(const std::string& bytes, size_t offset) {
    EXPECT_LE(offset + sizeof(Value), bytes.size());
    return LoadLittleEndian<Value>(reinterpret_cast<const uint8_t*>(bytes.data() + offset));
}

std::string NameBytes(const std::string& name) {
    std::string bytes;
    for (const char c : name + '\0') {
        bytes += c;
        bytes += '\0';
    }
    return bytes;
}

class EfiGuest : public platformGuest::Guest {
  protected:
    static constexpr uint64_t kControl = kExtCfg + 0x280;
    static constexpr uint64_t kWindow = kExtCfg + 0x8000;

    void SetUp() override {
        Guest::SetUp();
        powerOffs = crashes = 0;
        ASSERT_TRUE(PowerOnModule("Backdoor"));
    }
    void Set(const std::string& settings) {
        Configure("virtualHW.version = 16\nfirmware = efi\nefi.use64 = TRUE\n" + settings + "\n");
    }

    // ---- The mailbox ----

    uint32_t Command(uint32_t command, const std::string& argument) {
        Write(kControl + 8, 4, argument.size());
        for (size_t i = 0; i < argument.size(); i += 4) {
            uint32_t word = 0;
            memcpy(&word, &argument[i], std::min<size_t>(4, argument.size() - i));
            Write(kWindow + i, 4, word);
        }
        Write(kControl + 4, 4, command);
        return static_cast<uint32_t>(Read(kControl + 4, 4));
    }
    uint32_t Size() { return static_cast<uint32_t>(Read(kControl + 8, 4)); }
    std::string Result() {
        std::string result;
        for (size_t i = 0; i < Size(); i++) {
            result += static_cast<char>(Read(kWindow + i, 1));
        }
        return result;
    }

    uint32_t SetVariable(const EFIGuid& vendor, const std::string& name, uint32_t attributes,
                         const std::string& content, uint32_t runtime = 0) {
        const std::string bytes = NameBytes(name);
        return Command(SET | runtime,
                       Raw(vendor) + Raw(attributes) +
                           Raw(static_cast<uint32_t>(bytes.size() + content.size())) +
                           Raw(static_cast<uint32_t>(bytes.size())) + bytes + content);
    }
    uint32_t Ask(Service service, const EFIGuid& vendor, const std::string& name,
                 uint32_t bufferSize = UINT32_MAX, uint32_t runtime = 0) {
        const std::string bytes = NameBytes(name);
        return Command(service | runtime, Raw(vendor) + Raw(bufferSize) + Raw(0) +
                                              Raw(static_cast<uint32_t>(bytes.size())) + bytes);
    }
    // Data, or "-" and the status.
    std::string Get(const EFIGuid& vendor, const std::string& name) {
        const uint32_t status = Ask(GET, vendor, name);
        return status == DONE ? Result().substr(8) : "-" + std::to_string(status);
    }
    std::vector<std::string> Names(uint32_t runtime = 0) {
        std::vector<std::string> names;
        EFIGuid vendor = {};
        while (Ask(NEXT, vendor, names.empty() ? "" : names.back(), 256, runtime) == DONE) {
            const std::string result = Result();
            vendor = Number<EFIGuid>(result, 0);
            std::string name;
            for (size_t i = 20; i + 2 < result.size(); i += 2) {
                name += result[i];
            }
            names.push_back(name);
        }
        return names;
    }
};

// ---- The variable services ---------------------------------------------------------------------

class Variables : public EfiGuest {
  protected:
    void SetUp() override {
        EfiGuest::SetUp();
        Start("uefi.secureBoot.available = FALSE");
    }
    void Start(const std::string& settings) {
        Set(settings);
        ASSERT_TRUE(PowerOnModule("PvNvram"));
    }
    static void Stop() { Device_Remove(Device_Lookup("pvnvram")); }
};

TEST_F(Variables, MailboxAnswersLikeTheServices) {
    EXPECT_EQ(Read(kControl, 4), 0x764E5650u);
    EXPECT_EQ(Read(kControl + 12, 8), 0x10000'00008000u);
    ASSERT_EQ(SetVariable(kEfiGlobalVariable, "Boot0000", 3, "0123456789"), DONE);
    ASSERT_EQ(SetVariable(kEfiGlobalVariable, "Timeout", 7, "ab"), DONE);

    EXPECT_EQ(Ask(GET, kEfiGlobalVariable, "Boot0000", 0), TOO_SMALL);
    EXPECT_EQ(Size(), 10u);
    EXPECT_EQ(Ask(GET, kEfiGlobalVariable, "Boot0000", 10), DONE);
    EXPECT_EQ(Result(), Raw(3) + Raw(10) + "0123456789");
    EXPECT_EQ(Read(kWindow + 16, 4), 0xFFFF3938u);
    EXPECT_EQ(Ask(GET, kEfiGlobalVariable, "Boot0000", 10, AT_RUNTIME), NOT_FOUND);
    EXPECT_EQ(Size(), 0u);

    EXPECT_THAT(Names(), ElementsAre("Boot0000", "Timeout"));
    EXPECT_THAT(Names(AT_RUNTIME), ElementsAre("Timeout"));
    EXPECT_EQ(Ask(NEXT, kEfiGlobalVariable, "", 17), TOO_SMALL);
    EXPECT_EQ(Size(), 18u);
    EXPECT_EQ(Ask(NEXT, kEfiGlobalVariable, "Boot"), NOT_FOUND);

    ASSERT_EQ(Command(QUERY, Raw(7)), DONE);
    const std::string info = Result();
    const uint64_t used = 2 * 28 + 18 + 10 + 16 + 2;
    EXPECT_EQ(Number<uint64_t>(info, 0), 0x40000u - 16);
    EXPECT_EQ(Number<uint64_t>(info, 8), 0x40000u - 16 - used);
    EXPECT_EQ(Number<uint32_t>(info, 16), 65508u);
}

TEST_F(Variables, MailboxRefusesBadCalls) {
    Write(kControl + 8, 4, 65537);
    EXPECT_EQ(Read(kControl + 4, 4), TOO_LARGE);
    const std::string vendor(16, 'v');
    const struct {
        uint32_t command;
        std::string argument;
        uint32_t status;
    } kCases[] = {
        {GET, "", INVALID},
        {GET, "short", INVALID},
        {GET, vendor + Raw(9) + Raw(0) + Raw(4) + "a\0b"s, INVALID},
        {GET, vendor + Raw(9) + Raw(0) + Raw(2) + "\0\0"s, INVALID},
        {GET, vendor + Raw(9) + Raw(0) + Raw(UINT32_MAX) + "a\0\0\0"s, INVALID},
        {NEXT, vendor + Raw(9) + Raw(0) + Raw(0), INVALID},
        {NEXT, vendor + Raw(9) + Raw(0) + Raw(2) + "\0\0"s, NOT_FOUND},
        {SET, vendor, INVALID},
        {SET, vendor + Raw(3) + Raw(UINT32_MAX) + Raw(4) + "a\0\0\0x"s, INVALID},
        {QUERY, "abc", INVALID},
        {0xD0, "", DONE},
        {0xD5, "x", INVALID},
        {0xD5, "", DONE},
        {0xD7, "", DONE},
        {0xD8, "x", UNSUPPORTED},
        {0xD8, "", INVALID},
        {0, "x", UNSUPPORTED},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(Command(c.command, c.argument), c.status)
            << std::hex << c.command << " " << c.argument.size();
    }
    Write(kControl + 4, 2, 0xD8);  // isn't looked at
    EXPECT_EQ(Read(kControl + 4, 4), UNSUPPORTED);
}

TEST_F(Variables, AttributesDecideWhatMayBeWritten) {
    const struct {
        const char* name;
        uint32_t attributes;
        const char* content;
        uint32_t runtime, status;
        const char* value;
    } kSteps[] = {
        {"A", 3, "1", 0, DONE, "1"},
        {"A", 7, "2", 0, INVALID, "1"},
        {"A", 0x43, "2", 0, DONE, "12"},
        {"A", 0x43, "", 0, DONE, "12"},
        {"A", 3, "", AT_RUNTIME, PROTECTED, "12"},
        {"A", 7, "3", AT_RUNTIME, PROTECTED, "12"},
        {"A", 0, "anything", 0, DONE, "-2"},
        {"A", 3, "", 0, NOT_FOUND, "-2"},
        {"A", 0x43, "", 0, INVALID, "-2"},
        {"A", 0x37, "1", 0, INVALID, "-2"},
        {"A", 5, "1", 0, INVALID, "-2"},
        {"A", 0x83, "1", 0, INVALID, "-2"},
        {"A", 6, "1", AT_RUNTIME, PROTECTED, "-2"},
        {"A", 7, "1", AT_RUNTIME, DONE, "1"},
        {"A", 7, "", AT_RUNTIME, DONE, "-2"},
        {"", 7, "1", 0, INVALID, "-5"},
        // A key without a signature: whoever wrote it would own secure boot.
        {"PK", 7, "1", 0, INVALID, "-2"},
    };
    for (const auto& step : kSteps) {
        const testing::Message row = testing::Message() << step.name << " " << step.attributes;
        EXPECT_EQ(
            SetVariable(kEfiGlobalVariable, step.name, step.attributes, step.content, step.runtime),
            step.status)
            << row;
        EXPECT_EQ(Get(kEfiGlobalVariable, step.name), step.value) << row;
    }
    const std::string largest(65536 - 28 - 12, 'x');
    EXPECT_EQ(SetVariable(kEfiGlobalVariable, "Large", 3, largest), DONE);
    EXPECT_TRUE(Get(kEfiGlobalVariable, "Large") == largest);
    EXPECT_EQ(SetVariable(kEfiGlobalVariable, "Large", 0x43, "x"), NO_ROOM);
}

TEST_F(Variables, NonVolatileOnesOutliveThePower) {
    ASSERT_EQ(SetVariable(kEfiGlobalVariable, "Kept", 3, "1"), DONE);
    ASSERT_EQ(SetVariable(kEfiGlobalVariable, "Lost", 2, "1"), DONE);
    Stop();
    Start("uefi.secureBoot.available = FALSE");
    EXPECT_THAT(Names(), ElementsAre("Kept"));

    Stop();
    ASSERT_TRUE(Nvman_WriteEntry("EFI_NV", std::vector<uint8_t>(0x20000, 'x')));  // damaged
    Start("uefi.secureBoot.available = FALSE\nmacosguest.forceRecoveryModeInstall = TRUE");
    EXPECT_THAT(Names(), ElementsAre("recovery-boot-mode"));
    EXPECT_EQ(SetVariable(kEfiGlobalVariable, "BootOrder", 7, "1", AT_RUNTIME), DONE);
    EXPECT_THAT(Names(), ElementsAre("BootOrder"));
    EXPECT_THAT(SavedConfig(), Not(HasSubstr("forceRecoveryModeInstall")));
}

TEST_F(Variables, CheckpointHoldsCallsAndVariables) {
    ASSERT_EQ(SetVariable(kEfiGlobalVariable, "Old", 2, "1"), DONE);
    ASSERT_EQ(Ask(GET, kEfiGlobalVariable, "Old"), DONE);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("pvnvram"), CHECKPOINT_DONE);
    EXPECT_FALSE(TestCheckpoint::SaveNeeded("pvnvram"));
    ASSERT_EQ(SetVariable(kEfiGlobalVariable, "New", 3, "1"), DONE);
    EXPECT_TRUE(TestCheckpoint::SaveNeeded("pvnvram"));
    ASSERT_EQ(checkpoint.Restore("pvnvram"), CHECKPOINT_DONE);
    EXPECT_EQ(Result().substr(8), "1");
    EXPECT_THAT(Names(), ElementsAre("Old"));

    for (const auto& [item, value] : {std::pair{"argPayloadSize", 0x10001u},
                                      {"resPayloadSize", 0xFFFFFFFFu},
                                      {"payloadSizeReg", 0x10001u},
                                      {"nvramSize", 0xFFFFu},
                                      {"nvramSize", 0x100001u}}) {
        TestCheckpoint damaged = checkpoint;
        damaged.Set(item, value);
        EXPECT_EQ(damaged.Restore("pvnvram"), CHECKPOINT_FAILED) << item;
    }
    TestCheckpoint damaged = checkpoint;
    damaged.Bytes("nvData")[0] = 'x';
    EXPECT_EQ(damaged.Restore("pvnvram"), CHECKPOINT_FAILED);
    EXPECT_THAT(Names(), ElementsAre("Old"));
}

TEST_F(Variables, MacGetsItsPlatformVariables) {
    Stop();
    Start("guestOS = darwin14-64\nefi.nvram.var.ROM = \"%01%02abcd\"");
    EXPECT_EQ(Get(kApplePlatformVariable, "ROM"), "\1\2abcd");
    EXPECT_EQ(Get(kApplePlatformVariable, "MLB").size(), 17u);

    // "Oh\n", in characters of 7 bits.
    const uint32_t text = 'O' | 'h' << 7 | '\n' << 14;
    EXPECT_EQ(SetVariable(kAppleBootVariable, "AAPL,PanicInfo0000", 7, Raw(text)), DONE);
    EXPECT_EQ(crashes, 1);
    EXPECT_THAT(TakeLog(), HasSubstr("DarwinPanic: Oh\n"));
    EXPECT_EQ(SetVariable(kAppleBootVariable, "AAPL,PanicInfo0000", 7, std::string(900, 'U')),
              DONE);
    EXPECT_EQ(crashes, 1);
}

TEST_F(Variables, EjectsTheInstallVolume) {
    const TestDirectory elsewhere;
    const std::string own = ConfigDB_GetConfigDir().value() + "/install.vuvu";
    const std::string foreign = elsewhere.Path("install.vuvu");
    const struct {
        HotPlugStatus outcome;
        std::string path;
        std::string logged;
    } kCases[] = {
        {HOTPLUG_FAILED, own, "Unable to eject install volume"},
        {HOTPLUG_DONE, own, "OS installation complete.  Removing \"" + own},
        {HOTPLUG_DONE, foreign, foreign + "\" isn't in the machine's directory and stays"},
    };
    for (const auto& [outcome, path, logged] : kCases) {
        Set("uefi.secureBoot.available = FALSE\ninstallationSourceDevice = \"sata0:1\"\n"
            "sata0:1.fileName = \"" +
            path + "\"\n");
        removal = outcome;
        removedDevice.clear();
        ASSERT_EQ(SetVariable(kAppleBootVariable, "install-product-url", 7, "x"), DONE);
        ASSERT_EQ(SetVariable(kAppleBootVariable, "install-product-url", 7, ""), DONE);
        EXPECT_EQ(removedDevice, "");
        RunTimers();
        EXPECT_EQ(removedDevice, "sata0:1");
        EXPECT_THAT(TakeLog(), HasSubstr(logged));
        EXPECT_THAT(SavedConfig(), Not(HasSubstr("installationSourceDevice")));
    }
}

TEST_F(Variables, ClientsSeeAndSetThem) {
    Device* const device = Device_Lookup("pvnvram");
    const auto set = [&](const char* name, int32_t attributes, std::vector<uint8_t> value) {
        return _zoradvtable_EfiVars.SetVariable.sync(device, name, attributes, value);
    };
    constexpr char kName[] = "8be4df61-93ca-11d2-aa0d-00e098032b8c:Lang";
    EXPECT_TRUE(set(kName, 7, {'d', 'e'}));
    EXPECT_EQ(Get(kEfiGlobalVariable, "Lang"), "de");
    EXPECT_TRUE(_zoradvtable_EfiVars.GetVariables.sync(device));
    const EfiVarsFields& fields = *EfiVars_GetFields(device);
    ASSERT_EQ(fields.store.size(), 1u);
    EXPECT_EQ(fields.store[0].name, kName);
    EXPECT_EQ(fields.store[0].data, (std::vector<uint8_t>{'d', 'e'}));
    EXPECT_TRUE(_zoradvtable_EfiVars.QueryVariableInfo.sync(device, 7));
    EXPECT_EQ(fields.variableStoreSize, 0x40000 - 16);

    const struct {
        const char* name;
        int32_t attributes;
        const char* message;
    } kCases[] = {
        {"Lang", 7, "invalid name"},
        {"8be4df61-93ca-11d2-aa0d-00e098032b8c", 7, "invalid name"},
        {"8be4df61-93ca-11d2-aa0d-00e098032b8c:", 7, "request was invalid"},
        {kName, 5, "request was invalid"},
        {"8be4df61-93ca-11d2-aa0d-00e098032b8c:None", 0, "not found"},
    };
    for (const auto& c : kCases) {
        EXPECT_FALSE(set(c.name, c.attributes, {1})) << c.name;
        EXPECT_THAT(Msg_TakeText(), HasSubstr(c.message)) << c.name;
    }
}

// ---- Authenticated variables -------------------------------------------------------------------

// A directory with keys, and the tools that sign with them.
class Signer {
  public:
    std::string Path(const std::string& name) const { return directory_.Path(name); }
    std::string Contents(const std::string& name) const {
        std::ifstream file(Path(name), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    static void Run(const std::string& command) {
        ASSERT_EQ(system(("(" + command + ") >/dev/null 2>&1").c_str()), 0) << command;
    }
    // "NAME.key", "NAME.crt" and "NAME.esl", a signature list.
    void MakeKey(const std::string& name, const std::string& issuer = "") const {
        Run("openssl req -new -x509 -newkey rsa:2048 -nodes -days 1 -subj /CN=" + name +
            (issuer.empty()
                 ? ""
                 : " -CA " + Path(issuer + ".crt") + " -CAkey " + Path(issuer + ".key")) +
            " -keyout " + Path(name + ".key") + " -out " + Path(name + ".crt"));
        Run("cert-to-efi-sig-list " + Path(name + ".crt") + " " + Path(name + ".esl"));
    }
    // The content of a write of `variable`. Without a key it is one that only enrols.
    std::string Sign(const std::string& key, const std::string& variable, const std::string& list,
                     const std::string& options) const {
        if (key.empty()) {
            return Raw(EfiTime{.year = 2027}) + Raw(24) + Raw(0x0EF10200) +
                   Raw(EFI_CERT_TYPE_PKCS7_GUID) + Contents(list);
        }
        Run("sign-efi-sig-list " + options + " -k " + Path(key + ".key") + " -c " +
            Path(key + ".crt") + " " + variable + " " + Path(list) + " " + Path("out.auth"));
        return Contents("out.auth");
    }

  private:
    const TestDirectory directory_;
};

class SecureBoot : public EfiGuest {
  protected:
    SecureBoot() { settings_ = "memsize = 8\n"; }  // for the largest image
    void Start(const std::string& settings) {
        Set(settings);
        ASSERT_TRUE(PowerOnModule("PvNvram"));
        ASSERT_TRUE(PowerOnModule("SecureBoot"));
    }
    static void Stop() { Device_Remove(Device_Lookup("pvnvram")); }

    uint32_t SetKey(const std::string& name, const std::string& content, uint32_t append = 0) {
        return SetVariable(name.starts_with("db") ? kEfiImageSecurityDatabase : kEfiGlobalVariable,
                           name, 0x27 | append, content);
    }

    // ---- Images ----

    // Answer and ECX.
    std::pair<uint32_t, uint32_t> Check(const std::string& image, uint32_t ecx = 89) {
        constexpr uint64_t kAddress = 0x100000;
        PhysMem_Write(kAddress, image.data(), image.size(), 0, PHYSMEM_REQUESTER_CPU);
        uint64_t* const registers = vcpuContextPtrs[0]->generalRegisters;
        registers[VCPU_RAX] = kBackdoorMagic;
        registers[VCPU_RBX] = image.size();
        registers[VCPU_RCX] = ecx;
        registers[VCPU_RSI] = kAddress;
        registers[VCPU_RDI] = 0;
        const uint32_t answer = In(kBackdoorPort, 4);
        return {answer, static_cast<uint32_t>(registers[VCPU_RCX])};
    }
    static constexpr uint32_t kApproved = 1;
    static constexpr uint32_t kDenied = 2;
    static constexpr uint32_t kUnavailable = 0xFFFFFFFF;
};

// The image with the first of its signatures, which has zeros behind it.
std::string WithLongSignature(std::string image) {
    constexpr uint32_t kLength = 300'000;
    const size_t directory = Number<uint32_t>(image, 60) + 168;
    const auto table = Number<uint32_t>(image, directory);
    image.resize(table + Number<uint32_t>(image, table));
    image.resize(table + kLength);
    image.replace(table, sizeof kLength, Raw(kLength));
    image.replace(directory + 4, sizeof kLength, Raw(kLength));
    return image;
}

constexpr char kOwnKeys[] =
    "uefi.secureBoot.enabled = TRUE\nuefi.secureBoot.PKDefault.present = FALSE\n"
    "uefi.secureBoot.KEKDefault.present = FALSE\nuefi.secureBoot.dbDefault.present = FALSE\n"
    "uefi.secureBoot.dbxDefault.present = FALSE";

TEST_F(SecureBoot, KeysAreWrittenByTheirOwners) {
    if (system("which sign-efi-sig-list openssl >/dev/null") != 0) {
        GTEST_SKIP() << "needs efitools and openssl";
    }
    const Signer signer;
    for (const char* key : {"owner", "vendor", "stranger"}) {
        signer.MakeKey(key);
    }
    signer.MakeKey("delegate", "vendor");
    std::ofstream(signer.Path("empty.esl"));
    Start(kOwnKeys);
    EXPECT_EQ(Get(kEfiGlobalVariable, "SetupMode"), "\1");
    EXPECT_EQ(Get(kEfiGlobalVariable, "SecureBoot"), "\0"s);
    EXPECT_FALSE(SecureBoot_IsEnabled());

    const struct {
        const char* variable;
        const char* list;
        const char* key;
        int day;
        uint32_t append, status;
        const char* setupMode;
    } kSteps[] = {
        {"dbt", "owner.esl", "", 1, 0, DONE, "\1"},  // nobody owns the machine yet
        {"PK", "owner.esl", "stranger", 1, 0, DONE, "\0"},
        {"KEK", "vendor.esl", "", 1, 0, VIOLATION, "\0"},
        {"PK", "stranger.esl", "stranger", 2, 0, VIOLATION, "\0"},
        {"KEK", "vendor.esl", "vendor", 1, 0, VIOLATION, "\0"},
        {"KEK", "vendor.esl", "owner", 1, 0, DONE, "\0"},
        {"db", "owner.esl", "stranger", 1, 0, VIOLATION, "\0"},
        {"db", "owner.esl", "vendor", 2, 0, DONE, "\0"},
        {"db", "vendor.esl", "vendor", 2, 0, VIOLATION, "\0"},  // the same time
        {"db", "vendor.esl", "vendor", 1, 0x40, DONE, "\0"},
        {"db", "vendor.esl", "delegate", 3, 0, DONE, "\0"},
        {"dbx", "stranger.esl", "owner", 1, 0, DONE, "\0"},
        {"KEK", "stranger.esl", "vendor", 3, 0, VIOLATION, "\0"},
        {"PK", "empty.esl", "owner", 3, 0, DONE, "\1"},
    };
    for (const auto& step : kSteps) {
        const testing::Message row = testing::Message()
                                     << step.variable << " by " << step.key << ", " << step.day;
        const std::string content = signer.Sign(
            step.key, step.variable, step.list,
            "-t 2026-01-0" + std::to_string(step.day) + (step.append != 0 ? " -a" : ""));
        EXPECT_EQ(SetKey(step.variable, content, step.append), step.status) << row;
        EXPECT_EQ(Get(kEfiGlobalVariable, "SetupMode"), std::string(step.setupMode, 1)) << row;
        if (std::string(step.variable) == "db" && step.append != 0) {
            EXPECT_EQ(Get(kEfiImageSecurityDatabase, "db"),
                      signer.Contents("owner.esl") + signer.Contents("vendor.esl"));
        }
    }
    EXPECT_EQ(Get(kEfiImageSecurityDatabase, "db"), signer.Contents("vendor.esl"));

    // Any other variable belongs to who has written it first.
    const std::string guid = "-g 11111111-2222-3333-4444-555555555555 ";
    const EFIGuid vendor = {
        0x11111111, 0x2222, 0x3333, {0x44, 0x44, 0x55, 0x55, 0x55, 0x55, 0x55, 0x55}};
    const auto write = [&](const char* key, const char* day, size_t damage = 0) {
        std::string content = signer.Sign(key, "Mine", "owner.esl", guid + "-t 2026-01-0" + day);
        content[content.size() - 1] ^= static_cast<char>(damage);
        return SetVariable(vendor, "Mine", 0x27, content);
    };
    EXPECT_EQ(write("stranger", "1"), DONE);
    EXPECT_EQ(write("owner", "2"), VIOLATION);
    EXPECT_EQ(write("stranger", "2", 1), VIOLATION);
    EXPECT_EQ(write("stranger", "2"), DONE);
}

// The platform key that it begins with has no certificate.
TEST_F(SecureBoot, VendorsReviseTheDatabasesOfANewMachine) {
    if (system("which sign-efi-sig-list openssl >/dev/null") != 0) {
        GTEST_SKIP() << "needs efitools and openssl";
    }
    const Signer signer;
    signer.MakeKey("vendor");
    signer.MakeKey("stranger");
    Signer::Run("openssl x509 -in " + signer.Path("vendor.crt") + " -outform der -out " +
                signer.Path("vendor.der"));
    Start("uefi.secureBoot.enabled = TRUE\nuefi.secureBoot.KEKDefault.file0 = \"" +
          signer.Path("vendor.der") + "\"");
    const auto write = [&](const std::string& variable, const std::string& key) {
        return SetKey(variable, signer.Sign(key, variable, "stranger.esl", "-a -t 2026-01-01"),
                      0x40);
    };
    EXPECT_EQ(write("dbx", "stranger"), VIOLATION);
    EXPECT_EQ(write("dbx", "vendor"), DONE);
    EXPECT_THAT(Get(kEfiImageSecurityDatabase, "dbx"), HasSubstr(signer.Contents("stranger.esl")));
    EXPECT_EQ(write("KEK", "vendor"), VIOLATION);
    EXPECT_EQ(write("PK", "vendor"), VIOLATION);
}

TEST_F(SecureBoot, CountersAreSignedWithPlainKeys) {
    const Signer signer;
    signer.MakeKey("a");
    signer.MakeKey("b");
    Start(kOwnKeys);
    const auto write = [&](const char* key, uint64_t count, const std::string& data) {
        std::ofstream(signer.Path("message"), std::ios::binary)
            << data << Raw(uint64_t{data.size()}) << Raw(count);
        Signer::Run("openssl dgst -sha256 -sign " + signer.Path(key + ".key"s) + " -out " +
                    signer.Path("signature") + " " + signer.Path("message"));
        Signer::Run("openssl rsa -in " + signer.Path(key + ".key"s) +
                    " -noout -modulus | sed s/Modulus=// | xxd -r -p >" + signer.Path("modulus"));
        return SetVariable(kAppleBootVariable, "Counted", 0x17,
                           Raw(count) + Raw(24 + 16 + 512) + Raw(0x0EF10200) +
                               Raw(EFI_CERT_TYPE_RSA2048_SHA256_GUID) +
                               Raw(EFI_HASH_ALGORITHM_SHA256_GUID) + signer.Contents("modulus") +
                               signer.Contents("signature") + data);
    };
    EXPECT_EQ(write("a", 5, "first"), DONE);
    EXPECT_EQ(write("a", 5, "second"), VIOLATION);
    EXPECT_EQ(write("b", 6, "second"), VIOLATION);
    EXPECT_EQ(write("a", 6, "second"), DONE);
    EXPECT_EQ(Get(kAppleBootVariable, "Counted"), "second");
}

TEST_F(SecureBoot, BypassEndsWithTheFirmware) {
    Start("uefi.secureBoot.enabled = TRUE\nuefi.allowAuthBypass = TRUE");
    const std::string unsignedContent =
        std::string(16, '\1') + Raw(24) + Raw(0) + std::string(16, '\0') + "x";
    std::string descriptor = Raw(EfiTime{.year = 2026}) + unsignedContent.substr(16);
    EXPECT_EQ(SetKey("db", descriptor), DONE);
    EXPECT_EQ(Command(0xD7, ""), DONE);
    EXPECT_EQ(Result(), "\1");
    EXPECT_EQ(Command(0xD6, ""), DONE);
    EXPECT_EQ(SetKey("db", descriptor), VIOLATION);
    EXPECT_EQ(Command(0xD7, ""), DONE);
    EXPECT_EQ(Result(), "\0"s);
}

TEST_F(SecureBoot, DefaultsComeFromTheConfiguration) {
    const Signer signer;
    signer.MakeKey("own");
    Signer::Run("openssl x509 -in " + signer.Path("own.crt") + " -outform der -out " +
                signer.Path("own.der"));
    std::ofstream(signer.Path("bad")) << std::string(20, 'x');
    Start(
        "uefi.secureBoot.enabled = TRUE\nuefi.secureBoot.dbDefault.append = FALSE\n"
        "uefi.secureBoot.dbDefault.file0 = \"" +
        signer.Path("own.der") +
        "\"\n"
        "uefi.secureBoot.dbxDefault.append = FALSE\n"
        "uefi.secureBoot.dbxDefault.value0 = \"" +
        std::string(64, 'a') +
        "\"\n"
        "uefi.secureBoot.dbtDefault.file0 = \"" +
        signer.Path("bad") +
        "\"\n"
        "uefi.secureBoot.dbrDefault.value0 = \"0g\"");
    EXPECT_EQ(Get(kEfiImageSecurityDatabase, "db").substr(44), signer.Contents("own.der"));
    EXPECT_EQ(Get(kEfiGlobalVariable, "dbxDefault").substr(44), std::string(32, '\xAA'));
    EXPECT_EQ(Get(kEfiGlobalVariable, "dbtDefault"), "-2");
    EXPECT_EQ(Get(kEfiGlobalVariable, "dbrDefault"), "-2");
    EXPECT_THAT(TakeLog(), AllOf(HasSubstr("into \"dbtDefault\""), HasSubstr("\"0g\" to binary")));
    EXPECT_EQ(Get(kEfiGlobalVariable, "KEK").size(), 28u + 16 + 1516);
    EXPECT_EQ(Get(kEfiGlobalVariable, "SecureBoot"), "\1");
    EXPECT_EQ(SetVariable(kEfiGlobalVariable, "SecureBoot", 6, "\0"s), PROTECTED);

    // The next start keeps the guest's keys and brings new defaults.
    ASSERT_EQ(SetVariable(kEfiGlobalVariable, "Any", 3, "x"), DONE);
    Stop();
    Start("uefi.secureBoot.enabled = TRUE");
    EXPECT_EQ(Get(kEfiImageSecurityDatabase, "db").substr(44), signer.Contents("own.der"));
    EXPECT_EQ(Get(kEfiGlobalVariable, "dbDefault").size(), 3 * 44u + 975 + 1556 + 1499);
    EXPECT_EQ(powerOffs, 0);
}

TEST_F(SecureBoot, RefusesImpossibleMachines) {
    const struct {
        const char* settings;
        const char* message;
    } kCases[] = {
        {"firmware = bios\nuefi.secureBoot.enabled = TRUE", "requiresEFIPowerOff"},
        {"uefi.secureBoot.enabled = TRUE\nuefi.secureBoot.available = FALSE",
         "incorrectHWVersionPowerOff"},
        {"uefi.secureBoot.enabled = TRUE", "needsPvnvram"},
    };
    for (const auto& c : kCases) {
        Configure("virtualHW.version = 16\n"s +
                  (strstr(c.settings, "firmware") == nullptr ? "firmware = efi\n" : "") +
                  c.settings + "\n");
        EXPECT_FALSE(PowerOnModule("SecureBoot"));
        EXPECT_THAT(TakePosted(), ElementsAre(HasSubstr(c.message)));
    }

    // What an older version of the machine may have let its guest write.
    auto store = NvVarStore_Create(0x10000, 65536);
    ASSERT_TRUE(
        NvVarStore_Replace(store.get(), nullptr, NvVariable{kEfiGlobalVariable, 7, u"PK", {1}}));
    ASSERT_TRUE(Nvman_WriteEntry("EFI_NV", NvVarStore_Serialize(*store, NvVarClass::All)));
    Start("uefi.secureBoot.enabled = TRUE");
    EXPECT_EQ(powerOffs, 1);
    EXPECT_THAT(TakePosted(), ElementsAre(HasSubstr("configInvalid")));
}

TEST_F(SecureBoot, ApprovesWhatMicrosoftHasSigned) {
    std::string reason;
    const auto shim = BareLinux_FetchFile("shim-signed", "usr/lib/shim/shimx64.efi.signed",
                                          "shimx64.efi.signed", &reason);
    const auto grub = BareLinux_FetchFile("grub-efi-amd64-signed",
                                          "usr/lib/grub/x86_64-efi-signed/grubx64.efi.signed",
                                          "grubx64.efi.signed", &reason);
    if (!shim || !grub) {
        GTEST_SKIP() << reason;
    }
    Start("uefi.secureBoot.enabled = FALSE");
    EXPECT_EQ(Check(*shim).first, kUnavailable);
    Stop();
    Start("uefi.secureBoot.enabled = TRUE");
    EXPECT_TRUE(SecureBoot_IsEnabled());
    TakeLog();
    EXPECT_EQ(Check(*shim, 1 << 16 | 89), std::pair(kApproved, 3u << 16 | 89));
    EXPECT_EQ(TakeLog(), "SECUREBOOT: Image APPROVED.\n");
    EXPECT_EQ(
        Get(kZorvanVariable, "EvEfiVariableAuthority").substr(0, 36),
        Raw(kEfiImageSecurityDatabase) + Raw(uint64_t{2}) + Raw(uint64_t{16 + 1556}) + "d\0b\0"s);
    vcpuContextPtrs[0]->privilegeLevel = 3;
    EXPECT_EQ(Check(*shim).first, kUnavailable);
    vcpuContextPtrs[0]->privilegeLevel = 0;

    TakeLog();
    EXPECT_EQ(Check(*grub, 1 << 16 | 89), std::pair(kDenied, 3u << 16 | 89));
    EXPECT_THAT(TakeLog(), HasSubstr("Signature: 0 in db, 0 in dbx, 1 unrecognized, 0 unsupported "
                                     "alg. Hash: 0 in db, 0 in dbx.\nSECUREBOOT: Image DENIED."));
    EXPECT_EQ(Get(kZorvanVariable, "EvEfiVariableAuthority"), "-2");

    const struct {
        const char* what;
        std::string image;
        const char* log;
    } kCases[] = {
        {"changed",
         [&] {
             std::string i = *shim;
             i[i.size() / 2] ^= 1;
             return i;
         }(),
         "2 unrecognized"},
        {"cut", shim->substr(0, shim->size() / 2), "Analysis failed"},
        {"endless signature", WithLongSignature(*shim), "Failed to walk"},
        {"no image", std::string(5000, 'x'), "Failed to prepare"},
        {"short", "MZ", "Failed to prepare"},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(Check(c.image).first, kDenied) << c.what;
        EXPECT_THAT(TakeLog(), HasSubstr(c.log)) << c.what;
    }
    EXPECT_EQ(Check("", 1 << 16 | 89), std::pair(kDenied, 1u << 16 | 89));
    EXPECT_THAT(TakeLog(), IsEmpty());
}

TEST_F(SecureBoot, RevocationWins) {
    std::string reason;
    const auto shim = BareLinux_FetchFile("shim-signed", "usr/lib/shim/shimx64.efi.signed",
                                          "shimx64.efi.signed", &reason);
    if (!shim) {
        GTEST_SKIP() << reason;
    }
    const auto read = [](void* image, uint64_t offset, void* buffer, size_t size) {
        return static_cast<const std::string*>(image)->copy(static_cast<char*>(buffer), size,
                                                            offset) == size;
    };
    const std::unique_ptr<AuthenticodeImage> image(
        Authenticode_Open(read, shim->size(), const_cast<std::string*>(&*shim)));
    const std::vector<uint8_t> hash = *Authenticode_HashImage(image.get(), &SHA256HashParameters);
    std::string hex;
    for (const uint8_t byte : hash) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02x", byte);
        hex += digits;
    }
    const std::string inDb = "uefi.secureBoot.dbDefault.value0 = \"" + hex + "\"\n";
    const std::string inDbx = "uefi.secureBoot.dbxDefault.value0 = \"" + hex + "\"\n";
    const struct {
        std::string settings;
        uint32_t answer;
    } kCases[] = {
        {"", kApproved},
        {inDbx, kDenied},
        {inDb + inDbx, kDenied},
        {inDb + "uefi.secureBoot.dbDefault.append = FALSE", kApproved},
        {"uefi.secureBoot.dbDefault.append = FALSE", kDenied},
    };
    for (const auto& c : kCases) {
        Nvman_DeleteEntry("EFI_NV");
        Start("uefi.secureBoot.enabled = TRUE\n" + c.settings);
        EXPECT_EQ(Check(*shim).first, c.answer) << c.settings;
        Stop();
    }
}

// ---- Smaller devices ---------------------------------------------------------------------------

TEST_F(EfiGuest, OldFirmwareKeepsItsVariablesItself) {
    Set("efi.pvnvram.present = FALSE");
    ASSERT_TRUE(PowerOnModule("EfiNv"));
    const auto command = [&](uint32_t opcode, uint32_t operand) {
        Write(kControl + 12, 4, opcode << 24 | operand);
    };
    const auto stored = [] {
        std::vector<uint8_t> entry(0x10000);
        EXPECT_TRUE(Nvman_ReadEntry("EFI_NV", entry, NvmanOnFailure::Fail));
        return entry;
    };
    EXPECT_EQ(Read(kControl, 8), 0x8000'00764E56u);
    EXPECT_EQ(Read(kControl + 12, 4), 0u);
    Write(kWindow + 0x100, 4, 0x64636261);
    command(0x55, 0x100);
    command(0x5D, 0x102);
    command(0xCB, 4);
    EXPECT_EQ(Read(kWindow + 0x100, 8), 0xFFFF6463'62616261u);
    EXPECT_EQ(stored()[0x100], 0xFF);
    Write(kControl + 12, 2, 0);
    command(0xC0, 0);
    EXPECT_EQ(stored()[0x100], 'a');

    // A copy that would leave the memory isn't made, and waits for another length.
    for (const auto& [source, destination, length] : {std::array{0xFFF0u, 0u, 0x100u},
                                                      {0u, 0xFFF0u, 0x100u},
                                                      {0u, 0u, 0xFFFFFFu},
                                                      {0xFFFFFFu, 0u, 1u},
                                                      {0u, 0x10000u, 0u}}) {
        command(0x55, source);
        command(0x5D, destination);
        command(0xCB, length);
        EXPECT_EQ(Read(kWindow, 4), 0xFFFFFFFFu);
    }
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("efinv"), CHECKPOINT_DONE);
    EXPECT_EQ(checkpoint.Get<uint32_t>("copyDest"), 0x10000u);
    Write(kWindow + 0x100, 4, 0);
    ASSERT_EQ(checkpoint.Restore("efinv"), CHECKPOINT_DONE);
    EXPECT_EQ(Read(kWindow + 0x100, 1), 'a');
    TestCheckpoint damaged = checkpoint;
    damaged.Set("nvSize", 0x10001u);
    EXPECT_EQ(damaged.Restore("efinv"), CHECKPOINT_FAILED);
    damaged = checkpoint;
    damaged.Erase("nvData");
    EXPECT_EQ(damaged.Restore("efinv"), CHECKPOINT_FAILED);
    damaged.Clear();  // it was saved before the machine had the device
    EXPECT_EQ(damaged.Restore("efinv"), CHECKPOINT_DONE);
    EXPECT_EQ(Read(kWindow + 0x100, 1), 'a');
}

TEST_F(EfiGuest, MemoryOverwriteRequestIsLocked) {
    Set("windows.vbs.mor = TRUE");
    ASSERT_TRUE(PowerOnModule("MOR"));
    constexpr uint64_t kMOR = kExtCfg + 0x470;
    constexpr uint64_t kKey = 0x1122334455667788;
    Device* const device = Device_Lookup("MemoryOverwriteRequest");
    const struct {
        uint32_t offset, size;
        uint64_t value;
        uint64_t request, lock;
    } kSteps[] = {
        {1, 1, 0x11, 0x11, 0}, {0, 1, 0x55, 0x11, 0}, {8, 8, kKey, 0x11, 2},
        {1, 1, 0x22, 0x11, 2}, {8, 8, kKey, 0x11, 0}, {1, 1, 0x22, 0x22, 0},
        {8, 1, 0, 0x22, 0},    {8, 8, kKey, 0x22, 2}, {8, 8, kKey + 1, 0x22, 1},
        {8, 8, kKey, 0x22, 1}, {8, 1, 0, 0x22, 1},
    };
    for (const auto& step : kSteps) {
        Write(kMOR + step.offset, step.size, step.value);
        EXPECT_EQ(Read(kMOR, 8), step.request << 8 | 0x80) << step.offset << " " << step.value;
        EXPECT_EQ(Read(kMOR + 8, 8), step.lock) << step.offset << " " << step.value;
    }
    device->ops->reset(device);
    EXPECT_EQ(Read(kMOR + 8, 8), 0u);
    EXPECT_EQ(Read(kMOR + 1, 1), 0x22u);
    Write(kMOR + 8, 1, 1);
    EXPECT_EQ(Read(kMOR + 8, 8), 1u);

    device->ops->reset(device);
    Write(kMOR + 8, 8, kKey);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("MemoryOverwriteRequest"), CHECKPOINT_DONE);
    device->ops->reset(device);
    ASSERT_EQ(checkpoint.Restore("MemoryOverwriteRequest"), CHECKPOINT_DONE);
    Write(kMOR + 8, 8, kKey);
    EXPECT_EQ(Read(kMOR + 8, 8), 0u);
}

}  // namespace
