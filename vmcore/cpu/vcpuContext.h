// The registers of a virtual CPU: the shared variable "__VC", one private copy for each.
//
// The monitor fills it before a virtual CPU's thread enters the process and takes changes over when
// the thread goes back. Use vcpuRegisters.h for the calling thread's own.
#pragma once

#include <cstddef>
#include <cstdint>

#include "vmcore/sharedArea.h"

// Places in VCPUContext::generalRegisters, as instructions encode them.
enum VCPURegister : int {
    VCPU_RAX = 0,
    VCPU_RCX = 1,
    VCPU_RDX = 2,
    VCPU_RBX = 3,
    VCPU_RSP = 4,
    VCPU_RBP = 5,
    VCPU_RSI = 6,
    VCPU_RDI = 7,
    VCPU_R8 = 8,
    VCPU_R15 = 15,
};

enum VCPUSegment : int {
    VCPU_ES = 0,
    VCPU_CS = 1,
    VCPU_SS = 2,
    VCPU_DS = 3,
    VCPU_FS = 4,
    VCPU_GS = 5,
    VCPU_LDTR = 6,
    VCPU_TR = 7,
};

// EFLAGS is kept in two words. Bit 1 is always set and in neither.
inline constexpr uint32_t kVCPUSystemFlags = 0x3f7300;   // TF IF IOPL NT RF VM AC VIF VIP ID
inline constexpr uint32_t kVCPUArithmeticFlags = 0xcd5;  // CF PF AF ZF SF DF OF

struct VCPUSegmentCache {
    uint64_t base;
    uint32_t limit;   // in bytes, inclusive
    uint16_t rights;  // type, DPL and present bit in bits 0 to 7; G, D/B, L and AVL in 12 to 15
    uint8_t reserved[10];
};
static_assert(sizeof(VCPUSegmentCache) == 24);

struct [[gnu::packed]] VCPUDescriptorTable {
    uint16_t limit;
    uint64_t base;
};
static_assert(sizeof(VCPUDescriptorTable) == 10);

// VCPUContext::blockedSignals and pendingSignals
enum VCPUSignals : uint16_t {
    VCPU_SIGNAL_ALL = 0x1,  // blocks everything for one instruction
    VCPU_SIGNAL_NMI = 0x2,
    VCPU_SIGNAL_SMI = 0x4,
    VCPU_SIGNAL_INIT = 0x8,
    VCPU_SIGNAL_INTR = 0x10,
    VCPU_SIGNAL_VIRTUAL_INTR = 0x20,  // the next three are for a guest of the guest's own
    VCPU_SIGNAL_VIRTUAL_NMI = 0x40,
    VCPU_SIGNAL_VIRTUAL_TPR = 0x80,
    VCPU_SIGNAL_MONITOR_TRAP = 0x100,
};

// VCPUContext::holdOff…: an event of this kind waits until the next instruction is through.
enum VCPUHoldOff : uint8_t { VCPU_HOLDOFF_ACTIVE = 0x2, VCPU_HOLDOFF_CHECK = 0x4 };

struct VCPUContext {
    uint8_t reserved0;
    uint8_t coresPerSocket;
    uint8_t reserved2[2];
    uint32_t segmentState;  // four bits a segment register
    uint32_t systemFlags;   // those of kVCPUSystemFlags
    uint32_t reserved12;
    uint32_t arithmeticFlags;  // those of kVCPUArithmeticFlags
    uint32_t reserved20;
    uint64_t instructionPointer;
    uint64_t generalRegisters[16];
    uint8_t reserved160[16];
    uint32_t selectors[8];
    VCPUSegmentCache segments[8];
    uint8_t reserved400[48];
    uint8_t fxsave[512];
    uint8_t xsaveHeader[64];
    uint8_t xsaveComponents[4960];
    uint64_t cr2;
    uint64_t cr3;
    uint32_t cr0;
    uint32_t cr4;
    uint32_t cr8;
    uint32_t reserved6012;
    uint64_t debugRegisters[8];
    VCPUDescriptorTable gdtr;
    uint8_t reserved6090[2];
    VCPUDescriptorTable idtr;
    uint8_t reserved6102[2];
    uint32_t smbase;
    uint32_t reserved6108;
    uint64_t pdptes[4];
    uint64_t perfCounters[11];  // eight general ones, then three fixed ones
    uint64_t perfEventSelects[8];
    uint64_t perfGlobalControl;
    uint64_t perfGlobalStatus;
    uint64_t perfFixedControl;
    uint64_t debugControl;
    uint64_t reserved6328;
    uint64_t efer;
    uint64_t kernelGSBase;
    uint64_t mtrrCapabilities;
    uint64_t mtrrDefaultType;
    uint64_t mtrrFixed[11];  // 64K_00000, 16K_80000, 16K_A0000, 4K_C0000 to 4K_F8000
    uint64_t mtrrBases[8];
    uint64_t mtrrMasks[8];
    uint64_t sysenterCS;
    uint64_t sysenterESP;
    uint64_t sysenterEIP;
    uint64_t syscallMSRs[4];  // STAR, LSTAR, CSTAR, SFMASK
    uint64_t tscAux;
    uint64_t tscDeadline;
    uint64_t boundsConfig;
    uint64_t xcr0;
    uint64_t miscMSR0;
    uint64_t vmCR;
    uint64_t pat;
    uint64_t specControl;
    uint64_t decodeConfig;
    uint64_t integrityDR7;  // DR7 before the guest-integrity mode
    uint64_t rootPage;      // of the page tables in use: its GPPN
    uint8_t reserved6728[8];
    uint8_t nestedGuest;  // bit 0: runs a guest of its own; bit 1: could, in VMX operation
    uint8_t inSMM;
    uint8_t resumeBlocksNMI;  // NMIs stay blocked behind RSM
    uint8_t holdOffInterrupts;
    uint8_t holdOffNMI;
    uint8_t holdOffSMI;
    uint8_t pagingMode;        // 2: the four PDPTEs aren't in use
    uint8_t nestedInterrupts;  // the guest of the guest decides about interrupts
    uint8_t restrictsBackdoor;
    uint8_t inIntegrityMode;
    uint8_t smiInIntegrityMode;
    uint8_t haltState;  // 1: halted
    uint32_t privilegeLevel;
    uint16_t fpuCS;  // of the last x87 instruction and its operand
    uint16_t fpuDS;
    uint8_t codeSize;        // bytes: 2, 4, or 8 in 64-bit code
    uint8_t smiNestedState;  // nestedGuest when an SMI came
    uint8_t fpuErrorFlags;
    uint8_t reserved6759;
    uint16_t nestedASID;
    uint8_t reserved6762[2];
    uint16_t blockedSignals;  // VCPUSignals
    uint16_t pendingSignals;
    uint16_t sysenterSelector;
    uint16_t syscallSelector;
    uint16_t sysretSelector;
    uint8_t reserved6774[58];
    uint64_t currentVMCS;  // guest-physical; all ones: none
    // What the guest asked for its own guest. Bit 1 of word 0 (VT-x) or 1 (AMD-V) gives that one
    // the decision about interrupts.
    uint32_t nestedControl[28];
    int64_t nestedTSCOffset;
    uint64_t nestedEventAddress;
    uint64_t nestedPageTable;
    uint8_t reserved6976[24];
};
static_assert(offsetof(VCPUContext, segmentState) == 4);
static_assert(offsetof(VCPUContext, systemFlags) == 8);
static_assert(offsetof(VCPUContext, arithmeticFlags) == 16);
static_assert(offsetof(VCPUContext, instructionPointer) == 24);
static_assert(offsetof(VCPUContext, generalRegisters) == 32);
static_assert(offsetof(VCPUContext, selectors) == 176);
static_assert(offsetof(VCPUContext, segments) == 208);
static_assert(offsetof(VCPUContext, fxsave) == 448);
static_assert(offsetof(VCPUContext, xsaveHeader) == 960);
static_assert(offsetof(VCPUContext, cr2) == 5984);
static_assert(offsetof(VCPUContext, cr0) == 6000);
static_assert(offsetof(VCPUContext, debugRegisters) == 6016);
static_assert(offsetof(VCPUContext, gdtr) == 6080);
static_assert(offsetof(VCPUContext, idtr) == 6092);
static_assert(offsetof(VCPUContext, smbase) == 6104);
static_assert(offsetof(VCPUContext, pdptes) == 6112);
static_assert(offsetof(VCPUContext, perfCounters) == 6144);
static_assert(offsetof(VCPUContext, efer) == 6336);
static_assert(offsetof(VCPUContext, kernelGSBase) == 6344);
static_assert(offsetof(VCPUContext, nestedGuest) == 6736);
static_assert(offsetof(VCPUContext, haltState) == 6747);
static_assert(offsetof(VCPUContext, privilegeLevel) == 6748);
static_assert(offsetof(VCPUContext, codeSize) == 6756);
static_assert(offsetof(VCPUContext, pendingSignals) == 6766);
static_assert(offsetof(VCPUContext, currentVMCS) == 6832);
static_assert(offsetof(VCPUContext, nestedPageTable) == 6968);
static_assert(sizeof(VCPUContext) == 7000);

inline constexpr SharedPerVCPU<VCPUContext> kSharedContext{"__VC"};
