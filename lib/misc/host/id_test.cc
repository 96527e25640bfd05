/*
 * Checks the identity calls against the kernel's own answers. Tests that change ids do so on
 * short-lived threads, so the thread that runs the tests keeps its identity for the next one. What
 * can't be tried without root or without user namespaces is skipped.
 */
#include "lib/misc/host/id.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <thread>

#include "lib/misc/testing/userNamespace.h"

namespace {

// Runs `body` on a thread of its own: identities belong to threads.
template <typename Body>
void OnThread(Body body) {
    std::thread(body).join();
}

TEST(Id, RaisesAndRestoresTheCallingThreadOnly) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "needs root";
    }
    OnThread([] {
        EXPECT_EQ(Id_RaiseToRoot(), kIdNone);
        Id_RestoreEuid(kIdNone);
        EXPECT_EQ(geteuid(), 0u);

        // The saved user stays root, and the inner thread inherits that, so its raise is
        // permitted.
        ASSERT_EQ(Id_SetRESUid(kIdNone, 1000, kIdNone), 0);
        OnThread([] {
            errno = EXDEV;
            const uid_t previous = Id_RaiseToRoot();
            EXPECT_EQ(previous, 1000u);
            EXPECT_EQ(geteuid(), 0u);
            // A new thread starts with the ids of the one that creates it, here the raised ones.
            OnThread([] { EXPECT_EQ(geteuid(), 0u); });
            Id_RestoreEuid(previous);
            EXPECT_EQ(geteuid(), 1000u);
            EXPECT_EQ(errno, EXDEV);
            {
                RootScope root;
                EXPECT_EQ(geteuid(), 0u);
            }
            EXPECT_EQ(geteuid(), 1000u);
        });
        EXPECT_EQ(geteuid(), 1000u);
    });
    // The change to 1000 ended with the outer thread.
    EXPECT_EQ(geteuid(), 0u);
}

TEST(Id, TellsForeignRights) {
    const bool ordinary = getuid() == geteuid() && getgid() == getegid();
    EXPECT_EQ(Id_IsSetUGid(), !ordinary);
    EXPECT_STREQ(getenv("ZRV_SETUGID_TEST"), "1");
    if (geteuid() == 0) {
        OnThread([] {
            // The real and saved groups are kept, so only the effective one moves.
            ASSERT_EQ(Id_SetRESGid(static_cast<gid_t>(-1), 1000, static_cast<gid_t>(-1)), 0);
            EXPECT_TRUE(Id_IsSetUGid());
        });
    }
}

TEST(Id, KnowsTheUserOutsideHisNamespace) {
    EXPECT_EQ(Id_GetHostUser(geteuid()), geteuid());
    EXPECT_FALSE(Id_IsUnknownOwner(0));
    const std::optional<bool> isRight = UserNamespace_Run([](uid_t user) {
        struct stat status;
        // The owner of /usr/lib has no number in the namespace, so stat reports the overflow user
        // instead.
        return geteuid() == 0 && Id_GetHostUser(0) == user && stat("/usr/lib", &status) == 0 &&
               Id_IsUnknownOwner(status.st_uid) && !Id_IsUnknownOwner(0) &&
               !Id_IsUnknownOwner(user);
    });
    if (!isRight) {
        GTEST_SKIP() << "this host permits no user namespaces";
    }
    EXPECT_TRUE(*isRight);
}

}  // namespace
