// Names of the host's system, on hosts that this test makes up.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/utsname.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <map>

#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/process.h"
#include "lib/misc/posix.h"

static std::string lsbRelease;                    // what the command prints
static std::map<std::string, std::string> files;  // by path
static std::string systemName = "Linux";

int uname(struct utsname* system) noexcept {
    strcpy(system->sysname, systemName.c_str());
    strcpy(system->release, "5.4.0-42-generic");
    strcpy(system->machine, "x86_64");
    return 0;
}

FILE* Posix_Popen(const std::string& command, const char* mode) {
    EXPECT_EQ(command, "/usr/bin/lsb_release -sd 2>/dev/null");
    return popen(("printf '%s' '" + lsbRelease + "'").c_str(), mode);
}

int Posix_Open(const std::string& path, int, mode_t) {
    const auto file = files.find(path);
    if (file == files.end()) {
        errno = ENOENT;
        return -1;
    }
    const int fd = memfd_create("release", MFD_CLOEXEC);
    EXPECT_EQ(write(fd, file->second.data(), file->second.size()),
              static_cast<ssize_t>(file->second.size()));
    lseek(fd, 0, SEEK_SET);
    return fd;
}

extern std::atomic<bool> HostinfoOSNameCacheValid;

namespace {

std::string ShortName() {
    HostinfoOSNameCacheValid = false;
    return Hostinfo_OSShortName().value_or("none");
}

TEST(HostinfoOS, KernelVersion) {
    const int numbers[] = {5, 4, 0, 42, 0};
    for (unsigned i = 0; i < 5; i++) {
        EXPECT_EQ(Hostinfo_OSVersion(i), numbers[i]);
    }
    EXPECT_STREQ(Hostinfo_OSVersionString(), "5.4.0-42-generic");
    EXPECT_EQ(Hostinfo_KernelWordSize(), 64);
}

TEST(HostinfoOS, NamesDistributions) {
    const struct {
        const char* description;
        const char* shortName;
    } cases[] = {
        {"Ubuntu 18.04.3 LTS\n", "ubuntu-64"},
        {"\"Arch Linux\"\n", "Arch-64"},
        {"Red Hat Enterprise Linux Server release 7.6 (Maipo)", "rhel7-64"},
        {"Red Hat Enterprise Linux", "rhel-64"},
        {"Red Hat Linux 9", "redhat-64"},
        {"openSUSE Leap 15.1", "opensuse-64"},
        {"SUSE Linux Enterprise Server 12 SP5", "sles12-64"},
        {"SUSE Linux Enterprise Server for SAP Applications 12", "sles12-64"},
        {"SUSE Linux Enterprise Desktop 15", "sles15-64"},
        {"SUSE Linux Enterprise Micro", "sles-64"},
        {"SuSE Linux 9", "suse-64"},
        {"Novell Linux Desktop 9 (SuSE)", "nld9-64"},
        {"Amazon Linux 2023", "amazonlinux2023-64"},
        {"Amazon Linux AMI release 2018.03", "amazonlinux2-64"},
        {"Asianux Server 7 SP3", "asianux7-64"},
        {"CentOS release 6.10 (Final)", "centos6-64"},
        {"CentOS Linux release 7.6.1810 (Core)", "centos7-64"},
        {"CentOS Linux release 8.7.2111", "centos8-64"},
        {"CentOS Stream release 9", "centos-64"},
        {"Oracle Linux Server release 8.5", "oraclelinux8-64"},
        {"Debian GNU/Linux 8.11 (jessie)", "debian8-64"},
        {"Debian GNU/Linux 10.4 (buster)", "debian10-64"},
        {"Debian GNU/Linux 12 (bookworm)", "other4xlinux-64"},
        {"Fedora release 38", "Fedora-64"},
        {"Something else", "other4xlinux-64"},
    };
    for (const auto& c : cases) {
        lsbRelease = c.description;
        EXPECT_EQ(ShortName(), c.shortName) << c.description;
    }
}

TEST(HostinfoOS, ReadsReleaseFiles) {
    lsbRelease = "";
    files = {{"/etc/os-release", "NAME=\"Arch\"\nPRETTY_NAME=\"Arch Linux\"\nID=arch\n"}};
    EXPECT_EQ(ShortName(), "Arch-64");
    EXPECT_EQ(Hostinfo_OSFullName(), "Linux 5.4.0-42-generic Arch Linux ");

    lsbRelease = "not asked";
    files = {{"/etc/os-release", "PRETTY_NAME=\"Ubuntu 22.04.3 LTS\"\nVERSION_ID=1\nID=ubuntu\n"}};
    EXPECT_EQ(ShortName(), "ubuntu-64");
    EXPECT_EQ(Hostinfo_OSFullName(), "Linux 5.4.0-42-generic Ubuntu 22.04.3 LTS");
    lsbRelease = "";

    files["/etc/os-release"] = "NAME=\"Arch\"\nPRETTY_NAME=\"Arch Linux\"\nID=arch\n";
    files["/etc/lsb-release"] =
        "DISTRIB_ID=Ubuntu\nDISTRIB_RELEASE=20.04\n"
        "DISTRIB_DESCRIPTION=\"Ubuntu 20.04 LTS\"\n";
    EXPECT_EQ(ShortName(), "ubuntu-64");
    EXPECT_EQ(Hostinfo_OSFullName(), "Linux 5.4.0-42-generic Ubuntu 20.04 Ubuntu 20.04 LTS ");

    files["/etc/fedora-release"] = "Fedora release 38";  // no newline at its end
    EXPECT_EQ(ShortName(), "Fedora-64");
    EXPECT_EQ(Hostinfo_OSFullName(), "Linux 5.4.0-42-generic Fedora release 38");

    files = {{"/etc/arch-release", ""}, {"/etc/debian_version", std::string(1024, 'x')}};
    EXPECT_EQ(ShortName(), "other4xlinux-64");
    EXPECT_EQ(Hostinfo_OSFullName(), "Linux 5.4.0-42-generic Other Linux 5.4 kernel");
}

TEST(HostinfoOS, KeepsTheFirstAnswer) {
    lsbRelease = "Ubuntu";
    EXPECT_EQ(ShortName(), "ubuntu-64");
    lsbRelease = "Fedora";
    EXPECT_TRUE(HostinfoOSData());
    EXPECT_EQ(Hostinfo_OSShortName(), "ubuntu-64");
}

TEST(HostinfoOS, RefusesWhatItCantName) {
    lsbRelease = std::string(600, 'x');
    EXPECT_EQ(ShortName(), "none");
    systemName = "Plan 9";
    EXPECT_EQ(ShortName(), "none");
    systemName = "FreeBSD";
    EXPECT_EQ(ShortName(), "freeBSD-64");
    systemName = "Linux";
}

}  // namespace
