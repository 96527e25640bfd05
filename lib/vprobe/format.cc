// The printf of the probe language, and its dates.
#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdio>

#include "lib/vprobe/builtins.h"
#include "lib/vprobe/exec.h"

namespace {

// Keeps what fits, and counts all.
class Output {
  public:
    Output(char* buffer, size_t size) : _buffer(buffer), _size(size) {}

    void Add(std::string_view text) {
        if (_length < _size) {
            text.copy(_buffer + _length, _size - _length);
        }
        _length += text.size();
    }
    void Fill(char character, size_t count) {
        if (_length < _size) {
            std::fill_n(_buffer + _length, std::min(count, _size - _length), character);
        }
        _length += count;
    }
    size_t End() {
        if (_size != 0) {
            _buffer[std::min(_length, _size - 1)] = '\0';
        }
        return _length;
    }

  private:
    char* _buffer;
    size_t _size;
    size_t _length = 0;
};

struct Specification {
    bool alternate = false;
    bool left = false;
    bool isSigned = false;
    bool hasPrecision = false;
    char pad = ' ';
    size_t width = 0;
    size_t precision = 0;
};

// Far more than any buffer holds, and far from overflowing.
constexpr size_t kMostWidth = 1 << 20;

class Formatter {
  public:
    Formatter(Output* output, std::string_view format, std::span<const uint64_t> values)
        : _output(*output), _format(format), _values(values) {}

    void Run() {
        while (!_format.empty()) {
            const size_t percent = std::min(_format.find('%'), _format.size());
            _output.Add(_format.substr(0, percent));
            _format.remove_prefix(percent);
            if (!_format.empty()) {
                _format.remove_prefix(1);
                Convert(ReadSpecification());
            }
        }
    }

  private:
    uint64_t NextValue() {
        if (_values.empty()) {
            return 0;
        }
        const uint64_t value = _values.front();
        _values = _values.subspan(1);
        return value;
    }

    size_t ReadNumber() {
        size_t number = 0;
        for (; !_format.empty() && _format[0] >= '0' && _format[0] <= '9';
             _format.remove_prefix(1)) {
            number = std::min(number * 10 + static_cast<size_t>(_format[0] - '0'), kMostWidth);
        }
        return number;
    }

    Specification ReadSpecification() {
        Specification specification;
        for (; !_format.empty(); _format.remove_prefix(1)) {
            while (!_format.empty() && _format[0] >= (specification.hasPrecision ? '0' : '1') &&
                   _format[0] <= '9') {
                (specification.hasPrecision ? specification.precision : specification.width) =
                    ReadNumber();
            }
            switch (_format.empty() ? '\0' : _format[0]) {
                case '#':
                    specification.alternate = true;
                    break;
                case '-':
                    specification.left = true;
                    break;
                case '+':
                    specification.isSigned = true;
                    break;
                case '0':
                    specification.pad = '0';
                    break;
                case '.':
                    specification.hasPrecision = true;
                    break;
                case '*':
                    ReadStar(&specification);
                    break;
                case 'l':
                case 'L':
                    break;
                default:
                    return specification;
            }
        }
        return specification;
    }

    void ReadStar(Specification* specification) {
        const auto value = static_cast<int64_t>(NextValue());
        const uint64_t magnitude = value < 0 ? -static_cast<uint64_t>(value) : value;
        if (specification->hasPrecision) {
            specification->precision = std::min(magnitude, kMostWidth);
        } else {
            specification->left |= value < 0;
            specification->width = std::min(magnitude, kMostWidth);
        }
    }

    void AddField(const Specification& specification, std::string_view text) {
        const size_t padding =
            specification.width > text.size() ? specification.width - text.size() : 0;
        if (!specification.left) {
            _output.Fill(specification.pad, padding);
        }
        _output.Add(text);
        if (specification.left) {
            _output.Fill(specification.pad, padding);
        }
    }

    void AddNumber(const Specification& specification, int base, bool isSigned) {
        const uint64_t value = NextValue();
        const bool isNegative = isSigned && static_cast<int64_t>(value) < 0;
        char text[32];
        char* end = text;
        if (isNegative) {
            *end++ = '-';
        }
        if (specification.alternate && base != 10) {
            *end++ = '0';
            if (base == 16) {
                *end++ = 'x';
            }
        }
        end = std::to_chars(end, std::end(text), isNegative ? -value : value, base).ptr;
        AddField(specification, {text, end});
    }

    void AddString(const Specification& specification) {
        std::string_view text = "(null)";
        if (!_values.empty()) {
            text = VpResolveString(NextValue(), "sprintf");
        }
        if (specification.hasPrecision) {
            text = text.substr(0, specification.precision);
        }
        AddField(specification, text);
    }

    void Convert(const Specification& specification) {
        if (_format.empty()) {
            _output.Add("%");
            return;
        }
        const char conversion = _format[0];
        _format.remove_prefix(1);
        switch (conversion) {
            case 'd':
                AddNumber(specification, 10, true);
                break;
            case 'u':
                AddNumber(specification, 10, false);
                break;
            case 'n':
            case 'r':
                AddNumber(specification, 10, specification.isSigned);
                break;
            case 'o':
                AddNumber(specification, 8, false);
                break;
            case 'x':
            case 'X':
            case 'p':
                AddNumber(specification, 16, false);
                break;
            case 'z':
                AddNumber(specification, 16, specification.isSigned);
                break;
            case 's':
                AddString(specification);
                break;
            case 'c': {
                const auto character = static_cast<char>(NextValue());
                if (character != '\0') {
                    AddField(specification, {&character, 1});
                }
                break;
            }
            case '%':
                _output.Add("%");
                break;
            default: {
                const char text[] = {'%', conversion};
                _output.Add({text, sizeof text});
            }
        }
    }

    Output& _output;
    std::string_view _format;
    std::span<const uint64_t> _values;
};

}  // namespace

size_t VpFormat(char* buffer, size_t size, std::string_view format,
                std::span<const uint64_t> values) {
    Output output(buffer, size);
    Formatter(&output, format, values).Run();
    return output.End();
}

std::string VpTimeText(uint64_t timeUs) {
    namespace chrono = std::chrono;
    const auto time = chrono::milliseconds(timeUs / 1000);
    const auto day = chrono::floor<chrono::days>(time);
    const chrono::year_month_day date{chrono::sys_days(day)};
    const chrono::hh_mm_ss clock(time - day);
    char text[64];
    snprintf(text, sizeof text, "%4d-%02u-%02uT%02ld:%02ld:%02ld.%03ldZ",
             static_cast<int>(date.year()), static_cast<unsigned>(date.month()),
             static_cast<unsigned>(date.day()), static_cast<long>(clock.hours().count()),
             static_cast<long>(clock.minutes().count()), static_cast<long>(clock.seconds().count()),
             static_cast<long>(clock.subseconds().count()));
    return text;
}
