// The leaves of CPUID and their fields. Features are called as in the keys of feature masks.
#pragma once

#include <cstdint>

#include "lib/cpuid/cpuidSet.h"

enum CPUIDLeafNumber : uint32_t {
    CPUID_LEAF_VENDOR = 0x0,  // the first of the basic leaves; its EAX is the last
    CPUID_LEAF_FEATURES = 0x1,
    CPUID_LEAF_CACHES = 0x4,
    CPUID_LEAF_MWAIT = 0x5,
    CPUID_LEAF_POWER = 0x6,
    CPUID_LEAF_MORE_FEATURES = 0x7,
    CPUID_LEAF_COUNTERS = 0xA,
    CPUID_LEAF_TOPOLOGY = 0xB,
    CPUID_LEAF_XSAVE = 0xD,
    CPUID_LEAF_RESOURCE_MONITORING = 0xF,
    CPUID_LEAF_RESOURCE_ALLOCATION = 0x10,
    CPUID_LEAF_SGX = 0x12,
    CPUID_LEAF_TRACE = 0x14,
    CPUID_LEAF_SOC_VENDOR = 0x17,

    CPUID_LEAF_HYPERVISOR = 0x40000000,  // the first of the hypervisor's leaves
    CPUID_LEAF_HV_INTERFACE = 0x40000001,
    CPUID_LEAF_CLOCKS = 0x40000010,
    CPUID_LEAF_HYPERVISOR_LAST = 0x400000FF,

    CPUID_LEAF_EXTENDED = 0x80000000,  // the first of the extended leaves
    CPUID_LEAF_EXT_FEATURES = 0x80000001,
    CPUID_LEAF_BRAND = 0x80000002,
    CPUID_LEAF_BRAND_LAST = 0x80000004,
    CPUID_LEAF_EXT_POWER = 0x80000007,
    CPUID_LEAF_SIZES = 0x80000008,
    CPUID_LEAF_SVM = 0x8000000A,
    CPUID_LEAF_AMD_CACHES = 0x8000001D,
};

// From this family on, CPUID_EXT_FAMILY is added to it.
inline constexpr uint32_t kCPUIDExtendedFamily = 0xF;

// Each component of the state that XSAVE stores, but the first two, has a subleaf of its number.
inline constexpr uint32_t kCPUIDFirstXSAVESubleaf = 2;
inline constexpr uint32_t kCPUIDLastXSAVEComponent = 62;

// clang-format off
inline constexpr CPUIDField CPUID_NUM_LEVELS{0x0, 0, CPUID_EAX, 0, 32};

inline constexpr CPUIDField CPUID_SIGNATURE{0x1, 0, CPUID_EAX, 0, 32};
inline constexpr CPUIDField CPUID_STEPPING{0x1, 0, CPUID_EAX, 0, 4};
inline constexpr CPUIDField CPUID_MODEL{0x1, 0, CPUID_EAX, 4, 4};
inline constexpr CPUIDField CPUID_FAMILY{0x1, 0, CPUID_EAX, 8, 4};
inline constexpr CPUIDField CPUID_EXT_MODEL{0x1, 0, CPUID_EAX, 16, 4};
inline constexpr CPUIDField CPUID_EXT_FAMILY{0x1, 0, CPUID_EAX, 20, 8};
inline constexpr CPUIDField CPUID_LOGICAL_CPUS{0x1, 0, CPUID_EBX, 16, 8};
inline constexpr CPUIDField CPUID_APIC_ID{0x1, 0, CPUID_EBX, 24, 8};
inline constexpr CPUIDField CPUID_SSE3{0x1, 0, CPUID_ECX, 0};
inline constexpr CPUIDField CPUID_PCLMULQDQ{0x1, 0, CPUID_ECX, 1};
inline constexpr CPUIDField CPUID_MWAIT{0x1, 0, CPUID_ECX, 3};
inline constexpr CPUIDField CPUID_DS_CPL{0x1, 0, CPUID_ECX, 4};
inline constexpr CPUIDField CPUID_VMX{0x1, 0, CPUID_ECX, 5};
inline constexpr CPUIDField CPUID_SMX{0x1, 0, CPUID_ECX, 6};
inline constexpr CPUIDField CPUID_SSSE3{0x1, 0, CPUID_ECX, 9};
inline constexpr CPUIDField CPUID_FMA{0x1, 0, CPUID_ECX, 12};
inline constexpr CPUIDField CPUID_CMPXCHG16B{0x1, 0, CPUID_ECX, 13};
inline constexpr CPUIDField CPUID_PCID{0x1, 0, CPUID_ECX, 17};
inline constexpr CPUIDField CPUID_SSE41{0x1, 0, CPUID_ECX, 19};
inline constexpr CPUIDField CPUID_SSE42{0x1, 0, CPUID_ECX, 20};
inline constexpr CPUIDField CPUID_X2APIC{0x1, 0, CPUID_ECX, 21};
inline constexpr CPUIDField CPUID_MOVBE{0x1, 0, CPUID_ECX, 22};
inline constexpr CPUIDField CPUID_POPCNT{0x1, 0, CPUID_ECX, 23};
inline constexpr CPUIDField CPUID_TSC_DEADLINE{0x1, 0, CPUID_ECX, 24};
inline constexpr CPUIDField CPUID_AES{0x1, 0, CPUID_ECX, 25};
inline constexpr CPUIDField CPUID_XSAVE{0x1, 0, CPUID_ECX, 26};
inline constexpr CPUIDField CPUID_OSXSAVE{0x1, 0, CPUID_ECX, 27};
inline constexpr CPUIDField CPUID_AVX{0x1, 0, CPUID_ECX, 28};
inline constexpr CPUIDField CPUID_F16C{0x1, 0, CPUID_ECX, 29};
inline constexpr CPUIDField CPUID_RDRAND{0x1, 0, CPUID_ECX, 30};
inline constexpr CPUIDField CPUID_HYPERVISOR{0x1, 0, CPUID_ECX, 31};
inline constexpr CPUIDField CPUID_VME{0x1, 0, CPUID_EDX, 1};
inline constexpr CPUIDField CPUID_TSC{0x1, 0, CPUID_EDX, 4};
inline constexpr CPUIDField CPUID_PAE{0x1, 0, CPUID_EDX, 6};
inline constexpr CPUIDField CPUID_APIC{0x1, 0, CPUID_EDX, 9};
inline constexpr CPUIDField CPUID_SEP{0x1, 0, CPUID_EDX, 11};
inline constexpr CPUIDField CPUID_MCA{0x1, 0, CPUID_EDX, 14};
inline constexpr CPUIDField CPUID_PSN{0x1, 0, CPUID_EDX, 18};
inline constexpr CPUIDField CPUID_DS{0x1, 0, CPUID_EDX, 21};
inline constexpr CPUIDField CPUID_ACPI{0x1, 0, CPUID_EDX, 22};
inline constexpr CPUIDField CPUID_FXSR{0x1, 0, CPUID_EDX, 24};
inline constexpr CPUIDField CPUID_SSE{0x1, 0, CPUID_EDX, 25};
inline constexpr CPUIDField CPUID_SSE2{0x1, 0, CPUID_EDX, 26};
inline constexpr CPUIDField CPUID_SS{0x1, 0, CPUID_EDX, 27};
inline constexpr CPUIDField CPUID_HTT{0x1, 0, CPUID_EDX, 28};

// Of each subleaf, also of CPUID_LEAF_AMD_CACHES.
inline constexpr CPUIDField CPUID_CACHE_TYPE{0x4, 0, CPUID_EAX, 0, 5};
inline constexpr CPUIDField CPUID_CACHE_LEVEL{0x4, 0, CPUID_EAX, 5, 3};
inline constexpr CPUIDField CPUID_CACHE_SHARERS{0x4, 0, CPUID_EAX, 14, 12};
inline constexpr CPUIDField CPUID_CACHE_PACKAGE_CORES{0x4, 0, CPUID_EAX, 26, 6};

inline constexpr CPUIDField CPUID_MWAIT_MIN_SIZE{0x5, 0, CPUID_EAX, 0, 16};
inline constexpr CPUIDField CPUID_MWAIT_MAX_SIZE{0x5, 0, CPUID_EBX, 0, 16};
inline constexpr CPUIDField CPUID_MWAIT_EXTENSIONS{0x5, 0, CPUID_ECX, 0};
inline constexpr CPUIDField CPUID_MWAIT_INTR_BREAK{0x5, 0, CPUID_ECX, 1};
inline constexpr CPUIDField CPUID_MWAIT_SUBSTATES{0x5, 0, CPUID_EDX, 0, 32};

inline constexpr CPUIDField CPUID_APIC_INVARIANT{0x6, 0, CPUID_EAX, 2};

inline constexpr CPUIDField CPUID_FSGSBASE{0x7, 0, CPUID_EBX, 0};
inline constexpr CPUIDField CPUID_TSC_ADJUST{0x7, 0, CPUID_EBX, 1};
inline constexpr CPUIDField CPUID_SGX{0x7, 0, CPUID_EBX, 2};
inline constexpr CPUIDField CPUID_BMI1{0x7, 0, CPUID_EBX, 3};
inline constexpr CPUIDField CPUID_HLE{0x7, 0, CPUID_EBX, 4};
inline constexpr CPUIDField CPUID_AVX2{0x7, 0, CPUID_EBX, 5};
inline constexpr CPUIDField CPUID_SMEP{0x7, 0, CPUID_EBX, 7};
inline constexpr CPUIDField CPUID_BMI2{0x7, 0, CPUID_EBX, 8};
inline constexpr CPUIDField CPUID_ENFSTRG{0x7, 0, CPUID_EBX, 9};
inline constexpr CPUIDField CPUID_INVPCID{0x7, 0, CPUID_EBX, 10};
inline constexpr CPUIDField CPUID_RTM{0x7, 0, CPUID_EBX, 11};
inline constexpr CPUIDField CPUID_FP_SEGMENT_ZERO{0x7, 0, CPUID_EBX, 13};
inline constexpr CPUIDField CPUID_MPX{0x7, 0, CPUID_EBX, 14};
inline constexpr CPUIDField CPUID_AVX512F{0x7, 0, CPUID_EBX, 16};
inline constexpr CPUIDField CPUID_AVX512DQ{0x7, 0, CPUID_EBX, 17};
inline constexpr CPUIDField CPUID_RDSEED{0x7, 0, CPUID_EBX, 18};
inline constexpr CPUIDField CPUID_ADX{0x7, 0, CPUID_EBX, 19};
inline constexpr CPUIDField CPUID_SMAP{0x7, 0, CPUID_EBX, 20};
inline constexpr CPUIDField CPUID_AVX512IFMA{0x7, 0, CPUID_EBX, 21};
inline constexpr CPUIDField CPUID_CLFLUSHOPT{0x7, 0, CPUID_EBX, 23};
inline constexpr CPUIDField CPUID_CLWB{0x7, 0, CPUID_EBX, 24};
inline constexpr CPUIDField CPUID_PT{0x7, 0, CPUID_EBX, 25};
inline constexpr CPUIDField CPUID_AVX512PF{0x7, 0, CPUID_EBX, 26};
inline constexpr CPUIDField CPUID_AVX512ER{0x7, 0, CPUID_EBX, 27};
inline constexpr CPUIDField CPUID_AVX512CD{0x7, 0, CPUID_EBX, 28};
inline constexpr CPUIDField CPUID_SHA{0x7, 0, CPUID_EBX, 29};
inline constexpr CPUIDField CPUID_AVX512BW{0x7, 0, CPUID_EBX, 30};
inline constexpr CPUIDField CPUID_AVX512VL{0x7, 0, CPUID_EBX, 31};
inline constexpr CPUIDField CPUID_PREFETCHWT1{0x7, 0, CPUID_ECX, 0};
inline constexpr CPUIDField CPUID_AVX512VBMI{0x7, 0, CPUID_ECX, 1};
inline constexpr CPUIDField CPUID_PKU{0x7, 0, CPUID_ECX, 3};
inline constexpr CPUIDField CPUID_OSPKE{0x7, 0, CPUID_ECX, 4};
inline constexpr CPUIDField CPUID_AVX512VPOPCNTDQ{0x7, 0, CPUID_ECX, 14};
inline constexpr CPUIDField CPUID_SGX_LC{0x7, 0, CPUID_ECX, 30};
inline constexpr CPUIDField CPUID_AVX512QVNNIW{0x7, 0, CPUID_EDX, 2};
inline constexpr CPUIDField CPUID_AVX512QFMAPS{0x7, 0, CPUID_EDX, 3};
inline constexpr CPUIDField CPUID_MDCLEAR{0x7, 0, CPUID_EDX, 10};
inline constexpr CPUIDField CPUID_IBRSIBPB{0x7, 0, CPUID_EDX, 26};
inline constexpr CPUIDField CPUID_STIBP{0x7, 0, CPUID_EDX, 27};
inline constexpr CPUIDField CPUID_FCMD{0x7, 0, CPUID_EDX, 28};
inline constexpr CPUIDField CPUID_ARCH_CAPABILITIES{0x7, 0, CPUID_EDX, 29};
inline constexpr CPUIDField CPUID_SSBD{0x7, 0, CPUID_EDX, 31};

inline constexpr CPUIDField CPUID_PMC_VERSION{0xA, 0, CPUID_EAX, 0, 8};
inline constexpr CPUIDField CPUID_PMC_NUM_GENERAL{0xA, 0, CPUID_EAX, 8, 8};
inline constexpr CPUIDField CPUID_PMC_GENERAL_WIDTH{0xA, 0, CPUID_EAX, 16, 8};
inline constexpr CPUIDField CPUID_PMC_NUM_EVENTS{0xA, 0, CPUID_EAX, 24, 8};
inline constexpr CPUIDField CPUID_PMC_MISSING_EVENTS{0xA, 0, CPUID_EBX, 0, 7};
inline constexpr CPUIDField CPUID_PMC_NUM_FIXED{0xA, 0, CPUID_EDX, 0, 5};
inline constexpr CPUIDField CPUID_PMC_FIXED_WIDTH{0xA, 0, CPUID_EDX, 5, 8};

inline constexpr CPUIDField CPUID_XCR0_MASTER_SSE{0xD, 0, CPUID_EAX, 1};
inline constexpr CPUIDField CPUID_XCR0_MASTER_YMM_H{0xD, 0, CPUID_EAX, 2};
inline constexpr CPUIDField CPUID_XCR0_MASTER_BNDREGS{0xD, 0, CPUID_EAX, 3};
inline constexpr CPUIDField CPUID_XCR0_MASTER_BNDCSR{0xD, 0, CPUID_EAX, 4};
inline constexpr CPUIDField CPUID_XCR0_MASTER_OPMASK{0xD, 0, CPUID_EAX, 5};
inline constexpr CPUIDField CPUID_XCR0_MASTER_ZMM_H{0xD, 0, CPUID_EAX, 6};
inline constexpr CPUIDField CPUID_XCR0_MASTER_HI16_ZMM{0xD, 0, CPUID_EAX, 7};
inline constexpr CPUIDField CPUID_XCR0_MASTER_PKRU{0xD, 0, CPUID_EAX, 9};
inline constexpr CPUIDField CPUID_XSAVEOPT{0xD, 1, CPUID_EAX, 0};
inline constexpr CPUIDField CPUID_XSAVEC{0xD, 1, CPUID_EAX, 1};
inline constexpr CPUIDField CPUID_XSAVES{0xD, 1, CPUID_EAX, 3};
inline constexpr CPUIDField CPUID_XSAVES_SIZE{0xD, 1, CPUID_EBX, 0, 32};
inline constexpr CPUIDField CPUID_XSAVE_YMM_ALIGN{0xD, 2, CPUID_ECX, 1};
inline constexpr CPUIDField CPUID_XSAVE_BNDREGS_ALIGN{0xD, 3, CPUID_ECX, 1};
inline constexpr CPUIDField CPUID_XSAVE_BNDCSR_ALIGN{0xD, 4, CPUID_ECX, 1};
inline constexpr CPUIDField CPUID_XSAVE_OPMASK_ALIGN{0xD, 5, CPUID_ECX, 1};
inline constexpr CPUIDField CPUID_XSAVE_ZMM_H_ALIGN{0xD, 6, CPUID_ECX, 1};
inline constexpr CPUIDField CPUID_XSAVE_HI16_ZMM_ALIGN{0xD, 7, CPUID_ECX, 1};
inline constexpr CPUIDField CPUID_XSAVE_PKRU_ALIGN{0xD, 9, CPUID_ECX, 1};

inline constexpr CPUIDField CPUID_SGX1{0x12, 0, CPUID_EAX, 0};
inline constexpr CPUIDField CPUID_SGX_MISCSELECT_EXINFO{0x12, 0, CPUID_EBX, 0};
inline constexpr CPUIDField CPUID_SGX_SECTION_TYPE{0x12, 2, CPUID_EAX, 0, 4};
inline constexpr CPUIDField CPUID_EPC_BASE_LOW{0x12, 2, CPUID_EAX, 12, 20};
inline constexpr CPUIDField CPUID_EPC_BASE_HIGH{0x12, 2, CPUID_EBX, 0, 20};
inline constexpr CPUIDField CPUID_EPC_SIZE_LOW{0x12, 2, CPUID_ECX, 12, 20};
inline constexpr CPUIDField CPUID_EPC_SIZE_HIGH{0x12, 2, CPUID_EDX, 0, 20};

inline constexpr CPUIDField CPUID_CR3FTR_AND_MATCHMSR_AVAILABLE{0x14, 0, CPUID_EBX, 0};
inline constexpr CPUIDField CPUID_PSB_AND_CYCLE_ACCURATE_MODE{0x14, 0, CPUID_EBX, 1};
inline constexpr CPUIDField CPUID_IP_TRACESTOP_FTR_PTMSR_PERSIST{0x14, 0, CPUID_EBX, 2};
inline constexpr CPUIDField CPUID_MTC_PKT_GENERATION_SUPPORTED{0x14, 0, CPUID_EBX, 3};
inline constexpr CPUIDField CPUID_TOPA_OUTPUT_SUPPORTED{0x14, 0, CPUID_ECX, 0};
inline constexpr CPUIDField CPUID_TOPA_ALLOW_MULTIPLE_ENTRIES{0x14, 0, CPUID_ECX, 1};
inline constexpr CPUIDField CPUID_SINGLE_RANGE_OUTPUT_SCHEME{0x14, 0, CPUID_ECX, 2};
inline constexpr CPUIDField CPUID_LIP_PRESENT_FOR_IP_PAYLOADS{0x14, 0, CPUID_ECX, 31};

inline constexpr CPUIDField CPUID_HV_TIME_REF_COUNT{0x40000003, 0, CPUID_EAX, 1};
inline constexpr CPUIDField CPUID_HV_APIC_MSRS{0x40000003, 0, CPUID_EAX, 4};
inline constexpr CPUIDField CPUID_HV_HYPERCALL_MSRS{0x40000003, 0, CPUID_EAX, 5};
inline constexpr CPUIDField CPUID_HV_VP_INDEX_MSR{0x40000003, 0, CPUID_EAX, 6};
inline constexpr CPUIDField CPUID_HV_REFERENCE_TSC{0x40000003, 0, CPUID_EAX, 9};
inline constexpr CPUIDField CPUID_HV_GUEST_IDLE_MSR{0x40000003, 0, CPUID_EAX, 10};
inline constexpr CPUIDField CPUID_HV_FREQUENCY_MSRS{0x40000003, 0, CPUID_EAX, 11};
inline constexpr CPUIDField CPUID_HV_DYNAMIC_PARTITIONING{0x40000003, 0, CPUID_EDX, 3};
inline constexpr CPUIDField CPUID_HV_GUEST_IDLE{0x40000003, 0, CPUID_EDX, 5};
inline constexpr CPUIDField CPUID_HV_TIMER_FREQUENCIES{0x40000003, 0, CPUID_EDX, 8};
inline constexpr CPUIDField CPUID_HV_CRASH_MSRS{0x40000003, 0, CPUID_EDX, 10};

inline constexpr CPUIDField CPUID_HV_RELAXED_TIMING{0x40000004, 0, CPUID_EAX, 5};

inline constexpr CPUIDField CPUID_HV_MAX_VCPUS{0x40000005, 0, CPUID_EAX, 0, 32};

inline constexpr CPUIDField CPUID_NUM_EXT_LEVELS{0x80000000, 0, CPUID_EAX, 0, 32};
inline constexpr CPUIDField CPUID_HAS_EXT_LEVELS{0x80000000, 0, CPUID_EAX, 31};

inline constexpr CPUIDField CPUID_LAHF64{0x80000001, 0, CPUID_ECX, 0};
inline constexpr CPUIDField CPUID_CMPLEGACY{0x80000001, 0, CPUID_ECX, 1};
inline constexpr CPUIDField CPUID_SVM{0x80000001, 0, CPUID_ECX, 2};
inline constexpr CPUIDField CPUID_EXTAPICSPC{0x80000001, 0, CPUID_ECX, 3};
inline constexpr CPUIDField CPUID_CR8AVAIL{0x80000001, 0, CPUID_ECX, 4};
inline constexpr CPUIDField CPUID_ABM{0x80000001, 0, CPUID_ECX, 5};
inline constexpr CPUIDField CPUID_SSE4A{0x80000001, 0, CPUID_ECX, 6};
inline constexpr CPUIDField CPUID_MISALIGNED_SSE{0x80000001, 0, CPUID_ECX, 7};
inline constexpr CPUIDField CPUID_3DNPREFETCH{0x80000001, 0, CPUID_ECX, 8};
inline constexpr CPUIDField CPUID_OSVW{0x80000001, 0, CPUID_ECX, 9};
inline constexpr CPUIDField CPUID_XOP{0x80000001, 0, CPUID_ECX, 11};
inline constexpr CPUIDField CPUID_FMA4{0x80000001, 0, CPUID_ECX, 16};
inline constexpr CPUIDField CPUID_TCE{0x80000001, 0, CPUID_ECX, 17};
inline constexpr CPUIDField CPUID_TBM{0x80000001, 0, CPUID_ECX, 21};
inline constexpr CPUIDField CPUID_PERFCORE{0x80000001, 0, CPUID_ECX, 23};
inline constexpr CPUIDField CPUID_LEAF81_APIC{0x80000001, 0, CPUID_EDX, 9};
inline constexpr CPUIDField CPUID_SYSCALL{0x80000001, 0, CPUID_EDX, 11};
inline constexpr CPUIDField CPUID_LEAF81_MCA{0x80000001, 0, CPUID_EDX, 14};
inline constexpr CPUIDField CPUID_NX{0x80000001, 0, CPUID_EDX, 20};
inline constexpr CPUIDField CPUID_MMXEXT{0x80000001, 0, CPUID_EDX, 22};
inline constexpr CPUIDField CPUID_FFXSR{0x80000001, 0, CPUID_EDX, 25};
inline constexpr CPUIDField CPUID_PDPE1GB{0x80000001, 0, CPUID_EDX, 26};
inline constexpr CPUIDField CPUID_RDTSCP{0x80000001, 0, CPUID_EDX, 27};
inline constexpr CPUIDField CPUID_LM{0x80000001, 0, CPUID_EDX, 29};
inline constexpr CPUIDField CPUID_3DNOWPLUS{0x80000001, 0, CPUID_EDX, 30};
inline constexpr CPUIDField CPUID_3DNOW{0x80000001, 0, CPUID_EDX, 31};

inline constexpr CPUIDField CPUID_MCA_OVERFLOW_RECOVERY{0x80000007, 0, CPUID_EBX, 0};
inline constexpr CPUIDField CPUID_SUCCOR{0x80000007, 0, CPUID_EBX, 1};
inline constexpr CPUIDField CPUID_TSC_INVARIANT{0x80000007, 0, CPUID_EDX, 8};

inline constexpr CPUIDField CPUID_PHYS_BITS{0x80000008, 0, CPUID_EAX, 0, 8};
inline constexpr CPUIDField CPUID_CLZERO{0x80000008, 0, CPUID_EBX, 0};
inline constexpr CPUIDField CPUID_LEAF88_IBPB{0x80000008, 0, CPUID_EBX, 12};
inline constexpr CPUIDField CPUID_LAST_CORE{0x80000008, 0, CPUID_ECX, 0, 8};
inline constexpr CPUIDField CPUID_CORE_ID_BITS{0x80000008, 0, CPUID_ECX, 12, 4};

inline constexpr CPUIDField CPUID_SVM_REVISION{0x8000000A, 0, CPUID_EAX, 0, 8};
inline constexpr CPUIDField CPUID_SVM_NUM_ASIDS{0x8000000A, 0, CPUID_EBX, 0, 32};
inline constexpr CPUIDField CPUID_SVM_NPT{0x8000000A, 0, CPUID_EDX, 0};
inline constexpr CPUIDField CPUID_SVM_LOCK{0x8000000A, 0, CPUID_EDX, 2};
inline constexpr CPUIDField CPUID_SVM_NRIP{0x8000000A, 0, CPUID_EDX, 3};
inline constexpr CPUIDField CPUID_SVM_VMCB_CLEAN{0x8000000A, 0, CPUID_EDX, 5};
inline constexpr CPUIDField CPUID_SVM_FLUSH_BY_ASID{0x8000000A, 0, CPUID_EDX, 6};
inline constexpr CPUIDField CPUID_SVM_DECODE_ASSISTS{0x8000000A, 0, CPUID_EDX, 7};
// clang-format on
