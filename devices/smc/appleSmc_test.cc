#include "devices/chipset/testing/platformGuest.h"
#include "devices/smc/appleSmcKeys.h"
#include "lib/adapterTable/adapterTable.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

using namespace std::string_literals;

namespace {

constexpr uint16_t kData = 0x300;
constexpr uint16_t kCommand = 0x304;
constexpr uint16_t kResult = 0x31E;
constexpr uint16_t kNotify = 0x31F;
constexpr uint64_t kMMIO = 0xFEF00000;

class SMC : public platformGuest::Guest {
  protected:
    void Start(int version) {
        Configure("virtualHW.version = 16\nsmc.version = " + std::to_string(version) + "\n");
        Device* device = nullptr;
        ASSERT_TRUE(AdapterTable_FindClass("smc")->functions->create("smc", 0, &device));
        TakeOverMap();
    }

    // The result, and what can be read after it.
    std::pair<uint32_t, std::string> Run(uint8_t command, const std::string& input) {
        Out(kCommand, 1, command);
        for (const char byte : input) {
            Out(kData, 1, static_cast<uint8_t>(byte));
        }
        const uint32_t result = In(kResult, 1);
        std::string output;
        while ((In(kCommand, 1) & 1) != 0) {
            output += static_cast<char>(In(kData, 1));
        }
        EXPECT_EQ(In(kCommand, 1) & 4, 0u);
        return {result, output};
    }
    // Through the registers: the result. Offsets 0 to 0x77 hold the data.
    uint64_t RunMMIO(uint8_t command, const std::string& key, uint8_t length = 0) {
        for (size_t i = 0; i < key.size(); i++) {
            Write(kMMIO + 0x78 + i, 1, static_cast<uint8_t>(key[i]));
        }
        Write(kMMIO + 0x7D, 1, length);
        Write(kMMIO + 0x7F, 1, command);
        EXPECT_EQ(Read(kMMIO + 0x4005, 1), 0x20u);
        const uint64_t result = Read(kMMIO + 0x7F, 1);
        EXPECT_EQ(Read(kMMIO + 0x4005, 1), 0u);
        return result;
    }
};

TEST_F(SMC, ServesCommandsThroughPorts) {
    Start(0);
    EXPECT_EQ(AppleSMC_GetKeyTable(0).keys.size(), 240u);
    EXPECT_EQ(AppleSMC_GetKeyTable(1).keys.size(), 432u);
    using Answer = std::pair<uint32_t, std::string>;
    const struct {
        uint8_t command;
        std::string input;
        Answer answer;
    } kSteps[] = {
        {0x10, "#KEY\4", {0, "\0\0\0\xF0"s}},
        {0x10, "#KEY\2", {0x87, ""}},
        {0x10, "none\1", {0x84, ""}},
        {0x10, "ALV0\6", {0x84, ""}},
        {0x10, "NTOK\1", {0x85, ""}},
        {0x11, "#KEY\4abcd", {0x86, ""}},
        {0x11, "MSDW\0"s, {0x83, ""}},
        {0x11, "MSDW\x21", {0x83, ""}},
        {0x11, "MSDW\1x", {0, ""}},
        {0x10, "MSDW\1", {0, "x"}},
        {0x11, "MSDW\2xy", {0x87, ""}},
        {0x15, "MSDW\1\0y"s, {0, ""}},
        {0x16, "MSDW\1\0"s, {0, "y"}},
        {0x15, "MSDW\1\1", {0xCC, ""}},
        {0x16, "MSDW\1\1", {0xCC, ""}},
        {0x11, "none\x20" + std::string(32, 'x'), {0x84, ""}},
        {0x12, "\0\0\0\1"s, {0, "+LKS"}},
        {0x12, "\0\0\0\xF0"s, {0xB8, ""}},
        {0x12, "\xFF\xFF\xFF\xFF", {0xB8, ""}},
        {0x13, "#KEY", {0, "\4ui32\x80"}},
        {0x13, "none", {0x84, ""}},
        {0x99, "", {0x80, ""}},
    };
    for (const auto& step : kSteps) {
        EXPECT_EQ(Run(step.command, step.input), step.answer)
            << std::hex << int{step.command} << " " << step.input;
    }
    Out(kCommand, 1, 0x10);
    EXPECT_EQ(In(kCommand, 1), 0x0Cu);
    EXPECT_EQ(In(kData, 1), 0u);  // nothing to read yet
    Out(kCommand, 1, 0x10);       // busy
    EXPECT_EQ(In(kResult, 1), 0x80u);
    EXPECT_EQ(In(kData, 2), 0u);
    EXPECT_EQ(In(0x310, 4), 0xFFFFFFFFu);
    EXPECT_EQ(In(kNotify, 1), 0xFFu);

    Device* const device = Device_Lookup("smc");
    device->ops->reset(device);
    EXPECT_EQ(Run(0x10, "MSDW\1"), Answer(0, "\0"s));
    EXPECT_EQ(Read(kExtCfg + 0x208, 8), 0x300u);
}

TEST_F(SMC, ServesCommandsThroughRegisters) {
    Start(1);
    EXPECT_EQ(Read(kExtCfg + 0x20C, 4), 1u);
    EXPECT_EQ(Read(kExtCfg + 0x210, 8), kMMIO);
    EXPECT_EQ(RunMMIO(0x10, "#KEY"), 0u);
    EXPECT_EQ(Read(kMMIO, 4), 0xB0010000u);
    EXPECT_EQ(Read(kMMIO + 0x7D, 1), 4u);
    EXPECT_EQ(RunMMIO(0x10, "none"), 0x84u);
    EXPECT_EQ(RunMMIO(0x11, "MSDW", 2), 0x87u);
    EXPECT_EQ(RunMMIO(0x12, "\0\0\1\xB0"s), 0xB8u);
    EXPECT_EQ(RunMMIO(0x13, "NTOK"), 0u);
    EXPECT_EQ(Read(kMMIO, 8), 0x005001'0020386975u);
    EXPECT_EQ(RunMMIO(0x77, "NTOK"), 0x82u);
    EXPECT_EQ(Read(kMMIO + 0x7C, 1), 0xFFu);
    EXPECT_EQ(Read(kMMIO + 0xFFFC, 4), 0xFFFFFFFFu);

    EXPECT_EQ(In(kCommand, 1) & 0x40, 0u);
    EXPECT_EQ(RunMMIO(0x11, "NTOK", 1), 0u);
    EXPECT_EQ(In(kCommand, 1) & 0x40, 0x40u);
    EXPECT_EQ(Read(kMMIO + 0x4000, 1), 0x20u);
    EXPECT_EQ(In(kNotify, 1), 0x4Bu);
    EXPECT_EQ(In(kCommand, 1) & 0x40, 0u);
}

TEST_F(SMC, CheckpointHoldsAHalfGivenCommand) {
    Start(1);
    Out(kCommand, 1, 0x10);
    for (const char byte : "#KE"s) {
        Out(kData, 1, static_cast<uint8_t>(byte));
    }
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("smc"), CHECKPOINT_DONE);
    Device* const device = Device_Lookup("smc");
    device->ops->reset(device);
    ASSERT_EQ(checkpoint.Restore("smc"), CHECKPOINT_DONE);
    Out(kData, 1, 'Y');
    Out(kData, 1, 4);
    EXPECT_EQ(In(kData, 4) | In(kData, 1), 0u);
    EXPECT_EQ(In(kData, 1), 0u);
    EXPECT_EQ(In(kData, 1), 1u);
    EXPECT_EQ(In(kData, 1), 0xB0u);

    for (const auto& [item, value] : {std::pair{"bufPos", uint16_t{39}},
                                      {"bufSize", uint16_t{39}},
                                      {"bufPos", uint16_t{65535}}}) {
        TestCheckpoint damaged = checkpoint;
        damaged.Set(item, value);
        EXPECT_EQ(damaged.Restore("smc"), CHECKPOINT_FAILED) << item;
    }
    // At the very end of the buffer: the next byte has no place.
    checkpoint.Set("bufPos", uint16_t{38});
    checkpoint.Set("bufSize", uint16_t{38});
    ASSERT_EQ(checkpoint.Restore("smc"), CHECKPOINT_DONE);
    Out(kData, 1, 'x');
    EXPECT_EQ(In(kCommand, 1) & 4, 0u);
    checkpoint.Set("version", uint8_t{2});
    EXPECT_EQ(checkpoint.Restore("smc"), CHECKPOINT_FAILED);
}

}  // namespace
