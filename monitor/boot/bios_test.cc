// The BIOS under boot loaders that we didn't write.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <random>

#include "monitor/boot/testing/realMachine.h"

namespace {

using testing::HasSubstr;

constexpr char kGRUB[] = "/usr/lib/grub/i386-pc";
constexpr char kGRUBModules[] = "biosdisk echo hashsum gcry_sha1 loadenv lsmmap halt reboot read";
constexpr char kPrompt[] = "grub> ";

// Sectors of the test's disk, behind GRUB.
constexpr char kRandomSectors[] = "1000+700";
constexpr char kEnvironmentSectors[] = "1800+2";

// A raw disk of 2 MiB on which GRUB, finding no file system, offers its own prompt.
bool MakeGRUBDisk(RealMachine& machine, const std::string& name) {
    std::string random(700 * 512, 0);
    std::ranges::generate(random, std::minstd_rand(1));
    std::ofstream(machine.Path("random")) << random;
    return RunOnHost("cd " + machine.Path("") + " && grub-mkimage -O i386-pc -p / -o core " +
                     kGRUBModules + " && cat " + kGRUB + "/boot.img core >raw" +
                     " && grub-editenv env create" +
                     " && dd if=random of=raw seek=1000 conv=notrunc" +
                     " && dd if=env of=raw seek=1800 conv=notrunc && truncate -s 2M raw") &&
           machine.MakeDisk(name, 2, machine.Path("raw"));
}

std::string Ask(RealMachine& machine, const std::string& command) {
    machine.Send(command + "\r");
    return machine.Expect(kPrompt).value_or("");
}

std::string Disk(const std::string& place) {
    return place + ".present = TRUE\n" + place + ".fileName = boot.vuvu\n";
}

const std::string kOnAHCI = "sata0.present = TRUE\n" + Disk("sata0:0");

struct DiskCase {
    const char* name;
    std::string settings;
};

const DiskCase kDisks[] = {
    {"AHCI", kOnAHCI},
    {"AHCIBehindABridge",
     "pciBridge0.present = TRUE\nsata1.present = TRUE\n"
     "sata1.pciSlotNumber = 35\n" +
         Disk("sata1:7")},
};

class BIOSDisk : public testing::TestWithParam<DiskCase> {};

TEST_P(BIOSDisk, ReadsAndWritesAlsoAfterAReset) {
    RealMachine machine("memsize = 16\n" + GetParam().settings);
    ASSERT_TRUE(MakeGRUBDisk(machine, "boot.vuvu"));
    const std::string sum = RunOnHost("sha1sum " + machine.Path("random"))->substr(0, 40);
    ASSERT_TRUE(machine.Start() && machine.Expect(kPrompt));
    EXPECT_THAT(Ask(machine, std::string("sha1sum (hd0)") + kRandomSectors), HasSubstr(sum));
    Ask(machine, "set word=written");
    Ask(machine, std::string("save_env -f (hd0)") + kEnvironmentSectors + " word");

    machine.Send("reboot\r");
    ASSERT_TRUE(machine.Expect(kPrompt));
    EXPECT_THAT(Ask(machine, std::string("list_env -f (hd0)") + kEnvironmentSectors),
                HasSubstr("\nword=written"));
    machine.Send("halt\r");
    EXPECT_EQ(0, machine.Wait());
}

INSTANTIATE_TEST_SUITE_P(Drives, BIOSDisk, testing::ValuesIn(kDisks),
                         [](const auto& row) { return row.param.name; });

TEST(BIOS, MapsMemory) {
    const struct {
        const char* settings;
        const char* lastRAM;
    } kCases[] = {
        {"memsize = 16", "base_addr = 0x100000, length = 0xe"},
        {"memsize = 4096", "base_addr = 0x100000000, length = 0x40000000, available RAM"},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.settings);
        RealMachine machine(kOnAHCI + row.settings);
        ASSERT_TRUE(MakeGRUBDisk(machine, "boot.vuvu"));
        ASSERT_TRUE(machine.Start() && machine.Expect(kPrompt));
        const std::string map = Ask(machine, "lsmmap");
        EXPECT_THAT(map, HasSubstr("base_addr = 0x0, length = 0x9fc00, available RAM"));
        EXPECT_THAT(map, HasSubstr("base_addr = 0xf0000000, length = 0x10000000, reserved RAM"));
        EXPECT_THAT(map, HasSubstr(row.lastRAM));
    }
}

TEST(BIOS, BootsWhatTheMachinesFileAllowsInItsOrder) {
    const std::string disks =
        "memsize = 16\nsata0.present = TRUE\nsata0:0.present = TRUE\n"
        "sata0:0.fileName = empty.vuvu\n" +
        Disk("sata0:3");
    const struct {
        const char* settings;
        const char* root;  // null: nothing boots
    } kCases[] = {
        {"", "root=hd1"},
        {"bios.hddOrder = sata0:3", "root=hd0"},
        {"bios.bootDeviceClasses = deny:hd", nullptr},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.settings);
        RealMachine machine(disks + row.settings);
        ASSERT_TRUE(MakeGRUBDisk(machine, "boot.vuvu") && machine.MakeDisk("empty.vuvu", 2));
        ASSERT_TRUE(machine.Start());
        if (row.root != nullptr) {
            ASSERT_TRUE(machine.Expect(kPrompt));
            EXPECT_THAT(Ask(machine, "set"), HasSubstr(row.root));
        } else {
            ASSERT_TRUE(machine.Expect("No drive can boot."));
            machine.Send(" ");
            EXPECT_TRUE(machine.Expect("No drive can boot."));
        }
    }
}

}  // namespace
