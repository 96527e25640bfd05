// Where on the host the process runs: its processors, and the nodes that they and its memory belong
// to. Threads inherit the choice.
#include <dlfcn.h>
#include <sched.h>
#include <strings.h>
#include <x86intrin.h>

#include <algorithm>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/posix.h"
#include "lib/misc/random.h"
#include "lib/productState/productState.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/main/host/host.h"

namespace {

// Also the number of bits in cpu_set_t, so the loops below stay within the set.
constexpr int kMaxCPUs = CPU_SETSIZE;  // 1,024

// A set of memory nodes, with room for as many as the library knows at most.
struct NodeMask {
    unsigned long words[64] = {};

    bool IsEmpty() const {
        return std::all_of(std::begin(words), std::end(words), [](unsigned long w) { return !w; });
    }
};

// ---- The library for memory nodes ----

template <typename Function>
bool Find(void* library, const char* name, Function** function) {
    // Later versions of the library export some of these names with another mask type. Asking for
    // the old symbol version first gets the functions that take plain arrays; the unversioned
    // lookup serves a library that lacks that version.
    void* symbol = dlvsym(library, name, "libnuma_1.1");
    if (symbol == nullptr) {
        symbol = dlsym(library, name);
    }
    *function = reinterpret_cast<Function*>(symbol);
    return symbol != nullptr;
}

// One missing function makes the whole library unusable, and ops may then be filled only in part.
bool FindAll(void* library, HostNumaOps* ops) {
    return Find(library, "numa_available", &ops->available) &&
           Find(library, "numa_max_node", &ops->maxNode) &&
           Find(library, "numa_node_to_cpus", &ops->nodeToCPUs) &&
           Find(library, "numa_node_size64", &ops->nodeSize64) &&
           Find(library, "numa_run_on_node", &ops->runOnNode) &&
           Find(library, "numa_set_membind", &ops->setMembind);
}

// The mask holds processors here, one bit for each. False when the library can't tell, which is
// not the same as a node without processors.
bool GetCPUsOfNode(const HostNumaOps& numa, int node, NodeMask* cpus) {
    *cpus = {};
    return numa.nodeToCPUs(node, cpus->words, sizeof cpus->words) == 0;
}

// ---- Processors ----

struct Affinity {
    cpu_set_t cpus;
    bool configured = false;  // a setting has a say in it
};

// Sets the base that the settings of single processors then change. "inherit" and an incorrect
// value both keep the set that the process started with, and don't count as configured.
void ReadDefaultProcessors(Affinity* wanted) {
    const std::string text = ConfigDB_GetString("inherit", "processors.default").value_or("");
    if (strcasecmp(text.c_str(), "inherit") == 0) {
        return;
    }
    const bool all = strcasecmp(text.c_str(), "full") == 0;
    if (!all && strcasecmp(text.c_str(), "none") != 0) {
        Log("processors.default = \"%s\" is not correct value.\n", text.c_str());
        return;
    }
    wanted->configured = true;
    CPU_ZERO(&wanted->cpus);
    for (int cpu = 0; all && cpu < kMaxCPUs; cpu++) {
        CPU_SET(cpu, &wanted->cpus);
    }
}

// The default must come first, as each processor's setting overrides it. "none" with
// processor2.use on gives just processor 2; "inherit" with processor0.use off turns 0 to 3 into 1
// to 3.
void ReadProcessors(Affinity* wanted) {
    ReadDefaultProcessors(wanted);
    for (int cpu = 0; cpu < kMaxCPUs; cpu++) {
        const int32_t use = ConfigDB_GetTriState(-1, "processor%d.use", cpu);
        if (use == 1) {
            CPU_SET(cpu, &wanted->cpus);
        } else if (use == 0) {
            CPU_CLR(cpu, &wanted->cpus);
        }
        // A setting counts even when it leaves the set as it was; it then still keeps the
        // automatic choice of a node away.
        wanted->configured |= use != -1;
    }
}

// Makes no system call when nothing is configured or the set is already in force. The kernel
// ignores processors that the host lacks, but refuses a set in which none is left; the user is
// then told and the old set stays.
void ApplyProcessors(const Affinity& wanted, const cpu_set_t& current) {
    if (!wanted.configured || CPU_EQUAL(&wanted.cpus, &current) ||
        sched_setaffinity(0, sizeof wanted.cpus, &wanted.cpus) == 0) {
        return;
    }
    Msg_Hint(MsgHintType::Ok,
             "@&!*@*@(msg.hostPosix.affinityFailed)Failed to assign this instance of %s to the "
             "desired processors (%s). Inherited set of processors will be used instead.\n",
             ProductState_GetName(), Err_LastErrnoString());
}

void LogProcessors() {
    cpu_set_t cpus;
    if (sched_getaffinity(0, sizeof cpus, &cpus) != 0) {
        Log("Cannot retrieve process affinity: %s\n", Err_LastErrnoString());
        return;
    }
    // Nothing is logged when the process may use all processors.
    if (CPU_COUNT(&cpus) >= Hostinfo_NumProcessors()) {
        return;
    }
    for (int cpu = 0; cpu < kMaxCPUs; cpu++) {
        if (CPU_ISSET(cpu, &cpus)) {
            Log("Using processor: %u\n", static_cast<unsigned>(cpu));
        }
    }
}

// ---- Nodes ----

constexpr int kNoNode = -1;

// Nodes can have memory alone.
int RandomNodeWithCPUs(const HostNumaOps& numa, int maxNode) {
    // Collects the candidates first, so that each node with processors has its chance, also when
    // the numbers have gaps.
    std::vector<int> nodes;
    for (int node = 0; node <= maxNode; node++) {
        NodeMask cpus;
        if (GetCPUsOfNode(numa, node, &cpus) && !cpus.IsEmpty()) {
            nodes.push_back(node);
        }
    }
    if (nodes.empty()) {
        return kNoNode;
    }
    // The seed is the time-stamp counter, so the choice can differ from one start to the next.
    RandomTT800 random = Random_TT800New(static_cast<uint32_t>(__rdtsc()));
    return nodes[Random_TT800Next(&random) % nodes.size()];
}

// Formats for the log: `used` takes the node, `refused` the node and the number of nodes.
struct NodeTexts {
    const char* used;
    const char* refused;
};

int ConfiguredNode(const std::string& text, int maxNode, const NodeTexts& texts) {
    int32_t node;
    // The default "ignore" isn't a number and ends here without a message.
    if (!StrUtil_ParseInt32(&node, text)) {
        return kNoNode;
    }
    // Nodes count from 0: with a maxNode of 1 the host has two, and node 2 is refused.
    if (node < 0 || node > maxNode) {
        Warning(texts.refused, node, maxNode + 1);
        return kNoNode;
    }
    Log(texts.used, node);
    return node;
}

int ChooseCPUNode(const HostNumaOps& numa, int maxNode, bool affinityConfigured) {
    const std::string text = ConfigDB_GetString("ignore", "processors.NUMAnode").value_or("");
    if (strcasecmp(text.c_str(), "auto") != 0) {
        return ConfiguredNode(
            text, maxNode,
            {"Host: using config CPU NUMA node %d\n",
             "Host: The specifed NUMA node %d is ignored: the host has only %d nodes\n"});
    }
    // An automatic node gives way to configured processors, while a node given by number is used
    // in spite of them.
    const int node = affinityConfigured ? kNoNode : RandomNodeWithCPUs(numa, maxNode);
    if (node != kNoNode) {
        Log("Host: using auto CPU NUMA node %d\n", node);
    }
    return node;
}

int ChooseMemoryNode(int maxNode, int cpuNode) {
    const std::string text = ConfigDB_GetString("ignore", "memory.NUMAnode").value_or("");
    if (strcasecmp(text.c_str(), "auto") != 0) {
        return ConfiguredNode(
            text, maxNode,
            {"Host: using config memory NUMA node %d\n",
             "Host: The specifed memory NUMA node %d is ignored: the host has only %d nodes\n"});
    }
    if (cpuNode != kNoNode) {
        Log("Host: using auto memory NUMA node %d\n", cpuNode);
    }
    // Automatic memory follows the processors' node, and stays unbound when there is none.
    return cpuNode;
}

// The processors' node is chosen first because the automatic choice for memory depends on it.
void ApplyNodes(const HostNumaOps& numa, int maxNode, Affinity* wanted) {
    const int cpuNode = ChooseCPUNode(numa, maxNode, wanted->configured);
    const int memoryNode = ChooseMemoryNode(maxNode, cpuNode);
    if (cpuNode != kNoNode) {
        numa.runOnNode(cpuNode);
        // Running on the node has already set the processors; ApplyProcessors would otherwise
        // replace them with the configured set.
        wanted->configured = false;
    }
    if (memoryNode != kNoNode) {
        constexpr int kWordBits = 8 * sizeof(unsigned long);
        NodeMask mask;
        // Node 70 is bit 6 of word 1.
        mask.words[memoryNode / kWordBits] = 1ul << memoryNode % kWordBits;
        numa.setMembind(mask.words);
    }
}

void LogNodes(const HostNumaOps& numa, int maxNode) {
    for (int node = 0; node <= maxNode; node++) {
        // From bytes to megabytes: 8,589,934,592 becomes 8192.
        const int megabytes = static_cast<int>(numa.nodeSize64(node, nullptr) >> 20);
        NodeMask cpus;
        if (GetCPUsOfNode(numa, node, &cpus)) {
            // Shows processors 0 to 127, the lowest 32 first; higher ones don't appear.
            Log("NUMA node %d: %dMB, cpus 0x%08x 0x%08x 0x%08x 0x%08x\n", node, megabytes,
                static_cast<unsigned>(cpus.words[0]), static_cast<unsigned>(cpus.words[0] >> 32),
                static_cast<unsigned>(cpus.words[1]), static_cast<unsigned>(cpus.words[1] >> 32));
        } else {
            Log("NUMA node %d: %dMB, unknown cpus\n", node, megabytes);
        }
    }
}

}  // namespace

const HostNumaOps* Host_LoadLibnuma() {
    // Callers get a pointer to this one table, which lasts as long as the process.
    static HostNumaOps ops;
    static enum { UNTRIED, IN_USE, UNAVAILABLE } state = UNTRIED;
    if (state == UNTRIED) {
        void* const library = Posix_Dlopen("libnuma.so.1", RTLD_NOW);
        if (library == nullptr || !FindAll(library, &ops)) {
            state = UNAVAILABLE;
            Log("Unable to load libnuma.so\n");
        } else if (ops.available() == -1) {
            Log("libnuma.so found, no NUMA information available.\n");
        } else {
            state = IN_USE;
            Log("libnuma.so found and in use.\n");
        }
        if (state != IN_USE && library != nullptr) {
            // The table may still point into the library that is closed here, so it is handed out
            // only while in use.
            dlclose(library);
        }
    }
    return state == IN_USE ? &ops : nullptr;
}

void Host_PlaceProcess() {
    cpu_set_t current;
    // Fails also when the kernel's set of processors is larger than cpu_set_t; the process then
    // stays where it is, and nodes aren't chosen either.
    if (sched_getaffinity(0, sizeof current, &current) != 0) {
        Log("Processor affinity unavailable: %s\n", Err_LastErrnoString());
        return;
    }
    // Starts from the inherited set, so that settings for single processors change only those.
    Affinity wanted = {current};
    // Must precede the choice of nodes, which asks whether processors are configured, and may
    // withdraw them before they are applied.
    ReadProcessors(&wanted);
    const HostNumaOps* const numa = Host_LoadLibnuma();
    const int maxNode = numa != nullptr ? numa->maxNode() : -1;
    if (maxNode >= 0) {
        Log("NUMA topology found.\n");
        ApplyNodes(*numa, maxNode, &wanted);
    } else {
        Log("NUMA topology found; no nodes.\n");
    }
    ApplyProcessors(wanted, current);
    if (numa != nullptr) {
        LogNodes(*numa, maxNode);
    }
    // Reads the set back from the kernel, so the log shows what is really in force, also after a
    // refusal.
    LogProcessors();
}
