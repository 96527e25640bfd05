#include "qev/main/buildType.h"

#include <strings.h>

#include <string>

#include "lib/config/configDB.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"

namespace {

constexpr int kErrorUnsupported = -3;

// There is one monitor for all levels, but an unknown one is a mistake that the user should see.
bool BuildType_PowerOn() {
    const std::string type = ConfigDB_GetString("default", "qev.buildType").value_or("default");
    for (const char* known : {"default", "release", "debug", "stats"}) {
        if (strcasecmp(type.c_str(), known) == 0) {
            return true;
        }
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.buildType.unknown)The setting \"qev.buildType\" can be \"default\", "
        "\"release\", \"debug\" or \"stats\", not \"%s\".\n",
        type.c_str());
    return false;
}

}  // namespace

void BuildType_RefuseLevelChange(BuildTypeDoneFn done, void* data) {
    Msg_AppendFormatted(
        "@&!*@*@(msg.buildType.server)Changing level of debugging information is "
        "supported on ZUL only.\n");
    done(data, kErrorUnsupported);
}

POWERON_ROW(80, "BuildType", BuildType_PowerOn, nullptr);
