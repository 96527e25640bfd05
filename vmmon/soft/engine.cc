// The software processor as an engine: the requests for the host and for the machine. cpu.h has the
// map of this directory.
#include "vmmon/engine.h"

#include <x86intrin.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>
#include <vector>

#include "lib/misc/host/hostMemory.h"
#include "vmmon/soft/instructions/msrs.h"
#include "vmmon/soft/machine.h"
#include "vmmon/soft/model.h"
#include "vmmon/soft/rules.h"
#include "vmmon/soft/vcpu.h"

namespace soft {
namespace {

constexpr uintptr_t kMaxApicId = 254;  // the next one is the broadcast

int CheckExtension(uintptr_t capability) {
    switch (capability) {
        case KVM_CAP_SYNC_REGS:
            return KVM_SYNC_X86_REGS | KVM_SYNC_X86_SREGS;
        case KVM_CAP_IRQCHIP:
        case KVM_CAP_USER_MEMORY:
        case KVM_CAP_PIT2:
        case KVM_CAP_IRQ_ROUTING:
        case KVM_CAP_SIGNAL_MSI:
        case KVM_CAP_READONLY_MEM:
        case KVM_CAP_XSAVE:
        case KVM_CAP_IMMEDIATE_EXIT:
        case KVM_CAP_SET_GUEST_DEBUG:
            return 1;
        case KVM_CAP_NR_MEMSLOTS:
            return INT16_MAX;  // any number will do
        case KVM_CAP_SET_GUEST_DEBUG2:
            return kDebugControls;
        default:
            return 0;
    }
}

int GetModel(kvm_cpuid2* list) {
    const std::vector<kvm_cpuid_entry2> leaves = ModelLeaves(HostVendor());
    if (list->nent < leaves.size()) {
        return -E2BIG;
    }
    list->nent = static_cast<uint32_t>(leaves.size());
    std::ranges::copy(leaves, list->entries);
    return 0;
}

// A list that is too short is told how long it has to be.
int ListMSRs(kvm_msr_list* list) {
    if (std::exchange(list->nmsrs, ListedMSRs().size()) < ListedMSRs().size()) {
        return -E2BIG;
    }
    std::ranges::copy(ListedMSRs(), list->indices);
    return 0;
}

// See VMMonEngine_CountCodeParts.
size_t CountCodeParts(uint64_t guestBytes, size_t numVCPUs, uint64_t hostBytes) {
    // A quarter of the guest's memory, and at least what a C compiler needs.
    constexpr uint64_t kGuestBytesForPart = 32 << 20;
    constexpr uint64_t kFewestWanted = 12;
    const uint64_t wanted = std::min(std::max(guestBytes / kGuestBytesForPart, kFewestWanted),
                                     numVCPUs * (CodeShare::kMostParts - 1));

    // A machine starts if an eighth of the host's memory stays free while half of the guest's is in
    // use (vmcore/memory/memSched.h).
    constexpr uint64_t kPartBytes = 9 << 20;     // with its tables
    constexpr uint64_t kVCPUBytes = 57 << 20;    // with its first part
    constexpr uint64_t kOtherBytes = 160 << 20;  // the screen's memory, and what devices need
    constexpr uint64_t kFewest = 2;
    const uint64_t usable = hostBytes / 8 * 7;
    const uint64_t used = guestBytes / 2 + numVCPUs * kVCPUBytes + kOtherBytes;
    return std::min(wanted, std::max((usable - std::min(used, usable)) / kPartBytes, kFewest));
}
constexpr size_t kTriedCodeParts = 2;  // for tests

class Engine final : public VMMonEngine {
  public:
    explicit Engine(SoftCompiling compiling) : compiling_(compiling) {}

    int Request(int unit, unsigned long number, void* argument) override {
        const int result = unit == kVMMonHostUnit ? ServeHost(number, argument)
                           : unit == kVMMonMachineUnit
                               ? ServeMachine(number, argument)
                               : vcpus_[static_cast<size_t>(unit)]->Request(number, argument);
        if (result < 0) {
            errno = -result;
            return -1;
        }
        return result;
    }
    kvm_run* RunRecord(int vcpu) override { return vcpus_[static_cast<size_t>(vcpu)]->RunRecord(); }
    void Kick(int vcpu) override { vcpus_[static_cast<size_t>(vcpu)]->Kick(); }
    bool IsSoftware() const override { return true; }

  private:
    int ServeHost(unsigned long number, void* argument);
    int ServeMachine(unsigned long number, void* argument);
    int ServeChips(unsigned long number, void* argument);
    int CreateVCPU(uintptr_t apicId);

    template <typename Change>
    int ChangeSlots(const Change& change) {
        const std::lock_guard turn(machine_->changing);
        for (const auto& vcpu : vcpus_) {
            vcpu->AnnounceMemoryChange();
        }
        const std::lock_guard alone(machine_->executing);
        const int error = change(machine_->slots);
        ShareOutCodeParts();
        return -error;
    }
    void ShareOutCodeParts() {
        machine_->codePool.SetMostParts(
            compiling_ == SoftCompiling::Always
                ? kTriedCodeParts
                : CountCodeParts(machine_->slots.GuestMemoryBytes(), vcpus_.size(), hostBytes_));
    }

    const SoftCompiling compiling_;
    const uint64_t hostBytes_ = HostMemory_Get().ramBytes;
    std::unique_ptr<Machine> machine_;
    std::vector<std::unique_ptr<VCPU>> vcpus_;
    // The chips are always there. These only keep KVM's order of requests.
    bool hasChips_ = false;
    bool hasTimer_ = false;
};

int Engine::ServeHost(unsigned long number, void* argument) {
    switch (number) {
        case KVM_GET_API_VERSION:
            return KVM_API_VERSION;
        case KVM_CHECK_EXTENSION:
            return CheckExtension(reinterpret_cast<uintptr_t>(argument));
        case KVM_GET_SUPPORTED_CPUID:
            return GetModel(&RecordAt<kvm_cpuid2>(argument));
        case KVM_GET_MSR_INDEX_LIST:
            return ListMSRs(&RecordAt<kvm_msr_list>(argument));
        case KVM_CREATE_VM:
            if (machine_ != nullptr) {
                return -EEXIST;
            }
            machine_ = std::make_unique<Machine>(compiling_ != SoftCompiling::Always);
            machine_->firstTSCOffset = -__rdtsc();
            return 0;
        default:
            return -ENOTTY;
    }
}

int Engine::CreateVCPU(uintptr_t apicId) {
    if (apicId > kMaxApicId) {
        return -EINVAL;
    }
    if (std::ranges::find(vcpus_, apicId, &VCPU::ApicId) != vcpus_.end()) {
        return -EEXIST;
    }
    vcpus_.push_back(
        std::make_unique<VCPU>(machine_.get(), static_cast<uint8_t>(apicId), compiling_));
    for (const auto& vcpu : vcpus_) {
        vcpu->NoteSiblings(vcpus_.size() - 1);
    }
    ShareOutCodeParts();
    return 0;
}

// What all virtual CPUs share comes before the first of them, and the chips before what needs them.
int Engine::ServeMachine(unsigned long number, void* argument) {
    if (machine_ == nullptr) {
        return -EBADF;
    }
    switch (number) {
        case KVM_SET_TSS_ADDR:
            return 0;
        case KVM_SET_IDENTITY_MAP_ADDR:
            return vcpus_.empty() ? 0 : -EINVAL;
        case KVM_CREATE_IRQCHIP:
            return !hasChips_ && !vcpus_.empty()    ? -EINVAL
                   : std::exchange(hasChips_, true) ? -EEXIST
                                                    : 0;
        case KVM_CREATE_PIT2:
            return !hasChips_ ? -ENOENT : std::exchange(hasTimer_, true) ? -EEXIST : 0;
        case KVM_CREATE_VCPU:
            return CreateVCPU(reinterpret_cast<uintptr_t>(argument));
        case KVM_SET_USER_MEMORY_REGION:
            return ChangeSlots([&](Slots& slots) {
                return slots.Set(RecordAt<kvm_userspace_memory_region>(argument));
            });
        case KVM_GET_DIRTY_LOG:
            return ChangeSlots(
                [&](Slots& slots) { return slots.TakeLog(RecordAt<kvm_dirty_log>(argument)); });
        default:
            return hasChips_ ? ServeChips(number, argument) : -ENXIO;
    }
}

int Engine::ServeChips(unsigned long number, void* argument) {
    Chips& chips = machine_->chips;
    switch (number) {
        case KVM_SET_GSI_ROUTING: {
            const int error = CheckRecord(RecordAt<kvm_irq_routing>(argument));
            if (error == 0) {
                chips.SetRoutes(RecordAt<kvm_irq_routing>(argument));
            }
            return -error;
        }
        case KVM_IRQ_LINE: {
            const auto& line = RecordAt<kvm_irq_level>(argument);
            chips.SetLine(line.irq, line.level != 0);
            return 0;
        }
        case KVM_SIGNAL_MSI:
            return chips.SendMessage(RecordAt<kvm_msi>(argument)) ? 1 : 0;
        case KVM_GET_IRQCHIP:
            return chips.SaveChip(&RecordAt<kvm_irqchip>(argument)) ? 0 : -EINVAL;
        case KVM_SET_IRQCHIP:
            return chips.LoadChip(RecordAt<kvm_irqchip>(argument)) ? 0 : -EINVAL;
        case KVM_GET_PIT2:
            return Give(chips.SavePIT(), argument);
        case KVM_SET_PIT2:
            chips.LoadPIT(RecordAt<kvm_pit_state2>(argument));
            return 0;
        default:
            return -ENOTTY;
    }
}

}  // namespace
}  // namespace soft

size_t VMMonEngine_CountCodeParts(uint64_t guestBytes, size_t numVCPUs) {
    return soft::CountCodeParts(guestBytes, numVCPUs, HostMemory_Get().ramBytes);
}

std::unique_ptr<VMMonEngine> VMMonEngine_CreateSoftware(SoftCompiling compiling) {
    return std::make_unique<soft::Engine>(compiling);
}
