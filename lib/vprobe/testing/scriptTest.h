// For tests and benchmarks of probe scripts: an engine without a machine. Included by one source of
// a program, as it stands for the engine's environment.
#pragma once

#include <sys/mman.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

#include "lib/thread/vthread.h"
#include "lib/vprobe/drain.h"
#include "lib/vprobe/engine.h"
#include "lib/vprobe/environment.h"
#include "lib/vprobe/exec.h"
#include "lib/vprobe/fire.h"
#include "lib/vprobe/probe.h"

namespace scriptTest {

inline thread_local VpThreadCtx* currentContext = nullptr;
inline int watched = 0;  // places in the guest
inline int unloadRequests = 0;

// A stream whose text can be read at any time.
class TextFile {
  public:
    TextFile() : _file(open_memstream(&_text, &_size)) {}
    ~TextFile() {
        fclose(_file);
        free(_text);
    }
    TextFile(const TextFile&) = delete;
    TextFile& operator=(const TextFile&) = delete;
    FILE* Get() { return _file; }
    std::string Text() {
        fflush(_file);
        return {_text, _size};
    }

  private:
    char* _text = nullptr;
    size_t _size = 0;
    FILE* _file;
};

// The engine, with a context for the thread that makes it.
class Engine {
  public:
    Engine() {
        VThread_Init("test");
        VpEngineInit();
        _code = static_cast<VpTransStore*>(
            mmap(nullptr, kCodeSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
        _code->capacity = kCodeSize - sizeof(VpTransStore);
        VpInstanceStart({.execState = &_memory->execState,
                         .transStore = _code,
                         .globalData = &_memory->globalData,
                         .perDomainHeap = _memory->heap});
        VpSetProbeTables(&_memory->staticProbes, &_memory->dynamicProbes);
        currentContext = AddContext();
        unloadRequests = 0;
    }
    ~Engine() {
        VpInstanceStop();
        VpEngineExit();
        VpSetProbeTables(nullptr, nullptr);
        currentContext = nullptr;
        munmap(_code, kCodeSize);
    }
    Engine(const Engine&) = delete;
    Engine& operator=(const Engine&) = delete;

    VpThreadCtx* AddContext() {
        _contexts.push_back(std::make_unique<VpThreadCtx>());
        VpRegisterThreadCtx(_contexts.back().get());
        return _contexts.back().get();
    }
    // Hands on what is in the queues.
    static void Drain() {
        const ExclLockScope lock(safeCallLock);
        while (VpDrainPass(VpGetInstance())) {
        }
    }

  private:
    static constexpr size_t kCodeSize = 65536;
    struct Memory {
        VpExecState execState;
        VpGlobalData globalData;
        VpStaticProbes staticProbes;
        VpDynamicProbes dynamicProbes;
        alignas(32) char heap[131072];
    };
    std::unique_ptr<Memory> _memory = std::make_unique<Memory>();
    VpTransStore* _code;
    std::vector<std::unique_ptr<VpThreadCtx>> _contexts;
};

// What a script prints whose probes are at Disk_IOStart, which fires once with the values; or why
// it doesn't load.
inline std::string RunScript(const std::string& script,
                             std::initializer_list<uint64_t> values = {}) {
    TextFile output;
    VpDrain_SetFiles(output.Get(), output.Get());
    std::string error;
    if (!VpLoadScript(script, &error)) {
        VpDrain_SetFiles(nullptr, nullptr);
        return "error: " + error;
    }
    VpStartScript();
    const std::vector<uint64_t> words = values;
    VProbeFire(VProbeStatic::Disk_IOStart, words.size(), words.data());
    VpStopScript();
    Engine::Drain();
    VpUnloadScript();
    VpDrain_SetFiles(nullptr, nullptr);
    return output.Text();
}
// The same with a body alone.
inline std::string RunBody(const std::string& body, std::initializer_list<uint64_t> values = {}) {
    return RunScript("(vprobe Disk_IOStart " + body + ")", values);
}

}  // namespace scriptTest

VpThreadCtx* VpCurrentCtx() { return scriptTest::currentContext; }
uint64_t VpEnvTime() {
    return static_cast<uint64_t>(std::chrono::steady_clock::now().time_since_epoch().count());
}
uint64_t VpEnvTSCHz() { return 2'000'000'000; }
bool VpEnvWatchGuest(const VpDynamicProbe&) { return ++scriptTest::watched <= 4; }
bool VpEnvHasBreakpoints() { return true; }
void VpEnvForgetGuest() { scriptTest::watched = 0; }
void VpEnvRequestUnload() { scriptTest::unloadRequests++; }
std::optional<VpDomSyms::Symbol> VpEnvSymbol(VpDomain, uint64_t address) {
    if (address < 0x1000) {
        return {};
    }
    return VpDomSyms::Symbol{"function", static_cast<uint32_t>(address % 0x1000)};
}
