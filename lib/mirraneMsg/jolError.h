// The results that automation clients and disk plug-ins know: their names and texts. Any thread.
#pragma once

#include <cstdint>
#include <string>

// A code needn't be one of these. Its low 16 bits find its row, and JOL_E_FAIL stands in for none.
enum JolError : uint64_t {
#define JOL_ERROR(code, name, text) name = code,
#include "lib/mirraneMsg/jolError.def"
#undef JOL_ERROR
};

// Both live as long as the process. The text is a message string (lib/user/msg.h).
const char* Jol_GetErrorName(JolError error);
const char* Jol_GetErrorText(JolError error);
std::string Jol_GetLocalizedErrorText(JolError error);

bool Jol_IsFileError(JolError error);

// Logs the error with where it arose, and returns it. `format`, which may be null, gives details in
// place of the error's text.
JolError Jol_ReportError(JolError error, const char* function, int line, const char* file,
                         const char* format, ...) __attribute__((format(printf, 5, 6)));

// How much automation clients and the machine's process log about each other: 0 is errors only.
extern int jolDebugGlobalSpewLevel;
// A line of the log, unless the level is 0.
void Jol_Debug(const char* format, ...) __attribute__((format(printf, 1, 2)));

// The names of the flags that are set, with " | " between them.
std::string Jol_HostOptionsToString(uint32_t flags);
std::string Jol_VMOpenOptionsToString(uint32_t flags);
std::string Jol_PowerOptionsToString(uint32_t flags);
