// What scripts may say, and the code that is made of them.
#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

#include "lib/vprobe/compiler.h"
#include "lib/vprobe/error.h"
#include "lib/vprobe/probeName.h"
#include "lib/vprobe/testing/scriptTest.h"

namespace {

class Compiler : public testing::Test {
  protected:
    // Empty for a script that compiles and can be attached.
    static std::string Load(const std::string& script) {
        std::string error;
        if (VpLoadScript(script, &error)) {
            VpUnloadScript();
            return "";
        }
        EXPECT_TRUE(error.starts_with("line 1: ")) << script;
        return error.substr(std::min(error.size(), std::string("line 1: ").size()));
    }

    scriptTest::Engine engine_;
};

std::string Repeat(const std::string& text, int count) {
    std::string result;
    for (int i = 0; i < count; i++) {
        result += text;
    }
    return result;
}

std::string InProbe(const std::string& body) { return "(vprobe Disk_IOStart " + body + ")"; }

TEST_F(Compiler, RefusesText) {
    const struct {
        std::string script;
        const char* error;
    } cases[] = {
        {"", ""},
        {" ; a comment", ""},
        {"(a b", "unterminated expression"},
        {"a", "Expression doesn't start with '('"},
        {"(vprobe QEVLoad))", "unbalanced ')'"},
        {InProbe(Repeat("(do ", 49) + Repeat(")", 49)), ""},
        {InProbe(Repeat("(do ", 50) + Repeat(")", 50)), "expressions are nested too deeply"},
        {InProbe("\"a\nb\""), "multiline string not allowed"},
        {InProbe("\"a\x7f\""), "non-printable character"},
        {InProbe("\"a\tb\\x41\\\"\""), ""},
        {InProbe("\"\\xg\""), "\\x used with no following hex digits"},
        {InProbe("\"\\x100\""), "hex escape sequence out of range"},
        {InProbe("\"\\q\""), "unknown escape sequence '\\q'"},
        {InProbe("\"" + Repeat("a", 255) + "\""), ""},
        {InProbe("\"" + Repeat("a", 256) + "\""),
         "string not terminated or more than 255 characters"},
        {"(vprobe \"a", "string not terminated"},
        {"(vprobe \"a\\", "string not terminated"},
        {"(" + Repeat("a", 256) + ")", "identifier longer than 255 characters"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(Load(test.script), test.error) << test.script;
    }
}

TEST_F(Compiler, RefusesForms) {
    const struct {
        std::string script;
        const char* error;
    } cases[] = {
        {"()", "Sexp with no arguments"},
        {"(do)", "invalid s-expression at top level"},
        {"(version 1.0)", ""},
        {"(version 1.5)", ""},
        {"(version 0.9)", ""},
        {"(version 2.0)",
         "this VProbes installation has a VP version of 1.0. The requested file's version is 2.0 "
         "which is incompatible."},
        {"(version 1)", "could not parse the version expression \"1\""},
        {"(version 1.0x)", "could not parse the version expression \"1.0x\""},
        {"(version -1.0)", "the major and minor version (-1.0) cannot be negative"},
        {"(pragma troubleshoot) (pragma sources \"a\" \"b\")", ""},
        {"(pragma other)", "invalid pragma: other"},
        {InProbe("(pragma troubleshoot)"), "pragma not at top level"},
        {"(defaggr a 8 8)", ""},
        {"(defaggr a 9 8)", "too many keys in defaggr a"},
        {"(defaggr a 0xffffffffffffffff 1)", "too many keys in defaggr a"},
        {"(defaggr a 1 1 \"perthread\")", "aggregates cannot be perthread: a"},
        {"(defaggr a 99 1 \"pernobody\")",
         "invalid storage shareability class specifier ('pernobody')"},
        {"(defbag b 0)", "invalid size for bag 'b', must be between 1 and 65536"},
        {"(defbag b 65537)", "invalid size for bag 'b', must be between 1 and 65536"},
        {"(defbag b 65536)", "failed to alloc bag 'b' of size: 65536"},
        {"(definteger i 0 \"perhost\")", "perhost integers are not supported: i"},
        {"(definteger i) (defstring i)", "variable is redefined: 'i'"},
        {"(definteger strlen)", "'strlen' is a reserved builtin name"},
        {"(defun f () 1) (defun f () 1)", "function is redefined: 'f'"},
        {"(defun f x)", "defun f needs parens around function parameters"},
        {InProbe("(f)") + "(defun f () 1)", "call to undefined function: f"},
        {"(defun f (x) x)" + InProbe("(f \"a\") (f 1)"),
         "type error in Disk_IOStart: integer vs string"},
        {"(defun f (x) x)" + InProbe("(f)"), "too few arguments in call to 'f'"},
        {InProbe("(+ 1 \"a\")"), "type error in Disk_IOStart: string vs integer"},
        {InProbe("(+ 1)"), "too few arguments in call to '+'"},
        {InProbe("(logstr (cond (0 \"a\") (1 \"b\")))"), ""},
        {InProbe("(logstr (cond (0 \"a\")))"), "type error in Disk_IOStart: string vs integer"},
        {InProbe("(printf)"), "too few arguments in call to 'printf'"},
        {InProbe("(printf \"%d\" 1 2 3)"), ""},
        {"(defaggr a 1 0)" + InProbe("(printa a \"\" 1 2 3)"),
         "too many arguments in call to 'printa'"},
        {"(defaggr a 1 0)" + InProbe("(aggr a () () 1)"),
         "type error in Disk_IOStart: aggr[1][0] vs aggr[0][0]"},
        {InProbe("(setint ARG0 5)"), "cannot set immutable variable 'ARG0'"},
        {InProbe("(setint x 5)"), "undeclared variable: x"},
        {InProbe("(for 0 0 0)"), "s-expression has 4 args, requires at least 5 args"},
        {InProbe("(logint (for 0 0 0 0))"), "expression tries to use for loop result"},
        {InProbe("(setgpr 1 2)"), "setgpr not allowed"},
        {InProbe("(getzrv 1)"), "getzrv action not supported"},
        {"(defstring s)" + InProbe("(sprintf s \"\"" + Repeat(" 1", 18) + ")"), ""},
        {"(defstring s)" + InProbe("(sprintf s \"\"" + Repeat(" 1", 19) + ")"),
         "The number of arguments (21) exceeds the max (20)"},
        {"(definteger i)" + InProbe("(fetchadd i 1)"),
         "cannot use atomics with per-thread integer 'i'"},
        {"(defun f (x) (fetchadd x 1))", "cannot use atomics with function parameter 'x'"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(Load(test.script), test.error) << test.script;
    }
}

// Nothing that is half done may be left behind on the stack.
TEST_F(Compiler, RefusesJumpsOutOfOperands) {
    const struct {
        const char* body;
        const char* error;
    } cases[] = {
        {"(for 0 1 0 (break))", ""},
        {"(for 0 1 0 (do 1 (cond (1 (continue)) (1 (break)))))", ""},
        {"(for 0 (do (break) 1) 0 0)", "break cannot be used outside of a loop"},
        {"(for 0 1 0 (try (break) 0))", "break cannot be used in a try expression"},
        {"(try (for 0 1 0 (break)) 0)", ""},
        {"(for 0 1 0 (+ (do (break) 1) 2))", "break cannot be used inside an operand"},
        {"(for 0 1 0 (logint (+ (do (continue) 1) 2)))",
         "continue cannot be used inside an operand"},
        {"(return 1)", ""},
        {"(for 0 1 0 (return 1))", ""},
        {"(+ (do (return 1) 2) 3)", "return cannot be used inside an operand"},
        {"(try (return 1) 0)", "return cannot be used in a try expression"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(Load(InProbe(test.body)), test.error) << test.body;
    }
    EXPECT_EQ(scriptTest::RunScript("(definteger i)"
                                    "(defun f (n) (for 0 1 0 (cond ((> n 3) (return (* n 10)))"
                                    "                              (1 (setint n (+ n 1))))) 7)"
                                    "(vprobe Disk_IOStart"
                                    "  (for 0 (< i 9) (setint i (+ i 1))"
                                    "    (do (cond ((== i 2) (continue)) ((== i 5) (break)))"
                                    "        (logint i)))"
                                    "  (logint (+ 1 (f 0))))"),
              "013441");
}

TEST_F(Compiler, RunsOutOfRoom) {
    std::string script;
    for (int i = 0; i < 256; i++) {
        script += "(definteger i" + std::to_string(i) + ")";
    }
    EXPECT_EQ(Load(script + "(definteger all 0 \"perdomain\")"), "");
    EXPECT_EQ(Load(script + "(definteger last)"),
              "failed to allocate space for perthread integer 'last' (maximum number of variables "
              "reached)");
    EXPECT_EQ(Load(script + "(defstring last)"),
              "failed to allocate space for perthread string 'last' (maximum number of variables "
              "reached)");
    script.clear();
    for (int i = 0; i < 1025; i++) {
        script += "(definteger i" + std::to_string(i) + " 0 \"perdomain\")";
    }
    EXPECT_EQ(Load(script), "failed to allocated variable id (too many)");
    EXPECT_EQ(Load(InProbe("(+" + Repeat(" 1", 30000) + ")")),
              "not enough space in the vprobe translation store");
    // What has failed leaves nothing behind.
    EXPECT_EQ(scriptTest::RunBody("(logint 1)"), "1");
}

TEST(ProbeName, Parses) {
    const struct {
        const char* name;
        VpDomain domain;
        VpProbeKind kind;
        const char* point;
        uint32_t value;
    } cases[] = {
        {"Disk_IOStart", VP_DOMAIN_QEV, VP_PROBE_STATIC, "Disk_IOStart", 0},
        {"VMM1Hz", VP_DOMAIN_VMM, VP_PROBE_STATIC, "VMM1Hz", 0},
        {"VMMX", VP_DOMAIN_VMM, VP_PROBE_STATIC, "VMMX", 0},
        {"ENTER:Foo", VP_DOMAIN_VMM, VP_PROBE_ENTER, "Foo", 0},
        {"VMM0:ENTER:Foo", VP_DOMAIN_VMM, VP_PROBE_ENTER, "Foo", 0},
        {"GUEST:OFFSET:Foo:0x20", VP_DOMAIN_GUEST, VP_PROBE_OFFSET, "Foo", 32},
        {"GUEST:READ:0x10", VP_DOMAIN_GUEST, VP_PROBE_ACCESS, "0x10", 0},
        {"TIMER:10", VP_DOMAIN_VMM, VP_PROBE_TIMER, "", 10},
        {"TIMER:10msec", VP_DOMAIN_VMM, VP_PROBE_TIMER, "", 10000},
        {"TIMER:4294sec", VP_DOMAIN_VMM, VP_PROBE_TIMER, "", 4294000000},
    };
    for (const auto& test : cases) {
        const VpProbeName name = VpProbeParseName(test.name);
        EXPECT_EQ(name.domain, test.domain) << test.name;
        EXPECT_EQ(name.kind, test.kind) << test.name;
        EXPECT_EQ(name.point, test.point) << test.name;
        EXPECT_EQ(name.value, test.value) << test.name;
    }
}

TEST(ProbeName, IsRefused) {
    const struct {
        const char* name;
        const char* error;
    } cases[] = {
        {"OFFSET:Foo", "Missing offset value for probe 'OFFSET:Foo'"},
        {"OFFSET:Foo:x", "Missing or illegal offset value for probe 'OFFSET:Foo:x'"},
        {"OFFSET:Foo:0x20z", "Syntax error in probe name 'OFFSET:Foo:0x20z'"},
        {"ENTER:Foo:1", "Unrecognized characters ':1' in probe 'ENTER:Foo:1'"},
        {"TIMER:msec", "Missing period for probe 'TIMER:msec'"},
        {"TIMER:10min", "Missing or malformed time unit for probe 'TIMER:10min'"},
        // Beyond 32 bits: a period that wraps would fire all the time.
        {"TIMER:4295sec", "Illegal period for probe 'TIMER:4295sec'"},
        {"POSIX:ENTER:Foo", "script domain doesn't match target domain."},
    };
    for (const auto& test : cases) {
        try {
            VpProbeParseName(test.name);
            ADD_FAILURE() << test.name;
        } catch (const VpCompileFailure& failure) {
            EXPECT_EQ(failure.text, test.error);
        }
    }
}

TEST_F(Compiler, AttachesOnlyWhatFires) {
    const struct {
        std::string name;
        const char* error;
    } cases[] = {
        {"VMM:VMMLoad", ""},
        {"TIMER:100usec", ""},
        {"TIMER:99usec", "Timer period below the 100 usec limit"},
        {"QEV:TIMER:1sec", "invalid probe type in QEV domain: QEV:TIMER:1sec"},
        {"PROFILE:1sec", "invalid probe type in VMM domain: PROFILE:1sec"},
        {"VMM:ENTER:Foo", "dynamic probes in VMM are experimental"},
        {"QEV:VMMLoad", "invalid static probe: QEV:VMMLoad"},
        {"Nothing", "invalid static probe: Nothing"},
        {"Guest_PF", "nothing fires the probe Guest_PF here"},
        {"GUEST:ENTER:0x1000", ""},
        {"GUEST:ENTER:f", "could not resolve GUEST probe GUEST:ENTER:f"},
        {"GUEST:ENTER:0x10q", "could not resolve GUEST probe GUEST:ENTER:0x10q"},
        {"GUEST:ENTER:0x10000000000000000",
         "could not resolve GUEST probe GUEST:ENTER:0x10000000000000000"},
        {"GUEST:TIMER:1sec", "invalid probe type in GUEST domain: GUEST:TIMER:1sec"},
        {"GUEST:ENTER:4096) (vprobe GUEST:ENTER:0x1000", ""},  // share a place
        {"GUEST:ENTER:0x1000) (vprobe GUEST:OFFSET:0xff0:0x10",
         "Cannot instrument both GUEST:ENTER:0x1000 and GUEST:OFFSET:0xff0:0x10"},
        {"GUEST:READ:8) (vprobe GUEST:WRITE:8",
         "Cannot instrument both GUEST:READ:8 and GUEST:WRITE:8"},
        {"GUEST:READ:8) (vprobe GUEST:EXIT:16) (vprobe GUEST:WRITE:24) (vprobe GUEST:ENTER:32)"
         "(vprobe GUEST:ENTER:33",
         "too few of the processor's breakpoints are left for GUEST:ENTER:33"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(Load("(vprobe " + test.name + ")"), test.error) << test.name;
    }
    std::string timers;
    for (int i = 0; i < 64; i++) {
        timers += "(vprobe TIMER:" + std::to_string(1000 + i) + ")";
    }
    EXPECT_EQ(Load(timers + "(vprobe TIMER:1000)"), "");  // shares a row
    EXPECT_EQ(Load(timers + "(vprobe TIMER:2000)"), "too dynamic probes");
    EXPECT_EQ(scriptTest::RunScript(
                  "(vprobe Disk_IOStart (logint 1)) (vprobe QEV:Disk_IOStart (logint 2))"
                  "(vprobe Disk_IOStart (logint 3))"),
              "123");
}

// objdump reads the code of a script with every kind of step: all of it must be instructions, and
// all jumps must lead to some of them.
TEST_F(Compiler, EmitsInstructions) {
    if (system("objdump --version >/dev/null 2>&1") != 0) {
        GTEST_SKIP() << "there is no objdump";
    }
    std::string error;
    ASSERT_TRUE(VpLoadScript(
        "(definteger own 5) (definteger all 0 \"perdomain\") (defstring s) (defaggr a 1 1)"
        "(defbag b 4)"
        "(defun f (x y) (cond ((< x 1) (return y))) (setint x (- x 1)) (f x (+ y 1)))"
        "(vprobe Disk_IOStart"
        "  (logint (+ 1 (* 2 ARG0 own) (- 9 all) (/ 8 2) (% 8 3) (<< 1 own) (>> 0x8000000000 1)))"
        "  (logint (| 1 (& 2 3) (^ 4 5) (~ 6) (! 7) (&& 1 2) (|| 0 1)))"
        "  (logint (+ (> 1 2) (< 1 2) (>= 1 2) (<= 1 2) (== 1 2) (!= 1 2)))"
        "  (setint own (f 3 4)) (setint all own) (fetchadd all 1)"
        "  (for 0 (bagiterate b own own own) 0 (cond (own (break)) (1 (continue))))"
        "  (aggr a (own) (PROBENAME) TSC) (printf \"%s %d\" (timetostr 0) (tsc2us RDTSC))"
        "  (try (do (assert own \"why\") (gueststack s)) (logstr (excname)))"
        "  (logint (+ TSC_HZ (getns))))",
        &error))
        << error;

    const std::string path = testing::TempDir() + "vprobeCode" + std::to_string(getpid());
    const VpTransStore* const store = VpGetInstance()->transStore;
    std::ofstream(path).write(reinterpret_cast<const char*>(store->code), store->used);
    FILE* const listing =
        popen(("objdump -D -z -b binary -m i386:x86-64 -M intel " + path).c_str(), "r");
    ASSERT_NE(listing, nullptr);
    std::set<uint64_t> places;
    std::set<uint64_t> targets;
    char line[512];
    while (fgets(line, sizeof line, listing) != nullptr) {
        unsigned long place = 0;
        unsigned long target = 0;
        char name[32] = "";
        const char* const instruction = strrchr(line, '\t');
        if (sscanf(line, " %lx:\t", &place) != 1 || instruction == nullptr) {
            continue;
        }
        EXPECT_EQ(strstr(line, "(bad)"), nullptr) << line;
        places.insert(place);
        if (sscanf(instruction, "\t%31s 0x%lx", name, &target) == 2 &&
            (name[0] == 'j' || strcmp(name, "call") == 0)) {
            targets.insert(target);
        }
    }
    pclose(listing);
    std::filesystem::remove(path);
    EXPECT_GT(places.size(), 500u);
    EXPECT_GT(targets.size(), 15u);
    for (const uint64_t target : targets) {
        EXPECT_TRUE(places.contains(target)) << std::hex << target;
    }
    VpUnloadScript();
}

TEST_F(Compiler, ErrorsTellTheirLine) {
    const std::pair<const char*, const char*> cases[] = {
        {"; one\n(vprobe VMM1Hz\n  (printf (+ 1 a)))", "line 3: undeclared variable: a"},
        {"(version 1.0)\n\n(vprobe VMM1Hz\n", "line 3: unterminated expression"},
        {"(version 1.0)\n(vprobe VMM1Hz))\n\n", "line 2: unbalanced ')'"},
    };
    for (const auto& [script, wanted] : cases) {
        std::string error;
        EXPECT_FALSE(VpLoadScript(script, &error));
        EXPECT_EQ(error, wanted);
    }
}

}  // namespace
