// Decoding one instruction: prefixes, the row of the opcode, then the operands' bytes, and last the
// checks that need all of them.
#include "vmcore/decoder/decoder.h"

#include "vmcore/decoder/opcodeTable.h"

namespace {

using Kind = x86_OperandKind;
using Size = x86_OperandSize;
using Form = x86_OpcodeRow::Form;

constexpr uint32_t kRexBits = kX86Rex | kX86RexB | kX86RexX | kX86RexR | kX86RexW;
constexpr uint32_t kRepBits = kX86Rep | kX86Repne;
constexpr int kSegmentFS = 4;

class Decoder {
  public:
    Decoder(x86_Mode mode, std::span<const uint8_t> bytes, x86_Instr* instr)
        : _mode(mode), _bytes(bytes), _instr(*instr) {}

    x86_Status Run() {
        _instr.map = Is64() ? kX86MapOneByte64 : kX86MapOneByte;
        ReadPrefixes();
        if (_status != x86_Status::Ok) {
            return _status;
        }
        const x86_OpcodeTable::Place& place = Table().places[TableMap()][_instr.opcode];
        if (place.count == 0) {
            return x86_Status::Undefined;
        }
        if (place.hasModrm) {
            _instr.modrm = Take(1);
            _instr.flags |= kX86HasModrm;
            if (_instr.map == kX86Map0F && _instr.opcode >= 0x20 && _instr.opcode <= 0x23) {
                _instr.modrm |= 0xc0;  // control and debug registers have no memory form
            }
        }
        if (_status != x86_Status::Ok) {
            return _status;
        }
        _row = FindRow(place);
        if (!_row) {
            return x86_Status::Undefined;
        }
        TakeRow();
        SetSizes();
        ReadAddress();
        ReadImmediate();
        if (_status != x86_Status::Ok) {
            return _status;
        }
        _instr.length = _used;
        if (_instr.map == kX86Map0F && _instr.opcode == 0x0f && !Find3DNow()) {
            return x86_Status::Undefined;
        }
        if (!CheckRegisters() || !(IsVex() ? CheckVex() : CheckPrefixes())) {
            return x86_Status::Undefined;
        }
        return x86_Status::Ok;
    }

  private:
    static const x86_OpcodeTable& Table() { return x86_GetOpcodeTable(); }

    bool Is64() const { return _mode == x86_Mode::Code64; }
    bool IsVex() const { return _instr.flags & kX86Vex; }
    bool IsOneByte() const {
        return _instr.map == kX86MapOneByte || _instr.map == kX86MapOneByte64;
    }
    // Both one-byte maps are one in the table, whose rows name their mode.
    uint32_t TableMap() const { return IsOneByte() ? kX86MapOneByte : _instr.map; }
    bool IsMemoryForm() const {
        return (_instr.flags & kX86Addressing) && !_instr.IsRegisterForm();
    }

    // The next `count` bytes as a number; 0 after a failure.
    uint64_t Take(size_t count) {
        if (_status != x86_Status::Ok) {
            return 0;
        }
        if (_used + count > kX86MaxLength) {
            _status = x86_Status::TooLong;
            return 0;
        }
        if (_used + count > _bytes.size()) {
            _status = x86_Status::Truncated;
            return 0;
        }
        uint64_t value = 0;
        for (size_t i = 0; i < count; i++) {
            value |= uint64_t{_bytes[_used + i]} << 8 * i;
        }
        _used += count;
        return value;
    }

    int32_t TakeSigned(size_t count) {
        const uint64_t value = Take(count);
        return count == 1 ? int8_t(value) : count == 2 ? int16_t(value) : int32_t(value);
    }

    void ReadPrefixes() {
        for (;;) {
            const uint8_t byte = Take(1);
            if (_status != x86_Status::Ok) {
                return;
            }
            if (Is64() && (byte & 0xf0) == 0x40) {
                _instr.flags = (_instr.flags & ~kRexBits) | kX86Rex | (byte & 8 ? kX86RexW : 0) |
                               (byte & 4 ? kX86RexR : 0) | (byte & 2 ? kX86RexX : 0) |
                               (byte & 1 ? kX86RexB : 0);
                continue;
            }
            if (!AddLegacyPrefix(byte)) {
                ReadOpcode(byte);
                return;
            }
            _instr.flags &= ~kRexBits;  // a REX prefix counts only when it is the last
        }
    }

    bool AddLegacyPrefix(uint8_t byte) {
        uint32_t& flags = _instr.flags;
        switch (byte) {
            case 0x66:
                flags |= kX86OperandPrefix;
                return true;
            case 0x67:
                flags |= kX86AddressPrefix;
                return true;
            case 0xf0:
                flags |= kX86Lock;
                return true;
            case 0xf2:
                flags = (flags & ~kRepBits) | kX86Repne;
                return true;
            case 0xf3:
                flags = (flags & ~kRepBits) | kX86Rep;
                return true;
            case 0x26:
            case 0x2e:
            case 0x36:
            case 0x3e:
                if (!Is64()) {
                    SetSegment(byte >> 3 & 3);
                }
                return true;
            case 0x64:
            case 0x65:
                SetSegment(kSegmentFS + (byte & 1));
                return true;
            default:
                return false;
        }
    }

    void SetSegment(int segment) {
        _instr.flags = (_instr.flags & ~kX86SegmentMask) | uint32_t(segment + 1)
                                                               << kX86SegmentShift;
    }

    void ReadOpcode(uint8_t byte) {
        // F2 and F3 select before 66, in whatever order they are.
        _instr.column = _instr.flags & kX86Repne           ? 3
                        : _instr.flags & kX86Rep           ? 2
                        : _instr.flags & kX86OperandPrefix ? 1
                                                           : 0;
        if (byte == 0x0f) {
            _instr.map = kX86Map0F;
            byte = Take(1);
            if (byte == 0x38 || byte == 0x3a) {
                _instr.map = byte == 0x38 ? kX86Map0F38 : kX86Map0F3A;
                byte = Take(1);
            }
        } else if (IsVexPrefix(byte)) {
            if (_instr.flags & (kX86OperandPrefix | kRepBits | kX86Lock | kX86Rex)) {
                _status = x86_Status::Undefined;
                return;
            }
            _instr.flags |= kX86Vex;
            if (byte == 0x62) {
                ReadEvex();
            } else {
                ReadVex(byte);
            }
            byte = Take(1);
        }
        _instr.opcode = byte;
    }

    // Outside 64-bit mode these bytes are instructions too, which have no register form. 8F with a
    // map below 8 is POP.
    bool IsVexPrefix(uint8_t byte) const {
        if (byte != 0xc4 && byte != 0xc5 && byte != 0x62 && byte != 0x8f) {
            return false;
        }
        if (_used >= _bytes.size()) {
            return Is64() && byte != 0x8f;
        }
        const uint8_t next = _bytes[_used];
        return (Is64() || next >= 0xc0) && (byte != 0x8f || (next & 0x1f) >= 8);
    }

    void ReadVex(uint8_t prefix) {
        uint32_t first = Take(1);
        uint32_t second = first;
        uint32_t map = kX86MapVex0F;
        if (prefix == 0xc5) {
            first |= 0x60;  // X and B are clear, which is stored as 1
            second &= 0x7f;
        } else {
            second = Take(1);
            const uint32_t number = first & 0x1f;
            const bool isXop = prefix == 0x8f;
            if (_status == x86_Status::Ok &&
                (isXop ? number < 8 || number > 10 : number < 1 || number > 3)) {
                _status = x86_Status::Undefined;
            }
            map = isXop ? number - 8 + kX86MapXop8 : number;
        }
        _instr.map = map;
        SetVexRegisters(first, second);
        _instr.vectorLength = second >> 2 & 1;
    }

    void ReadEvex() {
        const uint32_t p0 = Take(1);
        const uint32_t p1 = Take(1);
        const uint32_t p2 = Take(1);
        if (_status == x86_Status::Ok && ((p0 & 0xc) || !(p0 & 3) || !(p1 & 4))) {
            _status = x86_Status::Undefined;
        }
        _instr.map = (p0 & 3) + kX86MapEvex0F - 1;
        SetVexRegisters(p0, p1);
        _instr.flags |= p0 & 0x10 ? 0 : kX86EvexR;
        _instr.vvvv |= p2 & 8 ? 0 : 0x10;
        _instr.vectorLength = p2 >> 5 & 3;
        _instr.opmask = p2 & 7;
        _instr.broadcast = p2 >> 4 & 1;
        _instr.zeroing = p2 >> 7;
    }

    // R, X and B are the top bits of the first byte; the second is W, vvvv, L and the column. All
    // register bits are stored inverted.
    void SetVexRegisters(uint32_t first, uint32_t second) {
        _instr.flags |= (first & 0x80 ? 0 : kX86RexR) | (first & 0x40 ? 0 : kX86RexX) |
                        (first & 0x20 ? 0 : kX86RexB) | (second & 0x80 ? kX86RexW : 0);
        _instr.vvvv = ~second >> 3 & 0xf;
        _instr.column = second & 3;
    }

    bool Fits(const x86_OpcodeRow& row) const {
        const bool isRegister = _instr.IsRegisterForm();
        const bool w = _instr.flags & kX86RexW;
        return !(row.no64 && Is64()) && !(row.only64 && !Is64()) &&
               !(row.reg >= 0 && row.reg != _instr.Reg()) &&
               !(row.modrm >= 0 && row.modrm != _instr.modrm) && !(row.w >= 0 && row.w != w) &&
               !(row.l == 0 && _instr.vectorLength != 0) && row.l <= int(_instr.vectorLength) &&
               !(row.form == Form::Register && !isRegister) &&
               !(row.form == Form::Memory && isRegister) &&
               !(row.withoutRexB && (_instr.flags & kX86RexB));
    }

    // The row that the prefix selects; else the one without a prefix, if the prefix has another
    // meaning for it or no row of this opcode is selected by one.
    const x86_OpcodeRow* FindRow(const x86_OpcodeTable::Place& place) const {
        const x86_OpcodeRow* plain = nullptr;
        bool prefixSelects = false;
        for (const x86_OpcodeRow& row : std::span(Table().rows).subspan(place.first, place.count)) {
            if (!Fits(row)) {
                continue;
            }
            if (row.column == _instr.column) {
                return &row;
            }
            prefixSelects |= row.column != 0;
            if (row.column == 0 && !plain) {
                plain = &row;
            }
        }
        const bool usable = plain && !IsVex() && !plain->withoutPrefix &&
                            (!prefixSelects || plain->DependsOnOperandSize());
        return usable ? plain : nullptr;
    }

    void TakeRow() {
        _instr.entry = _row - Table().rows.data();
        _instr.opcodeId = _row->opcodeId;
        uint32_t& flags = _instr.flags;
        if ((flags & kX86HasModrm) && _row->modrm < 0) {
            flags |= kX86Addressing;
        }
        if (IsVex()) {
            if ((flags & kX86RexW) && !_row->DependsOnW()) {
                flags = (flags & ~kX86RexW) | kX86WConsumed;
            }
            flags |= _row->w >= 0 ? kX86PrefixConsumed : 0;
            return;
        }
        if (_row->column != 0) {
            flags |= kX86PrefixConsumed | (_row->column == 1   ? kX86Mandatory66
                                           : _row->column == 2 ? kX86MandatoryF3
                                                               : kX86MandatoryF2);
            flags &= ~(_row->column == 1 ? kX86OperandPrefix : kRepBits);
        }
        if (flags & kX86RexW) {
            flags &= ~kX86OperandPrefix;
        }
    }

    bool IsNearBranch() const {
        return _row->Has(Kind::Relative) && (_row->map == kX86MapOneByte || _row->map == kX86Map0F);
    }

    // Sets the effective sizes from the mode and the prefixes that are left.
    void SetSizes() {
        uint32_t& flags = _instr.flags;
        if (Is64() && IsNearBranch()) {
            flags &= ~kX86OperandPrefix;
        }
        const bool address = flags & kX86AddressPrefix;
        const bool operand = flags & kX86OperandPrefix;
        flags &= ~(kX86Address32 | kX86Operand32);
        flags |= Is64() ? kX86Code64 : 0;
        const bool is16 = _mode == x86_Mode::Code16;
        flags |= (Is64() || is16 ? address : !address) ? kX86Address32 : 0;
        flags |= (is16 ? operand : !operand) ? kX86Operand32 : 0;
    }

    bool Is16BitAddressing() const { return !(_instr.flags & (kX86Address32 | kX86Code64)); }

    void ReadAddress() {
        if (!IsMemoryForm()) {
            return;
        }
        const int mod = _instr.Mod();
        int base = _instr.Rm();
        if (!Is16BitAddressing() && base == 4) {
            _instr.sib = Take(1);
            _instr.flags |= kX86HasSib;
            base = _instr.sib & 7;
        }
        if (mod == 1) {
            _instr.displacementSize = 1;
        } else if (Is16BitAddressing()) {
            _instr.displacementSize = mod == 2 || base == 6 ? 2 : 0;
        } else {
            _instr.displacementSize = mod == 2 || base == 5 ? 4 : 0;
        }
        if (_instr.displacementSize != 0) {
            _instr.displacement = TakeSigned(_instr.displacementSize);
        }
    }

    size_t ImmediateBytes(const x86_Operand& operand) const {
        const bool wide = _instr.flags & (kX86Operand32 | kX86RexW);
        switch (operand.kind) {
            case Kind::VectorImmediate:
                return 1;
            case Kind::MemoryOffset:
                return Is16BitAddressing() ? 2 : _instr.flags & kX86Address32 ? 4 : 8;
            case Kind::FarPointer:
                return wide ? 6 : 4;
            case Kind::Immediate:
            case Kind::Relative:
                break;
            default:
                return 0;
        }
        switch (operand.size) {
            case Size::Byte:
                return 1;
            case Size::Word:
                return 2;
            case Size::Dword:
                return 4;
            case Size::Operand:
                return _instr.flags & kX86RexW ? 8 : wide ? 4 : 2;
            default:
                return wide ? 4 : 2;
        }
    }

    void ReadImmediate() {
        size_t size = 0;
        for (const x86_Operand& operand : _row->operands) {
            size += ImmediateBytes(operand);
        }
        _instr.immediateSize = size;
        if (size > 4) {
            _instr.displacement = Take(size - 4);
            _instr.immediate = Take(4);
        } else if (size == 3) {
            _instr.immediate = Take(3);
        } else if (size != 0) {
            _instr.immediate = TakeSigned(size);
        }
    }

    // The instruction is named by the byte behind the operands.
    bool Find3DNow() {
        const auto& place = Table().places[kX86Map3DNow][uint8_t(_instr.immediate)];
        if (place.count == 0) {
            return false;
        }
        _row = &Table().rows[place.first];
        _instr.entry = place.first;
        _instr.opcodeId = _row->opcodeId;
        return true;
    }

    bool CheckRegisters() const {
        const int reg = _instr.Reg() + (_instr.flags & kX86RexR ? 8 : 0);
        if (_row->Has(Kind::Segment)) {
            return reg <= 5 && !(_instr.opcodeId == kX86MOVRS && reg == 1);
        }
        if (_row->Has(Kind::Control)) {
            return reg == 0 || reg == 2 || reg == 3 || reg == 4 || reg == 8;
        }
        return !_row->Has(Kind::Debug) || reg <= 7;
    }

    bool IsString() const {
        return IsOneByte() && ((_instr.opcode >= 0x6c && _instr.opcode <= 0x6f) ||
                               (_instr.opcode >= 0xa4 && _instr.opcode <= 0xa7) ||
                               (_instr.opcode >= 0xaa && _instr.opcode <= 0xaf));
    }

    // Which of F2 and F3 mean something: repetition, lock elision, or bounds of a branch's target.
    uint32_t MeaningfulRep() const {
        if (IsString()) {
            return kRepBits;
        }
        const uint8_t opcode = _instr.opcode;
        if (IsMemoryForm()) {
            if ((_instr.flags & kX86Lock) || (IsOneByte() && (opcode == 0x86 || opcode == 0x87))) {
                return kRepBits;
            }
            const bool stores =
                opcode == 0x88 || opcode == 0x89 || opcode == 0xc6 || opcode == 0xc7;
            if (IsOneByte() && stores) {
                return kX86Rep;
            }
        }
        const uint16_t id = _instr.opcodeId;
        const bool bounds = id == kX86CALL || id == kX86RET || (id == kX86JMP && opcode != 0xeb) ||
                            (id >= kX86JA && id < kX86JMP && id != kX86JCXZ);
        return bounds ? kX86Repne : 0;
    }

    // Drops the prefixes that mean nothing here. LOCK is the only one that is refused then.
    bool CheckPrefixes() {
        uint32_t& flags = _instr.flags;
        // AMD's other encoding of CR8 is a locked move of CR0.
        const bool isCr8 = _instr.opcodeId == kX86MOVCR && _instr.Reg() == 0;
        if ((flags & kX86Lock) && !isCr8 && !(_row->lockable && IsMemoryForm())) {
            return false;
        }
        flags &= ~kRepBits | MeaningfulRep();
        if (!_row->DependsOnOperandSize()) {
            flags &= ~kX86OperandPrefix;
        }
        if (!_row->DependsOnW() && _row->w < 0) {
            flags &= ~kX86RexW;
        }
        const bool counts = IsOneByte() && _instr.opcode >= 0xe0 && _instr.opcode <= 0xe3;
        const bool addresses = IsMemoryForm() || IsString() || _row->Has(Kind::MemoryOffset) ||
                               _row->Has(Kind::TranslateTable);
        if (!addresses) {
            flags &= ~(kX86SegmentMask | (counts ? 0 : kX86AddressPrefix));
        }
        SetSizes();
        return true;
    }

    // A gather may not use one register twice: it can be interrupted, and then goes on from them.
    bool GathersApart() const {
        const int reg = _instr.Reg() + (_instr.flags & kX86RexR ? 8 : 0);
        const int index = (_instr.sib >> 3 & 7) + (_instr.flags & kX86RexX ? 8 : 0);
        if (_instr.IsEvex()) {
            return reg + (_instr.flags & kX86EvexR ? 16 : 0) != index + int(_instr.vvvv & 0x10);
        }
        return reg != index && reg != int(_instr.vvvv) && index != int(_instr.vvvv);
    }

    bool CheckVex() {
        if (!Is64()) {
            if (_instr.vvvv & 0x10) {
                return false;
            }
            _instr.vvvv &= 7;
            if (_row->Has(Kind::VectorImmediate)) {
                _instr.immediate &= 0x7f;  // there are eight registers
            }
            _instr.flags &= ~(kX86RexB | kX86EvexR);
        }
        const bool usesVvvv = _row->Has(Kind::VectorVvvv) || _row->Has(Kind::GeneralVvvv) ||
                              _row->Has(Kind::MaskVvvv);
        const bool vectorIndex = _row->Has(Kind::VectorMemory);
        if (!usesVvvv && (_instr.vvvv & (vectorIndex ? 0xf : 0x1f)) != 0) {
            return false;
        }
        if ((_row->Has(Kind::MaskVvvv) && _instr.vvvv > 7) ||
            (_row->Has(Kind::Mask) && (_instr.flags & (kX86RexR | kX86EvexR)))) {
            return false;  // there are eight mask registers
        }
        if (vectorIndex && !(_instr.flags & kX86HasSib)) {
            return false;
        }
        if (vectorIndex && _row->operands[0].kind == Kind::Vector && !GathersApart()) {
            return false;
        }
        if (!_instr.IsEvex()) {
            return true;
        }
        const bool isRounding = _instr.broadcast && _instr.IsRegisterForm();
        return (isRounding || _instr.vectorLength != 3) && !(_instr.zeroing && !_instr.opmask) &&
               !(vectorIndex && (!_instr.opmask || _instr.zeroing));
    }

    const x86_Mode _mode;
    const std::span<const uint8_t> _bytes;
    x86_Instr& _instr;
    const x86_OpcodeRow* _row = nullptr;
    size_t _used = 0;
    x86_Status _status = x86_Status::Ok;
};

}  // namespace

x86_Status x86_Decode(x86_Mode mode, uint64_t address, std::span<const uint8_t> bytes,
                      x86_Instr* instr) {
    *instr = {.address = address};
    return Decoder(mode, bytes, instr).Run();
}
