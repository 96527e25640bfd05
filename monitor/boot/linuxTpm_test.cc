// Debian's kernel and its driver for a TPM, which keeps its state when the machine is suspended,
// saved in a snapshot or fails to move.
#include <gmock/gmock.h>
#include <signal.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "devices/net/testing/privateNetwork.h"
#include "monitor/boot/testing/linuxGuest.h"

namespace {

using testing::HasSubstr;

// Only machines with UEFI firmware have a TPM. The BIOS does for the guest.
void MakeFirmware(const std::string& path) {
    constexpr size_t kSize = 2 << 20;
    const auto build = std::filesystem::path(QEV_BINARY).parent_path().parent_path();
    std::stringstream bios;
    bios << std::ifstream(build / "roms/BIOS.440.ROM", std::ios::binary).rdbuf();
    std::ofstream(path, std::ios::binary)
        << std::string(kSize - bios.str().size(), '\xFF') << bios.str();
}

class GuestWithTpm : public LinuxGuest {
  public:
    GuestWithTpm()
        : LinuxGuest(kOnAHCI +
                         "firmware = efi\nefi64.filename = efi.rom\nvtpm.present = TRUE\n"
                         // Only encrypted ones, too.
                         "dataFileKey = "
                         "\"type=key:cipher=AES-128:key=AAAAAAAAAAAAAAAAAAAAAA%3d%3d\"\n"
                         "signal.suspendOnHUP = TRUE\nmemsize = 256\n",
                     "tpm_tis.force=1 tpm_tis.interrupts=0") {
        MakeFirmware(Path("efi.rom"));
    }
    std::string Register(int number) {
        return Run("cat /sys/class/tpm/tpm0/pcr-sha256/" + std::to_string(number));
    }
    // Extends register 16 through the driver.
    void Extend() {
        EXPECT_EQ("8002000000130000000000000000\n", Run(R"(exec 3<>/dev/tpm0
printf '\200\002\0\0\0\101\0\0\001\202\0\0\0\020\0\0\0\011\100\0\0\011\0\0\0\0\0\0\0\0\001\0\013%32d' 1 >&3
head -c 14 <&3 | hexdump -v -e '/1 "%02x"'; echo)"));
    }
};

const std::string kUnused = std::string(64, '0') + "\n";

TEST(LinuxTpm, KeepsItsState) {
    SKIP_WITHOUT_LINUX();
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    if (!PrivateNetwork_Enter() || !PrivateNetwork_SetAddress("lo", "127.0.0.1", 8)) {
        GTEST_SKIP() << "needs a network namespace";
    }
    GuestWithTpm guest;
    ASSERT_TRUE(guest.Boot());
    EXPECT_THAT(guest.Ask("VTPM").value_or(""), HasSubstr("Virtual TPM"));  // the certificate
    const std::string firmware = guest.Register(0);
    EXPECT_NE(kUnused, firmware);
    EXPECT_EQ(kUnused, guest.Register(16));
    guest.Extend();
    const std::string once = guest.Register(16);
    EXPECT_NE(kUnused, once);

    kill(guest.Pid(), SIGHUP);
    ASSERT_EQ(0, guest.Wait());
    ASSERT_TRUE(guest.Start());
    EXPECT_EQ(once, guest.Register(16));

    EXPECT_TRUE(guest.Ask("Snapshot.Take displayName=a saveDeviceState=true lazy=true"));
    guest.Extend();
    const std::string twice = guest.Register(16);
    EXPECT_NE(once, twice);

    // The destination hangs up when it has everything.
    constexpr char kSpec[] =
        "'spec=migrationId = \"77\"\nsecret = \"77 of the test'\\''s migration\"\nsourceAddress = "
        "\"127.0.0.1\"\n"
        "destinationAddress = \"127.0.0.1\"\n'";
    FILE* const peer = popen("/usr/bin/python3 " QEV_SOURCE_DIR
                             "/monitor/boot/testing/migratePeer.py destination 77 RESTORE_START",
                             "r");
    char line[16];
    ASSERT_NE(nullptr, fgets(line, sizeof line, peer));
    EXPECT_TRUE(guest.Ask(std::string("Migrate.PrepareSource ") + kSpec));
    EXPECT_TRUE(guest.Ask("Migrate.MigrateSource dstwid=9 mid=77 2>&1 || true"));
    EXPECT_EQ(0, pclose(peer));
    EXPECT_EQ(twice, guest.Register(16));
    guest.Extend();

    EXPECT_TRUE(guest.Ask("PowerState.InitiatePowerOff opType=2 forRevert=true snapshotUid=1"));
    ASSERT_EQ(0, guest.Wait());
    ASSERT_TRUE(guest.Start());
    EXPECT_EQ(once, guest.Register(16));
    guest.Extend();
    EXPECT_EQ(twice, guest.Register(16));

    guest.Send("reboot\n");
    ASSERT_TRUE(guest.AwaitShell());
    EXPECT_EQ(firmware, guest.Register(0));
    EXPECT_EQ(kUnused, guest.Register(16));
    guest.PowerOff();
}

}  // namespace
