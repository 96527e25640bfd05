// Host utilities: path expansion, backtraces, directories, limits, locales, small texts.
//
// Thread-safe unless a call says otherwise. Memory helpers (Util_MallocOrPanic and its family)
// are defined in lib/misc/allocate.h.
#pragma once

#include <getopt.h>
#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// Paths

// The text with a leading "~" or "~user" and every "$NAME" replaced. "$PID" and "$USER" stand for
// the process and its user unless the environment has them; a variable that isn't set becomes
// nothing, a user without a home stays as written. Empty, and logged, when the text has too many
// variables.
std::optional<std::string> Util_ExpandString(const std::string& text);
// What a leading "~" stands for instead of the user's home; null for the home. Set at start-up,
// before other threads exist.
extern const char* gHomeDirOverride;
void Util_SetHomeDirOverride(const std::string& directory);

// The canonical absolute path, every symbolic link resolved.
std::optional<std::string> Util_RealPath(const std::string& path);
bool Util_IsAbsolutePath(std::string_view path);

// The path with another file name, another extension or both; an absolute `base` replaces the
// directory too. Empty when neither is given.
std::optional<std::string> Util_DeriveFileName(const std::string& path, const char* base,
                                               const char* extension);

// Makes sure that a directory is there and may be used; "~" and variables are expanded. False with
// a message among the thread's pending ones.
bool Util_EnsureDirectory(const std::string& path, mode_t mode);

// True for a block device on a solid-state disk, named by its path below /dev.
bool Util_IsPhysicalSSD(const std::string& device);

// Texts

bool Util_StringsEqual(std::string_view a, std::string_view b);
bool Util_IsIPv4Literal(const std::string& text);
bool Util_IsIPv6Literal(const std::string& text);  // a zone ("%eth0") may follow
bool Util_IsIPLiteral(const std::string& text);

// -1, 0 or 1: compares versions of up to five dotted numbers; missing ones count as 0.
int Util_CompareDotted(const std::string& a, const std::string& b);

// Upper-case pairs of hex digits with blanks between, as many as fit. True when all did.
bool Util_HexDumpToBuffer(char* buffer, size_t size, const void* bytes, size_t length);

enum class UtilReadLine : int {
    Error = 0,  // errno; E2BIG: the line reaches `maximum`
    End = 1,    // nothing left
    Line = 2,
};
// One line, without its end: CR, LF or CR LF. `maximum` 0 allows any length.
UtilReadLine Util_ReadLine(FILE* stream, std::string* line, size_t maximum = 0);

// True for the counts at which something that repeats is worth another log line: all below 100,
// then every 100th, 10,000th and 1,000,000th.
bool Util_Throttle(uint32_t count);

// Backtraces of the calling thread, from the caller on, for logs. `bugNumber` 0 names none. These
// may be used while the process is panicking. lib/panic/backtrace.h has more to choose from.

using UtilPrintFn = void (*)(void* data, const char* format, ...);  // format as of printf

void Util_Backtrace(int bugNumber);
void Util_BacktraceWithFunc(int bugNumber, UtilPrintFn print, void* data);
// Only the frames at or above a stack address.
void Util_BacktraceFromPointer(uintptr_t stackAddress);
void Util_BacktraceFromPointerWithFunc(uintptr_t stackAddress, UtilPrintFn print, void* data);
// Their instruction pointers; returns how many were stored.
size_t Util_BacktraceToBuffer(uintptr_t stackAddress, std::span<uintptr_t> instructionPointers);

// The process

// Allows at least `*wanted` open descriptors (null or 0: 16,384; 0 is replaced by that), or as many
// as the host lets it. 0 or an error number. `current` (may be null) gets the limit before.
int Util_RaiseFdLimit(uint32_t* current, uint32_t* wanted);
bool Util_IsEffectiveRoot();
// The name that a process has given itself, at most 15 bytes. Empty, and logged, on failure.
std::optional<std::string> Util_GetProcessName(pid_t pid);
int32_t Util_RandomStep(int32_t state);  // Random_ParkMillerNext

[[noreturn]] void Util_ExitImmediately(int status);  // runs no exit handlers
[[noreturn]] void Util_Exit(int status);

// Command line

struct UtilOption {
    const char* name;  // long name; null for none
    int argument;      // no_argument, required_argument or optional_argument
    int* flag;         // gets `value` for the long name, as of getopt_long
    int value;         // 1 to 255: also the short option's letter
};
enum class UtilGetOptMode : int {
    Permute = 0,      // options may follow other arguments
    StopAtFirst = 1,  // the first other argument ends the options
    InOrder = 2,      // other arguments are returned as option 1
};
// The next option, as getopt_long returns it. The table ends with a row without name and value 0.
// `quiet` tells a missing argument as ':' and prints nothing. One thread only.
int Util_GetOpt(int argc, char* const* argv, const UtilOption* options, UtilGetOptMode mode,
                bool quiet);

// Locales. The first three change the process's locale for a moment: start-up only.

// The locale of a category (LC_MESSAGES, ...) that the process or else its environment has chosen;
// empty for "C" and "POSIX".
std::optional<std::string> Util_GetLocaleForCategory(int category);
std::optional<std::string> Util_GetNumericLocale();
// The language of the message catalog that suits the user; empty for English.
std::optional<std::string> Util_GetMessagesLanguage();

// The text of a host error number in the user's language.
std::string Locale_Errno2LocalString(int error);
