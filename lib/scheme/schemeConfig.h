// Primitives through which a Scheme program reads the machine's configuration and facts about the
// host, and explains itself to the user.
//
// They check and convert their arguments and ask the host context of the interpreter that runs:
//
//     (vmconfig-getint64 DEFAULT KEY)     (vmconfig-getlong DEFAULT KEY)     32 bits
//     (vmconfig-getstr DEFAULT-OR-NIL KEY)
//     (vmconfig-getbool DEFAULT KEY)      (vmconfig-gettristate DEFAULT KEY) -1, 0 or 1
//     (vmconfig-notset KEY)
//     (hostconfig-getint NAME) (hostconfig-getstr NAME) (hostconfig-getbool NAME)
//     (parse-dec-sbdf TEXT)               a PCI address "SEGMENT:BUS:DEVICE.FUNCTION" as a number
//     (msglist-append FORMAT TEXT ...)    up to three texts for "%s"
//
// None of them raises an error: wrong arguments, absent keys and unreadable texts give nil, or
// false from parse-dec-sbdf.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lib/scheme/scheme.h"

// What the primitives ask. Each call runs on the thread of the evaluation and gets the client data
// of the context; keys are plain text, not formats. All slots but the last are filled.
struct SchemeHostOps {
    int64_t (*getInt64)(int64_t defaultValue, const std::string& key, void* clientData);
    int32_t (*getInt32)(int32_t defaultValue, const std::string& key, void* clientData);
    // A null default gives an empty optional for an absent key.
    std::optional<std::string> (*getString)(const char* defaultValue, const std::string& key,
                                            void* clientData);
    bool (*getBool)(bool defaultValue, const std::string& key, void* clientData);
    int32_t (*getTriState)(int32_t defaultValue, const std::string& key, void* clientData);
    bool (*notSet)(const std::string& key, void* clientData);
    // Empty when the host has no such parameter.
    std::optional<std::string> (*getHostParameter)(const std::string& name, void* clientData);
    // `format` has up to three "%s" and no other conversion.
    void (*appendMessage)(const std::string& format, const std::string& first,
                          const std::string& second, const std::string& third, void* clientData);
};

struct SchemeHostContext {
    const SchemeHostOps* ops;
    void* clientData;
};

// An interpreter with these primitives, below the base interpreter. Evaluations run in children of
// it, each with a host context of its own; without one the primitives mustn't be called.
SchemeInterpPtr SchemeConfig_NewInterp();
