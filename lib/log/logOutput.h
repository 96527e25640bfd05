// Where log lines go, and which.
//
// The router hands each line to every registered output whose level admits it, and to the standard
// error stream when its own level does. Up to ten outputs can be registered, each under its own
// name: files and system logs, and one for the standard output stream; a custom output stands
// alone. Lines logged before the first output exists reach it when it is registered.
//
// An output is created from its settings, then registered, which opens it. An unregistered output
// belongs to its creator; a registered one belongs to the router, and the plain pointer that
// registering returns is good until the output is swapped out or the log is shut down.
//
// All calls may be made on any thread and leave errno alone. They block while lines are written.
//
// Settings are read in this order, the last one that holds a value other than the default wins:
//   1. KEY of `dictionary`, the settings made for this output;
//   2. KEY of `config`, or KEY.NAME for an output whose name isn't its kind's usual one;
//   3. the same key of `config` behind the application's prefix: APP.KEY or APP.KEY.NAME.
// Either view may be null. The level keys take a name ("info") or, with the second key, a number.
//
//   file                              default   meaning
//   log.config                                  the key of `config` that holds the file's name
//   log.fileName                                the file's name when log.config gives none
//   log.suffix                                  part of the default file name
//   log.systemAreaTemp                FALSE     default directory /var/log/zorvan
//   log.useTimeStamps                 TRUE      prefixes of each line
//   log.useMilliseconds               TRUE
//   log.useThreadName                 TRUE
//   log.useLevelDesignator            TRUE
//   log.append                        FALSE     continue an existing file
//   log.syncAfterWrite                FALSE     each line reaches the disk before the call returns
//   log.fastRotation                  FALSE     rotated copies get new numbers, none is renamed
//   log.keepOld                       3         rotated copies to keep
//   log.rotateSize                    0         bytes after which the file is rotated; 0: never
//   log.permissions                   0640      of a new file
//   log.throttleThreshold             1000000   bytes that are written unthrottled
//   log.throttleBytesPerSec           1000      afterwards, on average; 0: any number
//   log.noLogAfterThreshold           FALSE     nothing more after the threshold
//   log.fileLevel, log.logMinLevel    info
//
//   system log
//   log.syslogID                      APP       identifies the process, else "zorvan"
//   log.syslogLevel, log.syslogMinLevel  info
//
//   standard output
//   log.stdoutLevel, log.stdoutMinLevel  none
//   log.useTimeStamps.stdio, log.useMilliseconds.stdio, log.useThreadName.stdio,
//   log.useLevelDesignator.stdio      FALSE
//
//   all of these (`config` only)
//   log.stderrLevel, log.stderrMinLevel  none   asked of the router for the standard error stream
//
// The log.config, log.fileName, log.suffix and log.systemAreaTemp keys are read from `dictionary`
// only.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <memory>
#include <string>

class CfgView;
class LogOutput;

// Closes and frees an output, as std::unique_ptr of one does. False, with nothing done, while it is
// registered; null is fine.
bool Log_FreeOutput(LogOutput* output);
template <>
struct std::default_delete<LogOutput> {
    void operator()(LogOutput* output) const { Log_FreeOutput(output); }
};

// ---- Creating outputs ------------------------------------------------------------------------
//
// Null when a setting is unusable, when `name` is null or empty, or when `appPrefix` is empty (null
// stands for none); the reason is logged.

std::unique_ptr<LogOutput> Log_NewFileOutput(const char* appPrefix, const char* name,
                                             CfgView* dictionary, CfgView* config);
std::unique_ptr<LogOutput> Log_NewSyslogOutput(const char* appPrefix, const char* name,
                                               CfgView* dictionary, CfgView* config);
std::unique_ptr<LogOutput> Log_NewStdioOutput(const char* appPrefix, CfgView* dictionary,
                                              CfgView* config);

// ---- Registering -----------------------------------------------------------------------------

// Opens the output and takes it. Null when it is null, can't be opened or may not join those that
// are registered; `output` then still owns it.
LogOutput* Log_RegisterOutput(std::unique_ptr<LogOutput>&& output);

enum class LogTakeOver {
    No,
    Contents,  // the old file's lines go to the head of the new file, and the old file is deleted
};
// Puts `replacement`, an output of the same kind and name, in the place of a registered output and
// frees that; without a replacement only removes it. No line is lost in between. False, with
// nothing changed, when the replacement can't be opened or doesn't fit; it still owns its output
// then. A file that couldn't be copied whole stays beside the new one.
bool Log_SwapOutput(LogOutput* registered, std::unique_ptr<LogOutput>&& replacement, LogTakeOver);

// Removes and frees every output. Later lines are kept in memory for an output to come.
void Log_Shutdown();

// Create, register: the registered output, or null.
//
// The file output "file"; with `removeOld` the files that ended processes have left under the
// default name are deleted but for "log.keepOld" of them.
LogOutput* Log_StartFileOutput(const char* appPrefix, CfgView* dictionary, CfgView* config,
                               bool removeOld);
LogOutput* Log_StartFileOutputNamed(const char* appPrefix, CfgView* config,
                                    const std::string& fileName);
LogOutput* Log_StartSyslogOutput(const char* appPrefix, CfgView* dictionary, CfgView* config);
// `ident` may be null, but not empty.
LogOutput* Log_StartSyslogOutputWithID(const char* appPrefix, CfgView* config, const char* ident);
// `levelName` may be null. `prefixes` turns on all four parts of the line prefix.
LogOutput* Log_StartStdioOutput(const char* appPrefix, CfgView* config, const char* levelName,
                                bool prefixes);
// `write` gets each line, or what there is of it, without prefix and with its level. It is called
// without the log's lock, on any thread that logs; lines that it logs come later. It must not
// change outputs. Levels are -1 and 100 to 150.
using LogCustomFn = void (*)(int level, const char* text);
LogOutput* Log_StartCustomOutput(LogCustomFn write, int level);

// ---- Settings --------------------------------------------------------------------------------

// Both return the previous level.
int Log_SetOutputLevel(LogOutput* output, int level);
int Log_SetStderrLevel(int level);
int Log_GetStderrLevel();

bool Log_HasOutputs();
std::string Log_GetFileName();                               // of the first file output, else empty
std::string Log_GetOutputFileName(const LogOutput* output);  // empty for other kinds
// Whether the path holds something else than a log, which a file output refuses to touch: settings
// may name any file, by mistake or on purpose. A log's name ends in ".log", or it begins as ours
// do. Only files that begin as ours do are moved away, emptied or deleted.
bool Log_IsForeignFile(const std::string& path);

struct LogLevel {
    int number;
    const char* name;
    char designator;  // is before the number in line prefixes
};
const LogLevel* Log_LookupLevel(int number);  // null for an unknown one

// Names the process in the first lines of every log. Only the first text of each kind counts; null
// leaves it unset.
void Log_SetProductInfo(const char* appName, const char* version, const char* buildNumber,
                        const char* compilationOption);

// ---- When the process is in trouble ----------------------------------------------------------

// Every line from now on is written; those that an output has just held back are written first.
void Log_DisableThrottling();
// The calling thread is in a panic and returns to nothing that it was doing: its lines don't wait
// for an output that it may have been inside of. From now on no line waits long for other threads.
void Log_EnterPanic();
// While set, the log takes no lock: for a panic that came out of the log itself.
void Log_SetLockFree(bool lockFree);
bool Log_IsLockHeld();  // by the calling thread

// ---- Text from the guest ---------------------------------------------------------------------
//
// Lines that the guest's tools send. They have a throttle of their own, never reach the standard
// error stream, and are dropped while there is no output.

void GuestLog_LogV(int level, const char* format, va_list args)
    __attribute__((format(printf, 2, 0)));
void GuestLog_Level(int level, const char* format, ...) __attribute__((format(printf, 2, 3)));
void GuestLog_Log(const char* format, ...) __attribute__((format(printf, 1, 2)));  // info

// Reads "qev.guestlog.throttleThreshold" (0), "qev.guestlog.throttleBytesPerSec" (500; 0: any
// number) and "qev.guestlog.noLogAfterThreshold" (FALSE), and starts counting again. Until then
// nothing is throttled.
void GuestLog_ReadConfig(CfgView* config);
