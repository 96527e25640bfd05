// Recording of everything that is rendered, into a file that other programs can replay.
//
// A recording starts and ends between frames, with no renderer at work, so it is requested here and
// applied by the registry (mks/swb/renderMain.h).
//
// The file is "mks-replay.gz" in the process's current directory, its format is described in
// mksRenderRecordInt.h. "mksReplay.record" in a machine's file records it from the start.
#pragma once

#include <cstdint>

struct SWBScreen;

enum class MKSRecordRequest : uint32_t {
    Close = 0,
    Open = 1,  // the file is there, nothing is recorded
    Start = 2,
};

void MKSRenderRecord_Request(MKSRecordRequest request);  // any thread
bool MKSRenderRecord_IsChangePending();
void MKSRenderRecord_Apply();  // the registry only
void MKSRenderRecord_ScreensChanged(const SWBScreen& screen, uint32_t changes);
