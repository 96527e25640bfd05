// A 3D renderer for tests that draws nothing: it writes down what it is told, and keeps surfaces in
// memory.
//
//     recordingShim.Start();
//     ... render operations ...
//     EXPECT_THAT(recordingShim.TakeCalls(), ElementsAre("Draw 0: 4 0"));
//
// A call appears as its name, the context if it has one, and its arguments. Objects are numbered
// from 1 in the order in which they were made, whatever their kind: "#3", "#0" for none.
#pragma once

#include <string>
#include <vector>

#include "mks/hostops/shim/shimDrawState.h"
#include "mks/renderers/mksRenderOpsTable.h"

class RecordingShim {
  public:
    // With the surfaces' registry and the active renderer.
    void Start();
    void Stop();

    // Since the last call.
    std::vector<std::string> TakeCalls();

    // What the last operation with a context got. The set is as it was before it was cleared.
    Shim3DDrawState state;
    Shim3DDirtySet dirty;

    Shim3DCaps caps = {};       // for the next start; Start sets those of an OpenGL renderer
    uint32_t firstContext = 0;  // the id of the next one
    bool failViews = false;
    bool failMaps = false;
    bool doesRecord = true;  // benchmarks switch it off

    std::vector<std::string> calls;
};
extern RecordingShim recordingShim;

extern const Shim3DOps recordingShimOps;
extern const MKSRenderOpsTable recordingShimRenderOps;
