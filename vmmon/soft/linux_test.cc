// Debian's kernel on the bare engine, from its entry to a shell, and a memory test that starts the
// same way.
#include <gmock/gmock.h>

#include "vmmon/testing/bareLinux.h"

namespace {

using soft::Vendor;
using testing::HasSubstr;
using testing::Not;

constexpr std::chrono::seconds kLimit{400};  // generous: other tests share the host
// An emulated host, where the software processor is one inside another.
constexpr std::chrono::seconds kLimitBesideKVM{800};

// Pipes between processors, integer and vector code, and floating point with its printing.
constexpr char kScript[] = R"sh(
for job in 1 2 3 4; do seq 1 5000 | gzip | gunzip | sha256sum >sum$job & done; wait
echo "sums: $(cat sum? | uniq -c | xargs)"
awk 'BEGIN { root = 1; pi = 2; for (i = 40; i > 0; i--) { root = (root + 2 / root) / 2
                 pi = 2 + pi * i / (2 * i + 1) }
             printf "floats: %.9f %.9f\n", pi, root }'
echo "processors: $(nproc) $(grep -m1 vendor_id /proc/cpuinfo | cut -d' ' -f2)"
echo "The shell is done."
)sh";

struct Boot {
    const char* name;
    int numVCPUs;
    Vendor vendor;
    BareEngine other;  // on which the middle of the boot runs
};

class Linux : public testing::TestWithParam<Boot> {};

TEST_P(Linux, ReachesAShellThoughItMovesToOtherMachines) {
    const Boot& boot = GetParam();
    if (!BareEngine_IsAvailable(boot.other)) {
        GTEST_SKIP() << "no KVM";
    }
    std::string reason;
    const std::optional<BareLinuxFiles> files = BareLinux_Fetch("linux-image-cloud-amd64", &reason);
    if (!files) {
        GTEST_SKIP() << reason;
    }
    const std::chrono::seconds limit =
        boot.other == BareEngine::HostsKVM ? kLimitBesideKVM : kLimit;
    BareLinux guest({.memoryBytes = BareLinux::kKernelMemoryBytes,
                     .numVCPUs = boot.numVCPUs,
                     .vendor = boot.vendor},
                    *files, "cryptomgr.notests", kScript);
    ASSERT_TRUE(guest.RunUntil("smp: Brought up", limit)) << guest.Console();
    guest.MoveTo(boot.other);
    ASSERT_TRUE(guest.RunUntil("Run /init", limit)) << guest.Console();
    guest.MoveTo(BareEngine::Software);
    ASSERT_TRUE(guest.RunUntil("The shell is done.", limit)) << guest.Console();

    const std::string& console = guest.Console();
    EXPECT_THAT(
        console,
        HasSubstr("sums: 4 23f90f8b2c3a4b5f3b5e156339994afd5c2718b378aca6f0e17111f80a70d4ec"));
    EXPECT_THAT(console, HasSubstr("floats: 3.141592654 1.414213562"));
    EXPECT_THAT(console,
                HasSubstr("processors: " + std::to_string(boot.numVCPUs) +
                          (boot.vendor == Vendor::Intel ? " GenuineIntel" : " AuthenticAMD")));
    if (boot.other == BareEngine::Software) {
        EXPECT_THAT(console, Not(HasSubstr("Call Trace:")));
    }
}

INSTANTIATE_TEST_SUITE_P(, Linux,
                         testing::Values(Boot{"OneAMD", 1, Vendor::AMD, BareEngine::Software},
                                         Boot{"OneIntel", 1, Vendor::Intel, BareEngine::Software},
                                         Boot{"FourAMD", 4, Vendor::AMD, BareEngine::Software},
                                         Boot{"FourIntel", 4, Vendor::Intel, BareEngine::Software},
                                         Boot{"HostsKVM", 1, soft::HostVendor(),
                                              BareEngine::HostsKVM}),
                         [](const auto& info) { return info.param.name; });

// It brings paging of its own, and x87 code, in a build of 32 bits as well.
TEST(MemoryTest, FindsNoErrors) {
    for (const std::string name : {"memtest86+ia32.bin", "memtest86+x64.bin"}) {
        std::string reason;
        const std::optional<std::string> image =
            BareLinux_FetchFile("memtest86+", "boot/" + name, name, &reason);
        if (!image) {
            GTEST_SKIP() << reason;
        }
        BareLinux guest({.memoryBytes = 6 << 20}, {.kernel = *image},
                        "console=ttyS0,115200 keyboard=legacy nobench nopause nosm", "");
        // Its screen only shows some of the tests, but one of those with patterns stays.
        ASSERT_TRUE(guest.RunUntil(" pattern", kLimit)) << name << guest.Console();
        EXPECT_THAT(guest.Console(), HasSubstr("Errors: 0")) << name;
        EXPECT_THAT(guest.Console(), Not(HasSubstr("Failed"))) << name;
    }
}

}  // namespace
