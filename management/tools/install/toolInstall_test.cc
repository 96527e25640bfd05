// The tools' versions, their installation and upgrades, and packages for the guest. The
// shared-folder server plays the guest's file system.
#include "management/tools/install/toolInstall.h"

#include <filesystem>
#include <fstream>

#include "devices/disk/disk.h"
#include "lib/hgfsServer/hgfsServer.h"
#include "lib/objlib/objLib.h"
#include "management/tools/install/toolsUpgrade.h"
#include "management/tools/testing/toolsTest.h"
#include "management/tools/toolsInt.h"
#include "zorad/modules/Tools.h"
#include "zorad/modules/ToolsInstallManager.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using toolsTest::sent;

namespace {

namespace fs = std::filesystem;

// The guest's files are below a directory of the host.
class GuestFiles : public HgfsShareSource {
  public:
    // Offers one share, "root", so a guest path such as /tmp/new is looked for below the test's
    // own directory. Other names get nullopt, as a share that doesn't exist.
    std::optional<HgfsShare> Find(std::string_view name) const override {
        return name == "root" ? std::optional(HgfsShare{"root", root.Path(""), true, true, 0})
                              : std::nullopt;
    }
    std::vector<std::string> Names() const override { return {"root"}; }
    // A file that can't be opened reads as an empty string, because the iterator over a failed
    // stream equals the end at once. A copy that never arrived therefore shows up as a mismatch
    // with the expected text, not as an exception.
    std::string Read(const std::string& path) const {
        std::ifstream file(root.Path(path));
        return {std::istreambuf_iterator(file), {}};
    }

    const TestDirectory root;
};
GuestFiles* guestFiles;
// The functions below replace those of the program and have no access to the fixture, so SetUp
// leaves them the server's address here.
HgfsTransport* guestServer;
std::string image;                // with the tools; empty for none
std::vector<std::string> drives;  // what has been connected
DiskToolsVersion onDisk;

}  // namespace

// Hands each request straight to the shared-folder server and gives the reply to the caller before
// it returns, so no guest is needed for a copy. The reply starts as a buffer of 65'536 bytes and
// is cut to the length that Receive returns; without that the caller would read the unused rest as
// part of the answer.
HGFileCopyTransport ToolsGetFileTransport(const std::string&) {
    return [](std::span<const uint8_t> bytes, const HGFileCopyReplyHandler& done) {
        std::vector<uint8_t> reply(65'536);
        const std::vector<uint8_t> request(bytes.begin(), bytes.end());
        HgfsPacket packet = {.request = request, .reply = reply, .data = {}};
        reply.resize(guestServer->Receive(&packet));
        done(0, reply);
    };
}
std::optional<std::string> GuestOS_GetToolsImageName() {
    return image.empty() ? std::nullopt : std::optional(image);
}
// Notes what a real drive would have done. Off wins over the disc: "ide1:0 off" is recorded
// whether or not the tools' image is set for the drive, while connecting gives "ide1:0 tools" or
// "ide1:0 on", depending on what ToolInstall_GetImagePathForDevice answers at that moment.
DeviceConnectResult Device_ConnectByName(const std::string& name, bool on) {
    const std::optional<ToolInstallImage> disc = ToolInstall_GetImagePathForDevice(name);
    drives.push_back(name + (!on ? " off" : disc ? " tools" : " on"));
    return DEVICE_CONNECT_DONE;
}
// Together with the functions that follow, this leaves ide1:0 as the one drive that is a CD-ROM,
// is IDE and can be looked up. The floppy and the SATA drive are there to be passed over.
std::vector<DeviceConnectable> Device_ListConnectable(size_t) {
    return {{"sata0:1", false}, {"ide1:0", true}, {"floppy0", true}};
}
// The address of drives serves as a pointer that isn't null. It must never be used as a Device;
// Device_IsConnected only compares it with null.
Device* Device_Lookup(const std::string& name) {
    return name == "ide1:0" ? reinterpret_cast<Device*>(&drives) : nullptr;
}
bool Device_IsConnected(const Device* device) { return device != nullptr; }
bool Disk_NameIsCDROM(std::string_view name) { return name != "floppy0"; }
bool Disk_NameIsIDE(std::string_view name) { return name.starts_with("ide"); }
VmdbCtx* QEVVmdb_GetGuestCtx() {
    static const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    return context.get();
}
DiskToolsVersion Disk_GetToolsVersion() { return onDisk; }
void Disk_SetToolsVersion(const DiskToolsVersion& tools) { onDisk = tools; }

namespace {

class ToolInstall : public toolsTest::Tools {
  protected:
    // The globals and the static results outlive a test, so each test has to start by emptying
    // them. An image left from an earlier test would name a file in a directory that is no longer
    // this test's.
    void SetUp() override {
        Tools::SetUp();
        guestFiles = &files_;
        guestServer = server_.get();
        drives.clear();
        results.clear();
        image.clear();
        onDisk = {};
        ASSERT_TRUE(ObjLib_Init());
    }
    void TearDown() override {
        Tools::TearDown();
        EXPECT_FALSE(ObjLib_Failed(ObjLib_Exit()));
    }
    // Configures ide1:0 with the given disc and adds the caller's settings after it, then powers
    // on the modules, Tools first. What they send while they start is dropped at the end, so sent
    // holds just the messages that the test itself causes.
    void PowerOn(const std::string& settings, const std::string& disc = "mine.iso") {
        Configure("ide1:0.present = TRUE\nide1:0.fileName = " + disc +
                  "\nide1:0.deviceType = cdrom-image\nsata0:1.present = TRUE\n" + settings);
        theCurrentVM->runState = VM_RUNNING;
        for (const char* module : {"Tools", "ToolInstall", "ToolsDeployPkg"}) {
            ASSERT_TRUE(PowerOnModule(module));
        }
        Settle();
        sent.clear();
    }
    // Builds an ISO image in which each file's content names the file, so that a copy in the guest
    // can be told from the others. The manifest's 10.3.10 is the same version as 10346, since 10 *
    // 1024 + 3 * 32 + 10 = 10346. The image's path is set last, when xorriso has succeeded,
    // because a path that isn't empty means that there are tools.
    void MakeImage() {
        if (system("which xorriso >/dev/null") != 0) {
            GTEST_SKIP() << "needs xorriso";
        }
        const std::string tree = files_.root.Path("image");
        fs::create_directory(tree);
        for (const char* name : {"zorvan-tools-upgrader-32", "zorvan-tools-upgrader-64",
                                 "run_upgrader.sh", "ZorvanToolsUpgrader.exe"}) {
            std::ofstream(tree + "/" + name) << "this is " << name;
        }
        std::ofstream(tree + "/manifest.txt") << "monolithic.version = \"10.3.10\"\n";
        ASSERT_EQ(system(("xorriso -as mkisofs -quiet -R -J -o " + files_.root.Path("tools.iso") +
                          " " + tree + " 2>/dev/null")
                             .c_str()),
                  0);
        image = files_.root.Path("tools.iso");
    }
    static void Take(void*, int result) { results.push_back(result); }
    static int Begin(bool upgrade = false) {
        return ToolInstall_Begin({}, Take, nullptr, TOOL_INSTALL_DEFAULT, {}, upgrade);
    }
    // Runs the timers of up to a second, that length included, and drops the longer ones. The list
    // is taken away first, so a timer that a callback starts waits for the next call; this is why
    // some tests call this twice.
    static void RunTimers() {
        Settle();
        for (const machineTest::Timer& timer : std::exchange(machineTest::timers, {})) {
            if (timer.delayUs <= 1'000'000) {
                timer.callback(timer.data);
            }
        }
    }
    // Copies the fields under the protection of Tools_ChangeFields; returning false tells it that
    // nothing has changed.
    static ToolsFields Fields() {
        ToolsFields copy;
        Tools_ChangeFields([&](ToolsFields* fields) {
            copy = *fields;
            return false;
        });
        return copy;
    }

    static inline std::vector<int> results;
    GuestFiles files_;
    HgfsServer hgfs_{&files_};
    std::unique_ptr<HgfsTransport> server_ = hgfs_.Connect(0, 63'488);
};

// The cases run in order on one machine, so a refused report is expected to show the version
// before it. 2147483648 is answered with "ok " but leaves 10240 in place, since it is above the
// highest version that is accepted. In "9000 7" the type is out of range and becomes 0, which
// makes the tools unmanaged, with status 8.
TEST_F(ToolInstall, VersionsAreComparedAndRemembered) {
    MakeImage();
    PowerOn("guestOS = debian10-64\n");
    const struct {
        const char* command;
        const char* arguments;
        const char* reply;
        int32_t version, type, status;
        const char* isUpgradable;
    } kCases[] = {
        {"tools.set.version", "", "failed 1 argument expected", 0, 0, 7, "1"},
        {"tools.set.version", "new", "failed Invalid version", 0, 0, 7, "1"},
        {"tools.set.version", "10346", "ok ", 10346, 2, 3, "0"},
        {"tools.set.version", "10240", "ok ", 10240, 2, 2, "1"},
        {"tools.set.version", "2147483648", "ok ", 10240, 2, 2, "1"},
        {"tools.set.version", "0", "ok ", 0, -1, 7, "1"},
        {"tools.set.version", "2147483647", "ok ", 2147483647, 0, 8, "0"},
        {"tools.set.versiontype", "9000 7", "ok ", 9000, 0, 8, "0"},
        {"tools.set.versiontype", "9000", "failed Invalid arguments", 9000, 0, 8, "0"},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.arguments);
        Tools_GuestUptimeChanged("100");
        Tools_GuestUptimeChanged("1");  // it has started anew, so its manifest is wanted
        EXPECT_EQ(Ask(test.command, test.arguments), test.reply);
        RunTimers();  // a guest that reports often isn't always heard at once
        Settle();
        EXPECT_EQ(Fields().version, test.version);
        EXPECT_EQ(Fields().installType, test.type);
        EXPECT_EQ(Fields().versionStatus, test.status);
        // The disks follow the fields, both when a report is accepted and when it is ignored.
        EXPECT_EQ(onDisk.version, test.version);
        EXPECT_EQ(Ask("qev.capability.tools_is_upgradable", ""),
                  "ok " + std::string(test.isUpgradable));
    }
    EXPECT_EQ(Ask("qev.capability.tools_pkg_version", ""), "ok 10346");
}

TEST_F(ToolInstall, ADriveGetsItsDiscBack) {
    MakeImage();
    for (const bool isWindows : {false, true}) {
        SCOPED_TRACE(isWindows);
        PowerOn(isWindows ? "guestOS = windows9-64\n" : "guestOS = debian10-64\n");
        EXPECT_EQ(Begin(), TOOL_INSTALL_SUCCESS);
        // The second caller is told so twice, by the return value and by its callback. The first
        // caller's callback stays silent until the installation ends, so results holds one entry
        // here.
        EXPECT_EQ(Begin(), TOOL_INSTALL_IN_PROGRESS);
        EXPECT_THAT(std::exchange(results, {}), ElementsAre(TOOL_INSTALL_IN_PROGRESS));
        EXPECT_THAT(drives, ElementsAre("ide1:0 off"));
        RunTimers();
        EXPECT_THAT(std::exchange(drives, {}), ElementsAre("ide1:0 off", "ide1:0 tools"));
        EXPECT_THAT(SavedConfig(), HasSubstr("ide1:0.fileName = \"" + image));
        EXPECT_EQ(Ask("toolinstall.is_image_inserted", ""), "ok 1");
        EXPECT_EQ(Ask("toolinstall.installerActive", "1000"), "ok ");
        // The guest ends it with 2 for a cancelled installation and 1 for a successful one; the
        // space before the 1 is accepted.
        EXPECT_EQ(Ask("toolinstall.end", isWindows ? "2" : " 1"), "ok ");
        RunTimers();
        RunTimers();
        EXPECT_THAT(results,
                    ElementsAre(isWindows ? TOOL_INSTALL_CANCELLED : TOOL_INSTALL_SUCCESS));
        if (isWindows) {
            EXPECT_THAT(drives, ElementsAre("ide1:0 off", "ide1:0 on"));
        } else {
            EXPECT_THAT(drives, IsEmpty());  // the disc stays until the user ejects it
        }
        EXPECT_THAT(SavedConfig(), HasSubstr("ide1:0.fileName = \"mine.iso\""));
        EXPECT_FALSE(ToolInstall_IsActive());
        drives.clear();
        results.clear();
        PowerOff();
        theCurrentVM = new VM;
    }
    // Also when a client cancels before the tools' disc is in,
    PowerOn("guestOS = debian10-64\n");
    // The timers haven't run yet, so the drive has only been taken off and the tools' disc isn't
    // connected.
    EXPECT_EQ(Begin(), TOOL_INSTALL_SUCCESS);
    ToolInstall_Cancel();
    Settle();
    EXPECT_THAT(SavedConfig(), HasSubstr("ide1:0.fileName = \"mine.iso\""));
    RunTimers();
    EXPECT_FALSE(ToolInstall_IsActive());
    EXPECT_THAT(std::exchange(results, {}), ElementsAre(TOOL_INSTALL_CANCELLED));
    EXPECT_EQ(drives.back(), "ide1:0 on");

    // or the machine powers off,
    EXPECT_EQ(Begin(), TOOL_INSTALL_SUCCESS);
    EXPECT_THAT(SavedConfig(), HasSubstr("ide1:0.fileName = \"" + image));
    PowerOff();
    EXPECT_THAT(SavedConfig(), HasSubstr("ide1:0.fileName = \"mine.iso\""));
    // The next power-on starts from a fresh machine, as it would in a new process, with nothing
    // but the configuration to go by.
    theCurrentVM = new VM;

    // or the process has died.
    PowerOn("ide1:0.startConnected = FALSE\ntoolsInstall.fileName = " + image +
                "\ntoolsInstall.origFileName = mine.iso\ntoolsInstall.origType = cdrom-image\n",
            image);
    // The toolsInstall settings are what an unfinished installation leaves behind. Powering on
    // with them must put back the old disc, connect it at start again and remove the settings, or
    // the next start would restore once more.
    EXPECT_THAT(SavedConfig(), HasSubstr("ide1:0.fileName = \"mine.iso\""));
    EXPECT_THAT(SavedConfig(), HasSubstr("ide1:0.startConnected = \"TRUE\""));
    EXPECT_THAT(SavedConfig(), testing::Not(HasSubstr("toolsInstall.")));
    PowerOff();
    theCurrentVM = new VM;
}

// It would be the one from which the guest system was installed unattended.
TEST_F(ToolInstall, ADiscFromElsewhereIsntDeletedAsTheInstallers) {
    MakeImage();
    // The flag is also the expected outcome: the disc in the configuration's directory is gone
    // once the installation begins, and the one in another directory is still there.
    for (const bool isElsewhere : {false, true}) {
        const std::string disc = isElsewhere ? files_.root.Path("autoinst.iso")
                                             : *ConfigDB_GetConfigDir() + "/autoinst.iso";
        std::ofstream(disc) << "a system";
        PowerOn("guestOS = debian10-64\n", disc);
        EXPECT_EQ(Begin(), TOOL_INSTALL_SUCCESS);
        EXPECT_EQ(fs::exists(disc), isElsewhere);
        PowerOff();
        theCurrentVM = new VM;
    }
}

// No image is made, so the default backing has nothing to offer. Each refusal must reach the
// callback with the same code as the return value, leave no installation active and not touch a
// drive.
TEST_F(ToolInstall, WhatCantBeInstalledIsRefused) {
    PowerOn("guestOS = debian10-64\n");
    std::ofstream(files_.root.Path("empty.iso")).close();
    const struct {
        ToolInstallBacking backing;
        std::optional<std::string> path;
        int result;
    } kCases[] = {
        {TOOL_INSTALL_DEFAULT, {}, TOOL_INSTALL_NO_IMAGE},
        {TOOL_INSTALL_DEFAULT, "/a", TOOL_INSTALL_FAILED},
        {TOOL_INSTALL_IMAGE, "/no/such", TOOL_INSTALL_IMAGE_INACCESSIBLE},
        {TOOL_INSTALL_IMAGE, files_.root.Path("empty.iso"), TOOL_INSTALL_IMAGE_INACCESSIBLE},
        {TOOL_INSTALL_IMAGE, files_.root.Path(), TOOL_INSTALL_IMAGE_INACCESSIBLE},
        {TOOL_INSTALL_IMAGE, "http://host/a.iso", TOOL_INSTALL_FAILED},
        {TOOL_INSTALL_URI, "ftp://host/a.iso", TOOL_INSTALL_FAILED},
        {static_cast<ToolInstallBacking>(7), "/a", TOOL_INSTALL_FAILED},
    };
    for (const auto& test : kCases) {
        EXPECT_EQ(ToolInstall_Begin({}, Take, nullptr, test.backing, test.path, false),
                  test.result);
        EXPECT_THAT(std::exchange(results, {}), ElementsAre(test.result));
        EXPECT_FALSE(ToolInstall_IsActive());
    }
    EXPECT_THAT(drives, IsEmpty());
}

// A snapshot comes before the guest has fetched the last message.
void CutOff() {
    const toolsTest::Sent last = sent.back();
    sent.clear();
    last.done(last.data,
              {.flags = GUESTRPC_CHECKPOINT | GUESTRPC_CHANNEL_CLOSED | GUESTRPC_NOT_SENT});
}

// Plays the guest's side of an upgrade: it reports old tools, receives the upgrader's files, names
// a directory for the image and is told to run. Both messages are cut off once and must be sent
// again.
TEST_F(ToolInstall, TheGuestUpgradesItself) {
    MakeImage();
    PowerOn("guestOS = debian10-64\ntools.upgrade.policy = upgradeAtPowerCycle\n");
    fs::create_directory(files_.root.Path("tmp"));
    // Only /tmp exists, so the directory new has to be created through the shared folders before
    // the files can be copied.
    EXPECT_EQ(Ask("tools.capability.guest_temp_directory", "1 /tmp/new"), "ok ");
    EXPECT_EQ(Ask("tools.capability.auto_upgrade", "2"), "ok ");
    EXPECT_EQ(Ask("tools.set.version", "10240"), "ok ");  // an old one, without a manifest
    for (int i = 0; i < 3; ++i) {
        Settle();  // the directory is missing, and made first
    }
    for (const char* name :
         {"zorvan-tools-upgrader-32", "zorvan-tools-upgrader-64", "run_upgrader.sh"}) {
        EXPECT_EQ(files_.Read("tmp/new/" + std::string(name)), "this is " + std::string(name));
    }
    ASSERT_FALSE(sent.empty()) << TakeLog();
    ASSERT_EQ(sent.back().message, "toolbox: upgrader.create 1");
    CutOff();
    ASSERT_EQ(sent.back().message, "toolbox: upgrader.create 1");
    Answer();
    EXPECT_EQ(Ask("ToolsAutoInstallGetParams", ""), "ok -s");

    fs::create_directory(files_.root.Path("upgrade"));
    EXPECT_EQ(Ask("upgrader.setGuestFileRoot", "/upgrade/"), "ok ");
    Settle();
    EXPECT_EQ(files_.Read("upgrade/linux.iso"), files_.Read("tools.iso"));
    EXPECT_EQ(sent.back().message, "tools-upgrader: upgrader.run -s");
    // The image has been copied for the first request already, so a second one gets "Failed" and
    // starts no other copy.
    EXPECT_EQ(Ask("upgrader.setGuestFileRoot", "/upgrade/"), "ok Failed");
    CutOff();
    ASSERT_EQ(sent.back().message, "tools-upgrader: upgrader.run -s");
    Answer();
    EXPECT_EQ(Ask("toolinstall.end", "1"), "ok ");
    Settle();
    EXPECT_FALSE(ToolInstall_IsActive());
    // The image went through the shared folders, so the CD drive was never needed.
    EXPECT_THAT(drives, IsEmpty());
}

// Follows a package from the configuration to the guest. State 1 means that it is pending and 3
// that the guest has been told to deploy it; a failed start records error 3 but keeps the package,
// so the second attempt can succeed.
TEST_F(ToolInstall, APackageIsDeployedOnce) {
    const std::string package = *ConfigDB_GetConfigDir() + "/package.cab";
    std::ofstream(package) << "customise";
    PowerOn("guestOS = debian10-64\ntools.deployPkg.fileName = " + package + "\n");
    EXPECT_EQ(Fields().deployPkgState.state, 1);
    EXPECT_EQ(Fields().pendingPkgPathname, package);
    ToolsDeployPkg_Begin();
    Answer(GUESTRPC_ERROR);
    EXPECT_EQ(Fields().deployPkgState.error, 3);
    ToolsDeployPkg_Begin();  // for tools that start anew
    ASSERT_EQ(sent.back().message, "toolbox: deployPkg.begin");
    fs::create_directory(files_.root.Path("deploy"));
    Answer(GUESTRPC_OK, "/deploy/");
    EXPECT_EQ(files_.Read("deploy/package.cab"), "customise");
    CutOff();
    ASSERT_EQ(sent.back().message, "toolbox: deployPkg.deploy /deploy/package.cab\n");
    // The package lies in the configuration's directory, so it is removed from there and from the
    // settings once it is with the guest. Otherwise the next power-on would deploy it again.
    EXPECT_FALSE(fs::exists(package));
    EXPECT_THAT(SavedConfig(), testing::Not(HasSubstr("package.cab")));
    EXPECT_EQ(Fields().deployPkgState.state, 3);
    // The refused updates must leave state 3 as it is, which the rows after them rely on. Only the
    // last two move it, to 4 and then to 5.
    const struct {
        const char* arguments;
        const char* reply;
        int state;
    } kCases[] = {
        {"", "failed empty args", 3},
        {"x", "failed wrong state", 3},
        {"4 x", "failed wrong errorCode", 3},
        {"4 104", "failed msg missing", 3},
        {"4 103 query", "ok queryNicsSupported", 4},
        {"5", "ok ", 5},
    };
    for (const auto& test : kCases) {
        EXPECT_EQ(Ask("deployPkg.update.state", test.arguments), test.reply) << test.arguments;
        Settle();
        EXPECT_EQ(Fields().deployPkgState.state, test.state) << test.arguments;
    }
    EXPECT_FALSE(ToolsDeployPkg_SetPendingPackage(nullptr, "a", "key"));
}

// The package's setting may name a file outside the configuration's directory. Such a file is
// copied to the guest and forgotten by the settings, but stays on the host.
TEST_F(ToolInstall, AFileFromElsewhereIsntDeletedAsAPackage) {
    const std::string file = files_.root.Path("thesis");
    std::ofstream(file) << "Chapter 1";
    PowerOn("guestOS = debian10-64\ntools.deployPkg.fileName = " + file + "\n");
    ToolsDeployPkg_Begin();
    fs::create_directory(files_.root.Path("deploy"));
    Answer(GUESTRPC_OK, "/deploy/");
    EXPECT_EQ(files_.Read("deploy/thesis"), "Chapter 1");
    EXPECT_THAT(SavedConfig(), testing::Not(HasSubstr("thesis")));
    EXPECT_TRUE(fs::exists(file));
}

}  // namespace
