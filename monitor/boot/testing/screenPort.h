// For tests: where a machine shows its screen to VNC viewers.
//
//     const ScreenPort screen;
//     RealMachine machine(screen.Settings());
//     ASSERT_TRUE(machine.Start());
//     const std::unique_ptr<RfbClient> viewer = screen.Watch();
//     ASSERT_TRUE(viewer->WaitFor([&] { return viewer->At(10, 10) == 0xFF0000; }));
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <memory>
#include <string>

#include "lib/misc/testing/testPort.h"
#include "lib/vnc/testing/rfbClient.h"

class ScreenPort {
  public:
    // Lines of the machine's file.
    std::string Settings() const {
        return "RemoteDisplay.vnc.enabled = TRUE\nRemoteDisplay.vnc.port = " +
               std::to_string(port_.Number()) + "\n";
    }

    std::unique_ptr<RfbClient> Connect() const {
        return std::make_unique<RfbClient>(RfbSocket::Connect("127.0.0.1", port_.Number()));
    }

    // A viewer that is let in. Waits for a machine that starts or arrives.
    std::unique_ptr<RfbClient> Watch() const {
        constexpr int kAttempts = 600;
        std::unique_ptr<RfbClient> viewer = Connect();
        for (int i = 0; i < kAttempts && !viewer->Open(); i++) {
            usleep(100'000);
            viewer = Connect();
        }
        EXPECT_GT(viewer->width, 0) << viewer->error();
        viewer->SetEncodings({RFB_ZRLE, RFB_COPY_RECT, RFB_CURSOR, RFB_DESKTOP_SIZE});
        return viewer;
    }

  private:
    const TestPort port_;
};
