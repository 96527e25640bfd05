// A virtual CPU of the software engine: its requests, and the loop that runs its processor.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <shared_mutex>

#include "vmmon/soft/attention.h"
#include "vmmon/soft/blocks.h"
#include "vmmon/soft/chips/apic.h"
#include "vmmon/soft/cpu.h"
#include "vmmon/soft/events.h"
#include "vmmon/soft/machine.h"
#include "vmmon/soft/zeroedMemory.h"

namespace soft {

class VCPU {
  public:
    VCPU(Machine* machine, uint8_t apicId, SoftCompiling compiling);

    // Its translations need memory that is all zeros (tlb.h), and touch little of it.
    static void* operator new(size_t bytes) { return ZeroedMemory_Allocate(bytes); }
    static void operator delete(void* memory, size_t bytes) { ZeroedMemory_Free(memory, bytes); }

    // Returns the result, or a negative error number. It waits while another thread has one.
    int Request(unsigned long number, void* argument);
    kvm_run* RunRecord() { return cpu_.exits.Run(); }
    uint8_t ApicId() const { return apicId_; }
    void NoteSiblings(size_t count) { cpu_.numSiblings = static_cast<uint32_t>(count); }

    // Any thread.
    void Kick();
    void AnnounceMemoryChange() { attention_.Raise(Attention::kMemory); }

  private:
    using Executing = std::shared_lock<std::shared_mutex>;

    // ---- vcpu.cc ----
    int Run();
    int Enter();
    void Attend(Executing* executing);
    void TakeSignals();
    void AddNMIs(uint8_t count);
    bool IsKicked();
    void CompleteAccess();
    void StepForDebugger(Executing* executing);
    std::optional<Event> TakeEvent();
    void LookAtClocks();
    void Sleep(Executing* executing);
    void SleepAndGiveBack();

    // ---- records.cc ----
    kvm_regs GetRegisters() const;
    void SetRegisters(const kvm_regs& regs);
    kvm_sregs GetSystemRegisters() const;
    int SetSystemRegisters(const kvm_sregs& sregs);
    kvm_vcpu_events GetEvents();
    int SetEvents(const kvm_vcpu_events& events);
    kvm_mp_state GetMPState();
    int SetMPState(const kvm_mp_state& state);
    int GetMSRs(kvm_msrs* list);
    int SetMSRs(const kvm_msrs& list);
    void MatchTSC();
    int MoveTSCOffset(const kvm_device_attr& attribute, bool isSet);
    int SetCPUID(const kvm_cpuid2& list);
    int SetGuestDebug(const kvm_guest_debug& request);

    Machine& machine_;
    const uint8_t apicId_;
    alignas(64) Attention attention_;
    LocalApic apic_;

    // The rest is guarded by `lock_`.
    alignas(64) std::mutex lock_;
    CPU cpu_ = {};
    TLB supervisorTLB_;
    TLB userTLB_;
    CodeWatch::Member watching_;
    CodeShare codeShare_;
    Blocks blocks_;
    uint32_t mpState_;          // but for KVM_MP_STATE_HALTED, which the processor tells
    uint64_t restStartNs_ = 0;  // of the time over which sleep is added up
    uint64_t sleptNs_ = 0;
    bool hasRun_ = false;
    uint8_t pendingNMIs_ = 0;
    std::optional<Event> injected_;  // by a request; it comes before all else
    uint64_t xcr0_ = 1;
    // Of the instruction that awaits an answer. If a request changes RIP, it isn't completed.
    uint64_t askingRIP_ = 0;
    bool registersSet_ = false;  // since guest code was left
};

}  // namespace soft
