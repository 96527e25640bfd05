// Loading and saving a large configuration, beside reading the bytes alone.
#include "lib/dict/dictionary.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <fstream>

#include "lib/misc/testing/testDirectory.h"
#include "lib/unicode/unicode.h"

namespace {

constexpr int kLines = 2000;

// A file of the usual mixture: mostly pairs, some comments.
class File {
  public:
    File() {
        std::ofstream file(Path());
        file << ".encoding = \"UTF-8\"\n";
        for (int i = 1; i < kLines; i++) {
            if (i % 20 == 0) {
                file << "# disks of controller " << i / 20 << '\n';
            } else {
                file << "scsi" << i / 20 << ':' << i % 20 << ".fileName = \"disk-" << i
                     << ".vuvu\"\n";
            }
        }
    }
    std::string Path() const { return directory_.Path("vm.qev"); }

  private:
    TestDirectory directory_;
};

const File& TheFile() {
    static const File file;
    return file;
}

void ReadBytes(benchmark::State& state) {
    std::string text(1 << 20, '\0');
    for (auto _ : state) {
        const int fd = open(TheFile().Path().c_str(), O_RDONLY);
        benchmark::DoNotOptimize(read(fd, text.data(), text.size()));
        close(fd);
    }
}
BENCHMARK(ReadBytes);

void Load(benchmark::State& state) {
    for (auto _ : state) {
        const DictionaryPtr dict = Dictionary_Create();
        if (!Dictionary_LoadUTF8(dict.get(), TheFile().Path().c_str(), nullptr)) {
            state.SkipWithError("not loaded");
        }
    }
}
BENCHMARK(Load);

void WriteToBuffer(benchmark::State& state) {
    const DictionaryPtr dict = Dictionary_Create();
    (void)Dictionary_LoadUTF8(dict.get(), TheFile().Path().c_str(), nullptr);
    for (auto _ : state) {
        std::string text;
        benchmark::DoNotOptimize(
            Dictionary_WriteToBuffer(dict.get(), DictionaryEncrypt::Yes, &text));
    }
}
BENCHMARK(WriteToBuffer);

}  // namespace
