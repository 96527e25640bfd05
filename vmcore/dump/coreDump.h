// Core dumps of the monitor: its memory and registers, in the machine's working directory.
#pragma once

#include <cstdint>
#include <string>

#include "qev/calls/monitorDump.h"

// Any thread; during a panic the virtual CPUs may still run. True when a dump was written; its path
// goes to `path`, which may be null. False while another thread writes one.
bool CoreDump(std::string* path, bool panic);

// What the image of the monitor says about its memory, for people who debug the dump. Copied into
// it.
extern uint8_t coreDumpSection[128];
