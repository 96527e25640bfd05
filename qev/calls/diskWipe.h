// Calls into the guest's tools for wiping the free space of the guest's disks, so that a shrink can
// give it back to the host. Main thread.
#pragma once

#include <string>

// `text` tells why it isn't `ok`, or is what the tools have answered.
using ToolsDiskWipeDoneFn = void (*)(void* data, bool ok, const std::string& text);
// Called for each report of a running wipe; when it isn't `ok` the wipe is over.
using ToolsDiskWipeProgressFn = void (*)(void* data, bool ok, int percent, const std::string& text);

// `started` is called once, possibly before this returns. A refusal also leaves a pending message,
// and `progress` isn't called then.
void ToolsDiskWipe_Initiate(ToolsDiskWipeDoneFn started, void* startedData,
                            ToolsDiskWipeProgressFn progress, void* progressData, int timeoutS);
// Also ends the wipe's progress reports. `done` may be null.
void ToolsDiskWipe_Cancel(ToolsDiskWipeDoneFn done, void* data);
