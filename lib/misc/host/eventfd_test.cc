/*
 * Tests event descriptors against the running kernel: first that writes add up until a read, then
 * the fallback, with a seccomp filter making the newer system call look absent.
 */
#include "lib/misc/host/eventfd.h"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/eventfd.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <thread>

namespace {

TEST(Eventfd, AddsWritesUntilARead) {
    const int fd = Eventfd_Create(0, EFD_NONBLOCK);
    ASSERT_NE(fd, -1);
    EXPECT_EQ(Eventfd_Write(fd, 3), 0);
    EXPECT_EQ(Eventfd_Write(fd, 4), 0);
    uint64_t value = 0;
    EXPECT_EQ(Eventfd_Read(fd, &value), 0);
    EXPECT_EQ(value, 7u);
    // The read before cleared the counter, so a non-blocking one now has nothing to take.
    EXPECT_EQ(Eventfd_Read(fd, &value), -1);
    EXPECT_EQ(errno, EAGAIN);
    close(fd);
}

// From here on the calling thread gets ENOSYS for the system call.
bool Deny(uint32_t number) {
    // Loads the system call's number and compares it: a match goes on to the ENOSYS line, anything
    // else jumps over that one to be allowed.
    sock_filter filter[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, number, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog program = {.len = std::size(filter), .filter = filter};
    // Without privileges, the kernel takes a filter only after no_new_privs is set.
    return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
           prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
}

TEST(Eventfd, FallsBackToTheCallWithoutFlags) {
    // A filter can't be removed again, so it is put on a thread that ends with the test.
    std::thread([] {
        if (!Deny(SYS_eventfd2)) {
            GTEST_SKIP() << "the host lets nobody filter system calls";
        }
        const int fd = Eventfd_Create(5, 0);
        ASSERT_NE(fd, -1);
        uint64_t value = 0;
        EXPECT_EQ(Eventfd_Read(fd, &value), 0);
        EXPECT_EQ(value, 5u);
        close(fd);
        EXPECT_EQ(Eventfd_Create(0, EFD_NONBLOCK), -1);
        EXPECT_EQ(errno, EINVAL);

        // Filters add up, so now both calls are denied.
        ASSERT_TRUE(Deny(SYS_eventfd));
        EXPECT_EQ(Eventfd_Create(0, 0), -1);
        EXPECT_EQ(errno, ENOSYS);
    }).join();
}

}  // namespace
