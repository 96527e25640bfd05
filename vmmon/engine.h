// What executes a guest: the host's KVM, or the software processor of vmmon/soft.
//
// Both speak KVM's requests and records and keep its rules, so that the monitor has one run loop
// and one checkpoint format. An engine holds at most one machine, which ends with it.
#pragma once

#include <cstdint>
#include <memory>

#include "lib/misc/descriptor.h"
#include "vmmon/kvm.h"

// Whom a request is for. Virtual CPUs are the units from 0 on, in the order of their creation.
inline constexpr int kVMMonHostUnit = -2;
inline constexpr int kVMMonMachineUnit = -1;

class VMMonEngine {
  public:
    virtual ~VMMonEngine() = default;  // no request may be under way

    // As ioctl: -1 with errno is a failure. KVM_CREATE_VM and KVM_CREATE_VCPU return 0 instead of a
    // descriptor, and no other call may be under way while they are. Any thread.
    virtual int Request(int unit, unsigned long number, void* argument) = 0;
    // Lives as long as the engine.
    virtual kvm_run* RunRecord(int vcpu) = 0;
    // Sets the run record's "immediate_exit" and ends a KVM_RUN that is under way. Whoever runs the
    // virtual CPU clears the field. Any thread.
    virtual void Kick(int vcpu) = 0;
    // True when the guest's processor has nothing to do with the host's.
    virtual bool IsSoftware() const { return false; }
};

// One unit of an engine, which is borrowed.
struct VMMonUnit {
    int Request(unsigned long request, void* record = nullptr) const {
        return engine->Request(number, request, record);
    }
    // For the requests whose argument is a number.
    int RequestValue(unsigned long request, uintptr_t value) const {
        return Request(request, reinterpret_cast<void*>(value));
    }

    VMMonEngine* engine;
    int number;
};

// Whether the host has a KVM that is worth using: /dev/kvm can be opened, and the processor offers
// KVM hardware virtualization. Without that some kernels still run guests, but interpret their real
// mode so slowly that a boot loader takes minutes.
bool VMMonEngine_IsKVMAvailable();
// Only the processor's half of that.
bool VMMonEngine_HasHardwareVirtualization();

// Whether KVM's guests stop at breakpoints of the debug registers. An emulated host takes the
// breakpoints, and its guests run past them. Tried with a guest of its own, at the first call.
bool VMMonEngine_HasKVMBreakpoints();

// `kvm` is a descriptor of /dev/kvm. The engine takes the first real-time signal for its kicks.
std::unique_ptr<VMMonEngine> VMMonEngine_CreateKVM(Descriptor kvm);

// When the software processor compiles the guest's code. What the guest sees doesn't depend on it.
enum class SoftCompiling {
    Off,
    Often,   // blocks that run often
    Always,  // every block, at its first run: for tests
};
// Works on every host. vmmon/soft/model.h says what the guest sees.
std::unique_ptr<VMMonEngine> VMMonEngine_CreateSoftware(SoftCompiling compiling);
// How many parts of 8 MiB its compiled code takes at most, beside the first one of each virtual
// CPU: fewer on a host that would otherwise have no room for the machine. Reads files of the host.
size_t VMMonEngine_CountCodeParts(uint64_t guestBytes, size_t numVCPUs);
