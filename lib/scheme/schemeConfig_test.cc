/*
 * Runs small Scheme programs through the configuration primitives and compares the printed result
 * and, in the first test, what the host was asked. There, each program gets a fake host and a
 * child interpreter whose context carries a pointer to that host. The callbacks in kOps get the
 * pointer back as client data, answer from the host's tables and append to its log, which is
 * compared with the expected text. The second test sets up no host, because the number comes from
 * the text of the address alone.
 */
#include "lib/scheme/schemeConfig.h"

#include <gtest/gtest.h>

#include <map>
#include <string>

namespace {

// Answers from two tables and writes down what it was asked.
struct FakeHost {
    std::map<std::string, std::string> config;
    std::map<std::string, std::string> parameters;
    std::string calls;
};

FakeHost* Of(void* data) { return static_cast<FakeHost*>(data); }

// Serves the 64-bit, 32-bit, boolean and tri-state slots alike. The default goes into the log as
// the host received it, after the primitive's conversion, so a default of #t shows up as 1.
template <typename T>
T GetNumber(T defaultValue, const std::string& key, void* data) {
    Of(data)->calls += key + "=" + std::to_string(defaultValue) + " ";
    const auto found = Of(data)->config.find(key);
    return found == Of(data)->config.end() ? defaultValue
                                           : static_cast<T>(std::stoll(found->second));
}

// The callbacks for notSet and getHostParameter write nothing to the log, so an empty log in their
// cases doesn't mean that the host wasn't asked.
const SchemeHostOps kOps = {
    .getInt64 = GetNumber<int64_t>,
    .getInt32 = GetNumber<int32_t>,
    .getString = [](const char* defaultValue, const std::string& key,
                    void* data) -> std::optional<std::string> {
        // Logs only whether a default came, which tells nil in the program from a text.
        Of(data)->calls += key + (defaultValue == nullptr ? "=null " : "=text ");
        const auto found = Of(data)->config.find(key);
        if (found != Of(data)->config.end()) {
            return found->second;
        }
        return defaultValue == nullptr ? std::nullopt : std::optional<std::string>(defaultValue);
    },
    .getBool = GetNumber<bool>,
    .getTriState = GetNumber<int32_t>,
    .notSet = [](const std::string& key, void* data) { return !Of(data)->config.contains(key); },
    .getHostParameter = [](const std::string& name, void* data) -> std::optional<std::string> {
        const auto found = Of(data)->parameters.find(name);
        return found == Of(data)->parameters.end() ? std::nullopt
                                                   : std::optional<std::string>(found->second);
    },
    .appendMessage =
        [](const std::string& format, const std::string& first, const std::string& second,
           const std::string& third,
           void* data) { Of(data)->calls += format + "|" + first + "|" + second + "|" + third; },
};

TEST(SchemeConfig, ConvertsBetweenTheProgramAndItsHost) {
    // 4294967297 is 2^32 + 1, so its low 32 bits are 1, and both the result and the logged default
    // of vmconfig-getlong are 1. In the msglist-append case with three arguments the number 1
    // isn't a text and arrives as an empty one, hence "a||c".
    static const struct {
        const char* text;
        const char* value;
        const char* calls;
    } kCases[] = {
        {R"((vmconfig-getint64 4294967297 "a"))", "4294967297", "a=4294967297 "},
        {R"((vmconfig-getlong 4294967297 "a"))", "1", "a=1 "},
        {R"((vmconfig-getlong 0 "negative"))", "-5", "negative=0 "},
        {R"((vmconfig-getstr () "guestOS"))", "()", "guestOS=null "},
        {R"((vmconfig-getstr "d" "guestOS"))", "\"d\"", "guestOS=text "},
        {R"((vmconfig-getbool #t "%s%n"))", "true", "%s%n=1 "},
        {R"((vmconfig-getbool "x" "a"))", "()", ""},
        {R"((vmconfig-gettristate -1 "a"))", "-1", "a=-1 "},
        {R"((list (vmconfig-notset "a") (vmconfig-notset "negative")))", "(true . (false . ()))",
         ""},
        {R"((hostconfig-getint "hex"))", "16", ""},
        {R"((hostconfig-getint "text"))", "()", ""},
        {R"((hostconfig-getint "none"))", "()", ""},
        {R"((hostconfig-getstr "text"))", "\"yes\"", ""},
        {R"((hostconfig-getstr "empty"))", "()", ""},
        {R"((hostconfig-getbool "true"))", "true", ""},
        {R"((hostconfig-getbool "text"))", "()", ""},
        {R"((msglist-append "%s and %s" "a" 1 "c"))", "()", "%s and %s|a||c"},
        {R"((msglist-append "%s%s%s%s" "a"))", "()", ""},
        {R"((msglist-append "%d"))", "()", ""},
        {R"((msglist-append "100%"))", "()", ""},
        {"(msglist-append 1)", "()", ""},
        {"(msglist-append)", "()", ""},
    };
    // The interpreter is made after Scheme_Init and released before Scheme_Exit.
    Scheme_Init();
    SchemeInterpPtr interp = SchemeConfig_NewInterp();
    for (const auto& c : kCases) {
        // A new host for each case, so that the log starts empty.
        FakeHost host = {{{"negative", "-5"}},
                         {{"hex", "0x10"}, {"text", "yes"}, {"true", "true"}, {"empty", ""}},
                         ""};
        const SchemeHostContext context = {&kOps, &host};
        SchemeInterpPtr child = Scheme_NewInterp(interp.get());
        Scheme_SetHostContext(&context, child.get());
        // The value may be an address in an arena, so it is printed while the child still exists.
        const SchemeValue value = Scheme_Eval(c.text, child.get());
        ASSERT_TRUE(value) << c.text;
        EXPECT_EQ(Scheme_ToString(value), c.value) << c.text;
        EXPECT_EQ(host.calls, c.calls) << c.text;
    }
    interp.reset();
    Scheme_Exit();
}

TEST(SchemeConfig, ReadsPCIAddresses) {
    // The number is segment * 65536 + bus * 256 + device * 8 + function: "1:2:3:4" gives 65536 +
    // 512 + 24 + 4 = 66076. The largest parts that fit are 65535, 255, 31 and 7, and the cases
    // that give false go one beyond each. A missing segment counts as 0.
    static const struct {
        const char* text;
        const char* value;
    } kCases[] = {{"1:2:3:4", "66076"},
                  {"0000:03:00.1", "769"},
                  {"pciPassthru-3:0.1", "769"},
                  {"3.31.7", "1023"},
                  {"65535:255:31.7", "4294967295"},
                  {"0:256:0.0", "false"},
                  {"0:0:32.0", "false"},
                  {"0:0:0.8", "false"},
                  {"65536:0:0.0", "false"},
                  {"1:2", "false"},
                  {"", "false"},
                  {"99999999999:1:1.1", "false"}};
    Scheme_Init();
    SchemeInterpPtr interp = SchemeConfig_NewInterp();
    for (const auto& c : kCases) {
        // The address is pasted between quotes and read as a Scheme string, so a case with a quote
        // or a backslash would reach the primitive changed.
        const SchemeValue value =
            Scheme_Eval("(parse-dec-sbdf \"" + std::string(c.text) + "\")", interp.get());
        EXPECT_EQ(Scheme_ToString(value), c.value) << c.text;
    }
    interp.reset();
    Scheme_Exit();
}

}  // namespace
