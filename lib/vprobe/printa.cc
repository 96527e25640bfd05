// Prints aggregates.
#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstring>
#include <optional>
#include <span>
#include <tuple>

#include "lib/string/str.h"
#include "lib/vprobe/aggregate.h"
#include "lib/vprobe/stackText.h"

namespace {

constexpr size_t kMaxItems = 50;
constexpr size_t kMaxWidth = 80;
constexpr size_t kStackWidth = 32;
// The length of "100.0%", the longest percentage.
constexpr size_t kPercentWidth = 6;
// Names of symbols take long to find: then the rest of the table goes without.
constexpr auto kSymbolTime = std::chrono::seconds(3);

enum class Source { IntegerKey, StringKey, Maximum, Minimum, Average, Count, Percent, Text };

// One piece of a line: a column, or a text between columns. The parser fills the list once, and
// the header and the rows are all built from it, so that they line up.
struct Item {
    Source source = Source::Text;
    int key = 0;  // among those of its kind
    bool leftValue = false;
    // Apart from leftValue because integer keys have their label on the left but their value on
    // the right.
    bool leftLabel = false;
    bool zeros = false;
    // Holds until the format gives a width or =. While it is set, VpAggrPrinta raises `width` to
    // the greatest need among the rows shown.
    bool automaticWidth = false;
    size_t width = 0;
    char conversion = 0;
    std::string text{};
    // Only AddRemaining sets this: columns named in a format are parted by the format's own text.
    bool blankBehind = false;

    bool IsString() const { return source == Source::StringKey; }
};

using Entry = std::pair<const std::string, VpTotals>;

// ---- The format --------------------------------------------------------------------------------

struct Columns {
    const VpAggr& aggregate;
    uint64_t flags;

    // Columns are numbered through the integer keys, the string keys and then the five totals.
    // With two integer keys and one string key there are 8: 0 and 1, then 2, then 3 to 7. Get
    // doesn't check its argument, which must be from 0 to Count() - 1.
    int Count() const { return aggregate.integerKeys + aggregate.stringKeys + 5; }
    Item Get(int column) const {
        if (column < aggregate.integerKeys) {
            return {.source = Source::IntegerKey,
                    .key = column,
                    .leftLabel = true,
                    .automaticWidth = true,
                    .conversion = 'x'};
        }
        column -= aggregate.integerKeys;
        if (column < aggregate.stringKeys) {
            return {.source = Source::StringKey,
                    .key = column,
                    .leftValue = true,
                    .leftLabel = true,
                    .automaticWidth = true,
                    .conversion = (flags & VP_PRINTA_STACKS) != 0 ? 't' : 's'};
        }
        column -= aggregate.stringKeys;
        // Must keep the order of kNames in ReadSelector, which counts from the first total.
        constexpr Source kTotals[] = {Source::Average, Source::Count, Source::Minimum,
                                      Source::Maximum, Source::Percent};
        return {.source = kTotals[column], .automaticWidth = true, .conversion = 'u'};
    }
};

class FormatParser {
  public:
    FormatParser(const Columns& columns, std::string_view format)
        : _columns(columns), _rest(format) {}

    // Null, or what is wrong.
    const char* Parse(bool onlyOnes, std::vector<Item>* items) {
        // Noted now, since the loop uses up _rest.
        const bool isEmpty = _rest.empty();
        int nextColumn = 0;
        bool selecting = false;
        while (!_rest.empty()) {
            if (_rest[0] != '%' || _rest.starts_with("%%")) {
                ReadText(items);
                continue;
            }
            // The first selector ends the numbering in order for good, while specifications before
            // it keep their columns. From then on one without a selector gets -1 and fails the
            // check below.
            const std::optional<int> selected = ReadSelector();
            selecting |= selected.has_value();
            const int column = selecting ? selected.value_or(-1) : nextColumn++;
            if (column < 0 || column >= _columns.Count()) {
                return selecting ? "invalid field selector in specifier."
                                 : "extra conversion specifiers.";
            }
            // ReadSelector has already taken the % along with the selector.
            if (!selecting) {
                _rest.remove_prefix(1);
            }
            Item item = _columns.Get(column);
            if (const char* const error = ReadSpecification(&item)) {
                return error;
            }
            items->push_back(item);
        }
        // Without selectors the format shapes only the first columns and the others follow in
        // their default form, so an empty format prints them all. If it is empty and each sample
        // was 1, avg, min and max would tell nothing and are left out.
        if (!selecting) {
            AddRemaining(nextColumn, isEmpty && onlyOnes, items);
        }
        // Items past the fiftieth are dropped without an error.
        items->resize(std::min(items->size(), kMaxItems));
        return nullptr;
    }

  private:
    void ReadText(std::vector<Item>* items) {
        Item item;
        while (!_rest.empty() && (_rest[0] != '%' || _rest.starts_with("%%"))) {
            item.text += _rest[0];
            // A % that gets here is the first of two: one was kept, and both are taken off.
            _rest.remove_prefix(_rest[0] == '%' ? 2 : 1);
        }
        items->push_back(item);
    }

    // The column behind "%N$" and its like, -1 for one that doesn't exist. Nothing, with nothing
    // read, for an ordinary specification.
    std::optional<int> ReadSelector() {
        // The longest selector, "%count$", has its $ at index 6, so 8 characters are enough. The $
        // may belong to something later: "%d%max$" gives the name "d%max", which is unknown, and
        // %d then counts as an ordinary specification.
        const size_t end = _rest.substr(0, 8).find('$');
        if (end == std::string_view::npos) {
            return {};
        }
        const std::string_view name = _rest.substr(1, end - 1);
        int column = -1;
        if (name.size() == 1 || name.size() == 2) {
            const auto [last, error] =
                std::from_chars(name.data(), name.data() + name.size(), column);
            // The whole name must be a number: of "%5d$" the parse stops at the d, so this is no
            // selector.
            if (error != std::errc() || last != name.data() + name.size() || column < 0) {
                return {};
            }
        } else {
            constexpr std::string_view kNames[] = {"avg", "count", "min", "max", "pct"};
            const auto found = std::ranges::find(kNames, name);
            if (found == std::end(kNames)) {
                return {};
            }
            column = _columns.Count() - 5 + static_cast<int>(found - kNames);
        }
        // A number may still lie past the last column; Parse refuses it.
        _rest.remove_prefix(end + 1);
        return column;
    }

    const char* ReadSpecification(Item* item) {
        // Leading zeros are all taken as flags, so "03" means zeros and width 3, while the 0 in
        // "10" belongs to the width.
        for (; !_rest.empty() && (_rest[0] == '-' || _rest[0] == '0'); _rest.remove_prefix(1)) {
            if (_rest[0] == '-') {
                item->leftValue = item->leftLabel = true;
            } else {
                item->zeros = true;
            }
        }
        // With = the width stays 0, so that each value takes its own length.
        if (_rest.starts_with('=')) {
            item->automaticWidth = false;
            _rest.remove_prefix(1);
        } else {
            for (; !_rest.empty() && _rest[0] >= '0' && _rest[0] <= '9'; _rest.remove_prefix(1)) {
                item->automaticWidth = false;
                // Cut at each digit, so that many digits can't overflow: 100 goes 1, 10, 80.
                item->width =
                    std::min(item->width * 10 + static_cast<size_t>(_rest[0] - '0'), kMaxWidth);
            }
        }
        if (_rest.empty()) {
            return "invalid format specifier.";
        }
        item->conversion = _rest[0];
        _rest.remove_prefix(1);
        if (std::string_view("duxXst").find(item->conversion) == std::string_view::npos) {
            return "invalid flag in conversion specifier.";
        }
        // Strings take s and t, numbers the other four. For pct any of those four passes, but its
        // text doesn't depend on which.
        const bool isForStrings = item->conversion == 's' || item->conversion == 't';
        return isForStrings == item->IsString() ? nullptr
                                                : "type mismatch in conversion specifier.";
    }

    void AddRemaining(int column, bool withoutRange, std::vector<Item>* items) {
        for (; column < _columns.Count(); column++) {
            Item item = _columns.Get(column);
            if (withoutRange && (item.source == Source::Average || item.source == Source::Minimum ||
                                 item.source == Source::Maximum)) {
                continue;
            }
            // pct is the last column and is never left out, so it alone has no blank behind it.
            item.blankBehind = column + 1 < _columns.Count();
            items->push_back(item);
        }
    }

    const Columns& _columns;
    std::string_view _rest;
};

// ---- Rows --------------------------------------------------------------------------------------

std::string Padded(std::string text, size_t width, bool left) {
    // A text longer than the width stays whole and pushes the rest of its line to the right.
    if (text.size() < width) {
        text.insert(left ? text.size() : 0, width - text.size(), ' ');
    }
    return text;
}

// The integers of a key come first, and the last one first of all; the strings likewise.
uint64_t IntegerKey(const VpAggr& aggregate, const std::string& key, int index) {
    uint64_t value = 0;
    // With two integer keys, key 0 lies in bytes 8 to 15 and key 1 in 0 to 7. The value is copied
    // because the bytes need not be aligned for a uint64_t.
    memcpy(&value,
           key.data() + sizeof value * static_cast<size_t>(aggregate.integerKeys - 1 - index),
           sizeof value);
    return value;
}

// Relies on a NUL behind each string. With three string keys, key 0 is reached by stepping over
// the two others. The result points into `key` and is valid no longer than it.
std::string_view StringKey(const VpAggr& aggregate, const std::string& key, int index) {
    const char* text = key.data() + sizeof(uint64_t) * static_cast<size_t>(aggregate.integerKeys);
    for (int others = aggregate.stringKeys - 1 - index; others > 0; others--) {
        text += strlen(text) + 1;
    }
    return text;
}

uint64_t Number(const VpAggr& aggregate, const Item& item, const Entry& entry) {
    const VpTotals& totals = entry.second;
    switch (item.source) {
        case Source::IntegerKey:
            return IntegerKey(aggregate, entry.first, item.key);
        case Source::Maximum:
            return totals.maximum;
        case Source::Minimum:
            return totals.minimum;
        case Source::Average:
            // Drops the fraction: a sum of 15 over 2 samples gives 7. The count must not be 0.
            return totals.sum / totals.count;
        default:
            return totals.count;
    }
}

bool IsHex(char conversion) { return conversion == 'x' || conversion == 'X'; }

// Columns are as wide as their kind of value may need, so that tables look alike.
size_t NeededWidth(const VpAggr& aggregate, const Item& item, const Entry& entry) {
    if (item.source == Source::Percent) {
        return kPercentWidth;
    }
    if (item.IsString()) {
        const std::string_view text = StringKey(aggregate, entry.first, item.key);
        // Only a valid trace counts with the fixed stack width; another string needs its full
        // length.
        return item.conversion == 't' && VpStackValid(text) ? kStackWidth : text.size();
    }
    const uint64_t value = Number(aggregate, item, entry);
    if (IsHex(item.conversion)) {
        // "0x" with 16 digits, or with 8 if the value fits into 32 bits. Integer keys take the
        // wide form whatever their value.
        return value > UINT32_MAX || item.source == Source::IntegerKey ? 18 : 10;
    }
    const bool isNegative = item.conversion == 'd' && static_cast<int64_t>(value) < 0;
    // Nine digits reach up to 999,999,999. Twenty characters hold the greatest unsigned value as
    // well as the least signed one with its sign.
    return (isNegative ? -value : value) < 1'000'000'000 ? 9 : 20;
}

std::string NumberText(const Item& item, uint64_t value) {
    std::string prefix;
    if (item.conversion == 'd' && static_cast<int64_t>(value) < 0) {
        prefix = "-";
        // Negated as an unsigned number, so that the least signed value works too and becomes
        // 2^63.
        value = -value;
    } else if (IsHex(item.conversion)) {
        prefix = item.conversion == 'x' ? "0x" : "0X";
    }
    char digits[24];
    std::string text(
        digits,
        std::to_chars(digits, std::end(digits), value, IsHex(item.conversion) ? 16 : 10).ptr);
    if (item.conversion == 'X') {
        std::ranges::transform(text, text.begin(), [](char c) { return c >= 'a' ? c - 32 : c; });
    }
    const size_t length = prefix.size() + text.size();
    // The zeros go between prefix and digits: 255 as "%06x" becomes 0x00ff. On the left side zeros
    // behind the digits would change the number, so blanks are used there.
    if (item.zeros && !item.leftValue && length < item.width) {
        text.insert(0, item.width - length, '0');
    }
    return Padded(prefix + text, item.width, item.leftValue);
}

std::string PercentText(uint64_t sum, uint64_t total) {
    // Counts in thousandths and cuts the rest off: 2 of 3 gives 666, printed as 66.6%. The product
    // is taken in 128 bits, since sums above about 1.8e16 times 1000 don't fit into 64.
    const auto perMille =
        total == 0 ? 0 : static_cast<uint64_t>(static_cast<unsigned __int128>(sum) * 1000 / total);
    return std::to_string(perMille / 10) + "." + std::to_string(perMille % 10) + "%";
}

std::string Label(const Item& item) {
    switch (item.source) {
        case Source::IntegerKey:
            return "intKey" + std::to_string(item.key);
        case Source::StringKey:
            return "strKey" + std::to_string(item.key);
        case Source::Maximum:
            return "max";
        case Source::Minimum:
            return "min";
        case Source::Average:
            return "avg";
        case Source::Count:
            return "count";
        default:
            return "pct%";
    }
}

std::string HeaderLine(const std::vector<Item>& items) {
    std::string line;
    for (const Item& item : items) {
        line += item.source == Source::Text ? item.text
                                            : Padded(Label(item), item.width, item.leftLabel);
        line += item.blankBehind ? " " : "";
    }
    return line + "\n";
}

// Prints the traces among a row's strings in front of it.
class StackPrinter {
  public:
    // Keeps only a reference, so `output` must outlive the printer.
    explicit StackPrinter(const VpWriteFn& output) : _output(output) {}

    bool Print(std::string_view text) {
        // The time adds up over all traces of one table and is checked only before a trace, so one
        // that has begun is finished even if it runs past the limit.
        if (_time >= kSymbolTime) {
            return false;
        }
        const auto start = std::chrono::steady_clock::now();
        const bool printed = VpStackPrint(text, _output);
        _time += std::chrono::steady_clock::now() - start;
        return printed;
    }

  private:
    const VpWriteFn& _output;
    std::chrono::steady_clock::duration _time{};
};

std::string RowLine(const VpAggr& aggregate, const std::vector<Item>& items, const Entry& entry,
                    uint64_t total, StackPrinter* stacks) {
    // The row is gathered here while traces go straight to the output, which is why they come out
    // in front of it.
    std::string line;
    for (const Item& item : items) {
        if (item.source == Source::Text) {
            line += item.text;
        } else if (item.source == Source::Percent) {
            line += Padded(PercentText(entry.second.sum, total), item.width, false);
        } else if (!item.IsString()) {
            line += NumberText(item, Number(aggregate, item, entry));
        } else {
            std::string text(StringKey(aggregate, entry.first, item.key));
            // The printer is asked only for t. If it prints no trace, the row carries the string
            // in full.
            if (item.conversion != 't' || !stacks->Print(text)) {
                line += Padded(std::move(text), item.width, item.leftValue);
            } else if (text.size() < kStackWidth) {
                // Behind a printed trace the string takes 32 characters, even if the format gave
                // another width. From 32 characters on it is cut to 29 and three dots.
                line += Padded(std::move(text), kStackWidth, true);
            } else {
                line += text.substr(0, kStackWidth - 3) + "...";
            }
        }
        line += item.blankBehind ? " " : "";
    }
    return line + "\n";
}

// Puts the least first, by sum, then count, maximum and minimum, so that a limit can cut from the
// front. Equal totals are ordered by the bytes of their keys, which keeps the order of rows the
// same from one printing to the next. If one key is the start of the other, the longer comes
// first.
bool IsLess(const Entry* a, const Entry* b) {
    const auto rank = [](const VpTotals& totals) {
        return std::tie(totals.sum, totals.count, totals.maximum, totals.minimum);
    };
    if (rank(a->second) != rank(b->second)) {
        return rank(a->second) < rank(b->second);
    }
    const size_t length = std::min(a->first.size(), b->first.size());
    const int order = memcmp(a->first.data(), b->first.data(), length);
    return order != 0 ? order < 0 : a->first.size() > b->first.size();
}

}  // namespace

size_t VpAggrPrinta(const VpAggr& aggregate, std::string_view format, uint64_t flags,
                    uint64_t limit, const VpWriteFn& output, const VpWriteFn& errors) {
    std::vector<const Entry*> entries;
    // Adds up all entries, also those that the limit drops later, so percentages are shares of the
    // whole aggregate.
    uint64_t total = 0;
    bool onlyOnes = true;
    for (const Entry& entry : aggregate.entries) {
        const VpTotals& totals = entry.second;
        // A single overflow, in an entry or in the total, keeps the whole table from being
        // printed.
        if (totals.overflowed || __builtin_add_overflow(total, totals.sum, &total)) {
            errors("VProbe drain error: aggregate samples not printed due to integer overflow\n");
            return 0;
        }
        onlyOnes &= totals.minimum == 1 && totals.maximum == 1;
        // Only pointers are sorted, so the aggregate's entries must stay in place until the call
        // ends.
        entries.push_back(&entry);
    }
    // Comes before the format is parsed: without entries, even a malformed format gives no
    // message.
    if (entries.empty()) {
        return 0;
    }
    std::ranges::sort(entries, IsLess);
    // Keeps the greatest. A limit of 0 with the flag set drops all rows, but the header line is
    // still printed.
    if ((flags & VP_PRINTA_LIMIT) != 0 && entries.size() > limit) {
        entries.erase(entries.begin(), entries.end() - static_cast<ptrdiff_t>(limit));
    }

    std::vector<Item> items;
    const Columns columns{aggregate, flags};
    // Nothing has gone to `output` so far, so a malformed format gives the message and no part of
    // a table.
    if (const char* const error = FormatParser(columns, format).Parse(onlyOnes, &items)) {
        errors(Str_AsprintfOrPanic(
            "VProbe drain error: printa(%s): error in format string: \"%.*s\": %s\n",
            aggregate.name.c_str(), static_cast<int>(format.size()), format.data(), error));
        return 0;
    }
    // Done after the limit, so that dropped rows don't widen a column, and before the header,
    // which needs the widths.
    for (Item& item : items) {
        for (const Entry* entry : entries) {
            if (!item.automaticWidth) {
                break;
            }
            item.width = std::max(item.width, NeededWidth(aggregate, item, *entry));
        }
    }
    output(HeaderLine(items));
    StackPrinter stacks(output);
    for (const Entry* entry : entries) {
        output(RowLine(aggregate, items, *entry, total, &stacks));
    }
    return entries.size();
}
