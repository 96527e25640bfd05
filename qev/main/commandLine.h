// What the process was started with.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

enum class MainMode {
    Machine,      // serve a machine
    ShowVersion,  // the others print something and end
    ShowLocationUUID,
    ExtractResource,
};

struct CommandLine {
    MainMode mode = MainMode::Machine;
    std::string configPath;  // empty: none
    // The connections to management clients, to be used with a machine only.
    std::string vmdbArguments;
    std::optional<std::string> locale;  // in place of the environment's
    std::string resource;               // for ExtractResource
};

// Reads the options and carries out those that are settings. Ends the process, with a message and
// status 1, when they can't be used. Once, on the main thread, with the configuration's layers
// read.
CommandLine MainParseOptions(int argc, char** argv);

void MainPrintUsage();  // on the standard error stream

// Ends the process at once with status 1 and a message on the standard error stream, behind its
// code: an unusable environment -19, command line -3 or configuration file -11.
enum MainFatalCode : int {
    MAIN_FATAL_COMMAND_LINE = -3,
    MAIN_FATAL_CONFIG_FILE = -11,
    MAIN_FATAL_ENVIRONMENT = -19,
};
[[noreturn]] void MainFatal(MainFatalCode code, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

// The user interface gave all of these fields of the product's state (ProductStateFound).
bool MainProductStateHas(uint32_t fields);
bool MainIsUIConnected();
