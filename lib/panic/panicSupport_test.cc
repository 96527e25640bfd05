/*
 * Tests the panic helpers together with the backtrace and symbol code they rely on. The address
 * space reserve gets its size from reservedKB through the ConfigDB_GetInt32 defined at the end,
 * which gives every other key its default. The backtrace tests compare captured return addresses
 * with the address of Inner, and Print collects printed lines in `printed`. Tests that look at log
 * lines use the LogTest fixture and start its file first.
 */
#include "lib/panic/panicSupport.h"

#include <dlfcn.h>
#include <gmock/gmock.h>

#include <thread>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/log/testing/logTest.h"
#include "lib/panic/backtrace.h"
#include "lib/panic/coreDumpSymbol.h"

using testing::Contains;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

namespace {

// Also serves as an address without a name: with internal linkage it is no symbol of the dynamic
// loader.
int reservedKB;

TEST_F(LogTest, AddressSpaceIsReservedOnceAndWithinLimits) {
    ASSERT_NE(StartFile(), nullptr);
    // Above the limit of 20,480, so the logged size shows the cut. The second call must add no
    // line.
    reservedKB = 50'000;
    Panic_ReserveCoreDumpSpace();
    Panic_ReserveCoreDumpSpace();
    const std::vector<std::string> lines = Lines();
    ASSERT_EQ(lines.size(), 1U);
    EXPECT_THAT(lines[0], HasSubstr("size:20480KB)"));
}

TEST(PanicSupport, BreakWithoutADebuggerGoesOn) {
    Panic_SetBreakOnPanic(1);
    Panic_BreakOnPanic();
    Panic_SetBreakOnPanic(0);
    EXPECT_FALSE(Panic_IsBreakIntoDebugger());
}

// ---- Backtraces ------------------------------------------------------------------------------

using CaptureFn = size_t (*)(size_t, size_t, void**);

// Kept out of line so that it has a frame of its own, which the captures must find first.
__attribute__((noinline)) size_t Inner(CaptureFn capture, size_t skip, size_t max, void** frames) {
    const size_t count = capture(skip, max, frames);
    __asm__ volatile("" ::: "memory");  // not a tail call
    return count;
}

TEST(Backtrace, CapturesTheCallers) {
    for (CaptureFn capture : {Backtrace_Capture, Backtrace_CaptureUnwind}) {
        void* all[200];
        const size_t count = Inner(capture, 0, 200, all);
        ASSERT_GT(count, 3U);
        ASSERT_LE(count, 100U);
        EXPECT_EQ(all[count], nullptr);
        const auto inner = reinterpret_cast<uintptr_t>(&Inner);
        // The subtraction is unsigned: an address below Inner wraps to a huge number, so one
        // comparison checks both ends.
        EXPECT_LT(reinterpret_cast<uintptr_t>(all[0]) - inner, 200U);

        // Three frames need four slots, because a null follows the last one.
        void* some[4] = {};
        EXPECT_EQ(Inner(capture, 1, 3, some), 3U);
        // Skipping one frame shifts the indexes by one. Index 0 isn't compared: it lies in this
        // test's body, where the two calls return to different places.
        EXPECT_EQ(some[1], all[2]);
        EXPECT_EQ(some[3], nullptr);
        EXPECT_EQ(Inner(capture, 100, 3, some), 0U);
        EXPECT_EQ(some[0], nullptr);
        EXPECT_EQ(Inner(capture, 0, 0, some), 0U);
    }
}

std::vector<std::string> printed;

void Print(void*, const char* format, ...) __attribute__((format(printf, 2, 3)));
void Print(void*, const char* format, ...) {
    char line[1024];
    va_list args;
    va_start(args, format);
    vsnprintf(line, sizeof line, format, args);
    va_end(args);
    printed.push_back(line);
}

TEST(Backtrace, PrintsRegistersAndSymbols) {
    printed.clear();
    BacktraceOptions options;
    options.maxFrames = 2;
    options.bugNumber = 42;
    options.prefix = "> ";
    options.suffix = "<";
    options.symbolStyle = &CoreDumpSymbolStyleShort;
    Backtrace_Print(&options, Print, nullptr);
    // One heading, two lines of registers and two of symbols, as maxFrames is 2.
    ASSERT_EQ(printed.size(), 5U);
    EXPECT_EQ(printed[0], "> Backtrace for bugNr=42<");
    EXPECT_THAT(printed[2], MatchesRegex("> Backtrace.1. [0-9a-f]{16} rip=[0-9a-f]{16} rbx=.*<"));
    EXPECT_THAT(printed[3], MatchesRegex("> SymBacktrace.0. [0-9a-f]{16} rip=[0-9a-f]{16} in .+<"));
}

TEST(CoreDumpSymbol, NamesAddresses) {
    // One byte past the start, so the lookup must find the function around an address, not just an
    // exact match.
    const auto named = reinterpret_cast<uintptr_t>(dlsym(RTLD_DEFAULT, "getpid")) + 1;
    const auto unnamed = reinterpret_cast<uintptr_t>(&reservedKB);
    EXPECT_THAT(CoreDumpSymbolLookup(named, &CoreDumpSymbolStyleLegacyUtil),
                MatchesRegex("function .*getpid in object .*libc.* loaded at [0-9a-f]{16}"));
    EXPECT_THAT(CoreDumpSymbolLookup(named),
                MatchesRegex(".*libc.* base 0x[0-9a-f]{16}. .*getpid"));
    EXPECT_THAT(CoreDumpSymbolLookup(unnamed, &CoreDumpSymbolStyleShort),
                MatchesRegex("<.*panicSupport_test>[+]0x[0-9a-f]+"));
    EXPECT_STREQ(CoreDumpSymbolLookup(1), "[no module data] ???");

    const char* text = CoreDumpSymbolLookup(named + 1);
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++) {
        threads.emplace_back([=] {
            for (uintptr_t address = named; address < named + 100; address++) {
                CoreDumpSymbolLookup(address);
            }
            // Compares pointers, not texts: the stored text must stay in place while eight threads
            // look up the same addresses.
            EXPECT_EQ(CoreDumpSymbolLookup(named + 1), text);
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

TEST_F(LogTest, LoadedObjectsCoverTheirCode) {
    ASSERT_NE(StartFile(), nullptr);
    Backtrace_LogLoadedObjects(true);
    const auto code = reinterpret_cast<uintptr_t>(&Inner);
    int covering = 0;
    for (const std::string& line : Lines()) {
        uintptr_t start;
        uintptr_t end;
        // The range excludes its end. `start` and `end` are read only after both were parsed.
        if (sscanf(line.c_str(), "I125: [0x%lX-0x%lX)", &start, &end) == 2 && start <= code &&
            code < end) {
            EXPECT_THAT(line, HasSubstr("panicSupport_test"));
            covering++;
        }
    }
    EXPECT_EQ(covering, 1);
}

}  // namespace

int32_t ConfigDB_GetInt32(int32_t defaultValue, const char* key, ...) {
    // Building a std::string makes this a comparison of texts instead of pointers.
    return key == std::string("panic.addrSpaceReservedKB") ? reservedKB : defaultValue;
}
