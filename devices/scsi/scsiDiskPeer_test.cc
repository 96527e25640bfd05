// A SCSI disk as the conformance tests of libiscsi find it.
#include "devices/scsi/testing/iscsiTarget.h"
#include "devices/scsi/testing/storageGuest.h"
#include "monitor/boot/testing/realMachine.h"

namespace {

using namespace storageGuest;
using testing::IsSubsetOf;

// The tests that don't pass, from a report like "  Test: BeyondEol ...passed".
std::vector<std::string> FindFailures(std::string_view report) {
    constexpr std::string_view kTest = "  Test: ";
    std::vector<std::string> failures;
    size_t start = report.find(kTest);
    while (start != std::string_view::npos) {
        start += kTest.size();
        const size_t end = report.find(kTest, start);
        const std::string_view test = report.substr(start, end - start);
        if (test.find("FAILED") != std::string_view::npos) {
            failures.emplace_back(test.substr(0, test.find(' ')));
        }
        start = end;
    }
    return failures;
}

class SCSIDiskPeer : public Guest {};

TEST_F(SCSIDiskPeer, ConformsToTheStandard) {
    if (!RunOnHost("command -v iscsi-test-cu")) {
        GTEST_SKIP() << "The host lacks iscsi-test-cu (libiscsi-bin).";
    }
    // Ours is a SCSI-2 disk. There, bits that ask for protection information name the logical unit,
    // and INQUIRY has one byte for the length that "Standard" gives in two. FUA is honoured, though
    // it isn't announced.
    const std::pair<const char*, std::vector<std::string>> suites[] = {
        {"Inquiry", {"Standard", "BlockLimits"}},
        {"Mandatory", {}},
        {"ModeSense6", {"Control-SWP"}},  // its page can't be changed
        {"ReadCapacity10", {}},
        {"ReadCapacity16", {}},
        {"Read6", {}},
        {"Read10", {"ReadProtect", "DpoFua"}},
        {"Read12", {"ReadProtect", "DpoFua"}},
        {"Read16", {"ReadProtect", "DpoFua"}},
        {"TestUnitReady", {}},
        {"Write10", {"WriteProtect", "DpoFua"}},
        {"Write12", {"WriteProtect", "DpoFua"}},
        {"Write16", {"WriteProtect", "DpoFua"}},
    };
    constexpr uint64_t kSmall = 1 << 16;        // some tests need as many sectors
    constexpr uint64_t kLarge = 5'000'000'000;  // more than READ CAPACITY(10) can tell
    ASSERT_EQ(DiskLib_Create({.path = Path("large.vuvu"),
                              .capacity = kLarge,
                              .layout = DiskLibSplitFlat{},
                              .adapterType = DISKLIB_ADAPTER_LSILOGIC}),
              DISKLIB_SUCCESS);
    Start("scsi0.present = TRUE\nscsi0.virtualDev = lsilogic\ndisk.EnableUUID = TRUE\n" +
          Disk("scsi0:0", kSmall) + "scsi0:1.present = TRUE\nscsi0:1.fileName = \"" +
          Path("large.vuvu") + "\"\n");
    Locked([&] {
        for (const char* name : {"scsi0:0", "scsi0:1"}) {
            Initiator disk(name);
            ISCSITarget target(&disk);
            for (const auto& [suite, exceptions] : suites) {
                const std::string report =
                    target.Serve(std::string("iscsi-test-cu --dataloss --test=SCSI.") + suite);
                EXPECT_THAT(report, testing::HasSubstr("Test: ")) << name << suite;
                EXPECT_THAT(FindFailures(report), IsSubsetOf(exceptions))
                    << name << suite << report;
            }
        }
    });
}

}  // namespace
