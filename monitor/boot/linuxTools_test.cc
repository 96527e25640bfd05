// The guest's tools in a Linux guest, as management clients see them through the machine.
#include <gmock/gmock.h>

#include <fstream>

#include "lib/vmdbpoll/onPoll.h"
#include "monitor/boot/testing/linuxGuest.h"
#include "monitor/boot/testing/vmdbClient.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Optional;

namespace {

// Runs the same on every host, whatever its KVM makes of long string I/O.
bool Boot(LinuxGuest* guest) {
    return guest->Start({"-s", "monitor.virtual_exec=software"}) && guest->AwaitShell();
}

class LinuxTools : public testing::Test {
  protected:
    void SetUp() override {
        SKIP_WITHOUT_LINUX();
        if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
            GTEST_SKIP() << obstacle;
        }
    }
};

TEST_F(LinuxTools, ObeyAndReport) {
    LinuxGuest guest(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools + "machine.id = here\n");
    ASSERT_TRUE(Boot(&guest));
    guest.StartTools();
    EXPECT_EQ(guest.Run("guestTools rpc machine.id.get"), "1 here\n");
    EXPECT_TRUE(guest.AskUntil("Tools", "stateChangeSupported: true\n"));

    // All virtual CPUs stop for it, also the one that asks.
    EXPECT_EQ(guest.Run("guestTools rpc disk.shrink; sleep 1; guestTools rpc disk.wiper.enable"),
              "1 \n1 1\n");

    guest.Run("guestTools info");
    EXPECT_THAT(guest.Ask("GuestInfo"),
                Optional(AllOf(HasSubstr("dnsName: \"qev\"\n"), HasSubstr("osName: \"Linux\"\n"))));
    EXPECT_THAT(guest.Ask("GuestPeriodic"), Optional(HasSubstr("mount: \"/\"\n")));
    EXPECT_THAT(guest.Ask("GuestStats"), Optional(HasSubstr("statID: 7\n")));

    // Clients find data in the message of a failure.
    const std::string login = "--login root:secret GuestOps.";
    EXPECT_THAT(guest.Ask(login + "StartProgram progName=/bin/sh 'arguments=-c \"exit 7\"' 2>&1 "
                                  "|| true"),
                Optional(HasSubstr("jol data = (")));
    EXPECT_TRUE(guest.AskUntil(login + "ListProcesses 2>&1 || true", " EXIT=7;"));

    // The guest refuses to shut down, and does so when asked again.
    guest.Run("touch /tmp/refuse");
    const std::string powerOff = "PowerState.InitiatePowerOff opType=1";
    EXPECT_THAT(guest.Ask(powerOff + " 2>&1 || true"), Optional(testing::_));
    guest.Run("rm /tmp/refuse");
    EXPECT_THAT(guest.Ask(powerOff + " 2>&1 || true"), Optional(testing::_));
    EXPECT_EQ(guest.Wait(), 0);
}

// Whatever a program in the guest does on its channels, the machine goes on, and so do the tools of
// those who keep to the protocol.
TEST_F(LinuxTools, SurviveNoiseAndASuspend) {
    LinuxGuest guest(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools +
                     "guest_msg.channel.in.timeout = 1\n");
    ASSERT_TRUE(Boot(&guest));
    guest.StartTools();
    for (const char* seed : {"1", "2", "3", "4"}) {
        EXPECT_EQ(guest.Run("guestTools noise 2500 " + std::string(seed)), "quiet\n");
    }
    guest.Run("until guestTools rpc 'log still here'; do sleep 0.5; done");
    EXPECT_TRUE(guest.AskUntil("Tools", "stateChangeSupported: true\n"));

    // Nor does a flood of commands drown the host's own log.
    const size_t logged = guest.Log().size();
    for (const char* command :
         {"'log hello'", "'tools.set.version 10240' 'tools.set.version 10241'",
          "'tools.capability.unity 1' 'tools.capability.unity 0'",
          "'upgrader.setGuestFileRoot /'"}) {
        EXPECT_THAT(guest.Run("guestTools flood 1 " + std::string(command)), HasSubstr("commands"));
    }
    EXPECT_LT(guest.Log().size(), logged + 600'000);

    // The guest prepares itself, the machine is saved, and its tools come back with it.
    guest.Run("rm /tmp/toolbox.log");
    EXPECT_THAT(guest.Ask("PowerState.InitiateSuspend opType=1"), Optional(std::string()));
    EXPECT_EQ(guest.Wait(), 0);
    ASSERT_TRUE(guest.Start({"-s", "monitor.virtual_exec=software"}));
    guest.Run("until grep -q Time_Synchronize /tmp/toolbox.log; do sleep 0.1; done");
    EXPECT_THAT(guest.Run("cat /tmp/toolbox.log"), HasSubstr("OS_Suspend"));
    guest.PowerOff();
}

// Clients are answered whatever the tools make of a request, and the next tools find all in order.
TEST_F(LinuxTools, ClientsOutliveBadTools) {
    LinuxGuest guest(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools +
                     "guest.commands.rpc.timeout = 3\ntools.statechange.status.timeout = 3\n"
                     "guest_rpc.tclo.timeout = 1\n");
    ASSERT_TRUE(Boot(&guest));
    const std::string start =
        "--login root:secret GuestOps.StartProgram progName=/bin/true 2>&1 "
        "|| true";
    const std::string halt = "PowerState.InitiatePowerOff opType=1 2>&1 || true";
    const struct {
        const char* manners;
        const char* answer;
    } kCases[] = {
        {"wrong", "jol error codes = ("},
        {"late", "jol error codes = (3016"},
        {"never", "jol error codes = (3016"},
        {"twice", ""},
        {"", "jol data = ("},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.manners);
        // The tools may get to the request to halt after its client has had an answer.
        guest.Run("killall guestTools; rm -f /tmp/toolbox*.log; touch /tmp/refuse");
        guest.StartTools(test.manners);
        EXPECT_THAT(guest.Ask(start), Optional(HasSubstr(test.answer)));
        if (*test.manners != '\0') {
            EXPECT_THAT(guest.Ask(halt), Optional(testing::_));
        }
    }
    guest.PowerOff();
}

// A writer is busy on the disk until the guest is at rest. Its tools then see the snapshot's disk
// beside the machine's own, and take a file out of the backup. That the guest gives it another
// partition table, since there can't be two disks with the same one, doesn't stay.
TEST_F(LinuxTools, ASnapshotFindsTheGuestAtRest) {
    LinuxGuest guest(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools + R"(
disk.EnableUUID = TRUE
scsi0.present = TRUE
scsi0.virtualDev = lsisas1068
scsi0:0.present = TRUE
scsi0:0.fileName = data.vuvu
scsi0:0.ctkEnabled = TRUE
)");
    const std::string image = guest.Path("image");
    ASSERT_TRUE(RunOnHost("truncate -s 32M " + image + " && PATH=$PATH:/sbin:/usr/sbin sgdisk -n " +
                          "1:2048 " + image));
    ASSERT_TRUE(guest.MakeDisk("data.vuvu", 32, image));
    ASSERT_TRUE(Boot(&guest));
    guest.StartTools();
    guest.Run(R"(
cat >/tmp/find <<'END'
for i in $(seq 100); do
    for size in $(grep -lx 65536 /sys/block/*/size); do
        d=/dev/$(echo $size | cut -d/ -f4)
        [ ! -e ${d}1 ] || grep -q "^${d}1 " /proc/mounts || { echo $d; exit; }
    done
    sleep 0.1
done
END
cat >/tmp/quiesce <<'END'
touch /tmp/stop
until [ -e /tmp/stopped ]; do sleep 0.1; done
echo rest >/data/state
sync
END
cat >/tmp/snapshotDone <<'END'
echo later >/data/state
[ $# != 0 ] || exit
[ ! -e /tmp/hangs ] || { touch /tmp/hanging; sleep 1000; }
mkdir -p /snapshot
d=$(sh /tmp/find)
mount ${d}1 /snapshot
cat /snapshot/state >/tmp/seen
rm /snapshot/private
umount /snapshot
dd if=/dev/urandom of=$d bs=512 seek=1 count=33
END
mkdir /data
d=$(sh /tmp/find)
mke2fs ${d}1 >/dev/null
mount ${d}1 /data
echo secret >/data/private
head -c 200000 /dev/urandom >/tmp/manifest
)");
    const std::string writer =
        "rm -f /tmp/stop*; (while [ ! -e /tmp/stop ]; do echo busy >/data/state; sync; done; "
        "touch /tmp/stopped) >/dev/null 2>&1 &";
    const std::string take =
        "Snapshot.Take quiesceData=0x01000000" + std::string(48, '0') + " displayName=";
    guest.Run(writer);
    EXPECT_THAT(guest.Ask(take + "plain"), Optional(std::string()));
    guest.Run("until grep -q later /data/state; do sleep 0.1; done");
    EXPECT_EQ(RunOnHost("md5sum <" + guest.Path("vm-vss_manifests1.zip")),
              guest.Run("md5sum </tmp/manifest"));
    guest.Run("touch /tmp/wantsDisks; " + writer);
    EXPECT_THAT(guest.Ask(take + "writable"), Optional(std::string()));
    EXPECT_EQ(guest.Run("cat /tmp/seen /data/state /data/private"), "rest\nlater\nsecret\n");
    EXPECT_THAT(guest.Ask("Disk"), Optional(testing::Not(HasSubstr("scsi0:1"))));
    EXPECT_THAT(guest.Log(), HasSubstr("Merged change tracking information"));

    // One that is cancelled doesn't wait for a guest that takes long to come to rest.
    guest.Run("rm -f /tmp/stop*");
    EXPECT_THAT(guest.Ask(take + "never >" + guest.Path("cancelled") + " 2>&1 &"),
                Optional(std::string()));
    guest.Run("until [ -e /tmp/stop ]; do sleep 0.1; done");
    EXPECT_THAT(guest.Ask("Snapshot.TakeCancel"), Optional(std::string()));
    EXPECT_TRUE(RunOnHost("timeout 100 sh -c 'until grep -q cancelled " + guest.Path("cancelled") +
                          "; do sleep 0.1; done'"));
    guest.Run("touch /tmp/stopped; until grep -q rest /data/state; do sleep 0.1; done");

    // Without a snapshot.
    guest.Run(writer);
    EXPECT_THAT(guest.Ask("GuestQuiesce.Begin quiesceFS=true"), Optional(std::string()));
    EXPECT_EQ(guest.Run("cat /data/state"), "rest\n");
    EXPECT_THAT(guest.Ask("GuestQuiesce.Begin 2>&1 || true"), Optional(HasSubstr("Invalid")));
    EXPECT_THAT(guest.Ask("GuestQuiesce.End"), Optional(std::string()));
    EXPECT_THAT(guest.Ask("NamespaceMgr.DestroyNamespace 2>&1 || true"),
                Optional(HasSubstr("not implemented")));

    const auto hang = [&](const std::string& name) {
        guest.Run("rm -f /tmp/stop* /tmp/hanging; touch /tmp/hangs; " + writer);
        EXPECT_THAT(guest.Ask(take + name + " >" + guest.Path(name) + " 2>&1 &"),
                    Optional(std::string()));
        guest.Run("until [ -e /tmp/hanging ]; do sleep 0.1; done; rm /tmp/toolbox.log");
    };
    // A move that waits for the snapshot lets its disk go.
    hang("moved");
    std::ofstream(guest.Path("spec")) << "migrationId = \"1\"\nsecret = \"" << std::string(64, '1')
                                      << "\"\nsourceAddress = \"127.0.0.1\"\n"
                                         "destinationAddress = \"127.0.0.1\"\n";
    EXPECT_THAT(guest.Ask("Migrate.PrepareSource spec=@" + guest.Path("spec")),
                Optional(std::string()));
    guest.Run("rm /tmp/hangs; killall sleep");
    EXPECT_TRUE(RunOnHost("timeout 100 sh -c 'until grep -q \"Done with snapshot .moved\" " +
                          guest.Path("zorvan.log") + "; do sleep 0.1; done'"));
    EXPECT_THAT(guest.Ask("SnapshotTree"), Optional(HasSubstr("displayName: \"moved\"")));
    EXPECT_THAT(guest.Ask("Migrate.Cancel"), Optional(std::string()));
    EXPECT_THAT(guest.Ask("Disk"), Optional(testing::Not(HasSubstr("scsi0:1"))));

    // A suspend takes the disk away from the guest, and doesn't wait for its tools.
    hang("suspended");
    EXPECT_THAT(guest.Ask("PowerState.InitiateSuspend opType=2"), Optional(testing::_));
    EXPECT_EQ(guest.Wait(), 0);
    ASSERT_TRUE(guest.Start({"-s", "monitor.virtual_exec=software"}));
    guest.Run(
        "killall sleep; until grep -q Capabilities_Register /tmp/toolbox.log; do sleep 0.1; "
        "done");
    EXPECT_THAT(guest.Ask("Disk"), Optional(testing::Not(HasSubstr("scsi0:1"))));

    // The process ends while the guest has it.
    hang("lost");
    kill(guest.Pid(), SIGKILL);
    EXPECT_EQ(guest.Wait(), -SIGKILL);

    for (const char* uid : {"1", "2"}) {
        ASSERT_TRUE(guest.Start({"-s", "monitor.virtual_exec=software"}) && guest.AwaitShell());
        EXPECT_THAT(guest.Ask("Disk"), Optional(testing::Not(HasSubstr("scsi0:1"))));
        EXPECT_THAT(guest.Ask("PowerState.InitiatePowerOff opType=2 forRevert=true snapshotUid=" +
                              std::string(uid)),
                    Optional(testing::_));
        EXPECT_EQ(guest.Wait(), 0);
        ASSERT_TRUE(Boot(&guest));
        EXPECT_EQ(guest.Run("mkdir -p /data; d=" + LinuxGuest::DiskOf(32) +
                            "1; until [ -e $d ]; do sleep 0.1; done; mount -o ro $d /data; "
                            "cat /data/state; ls /data/private 2>/dev/null; true"),
                  *uid == '1' ? "rest\n/data/private\n" : "rest\n");
        guest.PowerOff();
    }
}

// New tools come by a disc in the guest's drive, and then by an upgrader that runs in the guest. A
// package that customises the guest reaches it as soon as its tools run.
TEST_F(LinuxTools, AreReplaced) {
    LinuxGuest guest(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools +
                     "guestOS = debian10-64\ntools.deployPkg.fileName = package\n");
    const std::string tree = guest.Path("image");
    const std::string image = guest.Path("new.iso");
    ASSERT_TRUE(RunOnHost("cd " + guest.Path("") +
                          " && echo customise >package && mkdir image && "
                          "cd image && touch zorvan-tools-upgrader-32 zorvan-tools-upgrader-64 && "
                          "cat >run_upgrader.sh <<'END'\n"
                          "mkdir /tmp/up\n"
                          "guestTools serve tools-upgrader &\n"
                          "until grep -q . /tmp/tools-upgrader.log; do sleep 0.1; done\n"
                          "guestTools rpc 'upgrader.setGuestFileRoot /tmp/up/'\n"
                          "END\n"
                          "head -c 6000000 /dev/urandom >tools && "
                          "xorriso -as mkisofs -quiet -R -o " +
                          image + " " + tree));
    ASSERT_TRUE(Boot(&guest));
    guest.StartTools();
    EXPECT_TRUE(guest.AskUntil("Tools", "state: 5\n"));
    EXPECT_EQ(guest.Run("cat /tmp/package"), "customise\n");

    const std::string install =
        "ToolsInstallManager.InitiateInstall backingType=1 backingPathName=" + image;
    EXPECT_THAT(guest.Ask(install), Optional(std::string()));
    guest.Run("umount /tmp/tools; until mount -t iso9660 /dev/sr0 /tmp/tools; do sleep 0.1; done");
    EXPECT_EQ(guest.Run("md5sum </tmp/tools/tools"), RunOnHost("md5sum <" + tree + "/tools"));
    EXPECT_EQ(guest.Run("guestTools rpc toolinstall.is_image_inserted; "
                        "guestTools rpc 'toolinstall.end 1'"),
              "1 1\n1 \n");
    EXPECT_TRUE(guest.AskUntil("ToolsInstallManager", "installStatus: 0\n"));

    guest.Run(R"(
printf '#!/bin/sh\nexec sh "$@"\n' >/bin/bash
chmod +x /bin/bash
guestTools rpc 'tools.capability.guest_temp_directory 1 /tmp/new'
guestTools rpc 'tools.capability.auto_upgrade 1'
guestTools rpc 'tools.set.version 10240')");
    EXPECT_TRUE(guest.AskUntil("Tools", "version: 10240\n"));
    EXPECT_THAT(guest.Ask(install + " isUpgrade=true"), Optional(std::string()));
    // Snapshots cut off what is being copied, which goes on afterwards.
    guest.Run("until [ -s /tmp/up/linux.iso ]; do sleep 0.05; done");
    for (int i = 0; i < 3; ++i) {
        EXPECT_THAT(guest.Ask("Snapshot.Take saveDeviceState=true"), Optional(testing::_));
    }
    EXPECT_TRUE(guest.AskUntil("ToolsInstallManager", "lastInstallStatus: 1\n"));
    EXPECT_EQ(guest.Run("md5sum </tmp/up/linux.iso"), RunOnHost("md5sum <" + image));
    EXPECT_THAT(guest.Run("cat /tmp/tools-upgrader.log"), HasSubstr("upgrader.run --default"));
    guest.PowerOff();
}

// What the guest has written and no longer uses is marked in the snapshot's state.
TEST_F(LinuxTools, TellWhichSpaceIsFree) {
    LinuxGuest guest(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools +
                     "guestOS = windows9-64\nsata0:2.present = TRUE\nsata0:2.fileName = "
                     "data.vuvu\n");
    ASSERT_TRUE(guest.MakeDisk("data.vuvu", 32));
    ASSERT_TRUE(Boot(&guest));
    guest.StartTools();
    guest.Run("d=" + LinuxGuest::DiskOf(32) + R"(
dd if=/dev/urandom of=$d bs=1M count=32 conv=fsync 2>/dev/null
mkdir -p /drive/c
zeros=$(head -c 64 /dev/zero | base64 | tr -d '\n')
cat >/drive/c/bitmap <<END
Version = "BITMAPPER_V1"
maxBitmapSize = "262144"
maxDisks = "2"
numDisks = "1"
adapter = "sata0:2"
diskSize = "33554432"
bitAlign = "64"
diskBitmapSize = "64"
diskBitmap = "$zeros"
END)");
    VmdbClient client;
    ASSERT_TRUE(client.Connect(guest.Path("vm.qev")));
    std::string command;
    ASSERT_GE(Vmdb_NewArrayIndex(client.Ctx(), "qev/snapshot/cmd/##", &command), 0);
    EXPECT_EQ(Vmdb_BeginTransaction(client.Ctx()), 0);
    EXPECT_GE(Vmdb_Set(client.Ctx(), command + "op", "take"), 0);
    EXPECT_GE(Vmdb_Set(client.Ctx(), command + "op/take/in/saveAllocMaps", "1"), 0);
    EXPECT_GE(Vmdb_Set(client.Ctx(), command + "op/take/in/lazy", "0"), 0);
    EXPECT_EQ(Vmdb_EndTransaction(client.Ctx(), VmdbEnd::Commit), 0);
    for (int turn = 0; turn < 600 && client.Get(command + "status") != "done"; turn++) {
        int32_t waitMs = 100;
        VmdbOnPoll_LoopFor(&waitMs);
    }
    EXPECT_EQ(client.Get(command + "status"), "done");
    EXPECT_THAT(RunOnHost("/usr/bin/python3 " QEV_SOURCE_DIR "/monitor/boot/testing/readState.py " +
                          guest.Path("vm-Snapshot1.vmsn") + " | grep allocMap"),
                Optional(AllOf(HasSubstr("sata0:2 allocMapKbPerBit [] 64\n"),
                               HasSubstr("sata0:2 allocMapLength [] 64\n"))))
        << guest.Log();
    guest.PowerOff();
}

}  // namespace
