// A guest whose host refuses memory for compiled code: it is interpreted, and the code is compiled
// once the host has memory again.
#include "vmmon/soft/blocks.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "vmmon/testing/smallGuest.h"

namespace {

int askings;        // for memory for code
int refusedCall;    // of each asking, from 1 on; 0: none
int callsOfAsking;  // so far

bool IsRefused() {
    if (++callsOfAsking != refusedCall) {
        return false;
    }
    errno = ENOMEM;
    return true;
}

}  // namespace

int memfd_create(const char* name, unsigned flags) noexcept {
    askings++;
    callsOfAsking = 0;
    return IsRefused() ? -1 : static_cast<int>(syscall(SYS_memfd_create, name, flags));
}

void* mmap(void* address, size_t bytes, int protection, int flags, int fd, off_t offset) noexcept {
    return IsRefused() ? MAP_FAILED
                       : reinterpret_cast<void*>(
                             syscall(SYS_mmap, address, bytes, protection, flags, fd, offset));
}

namespace {

using namespace smallGuest;

TEST(Blocks, AskAgainForMemoryForCode) {
    constexpr int kCallsOfAsking = 4;  // a file, two mappings of it, and the tables
    const std::string code = SmallGuest_Assemble(
        ".code64; mov $5000000, %ecx; xor %eax, %eax; 1: add %ecx, %eax; dec %ecx; jnz 1b; "
        "int $DONE");
    for (int call = 1; call <= kCallsOfAsking; call++) {
        SCOPED_TRACE(call);
        SmallGuest guest(SoftCompiling::Always);
        guest.Prepare(GuestMode::Long, code);
        const auto run = [&] {
            askings = 0;
            guest.Start();
            return guest.Tell();
        };
        refusedCall = call;
        const std::string told = run();
        EXPECT_GE(askings, 2);
        EXPECT_LE(askings, 10);  // to ask takes longer than to interpret a few blocks

        refusedCall = 0;
        EXPECT_EQ(run(), told);
        EXPECT_EQ(askings, 1);
        EXPECT_EQ(run(), told);
        EXPECT_EQ(askings, 0);
    }
}

}  // namespace
