#include "lib/misc/host/id.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <thread>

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

        ASSERT_EQ(Id_SetRESUid(kIdNone, 1000, kIdNone), 0);
        OnThread([] {
            errno = EXDEV;
            const uid_t previous = Id_RaiseToRoot();
            EXPECT_EQ(previous, 1000u);
            EXPECT_EQ(geteuid(), 0u);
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
    EXPECT_EQ(geteuid(), 0u);
}

TEST(Id, TellsForeignRights) {
    const bool ordinary = getuid() == geteuid() && getgid() == getegid();
    EXPECT_EQ(Id_IsSetUGid(), !ordinary);
    EXPECT_STREQ(getenv("ZRV_SETUGID_TEST"), "1");
    if (geteuid() == 0) {
        OnThread([] {
            ASSERT_EQ(Id_SetRESGid(static_cast<gid_t>(-1), 1000, static_cast<gid_t>(-1)), 0);
            EXPECT_TRUE(Id_IsSetUGid());
        });
    }
}

}  // namespace
