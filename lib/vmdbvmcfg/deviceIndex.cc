#include "lib/vmdbvmcfg/deviceIndex.h"

namespace {

// -1 also for a node that the class doesn't have.
int32_t GetNumber(VmdbCtx* context, const std::string& path) {
    int32_t number;
    return Vmdb_IsSchemaPath(context, path) == VMDB_SUCCESS &&
                   Vmdb_GetInt(context, path, &number) >= 0
               ? number
               : -1;
}

}  // namespace

VmdbError VmdbVmCfgDevIndexBuild(VmdbCtx* context, VmdbVmCfgDevIndex* index) {
    index->clear();
    std::string element = "dev/#/";
    VmdbError next;
    while ((next = Vmdb_GetNextSibling(context, element, &element)) == VMDB_SUCCESS) {
        VmdbVmCfgDevRecord record{.path = element};
        std::string className;
        if (Vmdb_GetBool(context, element + "present", &record.present) < 0 ||
            Vmdb_Get(context, element + "class", &className) < 0 || className.empty()) {
            continue;
        }
        const std::string classNode = element + "class/" + className + "/";
        record.index = GetNumber(context, classNode + "ix");
        record.controllerIndex = GetNumber(context, classNode + "ctlrIx");
        index->emplace(className, record);
    }
    return next;
}

const VmdbVmCfgDevRecord* VmdbVmCfgDevIndexLookup(const VmdbVmCfgDevIndex& index,
                                                  std::string_view className,
                                                  std::optional<int32_t> controller,
                                                  std::optional<int32_t> number) {
    const VmdbVmCfgDevRecord* removed = nullptr;
    const auto [begin, end] = index.equal_range(className);
    for (auto at = begin; at != end; ++at) {
        const VmdbVmCfgDevRecord& record = at->second;
        if ((number && *number != record.index) ||
            (controller && *controller != record.controllerIndex)) {
            continue;
        }
        if (record.present) {
            return &record;
        }
        removed = &record;
    }
    return removed;
}
