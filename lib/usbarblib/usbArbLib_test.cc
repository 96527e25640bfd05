/*
 * Checks that a cleanup drops closed clients from both lists and leaves the open ones alone.
 */
#include "lib/usbarblib/usbArbLib.h"

#include <gtest/gtest.h>

namespace {

TEST(UsbArbLib, ClosedClientsGoAndTheOthersStayWhereTheyAre) {
    UsbArbLibState state;
    const UsbArbLibClient* first = &state.attachedClients.emplace_back(UsbArbLibClient{true});
    state.attachedClients.emplace_back(UsbArbLibClient{false});
    const UsbArbLibClient* last = &state.attachedClients.emplace_back(UsbArbLibClient{true});
    state.newClients.emplace_back(UsbArbLibClient{false});
    state.cleanupScheduled = true;

    UsbArbLibFreeClosedClientsCb(&state);
    EXPECT_EQ(state.attachedClients.size(), 2u);
    // Compares addresses rather than contents: a std::list keeps its remaining elements in place
    // while others are removed.
    EXPECT_EQ(&state.attachedClients.front(), first);
    EXPECT_EQ(&state.attachedClients.back(), last);
    EXPECT_TRUE(state.newClients.empty());
    EXPECT_FALSE(state.cleanupScheduled);
}

}  // namespace
