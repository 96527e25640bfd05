// The reader: from text to a parse tree.
#include <algorithm>
#include <cstring>
#include <string_view>
#include <vector>

#include "lib/log/log.h"
#include "lib/scheme/scheme.h"
#include "lib/scheme/schemeInt.h"
#include "lib/string/strUtil.h"

namespace scheme {
namespace {

// Counts the quotes of a string and its escapes as written, so at most 1021 characters fit between
// the quotes.
constexpr size_t kMaxTokenLength = 1023;
constexpr size_t kTokenStackBytes = 8192;
// Bounds the recursion through ReadForm and ReadList, and with it the native stack that a deeply
// nested text can use.
constexpr int kMaxDepth = 50;
// Slot numbers are kept in a uint8_t; with 255 slots the highest is 254.
constexpr int kMaxSlots = 255;

bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsHexDigit(char c) { return IsDigit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F'); }
bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

// False for an empty text, which makes a lone "-" a symbol and not a number.
template <typename Predicate>
bool AllOf(std::string_view text, Predicate predicate) {
    for (char c : text) {
        if (!predicate(c)) {
            return false;
        }
    }
    return !text.empty();
}

// Decides by form alone: "-0x1F" and "007" are integers, "0x", "1+" and "-" are symbols. The token
// mustn't be empty, as its first character is read unchecked.
bool LooksLikeInt(std::string_view token) {
    if (token[0] == '-') {
        token.remove_prefix(1);
    }
    if (token.size() > 2 && token[0] == '0' && (token[1] == 'x' || token[1] == 'X')) {
        return AllOf(token.substr(2), IsHexDigit);
    }
    return AllOf(token, IsDigit);
}

// The slots that the internal defines of a lambda's body take, behind those of the parameters. A
// name that is defined twice, or names a parameter, has one.
class SlotCollector {
  public:
    // Keeps a reference and appends to the caller's vector, which must already hold the parameters
    // in order, since a slot is the index of a name in it.
    explicit SlotCollector(std::vector<const char*>* names) : names_(*names) {}

    void Visit(SchemeValue node) {
        switch (TagOf(node)) {
            case Tag::Define:
                Visit(As<DefineNode>(node)->value);
                As<DefineNode>(node)->slot = SlotOf(As<DefineNode>(node)->name);
                break;
            case Tag::Apply: {
                const ApplyNode* call = As<ApplyNode>(node);
                Visit(call->function);
                for (uint32_t i = 0; i < call->count; i++) {
                    Visit(call->arguments[i]);
                }
                break;
            }
            case Tag::Cond: {
                const CondNode* cond = As<CondNode>(node);
                for (uint32_t i = 0; i < cond->count; i++) {
                    const CondClause& clause = cond->clauses[i];
                    Visit(clause.test);
                    for (uint32_t j = 0; j < clause.numStatements; j++) {
                        Visit(clause.statements[j]);
                    }
                }
                break;
            }
            case Tag::If:
                Visit(As<IfNode>(node)->test);
                Visit(As<IfNode>(node)->yes);
                Visit(As<IfNode>(node)->no);
                break;
            // A nested lambda ends the walk here. Its own MakeLambda ran when it was read, so its
            // defines already have slots in its own frame and mustn't take any in this one.
            default:
                break;
        }
    }

  private:
    // With parameters a and b, a define of c gets slot 2, and a later define of a gets slot 0, the
    // parameter's own.
    uint8_t SlotOf(const char* name) {
        size_t slot = 0;
        while (slot < names_.size() && strcmp(names_[slot], name) != 0) {
            slot++;
        }
        if (slot == names_.size()) {
            if (names_.size() == kMaxSlots) {
                Fail("too many defines.\n");
            }
            names_.push_back(name);
        }
        return static_cast<uint8_t>(slot);
    }

    std::vector<const char*>& names_;
};

// A recursive-descent reader that goes over the text once. Ahead skips blanks and comments and
// shows the next character without taking it; Next takes a token and copies it to the token stack;
// the Read methods build nodes in the arena, so the tree outlives the reader. After a failure only
// Line may still be used, because depth_ stays raised.
class Reader {
  public:
    Reader(std::string_view text, Arena* arena) : text_(text), arena_(*arena) {}

    // Where reading has got to, not where the form began: a missing parenthesis is reported near
    // the end of the text.
    int Line() const { return line_; }

    // Empty at the end of the text.
    SchemeValue ReadForm() {
        const Held held(this);
        // Must come before Next, because a string may span lines and move the count past the line
        // where it starts.
        const uint16_t line = LineNumber();
        const std::string_view token = Next();
        // Only the end of the text gives an empty token. An empty string still has its two quotes,
        // which also keep the string "(" apart from a parenthesis.
        if (token.empty()) {
            return {};
        }
        if (token == "(") {
            return ReadList(line);
        }
        if (token == ")") {
            Fail("unexpected ')'.\n");
        }
        return ReadAtom(token, line);
    }

  private:
    // Tokens are kept on a stack of fixed size while the form that holds them is read.
    class Held {
      public:
        // Remembers the top of the stack and puts it back when the scope ends, also when an Error
        // is thrown. Tokens read in between are overwritten later, so whatever must last is copied
        // to the arena first.
        explicit Held(Reader* reader) : reader_(*reader), top_(reader->stackTop_) {}
        ~Held() { reader_.stackTop_ = top_; }

      private:
        Reader& reader_;
        const size_t top_;
    };

    static constexpr int kEnd = -1;

    // The character that begins the next token.
    int Ahead() {
        bool inComment = false;
        for (; at_ < text_.size(); at_++) {
            const char c = text_[at_];
            if (c == '\n' || c == '\r') {
                line_++;
                inComment = false;
            } else if (c == ';') {
                inComment = true;
            } else if (!inComment && !IsBlank(c)) {
                // Without the cast a byte of 255 could turn into -1 and pass for the end of the
                // text.
                return static_cast<unsigned char>(c);
            }
        }
        return kEnd;
    }

    uint16_t LineNumber() {
        // Skips to the next token first, so the line is that of the token and not of the blanks
        // before it.
        Ahead();
        return static_cast<uint16_t>(line_);
    }

    // Empty at the end of the text.
    std::string_view Next() {
        const int first = Ahead();
        if (first == kEnd) {
            return {};
        }
        // Takes the first character unconditionally. That completes a parenthesis, and keeps the
        // loop below from seeing an opening quote as the closing one.
        const size_t begin = at_++;
        if (first == '"') {
            while (at_ < text_.size() && text_[at_] != '"') {
                // Steps over the backslash, so that the character behind it, perhaps a quote,
                // doesn't end the string. The escapes stay in the token until Unescape.
                if (text_[at_] == '\\' && at_ + 1 < text_.size()) {
                    at_++;
                }
                if (text_[at_] == '\n' || text_[at_] == '\r') {
                    line_++;
                }
                at_++;
            }
            if (at_ == text_.size()) {
                Fail("unexpected EOF.\n");
            }
            at_++;
        } else if (first != '(' && first != ')') {
            // A semicolon or a quote doesn't end a token: "a;b" is one symbol, and a comment
            // begins only where a token could.
            while (at_ < text_.size() && !IsBlank(text_[at_]) && text_[at_] != '(' &&
                   text_[at_] != ')') {
                at_++;
            }
        }
        const std::string_view token = text_.substr(begin, at_ - begin);
        if (token.size() > kMaxTokenLength) {
            Fail("'%s...' exceeds maximum token length.\n",
                 std::string(token.substr(0, kMaxTokenLength)).c_str());
        }
        // Asks for room for the longest token whatever the size of this one, so reading fails once
        // more than 7168 of the 8192 bytes are held.
        if (kTokenStackBytes - stackTop_ < kMaxTokenLength + 1) {
            Fail("token stack out of space.\n");
        }
        // The NUL behind the copy lets callers hand data() to the "%s" of an error message.
        char* copy = stack_ + stackTop_;
        memcpy(copy, token.data(), token.size());
        copy[token.size()] = '\0';
        stackTop_ += token.size() + 1;
        return {copy, token.size()};
    }

    const char* CopyName(std::string_view name) {
        char* copy = static_cast<char*>(arena_.Allocate(name.size() + 1));
        memcpy(copy, name.data(), name.size());
        copy[name.size()] = '\0';
        return copy;
    }

    SchemeValue* CopyForms(const std::vector<SchemeValue>& forms) {
        auto* copy = static_cast<SchemeValue*>(arena_.Allocate(forms.size() * sizeof(SchemeValue)));
        std::copy(forms.begin(), forms.end(), copy);
        return copy;
    }

    // ---- Atoms ----

    SchemeValue ReadAtom(std::string_view token, uint16_t line) {
        if (token == "#t" || token == "true") {
            return kTrue;
        }
        if (token == "#f" || token == "false") {
            return kFalse;
        }
        if (token[0] == '"') {
            // Both quotes are there to be cut off, since Next fails on a string without an end.
            return MakeString(Unescape(token.substr(1, token.size() - 2)), &arena_);
        }
        if (LooksLikeInt(token)) {
            int64_t value;
            // A token that looks like a number but can't be converted is an error; it doesn't fall
            // back to being a symbol.
            if (!StrUtil_ParseInt64(&value, std::string(token))) {
                Fail("expected int, got %s.\n", token.data());
            }
            return MakeInt(value, &arena_);
        }
        return MakeSymbol(token, line);
    }

    SchemeValue MakeSymbol(std::string_view name, uint16_t line) {
        SymbolNode* symbol = arena_.New<SymbolNode>();
        symbol->name = CopyName(name);
        symbol->line = line;
        return Refer(Tag::Symbol, symbol);
    }

    // Turns the escapes of a string into characters, from left to right. An octal one has three
    // digits and begins with 0 or 1, so it gives at most 127: \101 is 1 * 64 + 0 * 8 + 1 = 65, the
    // letter A.
    static std::string Unescape(std::string_view text) {
        std::string result;
        for (size_t i = 0; i < text.size(); i++) {
            if (text[i] != '\\') {
                result += text[i];
                continue;
            }
            const std::string_view rest = text.substr(i + 1);
            const char next = rest.empty() ? '\0' : rest[0];
            // The position in this list picks the character from the one below: n is at 3, and so
            // is the newline.
            const size_t simple = std::string_view("\"\\fnt").find(next);
            const auto isOctal = [](char c) { return c >= '0' && c <= '7'; };
            if (next != '\0' && simple != std::string_view::npos) {
                result += "\"\\\f\n\t"[simple];
                i++;
            } else if (rest.size() >= 3 && (next == '0' || next == '1') &&
                       AllOf(rest.substr(0, 3), isOctal)) {
                result +=
                    static_cast<char>((rest[0] - '0') * 64 + (rest[1] - '0') * 8 + (rest[2] - '0'));
                i += 3;
            } else {
                // Not an error: the backslash is kept and the next turn of the loop copies what
                // follows, so \q stays as it is.
                Log("Scheme warning: undefined escape sequence '%.4s'\n",
                    std::string(text.substr(i, 4)).c_str());
                result += '\\';
            }
        }
        return result;
    }

    // ---- Lists; the opening parenthesis has been read ----

    SchemeValue ReadList(uint16_t line) {
        // Counts the lists that are open; the fifty-first inside one another fails. The
        // parentheses around parameters, let bindings and cond clauses are taken by Next and don't
        // count.
        if (++depth_ > kMaxDepth) {
            Fail("maximum parse depth exceeded.\n");
        }
        const SchemeValue list = ReadListBody(line);
        depth_--;
        return list;
    }

    SchemeValue ReadListBody(uint16_t line) {
        const Held held(this);
        // The head is itself a list, as in ((lambda (x) x) 1). It is only looked at here, because
        // ReadForm has to take the parenthesis itself.
        if (Ahead() == '(') {
            const SchemeValue function = ReadForm();
            return MakeApply(function, ReadRest(), line);
        }
        const std::string_view token = Next();
        if (token.empty()) {
            Fail("unexpected EOF.\n");
        }
        if (token == ")") {
            return kNil;
        }
        // This word and those below are special only at the head of a list, and they are compared
        // before any name is looked up, so a program can't redefine them.
        if (token == "define") {
            return ReadDefine(line);
        }
        if (token == "lambda") {
            return ReadLambda();
        }
        if (token == "let") {
            return ReadLet(line);
        }
        if (token == "if") {
            const std::vector<SchemeValue> forms = ReadRest();
            // Both branches are required; there is no form of 'if' without the second.
            if (forms.size() != 3) {
                Fail("incorrect number of expressions in 'if'.\n");
            }
            IfNode* node = arena_.New<IfNode>();
            *node = {forms[0], forms[1], forms[2]};
            return Refer(Tag::If, node);
        }
        if (token == "cond") {
            return ReadCond();
        }
        if (token == "begin") {
            const std::vector<SchemeValue> forms = ReadRest();
            if (forms.size() < 2) {
                return forms.empty() ? kNil : forms[0];
            }
            // Several statements become a cond with one clause whose test is true, which spares a
            // node kind of its own. SlotCollector finds defines in them through its Cond case.
            return MakeCond({MakeClause(kTrue, forms)});
        }
        if (token == "assert") {
            const std::vector<SchemeValue> forms = ReadRest();
            if (forms.size() != 1) {
                Fail("Asserts must have exactly one argument.\n");
            }
            AssertNode* node = arena_.New<AssertNode>();
            *node = {forms[0], line};
            return Refer(Tag::Assert, node);
        }
        // The head doesn't pass through ReadAtom, so a token such as 12 is a name here and not a
        // number.
        const SchemeValue function = MakeSymbol(token, line);
        return MakeApply(function, ReadRest(), line);
    }

    // The forms up to the closing parenthesis, which is read, too.
    std::vector<SchemeValue> ReadRest() {
        std::vector<SchemeValue> forms;
        for (;;) {
            // Checked before ReadForm, which would fail on the parenthesis and return an empty
            // value at the end of the text. The vector therefore holds no empty values.
            const int ahead = Ahead();
            if (ahead == kEnd) {
                Fail("missing ')'\n");
            }
            if (ahead == ')') {
                at_++;
                return forms;
            }
            forms.push_back(ReadForm());
        }
    }

    SchemeValue MakeApply(SchemeValue function, const std::vector<SchemeValue>& arguments,
                          uint16_t line) {
        // The arguments lie directly behind the node in the same block, so their number must be
        // known before it is allocated.
        ApplyNode* call = arena_.New<ApplyNode>(arguments.size() * sizeof(SchemeValue));
        call->count = static_cast<uint32_t>(arguments.size());
        call->line = line;
        call->function = function;
        std::copy(arguments.begin(), arguments.end(), call->arguments);
        return Refer(Tag::Apply, call);
    }

    // Applies to names that a program introduces: defines, parameters and let variables. It also
    // stops a parenthesis or a quoted string that stands where a name should be.
    static void CheckLabel(const char* where, std::string_view name) {
        const auto isAllowed = [](char c) {
            return IsLetter(c) || IsDigit(c) || strchr("-/*+<=>?_", c) != nullptr;
        };
        if (!AllOf(name, isAllowed)) {
            Fail("invalid label in %s: '%s'\n.", where, name.data());
        }
    }

    SchemeValue ReadDefine(uint16_t line) {
        // (define (f a b) ...) gives the same tree as (define f (lambda (a b) ...)).
        const bool isFunction = Ahead() == '(';
        if (isFunction) {
            Next();
        }
        const std::string_view name = Next();
        if (name.empty()) {
            Fail("unexpected EOF.\n");
        }
        CheckLabel("'define'", name);
        DefineNode* node = arena_.New<DefineNode>();
        node->name = CopyName(name);
        node->line = line;
        if (isFunction) {
            // Read in a statement of its own: C++ doesn't fix the order in which the arguments of
            // a call are evaluated, and the body must be read after the parameters.
            std::vector<const char*> parameters = ReadParameters();
            node->value = MakeLambda(std::move(parameters), ReadRest());
        } else {
            const std::vector<SchemeValue> forms = ReadRest();
            if (forms.size() != 1) {
                Fail("incorrect number of arguments to 'define'.\n");
            }
            node->value = forms[0];
        }
        return Refer(Tag::Define, node);
    }

    void AddParameter(std::string_view name, std::vector<const char*>* parameters) {
        CheckLabel("parameter list", name);
        parameters->push_back(CopyName(name));
    }

    std::vector<const char*> ReadParameters() {
        std::vector<const char*> parameters;
        for (;;) {
            // Frees each name's bytes on every turn, so a long parameter list needs stack room for
            // one token at a time.
            const Held held(this);
            const std::string_view name = Next();
            if (name.empty()) {
                Fail("missing ')' in parameter list.\n");
            }
            if (name == ")") {
                return parameters;
            }
            AddParameter(name, &parameters);
        }
    }

    SchemeValue ReadLambda() {
        if (Ahead() != '(') {
            Fail("ill-formed lambda expression.\n");
        }
        Next();
        std::vector<const char*> parameters = ReadParameters();
        return MakeLambda(std::move(parameters), ReadRest());
    }

    // The names come in as the parameters and grow by the internal defines. The statements must be
    // read completely, as their define nodes get their slots here.
    SchemeValue MakeLambda(std::vector<const char*> names,
                           const std::vector<SchemeValue>& statements) {
        if (statements.empty()) {
            Fail("missing statements.\n");
        }
        // Taken before the collector appends to the vector; the difference from its later size is
        // the number of slots for defines.
        const size_t numParameters = names.size();
        // SlotOf compares with the limit by equality, which works only if the vector doesn't start
        // above it.
        if (numParameters > kMaxSlots) {
            Fail("too many defines.\n");
        }
        SlotCollector collector(&names);
        for (SchemeValue statement : statements) {
            collector.Visit(statement);
        }
        LambdaNode* lambda = arena_.New<LambdaNode>(statements.size() * sizeof(SchemeValue));
        lambda->numParameters = static_cast<int>(numParameters);
        lambda->numSlots = static_cast<int>(names.size());
        lambda->numStatements = static_cast<int>(statements.size());
        lambda->slotNames =
            static_cast<const char**>(arena_.Allocate(names.size() * sizeof(const char*)));
        std::copy(names.begin(), names.end(), lambda->slotNames);
        std::copy(statements.begin(), statements.end(), lambda->statements);
        return Refer(Tag::Lambda, lambda);
    }

    // The call of a lambda over the names, so that no expression sees any of them.
    SchemeValue ReadLet(uint16_t line) {
        if (Ahead() != '(') {
            Fail("missing expression in 'let'.\n");
        }
        Next();
        // The two run in parallel: the value at an index is the argument for the parameter at the
        // same index.
        std::vector<const char*> names;
        std::vector<SchemeValue> values;
        for (;;) {
            const Held held(this);
            std::string_view token = Next();
            if (token == ")") {
                break;
            }
            if (token != "(") {
                Fail("expected '(', but got %s.\n", token.empty() ? "EOF" : token.data());
            }
            token = Next();
            if (token.empty()) {
                Fail("unexpected EOF.\n");
            }
            AddParameter(token, &names);
            // Names are only collected here, and nothing is bound yet. Each binding takes exactly
            // one value, so the next token has to be the closing parenthesis.
            const SchemeValue value = ReadForm();
            if (!value) {
                Fail("unexpected EOF.\n");
            }
            values.push_back(value);
            token = Next();
            if (token != ")") {
                Fail("expected ')', but got %s.\n", token.empty() ? "EOF" : token.data());
            }
        }
        // (let ((x 1) (y x)) y) becomes ((lambda (x y) y) 1 x), where the last x is the one
        // outside the let.
        const SchemeValue lambda = MakeLambda(std::move(names), ReadRest());
        return MakeApply(lambda, values, line);
    }

    // The statements may be none, as in (cond (x)); the count is then 0.
    CondClause MakeClause(SchemeValue test, const std::vector<SchemeValue>& statements) {
        return {test, CopyForms(statements), static_cast<uint32_t>(statements.size())};
    }

    SchemeValue MakeCond(const std::vector<CondClause>& clauses) {
        CondNode* cond = arena_.New<CondNode>();
        cond->count = static_cast<uint32_t>(clauses.size());
        cond->clauses =
            static_cast<CondClause*>(arena_.Allocate(clauses.size() * sizeof(CondClause)));
        std::copy(clauses.begin(), clauses.end(), cond->clauses);
        return Refer(Tag::Cond, cond);
    }

    SchemeValue ReadCond() {
        std::vector<CondClause> clauses;
        for (;;) {
            const Held held(this);
            std::string_view token = Next();
            if (token == ")") {
                break;
            }
            if (token.empty()) {
                Fail("missing ')'\n");
            }
            if (token != "(") {
                Fail("unexpected '%s' in 'cond'\n", token.data());
            }
            const SchemeValue test = ReadTest();
            clauses.push_back(MakeClause(test, ReadRest()));
        }
        if (clauses.empty()) {
            Fail("missing clauses for 'cond'.\n");
        }
        return MakeCond(clauses);
    }

    SchemeValue ReadTest() {
        constexpr std::string_view kElse = "else";
        const int ahead = Ahead();
        // Looks at the text itself, because a token taken with Next couldn't be given back to
        // ReadForm. A blank or parenthesis must follow, so "elsewhere" remains a symbol.
        if (ahead == 'e' && text_.substr(at_, kElse.size()) == kElse) {
            const size_t end = at_ + kElse.size();
            if (end < text_.size() && (IsBlank(text_[end]) || strchr("()", text_[end]))) {
                at_ = end;
                return kTrue;
            }
        }
        const SchemeValue test = ReadForm();
        if (!test) {
            Fail("unexpected EOF.\n");
        }
        return test;
    }

    const std::string_view text_;
    Arena& arena_;
    size_t at_ = 0;
    int line_ = 1;
    int depth_ = 0;
    // A fixed array that never moves, so the views that Next returns stay good until their Held is
    // gone.
    char stack_[kTokenStackBytes];
    size_t stackTop_ = 0;
};

}  // namespace
}  // namespace scheme

using namespace scheme;

// Gives the whole program or null: on an error the forms read so far are freed together with their
// arena. A text without forms gives a program with an empty list.
SchemeProgramPtr Scheme_Parse(std::string_view text) {
    SchemeProgramPtr program(new SchemeProgram);
    Reader reader(text, &program->arena);
    try {
        // Only the empty value ends the loop. The form () is kNil and #f is kFalse, which are
        // values of their own.
        while (const SchemeValue form = reader.ReadForm()) {
            // Runs on complete forms, after MakeLambda has numbered the defines in the tree as it
            // was written.
            program->forms.push_back(Simplify(form, &program->arena));
        }
        return program;
    } catch (const Error& error) {
        Log("Scheme parse error: %d: %s", reader.Line(), error.message.c_str());
    }
    Log("Scheme: parser error.\n");
    return nullptr;
}
