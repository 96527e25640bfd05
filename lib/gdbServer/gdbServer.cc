/*
 * Serves the target's side of GDB's remote protocol without doing any input or output itself:
 * Receive takes bytes from the debugger and returns the bytes to send back. ReceiveByte assembles
 * packets and checks their sums, Run carries out one command against _target, and Send frames the
 * reply and keeps it for repetition. After a resume the session counts as running, and the reply
 * to that command comes later from ReportStop. One register table serves the single and joint
 * register commands and the XML description, so its order is part of the protocol.
 */
#include "lib/gdbServer/gdbServer.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "lib/string/str.h"

namespace {

// Equal to the 3ff that Query announces as PacketSize; the two have to change together.
constexpr size_t kMaxCommand = 1023;
// Each byte takes two digits, so 511 bytes make a reply of 1022, within the announced 1023.
constexpr size_t kMaxRead = 511;
// A full piece becomes "O" and 128 digits.
constexpr size_t kConsolePiece = 64;
// Counts the first sending too, for which Send sets _attempts to 1, so a packet is repeated at
// most twice.
constexpr int kMaxAttempts = 3;
constexpr char kInterruptByte = 3;
// Answers a request that is malformed or failed. An empty reply means something else to the
// debugger: that the request isn't supported.
constexpr const char* kError = "E00";

// What a register of the debugger is: a field of GdbRegisters. Places of FXSAVE are byte offsets.
enum class Source { General, InstructionPointer, Flags, Selector, Fx, FxTags };
struct Register {
    const char* name;
    const char* type;
    Source source;
    int place;
    int size;   // what the debugger gets; a selector and the narrow x87 registers are padded
    int width;  // bytes of the field
};

// The debugger's order of the registers against the processor's numbering, by which GdbRegisters
// holds them: RBX comes second but is number 3. The 32-bit names already follow the processor's
// order and need no table.
constexpr int kGeneralOrder64[] = {0, 3, 1, 2, 6, 7, 5, 4, 8, 9, 10, 11, 12, 13, 14, 15};
constexpr const char* kGeneralNames64[] = {"rax", "rbx", "rcx", "rdx", "rsi", "rdi", "rbp", "rsp",
                                           "r8",  "r9",  "r10", "r11", "r12", "r13", "r14", "r15"};
constexpr const char* kGeneralNames32[] = {"eax", "ecx", "edx", "ebx", "esp", "ebp", "esi", "edi"};
constexpr int kFxTags = 4;
constexpr int kFxStack = 32;
constexpr int kFxVectors = 160;

// The position in the result is the register number on the wire, so entries can't be reordered or
// inserted. For 64 bits these are 0 to 15 general, 16 RIP, 17 flags, 18 to 23 selectors, 24 to 31
// x87, 32 to 39 its control registers, 40 to 55 XMM and 56 MXCSR.
std::vector<Register> MakeRegisters(bool is64) {
    std::vector<Register> registers;
    const int word = is64 ? 8 : 4;
    const auto typeOf = [&](int number) {
        // The stack and frame pointers, which have different positions in the two orders.
        const bool isStack = is64 ? number == 6 || number == 7 : number == 4 || number == 5;
        return isStack ? "data_ptr" : is64 ? "int64" : "int32";
    };
    for (int i = 0; i < (is64 ? 16 : 8); i++) {
        registers.push_back({is64 ? kGeneralNames64[i] : kGeneralNames32[i], typeOf(i),
                             Source::General, is64 ? kGeneralOrder64[i] : i, word, word});
    }
    registers.push_back(
        {is64 ? "rip" : "eip", "code_ptr", Source::InstructionPointer, 0, word, word});
    registers.push_back({"eflags", "eflags", Source::Flags, 0, 4, 4});
    // The debugger wants CS first; the numbers are the processor's encoding of segment registers,
    // in which ES is 0.
    constexpr struct {
        const char* name;
        int number;
    } kSelectors[] = {{"cs", 1}, {"ss", 2}, {"ds", 3}, {"es", 0}, {"fs", 4}, {"gs", 5}};
    for (const auto& selector : kSelectors) {
        registers.push_back({selector.name, "int32", Source::Selector, selector.number, 4, 2});
    }
    constexpr const char* kStack[] = {"st0", "st1", "st2", "st3", "st4", "st5", "st6", "st7"};
    for (int i = 0; i < 8; i++) {
        // FXSAVE gives each x87 register 16 bytes, of which 10 hold the value.
        registers.push_back({kStack[i], "i387_ext", Source::Fx, kFxStack + 16 * i, 10, 10});
    }
    constexpr struct {
        const char* name;
        int place;
        int width;
    } kControl[] = {{"fctrl", 0, 2}, {"fstat", 2, 2},  {"ftag", kFxTags, 2}, {"fiseg", 12, 2},
                    {"fioff", 8, 4}, {"foseg", 20, 2}, {"fooff", 16, 4},     {"fop", 6, 2}};
    for (const auto& control : kControl) {
        // All of these go over as 4 bytes, although most fields have 2; the rest is zero. The tag
        // word alone needs conversion and gets a source of its own.
        registers.push_back({control.name, "int",
                             control.place == kFxTags ? Source::FxTags : Source::Fx, control.place,
                             4, control.width});
    }
    constexpr const char* kVectors[] = {"xmm0",  "xmm1",  "xmm2",  "xmm3", "xmm4",  "xmm5",
                                        "xmm6",  "xmm7",  "xmm8",  "xmm9", "xmm10", "xmm11",
                                        "xmm12", "xmm13", "xmm14", "xmm15"};
    for (int i = 0; i < (is64 ? 16 : 8); i++) {
        registers.push_back({kVectors[i], "vec128", Source::Fx, kFxVectors + 16 * i, 16, 16});
    }
    registers.push_back({"mxcsr", "mxcsr", Source::Fx, 24, 4, 4});
    return registers;
}

// Built on first use and kept, so references into the tables stay valid.
const std::vector<Register>& Registers(bool is64) {
    static const std::vector<Register> registers64 = MakeRegisters(true);
    static const std::vector<Register> registers32 = MakeRegisters(false);
    return is64 ? registers64 : registers32;
}

// All registers up to GS go over in one reply; the debugger asks for the others one by one.
size_t CountOfGeneral(bool is64) { return is64 ? 24 : 16; }

std::string ToHex(std::span<const uint8_t> bytes) {
    std::string digits;
    for (uint8_t byte : bytes) {
        digits += Str_AsprintfOrPanic("%02x", byte);
    }
    return digits;
}

// Takes hexadecimal without sign or "0x", and the whole text has to be digits. Empty text and
// values beyond 64 bits give nothing, which is how the callers notice missing arguments.
std::optional<uint64_t> Number(std::string_view digits) {
    uint64_t value = 0;
    const char* end = digits.data() + digits.size();
    const auto [place, error] = std::from_chars(digits.data(), end, value, 16);
    return error == std::errc() && place == end ? std::optional(value) : std::nullopt;
}

// Empty text gives an empty vector, not a failure; an odd count of digits or a bad digit fails.
std::optional<std::vector<uint8_t>> FromHex(std::string_view digits) {
    if (digits.size() % 2 != 0) {
        return {};
    }
    std::vector<uint8_t> bytes;
    for (size_t i = 0; i < digits.size(); i += 2) {
        const auto byte = Number(digits.substr(i, 2));
        if (!byte) {
            return {};
        }
        bytes.push_back(*byte);
    }
    return bytes;
}

// The text before the separator, which is removed with it; all of it if there is none.
std::string_view TakeUntil(std::string_view* text, char separator) {
    // Without a separator find returns npos, which is cut to the size. The rest is then empty, and
    // parsing it as a number fails.
    const size_t end = std::min(text->find(separator), text->size());
    const std::string_view part = text->substr(0, end);
    text->remove_prefix(std::min(end + 1, text->size()));
    return part;
}

// The tags of the x87 registers as FSAVE writes them, two bits each, which debuggers know. FXSAVE
// keeps but a bit that says whether a register has a value, and the registers in the order of the
// stack.
enum FloatTag : uint32_t { FLOAT_VALID = 0, FLOAT_ZERO = 1, FLOAT_SPECIAL = 2, FLOAT_EMPTY = 3 };

// The value is 8 bytes of significand, then the sign and a 15-bit exponent. 1.0 has exponent 3fff
// and the top bit of the significand set, hence FLOAT_VALID; infinities, NaNs, denormals and
// numbers without that top bit are FLOAT_SPECIAL.
FloatTag TagOf(const uint8_t* value) {
    constexpr uint16_t kMaxExponent = 0x7fff;
    uint64_t significand;
    uint16_t exponent;
    std::memcpy(&significand, value, sizeof significand);
    std::memcpy(&exponent, value + sizeof significand, sizeof exponent);
    exponent &= kMaxExponent;
    if (exponent == 0) {
        return significand == 0 ? FLOAT_ZERO : FLOAT_SPECIAL;
    }
    return exponent == kMaxExponent || significand >> 63 == 0 ? FLOAT_SPECIAL : FLOAT_VALID;
}

// Tags go by physical register, values by distance from the top of the stack. With top 7 and only
// bit 7 set in the short tags, register 7 is ST0; if it holds 1.0 its tag is 0 and the other seven
// are 3, which gives 3fff.
uint16_t FullTags(const GdbRegisters& registers) {
    const unsigned top = registers.fx[3] >> 3 & 7;  // in the status word
    uint32_t tags = 0;
    for (unsigned i = 0; i < 8; i++) {
        const uint8_t* const value = registers.fx.data() + kFxStack + 16 * ((i - top) & 7);
        tags |= ((registers.fx[kFxTags] >> i & 1) != 0 ? TagOf(value) : FLOAT_EMPTY) << 2 * i;
    }
    return static_cast<uint16_t>(tags);
}

// The reverse of FullTags, which loses the kind of value: 3fff gives 80 again, and so would any
// other tag than empty for register 7.
uint8_t ShortTags(uint64_t full) {
    uint32_t tags = 0;
    for (unsigned i = 0; i < 8; i++) {
        tags |= uint32_t{(full >> 2 * i & 3) != FLOAT_EMPTY} << i;
    }
    return static_cast<uint8_t>(tags);
}

// In 32-bit code the debugger knows the instruction by its linear address.
std::array<uint8_t, 16> GetRegister(const GdbRegisters& registers, const Register& which,
                                    bool is64) {
    // Starts as zeros, so that fields narrower than what the debugger gets are padded.
    std::array<uint8_t, 16> bytes{};
    uint64_t value = 0;
    switch (which.source) {
        case Source::General:
            value = registers.general[which.place];
            break;
        case Source::InstructionPointer:
            value = registers.rip + (is64 ? 0 : registers.csBase);
            break;
        case Source::Flags:
            value = registers.flags;
            break;
        case Source::Selector:
            value = registers.selectors[which.place];
            break;
        case Source::Fx:
            std::memcpy(bytes.data(), registers.fx.data() + which.place, which.width);
            return bytes;
        case Source::FxTags:
            value = FullTags(registers);
            break;
    }
    // Relies on a little-endian host: the low bytes come first, so copying fewer than 8 truncates
    // the value.
    std::memcpy(bytes.data(), &value, which.width);
    return bytes;
}

void SetRegister(GdbRegisters* registers, const Register& which, bool is64, const uint8_t* bytes) {
    uint64_t value = 0;
    // At most 8 bytes fit in value. The wider registers are all of the Fx kind, which copies from
    // bytes directly.
    std::memcpy(&value, bytes, std::min(which.width, 8));
    switch (which.source) {
        case Source::General:
            registers->general[which.place] = value;
            break;
        case Source::InstructionPointer:
            // Undoes the addition in GetRegister, modulo 2^32: with a base of 10000 the linear
            // address 10100 sets RIP to 100.
            registers->rip = is64 ? value : uint32_t(value - registers->csBase);
            break;
        case Source::Flags:
            registers->flags = value;
            break;
        case Source::Selector:
            registers->selectors[which.place] = value;
            break;
        case Source::Fx:
            std::memcpy(registers->fx.data() + which.place, bytes, which.width);
            break;
        case Source::FxTags:
            registers->fx[kFxTags] = ShortTags(value);
            break;
    }
}

constexpr std::string_view kXmlStart =
    "<?xml version=\"1.0\"?>\n<!DOCTYPE target SYSTEM \"gdb-target.dtd\">\n";

struct Flag {
    const char* name;
    int bit;
};
constexpr Flag kEflags[] = {{"CF", 0},  {"PF", 2},   {"AF", 4},   {"ZF", 6},
                            {"SF", 7},  {"TF", 8},   {"IF", 9},   {"DF", 10},
                            {"OF", 11}, {"NT", 14},  {"RF", 16},  {"VM", 17},
                            {"AC", 18}, {"VIF", 19}, {"VIP", 20}, {"ID", 21}};
constexpr Flag kMxcsr[] = {{"IE", 0},  {"DE", 1},  {"ZE", 2},  {"OE", 3}, {"UE", 4},
                           {"PE", 5},  {"DAZ", 6}, {"IM", 7},  {"DM", 8}, {"ZM", 9},
                           {"OM", 10}, {"UM", 11}, {"PM", 12}, {"FZ", 15}};

// A type whose values debuggers show by the names of the flags that are set.
std::string FlagsType(const char* name, std::span<const Flag> flags) {
    std::string text = Str_AsprintfOrPanic("<flags id=\"%s\" size=\"4\">", name);
    for (const Flag& flag : flags) {
        text += Str_AsprintfOrPanic("<field name=\"%s\" start=\"%d\" end=\"%d\"/>", flag.name,
                                    flag.bit, flag.bit);
    }
    return text + "</flags>\n";
}

// Tells the debugger the layout of the register table. Size and number come from the same entries
// that the register commands use, so the description can't drift away from them.
std::string Description(bool is64) {
    std::string text(kXmlStart);
    text += "<target><architecture>";
    text += is64 ? "i386:x86-64" : "i386";
    text += "</architecture><feature name=\"org.gnu.gdb.i386.core\">\n";
    text += FlagsType("eflags", kEflags);
    const std::vector<Register>& registers = Registers(is64);
    for (size_t i = 0; i < registers.size(); i++) {
        const Register& which = registers[i];
        // The vector registers and MXCSR form a second feature. It starts at the first of them,
        // and its types must be defined before the registers that use them.
        if (std::string_view(which.name) == "xmm0") {
            text +=
                "</feature><feature name=\"org.gnu.gdb.i386.sse\">\n"
                "<vector id=\"v4f\" type=\"ieee_single\" count=\"4\"/>\n"
                "<vector id=\"v4i\" type=\"int32\" count=\"4\"/>\n"
                "<union id=\"vec128\"><field name=\"v4_float\" type=\"v4f\"/>"
                "<field name=\"v4_int32\" type=\"v4i\"/>"
                "<field name=\"uint128\" type=\"uint128\"/></union>\n";
            text += FlagsType("mxcsr", kMxcsr);
        }
        text +=
            Str_AsprintfOrPanic("<reg name=\"%s\" bitsize=\"%d\" type=\"%s\" regnum=\"%zu\"/>\n",
                                which.name, which.size * 8, which.type, i);
    }
    return text + "</feature></target>\n";
}

}  // namespace

// Packets may be split over calls at any byte, since all progress is kept in members. What follows
// a detach or kill in the same input is dropped.
std::string GdbSession::Receive(std::string_view bytes) {
    std::string output;
    for (size_t i = 0; i < bytes.size() && !_isDetached; i++) {
        ReceiveByte(bytes[i], &output);
    }
    return output;
}

// Between packets only a start, a request to repeat and the interrupt byte matter; the debugger's
// '+' falls through without effect. Inside a packet the interrupt byte is ordinary payload.
void GdbSession::ReceiveByte(char byte, std::string* output) {
    switch (_state) {
        case State::Idle:
            if (byte == '$') {
                _command.clear();
                _sum = 0;
                _state = State::Payload;
            } else if (byte == '-' && _attempts < kMaxAttempts) {
                // Sends the stored packet as it is, without running the command again.
                _attempts++;
                *output += _lastPacket;
            } else if (byte == kInterruptByte) {
                // Remembered even while the target is stopped: Resume then passes it on, so an
                // interrupt that arrives just before the target runs isn't lost.
                _wantsInterrupt = true;
                if (_isRunning) {
                    _target.Interrupt();
                }
            }
            break;
        case State::Payload:
        case State::Overflow:
            if (byte == '#') {
                // A command that is too long is answered as a damaged one.
                _sum = _state == State::Overflow ? ~_sum : _sum;
                _state = State::Checksum1;
                break;
            }
            _sum += uint8_t(byte);
            // The sum goes on over the bytes that are dropped. Byte 1024 of a payload is the first
            // that doesn't fit.
            if (_state == State::Payload && _command.size() == kMaxCommand) {
                _state = State::Overflow;
                Log("Debugger buffer filled while receiving command:\n%s\n", _command.c_str());
            } else if (_state == State::Payload) {
                _command += byte;
            }
            break;
        case State::Checksum1:
            _digit = byte;
            _state = State::Checksum2;
            break;
        case State::Checksum2: {
            const char digits[] = {_digit, byte};
            // Back to idle before the command runs, and whether or not the sum is right, so the
            // next '$' starts afresh.
            _state = State::Idle;
            if (Number({digits, 2}) != uint64_t{_sum}) {
                *output += '-';
                Log("Received checksum error from remote debugger!\n");
                break;
            }
            *output += '+';
            Run(_command, output);
            break;
        }
    }
}

// The sum is taken modulo 256 over the payload alone: "OK" is 4f + 4b = 9a and goes out as $OK#9a.
void GdbSession::Send(std::string_view payload, std::string* output) {
    uint8_t sum = 0;
    for (char byte : payload) {
        sum += uint8_t(byte);
    }
    _lastPacket = "$" + std::string(payload) + Str_AsprintfOrPanic("#%02x", sum);
    _attempts = 1;
    *output += _lastPacket;
}

// The stop is recorded in any case, for a later '?', but sent only if the target was resumed,
// because the debugger expects one stop reply for each resume. The thread that stopped also
// becomes the one that register and memory commands use.
std::string GdbSession::ReportStop(GdbStop reason, int thread, uint64_t watchAddress) {
    _stop = reason;
    _thread = thread;
    _watchAddress = watchAddress;
    // Only a stop caused by the interrupt fulfils the request; after another kind it stays pending
    // for the next Resume.
    _wantsInterrupt &= reason != GdbStop::Interrupt;
    std::string output;
    if (std::exchange(_isRunning, false)) {
        Send(StopReply(), &output);
    }
    return output;
}

// Every piece is a packet of its own; empty text sends nothing.
std::string GdbSession::Print(std::string_view text) {
    std::string output;
    for (size_t place = 0; place < text.size(); place += kConsolePiece) {
        const std::string_view piece = text.substr(place, kConsolePiece);
        Send("O" + ToHex({reinterpret_cast<const uint8_t*>(piece.data()), piece.size()}), &output);
    }
    return output;
}

std::string GdbSession::StopReply() const {
    // The digits are a signal number: 2, SIGINT, for an interrupt and 5, SIGTRAP, for the rest. A
    // watchpoint on thread 1 at 1000 gives "T05thread:1;watch:1000;".
    std::string reply = Str_AsprintfOrPanic(
        "T0%cthread:%x;", _stop == GdbStop::Interrupt ? '2' : '5', unsigned(_thread));
    if (_stop == GdbStop::Watchpoint) {
        reply += Str_AsprintfOrPanic("watch:%lx;", _watchAddress);
    }
    return reply;
}

// Commands that it doesn't know leave the reply empty, which tells the debugger that they aren't
// supported.
void GdbSession::Run(std::string_view command, std::string* output) {
    const char name = command.empty() ? 0 : command[0];
    const std::string_view arguments = command.substr(std::min<size_t>(1, command.size()));
    std::string reply;
    // The registers of a running target are its own, and a step would never end.
    if (_isRunning && name != 'D' && name != 'k') {
        return Send(kError, output);
    }
    switch (name) {
        case '?':
            reply = StopReply();
            break;
        case 'g':
            reply = ReadAllRegisters();
            break;
        case 'G':
            reply = WriteAllRegisters(arguments);
            break;
        case 'p':
            reply = ReadRegister(arguments);
            break;
        case 'P':
            reply = WriteRegister(arguments);
            break;
        case 'm':
            reply = ReadMemory(arguments);
            break;
        case 'M':
            reply = WriteMemory(arguments);
            break;
        case 'Z':
        case 'z':
            reply = ChangeBreakpoint(command);
            break;
        case 'H':
            reply = SelectThread(arguments);
            break;
        case 'T':
            reply = "OK";
            break;
        case 'q':
            reply = Query(arguments, output);
            break;
        case 'c':
        case 's':
            if (Resume(name == 's' ? GdbResume::Step : GdbResume::Continue, arguments)) {
                // No reply yet: the debugger waits for the one that ReportStop sends.
                return;
            }
            reply = kError;
            break;
        case 'D':
        case 'k':
            // Answered first, then the breakpoints go before the target continues, as nobody would
            // handle a hit any more. Both commands end the session.
            Send("OK", output);
            _target.RemoveAllBreakpoints();
            if (name == 'k') {
                _target.PowerOff();
            }
            _isDetached = true;
            _target.Resume(GdbResume::Continue, _thread);
            return;
        default:
            break;
    }
    Send(reply, output);
}

bool GdbSession::Resume(GdbResume how, std::string_view address) {
    // The thread chosen with Hc, or the current one if that choice was "any".
    const int thread = _stepThread != 0 ? _stepThread : _thread;
    if (!address.empty()) {
        const auto value = Number(address);
        if (!value) {
            return false;
        }
        // Reads the whole set and writes it back, so that only the instruction pointer changes.
        GdbRegisters registers = _target.ReadRegisters(thread);
        registers.rip = _is64 ? *value : uint32_t(*value - registers.csBase);
        _target.WriteRegisters(thread, registers);
    }
    // Set before the target is told to go, because ReportStop sends nothing while this is false.
    _isRunning = true;
    _target.Resume(how, thread);
    if (_wantsInterrupt) {
        _target.Interrupt();
    }
    return true;
}

// Covers only the first part of the table, up to GS; for 64 bits these are 164 bytes, or 328
// digits.
std::string GdbSession::ReadAllRegisters() const {
    const GdbRegisters registers = _target.ReadRegisters(_thread);
    std::string reply;
    for (const Register& which : std::span(Registers(_is64)).first(CountOfGeneral(_is64))) {
        const auto bytes = GetRegister(registers, which, _is64);
        reply += ToHex(std::span(bytes).first(which.size));
    }
    return reply;
}

std::string GdbSession::WriteAllRegisters(std::string_view digits) {
    const auto bytes = FromHex(digits);
    GdbRegisters registers = _target.ReadRegisters(_thread);
    size_t place = 0;
    for (const Register& which : std::span(Registers(_is64)).first(CountOfGeneral(_is64))) {
        // Too few bytes refuse the whole command. Until then only the local copy has changed, so
        // the target never gets half of the registers; surplus bytes are ignored.
        if (!bytes || place + which.size > bytes->size()) {
            return kError;
        }
        SetRegister(&registers, which, _is64, bytes->data() + place);
        place += which.size;
    }
    _target.WriteRegisters(_thread, registers);
    return "OK";
}

std::string GdbSession::ReadRegister(std::string_view number) const {
    const auto index = Number(number);
    if (!index || *index >= Registers(_is64).size()) {
        return kError;
    }
    const Register& which = Registers(_is64)[*index];
    const auto bytes = GetRegister(_target.ReadRegisters(_thread), which, _is64);
    return ToHex(std::span(bytes).first(which.size));
}

std::string GdbSession::WriteRegister(std::string_view arguments) {
    const auto index = Number(TakeUntil(&arguments, '='));
    const auto bytes = FromHex(arguments);
    // The index is checked before it is used to look up the size, and SetRegister needs at least
    // that many bytes.
    if (!index || *index >= Registers(_is64).size() || !bytes ||
        bytes->size() < size_t(Registers(_is64)[*index].size)) {
        return kError;
    }
    GdbRegisters registers = _target.ReadRegisters(_thread);
    SetRegister(&registers, Registers(_is64)[*index], _is64, bytes->data());
    _target.WriteRegisters(_thread, registers);
    return "OK";
}

std::string GdbSession::ReadMemory(std::string_view arguments) const {
    const auto address = Number(TakeUntil(&arguments, ','));
    const auto length = Number(arguments);
    if (!address || !length) {
        return kError;
    }
    // The debugger may ask for more than fits; a shorter reply is allowed, and it asks again for
    // the rest.
    std::vector<uint8_t> bytes(std::min<uint64_t>(*length, kMaxRead));
    // The target returns how many bytes it could read, so a range that ends in unreadable memory
    // yields its beginning. Only a read of nothing is an error.
    bytes.resize(_target.ReadMemory(_thread, *address, bytes));
    return bytes.empty() ? kError : ToHex(bytes);
}

std::string GdbSession::WriteMemory(std::string_view arguments) {
    const auto address = Number(TakeUntil(&arguments, ','));
    const auto length = Number(TakeUntil(&arguments, ':'));
    const auto bytes = FromHex(arguments);
    // The announced length must match the data exactly, and the target must write all of it; a
    // partial write is answered as an error.
    const bool isWhole = address && length && bytes && bytes->size() == *length;
    return isWhole && _target.WriteMemory(_thread, *address, *bytes) == *length ? "OK" : kError;
}

// Gets the command with its letter, unlike the others, since the case of the letter tells adding
// from removing.
std::string GdbSession::ChangeBreakpoint(std::string_view command) {
    const bool adds = command[0] == 'Z';
    command.remove_prefix(1);
    const auto type = Number(TakeUntil(&command, ','));
    const auto address = Number(TakeUntil(&command, ','));
    const auto length = Number(command);
    if (!type || !address || !length) {
        return kError;
    }
    GdbBreakpoint kind;
    switch (*type) {
        case 0:
        case 1:
            // Software and hardware breakpoints are treated alike.
            kind = GdbBreakpoint::Execute;
            break;
        case 2:
            kind = GdbBreakpoint::Write;
            break;
        case 4:
            kind = GdbBreakpoint::Access;
            break;
        default:
            // Type 3, a watchpoint for reads alone, ends up here and is reported as unsupported
            // rather than failed.
            return "";
    }
    const bool isData = kind != GdbBreakpoint::Execute;
    // An execution breakpoint has length 1; data may have 1, 2, 4 or 8 bytes.
    if (*length != 1 && !(isData && (*length == 2 || *length == 4 || *length == 8))) {
        return kError;
    }
    const bool done = adds ? _target.AddBreakpoint(_thread, kind, *address, *length)
                           : _target.RemoveBreakpoint(kind, *address, *length);
    return done ? "OK" : kError;
}

// 0 means any thread, and so does -1, all of them, for what continues: then the debugger expects a
// step of the thread that it is looking at. It remembers its choices, and doesn't repeat them after
// a stop.
std::string GdbSession::SelectThread(std::string_view arguments) {
    const char use = arguments.empty() ? 0 : arguments[0];
    if (use != 'c' && use != 'g') {
        return kError;
    }
    arguments.remove_prefix(1);
    // Number takes no sign, so -1 has to be replaced first. For 'g' it stays an error.
    if (use == 'c' && arguments == "-1") {
        arguments = "0";
    }
    const auto thread = Number(arguments);
    if (!thread || *thread > uint64_t(_target.ThreadCount())) {
        return kError;
    }
    if (use == 'c') {
        // A 0 is stored here and makes Resume fall back on the current thread, while for 'g' a 0
        // leaves the choice as it was.
        _stepThread = *thread;
    } else if (*thread != 0) {
        _thread = *thread;
    }
    return "OK";
}

std::string GdbSession::Query(std::string_view command, std::string* output) {
    constexpr std::string_view kFeatures = "Xfer:features:read:target.xml:";
    constexpr std::string_view kMonitor = "Rcmd,";
    // Compared by prefix, because the debugger appends its own features to the request.
    if (command.starts_with("Supported")) {
        return _describes ? "PacketSize=3ff;qXfer:features:read+" : "PacketSize=3ff";
    }
    if (_describes && command.starts_with(kFeatures)) {
        return Features(command.substr(kFeatures.size()));
    }
    if (command == "C") {
        return Str_AsprintfOrPanic("QC%x", unsigned(_thread));
    }
    if (command.starts_with("Attached")) {
        return "1";  // so that a debugger that ends leaves the target running
    }
    if (command == "fThreadInfo" || command == "sThreadInfo") {
        // The first request starts the list over, and the following ones go on from the last
        // thread listed, until "l" ends it.
        _listedThreads = command[0] == 'f' ? 0 : _listedThreads;
        std::string reply;
        // An entry has at most 9 characters, a separator and 8 digits. The last one is added at a
        // length of 1014 or less, so the reply stays within 1023.
        while (_listedThreads < _target.ThreadCount() && reply.size() < kMaxCommand - 8) {
            reply +=
                Str_AsprintfOrPanic("%c%x", reply.empty() ? 'm' : ',', unsigned(++_listedThreads));
        }
        return reply.empty() ? "l" : reply;
    }
    if (command.starts_with("P")) {
        return ThreadInformation(command.substr(1));
    }
    if (command.starts_with(kMonitor)) {
        // The text of a monitor command comes in hex. Its output goes out as console packets ahead
        // of the final OK.
        const auto text = FromHex(command.substr(kMonitor.size()));
        if (!text) {
            return kError;
        }
        *output += Print(_target.Monitor(_thread, std::string(text->begin(), text->end())));
        return "OK";
    }
    return "";
}

std::string GdbSession::Features(std::string_view arguments) const {
    const auto offset = Number(TakeUntil(&arguments, ','));
    const auto length = Number(arguments);
    const std::string text = Description(_is64);
    // An offset equal to the size is valid and gives an empty last piece.
    if (!offset || !length || *offset > text.size()) {
        return kError;
    }
    // One character of the packet is left for the prefix: "m" says that more follows, "l" that
    // this is the end.
    const std::string piece = text.substr(*offset, std::min<uint64_t>(*length, kMaxCommand - 1));
    return (*offset + piece.size() < text.size() ? "m" : "l") + piece;
}

// The request has the fields that are wanted, in 8 digits, and the thread.
std::string GdbSession::ThreadInformation(std::string_view arguments) const {
    constexpr size_t kModeDigits = 8;
    enum Field : unsigned { FIELD_NUMBER = 1, FIELD_EXISTS = 2, FIELD_NAME = 8 };

    const auto mode = Number(arguments.substr(0, kModeDigits));
    arguments.remove_prefix(std::min(arguments.size(), kModeDigits));
    arguments.remove_prefix(arguments.starts_with(',') ? 1 : 0);
    const auto thread = Number(arguments);
    // Threads are numbered from 1 to ThreadCount, so 0 names none here.
    if (!mode || !thread || *thread == 0 || *thread > uint64_t(_target.ThreadCount())) {
        return "";
    }
    // Only the fields that can be answered are repeated in the reply, so that its mask matches
    // what follows.
    const auto fields = unsigned(*mode) & (FIELD_NUMBER | FIELD_EXISTS | FIELD_NAME);
    std::string reply = Str_AsprintfOrPanic("QP%08x%016lx", fields, *thread);
    const auto add = [&](Field field, const std::string& text) {
        if ((fields & field) != 0) {
            // Each field is its tag in 8 digits, its length in 2 and the text: FIELD_EXISTS gives
            // 00000002, 02 and 01.
            reply += Str_AsprintfOrPanic("%08x%02zx", field, text.size()) + text;
        }
    };
    std::array<uint8_t, sizeof *thread> number;
    std::memcpy(number.data(), &*thread, number.size());
    add(FIELD_NUMBER, ToHex(number));
    add(FIELD_EXISTS, "01");
    // Cut to 255 characters, the most that a length of two digits can express.
    add(FIELD_NAME, _target.ThreadName(int(*thread)).substr(0, UINT8_MAX));
    return reply;
}
