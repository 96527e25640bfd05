// SSE, its later extensions and AES. The guest's registers are in the record, and for a while also
// in the host's of the same numbers, so that instructions are written as they came. What belongs to
// MMX is left to the interpreter.
//
// The host's MXCSR has the guest's value from the first instruction that computes with it until the
// code is left. The mode's tag says that all its exceptions are masked.
#include "vmmon/soft/compiler/compilerInt.h"
#include "vmmon/soft/instructions/instructions.h"

namespace soft {
namespace {

// The prefixes of packed singles and doubles and of single ones.
constexpr uint32_t kPS = 0;
constexpr uint32_t kPD = 0x66;
constexpr uint32_t kSS = 0xF3;
constexpr uint32_t kSD = 0xF2;

constexpr uint32_t kLoadWhole = 0x0F28;  // MOVAPS
constexpr uint32_t kStoreWhole = 0x0F29;

constexpr uint8_t kWhole = sizeof(Vector128);

bool IsIn(uint32_t value, uint32_t first, uint32_t last) { return value - first <= last - first; }

// Stores that would bypass the host's caches are written as ordinary ones. The host then keeps all
// of the guest's stores in order: whatever it fences them with (SFENCE, an interrupt, a port) needs
// nothing more, and neither does a device of ours that reads the memory.
uint32_t ThroughCaches(uint32_t opcode) {
    switch (opcode) {
        case 0x0F382A:  // MOVNTDQA
            return 0x0F6F;
        case 0x0F2B:  // MOVNTPS, MOVNTPD
            return 0x0F29;
        case 0x0FE7:  // MOVNTDQ
            return 0x0F7F;
        default:
            return opcode;
    }
}

}  // namespace

// Nothing for an instruction that isn't known. The decoder has refused those that don't exist.
std::optional<BlockCompiler::VectorPlan> BlockCompiler::VectorPlanFor(const Instruction& in,
                                                                      uint32_t opcode,
                                                                      uint32_t prefix) {
    using Use = VectorPlan::Use;
    const bool isScalar = prefix == kSS || prefix == kSD;
    const uint8_t scalarBytes = prefix == kSS ? 4 : 8;
    const uint8_t width = isScalar ? scalarBytes : kWhole;
    const auto bytes = in.operandBytes;
    switch (opcode) {
        case 0x10:
            return VectorPlan{.use = isScalar && !in.inMemory ? Use::Change : Use::Load,
                              .memoryBytes = width};
        case 0x11:
            return VectorPlan{.use = Use::Store, .memoryBytes = width};
        case 0x12:
        case 0x16:
            if (isScalar) {  // MOVDDUP, MOVSLDUP, MOVSHDUP
                const bool isWhole = prefix == kSS;
                return VectorPlan{.use = Use::Load,
                                  .memoryBytes = isWhole ? kWhole : uint8_t{8},
                                  .aligned = isWhole};
            }
            return VectorPlan{.use = Use::Change, .memoryBytes = 8};
        case 0x13:
        case 0x17:
            return VectorPlan{.use = Use::Store, .memoryBytes = 8};
        case 0x28:
            return VectorPlan{.use = Use::Load, .memoryBytes = kWhole, .aligned = true};
        case 0x29:
        case 0x2B:
            return VectorPlan{.use = Use::Store, .memoryBytes = kWhole, .aligned = true};
        case 0x2A:
            return isScalar ? std::optional(VectorPlan{
                                  .use = Use::FromGeneral, .memoryBytes = bytes, .computes = true})
                            : std::nullopt;
        case 0x2C:
        case 0x2D:
            return isScalar
                       ? std::optional(VectorPlan{
                             .use = Use::ToGeneral, .memoryBytes = scalarBytes, .computes = true})
                       : std::nullopt;
        case 0x2E:
        case 0x2F:
            return VectorPlan{.use = Use::ToFlags,
                              .memoryBytes = static_cast<uint8_t>(prefix == kPS ? 4 : 8),
                              .computes = true};
        case 0x50:
            return VectorPlan{.use = Use::ToGeneral};
        case 0x5A: {
            const uint8_t source = prefix == kPS ? 8 : width;
            return VectorPlan{.use = Use::Change,
                              .memoryBytes = source,
                              .aligned = prefix == kPD,
                              .computes = true};
        }
        case 0xC2:
            return VectorPlan{.use = Use::Change,
                              .memoryBytes = width,
                              .aligned = !isScalar,
                              .computes = true,
                              .immediateMask = 7};
        case 0xC6:
            return VectorPlan{.use = Use::Change,
                              .memoryBytes = kWhole,
                              .aligned = true,
                              .immediateMask = UINT8_MAX};
        case 0x7C:  // HADDPD and its like
        case 0x7D:
        case 0xD0:
        case 0x5B:
            return VectorPlan{
                .use = Use::Change, .memoryBytes = kWhole, .aligned = true, .computes = true};
        case 0xF0:  // LDDQU
            return prefix == kSD
                       ? std::optional(VectorPlan{.use = Use::Load, .memoryBytes = kWhole})
                       : std::nullopt;
        case 0xE6:
            return prefix == kSS
                       ? VectorPlan{.use = Use::Change, .memoryBytes = 8, .computes = true}
                       : VectorPlan{.use = Use::Change,
                                    .memoryBytes = kWhole,
                                    .aligned = true,
                                    .computes = true};
        case 0x70:
            return prefix != kPS ? std::optional(VectorPlan{.use = Use::Change,
                                                            .memoryBytes = kWhole,
                                                            .aligned = true,
                                                            .immediateMask = UINT8_MAX})
                                 : std::nullopt;
        case 0x6F:
        case 0x7F:
            return prefix != kPS
                       ? std::optional(VectorPlan{.use = opcode == 0x6F ? Use::Load : Use::Store,
                                                  .memoryBytes = kWhole,
                                                  .aligned = prefix == kPD})
                       : std::nullopt;
        case 0x7E:
            return prefix == kSS ? std::optional(VectorPlan{.use = Use::Load, .memoryBytes = 8})
                   : prefix == kPD
                       ? std::optional(VectorPlan{.use = Use::StoreGeneral, .memoryBytes = bytes})
                       : std::nullopt;
        default:
            break;
    }
    if (opcode == 0x14 || opcode == 0x15 || IsIn(opcode, 0x54, 0x57)) {
        return VectorPlan{.use = Use::Change, .memoryBytes = kWhole, .aligned = true};
    }
    if (IsIn(opcode, 0x51, 0x5F)) {
        return VectorPlan{
            .use = Use::Change, .memoryBytes = width, .aligned = !isScalar, .computes = true};
    }
    if (prefix != kPD) {
        return {};
    }
    switch (opcode) {  // integers
        case 0x6E:
            return VectorPlan{.use = Use::FromGeneral, .memoryBytes = bytes, .replaces = true};
        case 0x71:
        case 0x72:
        case 0x73:
            return VectorPlan{.use = Use::Shift, .immediateMask = UINT8_MAX};
        case 0xC4:
            return VectorPlan{.use = Use::FromGeneral, .memoryBytes = 2, .immediateMask = 7};
        case 0xC5:
            return VectorPlan{.use = Use::ToGeneral, .immediateMask = 7};
        case 0xD6:
            return VectorPlan{.use = Use::Store, .memoryBytes = 8};
        case 0xD7:
            return VectorPlan{.use = Use::ToGeneral};
        case 0xE7:
            return VectorPlan{.use = Use::Store, .memoryBytes = kWhole, .aligned = true};
        case 0xF7:
            return {};
        default:
            return IsIn(opcode, 0x60, 0x6D) || IsIn(opcode, 0x74, 0x76) || IsIn(opcode, 0xD1, 0xFE)
                       ? std::optional(
                             VectorPlan{.use = Use::Change, .memoryBytes = kWhole, .aligned = true})
                       : std::nullopt;
    }
}

// The same for those behind 0F 38 and 0F 3A, of which the compiler leaves MMX out.
std::optional<BlockCompiler::VectorPlan> BlockCompiler::LaterPlanFor(const Instruction& in,
                                                                     uint32_t opcode) {
    using Use = VectorPlan::Use;
    constexpr uint8_t kExtendedBytes[] = {8, 4, 2, 8, 4, 8};  // PMOVSXBW and its like
    const auto whole = [](Use use, uint8_t immediateMask = 0, bool computes = false) {
        return VectorPlan{.use = use,
                          .memoryBytes = kWhole,
                          .aligned = true,
                          .computes = computes,
                          .immediateMask = immediateMask};
    };
    const auto element = [](Use use, uint8_t bytes) {
        return VectorPlan{.use = use, .memoryBytes = bytes, .immediateMask = UINT8_MAX};
    };
    switch (opcode) {
        case 0x0F3810:
        case 0x0F3814:
        case 0x0F3815:
            return whole(Use::Blend);
        case 0x0F3817:
            return whole(Use::ToFlags);
        case 0x0F382A:
            return whole(Use::Load);
        case 0x0F3A08:
        case 0x0F3A09:
            return whole(Use::Load, UINT8_MAX, true);
        case 0x0F3A0A:
        case 0x0F3A0B:
            return VectorPlan{.memoryBytes = static_cast<uint8_t>(opcode == 0x0F3A0A ? 4 : 8),
                              .computes = true,
                              .immediateMask = UINT8_MAX};
        case 0x0F3A14:
            return element(Use::StoreGeneral, 1);
        case 0x0F3A15:
            return element(Use::StoreGeneral, 2);
        case 0x0F3A16:
            return element(Use::StoreGeneral, in.operandBytes);
        case 0x0F3A17:
            return element(Use::StoreGeneral, 4);
        case 0x0F3A20:
            return element(Use::FromGeneral, 1);
        case 0x0F3A21:
            return element(Use::Change, 4);
        case 0x0F3A22:
            return element(Use::FromGeneral, in.operandBytes);
        case 0x0F3A40:
        case 0x0F3A41:
            return whole(Use::Change, UINT8_MAX, true);
        case 0x0F3A60:
        case 0x0F3A61:
        case 0x0F3A62:
        case 0x0F3A63:
            return element(Use::Strings, kWhole);
        default:
            break;
    }
    if (const uint32_t form = opcode & ~0x10u;  // PMOVZX has 3 where PMOVSX has 2
        IsIn(form, 0x0F3820, 0x0F3825)) {
        return VectorPlan{.use = Use::Load, .memoryBytes = kExtendedBytes[form & 7]};
    }
    return whole(Use::Change, opcode >= 0x0F3A00 ? UINT8_MAX : 0);
}

bool BlockCompiler::PlanVector(const Instruction& in, const Shape& shape, Plan* plan) const {
    constexpr uint32_t kFences = 0x0FAE;
    if (shape.opcode == kFences && !in.inMemory && shape.vectorPrefix == kPS) {
        constexpr unsigned kFullFence = 6;
        *plan = {.kind = DigitOf(in) == kFullFence ? Kind::Fence : Kind::Nothing,
                 .observes = false};
        return true;
    }
    const bool isLater = HasThreeBytes(shape.opcode);
    if (!hasSSE_ || (isLater ? shape.vectorPrefix != kPD : shape.opcode >> 8 != 0x0F)) {
        return false;
    }
    const std::optional<VectorPlan> found =
        isLater ? LaterPlanFor(in, shape.opcode)
                : VectorPlanFor(in, shape.opcode & 0xFF, shape.vectorPrefix);
    if (!found) {
        return false;
    }
    const bool setsFlags =
        found->use == VectorPlan::Use::ToFlags || found->use == VectorPlan::Use::Strings;
    *plan = {.kind = Kind::Vector,
             .observes = in.inMemory || found->computes,
             .opcode = WithPrefix(shape.vectorPrefix, ThroughCaches(shape.opcode)),
             .flagsOut = setsFlags ? FlagsOut::All : FlagsOut::None,
             .vector = *found};
    return true;
}

void BlockCompiler::NeedMXCSR() {
    if (!holdsMXCSR_) {
        asm_.Emit(0x80, 1, 7, Field(&cpu_.holdsMXCSR));
        asm_.Put<uint8_t>(0);
        uint8_t* const isThere = asm_.JumpIf(kIfNotZero);
        asm_.CallTo(compiler_.loadMXCSR_);
        asm_.BindHere(isThere);
        holdsMXCSR_ = true;
        flagsInHost_ = false;
    }
}

// The guest's registers go into the host's of the same numbers when they are first needed, and are
// stored whenever they change: the record always has them.
Operand BlockCompiler::VectorHome(unsigned number) const { return Field(&cpu_.fx.xmm[number]); }

HostRegister BlockCompiler::PlaceVector(uint8_t offset) {
    const auto number = static_cast<HostRegister>(RegisterAt(offset));
    if ((heldVectors_ >> number & 1) == 0) {
        asm_.Emit(kLoadWhole, 4, number, VectorHome(number));
        heldVectors_ |= 1u << number;
    }
    return number;
}

void BlockCompiler::PutBackVector(uint8_t offset) {
    const auto number = static_cast<HostRegister>(RegisterAt(offset));
    asm_.Emit(kStoreWhole, 4, number, VectorHome(number));
    heldVectors_ |= 1u << number;
}

// Behind a call of the interpreter.
void BlockCompiler::ReloadVectors(uint32_t held) {
    for (HostRegister number = 0; held != 0; number++, held >>= 1) {
        if ((held & 1) != 0) {
            asm_.Emit(kLoadWhole, 4, number, VectorHome(number));
        }
    }
}

// PCMPESTRM, PCMPESTRI, PCMPISTRM, PCMPISTRI
void BlockCompiler::WriteStrings(const Instruction& in, const Plan& plan, Operand rm) {
    constexpr uint32_t kLoadUnaligned = 0x0F10;  // MOVUPS
    const bool givesIndex = (plan.opcode & 1) != 0;
    const bool hasLengths = (plan.opcode & 2) == 0;
    const HostRegister reg = PlaceVector(in.reg);
    if (in.inMemory) {  // its address may be in RAX
        const HostRegister copy = reg == 1 ? 2 : 1;
        asm_.Emit(kLoadUnaligned, 4, copy, rm);
        heldVectors_ &= ~(1u << copy);
        rm = Operand::Register(copy);
    }
    if (hasLengths) {
        LoadGuest(kAX, RAX);
        LoadGuest(kDX, RDX);
    }
    asm_.Emit(plan.opcode, in.operandBytes, reg, rm);
    asm_.Put(static_cast<uint8_t>(in.immediate));
    if (givesIndex) {
        StoreGuest(RCX, kCX);
    } else {
        PutBackVector(OffsetOf(0));
    }
}

void BlockCompiler::WriteVector(const Instruction& in, const Plan& plan) {
    using Use = VectorPlan::Use;
    const VectorPlan& vector = plan.vector;
    const bool writesMemory =
        in.inMemory && (vector.use == Use::Store || vector.use == Use::StoreGeneral);
    if (vector.computes) {
        NeedMXCSR();
    }
    const bool isGeneralRM = vector.use == Use::FromGeneral || vector.use == Use::StoreGeneral;
    Operand rm = Operand::Memory(kCX);
    if (in.inMemory) {
        rm = TranslateOperand(in, vector.memoryBytes, writesMemory ? Access::Write : Access::Read,
                              vector.aligned);
    } else if (isGeneralRM) {
        rm = Operand::Register(Place(in.rm, in.operandBytes, vector.use == Use::FromGeneral, kAX));
    } else {
        rm = Operand::Register(PlaceVector(in.rm));
    }
    if (vector.use == Use::Strings) {
        WriteStrings(in, plan, rm);
        return;
    }
    if (vector.use == Use::Blend) {
        PlaceVector(OffsetOf(0));
    }
    HostRegister reg;
    if (vector.use == Use::ToGeneral) {
        reg = Place(in.reg, in.operandBytes, false, kDX);
    } else if (vector.use == Use::Shift) {
        reg = static_cast<HostRegister>(DigitOf(in));
    } else if (vector.use == Use::Load || vector.replaces) {
        reg = static_cast<HostRegister>(RegisterAt(in.reg));
    } else {
        reg = PlaceVector(in.reg);
    }
    const bool isWide = in.operandBytes == 8 && (isGeneralRM || vector.use == Use::ToGeneral);
    asm_.Emit(plan.opcode, isWide ? 8 : 4, reg, rm);
    if (vector.immediateMask != 0) {
        asm_.Put(static_cast<uint8_t>(in.immediate & vector.immediateMask));
    }
    switch (vector.use) {
        case Use::Change:
        case Use::Blend:
        case Use::Load:
        case Use::FromGeneral:
            PutBackVector(in.reg);
            break;
        case Use::ToGeneral:
            PutBack(in.reg, reg);
            break;
        case Use::Store:
        case Use::Shift:
            if (!in.inMemory) {
                PutBackVector(in.rm);
            }
            break;
        case Use::StoreGeneral:
            if (!in.inMemory) {
                PutBack(in.rm, rm.base);
            }
            break;
        case Use::ToFlags:
        case Use::Strings:
            break;
    }
}

}  // namespace soft
