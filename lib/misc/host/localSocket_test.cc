/*
 * Takes a socket file through its life for each socket type: bound, listening where the type can,
 * and closed. Removal has to wait for the last state, and a regular file has to survive it.
 */
#include "lib/misc/host/localSocket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <fstream>

#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testDirectory.h"

TEST(LocalSocket, IsStaleWhenNobodyHasIt) {
    const TestDirectory directory;
    const std::string path = directory.Path("socket");
    const auto isRemoved = [&] {
        LocalSocket_RemoveStale(path);
        return !std::filesystem::exists(path);
    };
    sockaddr_un address = {.sun_family = AF_UNIX};
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    for (const int type : {SOCK_STREAM, SOCK_SEQPACKET, SOCK_DGRAM}) {
        SCOPED_TRACE(type);
        Descriptor owner(socket(AF_UNIX, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
        ASSERT_EQ(bind(owner.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        EXPECT_FALSE(isRemoved());
        if (type != SOCK_DGRAM) {
            ASSERT_EQ(listen(owner.Get(), 1), 0);
            EXPECT_FALSE(isRemoved());
            // The listener doesn't block, so accept fails at once when no probe has left a
            // connection in its queue.
            EXPECT_EQ(accept(owner.Get(), nullptr, nullptr), -1);  // it wasn't disturbed
        }
        // Closing the socket leaves its file behind, which makes it stale.
        owner.Reset();
        EXPECT_TRUE(isRemoved());
    }
    std::ofstream(path) << "precious";
    EXPECT_FALSE(isRemoved());
}
