#include "devices/parallel/parallel.h"

#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "lib/misc/testing/testDirectory.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "vmcore/testing/fakeGuest.h"

namespace {

enum Port : uint16_t { DATA = 0x378, STATUS, CONTROL, EPP };
constexpr uint32_t kLine = 7;

class Parallel : public fakeGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        ASSERT_TRUE(PowerOnModule("LED"));
        Configure("parallel0.present = TRUE\n");
        port_ = Parallel_New(0);
        Parallel_EnablePort(port_, DATA, kLine, PARALLEL_BIDIRECTIONAL);
    }
    void TearDown() override {
        Device_Remove(Device_Lookup("parallel0"));
        PowerOffModule("LED");
        Guest::TearDown();
    }
    bool Connect(const std::string& type, const std::string& path) {
        Configure("parallel0.present = TRUE\nparallel0.fileType = " + type +
                  "\nparallel0.fileName = \"" + path + "\"\n");
        return Device_ConnectByName("parallel0", true) == DEVICE_CONNECT_DONE;
    }

    // As a system's driver does.
    void Print(std::string_view text) {
        for (const char c : text) {
            ASSERT_EQ(In(STATUS, 1) & 0xF8, 0xD8u);
            Out(DATA, 1, static_cast<uint8_t>(c));
            Out(CONTROL, 1, 0x0D);
            Out(CONTROL, 1, 0x0C);
        }
    }

    ParallelPort* port_;
    const TestDirectory files_;
    const std::string path_ = files_.Path("printed");
};

TEST_F(Parallel, PrintsIntoAFile) {
    EXPECT_EQ(In(STATUS, 1) & 0xA0, 0x20u);  // busy and without paper
    ASSERT_TRUE(Connect("file", path_));
    Print("one ");
    Device_ConnectByName("parallel0", false);
    ASSERT_TRUE(Connect("device", path_));
    Print("two");
    std::stringstream text;
    text << std::ifstream(path_).rdbuf();
    EXPECT_EQ(text.str(), "one two");
    EXPECT_EQ(LineCount(kLine), 0u);
}

TEST_F(Parallel, RefusesWhatItCannotOpen) {
    for (const auto& [type, path] : std::initializer_list<std::pair<const char*, std::string>>{
             {"file", ""}, {"file", path_ + "/below"}, {"device", path_}}) {
        EXPECT_FALSE(Connect(type, path)) << type << " " << path;
        RunTimers();
        EXPECT_THAT(TakePosted(), testing::Contains(testing::StartsWith("msg.parallel.")));
    }
    EXPECT_FALSE(std::ifstream(path_).good());
}

TEST_F(Parallel, KeepsItsRegistersThroughMovesAndCheckpoints) {
    Out(DATA, 1, 0x5A);
    Out(CONTROL, 1, 0x2C);
    EXPECT_EQ(In(DATA, 1), 0xFFu);  // an input that nobody drives
    Parallel_DisablePort(port_);
    Parallel_EnablePort(port_, DATA, kLine, PARALLEL_EPP);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("parallel0"), CHECKPOINT_DONE);
    Parallel_Reset(port_);
    EXPECT_EQ(In(CONTROL, 1), 0xC0u);
    ASSERT_EQ(checkpoint.Restore("parallel0"), CHECKPOINT_DONE);
    EXPECT_EQ(In(CONTROL, 1), 0xECu);
    Out(CONTROL, 1, 0x0C);
    EXPECT_EQ(In(DATA, 1), 0x5Au);
    EXPECT_EQ(In(EPP, 1), 0xFFu);
}

}  // namespace
