// Whole scripts: what they print, and what they can't do.
#include <gtest/gtest.h>
#include <x86intrin.h>

#include <algorithm>
#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "lib/vprobe/testing/scriptTest.h"

namespace {

using scriptTest::RunBody;
using scriptTest::RunScript;

class Script : public testing::Test {
  protected:
    scriptTest::Engine engine_;
};

struct Case {
    const char* body;
    const char* output;
};

// Each body runs as a script of its own. Its text goes into the failure message, since all cases
// fail at the same line.
void ExpectOutputs(std::initializer_list<Case> cases) {
    for (const Case& test : cases) {
        EXPECT_EQ(RunBody(test.body), test.output) << test.body;
    }
}

// -1 is compared as 2^64-1, so it isn't below 0. && stops at its first 0, or the division would
// raise an error; || gives 1 instead of the 5. Outputs join without a gap: "063" is 0 and 63.
// writeint puts the low byte first, 0x43 or 'C'.
TEST_F(Script, Integers) {
    ExpectOutputs({
        {"(logint (- 10 3))", "7"},
        {"(logint (- 3 10))", "-7"},
        {"(logint (< -1 0))", "0"},  // without signs
        {"(logint (&& 1 0 (/ 1 0)))", "0"},
        {"(logint (|| 0 5))", "1"},
        {"(logint (cond ((== 1 2) 5) (1 6)))", "6"},
        {"(logint (log10 999)) (logstr \" \") (logint (log10 1000))", "2 3"},
        {"(logint (log2 1)) (logint (log2 0x8000000000000000))", "063"},
        {"(logint (== (rand 7) (rand 7)))", "1"},
        {"(writeint 0x414243 3)", "CBA"},
    });
}

// strchr gives 256 for a character that isn't there, and finds the NUL of "abc" at 3. getcharat
// extends the sign, so byte 0xff is -1. A substring behind the end is empty as long as start and
// length add up to no more than 255. timetostr takes microseconds and cuts them: 789012 becomes
// .789.
TEST_F(Script, Strings) {
    ExpectOutputs({
        {"(logstr PROBENAME)", "Disk_IOStart"},
        {"(logint (strlen \"four\"))", "4"},
        {"(logint (strchr \"abc\" 99)) (logstr \" \") (logint (strchr \"abc\" 120))", "2 256"},
        {"(logint (strchr \"abc\" 0))", "3"},
        {"(logint (strcmp \"a\" \"b\"))", "-1"},
        {"(logstr (substr \"abcdef\" 2 3))", "cde"},
        {"(logstr (substr \"abcdef\" 200 55))", ""},
        {"(logint (getcharat \"a\" 0)) (logint (getcharat \"\\xff\" 0))", "97-1"},
        {"(logstr (timetostr 0))", "1970-01-01T00:00:00.000Z"},
        {"(logstr (timetostr 1709210096789012))", "2024-02-29T12:34:56.789Z"},
    });
}

// Unlike C's printf, %#x writes 0x0 for 0, %c writes nothing for 0, missing arguments count as 0
// or (null), and an unknown conversion stays as it is. A * takes the width from the arguments,
// here 4 and 3. The huge width leaves only blanks, without the 1.
TEST_F(Script, Printf) {
    ExpectOutputs({
        {"(printf \"%d %u|%x|%#x|%#o\" -1 1 255 0 8)", "-1 1|ff|0x0|010"},
        {"(printf \"%5s|%-5d|%05d|%.2s\" \"ab\" 7 -42 \"xyz\")", "   ab|7    |00-42|xy"},
        {"(printf \"%*d|%-*d|%c%c\" 4 1 3 2 65 0)", "   1|2  |A"},
        {"(printf \"%d %s %%\")", "0 (null) %"},
        {"(printf \"%q%\")", "%q%"},
        {"(printf \"%999999999999999999999d\" 1)",
         "                                                               "
         "                                                                "
         "                                                                "
         "                                                                "},
    });
}

// An error that no try catches ends the firing, so (logint 1) prints nothing. In nested tries
// excdesc tells of the latest error, "d". excname in the body of a try raises an error itself,
// which the same try catches. What a handler throws leaves its own try.
TEST_F(Script, Errors) {
    const auto error = [](const std::string& text) { return "VProbe QEV error: " + text + "\n"; };
    ExpectOutputs({
        {"(logint (/ 7 0)) (logint 1)",
         "VProbe QEV error: DivByZeroError in Disk_IOStart: "
         "division by zero\n"},
        {"(for 0 1 0 0)",
         "VProbe QEV error: RuntimeLimitError in Disk_IOStart: probe ran too "
         "long\n"},
        {"(try (log2 0) (printf \"%s: %s\" (excname) (excdesc)))",
         "BuiltinArgError: log2: invalid argument"},
        {"(try (throw \"A\" \"b\") (try (throw \"C\" \"d\") (logstr (excdesc))))", "d"},
        {"(try (excname) (logstr (excdesc)))", "excname: not in a catch block"},
        {"(try (throw \"A\" \"b\") (throw \"C\" \"d\"))",
         "VProbe QEV error: C in Disk_IOStart: d\n"},
        // What was printed before an error stays.
        {"(logint 5) (assert 0 \"why\")",
         "5VProbe QEV error: AssertionError in Disk_IOStart: why\n"},
    });
    // Arguments count from 0 in the script and from 1 in the message: ARG2 is the third, 3, and
    // ARG3 would be "arg 4".
    EXPECT_EQ(RunBody("(logint ARG2) (logint ARG3)", {1, 2, 3}),
              "3" + error("ProbeArgError in Disk_IOStart: probe Disk_IOStart has 3 args, cannot "
                          "access arg 4"));
    EXPECT_EQ(RunBody("(setstr PROBENAME \"x\")"),
              error("GlobalVarError in Disk_IOStart: setstr: cannot store into a global variable"));
    EXPECT_EQ(RunBody("(logint (getra 63))"),
              error("BuiltinArgError in Disk_IOStart: getra: depth 63 is out of bounds [0 - 62]"));
    EXPECT_EQ(
        RunScript("(defstring s) (vprobe Disk_IOStart (getgueststr s 256 0))"),
        error("BuiltinArgError in Disk_IOStart: getgueststr: length 256 exceeds maximum 255"));
    EXPECT_EQ(RunBody("(logstr (substr \"abc\" 200 56))"),
              error("StringOverflowError in Disk_IOStart: substring outside of legal range"));
}

// Each wrap puts one more try around the rest. With five, entering the innermost one fails; the
// handler of the try around it catches that and prints the description, in place of the 1.
TEST_F(Script, TriesNestFourDeep) {
    std::string body = "(logint 1)";
    const auto wrap = [&] { body = "(try " + body + " (logstr (excdesc)))"; };
    for (int i = 0; i < 4; i++) {
        wrap();
    }
    EXPECT_EQ(RunBody(body), "1");
    wrap();
    EXPECT_EQ(RunBody(body), "exception stack overflow");
}

// own goes from 5 to 6, all from 6 over 12 and 13 to 20, since cmpxchg finds the 13 it expects.
// sprintf reads s twice though s is also its target, and still has to give "abab".
TEST_F(Script, Variables) {
    EXPECT_EQ(RunScript("(definteger own 5) (definteger all 6 \"perdomain\") (defstring s \"ab\")"
                        "(vprobe Disk_IOStart (setint own (+ own 1)) (setint all (+ all own))"
                        "  (fetchadd all 1) (cmpxchg all 13 20) (sprintf s \"%s%s\" s s)"
                        "  (printf \"%d %d %s\" own all s))"),
              "6 20 abab");
    EXPECT_EQ(
        RunScript("(defun twice (x) (* 2 x)) (vprobe Disk_IOStart (logint (twice (twice 3))))"),
        "12");
}

// One key can hold several values, which leave in the order they came: 1, then 2. bagpeek leaves
// the 3 in place, so the loop finds just 15=3, and key 7 is used up by the last bagpeek.
TEST_F(Script, Bags) {
    EXPECT_EQ(
        RunScript("(defbag b 5) (definteger c) (definteger k) (definteger v)"
                  "(vprobe Disk_IOStart"
                  "  (baginsert b 7 1) (baginsert b 7 2) (baginsert b 15 3)"
                  "  (logint (bagremove b 7)) (logint (bagpeek b 15)) (logint (bagremove b 7))"
                  "  (for 0 (bagiterate b c k v) 0 (printf \" %d=%d\" k v))"
                  "  (bagpeek b 7))"),
        "132 15=3VProbe QEV error: BagKeyError in Disk_IOStart: key 7 not found in bag 'b'\n");
    // The loop's body runs before its step, so keys start at 0 and eight of them fit into a bag
    // declared for 5; key 8 is the first refused.
    EXPECT_EQ(RunScript("(defbag b 5) (definteger i)"
                        "(vprobe Disk_IOStart (for 0 1 (setint i (+ i 1)) (baginsert b i i)))"),
              "VProbe QEV error: BagOverflowError in Disk_IOStart: bag 'b' is full, cannot insert "
              "key 8\n");
}

// Key (1, x) collects 3, 5 and 1: sum 9, average 3. pct% is the share of the sums, 9 of 10, and
// not of the counts, which would be 75%.
TEST_F(Script, Aggregates) {
    EXPECT_EQ(RunScript("(defaggr a 1 1)"
                        "(vprobe Disk_IOStart (aggr a (1) (\"x\") 3) (aggr a (1) (\"x\") 5)"
                        "  (aggr a (0) (\"y\") 1) (aggr a (1) (\"x\") 1) (printa a \"%5d|%s|\"))"),
              "intKey0|strKey0|      avg     count       min       max   pct%\n"
              "    0|y|        1         1         1         1  10.0%\n"
              "    1|x|        3         3         1         5  90.0%\n");
    // After clearaggr, printa writes nothing, not even the headings. Then only key 9 is there, and
    // the format picks the columns by name or number.
    EXPECT_EQ(
        RunScript("(defaggr a 1 0) (vprobe Disk_IOStart (aggr a (7) () 1) (printa a)"
                  " (clearaggr a) (printa a) (aggr a (9) () 2) (printa a \"%count$=d %0$=d\"))"),
        "intKey0                count   pct%\n"
        "               0x7         1 100.0%\n"
        "count intKey0\n1 9\n");
}

TEST_F(Script, Stacks) {
    // What fired, and who called that: at least this function.
    const std::string text = RunBody("(printstack) (logint (!= (getra) 0))");
    EXPECT_TRUE(text.starts_with("\n\t[0x")) << text;
    EXPECT_TRUE(text.ends_with("\n1")) << text;
    EXPECT_GE(std::ranges::count(text, '\t'), 2) << text;
    // Addresses are running sums in hex: 10, 10+2000, 2010-8. The 3 behind GUEST is a flag and
    // isn't printed. An offset of 0 is left out, as at 4000.
    EXPECT_EQ(RunBody("(printstack \"VMM_10+2000-8:GUEST3_4000\")"),
              "\n\t[0x10] <no symbol>\n\t[0x2010] function+0x10\n\t[0x2008] function+0x8\n"
              "\t[0x4000] function\n");
    EXPECT_EQ(RunBody("(printstack \"VMM+\")"),
              "VProbe drain error: printstack: invalid stack trace\n"
              "VProbe drain error:    'VMM+'\n");
}

// Output is in the order of the firings, whoever made them, and nobody sees half of one.
TEST_F(Script, ThreadsPrintInTurn) {
    scriptTest::TextFile output;
    VpDrain_SetFiles(output.Get(), output.Get());
    std::string error;
    ASSERT_TRUE(
        VpLoadScript("(vprobe Disk_IOStart (logint ARG0) (logint ARG0) (logstr \" \"))", &error));
    VpStartScript();
    // The context the other threads fire with. They may share it because each is joined before the
    // next begins: a queue takes one writer at a time.
    VpThreadCtx* const other = engine_.AddContext();
    std::string expected;
    for (uint64_t i = 0; i < 6; i++) {
        const auto fire = [i] { VProbe_FireStatic(VProbeStatic::Disk_IOStart, i); };
        if (i % 3 == 0) {
            fire();
        } else {
            std::thread([&] {
                scriptTest::currentContext = other;
                fire();
            }).join();
        }
        // Each firing prints its number twice: 11 * 3 is "33". For 0 the product gives a single
        // digit, hence the "00" put in its place below.
        expected += std::to_string(11 * i) + " ";
    }
    scriptTest::Engine::Drain();
    EXPECT_EQ(output.Text(), "00 " + expected.substr(2));

    // A firing that hasn't ended holds back what came later.
    VpQueueBeginFiring(&other->queue, &VpGetInstance()->globalData->sequence);
    VpQueueWrite(&other->queue, VP_ENTRY_ERROR, "first ", 7);
    scriptTest::Engine::Drain();
    EXPECT_FALSE(output.Text().ends_with("first "));
    VpQueueEndFiring(&other->queue);
    scriptTest::Engine::Drain();
    EXPECT_TRUE(output.Text().ends_with("first "));
    VpStopScript();
    VpUnloadScript();
    VpDrain_SetFiles(nullptr, nullptr);
}

// With the drain thread, as in a machine: load, run and unload while threads fire.
TEST_F(Script, LoadsWhileThreadsFire) {
    ASSERT_TRUE(VpDrain_Create());
    std::atomic<bool> done = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; i++) {
        // The capture is evaluated in this thread, so contexts are added one after the other,
        // while earlier threads may already fire.
        threads.emplace_back([&, context = engine_.AddContext()] {
            scriptTest::currentContext = context;
            context->windowStart = UINT64_MAX;  // it does nothing else, which would end the script
            while (!done) {
                VProbe_FireStatic(VProbeStatic::Disk_IOStart, 1);
            }
        });
    }
    for (int i = 0; i < 30; i++) {
        scriptTest::TextFile output;
        VpDrain_SetFiles(output.Get(), output.Get());
        std::string error;
        // n and the count of the aggregate are two independent tallies of the same firings. All
        // threads use one key of the bag; the try swallows the errors its operations raise.
        ASSERT_TRUE(
            VpLoadScript("(defaggr a 1 0) (definteger n 0 \"perdomain\") (defbag b 64)"
                         "(vprobe Disk_IOStart (fetchadd n 1) (aggr a (ARG0) () 1)"
                         "  (try (do (baginsert b ARG0 1) (bagremove b ARG0)) 0))"
                         "(vprobe QEVUnload (printf \"%d\\n\" n)"
                         "  (printa a \"%0$=d%count$=d\"))",
                         &error))
            << error;
        // Only the difference to `before` is used, so it doesn't matter what earlier rounds have
        // counted; being unsigned, it holds across a wrap as well.
        const auto countFirings = [] {
            uint32_t count = 0;
            for (const VpThreadCtx* context : VpThreadCtxs()) {
                count += context->fireCount;
            }
            return count;
        };
        const uint32_t before = countFirings();
        VpDrain_Begin();
        VpStartScript();
        while (countFirings() - before < 1000) {
            std::this_thread::yield();
        }
        VpStopScript();
        VpDrain_Finish();
        VpUnloadScript();
        VpDrain_SetFiles(nullptr, nullptr);
        // Each firing was counted in both ways.
        const std::string text = output.Text();
        const std::string count = text.substr(0, text.find('\n'));
        // With 1234 firings: "1234", the headings, then key 1 and the count run together as
        // "11234".
        EXPECT_EQ(text, count + "\nintKey0count\n1" + count + "\n");
    }
    // The threads refer to `done`, so they must be joined before the function returns.
    done = true;
    for (std::thread& thread : threads) {
        thread.join();
    }
    VpDrain_Destroy();
}

// Probes that take nearly all of a thread's time end the script, unless it was for a moment.
TEST_F(Script, OverheadIsLimited) {
    constexpr uint64_t kWindow = 4'000'000'000;
    constexpr int kEnoughToMeasure = 11;
    // Only two full windows in a row are too much. A single one is forgiven, whether the half-used
    // one comes before or after it.
    const struct {
        uint64_t overheads[2];  // of windows that follow each other
        bool isTooMuch;
    } kCases[] = {
        {{kWindow / 2, kWindow / 2}, false},
        {{kWindow, kWindow / 2}, false},
        {{kWindow / 2, kWindow}, false},
        {{kWindow, kWindow}, true},
    };
    for (const auto& [overheads, isTooMuch] : kCases) {
        scriptTest::TextFile output;
        VpDrain_SetFiles(output.Get(), output.Get());
        std::string error;
        ASSERT_TRUE(VpLoadScript("(vprobe Disk_IOStart)", &error));
        VpStartScript();
        VpThreadCtx* const context = scriptTest::currentContext;
        for (const uint64_t overhead : overheads) {
            // Makes the context look as if its window had begun kWindow ticks ago and probes had
            // taken `overhead` of them, so that the test needn't spend that time.
            context->windowStart = __rdtsc() - kWindow;
            context->overhead = overhead;
            for (int i = 0; i < kEnoughToMeasure; i++) {
                VProbe_FireStatic(VProbeStatic::Disk_IOStart);
            }
        }
        EXPECT_EQ(vprobeExecMask, isTooMuch ? 0u : 1u);
        scriptTest::Engine::Drain();
        EXPECT_EQ(output.Text(), isTooMuch ? "VProbe: aborting due to high cpu-overhead.\n" : "");
        EXPECT_EQ(scriptTest::unloadRequests, isTooMuch ? 1 : 0);
        VpUnloadScript();
        VpDrain_SetFiles(nullptr, nullptr);
    }
}

// Scripts that take whatever they can get.
TEST_F(Script, HostileOnesEnd) {
    const std::string deep = "(defun f (n) (f (+ n 1))) (vprobe Disk_IOStart (f 0))";
    EXPECT_EQ(RunScript(deep),
              "VProbe QEV error: StackOverflowError in Disk_IOStart: out of stack space\n");
    // More values on the stack than there is room for.
    std::string sum = "(+";
    for (int i = 0; i < 3000; i++) {
        sum += " 1";
    }
    EXPECT_EQ(RunBody("(logint " + sum + "))"),
              "VProbe QEV error: StackOverflowError in Disk_IOStart: out of stack space\n");
    // More output than the queue takes.
    const std::string flood = RunBody("(for 0 1 0 (logstr \"0123456789\"))");
    // Nothing of a firing is read before it ends, so no reader can make room for this endless
    // loop: the ring fills, and the output ends at its marker.
    EXPECT_TRUE(flood.ends_with("\nVProbe: Truncating output data (vpqueue overflow)\n"));
    EXPECT_EQ(scriptTest::unloadRequests, 1);
    // A key longer than any.
    EXPECT_EQ(RunScript("(defstring s) (defaggr a 0 2) (vprobe Disk_IOStart"
                        " (sprintf s \"%255d\" 1) (aggr a () (s s) 1))"),
              "VProbe QEV error: AggrKeyOverflowError in Disk_IOStart: key length exceeds maximum "
              "440 bytes\n");
    // Integers in the place of strings.
    EXPECT_EQ(RunBody("(printf \"%s\" 100000)"),
              "VProbe QEV error: TypeError in Disk_IOStart: invalid variable in sprintf\n");
}

}  // namespace
