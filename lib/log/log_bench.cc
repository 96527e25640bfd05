// A log line on its way to a file, beside the same line formatted and written by hand.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

#include "lib/config/cfgView.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

#define LINE                                                                                      \
    "SOCKET %d (%d) %s: %zu bytes of %zu\n", 17, 42, "AsyncTCPSocketRecv", size_t{1460}, size_t { \
        65536                                                                                     \
    }

void BM_BareFormattedWrite(benchmark::State& state) {
    static const TestDirectory directory;
    static const int fd =
        open(directory.Path("bare.log").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
    for (auto _ : state) {
        char line[320];
        const int length = snprintf(line, sizeof line, LINE);
        benchmark::DoNotOptimize(write(fd, line, length));
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_BareFormattedWrite)->ThreadRange(1, 4)->UseRealTime();

void BM_Log(benchmark::State& state) {
    static const TestDirectory directory;
    static LogOutput* const output = [] {
        const std::unique_ptr<CfgView> settings = CfgView_NewDictionary();
        settings->SetString(directory.Path("run.log").c_str(), "log.fileName");
        settings->SetInt32(0, "log.throttleBytesPerSec");
        return Log_StartFileOutput(nullptr, settings.get(), nullptr, false);
    }();
    if (output == nullptr) {
        state.SkipWithError("no log file");
    }
    for (auto _ : state) {
        Log(LINE);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_Log)->ThreadRange(1, 4)->UseRealTime();

// What a line costs that no output takes.
void BM_LogBelowTheLevel(benchmark::State& state) {
    for (auto _ : state) {
        Log_Level(LOG_LEVEL_DEBUG, LINE);
    }
}
BENCHMARK(BM_LogBelowTheLevel);

}  // namespace
