// For tests and benchmarks: a machine on the bare engine, with memory from address 0 on and without
// the monitor or the process. Its processors are the software processor's model on either engine.
// A request that has no reason to fail ends the process when it does.
#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

#include "lib/panic/panic.h"
#include "vmmon/codePages.h"
#include "vmmon/engine.h"
#include "vmmon/soft/model.h"

enum class BareEngine { Software, HostsKVM };
bool BareEngine_IsAvailable(BareEngine engine);
const char* BareEngine_Name(BareEngine engine);

// What the environment's QEV_COMPILING asks for: "off", "often" (as without it) or "always".
SoftCompiling BareMachine_Compiling();

class BareMachine {
  public:
    struct Options {
        BareEngine engine = BareEngine::Software;
        size_t memoryBytes = 1 << 20;
        int numVCPUs = 1;  // their APIC ids are their numbers
        soft::Vendor vendor = soft::HostVendor();
        SoftCompiling compiling = BareMachine_Compiling();
        // Between two runs nobody writes to memory. Else the guest's code may have changed.
        bool keepsMemory = false;
    };
    explicit BareMachine(const Options& options);
    ~BareMachine();

    VMMonEngine& Engine() { return *engine_; }
    VMMonUnit Unit(int number) { return {engine_.get(), number}; }
    VMMonUnit VM() { return Unit(kVMMonMachineUnit); }
    kvm_run& RunRecord(int vcpu = 0) { return *engine_->RunRecord(vcpu); }

    // Slot 0, with a log. An access to the pages around it ends the process.
    uint8_t* Memory() { return memory_; }
    size_t MemoryBytes() const { return options_.memoryBytes; }
    // For writes while a processor runs.
    CodePages& Pages() { return pages_; }
    template <typename T>
    T& At(uint64_t address) {
        return *reinterpret_cast<T*>(memory_ + address);
    }
    void Put(uint64_t address, std::string_view bytes) {
        bytes.copy(&At<char>(address), bytes.size());
    }
    // Another slot, which shows a part of the same memory.
    void AddSlot(uint32_t number, uint64_t address, uint64_t from, uint64_t bytes, uint32_t flags);

    template <typename Record>
    Record Get(unsigned long request, int unit = 0, Record record = {}) {
        VERIFY(Unit(unit).Request(request, &record) >= 0);
        return record;
    }
    template <typename Record>
    void Set(unsigned long request, Record record, int unit = 0) {
        VERIFY(Unit(unit).Request(request, &record) >= 0);
    }
    kvm_regs Registers(int vcpu = 0) { return Get<kvm_regs>(KVM_GET_REGS, vcpu); }
    kvm_sregs SystemRegisters(int vcpu = 0) { return Get<kvm_sregs>(KVM_GET_SREGS, vcpu); }
    bool GetMSR(uint32_t number, uint64_t* value, int vcpu = 0);
    bool SetMSR(uint32_t number, uint64_t value, int vcpu = 0);

    // Runs until an exit; false after a kick, which it then forgets.
    bool Run(int vcpu = 0);
    // Completes the access of the last exit, without entering guest code. True for a further exit.
    bool Finish(int vcpu = 0);
    uint8_t* PortData(int vcpu = 0) {
        return reinterpret_cast<uint8_t*>(&RunRecord(vcpu)) + RunRecord(vcpu).io.data_offset;
    }

    // Takes over memory and all state of a machine of the same size, whose exits are finished.
    void CopyFrom(BareMachine& other);

  private:
    void CopyVCPUFrom(BareMachine& other, int vcpu);

    const Options options_;
    uint8_t* const memory_;
    CodePages pages_;
    std::unique_ptr<VMMonEngine> engine_;
};

// A segment of 4 GiB from 0 on. `bits`: 16, 32 or 64.
kvm_segment BareMachine_CodeSegment(uint16_t selector, int bits);
kvm_segment BareMachine_DataSegment(uint16_t selector);
