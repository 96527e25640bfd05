// Debian's kernel on the platform: what it finds, and that it has nothing to complain of.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <ctime>
#include <filesystem>
#include <fstream>

#include "monitor/boot/testing/linuxGuest.h"
#include "vmmon/engine.h"

namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;

// The tables as the guest got them, through the tools of those who define them.
void CheckFirmwareTables(LinuxGuest& guest) {
    // Run returns text, so the archive comes as base64. The pattern [A-Z]* passes over the
    // lowercase subdirectories, on which cp would fail and so end the chain before tar.
    std::ofstream(guest.Path("tables.64")) << guest.Run(
        "mkdir /tmp/t && cd /tmp/t && cp /sys/firmware/acpi/tables/[A-Z]* "
        "/sys/firmware/dmi/tables/* ."
        " && tar cz . | base64");
    const std::string there = "cd " + guest.Path("") + " && ";
    // Leaves only this function when it fails; the test that called it goes on.
    ASSERT_TRUE(RunOnHost(there + "base64 -d tables.64 | tar xz --no-same-permissions"));
    // The SSDT may refer to names that the DSDT defines, which iasl gets with -e; the other tables
    // are read alone. The pattern is sought in iasl's output and in the listings that cat adds.
    EXPECT_THAT(
        RunOnHost(there + "iasl -e DSDT -d SSDT && iasl -d FACP APIC HPET MCFG SRAT && cat *.dsl")
            .value_or(""),
        Not(ContainsRegex("Incorrect checksum|\\*\\*\\*\\* |Error|Warning")));
    // A dump has the entry point first, which names offset 32 as the table's place.
    EXPECT_THAT(RunOnHost(there + R"sh(python3 -c "
entry = bytearray(open('smbios_entry_point', 'rb').read().ljust(32, b'\0'))
entry[21] = (entry[21] + sum(entry[24:28]) - 32) % 256
entry[24:28] = (32).to_bytes(4, 'little')
open('dump', 'wb').write(entry + open('DMI', 'rb').read())" && dmidecode --from-dump dump)sh")
                    .value_or(""),
                AllOf(HasSubstr("Serial Number: Zorvan-"),
                      HasSubstr("systemd-suspend-then-hibernate.service"),  // the last OEM string
                      HasSubstr("End Of Table")));
}

// Checks the machine under ACPI first, then boots it twice more: without ACPI, and with it again.
// Each boot has to find all four processors.
TEST(LinuxPlatform, FindsAllOfALargeMachineAndRebootsIt) {
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(LinuxGuest::kOnAHCI + R"(
numvcpus = 4
memsize = 4608
mem.hotadd = TRUE
vcpu.hotadd = TRUE
hpet0.present = TRUE
rtc.diffFromUTC = 0
chipset.useAcpiBattery = TRUE
)");
    // A small copy of the layout of /sys, with one battery. The option battery.configDir below
    // points the machine to it, so the result doesn't depend on the host's own battery.
    const std::string battery = guest.Path("class/power_supply/BAT0");
    std::filesystem::create_directories(battery);
    std::ofstream(battery + "/type") << "Battery\n";
    std::ofstream(battery + "/uevent")
        << "POWER_SUPPLY_PRESENT=1\nPOWER_SUPPLY_STATUS=Discharging\n"
           "POWER_SUPPLY_ENERGY_FULL=50000000\nPOWER_SUPPLY_ENERGY_NOW=30000000\n";
    ASSERT_TRUE(guest.Start({"-s", "battery.configDir=" + guest.Path("")}) && guest.AwaitShell());
    EXPECT_EQ("4\n", guest.Run("nproc"));
    // The range holds 0x60000000 bytes, or 1536 MB. Of the 4608 MB, 3072 MB are thus below 4 GB,
    // and the rest has been moved above the gap for devices.
    EXPECT_THAT(guest.Run("grep 'System RAM' /proc/iomem"), HasSubstr("100000000-15fffffff"));
    // The clock has no offset from UTC, as set above. Output that isn't a number gives 0, which is
    // far from the host's time and fails.
    EXPECT_NEAR(time(nullptr), atol(guest.Run("date +%s").c_str()), 30);
    EXPECT_THAT(guest.Run("cat /sys/devices/system/clocksource/*/available_clocksource"),
                AllOf(HasSubstr("hpet"), HasSubstr("acpi_pm")));
    EXPECT_THAT(guest.Run("grep ahci /proc/interrupts"), HasSubstr("MSI"));
    // 30000000 of 50000000 is 60 percent. The guest has its own name for the battery, BAT1,
    // whatever the directory on the host is called.
    EXPECT_EQ("60\nDischarging\n", guest.Run("modprobe battery; cd /sys/class/power_supply/BAT1; "
                                             "cat capacity status"));
    CheckFirmwareTables(guest);
    // Must come before the reboot, since the next kernel begins with an empty log.
    guest.ExpectCleanLog();

    // Without ACPI, it knows the machine by the multiprocessor table.
    const std::string sum = guest.Run("head -c 3000000 /dev/urandom >kept; md5sum kept");
    // The & stands for the text that was found, so " quiet" becomes " acpi=off quiet". It counts
    // from the next boot on.
    guest.Run("sed -i 's/ quiet/ acpi=off&/' /boot/grub/grub.cfg");
    guest.Send("reboot\n");
    ASSERT_TRUE(guest.AwaitShell());
    // The file has to come back from the disk, as the guest's memory doesn't outlast the reboot.
    EXPECT_EQ(sum, guest.Run("md5sum kept"));
    EXPECT_EQ("4\n", guest.Run("nproc"));
    // The timer has to come through pin 2 of the I/O APIC, which the kernel can't learn from ACPI
    // in this boot.
    EXPECT_THAT(guest.Run("cat /proc/interrupts"), ContainsRegex("IO-APIC +2-edge +timer"));

    guest.Run("sed -i 's/ acpi=off//' /boot/grub/grub.cfg");
    guest.Send("reboot\n");
    ASSERT_TRUE(guest.AwaitShell());
    EXPECT_EQ("4\n", guest.Run("nproc"));
    guest.ExpectCleanLog();
    guest.PowerOff();
}

// Has a management client change the machine, which is suspended and resumed for it.
bool Change(LinuxGuest& guest, const std::string& operation) {
    // An operation may succeed and print nothing, so what counts is that there is a result, not
    // what it says.
    return RunOnHost("/usr/bin/python3 " QEV_SOURCE_DIR "/examples/client.py " +
                     guest.Path("vm.qev") + " " + operation)
        .has_value();
}

TEST(LinuxPlatform, TakesProcessorsAndMemoryThatAreAdded) {
    SKIP_WITHOUT_LINUX();
    // Asks the same interpreter that Change uses: another python3 in the path might have other
    // modules.
    if (geteuid() != 0 || system("/usr/bin/python3 -c 'import google.protobuf' 2>/dev/null && "
                                 "which protoc >/dev/null") != 0) {
        GTEST_SKIP() << "needs root, python3-protobuf and protobuf-compiler";
    }
    LinuxGuest guest(LinuxGuest::kOnAHCI +
                     "numvcpus = 1\nvcpu.hotadd = TRUE\nmemsize = 512\nmem.hotadd = TRUE\n");
    ASSERT_TRUE(guest.Boot());
    const std::string sum = guest.Run("head -c 3000000 /dev/urandom >/tmp/kept; md5sum /tmp/kept");
    ASSERT_TRUE(Change(guest, "Chipset.SetVCpuCount vcpuCount=2"));
    // Waits up to 60 seconds for the processor, then turns it on unless the guest has already done
    // so. If it never appears, nproc says 1 and the check fails.
    EXPECT_EQ("2\n", guest.Run("cd /sys/devices/system/cpu; for i in $(seq 60); do "
                               "[ -d cpu1 ] && break; sleep 1; done; "
                               "grep -q 1 cpu1/online || echo 1 >cpu1/online; nproc"));
    // grep -c prints 0 but fails when nothing matches; the final true makes the command succeed
    // all the same.
    EXPECT_EQ("0\n", guest.Run("dmesg | grep -c 'TSC warp'; true"));  // between the two
    ASSERT_TRUE(Change(guest, "Chipset.SetMemSize memorySize=1024"));
    // Memory comes in blocks of 128 MB: blocks 0 to 3 are the first 512 MB, and 4 to 7 the added
    // ones. The last is awaited, and each is put online if it isn't yet.
    EXPECT_EQ(
        "online\n",
        guest.Run("cd /sys/devices/system/memory; for i in $(seq 60); do "
                  "[ -d memory7 ] && break; sleep 1; done; for i in memory[4-7]; do "
                  "grep -q online $i/state || echo online >$i/state; done; cat memory7/state"));
    // MemTotal is in kB, so this compares MB. It leaves out what the kernel keeps for itself,
    // hence 800 and not 1024; the first 512 MB alone could never reach it.
    EXPECT_GT(atoi(guest.Run("awk '/MemTotal/ { print $2 / 1024 }' /proc/meminfo").c_str()), 800);
    // The file was made before both changes, so it shows that neither the guest's memory nor its
    // disk suffered from them.
    EXPECT_EQ(sum, guest.Run("md5sum /tmp/kept"));
    guest.ExpectCleanLog();

    // A client presses the power key, which the guest's own service obeys.
    guest.Run(
        "modprobe evdev; mkdir -p /etc/acpi/PWRF && cd /etc/acpi/PWRF && "
        "printf '#!/bin/sh\\npoweroff\\n' >00000080 && chmod +x 00000080 && acpid -l /dev/null");
    EXPECT_TRUE(guest.Ask("--shut-down"));
    // The script for the power key runs poweroff, so the machine ends by itself and no PowerOff is
    // needed.
    EXPECT_EQ(guest.Wait(), 0);
}

TEST(LinuxPlatform, BootsOnTheHostsKVM) {
    if (!VMMonEngine_IsKVMAvailable()) {
        GTEST_SKIP() << "no KVM";
    }
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(LinuxGuest::kOnAHCI + "memsize = 256\n");
    ASSERT_TRUE(guest.Start({"-s", "monitor.virtual_exec=hardware"}) && guest.AwaitShell());
    // Only pages that are already written can be dropped, hence the sync. After that, cat has to
    // read the file from the disk and not from memory.
    EXPECT_EQ("written\n",
              guest.Run("echo written >f; sync; echo 3 >/proc/sys/vm/drop_caches; cat f"));
    guest.PowerOff();
}

}  // namespace
