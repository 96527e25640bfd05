/*
 * Decodes a VMGI token stream into instructions, literals and declarations, then executes it
 * directly for a small group of lanes in lockstep. Decode fills the program's lists and
 * MatchBlocks records where each block divides and ends; both run once, in the constructor. Each
 * call of Run then builds a VMGIRun, which holds the registers of up to four lanes and walks the
 * instructions with a mask of the lanes that take them. Branches, loops, switches and calls are
 * nested calls of VMGIRun::Run over a range of instructions, and other instructions go through
 * Execute, which reads sources, computes and writes. Errors gather in the program's error_: the
 * first one stays, stops the walk and makes Run return false from then on.
 */
#include "mks/lib/vmgi/testing/vmgiInterpreter.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "mks/lib/vmgi/testing/vmgiSample.h"

namespace {

// Counted over a whole run, nested blocks and calls included, not per lane. An instruction that no
// lane takes counts too when the walk passes it.
constexpr uint32_t kMaxSteps = 1'000'000;
constexpr uint32_t kMaxCallDepth = 32;

// Registers hold raw 32-bit words and each opcode decides how to see them. These change the view,
// not the bits: U(1.0f) is 0x3f800000, and I(~0u) is -1.
float F(uint32_t bits) { return std::bit_cast<float>(bits); }
uint32_t U(float value) { return std::bit_cast<uint32_t>(value); }
int32_t I(uint32_t bits) { return static_cast<int32_t>(bits); }

// Converts towards zero, with NaN as 0 and values beyond the range held at its ends: -1.5 gives -1
// signed and 0 unsigned, and 3e9 gives 2147483647 signed. The clamp is in double because a float
// can't hold 2147483647 exactly; it would become 2147483648, and that cast is undefined.
uint32_t FromFloat(float value, bool isSigned) {
    if (std::isnan(value)) {
        return 0;
    }
    if (isSigned) {
        return static_cast<uint32_t>(static_cast<int32_t>(std::clamp<double>(
            value, std::numeric_limits<int32_t>::min(), std::numeric_limits<int32_t>::max())));
    }
    return static_cast<uint32_t>(
        std::clamp<double>(value, 0, std::numeric_limits<uint32_t>::max()));
}

// The two ways in which comparisons answer: a mask of all bits for those that AND, MOVC or UIF can
// use as words, and 1.0 or 0.0 for SLT and SGE.
uint32_t Truth(bool value) { return value ? ~0u : 0; }
uint32_t One(bool value) { return U(value ? 1.0f : 0.0f); }

float Dot(const VMGIWords& a, const VMGIWords& b, size_t count) {
    float sum = 0;
    for (size_t i = 0; i < count; i++) {
        sum += F(a[i]) * F(b[i]);
    }
    return sum;
}

VMGIWords All(uint32_t value) { return {value, value, value, value}; }

// The results of an instruction that works component by component. False for any other.
bool ComponentResult(VMGIOpcode opcode, uint32_t a, uint32_t b, uint32_t c, uint32_t* result) {
    // Execute also calls this with zeros merely to ask whether the opcode belongs here, so every
    // case must be able to take zeros without undefined behaviour. All operands are raw words;
    // sources that the opcode doesn't use are ignored.
    switch (opcode) {
        case VMGI_OP_MOV:
            *result = a;
            return true;
        case VMGI_OP_RCP:
            *result = U(1.0f / F(a));
            return true;
        case VMGI_OP_RSQ:
            *result = U(1.0f / std::sqrt(F(a)));
            return true;
        case VMGI_OP_SQRT:
            *result = U(std::sqrt(F(a)));
            return true;
        case VMGI_OP_MUL:
            *result = U(F(a) * F(b));
            return true;
        case VMGI_OP_DIV:
            *result = U(F(a) / F(b));
            return true;
        case VMGI_OP_ADD:
            *result = U(F(a) + F(b));
            return true;
        // fmin and fmax return the other operand if one is NaN, which std::min and std::max
        // wouldn't do in both orders.
        case VMGI_OP_MIN:
            *result = U(std::fmin(F(a), F(b)));
            return true;
        case VMGI_OP_MAX:
            *result = U(std::fmax(F(a), F(b)));
            return true;
        case VMGI_OP_SLT:
            *result = One(F(a) < F(b));
            return true;
        case VMGI_OP_SGE:
            *result = One(F(a) >= F(b));
            return true;
        case VMGI_OP_MAD:
            *result = U(F(a) * F(b) + F(c));
            return true;
        case VMGI_OP_LRP:
            *result = U(F(a) * F(b) + (1.0f - F(a)) * F(c));
            return true;
        case VMGI_OP_FRC:
            *result = U(F(a) - std::floor(F(a)));
            return true;
        case VMGI_OP_FLR:
            *result = U(std::floor(F(a)));
            return true;
        case VMGI_OP_CEIL:
            *result = U(std::ceil(F(a)));
            return true;
        case VMGI_OP_TRUNC:
            *result = U(std::trunc(F(a)));
            return true;
        // In the usual rounding mode halves go to the even neighbour: 2.5 gives 2 and 3.5 gives 4.
        case VMGI_OP_ROUND:
            *result = U(std::nearbyint(F(a)));
            return true;
        case VMGI_OP_EX2:
            *result = U(std::exp2(F(a)));
            return true;
        case VMGI_OP_LG2:
            *result = U(std::log2(F(a)));
            return true;
        // The base loses its sign and is at least the smallest normal float, 2^-126. So -2 to the
        // power 3 gives 8, and 0 to the power -1 gives 2^126 rather than infinity.
        case VMGI_OP_POW:
            *result =
                U(std::pow(std::max(std::fabs(F(a)), std::numeric_limits<float>::min()), F(b)));
            return true;
        // Both comparisons are false for NaN, so it gives 0, as zero does.
        case VMGI_OP_SSG:
            *result = U(static_cast<float>((F(a) > 0) - (F(a) < 0)));
            return true;
        // The third source is taken for zero and above, -0.0 included, and the second for the
        // rest, which includes NaN.
        case VMGI_OP_CMP:
            *result = F(a) >= 0 ? c : b;
            return true;
        // Tests the bits, not the float: -0.0 is 0x80000000 and so picks the second source.
        case VMGI_OP_MOVC:
            *result = a != 0 ? b : c;
            return true;
        case VMGI_OP_EQ:
            *result = Truth(F(a) == F(b));
            return true;
        // The one float comparison here that is true when an operand is NaN.
        case VMGI_OP_NE:
            *result = Truth(F(a) != F(b));
            return true;
        case VMGI_OP_GE:
            *result = Truth(F(a) >= F(b));
            return true;
        case VMGI_OP_LT:
            *result = Truth(F(a) < F(b));
            return true;
        case VMGI_OP_I2F:
            *result = U(static_cast<float>(I(a)));
            return true;
        case VMGI_OP_U2F:
            *result = U(static_cast<float>(a));
            return true;
        case VMGI_OP_F2I:
            *result = FromFloat(F(a), true);
            return true;
        case VMGI_OP_F2U:
            *result = FromFloat(F(a), false);
            return true;
        case VMGI_OP_NOT:
            *result = ~a;
            return true;
        case VMGI_OP_AND:
            *result = a & b;
            return true;
        case VMGI_OP_OR:
            *result = a | b;
            return true;
        case VMGI_OP_XOR:
            *result = a ^ b;
            return true;
        // Only the low five bits of the count matter, so a shift by 33 shifts by 1. Without the
        // mask a count of 32 or more would be undefined in C++.
        case VMGI_OP_SHL:
            *result = a << (b & 31);
            return true;
        case VMGI_OP_USHR:
            *result = a >> (b & 31);
            return true;
        case VMGI_OP_ISHR:
            *result = static_cast<uint32_t>(I(a) >> (b & 31));
            return true;
        case VMGI_OP_IMAX:
            *result = static_cast<uint32_t>(std::max(I(a), I(b)));
            return true;
        case VMGI_OP_IMIN:
            *result = static_cast<uint32_t>(std::min(I(a), I(b)));
            return true;
        case VMGI_OP_INEG:
            *result = 0 - a;
            return true;
        // Division by zero and the lowest integer divided by -1 both give all bits set; either
        // would be undefined if it reached the C++ division. Others round towards zero: -7 / 2 is
        // -3.
        case VMGI_OP_IDIV:
            *result =
                b == 0 || (a == 0x80000000 && b == ~0u) ? ~0u : static_cast<uint32_t>(I(a) / I(b));
            return true;
        case VMGI_OP_ISGE:
            *result = Truth(I(a) >= I(b));
            return true;
        case VMGI_OP_ISLT:
            *result = Truth(I(a) < I(b));
            return true;
        case VMGI_OP_UADD:
            *result = a + b;
            return true;
        case VMGI_OP_UMAD:
            *result = a * b + c;
            return true;
        case VMGI_OP_UMAX:
            *result = std::max(a, b);
            return true;
        case VMGI_OP_UMIN:
            *result = std::min(a, b);
            return true;
        case VMGI_OP_USEQ:
            *result = Truth(a == b);
            return true;
        case VMGI_OP_USNE:
            *result = Truth(a != b);
            return true;
        case VMGI_OP_USGE:
            *result = Truth(a >= b);
            return true;
        case VMGI_OP_USLT:
            *result = Truth(a < b);
            return true;
        default:
            return false;
    }
}

// Those with two results, component by component.
bool PairResult(VMGIOpcode opcode, uint32_t a, uint32_t b, uint32_t* first, uint32_t* second) {
    // As with ComponentResult, a false return tells Execute that the opcode is of another kind.
    // The order of the results is the order of the instruction's destinations.
    switch (opcode) {
        case VMGI_OP_SINCOS:
            *first = U(std::sin(F(a)));
            *second = U(std::cos(F(a)));
            return true;
        // The quotient goes first and the remainder second: 7 by 2 gives 3 and 1. By zero both are
        // all bits set.
        case VMGI_OP_UDIV:
            *first = b == 0 ? ~0u : a / b;
            *second = b == 0 ? ~0u : a % b;
            return true;
        // The high half goes first: 0x80000000 times 4 gives 2, then 0.
        case VMGI_OP_UMUL:
            *first = static_cast<uint32_t>(uint64_t{a} * b >> 32);
            *second = a * b;
            return true;
        // The signed product must be widened before the shift, as its high half differs from the
        // unsigned one: -1 times 2 has ~0u above, where UMUL would give 1. The low half is the
        // same for both.
        case VMGI_OP_IMUL:
            *first = static_cast<uint32_t>(static_cast<uint64_t>(int64_t{I(a)} * I(b)) >> 32);
            *second = a * b;
            return true;
        default:
            return false;
    }
}

// SWITCH is named because its block isn't recognised by the opcode table's `opens` alone. An
// opcode that both closes and opens is neither an opener nor a closer here.
bool OpensBlock(VMGIOpcode opcode) {
    return opcode == VMGI_OP_SWITCH ||
           (VMGIOpcode_GetInfo(opcode)->opens != 0 && VMGIOpcode_GetInfo(opcode)->closes == 0);
}

bool ClosesBlock(VMGIOpcode opcode) {
    return opcode == VMGI_OP_ENDSWITCH ||
           (VMGIOpcode_GetInfo(opcode)->closes != 0 && VMGIOpcode_GetInfo(opcode)->opens == 0);
}

// These end one part of a block and begin the next without closing it, so MatchBlocks records them
// but leaves the block open.
bool DividesBlock(VMGIOpcode opcode) {
    return opcode == VMGI_OP_ELSE || opcode == VMGI_OP_CASE || opcode == VMGI_OP_DEFAULT;
}

// Whatever opens a block and isn't listed is taken to end with ENDIF, which covers both IF and
// UIF. A new kind of block needs its own case here.
VMGIOpcode ClosedBy(VMGIOpcode opens) {
    switch (opens) {
        case VMGI_OP_BGNLOOP:
            return VMGI_OP_ENDLOOP;
        case VMGI_OP_BGNSUB:
            return VMGI_OP_ENDSUB;
        case VMGI_OP_LOOP2:
            return VMGI_OP_ENDLOOP2;
        case VMGI_OP_REP:
            return VMGI_OP_ENDREP;
        case VMGI_OP_SWITCH:
            return VMGI_OP_ENDSWITCH;
        default:
            return VMGI_OP_ENDIF;
    }
}

}  // namespace

// A constructor can't return the failure, so it stays in error_ and the first Run reports it.
// Blocks are matched only after a complete decode, since a stream cut short would add misleading
// errors.
VMGIInterpreter::VMGIInterpreter(std::span<const uint32_t> tokens) {
    Decode(tokens);
    if (error_.empty()) {
        MatchBlocks();
    }
}

// Later errors are often consequences of the first, so only the first is kept. Nothing here clears
// it.
void VMGIInterpreter::Fail(const std::string& error) {
    if (error_.empty()) {
        error_ = error;
    }
}

// UINT32_MAX stands for a property that the stream doesn't set; a property with that very value
// looks the same.
uint32_t VMGIInterpreter::PropertyValue(VMGIPropertyId id) const {
    const auto found = properties_.find(id);
    return found == properties_.end() ? UINT32_MAX : found->second;
}

void VMGIInterpreter::Decode(std::span<const uint32_t> tokens) {
    VMGIReader reader;
    if (!VMGIReader_Init(&reader, tokens)) {
        return Fail("no header");
    }
    kind_ = VMGIReader_Kind(&reader);
    while (!VMGIReader_AtEnd(&reader)) {
        VMGIReader_Next(&reader);
        const VMGIItem& item = reader.item;
        switch (item.kind) {
            case VMGI_ITEM_DECLARATION:
                declarations_.push_back(item.declaration);
                if (item.declaration.file == VMGI_FILE_TEMP) {
                    // `last` is inclusive: a declaration that ends at register 5 makes 6
                    // registers, and VMGIRun sizes each lane's registers from this count.
                    tempCount_ = item.declaration.last + 1u;
                } else if (item.declaration.file == VMGI_FILE_INDEXABLE_TEMP) {
                    // Indexable arrays are known by their declared dimension, the number that
                    // operands later give as index1.
                    arraySizes_[item.declaration.dimension] = item.declaration.last + 1u;
                }
                break;
            case VMGI_ITEM_IMMEDIATE: {
                // Literals and the immediate constant buffer are separate pools because they are
                // read by different rules: Read fails beyond the end of the first and gives zeros
                // beyond the end of the second.
                auto& pool =
                    item.immediate.kind == VMGI_LITERAL_CONSTANT_BUFFER ? constants_ : literals_;
                // IsBoolean looks operands up by this number, while Read uses the same index0 as a
                // position in literals_. The two must therefore agree.
                if (item.immediate.kind == VMGI_LITERAL_BOOL) {
                    booleans_.insert(item.immediate.number);
                }
                // Takes whole vectors of four words; words left over at the end are dropped.
                for (size_t i = 0; i + 4 <= item.immediate.words.size(); i += 4) {
                    VMGIWords& vector = pool.emplace_back();
                    std::copy_n(item.immediate.words.begin() + static_cast<ptrdiff_t>(i), 4,
                                vector.begin());
                }
                break;
            }
            case VMGI_ITEM_INSTRUCTION:
                // Checked before the instruction is stored, because later steps pass its opcode to
                // VMGIOpcode_GetInfo without checking it again.
                if (item.instruction.opcode >= VMGI_OPCODE_COUNT) {
                    return Fail("unknown instruction");
                }
                instructions_.push_back(item.instruction);
                break;
            case VMGI_ITEM_PROPERTY:
                // Only the first value is kept, and a property that comes twice keeps its later
                // value.
                properties_[item.property.id] = item.property.values[0];
                break;
            default:
                return Fail("the stream is broken");
        }
    }
}

// Gives each opening instruction the positions of its dividers and, last, of its end. An IF at 2
// with ELSE at 5 and ENDIF at 8 gets {5, 8}; other instructions keep an empty list. The run
// depends on this, as it jumps by these positions and never searches for an end.
void VMGIInterpreter::MatchBlocks() {
    parts_.resize(instructions_.size());
    std::vector<size_t> open;
    for (size_t i = 0; i < instructions_.size(); i++) {
        const VMGIOpcode opcode = instructions_[i].opcode;
        if (OpensBlock(opcode)) {
            open.push_back(i);
        } else if (DividesBlock(opcode) || ClosesBlock(opcode)) {
            if (open.empty()) {
                return Fail("a block ends that wasn't begun");
            }
            // Goes to the innermost open block, before that block may be popped, so that its end
            // is always the last entry.
            parts_[open.back()].push_back(i);
            if (ClosesBlock(opcode)) {
                if (opcode != ClosedBy(instructions_[open.back()].opcode)) {
                    return Fail("a block ends as another kind");
                }
                open.pop_back();
            }
        }
    }
    // Needed for the rule that an opener's list isn't empty: the run calls back() on it without a
    // check.
    if (!open.empty()) {
        Fail("a block has no end");
    }
}

// One run of the lanes. Each part of a program runs with the lanes that take it, as bits of a mask.
class VMGIRun {
  public:
    // The arrays below have room for four lanes, so the caller may pass no more. Registers start
    // as zeros for each run, and nothing in them survives to the next.
    VMGIRun(VMGIInterpreter* program, const VMGITestState& state, std::span<VMGILane> lanes)
        : program_(*program), state_(state), lanes_(lanes) {
        for (size_t lane = 0; lane < lanes.size(); lane++) {
            temps_[lane].resize(program_.tempCount_);
            for (const auto& [array, size] : program_.arraySizes_) {
                arrays_[lane][array].resize(size);
            }
        }
    }

    // One bit for each lane, lane 0 lowest: four lanes give the mask 15.
    void Main() { Run(0, program_.instructions_.size(), (1u << lanes_.size()) - 1); }

  private:
    // The error belongs to the program and not to this run, so Run and RunLoop also stop for
    // errors raised deep in an operand's read.
    bool Failed() const { return !program_.error_.empty(); }
    void Fail(const std::string& error, const VMGIInstruction& instruction) {
        program_.Fail("instruction " + std::to_string(instruction.number) + " (" +
                      VMGIOpcode_GetInfo(instruction.opcode)->name + "): " + error);
    }

    void Run(size_t begin, size_t end, uint32_t mask);
    void RunLoop(size_t at, uint32_t mask);
    void RunSwitch(size_t at, uint32_t mask);
    void Call(size_t label, uint32_t mask, const VMGIInstruction& instruction);
    void Execute(const VMGIInstruction& instruction, uint32_t mask);
    void Emit(uint32_t mask, bool endsStrip);

    uint32_t Index(const VMGIInstruction& instruction, size_t lane, uint32_t base,
                   const VMGIAddress& address);
    VMGIWords Read(const VMGIInstruction& instruction, size_t lane, const VMGIEmitOperand& operand);
    VMGIWords Source(const VMGIInstruction& instruction, size_t lane, size_t source);
    void Write(const VMGIInstruction& instruction, size_t lane, size_t destination,
               const VMGIWords& value);
    // Booleans need telling apart because Source negates them logically and Condition must not
    // test them as floats.
    bool IsBoolean(const VMGIEmitOperand& operand) const {
        return operand.file == VMGI_FILE_BOOL_CONST ||
               (operand.file == VMGI_FILE_IMMEDIATE && program_.booleans_.contains(operand.index0));
    }
    uint32_t Condition(const VMGIInstruction& instruction, uint32_t mask);
    VMGIFloats Difference(const VMGIInstruction& instruction, size_t lane, size_t source,
                          size_t step);
    bool Texture(const VMGIInstruction& instruction, size_t lane, VMGIWords* result);

    VMGIInterpreter& program_;
    const VMGITestState& state_;
    std::span<VMGILane> lanes_;
    std::array<std::vector<VMGIWords>, 4> temps_;
    std::array<std::map<uint32_t, std::vector<VMGIWords>>, 4> arrays_;
    // The counter of the innermost LOOP2 for each lane; RunLoop saves it and puts it back around
    // nested loops.
    std::array<int32_t, 4> loopCounter_{};

    uint32_t steps_ = 0;
    // Counts the calls in progress, so that a subroutine that calls itself ends in an error and
    // not in an overflow of the host's stack.
    uint32_t depth_ = 0;
    // Lanes that have left the innermost loop or switch, its current round, and the subroutine.
    uint32_t broken_ = 0;
    // A construct that catches one of these masks swaps it for zero on entry and restores it
    // afterwards. That is right only because the mask passed in already leaves out the lanes that
    // were set in it.
    uint32_t continued_ = 0;
    uint32_t returned_ = 0;
};

// Walks the instructions from `begin` up to, but not including, `end`. A block instruction runs
// its parts through nested calls and then sets `at` to the block's end, which the loop's increment
// steps over.
void VMGIRun::Run(size_t begin, size_t end, uint32_t mask) {
    for (size_t at = begin; at < end && !Failed(); at++) {
        const VMGIInstruction& instruction = program_.instructions_[at];
        // Worked out afresh for each instruction, since the one before may have made lanes break,
        // continue or return. With no lane left the walk still goes on to `end`, but does nothing
        // to registers.
        const uint32_t live = mask & ~(broken_ | continued_ | returned_);
        const std::vector<size_t>& parts = program_.parts_[at];
        if (++steps_ > kMaxSteps) {
            return Fail("the program doesn't end", instruction);
        }
        switch (instruction.opcode) {
            case VMGI_OP_IF:
            case VMGI_OP_UIF: {
                const uint32_t taken = Condition(instruction, live);
                // Lanes may disagree, so both sides can run, one after the other. With parts {5,
                // 8} for an IF at 2, the lanes in `taken` run 3 and 4, the others run 6 and 7, and
                // all go on at 9.
                if (taken != 0) {
                    Run(at + 1, parts[0], taken);
                }
                if (parts.size() > 1 && (live & ~taken) != 0) {
                    Run(parts[0] + 1, parts[1], live & ~taken);
                }
                at = parts.back();
                break;
            }
            case VMGI_OP_BGNLOOP:
            case VMGI_OP_LOOP2:
            case VMGI_OP_REP:
                RunLoop(at, live);
                at = parts.back();
                break;
            case VMGI_OP_SWITCH:
                RunSwitch(at, live);
                at = parts.back();
                break;
            case VMGI_OP_BGNSUB:  // only a call gets here
                // A walk that comes upon a subroutine in line passes over its body; Call starts
                // just behind this instruction instead.
                at = parts.back();
                break;
            case VMGI_OP_CAL:
                // The label is used as a position in instructions_; Call checks that a BGNSUB
                // stands there.
                Call(instruction.label, live, instruction);
                break;
            case VMGI_OP_CALLC:
                Call(instruction.label, Condition(instruction, live), instruction);
                break;
            case VMGI_OP_BRK:
                // Nothing jumps here: the lanes merely drop out of `live` for the instructions
                // that follow, until the enclosing loop or switch restores the mask.
                broken_ |= live;
                break;
            case VMGI_OP_BREAKC:
                broken_ |= Condition(instruction, live);
                break;
            case VMGI_OP_CONT:
                continued_ |= live;
                break;
            case VMGI_OP_CONTC:
                continued_ |= Condition(instruction, live);
                break;
            // In a subroutine this leaves the subroutine only, as Call restores the mask. Outside
            // of one nothing clears it, so the lanes are finished.
            case VMGI_OP_RET:
            case VMGI_OP_END:
                returned_ |= live;
                break;
            case VMGI_OP_RETC:
                returned_ |= Condition(instruction, live);
                break;
            default:
                if (live != 0) {
                    Execute(instruction, live);
                }
                break;
        }
    }
}

// Runs the body round by round until no lane is left. The mask returned_ isn't saved, so a lane
// that returns inside the loop stays out after it too.
void VMGIRun::RunLoop(size_t at, uint32_t mask) {
    const VMGIInstruction& instruction = program_.instructions_[at];
    const uint32_t outerBroken = std::exchange(broken_, 0);
    const uint32_t outerContinued = std::exchange(continued_, 0);
    const std::array<int32_t, 4> outerCounter = loopCounter_;

    std::array<int32_t, 4> rounds;
    // A BGNLOOP has no count of its own, so its lanes leave by a break or a return, or the step
    // limit ends the run.
    rounds.fill(std::numeric_limits<int32_t>::max());
    std::array<int32_t, 4> step{};
    for (size_t lane = 0; lane < lanes_.size(); lane++) {
        if (instruction.opcode == VMGI_OP_REP) {
            rounds[lane] = I(Source(instruction, lane, 0)[0]);
        }
        if (instruction.opcode == VMGI_OP_LOOP2) {  // source 0 is the counter itself
            // The first component is the number of rounds, the second the counter's start and the
            // third its step: 3, 10, 2 gives rounds with the counter at 10, 12 and 14. They are
            // read once, so changes in the body don't affect the loop.
            const VMGIWords counter = Source(instruction, lane, 1);
            rounds[lane] = I(counter[0]);
            loopCounter_[lane] = I(counter[1]);
            step[lane] = I(counter[2]);
        }
    }
    for (int32_t round = 0; !Failed(); round++) {
        uint32_t live = mask & ~(broken_ | returned_);
        for (size_t lane = 0; lane < lanes_.size(); lane++) {
            // Takes out lanes whose rounds are used up, each by its own count. A count of zero or
            // below means that the body never runs for that lane.
            live &= round < rounds[lane] ? ~0u : ~(1u << lane);
        }
        if (live == 0) {
            break;
        }
        Run(at + 1, program_.parts_[at].back(), live);
        // A continue lasts for the rest of one round only; without this the lane would sit out all
        // later rounds.
        continued_ = 0;
        // Steps every lane, even those that have left the loop; the outer values are restored
        // below in any case.
        for (size_t lane = 0; lane < lanes_.size(); lane++) {
            loopCounter_[lane] += step[lane];
        }
    }

    broken_ = outerBroken;
    continued_ = outerContinued;
    loopCounter_ = outerCounter;
}

// Runs the parts in their written order, with lanes joining at their label. continued_ isn't saved
// here, as a CONT inside a switch is meant for the loop around it, whereas a BRK leaves just the
// switch.
void VMGIRun::RunSwitch(size_t at, uint32_t mask) {
    const VMGIInstruction& instruction = program_.instructions_[at];
    const std::vector<size_t>& parts = program_.parts_[at];
    const uint32_t outerBroken = std::exchange(broken_, 0);

    // Compares the first components as raw words, so integers match by value, while 0.0 and -0.0
    // would differ.
    const auto matching = [&](const VMGIInstruction& label) {
        uint32_t lanes = 0;
        for (size_t lane = 0; lane < lanes_.size(); lane++) {
            const bool same = Source(instruction, lane, 0)[0] == Source(label, lane, 0)[0];
            lanes |= uint32_t{same} << lane;
        }
        return lanes & mask;
    };
    // The lanes for DEFAULT must be known before any part runs, because a DEFAULT may stand ahead
    // of a CASE that matches.
    uint32_t unmatched = mask;
    for (const size_t part : parts) {
        const VMGIInstruction& label = program_.instructions_[part];
        if (label.opcode == VMGI_OP_CASE) {
            unmatched &= ~matching(label);
        }
    }
    // Lanes are only added, never taken out, which gives the fall-through: a lane that enters at
    // the first label runs on into the next part unless it breaks, and Run then masks it out.
    uint32_t entered = 0;
    // The last entry is the ENDSWITCH, which bounds the final part and has none of its own.
    for (size_t i = 0; i + 1 < parts.size(); i++) {
        const VMGIInstruction& label = program_.instructions_[parts[i]];
        entered |= label.opcode == VMGI_OP_DEFAULT ? unmatched : matching(label);
        Run(parts[i] + 1, parts[i + 1], entered);
    }
    broken_ = outerBroken;
}

void VMGIRun::Call(size_t label, uint32_t mask, const VMGIInstruction& instruction) {
    // Checked before the mask, so a call to a wrong place fails even if no lane takes it. Too deep
    // a nesting gives the same error.
    if (label >= program_.instructions_.size() ||
        program_.instructions_[label].opcode != VMGI_OP_BGNSUB || depth_ == kMaxCallDepth) {
        return Fail("it calls no subroutine", instruction);
    }
    if (mask == 0) {
        return;
    }
    // The subroutine starts with clean masks, so its own returns and breaks don't reach the
    // caller: lanes that returned inside it go on behind the call. The loop counter isn't reset,
    // so it can still be read there.
    const uint32_t outerReturned = std::exchange(returned_, 0);
    const uint32_t outerBroken = std::exchange(broken_, 0);
    const uint32_t outerContinued = std::exchange(continued_, 0);
    depth_++;
    Run(label + 1, program_.parts_[label].back(), mask);
    depth_--;
    returned_ = outerReturned;
    broken_ = outerBroken;
    continued_ = outerContinued;
}

// A vertex is a copy of the outputs as they stand, and the outputs keep their values for the next
// one. Ending a strip marks the vertex emitted last; with none emitted it does nothing.
void VMGIRun::Emit(uint32_t mask, bool endsStrip) {
    for (size_t lane = 0; lane < lanes_.size(); lane++) {
        if ((mask >> lane & 1) == 0) {
            continue;
        }
        if (!endsStrip) {
            lanes_[lane].emitted.push_back({lanes_[lane].outputs, false});
        } else if (!lanes_[lane].emitted.empty()) {
            lanes_[lane].emitted.back().endsStrip = true;
        }
    }
}

void VMGIRun::Execute(const VMGIInstruction& instruction, uint32_t mask) {
    const VMGIOpcode opcode = instruction.opcode;
    if (opcode == VMGI_OP_EMIT || opcode == VMGI_OP_ENDPRIM) {
        return Emit(mask, opcode == VMGI_OP_ENDPRIM);
    }
    // A discarded lane isn't taken out of the mask: it keeps running, so its registers go on
    // serving the derivatives of its neighbours. Once set, the flag stays.
    if (opcode == VMGI_OP_DISCARDC) {
        const uint32_t discarded = Condition(instruction, mask);
        for (size_t lane = 0; lane < lanes_.size(); lane++) {
            lanes_[lane].discarded |= (discarded >> lane & 1) != 0;
        }
        return;
    }

    // All lanes read before any writes: derivatives look at the neighbours' registers.
    std::array<std::array<VMGIWords, 2>, 4> results{};
    for (size_t lane = 0; lane < lanes_.size(); lane++) {
        if ((mask >> lane & 1) == 0) {
            continue;
        }
        std::array<VMGIWords, 3> src{};
        // Sources beyond the third belong to texture instructions, and Texture reads those itself.
        for (size_t i = 0; i < std::min<size_t>(instruction.srcCount, src.size()); i++) {
            const VMGIRegFile file = instruction.src[i].file;
            // Samplers and resources are names without register contents, and Read would fail on
            // them.
            if (file != VMGI_FILE_SAMPLER && file != VMGI_FILE_RESOURCE) {
                src[i] = Source(instruction, lane, i);
            }
        }
        VMGIWords& first = results[lane][0];
        VMGIWords& second = results[lane][1];
        uint32_t unused;
        // Asks with zeros whether the opcode is of this kind, then computes the four components.
        // The result of the question is thrown away.
        if (ComponentResult(opcode, 0, 0, 0, &unused)) {
            for (size_t i = 0; i < 4; i++) {
                ComponentResult(opcode, src[0][i], src[1][i], src[2][i], &first[i]);
            }
            continue;
        }
        if (PairResult(opcode, 0, 1, &unused, &unused)) {
            for (size_t i = 0; i < 4; i++) {
                PairResult(opcode, src[0][i], src[1][i], &first[i], &second[i]);
            }
            continue;
        }
        switch (opcode) {
            case VMGI_OP_DP2:
                first = All(U(Dot(src[0], src[1], 2)));
                break;
            case VMGI_OP_DP3:
                first = All(U(Dot(src[0], src[1], 3)));
                break;
            case VMGI_OP_DP4:
                first = All(U(Dot(src[0], src[1], 4)));
                break;
            // Gives 1, the product of the second components, the first source's third and the
            // second source's fourth.
            case VMGI_OP_DST:
                first = {U(1.0f), U(F(src[0][1]) * F(src[1][1])), src[0][2], src[1][3]};
                break;
            // Each result comes from the source's component in the same place. If all of them are
            // 2.5 the result is 4, 0.5, about 5.66 and 1.
            case VMGI_OP_EXP: {
                first = {U(std::exp2(std::floor(F(src[0][0])))),
                         U(F(src[0][1]) - std::floor(F(src[0][1]))), U(std::exp2(F(src[0][2]))),
                         U(1.0f)};
                break;
            }
            // Splits the first component into exponent and mantissa: 12 has a logarithm of about
            // 3.585, so the result is 3, 1.5, 3.585 and 1.
            case VMGI_OP_LOG: {
                const float log = std::log2(F(src[0][0]));
                first = {U(std::floor(log)), U(F(src[0][0]) * std::exp2(-std::floor(log))), U(log),
                         U(1.0f)};
                break;
            }
            case VMGI_OP_DDX:
                first = VMGI_Words(Difference(instruction, lane, 0, 1));
                break;
            case VMGI_OP_DDY:
                first = VMGI_Words(Difference(instruction, lane, 0, 2));
                break;
            default:
                // Leaves before the writes below, so no lane's registers change when the
                // instruction fails.
                if (!Texture(instruction, lane, &first)) {
                    return;
                }
                break;
        }
    }
    // The second pass also lets a destination be one of the sources, even across two destinations.
    // There is room for two results per lane, so dstCount may not be greater than that.
    for (size_t lane = 0; lane < lanes_.size(); lane++) {
        for (size_t i = 0; (mask >> lane & 1) != 0 && i < instruction.dstCount; i++) {
            Write(instruction, lane, i, results[lane][i]);
        }
    }
}

// ---- Registers ----

uint32_t VMGIRun::Index(const VMGIInstruction& instruction, size_t lane, uint32_t base,
                        const VMGIAddress& address) {
    // Without relative addressing the index is fixed, the same for all lanes. Otherwise each lane
    // works out its own.
    if (!address.used) {
        return base;
    }
    if (address.file == VMGI_FILE_LOOP_COUNTER) {
        // The sum wraps, so a negative counter works: base 5 with a counter of -2 gives 3.
        return base + static_cast<uint32_t>(loopCounter_[lane]);
    }
    VMGIEmitOperand reg = VMGI_Register(address.file, address.index0);
    reg.indexDim = address.indexDim;
    reg.index1 = address.index1;
    // The register's word is added as an integer, not converted from a float. It is read from this
    // lane, so lanes can address different registers.
    return base + Read(instruction, lane, reg)[address.component];
}

VMGIWords VMGIRun::Read(const VMGIInstruction& instruction, size_t lane,
                        const VMGIEmitOperand& operand) {
    const uint32_t index = Index(instruction, lane, operand.index0, operand.rel0);
    const uint32_t index1 = Index(instruction, lane, operand.index1, operand.rel1);
    // For constants, which the test may set only in part: a register beyond what it gave reads as
    // zeros.
    const auto beyondIsZero = [index](const std::vector<VMGIWords>& registers) {
        return index < registers.size() ? registers[index] : VMGIWords{};
    };
    // For registers that the program or its lanes must have. Reading beyond them means a mistake
    // in the program or in the test, so it fails the run and gives zeros meanwhile.
    const auto inside = [&](const auto& registers) {
        if (index >= registers.size()) {
            Fail("it reads a register that isn't there", instruction);
            return VMGIWords{};
        }
        return registers[index];
    };
    const VMGILane& own = lanes_[lane];
    switch (operand.file) {
        case VMGI_FILE_CONST:
            return beyondIsZero(state_.floatConsts);
        case VMGI_FILE_INT_CONST:
            return beyondIsZero(state_.intConsts);
        case VMGI_FILE_BOOL_CONST:
            return beyondIsZero(state_.boolConsts);
        case VMGI_FILE_STATE_CONST:
            return beyondIsZero(state_.stateConsts);
        case VMGI_FILE_IMMEDIATE_CB:
            return beyondIsZero(program_.constants_);
        case VMGI_FILE_CONSTANT_BUFFER:
            // The slot is checked first, as constantBuffers is indexed directly; a slot of 16 or
            // more reads as zeros.
            return index1 < 16 ? beyondIsZero(state_.constantBuffers[index1]) : VMGIWords{};
        case VMGI_FILE_IMMEDIATE:
            return inside(program_.literals_);
        case VMGI_FILE_TEMP:
            return inside(temps_[lane]);
        case VMGI_FILE_OUTPUT:
            return inside(own.outputs);
        case VMGI_FILE_INPUT:
            // With a second dimension the input is one of a primitive's vertices: index1 chooses
            // the vertex and index the register. A vertex that isn't there reads as zeros, but a
            // register missing from one that is there fails.
            if (operand.indexDim < 2) {
                return inside(own.inputs);
            }
            return index1 < own.vertices.size() ? inside(own.vertices[index1]) : VMGIWords{};
        case VMGI_FILE_INDEXABLE_TEMP:
            // The map makes an empty array for a number that was never declared, and `inside` then
            // reports any read from it.
            return inside(arrays_[lane][index1]);
        case VMGI_FILE_PRIMITIVE_ID:
            return All(own.primitiveId);
        case VMGI_FILE_LOOP_COUNTER:
            return All(static_cast<uint32_t>(loopCounter_[lane]));
        default:
            Fail("it reads file " + std::to_string(operand.file), instruction);
            return {};
    }
}

// Applies the operand's modifiers to what Read gives, in a fixed order: swizzle, then absolute,
// then negate, so both together give -|x|. Whether the words count as integers or floats depends
// on the opcode's source type, not on the register.
VMGIWords VMGIRun::Source(const VMGIInstruction& instruction, size_t lane, size_t source) {
    constexpr uint32_t kSign = 0x80000000;
    const VMGIEmitOperand& operand = instruction.src[source];
    const VMGIWords all = Read(instruction, lane, operand);
    const VMGISourceType type = VMGIOpcode_GetInfo(instruction.opcode)->sourceType;
    const bool integers = type == VMGISourceType::Signed || type == VMGISourceType::Unsigned;
    VMGIWords result;
    for (size_t i = 0; i < 4; i++) {
        // Two bits choose each component, lowest first: 0xE4 leaves the order alone and 0 repeats
        // the first component.
        uint32_t word = all[operand.swizzle >> 2 * i & 3];
        if (IsBoolean(operand)) {
            // A boolean becomes 1 or 0, and negation turns it round. Flipping the sign bit would
            // instead leave a word that still isn't zero.
            result[i] = operand.negate ? word == 0 : word != 0;
            continue;
        }
        if (operand.absolute) {
            // Widened because the absolute value of the lowest integer doesn't fit 32 bits; cast
            // back, it is 0x80000000 again.
            word = integers ? static_cast<uint32_t>(std::abs(int64_t{I(word)})) : word & ~kSign;
        }
        if (operand.negate) {
            word = integers ? 0 - word : word ^ kSign;
        }
        result[i] = word;
    }
    return result;
}

void VMGIRun::Write(const VMGIInstruction& instruction, size_t lane, size_t destination,
                    const VMGIWords& value) {
    const VMGIEmitOperand& operand = instruction.dst[destination];
    const uint32_t index = Index(instruction, lane, operand.index0, operand.rel0);
    VMGILane& own = lanes_[lane];
    VMGIWords single{};
    VMGIWords* reg = nullptr;
    switch (operand.file) {
        case VMGI_FILE_NULL:
        case VMGI_FILE_DEPTH_OUTPUT:
        case VMGI_FILE_COVERAGE_OUTPUT:
            // These have no register array, so the value is masked into a scratch vector. Depth
            // and coverage take its first component afterwards, while a write to NULL is dropped.
            reg = &single;
            break;
        case VMGI_FILE_TEMP:
            reg = index < temps_[lane].size() ? &temps_[lane][index] : nullptr;
            break;
        case VMGI_FILE_OUTPUT:
            reg = index < own.outputs.size() ? &own.outputs[index] : nullptr;
            break;
        case VMGI_FILE_INDEXABLE_TEMP: {
            // As in Read, an undeclared array comes out empty, so the pointer stays null and the
            // write fails.
            std::vector<VMGIWords>& array =
                arrays_[lane][Index(instruction, lane, operand.index1, operand.rel1)];
            reg = index < array.size() ? &array[index] : nullptr;
            break;
        }
        default:
            break;
    }
    if (reg == nullptr) {
        return Fail("it writes a register that isn't there", instruction);
    }
    // Components outside the write mask keep their old value. Saturation treats the word as a
    // float, and the fmax comes first so that NaN becomes 0.
    for (size_t i = 0; i < 4; i++) {
        if ((operand.writeMask >> i & 1) != 0) {
            (*reg)[i] =
                instruction.saturate ? U(std::fmin(std::fmax(F(value[i]), 0.0f), 1.0f)) : value[i];
        }
    }
    if (operand.file == VMGI_FILE_DEPTH_OUTPUT) {
        own.depth = F(single[0]);
    } else if (operand.file == VMGI_FILE_COVERAGE_OUTPUT) {
        own.coverage = single[0];
    }
}

// The lanes for which a condition holds.
uint32_t VMGIRun::Condition(const VMGIInstruction& instruction, uint32_t mask) {
    // Lanes outside the mask are never set in the result, so callers can add it straight to
    // broken_, continued_ or returned_.
    uint32_t holds = 0;
    for (size_t lane = 0; lane < lanes_.size(); lane++) {
        if ((mask >> lane & 1) == 0) {
            continue;
        }
        const uint32_t word = Source(instruction, lane, 0)[0];
        // IF tests a float, for which -0.0 is zero; the other opcodes test the bits, for which
        // 0x80000000 isn't. Booleans are already 0 or 1 and are tested as words.
        const bool nonZero = instruction.opcode == VMGI_OP_IF && !IsBoolean(instruction.src[0])
                                 ? F(word) != 0
                                 : word != 0;
        // IF has no sense of its test: it is taken for what isn't zero.
        const bool wanted = instruction.opcode == VMGI_OP_IF || instruction.testNonZero;
        // With testNonZero off, the lanes whose word is zero are the ones that hold.
        holds |= uint32_t{nonZero == wanted} << lane;
    }
    return holds;
}

// ---- Textures ----

// How much a source grows by the pixel: to the right for step 1, downwards for step 2.
VMGIFloats VMGIRun::Difference(const VMGIInstruction& instruction, size_t lane, size_t source,
                               size_t step) {
    // A derivative needs a full two by two block; with fewer lanes it is zero.
    if (lanes_.size() < 4) {
        return {};
    }
    // Lanes 0 and 1 are the upper pixels, 2 and 3 the lower. For step 1, lanes 2 and 3 both get
    // lane 3 minus lane 2; for step 2, lanes 0 and 2 both get lane 2 minus lane 0. Neighbours are
    // read even if they are outside the current mask.
    const VMGIFloats from = VMGI_Floats(Source(instruction, lane & ~step, source));
    const VMGIFloats to = VMGI_Floats(Source(instruction, lane | step, source));
    return {to[0] - from[0], to[1] - from[1], to[2] - from[2], to[3] - from[3]};
}

bool VMGIRun::Texture(const VMGIInstruction& instruction, size_t lane, VMGIWords* result) {
    const VMGIOpcode opcode = instruction.opcode;
    const auto isFile = [&](VMGIRegFile file) {
        return [file](const VMGIEmitOperand& operand) { return operand.file == file; };
    };
    const auto src = std::span(instruction.src).first(instruction.srcCount);
    const auto resource = std::find_if(src.begin(), src.end(), isFile(VMGI_FILE_RESOURCE));
    const auto sampler = std::find_if(src.begin(), src.end(), isFile(VMGI_FILE_SAMPLER));
    // Without a resource operand the sampler's number names the texture as well, and its operand
    // carries the swizzle for the result.
    const bool legacy = resource == src.end();
    if (legacy && sampler == src.end()) {
        Fail("the interpreter doesn't know it", instruction);
        return false;
    }
    const VMGIEmitOperand& selected = legacy ? *sampler : *resource;
    const auto texture = state_.textures.find(selected.index0);
    if (texture == state_.textures.end()) {
        Fail("there is no texture " + std::to_string(selected.index0), instruction);
        return false;
    }
    // A sampler that the test hasn't set keeps the defaults of VMGITestSampler. A missing texture,
    // by contrast, is an error.
    VMGITestSampler filter;
    if (sampler != src.end()) {
        const auto found = state_.samplers.find(sampler->index0);
        filter = found != state_.samplers.end() ? found->second : VMGITestSampler();
    }

    VMGISampleRequest request;
    request.coordinate = Source(instruction, lane, 0);
    request.offset = instruction.texelOffset;
    const VMGITestTexture& image = texture->second;
    // Deferred, so that the neighbours' coordinates are read only by the opcodes that derive a
    // level from them.
    const auto levelFromDifferences = [&] {
        return VMGISample_Level(image, Difference(instruction, lane, 0, 1),
                                Difference(instruction, lane, 0, 2));
    };
    const auto last = [&](size_t i) { return VMGI_Floats(Source(instruction, lane, i)); };
    switch (opcode) {
        case VMGI_OP_LOAD:
            *result = VMGISample_Load(image, request);
            break;
        case VMGI_OP_RESINFO:
            *result = VMGISample_Size(image, request.coordinate[0]);
            break;
        // The sampler operand's lowest swizzle bits choose the channel to gather.
        case VMGI_OP_GATHER4:
            *result = VMGISample_Gather(image, filter, request, sampler->swizzle & 3);
            break;
        case VMGI_OP_SAMPLE_C:
        case VMGI_OP_SAMPLE_C_LZ:
            *result = VMGISample_Compare(image, filter, request, last(3)[0]);
            break;
        // Divides the first three components by the fourth: 2, 4, 6, 2 becomes 1, 2, 3, 2.
        case VMGI_OP_TXP: {
            VMGIFloats projected = VMGI_Floats(request.coordinate);
            for (size_t i = 0; i < 3; i++) {
                projected[i] /= projected[3];
            }
            request.coordinate = VMGI_Words(projected);
            request.level = levelFromDifferences();
            *result = VMGISample_Filtered(image, filter, request);
            break;
        }
        case VMGI_OP_TEX:
        case VMGI_OP_SAMPLE:
            request.level = levelFromDifferences();
            *result = VMGISample_Filtered(image, filter, request);
            break;
        // The bias is the fourth component of the coordinate, whereas SAMPLE_B has it in a source
        // of its own.
        case VMGI_OP_TXB:
            request.level = levelFromDifferences() + VMGI_Floats(request.coordinate)[3];
            *result = VMGISample_Filtered(image, filter, request);
            break;
        case VMGI_OP_SAMPLE_B:
            request.level = levelFromDifferences() + last(3)[0];
            *result = VMGISample_Filtered(image, filter, request);
            break;
        case VMGI_OP_TXL:
            request.level = VMGI_Floats(request.coordinate)[3];
            *result = VMGISample_Filtered(image, filter, request);
            break;
        case VMGI_OP_SAMPLE_L:
            request.level = last(3)[0];
            *result = VMGISample_Filtered(image, filter, request);
            break;
        // The shader supplies the derivatives itself, to the right and then downwards. They follow
        // the coordinate and sampler operands differently in the two forms: sources 1 and 2
        // without a resource operand, 3 and 4 with one.
        case VMGI_OP_TXD:
        case VMGI_OP_SAMPLE_D:
            request.level = legacy ? VMGISample_Level(image, last(1), last(2))
                                   : VMGISample_Level(image, last(3), last(4));
            *result = VMGISample_Filtered(image, filter, request);
            break;
        default:
            Fail("the interpreter doesn't know it", instruction);
            return false;
    }

    // Copied first because the swizzle is written back in place: a reversing one would otherwise
    // read components already replaced. GATHER4 is left out, as its four components are texels and
    // not channels.
    const VMGIWords texel = *result;
    for (size_t i = 0; i < 4 && opcode != VMGI_OP_GATHER4; i++) {
        (*result)[i] = texel[selected.swizzle >> 2 * i & 3];
    }
    return true;
}

// Runs the whole program on at most four lanes and leaves outputs, depth, coverage, discards and
// emitted vertices in them. After a failure, in decoding or in an earlier run, it does nothing and
// returns false; lanes of a run that fails midway keep what was written so far.
bool VMGIInterpreter::Run(const VMGITestState& state, std::span<VMGILane> lanes) {
    if (error_.empty()) {
        VMGIRun(this, state, lanes).Main();
    }
    return error_.empty();
}
