// The number of virtual CPUs and their nodes, as the configuration has them.
#include "vmcore/memory/numa.h"

#include <gmock/gmock.h>

#include <bit>
#include <fstream>

#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/numVCPUs.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"

using testing::ElementsAre;

namespace {

std::string logged;
std::vector<std::string> messages;
int hostCPUs;
CheckpointMode mode;

}  // namespace

int Hostinfo_NumProcessors() { return hostCPUs; }
CheckpointMode Checkpoint_GetMode() { return mode; }

namespace {

class NUMA : public testing::Test {
  protected:
    void SetUp() override {
        hostCPUs = 4096;
        mode = CHECKPOINT_MODE_IDLE;
        theCurrentVM = &vm_;
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        Log_StartCustomOutput([](int, const char* text) { logged += text; }, LOG_LEVEL_VERBOSE);
        MsgCallbacks callbacks = {};
        callbacks.postHook = [](MsgSeverity, const MsgList& list) {
            messages.push_back(MsgList_GetMsgID(list));
        };
        callbacks.post = [](MsgSeverity, const char*, const std::string&) {};
        Msg_SetCallbacks(callbacks);
        messages.clear();
    }
    void TearDown() override {
        DevicesPowerOffAll();
        theCurrentVM = nullptr;
        Msg_Exit();
        ConfigDB_Exit();
        Log_Shutdown();
    }

    void Configure(const std::string& text) {
        std::ofstream(path_) << "config.version = 8\nvirtualHW.version = 16\n" << text;
        ASSERT_TRUE(ConfigDB_Load(path_));
    }
    // Powers on again with the configuration as it is.
    bool PowerOn() {
        DevicesPowerOffAll();
        CPUID_PowerOff();
        logged.clear();
        return PowerOnModule("NumVCPUs") && PowerOnModule("NUMA");
    }
    static std::vector<int> Nodes(int numVCPUs) {
        std::vector<int> nodes;
        for (int vcpu = 0; vcpu < numVCPUs; vcpu++) {
            nodes.push_back(NUMA_GetNodeOfVCPU(vcpu));
        }
        return nodes;
    }

    VM vm_;
    const TestDirectory directory_;
    const std::string path_ = directory_.Path("vm.qev");
};

TEST_F(NUMA, CountsTheVirtualCPUs) {
    const struct {
        const char* configuration;
        int hostCPUs;
        const char* message;  // null: accepted
    } cases[] = {
        {"", -1, nullptr},
        {"numVCPUs = 0", 8, "msg.qev.noVCPUsConfigured"},
        {"numVCPUs = 2048", 2048, nullptr},
        {"numVCPUs = 2049", 4096, "msg.qev.tooManyVCPUs"},
        {"numVCPUs = 2", -1, "msg.qev.countFailedForCPUs"},
        {"numVCPUs = 9", 8, "msg.qev.insufficientCPUs"},
        {"numVCPUs = 9\nnumVCPUs.overcommit = TRUE", 8, nullptr},
    };
    for (const auto& row : cases) {
        Configure(row.configuration);
        hostCPUs = row.hostCPUs;
        messages.clear();
        EXPECT_EQ(PowerOnModule("NumVCPUs"), row.message == nullptr) << row.configuration;
        if (row.message != nullptr) {
            EXPECT_THAT(messages, ElementsAre(row.message));
            continue;
        }
        int members = 0;
        for (uint64_t word : vcpuSetFull.words) {
            members += std::popcount(word);
        }
        EXPECT_EQ(members, vm_.numVCPUs);
        EXPECT_EQ(vcpuSetFull.words[0] & 1, 1u);
    }
}

TEST_F(NUMA, GroupsTheVirtualCPUs) {
    const struct {
        const char* configuration;
        int numNodes;
        int largestNode;
        int coresPerSocket;  // afterwards; 0: as it was
    } cases[] = {
        {"numVCPUs = 8", 1, 8, 0},
        {"numVCPUs = 9", 2, 8, 0},
        {"numVCPUs = 12\ncpuid.coresPerSocket = 6", 2, 6, 0},
        {"numVCPUs = 12\ncpuid.coresPerSocket = 12", 2, 8, 0},
        {"numVCPUs = 12\ncpuid.coresPerSocket.auto = TRUE", 2, 8, 4},
        {"numVCPUs = 12\nvcpu.hotadd = TRUE", 1, 12, 0},
        {"numVCPUs = 12\nvcpu.hotadd = TRUE\ncpuid.coresPerSocket.auto = TRUE", 1, 12, 1},
        {"numVCPUs = 4\nvcpu.hotadd = TRUE\nnuma.allowHotadd = TRUE", 1, 8, 0},
        {"numVCPUs = 12\nnuma.vcpu.maxPerVirtualNode = 3", 4, 3, 0},
        {"numVCPUs = 128\nnuma.vcpu.maxPerVirtualNode = 1", 128, 1, 0},
    };
    for (const auto& row : cases) {
        Configure(row.configuration);
        ASSERT_TRUE(PowerOn()) << row.configuration;
        EXPECT_TRUE(NUMA_IsExposed());
        EXPECT_EQ(NUMA_GetNumNodes(), row.numNodes) << row.configuration;
        EXPECT_EQ(NUMA_GetVCPUsPerNode(), row.largestNode) << row.configuration;
        if (row.coresPerSocket != 0) {
            EXPECT_EQ(ConfigDB_GetInt32(1, "cpuid.coresPerSocket"), row.coresPerSocket);
        }
    }
    Configure("numVCPUs = 12\ncpuid.coresPerSocket = 6");
    ASSERT_TRUE(PowerOn());
    EXPECT_THAT(Nodes(12), ElementsAre(0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1));
    Configure("numVCPUs = 4\nvcpu.hotadd = TRUE\nnuma.allowHotadd = TRUE");
    ASSERT_TRUE(PowerOn());
    EXPECT_EQ(NUMA_GetNodeOfVCPU(8), 1) << "one that may be added";
}

TEST_F(NUMA, RefusesTooManyNodes) {
    // Sockets of 12 fill nodes of 8 and 4 in turn.
    for (const char* configuration :
         {"numVCPUs = 129\nnuma.vcpu.maxPerVirtualNode = 1",
          "numVCPUs = 996\nnuma.vcpu.maxPerVirtualNode = 8\ncpuid.coresPerSocket = 12"}) {
        Configure(configuration);
        messages.clear();
        EXPECT_FALSE(PowerOn());
        EXPECT_THAT(messages, ElementsAre("msg.numa.invalidNumaConfig"));
    }
    Configure("numa.vcpu.maxPerVirtualNode = -1");
    EXPECT_FALSE(PowerOn());
}

TEST_F(NUMA, KeepsItsChoiceWhileTheShapeStays) {
    Configure("numVCPUs = 16\ncpuid.coresPerSocket = 2");
    ASSERT_TRUE(PowerOn());
    EXPECT_EQ(ConfigDB_GetInt32(0, "numa.autosize.cookie"), 160'022);
    ConfigDB_SetInt32(4, "numa.autosize.vcpu.maxPerVirtualNode");
    ASSERT_TRUE(PowerOn());
    EXPECT_EQ(NUMA_GetVCPUsPerNode(), 4) << "an earlier choice";
    ConfigDB_SetInt32(4, "cpuid.coresPerSocket");
    ASSERT_TRUE(PowerOn());
    EXPECT_EQ(NUMA_GetVCPUsPerNode(), 8);

    // Cookies of older hardware versions are renewed, unknown ones ignored.
    const struct {
        int cookie;
        bool valid;
        int nodeSize;
    } cookies[] = {{160'001, true, 4}, {160'043, false, 8}, {160'040, false, 8}};
    for (const auto& row : cookies) {
        ConfigDB_SetInt32(row.cookie, "numa.autosize.cookie");
        ConfigDB_SetInt32(4, "numa.autosize.vcpu.maxPerVirtualNode");
        ASSERT_TRUE(PowerOn());
        EXPECT_EQ(NUMA_GetVCPUsPerNode(), row.nodeSize) << row.cookie;
        EXPECT_EQ(ConfigDB_GetInt32(0, "numa.autosize.cookie"), 160'042);
        EXPECT_EQ(logged.find("Invalid NUMA cookie") == std::string::npos, row.valid);
    }

    mode = CHECKPOINT_MODE_RESTORING;
    ConfigDB_SetInt32(2, "numa.autosize.vcpu.maxPerVirtualNode");
    ConfigDB_SetInt32(1, "numa.autosize.cookie");
    ASSERT_TRUE(PowerOn());
    EXPECT_EQ(NUMA_GetVCPUsPerNode(), 2) << "the guest runs with these nodes";
}

TEST_F(NUMA, HidesNodesFromOldHardware) {
    Configure("numVCPUs = 16");
    ConfigDB_SetInt32(7, "virtualHW.version");
    ASSERT_TRUE(PowerOn());
    EXPECT_FALSE(NUMA_IsExposed());
    EXPECT_EQ(NUMA_GetNumNodes(), 1);
    EXPECT_EQ(NUMA_GetVCPUsPerNode(), 16);
}

}  // namespace
