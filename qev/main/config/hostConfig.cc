#include "qev/main/config/hostConfig.h"

#include "lib/misc/util.h"
#include "lib/user/msg.h"
#include "qev/main/config/configDBInt.h"

namespace {

constexpr ConfigLayer kHostLayers[] = {ConfigLayer::Global, ConfigLayer::Host, ConfigLayer::Site};

Dictionary* Layer(ConfigLayer layer) { return Dictionaries[static_cast<int>(layer)]; }

DictionaryValue Get(const DictionaryValue& defaultValue, const DictionaryName& key) {
    MsgList messages;
    DictionaryValue value = defaultValue;
    {
        const ExclLockScope lock(ConfigDBLock());
        for (ConfigLayer layer : kHostLayers) {
            if (Layer(layer) != nullptr && Dictionary_IsDefined(Layer(layer), key)) {
                value = DictionaryGetEx(Layer(layer), defaultValue, CfgSection::Current, key,
                                        &messages);
                break;
            }
        }
    }
    if (MsgList_HasMsg(messages)) {
        Msg_PostMsgList(MsgSeverity::Warning, messages);
    }
    return value;
}

}  // namespace

bool HostConfig_GetBool(bool defaultValue, const char* key) {
    return Get(DictionaryValue::Bool(defaultValue), key).number != 0;
}

int32_t HostConfig_GetInt32(int32_t defaultValue, const char* key) {
    return static_cast<int32_t>(Get(DictionaryValue::Int32(defaultValue), key).number);
}

std::optional<std::string> HostConfig_GetString(const char* defaultValue, const char* key) {
    return Get(DictionaryValue::String(defaultValue), key).text;
}

std::optional<std::string> HostConfig_GetPathName(const char* defaultValue, const char* key) {
    const auto path = HostConfig_GetString(defaultValue, key);
    return path ? Util_ExpandString(*path) : path;
}

bool HostConfig_NotSet(const char* key) {
    const ExclLockScope lock(ConfigDBLock());
    for (ConfigLayer layer : kHostLayers) {
        if (Layer(layer) != nullptr && !Dictionary_NotSet(Layer(layer), key)) {
            return false;
        }
    }
    return true;
}
