// The host as the process sees it; its kernel, clocks, processors and nodes are this file's.
#include "qev/main/host/host.h"

#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mman.h>

#include <cerrno>
#include <fstream>
#include <set>

#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/posix.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/util.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/user/msg.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

extern "C" const ModuleInitEntry initRow21;  // "Host"

namespace {

std::string logged;
std::vector<std::string> messages;  // posts, hints and questions
unsigned answer;
int kernel[3];
bool directoryFails;
int clockRateError;

cpu_set_t affinity;
int maxNode;  // -1: no nodes
int runsOnNode;
unsigned long memoryNodes;

cpu_set_t CPUs(std::initializer_list<int> list) {
    cpu_set_t set;
    CPU_ZERO(&set);
    for (int cpu : list) {
        CPU_SET(cpu, &set);
    }
    return set;
}

const HostNumaOps kNuma = {
    .available = [] { return 0; },
    .maxNode = [] { return maxNode; },
    .nodeToCPUs =
        [](int node, unsigned long* mask, int) {
            mask[0] = node == 1 ? 0 : 3ul << node;  // node 1 has only memory
            return 0;
        },
    .nodeSize64 = [](int, long long*) { return 1ll << 30; },
    .runOnNode =
        [](int node) {
            runsOnNode = node;
            return 0;
        },
    .setMembind = [](const unsigned long* mask) { memoryNodes = mask[0]; },
};

}  // namespace

const HostNumaOps* Host_LoadLibnuma() { return maxNode < 0 ? nullptr : &kNuma; }
int Hostinfo_OSVersion(unsigned index) { return kernel[index]; }
int Hostinfo_NumProcessors() { return 4; }
bool PTSC_Init(uint64_t) { return true; }
bool Util_EnsureDirectory(const std::string&, mode_t) { return !directoryFails; }
int VMMon_SetHostClockRate(unsigned) {
    errno = clockRateError;
    return -1;
}
extern "C" int sched_getaffinity(pid_t, size_t, cpu_set_t* set) noexcept {
    *set = affinity;
    return 0;
}
extern "C" int sched_setaffinity(pid_t, size_t, const cpu_set_t* set) noexcept {
    if (CPU_COUNT(set) == 0) {
        errno = EINVAL;
        return -1;
    }
    affinity = *set;
    return 0;
}

namespace {

class Host : public testing::Test {
  protected:
    void SetUp() override {
        answer = 0;
        directoryFails = false;
        kernel[0] = 6;
        affinity = CPUs({0, 1, 2, 3});
        maxNode = -1;
        PollDefault_Init();
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        Log_StartCustomOutput([](int, const char* text) { logged += text; }, LOG_LEVEL_VERBOSE);
        MsgCallbacks callbacks = {};
        callbacks.postHook = [](MsgSeverity, const MsgList& list) {
            for (const MsgList_Message& message : list.messages) {
                messages.push_back(message.id);
            }
        };
        callbacks.post = [](MsgSeverity, const char*, const std::string&) {};
        callbacks.question = [](std::span<const std::string>, unsigned, const char* id,
                                const std::string&) {
            messages.push_back(id);
            return answer;
        };
        callbacks.hint = [](MsgHintType, const char* id, const std::string&) {
            messages.push_back(id);
            return static_cast<MsgHintAnswer>(answer);
        };
        Msg_SetCallbacks(callbacks);
        logged.clear();
        messages.clear();
    }
    void TearDown() override {
        Msg_Exit();
        ConfigDB_Exit();
        Poll_Exit();
        Log_Shutdown();
    }
    static void Configure(std::initializer_list<const char*> settings) {
        ConfigDB_ClearDictionary(ConfigLayer::NonPersistent);
        for (const char* setting : settings) {
            ConfigDB_SetFromString(ConfigLayer::NonPersistent, setting, ConfigReplace::Yes);
        }
    }
};

TEST_F(Host, AsksWhetherToStartWithoutPreferences) {
    EXPECT_TRUE(initRow21.init());
    EXPECT_THAT(messages, IsEmpty());
    directoryFails = true;
    EXPECT_TRUE(initRow21.init());
    answer = 1;  // cancel
    EXPECT_FALSE(initRow21.init());
    EXPECT_THAT(messages, ElementsAre("msg.hostPosix.userdir", "msg.hostPosix.userdir"));
}

TEST_F(Host, RefusesOldKernels) {
    const struct {
        int version[3];
        bool accepted;
    } cases[] = {{{2, 6, 31}, false}, {{2, 6, 32}, true}, {{2, 5, 40}, false},
                 {{2, 7, 0}, true},   {{3, 0, 0}, true},  {{1, 9, 99}, false}};
    for (const auto& row : cases) {
        std::copy(std::begin(row.version), std::end(row.version), kernel);
        messages.clear();
        VM vm;
        theCurrentVM = &vm;
        EXPECT_EQ(PowerOnModule("Host"), row.accepted);
        EXPECT_EQ(messages.size(), row.accepted ? 0u : 2u);
        DevicesPowerOffAll();
        theCurrentVM = nullptr;
    }
}

TEST_F(Host, RunsOnTheProcessorsOfTheConfiguration) {
    const struct {
        std::initializer_list<const char*> settings;
        cpu_set_t cpus;
        std::vector<std::string> messages;
    } cases[] = {
        {{}, CPUs({0, 1, 2, 3}), {}},
        {{"processor2.use=FALSE"}, CPUs({0, 1, 3}), {}},
        {{"processors.default=NONE", "processor1.use=TRUE"}, CPUs({1}), {}},
        {{"processors.default=none"}, CPUs({0, 1, 2, 3}), {"msg.hostPosix.affinityFailed"}},
        {{"processors.default=some"}, CPUs({0, 1, 2, 3}), {}},
    };
    for (const auto& row : cases) {
        affinity = CPUs({0, 1, 2, 3});
        messages.clear();
        Configure(row.settings);
        Host_PlaceProcess();
        EXPECT_TRUE(CPU_EQUAL(&affinity, &row.cpus)) << std::data(row.settings);
        EXPECT_EQ(messages, row.messages);
    }
}

TEST_F(Host, RunsOnTheNodesOfTheConfiguration) {
    maxNode = 2;
    const struct {
        std::initializer_list<const char*> settings;
        std::set<int> node;
        unsigned long memoryNodes;  // ~0: that of the processors
    } cases[] = {
        {{}, {-1}, 0},
        {{"processors.NUMAnode=1", "memory.NUMAnode=2"}, {1}, 4},
        {{"processors.NUMAnode=3", "memory.NUMAnode=-1"}, {-1}, 0},
        {{"processors.NUMAnode=auto", "memory.NUMAnode=auto"}, {0, 2}, ~0ul},
        {{"processors.NUMAnode=auto", "processor0.use=TRUE"}, {-1}, 0},
    };
    for (const auto& row : cases) {
        runsOnNode = -1;
        memoryNodes = 0;
        Configure(row.settings);
        Host_PlaceProcess();
        EXPECT_TRUE(row.node.contains(runsOnNode)) << runsOnNode;
        EXPECT_EQ(memoryNodes, row.memoryNodes == ~0ul ? 1ul << runsOnNode : row.memoryNodes);
    }
    EXPECT_THAT(logged, HasSubstr("The specifed NUMA node 3 is ignored: the host has only 3"));
    EXPECT_THAT(logged, HasSubstr("NUMA node 2: 1024MB, cpus 0x0000000c 0x00000000"));
}

TEST_F(Host, HintsOnceAtAMissingTimer) {
    clockRateError = EBUSY;
    answer = 2;  // not shown
    EXPECT_EQ(Host_SetClockRate(1000), 0);
    answer = 0;
    EXPECT_EQ(Host_SetClockRate(1000), 0);
    EXPECT_EQ(Host_SetClockRate(1000), 0);
    EXPECT_THAT(messages, ElementsAre("msg.hostlinux.rtcopen4", "msg.hostlinux.rtcopen4"));
    clockRateError = 0;
    EXPECT_EQ(Host_SetClockRate(1000), -1);
}

}  // namespace
