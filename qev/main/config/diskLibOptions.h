// The disk library's options, from the configuration.
#pragma once

// Reads them all; may be called again when the configuration has changed.
void MainLoadDiskLibOptions();
