#include "lib/scheme/scheme.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "lib/log/capturedLog.h"

namespace {

using testing::HasSubstr;

class SchemeTest : public testing::Test {
  protected:
    SchemeTest() {
        Scheme_Init();
        interp_ = Scheme_NewInterp(nullptr);
    }
    ~SchemeTest() override {
        interp_.reset();
        Scheme_Exit();
    }

    // The printed value; empty after an error.
    std::string Eval(const std::string& text) {
        const SchemeValue value = Scheme_Eval(text, interp_.get());
        return value ? Scheme_ToString(value) : "";
    }

    SchemeInterpPtr interp_;
};

TEST_F(SchemeTest, Evaluates) {
    static const struct {
        const char* text;
        const char* value;
    } kCases[] = {
        // Atoms
        {"", "()"},
        {"()", "()"},
        {"#t false ; the last one counts", "false"},
        {"010", "8"},
        {"0x1F", "31"},
        {"-0x10", "-16"},
        {R"("a\"\\\t\n\f\001\177")", R"("a\"\\\t\n\f\001\177")"},
        {R"("\q")", R"("\\q")"},
        {R"((string-length ""))", "0"},
        {R"((string-length "\\"))", "1"},
        {"9223372036854775807", "9223372036854775807"},
        // Numbers
        {"(+ 1 576460752303423487)", "576460752303423488"},
        {"(define n 576460752303423487) (= (+ n 1) (- 0 (- -1 n)))", "true"},
        {"(+) ", "0"},
        {"(*)", "1"},
        {"(- 5)", "-5"},
        {"(- 10 1 2)", "7"},
        {"(/ 7 2)", "3"},
        {"(/ -7 2)", "-3"},
        {"(/ 2)", "0"},
        {"(/ -9223372036854775808 -1)", "-9223372036854775808"},
        {"(define m -1) (/ -9223372036854775808 m)", "-9223372036854775808"},
        {"(remainder -7 2)", "-1"},
        {"(remainder -9223372036854775808 -1)", "0"},
        {"(arithmetic-shift 1 64)", "1"},
        {"(arithmetic-shift -8 -1)", "-4"},
        {"(min 3 1 2)", "1"},
        {"(max 3 1 2)", "3"},
        {"(list (< 1 2) (>= 1 2) (bitwise-xor 6 3) (bitwise-not 0))",
         "(true . (false . (5 . (-1 . ()))))"},
        // Folding keeps the value
        {"(define x 10) (- x 1 2)", "7"},
        {"(define x 10) (- x 0)", "10"},
        {"(define x 10) (- 100 x 1)", "89"},
        {"(define x 10) (+ 1 x 2 x)", "23"},
        {"(define x 10) (* 2 x 3)", "60"},
        // Logic: only false is false
        {"(if () 1 2)", "1"},
        {"(if 0 1 2)", "1"},
        {"(define x #f) (if (not x) 1 2)", "1"},
        {"(and 1 2)", "true"},
        {"(and)", "true"},
        {"(or #f #f)", "false"},
        {"(or #f 7)", "true"},
        {"(define x 1) (not (= x 1))", "false"},
        {"(define x \"A\") (not (string-ci=? x \"a\"))", "false"},
        {"(assert #f)", "()"},
        {"(cond (#f 1) (else 2 3))", "3"},
        {"(define x 1) (cond ((= x 2) 1))", "()"},
        {"(begin 1 2)", "2"},
        // Pairs
        {"(define l (list 1 2 3 4)) (car (cdr (cdr (cdr l))))", "4"},
        {"(define l (cons (cons 1 2) 3)) (cdr (car l))", "2"},
        // Strings
        {R"((string-append "a" "b"))", R"("ab")"},
        {"(string-append)", R"("")"},
        {R"((string->number " 12abc"))", "12"},
        {R"((string->number "abc"))", "()"},
        {R"((string-length (tostring "a")))", "3"},
        {R"((string-tokenize "a,,b" ","))", R"(("a" . ("b" . ())))"},
        {R"((string-tokenize " a ;b" ";" " "))", R"(("a" . ("b" . ())))"},
        {R"((string-trim "  a b\n"))", R"("a b")"},
        {"(string-trim ())", "()"},
        {R"((string-ci<? "ABC" "abd"))", "true"},
        // Names
        {"(define (f a b) (define c (+ a b)) (* c c)) (f 1 2)", "9"},
        {"(define x 1) (let ((x 2) (y x)) (+ (* 10 x) y))", "21"},
        {"(define (adder n) (lambda (m) (+ n m))) ((adder 3) 4)", "7"},
        {"(define (f) (define x 1) (define x 2) x) (f)", "2"},
        {"(define x 1) (define (f b) (if b (define x 2) 0) x) (list (f #f) (f #t) (f #f))",
         "(1 . (2 . (1 . ())))"},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(Eval(c.text), c.value) << c.text;
    }
}

TEST_F(SchemeTest, RefusesTextsAndReportsErrors) {
    static const struct {
        const char* text;
        const char* message;
    } kCases[] = {
        {"(if 1 2)", "Scheme parse error: 1: incorrect number of expressions in 'if'.\n"},
        {"\r\n08", "Scheme parse error: 3: expected int, got 08.\n"},
        {"99999999999999999999", "expected int, got 99999999999999999999.\n"},
        {"(+ 1", "missing ')'\n"},
        {"(", "unexpected EOF.\n"},
        {"\"abc", "unexpected EOF.\n"},
        {")", "unexpected ')'.\n"},
        {"(define a)", "incorrect number of arguments to 'define'.\n"},
        {"(define a.b 1)", "invalid label in 'define': 'a.b'\n."},
        {"(lambda (a) )", "missing statements.\n"},
        {"(lambda a a)", "ill-formed lambda expression.\n"},
        {"(let (a 1) a)", "expected '(', but got a.\n"},
        {"(let ((a 1 2)) a)", "expected ')', but got 2.\n"},
        {"(cond 1)", "unexpected '1' in 'cond'\n"},
        {"(cond)", "missing clauses for 'cond'.\n"},
        {"(assert)", "Asserts must have exactly one argument.\n"},

        {"x", "Scheme error: unbound variable.\n  1: x\n"},
        {"(1 2)", "unbound variable.\n"},
        {"(define one 1)\n(one)", "type 'int' cannot be applied in:\n  2: (one)\n"},
        {"(define (f a) a) (f 1 2)", "wrong number of arguments in:\n  1: (f 1 2)\n"},
        {"(cons 1)", "wrong number of arguments in:\n  1: (cons 1)\n"},
        {"(min)", "wrong number of arguments to 'min' in:\n  1: (min)\n"},
        {"(> 1 #t)", "arguments to '<=' must have type int.\n"},
        {"(+ 1 #t)", "argument 1 to '+' must have type int.\n"},
        {"(define z 0) (/ 1 z)", "'/' failed due to divide-by-zero error.\n"},
        {"(/ 1 0)", "'/' failed due to divide-by-zero error.\n"},
        {"(remainder 1 0)", "the second argument to remainder must be non-zero.\n"},
        {"(car ())", "argument to 'car'/'cdr' must have type 'cons'.\n"},
        {"(car (cdr (cdr (list 1 2))))", "argument to 'car'/'cdr' must have type 'cons'.\n"},
        {"(string-length 1)", "argument to 'string-length' must have type 'string'.\n"},
    };
    for (const auto& c : kCases) {
        capturedLog.clear();
        EXPECT_EQ(Eval(c.text), "") << c.text;
        EXPECT_THAT(capturedLog, HasSubstr(c.message)) << c.text;
    }
}

TEST_F(SchemeTest, BoundsEveryEvaluation) {
    const auto nested = [](int depth) {
        std::string text = "1";
        for (int i = 0; i < depth; i++) {
            text = "(+ x " + text + ")";
        }
        return "(define x 0) " + text;
    };
    EXPECT_EQ(Eval(nested(50)), "1");
    EXPECT_EQ(Eval(nested(51)), "");
    EXPECT_THAT(capturedLog, HasSubstr("maximum parse depth exceeded.\n"));

    EXPECT_EQ(Eval("(define (down n) (if (= n 0) 0 (+ 1 (down (- n 1))))) (down 799)"), "799");
    EXPECT_EQ(Eval("(down 800)"), "");
    EXPECT_THAT(capturedLog, HasSubstr("lambda depth limit exceeded.\n"));

    // 1 + 333 * 300 calls, then some more
    Eval("(define (times n f) (cond ((= n 0) 0) (else (f) (times (- n 1) f))))");
    EXPECT_EQ(Eval("(times 330 (lambda () (times 300 (lambda () 0))))"), "");
    EXPECT_THAT(capturedLog, HasSubstr("lambda apply limit exceeded.\n"));
    EXPECT_EQ(Eval("(times 160 (lambda () (times 300 (lambda () 0))))"), "0");

    EXPECT_EQ(Eval("(define s \"0123456789abcdef\") (define (grow s n) (if (= n 0) s (grow "
                   "(string-append s s) (- n 1)))) (string-length (grow s 9))"),
              "8192");
    EXPECT_EQ(Eval("(grow s 10)"), "");
    EXPECT_THAT(capturedLog, HasSubstr("out-of-memory---request too big "));
    EXPECT_EQ(Eval("(define (keep n) (if (= n 0) () (cons (grow s 9) (keep (- n 1))))) (keep 700)"),
              "");
    EXPECT_THAT(capturedLog, HasSubstr("out-of-memory---max heap size exceeded\n"));

    const std::string longToken(1024, 'a');
    EXPECT_EQ(Eval(longToken), "");
    EXPECT_THAT(capturedLog, HasSubstr("...' exceeds maximum token length.\n"));
}

// A call gives back its memory unless something still refers to it.
TEST_F(SchemeTest, KeepsWhatOutlivesACall) {
    Eval(
        "(define (ignore x) 0) (define (fill) (string-append \"xxxxxxxx\" \"yyyyyyyy\" z))"
        "(define z \"zzzzzzzz\")");
    EXPECT_EQ(Eval("(ignore (define kept (string-append \"a\" z))) (fill) (fill) kept"),
              "\"azzzzzzzz\"");
    EXPECT_EQ(Eval("(define (g) (ignore (define y (string-append \"b\" z))) (fill) (fill) y) (g)"),
              "\"bzzzzzzzz\"");
    // Without giving memory back this would need 20 MB.
    EXPECT_EQ(Eval("(define (work) (string-length (string-append z z z z z z z z z z z z z)))"
                   "(define (many n) (cond ((= n 0) 0) (else (work) (many (- n 1)))))"
                   "(define (more n) (cond ((= n 0) 0) (else (many 400) (more (- n 1)))))"
                   "(more 120)"),
              "0");
}

TEST_F(SchemeTest, ChildrenSeeTheirParents) {
    SchemeProgramPtr program = Scheme_Parse("(define x 1) (define (getx) x)");
    ASSERT_TRUE(program);
    ASSERT_TRUE(Scheme_Interp(program.get(), interp_.get()));
    for (int i = 0; i < 2; i++) {
        SchemeInterpPtr child = Scheme_NewInterp(interp_.get());
        const SchemeValue value = Scheme_Eval("(define x 5) (cons x (getx))", child.get());
        ASSERT_TRUE(value);
        EXPECT_EQ(Scheme_ToString(value), "(5 . 1)");
    }
    EXPECT_EQ(Eval("x"), "1");

    // A program may run again elsewhere: it remembers no names of the interpreter that is gone.
    SchemeProgramPtr twice = Scheme_Parse("(define y x) (+ y x)");
    for (const char* x : {"(define x 2)", "(define x 3)"}) {
        SchemeInterpPtr child = Scheme_NewInterp(interp_.get());
        Scheme_Eval(x, child.get());
        EXPECT_EQ(Scheme_GetInt(Scheme_Interp(twice.get(), child.get())), (x[10] - '0') * 2);
    }
    interp_.reset();
}

TEST_F(SchemeTest, PrintsPrograms) {
    Eval("(define (f a) (define b 2) (cond ((= a b) 1 2) (a 3)) (if a \"x\" (f a)))");
    EXPECT_EQ(Eval("f"), "(lambda (a) (define b 2) (cond ((= a b) 1 2) (a 3)) (if a \"x\" (f a)))");
    EXPECT_EQ(Eval("car"), "car");
    EXPECT_EQ(Eval("(log \"a\" 1 \"b\\n\")"), "()");
    EXPECT_THAT(capturedLog, HasSubstr("a1b\n"));
}

}  // namespace
