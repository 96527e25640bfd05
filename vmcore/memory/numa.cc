#include "vmcore/memory/numa.h"

#include <algorithm>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmmon/requests.h"

namespace {

constexpr int kMaxNodes = 128;
constexpr int kMaxCoresPerSocket = 64;
constexpr int kUsualNodeSize = 8;  // virtual CPUs

constexpr const char* kCoresPerSocketKey = "cpuid.coresPerSocket";
constexpr const char* kCookieKey = "numa.autosize.cookie";
constexpr const char* kNodeSizeKey = "numa.autosize.vcpu.maxPerVirtualNode";

struct Topology {
    bool exposed = false;
    int numNodes = 0;
    int largestNode = 0;  // virtual CPUs
    uint8_t nodeOf[kVMMonMaxVCPUs] = {};
};
Topology topology;  // changes while the machine powers on and off

// The cookie records for which shape of the machine the node size was chosen. Its last digit is its
// version: 1 holds the number of virtual CPUs, 2 also the cores of a socket.
int CookieVersion() { return HWVersionQEV_ConfigGetBool("virtualHW.atLeast15") ? 2 : 1; }
int CookieOf(int numVCPUs, int coresPerSocket) {
    return numVCPUs * 10'000 + (CookieVersion() == 2 ? coresPerSocket * 10 + 2 : 1);
}

// A feature of hardware version 16 that must be asked for, too.
bool IsOptionSet(const char* key) {
    return HWVersionQEV_ConfigGetBool("virtualHW.atLeast16") && ConfigDB_GetBool(false, "%s", key);
}

void SetCoresPerSocket(int cores) {
    Log("numa: Automatically set cores per socket to %u\n", static_cast<unsigned>(cores));
    ConfigDB_SetInt32(cores, "%s", kCoresPerSocketKey);
}

int ReadCookie() {
    const int cookie = ConfigDB_GetInt32(0, "%s", kCookieKey);
    const int version = cookie % 10;
    if (version < 1 || version > CookieVersion()) {
        Log("numa: Invalid NUMA cookie.\n");
        return cookie;
    }
    if (version == CookieVersion()) {
        return cookie;
    }
    const int renewed = cookie + ConfigDB_GetInt32(1, "%s", kCoresPerSocketKey) * 10 + 1;
    ConfigDB_SetInt32(renewed, "%s", kCookieKey);
    return renewed;
}

int ManualNodeSize(int size, int coresPerSocket) {
    Log("numa: Not autosizing due to numa.vcpu.maxPerVirtualNode=%d manually setting "
        "maxPerVirtualNode is not recommended\n",
        size);
    if (coresPerSocket > 1 && size != coresPerSocket) {
        Log("numa: Mismatched numa.vcpu.maxPerVirtualNode=%d != cpuid.coresPerSocket=%d\n", size,
            coresPerSocket);
    }
    if (HWVersionQEV_ConfigGetBool("virtualHW.atLeast14") &&
        ConfigDB_GetInt32(0, "%s", kNodeSizeKey) != size) {
        ConfigDB_SetInt32(0, "%s", kCookieKey);
        ConfigDB_SetInt32(size, "%s", kNodeSizeKey);
    }
    return size;
}

int AutomaticNodeSize(int numVCPUs, int coresPerSocket) {
    const int fewest = ConfigDB_GetInt32(9, "numa.vcpu.min");
    int size = kUsualNodeSize;
    if (numVCPUs < fewest) {
        size = NUMA_AllowHotadd() ? std::max(kUsualNodeSize, std::min(fewest - 1, kVMMonMaxVCPUs))
                                  : numVCPUs;
    }
    if (numVCPUs >= fewest || NUMA_AllowHotadd()) {
        Log("numa: coresPerSocket= %d maxVcpusPerVPD= %d\n", coresPerSocket, size);
    }
    ConfigDB_SetInt32(CookieOf(numVCPUs, coresPerSocket), "%s", kCookieKey);
    ConfigDB_SetInt32(size, "%s", kNodeSizeKey);
    return size;
}

int ChooseNodeSize(int numVCPUs, int coresPerSocket) {
    const int cookie = ReadCookie();
    const int stored = ConfigDB_GetInt32(0, "%s", kNodeSizeKey);
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING &&
        HWVersionQEV_ConfigGetBool("virtualHW.atLeast14")) {
        Log("numa: Resuming from checkpoint using VPD = %d\n", stored);
        return stored;
    }
    if (const int manual = ConfigDB_GetInt32(0, "numa.vcpu.maxPerVirtualNode"); manual != 0) {
        return ManualNodeSize(manual, coresPerSocket);
    }
    if (stored != 0 && cookie == CookieOf(numVCPUs, coresPerSocket) &&
        ConfigDB_GetBool(true, "numa.autosize.once")) {
        return stored;
    }
    return AutomaticNodeSize(numVCPUs, coresPerSocket);
}

// The most cores with which sockets fill both the machine and its nodes.
int ChooseCoresPerSocket(int numVCPUs, int nodeSize) {
    int cores = std::min(nodeSize, kMaxCoresPerSocket);
    while (numVCPUs % cores != 0 || nodeSize % cores != 0) {
        cores--;
    }
    return cores;
}

// Fills one node after the other. A socket stays within its node unless it is larger than that.
Topology AssignNodes(int numVCPUs, int coresPerSocket, int nodeSize) {
    Topology result = {.exposed = true};
    const int last = NUMA_AllowHotadd() ? kVMMonMaxVCPUs : numVCPUs;
    int node = 0;
    int inNode = 0;
    for (int vcpu = 0; vcpu < last; vcpu++) {
        const bool newSocket = vcpu > 0 && vcpu % coresPerSocket == 0;
        if (inNode == nodeSize || (newSocket && nodeSize < coresPerSocket + inNode)) {
            node++;
            inNode = 0;
        }
        inNode++;
        result.largestNode = std::max(result.largestNode, inNode);
        result.nodeOf[vcpu] = static_cast<uint8_t>(std::min(node, kMaxNodes - 1));
        if (vcpu == numVCPUs - 1) {
            result.numNodes = node + 1;
        }
    }
    return result;
}

bool BuildTopology(int numVCPUs, int nodeSize) {
    if (!HWVersionQEV_ConfigGetBool("numa.available")) {
        if (nodeSize < numVCPUs) {
            Log("numa: virtual NUMA topology will not be exposed to guest.\nvNUMA is only "
                "supported on VMs with HW version >= 8\n");
        }
        topology = {.numNodes = 1, .largestNode = numVCPUs};
        return true;
    }
    topology = AssignNodes(numVCPUs, CPUID_GetCoresPerSocket(true), nodeSize);
    if (topology.numNodes <= kMaxNodes) {
        return true;
    }
    topology = {};
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.numa.invalidNumaConfig)The virtual machine cannot be powered on "
                      "because the configuration is creating too many NUMA nodes.  Adjust the "
                      "cpuid.coresPerSocket and numa.vcpu.maxPerVirtualNode settings to lower the "
                      "NUMA node count to %1$d or fewer.",
                      kMaxNodes);
    return false;
}

void NUMA_PowerOff(Device* device) {
    topology = {};
    Device_DefaultPowerOff(device);
}

bool NUMA_PowerOn() {
    static constexpr DeviceOps kOps = {
        .powerOff = NUMA_PowerOff,
    };
    const int numVCPUs = theCurrentVM->numVCPUs;
    const bool chooseCores = HWVersionQEV_ConfigGetBool("cpuid.supportsMulticore") &&
                             IsOptionSet("cpuid.coresPerSocket.auto");
    int nodeSize = numVCPUs;
    if (ConfigDB_GetBool(false, "vcpu.hotadd") && !NUMA_AllowHotadd()) {
        Log("numa: Hot add is enabled and vNUMA hot add is disabled, forcing UMA.\n");
        if (chooseCores) {
            SetCoresPerSocket(1);
        }
    } else {
        nodeSize = ChooseNodeSize(numVCPUs, chooseCores ? 1 : CPUID_GetCoresPerSocket(true));
        if (nodeSize <= 0) {
            Log("numa: Cannot power on with invalid VPD size.\n");
            return false;
        }
        if (chooseCores) {
            SetCoresPerSocket(ChooseCoresPerSocket(numVCPUs, nodeSize));
        }
    }
    ConfigDB_WriteConfig();  // a later power-on finds the same nodes
    if (!BuildTopology(numVCPUs, nodeSize)) {
        return false;
    }
    Device_Register(new Device("NUMA", &kOps));
    return true;
}

}  // namespace

bool NUMA_IsExposed() { return topology.exposed; }
int NUMA_GetNumNodes() { return topology.numNodes; }
int NUMA_GetVCPUsPerNode() { return topology.largestNode; }
uint8_t NUMA_GetNodeOfVCPU(int vcpu) { return topology.nodeOf[vcpu]; }
bool NUMA_AllowHotadd() { return IsOptionSet("numa.allowHotadd"); }

POWERON_ROW(30, "NUMA", NUMA_PowerOn, nullptr);
