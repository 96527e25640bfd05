// The tools' module as their programs meet it: options, capabilities, soft power operations.
#include <random>

#include "devices/crosstalk/vmci.h"
#include "lib/vmdbpoll/onPoll.h"
#include "management/tools/testing/toolsTest.h"
#include "qev/calls/screen.h"
#include "qev/main/qev.h"
#include "qev/vmdb/guestCaps.h"
#include "vmcore/time/vmTime.h"
#include "zorad/modules/GuestStats.h"
#include "zorad/modules/Tools.h"

using namespace std::string_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;
using toolsTest::commands;
using toolsTest::Sent;
using toolsTest::sent;

namespace {

// Tests that play both sides of the tools' module: as the guest they send commands through Ask,
// and as clients they request topologies and power operations. The functions defined below take
// the place of the machine's own, and record what the module asks of them in variables that the
// tests read back. Messages to the guest collect in sent, where a test answers them by calling
// their done callback. Most effects on the configuration or Vmdb are looked at only after Settle.
// Each test powers on its modules first, since the commands are answered by them, and any
// Configure call comes before that.
std::vector<std::string> hard;  // power operations without the guest
std::vector<std::string> publishedFeatures;
// Virtual clock in microseconds. It moves only when a test adds to it, so timeouts can be passed
// without waiting.
int64_t virtualUs = 0;
VMCIDatagramFn takeServer;

}  // namespace

int64_t VmTime_ReadVirtualTime() { return virtualUs; }
bool VMCIDevice_IsPresent() { return true; }
int32_t VMCIDevice_CreateDatagramHandle(uint32_t resource, VMCIDatagramFn handler, void*,
                                        VMCIHandle* handle) {
    // Keeps the handler for resource 14 only; registering any other resource leaves the one
    // already held untouched.
    takeServer = resource == 14 ? handler : takeServer;
    *handle = {kVMCIHostContext, resource};
    return VMCI_SUCCESS;
}
int32_t VMCIDevice_DestroyDatagramHandle(VMCIHandle) { return VMCI_SUCCESS; }
std::string cacheDirectory;
void ToolsVersion_SetHostManifestCacheDir(const std::string& directory) {
    cacheDirectory = directory;
}
bool QEVVmdb_SetGuestFeatureSupported(const std::string& feature, const std::string&, bool on) {
    // Kept in call order as "name=1" or "name=0", so a test can check the sequence and spot a
    // feature published twice.
    publishedFeatures.push_back(feature + (on ? "=1" : "=0"));
    return true;
}
bool QEVVmdbGuest_SetToolsDeployPkgState(const ToolsDeployPkgState&) { return true; }
unsigned QEVVmdb_GetNumConnections(const char*) { return 1; }
void MKSRole_SendControlData(uint32_t, std::span<const uint8_t>) {}
bool QEVRequestPowerOff() {
    hard.emplace_back("off");
    return true;
}
bool QEVRequestReset() {
    hard.emplace_back("reset");
    return true;
}

namespace {

class Tools : public toolsTest::Tools {
  protected:
    void SetUp() override {
        toolsTest::Tools::SetUp();
        // The vector is global and would otherwise carry power operations from one test into the
        // next.
        hard.clear();
    }
    // Brings the guest to the state in which soft power operations are accepted: activity is
    // noted, both capabilities are announced, and pending work is run before the status is
    // checked. Needs a powered-on Tools module.
    static void StartTools() {
        ToolsRunningStatus_NoteActivity();
        EXPECT_EQ(Ask("tools.capability.statechange", ""), "ok ");
        EXPECT_EQ(Ask("tools.capability.softpowerop_retry", ""), "ok ");
        Settle();
        EXPECT_EQ(Tools_GetRunningStatus(), TOOLS_RUNNING);
    }
    // The guest takes the last command, and its script ends so.
    static void RunScript(int change, bool ok) {
        // Copied, because the calls below may change sent and a reference into it could dangle.
        const Sent command = sent.back();
        // Answering the command only says that the guest received it. The outcome comes separately
        // in the status message, result first and operation second, so a failed script reports "0
        // " and the number of the change.
        command.done(command.data, {.flags = GUESTRPC_ANSWERED});
        EXPECT_EQ(
            Ask("tools.os.statechange.status", std::to_string(ok) + " " + std::to_string(change)),
            "ok ");
        Settle();
    }
    static ToolsFields* Fields() { return Tools_GetFields(Device_Lookup("Tools")); }
};

TEST_F(Tools, OptionsAreSharedWithTheGuest) {
    // Both values differ from what the test writes later, so the old values in the table below
    // have a known start: 7 and FALSE.
    Configure("tools.syncTime.percentCorrection = 7\ntools.syncTime = FALSE\n");
    ASSERT_TRUE(PowerOnModule("Tools"));
    EXPECT_EQ(Ask("qev.capability.unified_loop", "toolbox"), "ok ");
    const std::vector<std::string> options = TakeSent();
    EXPECT_EQ(options.size(), 20u);
    EXPECT_THAT(options,
                Contains("toolbox: Set_Option time.synchronize.tools.percentCorrection 7"));
    // Arguments are name, old value, new value. The rows depend on their order: synctime starts at
    // 0, so claiming 1 as its old value fails and claiming 0 succeeds. The percentage goes from 7
    // to 9, and the last row works only because 9 is then the current value.
    const struct {
        const char* arguments;
        const char* reply;
    } kCases[] = {
        {"synctime 1", "failed 3 arguments expected"},
        {"colour 0 1", "failed Unknown option name"},
        {"enableDnD 0 1", "failed Operation not permitted"},
        {"synctime 1 0", "failed Invalid old value"},
        {"synctime 0 1", "ok "},
        {"time.synchronize.tools.percentCorrection 7 9", "ok "},
        {"time.synchronize.tools.percentCorrection 9 8", "ok "},
    };
    for (const auto& test : kCases) {
        EXPECT_EQ(Ask("qev.set_option", test.arguments), test.reply) << test.arguments;
    }
    // A change made by the guest is also sent back to the registered program.
    EXPECT_THAT(TakeSent(), Contains("toolbox: Set_Option synctime 1"));
    EXPECT_TRUE(Fields()->toolsSyncTime);
    Settle();
    EXPECT_THAT(SavedConfig(), testing::HasSubstr("tools.syncTime = \"TRUE\""));

    // A guest can't have the machine keep messages for any number of programs.
    for (int i = 0; i < 100; ++i) {
        Ask("qev.capability.unified_loop", "program" + std::to_string(i));
    }
    // Toolbox is registered already, so 15 of the 100 new programs are sent their 20 options each:
    // 300 messages instead of 2,000.
    EXPECT_EQ(sent.size(), 15u * 20);
}

TEST_F(Tools, CapabilitiesArePublished) {
    ASSERT_TRUE(PowerOnModule("Tools"));
    // Nothing after the malformed x takes effect: 18 is not published, nor are the later switches
    // of 4. The three entries before it are kept, so a bad list is applied up to the error and
    // still answered with ok.
    EXPECT_EQ(Ask("tools.capability.features", "4=1 7=0 17=1 x 18=1 4=0 4=1 4=0 4=1"), "ok ");
    // Exchanging empties the global list while handing over its contents.
    EXPECT_THAT(
        std::exchange(publishedFeatures, {}),
        ElementsAre("shellActionBrowse=1", "cmdShellAction=0", "displayTopologyModesSet=1"));
    EXPECT_TRUE(Fields()->guestCaps.shellActionBrowse);
    EXPECT_TRUE(Fields()->guestCaps.displayTopologyModesSet);
    EXPECT_EQ(Ask("tools.capability.unity", "1"), "ok ");
    Settle();
    EXPECT_THAT(SavedConfig(), testing::HasSubstr("unity.wasCapable = \"TRUE\""));
    EXPECT_EQ(Ask("tools.capability.dnd_version", "1"), "failed Invalid protocol version.");
    // A version above the host's is accepted, yet the query that follows still answers 4, not 7.
    EXPECT_EQ(Ask("tools.capability.dnd_version", "7"), "ok ");
    EXPECT_EQ(Ask("qev.capability.dnd_version", ""), "ok 4");
    EXPECT_EQ(Ask("tools.capability.hgfs_server", "tools-upgrader 1"), "ok ");
    // The upgrader's registration doesn't change the default channel; it is found only when asked
    // for by name.
    EXPECT_EQ(Tools_GetHgfsChannel(), "toolbox");
    EXPECT_EQ(Tools_GetHgfsChannel("tools-upgrader"), "tools-upgrader");
}

// Only a guest that can is asked; the others' clients hear at once.
TEST_F(Tools, DisplaysNeedCapabilities) {
    // Static because the callback is passed as a plain function pointer and can't capture. It
    // therefore outlives the test body and is cleared first.
    static std::vector<bool> done;
    done.clear();
    ASSERT_TRUE(PowerOnModule("Tools"));
    const auto set = [](std::vector<GuestDisplayRect> displays) {
        ToolsSetDisplayTopology(
            displays, [](void*, bool ok) { done.push_back(ok); }, nullptr);
    };
    const GuestDisplayRect left = {0, 0, 1024, 768};
    sent.clear();
    set({left});
    EXPECT_EQ(Ask("tools.capability.display_topology_set", "2"), "ok ");
    set({left, {-800, 0, 0, 600}});
    // Both requests so far failed without a message: the first came before the capability was
    // announced, the second has a display reaching from -800 to 0. Each client was told false
    // right away.
    EXPECT_THAT(sent, IsEmpty());
    EXPECT_THAT(done, ElementsAre(false, false));
    set({left, {1024, 0, 2048, 768}});
    ASSERT_EQ(sent.size(), 1u);
    // Rectangles are given by their edges but sent as position and size: 1024 to 2048 becomes
    // position 1024 and width 2048 - 1024 = 1024. The number of displays comes first.
    EXPECT_EQ(sent[0].message,
              "toolbox-dnd: DisplayTopology_Set 2 , 0 0 1024 768 , 1024 0 1024 768");
    // Success is reported only now, with the guest's answer, and not when the message is sent.
    sent[0].done(sent[0].data, {.flags = GUESTRPC_ANSWERED});
    EXPECT_THAT(done, ElementsAre(false, false, true));
}

TEST_F(Tools, SoftPowerOperations) {
    static int done;
    // Success adds 1 and failure 100, so one number shows both counts: 101 is one of each. A
    // request refused with FALSE must not call back at all, or the sums below would be off.
    const auto count = [](bool ok, void*) { done += ok ? 1 : 100; };
    done = 0;
    ASSERT_TRUE(PowerOnModule("Tools"));
    EXPECT_FALSE(ToolsRunningStatus_RequestStateChange(TOOLS_HALT, count, nullptr));
    StartTools();
    // Running tools aren't enough for every operation; a resume can't be requested this way.
    EXPECT_FALSE(ToolsRunningStatus_RequestStateChange(TOOLS_RESUME, count, nullptr));

    // The script fails; the second time the machine goes on without it.
    sent.clear();
    EXPECT_TRUE(ToolsRunningStatus_RequestStateChange(TOOLS_HALT, count, nullptr));
    // Only one operation can be pending, so the same request is refused until the script has
    // reported.
    EXPECT_FALSE(ToolsRunningStatus_RequestStateChange(TOOLS_HALT, count, nullptr));
    EXPECT_EQ(sent.back().message, "toolbox: OS_Halt");
    RunScript(TOOLS_HALT, false);
    EXPECT_EQ(done, 100);
    // The first failure is shown to the user and the machine stays on.
    EXPECT_THAT(TakePosted(), ElementsAre("msg.tools.haltFailed"));
    EXPECT_THAT(hard, IsEmpty());
    EXPECT_TRUE(ToolsRunningStatus_RequestStateChange(TOOLS_HALT, count, nullptr));
    RunScript(TOOLS_HALT, false);
    EXPECT_EQ(done, 101);
    // The repeated halt powers off although its script failed too, and the client hears success,
    // which brings done from 100 to 101.
    EXPECT_THAT(hard, ElementsAre("off"));

    // After a reboot the guest's power-on script runs; a failed one leaves nothing behind.
    EXPECT_TRUE(ToolsRunningStatus_RequestStateChange(TOOLS_REBOOT, count, nullptr));
    RunScript(TOOLS_REBOOT, false);
    EXPECT_TRUE(ToolsRunningStatus_RequestStateChange(TOOLS_REBOOT, count, nullptr));
    RunScript(TOOLS_REBOOT, true);
    // Announcing the capability again is how the rebooted guest shows that it is back. That makes
    // the host send the power-on script.
    EXPECT_EQ(Ask("tools.capability.statechange", ""), "ok ");
    Settle();
    EXPECT_EQ(sent.back().message, "toolbox: OS_PowerOn");
    RunScript(TOOLS_POWER_ON, true);

    // Nor does a guest that announces a reboot and stays.
    EXPECT_TRUE(ToolsRunningStatus_RequestStateChange(TOOLS_REBOOT, count, nullptr));
    RunScript(TOOLS_REBOOT, true);
    EXPECT_FALSE(ToolsRunningStatus_RequestStateChange(TOOLS_HALT, count, nullptr));
    // The announced reboot still blocks other requests. Moving the clock by 61 seconds lets it
    // lapse, and the same halt is then accepted.
    virtualUs += 61'000'000;
    EXPECT_TRUE(ToolsRunningStatus_RequestStateChange(TOOLS_HALT, count, nullptr));

    // A guest that is reset meanwhile doesn't report any more, and its tools are gone.
    done = 0;
    Device* const tools = Device_Lookup("Tools");
    // The halt accepted above is still pending here. The reset has to end it with exactly one
    // failure, since its client would otherwise wait forever.
    tools->ops->reset(tools);
    Settle();
    EXPECT_EQ(done, 100);
    EXPECT_EQ(Tools_GetRunningStatus(), TOOLS_NOT_RUNNING);
}

// Window contents come in pieces, and pile up only so far.
TEST_F(Tools, WindowContentsAreAssembled) {
    ASSERT_TRUE(PowerOnModule("Tools"));
    // Builds big-endian 32-bit words, as XDR uses them; the cast keeps the low eight bits of each
    // shift. 0x8000001 becomes the bytes 08 00 00 01.
    const auto words = [](std::initializer_list<uint32_t> numbers) {
        std::string bytes;
        for (const uint32_t number : numbers) {
            for (const int shift : {24, 16, 8, 0}) {
                bytes += static_cast<char>(number >> shift);
            }
        }
        return bytes;
    };
    const auto ask = [&](const char* step, const std::string& message) {
        return Ask("unity.window.contents."s + step, message);
    };
    // XDR pads data to a multiple of four bytes and this helper adds no padding, so sizes passed
    // to it must be multiples of four.
    const auto chunk = [&](uint32_t number, uint32_t size) {
        return ask("chunk", words({1, 1, 7, number, size}) + std::string(size, 'x'));
    };
    EXPECT_EQ(ask("start", words({1, 1, 7, 10, 10, 0})), "failed Image length is zero");
    // One byte more than 128 MiB.
    EXPECT_EQ(ask("start", words({1, 1, 7, 10, 10, 0x8000001})),
              "failed Maximum image size exceeded");
    EXPECT_EQ(ask("start", words({1, 1, 7, 10, 10, 100})), "ok ");
    // The image has 100 bytes. After 60, chunk 0 is refused because 1 is due, 44 more would make
    // 104, and ending is too early. None of these failures drops the transfer: 40 bytes still
    // complete it, and even an end for window 8 leaves it open for window 7.
    EXPECT_EQ(chunk(0, 60), "ok ");
    EXPECT_EQ(chunk(0, 40), "failed Mismatched chunk");
    EXPECT_EQ(chunk(1, 44), "failed Out of space");
    EXPECT_EQ(ask("end", words({1, 1, 7})), "failed Incomplete window contents");
    EXPECT_EQ(chunk(1, 40), "ok ");
    EXPECT_EQ(ask("end", words({1, 1, 8})), "failed Mismatched window ID");
    EXPECT_EQ(ask("end", words({1, 1, 7})), "ok ");
    EXPECT_EQ(ask("end", words({1, 0})), "failed Invalid data");
    EXPECT_EQ(ask("end", words({2, 1, 7})), "failed Error deserializing data");

    for (int i = 0; i < 300; ++i) {
        // Requests beyond the limit are answered with ok as well; only the stored count shows that
        // 256 of the 300 were kept.
        EXPECT_EQ(Ask("unity.operation.request", words({1, 1, 0, 7, 1, 0})), "ok ");
    }
    int32_t stored = 0;
    EXPECT_GE(Vmdb_CountArrayElements(QEVVmdb_AllocCtx().get(), "qev/unity/unityRequestOperation/#",
                                      &stored),
              0);
    EXPECT_EQ(stored, 256);
    // Starting at 100 keeps each name, a100 to a399, four characters long, which the fixed length
    // word in front of it requires.
    for (int i = 100; i < 400; ++i) {
        EXPECT_EQ(
            Ask("tools.ghi.protocolhandler.info", words({1, 4}) + "http" + words({4}) + "a" +
                                                      std::to_string(i) + words({4}) + "/bin"),
            "ok ");
    }
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    std::string scheme = "qev/ghIntegration/protocolHandlers/#";
    // Replaces the # in scheme with the first existing entry, so that the handler list below it
    // can be addressed.
    ASSERT_EQ(Vmdb_GetNextSibling(context.get(), scheme, &scheme), VMDB_SUCCESS);
    EXPECT_GE(Vmdb_CountArrayElements(context.get(), scheme + "handlerList/#", &stored), 0);
    EXPECT_EQ(stored, 256);
}

TEST_F(Tools, ClientsChooseWhereManifestsAreKept) {
    const char path[] = "guest/guestInfo/toolsManifestInfo/hostManifestCacheDir";
    ownTreePoll = VmdbOnPoll_CreateForClass(PollMaskMain);
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    // Set before power-on, so the module has to read the value itself instead of waiting for a
    // change.
    ASSERT_GE(Vmdb_Set(context.get(), path, "/early"), 0);
    ASSERT_TRUE(PowerOnModule("Tools"));
    EXPECT_EQ(cacheDirectory, "/early");
    for (const char* value : {"/late", ""}) {  // no value changes nothing
        ASSERT_GE(Vmdb_Set(context.get(), path, value), 0);
        // Iterates over a copy, since a callback may add or remove timers.
        for (const machineTest::Timer& callback : std::vector(machineTest::timers)) {
            callback.callback(callback.data);
        }
        EXPECT_EQ(cacheDirectory, "/late");
    }
    ownTreePoll.reset();
}

TEST_F(Tools, TheGuestsWindowServerIsPublished) {
    ASSERT_TRUE(PowerOnModule("Tools"));
    // Four words, the last being the string length 3, then three characters, a padding byte, and
    // the port 0x0FA0 = 4000. The byte 0xC3 at index 18 starts a two-byte UTF-8 sequence that the
    // zero after it can't finish.
    const std::string message = "\0\0\0\1\0\0\0\1\0\0\0\2\0\0\0\3ab\xC3\0\0\0\x0F\xA0"s;
    const auto send = [](const std::string& text) {
        return takeServer(
            nullptr, {.payload = {reinterpret_cast<const uint8_t*>(text.data()), text.size()}});
    };
    EXPECT_EQ(send(message), VMCI_ERROR_NOT_INITIALIZED);  // no UTF-8
    std::string valid = message;
    valid[18] = 'c';
    // Twenty bytes hold the whole address but end just before the port.
    EXPECT_EQ(send(valid.substr(0, 20)), VMCI_ERROR_NOT_INITIALIZED);
    // Success returns a byte count, 24 + 24 = 48, where failures return an error code.
    EXPECT_EQ(send(valid), static_cast<int32_t>(24 + valid.size()));
    Settle();
    std::string address;
    int32_t port = 0;
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    EXPECT_GE(Vmdb_Get(context.get(), "qev/unity/pbrpcServer/address", &address), 0);
    EXPECT_GE(Vmdb_GetInt(context.get(), "qev/unity/pbrpcServer/port", &port), 0);
    EXPECT_EQ(address, "abc");
    EXPECT_EQ(port, 4000);
}

TEST_F(Tools, GuestInformationIsChecked) {
    ASSERT_TRUE(PowerOnModule("Tools"));
    // The little-endian word in front is 17. The table sends the same block with 16 as well, and
    // only that one is accepted.
    const std::string nics = "\x11\0\0\0"s + std::string(2'432, '\0');
    // The type is checked before its data: 11 is refused whatever follows, while 04 passes as a
    // type and fails on the empty second argument. Rows with zero bytes need the s suffix, because
    // a plain literal would end at the first zero.
    const struct {
        std::string arguments;
        const char* reply;
    } kCases[] = {
        {" 1 ", "failed Request too small to be valid"},
        {" 1xx", "failed At least two arguments expected"},
        {" 0 x", "failed Invalid guest information type."},
        {" 11 x", "failed Invalid guest information type."},
        {" 11 ", "failed Invalid guest information type."},
        {" 04 ", "failed Invalid second argument."},
        {" 1 host", "ok "},
        {" 1 \xFF", "failed Not a valid UTF-8 string"},
        {" 2 " + nics, "failed Invalid second argument"},
        {" 2 \x10" + nics.substr(1), "ok "},
        {" 3 \x01short", "failed Error updating Vmdb"},
        {" 3 "s + '\0', "ok "},
        {" 8 short", "failed GuestMemInfo: Invalid second argument"},
        {" 9 \0\0\0\x02\0\0\0\x01"s, "failed Invalid backdoor request"},
        {" 9 \0\0\0\x03"s, "ok "},
    };
    for (const auto& test : kCases) {
        EXPECT_EQ(Ask("SetGuestInfo", test.arguments), test.reply) << test.arguments;
    }

    // Statistics with ever new ids. Clients that don't want to be told find them all the same.
    GuestStats_GetFields(Device_Lookup("GuestStats"))->notificationTime = -1;
    const std::string entry = "\x2E\0\0\0\x0A\0_tools/v1\0\x02\0"s;
    for (uint16_t id = 2; id < 1'500; ++id) {
        // Low byte first: id 300 = 0x012C gives 2C 01. The braces make a string of exactly two
        // characters, zero bytes included.
        const std::string bytes = {static_cast<char>(id), static_cast<char>(id >> 8)};
        EXPECT_EQ(Ask("SetGuestInfo", " 8 \x05"s + std::string(111, '\0') + entry + bytes +
                                          "\x01\0\x01\x01\0\x01"s),
                  "ok ");
    }
    // Ids 2 to 1,499 are 1,498 different statistics. Those past 1,024 are dropped although the
    // guest is told ok.
    EXPECT_EQ(GuestStats_GetFields(Device_Lookup("GuestStats"))->guestStats.size(), 1'024u);
    Settle();
    int32_t count = 0;
    EXPECT_GE(Vmdb_CountArrayElements(QEVVmdb_AllocCtx().get(),
                                      "qev/zorad/fields/GuestStats/guestStats/#", &count),
              0);
    EXPECT_EQ(count, 1'024);
}

// Every command, in any order and with any arguments, while clients ask for power operations.
TEST_F(Tools, OutliveAnyGuest) {
    Configure("isolation.tools.unity.disable = FALSE\n");
    for (const char* module : {"Tools", "GuestAppMonitor", "ToolInstall", "ToolsDeployPkg"}) {
        ASSERT_TRUE(PowerOnModule(module));
    }
    // Guards the loop below against running on a nearly empty command table and so proving
    // nothing.
    EXPECT_GT(commands.size(), 55u);
    std::vector<std::string> names;
    for (const auto& [name, handler] : commands) {
        names.push_back(name);
    }
    // A fixed seed, so that a failing run can be repeated.
    std::minstd_rand random(1);
    const auto below = [&](size_t limit) { return random() % limit; };
    const auto makeArguments = [&] {
        static constexpr const char* kWords[] = {"0",    "1", "-1",        "toolbox", "4294967296",
                                                 "17=1", "{", "enableDnD", "%s",      "/tmp/"};
        std::string text;
        // A third of the arguments are XDR words from 0 to 4, small enough to pass as versions,
        // flags and lengths and get further into the decoders. The rest are words with zero to two
        // spaces between them, so neighbours may run together. 4294967296 is 2^32, one more than
        // 32 bits hold.
        const bool isXdr = below(3) == 0;
        for (size_t i = below(40); i > 0; --i) {
            text += isXdr ? std::string(3, '\0') + static_cast<char>(below(5))
                          : kWords[below(std::size(kWords))] + std::string(below(3), ' ');
        }
        return text;
    };
    for (int i = 0; i < 5'000; ++i) {
        const std::string& name = names[below(names.size())];
        // SetGuestInfo gets a type from 0 to 13 in front, valid and invalid ones, because random
        // words would seldom get past its type check.
        Ask(name, name == "SetGuestInfo" ? " " + std::to_string(below(14)) + " " + makeArguments()
                                         : makeArguments());
        if (below(8) == 0 && !sent.empty()) {
            // Copied and removed before the callback runs, because the callback may change sent,
            // and no message with the same data should be answered a second time.
            const Sent message = sent[below(sent.size())];
            std::erase_if(sent, [&](const Sent& one) { return one.data == message.data; });
            if (message.done != nullptr) {
                message.done(message.data, {GUESTRPC_ANSWERED, GUESTRPC_OK, makeArguments()});
            }
        }
        if (below(8) == 0) {
            // Ten seconds at a time, so that pending operations sometimes expire and sometimes
            // don't.
            virtualUs += 10'000'000;
            RunTimers();
            // Covers five consecutive operations starting at TOOLS_HALT. The result is ignored,
            // since a refusal is as good as an acceptance here.
            ToolsRunningStatus_RequestStateChange(
                static_cast<ToolsStateChange>(TOOLS_HALT + below(5)), [](bool, void*) {}, nullptr);
        }
    }
    // Powers off with whatever messages and operations the loop left unfinished, so their cleanup
    // is exercised too.
    PowerOff();
}

}  // namespace
