// For tests: what a command of the host's shell prints.
#pragma once

#include <cstdio>
#include <string>

struct TestShellResult {
    std::string output;  // without its errors, unless the command redirects them
    int status;          // as wait gives it; 0 when the command has succeeded
};

inline TestShellResult TestShell_Run(const std::string& command) {
    TestShellResult result = {.output = {}, .status = -1};
    if (FILE* const pipe = popen(command.c_str(), "re")) {
        char buffer[4096];
        while (const size_t count = fread(buffer, 1, sizeof buffer, pipe)) {
            result.output.append(buffer, count);
        }
        result.status = pclose(pipe);
    }
    return result;
}
