#include "vmmon/hostCPUs.h"

#include <cpuid.h>
#include <sched.h>

#include <algorithm>
#include <map>
#include <memory>
#include <string_view>
#include <vector>

#include "lib/log/log.h"
#include "lib/misc/err.h"

namespace {

struct Registers {
    uint32_t eax;
    uint32_t ebx;
    uint32_t ecx;
    uint32_t edx;
};

struct Key {
    uint32_t leaf;
    uint32_t subleaf;
    auto operator<=>(const Key&) const = default;
};
using Answers = std::map<Key, Registers>;

Registers ExecuteCPUID(Key key) {
    Registers r;
    __cpuid_count(key.leaf, key.subleaf, r.eax, r.ebx, r.ecx, r.edx);
    return r;
}

uint32_t NumSubleaves(uint32_t leaf) {
    switch (leaf) {
        case 0xD:
            return 64;
        case 4:
        case 7:
        case 0xB:
        case 0xF:
        case 0x10:
        case 0x12:
        case 0x14:
        case 0x1F:
        case 0x8000001D:
            return 21;
        default:
            return 1;
    }
}

Answers CollectCallingCPU() {
    constexpr uint32_t kLeavesPerRange = 49;
    Answers answers;
    for (uint32_t base : {0u, 0x40000000u, 0x80000000u}) {
        const uint32_t last = ExecuteCPUID({base, 0}).eax;
        const uint32_t count = last < base ? 1 : std::min(last - base, kLeavesPerRange - 1) + 1;
        for (uint32_t leaf = base; leaf < base + count; leaf++) {
            for (uint32_t subleaf = 0; subleaf < NumSubleaves(leaf); subleaf++) {
                answers[{leaf, subleaf}] = ExecuteCPUID({leaf, subleaf});
            }
        }
    }
    return answers;
}

// Moves the calling thread to one processor after the other, as long as it lives.
class CPUVisitor {
  public:
    CPUVisitor() { known_ = sched_getaffinity(0, kBytes, previous_.get()) == 0; }
    ~CPUVisitor() {
        if (known_) {
            sched_setaffinity(0, kBytes, previous_.get());
        }
    }
    CPUVisitor(const CPUVisitor&) = delete;
    CPUVisitor& operator=(const CPUVisitor&) = delete;

    // False when there are no more that the process may use.
    bool MoveToNext() {
        while (known_ && next_ < kMaxCPUs) {
            CPU_ZERO_S(kBytes, mask_.get());
            CPU_SET_S(next_, kBytes, mask_.get());
            next_++;
            if (sched_setaffinity(0, kBytes, mask_.get()) == 0) {
                return true;
            }
        }
        return false;
    }

  private:
    static constexpr int kMaxCPUs = 8192;
    static constexpr size_t kBytes = kMaxCPUs / 8;
    struct Free {
        void operator()(cpu_set_t* set) const { CPU_FREE(set); }
    };
    using Mask = std::unique_ptr<cpu_set_t, Free>;

    Mask previous_{CPU_ALLOC(kMaxCPUs)};
    Mask mask_{CPU_ALLOC(kMaxCPUs)};
    bool known_;
    int next_ = 0;
};

// Every processor is visited once for all leaves: on a busy host each visit has to wait its turn.
const std::vector<Answers>& CollectAll(uint32_t numCPUs) {
    static std::vector<Answers> all;
    if (all.size() < numCPUs) {
        all.clear();
        CPUVisitor visitor;
        while (all.size() < numCPUs && visitor.MoveToNext()) {
            all.push_back(CollectCallingCPU());
        }
        // Processors that the process may not use are taken to be like the others.
        const Answers other = all.empty() ? CollectCallingCPU() : all.back();
        all.resize(numCPUs, other);
    }
    return all;
}

enum class Vendor { Intel, AMD, Other };

Vendor HostVendor() {
    const Registers r = ExecuteCPUID({0, 0});
    const uint32_t words[] = {r.ebx, r.edx, r.ecx};
    const std::string_view name(reinterpret_cast<const char*>(words), sizeof words);
    return name == "GenuineIntel"                             ? Vendor::Intel
           : name == "AuthenticAMD" || name == "HygonGenuine" ? Vendor::AMD
                                                              : Vendor::Other;
}

const Answers& KVMSupported(VMMonEngine* engine) {
    static const Answers supported = [engine] {
        Answers answers;
        for (const kvm_cpuid_entry2& entry : HostCPUs_GetGuestLeaves(engine)) {
            answers[{entry.function, entry.index}] = {entry.eax, entry.ebx, entry.ecx, entry.edx};
        }
        return answers;
    }();
    return supported;
}

// Takes away the features that a guest can't have.
void MaskFeatures(VMMonEngine* engine, Key key, Registers* r) {
    // The host's own: these say how it runs, not what guests can do.
    constexpr uint32_t kOSXSave = 1u << 27;
    constexpr uint32_t kHypervisor = 1u << 31;
    const Answers& supported = KVMSupported(engine);
    const auto found = supported.find(key);
    if (found == supported.end()) {
        return;
    }
    const Registers& mask = found->second;
    switch (key.leaf) {
        case 1:
            r->ecx &= mask.ecx | kOSXSave | kHypervisor;
            r->edx &= mask.edx;
            break;
        case 7:
            r->ebx &= mask.ebx;
            r->ecx &= mask.ecx;
            r->edx &= mask.edx;
            break;
        case 0x80000001:
            r->ecx &= mask.ecx;
            r->edx &= mask.edx;
            break;
        case 0x80000008:
            r->ebx &= mask.ebx;
            break;
        default:
            break;
    }
}

// Shows hardware virtualization as KVM offers it, without nesting: three address-space ids are too
// few for it.
void AddVirtualization(Vendor vendor, Key key, Registers* r) {
    if (vendor == Vendor::Intel && key == Key{1, 0}) {
        r->ecx |= 1 << 5;  // VMX
    } else if (vendor == Vendor::AMD && key == Key{0x80000001, 0}) {
        r->ecx |= 1 << 2;  // SVM
    } else if (vendor == Vendor::AMD && key == Key{0x8000000A, 0}) {
        *r = {.eax = 1, .ebx = 3, .ecx = r->ecx, .edx = 1};  // revision, ids, nested paging
    }
}

// The software processor's model stands for every processor of the host.
Registers AskModel(VMMonEngine* engine, Key key) {
    Registers r = {};
    for (const kvm_cpuid_entry2& entry : HostCPUs_GetGuestLeaves(engine)) {
        if (entry.function == key.leaf) {
            r = {entry.eax, entry.ebx, entry.ecx, entry.edx};
        }
    }
    AddVirtualization(HostVendor() == Vendor::Intel ? Vendor::Intel : Vendor::AMD, key, &r);
    return r;
}

// The registers that tell about VT-x: what KVM makes of it, with bit 54 of 0x480 clear, without
// which there is no nesting.
constexpr struct {
    uint32_t msr;
    uint64_t value;
} kVTMSRs[] = {
    {0x3A, 5},
    {0x480, 0x0098100000000001},
    {0x482, 0x8000000000000000},  // without it, nobody looks at the secondary controls and at EPT
    {0x483, 0x0020000000000000},
    {0x484, 0x0000800000000000},
    {0x48B, 0x0000008200000000},
    {0x48C, 0x0000000002114040},
    {0x48D, 0x0000001f00000000},
    {0x48E, 0x25b9fffe00000000},
    {0x48F, 0x0003efff00000000},
    {0x490, 0x000013ff00000000},
};

uint64_t GetMSR(VMMonEngine* engine, uint32_t msr) {
    if (const uint64_t value = HostCPUs_GetVTRegister(msr);
        value != 0 && HostVendor() == Vendor::Intel) {
        return value;
    }
    if (engine == nullptr) {
        return 0;
    }
    struct {
        kvm_msrs list;
        kvm_msr_entry entry;
    } query = {.list = {.nmsrs = 1}, .entry = {.index = msr}};
    return engine->Request(kVMMonHostUnit, KVM_GET_MSRS, &query) == 1 ? query.entry.data : 0;
}

// False when guests don't get the leaf.
bool Restrict(VMMonEngine* engine, kvm_cpuid_entry2* entry) {
    constexpr uint32_t kVMX = 1u << 5;  // leaf 1, ECX
    constexpr uint32_t kSMX = 1u << 6;
    constexpr uint32_t kCounterRegister = 1u << 15;  // what counters can do
    constexpr uint32_t kTSCDeadline = 1u << 24;
    constexpr uint32_t kEnclaves = 1u << 2;  // leaf 7, EBX
    constexpr uint32_t kTrace = 1u << 25;
    constexpr uint32_t kLaunchControl = 1u << 30;  // ECX
    // Matrices take more state than KVM_GET_XSAVE brings, and the process must ask for them.
    constexpr uint32_t kMatrices = 1u << 22 | 1u << 24 | 1u << 25;  // EDX
    constexpr uint32_t kMatrixState = 3u << 17;                     // leaf 0xD, EAX
    constexpr uint32_t kSVM = 1u << 2;                              // leaf 0x80000001, ECX
    constexpr uint32_t kMoreCounters = 1u << 23;
    switch (entry->function) {
        case 0x1:
            entry->ecx &= ~(kVMX | kSMX | kCounterRegister);
            // KVM's list lacks it, since it comes with the local APICs.
            if (VMMonUnit{engine, kVMMonHostUnit}.RequestValue(KVM_CHECK_EXTENSION,
                                                               KVM_CAP_TSC_DEADLINE_TIMER) > 0) {
                entry->ecx |= kTSCDeadline;
            }
            return true;
        case 0x7:
            if (entry->index == 0) {
                entry->ebx &= ~(kEnclaves | kTrace);
                entry->ecx &= ~kLaunchControl;
                entry->edx &= ~kMatrices;
            }
            return true;
        case 0xD:
            entry->eax &= entry->index == 0 ? ~kMatrixState : ~0u;
            return true;
        case 0x80000001:
            entry->ecx &= ~(kSVM | kMoreCounters);
            return true;
        case 0xA:
        case 0x12:
        case 0x14:
        case 0x8000000A:
            return false;
        default:
            return entry->function >> 28 != 4;
    }
}

}  // namespace

uint64_t HostCPUs_GetVTRegister(uint32_t msr) {
    for (const auto& row : kVTMSRs) {
        if (row.msr == msr) {
            return row.value;
        }
    }
    return 0;
}

std::vector<kvm_cpuid_entry2> HostCPUs_GetGuestLeaves(VMMonEngine* engine) {
    constexpr uint32_t kMaxEntries = 256;
    std::vector<char> buffer(sizeof(kvm_cpuid2) + kMaxEntries * sizeof(kvm_cpuid_entry2));
    auto* const list = reinterpret_cast<kvm_cpuid2*>(buffer.data());
    list->nent = kMaxEntries;
    if (engine->Request(kVMMonHostUnit, KVM_GET_SUPPORTED_CPUID, list) != 0) {
        const int error = errno;
        Log("KVM doesn't say what guests can have: %s\n", Err_ErrnoToString(error));
        return {};
    }
    std::vector<kvm_cpuid_entry2> leaves;
    for (uint32_t i = 0; i < list->nent; i++) {
        kvm_cpuid_entry2 entry = list->entries[i];
        if (Restrict(engine, &entry)) {
            leaves.push_back(entry);
        }
    }
    return leaves;
}

void HostCPUs_GetCPUID(VMMonEngine* engine, CPUIDGetRequest* request) {
    const Key key = {request->leaf, request->subleaf};
    if (engine != nullptr && engine->IsSoftware()) {
        const Registers r = AskModel(engine, key);
        for (uint32_t i = 0; i < request->numCPUs; i++) {
            request->cpus[i] = {i, r.eax, r.ebx, r.ecx, r.edx};
        }
        return;
    }
    const std::vector<Answers>& all = CollectAll(request->numCPUs);
    const Vendor vendor = HostVendor();
    for (uint32_t i = 0; i < request->numCPUs; i++) {
        const auto found = all[i].find(key);
        Registers r = found != all[i].end() ? found->second : ExecuteCPUID(key);
        if (engine != nullptr) {
            MaskFeatures(engine, key, &r);
        }
        // Also without an engine: the power-on then gets to the request that tells why there is
        // none.
        AddVirtualization(vendor, key, &r);
        request->cpus[i] = {i, r.eax, r.ebx, r.ecx, r.edx};
    }
}

void HostCPUs_GetMSRs(VMMonEngine* engine, MSRQuery* query) {
    const uint64_t value = GetMSR(engine, query->msr);
    for (uint32_t i = 0; i < query->numCPUs; i++) {
        query->cpus[i] = {.identity = i, .value = value, .unused = 0};
    }
}
