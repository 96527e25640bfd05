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

#include "mks/renderers/mksRenderOpsTable.h"
#include "mks/renderers/shim/shimDrawState.h"

// What our renderer for OpenGL can do.
inline constexpr Shim3DCaps kOpenGLCaps = {.outputGamma = 1,
                                           .alphaTest = 0,
                                           .geometryPrograms = 1,
                                           .directOutputs = 0,
                                           .pointSprites = 1,
                                           .widePoints = 1,
                                           .boolFrontFace = 0,
                                           .nativeLoops = 1,
                                           .clipPlanes = 1,
                                           .quadBlit = 0,
                                           .knownShaders = 0};

class RecordingShim {
  public:
    // With the surfaces' registry and the active renderer.
    void Start(const Shim3DCaps& withCaps = kOpenGLCaps);
    void Stop();

    // Since the last call.
    std::vector<std::string> TakeCalls();

    // What the last operation with a context got. The set is as it was before it was cleared.
    Shim3DDrawState state;
    Shim3DDirtySet dirty;

    Shim3DCaps caps = {};
    uint32_t nextContext = 0;  // its id
    bool failViews = false;
    bool failMaps = false;
    bool doesRecord = true;  // benchmarks switch it off

    std::vector<std::string> calls;
};
extern RecordingShim recordingShim;

extern const Shim3DOps recordingShimOps;
extern const MKSRenderOpsTable recordingShimRenderOps;
