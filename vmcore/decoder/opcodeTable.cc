// Reads opcodes.inc. A line there is
//
//   [PREFIX.]OPCODE[:MODRM][+STEP | /] MNEMONIC|MNEMONIC... [OPERAND...] [FLAG...]
//
// in the map that the last line with @ named. Several mnemonics belong to opcodes (with a colon to
// ModRM bytes) STEP apart, after a slash to the values of ModRM.reg; "-" leaves one out. NAME[A/B]
// is NAMEA without W and NAMEB with it. The first row that fits an instruction is taken, and one
// without a prefix also fits instructions with prefixes that select nothing.
//
// An operand is a letter for its kind and one for its size, see kOperands. The flags:
//
//   L       may be locked            no64, 64  not in, only in 64-bit mode
//   m       changes operand 0        reg       only with a register in ModRM.rm
//   x, h, d also exists with a VEX prefix and a V before its name: with the same operands; with the
//           register in vvvv after the first operand; with the result in vvvv
//   l0      only vectors of 128 bits rexb0     not with REX.B
//   l1, l2  at least 256, 512 bits   np        not with 66, F2 or F3
//   w0      not with W
//
// What has a VEX prefix and vector registers exists with an EVEX prefix too, unless the line
// @noevex names it. @w0 and @w1 name what needs that W with a VEX or EVEX prefix, @evexw0 and
// @evexw1 what does with an EVEX prefix, as every instruction on floating-point numbers does by its
// precision. @reads and @changes name what doesn't simply write its first operand, and @ids
// gives mnemonics consecutive numbers.
//
// @implied READ:WRITTEN names the general registers that mnemonics use besides their operands, a
// letter of kRegisterLetters each. @setsflags, @changesflags and @readsflags say what they do with
// the arithmetic flags: write all, write some, and read.
#include "vmcore/decoder/opcodeTable.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <set>
#include <string_view>

#include "lib/panic/panic.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/decoder/opcodeTable"

namespace {

using Kind = x86_OperandKind;
using Size = x86_OperandSize;
using Form = x86_OpcodeRow::Form;

constexpr std::string_view kText =
#include "vmcore/decoder/opcodes.inc"
    ;

// AX, CX, DX, BX, SP, BP, SI and DI.
constexpr std::string_view kRegisterLetters = "acdbspit";

constexpr uint8_t kRegisterCL = 1;
constexpr uint8_t kRegisterDX = 2;

struct NamedOperand {
    std::string_view name;
    Kind kind;
    Size size;
    Form form = Form::Any;
    uint8_t number = 0;
};
constexpr NamedOperand kOperands[] = {
    {"Eb", Kind::GeneralRm, Size::Byte},
    {"Ew", Kind::GeneralRm, Size::Word},
    {"Ed", Kind::GeneralRm, Size::Dword},
    {"Ev", Kind::GeneralRm, Size::Operand},
    {"Ey", Kind::GeneralRm, Size::Dword64},
    {"Em", Kind::GeneralRm, Size::Mode},
    {"Es", Kind::GeneralRm, Size::Stack},
    {"Rd", Kind::GeneralRm, Size::Dword, Form::Register},
    {"Rv", Kind::GeneralRm, Size::Operand, Form::Register},
    {"Ry", Kind::GeneralRm, Size::Dword64, Form::Register},
    {"Rm", Kind::GeneralRm, Size::Mode, Form::Register},
    {"Gb", Kind::General, Size::Byte},
    {"Gw", Kind::General, Size::Word},
    {"Gd", Kind::General, Size::Dword},
    {"Gv", Kind::General, Size::Operand},
    {"Gy", Kind::General, Size::Dword64},
    {"Gm", Kind::General, Size::Mode},
    {"By", Kind::GeneralVvvv, Size::Dword64},
    {"Zb", Kind::GeneralOpcode, Size::Byte},
    {"Zv", Kind::GeneralOpcode, Size::Operand},
    {"Zs", Kind::GeneralOpcode, Size::Stack},
    {"M", Kind::Memory, Size::None, Form::Memory},
    {"Mb", Kind::Memory, Size::Byte, Form::Memory},
    {"Mw", Kind::Memory, Size::Word, Form::Memory},
    {"Md", Kind::Memory, Size::Dword, Form::Memory},
    {"Mq", Kind::Memory, Size::Qword, Form::Memory},
    {"Mv", Kind::Memory, Size::Operand, Form::Memory},
    {"My", Kind::Memory, Size::Dword64, Form::Memory},
    {"Mp", Kind::Memory, Size::FarPointer, Form::Memory},
    {"Mx", Kind::Memory, Size::Pair, Form::Memory},
    {"MV", Kind::VectorMemory, Size::Vector, Form::Memory},
    {"C", Kind::Control, Size::Mode},
    {"D", Kind::Debug, Size::Mode},
    {"S", Kind::Segment, Size::Word},
    {"P", Kind::Mmx, Size::Qword},
    {"Q", Kind::MmxRm, Size::Qword},
    {"N", Kind::MmxRm, Size::Qword, Form::Register},
    {"V", Kind::Vector, Size::Vector},
    {"H", Kind::VectorVvvv, Size::Vector},
    {"W", Kind::VectorRm, Size::Vector},
    {"Wq", Kind::VectorRm, Size::Qword},
    {"Wh", Kind::VectorRm, Size::VectorHalf},
    {"Wf", Kind::VectorRm, Size::VectorQuarter},
    {"We", Kind::VectorRm, Size::VectorEighth},
    {"U", Kind::VectorRm, Size::Vector, Form::Register},
    {"VL", Kind::VectorImmediate, Size::Vector},
    {"VS", Kind::VectorImmediate, Size::Vector},
    {"K", Kind::Mask, Size::Qword},
    {"KH", Kind::MaskVvvv, Size::Qword},
    {"KU", Kind::MaskRm, Size::Qword, Form::Register},
    {"KW", Kind::MaskRm, Size::Qword},
    {"T", Kind::X87, Size::None, Form::Register},
    {"Ob", Kind::MemoryOffset, Size::Byte},
    {"Ov", Kind::MemoryOffset, Size::Operand},
    {"Xb", Kind::StringSource, Size::Byte},
    {"Xv", Kind::StringSource, Size::Operand},
    {"Xz", Kind::StringSource, Size::OperandMax4},
    {"Yb", Kind::StringDestination, Size::Byte},
    {"Yv", Kind::StringDestination, Size::Operand},
    {"Yz", Kind::StringDestination, Size::OperandMax4},
    {"XL", Kind::TranslateTable, Size::Byte},
    {"Ib", Kind::Immediate, Size::Byte},
    {"Iw", Kind::Immediate, Size::Word},
    {"Id", Kind::Immediate, Size::Dword},
    {"Iz", Kind::Immediate, Size::OperandMax4},
    {"Iv", Kind::Immediate, Size::Operand},
    {"Jb", Kind::Relative, Size::Byte},
    {"Jz", Kind::Relative, Size::OperandMax4},
    {"Ap", Kind::FarPointer, Size::FarPointer},
    {"Ab", Kind::Accumulator, Size::Byte},
    {"Av", Kind::Accumulator, Size::Operand},
    {"Az", Kind::Accumulator, Size::OperandMax4},
    {"Fs", Kind::Stack, Size::Stack},
    {"Fv", Kind::Implied, Size::Operand},
    {"%cl", Kind::FixedByte, Size::Byte, Form::Any, kRegisterCL},
    {"%dx", Kind::FixedWord, Size::Word, Form::Any, kRegisterDX},
    {"%ax", Kind::FixedWord, Size::Word, Form::Any, 0},
    {"%es", Kind::FixedSegment, Size::Stack, Form::Any, 0},
    {"%cs", Kind::FixedSegment, Size::Stack, Form::Any, 1},
    {"%ss", Kind::FixedSegment, Size::Stack, Form::Any, 2},
    {"%ds", Kind::FixedSegment, Size::Stack, Form::Any, 3},
    {"%fs", Kind::FixedSegment, Size::Stack, Form::Any, 4},
    {"%gs", Kind::FixedSegment, Size::Stack, Form::Any, 5},
    {"%st", Kind::FixedX87, Size::None},
};

struct NamedMap {
    std::string_view name;
    uint8_t map;
};
constexpr NamedMap kMaps[] = {
    {"@one", kX86MapOneByte},    {"@0F", kX86Map0F},       {"@0F38", kX86Map0F38},
    {"@0F3A", kX86Map0F3A},      {"@V0F", kX86MapVex0F},   {"@V0F38", kX86MapVex0F38},
    {"@V0F3A", kX86MapVex0F3A},  {"@X8", kX86MapXop8},     {"@X9", kX86MapXop9},
    {"@XA", kX86MapXopA},        {"@E0F", kX86MapEvex0F},  {"@E0F38", kX86MapEvex0F38},
    {"@E0F3A", kX86MapEvex0F3A}, {"@3DNOW", kX86Map3DNow},
};

std::vector<std::string_view> Split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    while (!text.empty()) {
        const size_t end = std::min(text.find(separator), text.size());
        parts.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return parts;
}

unsigned Number(std::string_view digits, int base) {
    unsigned value = 0;
    const auto [end, error] =
        std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
    VERIFY(error == std::errc() && end == digits.data() + digits.size());
    return value;
}

// What a row says beyond itself.
enum class VexForm { None, Same, ExtraSource, ExtraDestination };

class Builder {
  public:
    x86_OpcodeTable Build() {
        _table.names.push_back("(bad)");
        for (std::string_view line : Split(kText, '\n')) {
            if (line.starts_with('@')) {
                ReadDirective(Split(line, ' '));
            } else if (!line.empty()) {
                ReadRow(Split(line, ' '));
            }
        }
        AddEvexRows();
        for (x86_OpcodeRow& row : _table.rows) {
            SetAccess(&row);
            SetW(&row);
        }
        SetEffects();
        Sort();
        return std::move(_table);
    }

  private:
    void ReadDirective(const std::vector<std::string_view>& words) {
        const std::span<const std::string_view> names = std::span(words).subspan(1);
        if (words[0] == "@ids") {
            unsigned id = Number(names[0], 10);
            for (std::string_view name : names.subspan(1)) {
                _table.names.resize(std::max<size_t>(_table.names.size(), id + 1));
                _table.names[id] = name;
                _ids.emplace(name, id++);
            }
        } else if (words[0] == "@reads") {
            _reads.insert(names.begin(), names.end());
        } else if (words[0] == "@changes") {
            _changes.insert(names.begin(), names.end());
        } else if (words[0] == "@implied") {
            const size_t colon = names[0].find(':');
            VERIFY(colon != names[0].npos);
            const x86_Registers registers = {ReadRegisters(names[0].substr(0, colon)),
                                             ReadRegisters(names[0].substr(colon + 1))};
            for (std::string_view name : names.subspan(1)) {
                _effects[std::string(name)].implied = registers;
            }
        } else if (words[0].ends_with("flags")) {
            for (std::string_view name : names) {
                x86_FlagUse& use = _effects[std::string(name)].flags;
                use.reads |= words[0] == "@readsflags";
                use.writes |= words[0] != "@readsflags";
                use.writesAll |= words[0] == "@setsflags";
            }
        } else if (words[0] == "@noevex") {
            _noEvex.insert(names.begin(), names.end());
        } else if (words[0] == "@w0" || words[0] == "@w1") {
            for (std::string_view name : names) {
                _w.emplace(name, words[0] == "@w1");
            }
        } else if (words[0] == "@evexw0" || words[0] == "@evexw1") {
            for (std::string_view name : names) {
                _evexW.emplace(name, words[0] == "@evexw1");
            }
        } else {
            const auto* map = std::ranges::find(kMaps, words[0], &NamedMap::name);
            VERIFY(map != std::end(kMaps));
            _map = map->map;
        }
    }

    static uint32_t ReadRegisters(std::string_view letters) {
        uint32_t registers = 0;
        for (char letter : letters) {
            const size_t number = kRegisterLetters.find(letter);
            VERIFY(number != kRegisterLetters.npos);
            registers |= 1u << number;
        }
        return registers;
    }

    void SetEffects() {
        _table.effects.resize(_table.names.size());
        for (const auto& [name, effects] : _effects) {
            const auto id = _ids.find(name);
            VERIFY(id != _ids.end());
            _table.effects[id->second] = effects;
        }
    }

    void ReadRow(const std::vector<std::string_view>& words) {
        VERIFY(words.size() >= 2);
        x86_OpcodeRow row{.map = _map};
        std::string_view place = words[0];
        if (place.size() > 3 && place[2] == '.') {
            const std::string_view prefix = place.substr(0, 2);
            row.column = prefix == "66" ? 1 : prefix == "F3" ? 2 : 3;
            place.remove_prefix(3);
        }
        row.opcode = Number(place.substr(0, 2), 16);
        place.remove_prefix(2);
        if (place.starts_with(':')) {
            row.modrm = Number(place.substr(1, 2), 16);
            place.remove_prefix(3);
        }
        const bool byReg = place == "/";
        const unsigned step = place.starts_with('+') ? Number(place.substr(1), 10) : 1;

        VexForm vexForm = VexForm::None;
        size_t operands = 0;
        for (std::string_view word : std::span(words).subspan(2)) {
            if (const auto* operand = std::ranges::find(kOperands, word, &NamedOperand::name);
                operand != std::end(kOperands)) {
                VERIFY(operands < row.operands.size());
                row.operands[operands++] = {operand->kind, operand->size, kX86Reads,
                                            operand->number};
                row.form = operand->form != Form::Any ? operand->form : row.form;
            } else if (word == "L") {
                row.lockable = true;
            } else if (word == "m") {
                row.operands[0].access = kX86Reads | kX86Writes;
            } else if (word == "x") {
                vexForm = VexForm::Same;
            } else if (word == "h") {
                vexForm = VexForm::ExtraSource;
            } else if (word == "d") {
                vexForm = VexForm::ExtraDestination;
            } else if (word == "l0" || word == "l1" || word == "l2") {
                row.l = word[1] - '0';
            } else if (word == "w0") {
                row.w = 0;
            } else if (word == "no64") {
                row.no64 = true;
            } else if (word == "64") {
                row.only64 = true;
            } else if (word == "np") {
                row.withoutPrefix = true;
            } else if (word == "reg") {
                row.form = Form::Register;
            } else {
                VERIFY(word == "rexb0");
                row.withoutRexB = true;
            }
        }
        unsigned index = 0;
        for (std::string_view name : Split(words[1], '|')) {
            if (name != "-") {
                x86_OpcodeRow one = row;
                if (byReg) {
                    one.reg = index;
                } else if (row.modrm >= 0) {
                    one.modrm += index * step;
                } else {
                    one.opcode += index * step;
                }
                AddByW(one, name, vexForm);
            }
            index++;
        }
    }

    void AddByW(x86_OpcodeRow row, std::string_view name, VexForm vexForm) {
        const size_t open = name.find('[');
        if (open == name.npos) {
            Add(row, std::string(name), vexForm);
            return;
        }
        const size_t slash = name.find('/', open);
        const size_t close = name.find(']', open);
        VERIFY(slash < close && close != name.npos);
        const std::string start(name.substr(0, open));
        const std::string end(name.substr(close + 1));
        row.w = 0;
        Add(row, start + std::string(name.substr(open + 1, slash - open - 1)) + end, vexForm);
        row.w = 1;
        Add(row, start + std::string(name.substr(slash + 1, close - slash - 1)) + end, vexForm);
    }

    void Add(x86_OpcodeRow row, const std::string& name, VexForm vexForm) {
        SetScalarSize(&row, name);
        row.opcodeId = Intern(name);
        if (vexForm == VexForm::None) {
            _table.rows.push_back(row);
            return;
        }
        x86_OpcodeRow vex = row;
        if (row.map >= kX86Map0F && row.map <= kX86Map0F3A) {
            if (vexForm != VexForm::Same) {
                row.operands[0].access = kX86Reads | kX86Writes;
            }
            vex.map = row.map - kX86Map0F + kX86MapVex0F;
        }
        _table.rows.push_back(row);
        if (vexForm != VexForm::Same) {
            VERIFY(vex.operands[3].kind == Kind::None);
            const size_t place = vexForm == VexForm::ExtraSource ? 1 : 0;
            std::shift_right(vex.operands.begin() + place, vex.operands.end(), 1);
            vex.operands[place] = {Kind::VectorVvvv, Size::Vector, kX86Reads, 0};
        }
        vex.opcodeId = Intern("V" + name);
        _table.rows.push_back(vex);
    }

    // In memory, the operand of a scalar instruction is one element. The letters before a 2 name
    // the source of a conversion.
    static void SetScalarSize(x86_OpcodeRow* row, std::string_view name) {
        const std::string_view source = name.substr(0, name.find('2'));
        const bool packed = name.starts_with('P') || name.starts_with("VP");
        const Size size = packed                   ? Size::Vector
                          : source.ends_with("SS") ? Size::Dword
                          : source.ends_with("SD") ? Size::Qword
                                                   : Size::Vector;
        for (x86_Operand& operand : row->operands) {
            if (operand.kind == Kind::VectorRm && operand.size == Size::Vector) {
                operand.size = size;
            }
        }
    }

    void AddEvexRows() {
        const size_t count = _table.rows.size();
        for (size_t i = 0; i < count; i++) {
            x86_OpcodeRow row = _table.rows[i];
            const bool vector = row.Has(Kind::Vector) || row.Has(Kind::VectorRm);
            if (row.map > kX86MapVex0F3A || !vector || row.Has(Kind::VectorImmediate) ||
                _noEvex.contains(_table.names[row.opcodeId])) {
                continue;
            }
            // Shifts by an immediate may have their source in memory here.
            if (row.operands[0].kind == Kind::VectorVvvv) {
                row.form = Form::Any;
            }
            row.map = row.map - kX86MapVex0F + kX86MapEvex0F;
            _table.rows.push_back(row);
        }
    }

    void SetAccess(x86_OpcodeRow* row) const {
        const std::string& name = _table.names[row->opcodeId];
        const bool exchanges = name == "XCHG" || name == "XADD";
        const bool isWideMultiply = name == "IMUL" && row->operands[1].kind == Kind::None;
        if (_reads.contains(name) || isWideMultiply) {
            row->lockable = false;
            return;
        }
        if (exchanges || row->lockable || _changes.contains(name)) {
            row->operands[0].access = kX86Reads | kX86Writes;
        } else if (row->operands[0].access == kX86Reads) {
            row->operands[0].access = kX86Writes;
        }
        if (exchanges) {
            row->operands[1].access = kX86Reads | kX86Writes;
        }
    }

    void SetW(x86_OpcodeRow* row) const {
        const bool isEvex = row->map >= kX86MapEvex0F && row->map <= kX86MapEvex0F3A;
        const bool isVex = row->map <= kX86MapVex0F3A;
        if (row->w >= 0 || (!isEvex && !isVex)) {
            return;
        }
        const std::string_view name = _table.names[row->opcodeId];
        if (const auto w = _evexW.find(name); isEvex && w != _evexW.end()) {
            row->w = w->second;
        } else if (const auto w = _w.find(name); w != _w.end()) {
            row->w = w->second;
        } else if (isEvex && !name.starts_with("VP") && !row->DependsOnW()) {
            const std::string_view source = name.substr(0, name.find('2'));
            const bool isSingle = source.ends_with("PS") || source.ends_with("SS");
            const bool isDouble = source.ends_with("PD") || source.ends_with("SD");
            row->w = isSingle ? 0 : isDouble ? 1 : -1;
        }
    }

    uint16_t Intern(const std::string& name) {
        const auto [place, isNew] = _ids.emplace(name, 0);
        if (isNew) {
            while (_nextId < _table.names.size() && !_table.names[_nextId].empty()) {
                _nextId++;
            }
            _table.names.resize(std::max<size_t>(_table.names.size(), _nextId + 1));
            _table.names[_nextId] = name;
            place->second = _nextId;
        }
        return place->second;
    }

    void Sort() {
        std::ranges::stable_sort(
            _table.rows, {}, [](const x86_OpcodeRow& row) { return row.map << 8 | row.opcode; });
        for (size_t i = 0; i < _table.rows.size(); i++) {
            const x86_OpcodeRow& row = _table.rows[i];
            x86_OpcodeTable::Place& place = _table.places[row.map][row.opcode];
            if (place.count++ == 0) {
                place.first = i;
            }
            place.hasModrm |= row.HasModrm();
        }
    }

    x86_OpcodeTable _table;
    std::map<std::string, uint16_t, std::less<>> _ids;
    std::set<std::string, std::less<>> _reads;
    std::set<std::string, std::less<>> _changes;
    std::set<std::string, std::less<>> _noEvex;
    std::map<std::string, x86_Effects, std::less<>> _effects;
    std::map<std::string, bool, std::less<>> _w;
    std::map<std::string, bool, std::less<>> _evexW;
    size_t _nextId = 1;
    uint8_t _map = kX86MapOneByte;
};

}  // namespace

bool x86_OpcodeRow::Has(x86_OperandKind kind) const {
    return std::ranges::find(operands, kind, &x86_Operand::kind) != operands.end();
}

bool x86_OpcodeRow::HasModrm() const {
    return reg >= 0 || modrm >= 0 || form != Form::Any ||
           std::ranges::any_of(operands, [](const x86_Operand& operand) {
               return operand.kind >= Kind::General && operand.kind <= Kind::VectorMemory &&
                      operand.kind != Kind::GeneralOpcode;
           });
}

bool x86_OpcodeRow::DependsOnOperandSize() const {
    return std::ranges::any_of(operands, [](const x86_Operand& operand) {
        return operand.size == Size::Operand || operand.size == Size::OperandMax4 ||
               operand.size == Size::Stack || operand.size == Size::FarPointer;
    });
}

bool x86_OpcodeRow::DependsOnW() const {
    return std::ranges::any_of(operands, [](const x86_Operand& operand) {
        return operand.size == Size::Operand || operand.size == Size::Dword64 ||
               operand.size == Size::Pair || operand.size == Size::FarPointer;
    });
}

const x86_OpcodeTable& x86_GetOpcodeTable() {
    static const x86_OpcodeTable table = Builder().Build();
    return table;
}
