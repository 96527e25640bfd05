// The disk library's options, from the configuration.
#pragma once

#include <cstdint>

// Reads them all; may be called again when the configuration has changed.
void MainLoadDiskLibOptions();

// Charges the library's large tables to the process's memory: `bytes` allocated, or below 0 freed.
void MainDiskLibMemCallback(int64_t bytes);
