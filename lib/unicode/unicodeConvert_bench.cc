// UTF-8 validation beside the host's conversion of multi-byte strings, the call that a program
// without a validator checks its text with.
#include <benchmark/benchmark.h>

#include <clocale>
#include <cstring>
#include <cwchar>
#include <string>

#include "lib/unicode/unicodeConvert.h"

namespace {

// Adds whole lines, so no character is cut: the ASCII line of 62 bytes goes in 67 times and gives
// 4154. An empty line would never end the loop.
std::string Text(const char* line) {
    std::string text;
    while (text.size() < 4096) {
        text += line;
    }
    return text;
}

const std::string ascii = Text("/machines/first/disk-0001.img: opened for reading and writing\n");
// The literal is split before the "e" because a hex escape takes in the hex digits that follow it.
const std::string mixed = Text(
    "/machines/gr\xC3\xBC\xC3\x9F"
    "e/\xE6\x97\xA5\xE6\x9C\xAC.img: opened\n");

void Validator(benchmark::State& state, const std::string* text) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(UTF8Validator_IsValid(text->c_str()));
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text->size()));
}

void HostConversion(benchmark::State& state, const std::string* text) {
    // mbsrtowcs decodes by LC_CTYPE, so without this locale it wouldn't be reading UTF-8.
    if (setlocale(LC_CTYPE, "C.UTF-8") == nullptr) {
        state.SkipWithError("no UTF-8 locale");
        return;
    }
    for (auto _ : state) {
        // Without a destination the call only counts characters and ignores the size of 0.
        const char* source = text->c_str();
        mbstate_t conversion{};
        benchmark::DoNotOptimize(mbsrtowcs(nullptr, &source, 0, &conversion));
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text->size()));
}

BENCHMARK_CAPTURE(Validator, ascii, &ascii);
BENCHMARK_CAPTURE(HostConversion, ascii, &ascii);
BENCHMARK_CAPTURE(Validator, mixed, &mixed);
BENCHMARK_CAPTURE(HostConversion, mixed, &mixed);

}  // namespace
