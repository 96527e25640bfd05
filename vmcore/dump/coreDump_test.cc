/*
 * Writes real core dumps of a small fake machine and examines them with readelf, gdb and plain
 * reads. The functions through which a dump reaches the host and the monitor are defined here and
 * serve pages from the map `machine`, where most pages are filled with their own number, so that a
 * value found in a dump tells which page it came from. The fixture enters a temporary directory,
 * since dumps go to the working directory, and sets up one virtual CPU. Tests change the globals
 * before they call CoreDump, and some make a page vanish or start a second dump during the first.
 */
#include "vmcore/dump/coreDump.h"

#include <elf.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <vector>

#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"
#include "qev/main/config/numVCPUs.h"
#include "qev/main/host/vmmonUser.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/dump/monitorPanic.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/monitorPageTables.h"
#include "vmcore/testing/fakeSharedArea.h"

using testing::HasSubstr;
using testing::Not;

namespace {

using Page = std::array<uint64_t, 512>;
std::map<uint64_t, Page> machine;  // locked pages, by number
uint64_t vanishing;                // unlocked after the first walk through all pages
bool failsAgain;                   // the process, while it writes a dump

constexpr DeviceOps deviceOps = {};
CPUIDSet processor = {.leaves = {}, .vendor = CPUID_VENDOR_AMD};

}  // namespace

const CPUIDSet* CPUID_GetHost() { return &processor; }
// kVMMonNoMPN is both the start and the end of a walk; in between, each call gives the next higher
// number. The page `vanishing` is erased only when a walk reaches the end, so the first walk still
// counts it and a later one doesn't. The default, 0, is no page of the map, and erasing it does
// nothing.
uint64_t VMMon_NextLockedMPN(uint64_t mpn) {
    const auto next = mpn == kVMMonNoMPN ? machine.begin() : machine.upper_bound(mpn);
    if (next != machine.end()) {
        return next->first;
    }
    machine.erase(vanishing);
    return kVMMonNoMPN;
}
bool VMMon_ReadPage(uint64_t mpn, void* buffer, const char** error) {
    const auto page = machine.find(mpn);
    *error = "not locked";
    if (page == machine.end()) {
        return false;
    }
    memcpy(buffer, &page->second, sizeof page->second);
    return true;
}
// A recognizable RBX for each virtual CPU: 0xb0b0 for the first, which gdb must later print from
// the notes of the dump.
uint64_t VMMon_GetMonitorContext(int vcpu, MonitorRegisterBlock* block) {
    *block = {};
    block->slots[5] = 0xb0b0 + static_cast<uint64_t>(vcpu);  // RBX
    return 0;
}
// Hands out `count` pages of ones, except that page 2 has the contents of 0x1002. The test with
// gdb reads pages 2 and 3 to see that each lands at its own address.
void Monitor_DumpPages(int, uint32_t count, MonitorPageWriter write, void* data) {
    // The first dump is still being written at this point, so a second one must be refused.
    if (failsAgain) {
        EXPECT_FALSE(CoreDump(nullptr, true));
    }
    Page ones;
    ones.fill(UINT64_MAX);
    for (uint32_t page = 0; page < count; page++) {
        EXPECT_TRUE(write(data, page == 2 ? &machine[0x1002] : &ones));
    }
}

namespace {

// Every test gets a new directory and 600 locked pages, and its globals are reset afterwards.
class CoreDumps : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_EQ(chdir(directory_.Path().c_str()), 0);
        vcpuSetFull = {};
        vcpuSetFull.words[0] = 1;
        fakeSharedArea::PowerOn(1);
        theMonitor = &monitor_;
        machine.clear();
        vanishing = 0;
        // Numbers 0x1000 to 0x1257.
        for (uint64_t mpn = 0x1000; mpn < 0x1000 + 600; mpn++) {
            machine[mpn].fill(mpn);
        }
    }
    void TearDown() override {
        // The directory is left before `directory_`, destroyed after this, goes away.
        ASSERT_EQ(chdir("/"), 0);
        theMonitor = nullptr;
        fakeSharedArea::PowerOff();
        vcpuSetFull = {};
        capturedLog.clear();
    }

    // Two ranges of the address space that virtual CPUs share: two pages and one.
    static void MapAddressSpace() {
        *SharedArea_GetPerVCPU<uint64_t>(0, "monASCR3") = 0x10 << 12;
        // Four levels of page tables, one page each, from the root at 0x10 down to 0x13. They are
        // zeroed first, as an entry without bit 0 maps nothing. They are in `machine` too and so
        // count as locked pages.
        for (uint64_t table = 0x10; table < 0x14; table++) {
            machine[table].fill(0);
        }
        // Bits 39 to 47 of the address select entry 34 here, and bits 30 to 38 select entry 0 in
        // the next table.
        machine[0x10][0x110000000000 >> 39 & 511] = 0x11 << 12 | 1;
        machine[0x11][0x110000000000 >> 30 & 511] = 0x12 << 12 | 1;
        machine[0x12][0] = 0x13 << 12 | 1;
        machine[0x12][1] = 0x14 << 12 | 0x81;  // a large page doesn't count
        // Entries 0 and 1 are neighbours and form the range of two pages at 0x110000000000; entry
        // 9 is the single page at 0x110000009000.
        machine[0x13][0] = 0x1005 << 12 | 1;
        machine[0x13][1] = 0x1006 << 12 | 1;
        machine[0x13][9] = 0x1007 << 12 | 1;
    }

    // The parentheses make the redirection cover the whole command, even one with its own pipes or
    // lists. Any exit status but 0 fails the test.
    std::string Run(const std::string& command) const {
        const std::string output = directory_.Path("output");
        EXPECT_EQ(std::system(("(" + command + ") >" + output + " 2>&1").c_str()), 0) << command;
        std::stringstream text;
        text << std::ifstream(output).rdbuf();
        return text.str();
    }
    // Unpacks a file and reads its program headers.
    std::vector<Elf64_Phdr> ProgramHeaders(const std::string& name) const {
        // gzip replaces the packed file with the unpacked one, so this works once for each dump.
        Run("gzip -d " + name + ".gz");
        std::ifstream file(name, std::ios::binary);
        Elf64_Ehdr header;
        Elf64_Shdr section;
        file.read(reinterpret_cast<char*>(&header), sizeof header);
        file.read(reinterpret_cast<char*>(&section), sizeof section);
        // With more program headers than the ELF header can count, or when it says 65535, the true
        // number is in sh_info of the first section header. The dump puts that header right behind
        // the ELF header, and the program headers at 128 behind both.
        std::vector<Elf64_Phdr> headers(section.sh_info);
        file.read(reinterpret_cast<char*>(headers.data()),
                  static_cast<std::streamsize>(headers.size() * sizeof headers[0]));
        // The last segment must end exactly where the file does, which catches missing as well as
        // surplus bytes.
        EXPECT_EQ(headers.back().p_offset + headers.back().p_filesz,
                  std::filesystem::file_size(name));
        return headers;
    }

    const TestDirectory directory_;
    Monitor monitor_{&deviceOps, 1};
};

TEST_F(CoreDumps, AreReadByReadelfAndGdb) {
    MapAddressSpace();
    std::string path;
    ASSERT_TRUE(CoreDump(&path, false)) << capturedLog;
    EXPECT_TRUE(std::filesystem::equivalent(path, "vmmcores.gz"));
    struct stat status;
    ASSERT_EQ(stat("vmmcores.gz", &status), 0);
    // A dump holds memory of the monitor, so only its owner may read it.
    EXPECT_EQ(status.st_mode & 0777, 0600);

    const std::vector<Elf64_Phdr> headers = ProgramHeaders("vmmcores");
    ASSERT_EQ(headers.size(), 4);
    EXPECT_EQ(headers[0].p_type, PT_NOTE);
    EXPECT_EQ(headers[1].p_type, 0x70031337);
    EXPECT_EQ(headers[2].p_type, 0x70070000);
    EXPECT_EQ(headers[2].p_filesz, 0x4002000);
    EXPECT_EQ(headers[3].p_type, 0x7cab005e);
    const std::string whole = Run("readelf -hln vmmcores");
    // readelf prints the 65535 of the ELF header and, in parentheses, the count from the section
    // header.
    EXPECT_THAT(whole, HasSubstr("65535 (4)"));
    EXPECT_THAT(whole, HasSubstr("NT_PRSTATUS"));
    EXPECT_THAT(whole, Not(HasSubstr("arning")));

    // The core file of a virtual CPU, with what it shares with the others behind it.
    Run("tail -c +" + std::to_string(headers[2].p_offset + 1) + " vmmcores >vcpu0");
    // The third segment is a complete core file of its own. tail counts bytes from 1, hence the 1
    // added to the offset.
    const std::string vcpu = Run("readelf -hln vcpu0");
    EXPECT_THAT(vcpu, HasSubstr("65535 (6)"));
    EXPECT_THAT(vcpu, Not(HasSubstr("arning")));
    if (std::system("gdb --version >/dev/null 2>&1") != 0) {
        GTEST_SKIP() << "no gdb";
    }
    const std::string debugger =
        Run("gdb -nx -batch -ex 'core-file vcpu0' -ex 'p/x $rbx'"
            " -ex 'x/1gx 0x110000001000' -ex 'x/1gx 0x110000009000'"
            " -ex 'x/1gx 0xfffffffffc002000' -ex 'x/1gx 0xfffffffffc003000'"
            " -ex 'x/1gx 0x80000080' -ex 'x/2gx 0x80001000'");
    EXPECT_THAT(debugger, HasSubstr("$1 = 0xb0b0"));
    EXPECT_THAT(debugger, HasSubstr("0x110000001000:\t0x0000000000001006"));
    EXPECT_THAT(debugger, HasSubstr("0x110000009000:\t0x0000000000001007"));
    EXPECT_THAT(debugger, HasSubstr("0xfffffffffc002000:\t0x0000000000001002"));
    EXPECT_THAT(debugger, HasSubstr("0xfffffffffc003000:\t0xffffffffffffffff"));
    // All locked pages but the three: 597 and four tables.
    EXPECT_THAT(debugger, HasSubstr("0x80000080:\t0x0000000000000259"));
    // The list of page numbers ascends, so the page tables, 0x10 and up, come before the pages
    // from 0x1000.
    EXPECT_THAT(debugger, HasSubstr("0x80001000:\t0x0000000000000010\t0x0000000000000011"));
}

TEST_F(CoreDumps, KeepTheirSizeWhenAPageVanishes) {
    // The first walk finds 600 pages, and after it 0x1003 is gone, so only 599 can be copied. The
    // headers already promise room for 600; ProgramHeaders checks that the file still has the
    // promised size.
    vanishing = 0x1003;
    ASSERT_TRUE(CoreDump(nullptr, false)) << capturedLog;
    EXPECT_THAT(capturedLog, HasSubstr("Coredump encountered underflow 600:599 \n"));
    ProgramHeaders("vmmcores");
}

TEST_F(CoreDumps, StayWholeWhenMoreFails) {
    failsAgain = true;
    EXPECT_TRUE(CoreDump(nullptr, false)) << capturedLog;
    failsAgain = false;
    EXPECT_EQ(ProgramHeaders("vmmcores").size(), 4);
}

TEST_F(CoreDumps, HoldTheGuestAfterAPanicThatItCaused) {
    vcpuContextPtrs[0]->cr0 = 0x11223344;
    vcpuContextPtrs[0]->nestedPageTable = 0x5566;
    *SharedArea_GetPerVCPU<uint64_t>(0, "svmPhysCurrentVMCB") = 0x1009000;
    // The guest's files need both this flag and a panic, the second argument below.
    monGuestDumpOnPanic = true;
    EXPECT_TRUE(CoreDump(nullptr, true));
    monGuestDumpOnPanic = false;
    Run("gzip -d debug.guest.gz debug.vmem.gz");
    ASSERT_EQ(std::filesystem::file_size("debug.guest"), 77 + 394 + 4096);
    std::ifstream file("debug.guest", std::ios::binary);
    const auto at = [&](std::streamoff offset) {
        uint64_t value = 0;
        file.seekg(offset);
        file.read(reinterpret_cast<char*>(&value), sizeof value);
        return value;
    };
    // `at` reads eight bytes, so the mask drops the field that follows a 32-bit one. Offset 9 is
    // the vendor, behind two words and a byte.
    EXPECT_EQ(at(0) & UINT32_MAX, 2);
    EXPECT_EQ(at(9) & UINT32_MAX, CPUID_VENDOR_AMD);
    EXPECT_EQ(at(77) & UINT32_MAX, 0x11223344);
    EXPECT_EQ(at(77 + 386), 0x5566);
    // The control structure's address, 0x1009000, names page 0x1009, whose first word is its own
    // number.
    EXPECT_EQ(at(77 + 394), 0x1009);
}

TEST_F(CoreDumps, RotateOldOnes) {
    // Five dumps in turn, each moved away before the next; three files may remain, and the name
    // vmmcores.gz must be free.
    for (int i = 0; i < 5; i++) {
        std::ofstream("vmmcores.gz") << i;
        CoreDump_RotateOld();
    }
    size_t files = 0;
    for ([[maybe_unused]] const auto& file : std::filesystem::directory_iterator(".")) {
        files++;
    }
    EXPECT_EQ(files, 3);
    EXPECT_FALSE(std::filesystem::exists("vmmcores.gz"));
}

// Outside the fixture, so theMonitor is null.
TEST(CoreDump, NeedsAMonitor) { EXPECT_FALSE(CoreDump(nullptr, true)); }

}  // namespace
