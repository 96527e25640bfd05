// What the real KVM refuses of the records that vmmon/ and monitor/ give it. The played one does,
// too, so that a host need not be the first to tell.
//
// Each check returns 0 or an error number.
#pragma once

#include <cstdint>

#include "vmmon/kvm.h"

int PlayedRules_Check(const kvm_irq_routing& table);
int PlayedRules_Check(const kvm_cpuid2& list);
// `physicalBits`: the width of the guest's physical addresses.
int PlayedRules_Check(const kvm_sregs& sregs, uint32_t physicalBits);
int PlayedRules_Check(const kvm_xcrs& xcrs);
int PlayedRules_Check(const kvm_xsave& extended);
int PlayedRules_Check(const kvm_debugregs& registers);
int PlayedRules_Check(const kvm_vcpu_events& events);

// The pages that hosts with Intel's processors keep in guest memory. No slot may cover them.
bool PlayedRules_IsKeptByKVM(uint64_t firstAddress, uint64_t bytes);

// Registers that not every host has, and those that are read, but can't be written.
bool PlayedRules_HasMSR(uint32_t number);
bool PlayedRules_CanWriteMSR(uint32_t number);
