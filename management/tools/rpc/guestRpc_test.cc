// Guest messages and guest RPC, through the steps of a program in the guest.
#include "management/tools/rpc/guestRpc.h"
#include "devices/chipset/testing/platformGuest.h"
#include "devices/firmware/backdoor.h"
#include "management/tools/rpc/guestMsg.h"
#include "management/tools/tools.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/time/vmTime.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr uint32_t kRpci = 0x49435052;
constexpr uint32_t kTclo = 0x4F4C4354;
int64_t nowUs;
std::vector<std::string> statuses;  // of the applications, as told to the tools' module
std::vector<std::string> answers;   // to the machine's messages

}  // namespace

int64_t VmTime_ReadVirtualTime() { return nowUs; }
void Tools_AppChannelReady(const std::string&) {}
void ToolsRunningStatus_NoteActivity() {}
void ToolsSetAppRunningStatusVMDB(const std::string& application, int status, int, uint32_t) {
    statuses.push_back(application + " " + std::to_string(status));
}

namespace {

class GuestRpc : public platformGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        nowUs = 0;
        PowerOn("");
    }
    void PowerOn(const std::string& settings) {
        Configure("virtualHW.version = 16\nmachine.id = here\n" + settings);
        for (const char* module : {"Backdoor", "GuestMsg", "GuestRpc"}) {
            ASSERT_TRUE(PowerOnModule(module)) << module;
        }
        statuses.clear();
        answers.clear();
    }

    static uint64_t& Reg(int reg) { return vcpuContextPtrs[0]->generalRegisters[reg]; }
    // The status, or 0 when the step is refused.
    uint32_t Step(GuestMsgStep step, uint32_t channel, uint32_t argument) {
        Reg(VCPU_RAX) = kBackdoorMagic;
        Reg(VCPU_RBX) = argument;
        Reg(VCPU_RCX) = BACKDOOR_CMD_MESSAGE | step << 16;
        Reg(VCPU_RDX) = kBackdoorPort | channel << 16;
        In(kBackdoorPort, 4);
        return VC_GetReg32For(VCPU_RCX) >> 16;
    }
    uint32_t Open(uint32_t protocol) {
        EXPECT_EQ(Step(GUESTMSG_OPEN, 0, protocol), GUESTMSG_SUCCESS);
        return VC_GetReg32For(VCPU_RDX) >> 16;
    }
    // Four bytes through the high-bandwidth port. Returns what EBX holds then.
    uint32_t Transfer(bool toGuest, uint32_t channel) {
        Reg(VCPU_RAX) = kBackdoorMagic;
        Reg(VCPU_RBX) = 0x10000;
        Reg(VCPU_RDX) = kBackdoorHBPort | channel << 16;
        toGuest ? static_cast<void>(In(kBackdoorHBPort, 4)) : Out(kBackdoorHBPort, 4, 0);
        return VC_GetReg32For(VCPU_RBX);
    }

    bool Send(uint32_t channel, std::string_view message) {
        uint32_t status = Step(GUESTMSG_SEND_SIZE, channel, static_cast<uint32_t>(message.size()));
        for (size_t i = 0; i < message.size() && status != 0; i += 4) {
            uint32_t bytes = 0;
            memcpy(&bytes, message.data() + i, std::min<size_t>(4, message.size() - i));
            status = Step(GUESTMSG_SEND_PAYLOAD, channel, bytes);
        }
        return status != 0;
    }
    std::string Receive(uint32_t channel) {
        const uint32_t status = Step(GUESTMSG_RECEIVE_SIZE, channel, 0);
        if ((status & GUESTMSG_HAS_MESSAGE) == 0) {
            return status == 0 ? "(refused)" : "(none)";
        }
        std::string message(VC_GetReg32For(VCPU_RBX), '\0');
        for (size_t i = 0; i < message.size(); i += 4) {
            EXPECT_EQ(Step(GUESTMSG_RECEIVE_PAYLOAD, channel, 1), GUESTMSG_SUCCESS);
            const uint32_t bytes = VC_GetReg32For(VCPU_RBX);
            memcpy(message.data() + i, &bytes, std::min<size_t>(4, message.size() - i));
        }
        EXPECT_EQ(Step(GUESTMSG_RECEIVE_STATUS, channel, 1), GUESTMSG_SUCCESS);
        return message;
    }
    std::string Ask(uint32_t channel, std::string_view command) {
        return Send(channel, command) ? Receive(channel) : "(refused)";
    }
    // A program that has registered, and waits for work.
    uint32_t Register(const std::string& name) {
        const uint32_t channel = Open(kTclo);
        EXPECT_EQ(Ask(channel, ""), "reset");
        EXPECT_EQ(Ask(channel, "OK ATR " + name), "(none)");
        return channel;
    }

    static GuestRpcMessageId Tell(const std::string& message, uint64_t timeoutUs = 0) {
        const auto done = [](void*, const GuestRpcAnswer& answer) {
            answers.push_back(std::to_string(answer.flags) + " " + std::to_string(answer.status) +
                              " " + answer.text);
        };
        return GuestRpc_SendTCLOMsg("toolbox", message, timeoutUs, done, nullptr);
    }
    // Runs all timers but the pings, whose first is due after 15 seconds.
    static std::vector<std::string> TakeAnswers() {
        for (const machineTest::Timer& timer : std::exchange(machineTest::timers, {})) {
            if (timer.delayUs <= 1'000'000) {
                timer.callback(timer.data);
            } else {
                machineTest::timers.push_back(timer);
            }
        }
        return std::exchange(answers, {});
    }

    static uint32_t VC_GetReg32For(int reg) { return static_cast<uint32_t>(Reg(reg)); }
};

TEST_F(GuestRpc, CommandsAreAnswered) {
    const uint32_t channel = Open(kRpci);
    const struct {
        const char* command;
        const char* answer;
    } kCases[] = {
        {"machine.id.get", "1 here"},
        {"machine.id.get now", "0 No argument expected"},
        {"log", "1 "},
        {"log a line", "1 "},
        {"logs", "0 Unknown command"},
        {"", "0 Unknown command"},
    };
    for (const auto& test : kCases) {
        EXPECT_EQ(Ask(channel, test.command), test.answer) << test.command;
    }
    // A second command may only come when the first answer has been fetched.
    EXPECT_TRUE(Send(channel, "machine.id.get"));
    EXPECT_FALSE(Send(channel, "log"));
    EXPECT_EQ(Receive(channel), "1 here");
}

TEST_F(GuestRpc, RestrictedCommandsLookUnknownOrForbidden) {
    PowerOn("isolation.tools.log.disable = TRUE\nguest_rpc.rpci.auth.cmd.machine.id.get = TRUE\n");
    const uint32_t channel = Open(kRpci);
    EXPECT_EQ(Ask(channel, "log x"), "0 Unknown command");
    EXPECT_EQ(Ask(channel, "machine.id.get"), "0 Permission denied");
}

TEST_F(GuestRpc, StepsAreChecked) {
    const uint32_t channel = Open(kRpci);
    EXPECT_EQ(Step(GUESTMSG_SEND_SIZE, channel, 65'537), 0u);
    EXPECT_EQ(Step(GUESTMSG_SEND_PAYLOAD, channel, 0), 0u);
    EXPECT_EQ(Step(GUESTMSG_RECEIVE_PAYLOAD, channel, 1), 0u);
    EXPECT_EQ(Step(GUESTMSG_SEND_SIZE, 8, 1), 0u);
    EXPECT_EQ(Step(GUESTMSG_SEND_SIZE, channel, 65'536),
              uint32_t{GUESTMSG_SUCCESS} | GUESTMSG_HIGH_BANDWIDTH);
    EXPECT_EQ(Step(GUESTMSG_CLOSE, channel, 0), GUESTMSG_SUCCESS);
    EXPECT_EQ(Step(GUESTMSG_CLOSE, channel, 0), 0u);

    EXPECT_EQ(Step(GUESTMSG_OPEN, 0, kRpci | kGuestMsgCookieFlag), GUESTMSG_SUCCESS);
    const uint64_t cookie = Reg(VCPU_RSI);
    EXPECT_TRUE(Send(0, "log"));
    Reg(VCPU_RSI) = cookie + 1;
    EXPECT_EQ(Step(GUESTMSG_RECEIVE_SIZE, 0, 0), 0u);
    Reg(VCPU_RSI) = cookie;
    EXPECT_EQ(Receive(0), "1 ");
}

TEST_F(GuestRpc, TheLongestSilentChannelMakesRoom) {
    for (unsigned i = 0; i < kGuestMsgChannels; ++i) {
        nowUs += 1'000'000;
        EXPECT_EQ(Open(kRpci), i);
    }
    EXPECT_EQ(Step(GUESTMSG_OPEN, 0, kRpci), 0u);
    nowUs += 30'000'000;
    EXPECT_EQ(Open(kRpci), 0u);
}

TEST_F(GuestRpc, MessagesReachTheirApplicationAndAreAnswered) {
    Tell("early");  // before there is anybody
    const uint32_t channel = Open(kTclo);
    EXPECT_EQ(Ask(channel, ""), "reset");
    EXPECT_EQ(Ask(channel, "OK ATR toolbox"), "early");
    Tell("second");
    EXPECT_EQ(Ask(channel, "OK done"), "second");
    Tell("third");
    EXPECT_EQ(Ask(channel, "ERROR no"), "third");
    Tell("fourth");
    EXPECT_EQ(Ask(channel, "OK Unknown command"), "fourth");
    EXPECT_EQ(Ask(channel, "OK Unknown command, they say"), "(none)");
    EXPECT_THAT(TakeAnswers(), ElementsAre("1 0 done", "1 1 no", "1 1 Unknown command",
                                           "1 0 Unknown command, they say"));
    EXPECT_THAT(statuses, ElementsAre("toolbox 1"));
}

// A program that breaks the protocol loses its channel, in the middle of its own message.
TEST_F(GuestRpc, AProtocolErrorClosesTheChannelForGood) {
    const uint32_t channel = Register("toolbox");
    Tell("work");
    EXPECT_EQ(Ask(channel, ""), "work");
    EXPECT_FALSE(Send(channel, std::string(1'000, 'x')));
    EXPECT_EQ(Step(GUESTMSG_SEND_SIZE, channel, 0), 0u);
    EXPECT_THAT(TakeAnswers(), ElementsAre("4 0 "));
    EXPECT_EQ(Register("toolbox"), channel);
}

TEST_F(GuestRpc, AMessageIsDoneOnce) {
    const uint32_t channel = Register("toolbox");
    Tell("slow", 1'000'000);
    EXPECT_EQ(Ask(channel, ""), "slow");
    EXPECT_THAT(TakeAnswers(), ElementsAre());  // its time runs out with the timers
    EXPECT_THAT(TakeAnswers(), ElementsAre("0 2 "));
    EXPECT_EQ(Ask(channel, "OK at last"), "(none)");
    EXPECT_THAT(TakeAnswers(), ElementsAre());

    // What the guest hasn't fetched by then it doesn't get.
    const GuestRpcMessageId withdrawn = Tell("withdrawn");
    Tell("wanted");
    EXPECT_TRUE(Send(channel, ""));
    GuestRpc_CancelTCLOMsg(withdrawn);
    EXPECT_EQ(Receive(channel), "wanted");
    EXPECT_THAT(TakeAnswers(), ElementsAre("8 0 "));
}

TEST_F(GuestRpc, ASecondProgramOfTheSameNameWaitsForTheFirst) {
    Register("toolbox");
    const uint32_t second = Open(kTclo);
    EXPECT_EQ(Ask(second, ""), "reset");
    EXPECT_FALSE(Send(second, "OK ATR toolbox") && Receive(second) == "(none)");
    nowUs += 61'000'000;
    EXPECT_EQ(Register("toolbox"), 1u);
    EXPECT_THAT(statuses, ElementsAre("toolbox 1", "toolbox 0", "toolbox 1"));
}

TEST_F(GuestRpc, ACheckpointCutsTransfersOff) {
    const uint32_t toGuest = Open(kRpci);
    const uint32_t fromGuest = Open(kRpci);
    const uint32_t slow = Open(kRpci);
    EXPECT_TRUE(Send(toGuest, "machine.id.get"));
    EXPECT_NE(Step(GUESTMSG_RECEIVE_SIZE, toGuest, 0), 0u);
    EXPECT_NE(Step(GUESTMSG_SEND_SIZE, fromGuest, 8), 0u);
    EXPECT_NE(Step(GUESTMSG_SEND_SIZE, slow, 8), 0u);
    TestCheckpoint messages;
    TestCheckpoint rpc;
    ASSERT_EQ(messages.Save("GuestMsg"), CHECKPOINT_DONE);
    ASSERT_EQ(rpc.Save("GuestRpc"), CHECKPOINT_DONE);
    ASSERT_EQ(rpc.Sync("GuestRpc", CHECKPOINT_MODE_CONTINUE_SYNC), CHECKPOINT_DONE);
    EXPECT_EQ(Transfer(true, toGuest) >> 16, 0x10u);
    EXPECT_EQ(Transfer(false, fromGuest) >> 16, 0x10u);
    EXPECT_EQ(Step(GUESTMSG_SEND_PAYLOAD, slow, 0), GUESTMSG_CHECKPOINT);
    EXPECT_EQ(Receive(toGuest), "1 here");  // the answer has been kept
    EXPECT_EQ(Ask(slow, "machine.id.get"), "1 here");
    messages.Set("channels.number", uint32_t{9});
    EXPECT_EQ(messages.Restore("GuestMsg"), CHECKPOINT_FAILED);
}

}  // namespace
