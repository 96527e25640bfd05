// The registers of a virtual CPU: the shared variable "__VC", one private copy for each.
//
// The monitor fills it before a virtual CPU's thread enters the process and takes changes over when
// the thread goes back. Use vcpuRegisters.h for the calling thread's own.
#pragma once

#include <cstddef>
#include <cstdint>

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
    uint8_t reserved6144[192];
    uint64_t efer;
    uint8_t reserved6344[392];
    uint8_t nestedGuest;  // bit 0: runs a guest of its own
    uint8_t inSMM;
    uint8_t reserved6738[9];
    uint8_t haltState;  // 1: halted
    uint32_t privilegeLevel;
    uint8_t reserved6752[4];
    uint8_t codeSize;  // bytes: 2, 4, or 8 in 64-bit code
    uint8_t reserved6757[9];
    uint16_t pendingSignals;  // bit 2: SMI
    uint8_t reserved6768[232];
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
static_assert(offsetof(VCPUContext, efer) == 6336);
static_assert(offsetof(VCPUContext, nestedGuest) == 6736);
static_assert(offsetof(VCPUContext, haltState) == 6747);
static_assert(offsetof(VCPUContext, privilegeLevel) == 6748);
static_assert(offsetof(VCPUContext, codeSize) == 6756);
static_assert(offsetof(VCPUContext, pendingSignals) == 6766);
static_assert(sizeof(VCPUContext) == 7000);
