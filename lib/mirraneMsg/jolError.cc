#include "lib/mirraneMsg/jolError.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <span>

#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"

namespace {

constexpr uint64_t kCodeMask = 0xFFFF;

struct Row {
    JolError code;
    const char* name;
    const char* message;
};

// The last row is JOL_E_FAIL.
constexpr Row kRows[] = {
#define MESSAGE_ID(name) "@&!*@*@(msg.mirraneErrMsgId." #name ")"
#define JOL_ERROR(code, name, text) \
    {name, #name, sizeof text > 1 ? MESSAGE_ID(name) text : MESSAGE_ID(name) #name},
#include "lib/mirraneMsg/jolError.def"
#undef JOL_ERROR
#undef MESSAGE_ID
};

const Row& RowOf(JolError error) {
    return *std::ranges::find(std::begin(kRows), std::end(kRows) - 1, error & kCodeMask,
                              &Row::code);
}

// Named when all its bits are set.
struct Option {
    uint32_t bits;
    const char* name;
};

constexpr Option kHostOptions[] = {
    {0x1, "DONT_CREATE_POLL_THREAD"}, {0x2, "NEVER_MOUNT_VMS"},
    {0x4, "START_AS_DAEMON"},         {0x40, "DONT_INIT_LOGGING"},
    {0x80, "DONT_INIT_COM"},          {0x400, "VMS_ALWAYS_OPEN_ONCE"},
    {0x800, "NEVER_USE_SYMLINKS"},    {0x1000, "HOT_DEVICE_OPS_DONT_UPDATE_STATE"},
};
constexpr Option kOpenOptions[] = {
    {0x1, "DONT_MOUNT_IN_VMDB"},
    {0x2, "HEADLESS"},
    {0x8, "ENABLE_MSG_AUTOANSWER"},
    {0x10, "CONNECT_EXISTING_VMDB"},
    {0x40, "ADD_XML_FILE_TO_EXISTING_VM"},
    {0x80, "FAIL_ON_EXISTING_VM"},
    {0x200, "DISABLE_MSG_AUTOANSWER"},
    {0x400, "MOUNT_VM_IN_VMDB"},
    {0x800, "TEMP_VMDB_MOUNT"},
    {0x1000, "DONT_CHECK_LOCKS"},
    {0x2000, "REQUIRES_VMDB"},
};
constexpr Option kPowerOptions[] = {
    {0x1, "RUN_SCRIPTS"},
    {0x2, "DONT_RUN_SCRIPTS"},
    {0x4, "REQUIRE_SCRIPTS"},
    {0x8, "DONT_WAIT_FOR_SCRIPTS"},
    {0x20, "USE_POWERTYPE_CONFIG"},
    {0x40, "DELETE_SUSPEND_STATE"},
    {0x80, "SUPPRESS_SNAPSHOT_POWERON"},
    {0x100, "CONNECT_TO_RUNNING_VM"},
    {0x600, "LAUNCH_SEPARATE_GUI"},
    {0x200, "LAUNCH_GUI"},
    {0x800, "VERBOSE"},
    {0x1000, "START_VM_PAUSED"},
};

std::string NamesOf(std::span<const Option> options, uint32_t flags) {
    std::string names;
    for (const Option& option : options) {
        if ((flags & option.bits) == option.bits) {
            names.append(names.empty() ? "" : " | ").append(option.name);
        }
    }
    return names;
}

}  // namespace

const char* Jol_GetErrorName(JolError error) { return RowOf(error).name; }
const char* Jol_GetErrorText(JolError error) { return RowOf(error).message; }
std::string Jol_GetLocalizedErrorText(JolError error) {
    return Msg_LocalizeString(RowOf(error).message);
}

bool Jol_IsFileError(JolError error) {
    constexpr JolError kFileErrors[] = {
        JOL_E_FILE_NOT_FOUND,      JOL_E_FILE_ERROR,        JOL_E_FILE_READ_ONLY,
        JOL_E_FILE_ALREADY_EXISTS, JOL_E_FILE_ACCESS_ERROR, JOL_E_FILE_ALREADY_LOCKED,
        JOL_E_FILE_TOO_BIG,        JOL_E_FILE_NAME_INVALID, JOL_E_FILE_NAME_TOO_LONG};
    return std::ranges::count(kFileErrors, error) != 0;
}

JolError Jol_ReportError(JolError error, const char* function, int line, const char* file,
                         const char* format, ...) {
    std::string detail = error != JOL_OK ? Jol_GetLocalizedErrorText(error) : "";
    if (format != nullptr) {
        va_list arguments;
        va_start(arguments, format);
        detail = Str_VasprintfOrPanic(format, arguments);
        va_end(arguments);
    }
    const char* const slash = strrchr(file, '/');
    Log("Jol: [%s:%d]: Error %s in %s(): %s\n", slash != nullptr ? slash + 1 : file, line,
        error != JOL_OK ? Jol_GetErrorName(error) : "", function, detail.c_str());
    return error;
}

int jolDebugGlobalSpewLevel = 0;

void Jol_Debug(const char* format, ...) {
    if (jolDebugGlobalSpewLevel == 0) {
        return;
    }
    va_list arguments;
    va_start(arguments, format);
    Log("Jol: %s", Str_VasprintfOrPanic(format, arguments).c_str());
    va_end(arguments);
}

std::string Jol_HostOptionsToString(uint32_t flags) { return NamesOf(kHostOptions, flags); }
std::string Jol_VMOpenOptionsToString(uint32_t flags) { return NamesOf(kOpenOptions, flags); }
std::string Jol_PowerOptionsToString(uint32_t flags) { return NamesOf(kPowerOptions, flags); }
