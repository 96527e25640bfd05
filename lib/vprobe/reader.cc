// The text of a script as lists of lists.
#include <algorithm>
#include <cstdlib>

#include "lib/vprobe/compilerInt.h"

namespace {

// The script itself takes a place in `open` too, so the check for more than 50 lets 50 lists nest
// and refuses the 51st.
constexpr size_t kDeepest = 50;
constexpr size_t kLongestWord = 255;
constexpr size_t kLongestString = kVpStringSize - 1;

// Compared with the whole word and before all else, so none of these can come out as an
// identifier. The node gets the kind alone, without the text.
constexpr struct {
    std::string_view name;
    VpNodeKind kind;
} kWords[] = {
    {"version", VpNodeKind::Version},
    {"pragma", VpNodeKind::Pragma},
    {"vprobe", VpNodeKind::VProbe},
    {"defun", VpNodeKind::Defun},
    {"aggr", VpNodeKind::Aggr},
    {"defaggr", VpNodeKind::DefAggr},
    {"defbag", VpNodeKind::DefBag},
    {"definteger", VpNodeKind::DefInteger},
    {"defstring", VpNodeKind::DefString},
    {"cond", VpNodeKind::Cond},
    {"for", VpNodeKind::For},
    {"break", VpNodeKind::Break},
    {"continue", VpNodeKind::Continue},
    {"return", VpNodeKind::Return},
    {"do", VpNodeKind::Do},
    {"try", VpNodeKind::Try},
};

constexpr std::string_view kOperators[] = {"+", "-", "*",  "/",  "%",  "<<", ">>", "!", "||", "&&",
                                           ">", "<", ">=", "<=", "==", "!=", "~",  "|", "&",  "^"};

class Reader {
  public:
    // Keeps pointers into `text`, which must outlive the reader.
    explicit Reader(const std::string& text) : at_(text.c_str()), end_(at_ + text.size()) {}

    std::vector<VpNode> Read();

  private:
    void SkipBlanks();
    VpNode ReadString();
    VpNode ReadWord();
    char ReadEscape();

    // The text ends with a NUL, which only counts as its end at `end_`.
    const char* at_;
    const char* const end_;
};

void Reader::SkipBlanks() {
    // A comment's newline is left to the loop's own step. At the end of the text there is none,
    // and without the early return that step would carry at_ past end_, where the loop no longer
    // stops.
    for (; at_ != end_; at_++) {
        if (*at_ == ';') {
            while (at_ != end_ && *at_ != '\n') {
                at_++;
            }
            if (at_ == end_) {
                return;
            }
        } else if (*at_ != ' ' && *at_ != '\t' && *at_ != '\n' && *at_ != '\r') {
            return;
        }
    }
}

// Behind the backslash.
char Reader::ReadEscape() {
    // The two go by position: 'n' is the eighth of both, which gives a newline.
    static constexpr std::string_view kNamed = "\"'?\\abfnrtv";
    static constexpr std::string_view kValues = "\"'?\\\a\b\f\n\r\t\v";
    const char c = *at_++;
    if (c == 'x') {
        char* end = nullptr;
        // Takes as many hex digits as follow: \x041 is 'A', while \x41B is 0x41b and out of range.
        const unsigned long long value = strtoull(at_, &end, 16);
        if (end == at_) {
            VpCompileError("\\x used with no following hex digits");
        }
        if (value > 255) {
            VpCompileError("hex escape sequence out of range");
        }
        at_ = end;
        return static_cast<char>(value);
    }
    const size_t which = kNamed.find(c);
    if (which == kNamed.npos) {
        VpCompileError("unknown escape sequence '\\%c'", c);
    }
    return kValues[which];
}

VpNode Reader::ReadString() {
    VpNode node = {.kind = VpNodeKind::String};
    at_++;
    while (at_ != end_ && *at_ != '"') {
        const auto byte = static_cast<unsigned char>(*at_++);
        if (byte == '\n') {
            VpCompileError("multiline string not allowed");
        }
        if ((byte < ' ' && byte != '\t' && byte != '\r') || byte >= 127) {
            VpCompileError("non-printable character");
        }
        // A backslash as the last character of the text adds nothing; the loop ends and the string
        // counts as not terminated.
        if (byte != '\\') {
            node.text += static_cast<char>(byte);
        } else if (at_ != end_) {
            node.text += ReadEscape();
        }
        if (node.text.size() > kLongestString) {
            VpCompileError("string not terminated or more than %d characters",
                           static_cast<int>(kLongestString));
        }
    }
    if (at_ == end_) {
        VpCompileError("string not terminated");
    }
    at_++;
    return node;
}

// Base 0 lets the prefix choose: 0x10 is 16, 010 is 8, and 08 is no number since the 8 is left
// over. -1 becomes 2^64-1; what doesn't fit is clamped. `value` is written even when the result is
// false.
bool ReadNumber(const std::string& word, uint64_t* value) {
    char* end = nullptr;
    *value = word[0] == '-' ? static_cast<uint64_t>(strtoll(word.c_str(), &end, 0))
                            : strtoull(word.c_str(), &end, 0);
    return end == word.c_str() + word.size();
}

// The order decides: words, numbers, operators, then names. A lone "-" isn't taken for a number,
// since strtoll finds no digits, while "-5" and "+5" are integers. Only blanks and parentheses end
// a word, so ';' and '"' inside it belong to it.
VpNode Reader::ReadWord() {
    static constexpr std::string_view kEnds = " \t\n\r()";
    const char* const start = at_;
    while (at_ != end_ && kEnds.find(*at_) == kEnds.npos) {
        at_++;
    }
    VpNode node = {.text = std::string(start, at_)};
    for (const auto& word : kWords) {
        if (node.text == word.name) {
            return {.kind = word.kind};
        }
    }
    if (ReadNumber(node.text, &node.value)) {
        return {.kind = VpNodeKind::Integer, .value = node.value};
    }
    for (const std::string_view name : kOperators) {
        if (node.text == name) {
            node.kind = VpNodeKind::Operator;
            return node;
        }
    }
    if (node.text.size() > kLongestWord) {
        VpCompileError("identifier longer than %d characters", static_cast<int>(kLongestWord));
    }
    node.kind = VpNodeKind::Identifier;
    return node;
}

// Keeps its own stack instead of recursing: '(' puts an empty list on `open`, leaves go into the
// last list, and ')' moves that list into the one around it.
std::vector<VpNode> Reader::Read() {
    std::vector<VpNode> open(1);  // the lists around the current place; the first is the script
    const char* counted = at_;
    int line = 1;
    for (SkipBlanks(); at_ != end_; SkipBlanks()) {
        // Counts from the start of the last token to this one, so no newline is counted twice.
        line += static_cast<int>(std::count(counted, at_, '\n'));
        counted = at_;
        VpCompileAt(line);
        if (*at_ == '(') {
            if (open.size() > kDeepest) {
                VpCompileError("expressions are nested too deeply");
            }
            open.emplace_back().line = line;
            at_++;
        } else if (*at_ == ')') {
            if (open.size() == 1) {
                VpCompileError("unbalanced ')'");
            }
            VpNode list = std::move(open.back());
            open.pop_back();
            open.back().elements.push_back(std::move(list));
            at_++;
        } else {
            VpNode leaf = *at_ == '"' ? ReadString() : ReadWord();
            if (open.size() == 1) {
                VpCompileError("Expression doesn't start with '('");
            }
            leaf.line = line;
            open.back().elements.push_back(std::move(leaf));
        }
    }
    if (open.size() != 1) {
        // The outermost list that is still open: in "(a (b" the one of a.
        VpCompileAt(open[1].line);
        VpCompileError("unterminated expression");
    }
    return std::move(open[0].elements);
}

}  // namespace

std::vector<VpNode> VpParseScript(const std::string& text) { return Reader(text).Read(); }
