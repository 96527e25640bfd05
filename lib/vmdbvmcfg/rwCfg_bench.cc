// Republishing a configuration that hasn't changed, beside the bare calls that set the same nodes.
#include "lib/vmdbvmcfg/rwCfg.h"

#include <benchmark/benchmark.h>

#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/vmdb/vmdbSchema.h"
#include "lib/vmdbschema/vmSchema.h"
#include "qev/main/config/configLayers.h"

extern "C" const ModuleInitEntry initRow9;  // "Defaults"

namespace {

// The dictionaries and defaults belong to the process, so they are set up once, on the first call.
// Both benchmarks therefore get the same view, and each Machine sets the same keys in it again.
CfgView* Configuration() {
    static CfgView* const view = [] {
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        initRow9.init();
        return ConfigDB_GetCfgView();
    }();
    return view;
}

constexpr const char* kRoot = "/vm/#_QEV/qev/cfgState/val/";

// A machine with 60 devices.
struct Machine {
    // The loops below make 10 + 4 + 8 + 2 + 1 + 15 + 10 + 5 = 55 devices. The sound card and the
    // four that are there without a key bring it to 60.
    Machine() {
        VERIFY(VmdbSchema_Run(db.get(), VmSchema_Declare) >= 0);
        VERIFY(Vmdb_AllocCtx(db.get(), std::nullopt, &context) >= 0);
        VERIFY(Vmdb_SetCurrentPath(context.get(), kRoot) >= 0);
        const auto add = [&](const char* kind, int count) {
            for (int number = 0; number < count; number++) {
                view->SetBool(true, kind + std::to_string(number) + ".present");
            }
        };
        add("ethernet", 10);
        add("serial", 4);
        add("pciBridge", 8);
        add("scsi", 2);
        add("sata", 1);
        // The prefix ends in a colon, so the numbers are those of disks on the controller:
        // "scsi0:0.present" to "scsi0:14.present".
        add("scsi0:", 15);
        add("scsi1:", 10);
        add("sata0:", 5);
        view->SetBool(true, "sound.present");  // with the processors, memory, floppy and display
        // The first publication fills the tree here, outside the timed loops, so that they meet a
        // tree that already agrees with the configuration.
        Publish();
    }
    void Publish() {
        VERIFY(Vmdb_BeginTransaction(context.get()) >= 0);
        VERIFY(VmdbVmCfg_CfgRead(context.get(), "vm.qev", view, 8, 16, nullptr) >= 0);
        VERIFY(Vmdb_EndTransaction(context.get(), VmdbEnd::Commit) >= 0);
    }

    const std::unique_ptr<VmdbDb> db = Vmdb_AllocDb();
    std::unique_ptr<VmdbCtx> context;
    CfgView* const view = Configuration();
};

void Republish(benchmark::State& state) {
    Machine machine;
    for (auto _ : state) {
        machine.Publish();
    }
}
BENCHMARK(Republish);

// The baseline: the paths and values are collected once, before timing, and the loop then sets
// each node to the value it already has, in one transaction as Publish does. What Republish takes
// beyond this is the cost of working out the values.
void BareSets(benchmark::State& state) {
    Machine machine;
    VmdbCtx* const context = machine.context.get();
    std::vector<std::pair<std::string, std::string>> nodes;
    const auto collect = [&](const std::string& path) {
        std::string value;
        VmdbSchemaInfo schema;
        VMDB_TRY(VmdbDb_GetSchemaInfo(machine.db.get(), path, &schema));
        // Nodes of type None hold no value and just group others, so they aren't part of the
        // baseline.
        if (schema.type != VmdbType::None && Vmdb_Get(context, path, &value) == VMDB_SUCCESS) {
            nodes.emplace_back(path, value);
        }
        return VMDB_SUCCESS;
    };
    VERIFY(Vmdb_Walk(context, kRoot, collect, VmdbOrder::ParentsFirst) >= 0);
    for (auto _ : state) {
        VERIFY(Vmdb_BeginTransaction(context) >= 0);
        for (const auto& [path, value] : nodes) {
            VERIFY(Vmdb_SetIfModified(context, path, value, nullptr) >= 0);
        }
        VERIFY(Vmdb_EndTransaction(context, VmdbEnd::Commit) >= 0);
    }
    state.counters["nodes"] = static_cast<double>(nodes.size());
}
BENCHMARK(BareSets);

}  // namespace
