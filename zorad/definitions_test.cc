// What clients know of the management modules, so that no change of a definition breaks them
// unseen.
#include <ostream>
#include <regex>
#include <span>
#include <string>
#include <vector>

#include "gmock/gmock.h"
#include "zorad/definition.h"

namespace {

struct Module {
    std::string name;
    size_t operations;
    size_t commandNodes;  // in the tree database
    size_t fieldNodes;

    bool operator==(const Module&) const = default;
};

void PrintTo(const Module& module, std::ostream* out) {
    *out << "{\"" << module.name << "\", " << module.operations << ", " << module.commandNodes
         << ", " << module.fieldNodes << "}";
}

// In the order of the tree. The messages of Bootstrap and Migrate count as one node.
const std::vector<Module> kModules = {
    {"Serial", 6, 28, 17},
    {"ZoradSample", 12, 38, 29},
    {"NVME", 6, 22, 8},
    {"GuestPeriodic", 0, 1, 8},
    {"VProbe", 4, 9, 15},
    {"Audio", 7, 22, 10},
    {"Monitor", 0, 1, 7},
    {"Tools", 9, 27, 58},
    {"SATA", 6, 22, 8},
    {"UUIDQEV", 1, 3, 5},
    {"VMAutomation", 2, 4, 19},
    {"OverheadMem", 1, 3, 18},
    {"SnapshotTree", 1, 2, 28},
    {"Qtw", 3, 22, 21},
    {"QAT", 0, 1, 7},
    {"Ethernet", 24, 110, 51},
    {"GuestStats", 1, 3, 13},
    {"Disk", 38, 142, 63},
    {"VSock", 5, 17, 10},
    {"Bootstrap", 7, 20, 23},
    {"DizoBridge", 2, 6, 1},
    {"GuestIsolation", 0, 1, 6},
    {"IDE", 0, 1, 7},
    {"Sched", 12, 36, 28},
    {"HotPlugManager", 7, 29, 5},
    {"ConfigParams", 2, 8, 11},
    {"MKS", 10, 34, 47},
    {"PolicyState", 0, 1, 24},
    {"GuestAppMonitor", 0, 1, 3},
    {"HGFS", 11, 43, 18},
    {"GuestMemMaps", 2, 9, 1},
    {"Bios", 9, 27, 12},
    {"Sensor", 9, 41, 36},
    {"HotButton", 0, 1, 2},
    {"EfiVars", 3, 10, 10},
    {"GuestInfo", 0, 1, 10},
    {"Heartbeat", 0, 1, 2},
    {"VMVariable", 2, 8, 1},
    {"PCIBridge", 0, 1, 8},
    {"GuestOps", 30, 168, 1},
    {"Floppy", 5, 22, 17},
    {"NVDimm", 1, 3, 17},
    {"FeatureCompat", 0, 1, 21},
    {"LogQEV", 2, 8, 3},
    {"GuestQuiesce", 2, 10, 1},
    {"Snapshot", 9, 30, 12},
    {"UsbDevice", 7, 33, 12},
    {"VUsb", 7, 28, 22},
    {"Parallel", 4, 18, 12},
    {"PowerState", 5, 15, 10},
    {"ToolsInstallManager", 3, 14, 17},
    {"SCSI", 7, 26, 13},
    {"FaultTolerance", 12, 37, 17},
    {"NamespaceMgr", 7, 35, 30},
    {"VMCI", 1, 4, 8},
    {"VTPM", 1, 3, 4},
    {"MiscOpts", 7, 24, 69},
    {"PCIPassthru", 0, 1, 23},
    {"Upgrade", 3, 9, 7},
    {"GuestOS", 2, 6, 6},
    {"Chipset", 3, 9, 65},
    {"CrashDetector", 0, 1, 2},
    {"Migrate", 6, 19, 13},
};

size_t CountNodes(std::span<const ZoradMember> members) {
    size_t nodes = 0;
    for (const ZoradMember& member : members) {
        nodes += 1 + (member.list ? 2 : 0) + CountNodes(member.members);
    }
    return nodes;
}

Module Count(const ZoradModule& module) {
    size_t commandNodes = module.operations.empty() ? 1 : 0;  // "_empty"
    for (const ZoradOperation& operation : module.operations) {
        commandNodes += 2 + CountNodes(operation.arguments);
    }
    return {module.name, module.operations.size(), commandNodes, 1 + CountNodes(module.fields)};
}

TEST(ZoradDefinitions, DeclareWhatClientsKnow) {
    std::vector<Module> modules;
    for (const ZoradModule* const module : Zorad_GetModules()) {
        modules.push_back(Count(*module));
    }
    EXPECT_THAT(modules, testing::ElementsAreArray(kModules));
}

// A secret hides all that is below it.
void ExpectSecrets(const std::string& place, std::span<const ZoradMember> members) {
    static const std::regex kSecret("passw|token|authBlob|FileKey|vncKey$|^salt$",
                                    std::regex::icase);
    for (const ZoradMember& member : members) {
        if (!member.secret) {
            const bool text = member.type == ZoradType::String || member.type == ZoradType::Bytes;
            EXPECT_FALSE(text && std::regex_search(member.name, kSecret))
                << place << ": " << member.name;
            ExpectSecrets(place, member.members);
        }
    }
}

TEST(ZoradDefinitions, MarkSecrets) {
    for (const ZoradModule* const module : Zorad_GetModules()) {
        ExpectSecrets(module->name, module->fields);
        for (const ZoradOperation& operation : module->operations) {
            ExpectSecrets(std::string(module->name) + "." + operation.name, operation.arguments);
        }
    }
}

}  // namespace
