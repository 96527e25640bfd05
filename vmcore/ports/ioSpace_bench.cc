// What the process adds to a guest's access to a port: finding who serves it, and the call of the
// monitor. The handler itself is called directly for comparison. Leaving the guest for the access
// costs about a microsecond.
#include "vmcore/ports/ioSpace.h"

#include <benchmark/benchmark.h>

#include <cstdlib>

#include "lib/moduleTable/moduleRows.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/monitorAction.h"
#include "vmcore/ports/ioSpaceShared.h"
#include "vmcore/userCalls.h"

// Each variable is looked up once.
void* SharedArea_GetPerVM(const char*, size_t size) { return calloc(1, size); }
void MonitorAction_EnqueueMsg(const MonitorActionMsg&, int) {}

namespace {

uint32_t Handle(void*, uint16_t, uint32_t count, uint32_t, uint32_t, void* buffer) {
    benchmark::DoNotOptimize(*static_cast<uint8_t*>(buffer));
    return count;
}

void HandlerAlone(benchmark::State& state) {
    IOSpaceHandler handler = Handle;
    benchmark::DoNotOptimize(handler);
    uint32_t value = 0x41;
    for (auto _ : state) {
        handler(nullptr, 0xE9, 1, 1, IOSPACE_OUT, &value);
    }
}
BENCHMARK(HandlerAlone);

void FindAndServe(benchmark::State& state) {
    static VM vm;
    vm.numVCPUs = 1;
    theCurrentVM = &vm;
    if (theIOSpace == nullptr) {
        MX_Setup();
        benchmark::DoNotOptimize(PowerOnModule("IOSpace"));
        for (uint16_t port = 0; port < 300; port++) {
            IOSpace_RegisterPort({.port = port, .name = "", .owner = 1}, Handle, nullptr);
        }
    }
    static UserCallBlock block;
    UserCall_GetEntry(USERCALL_COMPACT_PORTS)->handler(&block);
    auto* request = block.As<IOSpaceUserRequest>();
    request->count = 1;
    request->size = 1;
    request->direction = IOSPACE_OUT;
    IOSpaceLookups lookups;
    for (auto _ : state) {
        const IOSpaceAccessScope access(0xE9, &lookups);
        request->portOrValue = 0xE9;
        request->handler = access.Entry()->handler;
        UserCall_GetEntry(USERCALL_PORT_ACCESS)->handler(&block);
    }
}
BENCHMARK(FindAndServe);

}  // namespace
