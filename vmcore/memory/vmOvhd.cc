// Loads the overhead model, answers what it asks, and evaluates expressions against it.
#include "vmcore/memory/vmOvhd.h"

#include <strings.h>

#include <algorithm>
#include <map>
#include <memory>
#include <optional>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/scheme/schemeConfig.h"
#include "lib/user/msg.h"
#include "qev/main/host/executableSections.h"
#include "qev/main/host/iopl.h"
#include "vmcore/cpu/hvCaps.h"
#include "vmcore/cpu/hvCapsInt.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/memory/ovhdModel.h"
#include "vmmon/device.h"
#include "vmmon/engine.h"

namespace {

struct Model {
    Model() { Scheme_Init(); }
    ~Model() {
        interp.reset();
        Scheme_Exit();
    }

    SchemeProgramPtr program;
    SchemeInterpPtr interp;  // closures of the program live here
    std::map<std::string, std::string> hostParameters;
};
std::unique_ptr<Model> model;

// ---- What the model asks ----

struct Evaluation {
    MsgList messages;
    uint32_t guestPages = 0;  // 0: as configured
};

// Settings of devices that aren't in the machine's configuration.
bool IsDeviceKey(const std::string& key) { return !key.empty() && key[0] == '#'; }

// What the software processor makes of the guest's code depends on the host and on the machine.
size_t CountCodeParts(uint32_t guestPages) {
    constexpr uint64_t kMiB = 1 << 20;
    const auto setting = [](int32_t fallback, const char* key) {
        return static_cast<uint64_t>(std::max(ConfigDB_GetInt32(fallback, "%s", key), 1));
    };
    return VMMonEngine_CountCodeParts(
        guestPages != 0 ? guestPages * kPageSize : setting(32, "memsize") * kMiB,
        setting(1, "numVCPUs"));
}

const SchemeHostOps kHostOps = {
    .getInt64 = [](int64_t defaultValue, const std::string& key, void*) -> int64_t {
        return IsDeviceKey(key) ? OvhdMem_ConfigGetInt64(defaultValue, key)
                                : ConfigDB_GetInt64(defaultValue, "%s", key.c_str());
    },
    .getInt32 = [](int32_t defaultValue, const std::string& key, void* data) -> int32_t {
        const uint32_t guestPages = static_cast<Evaluation*>(data)->guestPages;
        if (guestPages != 0 && strcasecmp(key.c_str(), "memsize") == 0) {
            return static_cast<int32_t>(guestPages / 256);
        }
        return IsDeviceKey(key) ? OvhdMem_ConfigGetInt32(defaultValue, key)
                                : ConfigDB_GetInt32(defaultValue, "%s", key.c_str());
    },
    .getString =
        [](const char* defaultValue, const std::string& key, void*) {
            return IsDeviceKey(key) ? OvhdMem_ConfigGetString(defaultValue, key)
                                    : ConfigDB_GetString(defaultValue, "%s", key.c_str());
        },
    .getBool =
        [](bool defaultValue, const std::string& key, void*) {
            return IsDeviceKey(key) ? OvhdMem_ConfigGetBool(defaultValue, key)
                                    : ConfigDB_GetBool(defaultValue, "%s", key.c_str());
        },
    .getTriState =
        [](int32_t defaultValue, const std::string& key, void*) {
            return IsDeviceKey(key) ? OvhdMem_ConfigGetTriState(defaultValue, key)
                                    : ConfigDB_GetTriState(defaultValue, "%s", key.c_str());
        },
    .notSet =
        [](const std::string& key, void*) {
            return IsDeviceKey(key) ? OvhdMem_ConfigNotSet(key)
                                    : ConfigDB_NotSet("%s", key.c_str());
        },
    .getHostParameter = [](const std::string& name, void* data) -> std::optional<std::string> {
        if (name == "code-parts") {
            return std::to_string(CountCodeParts(static_cast<Evaluation*>(data)->guestPages));
        }
        const auto found = model->hostParameters.find(name);
        return found == model->hostParameters.end() ? std::nullopt
                                                    : std::optional<std::string>(found->second);
    },
    .appendMessage =
        [](const std::string& format, const std::string& first, const std::string& second,
           const std::string& third, void* data) {
            MsgList_Append(&static_cast<Evaluation*>(data)->messages, format.c_str(), first.c_str(),
                           second.c_str(), third.c_str());
        },
};

// ---- Facts about the host ----

bool Bit(uint64_t word, int bit) { return (word >> bit & 1) != 0; }

std::map<std::string, std::string> CollectHostParameters() {
    const CPUIDSet* const host = CPUID_GetHost();
    const bool isIntel = host->vendor == CPUID_VENDOR_INTEL;
    const CPUIDRegs moreFeatures = CPUID_GetRegs(host, 7);
    const uint32_t traceFeatures = CPUID_GetRegs(host, 0x14).ecx;
    const uint64_t secondary = HV_HasVTx(host) ? MSR_GetHost(kMSRVMXSecondary) : 0;
    const uint64_t control = MSR_GetHost(kMSRFeatureControl);
    const bool canSGX =
        Bit(CPUID_GetRegs(host, 0x12).eax, 0) && Bit(control, 0) && Bit(control, 18);
    const auto flag = [](bool value) { return value ? "true" : "false"; };
    return {
        {"hwmmu-capable", flag(HV_HostHWMMUCapable())},
        {"hv-supported", flag(HV_HostSupported())},
        {"hv-enabled", flag(HV_HostEnabled())},
        {"hv-capable", flag(HV_HasVTx(host) || HV_HasSVM(host))},
        {"in-any-vm", flag(IOPL_InHypervisor())},
        {"rvi-capable", flag(HV_HasSVM(host) && Bit(CPUID_GetRegs(host, 0x8000000a).edx, 0))},
        {"ept-capable", flag(MSR_Allows(secondary, 1))},
        {"svm-capable", flag(HV_HasSVM(host))},
        {"effective-model", std::to_string(CPUID_GetModel(host).model)},
        {"phys-bits", std::to_string(CPUID_GetRegs(host, 0x80000008).eax & 255)},
        {"product-name", ProductState_GetName()},
        {"windows-host", flag(false)},
        {"osx-host", flag(false)},
        {"is-intel", flag(isIntel)},
        {"software-processor", flag(VMMonDevice_IsSoftware())},
        {"hv-incapable-msg", HV_DiagnoseHost()},
        {"pt-capable", flag(isIntel && Bit(moreFeatures.ebx, 25) && Bit(traceFeatures, 0) &&
                            Bit(traceFeatures, 1))},
        {"sgx-capable", flag(isIntel && Bit(moreFeatures.ebx, 2) && canSGX)},
        {"mbx-capable", flag(isIntel && MSR_Allows(secondary, 22))},
    };
}

// ---- Power-on ----

bool PowerOn() {
    const std::optional<std::string> text = VMLoader_LoadSection("vmmovhds");
    if (!text) {
        Log("VMOvhd_PowerOn failed: VMLoader_LoadSection failed.\n");
        return false;
    }
    model.reset();  // of a power-on that failed
    model = std::make_unique<Model>();
    model->program = Scheme_Parse(*text);
    if (!model->program) {
        return false;
    }
    model->hostParameters = CollectHostParameters();
    model->interp = SchemeConfig_NewInterp();
    Evaluation evaluation;
    const SchemeHostContext context = {&kHostOps, &evaluation};
    Scheme_SetHostContext(&context, model->interp.get());
    const SchemeValue result = Scheme_Interp(model->program.get(), model->interp.get());
    Scheme_SetHostContext(nullptr, model->interp.get());
    if (!result) {
        Log("VMOvhd_PowerOn failed: Scheme_Interp result is NULL\n");
        return false;
    }
    if (!Scheme_IsTrue(result)) {
        Log("VMOvhd_PowerOn failed: Scheme_Interp result is %s\n", Scheme_ToString(result).c_str());
        return false;
    }
    return true;
}

bool PowerOnLate() {
    model.reset();
    return true;
}

}  // namespace

VMOvhdAnswer VMOvhd_Eval(const std::string& expression, VMOvhdMessages messages) {
    return VMOvhd_EvalEx(expression, messages, 0);
}

VMOvhdAnswer VMOvhd_EvalEx(const std::string& expression, VMOvhdMessages messages,
                           uint32_t guestPages) {
    if (!model) {
        Warning("%s: no overhead model for %s\n", __func__, expression.c_str());
        return {};
    }
    Evaluation evaluation;
    evaluation.guestPages = guestPages;
    const SchemeHostContext context = {&kHostOps, &evaluation};
    VMOvhdAnswer answer;
    answer.interp = Scheme_NewInterp(model->interp.get());
    Scheme_SetHostContext(&context, answer.interp.get());
    answer.value = Scheme_Eval(expression, answer.interp.get());
    Scheme_SetHostContext(nullptr, answer.interp.get());
    if (messages == VMOvhdMessages::Post && MsgList_HasMsg(evaluation.messages)) {
        Msg_PostMsgList(MsgSeverity::Error, evaluation.messages);
    }
    return answer;
}

POWERON_ROW(18, "VMOvhd", PowerOn, nullptr);
POWERON_ROW(174, "VMOvhdLate", PowerOnLate, nullptr);
