// The kernel's KVM interface, for C++.
#pragma once

#include <linux/stddef.h>
#include <sys/ioctl.h>

#include <cerrno>

// The kernel wraps its arrays of any length in a structure that is empty in C and one byte long in
// C++. Requests carry the size of their records, which would come out wrong.
#undef __DECLARE_FLEX_ARRAY
#define __DECLARE_FLEX_ARRAY(Type, name) Type name[0]

#include <linux/kvm.h>

static_assert(sizeof(kvm_cpuid2) == 8 && sizeof(kvm_msrs) == 8 && sizeof(kvm_irq_routing) == 8);
