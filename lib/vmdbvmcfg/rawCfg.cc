#include "lib/vmdbvmcfg/rawCfg.h"

#include "lib/dict/dictionary.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/vmdbvmcfg/mapRows.h"

namespace {

// The annotation and the guest's variables stay out of the log, but they are the client's to edit.
bool IsHidden(const std::string& key) {
    return Dictionary_IsSecretName(key) && !StrUtil_EqualsNoCase(key, "annotation") &&
           !StrUtil_StartsWithNoCase(key, "guestinfo.");
}

VmdbError Read(VmdbCtx* context, CfgView* view) {
    VmdbVmCfgSeenSet seen;
    VmdbError result = VMDB_SUCCESS;
    const auto readEntry = [&](const std::string& key, const std::string& text, int) {
        if (!IsHidden(key)) {
            const std::string entry =
                VmdbVmCfgElementPath("all/", static_cast<uint32_t>(seen.size()));
            seen.insert(entry);
            result = Vmdb_SetIfModified(context, entry + "key", key, nullptr);
            if (result >= 0) {
                result = Vmdb_SetIfModified(context, entry + "value", text, nullptr);
            }
        }
        return result >= 0;
    };
    view->Iterate(readEntry, false);
    VMDB_TRY(result);
    return VmdbVmCfgRemoveOthers(context, "all/", seen);
}

VmdbError Write(VmdbCtx* context, CfgView* view) {
    std::string entry = "all/#/";
    VmdbError next;
    while ((next = Vmdb_GetNextSibling(context, entry, &entry)) == VMDB_SUCCESS) {
        std::string key;
        std::string value;
        VMDB_TRY(Vmdb_Get(context, entry + "key", &key));
        VMDB_TRY(Vmdb_Get(context, entry + "value", &value));
        if (!key.empty() && !view->SetText(value, key)) {
            return VMDB_NO_PERMISSION;
        }
    }
    return next;
}

VmdbError Finish(const char* function, VmdbError result) {
    if (result < 0) {
        Log("%s failed ret = %s\n", function, Vmdb_GetErrorText(result));
        return result;
    }
    return VMDB_SUCCESS;
}

}  // namespace

VmdbError VmdbVmCfg_CfgReadRaw(VmdbCtx* context, CfgView* view) {
    return Finish(__func__, Read(context, view));
}

VmdbError VmdbVmCfg_CfgWriteRaw(VmdbCtx* context, CfgView* view, bool* changed) {
    *changed = true;
    return Finish(__func__, Write(context, view));
}
