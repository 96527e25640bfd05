// What scripts see of the guest. Its memory is real, and its registers are the test's.
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "lib/vprobe/testing/scriptTest.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/testing/guestMemoryTest.h"

namespace {

using scriptTest::RunBody;
using scriptTest::RunScript;

constexpr uint32_t kPaging = 0x80000001;  // CR0: PG and PE
constexpr uint32_t kPAE = 0x20;           // CR4
constexpr uint64_t kLongMode = 0x500;     // EFER: LME and LMA

// Runs scripts against guest memory while the test's thread can play virtual CPU 0. SetUp marks
// the machine as running, as VpEnvRead refuses to read otherwise.
class ProbedGuest : public guestMemoryTest::GuestMemory {
  protected:
    void SetUp() override {
        GuestMemory::SetUp();
        theCurrentVM->runState = VM_RUNNING;
        engine_ = std::make_unique<scriptTest::Engine>();
    }
    void TearDown() override {
        // Later tests begin by checking the errors of a thread without a virtual CPU, so the
        // number must not stay set.
        QEV_SetCurrentVCPU(-1);
        engine_.reset();
        GuestMemory::TearDown();
    }
    static VCPUContext& Registers() { return *vcpuContextPtrs[0]; }
    static void Write(uint64_t address, const void* bytes, size_t length) {
        PhysMem_Write(address, bytes, length, 0, PHYSMEM_REQUESTER_CPU);
    }
    static void Write(uint64_t address, uint64_t word) { Write(address, &word, sizeof word); }
    static std::string Error(const std::string& text) { return "VProbe QEV error: " + text + "\n"; }

  private:
    std::unique_ptr<scriptTest::Engine> engine_;
};

TEST_F(ProbedGuest, PhysicalMemory) {
    // The bytes of 55667788 end one page and those of 11223344 begin the next, so both pieces of a
    // physical read are needed.
    Write(0x1ffc, 0x1122334455667788);  // across a page's end
    Write(0x3000, "text", 5);
    EXPECT_EQ(RunBody("(printf \"%x\" (getguestphys 0x1ffc))"), "1122334455667788");
    EXPECT_EQ(
        RunScript("(defstring s) (vprobe Disk_IOStart (getguestphysstr s 3 0x3000) (logstr s))"),
        "tex");
    // No memory: beyond all addresses, and at the end of what there is.
    EXPECT_EQ(RunBody("(logint (getguestphys 0xFFFFFFFFFFFF))"), "-1");
    EXPECT_EQ(RunBody("(logint (getguestphys 0xFFFFFFFFFFFFFFFC))"), "-1");
    // The first four bytes exist and the last four don't, yet the whole value reads as ones.
    EXPECT_EQ(RunBody("(logint (getguestphys 0x3ffffc))"), "-1");

    theCurrentVM->runState = VM_STOPPED;
    EXPECT_EQ(RunBody("(getguestphys 0)"),
              Error("GuestMemReadError in Disk_IOStart: getguestphys: the VM is not running"));
}

TEST_F(ProbedGuest, LinearMemoryAndStack) {
    EXPECT_EQ(RunBody("(getguest 0)"), Error("BuiltinDomainError in Disk_IOStart: getguest is not "
                                             "available on a non-vcpu qev thread"));
    QEV_SetCurrentVCPU(0);
    // One large page, at 1 GB, shows the first 2 MB.
    constexpr uint64_t kStart = 0x40000000;
    // The walk for 0x40000000 takes entry 0 at 0x10000, entry 1 at 0x11000 and entry 0 at 0x12000.
    // The low bits 3 mean present and writable, and 0x80 makes the last entry a 2 MB page at
    // physical 0. So 0x40005000 leads to 0x5000.
    Write(0x10000, 0x11003);
    Write(0x11008, 0x12003);
    Write(0x12000, 0x83);
    Registers().cr0 = kPaging;
    Registers().cr3 = 0x10000;
    Registers().cr4 = kPAE;
    Registers().efer = kLongMode;
    Registers().codeSize = 8;
    Write(0x5000, 0x1234);
    EXPECT_EQ(RunBody("(printf \"%x\" (getguest 0x40005000))"), "1234");
    // Below 1 GB the walk needs entry 0 at 0x11000, which the test doesn't fill in.
    EXPECT_EQ(RunBody("(getguest 0x5000)"),
              Error("GuestMemReadError in Disk_IOStart: getguest: invalid address 0x5000"));

    // Two functions keep frames, the third doesn't.
    Registers().instructionPointer = 0x1000;
    Registers().generalRegisters[VCPU_RBP] = kStart + 0x6000;
    // Each frame holds the caller's frame and, 8 bytes on, the return address. 0x99 has no
    // translation, so the walk ends after 0x1000, 0x2000 and 0x1ff0. The trace prints the later
    // ones as differences, +1000 and -10.
    Write(0x6000, kStart + 0x6100);
    Write(0x6008, 0x2000);
    Write(0x6100, 0x99);
    Write(0x6108, 0x1ff0);
    EXPECT_EQ(RunScript("(defstring s) (vprobe Disk_IOStart (gueststack s) (logstr s))"),
              "GUEST_1000+1000-10");
    EXPECT_EQ(RunScript("(defstring s) (vprobe Disk_IOStart (gueststack s 65))"),
              Error("BuiltinArgError in Disk_IOStart: gueststack: requested 65 entries, expected "
                    "between 1 and 64 entries"));
}

TEST_F(ProbedGuest, Registers) {
    EXPECT_EQ(RunBody("(logint RAX)"), Error("GlobalVarError in Disk_IOStart: global variable RAX "
                                             "is not accessible from a non-vcpu qev thread"));
    // CR0 is a known name, so the script compiles and fails only when it runs.
    EXPECT_EQ(RunBody("(logint CR0)"),
              Error("GlobalVarError in Disk_IOStart: global variable not found in qev"));
    EXPECT_EQ(RunBody("(logint WORLDID)"), Error("GlobalVarError in Disk_IOStart: WORLDID is not "
                                                 "available on hosted platforms"));
    QEV_SetCurrentVCPU(0);
    // Each register holds its own number, which shows the translation: RSI is fifth in the
    // scripts' order but reads 6, and RSP is seventh but reads 4.
    for (uint64_t i = 0; i < 16; i++) {
        Registers().generalRegisters[i] = i;
    }
    Registers().cr2 = 77;
    EXPECT_EQ(RunBody("(printf \"%d %d %d %d %d %d\" RAX RSI RSP R8 R15 CR2)"), "0 6 4 8 15 77");
    EXPECT_EQ(RunBody("(printf \"%d %d %d %s\" NUMVCPUS VCPUID ISVMM THREADNAME)"), "2 0 0 test");
}

}  // namespace
