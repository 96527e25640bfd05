// The probes against hypervisors that this test fakes: it answers the instructions that fault.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/utsname.h>
#include <ucontext.h>

#include <cstring>

#include "lib/misc/host/hostinfo.h"

// Counts the calls of the fake below, for the test that the kernel is asked once.
static int unameCalls;
// Defined in the test program, this takes the place of the C library's function for the code under
// test.
int uname(struct utsname* system) noexcept {
    unameCalls++;
    strcpy(system->sysname, "ZULkernel");
    return 0;
}

namespace {

// The order matters: the Xen test copies 12 characters to ebx and on through ecx and edx.
struct Registers {
    uint32_t eax, ebx, ecx, edx;
};
// The registers as they were at the last faulting instruction.
Registers asked;
// What the next faulting instruction gets back; a test sets it before each probe.
Registers answer;

// Plays the instruction that faulted. The kernel loads the changed registers when the handler
// returns, so the probe goes on as if a hypervisor had answered.
void PlayHypervisor(int, siginfo_t*, void* context) {
    auto& registers = static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
    const auto read = [&](int index) { return static_cast<uint32_t>(registers[index]); };
    asked = {read(REG_RAX), read(REG_RBX), read(REG_RCX), read(REG_RDX)};
    registers[REG_RAX] = answer.eax;
    registers[REG_RBX] = answer.ebx;
    registers[REG_RCX] = answer.ecx;
    registers[REG_RDX] = answer.edx;
    const auto* instruction = reinterpret_cast<const char*>(registers[REG_RIP]);
    static const char kXenCpuid[] = "\x0F\x0Bxen\x0F\xA2";
    const bool xen = memcmp(instruction, kXenCpuid, sizeof kXenCpuid - 1) == 0;
    // Without this step the same instruction would fault again without end. The Xen sequence has 7
    // bytes, the port read has 1.
    registers[REG_RIP] += xen ? sizeof kXenCpuid - 1 : 1;
}

class Hypervisor : public testing::Test {
  protected:
    void SetUp() override {
        struct sigaction action = {};
        action.sa_sigaction = PlayHypervisor;
        action.sa_flags = SA_SIGINFO;
        // The undefined instruction of the Xen probe raises SIGILL, the port read without the
        // right to it SIGSEGV.
        for (const int signal : {SIGILL, SIGSEGV}) {
            sigaction(signal, &action, nullptr);
        }
    }
    void TearDown() override {
        signal(SIGILL, SIG_DFL);
        signal(SIGSEGV, SIG_DFL);
    }
};

TEST_F(Hypervisor, Backdoor) {
    constexpr uint32_t kMagic = 0x51455668;
    answer = {6, kMagic, 2, 0};
    EXPECT_TRUE(Hostinfo_TouchBackDoor());
    EXPECT_EQ(asked.eax, kMagic);
    EXPECT_EQ(asked.ebx, ~kMagic);
    EXPECT_EQ(asked.ecx, 10u);
    EXPECT_EQ(asked.edx & 0xFFFF, 0x5658u);
    answer = {UINT32_MAX, ~kMagic, 10, 0x5658};
    EXPECT_FALSE(Hostinfo_TouchBackDoor());

    // Bit 31 says that the answer is unknown and wins over bit 1, which says in sync: hence 2 is
    // in sync and 0x80000002 isn't. For nesting, only 0, 1 and all ones mean no.
    const struct {
        uint32_t eax;
        bool nesting, inSync;
    } cases[] = {
        {0, false, false}, {1, false, false},         {2, true, true},
        {4, true, false},  {0x80000002, true, false}, {UINT32_MAX, false, false},
    };
    for (const auto& c : cases) {
        answer = {c.eax, 0, 0, 0};
        EXPECT_EQ(Hostinfo_BackdoorNestingSupported(), c.nesting) << c.eax;
        // Sub-command 2 in the high half, command 63 in the low half.
        EXPECT_EQ(asked.ecx, 0x2003Fu);
        EXPECT_EQ(Hostinfo_BackdoorTSCsInSync(), c.inSync) << c.eax;
        EXPECT_EQ(asked.ecx, 68u);
    }
}

TEST_F(Hypervisor, Xen) {
    memcpy(&answer.ebx, "XenVMMXenVMM", 12);
    EXPECT_TRUE(Hostinfo_TouchXen());
    EXPECT_EQ(asked.eax, 0x40000000u);
    // Differs in the last character alone, so the whole signature has to be compared.
    memcpy(&answer.ebx, "XenVMMXenVMN", 12);
    EXPECT_FALSE(Hostinfo_TouchXen());
}

TEST_F(Hypervisor, KernelIsAskedOnce) {
    EXPECT_TRUE(Hostinfo_OSIsZULkernel());
    // Compared with the count after the first call, not with 1, as other code may have called
    // uname before.
    const int calls = unameCalls;
    EXPECT_TRUE(Hostinfo_OSIsZULkernel());
    EXPECT_EQ(unameCalls, calls);
}

}  // namespace
