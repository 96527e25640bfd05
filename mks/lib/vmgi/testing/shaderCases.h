// Cases of shaders with the pixels that they must give, from text files beside the tests, and a
// small renderer that draws them with the interpreter (vmgiInterpreter.h).
//
// A line is a row of words, and rows act in order, from `case NAME` to `end`. Rows that begin with
// "|" are the shader's own text, for the reader.
//
//     target W H [COUNT]                 size and number of colour targets, 8 8 1 without it
//     clear COLOUR DEPTH STENCIL         the colour as aarrggbb or as four floats; else 0 0 0 0 1 0
//     tokens KIND WORDS                  a guest's shader: vertex, pixel or geometry
//     signature KIND input|output REGISTER MASK NAME TYPE SYSTEMVALUE
//     constant, integer, boolean KIND REGISTER VALUES
//     buffer KIND SLOT VALUES            a constant buffer; a number without a point is an integer
//     texture UNIT TYPE W H DEPTH LEVELS FORMAT      UNIT is a number, or vertex0 and so on
//     texels UNIT FACE LEVEL WORDS       rows from the top; slices in order
//     sampler UNIT NAME VALUE...
//     quad X0 Y0 X1 Y1 Z                 fills these pixels, X1 and Y1 excluded
//     point X Y Z                        one vertex
//     in NAME VALUES                     an input of the vertices of the quad or point
//     slope NAME PERX PERY               makes it grow with the pixels, in x and in y
//     pixel X Y R G B A                  a result, 0 to 255; pixel1 and pixel2 are of the further
//                                        targets
//     value X Y R G B A                  the same as floats
//     tolerance N                        how far a pixel may be off: 1 without it
//
//     draw                               a mesh, which only the test's own code knows
//
// Other rows (state, stage, matrix, material, light and so on) are kept for the test's own code.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "mks/lib/vmgi/testing/vmgiInterpreter.h"

using ShaderCaseRow = std::vector<std::string>;

struct ShaderCaseSignature {
    bool input;
    uint32_t reg;
    std::string name;  // in lower case, as in `in` rows
};

struct ShaderCaseStage {
    std::vector<uint32_t> tokens;
    std::vector<ShaderCaseSignature> signature;
    VMGITestState state;  // constants, constant buffers, textures and samplers
};

// What the rows before a draw have set.
struct ShaderCaseSettings {
    ShaderCaseStage vertex;
    ShaderCaseStage geometry;
    ShaderCaseStage pixel;
    bool depthTest = false;
    std::vector<ShaderCaseRow> others;
};

struct ShaderCaseInput {
    VMGIFloats value{0, 0, 0, 1};
    VMGIFloats perX{};
    VMGIFloats perY{};
};

struct ShaderCaseDraw {
    std::shared_ptr<const ShaderCaseSettings> settings;
    bool point;
    bool mesh;                   // of the rows in the settings
    std::array<float, 5> place;  // X0 Y0 X1 Y1 Z, or X Y Z
    std::map<std::string, ShaderCaseInput> inputs;
};

struct ShaderCaseResult {
    uint32_t target;
    uint32_t x;
    uint32_t y;
    bool bytes;  // 0 to 255, clamped
    VMGIFloats color;
};

struct ShaderCase {
    std::string name;
    uint32_t width = 8;
    uint32_t height = 8;
    uint32_t targets = 1;
    VMGIFloats clearColor{};
    float clearDepth = 1;
    int tolerance = 1;
    std::vector<ShaderCaseDraw> draws;
    std::vector<ShaderCaseResult> results;
};

// All cases of a file; a row that can't be understood fails the test.
std::vector<ShaderCase> ShaderCases_Read(const std::string& path);

// The programs that a draw needs, null where it has none: the test makes them, and may change the
// state in which they run.
struct ShaderCasePrograms {
    std::shared_ptr<VMGIInterpreter> vertex;
    std::shared_ptr<VMGIInterpreter> geometry;
    std::shared_ptr<VMGIInterpreter> pixel;
    VMGITestState vertexState;
    VMGITestState geometryState;
    VMGITestState pixelState;
    // Names of the vertex program's inputs by register; by their semantics if there are none.
    std::map<uint32_t, std::string> inputNames;
    // Where a pixel's centre is: at whole numbers for shaders up to model 3, at halves later.
    bool wholeCenters = false;
};
using ShaderCaseTranslate = std::function<ShaderCasePrograms(const ShaderCaseDraw&)>;

// Draws the case and compares its results; a difference or an error fails the test.
void ShaderCases_Check(const ShaderCase& test, const ShaderCaseTranslate& translate);

// For other ways to draw a case. Reads a target's pixel, not clamped.
using ShaderCaseReadPixel = std::function<VMGIFloats(uint32_t target, uint32_t x, uint32_t y)>;
void ShaderCases_CompareResults(const ShaderCase& test, const ShaderCaseReadPixel& read);

// The vertices of a DX case's draw: a strip for a quad, or one for a point. Each has a vector for
// every input of the vertex shader, in the order of their registers in `inputs`.
struct ShaderCaseVertices {
    std::vector<uint32_t> inputs;
    std::vector<VMGIFloats> values;
    uint32_t count;
};
ShaderCaseVertices ShaderCases_MakeVertices(const ShaderCase& test, const ShaderCaseDraw& draw);

// Hands the position, both colours and four texture coordinates on: for pixel shaders of cases
// without a vertex shader.
std::shared_ptr<VMGIInterpreter> ShaderCases_PlainVertexProgram();
