// What the parts of the compiler share: compiler.cc keeps the code and enters it, commonCode.cc
// writes what all blocks use, blockPlans.cc says what is done with each instruction of a block, and
// blockCompiler.cc and vectorCompiler.cc write it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "vmmon/soft/codeTable.h"
#include "vmmon/soft/compiler/assembler.h"
#include "vmmon/soft/compiler/compiler.h"
#include "vmmon/soft/memory.h"

namespace soft {

// Scratch registers, and the processor's record.
inline constexpr HostRegister kAX = 0;
inline constexpr HostRegister kCX = 1;
inline constexpr HostRegister kDX = 2;
inline constexpr HostRegister kHostStack = 4;
inline constexpr HostRegister kRecord = 5;
inline constexpr HostRegister kSI = 6;
inline constexpr HostRegister kDI = 7;

// Where the guest's registers are; kNoRegister: in the record.
inline constexpr HostRegister kHomes[kRegisters] = {
    9, 10,          11,          3,           14, 15, 6,           7,  // RAX to RDI
    8, kNoRegister, kNoRegister, kNoRegister, 12, 13, kNoRegister, kNoRegister};

// RBP points behind the record's start, so that the short displacements reach more of it.
inline constexpr ptrdiff_t kRecordBias = 128;

// Behind the place of a version in the code: it, and the jump to the comparison.
inline constexpr int32_t kVersionBytes = 10;

// How compiled code was left, in EAX. Other values are the numbers of links.
inline constexpr uint32_t kRIPIsSet = UINT32_MAX;
inline constexpr uint32_t kAtOffset = 1u << 31;   // in the page, in the low bits
inline constexpr uint32_t kChangedAt = 3u << 30;  // the same
inline constexpr uint32_t kSampleAt = 5u << 29;   // one of many blocks whose page isn't watched
inline constexpr uint32_t kOffsetMask = 0xFFFF;

// The conditions of jumps.
enum Condition : unsigned {
    kIfBelow = 2,
    kIfNotBelow = 3,
    kIfZero = 4,
    kIfNotZero = 5,
    kIfNotAbove = 6,
    kIfAbove = 7,
    kIfNotGreater = 14,
};

// Looks for the code of the linear address in RCX: the zero flag tells whether its page has an
// entry in the table whose first tag is given. Leaves the page in RDX and the entry's place in RAX.
void WriteCodeLookup(Assembler* code, Operand firstTag);

// A jump to other code. All but the target are offsets in the memory for code.
struct Compiler::Link {
    const uint8_t* target;  // the host address of the block; null for one in another page
    uint32_t distance;      // where the jump has it
    uint32_t expected;  // for a block in another page, where the code has its host address; or 0
    uint32_t unbound;   // where the jump leads while the code isn't known
    uint32_t code;      // that it leads to; 0: none
};

// An instruction that the interpreter executes for compiled code. It lies behind its block.
struct Compiler::Site {
    Instruction in;
    const uint8_t* host;  // of its block
    bool isLast;          // no code follows, even if the next instruction does
    bool mayWriteBlock;   // BlockCompiler::mayWriteItself_
};

struct Compiler::Storage {
    CodeTable<const uint8_t, 1 << 17> code;  // by host address and CodeTagOf
    static constexpr size_t kMaxLinks = 1 << 16;
    Link links[kParts][kMaxLinks];
};

// Writes the code of one block.
class BlockCompiler {
  public:
    // More than the code and the links of any block take up.
    static constexpr size_t kMaxCodeBytes = 32768;
    static constexpr size_t kMaxLinks = 512;
    // That one access to the stack takes at most.
    static constexpr size_t kMaxStackBytes = 64;
    // Of the offsets in the stack's page at which they begin.
    static constexpr uint64_t kStackEnd = kPageSize - kMaxStackBytes + 1;

    BlockCompiler(Compiler* compiler, const Compiler::Source& source);
    // False for a block that isn't worth it.
    bool Run();
    uint8_t* Code() const { return start_; }
    uint8_t* End() const { return end_; }
    uint8_t* RareEnd() const { return asm_.Next(); }

  private:
    static constexpr size_t kMaxRecords = kBlockBytes + 1;

    enum class FlagsIn : uint8_t { None, Carry, All };
    enum class FlagsOut : uint8_t { None, All, Product, One };
    enum class Kind : uint8_t {
        Call,  // the interpreter's handler
        Nothing,
        Plain,  // a ModRM byte with the fields of Plan
        MoveImmediate,
        Address,
        ShiftByCL,
        SwapBytes,
        Extend,
        ExtendToRDX,
        MultiplyWide,
        Divide,
        CompareAndExchange,
        CompareAndExchange16,
        Bits,
        BitScan,
        Push,
        PushImmediate,
        PushFlags,
        Pop,
        Leave,
        JumpIf,
        Jump,
        JumpToOperand,
        CallRelative,
        CallOperand,
        Return,
        String,
        ClearInterrupts,
        SetInterrupts,  // not at the end of a block
        Vector,
        Fence,
    };

    // What an instruction does with its vector registers.
    struct VectorPlan {
        enum class Use : uint8_t {
            Change,  // the first operand, by the second
            Load,    // the same, whose old value doesn't matter
            Store,   // the second operand is written
            Shift,   // the second operand, by an immediate
            FromGeneral,
            ToGeneral,
            StoreGeneral,
            ToFlags,
            Blend,    // like Change, with XMM0 as a third operand
            Strings,  // compared, with the result in ECX or XMM0 and the flags
        } use = Use::Change;
        uint8_t memoryBytes = 0;
        bool aligned = false;
        bool computes = false;  // by the rules of MXCSR
        bool replaces = false;  // all of the first operand
        uint8_t immediateMask = 0;
    };

    // How an instruction is written.
    struct Plan {
        Kind kind = Kind::Call;
        bool observes = true;  // its site may see the flags from before it
        uint32_t opcode = 0;
        int8_t digit = -1;  // in place of the first operand
        uint8_t immediateBytes = 0;
        uint8_t regBytes = 0;
        uint8_t rmBytes = 0;
        bool readsReg = false;
        bool writesReg = false;
        bool readsRM = false;
        bool writesRM = false;
        bool locked = false;
        FlagsIn flagsIn = FlagsIn::None;
        FlagsOut flagsOut = FlagsOut::None;
        VectorPlan vector = {};
    };

    // The opcode as rows have it, without prefixes that don't belong to it.
    struct Shape {
        uint32_t opcode;
        uint32_t vectorPrefix;
        bool locked;
    };

    struct Detour {  // to the interpreter, off the straight path
        uint8_t* jumps[8];
        unsigned count;
        const Instruction* first;
        size_t numInstructions;
        bool isLast;
        uint32_t heldVectors;  // as the code expects them where it goes on
        const uint8_t* resume;
    };
    struct StackMiss {  // the page isn't that of CPU::stack
        uint8_t* jump;
        Operand address;
        unsigned bytes;
        Access access;
        size_t detour;
        const uint8_t* resume;
    };
    struct SiteReference {
        uint8_t* distance;  // in the code that calls it
        const Instruction* in;
        bool isLast;
    };
    struct Exit {
        enum class Kind : uint8_t {
            Link,
            Far,    // to another page
            Leave,  // with a result
        } kind;
        uint8_t* jump;
        int64_t target;  // from the page's start; or the result
    };
    struct FarJump {
        uint8_t* differs;  // the jump for another host address than the expected one
        uint8_t* linked;
        uint8_t* expected;
        const uint8_t* returnPoint;  // null: it isn't a call
    };

    // ---- blockPlans.cc ----
    Shape ShapeOf(const Instruction& in) const;
    Plan PlanFor(const Instruction& in) const;
    bool PlanArithmetic(const Instruction& in, uint32_t opcode, Plan* plan) const;
    bool PlanGroup3(const Instruction& in, uint32_t opcode, Plan* plan) const;
    bool PlanShift(const Instruction& in, uint32_t opcode, Plan* plan) const;
    bool PlanMove(const Instruction& in, uint32_t opcode, Plan* plan) const;
    bool PlanBits(const Instruction& in, uint32_t opcode, Plan* plan) const;
    bool PlanBranch(const Instruction& in, uint32_t opcode, Plan* plan) const;
    bool IsReachable(const Instruction& in) const;
    void FindNeededFlags();

    // ---- blockCompiler.cc ----
    Operand Field(const void* field) const {
        return Operand::Memory(
            kRecord, static_cast<int32_t>(static_cast<const char*>(field) -
                                          reinterpret_cast<const char*>(&cpu_) - kRecordBias));
    }
    Operand RegisterField(unsigned reg) const { return Field(&cpu_.regs[reg]); }
    void WriteEntry();
    void WriteStaleEntry();
    uint32_t KnownVersion() const;
    void WriteComparison();
    void WriteWideComparison();
    void WriteSplitComparison();
    void WriteExpectedBytes();
    void WriteInstruction(const Instruction& in, const Plan& plan);
    void WritePlain(const Instruction& in, const Plan& plan);
    void WriteProduct(const Instruction& in, const Plan& plan);
    void WriteQuotient(const Instruction& in, const Plan& plan);
    void WriteDistantBit(const Instruction& in, const Plan& plan);
    void WriteBits(const Instruction& in, const Plan& plan);
    void WriteCompareAndExchange(const Instruction& in, const Plan& plan);
    void WriteCompareAndExchange16(const Instruction& in, const Plan& plan);
    void WriteStackOperation(const Instruction& in, const Plan& plan);
    size_t CountStackRun(size_t first) const;
    void WriteStackRun(size_t first, size_t count);
    void WriteString(const Instruction& in, const Plan& plan);
    void WriteBranch(const Instruction& in, const Plan& plan);
    void WriteColdParts();

    void NeedFlags();  // in the host's register; changes RAX
    void NeedCarry();
    void SaveFlags();  // changes RAX
    void SaveOneFlag(unsigned bit, unsigned condition);

    HostRegister Place(uint8_t offset, unsigned bytes, bool isRead, HostRegister scratch,
                       bool avoidRex = false);
    void PutBack(uint8_t offset, HostRegister placed);
    void LoadGuest(HostRegister to, unsigned reg);
    void StoreGuest(unsigned reg, HostRegister from);

    Operand AddressOperand(const Instruction& in);
    void WriteAddress(const Instruction& in);
    // From a linear address, a register and a displacement, to that of the host. Needs RAX from
    // then on, and changes RDX.
    Operand Translate(const Operand& address, unsigned bytes, Access access, bool aligned = false);
    // The same for one that is mostly in the stack's page.
    Operand TranslateOnStack(const Operand& address, unsigned bytes, Access access);
    Operand TranslateOperand(const Instruction& in, unsigned bytes, Access access,
                             bool aligned = false);
    void TranslateInPlace(unsigned bytes, Access access, bool aligned = false);
    Operand StackOperand(int32_t distance);
    void KeepAddress(Operand* host);
    void LoadLinear(const Operand& address);
    void FindEntry(const Operand& address, unsigned bytes, Access access);
    Operand EntryField(const void* member) const;
    void AvoidOwnBlock(const Operand& host, unsigned bytes);
    void WriteStackMisses();
    void AddCodeDistance();
    // Checks that code may be fetched from the address in RCX.
    void CheckFetch();
    void Detach(uint8_t* jump) { detour_.jumps[detour_.count++] = jump; }
    void CallSite(const Instruction& in, bool isLast);
    void WriteSites();
    void PushNextRIP(const Instruction& in);
    void GoTo(int64_t target, int64_t from, int condition, bool calls = false);
    bool NoteReturn(const Instruction& in);
    void WriteReturnPoint(const Instruction& in);
    void WriteReturn(const Instruction& in);
    void WriteUnmatchedReturn();
    void GoToFetched();
    void WriteKnownJump(int32_t dropped, bool calls = false);
    void WriteFarJump(int64_t target, bool calls);
    void WriteFarExit(const FarJump& far);
    void WriteExit(const Exit& exit);
    void PollOr(uint32_t result);
    void PollAtRCX();
    uint32_t AddLink(const Compiler::Link& link);
    uint32_t PlaceOf(const uint8_t* code) const {
        return static_cast<uint32_t>(code - compiler_.writable_);
    }
    void LeaveWith(uint32_t result);

    // ---- vectorCompiler.cc ----
    static std::optional<VectorPlan> VectorPlanFor(const Instruction& in, uint32_t opcode,
                                                   uint32_t prefix);
    static std::optional<VectorPlan> LaterPlanFor(const Instruction& in, uint32_t opcode);
    bool PlanVector(const Instruction& in, const Shape& shape, Plan* plan) const;
    void NeedMXCSR();
    void WriteVector(const Instruction& in, const Plan& plan);
    Operand VectorHome(unsigned number) const;
    HostRegister PlaceVector(uint8_t offset);
    void PutBackVector(uint8_t offset);
    void ReloadVectors(uint32_t held);
    void WriteStrings(const Instruction& in, const Plan& plan, Operand rm);

    Compiler& compiler_;
    CPU& cpu_;
    const Compiler::Source source_;
    const bool is64Bit_;
    const bool isUser_;
    const bool hasSSE_;
    // The block's stores may reach it, and are compared with where it is. Other blocks only run
    // while the processor has no write tag for their page.
    const bool mayWriteItself_;
    const int64_t startOffset_;  // in the page
    uint8_t* const start_;
    uint8_t* end_ = nullptr;  // of what often runs
    Assembler asm_;
    const uint8_t* ownStart_ = nullptr;  // behind the comparison
    uint8_t* version_ = nullptr;         // where the page's version is in the code
    uint8_t* stale_ = nullptr;           // the jump for another one; null: there are no versions
    uint8_t* expected_[kBlockBytes / sizeof(Vector128)];  // in the wide comparison
    size_t numExpected_ = 0;
    uint8_t* changed_[kBlockBytes / 8 + 3];
    size_t numChanged_ = 0;

    size_t count_ = 0;
    Plan plans_[kMaxRecords];
    bool flagsNeeded_[kMaxRecords];  // in the record, behind the instruction
    bool flagsInHost_ = false;
    bool holdsMXCSR_ = false;
    uint32_t heldVectors_ = 0;  // a bit for each of the host's that has the guest's value
    bool ended_ = false;        // nothing follows the last instruction

    Detour detour_ = {};  // of the running instruction
    Detour detours_[kMaxRecords];
    size_t numDetours_ = 0;
    StackMiss stackMisses_[2 * kMaxRecords];
    size_t numStackMisses_ = 0;
    SiteReference sites_[kMaxRecords];
    size_t numSites_ = 0;
    Exit exits_[2 * kMaxRecords + 4];
    size_t numExits_ = 0;
    FarJump farJumps_[kMaxRecords];
    size_t numFarJumps_ = 0;
    uint8_t* tooManyCalls_ = nullptr;  // the jump for a full stack
    const uint8_t* hasRoom_ = nullptr;
    uint8_t* unmatched_ = nullptr;  // the jump for a return to another address than the last call's
};

}  // namespace soft
